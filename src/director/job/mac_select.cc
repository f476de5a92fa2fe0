// Which earlier backups a copy or migration job works on: one that it was given, or those that its Job's selection type
// finds in the read pool. The job takes the last one itself and starts one more job for each of the others.
#include <regex.h>

#include <algorithm>
#include <ctime>
#include <set>
#include <string>
#include <vector>

#include "cats/job_times.h"
#include "director/console/console.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/pattern.h"

namespace {

// Turns a Job's numeric selection type into an ordered list of JobIds by querying the catalog, and
// ends with one of them in jcr->TargetJobId and its record in previous_jr. getJob_to_migrate()
// skips the search if a target is already set; otherwise Selection::find() switches on these
// numbers to a finder that fills an Ids. The ids are then checked as integers and filtered without
// changing their order, since the position decides which job handles which id. An empty list
// counts as success, while false means that a fatal message is out.
enum SelectionType : int32_t {
    SMALLEST_VOLUME = 1,
    OLDEST_VOLUME = 2,
    POOL_OCCUPANCY = 3,
    POOL_TIME = 4,
    POOL_UNCOPIED_JOBS = 5,
    CLIENTS = 6,
    VOLUMES = 7,
    JOBS = 8,
    SQL_QUERY = 9,
};

// A macro, so that it merges with the literals beside it, even inside the constexpr table
// name_kinds. The statement around it must have the table Job in reach under that name.
#define BACKUPS "Job.Type IN ('B','C') AND Job.JobStatus IN ('T','W')"

// --- Lists of ids ---------------------------------------------------------------------------------------------------

// Ids in the order of the rows that brought them first.
class Ids {
public:
    void add(const char* id) {
        if (known_.insert(id).second) all_.push_back(id);
    }
    bool empty() const { return all_.empty(); }
    size_t size() const { return all_.size(); }
    const std::string& operator[](size_t i) const { return all_[i]; }
    const std::vector<std::string>& all() const { return all_; }
    // An empty list gives "", which would make the SQL "IN ()" invalid, so callers check empty()
    // before they build a statement from it.
    std::string text() const { // "3,1,7"
        std::string text;
        for (const std::string& id : all_) text += (text.empty() ? "" : ",") + id;
        return text;
    }
    template<class Condition>
    void remove_if(Condition condition) {
        // Keeps the order of the ids that stay. known_ isn't touched, so an id removed here can't
        // come back through add().
        std::erase_if(all_, condition);
    }

private:
    std::vector<std::string> all_;
    std::set<std::string> known_;
};

// Reads the first column only. The statements here select Job.StartTime as a second one because
// they sort by it under DISTINCT. The null check has to come before add(), which makes a
// std::string from the pointer.
int take_id(void* context, int, char** row) {
    if (!row[0]) return 1;
    static_cast<Ids*>(context)->add(row[0]);
    return 0;
}

// Skips a NULL name and goes on. The set sorts the names and drops duplicates, so find_by_names()
// works through them in the order of their text.
int take_name(void* context, int, char** row) {
    if (row[0]) static_cast<std::set<std::string>*>(context)->insert(row[0]);
    return 0;
}

// The selection of one job. A function that fails has left a fatal message.
class Selection {
public:
    // escaped() already uses jcr_ while pool_name_ is being initialized, and the name comes from
    // pool_. Members are initialized in the order of their declaration, so both must stay declared
    // before pool_name_. The job needs a read pool by now, as pool_ is dereferenced.
    explicit Selection(DirJcr* jcr)
        : jcr_(jcr), job_(jcr->job), pool_(jcr->rpool), pool_name_(escaped(pool_->hdr.name)),
          action_(jcr->get_ActionName(false)), operation_(jcr->get_OperationName()) {}

    // False: the selection has failed. `jobs` stays empty when there is nothing to do.
    bool find(Ids& jobs);

private:
    std::string escaped(const char* text) { return EscapedText(jcr_, jcr_->db, text).c_str(); }
    template<class T>
    bool query(const std::string& statement, DB_RESULT_HANDLER* handler, T& context) {
        // The handler gets the context as a bare void*, so the compiler can't check the pair:
        // take_id needs an Ids, db_int64_handler a db_int64_ctx.
        if (db_sql_query(jcr_->db, statement.c_str(), handler, &context)) return true;
        Jmsg(jcr_, M_FATAL, 0, "SQL failed. ERR=%s\n", db_strerror(jcr_->db));
        return false;
    }
    // Only informs. Callers return true after it, because an empty selection is no failure.
    void nothing(const char* what) { Jmsg(jcr_, M_INFO, 0, "No %s found to %s.\n", what, action_); }

