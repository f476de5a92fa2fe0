// The lexer of configuration files.
#include "lib/text/lex.h"

#include <cstdarg>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "lib/messages/deliver.h"
#include "lib/messages/report.h"

namespace {

// Feeds small configuration texts to the lexer and compares the tokens, values and error texts
// that come back. The fixture writes each text to main.conf in a temporary folder and opens it
// with collect_error as handler, which gathers the messages here. The constructor empties this
// string for each test, while tests that run several failing texts must clear it between them. The
// last test leaves the handler out and listens to the message callback instead.
std::string errors; // texts of the errors reported, one a line

// Returns to the lexer after noting the text, so a test can read on behind an error. A newline is
// added only where the message has none, which lets the tests compare against the text plus
// exactly one "\n".
void collect_error(const char*, int, LEX*, const char* format, ...) {
    char text[1000];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    errors += text;
    if (!errors.ends_with('\n')) {
        errors += '\n';
    }
}

struct Lexer : testing::Test {
    Lexer() {
        // mkdtemp replaces the X's in place, so this must be a writable array; folder keeps a copy
        // beyond the constructor.
        char name[] = "/tmp/lex_test_XXXXXX";
        folder = mkdtemp(name);
        // The texts name included files without a folder, as in "@inc.conf", so they are looked up
        // from here.
        std::filesystem::current_path(folder);
        errors.clear();
    }
    // A test may have replaced the lexer many times; only the last one is still open here. The
    // files go after it is closed.
    ~Lexer() override {
        lex_close_all(lexer);
        std::filesystem::remove_all(folder);
    }
    // The temporary stream is destroyed at the end of the statement, which flushes and closes the
    // file before the lexer opens it.
    void write(const char* name, const std::string& text) { std::ofstream(name) << text; }
    LEX* open(const std::string& text, int options = 0) {
        write("main.conf", text);
        // Ends the lexer of the previous call, so pointers returned earlier must not be used any
        // more. On the first call lexer is still null.
        lex_close_all(lexer);
        lexer = lex_open_file(nullptr, "main.conf", collect_error);
        // Options have to be set before the first token is read, since they change how the text is
        // split.
        lexer->options = options;
        return lexer;
    }
    // All tokens of the text: "I:" identifier, "S:" string, "Q:" quoted, "N:" number, else the character; "$" end of
    // line.
    std::string tokens(const std::string& text, int options = 0, int expectation = T_EXPECT_ANY) {
        open(text, options);
        std::string all;
        for (int token = 0; token != T_EOF && token != T_ERROR;) {
            token = lex_get_token(lexer, expectation);
            std::string str = lexer->str;
            // Tokens numbered from T_ERROR up that have no letter of their own appear by name,
            // such as T_UTF8_BOM; what remains are single characters, shown as they are.
            all += token == T_EOF               ? "."
                   : token == T_EOL             ? "$"
                   : token == T_IDENTIFIER      ? "I:" + str
                   : token == T_UNQUOTED_STRING ? "S:" + str
                   : token == T_QUOTED_STRING   ? "Q:" + str
                   : token == T_NUMBER          ? "N:" + str
                   : token >= T_ERROR           ? lex_tok_to_str(token)
                                                : str;
            all += ' ';
        }
        // The loop runs at least once and ends each round with a blank, so there is one to remove.
        all.pop_back();
        return all;
    }
    std::string folder;
    LEX* lexer = nullptr;
};

} // namespace

