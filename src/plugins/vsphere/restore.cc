// The steps of restore.h.
#include "plugins/vsphere/restore.h"

#include <unistd.h>

#include <algorithm>

#include "plugins/common/plugin_util.h"
#include "plugins/vsphere/left_snapshots.h"
#include "plugins/vsphere/state_files.h"

bool is_plain_name(const std::string& name) {
    return !name.empty() && name != "." && name != ".." && name.find('/') == std::string::npos;
}

void MachineRestore::tell(bpContext* context, JobMessageType type, const char* text, const std::string& name,
                          const std::string& more) {
    const std::string line = FormatString(text, name.c_str(), more.c_str());
    JOB_MESSAGE(context, type, "%s", line.c_str());
    PLUGIN_LOG(type == JOB_INFO ? PL_DEBUG : PL_ERROR, "%s", line.c_str());
}

bool MachineRestore::fail(bpContext* context, const char* text, const std::string& name, const std::string& more) {
    tell(context, texts_.type, text, name, more);
    return false;
}

std::string MachineRestore::state_path(const char* ending) const {
    return policy_path + "/" + vm_ + "_" + std::to_string(jobid) + ending;
}

std::string MachineRestore::map_path() const {
    return policy_path + "/" + vm_ + (target_vm_ == vm_ ? "" : "_" + target_vm_) + "_vmres.info";
}

bool MachineRestore::login(bpContext* context, CWebSerWrapper& session) {
    return session.LoginVMHost(url, host_ip, user, password) || fail(context, texts_.no_login, user);
}

// --- Preparation -----------------------------------------------------------------------------------------------------------------

// All that the restore needs, before the server is touched.
bool MachineRestore::read_state(bpContext* context) {
    devices_.clear();
    sectors_.clear();
    files_.clear();
    const bool needs_configuration = level == 'F' && target == 'N';
    const char* problem = nullptr;
    std::string file;
    if (!ReadVMDiskDevice(file = state_path("_vmdisk.info"), devices_))
        problem = texts_.no_devices;
    else if (!ReadVMBackupSectorInfo(sectors_, file = state_path("_vmdksector.info")))
        problem = texts_.no_sectors;
    else if (needs_configuration && !IsFileExsit(file = state_path(".vmx")))
        problem = texts_.no_configuration;
    if (problem) {
        JOB_MESSAGE(context, JOB_INFO, "VMLog: %s is missing: restore the files of the policy before the disks.\n",
                    file.c_str());
        return fail(context, problem, vm_, file);
    }
    if (level == 'F') return true;
    tell(context, JOB_INFO, texts_.reading_map, vm_);
    return ReadUuidToVMDKFile(map_path(), files_) ||
           ReadUuidToVMDKFile(policy_path + "/" + vm_ + "_vmres.info", files_) || // of all machines, as it was once
           fail(context, texts_.no_map, vm_);
}

// The machine to restore into: a new one is made for a Full. Its snapshots go, and for a Full its disks.
bool MachineRestore::find_machine(bpContext* context, CWebSerWrapper& session) {
    const bool is_new = target == 'N', is_full = level == 'F';
    session.SetNewVMName(target_vm_);
    if (is_new && is_full) {
        const std::string vmx = state_path(".vmx"),
                          registered = "[" + new_datastore + "] " + target_vm_ + "/" + target_vm_ + ".vmx";
        if (session.IsVMExist()) return fail(context, texts_.exists, target_vm_);
        if (!session.MakeVMPath(new_datastore)) return fail(context, texts_.no_folder, target_vm_);
        if (!session.UploadVmxFile(vmx, new_datastore)) return fail(context, texts_.no_configuration, target_vm_, vmx);
        tell(context, JOB_INFO, texts_.registering, target_vm_);
        if (!session.RegisterVM(registered, new_datastore))
            return fail(context, texts_.no_registration, target_vm_, registered);
    } else {
        if (!session.IsVMExist()) return fail(context, is_new ? texts_.missing_new : texts_.missing, target_vm_);
        if (session.IsVMRuning()) return fail(context, is_new ? texts_.running_new : texts_.running, target_vm_);
        std::string folder;
        if (!session.GetVM_VMXFilePath(folder)) return fail(context, texts_.no_path, target_vm_);
        for (const UuidToVMDKFile& file : files_) { // another machine's disks would be overwritten
            if (!file.file.starts_with(folder)) return fail(context, texts_.no_map, target_vm_);
        }
        if (!session.RemoveVMAllSnapshot())
            return fail(context, is_new ? texts_.no_removal_of_snapshots_new : texts_.no_removal_of_snapshots,
                        target_vm_);
    }
    // The disks of a new machine are those of the old one, which keeps them.
    if (is_full && !session.RemoveVMAllDisk(!is_new))
        return fail(context, is_new ? texts_.no_removal_of_disks_new : texts_.no_removal_of_disks, target_vm_);
    return true;
}

