// May this job take this drive now? The rules, the count of reservations that each drive keeps, and the refusals, which
// the status command shows as long as the job waits.
#include <cstring>
#include <string>
#include <vector>

#include "lib/core/system.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/daemon/sd_plugins.h"
#include "storage/device/autochanger.h"
#include "storage/device/device_events.h"
#include "storage/volume/cloud/cloud_objects.h"

// --- Refusals -------------------------------------------------------------------------------------------------------

static constexpr size_t NUMBER_LENGTH = 4; // "3605 JobId=..."

void queue_reserve_message(SD_JCR* jcr) {
    jcr->lock();
    if (alist* messages = jcr->reserve_messages) {
        bool known = false;
        for (const char* text : items_of<const char>(messages)) {
            known = known || strncmp(text, jcr->errmsg, NUMBER_LENGTH) == 0;
        }
        if (!known) messages->append(bstrdup(jcr->errmsg));
    }
    jcr->unlock();
}

void send_drive_reserve_messages(SD_JCR* jcr, void send(const char* text, int length, void* argument), void* argument) {
    std::vector<std::string> texts;
    jcr->lock();
    for (const char* text : items_of<const char>(jcr->reserve_messages)) texts.emplace_back(text);
    jcr->unlock();
    for (auto text = texts.rbegin(); text != texts.rend(); ++text) {
        send("   ", 3, argument);
        send(text->c_str(), static_cast<int>(text->size()), argument);
    }
}

static void free_messages(alist* messages) {
    while (messages && !messages->empty()) bfree(messages->pop());
}

void pop_reserve_messages(SD_JCR* jcr) {
    jcr->lock();
    free_messages(jcr->reserve_messages);
    jcr->unlock();
}

void release_reserve_messages(SD_JCR* jcr) {
    jcr->lock();
    free_messages(jcr->reserve_messages);
    delete jcr->reserve_messages;
    jcr->reserve_messages = nullptr;
    jcr->unlock();
}

// Always false: the drive isn't for this job now.
template<class... A>
static bool refuse(SD_JCR* jcr, checked_format<A...> format, A... args) {
    Mmsg(jcr->errmsg, format, args...);
    queue_reserve_message(jcr);
    return false;
}

// --- The count of reservations --------------------------------------------------------------------------------------

// Others choose a volume for the DCRs of the device, but never for one that is reserved: they look under dcrs_mutex.
static void set_reserved(DCR* dcr, bool reserved) {
    MutexGuard guard(dcr->dev->dcrs_mutex);
    dcr->reserved = reserved;
}

void DCR::set_reserved_for_append() {
    set_reserved(this, true);
    dev->set_append_reserve();
    dev->inc_reserved();
}

void DCR::set_reserved_for_read() {
    set_reserved(this, true);
    dev->set_read_reserve();
    dev->inc_reserved();
}

void DCR::clear_reserved() {
    if (!reserved) return;
    set_reserved(this, false);
    if (dev->num_reserved() > 0) dev->dec_reserved();
}

// Another thread is at work on the device without its mutex: the volume there is that one's business.
static bool is_worked_on(const DEVICE* dev) {
    return dev->is_blocked() && !dev->is_device_unmounted() && !pthread_equal(dev->no_wait_id, pthread_self());
}

// The caller holds the device's mutex.
static void give_back(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    dcr->clear_reserved();
    if (dev->can_read()) {
        remove_read_volume(jcr, dcr->VolumeName);
        dev->clear_read();
    }
    if (dev->num_writers < 0) {
        Qmsg(jcr, M_ERROR, 0, "Hey! num_writers=%d!!!!\n", dev->num_writers.get());
        dev->num_writers = 0;
    }
    if (dev->num_reserved() == 0 && dev->num_writers == 0 && !is_worked_on(dev)) {
        generate_plugin_event(jcr, bsdEventDeviceClose, dcr);
        volume_unused(dcr, true);
    }
}

void DCR::unreserve_device(bool locked) {
    if (!locked) dev->lock();
    bool was_reserved = reserved;
    if (was_reserved) give_back(this);
    reserved_volume = false;
    if (!locked) dev->unlock();
    if (was_reserved) notify_device_release(); // a job that never got as far as using the device releases none
}

void give_back_attempt(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (dcr->reserved) {
        dev->lock();
        give_back(dcr);
        dev->unlock();
    }
    dev->detach_dcr_from_dev(dcr);
}

// --- The rules ------------------------------------------------------------------------------------------------------
// All of them run under the device's mutex.

static int32_t users(const DEVICE* dev) {
    return dev->num_writers + dev->num_reserved();
}

