// Commands that steer jobs and the director itself: cancel, stop, enable, disable, wait, var, use, time, reload,
// memory.
#include "config/res.h"
#include "director/console/commands.h"
#include "director/console/reports/status.h"
#include "director/director.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/core/workqueue.h"
#include "lib/job/jobtext.h"
#include "lib/job/watch.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <deque>
#include <strings.h>

namespace {

// One of the jobs that a command ends.
struct Cancel {
    // Takes a whole copy of the session, so the pointers in it (socket, control record, catalog
    // handle) are shared with the original. Only the copy's own fields, such as held_output,
    // belong to this job alone.
    Cancel(const UAContext* ua, DirJcr* job, bool cancel) : ua(*ua), job(job), cancel(cancel) {}
    UAContext ua; // a copy, which keeps the answers of the job's daemons until all have come
    DirJcr* job;
    bool cancel;
    // Points at the member ua, not at the constructor's argument, so a Cancel must stay where it
    // was built. Being declared last, it is destroyed first and sends its messages while the copy
    // still exists.
    HeldOutput answers{&ua};
};

// Runs on a thread of the queue. Whatever cancel_job tells the console lands in the HeldOutput of
// this item, so the answers of different jobs don't mix.
void* cancel_one(void* item) {
    auto* one = static_cast<Cancel*>(item);
    cancel_job(&one->ua, one->job, one->cancel);
    return nullptr;
}

// All at once, since a dead daemon holds up the cancel of each of its jobs for some twenty seconds.
void cancel_together(const UAContext* ua, const alist& jobs, bool cancel) {
    // With 45 jobs on dead daemons the cancels take about three rounds of twenty seconds instead
    // of 45.
    constexpr int MOST_THREADS = 20;
    // A deque, because emplace_back leaves the earlier elements in place: threads already work on
    // their addresses while the loop still adds jobs.
    std::deque<Cancel> cancels;
    workq_t queue;
    workq_init(&queue, MOST_THREADS, cancel_one);
    for (JCR* job : items_of<JCR>(jobs)) workq_add(&queue, &cancels.emplace_back(ua, dir(job), cancel), nullptr, 0);
    // Has to come before the end of the function, where the Cancels are destroyed and send their
    // answers, job after job, from this one thread.
    workq_destroy(&queue); // when all are done
}

} // namespace

int cancel_cmd(UAContext* ua, const char*) {
    const char* reason = get_command(ua->cmd_index);
    const bool cancel = strcasecmp(reason, "cancel") == 0;
    // The list doesn't own its records. Each carries a use from select_running_jobs, which the
    // last loop gives back, also when the operator declined.
    alist jobs(10, false);
    const bool declined = select_running_jobs(ua, &jobs, reason) == -1;
    // Questions can't be asked from copies whose output is held back, so a single job, or a call
    // with "inactive", is handled on the session itself.
    if (!declined && jobs.size() > 1 && find_arg(ua, "inactive") < 0) {
        cancel_together(ua, jobs, cancel);
    } else if (!declined) {
        for (JCR* job : items_of<JCR>(jobs)) cancel_job(ua, dir(job), cancel); // it may ask questions
    }
    for (JCR* job : items_of<JCR>(jobs)) free_jcr(job);
    return 1;
}

// --- enable and disable ---------------------------------------------------------------------------------------------

// What they set holds until the next reload.
static void do_en_disable_cmd(UAContext* ua, bool enable) {
    const char* en = enable ? "en" : "dis";
    // Entry 0 is the command word, so a real argument has an index of at least 1.
    if (find_arg(ua, "batch") > 0) {
        ua->send_msg("Job Attributes Insertion %sabled\n", en);
        db_disable_batch_insert(enable);
        return;
    }
    JOB* job;
    int i = find_arg_with_value(ua, "job");
    if (i > 0) {
        job = reinterpret_cast<JOB*>(GetResWithName(R_JOB, ua->argv[i]));
        if (!job) {
            ua->error_msg("Job \"%s\" not found.\n", ua->argv[i]);
            return;
        }
    } else {
        job = select_enable_disable_job_resource(ua, enable);
        if (!job) return;
    }
    // Needed for both ways of finding the job: GetResWithName is given no session and so can't
    // check what this console may use.
    if (!acl_access_ok(ua, JOB_ACL, job->hdr.name)) {
        ua->error_msg("Unauthorized command from this console.\n");
        return;
    }
    job->enabled = enable;
    ua->send_msg("Job \"%s\" %sabled\n", job->hdr.name, en);
}

