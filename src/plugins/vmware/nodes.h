// What the plug-in saves, as a tree (plugins/common/plugin_node.h):
//
//     /@VMWARE/                              root_node_t       policy and login
//         HOST/                              service_node_t    the machines of the job
//             MACHINE/                       vm_node_t         session, snapshot, choice of what to read
//                 DISK                       file_node_t       a disk's bytes
//             POLICY/NAME_JOBID...           vm_node_t         its state files (state_files.h)
//
// MACHINE is a field list: the machine's name, its datacenter and its host. A disk's item holds the bytes of its extents, one
// behind the other; NAME_JOBID_vmdksector.info says which they are.
#pragma once

#include <atomic>

#include "plugins/common/job_end.h"
#include "plugins/common/plugin_node.h"
#include "plugins/vsphere/disk_stream.h"
#include "plugins/vsphere/restore.h"

struct vmware_fd_context_t;
using vmware_node_t = node_t<vmware_fd_context_t, 4>;
class root_node_t;

enum JobKind : int { JOB_BACKUP = 1, JOB_RESTORE = 2 };

// A job, as far as this plug-in has to do with it. Its thread alone uses it, but for `jobcancel`.
struct vmware_fd_context_t {
    explicit vmware_fd_context_t(bpContext* context);
    ~vmware_fd_context_t();

    bpContext* context = nullptr;
    std::vector<std::string> path_bits;
    uint32_t JobId = 0, ParentJobId = 0;
    int job_type = 0;
    int job_level = 0;
    std::atomic<int> jobcancel = 0;
    std::string command; // of the file set, which the machines of one parent's jobs are shared by

    // --- Backup ---
    bool vm_failed = false;    // the machine that is being saved
    bool vm_taken = false;     // this command has had a machine
    bool vm_succeeded = false; // and saved one whole
    JobEnd job_end;

    // --- Restore ---
    MachineRestore restore;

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

class vm_node_t : public vmware_node_t {
public:
    vm_node_t(const char* name, vmware_node_t* parent);
    ~vm_node_t() override;
    bRC startBackupFile(vmware_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(vmware_fd_context_t* context) override;
    bRC createFile(vmware_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(vmware_fd_context_t* context) override;

    // Of a state file.
    bRC pluginIoOpen(vmware_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoRead(vmware_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoWrite(vmware_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoClose(vmware_fd_context_t* context, io_pkt* io) override;

    // The extents that the disk's item really holds.
    void set_extents(const std::string& uuid, std::vector<ChangeSector> extents);
    const std::string& fingerprint() const { return session_.fingerprint(); }

private:
    void initConfigInfo(vmware_fd_context_t* context);
    bool login(vmware_fd_context_t* context);
    bRC give_up(vmware_fd_context_t* context);
    bRC prepare(vmware_fd_context_t* context);
    void remove_old_snapshots(vmware_fd_context_t* context);
    void choose_sectors(vmware_fd_context_t* context, VMDKInfo& disk, const std::vector<VMDKInfo>& stored);
    bool save_state(vmware_fd_context_t* context);

    std::string state_path(const vmware_fd_context_t* context, const std::string& vm, int job,
                           const char* ending) const;

    std::unique_ptr<vmware_node_t> disk_;
    CWebSerWrapper session_;
    std::string strVMName, strDCName, strHostName;
    bool is_state_file_ = false;

    std::vector<BackupItem> items_; // still to come
    BackupItem item_;               // the one that disk_ moves
    std::vector<VMDKInfo> snapshot_disks_;
    std::vector<VMDKSectorInfo> sector_infos_;
    std::vector<VMDiskDevice> devices_;
    std::vector<SBackupFilenameInfo> state_files_; // still to come
    std::string item_name_;
    std::string strFile;
    int file_ = -1;
};

class file_node_t : public vmware_node_t {
public:
    // `item` belongs to the machine's node.
    file_node_t(const char* uuid, BackupItem* item, vm_node_t* parent)
        : vmware_node_t(uuid, 4, parent), vm_(parent), item_(item) {}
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

    vm_node_t* vm_;
    BackupItem* item_;
    DiskStream disk_;
};
