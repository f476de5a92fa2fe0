// Keeps the lists of machines that jobs hold, of those that somebody is changing, and of file systems where images are merged.
#include "plugins/kvm/machine_turns.h"

#include <sys/stat.h>

#include <condition_variable>
#include <mutex>

#include "plugins/kvm/machine_watch.h"

static std::mutex mutex; // guards these
static std::condition_variable change;
static std::set<std::string> held, changing, merging;

static bool take(std::set<std::string>& list, const std::string& name, const std::atomic<bool>& stopped) {
    std::unique_lock lock(mutex);
    change.wait(lock, [&] { return !list.contains(name) || stopped; });
    return list.insert(name).second;
}

static void give_back(std::set<std::string>& list, const std::string& name) {
    std::lock_guard lock(mutex);
    list.erase(name);
    change.notify_all();
}

bool hold_machine(const std::string& name, const std::atomic<bool>& stopped) {
    return take(held, name, stopped);
}

void let_go_machine(const std::string& name) {
    give_back(held, name);
    look_at_machine(name);
}

bool is_held(const std::string& name) {
    std::lock_guard lock(mutex);
    return held.contains(name);
}

void wake_waiting_jobs() {
    std::lock_guard lock(mutex);
    change.notify_all();
}

static std::string file_system_of(const std::string& image) {
    struct stat now = {};
    stat(image.c_str(), &now);
    return std::to_string(now.st_dev);
}

Turn::Turn(const std::string& machine, const std::atomic<bool>& stopped)
    : list_(changing), name_(machine), is_mine_(take(list_, name_, stopped)) {}

Turn::Turn(const Merge& merge, const std::atomic<bool>& stopped)
    : list_(merging), name_(file_system_of(merge.image)), is_mine_(take(list_, name_, stopped)) {}

Turn::~Turn() {
    if (!is_mine_) return;
    give_back(list_, name_);
    if (&list_ == &changing) look_at_machine(name_);
}
