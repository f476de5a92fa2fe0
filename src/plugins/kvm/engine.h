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
//
// What stays behind when a job is over:
//
// - the overlays that the machine writes to, beside its images, and a list of them (saved_images.h);
// - the images below them, which no machine may write to: it can't start on old data (saved_images.h, guard());
// - a watch that sets old definitions right, and sees to it that no machine stops for the room that overlays take
//   (machine_watch.h).
#pragma once

#include <memory>
#include <set>
#include <string>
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
    struct SavedMachine {
        explicit SavedMachine(const std::string& name) : name(name), saved(name) {}
        std::string name;
        SavedImages saved;
        std::vector<Machine::Overlay> frozen;
        ImageStates images; // as they have to stay until they are saved
    };

    bool fail(const std::string& message); // what is being saved now; the other machines still are
    bool is_full() const { return job_->job_level != 'I' && job_->job_level != 'D'; }
    bool connect();
    void lock_machines();
    void let_go(const std::string& name);

    bool prepare(SavedMachine& record);
    void remove_overlays(Machine& machine, SavedMachine& record, bool all);
    bool read_disks(Machine& machine, DomainXml& description, std::vector<Disk>& disks);
    bool list_images(const std::vector<Disk>& disks, std::vector<Chain>& chains);
    bool freeze(Machine& machine, SavedMachine& record, const std::vector<Disk>& disks,
                const std::vector<Chain>& chains);
    void list_files(SavedMachine& record, const std::vector<Disk>& disks, const std::vector<Chain>& chains,
                    const std::string& description);
    static bool has_changed(const SavedMachine& record);
    void tell_what_changed(const SavedMachine& record);
    void tell_warnings();
    std::string why_not_stay(const SavedMachine& record);
    void go_back(SavedMachine& record, bool all);
    void release_machine();

    virtualize_fd_context_t* const job_;
    Commands commands_;
    Connection connection_;
    std::vector<std::string> vtBackupVM_; // still to come
    std::vector<std::string> warnings_;   // still to be told
    std::set<std::string> told_;
    std::set<std::string> locked_; // machines that this job holds (machine_turns.h)

    std::vector<std::unique_ptr<SavedMachine>> machines_; // that may be on overlays; the last one is the current one

    // The current machine
    std::vector<File> vtBackupFile_;
    size_t nFileIndex_ = 0; // of the next file
    std::string item_name_;

    // The current file
    int fd_ = -1;
    size_t position_ = 0;
};
