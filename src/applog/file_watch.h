// Tells, without touching a file, whether it may have changed since it was last read: the kernel notes what happens to
// it and to its folder. For settings that must count at once; a user may have 128 such watches.
#pragma once

#include <atomic>
#include <string>

class FileWatch {
public:
    // True when nothing has happened to the file since start_reading. False also when it can't be watched. Any thread.
    bool quiet() const;

    // Call it before the file is read, one thread at a time. `folder` is the one that the file lies in, or will lie in.
    void start_reading(const std::string& folder, const std::string& path);

    // Lets go of a queue that belongs to the parent process.
    void forget() { queue_ = -1; }

private:
    std::atomic<int> queue_{-1}; // -1: no watch
};
