// The catalog handle: one connection to the catalog database with its lock, its error text and its work buffers. The
// class is abstract; the driver (cats/mysql.h) has the one concrete form. Everybody else calls the free functions
// below.
//
//    B_DB* db = db_init_database(jcr, "MySQL", name, user, password, address, port, socket, false, false);
//    if (!db || !db_open_database(jcr, db)) { ... db ? db_strerror(db) : "" ... }
//    ...
//    db_close_database(jcr, db);    // also after a failed open
//
// Every operation that fails leaves its reason in the handle (db_strerror), until the next statement. Operations lock
// the handle themselves. Several statements that belong together, or a statement and the reading of its rows, stand
// between a CatalogLock's beginning and end; the lock may be taken again by its holder.
//
// Text enters a statement only escaped (EscapedText or db_escape_string) and between single quotes, whoever wrote it.
#pragma once

#include <atomic>
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

#include "lib/core/list.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/rwlock.h"
#include "lib/core/types.h"

using SQL_ROW = char**; // a row's column texts; null for NULL

// One column of a result. Texts belong to the result.
struct SQL_FIELD {
    char* name;
    uint32_t max_length; // of the longest value in a stored result; listings keep their column width here
    uint32_t type;       // the client library's codes: see sql_field_is_numeric and sql_field_is_not_null
    uint32_t flags;
};

// Takes one row of a result. 0 asks for the next one, anything else for none. The texts are gone after the call. It
// runs with the handle locked and the result open: it runs no statement on that handle, and reports with Qmsg, not
// Jmsg.
using DB_RESULT_HANDLER = int(void* context, int num_fields, char** row);

class FileWriter; // cats/file_writer.h

// The fields belong to the catalog library; callers outside use the functions below. Guarded by `lock`, but for
// `ref_count`, `link` and the opening and closing, which the driver's own mutex guards (order: lib/lock_order.h).
class B_DB : public SMARTALLOC {
public:
    brwlock_t lock;                 // only its write side is used
    dlink link;                     // in the driver's list of handles
    int32_t db_type;                // 0 MySQL, 1 PostgreSQL, 2 SQLite3
    int32_t type_index;             // entry of this kind in the arrays of cats/sqltexts.h
    std::atomic<int32_t> ref_count; // users who share the handle
    bool connected;
    bool have_batch_insert;
    char* db_driver;
    char* db_name;
    char* db_user;
    char* db_address; // this and the next two may be null
    char* db_socket;
    char* db_password; // never shown
    int32_t db_port;
    bool disabled_batch_insert;
    bool dedicated; // a private connection, never shared
    POOLMEM* errmsg;
    POOLMEM* cmd;         // the statement being built
    POOLMEM* cached_path; // text and id of the last Path row used; cached_path_id 0: none
    int32_t cached_path_len;
    uint32_t cached_path_id;
    int32_t changes; // successful changes; on a batch connection, rows that wait
    POOLMEM* fname;  // the parts of the last name given to split_path_and_file
    POOLMEM* path;
    POOLMEM* escaped_name;
    POOLMEM* escaped_path;
    POOLMEM* escaped_object;
    int32_t fname_len;
    int32_t path_len;
    std::vector<std::string> secrets; // quoted values that no text may show (StatementSecret)
    FileWriter* file_writer;          // files that wait for their rows
    uint32_t connections;             // how often it has connected (db_connection)
    uint32_t batch_rows;              // of the table batch
    uint32_t full_batches;            // tables like it that are full: batch1 and so on
    uint64 batch_files;               // in all of them

    B_DB() = default;
    virtual ~B_DB() = default;
    virtual bool db_open_database(JCR* jcr) = 0;
    virtual void db_close_database(JCR* jcr) = 0;
    virtual void db_thread_cleanup() = 0;
    virtual void db_escape_string(JCR* jcr, char* dest, const char* src, int len) = 0;
    virtual char* db_escape_object(JCR* jcr, const char* src, int len) = 0;
    virtual void db_unescape_object(JCR* jcr, const char* src, int32_t len, POOLMEM** dest, int32_t* dest_len) = 0;
    virtual void db_start_transaction(JCR* jcr) = 0;
    virtual void db_end_transaction(JCR* jcr) = 0;
    virtual bool db_sql_query(const char* query, DB_RESULT_HANDLER* handler, void* ctx) = 0;
    virtual bool db_big_sql_query(const char* query, DB_RESULT_HANDLER* handler, void* ctx);

    bool db_match_database(const char* driver, const char* name, const char* address, int port) const;
    B_DB* db_clone_database_connection(JCR* jcr, bool mult_db_connections);
    const char* db_get_type() const;
    int db_get_type_index() const { return type_index; }
    void _db_lock(const char* file, int line);
    void _db_unlock(const char* file, int line);
    bool db_sql_query(const char* query, int flags);
    void print_lock_info(FILE* stream);
    const char* get_db_name() const { return db_name; }
    const char* get_db_user() const { return db_user; }
    bool is_connected() const { return connected; }
    bool batch_insert_available() const { return have_batch_insert; }
    B_DB* increment_refcount() {
        ref_count++;
        return this;
    }
};

