// Writes the data of a large file on a thread of its own, while the job's thread receives and decodes what follows.
// It belongs to a job's thread, which lends it to one handle after the other (bwrite_behind in bfile.h).
#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "lib/core/types.h"

class WriteBehind {
public:
    WriteBehind() = default;
    ~WriteBehind();
    WriteBehind(const WriteBehind&) = delete;
    WriteBehind& operator=(const WriteBehind&) = delete;

    // What is written from now on goes into this file, from its start. The one before must be finished. False: the system
    // has no thread left.
    bool begin(int file);
    // Takes all of the data. False with errno: data taken earlier couldn't be written.
    bool write(const char* data, size_t length);
    void seek(int64 position);
    // Waits until the file has all that was taken, or what failed. False with errno of the first failure.
    bool finish();

private:
    struct Portion {
        std::unique_ptr<char[]> data;
        size_t length;
        int64 position; // in the file
    };
    void work();
    int store(const Portion& portion) const; // an error number, or 0
    void hand_over();

    // Of the job's thread
    Portion filling_ = {}; // without data: none
    int64 position_ = 0;   // of what is written next
    std::thread thread_;

    std::mutex mutex_; // the lowest: nothing else is locked under it. It guards what follows.
    std::condition_variable more_;
    std::condition_variable done_;
    std::deque<Portion> waiting_;
    std::vector<std::unique_ptr<char[]>> free_;
    int file_ = -1;
    int error_ = 0; // of the first write that failed: what comes behind it in this file is dropped
    bool is_busy_ = false;
    bool over_ = false;
};
