// The tree inside the items: insertion with recolouring, the walks, and the rebuilding that keeps every path short.
#include "lib/core/rbtree.h"

#include <bit>

#include "lib/core/memory.h"

void rblist::left_rotate(void* x) {
    void* y = right(x);
    set_right(x, left(y));
    if (left(y)) set_parent(left(y), x);
    set_parent(y, parent(x));
    replace_child(parent(x), x, y);
    set_left(y, x);
    set_parent(x, y);
}

void rblist::right_rotate(void* x) {
    void* y = left(x);
    set_left(x, right(y));
    if (right(y)) set_parent(right(y), x);
    set_parent(y, parent(x));
    replace_child(parent(x), x, y);
    set_right(y, x);
    set_parent(x, y);
}

// Puts `value` where `child` hangs under `parent`, or at the root.
void rblist::replace_child(void* parent, void* child, void* value) {
    if (!parent) {
        root = value;
    } else if (left(parent) == child) {
        set_left(parent, value);
    } else {
        set_right(parent, value);
    }
}

// The recolouring lets some orders of arrival grow long paths; an insertion that walks further than this makes the tree
// flat again.
int rblist::longest_path() const {
    return 4 * static_cast<int>(std::bit_width(num_items)) + 8;
}

void* rblist::insert(void* item, rblist_compare* compare) {
    void* last = nullptr;
    int order = 0;
    int depth = 0;
    for (void* node = root; node; depth++) {
        last = node;
        order = compare(item, node);
        if (order == 0) {
            if (depth > longest_path()) rebuild();
            return node;
        }
        node = order < 0 ? left(node) : right(node);
    }
    *link(item) = {last, nullptr, nullptr, false};
    num_items++;
    if (!last) {
        root = item;
        return item;
    }
    if (order < 0) {
        set_left(last, item);
    } else {
        set_right(last, item);
    }
    if (depth > longest_path()) {
        rebuild();
    } else {
        recolour(last);
    }
    return item;
}

// Balances the tree from the parent of a new item upwards.
void rblist::recolour(void* x) {
    set_red(x, true);
    while (x != root && red(parent(x))) {
        void* grandparent = parent(parent(x));
        bool on_left = parent(x) == left(grandparent);
        void* uncle = on_left ? right(grandparent) : left(grandparent);
        if (uncle && red(uncle)) {
            set_red(parent(x), false);
            set_red(uncle, false);
            set_red(grandparent, true);
            x = grandparent;
            continue;
        }
        if (on_left) {
            if (x == right(parent(x))) {
                x = parent(x);
                left_rotate(x);
            }
            set_red(parent(x), false);
            set_red(grandparent, true);
            right_rotate(grandparent);
        } else {
            if (x == left(parent(x))) {
                x = parent(x);
                right_rotate(x);
            }
            set_red(parent(x), false);
            set_red(grandparent, true);
            left_rotate(grandparent);
        }
    }
    set_red(root, false);
}

// Makes the tree as flat as it can be, all black: first a chain along the right links, then halves of it.
void rblist::rebuild() {
    void* vine = nullptr;
    void* tail = nullptr;
    for (void* rest = root; rest;) {
        void* smaller = left(rest);
        if (smaller) {
            set_left(rest, right(smaller));
            set_right(smaller, rest);
            rest = smaller;
            continue;
        }
        if (tail) {
            set_right(tail, rest);
        } else {
            vine = rest;
        }
        tail = rest;
        rest = right(rest);
    }
    root = build(vine, num_items, nullptr);
}

void* rblist::build(void*& vine, uint32_t count, void* parent) {
    if (count == 0) return nullptr;
    void* smaller = build(vine, count / 2, nullptr);
    void* middle = vine;
    vine = right(vine);
    if (smaller) set_parent(smaller, middle);
    *link(middle) = {parent, smaller, nullptr, false};
    set_right(middle, build(vine, count - count / 2 - 1, middle));
    return middle;
}

void* rblist::search(void* item, rblist_compare* compare) const {
    void* node = root;
    while (node) {
        int order = compare(item, node);
        if (order == 0) return node;
        node = order < 0 ? left(node) : right(node);
    }
    return nullptr;
}

void* rblist::leftmost(void* item) const {
    while (left(item)) {
        item = left(item);
    }
    return item;
}

void* rblist::first() {
    going_down = true;
    return root ? leftmost(root) : nullptr;
}

void* rblist::next(void* item) {
    if (!item) return first();
    if (right(item)) {
        going_down = true;
        return leftmost(right(item));
    }
    going_down = false;
    void* above = parent(item);
    while (above && right(above) == item) {
        item = above;
        above = parent(above);
    }
    return above;
}

void* rblist::any(void* item) {
    if (!item) return nullptr;
    if (right(item) && (!going_down || !left(item))) {
        going_down = true;
        return leftmost(right(item));
    }
    going_down = false;
    return parent(item);
}

// Children go before their parents, and each item is cut off its parent when the walk leaves it.
void rblist::destroy() {
    for (void* x = first(); x;) {
        void* y = any(x);
        if (void* above = parent(x)) {
            if (left(above) == x) set_left(above, nullptr);
            if (right(above) == x) set_right(above, nullptr);
        }
        if (!left(x) && !right(x)) {
            bfree(x);
            num_items--;
        }
        x = y;
    }
    root = nullptr;
    num_items = 0;
}

void rblist::remove(void* item) {
    // An item with two children gives its place to the next one in order, which has no left child.
    if (left(item) && right(item)) {
        void* heir = leftmost(right(item));
        if (parent(heir) != item) {
            replace_child(parent(heir), heir, right(heir));
            if (right(heir)) set_parent(right(heir), parent(heir));
            set_right(heir, right(item));
            set_parent(right(item), heir);
        }
        set_left(heir, left(item));
        set_parent(left(item), heir);
        set_parent(heir, parent(item));
        set_red(heir, red(item));
        replace_child(parent(item), item, heir);
    } else {
        void* child = left(item) ? left(item) : right(item);
        replace_child(parent(item), item, child);
        if (child) set_parent(child, parent(item));
    }
    if (root) set_red(root, false);
    num_items--;
}
