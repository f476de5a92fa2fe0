// The thread that reads the next blocks of a disk volume. What is done with them is left to block_io.cc.
#include "storage/volume/read_ahead.h"

#include <unistd.h>

#include <algorithm>
#include <system_error>
#include <utility>

#include "lib/core/times.h"
#include "lib/crypto/digest.h"
#include "lib/text/codec.h"
#include "storage/storage.h"

// If no thread can be started, dcr->read_ahead isn't set here. A new thread sleeps until begin()
// gives it a place to read from.
ReadAhead::ReadAhead(DCR* dcr) : dcr_(dcr) {
    for (Block& block : blocks_) block.buffer = get_memory(BLKHDR2_LENGTH); // grows when it is used
    try {
        thread_ = std::thread([this] { run(); });
    } catch (const std::system_error&) {
        return; // the machine has no room for another thread: it goes without
    }
    dcr->read_ahead = this;
}

// The thread may still be filling a buffer when is_ended_ is set, and sees the flag only after
// that read, so the buffers are freed after the join.
ReadAhead::~ReadAhead() {
    dcr_->read_ahead = nullptr;
    {
        std::lock_guard guard(mutex_);
        is_reading_ = false;
        is_ended_ = true;
    }
    changed_.notify_all();
    if (thread_.joinable()) thread_.join();
    for (Block& block : blocks_) free_pool_memory(block.buffer);
}

// --- The job's side -------------------------------------------------------------------------------------------------

void ReadAhead::drop() {
    std::unique_lock lock(mutex_);
    is_reading_ = false;
    // A block that the thread finishes during this wait is still counted, so count_ is cleared
    // only afterwards.
    changed_.wait(lock, [this] { return !is_in_file_; });
    count_ = 0;
}

uint32_t ReadAhead::take() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return count_ > 0 || !is_reading_; });
    if (count_ == 0) return 0;
    Block& ready = blocks_[first_];
    // The job has moved elsewhere on the volume, so the blocks read ahead are of no use. The lock
    // is let go first because drop() takes the same mutex.
    if (ready.address != dcr_->dev->file_addr) {
        lock.unlock();
        drop();
        return 0;
    }
    DEV_BLOCK* block = dcr_->block;
    std::swap(block->buf, ready.buffer);
    std::swap(block->buf_len, ready.buffer_length);
    const uint32_t length = ready.length;
    dcr_->dev->VolCatInfo.VolReadTime += ready.read_time;
    first_ = (first_ + 1) % MOST_BLOCKS;
    // With limit_ 8 the thread is woken when 5 blocks become 4; with limit_ 1 after each block,
    // since 1 / 2 is 0.
    const bool is_half_empty = --count_ == limit_ / 2; // the thread is woken for several blocks, not for each
    lock.unlock();
    if (is_half_empty) changed_.notify_all();
    block->was_read_ahead = true;
    return length;
}

void ReadAhead::begin() {
    const DEVICE* dev = dcr_->dev;
    const DEV_BLOCK* block = dcr_->block;
    const uint64 end = dev->file_addr;
    // True if this block began where the last one ended: length 1000 and end 3000 fit a last end
    // of 2000. last_end_ moves on in either case.
    const bool goes_straight = end - block->block_len == std::exchange(last_end_, end);
    if (block->was_read_ahead && goes_straight) return; // it is at work
    // The thread uses the fields set below without the mutex, so it must have stopped before they
    // change.
    drop();
    if (!dev->is_file() || !goes_straight) return;
    fd_ = dev->fd();
    buffer_length_ = block->buf_len;
    usual_length_ = block->block_len;
    has_checksums_ = dev->do_checksum();
    {
        std::lock_guard guard(mutex_);
        // Buffers of 1 MiB give 4 blocks, of 64 KiB the full 8, and of 8 MiB still 1.
        limit_ = std::clamp(MOST_BYTES / buffer_length_, uint32_t{1}, MOST_BLOCKS);
        address_ = end;
        is_reading_ = true;
    }
    changed_.notify_all();
}

// --- The thread's ---------------------------------------------------------------------------------------------------

void ReadAhead::run() {
    std::unique_lock lock(mutex_);
    while (true) {
        changed_.wait(lock, [this] { return may_read() || is_ended_; });
        if (is_ended_) return;
        // The slot behind the ready ones: first_ 6 and count_ 3 give 1. take() raises first_ and
        // lowers count_ together, so this is still the next slot when the lock is held again.
        Block& next = blocks_[(first_ + count_) % MOST_BLOCKS];
        next.address = address_;
        is_in_file_ = true;
        lock.unlock();
        const bool is_sound = read_block(next);
        lock.lock();
        is_in_file_ = false;
        if (is_sound) {
            address_ += next.length;
            count_++;
        } else {
            is_reading_ = false;
        }
        // The job waits only for a first block or for the end of reading, so further blocks wake
        // nobody.
        if (count_ <= 1 || !is_reading_) changed_.notify_all();
    }
}

bool ReadAhead::read_block(Block& block) const {
    block.buffer = check_pool_memory_size(block.buffer, static_cast<int32_t>(buffer_length_));
    block.buffer_length = buffer_length_;
    block.read_time = 0;
    const auto read = [&](uint32_t from, uint32_t to) {
        const btime_t start = get_current_btime();
        // pread doesn't move the file position of the descriptor, which belongs to the device.
        const ssize_t count = pread(fd_, block.buffer + from, to - from, static_cast<off_t>(block.address + from));
        block.read_time += std::max<btime_t>(get_current_btime() - start, 0);
        return count == ssize_t{to} - from;
    };
    const uint32_t first = std::min(usual_length_, buffer_length_);
    if (first < BLKHDR2_LENGTH || !read(0, first)) return false; // also the last block, where it is shorter
    auto* bytes = reinterpret_cast<uint8_t*>(block.buffer);
    uint8_t* cursor = bytes;
    const uint32_t checksum = unserial_uint32(&cursor);
    block.length = unserial_uint32(&cursor);
    // The length comes from the volume, so it must be known to fit the buffer before it is used to
    // read the rest.
    if (block.length < BLKHDR2_LENGTH || block.length > buffer_length_) return false;
    if (block.length > first && !read(first, block.length)) return false;
    // The checksum covers everything behind its own 4 bytes; 0 counts as having none.
    return !has_checksums_ || checksum == 0 || bcrc32(bytes + 4, static_cast<int32_t>(block.length - 4)) == checksum;
}
