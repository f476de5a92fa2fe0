// The queue through which all jobs run: in order of priority, as many at once as the director, the Job, its client and
// its storages allow. When a job has ended, its worker also has it run once more if it is to (rerun.cc).
#include "director/job/life/jobq.h"

#include <cerrno>
#include <ctime>

#include "lib/core/times.h"
#include "lib/messages/report.h"

// Runs jobs on a pool of detached worker threads. jobq_add puts a job on the later or the waiting
// list; clear_waiting_jobs takes its slots in the RunningCounts and moves it to the ready list,
// where a worker picks it up, calls the engine and gives the slots back. Each change of a list is
// followed by start_server, so that ready jobs find a thread. The lists and thread counts belong
// to the queue's lock, the slots to counts_mutex, which may be taken while the queue's lock is
// held but not the other way round.
jobq_t job_queue;

namespace {

constexpr int debug = 2300;
constexpr int IDLE_SECONDS = 4;
constexpr int LONGEST_SLEEP = 30; // of the timekeeper: somebody may have moved a start time
constexpr int ENDING_WORKERS = 8; // beyond the maximum, for jobs that only have to end

// --- Slots ----------------------------------------------------------------------------------------------------------

// Guards all RunningCounts. Taken inside the queue's lock, with nothing inside.
pthread_mutex_t counts_mutex = PTHREAD_MUTEX_INITIALIZER;
pthread_cond_t storage_slot_free = PTHREAD_COND_INITIALIZER; // for restores that change to another storage

// Needs counts_mutex. A limit of 0 admits nobody, unlike maximumconcurrentreadjobs, where 0 means
// no limit.
bool take_slot(RunningCounts* counts, int32_t limit) {
    if (counts->NumConcurrentJobs >= limit) return false;
    counts->NumConcurrentJobs++;
    return true;
}

// Succeeds without counting when the job reads from no storage or has its slot already, so a
// second call does not count it twice.
bool take_read_slot(DirJcr* jcr) {
    const STORE* store = jcr->rstore;
    if (!store || jcr->read_slot_held) return true;
    RunningCounts* counts = store->running;
    // With a read limit of 2 and two readers, a third backup or copy is refused while a restore
    // still gets in if the storage's total allows it. The restore then counts as a reader too.
    bool readers_full = !jcr->is_JobType(JT_RESTORE) && store->maximumconcurrentreadjobs != 0 &&
                        counts->NumConcurrentReadJobs >= store->maximumconcurrentreadjobs;
    if (readers_full || !take_slot(counts, store->maximumconcurrentjobs)) return false;
    counts->NumConcurrentReadJobs++;
    // Remembered so that the slot goes back to the counts it came from, even if jcr->rstore points
    // to another storage by then.
    jcr->read_counts = counts;
    jcr->read_slot_held = true;
    return true;
}

void give_read_slot(DirJcr* jcr) {
    if (jcr->read_slot_held) {
        jcr->read_counts->NumConcurrentJobs--;
        jcr->read_counts->NumConcurrentReadJobs--;
        jcr->read_slot_held = false;
        // Wakes all waiters, since each may want a different storage and a single signal could
        // reach one that this slot doesn't help.
        pthread_cond_broadcast(&storage_slot_free);
    }
}

// Must come after take_read_slot, whose result decides whether the job needs a second place. A
// null write_counts means that there is nothing to give back, be it for want of a storage or
// because the read slot covers both.
bool take_write_slot(DirJcr* jcr) {
    const STORE* store = jcr->wstore;
    jcr->write_counts = nullptr;
    if (!store || (jcr->read_slot_held && jcr->read_counts == store->running)) return true; // one job, one place
    if (!take_slot(store->running, store->maximumconcurrentjobs)) return false;
    jcr->write_counts = store->running;
    return true;
}

void give_write_slot(DirJcr* jcr) {
    if (jcr->write_counts) {
        jcr->write_counts->NumConcurrentJobs--;
        jcr->write_counts = nullptr;
        pthread_cond_broadcast(&storage_slot_free);
    }
}

// Takes all slots that the job needs, or none. Returns 0, or the status that names what is full.
int32_t take_all_slots(jobq_entry* entry) {
    DirJcr* jcr = entry->jcr;
    MutexGuard guard(counts_mutex);
    if (!take_read_slot(jcr)) return JS_WAIT_STORE_RES;
    if (!take_write_slot(jcr)) {
        give_read_slot(jcr);
        return JS_WAIT_STORE_RES;
    }
    if (!take_slot(jcr->client->running, jcr->client->maximumconcurrentjobs)) {
        give_write_slot(jcr);
        give_read_slot(jcr);
        return JS_WAIT_CLIENT_RES;
    }
    if (!take_slot(jcr->job->running, jcr->job->maximumconcurrentjobs)) {
        // What was taken so far is undone by hand here, because limits_held is not set yet and
        // give_all_slots would leave the client's count alone.
        jcr->client->running->NumConcurrentJobs--;
        give_write_slot(jcr);
        give_read_slot(jcr);
        return JS_WAIT_JOB_RES;
    }
    entry->client = jcr->client->running;
    entry->job = jcr->job->running;
    // From here on the job counts for RunningPriority and must be matched by one in cleared_jobs,
    // which the caller adds.
    jcr->limits_held = true;
    return 0;
}

// Harmless for a job without slots. It clears limits_held, so callers have to correct cleared_jobs
// before they call it.
void give_all_slots(jobq_entry* entry) {
    MutexGuard guard(counts_mutex);
    give_read_slot(entry->jcr); // also one that a cancelled restore has taken by itself
    give_write_slot(entry->jcr);
    if (entry->jcr->limits_held) {
        entry->client->NumConcurrentJobs--;
        entry->job->NumConcurrentJobs--;
        entry->jcr->limits_held = false;
    }
}

// --- From list to list. All of these run with the queue's lock held. ------------------------------------------------

void* jobq_server(void* queue);
void* jobq_timekeeper(void* queue);

enum class Place { front, back };

// The entry has a single link, so it must have left its old list before. The signal only reaches a
// worker that is idle already; callers follow up with start_server for the rest.
void make_ready(jobq_t* queue, jobq_entry* entry, Place place) {
    if (place == Place::front) {
        queue->ready_list->prepend(entry);
    } else {
        queue->ready_list->append(entry);
    }
    pthread_cond_signal(&queue->work_cond);
}

// Lower numbers go first, equal ones stay in order of arrival: a new 10 goes into 10, 10, 20 just
// before the 20. clear_waiting_jobs relies on this order.
void insert_by_priority(jobq_t* queue, jobq_entry* entry) {
    for (auto* other : items_of<jobq_entry>(queue->waiting_list)) {
        if (other->jcr->JobPriority > entry->jcr->JobPriority) {
            queue->waiting_list->insert_before(entry, other);
            return;
        }
    }
    queue->waiting_list->append(entry);
}

// Jobs that hold slots decide which others may run beside them.
struct RunningPriority {
    const jobq_entry* first = nullptr;
    bool mixing = true;

