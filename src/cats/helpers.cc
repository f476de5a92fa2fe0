// Running statements with uniform reports, row handlers, id lists, and the checks of a new connection.
#include "cats/helpers.h"

#include <cstring>

#include "cats/sqltexts.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// Tells the job of a failed statement; `what` is the format of its text.
void report_statement(const char* file, int line, JCR* jcr, B_DB* db, int type, const char* what, const char* cmd) {
    // The statement is shown as db_shown gives it, not as the raw cmd. The text goes into
    // db->errmsg first and from there to the job, so a caller that gets false still finds the
    // reason in the handle.
    std::string shown = db_shown(db, cmd);
    m_msg(file, line, db->errmsg, "%s %s failed:\n%s\n", what, shown.c_str(), sql_strerror(db));
    db_report(jcr, type, db);
    if (verbose) Qmsg(jcr, M_INFO, 0, "%s\n", shown.c_str());
}

} // namespace

// --- Running statements ---------------------------------------------------------------------------------------------

bool QueryDB(const char* file, int line, JCR* jcr, B_DB* db, const char* cmd) {
    // A result that an earlier statement left on the handle is freed before the new one is stored.
    // The new rows stay on the handle until the caller frees them, usually through a ResultGuard.
    sql_free_result(db);
    if (sql_query(db, cmd, QF_STORE_RESULT)) return true;
    report_statement(file, line, jcr, db, M_FATAL, "query", cmd);
    return false;
}

// Two failures that look alike to the caller: a refused statement goes to the job as fatal, while
// a row count other than one is left in errmsg. db->changes rises when both checks have passed.
bool InsertDB(const char* file, int line, JCR* jcr, B_DB* db, const char* cmd) {
    if (!sql_query(db, cmd)) {
        report_statement(file, line, jcr, db, M_FATAL, "insert", cmd);
        return false;
    }
    int32_t rows = sql_affected_rows(db);
    // This call is for single rows. A statement that inserts three rows gives false here, although
    // the server has carried it out.
    if (rows != 1) {
        m_msg(file, line, db->errmsg, "Insertion problem: affected_rows=%u\n", rows);
        if (verbose) Qmsg(jcr, M_INFO, 0, "%s\n", db_shown(db, cmd).c_str());
        return false;
    }
    db->changes++;
    return true;
}

bool UpdateDB(const char* file, int line, JCR* jcr, B_DB* db, const char* cmd) {
    if (!sql_query(db, cmd)) {
        report_statement(file, line, jcr, db, M_ERROR, "update", cmd);
        return false;
    }
    int32_t rows = sql_affected_rows(db);
    // A WHERE that matches nothing ends here: the statement itself was fine, so the job gets no
    // message and the caller decides whether a missing row matters.
    if (rows < 1) {
        m_msg(file, line, db->errmsg, "Update failed: affected_rows=%d for %s\n", rows, db_shown(db, cmd).c_str());
        return false;
    }
    db->changes++;
    return true;
}

// Compare the result with 0 or -1 and don't use it as a truth value: 0 means that nothing matched,
// and -1, a failed statement, would count as true.
int DeleteDB(const char* file, int line, JCR* jcr, B_DB* db, const char* cmd) {
    if (!sql_query(db, cmd)) {
        report_statement(file, line, jcr, db, M_ERROR, "delete", cmd);
        return -1;
    }
    db->changes++;
    return sql_affected_rows(db);
}

// Since -1 stands for failure, this suits statements whose number can't be negative, such as a
// count or a highest id.
int32_t get_sql_record_max(JCR* jcr, B_DB* db) {
    int32_t result = -1;
    if (QUERY_DB(jcr, db, db->cmd)) {
        if (SQL_ROW row = sql_fetch_row(db)) result = static_cast<int32_t>(str_to_int64(row[0]));
    }
    // Also reached when the query ran but gave no row. After a failed query this text replaces the
    // one from QueryDB, which has gone to the job by then.
    if (result == -1) Mmsg(db->errmsg, "error fetching row: %s\n", sql_strerror(db));
    sql_free_result(db);
    return result;
}

// --- Lists of ids ---------------------------------------------------------------------------------------------------

