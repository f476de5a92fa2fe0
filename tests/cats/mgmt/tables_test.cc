// What all management tables promise alike, tried on each of them.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>

#include "applog/clog.h"
#include "cats/catalog_fixture.h"
#include "cats/mgmt.h"
#include "lib/messages/report.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;

// Runs the same checks over all management tables, so that a new table is covered by one more
// entry in tables[]. An entry wraps the typed list, create, update and delete functions behind
// untyped pointers, and the fixture writes its SQL from the column names that the database itself
// reports. The usual path is to insert a full row "first", read it through the list, rename the
// record and store it as a second row. The two rows are then compared column by column, which
// finds a column that an operation forgets or mixes up.
constexpr char odd_name[] = "it's \\ 100% \xFF\xC3(";

// The void pointers must point to the record type that the entry was made for. The tests get them
// from the entry's own list, which keeps the two in step.
struct Table {
    std::string name;
    std::string by_console; // columns that no operation writes, each with a comma behind it
    std::string once;       // columns that only create writes
    std::function<bool(JCR*, B_DB*, alist*)> list;
    std::function<bool(JCR*, B_DB*, void*)> create, update, remove;
    std::function<char*(void*)> name_of;
    std::function<void(void*)> free_buffers;
};

// Makes an entry for one record type. The generic lambdas hide the type: each casts the pointer
// back to Record before it calls the real function.
template<class Record>
Table table(const char* name, std::function<bool(JCR*, B_DB*, alist*)> list, auto create, auto update, auto remove,
            const char* by_console = "", const char* once = "") {
    auto untyped = [](auto operation) {
        return
            [=](JCR* jcr, B_DB* db, void* record) -> bool { return operation(jcr, db, static_cast<Record*>(record)); };
    };
    auto free_buffers = [](void* record) {
        // Decided when compiling: for a record type without free_buffers() the body is empty, so
        // the tests can call it for any table.
        if constexpr (requires(Record * r) { r->free_buffers(); }) static_cast<Record*>(record)->free_buffers();
    };
    return {name,
            by_console,
            once,
            list,
            untyped(create),
            untyped(update),
            untyped(remove),
            [](void* record) { return static_cast<Record*>(record)->Name; },
            free_buffers};
}

// Fixes the user at 7, the owner that insert_full_row() gives its row. With another number the
// lists would not find it.
auto of_user(bool list(JCR*, B_DB*, alist*, int32_t)) {
    return [=](JCR* jcr, B_DB* db, alist* rlist) { return list(jcr, db, rlist, 7); };
}

// The last two texts of an entry name columns that are exempt from a check: those no operation
// writes, and those an update leaves as they are. A new column that is in neither must be written
// by create and update.
const Table tables[] = {
    table<USERGROUP_DBR>("UserGroup", db_list_all_user_group_record, db_create_usergroup_record,
                         db_update_usergroup_record, db_delete_usergroup_record),
    table<USER_DBR>("User", db_list_all_user_record, db_create_user_record, db_update_user_record,
                    db_delete_user_record, "", "RDate,"),
    table<RESCLIENTGROUP_DBR>("ResClientGroup", of_user(db_list_all_resclient_group_record),
                              db_create_resclientgroup_record, db_update_resclientgroup_record,
                              db_delete_resclientgroup_record),
    table<RESCLIENT_DBR>("ResClient", of_user(db_list_all_resclient_record), db_create_resclient_record,
                         db_update_resclient_record, db_delete_resclient_record),
    table<RESSTORAGESERVER_DBR>(
        "ResStorageServer", of_user(db_list_all_resstorageserver_record), db_create_resstorageserver_record,
        [](JCR* jcr, B_DB* db, RESSTORAGESERVER_DBR* sr) { // it has no units: changed, and false
            // Only the failure that speaks of units is taken as a success. A missing server gives
            // an error about ResStorageServer instead and stays false, which the first update in
            // EveryColumnGoesInAndComesBack relies on.
            return db_update_resstorageserver_record(jcr, db, sr) || strstr(db_strerror(db), "ResStorageUnit");
        },
        db_delete_resstorageserver_record),
    table<RESSTORAGEUNIT_DBR>("ResStorageUnit", of_user(db_list_all_resstorageunit_record),
                              db_create_resstorageunit_record, db_update_resstorageunit_record,
                              db_delete_resstorageunit_record),
    table<RESPOOL_DBR>(
        "ResPool", [](JCR* jcr, B_DB* db, alist* rlist) { return db_list_all_respool_record(jcr, db, rlist, 7, true); },
        db_create_respool_record,
        [](JCR* jcr, B_DB* db, RESPOOL_DBR* pr) { // it has no volumes: changed, and false
            return db_update_respool_record(jcr, db, pr);
        },
        db_delete_respool_record),
    table<BACKUPPOLICY_DBR>("BackupPolicy", of_user(db_list_all_backuppolicy_record), db_create_backuppolicy_record,
                            db_update_backuppolicy_record, db_delete_backuppolicy_record,
                            "ExternValue,Wild,Regex,NextRunInfo,", "Estimate,CreateTime,BackupOption,"),
    table<COPYPOLICY_DBR>("CopyPolicy", of_user(db_list_all_copypolicy_record), db_create_copypolicy_record,
                          db_update_copypolicy_record, db_delete_copypolicy_record),
};

