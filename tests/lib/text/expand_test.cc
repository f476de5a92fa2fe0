// The variable expansion language.
#include "lib/text/expand.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <string>

#include "lib/core/memory.h"

namespace {

// a, b, value, empty, text are plain; n holds three elements; m counts down from 2 to 0; always has any index.
var_rc_t lookup(var_t*, void* context, const char* name, int length, int increment, int index, const char** value,
                int* value_length, int* capacity) {
    // "self" holds a reference to itself, for the test of an index expression that would otherwise
    // expand without end.
    static const std::map<std::string, std::string> plain = {{"a", "x"},    {"b", "a"},           {"value", "hello"},
                                                             {"empty", ""}, {"text", "one\ntwo"}, {"self", "$self"},
                                                             {"zero", "0"}};
    static const char* const elements[] = {"a", "b", "c"};
    static const char* const indexes[] = {"2", "1", "0"};
    // The fixture passes its counter as the context, so a test can see how often a lookup was
    // asked to increment.
    if (context) *static_cast<int*>(context) += increment;
    // The name points into the input and is followed by more of it, so the length has to be used.
    std::string key(name, static_cast<size_t>(length));
    const char* text;
    if (auto found = plain.find(key); found != plain.end()) {
        text = found->second.c_str();
    } else if ((key == "n" || key == "m") && index >= 0 && index < 3) {
        // m[0], m[1], m[2] are "2", "1", "0", so using m as an index for n walks n backwards. An
        // index outside 0 to 2 is undefined, which is how a loop without limits finds its end.
        text = key == "n" ? elements[index] : indexes[index];
    } else if (key == "always") {
        text = "!";
    } else {
        return VAR_ERR_UNDEFINED_VARIABLE;
    }
    *value = bstrdup(text); // handed over
    *value_length = static_cast<int>(strlen(text));
    *capacity = *value_length + 1;
    return VAR_OK;
}

var_rc_t operate(var_t*, void*, const char* name, int, const char* argument, int, const char* value, int length,
                 const char** result, int* result_length, int* capacity) {
    // Static, because the result still points to it after the return. It holds until the next
    // call.
    static std::string text;
    if (strcmp(name, "same") == 0) {
        *result = value;
        *result_length = length;
    } else if (strcmp(name, "show") == 0) {
        text = std::string(value) + "(" + (argument ? argument : "none") + ")";
        *result = text.c_str();
        *result_length = static_cast<int>(text.size());
    } else {
        return VAR_ERR_UNDEFINED_OPERATION;
    }
    *capacity = 0;
    // The capacity is 0 here, where the lookup gives a real one: this result is the caller's own
    // value or the static text, so it isn't handed over and nobody may free it.
    return VAR_OK;
}

struct Expand : testing::Test {
    var_t* var = nullptr;
    int increments = 0;
    // Read before var_create, and compared after var_destroy, so a test that doesn't free each
    // result it gets fails at its end.
    uint32_t before = sm_buffers;
    void SetUp() override {
        ASSERT_EQ(var_create(&var), VAR_OK);
        ASSERT_EQ(var_config(var, VAR_SET_VALUE_CALLBACK, lookup, &increments), VAR_OK);
        ASSERT_EQ(var_config(var, VAR_SET_OPERATION_CALLBACK, operate, nullptr), VAR_OK);
    }
    void TearDown() override {
        var_destroy(var);
        EXPECT_EQ(sm_buffers, before);
    }
    // The result, or the code.
    std::string expand(const std::string& input, int force = 0) {
        char* result = nullptr;
        int length = 0;
        var_rc_t rc = var_expand(var, input.data(), static_cast<int>(input.size()), &result, &length, force);
        // Nothing is freed on this way out, so a buffer that a failed expansion left behind would
        // show in TearDown.
        if (rc != VAR_OK) return std::to_string(rc);
        std::string text(result, static_cast<size_t>(length));
        bfree(result);
        return text;
    }
};

TEST_F(Expand, ReferencesAndLoops) {
    // An undefined variable leaves its reference as it was written, while wrong syntax gives a
    // code. Subtraction groups from the right: 8-(2-(1-4)) is 3, beyond n's last index, so that
    // reference stays. Loop limits are start, step and stop, with the stop included: {0,3} runs
    // four times, {0,2,} takes 0 and 2, and {3,1} doesn't run. "#" is the index of the innermost
    // loop.
    const std::pair<const char*, const char*> cases[] = {
        {"1${a}2", "1x2"},
        {"1$a2", "1$a2"},
        {"${$b}", "x"},
        {"${${b}}", "x"},
        {"${a}${b}", "xa"},
        {"$c ${c} ${c:u}", "$c ${c} ${c:u}"},
        {"${}", "${}"},
        {"$a+", "x+"},
        {"${a+}", "x"},
        {"$", "-11"},
        {"${", "-11"},
        {"${a", "-11"},
        {"${a+x}", "-11"},
        {"$ ", "-13"},
        {"a]b", "-13"},
        {"a\\$b", "a\\$b"},
        {"a\\", "-34"},
        {"${n[2*(1+1)-3]}", "b"},
        {"${n[8-2-1-4]}", "${n[8-2-1-4]}"}, // 8-(2-(1-4))
        {"${n[$zero+1]}", "b"},
        {"${n[$c]}", "${n[$c]}"},
        {"${n[4/0]}", "-40"},
        {"${n[x]}", "-36"},
        {"${n[1}", "-36"},
        {"${n[1", "-37"},
        {"${n[]}", "-36"},
        {"${n[(1]}", "-39"},
        {"${n[$self]}", "-34"}, // an expression that contains itself
        {"[${n[#]}]", "abc"},
        {"[${n[#]}-]{0,2}", "a-b-c-"},
        {"[${n[#]}]{1,1,1}", "b"},
        {"[${n[#]}]{0,2,}", "ac"},
        {"[${n[${m[#]}]}]", "cba"},
        {"[x]{0,3}", "xxxx"},
        {"[x]{3,1}", ""},
        {"<[x]>", "<>"},
        {"[[${n[#]}]{0,1}/]{1,2}", "ab/ab/"},
        {"[x", "-41"},
        {"[x]{0}", "-42"},
        {"[x]{0,1,2,3}", "-42"},
        {"[x]{0,$c}", "-12"},
        {"[x]{0,0,3}", "-42"}, // would never end
        {"[${n[#]}]{0,-1,}", "-42"},
        {"[${always[#]}]", "-41"},
    };
    for (const auto& [input, result] : cases) {
        EXPECT_EQ(expand(input), result) << input;
    }
    // With force, a name that is undefined is an error instead of being left in place.
    EXPECT_EQ(expand("$c", 1), "-12");
    EXPECT_EQ(expand("${c}", 1), "-12");
    EXPECT_EQ(expand("${}", 1), "-11");
    EXPECT_EQ(increments, 3); // each name that a plus sign follows, also in an expression
}

TEST_F(Expand, Operations) {
    // The value is "hello". "o1,3" is a start and a length, "o1-3" a start and a last position; a
    // length of 0 means the rest, and a start of 5, right at the end, is still allowed. Centring
    // to 6 adds nothing, as (6 - 5) / 2 is 0 on each side. With the flag t the pattern is plain
    // text, so "." finds nothing. Several operations run from left to right.
    const std::pair<const char*, const char*> cases[] = {
        {"#", "5"},
        {"u", "HELLO"},
        {"U", "HELLO"},
        {"u:l", "hello"},
        {"o1,3", "ell"},
        {"o1-3", "ell"},
        {"o2,", "llo"},
        {"o1,0", "ello"},
        {"o5,", ""},
        {"o6,", "-23"},
        {"o1,5", "-22"},
        {"o1-5", "-22"},
        {"o3,1", "-24"},
        {"o2", "-21"},
        {"o,2", "-20"},
        {"p/8/*/r", "***hello"},
        {"p/8/ab/l", "helloaba"},
        {"p/9/*/c", "**hello**"},
        {"p/6/*/c", "hello"},
        {"p/3/*/l", "hello"},
        {"p/8//l", "-31"},
        {"p/200000000/x/r", "-10"},
        {"p/900000/x/r:s/x/12/gt", "-10"},
        {"p/8/*/x", "-29"},
        {"p//*/l", "-30"},
        {"s/l/L/", "heLlo"},
        {"s/l/L/g", "heLLo"},
        {"s/L/x/i", "hexlo"},
        {"s/(l+)/[\\1]/", "he[ll]o"},
        {"s/./x/t", "hello"},
        {"s/L/$a/tgi", "hexxo"},
        {"s/x*/-/g", "-h-e-l-l-o"},
        {"s/l/x/q", "-16"},
        {"s//x/", "-19"},
        {"s/(/x/", "-17"},
        {"s/l|(x)/\\1/", "-33"},
        {"s/l/\\a/", "-32"},
        {"s/l/x", "-15"},
        {"y/a-z/A-Z/", "HELLO"},
        {"y/abc/xy/", "-26"},
        {"y/z-a/a-z/", "-28"},
        {"y//a/", "-27"},
        {"y/a", "-25"},
        {"+set", "set"},
        {"*x", ""},
        {"-x", "hello"},
        {"q", "-14"},
        {"-", "-18"},
        {"%same", "hello"},
        {"%show", "hello(none)"},
        {"%show($a-b):u", "HELLO(X-B)"},
        {"%show(", "-43"},
        {"%other", "-44"},
    };
    for (const auto& [operation, result] : cases) {
        EXPECT_EQ(expand("${value:" + std::string(operation) + "}"), result) << operation;
    }
    // Only "-" gives an undefined variable a value. With the other operations the whole reference
    // stays, operation included.
    EXPECT_EQ(expand("${c:-default}"), "default");
    for (const char* reference : {"${c:+x}", "${c:u}", "${c:o1,2}", "${c:%show}"}) {
        EXPECT_EQ(expand(reference), reference);
    }
    // An empty value counts as missing here: "*" and "-" put in their text, and "+" gives nothing.
    EXPECT_EQ(expand("${empty:*x}${empty:-y}${empty:+z}"), "xy");
    // The flag m lets "^" fit after each newline too, not just at the start of the text.
    EXPECT_EQ(expand("${text:s/^/> /gm}"), "> one\n> two");
}

TEST_F(Expand, Escapes) {
    struct {
        const char* input;
        int all;
        const char* output;
        int code;
    } const cases[] = {
        {"a\\x41\\x{4243}\\101\\n", 1, "aABCA\n", 0},
        {"\\$\\\\", 0, "\\$\\\\", 0},
        {"\\$\\\\", 1, "$\\", 0},
        {"\\18x", 0, "\\18x", 0},
        {"\\x4", 1, "", -2},
        {"\\x4g", 1, "", -3},
        {"\\x{41", 1, "", -7},
        {"\\400", 1, "", -4},
        {"\\189", 1, "", -5},
        {"a\\", 1, "", -1},
    };
    // With `all` set, \x41 and \101 both give "A" and \x{4243} gives "BC". \400 would be 256, more
    // than a byte holds, and 8 and 9 are no octal digits. Without `all`, even \18 passes
    // unchanged.
    for (const auto& c : cases) {
        char text[50];
        strcpy(text, c.input); // in place
        EXPECT_EQ(var_unescape(var, text, static_cast<int>(strlen(text)), text, sizeof(text), c.all), c.code)
            << c.input;
        // After a failure the buffer may be partly rewritten, so only the code is compared.
        if (c.code == 0) {
            EXPECT_STREQ(text, c.output);
        }
    }
    EXPECT_STREQ(var_strerror(var, VAR_ERR_UNDEFINED_VARIABLE), "undefined variable");
    // One number above and one below the known codes: neither may be used to reach past the table
    // of messages.
    EXPECT_STREQ(var_strerror(var, static_cast<var_rc_t>(3)), "unknown error");
    EXPECT_STREQ(var_strerror(var, static_cast<var_rc_t>(-46)), "unknown error");
}

TEST_F(Expand, SyntaxFormatsAndFailures) {
    char* result = nullptr;
    // The formats are filled in first and the result is expanded after that, so ${%s} becomes ${a}
    // and then "x". A null string prints as "(null)", and the unknown %q stays.
    ASSERT_EQ(var_format(var, &result, 0, "%d%%%c${%s}%s%q", 7, 'x', "a", nullptr), VAR_OK);
    EXPECT_STREQ(result, "7%xx(null)%q");
    bfree(result);
    std::string large(5001, 'x');
    EXPECT_EQ(var_format(var, &result, 0, "%s", large.c_str()), VAR_ERR_FORMATTING_FAILURE);

    int read = 0;
    EXPECT_EQ(var_expand(var, "ab${a}$", 7, &result, &read, 0), VAR_ERR_INCOMPLETE_VARIABLE_SPEC);
    // On failure the length tells where the trouble lies: offset 6 is the "$" at the end.
    EXPECT_EQ(read, 6);
    EXPECT_EQ(var_expand(var, "", 0, &result, nullptr, 0), VAR_ERR_INVALID_ARGUMENT);

    var_syntax_rec syntax = {'\\', '%', '(', ')', 0, 0, 0, "a-z-"};
    EXPECT_EQ(var_config(var, VAR_SET_SYNTAX, &syntax), VAR_OK);
    // With zeros for the index signs, brackets are plain text. The last minus in the class stands
    // for itself, so "%a-" asks for a variable named "a-", which is undefined and stays.
    EXPECT_EQ(expand("[%a] %(a) %a-"), "[x] x %a-");
    syntax.name_class = "z-a";
    EXPECT_EQ(var_config(var, VAR_SET_SYNTAX, &syntax), VAR_ERR_INCORRECT_CLASS_SPEC);
    // If a name could contain the sign that starts a reference, there would be no telling where
    // one ends and the next begins.
    syntax.name_class = "a-z%";
    EXPECT_EQ(var_config(var, VAR_SET_SYNTAX, &syntax), VAR_ERR_INVALID_CONFIGURATION);
}

} // namespace
