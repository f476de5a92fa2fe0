// Blocks on their way to a device and back. A write that fails ends the volume and leaves the block as it was, for the
// next volume; a read hands on nothing but whole, checked blocks. Positions are noted for the catalog with each block.
//
// The device's lock is held in here, so messages are queued and go out with the job's next one.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "lib/core/system.h"
#include "storage/storage.h"
#include "storage/volume/read_ahead.h"
#include "storage/volume/spool.h"

// Reads or writes again after troubles that may pass; on a busy drive after a pause.
template<class F>
static ssize_t with_retries(DEVICE* dev, int32_t pause, F transfer) {
    constexpr int MAX_TRIES = 4;
    for (int tries = 1;; tries++) {
        errno = 0;
        const ssize_t count = transfer();
        if (count >= 0 || tries == MAX_TRIES || (errno != EBUSY && errno != EIO && errno != EINTR)) return count;
        if (errno == EBUSY) {
            bmicrosleep(pause, 0);
            dev->clrerror(-1);
        }
    }
}

static void set_position(DCR* dcr, uint64 last_byte) {
    DEVICE* dev = dcr->dev;
    dcr->EndBlock = static_cast<uint32_t>(last_byte);
    dcr->EndFile = static_cast<uint32_t>(last_byte >> 32);
    dev->block_num = dcr->EndBlock;
    dev->file = dcr->EndFile;
}

// --- Writing --------------------------------------------------------------------------------------------------------

// Another job may have left the device without a usable volume: the change to the next one is made here then.
static bool write_or_change_volume(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    bool may_change = jcr->getJobType() != JT_SYSTEM;
    bool must_change = may_change && !dcr->dev->can_write() && !is_block_empty(dcr->block);
    if (!must_change && dcr->write_block_to_dev()) return true;
    return may_change && !jcr->is_job_canceled() && fixup_device_block_write_error(dcr, 4);
}

bool DCR::write_block_to_device() {
    if (spooling) return write_block_to_spool_file(this);
    bool take_lock = !is_dev_locked();
    bool ok = !take_lock || dev->lock_for_job(jcr);
    ok = ok && check_for_newvol_or_newfile(this) && write_or_change_volume(this);
    if (take_lock) dev->unlock();
    return ok;
}

static bool is_ready_to_write(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    if (dev->at_weot()) {
        dev->dev_errno = ENOSPC;
        QMSG_HERE(jcr, M_FATAL, 0, "Cannot write block. Device at EOM. dev=%s\n", dev->print_name());
    } else if (!dev->can_append()) {
        dev->dev_errno = EIO;
        QMSG_HERE(jcr, M_FATAL, 0, "Attempt to write on read-only Volume. dev=%s\n", dev->print_name());
    } else if (!dev->is_open()) {
        QMSG_HERE(jcr, M_FATAL, 0, "Attempt to write on closed device=%s\n", dev->print_name());
    } else {
        return true;
    }
    jcr->setJobStatus(JS_FATAL_ERROR);
    return false;
}

// A new file on the same volume: an end-of-file marker on tapes, everywhere a new range in the catalog.
static bool begin_new_file(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    dev->file_size = 0;
    if (!dev->weof(1)) {
        QMSG_HERE(dcr->jcr, M_FATAL, 0, "Unable to write EOF. ERR=%s\n", dev->bstrerror());
        dcr->jcr->setJobStatus(JS_FATAL_ERROR);
        terminate_writing_volume(dcr);
        dev->dev_errno = ENOSPC;
        return false;
    }
    return write_ansi_ibm_labels(dcr, ANSI_WRITE_EOF, dev->VolHdr.VolName) && do_new_file_bookkeeping(dcr);
}

// Half a block at the end of a disk volume would stop every restore that comes so far.
static void cut_off_partial_block(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (!dev->is_file()) return;
    boffset_t end = static_cast<boffset_t>(dev->file_addr.get());
    if (ftruncate(dev->fd(), end) == 0 && dev->lseek(dcr, end, SEEK_SET) == end) return;
    berrno be;
    QMSG_HERE(dcr->jcr, M_ERROR, 0,
              "Unable to cut off the incomplete last block at %u:%u on device %s, Volume \"%s\". ERR=%s\n",
              dev->file.get(), dev->block_num.get(), dev->print_name(), dev->getVolCatName(), be.bstrerror());
}