    explicit RunningPriority(const jobq_t* queue) {
        // Ready jobs count as well, since they took their slots before a worker has come for them.
        // Cancelled ones that were made ready without slots have no say.
        for (const dlist* list : {queue->running_list, queue->ready_list}) {
            for (auto* entry : items_of<jobq_entry>(list)) {
                if (entry->jcr->limits_held) {
                    first = first ? first : entry;
                    mixing = mixing && entry->jcr->job->allowmixedpriority;
                }
            }
        }
    }
    // Beside a holder of priority 10, another 10 may run, a 5 only if it and all holders allow
    // mixing, and a 20 has to wait until the holders are gone.
    bool admits(const DirJcr* jcr) const {
        return !first || jcr->JobPriority == first->jcr->JobPriority ||
               (jcr->JobPriority < first->jcr->JobPriority && mixing && jcr->job->allowmixedpriority);
    }
};

// Moves every waiting job that may run now to the ready list.
void clear_waiting_jobs(jobq_t* queue) {
    // Cancelled jobs leave first and without slots: they only have to end, and should neither wait
    // for a full storage nor set the priority for the others below.
    for (auto* entry : items_of<jobq_entry>(queue->waiting_list)) {
        if (entry->jcr->is_job_canceled()) {
            queue->waiting_list->remove(entry);
            make_ready(queue, entry, Place::front);
        }
    }
    // Taken once, before any slot is given out in this pass. If nobody holds slots, the first
    // waiting job sets the priority: of 10, 10, 20 both tens are tried and the 20 ends the pass.
    const RunningPriority running(queue);
    const auto* first_waiting = static_cast<jobq_entry*>(queue->waiting_list->first());
    const int32_t first_priority = first_waiting ? first_waiting->jcr->JobPriority : 0;
    for (auto* entry : items_of<jobq_entry>(queue->waiting_list)) {
        DirJcr* jcr = entry->jcr;
        if (queue->cleared_jobs >= queue->max_workers) return;
        if (running.first ? !running.admits(jcr) : jcr->JobPriority != first_priority) {
            jcr->setJobStatus(JS_WAIT_PRIORITY);
            // Ends the pass instead of skipping the job. If a 5 may not mix with a running 10,
            // another 10 behind it stays back too, so that the running ones drain and the 5 gets
            // its turn.
            return;
        }
        if (int32_t reason = take_all_slots(entry)) {
            jcr->setJobStatus(reason);
            // A full storage, client or Job stops just this job; the next one may need others that
            // are free.
            continue;
        }
        queue->cleared_jobs++;
        queue->waiting_list->remove(entry);
        make_ready(queue, entry, Place::back);
    }
}

// Sees to it that every ready job finds a worker. 0, or the error when a thread could not be started; as long as any
// worker lives, the jobs are taken all the same.
int start_server(jobq_t* queue) {
    // With three jobs ready and one idle worker, two threads are started. At the upper bound it
    // returns 0 with jobs left over, which are taken by workers as they finish.
    while (queue->idle_workers < queue->ready_list->size() &&
           queue->num_workers < queue->max_workers + ENDING_WORKERS) {
        pthread_t thread;
        if (int error = pthread_create(&thread, &queue->thread_attr, jobq_server, queue)) return error;
        queue->num_workers++;
        // Counted here, not by the new thread, so that the loop's condition already knows of it.
        // jobq_server therefore begins as idle.
        queue->idle_workers++;
    }
    return 0;
}

int start_timekeeper(jobq_t* queue) {
    if (queue->timekeeper) {
        // A living timekeeper only has to look again, as the new job may be due before the time it
        // sleeps until.
        pthread_cond_signal(&queue->time_cond);
        return 0;
    }
    pthread_t thread;
    int error = pthread_create(&thread, &queue->thread_attr, jobq_timekeeper, queue);
    queue->timekeeper = error == 0;
    return error;
}

// Called after the queue's lock has been given up. The pthread calls return their error, so it is
// passed on rather than read from errno.
void report_thread_error(int error) {
    if (error != 0) {
        berrno be;
        EMSG(M_ERROR, 0, "pthread_create: ERR=%s\n", be.bstrerror(error));
    }
}

// After a change that may let jobs go on. Takes the lock itself.
void wake_queue(jobq_t* queue) {
    // Checked before the lock, because a queue that jobq_init has not set up has no lock to take.
    if (queue->valid_marker != JOBQ_VALID) return;
    MutexGuard guard(queue->lock);
    clear_waiting_jobs(queue);
    int error = start_server(queue);
    guard.unlock();
    report_thread_error(error);
}

// Ends a thread of the queue; gives up the lock.
void leave_queue(jobq_t* queue) {
    // Said with the lock held, so jobq_destroy cannot go on before the unlock below. After that
    // the thread must not touch the queue any more.
    if (queue->num_workers == 0 && !queue->timekeeper) pthread_cond_broadcast(&queue->ended_cond);
    lmgr_v(&queue->lock);
}

// --- The timekeeper -------------------------------------------------------------------------------------------------

// A backup that runs again waits for its interval at most: the clock may have been ahead when it failed.
bool is_due(const DirJcr* jcr, utime_t now) {
    // With an interval of 300, a failure at 10000 sets the start to 10300. If the clock is then
    // put back to 9000, 10300 lies beyond 9300 and the job is due at once.
    const bool was_ahead = jcr->reschedule_count > 0 && jcr->sched_time > now + jcr->job->rescheduleinterval;
    return jcr->sched_time <= now || was_ahead || jcr->is_job_canceled();
}

void* jobq_timekeeper(void* data) {
    auto* queue = static_cast<jobq_t*>(data);
    set_jcr_in_tsd(NO_JCR_MARKER);
    lmgr_p(&queue->lock);
    while (!queue->later_list->empty()) {
        utime_t now = time(nullptr);
        utime_t next = now + LONGEST_SLEEP;
        for (auto* entry : items_of<jobq_entry>(queue->later_list)) {
            if (is_due(entry->jcr, now)) {
                queue->later_list->remove(entry);
                insert_by_priority(queue, entry);
            } else if (entry->jcr->sched_time < next) {
                next = entry->jcr->sched_time;
            }
        }
        clear_waiting_jobs(queue);
        start_server(queue);
        // Asked again since the pass above may have emptied the list; sleeping then would keep the
        // thread for nothing.
        if (!queue->later_list->empty()) {
            timespec wake_up = steady_time(next, LONGEST_SLEEP);
            pthread_cond_clockwait(&queue->time_cond, &queue->lock, CLOCK_MONOTONIC, &wake_up);
        }
    }
    // The lock is held from the check that found the list empty up to here. A job added later thus
    // sees false and starts a new timekeeper, instead of signalling one that is leaving.
    queue->timekeeper = false;
    leave_queue(queue);
    return nullptr;
}

// --- Workers --------------------------------------------------------------------------------------------------------

void run_engine(jobq_t* queue, DirJcr* jcr) {
    // Set before the job becomes killable and cleared after it no longer is, so whoever finds it
    // killable also finds the thread to signal.
    jcr->my_thread_id = pthread_self();
    jcr->set_killable(true);
    set_jcr_in_tsd(jcr);
    queue->engine(jcr);
    jcr->set_killable(false);
    jcr->my_thread_id = {};
}

// One job from its start to the release of its record. Called without the lock.
void serve_job(jobq_t* queue, jobq_entry* entry) {
    DirJcr* jcr = entry->jcr;
    run_engine(queue, jcr);

    lmgr_p(&queue->lock);
    queue->running_list->remove(entry);
    // Takes off one if the job held its slots and nothing if it was made ready without them. It
    // has to come before give_all_slots, which clears the flag.
    queue->cleared_jobs -= jcr->limits_held;
    give_all_slots(entry);
    bool quit = queue->quit;
    lmgr_v(&queue->lock);
    delete entry;
    // Others get the freed slots before the job is queued for another run, which goes through
    // jobq_add with an entry of its own.
    wake_queue(queue);

    if (!quit && wants_rerun(jcr)) {
        run_again(jcr);
    } else {
        jcr->IgnoreDuplicateCheck = true; // it may live on until its mail is sent, but it has ended
        jcr->SDJobStatus = 0;
    }
    remove_jcr_from_tsd(jcr);
    // Gives up the use that jobq_add took for this entry. If the same record was queued again, the
    // new entry has its own use and keeps it alive.
    free_jcr(jcr);
}

// Waits until a job is ready and takes it; null when the worker has waited long enough, or the queue ends.
jobq_entry* next_ready(jobq_t* queue) {
    timespec limit;
    clock_gettime(CLOCK_REALTIME, &limit);
    // An absolute time, set once, so wakeups that find no job don't prolong the wait.
    limit.tv_sec += IDLE_SECONDS;
    int error = 0;
    while (queue->ready_list->empty()) {
        // Asked only when the list is empty: jobs that are ready are still taken after quit or a
        // timeout, which jobq_destroy counts on.
        if (queue->quit || error != 0) return nullptr;
        error = pthread_cond_timedwait(&queue->work_cond, &queue->lock, &limit);
    }
    auto* entry = static_cast<jobq_entry*>(queue->ready_list->first());
    queue->ready_list->remove(entry);
    queue->running_list->append(entry);
    return entry;
}

void* jobq_server(void* data) {
    auto* queue = static_cast<jobq_t*>(data);
    set_jcr_in_tsd(NO_JCR_MARKER);
    lmgr_p(&queue->lock);
    while (jobq_entry* entry = next_ready(queue)) {
        queue->idle_workers--;
        lmgr_v(&queue->lock);
        serve_job(queue, entry);
        lmgr_p(&queue->lock);
        queue->idle_workers++;
    }
    queue->idle_workers--;
    queue->num_workers--;
    leave_queue(queue);
    return nullptr;
}

jobq_entry* find_entry(const dlist* list, const DirJcr* jcr) {
    for (auto* entry : items_of<jobq_entry>(list)) {
        if (entry->jcr == jcr) return entry;
    }
    return nullptr;
}

} // namespace

