// The one kind of catalog handle: its connection, its statements and their rows, and the bulk insert of file
// attributes.
#include "cats/mysql.h"

#include <errmsg.h>
#include <mysqld_error.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>

#include "cats/file_writer.h"
#include "cats/files.h"
#include "cats/helpers.h"
#include "lib/core/system.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

int restart_seconds = 30;

namespace {

constexpr int CONNECT_ATTEMPTS = 6;
constexpr int SECONDS_BETWEEN_ATTEMPTS = 5;
constexpr unsigned CONNECT_SECONDS = 20; // for a host that doesn't answer at all: whoever needs the handle waits
constexpr int BATCH_ROWS = 32;           // in one statement
constexpr int TRIES = 20;                // of what loses a deadlock

// Idle connections live for eight days. A file list is read as fast as a file daemon takes it, with long pauses, and
// the server would give up on such a reader after a minute.
constexpr char SESSION_SETTINGS[] = "SET wait_timeout=691200, interactive_timeout=691200, net_write_timeout=691200";

pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER; // db_list, ref_count, state, failed_opens
pthread_cond_t state_changed = PTHREAD_COND_INITIALIZER;
dlist* db_list = nullptr; // every handle that exists; null when there is none

char* copy(const char* text) {
    return text ? bstrdup(text) : nullptr;
}

// A statement may take hours, so an answer has no time limit. But a host that has vanished says nothing either: the system
// asks it every half minute whether it is there. No use for a socket of this machine, where it does no harm.
void watch_host(MYSQL* connection) {
    constexpr int SECONDS_BETWEEN_QUESTIONS = 30;
    constexpr int MILLISECONDS_WITHOUT_ANSWER = 120000;
    int fd = mysql_get_socket(connection);
    auto set = [fd](int level, int option, int value) { setsockopt(fd, level, option, &value, sizeof(value)); };
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPIDLE, SECONDS_BETWEEN_QUESTIONS);
    set(IPPROTO_TCP, TCP_KEEPINTVL, SECONDS_BETWEEN_QUESTIONS);
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, MILLISECONDS_WITHOUT_ANSWER);
}

// The server has stayed away for longer than a restart takes: nobody waits any more until it has answered somebody.
std::atomic<bool> stays_away;

bool connect_again(MYSQL* connection) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(restart_seconds);
    while (mysql_ping(connection) != 0) {
        unsigned error = mysql_errno(connection);
        bool restarts = error == CR_CONNECTION_ERROR || error == CR_CONN_HOST_ERROR || error == CR_SERVER_LOST ||
                        error == ER_SERVER_SHUTDOWN;
        if (std::chrono::steady_clock::now() >= end) stays_away = true;
        if (!restarts || stays_away) return false;
        bmicrosleep(1, 0);
    }
    return true;
}

// A server that stops ends its connections, and the statement that finds out is lost, since nobody knows whether it was
// run. So look first, and connect again: between statements the server has nothing to say.
bool refresh(MYSQL* connection) {
    pollfd socket = {mysql_get_socket(connection), POLLIN, 0};
    if (socket.fd >= 0 && poll(&socket, 1, 0) == 0) { // no socket: the last statement was lost with the server
        if (stays_away) stays_away = false;
        return true;
    }
    if (!connect_again(connection)) return false;
    watch_host(connection); // it may be a new one
    return true;
}

// Whether a transaction that ended so may well succeed when it runs again: others were in its way.
bool is_passing(unsigned error) {
    return error == ER_LOCK_DEADLOCK || error == ER_LOCK_WAIT_TIMEOUT || error == ER_AUTOINC_READ_FAILED;
}

