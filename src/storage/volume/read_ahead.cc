// The thread that reads the next block of a disk volume. What is done with it is left to block_io.cc.
#include "storage/volume/read_ahead.h"

#include <unistd.h>

#include <algorithm>
#include <system_error>
#include <utility>

#include "lib/core/times.h"
#include "lib/crypto/digest.h"
#include "lib/text/codec.h"
#include "storage/storage.h"

ReadAhead::ReadAhead(DCR* dcr) : dcr_(dcr), buffer_(get_pool_memory(PM_MESSAGE)) {
    try {
        thread_ = std::thread([this] { run(); });
    } catch (const std::system_error&) {
        return; // the machine has no room for another thread: it goes without
    }
    dcr->read_ahead = this;
}

ReadAhead::~ReadAhead() {
    dcr_->read_ahead = nullptr;
    {
        std::lock_guard guard(mutex_);
        is_ended_ = true;
    }
    changed_.notify_all();
    if (thread_.joinable()) thread_.join();
    free_pool_memory(buffer_);
}

// --- The job's side -------------------------------------------------------------------------------------------------

void ReadAhead::drop() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return !is_asked_; });
    length_ = 0;
}

uint32_t ReadAhead::take() {
    {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [this] { return !is_asked_; });
    }
    const uint32_t length = std::exchange(length_, 0);
    if (length == 0 || address_ != dcr_->dev->file_addr) return 0;
    DEV_BLOCK* block = dcr_->block;
    std::swap(block->buf, buffer_);
    std::swap(block->buf_len, buffer_length_);
    block->was_read_ahead = true;
    dcr_->dev->VolCatInfo.VolReadTime += read_time_;
    return length;
}

void ReadAhead::begin() {
    const DEVICE* dev = dcr_->dev;
    const DEV_BLOCK* block = dcr_->block;
    const uint64 end = dev->file_addr;
    const bool goes_straight = end - block->block_len == std::exchange(next_, end);
    if (!dev->is_file() || !goes_straight) return;
    buffer_ = check_pool_memory_size(buffer_, static_cast<int32_t>(block->buf_len));
    buffer_length_ = block->buf_len;
    fd_ = dev->fd();
    address_ = end;
    usual_length_ = block->block_len;
    has_checksums_ = dev->do_checksum();
    {
        std::lock_guard guard(mutex_);
        is_asked_ = true;
    }
    changed_.notify_all();
}

// --- The thread's ---------------------------------------------------------------------------------------------------

void ReadAhead::run() {
    std::unique_lock lock(mutex_);
    while (true) {
        changed_.wait(lock, [this] { return is_asked_ || is_ended_; });
        if (is_ended_) return;
        lock.unlock();
        read_time_ = 0;
        length_ = read_block();
        lock.lock();
        is_asked_ = false;
        changed_.notify_all();
    }
}

uint32_t ReadAhead::read_block() {
    const auto read = [this](uint32_t from, uint32_t to) {
        const btime_t start = get_current_btime();
        const ssize_t count = pread(fd_, buffer_ + from, to - from, static_cast<off_t>(address_ + from));
        read_time_ += std::max<btime_t>(get_current_btime() - start, 0);
        return count == ssize_t{to} - from;
    };
    const uint32_t first = std::min(usual_length_, buffer_length_);
    if (first < BLKHDR2_LENGTH || !read(0, first)) return 0; // also the last block, where it is shorter
    auto* bytes = reinterpret_cast<uint8_t*>(buffer_);
    uint8_t* cursor = bytes;
    const uint32_t checksum = unserial_uint32(&cursor);
    const uint32_t length = unserial_uint32(&cursor);
    if (length < BLKHDR2_LENGTH || length > buffer_length_ || (length > first && !read(first, length))) return 0;
    const bool is_sound =
        !has_checksums_ || checksum == 0 || bcrc32(bytes + 4, static_cast<int32_t>(length - 4)) == checksum;
    return is_sound ? length : 0;
}