// --- The queue ------------------------------------------------------------------------------------------------------

int jobq_init(jobq_t* queue, int max_workers, void* (*engine)(void*)) {
    if (int error = pthread_attr_init(&queue->thread_attr)) {
        berrno be;
        EMSG(M_ERROR, 0, "pthread_attr_init: ERR=%s\n", be.bstrerror(error));
        return error;
    }
    // Nobody joins these threads; jobq_destroy waits for num_workers and timekeeper to fall
    // instead.
    if (int error = pthread_attr_setdetachstate(&queue->thread_attr, PTHREAD_CREATE_DETACHED)) {
        pthread_attr_destroy(&queue->thread_attr);
        return error;
    }
    pthread_mutex_init(&queue->lock, nullptr);
    // Default attributes mean the realtime clock, which next_ready uses for its limit. The
    // timekeeper names the monotonic clock in its wait itself.
    pthread_cond_init(&queue->work_cond, nullptr);
    pthread_cond_init(&queue->time_cond, nullptr);
    pthread_cond_init(&queue->ended_cond, nullptr);
    for (dlist** list : {&queue->later_list, &queue->waiting_list, &queue->ready_list, &queue->running_list}) {
        *list = new dlist(&jobq_entry::link);
    }
    queue->max_workers = max_workers;
    queue->engine = engine;
    queue->quit = false;
    queue->timekeeper = false;
    queue->num_workers = queue->idle_workers = queue->cleared_jobs = 0;
    // Set last, since the other functions test it before they touch the lock or the lists.
    queue->valid_marker = JOBQ_VALID;
    return 0;
}

