// Digests file data on a thread of its own, while the job's thread reads and sends. One job thread hands blocks over;
// none is copied, and all are done in their order.
//
// A large file, whose blocks take turns in the same memory:
//    for each block:  thread->wait_for_block(); fill the one handed over `blocks` calls ago; thread->update(...); send
//    it at the file's end:  thread->finish(); crypto_digest_finalize(...)
// Small ones, whose data stay where they are until the digests are there:
//    for each file:  uint32_t ticket = thread->digest(...);
//    when there are many:  thread->begin(); ...; thread->wait_for(ticket);
#pragma once

#include <atomic>
#include <thread>

#include "lib/core/memory.h"
#include "lib/core/types.h"
#include "lib/crypto/crypto.h"

class DigestThread : public SMARTALLOC {
public:
    // So many blocks of a large file may be under way, in memory that the job has for them.
    const uint32_t blocks;

    explicit DigestThread(uint32_t blocks); // throws std::system_error when the system has no thread left
    ~DigestThread();

    // Waits until the memory of the block handed over `blocks` calls ago is free again. Once it has to wait, it does so
    // for half of them, so that neither thread keeps waking the other.
    void wait_for_block() {
        if (given_.load(std::memory_order_relaxed) - done_.load(std::memory_order_acquire) >= blocks) {
            wait_until_left(blocks / 2);
        }
    }

    // Adds the block to the digest, after all that were handed over before. Call wait_for_block first.
    void update(Digest* digest, const char* data, int32_t length);

    void finish() { wait_until_left(0); } // all blocks are in their digests, which are the caller's again

    // Writes the digest of the data to `output`. A thread that sleeps goes on sleeping until `begin`: waking it for each
    // file would cost more than the digest.
    uint32_t digest(crypto_digest_t type, const char* data, int32_t length, char* output);
    void begin() { given_.notify_one(); }
    void wait_for(uint32_t ticket);
    bool is_done(uint32_t ticket) const;

private:
    static constexpr uint32_t PLACES = 256;
    struct Block {
        Digest* digest; // null: a whole file, whose digest goes to `output`; null too: the end of the thread
        const char* data;
        int32_t length;
        crypto_digest_t type;
        char* output;
    };
    void work();
    void wait_until_left(uint32_t most);
    uint32_t hand_over(const Block& block);

    Block blocks_[PLACES];
    std::atomic<uint32_t> given_{0}; // blocks handed over, and of those the ones that are done; both run round
    std::atomic<uint32_t> done_{0};
    std::atomic<uint32_t> wanted_{0}; // the one for which the job's thread waits
    std::thread thread_;
};

// The digest of some data at once.
void digest_data(crypto_digest_t type, const char* data, int32_t length, char* output);
