// Timers on the watchdog that end what takes too long.
#include "lib/job/time_limits.h"

#include <csignal>
#include <ctime>

#include "lib/core/memory.h"
#include "lib/core/timers.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"

namespace {

// Sets timers that signal a child process or a thread when its time is up. Each btimer_t owns a
// watchdog_t whose data points back to it; the start functions fill in the target and then
// register it, and the stop functions unregister and free both. A child gets SIGTERM and later
// SIGKILL, whereas a thread is interrupted again and again until its timer is stopped.
constexpr utime_t KILL_DELAY = 5;   // from SIGTERM to SIGKILL
constexpr utime_t REPEAT_DELAY = 1; // between the interrupts of a thread that has run out of time

// Runs twice at most: with a wait of 60, SIGTERM comes after 60 seconds and SIGKILL 5 seconds
// later. `killed` tells the two calls apart.
void callback_child_timer(watchdog_t* wd) {
    auto* t = static_cast<btimer_t*>(wd->data);
    if (!t->killed) {
        __atomic_store_n(&t->killed, true, __ATOMIC_RELEASE); // whoever writes to the child looks at it
        DMSG(900, "watchdog %p term PID %d\n", wd, t->pid);
        kill(t->pid, SIGTERM);
        wd->interval = KILL_DELAY;
    } else {
        DMSG(900, "watchdog %p kill PID %d\n", wd, t->pid);
        kill(t->pid, SIGKILL);
        // Ends the repetition after the last signal.
        wd->one_shot = true;
    }
}

void callback_thread_timer(watchdog_t* wd) {
    auto* t = static_cast<btimer_t*>(wd->data);
    DMSG(900, "thread timer %p kill %s tid=%p at %d.\n", t, t->type == TYPE_BSOCK ? "bsock" : "thread",
         reinterpret_cast<void*>(t->tid), static_cast<int>(time(nullptr)));
    if (t->jcr) DMSG(900, "killed jid=%u Job=%s\n", t->jcr->JobId.get(), t->jcr->Job);
    // Marked before the signal, so that the interrupted thread finds the mark when its call
    // returns.
    if (t->type == TYPE_BSOCK && t->bsock) t->bsock->set_timed_out();
    pthread_kill(t->tid, SIGUSR2);
    // A signal that arrives just before the thread enters a blocking call interrupts nothing,
    // hence the repeats.
    wd->interval = REPEAT_DELAY;
}

// A timer may be the first thing that a daemon needs, before any job record has set the handler. Without one the signal
// would end the process.
bool catch_interrupts() {
    // The flags stay 0, without SA_RESTART, so a blocking call can return with EINTR instead of
    // being resumed.
    struct sigaction action = {};
    action.sa_handler = timeout_handler;
    sigfillset(&action.sa_mask);
    return sigaction(SIGUSR2, &action, nullptr) == 0;
}

btimer_t* new_timer(JCR* jcr, TimerType type, uint32_t wait, void (*callback)(watchdog_t*)) {
    // A static local is initialised once, even if several threads start their first timers
    // together.
    [[maybe_unused]] static const bool caught = catch_interrupts();
    auto* t = static_cast<btimer_t*>(bcalloc(1, sizeof(btimer_t)));
    t->type = type;
    t->jcr = jcr;
    t->wd = new_watchdog();
    t->wd->data = t;
    // Both callbacks need further calls after the first.
    t->wd->one_shot = false;
    t->wd->interval = wait;
    t->wd->callback = callback;
    return t;
}

void stop_btimer(btimer_t* t) {
    // Unregistered before anything is freed, since the watchdog still refers to both records until
    // then.
    unregister_watchdog(t->wd);
    bfree(t->wd);
    bfree(t);
}

} // namespace

btimer_t* start_child_timer(JCR* jcr, pid_t pid, uint32_t wait) {
    btimer_t* t = new_timer(jcr, TYPE_CHILD, wait, callback_child_timer);
    // Set before registering, because the callback may run from then on.
    t->pid = pid;
    register_watchdog(t->wd);
    DMSG(900, "Start child timer %p, pid %d for %d secs.\n", t, pid, wait);
    return t;
}

btimer_t* start_thread_timer(JCR* jcr, pthread_t tid, uint32_t wait) {
    btimer_t* t = new_timer(jcr, TYPE_PTHREAD, wait, callback_thread_timer);
    t->tid = tid;
    register_watchdog(t->wd);
    DMSG(900, "Start thread timer %p tid %p for %d secs.\n", t, reinterpret_cast<void*>(tid), wait);
    return t;
}

btimer_t* start_bsock_timer(BSOCK* bsock, uint32_t wait) {
    // 0 means no limit; stop_bsock_timer accepts the null.
    if (wait == 0) return nullptr;
    btimer_t* t = new_timer(bsock->jcr(), TYPE_BSOCK, wait, callback_thread_timer);
    // The calling thread is the one interrupted, so it must be the one that uses the socket.
    t->tid = pthread_self();
    t->bsock = bsock;
    register_watchdog(t->wd);
    DMSG(900, "Start bsock timer %p tid=%p for %d secs at %d\n", t, reinterpret_cast<void*>(t->tid), wait,
         static_cast<int>(time(nullptr)));
    return t;
}

void stop_child_timer(btimer_t* t) {
    if (!t) {
        DMSG(900, "stop_child_timer called with NULL btimer_id\n");
        return;
    }
    DMSG(900, "Stop child timer %p pid %d\n", t, t->pid);
    stop_btimer(t);
}

void stop_thread_timer(btimer_t* t) {
    if (!t) {
        DMSG(900, "stop_thread_timer called with NULL btimer_id\n");
        return;
    }
    DMSG(900, "Stop thread timer %p tid=%p.\n", t, reinterpret_cast<void*>(t->tid));
    stop_btimer(t);
}

void stop_bsock_timer(btimer_t* t) {
    if (!t) {
        DMSG(900, "stop_bsock_timer called with NULL btimer_id\n");
        return;
    }
    DMSG(900, "Stop bsock timer %p tid=%p at %d.\n", t, reinterpret_cast<void*>(t->tid),
         static_cast<int>(time(nullptr)));
    stop_btimer(t);
}