// Runs a statement. 0: done, else an error number.
unsigned execute(MYSQL* connection, const char* text) {
    bool alone = !(connection->server_status & SERVER_STATUS_IN_TRANS);
    if (alone && !refresh(connection)) return mysql_errno(connection);

    // A statement that lost a deadlock to another connection has changed nothing, but within a transaction the earlier
    // ones are lost with it: db_change runs them all again.
    for (int tries = 1; mysql_query(connection, text) != 0; tries++) {
        unsigned error = mysql_errno(connection);
        if (tries == TRIES || !alone) return error;
        if (error == ER_BINLOG_STMT_MODE_AND_ROW_ENGINE) { // see B_DB_MYSQL::change
            mysql_query(connection, "SET SESSION tx_isolation='REPEATABLE-READ'");
        } else if (error != ER_LOCK_DEADLOCK) {
            return error;
        }
    }
    return 0;
}

} // namespace

// --- Making, opening, closing ---------------------------------------------------------------------------------------

B_DB* db_init_database(JCR* jcr, const char* db_driver, const char* db_name, const char* db_user,
                       const char* db_password, const char* db_address, int db_port, const char* db_socket,
                       bool mult_db_connections, bool disable_batch_insert) {
    if (!db_user) {
        Jmsg(jcr, M_FATAL, 0, "A user name for MySQL must be supplied.\n");
        return nullptr;
    }
    MutexGuard guard(mutex);
    if (!mult_db_connections) {
        for (B_DB* db : items_of<B_DB>(db_list)) {
            if (db->db_match_database(db_driver, db_name, db_address, db_port)) {
                DMSG(100, "DB REopen %s\n", db_name);
                return db->increment_refcount();
            }
        }
    }
    DMSG(100, "db_init_database first time\n");
    B_DB* db = new B_DB_MYSQL(db_name, db_user, db_password, db_address, db_port, db_socket, mult_db_connections,
                              disable_batch_insert);
    if (!db_list) db_list = new dlist(&B_DB::link);
    db_list->append(db);
    return db;
}

// The allocator hands out zeros: only what differs is set.
B_DB_MYSQL::B_DB_MYSQL(const char* name, const char* user, const char* password, const char* address, int port,
                       const char* socket, bool private_connection, bool disable_batch_insert) {
    db_driver = bstrdup("MySQL");
    db_name = copy(name);
    db_user = copy(user);
    db_password = copy(password);
    db_address = copy(address);
    db_socket = copy(socket);
    db_port = port;
    disabled_batch_insert = disable_batch_insert;
    have_batch_insert = !disable_batch_insert && mysql_thread_safe();
    dedicated = private_connection;
    ref_count = 1;
    for (POOLMEM** buffer : {&errmsg, &last_error}) *buffer = get_pool_memory(PM_EMSG);
    for (POOLMEM** buffer : {&cmd, &cached_path, &fname, &path, &escaped_name, &escaped_path, &escaped_object}) {
        *buffer = get_pool_memory(PM_FNAME);
    }
    for (POOLMEM* buffer : {errmsg, last_error, cmd, cached_path, fname, path}) *buffer = 0;
    pthread_mutex_init(&message_mutex, nullptr);
    file_writer = new FileWriter;
}

B_DB_MYSQL::~B_DB_MYSQL() {
    free_rows();
    end_batch_statement();
    if (db_handle) mysql_close(db_handle);
    if (message_connected) mysql_close(&message_instance);
    if (files_connected) mysql_close(&files_instance);
    pthread_mutex_destroy(&message_mutex);
    delete file_writer;
    if (rwl_is_init(&lock)) rwl_destroy(&lock);
    for (char* text : {db_driver, db_name, db_user, db_password, db_address, db_socket}) {
        if (text) bfree(text);
    }
    for (POOLMEM* buffer :
         {errmsg, last_error, cmd, cached_path, fname, path, escaped_name, escaped_path, escaped_object}) {
        free_pool_memory(buffer);
    }
}

