// Makes the rows behind the tree of saved files: the parent of each folder, and the folders that each job has something
// in. Everything goes in large pieces; a job of a million files takes seconds.
#include <set>
#include <unordered_set>

#include "cats/browse.h"
#include "cats/file_writer.h"
#include "cats/helpers.h"
#include "cats/jobs.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// One build at a time, and none while the tables are emptied. Order: lib/lock_order.h
pthread_mutex_t build_mutex = PTHREAD_MUTEX_INITIALIZER;

constexpr size_t FOLDERS_AT_ONCE = 500; // in memory, and in one statement; a path may have 64 KB

// The folders that have their parent: none of their ancestors has to be looked at again.
class pathid_cache {
public:
    bool lookup(uint32_t PathId) const { return ids_.contains(PathId); }
    void insert(uint32_t PathId) { ids_.insert(PathId); }

private:
    std::unordered_set<uint32_t> ids_;
};

struct Folder {
    uint32_t PathId;
    std::string path;
};

// One build, of any number of jobs.
class CacheBuild {
public:
    CacheBuild(JCR* jcr, B_DB* db) : jcr_(jcr), db_(db) {}
    bool add_job(JobId_t JobId);

private:
    bool link_folders_of(const std::string& JobId);
    // On success the vector comes back empty, so a caller can fill it again for its next piece.
    bool link(std::vector<Folder>& folders);

    JCR* jcr_;
    B_DB* db_;
    // Kept from job to job: a chain of folders that several jobs share is climbed only once in a
    // build.
    pathid_cache linked_;
};

// Gives each folder its parent, then the parents theirs, up to the root.
bool CacheBuild::link(std::vector<Folder>& folders) {
    // Each turn goes up one level. For "/etc/ssh/" the first writes its parent "/etc/", the second
    // gives "/etc/" the parent "/", and the third gives "/" the empty path, where the climb ends.
    while (!folders.empty()) {
        std::vector<std::string_view> parents;
        for (const Folder& folder : folders) parents.push_back(bvfs_parent_dir(folder.path));
        std::vector<uint32_t> ids;
        if (!db_->file_writer->resolve_paths(jcr_, db_, parents, ids)) return false;

        // An ancestor may have its row from an earlier build, which linked_ knows nothing of;
        // IGNORE lets such a duplicate pass.
        std::string insert = "INSERT IGNORE INTO PathHierarchy (PathId, PPathId) VALUES ";
        std::vector<Folder> above;
        std::set<uint32_t> seen;
        for (size_t i = 0; i < folders.size(); i++) {
            if (i > 0) insert += ',';
            insert += "(" + std::to_string(folders[i].PathId) + "," + std::to_string(ids[i]) + ")";
            linked_.insert(folders[i].PathId);
            bool is_root = parents[i].empty();
            // Folders side by side share their parent, so `seen` takes it once. The path is copied
            // because the views in `parents` point into `folders`, which is replaced below. The
            // empty path is never carried on and so gets no parent, which ends the recursive
            // queries too.
            if (!is_root && seen.insert(ids[i]).second) above.push_back({ids[i], std::string(parents[i])});
        }
        if (!db_change(db_, {insert})) return false;
        // Only after the whole piece is entered: with "/a/b/" and "/a/" in one piece, "/a/" is
        // also found as a parent, and it may come later in the list than its child.
        std::erase_if(above, [this](const Folder& folder) { return linked_.lookup(folder.PathId); });
        folders = std::move(above);
    }
    return true;
}

// Goes through the folders in the order of their PathId, each piece starting behind the last id of
// the one before. This needs the outer ORDER BY as well, since `last` is taken from the last row.
bool CacheBuild::link_folders_of(const std::string& JobId) {
    // A piece of the job's folders, each with its path if it has no parent yet.
    struct Piece {
        std::vector<Folder> unlinked;
        std::string last = "0";
        size_t count;
    } piece;
    auto take = [](void* context, int, char** row) {
        auto* piece = static_cast<Piece*>(context);
        piece->count++;
        piece->last = row[0];
        // The path is NULL where the folder has its parent already, as the join then finds no
        // Path. Such a row still counts, or a piece of known folders would look like the end.
        if (row[1] && *row[1]) piece->unlinked.push_back({static_cast<uint32_t>(str_to_uint64(row[0])), row[1]});
        return 0;
    };
    do {
        // 1200 folders come as 500, 500 and 200; with exactly 1000 a third, empty piece ends the
        // loop.
        piece.count = 0;
        std::string query = "SELECT Own.PathId, Path FROM (SELECT DISTINCT PathId FROM File WHERE JobId=" + JobId +
                            " AND PathId>" + piece.last + " ORDER BY PathId LIMIT " + std::to_string(FOLDERS_AT_ONCE) +
                            ") AS Own LEFT JOIN PathHierarchy AS Known ON (Known.PathId=Own.PathId) LEFT JOIN Path ON "
                            "(Path.PathId=Own.PathId AND Known.PathId IS NULL) ORDER BY Own.PathId";
        if (!db_sql_query(db_, query.c_str(), take, &piece) || !link(piece.unlinked)) return false;
    } while (piece.count == FOLDERS_AT_ONCE);
    return true;
}

