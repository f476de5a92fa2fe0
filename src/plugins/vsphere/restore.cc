// The steps of restore.h.
#include "plugins/vsphere/restore.h"

#include <unistd.h>

#include <algorithm>

#include "plugins/common/plugin_util.h"
#include "plugins/vsphere/left_snapshots.h"
#include "plugins/vsphere/state_files.h"

// Of the records in NAME_vmres.info: see restore.h.
static const std::string MADE = "=", CHANGE_ID = "#", HOLDS = "+", BEGUN = "~", NOT_RESTORED = "-", WRITTEN = "!",
                         MACHINE = "*";

// The name becomes part of local paths and of the folder in the datastore. With a slash, or as "."
// or "..", it would lead to another folder.
bool is_plain_name(const std::string& name) {
    return !name.empty() && name != "." && name != ".." && name.find('/') == std::string::npos;
}

void MachineRestore::tell(bpContext* context, JobMessageType type, const char* text, const std::string& name,
                          const std::string& more) {
    // A message that this kind of restore doesn't have is null in texts_ and is left out.
    if (!text) return;
    const std::string line = FormatString(text, name.c_str(), more.c_str());
    // The line is finished already, so it goes through "%s": a percent sign in a name would
    // otherwise be taken for a format.
    JOB_MESSAGE(context, type, "%s", line.c_str());
    PLUGIN_LOG(type == JOB_INFO ? PL_DEBUG : PL_ERROR, "%s", line.c_str());
}

// The result is false in all cases, so that callers can report and return in one expression. How
// grave the message is depends on texts_.type.
bool MachineRestore::fail(bpContext* context, const char* text, const std::string& name, const std::string& more) {
    tell(context, texts_.type, text, name, more);
    return false;
}

// For machine "web" and jobid 17, ".vmx" gives POLICY/web_17.vmx. The jobid is that of the backup
// whose files are read, not that of the running restore.
std::string MachineRestore::state_path(const char* ending) const {
    return policy_path + "/" + vm_ + "_" + std::to_string(jobid) + ending;
}

// Each target has a map of its own: "web" restored to itself uses web_vmres.info, restored to
// "web2" it uses web_web2_vmres.info.
std::string MachineRestore::map_path() const {
    return policy_path + "/" + vm_ + (target_vm_ == vm_ ? "" : "_" + target_vm_) + "_vmres.info";
}

bool MachineRestore::login(bpContext* context, CWebSerWrapper& session) {
    return session.LoginVMHost(url, host_ip, user, password) || fail(context, texts_.no_login, user);
}

// A session of its own, for steps that have none at hand, such as those of finish(). It is set to
// the same target before the login; the result is null when the login fails, so callers have to
// check it.
std::unique_ptr<CWebSerWrapper> MachineRestore::open_session(bpContext* context) {
    std::unique_ptr<CWebSerWrapper> session = new_session_();
    session->SetJob(context);
    session->SetVMParam(new_host, new_datacenter, target_vm_);
    session->SetVM(target_);
    if (!session->LoginVMHost(url, host_ip, user, password)) session.reset();
    return session;
}

// --- The machine -----------------------------------------------------------------------------------------------------------------

// All that the restore needs, before the server is touched.
bool MachineRestore::read_state(bpContext* context) {
    tell(context, JOB_INFO, texts_.reading_sectors, vm_);
    devices_.clear();
    sectors_.clear();
    map_.clear();
    const bool makes_machine = level == 'F' && target == 'N';
    const char* problem = nullptr;
    std::string file;
    // Each condition also assigns `file`, so after the chain it names the file that was missing,
    // for the messages below.
    if (!ReadVMDiskDevice(file = state_path("_vmdisk.info"), devices_))
        problem = texts_.no_devices;
    else if (!ReadVMBackupSectorInfo(sectors_, file = state_path("_vmdksector.info")))
        problem = texts_.no_sectors;
    else if (makes_machine && !IsFileExsit(file = state_path(".vmx")))
        problem = texts_.no_configuration;
    if (problem) {
        JOB_MESSAGE(context, JOB_INFO, "VMLog: %s is missing: restore the files of the policy before the disks.\n",
                    file.c_str());
        return fail(context, problem, vm_, file);
    }
    // A new machine has no earlier restore to go by, and a Full gets along without a map. An
    // Incremental or Differential needs one, because only the map tells which file holds which
    // disk of the backup.
    if (makes_machine || (level == 'F' && !IsFileExsit(map_path()))) return true;
    tell(context, JOB_INFO, texts_.reading_map, vm_);
    std::vector<UuidToVMDKFile> records;
    if (!ReadUuidToVMDKFile(map_path(), records) &&
        !ReadUuidToVMDKFile(policy_path + "/" + vm_ + "_vmres.info", records)) // of all machines, as it was once
        return fail(context, texts_.no_map, vm_);
    for (const UuidToVMDKFile& record : records) map_[record.uuid] = record.file;
    return true;
}

