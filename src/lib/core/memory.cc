// Tracked blocks: [abufhead][caller's bytes][guard byte], each one piece of the system heap. Every complaint is made
// after the mutex has been released, since reporting allocates; bytes are filled outside it as well.
#include "lib/core/memory.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "lib/messages/report.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#else
// Without the sanitizer both calls come to nothing, so the code below can use them without
// conditionals of its own.
#define ASAN_POISON_MEMORY_REGION(address, size) static_cast<void>(0)
#define ASAN_UNPOISON_MEMORY_REGION(address, size) static_cast<void>(0)
#endif

std::atomic<uint32_t> sm_buffers{0};
std::atomic<uint32_t> sm_max_buffers{0};
std::atomic<uint64> sm_bytes{0};
std::atomic<uint64> sm_max_bytes{0};

namespace {

// The chain is made of these alone. A link in the chain may be cast back to its head because it is
// the head's first member; the anchor abqueue is a bare Link and must not be cast.
struct Link {
    Link* qnext;
    Link* qprev;
};

// 16-byte aligned, so that the caller's bytes suit every type. The owner may be read by a dump while a pooled buffer
// changes hands, hence the atomic fields.
struct alignas(16) abufhead {
    Link abq;                         // in the chain of live blocks, oldest first
    // Its 32 bits set the limit on block sizes that allocate enforces.
    uint32_t ablen;                   // whole block: head, caller's bytes, guard byte
    std::atomic<const char*> abfname; // owner's source file; null in static mode
    std::atomic<int> ablineno;
    // Set by allocate and cleared by the first step of a free. A free that finds it false reports
    // a double free.
    bool abin_use;
    bool abfilled; // false for arenas, whose bytes are never overwritten
};
constexpr size_t HEAD_SIZE = sizeof(abufhead);
// The caller's bytes start HEAD_SIZE after the heap's address, so only a multiple of 16 keeps a
// 16-byte alignment intact.
static_assert(HEAD_SIZE % 16 == 0);

constexpr unsigned char FRESH = 0x55;
constexpr unsigned char FREED = 0xAA;

pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER; // guards the chain, the counters' changes, ablen and abin_use
// The chain is a ring with this anchor in it. While it is empty the anchor points to itself, so
// linking and unlinking need no test for a first or last block.
Link abqueue = {&abqueue, &abqueue};
// Looked at only when an owner is recorded; a change leaves the owners of existing blocks as they
// are.
std::atomic<bool> bufimode{false};

// The block must be a pointer that allocate returned. A pointer into its middle would make the
// caller's own bytes pass for a head.
abufhead* head_of(void* block) {
    return reinterpret_cast<abufhead*>(static_cast<char*>(block) - HEAD_SIZE);
}
char* bytes_of(abufhead* head) {
    return reinterpret_cast<char*>(head) + HEAD_SIZE;
}
// The reverse of the sum in allocate: with a head of 48 bytes, a request for 100 is stored as 149,
// and 149 - 48 - 1 gives 100 again.
size_t size_of(const abufhead* head) {
    return head->ablen - HEAD_SIZE - 1;
}
// The value depends on the head's address: a head whose address ends in 0x40 gets 0x40 ^ 0xC5 =
// 0x85. With heads on 16-byte boundaries the last hex digit is 5, so a stray terminating zero just
// behind the block is noticed.
unsigned char guard_value(const abufhead* head) {
    return static_cast<unsigned char>((reinterpret_cast<uintptr_t>(head) & 0xFF) ^ 0xC5);
}

// The address sanitizer may not look at the guard byte: it is poisoned, so that an overrun is caught where it happens.
__attribute__((no_sanitize_address, noinline)) bool guard_intact(abufhead* head) {
    return static_cast<unsigned char>(bytes_of(head)[size_of(head)]) == guard_value(head);
}

template<class... A>
[[noreturn]] void fatal(const char* file, int line, checked_format<A...> format, A... args) {
    e_msg<A...>(file, line, M_ABORT, 0, format, args...);
    // Keeps the promise of noreturn even if e_msg should come back.
    abort();
}

// Only the thread that holds the mutex changes the counters; readers need no lock.
void count_block(uint32_t length) {
    // Separate loads and stores are enough because the mutex admits one writer at a time. A reader
    // without the lock may still see the block count and the byte count of different moments.
    uint32_t buffers = sm_buffers.load(std::memory_order_relaxed) + 1;
    uint64 bytes = sm_bytes.load(std::memory_order_relaxed) + length;
    sm_buffers.store(buffers, std::memory_order_relaxed);
    sm_bytes.store(bytes, std::memory_order_relaxed);
    if (buffers > sm_max_buffers.load(std::memory_order_relaxed)) {
        sm_max_buffers.store(buffers, std::memory_order_relaxed);
    }
    if (bytes > sm_max_bytes.load(std::memory_order_relaxed)) sm_max_bytes.store(bytes, std::memory_order_relaxed);
}

void uncount_block(uint32_t length) {
    uint32_t buffers = sm_buffers.load(std::memory_order_relaxed);
    // Keeps the unsigned count from wrapping below 0. The two maximums are left alone, as they
    // record peaks.
    if (buffers > 0) {
        sm_buffers.store(buffers - 1, std::memory_order_relaxed);
        sm_bytes.store(sm_bytes.load(std::memory_order_relaxed) - length, std::memory_order_relaxed);
    }
}

// The choice also decides what happens at the end of the block's life: with none, sm_free leaves
// the bytes alone as well.
enum class Fill { none, fresh, zero };

// Null when the heap is exhausted or the size doesn't fit the head.
void* allocate(const char* file, int line, size_t size, Fill fill) {
    // Keeps the total within the 32 bits of ablen. The head and guard are subtracted from the
    // limit instead of added to the size, so a huge size can't wrap around and pass. errno is set
    // by hand because checked_block prints it.
    if (size == 0 || size > UINT32_MAX - HEAD_SIZE - 1) {
        errno = ENOMEM;
        return nullptr;
    }
    size_t total = HEAD_SIZE + size + 1;
    // calloc needn't touch the fresh pages of a large block
    void* memory = fill == Fill::zero ? calloc(1, total) : malloc(total);
    if (!memory) return nullptr;
    abufhead* head = static_cast<abufhead*>(memory);
    head->ablen = static_cast<uint32_t>(total);
    head->abfname.store(bufimode.load(std::memory_order_relaxed) ? nullptr : file, std::memory_order_relaxed);
    head->ablineno.store(line, std::memory_order_relaxed);
    head->abin_use = true;
    head->abfilled = fill != Fill::none;
    char* bytes = bytes_of(head);
    // The head and the guard must be complete before the block enters the chain, since
    // sm_check_rtn in another thread may test it as soon as the mutex is free.
    bytes[size] = static_cast<char>(guard_value(head));
    ASAN_POISON_MEMORY_REGION(bytes + size, 1);
    {
        MutexGuard guard(mutex);
        // Goes in between the last block and the anchor, which keeps the chain in order of age.
        head->abq.qnext = &abqueue;
        head->abq.qprev = abqueue.qprev;
        abqueue.qprev->qnext = &head->abq;
        abqueue.qprev = &head->abq;
        count_block(head->ablen);
    }
    DMSG(DT_MEMORY | 50, "smalloc %d at %p from %s:%d\n", head->ablen, bytes, file, line);
    if (fill == Fill::fresh) memset(bytes, FRESH, size);
    return bytes;
}

// Copies the damage of the chain, tested under the mutex, out to where it can be reported.
enum class Damage { none, double_free, next_link, previous_link, overrun };

// The caller holds the mutex. Tests come before changes: on damage the block stays in the chain
// and in the counts, with only abin_use cleared, and sm_free then ends the process.
Damage unlink_block(abufhead* head) {
    if (!head->abin_use) return Damage::double_free;
    head->abin_use = false;
    // Both neighbours must point back to this block before anything is written through its links,
    // or the unlinking below would spread the damage. For the only block in the chain, both
    // neighbours are the anchor.
    if (head->abq.qnext->qprev != &head->abq) return Damage::next_link;
    if (head->abq.qprev->qnext != &head->abq) return Damage::previous_link;
    if (!guard_intact(head)) return Damage::overrun;
    uncount_block(head->ablen);
    head->abq.qnext->qprev = head->abq.qprev;
    head->abq.qprev->qnext = head->abq.qnext;
    return Damage::none;
}

// Lines gathered under the mutex and printed after it: printing may allocate.
template<class... A>
void add_line(std::vector<std::string>& lines, checked_format<A...> format, A... args) {
    char text[1000];
    bsnprintf<A...>(text, sizeof(text), format, args...);
    lines.push_back(text);
}

// 16 bytes a line, in hexadecimal; `readable` shows printable bytes as characters.
void add_bytes(std::vector<std::string>& lines, abufhead* head, bool readable) {
    const char* bytes = bytes_of(head);
    size_t size = size_of(head);
    // A block of 20 bytes gives a line of 16 and a line of 4. Each byte takes three columns in
    // either form, 0x41 as " A " or " 41", so the columns stay aligned. The guard byte isn't
    // shown.
    for (size_t start = 0; start < size; start += 16) {
        std::string line;
        for (size_t i = start; i < size && i < start + 16; i++) {
            unsigned char byte = static_cast<unsigned char>(bytes[i]);
            char text[8];
            if (readable && byte >= 0x20 && byte <= 0x7E) {
                bsnprintf(text, sizeof(text), " %c ", byte);
            } else {
                bsnprintf(text, sizeof(text), " %02X", byte);
            }
            line += text;
        }
        lines.push_back(line + "\n");
    }
}

void print_lines(const std::vector<std::string>& lines) {
    for (const std::string& line : lines) {
        // The line is passed as an argument, not as the format, since dumped bytes may contain
        // percent signs.
        PMSG(0, "%s", line.c_str());
    }
}

} // namespace

