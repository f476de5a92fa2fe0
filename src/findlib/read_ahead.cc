// Opens each file for a moment and tells the system that its beginning will be needed.
#include "findlib/read_ahead.h"

#include <cstring>
#include <system_error>
#include <utility>

#include <fcntl.h>
#include <sys/uio.h>
#include <unistd.h>

static constexpr int THREADS = 2;
static constexpr size_t MOST_WAITING = 16; // each holds a descriptor
static constexpr off_t FIRST_BYTES =
    256 * 1024; // the system itself reads ahead in larger files; they may be left out, too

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
    for (const Files& files : waiting_) close(files.folder);
}

void ReadAhead::ask_for(int folder, std::string names) {
    {
        std::lock_guard lock(mutex_);
        if (threads_.empty() || waiting_.size() >= MOST_WAITING) return;
        const int own = fcntl(folder, F_DUPFD_CLOEXEC, 0);
        if (own < 0) return;
        waiting_.push_back({own, std::move(names)});
    }
    more_.notify_one();
}

// Whether the file's beginning is in memory. A system that can't say so is taken for a slow one.
static bool is_in_memory(int file) {
    fcntl(file, F_SETFL, O_NOATIME); // it may be one that is left out
    char byte;
    const iovec place = {&byte, 1};
    return preadv2(file, &place, 1, 0, RWF_NOWAIT) > 0;
}

static void read_ahead(int folder, const std::string& names) {
    bool first = true;
    for (const char* name = names.data(); name < names.data() + names.size(); name += strlen(name) + 1) {
        const int file = openat(folder, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
        if (file < 0) continue;                             // the walk will say so
        const bool all_known = first && is_in_memory(file); // neighbours are mostly used together
        if (!all_known) posix_fadvise(file, 0, FIRST_BYTES, POSIX_FADV_WILLNEED);
        close(file);
        if (all_known) return;
        first = false;
    }
}

void ReadAhead::work() {
    std::unique_lock lock(mutex_);
    for (;;) {
        more_.wait(lock, [this] { return over_ || !waiting_.empty(); });
        if (over_) return;
        const Files files = std::move(waiting_.front());
        waiting_.pop_front();
        lock.unlock();
        read_ahead(files.folder, files.names);
        close(files.folder);
        lock.lock();
    }
}