// The hold stays in hold_ until finish() lets go of it, so it covers all disks of the machine.
bool MachineRestore::hold_machine(bpContext* context, const CWebSerWrapper& session) {
    hold_ = session.HoldVM(true);
    return hold_ || fail(context, "VMLog: VM:%s isn't restored while another job saves or restores it.\n", target_vm_);
}

static std::string folder_of(const std::string& file) { // "[datastore] folder/file" or "[datastore] file"
    const size_t end = file.rfind('/');
    // "[ds1] web/web.vmx" gives "[ds1] web/". Without a slash the folder is the root of the
    // datastore: in "[ds1] web.vmx" the bracket is at 4, and the first 6 characters are "[ds1] ".
    return file.substr(0, end == std::string::npos ? file.find(']') + 2 : end + 1);
}

// A new one, with all the disks of the backup.
bool MachineRestore::make_machine(bpContext* context, CWebSerWrapper& session) {
    const std::string vmx = state_path(".vmx"),
                      registered = "[" + new_datastore + "] " + target_vm_ + "/" + target_vm_ + ".vmx";
    // Checked before anything is made, so that a machine that is there already keeps its files.
    if (session.IsVMExist()) return fail(context, texts_.exists, target_vm_);
    disks_.clear();
    // The folder that is expected, since has_room needs one before there is a machine. Later the
    // server's own answer replaces it.
    folder_ = folder_of(registered);
    if (!has_room(context, session)) return false;
    if (!session.MakeVMPath(new_datastore)) return fail(context, texts_.no_folder, target_vm_);
    tell(context, JOB_INFO, texts_.uploading, target_vm_);
    auto undo = [&](const char* text, const std::string& file) { // its folder would be in the way of the next try
        // If the machine did get registered, the folder holds its files and stays.
        if (!session.IsVMExist()) session.RemoveVMPath(new_datastore);
        return fail(context, text, target_vm_, file);
    };
    if (!session.UploadVmxFile(vmx, new_datastore)) return undo(texts_.no_configuration, vmx);
    tell(context, JOB_INFO, texts_.registering, target_vm_);
    if (!session.RegisterVM(registered, new_datastore)) return undo(texts_.no_registration, registered);
    if (!session.RemoveVMAllDisk(false)) // those of the old machine, which keeps them
        return fail(context, texts_.no_removal_of_disks_new, target_vm_);
    // A backup that has found it already fails, since it has no disks, and lets go of it.
    for (; !(hold_ = session.HoldVM(true)); sleep(1)) {
        if (is_job_stopped(context)) return false;
    }
    if (!session.GetVM_VMXFilePath(folder_) || folder_.empty()) return fail(context, texts_.no_path, target_vm_);
    return read_disks(context, session) && make_disks(context, session, devices_);
}

// One that is there. Its snapshots go, since disks under them can't be replaced; and for a Full the disks that the backup
// doesn't know, which the restore's own snapshot might not cover.
bool MachineRestore::take_machine(bpContext* context, CWebSerWrapper& session) {
    const bool is_new = target == 'N';
    // What an earlier restore noted about the machine it made, or for the original machine what is
    // in its reference file. FindVM gets it as a hint besides the name.
    std::string note = noted(MACHINE);
    if (!is_new) ReadFile(reference_path(policy_path, vm_), note);
    if (!session.FindVM(note)) return fail(context, is_new ? texts_.missing_new : texts_.missing, target_vm_);
    if (!hold_machine(context, session)) return false;
    if (session.IsVMRuning()) return fail(context, is_new ? texts_.running_new : texts_.running, target_vm_);
    if (!session.GetVM_VMXFilePath(folder_) || folder_.empty()) return fail(context, texts_.no_path, target_vm_);
    if (!read_disks(context, session) || !is_of_backup(context)) return false;
    // Disks that the backup holds whole are marked as not restored, so that needs_new_disk asks
    // for a new one, even if an earlier restore has already made one. Once make_disks has put in
    // the new file, the mark is gone and the disk isn't made twice.
    for (const VMDiskDevice& device : devices_) {
        if (is_whole(device)) map_[device.uuid] = NOT_RESTORED;
    }
    if (level != 'F') look_for_changes(context, session);
    // The last checks before the machine is changed: up to here a refusal leaves its disks and
    // snapshots as they were. The map is saved now so that it doesn't go on naming files that are
    // about to be replaced.
    if (!have_places(context) || !has_room(context, session) || !save_map(context)) return false;

    if (!session.RemoveVMAllSnapshot())
        return fail(context, is_new ? texts_.no_removal_of_snapshots_new : texts_.no_removal_of_snapshots, target_vm_);
    // Read again, because without its snapshots the machine uses other files than before.
    if (!read_disks(context, session)) return false;
    std::map<int, bool> unknown;
    for (const VMDiskDevice& disk : disks_) {
        if (level == 'F' && disk.has_snapshots && !find_origin(disk)) unknown[disk.device_key] = false;
    }
    return remove_disks(context, session, unknown);
}

