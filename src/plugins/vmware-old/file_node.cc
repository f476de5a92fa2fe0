// One virtual disk of the older build: every byte of its extents, or of the whole disk when nothing is known of changes.
#include <cerrno>

#include "plugins/vmware-old/nodes.h"

bRC file_node_t::startBackupFile(vmware_fd_context_t*, save_pkt* sp) {
    // Both names point into this node's own full_path, so the node must live, and the text stay
    // unchanged, for as long as the packet is used.
    sp->fname = sp->link = full_path.data();
    sp->type = FT_REG_FILE;
    // Octal for a regular file that its owner may read, write and execute.
    sp->statp.st_mode = 0100700;
    sp->statp.st_atime = sp->statp.st_mtime = sp->statp.st_ctime = time(nullptr);
    // The size isn't known in advance; the data ends when a read returns 0.
    sp->statp.st_size = -1;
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

// The common way out of a failed disk call: logs the disk's own error and answers -1 with EIO.
// Only a backup is counted in job_end here.
bRC file_node_t::fail(vmware_fd_context_t* context, io_pkt* io) {
    JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: %s", disk_.error().c_str());
    if (context->job_type == JOB_BACKUP) context->job_end.item_failed();
    return answer_io(io, -1, EIO);
}

bRC file_node_t::pluginIoOpen(vmware_fd_context_t* context, io_pkt* io) {
    JOB_MESSAGE(context->context, JOB_INFO, "VMLog: pluginIoOpen_Node\n");
    // Positional, in the order of DiskPlace. Host and login come from the job, the fingerprint
    // from the machine's session, the rest from the item.
    DiskPlace place{item_->vmxspec,     context->strEsxHostIP, context->strUser,         context->strPwd,
                    vm_->fingerprint(), item_->vmdk_file,      item_->snapshot_reference};
    const bool is_open = context->job_type == JOB_BACKUP ? disk_.open_to_read(place, item_->sectors.extents, false)
                                                         : disk_.open_to_write(place, item_->sectors.extents);
    if (!is_open) return fail(context, io);
    JOB_MESSAGE(context->context, JOB_INFO, "VMLog: %s", disk_.information().c_str());
    return answer_io(io, 0, 0);
}

bRC file_node_t::pluginIoRead(vmware_fd_context_t* context, io_pkt* io) {
    if (context->jobcancel == 'A') {
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Read canceled!!");
        // Zero bytes without an error means end of file, so a cancelled disk ends early and isn't
        // counted as failed.
        return answer_io(io, 0, 0);
    }
    // The disk is read in whole sectors, so a buffer smaller than one can't take any data.
    if (io->count < VIXDISKLIB_SECTOR_SIZE) return fail(context, io);
    int got = disk_.read(io->buf, io->count);
    return got < 0 ? fail(context, io) : answer_io(io, got, 0);
}

bRC file_node_t::pluginIoWrite(vmware_fd_context_t* context, io_pkt* io) {
    if (context->jobcancel == 'A') {
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Write canceled!!");
        return answer_io(io, 0, 0);
    }
    int written = disk_.write(io->buf, io->count);
    // A short write counts as a failure too, not just a negative result.
    if (written == io->count) return answer_io(io, written, 0);
    JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: pluginIoWrite writelen=%d towritelen=%d\n", written, io->count);
    return fail(context, io);
}

bRC file_node_t::pluginIoClose(vmware_fd_context_t* context, io_pkt* io) {
    JOB_MESSAGE(context->context, JOB_INFO, "VMLog: pluginIoClose_Node\n");
    // The order matters. A disk that never opened is not closed, and close() comes before the test
    // of the job type, so a backup closes its disk as well. A failed close is an error only in a
    // restore, where data may not have reached the disk.
    bool is_sound = !disk_.is_open() || disk_.close() || context->job_type == JOB_BACKUP;
    return is_sound ? answer_io(io, 0, 0) : fail(context, io);
}
