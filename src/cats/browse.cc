// Questions about the tree of saved files. The rows behind it are made in browse_cache.cc.
#include "cats/browse.h"

#include <cstring>
#include <map>

#include "cats/files.h"
#include "cats/helpers.h"
#include "cats/sqltexts.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

// --- Paths ----------------------------------------------------------------------------------------------------------

std::string_view bvfs_parent_dir(std::string_view path) {
    // "/home/eric/" gives "/home/", and so does "/home/a.txt". For "/" nothing is left to search,
    // rfind returns npos, and npos + 1 wraps to 0: the parent is the empty path, which get_root
    // looks up.
    if (path.ends_with('/')) path.remove_suffix(1);
    return path.substr(0, path.rfind('/') + 1); // without a '/': nothing
}

// What follows the parent, as a pointer into `path`: "/home/eric/" gives "eric/", and "/" gives
// "/" because its parent is empty.
const char* bvfs_basename_dir(const char* path) {
    return path + bvfs_parent_dir(path).size();
}

// --- Jobs -----------------------------------------------------------------------------------------------------------

void Bvfs::set_names(std::vector<std::string> jobs, std::vector<std::string> clients, std::vector<std::string> filesets,
                     std::vector<std::string> pools) {
    // Each call replaces all earlier names. The job list isn't filtered again here, so the names
    // count from the next set_jobids or filter_jobid on.
    conditions_.clear();
    auto add = [this](const char* column, const std::vector<std::string>& names) {
        if (names.empty()) return;
        conditions_ += std::string(" AND ") + column + " IN (";
        for (const std::string& name : names) {
            // The last character tells whether a name is there already: after "IN (" it is a
            // bracket, after a name it is a quote. Two names give " AND Job.Name IN ('a','b')".
            if (conditions_.back() == '\'') conditions_ += ',';
            conditions_ += std::string("'") + EscapedText(jcr_, db_, name.c_str()).c_str() + "'";
        }
        conditions_ += ")";
    };
    add("Job.Name", jobs);
    add("Client.Name", clients);
    add("FileSet.FileSet", filesets);
    add("Pool.Name", pools);
}

// The list is put between the brackets of "IN (...)" as it stands, so it must be numbers with
// commas between them. A user or names that are to restrict it must be set before.
void Bvfs::set_jobids(const char* jobids) {
    jobids_ = jobids;
    filter_jobid();
}

void Bvfs::filter_jobid() {
    // With no user and no names there is nothing to restrict, and the list stays exactly as it was
    // given.
    if (jobids_.empty() || (user_.empty() && conditions_.empty())) return;
    CatalogLock lock(db_);
    // The outer joins keep jobs that have no file set or pool, unless a name is asked for there,
    // since a missing name matches none. DISTINCT is needed because a user may reach the same
    // client through several groups.
    std::string query = "SELECT DISTINCT Job.JobId FROM Job JOIN Client USING (ClientId) LEFT JOIN FileSet USING "
                        "(FileSetId) LEFT JOIN Pool ON (Pool.PoolId=Job.PoolId)";
    if (!user_.empty()) {
        query +=
            std::string(" JOIN (SELECT ClientId FROM client_group_member JOIN client_group USING (client_group_id) "
                        "JOIN pweb_client_group_acl USING (client_group_id) JOIN pweb_user USING (userid) WHERE "
                        "pweb_user.username='") +
            EscapedText(jcr_, db_, user_.c_str()).c_str() + "') AS Allowed USING (ClientId)";
    }
    query += " WHERE Job.JobId IN (" + jobids_ + ")" + conditions_;
    db_list_ctx found;
    bool complete = db_sql_query(db_, query.c_str(), db_list_handler, &found);
    // After a failed query the list is empty, so that a restricted session sees no jobs instead of
    // the unfiltered ones.
    jobids_ = complete ? found.list : "";
}

// --- Folders --------------------------------------------------------------------------------------------------------

bool Bvfs::ch_dir(const char* path) {
    // The path is handed over in a buffer of the connection, so the lock must cover both the copy
    // and the lookup. An unknown path still changes the state: PathId_ becomes 0 and the result is
    // false.
    CatalogLock lock(db_);
    db_->path_len = pm_strcpy(db_->path, path);
    ch_dir(db_get_path_record(jcr_, db_));
    return PathId_ != 0;
}