bool B_DB_MYSQL::connect(MYSQL* connection) {
    mysql_init(connection);
    my_bool reconnect = 1;
    mysql_options(connection, MYSQL_OPT_RECONNECT, &reconnect);
    mysql_options(connection, MYSQL_OPT_CONNECT_TIMEOUT, &CONNECT_SECONDS);
    mysql_options(connection, MYSQL_SET_CHARSET_NAME, "utf8");
    mysql_options(connection, MYSQL_INIT_COMMAND, SESSION_SETTINGS);
    // An UPDATE counts the rows that it matched, not those that it changed.
    if (mysql_real_connect(connection, db_address, db_user, db_password, db_name, static_cast<unsigned>(db_port),
                           db_socket, CLIENT_FOUND_ROWS)) {
        watch_host(connection);
        return true;
    }
    DMSG(50, "Error %u (%s): %s\n", mysql_errno(connection), mysql_sqlstate(connection), mysql_error(connection));
    failed(connection);
    mysql_close(connection);
    return false;
}

bool B_DB_MYSQL::connect_with_retries() {
    for (int attempt = 0; attempt < CONNECT_ATTEMPTS; attempt++) {
        if (connect(&instance)) {
            DMSG(50, "mysql_real_connect done, user=%s database=%s\n", db_user, db_name);
            return true;
        }
        bmicrosleep(SECONDS_BETWEEN_ATTEMPTS, 0);
    }
    return false;
}

bool B_DB_MYSQL::db_open_database(JCR* jcr) {
    MutexGuard guard(mutex);
    // One connects, outside the mutex: with the server down that takes half a minute, and other handles go on.
    uint32_t failures = failed_opens;
    while (state == opening) pthread_cond_wait(&state_changed, &mutex);
    if (state == closed && failures != failed_opens) return false;
    if (state == closed) {
        if (!rwl_is_init(&lock)) {
            if (int error = rwl_init(&lock)) {
                berrno be;
                Mmsg(errmsg, "Unable to initialize DB lock. ERR=%s\n", be.bstrerror(error));
                return false;
            }
        }
        state = opening;
        guard.unlock();
        bool ok = connect_with_retries();
        MutexGuard again(mutex);
        state = ok ? open : closed;
        pthread_cond_broadcast(&state_changed);
        if (!ok) {
            failed_opens++;
            Mmsg(errmsg,
                 "Unable to connect to MySQL server.\nDatabase=%s User=%s\nMySQL connect failed either server not "
                 "running or your authorization is incorrect.\nERR=%s\n",
                 db_name, db_user, last_error);
            return false;
        }
        db_handle = &instance;
        connected = true;
    } else {
        if (version_checked) return true;
        guard.unlock();
    }
    // After a failed check the next opener of a shared handle asks again: it must not pass as open.
    if (!check_tables_version(jcr, this)) return false;
    MutexGuard last(mutex);
    version_checked = true;
    DMSG(100, "opendb ref=%d connected=%d db=%p\n", ref_count.load(), connected, static_cast<void*>(db_handle));
    return true;
}

void B_DB_MYSQL::db_close_database(JCR* jcr) {
    if (connected) {
        db_end_transaction(jcr);
        CatalogLock guard(this);
        if (jcr) file_writer->finish(jcr, this);
        if (jcr && jcr->HasBase) db_drop_base_file_list(jcr, this);
    }
    {
        MutexGuard guard(mutex);
        DMSG(100, "closedb ref=%d connected=%d db=%p\n", ref_count - 1, connected, static_cast<void*>(db_handle));
        if (--ref_count > 0) return;
        db_list->remove(this);
        if (db_list->empty()) {
            delete db_list;
            db_list = nullptr;
        }
    }
    if (connected) {
        CatalogLock lock(this);
        file_writer->flush_all_of(nullptr, this);
    }
    delete this;
}

void B_DB_MYSQL::db_thread_cleanup() {
    mysql_thread_end();
}

// --- Text -----------------------------------------------------------------------------------------------------------

