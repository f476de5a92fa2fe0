// Hears from libvirt of every definition that is stored, and of every machine that stops.
#include "plugins/kvm/machine_watch.h"

#include <libvirt/virterror.h>

#include <csignal>
#include <map>
#include <mutex>
#include <set>
#include <system_error>
#include <thread>

#include "plugins/common/daemon.h"
#include "plugins/kvm/machine.h"
#include "plugins/kvm/machine_turns.h"

namespace {

class Watch {
public:
    void start() {
        std::lock_guard lock(mutex_);
        if (thread_.joinable()) return;
        is_ended_ = false;
        // The daemon's signals are for other threads.
        sigset_t all, before;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, &before);
        try {
            thread_ = std::thread([this] { run(); });
        } catch (const std::system_error& error) { // the next backup tries it again
            PLUGIN_LOG(PL_ERROR, "nobody watches the definitions of machines: %s", error.what());
        }
        pthread_sigmask(SIG_SETMASK, &before, nullptr);
    }

    void end() {
        {
            std::lock_guard lock(mutex_);
            is_ended_ = true;
            commands_.stop();
            wake();
        }
        if (thread_.joinable()) thread_.join();
    }

    void pause(const std::string& machine) {
        std::lock_guard lock(mutex_);
        paused_.insert(machine);
    }

    void go_on(const std::string& machine) {
        std::lock_guard lock(mutex_);
        paused_.erase(paused_.find(machine));
        changed_.insert(machine);
        wake();
    }

    void look_soon(const std::string& machine) {
        std::lock_guard lock(mutex_);
        changed_.insert(machine);
        wake();
    }

private:
    static constexpr int RETRY = 10000;  // milliseconds, while libvirt is away
    static constexpr int STARTING = 200; // milliseconds until a start that fails may have ended
    static constexpr int MAX_LOOKS = 50; // at one that doesn't

    void wake() {
        if (timer_ >= 0) virEventUpdateTimeout(timer_, 0);
    }

    static int note(virConnect*, virDomain* domain, int, int, void* watch) {
        auto* self = static_cast<Watch*>(watch);
        std::lock_guard lock(self->mutex_);
        self->changed_.insert(virDomainGetName(domain));
        return 0;
    }

    // A start that fails tells nothing else.
    static void note_error(virConnect* connection, virDomain* domain, void* watch) {
        auto* self = static_cast<Watch*>(watch);
        {
            std::lock_guard lock(self->mutex_);
            self->failed_[virDomainGetName(domain)] = MAX_LOOKS;
        }
        note(connection, domain, 0, 0, watch);
    }

    // Definitions may have been stored while nobody watched.
    bool connect() {
        connection_.reset(virConnectOpen("qemu:///system"));
        if (!connection_) return false;
        if (virConnectDomainEventRegisterAny(connection_.get(), nullptr, VIR_DOMAIN_EVENT_ID_LIFECYCLE,
                                             VIR_DOMAIN_EVENT_CALLBACK(note), this, nullptr) < 0 ||
            virConnectDomainEventRegisterAny(connection_.get(), nullptr, VIR_DOMAIN_EVENT_ID_CONTROL_ERROR,
                                             VIR_DOMAIN_EVENT_CALLBACK(note_error), this, nullptr) < 0) {
            connection_.reset();
            return false;
        }
        std::lock_guard lock(mutex_);
        const std::vector<std::string> machines = SavedImages::machines();
        changed_.insert(machines.begin(), machines.end());
        unwatched_.insert(machines.begin(), machines.end());
        return true;
    }

    void run() {
        // The loop has to run as long as any connection of this process is used.
        virEventRegisterDefaultImpl();
        auto wait_no_more = [](int timer, void*) { virEventUpdateTimeout(timer, -1); };
        {
            std::lock_guard lock(mutex_);
            timer_ = virEventAddTimeout(-1, wait_no_more, nullptr, nullptr);
        }
        while (!is_ended()) {
            const bool is_there = (connection_ && virConnectIsAlive(connection_.get()) == 1) || connect();
            if (is_there) look_at_changed();
            if (!is_there) wait_for_libvirt();
            virEventRunDefaultImpl();
        }
        connection_.reset();
    }

    void wait_for_libvirt() {
        std::lock_guard lock(mutex_);
        if (!is_ended_) virEventUpdateTimeout(timer_, RETRY);
    }

    bool is_ended() {
        std::lock_guard lock(mutex_);
        return is_ended_;
    }

