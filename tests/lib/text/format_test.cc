// Formatted printing.
#include "lib/text/format.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <string>

namespace {

// Prints format strings through the formatter and compares the resulting texts. The helper passes
// its arguments on as a va_list, prints into 500 bytes and returns the text, checking on the way
// that the reported length equals the written one. The first test calls bsnprintf itself, because
// a cut text reports a length other than what is left in the buffer.
std::string format(const char* text, ...) {
    char buffer[500];
    va_list arguments;
    va_start(arguments, text);
    int length = bvsnprintf(buffer, sizeof(buffer), text, arguments);
    va_end(arguments);
    EXPECT_EQ(length, static_cast<int>(strlen(buffer))) << text;
    return buffer;
}

TEST(Format, CutsAtTheEndOfTheBuffer) {
    struct {
        const char* text;
        int result;
        const char* left;
    } cases[] = {{"abcdefgh", 5, "abcd"}, {"abcde", 5, "abcd"}, {"abcd", 4, "abcd"}, {"abc", 3, "abc"}, {"", 0, ""}};
    for (const auto& c : cases) {
        // The size passed is 5, so the literal's closing zero in the sixth byte must survive and
        // shows a write past the end.
        char buffer[6] = "?????";
        EXPECT_EQ(bsnprintf(buffer, 5, runtime_format(c.text)), c.result) << c.text;
        EXPECT_STREQ(buffer, c.left);
        EXPECT_EQ(buffer[5], 0);
    }
    char buffer[9];
    memset(buffer, '#', sizeof(buffer));
    // The cut falls into the padding of %30d: 7 characters and the zero fill the 8 bytes, and the
    // conversions behind it must add nothing.
    EXPECT_EQ(bsnprintf(buffer, 8, "%s%30d%-30s%030.5f", "ab", 1, "c", 1.0), 8);
    EXPECT_STREQ(buffer, "ab     ");
    EXPECT_EQ(buffer[8], '#');
}

TEST(Format, Integers) {
    EXPECT_EQ(format("%d|%i|%5d|%-5d|%.3d", 0, -7, 42, 42, 7), "0|-7|   42|42   |007");
    // A sign counts towards the width and stands before the zeros, as in -0042.
    EXPECT_EQ(format("%05d|%-05d|%05d|%+u|%+d|% d", 42, 42, -42, 7u, 7, 7), "00042|00042|-0042|7|+7| 7");
    EXPECT_EQ(format("%8.3d|%08.3d|%-8.3d|%*d|%.*d", 7, 7, 7, 4, 7, 4, 7), "     007|000007|007     |   7|0007");
    EXPECT_EQ(format("%#x|%x|%X|%o", 255, -1, 0xBEEF, 8), "ff|ffffffff|BEEF|10");
    EXPECT_EQ(format("%llx|%llo", -1LL, ~0ULL), "ffffffffffffffff|1777777777777777777777");
    EXPECT_EQ(format("%lld|%qd|%zu|%llu", INT64_MIN, -5LL, size_t{1} << 40, ~0ULL),
              "-9223372036854775808|-5|1099511627776|18446744073709551615");
    // 'l' takes 32 bits, whatever stands in the upper half of the argument
    EXPECT_EQ(format("%ld|%lu|%hd", 0x700000005LL, 0x700000006LL, 70000), "5|6|70000");
    EXPECT_EQ(format("%p", reinterpret_cast<void*>(0xABC0)), "abc0");
}

TEST(Format, Texts) {
    const char open_end[3] = {'a', 'b', 'c'};
    const char* null = nullptr;
    EXPECT_EQ(format("%s|%.3s|%.s|%-5s|%5s|%5.1s", null, "abcdef", "abc", "ab", "ab", "xy"),
              "<NULL>|abc||ab   |   ab|    x");
    // open_end has no closing zero, so the precision must bound the read; a negative precision
    // prints nothing.
    EXPECT_EQ(format("%.*s|%.*s", 3, open_end, -1, "abc"), "abc|");
    EXPECT_EQ(format("%ls|%.2ls|%4ls", L"wide", L"wide", L"x"), "wide|wi|   x");
    EXPECT_EQ(format("%ls", static_cast<const wchar_t*>(nullptr)), "<NULL>");
    EXPECT_EQ(format("%5c|%5%|", 'A'), "A|%|");
}

TEST(Format, FixedPointNumbers) {
    EXPECT_EQ(format("%e|%g|%f", 1234.5, 0.25, -1.0), "1234.500000|0.250000|-1.000000");
    // Decimals stop at nine, and halves round away from zero: 2.5 gives 3.
    EXPECT_EQ(format("%.12f|%.1f|%.0f|%.2f", 0.5, 1.25, 2.5, 9.999), "0.500000000|1.3|3|10.00");
    EXPECT_EQ(format("%05.1f|%5.0f|%-7.1f|%-07.1f|%+.1f|% .1f", -1.25, 3.0, 1.5, 1.5, 1.5, 1.5),
              "-01.3|    3|1.5    |1.5    |+1.5| 1.5");
    // 2^63 is one more than a signed 64-bit integer holds.
    EXPECT_EQ(format("%.1f|%.0f|%f|%f", 1e20, 9223372036854775808.0, std::nan(""), -INFINITY),
              "100000000000000000000.0|9223372036854775808|nan|-inf");
}

TEST(Format, IgnoresWhatItDoesNotKnow) {
    EXPECT_EQ(format("abc%"), "abc");
    EXPECT_EQ(format("a%wdb|%y|%w"), "ab||");
    EXPECT_EQ(format("a%-5"), "a");
}

} // namespace
