// Ending jobs early: on a console's or the monitor's behalf, because a duplicate starts, or because one daemon of a job
// has failed. A cancel tells the job's daemons over connections of its own, then wakes the job's threads here. None of
// it may hang with a daemon that has stopped answering, so a timer stands behind every conversation.
#include <csignal>
#include <cstring>

#include "director/console/console.h"
#include "director/director.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/core/timers.h"
#include "lib/core/workqueue.h"
#include "lib/messages/report.h"

// --- Waking the job's threads ---------------------------------------------------------------------------------------

void sd_msg_thread_send_signal(DirJcr* jcr, int signal) {
    if (!jcr->term_wait_inited) return;
    MutexGuard guard(jcr->term_mutex); // the thread stays there until it has reported its end under the same lock
    if (jcr->SD_msg_chan_started && !pthread_equal(jcr->SD_msg_chan, pthread_self())) {
        DMSG(800, "Send kill to SD msg chan jid=%d\n", jcr->JobId.get());
        pthread_kill(jcr->SD_msg_chan, signal);
    }
}

namespace {

enum Side : int { FILE_SIDE = 1, STORAGE_SIDE = 2, BOTH_SIDES = 3 };

// Makes calls return that wait for these daemons, now and later. The next call would clear a connection's time-out, but
// nobody uses one that is terminated.
void interrupt(DirJcr* jcr, int sides) {
    jcr->lock();
    for (auto [side, socket] : {std::pair(FILE_SIDE, jcr->file_bsock), std::pair(STORAGE_SIDE, jcr->store_bsock)}) {
        if (!(sides & side) || !socket) continue;
        socket->set_terminated();
        socket->set_timed_out();
    }
    jcr->unlock();
    if (sides & STORAGE_SIDE) sd_msg_thread_send_signal(jcr, SIGUSR2);
    jcr->my_thread_send_signal(SIGUSR2);
}

// --- Talking to daemons ---------------------------------------------------------------------------------------------

constexpr int DAEMON_PATIENCE = 20; // seconds
constexpr int JOB_PATIENCE = 5;     // the same when the cancelled job itself has to wait

// Whether a thread has waited for this daemon since before the job was cancelled, as far as one can tell.
bool still_blocked(const BSOCK* socket) {
    utime_t since = socket ? socket->timer_start.get() : 0;
    return since != 0 && watchdog_steady_time - since >= DAEMON_PATIENCE;
}

// Bounds a conversation with a daemon. A cancelled job isn't kept waiting while the daemon doesn't answer: its threads
// are woken, and it ends without the daemon's help. A failed one gets that help as long as the conversation may last.
class ConversationLimit {
public:
    ConversationLimit(DirJcr* control, DirJcr* job, int sides, int seconds)
        : control_(control), job_(job), sides_(sides), seconds_(seconds),
          seconds_for_job_(job->is_JobStatus(JS_CANCELED) ? 1 : seconds) {
        control_->set_killable(true);
        timer_ = new_watchdog();
        timer_->one_shot = false;
        timer_->interval = 1;
        timer_->data = this;
        timer_->callback = [](watchdog_t* timer) { static_cast<ConversationLimit*>(timer->data)->count_second(); };
        register_watchdog(timer_);
    }
    ~ConversationLimit() {
        unregister_watchdog(timer_);
        bfree(timer_);
        control_->set_killable(false);
    }
    ConversationLimit(const ConversationLimit&) = delete;
    ConversationLimit& operator=(const ConversationLimit&) = delete;

private:
    void count_second() {
        passed_++;
        if (passed_ == seconds_for_job_ && sides_ != 0) interrupt(job_, sides_);
        if (passed_ < seconds_) return;
        control_->setJobStatus(JS_CANCELED); // ends its tries to connect
        interrupt(control_, BOTH_SIDES);     // again each second: a signal may come just before what it should end
    }
    DirJcr* control_;
    DirJcr* job_;
    int sides_; // of the job, to be interrupted
    int seconds_;
    int seconds_for_job_;
    int passed_ = 0;
    watchdog_t* timer_;
};

// A record for one conversation about this job.
DirJcr* new_cancel_jcr(const DirJcr* jcr) {
    DirJcr* control = new_dir_jcr(jcr);
    set_jcr_defaults(control, jcr->job);
    control->setJobType(JT_SYSTEM);
    bstrncpy(control->Job, "*JobCancel*");
    control->sd_auth_key = bstrdup(PLACEHOLDER_KEY);
    return control;
}

void tell_to_cancel(UAContext* ua, BSOCK* daemon, const DirJcr* jcr) {
    daemon->fsend("cancel Job=%s\n", jcr->Job);
    while (daemon->recv() >= 0) {
        if (ua) ua->send_msg("%s", daemon->msg);
    }
    daemon->signal(BNET_TERMINATE);
}

bool cancel_file_daemon_job(UAContext* ua, DirJcr* jcr, CLIENT* client, int sides) {
    if (!client) {
        DMSG(100, "No client to cancel\n");
        return false;
    }
    DirJcr* control = new_cancel_jcr(jcr);
    control->client = client;
    bool connected;
    {
        ConversationLimit limit(control, jcr, sides, DAEMON_PATIENCE);
        connected = connect_to_file_daemon(control, 10, FDConnectTimeout, 1);
        if (connected) {
            tell_to_cancel(ua, control->file_bsock, jcr);
        } else if (ua) {
            ua->error_msg("Failed to connect to File daemon.\n");
        }
    }
    free_jcr(control);
    return connected;
}

// The storage whose daemon serves this half of the job.
STORE* storage_in_use(const DirJcr* jcr) {
    return jcr->rstorage && !jcr->is_wjcr ? jcr->rstore : jcr->wstore;
}

bool cancel_sd_job(UAContext* ua, DirJcr* jcr, STORE* store, int sides, int seconds = DAEMON_PATIENCE) {
    if (!store) {
        if (ua) ua->error_msg("Failed to select Storage daemon.\n");
        return false;
    }
    DirJcr* control = new_cancel_jcr(jcr);
    USTORE choice;
    choice.store = store;
    free_rstorage(control);
    set_wstorage(control, &choice);
    bool connected;
    {
        ConversationLimit limit(control, jcr, sides, seconds);
        connected = connect_to_storage_daemon(control, 10, SDConnectTimeout, 1);
        if (connected) {
            tell_to_cancel(ua, control->store_bsock, jcr);
        } else if (ua) {
            ua->error_msg("Failed to connect to Storage daemon.\n");
        }
    }
    free_jcr(control);
    return connected;
}

// A cancelled storage daemon reports how far the job's volume is written, which the next job there relies on. Whoever waits
// for the end of the thread that listens bounds the time that it takes.
bool is_listened_to(DirJcr* jcr) {
    if (!jcr->term_wait_inited) return false;
    MutexGuard guard(jcr->term_mutex);
    return jcr->SD_msg_chan_started;
}

bool is_connected(DirJcr* jcr, BSOCK* JCR::*socket) {
    jcr->lock();
    bool connected = jcr->*socket != nullptr;
    jcr->unlock();
    return connected;
}

// --- Jobs that this director doesn't serve any more -----------------------------------------------------------------

// The client that the command names, or the one in the job's row. Null: none, or none that the console may use.
CLIENT* find_inactive_client(UAContext* ua, const DirJcr* jcr) {
    char name[MAX_NAME_LENGTH] = "";
    int argument = find_arg_with_value(ua, "client");
    if (argument >= 0) {
        bstrncpy(name, ua->argv[argument]);
    } else {
        JOB_DBR job;
        CLIENT_DBR client;
        bstrncpy(job.Job, jcr->Job);
        if (!open_client_db(ua) || !db_get_job_record(ua->jcr, ua->db, &job)) return nullptr;
        client.ClientId = job.ClientId;
        if (!db_get_client_record(ua->jcr, ua->db, &client)) return nullptr;
        bstrncpy(name, client.Name);
    }
    if (!acl_access_ok(ua, CLIENT_ACL, name)) return nullptr;
    auto* client = reinterpret_cast<CLIENT*>(find_resource(jcr->config, R_CLIENT, name));
    if (!client) Jmsg(ua->jcr, M_FATAL, 0, "Client resource \"%s\" does not exist.\n", name);
    return client;
}

bool cancel_inactive_job(UAContext* ua, DirJcr* jcr) {
    CLIENT* client = jcr->client && acl_access_ok(ua, CLIENT_ACL, jcr->client->hdr.name)
                         ? jcr->client
                         : find_inactive_client(ua, jcr);
    if (!client) return true;
    cancel_file_daemon_job(ua, jcr, client, 0);
    if (STORE* store = get_storage_resource(ua, false)) cancel_sd_job(ua, jcr, store, 0);
    return true;
}

bool is_queued_status(int32_t letter) {
    switch (letter) {
    case JS_CREATED:
    case JS_WAIT_CLIENT_RES:
    case JS_WAIT_MAX_JOBS:
    case JS_WAIT_JOB_RES:
    case JS_WAIT_PRIORITY:
    case 'q':
    case JS_WAIT_STORE_RES:
    case JS_WAIT_START_TIME: return true;
    default: return false;
    }
}

} // namespace

