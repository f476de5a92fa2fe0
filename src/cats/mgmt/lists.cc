// Lists over the catalog's own tables for the management console, and the settings of the system's own backup.
#include "cats/mgmt/lists.h"

#include <string_view>

#include "cats/helpers.h"
#include "cats/mgmt/table.h"
#include "cats/rows.h"
#include "lib/messages/report.h"

namespace {

// Jobs that have ended, and those of them whose data a restore can use.
constexpr char ended[] = " AND Job.JobStatus IN ('T','W','E','e','f','A')";
// Leaves out 'E', 'f' and 'A' of the letters above. Both texts begin with " AND ", so they must
// follow a condition that is already in the WHERE clause.
constexpr char usable[] = " AND Job.JobStatus IN ('T','W','e')";

// The conditions that a caller's record asks for, each beginning with " AND ".
class Filter {
public:
    // Those who use it take the CatalogLock first, as compare escapes its texts through the
    // handle.
    Filter(JCR* jcr, B_DB* db, CallSite site = CallSite()) : jcr_(jcr), db_(db), site_(site) {}

    // An empty text adds no condition, so a field that the caller left alone doesn't narrow the
    // list. "nightly" for Job.Name adds " AND Job.Name='nightly'".
    void equals(const char* column, const char* text) {
        if (*text) compare(column, "=", text);
    }
    // The letter goes into the statement without escaping, so the check must come first: it keeps
    // quotes and other characters out. 0 means not set; 66 for Job.Type adds " AND Job.Type='B'".
    void letter(const char* column, int letter) {
        if (letter == 0) return;
        if (is_letter(letter)) {
            text_ += std::string(" AND ") + column + "='" + static_cast<char>(letter) + "'";
        } else if (valid_) {
            // Only the first bad letter is reported; `valid_` stays false from then on.
            refuse(db_, site_, AL_ERROR, std::string(column) + " is no letter");
            valid_ = false;
        }
    }
    // Needs both times; one alone is ignored. Both bounds are exclusive: a job that began exactly
    // at cStartTime is left out, and so is one that was still running at cEndTime.
    void between(const JOB_DBR& filter) {
        if (!*filter.cStartTime || !*filter.cEndTime) return;
        compare("Job.StartTime", ">", filter.cStartTime);
        compare("Job.EndTime", "<", filter.cEndTime);
    }

    // Ask this before using text(). A refused letter is merely absent from the text, so the
    // statement would run with a wider choice than the caller wanted.
    bool valid() const { return valid_; }
    const std::string& text() const { return text_; }

private:
    // Only `text` is escaped; `column` and `how` go in as they are and must be constants of the
    // code. The temporary EscapedText lives until the end of the full expression, long enough for
    // its characters to be copied.
    void compare(const char* column, const char* how, const char* text) {
        text_ += std::string(" AND ") + column + how + "'" + EscapedText(jcr_, db_, text).c_str() + "'";
    }

    JCR* jcr_;
    B_DB* db_;
    CallSite site_;
    std::string text_;
    bool valid_ = true;
};

// Returns false so that a caller can log and leave in one statement, before it takes the lock.
bool missing_argument(CallSite site = CallSite()) {
    log_line(site, AL_DEBUG, "rlist or jr is null. please new first.");
    return false;
}

// Runs the SELECT and appends a record for each row, which `read` fills. The two texts are for the log: the statement,
// and that there are no rows.
template<class Record>
bool append_rows(JCR* jcr, B_DB* db, alist* rlist, const std::string& query, const char* shown, const char* none,
                 void read(SQL_ROW, Record&), CallSite site = CallSite()) {
    // `shown` is a format with one %s for the statement. It is logged before the query runs, so a
    // failing statement is in the log as well.
    log_statement(db, site, shown, query);
    if (!QUERY_DB(jcr, db, query.c_str())) {
        log_line(site, AL_ERROR, "%s.", db->errmsg);
        return false;
    }
    // Comes after the failed case has returned, since only a query that succeeded has a result to
    // look after.
    ResultGuard result(db);
    // No rows are worth a warning but aren't a failure: the list stays as it was and the function
    // returns true.
    if (sql_num_rows(db) == 0) log_line(site, AL_WARNING, "%s", none);
    while (SQL_ROW row = sql_fetch_row(db)) {
        // The memory is zeroed and no constructor runs, so a Record must be valid as all zero
        // bytes. Fields that `read` doesn't fill stay 0 or empty. Once appended, the record is
        // left to the list.
        auto* record = static_cast<Record*>(bcalloc(1, sizeof(Record)));
        read(row, *record);
        rlist->append(record);
    }
    return true;
}

// Lets read_row store a column such as 'B' as a character code in an int field, where a plain int
// would be read as a number.
Letter letter(int& field) {
    return {field, 0};
}

} // namespace

