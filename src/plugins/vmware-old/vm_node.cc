// One virtual machine of the older build, saved and restored. Changes are tracked only while it is being saved, so what the
// next job hears of them may be nothing: it then saves the whole disk.
#include "plugins/vmware-old/nodes.h"
#include "plugins/vsphere/state_files.h"

vm_node_t::vm_node_t(const char* name, vmware_node_t* parent) : vmware_node_t(name, 3, parent) {
    std::vector<std::string> fields;
    SplitString(name, '&', fields);
    fields.resize(3);
    strVMName = fields[0];
    strDCName = fields[1];
    strHostName = fields[2];
}

std::string vm_node_t::state_path(const vmware_fd_context_t* context, const char* ending, bool is_of_job) const {
    return context->strPolicyBasePath + "/" + strVMName + (is_of_job ? "_" + std::to_string(context->JobId) : "") +
           ending;
}

// --- Backup --------------------------------------------------------------------------------------------------------------------

// `text` takes the machine's name first, then `more`. What was begun is undone; the command ends here.
bool vm_node_t::fail(vmware_fd_context_t* context, const char* text, const std::string& more) {
    const std::string line = FormatString(text, strVMName.c_str(), more.c_str());
    JOB_MESSAGE(context->context, JOB_ERROR, "%s", line.c_str());
    PLUGIN_LOG(PL_ERROR, "%s", line.c_str());
    if (!snapshot_.empty()) remove_snapshot(context);
    if (tracks_changes_) session_.ConfigVM_CBT(false);
    tracks_changes_ = false;
    context->job_end.item_failed();
    context->job_end.end_command(context->context);
    state = FAILED;
    return false;
}

void vm_node_t::remove_snapshot(vmware_fd_context_t* context) {
    JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Remove the Virtual Machine<%s> snapshot. Snapshot name:%s.\n",
                strVMName.c_str(), snapshot_.c_str());
    const bool is_removed = session_.RemoveVMSnapshot();
    if (is_removed)
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Remove Snapshot Success.\n");
    else
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Remove Snapshot Ret=%d.\n", 0);
    snapshot_.clear();
    session_.SetVMParam(strHostName, strDCName, strVMName); // which a removal forgets
}

bool vm_node_t::prepare(vmware_fd_context_t* context) {
    bpContext* job = context->context;
    const char* vm = strVMName.c_str();
    session_.SetVMParam(strHostName, strDCName, strVMName);
    if (!session_.LoginVMHost(context->strServiceUrl, context->strEsxHostIP, context->strUser, context->strPwd)) {
        return fail(context,
                    "VMLog: Login VMWare Webservice failed by username %1$.0s%2$s.Please check your username and "
                    "password are correct.\n",
                    context->strUser);
    }
    if (!is_plain_name(strVMName) || !session_.IsVMExist())
        return fail(context, "VMLog: The Virtual Machine<%s> to backup does not exist!\n");
    session_.ConfigVM_CBT(false);
    const std::string vmx = state_path(context, ".vmx");
    if (!session_.DownloadVmxFile(vmx))
        return fail(context, "VMLog: Download the Vmx file of the Virtual Machine<%s> failed. Save Path:%s.\n", vmx);
    JOB_MESSAGE(job, JOB_INFO, "VMLog: Open the Virtual Machine<%s> Changed block tracking.", vm);
    if (!session_.ConfigVM_CBT(true))
        return fail(context, "VMLog: Open the Virtual Machine<%s> Changed block tracking failed.\n");
    tracks_changes_ = true;

    const std::string snapshot = FormatString("%s_dozuze_backup_snapeshot_%d", vm, context->JobId);
    JOB_MESSAGE(job, JOB_INFO, "VMLog: Create the Virtual Machine<%s> snapshot. Snapshot name:%s.\n", vm,
                snapshot.c_str());
    if (!session_.CreateVMSnapshot(snapshot))
        return fail(context, "VMLog: Create the Virtual Machine<%s> snapshot failed. Snapshot name:%s.\n", snapshot);
    snapshot_ = snapshot;
    if (!session_.GetVM_VMDiskDevice(devices_))
        return fail(context, "VMLog: Get the Virtual Machine<%s> disk device information failed.\n");
    std::string vm_reference, snapshot_reference;
    if (!session_.GetInfoForVddkBackup(vm_reference, snapshot_reference, snapshot_disks_)) {
        return fail(context,
                    "VMLog: Get the Virtual Machine<%s> vmRef and disk sector information "
                    "failed.strSnapShot:%s.strVmxSpec:.strSnapRef:.\n",
                    snapshot);
    }
    std::vector<VMDKInfo> stored;
    ReadSnapVMDKInfo(state_path(context, "_vmdk.info", false), stored);
    for (VMDKInfo& disk : snapshot_disks_) {
        BackupItem& item = items_.emplace_back();
        item.vmxspec = "moref=" + vm_reference;
        item.snapshot_reference = snapshot_reference;
        item.vmdk_file = disk.file_name;
        item.uuid = item.sectors.uuid = disk.uuid;
        const std::string change_id = choose_change_id(disk, stored, context->job_level);
        JOB_MESSAGE(
            job, JOB_INFO,
            "VMLog: Virtual Machine<%s> disk device information: devicekey<%d> ChangeId<%s> vmdkfile=<%s> uuid<%s>.\n",
            vm, disk.device_key, change_id.c_str(), disk.file_name.c_str(), disk.uuid.c_str());
        if (session_.GetNeedBakVddkSector(disk.device_key, disk.capacity, change_id, item.sectors)) {
            JOB_MESSAGE(job, JOB_INFO,
                        "VMLog: Virtual Machine<%s> VMDK: offset<%lld> totalsize<%lld> sector size<%d>.\n", vm,
                        item.sectors.start_offset, item.sectors.length, static_cast<int>(item.sectors.extents.size()));
        } else {
            JOB_MESSAGE(job, JOB_INFO,
                        "VMLog: Can't get the Virtual Machine<%s> disk change sector information. Will to backup the "
                        "entire disk.\n",
                        vm);
        }
        sector_infos_.push_back(item.sectors);
    }
    if (items_.empty()) return fail(context, "VMLog: No BackupItem Find. \n");
    state = 1;
    return true;
}

