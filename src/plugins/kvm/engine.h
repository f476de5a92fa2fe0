// The backup of machines, and all that it leaves on their host.
//
// A job saves one machine after the other, each as the images of its disks, a list of what stands on what, and its description.
// The last two never lie in a file here.
//
//     /@VIRTUAL/QEMU/web01/$/var/lib/libvirt/images/web01.qcow2
//     /@VIRTUAL/QEMU/web01/$/tmp/web01_domaininfo_57.conf          settings_json.h
//     /@VIRTUAL/QEMU/web01/$/tmp/web01.xml
//
// The images are saved as they were in one moment: meanwhile the machine writes to overlays, which lie beside them.
//
//     web01.qcow2                                      the disk's own image
//     web01.qcow2.dozuze_backup_snapshot_web01_57      on top of it, since job 57
//     web01.qcow2.dozuze_backup_snapshot_web01_58      on top of that one
//
// - A Full or Differential first merges what lies above and below each disk's image, saves the images, and lets the machine go
//   back to them.
// - An Incremental leaves the machine on its overlays and saves what the job that it follows hasn't (saved_images.h). When it
//   fails the machine goes back: nothing later builds on it. It also does where overlays could stop it or lose its data
//   (why_not_stay()); then the next Incremental saves its images whole.
// - Images that can't be merged without harm (Machine::needs_its_images()) are saved as they lie, each of them.
//
// Which image is the newest. An image that can't be written is continued by the overlay on top of it; of those that can, the one
// written last is the newest. Nothing else remembers that, so it holds for whoever finds the images: another daemon, another
// host, an administrator.
//
// - Whoever puts a machine on an overlay takes the right to write from the image below. So an old definition can't start the
//   machine on old data, also where no daemon runs. One that does names the newest images again at once (Machine::mend()).
// - An image into which an overlay is being merged gets its right when all of it is there. When the daemon dies in a merge, the
//   overlay still is the newest, and the next daemon ends what is left of the merge.
// - What a machine runs on is the newest, whatever its rights were: one that libvirt runs as root is kept out by none. It gets its
//   right, and overlays on top of it lose theirs. A machine that is just being started only tries its images, and counts as off.
// - Another machine may have got the image, as its UUID tells. It has the newest data, too, but where the image has changed since it
//   was guarded: that may be a new disk, or a copy of the old one. Then it doesn't start until somebody decides.
// - A machine with snapshots may go back to the images below its overlays at any moment. These keep their right, and it stays on
//   overlays for no longer than it is saved.
//
// Room. Overlays may fill their folder, and machines then stop. The watch (machine_watch.h) lets them go back before that.
//
// - One merge at a time for each file system, for jobs and the watch. A cancelled job doesn't wait for others.
// - It begins with a quarter more room than it takes, and the watch begins it while there is half as much again. It is broken off
//   before the rest no longer fits.
//
// A restore over a machine (restore.h).
//
// - What it overwrites ends all that stood on it; what the last job of a chain doesn't name is no part of the disk.
// - Until all is there its images have other names: when it breaks off the machine doesn't start.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "plugins/kvm/job.h"
#include "plugins/kvm/machine.h"
#include "plugins/kvm/machine_turns.h"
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

    bool fail(const std::string& message);                  // what is being saved now; the other machines still are
    bool is_full() const { return job_->job_level != 'I'; } // a Differential is saved like one
    void lock_machines();

    bool prepare(SavedMachine& record);
    std::vector<std::string> remove_overlays(Machine& machine, SavedImages& saved, bool all);
    bool read_disks(Machine& machine, const SavedImages& saved, DomainXml& description, std::vector<Disk>& disks);
    bool freeze(Machine& machine, SavedMachine& record, const std::vector<Disk>& disks,
                const std::vector<Chain>& chains);
    void list_files(SavedMachine& record, const std::vector<Disk>& disks, const std::vector<Chain>& chains,
                    const std::string& description);
    bool has_changed(const SavedMachine& record); // after a message
    void warn(const std::vector<std::string>& warnings);
    std::string why_not_stay(const SavedMachine& record);
    void go_back(SavedMachine& record, bool all);
    void release_machine();

    virtualize_fd_context_t* const job_;
    Commands commands_;
    Connection connection_;
    std::vector<std::string> vtBackupVM_; // still to come
    std::set<std::string> told_;
    std::map<std::string, Turn> locked_; // machines that this job holds

    std::vector<std::unique_ptr<SavedMachine>> machines_; // that may be on overlays; the last one is the current one

    // The current machine
    std::vector<File> vtBackupFile_;
    size_t nFileIndex_ = 0; // of the next file
    std::string item_name_;

    // The current file
    int fd_ = -1;
    size_t position_ = 0;
};
