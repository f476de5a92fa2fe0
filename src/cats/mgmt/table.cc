// The operations that all management tables share: create, update, delete and list, from a table's description.
#include "cats/mgmt/table.h"

#include <cstring>
#include <vector>

#include "cats/helpers.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// --- Records

const void* field_of(const Column& column, const void* record) {
    // The offset counts in bytes from the start of the record, so `record` has to be the very
    // struct that the table describes. Nothing checks this, as the record comes as a void pointer.
    return static_cast<const char*>(record) + column.offset;
}
void* field_of(const Column& column, void* record) {
    return static_cast<char*>(record) + column.offset;
}

int32_t number_in(const Column& column, const void* record) {
    return *static_cast<const int32_t*>(field_of(column, record));
}

// A buffer member holds a pointer to its text, a char array is the text itself; hence the extra
// step for buffers. The result is null when the record has no buffer.
const char* text_in(const Column& column, const void* record) {
    const void* field = field_of(column, record);
    return column.kind == Column::buffer ? *static_cast<POOLMEM* const*>(field) : static_cast<const char*>(field);
}

// Returns a reference into the record: create_row stores the new key through it, delete_row its
// count. It relies on the key being the first column and an int32_t.
int32_t& key_of(const ManagementTable& table, void* record) {
    return *static_cast<int32_t*>(field_of(table.columns.front(), record));
}

const char* name_of(const ManagementTable& table, const void* record) {
    for (const Column& column : table.columns) {
        if (strcmp(column.name, "Name") == 0) return text_in(column, record);
    }
    return "";
}

// The reverse of what Values does for a statement. NULL from the database is read as an empty
// text, which makes a letter 0; "F" makes it 70.
void read_column(const Column& column, const char* text, void* record) {
    void* field = field_of(column, record);
    if (!text) text = "";
    if (column.use & LETTER) {
        *static_cast<int32_t*>(field) = *text;
    } else if (column.kind == Column::number) {
        *static_cast<int32_t*>(field) = static_cast<int32_t>(str_to_int64(text));
    } else if (column.kind == Column::text) {
        // Cuts a longer text to the member's size, with room for the NUL.
        bstrncpy(static_cast<char*>(field), text, static_cast<int>(column.size));
    } else {
        // Each row gets a buffer of its own, even for an empty text, and whoever takes the records
        // from the list has to free it.
        POOLMEM* buffer = get_memory(static_cast<int32_t>(strlen(text)) + 2);
        pm_strcpy(buffer, text);
        *static_cast<POOLMEM**>(field) = buffer;
    }
}

// --- Statements

std::string quoted(const EscapedText& text) {
    // Takes EscapedText and not a plain string, so that text can't be put between quotes unescaped
    // by mistake.
    return std::string("'") + text.c_str() + "'";
}

std::string where_name_is(JCR* jcr, B_DB* db, const char* name) {
    return " WHERE Name=" + quoted(EscapedText(jcr, db, name));
}

// The columns of one use with a record's values. While it lives, the record's password is a secret of the handle.
class Values {
public:
    Values(JCR* jcr, B_DB* db, const ManagementTable& table, const void* record, unsigned use, const char* only) {
        for (const Column& column : table.columns) {
            // `use` picks the columns of the statement, and `only` narrows them to one name. A
            // name that isn't among them leaves the lists empty, which makes no valid statement.
            if (!(column.use & use) || (only && strcmp(only, column.name) != 0)) continue;
            names_.push_back(column.name);
            if (column.use & LETTER) {
                // Puts the character between quotes unescaped, so letters_are_letters has to come
                // first wherever letter columns are included: 70 becomes 'F' with its quotes.
                values_.push_back({'\'', static_cast<char>(number_in(column, record)), '\''});
            } else if (column.kind == Column::number) {
                values_.push_back(std::to_string(number_in(column, record)));
            } else {
                EscapedText text(jcr, db, text_in(column, record));
                values_.push_back(quoted(text));
                // There is room for one secret: a second SECRET column in a table would replace
                // the first. It ends with this object, so Values has to outlive the logging of its
                // statement and of any error.
                if (column.use & SECRET) secret_.emplace(db, text);
            }
        }
    }

    // Relies on names_ and values_ having the same length and order, for example INSERT INTO
    // CopyPolicy(UserId,Name) VALUES (3,'weekly').
    std::string insert_into(const char* table) const {
        std::string names, values;
        for (size_t i = 0; i < names_.size(); i++) {
            const char* comma = i > 0 ? "," : "";
            (names += comma) += names_[i];
            (values += comma) += values_[i];
        }
        return std::string("INSERT INTO ") + table + "(" + names + ") VALUES (" + values + ")";
    }

