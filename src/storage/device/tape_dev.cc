// Positioning: end of data, file marks, spacing, rewinding, and how a drive is opened. Every device is asked for some of
// it: disks keep positions as byte addresses and need no marks, a FIFO has no position at all.
#include "storage/device/tape_dev.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>

#include "lib/core/system.h"
#include "lib/job/time_limits.h"
#include "lib/process/child.h"
#include "storage/device/autochanger.h"
#include "storage/storage.h"

// --- Refusals -------------------------------------------------------------------------------------------------------
// All return false.

static bool refuse_closed(DEVICE* dev, const char* function) {
    dev->dev_errno = EBADF;
    Mmsg(dev->errmsg, "Bad call to %s. Device not open\n", function);
    EMSG(M_FATAL, 0, "%s", dev->errmsg);
    return false;
}

// The drive refused `operation`, for the reason in errno.
static bool refuse_request(DEVICE* dev, short operation, const char* name) {
    dev->clrerror(operation);
    berrno be;
    Mmsg(dev->errmsg, "ioctl %s error on %s. ERR=%s.\n", name, dev->print_name(), be.bstrerror(dev->dev_errno));
    return false;
}

static bool refuse_at_end(DEVICE* dev) {
    dev->dev_errno = 0;
    Mmsg(dev->errmsg, "Device %s at End of Tape.\n", dev->print_name());
    return false;
}

// --- Opening --------------------------------------------------------------------------------------------------------

enum class Attempt { done, again, hopeless };

// Without waiting first: a FIFO without a reader and a drive without a tape are known as such. A drive serves one at a
// time, so it is closed in between; a FIFO is held, or its other end would go.
static Attempt try_to_open(DEVICE* dev) {
    const int probe = dev->d_open(dev->dev_name, dev->oflags | O_NONBLOCK);
    if (probe < 0) {
        dev->dev_errno = errno;
        return Attempt::again;
    }
    if (dev->is_tape()) {
        dev->m_fd = probe;
        const bool is_rewound = tape_request(dev, MTREW, 1);
        dev->dev_errno = is_rewound ? 0 : errno;
        dev->clear_opened();
        dev->d_close(probe);
        if (!is_rewound) return dev->dev_errno == EBUSY ? Attempt::again : Attempt::hopeless;
    }
    const int fd = dev->d_open(dev->dev_name, dev->oflags);
    dev->dev_errno = fd < 0 ? errno : 0;
    if (!dev->is_tape()) dev->d_close(probe);
    if (fd < 0) return dev->dev_errno == EBUSY ? Attempt::again : Attempt::hopeless;
    dev->m_fd = fd;
    return Attempt::done;
}

// Opening a FIFO waits for its other end: a timer interrupts that.
void DEVICE::open_tape_device(DCR* dcr, int mode) {
    file_size = 0;
    const timespec end = deadline_in(max_open_wait);
    const uint32_t timeout = max_open_wait > 0 ? max_open_wait : 1;
    mount(1);
    get_autochanger_loaded_slot(dcr);
    openmode = mode;
    set_mode(mode);
    if (is_fifo()) tid = start_thread_timer(dcr ? dcr->jcr : nullptr, pthread_self(), timeout);
    // Another thread's child holds the drive until it begins its program, say the changer's: that is soon over.
    int moments = 40;
    while (try_to_open(this) == Attempt::again) {
        const bool is_moment = dev_errno == EBUSY && moments-- > 0;
        is_moment ? bmicrosleep(0, 25000) : bmicrosleep(drive_pause, 0);
        if (!is_moment && deadline_in(0).tv_sec >= end.tv_sec) break;
        if (dcr && dcr->jcr && dcr->jcr->is_job_canceled()) break;
    }
    if (is_open()) {
        lock_door();
        if (is_tape()) set_os_device_parameters(this);
    } else {
        berrno be;
        Mmsg(errmsg, "Unable to open device %s: ERR=%s\n", print_name(), be.bstrerror(dev_errno));
    }
    if (tid) {
        stop_thread_timer(tid);
        tid = nullptr;
    }
}

// --- To the beginning -----------------------------------------------------------------------------------------------

