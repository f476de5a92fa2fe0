// Threads beside the walk that ask the system for the data of the next files, so that a disk has many to fetch at once.
// By itself the system reads ahead within a file only, and a backup of small ones would wait for each.
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "lib/core/memory.h"

class ReadAhead : public SMARTALLOC {
public:
    ReadAhead();  // when the system has no thread left, nothing is read ahead
    ~ReadAhead(); // forgets what still waits

    // `names`, each with a NUL, are plain files in the open folder. Leaves them out when too many wait; returns at once.
    void ask_for(int folder, std::string names);

private:
    struct Files {
        int folder; // a descriptor of its own
        std::string names;
    };
    void work();

    std::mutex mutex_; // guards what follows
    std::condition_variable more_;
    std::deque<Files> waiting_;
    bool over_ = false;

    std::vector<std::thread> threads_;
};
