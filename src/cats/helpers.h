// What every catalog operation uses around its statements: the four calls that run them and report failures alike, the
// row handlers that turn rows into numbers, times and lists, and lists of ids.
//
//    CatalogLock lock(db);
//    EscapedText name(jcr, db, pr->Name);
//    Mmsg(db->cmd, "SELECT PoolId FROM Pool WHERE Name='%s'", name.c_str());
//    if (!QUERY_DB(jcr, db, db->cmd)) return false;
//    ResultGuard result(db);
//    SQL_ROW row = sql_fetch_row(db);
#pragma once

#include <cstdio>
#include <string_view>

#include "cats/handle.h"

// --- Running statements. The caller holds the handle's lock. --------------------------------------------------------
// A failed SELECT or INSERT is a fatal message of the job, a failed UPDATE or DELETE an error message. A wrong number
// of rows is only left in db_strerror, for the caller to judge.

#define QUERY_DB(jcr, db, cmd) QueryDB(__FILE__, __LINE__, jcr, db, cmd)
#define INSERT_DB(jcr, db, cmd) InsertDB(__FILE__, __LINE__, jcr, db, cmd)
#define UPDATE_DB(jcr, db, cmd) UpdateDB(__FILE__, __LINE__, jcr, db, cmd)
#define DELETE_DB(jcr, db, cmd) DeleteDB(__FILE__, __LINE__, jcr, db, cmd)

bool QueryDB(const char* file, int line, JCR* jcr, B_DB* db, const char* cmd);  // rows: sql_fetch_row
bool InsertDB(const char* file, int line, JCR* jcr, B_DB* db, const char* cmd); // true: exactly one row
bool UpdateDB(const char* file, int line, JCR* jcr, B_DB* db, const char* cmd); // true: at least one row matched
int DeleteDB(const char* file, int line, JCR* jcr, B_DB* db, const char* cmd);  // rows deleted, -1 after a failure

// Frees the stored result on every way out.
class ResultGuard {
public:
    explicit ResultGuard(B_DB* db) : db_(db) {}
    ~ResultGuard() { sql_free_result(db_); }
    ResultGuard(const ResultGuard&) = delete;
    ResultGuard& operator=(const ResultGuard&) = delete;

private:
    B_DB* db_;
};

// Runs the statement in db->cmd and returns the first number of its first row; -1 after a failure. Locked by the
// caller.
int32_t get_sql_record_max(JCR* jcr, B_DB* db);

// --- Lists of ids ---------------------------------------------------------------------------------------------------

// Ids as the text of an "IN (%s)": "3,5,9". Add only numbers.
class db_list_ctx {
public:
    POOLMEM* list;
    uint32_t count;

    db_list_ctx() : list(get_pool_memory(PM_FNAME)) { reset(); }
    ~db_list_ctx() { free_pool_memory(list); }
    db_list_ctx(const db_list_ctx&) = delete;
    db_list_ctx& operator=(const db_list_ctx&) = delete;
    void reset() {
        *list = 0;
        count = 0;
    }
    void add(const char* id);
    void add(const db_list_ctx& other);

private:
    int32_t length_ = 0;
};

class dbid_list : public SMARTALLOC {
public:
    DBId_t* ids;
    int32_t num_ids;
    int32_t max_ids;

    dbid_list();
    ~dbid_list();
    dbid_list(const dbid_list&) = delete;
    dbid_list& operator=(const dbid_list&) = delete;
};

// Fills `ids` with the first column of every row.
bool db_get_query_dbids(JCR* jcr, B_DB* db, POOL_MEM& query, dbid_list& ids);

// --- Row handlers, for db_sql_query ---------------------------------------------------------------------------------

struct db_int64_ctx {
    int64 value = 0;
    int32_t count = 0; // rows whose column wasn't NULL
};

DB_RESULT_HANDLER db_int_handler;         // uint32_t: the first column of the last row, 0 for NULL
DB_RESULT_HANDLER db_int64_handler;       // db_int64_ctx
DB_RESULT_HANDLER db_strtime_handler;     // db_int64_ctx: a date and time as seconds
DB_RESULT_HANDLER db_list_handler;        // db_list_ctx; ignores rows of more than one column
DB_RESULT_HANDLER db_string_list_handler; // alist: copies of the first column, owned by the list

// --- Handles --------------------------------------------------------------------------------------------------------

// The schema that this system works with. Another one is a fatal message and false.
inline constexpr int CATALOG_VERSION = 14;
bool check_tables_version(JCR* jcr, B_DB* db);

// Warns and gives false when the server admits fewer connections than the director may run jobs that need one each.
bool db_check_max_connections(JCR* jcr, B_DB* db, uint32_t max_concurrent_jobs);

// Gives the job its second handle `db_batch`, always a connection of its own: a batch of files goes through it, and
// file lists that a file daemon may take hours to read. False after a fatal message. Closed with the job's record.
bool db_open_batch_connexion(JCR* jcr, B_DB* db);

// The parts of a full name: "/a/b/" and "c.txt", which is empty for a folder.
struct SplitName {
    std::string_view path, file;
    explicit SplitName(std::string_view name) {
        size_t slash = name.rfind('/');
        path = slash == name.npos ? name : name.substr(0, slash + 1);
        file = name.substr(path.size());
    }
};

// Splits a full name into db->path ("/a/b/") and db->fname ("c.txt"; empty for a folder). Locked by the caller.
void split_path_and_file(JCR* jcr, B_DB* db, const char* fname);

// Prints the job's handle; for dbg_jcr_add_hook.
void db_debug_print(JCR* jcr, FILE* stream);
