// One virtual machine, saved while it runs: a snapshot holds its disks still, changed-block tracking tells what to read of
// them. After the disks go three state files, without which they can't be restored. A machine that fails is left, and the
// next one taken; the job then ends as failed, and the marks for the next Incremental stay where they were.
#include <fcntl.h>
#include <unistd.h>

#include <cstring>

#include "plugins/vmware/vm_node.h"
#include "plugins/vsphere/jobs/build.h"
#include "plugins/vsphere/left_snapshots.h"
#include "plugins/vsphere/state_files.h"

// Saves one machine in steps that its caller drives. The first startBackupFile() runs prepare(),
// which logs in, makes the snapshot and lists the disks in items_; that call and later ones hand
// out a disk, and after the disks one state file each. endBackupFile() moves state on and answers
// bRC_More while something is left. The bytes of the state files go through the pluginIo methods
// here, on the path in strFile. Failures of the machine meet in give_up(), and the destructor
// takes the snapshot away. The states are passed as NEW, DISKS, STATE_FILES, DONE, not in the
// order of their numbers.
enum VmState : int { NEW = 0, DISKS = 1, DONE = 2, STATE_FILES = 3 };

// A name that yields both strDCName and strHostName is a machine. One that lacks either is taken
// for the folder of state files, and strFile then holds the folder's name until createFile() makes
// a full path of it.
vm_node_t::vm_node_t(const char* name, vmware_node_t* parent) : machine_node_t(name, parent, build::read_fields(name)) {
    if (!strDCName.empty() && !strHostName.empty()) return;
    is_state_file_ = true; // the folder of a policy
    strFile = strVMName.empty() ? name : strVMName;
    PLUGIN_LOG(PL_DEBUG, "strFile=%s", strFile.c_str());
}

// snapshot_ is set only after CreateVMSnapshot() succeeded, so an empty one means there is nothing
// to remove. file_ is still open here only if pluginIoClose() didn't come.
vm_node_t::~vm_node_t() {
    disk_.reset(); // before the snapshot under it goes
    if (file_ >= 0) close(file_);
    if (snapshot_.empty() || session_->RemoveVMSnapshot()) return;
    session_->SetNeedDelSnap(false); // it has just been tried
    tell_left_snapshot(job_, snapshot_, strVMName);
}

bool vm_node_t::login(vmware_fd_context_t* context) {
    PLUGIN_LOG(PL_INFO, "Login VMWare Webservice by username: %s.", context->strUser.c_str());
    if (session_->LoginVMHost(context->strServiceUrl, context->strEsxHostIP, context->strUser, context->strPwd))
        return true;
    JOB_MESSAGE(context->context, JOB_FATAL, "VMLog: Login VMWare Webservice failed.\n");
    PLUGIN_LOG(
        PL_ERROR,
        "VMLog: Login VMWare Webservice failed by username %s.Please check your username and password are correct.",
        context->strUser.c_str());
    return false;
}

// --- Preparation --------------------------------------------------------------------------------------------------------------

// The machine can't be saved; the next one is taken.
bRC vm_node_t::give_up(vmware_fd_context_t* context) {
    // Leaving NEW keeps startBackupFile() from preparing the machine again. The answer is bRC_OK
    // although the machine failed, so callers must look at vm_failed. A snapshot already made
    // stays until the destructor runs.
    state = DISKS;
    context->vm_failed = true;
    context->job_end.item_failed();
    context->current_node = parent;
    return bRC_OK;
}

