// One pass over the requested devices: the drives of the named libraries, the named devices, and first of all those
// that already hold a volume of the job. What a drive demands of a job is drive_rules.cc; the request and its waits are
// use_command.cc.
#include "storage/daemon/reservation/reservation.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/device/autochanger.h"
#include "storage/storage.h"

// --- One job at a time chooses a device -----------------------------------------------------------------------------

// A job takes a device before it asks its director for a volume, and gives it back when there is none. Others who look
// at the device meanwhile wait for the outcome, or they would find it busy and go away. They don't wait long: a
// director may be dead.
class DeviceTurn {
public:
    explicit DeviceTurn(DEVICE* dev) : dev_(dev) {
        const timespec deadline = deadline_in(LONGEST_WAIT);
        MutexGuard guard(mutex);
        while (std::find(chosen.begin(), chosen.end(), dev) != chosen.end()) {
            if (pthread_cond_clockwait(&ended, &mutex, CLOCK_MONOTONIC, &deadline) != 0) break;
        }
        chosen.push_back(dev);
    }
    ~DeviceTurn() {
        MutexGuard guard(mutex);
        chosen.erase(std::find(chosen.begin(), chosen.end(), dev_));
        pthread_cond_broadcast(&ended);
    }
    DeviceTurn(const DeviceTurn&) = delete;
    DeviceTurn& operator=(const DeviceTurn&) = delete;

private:
    static constexpr int LONGEST_WAIT = 2;
    static inline pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    static inline pthread_cond_t ended = PTHREAD_COND_INITIALIZER;
    static inline std::vector<DEVICE*> chosen; // guarded by mutex
    DEVICE* dev_;
};

// --- One device -----------------------------------------------------------------------------------------------------

// The device of the resource, built if it isn't yet. Null: the job was told.
static DEVICE* built_device(const RCTX& rctx) {
    lock_reservations();
    DEVICE* dev = rctx.device->dev;
    if (!dev) dev = init_dev(rctx.jcr, rctx.device);
    unlock_reservations();
    if (dev) return dev;
    if (rctx.device->changer_res) {
        Jmsg(rctx.jcr, M_WARNING, 0,
             "\n     Device \"%s\" in changer \"%s\" requested by DIR could not be opened or does not exist.\n",
             rctx.device->hdr.name, rctx.device_name);
    } else {
        Jmsg(rctx.jcr, M_WARNING, 0, "\n     Device \"%s\" requested by DIR could not be opened or does not exist.\n",
             rctx.device_name);
    }
    return nullptr;
}

// Moves the job's DCR to the device. Others look at a job's device through its record, so it isn't there meanwhile.
static DCR* move_dcr(SD_JCR* jcr, bool append, DEVICE* dev) {
    DCR*& place = append ? jcr->dcr : jcr->read_dcr;
    jcr->lock();
    DCR* dcr = place;
    bool in_both = jcr->dcr == jcr->read_dcr;
    place = nullptr;
    if (in_both) jcr->dcr = jcr->read_dcr = nullptr;
    jcr->unlock();
    dcr = new_dcr(jcr, dcr, dev, append);
    jcr->lock();
    place = dcr;
    if (in_both) jcr->dcr = jcr->read_dcr = dcr;
    jcr->unlock();
    return dcr;
}

static bool does_any_device_wait() {
    lock_reservations();
    DEVRES* device = next_device(nullptr);
    while (device && !(device->dev && device->dev->waiting_for_mount())) device = next_device(device);
    unlock_reservations();
    return device;
}

// The tape is neither in the library nor in a drive, and no other job on this one waits for it.
static bool has_to_be_brought(const DCR* dcr) {
    DEVICE* dev = dcr->dev;
    return has_changer_program(dcr) && !dcr->VolCatInfo.InChanger && !dev->swap_dev &&
           dev->label_name() != dcr->VolumeName && dev->num_reserved() + dev->num_writers == 1;
}

// The device is the job's; now it needs a volume. False: not here, not now.
static bool choose_volume(DCR* dcr, RCTX& rctx) {
    DEVICE* dev = dcr->dev;
    dcr->any_volume = !rctx.have_vol;
    if (rctx.have_vol) return reserve_volume(dcr, rctx.VolumeName) != nullptr;
    const bool found = dir_find_next_appendable_volume(dcr);
    const bool is_away = found && has_to_be_brought(dcr);
    if (found && !is_away) {
        bstrncpy(rctx.VolumeName, dcr->VolumeName);
        rctx.have_vol = true;
        return true;
    }
    if (is_away) free_volume(dev);
    dcr->VolumeName[0] = 0;
    if (rctx.jcr->is_job_canceled() || rctx.jcr->dir_bsock->is_stop()) return false;
    if (dcr->found_in_use() && !rctx.PreferMountedVols) {
        rctx.PreferMountedVols = true; // there are volumes, but on other drives
        return false;
    }
    // The jobs that have this device or its volume must leave first.
    if (dcr->must_wait() || (dcr->found_in_use() && (is_away || dev->num_reserved() > 1))) return false;
    // Somebody will bring one. Jobs of a pool wait for it on one device: the others are for those who can go on. Where that
    // is shows the last pass.
    if (do_others_wait(dcr)) return true;
    return dev->num_writers == 0 && !rctx.pool_waits && (rctx.any_drive || !does_any_device_wait());
}

static bool reserve_with_volume(DCR* dcr, RCTX& rctx) {
    if (!rctx.append) return reserve_device_for_read(dcr);
    return reserve_device_for_append(dcr, rctx) && choose_volume(dcr, rctx);
}

