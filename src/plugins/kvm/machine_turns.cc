// Keeps the lists of machines that jobs hold, and of those that somebody is changing.
#include "plugins/kvm/machine_turns.h"

#include <condition_variable>
#include <mutex>
#include <set>

#include "plugins/kvm/machine_watch.h"

static std::mutex mutex; // guards these
static std::condition_variable change;
static std::set<std::string> held, changing;

static bool take(std::set<std::string>& list, const std::string& name, const std::atomic<bool>& stopped) {
    std::unique_lock lock(mutex);
    change.wait(lock, [&] { return !list.contains(name) || stopped; });
    return list.insert(name).second;
}

static void give_back(std::set<std::string>& list, const std::string& name) {
    {
        std::lock_guard lock(mutex);
        list.erase(name);
        change.notify_all();
    }
    look_at_machine(name);
}

bool hold_machine(const std::string& name, const std::atomic<bool>& stopped) {
    return take(held, name, stopped);
}

void let_go_machine(const std::string& name) {
    give_back(held, name);
}

bool is_held(const std::string& name) {
    std::lock_guard lock(mutex);
    return held.contains(name);
}

void wake_waiting_jobs() {
    std::lock_guard lock(mutex);
    change.notify_all();
}

Turn::Turn(const std::string& machine, const std::atomic<bool>& stopped)
    : machine_(machine), is_mine_(take(changing, machine, stopped)) {}

Turn::~Turn() {
    if (is_mine_) give_back(changing, machine_);
}
