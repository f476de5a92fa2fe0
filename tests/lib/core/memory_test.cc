// Tracked memory and pooled buffers.
#include "lib/core/memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "lib/core/pool.h"
#include "lib/messages/report.h"

namespace {

#if defined(__SANITIZE_ADDRESS__)
// Exercises the tracked allocator and the buffer pools built on it: what fresh memory contains,
// how blocks are counted, and how leaks, damage and misuse are reported. The counters and pools
// are shared by the whole process, so the tests compare with values saved at their start and close
// the pools before they expect the counts back. Reports are read from captured standard output.
// Misuse that ends the process runs in a child process. This flag tells the tests where the
// address sanitizer changes what can be expected.
constexpr bool ADDRESS_SANITIZER = true;
#else
constexpr bool ADDRESS_SANITIZER = false;
#endif

// The sanitizer would end the process here, before the allocator's own check is reached.
__attribute__((no_sanitize_address, noinline)) void write_byte(char* block, int offset) {
    *const_cast<volatile char*>(block + offset) = 1;
}

// Compares the bytes from from up to but not including to; an empty range passes. They are read as
// unsigned, so that values above 127 would match as well.
bool all(const void* block, size_t from, size_t to, int byte) {
    const unsigned char* bytes = static_cast<const unsigned char*>(block);
    for (size_t i = from; i < to; i++) {
        if (bytes[i] != byte) {
            return false;
        }
    }
    return true;
}

TEST(Memory, BlocksAreFilledCountedAndResized) {
    uint32_t buffers = sm_buffers;
    uint64 bytes = sm_bytes;
    char* block = static_cast<char*>(bmalloc(100));
    // Fresh memory is filled with 0x55 and not with zeros, which makes the use of unset bytes
    // show.
    EXPECT_TRUE(all(block, 0, 100, 0x55));
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 8, 0u);
    EXPECT_EQ(sm_buffers, buffers + 1);
    // More than 100, because the allocator's own bookkeeping for the block is counted too.
    EXPECT_GT(sm_bytes, bytes + 100);

    memset(block, 'a', 100);
    // An unchanged size must return the same block without a move.
    EXPECT_EQ(brealloc(block, 100), block);
    char* larger = static_cast<char*>(brealloc(block, 300));
    EXPECT_TRUE(all(larger, 0, 100, 'a'));
    // Growing keeps the old 100 bytes and fills only the added 200.
    EXPECT_TRUE(all(larger, 100, 300, 0x55));
    char* smaller = static_cast<char*>(brealloc(larger, 10));
    EXPECT_TRUE(all(smaller, 0, 10, 'a'));
    bfree(smaller);
    // Resizing null acts as a plain allocation.
    bfree(brealloc(nullptr, 5));

    void* zeroes = bcalloc(30, 3);
    EXPECT_TRUE(all(zeroes, 0, 90, 0));
    bfree(zeroes);
    char* text = bstrdup("text");
    EXPECT_STREQ(text, "text");
    bfree_and_null(text);
    EXPECT_EQ(text, nullptr);
    // The macro-like helper accepts the null it left behind and does nothing, whereas sm_free on
    // null ends the process, as a later test expects.
    bfree_and_null(text);

    EXPECT_EQ(sm_buffers, buffers);
    EXPECT_EQ(sm_bytes, bytes);
    // The peak stays when the memory goes back: the block of 300 bytes existed on top of what was
    // in use at the start.
    EXPECT_GE(sm_max_bytes, bytes + 300);
}

// The base class supplies the allocation. The constructor deliberately leaves unset alone, so a
// zero in it can only come from the memory, and on request it throws to test a failed
// construction.
struct Tracked : SMARTALLOC {
    explicit Tracked(bool fail = false) {
        if (fail) {
            throw 1;
        }
    }
    int64 unset;
};

TEST(Memory, ObjectsStartZeroFilled) {
    uint32_t buffers = sm_buffers;
    Tracked* one = new Tracked;
    EXPECT_EQ(one->unset, 0);
    Tracked* many = new Tracked[5];
    EXPECT_EQ(many[4].unset, 0);
    EXPECT_EQ(sm_buffers, buffers + 2);
    delete one;
    delete[] many;
    // When a constructor throws, the language hands the memory to the matching operator delete;
    // the unchanged count below shows that this reaches the tracked allocator.
    EXPECT_THROW(new Tracked(true), int);
    EXPECT_EQ(sm_buffers, buffers);
}