static bool tell_director(const RCTX& rctx) {
    char name[MAX_NAME_LENGTH];
    bstrncpy(name, rctx.device->hdr.name);
    bash_spaces(name);
    return rctx.jcr->dir_bsock->fsend("3000 OK use device device=%s\n", name);
}

// A job that reads and writes has the device for its other side, and won't give it back before its end.
static bool is_taken_by_job(const RCTX& rctx, const DEVICE* dev) {
    const DCR* own = rctx.append ? rctx.jcr->dcr : rctx.jcr->read_dcr;
    const DCR* other = rctx.append ? rctx.jcr->read_dcr : rctx.jcr->dcr;
    return other && other != own && other->dev == dev;
}

// 1: reserved; 0: suitable, but not now; -1: unusable.
static int reserve_device(RCTX& rctx) {
    if (strcmp(rctx.device->media_type, rctx.store->media_type) != 0) return -1;
    DEVICE* dev = built_device(rctx);
    if (!dev || is_taken_by_job(rctx, dev)) return -1;
    rctx.suitable_device = true;

    DeviceTurn turn(dev);
    DCR* dcr = move_dcr(rctx.jcr, rctx.append, dev);
    bstrncpy(dcr->pool_name, rctx.store->pool_name);
    bstrncpy(dcr->pool_type, rctx.store->pool_type);
    bstrncpy(dcr->media_type, rctx.store->media_type);
    bstrncpy(dcr->dev_name, rctx.device_name);
    if (!rctx.have_vol) dcr->VolCatInfo = {}; // of a volume that was looked at for another device

    int result = 0;
    if (reserve_with_volume(dcr, rctx)) result = !rctx.notify_director || tell_director(rctx) ? 1 : -1;
    if (result == 1) return result;
    give_back_attempt(dcr);
    rctx.have_vol = false;
    rctx.VolumeName[0] = 0;
    return result;
}

// --- Devices by name ------------------------------------------------------------------------------------------------

int search_res_for_device(RCTX& rctx) {
    for (AUTOCHANGER* changer = next_autochanger(nullptr); changer; changer = next_autochanger(changer)) {
        if (strcmp(changer->hdr.name, rctx.device_name) != 0) continue;
        for (DEVRES* device : items_of<DEVRES>(changer->device)) {
            if (!device->autoselect || (rctx.append && device->read_only)) continue;
            rctx.device = device;
            if (reserve_device(rctx) == 1) return 1;
        }
    }
    if (rctx.changer_only) return -1;
    for (DEVRES* device = next_device(nullptr); device; device = next_device(device)) {
        if (strcmp(device->hdr.name, rctx.device_name) != 0 || (rctx.append && device->read_only)) continue;
        rctx.device = device;
        if (reserve_device(rctx) == 1) return 1;
    }
    return -1;
}

bool is_vol_in_autochanger(RCTX& rctx, VOLRES* volume) {
    const AUTOCHANGER* changer = volume->dev->device->changer_res;
    return changer && strcmp(changer->hdr.name, rctx.device_name) == 0;
}

// The requested name stands for the volume's device.
static bool names_device_of(RCTX& rctx, VOLRES* volume) {
    const DEVRES* device = volume->dev->device;
    if (device->read_only) return false;
    if (device->changer_res) return device->autoselect && is_vol_in_autochanger(rctx, volume);
    return strcmp(device->hdr.name, rctx.device_name) == 0;
}

// --- A pass ---------------------------------------------------------------------------------------------------------

// The director lets the job write to the volume.
static bool is_wanted_volume(SD_JCR* jcr, const VOLRES* volume) {
    bstrncpy(jcr->dcr->VolumeName, volume->vol_name);
    return dir_get_volume_info(jcr->dcr, GET_VOL_INFO_FOR_WRITE);
}

// Joins a drive that holds a volume already. The director is only asked about volumes on requested devices that have
// room for the job.
static bool join_volume(RCTX& rctx, const alist* stores, VOLRES* volume) {
    if (has_max_jobs(volume->dev)) return false;
    bool asked = false;
    for (REQSTORE* store : items_of<REQSTORE>(stores)) {
        for (const char* name : items_of<const char>(store->device_names)) {
            rctx.store = store;
            rctx.device_name = name;
            if (!names_device_of(rctx, volume)) continue;
            if (!asked && !is_wanted_volume(rctx.jcr, volume)) return false;
            asked = true;
            rctx.device = volume->dev->device;
            bstrncpy(rctx.VolumeName, volume->vol_name);
            rctx.have_vol = true;
            if (reserve_device(rctx) == 1) return true;
        }
    }
    return false;
}

static bool join_any_volume(RCTX& rctx, const alist* stores) {
    if (is_vol_list_empty()) return false;
    dlist* volumes = dup_vol_list();
    bool joined = false;
    for (VOLRES* volume : items_of<VOLRES>(volumes)) {
        if (volume->dev && !rctx.jcr->is_job_canceled() && join_volume(rctx, stores, volume)) {
            joined = true;
            break;
        }
    }
    free_temp_vol_list(volumes);
    return joined;
}

bool find_suitable_device_for_job(SD_JCR* jcr, RCTX& rctx) {
    if (jcr->is_job_canceled()) return false;
    const alist* stores = rctx.append ? jcr->append_stores : jcr->read_stores;
    if (rctx.append && rctx.PreferMountedVols && join_any_volume(rctx, stores)) return true;
    for (REQSTORE* store : items_of<REQSTORE>(stores)) {
        for (const char* name : items_of<const char>(store->device_names)) {
            rctx.store = store;
            rctx.device_name = name;
            if (search_res_for_device(rctx) == 1) return true;
        }
    }
    return false;
}
