// One virtual machine, saved while it runs: a snapshot holds its disks still, changed-block tracking tells what to read of
// them. After the disks go three state files, without which they can't be restored. A machine that fails is left, and the
// next one taken; the job then ends as failed, and the marks for the next Incremental stay where they were.
#include <fcntl.h>
#include <unistd.h>

#include <cstring>

#include "plugins/vmware/nodes.h"
#include "plugins/vsphere/state_files.h"

enum VmState : int { NEW = 0, DISKS = 1, DONE = 2, STATE_FILES = 3 };

vm_node_t::vm_node_t(const char* name, vmware_node_t* parent) : vmware_node_t(name, 3, parent) {
    std::vector<std::string> fields;
    parsePluginOption(name, fields);
    fields.resize(3);
    strVMName = fields[0];
    strDCName = fields[1];
    strHostName = fields[2];
    PLUGIN_LOG(PL_DEBUG, "vm_node_t name:%s.", name);
    if (!strDCName.empty() && !strHostName.empty()) return;
    is_state_file_ = true; // the folder of a policy
    strFile = strVMName.empty() ? name : strVMName;
    PLUGIN_LOG(PL_DEBUG, "strFile=%s", strFile.c_str());
}

vm_node_t::~vm_node_t() {
    disk_.reset(); // before the session removes the snapshot under it
    if (file_ >= 0) close(file_);
}

std::string vm_node_t::state_path(const vmware_fd_context_t* context, const std::string& vm, int job,
                                  const char* ending) const {
    return context->strPolicyBasePath + "/" + vm + (job ? "_" + std::to_string(job) : "") + ending;
}

bool vm_node_t::login(vmware_fd_context_t* context) {
    PLUGIN_LOG(PL_INFO, "Login VMWare Webservice by username: %s.", context->strUser.c_str());
    if (session_.LoginVMHost(context->strServiceUrl, context->strEsxHostIP, context->strUser, context->strPwd))
        return true;
    JOB_MESSAGE(context->context, JOB_FATAL, "VMLog: Login VMWare Webservice failed.\n");
    PLUGIN_LOG(
        PL_ERROR,
        "VMLog: Login VMWare Webservice failed by username %s.Please check your username and password are correct.",
        context->strUser.c_str());
    return false;
}

void vm_node_t::set_extents(const std::string& uuid, std::vector<ChangeSector> extents) {
    for (VMDKSectorInfo& disk : sector_infos_) {
        if (disk.uuid == uuid) disk.extents = std::move(extents);
    }
}

// --- Preparation --------------------------------------------------------------------------------------------------------------

void vm_node_t::initConfigInfo(vmware_fd_context_t* context) {
    session_.SetVMParam(strHostName, strDCName, strVMName);
    PLUGIN_LOG(PL_DEBUG, "SetVMParam hostname:%s,dcname:%s.", strHostName.c_str(), strDCName.c_str());
    for (const char* ending : {"_vmdksector.info", "_vmdisk.info", ".vmx"}) {
        std::string path = state_path(context, strVMName, static_cast<int>(context->JobId), ending);
        state_files_.push_back({context->strPolicyName + path.substr(context->strPolicyBasePath.size()), path});
    }
}

// The machine can't be saved; the next one is taken.
bRC vm_node_t::give_up(vmware_fd_context_t* context) {
    state = DISKS;
    context->vm_failed = true;
    context->job_end.item_failed();
    context->current_node = parent;
    return bRC_OK;
}

// Snapshots that jobs of this host left behind when the daemon or the host went down. Such a job fetched the machine's
// configuration file first, and runs no longer.
void vm_node_t::remove_old_snapshots(vmware_fd_context_t* context) {
    const std::string start = strVMName + "_dozuze_bk_snap_";
    std::vector<std::string> names;
    session_.GetSnapshotNames(names);
    for (const std::string& name : names) {
        if (name.compare(0, start.size(), start) != 0) continue;
        int job = atoi(name.c_str() + start.size());
        if (job <= 0 || !daemon_functions->CheckParentJobEnd(static_cast<uint32_t>(job)) ||
            !IsFileExsit(state_path(context, strVMName, job, ".vmx")))
            continue;
        session_.SetNewSnapName(name);
        if (session_.RemoveVMSnapshot())
            JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Removed snapshot:%s of a broken-off job.\n", name.c_str());
        session_.SetVMParam(strHostName, strDCName, strVMName); // which a removal forgets
        session_.SetNewSnapName("");
    }
}

