// Taking a device for a job: for appending, or for reading the next volume of its list. Giving it up is release.cc.
//
// Long work runs with the device blocked and its mutex free, so that director's commands and the other jobs wait
// without holding anything. Messages of the job are queued until the locks are gone.
#include <atomic>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <string>
#include <unistd.h>

#include "lib/core/system.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/device/autochanger.h"
#include "storage/device/device_events.h"
#include "storage/volume/restore/bootstrap.h"

void end_block(DEVICE* dev) {
    if (dev->is_blocked() && !dev->is_blocked_by_others()) unblock_device(dev);
}

// After a failed acquisition: with the reservation goes the volume that the job had chosen, or it would stay in use for
// ever. The device may be another job's: a search for one that can read the next volume ends at the last that it tried.
// The caller holds the mutex.
static void give_up(DCR* dcr) {
    dcr->has_device = false;
    dcr->unreserve_device(true);
    if (!dcr->dev->is_busy() && !dcr->dev->is_blocked()) close_idle_device(dcr);
}

// --- For appending --------------------------------------------------------------------------------------------------

// The device has the right volume mounted and stands where the next block belongs. The caller holds the mutex.
static bool is_ready_to_append(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (!dev->can_append() || !dcr->is_suitable_volume_mounted()) return false;
    if (strcmp(dcr->VolCatInfo.VolCatStatus, "Recycle") == 0) return false;
    if (dev->num_writers == 0) dev->replaceVolCatInfo(dcr->VolCatInfo);
    return dcr->is_tape_position_ok();
}

// The caller holds the mutex, and does so again afterwards.
static bool mount_volume(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (!dev->lock_for_job(dcr->jcr, true)) return false;
    block_device(dev, BST_DOING_ACQUIRE);
    dev->unlock();
    bool ok = dcr->mount_next_write_volume();
    if (!ok && !dcr->gave_way && !dcr->jcr->is_job_canceled()) {
        fail_job(dcr->jcr, "Could not ready %s device %s for append.\n", dev->print_type(), dev->print_name());
    }
    dev->lock();
    end_block(dev);
    return ok;
}

static bool acquire_for_append_locked(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    // A director's command may be labelling what is in the device. A job that despools there may go on doing so: its
    // volume is ready.
    if (dev->blocked() != BST_DESPOOLING && !dev->lock_for_job(jcr, true)) return false;
    if (dev->can_read()) {
        Mmsg(jcr->errmsg, "Want to append but %s device %s is busy reading.\n", dev->print_type(), dev->print_name());
        fail_job(jcr, "%s", jcr->errmsg);
        return false;
    }
    dev->clear_unload();
    if (!is_ready_to_append(dcr) && !mount_volume(dcr)) return false;
    if (!device_open_event(dcr)) return false;
    ++dev->num_writers;
    dcr->has_device = true;
    if (jcr->NumWriteVolumes == 0) jcr->NumWriteVolumes = 1;
    dev->VolCatInfo.VolCatJobs++;
    dir_update_volume_info(dcr, false);
    return true;
}

static std::atomic<int>
    jobs_that_gave_way; // they wait to begin again: a device that became ready may be what they need

DCR* acquire_device_for_append(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    bool ok = false;
    init_jcr_device_wait_timers(jcr); // the device's are those of the job that mounts
    for (int retries = 0;;) {
        const bool turn = dev->lock_acquire(jcr);
        dcr->acquiring = turn;
        dcr->gave_way = false;
        dev->lock();
        if (turn) ok = acquire_for_append_locked(dcr);
        if (!dcr->gave_way) ok ? dcr->clear_reserved() : give_up(dcr);
        dev->unlock();
        if (dcr->gave_way) jobs_that_gave_way++; // before the next job has its turn
        dcr->acquiring = false;
        if (turn) dev->unlock_acquire();
        if (!dcr->gave_way) break;
        wait_for_device(dcr, retries, dcr->seen_releases);
        jobs_that_gave_way--;
    }
    if (ok && jobs_that_gave_way > 0) notify_device_release();
    dequeue_messages(jcr);
    return ok ? dcr : nullptr;
}

// --- For reading ----------------------------------------------------------------------------------------------------

