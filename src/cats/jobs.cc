// A job's own rows: made, started, ended, read back; the volume stretches that it writes; the history of jobs.
#include "cats/jobs.h"

#include <algorithm>
#include <ctime>

#include "cats/client_state.h"
#include "cats/job_times.h"
#include "cats/rows.h"
#include "cats/sqltexts.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

bool db_create_job_record(JCR* jcr, B_DB* db, JOB_DBR* jr) {
    CatalogLock lock(db);
    // The schedule time is required because it is also the job's first JobTDate.
    // db_update_job_start_record replaces that by the start time, and db_update_job_end_record by
    // the final stamp.
    if (jr->SchedTime == 0) {
        EMSG(M_ERROR, 0, "Failed ASSERT: %s\n", "stime != 0");
        Mmsg(db->errmsg, "Job %s has no schedule time.\n", jr->Job);
        return false;
    }
    // These texts go between quotes in the statement, where a quote of their own would otherwise
    // end the string early.
    EscapedText comment(jcr, db, jcr->comment), job(jcr, db, jr->Job), name(jcr, db, jr->Name);
    DateText scheduled(jr->SchedTime);
    Mmsg(db->cmd,
         "INSERT INTO Job (Job,UserId,Name,Type,AgentType,Level,JobStatus,SchedTime,JobTDate,ClientId,Comment) VALUES "
         "('%s',%d,'%s','%c','%c','%c','%c','%s',%lld,%u,'%s')",
         job.c_str(), jr->UserId, name.c_str(), jr->JobType, jr->AgentType, jr->JobLevel, jr->JobStatus,
         scheduled.c_str(), jr->SchedTime, jr->ClientId, comment.c_str());
    DMSG(100, "Create job sql:'%s'\n", db->cmd);
    // The new key becomes jr->JobId, by which the later updates find the row; 0 means that no row
    // was made.
    jr->JobId = static_cast<JobId_t>(sql_insert_autokey_record(db, db->cmd, "Job"));
    if (jr->JobId != 0) return true;
    Mmsg(db->errmsg, "Create DB Job record %s failed. ERR=%s\n", db->cmd, sql_strerror(db));
    return false;
}

// Sets the row to running values. The status is taken from the live job in `jcr`, whereas the
// records of creation and end write jr->JobStatus.
bool db_update_job_start_record(JCR* jcr, B_DB* db, JOB_DBR* jr) {
    CatalogLock lock(db);
    DateText start(jr->StartTime);
    jr->JobTDate = static_cast<uint64>(jr->StartTime);
    Mmsg(db->cmd,
         "UPDATE Job SET JobStatus='%c',Level='%c',StartTime='%s',ClientId=%u,JobTDate=%llu,PoolId=%u,FileSetId=%u%s "
         "WHERE JobId=%u",
         jcr->getJobStatus(), jr->JobLevel, start.c_str(), jr->ClientId, jr->JobTDate, jr->PoolId, jr->FileSetId,
         jr->JobLevel == L_FULL ? ",JobMissingFiles=0" : "", // what went while it waited doesn't matter to a Full
         jr->JobId);
    bool ok = UPDATE_DB(jcr, db, db->cmd);
    // Starts the handle's count of changes afresh, which also drops the one that UPDATE_DB has
    // just added.
    db->changes = 0;
    return ok;
}

