// Questions about earlier jobs: since when an Incremental or a Differential saves changes, what a verify compares with,
// which base jobs there are. Which jobs together hold a client's state is told by client_state.cc.
#include <cstring>
#include <ctime>

#include "cats/client_state.h"
#include "cats/jobs.h"
#include "cats/rows.h"
#include "lib/core/times.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

namespace {

constexpr char successful[] = "JobStatus IN ('T','W')";
constexpr char never[] = "0000-00-00 00:00:00";

bool query_failed(B_DB* db, const char* what) {
    Mmsg(db->errmsg, "Query error for %s time request: ERR=%s\nCMD=%s\n", what, sql_strerror(db), db->cmd);
    return false;
}

// What fetch_start_time reads.
constexpr char start_columns[] = "SELECT StartTime, Job, Comment, JobTDate, EndTime FROM Job WHERE";

// The newest successful job of the levels ("'F','D'") with the record's type, name, client and file set. What began while
// the clock was ahead isn't the newest any more once a Full stands behind it.
void build_last_job_query(JCR* jcr, B_DB* db, const JOB_DBR* jr, const char* levels) {
    EscapedText name(jcr, db, jr->Name);
    POOL_MEM same(PM_MESSAGE);
    Mmsg(same,
         "%s AND Type='%c' AND Name='%s' AND ClientId=%u AND FileSetId=%u AND %s AND (Level<>'X' OR "
         "JobMissingFiles=0)",
         successful, jr->JobType, name.c_str(), jr->ClientId, jr->FileSetId, HOLDS_STATE);
    Mmsg(db->cmd,
         "%s %s AND Level IN (%s) AND JobTDate>=(SELECT IFNULL(MAX(JobTDate),0) FROM Job WHERE %s AND Level='F') ORDER "
         "BY StartTime DESC, JobId DESC LIMIT 1",
         start_columns, same.c_str(), levels, same.c_str());
}

// Whether a restore finds in the newest state whatever the next Incremental or Differential leaves out as unchanged.
// If not, only a Full will do, and the handle's message says why.
bool is_state_good(JCR* jcr, B_DB* db, const JOB_DBR* jr) {
    ClientState state;
    const StateQuestion newest = {.ClientId = jr->ClientId, .FileSetId = jr->FileSetId};
    if (!db_get_client_state(jcr, db, newest, &state) || state.jobs.empty()) {
        return true; // a failure meets the next question as well
    }
    if (state.broken != 0) {
        Mmsg(db->errmsg, "Backups that the last one builds on have been removed.\n");
        return false;
    }
    // The clock was ahead then, nobody knows how far: what has changed since can't be told by its time. One of the two times
    // alone may lie in the future: a clock text in the hour that comes twice, or a stamp behind such a backup.
    db_int64_ctx future;
    const utime_t soon = time(nullptr) + CLOCK_TOLERANCE;
    const std::string later = "SELECT COUNT(*) FROM Job WHERE JobId IN (" + list_of(state.jobs) + ") AND JobTDate>" +
                              std::to_string(soon) + " AND StartTime>'" + DateText(soon).c_str() + "'";
    if (db_sql_query(db, later.c_str(), db_int64_handler, &future) && future.value > 0) {
        Mmsg(db->errmsg, "The last backup began in the future: the clock has been set back since.\n");
        return false;
    }
    // The file set was changed and changed back: this definition's own Full isn't the one that the state begins with.
    db_int64_ctx FileSetId;
    const std::string query = "SELECT FileSetId FROM Job WHERE JobId=" + std::to_string(state.jobs[0]);
    if (!db_sql_query(db, query.c_str(), db_int64_handler, &FileSetId) || FileSetId.count == 0 ||
        FileSetId.value == jr->FileSetId) {
        return true;
    }
    Mmsg(db->errmsg, "The FileSet has been changed since the last Full backup.\n");
    return false;
}

// The catalog's texts are the director's local time. When its time zone has changed since, they may read hours later than
// the job was, and what changed in these hours would be in no backup: JobTDate, the time of the end, tells.
void correct_start_time(POOLMEM** stime, uint64 end, const char* end_text) {
    // Time zones differ by quarters of an hour, 26 hours at most. JobTDate may be some seconds off.
    constexpr int64 LEAST_SHIFT = 900, LARGEST_SHIFT = 26 * 3600;
    const int64 shift = str_to_utime(end_text) - static_cast<int64>(end);
    const utime_t start = str_to_utime(*stime);
    if (end == 0 || start == 0 || shift < LEAST_SHIFT || shift > LARGEST_SHIFT) return;
    char text[MAX_TIME_LENGTH];
    pm_strcpy(*stime, bstrutime(text, sizeof(text), start - shift));
}

// Runs the query in db->cmd. `none` is the reason when no job is found. `end`: gets the job's JobTDate.
bool fetch_start_time(JCR* jcr, B_DB* db, POOLMEM** stime, char* job, const char* none, uint64* end = nullptr) {
    if (!QUERY_DB(jcr, db, db->cmd)) {
        pm_strcpy(*stime, "");
        return query_failed(db, "start");
    }
    {
        ResultGuard result(db);
        SQL_ROW row = sql_fetch_row(db);
        if (!row) {
            if (none) {
                Mmsg(db->errmsg, "%s", none);
            } else {
                Mmsg(db->errmsg, "No Job record found: ERR=%s\nCMD=%s\n", sql_strerror(db), db->cmd);
            }
            return false;
        }
        pm_strcpy(*stime, row[0] ? row[0] : "");
        bstrncpy(job, name_at_client(row[1] ? row[1] : "", row[2]).c_str(), MAX_NAME_LENGTH);
        uint64 JobTDate;
        read_row(row + 3, JobTDate);
        correct_start_time(stime, JobTDate, row[4]);
        if (end) *end = JobTDate;
    }
    DMSG(100, "Got start time: %s, job: %s\n", *stime, job);
    return true;
}

// Another Job may have saved the same files at the same time, and have ended later: a restore takes from it what it had
// read before this one's last backup saw a newer version. So changes count from that job's start on.
bool begin_with_overlapping_job(JCR* jcr, B_DB* db, const JOB_DBR* jr, uint64 end, POOLMEM** stime) {
    Mmsg(db->cmd,
         "SELECT MIN(StartTime) FROM Job WHERE %s AND Type='B' AND Level IN ('F','D','I') AND ClientId=%u AND "
         "FileSetId=%u AND JobTDate>%llu AND StartTime<'%s'",
         successful, jr->ClientId, jr->FileSetId, end, *stime);
    if (!QUERY_DB(jcr, db, db->cmd)) return query_failed(db, "start");
    ResultGuard result(db);
    SQL_ROW row = sql_fetch_row(db);
    if (row && row[0]) pm_strcpy(*stime, row[0]);
    return true;
}

constexpr char no_full[] = "No prior Full backup Job record found.\n";

} // namespace

