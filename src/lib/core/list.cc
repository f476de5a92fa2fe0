// Lists: the array of pointers, the linked list inside the items, and the bare queue. See the header for their rules.
#include "lib/core/list.h"

#include <bit>
#include <cstring>

#include "lib/messages/report.h"

// --- alist ----------------------------------------------------------------------------------------------------------

void alist::init(int num, bool own) {
    items = nullptr;
    num_items = 0;
    max_items = 0;
    num_grow = num;
    own_items = own;
}

// Slots of the block under a stated capacity. The capacity grows by a small fixed step, and a long list would move its
// block at every step; this way it moves only when it doubles.
static size_t reserved_slots(int32_t capacity) {
    size_t slots = static_cast<size_t>(capacity);
    return slots <= 16 ? slots : std::bit_ceil(slots);
}

void alist::grow() {
    if (num_items < max_items) return;
    if (num_grow <= 0) num_grow = 1;
    size_t reserved = items ? reserved_slots(max_items) : 0;
    max_items += num_grow;
    size_t wanted = reserved_slots(max_items);
    if (wanted > reserved) items = static_cast<void**>(brealloc(items, wanted * sizeof(void*)));
}

void alist::append(void* item) {
    grow();
    items[num_items++] = item;
}

void alist::prepend(void* item) {
    grow();
    memmove(items + 1, items, static_cast<size_t>(num_items) * sizeof(void*));
    items[0] = item;
    num_items++;
}

void* alist::remove(int index) {
    if (index < 0 || index >= num_items) return nullptr;
    void* item = items[index];
    num_items--;
    memmove(items + index, items + index + 1, static_cast<size_t>(num_items - index) * sizeof(void*));
    return item;
}

// Optional lists of a resource are null pointers, and their readers ask for the size without testing them. Out of line,
// so that no caller is optimised on the ground that its pointer can't be null.
int alist::size() const {
    const alist* volatile list = this;
    return list ? num_items : 0;
}

void* alist::first() {
    cur_item = 1;
    return num_items == 0 ? nullptr : items[0];
}

void* alist::next() {
    return cur_item < num_items ? items[cur_item++] : nullptr;
}

void* alist::last() {
    if (num_items == 0) return nullptr;
    cur_item = num_items;
    return items[cur_item - 1];
}

void* alist::prev() {
    if (cur_item <= 1) return nullptr;
    cur_item--;
    return items[cur_item - 1];
}

void alist::destroy() {
    if (!items) return;
    if (own_items) {
        for (int i = 0; i < num_items; i++) {
            bfree_and_null(items[i]);
        }
    }
    bfree_and_null(items);
    num_items = 0;
    max_items = 0;
}

// --- dlist ----------------------------------------------------------------------------------------------------------

void dlist::init() {
    head = nullptr;
    tail = nullptr;
    loffset = 0;
    num_items = 0;
}

void dlist::init(const void* item, const dlink* link) {
    init();
    ptrdiff_t offset = static_cast<ptrdiff_t>(reinterpret_cast<uintptr_t>(link) - reinterpret_cast<uintptr_t>(item));
    if (offset < 0 || offset > 5000) EMSG(M_ABORT, 0, "Improper dlist initialization.\n");
    loffset = static_cast<int16_t>(offset);
}

void dlist::append(void* item) {
    set_next(item, nullptr);
    set_prev(item, tail);
    if (tail) {
        set_next(tail, item);
    } else {
        head = item;
    }
    tail = item;
    num_items++;
}

void dlist::prepend(void* item) {
    set_next(item, head);
    set_prev(item, nullptr);
    if (head) {
        set_prev(head, item);
    } else {
        tail = item;
    }
    head = item;
    num_items++;
}

void dlist::insert_before(void* item, void* where) {
    void* before = get_prev(where);
    if (!before) {
        prepend(item);
        return;
    }
    set_next(item, where);
    set_prev(item, before);
    set_next(before, item);
    set_prev(where, item);
    num_items++;
}

void dlist::insert_after(void* item, void* where) {
    void* after = get_next(where);
    if (!after) {
        append(item);
        return;
    }
    set_next(item, after);
    set_prev(item, where);
    set_prev(after, item);
    set_next(where, item);
    num_items++;
}

