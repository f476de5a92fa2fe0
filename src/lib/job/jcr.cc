// The job control record and the registry of all live records: creation, use counts and release, look-ups, the status
// rule, and the check for connections that have stalled.
#include "lib/job/jcr.h"

#include <libintl.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <ctime>
#include <vector>

#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/core/timers.h"
#include "lib/core/times.h"
#include "lib/core/workqueue.h"
#include "lib/job/idcache.h"
#include "lib/job/watch.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/text/numbers.h"
#include "lib/text/rename.h"

namespace {

constexpr int debug = 3400;
constexpr int RELEASE_THREADS = 10;

// Recursive because new_jcr takes this lock itself: a thread that already holds it through
// lock_jobs can still create a record.
pthread_mutex_t job_start_mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
pthread_mutex_t jcr_lock = PTHREAD_MUTEX_INITIALIZER;
dlist* jcrs = nullptr; // the job chain, in the order of creation; guarded by jcr_lock
// JobIds of records that have left it and aren't released yet; guarded by jcr_lock. Threads use it to the process's last
// moment, so nothing ever destroys it.
std::vector<uint32_t>& ending = *new std::vector<uint32_t>;

// Null until the thread sets a record; NO_JCR_MARKER once that record has been removed.
// get_jcr_from_tsd turns both into null, so callers never receive the marker as a pointer.
thread_local JCR* thread_jcr = nullptr;

dbg_jcr_hook_t* dbg_jcr_hooks[MAX_DBG_HOOK];
int dbg_jcr_handler_count = 0;

// Says what happened to a use of the record. The chain lock is held: the count belongs to the line.
void trace_use(const char* what, const JCR* jcr) {
    if (jcr->JobId != 0) {
        DMSG(debug, "%s jid=%u use_count=%d Job=%s\n", what, jcr->JobId.get(), jcr->use_count(), jcr->Job);
    }
}

POOLMEM* empty_buffer(int pool) {
    POOLMEM* buffer = get_pool_memory(pool);
    *buffer = 0;
    return buffer;
}

} // namespace

// --- Creation and release -------------------------------------------------------------------------------------------

void lock_jobs() {
    lmgr_p(&job_start_mutex);
}
void unlock_jobs() {
    lmgr_v(&job_start_mutex);
}

// Can be called repeatedly: an existing chain stays. It takes jcr_lock, which isn't recursive, so
// the caller must not hold it.
void create_job_registry() {
    MutexGuard guard(jcr_lock);
    if (!jcrs) jcrs = new dlist(&JCR::link);
}

JCR* new_jcr(int size, JCR_free_HANDLER* daemon_free_jcr) {
    DMSG(debug, "Enter new_jcr\n");
    // The memory is zeroed and no constructor runs, neither for JCR nor for the daemon's derived
    // record. A field for which zero isn't a valid start has to be set up here or by the daemon.
    auto* jcr = static_cast<JCR*>(bcalloc(1, size));
    jcr->my_thread_id = pthread_self();
    jcr->msg_queue = new dlist;
    if (int error = pthread_mutex_init(&jcr->msg_queue_mutex, nullptr)) {
        berrno be;
        Jmsg(nullptr, M_ABORT, 0, "Could not init msg_queue mutex. ERR=%s\n", be.bstrerror(error));
    }
    jcr->job_end_push.init(1, false);
    jcr->sched_time = jcr->initial_sched_time = time(nullptr);
    jcr->daemon_free_jcr = daemon_free_jcr;
    jcr->init_mutex();
    // The creator's use is counted before the record enters the chain. Otherwise a walk could take
    // a use, give it back, and bring the count to zero while the creator still works with the
    // record.
    jcr->inc_use_count();
    jcr->VolumeName = empty_buffer(PM_FNAME);
    jcr->comment = empty_buffer(PM_FNAME);
    jcr->errmsg = empty_buffer(PM_MESSAGE);
    bstrncpy(jcr->Job, "*System*");
    jcr->setJobType(JT_SYSTEM);
    jcr->setJobLevel(L_NONE);
    jcr->setJobStatus(JS_CREATED);

    // SIGUSR2 would end the process by default, and an ignored signal would interrupt nothing, so
    // a handler that does nothing is installed. Without SA_RESTART among the flags, a blocked read
    // returns with EINTR. The setting belongs to the whole process, and repeating it for each
    // record changes nothing.
    struct sigaction action = {};
    action.sa_handler = timeout_handler;
    sigfillset(&action.sa_mask);
    sigaction(SIGUSR2, &action, nullptr);

    lock_jobs();
    // Comes before jcr_lock is taken, because it takes and releases that lock itself.
    create_job_registry();
    lmgr_p(&jcr_lock);
    // From here on other threads can find the record, so everything that they may look at has been
    // set up above.
    jcrs->append(jcr);
    lmgr_v(&jcr_lock);
    unlock_jobs();
    return jcr;
}

