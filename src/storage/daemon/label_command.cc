// The director's commands on labels: giving a volume its name, and reading which one is in a drive.
//
// Labelling makes a volume empty. So a volume that another job writes or is going to read is refused, whatever the
// director says.
#include <algorithm>
#include <cstring>
#include <filesystem>

#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"
#include "storage/daemon/device_command.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/device/autochanger.h"

// do_label starts with LABEL or RELABEL; FORCE arises only in scan_label_line, from a label line
// that ends in force=1.
enum LabelMode {
    LABEL,   // a volume without a label
    RELABEL, // one that bears the old name
    FORCE,   // whatever it bears
};

struct LabelRequest {
    LabelMode mode;
    char device[MAX_NAME_LENGTH], media_type[MAX_NAME_LENGTH];
    char OldName[MAX_NAME_LENGTH], NewName[MAX_NAME_LENGTH], PoolName[MAX_NAME_LENGTH];
    int32_t slot;
    int32_t drive; // above 0: a number of drives, to be tried in turn

    // Used twice: as the volume to load, and in label_opened_volume to recognise a name error that
    // isn't about the name.
    const char* mounted_name() const { return mode == RELABEL ? OldName : NewName; } // what the medium bears before
};

// Expects the mode to be set, since it selects the form of the line, and may raise LABEL to FORCE.
// OldName is filled for a relabel only.
static bool scan_label_line(const char* line, LabelRequest& request) {
    if (request.mode == RELABEL) {
        return bsscanf(line,
                       "relabel %127s OldName=%127s NewName=%127s PoolName=%127s MediaType=%127s Slot=%d drive=%d",
                       request.device, request.OldName, request.NewName, request.PoolName, request.media_type,
                       &request.slot, &request.drive) == 7;
    }
    int32_t force = 0;
    // The longer form must be tried first: the six fields of the shorter one also begin a line
    // with force, which would then be accepted with its force lost.
    if (bsscanf(line, "label %127s VolumeName=%127s PoolName=%127s MediaType=%127s Slot=%d drive=%d force=%d",
                request.device, request.NewName, request.PoolName, request.media_type, &request.slot, &request.drive,
                &force) == 7) {
        if (force == 1) request.mode = FORCE;
        return true;
    }
    return bsscanf(line, "label %127s VolumeName=%127s PoolName=%127s MediaType=%127s Slot=%d drive=%d", request.device,
                   request.NewName, request.PoolName, request.media_type, &request.slot, &request.drive) == 6;
}

// --- On a device that the command has borrowed ----------------------------------------------------------------------

bool try_autoload_device(DCR* dcr, int slot, const char* VolumeName) {
    // The wanted name and slot go into the record before autoload_device is called with it. A slot
    // of 0 or below means that the volume isn't in a changer.
    bstrncpy(dcr->VolumeName, VolumeName);
    dcr->VolCatInfo.Slot = slot;
    dcr->VolCatInfo.InChanger = slot > 0;
    return autoload_device(dcr, false, dcr->jcr->dir_bsock) >= 0;
}

// A label that was read or written shows that the volume is here, whatever other drive it was booked on.
void leave_volume(DCR* dcr, bool keep_loaded) {
    dcr->do_swapping();
    // Both calls give up the use of the volume; the label commands pass false after writing, while
    // readlabel passes true.
    keep_loaded ? volume_unused_ex(dcr) : volume_unused(dcr);
}

static void answer_new_label(DeviceCommand& command, const LabelRequest& request) {
    DEVICE* dev = command.dev;
    char bytes[EDIT_BUFFER_SIZE];
    bstrncpy(command.dcr->VolumeName, request.NewName);
    edit_uint64(dev->VolCatInfo.VolCatBytes, bytes);
    if (!dev->is_tape()) {
        command.answer("3000 OK label. VolBytes=%s DVD=0 Volume=\"%s\" Device=%s\n", bytes, request.NewName,
                       dev->print_name());
        return;
    }
    char capacity[EDIT_BUFFER_SIZE];
    uint64 size = 0;
    // The capacity is asked for by the archive's name, not through the open device, so a drive
    // that needn't stay open is closed first. In this build get_tape_capacity fails and sets 0,
    // and the answer says TapeSize=0.
    if (!dev->has_cap(CAP_ALWAYSOPEN)) dev->close();
    get_tape_capacity(size, dev->archive_name());
    command.answer("3000 OK label. VolBytes=%s TapeSize=%s DVD=0 Volume=\"%s\" Device=%s\n", bytes,
                   edit_uint64(size, capacity), request.NewName, dev->print_name());
}

// The device knows why it failed, or the job does when the volume couldn't be had.
static const char* reason(const DeviceCommand& command) {
    return *command.dev->bstrerror() ? command.dev->bstrerror() : command.jcr->errmsg;
}