void Bvfs::ch_dir(DBId_t PathId) {
    PathId_ = PathId;
    // An offset belongs to the folder it was counted in; a new folder starts at its first page.
    reset_offset();
}

DBId_t Bvfs::get_root() {
    // ls_files calls this while it holds the lock itself, so the lock must allow nesting in one
    // thread.
    CatalogLock lock(db_);
    db_->path_len = pm_strcpy(db_->path, "");
    return db_get_path_record(jcr_, db_);
}

DBId_t Bvfs::get_dir_filenameid() {
    // Folders are saved as File rows with an empty file name, and this is that name's id. It is
    // kept after the first success; 0 means not known yet, and the next call asks again.
    if (empty_name_ == 0) {
        db_sql_query(db_, "SELECT FilenameId FROM Filename WHERE Name=''", db_int_handler, &empty_name_);
    }
    return empty_name_;
}

// --- Listings -------------------------------------------------------------------------------------------------------

int Bvfs::print_row(void*, int columns, char** row) {
    // Rows of another width are passed over without a message.
    if (columns < 4 || columns > 7) return 0;
    std::string line;
    for (int i = 0; i < columns; i++) {
        if (i > 0) line += '\t';
        // A null column becomes an empty field but keeps its tab, so the later fields stay in
        // their places.
        if (row[i]) line += row[i];
    }
    PMSG(-1, "%s\n", line.c_str());
    return 0;
}

// Hands the rows on. True: as many as wanted came.
bool Bvfs::list(const char* query) {
    row_count_ = 0;
    // The query function takes a plain function pointer, so the lambda captures nothing and gets
    // the object through `context`. Without a handler the rows are only counted.
    auto take = [](void* context, int columns, char** row) {
        auto* browser = static_cast<Bvfs*>(context);
        browser->row_count_++;
        return browser->handler_ ? browser->handler_(browser->context_, columns, row) : 0;
    };
    DMSG(DT_BVFS | 15, "q=%s\n", query);
    failed_ = !db_sql_query(db_, query, take, this);
    // A full page means that there may be more, not that there is: with a limit of 100 and exactly
    // 100 rows the result is true and the next page is empty.
    return !failed_ && row_count_ == limit_;
}

// `page` gives PathId and Path of the folders. Only they are looked up among the files: a folder may have a hundred
// thousand others.
bool Bvfs::list_folders(const char* page) {
    POOL_MEM query(PM_MESSAGE);
    // The subquery picks one File row per folder, the one from the newest job. The outer join
    // keeps folders without such a row, with nulls in the last three columns, so the number of
    // rows equals the number of folders in `page` and the comparison with the limit in list()
    // holds.
    Mmsg(query,
         "SELECT 'D', Page.PathId, 0, Page.Path, File.JobId, File.LStat, File.FileId FROM (%s) AS Page LEFT JOIN File "
         "ON "
         "File.FileId=(SELECT FileId FROM File JOIN Job USING (JobId) WHERE PathId=Page.PathId AND FilenameId=%u AND "
         "File.JobId IN (%s) ORDER BY JobTDate DESC, File.JobId DESC, FileId DESC LIMIT 1) ORDER BY Page.Path, "
         "Page.PathId",
         page, get_dir_filenameid(), jobids_.c_str());
    return list(query.c_str());
}

void Bvfs::ls_special_dirs() {
    // Reset before the early return, or a failure of an earlier listing would still be reported
    // for this one.
    failed_ = false;
    if (jobids_.empty() || PathId_ == 0) return;
    CatalogLock lock(db_);
    POOL_MEM page(PM_MESSAGE);
    // "." is a constant row, while ".." comes from the hierarchy and is missing for a folder
    // without a parent there. Limit and offset aren't applied.
    Mmsg(page,
         "SELECT %u AS PathId, '.' AS Path UNION SELECT PPathId AS PathId, '..' AS Path FROM PathHierarchy WHERE "
         "PathId=%u",
         PathId_, PathId_);
    list_folders(page.c_str());
}