TEST_F(Lexer, tokens) {
    write("inc.conf", "x = 1");
    write("with space", "y");
    std::string longest = "Q:" + std::string(4999, 'x') + " $ .";
    // Blanks within an unquoted name vanish, so "My Client" becomes I:MyClient. A last line
    // without a newline still gives its "$": "@inc.conf\nend" yields one for the end of the
    // included file and another for the newline behind its name. Digits directly before "}" come
    // as a string, before ";" as a number.
    const struct {
        std::string text;
        const char* tokens;
        int options = 0;
    } cases[] = {
        {"Name = My Client", "I:Name = I:MyClient $ ."},
        {"Port=9102; a", "I:Port = N:9102 $ I:a $ ."},
        {"Port = 9102}", "I:Port = S:9102 } $ ."},
        {"Size = 10 MB", "I:Size = N:10 I:MB $ ."},
        {"client-fd ipv4 -5 10k", "S:client-fd S:ipv4 S:-5 S:10k $ ."},
        {"a b\"c d\"", "I:ab Q:c d $ ."},
        {"\"a\\\"b\\\\\\n\"", "Q:a\"b\\n $ ."},
        {"\"one\r\ntwo\" # note\n{", "Q:one\ntwo $ { $ ."},
        {"a, b # note, }", "I:a , I:b $ ."},
        {"@inc.conf\nend", "I:x = N:1 $ $ I:end $ ."},
        {"{@inc.conf}", "{ I:x = N:1 $ } $ ."},
        {"{@\"with space\"}", "{ I:y $ } $ ."},
        {"@\"|echo a{b\"", "I:a { I:b $ $ ."},
        {"a 5 @x", "S:a S:5 S:@x $ .", LEX_OPT_STRING | LEX_OPT_NO_INCLUDE},
        {"a 5", "S:a N:5 $ .", LEX_OPT_NO_IDENT},
        {R"("\.(o|a)$" "\\.o" "\"\\" "[\-_a]" "/\20")", R"(Q:\.(o|a)$ Q:\.o Q:"\ Q:[-_a] Q:/20 $ .)", LEX_OPT_PATTERN},
        {R"("\|a\ b" "\\|a" "\<\|a" "/\<a")", R"(Q:\|a b Q:\|a Q:\<|a Q:/<a $ .)", LEX_OPT_LIST_ITEM},
        {R"("/\*a" "/\\*a" "\|a \$b" "|a \$b" "\*a")", R"(Q:/\*a Q:/\*a Q:\|a $b Q:|a $b Q:*a $ .)",
         LEX_OPT_LIST_ITEM | LEX_OPT_PATTERN},
        {"\xEF\xBB\xBF#\n\xEF\xBB\xBF", "T_UTF8_BOM $ S:\xEF\xBB\xBF $ ."},
        {"\xFF\xFE", "T_UTF16_BOM $ ."},
        {"\"" + std::string(4999, 'x') + "\"" + std::string(15000, ' '), longest.c_str()},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(tokens(c.text, c.options), c.tokens) << c.text;
    }
    // With T_EXPECT_SKIP_EOL neither the newlines nor the ";" show up, although both count as ends
    // of line elsewhere.
    EXPECT_EQ(tokens("a # note\n\n;{", 0, T_EXPECT_SKIP_EOL), "I:a { .");
    EXPECT_EQ(errors, "");
}

