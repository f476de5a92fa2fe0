// Reading ahead: while a job packs and writes what it took out of one block of a disk volume, a thread reads and checks the
// next ones. It only ever offers sound blocks; where it finds anything else, the job reads that place itself and says what
// is wrong with it. So volumes, positions and errors are the job's business alone.
//
// Belongs to one DCR, whose read_block_from_device uses it. All functions are for the job's thread.
#pragma once

#include <array>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "lib/core/types.h"
#include "storage/volume/block.h"

class ReadAhead {
public:
    explicit ReadAhead(DCR* dcr); // sets dcr->read_ahead
    ~ReadAhead();                 // and takes it away
    ReadAhead(const ReadAhead&) = delete;
    ReadAhead& operator=(const ReadAhead&) = delete;

    // The block at dcr->dev->file_addr, if it was read ahead and is sound: `dcr->block` has its bytes then, was_read_ahead
    // is set, and its length comes back. The device's file still stands before it. 0: read it yourself.
    uint32_t take();
    // After a block was read: goes on behind it, if the last two lay side by side.
    void begin();
    // Waits for the thread to leave the volume's file, and forgets what it read. Due before the file may be closed.
    void drop();

private:
    struct Block {
        POOLMEM* buffer;
        uint32_t buffer_length;
        uint32_t length;
        uint64 address;
        btime_t read_time;
    };
    static constexpr uint32_t MOST_BLOCKS = 8; // so many that a thread which must wait for a processor holds up nobody
    static constexpr uint32_t MOST_BYTES = 4 << 20; // but no more than this, if it isn't a single block

    void run();
    bool read_block(Block& block) const;
    bool may_read() const { return is_reading_ && count_ < limit_; }

    DCR* const dcr_;
    uint64 last_end_ = 0; // address behind the block that the job had last

    // The thread's while it reads; nobody changes them before it has stopped.
    int fd_ = -1;
    uint32_t buffer_length_ = 0;
    uint32_t usual_length_ = 0; // of the last block
    bool has_checksums_ = false;

    std::mutex mutex_; // guards the rest; a block that is read or taken belongs to who does that
    std::condition_variable changed_;
    std::array<Block, MOST_BLOCKS> blocks_{}; // a ring
    uint32_t first_ = 0, count_ = 0;          // those that are ready
    uint32_t limit_ = 1;
    uint64 address_ = 0;      // of the next block to be read
    bool is_reading_ = false; // there may be more
    bool is_in_file_ = false; // the thread is at work
    bool is_ended_ = false;
    std::thread thread_;
};
