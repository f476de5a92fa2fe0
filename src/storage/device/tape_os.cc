// The driver's side of a tape: its parameters, where it stands, what its status says, and what is learnt from a request
// that it refused.
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "lib/core/system.h"
#include "storage/device/tape_dev.h"
#include "storage/storage.h"

// Turns tape operations into driver requests, and the driver's answers into the device's own
// terms. A request goes through the device's d_ioctl, so a virtual tape can answer in the driver's
// place. When one is refused, set_os_device_parameters hands its code to clrerror while errno is
// still fresh; that records the error, withdraws a capability if the drive doesn't know the
// operation, and asks for the status. status_dev merges the device's own flags with the bits that
// the drive reports.
bool tape_request(DEVICE* dev, short operation, int count) {
    mtop request{};
    request.mt_op = operation;
    request.mt_count = count;
    return dev->d_ioctl(dev->fd(), MTIOCTOP, &request) >= 0;
}

// --- After a failure ------------------------------------------------------------------------------------------------

struct Operation {
    int code;
    const char* name;
    uint32_t capability; // that led to it
};
static constexpr Operation operations[] = {
    {MTRESET, "MTRESET", 0},
    {MTFSF, "MTFSF", CAP_FSF},
    {MTBSF, "MTBSF", CAP_BSF},
    {MTFSR, "MTFSR", CAP_FSR},
    {MTBSR, "MTBSR", CAP_BSR},
    {MTWEOF, "WTWEOF", CAP_EOF},
    {MTREW, "MTREW", 0},
    {MTOFFL, "MTOFFL", 0},
    {MTEOM, "WTEOM", CAP_EOM},
    {MTSETBLK, "MTSETBLK", 0},
    {MTSETDRVBUFFER, "MTSETDRVBUFFER", 0},
    {MTUNLOCK, "MTUNLOCK", 0},
    {MTLOAD, "MTLOAD", 0},
};

static void drop_capability(DEVICE* dev, int function) {
    // Filled in beforehand, so that a code which isn't in the table still gets a message with its
    // number. Such a code costs the device no capability.
    char unknown[100];
    bsnprintf(unknown, sizeof(unknown), "unknown func code %d", function);
    const char* name = unknown;
    for (const Operation& operation : operations) {
        if (operation.code != function) continue;
        name = operation.name;
        dev->clear_cap(operation.capability);
    }
    // Replaces ENOTTY too, so both kinds of refusal look the same to whoever reads dev_errno
    // later.
    dev->dev_errno = ENOSYS;
    Mmsg(dev->errmsg, "I/O function \"%s\" not supported on this device.\n", name);
    EMSG(M_ERROR, 0, "%s", dev->errmsg);
}

void DEVICE::clrerror(int function) {
    // Saved first, because the status request at the end may change errno. With -1 as function no
    // operation is to blame, and no capability is lost.
    dev_errno = errno;
    if (errno == EIO) VolCatInfo.VolCatErrors++;
    if (!is_tape()) return;
    if (function != -1 && (dev_errno == ENOTTY || dev_errno == ENOSYS)) drop_capability(this, function);
    get_os_tape_file(); // reading the status clears the error in some drives
}

// --- Position and parameters ----------------------------------------------------------------------------------------

int DEVICE::get_os_tape_file() {
    mtget status{};
    if (!has_cap(CAP_MTIOCGET) || d_ioctl(m_fd, MTIOCGET, &status) != 0) return -1;
    return static_cast<int>(status.mt_fileno);
}

bool dev_get_os_pos(DEVICE* dev, mtget* status) {
    // The last test is needed because a request can succeed and still report file -1, as the
    // virtual tape does after offline. The caller's status has been overwritten by then.
    return dev->has_cap(CAP_MTIOCGET) && dev->d_ioctl(dev->fd(), MTIOCGET, status) == 0 && status->mt_fileno >= 0;
}

