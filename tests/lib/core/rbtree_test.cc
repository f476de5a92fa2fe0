// The red-black tree.
#include "lib/core/rbtree.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "lib/core/memory.h"

namespace {

// Checks the red-black tree by inserting, searching and removing items and walking them in order
// after the changes. The link is part of the item, so the tree needs no nodes of its own, and most
// tests keep the items in a vector that outlasts each operation. The comparison function counts
// its calls, which lets a test measure the length of search paths. Only the last test gives the
// tree heap items, and it frees them through an explicit destroy.
struct Item {
    rblist_link link;
    int value;
};

// Shared by all the tests, so it must be reset before a measurement.
long comparisons = 0;
int compare_items(void* item, void* tree_item) {
    comparisons++;
    return static_cast<Item*>(item)->value - static_cast<Item*>(tree_item)->value;
}

// Counts the items on the longest path downwards: 0 for null, 1 for an item without children.
int depth(const rblist& tree, void* item) {
    return item ? 1 + std::max(depth(tree, tree.left(item)), depth(tree, tree.right(item))) : 0;
}

std::vector<int> values(rblist& tree) {
    std::vector<int> result;
    for (void* item = tree.first(); item; item = tree.next(item)) {
        result.push_back(static_cast<Item*>(item)->value);
    }
    return result;
}

TEST(RbTree, AscendingOrder) {
    rblist tree(&Item::link);
    std::vector<Item> items(1000);
    std::vector<int> expected;
    void* root = nullptr;
    for (int i = 0; i < 1000; i++) {
        items[i].value = i + 1;
        expected.push_back(i + 1);
        ASSERT_EQ(tree.insert(&items[i], compare_items), &items[i]);
    }
    EXPECT_EQ(values(tree), expected);
    // Climbs from the first item inserted to the root, which is the one without a parent.
    for (root = &items[0]; tree.parent(root); root = tree.parent(root)) {
    }
    // Without balancing, ascending values would form a chain of 1000. A red-black tree allows at
    // most 2 * log2(1001), a little under 20; the 18 pins down the shape that the insertions give.
    EXPECT_EQ(depth(tree, root), 18);
    for (int wanted = 0; wanted <= 1001; wanted++) {
        Item key{{}, wanted};
        void* expected_item = wanted >= 1 && wanted <= 1000 ? &items[wanted - 1] : nullptr;
        ASSERT_EQ(tree.search(&key, compare_items), expected_item);
    }
    Item again{{}, 500};
    // An equal item is not inserted; the call returns the one present, value 500 at index 499, and
    // the size stays.
    EXPECT_EQ(tree.insert(&again, compare_items), &items[499]);
    EXPECT_EQ(tree.size(), 1000);
}

// Names that arrive in ascending blocks of three from the top end: recolouring alone leaves a path for every block.
TEST(RbTree, StaysFlatWhenBlocksArriveFromTheTop) {
    constexpr int count = 20001;
    rblist tree(&Item::link);
    std::vector<Item> items(count);
    std::vector<int> order;
    // The order is 19998, 19999, 20000, then 19995, 19996, 19997, and so on down to 0, 1, 2.
    for (int block = count / 3 - 1; block >= 0; block--) {
        order.insert(order.end(), {block * 3, block * 3 + 1, block * 3 + 2});
    }
    for (int value : order) {
        items[value].value = value;
        tree.insert(&items[value], compare_items);
    }
    comparisons = 0;
    for (int value : order) {
        Item again{{}, value};
        // Inserting a duplicate changes nothing, so it costs just the comparisons on the way down
        // to the item.
        ASSERT_EQ(tree.insert(&again, compare_items), &items[value]);
    }
    // The average must stay below 40. The limit for a balanced tree of this size is 2 *
    // log2(20002), about 29, while a path that grew with the blocks would need thousands.
    EXPECT_LT(comparisons / count, 40);
    EXPECT_EQ(values(tree).size(), static_cast<size_t>(count));
}

TEST(RbTree, RemovalKeepsTheOrder) {
    std::mt19937 random(3);
    for (int count : {1, 2, 3, 10, 200}) {
        rblist tree(&Item::link);
        std::vector<Item> items(count);
        std::vector<int> order(count);
        std::iota(order.begin(), order.end(), 0);
        std::shuffle(order.begin(), order.end(), random);
        for (int value : order) {
            items[value].value = value;
            tree.insert(&items[value], compare_items);
        }
        std::vector<int> rest(count);
        std::iota(rest.begin(), rest.end(), 0);
        std::shuffle(order.begin(), order.end(), random);
        for (int value : order) {
            // Removal only unlinks; the item stays in the vector and can serve as the key of the
            // search below and be inserted again.
            tree.remove(&items[value]);
            std::erase(rest, value);
            ASSERT_EQ(values(tree), rest);
            ASSERT_EQ(tree.search(&items[value], compare_items), nullptr);
            if (value % 3 == 0) { // the balance goes on from what removal left
                tree.insert(&items[value], compare_items);
                tree.remove(&items[value]);
                ASSERT_EQ(values(tree), rest);
            }
        }
        EXPECT_TRUE(tree.empty());
    }
}

TEST(RbTree, DestroyFreesEveryItemOnce) {
    uint32_t before = sm_buffers;
    // No link member is named, so the tree takes the link to be at the start of the item; Item
    // must keep it as its first member.
    rblist tree{}; // zero bytes: the link comes first
    EXPECT_EQ(tree.first(), nullptr);
    std::mt19937 random(5);
    for (int i = 0; i < 500; i++) {
        auto* item = static_cast<Item*>(bcalloc(1, sizeof(Item)));
        item->value = static_cast<int>(random() % 100000);
        // The random values can repeat. A refused item does not belong to the tree and has to be
        // freed here, or the count at the end would be too high.
        if (tree.insert(item, compare_items) != item) {
            bfree(item);
        }
    }
    // Afterwards the tree must be empty, and the count shows that none of its items was left
    // behind.
    tree.destroy();
    EXPECT_EQ(tree.size(), 0);
    EXPECT_EQ(tree.first(), nullptr);
    EXPECT_EQ(sm_buffers, before);
}

} // namespace
