// The MySQL driver: shared handles, lost connections, every byte of a text.
#include "cats/catalog_fixture.h"

#include <thread>

#include "cats/sqltexts.h"
#include "lib/messages/report.h"

namespace {

using MysqlTest = CatalogTest;

TEST_F(MysqlTest, HandlesAreSharedAndCounted) {
    B_DB* shared = open();
    EXPECT_EQ(shared, db_);
    B_DB* own = open(true);
    EXPECT_NE(own, db_);
    B_DB* clone = db_clone_database_connection(db_, jcr_, true);
    EXPECT_NE(clone, db_);
    EXPECT_TRUE(db_open_database(jcr_, clone));
    EXPECT_EQ(db_clone_database_connection(db_, jcr_, false), db_);
    // The fixture, open() and the clone that asked for no connection of its own hold one reference
    // each, which makes 3; two closes leave 1, so the query below still finds the handle open.
    EXPECT_EQ(db_->ref_count, 3);
    db_close_database(jcr_, db_);
    db_close_database(jcr_, db_);
    EXPECT_EQ(db_->ref_count, 1);
    EXPECT_TRUE(db_sql_query(db_, "SELECT 1"));
    db_close_database(jcr_, own);
    db_close_database(jcr_, clone);

    EXPECT_TRUE(db_match_database(db_, nullptr, name_.c_str(), nullptr, 0));
    EXPECT_TRUE(db_match_database(db_, "mysql", name_.c_str(), nullptr, 0));
    EXPECT_FALSE(db_match_database(db_, "mysql", name_.c_str(), "host", 0));
    EXPECT_FALSE(db_match_database(db_, "mysql", name_.c_str(), nullptr, 1));
}

TEST_F(MysqlTest, LockNestsAndExcludes) {
    db_lock(db_);
    db_lock(db_);
    std::atomic<bool> entered = false;
    std::thread other([&] {
        CatalogLock lock(db_);
        entered = true;
    });
    // Two locks need two unlocks: after this first one the thread still holds the handle, and the
    // pause gives the other thread time to get in if nesting didn't count.
    db_unlock(db_);
    usleep(20000);
    EXPECT_FALSE(entered);
    db_unlock(db_);
    other.join();
    EXPECT_TRUE(entered);
}

// Jobs share a handle: what one of them does next doesn't take away another one's reason.
TEST_F(MysqlTest, AFailureKeepsItsReason) {
    JOB_DBR job = {};
    job.JobId = 77;
    EXPECT_FALSE(db_get_job_record(jcr_, db_, &job));
    // The other thread fails on the same handle for a reason of its own and then succeeds, so it
    // sees an empty text, while this thread's reason must remain.
    std::thread([this] {
        EXPECT_FALSE(db_sql_query(db_, "SELECT nothing"));
        EXPECT_TRUE(db_sql_query(db_, "SELECT 1"));
        EXPECT_STREQ(db_strerror(db_), "");
    }).join();
    for (int i = 0; i < 2; i++) EXPECT_STREQ(db_strerror(db_), "No Job found for JobId 77\n");
    CatalogLock lock(db_);
    // While a thread holds the lock, the text in the handle itself counts, ahead of the reason
    // kept from the earlier call.
    pm_strcpy(db_->errmsg, "within");
    EXPECT_STREQ(db_strerror(db_), "within");
}

TEST_F(MysqlTest, WrongVersionNeverOpens) {
    sql("UPDATE Version SET VersionId=13");
    B_DB* own = make(true);
    // Tried twice: a failed attempt must not leave the handle looking open, or the second call
    // could return true without checking the version.
    for (int i = 0; i < 2; i++) {
        EXPECT_FALSE(db_open_database(jcr_, own));
        EXPECT_NE(strstr(db_strerror(own), "Wanted 14, got 13"), nullptr) << db_strerror(own);
    }
    sql("UPDATE Version SET VersionId=14");
    EXPECT_TRUE(db_open_database(jcr_, own));
    db_close_database(jcr_, own);
}

// Every byte but NUL, in an order that is no valid UTF-8.
std::string all_bytes() {
    std::string text = "it's \\ \"new\"\n\xF0\x9F\x92\xBE ";
    // Stops before 0, since NUL would end the C string that the text is passed as.
    for (int c = 255; c > 0; c--) text += static_cast<char>(c);
    return text;
}

// Appends the first column of each row to the string in context, so several rows run together;
// returning 0 asks for the next row.
int take_text(void* context, int, char** row) {
    *static_cast<std::string*>(context) += row[0] ? row[0] : "NULL";
    return 0;
}

TEST_F(MysqlTest, EveryByteOfATextComesBack) {
    std::string name = all_bytes();
    EscapedText escaped(jcr_, db_, name.c_str());
    Mmsg(db_->cmd, "INSERT INTO Filename (Name) VALUES ('%s')", escaped.c_str());
    ASSERT_TRUE(db_sql_query(db_, db_->cmd)) << db_strerror(db_);
    std::string back;
    Mmsg(db_->cmd, "SELECT Name FROM Filename WHERE Name='%s'", escaped.c_str());
    EXPECT_TRUE(db_sql_query(db_, db_->cmd, take_text, &back)) << db_strerror(db_);
    EXPECT_EQ(back, name);
}

int stop_at_once(void* context, int, char**) {
    ++*static_cast<int*>(context);
    return 1;
}

TEST_F(MysqlTest, HandlerMayStop) {
    int rows = 0;
    EXPECT_TRUE(db_sql_query(db_, "SELECT seq FROM seq_1_to_100000", stop_at_once, &rows));
    EXPECT_EQ(rows, 1);
    uint32_t value = 0;
    // The stopped query left almost 100000 rows undelivered; the next statement on this handle
    // must get its own answer, 7, and none of those.
    EXPECT_TRUE(db_sql_query(db_, "SELECT 7", db_int_handler, &value));
    EXPECT_EQ(value, 7u);
    EXPECT_FALSE(db_sql_query(db_, "SELECT nothing FROM nowhere", db_int_handler, &value));
    EXPECT_STRNE(db_strerror(db_), "");
}

struct Killer {
    MysqlTest* test;
    CatalogServer* server;
    std::string connection;
    int rows;
};

// Runs inside the delivery of rows: the first call has the server end the connection they come
// from, later calls just count what still arrives.
int kill_after_first(void* context, int, char**) {
    auto* killer = static_cast<Killer*>(context);
    if (killer->rows++ == 0) killer->server->sql("KILL " + killer->connection);
    return 0;
}

TEST_F(MysqlTest, ConnectionLostInTheMiddleOfRowsIsAFailure) {
    Killer killer = {this, &server(), "", 0};
    ASSERT_TRUE(db_sql_query(db_, "SELECT CONNECTION_ID()", take_text, &killer.connection));
    // Far more than the sockets hold.
    const char* query = "SELECT seq, REPEAT('x', 1000) FROM seq_1_to_100000";
    // 100000 rows of about 1000 bytes make some 100 MB, so the server is still sending when the
    // connection ends; rows under way may arrive, but a shortened result must not pass for a whole
    // one.
    EXPECT_FALSE(db_sql_query(db_, query, kill_after_first, &killer));
    EXPECT_LT(killer.rows, 100000);
    EXPECT_NE(strstr(db_strerror(db_), "ERR="), nullptr) << db_strerror(db_);

    // The next statement connects again, with the same settings.
    std::string settings;
    EXPECT_TRUE(db_sql_query(db_, "SELECT CONCAT(@@wait_timeout, @@character_set_client)", take_text, &settings));
    // The timeout and the character set are glued together: 691200 seconds are 8 days.
    EXPECT_EQ(settings, "691200utf8mb3");
}

TEST_F(MysqlTest, BatchSendsThirtyTwoRowsAtATime) {
    // Of the rows put in, sent is how many the table has before the end: 31 still wait here, the
    // 32nd sends all 32, the 33rd waits again until sql_batch_end.
    struct {
        int rows;
        int sent;
    } cases[] = {{31, 0}, {32, 32}, {33, 32}};
    for (const auto& c : cases) {
        B_DB* batch = open(true, false);
        ASSERT_TRUE(sql_batch_start(jcr_, batch)) << sql_strerror(batch);
        std::string name = all_bytes();
        ATTR_DBR ar;
        ar.attr = const_cast<char*>("gB A'");
        ar.JobId = 7;
        for (int i = 1; i <= c.rows; i++) {
            ar.FileIndex = i;
            // The path has a quote and the name starts with the raw byte i, 1 to 33, so control
            // characters such as the line break must survive too.
            split_path_and_file(jcr_, batch, ("/it's/" + std::string(1, static_cast<char>(i)) + "x").c_str());
            EXPECT_TRUE(sql_batch_insert(jcr_, batch, &ar));
        }
        uint32_t count = 0;
        db_sql_query(batch, "SELECT COUNT(*) FROM batch", db_int_handler, &count);
        EXPECT_EQ(count, static_cast<uint32_t>(c.sent));
        EXPECT_TRUE(sql_batch_end(jcr_, batch, nullptr));
        db_sql_query(batch, "SELECT COUNT(*) FROM batch WHERE Path='/it\\'s/' AND LStat='gB A\\'' AND MD5='0'",
                     db_int_handler, &count);
        EXPECT_EQ(count, static_cast<uint32_t>(c.rows));
        db_close_database(jcr_, batch);
    }
}

TEST_F(MysqlTest, WrappersJudgeRows) {
    CatalogLock lock(db_);
    sql("INSERT INTO Location (Location) VALUES ('a'), ('b')");
    EXPECT_EQ(DELETE_DB(jcr_, db_, "DELETE FROM Location WHERE Location='none'"), 0);
    EXPECT_EQ(DELETE_DB(jcr_, db_, "DELETE FORM Location"), -1);
    // The row matches but its value doesn't change; a match is enough for success, whereas the
    // next statement matches no row and fails.
    EXPECT_TRUE(UPDATE_DB(jcr_, db_, "UPDATE Location SET Location='a' WHERE Location='a'"));
    EXPECT_FALSE(UPDATE_DB(jcr_, db_, "UPDATE Location SET Location='a' WHERE Location='none'"));
    EXPECT_FALSE(jcr_->is_job_canceled());
    // Copies both rows at once: an insert that affects 2 rows instead of 1 is a failure, yet not
    // one that cancels the job.
    EXPECT_FALSE(INSERT_DB(jcr_, db_, "INSERT INTO Location (Location) SELECT Location FROM Location"));
    EXPECT_NE(strstr(db_strerror(db_), "affected_rows=2"), nullptr) << db_strerror(db_);
    EXPECT_FALSE(jcr_->is_job_canceled());
    EXPECT_GT(sql_insert_autokey_record(db_, "INSERT INTO Location (Location) VALUES ('c')", "Location"), 2u);
    EXPECT_EQ(
        sql_insert_autokey_record(db_, "INSERT INTO Location (Location) SELECT 'd' FROM DUAL WHERE 1=0", "Location"),
        0u);
    // Unlike the failures above, a failed query cancels the job, so it has to come last.
    EXPECT_FALSE(QUERY_DB(jcr_, db_, "SELECT nothing FROM nowhere"));
    EXPECT_TRUE(jcr_->is_job_canceled());
}

TEST_F(MysqlTest, NobodySeesAPassword) {
    debug_level = 500;
    testing::internal::CaptureStdout();
    std::string shown;
    {
        CatalogLock lock(db_);
        EscapedText password(jcr_, db_, "it's \"secret\"");
        StatementSecret secret(db_, password);
        Mmsg(db_->cmd, "UPDATE User SET PassWord='%s' WHERE Nam='x'", password.c_str());
        UPDATE_DB(jcr_, db_, db_->cmd);
        shown += db_strerror(db_);
        Mmsg(db_->cmd, "UPDATE User SET UserType='%s'", password.c_str()); // the server quotes the value
        db_sql_query(db_, db_->cmd);
        shown += db_strerror(db_);
        shown += sql_strerror(db_);
    }
    // Added after the block, when lock and secret are gone: what stays behind in the handle must
    // not show the password either.
    shown += db_->cmd;
    shown += testing::internal::GetCapturedStdout();
    debug_level = 0;
    EXPECT_EQ(shown.find("secret"), std::string::npos) << shown;
    // Proves that the statement was shown at all; the check above would also pass if nothing had
    // been printed.
    EXPECT_NE(shown.find("PassWord='***'"), std::string::npos) << shown;
}

TEST_F(MysqlTest, MessagesAreStoredWhateverTheHandleDoes) {
    db_sql_query(db_, "SELECT nothing");
    std::string error = db_strerror(db_);
    CatalogLock lock(db_);
    // Leaves a result of two rows half read and the lock held. Storing a message must not need
    // this lock, or join would never return, nor disturb the rows, of which the second is read
    // afterwards.
    ASSERT_TRUE(QUERY_DB(jcr_, db_, "SELECT 1 UNION SELECT 2"));
    EXPECT_STREQ(sql_fetch_row(db_)[0], "1");
    std::thread([this] { // the delivering thread is another one than the lock's holder
        EXPECT_TRUE(db_store_message(db_, "INSERT INTO Log (JobId, Time, LogText) VALUES (1, NOW(), 'x')"));
    })
        .join();
    EXPECT_STREQ(sql_fetch_row(db_)[0], "2");
    sql_free_result(db_);
    EXPECT_EQ(sql("SELECT LogText FROM Log"), "x\n");
}

} // namespace