namespace {

// Another program may want a row of its own for each job that ends, and says so in the catalog.
bool copy_job_information(JCR* jcr, B_DB* db, const JOB_DBR* jr, const char* job) {
    // Stays 0 if the setting has no row. That, any value but 1, and a failed lookup all give true:
    // apart from a failed INSERT, nothing here makes the end of the job count as failed.
    int wanted = 0;
    if (!QUERY_DB(jcr, db, "SELECT param_value FROM bs_system_config_info WHERE param_key='open'")) return true;
    {
        // The block ends the guard's life, so the stored result is freed before the handle is used
        // for the INSERT.
        ResultGuard result(db);
        if (SQL_ROW row = sql_fetch_row(db)) read_row(row, wanted);
    }
    if (wanted != 1) return true;

    DateText start(jr->StartTime), end(jr->EndTime);
    // `job` is put in as it comes, so the caller must have escaped it.
    Mmsg(db->cmd,
         "INSERT INTO bs_job_info (job_id,user_id,job_name,job_type,begin_time,end_time,job_total_files,"
         "job_total_bytes,job_status) VALUES (%u,%d,'%s','%c','%s','%s','%u','%llu','%c')",
         jr->JobId, jr->UserId, job, jr->JobType, start.c_str(), end.c_str(), jr->JobFiles, jr->JobBytes,
         jr->JobStatus);
    if (INSERT_DB(jcr, db, db->cmd)) return true;
    Mmsg(db->errmsg, "%s failed. ERR=%s\n", db->cmd, sql_strerror(db));
    db_report(jcr, M_ERROR, db);
    return false;
}

// The order of a client's backups is told by their time stamps, also for jobs that take the place of another one later. So
// small backups that end within one second get stamps of their own. Those that were made while the clock was ahead stay
// before the later ones, or a restore would take older files from them once their time has come.
bool give_own_time_stamp(B_DB* db, JOB_DBR* jr) {
    // The real end is the stamp unless a good backup of the same client and file set has that
    // second or a later one. Jobs that aren't backups, or didn't end well, keep it unchanged.
    jr->JobTDate = static_cast<uint64>(jr->RealEndTime);
    if (jr->JobType != JT_BACKUP || (jr->JobStatus != JS_TERMINATED && jr->JobStatus != JS_WARNINGS)) return true;
    POOL_MEM query(PM_MESSAGE);
    // With a real end of 1000 and other backups stamped 1000 and 1001, MAX gives 1001 and this job
    // gets 1002. The join of FileSet with itself takes in all rows that share the FileSet value,
    // not just this id. The job itself is left out, or a second call would push its own stamp up.
    Mmsg(query,
         "SELECT MAX(JobTDate) FROM Job WHERE ClientId=%u AND JobTDate>=%llu AND FileSetId IN (SELECT "
         "Other.FileSetId FROM FileSet JOIN FileSet AS Other USING (FileSet) WHERE FileSet.FileSetId=%u) AND "
         "Type='B' AND JobStatus IN ('T','W') AND JobId<>%u",
         jr->ClientId, jr->JobTDate, jr->FileSetId, jr->JobId);
    db_int64_ctx last;
    if (!db_sql_query(db, query.c_str(), db_int64_handler, &last)) return false;
    // count is 0 when MAX found nothing and gave NULL; then the real end stands.
    if (last.count > 0) jr->JobTDate = static_cast<uint64>(last.value) + 1;
    return true;
}

} // namespace

bool db_update_job_end_record(JCR* jcr, B_DB* db, JOB_DBR* jr) {
    CatalogLock lock(db);
    EscapedText job(jcr, db, jr->Job);
    // Must come before the stamp is made, since that starts from RealEndTime.
    if (jr->RealEndTime < jr->EndTime) jr->RealEndTime = jr->EndTime;
    // If the stamp can't be found out, the row isn't touched and keeps the status it had.
    if (!give_own_time_stamp(db, jr)) return false;
    DateText end(jr->EndTime), real_end(jr->RealEndTime);
    Mmsg(db->cmd,
         "UPDATE Job SET JobStatus='%c',EndTime='%s',ClientId=%u,JobBytes=%llu,ReadBytes=%llu,JobFiles=%u,JobErrors=%u,"
         "VolSessionId=%u,VolSessionTime=%u,PoolId=%u,FileSetId=%u,JobTDate=%llu,RealEndTime='%s',PriorJobId=%u,"
         "HasBase=%u,PurgedFiles=%u,BackupLocation=%d WHERE JobId=%u",
         jr->JobStatus, end.c_str(), jr->ClientId, jr->JobBytes, jr->ReadBytes, jr->JobFiles, jr->JobErrors,
         jr->VolSessionId, jr->VolSessionTime, jr->PoolId, jr->FileSetId, jr->JobTDate, real_end.c_str(),
         jr->PriorJobId, jr->HasBase, jr->PurgedFiles, jr->BackupLocation, jr->JobId);
    DMSG(100, "update job sql:'%s'\n", db->cmd);
    bool updated = UPDATE_DB(jcr, db, db->cmd);
    // The copy is attempted even after a failed update and may write its own text to errmsg. The
    // first reason is kept here and put back, so that the caller sees why the update failed.
    std::string reason = db->errmsg;
    bool copied = copy_job_information(jcr, db, jr, job.c_str());
    if (!updated) pm_strcpy(db->errmsg, reason.c_str());
    return updated && copied;
}