// --- Jobs

bool db_get_joblist_record(JCR* jcr, B_DB* db, alist* rlist, const JOB_DBR* filter) {
    if (!rlist || !filter) return missing_argument();
    // Held until the return, so that escaping, the query and the reading of its rows use the
    // handle without interruption.
    CatalogLock lock(db);
    Filter conditions(jcr, db);
    conditions.letter("Job.Type", filter->JobType);
    conditions.letter("Job.AgentType", filter->AgentType);
    conditions.letter("Job.JobStatus", filter->JobStatus);
    conditions.equals("Job.Name", filter->Name);
    // Restores have no pool, copies and migrations no client.
    bool client = filter->JobType != JT_COPY && filter->JobType != JT_MIGRATE;
    // Each flag decides three things together: the name condition, the selected columns and the
    // join. They must agree, as a condition on Client.Name or Pool.Name without its join would
    // make the statement fail.
    bool pool = filter->JobType != JT_RESTORE;
    if (client) conditions.equals("Client.Name", filter->ClientName);
    if (pool) conditions.equals("Pool.Name", filter->PoolName);
    conditions.between(*filter);
    if (!conditions.valid()) return false;

    // The newest jobs first: the server would rather read all of each pool and sort them.
    std::string query = "SELECT STRAIGHT_JOIN Job.JobId,Job.UserId,Job.Job,Job.Name,Job.Type,Job.AgentType,Job.Level,";
    // The constants take the places of the two missing columns, so that every form of the
    // statement has the same number and order of columns and one read_row fits them all. A list of
    // copies gets ClientId 0 and an empty ClientName.
    query += client ? "Job.ClientId,Client.Name," : "0,'',";
    query += "Job.JobStatus,Job.SchedTime,Job.StartTime,Job.EndTime,Job.RealEndTime,Job.JobTDate,Job.VolSessionId,"
             "Job.VolSessionTime,Job.JobFiles,Job.JobBytes,Job.ReadBytes,Job.JobErrors,Job.JobMissingFiles,";
    query += pool ? "Job.PoolId,Pool.Name," : "0,'',";
    query += "Job.FileSetId,Job.PriorJobId,Job.PurgedFiles,Job.HasBase FROM Job";
    // This is an inner join, so a job whose ClientId has no row in Client isn't listed; the same
    // goes for Pool below.
    if (client) query += " JOIN Client ON Client.ClientId=Job.ClientId";
    if (pool) query += " JOIN Pool ON Pool.PoolId=Job.PoolId";
    // The UserId condition is always there, which gives the texts beginning with " AND " something
    // to follow.
    query +=
        " WHERE Job.UserId=" + std::to_string(filter->UserId) + ended + conditions.text() + " ORDER BY Job.JobId DESC";
    // Applied after the descending order: a limit of 20 gives the 20 highest ids. 0 or less means
    // no limit.
    if (filter->limit > 0) query += " LIMIT " + std::to_string(filter->limit);
    return append_rows<JOB_DBR>(
        jcr, db, rlist, query, "get joblist record sql_cmd:%s.", "No job records.", [](SQL_ROW row, JOB_DBR& job) {
            // Columns reach the fields by position alone, so a change to the SELECT needs the same
            // change here.
            read_row(row, job.JobId, job.UserId, job.Job, job.Name, letter(job.JobType), letter(job.AgentType),
                     letter(job.JobLevel), job.ClientId, job.ClientName, letter(job.JobStatus), job.cSchedTime,
                     job.cStartTime, job.cEndTime, job.cRealEndTime, job.JobTDate, job.VolSessionId, job.VolSessionTime,
                     job.JobFiles, job.JobBytes, job.ReadBytes, job.JobErrors, job.JobMissingFiles, job.PoolId,
                     job.PoolName, job.FileSetId, job.PriorJobId, job.PurgedFiles, job.HasBase);
        });
}