// What to read of one disk: all of a Full's, else what changed since the last backup or the last Full.
void vm_node_t::choose_sectors(vmware_fd_context_t* context, VMDKInfo& disk, const std::vector<VMDKInfo>& stored) {
    bpContext* job = context->context;
    // "*" asks for the whole disk, another value for what changed since that mark. The level told
    // to the job follows this id: an Incremental whose disk gets "*" is told as a Full.
    const std::string change_id = choose_change_id(disk, stored, context->job_level);
    const char* level = change_id == "*"            ? "VMLog: Full backup.\n"
                        : context->job_level == 'I' ? "VMLog: Inc backup.\n"
                                                    : "VMLog: Diff backup.\n";
    JOB_MESSAGE(job, JOB_INFO, "%s", level);
    std::string capacity;
    format_capacity(disk.capacity * 1024, capacity);
    JOB_MESSAGE(job, JOB_INFO, "VMLog: DeviceKey=%d ChangeId=%s.\n", disk.device_key, change_id.c_str());
    JOB_MESSAGE(job, JOB_INFO, "VMLog: VMDK File=%s.\n", disk.file_name.c_str());
    JOB_MESSAGE(job, JOB_INFO, "VMLog: VMDK UUID=%s.\n", disk.uuid.c_str());
    JOB_MESSAGE(job, JOB_INFO, "VMLog: VMDK Capacity=%s.\n", capacity.c_str());

    VMDKSectorInfo& sectors = item_.sectors;
    if (session_->GetNeedBakVddkSector(disk.device_key, disk.capacity, change_id, sectors)) {
        JOB_MESSAGE(job, JOB_INFO, "VMLog:\tVMDK: [startOffset:%lld length:%lld change sector size:%d].\n",
                    sectors.start_offset, sectors.length, static_cast<int>(sectors.extents.size()));
    } else {
        PLUGIN_LOG(PL_DEBUG, "GetNeedBakVddkSector failed.");
        JOB_MESSAGE(job, JOB_INFO, "VMLog: Can't get disk change info. Full backup disk.\n");
        // disk_node_t looks at this flag when it opens the disk: only with it false may a Full
        // leave out zeros. It also makes note_chain() below get "*", so that the disk isn't noted
        // under a change id whose changes couldn't be had.
        item_.change_info_valid = false;
    }
    note_chain(disk, item_.change_info_valid ? change_id : "*");
}