void* sm_try_malloc(const char* file, int line, size_t size) {
    return allocate(file, line, size, Fill::fresh);
}

void* sm_malloc(const char* file, int line, size_t nbytes) {
    // Tested here because allocate answers a size of 0 with null, which would be reported as
    // exhausted memory.
    if (nbytes == 0) assertion_failed(file, line, "nbytes > 0");
    void* block = allocate(file, line, nbytes, Fill::fresh);
    if (!block) fatal(file, line, "Out of memory\n");
    return block;
}

void* sm_calloc(const char* file, int line, size_t count, size_t size) {
    size_t nbytes;
    // A product that overflows becomes SIZE_MAX, which allocate is sure to refuse. Without this,
    // 2^33 x 2^31 would wrap to 0 in 64 bits, and other products to a block that is too small.
    if (__builtin_mul_overflow(count, size, &nbytes)) nbytes = SIZE_MAX;
    if (nbytes == 0) assertion_failed(file, line, "nbytes > 0");
    void* block = allocate(file, line, nbytes, Fill::zero);
    if (!block) fatal(file, line, "Out of memory\n");
    return block;
}

// A change of size always moves the block, even when it shrinks, so old and new exist side by side
// for a while and both count towards the peaks. On null the old block is untouched and still the
// caller's.
void* sm_try_realloc(const char* file, int line, void* block, size_t size) {
    if (!block) return allocate(file, line, size, Fill::fresh);
    size_t old_size = size_of(head_of(block));
    // The block also keeps its recorded owner in this case.
    if (size == old_size) return block;
    // No fill is needed, as each byte is written below. That leaves the block marked as an arena,
    // so the mark is corrected afterwards; a resized arena thereby becomes an ordinary block that
    // is overwritten when freed.
    void* moved = allocate(file, line, size, Fill::none);
    if (!moved) return nullptr;
    head_of(moved)->abfilled = true;
    if (size > old_size) {
        memcpy(moved, block, old_size);
        // Growing from 100 to 150 bytes copies 100 and fills the last 50.
        memset(static_cast<char*>(moved) + old_size, FRESH, size - old_size);
    } else {
        memcpy(moved, block, size);
    }
    // Comes after the copy. It also tests the old block, so an earlier overrun may come to light
    // here, reported with the place of the resizing call.
    sm_free(file, line, block);
    DMSG(DT_MEMORY | 60, "sm_realloc %d at %p from %s:%d\n", static_cast<uint32_t>(size), moved, get_basename(file),
         line);
    return moved;
}

