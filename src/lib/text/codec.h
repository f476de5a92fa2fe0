// Encoders of stored and exchanged data: numbers and bytes as base64 text, values at a moving byte cursor, whole
// buffers through zlib. Every byte that they write is part of a format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/core/types.h"

// --- base64 ---------------------------------------------------------------------------------------------------------
// The alphabet is that of RFC 4648; no text ends with '='. In input, any other character counts as the digit 0.

// For programs that link this library and call it before they decode. Nothing here needs it.
void base64_init();

inline constexpr int BASE64_INT64_SIZE = 13; // room for any number of to_base64, with its NUL

// A signed number as digits, the most significant first, '-' in front of a negative one. Returns the text's length.
int to_base64(int64 value, char* text);

// Reads such a number up to a blank or the NUL. Returns the number of characters read.
int from_base64(int64* value, const char* text);

// Bytes as text: at most size - 1 characters and a NUL; what doesn't fit is dropped. Returns the length written.
// `compatible`: standard base64. Without it the older bit order, in which a byte of 0x80 or more sets the bits in front
// of it, and the last digit isn't shifted up: logins and stored digests use it, and it can't be decoded.
int bin_to_base64(char* text, int size, const char* bytes, int length, int compatible);

// Standard base64 text, up to a blank or `length`, back into bytes and a NUL. Returns the number of bytes; 0 and an
// empty text when `size` is less than (length + 3) / 4 * 3 + 1.
int base64_to_bin(char* bytes, int size, const char* text, int length);

// --- Values at a cursor ---------------------------------------------------------------------------------------------
// All values go most significant byte first. Each call moves the cursor behind what it wrote or read, and none checks
// the room: the caller sizes its buffer.

void serial_int16(uint8_t** cursor, int16_t value);
void serial_uint16(uint8_t** cursor, uint16_t value);
void serial_int32(uint8_t** cursor, int32_t value);
void serial_uint32(uint8_t** cursor, uint32_t value);
void serial_int64(uint8_t** cursor, int64 value);
void serial_uint64(uint8_t** cursor, uint64 value);
void serial_btime(uint8_t** cursor, btime_t value);
void serial_float64(uint8_t** cursor, double value);
void serial_string(uint8_t** cursor, const char* text); // the text and its NUL

int16_t unserial_int16(uint8_t** cursor);
uint16_t unserial_uint16(uint8_t** cursor);
int32_t unserial_int32(uint8_t** cursor);
uint32_t unserial_uint32(uint8_t** cursor);
uint64 unserial_uint64(uint8_t** cursor); // signed values too
btime_t unserial_btime(uint8_t** cursor);
double unserial_float64(uint8_t** cursor);

// Copies a stored text into `text`, which has room for `maximum` bytes with its NUL. Of a text of `maximum` or more
// characters the cursor passes maximum + 1 bytes.
void unserial_string(uint8_t** cursor, char* text, int maximum);

// --- zlib -----------------------------------------------------------------------------------------------------------

// Compress (at the best level) or expand a whole buffer. `output_length` is the room on entry and the length after.
// They return zlib's status: Z_STREAM_END when everything fitted, any other value is a failure.
int Zdeflate(const char* input, int input_length, char* output, int& output_length);
int Zinflate(const char* input, int input_length, char* output, int& output_length);
