// The restore of a machine. Its files come back under the restore's folder or, in mode 'R', to where they were; at the end
// of the last restore of a chain the machine is defined.
//
// A restore over a machine replaces the images that it brings, and ends all that stood on them. All other disks keep theirs, and so
// does what others use. Where another machine has got a disk of this one by now, it only comes back as a new one. Until all is there
// nobody can use one of them: a machine whose restore broke off doesn't start.
//
//     R   over the machine itself, which must be shut off; with a folder, the same as B
//     N   as a new machine of another name, on the restored images
//     B   the files for a host that doesn't have the machine: it is defined as it was
//     F   the files alone
//
// Options: "virtual:$DRIVER$MODE$NUMBER$LEVEL$LAST$NAME[$NEWNAME]", LEVEL 'F' or 'I', LAST 'Y' for the last restore.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "plugins/kvm/job.h"
#include "plugins/kvm/machine.h"
#include "plugins/kvm/machine_turns.h"
#include "plugins/kvm/settings_json.h"

class MachineRestore {
public:
    explicit MachineRestore(virtualize_fd_context_t* job) : job_(job) {}
    ~MachineRestore();
    MachineRestore(const MachineRestore&) = delete;
    MachineRestore& operator=(const MachineRestore&) = delete;

    bRC read_options(const char* text);

    bRC createFile(restore_pkt* rp);
    bRC pluginIoOpen(io_pkt* io);
    bRC pluginIoWrite(io_pkt* io);
    bRC pluginIoClose(io_pkt* io);
    void set_whole(bool is_whole) { is_whole_ = is_whole; } // the current file has all its data
    bRC endRestoreFile();

    bool EndRestoreOpt(); // false after a message
    void stop() { commands_.stop(); }

private:
    // One restored image. It stays open and locked until all are there.
    struct SRestore {
        std::string strSourceFile;  // where it was
        std::string strRestoreFile; // where it is to be
        std::string strWrittenFile; // where it lies until all are there
        int fd;
        bool is_compared;            // others use it, so it must be there already as it was saved
        std::string strContent = ""; // of the saved one, once that is known
    };

    bool fail(const std::string& message);
    bRC fail_io(io_pkt* io, const std::string& what);
    bool hold_machine();
    bool check_machine();
    bool check_former_disks();
    bool connect();
    std::string real_name(const std::string& image) const;
    std::string what_is_there();
    std::string user_of(const std::string& path);
    bool drop_saved_memory();
    bool open_image(const std::string& path);
    bool open_text(const std::string& path);
    bool write(const char* data, size_t size, int64_t position);
    bool read_domain_info();
    void close_images();

    bool put_together();
    const SRestore* find_restored(const std::string& source) const;
    bool check_lower_images();
    bool edit_description(DomainXml& description);
    bool check_disks(DomainXml& description);
    void remove_overlays_on(const std::string& image);
    bool is_left_behind(const SRestore& image) const;
    bool relink_images();
    bool keep_contents();
    bool give_names(SavedImages& saved);
    std::vector<std::string> end_overlays(const SavedImages& saved);
    bool define(const DomainXml& description);
    bool define_machine(SavedImages& saved);
    bool define_over(virDomain* old, const DomainXml* restored, const SavedImages& saved);
    void put_on_newest(DomainXml& description, const DomainXml& present, const SavedImages& saved);
    void tell_of_left(const std::vector<Chain>& before, const DomainXml& now);

    virtualize_fd_context_t* const job_;
    Commands commands_;
    Connection connection_;
    bool need_end_restore_ = true;
    bool has_told_ = false; // what to do when it breaks off: later nobody may hear it

    char mode_ = 'F';
    bool is_over_ = false;            // files go to where the machine's own ones are
    std::optional<Turn> hold_, turn_; // of the machine
    bool last_restore_ = false;
    std::string driver_type_, old_name_, new_name_;

    std::string location_;           // without a final '/'; empty: to where the files were
    std::string name_;               // of the machine that the current file belongs to
    std::string source_file_, path_; // the current file, where it was and where it goes
    bool is_image_ = false, is_opened_ = false, is_whole_ = false;
    int fd_ = -1;
    int64_t position_ = 0;

    std::vector<SRestore> vtRestore_;
    std::string description_, domain_info_; // paths of what this job has restored of the machine
    std::vector<SDomainInfo> images_;       // from the last domain info
    std::set<std::string> others_;          // machines that are left out
};
