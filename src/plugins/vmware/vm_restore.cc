// A machine's state files brought back: each lies again where the backup read it. Its disks are no matter of this build.
#include "plugins/vmware/vm_node.h"

bRC vm_node_t::createFile(vmware_fd_context_t* context, restore_pkt* rp) {
    const char* child = name_of_child(context);
    if (!is_state_file_ || state != 0 || !child) return machine_node_t::createFile(context, rp);
    if (!is_plain_name(strFile) || !is_plain_name(child)) return bRC_OK; // the daemon reports it as not made
    std::string folder;
    GetClientBasePath(folder);
    CreateDir(folder + "data");
    CreateDir(folder + "data/" + strFile);
    strFile = folder + "data/" + strFile + "/" + child;
    PLUGIN_LOG(PL_DEBUG, "strFile=%s", strFile.c_str());
    rp->create_status = CREATE_WITH_DATA;
    return bRC_OK;
}

bRC vm_node_t::endRestoreFile(vmware_fd_context_t* context) {
    if (is_state_file_) state = 1; // there is no disk to end
    return machine_node_t::endRestoreFile(context);
}
