// Virtual disks brought back into the machine they came from or into a new one, which the first disk of a machine prepares.
// Before anything on the server is changed, all that can refuse the restore has been asked. A snapshot is taken, under which the
// disks are written; after the last one the machine goes back to it, and it is removed.
//
// Over a machine that is there, a disk is replaced when its own item comes, so the snapshot ends before each. Those that don't
// come stay as they are. A disk that the backup doesn't know, or whose file lies in a folder that isn't the machine's, is
// detached and named; its file stays. One that no snapshot holds stays attached. A new disk lies beside the one that it replaces.
//
// The server tracks no changes meanwhile: it wouldn't see all that is written, and the next Full would lack it. It does behind
// each restore, whether it did before or not: only so it is known what a restored machine has written.
//
// NAME_vmres.info (state_files.h) tells later restores what this one did:
//
//     UUID:FILE      the disk of the backups with that UUID is restored in FILE; Incrementals may go on top
//     UUID:-         it isn't: a Full came, but without this disk
//     *:NOTE         of the machine that was made: CWebSerWrapper::vm_note()
//     =OWN:UUID      the machine's disk OWN was made in the place of the backup's disk UUID
//     #FILE:ID       its change id when the restore had ended: an Incremental goes on top only while nothing has changed since.
//                    "*": the server has none, so the job can only warn
//     #FILE:!        something has, or may have: a restore is at work or died, or the server couldn't track the changes after it
//     +FILE:ID|FULL|JOB   it holds the backup JOB: the saved machine's disk as of that change id, and as of that of its Full
//     ~FILE:JOB      a restore of that backup into it broke off: only the same one, or a Full, may follow
#pragma once

#include <set>

#include "plugins/common/daemon.h"
#include "plugins/vsphere/session.h"

// What the builds of the plug-in say. Each text takes the machine's name first and what else is known second, as printf
// does. Null: nothing.
struct RestoreTexts {
    JobMessageType type;  // of failures
    const char* snapshot; // its name: the machine's name and the JobId
    const char *no_devices, *no_login, *no_sectors, *no_map,
        *no_configuration; // configuration: of the machine
    const char *missing, *missing_new, *running, *running_new, *exists;
    const char *no_folder, *no_registration, *no_removal_of_snapshots, *no_removal_of_snapshots_new;
    const char *no_removal_of_disks, *no_removal_of_disks_new, *no_path, *no_disks, *map_not_saved, *no_snapshot;
    const char *disk_unknown, *disk_unknown_again;
    const char *reading_map, *registering, *taking_snapshot, *no_references; // information
    const char* references; // takes machine, snapshot, and the server's references of both
    const char *reverting, *reverting_snapshot, *revert_failed;
    const char *reading_sectors, *uploading, *adding_disks, *saving_map, *reverted, *removing_snapshot,
        *removed_snapshot;
};

class MachineRestore {
public:
    // The builds also look for machines in ways of their own.
    using NewSession = std::unique_ptr<CWebSerWrapper>();
    MachineRestore(const RestoreTexts& texts, NewSession* new_session) : texts_(texts), new_session_(new_session) {}

    // --- The job's options ---
    int target = 0;          // 'S' the same machine, 'N' a new one
    int level = 0;           // of the backup: 'F', 'I', 'D'
    int jobid = 0;           // and its JobId
    std::string policy_path; // no final '/'
    std::string url, host_ip, user, password;
    std::string new_vm, new_datastore, new_host, new_datacenter, new_pool;

    // Makes `session` one with the machine `vm` of the backup, prepared when this is its first disk, and fills `item` for the
    // disk `uuid`. False: the job has been told why.
    bool start_disk(bpContext* context, CWebSerWrapper& session, const std::string& vm, const std::string& uuid,
                    BackupItem& item);
    // `is_whole`: all its data have been written. After the machine's last one, finish().
    void end_disk(bpContext* context, const BackupItem& item, bool is_whole);

