// What the status report says about jobs: those to come, those that run, and the last ones that ended. Everything is
// collected first and sent with no lock held, so a slow console delays no job.
#include "config/res.h"
#include "director/console/reports/next_run.h"
#include "director/console/reports/status.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <map>
#include <string>
#include <strings.h>
#include <vector>

namespace {

// Job types whose runs have no level.
bool has_level(int32_t type) {
    return type != JT_ADMIN && type != JT_RESTORE;
}

// The Jobs that a schedule may start and that the console may see. They live until the command ends.
std::vector<JOB*> visible_jobs(UAContext* ua) {
    // The lock is needed only for the walk through the resources; the callers work with the
    // pointers after it is released. Jobs without a schedule are in the list too, so a caller that
    // reads job->schedule has to test it first.
    std::vector<JOB*> jobs;
    ResLockGuard guard;
    JOB* job;
    foreach_res(job, R_JOB) {
        if (job->enabled && acl_access_ok(ua, JOB_ACL, job->hdr.name)) jobs.push_back(job);
    }
    return jobs;
}

// The value of a numeric argument. One out of range is told to people and replaced; programs know what they ask for.
int number_argument(UAContext* ua, const char* keyword, int fallback, int most, const char* complaint) {
    const char* text = value_of_arg(ua, keyword);
    if (!text) return fallback;
    int64 value = str_to_int64(text);
    // For example, with a fallback of 1 and a most of 500, days=501 gives the complaint and 1 for
    // a person, but 501 for a program. Both 0 and 500 are in range.
    if (ua->api == 0 && (value < 0 || value > most)) {
        ua->send_msg(runtime_format(complaint));
        return fallback;
    }
    // A program's value arrives here unchecked, so it is limited before it is narrowed: 3000000000
    // becomes 2147483647 instead of turning negative.
    return static_cast<int>(std::clamp<int64>(value, INT32_MIN, INT32_MAX));
}

// The length must not be negative, since the cast would make a huge size of it.
std::string ruler(int length) {
    return std::string(static_cast<size_t>(length), '=') + "\n";
}

// --- Scheduled jobs -------------------------------------------------------------------------------------------------

struct sched_entry {
    // The pointers lead into the configuration and are not owned. `pool` and `store` may be null,
    // which the functions of next_run.h accept.
    JOB* job;
    int32_t level;
    int32_t priority;
    utime_t runtime;
    POOL* pool;
    STORE* store;
};

// Collects one entry for each Run line that is due, not for each day: a daily Run appears once,
// with its next time, even when seven days are asked for.
std::vector<sched_entry> plan_runs(UAContext* ua, int days) {
    const char* schedule = value_of_arg(ua, "schedule");
    std::vector<sched_entry> entries;
    for (JOB* job : visible_jobs(ua)) {
        if (schedule && job->schedule && strcasecmp(job->schedule->hdr.name, schedule) != 0) continue;
        utime_t runtime;
        // Each call goes on behind the Run line that the last one found, and null starts at the
        // first. `runtime` has a value only when a line was found, so it is read nowhere but in
        // the body.
        for (RUN* run = nullptr; (run = find_next_run(run, job, runtime, days));) {
            // Worked out anew for each entry, as the storage depends on the Run line as well as on
            // the Job.
            USTORE store;
            get_job_storage(&store, job, run);
            // 0 on the Run line means that it sets no priority: 0 with a Job's 10 gives 10, while
            // 5 with the same Job gives 5.
            int32_t priority = run->Priority != 0 ? run->Priority : job->priority;
            entries.push_back({job, level_of_run(job, run), priority, runtime, pool_of_run(job, run), store.store});
        }
    }
    // Earlier runs come first, and at the same time the lower priority number. The sort is stable,
    // so entries equal in both keep the order of the Jobs and their Run lines.
    std::stable_sort(entries.begin(), entries.end(), [](const sched_entry& a, const sched_entry& b) {
        return a.runtime != b.runtime ? a.runtime < b.runtime : a.priority < b.priority;
    });
    return entries;
}

// The volumes that planned backups would write. Many Jobs share a pool and a storage: these are asked for once.
class NextVolumes {
public:
    std::string of(const sched_entry& entry) {
        // Only a backup has its volume looked up; for other types the column stays empty and the
        // catalog is not asked.
        if (entry.job->type != JT_BACKUP) return "";
        // Inserts an empty text if the pair is new, which is then filled in. A search that found
        // nothing is remembered as well, so "*unknown*" is not looked for again with each further
        // Job.
        auto [place, is_new] = known_.try_emplace({entry.pool, entry.store});
        if (is_new) place->second = look_up(entry);
        return place->second;
    }

private:
    std::string look_up(const sched_entry& entry) {
        JcrRef next(new_dir_jcr());
        DirJcr* jcr = dir(next.get());
        MEDIA_DBR mr;
        // The search relies on the pool and the open catalog that the first call puts in the
        // record, so it runs only if that call succeeded. The last argument keeps it from pruning:
        // a report should not change what it reports on.
        bool found =
            complete_jcr_for_job(jcr, entry.job, entry.pool) && find_volume_for_run(jcr, entry.store, &mr, false);
        // The previous record is let go only now, when the new one has its connection. Released
        // before the search, it could take the connection down, and each search would have to open
        // it again.
        record_ = std::move(next);
        return found ? mr.VolumeName : "*unknown*";
    }