inline constexpr int QF_STORE_RESULT = 1; // flag of sql_query: keep the rows for sql_fetch_row

// The result operations, for the catalog library's own code. The caller holds the lock from sql_query to
// sql_free_result.
class B_DB_PRIV : public B_DB {
public:
    int32_t num_rows;       // of the stored result, or rows affected
    int32_t num_fields;     // 0: no result
    int32_t fields_defined; // entries of `fields`
    int32_t field_number;   // next column of sql_fetch_field
    SQL_FIELD* fields;      // made on first use
    uint64 insert_id;       // the first key that the last statement was given; 0: none

    virtual void sql_free_result() = 0;
    virtual SQL_ROW sql_fetch_row() = 0;
    virtual bool sql_query(const char* query, int flags) = 0;
    virtual const char* sql_strerror() = 0;
    virtual void sql_data_seek(int row) = 0;
    virtual int32_t sql_affected_rows() = 0;
    virtual uint64 sql_insert_autokey_record(const char* query, const char* table_name) = 0;
    virtual SQL_FIELD* sql_fetch_field() = 0;
    virtual bool sql_field_is_not_null(int flags) = 0;
    virtual bool sql_field_is_numeric(int type) = 0;
    virtual bool sql_batch_start(JCR* jcr) = 0;
    virtual bool sql_batch_end(JCR* jcr, const char* error) = 0;
    virtual bool sql_batch_insert(JCR* jcr, ATTR_DBR* ar) = 0;

    int32_t sql_num_rows() const { return num_rows; }
    int32_t sql_num_fields() const { return num_fields; }
    void sql_field_seek(int field) { field_number = field; }
};

// --- Opening and closing --------------------------------------------------------------------------------------------

// A handle with one more use, or null after a fatal job message. Unless `mult_db_connections` asks for a private one, a
// handle with the same name, address and port is shared. Only a user name is required; the texts are copied.
B_DB* db_init_database(JCR* jcr, const char* db_driver, const char* db_name, const char* db_user,
                       const char* db_password, const char* db_address, int db_port, const char* db_socket,
                       bool mult_db_connections, bool disable_batch_insert);

// Connects, and checks the schema version. Tries for half a minute when the server doesn't answer. Opening a shared
// handle again costs nothing.
bool db_open_database(JCR* jcr, B_DB* db);

// Gives back one use, after storing the file of `jcr` that still waits. The last one closes. Null is fine.
void db_close_database(JCR* jcr, B_DB* db);

// Before a thread ends that used a catalog.
void db_thread_cleanup(B_DB* db);

bool db_match_database(B_DB* db, const char* driver, const char* name, const char* address, int port);

// The same handle with one more use, or with `mult` a private one that is still to be opened.
B_DB* db_clone_database_connection(B_DB* db, JCR* jcr, bool mult);

const char* db_get_type(B_DB* db); // "MySQL"
int db_get_type_index(B_DB* db);

// The reason of the last failure on this handle.
const char* db_strerror(B_DB* db);

// --- Locking --------------------------------------------------------------------------------------------------------

inline void db_lock(B_DB* db, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    db->_db_lock(file, line);
}
inline void db_unlock(B_DB* db, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    db->_db_unlock(file, line);
}

class CatalogLock {
public:
    explicit CatalogLock(B_DB* db, const char* file = __builtin_FILE(), int line = __builtin_LINE()) : db_(db) {
        db_->_db_lock(file, line);
    }
    ~CatalogLock() { unlock(); }
    CatalogLock(const CatalogLock&) = delete;
    CatalogLock& operator=(const CatalogLock&) = delete;

    // Releases early; the destructor then does nothing.
    void unlock() {
        if (db_) db_->_db_unlock(__builtin_FILE(), __builtin_LINE());
        db_ = nullptr;
    }

private:
    friend class CatalogPause;
    B_DB* db_;
};

// Gives a locked handle free while it lives: for what takes long on another one. Others change the catalog meanwhile.
class CatalogPause {
public:
    explicit CatalogPause(CatalogLock& lock) : lock_(lock), db_(lock.db_) { lock.unlock(); }
    ~CatalogPause() {
        if (db_) db_lock(db_);
        lock_.db_ = db_;
    }
    CatalogPause(const CatalogPause&) = delete;
    CatalogPause& operator=(const CatalogPause&) = delete;

private:
    CatalogLock& lock_;
    B_DB* db_;
};

// --- Text in statements ---------------------------------------------------------------------------------------------

// Escapes `len` bytes; `dest` has room for twice as many and a NUL. The handle must be open.
void db_escape_string(JCR* jcr, B_DB* db, char* dest, const char* src, int len);
char* db_escape_object(JCR* jcr, B_DB* db, const char* src, int len); // valid until the next call on the handle
void db_unescape_object(JCR* jcr, B_DB* db, const char* src, int32_t len, POOLMEM** dest, int32_t* dest_len);

