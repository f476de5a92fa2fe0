// Name patterns and selection lists.
#include "lib/text/match.h"

#include <gtest/gtest.h>

#include <chrono>
#include <random>
#include <string>

#include "lib/text/sellist.h"

namespace {

// Checks fnmatch and the selection lists against tables of inputs and results. The short flag
// names keep the table readable. Since a matcher that remembers a single place to retry is easy to
// get wrong, random patterns are also compared with try_everything, a slow matcher that follows
// the definition literally, and a pattern full of stars guards the running time. The lists are set
// from a text and then read through their size, their expanded form and next().
constexpr int PATH = FNM_PATHNAME, NOESC = FNM_NOESCAPE, DOT = FNM_PERIOD, LEAD = FNM_LEADING_DIR, FOLD = FNM_CASEFOLD;

TEST(Match, Table) {
    // With PATH neither a star, a "?" nor a bracket matches "/". A bracket that is not closed
    // counts as plain text, and "]" in first place is a member of the set. Bytes compare as
    // signed: \xe0 to \xef is -32 to -17 and holds \xe9, which is -23, while a range from "a", 97,
    // up to -17 is empty.
    struct {
        const char* pattern;
        const char* name;
        int flags;
        bool matches;
    } const cases[] = {
        {"", "", 0, true},
        {"", "a", 0, false},
        {"*.c", "dir/a.c", 0, true},
        {"*.c", "dir/a.c", PATH, false},
        {"*/a.c", "dir/a.c", PATH, true},
        {"*/a.c", "x/dir/a.c", PATH, false},
        {"*a*b", "xayab", 0, true},
        {"*a*b*", "xayaxc", 0, false},
        {"a*b/c*d", "axxb/cxxd", PATH, true},
        {"a*b/c*d", "ab/xb/cd", PATH, false},
        {"*", "", 0, true},
        {"*", ".profile", 0, true},
        {"*", ".profile", DOT, false},
        {".*", ".profile", DOT, true},
        {"?profile", ".profile", DOT, false},
        {"[.]profile", ".profile", DOT, false},
        {"*/*", "a/.b", PATH | DOT, false},
        {"*/*", "a/.b", DOT, true},
        {"[]a]", "]", 0, true},
        {"[]a]", "a", 0, true},
        {"[!a-c]x", "dx", 0, true},
        {"[!a-c]x", "bx", 0, false},
        {"[^a-c]x", "bx", 0, false},
        {"[a-", "[a-", 0, true},
        {"[a-", "a", 0, false},
        {"[a-]x", "-x", 0, true},
        {"[\\]]", "]", 0, true},
        {"[a/]", "a", PATH, false},
        {"a[/]b", "a/b", PATH, false},
        {"a[/]b", "a/b", 0, true},
        {"a?b", "a/b", PATH, false},
        {"A*", "abc", 0, false},
        {"A*", "abc", FOLD, true},
        {"[A-C]x", "bX", FOLD, true},
        {"a\\*", "a*", 0, true},
        {"a\\*", "ab", 0, false},
        {"a\\*", "a\\bc", NOESC, true},
        {"a\\", "a\\", 0, true},
        {"usr", "usr/lib", 0, false},
        {"usr", "usr/lib", LEAD, true},
        {"u*", "usr/lib", LEAD | PATH, true},
        {"u*r", "usr/lib", LEAD | PATH, true},
        {"u*i", "usr/lib", LEAD | PATH, false},
        {"[\xe0-\xef]", "\xe9", 0, true}, // signed order: below zero as well
        {"[a-\xef]", "\xe9", 0, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(fnmatch(c.pattern, c.name, c.flags), c.matches ? 0 : 1)
            << c.pattern << " against " << c.name << " with " << c.flags;
    }
}

// The rule as it is defined: every star tries every length.
bool try_everything(const char* p, const char* s, int flags) {
    // At the end of the pattern the name must be used up too, or, with LEAD, go on with a "/".
    if (!*p) return !*s || ((flags & LEAD) && *s == '/');
    if (*p == '*') {
        // The rest is tried before the star takes another character, first with an empty star. The
        // "/" is tested after that, so under PATH the rest may still begin at the slash.
        for (;; s++) {
            if (try_everything(p + 1, s, flags)) return true;
            if (!*s || ((flags & PATH) && *s == '/')) return false;
        }
    }
    // Both "?" and a plain character need one character of the name; only "?" is barred from "/"
    // under PATH.
    if (!*s || (*p == '?' ? (flags & PATH) && *s == '/' : *p != *s)) return false;
    return try_everything(p + 1, s + 1, flags);
}

TEST(Match, OneRetryPointIsEnough) {
    // The fixed seed repeats the same patterns in each run, so a failure can be reproduced.
    std::mt19937 random(11);
    auto text = [&](const char* letters, size_t kinds, size_t longest) {
        std::string result;
        // The length is drawn once, from 0 to longest, so empty patterns and names occur as well.
        for (size_t length = random() % (longest + 1); result.size() < length;) {
            result += letters[random() % kinds];
        }
        return result;
    };
    for (int i = 0; i < 200000; i++) {
        // Few letters and short texts make matches frequent and keep the exponential comparison
        // affordable. Brackets, backslashes and the other flags are left out, because
        // try_everything doesn't know them.
        std::string pattern = text("ab/*?", 5, 7);
        std::string name = text("ab/", 3, 8);
        for (int flags : {0, PATH, LEAD, LEAD | PATH}) {
            ASSERT_EQ(fnmatch(pattern.c_str(), name.c_str(), flags) == 0,
                      try_everything(pattern.c_str(), name.c_str(), flags))
                << pattern << " against " << name << " with " << flags;
        }
    }
}

TEST(Match, ManyStars) {
    std::string name(2000, 'a');
    std::string pattern;
    for (int i = 0; i < 63; i++) {
        pattern += "*a";
    }
    // 64 stars in a row still match.
    EXPECT_EQ(fnmatch((pattern + "*").c_str(), name.c_str(), 0), 0);
    EXPECT_EQ(fnmatch((pattern + "*b").c_str(), name.c_str(), 0), 1); // would take for ever with a retry for each star
    // With 65 stars the expected answer is "no match", although 2000 letters would satisfy the
    // pattern: the number of stars or the length is limited.
    EXPECT_EQ(fnmatch((pattern + "*a*a").c_str(), name.c_str(), 0), 1);
}

TEST(Sellist, Table) {
    struct {
        const char* text;
        const char* numbers; // expanded, when the text is good
        int count;
        const char* error;
    } const cases[] = {
        {"1,3-5 7", "1,3,4,5,7", 5, nullptr},
        {"12,", "12", 1, nullptr},
        {"ALL", "0", 1, nullptr},
        {"1, 2", "", 0, "Input value is not an integer.\n"},
        {"5-3", "", 0, "Range end not bigger than start.\n"},
        {"3-3", "", 0, "Range end not bigger than start.\n"},
        {"-3", "", 0, "Negative numbers not permitted.\n"},
        {"1-x", "", 0, "Range end is not integer.\n"},
        {"x-1", "", 0, "Range start is not an integer.\n"},
        {"18446744073709551619", "", 0, "Input value is not an integer.\n"}, // 3 in 64 bits
        {"1-9223372036854775807", "", 0, "Range end is not integer.\n"},
        {"0", "", 0, "Selection items must be be greater than zero.\n"},
        {".", "", 0, "User cancel requested.\n"},
    };
    for (const auto& c : cases) {
        // A new list for each case, so no error text or item is carried over.
        sellist list;
        EXPECT_EQ(list.set_string(c.text, true), c.error == nullptr) << c.text;
        // Null equals only null here, so a good text must leave no error message at all.
        EXPECT_STREQ(list.get_errmsg(), c.error) << c.text;
        EXPECT_STREQ(list.get_expanded_list(), c.numbers) << c.text;
        // Reading the expanded list has used up the items, so nothing is left; a refused text has
        // none to begin with.
        EXPECT_EQ(list.next(), -1) << c.text;
        if (!c.error) {
            EXPECT_EQ(list.size(), c.count) << c.text;
        }
    }
    sellist all;
    ASSERT_TRUE(all.set_string("all", false));
    // "all" is handed out as the single item 0, which can't be mistaken for a selected number,
    // since a 0 in the text is refused.
    EXPECT_EQ(all.next(), 0);
    EXPECT_TRUE(all.is_all());
    EXPECT_EQ(all.next(), -1);

    sellist large;
    EXPECT_TRUE(large.set_string("1-99999999999", true)); // counted, not walked through
    EXPECT_EQ(large.next(), 1);
}

} // namespace
