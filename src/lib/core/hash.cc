// The hash table inside the items, and its store of large blocks.
#include "lib/core/hash.h"

#include <sys/random.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <ctime>

#include "lib/core/pool.h"
#include "lib/messages/report.h"

// Bounds for one block in bytes, header included: 9,830,400 and 131,072. init uses the upper one
// as it is when no page count is given.
static constexpr int MAX_BUF_SIZE = 0x960000;
static constexpr int MIN_BUF_SIZE = 0x20000;
static constexpr uint32_t LONGEST_CHAIN = 100; // by chance; there are four items for a bucket at most
static constexpr uint32_t MAX_EXPONENT = 30; // of the number of buckets: the index is taken from 30 bits of the product

// --- Blocks ---------------------------------------------------------------------------------------------------------

h_mem* htable::malloc_big_buf(int size) {
    // `size` includes the header, so a block offers sizeof(h_mem) bytes less than was asked for.
    // `next` is left unset: each caller must link the block at once, or destroy can't reach it.
    auto* block = static_cast<h_mem*>(bmalloc_arena(static_cast<size_t>(size)));
    block->mem = reinterpret_cast<char*>(block + 1);
    block->rem = size - static_cast<int>(sizeof(h_mem));
    total_size += static_cast<uint64>(size);
    blocks++;
    DMSG(100 | DT_MEMORY, "malloc buf=%p size=%d rem=%d\n", block, size, block->rem);
    return block;
}

// Cuts memory off the front of the current block; a single piece can't be given back. Sizes are
// rounded up to a multiple of 8 to keep the pieces aligned: 13 becomes 16. A size of 0 takes
// nothing, so the next call returns the same address.
void* htable::hash_malloc(int size) {
    size = (size + 7) & ~7;
    h_mem* block = mem_block;
    if (block->rem < size) {
        int room = static_cast<int>(extend_length - sizeof(h_mem));
        if (size > room) {
            // A block of its own behind the current one, whose room stays in use.
            block = malloc_big_buf(size + static_cast<int>(sizeof(h_mem)));
            block->next = mem_block->next;
            mem_block->next = block;
        } else {
            // What is left in the former block stays unused from here on, because only mem_block
            // is ever tested for room. The block remains in the chain for destroy.
            block = malloc_big_buf(static_cast<int>(extend_length));
            block->next = mem_block;
            mem_block = block;
        }
        DMSG(100 | DT_MEMORY, "Created new big buffer of %lld bytes\n", static_cast<int64>(extend_length));
    }
    char* memory = block->mem;
    block->mem += size;
    block->rem -= size;
    return memory;
}

// --- Buckets --------------------------------------------------------------------------------------------------------

void htable::set_buckets(uint32_t exponent) {
    // Overwrites `table` without freeing it, so spread saves the old pointer first. With exponent
    // 3 there are 8 buckets, mask 7, a shift of 27 and growth at 32 items. At exponent 30, four
    // times the buckets would overflow to 0 and make every insertion grow the table, hence the
    // fixed limit.
    buckets = 1u << exponent;
    mask = buckets - 1;
    rshift = MAX_EXPONENT - exponent;
    max_items = exponent < MAX_EXPONENT ? buckets * 4 : UINT32_MAX;
    table = static_cast<hlink**>(bcalloc(buckets, sizeof(hlink*)));
}

void htable::init(const void* item, const hlink* link, int tsize, int nr_pages) {
    table = nullptr;
    is_hidden = false;
    // Only the distance between the two addresses counts, so neither is read and `item` may be
    // null.
    loffset = static_cast<int32_t>(reinterpret_cast<uintptr_t>(link) - reinterpret_cast<uintptr_t>(item));
    walkptr = nullptr;
    hash = 0;
    total_size = 0;
    walk_index = 0;
    num_items = 0;
    index = 0;
    blocks = 0;
    // Picks the power of two that takes `tsize` items without growing. 31 gives 7, three bits
    // wide, so 8 buckets and a limit of 32; 10000 gives 2500, twelve bits, so 4096 buckets and a
    // limit of 16384. Smaller and negative values count as 31.
    set_buckets(static_cast<uint32_t>(std::bit_width(static_cast<uint32_t>(std::max(tsize, 31)) >> 2)));

    int64 size = MAX_BUF_SIZE;
    if (nr_pages > 0) {
        // The product is formed in 64 bits, so a large page count can't overflow before it is cut
        // down. Ten pages of 4096 bytes are raised to the lower bound.
        size = std::clamp<int64>(static_cast<int64>(getpagesize()) * nr_pages, MIN_BUF_SIZE, MAX_BUF_SIZE);
    }
    extend_length = static_cast<uint32_t>(size);
    mem_block = malloc_big_buf(static_cast<int>(size));
    mem_block->next = nullptr;
    DMSG(100 | DT_MEMORY, "Allocated big buffer of %lld bytes\n", size);
}

