// Takes jobs out of the catalog, on whatever road they go: what belongs to them goes too, a copy takes the place of its
// backup, and later backups that built on what is gone are marked.
#include "cats/client_state.h"
#include "cats/helpers.h"
#include "cats/jobs.h"
#include "cats/sqltexts.h"
#include "lib/messages/report.h"

namespace {

std::vector<std::string> removal_of_files(const std::string& jobs) {
    const std::string which = " WHERE JobId IN (" + jobs + ")";
    return {"DELETE FROM File" + which, "DELETE FROM PathVisibility" + which, "UPDATE Job SET PurgedFiles=1" + which};
}

// The oldest copy of each backup takes its place: not one that goes as well, so these go first. A base job is in the
// backups that use it too, by its files.
std::vector<std::string> promotion_of_copies(B_DB* db, const std::string& jobs) {
    POOL_MEM oldest_copies(PM_MESSAGE);
    Mmsg(oldest_copies, runtime_format(uap_upgrade_copies_oldest_job[db_get_type_index(db)]), JT_JOB_COPY, jobs.c_str(),
         jobs.c_str());
    const std::string originals =
        "cpy_tmp JOIN Job AS Copy USING (JobId) JOIN Job AS Original ON (Original.JobId IN (" + jobs +
        ") AND Original.Type='B' AND (Original.JobId=Copy.PriorJobId OR "
        "Original.PriorJobId=Copy.PriorJobId))";
    return {"DELETE FROM Job WHERE JobId IN (" + jobs + ") AND Type='C'",
            "DROP TEMPORARY TABLE IF EXISTS cpy_tmp",
            oldest_copies.c_str(),
            "UPDATE " + originals + " SET Copy.JobMissingFiles=Original.JobMissingFiles",
            succession_of_base_files("SELECT Original.JobId AS Gone,Copy.JobId AS Heir FROM " + originals),
            "UPDATE Job JOIN cpy_tmp USING (JobId) SET Job.Type='B'",
            "DROP TEMPORARY TABLE cpy_tmp"};
}

// An Oracle server builds on all that it has saved since its last full backup, whichever Job that was, and also on what is gone
// here: no OracleFull from before that will do for the next incremental. Nothing is missing where a copy or a later OracleLevel0
// has it too, or where there were only logs. Instances of one client aren't told apart.
std::string mark_of_oracle_fulls(const std::string& jobs) {
    const std::string copies = " LEFT JOIN Job AS Copy ON (Copy.PriorJobId=Job.JobId AND Copy.Type='B')";
    const std::string later =
        " LEFT JOIN Job AS Later ON (Job.Level IN ('Y','Z') AND Later.Level='Y' AND Later.Type='B' AND Later.JobStatus "
        "IN ('T','W') AND Later.JobBytes>0 AND Later.ClientId=Job.ClientId AND Later.FileSetId=Job.FileSetId AND "
        "Later.StartTime>=Job.EndTime AND Later.JobId NOT IN (" +
        jobs + "))";
    const std::string pieces = " LEFT JOIN File ON (File.JobId=Job.JobId) LEFT JOIN Filename USING (FilenameId)";
    const std::string missing =
        "SELECT Job.ClientId,MAX(Job.EndTime) AS Ended,COUNT(*) AS Pieces FROM Job" + copies + later + pieces +
        " WHERE Job.JobId IN (" + jobs + ") AND Job.Type='B' AND " + IS_OF_ORACLE +
        " AND Job.JobStatus IN ('T','W') AND Job.JobBytes>0 AND Copy.JobId IS NULL AND Later.JobId IS NULL AND "
        "(Filename.Name IS NULL OR Filename.Name NOT REGEXP '^(dozuze_(archive|controlfile|spfile)_|$)') GROUP BY "
        "Job.ClientId";
    return "UPDATE (" + missing +
           ") AS Gone STRAIGHT_JOIN Job ON (Job.ClientId=Gone.ClientId) SET "
           "JobMissingFiles=LEAST(JobMissingFiles+Pieces,4294967295) WHERE Level='X' AND StartTime<=Ended";
}

} // namespace

std::string succession_of_base_files(const std::string& pairs) {
    // In this order: there are seldom any pairs, and else the server would read all that was ever taken over.
    return "UPDATE (" + pairs +
           ") AS Pair STRAIGHT_JOIN Job AS User ON (User.HasBase=1) STRAIGHT_JOIN BaseFiles ON "
           "(BaseFiles.JobId=User.JobId AND BaseFiles.BaseJobId=Pair.Gone) STRAIGHT_JOIN File AS Old ON "
           "(Old.FileId=BaseFiles.FileId) STRAIGHT_JOIN File AS New ON (New.JobId=Pair.Heir AND New.PathId=Old.PathId "
           "AND New.FilenameId=Old.FilenameId) SET "
           "BaseFiles.BaseJobId=Pair.Heir,BaseFiles.FileId=New.FileId,BaseFiles.FileIndex=New.FileIndex";
}

bool db_remove_files_of_jobs(B_DB* db, const std::string& jobs) {
    return db_change(db, removal_of_files(jobs));
}

static bool remove_jobs(B_DB* db, const std::string& jobs, const char* which_records) {
    const std::string which = " WHERE JobId IN (" + jobs + ")";
    std::vector<std::string> all = promotion_of_copies(db, jobs);
    all.push_back(mark_of_oracle_fulls(jobs));
    for (const std::string& statement : removal_of_files(jobs)) all.push_back(statement);
    for (const char* table : {"BaseFiles", "JobMedia", "RestoreObject"})
        all.push_back("DELETE FROM " + (table + which));
    // Last, since the files may take long: no job is set up meanwhile that the marks would miss.
    auto mark_gaps = [&](std::vector<std::string>& more) {
        std::vector<Gap> gaps;
        if (!db_find_gaps(db, jobs, &gaps)) return false;
        for (const Gap& gap : gaps) {
            more.push_back("UPDATE Job SET JobMissingFiles=LEAST(JobMissingFiles+" + std::to_string(gap.files) +
                           ",4294967295) WHERE JobId=" + std::to_string(gap.JobId));
        }
        more.push_back("DELETE FROM Job" + which + which_records);
        more.push_back("DELETE FROM Log" + which + " AND JobId NOT IN (SELECT JobId FROM Job)");
        return true;
    };
    return db_change(db, all, 0, mark_gaps);
}

bool db_remove_jobs(B_DB* db, const std::string& jobs) {
    return remove_jobs(db, jobs, "");
}
bool db_remove_jobs_of_volume(B_DB* db, const std::string& jobs) {
    return remove_jobs(db, jobs, " AND JobStatus NOT IN ('f','A','E')");
}
