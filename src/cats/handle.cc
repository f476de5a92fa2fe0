// The catalog handle without its driver: the lock, matching and cloning, how statements and failures are shown, and the
// free functions that everybody calls.
#include "cats/handle.h"

#include <cstring>

#include "lib/core/system.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

namespace {

// Indexed by db_type, so the order must stay that of its numbers: 0 MySQL, 1 PostgreSQL, 2
// SQLite3.
constexpr const char* kinds[] = {"MySQL", "PostgreSQL", "SQLite3"};

// Longest statement that is shown: enough for any that a person wrote, and a small part of one that carries data.
constexpr size_t MAX_SHOWN = 4000;

// The cast isn't checked at run time: it holds only while the concrete class of every handle
// derives from B_DB_PRIV.
B_DB_PRIV* priv(B_DB* db) {
    return static_cast<B_DB_PRIV*>(db);
}

// What a thread's last operation left as errmsg: once it gives a shared handle back, others put their own texts there.
struct LastText {
    // Only compared with the handle that is asked about, never followed.
    const B_DB* db = nullptr;
    std::string text;
};
thread_local LastText last_text;

} // namespace

// --- Members --------------------------------------------------------------------------------------------------------

bool B_DB::db_big_sql_query(const char* query, DB_RESULT_HANDLER* handler, void* ctx) {
    return db_sql_query(query, handler, ctx);
}

bool B_DB::db_match_database(const char* driver, const char* name, const char* address, int port) const {
    // A private handle matches nothing. A null driver matches any, and its case doesn't count.
    // User, password and socket play no part in the match.
    return !dedicated && (!driver || strcasecmp(driver, db_driver) == 0) && bstrcmp(name, db_name) &&
           bstrcmp(address, db_address) && port == db_port;
}

B_DB* B_DB::db_clone_database_connection(JCR* jcr, bool mult_db_connections) {
    if (!mult_db_connections) return increment_refcount();
    // The `true` makes the new handle private, so a later db_match_database won't give it to
    // others.
    return db_init_database(jcr, db_driver, db_name, db_user, db_password, db_address, db_port, db_socket, true,
                            disabled_batch_insert);
}

const char* B_DB::db_get_type() const {
    // The range test keeps an unexpected db_type from reading past the three names.
    return db_type >= 0 && db_type < 3 ? kinds[db_type] : "Unknown";
}

void B_DB::_db_lock(const char* file, int line) {
    // The lock functions return the error code, so it is passed on to bstrerror. File and line are
    // the caller's, so the message names the place that wanted the lock.
    if (int error = rwl_writelock_p(&lock, file, line)) {
        berrno be;
        e_msg(file, line, M_FATAL, 0, "rwl_writelock failure. stat=%d: ERR=%s\n", error, be.bstrerror(error));
    }
}

void B_DB::_db_unlock(const char* file, int line) {
    // w_active counts how often the holder has taken the lock. With two nested locks the inner
    // release sees 2 and copies nothing; the outer one sees 1 and saves errmsg, which must happen
    // before the release lets another thread overwrite it.
    if (lock.w_active == 1) {
        last_text.db = this;
        last_text.text = errmsg;
    }
    if (int error = rwl_writeunlock(&lock)) {
        berrno be;
        e_msg(file, line, M_FATAL, 0, "rwl_writeunlock failure. stat=%d: ERR=%s\n", error, be.bstrerror(error));
    }
}

bool B_DB::db_sql_query(const char* query, int flags) {
    CatalogLock guard(this);
    if (priv(this)->sql_query(query, flags)) return true;
    // Composed while the guard still holds the lock, so that the release saves this text for the
    // thread's db_strerror.
    Mmsg(errmsg, "Query failed: %s: ERR=%s\n", db_shown(this, query).c_str(), priv(this)->sql_strerror());
    return false;
}

void B_DB::print_lock_info(FILE* stream) {
    if (rwl_is_init(&lock)) {
        fprintf(stream, "\tRWLOCK=%p w_active=%i w_wait=%i\n", static_cast<void*>(&lock), lock.w_active, lock.w_wait);
    }
}

