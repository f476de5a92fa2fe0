// The older build's tree: as in vmware/nodes.h, but the state files stay on the client, and a machine has a folder record of its
// own. Every job saves its whole list; the first machine that fails ends the command.
#pragma once

#include <atomic>
#include <memory>

#include "plugins/common/job_end.h"
#include "plugins/common/plugin_node.h"
#include "plugins/vmware-old/session.h"
#include "plugins/vsphere/disk_stream.h"
#include "plugins/vsphere/restore.h"

// Declared ahead because the node type needs the name as a template argument, while the struct in
// turn holds pointers to nodes.
struct vmware_fd_context_t;
using vmware_node_t = node_t<vmware_fd_context_t, 4>;

// Kept in job_type as a plain int; 0 there means that neither kind has started.
enum JobKind : int { JOB_BACKUP = 1, JOB_RESTORE = 2 };

// The state of one job, from newPlugin to freePlugin, shared by all nodes of its tree. Nodes find
// their parts of the command, the login and the job's result here.
struct vmware_fd_context_t {
    explicit vmware_fd_context_t(bpContext* context);
    ~vmware_fd_context_t();

    bpContext* context;
    std::vector<std::string> path_bits;
    int JobId = 0;
    int job_type = 0, job_level = 0;
    // Atomic, so that a cancel event can set it while another thread is reading or writing a disk.
    std::atomic<int> jobcancel = 0;
    JobEnd job_end;
    MachineRestore restore;
    // The owning pointer: read_command deletes the old root before it makes a new one, and the
    // nodes below go with it.
    vmware_node_t* root_node = nullptr;
    // Borrowed: the node whose turn it is. Nodes move it down when they make a child and back to
    // their parent when they finish, so it must be moved before the node it points to is deleted.
    vmware_node_t* current_node = nullptr;
    std::string strServiceUrl, strEsxHostIP, strUser, strPwd;
    std::string strPolicyName, strPolicyBasePath;
};

// Top of the tree. Each level owns its child and has a plain pointer to its parent, so resetting
// service_ takes down everything below it.
class root_node_t : public vmware_node_t {
public:
    explicit root_node_t(const char* name) : vmware_node_t(name, 1) {}
    bRC startBackupFile(vmware_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(vmware_fd_context_t* context) override;
    bRC createFile(vmware_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(vmware_fd_context_t* context) override;

private:
    std::unique_ptr<vmware_node_t> service_;
};

// Works through the machines one after the other; vm_ holds just the current one, so no two
// machines of a job are open at once.
class service_node_t : public vmware_node_t {
public:
    service_node_t(const char* name, vmware_node_t* parent) : vmware_node_t(name, 2, parent) {}
    bRC startBackupFile(vmware_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(vmware_fd_context_t* context) override;
    bRC createFile(vmware_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(vmware_fd_context_t* context) override;

private:
    std::vector<std::string> vms_; // still to come
    std::unique_ptr<vmware_node_t> vm_;
};

class vm_node_t : public vmware_node_t {
public:
    vm_node_t(const char* name, vmware_node_t* parent);
    ~vm_node_t() override { disk_.reset(); } // before the session removes the snapshot under it
    bRC startBackupFile(vmware_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(vmware_fd_context_t* context) override;
    bRC createFile(vmware_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(vmware_fd_context_t* context) override;
    // Refers into session_, so it is valid only while this node lives. file_node_t needs it to
    // open a disk.
    const std::string& fingerprint() const { return session_.fingerprint(); }

private:
    bool prepare(vmware_fd_context_t* context);
    bool fail(vmware_fd_context_t* context, const char* text, const std::string& more = "");
    void remove_snapshot(vmware_fd_context_t* context);
    std::string state_path(const vmware_fd_context_t* context, const char* ending, bool is_of_job = true) const;

    // Members are destroyed in reverse order, so by itself this would go after session_. The reset
    // in the destructor turns that round and has to stay.
    std::unique_ptr<vmware_node_t> disk_;
    COlderSession session_;
    std::string strVMName, strDCName, strHostName;
    std::string snapshot_; // that is still to be removed
    bool tracks_changes_ = false;
    std::vector<BackupItem> items_; // still to come
    BackupItem item_;
    std::vector<VMDKInfo> snapshot_disks_;
    std::vector<VMDKSectorInfo> sector_infos_;
    std::vector<VMDiskDevice> devices_;
};

// One disk of a machine. item_ and vm_ are borrowed and must outlive the node: opening reads the
// extents, the file name and the snapshot from the item and the fingerprint from the machine.
class file_node_t : public vmware_node_t {
public:
    file_node_t(const char* uuid, const BackupItem* item, const vm_node_t* vm, vmware_node_t* parent)
        : vmware_node_t(uuid, 4, parent), item_(item), vm_(vm) {}
    bRC startBackupFile(vmware_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(vmware_fd_context_t* context) override;
    bRC createFile(vmware_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(vmware_fd_context_t* context) override;
    bRC pluginIoOpen(vmware_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoRead(vmware_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoWrite(vmware_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoClose(vmware_fd_context_t* context, io_pkt* io) override;

private:
    bRC fail(vmware_fd_context_t* context, io_pkt* io);

    const BackupItem* item_;
    const vm_node_t* vm_;
    DiskStream disk_;
};
