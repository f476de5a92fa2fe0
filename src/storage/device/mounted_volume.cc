// Is the volume in the device the right one to write to? Its label, its place in the catalog, and whether it still
// holds everything that the catalog says. A volume that doesn't is marked in error and never written to.
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "lib/core/system.h"
#include "lib/text/numbers.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/device/autochanger.h"
#include "storage/device/device_events.h"

// --- The label ------------------------------------------------------------------------------------------------------

static int give_up_volume(DCR* dcr) {
    dcr->dev->setVolCatInfo(false);
    dcr->setVolCatInfo(false);
    return VOL_CHECK_NEXT;
}

// Another volume than the wanted one is in a removable device: the director may accept it all the same.
static int check_other_volume(DCR* dcr, bool autochanger) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    char wanted[MAX_NAME_LENGTH];
    bstrncpy(wanted, dcr->VolumeName);
    VOLCAT_INFO wanted_info = dcr->VolCatInfo;
    VOLCAT_INFO dev_info = dev->VolCatInfo;
    bstrncpy(dcr->VolumeName, dev->VolHdr.VolName);
    if (dir_get_volume_info(dcr, GET_VOL_INFO_FOR_WRITE)) {
        dev->replaceVolCatInfo(dcr->VolCatInfo);
        // Of a tape with ANSI or IBM labels only these were read.
        if (reserve_volume(dcr, dcr->VolumeName)) return dev->is_labeled() ? VOL_CHECK_OK : VOL_CHECK_REREAD;
        if (jcr->errmsg[0]) {
            Qmsg(jcr, M_WARNING, 0, "%s", jcr->errmsg);
        } else {
            Qmsg(jcr, M_WARNING, 0, "Could not reserve volume %s on %s device %s\n", dcr->VolumeName, dev->print_type(),
                 dev->print_name());
        }
        return give_up_volume(dcr);
    }
    POOL_MEM reason(PM_MESSAGE);
    reason.strcpy(jcr->errmsg); // the director's reply; the next report overwrites it
    bstrncpy(dcr->VolumeName, wanted);
    dcr->VolCatInfo = wanted_info;
    if (autochanger) dcr->mark_volume_not_inchanger(); // the wanted one, so that the director offers others
    dev->replaceVolCatInfo(dev_info);
    dev->set_unload();
    Qmsg(jcr, M_WARNING, 0, "Director wanted Volume \"%s\".\n    Current Volume \"%s\" not acceptable because:\n    %s",
         wanted, dev->VolHdr.VolName, reason.c_str());
    return give_up_volume(dcr);
}

static int check_wrong_name(DCR* dcr, bool autochanger) {
    DEVICE* dev = dcr->dev;
    if (dev->is_volume_to_unload()) return give_up_volume(dcr);
    if (strcmp(dev->VolHdr.VolName, dcr->VolumeName) == 0)
        return give_up_volume(dcr); // it is right, but others need it
    if (dev->is_removable()) return check_other_volume(dcr, autochanger);
    Qmsg(dcr->jcr, M_WARNING, 0, "Volume \"%s\" not on %s device %s.\n", dcr->VolumeName, dev->print_type(),
         dev->print_name());
    dcr->mark_volume_in_error();
    return give_up_volume(dcr);
}

int DCR::check_volume_label(bool autochanger) {
    int status = VOL_OK;
    if (dev->has_cap(CAP_STREAM)) {
        create_volume_header(dev, VolumeName, "Default");
        dev->VolHdr.LabelType = PRE_LABEL;
    } else {
        status = read_dev_volume_label(this);
    }
    if (jcr->is_job_canceled()) return VOL_CHECK_ERROR;
    switch (status) {
    case VOL_OK: dev->replaceVolCatInfo(VolCatInfo); return VOL_CHECK_OK;
    case VOL_NAME_ERROR: return check_wrong_name(this, autochanger);
    case VOL_IO_ERROR:
    case VOL_NO_LABEL:
        switch (try_autolabel(true)) {
        case AUTOLABEL_READ: return VOL_CHECK_REREAD;
        case AUTOLABEL_ERROR: return VOL_CHECK_ERROR;
        case AUTOLABEL_NEXT: return give_up_volume(this);
        default: break;
        }
        break;
    default: break;
    }
    if (dev->requires_mount()) {
        dev->close();
        free_volume(dev);
    }
    const bool is_left_out = autochanger && leave_out_volume();
    const int next = give_up_volume(this);
    return is_left_out ? VOL_CHECK_LEFT_OUT : next;
}

