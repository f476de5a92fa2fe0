// The layouts of listings: a framed table, stored or row by row, and one line for each column.
#include "cats/listing.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "cats/helpers.h"
#include "lib/core/system.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

constexpr int MAX_CELL = 2000; // longer ones are cut
constexpr int MAX_WIDTH = 100; // a longer value pushes the frame out of line

// Gives the width for padding: -5 becomes 2, 40 stays, 150 becomes 100.
int bounded(int width) {
    return width < 0 ? 2 : std::min(width, MAX_WIDTH);
}

// Calls take(column, its number) for every column of the result.
template<class Take>
void for_each_column(B_DB* db, Take take) {
    // The result keeps its own position among the columns, and an earlier pass has left it at the
    // end. Without the seek a second pass would get no columns.
    sql_field_seek(db, 0);
    for (int i = 0, columns = sql_num_fields(db); i < columns; i++) {
        if (SQL_FIELD* field = sql_fetch_field(db)) take(*field, i);
    }
}

// Leaves the width of each column in its max_length.
void find_widths(B_DB* db) {
    // Must run before the frame, heading or rows, which all read max_length, and only once for a
    // result, since a second run would add room for commas again.
    for_each_column(db, [db](SQL_FIELD& field, int) {
        uint32_t width = field.max_length;
        // Room for a comma after every three digits: 7 digits need 7 + 6 / 3 = 9, as in 1,234,567.
        // A width of 0 is left out because the unsigned 0 - 1 would wrap to a huge number.
        if (width > 0 && sql_field_is_numeric(db, static_cast<int>(field.type))) width += (width - 1) / 3;
        width = std::max(width, static_cast<uint32_t>(cstrlen(field.name)));
        bool may_be_null = !sql_field_is_not_null(db, static_cast<int>(field.flags));
        // NULL is shown as a word of four letters, so a narrow column that may hold it gets 4.
        field.max_length = width <= 3 && may_be_null ? 4 : width;
    });
}

std::string frame(B_DB* db) {
    std::string line = "+";
    for_each_column(db, [&line](const SQL_FIELD& field, int) {
        // The 2 stands for the blanks on both sides of a cell: a width of 9 gives 11 dashes.
        line.append(static_cast<size_t>(bounded(static_cast<int>(field.max_length) + 2)), '-') += '+';
    });
    return line + "\n";
}

// A value as people read it. A program that reads our texts gets bare numbers.
class Value {
public:
    Value(const JCR* jcr, B_DB* db, const SQL_FIELD& field, const char* value) {
        text_ = value ? value : "NULL";
        if (!value || !sql_field_is_numeric(db, static_cast<int>(field.type)) || (jcr && jcr->gui)) return;
        // Half the buffer leaves room for the commas: 100 digits grow to 133 characters, and 200
        // fit. Longer values and those with a fraction stay as they are.
        if (strlen(value) > sizeof(with_commas_) / 2 || !is_an_integer(value)) return;
        // The commas are put into a copy, so the row itself stays as it was fetched.
        bstrncpy(with_commas_, value);
        text_ = add_commas(with_commas_, with_commas_);
        is_number = true;
    }
    const char* c_str() const { return text_; }
    bool is_number = false;

private:
    // Points into the row or at with_commas_ of this very object. So a Value mustn't be copied,
    // nor used after the next row is fetched.
    const char* text_;
    char with_commas_[200];
};

void send_heading(B_DB* db, DB_LIST_HANDLER* send, void* ctx) {
    char cell[MAX_CELL];
    send(ctx, "|");
    for_each_column(db, [&](const SQL_FIELD& field, int) {
        bsnprintf(cell, MAX_CELL, " %-*s |", bounded(static_cast<int>(field.max_length)), field.name);
        send(ctx, cell);
    });
    send(ctx, "\n");
}

void send_row(JCR* jcr, B_DB* db, SQL_ROW row, DB_LIST_HANDLER* send, void* ctx) {
    char cell[MAX_CELL];
    send(ctx, "|");
    for_each_column(db, [&](const SQL_FIELD& field, int i) {
        Value value(jcr, db, field, row[i]);
        int width = bounded(static_cast<int>(field.max_length));
        // Only numbers with grouping go to the right; texts, NULL and ungrouped numbers go to the
        // left.
        if (value.is_number) {
            bsnprintf(cell, MAX_CELL, " %*s |", width, value.c_str());
        } else {
            bsnprintf(cell, MAX_CELL, " %-*s |", width, value.c_str());
        }
        send(ctx, cell);
    });
    send(ctx, "\n");
}

void list_table(JCR* jcr, B_DB* db, DB_LIST_HANDLER* send, void* ctx) {
    find_widths(db);
    list_dashes(db, send, ctx);
    send_heading(db, send, ctx);
    list_dashes(db, send, ctx);
    while (SQL_ROW row = sql_fetch_row(db)) send_row(jcr, db, row, send, ctx);
    list_dashes(db, send, ctx);
}

void list_lines(JCR* jcr, B_DB* db, DB_LIST_HANDLER* send, void* ctx) {
    char line[MAX_CELL];
    int label = 0;
    // The longest column name sets the width, so that the colons stand below each other.
    for_each_column(db, [&label](const SQL_FIELD& field, int) { label = std::max(label, cstrlen(field.name)); });
    while (SQL_ROW row = sql_fetch_row(db)) {
        for_each_column(db, [&](const SQL_FIELD& field, int i) {
            Value value(jcr, db, field, row[i]);
            bsnprintf(line, MAX_CELL, " %*s: %s\n", bounded(label), field.name, value.c_str());
            send(ctx, line);
        });
        send(ctx, "\n");
    }
}

} // namespace

void list_dashes(B_DB* db, DB_LIST_HANDLER* send, void* ctx) {
    send(ctx, frame(db).c_str());
}

int list_result(JCR* jcr, B_DB* db, DB_LIST_HANDLER* send, void* ctx, e_list_type type) {
    // The count is needed before the first row is fetched, so the result has to be a stored one.
    int rows = sql_num_fields(db) > 0 ? sql_num_rows(db) : 0; // a statement without rows counts what it changed
    if (rows <= 0) {
        send(ctx, "No results to list.\n");
        return 0;
    }
    (type == LIST_VERTICAL ? list_lines : list_table)(jcr, db, send, ctx);
    return rows;
}

int list_result(void* list_ctx, int, char** row) {
    auto* list = static_cast<LIST_CTX*>(list_ctx);
    // The heading waits for the first row, because only then are there columns to measure. The
    // frame is kept in the context, as the closing line is sent after the last row.
    if (!list->once) {
        list->once = true;
        find_widths(list->db);
        bstrncpy(list->line, frame(list->db).c_str());
        list->send_dashes();
        send_heading(list->db, list->send, list->ctx);
        list->send_dashes();
    }
    send_row(list->jcr, list->db, row, list->send, list->ctx);
    return 0;
}

bool db_list_sql_query(JCR* jcr, B_DB* db, const char* query, DB_LIST_HANDLER* send, void* ctx, bool verbose,
                       e_list_type type) {
    CatalogLock lock(db);
    // Stored, since list_result asks for the number of rows first. An empty result still counts as
    // success.
    if (!sql_query(db, query, QF_STORE_RESULT)) {
        Mmsg(db->errmsg, "Query failed: %s\n", sql_strerror(db));
        if (verbose) send(ctx, db->errmsg);
        return false;
    }
    ResultGuard result(db);
    list_result(jcr, db, send, ctx, type);
    return true;
}