// --- Start times

bool db_find_job_start_time(JCR* jcr, B_DB* db, JOB_DBR* jr, POOLMEM** stime, char* job) {
    CatalogLock lock(db);
    pm_strcpy(*stime, never);
    *job = 0;
    if (jr->JobId != 0) {
        Mmsg(db->cmd, "%s JobId=%u", start_columns, jr->JobId);
        return fetch_start_time(jcr, db, stime, job, nullptr);
    }
    if (jr->JobLevel != L_DIFFERENTIAL && jr->JobLevel != L_INCREMENTAL) {
        Mmsg(db->errmsg, "Unknown level=%d\n", jr->JobLevel);
        return false;
    }
    if (!is_state_good(jcr, db, jr)) return false;
    uint64 end = 0;
    build_last_job_query(jcr, db, jr, "'F'");
    if (jr->JobLevel == L_DIFFERENTIAL) {
        return fetch_start_time(jcr, db, stime, job, nullptr, &end) &&
               begin_with_overlapping_job(jcr, db, jr, end, stime);
    }

    // An Incremental follows any job, but there must be a Full under them all.
    if (!QUERY_DB(jcr, db, db->cmd)) return query_failed(db, "start");
    int fulls = sql_num_rows(db);
    sql_free_result(db);
    if (fulls == 0) {
        Mmsg(db->errmsg, no_full);
        return false;
    }
    build_last_job_query(jcr, db, jr, "'I','D','F'");
    return fetch_start_time(jcr, db, stime, job, nullptr, &end) && begin_with_overlapping_job(jcr, db, jr, end, stime);
}