// The pointer is a reference to the record's field, which is cleared under the lock, so that
// jcr_timeout_check sees either a usable connection or null. Closing happens after unlocking, so a
// slow close doesn't hold up those who wait for the lock. A second call finds null and does
// nothing.
void JCR::free_bsock(BSOCK*& socket) {
    lock();
    BSOCK* old = socket;
    socket = nullptr;
    unlock();
    if (old) {
        old->close();
        old->destroy();
    }
}

namespace {

// Frees what all daemons share, and last the record itself. Nobody else can reach it through the
// chain by now. set_killable and free_bsock still lock the record's mutex, so both must come
// before destroy_mutex.
void free_common_jcr(JCR* jcr) {
    remove_jcr_from_tsd(jcr);
    jcr->set_killable(false);
    jcr->free_bsock(jcr->dir_bsock);
    jcr->destroy_mutex();
    delete jcr->msg_queue;
    jcr->msg_queue = nullptr;
    pthread_mutex_destroy(&jcr->msg_queue_mutex);
    jcr->job_end_push.destroy();
    free_and_null_pool_memory(jcr->client_name);
    free_and_null_pool_memory(jcr->attr);
    free_and_null_pool_memory(jcr->VolumeName);
    free_and_null_pool_memory(jcr->errmsg);
    free_and_null_pool_memory(jcr->cached_path);
    free_and_null_pool_memory(jcr->comment);
    jcr->cached_pnl = 0;
    bfree_and_null(jcr->sd_auth_key);
    bfree_and_null(jcr->where);
    bfree_and_null(jcr->RegexWhere);
    if (jcr->where_bregexp) {
        free_bregexps(jcr->where_bregexp);
        delete jcr->where_bregexp;
        jcr->where_bregexp = nullptr;
    }
    if (jcr->id_list) {
        free_guid_list(jcr->id_list);
        jcr->id_list = nullptr;
    }
    bfree(jcr);
}

// Nothing of the job is left to be done.
void end_job(uint32_t JobId) {
    {
        MutexGuard guard(jcr_lock);
        ending.erase(std::find(ending.begin(), ending.end(), JobId));
    }
    wake_job_watches();
}

// Ends a record that has left the chain.
void release_jcr(JCR* jcr) {
    // Copied now because the record is already freed when end_job needs the id.
    const uint32_t JobId = jcr->JobId;
    // Messages are delivered first, while the connections and the daemon's fields still exist.
    dequeue_messages(jcr);
    close_msg(jcr);
    // Each registration appended the function and then its argument, so they come off in reverse.
    // After (f, a) and (g, b) the list is f, a, g, b: the first round pops b and g, the second a
    // and f. The size is read anew each time, so a callback may register another one.
    while (jcr->job_end_push.size() > 0) {
        void* context = jcr->job_end_push.pop();
        auto callback = reinterpret_cast<void (*)(JCR*, void*)>(jcr->job_end_push.pop());
        callback(jcr, context);
    }
    DMSG(debug, "End job=%d\n", jcr->JobId.get());
    // The summary is made from the record's fields, so it has to precede the two steps that free
    // them.
    remember_last_job(jcr);
    if (jcr->daemon_free_jcr) jcr->daemon_free_jcr(jcr);
    free_common_jcr(jcr);
    // Comes after the memory is freed: until then has_job still reports the job, and whoever waits
    // for its end doesn't go on too early.
    if (JobId != 0) end_job(JobId);
    DMSG(debug, "Exit free_jcr\n");
}

void* release_engine(void* jcr) {
    release_jcr(static_cast<JCR*>(jcr));
    return nullptr;
}

// Threads that end records for those who can't: the release delivers mail, closes connections and takes locks.
workq_t release_queue;
pthread_once_t release_queue_once = PTHREAD_ONCE_INIT;

void release_elsewhere(JCR* jcr) {
    // The queue is set up at the first hand-over. Threads that arrive together wait in
    // pthread_once until it is ready, so none adds to a half-made queue.
    pthread_once(&release_queue_once, [] { workq_init(&release_queue, RELEASE_THREADS, release_engine); });
    int error = workq_add(&release_queue, jcr, nullptr, 0);
    // Just these two results lead to a release here. Ending a record that a worker also has in its
    // queue would free it twice.
    if (error == EINVAL || error == ENOMEM) { // not queued: the daemon is ending
        release_jcr(jcr);
    }
}

enum class Releaser { owner, walk };

// The caller holds jcr_lock across both steps. The id enters `ending` in the same locked stretch
// in which the record leaves the chain, so has_job finds no gap between them. Records with JobId 0
// leave no entry.
void remove_jcr(JCR* jcr) {
    DMSG(debug, "Enter remove_jcr\n");
    if (jcr->JobId != 0) ending.push_back(jcr->JobId);
    jcrs->remove(jcr);
    DMSG(debug, "Leave remove_jcr\n");
}

// The common way to give back a use. The count drops and the record leaves the chain under one
// hold of jcr_lock; in between, a look-up could otherwise hand out a record that is about to be
// freed. From 2 to 1 nothing more happens; from 1 to 0 the record is removed and released. A count
// below zero is reported after unlocking.
void drop_use(const char* file, int line, JCR* jcr, Releaser releaser) {
    DMSG(debug, "Enter free_jcr jid=%u from %s:%d\n", jcr->JobId.get(), file, line);
    lmgr_p(&jcr_lock);
    int uses = jcr->_use_count.fetch_sub(1) - 1;
    trace_use("Dec free_jcr", jcr);
    if (uses != 0) {
        lmgr_v(&jcr_lock);
        if (uses < 0) Jmsg(nullptr, M_ERROR, 0, "JCR use_count=%d JobId=%d\n", uses, jcr->JobId.get());
        return;
    }
    trace_use("remove jcr", jcr);
    remove_jcr(jcr);
    lmgr_v(&jcr_lock);
    // Both ways of release run without jcr_lock, because end_job takes it again.
    if (releaser == Releaser::walk || is_watchdog()) {
        release_elsewhere(jcr);
    } else {
        release_jcr(jcr);
    }
}

} // namespace

