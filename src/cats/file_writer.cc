// Gathers saved files and stores them with few statements.
#include "cats/file_writer.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <map>

#include "cats/helpers.h"
#include "lib/core/system.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// Queues saved files in memory per job and writes them as inserts of many rows, after turning
// their paths and names into ids. FileWriter::add fills a queue, and a full or old one goes
// through store to insert, which has two TextTables resolve the texts before it writes to File. A
// TextTable remembers ids and asks the database for the rest, long texts by way of a temporary
// table of digests that lives as long as the connection. Locks are taken in the order catalog
// handle, insert_mutex_, mutex_. The job's entry stays until finish has flushed it, and a failure
// stays noted there.
constexpr size_t MAX_WAITING = 1000;  // files of one job
constexpr size_t MAX_BYTES = 1 << 20; // of their texts, far below what a server takes in one statement
constexpr time_t MAX_SECONDS = 5;     // a file that waited longer takes the others with it when the next one comes
constexpr size_t MAX_REMEMBERED = 16 << 20; // of texts of one table
constexpr size_t TEXT_OVERHEAD = 64;        // what remembering one costs beside its bytes
constexpr int ROWS_TO_NOTE = 10000;         // at once: nobody waits long for the handle

pthread_mutex_t names_mutex = PTHREAD_MUTEX_INITIALIZER;

// Escapes straight into the statement: it grows by the worst case, two bytes for each one and a
// terminator, and is then cut back to what was written. For "it's" it grows by 9 and keeps 5.
void append_escaped(JCR* jcr, B_DB* db, std::string& statement, std::string_view text) {
    size_t length = statement.size();
    statement.resize(length + 2 * text.size() + 1);
    db_escape_string(jcr, db, statement.data() + length, text.data(), static_cast<int>(text.size()));
    statement.resize(length + strlen(statement.data() + length));
}

void append_number(std::string& statement, uint32_t number) {
    // Enough for the largest uint32_t, 4294967295. to_chars writes no terminator, so the end
    // pointer sets the length.
    char digits[10];
    statement.append(digits, std::to_chars(digits, digits + sizeof(digits), number).ptr);
}

// "'a','b'" with separator "','", "('a'),('b')" with "'),('".
void append_texts(JCR* jcr, B_DB* db, std::string& statement, const std::vector<std::string_view>& texts,
                  const char* separator) {
    const char* between = "";
    for (std::string_view text : texts) {
        statement += between;
        append_escaped(jcr, db, statement, text);
        between = separator;
    }
}

// Gives the free handle to those who wait for it: they have to be woken first, and whoever comes back at once is faster.
void let_others_in(B_DB* db) {
    // At most 50 looks, 1 ms apart, so a handle that is always in demand can't stop the caller for
    // good. The caller must have released the handle, or those who wait couldn't take it.
    constexpr int MOST_MILLISECONDS = 50;
    auto is_waited_for = [db] {
        MutexGuard guard(db->lock.mutex);
        return db->lock.w_wait > 0;
    };
    for (int i = 0; i < MOST_MILLISECONDS && is_waited_for(); i++) bmicrosleep(0, 1000);
}

// Leaves the reason in errmsg, with the first rows of the statement.
bool fail(B_DB* db, const char* table, const std::string& statement, const char* reason) {
    // A statement may hold a megabyte of texts, so the message shows 300 bytes at most.
    std::string shown = statement.size() < 300 ? statement : statement.substr(0, 300) + "...";
    Mmsg(db->errmsg, "Create db %s record %s failed. ERR=%s\n", table, shown.c_str(), reason);
    return false;
}

} // namespace

// One mutex for both tables and all connections of this process. Whoever holds it from the search
// for a text to its insert knows that no other holder adds the same text in between.
CatalogNamesLock::CatalogNamesLock() {
    lmgr_p(&names_mutex);
}
CatalogNamesLock::~CatalogNamesLock() {
    lmgr_v(&names_mutex);
}