void set_os_device_parameters(DEVICE* dev) {
    if (strcmp(dev->archive_name(), "/dev/null") == 0) return;
    const bool variable_blocks = dev->min_block_size == 0 && dev->max_block_size == 0;
    // Size 0 asks for variable blocks, where each write makes one block of its own length.
    if (variable_blocks && !tape_request(dev, MTSETBLK, 0)) dev->clrerror(MTSETBLK);
    if (geteuid() != 0) return; // the driver takes options from the superuser only
    // These options are switched off: the daemon writes its own marks, and counts them on the way to the end.
    int options = MT_ST_CLEARBOOLEANS;
    // MT_ST_CLEARBOOLEANS clears just the options named with it. A drive with CAP_EOM but without
    // CAP_TWOEOF has both cleared.
    if (!dev->has_cap(CAP_TWOEOF)) options |= MT_ST_TWO_FM;
    if (dev->has_cap(CAP_EOM)) options |= MT_ST_FAST_MTEOM;
    if (!tape_request(dev, MTSETDRVBUFFER, options)) dev->clrerror(MTSETDRVBUFFER);
}

// --- Status ---------------------------------------------------------------------------------------------------------

// In the order in which they are printed.
static constexpr struct {
    // A GMT macro masks its argument with one bit, so applied to ~0U it yields that bit itself.
    uint32_t drive; // as the drive reports it
    uint32_t status;
    const char* name;
} status_bits[] = {
    {GMT_EOF(~0U), STAT_EOF, " EOF"},
    {GMT_BOT(~0U), STAT_BOT, " BOT"},
    {GMT_EOT(~0U), STAT_EOT, " EOT"},
    {GMT_SM(~0U), STAT_SM, " SM"},
    {GMT_EOD(~0U), STAT_EOD, " EOD"},
    {GMT_WR_PROT(~0U), STAT_WR_PROT, " WR_PROT"},
    {GMT_ONLINE(~0U), STAT_ONLINE, " ONLINE"},
    {GMT_DR_OPEN(~0U), STAT_DR_OPEN, " DR_OPEN"},
    {GMT_IM_REP_EN(~0U), STAT_IM_REP_EN, " IM_REP_EN"},
};

uint32_t status_dev(DEVICE* dev) {
    uint32_t status = 0;
    if (dev->at_eot() || dev->at_weot()) {
        PMSG(-20, " EOD");
        status |= STAT_EOD;
    }
    if (dev->at_eof()) {
        PMSG(-20, " EOF");
        status |= STAT_EOF;
    }
    if (!dev->is_tape()) return status | STAT_ONLINE | STAT_BOT;

    status |= STAT_TAPE;
    PMSG(-20, " Dozuze status:");
    PMSG(-20, " file=%d block=%d\n", dev->file.get(), dev->block_num.get());
    mtget drive{};
    if (dev->d_ioctl(dev->fd(), MTIOCGET, &drive) < 0) {
        berrno be;
        dev->dev_errno = errno;
        Mmsg(dev->errmsg, "ioctl MTIOCGET error on %s. ERR=%s.\n", dev->print_name(), be.bstrerror());
        // 0 can only mean failure: a tape that answers has at least STAT_TAPE, another device
        // STAT_ONLINE and STAT_BOT.
        return 0;
    }
    PMSG(-20, " Device status:");
    for (const auto& bit : status_bits) {
        if (!(drive.mt_gstat & bit.drive)) continue;
        PMSG(-20, "%s", bit.name);
        // Bits are only added, so an end noted from the device's flags stays even if the drive
        // doesn't report it.
        status |= bit.status;
    }
    const bool tells_position = dev->has_cap(CAP_MTIOCGET);
    PMSG(-20, " file=%d block=%d\n", tells_position ? static_cast<int>(drive.mt_fileno) : -1,
         tells_position ? static_cast<int>(drive.mt_blkno) : -1);
    return status;
}