// A null record aborts here, whereas jcr_walk_end accepts one.
void b_free_jcr(const char* file, int line, JCR* jcr) {
    if (!jcr) Jmsg(nullptr, M_ABORT, 0, "NULL jcr.\n");
    drop_use(file, line, jcr, Releaser::owner);
}

void finish_releases() {
    workq_destroy(&release_queue);
}

void discard_job_registry() {
    // Must come before the guard: a release thread needs jcr_lock in end_job, so waiting for it
    // with the lock held would never end.
    finish_releases();
    MutexGuard guard(jcr_lock);
    if (jcrs && jcrs->empty()) { // else threads still work with their records
        delete jcrs;
        jcrs = nullptr;
    }
}

// The order of the two appends is what release_jcr relies on when it pops them. No lock is taken
// here.
void job_end_push(JCR* jcr, void (*callback)(JCR* jcr, void* context), void* context) {
    jcr->job_end_push.append(reinterpret_cast<void*>(callback));
    jcr->job_end_push.append(context);
}

// --- The chain ------------------------------------------------------------------------------------------------------

int32_t job_count() {
    MutexGuard guard(jcr_lock);
    int32_t count = 0;
    for (auto* jcr : items_of<JCR>(jcrs)) {
        count += jcr->JobId != 0;
    }
    return count;
}

// JobId 0 asks for any job at all. A job counts until its release is complete, so the records in
// the chain and the ids in `ending` are checked under one lock. With job 7 in release and nothing
// else running, has_job(7) and has_job(0) are true and has_job(8) is false.
bool has_job(uint32_t JobId) {
    MutexGuard guard(jcr_lock);
    for (auto* jcr : items_of<JCR>(jcrs)) {
        if (jcr->JobId != 0 && (JobId == 0 || jcr->JobId == JobId)) return true;
    }
    return JobId == 0 ? !ending.empty() : std::find(ending.begin(), ending.end(), JobId) != ending.end();
}