// --- Path and Filename ----------------------------------------------------------------------------------------------

bool TextTable::resolve(JCR* jcr, B_DB* db, const std::vector<std::string_view>& texts, std::vector<uint32_t>& ids) {
    // Only here, before the texts are looked at: the loop at the end counts on every id that is
    // found or added from now on still being remembered.
    forget_some();
    Texts unknown;
    std::copy_if(texts.begin(), texts.end(), std::back_inserter(unknown),
                 [this](std::string_view text) { return !known_.contains(text); });
    // insert adds a row for each text it gets, so a text that comes twice must be left only once:
    // "b", "a", "b" becomes "a", "b".
    std::sort(unknown.begin(), unknown.end());
    unknown.erase(std::unique(unknown.begin(), unknown.end()), unknown.end());
    // Most of them before others have to wait for the names lock.
    if (std::any_of(unknown.begin(), unknown.end(), [this](std::string_view text) { return column_.is_long(text); }) &&
        !note_all_long(db)) {
        return false;
    }
    for (auto next = unknown.begin(); next != unknown.end();) {
        Texts some;
        // The size is checked before a text is added, so a block has at least one text and may
        // pass the limit by the last one.
        for (size_t bytes = 0; next != unknown.end() && bytes < MAX_BYTES; ++next) {
            some.push_back(*next);
            bytes += next->size();
        }
        // Taken anew for each block, so that others get their turn between blocks. The search has
        // to come after it: another job may have added some of the texts since, and only what is
        // still missing may be inserted.
        CatalogNamesLock lock;
        if (!search(jcr, db, some)) return false;
        std::erase_if(some, [this](std::string_view text) { return known_.contains(text); });
        if (!some.empty() && !insert(jcr, db, some)) return false;
    }
    // One id for each text given, in the same order and with repeats. Each text is remembered by
    // now, since insert fails if one of its own is not.
    ids.clear();
    for (std::string_view text : texts) ids.push_back(known_.find(text)->second);
    return true;
}

// Only looks and never adds. A text that the table lacks gives true and id 0; false means that the
// query failed.
bool TextTable::find(JCR* jcr, B_DB* db, std::string_view text, uint32_t& id) {
    forget_some();
    auto known = known_.find(text);
    if (known == known_.end()) {
        if (!search(jcr, db, {text})) return false;
        known = known_.find(text);
    }
    id = known == known_.end() ? 0 : known->second;
    return true;
}

// Drops all texts at once when they pass the limit. The digests stay noted, since their temporary
// table is still there. One call may go past the limit, as it is checked only when the next one
// starts.
void TextTable::forget_some() {
    if (remembered_ <= MAX_REMEMBERED) return;
    known_.clear();
    remembered_ = 0;
}

// For a new connection: the temporary table of digests went with the old one, so it must be
// created again and filled from id 1.
void TextTable::forget() {
    known_.clear();
    remembered_ = 0;
    has_digests_ = false;
    noted_ = 0;
}

// Runs a query that gives id and text, and remembers its rows. If a text has several rows, the
// smallest id wins, whatever order they come in, so that all files refer to the same row.
bool TextTable::select(JCR* jcr, B_DB* db, const std::string& statement) {
    if (!sql_query(db, statement.c_str(), QF_STORE_RESULT)) return fail(db, column_.table, statement, sql_strerror(db));
    ResultGuard result(db);
    std::map<std::string, int> twice;
    while (SQL_ROW row = sql_fetch_row(db)) {
        uint32_t id = static_cast<uint32_t>(str_to_uint64(row[0]));
        auto [known, added] = known_.emplace(row[1], id);
        if (added) {
            remembered_ += known->first.size() + TEXT_OVERHEAD;
        } else if (known->second != id) {
            // Starts at 1 for the row already known. With ids 7, 3 and 9 for one text, 3 makes it
            // 2 and 9 makes it 3; id 3 is kept and one warning names 3 rows.
            twice.emplace(row[1], 1).first->second++;
            known->second = std::min(known->second, id);
        }
    }
    for (const auto& [text, rows] : twice) Qmsg(jcr, M_WARNING, 0, runtime_format(column_.twice), rows, text.c_str());
    return true;
}

