// What must be settled when a volume or a file on it ends: each job's range in the catalog, the volume's counters and
// status, and word to the other jobs on the device. The change to the next volume is made in device/volcat.cc.
//
// The device's lock is held in here; see device/device.h about the director's answers that are awaited under it.
#include <cerrno>
#include <cstring>

#include "lib/core/system.h"
#include "lib/text/numbers.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/device/device_events.h"
#include "storage/storage.h"

// The limit that a volume of this size would exceed; 0: none.
static uint64 exceeded_limit(const DEVICE* dev, uint64 size) {
    for (const uint64 limit : {dev->max_volume_size, dev->VolCatInfo.VolCatMaxBytes}) {
        if (limit != 0 && size >= limit) return limit;
    }
    return 0;
}

uint64 limit_below_one_block(const DCR* dcr) {
    return exceeded_limit(dcr->dev, uint64{MAX_LABEL_DATA} + dcr->block->binbuf);
}

bool user_volume_size_reached(DCR* dcr, bool quiet) {
    DEVICE* dev = dcr->dev;
    const uint64 limit = exceeded_limit(dev, dev->VolCatInfo.VolCatBytes + dcr->block->binbuf);
    if (limit == 0) return false;
    char text[50];
    edit_uint64_with_commas(limit, text);
    if (!quiet) {
        Qmsg(dcr->jcr, M_INFO, 0,
             "User defined maximum volume size %s will be exceeded on device %s.\n   Marking Volume \"%s\" as Full.\n",
             text, dev->print_name(), dev->getVolCatName());
    }
    DMSG(100, "Maximum volume size %s exceeded Vol=%s device=%s.\nMarking Volume \"%s\" as Full.\n", text,
         dev->getVolCatName(), dev->print_name(), dev->getVolCatName());
    return true;
}

// Failing to record where a job's data lies makes it unrestorable: the job has failed.
static bool record_range(DCR* dcr, const char* VolumeName) {
    if (dir_create_jobmedia_record(dcr)) return true;
    DEVICE* dev = dcr->dev;
    dev->dev_errno = EIO;
    Mmsg(dev->errmsg, "Could not create JobMedia record for Volume=\"%s\" Job=%s\n", VolumeName, dcr->jcr->Job);
    QMSG_HERE(dcr->jcr, M_FATAL, 0, "%s", dev->errmsg);
    dcr->jcr->setJobStatus(JS_FATAL_ERROR);
    return false;
}

bool terminate_writing_volume(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (dev->is_ateot()) return true;
    check_stored_data(dcr);
    dev->VolCatInfo.VolCatFiles = dev->get_file();
    bool ok = record_range(dcr, dev->getVolCatName());
    // One that not even its label went to is as it was: on a tape the old label is still needed.
    const bool is_written = dev->VolCatInfo.VolCatBytes != 0;
    const bool needs_marks = is_written && dev->can_append();
    if (needs_marks && !dev->weof(1)) {
        dev->VolCatInfo.VolCatErrors++;
        Qmsg(dcr->jcr, M_ERROR, 0, "Error writing final EOF to tape. This Volume may not be readable.\n%s",
             dev->errmsg);
        ok = false;
    }
    ok = ok && (!is_written || write_ansi_ibm_labels(dcr, ANSI_WRITE_EOV, dev->VolHdr.VolName));
    if (is_written && strcmp(dev->VolCatInfo.VolCatStatus, "Append") == 0) {
        dev->setVolCatStatus("Full");
        DMSG(100, "Set VolCatStatus Full size=%lld vol=%s\n", dev->VolCatInfo.VolCatBytes, dev->getVolCatName());
    }
    if (!dir_update_volume_info(dcr, false)) {
        Mmsg(dev->errmsg, "Error sending Volume info to Director.\n");
        ok = false;
    }
    DMSG(150, "dir_update_volume_info vol=%s to terminate writing -- %s\n", dev->getVolCatName(), ok ? "OK" : "ERROR");

    dev->notify_newvol_in_attached_dcrs(nullptr);
    set_new_file_parameters(dcr);
    if (ok && dev->has_cap(CAP_TWOEOF) && needs_marks && !dev->weof(1)) {
        dev->VolCatInfo.VolCatErrors++;
        Qmsg(dcr->jcr, M_ERROR, 0, "%s", dev->errmsg);
    }
    dev->set_ateot();
    DMSG(150, "Leave terminate_writing_volume=%s -- %s\n", dev->getVolCatName(), ok ? "OK" : "ERROR");
    return ok;
}

