// Virtual disks brought back: into the machine they came from or into a new one, which the first disk's item prepares. Before
// anything there is removed or overwritten, all that the restore needs of the policy's folder has been read. A snapshot is taken
// under which the disks are written; after the last one the machine goes back to it, and it is removed.
#include "plugins/vmware/nodes.h"
#include "plugins/vsphere/state_files.h"

// A fatal message with the name in it; false. `more` fills a second place.
bool vm_node_t::fail(vmware_fd_context_t* context, const char* format, const std::string& name,
                     const std::string& more) {
    JOB_MESSAGE(context->context, JOB_FATAL, format, name.c_str(), more.c_str());
    state = FAILED;
    return false;
}

static void ask_for_state_files(vmware_fd_context_t* context) {
    JOB_MESSAGE(context->context, JOB_INFO,
                "VMLog: The files below /@VMWARE/%s/%s/ must be restored before the disks.\n",
                context->strEsxHostIP.c_str(), context->strPolicyName.c_str());
}

// --- Preparation ---------------------------------------------------------------------------------------------------------------

bool vm_node_t::read_state(vmware_fd_context_t* context) {
    const std::string& vm = context->strRestoreVMName;
    const int job = context->restore_jobid;
    const std::string devices = state_path(context, vm, job, "_vmdisk.info");
    if (!ReadVMDiskDevice(devices, devices_)) {
        ask_for_state_files(context);
        PLUGIN_LOG(PL_ERROR, "Read the Virtual Machine:%s VMDiskDevice FileName=%s failed!", vm.c_str(),
                   devices.c_str());
        return fail(context, "VMLog: Read VM:%s VMDiskDevice from File=%s failed!\n", vm, devices);
    }
    if (!ReadVMBackupSectorInfo(sector_infos_, state_path(context, vm, job, "_vmdksector.info"))) {
        ask_for_state_files(context);
        return fail(context, "VMLog: Read VM:%s Backup Sector Info failed!\n", vm);
    }
    context->vmdk_files.clear();
    if (context->restore_level == 'F') {
        if (context->restore_target == 'N' && !IsFileExsit(state_path(context, vm, job, ".vmx"))) {
            ask_for_state_files(context);
            return fail(context, "VMLog: Restore VM:%s config failed!\n", vm);
        }
        return true;
    }
    JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Read VM:%s VMDK Files.\n", vm.c_str());
    return ReadUuidToVMDKFile(state_path(context, vm, 0, "_vmres.info"), context->vmdk_files) ||
           fail(context, "VMLog: Read VM:%s VMDK Files failed.Please Restore Full Backup Before!\n", vm);
}

// The machine to restore into, made when it is a new one, without snapshots and, for a Full, without disks.
bool vm_node_t::find_machine(vmware_fd_context_t* context) {
    bpContext* job = context->context;
    const bool is_new = context->restore_target == 'N', is_full = context->restore_level == 'F';
    if (is_new) {
        strVMName = context->strNewVMName;
        if (!is_plain_name(strVMName)) return fail(context, "VMLog: VM:%s does not exist!\n", strVMName);
        session_.SetNewVMName(strVMName);
    }
    if (is_new && is_full) {
        if (session_.IsVMExist()) return fail(context, "VMLog: VM:%s already exists!\n", strVMName);
        const std::string& datastore = context->strNewDatastore;
        PLUGIN_LOG(PL_DEBUG, "MakeVMPath. newVMName=%s newdatastore=%s.", strVMName.c_str(), datastore.c_str());
        if (!session_.MakeVMPath(datastore)) return fail(context, "VMLog: Make VM:%s path failed.\n", strVMName);
        const std::string vmx = state_path(context, context->strRestoreVMName, context->restore_jobid, ".vmx");
        if (!session_.UploadVmxFile(vmx, datastore))
            return fail(context, "VMLog: Restore VM:%s config failed!\n", strVMName);
        JOB_MESSAGE(job, JOB_INFO, "VMLog: Register VM :%s.\n", strVMName.c_str());
        if (!session_.RegisterVM("[" + datastore + "] " + strVMName + "/" + strVMName + ".vmx", datastore))
            return fail(context, "VMLog: Register VM:%s failed.\n", strVMName);
    } else {
        if (!session_.IsVMExist()) return fail(context, "VMLog: VM:%s does not exist!\n", strVMName);
        if (session_.IsVMRuning()) {
            return fail(context,
                        is_new ? "VMLog: VM:%s is running.\n"
                               : "VMLog: VM:%s is running! Please power off and try again.\n",
                        strVMName);
        }
        if (!session_.RemoveVMAllSnapshot()) {
            return fail(context,
                        is_new ? "VMLog: Remove VM:%s all snapshot failed.\n"
                               : "VMLog: Remove the VM:%s all snapshot failed.\n",
                        strVMName);
        }
    }
    if (is_full && !session_.RemoveVMAllDisk(!is_new)) {
        return fail(context,
                    is_new ? "VMLog: Remove VM:%s all disk failed.\n" : "VMLog: Remove the VM:%s all disk failed.\n",
                    strVMName);
    }
    return true;
}

