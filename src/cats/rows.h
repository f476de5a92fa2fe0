// What the record files share: rows into the fields of a record, look-ups of one row, lists of ids, and inserts that
// may meet another connection with the same wish. Everything here runs with the handle locked by the caller.
#pragma once

#include <concepts>
#include <functional>
#include <string>

#include "cats/handle.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/text/numbers.h"

// --- Columns: NULL reads as 0 and as an empty text

inline void read_column(const char* text, std::integral auto& field) {
    using Field = std::remove_reference_t<decltype(field)>;
    if constexpr (std::is_signed_v<Field>) {
        field = static_cast<Field>(text ? str_to_int64(text) : 0);
    } else {
        field = static_cast<Field>(text ? str_to_uint64(text) : 0);
    }
}
template<size_t N>
void read_column(const char* text, char (&field)[N]) {
    bstrncpy(field, text ? text : "");
}

// A column that holds one letter.
struct Letter {
    int& field;
    char when_null;
};
inline void read_column(const char* text, const Letter& letter) {
    letter.field = text ? *text : letter.when_null;
}

// A date: as the catalog gives it, and in seconds.
struct Date {
    char (&text)[MAX_TIME_LENGTH];
    utime_t& time;
};
inline void read_column(const char* text, const Date& date) {
    bstrncpy(date.text, text ? text : "");
    date.time = str_to_utime(date.text);
}

// Reads a row's columns into as many fields, in the order of the SELECT.
template<class... Fields>
void read_row(SQL_ROW row, Fields&&... fields) {
    (read_column(*row++, fields), ...);
}

// A time as a statement takes it.
class DateText {
public:
    explicit DateText(utime_t time) { bstrutime(text_, sizeof(text_), time); }
    const char* c_str() const { return text_; }

private:
    char text_[MAX_TIME_LENGTH];
};

// --- Statements

// Runs the SELECT in db->cmd and returns its first row, which lives until the next statement or sql_free_result. Null:
// there is none, or the query failed and db_strerror says why. More rows are an error message of the job, "More than
// one WHAT!: COUNT"; a caller who insists on `only_one` gets null then.
SQL_ROW query_row(JCR* jcr, B_DB* db, const char* what, bool only_one = false);

// Runs the SELECT in db->cmd and makes an array of its first column, to be freed with bfree; null when there are no
// rows. False after an error message of the job that begins with `what`.
bool query_ids(JCR* jcr, B_DB* db, const char* what, int* num_ids, uint32_t** ids);

// Runs an INSERT and gives the new row's key. When it fails, another connection may just have made the row that the
// caller looked for in vain, so `exists` looks again.
enum class Insert { done, exists, failed }; // failed: sql_error has the server's reason
Insert insert_row(B_DB* db, const char* insert, const char* table, DBId_t& key, const std::function<bool()>& exists,
                  std::string& sql_error);

// --- Jobs

// The name under which the client knows the job of a row with that unique name and Comment. A copy, a moved backup or a
// virtual full stands for an earlier job, and the client keeps what that one couldn't read under that one's name. Such a
// row tells it in its Comment, also when the earlier job has been purged: it is what the last double quotes enclose, which
// no comment of an operator has.
std::string name_at_client(const char* job, const char* comment);