int DCR::try_autolabel(bool opened) {
    if (dev->is_tape() && !opened) return AUTOLABEL_DEFAULT;
    const bool recycle = !dev->is_tape() && strcmp(VolCatInfo.VolCatStatus, "Recycle") == 0;
    if (dev->has_cap(CAP_LABEL) && (recycle || VolCatInfo.VolCatBytes == 0)) {
        if (!may_label_tape(this)) return AUTOLABEL_DEFAULT;
        if (!write_new_volume_label_to_dev(this, VolumeName, pool_name, recycle && opened)) {
            if (opened) give_up_unlabelled_volume();
            return AUTOLABEL_NEXT;
        }
        VolCatInfo.VolCatBytes = VolCatInfo.VolCatAmetaBytes = 0; // what a recycled one held before is gone
        dev->replaceVolCatInfo(VolCatInfo);
        if (!dir_update_volume_info(this, true)) return AUTOLABEL_ERROR;
        Qmsg(jcr, M_INFO, 0, "Labeled new Volume \"%s\" on %s device %s.\n", VolumeName, dev->print_type(),
             dev->print_name());
        return AUTOLABEL_READ;
    }
    if (!dev->has_cap(CAP_LABEL) && VolCatInfo.VolCatBytes == 0) {
        Qmsg(jcr, M_WARNING, 0, "%s device %s not configured to autolabel Volumes.\n", dev->print_type(),
             dev->print_name());
    }
    const bool is_away = dev->is_file() && access(dev->archive_name(), F_OK) != 0; // with its whole disk
    if (dev->is_removable() || is_away) return AUTOLABEL_DEFAULT;
    Qmsg(jcr, M_WARNING, 0, "Volume \"%s\" not on %s device %s.\n", VolumeName, dev->print_type(), dev->print_name());
    mark_volume_in_error();
    return AUTOLABEL_NEXT;
}

// --- The end of the data --------------------------------------------------------------------------------------------

static bool correct_catalog(DCR* dcr) {
    if (dir_update_volume_info(dcr, false)) return true;
    Qmsg(dcr->jcr, M_WARNING, 0, "Error updating Catalog\n");
    return false;
}

static bool is_tape_eod_valid(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    uint32_t known = dev->VolCatInfo.VolCatFiles;
    if (dev->file == known) {
        Qmsg(jcr, M_INFO, 0, "Ready to append to end of Volume \"%s\" at file=%d.\n", dcr->VolumeName, dev->file.get());
        return true;
    }
    if (dev->file < known) {
        Qmsg(jcr, M_ERROR, 0,
             "Dozuze cannot write on tape Volume \"%s\" because:\nThe number of files mismatch! Volume=%u Catalog=%u\n",
             dcr->VolumeName, dev->file.get(), known);
        return false;
    }
    Qmsg(jcr, M_WARNING, 0,
         "For Volume \"%s\":\nThe number of files mismatch! Volume=%u Catalog=%u\nCorrecting Catalog\n",
         dcr->VolumeName, dev->file.get(), known);
    dev->VolCatInfo.VolCatFiles = dev->file;
    dev->VolCatInfo.VolCatBlocks = dev->block_num;
    return correct_catalog(dcr);
}

bool disk_volume_is_whole(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    if (!dev->is_file()) return true;
    struct stat status;
    if (fstat(dev->fd(), &status) != 0) {
        berrno be;
        dev->dev_errno = errno;
        Mmsg(dev->errmsg, "Unable to stat device %s. ERR=%s\n", dev->print_name(), be.bstrerror());
        Qmsg(jcr, M_ERROR, 0, "%s", dev->errmsg);
        return false;
    }
    uint64 size = status.st_size;
    uint64 known = dev->VolCatInfo.VolCatBytes;
    if (size >= known) return true;
    char found[50], wanted[50];
    Mmsg(jcr->errmsg,
         "Dozuze cannot write on disk Volume \"%s\" because: The sizes do not match! Volume=%s Catalog=%s\n",
         dcr->VolumeName, edit_uint64_with_commas(size, found), edit_uint64_with_commas(known, wanted));
    Qmsg(jcr, M_ERROR, 0, "%s", jcr->errmsg);
    return false;
}

