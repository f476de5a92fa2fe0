// The thread that serves a job's storage daemon while it works, from "run" to its end line, and the wait for it.
//
// The thread is never killed: it may hold the catalog that other jobs need. Who wants it to end flags its connection
// and interrupts its read.
#include "director/director.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/timers.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"
#include "lib/text/scan.h"

#include <csignal>
#include <cstring>
#include <ctime>

namespace {

constexpr int WAIT_STEP = 5;          // seconds
constexpr int STEPS_AFTER_CANCEL = 6; // the storage daemon gets half a minute to end its side

// The storage daemon may still have something to say. It hears of a cancel, and reports how far the job's volume is
// written: the next job there relies on it. Of a failure on our side it hears only once we stop.
bool is_heard(const DirJcr* jcr) {
    return !jcr->is_job_canceled() || jcr->is_JobStatus(JS_CANCELED);
}

// Reads to the end line. False: it never came. `result` is that of the last read.
bool serve_storage_daemon(DirJcr* jcr, BSOCK* sd, int32_t* result) {
    while (is_heard(jcr)) {
        *result = bget_dirmsg(sd);
        if (*result < 0) return false;
        char job[MAX_NAME_LENGTH];
        int32_t status;
        uint32_t files;
        uint32_t errors;
        uint64 bytes;
        if (bsscanf(sd->msg, "3099 Job %127s end JobStatus=%d JobFiles=%d JobBytes=%lld JobErrors=%u\n", job, &status,
                    &files, &bytes, &errors) == 5) {
            jcr->SDJobStatus = status;
            jcr->SDJobFiles = files;
            jcr->SDJobBytes = bytes;
            jcr->SDErrors = errors;
            return true;
        }
    }
    return false;
}

// What has failed at the storage daemon ends at the client as well, but for one that hangs: it is given up in time.
void limit_client(DirJcr* jcr) {
    jcr->lock();
    if (BSOCK* fd = jcr->file_bsock) {
        utime_t since = fd->timer_start; // its read may have begun with the job's data
        fd->timeout = (since != 0 ? watchdog_steady_time - since : 0) + FDConnectTimeout;
    }
    jcr->unlock();
}

void* msg_thread(void* argument) {
    auto* jcr = static_cast<DirJcr*>(argument);
    BSOCK* sd = jcr->store_bsock;
    set_jcr_in_tsd(jcr);

    int32_t result = 0;
    bool ended = serve_storage_daemon(jcr, sd, &result);
    const bool was_given_up = jcr->sd_cancel_sent; // the client has failed, and our side has ended the connection
    // The daemons know nothing of a failure on our side. The storage daemon may wait for an answer, or for us to read what
    // it sends, and the client for the storage daemon.
    if (!ended && !jcr->is_JobStatus(JS_CANCELED)) cancel_storage_daemon_job(jcr);
    if (!ended) sd->close();
    if (result == -2 && !was_given_up && !jcr->is_JobStatus(JS_CANCELED)) {
        Qmsg(jcr, M_ERROR, 0, "Director's connection to SD for this Job was lost.\n");
    }
    if (jcr->is_JobStatus(JS_CANCELED)) {
        jcr->SDJobStatus = JS_CANCELED;
    } else if (!ended || sd->is_error()) {
        jcr->SDJobStatus = JS_ERROR_TERMINATED;
    }
    if (jcr->SDJobStatus != JS_TERMINATED) {
        limit_client(jcr);
        if (jcr->wjcr) cancel_storage_daemon_job(jcr->wjcr); // it would wait for what isn't read any more
    }

    if (jcr->db) {
        db_end_transaction(jcr, jcr->db);
        db_thread_cleanup(jcr->db);
    }
    {
        MutexGuard guard(jcr->term_mutex);
        jcr->SD_msg_chan_started = false;
        pthread_cond_broadcast(&jcr->term_wait);
    }
    remove_jcr_from_tsd(jcr);
    free_jcr(jcr);
    return nullptr;
}

// Waits for the thread's end for one step. True: it has ended, or never began.
bool wait_one_step(DirJcr* jcr) {
    const timespec deadline = deadline_in(WAIT_STEP);
    MutexGuard guard(jcr->term_mutex);
    while (jcr->SD_msg_chan_started) {
        if (pthread_cond_clockwait(&jcr->term_wait, &jcr->term_mutex, CLOCK_MONOTONIC, &deadline) != 0) break;
    }
    return !jcr->SD_msg_chan_started;
}

} // namespace

bool start_storage_daemon_message_thread(DirJcr* jcr) {
    if (jcr->is_job_canceled()) return false; // the thread would serve nobody
    pthread_attr_t detached;
    pthread_attr_init(&detached);
    pthread_attr_setdetachstate(&detached, PTHREAD_CREATE_DETACHED);
    jcr->inc_use_count();
    int error;
    {
        // The thread can't report its end before its beginning is noted here.
        MutexGuard guard(jcr->term_mutex);
        error = pthread_create(&jcr->SD_msg_chan, &detached, msg_thread, jcr);
        jcr->SD_msg_chan_started = error == 0;
    }
    pthread_attr_destroy(&detached);
    if (error == 0) return true;
    jcr->dec_use_count();
    berrno text;
    Jmsg(jcr, M_FATAL, 0, "Cannot create message thread: %s\n", text.bstrerror(error));
    return false;
}

void hear_storage_daemon_out(DirJcr* jcr) {
    for (int step = 0; step < STEPS_AFTER_CANCEL && !jcr->is_job_canceled(); step++) {
        if (wait_one_step(jcr)) return;
    }
}

void wait_for_storage_daemon_termination(DirJcr* jcr) {
    int steps_after_cancel = 0;
    while (!wait_one_step(jcr)) {
        if (!jcr->is_job_canceled()) continue;
        jcr->store_bsock->set_timed_out();
        jcr->store_bsock->set_terminated();
        sd_msg_thread_send_signal(jcr, SIGUSR2);
        if (++steps_after_cancel == STEPS_AFTER_CANCEL) break;
    }
    jcr->setJobStatus(JS_TERMINATED);
}