void end_stopped_job(DirJcr* jcr) {
    jcr->lock();
    int sides = (still_blocked(jcr->file_bsock) ? FILE_SIDE : 0) | (still_blocked(jcr->store_bsock) ? STORAGE_SIDE : 0);
    jcr->unlock();
    if (sides != 0) interrupt(jcr, sides);
}

// --- Cancel ---------------------------------------------------------------------------------------------------------

bool cancel_job(UAContext* ua, DirJcr* jcr, bool cancel) {
    if (ua && cancel && find_arg(ua, "inactive") > 0) return cancel_inactive_job(ua, jcr);
    int32_t status = jcr->getJobStatus();
    jcr->setJobStatus(JS_CANCELED);
    jcr->lock();
    DirJcr* wjcr = jcr->wjcr;
    jcr->unlock();
    if (wjcr) wjcr->setJobStatus(JS_CANCELED);
    TwoDevicesTurn::wake_cancelled();
    bool waited = jobq_remove(&job_queue, jcr) == 0;
    if (ua && (waited || is_queued_status(status))) {
        char JobId[20];
        bsnprintf(JobId, sizeof(JobId), "%u", jcr->JobId.get());
        ua->info_msg("JobId %s, Job %s marked to be %s.\n", JobId, jcr->Job, "canceled");
    }
    if (waited) return true;
    // It runs, or has begun to since its status was read.
    if (is_connected(jcr, &JCR::file_bsock)) cancel_file_daemon_job(ua, jcr, jcr->client, cancel ? BOTH_SIDES : 0);
    if (cancel) {
        if (is_connected(jcr, &JCR::store_bsock)) jcr->sd_cancel_sent = true; // by this thread, not by the job's
        interrupt(jcr, FILE_SIDE);                                            // also when it only tries to connect
    }
    for (DirJcr* half : {jcr, wjcr}) {
        if (half && is_connected(half, &JCR::store_bsock)) {
            const bool told = cancel_sd_job(ua, half, storage_in_use(half), cancel ? STORAGE_SIDE : 0);
            if (cancel) {
                if (!told || !is_listened_to(half)) interrupt(half, STORAGE_SIDE);
                jcr->my_thread_send_signal(SIGUSR2);
            }
        }
    }
    return true;
}