// Opens the drive anew in the same mode. What is known about the volume stays.
static bool open_again(DEVICE* dev) {
    const uint32_t kept = dev->state & (ST_LABEL | ST_APPEND | ST_READ);
    dev->d_close(dev->fd());
    dev->clear_opened();
    if (!dev->open(nullptr, dev->openmode)) return false;
    dev->state = dev->state | kept;
    return true;
}

bool tape_dev::rewind(DCR* dcr) {
    state = state & ~(ST_EOT | ST_EOF | ST_WEOT);
    clear_position();
    if (!is_open()) return false;
    bool may_open_again = dcr != nullptr;
    for (int64 remaining = max_rewind_wait; !tape_request(this, MTREW, 1); remaining -= 5) {
        clrerror(MTREW);
        berrno be;
        if (remaining == max_rewind_wait) DMSG(200, "Rewind error, %s. retrying ...\n", be.bstrerror(dev_errno));
        if (may_open_again) {
            may_open_again = false;
            if (!open_again(this)) return false;
        } else if (dev_errno == EIO && remaining > 0) {
            bmicrosleep(drive_pause, 0);
        } else {
            Mmsg(errmsg, "Rewind error on %s. ERR=%s.\n", print_name(), be.bstrerror(dev_errno));
            return false;
        }
    }
    return true;
}

bool tape_dev::offline() {
    state = state & ~(ST_APPEND | ST_READ | ST_EOT | ST_WEOT | ST_EOF);
    clear_position();
    unlock_door();
    if (tape_request(this, MTOFFL, 1)) return true;
    berrno be;
    dev_errno = errno;
    Mmsg(errmsg, "ioctl MTOFFL error on %s. ERR=%s.\n", print_name(), be.bstrerror(dev_errno));
    return false;
}

bool DEVICE::offline_or_rewind() {
    if (!is_open()) return false;
    return has_cap(CAP_OFFLINEUNMOUNT) ? offline() : rewind(nullptr);
}

// Drives without a lock refuse, which doesn't matter.
void tape_dev::lock_door() {
    tape_request(this, MTLOCK, 1);
}
void tape_dev::unlock_door() {
    tape_request(this, MTUNLOCK, 1);
}

// --- To the end -----------------------------------------------------------------------------------------------------

// Takes the file number from the drive. False: it doesn't tell.
static bool take_file_number(DEVICE* dev) {
    const int number = dev->get_os_tape_file();
    if (number >= 0) dev->file = static_cast<uint32_t>(number);
    return number >= 0;
}

// One request. Spacing over more files than there are ends with an error, and at the end of the data.
static bool jump_to_end(DEVICE* dev) {
    const bool has_request = dev->has_cap(CAP_EOM);
    if (!has_request && dev->get_os_tape_file() < 0 && !dev->rewind(nullptr)) return false;
    if (!tape_request(dev, has_request ? MTEOM : MTFSF, has_request ? 1 : INT16_MAX)) {
        const int error = errno;
        mtget status{};
        const bool has_arrived = !has_request && dev_get_os_pos(dev, &status) && GMT_EOD(status.mt_gstat);
        errno = error;
        if (!has_arrived) return refuse_request(dev, has_request ? MTEOM : MTFSF, "MTEOM");
    }
    dev->set_ateof();
    return take_file_number(dev) || refuse_request(dev, -1, "MTIOCGET");
}

static bool walk_to_end(DEVICE* dev) {
    if (!dev->rewind(nullptr)) return false;
    for (uint32_t number = dev->file; !dev->at_eot(); number++) {
        if (!dev->fsf(1)) return false;
        if (dev->at_eot() || dev->file != number) continue;
        dev->set_ateof(); // the drive didn't move: there is nothing more
        take_file_number(dev);
        break;
    }
    return true;
}

static bool tape_eod(DEVICE* dev, DCR* dcr) {
    const bool can_jump = dev->has_cap(CAP_MTIOCGET) && dev->has_cap(CAP_FASTFSF | CAP_EOM);
    if (!(can_jump ? jump_to_end(dev) : walk_to_end(dev))) return false;
    if (!dev->has_cap(CAP_BSFATEOM)) return dev->update_pos(dcr);
    const bool ok = dev->bsf(1);
    if (!take_file_number(dev)) ++dev->file;
    return ok;
}

