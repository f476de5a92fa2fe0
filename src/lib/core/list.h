// The lists that the daemons use throughout: `alist`, a growing array of item pointers; `dlist`, a doubly linked list
// whose links lie inside the items; `dlistString`, a ready-made item with one text; `b_queue`, a bare circular queue.
// None of them locks: a list belongs to one thread, or to a lock that its owner holds.
//
// To walk a list, whoever else may be walking it:
//
//    for (STORE* store : items_of<STORE>(job->storage)) { ... }        // a null list is an empty one
//
// Inside the loop the current item of a dlist may be removed or freed; an alist must not change.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/core/memory.h"

// An array of pointers with a walk cursor. An owning list frees its items (tracked memory) when it is destroyed.
// All zero bytes are an empty list that doesn't own its items, so a zero-filled record may embed one.
class alist : public SMARTALLOC {
public:
    explicit alist(int num = 1, bool own = true) : cur_item(0) { init(num, own); }
    ~alist() { destroy(); }
    alist(const alist&) = delete;
    alist& operator=(const alist&) = delete;

    // Makes an empty list. Anything it held is forgotten, not freed. `num` slots are added whenever the array is full.
    void init(int num = 1, bool own = true);

    void append(void* item);
    void push(void* item) { append(item); }
    void prepend(void* item);
    void* remove(int index); // takes the item out and returns it, null when there is none; the caller owns it now
    void* pop() { return remove(num_items - 1); }
    void* get(int index) const { return index < 0 || index >= num_items ? nullptr : items[index]; }
    void* operator[](int index) const { return get(index); }
    int size() const; // 0 also when called through a null pointer
    bool empty() const { return num_items == 0; }

    // The walk cursor: one walk at a time. Each returns the item that it moves to, null at the end.
    void* first();
    void* next();
    void* last();
    void* prev();
    int current() const { return cur_item; } // 1-based position of the item returned last

    // Frees the items if the list owns them, and the array. The list is empty then and may be filled again.
    void destroy();

    int capacity() const { return max_items; }

private:
    void grow();

    void** items;
    int32_t num_items;
    int32_t max_items; // stated capacity; the block underneath may hold more
    int32_t num_grow;
    int32_t cur_item;
    bool own_items;
};

// The link that every item of a dlist embeds. It points to the neighbouring items, not to their links.
struct dlink {
    void* next;
    void* prev;
};

// Tells how a new or sought item sorts against one of the list: negative before, 0 equal, positive after.
using dlist_compare = int(void* item, void* list_item);

// The items belong to the caller, except that destroy, and so the destructor, frees them: delete a list of items that
// aren't its own (or aren't tracked memory) only when it is empty.
class dlist : public SMARTALLOC {
public:
    dlist() { init(); }
    // dlist(&JCR::link), or with an item pointer, which may be null, and the address of its link.
    template<class T>
    explicit dlist(dlink T::*link) {
        T* item = nullptr;
        init(item, &(item->*link));
    }
    dlist(const void* item, const dlink* link) { init(item, link); }
    ~dlist() { destroy(); }
    dlist(const dlist&) = delete;
    dlist& operator=(const dlist&) = delete;

    void init(); // an empty list whose items begin with their link
    void init(const void* item, const dlink* link);

    void append(void* item);
    void prepend(void* item);
    void insert_before(void* item, void* where);
    void insert_after(void* item, void* where);
    void remove(void* item); // unlinks it and clears its link; the caller owns it now

    void* first() const { return head; }
    void* last() const { return tail; }
    void* next(void* item) const { return item ? get_next(item) : head; }
    void* prev(void* item) const { return item ? get_prev(item) : tail; }
    int size() const { return static_cast<int>(num_items); }
    bool empty() const { return head == nullptr; }

    dlink* get_link(void* item) const { return reinterpret_cast<dlink*>(static_cast<char*>(item) + loffset); }
    void* get_next(void* item) const { return get_link(item)->next; }
    void* get_prev(void* item) const { return get_link(item)->prev; }
    void set_next(void* item, void* next) { get_link(item)->next = next; }
    void set_prev(void* item, void* prev) { get_link(item)->prev = prev; }

    // For sorted lists. binary_insert links the item in its place and returns it, or returns the equal item that is
    // there and links nothing. binary_insert_multiple links equal items next to each other. binary_search returns the
    // equal item or null. They compare seldom, but follow the links: up to size() steps.
    void* binary_insert(void* item, dlist_compare* compare);
    void binary_insert_multiple(void* item, dlist_compare* compare);
    void* binary_search(void* item, dlist_compare* compare) const;

    void destroy(); // frees every item; the list is empty then

private:
    struct Place {
        void* item; // the equal item, or the neighbour of the place
        int order;  // of the sought item against it
    };
    Place find_place(void* item, dlist_compare* compare) const;

    void* head;
    void* tail;
    int16_t loffset;
    uint32_t num_items;
};

// A dlist item that holds one text, in a single tracked block. Lists of them are made with dlist().
class dlistString {
public:
    char* c_str() { return m_str; }

private:
    dlink m_link;
    char m_str[1];
    friend dlistString* new_dlistString(const char* text, int length);
};

dlistString* new_dlistString(const char* text);
dlistString* new_dlistString(const char* text, int length); // at most `length` characters of it

// A circular queue: the head is a b_queue that points to itself both ways, each element begins with one. Every call
// asserts that the links around its argument agree.
struct b_queue {
    b_queue* qnext;
    b_queue* qprev;
};
void qinsert(b_queue* qh, b_queue* object);  // links it in front of `qh`: the queue's tail when `qh` is the head
b_queue* qremove(b_queue* qh);               // takes out the element behind `qh`; null when the queue is empty
b_queue* qnext(b_queue* qh, b_queue* qitem); // the element behind `qitem` (null: the first); null at the end
b_queue* qdchain(b_queue* qitem);            // takes out this element

// --- Walks ----------------------------------------------------------------------------------------------------------

template<class T>
class alist_items {
public:
    struct iterator {
        const alist* list;
        int index;
        T* operator*() const { return static_cast<T*>(list->get(index)); }
        iterator& operator++() {
            index++;
            return *this;
        }
        bool operator!=(const iterator& other) const { return index != other.index; }
    };
    explicit alist_items(const alist* list) : list_(list) {}
    iterator begin() const { return {list_, 0}; }
    iterator end() const { return {list_, list_ ? list_->size() : 0}; }

private:
    const alist* list_;
};

template<class T>
class dlist_items {
public:
    struct iterator {
        const dlist* list;
        void* item;
        void* next; // read ahead, so that the loop may free the item
        T* operator*() const { return static_cast<T*>(item); }
        iterator& operator++() {
            item = next;
            next = item ? list->get_next(item) : nullptr;
            return *this;
        }
        bool operator!=(const iterator& other) const { return item != other.item; }
    };
    explicit dlist_items(const dlist* list) : list_(list) {}
    iterator begin() const {
        void* item = list_ ? list_->first() : nullptr;
        return {list_, item, item ? list_->get_next(item) : nullptr};
    }
    iterator end() const { return {list_, nullptr, nullptr}; }

private:
    const dlist* list_;
};

template<class T>
alist_items<T> items_of(const alist* list) {
    return alist_items<T>(list);
}
template<class T>
alist_items<T> items_of(const alist& list) {
    return alist_items<T>(&list);
}
template<class T>
dlist_items<T> items_of(const dlist* list) {
    return dlist_items<T>(list);
}
template<class T>
dlist_items<T> items_of(const dlist& list) {
    return dlist_items<T>(&list);
}
