// The bytes of one virtual disk: its extents, one behind the other.
#include <cerrno>

#include "plugins/vsphere/jobs/build.h"

// Carries the bytes of one disk between the daemon's packets and a DiskStream. pluginIoOpen()
// chooses the extents and the direction, reads or writes follow, and pluginIoClose() gives a
// backup's extents to the machine, which must have them before it saves its state. Errors go
// through fail(), whose vm_failed makes the machine's endBackupFile() give up. describe_item()
// serves disks and state files alike; it stores pointers into name, so that string must outlive
// the packet's use.
void describe_item(save_pkt* sp, std::string& name) {
    sp->fname = sp->link = name.data();
    sp->type = FT_REG_FILE;
    sp->statp.st_mode = 0100700;
    sp->statp.st_atime = sp->statp.st_mtime = sp->statp.st_ctime = time(nullptr);
    sp->statp.st_size = -1;
}

bRC disk_node_t::startBackupFile(vmware_fd_context_t*, save_pkt* sp) {
    describe_item(sp, full_path);
    PLUGIN_LOG(PL_INFO, "VMLog: fname = %s\n", full_path.c_str());
    return bRC_OK;
}

bRC disk_node_t::endBackupFile(vmware_fd_context_t* context) {
    context->current_node = parent;
    return bRC_OK;
}

bRC disk_node_t::createFile(vmware_fd_context_t*, restore_pkt* rp) {
    rp->create_status = CREATE_WITH_DATA;
    return bRC_OK;
}

bRC disk_node_t::endRestoreFile(vmware_fd_context_t* context) {
    context->current_node = parent;
    return bRC_OK;
}

// A machine one of whose disks failed is no backup.
bRC disk_node_t::fail(vmware_fd_context_t* context, io_pkt* io, int error) {
    // Set for a restore as well, while the job's count of failed items is kept for backups only.
    context->vm_failed = true;
    if (context->job_type == JOB_BACKUP) context->job_end.item_failed();
    return answer_io(io, -1, error);
}

bRC disk_node_t::pluginIoOpen(vmware_fd_context_t* context, io_pkt* io) {
    PLUGIN_LOG(PL_DEBUG, "VMLog: Open vmware disk file.\n");
    if (build::OPENING) JOB_MESSAGE(context->context, JOB_INFO, "%s", build::OPENING);
    const bool is_backup = context->job_type == JOB_BACKUP;
    if (!is_backup && context->job_type != JOB_RESTORE) {
        JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: Invalid job type specified!\n");
        return fail(context, io, EPERM);
    }
    const VMDKSectorInfo& sectors = item_->sectors;
    // No extents with a length set means that the changes are known and there are none; no extents
    // and length 0 means that nothing is known, and the whole disk is opened. An unchanged disk is
    // answered as opened without being so, and then reads as an empty item.
    const bool is_unchanged = sectors.extents.empty() && sectors.length != 0;
    if (is_unchanged && !build::SAVES_WHOLE_DISKS) return answer_io(io, 0, 0);

    if (is_backup && item_->change_info_valid && !build::SAVES_WHOLE_DISKS)
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: CBT is valid. Delete Zero Block Disabled.\n");
    // Only a Full may leave out zeros: on an earlier state of the disk they would have to be written.
    const bool skips_zeros = !item_->change_info_valid && context->job_level == 'F' && !build::SAVES_WHOLE_DISKS;
    DiskPlace place{item_->vmxspec,          context->strEsxHostIP, context->strUser,          context->strPwd,
                    machine_->fingerprint(), item_->vmdk_file,      item_->snapshot_reference, context->context};
    // A restore writes to the extents of the item in the order in which the stream is laid out, so
    // they must be those that the backup read.
    const bool is_open = is_backup ? disk_.open_to_read(place, sectors.extents, skips_zeros)
                                   : disk_.open_to_write(place, sectors.extents);
    if (!is_open) {
        JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: %s\n", disk_.error().c_str());
        return fail(context, io, EIO);
    }
    JOB_MESSAGE(context->context, JOB_INFO, "VMLog: %s\n", disk_.information().c_str());
    return answer_io(io, 0, 0);
}

bRC disk_node_t::pluginIoRead(vmware_fd_context_t* context, io_pkt* io) {
    // Status 0 is the end of the data, so a canceled read stops like a finished one. Only
    // vm_failed and item_failed() keep the cut-off disk from passing as saved.
    if (context->jobcancel == 'A') {
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Read canceled!!\n");
        context->vm_failed = true;
        context->job_end.item_failed();
        return answer_io(io, 0, 0);
    }
    // Reached for an unchanged disk, which pluginIoOpen() left closed: its data ends at once.
    if (!disk_.is_open()) return answer_io(io, 0, 0);
    // Disks are read in whole sectors of 512 bytes. A buffer of 511 holds none, and answering 0
    // would look like the end of the disk.
    if (io->count < VIXDISKLIB_SECTOR_SIZE) return fail(context, io, EINVAL);
    int got = disk_.read(io->buf, io->count);
    if (got >= 0) return answer_io(io, got, 0);
    JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: %s\n", disk_.error().c_str());
    return fail(context, io, EIO);
}

bRC disk_node_t::pluginIoWrite(vmware_fd_context_t* context, io_pkt* io) {
    if (context->jobcancel == 'A') {
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Write canceled!!\n");
        return answer_io(io, 0, 0);
    }
    int written = disk_.write(io->buf, io->count);
    // DiskStream::write() stops short on an error and also when the extents are full. Either way,
    // data would be missing from the disk, so anything but the full count fails.
    if (written == io->count) return answer_io(io, written, 0);
    JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: pluginIoWrite writelen=%d towritelen=%d\n", written, io->count);
    return fail(context, io, EIO);
}

bRC disk_node_t::pluginIoClose(vmware_fd_context_t* context, io_pkt* io) {
    PLUGIN_LOG(PL_DEBUG, "VMLog: Close vmware disk file.\n");
    if (build::CLOSING) JOB_MESSAGE(context->context, JOB_INFO, "%s", build::CLOSING);
    if (!disk_.is_open()) return answer_io(io, 0, 0);
    if (context->job_type == JOB_BACKUP) {
        // This refers to a list inside disk_ and is no copy, so it is used before disk_ is closed.
        // With zeros skipped it names only the chunks that were kept, otherwise the extents as
        // opened.
        const std::vector<ChangeSector>& extents = disk_.read_extents();
        if (disk_.skips_zeros()) {
            JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Delete Zero Block Enabled.\n");
            JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Update Change Sector.oldsize:%lld,newsize:%lld.\n",
                        static_cast<long long>(item_->sectors.extents.size()), static_cast<long long>(extents.size()));
        }
        machine_->set_extents(name, extents); // what a restore will write
        disk_.close();
        return answer_io(io, 0, 0);
    }
    if (disk_.close()) return answer_io(io, 0, 0);
    JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: %s\n",
                disk_.error().c_str()); // what was written may not have arrived
    return fail(context, io, EIO);
}