// --- Its disks ---------------------------------------------------------------------------------------------------------------------

bool MachineRestore::save_map(bpContext* context) {
    std::vector<UuidToVMDKFile> records;
    // As long as tracking is off, the file says of each disk that it was written to, while map_
    // keeps the real change ids. If the restore breaks off, the file is what remains, and it
    // doesn't claim to know more than it can.
    for (const auto& [key, value] : map_)
        records.push_back({key, is_untracked_ && key.starts_with(CHANGE_ID) ? WRITTEN : value});
    return SaveUuidToVMDKFile(map_path(), records) || fail(context, texts_.map_not_saved, target_vm_);
}

bool MachineRestore::read_disks(bpContext* context, CWebSerWrapper& session) {
    return session.GetVMDisksAndFiles(disks_, device_keys_) || fail(context, texts_.no_path, target_vm_);
}

// The pointer leads into the list that was passed: it is void as soon as that list is read again,
// as read_disks does with disks_.
static const VMDiskDevice* find(const std::vector<VMDiskDevice>& disks, auto judge) {
    auto found = std::find_if(disks.begin(), disks.end(), judge);
    return found == disks.end() ? nullptr : &*found;
}

// Two disks have the same place when controller and unit number agree. The disk is held by
// reference, so it has to outlive the judge made of it.
static auto has_slot_of(const VMDiskDevice& disk) {
    return [&disk](const VMDiskDevice& other) {
        return other.controller_key == disk.controller_key && other.unit_number == disk.unit_number;
    };
}

const VMDiskDevice* MachineRestore::find_disk(const std::string& file) const {
    return find(disks_, [&](const auto& each) { return each.file_name == file; });
}

// Tells which disk of the backup a disk of the machine stands for. If a restore made B for A and a
// later one made C for B, map_ has "=C" with B and "=B" with A. For a backup that knows only A,
// the search goes from C over B to A.
const VMDiskDevice* MachineRestore::find_origin(const VMDiskDevice& disk) const {
    if (disk.uuid == VMDiskDevice().uuid || !disk.has_snapshots) return nullptr; // it has none, or is in no backup
    const bool was_made = map_.count(MADE + disk.uuid);
    std::string uuid = disk.uuid;
    // The limit ends the search if the records lead round in a circle: a chain without one can't
    // have more steps than the map has records.
    for (size_t steps = 0; steps <= map_.size(); steps++) { // a restored disk may have been replaced again, and so on
        if (const VMDiskDevice* device = find(devices_, [&](const auto& each) { return each.uuid == uuid; }))
            return device;
        auto made = map_.find(MADE + uuid);
        if (made == map_.end()) break;
        uuid = made->second;
    }
    // One that was restored from a backup before, while this one was made of a disk that had come in the same place.
    return was_made ? find(devices_, has_slot_of(disk)) : nullptr;
}

// Its name alone may mean another machine. One without disks that could be lost is as good as any.
bool MachineRestore::is_of_backup(bpContext* context) const {
    const bool has_disks = find(disks_, [](const auto& disk) { return disk.has_snapshots; });
    if (!has_disks || find(disks_, [&](const auto& disk) { return find_origin(disk); })) return true;
    JOB_MESSAGE(
        context, texts_.type,
        "VMLog: VM:%s in %s has none of the disks of this backup, so it may be another machine. Restore the backup to "
        "a new one, or detach the disks of this one first.\n",
        target_vm_.c_str(), folder_.c_str());
    return false;
}

// What it leaves out has to be empty, so it goes to a new disk.
bool MachineRestore::is_whole(const VMDiskDevice& device) const {
    // A chain is the id of what a backup follows, a bar and its own id: "*|c2" follows nothing and
    // so holds all that the disk has, "c1|c2" needs c1 below it.
    return level == 'F' || device.chain.starts_with("*|");
}

bool MachineRestore::needs_new_disk(const VMDiskDevice& device) const {
    auto known = map_.find(device.uuid); // a disk that came after the Full isn't there yet
    // A whole disk that already has a file in this restore doesn't need another, since that file
    // has replaced the mark by then.
    return known == map_.end() || (is_whole(device) && known->second == NOT_RESTORED);
}