// errno is that of the write.
static void end_volume_after_failed_write(DCR* dcr, ssize_t count, uint32_t length) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    dcr->last_room = count;
    if (count < 0) {
        int error = errno;
        berrno be;
        errno = error;
        dev->clrerror(-1);
        if (dev->dev_errno == 0) dev->dev_errno = ENOSPC;
        if (dev->dev_errno != ENOSPC) {
            dev->VolCatInfo.VolCatErrors++;
            QMSG_HERE(jcr, M_ERROR, 0, "Write error at %u:%u on device %s. ERR=%s.\n", dev->file.get(),
                      dev->block_num.get(), dev->print_name(), be.bstrerror(error));
        }
    } else {
        dev->dev_errno = ENOSPC;
    }
    int32_t reason = dev->dev_errno;
    if (reason == ENOSPC) {
        dev->clear_nospace();
        Qmsg(jcr, M_INFO, 0, "End of Volume \"%s\" at %u:%u on device %s. Write of %u bytes got %d.\n",
             dev->getVolCatName(), dev->file.get(), dev->block_num.get(), dev->print_name(), length,
             static_cast<int>(count));
        if (dev->is_file()) {
            dev->VolCatInfo.VolCatErrors++; // it ends before its time; a tape ends where it is full
            if (!dcr->told_full_disk) {
                Qmsg(jcr, M_WARNING, 0,
                     "The disk of device %s is full. It needs more room, or volumes that may be deleted.\n",
                     dev->print_name());
            }
            dcr->told_full_disk = true; // the next volumes have no room either
        }
    }
    cut_off_partial_block(dcr);
    if (terminate_writing_volume(dcr)) reread_last_block(dcr);
    dev->dev_errno = reason;
}

static void note_written_block(DCR* dcr, uint32_t length) {
    DEVICE* dev = dcr->dev;
    DEV_BLOCK* block = dcr->block;
    dev->updateVolCatBytes(length);
    dev->updateVolCatBlocks(1);
    dev->EndBlock = dev->block_num;
    dev->EndFile = dev->file;
    dev->LastBlock = block->BlockNumber++;
    if (dev->is_tape()) {
        dcr->EndBlock = dev->EndBlock;
        dcr->EndFile = dev->EndFile;
        ++dev->block_num;
    } else {
        uint64 last_byte = dev->file_addr + length - 1;
        if ((uint64{dcr->EndFile} << 32 | dcr->EndBlock) > last_byte) {
            PMSG(0, "Incorrect EndBlock/EndFile oldEndBlock=%d newEndBlock=%d oldEndFile=%d newEndFile=%d\n",
                 dcr->EndBlock, static_cast<uint32_t>(last_byte), dcr->EndFile, static_cast<uint32_t>(last_byte >> 32));
        }
        set_position(dcr, last_byte);
        block->BlockAddr = last_byte + 1;
    }
    dcr->VolMediaId = dev->VolCatInfo.VolMediaId;
    if (dcr->VolFirstIndex == 0 && block->FirstIndex > 0) dcr->VolFirstIndex = static_cast<uint32_t>(block->FirstIndex);
    if (block->LastIndex > 0) dcr->VolLastIndex = static_cast<uint32_t>(block->LastIndex);
    dcr->WroteVol = true;
    dev->file_addr += length;
    dev->file_size += length;
    dev->part_size += length;
    dev->begin_storing(length);
    dev->setVolCatInfo(false);
}

