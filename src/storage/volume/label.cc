// Labels on devices: which volume is this, and may the job use it; a new or a recycled volume gets its label; sessions
// are bracketed by theirs. How labels look is left to label_record.cc.
//
// The reason of a failure is left in the job's errmsg, or reported where the caller couldn't know it.
#include <sys/stat.h>

#include <cstring>
#include <ctime>
#include <memory>

#include "applog/clog.h"
#include "lib/core/system.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/storage.h"

struct RecordDeleter {
    void operator()(DEV_RECORD* record) const { free_record(record); }
};
using RecordPtr = std::unique_ptr<DEV_RECORD, RecordDeleter>;

// --- Reading --------------------------------------------------------------------------------------------------------

static void count_label_error(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    if (dcr->dev->poll) return;
    if (jcr->label_errors++ <= 100) return;
    Qmsg(jcr, M_FATAL, 0, "Too many tries: %s", jcr->errmsg);
    jcr->setJobStatus(JS_FATAL_ERROR);
}

static int refuse_volume(DCR* dcr, int status) {
    empty_block(dcr->block);
    dcr->dev->rewind(dcr);
    return status;
}

static int refuse_wrong_volume(DCR* dcr, int status) {
    DEVICE* dev = dcr->dev;
    Mmsg(dcr->jcr->errmsg, "Wrong Volume mounted on %s device %s: Wanted %s have %s\n", dev->print_type(),
         dev->print_name(), dcr->VolumeName, dev->VolHdr.VolName);
    count_label_error(dcr);
    return refuse_volume(dcr, status);
}

// Reads the first record into dev->VolHdr.
static bool read_label_record(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    RecordPtr record(new_record());
    empty_block(dcr->block);
    if (!dcr->read_block_from_dev()) {
        Mmsg(jcr->errmsg, "Requested Volume \"%s\" on %s device %s is not a Dozuze labeled Volume, because: ERR=%s",
             dcr->VolumeName, dev->print_type(), dev->print_name(), dev->print_errmsg());
    } else if (!read_record_from_block(dcr, record.get())) {
        Mmsg(jcr->errmsg, "Could not read Volume label from block.\n");
    } else if (!unser_volume_label(dev, record.get())) {
        Mmsg(jcr->errmsg, "Could not unserialize Volume label: ERR=%s\n", dev->print_errmsg());
    } else if (strcmp(dev->VolHdr.Id, LABEL_ID) != 0 && strcmp(dev->VolHdr.Id, OLD_LABEL_ID) != 0) {
        Mmsg(jcr->errmsg, "Volume Header Id bad: %s\n", dev->VolHdr.Id);
    } else {
        return true;
    }
    return false;
}

// A damaged label doesn't keep a daemon that goes on past errors (option -p) from the sound data behind it: on a disk the
// file's name says which volume it is.
static bool does_without_label(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (!forge_on || !dcr->is_reading() || !dev->is_file() || !*dcr->VolumeName || *dcr->VolumeName == '*') {
        return false;
    }
    const bool is_whole = find_next_whole_block(dcr, 0) == 0;
    dev->rewind(dcr);
    if (is_whole) return false;
    Qmsg(dcr->jcr, M_ERROR, 0, "The label of Volume \"%s\" on device %s is damaged. Going on without it.\n",
         dcr->VolumeName, dev->print_name());
    Volume_Label label{};
    label.LabelType = VOL_LABEL;
    label.VerNum = LABEL_VERSION;
    bstrncpy(label.VolName, dcr->VolumeName);
    dev->set_label(label);
    return true;
}

// Reserves the volume that was found for the job.
static bool reserve_found_volume(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    if (reserve_volume(dcr, dev->VolHdr.VolName)) return true;
    if (jcr->errmsg[0] == 0) {
        Mmsg(jcr->errmsg, "Could not reserve volume %s on %s device %s\n", dev->VolHdr.VolName, dev->print_type(),
             dev->print_name());
    }
    return false;
}

