// Who may change a machine's images. A job holds all machines that it saves or restores until its end, so that no two jobs meet
// in one. It changes a machine only in its turn: while images are read, and between jobs, the watch sees to it
// (machine_watch.h). Whoever merges images also needs the turn of their file system.
#pragma once

#include <atomic>
#include <set>
#include <string>

// All of them wait until `stopped` is set and wake_waiting_jobs() called; hold many machines in the order of their names. False, or
// a turn that is none: another job holds the machine, or somebody is at work there.
inline const std::atomic<bool> DONT_WAIT = true, WAIT = false;
bool hold_machine(const std::string& name, const std::atomic<bool>& stopped);
void let_go_machine(const std::string& name);
bool is_held(const std::string& name);
void wake_waiting_jobs();

class Turn {
public:
    struct Merge {
        const std::string& image; // that takes what is merged
    };
    Turn(const std::string& machine, const std::atomic<bool>& stopped);
    Turn(const Merge& merge, const std::atomic<bool>& stopped);
    ~Turn(); // the watch then looks at the machine
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;
    explicit operator bool() const { return is_mine_; }

private:
    std::set<std::string>& list_;
    const std::string name_;
    const bool is_mine_;
};