static const VOL_LIST* next_volume_to_read(SD_JCR* jcr) {
    if (!jcr->VolList) {
        fail_job(jcr, "No volumes specified for reading. Job %u canceled.\n", jcr->JobId.get());
        return nullptr;
    }
    jcr->CurReadVolume++;
    const VOL_LIST* volume = jcr->VolList;
    for (int i = 1; i < jcr->CurReadVolume && volume; i++) volume = volume->next;
    if (!volume) {
        fail_job(jcr, "Logic error: no next volume to read. Numvol=%d Curvol=%d\n", jcr->NumReadVolumes,
                 jcr->CurReadVolume);
    } else if (jcr->bsr) {
        jcr->bsr->current_walk = volume->walk;
    }
    return volume;
}

static const DEVRES* find_device_resource(const char* name) {
    const DEVRES* device = next_device(nullptr);
    while (device && strcmp(device->hdr.name, name) != 0) device = next_device(const_cast<DEVRES*>(device));
    return device;
}

// They read the same volumes: those of one folder, however its path is written, or of one library.
static bool have_same_volumes(const DEVRES* one, const DEVRES* other) {
    std::error_code error;
    const bool are_together = strcmp(one->device_name, other->device_name) == 0 ||
                              std::filesystem::equivalent(one->device_name, other->device_name, error) ||
                              (one->changer_res && one->changer_res == other->changer_res);
    return are_together && strcmp(one->media_type, other->media_type) == 0;
}

static bool has_volume_file(const DEVRES* device, const char* volume) {
    return access((std::string(device->device_name) + "/" + volume).c_str(), F_OK) == 0;
}

// The volumes of several storages are read in one go, and each may have a folder of its own: the bootstrap names its device.
// A restore may have been sent to another storage, and the volume's own may have another name by now: there the file tells.
// Null: the volume is read where the job is.
static const DEVRES* find_other_folder(const DCR* dcr, const VOL_LIST* volume) {
    const DEVRES* named = find_device_resource(volume->Device);
    if (dcr->jcr->no_client_used()) return named && !have_same_volumes(named, dcr->device) ? named : nullptr;
    if (!dcr->dev->is_file() || has_volume_file(dcr->device, volume->VolumeName)) return nullptr;
    if (named && has_volume_file(named, volume->VolumeName)) return named;
    const DEVRES* device = next_device(nullptr);
    while (device &&
           (strcmp(device->media_type, volume->MediaType) != 0 || !has_volume_file(device, volume->VolumeName))) {
        device = next_device(const_cast<DEVRES*>(device));
    }
    return device;
}

// The named device will do, and all others with the same volumes: the bootstrap names one of each storage, and that may be
// busy for long.
static bool find_read_device(RCTX& rctx) {
    if (search_res_for_device(rctx) == 1) return true;
    const DEVRES* named = find_device_resource(rctx.device_name);
    for (DEVRES* device = named ? next_device(nullptr) : nullptr; device; device = next_device(device)) {
        if (device == named || !device->autoselect || !have_same_volumes(device, named)) continue;
        RCTX other = rctx;
        other.device_name = device->hdr.name;
        const bool found = search_res_for_device(other) == 1;
        rctx.suitable_device |= other.suitable_device;
        if (found) return true;
    }
    return false;
}

// False: there is no such device, or the job was cancelled. One that is busy is waited for; the job holds none meanwhile.
static bool reserve_read_device(SD_JCR* jcr, RCTX& rctx) {
    for (int retries = 0; !jcr->is_job_canceled();) {
        const uint64 releases = device_release_count();
        pop_reserve_messages(jcr);
        if (find_read_device(rctx)) return true;
        if (!rctx.suitable_device) break;
        wait_for_any_device(jcr, retries, releases);
    }
    return false;
}