    std::string not_copied() const;
    std::string not_copied_condition() const;
    bool find_on_volumes(const Ids& volumes, const char* kind, Ids& jobs);
    bool find_on_one_volume(const char* order, const char* kind, Ids& jobs);
    bool find_beyond_limit(Ids& jobs);
    bool find_old(Ids& jobs);
    bool find_uncopied(Ids& jobs);
    bool find_by_names(SelectionType type, Ids& jobs);
    bool drop_unmatched(std::set<std::string>& names);
    bool find_by_query(Ids& jobs);
    bool drop_unusable(Ids& jobs);

    DirJcr* jcr_;
    const JOB* job_;
    const POOL* pool_;
    std::string pool_name_;
    const char* action_;
    const char* operation_;
};

// --- By volumes -----------------------------------------------------------------------------------------------------

const std::string written_volumes = "VolStatus IN ('Full','Used','Error') AND Media.Enabled=1 AND "
                                    "Media.PoolId=Pool.PoolId AND Pool.Name='";

// Needs at least one volume, which both callers make sure of. DISTINCT lists a job once even if it
// lies on several of the volumes, and the oldest start comes first. `kind` is in the singular, as
// the message adds the "s".
bool Selection::find_on_volumes(const Ids& volumes, const char* kind, Ids& jobs) {
    std::string statement = "SELECT DISTINCT Job.JobId,Job.StartTime FROM JobMedia,Job WHERE JobMedia.JobId=Job.JobId "
                            "AND JobMedia.MediaId IN (" +
                            volumes.text() + ") AND " BACKUPS + not_copied_condition() + " ORDER BY Job.StartTime";
    if (!query(statement, take_id, jobs)) return false;
    if (jobs.empty()) nothing((std::string(kind) + "s").c_str());
    return true;
}

// The first one that still holds something to do.
bool Selection::find_on_one_volume(const char* order, const char* kind, Ids& jobs) {
    Ids volume;
    // The join with Job and the copy condition decide which volumes count at all. Without them a
    // copy job could get the same finished volume at each run: if volume 4 is the smallest but all
    // its jobs have been copied, the query passes it over and gives the next one, say 9.
    std::string statement =
        "SELECT Media.MediaId FROM Media,Pool,JobMedia,Job WHERE JobMedia.MediaId=Media.MediaId AND "
        "Job.JobId=JobMedia.JobId AND " BACKUPS " AND " +
        written_volumes + pool_name_ + "'" + not_copied_condition() + " ORDER BY " + order + " ASC LIMIT 1";
    if (!query(statement, take_id, volume)) return false;
    if (!volume.empty()) return find_on_volumes(volume, kind, jobs);
    nothing(kind);
    return true;
}

// The oldest jobs, until the pool is down to its low mark.
bool Selection::find_beyond_limit(Ids& jobs) {
    db_int64_ctx occupied;
    // The inner DISTINCT makes a job that is spread over three volumes count once. Volumes in
    // 'Append' add to the occupancy here, though written_volumes leaves them out when jobs are
    // chosen.
    std::string sum = "SELECT SUM(JobBytes) FROM Job WHERE JobId IN (SELECT DISTINCT Job.JobId FROM Pool,Job,Media,"
                      "JobMedia WHERE Pool.Name='" +
                      pool_name_ +
                      "' AND Media.PoolId=Pool.PoolId AND VolStatus IN ('Full','Used','Error','Append') AND "
                      "Media.Enabled=1 AND " BACKUPS " AND JobMedia.JobId=Job.JobId AND JobMedia.MediaId=Media.MediaId "
                      "AND Job.PoolId=Media.PoolId)";
    Ids volumes, candidates;
    if (!query(sum, db_int64_handler, occupied)) return false;
    // SUM over no rows is NULL and not 0, so the count is checked before the value. Below the high
    // mark `volumes` stays empty, which ends in the same message as a pool without written
    // volumes.
    bool full = occupied.count > 0 && occupied.value >= pool_->migrationhighbytes;
    if (full &&
        !query("SELECT MediaId FROM Media,Pool WHERE " + written_volumes + pool_name_ + "' ORDER BY LastWritten ASC",
               take_id, volumes)) {
        return false;
    }
    if (volumes.empty()) {
        nothing("Volumes");
        return true;
    }
    if (!find_on_volumes(volumes, "Volume", candidates)) return false;
    for (const std::string& JobId : candidates.all()) {
        db_int64_ctx bytes;
        if (!query("SELECT JobBytes FROM Job WHERE JobId=" + JobId, db_int64_handler, bytes)) return false;
        jobs.add(JobId.c_str());
        // The job that brings the pool to the low mark is still included. With a high mark of 100,
        // a low mark of 60, 120 occupied and jobs of 30, 20 and 40, the rest goes 90, 70, 30, and
        // all three are chosen. If the candidates run out first, all of them are taken.
        occupied.value -= bytes.value;
        if (occupied.value <= pool_->migrationlowbytes) break;
    }
    return true;
}

// migrationtime is in seconds: 604800 selects jobs that ended at least seven days ago. The end of
// the job counts for the limit, its start for the order. One volume in a listed state is enough
// for a job to qualify.
bool Selection::find_old(Ids& jobs) {
    char limit[MAX_TIME_LENGTH];
    bstrutime(limit, sizeof(limit), time(nullptr) - pool_->migrationtime);
    std::string statement = "SELECT DISTINCT Job.JobId,Job.StartTime FROM Pool,Job,Media,JobMedia WHERE Pool.Name='" +
                            pool_name_ +
                            "' AND Media.PoolId=Pool.PoolId AND VolStatus IN ('Full','Used','Error') AND "
                            "Media.Enabled=1 AND " BACKUPS " AND JobMedia.JobId=Job.JobId AND "
                            "JobMedia.MediaId=Media.MediaId AND Job.PoolId=Media.PoolId AND Job.RealEndTime<='" +
                            limit + "' ORDER BY Job.StartTime";
    if (!query(statement, take_id, jobs)) return false;
    if (jobs.empty()) nothing("Volumes");
    return true;
}

// --- By jobs --------------------------------------------------------------------------------------------------------

// A copy is as old as its backup: where its time would be over, it would be pruned and made anew again and again.
std::string Selection::not_copied() const {
    // Only a copy that ended well counts, so a job whose copy failed is chosen again. The test
    // PriorJobId!=0 also keeps NULL out of the list; a single NULL there would make NOT IN true
    // for no job.
    std::string condition =
        " AND Job.JobFiles>0 AND Job.JobId NOT IN (SELECT PriorJobId FROM Job WHERE Type IN ('B','C') "
        "AND Job.JobStatus IN ('T','W') AND PriorJobId!=0)";
    // An override for this run outranks the Job's next pool, and that outranks the read pool's.
    // The age limit is added only if the resulting pool prunes by itself: with a retention of 30
    // days, a backup 40 days old is left out.
    const POOL* next = job_->nextpool ? job_->nextpool : pool_->nextpool;
    if (jcr_->run_next_pool_override) next = jcr_->next_pool;
    if (!next || !next->autoprune) return condition;
    return condition + " AND NOT " + is_older_than(time(nullptr) - next->volumeretention);
}

// Takes type 'B' alone, so copies aren't copied in turn. It calls not_copied() directly, which
// means that CopySame has no influence here.
bool Selection::find_uncopied(Ids& jobs) {
    if (!jcr_->is_JobType(JT_COPY)) {
        Jmsg(jcr_, M_FATAL, 0, "Selection Type 'pooluncopiedjobs' only applies to Copy Jobs");
        return false;
    }
    std::string statement = "SELECT DISTINCT Job.JobId,Job.StartTime FROM Job,Pool WHERE Pool.Name='" + pool_name_ +
                            "' AND Pool.PoolId=Job.PoolId AND Job.Type='B' AND Job.JobStatus IN ('T','W')" +
                            not_copied() + " ORDER BY Job.StartTime";
    if (db_sql_query(jcr_->db, statement.c_str(), take_id, &jobs)) return true;
    Jmsg(jcr_, M_FATAL, 0, "SQL to get uncopied jobs failed. ERR=%s\n", db_strerror(jcr_->db));
    return false;
}

// A copy job leaves out what has been copied, or copies it once more for some weeks, as its Job says.
std::string Selection::not_copied_condition() const {
    if (!jcr_->is_JobType(JT_COPY)) return "";
    if (job_->CopySame == 0) return not_copied();
    if (job_->CopySame != 1 || job_->RecopyType == 0) return "";
    constexpr int DAYS = 7; // of a week, in which the time is given
    const std::string copied = "(SELECT PriorJobId FROM Job WHERE Type IN ('B','C') AND JobStatus IN ('T','W'))";
    // Jobs without a copy pass at any age; those with one pass only while their start is recent
    // enough. A RecopyTime of 2 gives 2 * 7 = 14 days. The widening to int64 comes before the
    // multiplication, so a large setting can't overflow.
    return " AND (Job.JobId NOT IN " + copied + " OR (Job.JobId IN " + copied +
           " AND TO_DAYS(NOW())-TO_DAYS(Job.StartTime)<=" + std::to_string(int64{job_->RecopyTime} * DAYS) + "))";
}

struct NameKind {
    SelectionType type;
    const char* name;
    const char* names; // the pool's name follows
    const char* jobs;  // the name and, but for volumes, the pool's name follow
};
// A new kind needs a row here and a case in Selection::find(). Both statements must end in "=",
// because find_by_names() appends a quoted name directly.
constexpr NameKind name_kinds[] = {
    {CLIENTS, "Client",
     "SELECT DISTINCT Client.Name FROM Client,Pool,Job WHERE Job.ClientId=Client.ClientId AND Job.PoolId=Pool.PoolId "
     "AND Pool.Name=",
     "SELECT DISTINCT Job.JobId,Job.StartTime FROM Job,Pool,Client WHERE Job.PoolId=Pool.PoolId AND "
     "Job.ClientId=Client.ClientId AND " BACKUPS " AND Client.Name="},
    {VOLUMES, "Volume",
     "SELECT DISTINCT VolumeName FROM Media,Pool WHERE VolStatus IN ('Full','Used','Error') AND Media.Enabled=1 AND "
     "Media.PoolId=Pool.PoolId AND Pool.Name=",
     "SELECT DISTINCT Job.JobId,Job.StartTime FROM Media,JobMedia,Job WHERE Media.MediaId=JobMedia.MediaId AND "
     "JobMedia.JobId=Job.JobId AND Media.Enabled=1 AND " BACKUPS " AND Media.VolumeName="},
    {JOBS, "Job", "SELECT DISTINCT Job.Name FROM Job,Pool WHERE Job.PoolId=Pool.PoolId AND Pool.Name=",
     "SELECT DISTINCT Job.JobId,Job.StartTime FROM Job,Pool WHERE Job.PoolId=Pool.PoolId AND " BACKUPS
     " AND Job.Name="},
};

// Leaves the names that the Job's pattern matches.
bool Selection::drop_unmatched(std::set<std::string>& names) {
    regex_t pattern;
    if (int error = compile_pattern(&pattern, job_->selectionpattern, REG_EXTENDED)) {
        char reason[500];
        regerror(error, &pattern, reason, sizeof(reason));
        Jmsg(jcr_, M_FATAL, 0, "Could not compile regex pattern \"%s\" ERR=%s\n", job_->selectionpattern, reason);
        return false;
    }
    // The pattern may match anywhere in a name: "web" keeps both "web1" and "old-web", while
    // "^web$" keeps only "web". regfree() has to wait until this is done, since the lambda uses
    // the compiled pattern by reference.
    std::erase_if(names,
                  [&pattern](const std::string& name) { return regexec(&pattern, name.c_str(), 0, nullptr, 0) != 0; });
    regfree(&pattern);
    return true;
}

bool Selection::find_by_names(SelectionType type, Ids& jobs) {
    // The result is dereferenced unchecked, so `type` must have a row in name_kinds. find() passes
    // only the three that do.
    const NameKind& kind = *std::find_if(std::begin(name_kinds), std::end(name_kinds),
                                         [type](const NameKind& row) { return row.type == type; });
    if (!job_->selectionpattern) {
        Jmsg(jcr_, M_FATAL, 0, "No %s %s selection pattern specified.\n", operation_, kind.name);
        return false;
    }
    std::set<std::string> names;
    const std::string pool = "'" + pool_name_ + "'";
    if (!db_sql_query(jcr_->db, (kind.names + pool).c_str(), take_name, &names)) {
        Jmsg(jcr_, M_FATAL, 0, "SQL to get %s failed. ERR=%s\n", kind.name, db_strerror(jcr_->db));
        return false;
    }
    if (names.empty()) {
        Jmsg(jcr_, M_INFO, 0, "Query of Pool \"%s\" returned no Jobs to %s.\n", pool_->hdr.name, action_);
        return true;
    }
    if (!drop_unmatched(names)) return false;
    if (names.empty()) {
        Jmsg(jcr_, M_INFO, 0, "Regex pattern matched no Jobs to %s.\n", action_);
        return true;
    }
    // The statement for volumes doesn't join Pool, so naming Pool.Name there would be an SQL
    // error. For a client "web1" and a pool "Disk" the end reads: Client.Name='web1' AND
    // Pool.Name='Disk' ORDER BY Job.StartTime.
    const std::string rest =
        (type == VOLUMES ? "" : " AND Pool.Name=" + pool) + not_copied_condition() + " ORDER BY Job.StartTime";
    // Start times are in order within one name only; the names follow each other alphabetically,
    // so the last id needn't be the newest job. A job that turns up under two volumes is kept
    // once, at its first place.
    for (const std::string& name : names) {
        if (!query(kind.jobs + ("'" + escaped(name.c_str()) + "'") + rest, take_id, jobs)) return false;
    }
    if (jobs.empty()) nothing((std::string(kind.name) + "s").c_str());
    return true;
}

// The Job's pattern is run as a whole SQL statement here. Its first column must be the JobId, its
// own ORDER BY decides the order, and neither the read pool nor the copy condition is added.
bool Selection::find_by_query(Ids& jobs) {
    if (job_->selectionpattern) return query(job_->selectionpattern, take_id, jobs);
    Jmsg(jcr_, M_FATAL, 0, "No %s SQL selection pattern specified.\n", operation_);
    return false;
}

// --- The result -----------------------------------------------------------------------------------------------------

// The jobs that other copies and migrations have chosen and not finished yet.
std::set<std::string> taken_by_others(const DirJcr* own) {
    std::set<std::string> taken;
    JCR* record;
    foreach_jcr(record) {
        bool chooses = record->is_JobType(JT_COPY) || record->is_JobType(JT_MIGRATE);
        if (record == own || !chooses) continue;
        // `position` points into the other job's own string, so its lock is held until the list
        // has been read to the end.
        record->lock();
        const char* position = record->JobIds ? record->JobIds : "";
        // Ids are compared as text later on; to_string() gives them the plain decimal form.
        for (uint32_t JobId; get_next_jobid_from_list(&position, &JobId) > 0;) taken.insert(std::to_string(JobId));
        record->unlock();
    }
    endeach_jcr(record);
    return taken;
}

// What no job could read again and again at each run: objects in a cloud, and jobs that have written nothing or haven't
// ended well, which only a query of the administrator's own finds.
bool Selection::drop_unusable(Ids& jobs) {
    // Without this, the statements below would contain "IN ()".
    if (jobs.empty()) return true;
    Ids usable, in_cloud;
    const std::string those = "SELECT JobId FROM Job WHERE JobId IN (" + jobs.text() + ") AND BackupLocation ";
    if (!query(those + "IN (2,3)", take_id, in_cloud) ||
        !query(those + "NOT IN (2,3) AND " BACKUPS
                       " AND EXISTS (SELECT 1 FROM JobMedia WHERE JobMedia.JobId=Job.JobId)",
               take_id, usable)) {
        return false;
    }
    if (!in_cloud.empty()) {
        Jmsg(jcr_, M_INFO, 0, "JobIds %s lie in a cloud and are left there.\n", in_cloud.text().c_str());
    }
    // `usable` comes back in no defined order, so it serves only as a set to filter `jobs`, which
    // keeps its own. From "3,1,7", with 1 in the cloud and 7 taken by another job, "3" remains.
    std::set<std::string> keep(usable.all().begin(), usable.all().end());
    for (const std::string& JobId : taken_by_others(jcr_)) keep.erase(JobId);
    jobs.remove_if([&keep](const std::string& JobId) { return !keep.contains(JobId); });
    return true;
}

bool Selection::find(Ids& jobs) {
    bool found;
    // The switch is on the plain number, because the configured value may be none of the
    // enumerators; it then ends in the default case.
    switch (int32_t type = job_->selectiontype) {
    case SMALLEST_VOLUME: found = find_on_one_volume("VolBytes", "Smallest Volume", jobs); break;
    case OLDEST_VOLUME: found = find_on_one_volume("LastWritten", "Oldest Volume", jobs); break;
    case POOL_OCCUPANCY: found = find_beyond_limit(jobs); break;
    case POOL_TIME: found = find_old(jobs); break;
    case POOL_UNCOPIED_JOBS: found = find_uncopied(jobs); break;
    case CLIENTS:
    case VOLUMES:
    case JOBS: found = find_by_names(static_cast<SelectionType>(type), jobs); break;
    case SQL_QUERY: found = find_by_query(jobs); break;
    default: Jmsg(jcr_, M_FATAL, 0, "Unknown %s Selection Type.\n", operation_); return false;
    }
    if (!found) return false;
    // This must come before drop_unusable(), which puts the ids unquoted into its SQL. One bad id
    // fails the whole selection.
    for (const std::string& JobId : jobs.all()) {
        if (is_an_integer(JobId.c_str())) continue;
        Jmsg(jcr_, M_FATAL, 0, "Invalid JobId found.\n");
        return false;
    }
    return drop_unusable(jobs);
}

// Starts the jobs for all but the last. Those at maximumspawnedjobs and beyond wait for a later run.
void start_others(DirJcr* jcr, const Ids& jobs) {
    // `jobs` must not be empty, or the unsigned subtraction would wrap around to a huge number.
    const size_t others = jobs.size() - 1;
    // The job itself counts towards the maximum. With 5 ids and a maximum of 3, others is 4 and
    // started is min(4, 2) = 2: ids 0 and 1 get jobs, id 4 is the caller's, and 2 are reported as
    // left. A maximum of 0 or less works like 1.
    const size_t started = std::min<size_t>(others, std::max(jcr->job->maximumspawnedjobs, 1) - 1);
    for (size_t i = 0; i < started; i++) {
        jcr->TargetJobId = to_jobid(str_to_int64(jobs[i].c_str()));
        start_mac_job(jcr);
    }
    if (started == others) return;
    Jmsg(jcr, M_WARNING, 0, "%u JobIds are left for the next run: Maximum Spawned Jobs is %d.\n",
         static_cast<uint32_t>(others - started), jcr->job->maximumspawnedjobs);
}

} // namespace