    std::map<std::pair<const POOL*, const STORE*>, std::string> known_;
    JcrRef record_; // of the last search: it keeps the catalog's connection open for the next one
};

// Serves both lists of scheduled jobs; the last column is a volume in one and the name of a
// schedule in the other. Programs get tabs between the columns, since names may contain blanks.
void send_scheduled_row(UAContext* ua, const JOB* job, int32_t level, int32_t priority, const char* when,
                        const char* last_column) {
    const char* level_name = has_level(job->type) ? level_to_str(level) : " ";
    if (ua->api == 0) {
        ua->send_msg("%-14s %-8s %3d  %-18s %-18s %s\n", level_name, job_type_to_str(job->type), priority, when,
                     job->hdr.name, last_column);
    } else {
        ua->send_msg("%-14s\t%-8s\t%3d\t%-18s\t%-18s\t%s\n", level_name, job_type_to_str(job->type), priority, when,
                     job->hdr.name, last_column);
    }
}

} // namespace

void list_scheduled_jobs(UAContext* ua) {
    int days = number_argument(ua, "days", 1, 500, "Ignoring invalid value for days. Max is 500.\n");
    std::vector<sched_entry> entries = plan_runs(ua, days);
    if (ua->api == 0 && !entries.empty()) {
        ua->send_msg("\nScheduled Jobs:\n");
        ua->send_msg("Level          Type     Pri  Scheduled          Job Name           Volume\n");
        ua->send_msg("%s", ruler(83).c_str());
    }
    // One object for all rows, because the answers it remembers are what saves the repeated
    // searches. It ends with the command, so the next report asks the catalog afresh.
    NextVolumes volumes;
    for (const sched_entry& entry : entries) {
        char when[MAX_TIME_LENGTH];
        bstrftime_nc(when, sizeof(when), entry.runtime);
        send_scheduled_row(ua, entry.job, entry.level, entry.priority, when, volumes.of(entry).c_str());
    }
    if (ua->api != 0) return;
    if (entries.empty()) ua->send_msg("No Scheduled Jobs.\n");
    ua->send_msg("====\n");
}

// --- Schedules day by day -------------------------------------------------------------------------------------------

namespace {

// The time of day at which the Run starts first.
utime_t first_start(const RUN* run, utime_t day) {
    // Only the date of `day` matters, as hour, minute and second are all replaced below.
    time_t seconds = day;
    tm local;
    localtime_r(&seconds, &local);
    local.tm_hour = 0;
    // Runs from late to early, so the earliest hour is the last one stored: with 6 and 18 set, 18
    // is written first and then 6. Hour 18 is bit 2 of byte 2. With no hour set it stays 0.
    for (int hour = 23; hour >= 0; hour--) {
        if ((run->hour[hour / 8] >> (hour % 8)) & 1) local.tm_hour = hour;
    }
    local.tm_min = run->minute;
    local.tm_sec = 0;
    // Lets mktime work out whether daylight saving time applies at the new hour; on the day of a
    // change the flag taken from `day` could be wrong for it.
    local.tm_isdst = -1;
    return mktime(&local);
}

utime_t window_start(UAContext* ua) {
    utime_t now = time(nullptr);
    const char* text = value_of_arg(ua, "time");
    if (!text) return now;
    utime_t start = str_to_utime(text);
    // 0 stands for a text that could not be read as a time, and the list then begins now.
    if (start != 0) return start;
    ua->send_msg("Ignoring invalid time.\n");
    return now;
}

} // namespace