bRC vm_node_t::prepare(vmware_fd_context_t* context) {
    bpContext* job = context->context;
    const char* vm = strVMName.c_str();
    JOB_MESSAGE(job, JOB_INFO, "VMLog: Backup VM:%s.\n", vm);
    // The name becomes part of file paths and of the snapshot's name, so it is checked before
    // either is built.
    if (!is_plain_name(strVMName)) {
        JOB_MESSAGE(job, JOB_ERROR, "VMLog: VM:%s does not exist!\n", vm);
        return give_up(context);
    }
    session_->SetJob(job);
    session_->SetVMParam(strHostName, strDCName, strVMName);
    PLUGIN_LOG(PL_DEBUG, "SetVMParam hostname:%s,dcname:%s.", strHostName.c_str(), strDCName.c_str());
    // The order counts: the .vmx must stay last, because its path is taken below with back(). The
    // first member is the path with the policy's name in place of the base path: with policy P and
    // base /b/data/P, the file /b/data/P/x.vmx becomes P/x.vmx.
    for (const char* ending : {"_vmdksector.info", "_vmdisk.info", ".vmx"}) {
        const std::string path = state_path(context, ending);
        state_files_.push_back({context->strPolicyName + path.substr(context->strPolicyBasePath.size()), path});
    }
    if (!login(context)) {
        // Unlike give_up(), this returns bRC_Error and leaves current_node alone, so no next
        // machine is chosen here. item_failed() still counts the failure for the job's end.
        context->vm_failed = false;
        context->job_end.item_failed();
        state = FAILED;
        return bRC_Error;
    }
    if (!find_machine(context)) {
        JOB_MESSAGE(job, JOB_ERROR, "VMLog: VM:%s does not exist!\n", vm);
        PLUGIN_LOG(PL_ERROR, "The Virtual Machine:%s to backup does not exist!", vm);
        return give_up(context);
    }
    if (!claim_machine(context)) return give_up(context);
    // Comes before this job makes its own snapshot, which therefore can't be among those removed.
    remove_left_snapshots(job, *session_, context->strPolicyBasePath, strVMName);

    const std::string vmx = state_files_.back().strFileInfo;
    PLUGIN_LOG(PL_INFO, "Download the Vmx file of the Virtual Machine<%s>.vmxfilepath:%s.", vm, vmx.c_str());
    if (!session_->DownloadVmxFile(vmx)) {
        JOB_MESSAGE(job, JOB_ERROR, "VMLog: Download the Vmx file of the VM <%s> failed.\n", vm);
        PLUGIN_LOG(PL_ERROR, "Download the Vmx file of the Virtual Machine<%s> failed. Save Path:%s.", vm, vmx.c_str());
        return give_up(context);
    }
    // Only a Full turns tracking on; the other levels take it as they find it. It has to precede
    // CreateVMSnapshot(), since vSphere begins to track a running machine's disks with the next
    // snapshot.
    if (context->job_level == 'F') {
        JOB_MESSAGE(job, JOB_INFO, "VMLog: Enable CBT for VM:%s.\n", vm);
        PLUGIN_LOG(PL_INFO, "Open the Virtual Machine:%s Changed block tracking.", vm);
        if (!session_->ConfigVM_CBT(true)) {
            JOB_MESSAGE(job, JOB_ERROR, "VMLog: Reset CBT for VM:%s failed.\n", vm);
            PLUGIN_LOG(PL_ERROR, "Open the Virtual Machine:%s Changed block tracking failed.", vm);
            return give_up(context);
        }
    }

    const std::string snapshot = strVMName + "_dozuze_bk_snap_" + std::to_string(context->JobId);
    JOB_MESSAGE(job, JOB_INFO, "VMLog: Create snapshot:%s.\n", snapshot.c_str());
    if (!session_->CreateVMSnapshot(snapshot)) {
        JOB_MESSAGE(job, JOB_ERROR, "VMLog: Create snapshot:%s failed.\n", snapshot.c_str());
        PLUGIN_LOG(PL_ERROR, "Create snapshot %s failed.", snapshot.c_str());
        return give_up(context);
    }
    // From here on the destructor removes the snapshot, also after each give_up() below. It has no
    // context to ask, so job_ is kept for its report.
    snapshot_ = snapshot;
    job_ = job;
    if (!session_->GetVM_VMDiskDevice(devices_)) {
        JOB_MESSAGE(job, JOB_ERROR, "VMLog: Get disk device info failed.\n");
        PLUGIN_LOG(PL_ERROR, "Get the Virtual Machine:%s disk device information failed.", vm);
        return give_up(context);
    }
    std::string vm_reference, snapshot_reference;
    if (!session_->GetInfoForVddkBackup(vm_reference, snapshot_reference, snapshot_disks_)) {
        JOB_MESSAGE(job, JOB_ERROR, "VMLog: Get the VM:%s VmxSpec SnapRef and disk info failed.\n", vm);
        PLUGIN_LOG(PL_ERROR,
                   "Get the Virtual Machine:%s vmRef and disk sector information "
                   "failed.strSnapShot:%s.strVmxSpec:%s.strSnapRef:%s.\n",
                   vm, snapshot.c_str(), vm_reference.c_str(), snapshot_reference.c_str());
        return give_up(context);
    }
    choose_disks(context);

    PLUGIN_LOG(PL_INFO, "Read Snaphost vmdk information from path:%s.", context->strPolicyBasePath.c_str());
    const std::vector<VMDKInfo> stored =
        read_marks(context->strPolicyBasePath, strVMName, get_job_text(job, bVarPrevJobName));
    for (VMDKInfo& disk : snapshot_disks_) {
        // item_ is a member that choose_sectors() fills in. Without a fresh one, a
        // change_info_valid cleared for one disk would hold for the disks after it.
        item_ = BackupItem();
        item_.vmxspec = "moref=" + vm_reference;
        item_.snapshot_reference = snapshot_reference;
        item_.vmdk_file = disk.file_name;
        item_.uuid = item_.sectors.uuid = disk.uuid;
        choose_sectors(context, disk, stored);
        // Must follow choose_sectors(), which fills in the extents. sector_infos_ and items_ grow
        // in step, in the order of snapshot_disks_.
        sector_infos_.push_back(item_.sectors);
        items_.push_back(item_);
    }
    state = DISKS;
    return bRC_OK;
}

// --- The walk -------------------------------------------------------------------------------------------------------------------

bRC vm_node_t::startBackupFile(vmware_fd_context_t* context, save_pkt* sp) {
    // Cleared at each start, so that vm_failed tells of the current item alone when
    // endBackupFile() looks at it.
    context->vm_failed = false;
    PLUGIN_LOG(PL_DEBUG, "startBackupNode_VMNode state = %d.", state);
    if (state == NEW) {
        bRC result = prepare(context);
        // prepare() answers bRC_OK also when it gave the machine up; without the look at
        // vm_failed, the code below would go on with the disks. After a good preparation the same
        // call hands out the first disk.
        if (result != bRC_OK || context->vm_failed) return result;
    }
    if (state == DISKS) {
        if (items_.empty()) {
            JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: VM no disk vmdk file to backup. \n");
            PLUGIN_LOG(PL_ERROR, "No BackupItem Find.");
            return give_up(context);
        }
        const BackupItem& next = items_.front();
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Backup VMDK File: %s. \n", next.vmdk_file.c_str());
        PLUGIN_LOG(PL_DEBUG,
                   "VMLog: BackupItem Info: vmxspec:%s snapref:%s uuid:%s totallengh:%lld change_sector_size:%d.\n",
                   next.vmxspec.c_str(), next.snapshot_reference.c_str(), next.uuid.c_str(), next.sectors.length,
                   static_cast<int>(next.sectors.extents.size()));
        start_disk(context);
        return bRC_OK;
    }
    if (state != STATE_FILES || state_files_.empty()) return bRC_Error;
    // pluginIoOpen() opens this path, so it is copied before the entry is erased.
    strFile = state_files_.front().strFileInfo;
    // Kept in a member because describe_item() puts pointers to its characters into the packet; a
    // local string would be gone when they are read.
    item_name_ = "/@VMWARE/" + context->strEsxHostIP + "/" + state_files_.front().strFileName;
    state_files_.erase(state_files_.begin());
    PLUGIN_LOG(PL_DEBUG, "backupConfigFile=%s", strFile.c_str());
    describe_item(sp, item_name_);
    return bRC_OK;
}

