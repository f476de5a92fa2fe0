// Keeps the lists of machines that jobs hold, and of those that the watch is changing.
#include "plugins/kvm/machine_turns.h"

#include <condition_variable>
#include <map>
#include <mutex>
#include <set>

#include "plugins/kvm/machine_watch.h"

static std::mutex mutex; // guards these
static std::condition_variable change;
static std::map<std::string, bool> held; // true: its turn has begun
static std::set<std::string> watched;

bool hold_machine(const std::string& name, const std::atomic<bool>* stopped) {
    std::unique_lock lock(mutex);
    if (stopped) change.wait(lock, [&] { return !held.contains(name) || *stopped; });
    return !(stopped && *stopped) && held.emplace(name, false).second;
}

bool begin_turn(const std::string& name, const std::atomic<bool>& stopped) {
    std::unique_lock lock(mutex);
    change.wait(lock, [&] { return !watched.contains(name) || stopped; });
    return !stopped && (held[name] = true);
}

void let_go_machine(const std::string& name) {
    {
        std::lock_guard lock(mutex);
        held.erase(name);
        change.notify_all();
    }
    look_at_machine(name); // it may have stopped since the job's last look
}

void wake_waiting_jobs() {
    std::lock_guard lock(mutex);
    change.notify_all();
}

bool try_turn(const std::string& name) {
    std::lock_guard lock(mutex);
    const auto job = held.find(name);
    return (job == held.end() || !job->second) && watched.insert(name).second;
}

void end_turn(const std::string& name) {
    std::lock_guard lock(mutex);
    watched.erase(name);
    change.notify_all();
}