void db_list_ctx::add(const char* id) {
    // Lists of a hundred thousand ids come up in pruning: append at the known end.
    int32_t length = static_cast<int32_t>(strlen(id));
    // reset() clears the text and the count but not length_, so the first id after it has to start
    // at the front again.
    if (count == 0) length_ = 0;
    // The 2 is for a comma and the closing zero. With "3,5" in the list, adding "12" needs 3+2+2=7
    // bytes, exactly "3,5,12" and its zero. Asking for twice that keeps reallocations rare while a
    // list grows.
    if (length_ + length + 2 > sizeof_pool_memory(list)) {
        list = check_pool_memory_size(list, 2 * (length_ + length + 2));
    }
    // The comma overwrites the old closing zero; the copy below brings the zero of the new id
    // along, so the list is a complete string after each call.
    if (count > 0) list[length_++] = ',';
    memcpy(list + length_, id, static_cast<size_t>(length) + 1);
    length_ += length;
    count++;
}

// Appends the other text in one piece, which the first add counts as one id, and then corrects the
// count: "3,5" and "7,8,9" give 2+1+2=5. An empty list has to be left out, or it would leave a
// comma with nothing behind it.
void db_list_ctx::add(const db_list_ctx& other) {
    if (other.count == 0) return;
    add(other.list);
    count += other.count - 1;
}

dbid_list::dbid_list() {
    num_ids = 0;
    max_ids = 1000;
    ids = static_cast<DBId_t*>(bmalloc(sizeof(DBId_t) * static_cast<size_t>(max_ids)));
}

dbid_list::~dbid_list() {
    bfree(ids);
}

bool db_get_query_dbids(JCR* jcr, B_DB* db, POOL_MEM& query, dbid_list& ids) {
    CatalogLock lock(db);
    // Emptied before the query, so that a failure leaves no ids of an earlier call behind.
    ids.num_ids = 0;
    if (!QUERY_DB(jcr, db, query.c_str())) {
        Mmsg(db->errmsg, "query dbids failed: ERR=%s\n", sql_strerror(db));
        db_report(jcr, M_ERROR, db);
        return false;
    }
    ResultGuard result(db);
    int32_t rows = sql_num_rows(db);
    // The old array needn't be copied, as the list is empty at this point. It grows to the exact
    // number of rows, so 2500 rows replace the first 1000 places by 2500, and it doesn't shrink
    // for a smaller result later.
    if (rows > ids.max_ids) {
        bfree(ids.ids);
        ids.max_ids = rows;
        ids.ids = static_cast<DBId_t*>(bmalloc(sizeof(DBId_t) * static_cast<size_t>(rows)));
    }
    while (SQL_ROW row = sql_fetch_row(db)) ids.ids[ids.num_ids++] = static_cast<DBId_t>(str_to_uint64(row[0]));
    return true;
}

// --- Row handlers ---------------------------------------------------------------------------------------------------

int db_int_handler(void* context, int, char** row) {
    *static_cast<uint32_t*>(context) = static_cast<uint32_t>(str_to_int64(row[0]));
    return 0;
}

// A MAX() over no rows still gives one row, with NULL in it. That leaves count at 0, which lets
// the caller tell "nothing found" from a real value of 0.
int db_int64_handler(void* context, int, char** row) {
    auto* result = static_cast<db_int64_ctx*>(context);
    if (row[0]) {
        result->value = str_to_int64(row[0]);
        result->count++;
    }
    return 0;
}

int db_strtime_handler(void* context, int, char** row) {
    auto* result = static_cast<db_int64_ctx*>(context);
    if (row[0]) {
        result->value = str_to_utime(row[0]);
        result->count++;
    }
    return 0;
}

// Rows with NULL or with several columns are passed over without an error, so a wrong SELECT shows
// up as an empty list.
int db_list_handler(void* context, int num_fields, char** row) {
    if (num_fields == 1 && row[0]) static_cast<db_list_ctx*>(context)->add(row[0]);
    return 0;
}

int db_string_list_handler(void* context, int, char** row) {
    if (row[0]) static_cast<alist*>(context)->append(bstrdup(row[0]));
    return 0;
}

// --- Handles --------------------------------------------------------------------------------------------------------

bool check_tables_version(JCR* jcr, B_DB* db) {
    // Stays 0 if the table has no row, which then counts as a wrong version.
    uint32_t version = 0;
    if (db_sql_query(db, "SELECT VersionId FROM Version", db_int_handler, &version)) {
        if (version == CATALOG_VERSION) return true;
        CatalogLock lock(db);
        Mmsg(db->errmsg, "Version error for database \"%s\". Wanted %d, got %d\n", db->get_db_name(), CATALOG_VERSION,
             version);
    }
    // Two roads lead here: a failed query, which left its own error, and a wrong version, whose
    // text was written just above.
    Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(db));
    return false;
}