TEST(Memory, LeaksAreListedWithTheirOwner) {
    void* leak = sm_malloc("/src/lib/some/place.cc", 123, 20);
    // Buffers allocated between these two calls are marked as meant to stay, so the dump leaves
    // them out. The mark must be switched off again, or later leaks would be hidden too.
    sm_static(true);
    void* hidden = sm_malloc("/src/lib/some/hidden.cc", 124, 20);
    sm_static(false);
    testing::internal::CaptureStdout();
    sm_dump(true, false);
    std::string output = testing::internal::GetCapturedStdout();
    EXPECT_NE(output.find("Orphaned buffer: "), std::string::npos) << output;
    EXPECT_NE(output.find(" 20 bytes at "), std::string::npos) << output;
    // The owner's path is cut to its last folder and file name. Only parts of the output are
    // looked for, since the dump may list other buffers as well.
    EXPECT_NE(output.find(" from some/place.cc:123\n"), std::string::npos) << output;
    EXPECT_NE(output.find(" 55 55 55 55\n"), std::string::npos) << output;
    EXPECT_EQ(output.find("hidden.cc"), std::string::npos) << output;
    bfree(leak);
    bfree(hidden);
}

TEST(Memory, DamageIsFoundAndDescribed) {
    // The result is 1 for intact memory and 0 for damage. Starting from 1 ties the later 0 to the
    // byte changed here.
    EXPECT_EQ(sm_check_rtn(__FILE__, __LINE__, false), 1);
    char* block = static_cast<char*>(sm_malloc("/src/lib/some/place.cc", 123, 20));
    char guard = 0;
    // Exchanges the first byte after the 20 of the block with the saved one. One call does the
    // damage and a second call undoes it, which has to happen before bfree, since freeing an
    // overrun block ends the process.
    auto swap_guard = [&]() __attribute__((no_sanitize_address)) {
        volatile char* end = block + 20;
        char old = *end;
        *end = guard;
        guard = old;
    };
    swap_guard();
    testing::internal::CaptureStdout();
    EXPECT_EQ(sm_check_rtn("/src/x/y.cc", 9, true), 0);
    std::string output = testing::internal::GetCapturedStdout();
    for (const char* part : {"\nDamaged buffers found at x/y.cc:9\n", "  discovery of data overrun.\n",
                             "Damaged buffer:      20 bytes allocated at line 123 of ", " some/place.cc\n", " U  U "}) {
        EXPECT_NE(output.find(part), std::string::npos) << output;
    }
    // Only the end of the block was touched, so the links between the blocks must not be reported.
    EXPECT_EQ(output.find("prev link"), std::string::npos) << output;
    swap_guard();
    bfree(block);
}

using MemoryDeathTest = testing::Test;

TEST(MemoryDeathTest, MisuseEndsTheProcess) {
    // In this style the child starts the test program anew and runs only the statement in
    // question, instead of going on from a copy of the current process.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    EXPECT_DEATH(
        {
            char* block = static_cast<char*>(sm_malloc("/src/lib/some/place.cc", 123, 20));
            write_byte(block, 20);
            sm_free("caller.cc", 7, block);
        },
        "Overrun buffer: len=[0-9]+ addr=[0-9a-f]+ allocated: some/place.cc:123 called from caller.cc:7\n");
    EXPECT_DEATH(
        {
            void* block = bmalloc(20);
            sm_free("caller.cc", 7, block);
            sm_free("caller.cc", 8, block);
        },
        ADDRESS_SANITIZER ? "heap-use-after-free" : "double free from caller.cc:8\n");
    // The file and line in the message are the caller's, passed in as arguments.
    EXPECT_DEATH(sm_free("caller.cc", 7, nullptr), "Attempt to free NULL called from caller.cc:7\n");
    EXPECT_DEATH(bmalloc(0), "Failed ASSERT: nbytes > 0\n");
    EXPECT_DEATH(sm_realloc("caller.cc", 7, nullptr, 0), "sm_realloc size: 0\n");
    // The product is 2^40 bytes. Held in 32 bits, both this and the 2^32 below would become 0 and
    // miss the failure for lack of memory.
    EXPECT_DEATH(bcalloc(1 << 20, 1 << 20), "Out of memory\n");
    EXPECT_DEATH(bmalloc(size_t{1} << 32), "Out of memory: ERR=Cannot allocate memory\n");
}