bool db_find_last_job_start_time(JCR* jcr, B_DB* db, JOB_DBR* jr, POOLMEM** stime, char* job, int JobLevel) {
    CatalogLock lock(db);
    pm_strcpy(*stime, never);
    *job = 0;
    const char level[] = {'\'', static_cast<char>(JobLevel), '\'', 0};
    build_last_job_query(jcr, db, jr, level);
    return fetch_start_time(jcr, db, stime, job, no_full);
}

bool db_find_last_job_start_time_by_name(JCR* jcr, B_DB* db, const char* name, char* stime, int size) {
    CatalogLock lock(db);
    EscapedText escaped(jcr, db, name);
    auto fetch = [&](const char* what) { // 1: found, 0: there is none, -1: failed
        if (!QUERY_DB(jcr, db, db->cmd)) {
            query_failed(db, what);
            return -1;
        }
        ResultGuard result(db);
        SQL_ROW row = sql_fetch_row(db);
        if (row) bstrncpy(stime, row[0] ? row[0] : "", size);
        return row ? 1 : 0;
    };
    Mmsg(db->cmd, "SELECT StartTime FROM Job WHERE Name='%s' ORDER BY StartTime DESC LIMIT 1", escaped.c_str());
    int found = fetch("start");
    if (found == 0) {
        Mmsg(db->cmd, "SELECT CreateTime FROM BackupPolicy WHERE Name='%s' LIMIT 1", escaped.c_str());
        found = fetch("create");
    }
    if (found == 0) Mmsg(db->errmsg, no_full);
    return found > 0;
}

// --- Single jobs

bool db_find_failed_job_since(JCR* jcr, B_DB* db, JOB_DBR* jr, const char* stime, int& JobLevel) {
    CatalogLock lock(db);
    EscapedText name(jcr, db, jr->Name), since(jcr, db, stime);
    const DateText soon(time(nullptr) + CLOCK_TOLERANCE); // a later one would be behind every good backup
    // A job that was killed while it waited has no file set yet.
    Mmsg(
        db->cmd,
        "SELECT Level FROM Job WHERE JobStatus IN ('f','E','A') AND Type='%c' AND Level IN ('%c','%c') AND Name='%s' "
        "AND ClientId=%u AND FileSetId IN (0,%u) AND StartTime>'%s' AND StartTime<'%s' ORDER BY StartTime DESC LIMIT 1",
        jr->JobType, L_FULL, L_DIFFERENTIAL, name.c_str(), jr->ClientId, jr->FileSetId, since.c_str(), soon.c_str());
    if (!QUERY_DB(jcr, db, db->cmd)) return false;
    ResultGuard result(db);
    SQL_ROW row = sql_fetch_row(db);
    if (row) read_row(row, Letter{JobLevel, L_FULL});
    return row != nullptr;
}