static int take_name_at_client(void* context, int, char** row) {
    *static_cast<std::string*>(context) = name_at_client(row[0], row[1]);
    return 0;
}

// Ends a job that takes the place of `earlier`. It takes over the start, end and JobTDate, so it
// stands at the same point in the order of backups; RealEndTime alone tells when it was really
// made. `earlier` must come with its cStartTime and cEndTime filled, as db_get_job_record does.
// The fields of `jr` are changed first and stay so after a failure.
bool db_update_successor_end_record(JCR* jcr, B_DB* db, JOB_DBR* jr, const JOB_DBR* earlier, int type,
                                    const std::vector<std::string>& more) {
    CatalogLock lock(db);
    jr->JobType = type;
    jr->StartTime = earlier->StartTime;
    jr->EndTime = earlier->EndTime;
    jr->JobTDate = earlier->JobTDate;
    // Not before the earlier end, even if the clock is behind it.
    jr->RealEndTime = std::max<utime_t>(time(nullptr), earlier->EndTime);
    // This name stands if the query gives no row; otherwise the handler replaces it by what
    // name_at_client makes of the name and the comment.
    std::string client_job = earlier->Job;
    const std::string query = "SELECT Job,Comment FROM Job WHERE JobId=" + std::to_string(earlier->JobId);
    if (!db_sql_query(db, query.c_str(), take_name_at_client, &client_job)) return false;
    // The times as the catalog gave them: an hour that comes twice a year has the same text.
    Mmsg(db->cmd,
         "UPDATE Job SET JobStatus='%c',Type='%c',AgentType='%c',Level='%c',StartTime='%s',EndTime='%s',JobTDate=%llu,"
         "RealEndTime='%s',PriorJobId=%u,ClientId=%u,PoolId=%u,FileSetId=%u,UserId=%d,JobFiles=%u,JobBytes=%llu,"
         "ReadBytes=%llu,JobErrors=%u,VolSessionId=%u,VolSessionTime=%u,HasBase=%u,PurgedFiles=%u,BackupLocation=%d,"
         "Comment=CONCAT_WS(' ',NULLIF(Comment,''),'Stands for \"%s\"') WHERE JobId=%u",
         jr->JobStatus, type, jr->AgentType, jr->JobLevel, earlier->cStartTime, earlier->cEndTime, jr->JobTDate,
         DateText(jr->RealEndTime).c_str(), jr->PriorJobId, jr->ClientId, jr->PoolId, jr->FileSetId, jr->UserId,
         jr->JobFiles, jr->JobBytes, jr->ReadBytes, jr->JobErrors, jr->VolSessionId, jr->VolSessionTime, jr->HasBase,
         jr->PurgedFiles, jr->BackupLocation, EscapedText(jcr, db, client_job.c_str()).c_str(), jr->JobId);
    // The vector holds a copy of db->cmd, so the buffer may be used again. In that first statement
    // NULLIF makes an empty comment NULL and CONCAT_WS skips it, so the note begins without a
    // stray space. The second statement takes over the count of missing files as the catalog has
    // it now, not as `earlier` was read.
    std::vector<std::string> statements = {
        db->cmd, "UPDATE Job JOIN Job AS Earlier ON (Earlier.JobId=" + std::to_string(earlier->JobId) +
                     ") SET Job.JobMissingFiles=Earlier.JobMissingFiles WHERE Job.JobId=" + std::to_string(jr->JobId)};
    statements.insert(statements.end(), more.begin(), more.end());
    // Here the copy for the other program is made after success only, unlike in
    // db_update_job_end_record.
    return db_change(db, statements, 1) && copy_job_information(jcr, db, jr, EscapedText(jcr, db, jr->Job).c_str());
}

