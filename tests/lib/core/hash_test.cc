// The hash table.
#include "lib/core/hash.h"

#include <gtest/gtest.h>

#include <set>
#include <string>
#include <vector>

// Looks at what a lookup leaves behind.
struct HashTableTest {
    static uint64 hash(const htable& table) { return table.hash; }
    static uint32_t index(const htable& table) { return table.index; }
    static uint32_t buckets(const htable& table) { return table.buckets; }
    static uint32_t max_items(const htable& table) { return table.max_items; }
    static uint32_t blocks(const htable& table) { return table.blocks; }
    static uint64 total_size(const htable& table) { return table.total_size; }
};
using Inside = HashTableTest;

namespace {

// number comes first, so the link does not sit at the start of an item. The table learns its place
// from &Item::link and has to convert between link and item by that offset.
struct Item {
    int number;
    hlink link;
};

TEST(HashTable, KnownHashes) {
    struct {
        const char* key;
        // For "abc" the value comes from hash = hash * 33 + character, starting at 0: 97, then 97
        // * 33 + 98 = 3299, then 3299 * 33 + 99 = 108966. The byte 0xE9 counts as a signed char,
        // -23, which gives 0xFFFFFFE9 in 32 bits.
        uint64 hash;
        uint32_t index_of_8, index_of_256;
    } const cases[] = {{"abc", 108966, 3, 123}, {"", 0, 0, 0}, {"\xe9", 0xFFFFFFE9, 7, 0}};
    htable small(&Item::link, 0, 1);
    htable large(&Item::link, 1000, 1);
    ASSERT_EQ(Inside::buckets(small), 8u);
    ASSERT_EQ(Inside::buckets(large), 256u);
    for (const auto& c : cases) {
        EXPECT_EQ(small.lookup(c.key), nullptr);
        // The result does not matter here; the call is made for the hash and index it leaves in
        // the table, which the checks below read.
        large.lookup(c.key);
        EXPECT_EQ(Inside::hash(small), c.hash);
        if (c.hash != 0xFFFFFFE9) {
            EXPECT_EQ(Inside::index(small), c.index_of_8);
            EXPECT_EQ(Inside::index(large), c.index_of_256);
        }
    }
    for (auto [key, index] : {std::pair{1u, 7u}, {2u, 14u}}) {
        small.lookup(key);
        large.lookup(key);
        EXPECT_EQ(Inside::index(small), 0u);
        EXPECT_EQ(Inside::index(large), index);
    }
}

TEST(HashTable, SizesFromTheEstimate) {
    // The expected counts fit one bucket for four items, rounded up to a power of two and no fewer
    // than 8: 100 / 4 = 25 gives 32, and 10000 / 4 = 2500 gives 4096.
    for (auto [expected, buckets] : {std::pair{0, 8u}, {30, 8u}, {100, 32u}, {1000, 256u}, {10000, 4096u}}) {
        EXPECT_EQ(Inside::buckets(htable(&Item::link, expected, 1)), buckets);
    }
    // The last argument decides how much memory a new table starts with: 0 takes 75 times as much
    // as 1.
    EXPECT_EQ(Inside::total_size(htable(&Item::link, 0, 1)), 131072u);
    EXPECT_EQ(Inside::total_size(htable(&Item::link, 0, 0)), 9830400u);
}

TEST(HashTable, GrowsAndFindsEveryItem) {
    uint32_t before = sm_buffers;
    {
        htable table(&Item::link, 0, 1);
        constexpr int count = 20000;
        for (int i = 0; i < count; i++) {
            auto* item = static_cast<Item*>(table.hash_malloc(sizeof(Item)));
            std::string text = "/usr/share/file" + std::to_string(i);
            // The key gets memory that lives as long as the table, because text ends with each
            // round of the loop.
            char* key = static_cast<char*>(table.hash_malloc(static_cast<int>(text.size()) + 1));
            strcpy(key, text.c_str());
            item->number = i;
            ASSERT_TRUE(table.insert(key, item));
            // The same characters at another address are still a duplicate. The refusal must leave
            // the item's link alone, since the item is already in the table.
            ASSERT_FALSE(table.insert(text.c_str(), item));
            // With 32 items in, the first 8 buckets have doubled to 16, and the limit is again
            // four items for each bucket, 64.
            if (i == 31) {
                EXPECT_EQ(Inside::buckets(table), 16u);
                EXPECT_EQ(Inside::max_items(table), 64u);
            }
        }
        for (int i = 0; i < count; i++) {
            auto* item = static_cast<Item*>(table.lookup(("/usr/share/file" + std::to_string(i)).c_str()));
            ASSERT_TRUE(item);
            ASSERT_EQ(item->number, i);
        }
        // This is the beginning of all the keys but not a key itself, so comparing only a prefix
        // would fail here.
        EXPECT_EQ(table.lookup("/usr/share"), nullptr);
        std::set<int> seen;
        for (void* item = table.first(); item; item = table.next()) {
            ASSERT_TRUE(seen.insert(static_cast<Item*>(item)->number).second);
        }
        EXPECT_EQ(seen.size(), static_cast<size_t>(count));
        EXPECT_EQ(table.size(), static_cast<uint32_t>(count));
    }
    // The inner scope has ended the table by now; its destructor must have given back the blocks
    // that held items and keys.
    EXPECT_EQ(sm_buffers, before);
}

// With the plain hash these all meet in one bucket, and take half a minute.
TEST(HashTable, ChosenNamesCostNoMoreThanOthers) {
    htable table(&Item::link, 0, 1);
    constexpr int bits = 17;
    for (int i = 0; i < 1 << bits; i++) {
        auto* key = static_cast<char*>(table.hash_malloc(2 * bits + 1));
        // Both pairs add the same to a hash that multiplies by 33: 97 * 33 + 122 and 98 * 33 + 89
        // are both 3323. Copying three bytes brings the terminator along; the next pair overwrites
        // it, and the last one ends the key at byte 34.
        for (int bit = 0; bit < bits; bit++) memcpy(key + 2 * bit, i >> bit & 1 ? "bY" : "az", 3);
        auto* item = static_cast<Item*>(table.hash_malloc(sizeof(Item)));
        item->number = i;
        ASSERT_TRUE(table.insert(key, item));
        ASSERT_EQ(table.lookup(key), item);
    }
    EXPECT_TRUE(table.lookup("azazazazazazazazazazazazazazazazaz"));
}

TEST(HashTable, NumbersAsKeys) {
    htable table(&Item::link, 10, 1);
    // The vector keeps its size, so the addresses given to the table stay valid. It is destroyed
    // before the table, whose destructor therefore must not touch the items.
    std::vector<Item> items(100);
    for (size_t i = 0; i < items.size(); i++) {
        ASSERT_TRUE(table.insert(uint64{i} << 32 | 7, &items[i])); // differ in their high half only
    }
    for (size_t i = 0; i < items.size(); i++) {
        ASSERT_EQ(table.lookup(uint64{i} << 32 | 7), &items[i]);
    }
    EXPECT_EQ(table.lookup(uint64{7}), &items[0]);
    // The argument's type selects the kind of key. A 32-bit number is refused in a table filled
    // with 64-bit ones, even though 7 is present as a value.
    EXPECT_DEATH(table.lookup(7u), "Failed ASSERT: hp->key_type == KEY_TYPE_UINT32");
}

TEST(HashTable, StoreOfBlocks) {
    htable table(&Item::link, 0, 1);
    auto* a = static_cast<char*>(table.hash_malloc(1));
    auto* b = static_cast<char*>(table.hash_malloc(8));
    auto* c = static_cast<char*>(table.hash_malloc(9));
    // Requests are rounded up to multiples of 8: one byte takes 8, eight take 8, and nine take 16,
    // which shows below in the distance from c to the next piece.
    EXPECT_EQ(b - a, 8);
    EXPECT_EQ(c - b, 8);
    auto* large = static_cast<char*>(table.hash_malloc(1000000)); // more than a block holds
    memset(large, 1, 1000000);
    EXPECT_EQ(static_cast<char*>(table.hash_malloc(8)) - c, 16); // the first block is still in use
    for (int i = 0; i < 3; i++) {
        memset(table.hash_malloc(100000), 2, 100000);
    }
    // The first 100000 bytes still fit into the first block of 131072, the other two need a new
    // block each, and the large request has its own: 1 + 2 + 1 = 4.
    EXPECT_EQ(Inside::blocks(table), 4u);
}

} // namespace