// --- Text in statements ---------------------------------------------------------------------------------------------

EscapedText::EscapedText(JCR* jcr, B_DB* db, const char* text)
    : EscapedText(jcr, db, text, text ? static_cast<int>(strlen(text)) : 0) {}

EscapedText::EscapedText(JCR* jcr, B_DB* db, const char* text, int length) {
    // Escaping can double every byte, and a NUL follows: 10 bytes need 21.
    buffer_.check_size(2 * length + 1);
    // A null text arrives here with length 0, so the driver never gets it.
    if (length > 0) db->db_escape_string(jcr, buffer_.c_str(), text, length);
}

StatementSecret::StatementSecret(B_DB* db, const EscapedText& value) : db_(db) {
    // The quotes are part of the entry, so a short value such as abc is masked only where it
    // stands as 'abc', not inside other words. An empty value still adds an entry, because the
    // destructor removes one in any case.
    db_->secrets.push_back(*value.c_str() ? std::string("'") + value.c_str() + "'" : "");
}

StatementSecret::~StatementSecret() {
    // The statement stays in its buffer until the next one, and a crash prints that buffer.
    pm_strcpy(db_->cmd, db_shown(db_, db_->cmd).c_str());
    // Only after the masking above, which needs the entry. It takes the last one, so secrets of
    // one handle must end in the reverse order of their making.
    db_->secrets.pop_back();
}

std::string db_shown(B_DB* db, const char* statement) {
    std::string text(statement);
    for (const std::string& secret : db->secrets) {
        if (secret.empty()) continue;
        // The step of 5 is the length of '***' with its quotes. Without it, a value that is itself
        // *** would be found again at the same place forever.
        for (size_t at = 0; (at = text.find(secret, at)) != std::string::npos; at += 5) {
            text.replace(at, secret.size(), "'***'");
        }
    }
    // Cut after masking: a secret that crosses the limit would otherwise lose its closing quote,
    // not be found, and show its beginning. A text of 5000 bytes ends up as 4003.
    if (text.size() > MAX_SHOWN) text.replace(MAX_SHOWN, std::string::npos, "...");
    return text;
}

void db_report(JCR* jcr, int type, B_DB* db) {
    // The text goes through "%s" because it may quote a statement, whose percent signs must not be
    // taken as formats.
    Qmsg(jcr, type, 0, "%s", db->errmsg);
}

// --- The free functions ---------------------------------------------------------------------------------------------

bool db_open_database(JCR* jcr, B_DB* db) {
    return db->db_open_database(jcr);
}
void db_close_database(JCR* jcr, B_DB* db) {
    if (db) db->db_close_database(jcr);
}
void db_thread_cleanup(B_DB* db) {
    db->db_thread_cleanup();
}
bool db_match_database(B_DB* db, const char* driver, const char* name, const char* address, int port) {
    return db->db_match_database(driver, name, address, port);
}
B_DB* db_clone_database_connection(B_DB* db, JCR* jcr, bool mult) {
    return db->db_clone_database_connection(jcr, mult);
}
const char* db_get_type(B_DB* db) {
    return db->db_get_type();
}
int db_get_type_index(B_DB* db) {
    return db->db_get_type_index();
}
const char* db_strerror(B_DB* db) {
    if (!rwl_is_init(&db->lock) || !db->is_connected()) return db->errmsg; // nobody else uses it yet
    // Static for each thread, so the returned pointer outlives the call; the thread's next
    // db_strerror that gets this far overwrites it.
    static thread_local std::string text;
    const bool has_own = last_text.db == db;
    // Read before the lock is taken, since the guard's release replaces last_text.
    text = last_text.text;
    {
        CatalogLock lock(db);
        // A count above 1 means that this thread held the lock before the call, so errmsg is its
        // own and newer than the saved text. With a count of 1 the saved text wins if it is of
        // this handle, as another thread may have written errmsg since.
        if (!has_own || db->lock.w_active > 1) text = db->errmsg; // an operation of this thread goes on
    }
    // An outermost release has just saved the handle's present errmsg, perhaps another thread's.
    // Putting the own text back lets a second call give the same answer.
    last_text.text = text;
    return text.c_str();
}
void db_escape_string(JCR* jcr, B_DB* db, char* dest, const char* src, int len) {
    db->db_escape_string(jcr, dest, src, len);
}
char* db_escape_object(JCR* jcr, B_DB* db, const char* src, int len) {
    return db->db_escape_object(jcr, src, len);
}
void db_unescape_object(JCR* jcr, B_DB* db, const char* src, int32_t len, POOLMEM** dest, int32_t* dest_len) {
    db->db_unescape_object(jcr, src, len, dest, dest_len);
}
void db_start_transaction(JCR* jcr, B_DB* db) {
    db->db_start_transaction(jcr);
}
void db_end_transaction(JCR* jcr, B_DB* db) {
    db->db_end_transaction(jcr);
}

