// What a job saves of a vSphere server, as a tree (plugins/common/plugin_node.h):
//
//     /@VMWARE/                              root_node_t       policy and login
//         HOST/                              service_node_t    the machines of the job
//             MACHINE/                       machine_node_t    session, snapshot, choice of what to read: of the build
//                 DISK                       disk_node_t       a disk's bytes
//
// MACHINE is a field list: the machine's name, its datacenter and its host. A disk's item holds the bytes of its extents, one
// behind the other; NAME_JOBID_vmdksector.info says which they are (vsphere/state_files.h).
#pragma once

#include <atomic>
#include <deque>
#include <set>

#include "plugins/common/job_end.h"
#include "plugins/common/plugin_node.h"
#include "plugins/vsphere/disk_stream.h"
#include "plugins/vsphere/restore.h"

struct vmware_fd_context_t;
using vmware_node_t = node_t<vmware_fd_context_t, 4>;

enum JobKind : int { JOB_BACKUP = 1, JOB_RESTORE = 2 };

// A job, as far as the plug-in has to do with it. Its thread alone uses it, but for `jobcancel`.
struct vmware_fd_context_t {
    explicit vmware_fd_context_t(bpContext* context);
    ~vmware_fd_context_t();

    bpContext* context = nullptr;
    std::vector<std::string> path_bits;
    uint32_t JobId = 0, ParentJobId = 0;
    int job_type = 0;
    int job_level = 0;
    std::atomic<int> jobcancel = 0;

    // --- Backup ---
    std::string command;               // of the file set
    std::deque<std::string> machines;  // still to come, where no other job takes from them
    std::set<std::string> saved_names; // POLICY/NAME: what the names of state files begin with
    bool vm_failed = false;            // the machine that is being saved
    bool vm_taken = false;             // this command has had a machine
    bool vm_succeeded = false;         // and saved one whole
    JobEnd job_end;
    uint32_t run() const { return ParentJobId ? ParentJobId : JobId; } // the same for all jobs of one parent

    // --- Restore ---
    MachineRestore restore;
    bool item_is_whole = false; // the one that is being restored has had all its data

    vmware_node_t* root_node = nullptr;
    vmware_node_t* current_node = nullptr;
    std::string strServiceUrl, strEsxHostIP, strUser, strPwd;
    std::string strPolicyName, strPolicyBasePath; // no final '/'
};

class root_node_t : public vmware_node_t {
public:
    explicit root_node_t(const char* name) : vmware_node_t(name, 1) {}
    bRC startBackupFile(vmware_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(vmware_fd_context_t* context) override;
    bRC createFile(vmware_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(vmware_fd_context_t* context) override;

private:
    bRC read_target(vmware_fd_context_t* context);
    std::unique_ptr<vmware_node_t> service_;
};

class service_node_t : public vmware_node_t {
public:
    service_node_t(const char* name, vmware_node_t* parent) : vmware_node_t(name, 2, parent) {}
    bRC startBackupFile(vmware_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(vmware_fd_context_t* context) override;
    bRC createFile(vmware_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(vmware_fd_context_t* context) override;

private:
    bRC read_list(vmware_fd_context_t* context);
    std::unique_ptr<vmware_node_t> vm_;
    std::string next_; // fetched already
};

// One machine. Its builds' own classes save it; it is restored here (vsphere/restore.h).
class machine_node_t : public vmware_node_t {
public:
    machine_node_t(const char* name, vmware_node_t* parent, const std::vector<std::string>& fields);
    ~machine_node_t() override;
    bRC createFile(vmware_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(vmware_fd_context_t* context) override;

    // The extents that the disk's item really holds.
    void set_extents(const std::string& uuid, std::vector<ChangeSector> extents);
    const std::string& fingerprint() const { return session_->fingerprint(); }

protected:
    void note_chain(const VMDKInfo& disk, const std::string& from); // of one that is saved: vm_records.h
    bool find_machine(const vmware_fd_context_t* context);          // makes it the session's
    void choose_disks(const vmware_fd_context_t* context); // leaves out those that no snapshot holds, and names them
    // Once it is found. False after a message: a job restores it, or this one has saved a machine of that name, whose state files
    // would be replaced.
    bool claim_machine(vmware_fd_context_t* context);
    std::string state_path(const vmware_fd_context_t* context, const char* ending) const; // of this job
    void start_disk(vmware_fd_context_t* context);                                        // the first of items_
    // Writes what a restore needs, and has the marks of later jobs written once the storage daemon has confirmed this one.
    // False after a message.
    bool save_state(vmware_fd_context_t* context);

    std::string strVMName, strDCName, strHostName;
    std::shared_ptr<const void> hold_; // until the session has removed the snapshot
    const std::unique_ptr<CWebSerWrapper> session_;
    std::string snapshot_; // that is still to be removed

    std::unique_ptr<vmware_node_t> disk_;
    std::vector<BackupItem> items_; // still to come
    BackupItem item_;               // the one that disk_ moves
    std::vector<VMDKInfo> snapshot_disks_;
    std::vector<VMDKSectorInfo> sector_infos_;
    std::vector<VMDiskDevice> devices_;
};

class disk_node_t : public vmware_node_t {
public:
    // `item` belongs to the machine's node.
    disk_node_t(const char* uuid, BackupItem* item, machine_node_t* machine)
        : vmware_node_t(uuid, 4, machine), machine_(machine), item_(item) {}
    bRC startBackupFile(vmware_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(vmware_fd_context_t* context) override;
    bRC createFile(vmware_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(vmware_fd_context_t* context) override;
    bRC pluginIoOpen(vmware_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoRead(vmware_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoWrite(vmware_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoClose(vmware_fd_context_t* context, io_pkt* io) override;

private:
    bRC fail(vmware_fd_context_t* context, io_pkt* io, int error);

    machine_node_t* machine_;
    BackupItem* item_;
    DiskStream disk_;
};

// Fills the packet for an item with data whose size isn't known yet.
void describe_item(save_pkt* sp, std::string& name);