bool DCR::write_block_to_dev() {
    if (jcr->is_job_canceled()) return false;
    ASSERT(block->binbuf == static_cast<uint32_t>(block->bufp - block->buf) && block->binbuf <= block->buf_len);
    if (is_block_empty(block)) return true;
    if (!is_ready_to_write(this)) return false;

    if (user_volume_size_reached(this, true)) {
        terminate_writing_volume(this);
        reread_last_block(this);
        dev->dev_errno = ENOSPC;
        return false;
    }
    if (dev->max_file_size != 0 && dev->file_size + block->binbuf >= dev->max_file_size && !begin_new_file(this)) {
        return false;
    }

    uint32_t padding;
    uint32_t length = get_len_and_clear_block(block, dev, padding);
    block->block_len = length;
    if (!block->has_header) ser_block_header(block, dev->do_checksum());
    dev->updateVolCatWrites(1);
    ssize_t count = with_retries(dev, 5, [&] { return dev->write(block->buf, length); });
    if (count != static_cast<ssize_t>(length)) {
        end_volume_after_failed_write(this, count, length);
        return false;
    }
    DMSG(110, "Write() BlockAddr=%lld NextAddr=%lld Vol=%s wlen=%d\n", dev->file_addr.get(), dev->file_addr + length,
         dev->VolHdr.VolName, length);
    note_written_block(this, length);
    empty_block(block);
    return true;
}

// --- Reading --------------------------------------------------------------------------------------------------------

static ssize_t read_with_retries(DEVICE* dev, char* buffer, uint32_t length) {
    return with_retries(dev, 10, [=] { return dev->read(buffer, length); });
}

// A tape gives one block whatever is asked. On a disk the blocks lie back to back and are mostly of one size: that much
// is read, and the rest where a block is longer. A FIFO can't go back, so nothing behind the block may be taken.
static ssize_t read_block_bytes(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    DEV_BLOCK* block = dcr->block;
    block->was_read_ahead = false;
    if (const uint32_t length = dcr->read_ahead ? dcr->read_ahead->take() : 0) return length;
    if (dev->is_tape()) return read_with_retries(dev, block->buf, block->buf_len);
    uint32_t first = dev->is_fifo() ? BLKHDR2_LENGTH : std::clamp(block->block_len, uint32_t{1024}, block->buf_len);
    ssize_t total = read_with_retries(dev, block->buf, first);
    if (total < static_cast<ssize_t>(BLKHDR2_LENGTH)) return total;
    ssize_t length = std::min(number_in_header(block->buf, 4), block->buf_len);
    while (total < length) {
        ssize_t count = read_with_retries(dev, block->buf + total, static_cast<uint32_t>(length - total));
        if (count < 0) return count;
        if (count == 0) break;
        total += count;
    }
    return total;
}

static bool read_failed(DEV_BLOCK* block) {
    block->read_len = 0;
    return false;
}

// The reason is in dev->errmsg.
static bool report_read_error(DCR* dcr, int error = EIO) {
    dcr->dev->dev_errno = error;
    Qmsg(dcr->jcr, M_ERROR, 0, "%s", dcr->dev->errmsg);
    return read_failed(dcr->block);
}

static bool nothing_read_yet(const DEVICE* dev) {
    return dev->file == 0 && dev->block_num == 0;
}

static void say_unlabeled(DEVICE* dev) {
    Mmsg(dev->errmsg, "The Volume=%s on device=%s appears to be unlabeled.\n", dev->getVolCatName(), dev->print_name());
}

// errno is that of the read.
static bool read_gave_error(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    int error = errno;
    berrno be;
    errno = error;
    dev->clrerror(-1);
    if (nothing_read_yet(dev) && error == EIO) { // as drives answer for a blank tape
        say_unlabeled(dev);
    } else {
        Mmsg(dev->errmsg, "Read error on fd=%d at file:blk %u:%u on device %s. ERR=%s.\n", dev->fd(), dev->file.get(),
             dev->block_num.get(), dev->print_name(), be.bstrerror(error));
    }
    if (dev->at_eof()) dev->set_eot();
    return report_read_error(dcr, dev->dev_errno);
}