void llist_scheduled_jobs(UAContext* ua) {
    int days = number_argument(ua, "days", 10, 3000, "Ignoring invalid value for days. Max is 3000.\n");
    // The limit is for the whole list, not for each Job.
    int limit = number_argument(ua, "limit", 100, 2000, "Ignoring invalid value for limit. Max is 2000.\n");
    utime_t start = window_start(ua);
    const char* schedule = value_of_arg(ua, "schedule");
    const char* name = value_of_arg(ua, "job");
    int rows = 0;
    // Sends at most one row and counts it in `rows`, which all Jobs share. A day on which the Run
    // line is not due leaves the count alone.
    auto list_day = [&](const JOB* job, const RUN* run, utime_t day) {
        if (!is_run_day(run, day)) return;
        // The headings wait for the first row, so an empty list has none. The count must stay on
        // the left: behind the test of the mode it would not be raised for programs, and the limit
        // would never be reached.
        if (rows++ == 0 && ua->api == 0) {
            ua->send_msg("\nScheduled Jobs:\n");
            ua->send_msg("Level          Type     Pri  Scheduled          Job Name           Schedule\n");
            ua->send_msg("%s", ruler(85).c_str());
        }
        char when[MAX_TIME_LENGTH];
        bstrftime_dn(when, sizeof(when), first_start(run, day));
        send_scheduled_row(ua, job, level_of_run(job, run), run->Priority != 0 ? run->Priority : job->priority, when,
                           job->schedule->hdr.name);
    };
    // Rows come out by Job, then by Run line, then by day, and are not sorted by time. A small
    // limit can therefore be used up by the first Jobs.
    for (const JOB* job : visible_jobs(ua)) {
        // The name of a Job has to match exactly, while that of a schedule may differ in case.
        if (!job->schedule || (name && strcmp(job->hdr.name, name) != 0)) continue;
        if (schedule && strcasecmp(job->schedule->hdr.name, schedule) != 0) continue;
        for (const RUN* run = job->schedule->run; run; run = run->next) {
            for (int day = 0; day < days && rows < limit; day++) list_day(job, run, start + day * DAY);
        }
    }
    if (ua->api != 0) return;
    if (rows == 0) ua->send_msg("No Scheduled Jobs.\n");
    ua->send_msg("====\n");
}

// --- Running jobs ---------------------------------------------------------------------------------------------------

