// Six pools of text buffers. Each thread keeps a few free buffers of its own, so that taking and returning one touches
// no shared memory; the rest waits in the shared lists of the pool table.
#include "lib/core/pool.h"

#include <malloc.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// In front of the text. The last 4 bytes of this header belong to the buffer's user.
struct abufhead {
    int32_t ablen;  // size of the text area
    int32_t pool;   // PoolNumber
    abufhead* next; // while free
    char unused[8 - POOL_PREFIX_SIZE];
    char prefix[POOL_PREFIX_SIZE];
};
constexpr int32_t HEAD_SIZE = sizeof(abufhead);
static_assert(HEAD_SIZE % 8 == 0 && offsetof(abufhead, prefix) + POOL_PREFIX_SIZE == HEAD_SIZE);

constexpr int PM_MAX = PM_BSOCK;
constexpr int POOLS = PM_MAX + 1;
constexpr const char* pool_names[POOLS] = {"NoPool", "NAME  ", "FNAME ", "MSG   ", "EMSG  ", "BSOCK "};

// With the address sanitizer buffers are freed at once, so that it sees a buffer that is used after it went back.
#if defined(__SANITIZE_ADDRESS__)
constexpr bool KEEP_FREE_BUFFERS = false;
#else
constexpr bool KEEP_FREE_BUFFERS = true;
#endif

constexpr int MOST_OF_A_THREAD = 16;    // free buffers of one pool that a thread keeps to itself
constexpr int32_t LARGEST_KEPT = 65536; // larger ones are freed: a moment with many callers would cost memory for ever

struct s_pool_ctl {
    int32_t size;                       // of a new buffer
    std::atomic<int32_t> max_allocated; // largest buffer seen
    std::atomic<int32_t> max_used;      // highest in_use seen
    int32_t in_use;                     // buffers handed out, without the balances of the living threads
    abufhead* free_buf;                 // free buffers that no thread keeps
};

pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER; // guards in_use and free_buf, the thread list, the collection time
s_pool_ctl pool_ctl[POOLS] = {
    {256, 256, 0, 0, nullptr}, {130, 130, 0, 0, nullptr},   {256, 256, 0, 0, nullptr},
    {512, 512, 0, 0, nullptr}, {1024, 1024, 0, 0, nullptr}, {4096, 4096, 0, 0, nullptr},
};

constexpr utime_t garbage_interval = 86400;
utime_t last_garbage_collection = 0;

// One thread's free buffers and its part of the counts. Lock order: the pool mutex, then this one.
struct ThreadPools {
    pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER; // guards the lists; others take it only to empty them
    abufhead* free_buf[POOLS] = {};
    int free_count[POOLS] = {};
    std::atomic<int32_t> balance[POOLS] = {}; // taken minus returned by this thread; only the thread writes it
    int32_t highest[POOLS] = {};              // of balance; above it the pool's max_used is looked at again
    ThreadPools* next = nullptr;
    ThreadPools* previous = nullptr;
};
ThreadPools* threads = nullptr;

thread_local ThreadPools* my_pools = nullptr;
thread_local bool thread_ended = false;

void push(abufhead*& list, abufhead* buffer) {
    buffer->next = list;
    list = buffer;
}

abufhead* pop(abufhead*& list) {
    abufhead* buffer = list;
    if (buffer) list = buffer->next;
    return buffer;
}

// Gives what the thread kept to the shared lists when it ends.
struct ThreadEnd {
    ThreadPools pools;
    ThreadEnd() {
        MutexGuard guard(mutex);
        pools.next = threads;
        if (threads) threads->previous = &pools;
        threads = &pools;
    }
    ~ThreadEnd() {
        my_pools = nullptr;
        thread_ended = true;
        MutexGuard guard(mutex);
        (pools.previous ? pools.previous->next : threads) = pools.next;
        if (pools.next) pools.next->previous = pools.previous;
        for (int i = 0; i < POOLS; i++) {
            pool_ctl[i].in_use += pools.balance[i].load(std::memory_order_relaxed);
            while (abufhead* buffer = pop(pools.free_buf[i])) {
                push(pool_ctl[i].free_buf, buffer);
            }
        }
    }
};

