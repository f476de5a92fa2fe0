// The records that a resource file is parsed with: the header of every resource, the item and resource tables.
// Types only; the parser is config/parse_conf.h. They stand here because the message resource and the address items,
// which every daemon has, are part of this library.
#pragma once

#include "lib/core/types.h"

// First field of every resource record.
struct RES {
    RES* next;                                 // next resource of the same type, in file order
    char* name;                                // owned
    char* desc;                                // owned
    uint32_t rcode;                            // resource type number
    int32_t refcnt;                            // 1 for a newly parsed resource
    unsigned char item_present[MAX_RES_ITEMS]; // item i of the item table was given: bit i%8 of byte i/8
};
static_assert(MAX_RES_ITEMS <= 100 * 8);

inline bool bit_is_set(int bit, const unsigned char* bits) {
    return (bits[bit / 8] & (1 << (bit % 8))) != 0;
}
inline void set_bit(int bit, unsigned char* bits) {
    bits[bit / 8] |= static_cast<unsigned char>(1 << (bit % 8));
}
inline void clear_bit(int bit, unsigned char* bits) {
    bits[bit / 8] &= static_cast<unsigned char>(~(1 << (bit % 8)));
}

// Reads the value of one item in one of the two passes over the file.
using MSG_RES_HANDLER = void(s_lex_context* lexer, RES_ITEM* item, int index, int pass);

enum ItemFlag : uint32_t {
    ITEM_FLAG_REQUIRED = 1,  // the daemon's save_resource insists on it
    ITEM_FLAG_DEFAULT = 2,   // default_value is stored before the block is read
    ITEM_FLAG_NO_EQUALS = 4, // the keyword isn't followed by '='
};

// One keyword of a resource type. A table of them ends with a null name.
struct RES_ITEM {
    const char* name; // matched without regard to case and blanks
    MSG_RES_HANDLER* handler;
    void* value;  // field of the scratch resource that the handler fills; the handler knows its type
    int32_t code; // a resource type, a bit mask, a destination code, ...: what the handler needs
    uint32_t flags;
    int32_t default_value;
};

// One resource type. A table of them ends with a null name; the rows of all types come first, one for each in number
// order, since a number is turned into its keyword by position.
struct RES_TABLE {
    const char* name;
    RES_ITEM* items; // null: the keyword can't be used in a file
    uint32_t rcode;
};