bool CacheBuild::add_job(JobId_t JobId) {
    const std::string id = std::to_string(JobId);
    db_int64_ctx wanted, ended;
    if (!db_sql_query(db_, ("SELECT 1 FROM Job WHERE HasCache=0 AND JobId=" + id).c_str(), db_int64_handler, &wanted)) {
        return false;
    }
    // A job that has its rows, or isn't in the catalog, counts as done.
    if (wanted.count == 0) return true;
    // Asked before its files are read: what it saves afterwards is for the next build.
    const std::string has_ended = "SELECT 1 FROM Job WHERE JobStatus IN ('T','W','E','f','A') AND JobId=" + id;
    if (!db_sql_query(db_, has_ended.c_str(), db_int64_handler, &ended)) return false;

    db_list_ctx base;
    // The folders of the base jobs need their parents too, because the statement below also climbs
    // from the files taken over from them. It finds only parents that are in PathHierarchy by
    // then, so all linking comes first.
    if (!db_get_used_base_jobids(jcr_, db_, id.c_str(), &base) || !link_folders_of(id)) return false;
    const char* position = base.list;
    for (uint32_t base_job; get_next_jobid_from_list(&position, &base_job) > 0;) {
        if (!link_folders_of(std::to_string(base_job))) return false;
    }
    // Rows from a call during the job's run go first. A job with one file in "/etc/ssh/" then gets
    // rows for that folder, "/etc/", "/" and the empty path. UNION drops what was seen already, so
    // a parent reached from many folders is climbed from once.
    std::vector<std::string> changes = {
        "DELETE FROM PathVisibility WHERE JobId=" + id,
        "INSERT IGNORE INTO PathVisibility (PathId, JobId) WITH RECURSIVE Seen (PathId) AS (SELECT PathId FROM File "
        "WHERE "
        "JobId=" +
            id + " UNION SELECT PathId FROM BaseFiles JOIN File USING (FileId) WHERE BaseFiles.JobId=" + id +
            " UNION SELECT PPathId FROM Seen JOIN PathHierarchy USING (PathId)) SELECT PathId, " + id + " FROM Seen"};
    // A running job keeps HasCache=0, which makes the next call build its rows anew.
    if (ended.count > 0) changes.push_back("UPDATE Job SET HasCache=1 WHERE JobId=" + id);
    return db_change(db_, changes);
}

} // namespace

bool bvfs_update_path_hierarchy_cache(JCR* jcr, B_DB* db, const char* jobids) {
    MutexGuard guard(build_mutex);
    CacheBuild build(jcr, db);
    bool complete = true;
    uint32_t JobId;
    int found;
    // The handle is locked for one job at a time, so that others can use it in between. A job that
    // fails doesn't keep the rest from their rows, but the result is false, as it is when the list
    // can't be read to its end.
    while ((found = get_next_jobid_from_list(&jobids, &JobId)) > 0) {
        CatalogLock lock(db);
        if (!build.add_job(JobId)) complete = false;
    }
    return complete && found == 0;
}

bool bvfs_update_cache(JCR* jcr, B_DB* db) {
    db_list_ctx jobs, deleted;
    bool complete = db_sql_query(db,
                                 "SELECT JobId FROM Job WHERE HasCache=0 AND Type='B' AND JobStatus IN "
                                 "('T','W','E','f','A') ORDER BY JobId",
                                 db_list_handler, &jobs) &&
                    bvfs_update_path_hierarchy_cache(jcr, db, jobs.list);
    if (!db_sql_query(db,
                      "SELECT Seen.JobId FROM (SELECT JobId FROM PathVisibility GROUP BY JobId) AS Seen LEFT JOIN Job "
                      "USING (JobId) WHERE Job.JobId IS NULL",
                      db_list_handler, &deleted)) {
        return false;
    }
    if (deleted.count == 0) return complete;
    // The removal stands before `complete` so that it also runs when some job failed above.
    return db_change(db, {std::string("DELETE FROM PathVisibility WHERE JobId IN (") + deleted.list + ")"}) && complete;
}

bool Bvfs::update_cache() {
    return bvfs_update_path_hierarchy_cache(jcr_, db_, jobids_.c_str());
}

bool Bvfs::clear_cache() {
    MutexGuard guard(build_mutex);
    // The marks go first: if a TRUNCATE then fails, the jobs are merely built again. The other way
    // round, jobs could be marked as done without having rows. Sizes stored in PathVisibility go
    // as well.
    return db_sql_query(db_, "UPDATE Job SET HasCache=0") && db_sql_query(db_, "TRUNCATE PathHierarchy") &&
           db_sql_query(db_, "TRUNCATE PathVisibility");
}

// --- Sizes ----------------------------------------------------------------------------------------------------------