// Returns -1 after a fatal message, 0 if there is nothing to do, and 1 when previous_jr holds the
// record of the chosen job.
int getJob_to_migrate(DirJcr* jcr) {
    if (jcr->TargetJobId == 0) {
        Ids jobs;
        if (!Selection(jcr).find(jobs)) return -1;
        const char* action = jcr->get_ActionName(false);
        if (jobs.empty()) {
            Jmsg(jcr, M_INFO, 0, "No JobIds found to %s.\n", action);
            return 0;
        }
        Jmsg(jcr, M_INFO, 0, "The following %u JobId%s chosen to be %s: %s\n", static_cast<uint32_t>(jobs.size()),
             jobs.size() == 1 ? " was" : "s were", jcr->get_ActionName(true), jobs.text().c_str());
        // Has to run before the next line: it overwrites TargetJobId for each job that it starts,
        // and only afterwards may the job set its own.
        start_others(jcr, jobs);
        jcr->TargetJobId = to_jobid(str_to_int64(jobs[jobs.size() - 1].c_str()));
    }
    hold_earlier_jobs(jcr, std::to_string(jcr->TargetJobId).c_str());
    // Starts from an empty record, so that JobId alone identifies the one to look up and nothing
    // remains of an earlier use.
    jcr->previous_jr = JOB_DBR();
    jcr->previous_jr.JobId = jcr->TargetJobId;
    if (!db_get_job_record(jcr, jcr->db, &jcr->previous_jr)) {
        Jmsg(jcr, M_FATAL, 0, "Could not get job record for JobId %u to %s. ERR=%s", jcr->TargetJobId,
             jcr->get_ActionName(false), db_strerror(jcr->db));
        return -1;
    }
    Jmsg(jcr, M_INFO, 0, "%s using JobId=%u Job=%s\n", jcr->get_OperationName(), jcr->previous_jr.JobId,
         jcr->previous_jr.Job);
    return 1;
}