namespace {

// A row handler gets a single context pointer, so the handle travels with the result to tell which
// column holds the value.
struct ConnectionLimit {
    B_DB* db;
    uint32_t nr_connections;
};

// MySQL answers with a name and a value, the other kinds with the value alone.
int db_max_connections_handler(void* context, int, char** row) {
    auto* limit = static_cast<ConnectionLimit*>(context);
    limit->nr_connections = static_cast<uint32_t>(str_to_int64(row[db_get_type_index(limit->db) == 0 ? 1 : 0]));
    return 0;
}

} // namespace

bool db_check_max_connections(JCR* jcr, B_DB* db, uint32_t max_concurrent_jobs) {
    if (!db->batch_insert_available()) return true;
    CatalogLock lock(db);
    ConnectionLimit limit = {db, 0};
    if (!db_sql_query(db, sql_get_max_connections[db_get_type_index(db)], db_max_connections_handler, &limit)) {
        Jmsg(jcr, M_ERROR, 0, "Can't verify max_connections settings %s", db->errmsg);
        return false;
    }
    // 0 means that no limit came back, and that passes. Equal numbers are enough: 100 connections
    // do for 100 jobs, while 101 jobs bring the warning.
    if (limit.nr_connections == 0 || limit.nr_connections >= max_concurrent_jobs) return true;
    Mmsg(db->errmsg,
         "Potential performance problem:\nmax_connections=%d set for %s database \"%s\" should be larger than "
         "Director's MaxConcurrentJobs=%d\n",
         limit.nr_connections, db_get_type(db), db->get_db_name(), max_concurrent_jobs);
    Jmsg(jcr, M_WARNING, 0, "%s", db->errmsg);
    return false;
}

bool db_open_batch_connexion(JCR* jcr, B_DB* db) {
    if (jcr->db_batch) return true;
    // Never the shared handle: a file list holds it for as long as a file daemon takes to read, and with it every job.
    jcr->db_batch = db_clone_database_connection(db, jcr, true);
    if (jcr->db_batch && db_open_database(jcr, jcr->db_batch)) return true;
    // The reason is written to the shared handle, under its lock, because the report below goes
    // through that one. If the batch handle exists but didn't open, its own error text is carried
    // over.
    CatalogLock lock(db);
    if (!jcr->db_batch) {
        Mmsg(db->errmsg, "Could not init database batch connection\n");
    } else {
        Mmsg(db->errmsg, "Could not open database \"%s\": ERR=%s\n", jcr->db_batch->get_db_name(),
             db_strerror(jcr->db_batch));
    }
    db_report(jcr, M_FATAL, db);
    return false;
}

void split_path_and_file(JCR* jcr, B_DB* db, const char* fname) {
    // Both parts are views into fname. The file part reaches to the end of fname and so has its
    // closing zero; the path part ends in the middle, so it is copied by length and gets its zero
    // below.
    SplitName name(fname);
    db->fname_len = pm_strcpy(db->fname, name.file.data());
    db->path_len = pm_memcpy(db->path, fname, static_cast<int32_t>(name.path.size()));
    // One byte more for the zero. The call may move the buffer, hence the assignment.
    db->path = check_pool_memory_size(db->path, db->path_len + 1);
    db->path[db->path_len] = 0;
    // Happens for an empty fname: a name without a slash counts wholly as path, with an empty file
    // part.
    if (db->path_len == 0) {
        Mmsg(db->errmsg, "Path length is zero. File=%s\n", fname);
        db_report(jcr, M_ERROR, db);
    }
    DMSG(500, "split path=%s file=%s\n", db->path, db->fname);
}

void db_debug_print(JCR* jcr, FILE* stream) {
    // Takes no CatalogLock, so the values may change while they are printed.
    B_DB* db = jcr->db;
    if (!db) return;
    auto text = [](const char* value) { return value ? value : ""; };
    fprintf(stream, "B_DB=%p db_name=%s db_user=%s connected=%s\n", static_cast<void*>(db), text(db->get_db_name()),
            text(db->get_db_user()), db->is_connected() ? "true" : "false");
    fprintf(stream, "\tcmd=\"%s\" changes=%i\n", text(db->cmd), db->changes);
    db->print_lock_info(stream);
}