// Empty when there is no record. Unlike map_[key] it doesn't add one, which would be saved with
// the rest.
std::string MachineRestore::noted(const std::string& key) const {
    const auto found = map_.find(key);
    return found == map_.end() ? "" : found->second;
}

void MachineRestore::begin_file(const std::string& file) {
    // Null stands for "not through yet". end_disk puts in the device once all is written, and
    // note_written passes over those that are still null.
    written_[file] = nullptr;
    // Saved before the data comes, so if the restore breaks off, the record stays and why_not_on
    // finds it.
    map_[BEGUN + file] = std::to_string(jobid);
    // A change id that is noted already is kept; a file without one gets the default, which means
    // that none is known.
    map_.try_emplace(CHANGE_ID + file, VMDKInfo().change_id);
}

static std::vector<std::string> fields_of(const std::string& text) {
    std::vector<std::string> fields;
    SplitString(text, '|', fields);
    return fields;
}

// An Incremental or Differential goes on top of the backup that it follows, and of nothing else. What older backups and
// restores haven't noted is taken to fit.
std::string MachineRestore::why_not_on(const VMDiskDevice& device, const std::string& file) const {
    if (noted(CHANGE_ID + file) == WRITTEN) return "the machine has written to it since a restore, or may have";
    const std::string begun = noted(BEGUN + file);
    // The same backup may be restored once more over its own broken attempt; another one would go
    // on top of a half-written disk.
    if (!begun.empty() && begun != std::to_string(jobid)) return "the restore of job " + begun + " into it broke off";
    const std::vector<std::string> chain = fields_of(device.chain), held = fields_of(noted(HOLDS + file));
    if (chain.size() != 2 || chain[0] == "*") return "";
    if (needs_new_disk(device)) return "nothing that it follows is restored there";
    if (held.size() != 3) return "";
    // The record held is own id, Full's id and job. With "c2|c1|12" an Incremental "c2|c3" fits as
    // the next one, and "c1|c2" as the same one again, but "c3|c4" doesn't. A Differential "c1|c5"
    // of job 15 fits, since it has the same Full and 12 isn't later than 15.
    const bool fits = level == 'D' ? held[1] == chain[0] && atoi(held[2].c_str()) <= jobid
                                   : held[0] == chain[0] || held[0] == chain[1];
    return fits ? "" : "it holds job " + held[2] + ", which isn't the one before this";
}

bool MachineRestore::has_place(bpContext* context, const VMDiskDevice& device) {
    const std::string file = needs_new_disk(device) ? device.uuid : noted(device.uuid);
    // A Full needs nothing below it, so what the file holds doesn't matter.
    const std::string reason = level == 'F' ? "" : why_not_on(device, file);
    if (!reason.empty()) {
        JOB_MESSAGE(
            context, texts_.type,
            "VMLog: This backup doesn't fit %s of VM:%s: %s. Restore its Full backup first, then those after it in "
            "their order.\n",
            file.c_str(), target_vm_.c_str(), reason.c_str());
        return false;
    }
    if (needs_new_disk(device))
        return device_keys_.count(device.controller_key) || fail(context, texts_.no_disks, target_vm_);
    return find_disk(file) || fail(context, texts_.no_map, target_vm_);
}

// Which of them will come isn't known yet: one that is refused later would leave a machine of two moments. Those of which the
// restores before have brought nothing may stay out.
bool MachineRestore::have_places(bpContext* context) {
    return std::all_of(devices_.begin(), devices_.end(), [&](const VMDiskDevice& device) {
        const std::string place = noted(device.uuid);
        // A disk without sectors in this backup won't be restored, so it needs no place.
        const bool is_saved =
            std::any_of(sectors_.begin(), sectors_.end(), [&](const auto& each) { return each.uuid == device.uuid; });
        const bool may_stay_out = level != 'F' && !device.chain.starts_with("*|");
        return !is_saved || (may_stay_out && (place.empty() || place == NOT_RESTORED)) || has_place(context, device);
    });
}

// Of a machine that was restored: which of its disks aren't as they were then. That stays noted, whatever becomes of this
// restore.
void MachineRestore::look_for_changes(bpContext* context, CWebSerWrapper& session) {
    for (const VMDiskDevice& disk : disks_) {
        // Files are values of the map, under the UUIDs of the backup's disks. A disk whose file
        // isn't there wasn't restored, and its changes are of no interest.
        const bool is_restored =
            std::any_of(map_.begin(), map_.end(), [&](const auto& each) { return each.second == disk.file_name; });
        const std::string change_id = noted(CHANGE_ID + disk.file_name);
        if (!is_restored || change_id == WRITTEN) continue;
        VMDKSectorInfo changes;
        // Known only if there is a real change id and the server could answer for it. Otherwise
        // the job is warned and the restore goes on.
        const bool is_known = !change_id.empty() && change_id != VMDKInfo().change_id &&
                              session.GetChangesUpToNow(disk, change_id, changes);
        // One changed extent is enough. The mark stays until a new disk takes the place of the
        // file, since make_disks then drops the record.
        if (!changes.extents.empty()) map_[CHANGE_ID + disk.file_name] = WRITTEN;
        if (is_known) continue;
        JOB_MESSAGE(context, JOB_WARNING,
                    "VMLog: The server doesn't know whether VM:%s has written to %s since that was restored.\n",
                    target_vm_.c_str(), disk.file_name.c_str());
    }
}