void* sm_realloc(const char* file, int line, void* block, size_t size) {
    DMSG(DT_MEMORY | 50, "sm_realloc %s:%d %p %d\n", get_basename(file), line, block, static_cast<uint32_t>(size));
    if (size == 0) fatal(file, line, "sm_realloc size: %d\n", 0);
    void* moved = sm_try_realloc(file, line, block, size);
    if (!moved) fatal(file, line, "Out of memory\n");
    return moved;
}

void sm_free(const char* file, int line, void* block) {
    if (!block) fatal(file, line, "Attempt to free NULL called from %s:%d\n", file, line);
    abufhead* head = head_of(block);
    // Fetched before the block is unlinked, for the messages below. Blocks made in static mode
    // have no owner, and the empty text stands in for it.
    const char* owner = head->abfname.load(std::memory_order_relaxed);
    int owner_line = head->ablineno.load(std::memory_order_relaxed);
    if (!owner) owner = "";
    DMSG(DT_MEMORY | 50, "sm_free %d at %p from %s:%d\n", head->ablen, block, get_basename(owner), owner_line);

    Damage damage;
    {
        MutexGuard guard(mutex);
        damage = unlink_block(head);
    }
    // No case after the first needs a break, since fatal doesn't return.
    switch (damage) {
    case Damage::none: break;
    case Damage::double_free: fatal(file, line, "double free from %s:%d\n", file, line);
    case Damage::next_link: fatal(file, line, "qp->qnext->qprev != qp called from %s:%d\n", file, line);
    case Damage::previous_link: fatal(file, line, "qp->qprev->qnext != qp called from %s:%d\n", file, line);
    case Damage::overrun:
        fatal(file, line, "Overrun buffer: len=%d addr=%p allocated: %s:%d called from %s:%d\n", head->ablen, block,
              get_basename(owner), owner_line, file, line);
    }

    size_t size = size_of(head);
    // Must come before the fill, which covers the guard byte too, and before the heap gets the
    // memory back.
    ASAN_UNPOISON_MEMORY_REGION(static_cast<char*>(block) + size, 1);
    if (head->abfilled) {
        memset(block, FREED, size + 1);
        asm volatile("" : : "r"(block) : "memory"); // else the compiler drops the fill, as the block dies here
    }
    free(head);
}