bRC vm_node_t::startBackupFile(vmware_fd_context_t* context, save_pkt* sp) {
    if (state == 0 && !prepare(context)) return bRC_Error;
    if (state == 2) {
        sp->statp.st_nlink = 1;
        return save_folder(sp);
    }
    if (state != 1 || items_.empty()) return bRC_Error;
    item_ = std::move(items_.front());
    items_.erase(items_.begin());
    JOB_MESSAGE(context->context, JOB_INFO,
                "VMLog: To Backup Disk VMDK File: %s. Remaining number of VMDK Files: %d.\n", item_.vmdk_file.c_str(),
                static_cast<int>(items_.size()));
    JOB_MESSAGE(context->context, JOB_INFO,
                "VMLog: BackupItem Info: vmxspec<%s> snapref<%s> uuid<%s> totalsize<%lld> sectorsize<%d>.\n",
                item_.vmxspec.c_str(), item_.snapshot_reference.c_str(), item_.uuid.c_str(), item_.sectors.length,
                static_cast<int>(item_.sectors.extents.size()));
    disk_ = std::make_unique<file_node_t>(item_.uuid.c_str(), &item_, this, this);
    context->current_node = disk_.get();
    return bRC_OK;
}

bRC vm_node_t::endBackupFile(vmware_fd_context_t* context) {
    if (state == 1) {
        disk_.reset();
        if (!items_.empty()) return bRC_More;
        remove_snapshot(context);
        session_.ConfigVM_CBT(false);
        session_.LogoutVMHost();
        if (!SaveVMBackupSectorInfo(sector_infos_, state_path(context, "_vmdksector.info")) ||
            !SaveVMDiskDevice(state_path(context, "_vmdisk.info"), devices_))
            context->job_end.item_failed();
        context->job_end.when_saved([path = state_path(context, "_vmdk.info", false), level = context->job_level,
                                     disks = snapshot_disks_] { SaveSnapVMDKInfo(path, level, disks); });
        state = 2;
        return bRC_More;
    }
    if (state == 0) return bRC_OK;
    context->current_node = parent;
    return state == 2 ? bRC_OK : bRC_Error;
}

// --- Restore -------------------------------------------------------------------------------------------------------------------

