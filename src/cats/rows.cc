// Look-ups, lists of ids and inserts that the record files share.
#include "cats/rows.h"

#include "cats/helpers.h"
#include "lib/core/memory.h"
#include "lib/messages/report.h"

SQL_ROW query_row(JCR* jcr, B_DB* db, const char* what, bool only_one) {
    if (!QUERY_DB(jcr, db, db->cmd)) return nullptr;
    int rows = sql_num_rows(db);
    if (rows > 1) {
        Mmsg(db->errmsg, "More than one %s!: %d\n", what, rows);
        db_report(jcr, M_ERROR, db);
        // Without only_one the surplus rows are reported as an error, but the caller still gets
        // the first of them.
        if (only_one) return nullptr;
    }
    return sql_fetch_row(db);
}

bool query_ids(JCR* jcr, B_DB* db, const char* what, int* num_ids, uint32_t** ids) {
    *num_ids = 0;
    *ids = nullptr;
    DMSG(100, "q=%s\n", db->cmd);
    if (!QUERY_DB(jcr, db, db->cmd)) {
        Mmsg(db->errmsg, "%s id select failed: ERR=%s\n", what, sql_strerror(db));
        db_report(jcr, M_ERROR, db);
        return false;
    }
    ResultGuard result(db);
    int rows = sql_num_rows(db);
    if (rows == 0) return true;
    *ids = static_cast<uint32_t*>(bmalloc(static_cast<size_t>(rows) * sizeof(uint32_t)));
    while (SQL_ROW row = sql_fetch_row(db)) read_column(row[0], (*ids)[(*num_ids)++]);
    return true;
}

Insert insert_row(B_DB* db, const char* insert, const char* table, DBId_t& key, const std::function<bool()>& exists,
                  std::string& sql_error) {
    DMSG(200, "%s\n", insert);
    key = static_cast<DBId_t>(sql_insert_autokey_record(db, insert, table));
    if (key != 0) return Insert::done;
    // The reason is saved before exists() runs, because a look-up through the same handle could
    // replace the server's message.
    sql_error = sql_strerror(db);
    return exists() ? Insert::exists : Insert::failed;
}

std::string name_at_client(const char* job, const char* comment) {
    const std::string_view text = comment ? comment : "";
    const size_t end = text.rfind('"');
    // The search for the opening quote starts left of the closing one. With end == 0 there is
    // nothing to the left, and end - 1 would wrap round to npos and find the same quote again. For
    // x "nightly" y, end is 10 and begin is 2, so the 10 - 2 - 1 = 7 letters from position 3 are
    // the name. With fewer than two quotes the job's own name comes back.
    const size_t begin = end == text.npos || end == 0 ? text.npos : text.rfind('"', end - 1);
    return begin == text.npos ? job : std::string(text.substr(begin + 1, end - begin - 1));
}