void B_DB_MYSQL::db_escape_string(JCR*, char* dest, const char* src, int len) {
    auto length = static_cast<unsigned long>(len);
    // Most texts have nothing to escape, and the client library looks for characters of several bytes at each place.
    auto is_plain = [](signed char c) { return c >= ' ' && c != '\'' && c != '"' && c != '\\'; };
    if (std::all_of(src, src + length, is_plain)) {
        memcpy(dest, src, length);
        dest[length] = 0;
        return;
    }
    db_handle ? mysql_real_escape_string(db_handle, dest, src, length) : mysql_escape_string(dest, src, length);
}

char* B_DB_MYSQL::db_escape_object(JCR* jcr, const char* src, int len) {
    escaped_object = check_pool_memory_size(escaped_object, 2 * len + 1);
    db_escape_string(jcr, escaped_object, src, len);
    return escaped_object;
}

void B_DB_MYSQL::db_unescape_object(JCR*, const char* src, int32_t len, POOLMEM** dest, int32_t* dest_len) {
    *dest_len = src ? len : 0;
    *dest = check_pool_memory_size(*dest, *dest_len + 1);
    if (src) memcpy(*dest, src, static_cast<size_t>(len));
    (*dest)[*dest_len] = 0;
}

// --- The waiting files of a job -------------------------------------------------------------------------------------

void B_DB_MYSQL::db_start_transaction(JCR* jcr) {
    if (!jcr->attr) jcr->attr = get_pool_memory(PM_FNAME);
    if (!jcr->ar) jcr->ar = static_cast<ATTR_DBR*>(bcalloc(1, sizeof(ATTR_DBR)));
}

void B_DB_MYSQL::db_end_transaction(JCR* jcr) {
    if (!jcr) return;
    if (jcr->cached_attribute) {
        DMSG(400, "Flush last cached attribute.\n");
        if (!db_create_attributes_record(jcr, this, jcr->ar)) {
            Qmsg(jcr, M_FATAL, 0, "Attribute create error. %s", errmsg);
            jcr->setJobStatus(JS_FATAL_ERROR);
        }
        jcr->cached_attribute = false;
    }
    file_writer->prepare(jcr, this);
    CatalogLock guard(this);
    file_writer->flush_all_of(jcr, this);
}

// --- Statements -----------------------------------------------------------------------------------------------------

// Keeps the reason of a failure, since a later statement replaces the client's own copy. The server quotes values and
// the place of a syntax error, and may so quote a secret of the statement.
bool B_DB_MYSQL::failed(MYSQL* connection) {
    pm_strcpy(last_error, mysql_error(connection));
    char* first = strchr(last_error, '\'');
    char* last = strrchr(last_error, '\'');
    if (!secrets.empty() && first != last) {
        std::string text(last_error, first);
        pm_strcpy(last_error, (text + "'***'" + (last + 1)).c_str());
    }
    return false;
}

void B_DB_MYSQL::note_connection() {
    if (mysql_thread_id(db_handle) == connection_id) return;
    connection_id = mysql_thread_id(db_handle);
    connections++;
    cached_path_id = 0;
}

uint32_t db_connection(B_DB* db) {
    return static_cast<B_DB_MYSQL*>(db)->connection();
}

uint32_t B_DB_MYSQL::connection() {
    if (db_handle && !streaming) {
        refresh(db_handle);
        note_connection();
    }
    return connections;
}

bool B_DB_MYSQL::run(const char* statement) {
    if (!db_handle || streaming) {
        pm_strcpy(last_error, db_handle ? "the rows of another statement are still arriving" : "not connected");
        return false;
    }
    free_rows();
    num_rows = field_number = affected_rows = -1;
    if (execute(db_handle, statement) != 0) return failed(db_handle);
    note_connection();
    *last_error = 0;
    insert_id = mysql_insert_id(db_handle);
    affected_rows = static_cast<int32_t>(mysql_affected_rows(db_handle));
    return true;
}