TEST(MemoryDeathTest, MisuseOfPoolsEndsTheProcess) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    // Valid pool numbers run from 0 to 5; a negative one must be caught by the same check and not
    // be used as an index.
    EXPECT_DEATH(static_cast<void>(get_pool_memory(6)), "MemPool index 6 larger than max 5\n");
    EXPECT_DEATH(static_cast<void>(get_pool_memory(-1)), "MemPool index -1 larger than max 5\n");
    EXPECT_DEATH(free_pool_memory(nullptr), "Failed ASSERT: obuf\n");
    EXPECT_DEATH(static_cast<void>(check_pool_memory_size(nullptr, 1)), "Failed ASSERT: obuf\n");
    EXPECT_DEATH(sizeof_pool_memory(nullptr), "obuf is NULL\n");
    EXPECT_DEATH(static_cast<void>(get_memory(-1)), "Out of memory requesting -1 bytes\n");
}

// --- Pools ----------------------------------------------------------------------------------------------------------

// The line of the statistics that begins with the name.
std::string pool_line(const char* name) {
    testing::internal::CaptureStdout();
    print_memory_pool_stats();
    std::string output = testing::internal::GetCapturedStdout();
    size_t start = output.find(name);
    // Without a match the whole output is returned, so that a failed comparison shows what was
    // printed.
    return start == std::string::npos ? output : output.substr(start, output.find('\n', start) - start);
}

TEST(Pool, BuffersKeepTheirGrownSize) {
    uint32_t blocks = sm_buffers;
    // The columns are the largest size, the most buffers in use at once and those in use now. The
    // two zeros need a pool that no earlier test in this process has used.
    EXPECT_EQ(pool_line("EMSG  "), "EMSG       1024        0      0");
    POOLMEM* buffer = get_pool_memory(PM_EMSG);
    EXPECT_EQ(sizeof_pool_memory(buffer), 1024);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(buffer) % 8, 0u);
    EXPECT_EQ(check_pool_memory_size(buffer, 1024), buffer);
    strcpy(buffer, "kept");
    // Growing may move the buffer, so the result has to replace the old pointer.
    buffer = check_pool_memory_size(buffer, 2000);
    EXPECT_EQ(sizeof_pool_memory(buffer), 2000);
    EXPECT_STREQ(buffer, "kept");
    EXPECT_EQ(pool_line("EMSG  "), "EMSG       2000        1      1");
    free_pool_memory(buffer);
    EXPECT_EQ(pool_line("EMSG  "), "EMSG       2000        1      0");
    // Without the sanitizer the freed buffer comes back from the pool at the same address and with
    // its grown size of 2000.
    if (!ADDRESS_SANITIZER) {
        POOLMEM* again = get_pool_memory(PM_EMSG);
        EXPECT_EQ(again, buffer);
        EXPECT_EQ(sizeof_pool_memory(again), 2000);
        free_pool_memory(check_pool_memory_size(again, 100000));
        // The count is back at its start although no pool has been closed: the buffer of 100000
        // bytes went to the allocator and not into the pool. The text is printed when this fails.
        EXPECT_EQ(sm_buffers, blocks) << "a large one is kept";
    }

    // A size of one's own gives a buffer outside the numbered pools; it is counted in the NoPool
    // line, whose size stays at 256.
    POOLMEM* exact = get_memory(33);
    EXPECT_EQ(sizeof_pool_memory(exact), 33);
    EXPECT_EQ(pool_line("NoPool"), "NoPool      256        1      1");
    free_pool_memory(exact);
    EXPECT_EQ(pool_line("NoPool"), "NoPool      256        1      0");

    close_memory_pool();
    EXPECT_EQ(sm_buffers, blocks);
}

