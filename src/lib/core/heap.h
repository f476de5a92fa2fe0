// What a daemon's heap gives back to the system.
#pragma once

#include <malloc.h>

// Makes large blocks go back as soon as they are freed; to be called before anything else. By its own rule the system raises
// the limit with the first large block that is freed, and then keeps megabytes for each thread that has ended.
inline void return_large_blocks() {
    constexpr int LARGE = 256 * 1024;
    mallopt(M_MMAP_THRESHOLD, LARGE);
}