JCR* jcr_walk_start() {
    return jcr_walk_next(nullptr);
}

// The walker's use keeps `previous` in the chain, so its link still leads to the next record
// although the lock was free between steps. The next record gets its use before the lock goes, so
// it can't end on the way to the caller. New records are appended at the end, and a walk in
// progress reaches them too.
JCR* jcr_walk_next(JCR* previous) {
    lmgr_p(&jcr_lock);
    auto* jcr = jcrs ? static_cast<JCR*>(jcrs->next(previous)) : nullptr;
    if (jcr) {
        jcr->inc_use_count();
        trace_use(previous ? "Inc walk_next" : "Inc walk_start", jcr);
    }
    lmgr_v(&jcr_lock);
    // Follows the unlock because drop_use takes jcr_lock itself. At the first step `previous` is
    // null and nothing is given back.
    jcr_walk_end(previous);
    return jcr;
}

void jcr_walk_end(JCR* jcr) {
    if (jcr) drop_use(__FILE__, __LINE__, jcr, Releaser::walk);
}

namespace {

// The first record that fits, with a use for the caller.
template<class Fits>
JCR* find_jcr(Fits fits) {
    MutexGuard guard(jcr_lock);
    for (auto* jcr : items_of<JCR>(jcrs)) {
        if (fits(jcr)) {
            jcr->inc_use_count();
            trace_use("Inc get_jcr", jcr);
            return jcr;
        }
    }
    return nullptr;
}

} // namespace

// JobId 0 has no special meaning here, unlike in has_job: it matches the oldest record of a
// daemon's own work.
JCR* get_jcr_by_id(uint32_t JobId) {
    return find_jcr([&](JCR* jcr) { return jcr->JobId == JobId; });
}

JCR* get_jcr_by_session(uint32_t session_id, uint32_t session_time) {
    return find_jcr([&](JCR* jcr) { return jcr->VolSessionId == session_id && jcr->VolSessionTime == session_time; });
}

JCR* get_jcr_by_partial_name(const char* name) {
    // The length is measured once, before the search. If several names share the beginning, the
    // oldest record wins.
    return name ? find_jcr([&, length = strlen(name)](JCR* jcr) { return strncmp(name, jcr->Job, length) == 0; })
                : nullptr;
}

JCR* get_jcr_by_full_name(const char* name) {
    return name ? find_jcr([&](JCR* jcr) { return strcmp(name, jcr->Job) == 0; }) : nullptr;
}

// Gives a number and no use, so there is nothing to give back. Zero means that no record is bound
// to the thread, or that the record is a daemon's own work. If a thread has created several, the
// oldest answers.
uint32_t get_jobid_from_tid(pthread_t thread) {
    MutexGuard guard(jcr_lock);
    for (auto* jcr : items_of<JCR>(jcrs)) {
        if (pthread_equal(jcr->my_thread_id, thread)) return jcr->JobId;
    }
    return 0;
}

// --- The calling thread's record ------------------------------------------------------------------------------------

void set_jcr_in_tsd(JCR* jcr) {
    thread_jcr = jcr;
}
JCR* get_jcr_from_tsd() {
    return thread_jcr == NO_JCR_MARKER ? nullptr : thread_jcr;
}

void remove_jcr_from_tsd(JCR* jcr) {
    // A thread can clear just its own variable, and does so if it still points at this record.
    // Another record that it has set since then stays.
    if (thread_jcr == jcr) thread_jcr = NO_JCR_MARKER;
}

uint32_t get_jobid_from_tsd() {
    JCR* jcr = get_jcr_from_tsd();
    return jcr ? jcr->JobId.get() : 0;
}

// --- Record operations ----------------------------------------------------------------------------------------------

void JCR::lock() {
    lmgr_p(&mutex);
}
void JCR::unlock() {
    lmgr_v(&mutex);
}
void JCR::init_mutex() {
    pthread_mutex_init(&mutex, nullptr);
}
void JCR::destroy_mutex() {
    pthread_mutex_destroy(&mutex);
}