int enable_cmd(UAContext* ua, const char*) {
    do_en_disable_cmd(ua, true);
    return 1;
}

int disable_cmd(UAContext* ua, const char*) {
    do_en_disable_cmd(ua, false);
    return 1;
}

// --- wait -----------------------------------------------------------------------------------------------------------

namespace {

// Gives -1 for the director's own sessions, which have no socket to watch.
int descriptor(const UAContext* ua) {
    return ua->sock ? ua->sock->m_fd : -1;
}

bool waits_for_mount(int32_t letter) {
    return letter == JS_WAIT_MEDIA || letter == JS_WAIT_MOUNT;
}

bool any_job_waits_for_mount() {
    bool found = false;
    JCR* jcr;
    foreach_jcr(jcr) {
        // The storage daemon's status counts as well, since the job's own status may not show that
        // its device waits. The loop has no early exit, so endeach_jcr always ends the walk.
        if (jcr->JobId != 0) found |= waits_for_mount(jcr->getJobStatus()) || waits_for_mount(dir(jcr)->SDJobStatus);
    }
    endeach_jcr(jcr);
    return found;
}

void wait_for_mount(UAContext* ua, int64 limit) {
    // Only meaningful with a positive limit, in seconds; with 0 the wait has no end.
    const utime_t end = time(nullptr) + limit;
    JobWatch watch;
    while (!any_job_waits_for_mount()) {
        const int64 left = end - time(nullptr);
        if (limit > 0 && left <= 0) {
            ua->warning_msg("Wait on mount timed out\n");
            return;
        }
        // Waits at most an hour at a time, so that the milliseconds fit an int: 30 days would be
        // 2,592,000,000, above INT_MAX. A limit of 7200 seconds thus takes at least two rounds.
        // False means that the console has gone, so nothing is reported.
        if (!watch.wait(descriptor(ua), limit > 0 ? static_cast<int>(std::min<int64>(left, 3600)) * 1000 : -1)) return;
    }
}

// The job that a "jobid", "job", "jobname" or "ujobid" argument names; 0 when there is none.
JobId_t job_to_wait_for(const char* keyword, const char* value) {
    // An empty name has to stop here: find_running_job also matches beginnings, and every name
    // begins with an empty text.
    if (!value || !*value) return 0;
    // A number needn't belong to a running job. One that is too large, such as 4294967297, gives 0
    // rather than job 1.
    if (strcasecmp(keyword, "jobid") == 0) return to_jobid(str_to_int64(value));
    bool is_unique = strcasecmp(keyword, "ujobid") == 0;
    // The names, in contrast, find only jobs that have a control record now. JcrRef gives back the
    // use when the function ends.
    JcrRef job(is_unique ? get_jcr_by_full_name(value) : find_running_job(value));
    return job ? job->JobId.get() : 0;
}

int exit_status(int32_t letter) {
    // Warnings count as success, and a canceled job as a fatal one. Other letters, such as the '?'
    // of a job without a catalog record, give 3.
    switch (letter) {
    case JS_TERMINATED:
    case JS_WARNINGS: return 0;
    case JS_ERROR: return 1;
    case JS_CANCELED:
    case JS_ERROR_TERMINATED:
    case JS_FATAL_ERROR: return 2;
    default: return 3;
    }
}

// Until that job, or every one (0), is over. False: the console has gone, and nobody waits any more.
bool await_end(const UAContext* ua, JobId_t JobId) {
    JobWatch watch;
    // Asked again after each wake-up, since that may have had another cause. A job that is already
    // over, or never was, ends the wait at once.
    while (has_job(JobId)) {
        if (!watch.wait(descriptor(ua))) return false;
    }
    return true;
}

void wait_for_job(UAContext* ua, JobId_t JobId) {
    // The record is read only after the job's end, so that it shows the final status.
    if (!await_end(ua, JobId)) return;
    JOB_DBR jr;
    jr.JobId = JobId;
    bool known = db_get_job_record(ua->jcr, ua->db, &jr);
    // The access check needs the job's name, which comes from the record.
    if (known && !acl_access_ok(ua, JOB_ACL, jr.Name)) {
        ua->error_msg("ERR: Job was not found\n");
        return;
    }
    int32_t status = known ? jr.JobStatus : '?';
    ua->send_msg("JobId=%i\n", JobId);
    ua->send_msg("JobStatus=%s (%c)\n", job_status_to_str(status), status);
    if (ua->gui || ua->api) ua->send_msg("ExitStatus=%i\n", exit_status(status));
}

} // namespace

