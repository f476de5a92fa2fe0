// The cipher of the plug-ins' target stores: texts become upper-case hexadecimal digits, zero bytes filling the last
// block. It has the tables of DES but an order of bits of its own, so no other implementation reads its files:
//
// - bytes give their bits from the least significant one up, and so do the S-boxes;
// - the halves aren't exchanged after the last round.
//
// Keys of up to 8 bytes give single DES; longer ones triple DES with two keys, the bytes 0 to 7 and 8 to 15. Any thread.
#pragma once

#include <string>

std::string EncodeCustomHexTextDES(const char* text, int length, const char* key, int key_length);

// Writes at most `size` bytes, padding included; digits that would give more are left out, as is a last odd one.
void DecodeCustomHexTextDES(char* output, int size, const char* hex, int length, const char* key, int key_length);

// One or more blocks. `output` holds the length rounded up to a multiple of 8. False without one of the arguments.
enum DesDirection { ENCRYPT, DECRYPT };
bool Des_Go(char* output, const char* input, long length, const char* key, int key_length, DesDirection direction);

// One of ten keys of 8 characters, by the sum of the text's bytes: for a plug-in that has no key of its own and only wants its
// texts not to be read in passing. Whoever has this file has the keys.
const char* GetDESKey(const char* text, int length);