void JCR::set_job_name(const char* name) {
    // Look-ups compare `Job` under the chain lock, others read it under the record's lock. Holding
    // both keeps either kind of reader from seeing a half-written name. The order, chain before
    // record, is the one that all must follow to avoid a deadlock.
    MutexGuard chain(jcr_lock);
    MutexGuard record(mutex);
    bstrncpy(Job, name);
}

bool JCR::JobReads() const {
    switch (m_JobType) {
    case JT_RESTORE:
    case JT_VERIFY:
    case JT_COPY:
    case JT_MIGRATE: return true;
    // A backup reads volumes at the virtual full level, where it is put together from earlier
    // backups instead of a client's files.
    case JT_BACKUP: return m_JobLevel == L_VIRTUAL_FULL;
    default: return false;
    }
}

namespace {

// The numbers matter by their order, except that is_job_canceled tests for 9: a letter given that
// rank also counts as canceled.
int status_priority(int32_t letter) {
    switch (letter) {
    case JS_CANCELED:
    case JS_ERROR_TERMINATED:
    case JS_FATAL_ERROR: return 9;
    case JS_ERROR: return 8;
    case JS_DIFFERENCES: return 7;
    default: return 0;
    }
}

bool is_waiting(int32_t letter) {
    switch (letter) {
    case JS_WAIT_FD:
    case JS_WAIT_SD:
    case JS_WAIT_MEDIA:
    case JS_WAIT_MOUNT:
    case JS_WAIT_STORE_RES:
    case JS_WAIT_JOB_RES:
    case JS_WAIT_CLIENT_RES:
    case JS_WAIT_MAX_JOBS:
    case JS_WAIT_PRIORITY: return true;
    default: return false;
    }
}

// What a job's time limits are measured by: setting the time of day must not make hours of seconds.
utime_t steady_seconds() {
    return steady_milliseconds() / 1000;
}

// Works on changes between waiting and not waiting. A wait that begins at second 100 and ends at
// 130 adds 30 to the sum. Going from one waiting letter to another does neither, so the wait keeps
// its first start time.
void update_wait_time(JCR* jcr, int32_t old_letter, int32_t new_letter) {
    bool was_waiting = is_waiting(old_letter);
    bool waits = is_waiting(new_letter);
    if (was_waiting && !waits) {
        jcr->wait_time_sum += steady_seconds() - jcr->wait_time;
        jcr->wait_time = 0;
    } else if (!was_waiting && waits) {
        jcr->wait_time = steady_seconds();
    }
}

} // namespace

bool JCR::is_job_canceled() const {
    return status_priority(JobStatus) == 9;
}

void JCR::setJobStatus(int32_t letter) {
    DMSG(800, "set_jcr_job_status(%s, %c)\n", Job, letter);
    int priority = status_priority(letter);
    int32_t old = JobStatus.load();
    DMSG(800, "OnEntry JobStatus=%c newJobstatus=%c\n", old, letter);
    // Another thread may change the status meanwhile; then the rule is applied to what that one has set.
    for (;;) {
        int old_priority = status_priority(old);
        // With equal ranks above zero the older status stays: 'f' doesn't replace 'A', as both are
        // 9. 'f' replaces 'e' (9 over 8), but 'e' doesn't replace 'f'. Ordinary letters, all 0,
        // replace each other freely.
        bool replaces = priority > old_priority || (priority == 0 && old_priority == 0);
        if (!replaces) break;
        // On failure the call stores the current status in `old`, from which the next round
        // computes its rank. The weak form may also fail without any change, which costs just
        // another round. On success `old` keeps the letter that was replaced.
        if (JobStatus.compare_exchange_weak(old, letter)) {
            DMSG(800, "Set new stat. old: %c,%d new: %c,%d\n", old, old_priority, letter, priority);
            break;
        }
    }
    update_wait_time(this, old, letter);
    if (old != letter) wake_job_watches();
    DMSG(800, "leave setJobStatus old=%c new=%c\n", old, JobStatus.load());
}

void JCR::setJobStarted() {
    // Repeated calls keep the first start, so the maximum run time isn't extended by them. The
    // time is written before the flag.
    if (!job_started) job_started_time = steady_seconds();
    job_started = true;
}

bool JCR::sendJobStatus() {
    return dir_bsock ? dir_bsock->fsend("Status Job=%s JobStatus=%d\n", Job, JobStatus.load()) : true;
}