static const RestoreTexts TEXTS = {
    .type = JOB_ERROR,
    .snapshot = "%s_dozuze_restore_snapeshot_%d",
    .no_devices = "VMLog: Read the Virtual Machine<%s> VMDiskDevice FileName=%s failed!\n",
    .no_login =
        "VMLog: Login VMWare Webservice failed by username %s.Please check your username and password are correct.\n",
    .no_sectors = "VMLog: Read the Virtual Machine<%s> backup sector information failed!\n",
    .no_map = "VMLog: Read the Virtual Machine<%s> Uuid VMDK vmres File failed.Please Restore Full Backup Before!\n",
    .no_configuration = "VMLog: Upload the Vmx file of the Virtual Machine<%s> failed. Path=%s!\n",
    .missing = "VMLog: The Virtual Machine<%s> to restore no exist!\n",
    .missing_new = "VMLog: The Virtual Machine<%s> to restore does not exist!\n",
    .running = "VMLog: The Virtual Machine<%s> is Power On, Please Power off it and to restore retry!\n",
    .running_new = "VMLog: The Virtual Machine<%s> is Power On, Please Power off it and to restore retry!\n",
    .exists = "VMLog: The Virtual Machine<%s> to restore exist!\n",
    .no_folder = "VMLog: Create of the Virtual Machine<%s> directory failed.\n",
    .no_registration = "VMLog: Register the Virtual Machine<%s> failed. VMXPath=%s.\n",
    .no_removal_of_snapshots = "VMLog: Remove the Virtual Machine<%s> all snapshot failed.\n",
    .no_removal_of_snapshots_new = "VMLog: Remove the Virtual Machine<%s> all snapshot failed.\n",
    .no_removal_of_disks = "VMLog: Remove the Virtual Machine<%s> all disk failed.\n",
    .no_removal_of_disks_new = "VMLog: Remove the Virtual Machine<%s> all disk failed.\n",
    .no_path = "VMLog: Get the Virtual Machine<%s> vmx file path failed!\n",
    .no_disks = "VMtLog: Add the Virtual Machine<%s> need disks failed!\n",
    .map_not_saved = "Save the Virtual Machine<%s> Uuid VMDK vmres File failed!\n",
    .no_snapshot = "VMLog: Create the Virtual Machine<%s> Snapshot:%s failed.\n",
    .disk_unknown = "VMLog: Find the Virtual Machine<%s> sector information failed!\n",
    .disk_unknown_again = "VMLog: Find the Virtual Machine<%s> backup sector information failed!\n",
    .reading_map = "VMLog: Read the Virtual Machine<%s> Uuid VMDK vmres File.\n",
    .registering = "VMLog: Register the Virtual Machine<%s>.\n",
    .taking_snapshot = "VMLog: Create the Virtual Machine<%s> Snapshot:%s.\n",
    .no_references = "VMLog: Get the Virtual Machine<%s> VmxSpec and SnapRef failed.\n",
    .references = "VMLog: VMXSpec=%s,SnapRef=%s\n",
    .reverting = "VMLog: Revert the Virtual Machine<%s>,Snapshot:%s\n",
    .reverting_snapshot = nullptr,
    .revert_failed = "VMLog: Revert the Machine Failed.",
};

vmware_fd_context_t::vmware_fd_context_t(bpContext* context) : context(context), restore(TEXTS) {}

vmware_fd_context_t::~vmware_fd_context_t() {
    delete root_node;
    restore.finish(context);
}

bRC vm_node_t::createFile(vmware_fd_context_t* context, restore_pkt* rp) {
    if (state > 1) return bRC_Error;
    const char* child = name_of_child(context);
    if (state == 1 || !child) {
        state = 1;
        rp->create_status = CREATE_DONE;
        return bRC_OK;
    }
    if (!context->restore.start_disk(context->context, session_, strVMName, child, item_)) {
        state = FAILED;
        return bRC_Error;
    }
    disk_ = std::make_unique<file_node_t>(child, &item_, this, this);
    context->current_node = disk_.get();
    return bRC_OK;
}

bRC vm_node_t::endRestoreFile(vmware_fd_context_t* context) {
    if (state > 1) return bRC_Error;
    context->current_node = parent;
    if (state == 0) {
        disk_.reset();
        context->restore.end_disk(context->context);
    }
    state = 1;
    return bRC_OK;
}
