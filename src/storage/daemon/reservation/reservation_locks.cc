// The two locks behind the sharing out of devices and volumes. What each guards stands in reservation.h and
// volume_list.h.
#include "lib/core/system.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/storage.h"

// Wraps two read-write locks, taken in write mode only, so that each works as an exclusive lock.
// The init functions must run before the first lock call, and the term functions after the last
// unlock. Each lock call passes its caller's file and line on for the traces, and an error from
// locking or unlocking ends in an M_ABORT message.
static constexpr int DBG_LOCKS = 300;

static brwlock_t reservation_lock; // taken for writing only, as the next one
static brwlock_t vol_list_lock;
static int reservations_lock_count; // depth, for traces; each is guarded by its lock
static int vol_list_lock_count;

// The status is the error code itself, so it is turned into text directly and errno isn't
// consulted.
static void check(int status, const char* operation) {
    if (status == 0) return;
    berrno be;
    EMSG(M_ABORT, 0, "%s failure. stat=%d: ERR=%s\n", operation, status, be.bstrerror(status));
}

void init_reservations_lock() {
    if (int status = rwl_init(&reservation_lock); status != 0) {
        berrno be;
        EMSG(M_ABORT, 0, "Unable to initialize reservation lock. ERR=%s\n", be.bstrerror(status));
    }
    // Sets up the second lock too, so a caller of this function must not call init_vol_list_lock
    // as well.
    init_vol_list_lock();
}

void term_reservations_lock() {
    rwl_destroy(&reservation_lock);
    term_vol_list_lock();
}

void _lock_reservations(const char* file, int line) {
    check(rwl_writelock_p(&reservation_lock, file, line), "rwl_writelock");
    reservations_lock_count++;
    DMSG(DBG_LOCKS, "lock reservations count=%d from %s:%d\n", reservations_lock_count, file, line);
}

void _unlock_reservations() {
    // Counted down while the lock is still held; after the unlock another thread may be changing
    // the counter.
    reservations_lock_count--;
    check(rwl_writeunlock(&reservation_lock), "rwl_writeunlock");
}

void init_vol_list_lock() {
    if (int status = rwl_init(&vol_list_lock); status != 0) {
        berrno be;
        EMSG(M_ABORT, 0, "Unable to initialize volume list lock. ERR=%s\n", be.bstrerror(status));
    }
}

void term_vol_list_lock() {
    rwl_destroy(&vol_list_lock);
}

void _lock_volumes(const char* file, int line) {
    check(rwl_writelock_p(&vol_list_lock, file, line), "rwl_writelock");
    vol_list_lock_count++;
    DMSG(DBG_LOCKS, "lock volumes count=%d from %s:%d\n", vol_list_lock_count, file, line);
}

void _unlock_volumes() {
    // Before the unlock, for the same reason as in _unlock_reservations.
    vol_list_lock_count--;
    check(rwl_writeunlock(&vol_list_lock), "rwl_writeunlock");
}
