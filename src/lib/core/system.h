// Safe forms of small system calls that the whole system uses in place of the plain ones: bounded text copies,
// comparison that tolerates null, thread-safe error texts, a sleep, line reading, quoting, temporary files.
// Allocation that never returns null is lib/core/memory.h. Any thread may call everything here.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

#include "lib/core/pool.h"
#include "lib/core/types.h"

// --- Texts ----------------------------------------------------------------------------------------------------------

// Copies at most size - 1 bytes, perhaps of `target` itself, and terminates it; its rest becomes zero bytes. Returns `target`.
char* bstrncpy(char* target, const char* source, int size);
char* bstrncpy(char* target, const POOL_MEM& source, int size);

// The same for a whole array: the size is the array's.
template<size_t N>
char* bstrncpy(char (&target)[N], const char* source) {
    return bstrncpy(target, source, static_cast<int>(N));
}

// Appends as much as fits into `size` bytes and always terminates `target`. Returns `target`.
char* bstrncat(char* target, const char* source, int size);
char* bstrncat(char* target, const POOL_MEM& source, int size);

// True for equal texts and for two nulls; false when exactly one is null. The second ignores the case of letters.
bool bstrcmp(const char* a, const char* b);
bool bstrcasecmp(const char* a, const char* b);

// Number of UTF-8 characters, for column widths; 0 for null.
int32_t cstrlen(const char* text);

// Writes `text` between double quotes into `output`, with a backslash before each double quote and backslash; null
// gives the word null without quotes. `output` holds at least twice the text's length plus 3 bytes. Returns `output`.
char* quote_string(char* output, const char* text);

// The same, and each blank becomes `","`: a list of words becomes a list of quoted ones. `output` holds at least three
// times the text's length plus 3 bytes.
char* quote_where(char* output, const char* text);

// The text between double quotes, as a configuration has to give it so that its reader gets every character back.
std::string quoted(const std::string& text);

// A copy of the name with a backslash before each backslash and double quote, to be freed with bfree; null when the
// name has neither (use it as it is) or is null.
char* escape_filename(const char* name);

// --- Errors and time ------------------------------------------------------------------------------------------------

// Copies the system's text for an error number into the buffer: 0, or -1 with "Bad errno" when there is none.
int b_strerror(int error, char* buffer, size_t size);

// Sleeps: 0, or -1 when a signal ended the sleep early.
int bmicrosleep(int32_t seconds, int32_t microseconds);

// --- Lines of a file ------------------------------------------------------------------------------------------------

// Reads a line, with its newline, into `buffer`; CR and CR LF count as a newline too, and an interrupted read goes on.
// A line that doesn't fit comes in pieces. Null at the end of the file.
char* bfgets(char* buffer, int size, FILE* file);

// The same for lines of up to a million bytes: the pooled buffer grows and may move.
char* bfgets(POOLMEM*& buffer, FILE* file);

// --- Files ----------------------------------------------------------------------------------------------------------

// Formats "<working directory>/<daemon>.<kind>.<id>.tmp" into `name`; returns its length.
int make_unique_filename(POOLMEM*& name, int id, const char* kind);

// Deletes a file inside the working directory whose path matches the extended regular expression. 0 or -1 as unlink;
// EROFS when the path lies outside or doesn't match, ENOENT when the expression is wrong.
int safer_unlink(const char* path, const char* expression);

// Makes the text the whole content of a file. It is written beside the old one and takes its place when it is complete,
// so that nobody ever reads half of it and a full disk costs nothing. Only its owner may read it. False when that
// fails.
bool replace_file(const std::string& path, std::string_view text);

bool is_file_exist(const char* path);
bool is_dir_exist(const char* path); // and can be read

// Opens "/dev/null" in the place of each standard descriptor that is closed: a file that a daemon opens later must never
// become its standard output.
void open_standard_descriptors();

// Called around long work. The supported systems don't suspend by themselves, so these do nothing.
inline void prevent_os_suspensions() {}
inline void allow_os_suspensions() {}
