// A machine as the newer build saves it. Its state files go with it, below its policy:
//
//     /@VMWARE/HOST/POLICY/NAME_JOBID...       also a vm_node_t (vsphere/state_files.h)
#pragma once

#include "plugins/vsphere/jobs/job.h"

class vm_node_t : public machine_node_t {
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

private:
    bool login(vmware_fd_context_t* context);
    bRC give_up(vmware_fd_context_t* context);
    bRC prepare(vmware_fd_context_t* context);
    void choose_sectors(vmware_fd_context_t* context, VMDKInfo& disk, const std::vector<VMDKInfo>& stored);

    bpContext* job_ = nullptr; // of the snapshot
    bool is_state_file_ = false;
    std::vector<SBackupFilenameInfo> state_files_; // still to come
    std::string item_name_;
    std::string strFile;
    int file_ = -1;
};