namespace {

// `text` must contain exactly one %s and nothing else to fill in. The result is a copy, as the
// buffer ends with the function.
std::string named(const char* text, const char* name) {
    POOL_MEM buffer(PM_MESSAGE);
    Mmsg(buffer, runtime_format(text), name);
    return buffer.c_str();
}

// Texts of the statuses that need nothing but their letter; both the director and the storage daemon report the last
// four.
struct StatusText {
    int32_t letter;
    const char* text;
};
// Kept apart from the next table because status_text also looks up the storage daemon's letter
// here, and that letter must not be read as one of the director's.
constexpr StatusText shared_texts[] = {
    {JS_DATA_COMMITTING, "SD committing Data"},
    {JS_DATA_DESPOOLING, "SD despooling Data"},
    {JS_ATTR_DESPOOLING, "SD despooling Attributes"},
    {JS_ATTR_INSERTING, "Dir inserting Attributes"},
};
constexpr StatusText job_texts[] = {
    {JS_CREATED, "is waiting execution"},
    {JS_RUNNING, "is running"},
    {JS_BLOCKED, "is blocked"},
    {JS_TERMINATED, "has terminated"},
    {JS_WARNINGS, "has terminated with warnings"},
    {JS_ERROR_TERMINATED, "has erred"},
    {JS_ERROR, "has errors"},
    {JS_FATAL_ERROR, "has a fatal error"},
    {JS_DIFFERENCES, "has verify differences"},
    {JS_CANCELED, "has been canceled"},
    {JS_WAIT_STORE_RES, "is waiting on max Storage jobs"},
    {JS_WAIT_CLIENT_RES, "is waiting on max Client jobs"},
    {JS_WAIT_JOB_RES, "is waiting on max Job jobs"},
    {JS_WAIT_MAX_JOBS, "is waiting on max total jobs"},
    {JS_WAIT_PRIORITY, "is waiting for higher priority jobs to finish"},
    {'q', "is waiting for a Shared Storage device"},
};

// Null means that the table lacks the letter, so callers can try one source after another.
template<size_t N>
const char* find_text(const StatusText (&texts)[N], int32_t letter) {
    for (const StatusText& row : texts) {
        if (row.letter == letter) return row.text;
    }
    return nullptr;
}

// A job that both reads and writes is described by the storage it writes to.
std::string waits_on_storage(const STORE* writes, const STORE* reads) {
    const STORE* store = writes ? writes : reads;
    return store ? named("is waiting on Storage \"%s\"", store->hdr.name) : "is waiting on Storage";
}

// The tables answer for the letters with a fixed text; those left to the switch need a name or a
// time from the record. A letter known to neither is shown as it is.
std::string director_status_text(const DirJcr* jcr, int32_t letter) {
    if (const char* text = find_text(job_texts, letter)) return text;
    if (const char* text = find_text(shared_texts, letter)) return text;
    char when[MAX_TIME_LENGTH];
    switch (letter) {
    case JS_WAIT_FD:
        return jcr->client ? named("is waiting on Client %s", jcr->client->hdr.name) : "is waiting on Client";
    case JS_WAIT_SD: return waits_on_storage(jcr->wstore, jcr->rstore);
    case JS_WAIT_START_TIME:
        return named("is waiting for its start time (%s)", bstrftime_ny(when, sizeof(when), jcr->sched_time));
    default: {
        // The letter needs a closing zero to be printed as a text.
        char name[2] = {static_cast<char>(letter), 0};
        return named("is in unknown state %s", name);
    }
    }
}

// What the storage daemon says of the job is more exact, when it says anything.
std::string status_text(const DirJcr* jcr) {
    // Read once, so that the table and the switch judge the same letter even if it changes
    // meanwhile.
    int32_t storage_letter = jcr->SDJobStatus;
    if (const char* text = find_text(shared_texts, storage_letter)) return text;
    const STORE* store = jcr->wstore;
    switch (storage_letter) {
    case JS_WAIT_MOUNT: return "is waiting for a mount request";
    case JS_WAIT_MEDIA: return "is waiting for an appendable Volume";
    case JS_WAIT_FD:
        if (!jcr->client || !store) return "is waiting for Client to connect to Storage daemon";
        return named("is waiting for Client %s to connect to Storage ", jcr->client->hdr.name) + store->hdr.name;
    // Other letters of the storage daemon say nothing that helps here, so the director's own state
    // is shown. A job that the director calls running is thus shown as waiting for a mount while
    // the storage daemon reports that.
    default: return director_status_text(jcr, jcr->getJobStatus());
    }
}

// The caller holds the record's lock and has asked is_visible_job, which makes sure that jcr->job
// is set.
void list_running_job(UAContext* ua, DirJcr* jcr) {
    std::string status = status_text(jcr);
    std::string level = has_level(jcr->getJobType()) ? level_to_str(jcr->getJobLevel()) : "      ";
    // Taking the smaller size matters: resize to 7 alone would fill up a shorter level with zero
    // bytes. "Incremental" becomes "Increme" for programs and is cut again to "Incr" for people.
    level.resize(std::min<size_t>(level.size(), 7));
    if (ua->api == 1) {
        std::string comment = jcr->comment ? jcr->comment : "";
        // Works on a copy, so the job's own comment keeps its blanks.
        bash_spaces(comment.data());
        ua->send_msg("%6d\t%-6s\t%-20s\t%s\t%s\n", jcr->JobId.get(), level.c_str(), jcr->Job, status.c_str(),
                     comment.c_str());
        return;
    }
    char files[EDIT_BUFFER_SIZE], bytes[EDIT_BUFFER_SIZE];
    std::string type = job_type_to_str(jcr->getJobType());
    ua->send_msg("%6d  %-4s %-3s %10s %10s %-17s %s\n", jcr->JobId.get(), type.substr(0, 4).c_str(),
                 level.substr(0, 4).c_str(), edit_uint64_with_commas(jcr->JobFiles, files),
                 edit_uint64_with_suffix(jcr->JobBytes, bytes), jcr->job->hdr.name, status.c_str());
}

} // namespace

