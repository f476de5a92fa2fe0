// Mounting a volume to write to: the director says which, a changer or an operator brings it, and the device is left at
// the end of its data. Whether what is in the device will do is decided in mounted_volume.cc.
//
// Each pass that fails marks its volume for unloading, so that the next one begins with another. Jobs mount side by side:
// volumes are shared out under the volume-list lock, and a drive that a tape is taken from is blocked meanwhile.
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "lib/core/system.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/device/autochanger.h"
#include "storage/device/device_events.h"

// --- Choosing -------------------------------------------------------------------------------------------------------

// The mounted volume must also be this device's own in the volume list: an idle device may have lost it to another one.
static bool holds_mounted_volume(DCR* dcr) {
    VolumeListGuard guard;
    VOLRES* volume = dcr->dev->vol;
    if (!volume || strcmp(volume->vol_name, dcr->dev->VolHdr.VolName) != 0) {
        return reserve_volume(dcr, dcr->dev->VolHdr.VolName) != nullptr;
    }
    dcr->reserved_volume = true;
    return true;
}

bool DCR::is_suitable_volume_mounted() {
    if (dev->VolHdr.VolName[0] == 0 || dev->swap_dev || dev->must_unload()) return false;
    bstrncpy(VolumeName, dev->VolHdr.VolName);
    return dir_get_volume_info(this, GET_VOL_INFO_FOR_WRITE) && holds_mounted_volume(this);
}

// Another job's volume is in the device, and ours doesn't go with it. That job must be able to finish: the device is
// free while we wait. A job that is cancelled meanwhile doesn't get it back.
static void wait_for_others(DCR* dcr, int& retries, uint64 seen_releases) {
    DEVICE* dev = dcr->dev;
    dev->lock();
    int32_t blocked = dev->blocked();
    unblock_device(dev);
    dev->unlock();
    wait_for_device(dcr, retries, seen_releases);
    dev->block_for_job(dcr->jcr, blocked);
}

bool DCR::find_a_volume() {
    if (!is_suitable_volume_mounted()) {
        bool have_vol = false;
        {
            VolumeListGuard guard;
            if (VOLRES* volume = dev->vol) {
                bstrncpy(VolumeName, volume->vol_name);
                have_vol = true;
            }
        }
        if (have_vol) have_vol = dir_get_volume_info(this, GET_VOL_INFO_FOR_WRITE);
        int retries = 0;
        while (!have_vol) {
            uint64 releases = device_release_count();
            if (dir_find_next_appendable_volume(this)) break;
            if (jcr->is_job_canceled()) return false;
            bool go_on = true;
            if (!must_wait() && !is_dev_written_by_others()) {
                go_on = dir_ask_sysop_to_create_appendable_volume(this);
            } else if (acquiring) {
                // The jobs that hold the volume may be queueing for this device, behind us.
                gave_way = true;
                seen_releases = releases;
                go_on = false;
            } else {
                wait_for_others(this, retries, releases);
            }
            if (!go_on || jcr->is_job_canceled()) return false;
        }
    }
    return haveVolCatInfo() || dir_get_volume_info(this, GET_VOL_INFO_FOR_WRITE);
}

// --- Bringing -------------------------------------------------------------------------------------------------------

void DCR::release_volume() {
    unload_autochanger(this, -1);
    if (WroteVol) Qmsg(jcr, M_ERROR, 0, "Hey!!!!! WroteVol non-zero !!!!!\n");
    if (dev->is_open()) {
        if (dev->is_tape() && dev->has_cap(CAP_ALWAYSOPEN)) {
            dev->offline_or_rewind();
        } else {
            device_close_event(this);
            dev->close();
        }
    }
    free_volume(dev);
    dev->file = 0;
    dev->block_num = 0;
    dev->EndFile = dev->EndBlock = 0;
    dev->replaceVolCatInfo({});
    dev->clear_volhdr();
    dev->clear_labeled();
    dev->clear_read();
    dev->clear_append();
    dev->label_type = LABELTYPE_OWN;
    VolumeName[0] = 0;
}

void DCR::do_unload() {
    if (!dev->must_unload()) return;
    DMSG(100, "must_unload release %s\n", dev->print_name());
    release_volume();
    dev->clear_unload();
}

bool DCR::do_load(bool writing) {
    if (!dev->must_load()) return true;
    DMSG(100, "Must load %s\n", dev->print_name());
    if (autoload_device(this, writing, nullptr) <= 0) return false;
    dev->clear_load();
    return true;
}

