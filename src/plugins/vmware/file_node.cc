// The bytes of one virtual disk: its extents, one behind the other.
#include <cerrno>

#include "plugins/vmware/nodes.h"

// Moves the bytes of one disk between the daemon and a DiskStream. A backup runs startBackupFile,
// pluginIoOpen, reads, pluginIoClose and endBackupFile; a restore begins with createFile and
// writes instead. The extents in item_, which belongs to the machine's node, say which parts of
// the disk the bytes stand for, and extent_ is the one in work. Backups that find or drop extents
// tell the machine's node through set_extents. The size is given as -1 because it isn't settled
// before the disk is read, and fname points into full_path, so this node must outlive the packet's
// use.
bRC file_node_t::startBackupFile(vmware_fd_context_t*, save_pkt* sp) {
    sp->fname = sp->link = full_path.data();
    sp->type = FT_REG_FILE;
    sp->statp.st_mode = 0100700;
    sp->statp.st_atime = sp->statp.st_mtime = sp->statp.st_ctime = time(nullptr);
    sp->statp.st_size = -1;
    PLUGIN_LOG(PL_INFO, "VMLog: fname = %s\n", full_path.c_str());
    return bRC_OK;
}

bRC file_node_t::endBackupFile(vmware_fd_context_t* context) {
    context->current_node = parent;
    return bRC_OK;
}

bRC file_node_t::createFile(vmware_fd_context_t*, restore_pkt* rp) {
    rp->create_status = CREATE_WITH_DATA;
    return bRC_OK;
}

bRC file_node_t::endRestoreFile(vmware_fd_context_t* context) {
    context->current_node = parent;
    return bRC_OK;
}

// A machine one of whose disks failed is no backup.
bRC file_node_t::fail(vmware_fd_context_t* context, io_pkt* io, int error) {
    context->vm_failed = true;
    if (context->job_type == JOB_BACKUP) context->job_end.item_failed();
    return answer_io(io, -1, error);
}

bRC file_node_t::pluginIoOpen(vmware_fd_context_t* context, io_pkt* io) {
    PLUGIN_LOG(PL_DEBUG, "VMLog: Open vmware disk file.\n");
    const bool is_backup = context->job_type == JOB_BACKUP;
    if (!is_backup && context->job_type != JOB_RESTORE) {
        JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: Invalid job type specified!");
        return fail(context, io, EPERM);
    }
    extent_ = 0;
    std::vector<ChangeSector>& extents = item_->sectors.extents;
    const bool is_whole_disk = extents.empty() && item_->sectors.length == 0; // nobody could say what changed
    // The disk stays unopened here, and pluginIoRead and pluginIoClose answer 0 for such a disk,
    // so the item is saved empty and without an error.
    if (extents.empty() && !is_whole_disk) return answer_io(io, 0, 0);        // nothing did

    // Only a Full may leave out zeros: on an earlier state of the disk they would have to be written.
    disk_.skips_zeros = is_backup && !item_->change_info_valid && context->job_level == 'F';
    if (is_backup && item_->change_info_valid)
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: CBT is valid. Delete Zero Block Disabled.");
    DiskPlace place{item_->vmxspec,     context->strEsxHostIP, context->strUser,         context->strPwd,
                    vm_->fingerprint(), item_->vmdk_file,      item_->snapshot_reference};
    bool is_open = is_backup ? disk_.ReadyToReadVMDK(place) : disk_.ReadyToWriteVMDK(place);
    std::string information, error;
    disk_.GetLogInfo(information, error);
    if (!information.empty()) JOB_MESSAGE(context->context, JOB_INFO, "VMLog: %s", information.c_str());
    if (!is_open) {
        JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: %s", error.c_str());
        return fail(context, io, EIO);
    }
    // The capacity is known once the disk is open, so the single extent {0, capacity} can't be
    // made earlier. set_extents passes it to the machine's node as well.
    if (is_whole_disk && is_backup) {
        extents.push_back({0, disk_.capacity()});
        vm_->set_extents(name, extents);
    }
    if (!extents.empty()) disk_.set_extent(extents[0]);
    return answer_io(io, 0, 0);
}

// Compares extent_ + 1 with the size, because size() - 1 would wrap round on an empty list. Of
// three extents, 0 moves to 1 and 1 to 2; at 2 the answer is false and nothing moves.
bool file_node_t::next_extent() {
    if (extent_ + 1 >= item_->sectors.extents.size()) return false;
    disk_.set_extent(item_->sectors.extents[++extent_]);
    return true;
}

bRC file_node_t::pluginIoRead(vmware_fd_context_t* context, io_pkt* io) {
    if (context->jobcancel == 'A') {
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Read canceled!!");
        context->vm_failed = true;
        context->job_end.item_failed();
        return answer_io(io, 0, 0);
    }
    if (!disk_.is_open()) return answer_io(io, 0, 0);
    if (io->count < VIXDISKLIB_SECTOR_SIZE) return fail(context, io, EINVAL);
    int got;
    // A 0 from the stream is the end of one extent, but a 0 answered to the daemon is the end of
    // the file. So the loop goes on to the next extent until there are bytes, an error or no
    // extent left.
    do {
        got = disk_.BeginToReadVMDK(io->buf, io->count);
    } while (got == 0 && next_extent());
    if (got >= 0) return answer_io(io, got, 0);
    std::string information, error;
    disk_.GetLogInfo(information, error);
    JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: %s\n", error.c_str());
    return fail(context, io, EIO);
}

bRC file_node_t::pluginIoWrite(vmware_fd_context_t* context, io_pkt* io) {
    if (context->jobcancel == 'A') {
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Write canceled!!");
        return answer_io(io, 0, 0);
    }
    int written = 0;
    // One buffer may cross extents: with 65536 bytes to write and room for 16384, the first piece
    // is 16384, the next call gives 0, next_extent moves on, and the other 49152 follow there.
    while (written < io->count) {
        int piece = disk_.BeginToWriteVMDK(io->buf + written, io->count - written);
        if (piece > 0)
            written += piece;
        else if (piece < 0 || !next_extent())
            break; // a failure, or more data than the disk's extents hold
    }
    if (written == io->count) return answer_io(io, written, 0);
    JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: pluginIoWrite writelen=%d towritelen=%d\n", written, io->count);
    return fail(context, io, EIO);
}

bRC file_node_t::pluginIoClose(vmware_fd_context_t* context, io_pkt* io) {
    PLUGIN_LOG(PL_DEBUG, "VMLog: Close vmware disk file.\n");
    if (!disk_.is_open()) return answer_io(io, 0, 0);
    // The item now holds just the chunks that weren't zero, so their list must replace the
    // extents; with the old list a restore would put the bytes in the wrong places.
    if (context->job_type == JOB_BACKUP && disk_.skips_zeros) {
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Delete Zero Block Enabled.\n");
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Update Change Sector.oldsize:%lld,newsize:%lld.\n",
                    static_cast<long long>(item_->sectors.extents.size()),
                    static_cast<long long>(disk_.non_zero_chunks.size()));
        vm_->set_extents(name, disk_.non_zero_chunks);
    }
    // close() has to stay the first operand: it must run in a backup too, though its failure
    // counts only in a restore.
    if (disk_.close() || context->job_type == JOB_BACKUP) return answer_io(io, 0, 0);
    std::string information, error;
    disk_.GetLogInfo(information, error); // what was written may not have arrived
    JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: %s\n", error.c_str());
    return fail(context, io, EIO);
}
