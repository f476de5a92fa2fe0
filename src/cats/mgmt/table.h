// What the management tables have in common: one description of a table's columns and texts gives its operations. What
// these promise to callers stands in cats/mgmt.h.
//
//    constexpr Column columns[] = {
//        COLUMN(USERGROUP_DBR, UserGroupId, LISTED), COLUMN(USERGROUP_DBR, Name, INSERTED | LISTED),
//        COLUMN(USERGROUP_DBR, Description)};
//    constexpr ManagementTable user_groups = {.name = "UserGroup", .columns = columns, ...};
//    bool db_create_usergroup_record(...) { return create_row(jcr, db, user_groups, gr); }
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>

#include "applog/clog.h"
#include "cats/handle.h"

// What a column takes part in, and what it holds.
enum ColumnUse : unsigned {
    INSERTED = 1,
    UPDATED = 2,
    LISTED = 4,
    EXTRA = 8,   // listed only when the caller asks for it
    LETTER = 16, // one character; the field is an int32_t
    SECRET = 32, // a password, or options with one: no text that shows the statement has it; one column of a table
    ALWAYS = INSERTED | UPDATED | LISTED,
};

struct Column {
    enum Kind { number, text, buffer };

    const char* name;
    Kind kind; // int32_t, char[], POOLMEM*
    size_t offset;
    size_t size;
    unsigned use;
};

template<class Field>
constexpr Column column(const char* name, size_t offset, unsigned use = ALWAYS) {
    static_assert(std::is_same_v<Field, int32_t> || std::is_same_v<Field, POOLMEM*> || std::is_array_v<Field>);
    Column::Kind kind = std::is_array_v<Field>     ? Column::text
                        : std::is_pointer_v<Field> ? Column::buffer
                                                   : Column::number;
    return {name, kind, offset, sizeof(Field), use};
}
#define COLUMN(Record, field, ...)                                                                                     \
    column<decltype(Record::field)>(#field, offsetof(Record, field) __VA_OPT__(, ) __VA_ARGS__)

// Those of a record's table. Each is defined beside that.
template<class Record>
std::span<const Column> columns_of();

struct ManagementTable {
    const char* name;
    std::span<const Column> columns; // first the key, and among the others "Name"
    size_t record_size;

    // Texts of the log. Those with "%s" show a statement.
    const char* creating;
    const char* looking; // before a create
    const char* inserting;
    const char* created;
    const char* updating;
    const char* listing;
    const char* none;         // a list without rows
    const char* label = name; // in the text that a name exists already
    const char* create_failed = "Create db";
    unsigned refusal_level = AL_ERROR; // at which a name that exists already is logged
};

// Frees the pool buffers that a record may have, on every way out.
template<class Record>
struct RecordBuffers {
    Record& record;
    ~RecordBuffers() {
        if constexpr (requires { record.free_buffers(); }) record.free_buffers();
    }
};

// The place in the source that the log shows for an operation: that of the call.
struct CallSite {
    const char* file;
    unsigned line;
    const char* function;

    constexpr CallSite(const char* file = __builtin_FILE(), unsigned line = __builtin_LINE(),
                       const char* function = __builtin_FUNCTION())
        : file(file), line(line), function(function) {}
};

template<class... A>
void log_line(CallSite site, unsigned level, const char* format, A... args) {
    GenericLogImpl(site.file, site.line, site.function)(level, format, args...);
}

// --- Operations. `record` is one of the table's own type. -----------------------------------------------------------

bool create_row(JCR* jcr, B_DB* db, const ManagementTable& table, void* record, CallSite site = CallSite());

// With `only` that column alone.
bool update_row(JCR* jcr, B_DB* db, const ManagementTable& table, const void* record, const char* only = nullptr,
                CallSite site = CallSite());

bool delete_row(JCR* jcr, B_DB* db, const ManagementTable& table, void* record, CallSite site = CallSite());

// The rows of a user, or of all. With `extra` also the extra columns; its text follows the table's name in the SELECT,
// to join theirs.
bool list_rows(JCR* jcr, B_DB* db, const ManagementTable& table, alist* rlist, std::optional<int32_t> user,
               const char* extra = nullptr, CallSite site = CallSite());

// Whether a number is a letter (lib/core/types.h) or a blank. Letters enter statements as they are.
inline bool is_letter(int32_t letter) {
    return (letter >= 'A' && letter <= 'Z') || (letter >= 'a' && letter <= 'z') || letter == ' ';
}

// The argument `user` of lists that show everybody's rows to user 0.
inline std::optional<int32_t> user_or_all(int32_t UserId) {
    return UserId > 0 ? std::optional(UserId) : std::nullopt;
}

// --- Parts of operations, with the handle locked --------------------------------------------------------------------

// Whether a row has this name; then db_strerror says so, and so does the log. False also when the look-up failed.
bool name_is_taken(JCR* jcr, B_DB* db, const ManagementTable& table, const char* name, const char* label,
                   CallSite site = CallSite());

// The log of the statement, without passwords; `format` has one "%s" for it.
void log_statement(B_DB* db, CallSite site, const char* format, const std::string& statement);

// Leaves the text in db_strerror, with the place in front and `end` behind it, and in the log with a full stop.
void refuse(B_DB* db, CallSite site, unsigned level, const std::string& text, const char* end = ".");