int jobq_destroy(jobq_t* queue) {
    if (queue->valid_marker != JOBQ_VALID) return EINVAL;
    lmgr_p(&queue->lock);
    // From now on new jobs, removals and wakeups are turned away, while the workers still run what
    // is ready.
    queue->valid_marker = 0;
    queue->quit = true;
    for (dlist* list : {queue->later_list, queue->waiting_list}) {
        for (auto* entry : items_of<jobq_entry>(list)) {
            // Jobs that have not begun are not just dropped: they pass through the engine as
            // cancelled, so that they end like others.
            entry->jcr->setJobStatus(JS_CANCELED);
            list->remove(entry);
            make_ready(queue, entry, Place::back);
        }
    }
    start_server(queue);
    pthread_cond_broadcast(&queue->work_cond);
    pthread_cond_broadcast(&queue->time_cond);
    // Also waits for jobs whose engines are running, however long they take.
    while (queue->num_workers > 0 || queue->timekeeper) {
        pthread_cond_wait(&queue->ended_cond, &queue->lock);
    }
    lmgr_v(&queue->lock);

    for (auto* entry : items_of<jobq_entry>(queue->ready_list)) { // no thread could be started for them
        queue->ready_list->remove(entry);
        free_jcr(entry->jcr);
        delete entry;
    }
    for (dlist* list : {queue->later_list, queue->waiting_list, queue->ready_list, queue->running_list}) {
        delete list;
    }
    pthread_cond_destroy(&queue->ended_cond);
    pthread_cond_destroy(&queue->time_cond);
    pthread_cond_destroy(&queue->work_cond);
    pthread_mutex_destroy(&queue->lock);
    return pthread_attr_destroy(&queue->thread_attr);
}

