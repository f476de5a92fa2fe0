// What is listed of each kind of record: the statements behind the console's list commands.
#include "cats/files.h"
#include "cats/helpers.h"
#include "cats/listing.h"
#include "lib/messages/report.h"

namespace {

// Runs the statement in db->cmd and lists its rows.
void list_command(JCR* jcr, B_DB* db, DB_LIST_HANDLER* send, void* ctx, e_list_type type) {
    // Callers take the CatalogLock before they fill db->cmd and keep it until this returns,
    // because statement and result both hang on the handle. After a failed query nothing is sent,
    // not even the line for an empty result. The guard comes after that check, when there is a
    // result to free, and frees it on return, so a caller may run a second statement right away.
    if (!QUERY_DB(jcr, db, db->cmd)) return;
    ResultGuard result(db);
    list_result(jcr, db, send, ctx, type);
}

// Columns of both layouts.
struct Columns {
    // Both texts go into a SELECT as they stand, so the order here is the order of the columns in
    // the listing. The first is for the framed table and is kept short; the second is for one line
    // per column, where width doesn't matter.
    const char* table;
    const char* lines;
    // Whatever isn't LIST_VERTICAL gets the table, which is how list_result chooses its layout
    // too.
    const char* of(e_list_type type) const { return type == LIST_VERTICAL ? lines : table; }
};

constexpr Columns pool_columns = {
    "PoolId,Name,NumVols,MaxVols,PoolType,LabelFormat",
    "PoolId,Name,NumVols,MaxVols,UseOnce,UseCatalog,AcceptAnyVolume,VolRetention,VolUseDuration,MaxVolJobs,MaxVolBytes,"
    "AutoPrune,Recycle,PoolType,LabelFormat,Enabled,ScratchPoolId,RecyclePoolId,LabelType",
};
constexpr Columns client_columns = {
    "ClientId,Name,FileRetention,JobRetention",
    "ClientId,Name,Uname,AutoPrune,FileRetention,JobRetention",
};
constexpr Columns media_columns = {
    "MediaId,VolumeName,VolStatus,Enabled,VolBytes,VolFiles,VolRetention,Recycle,Slot,InChanger,MediaType,LastWritten",
    "MediaId,VolumeName,Slot,PoolId,MediaType,FirstWritten,LastWritten,LabelDate,VolJobs,VolFiles,VolBlocks,VolMounts,"
    "VolBytes,VolErrors,VolWrites,VolCapacityBytes,VolStatus,Enabled,Recycle,VolRetention,VolUseDuration,MaxVolJobs,"
    "MaxVolFiles,MaxVolBytes,InChanger,EndFile,EndBlock,VolParts,LabelType,StorageId,DeviceId,LocationId,RecycleCount,"
    "InitialWrite,ScratchPoolId,RecyclePoolId, ActionOnPurge,Comment",
};
// The join has MediaId, EndFile and EndBlock in both of its tables, so these need the table's name
// in front. Without it the server refuses the statement as ambiguous.
constexpr Columns jobmedia_columns = {
    "JobId,Media.VolumeName,FirstIndex,LastIndex",
    "JobMediaId,JobId,Media.MediaId,Media.VolumeName,FirstIndex,LastIndex,StartFile,JobMedia.EndFile,StartBlock,"
    "JobMedia.EndBlock",
};
// As a table a log is the bare text; the time comes only with the other layout.
constexpr Columns joblog_columns = {"LogText", "Time,LogText"};

// The blank in front lets callers append it directly: 50 gives " LIMIT 50", while 0 or less gives
// nothing, which lists all rows.
std::string limit_clause(int32_t limit) {
    return limit > 0 ? " LIMIT " + std::to_string(limit) : "";
}

} // namespace

void db_list_pool_records(JCR* jcr, B_DB* db, POOL_DBR* pr, DB_LIST_HANDLER* send, void* ctx, e_list_type type) {
    CatalogLock lock(db);
    if (*pr->Name) {
        // A quote in the name would end the SQL text early, hence the escaping. The escaped copy
        // may go at the end of the block, since Mmsg has by then written it into db->cmd.
        EscapedText name(jcr, db, pr->Name);
        Mmsg(db->cmd, "SELECT %s FROM Pool WHERE Name='%s'", pool_columns.of(type), name.c_str());
    } else {
        Mmsg(db->cmd, "SELECT %s FROM Pool ORDER BY PoolId", pool_columns.of(type));
    }
    list_command(jcr, db, send, ctx, type);
}

void db_list_client_records(JCR* jcr, B_DB* db, DB_LIST_HANDLER* send, void* ctx, e_list_type type) {
    CatalogLock lock(db);
    Mmsg(db->cmd, "SELECT %s FROM Client ORDER BY ClientId", client_columns.of(type));
    list_command(jcr, db, send, ctx, type);
}

