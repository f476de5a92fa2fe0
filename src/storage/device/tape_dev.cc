// Positioning that every device is asked for and that has a meaning of its own only on tapes: end of data, file marks,
// spacing, drive status. Disks keep positions as byte addresses and need no marks; a FIFO has no position at all.
#include <fcntl.h>

#include <cerrno>

#include "lib/core/system.h"
#include "lib/core/timers.h"
#include "lib/process/child.h"
#include "storage/device/autochanger.h"
#include "storage/storage.h"

static bool refuse_closed(DEVICE* dev, const char* function) {
    dev->dev_errno = EBADF;
    Mmsg(dev->errmsg, "Bad call to %s. Device not open\n", function);
    EMSG(M_FATAL, 0, "%s", dev->errmsg);
    return false;
}

// Opening a FIFO waits for its other end: a timer interrupts that.
void DEVICE::open_tape_device(DCR* dcr, int mode) {
    file_size = 0;
    utime_t start = time(nullptr);
    uint32_t timeout = max_open_wait > 0 ? max_open_wait : 1;
    mount(1);
    get_autochanger_loaded_slot(dcr);
    openmode = mode;
    set_mode(mode);
    if (is_fifo()) tid = start_thread_timer(dcr ? dcr->jcr : nullptr, pthread_self(), timeout);
    for (;;) {
        // Without waiting first, so that a FIFO without a reader is known as such and tried again.
        int probe = d_open(dev_name, oflags | O_NONBLOCK);
        if (probe >= 0) {
            int fd = d_open(dev_name, oflags);
            dev_errno = fd < 0 ? errno : 0;
            d_close(probe);
            m_fd = fd;
            break;
        }
        dev_errno = errno;
        bmicrosleep(5, 0);
        if (time(nullptr) - start >= static_cast<utime_t>(max_open_wait)) break;
        if (dcr && dcr->jcr && dcr->jcr->is_job_canceled()) break;
    }
    if (!is_open()) {
        berrno be;
        Mmsg(errmsg, "Unable to open device %s: ERR=%s\n", print_name(), be.bstrerror(dev_errno));
    }
    if (tid) {
        stop_thread_timer(tid);
        tid = nullptr;
    }
}

bool DEVICE::eod(DCR* dcr) {
    if (!is_open()) {
        dev_errno = EBADF;
        Mmsg(errmsg, "Bad call to eod. Device %s not open\n", print_name());
        return false;
    }
    if (at_eot()) return true;
    clear_eof();
    file = 0;
    block_num = 0;
    file_addr = 0;
    file_size = 0;
    if (is_fifo()) return true;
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

bool DEVICE::weof(int) {
    if (!is_open()) return refuse_closed(this, "weof_dev");
    file_size = 0;
    return true;
}

bool DEVICE::fsr(int) {
    return is_open() ? false : refuse_closed(this, "fsr");
}

bool DEVICE::bsr(int) {
    return is_open() ? false : refuse_closed(this, "bsr_dev");
}

bool DEVICE::offline_or_rewind() {
    if (!is_open()) return false;
    return has_cap(CAP_OFFLINEUNMOUNT) ? offline() : rewind(nullptr);
}

void DEVICE::clrerror(int) {
    dev_errno = errno;
    if (errno == EIO) VolCatInfo.VolCatErrors++;
}

int DEVICE::get_os_tape_file() {
    return -1;
}

uint32_t status_dev(DEVICE* dev) {
    uint32_t status = STAT_ONLINE | STAT_BOT;
    if (dev->at_eot() || dev->at_weot()) {
        PMSG(-20, " EOD");
        status |= STAT_EOD;
    }
    if (dev->at_eof()) {
        PMSG(-20, " EOF");
        status |= STAT_EOF;
    }
    return status;
}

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