    // Reverts to the snapshot and removes it, if it is still there: also for a machine some of whose disks didn't come.
    void finish(bpContext* context);

private:
    void tell(bpContext* context, JobMessageType type, const char* text, const std::string& name,
              const std::string& more = "");
    bool fail(bpContext* context, const char* text, const std::string& name, const std::string& more = "");
    bool login(bpContext* context, CWebSerWrapper& session);
    bool read_state(bpContext* context);
    bool make_machine(bpContext* context, CWebSerWrapper& session);
    bool take_machine(bpContext* context, CWebSerWrapper& session);
    bool hold_machine(bpContext* context, const CWebSerWrapper& session); // until finish() is through
    bool place_disk(bpContext* context, CWebSerWrapper& session, const VMDiskDevice& device);
    bool make_disks(bpContext* context, CWebSerWrapper& session, const std::vector<VMDiskDevice>& devices);
    bool has_room(bpContext* context, CWebSerWrapper& session);
    bool remove_disks(bpContext* context, CWebSerWrapper& session, const std::map<int, bool>& disks);
    bool take_snapshot(bpContext* context, CWebSerWrapper& session);
    bool end_snapshot(bpContext* context);                            // goes back to it and removes it, if there is one
    std::unique_ptr<CWebSerWrapper> open_session(bpContext* context); // with the target; null: it can't log in
    bool stop_tracking(bpContext* context, CWebSerWrapper& session);
    bool note_changes(CWebSerWrapper& session); // false: it can't be found out later what has changed
    void note_written();
    void look_for_changes(bpContext* context, CWebSerWrapper& session);
    std::string state_path(const char* ending) const;

    // --- What is known of the target's disks ---
    std::string map_path() const;
    bool save_map(bpContext* context);
    std::string noted(const std::string& key) const; // empty when nothing is
    void begin_file(const std::string& file);        // it is about to be written
    bool is_whole(const VMDiskDevice& device) const; // the backup holds all that the disk had in use
    bool needs_new_disk(const VMDiskDevice& device) const;
    bool is_own(const VMDiskDevice& disk) const; // its file goes when it is replaced
    std::string why_not_on(const VMDiskDevice& device, const std::string& file) const; // empty: the backup fits it
    bool has_place(bpContext* context, const VMDiskDevice& device); // asked before anything is changed for it
    bool have_places(bpContext* context); // all disks of the backup, before the first is written
    const VMDiskDevice* find_origin(const VMDiskDevice& disk) const; // the disk of the backup that it is, or null
    bool is_of_backup(bpContext* context) const;                     // the machine; false after a message
    bool read_disks(bpContext* context, CWebSerWrapper& session);
    const VMDiskDevice* find_disk(const std::string& file) const; // that the machine has, or null

    const RestoreTexts& texts_;
    NewSession* const new_session_;
    std::string vm_;        // the machine that was prepared last, as the backup names it
    std::string target_vm_; // as the server does
    ManagedObjectReference target_;
    std::shared_ptr<const void> hold_;
    std::string folder_;          // of its configuration file, with the final '/'
    bool is_prepared_ = false;    // false: it couldn't be, so that nothing may be written to it
    bool is_untracked_ = false;   // until finish()
    std::string snapshot_, mark_; // mark: left_snapshots.h
    bool has_snapshot_ = false;
    size_t disks_done_ = 0;
    std::map<std::string, const VMDiskDevice*>
        written_;                       // files -> the disk of the backup, null until all of it is there
    std::vector<VMDiskDevice> devices_; // of the backup
    std::vector<VMDKSectorInfo> sectors_;
    std::vector<VMDiskDevice> disks_; // that the machine has
    std::set<int> device_keys_;       // of all that it has
    std::map<std::string, std::string> map_;
};

// A name that may become part of a path on this host.
bool is_plain_name(const std::string& name);