// Null in the last moments of a thread, when other thread-local objects still return their buffers.
ThreadPools* pools_of_thread() {
    if (!my_pools && !thread_ended) {
        static thread_local ThreadEnd owner;
        my_pools = &owner.pools;
    }
    return my_pools;
}

template<class... A>
[[noreturn]] void fatal(const char* file, int line, checked_format<A...> format, A... args) {
    e_msg<A...>(file, line, M_ABORT, 0, format, args...);
    abort();
}

void raise(std::atomic<int32_t>& highest, int32_t value) {
    int32_t seen = highest.load(std::memory_order_relaxed);
    while (value > seen && !highest.compare_exchange_weak(seen, value, std::memory_order_relaxed)) {
    }
}

// Buffers of the pool that are handed out now. The pool mutex is held.
int32_t count_in_use(int pool) {
    int32_t in_use = pool_ctl[pool].in_use;
    for (ThreadPools* t = threads; t; t = t->next) {
        in_use += t->balance[pool].load(std::memory_order_relaxed);
    }
    raise(pool_ctl[pool].max_used, in_use);
    return in_use;
}

// Counts a buffer taken (1) or returned (-1).
void count(int pool, int32_t change) {
    ThreadPools* mine = pools_of_thread();
    if (!mine) {
        MutexGuard guard(mutex);
        pool_ctl[pool].in_use += change;
        count_in_use(pool);
        return;
    }
    int32_t balance = mine->balance[pool].load(std::memory_order_relaxed) + change;
    mine->balance[pool].store(balance, std::memory_order_relaxed);
    if (balance > mine->highest[pool]) {
        mine->highest[pool] = balance;
        MutexGuard guard(mutex);
        count_in_use(pool);
    }
}

abufhead* take_free_buffer(int pool) {
    ThreadPools* mine = pools_of_thread();
    if (mine) {
        MutexGuard guard(mine->mutex);
        if (abufhead* buffer = pop(mine->free_buf[pool])) {
            mine->free_count[pool]--;
            return buffer;
        }
    }
    MutexGuard guard(mutex);
    return pop(pool_ctl[pool].free_buf);
}

void keep_free_buffer(abufhead* buffer) {
    int pool = buffer->pool;
    ThreadPools* mine = pools_of_thread();
    if (mine) {
        MutexGuard guard(mine->mutex);
        if (mine->free_count[pool] < MOST_OF_A_THREAD) {
            mine->free_count[pool]++;
            push(mine->free_buf[pool], buffer);
            return;
        }
    }
    MutexGuard guard(mutex);
    push(pool_ctl[pool].free_buf, buffer);
}

abufhead* head_of(POOLMEM* buffer) {
    return reinterpret_cast<abufhead*>(buffer - HEAD_SIZE);
}
POOLMEM* text_of(abufhead* head) {
    return reinterpret_cast<POOLMEM*>(head) + HEAD_SIZE;
}

abufhead* new_buffer(const char* file, int line, int pool, int32_t size) {
    void* memory = size < 0 ? nullptr : sm_try_malloc(file, line, size_t{HEAD_SIZE} + size);
    if (!memory) fatal(file, line, "Out of memory requesting %d bytes\n", size);
    abufhead* head = static_cast<abufhead*>(memory);
    head->ablen = size;
    head->pool = pool;
    head->next = nullptr;
    return head;
}

POOLMEM* resize(const char* file, int line, POOLMEM* buffer, int32_t size) {
    void* memory = size < 0 ? nullptr : sm_try_realloc(file, line, head_of(buffer), size_t{HEAD_SIZE} + size);
    if (!memory) fatal(file, line, "Out of memory requesting %d bytes\n", size);
    abufhead* head = static_cast<abufhead*>(memory);
    head->ablen = size;
    raise(pool_ctl[head->pool].max_allocated, size);
    return text_of(head);
}

} // namespace

