// Reservation: which device a job gets. The director names storages and devices, and the daemon tries them in passes of
// falling strictness, waits while all are busy, and answers with the device that it took.
//
// Whether a job may take a device is decided, and counted, under that device's mutex. Nothing is held while the
// director is asked for a volume: other jobs go on, and only those that look at the same device wait a moment for the
// outcome. The reservations lock guards the building of devices that aren't there yet, and is held for no more than
// that. Its place among the others: lib/lock_order.h.
#pragma once

#include "lib/core/types.h"

class DCR;
class DEVICE;
struct DEVRES;
struct SD_JCR;
struct VOLCAT_INFO;
struct VOLRES;

// One storage of a "use storage=" line, made with bcalloc. The job's lists own it: stored_free_jcr frees it and its
// list of names.
struct REQSTORE {
    alist* device_names; // owned texts, in the order of the request
    bool append;
    char name[MAX_NAME_LENGTH];
    char media_type[MAX_NAME_LENGTH];
    char pool_name[MAX_NAME_LENGTH];
    char pool_type[MAX_NAME_LENGTH];
};

// What is being tried. Zero-fill it; it lives on the stack of one request.
struct RCTX {
    SD_JCR* jcr;
    const char* device_name; // requested name being tried
    REQSTORE* store;
    DEVRES* device;
    DEVICE* low_use_drive; // the busy drive with the fewest users so far
    int32_t num_writers;   // its users
    bool try_low_use;
    bool any_drive;
    bool PreferMountedVols;
    bool exact_volume;
    bool have_vol;
    bool pool_waits;      // on a requested device, for a volume
    bool suitable_device; // a requested device exists and has the media type
    bool changer_only;
    bool notify_director; // answer "3000 OK use device" when one is reserved
    bool append;
    char VolumeName[MAX_NAME_LENGTH];
};

// The request (use_command.cc)
bool use_cmd(SD_JCR* jcr); // the director's "use storage="
bool use_device_cmd(SD_JCR* jcr);
void free_stores(alist*& stores); // a job's list of REQSTORE, with all that it owns; null is fine

// One pass over the requested devices (reservation.cc)
bool find_suitable_device_for_job(SD_JCR* jcr, RCTX& rctx);
// Tries the drives of the library, or the device, named rctx.device_name: 1 reserved, -1 not. Call it without any lock:
// it waits for the devices' mutexes, and for a writing job also for the director.
int search_res_for_device(RCTX& rctx);
bool is_vol_in_autochanger(RCTX& rctx, VOLRES* volume);

// One device, whose DCR the job has already (drive_rules.cc). False: not now, and the reason is queued as a refusal.
bool reserve_device_for_append(DCR* dcr, RCTX& rctx);
bool reserve_device_for_read(DCR* dcr);
bool has_max_jobs(const DEVICE* dev); // as many as its resource allows
bool do_others_wait(const DCR* dcr);  // on its device, for a volume, or they will when they begin
// The volume may have one more job than those that have written to it and the `reserved` ones.
bool takes_one_more_job(const VOLCAT_INFO& volume, int32_t reserved);
// Takes the DCR off a device that was tried and won't do. As DCR::unreserve_device, but wakes nobody: two jobs that try
// the same devices would keep each other awake. No lock may be held.
void give_back_attempt(DCR* dcr);

// Refusals, kept on the job for the status command (drive_rules.cc).
void queue_reserve_message(SD_JCR* jcr); // jcr->errmsg
void send_drive_reserve_messages(SD_JCR* jcr, void send(const char* text, int length, void* argument), void* argument);
void pop_reserve_messages(SD_JCR* jcr);
void release_reserve_messages(SD_JCR* jcr);

// The reservations lock (reservation_locks.cc); its holder may take it again. Both calls also make or destroy the
// volume-list lock.
void init_reservations_lock();
void term_reservations_lock();
void _lock_reservations(const char* file, int line);
void _unlock_reservations();
inline void lock_reservations(const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    _lock_reservations(file, line);
}
inline void unlock_reservations() {
    _unlock_reservations();
}