// Adds a log folder for the whole suite and helpers that write SQL for a table they know only by
// name.
class TablesTest : public CatalogTest {
protected:
    // The program's log lies in a folder of its own, with every line that there is.
    static void SetUpTestSuite() {
        // mkdtemp() replaces the X's in place, so it needs a string that can be written to.
        std::string name = testing::TempDir() + "tables.XXXXXX";
        folder = mkdtemp(name.data());
        // The log folder lies next to the working directory. Both and the ini file are in place
        // before SetLogHome() is called.
        std::filesystem::create_directories(folder + "/work");
        std::filesystem::create_directories(folder + "/log");
        std::ofstream(folder + "/log/log.ini") << "[Cfg]\r\nDebug=1\r\nTrace=1\r\nFunction=1\r\n";
        std::filesystem::current_path(folder + "/work");
        SetLogHome(LogHome::beside_working_directory);
    }
    static void TearDownTestSuite() { std::filesystem::remove_all(folder); }
    static inline std::string folder;

    static std::string log() {
        std::stringstream text;
        for (const auto& file : std::filesystem::directory_iterator(folder + "/log")) {
            // The order of the files does not matter, since the text is only searched for pieces.
            text << std::ifstream(file.path()).rdbuf();
        }
        return text.str();
    }

    // The columns of the table but for its key, its name, its owner and `without`, each through an SQL expression.
    std::string columns(const Table& table, const std::string& expression, const std::string& without = "") {
        // Example: the expression "column_name" gives the names joined by commas, such as "A,B".
        // The order by position is what lets one call for names and another for values match up in
        // an INSERT. The first column is left out as the key. A list in `without` may end with a
        // comma, which only adds an empty name that no column has.
        std::string text = sql("SELECT GROUP_CONCAT(" + expression +
                               " ORDER BY ordinal_position) FROM "
                               "information_schema.columns WHERE table_schema=DATABASE() AND table_name='" +
                               table.name + "' AND ordinal_position>1 AND NOT FIND_IN_SET(column_name, 'Name,UserId," +
                               without + "')");
        // Takes off the line end that sql() puts behind the row.
        text.pop_back();
        return text;
    }

    // A row "first" of user 7 in which every column has another value.
    void insert_full_row(const Table& table) {
        // For example, at position 5 an int becomes 15 and a binary the letter E, while a text
        // column Address gets "Address it's". Values that depend on the column make swapped
        // columns show, and the quote tests the escaping.
        std::string values = columns(table, "CASE data_type WHEN 'int' THEN ordinal_position+10 "
                                            "WHEN 'binary' THEN CONCAT('''',CHAR(64+ordinal_position),'''') "
                                            "ELSE CONCAT('''',column_name,' it''''s''') END");
        // Those two tables get no UserId here; the rest get user 7.
        bool owned = table.name != "User" && table.name != "UserGroup";
        sql("INSERT INTO " + table.name + " (Name," + (owned ? "UserId," : "") + columns(table, "column_name") +
            ") VALUES ('first'," + (owned ? "7," : "") + values + ")");
    }

