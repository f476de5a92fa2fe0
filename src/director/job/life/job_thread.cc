// What a worker of the queue does with a job: its scripts and its type's work. And the monitor that ends jobs which
// exceed their limits.
#include <ctime>
#include <string>

#include "director/console/console.h"
#include "director/job/jobs.h"
#include "lib/core/timers.h"
#include "lib/job/jobtext.h"
#include "lib/job/runscript.h"
#include "lib/messages/report.h"

// --- The job thread -------------------------------------------------------------------------------------------------

namespace {

void store_start(DirJcr* jcr) {
    jcr->start_time = time(nullptr);
    jcr->jr.StartTime = jcr->start_time;
    if (!db_update_job_start_record(jcr, jcr->db, &jcr->jr)) Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
}

void check_start_limits(DirJcr* jcr) {
    utime_t most_delay = jcr->job->maxstartdelay;
    // With a most_delay of 60, a job due at 1000 may still start at 1060 and is canceled at 1061.
    // Only the status is set here; run_type sees it and calls the cleanup in place of the work.
    if (most_delay != 0 && time(nullptr) - jcr->sched_time > most_delay) {
        jcr->setJobStatus(JS_CANCELED);
        Jmsg(jcr, M_FATAL, 0, "Job canceled because max start delay time exceeded.\n");
    }
    if (job_check_maxrunschedtime(jcr)) {
        jcr->setJobStatus(JS_CANCELED);
        Jmsg(jcr, M_FATAL, 0, "Job canceled because max run sched time exceeded.\n");
    }
}

void run_type(DirJcr* jcr) {
    const JobTypeRow* type = find_job_type(jcr->getJobType());
    if (!type) {
        PMSG(0, "Unimplemented job type: %d\n", jcr->getJobType());
        update_job_end(jcr, JS_ERROR_TERMINATED);
        return;
    }
    // A job canceled before this point skips the work but still goes through the cleanup of its
    // type. Pruning follows only a run that returned true.
    if (!jcr->is_job_canceled() && type->run(jcr)) {
        do_autoprune(jcr);
    } else {
        type->cleanup(jcr, JS_ERROR_TERMINATED);
    }
}

// The maximum run time ends a script that hangs, also where no daemon works for the job.
void run_limited_scripts(DirJcr* jcr, alist* scripts, const char* label) {
    // Lends the scripts a start time when the job has none, since runs_too_long takes 0 to mean
    // that no clock runs. The 0 afterwards keeps their time from counting against the job's own.
    // Once job_started is set, scripts count towards the run time of the job.
    if (!jcr->job_started) jcr->job_started_time = watchdog_steady_time;
    run_scripts(jcr, scripts, label);
    if (!jcr->job_started) jcr->job_started_time = 0;
}

// Whoever relies on the job must learn of a script that fails it after its report and its end record.
void run_last_scripts(DirJcr* jcr, alist* scripts) {
    int32_t ended_as = jcr->getJobStatus();
    run_limited_scripts(jcr, scripts, "AfterJob");
    // If the scripts have left the status as it was, the end record that the job already has still
    // holds.
    if (keep_good_end(jcr) || jcr->is_JobStatus(ended_as)) return;
    Jmsg(jcr, M_ERROR, 0, "*** %s Error *** A script after the job has failed it.\n",
         job_type_to_str(jcr->getJobType()));
    update_job_end_record(jcr);
}

} // namespace

void* job_thread(void* record) {
    auto* jcr = static_cast<DirJcr*>(record);
    jcr->setJobStatus(JS_RUNNING);
    jcr->start_time = time(nullptr);
    jcr->jr.StartTime = jcr->start_time;
    check_start_limits(jcr);

    // An empty list stands in for a missing one, so the script calls below need no case for a job
    // without scripts.
    alist none(1, false);
    alist* scripts = jcr->runscripts ? jcr->runscripts : &none;
    store_start(jcr);
    run_limited_scripts(jcr, scripts, "BeforeJob");
    store_start(jcr); // the scripts may have taken long
    generate_plugin_event(jcr, DIR_EVENT_JOB_RUN);
    run_type(jcr);
    run_last_scripts(jcr, scripts);
    if (jcr->left_out_messages > 0) {
        Jmsg(jcr, M_WARNING, 0, "The Client has sent too many messages: %u of them were left out.\n",
             jcr->left_out_messages);
    }
    dequeue_messages(jcr);
    generate_daemon_event(jcr, "JobEnd");
    generate_plugin_event(jcr, DIR_EVENT_JOB_END);
    return nullptr;
}

// --- The monitor ----------------------------------------------------------------------------------------------------

bool job_check_maxrunschedtime(DirJcr* jcr) {
    // 0 means no limit. With a limit of 3600 and an initial schedule time of 10000 it is exceeded
    // from 13600 on, even if the job hasn't started by then.
    return jcr->MaxRunSchedTime != 0 && !jcr->is_job_canceled() &&
           watchdog_time - jcr->initial_sched_time >= jcr->MaxRunSchedTime;
}

