// Patterns from outside: they find what the system's regexec finds, and cost what they are long.
#include "lib/text/bounded_pattern.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <clocale>
#include <cstring>
#include <iterator>
#include <string>

namespace {

// Compares the pattern matcher with the system's regcomp and regexec, which serve as the measure:
// both get the same patterns, options and texts, and must agree on the error message, on whether
// there is a match and on the place of each group. The comparison runs in two locales, since
// characters depend on them. The other tests cover where the two part: names that aren't valid in
// the locale, ranges beyond ASCII, and patterns or names whose cost would explode. Places are
// compared as text, so a failure shows the groups side by side.
std::string places_of(const regmatch_t* places, size_t count) {
    std::string text;
    for (size_t i = 0; i < count; i++) {
        text += "(" + std::to_string(places[i].rm_so) + "," + std::to_string(places[i].rm_eo) + ")";
    }
    return text;
}

// Patterns and names are characters of the locale, as the daemons set it.
class BoundedPatternIn : public testing::TestWithParam<const char*> {
protected:
    // The locale belongs to the whole process, so it is set before a pattern is compiled and put
    // back afterwards for the tests that follow.
    BoundedPatternIn() { EXPECT_TRUE(setlocale(LC_ALL, GetParam())); }
    ~BoundedPatternIn() override { setlocale(LC_ALL, "C"); }
};
INSTANTIATE_TEST_SUITE_P(Locale, BoundedPatternIn, testing::Values("C", "C.UTF-8"));

TEST_P(BoundedPatternIn, FindsWhatTheSystemFinds) {
    const char* const patterns[] = {
        "",
        "^",
        "$",
        "/home",
        "^/home/([^/]*)/(.*)$",
        "([^/])$",
        R"(^(.*/)?([^/]+)\.(txt|tar\.gz)$)",
        "(a|ab)(c|bcd)(d*)",
        "(a*)(a|aa)b?",
        "x*(a+|b)*",
        "((a)|b)+",
        "(a?){3}",
        "^([0-9]{1,3}\\.){3}[0-9]{1,3}$",
        "[[:upper:]][]x-]*",
        "[^a-c/]+[^[:space:]]",
        R"(\<b\w*\>|\W{2,})",
        R"(\Ba|\bx\B)",
        "a{,2}b{2,}",
        "(a|)b|()c",
        "a)b",
        "(a{0}b|x)+",
        R"(b|\s?(\<x{,1}a))", // the place before must not count for the next one
        "/caf.$",
        "é+(É|[^é])",
        "[é€]{2}",
        R"([[:lower:]]\w\>)",
        "(",
        "*a",
        "a|+",
        "^*",
        "[a",
        "[b-a]",
        "[[:word:]]",
        "a{2,1}",
        "a{1",
        "a{x}",
        "a{32768}",
        "a\\",
    };
    const char* const texts[] = {
        "",           "abcd",
        "aaab",       "/home/one/a.b/c.txt",
        "10.20.30.4", "/x/Abc-x].tar.gz",
        "a)b aa bb",  "\nbabb\nxabab",
        "ABBA bx\n",  "/café",
        "ééÉ€€ß",     "_\n./aa",
    };
    for (int options : {0, REG_ICASE, REG_NEWLINE, REG_ICASE | REG_NEWLINE}) {
        for (const char* text : patterns) {
            regex_t system;
            char reason[200] = "";
            if (int error = regcomp(&system, text, REG_EXTENDED | options)) {
                regerror(error, nullptr, reason, sizeof(reason));
            }
            BoundedPattern pattern;
            // An empty string means success on both sides, so this also checks that both refuse
            // the same patterns, in the same words.
            ASSERT_EQ(pattern.compile(text, options), reason) << text;
            if (*reason) {
                // A pattern that was refused finds nothing, not even the empty text. The
                // `continue` also skips regfree, which is only for a pattern that regcomp
                // accepted.
                EXPECT_FALSE(pattern.is_in(""));
                continue;
            }
            for (const char* name : texts) {
                // With REG_NOTBOL the text doesn't count as the start of a line, so "^/home" no
                // longer fits at its beginning.
                for (int flags : {0, REG_NOTBOL}) {
                    // Room for the whole match and three groups. Groups that a pattern lacks, or
                    // that took no part, are -1 on both sides and are compared as well.
                    regmatch_t expected[4], found[4];
                    const bool matches = regexec(&system, name, std::size(expected), expected, flags) == 0;
                    ASSERT_EQ(pattern.find(name, std::size(found), found, flags), matches) << text << " in " << name;
                    if (!matches) continue;
                    EXPECT_EQ(places_of(found, 4), places_of(expected, 4)) << text << " in " << name;
                }
                EXPECT_EQ(pattern.is_in(name), regexec(&system, name, 0, nullptr, 0) == 0) << text << " in " << name;
            }
            regfree(&system);
        }
    }
}

// A name of an older system: its bytes are no characters in UTF-8, and regexec would leave the file out.
TEST_P(BoundedPatternIn, FindsNamesInOtherCharacterSets) {
    BoundedPattern pattern;
    ASSERT_EQ(pattern.compile("^/home/caf.[^/]*x$"), "");
    // In UTF-8, \xe9 opens a character of three bytes that the space breaks off, and the full stop
    // breaks off \xc3. Each such byte has to count as one character, so that "." and "[^/]" can
    // take it.
    EXPECT_TRUE(pattern.is_in("/home/caf\xe9 \xc3.x"));
}

// regcomp refuses these in some locales.
TEST(BoundedPattern, KnowsRangesBeyondAscii) {
    setlocale(LC_ALL, "C.UTF-8");
    BoundedPattern pattern;
    ASSERT_EQ(pattern.compile("^[€à-ïé-ôß]+$"), "");
    EXPECT_TRUE(pattern.is_in("àéïðô€ß"));
    // The neighbours just outside must stay out: õ follows ô directly, and ₭ follows €.
    for (const char* other : {"ßá€õ", "߀₭", "þ"}) EXPECT_FALSE(pattern.is_in(other)) << other;
    setlocale(LC_ALL, "C");
}

// The system's regexec takes from seconds to for ever for each of them.
TEST(BoundedPattern, CostsWhatItIsLong) {
    std::string name;
    for (unsigned i = 0, random = 1; i < 60000; i++) {
        // A fixed seed and unsigned arithmetic, which wraps, give the same name on each run: 30000
        // times "a", then a mixture of "a" and "b".
        random = random * 1103515245 + 12345;
        name += i < 30000 || (random >> 16) % 2 ? 'a' : 'b';
    }
    for (const char* text : {"(x?(a*|a.)*)*c", "^(x?(a*|a.)*)*", "a.*c", "(a|aa)*c", "(a|b)*a(a|b){100}c", "(a?){100}$",
                             "((a|b)*a(a|b){12})*c", "([a-z]*/)*x$", ".*.*.*.*(.*)(.*)c"}) {
        BoundedPattern pattern;
        ASSERT_EQ(pattern.compile(text), "") << text;
        regmatch_t places[3];
        // The name has only "a" and "b", so a pattern that needs a "c" or an "x" at its end must
        // fail, and only after the matcher has ruled out all the ways to get there. The others
        // match, if only with an empty piece.
        const bool can_match = std::string(text).back() != 'c' && !strstr(text, "x$");
        EXPECT_EQ(pattern.find(name.c_str(), std::size(places), places), can_match) << text;
    }
    BoundedPattern pattern;
    EXPECT_THAT(pattern.compile("(a*)\\1b"), testing::HasSubstr("back reference"));
    // Three nested counts of 100 would stand for 1000000 copies of "a".
    EXPECT_THAT(pattern.compile("((a{100}){100}){100}"), testing::HasSubstr("repetitions are too large"));
    for (const std::string& large : {std::string(25000, '('), std::string(2000000, 'a'), "a" + std::string(900000, '*'),
                                     std::string(900000, '|')}) {
        // Deep nesting, sheer length, piled-up stars and empty alternatives must each come back as
        // an error message. Only ten characters are shown, to keep a failure readable.
        EXPECT_NE(pattern.compile(large.c_str()), "") << large.substr(0, 10);
    }
}

} // namespace
