// Which device gets a volume. A volume is on one drive at most, and a drive holds one at most: a job keeps what its
// device has, replaces it, fetches a volume from an idle drive, or is refused with the reason in its errmsg.
#include <cstring>

#include "lib/core/system.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/storage.h"

// A job that has just ended its data still closes the volume, and the device no longer counts it as a user. The volume
// stays its own until it says that it doesn't need it any more.
static bool is_taken(const VOLRES* volume) {
    return volume->dev->is_busy() || volume->is_in_use();
}

// --- May the job use it? --------------------------------------------------------------------------------------------

bool can_use_volume(DCR* dcr, const char* VolumeName) {
    SD_JCR* jcr = dcr->jcr;
    if (jcr->is_job_canceled()) {
        pm_strcpy(jcr->errmsg, "Job is canceled\n");
        return false;
    }
    VolumeListGuard guard;
    const VOLRES* volume = find_volume(VolumeName);
    if (!volume || volume->dev == dcr->dev || !is_taken(volume)) return true;
    Mmsg(jcr->errmsg, "Volume=%s in use on another device %s.\n", VolumeName, volume->dev->print_name());
    return false;
}

bool DCR::can_i_use_volume() {
    return can_use_volume(this, VolumeName);
}

bool DCR::can_i_write_volume() {
    if (is_read_volume(VolumeName)) {
        Mmsg(jcr->errmsg, "Found in read list; cannot write vol=%s\n", VolumeName);
        return false;
    }
    return can_i_use_volume();
}

// --- Reserving ------------------------------------------------------------------------------------------------------
// All of it runs under the volume-list lock.

// Makes room on the job's device, which has another volume. False: that one belongs to others, who have reserved it or
// are writing to it.
static bool replace_old_volume(DCR* dcr, VOLRES* old) {
    DEVICE* dev = dcr->dev;
    if (old->is_in_use() && (!dcr->reserved_volume || dcr->is_dev_written_by_others())) {
        Mmsg(dcr->jcr->errmsg, "Cannot free Volume \"%s\", because it is reserved by someone else.\n", old->vol_name);
        dcr->set_wait();
        return false;
    }
    if (dev->label_name() == old->vol_name) dev->set_unload();
    if (old->is_swapping()) { // it was to come here, and is wanted no longer
        old->clear_swapping();
        dev->swap_dev = nullptr;
    }
    free_volume(dev);
    return true;
}

static void refuse(DCR* dcr, const VOLRES* volume) {
    SD_JCR* jcr = dcr->jcr;
    const DEVICE* dev = dcr->dev;
    const DEVICE* other = volume->dev;
    Qmsg(jcr, M_WARNING, 0,
         "Need volume for %s from other drive, but swap not possible. Status: reader=%d writers=%d reserves=%d swap=%d "
         "vol=%s from dev=%s to %s\n",
         dcr->is_writing() ? "write" : "read", other->can_read(), other->num_writers.get(), other->num_reserved(),
         volume->is_swapping(), volume->vol_name, other->print_name(), dev->print_name());
    if (volume->is_swapping() && dev->swap_dev && other->swap_dev) {
        Mmsg(jcr->errmsg, "Volume %s is busy swapping from %s to %s\n", volume->vol_name, dev->print_name(),
             dev->swap_dev->print_name());
    } else if (volume->is_swapping()) {
        Mmsg(jcr->errmsg, "Volume %s is busy swapping.\n", volume->vol_name);
    } else {
        Mmsg(jcr->errmsg, "%s device %s is busy.\n", other->print_type(), other->print_name());
    }
}

// Books the volume of an idle drive here. The media are moved when the job mounts its volume.
static void fetch_from_other_drive(DCR* dcr, VOLRES* volume) {
    DEVICE* dev = dcr->dev;
    DEVICE* other = volume->dev;
    free_volume(dev);
    dev->set_unload();
    volume->set_slot(other->get_slot());
    other->set_unload();
    volume->set_swapping();
    dev->swap_dev = other;
    dev->set_load();
    other->vol = nullptr;
    volume->dev = dev;
    dev->vol = volume;
}

static VOLRES* enter_for_device(DCR* dcr, const char* VolumeName) {
    DEVICE* dev = dcr->dev;
    VOLRES* volume = new_vol_item(dcr, VolumeName);
    if (dcr->is_reading() && dev->is_file()) { // any number of devices may read the same file
        volume->set_jobid(dcr->jcr->JobId);
        volume->set_reading();
        dev->vol = volume;
        return volume;
    }
    VOLRES* entered = enter_volume(volume);
    if (entered == volume) {
        dev->vol = volume;
        return volume;
    }
    free_vol_item(volume);
    if (entered->dev == dev) {
        dev->vol = entered;
    } else if (is_taken(entered) || entered->is_swapping()) {
        refuse(dcr, entered);
        return nullptr;
    } else {
        fetch_from_other_drive(dcr, entered);
    }
    return entered;
}

// The device has the volume already. What it only reads isn't in the list, so nobody may begin to write by it.
static bool holds(const VOLRES* volume, const DCR* dcr, const char* VolumeName) {
    return strcmp(volume->vol_name, VolumeName) == 0 && (volume->is_writing() || dcr->is_reading());
}

VOLRES* reserve_volume(DCR* dcr, const char* VolumeName) {
    SD_JCR* jcr = dcr->jcr;
    pm_strcpy(jcr->errmsg, "");
    if (jcr->is_job_canceled()) {
        Mmsg(jcr->errmsg, "Could not reserve volume \"%s\", because job canceled.\n", VolumeName);
        return nullptr;
    }
    VolumeListGuard guard;
    if (dcr->is_writing() && is_read_volume(VolumeName)) {
        Mmsg(jcr->errmsg, "Could not reserve volume \"%s\" for append, because it will be read.\n", VolumeName);
        return nullptr;
    }
    VOLRES* volume = dcr->dev->vol;
    if (!volume || !holds(volume, dcr, VolumeName)) {
        if (volume && !replace_old_volume(dcr, volume)) return nullptr;
        volume = enter_for_device(dcr, VolumeName);
        if (!volume) return nullptr;
    }
    volume->set_in_use();
    dcr->reserved_volume = true;
    bstrncpy(dcr->VolumeName, volume->vol_name);
    debug_list_volumes("reserve_volume");
    return volume;
}
