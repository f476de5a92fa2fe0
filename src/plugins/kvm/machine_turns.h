// Who may change a machine's images. A job holds all machines that it saves or restores until its end, so that no two jobs meet
// in one. It changes a machine only in its turn: while images are read, and between jobs, the watch sees to it
// (machine_watch.h). Whoever merges images also needs the turn of their file system.
#pragma once

#include <atomic>
#include <string>
#include <utility>

inline const std::atomic<bool> DONT_WAIT = true, WAIT = false;

class Turn {
public:
    enum What { JOB, CHANGE, MERGE };

    // `of`: the machine, or the image that takes what is merged. Waits until `stopped` is set and wake_waiting_jobs() called, and is
    // no turn then. Take those of many machines in the order of their names.
    Turn(What what, const std::string& of, const std::atomic<bool>& stopped);
    ~Turn(); // the watch then looks at the machine
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;
    explicit operator bool() const { return is_mine_; }

private:
    const std::pair<What, std::string> turn_;
    bool is_mine_;
};

bool is_held(const std::string& machine); // by a job
void wake_waiting_jobs();
