// The device's mutexes and its blocking states: who may work with a device now. What they mean stands in device.h.
#include <cerrno>
#include <cstring>

#include "storage/storage.h"

// Runs one protocol over m_mutex, m_blocked, no_wait_id and num_waiting. A blocker notes its
// reason and its thread under the mutex and then lets the mutex go; others sleep on `wait`,
// counted in num_waiting, and test the state again after each wake-up. Unblocking a device, or
// giving back a borrowed one, wakes them. Waits on behalf of a job are cut into limited spells so
// that a cancel is noticed, and wake_waiting_jobs() cuts them shorter still.
static constexpr int64 DBG_LOCK = 300;

int lock_within(pthread_mutex_t& mutex, int seconds) {
#ifdef __SANITIZE_THREAD__ // it doesn't know the other call
    timespec deadline;
    // pthread_mutex_timedlock() measures its deadline on the realtime clock, so it must be built
    // from that one and not with deadline_in().
    clock_gettime(CLOCK_REALTIME, &deadline);
    deadline.tv_sec += seconds;
    return pthread_mutex_timedlock(&mutex, &deadline);
#else
    const timespec deadline = deadline_in(seconds);
    return pthread_mutex_clocklock(&mutex, CLOCK_MONOTONIC, &deadline);
#endif
}

void DEVICE::dbg_Lock(const char* file, int line) {
    lmgr_p(&m_mutex);
    DMSG(DBG_LOCK, "Lock from %s:%d precnt=%d\n", file, line, m_count);
    // Changed just while the mutex is held: after taking it here, before giving it back in
    // dbg_Unlock(). A thread asleep on a condition still counts, though the mutex is free then.
    m_count++;
}

void DEVICE::dbg_Unlock(const char* file, int line) {
    m_count--;
    DMSG(DBG_LOCK, "Unlock from %s:%d postcnt=%d\n", file, line, m_count);
    lmgr_v(&m_mutex);
}

void DEVICE::dbg_rLock(const char* file, int line, bool locked) {
    DMSG(DBG_LOCK, "rLock blked=%s from %s:%d\n", print_blocked(), file, line);
    if (!locked) {
        lmgr_p(&m_mutex);
        m_count++;
    }
    // The thread that blocked the device passes at once; waiting for itself would never end.
    if (!is_blocked() || pthread_equal(no_wait_id, pthread_self())) return;
    num_waiting++;
    // A loop, because a wake-up promises nothing: another waiter may have blocked the device again
    // first.
    while (is_blocked()) {
        DMSG(DBG_LOCK, "rLock blked=%s no_wait=%p me=%p\n", print_blocked(), reinterpret_cast<void*>(no_wait_id),
             reinterpret_cast<void*>(pthread_self()));
        if (int status = pthread_cond_wait(&wait, &m_mutex); status != 0) {
            berrno be;
            dbg_Unlock(file, line);
            EMSG(M_ABORT, 0, "pthread_cond_wait failure. ERR=%s\n", be.bstrerror(status));
        }
    }
    num_waiting--;
}

bool DEVICE::lock_for_job(SD_JCR* jcr, bool locked) {
    if (!locked) lock();
    const int32_t status = jcr->getJobStatus();
    bool is_told = status == JS_WAIT_MOUNT;
    // The mutex is free while the message goes out, so whatever was known about the device before
    // is stale afterwards. Both users of this look again.
    auto send_status = [&](int32_t letter) {
        unlock();
        jcr->sendJobStatus(letter);
        lock();
    };
    num_waiting++;
    while (is_blocked_by_others() && !jcr->is_job_canceled()) {
        if (waiting_for_mount() && !is_told) {
            is_told = true;
            send_status(JS_WAIT_MOUNT);
            // Back to the loop's test and not to sleep: an unblock during the message would have
            // been missed.
            continue;
        }
        // A cancel wakes us, unless it couldn't get the mutex.
        const timespec deadline = deadline_in(60);
        pthread_cond_clockwait(&wait, &m_mutex, CLOCK_MONOTONIC, &deadline);
    }
    num_waiting--;
    // The job's former status is reported again once the wait is over.
    if (is_told && status != JS_WAIT_MOUNT) {
        send_status(status);
        return lock_for_job(jcr, true); // others may have taken it meanwhile
    }
    // A cancelled job still gets true if the device happens to be free.
    return !is_blocked_by_others();
}

void DEVICE::dbg_rUnlock(const char* file, int line) {
    DMSG(DBG_LOCK, "rUnlock from %s:%d\n", file, line);
    dbg_Unlock(file, line);
}

// Tries for five seconds at a time: a cancel after 7 seconds is seen when the second try ends, at
// 10. On false the mutex isn't held and must not be unlocked.
static bool lock_in_turn(const DEVICE* dev, pthread_mutex_t& mutex, SD_JCR* jcr) {
    for (;;) {
        int status = lock_within(mutex, 5);
        if (status == 0) return true;
        if (status != ETIMEDOUT) {
            berrno be;
            EMSG(M_ABORT, 0, "Mutex lock failure. ERR=%s\n", be.bstrerror(status));
        }
        if (jcr->is_job_canceled()) return false;
        if (dev->waiting_for_mount()) jcr->sendJobStatus(JS_WAIT_MOUNT);
    }
}

