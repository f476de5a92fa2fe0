// Timers that bound a blocking operation: of a child process, a thread or a connection. When a stop call returns, the timer
// has done its last.
#pragma once

#include <pthread.h>
#include <sys/types.h>

#include "lib/core/types.h"

enum TimerType : int32_t { TYPE_CHILD = 1, TYPE_PTHREAD = 2, TYPE_BSOCK = 3 };

struct s_watchdog_t; // lib/core/timers.h

struct btimer_t {
    s_watchdog_t* wd;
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
