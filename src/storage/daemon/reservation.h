// Reservation: which device a job gets. The director names storages and devices, and the daemon tries them in passes of
// falling strictness, waits while all are busy, and answers with the device that it took.
//
// All decisions run under the reservations lock, the outermost one of this daemon (lib/lock_order.h).
#pragma once

#include "lib/types.h"

class DCR;
class DEVICE;
struct DEVRES;
struct SD_JCR;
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
    bool suitable_device; // a requested device exists and has the media type
    bool changer_only;
    bool notify_director; // answer "3000 OK use device" when one is reserved
    bool append;
    char VolumeName[MAX_NAME_LENGTH];
};

bool use_cmd(SD_JCR* jcr); // the director's "use storage="
bool use_device_cmd(SD_JCR* jcr);
bool find_suitable_device_for_job(SD_JCR* jcr, RCTX& rctx);
// Tries the drives of the library, or the device, named rctx.device_name: 1 reserved, -1 not. The caller holds the
// reservations lock and no other.
int search_res_for_device(RCTX& rctx);
bool is_vol_in_autochanger(RCTX& rctx, VOLRES* volume);

// Refusals, kept on the job for the status command.
void queue_reserve_message(SD_JCR* jcr); // jcr->errmsg
void send_drive_reserve_messages(SD_JCR* jcr, void send(const char* text, int length, void* argument), void* argument);
void pop_reserve_messages(SD_JCR* jcr);
void release_reserve_messages(SD_JCR* jcr);

// The reservations lock; its holder may take it again. Both calls also make or destroy the volume-list lock.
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