// The new name of a disk volume is that of another file. One that holds something may be a volume that the catalog has
// lost.
static bool is_name_taken(const DEVICE* dev, const LabelRequest& request) {
    // Only a relabel to a different name is checked. With an unchanged name the file found would
    // be the volume itself.
    if (request.mode != RELABEL || strcmp(request.NewName, request.OldName) == 0) return false;
    std::error_code error;
    // With the error argument a missing file is reported instead of thrown, and counts as a free
    // name. So does an existing file of 0 bytes.
    const auto size = std::filesystem::file_size(std::filesystem::path(dev->archive_name()) / request.NewName, error);
    return !error && size > 0;
}

// A disk volume that gets a new name is emptied first: so the name must be good before anything is done.
static void write_label(DeviceCommand& command, const LabelRequest& request) {
    DEVICE* dev = command.dev;
    *dev->errmsg = 0;
    // The name is checked before is_name_taken builds a path from it. Tapes skip both checks, as
    // their names aren't files.
    if (!dev->is_tape() && !is_safe_file_name(request.NewName)) {
        command.answer("3912 Failed to label Volume: ERR=Volume name \"%s\" is not a file name.\n\n", request.NewName);
    } else if (!dev->is_tape() && is_name_taken(dev, request)) {
        command.answer("3912 Failed to label Volume: ERR=A file for Volume \"%s\" exists already.\n\n",
                       request.NewName);
    } else if (write_new_volume_label_to_dev(command.dcr, request.NewName, request.PoolName, request.mode != LABEL)) {
        answer_new_label(command, request);
    } else {
        command.answer("3912 Failed to label Volume: ERR=%s\n", reason(command));
    }
}

// What stands on the medium decides.
static void label_opened_volume(DeviceCommand& command, const LabelRequest& request) {
    DEVICE* dev = command.dev;
    const int status = read_dev_volume_label(command.dcr);
    const char* found = dev->VolHdr.VolName;
    command.dcr->setVolCatName(request.NewName);
    switch (status) {
    // These four results mean that some label was found, so the mode decides: LABEL refuses,
    // RELABEL demands the old name, FORCE takes any name. With OldName=A, NewName=B and a medium
    // that bears C, a relabel ends with 3921.
    case VOL_OK:
    case VOL_NAME_ERROR:
    case VOL_VERSION_ERROR:
    case VOL_LABEL_ERROR:
        if (request.mode == LABEL) {
            command.answer("3920 Cannot label Volume because it is already labeled: \"%s\"\n", found);
        } else if (request.mode == RELABEL && strcmp(found, request.OldName) != 0) {
            command.answer("3921 Wrong volume mounted.\n");
        } else if (dev->label_type != LABELTYPE_OWN) {
            // This holds for FORCE as well: labels of a foreign type are never overwritten here.
            command.answer("3922 Cannot relabel an ANSI/IBM labeled Volume.\n");
        } else if (status == VOL_NAME_ERROR && strcmp(found, request.mounted_name()) == 0) {
            // The names agree although the status is a name error, so the cause must be another
            // one. A forced label for B on a medium that bears A doesn't match here and goes on to
            // write_label.
            command.answer("3912 Failed to label Volume: ERR=%s\n", command.jcr->errmsg); // somebody else uses it
        } else {
            write_label(command, request);
        }
        break;
    case VOL_NO_LABEL:
    // A read error is handled like a missing label, because a blank tape may give one. Neither the
    // mode nor OldName matters on this path.
    case VOL_IO_ERROR: write_label(command, request); break;
    case VOL_NO_MEDIA: command.answer("3914 Failed to label Volume (no media): ERR=%s\n", dev->bstrerror()); break;
    default: command.answer("3913 Cannot label Volume. Unknown status %d from read_volume_label()\n", status); break;
    }
}

// Runs while the device is borrowed. However far loading, opening and labelling get, the part
// after them restores the device and gives up the volume.
static void label_volume_if_ok(DeviceCommand& command, const LabelRequest& request) {
    DCR* dcr = command.dcr;
    DEVICE* dev = command.dev;
    if (try_autoload_device(dcr, request.slot, request.mounted_name())) {
        dev->truncating = request.mode == RELABEL; // for the device's mount command
        // A disk volume may not exist as a file yet, so opening may create it; a tape device is
        // there already.
        if (dev->open(dcr, dev->is_tape() ? OPEN_READ_WRITE : CREATE_READ_WRITE)) {
            label_opened_volume(command, request);
        } else {
            command.answer("3910 Unable to open device \"%s\": ERR=%s\n", dev->print_name(), dev->bstrerror());
        }
        dev->truncating = false;
    }
    if (!dev->is_open()) {
        // Without an open device the header in memory describes nothing that can be relied on, so
        // it is cleared.
        dev->clear_volhdr();
    } else if (!dev->has_cap(CAP_ALWAYSOPEN)) {
        dev->close();
    }
    leave_volume(dcr, false);
}

// --- Label and relabel ----------------------------------------------------------------------------------------------

