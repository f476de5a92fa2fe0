// Who may change a machine's images. A job holds all machines that it saves or restores until its end, so that no two jobs meet
// in one. It changes a machine only in its turn: while images are read, and between jobs, the watch sees to it
// (machine_watch.h).
#pragma once

#include <atomic>
#include <string>

// Both wait until `stopped` is set and wake_waiting_jobs() called; hold many machines in the order of their names. False, or a
// turn that is none: another job holds the machine, or somebody changes it.
inline const std::atomic<bool> DONT_WAIT = true, WAIT = false;
bool hold_machine(const std::string& name, const std::atomic<bool>& stopped);
void let_go_machine(const std::string& name);
bool is_held(const std::string& name);
void wake_waiting_jobs();

class Turn {
public:
    Turn(const std::string& machine, const std::atomic<bool>& stopped);
    ~Turn(); // the watch then looks at the machine
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;
    explicit operator bool() const { return is_mine_; }

private:
    const std::string machine_;
    const bool is_mine_;
};
