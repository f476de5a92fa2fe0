/*
 * Copies data into portions that carry their position in the file; a second thread stores them in
 * the order of the queue and gives the buffers back. When none is free, the caller waits. For each
 * file begin comes first, then write and seek, then finish, before the next begin.
 */
#include "findlib/write_behind.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <system_error>
#include <utility>

#include <unistd.h>

static constexpr size_t PORTION = 512 * 1024;
static constexpr int PORTIONS = 4;

WriteBehind::~WriteBehind() {
    if (!thread_.joinable()) return;
    {
        std::lock_guard lock(mutex_);
        // The thread still works off the queue before it ends; a portion that wasn't handed over
        // is lost.
        over_ = true;
        more_.notify_one();
    }
    thread_.join();
}

bool WriteBehind::begin(int file) {
    if (!thread_.joinable()) {
        try {
            thread_ = std::thread([this] { work(); });
        } catch (const std::system_error&) {
            return false;
        }
        // Needs no lock: the thread doesn't touch this list before a portion is queued.
        for (int i = 0; i < PORTIONS; i++) free_.push_back(std::make_unique_for_overwrite<char[]>(PORTION));
    }
    position_ = 0;
    std::lock_guard lock(mutex_);
    file_ = file;
    error_ = 0;
    return true;
}

bool WriteBehind::write(const char* data, size_t length) {
    while (length > 0) {
        if (!filling_.data) {
            std::unique_lock lock(mutex_);
            done_.wait(lock, [&] { return !free_.empty(); });
            // Checked only when a new portion is begun, so write may still succeed after a
            // failure; finish reports it.
            errno = error_;
            if (error_ != 0) return false;
            filling_ = {std::move(free_.back()), 0, position_};
            free_.pop_back();
        }
        const size_t part = std::min(length, PORTION - filling_.length);
        memcpy(&filling_.data[filling_.length], data, part);
        filling_.length += part;
        position_ += static_cast<int64>(part);
        data += part;
        length -= part;
        if (filling_.length == PORTION) hand_over();
    }
    return true;
}

void WriteBehind::seek(int64 position) {
    // A portion is one unbroken run from its position, so a jump needs a new one.
    if (filling_.data) hand_over();
    position_ = position;
}

bool WriteBehind::finish() {
    if (filling_.data) hand_over();
    std::unique_lock lock(mutex_);
    // The portion being stored has already left the queue.
    done_.wait(lock, [&] { return waiting_.empty() && !is_busy_; });
    errno = error_;
    return error_ == 0;
}

void WriteBehind::hand_over() {
    std::lock_guard lock(mutex_);
    waiting_.push_back(std::exchange(filling_, {}));
    more_.notify_one();
}

// Reads file_ without the lock, which is why begin must wait for finish.
int WriteBehind::store(const Portion& portion) const {
    size_t done = 0;
    while (done < portion.length) {
        const auto position = static_cast<off_t>(portion.position + static_cast<int64>(done));
        const ssize_t count = pwrite(file_, &portion.data[done], portion.length - done, position);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return count < 0 ? errno : ENOSPC;
        done += static_cast<size_t>(count);
    }
    return 0;
}

void WriteBehind::work() {
    std::unique_lock lock(mutex_);
    for (;;) {
        more_.wait(lock, [&] { return over_ || !waiting_.empty(); });
        if (waiting_.empty()) return;
        Portion portion = std::move(waiting_.front());
        waiting_.pop_front();
        // After a failure the data is dropped, but the buffer still goes back, or write would wait
        // forever.
        if (error_ == 0) {
            is_busy_ = true;
            lock.unlock();
            const int error = store(portion);
            lock.lock();
            is_busy_ = false;
            error_ = error;
        }
        free_.push_back(std::move(portion.data));
        done_.notify_one();
    }
}