namespace {

constexpr utime_t MONITOR_INTERVAL = 10; // seconds

bool is_one_of(int32_t letter, const char* letters) {
    for (; *letters; letters++) {
        if (*letters == letter) return true;
    }
    return false;
}

bool waits_too_long(const DirJcr* jcr) {
    utime_t limit = jcr->job->maxwaittime;
    if (limit == 0 || !jcr->job_started) return false;
    if (!is_one_of(jcr->getJobStatus(), "FSmMsjcdp") && !is_one_of(jcr->SDJobStatus, "mMqd")) return false;
    // Read once, so the test and the subtraction below see the same value. Earlier waits are
    // added: 400 in wait_time_sum and 200 in the present wait reach a limit of 600.
    utime_t began = jcr->wait_time;
    utime_t waited = (began != 0 ? watchdog_steady_time - began : 0) + jcr->wait_time_sum;
    return waited >= limit;
}

bool runs_too_long(const DirJcr* jcr) {
    const utime_t began = jcr->job_started_time; // the job's thread may change it
    if (began == 0) return false;
    const JOB* job = jcr->job;
    // The level's limit and the general one both apply, and the shorter is reached first. With a
    // fullmaxruntime of 3600 and a maxruntime of 7200 a full job exceeds its limit at 3600, an
    // incremental one without a limit of its own at 7200.
    utime_t level_limit = 0;
    switch (jcr->getJobLevel()) {
    case L_FULL: level_limit = job->fullmaxruntime; break;
    case L_DIFFERENTIAL: level_limit = job->differentialmaxruntime; break;
    case L_INCREMENTAL: level_limit = job->incrementalmaxruntime; break;
    }
    utime_t run = watchdog_steady_time - began;
    return (level_limit != 0 && run >= level_limit) || (job->maxruntime > 0 && run >= job->maxruntime);
}

// Why the job is to end; empty: it may go on.
std::string exceeded_limit(DirJcr* jcr) {
    // The first reason found is the one reported. The search for a job that is held up comes last,
    // when no time limit has been exceeded.
    if (waits_too_long(jcr)) return "Max wait time exceeded. Job canceled.\n";
    if (runs_too_long(jcr)) return "Max run time exceeded. Job canceled.\n";
    if (job_check_maxrunschedtime(jcr)) return "Max run sched time exceeded. Job canceled.\n";
    if (uint32_t JobId = find_held_up_job(jcr)) {
        return "JobId " + std::to_string(JobId) + " can't run while this job waits for a Volume. Job canceled.\n";
    }
    return "";
}

// Runs on the watchdog thread, so it only decides: talking to daemons is for other threads.
void job_monitor(watchdog_t*) {
    JCR* record;
    foreach_jcr(record) {
        DirJcr* jcr = dir(record);
        if (jcr->JobId == 0) continue;
        if (jcr->is_job_canceled()) {
            if (jcr->is_JobStatus(JS_CANCELED)) end_stopped_job(jcr);
            continue;
        }
        const std::string reason = jcr->skip_time_limits ? "" : exceeded_limit(jcr);
        if (!reason.empty()) {
            // Set at once, so the next round takes the branch for canceled jobs and does not
            // cancel again; the rest is left to cancel_job_later.
            jcr->setJobStatus(JS_CANCELED);
            Qmsg(jcr, M_FATAL, 0, "%s", reason.c_str());
            cancel_job_later(jcr);
        }
    }
    endeach_jcr(record);
}

} // namespace

void init_job_server(int max_workers) {
    if (int error = jobq_init(&job_queue, max_workers, job_thread)) {
        berrno be;
        EMSG(M_ABORT, 0, "Could not init job queue: ERR=%s\n", be.bstrerror(error));
    }
    watchdog_t* monitor = new_watchdog();
    monitor->one_shot = false;
    monitor->interval = MONITOR_INTERVAL;
    monitor->callback = job_monitor;
    // Comes last, because the monitor may be called as soon as it is registered.
    register_watchdog(monitor);
}

int term_job_server() {
    return jobq_destroy(&job_queue);
}

// --- Console commands that jobs run ---------------------------------------------------------------------------------

void create_clones(DirJcr* jcr) {
    // Clones are started with cloned=yes and start none of their own; otherwise a job that lists
    // itself would go on cloning without end.
    if (jcr->cloned || jcr->is_wjcr || !jcr->job->run || jcr->job->run->empty()) return;
    ConfigurationHold hold(jcr->config);
    UAContext* ua = new_ua_context(jcr);
    ua->batch = true;
    for (const char* text : items_of<const char>(jcr->job->run)) {
        POOLMEM* expanded = edit_job_codes(jcr, get_pool_memory(PM_MESSAGE), text, "", job_code_callback_director);
        Mmsg(ua->cmd, "run %s parentjobid=%d cloned=yes", expanded, jcr->JobId.get());
        free_pool_memory(expanded);
        DMSG(900, "============== Clone cmd=%s\n", ua->cmd);
        // A copy for the error message, as parse_ua_args and run_cmd are handed ua->cmd itself.
        POOL_MEM command(PM_MESSAGE);
        pm_strcpy(command, ua->cmd);
        if (int JobId = parse_ua_args(ua) ? run_cmd(ua, ua->cmd) : 0) {
            Jmsg(jcr, M_INFO, 0, "Clone JobId %d started.\n", JobId);
        } else {
            Jmsg(jcr, M_ERROR, 0, "Could not start clone job: \"%s\".\n", command.c_str());
        }
    }
    close_db(ua);
    free_ua_context(ua);
}

// The command runs under a control record of its own; the job that asked for it is only noted in
// script_of.
bool run_console_command(JCR* job, const char* command) {
    DirJcr* control = new_control_jcr("-RunScript-", JT_CONSOLE);
    UAContext* ua = new_ua_context(control);
    ua->runscript = true;
    ua->script_of = job;
    Mmsg(ua->cmd, "%s", command);
    DMSG(100, "Console command: %s\n", ua->cmd);
    parse_ua_args(ua);
    // argc is tested first, because argk[0] has no word to look at when the command is empty.
    bool done = ua->argc > 0 && ua->argk[0][0] == '.' ? do_a_dot_command(ua) : do_a_command(ua);
    close_db(ua);
    // The console context was made from `control`, so it goes before that record.
    free_ua_context(ua);
    free_jcr(control);
    return done;
}