// Does one step of noting the digests of long texts, so that callers can release the handle
// between steps. A step covers a range of ids, not a number of rows: with a highest id of 25000
// the steps end at 10000, 20000 and 25000, and the last one sets complete.
bool TextTable::note_long(B_DB* db, bool& complete) {
    const std::string table = column_.table, id = column_.id, text = column_.text;
    db_int64_ctx last;
    std::string statement = "SELECT MAX(" + id + ") FROM " + table;
    bool ok = db_sql_query(db, statement.c_str(), db_int64_handler, &last);
    if (ok && !has_digests_) {
        statement = "CREATE TEMPORARY TABLE long_" + table +
                    " (Digest BINARY(20) NOT NULL, Id INT UNSIGNED NOT NULL, KEY (Digest))";
        ok = has_digests_ = db_sql_query(db, statement.c_str());
    }
    // What is new has higher ids than what was there, because of the names lock.
    const uint64 end = std::min(noted_ + ROWS_TO_NOTE, static_cast<uint64>(last.value));
    if (ok && end > noted_) {
        statement = "INSERT INTO long_" + table + " SELECT UNHEX(SHA1(" + text + "))," + id + " FROM " + table +
                    " WHERE " + id + " BETWEEN " + std::to_string(noted_ + 1) + " AND " + std::to_string(end) +
                    " AND LENGTH(" + text + ")>" + std::to_string(column_.by_index);
        ok = db_sql_query(db, statement.c_str());
    }
    if (!ok) return fail(db, column_.table, statement, sql_strerror(db));
    // Moved on only after the insert succeeded, so a failed range is tried again. It never goes
    // back, even if the highest id is now lower.
    noted_ = std::max(noted_, end);
    complete = noted_ >= static_cast<uint64>(last.value);
    return true;
}

// All steps in one go, without releasing any lock that the caller holds.
// FileWriter::note_long_texts does the same work in turns with others.
bool TextTable::note_all_long(B_DB* db) {
    for (bool complete = false; !complete;) {
        if (!note_long(db, complete)) return false;
    }
    return true;
}

// Remembers the texts that the table has; missing ones are no failure. Those that fit the index
// are looked up by it, longer ones by their digest. The digest only leads to the row: what is
// remembered is the text read from the table itself.
bool TextTable::search(JCR* jcr, B_DB* db, const Texts& texts) {
    const std::string table = column_.table, id = column_.id, text = column_.text;
    Texts found_by_index, longer;
    for (std::string_view value : texts) (column_.is_long(value) ? longer : found_by_index).push_back(value);
    if (!found_by_index.empty()) {
        // Left to itself the server prefers to read the whole table once there are some hundred texts.
        std::string statement =
            "SELECT " + id + "," + text + " FROM " + table + " FORCE INDEX (" + text + "Text) WHERE " + text + " IN ('";
        append_texts(jcr, db, statement, found_by_index, "','");
        if (!select(jcr, db, statement + "')")) return false;
    }
    if (longer.empty()) return true;
    // The notes must reach the newest row. Otherwise a long text that another job has just added
    // would seem to be missing, and resolve would add it again.
    if (!note_all_long(db)) return false;
    std::string statement = "SELECT " + id + "," + text + " FROM long_" + table +
                            " FORCE INDEX (Digest) STRAIGHT_JOIN " + table + " ON (" + id +
                            "=Id) WHERE Digest IN (UNHEX(SHA1('";
    // The separator closes one UNHEX(SHA1('...')) and opens the next, and the end of the statement
    // closes the last one and the list.
    append_texts(jcr, db, statement, longer, "')),UNHEX(SHA1('");
    return select(jcr, db, statement + "')))");
}

