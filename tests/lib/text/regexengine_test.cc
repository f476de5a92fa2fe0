// Regular expressions, also against another engine.
#include "lib/text/regexengine.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <regex.h>

#include <regex>
#include <string>

#include "lib/core/memory.h"
#include "lib/text/regexprogram.h"

namespace {

// Compiles an expression for as long as the object lives and renders matches as short texts that
// the tables can compare. The syntax is a global setting read by the compiler, so a Syntax object
// has to be set up before the Expression is built. Besides the tables, the tests check limits, the
// instructions generated for loops, and agreement with std::regex on random patterns. A failed
// compilation is kept in rc, and match() then returns the error text.
struct Expression {
    b_regex_t re;
    int rc;
    explicit Expression(const std::string& pattern, int flags = 0) { rc = b_regcomp(&re, pattern.c_str(), flags); }
    // Runs after a failed compilation too. An Expression must not be copied, or both copies would
    // free the same program.
    ~Expression() { b_regfree(&re); }
    std::string error() {
        char buffer[100];
        // The code passed is a fixed 1, yet different texts come back: the message is taken from
        // the expression, not from the code.
        EXPECT_EQ(b_regerror(1, &re, buffer, sizeof(buffer)), 0u);
        return buffer;
    }
    // "start-end" of the match and of each group up to the first that took no part, "no", or the compiler's error.
    std::string match(const char* text) {
        if (rc != 0) return error();
        b_regmatch_t found[20];
        if (b_regexec(&re, text, 20, found, 0) != 0) return "no";
        std::string result;
        // The loop has no bound of its own and relies on an entry of -1. The last entry of the
        // array gets one even when there are more groups, as the test with an array of one shows.
        for (int i = 0; found[i].rm_so >= 0; i++) {
            result += (i ? " " : "") + std::to_string(found[i].rm_so) + "-" + std::to_string(found[i].rm_eo);
        }
        return result;
    }
};

// Switches the global syntax and puts the previous one back at the end of the scope, so other
// tests are not affected.
struct Syntax {
    int before;
    explicit Syntax(int bits) : before(b_re_set_syntax(bits)) {}
    ~Syntax() { b_re_set_syntax(before); }
};

TEST(RegexEngine, Table) {
    constexpr int usual = RE_SYNTAX_DEFAULT;
    // In the usual syntax a newline in the pattern separates alternatives like "|", and "^" also
    // matches behind a newline in the text. "^a|b" finds the b in "xb", because "^" belongs to the
    // first alternative; with RE_TIGHT_BAR it holds for both, and nothing matches. For "(a*)*b" on
    // "aab" the group reports 2-2, the empty last round of the loop.
    struct {
        const char* pattern;
        const char* text;
        const char* result;
        int syntax;
    } const cases[] = {
        {"a(b|c)+d", "abcbd", "0-5 3-4", usual},
        {"b", "aab", "2-3", usual},
        {"x?", "", "0-0", usual},
        {"a*a", "aaa", "0-3", usual},
        {"a|ab", "ab", "0-1", usual}, // the first alternative, not the longest
        {"x|b\ny", "aby", "1-2", usual},
        {"^ab", "cab", "no", usual},
        {"^ab", "c\nab", "2-4", usual},
        {"a$", "ab\na", "3-4", usual},
        {".*", "ab\nc", "0-2", usual},
        {"[]a-]+", "x-]a", "1-4", usual},
        {"[^a]", "a\n", "1-2", usual},
        {"[c-a]|x", "bx", "1-2", usual},
        {"(a+)b\\1", "aaba", "1-4 1-2", usual},
        {"\\<b\\w*\\>", "ab bc", "3-5", usual},
        {"\\Bb", "b ab", "3-4", usual},
        {"\\`a\\'", "a", "0-1", usual},
        {"\\(a\\)", "(a)", "0-3", usual},
        {"a{2}", "a{2}", "0-4", usual},
        {"(a*)*b", "aab", "0-3 2-2", usual}, // loops over nothing end
        {"(a*)+$", "b", "1-1 1-1", usual},
        {"((a|b)*c?)*d", "abcabd", "0-6 5-5 4-5", usual},
        {"a^b", "", "Badly placed special character", usual},
        {"*a", "", "Badly placed special character", usual},
        {"a$b", "", "Badly placed special character", usual},
        {"(a", "", "Badly placed parenthesis", usual},
        {"a)", "", "Badly placed parenthesis", usual},
        {"a\\", "", "Regular expression ends prematurely", usual},
        {"[a", "", "Regular expression ends prematurely", usual},
        {"\\0", "", "Bad match register number", usual},
        {"a^b", "a^b", "0-3", usual & ~RE_CONTEXT_FREE_OPS},
        {"*a$b", "*a$b", "0-4", usual & ~RE_CONTEXT_FREE_OPS},
        {"\\(a\\|b\\)(", "xb(", "1-3 1-2", 0},
        {"a\\+b+", "aab+", "0-4", RE_ESCAPED_PLUS_QM},
        {"^a|b", "xb", "1-2", usual},
        {"^a|b", "xb", "no", usual | RE_TIGHT_BAR},
        {"\\w", "aw", "1-2", usual | RE_NO_EXTENSIONS},
        {"\\x41\\t", "A\t", "0-2", usual | RE_ESCAPE_SEQUENCES},
        {"[\\x41-\\x43]+", "ABCD", "0-3", usual | RE_ESCAPE_SEQUENCES},
        {"\\xZ1", "", "Bad hexadecimal number", usual | RE_ESCAPE_SEQUENCES},
        {"(a)\\v10", "aa", "0-2 0-1", usual | RE_ESCAPE_SEQUENCES},
        {"\\v00", "", "Bad match register number", usual | RE_ESCAPE_SEQUENCES},
        {"\\v1", "", "Regular expression ends prematurely", usual | RE_ESCAPE_SEQUENCES},
    };
    uint32_t before = sm_buffers;
    for (const auto& c : cases) {
        // Has to stand before the Expression, which is a temporary of the next statement and gone
        // before the syntax is restored.
        Syntax syntax(c.syntax);
        EXPECT_EQ(Expression(c.pattern).match(c.text), c.result) << c.pattern << " in " << c.text;
    }
    // The count must be back where it was, so patterns that failed to compile have returned their
    // memory as well.
    EXPECT_EQ(sm_buffers, before);
}

TEST(RegexEngine, EitherCase) {
    Expression expression("ABC", REG_ICASE_FLAG);
    EXPECT_EQ(expression.match("xaBc"), "1-4");
    // Ignoring case must not turn \W into \w; otherwise the match would be "ab" at 0-2 instead of
    // "a-" at 3-5.
    EXPECT_EQ(Expression("A\\W", REG_ICASE_FLAG).match("ab a-"), "3-5");
    // The last entry of the array is kept for the end mark, so an array of one learns that there
    // is a match but not where.
    b_regmatch_t only[1];
    EXPECT_EQ(b_regexec(&expression.re, "abc", 1, only, 0), 0);
    EXPECT_EQ(only[0].rm_so, -1);
}

TEST(RegexEngine, Limits) {
    auto repeated = [](const char* text, int count) {
        std::string result;
        for (int i = 0; i < count; i++) {
            result += text;
        }
        return result;
    };
    Expression many(repeated("(a)", 120));
    EXPECT_EQ(many.rc, 0);
    // Groups beyond the registers still take part in the match, they just aren't recorded: all 120
    // letters are matched below.
    EXPECT_EQ(many.re.num_registers, 100);
    EXPECT_EQ(many.match(repeated("a", 120).c_str()).substr(0, 5), "0-120");
    // 99 nested groups are the most that compile, and further down 100 bars in a row.
    EXPECT_EQ(Expression(repeated("(", 99) + "a" + repeated(")", 99)).rc, 0);
    EXPECT_EQ(Expression(repeated("(", 100) + "a" + repeated(")", 100)).error(), "Regular expression too complex");
    EXPECT_EQ(Expression("a" + repeated("|a", 100)).rc, 0);
    EXPECT_EQ(Expression("a" + repeated("|a", 101)).error(), "Regular expression too complex");
    // Further than a jump reaches.
    EXPECT_EQ(Expression("(" + repeated("a", 20000) + ")*b").error(), "Regular expression too complex");
    // More failure points than the first page holds.
    std::string text = repeated("ab", 50000);
    // The loop first takes the whole text and then gives back the last "ab", so its final round is
    // the b at 99997.
    EXPECT_EQ(Expression("(a|b)*ab$").match(text.c_str()), "0-100000 99997-99998");
}

TEST(RegexEngine, LoopsWithoutBacktracking) {
    auto instructions = [](const char* pattern) {
        Expression expression(pattern);
        std::string codes;
        // Instructions differ in length, so the walk has to advance by the size of each; otherwise
        // operands would be read as codes.
        for (int at = 0; at < expression.re.used; at += instruction_size(expression.re.buffer[at])) {
            codes += std::to_string(expression.re.buffer[at]) + " ";
        }
        return codes;
    };
    EXPECT_EQ(instructions("a*"), "11 4 22 0 ");
    // The loop ends in another instruction than in "a*", because here an a may follow it: the loop
    // must be able to give a letter back.
    EXPECT_EQ(instructions("a*a"), "11 4 9 4 0 ");
    EXPECT_EQ(instructions("(ab)*c"), "11 6 4 4 7 12 4 0 ");
    EXPECT_EQ(instructions("a+b|c"), "11 13 11 4 22 4 9 4 0 ");
}

// A random expression; loops get only what can't match nothing, where engines differ.
std::string random_pattern(std::mt19937& random, int depth, bool& nullable) {
    bool a, b;
    // At depth 0 only a simple piece is possible, which ends the recursion.
    switch (depth == 0 ? 0 : random() % 7) {
    case 1:
    case 2: {
        // The two sides are drawn in separate statements, because within one expression their
        // order would be up to the compiler and the seed would no longer fix the pattern.
        std::string left = random_pattern(random, depth - 1, a);
        std::string right = random_pattern(random, depth - 1, b);
        nullable = a && b;
        return left + right;
    }
    case 3: {
        std::string left = random_pattern(random, depth - 1, a);
        std::string right = random_pattern(random, depth - 1, b);
        nullable = a || b;
        return "(" + left + "|" + right + ")";
    }
    case 4:
    case 5: {
        std::string body = "(" + random_pattern(random, depth - 1, a) + ")";
        // A body that can match nothing gets only "?", which keeps empty rounds of a loop out of
        // the comparison.
        const char* loop = a ? "?" : random() % 2 ? "*" : "+";
        // With "?" or "*" the whole can be empty; with "+" only if its body can, and such a body
        // has been given "?" above.
        nullable = a || *loop != '+';
        return body + loop;
    }
    case 6: nullable = true; return std::string(1, "ab"[random() % 2]) + "*";
    default:
        nullable = false;
        // Each of these takes exactly one character, hence nullable is false.
        const char* simple[] = {"a", "b", "c", ".", "[ab]", "[^a]"};
        return simple[random() % 6];
    }
}

TEST(RegexEngine, AgreesWithAnotherEngine) {
    std::mt19937 random(17);
    for (int i = 0; i < 4000; i++) {
        bool nullable;
        std::string pattern = random_pattern(random, 4, nullable);
        Expression expression(pattern);
        ASSERT_EQ(expression.rc, 0) << pattern << ": " << expression.error();
        unsigned char map[256];
        // The default grammar also prefers the first alternative that works over the longest, so
        // the lengths of the matches can be compared.
        std::regex other(pattern);
        for (int j = 0; j < 5; j++) {
            std::string text;
            for (size_t length = random() % 10; text.size() < length;) {
                text += "abc"[random() % 3];
            }
            std::smatch expected;
            bool found = std::regex_search(text, expected, other);
            auto* bytes = reinterpret_cast<const unsigned char*>(text.c_str());
            int size = static_cast<int>(text.size());
            // The map of possible first bytes is only there to save time; the result must be the
            // same without it.
            for (bool with_map : {false, true}) {
                expression.re.fastmap = with_map ? map : nullptr;
                // Makes the engine fill the map anew for this expression instead of trusting what
                // the array holds.
                expression.re.fastmap_accurate = false;
                b_re_registers registers;
                int position = b_re_search(&expression.re, bytes, size, 0, size, &registers);
                ASSERT_EQ(position, found ? expected.position() : -1) << pattern << " in " << text << " " << with_map;
                if (found) {
                    // The registers hold positions in the whole text, so the start is subtracted
                    // to get a length.
                    ASSERT_EQ(registers.end[0] - position, expected.length()) << pattern << " in " << text;
                }
            }
            // Downwards: the last place where a match begins.
            int last = size;
            while (last >= 0 && b_re_match(&expression.re, bytes, size, last, nullptr) < 0) {
                last--;
            }
            // A negative range searches from the end towards the start and must stop at the same
            // place as the loop.
            ASSERT_EQ(b_re_search(&expression.re, bytes, size, size, -size, nullptr), last)
                << pattern << " in " << text;
        }
        // The map is a local array of this test, so the expression has to let go of it before its
        // destructor calls b_regfree.
        expression.re.fastmap = nullptr;
    }
}

} // namespace