bool db_get_jobresset_record(JCR* jcr, B_DB* db, alist* rlist, const JOB_DBR* filter) {
    if (!rlist || !filter) return missing_argument();
    CatalogLock lock(db);
    Filter conditions(jcr, db);
    // Only the agent type and the times are taken from the filter besides UserId; its JobType or
    // Name has no effect here.
    conditions.letter("Job.AgentType", filter->AgentType);
    conditions.between(*filter);
    if (!conditions.valid()) return false;
    std::string query = "SELECT Job.JobId,Job.Job,Job.Name,Job.Level,Client.Name,Job.JobBytes,Job.Type FROM Job JOIN "
                        "Client ON Client.ClientId=Job.ClientId WHERE Job.UserId=" +
                        std::to_string(filter->UserId) + usable + " AND Job.Type IN ('B','C')" + conditions.text() +
                        " ORDER BY Job.JobId";
    return append_rows<JOB_DBR>(jcr, db, rlist, query, "get jobresset record sql_cmd:%s.", "No job records.",
                                [](SQL_ROW row, JOB_DBR& job) {
                                    // The other fields stay zero, JobStatus among them, although
                                    // the statement chose the rows by it.
                                    read_row(row, job.JobId, job.Job, job.Name, letter(job.JobLevel), job.ClientName,
                                             job.JobBytes, letter(job.JobType));
                                });
}

bool db_get_joblog_record(JCR* jcr, B_DB* db, alist* rlist, int32_t JobId) {
    // A negative id is turned away before the lock; 0 is looked up like any other.
    if (!rlist || JobId < 0) {
        LOGMSG(AL_DEBUG, "rlist is null. please new first.");
        return false;
    }
    CatalogLock lock(db);
    std::string query =
        "SELECT LogId,JobId,Time,LogText FROM Log WHERE Log.JobId=" + std::to_string(JobId) + " ORDER BY LogId";
    return append_rows<JOBLOG_DBR>(
        jcr, db, rlist, query, "get joblog record sql_cmd:%s.", "No joblog records.",
        [](SQL_ROW row, JOBLOG_DBR& line) { read_row(row, line.LogId, line.JobId, line.Time, line.LogText); });
}

bool db_delete_joblog_record(JCR* jcr, B_DB* db, JobId_t JobId) {
    CatalogLock lock(db);
    // The row must be of an ended job, and either its status isn't 'T' or it has errors. 'T' with
    // 0 errors stays, 'T' with 2 errors goes, 'f' goes whatever its errors, and a status outside
    // `ended` stays.
    Mmsg(db->cmd, "DELETE FROM Job WHERE JobId=%u%s AND (JobStatus<>'T' OR JobErrors>0)", JobId,
         static_cast<const char*>(ended));
    int deleted = DELETE_DB(jcr, db, db->cmd);
    LOGMSG(AL_DEBUG, "Deleted %d Job records.", deleted);
    // Only a failed statement gives false. When nothing matched, `deleted` is 0 and the answer is
    // true, unlike the delete operations of the management tables.
    return deleted >= 0;
}

// --- Volumes