// Until finish() nobody can tell what is written.
bool MachineRestore::stop_tracking(bpContext* context, CWebSerWrapper& session) {
    // Set before the map is saved, because save_map then marks all disks as written to. It also
    // stays set when a step below fails, so that finish() switches tracking on again.
    is_untracked_ = true;
    if (!save_map(context)) return false;
    if (!session.TracksChanges() || session.ConfigVM_CBT(false)) return true;
    JOB_MESSAGE(context, texts_.type, "VMLog: Changed block tracking of VM:%s can't be switched off for the restore.\n",
                target_vm_.c_str());
    return false;
}

// Only a snapshot tells the change ids of its moment.
bool MachineRestore::note_changes(CWebSerWrapper& session) {
    std::string vm_reference, snapshot_reference;
    std::vector<VMDKInfo> disks;
    // The mark has to be there before the snapshot is: if the host goes down in between, the next
    // backup can still tell whose snapshot it is.
    ReplaceFile(mark_, snapshot_);
    if (!session.CreateVMSnapshot(snapshot_) || !session.GetInfoForVddkBackup(vm_reference, snapshot_reference, disks))
        return false; // the session's end removes the snapshot
    for (const VMDKInfo& disk : disks) {
        auto noted = map_.find(CHANGE_ID + disk.file_name);
        // Files without a record weren't restored. One that the machine has written to keeps that
        // mark, since a new change id would hide those writes.
        if (noted != map_.end() && noted->second != WRITTEN) noted->second = disk.change_id;
    }
    // If the snapshot couldn't be removed, the mark stays for the next backup to find.
    if (session.RemoveVMSnapshot()) unlink(mark_.c_str());
    return true;
}

// The restore is through: what its files hold now.
void MachineRestore::note_written() {
    for (const auto& [file, device] : written_) {
        if (!device) continue;
        // Read before the records are erased below, as the id of the Full may have to be taken
        // over from here.
        const std::vector<std::string> chain = fields_of(device->chain), held = fields_of(noted(HOLDS + file));
        map_.erase(BEGUN + file);
        map_.erase(HOLDS + file);
        // Nothing certain can be noted without an own id. With no record, why_not_on takes later
        // backups to fit.
        if (chain.size() != 2 || chain[1] == "*") continue;
        // A Full is its own base, a Differential names its Full as the one it follows, and an
        // Incremental takes over what was there. Full "*|c1" of job 10 gives "c1|c1|10", then
        // Incremental "c1|c2" of job 11 gives "c2|c1|11", and Differential "c1|c3" of job 12 gives
        // "c3|c1|12".
        const std::string full = level == 'F' ? chain[1] : level == 'D' ? chain[0] : held.size() == 3 ? held[1] : "?";
        map_[HOLDS + file] = chain[1] + "|" + full + "|" + std::to_string(jobid);
    }
    written_.clear();
}

// Sees to it that the machine has a disk to write to, as large as the backup's.
bool MachineRestore::place_disk(bpContext* context, CWebSerWrapper& session, const VMDiskDevice& device) {
    if (!has_place(context, device)) return false;
    if (needs_new_disk(device)) return make_disks(context, session, {device});
    // Never null here: has_place has just found this file among the machine's disks.
    const VMDiskDevice* disk = find_disk(map_[device.uuid]);
    if (disk->capacity >= device.capacity) return true;
    // A disk can't be enlarged under a snapshot. start_disk takes a new one afterwards, since
    // has_snapshot_ is false again.
    if (!end_snapshot(context)) return false;
    if (!session.GrowVMDisk(disk->device_key, device.capacity)) return fail(context, texts_.no_disks, target_vm_);
    return read_disks(context, session);
}

