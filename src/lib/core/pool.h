// Pooled text buffers: names, paths, messages and network packets live in them. A buffer knows its size and grows on
// demand; returned, it keeps its grown size and waits in its pool for the next user. The pools are the PM_ numbers of
// lib/core/types.h.
//
// C++ code holds a buffer in a POOL_MEM. Plain POOLMEM pointers belong to whoever took them and go back with
// free_pool_memory. A call that grows a buffer may move it: keep the pointer that it returns, never the old one. Any
// thread may call, with any lock held (lib/lock_order.h), and return another thread's buffer.
//
// In memory a buffer is: header of this module, 4 bytes that belong to the user (a socket puts the length word of its
// message there, so that length and body go out in one write), then the text, 8-byte aligned.
#pragma once

#include <cstdint>

#include "lib/core/memory.h"
#include "lib/core/types.h"

// Bytes in front of the text that this module never touches.
inline constexpr int POOL_PREFIX_SIZE = 4;

POOLMEM* sm_get_pool_memory(const char* file, int line, int pool);
POOLMEM* sm_get_memory(const char* file, int line, int32_t size);
int32_t sm_sizeof_pool_memory(const char* file, int line, POOLMEM* buffer);
POOLMEM* sm_realloc_pool_memory(const char* file, int line, POOLMEM* buffer, int32_t size);
POOLMEM* sm_check_pool_memory_size(const char* file, int line, POOLMEM* buffer, int32_t size);
void sm_free_pool_memory(const char* file, int line, POOLMEM* buffer);

// A buffer of the pool, at least as large as the pool's new buffers. Its text isn't cleared.
[[nodiscard]] inline POOLMEM* get_pool_memory(int pool, const char* file = __builtin_FILE(),
                                              int line = __builtin_LINE()) {
    return sm_get_pool_memory(file, line, pool);
}

// A buffer of exactly `size` bytes that is freed, not kept, when it goes back.
[[nodiscard]] inline POOLMEM* get_memory(int32_t size, const char* file = __builtin_FILE(),
                                         int line = __builtin_LINE()) {
    return sm_get_memory(file, line, size);
}

// The buffer's size in bytes, the room for the terminating NUL included.
inline int32_t sizeof_pool_memory(POOLMEM* buffer, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    return sm_sizeof_pool_memory(file, line, buffer);
}

// Resizes to exactly `size` bytes, larger or smaller, keeping the leading bytes.
[[nodiscard]] inline POOLMEM* realloc_pool_memory(POOLMEM* buffer, int32_t size, const char* file = __builtin_FILE(),
                                                  int line = __builtin_LINE()) {
    return sm_realloc_pool_memory(file, line, buffer, size);
}

// Makes sure of `size` bytes; a buffer that is large enough stays where it is.
[[nodiscard]] inline POOLMEM* check_pool_memory_size(POOLMEM* buffer, int32_t size, const char* file = __builtin_FILE(),
                                                     int line = __builtin_LINE()) {
    return sm_check_pool_memory_size(file, line, buffer, size);
}

inline void free_pool_memory(POOLMEM* buffer, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    sm_free_pool_memory(file, line, buffer);
}

// Returns the buffer unless the pointer is null, and clears the pointer.
inline void free_and_null_pool_memory(POOLMEM*& buffer, const char* file = __builtin_FILE(),
                                      int line = __builtin_LINE()) {
    if (buffer) {
        sm_free_pool_memory(file, line, buffer);
        buffer = nullptr;
    }
}

// Owns one buffer for the life of a scope.
class POOL_MEM {
public:
    // An empty text in a buffer of the pool.
    explicit POOL_MEM(int pool = PM_NAME, const char* file = __builtin_FILE(), int line = __builtin_LINE())
        : mem(sm_get_pool_memory(file, line, pool)) {
        *mem = 0;
    }
    ~POOL_MEM() {
        free_pool_memory(mem);
        mem = nullptr;
    }
    POOL_MEM(const POOL_MEM&) = delete;
    POOL_MEM& operator=(const POOL_MEM&) = delete;

    char* c_str() const { return mem; }
    POOLMEM** addr() { return &mem; } // for calls that grow a buffer through its address
    int32_t max_size() const;         // the buffer's size
    char* check_size(int32_t size);   // makes sure of `size` bytes; returns the buffer
    char* realloc_pm(int32_t size);   // resizes to exactly `size` bytes; returns the buffer
    int strcpy(const char* text);     // both return the length of the new text
    int strcat(const char* text);

private:
    POOLMEM* mem;
};

// Copy or append a text and its NUL, or copy `count` bytes (without a NUL), growing the destination as needed. A null
// text counts as empty; the source may lie in the destination. They return the length of the new text, or the count.
int pm_strcpy(POOLMEM** buffer, const char* text);
int pm_strcpy(POOLMEM*& buffer, const char* text);
int pm_strcpy(POOLMEM*& buffer, const POOL_MEM& text);
int pm_strcpy(POOL_MEM& buffer, const char* text);
int pm_strcat(POOLMEM** buffer, const char* text);
int pm_strcat(POOLMEM*& buffer, const char* text);
int pm_strcat(POOLMEM*& buffer, const POOL_MEM& text);
int pm_strcat(POOL_MEM& buffer, const char* text);
int pm_memcpy(POOLMEM** buffer, const void* bytes, int32_t count);
int pm_memcpy(POOLMEM*& buffer, const void* bytes, int32_t count);
int pm_memcpy(POOLMEM*& buffer, const POOL_MEM& bytes, int32_t count);
int pm_memcpy(POOL_MEM& buffer, const void* bytes, int32_t count);

// Once a day at most (each call checks), garbage_collect_memory: frees what waits in the pools and gives free heap back
// to the system. Worth a call after a large structure was released.
void garbage_collect_memory_pool();
void garbage_collect_memory();

// Frees what waits in the pools. The last step before sm_dump when a daemon ends, and harmless at any other time.
void close_memory_pool();

// Prints the pools' sizes and use as print messages without a prefix.
void print_memory_pool_stats();