bool db_list_all_media_record(JCR* jcr, B_DB* db, alist* rlist, const MEDIA_DBR* filter) {
    if (!rlist || !filter) return missing_argument();
    CatalogLock lock(db);
    Filter conditions(jcr, db);
    conditions.equals("Storage.Name", filter->StorageName);
    conditions.equals("ResStorageUnit.StorageServer", filter->StorageServer);
    conditions.equals("Pool.Name", filter->PoolName);
    // A volume needs a match in all three other tables to be listed, and it appears once for each
    // unit that bears its storage's name. The cast prints UserId as a signed 32-bit number, so
    // that 4294967295 is compared as -1.
    std::string query =
        "SELECT Media.MediaId,Media.UserId,Media.VolumeName,Media.Slot,Media.PoolId,Pool.Name,Media.MediaType,"
        "Media.MediaTypeId,Media.LabelType,Media.FirstWritten,Media.LastWritten,Media.LabelDate,Media.VolJobs,"
        "Media.VolFiles,Media.VolBlocks,Media.VolMounts,Media.VolBytes,Media.VolParts,Media.VolErrors,Media.VolWrites,"
        "Media.VolCapacityBytes,Media.VolStatus,Media.Enabled,Media.Recycle,Media.ActionOnPurge,Media.VolRetention,"
        "Media.VolUseDuration,Media.MaxVolJobs,Media.MaxVolFiles,Media.MaxVolBytes,Media.InChanger,Media.StorageId,"
        "Storage.Name,Media.DeviceId,Media.MediaAddressing,Media.VolReadTime,Media.VolWriteTime,Media.EndFile,"
        "Media.EndBlock,Media.LocationId,Media.RecycleCount,Media.InitialWrite,Media.ScratchPoolId,"
        "Media.RecyclePoolId,Media.Barcode,ResStorageUnit.StorageServer FROM Media,Pool,Storage,ResStorageUnit WHERE "
        "Media.PoolId=Pool.PoolId AND Media.StorageId=Storage.StorageId AND Storage.Name=ResStorageUnit.Name" +
        conditions.text() + " AND Media.UserId=" + std::to_string(static_cast<int32_t>(filter->UserId)) +
        " ORDER BY MediaId";
    return append_rows<MEDIA_DBR>(
        jcr, db, rlist, query, "get all media record sql_cmd:%s.", "No Media records.", [](SQL_ROW row, MEDIA_DBR& mr) {
            // Goes by position, like the job list. The dates land in the fields with a leading c.
            read_row(row, mr.MediaId, mr.UserId, mr.VolumeName, mr.Slot, mr.PoolId, mr.PoolName, mr.MediaType,
                     mr.MediaTypeId, mr.LabelType, mr.cFirstWritten, mr.cLastWritten, mr.cLabelDate, mr.VolJobs,
                     mr.VolFiles, mr.VolBlocks, mr.VolMounts, mr.VolBytes, mr.VolParts, mr.VolErrors, mr.VolWrites,
                     mr.VolCapacityBytes, mr.VolStatus, mr.Enabled, mr.Recycle, mr.ActionOnPurge, mr.VolRetention,
                     mr.VolUseDuration, mr.MaxVolJobs, mr.MaxVolFiles, mr.MaxVolBytes, mr.InChanger, mr.StorageId,
                     mr.StorageName, mr.DeviceId, mr.MediaAddressing, mr.cVolReadTime, mr.cVolWriteTime, mr.EndFile,
                     mr.EndBlock, mr.LocationId, mr.RecycleCount, mr.cInitialWrite, mr.ScratchPoolId, mr.RecyclePoolId,
                     mr.Barcode, mr.StorageServer);
        });
}

bool db_get_tape_media_labelinfo_record(JCR* jcr, B_DB* db, alist* rlist, const MEDIA_DBR* filter) {
    if (!rlist || !filter) return missing_argument();
    CatalogLock lock(db);
    // Storage isn't joined, so volumes without a Storage row are listed too. A volume whose
    // MediaType is NULL is left out, because the comparison with 'Disk' isn't true for it.
    std::string query = "SELECT Media.VolumeName,Pool.Name,Media.Barcode FROM Media,Pool WHERE "
                        "Media.PoolId=Pool.PoolId AND Media.UserId=" +
                        std::to_string(static_cast<int32_t>(filter->UserId)) +
                        " AND Media.MediaType!='Disk' ORDER BY MediaId";
    return append_rows<MEDIA_DBR>(
        jcr, db, rlist, query, "db_get_tape_media_labelinfo_record sql_cmd:%s.", "No Media records.",
        [](SQL_ROW row, MEDIA_DBR& mr) { read_row(row, mr.VolumeName, mr.PoolName, mr.Barcode); });
}