// False: the device is in use.
static bool label_in_device(DeviceCommand& command, const LabelRequest& request) {
    DEVICE* dev = command.dev;
    // Must be noted before borrowing, since labelling opens the device itself. A device that was
    // open or busy beforehand isn't closed by this function.
    const bool close_again = !dev->is_open() && !dev->is_busy();
    // Being idle matters only when the lock can't be stolen.
    if (!dev->can_steal_lock() && !command.is_idle()) return false;
    command.dcr->set_writing();
    command.borrow(BST_WRITING_LABEL, [&] { label_volume_if_ok(command, request); });
    if (close_again) dev->close();
    return true;
}

static void label_in_some_drive(SD_JCR* jcr, const LabelRequest& request) {
    // drive=3 tries drives 0, 1 and 2. With drive=0 or drive=-1 there is one round, and the number
    // is handed on as it came.
    const int32_t drives = std::max(request.drive, 1);
    for (int32_t drive = 0; drive < drives; drive++) {
        DeviceCommand command(jcr, request.device, request.media_type, request.drive > 0 ? drive : request.drive);
        if (!command) continue;
        const bool read_only = command.dev->device->read_only;
        // True means that the device could be had, not that the label was written. After a failed
        // attempt no further drive is tried, because the director has been answered about this
        // one.
        if (!read_only && label_in_device(command, request)) return;
        // A busy or read-only drive is passed over silently while others remain; only the last one
        // reports its state.
        if (drive < drives - 1) continue;
        if (read_only) {
            command.answer("3912 Failed to label Volume: ERR=Device \"%s\" is read-only.\n", command.dev->print_name());
        } else {
            command.answer_busy();
        }
    }
}

static bool do_label(SD_JCR* jcr, LabelMode mode) {
    // Zeroed, so that OldName is an empty string for a plain label and can go through the loop
    // below.
    LabelRequest request{};
    request.mode = mode;
    if (!scan_label_line(jcr->dir_bsock->msg, request)) {
        refuse_line(jcr, "3903 Error scanning label command");
        return end_command(jcr);
    }
    // The scan stops at blanks, so names arrive with their blanks replaced and get them back only
    // after it. The device's name isn't in the list and is passed on as it came.
    for (char* name : {request.NewName, request.OldName, request.PoolName, request.media_type}) unbash_spaces(name);
    label_in_some_drive(jcr, request);
    return end_command(jcr);
}

bool label_cmd(SD_JCR* jcr) {
    return do_label(jcr, LABEL);
}

bool relabel_cmd(SD_JCR* jcr) {
    return do_label(jcr, RELABEL);
}

// --- Reading labels -------------------------------------------------------------------------------------------------

static void answer_unreadable(DeviceCommand& command) {
    command.answer("3902 Cannot mount Volume on Storage Device \"%s\" because:\n%s", command.dev->print_name(),
                   command.jcr->errmsg);
}

// Reads the label of whatever is in the drive, without loading anything. Returns the volume's
// name, or an empty string when no valid label was read; the director is answered in both cases.
std::string read_label(DeviceCommand& command, bool keep_loaded) {
    DCR* dcr = command.dcr;
    DEVICE* dev = command.dev;
    std::string found;
    command.borrow(BST_DOING_ACQUIRE, [&] {
        dcr->VolumeName[0] = 0;
        // What is known of an earlier label is dropped first, since the medium may have been
        // changed since then.
        dev->clear_labeled();
        if (read_dev_volume_label(dcr) == VOL_OK) {
            found = dev->VolHdr.VolName;
            command.answer("3001 Mounted Volume: %s\n", found.c_str());
        } else {
            answer_unreadable(command);
        }
        leave_volume(dcr, keep_loaded);
    });
    return found;
}

// Unlike read_label it first loads the given slot, and asks for no volume by name. The device is
// borrowed with the state for writing labels, though nothing is written.
static void read_volume_label(DeviceCommand& command, int slot) {
    DEVICE* dev = command.dev;
    command.borrow(BST_WRITING_LABEL, [&] {
        if (!try_autoload_device(command.dcr, slot, "")) return;
        dev->clear_labeled();
        if (read_dev_volume_label(command.dcr) == VOL_OK) {
            command.answer("3001 Volume=%s Slot=%d\n", dev->VolHdr.VolName, slot);
        } else {
            answer_unreadable(command);
        }
        leave_volume(command.dcr, true);
    });
}

bool readlabel_cmd(SD_JCR* jcr) {
    char name[MAX_NAME_LENGTH];
    int32_t slot, drive;
    // All three fields are required; slot and drive have no value until this scan has succeeded.
    if (bsscanf(jcr->dir_bsock->msg, "readlabel %127s Slot=%d drive=%d", name, &slot, &drive) != 3) {
        refuse_line(jcr, "3909 Error scanning readlabel command");
    } else if (DeviceCommand command(jcr, name, nullptr, drive); command) {
        DEVICE* dev = command.dev;
        const bool was_open = dev->is_open();
        if (dev->can_steal_lock() || command.is_idle()) {
            read_volume_label(command, slot);
            // A device that was closed before the command is closed again; one that was open stays
            // so.
            if (!was_open) dev->close();
        } else {
            command.answer_busy();
        }
    }
    // Success, refusal and a busy device all end here, and the result tells the dispatch loop
    // whether to go on with this connection.
    return end_command(jcr);
}
