// The watchdog: one thread that runs timed callbacks, and on top of it the timers that bound a blocking operation.
//
// Callbacks run on the watchdog thread under its lock, so they must be short and must not wait, send, or take a lock
// that stands before it (lib/lock_order.h). They may register and unregister others. When unregister_watchdog or a stop call
// returns on another thread, the callback isn't running and won't run again.
#pragma once

#include <pthread.h>
#include <sys/types.h>

#include <atomic>

#include "lib/core/list.h"
#include "lib/core/types.h"

// --- Timed callbacks ------------------------------------------------------------------------------------------------

using watchdog_t = struct s_watchdog_t;

struct s_watchdog_t {
    bool one_shot;    // fires once; the callback may change it
    utime_t interval; // seconds to the first firing and between firings; the callback may change it
    void (*callback)(watchdog_t* wd);
    void (*destructor)(watchdog_t* wd); // run by stop_watchdog before it frees the record; may be null
    void* data;                         // the owner's
    dlink link;
    btime_t next_fire; // on the steady clock, so that setting the time of day moves no timer
};

// Time of day, in seconds, at the thread's last pass: a cheap clock, up to `watchdog_sleep_time` old.
extern std::atomic<utime_t> watchdog_time;
// The same on the steady clock, for measuring how long something lasts. 0: the thread has never run.
extern std::atomic<utime_t> watchdog_steady_time;
extern utime_t watchdog_sleep_time; // longest sleep of the thread in seconds (60); set it before the start

int start_watchdog(); // 0 or the error of the thread's creation; does nothing while it runs
// Ends the thread and frees every record that is still registered: stop all timers first.
int stop_watchdog();
bool is_watchdog(); // called on the watchdog thread

// A one-shot record without interval and callback; starts the watchdog when it isn't running. The caller fills it in,
// registers it, and after unregister_watchdog frees it with bfree.
watchdog_t* new_watchdog();
void register_watchdog(watchdog_t* wd);   // ends the process without a callback or an interval
bool unregister_watchdog(watchdog_t* wd); // false when it wasn't registered

// --- Timers ---------------------------------------------------------------------------------------------------------

enum TimerType : int32_t { TYPE_CHILD = 1, TYPE_PTHREAD = 2, TYPE_BSOCK = 3 };

struct btimer_t {
    watchdog_t* wd;
    int32_t type; // TimerType
    bool killed;  // the child has been sent SIGTERM
    pid_t pid;
    pthread_t tid; // thread to interrupt
    BSOCK* bsock;  // connection to be marked as timed out
    JCR* jcr;      // for debug lines only; may be null
};

// SIGTERM to the child after `wait` seconds, SIGKILL 5 s later.
btimer_t* start_child_timer(JCR* jcr, pid_t pid, uint32_t wait);
// SIGUSR2 to the thread after `wait` seconds, and again every second until the timer is stopped: a signal that arrives
// just before the thread enters its system call would interrupt nothing.
btimer_t* start_thread_timer(JCR* jcr, pthread_t tid, uint32_t wait);
// Marks the connection as timed out, then as start_thread_timer for the calling thread. Null when `wait` is 0.
btimer_t* start_bsock_timer(BSOCK* bsock, uint32_t wait);

// Stop and free a timer, fired or not; null is fine. The child, thread or connection must still exist.
void stop_child_timer(btimer_t* timer);
void stop_thread_timer(btimer_t* timer);
void stop_bsock_timer(btimer_t* timer);
