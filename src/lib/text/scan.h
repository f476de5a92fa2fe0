// Taking texts apart: trimming, words and arguments of command lines, paths, and the scanner of protocol lines.
// White space is ASCII white space only. Functions that return bool or a pointer work in the caller's text.
#pragma once

#include <cstdint>
#include <type_traits>

#include "lib/core/types.h"

// --- Trimming and skipping ------------------------------------------------------------------------------------------

char* strip_leading_space(char* text);   // moves the text to the front; returns it
void strip_trailing_junk(char* text);    // newlines, carriage returns and blanks
void strip_trailing_newline(char* text); // newlines and carriage returns
void strip_trailing_slashes(char* text);

// Cuts the blanks after the text and returns the address of its first character that isn't one. Only ' ' is a blank.
char* trim(char* text);

void char_replace(char* text, char from, char to);

// Advance the pointer over white space, or over everything else. True when it then stands on a character.
bool skip_spaces(char** text);
bool skip_nonspaces(char** text);

// True when `b` begins with `a`, ignoring ASCII case.
bool fstrsch(const char* a, const char* b);

// --- Arguments ------------------------------------------------------------------------------------------------------

// Takes the next word from the text at *cursor and advances it. Double quotes group blanks and are removed; a backslash
// protects nothing. The word is rewritten in place; the empty word is the end.
char* next_arg(char** cursor);

// Splits a command line into at most `max` keywords and values ("key=value"; the value of a word without '=' is null).
// The pointers lie in *buffer, a pooled buffer that receives a copy of the line. parse_args_only doesn't look for '='.
// Both return true.
bool parse_args(const char* command, POOLMEM** buffer, int* count, char** keywords, char** values, int max);
bool parse_args_only(const char* command, POOLMEM** buffer, int* count, char** keywords, char** values, int max);

// Appends the pieces of `text` between separators to `list`, each allocated with bstrdup; empty pieces are left out,
// and a separator at the very start belongs to the first piece. Returns the size of the list; 0 for a null text or
// list.
int split_string(const char* text, char separator, alist* list);
int split_string_delsame(const char* text, char separator, alist* list); // leaves out what the list already holds

// --- Paths ----------------------------------------------------------------------------------------------------------

// "/a/b/c" is path "/a/b/" and file "c"; "/a/b/" is "/a/" and "b/". The pooled buffers grow as needed; the lengths
// leave out the NUL.
void split_path_and_filename(const char* name, POOLMEM** path, int* path_length, POOLMEM** file, int* file_length);

const char* last_path_separator(const char* path); // the last '/', or null

// Copies the name with every backslash doubled, for a pattern that must match it literally. `result` holds
// PARSED_NAME_SIZE bytes. False, with an empty result, when the doubled name doesn't fit: half a name would select
// other files than the one meant.
inline constexpr int PARSED_NAME_SIZE = 1024;
bool parseSeparatorForFile(const char* name, char* result);

// --- Protocol lines -------------------------------------------------------------------------------------------------

// Scans `input` by its own rules, not those of scanf:
//
//   %d %u %ld %lu     digits into 32 bits; %lld %llu %qd %qu into 64 bits. No digits count as 0
//   %s                a word into a buffer of 1,001 bytes; %127s at most 127 characters into a buffer of 128
//   %c                one character
//   white space       any white space, or none
//   anything else     itself
//
// No conversion skips white space by itself. Returns the number of conversions stored, or -1 when the line doesn't fit;
// what was stored before stays. Input left over is ignored. The targets are checked against a constant format when it
// is compiled; a named format must be `constexpr`.
int bsscanf_unchecked(const char* input, const char* format, ...);

namespace scan_check {

enum Kind : unsigned char { other, number32, number64, text };

template<class T>
consteval Kind kind_of() {
    using Target = std::remove_pointer_t<T>;
    if constexpr (!std::is_pointer_v<T> || std::is_const_v<Target>) {
        return other;
    } else if constexpr (std::is_same_v<Target, char>) {
        return text;
    } else if constexpr (std::is_integral_v<Target> || std::is_enum_v<Target>) {
        return sizeof(Target) == 4 ? number32 : sizeof(Target) == 8 ? number64 : other;
    } else {
        return other;
    }
}

// Never defined: the compiler names the one that it meets while it checks a constant format.
void wants_a_pointer_to_32_bits();
void wants_a_pointer_to_64_bits();
void wants_a_char_pointer();
void wrong_number_of_targets();
void unknown_conversion();

constexpr void check(const char* f, const Kind* kinds, int count) {
    int next = 0;
    while (*f) {
        if (*f++ != '%') continue;
        if (*f == '%') {
            f++;
            continue;
        }
        if (next == count) wrong_number_of_targets();
        Kind kind = kinds[next++];
        bool number = false;
        bool wide = false;
        bool width = false;
        for (; *f >= '0' && *f <= '9'; f++) {
            width = true;
        }
        if (!width && *f == 'q') {
            number = wide = true;
            f++;
        } else if (!width && *f == 'l') {
            number = true;
            f++;
            if (*f == 'l') {
                wide = true;
                f++;
            }
        }
        if ((*f == 'd' || *f == 'u') && !width) {
            if (wide && kind != number64) wants_a_pointer_to_64_bits();
            if (!wide && kind != number32) wants_a_pointer_to_32_bits();
        } else if ((*f == 's' || (*f == 'c' && !width)) && !number) {
            if (kind != text) wants_a_char_pointer();
        } else {
            unknown_conversion();
        }
        f++;
    }
    if (next != count) wrong_number_of_targets();
}

template<class... A>
inline constexpr Kind kinds[sizeof...(A) + 1] = {kind_of<A>()..., other};

template<class... A>
struct Format {
    consteval Format(const char* format) : text(format) { check(format, kinds<A...>, sizeof...(A)); }
    const char* text;
};

} // namespace scan_check

template<class... A>
int bsscanf(const char* input, scan_check::Format<std::type_identity_t<A>...> format, A... targets) {
    return bsscanf_unchecked(input, format.text, targets...);
}
