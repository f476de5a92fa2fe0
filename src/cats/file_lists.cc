// Lists of files: the newest version of every file of some jobs, and what a backup takes over from its base jobs.
#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "cats/file_writer.h"
#include "cats/files.h"
#include "cats/helpers.h"
#include "cats/jobs.h"
#include "cats/sqltexts.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// Takes the digest column out of a finished statement, so that the handler gets a column less.
void remove_digest(char* statement) {
    constexpr char column[] = ", MD5";
    while ((statement = strstr(statement, column))) memset(statement, ' ', sizeof(column) - 1);
}

bool no_jobs(B_DB* db, const char* jobids) {
    if (*jobids) return false;
    Mmsg(db->errmsg, "ERR=JobIds are empty\n");
    return true;
}

// Passes rows on and remembers that the handler wants no more, since a list may take several statements.
struct Relay {
    DB_RESULT_HANDLER* handler;
    void* ctx;
    bool stopped = false;
};

int relay_row(void* context, int num_fields, char** row) {
    auto* relay = static_cast<Relay*>(context);
    relay->stopped = relay->handler(relay->ctx, num_fields, row) != 0;
    return relay->stopped;
}

// What a list is made of: the files that a job saved, or those that it took over from a base job.
struct Source {
    std::string job;
    std::string taken_by; // the job that uses this base job; empty: the files are its own
};

int collect_source(void* context, int, char** row) {
    static_cast<std::vector<Source>*>(context)->push_back({row[0], row[1]});
    return 0;
}

// A temporary table of what all sources but the first have, each file with the place of the last one that has it. Asking
// for the other versions of each file would read those of every host that has a file of that name, as /usr/bin/ls.
class LaterFiles {
public:
    LaterFiles(B_DB* db, const std::vector<Source>& sources, bool use_delta) : db_(db) {
        std::string jobs;
        for (size_t i = 1; i < sources.size(); i++) jobs += (i == 1 ? "" : ",") + sources[i].job;
        const std::string key = "PathId, FilenameId, DeltaSeq";
        made_ = db_sql_query(db, ("CREATE TEMPORARY TABLE later_files (PRIMARY KEY (" + key +
                                  ")) SELECT PathId, FilenameId, " + (use_delta ? "DeltaSeq" : "0 AS DeltaSeq") +
                                  ", MAX(FIELD(JobId, " + jobs + ")) AS Place FROM File WHERE JobId IN (" + jobs +
                                  ") GROUP BY " + (use_delta ? key : "PathId, FilenameId"))
                                     .c_str());
    }
    ~LaterFiles() {
        if (!made_) return;
        std::string reason = db_strerror(db_);
        db_sql_query(db_, "DROP TEMPORARY TABLE later_files");
        pm_strcpy(db_->errmsg, reason.c_str());
    }
    LaterFiles(const LaterFiles&) = delete;
    LaterFiles& operator=(const LaterFiles&) = delete;
    bool is_made() const { return made_; }

private:
    B_DB* db_;
    bool made_;
};

// The newest versions, source by source: the files of each in the order in which they were saved, less those that a
// later job has again. The files come from an index in the right order, and none of them is held, however many there are.
bool list_in_order(B_DB* db, const std::vector<Source>& sources, bool use_md5, bool use_delta, Relay& relay) {
    std::optional<LaterFiles> later;
    if (sources.size() > 1 && !later.emplace(db, sources, use_delta).is_made()) return false;
    for (size_t i = 0; i < sources.size() && !relay.stopped; i++) {
        const Source& source = sources[i];
        const bool is_last = i + 1 == sources.size();
        std::string query = "SELECT STRAIGHT_JOIN Path.Path, Filename.Name, F.FileIndex, F.JobId, F.LStat, F.DeltaSeq";
        if (use_md5) query += ", F.MD5";
        query += source.taken_by.empty()
                     ? " FROM File AS F FORCE INDEX (FileOrder)"
                     : " FROM BaseFiles AS B FORCE INDEX (BaseJob) JOIN File AS F ON (F.FileId = B.FileId)";
        if (!is_last) {
            query += std::string(" LEFT JOIN later_files AS N ON (N.PathId = F.PathId AND N.FilenameId = F.FilenameId "
                                 "AND N.DeltaSeq = ") +
                     (use_delta ? "F.DeltaSeq" : "0") + " AND N.Place > " + std::to_string(i) + ")";
        }
        query += " JOIN Filename ON (Filename.FilenameId = F.FilenameId) JOIN Path ON (Path.PathId = F.PathId) WHERE ";
        query += source.taken_by.empty() ? "F.JobId = " + source.job
                                         : "B.JobId = " + source.taken_by + " AND B.BaseJobId = " + source.job;
        query += " AND F.FileIndex > 0";
        if (!is_last) query += " AND N.Place IS NULL";
        query += source.taken_by.empty() ? " ORDER BY F.FileIndex" : " ORDER BY B.FileIndex";
        DMSG(100, "q=%s\n", query.c_str());
        if (!db_big_sql_query(db, query.c_str(), relay_row, &relay)) return false;
    }
    return true;
}