static int read_and_check_label(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    if (!dev->is_open() && !dev->open(dcr, OPEN_READ_ONLY)) {
        pm_strcpy(jcr->errmsg, dev->print_errmsg());
        return VOL_IO_ERROR;
    }
    dev->clear_labeled();
    dev->clear_append();
    dev->clear_read();
    dev->label_type = LABELTYPE_OWN;
    if (!dev->rewind(dcr)) {
        Mmsg(jcr->errmsg, "Couldn't rewind %s device %s: ERR=%s\n", dev->print_type(), dev->print_name(),
             dev->print_errmsg());
        return VOL_NO_MEDIA;
    }
    if (does_without_label(dcr)) {
        dev->set_labeled();
        if (!reserve_found_volume(dcr)) return refuse_volume(dcr, VOL_NAME_ERROR);
        empty_block(dcr->block);
        return VOL_OK;
    }
    bstrncpy(dev->VolHdr.Id, "**error**");

    // A pool's type is that of labels to come: the label command doesn't know it, and the first job writes them.
    const bool needs_foreign = dcr->device->label_type != LABELTYPE_OWN;
    bool has_foreign = false;
    if (needs_foreign || dcr->VolCatInfo.LabelType != LABELTYPE_OWN || dev->has_cap(CAP_CHECKLABELS)) {
        int status = read_ansi_ibm_label(dcr);
        if (status == VOL_NAME_ERROR || status == VOL_LABEL_ERROR) return refuse_wrong_volume(dcr, status);
        if (status != VOL_OK && needs_foreign) return refuse_volume(dcr, status);
        has_foreign = status == VOL_OK;
        if (!has_foreign) dev->rewind(dcr);
    }

    bool has_label = read_label_record(dcr);
    if (!dev->is_volume_to_unload()) dev->clear_unload();
    if (!has_label) {
        if (dev->is_file() && dcr->is_reading()) suggest_salvage(jcr);
        return refuse_volume(dcr, VOL_NO_LABEL);
    }
    const Volume_Label& label = dev->VolHdr;
    if (label.VerNum < 9 || label.VerNum > LABEL_VERSION) {
        Mmsg(jcr->errmsg, "Volume on %s device %s has wrong Dozuze version. Wanted %d got %d\n", dev->print_type(),
             dev->print_name(), LABEL_VERSION, label.VerNum);
        return refuse_volume(dcr, VOL_VERSION_ERROR);
    }
    if (label.LabelType != PRE_LABEL && label.LabelType != VOL_LABEL) {
        Mmsg(jcr->errmsg, "Volume on %s device %s has bad Dozuze label type: %x\n", dev->print_type(),
             dev->print_name(), label.LabelType);
        count_label_error(dcr);
        return refuse_volume(dcr, VOL_LABEL_ERROR);
    }
    dev->set_labeled();
    const char* wanted = dcr->VolumeName;
    if (*wanted && *wanted != '*' && strcmp(wanted, label.VolName) != 0) {
        return refuse_wrong_volume(dcr, VOL_NAME_ERROR);
    }
    if (debug_wanted(100)) dump_volume_label(dev);

    // To the label's block: whoever writes begins there.
    if (!dev->has_cap(CAP_STREAM)) {
        dev->rewind(dcr);
        if (has_foreign) {
            int status = read_ansi_ibm_label(dcr);
            if (status != VOL_OK) return refuse_volume(dcr, status);
        }
    }
    if (!reserve_found_volume(dcr)) return refuse_volume(dcr, VOL_NAME_ERROR);
    if (!dev->has_cap(CAP_STREAM)) empty_block(dcr->block); // there the first data may follow in the label's block
    return VOL_OK;
}

int read_dev_volume_label(DCR* dcr) {
    const int status = read_and_check_label(dcr);
    // It may have grown for the volume's older blocks. New ones are of the size that is configured now.
    if (dcr->is_writing()) resize_block(dcr->block, 0);
    return status;
}

