// The watchdog thread with its timed callbacks.
#include "lib/core/timers.h"

#include <ctime>

#include "lib/core/memory.h"
#include "lib/core/rwlock.h"
#include "lib/messages/report.h"

// start_watchdog sets both clocks before the thread exists, and make_pass sets them again when it
// begins and after a one-shot record has fired.
std::atomic<utime_t> watchdog_time{0};
std::atomic<utime_t> watchdog_steady_time{0};
utime_t watchdog_sleep_time = 60;

namespace {

constexpr btime_t SECOND = 1000000;

pthread_mutex_t start_mutex = PTHREAD_MUTEX_INITIALIZER; // one start or stop at a time
// Set once the lock and both lists exist, so a caller that sees it without start_mutex can use
// them.
std::atomic<bool> wd_is_init{false};
pthread_t wd_tid;
bool has_thread; // it could be started
thread_local bool on_watchdog_thread = false;

// Guarded by `lock`, which the thread holds during a pass. The lists own their records.
brwlock_t lock;
dlist* wd_queue;    // active, in the order of their registration
dlist* wd_inactive; // one-shot records that have fired

// Guarded by timer_mutex, which is taken inside `lock`.
pthread_mutex_t timer_mutex = PTHREAD_MUTEX_INITIALIZER;
pthread_cond_t timer = PTHREAD_COND_INITIALIZER;
btime_t sleeps_until; // when the next pass begins; 0: at once
bool quit;

btime_t steady_now() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return btime_t{now.tv_sec} * SECOND + now.tv_nsec / 1000;
}

// Runs what is due and decides when the next pass begins.
void make_pass() {
    RwlWriteGuard guard(lock);
    btime_t now, next;
    watchdog_t* wd;
    // Run again after a one-shot record fires, because that record has moved to the other list and
    // its link no longer leads through this one. Repeating records that have fired aren't due
    // again: their next_fire has moved on by their interval.
    auto begin = [&] {
        watchdog_time = time(nullptr);
        now = steady_now();
        watchdog_steady_time = now / SECOND + 1;
        next = now + watchdog_sleep_time * SECOND;
        wd = static_cast<watchdog_t*>(wd_queue->first());
    };
    begin();
    while (wd) {
        if (wd->next_fire <= now) {
            DMSG(3400, "Watchdog callback p=0x%p fire=%d\n", wd, static_cast<int>(wd->interval));
            wd->callback(wd);
            if (wd->one_shot) {
                wd_queue->remove(wd);
                wd_inactive->append(wd);
                begin();
                continue;
            }
            // Counted from this pass, not from the time that was missed: a record with interval 10
            // that was due at 100 s and runs at 103 s is due again at 113 s.
            wd->next_fire = now + wd->interval * SECOND;
        }
        if (wd->next_fire < next) next = wd->next_fire;
        wd = static_cast<watchdog_t*>(wd_queue->get_next(wd));
    }
    // Still under `lock`: who registers from now on sees this time, and wakes the thread if it is too late.
    MutexGuard timer_guard(timer_mutex);
    sleeps_until = next;
}

// False when the watchdog stops.
bool sleep_until_next_pass() {
    MutexGuard guard(timer_mutex);
    for (;;) {
        if (quit) return false;
        btime_t left = sleeps_until - steady_now();
        if (left <= 0) return true;
        DMSG(1900, "pthread_cond_timedwait %d\n", static_cast<int>(left / SECOND));
        timespec deadline = {static_cast<time_t>(sleeps_until / SECOND),
                             static_cast<long>(sleeps_until % SECOND * 1000)};
        // Releases timer_mutex while it waits, so ping_watchdog and stop_watchdog can get in. The
        // loop checks everything anew after a wake-up, whatever caused it. sleeps_until is steady
        // time, hence the clock given here.
        pthread_cond_clockwait(&timer, &timer_mutex, CLOCK_MONOTONIC, &deadline);
    }
}

extern "C" void* watchdog_thread(void*) {
    on_watchdog_thread = true;
    DMSG(800, "Watchdog thread started\n");
    do {
        make_pass();
    } while (sleep_until_next_pass());
    DMSG(800, "Watchdog thread ended\n");
    return nullptr;
}