// The error text always belongs to the last statement.
bool db_sql_query(B_DB* db, const char* query, DB_RESULT_HANDLER* handler, void* ctx) {
    // Taken before errmsg is cleared, since other threads write there too. The member function may
    // take it again.
    CatalogLock lock(db);
    *db->errmsg = 0;
    return db->db_sql_query(query, handler, ctx);
}
bool db_big_sql_query(B_DB* db, const char* query, DB_RESULT_HANDLER* handler, void* ctx) {
    CatalogLock lock(db);
    *db->errmsg = 0;
    return db->db_big_sql_query(query, handler, ctx);
}
bool db_sql_query(B_DB* db, const char* query, int flags) {
    CatalogLock lock(db);
    *db->errmsg = 0;
    return db->db_sql_query(query, flags);
}
// Takes no lock and composes no message, unlike db_sql_query: the caller holds the lock and asks
// sql_strerror for the reason.
bool sql_query(B_DB* db, const char* query, int flags) {
    *db->errmsg = 0;
    return priv(db)->sql_query(query, flags);
}

void sql_free_result(B_DB* db) {
    priv(db)->sql_free_result();
}
SQL_ROW sql_fetch_row(B_DB* db) {
    return priv(db)->sql_fetch_row();
}
const char* sql_strerror(B_DB* db) {
    return priv(db)->sql_strerror();
}
void sql_data_seek(B_DB* db, int row) {
    priv(db)->sql_data_seek(row);
}
int32_t sql_affected_rows(B_DB* db) {
    return priv(db)->sql_affected_rows();
}
int32_t sql_num_rows(B_DB* db) {
    return priv(db)->sql_num_rows();
}
int32_t sql_num_fields(B_DB* db) {
    return priv(db)->sql_num_fields();
}
// Comes from the handle's field without asking the server, so read it before the next statement,
// under the same lock.
uint64 sql_insert_id(B_DB* db) {
    return priv(db)->insert_id;
}
uint64 sql_insert_autokey_record(B_DB* db, const char* query, const char* table_name) {
    return priv(db)->sql_insert_autokey_record(query, table_name);
}
SQL_FIELD* sql_fetch_field(B_DB* db) {
    return priv(db)->sql_fetch_field();
}
// Sets where sql_fetch_field goes on; 0 starts again at the first column.
void sql_field_seek(B_DB* db, int field) {
    priv(db)->sql_field_seek(field);
}
bool sql_field_is_not_null(B_DB* db, int flags) {
    return priv(db)->sql_field_is_not_null(flags);
}
bool sql_field_is_numeric(B_DB* db, int type) {
    return priv(db)->sql_field_is_numeric(type);
}
// The three batch calls go straight to the driver; no lock is taken and errmsg isn't cleared here.
bool sql_batch_start(JCR* jcr, B_DB* db) {
    return priv(db)->sql_batch_start(jcr);
}
bool sql_batch_end(JCR* jcr, B_DB* db, const char* error) {
    return priv(db)->sql_batch_end(jcr, error);
}
bool sql_batch_insert(JCR* jcr, B_DB* db, ATTR_DBR* ar) {
    return priv(db)->sql_batch_insert(jcr, ar);
}