// --- Writing --------------------------------------------------------------------------------------------------------

// Leaves the device behind ANSI or IBM labels: those that are there, or new ones where they are configured.
static bool pass_foreign_labels(DCR* dcr, const char* VolName) {
    DEVICE* dev = dcr->dev;
    if (dev->label_type == LABELTYPE_OWN) return write_ansi_ibm_labels(dcr, ANSI_WRITE_VOLUME, VolName);
    if (read_ansi_ibm_label(dcr) == VOL_OK) return true;
    dev->rewind(dcr);
    return false;
}

// The label's block goes straight to the device, never through a spool.
static bool write_new_label_block(DCR* dcr, const char* VolName, const char* PoolName) {
    DEVICE* dev = dcr->dev;
    empty_block(dcr->block);
    if (!dev->rewind(dcr)) {
        DMSG(130, "Bad status on %s from rewind: ERR=%s\n", dev->print_name(), dev->print_errmsg());
        return false;
    }
    dev->set_append();
    dcr->EndFile = dcr->EndBlock = 0; // what was read there before is gone
    create_volume_header(dev, VolName, PoolName);
    if (!pass_foreign_labels(dcr, VolName)) return false;
    empty_record(dcr->rec);
    create_volume_label_record(dcr, dev, dcr->rec);
    dcr->rec->Stream = dcr->rec->StreamType = 0;
    dcr->block->BlockNumber = 0;
    return write_record_to_block(dcr, dcr->rec) && dcr->write_block_to_dev();
}

static bool open_to_label(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (dev->open(dcr, OPEN_READ_WRITE) || (!dev->is_tape() && dev->open(dcr, CREATE_READ_WRITE))) return true;
    if (dev->poll) return false;
    Qmsg(dcr->jcr, M_WARNING, 0, "Open %s device %s Volume \"%s\" failed: ERR=%s\n", dev->print_type(),
         dev->print_name(), dcr->VolumeName, dev->bstrerror());
    return false;
}

static bool empty_old_volume(DCR* dcr, const char* VolName) {
    DEVICE* dev = dcr->dev;
    bstrncpy(dcr->VolumeName, VolName);
    if (!dev->is_tape()) volume_unused(dcr);
    if (!dev->truncate(dcr)) return false;
    if (!dev->is_tape()) dev->close_part();
    return true;
}

// What has no label that can be read may be anybody's, or a volume that has one bad byte.
static bool is_file_empty(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    struct stat status;
    if (!dev->is_file() || (fstat(dev->fd(), &status) == 0 && status.st_size == 0)) return true;
    Mmsg(dev->errmsg,
         "The file of Volume \"%s\" on device %s isn't empty. It gets no new label: move it away if it isn't needed.\n",
         dcr->getVolCatName(), dev->print_name());
    Qmsg(dcr->jcr, M_WARNING, 0, "%s", dev->errmsg);
    return false;
}

// What lies at the beginning of a tape, where no label was found.
enum class TapeStart { nothing, foreign, own, unreadable };

// Drives answer for a blank tape as for a damaged one, but only on the latter there is a mark to go to.
static TapeStart look_at_tape(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (!dev->rewind(dcr)) return TapeStart::unreadable;
    POOL_MEM buffer(PM_MESSAGE);
    buffer.check_size(MAX_DEVICE_BLOCK_SIZE);
    errno = 0;
    const ssize_t length = dev->read(buffer.c_str(), MAX_DEVICE_BLOCK_SIZE);
    const int error = errno;
    TapeStart found = TapeStart::foreign;
    if (length < 0) {
        dev->clrerror(-1);
        found = error == EIO && !dev->fsf(1) ? TapeStart::nothing : TapeStart::unreadable;
    } else if (length == 0) {
        found = TapeStart::nothing;
    } else if (length >= BLKHDR2_LENGTH && memcmp(buffer.c_str() + BLKHDR_ID_OFFSET, BLKHDR2_ID, 3) == 0) {
        found = TapeStart::own;
    }
    dev->rewind(dcr);
    return found;
}