void cancel_job_later(DirJcr* jcr) {
    constexpr int MOST_THREADS = 20;
    static workq_t queue;
    static pthread_once_t once = PTHREAD_ONCE_INIT;
    pthread_once(&once, [] {
        workq_init(&queue, MOST_THREADS, [](void* record) -> void* {
            auto* job = static_cast<DirJcr*>(record);
            cancel_job(nullptr, job);
            free_jcr(job);
            return nullptr;
        });
    });
    jcr->inc_use_count();
    workq_add(&queue, jcr, nullptr, 0);
}

void cancel_storage_daemon_job(DirJcr* jcr) {
    if (jcr->sd_cancel_sent || !is_connected(jcr, &JCR::store_bsock)) return;
    jcr->sd_cancel_sent = true;
    const bool is_cancelled = jcr->is_JobStatus(JS_CANCELED); // the job's thread may be here before the operator's
    const bool told =
        cancel_sd_job(nullptr, jcr, storage_in_use(jcr), STORAGE_SIDE, is_cancelled ? JOB_PATIENCE : DAEMON_PATIENCE);
    if (!told || !is_cancelled || !is_listened_to(jcr)) interrupt(jcr, STORAGE_SIDE);
}

// --- Duplicates -----------------------------------------------------------------------------------------------------

namespace {

enum class Loser { this_job, other_job };

Loser judge_duplicates(const DirJcr* jcr, const DirJcr* other) {
    const JOB* job = jcr->job;
    if (job->cancellowerlevelduplicates && jcr->is_JobType(JT_BACKUP) && other->is_JobType(JT_BACKUP)) {
        // The lower level gives way; equal and other levels follow the rules below.
        auto rank = [](const DirJcr* record) {
            switch (record->getJobLevel()) {
            case L_FULL: return 3;
            case L_DIFFERENTIAL: return 2;
            case L_INCREMENTAL: return 1;
            default: return 0;
            }
        };
        int mine = rank(jcr), others = rank(other);
        if (mine != 0 && others != 0 && mine != others) return mine < others ? Loser::this_job : Loser::other_job;
    }
    bool cancels_other =
        (job->cancelqueuedduplicates && is_queued_status(other->getJobStatus())) || job->cancelrunningduplicates;
    return cancels_other ? Loser::other_job : Loser::this_job;
}

bool is_duplicate(const DirJcr* jcr, const DirJcr* other) {
    return other != jcr && other->JobId != 0 && !other->IgnoreDuplicateCheck &&
           strcmp(other->job->hdr.name, jcr->job->hdr.name) == 0;
}

} // namespace

bool allow_duplicate_job(DirJcr* jcr) {
    static pthread_mutex_t one_judge = PTHREAD_MUTEX_INITIALIZER; // two that start at once would both give way
    MutexGuard guard(one_judge);
    if (jcr->job->allowduplicatejobs || jcr->IgnoreDuplicateCheck || jcr->is_job_canceled()) return true;
    JCR* other;
    foreach_jcr(other) {
        if (!is_duplicate(jcr, dir(other))) continue;
        const Loser loser = judge_duplicates(jcr, dir(other));
        (loser == Loser::other_job ? dir(other) : jcr)->setJobStatus(JS_CANCELED);
        jcr->IgnoreDuplicateCheck = loser == Loser::this_job; // it won't run, so nobody has to give way to it
        guard.unlock();
        if (loser == Loser::other_job) {
            Jmsg(jcr, M_INFO, 0, "Cancelling duplicate JobId=%d.\n", other->JobId.get());
            cancel_job_later(dir(other)); // jobs are set up on threads that others need, such as the scheduler's
        } else {
            Jmsg(jcr, M_FATAL, 0, "JobId %d already running. Duplicate job not allowed.\n", other->JobId.get());
        }
        break;
    }
    endeach_jcr(other);
    return true;
}
