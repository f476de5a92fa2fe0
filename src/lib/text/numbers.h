// Numbers, sizes and durations as people and configuration files write them.
//
// An edit function writes into the caller's buffer and returns it: EDIT_BUFFER_SIZE bytes are enough for every one that
// takes no size.
#pragma once

#include <cstdint>

#include "lib/core/types.h"

inline constexpr int EDIT_BUFFER_SIZE = 40;

// --- Numbers into texts ---------------------------------------------------------------------------------------------

char* edit_uint64(uint64 value, char* buffer);
char* edit_int64(int64 value, char* buffer);
char* edit_uint64_with_commas(uint64 value, char* buffer); // 1,234,567
char* edit_int64_with_commas(int64 value, char* buffer);
char* edit_uint64_with_suffix(uint64 value, char* buffer); // "1.234 M", by powers of 1000; "999 " below 1000

// A byte count as "1.512 KB" for management replies: the digits after the point are the first ones of the remainder
// in bytes, not a fraction. `buffer` holds at least 27 bytes. Returns it.
char* edit_uint64_with_suffix_ex(uint64 value, char* buffer);

// Copies a decimal text into the buffer (or works in place) with a ',' between groups of three digits.
char* add_commas(char* text, char* buffer);

// The same for a place within an expression: print("%s files", commas(count).text).
struct EditedNumber {
    char text[EDIT_BUFFER_SIZE];
};
EditedNumber commas(uint64 value);

// A duration in words: "1 day 2 hours 5 secs". It ends with a blank when no seconds remain.
char* edit_utime(utime_t seconds, char* buffer, int size);

// --- Texts into numbers ---------------------------------------------------------------------------------------------

// The decimal digits behind white space and one sign, up to the first other character. 0 when there are none.
uint64 str_to_uint64(const char* text);
int64 str_to_int64(const char* text);

// One or more numbers with units: "1 day 2 hours", "90". A unit may be shortened; 'm' alone means months, 'n' minutes.
// The text is used up by the call. False, with the result unchanged, when it is no duration; the empty text is 0.
bool duration_to_utime(char* text, utime_t* result);

// One number with a unit: k, m, g are powers of 1024, kb, mb, gb powers of 1000. A speed may end with "/s". The text is
// used up by the call; its length isn't looked at. False, with the result unchanged, when it is no size.
bool size_to_uint64(char* text, int length, uint64* result);
bool speed_to_uint64(char* text, int length, uint64* result);

// --- Tests ----------------------------------------------------------------------------------------------------------

bool is_a_number(const char* text);      // an optional sign, digits, fraction and exponent
bool is_a_number_list(const char* text); // "1,2,3"
bool is_an_integer(const char* text);    // digits only

// True for a name that a resource or a volume may have: 1 to 127 letters, digits and ":.-_ ". On refusal the reason is
// written into the pooled buffer, when one is given.
bool is_name_valid(const char* name, POOLMEM** message = nullptr);