bool Bvfs::ls_dirs() {
    failed_ = false;
    if (jobids_.empty()) return false;
    CatalogLock lock(db_);
    std::string condition;
    if (!pattern_.empty()) {
        // The match operator differs between databases and is picked by the connection's type.
        // Without a pattern the condition stays empty and its place in the statement vanishes.
        condition = std::string(" AND Path ") + match_query[db_get_type_index(db_)] + " '" +
                    EscapedText(jcr_, db_, pattern_.c_str()).c_str() + "'";
    }
    // An accurate job notes a folder that is gone with file index 0. That holds unless a later job has found it again.
    POOL_MEM page(PM_MESSAGE);
    // If job 10 notes a folder with file index 0, the folder is hidden; if job 12 then saved it
    // with index 5, it is listed again. Jobs of the same time are ordered by JobId. Limit and
    // offset stand in this inner statement, so that list_folders looks up only the folders of one
    // page.
    Mmsg(
        page,
        "SELECT Path.PathId, Path FROM PathHierarchy AS Child JOIN Path USING (PathId) WHERE PPathId=%u%s AND EXISTS "
        "(SELECT 1 FROM PathVisibility AS Seen WHERE Seen.PathId=Child.PathId AND Seen.JobId IN (%s)) AND Child.PathId "
        "NOT IN (SELECT Gone.PathId FROM File AS Gone JOIN Job AS GoneIn USING (JobId) WHERE Gone.JobId IN (%s) AND "
        "Gone.FileIndex=0 AND Gone.FilenameId=%u AND NOT EXISTS (SELECT 1 FROM File AS Back JOIN Job AS BackIn USING "
        "(JobId) WHERE Back.JobId IN (%s) AND Back.PathId=Gone.PathId AND Back.FilenameId=Gone.FilenameId AND "
        "Back.FileIndex>0 AND (BackIn.JobTDate>GoneIn.JobTDate OR (BackIn.JobTDate=GoneIn.JobTDate AND "
        "BackIn.JobId>GoneIn.JobId)))) ORDER BY Path, Path.PathId LIMIT %d OFFSET %d",
        PathId_, condition.c_str(), jobids_.c_str(), jobids_.c_str(), get_dir_filenameid(), jobids_.c_str(), limit_,
        offset_);
    return list_folders(page.c_str());
}

bool Bvfs::ls_files() {
    failed_ = false;
    if (jobids_.empty()) return false;
    CatalogLock lock(db_);
    // Without a chosen folder the root is listed. This goes through ch_dir, so it also sets the
    // offset back and leaves the root as the current folder.
    if (PathId_ == 0) ch_dir(get_root());
    int kind = db_get_type_index(db_);
    std::string condition;
    // A pattern takes precedence; an exact file name counts only when there is no pattern.
    if (!pattern_.empty()) {
        condition = std::string(" AND Filename.Name ") + match_query[kind] + " '" +
                    EscapedText(jcr_, db_, pattern_.c_str()).c_str() + "'";
    } else if (!filename_.empty()) {
        condition = std::string(" AND Filename.Name='") + EscapedText(jcr_, db_, filename_.c_str()).c_str() + "'";
    }
    const char* jobs = jobids_.c_str();
    const std::string folder = std::to_string(PathId_);
    POOL_MEM query(PM_MESSAGE);
    // The text comes from a table with one entry per database, so the compiler can't check the
    // arguments. Their order and types must fit the placeholders of each entry, which is why limit
    // and offset are widened explicitly and the folder is passed as text.
    Mmsg(query, runtime_format(sql_bvfs_list_files[kind]), jobs, folder.c_str(), jobs, folder.c_str(),
         condition.c_str(), jobs, jobs, static_cast<int64>(limit_), static_cast<int64>(offset_));
    return list(query.c_str());
}

// --- Versions and volumes

void Bvfs::get_all_file_versions(DBId_t PathId, DBId_t FilenameId, const char* client) {
    CatalogLock lock(db_);
    EscapedText name(jcr_, db_, client);
    POOL_MEM query(PM_MESSAGE);
    // One row per version and volume: a file that spans two volumes gives two rows, and limit and
    // offset count these rows, not versions. DISTINCT merges several JobMedia records on the same
    // volume.
    Mmsg(query,
         "SELECT DISTINCT 'V', File.PathId, File.FilenameId, File.MD5, File.JobId, File.LStat, File.FileId, "
         "Media.VolumeName, Media.InChanger FROM File JOIN Job USING (JobId) JOIN Client USING (ClientId) JOIN "
         "JobMedia ON "
         "(JobMedia.JobId=Job.JobId AND File.FileIndex BETWEEN JobMedia.FirstIndex AND JobMedia.LastIndex) JOIN Media "
         "USING (MediaId) WHERE File.FilenameId=%u AND File.PathId=%u AND Client.Name='%s' AND Job.Type IN (%s) AND "
         "Job.JobStatus IN ('T','W') ORDER BY File.FileId, Media.VolumeName LIMIT %d OFFSET %d",
         FilenameId, PathId, name.c_str(), show_copies_ ? "'B','C'" : "'B'", limit_, offset_);
    list(query.c_str());
}