// The device can't read the volume, which is of another media type or lies elsewhere: the reservation looks for one that can,
// and the DCR goes there. Afterwards that one is blocked for this job; `turn` is the device whose read-acquire mutex is held.
static bool change_read_device(DCR* dcr, const VOL_LIST* volume, const char* device_name, DEVICE*& turn) {
    SD_JCR* jcr = dcr->jcr;
    DEVICE* old = dcr->dev;
    Qmsg(jcr, M_INFO, 0, "Changing read device. Want Media Type=\"%s\" have=\"%s\"\n  %s device=%s\n", dcr->media_type,
         dcr->device->media_type, old->print_type(), old->print_name());
    device_close_event(dcr);
    old->dunblock();

    RCTX rctx = {};
    REQSTORE store = {};
    rctx.jcr = jcr;
    rctx.any_drive = true;
    rctx.device_name = device_name;
    rctx.store = &store;
    bstrncpy(store.name, device_name);
    bstrncpy(store.media_type, volume->MediaType);
    bstrncpy(store.pool_name, dcr->pool_name);
    bstrncpy(store.pool_type, dcr->pool_type);

    jcr->lock();
    jcr->read_dcr = dcr;
    jcr->reserve_messages = new alist(10, false);
    jcr->unlock();
    clean_device(dcr);
    old->unlock_read_acquire();
    turn = nullptr;
    bool found = reserve_read_device(jcr, rctx);
    release_reserve_messages(jcr);

    if (!found) {
        fail_job(jcr, "No suitable device found to read Volume \"%s\"\n", volume->VolumeName);
        return false;
    }
    DEVICE* dev = dcr->dev;
    if (!dev->lock_read_acquire(jcr)) return false;
    turn = dev;
    if (!dev->block_for_job(jcr, BST_DOING_ACQUIRE)) return false;
    Qmsg(jcr, M_INFO, 0, "Media Type change.  New read %s device %s chosen.\n", dev->print_type(), dev->print_name());
    if (!device_open_event(dcr)) return false;
    set_dcr_from_vol(dcr, volume);
    bstrncpy(dcr->pool_name, store.pool_name);
    bstrncpy(dcr->pool_type, store.pool_type);
    return true;
}

static void warn(DCR* dcr) {
    Qmsg(dcr->jcr, M_WARNING, 0, "Read acquire: %s", dcr->jcr->errmsg);
}

// A volume that the catalog doesn't know, as a new catalog in a lost one's place, can be read all the same.
static void ask_catalog(DCR* dcr) {
    if (dir_get_volume_info(dcr, GET_VOL_INFO_FOR_READ)) return;
    dcr->VolCatInfo.VolMediaId = 0;
    warn(dcr);
}

static void close_and_free(DEVICE* dev) {
    dev->close();
    free_volume(dev);
}

// One look at what is in the device. True: the right volume, its label is read.
static bool wanted_volume_is_mounted(DCR* dcr, const VOL_LIST* volume, bool vol_was_mounted) {
    DEVICE* dev = dcr->dev;
    dcr->do_unload();
    dcr->do_swapping();
    dcr->do_load(false);
    set_dcr_from_vol(dcr, volume);
    if (!dev->open(dcr, OPEN_READ_ONLY)) {
        if (!dev->poll) {
            Qmsg(dcr->jcr, M_WARNING, 0, "Read open %s device %s Volume \"%s\" failed: ERR=%s\n", dev->print_type(),
                 dev->print_name(), dcr->VolumeName, dev->bstrerror());
        }
        return false;
    }
    switch (read_dev_volume_label(dcr)) {
    case VOL_OK: dev->replaceVolCatInfo(dcr->VolCatInfo); return true;
    case VOL_IO_ERROR:
        if (vol_was_mounted) warn(dcr);
        return false;
    case VOL_NAME_ERROR:
        if (dev->is_volume_to_unload()) return false;
        dev->set_unload();
        if (!unload_autochanger(dcr, -1)) close_and_free(dev);
        dev->set_load();
        warn(dcr);
        return false;
    default: warn(dcr); return false;
    }
}