int jobq_add(jobq_t* queue, DirJcr* jcr) {
    if (!init_term_wait(jcr)) return ENOMEM;
    utime_t ahead = jcr->sched_time - time(nullptr);
    // A cancelled job doesn't wait for its start time; it goes to the waiting list, from where
    // clear_waiting_jobs sends it straight to a worker.
    bool later = ahead >= 1 && !jcr->is_job_canceled();
    if (later) {
        jcr->setJobStatus(JS_WAIT_START_TIME);
        Jmsg(jcr, M_INFO, 0, "Job %s waiting %d seconds for scheduled start time.\n", jcr->Job,
             static_cast<int>(ahead));
    }
    auto refuse = [jcr](int error, const char* text) {
        Jmsg(jcr, M_ERROR, 0, "%s", text);
        return error;
    };
    if (queue->valid_marker != JOBQ_VALID) return refuse(EINVAL, "Jobq_add queue not initialized.\n");

    auto* entry = new jobq_entry;
    entry->jcr = jcr;
    // Taken before the entry is in any list, since a worker may run the job and release its use
    // before this function returns.
    jcr->inc_use_count();
    lmgr_p(&queue->lock);
    int error;
    bool lost = false; // nobody will ever take it
    // Asked again under the lock, as jobq_destroy may have begun since the marker was read.
    if (queue->quit) {
        error = EINVAL;
        lost = true;
    } else if (later) {
        queue->later_list->append(entry);
        error = start_timekeeper(queue);
        if (error != 0) {
            queue->later_list->remove(entry);
            lost = true;
        }
    } else {
        insert_by_priority(queue, entry);
        clear_waiting_jobs(queue);
        error = start_server(queue);
        // If any worker lives, it will get to the job, so the error is only reported and the call
        // succeeds.
        if (error != 0 && queue->num_workers == 0) {
            // The lock was held all along, so no worker can have taken the entry: it is ready if
            // it got its slots or was cancelled, else still waiting.
            bool ready = find_entry(queue->ready_list, jcr) != nullptr;
            (ready ? queue->ready_list : queue->waiting_list)->remove(entry);
            queue->cleared_jobs -= jcr->limits_held;
            give_all_slots(entry);
            lost = true;
        }
    }
    lmgr_v(&queue->lock);
    DMSG(debug, "jobq_add jobid=%u later=%d error=%d\n", jcr->JobId.get(), later, error);
    if (!lost) {
        report_thread_error(error);
        return 0;
    }
    delete entry;
    jcr->dec_use_count(); // the caller has one
    return refuse(error, error == EINVAL ? "Jobq_add queue not initialized.\n" : "No thread for the job queue.\n");
}