void Bvfs::get_volumes(uint64 FileId) {
    POOL_MEM query(PM_MESSAGE);
    // The zeros keep the volume name and the changer flag in the eighth and ninth columns, where
    // the version rows have them too, so one handler can read both.
    Mmsg(query,
         "SELECT 'L',0,0,0,0,0,0, Media.VolumeName, Media.InChanger FROM File JOIN Job USING (JobId) JOIN JobMedia "
         "USING "
         "(JobId) JOIN Media USING (MediaId) WHERE File.FileId=%llu AND File.FileIndex BETWEEN JobMedia.FirstIndex AND "
         "JobMedia.LastIndex ORDER BY JobMediaId LIMIT %d OFFSET %d",
         FileId, limit_, offset_);
    list(query.c_str());
}

// --- A choice for a restore -----------------------------------------------------------------------------------------

namespace {

// The name goes into statements as it stands.
bool is_restore_list(const char* name) {
    // Accepts "b2" followed by a number, such as "b21234". The prefix keeps these calls from
    // dropping or replacing the catalog's own tables.
    return name && strncmp(name, "b2", 2) == 0 && is_an_integer(name + 2);
}

// The next number of a list. False: there is none.
bool next_number(const char*& position, uint64& number) {
    // For "12,7" the first call gives 12 and leaves the position at "7", the second gives 7 and
    // stops at the end, and the third returns false with `number` unchanged.
    if (!*position) return false;
    number = str_to_uint64(position);
    position += strcspn(position, ",");
    if (*position) position++;
    return true;
}

} // namespace

// All in and below a folder, also what base jobs supply.
bool Bvfs::add_folder(DBId_t PathId, std::string& choice) {
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, "SELECT Path FROM Path WHERE PathId=%u", PathId);
    std::string path;
    auto take = [](void* context, int, char** row) {
        // "%" and "_" stand for themselves.
        for (const char* c = row[0]; *c; c++) {
            // Escapes for LIKE, so "/a_b/" becomes "/a\_b/%" and doesn't match "/axb/".
            if (strchr("%_\\", *c)) static_cast<std::string*>(context)->push_back('\\');
            static_cast<std::string*>(context)->push_back(*c);
        }
        static_cast<std::string*>(context)->push_back('%');
        return 0;
    };
    if (!db_sql_query(db_, query.c_str(), take, &path)) return false;
    // A row that was found leaves at least the "%", even for the root's empty path, which then
    // matches all paths. An empty text therefore means that there was no row.
    if (path.empty()) {
        Mmsg(db_->errmsg, "There is no PathId %u.\n", PathId);
        return false;
    }
    // Quoting for the SQL text comes after the LIKE escapes, because the database undoes the two
    // in the opposite order.
    EscapedText below(jcr_, db_, path.c_str());
    // In the second half JobId is the base job that holds the data, while JobTDate is that of the
    // job that used it; the file thus counts as being as new as the job that was chosen.
    Mmsg(
        query,
        "SELECT Job.JobId, JobTDate, File.FileIndex, FilenameId, PathId, FileId FROM Path JOIN File USING (PathId) "
        "JOIN "
        "Job USING (JobId) WHERE Path LIKE '%s' AND File.JobId IN (%s) UNION SELECT File.JobId, JobTDate, "
        "BaseFiles.FileIndex, FilenameId, PathId, BaseFiles.FileId FROM BaseFiles JOIN File USING (FileId) JOIN Job ON "
        "(BaseFiles.JobId=Job.JobId) JOIN Path USING (PathId) WHERE Path LIKE '%s' AND BaseFiles.JobId IN (%s)",
        below.c_str(), jobids_.c_str(), below.c_str(), jobids_.c_str());
    // UNION drops equal rows, so a file chosen both by its id and through its folder appears once.
    if (!choice.empty()) choice += " UNION ";
    choice += query.c_str();
    return true;
}

