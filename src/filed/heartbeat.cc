// The thread that stands beside a job while its data flow. The director's connection is idle then, and heartbeats keep
// it alive; during a backup, which only writes to the storage daemon, the thread also takes what that one sends. So it
// is the first to see that either has gone, and ends the job: nobody else could, when the job waits for the other one.
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <ctime>

#include "filed/filed.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/process/crash.h"

static void end_job(FD_JCR* jcr, const char* peer) {
    if (jcr->is_job_canceled()) return; // whoever did that also gave the reason
    Qmsg(jcr, M_FATAL, 0, "Lost the connection to the %s.\n", peer);
    jcr->setJobStatus(JS_FATAL_ERROR);
    interrupt_job(jcr);
}

// Takes all messages that have arrived. False when the connection has ended.
static bool take_messages(BSOCK* sd) {
    do {
        if (sd->recv() > 0) {
            DMSG(100, "Got %d bytes from SD. MSG=%s\n", sd->msglen, sd->msg);
        } else if (sd->is_stop()) {
            return false;
        } else {
            DMSG(100, "Got BNET_SIG %d from SD\n", sd->msglen);
        }
    } while (sd->wait_data(0) > 0);
    return !sd->is_stop();
}

static void keep_alive(FD_JCR* jcr, BSOCK* dir, BSOCK* sd) {
    const int64 interval = me->heartbeat_interval * 1000; // 0: no heartbeats
    int64 next = interval > 0 ? steady_milliseconds() + interval : INT64_MAX;
    for (;;) {
        pollfd waits[] = {{jcr->hb_stop, POLLIN, 0}, {sd ? sd->m_fd : -1, POLLIN, 0}, {dir->m_fd, POLLRDHUP, 0}};
        int64 left = std::clamp<int64>(next - steady_milliseconds(), 0, 3600000);
        if (poll(waits, 3, static_cast<int>(left)) < 0) continue; // interrupted: the event tells whether to stop
        if (waits[0].revents) return;
        if (waits[2].revents) return end_job(jcr, "Director");
        if (waits[1].revents && !take_messages(sd)) return end_job(jcr, "Storage daemon");
        if (steady_milliseconds() >= next) {
            if (!dir->signal(BNET_HEARTBEAT)) return end_job(jcr, "Director");
            next = steady_milliseconds() + interval;
        }
    }
}

static void* heartbeat_thread(void* arg) {
    auto* jcr = static_cast<FD_JCR*>(arg);
    set_jcr_in_tsd(jcr);
    keep_alive(jcr, jcr->hb_dir_bsock, jcr->hb_bsock);
    set_jcr_in_tsd(NO_JCR_MARKER);
    jcr->lock();
    jcr->hb_started = false; // nobody may signal this thread from now on
    jcr->unlock();
    return nullptr;
}

static BSOCK* quiet_duplicate(BSOCK* socket) {
    BSOCK* copy = dup_bsock(socket);
    copy->suppress_error_messages(true);
    return copy;
}

static void start_thread(FD_JCR* jcr, BSOCK* sd) {
    if (no_signals || jcr->hb_dir_bsock) return;
    jcr->lock();
    jcr->hb_dir_bsock = quiet_duplicate(jcr->dir_bsock);
    jcr->hb_bsock = sd ? quiet_duplicate(sd) : nullptr;
    jcr->hb_stop = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    int status = jcr->hb_stop < 0 ? errno : pthread_create(&jcr->heartbeat_id, nullptr, heartbeat_thread, jcr);
    jcr->hb_started = status == 0;
    if (status != 0) jcr->heartbeat_id = 0;
    jcr->unlock();
    if (status != 0) {
        berrno be;
        Jmsg(jcr, M_WARNING, 0, "Cannot start the heartbeat thread. ERR=%s\n", be.bstrerror(status));
        stop_heartbeat_monitor(jcr);
    }
}

void start_heartbeat_monitor(FD_JCR* jcr) {
    start_thread(jcr, jcr->store_bsock);
}

void start_dir_heartbeat(FD_JCR* jcr) {
    start_thread(jcr, nullptr);
}

void stop_heartbeat_monitor(FD_JCR* jcr) {
    if (!jcr->hb_dir_bsock) return;
    // A message that is half through is finished first: the connections stay in use.
    eventfd_write(jcr->hb_stop, 1);
    // Its id stays until then: others may signal it as long as it runs.
    if (jcr->heartbeat_id) pthread_join(jcr->heartbeat_id, nullptr);
    jcr->heartbeat_id = 0;
    jcr->free_bsock(jcr->hb_bsock);
    jcr->free_bsock(jcr->hb_dir_bsock);
    close(jcr->hb_stop);
}

void stop_dir_heartbeat(FD_JCR* jcr) {
    stop_heartbeat_monitor(jcr);
}

void interrupt_heartbeat(FD_JCR* jcr) {
    jcr->lock();
    for (BSOCK* socket : {jcr->hb_bsock, jcr->hb_dir_bsock}) {
        if (!socket) continue;
        socket->set_timed_out();
        socket->set_terminated();
    }
    if (jcr->hb_started && !pthread_equal(jcr->heartbeat_id, pthread_self())) pthread_kill(jcr->heartbeat_id, SIGUSR2);
    jcr->unlock();
}