bool may_label_tape(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (!dev->is_tape() || dev->label_type != LABELTYPE_OWN) return true;
    const TapeStart found = look_at_tape(dcr);
    const bool is_asked_for = dcr->jcr->JobId == 0; // an operator knows which tape he wants to use anew
    if (found == TapeStart::nothing || (found == TapeStart::foreign && is_asked_for)) return true;
    Mmsg(dev->errmsg, "The tape in %s isn't blank, but its label can't be read. It gets no new one.\n",
         dev->print_name());
    if (!dev->poll) Qmsg(dcr->jcr, M_WARNING, 0, "%s", dev->errmsg);
    return false;
}

static bool label_volume(DCR* dcr, const char* VolName, const char* PoolName, bool relabel) {
    DEVICE* dev = dcr->dev;
    if (relabel && !empty_old_volume(dcr, VolName)) return false;
    dev->setVolCatName(VolName);
    dcr->setVolCatName(VolName);
    dev->clearVolCatBytes();
    if (!open_to_label(dcr) || (!relabel && !(is_file_empty(dcr) && may_label_tape(dcr)))) return false;
    if (!write_new_label_block(dcr, VolName, PoolName)) return false;
    if (dev->weof(1)) {
        dev->set_labeled();
        write_ansi_ibm_labels(dcr, ANSI_WRITE_EOF, dev->VolHdr.VolName);
    }
    if (debug_wanted(100)) dump_volume_label(dev);
    return reserve_found_volume(dcr);
}

bool write_new_volume_label_to_dev(DCR* dcr, const char* VolName, const char* PoolName, bool relabel) {
    if (!VolName || !*VolName) {
        PMSG(0, "=== ERROR: write_new_volume_label_to_dev called with NULL VolName\n");
        return false;
    }
    bool ok = label_volume(dcr, VolName, PoolName, relabel);
    if (!ok) volume_unused(dcr);
    dcr->dev->clear_append();
    return ok;
}

bool write_volume_label_to_block(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    RecordPtr record(new_record());
    empty_block(dcr->block);
    dcr->block->BlockNumber = 0;
    create_volume_label_record(dcr, dev, record.get());
    if (write_record_to_block(dcr, record.get())) return true;
    Qmsg(dcr->jcr, M_FATAL, 0, "Cannot write Volume label to block for %s device %s\n", dev->print_type(),
         dev->print_name());
    dcr->jcr->setJobStatus(JS_FATAL_ERROR);
    return false;
}

// --- A volume comes into use ----------------------------------------------------------------------------------------

static bool fail(DCR* dcr, const char* what) {
    DEVICE* dev = dcr->dev;
    Qmsg(dcr->jcr, M_FATAL, 0, "%s on %s device %s: ERR=%s\n", what, dev->print_type(), dev->print_name(),
         dev->print_errmsg());
    dcr->jcr->setJobStatus(JS_FATAL_ERROR);
    return false;
}

// To the start of the volume; a recycled one is emptied.
static bool go_to_start(DCR* dcr, bool recycle) {
    DEVICE* dev = dcr->dev;
    if (!dev->rewind(dcr)) return fail(dcr, "Rewind error");
    if (!recycle) return true;
    if (!dev->truncate(dcr)) return fail(dcr, "Truncate error");
    LOGMSG(AL_INFO, "Recycled volume \"%s\", all previous data lost.", dcr->VolumeName);
    if (!dev->open(dcr, OPEN_READ_WRITE)) return fail(dcr, "Failed to re-open DVD after truncate");
    return true;
}