// --- The last block of a tape ---------------------------------------------------------------------------------------

static uint32_t marks_behind_data(const DCR* dcr) {
    // ANSI and IBM labels stand behind the data's mark and end in one of their own.
    const bool has_labels = dcr->VolCatInfo.LabelType != LABELTYPE_OWN || dcr->device->label_type != LABELTYPE_OWN;
    return 1 + (dcr->dev->has_cap(CAP_TWOEOF) != 0) + has_labels;
}

static bool back_to_last_block(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    const bool is_before_marks = dev->bsf(static_cast<int>(marks_behind_data(dcr)));
    if (is_before_marks && dev->bsr(1)) return true;
    berrno be;
    Qmsg(dcr->jcr, M_ERROR, 0, "Backspace %s at EOT failed. ERR=%s\n", is_before_marks ? "record" : "file",
         be.bstrerror(dev->dev_errno));
    return false;
}

void reread_last_block(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    if (!dev->is_tape() || !dev->has_cap(CAP_BSR)) return;
    const bool is_last_file_empty = dev->EndFile + marks_behind_data(dcr) != dev->file;
    if (is_last_file_empty || !back_to_last_block(dcr)) return;
    DEV_BLOCK* own_block = dcr->block;
    dcr->block = new_block(dev);
    bool was_read = dcr->read_block_from_dev();
    uint32_t found = dcr->block->BlockNumber;
    free_block(dcr->block);
    dcr->block = own_block;

    if (!was_read) {
        Qmsg(jcr, M_ERROR, 0, "Re-read last block at EOT failed. ERR=%s", dev->errmsg);
    } else if (found == dev->LastBlock) {
        Qmsg(jcr, M_INFO, 0, "Re-read of last block succeeded.\n");
    } else if (dev->LastBlock > found + 1) {
        Qmsg(jcr, M_FATAL, 0,
             "Re-read of last block: block numbers differ by more than one.\nProbable tape misconfiguration and data "
             "loss. Read block=%u Want block=%u.\n",
             found, dev->LastBlock);
        jcr->setJobStatus(JS_FATAL_ERROR);
    } else {
        Qmsg(jcr, M_ERROR, 0, "Re-read of last block OK, but block numbers differ. Read block=%u Want block=%u.\n",
             found, dev->LastBlock);
    }
}

// --- A new volume or file -------------------------------------------------------------------------------------------

bool check_for_newvol_or_newfile(DCR* dcr) {
    if (!dcr->NewVol && !dcr->NewFile) return true;
    if (dcr->jcr->is_job_canceled()) {
        DMSG(100, "Canceled\n");
        return false;
    }
    if (!record_range(dcr, dcr->VolumeName)) {
        set_new_volume_parameters(dcr);
        dcr->dev->dev_errno = EIO;
        return false;
    }
    if (dcr->NewVol) {
        set_new_volume_parameters(dcr);
    } else {
        set_new_file_parameters(dcr);
    }
    return true;
}

bool do_new_file_bookkeeping(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    bool ok = record_range(dcr, dcr->VolumeName);
    if (ok) {
        dev->VolCatInfo.VolCatFiles = dev->get_file();
        ok = dir_update_volume_info(dcr, false);
    }
    if (!ok) {
        terminate_writing_volume(dcr);
        dev->dev_errno = EIO;
        return false;
    }
    dev->notify_newfile_in_attached_dcrs();
    set_new_file_parameters(dcr);
    return true;
}