// Makes the disks that the machine lacks, and notes which file stands for which disk of the backup. A disk that has come in
// the place of another one since the last restored backup, as after a restore over the machine, comes in its place here too.
bool MachineRestore::add_disks(bpContext* context, CWebSerWrapper& session) {
    std::string folder;
    if (!session.GetVM_VMXFilePath(folder)) return fail(context, texts_.no_path, target_vm_);
    auto is_of_backup = [&](const UuidToVMDKFile& file) {
        return std::any_of(devices_.begin(), devices_.end(), [&](const auto& each) { return each.uuid == file.uuid; });
    };
    auto find_file = [&](auto judge) { return std::find_if(files_.begin(), files_.end(), judge); };
    std::vector<VMDiskDevice> missing;
    for (const VMDiskDevice& device : devices_) {
        if (find_file([&](const auto& file) { return file.uuid == device.uuid; }) == files_.end())
            missing.push_back(device);
    }
    auto is_replaced = [&](const VMDiskDevice& disk, const std::string& file) {
        auto known = find_file([&](const auto& each) { return each.file == file; });
        if (known == files_.end() || is_of_backup(*known)) return false;
        bool is_wanted = std::any_of(missing.begin(), missing.end(), [&](const auto& each) {
            return each.controller_key == disk.controller_key && each.unit_number == disk.unit_number;
        });
        if (is_wanted) files_.erase(known);
        return is_wanted;
    };
    if (level != 'F' && !missing.empty() && !session.RemoveVMDisks(true, is_replaced))
        return fail(context, texts_.no_removal_of_disks, target_vm_);
    for (VMDiskDevice& device : missing) {
        auto number =
            std::find_if(devices_.begin(), devices_.end(), [&](const auto& each) { return each.uuid == device.uuid; }) -
            devices_.begin();
        do { // another disk may have that name since an earlier backup
            device.file_name = folder + target_vm_ + (number ? "_" + std::to_string(number) : "") + ".vmdk";
            number++;
        } while (find_file([&](const auto& file) { return file.file == device.file_name; }) != files_.end());
        files_.push_back({device.uuid, device.file_name});
    }
    if (!session.AddVMNeedDisks(missing)) return fail(context, texts_.no_disks, target_vm_);
    return SaveUuidToVMDKFile(map_path(), files_) || fail(context, texts_.map_not_saved, target_vm_);
}