// What to read of one disk: all of a Full's, else what changed since the last backup or the last Full.
void vm_node_t::choose_sectors(vmware_fd_context_t* context, VMDKInfo& disk, const std::vector<VMDKInfo>& stored) {
    bpContext* job = context->context;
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
    if (session_.GetNeedBakVddkSector(disk.device_key, disk.capacity, change_id, sectors)) {
        JOB_MESSAGE(job, JOB_INFO, "VMLog:\tVMDK: [startOffset:%lld length:%lld change sector size:%d].\n",
                    sectors.start_offset, sectors.length, static_cast<int>(sectors.extents.size()));
    } else {
        PLUGIN_LOG(PL_DEBUG, "GetNeedBakVddkSector failed.");
        JOB_MESSAGE(job, JOB_INFO, "VMLog: Can't get disk change info. Full backup disk.\n");
        item_.change_info_valid = false;
    }
}

bRC vm_node_t::prepare(vmware_fd_context_t* context) {
    bpContext* job = context->context;
    const char* vm = strVMName.c_str();
    JOB_MESSAGE(job, JOB_INFO, "VMLog: Backup VM:%s.\n", vm);
    if (!is_plain_name(strVMName)) {
        JOB_MESSAGE(job, JOB_ERROR, "VMLog: VM:%s does not exist!\n", vm);
        return give_up(context);
    }
    initConfigInfo(context);
    if (!login(context)) {
        context->vm_failed = false;
        context->job_end.item_failed();
        state = FAILED;
        return bRC_Error;
    }
    if (!session_.IsVMExist()) {
        JOB_MESSAGE(job, JOB_ERROR, "VMLog: VM:%s does not exist!\n", vm);
        PLUGIN_LOG(PL_ERROR, "The Virtual Machine:%s to backup does not exist!", vm);
        return give_up(context);
    }
    remove_old_snapshots(context);

    const std::string vmx = state_files_.back().strFileInfo;
    PLUGIN_LOG(PL_INFO, "Download the Vmx file of the Virtual Machine<%s>.vmxfilepath:%s.", vm, vmx.c_str());
    if (!session_.DownloadVmxFile(vmx)) {
        JOB_MESSAGE(job, JOB_ERROR, "VMLog: Download the Vmx file of the VM <%s> failed.\n", vm);
        PLUGIN_LOG(PL_ERROR, "Download the Vmx file of the Virtual Machine<%s> failed. Save Path:%s.", vm, vmx.c_str());
        return give_up(context);
    }
    if (context->job_level == 'F') {
        JOB_MESSAGE(job, JOB_INFO, "VMLog: Enable CBT for VM:%s.", vm);
        PLUGIN_LOG(PL_INFO, "Open the Virtual Machine:%s Changed block tracking.", vm);
        if (!session_.ConfigVM_CBT(true)) {
            JOB_MESSAGE(job, JOB_ERROR, "VMLog: Reset CBT for VM:%s failed.\n", vm);
            PLUGIN_LOG(PL_ERROR, "Open the Virtual Machine:%s Changed block tracking failed.", vm);
            return give_up(context);
        }
    }

    const std::string snapshot = strVMName + "_dozuze_bk_snap_" + std::to_string(context->JobId);
    JOB_MESSAGE(job, JOB_INFO, "VMLog: Create snapshot:%s.\n", snapshot.c_str());
    if (!session_.CreateVMSnapshot(snapshot)) {
        JOB_MESSAGE(job, JOB_ERROR, "VMLog: Create snapshot:%s failed.\n", snapshot.c_str());
        PLUGIN_LOG(PL_ERROR, "Create snapshot %s failed.", snapshot.c_str());
        return give_up(context);
    }
    if (!session_.GetVM_VMDiskDevice(devices_)) {
        JOB_MESSAGE(job, JOB_ERROR, "VMLog: Get disk device info failed.\n");
        PLUGIN_LOG(PL_ERROR, "Get the Virtual Machine:%s disk device information failed.", vm);
        return give_up(context);
    }
    std::string vm_reference, snapshot_reference;
    if (!session_.GetInfoForVddkBackup(vm_reference, snapshot_reference, snapshot_disks_)) {
        JOB_MESSAGE(job, JOB_ERROR, "VMLog: Get the VM:%s VmxSpec SnapRef and disk info failed.\n", vm);
        PLUGIN_LOG(PL_ERROR,
                   "Get the Virtual Machine:%s vmRef and disk sector information "
                   "failed.strSnapShot:%s.strVmxSpec:%s.strSnapRef:%s.\n",
                   vm, snapshot.c_str(), vm_reference.c_str(), snapshot_reference.c_str());
        return give_up(context);
    }

    std::vector<VMDKInfo> stored;
    const std::string memory = state_path(context, strVMName, 0, "_vmdk.info");
    PLUGIN_LOG(PL_INFO, "Read Snaphost vmdk information from path:%s.", memory.c_str());
    ReadSnapVMDKInfo(memory, stored);
    for (VMDKInfo& disk : snapshot_disks_) {
        item_ = BackupItem();
        item_.vmxspec = "moref=" + vm_reference;
        item_.snapshot_reference = snapshot_reference;
        item_.vmdk_file = disk.file_name;
        item_.uuid = item_.sectors.uuid = disk.uuid;
        choose_sectors(context, disk, stored);
        sector_infos_.push_back(item_.sectors);
        items_.push_back(item_);
    }
    state = DISKS;
    return bRC_OK;
}