bool DEVICE::eod(DCR* dcr) {
    if (!is_open()) {
        dev_errno = EBADF;
        Mmsg(errmsg, "Bad call to eod. Device %s not open\n", print_name());
        return false;
    }
    if (at_eot()) return true;
    clear_eof();
    clear_position();
    if (is_fifo()) return true;
    if (is_tape()) return tape_eod(this, dcr);
    if (lseek(dcr, 0, SEEK_END) < 0) {
        berrno be;
        dev_errno = errno;
        Mmsg(errmsg, "lseek error on %s. ERR=%s.\n", print_name(), be.bstrerror());
        return false;
    }
    if (!update_pos(dcr)) return false;
    set_eot();
    return true;
}

// --- Files ----------------------------------------------------------------------------------------------------------

static bool space_files_at_once(DEVICE* dev, int count) {
    if (!tape_request(dev, MTFSF, count) || dev->get_os_tape_file() < 0) {
        dev->set_eot();
        return refuse_request(dev, MTFSF, "MTFSF");
    }
    dev->set_ateof();
    return take_file_number(dev);
}

// For drives that don't say where they are. Reading a block before each step finds the end of the data: two marks in a
// row.
static bool space_files_reading(DEVICE* dev, int count) {
    const uint32_t length = dev->max_block_size ? dev->max_block_size : DEFAULT_BLOCK_SIZE;
    POOL_MEM buffer(PM_MESSAGE);
    buffer.check_size(static_cast<int32_t>(length));
    while (count-- > 0 && !dev->at_eot()) {
        errno = 0;
        const ssize_t read = dev->read(buffer.c_str(), length);
        const bool is_data = read > 0 || (read < 0 && errno == ENOMEM); // a block longer than the buffer
        const bool is_mark = read == 0 || (read < 0 && errno == ENOSPC && dev->at_eof());
        if (is_data) {
            dev->state = dev->state & ~(ST_EOF | ST_EOT);
            if (!tape_request(dev, MTFSF, 1)) {
                dev->set_eot();
                return refuse_request(dev, MTFSF, "MTFSF");
            }
            dev->set_ateof();
        } else if (!is_mark) {
            dev->set_eot();
            dev->clrerror(-1);
            berrno be;
            Mmsg(dev->errmsg, "read error on %s. ERR=%s.\n", dev->print_name(), be.bstrerror(dev->dev_errno));
            return false;
        } else if (dev->at_eof()) {
            dev->set_eot();
        } else {
            dev->set_ateof();
        }
    }
    return true;
}

// Spacing over more blocks than a file can have ends behind its mark.
static bool space_files_by_blocks(DEVICE* dev, int count) {
    while (count-- > 0 && !dev->at_eot()) {
        if (!dev->has_cap(CAP_FSR)) return dev->fsr(1);
        dev->fsr(INT32_MAX);
    }
    return !dev->at_eot() || refuse_at_end(dev);
}

bool tape_dev::fsf(int count) {
    if (!is_open()) return refuse_closed(this, "fsf");
    if (at_eot()) return refuse_at_end(this);
    block_num = 0;
    if (!has_cap(CAP_FSF)) return space_files_by_blocks(this, count);
    if (has_cap(CAP_MTIOCGET) && has_cap(CAP_FASTFSF)) return space_files_at_once(this, count);
    return space_files_reading(this, count);
}

bool tape_dev::bsf(int count) {
    if (!is_open()) return refuse_closed(this, "bsf");
    state = state & ~(ST_EOT | ST_EOF);
    file_addr = 0;
    file_size = 0;
    if (!tape_request(this, MTBSF, count)) {
        refuse_request(this, MTBSF, "MTBSF");
        take_file_number(this);
        return false;
    }
    file = file - std::min(file.get(), static_cast<uint32_t>(count));
    return true;
}

bool DEVICE::weof(int count) {
    if (!is_open()) return refuse_closed(this, "weof_dev");
    file_size = 0;
    if (!is_tape()) return true;
    if (!can_append()) {
        Mmsg(errmsg, "Attempt to WEOF on non-appendable Volume\n");
        EMSG(M_FATAL, 0, "%s", errmsg);
        return false;
    }
    state = state & ~(ST_EOT | ST_EOF);
    if (!tape_request(this, MTWEOF, count)) return refuse_request(this, MTWEOF, "MTWEOF");
    block_num = 0;
    file = file + static_cast<uint32_t>(count);
    file_addr = 0;
    return true;
}