bool do_others_wait(const DCR* dcr) {
    const DEVICE* dev = dcr->dev;
    return dev->waiting_for_mount() || (dev->num_reserved() > dcr->reserved && !dev->vol.load());
}

bool has_max_jobs(const DEVICE* dev) {
    return dev->max_concurrent_jobs != 0 && users(dev) >= static_cast<int64>(dev->max_concurrent_jobs);
}

bool takes_one_more_job(const VOLCAT_INFO& volume, int32_t reserved) {
    return volume.VolCatMaxJobs == 0 || strcmp(volume.VolCatStatus, "Recycle") == 0 ||
           static_cast<uint32_t>(reserved) + volume.VolCatJobs < volume.VolCatMaxJobs;
}

static bool is_max_jobs_ok(DCR* dcr) {
    const DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    if (has_max_jobs(dev)) {
        return refuse(jcr, "3609 JobId=%u Max concurrent jobs=%d exceeded on %s device %s.\n", jcr->JobId.get(),
                      static_cast<int32_t>(dev->max_concurrent_jobs), dev->print_type(), dev->print_name());
    }
    if (takes_one_more_job(dcr->VolCatInfo, dev->num_reserved())) return true;
    return refuse(jcr, "3611 JobId=%u Volume max jobs=%d exceeded on %s device %s.\n", jcr->JobId.get(),
                  static_cast<int32_t>(dcr->VolCatInfo.VolCatMaxJobs), dev->print_type(), dev->print_name());
}

static bool is_pool_ok(DCR* dcr) {
    const DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    if (strcmp(dev->pool_name, dcr->pool_name) == 0 && strcmp(dev->pool_type, dcr->pool_type) == 0) return true;
    return refuse(jcr, "3608 JobId=%u wants Pool=\"%s\" but have Pool=\"%s\" nreserve=%d on %s device %s.\n",
                  jcr->JobId.get(), dcr->pool_name, dev->pool_name, dev->num_reserved(), dev->print_type(),
                  dev->print_name());
}

static bool take_for_pool(DCR* dcr) {
    bstrncpy(dcr->dev->pool_name, dcr->pool_name);
    bstrncpy(dcr->dev->pool_type, dcr->pool_type);
    return true;
}

// The drive must hold exactly the volume that the job is going to use. Its reservation is looked at first: the label
// may just be read by the job that mounts it.
static bool is_volume_ok(DCR* dcr, const RCTX& rctx) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    {
        VolumeListGuard guard;
        const VOLRES* reserved = dev->vol;
        const std::string mounted = dev->label_name();
        if (!(reserved && strcmp(reserved->vol_name, rctx.VolumeName) == 0) && mounted != rctx.VolumeName) {
            return refuse(jcr, "3607 JobId=%u wants Vol=\"%s\" drive has Vol=\"%s\" on %s device %s.\n",
                          jcr->JobId.get(), rctx.VolumeName, mounted.c_str(), dev->print_type(), dev->print_name());
        }
    }
    return can_use_volume(dcr, rctx.VolumeName);
}

static bool is_chosen_drive(const DCR* dcr, const RCTX& rctx) {
    return rctx.try_low_use && dcr->dev == rctx.low_use_drive;
}

// What the pass asks of a drive besides its pool.
static bool fits_preferences(DCR* dcr, RCTX& rctx) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    if (!rctx.PreferMountedVols && dev->is_busy()) {
        if (users(dev) < rctx.num_writers) {
            rctx.low_use_drive = dev;
            rctx.num_writers = users(dev);
        }
        return refuse(jcr, "3605 JobId=%u wants free drive but %s device %s is busy.\n", jcr->JobId.get(),
                      dev->print_type(), dev->print_name());
    }
    if (rctx.PreferMountedVols && !dev->vol.load() && dev->is_tape()) {
        return refuse(jcr, "3606 JobId=%u prefers mounted drives, but %s device %s has no Volume.\n", jcr->JobId.get(),
                      dev->print_type(), dev->print_name());
    }
    return !rctx.exact_volume || !rctx.have_vol || is_volume_ok(dcr, rctx);
}

// The mutex is free meanwhile, so that others may have come to the drive.
static bool empty_drive(DCR* dcr) {
    WorkWithoutMutex work(dcr->dev, BST_RELEASING);
    return unload_autochanger(dcr, -1);
}