POOLMEM* sm_get_pool_memory(const char* file, int line, int pool) {
    if (pool < 0 || pool > PM_MAX) fatal(file, line, "MemPool index %d larger than max %d\n", pool, PM_MAX);
    if (abufhead* head = pool == PM_NOPOOL ? nullptr : take_free_buffer(pool)) {
        count(pool, 1);
        DMSG(DT_MEMORY | 800, "sm_get_pool_memory reuse %p to %s:%d\n", text_of(head), file, line);
        sm_new_owner(file, line, head);
        return text_of(head);
    }
    abufhead* head = new_buffer(file, line, pool, pool_ctl[pool].size);
    count(pool, 1);
    DMSG(DT_MEMORY | 800, "sm_get_pool_memory give %p to %s:%d\n", text_of(head), file, line);
    return text_of(head);
}

POOLMEM* sm_get_memory(const char* file, int line, int32_t size) {
    abufhead* head = new_buffer(file, line, PM_NOPOOL, size);
    count(PM_NOPOOL, 1);
    return text_of(head);
}

int32_t sm_sizeof_pool_memory(const char* file, int line, POOLMEM* obuf) {
    if (!obuf) fatal(file, line, "obuf is NULL\n");
    return head_of(obuf)->ablen;
}

POOLMEM* sm_realloc_pool_memory(const char* file, int line, POOLMEM* obuf, int32_t size) {
    if (!obuf) assertion_failed(file, line, "obuf");
    return resize(file, line, obuf, size);
}

POOLMEM* sm_check_pool_memory_size(const char* file, int line, POOLMEM* obuf, int32_t size) {
    if (!obuf) assertion_failed(file, line, "obuf");
    return size <= head_of(obuf)->ablen ? obuf : resize(file, line, obuf, size);
}

void sm_free_pool_memory(const char* file, int line, POOLMEM* obuf) {
    if (!obuf) assertion_failed(file, line, "obuf");
    abufhead* head = head_of(obuf);
    int pool = head->pool;
    DMSG(DT_MEMORY | 800, "free_pool_memory %p pool=%d from %s:%d\n", head, pool, file, line);
    count(pool, -1);
    bool shrunk = head->ablen < pool_ctl[pool].size; // its next user may count on the pool's size
    if (pool == PM_NOPOOL || shrunk || head->ablen > LARGEST_KEPT || !KEEP_FREE_BUFFERS) {
        sm_free(file, line, head);
    } else {
        keep_free_buffer(head);
    }
}

// --- Collection and statistics --------------------------------------------------------------------------------------

void close_memory_pool() {
    abufhead* all = nullptr;
    {
        MutexGuard guard(mutex);
        for (int i = 1; i < POOLS; i++) {
            while (abufhead* buffer = pop(pool_ctl[i].free_buf)) {
                push(all, buffer);
            }
        }
        for (ThreadPools* t = threads; t; t = t->next) {
            MutexGuard thread_guard(t->mutex);
            for (int i = 1; i < POOLS; i++) {
                t->free_count[i] = 0;
                while (abufhead* buffer = pop(t->free_buf[i])) {
                    push(all, buffer);
                }
            }
        }
    }
    int buffers = 0;
    uint64 bytes = 0;
    while (abufhead* buffer = pop(all)) {
        buffers++;
        bytes += buffer->ablen;
        bfree(buffer);
    }
    if (debug_wanted(DT_MEMORY | 1)) {
        char edited[50];
        DMSG(DT_MEMORY | 1, "Freed mem_pool count=%d size=%s\n", buffers, edit_uint64_with_commas(bytes, edited));
        print_memory_pool_stats();
    }
}

void garbage_collect_memory() {
    close_memory_pool();
    malloc_trim(8192);
}

void garbage_collect_memory_pool() {
    DMSG(200, "garbage collect memory pool\n");
    utime_t now = time(nullptr);
    {
        MutexGuard guard(mutex);
        if (last_garbage_collection == 0) {
            last_garbage_collection = now;
            return;
        }
        if (now < last_garbage_collection + garbage_interval) return;
        last_garbage_collection = now;
    }
    garbage_collect_memory();
}