void DCR::do_swapping() {
    DEVICE* source;
    int32_t slot = -1;
    {
        VolumeListGuard guard;
        source = dev->swap_dev;
        if (!source) return;
        if (VOLRES* volume = dev->vol) slot = volume->get_slot();
    }
    if (source->must_unload()) {
        if (slot != -1) source->set_slot(slot);
        if (!unload_dev(this, source)) DMSG(100, "Swap with dev=%s: it could not be unloaded\n", source->print_name());
    }
    VolumeListGuard guard;
    if (VOLRES* volume = dev->vol) {
        volume->clear_swapping();
        volume->set_in_use();
        Volume_Label unknown = dev->VolHdr; // whether the right volume is here now shows its label
        unknown.VolName[0] = 0;
        dev->set_label(unknown);
    }
    dev->swap_dev = nullptr;
}

// --- Opening --------------------------------------------------------------------------------------------------------

static bool open_for_writing(DCR* dcr) {
    return dcr->dev->open(dcr, dcr->dev->has_cap(CAP_STREAM) ? OPEN_WRITE_ONLY : OPEN_READ_WRITE);
}

// A volume that isn't there yet is made by labelling it.
static bool open_or_label(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (open_for_writing(dcr)) return true;
    if (!dev->is_file() || !dev->requires_mount() || dev->is_mounted()) {
        dcr->try_autolabel(false);
        if (open_for_writing(dcr)) return true;
        if (dev->is_file() && dev->is_removable() && dev->scan_dir_for_volume(dcr) && open_for_writing(dcr)) {
            return true;
        }
        if (dcr->try_autolabel(false) == AUTOLABEL_READ) return true;
    }
    if (dev->poll) return false;
    Qmsg(dcr->jcr, M_WARNING, 0, "Open of %s device %s Volume \"%s\" failed: ERR=%s\n", dev->print_type(),
         dev->print_name(), dcr->VolumeName, dev->bstrerror());
    return false;
}

// --- The whole road -------------------------------------------------------------------------------------------------

// What became of a volume. One that is passed over is left as it is, and says nothing against the device: any number may be.
enum Pass { pass_again, pass_over, pass_done, pass_failed };

// A file that was there before it became a volume may be longer than the label, and what lies behind the last block
// would end every restore.
static bool cut_behind_label(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (!dev->is_file() || ftruncate(dev->fd(), static_cast<off_t>(dev->file_addr.get())) == 0) return true;
    berrno be;
    dev->dev_errno = errno;
    Jmsg(dcr->jcr, M_WARNING, 0, "Unable to truncate device %s. ERR=%s\n", dev->print_name(), be.bstrerror());
    dcr->WroteVol = false; // the label is all that was written
    return false;
}

// The label is read and right. Leaves the device at the end of the data or behind a fresh label.
static Pass position_for_append(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (!dev->haveVolCatInfo()) {
        if (!dcr->find_a_volume()) return dcr->gave_way ? pass_failed : pass_again;
        // The volume may have become full on another device since it was chosen, and this is the next one. Nothing of
        // that may go into the file that is open.
        if (strcmp(dcr->VolumeName, dev->VolHdr.VolName) != 0) {
            dev->set_unload();
            return pass_again;
        }
        dev->replaceVolCatInfo(dcr->VolCatInfo);
    }
    // A lost catalog, or one that came back from an older copy, gives names of old volumes once more.
    if (dev->VolHdr.LabelType != PRE_LABEL && dev->VolCatInfo.VolCatBytes == 0) {
        Qmsg(dcr->jcr, M_WARNING, 0, "Volume \"%s\" holds data that the catalog doesn't know. It is left as it is.\n",
             dcr->VolumeName);
        dcr->mark_volume_in_error();
        return pass_over;
    }
    bool recycle = strcmp(dev->VolCatInfo.VolCatStatus, "Recycle") == 0;
    if (dev->VolHdr.LabelType == PRE_LABEL || recycle) {
        dcr->WroteVol = false;
        if (dcr->PrevVolName[0]) bstrncpy(dev->VolHdr.PrevVolName, dcr->PrevVolName);
        dev->dev_errno = 0;
        if ((recycle || disk_volume_is_whole(dcr)) && dcr->rewrite_volume_label(recycle) && cut_behind_label(dcr)) {
            return pass_done;
        }
        dcr->give_up_unlabelled_volume();
        return pass_again;
    }
    Qmsg(dcr->jcr, M_INFO, 0, "Volume \"%s\" previously written, moving to end of data.\n", dcr->VolumeName);
    if (!dev->eod(dcr)) {
        Qmsg(dcr->jcr, M_ERROR, 0, "Unable to position to end of data on %s device %s: ERR=%s\n", dev->print_type(),
             dev->print_name(), dev->bstrerror());
        dcr->mark_volume_in_error();
        return pass_again;
    }
    if (!dcr->is_eod_valid()) return pass_again;
    dev->VolCatInfo.VolCatMounts++;
    if (!dir_update_volume_info(dcr, false)) return pass_failed;
    empty_block(dcr->block);
    return pass_done;
}

