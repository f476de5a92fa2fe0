// Reader/writer locks.
#include "lib/core/rwlock.h"

#include <atomic>
#include <cerrno>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "lib/core/devlock.h"
#include "lib/messages/report.h"

namespace {

// Waits until `condition` holds under the lock's mutex.
template<class Condition>
void wait_until(brwlock_t& lock, Condition condition) {
    for (;;) {
        // The conditions read the lock's own counters, which other threads change under this
        // mutex. It is released before yielding, because those threads need it to get as far as
        // the state waited for. There is no time limit: a condition that never comes true keeps
        // the test here.
        MutexGuard guard(lock.mutex);
        if (condition()) return;
        guard.unlock();
        std::this_thread::yield();
    }
}

} // namespace

TEST(rwlock, writer_nests_and_readers_go_first) {
    brwlock_t lock;
    ASSERT_EQ(rwl_init(&lock), 0);
    ASSERT_EQ(rwl_writelock(&lock), 0);
    // The owner may lock again without blocking. The lock now counts two holds, so the two unlocks
    // further down are both needed before another thread gets in.
    ASSERT_EQ(rwl_writetrylock(&lock), 0);
    // Each thread draws its number while it holds the lock, so the numbers 1 and 2 tell who was
    // let in first.
    std::atomic<int> order{0};
    int reader_came = 0, writer_came = 0;
    std::thread writer([&] {
        rwl_writelock(&lock);
        writer_came = ++order;
        rwl_writeunlock(&lock);
    });
    std::thread reader([&] {
        // The main thread keeps the lock until it has seen both threads waiting, so these attempts
        // meet a held lock however the threads are scheduled.
        EXPECT_EQ(rwl_readtrylock(&lock), EBUSY);
        EXPECT_EQ(rwl_writetrylock(&lock), EBUSY);
        rwl_readlock(&lock);
        reader_came = ++order;
        rwl_readunlock(&lock);
    });
    // Both must be queued before the release. Otherwise the order would depend on which thread
    // happened to start sooner.
    wait_until(lock, [&] { return lock.r_wait == 1 && lock.w_wait == 1; });
    // A refused destroy leaves the lock usable, and the steps below go on with it.
    EXPECT_EQ(rwl_destroy(&lock), EBUSY);
    EXPECT_EQ(rwl_writeunlock(&lock), 0);
    EXPECT_EQ(order, 0); // still held once
    EXPECT_EQ(rwl_writeunlock(&lock), 0);
    reader.join();
    writer.join();
    EXPECT_EQ(reader_came, 1);
    EXPECT_EQ(writer_came, 2);
    EXPECT_EQ(rwl_destroy(&lock), 0);
    EXPECT_EQ(rwl_readlock(&lock), EINVAL);
    EXPECT_EQ(rwl_writelock(&lock), EINVAL);
}

TEST(rwlock, lets_readers_in_while_a_writer_waits) {
    brwlock_t lock;
    rwl_init(&lock);
    rwl_readlock(&lock);
    std::thread writer([&] {
        rwl_writelock(&lock);
        rwl_writeunlock(&lock);
    });
    wait_until(lock, [&] { return lock.w_wait == 1; });
    // This thread already holds a read lock. If the new one queued behind the writer, the two
    // would wait for each other for ever.
    EXPECT_EQ(rwl_readlock(&lock), 0);
    rwl_readunlock(&lock);
    rwl_readunlock(&lock);
    writer.join();
}

TEST(rwlock, excludes) {
    brwlock_t lock;
    rwl_init(&lock);
    int64 first = 0, second = 0; // always equal for a reader
    std::vector<std::thread> threads;
    for (int i = 0; i < 6; i++) {
        threads.emplace_back([&, i] {
            for (int round = 0; round < 5000; round++) {
                if (i % 2) {
                    RwlWriteGuard guard(lock);
                    // Nests in the same thread, so the end of the inner guard must not yet let
                    // others in.
                    RwlWriteGuard again(lock);
                    first++;
                    second++;
                } else {
                    rwl_readlock(&lock);
                    ASSERT_EQ(first, second);
                    rwl_readunlock(&lock);
                }
            }
        });
    }
    for (auto& thread : threads) thread.join();
    // The odd values of i, 1, 3 and 5, are the writers, with 5000 rounds each. A lost increment
    // would leave less than 15000.
    EXPECT_EQ(first, 3 * 5000);
}

TEST(rwlock_death, only_the_owner_unlocks) {
    // This style runs the test program anew for the dying child instead of going on in a plain
    // fork, which suits a statement that starts threads.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    brwlock_t lock;
    rwl_init(&lock);
    EXPECT_DEATH(rwl_writeunlock(&lock), "rwl_writeunlock called too many times");
    EXPECT_DEATH(
        {
            std::thread([&] { rwl_writelock(&lock); }).join();
            rwl_writeunlock(&lock);
        },
        "rwl_writeunlock by non-owner");
}

TEST(devlock, ownership_can_be_taken_and_returned) {
    devlock* lock = new_devlock();
    EXPECT_EQ(lock->writelock(1), EINVAL);
    ASSERT_EQ(lock->init(), 0);
    // The first lock sets the reason and whether the lock may be taken. The nested one with 4 and
    // false changes neither, as the checks below show.
    ASSERT_EQ(lock->writelock(3, true), 0);
    ASSERT_EQ(lock->writelock(4, false), 0);
    EXPECT_EQ(lock->reason, 3);
    EXPECT_TRUE(lock->can_take);
    std::thread([&] {
        take_lock_t hold;
        EXPECT_EQ(lock->writetrylock(), EBUSY);
        // Makes this thread the owner although the main thread holds the lock twice. `hold` keeps
        // what is needed to give it back, so the same variable must go to return_lock.
        EXPECT_EQ(lock->take_lock(&hold, 7), 0);
        EXPECT_EQ(lock->reason, 7);
        EXPECT_EQ(lock->writelock(9), 0); // it owns the lock now
        EXPECT_EQ(lock->writeunlock(), 0);
        EXPECT_EQ(lock->return_lock(&hold), 0);
    }).join();
    EXPECT_EQ(lock->reason, 3);
    // Both holds of the main thread have outlived the change of owner, so it still has two to
    // release.
    EXPECT_EQ(lock->writeunlock(), 0);
    EXPECT_EQ(lock->writeunlock(), 0);
    EXPECT_EQ(lock->readlock(), 0);
    EXPECT_EQ(lock->destroy(), EBUSY);
    EXPECT_EQ(lock->readunlock(), 0);
    EXPECT_EQ(lock->destroy(), 0);
    delete lock;
}
