// Scanned lines and arguments.
#include "lib/text/scan.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "lib/core/list.h"
#include "lib/core/pool.h"

namespace {

TEST(Scan, ProtocolLines) {
    // The starting values differ from what the first checks expect, so a zero that was stored can
    // be told from a variable that was left alone.
    int number = -7;
    int second = -7;
    unsigned positive = 7;
    int64 large = -7;
    uint64 unsigned_large = 7;
    // Room for the 1000 characters at which a %s without a width stops, and the terminating zero.
    char a[1001];
    char b[1001];
    char letter = '?';

    EXPECT_EQ(bsscanf("Hello 5", "Hello %d", &number), 1);
    EXPECT_EQ(number, 5);
    // Text that ends early isn't a mismatch: the field counts as read and gets 0. Only text that
    // contradicts the format gives -1.
    EXPECT_EQ(bsscanf("Hello", "Hello %d", &number), 1);
    EXPECT_EQ(number, 0);
    EXPECT_EQ(bsscanf("Hellx 5", "Hello %d", &number), -1);
    // An unsigned field doesn't take the minus sign. It stores 0, and the unread "-12" does no
    // harm because the format ends there.
    EXPECT_EQ(bsscanf("-12", "%u", &positive), 1);
    EXPECT_EQ(positive, 0u);
    EXPECT_EQ(bsscanf("1 2 3", "%d", &number), 1);
    // %ld fills an int here, unlike in the standard sscanf. The second %c finds the end of the
    // text, stores a zero byte and is counted all the same.
    EXPECT_EQ(bsscanf("-12 x", "%ld %c%c", &number, &letter, a), 3);
    EXPECT_EQ(number, -12);
    EXPECT_EQ(letter, 'x');
    EXPECT_EQ(a[0], 0);

    EXPECT_EQ(bsscanf("abc \t def", "%s %s", a, b), 2);
    EXPECT_STREQ(a, "abc");
    EXPECT_STREQ(b, "def");
    EXPECT_EQ(bsscanf("abcdef", "%3s%s", a, b), 2);
    EXPECT_STREQ(a, "abc");
    EXPECT_STREQ(b, "def");
    EXPECT_EQ(bsscanf("x", "%s %s", a, b), 2);
    EXPECT_STREQ(b, "");
    EXPECT_EQ(bsscanf(std::string(1500, 'x').c_str(), "%s", a), 1);
    EXPECT_EQ(std::string(a), std::string(1000, 'x'));

    // Both ends of the 64-bit range. The smallest signed value has no positive counterpart, so
    // reading the digits first and negating later needs care.
    EXPECT_EQ(bsscanf("-9223372036854775808=18446744073709551615", "%lld=%llu", &large, &unsigned_large), 2);
    EXPECT_EQ(large, INT64_MIN);
    EXPECT_EQ(unsigned_large, UINT64_MAX);
    EXPECT_EQ(bsscanf("7000000000 8", "%qd %d", &large, &number), 2);
    EXPECT_EQ(large, 7000000000);
    EXPECT_EQ(number, 8);

    // A literal percent sign has to match but stores nothing, so success is 0 here and callers
    // must compare with -1 to find a mismatch.
    EXPECT_EQ(bsscanf("100%", "100%%"), 0);
    EXPECT_EQ(bsscanf("100", "100%%"), -1);
    EXPECT_EQ(bsscanf("ab", "abc"), -1);
    second = 3;
    EXPECT_EQ(bsscanf("1,x", "%d,%d;", &number, &second), -1);
    EXPECT_EQ(second, 0); // what was stored before the mismatch stays
    // Widths on numbers, unknown letters and formats that break off are refused, whatever the text
    // is. q is accepted before d, as above, but not before s.
    for (const char* wrong : {"%5d", "%ls", "%lx", "%5", "%", "%l", "%f", "%qs"}) {
        EXPECT_EQ(bsscanf_unchecked("12", wrong, a, b), -1) << wrong;
    }
}

// Quotes are dropped and join what they touch, so a"b c"d is the one word "ab cd". A backslash
// stays as it is, and a quote that is never closed runs to the end of the line, blanks included.
TEST(Scan, WordsOfACommandLine) {
    struct {
        const char* line;
        std::vector<std::string> words;
    } cases[] = {
        {"one \"two three\" four", {"one", "two three", "four"}},
        {"a\"b c\"d", {"ab cd"}},
        {"x\\y z", {"x\\y", "z"}},
        {"  a\t \"open end ", {"a", "open end "}},
        {"", {}},
    };
    for (const auto& c : cases) {
        std::string line = c.line;
        char* cursor = line.data();
        std::vector<std::string> words;
        // An empty word means the end of the line, and next_arg moves the cursor on with each
        // call.
        for (char* word = next_arg(&cursor); *word; word = next_arg(&cursor)) {
            words.push_back(word);
        }
        EXPECT_EQ(words, c.words) << c.line;
    }
}

TEST(Scan, ArgumentsOfACommand) {
    POOL_MEM buffer;
    int count;
    char* keywords[4];
    char* values[4];
    // A keyword without an equals sign has a null value, while "where=" has an empty one, so
    // callers can tell the two apart. The blank and the newline at the end add no fifth argument.
    EXPECT_TRUE(parse_args("restore client=fd1 where= all \n", buffer.addr(), &count, keywords, values, 4));
    ASSERT_EQ(count, 4);
    EXPECT_STREQ(keywords[1], "client");
    EXPECT_STREQ(keywords[3], "all");
    EXPECT_EQ(values[0], nullptr);
    EXPECT_STREQ(values[1], "fd1");
    EXPECT_STREQ(values[2], "");
    EXPECT_EQ(values[3], nullptr);

    std::string long_line = "a=b=c \"\" x " + std::string(5000, 'y'); // an empty word ends the list
    EXPECT_TRUE(parse_args(long_line.c_str(), buffer.addr(), &count, keywords, values, 4));
    ASSERT_EQ(count, 1);
    EXPECT_STREQ(values[0], "b=c");

    // This variant doesn't split at the equals sign. Words beyond the four places are dropped
    // without an error.
    EXPECT_TRUE(parse_args_only("1 2=3 4 5 6", buffer.addr(), &count, keywords, values, 4));
    ASSERT_EQ(count, 4);
    EXPECT_STREQ(keywords[1], "2=3");
    EXPECT_EQ(values[1], nullptr);
}

// A slash at the end belongs to the last name, so "/a/b/" gives "/a/" and "b/". The root is the
// exception: it is all path and has an empty file name.
TEST(Scan, SplitsPaths) {
    std::string deep = "/" + std::string(600, 'd') + "/";
    std::string name(700, 'n');
    struct {
        std::string whole, path, file;
    } cases[] = {
        {"/a/b/c", "/a/b/", "c"}, {"/a/b/", "/a/", "b/"}, {"c", "", "c"},         {"c/", "", "c/"},
        {"/", "/", ""},           {"", "", ""},           {"/a//b", "/a//", "b"}, {deep + name, deep, name},
    };
    for (const auto& c : cases) {
        POOL_MEM path;
        POOL_MEM file;
        int path_length, file_length;
        split_path_and_filename(c.whole.c_str(), path.addr(), &path_length, file.addr(), &file_length);
        EXPECT_EQ(path.c_str(), c.path);
        EXPECT_EQ(file.c_str(), c.file);
        EXPECT_EQ(path_length, static_cast<int>(c.path.size()));
        EXPECT_EQ(file_length, static_cast<int>(c.file.size()));
    }

    char result[PARSED_NAME_SIZE];
    EXPECT_TRUE(parseSeparatorForFile("a\\b", result));
    EXPECT_STREQ(result, "a\\\\b");
    EXPECT_TRUE(parseSeparatorForFile(std::string(1023, 'x').c_str(), result));
    // Each backslash is doubled, so these 1023 characters would become 1024 and no longer fit with
    // the terminating zero. The result is then emptied, not cut.
    EXPECT_FALSE(parseSeparatorForFile((std::string(1022, 'x') + "\\").c_str(), result));
    EXPECT_STREQ(result, "");
}

TEST(Scan, TrimsAndSkips) {
    auto edited = [](const char* text, auto edit) {
        std::string copy = text;
        edit(copy.data());
        // Built from c_str() because the edits shorten the text with a zero byte, which doesn't
        // change the size that the std::string keeps.
        return std::string(copy.c_str());
    };
    // The byte 0xA0 is negative where char is signed, and must not be taken for a blank.
    EXPECT_EQ(edited(" \t\xA0 a ", strip_leading_space), "\xA0 a ");
    // Blanks, carriage returns and newlines go, but a tab ends the stripping. The newline variant
    // below also keeps the blank.
    EXPECT_EQ(edited("a\t \r\n ", strip_trailing_junk), "a\t");
    EXPECT_EQ(edited("\n \n", strip_trailing_junk), "");
    EXPECT_EQ(edited("a \r\n", strip_trailing_newline), "a ");
    EXPECT_EQ(edited("/a//", strip_trailing_slashes), "/a");

    char line[] = "ab  c";
    char* cursor = line;
    EXPECT_TRUE(skip_nonspaces(&cursor));
    EXPECT_TRUE(skip_spaces(&cursor));
    EXPECT_STREQ(cursor, "c");
    // False tells that the end of the text was reached; the cursor has then passed the "c".
    EXPECT_FALSE(skip_nonspaces(&cursor));
    cursor = nullptr;
    EXPECT_FALSE(skip_spaces(&cursor));

    EXPECT_TRUE(fstrsch("ABC", "abcdef"));
    EXPECT_FALSE(fstrsch("abcd", "abc"));
    EXPECT_FALSE(fstrsch("a@", "a`")); // equal but for bit 0x20, and no letters
}

std::vector<std::string> pieces(const char* text, char separator, bool only_new) {
    alist list(10, true);
    int size = only_new ? split_string_delsame(text, separator, &list) : split_string(text, separator, &list);
    std::vector<std::string> result;
    for (int i = 0; i < size; i++) {
        // The strings are copied because the list goes out of scope when this function returns.
        result.push_back(static_cast<char*>(list[i]));
    }
    return result;
}

TEST(Scan, SplitsAndTrims) {
    using List = std::vector<std::string>;
    EXPECT_EQ(pieces("a,b,,c", ',', false), (List{"a", "b", "c"}));
    // Empty pieces between separators are left out, but a separator at the very start stays part
    // of the first piece.
    EXPECT_EQ(pieces(",a", ',', false), (List{",a"}));
    EXPECT_EQ(pieces("", ',', false), List());
    EXPECT_EQ(pieces("x y x", ' ', true), (List{"x", "y"}));
    // Arrays, not literals, since these functions get text that they may write to.
    char text[] = "  ab c  ";
    EXPECT_STREQ(trim(text), "ab c");
    char blanks[] = "   ";
    EXPECT_STREQ(trim(blanks), "");
    char path[] = "/a/b";
    char_replace(path, '/', '_');
    EXPECT_STREQ(path, "_a_b");
}

} // namespace
