// Takes jobs out of the catalog, on whatever road they go: what belongs to them goes too, a copy takes the place of its
// backup, and later backups that built on what is gone are marked.
#include "cats/jobs.h"
#include "cats/sqltexts.h"
#include "lib/messages/report.h"

namespace {

// Fills JobMissingFiles of the jobs that stay: how many files the removed backups held that they build on. A Full builds
// on nothing but its base jobs, a Differential on the Full before it, an Incremental on all from the Full on that no
// Differential has replaced. Nothing is missing when another job holds the same state: a copy, or the earlier jobs of a
// virtual full. Jobs that still wait for their turn have chosen what they build on, but have no file set yet.
std::string marks_of_gaps(const std::string& jobs) {
    const std::string gone = "Job.JobId IN (" + jobs + ")";
    const std::string successful = "JobStatus IN ('T','W')";
    auto stands_for_another = [](const std::string& job) { // db_update_successor_end_record
        return job + ".RealEndTime>" + job + ".EndTime OR " + job + ".Comment LIKE '%Stands for \"%'";
    };
    const std::string same_state =
        "SELECT 1 FROM Job AS Twin WHERE Twin.Name=Job.Name AND Twin.StartTime=Job.StartTime AND "
        "Twin.JobTDate=Job.JobTDate AND Twin.ClientId=Job.ClientId AND Twin.FileSetId=Job.FileSetId AND Twin.Type='B' "
        "AND Twin." +
        successful + " AND Twin.JobId NOT IN (" + jobs + ") AND (" + stands_for_another("Twin") + " OR " +
        stands_for_another("Job") + ") AND Twin.JobMissingFiles=0";
    const std::string lost =
        "CASE WHEN " + gone + " THEN IF(Job." + successful + " AND NOT EXISTS (" + same_state +
        "),Job.JobFiles,0) WHEN Job.HasBase=1 THEN (SELECT COUNT(*) FROM BaseFiles WHERE BaseFiles.JobId=Job.JobId AND "
        "BaseJobId IN (" +
        jobs + ")) ELSE 0 END";
    // The backups of one client and file set by one Job, from the first that has lost something to the Full that begins
    // a new chain behind the last. The joins go the short way: from the removed jobs to their Job's others.
    const std::string losers =
        "SELECT Name,ClientId,FileSetId,MIN(JobTDate) AS Since,MAX(JobTDate) AS Last FROM (SELECT JobId FROM Job "
        "WHERE " +
        gone + " UNION SELECT Job.JobId FROM Job JOIN BaseFiles USING (JobId) WHERE HasBase=1 AND BaseJobId IN (" +
        jobs + ")) AS Loser STRAIGHT_JOIN Job USING (JobId) WHERE Type='B' AND " + successful +
        " GROUP BY Name,ClientId,FileSetId";
    const std::string chains =
        "SELECT Losers.*,(SELECT JobTDate FROM Job AS Anew WHERE Anew.ClientId=Losers.ClientId AND "
        "Anew.JobTDate>Losers.Last AND Anew.Name=Losers.Name AND Anew.FileSetId=Losers.FileSetId AND Anew.Level='F' "
        "AND "
        "Anew.Type='B' AND Anew." +
        successful + " AND Anew.JobId NOT IN (" + jobs + ") ORDER BY Anew.JobTDate LIMIT 1) AS Until FROM (" + losers +
        ") AS Losers";
    const std::string rows = "SELECT Job.JobId,Job.JobTDate,Job.Level,Chain.Name,Chain.ClientId,Chain.FileSetId,NOT " +
                             gone + " AS Stays,NOT " + gone + " AND Job." + successful + " AS Serves," + lost +
                             " AS Lost FROM (" + chains +
                             ") AS Chain STRAIGHT_JOIN Job ON (Job.Name=Chain.Name AND Job.ClientId=Chain.ClientId AND "
                             "Job.FileSetId IN (Chain.FileSetId,0) AND Job.JobTDate>=Chain.Since AND (Until IS NULL OR "
                             "Job.JobTDate<=Until)) WHERE Job.Type='B' AND Job.Level IN ('F','D','I')";
    const std::string chain = "PARTITION BY Name,ClientId,FileSetId";
    const std::string order = " ORDER BY JobTDate,JobId";
    return "UPDATE (SELECT JobId,Level,Stays,Lost,SUM(IF(Level='F',Lost,0)) OVER (" + chain + ",Fulls" + order +
           ")+SUM(IF(Level='F',0,Lost)) OVER (" + chain + ",Fulls,Differentials" + order +
           ") AS Missing FROM (SELECT Backup.*,SUM(Serves AND Level='F') OVER (" + chain + order +
           ") AS Fulls,SUM(Serves AND Level='D') OVER (" + chain + order + ") AS Differentials FROM (" + rows +
           ") AS Backup) AS Numbered) AS Gap STRAIGHT_JOIN Job USING (JobId) SET "
           "JobMissingFiles=LEAST(JobMissingFiles+Missing,4294967295) WHERE Stays AND Missing>0 AND (Gap.Level<>'F' OR "
           "Lost>0)";
}

} // namespace

std::vector<std::string> removal_of_files(const std::string& jobs) {
    const std::string which = " WHERE JobId IN (" + jobs + ")";
    return {"DELETE FROM File" + which, "DELETE FROM BaseFiles" + which, "DELETE FROM PathVisibility" + which,
            "UPDATE Job SET PurgedFiles=1" + which};
}

std::vector<std::string> removal_of_jobs(B_DB* db, const std::string& jobs) {
    const std::string which = " WHERE JobId IN (" + jobs + ")";
    std::vector<std::string> all = removal_of_files(jobs);
    for (const char* table : {"JobMedia", "Log", "RestoreObject"}) all.push_back("DELETE FROM " + (table + which));
    // The oldest copy of each backup takes its place: not one that goes as well, so these go first.
    POOL_MEM oldest_copies(PM_MESSAGE);
    Mmsg(oldest_copies, runtime_format(uap_upgrade_copies_oldest_job[db_get_type_index(db)]), JT_JOB_COPY, jobs.c_str(),
         jobs.c_str());
    all.insert(all.end(),
               {"DELETE FROM Job" + which + " AND Type='C'", "DROP TEMPORARY TABLE IF EXISTS cpy_tmp",
                oldest_copies.c_str(),
                "UPDATE Job JOIN cpy_tmp USING (JobId) LEFT JOIN Job AS Original ON (Original.JobId IN (" + jobs +
                    ") AND Original.Type='B' AND (Original.JobId=Job.PriorJobId OR "
                    "Original.PriorJobId=Job.PriorJobId)) SET "
                    "Job.Type='B',Job.JobMissingFiles=IFNULL(Original.JobMissingFiles,0)",
                "DROP TEMPORARY TABLE cpy_tmp", marks_of_gaps(jobs), "DELETE FROM Job" + which});
    return all;
}
