// Tracked allocation. Every block remembers the source line that allocated it, carries a guard byte behind the caller's
// bytes and hangs in one chain of live blocks. Freeing a damaged block ends the process with a precise report; what is
// still in the chain when a daemon ends is a leak, and sm_dump lists it.
//
// Write `bmalloc(size)`, `bstrdup(text)`, `bfree(block)`, and plain `new` for classes derived from SMARTALLOC: the
// place of the call is filled in by itself. Nothing here ever returns null: exhausted memory ends the process with an
// abort message. Any thread may call, with any lock held (lib/lock_order.h); no lock is held while a message is
// reported.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "lib/core/types.h"

// --- The calls of everyday use --------------------------------------------------------------------------------------

void* sm_malloc(const char* file, int line, size_t size);
void* sm_calloc(const char* file, int line, size_t count, size_t size);
void* sm_realloc(const char* file, int line, void* block, size_t size);
void sm_free(const char* file, int line, void* block);
void* b_malloc(const char* file, int line, size_t size);

// A block of `size` bytes (at least 1, less than 4 GB), filled with 0x55. Free it with bfree.
inline void* bmalloc(size_t size, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    return b_malloc(file, line, size);
}

// The same, but never filled: for large blocks, whose pages are touched only as they are used.
void* bmalloc_arena(size_t size, const char* file = __builtin_FILE(), int line = __builtin_LINE());

// A block of count x size bytes, all zero.
void* bcalloc(size_t count, size_t size, const char* file = __builtin_FILE(), int line = __builtin_LINE());

// Resizes a block and returns its new place; the old pointer is dead unless the size stays the same. New bytes are
// 0x55. A null block is allocated.
[[nodiscard]] void* brealloc(void* block, size_t size, const char* file = __builtin_FILE(),
                             int line = __builtin_LINE());

// Frees a block of any of these calls; null is a fatal mistake.
inline void bfree(void* block, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    sm_free(file, line, block);
}

// Frees the block unless the pointer is null, and clears the pointer.
template<class T>
void bfree_and_null(T*& block, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    if (block) {
        sm_free(file, line, const_cast<std::remove_cv_t<T>*>(block));
        block = nullptr;
    }
}

// The same for several blocks.
template<class... T>
void bfree_all(T*&... blocks) {
    (bfree_and_null(blocks), ...);
}

// A copy of the text, to be freed with bfree.
char* bstrdup(const char* text, const char* file = __builtin_FILE(), int line = __builtin_LINE());

// Base of classes whose objects are tracked. It has no data and no virtual functions. Objects start zero-filled, so a
// constructor needs to set only what isn't 0.
class SMARTALLOC {
public:
    void* operator new(size_t size, const char* file = __builtin_FILE(), int line = __builtin_LINE());
    void* operator new[](size_t size, const char* file = __builtin_FILE(), int line = __builtin_LINE());
    void operator delete(void* object);
    void operator delete[](void* object);
    void operator delete(void* object, const char* file, int line); // when a constructor throws
    void operator delete[](void* object, const char* file, int line);
};

// --- For the modules that manage memory -----------------------------------------------------------------------------

// As sm_malloc and sm_realloc, but null when memory is exhausted or the size is 0 or too large: the caller reports it
// after releasing its locks.
void* sm_try_malloc(const char* file, int line, size_t size);
void* sm_try_realloc(const char* file, int line, void* block, size_t size);

// Names a new owner of a live block: a pooled buffer that is handed to its next user.
void sm_new_owner(const char* file, int line, void* block);

// The system's own calls, for untracked memory that a library frees or resizes itself. Plug-ins bind them, too.
void* actuallymalloc(size_t size);
void* actuallycalloc(size_t count, size_t size);
void* actuallyrealloc(void* block, size_t size);
void actuallyfree(void* block);

// --- Status and checks ----------------------------------------------------------------------------------------------

extern std::atomic<uint32_t> sm_buffers;     // live blocks
extern std::atomic<uint32_t> sm_max_buffers; // most live blocks ever
extern std::atomic<uint64> sm_bytes;         // bytes of live blocks, heads and guards included
extern std::atomic<uint64> sm_max_bytes;

// Lists the live blocks that have an owner as print messages, oldest first: "In use" or "Orphaned" by `in_use`, with
// their bytes when `bufdump` is set. A daemon's last act, after close_memory_pool.
void sm_dump(bool bufdump, bool in_use);

// Verifies every live block and describes the damaged ones. 1 when all are sound, else 0.
int sm_check_rtn(const char* file, int line, bool bufdump);
void sm_check(const char* file, int line, bool bufdump); // does nothing; programs that link the library may call it

// While true, new blocks get no owner: sm_dump leaves them out.
void sm_static(bool mode);
