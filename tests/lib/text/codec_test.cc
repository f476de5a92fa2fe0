// Codecs: base64, serialised records, compression.
#include "lib/text/codec.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <climits>
#include <cstring>
#include <string>

namespace {

// Checks the codecs against fixed texts and bytes, then by going there and back. Base64 comes in
// two kinds, for numbers and for bytes; serialised records are written and read through a cursor
// that each call moves on; compression gets its room as a length and returns the size in the same
// variable. Buffers that are too small are tried for each kind that takes a size, often with a
// marker behind the end to show a write too far.
TEST(Base64, Numbers) {
    const struct {
        int64 value;
        std::string text;
    } cases[] = {
        {0, "A"},
        {-1, "-B"},
        {63, "/"},
        {64, "BA"},
        {4095, "//"},
        {LLONG_MAX, "H//////////"},
        {LLONG_MIN, "-IAAAAAAAAAA"},
    };
    // Digits are worth 64 each: 64 is 1 * 64 + 0, "BA". The largest value has 63 bits, so "H"
    // carries the top three and ten digits the rest. The smallest has no positive counterpart in
    // 64 bits and still has to survive the sign.
    for (const auto& c : cases) {
        char text[BASE64_INT64_SIZE];
        EXPECT_EQ(static_cast<int>(c.text.size()), to_base64(c.value, text));
        EXPECT_EQ(c.text, text);
        int64 value = 5;
        // The number ends at the space: what follows is neither read nor counted.
        EXPECT_EQ(static_cast<int>(c.text.size()), from_base64(&value, (c.text + " BA").c_str()));
        EXPECT_EQ(c.value, value);
    }
    int64 value = 5;
    EXPECT_EQ(0, from_base64(&value, ""));
    EXPECT_EQ(0, value);
}

TEST(Base64, BytesInBothForms) {
    using namespace std::string_literals;
    const struct {
        std::string bytes, compatible, older;
    } cases[] = {
        {"abc"s, "YWJj", "YWJj"},          {"\x01"s, "AQ", "AB"},
        {"\x00\x80"s, "AIA", "A4A"},       {"\xFF\xFF\xFF"s, "////", "////"},
        {"\x01\x90\xC1"s, "AZDB", "A5/B"},
    };
    // In the older form the bits left at the end aren't moved up, so 0x01 ends in "B", where the
    // compatible form has "Q". Bytes from 0x80 also spread their sign into the digit before: 0x80
    // gives "4", 56, instead of "I", 8. Only the compatible form is decoded again.
    for (const auto& c : cases) {
        char text[20], back[20];
        int length = static_cast<int>(c.bytes.size());
        EXPECT_EQ(static_cast<int>(c.older.size()), bin_to_base64(text, sizeof(text), c.bytes.data(), length, 0));
        EXPECT_EQ(c.older, text);
        int digits = bin_to_base64(text, sizeof(text), c.bytes.data(), length, 1);
        EXPECT_EQ(c.compatible, text);
        ASSERT_EQ(length, base64_to_bin(back, sizeof(back), text, digits));
        EXPECT_EQ(c.bytes, std::string(back, static_cast<size_t>(length)));
    }

    char small[4] = {'x', 'x', 'x', 'x'};
    // Three bytes of room hold two digits and the closing zero. The fourth byte must stay as it
    // was.
    EXPECT_EQ(2, bin_to_base64(small, 3, "abc", 3, 1));
    EXPECT_STREQ("YW", small);
    EXPECT_EQ('x', small[3]);
    // Four digits make three bytes, and the closing zero needs a fourth. With room for three,
    // nothing is decoded at all.
    EXPECT_EQ(0, base64_to_bin(small, 3, "YWJj", 4));
    EXPECT_STREQ("", small);
    EXPECT_EQ(3, base64_to_bin(small, 4, "YWJj", 4));
    EXPECT_STREQ("abc", small);
}

TEST(Serial, BytesOfEachKindAndBack) {
    uint8_t buffer[64];
    uint8_t* cursor = buffer;
    serial_int16(&cursor, -2);
    serial_uint32(&cursor, 1);
    serial_int64(&cursor, -3);
    serial_float64(&cursor, 1.0);
    serial_string(&cursor, "ab");
    serial_string(&cursor, "abcdef");
    // Numbers have their highest byte first, whatever the machine's order, and strings keep their
    // closing zero.
    const uint8_t expected[] = {0xFF, 0xFE, 0, 0, 0, 1, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFD, 0x3F, 0xF0,
                                0,    0,    0, 0, 0, 0, 'a',  'b',  0,    'a',  'b',  'c',  'd',  'e',  'f',  0};
    ASSERT_EQ(static_cast<ptrdiff_t>(sizeof(expected)), cursor - buffer);
    EXPECT_EQ(0, memcmp(expected, buffer, sizeof(expected)));

    cursor = buffer;
    EXPECT_EQ(-2, unserial_int16(&cursor));
    EXPECT_EQ(1U, unserial_uint32(&cursor));
    EXPECT_EQ(-3, static_cast<int64>(unserial_uint64(&cursor)));
    EXPECT_EQ(1.0, unserial_float64(&cursor));
    char text[5] = {0, 0, 0, 0, 'x'};
    unserial_string(&cursor, text, 4);
    EXPECT_STREQ("ab", text);
    uint8_t* before = cursor;
    unserial_string(&cursor, text, 4);
    // With room for 4, three characters and a zero are stored, and the marker stays. The cursor
    // moves 5 bytes, not the 7 that the stored string takes, so it doesn't stand at the next field
    // after a string that was cut.
    EXPECT_EQ(0, memcmp("abc\0x", text, 5));
    EXPECT_EQ(5, cursor - before);
}

TEST(Zlib, RoundTripAndRoomTooSmall) {
    std::string input;
    for (int i = 0; i < 5000; i++) input += std::to_string(i);
    std::string packed(input.size(), 0), output(input.size(), 0);
    int packed_length = static_cast<int>(packed.size()), length = static_cast<int>(output.size());
    ASSERT_EQ(Z_STREAM_END, Zdeflate(input.data(), static_cast<int>(input.size()), packed.data(), packed_length));
    // packed_length went in as the room and has come back as the size used.
    ASSERT_LT(packed_length, length);
    ASSERT_EQ(Z_STREAM_END, Zinflate(packed.data(), packed_length, output.data(), length));
    EXPECT_EQ(input, output.substr(0, static_cast<size_t>(length)));

    // The length is set again before each call, since a call may change it.
    length = 100;
    EXPECT_NE(Z_STREAM_END, Zdeflate(input.data(), static_cast<int>(input.size()), output.data(), length));
    length = 100;
    EXPECT_NE(Z_STREAM_END, Zinflate(packed.data(), packed_length, output.data(), length));
    length = static_cast<int>(output.size());
    // Half of the packed data never reaches the end of the stream, although there is room enough.
    EXPECT_NE(Z_STREAM_END, Zinflate(packed.data(), packed_length / 2, output.data(), length));
}

} // namespace