void print_memory_pool_stats() {
    int32_t in_use[POOLS];
    {
        MutexGuard guard(mutex);
        for (int i = 0; i < POOLS; i++) {
            in_use[i] = count_in_use(i);
        }
    }
    PMSG(-1, "Pool   Maxsize  Maxused  Inuse\n");
    for (int i = 0; i < POOLS; i++) {
        PMSG(-1, "%5s  %7d  %7d  %5d\n", pool_names[i], pool_ctl[i].max_allocated.load(), pool_ctl[i].max_used.load(),
             in_use[i]);
    }
    PMSG(-1, "\n");
}

// --- Copying into buffers -------------------------------------------------------------------------------------------

namespace {

// Puts `count` bytes at `offset`, growing the buffer to `size`. The source may lie in the buffer, which may move.
void put_bytes(POOLMEM*& buffer, size_t offset, const void* bytes, size_t count, size_t size) {
    uintptr_t inside = reinterpret_cast<uintptr_t>(bytes) - reinterpret_cast<uintptr_t>(buffer);
    bool overlaps = inside < static_cast<uintptr_t>(sizeof_pool_memory(buffer));
    buffer = check_pool_memory_size(buffer, static_cast<int32_t>(std::min<size_t>(size, INT32_MAX)));
    if (count > 0) memmove(buffer + offset, overlaps ? buffer + inside : bytes, count);
}

int copy_text(POOLMEM*& buffer, size_t offset, const char* text) {
    size_t length = text ? strlen(text) : 0;
    put_bytes(buffer, offset, text ? text : "", length, offset + length + 1);
    buffer[offset + length] = 0;
    return static_cast<int>(offset + length);
}

} // namespace

int pm_strcpy(POOLMEM*& buffer, const char* text) {
    return copy_text(buffer, 0, text);
}
int pm_strcpy(POOLMEM** buffer, const char* text) {
    return pm_strcpy(*buffer, text);
}
int pm_strcpy(POOLMEM*& buffer, const POOL_MEM& text) {
    return pm_strcpy(buffer, text.c_str());
}
int pm_strcpy(POOL_MEM& buffer, const char* text) {
    return pm_strcpy(*buffer.addr(), text);
}

int pm_strcat(POOLMEM*& buffer, const char* text) {
    return copy_text(buffer, strlen(buffer), text);
}
int pm_strcat(POOLMEM** buffer, const char* text) {
    return pm_strcat(*buffer, text);
}
int pm_strcat(POOLMEM*& buffer, const POOL_MEM& text) {
    return pm_strcat(buffer, text.c_str());
}
int pm_strcat(POOL_MEM& buffer, const char* text) {
    return pm_strcat(*buffer.addr(), text);
}

int pm_memcpy(POOLMEM*& buffer, const void* bytes, int32_t count) {
    put_bytes(buffer, 0, bytes, count, count);
    return count;
}
int pm_memcpy(POOLMEM** buffer, const void* bytes, int32_t count) {
    return pm_memcpy(*buffer, bytes, count);
}
int pm_memcpy(POOLMEM*& buffer, const POOL_MEM& bytes, int32_t count) {
    return pm_memcpy(buffer, bytes.c_str(), count);
}
int pm_memcpy(POOL_MEM& buffer, const void* bytes, int32_t count) {
    return pm_memcpy(*buffer.addr(), bytes, count);
}

int32_t POOL_MEM::max_size() const {
    int32_t size = sizeof_pool_memory(mem);
    DMSG(900, "max_size=%d\n", size);
    return size;
}

char* POOL_MEM::check_size(int32_t size) {
    return mem = check_pool_memory_size(mem, size);
}

char* POOL_MEM::realloc_pm(int32_t size) {
    char* old = mem;
    mem = realloc_pool_memory(mem, size);
    DMSG(900, "Old buf=%p new buf=%p\n", old, mem);
    DMSG(900, "Old buf=%p new buf=%p mem=%p\n", old, mem, mem);
    return mem;
}

int POOL_MEM::strcpy(const char* text) {
    return pm_strcpy(mem, text);
}
int POOL_MEM::strcat(const char* text) {
    return pm_strcat(mem, text);
}