    // The columns in which the other row of the table differs from "first".
    std::string differences(const Table& table) {
        // SQL that writes SQL: for a column Address the inner query gives
        // IF(a.Address<=>b.Address,'','Address,'). Equal rows thus give an empty text, and
        // differing ones the names, each with a comma behind it. The <=> treats two NULLs as
        // equal, where a plain = would make the whole CONCAT NULL. The table must hold "first" and
        // just one other row, or more than one line comes back.
        std::string text =
            sql("SELECT CONCAT(" +
                columns(table, "CONCAT('IF(a.',column_name,'<=>b.',column_name,','''',''',column_name,','')')",
                        table.by_console) +
                ") FROM " + table.name + " a JOIN " + table.name + " b ON a.Name='first' AND b.Name<>'first'");
        text.pop_back();
        return text;
    }

    std::string error() { return db_strerror(db_); }
};

TEST_F(TablesTest, EveryColumnGoesInAndComesBack) {
    for (const Table& table : tables) {
        SCOPED_TRACE(table.name);
        sql("DELETE FROM " + table.name);
        insert_full_row(table);
        alist rows;
        // Reads the rows again for each use, since an operation may take over the texts of a
        // record. Only the copy in memory is renamed, and "first" must be the first row listed
        // even when there are two.
        auto read_first = [&] {
            rows.destroy();
            EXPECT_TRUE(table.list(jcr_, db_, &rows)) << error();
            void* record = rows.first();
            strcpy(table.name_of(record), odd_name);
            return record;
        };
        // No row has this name yet, so the update must fail. The message has to show the name
        // unchanged, with its quote, percent sign and broken UTF-8.
        EXPECT_FALSE(table.update(jcr_, db_, read_first()));
        EXPECT_THAT(error(), HasSubstr(table.name + " record " + odd_name + " no exists."));

        void* record = read_first();
        EXPECT_TRUE(table.create(jcr_, db_, record)) << error();
        // Each column that the list read was written back with the same value, or its name would
        // be here.
        EXPECT_EQ(differences(table), "");
        EXPECT_FALSE(table.create(jcr_, db_, record));
        EXPECT_THAT(error(), HasSubstr(std::string(odd_name) + " already exists\n"));

        // Spoils the second row: numbers become 0 and everything else Z. The update then has to
        // bring back each column.
        sql("UPDATE " + table.name + " SET " +
            columns(table, "CONCAT(column_name, CASE data_type WHEN 'int' THEN '=0' ELSE '=''Z''' END)") +
            " WHERE Name<>'first'");
        record = read_first();
        EXPECT_TRUE(table.update(jcr_, db_, record)) << error();
        // Only the columns that an update leaves out still differ, in the form "RDate," that the
        // entry uses.
        EXPECT_EQ(differences(table), table.once);

        EXPECT_TRUE(table.remove(jcr_, db_, record)) << error();
        // The delete puts the number of rows it removed into the first four bytes of the record.
        EXPECT_EQ(*static_cast<int32_t*>(record), 1) << "rows deleted";
        EXPECT_FALSE(table.remove(jcr_, db_, record));
        EXPECT_EQ(error(), "No " + table.name + " record " + odd_name + " exists\n");
        // The record was read from "first" and only renamed, so the delete must go by the name for
        // that row to survive.
        EXPECT_EQ(sql("SELECT Name FROM " + table.name), "first\n");
        // The last read gave two rows, and the second was handed to no operation. Its texts are
        // therefore released here.
        table.free_buffers(rows.last());
    }
}

