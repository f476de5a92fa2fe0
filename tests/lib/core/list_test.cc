// Lists and queues.
#include "lib/core/list.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <string>
#include <vector>

namespace {

// Checks the growing pointer array, the doubly linked list, its string items and the circular
// queue. The linked items carry their link inside them, so one and the same object is both the
// value and the node. The tests build a list, change it and read it back in both directions
// through a helper that also compares the count. Where a list owns heap items, the count of
// tracked buffers taken before must return once the list is gone or destroyed. Items on the stack
// have to be out of a list before it ends.
struct Item {
    int value;
    dlink link;
};

// The first argument is the item sought or inserted, the second one already in the list; a
// negative result places the first before the second. The values must be small enough for their
// difference to fit an int.
int compare_items(void* item, void* list_item) {
    return static_cast<Item*>(item)->value - static_cast<Item*>(list_item)->value;
}

// The item comes from the tracked allocator because a dlist frees what it still holds when it
// ends; the zero fill leaves the link empty.
Item* new_item(int value) {
    auto* item = static_cast<Item*>(bcalloc(1, sizeof(Item)));
    item->value = value;
    return item;
}

// The values forwards; also checks that the way back and the count agree with it.
std::vector<int> values(const dlist& list) {
    std::vector<int> forwards;
    for (Item* item : items_of<Item>(list)) {
        forwards.push_back(item->value);
    }
    std::vector<int> backwards;
    for (void* item = list.last(); item; item = list.prev(item)) {
        backwards.push_back(static_cast<Item*>(item)->value);
    }
    std::reverse(backwards.begin(), backwards.end());
    // These are EXPECT checks because an ASSERT returns without a value, which a function with a
    // result does not allow.
    EXPECT_EQ(forwards, backwards);
    EXPECT_EQ(forwards.size(), static_cast<size_t>(list.size()));
    return forwards;
}

TEST(Alist, GrowsByItsStep) {
    char items[40];
    for (auto [step, capacity] : {std::pair{10, std::vector{10, 20, 30}}, {0, {1, 2, 3}}}) {
        // false means that the list does not own its items, which here are addresses inside a
        // local array and must not be freed.
        alist list(step, false);
        std::vector<int> seen;
        for (char& item : items) {
            list.append(&item);
            // Only a change of capacity is noted. Forty items in steps of 10 leave 10, 20, 30 and
            // 40, while a step of 0 grows by one each time; the first three are compared.
            if (seen.empty() || seen.back() != list.capacity()) {
                seen.push_back(list.capacity());
            }
        }
        seen.resize(3);
        EXPECT_EQ(seen, capacity);
        for (int i = 0; i < 40; i++) {
            ASSERT_EQ(list[i], &items[i]);
        }
    }
}

TEST(Alist, CursorAndEnds) {
    char a, b, c;
    alist list(2, false);
    EXPECT_EQ(list.first(), nullptr);
    EXPECT_EQ(list.current(), 1);
    EXPECT_EQ(list.pop(), nullptr);

    list.prepend(&b);
    list.append(&c);
    list.prepend(&a);
    // last() puts the cursor on c. Running off the front returns null but leaves the cursor on a,
    // so the following next() gives b and not a.
    EXPECT_EQ(list.last(), &c);
    EXPECT_EQ(list.prev(), &b);
    EXPECT_EQ(list.prev(), &a);
    EXPECT_EQ(list.prev(), nullptr);
    EXPECT_EQ(list.next(), &b);
    EXPECT_EQ(list.next(), &c);
    EXPECT_EQ(list.next(), nullptr);
    EXPECT_EQ(list.next(), nullptr);

    EXPECT_EQ(list.get(-1), nullptr);
    EXPECT_EQ(list.get(3), nullptr);
    EXPECT_EQ(list.remove(3), nullptr);
    // Removal closes the gap: c moves from index 1 + 1 to 1 and is then the last item for pop(),
    // which leaves a alone.
    EXPECT_EQ(list.remove(1), &b);
    EXPECT_EQ(list.pop(), &c);
    EXPECT_EQ(list.size(), 1);

    alist* volatile absent = nullptr; // volatile: the compiler refuses a call that it sees to be on null
    EXPECT_EQ(absent->size(), 0);
    for (char* item : items_of<char>(static_cast<const alist*>(absent))) {
        FAIL() << item;
    }
}

TEST(Alist, OwnerFreesItsItems) {
    uint32_t before = sm_buffers;
    alist list(5, true);
    for (int i = 0; i < 7; i++) {
        list.append(bstrdup("text"));
    }
    // The list is still in scope, so the count can only come back through destroy() itself. Seven
    // items with a step of 5 make sure that the array has grown before, and the list must be
    // usable again afterwards.
    list.destroy();
    EXPECT_EQ(sm_buffers, before);
    EXPECT_EQ(list.size(), 0);
    list.append(bstrdup("again"));
    EXPECT_STREQ(static_cast<char*>(list.get(0)), "again");
    list.destroy();
    EXPECT_EQ(sm_buffers, before);
}

TEST(Dlist, LinksStayConsistent) {
    dlist list(&Item::link);
    Item one{1, {}}, two{2, {}}, three{3, {}}, four{4, {}};
    list.append(&two);
    list.insert_before(&one, &two);
    list.insert_after(&four, &two);
    list.insert_before(&three, &four);
    EXPECT_EQ(values(list), (std::vector{1, 2, 3, 4}));
    // The loop removes the item it stands on, so the iteration must not depend on that item's link
    // after the body has run. Item 2 leaves from the middle, item 4 from the end.
    for (Item* item : items_of<Item>(list)) {
        if (item->value == 2 || item->value == 4) {
            list.remove(item);
        }
    }
    EXPECT_EQ(values(list), (std::vector{1, 3}));
    list.remove(&one);
    EXPECT_EQ(values(list), (std::vector{3}));
    // Taking out the last item also keeps the list's destructor from freeing an object on the
    // stack.
    list.remove(&three);
    EXPECT_TRUE(list.empty());
    EXPECT_EQ(list.last(), nullptr);
    EXPECT_EQ(three.link.next, nullptr);
}

TEST(Dlist, SortedInsertionAndSearch) {
    uint32_t before = sm_buffers;
    // The fixed seed repeats the same insertion orders in each run, so a failure can be
    // reproduced.
    std::mt19937 random(7);
    for (int count : {0, 1, 2, 3, 4, 5, 7, 100}) {
        std::vector<int> order(static_cast<size_t>(count));
        std::iota(order.begin(), order.end(), 1);
        std::vector<int> sorted = order;
        for (int round = 0; round < 20; round++) {
            std::shuffle(order.begin(), order.end(), random);
            dlist list(&Item::link);
            for (int value : order) {
                // Doubling leaves a gap between neighbours. With three items the list holds 2, 4
                // and 6, and the search below tries 0 to 7: the odd numbers and 0 must be missing,
                // also beyond both ends.
                Item* item = new_item(value * 2);
                ASSERT_EQ(list.binary_insert(item, compare_items), item);
            }
            std::vector<int> doubled;
            for (int value : sorted) {
                doubled.push_back(value * 2);
            }
            ASSERT_EQ(values(list), doubled);
            for (int wanted = 0; wanted <= count * 2 + 1; wanted++) {
                Item key{wanted, {}};
                auto* found = static_cast<Item*>(list.binary_search(&key, compare_items));
                if (wanted > 0 && wanted % 2 == 0) {
                    ASSERT_TRUE(found);
                    ASSERT_EQ(found->value, wanted);
                    // An equal item is not linked; the call returns the one already there. If key
                    // were linked, the list would later free a stack object.
                    ASSERT_EQ(list.binary_insert(&key, compare_items), found);
                } else {
                    ASSERT_FALSE(found) << wanted << " of " << count;
                }
            }
        }
    }
    EXPECT_EQ(sm_buffers, before);
}

TEST(Dlist, EqualItemsStandTogether) {
    dlist list(&Item::link);
    for (int value : {3, 1, 2, 2, 3, 1, 2}) {
        // Unlike binary_insert this accepts equal items. The order among equals stays open here,
        // as their values look alike.
        list.binary_insert_multiple(new_item(value), compare_items);
    }
    EXPECT_EQ(values(list), (std::vector{1, 1, 2, 2, 2, 3, 3}));
}

TEST(DlistString, HoldsAtMostTheLength) {
    dlist list;
    list.append(new_dlistString("/usr/share"));
    list.append(new_dlistString("/usr/share", 4));
    list.append(new_dlistString(""));
    std::vector<std::string> texts;
    for (dlistString* item : items_of<dlistString>(list)) {
        texts.push_back(item->c_str());
    }
    EXPECT_EQ(texts, (std::vector<std::string>{"/usr/share", "/usr", ""}));
}

TEST(Queue, OrderAndDamage) {
    // An empty queue is a head that points to itself both ways, so it must be set up like this
    // before use.
    b_queue head{&head, &head};
    b_queue a, b, c;
    EXPECT_EQ(qremove(&head), nullptr);
    EXPECT_EQ(qnext(&head, nullptr), nullptr);
    qinsert(&head, &a);
    qinsert(&head, &b);
    qinsert(&head, &c);
    // Unlinking b from the middle joins its neighbours, which is why the walk goes from a straight
    // to c. A null position starts the walk at the front, and null comes back after the last
    // entry.
    EXPECT_EQ(qdchain(&b), &b);
    EXPECT_EQ(qnext(&head, nullptr), &a);
    EXPECT_EQ(qnext(&head, &a), &c);
    EXPECT_EQ(qnext(&head, &c), nullptr);
    EXPECT_EQ(qremove(&head), &a);
    EXPECT_EQ(qdchain(&c), &c);
    EXPECT_EQ(head.qnext, &head);
    EXPECT_EQ(head.qprev, &head);
}

} // namespace
