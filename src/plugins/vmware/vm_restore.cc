// One item of a virtual machine brought back: a disk (vsphere/restore.h), or a file of its policy, which lies again where the
// backup read it.
#include "plugins/vmware/nodes.h"

static const RestoreTexts TEXTS = {
    .type = JOB_FATAL,
    .snapshot = "%s_dozuze_re_snap_%d",
    .no_devices = "VMLog: Read VM:%s VMDiskDevice from File=%s failed!\n",
    .no_login = "VMLog: Login VMWare Webservice failed.\n",
    .no_sectors = "VMLog: Read VM:%s Backup Sector Info failed!\n",
    .no_map = "VMLog: Read VM:%s VMDK Files failed.Please Restore Full Backup Before!\n",
    .no_configuration = "VMLog: Restore VM:%s config failed!\n",
    .missing = "VMLog: VM:%s does not exist!\n",
    .missing_new = "VMLog: VM:%s does not exist!\n",
    .running = "VMLog: VM:%s is running! Please power off and try again.\n",
    .running_new = "VMLog: VM:%s is running.\n",
    .exists = "VMLog: VM:%s already exists!\n",
    .no_folder = "VMLog: Make VM:%s path failed.\n",
    .no_registration = "VMLog: Register VM:%s failed.\n",
    .no_removal_of_snapshots = "VMLog: Remove the VM:%s all snapshot failed.\n",
    .no_removal_of_snapshots_new = "VMLog: Remove VM:%s all snapshot failed.\n",
    .no_removal_of_disks = "VMLog: Remove the VM:%s all disk failed.\n",
    .no_removal_of_disks_new = "VMLog: Remove VM:%s all disk failed.\n",
    .no_path = "VMLog: Get the VM:%s vmx file path failed!\n",
    .no_disks = "VMtLog: Add VM:%s Disks failed!\n",
    .map_not_saved = "Save VM:%s VMDK Files failed!\n",
    .no_snapshot = "VMLog: Create VM:%s Snapshot:%s failed.\n",
    .disk_unknown = "VMLog: Find VM:%s Sector Info failed!\n",
    .disk_unknown_again = "VMLog: Find VM:%s Backup Sector Info failed!\n",
    .reading_map = "VMLog: Read VM:%s VMDK Files.\n",
    .registering = "VMLog: Register VM :%s.\n",
    .taking_snapshot = "VMLog: Create Snapshot:%1$.0s%2$s.\n",
    .no_references = "VMLog: Get VM:%s VmxSpec and SnapRef failed.\n",
    .references = "VMLog: VMXSpec=%s,SnapRef=%s\n",
    .reverting = "VMLog: Revert VM:%s\n",
    .reverting_snapshot = "VMLog: Revert VM Snapshot:%s\n",
    .revert_failed = "VMLog: Revert VM Failed.",
};

vmware_fd_context_t::vmware_fd_context_t(bpContext* context) : context(context), restore(TEXTS) {}

vmware_fd_context_t::~vmware_fd_context_t() {
    delete root_node;
    restore.finish(context);
}

bRC vm_node_t::createFile(vmware_fd_context_t* context, restore_pkt* rp) {
    PLUGIN_LOG(PL_DEBUG, "createFile_VMNODE state = %d.", state);
    if (state > 1) return bRC_Error;
    const char* child = name_of_child(context);
    if (state == 1 || !child) {
        state = 1;
        rp->create_status = CREATE_DONE;
        return bRC_OK;
    }
    if (!is_state_file_) {
        if (!context->restore.start_disk(context->context, session_, strVMName, child, item_)) {
            state = FAILED;
            return bRC_Error;
        }
        disk_ = std::make_unique<file_node_t>(child, &item_, this);
        context->current_node = disk_.get();
        return bRC_OK;
    }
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
    PLUGIN_LOG(PL_DEBUG, "endRestore_VMNODE state = %d\n", state);
    if (state > 1) return bRC_Error;
    context->current_node = parent;
    if (state == 1 || is_state_file_) return bRC_OK;
    disk_.reset();
    state = 1;
    context->restore.end_disk(context->context);
    return bRC_OK;
}