int wait_cmd(UAContext* ua, const char*) {
    // The command word alone: wait for all jobs, for which no catalog is needed.
    if (ua->argc == 1) {
        await_end(ua, 0);
        return 1;
    }
    // Only the wait for a mount uses it; 0 stands for no limit.
    int i = find_arg_with_value(ua, "timeout");
    int64 limit = i > 0 ? str_to_int64(ua->argv[i]) : 0;
    if (!open_client_db(ua)) {
        ua->error_msg("ERR: Can't open db\n");
        return 1;
    }
    JobId_t JobId = 0;
    // The first matching keyword decides: "wait mount jobid=5" waits for a mount, "wait jobid=5
    // mount" for job 5.
    for (i = 1; i < ua->argc; i++) {
        auto is = [keyword = ua->argk[i]](const char* name) { return strcasecmp(keyword, name) == 0; };
        if (is("mount")) {
            wait_for_mount(ua, limit);
            return 1;
        }
        if (is("jobid") || is("job") || is("jobname") || is("ujobid")) {
            JobId = job_to_wait_for(ua->argk[i], ua->argv[i]);
            break;
        }
    }
    if (JobId != 0) {
        wait_for_job(ua, JobId);
    } else {
        ua->error_msg("ERR: Job was not found\n");
    }
    return 1;
}

// --- The director itself --------------------------------------------------------------------------------------------

int var_cmd(UAContext* ua, const char* cmd) {
    if (!open_client_db(ua)) return 1;
    // Taken from the line as typed, because the parsed arguments are split at '='. "var  Name"
    // leaves "  Name" here and "Name" after the next step; "var" alone leaves nothing.
    std::string expression = cmd + strcspn(cmd, " \t");
    expression.erase(0, expression.find_first_not_of(" \t"));
    DMSG(100, "Var=%s:\n", expression.c_str());
    POOL_MEM value(PM_FNAME);
    if (!expression.empty()) variable_expansion(ua->jcr, expression.c_str(), value.addr());
    ua->send_msg("%s\n", value.c_str());
    return 1;
}

int use_cmd(UAContext* ua, const char*) {
    // The old handle goes first, so that open_db opens the catalog chosen now. If none is chosen,
    // ua->catalog is unchanged and is opened again.
    close_db(ua);
    if (CAT* catalog = get_catalog_resource(ua)) ua->catalog = catalog;
    if (open_db(ua)) ua->send_msg("Using Catalog name=%s DB=%s\n", ua->catalog->hdr.name, ua->catalog->dbname);
    return 1;
}

int time_cmd(UAContext* ua, const char*) {
    time_t now = time(nullptr);
    tm local;
    char text[MAX_TIME_LENGTH];
    // localtime_r fills a buffer of this call, as localtime's shared one could be overwritten by
    // another thread.
    strftime(text, sizeof(text), "%a %d-%b-%Y %H:%M:%S", localtime_r(&now, &local));
    ua->send_msg("%s\n", text);
    return 1;
}

int reload_cmd(UAContext* ua, const char*) {
    std::vector<std::string> faults;
    if (reload_configEx(&faults)) return 1;
    // Passed through "%s", since a fault may quote text with percent signs from the configuration.
    for (const std::string& fault : faults) ua->error_msg("%s", fault.c_str());
    ua->error_msg("The configuration file has faults: the old configuration stays in force.\n");
    return 0;
}

int memory_cmd(UAContext* ua, const char*) {
    // Comes before the report, so that the report describes the state after the collection.
    garbage_collect_memory();
    list_dir_status_header(ua);
    sm_dump(false, true);
    return 1;
}
