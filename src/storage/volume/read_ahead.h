// Reading ahead: while a job packs and writes what it took out of one block of a disk volume, a thread reads and checks the
// next one. It only ever offers a sound block; where it finds anything else, the job reads that place itself and says what
// is wrong with it. So volumes, positions and errors are the job's business alone.
//
// Belongs to one DCR, whose read_block_from_device uses it. All functions are for the job's thread.
#pragma once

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

    // The block at dcr->dev->file_addr, if that is the one that was read ahead and it is sound: `dcr->block` has its bytes
    // then, was_read_ahead is set, and its length comes back. The device's file still stands before it. 0: read it yourself.
    uint32_t take();
    // After a block was read: begins with the one behind it, if the last two lay side by side.
    void begin();
    // Waits for the thread to leave the volume's file, and forgets what it read. Due before the file may be closed.
    void drop();

private:
    void run();
    uint32_t read_block();

    DCR* const dcr_;
    uint64 next_ = 0; // address behind the last block
    // The job's thread has these while nothing is asked for, the other one while it reads.
    POOLMEM* buffer_;
    uint32_t buffer_length_ = 0;
    int fd_ = -1;
    uint64 address_ = 0;
    uint32_t usual_length_ = 0; // of the block before
    bool has_checksums_ = false;
    btime_t read_time_ = 0;
    uint32_t length_ = 0; // of the block in the buffer; 0: none, or an unsound one

    std::mutex mutex_; // guards the rest
    std::condition_variable changed_;
    bool is_asked_ = false;
    bool is_ended_ = false;
    std::thread thread_;
};
