// Eight threads allocate, pass buffers on, and end: nothing may be lost, counted twice or handed out twice.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <thread>
#include <vector>

#include "lib/core/memory.h"
#include "lib/core/pool.h"

namespace {

// Runs one function in all the threads at once, each with its own number, which it writes into its
// memory as a mark. The first test strains the allocator's counters. The second passes pool
// buffers between threads through shared slots while one more thread keeps emptying the pools.
// Counters are compared only after the threads have been joined, when they no longer move.
constexpr int THREADS = 8;
constexpr int ROUNDS = 5000;

void run_threads(void (*work)(int)) {
    std::vector<std::thread> threads;
    for (int i = 0; i < THREADS; i++) {
        threads.emplace_back(work, i);
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
}

TEST(MemoryThreads, CountersComeBackToZero) {
    uint32_t buffers = sm_buffers;
    uint64 bytes = sm_bytes;
    run_threads([](int number) {
        void* kept[20] = {};
        for (int i = 0; i < ROUNDS; i++) {
            // Each slot gives up the block from 20 rounds before; in the first 20 rounds it is
            // still null.
            void*& slot = kept[i % 20];
            bfree_and_null(slot);
            // Sizes run from 1 to 500, so resizing to 100 shrinks some blocks and grows others.
            size_t size = 1 + (i * 37 + number) % 500;
            slot = bmalloc(size);
            memset(slot, number, size);
            slot = brealloc(slot, 100);
        }
        for (void*& slot : kept) {
            bfree_and_null(slot);
        }
    });
    EXPECT_EQ(sm_buffers, buffers);
    EXPECT_EQ(sm_bytes, bytes);
    EXPECT_EQ(sm_check_rtn(__FILE__, __LINE__, false), 1);
}

// Null at the start. A buffer in a slot belongs to whoever takes it out.
std::atomic<POOLMEM*> exchange[64];

TEST(MemoryThreads, BuffersHaveOneUserAtATime) {
    uint32_t buffers = sm_buffers;
    std::thread collector([] {
        for (int i = 0; i < 200; i++) {
            close_memory_pool(); // empties the lists of running threads
            std::this_thread::yield();
        }
    });
    run_threads([](int number) {
        for (int i = 0; i < ROUNDS; i++) {
            POOLMEM* mine = get_pool_memory(PM_NAME);
            memset(mine, number, 130);
            POOL_MEM other(PM_MESSAGE);
            pm_strcpy(other, "text");
            for (int j = 0; j < 130; j++) {
                // Had the buffer been handed out twice, another thread's number could appear here.
                ASSERT_EQ(mine[j], number);
            }
            // another thread gives it back
            if (POOLMEM* old = exchange[i % 64].exchange(mine)) {
                free_pool_memory(old);
            }
        }
    });
    collector.join();
    for (std::atomic<POOLMEM*>& slot : exchange) {
        // No slot is null here, which free_pool_memory would not accept: 5000 rounds have filled
        // all 64.
        free_pool_memory(slot.exchange(nullptr));
    }
    testing::internal::CaptureStdout();
    print_memory_pool_stats();
    std::string output = testing::internal::GetCapturedStdout();
    // The last column counts the buffers in use and must be 0.
    EXPECT_THAT(output, testing::ContainsRegex("\nNAME +[0-9]+ +[0-9]+ +0\n"));
    close_memory_pool();
    EXPECT_EQ(sm_buffers, buffers);
}

} // namespace