bool is_visible_job(UAContext* ua, JCR* jcr) {
    if (jcr->JobId == 0 || dir(jcr)->is_wjcr) return false; // the writing half of a copy goes with the other one
    // Null while the record is not filled in yet; such a job is left out until a later report.
    const JOB* job = dir(jcr)->job;
    return job && acl_access_ok(ua, JOB_ACL, job->hdr.name);
}

void list_running_jobs(UAContext* ua) {
    HeldOutput held(ua); // a walk holds each job's record, which its end would have to wait for
    if (ua->api == 0) ua->send_msg("\nRunning Jobs:\n");
    // The first walk only counts and names the connected consoles. It decides whether a table
    // follows, before any heading of it is written.
    int count = 0;
    JCR* jcr;
    foreach_jcr(jcr) {
        if (jcr->JobId != 0) {
            // The writing half adds 0, so a copy counts as one job.
            count += !dir(jcr)->is_wjcr;
        } else if (jcr->is_JobType(JT_CONSOLE) && ua->api == 0) {
            char when[MAX_TIME_LENGTH];
            ua->send_msg("Console connected at %s\n", bstrftime_nc(when, sizeof(when), jcr->start_time));
        }
    }
    // Each walk has to be closed before the next begins or the function returns.
    endeach_jcr(jcr);
    if (count == 0) {
        if (ua->api == 0) ua->send_msg("No Jobs running.\n====\n");
        return;
    }
    if (ua->api == 0) {
        ua->send_msg(" JobId  Type Level     Files     Bytes  Name              Status\n");
        ua->send_msg("%s", ruler(70).c_str());
    }
    foreach_jcr(jcr) {
        // Keeps the job's thread from changing the record while its row is put together.
        MutexGuard guard(jcr->mutex);
        if (is_visible_job(ua, jcr)) list_running_job(ua, dir(jcr));
    }
    endeach_jcr(jcr);
    if (ua->api == 0) ua->send_msg("====\n");
}

// --- Terminated jobs ------------------------------------------------------------------------------------------------

void list_terminated_jobs(UAContext* ua) {
    std::vector<s_last_job> jobs;
    lock_last_jobs_list();
    // Copies whole entries, as a job that ends after the unlock may change the list while the rows
    // are still being sent.
    for (const s_last_job* job : items_of<s_last_job>(last_jobs)) jobs.push_back(*job);
    unlock_last_jobs_list();
    if (jobs.empty()) {
        if (ua->api == 0) ua->send_msg("No Terminated Jobs.\n");
        return;
    }
    if (ua->api == 0) {
        ua->send_msg("\nTerminated Jobs:\n");
        ua->send_msg(" JobId  Level    Files      Bytes   Status   Finished        Name \n");
        ua->send_msg("%s", ruler(68).c_str());
    }
    for (const s_last_job& job : jobs) {
        // An entry holds the name of the run, so the Job's name is taken out of it for the access
        // list.
        if (!acl_access_ok(ua, JOB_ACL, job_name_of(job.Job).c_str())) continue;
        // The finished line is passed as an argument and not as the format, since a '%' in a name
        // would otherwise be taken for a directive.
        ua->send_msg("%s", finished_job_line(job, ua->api == 1, level_to_str).c_str()); // levels as a Job names them
    }
    if (ua->api == 0) ua->send_msg("\n");
}