bool B_DB_MYSQL::db_sql_query(const char* query, DB_RESULT_HANDLER* handler, void* ctx) {
    CatalogLock guard(this);
    DMSG(500, "db_sql_query starts with %s\n", db_shown(this, query).c_str());
    auto fail = [&] {
        Mmsg(errmsg, "Query failed: %s: ERR=%s\n", db_shown(this, query).c_str(), last_error);
        DMSG(500, "db_sql_query failed\n");
        return false;
    };
    if (!run(query)) return fail();
    if (mysql_field_count(db_handle) == 0) return true;

    result = mysql_use_result(db_handle);
    if (!result) {
        failed(db_handle);
        return fail();
    }
    num_fields = static_cast<int32_t>(mysql_num_fields(result));
    bool wanted = handler != nullptr;
    streaming = true;
    while (SQL_ROW row = mysql_fetch_row(result)) {
        if (wanted && handler(ctx, num_fields, row) != 0) wanted = false; // the rest must still be read
    }
    streaming = false;
    // The end of the rows and a broken connection look the same, but for the error number.
    bool cut = wanted && mysql_errno(db_handle) != 0;
    if (cut) failed(db_handle);
    sql_free_result();
    DMSG(500, "db_sql_query finished\n");
    return cut ? fail() : true;
}

bool db_change(B_DB* db, const std::vector<std::string>& statements, uint64 rows, const FurtherChanges& then) {
    return static_cast<B_DB_MYSQL*>(db)->change(statements, rows, then);
}

bool B_DB_MYSQL::change(const std::vector<std::string>& statements, uint64 rows, const FurtherChanges& then) {
    CatalogLock guard(this);
    *errmsg = 0;
    // The server's default level also locks the gaps between rows, and would hold up the jobs that store their files. But
    // one that logs statements takes changes at no lower level.
    const char* level = "SET TRANSACTION ISOLATION LEVEL READ COMMITTED";
    for (int tries = 1;; tries++) {
        bool ok = run(level) && run("START TRANSACTION");
        std::string failed;
        uint64 changed = 0;
        auto run_all = [&](const std::vector<std::string>& all) {
            for (const std::string& statement : all) {
                if (!ok) break;
                ok = run(statement.c_str());
                if (ok) changed += static_cast<uint64>(affected_rows);
                if (!ok) failed = statement;
            }
        };
        run_all(statements);
        if (std::vector<std::string> more; ok && then) {
            ok = then(more);
            run_all(more);
        }
        if (ok && changed < rows) {
            ok = false;
            bsnprintf(last_error, sizeof_pool_memory(last_error), "%llu rows instead of %llu", changed, rows);
        }
        if (ok && run("COMMIT")) return true;
        const unsigned error = mysql_errno(db_handle);
        std::string reason = last_error;
        run("ROLLBACK");
        const bool logs_statements = error == ER_BINLOG_STMT_MODE_AND_ROW_ENGINE;
        if (logs_statements) level = "SET TRANSACTION ISOLATION LEVEL REPEATABLE READ";
        if ((logs_statements || is_passing(error)) && tries < TRIES) {
            bmicrosleep(0, tries * 1000); // lets the winner finish
            continue;
        }
        pm_strcpy(last_error, reason.c_str());
        Mmsg(errmsg, "Query failed: %s: ERR=%s\n", db_shown(this, failed.c_str()).c_str(), last_error);
        return false;
    }
}

bool B_DB_MYSQL::sql_query(const char* query, int flags) {
    DMSG(500, "sql_query starts with '%s'\n", db_shown(this, query).c_str());
    if (!run(query)) return false;
    num_rows = affected_rows;
    if (mysql_field_count(db_handle) == 0) return true;

    // Rows that nobody wants must be read all the same, or the connection takes no further statement.
    result = mysql_store_result(db_handle);
    if (!result) return failed(db_handle);
    affected_rows = num_rows = static_cast<int32_t>(mysql_num_rows(result));
    num_fields = static_cast<int32_t>(mysql_num_fields(result));
    if (!(flags & QF_STORE_RESULT)) free_rows();
    return true;
}

void B_DB_MYSQL::free_rows() {
    if (streaming) return;
    if (result) mysql_free_result(result);
    result = nullptr;
    if (fields) bfree(fields);
    fields = nullptr;
    fields_defined = num_fields = 0;
}

