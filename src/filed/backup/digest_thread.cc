// A ring of blocks between the job's thread and the one that digests them.
#include "filed/backup/digest_thread.h"

#include <cstring>

// `output` must have room for a whole digest of this type; only the length that finalizing reports
// is copied.
void digest_data(crypto_digest_t type, const char* data, int32_t length, char* output) {
    uint32_t size = CRYPTO_DIGEST_MAX_SIZE;
    uint8_t bytes[CRYPTO_DIGEST_MAX_SIZE];
    DIGEST* digest = crypto_digest_new(nullptr, type);
    crypto_digest_update(digest, reinterpret_cast<const uint8_t*>(data), static_cast<uint32_t>(length));
    crypto_digest_finalize(digest, bytes, &size);
    crypto_digest_free(digest);
    memcpy(output, bytes, size);
}

// The thread starts last, as `thread_` is declared after the ring and counters that work() uses at
// once.
DigestThread::DigestThread(uint32_t blocks) : blocks(blocks), thread_([this] { work(); }) {}

DigestThread::~DigestThread() {
    finish();
    // A block with neither digest nor output makes work() return, so that join() can end.
    hand_over({});
    begin();
    thread_.join();
}

void DigestThread::work() {
    for (uint32_t next = 0;; next++) {
        // Sleeps while `given_` still equals `next`, that is, while no further block has been
        // handed over.
        given_.wait(next, std::memory_order_acquire);
        const Block& block = blocks_[next % PLACES];
        if (block.digest) {
            crypto_digest_update(block.digest, reinterpret_cast<const uint8_t*>(block.data),
                                 static_cast<uint32_t>(block.length));
        } else if (block.output) {
            digest_data(block.type, block.data, block.length, block.output);
        } else {
            return;
        }
        done_ = next + 1;
        if (wanted_ == next + 1) done_.notify_one(); // or the other one sees it before it waits
    }
}

uint32_t DigestThread::hand_over(const Block& block) {
    uint32_t next = given_.load(std::memory_order_relaxed);
    // The block must be in its place before `given_` rises, since work() reads it from then on.
    blocks_[next % PLACES] = block;
    given_ = next + 1; // in full order: notify_one must not look for a sleeper before the number can be seen
    return next + 1;
}

// Doesn't wait for a free place itself: wait_for_block keeps fewer than `blocks` under way, which
// must not exceed PLACES.
void DigestThread::update(Digest* digest, const char* data, int32_t length) {
    hand_over({digest, data, length, {}, nullptr});
    begin();
}

uint32_t DigestThread::digest(crypto_digest_t type, const char* data, int32_t length, char* output) {
    // Frees the place to be filled: with 300 given, it waits for ticket 45, whose block lay in
    // place 44, and 300 % 256 is 44.
    wait_until_left(PLACES - 1);
    return hand_over({nullptr, data, length, type, output});
}

bool DigestThread::is_done(uint32_t ticket) const {
    // The signed difference survives the wrap: done 2 and ticket 4294967295 give 3, so it is done.
    return static_cast<int32_t>(done_.load(std::memory_order_acquire) - ticket) >= 0;
}

void DigestThread::wait_for(uint32_t ticket) {
    if (is_done(ticket)) return;
    // Blocks from digest() may not have woken the thread yet; without this both could sleep for
    // good.
    begin();
    // Set before `done_` is read again, or work() could pass the ticket without notifying.
    wanted_ = ticket;
    for (uint32_t done = done_; static_cast<int32_t>(done - ticket) < 0; done = done_) done_.wait(done);
}

void DigestThread::wait_until_left(uint32_t most) {
    wait_for(given_.load(std::memory_order_relaxed) - most);
}