// --- Blocks ---------------------------------------------------------------------------------------------------------

static bool refuse_spacing(DEVICE* dev, const char* name) {
    Mmsg(dev->errmsg, "ioctl %s not permitted on %s.\n", name, dev->print_name());
    return false;
}

bool DEVICE::fsr(int count) {
    if (!is_open()) return refuse_closed(this, "fsr");
    if (!is_tape()) return false;
    if (!has_cap(CAP_FSR)) return refuse_spacing(this, "MTFSR");
    if (tape_request(this, MTFSR, count)) {
        clear_eof();
        block_num = block_num + static_cast<uint32_t>(count);
        return true;
    }
    clrerror(MTFSR);
    const int error = dev_errno;
    mtget status{};
    if (dev_get_os_pos(this, &status)) {
        DMSG(100, "Adjust from %u:%u to %d:%d\n", file.get(), block_num.get(), static_cast<int>(status.mt_fileno),
             static_cast<int>(status.mt_blkno));
        file = static_cast<uint32_t>(status.mt_fileno);
        block_num = static_cast<uint32_t>(std::max<long>(status.mt_blkno, 0));
    } else if (at_eof()) {
        set_eot();
    } else {
        set_ateof();
    }
    berrno be;
    Mmsg(errmsg, "ioctl MTFSR %d error on %s. ERR=%s.\n", count, print_name(), be.bstrerror(error));
    return false;
}

bool DEVICE::bsr(int count) {
    if (!is_open()) return refuse_closed(this, "bsr_dev");
    if (!is_tape()) return false;
    if (!has_cap(CAP_BSR)) return refuse_spacing(this, "MTBSR");
    state = state & ~(ST_EOT | ST_EOF);
    if (!tape_request(this, MTBSR, count)) return refuse_request(this, MTBSR, "MTBSR");
    block_num = block_num - std::min(block_num.get(), static_cast<uint32_t>(count));
    return true;
}

// Reads block by block where the drive can't space over them.
static bool read_up_to(DEVICE* dev, DCR* dcr, uint32_t block) {
    while (dev->block_num < block) {
        if (dcr->read_block_from_dev()) continue;
        berrno be;
        dev->dev_errno = errno;
        DMSG(30, "Failed to find requested block on %s: ERR=%s", dev->print_name(), be.bstrerror());
        return false;
    }
    return true;
}

bool tape_dev::reposition(DCR* dcr, uint32_t rfile, uint32_t rblock) {
    if (!is_open()) return refuse_closed(this, "reposition");
    // The first file has no mark in front that one could go back to.
    const bool is_from_start = rfile < file || (rfile == 0 && rblock < block_num);
    if (is_from_start && !rewind(nullptr)) return false;
    if (rfile > file && !fsf(static_cast<int>(rfile - file))) {
        DMSG(100, "fsf failed! ERR=%s\n", errmsg);
        return false;
    }
    if (rblock < block_num && (!bsf(1) || !fsf(1))) return false;
    if (has_cap(CAP_POSITIONBLOCKS) && has_cap(CAP_FSR) && block_num < rblock) {
        return fsr(static_cast<int>(rblock - block_num));
    }
    return read_up_to(this, dcr, rblock);
}

// --- Mount commands -------------------------------------------------------------------------------------------------

// A command that failed is run again at once: drives often answer the first one with what happened before.
bool DEVICE::do_tape_mount(bool mount, int timeout) {
    POOL_MEM command(PM_FNAME);
    edit_mount_codes(command, mount ? device->mount_command : device->unmount_command);
    POOLMEM* output = get_memory(4000);
    int status = -1;
    for (int tries = timeout ? 11 : 2; status != 0 && tries > 0; tries--) {
        status = run_program_full_output(command.c_str(), static_cast<int>(max_open_wait / 2), output);
    }
    free_pool_memory(output);
    if (status != 0) {
        berrno be;
        Mmsg(errmsg, "Device %s cannot be %smounted. ERR=%s\n", print_name(), mount ? "" : "un", be.bstrerror(status));
    }
    set_mounted(status == 0 && mount);
    return status == 0;
}