// Only the label changes: the block keeps its place in the chain and its size. The fields are
// atomic, so the mutex isn't needed.
void sm_new_owner(const char* file, int line, void* block) {
    abufhead* head = head_of(block);
    head->abfname.store(bufimode.load(std::memory_order_relaxed) ? nullptr : file, std::memory_order_relaxed);
    head->ablineno.store(line, std::memory_order_relaxed);
}

// --- Forms of everyday use ------------------------------------------------------------------------------------------

namespace {
// Must be called right after the allocation, while errno still holds its reason: set by the heap,
// or by allocate for a size it refuses.
void* checked_block(const char* file, int line, void* block) {
    if (!block) {
        fatal(file, line, "Out of memory: ERR=%s\n", strerrordesc_np(errno)); // allocates nothing
    }
    return block;
}
} // namespace

void* b_malloc(const char* file, int line, size_t size) {
    if (size == 0) assertion_failed(file, line, "nbytes > 0");
    return checked_block(file, line, sm_try_malloc(file, line, size));
}

void* bmalloc_arena(size_t size, const char* file, int line) {
    // A size of 0 isn't asserted here; allocate refuses it and it ends the process as a failed
    // allocation.
    return checked_block(file, line, allocate(file, line, size, Fill::none));
}

void* bcalloc(size_t count, size_t size, const char* file, int line) {
    return sm_calloc(file, line, count, size);
}

void* brealloc(void* block, size_t size, const char* file, int line) {
    // sm_realloc ends the process with a message that names the size. sm_try_realloc would return
    // null, and the mistake would look like exhausted memory.
    if (size == 0) return sm_realloc(file, line, block, size);
    return checked_block(file, line, sm_try_realloc(file, line, block, size));
}

char* bstrdup(const char* text, const char* file, int line) {
    // Includes the terminating zero: "abc" takes 4 bytes and an empty text 1, so the size is never
    // 0. The text itself must not be null.
    size_t size = strlen(text) + 1;
    return static_cast<char*>(memcpy(sm_malloc(file, line, size), text, size));
}

void* SMARTALLOC::operator new(size_t size, const char* file, int line) {
    // An object of an empty class has size 1 and still gets a block of sizeof(int) bytes.
    return sm_calloc(file, line, 1, std::max(size, sizeof(int)));
}
void* SMARTALLOC::operator new[](size_t size, const char* file, int line) {
    return sm_calloc(file, line, 1, std::max(size, sizeof(int)));
}
void SMARTALLOC::operator delete(void* object) {
    // A delete expression doesn't pass its place, so messages name this line as the caller; an
    // overrun report still names the line that allocated the object.
    sm_free(__FILE__, __LINE__, object);
}
void SMARTALLOC::operator delete[](void* object) {
    sm_free(__FILE__, __LINE__, object);
}
void SMARTALLOC::operator delete(void* object, const char* file, int line) {
    sm_free(file, line, object);
}
void SMARTALLOC::operator delete[](void* object, const char* file, int line) {
    sm_free(file, line, object);
}

