// A machine as the older build saves it: its state files stay on the client, and it has a folder record of its own.
#pragma once

#include "plugins/vsphere/jobs/job.h"

class vm_node_t : public machine_node_t {
public:
    vm_node_t(const char* name, vmware_node_t* parent);
    bRC startBackupFile(vmware_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(vmware_fd_context_t* context) override;

private:
    bool prepare(vmware_fd_context_t* context);
    bool fail(vmware_fd_context_t* context, const char* text, const std::string& more = "");
    bool end_command(vmware_fd_context_t* context); // false
    void remove_snapshot(vmware_fd_context_t* context);

    bool tracks_changes_ = false;
};
