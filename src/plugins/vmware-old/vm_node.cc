// One virtual machine, saved by the older build. Changes are tracked only while it is being saved, so what the next job hears of
// them may be nothing: it then saves the whole disk.
#include "plugins/vmware-old/vm_node.h"
#include "plugins/vsphere/left_snapshots.h"
#include "plugins/vsphere/state_files.h"

static std::vector<std::string> fields_of(const char* name) {
    std::vector<std::string> fields;
    SplitString(name, '&', fields);
    return fields;
}

vm_node_t::vm_node_t(const char* name, vmware_node_t* parent) : machine_node_t(name, parent, fields_of(name)) {}

// `text` takes the machine's name first, then `more`. What was begun is undone; the command ends here.
bool vm_node_t::fail(vmware_fd_context_t* context, const char* text, const std::string& more) {
    const std::string line = FormatString(text, strVMName.c_str(), more.c_str());
    JOB_MESSAGE(context->context, JOB_ERROR, "%s", line.c_str());
    PLUGIN_LOG(PL_ERROR, "%s", line.c_str());
    if (!snapshot_.empty()) remove_snapshot(context);
    if (tracks_changes_) session_->ConfigVM_CBT(false);
    tracks_changes_ = false;
    return end_command(context);
}

bool vm_node_t::end_command(vmware_fd_context_t* context) {
    context->job_end.item_failed();
    context->job_end.end_command(context->context);
    state = FAILED;
    return false;
}

void vm_node_t::remove_snapshot(vmware_fd_context_t* context) {
    JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Remove the Virtual Machine<%s> snapshot. Snapshot name:%s.\n",
                strVMName.c_str(), snapshot_.c_str());
    const bool is_removed = session_->RemoveVMSnapshot();
    if (is_removed)
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Remove Snapshot Success.\n");
    else
        JOB_MESSAGE(context->context, JOB_WARNING, "VMLog: Remove Snapshot Ret=%d.\n", 0);
    snapshot_.clear();
}

bool vm_node_t::prepare(vmware_fd_context_t* context) {
    bpContext* job = context->context;
    const char* vm = strVMName.c_str();
    JOB_MESSAGE(job, JOB_INFO, "VMLog: Backup Virtual Machine:%s.\n", name.c_str());
    session_->SetJob(job);
    session_->SetVMParam(strHostName, strDCName, strVMName);
    if (!session_->LoginVMHost(context->strServiceUrl, context->strEsxHostIP, context->strUser, context->strPwd)) {
        return fail(context,
                    "VMLog: Login VMWare Webservice failed by username %1$.0s%2$s.Please check your username and "
                    "password are correct.\n",
                    context->strUser);
    }
    if (!is_plain_name(strVMName) || !find_machine(context))
        return fail(context, "VMLog: The Virtual Machine<%s> to backup does not exist!\n");
    if (!claim_machine(context)) return end_command(context);
    remove_left_snapshots(job, *session_, context->strPolicyBasePath, strVMName);
    session_->ConfigVM_CBT(false);
    const std::string vmx = state_path(context, ".vmx");
    if (!session_->DownloadVmxFile(vmx))
        return fail(context, "VMLog: Download the Vmx file of the Virtual Machine<%s> failed. Save Path:%s.\n", vmx);
    JOB_MESSAGE(job, JOB_INFO, "VMLog: Open the Virtual Machine<%s> Changed block tracking.\n", vm);
    if (!session_->ConfigVM_CBT(true))
        return fail(context, "VMLog: Open the Virtual Machine<%s> Changed block tracking failed.\n");
    tracks_changes_ = true;

    const std::string snapshot = FormatString("%s_dozuze_backup_snapeshot_%d", vm, static_cast<int>(context->JobId));
    JOB_MESSAGE(job, JOB_INFO, "VMLog: Create the Virtual Machine<%s> snapshot. Snapshot name:%s.\n", vm,
                snapshot.c_str());
    if (!session_->CreateVMSnapshot(snapshot))
        return fail(context, "VMLog: Create the Virtual Machine<%s> snapshot failed. Snapshot name:%s.\n", snapshot);
    snapshot_ = snapshot;
    if (!session_->GetVM_VMDiskDevice(devices_))
        return fail(context, "VMLog: Get the Virtual Machine<%s> disk device information failed.\n");
    std::string vm_reference, snapshot_reference;
    if (!session_->GetInfoForVddkBackup(vm_reference, snapshot_reference, snapshot_disks_)) {
        return fail(context,
                    "VMLog: Get the Virtual Machine<%s> vmRef and disk sector information "
                    "failed.strSnapShot:%s.strVmxSpec:.strSnapRef:.\n",
                    snapshot);
    }
    choose_disks(context);
    const std::vector<VMDKInfo> stored =
        read_marks(context->strPolicyBasePath, strVMName, get_job_text(job, bVarPrevJobName));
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
        const bool is_known = session_->GetNeedBakVddkSector(disk.device_key, disk.capacity, change_id, item.sectors);
        note_chain(disk, is_known ? change_id : "*");
        if (is_known) {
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
    if (state == 0) context->vm_failed = false;
    if (state == 0 && !prepare(context)) return bRC_Error;
    if (state == 2) {
        sp->statp.st_nlink = 1;
        return save_folder(sp);
    }
    if (state != 1 || items_.empty()) return bRC_Error;
    const BackupItem& next = items_.front();
    JOB_MESSAGE(context->context, JOB_INFO,
                "VMLog: To Backup Disk VMDK File: %s. Remaining number of VMDK Files: %d.\n", next.vmdk_file.c_str(),
                static_cast<int>(items_.size()) - 1);
    JOB_MESSAGE(context->context, JOB_INFO,
                "VMLog: BackupItem Info: vmxspec<%s> snapref<%s> uuid<%s> totalsize<%lld> sectorsize<%d>.\n",
                next.vmxspec.c_str(), next.snapshot_reference.c_str(), next.uuid.c_str(), next.sectors.length,
                static_cast<int>(next.sectors.extents.size()));
    start_disk(context);
    return bRC_OK;
}

bRC vm_node_t::endBackupFile(vmware_fd_context_t* context) {
    if (state == 1) {
        disk_.reset();
        if (!items_.empty()) return bRC_More;
        remove_snapshot(context);
        session_->ConfigVM_CBT(false);
        session_->LogoutVMHost();
        if (!save_state(context)) context->job_end.item_failed();
        if (!context->vm_failed) context->vm_succeeded = true;
        state = 2;
        return bRC_More;
    }
    if (state == 0) return bRC_OK;
    context->current_node = parent;
    return state == 2 ? bRC_OK : bRC_Error;
}