void B_DB_MYSQL::sql_free_result() {
    CatalogLock guard(this);
    free_rows();
    num_rows = 0;
}

SQL_ROW B_DB_MYSQL::sql_fetch_row() {
    return result ? mysql_fetch_row(result) : nullptr;
}

void B_DB_MYSQL::sql_data_seek(int row) {
    if (result) mysql_data_seek(result, static_cast<unsigned long long>(row));
}

uint64 B_DB_MYSQL::sql_insert_autokey_record(const char* query, const char*) {
    if (!run(query)) return 0;
    num_rows = affected_rows;
    if (num_rows != 1) return 0;
    changes++;
    return insert_id;
}

// --- Columns --------------------------------------------------------------------------------------------------------

SQL_FIELD* B_DB_MYSQL::sql_fetch_field() {
    if (!fields && result) {
        const MYSQL_FIELD* described = mysql_fetch_fields(result);
        fields = static_cast<SQL_FIELD*>(bcalloc(static_cast<size_t>(num_fields), sizeof(SQL_FIELD)));
        fields_defined = num_fields;
        for (int i = 0; i < num_fields; i++) {
            const MYSQL_FIELD& field = described[i];
            fields[i] = {field.name, static_cast<uint32_t>(field.max_length), field.type, field.flags};
        }
    }
    if (field_number < 0) field_number = 0;
    return field_number < fields_defined ? &fields[field_number++] : nullptr;
}

bool B_DB_MYSQL::sql_field_is_not_null(int flags) {
    return flags & NOT_NULL_FLAG;
}

bool B_DB_MYSQL::sql_field_is_numeric(int type) {
    return (type >= MYSQL_TYPE_DECIMAL && type <= MYSQL_TYPE_INT24 && type != MYSQL_TYPE_TIMESTAMP) ||
           type == MYSQL_TYPE_YEAR || type == MYSQL_TYPE_NEWDECIMAL;
}

// --- The bulk road of file attributes -------------------------------------------------------------------------------
// The rows that wait are `changes` in number. Their statement is prepared once, so that the server reads values instead
// of text: that takes it less than half the time.

bool B_DB_MYSQL::insert_batch() {
    size_t rows = batch_waiting.size();
    if (!batch_statement || rows != BATCH_ROWS) {
        std::string insert = "INSERT INTO batch VALUES ";
        for (size_t i = 0; i < rows; i++) insert += i == 0 ? "(?,?,?,?,?,?,?)" : ",(?,?,?,?,?,?,?)";
        if (batch_statement) mysql_stmt_close(batch_statement);
        batch_statement = mysql_stmt_init(db_handle);
        if (mysql_stmt_prepare(batch_statement, insert.c_str(), insert.size()) != 0) return batch_failed();
    }
    std::vector<MYSQL_BIND> values(rows * 7);
    MYSQL_BIND* value = values.data();
    char* text = batch_texts.data();
    auto bind_number = [&value](uint32_t& number) {
        value->buffer_type = MYSQL_TYPE_LONG;
        value->is_unsigned = 1;
        value++->buffer = &number;
    };
    for (BatchRow& row : batch_waiting) {
        bind_number(row.FileIndex);
        bind_number(row.JobId);
        for (unsigned long& length : row.texts) {
            value->buffer_type = MYSQL_TYPE_BLOB;
            value->buffer = text;
            value->buffer_length = length;
            value++->length = &length;
            text += length;
        }
        bind_number(row.DeltaSeq);
    }
    bool ok = mysql_stmt_bind_param(batch_statement, values.data()) == 0 && mysql_stmt_execute(batch_statement) == 0;
    return ok || batch_failed();
}

bool B_DB_MYSQL::batch_failed() {
    pm_strcpy(last_error, mysql_stmt_error(batch_statement));
    return false;
}

void B_DB_MYSQL::end_batch_statement() {
    if (batch_statement) mysql_stmt_close(batch_statement);
    batch_statement = nullptr;
    batch_waiting.clear();
    batch_texts.clear();
    changes = 0;
}