void db_list_media_records(JCR* jcr, B_DB* db, MEDIA_DBR* mr, DB_LIST_HANDLER* send, void* ctx, e_list_type type) {
    CatalogLock lock(db);
    // A volume name wins over the pool. Without a name the pool is always part of the condition,
    // so a PoolId of 0 asks for the volumes with PoolId 0 and not for all of them.
    if (*mr->VolumeName) {
        EscapedText name(jcr, db, mr->VolumeName);
        Mmsg(db->cmd, "SELECT %s FROM Media WHERE Media.VolumeName='%s'", media_columns.of(type), name.c_str());
    } else {
        Mmsg(db->cmd, "SELECT %s FROM Media WHERE Media.PoolId=%u ORDER BY MediaId", media_columns.of(type),
             mr->PoolId);
    }
    list_command(jcr, db, send, ctx, type);
}

void db_list_jobmedia_records(JCR* jcr, B_DB* db, JobId_t JobId, DB_LIST_HANDLER* send, void* ctx, e_list_type type) {
    CatalogLock lock(db);
    // JobId 12 adds " AND JobMedia.JobId=12" to the join condition; JobId 0 adds nothing, and the
    // stretches of all jobs are listed.
    std::string of_job = JobId > 0 ? " AND JobMedia.JobId=" + std::to_string(JobId) : "";
    Mmsg(db->cmd, "SELECT %s FROM JobMedia,Media WHERE Media.MediaId=JobMedia.MediaId%s", jobmedia_columns.of(type),
         of_job.c_str());
    list_command(jcr, db, send, ctx, type);
}

void db_list_copies_records(JCR* jcr, B_DB* db, uint32_t limit, const char* JobIds, DB_LIST_HANDLER* send, void* ctx,
                            e_list_type type) {
    CatalogLock lock(db);
    // Null and the empty text both mean all copies. The pointer is tested before it is read.
    bool of_jobs = JobIds && *JobIds;
    POOL_MEM condition(PM_MESSAGE);
    // The list goes into the statement as it is, so it has to be numbers separated by commas. It
    // is compared with both ends of the relation: if job 12 is a copy of job 7, then "7" finds it
    // as well as "12", and either way the row shows JobId 7 and CopyJobId 12.
    if (of_jobs) Mmsg(condition, " AND (Job.PriorJobId IN (%s) OR Job.JobId IN (%s)) ", JobIds, JobIds);
    // A job has a JobMedia row for each stretch that it wrote. DISTINCT folds them, so a copy
    // appears once for each media type and not once for each stretch.
    Mmsg(db->cmd,
         "SELECT DISTINCT Job.PriorJobId AS JobId, Job.Job, Job.JobId AS CopyJobId, Media.MediaType FROM Job JOIN "
         "JobMedia USING (JobId) JOIN Media USING (MediaId) WHERE Job.Type = '%c' %s ORDER BY Job.PriorJobId DESC%s",
         JT_JOB_COPY, condition.c_str(), limit_clause(static_cast<int32_t>(limit)).c_str());
    // This does the work of list_command itself, because the introducing sentence must come before
    // the table but only when there are rows. Without copies nothing is sent at all, where
    // list_result would say that there are no results.
    if (!QUERY_DB(jcr, db, db->cmd)) return;
    ResultGuard result(db);
    if (sql_num_rows(db) == 0) return;
    send(ctx, of_jobs ? "These JobIds have copies as follows:\n" : "The catalog contains copies as follows:\n");
    list_result(jcr, db, send, ctx, type);
}

void db_list_joblog_records(JCR* jcr, B_DB* db, JobId_t JobId, DB_LIST_HANDLER* send, void* ctx, e_list_type type) {
    // Without a job nothing is sent and the handle isn't even locked.
    if (JobId == 0) return;
    CatalogLock lock(db);
    Mmsg(db->cmd, "SELECT %s FROM Log WHERE Log.JobId=%u ORDER BY LogId ASC", joblog_columns.of(type), JobId);
    list_command(jcr, db, send, ctx, type);
}

