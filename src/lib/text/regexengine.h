// A regular-expression engine of the library's own, exported for programs that link it: patterns become a byte-coded
// program for a backtracking matcher. The leftmost match wins, there the first alternative, and loops take all they
// can. The daemons' own rules use the system's regular expressions instead.
//
//    b_regex_t expression;
//    b_regmatch_t match[2];
//    if (b_regcomp(&expression, "a(b|c)+d", REG_ICASE_FLAG) == 0 && b_regexec(&expression, text, 2, match, 0) == 0) ...
//    b_regfree(&expression);
//
// The syntax is set for the whole process, before threads compile. One search at a time uses a compiled pattern.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/core/types.h"

// --- Syntax ---------------------------------------------------------------------------------------------------------

enum RegexSyntax : int {
    RE_PLAIN_PARENS = 1,      // ( ) group, \( \) are literal; without it the reverse
    RE_PLAIN_BAR = 2,         // the same for |
    RE_ESCAPED_PLUS_QM = 4,   // \+ \? are operators instead of + ?
    RE_TIGHT_BAR = 8,         // ^a|b means ^(a|b)
    RE_NEWLINE_ALT = 16,      // a newline in the pattern is an alternative, too
    RE_CONTEXT_FREE_OPS = 32, // a misplaced ^ $ * + ? is an error instead of a literal character
    RE_ESCAPE_SEQUENCES = 64, // \n \t \xHH ..., and \vDD for register 10 x second digit + first digit
    RE_NO_EXTENSIONS = 128,   // \w \W \< \> \b \B \` \' are literal characters
};
inline constexpr int RE_SYNTAX_DEFAULT = RE_PLAIN_PARENS | RE_PLAIN_BAR | RE_NEWLINE_ALT | RE_CONTEXT_FREE_OPS;

extern int b_re_syntax;
extern unsigned char b_re_syntax_table[256]; // classes of each byte
enum RegexClass : unsigned char { RE_WORD = 1, RE_SPACE = 2, RE_DIGIT = 4, RE_OCTAL_DIGIT = 8, RE_HEX_DIGIT = 16 };

int b_re_set_syntax(int syntax); // returns the syntax before
void b_re_compile_initialize();  // fills the tables; the compiler does it by itself

// --- The calls of everyday use --------------------------------------------------------------------------------------

inline constexpr int B_RE_NREGS = 100;
inline constexpr int REG_ICASE_FLAG = 4; // for b_regcomp: letters match in either case

// A compiled pattern. All zero before its first use; only `fastmap` and `translate` are the caller's to set.
struct b_regex_t {
    unsigned char* buffer;    // the program; owned
    int allocated;            // size of the buffer
    int used;                 // length of the program
    unsigned char* fastmap;   // 256 bytes for the map of first characters, which speeds up searches; or null
    unsigned char* translate; // 256 bytes through which the characters of patterns and texts are read; or null
    bool fastmap_accurate;
    char can_be_null;    // an empty match is possible: 0 no, 1 yes, 2 only at the end of a line
    bool uses_registers; // it has groups or refers to them
    int num_registers;   // groups that record their place, and one
    char anchor;         // a match begins 0 anywhere, 1 at a line's begin, 2 at the text's
    const char* errmsg;  // what went wrong last, or null
    int cflags;          // as given to b_regcomp
    POOLMEM* lcase;      // the text in small letters; owned
};

struct b_regmatch_t {
    int32_t rm_so; // -1: the group took no part
    int32_t rm_eo;
};

int b_regcomp(b_regex_t* re, const char* pattern, int cflags); // 0 or -1; free the record either way
// 0 when the text has a match, else -1. Entry 0 is the whole match, the others its groups; behind the last comes one
// with -1, for which there must be room.
int b_regexec(b_regex_t* re, const char* text, size_t entries, b_regmatch_t match[], int eflags);
size_t b_regerror(int code, const b_regex_t* re, char* buffer, size_t size); // copies the error text
void b_regfree(b_regex_t* re);

// --- Underneath -----------------------------------------------------------------------------------------------------

// Not plain re_registers, which the system's <regex.h> has taken.
struct b_re_registers {
    int32_t start[B_RE_NREGS];
    int32_t end[B_RE_NREGS];
};
void re_registers_to_regmatch(const b_re_registers* registers, b_regmatch_t match[], size_t entries);

const char* b_re_compile_pattern(b_regex_t* re, const unsigned char* pattern); // null or an error text
void b_re_compile_fastmap(b_regex_t* re);

// The length of a match that begins exactly at `position`; -1 none, -2 the program is damaged or memory exhausted.
int b_re_match(b_regex_t* re, const unsigned char* text, int size, int position, b_re_registers* registers);
// The first position from `position` to position + range, which may be negative, where a match begins; -1, -2 as above.
int b_re_search(b_regex_t* re, const unsigned char* text, int size, int position, int range, b_re_registers* registers);
