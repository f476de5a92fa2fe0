// The watchdog: one thread that runs timed callbacks. The timers that bound a blocking operation stand on it
// (lib/job/time_limits.h).
//
// Callbacks run on the watchdog thread under its lock, so they must be short and must not wait, send, or take a lock
// that stands before it (lib/lock_order.h). They may register and unregister others. When unregister_watchdog returns
// on another thread, the callback isn't running and won't run again.
#pragma once

#include <pthread.h>

#include <atomic>

#include "lib/core/list.h"
#include "lib/core/types.h"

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
