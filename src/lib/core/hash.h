// A hash table whose links lie inside the items, so that inserting allocates nothing, and a store of large blocks from
// which callers take the items and their key texts, all freed at once with the table. One table holds one kind of key.
// No locks: the owner serialises its use. No insertion during a walk.
#pragma once

#include <cstdint>

#include "lib/core/memory.h"

enum key_type_t { KEY_TYPE_CHAR = 1, KEY_TYPE_UINT32 = 2, KEY_TYPE_UINT64 = 3 };

union hlink_key {
    const char* char_key; // not copied: must live as long as the item is in the table
    uint32_t uint32_key;
    uint64 uint64_key;
};

// Embedded in every item.
struct hlink {
    hlink* next; // in the chain of its bucket
    key_type_t key_type;
    hlink_key key;
    uint64 hash;
};

// Head of one large block; the free space follows.
struct h_mem {
    h_mem* next; // an earlier block
    int32_t rem; // bytes left
    char* mem;   // where they begin
};

class htable : public SMARTALLOC {
public:
    // htable(&Item::link, 10000), or with an item pointer, which may be null, and the address of its link. `tsize` is
    // the expected number of items. `nr_pages` sizes the blocks of hash_malloc in memory pages; 0: 9.8 MB, touched only
    // as far as they are used.
    template<class T>
    explicit htable(hlink T::*link, int tsize = 31, int nr_pages = 0) {
        T* item = nullptr;
        init(item, &(item->*link), tsize, nr_pages);
    }
    htable(const void* item, const hlink* link, int tsize = 31, int nr_pages = 0) { init(item, link, tsize, nr_pages); }
    ~htable() { destroy(); }
    htable(const htable&) = delete;
    htable& operator=(const htable&) = delete;
    void init(const void* item, const hlink* link, int tsize = 31, int nr_pages = 0); // forgets what it held

    // Links the item under its key; false when the key is there already, and nothing changes.
    bool insert(const char* key, void* item);
    bool insert(uint32_t key, void* item);
    bool insert(uint64 key, void* item);

    void* lookup(const char* key); // the item, or null
    void* lookup(uint32_t key);
    void* lookup(uint64 key);

    void* first(); // a walk over all items; null at the end
    void* next();
    uint32_t size() const { return num_items; }

    void stats(); // prints how well the items are spread, for whoever chooses a size or a key

    // Uninitialised memory that is freed with the table.
    void* hash_malloc(int size);

    // Frees the buckets and the blocks; items outside the blocks are the caller's. Use init before anything else.
    void destroy();

private:
    friend struct HashTableTest;
    void hash_index(const char* key);
    void hash_index(uint64 key);
    void set_buckets(uint32_t exponent);
    template<class Equal>
    void* find(key_type_t type, Equal equal);
    void link_item(void* item, key_type_t type, hlink_key key);
    void grow_table();
    void hide_hash();
    template<class Rehash>
    void spread(uint32_t exponent, Rehash rehash);
    h_mem* malloc_big_buf(int size);
    void* item_of(hlink* link) const { return link ? reinterpret_cast<char*>(link) - loffset : nullptr; }

    hlink** table;  // one chain for each bucket
    bool is_hidden; // text keys are hashed with a secret
    int32_t loffset;
    hlink* walkptr;
    uint64 hash;       // of the key looked up last
    uint64 total_size; // bytes of all blocks
    uint32_t extend_length;
    uint32_t walk_index;
    uint32_t num_items;
    uint32_t max_items; // the table grows when it holds so many
    uint32_t buckets;   // a power of two
    uint32_t index;     // bucket of the key looked up last
    uint32_t mask;
    uint32_t rshift;
    uint32_t blocks;
    uint32_t passed;  // items of the chain that the last search has looked at
    h_mem* mem_block; // the block in use
};