bool DEVICE::dbg_Lock_acquire(const char* file, int line, SD_JCR* jcr) {
    DMSG(DBG_LOCK, "Lock_acquire from %s:%d\n", file, line);
    return lock_in_turn(this, acquire_mutex, jcr);
}

void DEVICE::dbg_Unlock_acquire(const char* file, int line) {
    DMSG(DBG_LOCK, "Unlock_acquire from %s:%d\n", file, line);
    lmgr_v(&acquire_mutex);
}

bool DEVICE::dbg_Lock_read_acquire(const char* file, int line, SD_JCR* jcr) {
    DMSG(DBG_LOCK, "Lock_read_acquire from %s:%d\n", file, line);
    return lock_in_turn(this, read_acquire_mutex, jcr);
}

void DEVICE::dbg_Unlock_read_acquire(const char* file, int line) {
    DMSG(DBG_LOCK, "Unlock_read_acquire from %s:%d\n", file, line);
    lmgr_v(&read_acquire_mutex);
}

// Default attributes, so a thread must not take the mutex twice. The result is 0 or the error
// number itself; errno isn't set.
int DEVICE::init_mutex() {
    return pthread_mutex_init(&m_mutex, nullptr);
}
int DEVICE::init_acquire_mutex() {
    return pthread_mutex_init(&acquire_mutex, nullptr);
}
int DEVICE::init_read_acquire_mutex() {
    return pthread_mutex_init(&read_acquire_mutex, nullptr);
}
int DEVICE::init_volcat_mutex() {
    return pthread_mutex_init(&volcat_mutex, nullptr);
}
int DEVICE::init_dcrs_mutex() {
    return pthread_mutex_init(&dcrs_mutex, nullptr);
}

// The deadline is a point in time, not a length, so a caller woken early can wait again with the
// same one.
int DEVICE::next_vol_timedwait(const timespec* deadline) {
    return pthread_cond_clockwait(&wait_next_vol, &m_mutex, CLOCK_MONOTONIC, deadline);
}

// With the mutex, so that a job between its last look at its state and its sleep isn't missed. Whoever has the mutex
// for long isn't asleep, and the sleepers look again after a minute at the latest: so a short try is enough.
void DEVICE::wake_waiting_jobs() {
    bool locked = lock_within(m_mutex, 2) == 0;
    // A broadcast is allowed without the mutex, so it goes out even when the try above failed.
    pthread_cond_broadcast(&wait_next_vol);
    pthread_cond_broadcast(&wait);
    if (locked) pthread_mutex_unlock(&m_mutex);
}

void DEVICE::dblock(int why) {
    // This also lets through a thread that has the device blocked already, and then the assertion
    // in _block_device() fails: blocks don't nest.
    lock_when_free();
    block_device(this, why);
    unlock();
}

bool DEVICE::block_for_job(SD_JCR* jcr, int why) {
    bool ok = lock_for_job(jcr);
    if (ok) block_device(this, why);
    // Needed on failure too, since lock_for_job() returns with the mutex either way.
    unlock();
    return ok;
}

void DEVICE::dunblock(bool locked) {
    if (!locked) lock();
    unblock_device(this);
    unlock();
}

void _block_device(const char* file, int line, DEVICE* dev, int why) {
    ASSERT(dev->blocked() == BST_NOT_BLOCKED);
    dev->set_blocked(why);
    dev->no_wait_id = pthread_self();
    DMSG(DBG_LOCK, "set blocked=%s from %s:%d\n", dev->print_blocked(), file, line);
}

void _unblock_device(const char* file, int line, DEVICE* dev) {
    DMSG(DBG_LOCK, "unblock %s from %s:%d\n", dev->print_blocked(), file, line);
    ASSERT(dev->blocked());
    dev->set_blocked(BST_NOT_BLOCKED);
    dev->no_wait_id = 0;
    // Broadcast and not signal: a single woken thread might be a cancelled job that leaves, while
    // the others sleep on.
    if (dev->num_waiting > 0) pthread_cond_broadcast(&dev->wait);
}

void _steal_device_lock(const char* file, int line, DEVICE* dev, s_steal_lock* hold, int why) {
    DMSG(DBG_LOCK, "steal lock. old=%s from %s:%d\n", dev->print_blocked(), file, line);
    // All three are saved before set_blocked() overwrites the state. `hold` must live until the
    // device is given back.
    hold->dev_blocked = dev->blocked();
    hold->dev_prev_blocked = dev->dev_prev_blocked;
    hold->no_wait_id = dev->no_wait_id;
    dev->set_blocked(why);
    DMSG(DBG_LOCK, "steal lock. new=%s\n", dev->print_blocked());
    dev->no_wait_id = pthread_self();
    dev->unlock(file, line);
}

void _give_back_device_lock(const char* file, int line, DEVICE* dev, s_steal_lock* hold) {
    DMSG(DBG_LOCK, "return lock. old=%s from %s:%d\n", dev->print_blocked(), file, line);
    dev->lock(file, line);
    // Puts back the state from before the loan: BST_WAITING_FOR_SYSOP, replaced by
    // BST_WRITING_LABEL, is there again, and so is the waiting job's thread as its owner.
    dev->set_blocked(hold->dev_blocked);
    dev->dev_prev_blocked = hold->dev_prev_blocked;
    dev->no_wait_id = hold->no_wait_id;
    DMSG(DBG_LOCK, "return lock. new=%s\n", dev->print_blocked());
    if (dev->num_waiting > 0) pthread_cond_broadcast(&dev->wait);
}