// While this job waited, another one made the device ready with the volume that was found.
static bool is_ready_already(const DCR* dcr) {
    const DEVICE* dev = dcr->dev;
    return dev->can_write() && dev->num_writers > 0 && !dev->must_unload() &&
           strcmp(dev->VolHdr.VolName, dcr->VolumeName) == 0 && strcmp(dcr->VolCatInfo.VolCatStatus, "Recycle") != 0;
}

// The volume is chosen. Leaves it in the device, ready for the next block.
static Pass bring_volume(DCR* dcr, int tries) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    dev->notify_newvol_in_attached_dcrs(dcr->getVolCatName());
    dcr->setVolCatInfo(false); // others may use the volume until it is read again

    const int loaded = autoload_device(dcr, true, nullptr);
    if (loaded == SLOT_IS_EMPTY && dcr->mark_volume_not_inchanger() && !dcr->VolCatInfo.InChanger) {
        volume_unused(dcr);
        return pass_over;
    }
    bool autochanger = loaded > 0;
    if (!autochanger) dcr->VolCatInfo.Slot = 0;
    bool ask = !autochanger && tries > 1;
    if (dev->is_tape() && dev->has_cap(CAP_AUTOMOUNT) && !dev->must_unload()) ask = false;
    if (!dev->is_removable()) ask = false;
    if (ask) {
        dcr->setVolCatInfo(false);
        if (!dir_ask_sysop_to_mount_volume(dcr, true)) return pass_failed;
    }
    if (jcr->is_job_canceled()) return pass_failed;
    if (dev->poll && dev->has_cap(CAP_CLOSEONPOLL)) {
        dev->close();
        free_volume(dev);
    }
    if (!open_or_label(dcr)) {
        const bool is_left_out = autochanger && dcr->leave_out_volume();
        dev->set_unload();
        return is_left_out ? pass_over : pass_again;
    }
    for (;;) {
        switch (dcr->check_volume_label(autochanger)) {
        case VOL_CHECK_OK: return position_for_append(dcr);
        case VOL_CHECK_REREAD: continue;
        case VOL_CHECK_NEXT: dev->set_unload(); return pass_again;
        case VOL_CHECK_LEFT_OUT: dev->set_unload(); return pass_over;
        default: return pass_failed;
        }
    }
}

static Pass try_one_volume(DCR* dcr, int tries) {
    dcr->do_unload();
    dcr->do_swapping();
    dcr->do_load(true);
    if (!dcr->find_a_volume() || dcr->jcr->is_job_canceled()) return pass_failed;
    if (is_ready_already(dcr)) return pass_done;
    Pass pass = bring_volume(dcr, tries);
    // The other jobs on the device must not write to what a failure leaves behind: one of them brings the next volume.
    if (pass != pass_done) dcr->dev->clear_append();
    return pass;
}

bool DCR::mount_next_write_volume() {
    init_device_wait_timers(this);
    Pass pass = pass_again;
    for (int tries = 0; pass == pass_again || pass == pass_over;) {
        if (pass == pass_again && ++tries > 5) {
            VolCatInfo.Slot = 0;
            if (!dir_ask_sysop_to_mount_volume(this, true)) {
                fail_job(jcr, "Too many errors trying to mount %s device %s.\n", dev->print_type(), dev->print_name());
                break;
            }
        }
        if (jcr->is_job_canceled()) {
            fail_job(jcr, "Job %u canceled.\n", jcr->JobId.get());
            break;
        }
        pass = try_one_volume(this, tries);
    }
    if (pass == pass_done) dev->set_append();
    return pass == pass_done;
}
