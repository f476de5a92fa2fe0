// The lexer of all configuration texts: resource files, plug-in option files, bootstrap files. It reads a file or the
// output of a command line by line, follows `@file` into included files and comes back by itself, and gives the text as
// tokens. A caller may ask for a token of a given kind; the lexer then converts it and reports a mismatch.
//
// One pointer stands for the whole run: while an included file is open, the same record describes it, and the state of
// the file around it waits behind `next`. A token's text is valid until the next call. A lexer belongs to one thread.
//
// Every error goes through the lexer's handler and is counted in `errors`: with an error type that doesn't end the
// process, a caller must stop or give up its result when the count has grown. Error texts never show a secret: the
// values of keywords such as "password" are masked in the quoted line, and so is every token while `secret` is set.
#pragma once

#include <cstdio>
#include <string>

#include "lib/core/memory.h"
#include "lib/core/types.h"
#include "lib/text/format.h"

enum LexToken : int {
    T_NONE = 100,
    T_EOF = 101,
    T_NUMBER = 102,          // digits only
    T_IPADDR = 103,          // never produced
    T_IDENTIFIER = 104,      // letters; blanks between them are dropped: "Run Before Job" is RunBeforeJob
    T_UNQUOTED_STRING = 105, // any other word
    T_QUOTED_STRING = 106,   // between double quotes; a backslash makes the next character literal
    T_BOB = 108,             // {
    T_EOB = 109,             // }
    T_EQUALS = 110,
    T_COMMA = 111,
    T_EOL = 112, // ';' or the end of a line
    T_ERROR = 200,
    T_UTF8_BOM = 201,
    T_UTF16_BOM = 202,
};

// What a caller of lex_get_token wants. The comment names the fields filled and the result.
enum LexExpectation : int {
    T_EXPECT_ANY = 0,            // the token
    T_EXPECT_SKIP_EOL = 113,     // the next token that isn't T_EOL
    T_EXPECT_PINT32 = 114,       // pint32_val, pint32_val2; 114
    T_EXPECT_PINT32_RANGE = 115, // "a-b" into pint32_val, pint32_val2: 115; a single number in both: 114
    T_EXPECT_INT32 = 116,        // int32_val; 116
    T_EXPECT_INT64 = 117,        // int64_val; 117
    T_EXPECT_NAME = 118,         // a word or quoted string of at most 127 characters: the token
    T_EXPECT_STRING = 119,       // a word or quoted string: 119
    T_EXPECT_PINT64_RANGE = 120, // "a-b" into pint64_val, pint64_val2: 120; a single number in both: 121
    T_EXPECT_PINT64 = 121,       // only a result
};

enum LexCharacter : int { L_EOF = -1, L_EOL = -2 }; // beside the bytes 0 to 255

enum LexOption : int {
    LEX_OPT_NO_IDENT = 1,   // words are strings, never identifiers
    LEX_OPT_STRING = 2,     // words and numbers are strings
    LEX_OPT_NO_INCLUDE = 4, // '@' is an ordinary character. Needed wherever the text comes from outside: an included
                            // name that begins with '|' runs a command
    // Backslashes that a quoted string keeps. What needs one and has two means the same.
    LEX_OPT_PATTERN = 8,    // those of a wildcard or regular expression: "\.o"
    LEX_OPT_LIST_ITEM = 16, // one that begins the text and stands before '|' or '<'; with both options such a text
                            // keeps no others
};

enum lex_state : int {
    lex_none,
    lex_comment,
    lex_number,
    lex_ip_addr, // never entered
    lex_identifier,
    lex_string,
    lex_quoted_string,
    lex_include_quoted_string,
    lex_include,
    lex_utf8_bom,
    lex_utf16_le_bom,
};

// Called with the place in the source that found the error, and a format of lib/text/format.h with its arguments.
using LEX_ERROR_HANDLER = void(const char* file, int line, s_lex_context* lexer, const char* format, ...);