// Each folder's own sum is also added to all folders above it.
bool Bvfs::fv_update_cache() {
    if (jobids_.empty()) return false;
    // With 10 bytes in "/a/" and 5 in "/a/b/", "/a/" gets 15. UNION ALL matters: two subfolders
    // with equal sums give their parent identical rows, and both must count. Only existing rows
    // are changed, so update_cache has to come before. The comparison takes a single JobId, not a
    // list.
    return db_change(
        db_,
        {"UPDATE PathVisibility JOIN (WITH RECURSIVE Sums (PathId, Size, Files) AS (SELECT PathId, "
         "SUM(base64_decode_lstat(8,LStat)), COUNT(*) FROM File WHERE JobId=" +
         jobids_ +
         " GROUP BY PathId UNION ALL SELECT PPathId, Size, Files FROM Sums JOIN PathHierarchy USING (PathId)) SELECT "
         "PathId, SUM(Size) AS Size, SUM(Files) AS Files FROM Sums GROUP BY PathId) AS Totals USING (PathId) SET "
         "PathVisibility.Size=Totals.Size, PathVisibility.Files=Totals.Files WHERE JobId=" +
         jobids_});
}

// Takes the size and the number of the folder from such a row; both are 0 without one. False: the query failed.
bool Bvfs::fv_read(const char* columns_from, DBId_t PathId, int64* size, int64* files) {
    struct Totals {
        int64 *size, *files;
    } totals = {size, files};
    *size = *files = 0;
    // A later row overwrites an earlier one, so reading PathVisibility wants a single job; the
    // sums over File come as one row for any list.
    auto take = [](void* context, int, char** row) {
        auto* totals = static_cast<Totals*>(context);
        *totals->size = str_to_int64(row[0]);
        *totals->files = str_to_int64(row[1]);
        return 0;
    };
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, "SELECT %s WHERE PathId=%u AND JobId IN (%s)", columns_from, PathId, jobids_.c_str());
    // Without jobs the IN list would be empty, which is no valid SQL.
    return !jobids_.empty() && db_sql_query(db_, query.c_str(), take, &totals);
}

bool Bvfs::fv_get_current_size_and_count(DBId_t PathId, int64* size, int64* files) {
    // A size of 0 is taken as not made yet, even if the folder holds only empty files.
    return fv_read("Size, Files FROM PathVisibility", PathId, size, files) && *size > 0;
}

bool Bvfs::fv_compute_size_and_count(DBId_t PathId, int64* size, int64* files) {
    // The second reading accepts a size of 0, so a folder of empty files succeeds here, though its
    // sums are made again by each call.
    return fv_get_current_size_and_count(PathId, size, files) ||
           (fv_update_cache() && fv_read("Size, Files FROM PathVisibility", PathId, size, files));
}

bool Bvfs::fv_get_size_and_count(DBId_t PathId, int64* size, int64* files) {
    // SUM over no rows is NULL, hence the COALESCE; COUNT gives 0 by itself.
    return fv_read("COALESCE(SUM(base64_decode_lstat(8,LStat)),0), COUNT(*) FROM File", PathId, size, files);
}

bool Bvfs::fv_update_size_and_count(DBId_t PathId, int64 size, int64 files) {
    if (jobids_.empty()) return false;
    POOL_MEM query(PM_MESSAGE);
    // Changes this folder's row in each of the jobs set; the totals of the folders above stay as
    // they were.
    Mmsg(query, "UPDATE PathVisibility SET Size=%lld, Files=%lld WHERE PathId=%u AND JobId IN (%s)", size, files,
         PathId, jobids_.c_str());
    return db_sql_query(db_, query.c_str());
}

void Bvfs::fv_get_big_files(DBId_t PathId, int64 min_size, int32_t limit) {
    if (jobids_.empty()) return;
    POOL_MEM query(PM_MESSAGE);
    // The inner query gives the decoded size a name, which WHERE couldn't use in the same SELECT.
    // A file of exactly min_size is left out.
    Mmsg(query,
         "SELECT FilenameId, Name, Size FROM (SELECT FilenameId, base64_decode_lstat(8,LStat) AS Size FROM File WHERE "
         "PathId=%u AND JobId IN (%s)) AS Sizes JOIN Filename USING (FilenameId) WHERE Size>%lld ORDER BY Size DESC "
         "LIMIT %d",
         PathId, jobids_.c_str(), min_size, limit);
    list(query.c_str());
}

bool bvfs_update_fv_cache(JCR* jcr, B_DB* db, const char* jobids) {
    Bvfs browser(jcr, db);
    bool complete = true;
    uint32_t JobId;
    int found;
    // The sums are made for one job at a time, so a list such as "5,9" is taken apart here. A
    // failure is remembered while the remaining jobs still get theirs.
    while ((found = get_next_jobid_from_list(&jobids, &JobId)) > 0) {
        browser.set_jobid(JobId);
        if (!browser.fv_update_cache()) complete = false;
    }
    return complete && found == 0;
}
