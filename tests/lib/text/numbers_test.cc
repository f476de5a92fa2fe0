// Numbers, sizes and durations as texts.
#include "lib/text/numbers.h"

#include <gtest/gtest.h>

#include <string>

#include "lib/core/pool.h"

namespace {

// Pins the conversions between numbers and texts in both directions, mostly by tables. The edit
// functions write into the caller's buffer and return the text, so a result has to be compared
// before the buffer is used again. The parsers of durations, sizes and speeds report success and
// store the value through a pointer; the tests preset that value to see that a refused text leaves
// it alone. The plain integer parsers can't refuse and give 0 for a text without digits.
TEST(Numbers, Edits) {
    char buffer[EDIT_BUFFER_SIZE];
    EXPECT_STREQ(edit_uint64(0, buffer), "0");
    EXPECT_STREQ(edit_uint64(UINT64_MAX, buffer), "18446744073709551615");
    EXPECT_STREQ(edit_int64(INT64_MIN, buffer), "-9223372036854775808");
    // The minus is not a digit when groups are counted: -123456 gives -123,456 and no comma behind
    // the sign. INT64_MIN has no positive counterpart in 64 bits.
    struct {
        int64 value;
        const char* text;
    } commas[] = {{0, "0"},
                  {123, "123"},
                  {1234567, "1,234,567"},
                  {-123, "-123"},
                  {-123456, "-123,456"},
                  {-1234567, "-1,234,567"},
                  {1000, "1,000"},
                  {INT64_MIN, "-9,223,372,036,854,775,808"}};
    for (const auto& c : commas) {
        EXPECT_STREQ(edit_int64_with_commas(c.value, buffer), c.text);
    }
    // The result goes to the other buffer, and the digits passed in must stay as they are.
    char digits[] = "65536";
    EXPECT_STREQ(add_commas(digits, buffer), "65,536");
    EXPECT_STREQ(digits, "65536");

    // These units step by 1000. Digits are cut, not rounded, to five characters with the point:
    // 12345 is 12.345 K and becomes 12.34 K. Below 1000 the blank stays although no unit follows.
    struct {
        uint64 value;
        const char* text;
    } suffixes[] = {{999, "999 "},       {1000, "1.000 K"},    {1536, "1.536 K"},      {12345, "12.34 K"},
                    {123456, "123.4 K"}, {1234567, "1.234 M"}, {UINT64_MAX, "18.44 E"}};
    for (const auto& c : suffixes) {
        EXPECT_STREQ(edit_uint64_with_suffix(c.value, buffer), c.text);
    }
}

TEST(Numbers, DurationsInWords) {
    // 90061 is 86400 + 3600 + 60 + 1. A month has 30 days and a year 365, and the blank behind a
    // larger unit stays when no seconds follow.
    struct {
        utime_t seconds;
        const char* text;
    } cases[] = {{0, "0 secs"},
                 {1, "1 sec"},
                 {61, "1 min 1 sec"},
                 {3600, "1 hour "},
                 {90061, "1 day 1 hour 1 min 1 sec"},
                 {5184000, "2 months "},
                 {31536000 * 2 + 59, "2 years 59 secs"}};
    char buffer[200];
    for (const auto& c : cases) {
        EXPECT_STREQ(edit_utime(c.seconds, buffer, sizeof(buffer)), c.text);
    }
    // The full text has 24 characters and needs 25 bytes, so each size here cuts it, leaving size
    // - 1 characters and the closing zero.
    for (int size = 1; size < 25; size++) {
        EXPECT_EQ(edit_utime(90061, buffer, size), std::string("1 day 1 hour 1 min 1 sec").substr(0, size - 1));
    }
}

TEST(Numbers, ParsesIntegers) {
    EXPECT_EQ(str_to_uint64("  +42x"), 42u);
    EXPECT_EQ(str_to_uint64("abc"), 0u);
    EXPECT_EQ(str_to_uint64(nullptr), 0u);
    // This is 2^64 + 1; too large a number wraps around instead of being refused.
    EXPECT_EQ(str_to_uint64("18446744073709551617"), 1u);
    EXPECT_EQ(str_to_int64(" -42"), -42);
    EXPECT_EQ(str_to_int64("- 42"), -42);
    EXPECT_EQ(str_to_int64("-9223372036854775808"), INT64_MIN);
}

TEST(Numbers, ParsesDurations) {
    // A lone "m" means months, so "5m" is 5 * 30 * 86400 = 12960000 seconds; minutes need "min" or
    // "n". A quarter is 91 days. An empty text is a valid 0, while an amount too large to hold is
    // refused.
    struct {
        const char* text;
        utime_t seconds; // -1: refused
    } cases[] = {{"", 0},
                 {"90", 90},
                 {"1 day 2 hours", 93600},
                 {"1d2h", 93600},
                 {"1.5 days", 129600},
                 {"5m", 12960000},
                 {"5 min", 300},
                 {"5n", 300},
                 {"1 Quarter\n", 7862400},
                 {"10 fortnights", -1},
                 {"-5", -1},
                 {"1:30", -1},
                 {"1.2.3", -1},
                 {"99999999999999 years", -1}};
    for (const auto& c : cases) {
        // The parser takes a writable text, so it gets a copy and not the literal of the table.
        std::string text = c.text;
        // Starts at the table's mark for "refused", so one comparison covers both outcomes.
        utime_t seconds = -1;
        EXPECT_EQ(duration_to_utime(text.data(), &seconds), c.seconds >= 0) << c.text;
        EXPECT_EQ(seconds, c.seconds) << c.text;
    }
}

TEST(Numbers, ParsesSizesAndSpeeds) {
    // The "b" changes the base: "10k" is 10 * 1024, "10 KB" is 10 * 1000.
    struct {
        const char* text;
        bool valid;
        uint64 bytes;
    } cases[] = {
        {"512", true, 512},         {"10k", true, 10240},    {"10 KB", true, 10000}, {"1.5g", true, 1610612736},
        {"2mb", true, 2000000},     {"10 kib", false, 7},    {"", false, 7},         {"-1", false, 7},
        {"99999999999g", false, 7}, {"1_000_000", false, 7}, {"5 GB 3 MB", false, 7}};
    for (const auto& c : cases) {
        std::string text = c.text;
        // Any value that no valid case yields would do; a refused text must leave the 7 in place.
        uint64 bytes = 7;
        EXPECT_EQ(size_to_uint64(text.data(), 0, &bytes), c.valid) << c.text;
        EXPECT_EQ(bytes, c.bytes) << c.text;
    }
    uint64 speed;
    std::string text = "10 kb/s";
    EXPECT_TRUE(speed_to_uint64(text.data(), 0, &speed));
    EXPECT_EQ(speed, 10000u);
    text = "10 k/s";
    EXPECT_TRUE(speed_to_uint64(text.data(), 0, &speed));
    EXPECT_EQ(speed, 10240u);
    text = "10 g";
    EXPECT_FALSE(speed_to_uint64(text.data(), 0, &speed));
}

TEST(Numbers, KnowsTheirShape) {
    for (const char* yes : {"1", "1.", "-1.5E+3", "+0.1e9"}) {
        EXPECT_TRUE(is_a_number(yes)) << yes;
    }
    // A digit has to come before the point and after the "e", and nothing may follow the number,
    // not even a blank.
    for (const char* no : {"", ".5", "1e", "+", "1 ", "0x1"}) {
        EXPECT_FALSE(is_a_number(no)) << no;
    }
    for (const char* yes : {"1", "1,2,3", "1,"}) {
        EXPECT_TRUE(is_a_number_list(yes)) << yes;
    }
    for (const char* no : {"", ",1", "1,,2", "1 2", "1,a"}) {
        EXPECT_FALSE(is_a_number_list(no)) << no;
    }
    EXPECT_TRUE(is_an_integer("0123"));
    EXPECT_FALSE(is_an_integer("-1"));
    EXPECT_FALSE(is_an_integer(""));
}

TEST(Numbers, ChecksNames) {
    std::string longest(127, 'n');
    std::string too_long(128, 'n');
    struct {
        // An empty reason also marks the name as valid. In the accented name the first byte of a
        // two-byte UTF-8 character is reported alone, because the check goes byte by byte.
        const char* name;
        const char* reason;
    } cases[] = {{"Pool_1 A:b.c-d", ""},
                 {longest.c_str(), ""},
                 {"a/b", "Illegal character \"/\" in name.\n"},
                 {"caf\xC3\xA9", "Illegal character \"\xC3\" in name.\n"},
                 {too_long.c_str(), "Name too long.\n"},
                 {"", "Volume name must be at least one character long.\n"},
                 {nullptr, "Empty name not allowed.\n"}};
    for (const auto& c : cases) {
        POOL_MEM reason;
        EXPECT_EQ(is_name_valid(c.name, reason.addr()), *c.reason == 0) << c.reason;
        EXPECT_STREQ(reason.c_str(), c.reason);
        // The answer must be the same when the caller asks for no reason.
        EXPECT_EQ(is_name_valid(c.name), *c.reason == 0);
    }
}

TEST(Numbers, SizesInBinaryUnits) {
    // The digits behind the point are the remainder, not a decimal fraction: 1536 is 1 KB and 512
    // bytes, written 1.512 KB.
    const struct {
        uint64 value;
        const char* text;
    } cases[] = {
        {512, "512 B"},           {1023, "1.023 KB"},        {1024, "1.000 KB"},
        {1536, "1.512 KB"},       {1 << 20, "1.000 MB"},     {5ull << 30, "5.000 GB"},
        {1ull << 50, "1.024 PB"}, {10ull << 30, "10.00 GB"}, {~0ull, "16.77 EB"},
    };
    for (const auto& c : cases) {
        char buffer[27];
        EXPECT_STREQ(edit_uint64_with_suffix_ex(c.value, buffer), c.text);
    }
}

} // namespace
