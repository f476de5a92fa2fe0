// A balanced search tree whose links lie inside the items: it allocates nothing, and a walk in order needs no memory.
// All zero bytes are an empty tree of items that begin with their link, so that zero-filled records may embed one. No
// locks: the owner serialises its use.
#pragma once

#include <cstdint>

#include "lib/core/types.h"

// Embedded in every item. It points to the neighbouring items, not to their links.
struct rblist_link {
    void* parent;
    void* left;
    void* right;
    bool red;
};

// Tells how a new or sought item sorts against one of the tree: negative before, 0 equal, positive after.
using rblist_compare = int(void* item, void* tree_item);

class rblist {
public:
    rblist() = default; // leaves the bytes as they are: value-initialise it, or embed it in zero-filled memory
    template<class T>
    explicit rblist(rblist_link T::*link) : root(nullptr), num_items(0), going_down(false) {
        T* item = nullptr;
        loffset = static_cast<int16_t>(reinterpret_cast<uintptr_t>(&(item->*link)));
    }

    // Links the item in its place and returns it, or returns the equal item that is there and links nothing.
    void* insert(void* item, rblist_compare* compare);
    void* search(void* item, rblist_compare* compare) const; // the equal item or null
    void remove(void* item);                                 // unlinks it; the caller owns it now

    void* first();          // the smallest item, null when the tree is empty
    void* next(void* item); // the one behind it, null at the end; of null: first()
    void* any(void* item);  // the next item of the walk by which destroy frees them
    int size() const { return static_cast<int>(num_items); }
    bool empty() const { return root == nullptr; }

    void destroy(); // frees every item (tracked memory); the tree is empty then

    void* parent(void* item) const { return link(item)->parent; }
    void* left(void* item) const { return link(item)->left; }
    void* right(void* item) const { return link(item)->right; }
    bool red(void* item) const { return link(item)->red; }
    void set_parent(void* item, void* value) { link(item)->parent = value; }
    void set_left(void* item, void* value) { link(item)->left = value; }
    void set_right(void* item, void* value) { link(item)->right = value; }
    void set_red(void* item, bool value) { link(item)->red = value; }
    void left_rotate(void* item);
    void right_rotate(void* item);

private:
    rblist_link* link(void* item) const { return reinterpret_cast<rblist_link*>(static_cast<char*>(item) + loffset); }
    void* leftmost(void* item) const;
    void replace_child(void* parent, void* child, void* value);
    int longest_path() const;
    void recolour(void* item);
    void rebuild();
    void* build(void*& vine, uint32_t count, void* parent);

    // In this order they take 16 bytes; every entry of a restore's tree has a tree of its own.
    void* root;
    uint32_t num_items;
    int16_t loffset;
    bool going_down;
};
static_assert(sizeof(rblist) == 16);