// Needs the names lock, and texts that are distinct and missing from the table. The insert id of a
// statement with many rows is that of its first row: if three texts get 41 to 43, it is 41, and
// reading from there on gives all three ids.
bool TextTable::insert(JCR* jcr, B_DB* db, const Texts& texts) {
    const std::string table = column_.table, id = column_.id, text = column_.text;
    std::string statement = "INSERT INTO " + table + " (" + text + ") VALUES ('";
    append_texts(jcr, db, statement, texts, "'),('");
    statement += "')";
    if (!sql_query(db, statement.c_str())) return fail(db, column_.table, statement, sql_strerror(db));
    // The new rows are the last ones, because of the names lock.
    if (!select(jcr, db,
                "SELECT " + id + "," + text + " FROM " + table + " WHERE " + id +
                    ">=" + std::to_string(sql_insert_id(db)))) {
        return false;
    }
    // A text must come back exactly as it was sent. One that the server stored differently would
    // have no entry here, and resolve takes the id of each entry without a check.
    for (std::string_view value : texts) {
        if (!known_.contains(value)) return fail(db, column_.table, statement, sql_strerror(db));
    }
    return true;
}

// --- Files ----------------------------------------------------------------------------------------------------------

bool FileWriter::add(JCR* jcr, B_DB* db, const ATTR_DBR* ar, std::string_view path, std::string_view name) {
    // A file without a digest, null or empty, is stored with "0".
    std::string_view attributes = ar->attr, digest = ar->Digest && *ar->Digest ? ar->Digest : "0";
    {
        MutexGuard guard(mutex_);
        Job& job = jobs_[ar->JobId];
        if (job.failed) {
            // Released before the handle is asked for: store takes mutex_ while it holds the
            // handle, so waiting the other way round could block both threads for good.
            guard.unlock();
            CatalogLock lock(db);
            Mmsg(db->errmsg, "Earlier files of JobId %u could not be stored.\n", ar->JobId);
            return false;
        }
        // The job whose thread brings the files, which need not be the job they belong to. prepare
        // and jobs_of select by it.
        job.giver = jcr->JobId;
        Files& files = job.waiting;
        if (files.list.empty()) files.since = time(nullptr);
        // Only the lengths are kept here; the texts lie one behind the other in files.texts.
        // insert takes them apart in this same order, and set_digest relies on the digest being
        // last.
        files.list.push_back({ar->FileIndex, ar->DeltaSeq, static_cast<uint32_t>(path.size()),
                              static_cast<uint32_t>(name.size()), static_cast<uint32_t>(attributes.size()),
                              static_cast<uint32_t>(digest.size())});
        files.texts.append(path).append(name).append(attributes).append(digest);
        files.long_path |= PATHS.is_long(path);
        files.long_name |= NAMES.is_long(name);
        if (files.list.size() < MAX_WAITING && files.texts.size() < MAX_BYTES &&
            time(nullptr) - files.since < MAX_SECONDS) {
            return true;
        }
    }
    // Before the handle is taken, since this gives others a turn between its steps. What is left
    // to note for long texts is then done by resolve without a pause.
    prepare(jcr, db);
    CatalogLock lock(db);
    return store(jcr, db, lock, ar->JobId);
}

// Notes the digests of long texts ahead of time if the given texts, or files waiting from this
// job, have any. The flags that add keeps spare a walk through the waiting files.
void FileWriter::prepare(const JCR* jcr, B_DB* db, std::string_view path, std::string_view name) {
    bool long_path = PATHS.is_long(path), long_name = NAMES.is_long(name);
    {
        MutexGuard guard(mutex_);
        for (const auto& [JobId, job] : jobs_) {
            if (job.giver != jcr->JobId) continue;
            long_path |= job.waiting.long_path;
            long_name |= job.waiting.long_name;
        }
    }
    if (long_path) note_long_texts(db, paths_);
    if (long_name) note_long_texts(db, names_);
}