// `jr` is both key and result: a JobId other than 0 decides, else the name in jr->Job. If no row
// is found, `jr` is left as it was.
bool db_get_job_record(JCR* jcr, B_DB* db, JOB_DBR* jr) {
    CatalogLock lock(db);
    // The columns and the arguments of read_row below must stay in the same order; a new column
    // has to go into both at the same place.
    constexpr char select[] =
        "SELECT VolSessionId,VolSessionTime,PoolId,StartTime,EndTime,JobFiles,JobBytes,JobTDate,Job,JobStatus,Type,"
        "AgentType,Level,ClientId,Name,PriorJobId,JobId,FileSetId,SchedTime,RealEndTime,ReadBytes,HasBase,PurgedFiles,"
        "UserId,BackupLocation,JobMissingFiles FROM Job WHERE";
    if (jr->JobId != 0) {
        Mmsg(db->cmd, "%s JobId=%u", select, jr->JobId);
    } else {
        EscapedText job(jcr, db, jr->Job);
        Mmsg(db->cmd, "%s Job='%s'", select, job.c_str());
    }
    if (!QUERY_DB(jcr, db, db->cmd)) return false;
    ResultGuard result(db);
    SQL_ROW row = sql_fetch_row(db);
    if (!row) {
        Mmsg(db->errmsg, "No Job found for JobId %u\n", jr->JobId);
        return false;
    }
    // A Date keeps the catalog's text beside the number. db_update_successor_end_record writes
    // that text back as it stands.
    read_row(row, jr->VolSessionId, jr->VolSessionTime, jr->PoolId, Date{jr->cStartTime, jr->StartTime},
             Date{jr->cEndTime, jr->EndTime}, jr->JobFiles, jr->JobBytes, jr->JobTDate, jr->Job,
             Letter{jr->JobStatus, JS_FATAL_ERROR}, Letter{jr->JobType, JT_BACKUP}, Letter{jr->AgentType, 'F'},
             Letter{jr->JobLevel, ' '}, jr->ClientId, jr->Name, jr->PriorJobId, jr->JobId, jr->FileSetId,
             Date{jr->cSchedTime, jr->SchedTime}, Date{jr->cRealEndTime, jr->RealEndTime}, jr->ReadBytes, jr->HasBase,
             jr->PurgedFiles, jr->UserId, jr->BackupLocation, jr->JobMissingFiles);
    return true;
}

bool db_create_jobmedia_record(JCR* jcr, B_DB* db, JOBMEDIA_DBR* jm) {
    CatalogLock lock(db);
    // Prints db->cmd, so it has to be called before the next statement is put there.
    auto fail = [&](const char* what) {
        Mmsg(db->errmsg, "%s record %s failed: ERR=%s\n", what, db->cmd, sql_strerror(db));
        return false;
    };
    // The number of stretches so far gives the next VolIndex, by which they are read back in
    // order: three rows make this one 4. If the count fails, -1 comes back and the index is 1.
    Mmsg(db->cmd, "SELECT count(*) from JobMedia WHERE JobId=%u", jm->JobId);
    int32_t stretches = get_sql_record_max(jcr, db);
    Mmsg(db->cmd,
         "INSERT INTO JobMedia (JobId,MediaId,FirstIndex,LastIndex,StartFile,EndFile,StartBlock,EndBlock,VolIndex) "
         "VALUES (%u,%u,%u,%u,%u,%u,%u,%u,%d)",
         jm->JobId, jm->MediaId, jm->FirstIndex, jm->LastIndex, jm->StartFile, jm->EndFile, jm->StartBlock,
         jm->EndBlock, stretches < 0 ? 1 : stretches + 1);
    if (!INSERT_DB(jcr, db, db->cmd)) return fail("Create JobMedia");
    // Moves the volume's recorded end to the end of this stretch. If this fails, the JobMedia row
    // is already in.
    Mmsg(db->cmd, "UPDATE Media SET EndFile=%u, EndBlock=%u WHERE MediaId=%u", jm->EndFile, jm->EndBlock, jm->MediaId);
    return UPDATE_DB(jcr, db, db->cmd) || fail("Update Media");
}

// `age` is in seconds and counts back from now: 86400 means jobs from more than a day ago. A
// result of 0 can be a failure or simply no such jobs.
int db_update_stats(JCR* jcr, B_DB* db, utime_t age) {
    CatalogLock lock(db);
    Mmsg(db->cmd, fill_jobhisto, is_older_than(time(nullptr) - age).c_str());
    return QUERY_DB(jcr, db, db->cmd) ? sql_affected_rows(db) : 0;
}
