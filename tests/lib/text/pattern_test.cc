// Regular expressions from outside: what administrators write goes through, what would cost a host its memory doesn't.
#include "lib/text/pattern.h"

#include <gtest/gtest.h>

#include <string>

// Sends patterns through compile_pattern and compares the code it returns. Long but harmless
// patterns must compile, plain syntax errors keep their usual codes, and patterns that would grow
// too large give REG_ESIZE. The helper builds the long ones by repetition.
static std::string repeat(const std::string& text, int count) {
    std::string result;
    for (int i = 0; i < count; i++) result += text;
    return result;
}

TEST(Pattern, Table) {
    std::string hosts = "^/(home";
    for (int i = 0; i < 500; i++) hosts += "|srv/host" + std::to_string(i);
    // Size is not a matter of length: "((a{100}){100}){100}" is short but stands for a million
    // copies, while 4000 escaped or bracketed parentheses are plain characters and pass.
    const struct {
        std::string pattern;
        int result;
    } cases[] = {
        {"", 0},
        {R"(^/home/[^/]+/\.cache(/|$))", 0},
        {"^([0-9]{1,3}\\.){3}[0-9]{1,3}$", 0},
        {"^.{1,255}$", 0},
        {"[[:alpha:]_][[:alnum:]_]*[])}{+*(]", 0},
        {hosts + ")/", 0},
        {repeat("(", 100) + "a" + repeat(")", 100), 0},
        {std::string(4000, 'a'), 0},
        {repeat("\\(", 4000), 0},
        {repeat("[(+]", 4000), 0},
        {"a)", 0},
        {"(a", REG_EPAREN},
        {"[a", REG_EBRACK},
        {repeat("(", 25000), REG_ESIZE},
        {"a" + std::string(26, '+'), REG_ESIZE},
        {"((a{100}){100}){100}", REG_ESIZE},
        {"(a{0,30000}b){,30000}", REG_ESIZE},
        {"a{30000}", REG_ESIZE},
        {repeat("(a|())", 5000), REG_ESIZE},
        {repeat("a*", 5000), REG_ESIZE},
    };
    for (const auto& c : cases) {
        regex_t compiled;
        int result = compile_pattern(&compiled, c.pattern.c_str(), REG_EXTENDED);
        EXPECT_EQ(result, c.result) << c.pattern.substr(0, 60);
        // Only a successful compilation leaves something to free.
        if (result == 0) regfree(&compiled);
    }
}