// SipHash-1-3 with a key of this process.
static uint64 hidden_hash(const char* text) {
    // Drawn once, at the first use, and then constant: the hashes stored in the items could no
    // longer be matched if it changed.
    static const std::array<uint64, 2> secret = [] {
        std::array<uint64, 2> random{};
        if (getentropy(random.data(), sizeof(random)) != 0) random[0] = static_cast<uint64>(time(nullptr));
        return random;
    }();
    uint64 a = secret[0] ^ 0x736f6d6570736575, b = secret[1] ^ 0x646f72616e646f6d;
    uint64 c = secret[0] ^ 0x6c7967656e657261, d = secret[1] ^ 0x7465646279746573;
    auto mix = [&] {
        a += b, b = std::rotl(b, 13) ^ a, a = std::rotl(a, 32);
        c += d, d = std::rotl(d, 16) ^ c;
        a += d, d = std::rotl(d, 21) ^ a;
        c += b, b = std::rotl(b, 17) ^ c, c = std::rotl(c, 32);
    };
    auto take = [&](uint64 word) {
        d ^= word;
        mix();
        a ^= word;
    };
    const size_t length = strlen(text);
    size_t at = 0;
    // Whole words of 8 bytes first; memcpy because the text may start at any address.
    for (uint64 word; at + sizeof(word) <= length; at += sizeof(word)) {
        memcpy(&word, text + at, sizeof(word));
        take(word);
    }
    uint64 last = 0;
    // At most 7 bytes remain, and the low 8 bits of the length go into the top byte. A text of 11
    // characters gives one full word, then 3 bytes together with the length 11.
    memcpy(&last, text + at, length - at);
    take(last | length << 56);
    c ^= 0xff;
    for (int i = 0; i < 3; i++) mix();
    return a ^ b ^ c ^ d;
}

// Letters above 0x7f count as negative numbers of 32 bits. Walks go by bucket, so the order in which items are listed
// depends on these values.
void htable::hash_index(const char* key) {
    if (is_hidden) return hash_index(hidden_hash(key));
    uint64 value = 0;
    for (const char* p = key; *p; p++) {
        // "ab" gives 97, then 97 + 97 * 32 + 98 = 3299. The cast to signed char makes the result
        // the same whether or not plain char is signed.
        value += std::rotl(value, 5) + static_cast<uint32_t>(static_cast<int32_t>(static_cast<signed char>(*p)));
    }
    hash_index(value);
}

// Leaves hash and bucket in the object, where find and link_item pick them up. Key 97 with 8
// buckets: the product 107040979153 shifted right by 27 is 797, and its low three bits give bucket
// 5.
void htable::hash_index(uint64 value) {
    hash = value;
    index = static_cast<uint32_t>((value * 1103515249ULL) >> rshift) & mask;
}

template<class Equal>
void* htable::find(key_type_t type, Equal equal) {
    // After a miss this is the length of the whole chain, which the insertion of a text key relies
    // on.
    passed = 0;
    for (hlink* hp = table[index]; hp; hp = hp->next, passed++) {
        if (__builtin_expect(hp->key_type != type, 0)) {
            switch (type) { // each kind has its own text
            case KEY_TYPE_CHAR: ASSERT(hp->key_type == KEY_TYPE_CHAR); break;
            case KEY_TYPE_UINT32: ASSERT(hp->key_type == KEY_TYPE_UINT32); break;
            case KEY_TYPE_UINT64: ASSERT(hp->key_type == KEY_TYPE_UINT64); break;
            }
        }
        // The full hash is compared first, so key texts are read only when all 64 bits agree.
        if (hp->hash == hash && equal(hp->key)) return item_of(hp);
    }
    return nullptr;
}

void* htable::lookup(const char* key) {
    hash_index(key);
    return find(KEY_TYPE_CHAR, [&](const hlink_key& other) { return strcmp(key, other.char_key) == 0; });
}

void* htable::lookup(uint32_t key) {
    hash_index(static_cast<uint64>(key));
    return find(KEY_TYPE_UINT32, [&](const hlink_key& other) { return key == other.uint32_key; });
}

void* htable::lookup(uint64 key) {
    hash_index(key);
    return find(KEY_TYPE_UINT64, [&](const hlink_key& other) { return key == other.uint64_key; });
}

// Expects `hash` and `index` to belong to this key, as a failed lookup leaves them. The item
// becomes the first of its chain.
void htable::link_item(void* item, key_type_t type, hlink_key key) {
    ASSERT(index < buckets);
    auto* link = reinterpret_cast<hlink*>(static_cast<char*>(item) + loffset);
    *link = {table[index], type, key, hash};
    table[index] = link;
    num_items++;
    DMSG(500, "Insert: hash=0x%llx index=%u\n", hash, index);
    // Tested after linking, so the new item moves along with the others: with 8 buckets, the 32nd
    // item brings 16.
    if (num_items >= max_items) grow_table();
}