// Makes sure that a pass begins at `when` or earlier.
void ping_watchdog(btime_t when) {
    MutexGuard guard(timer_mutex);
    // A later time needs no wake-up. Asleep until 60 s, the thread is woken for a record due at 5
    // s; one due at 90 s waits for the pass at 60 s, which finds it in the queue.
    if (when < sleeps_until) {
        sleeps_until = when;
        pthread_cond_signal(&timer);
    }
}

void free_records(dlist*& list) {
    while (auto* wd = static_cast<watchdog_t*>(list->first())) {
        list->remove(wd);
        if (wd->destructor) wd->destructor(wd);
        bfree(wd);
    }
    delete list;
    list = nullptr;
}

bool take_from(dlist* list, watchdog_t* wd) {
    // Searches by address and touches wd only when it is found: removing a record from a list that
    // it isn't in would break the links.
    for (auto* item : items_of<watchdog_t>(list)) {
        if (item == wd) {
            list->remove(wd);
            return true;
        }
    }
    return false;
}

} // namespace

int start_watchdog() {
    if (wd_is_init) return 0;
    MutexGuard guard(start_mutex);
    if (wd_is_init) return 0;
    watchdog_time = time(nullptr);
    watchdog_steady_time = steady_now() / SECOND + 1;
    if (int error = rwl_init(&lock, 0)) {
        berrno be;
        EMSG(M_ABORT, 0, "Unable to initialize watchdog lock. ERR=%s\n", be.bstrerror(error));
    }
    wd_queue = new dlist(&watchdog_t::link);
    wd_inactive = new dlist(&watchdog_t::link);
    quit = false;
    sleeps_until = 0;
    wd_is_init = true;
    int error = pthread_create(&wd_tid, nullptr, watchdog_thread, nullptr);
    // If the thread can't be created, the watchdog still counts as started: records can be
    // registered and released, but none fires, and stop_watchdog has nothing to join.
    has_thread = error == 0;
    return error;
}

int stop_watchdog() {
    MutexGuard guard(start_mutex);
    if (!wd_is_init) return 0;
    lmgr_p(&timer_mutex);
    quit = true;
    pthread_cond_signal(&timer);
    // Released before the join, because the thread needs timer_mutex to see quit. wd_is_init stays
    // true until the end, so a callback that calls new_watchdog meanwhile doesn't wait for
    // start_mutex, which is held here.
    lmgr_v(&timer_mutex);
    int error = has_thread ? pthread_join(wd_tid, nullptr) : 0;
    free_records(wd_queue);
    free_records(wd_inactive);
    rwl_destroy(&lock);
    wd_is_init = false;
    return error;
}

bool is_watchdog() {
    return on_watchdog_thread;
}

watchdog_t* new_watchdog() {
    start_watchdog();
    auto* wd = static_cast<watchdog_t*>(bcalloc(1, sizeof(watchdog_t)));
    wd->one_shot = true;
    return wd;
}

void register_watchdog(watchdog_t* wd) {
    if (!wd_is_init) EMSG(M_ABORT, 0, "BUG! register_watchdog called before start_watchdog\n");
    if (!wd->callback) EMSG(M_ABORT, 0, "BUG! Watchdog %p has NULL callback\n", wd);
    if (wd->interval == 0) EMSG(M_ABORT, 0, "BUG! Watchdog %p has zero interval\n", wd);
    RwlWriteGuard guard(lock);
    btime_t next_fire = steady_now() + wd->interval * SECOND;
    wd->next_fire = next_fire;
    wd_queue->append(wd);
    DMSG(800, "Registered watchdog %p, interval %d%s\n", wd, static_cast<int>(wd->interval),
         wd->one_shot ? " one shot" : "");
    ping_watchdog(next_fire);
}

bool unregister_watchdog(watchdog_t* wd) {
    if (!wd_is_init) EMSG(M_ABORT, 0, "BUG! unregister_watchdog_unlocked called before start_watchdog\n");
    // Waits until a running pass is over. On the watchdog thread the lock is taken a second time,
    // so a callback gets through without waiting. The record then belongs to the caller; its
    // destructor isn't run.
    RwlWriteGuard guard(lock);
    if (take_from(wd_queue, wd)) {
        DMSG(800, "Unregistered watchdog %p\n", wd);
        return true;
    }
    if (take_from(wd_inactive, wd)) {
        DMSG(800, "Unregistered inactive watchdog %p\n", wd);
        return true;
    }
    DMSG(800, "Failed to unregister watchdog %p\n", wd);
    return false;
}
