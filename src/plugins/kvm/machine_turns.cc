// Keeps the list of all turns that are taken.
#include "plugins/kvm/machine_turns.h"

#include <sys/stat.h>

#include <condition_variable>
#include <mutex>
#include <set>

#include "plugins/kvm/machine_watch.h"

// Whoever inserts a pair of kind and name into the set holds that turn, and the others sleep until
// its destructor erases the pair.
static std::mutex mutex; // guards the list
static std::condition_variable change;
static std::set<std::pair<Turn::What, std::string>> taken;

static std::string file_system_of(const std::string& image) {
    struct stat now = {};
    stat(image.c_str(), &now);
    return std::to_string(now.st_dev);
}

Turn::Turn(What what, const std::string& of, const std::atomic<bool>& stopped)
    : turn_(what, what == MERGE ? file_system_of(of) : of) {
    std::unique_lock lock(mutex);
    // With `stopped` set this returns at once: a free turn is still taken, and only one that
    // somebody holds leaves is_mine_ false.
    change.wait(lock, [&] { return !taken.contains(turn_) || stopped; });
    is_mine_ = taken.insert(turn_).second;
}

Turn::~Turn() {
    if (!is_mine_) return;
    {
        std::lock_guard lock(mutex);
        taken.erase(turn_);
        change.notify_all();
    }
    // The name in a merge's turn is a device number, not a machine.
    if (turn_.first != MERGE) look_at_machine(turn_.second);
}

bool is_held(const std::string& machine) {
    std::lock_guard lock(mutex);
    return taken.contains({Turn::JOB, machine});
}

void wake_waiting_jobs() {
    // Without the lock, a waiter that has just read `stopped` as false could miss the call and
    // sleep on.
    std::lock_guard lock(mutex);
    change.notify_all();
}