void db_list_job_records(JCR* jcr, B_DB* db, JOB_DBR* jr, DB_LIST_HANDLER* send, void* ctx, e_list_type type) {
    CatalogLock lock(db);
    EscapedText name(jcr, db, jr->Name), job(jcr, db, jr->Job);
    std::string by_id = "Job.JobId=" + std::to_string(jr->JobId);
    std::string by_name = std::string("Job.Name='") + name.c_str() + "'";
    std::string by_job = std::string("Job.Job='") + job.c_str() + "'";
    // When several fields are set, the layouts choose differently: here JobId comes first, then
    // Name, then Job; the table below takes Name, then Job, then JobId. With JobId 5 and the name
    // "x", this one lists job 5 and the table every job called "x".
    if (type == LIST_VERTICAL) {
        std::string condition = jr->JobId != 0 ? by_id : *jr->Name ? by_name : *jr->Job ? by_job : "";
        // STRAIGHT_JOIN makes MySQL read the tables in the order written, so Job comes first and a
        // condition on it narrows the rest. These are inner joins: a job whose client, pool or
        // file set has no row isn't listed here, though the table shows it, as that reads Job
        // alone. The limit counts only when there is no condition.
        Mmsg(db->cmd,
             "SELECT STRAIGHT_JOIN "
             "JobId,Job,Job.Name,PurgedFiles,Type,Level,Job.ClientId,Client.Name%s,JobStatus,SchedTime,StartTime,"
             "EndTime,RealEndTime,JobTDate,VolSessionId,VolSessionTime,JobFiles,JobErrors,JobMissingFiles,Job.PoolId,"
             "Pool.Name as PooLname,PriorJobId,Job.FileSetId,FileSet.FileSet,Job.HasCache FROM Job,Client,Pool,FileSet "
             "WHERE %s%sClient.ClientId=Job.ClientId AND Pool.PoolId=Job.PoolId AND FileSet.FileSetId=Job.FileSetId "
             "ORDER BY StartTime%s",
             condition.empty() ? " as ClientName" : "", condition.c_str(), condition.empty() ? "" : " AND ",
             condition.empty() ? limit_clause(jr->limit).c_str() : "");
    } else {
        std::string condition = *jr->Name ? by_name : *jr->Job ? by_job : jr->JobId != 0 ? by_id : "";
        Mmsg(db->cmd,
             "SELECT JobId,Name,StartTime,Type,Level,JobFiles,JobBytes,JobStatus FROM Job%s%s ORDER BY StartTime,JobId "
             "ASC%s",
             condition.empty() ? "" : " WHERE ", condition.c_str(),
             condition.empty() ? limit_clause(jr->limit).c_str() : "");
    }
    list_command(jcr, db, send, ctx, type);
}

void db_list_job_totals(JCR* jcr, B_DB* db, JOB_DBR*, DB_LIST_HANDLER* send, void* ctx) {
    CatalogLock lock(db);
    Mmsg(db->cmd,
         "SELECT  count(*) AS Jobs,sum(JobFiles) AS Files,sum(JobBytes) AS Bytes,Name AS Job FROM Job GROUP BY "
         "Name");
    // One row for each job name, then a second table with the sums over all jobs. Each call frees
    // its result before the next statement runs on the same handle.
    list_command(jcr, db, send, ctx, LIST_HORIZONTAL);
    Mmsg(db->cmd, "SELECT count(*) AS Jobs,sum(JobFiles) AS Files,sum(JobBytes) As Bytes FROM Job");
    list_command(jcr, db, send, ctx, LIST_HORIZONTAL);
}

namespace {

// The names of a job's own files (those that it noted as deleted aren't among them) and of those that it shares with
// base jobs. A job has millions: they go out as they come.
constexpr char own_files[] =
    "SELECT CONCAT(Path.Path,Filename.Name) AS Filename FROM File JOIN Filename ON "
    "(Filename.FilenameId=File.FilenameId) JOIN Path ON (Path.PathId=File.PathId) WHERE File.JobId=%u AND "
    "File.FileIndex > 0";
// BaseFiles.JobId is the job that uses the files, BaseJobId the one that saved them. The File row
// must belong to that base job, not just have the right FileId.
constexpr char base_files[] =
    "SELECT CONCAT(Path.Path,Filename.Name) AS Filename FROM BaseFiles JOIN File ON (File.FileId=BaseFiles.FileId AND "
    "File.JobId=BaseFiles.BaseJobId) JOIN Filename ON (Filename.FilenameId=File.FilenameId) JOIN Path ON "
    "(Path.PathId=File.PathId) WHERE BaseFiles.JobId=%u";

void list_files(JCR* jcr, B_DB* db, const std::string& query, DB_LIST_HANDLER* send, void* ctx) {
    // Hands the handle and the receiver to the row handler and remembers whether the heading is
    // out. Without rows no frame was made, so send_dashes sends nothing.
    LIST_CTX list(jcr, db, send, ctx, LIST_HORIZONTAL);
    if (db_big_sql_query(db, query.c_str(), list_result, &list)) {
        list.send_dashes();
    } else { // nobody must take what came so far for all
        db_report(jcr, M_FATAL, db);
        send(ctx, db_strerror(db));
    }
}

} // namespace

void db_list_files_for_job(JCR* jcr, B_DB* db, JobId_t JobId, DB_LIST_HANDLER* send, void* ctx) {
    CatalogLock lock(db);
    // Comes before the query, so that file records of this job which were still waiting are found
    // too.
    db_flush_file_records(jcr, db, JobId);
    POOL_MEM own(PM_MESSAGE), base(PM_MESSAGE);
    Mmsg(own, own_files, JobId);
    Mmsg(base, base_files, JobId);
    // One statement, so both kinds of files share one heading and frame. UNION ALL passes the rows
    // on, where a plain UNION would first compare them all to drop duplicates.
    list_files(jcr, db, std::string(own.c_str()) + " UNION ALL " + base.c_str(), send, ctx);
}

void db_list_base_files_for_job(JCR* jcr, B_DB* db, JobId_t JobId, DB_LIST_HANDLER* send, void* ctx) {
    CatalogLock lock(db);
    POOL_MEM base(PM_MESSAGE);
    Mmsg(base, base_files, JobId);
    list_files(jcr, db, base.c_str(), send, ctx);
}