// The job is not dropped but made ready out of turn and without slots, so a worker runs its engine
// regardless of limits and priority. EINVAL also means that it was in neither list, for instance
// because it runs already.
int jobq_remove(jobq_t* queue, DirJcr* jcr) {
    if (queue->valid_marker != JOBQ_VALID) return EINVAL;
    MutexGuard guard(queue->lock);
    for (dlist* list : {queue->waiting_list, queue->later_list}) {
        if (jobq_entry* entry = find_entry(list, jcr)) {
            list->remove(entry);
            make_ready(queue, entry, Place::front);
            int error = start_server(queue);
            guard.unlock();
            report_thread_error(error);
            return 0;
        }
    }
    guard.unlock();
    DMSG(debug, "jobq_remove jobid=%u jcr=0x%p not in wait queue\n", jcr->JobId.get(), static_cast<void*>(jcr));
    // wait_for_read_store looks for a cancel and goes to sleep under this mutex. Without it the
    // broadcast could fall between the two and be missed.
    MutexGuard counts(counts_mutex);
    pthread_cond_broadcast(&storage_slot_free); // it may run and wait for its next storage
    return EINVAL;
}

// --- Slots for jobs that run ----------------------------------------------------------------------------------------

bool inc_read_store(DirJcr* jcr) {
    MutexGuard guard(counts_mutex);
    return take_read_slot(jcr);
}

bool wait_for_read_store(DirJcr* jcr, int seconds) {
    const timespec limit = deadline_in(seconds);
    MutexGuard guard(counts_mutex);
    // Tries for the slot before it looks at cancel or timeout, so one that comes free at the last
    // moment is still taken.
    for (int error = 0; !take_read_slot(jcr);) {
        if (jcr->is_job_canceled() || error != 0) return false;
        error = pthread_cond_clockwait(&storage_slot_free, &counts_mutex, CLOCK_MONOTONIC, &limit);
    }
    return true;
}

void dec_read_store(DirJcr* jcr) {
    MutexGuard guard(counts_mutex);
    give_read_slot(jcr);
    // Must be released first: wake_queue takes the queue's lock and then this mutex, and the
    // opposite order here could deadlock.
    guard.unlock();
    wake_queue(&job_queue);
}

// Wakes the queue even if the job had no write slot of its own. As in dec_read_store, counts_mutex
// is given up before.
void dec_write_store(DirJcr* jcr) {
    MutexGuard guard(counts_mutex);
    give_write_slot(jcr);
    guard.unlock();
    wake_queue(&job_queue);
}