bool JCR::sendJobStatus(int32_t letter) {
    if (is_JobStatus(letter)) return true;
    setJobStatus(letter);
    // Sends what the record holds now, which is the older status if the rank rule has refused
    // `letter`.
    return sendJobStatus();
}

// my_thread_send_signal tests the flag and sends under the same lock. Once this has returned with
// false, no further signal of that kind reaches the thread, which may then end or do other work.
void JCR::set_killable(bool killable) {
    lock();
    my_thread_killable = killable;
    unlock();
}

void JCR::my_thread_send_signal(int signal) {
    lock();
    if (!is_killable()) {
        DMSG(10, "Warning, can't send kill to jid=%d\n", JobId.get());
    } else if (!pthread_equal(my_thread_id, pthread_self())) {
        DMSG(800, "Send kill to jid=%d\n", JobId.get());
        pthread_kill(my_thread_id, signal);
    }
    unlock();
}

const char* JCR::get_OperationName() const {
    switch (m_JobType) {
    case JT_BACKUP: return gettext("Backup");
    case JT_RESTORE: return gettext("Restoring");
    case JT_VERIFY: return gettext("Verifying");
    case JT_COPY: return gettext("Copying");
    case JT_MIGRATE: return gettext("Migration");
    case JT_ARCHIVE: return gettext("Archiving");
    case JT_SCAN: return gettext("Scanning");
    default: return gettext("Unknown operation");
    }
}

// Plain English words for use inside a sentence, not translated, unlike those of
// get_OperationName. "backup" serves for both tenses.
const char* JCR::get_ActionName(bool past) const {
    switch (m_JobType) {
    case JT_BACKUP: return "backup";
    case JT_RESTORE: return past ? "restored" : "restore";
    case JT_VERIFY: return past ? "verified" : "verify";
    case JT_COPY: return past ? "copied" : "copy";
    case JT_MIGRATE: return past ? "migrated" : "migrate";
    case JT_ARCHIVE: return past ? "archived" : "archive";
    case JT_SCAN: return past ? "scanned" : "scan";
    default: return "unknown action";
    }
}

// For "12,34" the first call gives 12 and moves to "34", the second gives 34 and moves to the end,
// the third returns 0. An empty item, as at the start of ",5", also returns 0. The two outputs are
// written on success alone, so a caller can still show the text that failed.
int get_next_jobid_from_list(const char** position, uint32_t* JobId) {
    constexpr int MAX_DIGITS = 30;
    char item[MAX_DIGITS + 1];
    int length = 0;
    const char* p = *position;
    while (length < MAX_DIGITS && *p && *p != ',') {
        item[length++] = *p++;
    }
    item[length] = 0;
    if (length == 0) return 0;
    int64 number = str_to_int64(item);
    // 4294967296 would become 0 in 32 bits; the comparison with the uncut number notices that and
    // the item is refused.
    if (!is_a_number(item) || number != static_cast<uint32_t>(number)) { // cut to 32 bits it would be another job
        return -1;
    }
    *position = *p == ',' ? p + 1 : p;
    *JobId = static_cast<uint32_t>(number);
    return 1;
}

// --- Stalled connections --------------------------------------------------------------------------------------------

void timeout_handler(int) {}