// The device stands at the end of the file.
static bool is_disk_eod_valid(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    char found[50], wanted[50];
    if (!disk_volume_is_whole(dcr)) return false;
    uint64 end = dev->file_addr;
    uint64 size = end;
    uint64 known = dev->VolCatInfo.VolCatBytes;
    edit_uint64_with_commas(known, wanted);
    // A daemon that was killed leaves blocks that the catalog never heard of, and perhaps half a one.
    if (size > known) {
        if (!dev->check_unknown_tail(known, size)) {
            Qmsg(jcr, M_ERROR, 0, "%s", dev->errmsg);
            return false;
        }
        if (size < end) {
            Qmsg(jcr, M_WARNING, 0, "Volume \"%s\" ended in an incomplete block, which has been cut off.\n",
                 dcr->VolumeName);
        }
        if (dev->lseek(dcr, size, SEEK_SET) < 0 || !dev->update_pos(dcr)) return false;
    }
    edit_uint64_with_commas(size, found);
    if (size == known) {
        Qmsg(jcr, M_INFO, 0, "Ready to append to end of Volume \"%s\" size=%s\n", dcr->VolumeName, found);
        return true;
    }
    Qmsg(jcr, M_WARNING, 0,
         "For Volume \"%s\":\n   The sizes do not match! Volume=%s Catalog=%s\n   Correcting Catalog\n",
         dcr->VolumeName, found, wanted);
    dev->VolCatInfo.VolCatBytes = size;
    dev->VolCatInfo.VolCatAmetaBytes = size;
    dev->VolCatInfo.VolCatFiles = static_cast<uint32_t>(size >> 32);
    return correct_catalog(dcr);
}

bool DCR::is_eod_valid() {
    bool ok = dev->is_tape() ? is_tape_eod_valid(this) : dev->is_file() ? is_disk_eod_valid(this) : true;
    if (!ok) mark_volume_in_error();
    return ok;
}

bool DCR::is_tape_position_ok() {
    if (!dev->is_tape() || dev->num_writers > 0) return true;
    int32_t file = dev->get_os_tape_file();
    if (file < 0 || file == static_cast<int32_t>(dev->file)) return true;
    WorkWithoutMutex work(dev, BST_DOING_ACQUIRE);
    Qmsg(jcr, M_ERROR, 0, "Invalid tape position on volume \"%s\" on device %s. Expected %d, got %d\n",
         dev->VolHdr.VolName, dev->print_name(), dev->file.get(), file);
    if (file > 0) mark_volume_in_error();
    release_volume();
    return false;
}

// --- Volumes that are given up --------------------------------------------------------------------------------------

// The drive may be to blame as well, so the catalog isn't told, and a second one stays in the drive for the operator.
bool DCR::leave_out_volume() {
    if (left_out[0] || !has_changer_program(this)) return false;
    bstrncpy(left_out, VolumeName);
    Qmsg(jcr, M_WARNING, 0,
         "Device %s can't read the label of the tape in slot %d, Volume \"%s\". The job takes another one.\n",
         dev->print_name(), VolCatInfo.Slot, VolumeName);
    volume_unused(this);
    return true;
}

// --- Marks in the catalog -------------------------------------------------------------------------------------------

// A cancelled job can't say that a volume is bad: all its reads and writes fail.
void DCR::mark_volume_in_error() {
    if (!jcr->is_job_canceled()) {
        Qmsg(jcr, M_INFO, 0, "Marking Volume \"%s\" in Error in Catalog.\n", VolumeName);
        dev->replaceVolCatInfo(VolCatInfo);
        dev->setVolCatStatus("Error");
        dir_update_volume_info(this, false);
    }
    volume_unused(this);
    dev->set_unload();
}

// A full or read-only disk says nothing about the volume, which will do once that is mended.
void DCR::give_up_unlabelled_volume() {
    const int32_t error = dev->dev_errno;
    if (dev->is_tape() || (error != ENOSPC && error != EDQUOT && error != EROFS)) return mark_volume_in_error();
    volume_unused(this);
    dev->set_unload();
}

// Without the label flag, which would declare the volume empty and ready to append.
bool DCR::mark_volume_not_inchanger() {
    Qmsg(jcr, M_ERROR, 0,
         "Autochanger Volume \"%s\" not found in slot %d.\n    Setting InChanger to zero in catalog.\n",
         getVolCatName(), VolCatInfo.Slot);
    VolCatInfo.InChanger = false;
    dev->replaceVolCatInfo(VolCatInfo);
    return dir_update_volume_info(this, false);
}