// A debug line about an allocation must not allocate in turn.
TEST(Pool, DebugLinesNameTheOwner) {
    debug_level = DT_MEMORY | 900;
    testing::internal::CaptureStdout();
    free_pool_memory(sm_get_pool_memory("some/place.cc", 123, PM_FNAME));
    bfree(brealloc(bmalloc(10), 20));
    // The pools are closed while debugging is still on, because the message about freed pool
    // buffers is among those expected.
    close_memory_pool();
    debug_level = 0;
    std::string output = testing::internal::GetCapturedStdout();
    for (const char* part : {"smalloc ", "sm_get_pool_memory give ", " to some/place.cc:123\n", "free_pool_memory ",
                             " pool=2 from ", "sm_realloc 20 at ", "sm_free ", "Freed mem_pool count="}) {
        EXPECT_NE(output.find(part), std::string::npos) << part << output;
    }
}

TEST(Pool, LeavesThePrefixToItsUser) {
    POOLMEM* buffer = get_pool_memory(PM_BSOCK);
    // The bytes directly before a buffer belong to its user. The buffer's address points behind
    // them, so growing has to carry them over as well as the content.
    memcpy(buffer - POOL_PREFIX_SIZE, "\1\2\3\4", POOL_PREFIX_SIZE);
    buffer = check_pool_memory_size(buffer, 9000);
    EXPECT_EQ(sizeof_pool_memory(buffer), 9000);
    EXPECT_EQ(memcmp(buffer - POOL_PREFIX_SIZE, "\1\2\3\4", POOL_PREFIX_SIZE), 0);
    free_pool_memory(buffer);
}

TEST(Pool, CopiesGrowTheBuffer) {
    std::string long_text(3000, 'x');
    POOL_MEM text;
    EXPECT_STREQ(text.c_str(), "");
    // The copying functions return the length of the resulting text without its terminator; a null
    // source counts as an empty text.
    EXPECT_EQ(pm_strcat(text, "ab"), 2);
    EXPECT_EQ(pm_strcpy(text, nullptr), 0);
    EXPECT_STREQ(text.c_str(), "");
    EXPECT_EQ(text.strcpy(long_text.c_str()), 3000);
    EXPECT_EQ(text.strcat("y"), 3001);
    EXPECT_EQ(text.c_str(), long_text + "y");
    // 3001 characters and the terminator: the buffer has grown to just what was needed.
    EXPECT_EQ(text.max_size(), 3002);

    // the source may be the buffer itself, which moves while it grows
    EXPECT_EQ(pm_strcat(text, text.c_str()), 6002);
    EXPECT_EQ(text.c_str(), long_text + "y" + long_text + "y");
    // The source starts at the last x of the first half, so 1 + 1 + 3000 + 1 = 3003 characters
    // move to the front of the buffer they come from, and the two areas overlap.
    EXPECT_EQ(pm_strcpy(text, text.c_str() + 2999), 3003);
    EXPECT_EQ(text.c_str(), "xy" + long_text + "y");

    POOLMEM* other = get_pool_memory(PM_NAME);
    EXPECT_EQ(pm_strcpy(other, text), 3003);
    EXPECT_EQ(pm_memcpy(&other, "", 0), 0);
    EXPECT_EQ(other[0], 'x');
    // The length counts here and not a terminator: the leading zero byte does not stop the copy,
    // and nothing is added, so the third byte is still the old x.
    EXPECT_EQ(pm_memcpy(other, "\0\1", 2), 2);
    EXPECT_EQ(other[1], 1);
    EXPECT_EQ(other[2], 'x');
    free_pool_memory(other);

    text.realloc_pm(3);
    EXPECT_EQ(text.max_size(), 3);
    // Shrinking to 3 bytes leaves no room for a terminator, so the text must be read by its
    // length.
    EXPECT_EQ(std::string(text.c_str(), 3), "xyx");
}

TEST(Pool, AShrunkBufferIsNotHandedOutAgain) {
    // If the pool kept this buffer of 3 bytes, the next user would get it and write past its end,
    // trusting the usual size of a file name buffer.
    free_pool_memory(realloc_pool_memory(get_pool_memory(PM_FNAME), 3));
    POOL_MEM name(PM_FNAME);
    EXPECT_GE(name.max_size(), 256);
}

} // namespace