// Device key -> whether its file is deleted.
bool MachineRestore::remove_disks(bpContext* context, CWebSerWrapper& session, const std::map<int, bool>& disks) {
    if (disks.empty()) return true;
    if (!session.RemoveVMDisks(disks)) return fail(context, texts_.no_removal_of_disks, target_vm_);
    for (const VMDiskDevice& disk : disks_) {
        auto removed = disks.find(disk.device_key);
        if (removed == disks.end()) continue;
        // The map must not name a file that the machine no longer has, or a later restore would
        // look for it there.
        for (auto& [key, value] : map_) {
            if (value == disk.file_name) value = NOT_RESTORED;
        }
        if (!removed->second) {
            JOB_MESSAGE(context, JOB_WARNING,
                        "VMLog: Disk:%s isn't replaced but detached from VM:%s, and its file stays.\n",
                        disk.file_name.c_str(), target_vm_.c_str());
        }
    }
    // Last, since the loop above still needs the file names of the removed disks.
    std::erase_if(disks_, [&](const VMDiskDevice& disk) { return disks.count(disk.device_key); });
    return true;
}

static std::string datastore_of(const std::string& file) { // "[datastore] folder/file"
    // "[ds1] web/web.vmdk" gives "ds1", the 3 characters between the brackets.
    return file.substr(1, file.find(']') - 1);
}

// It lies in the machine's folder, which has the same name on other datastores, or a restore has made it.
bool MachineRestore::is_own(const VMDiskDevice& disk) const {
    const size_t end = disk.file_name.find(']');
    return (end != std::string::npos && disk.file_name.substr(end).starts_with(folder_.substr(folder_.find(']')))) ||
           map_.count(MADE + disk.uuid);
}

// KB that a new disk takes at once.
static long long size_of(const VMDiskDevice& disk) {
    // A thin disk grows as it is written, so it is counted as nothing.
    return disk.thin_provisioned ? 0 : disk.capacity;
}

// For all new disks, before the first one is made: which of them will come, and in what order, isn't known yet.
bool MachineRestore::has_room(bpContext* context, CWebSerWrapper& session) {
    std::map<std::string, long long> needed; // datastore -> KB
    for (const VMDiskDevice& device : devices_) {
        if (!is_whole(device)) continue;
        std::string folder = folder_;
        long long size = size_of(device);
        for (const VMDiskDevice& disk : disks_) {
            // The new disk goes where the one it replaces was. Only an own disk gives its room
            // back, since the file of another stays: 40 GB in place of 30 GB of its own need 10 GB
            // more.
            if (find_origin(disk) != &device) continue;
            folder = folder_of(disk.file_name);
            if (is_own(disk)) size -= size_of(disk);
        }
        // A disk that gives back more than it takes counts as 0 and doesn't make up for others.
        needed[datastore_of(folder)] += std::max(size, 0LL);
    }
    return std::all_of(needed.begin(), needed.end(), [&](const auto& each) {
        long long free = 0;
        bool is_thin = false;
        // Free space is in bytes, the need in KB. If the server can't tell the free space, the
        // restore isn't held up by it.
        if (each.second == 0 || !session.GetFreeSpace(each.first, free, is_thin) || free / 1024 >= each.second)
            return true;
        JOB_MESSAGE(context, is_thin ? JOB_WARNING : texts_.type,
                    "VMLog: Datastore %s has no room for the whole disks of VM:%s: they need %lld MB more than it gets "
                    "back, and %lld MB are free.\n",
                    each.first.c_str(), target_vm_.c_str(), each.second / 1024, free / 1024 / 1024);
        return is_thin;
    });
}

// Replaces the disks that stand for `devices` and puts new ones in their places. The order
// matters: the snapshot ends, the old disks go, which frees their slots and names, and then the
// new ones are added and noted in the map.
bool MachineRestore::make_disks(bpContext* context, CWebSerWrapper& session, const std::vector<VMDiskDevice>& devices) {
    std::map<int, bool> replaced;
    std::set<std::string> names;                // that are taken
    std::map<std::string, std::string> folders; // of the new disks, by their UUIDs in the backup
    for (const VMDiskDevice& device : devices) folders[device.uuid] = folder_;
    for (const VMDiskDevice& disk : disks_) {
        const VMDiskDevice* origin = find_origin(disk);
        const bool is_replaced = origin && folders.count(origin->uuid), is_deleted = is_replaced && is_own(disk);
        // A disk that only sits in a slot that is needed is detached as well, but its file is
        // kept, because the backup has no copy of it.
        if (is_replaced || find(devices, has_slot_of(disk))) replaced[disk.device_key] = is_deleted;
        if (is_replaced) folders[origin->uuid] = folder_of(disk.file_name);
        // Files that stay keep their names; that of a deleted one can be used again.
        if (!is_deleted) names.insert(disk.file_name);
    }
    if (!end_snapshot(context) || !remove_disks(context, session, replaced)) return false;

    // A file that no machine has any more may lie there under the usual name.
    const std::string of_job = "_" + std::to_string(get_job_number(context, bVarJobId));
    std::vector<VMDiskDevice> made;
    auto make = [&](const std::string& mark) {
        made = devices;
        for (VMDiskDevice& device : made) {
            // The number is the disk's index in the backup, so names stay the same from one
            // restore to the next: "web.vmdk", "web_1.vmdk", "web_2.vmdk". If one is taken, it
            // counts on from there.
            auto number = find(devices_, [&](const auto& each) { return each.uuid == device.uuid; }) - devices_.data();
            do {
                device.file_name =
                    folders[device.uuid] + target_vm_ + mark + (number ? "_" + std::to_string(number) : "") + ".vmdk";
                number++;
            } while (!names.insert(device.file_name).second);
        }
        return session.AddVMNeedDisks(made);
    };
    tell(context, JOB_INFO, texts_.adding_disks, target_vm_);
    // The second try puts the number of the restore's job into the names, such as "web_57.vmdk"
    // and "web_57_1.vmdk", and starts again from the devices as they were passed.
    if (!make("") && !make(of_job)) return fail(context, texts_.no_disks, target_vm_);
    // The server gives the new disks their UUIDs, so they are known only after this.
    if (!read_disks(context, session)) return false;
    for (const VMDiskDevice& device : made) {
        map_[device.uuid] = device.file_name;
        // Records under this name are about an older file. They have to go before begin_file,
        // which would keep an old change id.
        for (const std::string& kind : {CHANGE_ID, HOLDS}) map_.erase(kind + device.file_name);
        begin_file(device.file_name);
        // Lets find_origin lead from the new disk back to the one of the backup, in later restores
        // too.
        if (const VMDiskDevice* disk = find_disk(device.file_name)) map_[MADE + disk->uuid] = device.uuid;
    }
    tell(context, JOB_INFO, texts_.saving_map, target_vm_);
    return save_map(context);
}