// A failure comes up again when the files are stored.
void FileWriter::note_long_texts(B_DB* db, TextTable& table) {
    for (bool complete = false; !complete;) {
        CatalogLock lock(db);
        // In each round, since the connection may have been replaced while the handle was free.
        // The tables then start again from nothing.
        check_connection(db);
        if (!table.note_long(db, complete)) return;
        lock.unlock();
        if (!complete) let_others_in(db);
    }
}

// Gives the lock back as soon as it can. A cancelled job may end, and its entry go, whenever this thread doesn't hold it.
bool FileWriter::store(JCR* jcr, B_DB* db, CatalogLock& lock, JobId_t JobId) {
    // No entry means that nothing is left to store, which counts as success.
    Job* job = find(JobId);
    if (!job) return true;
    Files files;
    {
        MutexGuard guard(mutex_);
        if (job->failed || job->waiting.list.empty()) return !job->failed;
        // Takes the files out, so that mutex_ is free and new ones can gather while the statement
        // runs.
        std::swap(files, job->waiting);
    }
    bool ok = insert(jcr, db, lock, JobId, *job, files);
    files.list.clear();
    files.texts.clear();
    files.long_path = files.long_name = false;
    MutexGuard guard(mutex_);
    // Looked up again, since insert may have let go of the locks that kept the entry in place, and
    // the job pointer may no longer hold.
    auto found = jobs_.find(JobId);
    if (found == jobs_.end()) return ok;
    if (!ok) found->second.failed = true;
    // Only if no file came meanwhile, as the swap would throw it away. add sets the start time
    // anew when it finds the list empty.
    if (found->second.waiting.list.empty()) std::swap(files, found->second.waiting); // keeps its memory
    return ok;
}

// What the tables know holds for one connection: a new one lacks their work tables, and the server may have lost rows.
void FileWriter::check_connection(B_DB* db) {
    uint32_t connection = db_connection(db);
    if (connection == connection_) return;
    paths_.forget();
    names_.forget();
    connection_ = connection;
}

// Asks again if the connection changed on the way, even after success: some ids may come from
// before the change. The failure of the last try is the one reported. The caller holds the handle.
template<class Ask>
bool FileWriter::ask(JCR* jcr, B_DB* db, Ask&& ask) {
    bool ok;
    do {
        check_connection(db);
        ok = ask();
    } while (db_connection(db) != connection_);
    if (!ok) db_report(jcr, M_FATAL, db);
    return ok;
}

// Leaves the ids in path_ids_ and name_ids_, which the next call overwrites. insert and set_digest
// use them right away, under the same hold of the handle.
bool FileWriter::resolve(JCR* jcr, B_DB* db, const std::vector<std::string_view>& paths,
                         const std::vector<std::string_view>& names) {
    return ask(jcr, db,
               [&] { return paths_.resolve(jcr, db, paths, path_ids_) && names_.resolve(jcr, db, names, name_ids_); });
}

// Fills the caller's vector and leaves path_ids_ alone.
bool FileWriter::resolve_paths(JCR* jcr, B_DB* db, const std::vector<std::string_view>& paths,
                               std::vector<uint32_t>& ids) {
    return ask(jcr, db, [&] { return paths_.resolve(jcr, db, paths, ids); });
}

bool FileWriter::find_path(JCR* jcr, B_DB* db, std::string_view path, uint32_t& id) {
    return ask(jcr, db, [&] { return paths_.find(jcr, db, path, id); });
}

bool FileWriter::find_name(JCR* jcr, B_DB* db, std::string_view name, uint32_t& id) {
    return ask(jcr, db, [&] { return names_.find(jcr, db, name, id); });
}