static bool can_reserve_drive(DCR* dcr, RCTX& rctx) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    if (do_others_wait(dcr) && is_pool_ok(dcr)) rctx.pool_waits = true;
    if (!is_max_jobs_ok(dcr)) return false;
    if (!rctx.any_drive) {
        if (is_chosen_drive(dcr, rctx)) {
            if (users(dev) <= rctx.num_writers) return is_pool_ok(dcr);
            rctx.low_use_drive = nullptr; // others have come meanwhile: choose again
        }
        if (!fits_preferences(dcr, rctx)) return false;
    }
    if (rctx.changer_only && !dev->is_busy() && dev->label_name().empty()) return take_for_pool(dcr);
    if (dev->num_writers == 0) {
        if (dev->num_reserved() > 0) return is_pool_ok(dcr);
        if (dev->can_append() && !dev->is_blocked_by_others()) { // a director's command may be at work there
            if (is_pool_ok(dcr)) return true;
            if (has_changer_program(dcr) && empty_drive(dcr)) return can_reserve_drive(dcr, rctx);
        }
        return take_for_pool(dcr);
    }
    if (dev->can_append() || dev->num_writers > 0) return is_pool_ok(dcr);
    PMSG(0, "Logic error!!!! JobId=%u Should not get here.\n", jcr->JobId.get());
    fail_job(jcr, "Logic error!!!! Should not get here.\n");
    return refuse(jcr, "3910 JobId=%u Logic error!!!! %s device %s Should not get here.\n", jcr->JobId.get(),
                  dev->print_type(), dev->print_name());
}

// --- Reserving ------------------------------------------------------------------------------------------------------

static bool accepted_by_plugins(DCR* dcr) {
    if (generate_plugin_event(dcr->jcr, bsdEventDeviceReserve, dcr) == 0) return true;
    queue_reserve_message(dcr->jcr);
    return false;
}

// Jobs share a bucket whatever they do there. The caller holds the device's mutex, also in the next two.
static bool can_share_bucket(DCR* dcr) {
    return is_max_jobs_ok(dcr) && accepted_by_plugins(dcr);
}

static bool is_free_for_append(DCR* dcr, RCTX& rctx) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    if (is_bucket(dev)) return can_share_bucket(dcr);
    if (dev->can_read() || dev->is_reserved_for_read()) {
        return refuse(jcr, "3603 JobId=%u %s device %s is busy reading.\n", jcr->JobId.get(), dev->print_type(),
                      dev->print_name());
    }
    if (dev->is_device_unmounted()) {
        return refuse(jcr, "3604 JobId=%u %s device %s is BLOCKED due to user unmount.\n", jcr->JobId.get(),
                      dev->print_type(), dev->print_name());
    }
    return can_reserve_drive(dcr, rctx) && accepted_by_plugins(dcr);
}

static bool is_free_for_read(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    if (is_bucket(dev)) return can_share_bucket(dcr);
    if (dev->is_device_unmounted()) {
        return refuse(jcr, "3601 JobId=%u %s device %s is BLOCKED due to user unmount.\n", jcr->JobId.get(),
                      dev->print_type(), dev->print_name());
    }
    if (dev->is_busy()) {
        return refuse(jcr,
                      "3602 JobId=%u %s device %s is busy (already reading/writing). read=%d, writers=%d reserved=%d\n",
                      jcr->JobId.get(), dev->print_type(), dev->print_name(), dev->can_read(), dev->num_writers.get(),
                      dev->num_reserved());
    }
    return accepted_by_plugins(dcr);
}

// Whoever has the mutex may wait for an answer of his director, which may be dead: the other devices are free meanwhile.
static bool lock_device(DCR* dcr) {
    constexpr int LONGEST_WAIT = 2;
    DEVICE* dev = dcr->dev;
    if (lock_within(dev->m_mutex, LONGEST_WAIT) != 0) {
        return refuse(dcr->jcr, "3602 JobId=%u %s device %s is busy.\n", dcr->jcr->JobId.get(), dev->print_type(),
                      dev->print_name());
    }
    dev->m_count++;
    return true;
}

bool reserve_device_for_append(DCR* dcr, RCTX& rctx) {
    if (dcr->jcr->is_job_canceled() || !lock_device(dcr)) return false;
    bool ok = is_free_for_append(dcr, rctx);
    if (ok) dcr->set_reserved_for_append();
    dcr->dev->unlock();
    return ok;
}

bool reserve_device_for_read(DCR* dcr) {
    if (dcr->jcr->is_job_canceled() || !lock_device(dcr)) return false;
    bool ok = is_free_for_read(dcr);
    if (ok) {
        if (!dcr->dev->is_blocked_by_others()) dcr->dev->clear_append(); // else a director's command is at work there
        dcr->set_reserved_for_read();
    }
    dcr->dev->unlock();
    return ok;
}