// --- The snapshot --------------------------------------------------------------------------------------------------------------------

bool MachineRestore::take_snapshot(bpContext* context, CWebSerWrapper& session) {
    tell(context, JOB_INFO, texts_.taking_snapshot, target_vm_, snapshot_);
    // Before the snapshot for the same reason as in note_changes: the mark tells whose it is if
    // this job can't remove it.
    ReplaceFile(mark_, snapshot_);
    has_snapshot_ = session.CreateVMSnapshot(snapshot_);
    if (has_snapshot_) return true;
    session.SetNeedDelSnap(true); // the server may have gone on making it
    return fail(context, texts_.no_snapshot, target_vm_, snapshot_);
}

bool MachineRestore::end_snapshot(bpContext* context) {
    if (!has_snapshot_) return true;
    // Cleared first, so that a failure below doesn't lead to a second attempt when finish() comes.
    has_snapshot_ = false;
    tell(context, JOB_INFO, texts_.reverting, target_vm_, snapshot_);
    tell(context, JOB_INFO, texts_.reverting_snapshot, snapshot_);
    const std::unique_ptr<CWebSerWrapper> session = open_session(context);
    if (session) {
        session->SetNeedDelSnap(false); // as long as the machine hasn't gone back to it
        session->SetNewSnapName(snapshot_);
    }
    if (!session || !session->RevertVMSnapshot()) {
        // start_disk then refuses the other disks of this machine.
        is_prepared_ = false;
        return fail(context, texts_.revert_failed, target_vm_); // it can't be used like this
    }
    tell(context, JOB_INFO, texts_.reverted, target_vm_);
    tell(context, JOB_INFO, texts_.removing_snapshot, target_vm_, snapshot_);
    if (session->RemoveVMSnapshot()) {
        tell(context, JOB_INFO, texts_.removed_snapshot, target_vm_, snapshot_);
        // Only once the snapshot is gone; otherwise the mark has to stay for the next backup.
        unlink(mark_.c_str());
        return true;
    }
    tell_left_snapshot(context, snapshot_, target_vm_);
    return false;
}

// --- Items -----------------------------------------------------------------------------------------------------------------------------