// The table is away, as it looks to a caller whose connection is gone.
TEST_F(TablesTest, AFailureIsNeverAnEmptyListOrASuccess) {
    for (const Table& table : tables) {
        SCOPED_TRACE(table.name);
        sql("DELETE FROM " + table.name); // of the rows that a new catalog has
        alist rows;
        EXPECT_TRUE(table.list(jcr_, db_, &rows)) << "no rows are an answer";
        EXPECT_FALSE(table.list(jcr_, db_, nullptr));
        insert_full_row(table);
        // Read while the table is still there, so that the calls below fail for the missing table
        // and not for a poor record.
        ASSERT_TRUE(table.list(jcr_, db_, &rows));
        void* record = rows.first();

        sql("RENAME TABLE " + table.name + " TO away");
        alist none;
        EXPECT_FALSE(table.list(jcr_, db_, &none));
        // A failed list must not leave rows behind either.
        EXPECT_EQ(none.size(), 0);
        EXPECT_THAT(error(), HasSubstr("doesn't exist"));
        EXPECT_FALSE(table.remove(jcr_, db_, record));
        EXPECT_FALSE(table.create(jcr_, db_, record));
        EXPECT_THAT(error(), HasSubstr("failed:ERR=Table"));
        // Puts the table back under its name and empties it, which also frees the name "away" for
        // the next entry.
        sql("RENAME TABLE away TO " + table.name + "; DELETE FROM " + table.name);
    }
}

TEST_F(TablesTest, NoTextShowsAPassword) {
    std::string shown;
    // Gathers all that the program shows of its work: standard output at a high debug level, error
    // texts, the last statements and the log files. The password is then searched for in the whole
    // of it.
    testing::internal::CaptureStdout();
    debug_level = 900;
    verbose = 1;
    for (const Table& table : tables) {
        // The piece "ass" is found in Password and in PassWord alike. Tables without such a column
        // have nothing to hide and are skipped.
        if (columns(table, "column_name").find("ass") == std::string::npos) continue;
        SCOPED_TRACE(table.name);
        sql("DELETE FROM " + table.name);
        insert_full_row(table);
        // The quote is there on purpose: masking that stopped at the first quote would leave
        // "sesame" to be seen.
        sql("UPDATE " + table.name + " SET Password='it\\'s sesame'");
        alist rows;
        EXPECT_TRUE(table.list(jcr_, db_, &rows));
        void* record = rows.first();
        auto try_both = [&](const char* name, bool works) {
            strcpy(table.name_of(record), name);
            EXPECT_EQ(table.create(jcr_, db_, record), works);
            // The command is collected along with the error, after create and update alike,
            // whether they worked or not.
            shown += error() + db_->cmd;
            EXPECT_EQ(table.update(jcr_, db_, record), works);
            shown += error() + db_->cmd;
        };
        try_both("other", true);
        // The other row holds the real password, so the masking touched only what is shown and not
        // what is stored.
        EXPECT_EQ(differences(table), "");
        // An int column refuses the text, and the database may quote the refused value in its
        // error. The old passwords become 1 first, so that the column can be converted at all.
        sql("UPDATE " + table.name + " SET Password='1'; ALTER TABLE " + table.name + " MODIFY Password INT");
        try_both("third", false);
        // The next failure is a missing table, where the error path has the whole statement at
        // hand.
        sql("RENAME TABLE " + table.name + " TO away");
        try_both("other", false);
        // Frees the name "away", which the next table with a password needs.
        sql("DROP TABLE away");
    }
    // Called while standard output is still being captured, so that messages still waiting in the
    // job are searched too.
    dequeue_messages(jcr_);
    // Both are global and would make the tests that follow noisy.
    debug_level = 0;
    verbose = 0;
    shown += testing::internal::GetCapturedStdout() + log();
    // Proof that output, statements and log lines were really gathered, and that passwords appear
    // masked. Without this an empty text would pass the search below.
    EXPECT_THAT(shown, AllOf(HasSubstr("INSERT INTO User"), HasSubstr("UPDATE ResStorageUnit Set"),
                             HasSubstr("[db_create_resclient_record]"), HasSubstr("Password='***'")));
    // The part after << is built only when the check fails, and then shows the text around the
    // place found.
    EXPECT_EQ(shown.find("sesame"), std::string::npos) << shown.substr(shown.find("sesame") - 500, 600);
}

} // namespace