namespace {

// Marks the connection as timed out when its read or write has lasted too long; the seconds that it lasted, else 0.
utime_t flag_if_stalled(BSOCK* socket) {
    // A start time of 0 means that no read or write is being timed. The caller holds the record's
    // lock, so the connection can't be destroyed meanwhile.
    if (!socket || socket->timer_start == 0) return 0;
    utime_t elapsed = watchdog_steady_time - socket->timer_start;
    // The limit itself is still allowed: with a timeout of 600, 600 seconds pass and 601 count as
    // stalled.
    if (elapsed <= socket->timeout) return 0;
    // Stopping the timer makes one stall produce one report, not another at each later check.
    socket->timer_start = 0;
    socket->set_timed_out();
    return elapsed;
}

void jcr_timeout_check(watchdog_t*) {
    DMSG(debug, "Start JCR timeout checks\n");
    JCR* jcr;
    foreach_jcr(jcr) {
        // `continue` still runs jcr_walk_next, which gives back the use. Leaving the loop early
        // would need endeach_jcr.
        if (jcr->JobId == 0) continue;
        DMSG(debug, "jcr_timeout_check JobId=%u jcr=%p\n", jcr->JobId.get(), jcr);
        // The job thread clears a pointer under the same lock before it destroys the connection.
        jcr->lock();
        utime_t storage = flag_if_stalled(jcr->store_bsock);
        utime_t file = flag_if_stalled(jcr->file_bsock);
        utime_t director = flag_if_stalled(jcr->dir_bsock);
        jcr->unlock();
        if (storage) {
            Qmsg(jcr, M_ERROR, 0, "Watchdog sending kill after %d secs to thread stalled reading Storage daemon.\n",
                 static_cast<int>(storage));
        }
        if (file) {
            Qmsg(jcr, M_ERROR, 0, "Watchdog sending kill after %d secs to thread stalled reading File daemon.\n",
                 static_cast<int>(file));
        }
        if (director) {
            Qmsg(jcr, M_ERROR, 0, "Watchdog sending kill after %d secs to thread stalled reading Director.\n",
                 static_cast<int>(director));
        }
        // One signal serves for all three connections. They were marked as timed out before it, so
        // the interrupted thread finds the mark when its call returns.
        if (storage || file || director) jcr->my_thread_send_signal(SIGUSR2);
    }
    DMSG(debug, "Finished JCR timeout checks\n");
}

} // namespace

bool init_jcr_subsystem(utime_t interval) {
    watchdog_t* wd = new_watchdog();
    // The check has to repeat for as long as the daemon runs, not fire once.
    wd->one_shot = false;
    wd->interval = interval;
    wd->callback = jcr_timeout_check;
    register_watchdog(wd);
    return true;
}

// --- Dump of a crash ------------------------------------------------------------------------------------------------

void dbg_jcr_add_hook(dbg_jcr_hook_t* hook) {
    // Tested before the write, so the valid places are 0 to 9. The table has no lock of its own.
    ASSERT(dbg_jcr_handler_count < MAX_DBG_HOOK);
    dbg_jcr_hooks[dbg_jcr_handler_count++] = hook;
}

void dbg_print_jcr(FILE* stream) {
    if (!jcrs) return;
    fprintf(stream, "Attempt to dump current JCRs. njcrs=%d\n", jcrs->size());
    for (auto* jcr : items_of<JCR>(jcrs)) {
        auto thread = reinterpret_cast<void*>(jcr->my_thread_id);
        // Copied into plain integers because a Shared or atomic object can't be passed to a printf
        // format.
        int JobId = jcr->JobId;
        int status = jcr->JobStatus;
        fprintf(stream, "threadid=%p JobId=%d JobStatus=%c jcr=%p name=%s\n", thread, JobId, status, jcr, jcr->Job);
        fprintf(stream, "threadid=%p killable=%d JobId=%d JobStatus=%c jcr=%p name=%s\n", thread, jcr->is_killable(),
                JobId, status, jcr, jcr->Job);
        fprintf(stream, "\tuse_count=%i\n", jcr->use_count());
        fprintf(stream, "\tJobType=%c JobLevel=%c\n", jcr->getJobType(), jcr->getJobLevel());
        char sched[50], start[50], end[50], wait[50];
        bstrftime(sched, sizeof(sched), jcr->sched_time);
        bstrftime(start, sizeof(start), jcr->start_time);
        bstrftime(end, sizeof(end), jcr->end_time);
        // `wait_time` counts steady seconds, which aren't a date, so the length of the wait is
        // taken from the time of day. With the steady clock at 500 and a wait begun at 440, the
        // printed time is 60 seconds ago. Without a wait, 0 is passed on.
        bstrftime(wait, sizeof(wait),
                  jcr->wait_time != 0 ? time(nullptr) - (steady_seconds() - jcr->wait_time) : utime_t{0});
        fprintf(stream, "\tsched_time=%s start_time=%s\n\tend_time=%s wait_time=%s\n", sched, start, end, wait);
        fprintf(stream, "\tdb=%p db_batch=%p batch_started=%i\n", static_cast<void*>(jcr->db),
                static_cast<void*>(jcr->db_batch), jcr->batch_started);
        for (int i = 0; i < dbg_jcr_handler_count; i++) {
            dbg_jcr_hooks[i](jcr, stream);
        }
    }
}