// The first time it is the end of a file, and right behind that the end of the volume.
static bool read_gave_nothing(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (nothing_read_yet(dev)) {
        say_unlabeled(dev);
    } else {
        Mmsg(dev->errmsg, "Read zero bytes Vol=%s at %lld on device %s.\n", dev->getVolCatName(), dev->file_addr.get(),
             dev->print_name());
    }
    dev->block_num = 0;
    if (dev->at_eof()) {
        dev->set_eot();
    } else {
        dev->set_ateof();
    }
    return read_failed(dcr->block);
}

static bool short_block(DCR* dcr, const char* kind) {
    DEVICE* dev = dcr->dev;
    Mmsg(dev->errmsg, "Volume data error at %u:%u! %s of %d bytes on device %s discarded.\n", dev->file.get(),
         dev->block_num.get(), kind, dcr->block->read_len, dev->print_name());
    dev->set_short_block();
    dcr->block->binbuf = 0;
    return report_read_error(dcr);
}

// The drive stands behind a block that didn't get into the count.
static bool go_back_on_tape(DEVICE* dev) {
    const uint32_t number = dev->block_num;
    if (!dev->bsr(1)) return false;
    dev->block_num = number;
    return true;
}

// A drive gives nothing of a block that is longer than the buffer, nor says how long it is. Volumes keep the blocks of
// the size that was configured when they were written.
static bool make_room_for_any_block(DCR* dcr) {
    if (!go_back_on_tape(dcr->dev)) return report_read_error(dcr);
    DMSG(50, "Blocks on %s are longer than %u bytes\n", dcr->dev->print_name(), dcr->block->buf_len);
    resize_block(dcr->block, MAX_DEVICE_BLOCK_SIZE);
    return true;
}

// The block is longer than the buffer: back to its start, to be read again into one that is large enough.
static bool enlarge_buffer(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    DEV_BLOCK* block = dcr->block;
    uint32_t length = block->block_len;
    Mmsg(dev->errmsg, "Block length %u is greater than buffer %u. Attempting recovery.\n", length, block->buf_len);
    Qmsg(dcr->jcr, M_ERROR, 0, "%s", dev->errmsg);
    boffset_t start = static_cast<boffset_t>(dev->file_addr.get());
    bool is_back = dev->is_tape() ? go_back_on_tape(dev) : dev->lseek(dcr, start, SEEK_SET) == start;
    if (!is_back) return report_read_error(dcr);
    Mmsg(dev->errmsg, "Setting block buffer size to %u bytes.\n", length);
    Qmsg(dcr->jcr, M_INFO, 0, "%s", dev->errmsg);
    dev->max_block_size = length;
    resize_block(block, length);
    return true;
}

static bool seek_to_file_addr(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    boffset_t address = static_cast<boffset_t>(dev->file_addr.get());
    if (dev->lseek(dcr, address, SEEK_SET) == address) return true;
    berrno be;
    Mmsg(dev->errmsg, "lseek error on %s. ERR=%s.\n", dev->print_name(), be.bstrerror());
    return report_read_error(dcr);
}

static bool note_read_block(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    DEV_BLOCK* block = dcr->block;
    uint32_t length = dev->is_tape() ? block->read_len : block->block_len;
    dev->clear_short_block();
    dev->clear_eof();
    dev->updateVolCatReads(1);
    dev->updateVolCatReadBytes(length);
    dcr->VolMediaId = dev->VolCatInfo.VolMediaId;
    if (dev->is_tape()) {
        dcr->EndBlock = dev->EndBlock = dev->block_num;
        dcr->EndFile = dev->EndFile = dev->file;
        ++dev->block_num;
    } else {
        set_position(dcr, dev->file_addr + length - 1);
        dev->EndBlock = dcr->EndBlock;
        dev->EndFile = dcr->EndFile;
    }
    dev->file_addr += length;
    dev->file_size += length;
    DMSG(150, "Exit read_block read_len=%d block_len=%d binbuf=%d\n", block->read_len, block->block_len, block->binbuf);
    bool is_elsewhere = !dev->is_tape() && (block->read_len != length || block->was_read_ahead);
    return !is_elsewhere || seek_to_file_addr(dcr);
}

