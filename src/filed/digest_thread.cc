// A ring of blocks between the job's thread and the one that digests them.
#include "filed/digest_thread.h"

#include "lib/crypto.h"

// The thread is the last field, so the ring and both counters exist before work() reads them.
DigestThread::DigestThread() : thread_([this] { work(); }) {}

DigestThread::~DigestThread() {
    finish();
    // work() returns at this entry without counting it as done, so only join() may wait for it.
    update(nullptr, nullptr, 0);
    thread_.join();
}

void DigestThread::work() {
    for (uint32_t next = 0;; next++) {
        given_.wait(next, std::memory_order_acquire);
        // BLOCKS divides 2^32, so the slots stay in order when the counter wraps: 4294967295 gives
        // slot 7, then 0 gives slot 0.
        const Block& block = blocks_[next % BLOCKS];
        if (!block.digest) return;
        crypto_digest_update(block.digest, reinterpret_cast<const uint8_t*>(block.data),
                             static_cast<uint32_t>(block.length));
        done_.store(next + 1, std::memory_order_release);
        done_.notify_one();
    }
}

void DigestThread::update(Digest* digest, const char* data, int32_t length) {
    uint32_t next = given_.load(std::memory_order_relaxed);
    blocks_[next % BLOCKS] = {digest, data, length};
    // Stored only once the slot is filled, since work() reads it as soon as it sees the new count.
    given_.store(next + 1, std::memory_order_release);
    given_.notify_one();
}

void DigestThread::wait_until_left(uint32_t most) {
    const uint32_t given = given_.load(std::memory_order_relaxed);
    for (;;) {
        uint32_t done = done_.load(std::memory_order_acquire);
        // Unsigned subtraction holds across the wrap: given 2 and done 4294967295 leave 3.
        if (given - done <= most) return;
        done_.wait(done, std::memory_order_acquire);
    }
}
