// The scheduler: waits until a Run line of a Job's schedule is due and makes the job's record. What is due when is the
// plan's business (run_plan.h).
#include <cerrno>
#include <ctime>

#include "config/res.h"
#include "director/job/jobs.h"
#include "director/job/life/run_plan.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"

namespace {

// Runs as a loop in the scheduler's thread: `wait_for_next_job` asks the plan for a due run, makes
// its record or sleeps until the plan's next time. Other threads don't touch the plan; they set a
// flag and wake the sleeper, which acts on it in its next round. The job lock is held while the
// plan is asked and the record made, the mutex only for the flags.
constexpr int LONGEST_SLEEP = 60; // a change of the clock is noticed after this time at the latest

pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER; // guards the next three
pthread_cond_t wake_up = PTHREAD_COND_INITIALIZER;
bool schedules_invalidated;
bool stopped;

RunPlan plan; // only the scheduler's thread uses it

void wake(bool& flag) {
    MutexGuard guard(mutex);
    // Set under the mutex, so a sleeper can't miss it between its test and its wait.
    flag = true;
    pthread_cond_broadcast(&wake_up);
}

bool is_stopped() {
    MutexGuard guard(mutex);
    return stopped;
}

bool take_invalidation() {
    MutexGuard guard(mutex);
    // Read and cleared in one step: a reload that comes later sets the flag anew and is seen in
    // the next round.
    bool invalidated = schedules_invalidated;
    schedules_invalidated = false;
    return invalidated;
}

void sleep_until(utime_t when) {
    timespec limit = steady_time(when, LONGEST_SLEEP);
    MutexGuard guard(mutex);
    // The limit is fixed before the loop, so waking without a reason doesn't lengthen the sleep.
    // The flags stay set for the caller's next round.
    while (!stopped && !schedules_invalidated &&
           pthread_cond_clockwait(&wake_up, &mutex, CLOCK_MONOTONIC, &limit) != ETIMEDOUT) {
    }
}

void apply_run_overrides(DirJcr* jcr, const RUN* run) {
    if (run->level != 0) jcr->setJobLevel(run->level);
    auto choose = [](POOL* wanted, POOL*& pool, bool& overridden) {
        if (wanted) {
            pool = wanted;
            overridden = true;
        }
    };
    choose(run->pool, jcr->pool, jcr->run_pool_override);
    choose(run->next_pool, jcr->next_pool, jcr->run_next_pool_override);
    choose(run->full_pool, jcr->full_pool, jcr->run_full_pool_override);
    choose(run->inc_pool, jcr->inc_pool, jcr->run_inc_pool_override);
    choose(run->diff_pool, jcr->diff_pool, jcr->run_diff_pool_override);
    if (run->storage) {
        USTORE store;
        store.store = run->storage;
        pm_strcpy(store.store_source, "run override");
        set_rwstorage(jcr, &store);
        // If the Run line names both a storage and a pool that has storage of its own, the flag
        // stays false, though the storage is set above.
        jcr->run_storage_override = !run->pool || !run->pool->storage;
    }
    if (run->msgs) jcr->messages = run->msgs;
    if (run->Priority != 0) jcr->JobPriority = run->Priority;
    // Here 0 or false is a value that a Run line may choose, so a separate flag tells whether it
    // did.
    if (run->spool_data_set) jcr->spool_data = run->spool_data;
    if (run->accurate_set) jcr->accurate = run->accurate;
    if (run->write_part_after_job_set) jcr->write_part_after_job = run->write_part_after_job;
    if (run->MaxRunSchedTime_set) jcr->MaxRunSchedTime = run->MaxRunSchedTime;
}

// Null when the Job can't be run.
DirJcr* make_job(JOB* job, const RUN* run) {
    DirJcr* jcr = new_dir_jcr();
    if (!set_jcr_defaults(jcr, job)) {
        free_jcr(jcr);
        return nullptr;
    }
    // After the defaults, which would otherwise overwrite the choices of the Run line.
    if (run) apply_run_overrides(jcr, run);
    return jcr;
}

DirJcr* make_one_shot_job(const char* name) {
    lock_jobs();
    auto* job = reinterpret_cast<JOB*>(GetResWithName(R_JOB, name));
    DirJcr* jcr = job ? make_job(job, nullptr) : nullptr;
    unlock_jobs();
    if (!jcr) EMSG(M_ERROR_TERM, -1, "Job %s not found\n", name);
    return jcr;
}

// The next job that is due, or null. From the look-up until the record has pinned the configuration no reload may come.
DirJcr* take_due_job() {
    lock_jobs();
    // Before the plan is asked, as its runs still point to resources of the old configuration.
    if (take_invalidation()) plan.discard();
    DirJcr* jcr = nullptr;
    DueRun due;
    // A run whose record can't be made is passed over and the next one tried; the plan already
    // counts it as handed out.
    while (!jcr && plan.take_due(time(nullptr), due)) {
        jcr = make_job(due.job, due.run);
    }
    // Taken under the lock but reported after it; the entries hold the job's name as a string, not
    // a pointer to the job.
    std::vector<RunPlan::MissedRun> missed = plan.take_missed();
    unlock_jobs();
    for (const RunPlan::MissedRun& run : missed) {
        char when[MAX_TIME_LENGTH];
        EMSG(M_WARNING, 0, "Job \"%s\" was due at %s and has not run: the director could not start it in time.\n",
             run.job.c_str(), bstrftime(when, sizeof(when), run.when));
    }
    return jcr;
}

} // namespace

DirJcr* make_extra_job(const char* name) {
    lock_jobs();
    auto* job = reinterpret_cast<JOB*>(GetResWithName(R_JOB, name));
    DirJcr* jcr = job && job->enabled && job->schedule ? make_job(job, nullptr) : nullptr;
    // The loop stops at the first Full line, or else at the last line: of Incremental, Full,
    // Differential it takes the second. Without any line the job keeps its defaults.
    const RUN* run = jcr ? job->schedule->run : nullptr;
    while (run && run->next && run->level != L_FULL) run = run->next;
    if (run) {
        // The Run line lends its pools, storage and other settings, but the level stays that of
        // the Job.
        const int32_t level = jcr->getJobLevel();
        apply_run_overrides(jcr, run);
        jcr->setJobLevel(level);
    }
    unlock_jobs();
    return jcr;
}

DirJcr* wait_for_next_job(const char* one_shot_job) {
    if (one_shot_job) return make_one_shot_job(one_shot_job);
    while (!is_stopped()) {
        if (DirJcr* jcr = take_due_job()) return jcr;
        sleep_until(plan.next_time());
    }
    // The plan's pointers into the configuration mustn't outlast the loop.
    plan.discard();
    return nullptr;
}

void invalidate_schedules() {
    wake(schedules_invalidated);
}

void term_scheduler() {
    wake(stopped);
}