    // Ends without a condition, for example UPDATE CopyPolicy Set Enabled=1. The caller has to add
    // WHERE, or every row is changed.
    std::string update(const char* table) const {
        std::string text = std::string("UPDATE ") + table + " Set ";
        for (size_t i = 0; i < names_.size(); i++) {
            if (i > 0) text += ',';
            ((text += names_[i]) += '=') += values_[i];
        }
        return text;
    }

private:
    std::vector<const char*> names_;
    std::vector<std::string> values_;
    std::optional<StatementSecret> secret_;
};

// The letters may come from anywhere.
bool letters_are_letters(B_DB* db, const ManagementTable& table, const void* record, CallSite site) {
    for (const Column& column : table.columns) {
        if (!(column.use & LETTER)) continue;
        // Passes the whole number, before Values casts it to char: 326 would come out of the cast
        // as 70, an ordinary 'F'.
        if (is_letter(number_in(column, record))) continue;
        refuse(db, site, AL_ERROR,
               std::string(table.name) + " record " + name_of(table, record) + ": " + column.name + " is no letter");
        return false;
    }
    return true;
}

// False after a refusal: there surely is no row of this name.
bool row_exists(JCR* jcr, B_DB* db, const ManagementTable& table, const char* name, CallSite site) {
    std::string query = std::string("SELECT Name FROM ") + table.name + where_name_is(jcr, db, name);
    log_statement(db, site, (std::string("select ") + table.name + ":%s.").c_str(), query);
    if (!QUERY_DB(jcr, db, query.c_str())) return true; // the change itself will tell
    ResultGuard result(db);
    if (sql_num_rows(db) > 0) return true;
    refuse(db, site, AL_ERROR, std::string(table.name) + " record " + name + " no exists");
    return false;
}

// The key of the row with this name. None after an error, which the handle keeps and the log has.
std::optional<int32_t> find_key(JCR* jcr, B_DB* db, const ManagementTable& table, const char* name, CallSite site) {
    std::string query =
        std::string("SELECT ") + table.columns.front().name + " FROM " + table.name + where_name_is(jcr, db, name);
    log_statement(db, site, (std::string("select ") + table.name + ":%s.").c_str(), query);
    if (QUERY_DB(jcr, db, query.c_str())) {
        ResultGuard result(db);
        int32_t rows = sql_num_rows(db);
        SQL_ROW row = sql_fetch_row(db);
        // Accepts a single row only. With several rows of one name it reports the number instead
        // of choosing one, so a delete can't hit the wrong row.
        if (rows == 1 && row) return static_cast<int32_t>(str_to_int64(row[0]));
        if (rows > 1) {
            Mmsg(db->errmsg, "Expecting one %s record, got %d\n", table.name, rows);
        } else {
            Mmsg(db->errmsg, "No %s record %s exists\n", table.name, name);
        }
    }
    // A failed query, no row and too many rows all end here, each with its message in db->errmsg.
    log_line(site, AL_ERROR, "%s", db->errmsg);
    return std::nullopt;
}

} // namespace

// Logs what db_shown makes of the statement instead of the statement itself. `format` needs
// exactly one %s. `site` is handed through from the caller, so the log points there and not here.
void log_statement(B_DB* db, CallSite site, const char* format, const std::string& statement) {
    log_line(site, AL_DEBUG, format, db_shown(db, statement.c_str()).c_str());
}

// The text goes in as an argument, never as the format, since it may contain a name with a percent
// sign. The handle's message ends with `end`, the line in the log with a full stop.
void refuse(B_DB* db, CallSite site, unsigned level, const std::string& text, const char* end) {
    CatalogLock lock(db); // some records are refused before anything is asked
    m_msg(site.file, static_cast<int>(site.line), db->errmsg, "%s%s", text.c_str(), end);
    log_line(site, level, "%s.", text.c_str());
}

bool name_is_taken(JCR* jcr, B_DB* db, const ManagementTable& table, const char* name, const char* label,
                   CallSite site) {
    std::string query = std::string("SELECT ") + table.columns.front().name + ", Name FROM " + table.name +
                        where_name_is(jcr, db, name);
    log_statement(db, site, table.looking, query);
    // A failed query counts as "not taken". The insert that follows then has to succeed or report
    // the error itself.
    if (!QUERY_DB(jcr, db, query.c_str())) return false;
    ResultGuard result(db);
    if (sql_num_rows(db) == 0) return false;
    refuse(db, site, table.refusal_level, std::string(label) + " record " + name + " already exists", "\n");
    return true;
}