    void look_at_changed() {
        std::set<std::string> machines;
        {
            std::lock_guard lock(mutex_);
            machines.swap(changed_);
        }
        for (const std::string& machine : machines) {
            try {
                look_at(machine);
            } catch (const std::exception& error) { // would end the daemon with all its jobs
                PLUGIN_LOG(PL_ERROR, "the definition of %s can't be looked at: %s", machine.c_str(), error.what());
            }
        }
    }

    void look_at(const std::string& name) {
        SavedImages saved(name);
        if (!saved.load()) return; // nobody has put it on an overlay
        Machine machine(connection_.get(), name, commands_);
        const bool is_there = machine.find(), has_gone = !is_there && virGetLastErrorCode() == VIR_ERR_NO_DOMAIN;
        const bool is_left = has_gone && saved.is_transient && !saved.pending.empty();
        if ((is_left || (is_there && machine.has_stopped_for_room())) && try_turn(name)) { // a job sees to it itself
            const struct Turn {
                const std::string& name;
                ~Turn() { end_turn(name); }
            } turn{name};
            if (saved.load()) is_left ? merge_left(machine, saved) : go_back(machine, saved);
        }
        if (!is_there) return;
        std::unique_lock lock(mutex_);
        if (!machine.is_active() && paused_.contains(name)) return;
        bool is_mended = false;
        if (!machine.mend_definition(saved, is_mended)) {
            PLUGIN_LOG(PL_ERROR, "the definition of %s may name old images: %s", name.c_str(), machine.error().c_str());
            return;
        }
        if (is_mended) {
            PLUGIN_LOG(
                PL_WARNING,
                "%s was given a definition of before its last backup, which would have started it on old data. It "
                "names the present images again",
                name.c_str());
        }
        // An old definition may have made a start fail, of somebody just now or of the host before anybody watched.
        const auto failed = failed_.find(name);
        const bool has_failed = failed != failed_.end(), was_unwatched = unwatched_.erase(name) != 0;
        if (has_failed && machine.is_active() && --failed->second > 0) {
            changed_.insert(name);
            virEventUpdateTimeout(timer_, STARTING);
            return;
        }
        if (has_failed) failed_.erase(failed);
        // Word of the start may come behind that of the definition.
        if (machine.could_not_start()) held_back_.insert(name);
        if (machine.is_active()) held_back_.erase(name);
        const bool starts = (has_failed || was_unwatched) && held_back_.erase(name) != 0;
        lock.unlock();
        if (starts && machine.start_again(has_failed)) {
            PLUGIN_LOG(PL_WARNING, "%s had failed to start, and runs now", name.c_str());
        }
    }

    // A daemon has died with its job, and then the machine was shut off. Its description lies with somebody who knows
    // nothing of overlays.
    void merge_left(Machine& machine, SavedImages& saved) {
        if (has_left_with_memory(machine.name())) saved.pending.clear(); // it needs them
        for (const std::string& overlay : std::vector(saved.pending)) {
            Image below;
            if (read_backing(overlay_at(overlay), below) && saved.newest_of(below, saved.disks()).path == overlay &&
                machine.merge_without_machine(overlay, saved)) {
                std::erase(saved.pending, overlay);
            }
        }
        saved.save();
    }

    void go_back(Machine& machine, SavedImages& saved) {
        DomainXml description;
        if (!machine.describe(description)) return;
        for (const Disk& disk : description.disks()) {
            if (disk.is_written() && disk.type == "file") machine.merge(disk.target, nullptr, saved);
        }
        saved.save();
        if (machine.go_on()) {
            PLUGIN_LOG(PL_WARNING,
                       "the folder of %s was full, which had stopped it. It is back on its images and goes on",
                       machine.name().c_str());
        }
    }

    std::mutex mutex_; // guards these
    std::set<std::string> changed_;
    std::set<std::string> unwatched_; // whose definitions may have changed while nobody heard of it
    std::set<std::string> held_back_; // that couldn't start before their definitions were set right, and haven't since
    std::map<std::string, int> failed_; // machines with an error, and how often they are still looked at
    std::multiset<std::string> paused_;
    bool is_ended_ = false;
    int timer_ = -1;

    Commands commands_;
    std::thread thread_;
    Connection connection_;
};

Watch watch;

} // namespace

void watch_machines() {
    watch.start();
}

void end_watch_of_machines() {
    watch.end();
}

void look_at_machine(const std::string& name) {
    watch.look_soon(name);
}

WatchPause::WatchPause(const std::string& machine) : machine_(machine) {
    watch.pause(machine_);
}

WatchPause::~WatchPause() {
    watch.go_on(machine_);
}