static bool mount_read_volume(DCR* dcr, const VOL_LIST* volume) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    bool vol_was_mounted = dev->can_read() || dev->can_append() || dev->is_labeled();
    bool try_autochanger = true;
    int tries = 0;
    init_device_wait_timers(dcr);
    ask_catalog(dcr);
    dev->set_load();
    while (dev->poll || tries++ <= 10) {
        dev->clear_labeled();
        if (jcr->is_job_canceled()) {
            Mmsg(dev->errmsg, "Job %u canceled.\n", jcr->JobId.get());
            Qmsg(jcr, M_INFO, 0, "%s", dev->errmsg);
            return false;
        }
        if (wanted_volume_is_mounted(dcr, volume, vol_was_mounted)) return true;

        vol_was_mounted = true;
        if (dev->requires_mount()) close_and_free(dev);
        if (try_autochanger && autoload_device(dcr, false, nullptr) > 0) {
            try_autochanger = false;
            continue;
        }
        if (!dir_ask_sysop_to_mount_volume(dcr, false)) return false;
        ask_catalog(dcr);
        dev->set_load();
        try_autochanger = true;
    }
    fail_job(jcr, "Too many errors trying to mount %s device %s for reading.\n", dev->print_type(), dev->print_name());
    return false;
}

// The device is blocked for this job. It may be another one afterwards, blocked as well.
static bool acquire_for_read_blocked(DCR* dcr, DEVICE*& turn) {
    SD_JCR* jcr = dcr->jcr;
    if (dcr->dev->num_writers > 0) {
        fail_job(jcr, "Acquire read: num_writers=%d not zero. Job %u canceled.\n", dcr->dev->num_writers.get(),
                 jcr->JobId.get());
        return false;
    }
    const VOL_LIST* volume = next_volume_to_read(jcr);
    if (!volume) return false;
    set_dcr_from_vol(dcr, volume);
    if (!device_open_event(dcr)) return false;
    const bool has_other_media = dcr->media_type[0] && strcmp(dcr->media_type, dcr->device->media_type) != 0;
    const DEVRES* other = has_other_media ? nullptr : find_other_folder(dcr, volume);
    const char* device_name = other ? other->hdr.name : volume->Device;
    if ((has_other_media || other) && !change_read_device(dcr, volume, device_name, turn)) return false;
    DEVICE* dev = dcr->dev;
    dev->clear_unload();
    if (dev->vol.load()) {
        VolumeListGuard guard;
        VOLRES* reserved = dev->vol;
        if (reserved && reserved->is_swapping()) reserved->set_slot(volume->Slot);
    }
    if (!mount_read_volume(dcr, volume)) return false;
    dev->clear_append();
    dev->set_read();
    dcr->has_device = true;
    jcr->sendJobStatus(JS_RUNNING);
    Qmsg(jcr, M_INFO, 0, "Ready to read from volume \"%s\" on %s device %s.\n", dcr->VolumeName, dev->print_type(),
         dev->print_name());
    return true;
}

bool acquire_device_for_read(DCR* dcr) {
    DEVICE* turn = dcr->dev;
    bool ok = false;
    if (!turn->lock_read_acquire(dcr->jcr)) {
        turn = nullptr;
    } else if (turn->block_for_job(dcr->jcr, BST_DOING_ACQUIRE)) {
        ok = acquire_for_read_blocked(dcr, turn);
    }
    DEVICE* dev = dcr->dev;
    dev->lock();
    end_block(dev);
    if (ok) {
        dcr->clear_reserved();
    } else {
        give_up(dcr);
    }
    dev->unlock();
    if (turn) turn->unlock_read_acquire();
    dequeue_messages(dcr->jcr);
    return ok;
}

bool mount_next_read_volume(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    DEVICE* dev = dcr->dev;
    DMSG(90, "NumReadVolumes=%d CurReadVolume=%d\n", jcr->NumReadVolumes, jcr->CurReadVolume);
    const bool is_last = jcr->NumReadVolumes <= 1 || jcr->CurReadVolume >= jcr->NumReadVolumes;
    const bool is_mine = dev->lock_for_job(jcr);
    // A drive without its tape shows nobody that it is in use. The job has it until release_device, though: its client may
    // take the last data long after a slow changer has put the tape back.
    if (!dcr->is_reserved()) dcr->set_reserved_for_read();
    volume_unused(dcr, true);
    if (is_mine && !is_last) {
        dev->close();
        dev->set_read();
    }
    dev->unlock();
    if (is_last) {
        DMSG(90, "End of Device reached.\n");
        return false;
    }
    if (acquire_device_for_read(dcr)) return true;
    Jmsg(jcr, M_FATAL, 0, "Cannot open %s Dev=%s, Vol=%s for reading.\n", dcr->dev->print_type(),
         dcr->dev->print_name(), dcr->VolumeName);
    return false;
}