// --- The walk -------------------------------------------------------------------------------------------------------------------

bRC vm_node_t::startBackupFile(vmware_fd_context_t* context, save_pkt* sp) {
    context->vm_failed = false;
    PLUGIN_LOG(PL_DEBUG, "startBackupNode_VMNode state = %d.", state);
    if (state == NEW) {
        bRC result = prepare(context);
        if (result != bRC_OK || context->vm_failed) return result;
    }
    if (state == DISKS) {
        if (items_.empty()) {
            JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: VM no disk vmdk file to backup. \n");
            PLUGIN_LOG(PL_ERROR, "No BackupItem Find.");
            return give_up(context);
        }
        item_ = std::move(items_.front());
        items_.erase(items_.begin());
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Backup VMDK File: %s. \n", item_.vmdk_file.c_str());
        disk_ = std::make_unique<file_node_t>(item_.uuid.c_str(), &item_, this);
        context->current_node = disk_.get();
        return bRC_OK;
    }
    if (state != STATE_FILES || state_files_.empty()) return bRC_Error;
    strFile = state_files_.front().strFileInfo;
    item_name_ = "/@VMWARE/" + context->strEsxHostIP + "/" + state_files_.front().strFileName;
    state_files_.erase(state_files_.begin());
    PLUGIN_LOG(PL_DEBUG, "backupConfigFile=%s", strFile.c_str());
    sp->fname = sp->link = item_name_.data();
    sp->type = FT_REG_FILE;
    sp->statp.st_mode = 0100700;
    sp->statp.st_atime = sp->statp.st_mtime = sp->statp.st_ctime = time(nullptr);
    sp->statp.st_size = -1;
    return bRC_OK;
}

// What a restore needs, and the next job's marks. These move only once the storage daemon has confirmed the job.
bool vm_node_t::save_state(vmware_fd_context_t* context) {
    if (!SaveVMBackupSectorInfo(sector_infos_, state_files_[0].strFileInfo) ||
        !SaveVMDiskDevice(state_files_[1].strFileInfo, devices_)) {
        JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: The state files of VM:%s can't be written.\n",
                    strVMName.c_str());
        return false;
    }
    const std::string memory = state_path(context, strVMName, 0, "_vmdk.info");
    context->job_end.when_saved(
        [memory, level = context->job_level, disks = snapshot_disks_] { SaveSnapVMDKInfo(memory, level, disks); });
    return true;
}

bRC vm_node_t::endBackupFile(vmware_fd_context_t* context) {
    PLUGIN_LOG(PL_DEBUG, "endBackupNode_VMNODE state = %d.", state);
    if (state == NEW) return bRC_OK;
    if (state == DISKS) {
        disk_.reset();
        if (!context->vm_failed && !items_.empty()) return bRC_More;
        if (!context->vm_failed && save_state(context)) {
            state = STATE_FILES;
            return bRC_More;
        }
        return give_up(context);
    }
    if (state == STATE_FILES && context->vm_failed) return give_up(context);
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
    io->io_errno = status < 0 ? errno : 0;
    if (status >= 0) return bRC_OK;
    PLUGIN_LOG(PL_ERROR, "read finish or Err");
    if (context->job_type == JOB_BACKUP) {
        context->vm_failed = true;
        context->job_end.item_failed();
    }
    return bRC_Error;
}

bRC vm_node_t::pluginIoOpen(vmware_fd_context_t* context, io_pkt* io) {
    PLUGIN_LOG(PL_DEBUG, "OpenConfigfile=%s", strFile.c_str());
    int flags = context->job_type == JOB_BACKUP ? O_RDONLY : O_WRONLY | O_CREAT | O_TRUNC;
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
    if (written >= 0 && written != io->count) { // a full disk
        written = -1;
        errno = ENOSPC;
    }
    return answer(context, io, written);
}

bRC vm_node_t::pluginIoClose(vmware_fd_context_t* context, io_pkt* io) {
    int result = file_ >= 0 ? close(file_) : 0;
    file_ = -1;
    return answer(context, io, result);
}