bRC vm_node_t::endBackupFile(vmware_fd_context_t* context) {
    PLUGIN_LOG(PL_DEBUG, "endBackupNode_VMNODE state = %d.", state);
    if (state == NEW) return bRC_OK;
    if (state == DISKS) {
        // The disk's node goes before the machine's next step. save_state() waits for the last
        // disk, since closing a disk can still replace its extents through set_extents().
        disk_.reset();
        if (!context->vm_failed && !items_.empty()) return bRC_More;
        if (!context->vm_failed && save_state(context)) {
            state = STATE_FILES;
            return bRC_More;
        }
        return give_up(context);
    }
    if (state == STATE_FILES && context->vm_failed) return give_up(context);
    // startBackupFile() has already taken the current file off the list. With three files the ends
    // see 2, 1 and 0 left: two answer bRC_More, and the third makes the machine DONE.
    if (state == STATE_FILES && !state_files_.empty()) return bRC_More;
    context->current_node = parent;
    if (state != STATE_FILES) return bRC_Error;
    state = DONE;
    context->vm_succeeded = true;
    return bRC_OK;
}

// --- State files ----------------------------------------------------------------------------------------------------------------

static bRC answer(vmware_fd_context_t* context, io_pkt* io, ssize_t status) {
    io->status = static_cast<int>(status);
    // errno is read before anything is logged, since logging may change it.
    io->io_errno = status < 0 ? errno : 0;
    if (status >= 0) return bRC_OK;
    PLUGIN_LOG(PL_ERROR, "read finish or Err");
    // Only a backup marks the machine as failed here; in a restore the error stays with the file,
    // in the packet and the answer.
    if (context->job_type == JOB_BACKUP) {
        context->vm_failed = true;
        context->job_end.item_failed();
    }
    return bRC_Error;
}

bRC vm_node_t::pluginIoOpen(vmware_fd_context_t* context, io_pkt* io) {
    PLUGIN_LOG(PL_DEBUG, "OpenConfigfile=%s", strFile.c_str());
    int flags = context->job_type == JOB_BACKUP ? O_RDONLY : O_WRONLY | O_CREAT | O_TRUNC;
    // O_NOFOLLOW makes the opening fail if the path ends in a symbolic link. The mode 0644 matters
    // only to a restore, whose flags can create the file.
    file_ = open(strFile.c_str(), flags | O_NOFOLLOW | O_CLOEXEC, 0644);
    bRC result = answer(context, io, file_ < 0 ? -1 : 0);
    if (file_ < 0) PLUGIN_LOG(PL_ERROR, "open Error");
    return result;
}

bRC vm_node_t::pluginIoRead(vmware_fd_context_t* context, io_pkt* io) {
    return answer(context, io, read(file_, io->buf, static_cast<size_t>(io->count)));
}

bRC vm_node_t::pluginIoWrite(vmware_fd_context_t* context, io_pkt* io) {
    ssize_t written = write(file_, io->buf, static_cast<size_t>(io->count));
    // A short write is no error to write() and leaves errno unset, so both are set by hand: 4096
    // bytes written of 65536 are answered as -1 with ENOSPC, and a cut-off file isn't taken for a
    // whole one.
    if (written >= 0 && written != io->count) { // a full disk
        written = -1;
        errno = ENOSPC;
    }
    return answer(context, io, written);
}

bRC vm_node_t::pluginIoClose(vmware_fd_context_t* context, io_pkt* io) {
    int result = file_ >= 0 ? close(file_) : 0;
    // Forgotten even if close() failed, because the destructor would otherwise close the number a
    // second time.
    file_ = -1;
    return answer(context, io, result);
}