// True for jobs that use no base job, and for the usual case of one that the oldest of them uses. With others, which file
// is the newest can't be told from one index.
bool can_list_in_order(const std::vector<Source>& sources) {
    for (size_t i = 1; i < sources.size(); i++) {
        if (!sources[i].taken_by.empty() || sources[i].job == sources[0].job) return false;
    }
    return true;
}

} // namespace

bool db_get_file_list(JCR* jcr, B_DB* db, const char* jobids, bool use_md5, bool use_delta, DB_RESULT_HANDLER* handler,
                      void* ctx) {
    CatalogLock lock(db);
    if (no_jobs(db, jobids)) return false;
    POOL_MEM query(PM_MESSAGE);
    std::vector<Source> sources;
    Mmsg(query,
         "SELECT JobId, '' AS TakenBy, JobTDate, JobId AS Holder FROM Job WHERE JobId IN (%s) UNION ALL SELECT "
         "U.BaseJobId, U.JobId, JobTDate, U.JobId FROM (SELECT DISTINCT JobId, BaseJobId FROM BaseFiles WHERE JobId IN "
         "(%s)) AS U JOIN Job USING (JobId) ORDER BY JobTDate, Holder, TakenBy DESC",
         jobids, jobids);
    if (!db_sql_query(db, query.c_str(), collect_source, &sources)) return false;
    for (const Source& source : sources) {
        if (!db_flush_file_records(jcr, db, static_cast<JobId_t>(str_to_uint64(source.job.c_str())))) return false;
    }
    if (can_list_in_order(sources)) {
        Relay relay = {handler, ctx};
        return list_in_order(db, sources, use_md5, use_delta, relay);
    }

    const SqlByKind& versions =
        use_delta ? select_recent_version_with_basejob_and_delta : select_recent_version_with_basejob;
    POOL_MEM inner(PM_MESSAGE);
    Mmsg(inner, runtime_format(versions[db_get_type_index(db)]), jobids, jobids);
    Mmsg(
        query,
        "SELECT Path.Path, Filename.Name, T1.FileIndex, T1.JobId, LStat, DeltaSeq, MD5 FROM ( %s ) AS T1 JOIN Filename "
        "ON (Filename.FilenameId = T1.FilenameId) JOIN Path ON (Path.PathId = T1.PathId) WHERE FileIndex > 0 ORDER BY "
        "T1.JobTDate, T1.JobId, FileIndex ASC",
        inner.c_str());
    if (!use_md5) remove_digest(query.c_str());
    DMSG(100, "q=%s\n", query.c_str());
    return db_big_sql_query(db, query.c_str(), handler, ctx);
}

bool db_get_file_names(B_DB* db, const char* jobids, DB_RESULT_HANDLER* handler, void* ctx) {
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query,
         "SELECT Path.Path, Filename.Name, 1, 0, '', 0 FROM (SELECT DISTINCT PathId, FilenameId FROM File WHERE JobId "
         "IN "
         "(%s)) AS Known JOIN Path USING (PathId) JOIN Filename USING (FilenameId)",
         jobids);
    return db_big_sql_query(db, query.c_str(), handler, ctx);
}

// --- Base jobs ------------------------------------------------------------------------------------------------------
// new_basefile + JobId has the newest files of the base jobs, basefile + JobId those that the file daemon found
// unchanged.