bool MachineRestore::start_disk(bpContext* context, CWebSerWrapper& session, const std::string& vm,
                                const std::string& uuid, BackupItem& item) {
    // Disks come one by one, and a new machine name starts a new machine. All that is done once
    // for a machine hangs on this.
    const bool is_first = vm_ != vm;
    if (is_first) {
        // Has to come before the members are set anew: it works with the old names, and written_
        // points into devices_, which read_state refills.
        finish(context); // the machine before
        vm_ = vm;
        target_vm_ = target == 'N' ? new_vm : vm;
        snapshot_ = FormatString(texts_.snapshot, target_vm_.c_str(), get_job_number(context, bVarJobId));
        mark_ = restore_mark(policy_path, target_vm_, get_job_number(context, bVarJobId));
        target_ = {};
        disks_done_ = 0;
        written_.clear();
        // Set again only after all steps of the preparation, so if one fails, the machine's other
        // disks are refused above.
        is_prepared_ = false;
        if (!is_plain_name(target_vm_)) return fail(context, texts_.missing_new, target_vm_);
        if (!read_state(context)) return false;
    } else if (!is_prepared_) {
        return false; // its first disk said why; this one would go into whatever is there
    }
    const VMDiskDevice* device = find(devices_, [&](const auto& each) { return each.uuid == uuid; });
    auto sectors = std::find_if(sectors_.begin(), sectors_.end(), [&](const auto& each) { return each.uuid == uuid; });
    if (!device || sectors == sectors_.end()) {
        // Without this the next disk would count as a later one of a machine that was never
        // prepared, and would be refused.
        if (is_first) vm_.clear(); // the next one prepares the machine
        return fail(context, is_first ? texts_.disk_unknown : texts_.disk_unknown_again, vm);
    }

    session.SetJob(context);
    session.SetVMParam(new_host, new_datacenter, target_vm_);
    session.SetVM(target_);
    session.SetPoolName(new_pool);
    session.SetNeedDelSnap(false); // it stays until the last disk
    if (!login(context, session)) return false;
    if (is_first) {
        const bool makes_machine = target == 'N' && level == 'F';
        if (!(makes_machine ? make_machine(context, session) : take_machine(context, session))) return false;
        // From here on later sessions get the machine's reference, so they don't have to find it
        // by its name again.
        target_ = session.vm();
        if (makes_machine) map_[MACHINE] = session.vm_note();
        if (!stop_tracking(context, session)) return false;
        is_prepared_ = true;
    }
    // There may be no snapshot although this isn't the first disk: place_disk ends it to make or
    // enlarge a disk.
    if (!place_disk(context, session, *device) || (!has_snapshot_ && !take_snapshot(context, session))) return false;
    session.SetNewSnapName(snapshot_);
    std::string vm_reference, snapshot_reference;
    if (!session.GetVMRefInfo(vm_reference, snapshot_reference))
        tell(context, JOB_INFO, texts_.no_references, target_vm_);
    const std::string references = FormatString(texts_.references, target_vm_.c_str(), snapshot_.c_str(),
                                                vm_reference.c_str(), snapshot_reference.c_str());
    JOB_MESSAGE(context, JOB_INFO, "%s", references.c_str());

    // Noted and saved before the caller gets the item and writes, so that a restore that breaks
    // off leaves its trace.
    begin_file(map_[uuid]);
    if (!save_map(context)) return false;

    item = BackupItem();
    item.uuid = uuid;
    item.vmxspec = "moref=" + vm_reference;
    item.snapshot_reference = snapshot_reference;
    item.vmdk_file = map_[uuid];
    item.sectors = *sectors;
    return true;
}

void MachineRestore::end_disk(bpContext* context, const BackupItem& item, bool is_whole) {
    // A disk that didn't come through keeps its null entry, and with it the record that a restore
    // of it was begun.
    if (is_whole) written_[item.vmdk_file] = find(devices_, [&](const auto& each) { return each.uuid == item.uuid; });
    // Disks that failed count too. If fewer come than the backup has, finish() is called by the
    // first disk of the next machine or from outside.
    if (++disks_done_ == sectors_.size()) finish(context);
}

void MachineRestore::finish(bpContext* context) {
    // Moved to a local, so the hold ends when this function returns and not before: no other job
    // gets at the machine while its snapshot goes and tracking is switched on. A second call finds
    // nothing left to do.
    const std::shared_ptr<const void> until_the_end = std::move(hold_);
    if (has_snapshot_ && level == 'F' && target == 'N' && disks_done_ < sectors_.size()) {
        JOB_MESSAGE(context, JOB_ERROR, "VMLog: Only %d of the %d disks of VM:%s are restored: the others are empty.\n",
                    static_cast<int>(disks_done_), static_cast<int>(sectors_.size()), target_vm_.c_str());
    }
    const bool is_over = !has_snapshot_ || end_snapshot(context);
    if (!is_untracked_) return;
    // Cleared before the map is saved below, or save_map would write the marks instead of the new
    // change ids.
    is_untracked_ = false;
    const std::unique_ptr<CWebSerWrapper> session = open_session(context);
    const bool is_tracked = session && session->ConfigVM_CBT(true);
    // Tracking has to be on before note_changes takes its snapshot, which is where the change ids
    // come from. If a step fails, the map isn't saved again, and the file still says that the
    // disks were written to.
    if (is_over && is_tracked && note_changes(*session)) {
        note_written();
        save_map(context);
        return;
    }
    JOB_MESSAGE(
        context, JOB_WARNING,
        "VMLog: It can't be found out what VM:%s writes after this restore: only a Full can be restored over it "
        "next, and its backups may hold whole disks until the next Full.\n",
        target_vm_.c_str());
}
