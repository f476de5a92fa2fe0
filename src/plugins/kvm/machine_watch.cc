// Hears from libvirt of every definition that is stored, and of every machine that stops; only the room has to be asked for.
#include "plugins/kvm/machine_watch.h"

#include <libvirt/virterror.h>

#include <algorithm>
#include <csignal>
#include <map>
#include <mutex>
#include <set>
#include <system_error>
#include <thread>
#include <utility>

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

    void look_soon(const std::string& machine) {
        std::lock_guard lock(mutex_);
        if (std::this_thread::get_id() == thread_.get_id()) return; // it has just looked
        changed_.insert(machine);
        wake();
    }

private:
    static constexpr int TICK = 1000; // milliseconds

    // What a look has found. It has done what it could, and there is nothing more to do until that changes.
    struct Running {
        std::vector<Chain> disks;
        std::vector<bool> room; // as room_now() has told; empty: to be looked at again

        std::vector<bool> room_now() const {
            std::vector<bool> room;
            for (const Chain& images : disks) room.insert(room.end(), {has_room(images), has_room_to_merge(images)});
            return room;
        }
        bool has_room_for_all() const {
            return !room.empty() && std::find(room.begin(), room.end(), false) == room.end();
        }
        bool operator==(const Running&) const = default;
    };

    void wake() {
        if (timer_ >= 0) virEventUpdateTimeout(timer_, 0);
    }

    void note(virDomain* domain) {
        std::lock_guard lock(mutex_);
        changed_.insert(virDomainGetName(domain));
    }
    static int note_life(virConnect*, virDomain* domain, int, int, void* watch) {
        static_cast<Watch*>(watch)->note(domain);
        return 0;
    }
    static void note_merge(virConnect*, virDomain* domain, const char*, int, int, void* watch) { // maybe by hand
        static_cast<Watch*>(watch)->note(domain);
    }
    // A machine that can't start: of a disk that was attached to its definition libvirt tells nothing before.
    static void note_error(virConnect*, virDomain* domain, void* watch) { static_cast<Watch*>(watch)->note(domain); }

    // Definitions may have been stored while nobody watched.
    bool connect() {
        connection_.reset(virConnectOpen("qemu:///system"));
        if (!connection_) return false;
        if (virConnectDomainEventRegisterAny(connection_.get(), nullptr, VIR_DOMAIN_EVENT_ID_LIFECYCLE,
                                             VIR_DOMAIN_EVENT_CALLBACK(note_life), this, nullptr) < 0 ||
            virConnectDomainEventRegisterAny(connection_.get(), nullptr, VIR_DOMAIN_EVENT_ID_BLOCK_JOB_2,
                                             VIR_DOMAIN_EVENT_CALLBACK(note_merge), this, nullptr) < 0 ||
            virConnectDomainEventRegisterAny(connection_.get(), nullptr, VIR_DOMAIN_EVENT_ID_CONTROL_ERROR, note_error,
                                             this, nullptr) < 0) {
            connection_.reset();
            return false;
        }
        std::lock_guard lock(mutex_);
        const std::vector<std::string> machines = SavedImages::machines();
        changed_.insert(machines.begin(), machines.end());
        known_.clear();
        return true;
    }

    void run() {
        // The loop has to run as long as any connection of this process is used.
        virEventRegisterDefaultImpl();
        auto go_on = [](int timer, void*) { virEventUpdateTimeout(timer, TICK); };
        {
            std::lock_guard lock(mutex_);
            timer_ = virEventAddTimeout(TICK, go_on, nullptr, nullptr);
        }
        while (!is_ended()) {
            if ((connection_ && virConnectIsAlive(connection_.get()) == 1) || connect()) look_at_changed();
            virEventRunDefaultImpl();
        }
        connection_.reset();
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
        for (const auto& [name, machine] : running_) {
            if (machine.room_now() != machine.room) machines.insert(name);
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
        const Turn turn(Turn::CHANGE, name, DONT_WAIT);
        SavedImages saved(name);
        if (!turn || !saved.load()) return; // a job sees to it itself, or nobody has put it on an overlay
        Machine machine(connection_.get(), name, commands_, DONT_WAIT);
        const bool is_there = machine.find();
        if (!is_there && virGetLastErrorCode() == VIR_ERR_NO_DOMAIN && !is_held(name)) merge_left(machine, saved);
        if (is_there && !is_held(name) && known_.insert(name).second) machine.end_left_merges(saved);
        if (is_there && !machine.mend(saved)) {
            PLUGIN_LOG(PL_ERROR, "the definition of %s may name old images: %s", name.c_str(), machine.error().c_str());
        }
        if (is_there && machine.is_active()) {
            see_to_room(machine, saved);
        } else {
            running_.erase(name);
        }
    }

    // A daemon has died with its job, and then the machine was shut off. Its description lies with somebody who knows
    // nothing of overlays.
    void merge_left(Machine& machine, SavedImages& saved) {
        if (has_left_with_memory(machine.name())) saved.pending.clear(); // it needs them
        for (const std::string& overlay : std::vector(saved.pending)) {
            Image below;
            if (read_backing(overlay_at(overlay), below) && saved.newest_of(below).path == overlay)
                machine.merge_left(overlay, saved);
        }
        saved.save();
    }

    void see_to_room(Machine& machine, SavedImages& saved) {
        const char* name = machine.name().c_str();
        DomainXml description;
        if (!machine.describe(description)) return;
        std::vector<Disk> disks = description.disks();
        std::erase_if(disks, [](const Disk& disk) { return !disk.has_image(); });
        Running now;
        for (const Disk& disk : disks) read_chain({disk.source, disk.format}, now.disks.emplace_back());
        now.room = now.room_now();
        Running& known = running_[machine.name()];
        const Running before = std::exchange(known, now);
        const bool has_room = now.has_room_for_all();
        for (const Disk& disk : disks) {
            if (has_room || now == before || !is_overlay(disk.source)) continue;
            const bool is_back = machine.merge(disk.target, nullptr, saved);
            if (machine.has_to_wait()) {
                known.room.clear();
                continue;
            }
            PLUGIN_LOG(
                PL_WARNING, "there is hardly room left for what %s writes: disk %s %s%s", name, disk.target.c_str(),
                is_back ? "goes back to its image" : "stays on its overlay: ", is_back ? "" : machine.error().c_str());
        }
        if (!has_room || !machine.has_stopped_for_room()) return;
        // Not at once: where something else limits its room it would stop again, as often as it can.
        if (before.has_room_for_all() || !machine.go_on()) {
            known.room.clear();
        } else {
            PLUGIN_LOG(PL_WARNING, "%s had stopped for the lack of room. There is some now, and it goes on", name);
        }
    }

    std::mutex mutex_; // guards these
    std::set<std::string> changed_;
    bool is_ended_ = false;
    int timer_ = -1;

    std::map<std::string, Running> running_; // machines, for the thread alone, like what follows
    std::set<std::string> known_;            // whose left merges have ended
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
