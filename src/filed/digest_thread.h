// Digests the blocks of large files on a thread of its own, while the job's thread reads and sends them. One job thread
// hands blocks over; none is copied.
//
//    for each block:  thread->wait_for_block(); fill the block BLOCKS places behind; thread->update(...); send it
//    at the file's end:  thread->finish(); crypto_digest_finalize(...)
#pragma once

#include <atomic>
#include <thread>

#include "lib/memory.h"
#include "lib/types.h"

struct Digest;

class DigestThread : public SMARTALLOC {
public:
    static constexpr uint32_t BLOCKS = 8; // so many may be under way

    DigestThread(); // throws std::system_error when the system has no thread left
    ~DigestThread();

    // Waits until fewer than BLOCKS are under way: the memory of the block handed over BLOCKS calls ago is free again.
    void wait_for_block() { wait_until_left(BLOCKS - 1); }

    // Adds the block to the digest, after all that were handed over before. Call wait_for_block first.
    void update(Digest* digest, const char* data, int32_t length);

    void finish() { wait_until_left(0); } // all blocks are in their digests, which are the caller's again

private:
    struct Block {
        Digest* digest; // null ends the thread
        const char* data;
        int32_t length;
    };
    void work();
    void wait_until_left(uint32_t most);

    Block blocks_[BLOCKS];
    std::atomic<uint32_t> given_{0}; // blocks handed over, and of those the ones that are done; both run round
    std::atomic<uint32_t> done_{0};
    std::thread thread_;
};
