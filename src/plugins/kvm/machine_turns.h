// Who may change a machine's images. A job holds all machines that it saves or restores until its end, so that no two jobs
// meet in one. It changes a machine only from that one's turn on, which may come hours later: until then, and afterwards,
// the watch sees to a machine that has to stop (machine_watch.h).
#pragma once

#include <atomic>
#include <string>

// For a job. With `stopped` it waits for another job's end, until that is set and wake_waiting_jobs() called; hold many
// machines in the order of their names. False: another job holds it.
bool hold_machine(const std::string& name, const std::atomic<bool>* stopped);
bool begin_turn(const std::string& name, const std::atomic<bool>& stopped); // false: stopped
void let_go_machine(const std::string& name);                               // ends its turn, too
void wake_waiting_jobs();

// For the watch. It is told when a turn that it didn't get has ended.
bool try_turn(const std::string& name);
void end_turn(const std::string& name);