void dlist::remove(void* item) {
    void* before = get_prev(item);
    void* after = get_next(item);
    if (before) {
        set_next(before, after);
    } else {
        head = after;
    }
    if (after) {
        set_prev(after, before);
    } else {
        tail = before;
    }
    set_next(item, nullptr);
    set_prev(item, nullptr);
    num_items--;
}

// Halves the positions 1 .. num_items, stepping along the links to each middle. Ends at an equal item (order 0), or at
// the neighbour of the item's place.
dlist::Place dlist::find_place(void* item, dlist_compare* compare) const {
    int low = 1;
    int high = size();
    int at = 1;
    void* current = head;
    while (low < high) {
        int target = (low + high) / 2;
        for (; at < target; at++) {
            current = get_next(current);
        }
        for (; at > target; at--) {
            current = get_prev(current);
        }
        int order = compare(item, current);
        if (order == 0) return {current, 0};
        if (order < 0) {
            high = at;
        } else {
            low = at + 1;
        }
    }
    return {current, high == at ? -1 : 1};
}

void* dlist::binary_insert(void* item, dlist_compare* compare) {
    if (!head) {
        append(item);
        return item;
    }
    // New items mostly arrive in order, so the ends are tried first.
    int order = compare(item, tail);
    if (order == 0) return tail;
    if (order > 0) {
        append(item);
        return item;
    }
    if (head != tail) {
        order = compare(item, head);
        if (order == 0) return head;
    }
    if (order < 0) {
        prepend(item);
        return item;
    }
    if (num_items == 2) {
        insert_after(item, head);
        return item;
    }
    Place place = find_place(item, compare);
    if (place.order == 0) return place.item;
    if (place.order < 0) {
        insert_before(item, place.item);
    } else {
        insert_after(item, place.item);
    }
    return item;
}

void dlist::binary_insert_multiple(void* item, dlist_compare* compare) {
    void* present = binary_insert(item, compare);
    if (present != item) insert_after(item, present);
}

void* dlist::binary_search(void* item, dlist_compare* compare) const {
    if (!head) return nullptr;
    if (head == tail) return compare(item, head) == 0 ? head : nullptr;
    Place place = find_place(item, compare);
    if (place.order == 0) return place.item;
    // A walk that ends on a step to the right has not looked at the item there.
    void* after = place.order > 0 ? get_next(place.item) : nullptr;
    return after && compare(item, after) == 0 ? after : nullptr;
}

void dlist::destroy() {
    for (void* item = head; item;) {
        void* next = get_next(item);
        bfree(item);
        item = next;
    }
    head = nullptr;
    tail = nullptr;
    num_items = 0;
}

// --- dlistString ----------------------------------------------------------------------------------------------------

dlistString* new_dlistString(const char* text) {
    return new_dlistString(text, static_cast<int>(strlen(text)));
}

dlistString* new_dlistString(const char* text, int length) {
    size_t count = strnlen(text, static_cast<size_t>(length));
    auto* node = static_cast<dlistString*>(bmalloc(sizeof(dlink) + static_cast<size_t>(length) + 1));
    node->m_link = {};
    char* copy = node->c_str();
    memcpy(copy, text, count);
    copy[count] = 0;
    return node;
}

// --- b_queue --------------------------------------------------------------------------------------------------------
// The names qh and qi are part of what a failed assertion reports.

void qinsert(b_queue* qh, b_queue* object) {
    ASSERT(qh->qprev->qnext == qh);
    ASSERT(qh->qnext->qprev == qh);
    object->qnext = qh;
    object->qprev = qh->qprev;
    qh->qprev = object;
    object->qprev->qnext = object;
}

b_queue* qremove(b_queue* qh) {
    ASSERT(qh->qprev->qnext == qh);
    ASSERT(qh->qnext->qprev == qh);
    b_queue* object = qh->qnext;
    if (object == qh) return nullptr;
    qh->qnext = object->qnext;
    object->qnext->qprev = qh;
    return object;
}

b_queue* qnext(b_queue* qh, b_queue* qitem) {
    b_queue* qi = qitem ? qitem : qh;
    ASSERT(qi->qprev->qnext == qi);
    ASSERT(qi->qnext->qprev == qi);
    return qi->qnext == qh ? nullptr : qi->qnext;
}

b_queue* qdchain(b_queue* qitem) {
    b_queue* qi = qitem;
    ASSERT(qi->qprev->qnext == qi);
    ASSERT(qi->qnext->qprev == qi);
    return qremove(qi->qprev);
}