// Looks for the last row stored for the job, as a sign that the server kept the earlier ones. Row
// 0 means that there is nothing to look for.
bool FileWriter::still_there(JCR* jcr, B_DB* db, JobId_t JobId, uint64 row) {
    if (row == 0) return true;
    Mmsg(db->cmd, "SELECT FileId FROM File WHERE FileId=%llu AND JobId=%u", row, JobId);
    if (!QUERY_DB(jcr, db, db->cmd)) return false;
    ResultGuard result(db);
    if (sql_num_rows(db) > 0) return true;
    Mmsg(db->errmsg, "The catalog has lost files of JobId %u that it had stored.\n", JobId);
    db_report(jcr, M_FATAL, db);
    return false;
}

bool FileWriter::insert(JCR* jcr, B_DB* db, CatalogLock& lock, JobId_t JobId, Job& job, const Files& files) {
    std::vector<std::string_view> paths, names;
    std::string_view rest = files.texts;
    auto take = [&rest](size_t length) {
        std::string_view text = rest.substr(0, length);
        rest.remove_prefix(length);
        return text;
    };
    for (const File& file : files.list) {
        std::string_view path = take(file.path);
        // Files of one directory mostly follow each other, so a path is listed once per run. Paths
        // /a/, /a/, /b/, /a/ give the list /a/, /b/, /a/, while names has one entry per file.
        if (paths.empty() || paths.back() != path) paths.push_back(path);
        names.push_back(take(file.name));
        take(file.attributes + file.digest);
    }
    if (!resolve(jcr, db, paths, names)) return false;
    uint64 earlier_row;
    {
        MutexGuard guard(mutex_);
        // The earlier row needs a look only if the handle has connected again since it was stored.
        earlier_row = job.connection == db->connections ? 0 : job.row;
    }
    if (!still_there(jcr, db, JobId, earlier_row)) return false;

    std::string statement = "INSERT INTO File (FileIndex,JobId,PathId,FilenameId,LStat,MD5,DeltaSeq) VALUES ";
    statement.reserve(files.texts.size() * 2 + files.list.size() * 80);
    rest = files.texts;
    for (size_t i = 0, path = 0; i < files.list.size(); i++) {
        const File& file = files.list[i];
        // Walks through the runs as they were built above: a path that differs from the current
        // one starts the next. For /a/, /a/, /b/, /a/ the index goes 0, 0, 1, 2.
        if (take(file.path) != paths[path]) path++;
        take(file.name);
        statement += i == 0 ? '(' : ',';
        if (i > 0) statement += '(';
        // The order follows the column list of the statement; the two texts and DeltaSeq come
        // after these.
        for (uint32_t number : {file.FileIndex, JobId, path_ids_[path], name_ids_[i]}) {
            append_number(statement, number);
            statement += ',';
        }
        for (uint32_t length : {file.attributes, file.digest}) {
            statement += '\'';
            append_escaped(jcr, db, statement, take(length));
            statement += "',";
        }
        append_number(statement, file.DeltaSeq);
        statement += ')';
    }
    // Read before the insert, so that a reconnect during it makes the next insert check the row.
    uint32_t connection = db->connections;
    std::string reason;
    // Held until the outcome is in the entry. flush waits for it, so finish can't erase the entry
    // while it is being written here.
    MutexGuard inserting(insert_mutex_);
    uint64 row = db_insert_files(db, lock, statement, reason);
    {
        MutexGuard guard(mutex_);
        // set_digest finds the row of the last file by these once it no longer waits in memory.
        // They are copies, because the views point into texts that store clears.
        job.path = paths.back();
        job.name = names.back();
        job.FileIndex = files.list.back().FileIndex;
        job.row = row;
        job.connection = connection;
        job.failed = row == 0;
    }
    // Before the handle is asked for again: flush waits for this mutex while it holds the handle.
    inserting.unlock();
    if (row != 0) return true;
    CatalogLock again(db);
    fail(db, "File", statement, reason.c_str());
    db_report(jcr, M_FATAL, db);
    return false;
}