// These blocks have no head and aren't in the chain. They must go back through actuallyfree:
// sm_free would take the memory in front of them for a head, and actuallyfree can't take a tracked
// block, whose heap address lies before the caller's pointer.
void* actuallymalloc(size_t size) {
    return malloc(size);
}
void* actuallycalloc(size_t count, size_t size) {
    return calloc(count, size);
}
void* actuallyrealloc(void* block, size_t size) {
    DMSG(DT_MEMORY | 40, "Actuallyrealloc %p %d\n", block, static_cast<uint32_t>(size));
    return realloc(block, size);
}
void actuallyfree(void* block) {
    free(block);
}

// --- Status and checks ----------------------------------------------------------------------------------------------

void sm_static(bool mode) {
    bufimode.store(mode, std::memory_order_relaxed);
}

void sm_dump(bool bufdump, bool in_use) {
    std::vector<std::string> lines;
    {
        MutexGuard guard(mutex);
        for (Link* link = abqueue.qnext; link != &abqueue; link = link->qnext) {
            // The first block whose neighbours don't point back ends the walk, as its links can't
            // be relied on to reach the next one. The lines gathered so far are still printed.
            if (!link || !link->qnext || !link->qprev || link->qnext->qprev != link || link->qprev->qnext != link) {
                add_line(lines,
                         "\nOrphaned buffers exist.  Dump terminated following\n"
                         "  discovery of bad links in chain of orphaned buffers.\n"
                         "  Buffer address with bad links: %p\n",
                         static_cast<void*>(link));
                break;
            }
            abufhead* head = reinterpret_cast<abufhead*>(link);
            const char* owner = head->abfname.load(std::memory_order_relaxed);
            // Made in static mode. The links were tested above all the same.
            if (!owner) continue;
            add_line(lines, "%s buffer: %s %d bytes at %p from %s:%d\n", in_use ? "In use" : "Orphaned",
                     static_cast<const char*>(my_name), static_cast<uint32_t>(size_of(head)), bytes_of(head),
                     get_basename(owner), head->ablineno.load(std::memory_order_relaxed));
            if (bufdump) add_bytes(lines, head, false);
        }
    }
    print_lines(lines);
}

void sm_check(const char*, int, bool) {}

int sm_check_rtn(const char* file, int line, bool bufdump) {
    // Bits, so that one block can show several kinds of damage: a bad next neighbour and an
    // overrun give 1 + 4 = 5, and both texts are printed.
    enum { bad_next = 1, bad_previous = 2, bad_guard = 4, null_link = 8 };
    static constexpr struct {
        int damage;
        const char* text;
    } texts[] = {
        {bad_next, "  discovery of bad prev link.\n"},
        {bad_previous, "  discovery of bad next link.\n"},
        {bad_guard, "  discovery of data overrun.\n"},
        {null_link, "  NULL pointer.\n"},
    };

    std::vector<std::string> lines;
    bool sound = true;
    {
        MutexGuard guard(mutex);
        for (Link* link = abqueue.qnext; link != &abqueue; link = link->qnext) {
            // The cast reads nothing, so it may stand before the test for null.
            abufhead* head = reinterpret_cast<abufhead*>(link);
            int damage = 0;
            if (!link || !link->qnext || !link->qprev) {
                damage = null_link;
            } else {
                // What is wrong here is the qprev of the following block, which is why the text
                // for bad_next speaks of a prev link; bad_previous is the mirror image.
                damage |= link->qnext->qprev != link ? bad_next : 0;
                damage |= link->qprev->qnext != link ? bad_previous : 0;
                damage |= !guard_intact(head) ? bad_guard : 0;
            }
            if (damage == 0) continue;
            sound = false;
            add_line(lines, "\nDamaged buffers found at %s:%d\n", get_basename(file), line);
            for (const auto& row : texts) {
                if (damage & row.damage) lines.push_back(row.text);
            }
            // With a null link there is nothing to follow, so the walk ends. After other damage it
            // goes on, so that one call can describe several blocks.
            if (damage & null_link) break;
            add_line(lines, "  Buffer address: %p\n", static_cast<void*>(head));
            const char* owner = head->abfname.load(std::memory_order_relaxed);
            // Blocks without an owner are reported by address alone, but they count as damage in
            // the result like the others.
            if (owner) {
                add_line(lines, "Damaged buffer:  %6u bytes allocated at line %d of %s %s\n",
                         static_cast<uint32_t>(size_of(head)), head->ablineno.load(std::memory_order_relaxed),
                         static_cast<const char*>(my_name), get_basename(owner));
                if (bufdump) add_bytes(lines, head, true);
            }
        }
    }
    print_lines(lines);
    return sound ? 1 : 0;
}
