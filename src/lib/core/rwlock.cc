// The reader/writer lock, and its variant for devices: the same steps over the same fields, told apart by their marker.
#include "lib/core/rwlock.h"

#include <cerrno>

#include "lib/core/devlock.h"
#include "lib/messages/report.h"

namespace {

// Sets up the fields shared by both kinds of lock and returns 0 or the pthread error. A failed
// step destroys what the earlier ones made, so the caller has nothing to clean up then.
int create(brwlock_t* lock, int priority, uint32_t marker) {
    lock->r_active = lock->w_active = 0;
    lock->r_wait = lock->w_wait = 0;
    lock->priority = priority;
    lock->writer_id = pthread_t{};
    if (int error = pthread_mutex_init(&lock->mutex, nullptr)) return error;
    if (int error = pthread_cond_init(&lock->read, nullptr)) {
        pthread_mutex_destroy(&lock->mutex);
        return error;
    }
    if (int error = pthread_cond_init(&lock->write, nullptr)) {
        pthread_cond_destroy(&lock->read);
        pthread_mutex_destroy(&lock->mutex);
        return error;
    }
    // The marker goes in last: a lock whose setup failed never receives it here.
    lock->valid = marker;
    return 0;
}

// Every operation starts here. The marker is compared before the mutex is touched, so a lock that
// was never set up, was dismantled or is of the other kind yields EINVAL. After a 0 the caller
// holds the mutex and has to go through leave().
int enter(brwlock_t* lock, uint32_t marker) {
    return lock->valid == marker ? pthread_mutex_lock(&lock->mutex) : EINVAL;
}

// An earlier error in `result` wins over one from the unlocking, which is reported only when
// `result` is 0.
int leave(brwlock_t* lock, int result = 0) {
    int error = pthread_mutex_unlock(&lock->mutex);
    return result ? result : error;
}

// Refuses with EBUSY while anybody holds or awaits the lock, the calling thread included.
int dismantle(brwlock_t* lock, uint32_t marker) {
    if (int error = enter(lock, marker)) return error;
    if (lock->r_active || lock->w_active || lock->r_wait || lock->w_wait) return leave(lock, EBUSY);
    // Cleared under the mutex, so that later calls fail in enter(). The mutex has to be released
    // before it is destroyed. All three destroy calls run even if one fails; the first error in
    // order is returned.
    lock->valid = 0;
    int unlocked = leave(lock);
    int mutex = pthread_mutex_destroy(&lock->mutex);
    int read = pthread_cond_destroy(&lock->read);
    int write = pthread_cond_destroy(&lock->write);
    return unlocked ? unlocked : mutex ? mutex : read ? read : write;
}

// What a cancelled thread leaves behind while it waits.
void rwl_read_release(void* lock) {
    // pthread_cond_wait takes the mutex again before a cancelled thread runs its cleanup handlers,
    // so the count may be changed here and the mutex must be released.
    static_cast<brwlock_t*>(lock)->r_wait--;
    pthread_mutex_unlock(&static_cast<brwlock_t*>(lock)->mutex);
}

void rwl_write_release(void* lock) {
    static_cast<brwlock_t*>(lock)->w_wait--;
    pthread_mutex_unlock(&static_cast<brwlock_t*>(lock)->mutex);
}

// The count is tested first because writer_id keeps its old value after the last unlock.
bool owns(const brwlock_t* lock) {
    return lock->w_active > 0 && pthread_equal(lock->writer_id, pthread_self());
}

// Only an active writer holds a reader back; waiting writers don't. The writer itself isn't
// exempt: asking for a read lock while it has the write lock, it would wait for itself.
int read_lock(brwlock_t* lock, uint32_t marker) {
    int error = enter(lock, marker);
    if (error) return error;
    if (lock->w_active) {
        lock->r_wait++;
        pthread_cleanup_push(rwl_read_release, lock);
        while (lock->w_active && !error) {
            error = pthread_cond_wait(&lock->read, &lock->mutex);
        }
        // Takes the handler off without running it: the normal path lowers the count itself and
        // still needs the mutex.
        pthread_cleanup_pop(0);
        lock->r_wait--;
    }
    if (!error) lock->r_active++;
    return leave(lock, error);
}

int read_trylock(brwlock_t* lock, uint32_t marker) {
    if (int error = enter(lock, marker)) return error;
    if (lock->w_active) return leave(lock, EBUSY);
    lock->r_active++;
    return leave(lock);
}

int read_unlock(brwlock_t* lock, uint32_t marker) {
    if (int error = enter(lock, marker)) return error;
    int error = 0;
    // The last reader wakes all waiting writers; one gets the lock, the others find w_active set
    // and wait again.
    if (--lock->r_active == 0 && lock->w_wait > 0) error = pthread_cond_broadcast(&lock->write);
    return leave(lock, error);
}

// Takes the write lock and keeps the mutex, so that the caller can record more; 0, or an error with the mutex released.
int write_lock_and_stay(brwlock_t* lock, uint32_t marker) {
    int error = enter(lock, marker);
    if (error) return error;
    // The owner may lock again: w_active goes from 1 to 2 and needs two unlocks. A thread that
    // holds a read lock must not come here, since it would wait for its own r_active to reach 0.
    if (owns(lock)) {
        lock->w_active++;
        return 0;
    }
    if (lock->w_active || lock->r_active) {
        lock->w_wait++;
        pthread_cleanup_push(rwl_write_release, lock);
        while ((lock->w_active || lock->r_active) && !error) {
            error = pthread_cond_wait(&lock->write, &lock->mutex);
        }
        pthread_cleanup_pop(0);
        lock->w_wait--;
    }
    if (error) return leave(lock, error);
    lock->w_active = 1;
    lock->writer_id = pthread_self();
    return 0;
}

int write_trylock(brwlock_t* lock, uint32_t marker) {
    if (int error = enter(lock, marker)) return error;
    // Never waits: EBUSY unless the lock is free or already the caller's, in which case the count
    // grows by one.
    if (!owns(lock) && (lock->w_active || lock->r_active)) return leave(lock, EBUSY);
    lock->w_active++;
    lock->writer_id = pthread_self();
    return leave(lock);
}

int write_unlock(brwlock_t* lock, uint32_t marker, const char* name) {
    if (int error = enter(lock, marker)) return error;
    if (!owns(lock)) {
        // Read before the mutex is released, as another thread may change the count afterwards.
        // The message is then issued without the mutex.
        bool held = lock->w_active > 0;
        leave(lock);
        if (held) {
            EMSG(M_ABORT, 0, "%s by non-owner.\n", name);
        } else {
            EMSG(M_ABORT, 0, "%s called too many times.\n", name);
        }
        return EPERM;
    }
    int error = 0;
    // An inner unlock, say from 2 to 1, wakes nobody. At 0 waiting readers go first; the writers'
    // turn comes when the last of these readers unlocks.
    if (--lock->w_active == 0) {
        if (lock->r_wait > 0) {
            error = pthread_cond_broadcast(&lock->read);
        } else if (lock->w_wait > 0) {
            error = pthread_cond_broadcast(&lock->write);
        }
    }
    return leave(lock, error);
}

} // namespace