struct s_lex_context : SMARTALLOC {
    s_lex_context* next; // the including file's state; null for the outermost one
    int32_t options;     // LexOption bits, for included files too
    char* fname;         // as given, a leading '|' kept
    FILE* fd;
    POOLMEM* line; // current line with its newline
    POOLMEM* str;  // text of the current token, at most 4,999 characters
    int32_t str_len;
    int32_t line_no;       // from 1; 0 before anything was read
    int32_t col_no;        // index in `line` of the next character
    int32_t begin_line_no; // line on which the current token began
    int32_t long_text_begin,
        long_text_end; // lines of the last quoted text that goes on from one to another; 0: none did
    lex_state state;
    int32_t ch; // last character read; after a word, the one that followed it (0: the end of the line)
    int32_t token;
    uint32_t pint32_val, pint32_val2;
    int32_t int32_val;
    int64 int64_val;
    uint64 pint64_val, pint64_val2;
    LEX_ERROR_HANDLER* scan_error;
    int32_t err_type; // message type of the default handler; 0 is M_ERROR_TERM
    void* caller_ctx; // the caller's own, for its handler; null while an included file is open
    BPIPE* bpipe;     // the child whose output is read, or null

    int32_t errors;         // errors reported so far, included files counted
    bool secret;            // the value being read must appear in no message; set and cleared by the caller
    bool line_is_secret;    // the current line begins inside a quoted value that must not be shown
    int32_t reads_past_end; // the process is ended when a caller doesn't stop at T_EOF
};
using LEX = s_lex_context;

// Opens a file, or a command when the name begins with '|'. With a null `lexer` it makes a new one whose errors end the
// process (M_ERROR_TERM); otherwise the file is included at the current place. A null `handler` is the default one,
// which reports file, line, column and the line's text as a daemon message of type `err_type`.
// Null with `errno` set when it can't be opened; nothing has changed then.
LEX* lex_open_file(LEX* lexer, const char* filename, LEX_ERROR_HANDLER* handler);

// Closes the innermost file. Returns the lexer when it was an included one, null when the lexer is gone.
LEX* lex_close_file(LEX* lexer);
void lex_close_all(LEX* lexer); // closes every file that is open; null is fine

// Reads the next token as `expectation` (LexExpectation) wants it; see there for the result. T_ERROR when it isn't of
// that kind: the error has been reported.
int lex_get_token(LEX* lexer, int expectation);

// Skips the rest of a statement that isn't read, up to ';' or the end of the line. A '}' before that is left for the next
// call.
void scan_to_eol(LEX* lexer);

// The end of a statement behind its value, in the same places. More text is an error: it would be the end of the value, or a
// second statement whose ';' was forgotten. A remark behind '#' may follow.
void lex_end_whole_value(LEX* lexer);
void lex_end_whole_value(LEX* lexer, int token); // the one behind the value was read already

// Behind an item of a list. True: a comma was read, and another item follows. False: the statement has ended, or an error.
bool lex_list_goes_on(LEX* lexer);

int scan_to_next_not_eol(LEX* lexer); // the first token that isn't T_EOL; for readers of other files than ours

int lex_get_char(LEX* lexer);    // next character, L_EOL or L_EOF
void lex_unget_char(LEX* lexer); // gives the last one back, once

const char* lex_tok_to_str(int token);
const char* lex_state_to_str(lex_state state); // for debug lines of those who read with this lexer

void lex_set_default_error_handler(LEX* lexer);
int lex_set_error_handler_error_type(LEX* lexer, int type); // returns the previous type

// Removes what follows the current place from the line that messages quote: behind a keyword that nobody knows may
// stand the value of a misspelt secret one. Only before giving up the file.
void lex_hide_rest_of_line(LEX* lexer);

// Where the mistake may really be, as a line for a message; empty when it will be in the quoted line.
std::string lex_hint(const LEX* lexer);

// The token's text for a message: "***" while the value is a secret. Both texts live until the next call on this
// thread.
const char* lex_shown_text(const LEX* lexer);

// The current line for a message, with its newline: values of secret keywords are replaced by "***".
const char* lex_shown_line(const LEX* lexer);

// True for a keyword whose value is a secret.
bool lex_is_secret_keyword(const char* keyword);

// Reports an error at the lexer's place through its handler, and counts it: LEX_ERROR(lexer, format, ...).
void lex_count_error(LEX* lexer);
template<class... A>
void lex_error(const char* file, int line, LEX* lexer, checked_format<A...> format, A... args) {
    lex_count_error(lexer);
    lexer->scan_error(file, line, lexer, format.text, args...);
}
#define LEX_ERROR(...) lex_error(__FILE__, __LINE__, __VA_ARGS__)