// Makes the disks that the machine lacks, and notes which file stands for which disk of the backup.
bool vm_node_t::add_disks(vmware_fd_context_t* context) {
    std::string folder;
    if (!session_.GetVM_VMXFilePath(folder))
        return fail(context, "VMLog: Get the VM:%s vmx file path failed!\n", strVMName);
    std::vector<VMDiskDevice> missing;
    std::vector<UuidToVMDKFile>& files = context->vmdk_files;
    for (size_t i = 0; i < devices_.size(); i++) {
        VMDiskDevice& device = devices_[i];
        if (std::any_of(files.begin(), files.end(), [&](const auto& file) { return file.uuid == device.uuid; }))
            continue;
        device.file_name = folder + strVMName + (i ? "_" + std::to_string(i) : "") + ".vmdk";
        files.push_back({device.uuid, device.file_name});
        missing.push_back(device);
    }
    PLUGIN_LOG(PL_DEBUG, "Add the Virtual Machine:%s need disks.", strVMName.c_str());
    if (!session_.AddVMNeedDisks(missing)) return fail(context, "VMtLog: Add VM:%s Disks failed!\n", strVMName);
    return SaveUuidToVMDKFile(state_path(context, context->strRestoreVMName, 0, "_vmres.info"), files) ||
           fail(context, "Save VM:%s VMDK Files failed!\n", strVMName);
}

bool vm_node_t::prepare_restore(vmware_fd_context_t* context) {
    context->strRestoreVMName = strVMName;
    context->is_prepared = false;
    if (!read_state(context)) return false;
    if (!login(context)) {
        state = FAILED;
        return false;
    }
    if (!find_machine(context) || !add_disks(context)) return false;

    const std::string snapshot = strVMName + "_dozuze_re_snap_" + std::to_string(context->JobId);
    JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Create Snapshot:%s.\n", snapshot.c_str());
    session_.SetNeedDelSnap(false); // it stays until the last disk
    if (!session_.CreateVMSnapshot(snapshot))
        return fail(context, "VMLog: Create VM:%s Snapshot:%s failed.\n", strVMName, snapshot);
    context->revert_pending = true;
    context->strRestoreSnapName = snapshot;
    context->prepared_vm_name = strVMName;
    context->restored_disks = 0;
    context->is_prepared = true;
    return true;
}

// --- Items ---------------------------------------------------------------------------------------------------------------------------

bRC vm_node_t::restore_disk(vmware_fd_context_t* context, const std::string& uuid) {
    session_.SetVMParam(context->strNewHostName, context->strNewDCName, strVMName);
    if (!context->strNewPoolName.empty()) session_.SetPoolName(context->strNewPoolName);
    const bool is_first = context->strRestoreVMName != strVMName;
    if (is_first) {
        finish_restore(context); // of the machine before, some of whose disks didn't come
        if (!prepare_restore(context)) return bRC_Error;
    } else {
        if (!context->is_prepared) { // its first disk said why; this one would go into whatever is there
            state = FAILED;
            return bRC_Error;
        }
        session_.SetNeedDelSnap(false);
        session_.SetNewVMName(context->prepared_vm_name);
        session_.SetNewSnapName(context->strRestoreSnapName);
        if (!login(context)) {
            state = FAILED;
            return bRC_Error;
        }
        const std::string& vm = context->strRestoreVMName;
        if (!ReadVMBackupSectorInfo(sector_infos_,
                                    state_path(context, vm, context->restore_jobid, "_vmdksector.info"))) {
            fail(context, "VMLog: Read VM:%s Backup Sector Info failed!\n", vm);
            return bRC_Error;
        }
    }
    std::string vm_reference, snapshot_reference;
    if (!session_.GetVMRefInfo(vm_reference, snapshot_reference))
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Get VM:%s VmxSpec and SnapRef failed.\n",
                    context->prepared_vm_name.c_str());
    JOB_MESSAGE(context->context, JOB_INFO, "VMLog: VMXSpec=%s,SnapRef=%s\n", vm_reference.c_str(),
                snapshot_reference.c_str());

    item_ = BackupItem();
    item_.uuid = uuid;
    item_.vmxspec = "moref=" + vm_reference;
    item_.snapshot_reference = snapshot_reference;
    for (const UuidToVMDKFile& file : context->vmdk_files) {
        if (file.uuid == uuid) item_.vmdk_file = file.file;
    }
    auto sectors =
        std::find_if(sector_infos_.begin(), sector_infos_.end(), [&](const auto& each) { return each.uuid == uuid; });
    if (sectors == sector_infos_.end()) {
        fail(context,
             is_first ? "VMLog: Find VM:%s Sector Info failed!\n" : "VMLog: Find VM:%s Backup Sector Info failed!\n",
             context->strRestoreVMName);
        return bRC_Error;
    }
    item_.sectors = *sectors;
    disk_ = std::make_unique<file_node_t>(uuid.c_str(), &item_, this);
    context->current_node = disk_.get();
    context->restored_disks++;
    return bRC_OK;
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
    if (!is_state_file_) return restore_disk(context, child);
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
    if (context->restored_disks == static_cast<int>(sector_infos_.size())) finish_restore(context);
    return bRC_OK;
}

// --- The end of a machine ------------------------------------------------------------------------------------------------------------------

void finish_restore(vmware_fd_context_t* context) {
    if (!context->revert_pending) return;
    context->revert_pending = false;
    JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Revert VM:%s\n", context->prepared_vm_name.c_str());
    JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Revert VM Snapshot:%s\n", context->strRestoreSnapName.c_str());
    CWebSerWrapper session; // removes the snapshot when it ends
    session.SetVMParam(context->strNewHostName, context->strNewDCName, context->prepared_vm_name);
    session.SetNewSnapName(context->strRestoreSnapName);
    if (!session.LoginVMHost(context->strServiceUrl, context->strEsxHostIP, context->strUser, context->strPwd) ||
        !session.RevertVMSnapshot())
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Revert VM Failed.");
}
