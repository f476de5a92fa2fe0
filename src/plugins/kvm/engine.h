// The backup of machines: one after the other, each as the images of its disks, a list of what stands on what, and its
// description.
//
//     /@VIRTUAL/QEMU/web01/$/var/lib/libvirt/images/web01.qcow2
//     /@VIRTUAL/QEMU/web01/$/tmp/web01_domaininfo_57.conf          settings_json.h
//     /@VIRTUAL/QEMU/web01/$/tmp/web01.xml
//
// The last two never lie in a file here. All levels save the disks as they were in one moment (machine.h):
//
// - a Full first merges what lies above and below each disk's image, saves the images, and lets the machine go back to
//   them;
// - an Incremental or Differential leaves the machine on its overlays and saves what the job that it follows hasn't
//   (saved_images.h). When it fails, the machine goes back: nothing later builds on it. It also does where overlays
//   could stop it or lose its data (why_not_stay()); then the next Incremental saves its images whole.
//
// Images that can't be merged without harm (machine.h) are saved as they lie, each of them.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "plugins/kvm/job.h"
#include "plugins/kvm/machine.h"
#include "plugins/kvm/saved_images.h"
#include "plugins/kvm/settings_json.h"

class VirtualizeMain {
public:
    explicit VirtualizeMain(virtualize_fd_context_t* job) : job_(job) {}
    ~VirtualizeMain();
    VirtualizeMain(const VirtualizeMain&) = delete;
    VirtualizeMain& operator=(const VirtualizeMain&) = delete;

    void getBackupVM(); // takes the machines of the job's command

    bRC startBackupFile(save_pkt* sp);
    bRC endBackupFile();
    bRC pluginIoOpen(io_pkt* io);
    bRC pluginIoRead(io_pkt* io);
    bRC pluginIoClose(io_pkt* io);

    void end_backup(); // the storage daemon has had its last word
    void stop();       // from any thread

private:
    struct File {
        std::string path;
        std::string text; // of one that lies in no file
    };
    struct Frozen {
        std::string target, overlay;
        Image image;    // below it
        long long size; // of the disk
    };
    struct SavedMachine {
        explicit SavedMachine(const std::string& name) : name(name), saved(name) {}
        std::string name;
        SavedImages saved;
        std::vector<Frozen> frozen;
        ImageStates images;                // as they have to stay until they are saved
        std::atomic<bool> is_lost = false; // they don't: the rest of them need not be read
    };

    using Warnings = std::vector<std::string>;

    bool fail(const std::string& message); // what is being saved now; the other machines still are
    bool is_full() const { return job_->job_level != 'I' && job_->job_level != 'D'; }
    bool connect();
    void lock_machines();
    void let_go(const std::string& name);

    bool prepare(SavedMachine& record);
    void remove_overlays(Machine& machine, SavedMachine& record, bool all, Warnings& warnings);
    bool read_disks(Machine& machine, DomainXml& description, std::vector<Disk>& disks);
    bool list_images(const std::vector<Disk>& disks, std::vector<Chain>& chains);
    bool freeze(Machine& machine, SavedMachine& record, const std::vector<Disk>& disks,
                const std::vector<Chain>& chains);
    void list_files(SavedMachine& record, const std::vector<Disk>& disks, const std::vector<Chain>& chains,
                    const std::string& description);
    void check_images(SavedMachine& record);
    void warn(const Warnings& warnings);
    std::string why_not_stay(const SavedMachine& record);
    void go_back(SavedMachine& record, bool all, Warnings& warnings);
    void release_machine();
    void watch_room();
    void end_watch();

    virtualize_fd_context_t* const job_;
    Commands commands_;
    Connection connection_;
    std::vector<std::string> vtBackupVM_; // still to come
    std::set<std::string> told_;          // warnings
    std::set<std::string> locked_;        // machines that this job holds (machine_turns.h)

    // A folder may fill up with what a machine writes while its images are saved. A thread sees to it that the machine
    // goes back to them before it has to stop.
    std::mutex mutex_;                                    // guards these, and their overlays
    std::vector<std::unique_ptr<SavedMachine>> machines_; // that may be on overlays; the last one is the current one
    Warnings warnings_;                                   // of that thread
    bool is_watching_ = false;
    std::condition_variable watch_end_;
    std::thread watch_;

    // The current machine
    std::vector<File> vtBackupFile_;
    size_t nFileIndex_ = 0; // of the next file
    std::string item_name_;

    // The current file
    int fd_ = -1;
    size_t position_ = 0;
};