// The escaped form of one text, as an argument of a statement: EscapedText name(jcr, db, pr->Name); ... name.c_str().
// Null counts as empty.
class EscapedText {
public:
    EscapedText(JCR* jcr, B_DB* db, const char* text);
    EscapedText(JCR* jcr, B_DB* db, const char* text, int length);
    const char* c_str() const { return buffer_.c_str(); }

private:
    POOL_MEM buffer_{PM_FNAME};
};

// Sends db_strerror to the job as a message of this type. It is queued, since handles are usually locked when something
// fails; M_FATAL fails the job at once.
void db_report(JCR* jcr, int type, B_DB* db);

// Names a value that the next statements carry but that nobody may see: a password. While it lives, every text that
// shows a statement (errors, job messages, debug lines, db_shown) has '***' in place of the value. Made and destroyed
// with the handle locked.
class StatementSecret {
public:
    StatementSecret(B_DB* db, const EscapedText& value);
    ~StatementSecret();
    StatementSecret(const StatementSecret&) = delete;
    StatementSecret& operator=(const StatementSecret&) = delete;

private:
    B_DB* db_;
};

// The statement as it may be shown or logged: without secrets, and not endlessly long.
std::string db_shown(B_DB* db, const char* statement);

// --- Statements -----------------------------------------------------------------------------------------------------

// Runs a statement. With a handler each row goes to it as it arrives from the server, so that a result of any size
// needs no memory. False when the statement failed, or the connection broke before the last row: what the handler got
// is then not the whole answer. A handler that stops early leaves the result true.
bool db_sql_query(B_DB* db, const char* query, DB_RESULT_HANDLER* handler, void* ctx);
bool db_big_sql_query(B_DB* db, const char* query, DB_RESULT_HANDLER* handler, void* ctx);
bool db_sql_query(B_DB* db, const char* query, int flags = 0);

// Runs statements that change rows as one change: all of them count, or after a failure none. Fewer than `rows` rows are
// a failure too. `then` is called when they have run: it may ask the catalog, which it sees as they have left it, and adds
// further statements, or gives up with false.
using FurtherChanges = std::function<bool(std::vector<std::string>& statements)>;
bool db_change(B_DB* db, const std::vector<std::string>& statements, uint64 rows = 0, const FurtherChanges& then = {});

// Runs an INSERT into Log for a message about the job that this handle serves. It has a connection of its own, so it
// may be called at any moment, also by a thread that waits for the handle, and leaves db_strerror and any open result
// alone.
bool db_store_message(B_DB* db, const char* insert);

// The number of the handle's connection, after connecting again if the server has ended it. What was learnt on an
// earlier one may be wrong: a server whose machine died can come back without its last second. With the handle locked.
uint32_t db_connection(B_DB* db);

// Runs an INSERT into File, one at a time. It has a connection of its own too, and gives the lock back before it uses
// it. Returns the key of the first row; 0 after a failure, with the reason.
uint64 db_insert_files(B_DB* db, CatalogLock& lock, const std::string& insert, std::string& reason);

// Start gives the job its attribute buffers: `attr`, a pool buffer, and `ar`, which its owner frees with bfree. End
// stores the files of the job that still wait.
void db_start_transaction(JCR* jcr, B_DB* db);
void db_end_transaction(JCR* jcr, B_DB* db);

// --- Results, with the handle locked (cats/helpers.h has the calls that run the statements) -------------------------

bool sql_query(B_DB* db, const char* query, int flags = 0);
void sql_free_result(B_DB* db);
SQL_ROW sql_fetch_row(B_DB* db);    // null after the last row
const char* sql_strerror(B_DB* db); // the server's reason for the last failure
void sql_data_seek(B_DB* db, int row);
int32_t sql_affected_rows(B_DB* db);
int32_t sql_num_rows(B_DB* db);
int32_t sql_num_fields(B_DB* db);

uint64 sql_insert_id(B_DB* db); // the first key that the server gave the rows of the last INSERT

// Runs an INSERT of exactly one row and returns the key that the server gave it; 0 after a failure.
uint64 sql_insert_autokey_record(B_DB* db, const char* query, const char* table_name);

SQL_FIELD* sql_fetch_field(B_DB* db); // the next column, from the one that sql_field_seek named
void sql_field_seek(B_DB* db, int field);
bool sql_field_is_not_null(B_DB* db, int flags);
bool sql_field_is_numeric(B_DB* db, int type);

// The bulk road of file attributes (cats/files.h drives it).
bool sql_batch_start(JCR* jcr, B_DB* db);
bool sql_batch_end(JCR* jcr, B_DB* db, const char* error);
bool sql_batch_insert(JCR* jcr, B_DB* db, ATTR_DBR* ar);
