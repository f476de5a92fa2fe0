// A chain of chunks for data of unknown size.
#include "objstore/s3/growbuffer.h"

#include <algorithm>
#include <cstring>
#include <new>

// Keeps bytes in a ring of chunks: appending fills the last chunk and links another when it is
// full, while reading takes from the first. The readers move `start` forward and free a chunk once
// it is used up, so a chunk in the ring has at least one byte left to take. The caller's pointer
// changes when the first chunk comes or goes, and is null after the last has gone.
int S3Util::growbuffer_append(growbuffer** chain, const char* data, int length) {
    for (int left = length; left > 0;) {
        growbuffer* first = *chain;
        growbuffer* last = first ? first->prev : nullptr;
        if (!last || last->size == growbuffer::CHUNK_SIZE) {
            auto* chunk = new (std::nothrow) growbuffer;
            if (!chunk) return 0;
            chunk->size = chunk->start = 0;
            // A chunk that is alone points to itself both ways. Any other goes between the last
            // and the first, which closes the ring again.
            chunk->prev = last ? last : chunk;
            chunk->next = first ? first : chunk;
            chunk->prev->next = chunk->next->prev = chunk;
            if (!first) *chain = chunk;
            last = chunk;
        }
        int count = std::min(left, growbuffer::CHUNK_SIZE - last->size);
        memcpy(last->data + last->size, data, static_cast<size_t>(count));
        last->size += count;
        data += count;
        left -= count;
    }
    return length;
}

static void drop_first(growbuffer** chain) {
    growbuffer* first = *chain;
    // With a single chunk these two lines only write to that chunk itself; `next == first` then
    // tells that the chain has become empty.
    first->prev->next = first->next;
    first->next->prev = first->prev;
    *chain = first->next == first ? nullptr : first->next;
    delete first;
}

void S3Util::growbuffer_read(growbuffer** chain, int length, int* taken, char* to) {
    *taken = 0;
    growbuffer* first = *chain;
    if (!first) return;
    *taken = std::min(length, first->size - first->start);
    memcpy(to, first->data + first->start, static_cast<size_t>(*taken));
    first->start += *taken;
    if (first->start == first->size) drop_first(chain);
}

int S3Util::growbuffer_read(growbuffer** chain, int length, char* to) {
    int total = 0;
    // Each round is served by one chunk: 70000 bytes from chunks of 65536 and 4464 take two
    // rounds.
    while (*chain && total < length) {
        int taken;
        growbuffer_read(chain, length - total, &taken, to + total);
        total += taken;
    }
    return total;
}

void S3Util::growbuffer_destroy(growbuffer** chain) {
    while (*chain) drop_first(chain);
}