void db_drop_base_file_list(JCR* jcr, B_DB* db) {
    CatalogLock lock(db);
    std::string reason = db_strerror(db);
    Mmsg(db->cmd, "DROP TEMPORARY TABLE IF EXISTS new_basefile%u, basefile%u", jcr->JobId.get(), jcr->JobId.get());
    db_sql_query(db, db->cmd);
    pm_strcpy(db->errmsg, reason.c_str());
}

bool db_create_base_file_list(JCR* jcr, B_DB* db, const char* jobids) {
    CatalogLock lock(db);
    if (no_jobs(db, jobids)) return false;
    db_drop_base_file_list(jcr, db); // of an earlier try
    int kind = db_get_type_index(db);
    int64 JobId = jcr->JobId;
    Mmsg(db->cmd, runtime_format(create_temp_basefile[kind]), JobId);
    if (!db_sql_query(db, db->cmd)) return false;
    POOL_MEM versions(PM_MESSAGE);
    Mmsg(versions, runtime_format(select_recent_version[kind]), jobids);
    Mmsg(db->cmd, runtime_format(create_temp_new_basefile[kind]), JobId, versions.c_str());
    return db_sql_query(db, db->cmd);
}

bool db_get_base_file_list(JCR* jcr, B_DB* db, bool use_md5, DB_RESULT_HANDLER* handler, void* ctx) {
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query,
         "SELECT Path, Name, FileIndex, JobId, LStat, 0 As DeltaSeq, MD5 FROM new_basefile%u ORDER BY JobId, "
         "FileIndex ASC",
         jcr->JobId.get());
    if (!use_md5) remove_digest(query.c_str());
    return db_sql_query(db, query.c_str(), handler, ctx);
}

bool db_create_base_file_attributes_record(JCR* jcr, B_DB* db, ATTR_DBR* ar) {
    CatalogLock lock(db);
    DMSG(100, "create_base_file Fname=%s\n", ar->fname);
    split_path_and_file(jcr, db, ar->fname);
    EscapedText name(jcr, db, db->fname, db->fname_len);
    EscapedText path(jcr, db, db->path, db->path_len);
    Mmsg(db->cmd, "INSERT INTO basefile%u (Path, Name) VALUES ('%s','%s')", jcr->JobId.get(), path.c_str(),
         name.c_str());
    return INSERT_DB(jcr, db, db->cmd);
}

// A base job may have been moved since the list was made.
static bool refer_to_moved_files(B_DB* db, const std::string& JobId) {
    db_list_ctx bases;
    const std::string query = "SELECT DISTINCT BaseJobId FROM BaseFiles WHERE JobId=" + JobId;
    if (!db_sql_query(db, query.c_str(), db_list_handler, &bases)) return false;
    if (bases.count == 0) return true;
    const std::string moved = "SELECT Gone.JobId AS Gone,Heir.JobId AS Heir FROM Job AS Gone JOIN Job AS Heir ON "
                              "(Heir.PriorJobId=Gone.JobId AND Heir.Type='B') WHERE Gone.Type='M' AND Gone.JobId IN (";
    return db_sql_query(db, succession_of_base_files(moved + bases.list + ")").c_str());
}

bool db_commit_base_file_attributes_record(JCR* jcr, B_DB* db) {
    CatalogLock lock(db);
    uint32_t JobId = jcr->JobId;
    const std::string own = std::to_string(JobId);
    // Whoever moves a base job from now on changes the new rows as well.
    bool ok = db_sql_query(db, ("UPDATE Job SET HasBase=1 WHERE JobId=" + own).c_str());
    Mmsg(db->cmd,
         "INSERT INTO BaseFiles (BaseJobId, JobId, FileId, FileIndex) SELECT B.JobId AS BaseJobId, %u AS JobId, "
         "B.FileId, B.FileIndex FROM new_basefile%u AS B STRAIGHT_JOIN basefile%u AS A FORCE INDEX (Digest) ON "
         "(A.Digest = UNHEX(SHA1(CONCAT(B.Path,B.Name))) AND A.Path = B.Path AND A.Name = B.Name) ORDER BY B.FileId",
         JobId, JobId, JobId);
    ok = ok && db_sql_query(db, db->cmd);
    jcr->nb_base_files_used = ok ? static_cast<uint64>(sql_affected_rows(db)) : 0;
    ok = ok && refer_to_moved_files(db, own);
    if (!ok) db_report(jcr, M_FATAL, db);

    db_drop_base_file_list(jcr, db);
    return ok;
}