// The pointer is used after mutex_ is released, so it holds only until finish erases the entry.
FileWriter::Job* FileWriter::find(JobId_t JobId) {
    MutexGuard guard(mutex_);
    auto found = jobs_.find(JobId);
    return found == jobs_.end() ? nullptr : &found->second;
}

// Null stands for the jobs of all givers. It returns ids instead of entries, so that finish can
// erase while it goes through them.
std::vector<JobId_t> FileWriter::jobs_of(const JCR* jcr) {
    MutexGuard guard(mutex_);
    std::vector<JobId_t> ids;
    for (const auto& [JobId, job] : jobs_) {
        if (!jcr || job.giver == jcr->JobId) ids.push_back(JobId);
    }
    return ids;
}

bool FileWriter::flush(JCR* jcr, B_DB* db, JobId_t JobId) {
    Job* job = find(JobId);
    if (!job) return true;
    CatalogLock lock(db);
    // The result isn't needed: the failed flag read below also covers what another thread stored.
    store(jcr, db, lock, JobId);
    MutexGuard others(insert_mutex_); // another thread may have been storing files of the job
    MutexGuard guard(mutex_);
    return !job->failed;
}

bool FileWriter::flush_all_of(JCR* jcr, B_DB* db) {
    bool ok = true;
    // Not cut short by a failure: the other jobs' files are still stored.
    for (JobId_t JobId : jobs_of(jcr)) ok &= flush(jcr, db, JobId);
    return ok;
}

bool FileWriter::finish(JCR* jcr, B_DB* db) {
    bool ok = true;
    for (JobId_t JobId : jobs_of(jcr)) {
        Job* job = find(JobId);
        // flush comes first, so that row is the last one written. Unlike insert, this looks for
        // the row even if the connection is the same. The entry goes in either case, and with it
        // the note of a failure.
        ok &= flush(jcr, db, JobId) && still_there(jcr, db, JobId, job->row);
        MutexGuard guard(mutex_);
        jobs_.erase(JobId);
    }
    return ok;
}

// Sets the digest of the job's last file, in memory if it still waits and by an update if it is
// stored. The caller must hold the handle, as the update uses its buffers.
bool FileWriter::set_digest(JCR* jcr, B_DB* db, JobId_t JobId, const char* digest) {
    Job* job = find(JobId);
    if (!job) {
        Mmsg(db->errmsg, "JobId %u has no file for a digest.\n", JobId);
        return false;
    }
    // While an insert runs, the last file is no longer waiting and not yet noted in the entry, so
    // its outcome has to be awaited.
    MutexGuard others(insert_mutex_);
    MutexGuard guard(mutex_);
    if (job->failed) return false;
    if (Files& files = job->waiting; !files.list.empty()) {
        File& last = files.list.back();
        // The last file's digest ends the texts, so it can be cut off and replaced. A "0" takes
        // one byte away before the new digest is added, and its length must follow, or insert
        // would split the texts wrongly.
        files.texts.resize(files.texts.size() - last.digest);
        files.texts += digest;
        last.digest = static_cast<uint32_t>(strlen(digest));
        return true;
    }
    // Copied while mutex_ is held, since the entry may change once it is released for the queries.
    std::string path = job->path, name = job->name;
    uint32_t FileIndex = job->FileIndex;
    guard.unlock();
    if (!resolve(jcr, db, {path}, {name})) return false;
    EscapedText escaped(jcr, db, digest);
    Mmsg(db->cmd, "UPDATE File SET MD5='%s' WHERE JobId=%u AND PathId=%u AND FilenameId=%u AND FileIndex=%u",
         escaped.c_str(), JobId, path_ids_[0], name_ids_[0], FileIndex);
    return UPDATE_DB(jcr, db, db->cmd);
}