TEST_F(Lexer, numbers_and_ranges) {
    EXPECT_EQ(lex_get_token(open("1-5"), T_EXPECT_PINT32_RANGE), T_EXPECT_PINT32_RANGE);
    EXPECT_EQ(lexer->pint32_val, 1u);
    EXPECT_EQ(lexer->pint32_val2, 5u);
    // A single number is accepted where a range is expected; the token tells the difference, and
    // the second value repeats the first, so 7 reads as 7 to 7.
    EXPECT_EQ(lex_get_token(open("7"), T_EXPECT_PINT32_RANGE), T_EXPECT_PINT32);
    EXPECT_EQ(lexer->pint32_val2, 7u);
    EXPECT_EQ(lex_get_token(open("0-18446744073709551615"), T_EXPECT_PINT64_RANGE), T_EXPECT_PINT64_RANGE);
    EXPECT_EQ(lexer->pint64_val2, ~0ull);
    // The brace turns these digits into an unquoted string, which must still be accepted as the
    // largest 32-bit number.
    EXPECT_EQ(lex_get_token(open("4294967295}"), T_EXPECT_PINT32), T_EXPECT_PINT32);
    EXPECT_EQ(lexer->pint32_val, ~0u);
    EXPECT_EQ(lex_get_token(open("9000000000"), T_EXPECT_INT64), T_EXPECT_INT64);
    EXPECT_EQ(lexer->int64_val, 9'000'000'000);
    // 127 characters are the longest name; the next test has 128 refused.
    EXPECT_EQ(lex_get_token(open(std::string(127, 'n')), T_EXPECT_NAME), T_IDENTIFIER);
    EXPECT_EQ(errors, "");
}

TEST_F(Lexer, every_mistake_is_reported_once_and_the_process_lives) {
    // A file that includes itself must end in an error instead of opening without end.
    write("self.conf", "@self.conf\n");
    write("quote.conf", "a \"b");
    const struct {
        std::string text;
        int expectation;
        std::string error;
    } cases[] = {
        {"-5", T_EXPECT_INT32, "expected an integer number, got T_UNQUOTED_STRING: -5"},
        {"3000000000", T_EXPECT_INT32, "expected an integer number, got T_NUMBER: 3000000000"},
        {"4294967296", T_EXPECT_PINT32, "expected a positive integer number, got: 4294967296"},
        {"99999999999999999999", T_EXPECT_PINT64_RANGE,
         "expected a positive integer number, got: 99999999999999999999"},
        {"-5", T_EXPECT_PINT32_RANGE, "expected a positive integer number, got: "},
        {"Password hush", T_EXPECT_PINT32, "expected a positive integer number, got: Password***"},
        {"five", T_EXPECT_PINT32_RANGE, "expected an integer or a range, got T_IDENTIFIER: five"},
        {"5", T_EXPECT_STRING, "expected a string, got T_NUMBER: 5"},
        {"{", T_EXPECT_NAME, "expected a name, got T_BOB: {"},
        {std::string(128, 'n'), T_EXPECT_NAME, "name " + std::string(128, 'n') + " length 128 too long, max is 127"},
        {std::string(5000, 'n'), T_EXPECT_ANY, "Config token too long, file: main.conf, line 1, begins at line 1"},
        {"\"open\n\n", T_EXPECT_STRING,
         "End of file within a text. You may have a open double quote without the closing double quote."},
        {"@none.conf\n", T_EXPECT_ANY, "Cannot open included config file none.conf: No such file or directory"},
        {"@.\n", T_EXPECT_ANY, "Cannot read config file .: Is a directory"},
        {"@self.conf\n", T_EXPECT_ANY, "Cannot open included config file self.conf: Too many levels of symbolic links"},
        {"@|false\n", T_EXPECT_SKIP_EOL, "Cannot read config file |false: Child exited with code 1"},
        {"\xFE\xFF", T_EXPECT_ANY,
         "This config file appears to be in an unsupported Unicode format (UTF-16be). Please resave as UTF-8"},
    };
    for (const auto& c : cases) {
        errors.clear();
        lex_get_token(open(c.text), c.expectation);
        EXPECT_EQ(errors, c.error + "\n") << c.text;
        // The count belongs to the lexer that open() has just made, so it starts anew with each
        // case.
        EXPECT_EQ(lexer->errors, 1);
        // Reading on must reach the end of the file after any of these errors; a lexer stuck at
        // the bad place would hang the test here.
        while (lex_get_token(lexer, T_EXPECT_ANY) != T_EOF) {
        }
    }
    // An included file that ends inside a text doesn't swallow what stands behind it.
    errors.clear();
    // tokens() stops at T_ERROR but leaves the lexer open, so the next call goes on in main.conf
    // behind the include.
    EXPECT_EQ(tokens("@quote.conf\nc"), "I:a T_ERROR");
    EXPECT_EQ(lex_get_token(lexer, T_EXPECT_SKIP_EOL), T_IDENTIFIER);
    EXPECT_STREQ(lexer->str, "c");
}

TEST_F(Lexer, error_texts_show_no_secret) {
    // What is hidden runs to the ";" or, in a quoted value, to the closing quote, where neither a
    // ";" nor an escaped quote inside ends it. Without a closing quote the rest of the line goes.
    // The full name decides: "Cloud Key Id" stays readable, "Cloud Key Info" does not.
    const struct {
        const char* text;
        const char* line;
    } cases[] = {
        {"Password = hush; Port = x", "Password = ***; Port = x"},
        {"Port = 5; Pass Word=\"hush;\\\"hush\" ; a", "Port = 5; Pass Word=***; a"},
        {"DB PASSWORD \"hush", "DB PASSWORD ***\n"},
        {"Cloud Key Id = a; Cloud Key Info = hush\n", "Cloud Key Id = a; Cloud Key Info = ***\n"},
        {"Passive = yes\n", "Passive = yes\n"},
    };
    for (const auto& c : cases) {
        lex_get_token(open(c.text), T_EXPECT_ANY);
        EXPECT_STREQ(lex_shown_line(lexer), c.line);
    }
    open("Password = \"hush\nhush\" x; y\nz");
    do {
        // The quoted value spans two lines, so reading it moves line_no to 2. That line begins
        // inside the secret and is hidden whole.
        lex_get_token(lexer, T_EXPECT_ANY);
    } while (lexer->line_no < 2);
    EXPECT_STREQ(lex_shown_line(lexer), "***\n");
    // The ";" behind x ends a line for the lexer too, so it takes two calls to get past y; then z
    // must be shown again.
    scan_to_eol(lexer);
    scan_to_eol(lexer);
    lex_get_token(lexer, T_EXPECT_ANY);
    EXPECT_STREQ(lex_shown_line(lexer), "z");
}

TEST_F(Lexer, default_handler_names_the_place) {
    // The callback captures nothing and can reach this string only because it is static.
    static std::string output;
    register_message_callback([](int, const char* text) { output += text; });
    write("main.conf", "a\n\"b\nc");
    lexer = lex_open_file(nullptr, "main.conf", nullptr);
    lex_set_error_handler_error_type(lexer, M_ERROR);
    while (lex_get_token(lexer, T_EXPECT_ANY) != T_ERROR) {
    }
    // Taken out before the checks, so that messages of later tests don't end up in output.
    register_message_callback(nullptr);
    EXPECT_NE(output.find("line 3, col 1 of file main.conf"), output.npos) << output;
    EXPECT_NE(output.find("Problem probably begins at line 2."), output.npos) << output;
}