static bool is_foreign_tape_label(const DCR* dcr) {
    constexpr uint32_t ANSI_LABEL_LENGTH = 80;
    return dcr->dev->is_tape() && dcr->block->read_len == ANSI_LABEL_LENGTH &&
           (dcr->VolCatInfo.LabelType != LABELTYPE_OWN || dcr->dev->device->label_type != LABELTYPE_OWN);
}

// Goes on behind a place of which nothing can be used (option -p).
static bool step_over(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    const uint64 start = dev->file_addr;
    const uint64 next = dev->is_file() ? find_next_whole_block(dcr, start + 1) : start + dcr->block->read_len;
    Qmsg(dcr->jcr, M_ERROR, 0, "%llu bytes at %llu of Volume \"%s\" can't be used and are left out.\n", next - start,
         start, dev->getVolCatName());
    dev->file_addr = next;
    dev->file_size += next - start;
    return !dev->is_file() || seek_to_file_addr(dcr);
}

static bool read_next_block(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    DEV_BLOCK* block = dcr->block;
    for (int enlarged = 0;;) {
        if (enlarged > 1) {
            Mmsg(dev->errmsg, "Block buffer size looping problem on device %s\n", dev->print_name());
            return report_read_error(dcr);
        }
        ssize_t count = read_block_bytes(dcr);
        if (count < 0 && errno == ENOMEM && dev->is_tape() && block->buf_len < MAX_DEVICE_BLOCK_SIZE) {
            if (!make_room_for_any_block(dcr)) return false;
            continue;
        }
        if (count < 0) {
            read_gave_error(dcr);
            if (!forge_on || !dev->is_file() || !step_over(dcr)) return false;
            continue;
        }
        DMSG(110, "Read() vol=%s nbytes=%d addr=%lld\n", dev->VolHdr.VolName, static_cast<int>(count),
             dev->file_addr.get());
        if (count == 0) return read_gave_nothing(dcr);
        block->read_len = static_cast<uint32_t>(count);
        if (is_foreign_tape_label(dcr)) {
            DMSG(100, "Ignore 80 byte ANSI label at %u:%u\n", dev->file.get(), dev->block_num.get());
            dev->clear_eof();
            continue;
        }
        if (block->read_len < BLKHDR2_LENGTH) return short_block(dcr, "Very short block");
        if (!unser_block_header(dcr->jcr, dev, block)) {
            if (!forge_on || !step_over(dcr)) return false;
            continue;
        }
        if (block->block_len > block->buf_len) {
            if (!enlarge_buffer(dcr)) return false;
            enlarged++;
            continue;
        }
        if (block->block_len > block->read_len) {
            short_block(dcr, "Short block");
            if (!forge_on || !dev->is_file() || !step_over(dcr)) return false;
            continue;
        }
        return note_read_block(dcr);
    }
}

bool DCR::read_block_from_dev() {
    if (jcr->is_job_canceled()) {
        Mmsg(dev->errmsg, "Job failed or canceled.\n");
        return read_failed(block);
    }
    if (dev->at_eot()) {
        Mmsg(dev->errmsg, "Attempt to read past end of tape or file.\n");
        return read_failed(block);
    }
    if (!dev->is_open()) {
        Mmsg(dev->errmsg, "Attempt to read closed device: fd=%d at file:blk %u:%u on device %s\n", dev->fd(),
             dev->file.get(), dev->block_num.get(), dev->print_name());
        Qmsg(jcr, M_FATAL, 0, "%s", dev->errmsg);
        PMSG(0, "Fatal: dev=%p dcr=%p\n%s", dev, this, dev->errmsg);
        jcr->setJobStatus(JS_FATAL_ERROR);
        return read_failed(block);
    }
    uint32_t configured = dev->max_block_size;
    if (read_next_block(this)) return true;
    // A damaged length must not size the blocks written from now on.
    if (dev->max_block_size != configured) dev->max_block_size = configured;
    return false;
}

bool DCR::read_block_from_device() {
    bool ok = dev->lock_for_job(jcr) ? read_block_from_dev() : read_failed(block);
    if (read_ahead) ok ? read_ahead->begin() : read_ahead->drop();
    dev->unlock();
    return ok;
}
