// Opens each file and tells the system that its beginning will be needed.
#include "findlib/read_ahead.h"

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstring>
#include <system_error>
#include <utility>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/uio.h>
#include <unistd.h>

#include "lib/core/times.h"

static constexpr int THREADS = 2;
static constexpr size_t MOST_WAITING = 16; // each holds a descriptor
static constexpr off_t FIRST_BYTES =
    256 * 1024;                         // the system itself reads ahead in larger files; they may be left out, too
static constexpr int64 LONG_AGO = 1000; // milliseconds

// A new descriptor has the lowest free number. Those of files ahead stay below this one, and the others are left to who
// can't do without: with many jobs at once a host may allow too few for all.
static int first_for_others() {
    rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return INT_MAX;
    return static_cast<int>(std::min<rlim_t>(limit.rlim_cur / 2, INT_MAX));
}

// --- The files ------------------------------------------------------------------------------------------------------

FilesAhead::FilesAhead(int folder, std::string names) : folder_(folder), names_(std::move(names)) {
    for (auto& file : files_) file.store(NOT_OPEN, std::memory_order_relaxed);
}

FilesAhead::~FilesAhead() {
    for (int file : files_) {
        if (file >= 0) close(file);
    }
    close(folder_);
}

int FilesAhead::take(const char* name) {
    if (is_over() || strcmp(names_.data() + position_, name) != 0) return -1;
    position_ += strlen(name) + 1;
    const int file = files_[number_++].exchange(TAKEN);
    if (file < 0) return -1;
    if (coarse_milliseconds() - since_ < LONG_AGO) return file;
    close(file);
    return -1;
}

// Whether the file's beginning is in memory. A system that can't say so is taken for a slow one.
static bool is_in_memory(int file) {
    fcntl(file, F_SETFL, O_NONBLOCK | O_NOATIME); // it may be one that is left out
    char byte;
    const iovec place = {&byte, 1};
    const bool is = preadv2(file, &place, 1, 0, RWF_NOWAIT) > 0;
    fcntl(file, F_SETFL, O_NONBLOCK);
    return is;
}

void FilesAhead::open_all() {
    since_ = coarse_milliseconds();
    const int end = first_for_others();
    bool first = true, all_known = false;
    auto* place = files_.data();
    for (const char* name = names_.data(); name < names_.data() + names_.size(); name += strlen(name) + 1, place++) {
        if (*place == TAKEN) continue;
        const int file = openat(folder_, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
        if (file < 0) continue;                    // the walk will say so
        if (first) all_known = is_in_memory(file); // neighbours are mostly used together
        if (!all_known) posix_fadvise(file, 0, FIRST_BYTES, POSIX_FADV_WILLNEED);
        first = false;
        int expected = NOT_OPEN;
        if (file >= end || !place->compare_exchange_strong(expected, file)) close(file);
    }
}

void FilesAhead::close_all() {
    for (auto& place : files_) {
        const int file = place.exchange(TAKEN);
        if (file >= 0) close(file);
    }
}

// --- The threads ----------------------------------------------------------------------------------------------------

ReadAhead::ReadAhead() {
    try {
        for (int i = 0; i < THREADS; i++) threads_.emplace_back([this] { work(); });
    } catch (const std::system_error&) {
    }
}

ReadAhead::~ReadAhead() {
    {
        std::lock_guard lock(mutex_);
        over_ = true;
    }
    more_.notify_all();
    for (std::thread& thread : threads_) thread.join();
}

std::shared_ptr<FilesAhead> ReadAhead::ask_for(int folder, std::string names) {
    std::shared_ptr<FilesAhead> files;
    {
        std::lock_guard lock(mutex_);
        if (threads_.empty() || waiting_.size() >= MOST_WAITING) return nullptr;
        const int own = fcntl(folder, F_DUPFD_CLOEXEC, 0);
        if (own < 0) return nullptr;
        files = std::make_shared<FilesAhead>(own, std::move(names));
        if (own >= first_for_others()) return nullptr;
        waiting_.push_back(files);
    }
    more_.notify_one();
    return files;
}

void ReadAhead::work() {
    std::unique_lock lock(mutex_);
    auto is_asked = [this] { return over_ || !waiting_.empty(); };
    for (;;) {
        while (!opened_.empty() && opened_.front().expired()) opened_.pop_front();
        if (opened_.empty()) {
            more_.wait(lock, is_asked);
        } else if (!more_.wait_for(lock, std::chrono::milliseconds(LONG_AGO), is_asked)) {
            // The walk is at a file that takes long. Others may delete these meanwhile, and need their room.
            const auto old = std::exchange(opened_, {});
            lock.unlock();
            for (const auto& each : old) {
                if (const std::shared_ptr<FilesAhead> files = each.lock()) files->close_all();
            }
            lock.lock();
            continue;
        }
        if (over_) return;
        std::shared_ptr<FilesAhead> files = std::move(waiting_.front());
        waiting_.pop_front();
        opened_.push_back(files);
        lock.unlock();
        files->open_all();
        files.reset();
        lock.lock();
    }
}