bool B_DB_MYSQL::sql_batch_start(JCR*) {
    CatalogLock guard(this);
    end_batch_statement();
    // A new connection would lack the temporary tables: rather fail than lose files.
    my_bool reconnect = 0;
    mysql_options(db_handle, MYSQL_OPT_RECONNECT, &reconnect);
    // Written once and read three times, then dropped: MariaDB's own engine for that is a quarter faster. Without it
    // the server's usual one will do.
    sql_query("SET SESSION default_tmp_storage_engine=Aria", 0);
    // Whole texts are compared when they are sorted, not their beginnings. What other jobs do to the rows that the move
    // reads doesn't matter, so it need not lock them.
    return sql_query("SET SESSION max_sort_length=66000, sort_buffer_size=16777216, tx_isolation='READ-COMMITTED'",
                     0) &&
           sql_query("CREATE TEMPORARY TABLE batch (FileIndex integer,JobId integer,Path blob,Name blob,LStat "
                     "tinyblob,MD5 tinyblob,DeltaSeq integer)",
                     0);
}

bool B_DB_MYSQL::sql_batch_insert(JCR*, ATTR_DBR* ar) {
    std::string_view attributes = ar->attr, digest = ar->Digest && *ar->Digest ? ar->Digest : "0";
    std::string_view folder(path, static_cast<size_t>(path_len)), file(fname, static_cast<size_t>(fname_len));
    batch_waiting.push_back(
        {ar->FileIndex, ar->JobId, ar->DeltaSeq, {folder.size(), file.size(), attributes.size(), digest.size()}});
    batch_texts.append(folder).append(file).append(attributes).append(digest);
    changes = static_cast<int32_t>(batch_waiting.size());
    return changes < BATCH_ROWS || sql_batch_end(nullptr, nullptr);
}

bool B_DB_MYSQL::sql_batch_end(JCR*, const char*) {
    bool ok = batch_waiting.empty() || insert_batch();
    batch_waiting.clear();
    batch_texts.clear();
    changes = 0;
    return ok;
}

// --- Job messages ---------------------------------------------------------------------------------------------------

bool db_store_message(B_DB* db, const char* insert) {
    return static_cast<B_DB_MYSQL*>(db)->store_message(insert);
}

// A message may be about a failure on this very handle, whose lock the reporting thread holds while another one
// delivers: so it takes neither the handle's lock nor its connection.
bool B_DB_MYSQL::store_message(const char* insert) {
    MutexGuard guard(message_mutex);
    if (!message_connected) {
        // A job has many messages, and a host that doesn't answer at all costs each attempt long.
        const auto begin = std::chrono::steady_clock::now();
        if (begin < message_pause_end) return false;
        message_connected = connect(&message_instance);
        const auto end = std::chrono::steady_clock::now();
        message_pause_end = end + (end - begin);
        if (!message_connected) return false;
    }
    if (execute(&message_instance, insert) == 0) return true;
    if (stays_away) { // so the next message begins above
        mysql_close(&message_instance);
        message_connected = false;
    }
    return false;
}

// --- Rows of File ---------------------------------------------------------------------------------------------------

uint64 db_insert_files(B_DB* db, CatalogLock& lock, const std::string& insert, std::string& reason) {
    return static_cast<B_DB_MYSQL*>(db)->insert_files(lock, insert.c_str(), reason);
}

uint64 B_DB_MYSQL::insert_files(CatalogLock& lock, const char* insert, std::string& reason) {
    if (!files_connected) files_connected = connect(&files_instance);
    if (!files_connected) { // the server may have no further connection for us
        bool ok = run(insert);
        reason = last_error;
        return ok ? insert_id : 0;
    }
    lock.unlock();
    if (execute(&files_instance, insert) == 0) return mysql_insert_id(&files_instance);
    reason = mysql_error(&files_instance);
    return 0;
}
