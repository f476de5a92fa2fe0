// A sequence of bytes in chunks of 64 KiB, for data whose size shows only at its end. Bytes are added behind the last
// chunk and taken from the front of the first, which goes when it is empty.
//
// A chain is named by a pointer to its first chunk; null is the empty chain. The chunks form a ring: `prev` of the first
// is the last one. Only an empty chain, or one that nothing has been taken from, may be added to.
#pragma once

struct growbuffer {
    static constexpr int CHUNK_SIZE = 65536;

    int size;  // bytes in data
    int start; // the first one that hasn't been taken
    char data[CHUNK_SIZE];
    growbuffer* prev;
    growbuffer* next;
};

class S3Util {
public:
    // Returns how many bytes were added: `length`, or 0 when memory ran out.
    static int growbuffer_append(growbuffer** chain, const char* data, int length);
    // Takes at most `length` bytes, and only from the first chunk; `taken` says how many.
    static void growbuffer_read(growbuffer** chain, int length, int* taken, char* to);
    // Takes `length` bytes, or all when there are fewer. Returns how many.
    static int growbuffer_read(growbuffer** chain, int length, char* to);
    static void growbuffer_destroy(growbuffer** chain);
};