static void reset_counters(DEVICE* dev, bool recycle) {
    MutexGuard guard(dev->volcat_mutex);
    VOLCAT_INFO& info = dev->VolCatInfo;
    info.VolCatJobs = info.VolCatFiles = info.VolCatErrors = 0;
    info.VolCatBlocks = info.VolCatAmetaBlocks = 0;
    info.VolCatRBytes = info.VolCatAmetaRBytes = 0;
    if (recycle) {
        info.VolCatMounts++;
    } else {
        info.VolCatMounts = 1;
        info.VolCatWrites = info.VolCatAmetaWrites = 1;
        info.VolCatReads = info.VolCatAmetaReads = 1;
    }
    info.VolFirstWritten = time(nullptr);
}

bool DCR::rewrite_volume_label(bool recycle) {
    ASSERT(VolumeName[0] != 0);
    const bool is_stream = dev->has_cap(CAP_STREAM);
    if (!dev->open(this, is_stream ? OPEN_WRITE_ONLY : OPEN_READ_WRITE)) { // who reads from a FIFO must see no end here
        Qmsg(jcr, M_WARNING, 0, "Open %s device %s Volume \"%s\" failed: ERR=%s\n", dev->print_type(),
             dev->print_name(), VolumeName, dev->bstrerror());
        return false;
    }
    dev->VolHdr.LabelType = VOL_LABEL;
    dev->set_append();
    dev->clearVolCatBytes();
    dev->setVolCatStatus("Append");
    if (!is_stream && !go_to_start(this, recycle)) return false;
    if (!write_volume_label_to_block(this)) return false;
    dev->setVolCatInfo(false);
    if (!pass_foreign_labels(this, dev->VolHdr.VolName)) return false;
    if (!write_block_to_dev()) {
        Qmsg(jcr, M_ERROR, 0, "Unable to write %s device %s: ERR=%s\n", dev->print_type(), dev->print_name(),
             dev->print_errmsg());
        return false;
    }
    dev->set_labeled();
    reset_counters(dev, recycle);
    if (recycle) dir_create_jobmedia_record(this, true);
    dev->setVolCatStatus("Append");
    dev->setVolCatName(VolumeName);
    if (!dir_update_volume_info(this, true)) return false;
    if (recycle) {
        Qmsg(jcr, M_INFO, 0, "Recycled volume \"%s\" on %s device %s, all previous data lost.\n", VolumeName,
             dev->print_type(), dev->print_name());
    } else {
        Qmsg(jcr, M_INFO, 0, "Wrote label to prelabeled Volume \"%s\" on %s device %s\n", VolumeName, dev->print_type(),
             dev->print_name());
    }
    return true;
}

// --- Sessions -------------------------------------------------------------------------------------------------------

// The end label names the place where it is written. That place may be on another volume already than the job's last
// block, whose range the catalog still has to learn: the DCR keeps its own end.
static void create_end_label(DCR* dcr, DEV_RECORD* record) {
    const DEVICE* dev = dcr->dev;
    uint32_t block = dcr->EndBlock;
    uint32_t file = dcr->EndFile;
    if (dev->is_tape()) {
        dcr->EndBlock = dev->EndBlock;
        dcr->EndFile = dev->EndFile;
    } else {
        const uint64 address = dev->file_addr;
        dcr->EndBlock = static_cast<uint32_t>(address);
        dcr->EndFile = static_cast<uint32_t>(address >> 32);
    }
    create_session_label(dcr, record, EOS_LABEL);
    dcr->EndBlock = block;
    dcr->EndFile = file;
}

bool write_session_label(DCR* dcr, int kind) {
    if (kind != SOS_LABEL && kind != EOS_LABEL) {
        Jmsg(dcr->jcr, M_ABORT, 0, "Bad Volume session label request=%d\n", kind);
        return false;
    }
    RecordPtr record(new_record());
    if (kind == SOS_LABEL) {
        set_start_vol_position(dcr);
        create_session_label(dcr, record.get(), kind);
    } else {
        create_end_label(dcr, record.get());
    }
    record->FileIndex = kind;
    if (!can_write_record_to_block(dcr->block, record.get()) && !dcr->write_block_to_device()) return false;
    return dcr->write_record(record.get());
}