// Checks the letters, then the name, then inserts, all under one lock. The record's key is set
// only after a successful insert; on every failure it keeps its old value.
bool create_row(JCR* jcr, B_DB* db, const ManagementTable& table, void* record, CallSite site) {
    log_line(site, AL_DEBUG, table.creating);
    {
        CatalogLock lock(db);
        const char* name = name_of(table, record);
        if (!letters_are_letters(db, table, record, site)) return false;
        if (name_is_taken(jcr, db, table, name, table.label, site)) return false;

        Values values(jcr, db, table, record, INSERTED, nullptr);
        std::string insert = values.insert_into(table.name);
        log_statement(db, site, table.inserting, insert);
        // The result is the new key, and 0 stands for failure.
        int32_t key = static_cast<int32_t>(sql_insert_autokey_record(db, insert.c_str(), table.name));
        if (key == 0) {
            // Another connection may just have taken the name.
            std::string reason = sql_strerror(db);
            // `reason` was copied before this second look, whose query may replace the
            // connection's error. If the name turns out to be free, the duplicate lies elsewhere
            // and the general message below is used.
            if (reason.starts_with("Duplicate entry") && name_is_taken(jcr, db, table, name, table.label, site)) {
                return false;
            }
            // `values` is still alive here, so db_shown still knows the secret when the failed
            // statement goes into the message.
            refuse(db, site, AL_ERROR,
                   std::string(table.create_failed) + " " + table.name + " record " + db_shown(db, insert.c_str()) +
                       " failed:ERR=" + reason,
                   "\n");
            return false;
        }
        key_of(table, record) = key;
    }
    log_line(site, AL_DEBUG, table.created);
    return true;
}

// Finds the row by the record's Name, never by its key, so it can't rename a row. With `only` set,
// one column is stored and the letters aren't checked, as the rest of the record may not be
// filled.
bool update_row(JCR* jcr, B_DB* db, const ManagementTable& table, const void* record, const char* only, CallSite site) {
    log_line(site, AL_DEBUG, table.updating);
    CatalogLock lock(db);
    const char* name = name_of(table, record);
    if (!only && !letters_are_letters(db, table, record, site)) return false;
    // Asked beforehand so that a missing row gets a message of its own.
    if (!row_exists(jcr, db, table, name, site)) return false;
    Values values(jcr, db, table, record, UPDATED, only);
    std::string update = values.update(table.name) + where_name_is(jcr, db, name);
    log_statement(db, site, (std::string("Update ") + table.name + ":%s.").c_str(), update);
    return UPDATE_DB(jcr, db, update.c_str());
}

bool delete_row(JCR* jcr, B_DB* db, const ManagementTable& table, void* record, CallSite site) {
    CatalogLock lock(db);
    // A reference to the record's key, which thereby becomes the result: 0 when no row was found,
    // else what DELETE_DB returned. The id the caller had in there is lost.
    int32_t& deleted = key_of(table, record);
    deleted = 0;
    std::optional<int32_t> key = find_key(jcr, db, table, name_of(table, record), site);
    if (!key) return false;
    // Deletes by the key just found; the lock is held since before the lookup.
    Mmsg(db->cmd, "DELETE FROM %s WHERE %s.%s = %d", table.name, table.name, table.columns.front().name, *key);
    deleted = DELETE_DB(jcr, db, db->cmd);
    log_line(site, AL_DEBUG, "Deleted %d %s records.", deleted, table.name);
    return deleted >= 0;
}

// `extra` does two things: when it isn't null, the EXTRA columns are read too, and its text
// follows the table's name. Hence "" and null differ. Without `user` the rows of all users are
// listed.
bool list_rows(JCR* jcr, B_DB* db, const ManagementTable& table, alist* rlist, std::optional<int32_t> user,
               const char* extra, CallSite site) {
    if (!rlist) {
        log_line(site, AL_DEBUG, "rlist is null. please new first.");
        return false;
    }
    std::vector<const Column*> columns;
    std::string query = "SELECT ";
    for (const Column& column : table.columns) {
        if (!(column.use & (extra ? LISTED | EXTRA : LISTED))) continue;
        if (!columns.empty()) query += ',';
        // Prefixes the table's name, since a join may bring in columns of the same name. A name
        // with a dot, such as Pool.NumVols, already has its table.
        if (!strchr(column.name, '.')) (query += table.name) += '.';
        query += column.name;
        columns.push_back(&column);
    }
    (query += " FROM ") += table.name;
    if (extra) query += extra;
    if (user) query += std::string(" WHERE ") + table.name + ".UserId=" + std::to_string(*user);
    query += std::string(" ORDER BY ") + table.name + "." + table.columns.front().name;

    CatalogLock lock(db);
    log_statement(db, site, table.listing, query);
    if (!QUERY_DB(jcr, db, query.c_str())) {
        log_line(site, AL_ERROR, "%s.", db->errmsg);
        return false;
    }
    ResultGuard result(db);
    // An empty result is worth a warning but isn't an error: the function returns true and leaves
    // `rlist` as it was.
    if (sql_num_rows(db) == 0) log_line(site, AL_WARNING, table.none);
    while (SQL_ROW row = sql_fetch_row(db)) {
        // Zeroed memory takes the place of a constructor, so columns that weren't read are 0,
        // empty or null. This fits as long as the record is a plain struct whose members all start
        // as zero.
        void* record = bcalloc(1, table.record_size);
        // `columns` has the order of the SELECT, so the fields of the row and the columns advance
        // together.
        for (const Column* column : columns) read_column(*column, *row++, record);
        rlist->append(record);
    }
    return true;
}
