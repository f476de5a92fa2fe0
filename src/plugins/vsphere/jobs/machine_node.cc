// What both builds do alike with one machine: see job.h.
#include "plugins/vsphere/jobs/build.h"
#include "plugins/vsphere/state_files.h"

machine_node_t::machine_node_t(const char* name, vmware_node_t* parent, const std::vector<std::string>& fields)
    : vmware_node_t(name, 3, parent), strVMName(fields.size() > 0 ? fields[0] : ""),
      strDCName(fields.size() > 1 ? fields[1] : ""), strHostName(fields.size() > 2 ? fields[2] : ""),
      session_(build::new_session()) {
    PLUGIN_LOG(PL_DEBUG, "vm_node_t name:%s.", name);
}

machine_node_t::~machine_node_t() {
    disk_.reset(); // before the session removes the snapshot under it
}

void machine_node_t::set_extents(const std::string& uuid, std::vector<ChangeSector> extents) {
    for (VMDKSectorInfo& disk : sector_infos_) {
        if (disk.uuid == uuid) disk.extents = std::move(extents);
    }
}

// --- Backup --------------------------------------------------------------------------------------------------------------------

void machine_node_t::note_chain(const VMDKInfo& disk, const std::string& from) {
    for (VMDiskDevice& device : devices_) {
        if (device.uuid == disk.uuid) device.chain = from + "|" + disk.change_id;
    }
}

bool machine_node_t::claim_machine(vmware_fd_context_t* context) {
    hold_ = session_->HoldVM(false);
    if (!hold_) {
        JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: VM:%s isn't saved while another job restores it.\n",
                    strVMName.c_str());
        return false;
    }
    if (context->saved_names.insert(context->strPolicyName + "/" + strVMName).second) return true;
    JOB_MESSAGE(context->context, JOB_ERROR,
                "VMLog: VM:%s can't be saved: its files would replace those of another machine of that name. Give it a "
                "policy of its own.\n",
                strVMName.c_str());
    return false;
}

bool machine_node_t::find_machine(const vmware_fd_context_t* context) {
    std::string note;
    ReadFile(reference_path(context->strPolicyBasePath, strVMName), note);
    return session_->FindVM(note);
}

void machine_node_t::choose_disks(const vmware_fd_context_t* context) {
    for (const VMDiskDevice& disk : devices_) {
        if (disk.has_snapshots) continue;
        JOB_MESSAGE(
            context->context, JOB_WARNING,
            "VMLog: Disk:%s of VM:%s isn't saved: it is independent or a raw device, which no snapshot holds.\n",
            disk.file_name.c_str(), strVMName.c_str());
        std::erase_if(snapshot_disks_, [&](const VMDKInfo& each) { return each.device_key == disk.device_key; });
    }
    std::erase_if(devices_, [](const VMDiskDevice& disk) { return !disk.has_snapshots; });
}

std::string machine_node_t::state_path(const vmware_fd_context_t* context, const char* ending) const {
    return context->strPolicyBasePath + "/" + strVMName + "_" + std::to_string(context->JobId) + ending;
}

void machine_node_t::start_disk(vmware_fd_context_t* context) {
    item_ = std::move(items_.front());
    items_.erase(items_.begin());
    disk_ = std::make_unique<disk_node_t>(item_.uuid.c_str(), &item_, this);
    context->current_node = disk_.get();
}

bool machine_node_t::save_state(vmware_fd_context_t* context) {
    if (!SaveVMBackupSectorInfo(sector_infos_, state_path(context, "_vmdksector.info")) ||
        !SaveVMDiskDevice(state_path(context, "_vmdisk.info"), devices_, build::STORES_SCRUB)) {
        JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: The state files of VM:%s can't be written.\n",
                    strVMName.c_str());
        return false;
    }
    context->job_end.when_saved([context, policy_path = context->strPolicyBasePath, vm = strVMName,
                                 note = session_->vm_note(), disks = snapshot_disks_] {
        ReplaceFile(reference_path(policy_path, vm), note);
        save_marks(policy_path, vm, get_job_text(context->context, bVarJobName), context->run(), context->job_level,
                   disks);
    });
    return true;
}

// --- Restore -------------------------------------------------------------------------------------------------------------------

bRC machine_node_t::createFile(vmware_fd_context_t* context, restore_pkt* rp) {
    if (state > 1) return bRC_Error;
    const char* child = name_of_child(context);
    if (state == 1 || !child) {
        state = 1;
        rp->create_status = CREATE_DONE;
        return bRC_OK;
    }
    if (!context->restore.start_disk(context->context, *session_, strVMName, child, item_)) {
        state = FAILED;
        return bRC_Error;
    }
    disk_ = std::make_unique<disk_node_t>(child, &item_, this);
    context->current_node = disk_.get();
    context->vm_failed = context->item_is_whole = false;
    return bRC_OK;
}

bRC machine_node_t::endRestoreFile(vmware_fd_context_t* context) {
    if (state > 1) return bRC_Error;
    context->current_node = parent;
    if (state == 0) {
        disk_.reset();
        context->restore.end_disk(context->context, item_, context->item_is_whole && !context->vm_failed);
    }
    state = 1;
    return bRC_OK;
}