bool htable::insert(const char* key, void* item) {
    if (lookup(key)) return false;
    // The lookup has just missed, so the chain holds at least 101 items. Changing the hash moves
    // every item and leaves the old hash of this key in place, so it must be hashed again before
    // linking. Done once at most until the next init.
    if (passed > LONGEST_CHAIN && !is_hidden) {
        hide_hash();
        hash_index(key);
    }
    link_item(item, KEY_TYPE_CHAR, {.char_key = key});
    return true;
}

bool htable::insert(uint32_t key, void* item) {
    if (lookup(key)) return false;
    link_item(item, KEY_TYPE_UINT32, {.uint32_key = key});
    return true;
}

bool htable::insert(uint64 key, void* item) {
    if (lookup(key)) return false;
    link_item(item, KEY_TYPE_UINT64, {.uint64_key = key});
    return true;
}

// Links all items anew, into 2 to the power of `exponent` buckets.
template<class Rehash>
void htable::spread(uint32_t exponent, Rehash rehash) {
    hlink** old_table = table;
    uint32_t old_buckets = buckets;
    // Rehashing the items overwrites `hash` and `index`; the pending key gets its own back at the
    // end, with the index fitted to the new bucket count.
    uint64 last_hash = hash;
    set_buckets(exponent);
    for (uint32_t i = 0; i < old_buckets; i++) {
        for (hlink* link = old_table[i]; link;) {
            // Read before the link is rewritten, or the rest of the old chain would be lost.
            hlink* next = link->next;
            rehash(link);
            link->next = table[index];
            table[index] = link;
            link = next;
        }
    }
    bfree(old_table);
    hash_index(last_hash);
    // The old position means nothing in the new buckets, so a walk would start over.
    walkptr = nullptr;
    walk_index = 0;
}

// Doubles the buckets. Every item keeps its hash, so no key is read again.
void htable::grow_table() {
    DMSG(100, "Grow called old size = %u\n", buckets);
    // The width of a power of two is its exponent plus one: 8 is four bits wide, which gives 16
    // buckets.
    spread(static_cast<uint32_t>(std::bit_width(buckets)), [this](hlink* link) { hash_index(link->hash); });
    DMSG(100, "Exit grow.\n");
}

// Somebody has chosen names that all meet in one bucket, where a million of them would take hours.
void htable::hide_hash() {
    // Set before spreading, because hash_index chooses the hash by this flag. The bucket count
    // stays as it is. Reads char_key of every item, so it is fit for text keys only.
    is_hidden = true;
    spread(static_cast<uint32_t>(std::bit_width(buckets)) - 1, [this](hlink* link) {
        hash_index(link->key.char_key);
        // Later searches compare the stored hash and grow_table places items by it, so it must be
        // replaced too.
        link->hash = hash;
    });
}

// --- Walks and the rest ---------------------------------------------------------------------------------------------

void* htable::first() {
    walkptr = nullptr;
    walk_index = 0;
    return next();
}

void* htable::next() {
    // walk_index is the next bucket to open, not the one being walked. Once all are used up,
    // further calls keep returning null.
    if (walkptr) walkptr = walkptr->next;
    while (!walkptr && walk_index < buckets) {
        walkptr = table[walk_index++];
    }
    return item_of(walkptr);
}

void htable::stats() {
    constexpr uint32_t rows = 20;
    int hits[rows] = {};
    int max = 0;
    for (uint32_t i = 0; i < buckets; i++) {
        int length = 0;
        for (const hlink* link = table[i]; link; link = link->next) length++;
        max = std::max(max, length);
        // Chains of 20 or more items are missing from the rows and show only in the maximum.
        if (length < static_cast<int>(rows)) hits[length]++;
    }
    printf("\n\nNumItems=%u\nTotal buckets=%u\n", num_items, buckets);
    printf("Hits/bucket: buckets\n");
    for (uint32_t i = 0; i < rows; i++) printf("%2u:           %d\n", i, hits[i]);
    printf("buckets=%u num_items=%u max_items=%u\n", buckets, num_items, max_items);
    printf("max hits in a bucket = %d\n", max);
    printf("total bytes malloced = %lld\n", static_cast<int64>(total_size));
    printf("total blocks malloced = %u\n", blocks);
}

void htable::destroy() {
    // A null table marks one that is already destroyed, so the destructor may follow an explicit
    // call.
    if (!table) return;
    // Items and key texts taken from hash_malloc vanish with their blocks; the chains are not
    // followed, since their links may lie in memory already freed.
    for (h_mem* block = mem_block; block;) {
        h_mem* next = block->next;
        DMSG(100 | DT_MEMORY, "free malloc buf=%p\n", block);
        bfree(block);
        block = next;
    }
    mem_block = nullptr;
    bfree_and_null(table);
    num_items = 0;
    garbage_collect_memory();
    DMSG(100, "Done destroy.\n");
}