bool Bvfs::compute_restore_list(const char* fileids, const char* dirids, const char* hardlinks, const char* output) {
    auto is_list = [](const char* text) { return !*text || is_a_number_list(text); };
    // All arguments are checked before the first statement, since they go into the SQL unquoted.
    // The three lists may be empty but not null.
    if (!is_list(fileids) || !is_list(dirids) || !is_list(hardlinks) || !is_restore_list(output)) return false;
    if ((!*fileids && !*dirids && !*hardlinks) || jobids_.empty()) return false;

    CatalogLock lock(db_);
    std::string choice;
    // File ids and hard links are held to the filtered jobs only when a user is set; otherwise
    // they may name files of jobs outside the list. Folders are always searched within the list.
    const std::string allowed = user_.empty() ? "" : " AND Job.JobId IN (" + jobids_ + ")";
    // `condition` arrives with its bracket still open, as in "FileId IN (5,9", and is closed here.
    // That lets the callers append numbers without knowing which is the last.
    auto add_files = [&](const std::string& condition) {
        if (!choice.empty()) choice += " UNION ";
        choice += "SELECT Job.JobId, JobTDate, FileIndex, FilenameId, PathId, FileId FROM File JOIN Job USING (JobId) "
                  "WHERE " +
                  condition + ")" + allowed;
    };
    uint64 number, index;
    if (*fileids) {
        std::string condition;
        while (next_number(fileids, number)) {
            condition += (condition.empty() ? "FileId IN (" : ",") + std::to_string(number);
        }
        add_files(condition);
        // What the jobs took over from a base job is theirs, also for a session that may not see that one.
        choice +=
            " UNION SELECT File.JobId, JobTDate, BaseFiles.FileIndex, FilenameId, PathId, FileId FROM BaseFiles JOIN "
            "File USING (FileId) JOIN Job ON (BaseFiles.JobId=Job.JobId) WHERE " +
            condition + ") AND BaseFiles.JobId IN (" + jobids_ + ")";
    }
    // A folder that can't be resolved ends the whole call. No table has been touched yet, so an
    // earlier list of the same name survives.
    while (next_number(dirids, number)) {
        if (!add_folder(static_cast<DBId_t>(number), choice)) return false;
    }
    std::map<uint64, std::string> links; // file indexes of each job
    // The numbers come in pairs of job and file index: "3,10,3,11,5,2" gives "10,11" for job 3 and
    // "2" for job 5. An odd count is refused.
    while (next_number(hardlinks, number)) {
        if (!next_number(hardlinks, index)) return false;
        std::string& indexes = links[number];
        indexes += (indexes.empty() ? "" : ",") + std::to_string(index);
    }
    // One SELECT for each job, because a file index means something only within its job.
    for (const auto& [JobId, indexes] : links) {
        add_files("Job.JobId=" + std::to_string(JobId) + " AND FileIndex IN (" + indexes);
    }

    // The first table goes with the connection, if nothing else removes it.
    const std::string name = output;
    auto run = [this](const std::string& statement) { return db_sql_query(db_, statement.c_str()); };
    // Clears what an earlier call left under the same name. The results are ignored: if a table
    // can't be removed, the creation below fails and reports it.
    run("DROP TEMPORARY TABLE IF EXISTS btemp" + name);
    run("DROP TABLE IF EXISTS " + name);
    POOL_MEM select(PM_MESSAGE);
    Mmsg(select, runtime_format(sql_bvfs_select[db_get_type_index(db_)]), output, output);
    // The chain stops at the first failure. The statement in the middle differs by database and
    // must create the table `output`, because the index is then put on it.
    bool made = run("CREATE TEMPORARY TABLE btemp" + name + " AS " + choice) && run(select.c_str()) &&
                run("CREATE INDEX idx_" + name + " ON " + name + " (JobId)");
    // Read before the clean-up, whose own statements may overwrite the connection's error text.
    // After a failure it is put back into errmsg, so the caller sees the cause.
    const std::string reason = db_strerror(db_);
    if (!made) run("DROP TABLE IF EXISTS " + name);
    run("DROP TEMPORARY TABLE IF EXISTS btemp" + name);
    if (!made) pm_strcpy(db_->errmsg, reason.c_str());
    return made;
}

bool Bvfs::drop_restore_list(const char* output) {
    if (!is_restore_list(output)) return false;
    db_sql_query(db_, (std::string("DROP TABLE IF EXISTS ") + output).c_str());
    // True says only that the name was acceptable; whether the table existed or could be dropped
    // isn't reported.
    return true;
}