int rwl_init(brwlock_t* lock, int priority) {
    return create(lock, priority, RWLOCK_VALID);
}
int rwl_destroy(brwlock_t* lock) {
    return dismantle(lock, RWLOCK_VALID);
}
bool rwl_is_init(const brwlock_t* lock) {
    return lock->valid == RWLOCK_VALID;
}
int rwl_readlock(brwlock_t* lock) {
    return read_lock(lock, RWLOCK_VALID);
}
int rwl_readtrylock(brwlock_t* lock) {
    return read_trylock(lock, RWLOCK_VALID);
}
int rwl_readunlock(brwlock_t* lock) {
    return read_unlock(lock, RWLOCK_VALID);
}
int rwl_writetrylock(brwlock_t* lock) {
    return write_trylock(lock, RWLOCK_VALID);
}
int rwl_writeunlock(brwlock_t* lock) {
    return write_unlock(lock, RWLOCK_VALID, "rwl_writeunlock");
}

// Nothing is recorded beyond the lock itself, so the mutex that write_lock_and_stay() kept is
// released at once.
int rwl_writelock_p(brwlock_t* lock, const char*, int) {
    int error = write_lock_and_stay(lock, RWLOCK_VALID);
    return error ? error : leave(lock);
}

// Reports a failure with the caller's file and line rather than those of this constructor.
RwlWriteGuard::RwlWriteGuard(brwlock_t& lock, const char* file, int line) : lock_(&lock) {
    if (int error = rwl_writelock_p(lock_, file, line)) {
        berrno be;
        e_msg(file, line, M_ABORT, 0, "rwl_writelock failure. ERR=%s\n", be.bstrerror(error));
    }
}

// Clearing the pointer makes a second call do nothing, so the guard gives up its lock just once.
void RwlWriteGuard::unlock() {
    if (!lock_) return;
    if (int error = rwl_writeunlock(lock_)) {
        berrno be;
        EMSG(M_ABORT, 0, "rwl_writeunlock failure. ERR=%s\n", be.bstrerror(error));
    }
    lock_ = nullptr;
}

// --- devlock --------------------------------------------------------------------------------------------------------

devlock* new_devlock() {
    return new devlock;
}

int devlock::init(int priority) {
    return create(this, priority, DEVLOCK_VALID);
}
int devlock::destroy() {
    return dismantle(this, DEVLOCK_VALID);
}
int devlock::readlock() {
    return read_lock(this, DEVLOCK_VALID);
}
int devlock::readtrylock() {
    return read_trylock(this, DEVLOCK_VALID);
}
int devlock::readunlock() {
    return read_unlock(this, DEVLOCK_VALID);
}
int devlock::writetrylock() {
    return write_trylock(this, DEVLOCK_VALID);
}
int devlock::writeunlock() {
    return write_unlock(this, DEVLOCK_VALID, "writeunlock");
}

int devlock::writelock(int why, bool takeable) {
    if (int error = write_lock_and_stay(this, DEVLOCK_VALID)) return error;
    // Only the outermost lock records its reason. A nested one finds w_active at 2 or more and
    // leaves the first reason and can_take in place.
    if (w_active == 1) {
        reason = why;
        can_take = takeable;
    }
    return leave(this);
}

// Makes the calling thread the owner without waiting and saves the previous owner and reasons in
// `hold`. w_active stays as it is: with a count of 1, owns() now holds for the taker and no longer
// for the former owner.
int devlock::take_lock(take_lock_t* hold, int why) {
    if (int error = enter(this, DEVLOCK_VALID)) return error;
    *hold = {writer_id, reason, prev_reason};
    reason = why;
    writer_id = pthread_self();
    return leave(this);
}

// Puts back what take_lock() saved in `hold`, again without changing w_active. Woken writers test
// the counts anew and go on waiting while the lock is held.
int devlock::return_lock(const take_lock_t* hold) {
    if (int error = enter(this, DEVLOCK_VALID)) return error;
    reason = hold->reason;
    prev_reason = hold->prev_reason;
    writer_id = hold->writer_id;
    int error = w_active || w_wait ? pthread_cond_broadcast(&write) : 0;
    return leave(this, error);
}