bool db_get_disk_media_labelinfo_record(JCR* jcr, B_DB* db, MEDIA_DBR* mr) {
    CatalogLock lock(db);
    // `mr` is both question and answer: VolumeName and StorageServer are read here, and the three
    // result fields are written only when exactly one row comes back.
    EscapedText volume(jcr, db, mr->VolumeName), server(jcr, db, mr->StorageServer);
    Mmsg(db->cmd,
         "SELECT Pool.Name,Storage.Name,Media.VolCapacityBytes FROM Media,Pool,Storage,ResStorageUnit WHERE "
         "Media.PoolId=Pool.PoolId AND Media.StorageId=Storage.StorageId AND Storage.Name=ResStorageUnit.Name AND "
         "Media.VolumeName='%s' AND ResStorageUnit.StorageServer='%s'",
         volume.c_str(), server.c_str());
    LOGMSG(AL_DEBUG, "Get media record: %s.", db->cmd);
    if (QUERY_DB(jcr, db, db->cmd)) {
        ResultGuard result(db);
        SQL_ROW row = sql_fetch_row(db);
        // Two rows are as useless as none, since nothing tells which unit is meant; the case is
        // logged separately below.
        if (sql_num_rows(db) == 1 && row) {
            read_row(row, mr->PoolName, mr->StorageName, mr->VolCapacityBytes);
            return true;
        }
        if (sql_num_rows(db) > 1) LOGMSG(AL_ERROR, "More than one Media!: %d.", sql_num_rows(db));
    }
    // Reached by a failed query, by no row and by several, so all three leave this same message in
    // errmsg.
    Mmsg(db->errmsg, "Media record not found in Catalog.\n");
    LOGMSG(AL_ERROR, "%s.", db->errmsg);
    return false;
}

// --- The system's own backup

namespace {

// Whether the table has one row of this name; `what` is for the log.
bool names_one_row(JCR* jcr, B_DB* db, const char* table, const char* what, const char* name) {
    // Takes no lock; the caller holds it. `table` goes into the statement unescaped and must be a
    // constant, while `name` comes from the settings and is escaped.
    EscapedText escaped(jcr, db, name);
    Mmsg(db->cmd, "SELECT Name FROM %s WHERE Name='%s'", table, escaped.c_str());
    LOGMSG(AL_DEBUG, "check %s name is valid. cmd:%s.", what, db->cmd);
    if (!QUERY_DB(jcr, db, db->cmd)) return false;
    // Ends with this call, so the check of the next name can run its own query on the handle.
    ResultGuard result(db);
    if (sql_num_rows(db) == 1) return true;
    LOGMSG(AL_ERROR, "%s name %s is invalid.", what, name);
    return false;
}

} // namespace

bool db_get_sysbackupinfo_record(JCR* jcr, B_DB* db, SysBackupInfo* info) {
    if (!info) return false;
    CatalogLock lock(db);
    // The order matters when a key occurs twice: the row with the higher id is read last and its
    // value stays.
    Mmsg(db->cmd, "SELECT id,param_key,param_value FROM SysConfig ORDER BY id");
    LOGMSG(AL_DEBUG, "get sysbackup info from sysconfig record cmd:%s.", db->cmd);
    if (!QUERY_DB(jcr, db, db->cmd)) {
        LOGMSG(AL_ERROR, "%s.", db->errmsg);
        return false;
    }
    {
        // The block closes this result before names_one_row puts new queries on the same handle.
        ResultGuard result(db);
        if (sql_num_rows(db) == 0) LOGMSG(AL_WARNING, "No SysConfig records.");
        while (SQL_ROW row = sql_fetch_row(db)) {
            // A NULL key can't become a string_view, and a NULL value leaves what the caller had
            // in the field.
            if (!row[1] || !row[2]) continue;
            std::string_view key = row[1];
            if (key == "SysBackupPool") {
                read_column(row[2], info->SysBackupPool);
            } else if (key == "SysBackupUnit") {
                read_column(row[2], info->SysBackupUnit);
            } else if (key == "SysBackupTime") {
                read_column(row[2], info->SysBackupTime);
            } else if (key == "SysBackupEnable") {
                read_column(row[2], info->SysBackupEnable);
            } else {
                // Skips the log line below, so that values of other keys aren't written to the
                // log.
                continue;
            }
            LOGMSG(AL_DEBUG, "sysBackupInfo->%s:%s.", row[1], row[2]);
        }
    }
    // The unit is looked up only when the pool is found. The names are checked even if
    // SysBackupEnable is 0, and `info` keeps the values read when the answer is false.
    return names_one_row(jcr, db, "ResPool", "pool", info->SysBackupPool) &&
           names_one_row(jcr, db, "ResStorageUnit", "storage unit", info->SysBackupUnit);
}
