// Threads beside the walk that open the next files and ask the system for their data, so that a disk has many to fetch at
// once. By itself the system reads ahead within a file only, and a backup of small ones would wait for each.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "lib/core/memory.h"
#include "lib/core/types.h"

// The next plain files of one folder. The walk and a thread may both come to one of them; whoever is first opens it.
class FilesAhead {
public:
    static constexpr size_t MOST = 25;

    // `folder`: a descriptor, from now on this object's. `names`, each with a NUL: no more than MOST.
    FilesAhead(int folder, std::string names);
    ~FilesAhead(); // closes what nobody has taken

    // For the walk, whose names come in the same order: the file's descriptor, now the caller's. -1: it isn't one of these,
    // isn't open yet, or was opened so long ago that its name may have another file by now.
    int take(const char* name);
    bool is_over() const { return position_ == names_.size(); } // all have been asked for

    // For the threads.
    void open_all();
    void close_all(); // those that the walk hasn't taken by now; it opens them itself

private:
    enum : int { NOT_OPEN = -1, TAKEN = -2 };

    const int folder_;
    const std::string names_;
    std::array<std::atomic<int>, MOST> files_; // in the order of the names: a descriptor or one of the above
    std::atomic<int64> since_{0};              // milliseconds; when the thread began
    size_t position_ = 0;                      // of the walk: in the names, and the number of that one
    size_t number_ = 0;
};

class ReadAhead : public SMARTALLOC {
public:
    ReadAhead();  // when the system has no thread left, nothing is read ahead
    ~ReadAhead(); // forgets what still waits

    // `names` as above, of plain files in the open folder. Returns at once; null when too many wait.
    std::shared_ptr<FilesAhead> ask_for(int folder, std::string names);

private:
    void work();

    std::mutex mutex_; // guards what follows
    std::condition_variable more_;
    std::deque<std::shared_ptr<FilesAhead>> waiting_;
    std::deque<std::weak_ptr<FilesAhead>> opened_;
    bool over_ = false;

    std::vector<std::thread> threads_;
};