bool MachineRestore::prepare(bpContext* context, CWebSerWrapper& session) {
    is_prepared_ = false;
    target_vm_ = target == 'N' ? new_vm : vm_;
    if (!is_plain_name(target_vm_)) return fail(context, texts_.missing_new, target_vm_);
    if (!read_state(context) || !login(context, session) || !find_machine(context, session) ||
        !add_disks(context, session))
        return false;
    snapshot_ = FormatString(texts_.snapshot, target_vm_.c_str(), get_job_number(context, bVarJobId));
    tell(context, JOB_INFO, texts_.taking_snapshot, target_vm_, snapshot_);
    mark_ = restore_mark(policy_path, target_vm_, get_job_number(context, bVarJobId));
    ReplaceFile(mark_, snapshot_);
    if (!session.CreateVMSnapshot(snapshot_)) {
        session.SetNeedDelSnap(true); // the server may have gone on making it
        return fail(context, texts_.no_snapshot, target_vm_, snapshot_);
    }
    has_snapshot_ = is_prepared_ = true;
    disks_done_ = 0;
    return true;
}

// --- Disks -----------------------------------------------------------------------------------------------------------------------------

bool MachineRestore::start_disk(bpContext* context, CWebSerWrapper& session, const std::string& vm,
                                const std::string& uuid, BackupItem& item) {
    const bool is_first = vm_ != vm;
    if (is_first) finish(context); // of the machine before
    session.SetVMParam(new_host, new_datacenter, vm);
    session.SetPoolName(new_pool);
    session.SetNeedDelSnap(false); // it stays until the last disk
    if (is_first) {
        vm_ = vm;
        if (!prepare(context, session)) return false;
    } else {
        if (!is_prepared_) return false; // its first disk said why; this one would go into whatever is there
        session.SetNewVMName(target_vm_);
        session.SetNewSnapName(snapshot_);
        if (!login(context, session)) return false;
    }
    std::string vm_reference, snapshot_reference;
    if (!session.GetVMRefInfo(vm_reference, snapshot_reference))
        tell(context, JOB_INFO, texts_.no_references, target_vm_);
    tell(context, JOB_INFO, texts_.references, vm_reference, snapshot_reference);

    item = BackupItem();
    item.uuid = uuid;
    item.vmxspec = "moref=" + vm_reference;
    item.snapshot_reference = snapshot_reference;
    auto file = std::find_if(files_.begin(), files_.end(), [&](const auto& each) { return each.uuid == uuid; });
    auto sectors = std::find_if(sectors_.begin(), sectors_.end(), [&](const auto& each) { return each.uuid == uuid; });
    if (file == files_.end() || sectors == sectors_.end())
        return fail(context, is_first ? texts_.disk_unknown : texts_.disk_unknown_again, vm_);
    item.vmdk_file = file->file;
    item.sectors = *sectors;
    return true;
}

void MachineRestore::end_disk(bpContext* context) {
    if (++disks_done_ == sectors_.size()) finish(context);
}

void MachineRestore::finish(bpContext* context) {
    if (!has_snapshot_) return;
    has_snapshot_ = false;
    if (level == 'F' && disks_done_ < sectors_.size()) {
        JOB_MESSAGE(context, JOB_ERROR, "VMLog: Only %d of the %d disks of VM:%s are restored: the others are empty.\n",
                    static_cast<int>(disks_done_), static_cast<int>(sectors_.size()), target_vm_.c_str());
    }
    tell(context, JOB_INFO, texts_.reverting, target_vm_, snapshot_);
    if (texts_.reverting_snapshot) tell(context, JOB_INFO, texts_.reverting_snapshot, snapshot_);
    const std::unique_ptr<CWebSerWrapper> session = new_session_();
    session->SetNeedDelSnap(false); // as long as the machine hasn't gone back to it
    session->SetVMParam(new_host, new_datacenter, target_vm_);
    session->SetNewSnapName(snapshot_);
    if (!session->LoginVMHost(url, host_ip, user, password) || !session->RevertVMSnapshot())
        return tell(context, texts_.type, texts_.revert_failed, target_vm_); // it can't be used like this
    if (session->RemoveVMSnapshot())
        unlink(mark_.c_str());
    else
        JOB_MESSAGE(context, JOB_WARNING,
                    "VMLog: Snapshot:%s can't be removed: the next backup of VM:%s tries it again.\n",
                    snapshot_.c_str(), target_vm_.c_str());
}