bool db_find_last_jobid(JCR* jcr, B_DB* db, const char* Name, JOB_DBR* jr) {
    CatalogLock lock(db);
    DMSG(100, "JobLevel=%d JobType=%d\n", jr->JobLevel, jr->JobType);
    if (jr->JobLevel == L_VERIFY_CATALOG) {
        EscapedText name(jcr, db, jr->Name);
        Mmsg(db->cmd,
             "SELECT JobId FROM Job WHERE Type='V' AND Level='%c' AND %s AND Name='%s' AND ClientId=%u ORDER BY "
             "JobId DESC LIMIT 1",
             L_VERIFY_INIT, successful, name.c_str(), jr->ClientId);
    } else if (jr->JobLevel != L_VERIFY_VOLUME_TO_CATALOG && jr->JobLevel != L_VERIFY_DISK_TO_CATALOG &&
               jr->JobType != JT_BACKUP) {
        Mmsg(db->errmsg, "Unknown Job level=%d\n", jr->JobLevel);
        return false;
    } else if (Name) {
        EscapedText name(jcr, db, Name);
        Mmsg(db->cmd,
             "SELECT JobId FROM Job WHERE Type='B' AND %s AND Name='%s' ORDER BY JobTDate DESC, JobId DESC LIMIT 1",
             successful, name.c_str());
    } else {
        Mmsg(db->cmd,
             "SELECT JobId FROM Job WHERE Type='B' AND %s AND ClientId=%u ORDER BY JobTDate DESC, JobId DESC LIMIT 1",
             successful, jr->ClientId);
    }
    DMSG(100, "Query: %s\n", db->cmd);
    if (!QUERY_DB(jcr, db, db->cmd)) return false;
    ResultGuard result(db);
    SQL_ROW row = sql_fetch_row(db);
    if (!row) {
        Mmsg(db->errmsg, "No Job found for: %s.\n", db->cmd);
        return false;
    }
    read_row(row, jr->JobId);
    return true;
}

// --- Lists of jobs

bool db_accurate_get_jobids(JCR* jcr, B_DB* db, JOB_DBR* jr, db_list_ctx* jobids) {
    jobids->reset();
    ClientState state;
    const StateQuestion question = {.ClientId = jr->ClientId, .FileSetId = jr->FileSetId, .at = jr};
    if (!db_get_client_state(jcr, db, question, &state)) return false;
    const bool with_later = jr->JobLevel == L_INCREMENTAL || jr->JobLevel == L_VIRTUAL_FULL;
    if (!with_later && !state.jobs.empty()) state.jobs.resize(1);
    for (JobId_t job : state.jobs) jobids->add(std::to_string(job).c_str());
    DMSG(1, "db_accurate_get_jobids=%s\n", jobids->list);
    return true;
}

bool db_get_used_base_jobids(JCR*, B_DB* db, const char* jobids, db_list_ctx* result) {
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query,
         "SELECT DISTINCT BaseJobId FROM (SELECT DISTINCT JobId,BaseJobId FROM BaseFiles WHERE JobId IN (%s)) AS Used "
         "JOIN Job USING (JobId) JOIN Job AS Base ON (Base.JobId=BaseJobId) WHERE Job.HasBase=1",
         jobids);
    return db_sql_query(db, query.c_str(), db_list_handler, result);
}

bool db_get_base_jobid(JCR* jcr, B_DB* db, JOB_DBR* jr, JobId_t* jobid) {
    CatalogLock lock(db);
    *jobid = 0;
    EscapedText name(jcr, db, jr->Name);
    DateText limit((jr->StartTime ? jr->StartTime : time(nullptr)) + 1);
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query,
         "SELECT JobId FROM Job WHERE Job.Name='%s' AND Level='%c' AND %s AND Type='B' AND StartTime<'%s' ORDER BY "
         "JobTDate DESC,JobId DESC LIMIT 1",
         name.c_str(), L_BASE, successful, limit.c_str());
    DMSG(10, "db_get_base_jobid q=%s\n", query.c_str());
    db_int64_ctx base;
    if (!db_sql_query(db, query.c_str(), db_int64_handler, &base)) return false;
    *jobid = static_cast<JobId_t>(base.value);
    DMSG(10, "db_get_base_jobid=%lld\n", base.value);
    return true;
}
