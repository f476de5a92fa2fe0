// The database server is killed, comes back, has no more space, keeps a lock for too long: the call that meets it says
// so, no list counts as whole that isn't, and what comes next works without a restart of ours.
#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <sstream>
#include <thread>

#include "cats/catalog_fixture.h"
#include "cats/mysql.h"
#include "lib/messages/report.h"
#include "support/held_port.h"

namespace {

// Kills the tests' server as a power cut would, and starts it again with further options.
class Power {
public:
    // Takes the command line of the running server from /proc, where NUL bytes separate the
    // arguments, so on() can start the same server again.
    Power() {
        read_pid();
        std::ifstream command("/proc/" + std::to_string(pid_) + "/cmdline");
        for (std::string word; std::getline(command, word, '\0');) command_.push_back(word);
    }
    void off() {
        // SIGKILL leaves no time to flush. The loop below ends when waitpid has reaped the
        // process, needed for one that on() started, since a dead child still answers kill(pid,
        // 0), or when no such process exists.
        kill(pid_, SIGKILL);
        while (waitpid(pid_, nullptr, WNOHANG) != pid_ && kill(pid_, 0) == 0) usleep(1000);
    }
    void on(const std::vector<std::string>& options) {
        // The pointers lead into command_ and options, which outlive the spawn; options come last,
        // where they override earlier ones, and aren't kept for the next start.
        std::vector<char*> arguments;
        for (std::string& word : command_) arguments.push_back(word.data());
        for (const std::string& word : options) arguments.push_back(const_cast<char*>(word.c_str()));
        arguments.push_back(nullptr);
        posix_spawn_file_actions_t files;
        posix_spawn_file_actions_init(&files);
        posix_spawn_file_actions_addopen(&files, 1, (folder() + "/log").c_str(), O_WRONLY | O_APPEND, 0);
        posix_spawn_file_actions_adddup2(&files, 1, 2);
        ASSERT_EQ(posix_spawnp(&pid_, arguments[0], &files, nullptr, arguments.data(), environ), 0);
        posix_spawn_file_actions_destroy(&files);
        // Up to 600 tries with 0.1 seconds between them, about a minute; sql() throws as long as
        // the server doesn't answer.
        for (int i = 0; i < 600; i++) {
            try {
                CatalogServer::instance().sql("SELECT 1");
                return;
            } catch (const std::exception&) {
                usleep(100000);
            }
        }
        FAIL() << "the server doesn't come back";
    }

private:
    static std::string folder() {
        const std::string& socket = CatalogServer::instance().socket();
        return socket.substr(0, socket.rfind('/'));
    }
    void read_pid() { std::ifstream(folder() + "/pid") >> pid_; }

    pid_t pid_ = 0;
    std::vector<std::string> command_;
};

class OutageTest : public CatalogTest {
protected:
    // Failures have to show at once; with a waiting time the calls would sit out the outage, as
    // ARestartIsWaitedFor wants.
    OutageTest() { restart_seconds = 0; }
    // A job of its own on the handle.
    struct Job {
        JCR* jcr;
        B_DB* db;
        uint32_t files = 0;
        Job(B_DB* handle, JobId_t id) : jcr(new_jcr(sizeof(JCR), nullptr)), db(handle) {
            jcr->JobId = id;
            jcr->db = db;
        }
        ~Job() {
            if (jcr->db_batch) db_close_database(jcr, jcr->db_batch);
            // The handle in db is only borrowed and the one in db_batch has just been closed, so
            // both are cleared before free_jcr can find them.
            jcr->db = jcr->db_batch = nullptr;
            free_jcr(jcr);
        }
        // Saves the next count files and stops at the first failure. The index runs on between
        // calls, so save(1500) and save(1000) give 1 to 2500; index 37 becomes /d7/37, a name that
        // files_of can check against the index.
        bool save(uint32_t count) {
            ATTR_DBR ar;
            ar.attr = const_cast<char*>("x");
            ar.Stream = 1;
            ar.JobId = jcr->JobId;
            for (bool ok = true;; count--) {
                if (count == 0 || !ok) return ok;
                ar.FileIndex = ++files;
                std::string name = "/d" + std::to_string(files % 10) + "/" + std::to_string(files);
                ar.fname = name.data();
                ok = db_create_attributes_record(jcr, db, &ar);
            }
        }
        bool end() { return db_write_batch_file_records(jcr); }
    };

    // Gives the number of the job's files as text with a line break. The joins drop a file whose
    // path or name is gone, and Name=FileIndex one that got another's name.
    std::string files_of(const Job& job) {
        return sql("SELECT COUNT(DISTINCT FileIndex) FROM File JOIN Path USING (PathId) JOIN Filename USING "
                   "(FilenameId) WHERE Name=FileIndex AND JobId=" +
                   std::to_string(job.jcr->JobId));
    }
};

struct Reader {
    Power* power;
    int rows;
};

int pull_the_plug(void* context, int, char**) {
    auto* reader = static_cast<Reader*>(context);
    if (reader->rows++ == 0) reader->power->off();
    return 0;
}

TEST_F(OutageTest, JobsBeforeDuringAndAfter) {
    // Over TCP a statement that is sent to a server that has gone doesn't fail at once.
    const HeldPort held;
    const int port = held.number;
    Power power;
    std::vector<std::string> options = {"--skip-networking=0", "--bind-address=127.0.0.1",
                                        "--port=" + std::to_string(port)};
    power.off();
    power.on(options);
    sql("CREATE USER '" + name_ + "'@'127.0.0.1' IDENTIFIED BY '" + name_ + "'; GRANT ALL ON " + name_ + ".* TO '" +
        name_ +
        "'@'127.0.0.1';"
        "INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus, JobTDate) VALUES (9, 'j', 'j', 'B', 'F', 'T', 1);"
        "INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) SELECT seq, 9, 1, 1, REPEAT('x', 250) FROM "
        "seq_1_to_200000");
    for (bool tcp : {false, true}) {
        SCOPED_TRACE(tcp ? "over TCP" : "by the socket");
        B_DB* db = tcp ? db_init_database(jcr_, "MySQL", name_.c_str(), name_.c_str(), name_.c_str(), "127.0.0.1", port,
                                          nullptr, false, true)
                       : open();
        ASSERT_TRUE(db_open_database(jcr_, db)) << db_strerror(db);
        JobId_t first = tcp ? 20 : 10;
        Job early(db, first), cut(db, first + 1), late(db, first + 2);
        // The other 500 are on our side when the server dies and must not get lost: with the 1000
        // saved after the restart, early ends up with 2500.
        EXPECT_TRUE(early.save(1500)); // 1000 of them are stored
        EXPECT_TRUE(db_store_message(db, "INSERT INTO Log (JobId, LogText) VALUES (1, 'x')"));

        Reader reader = {&power, 0};
        EXPECT_FALSE(db_get_file_list(jcr_, db, "9", true, false, pull_the_plug, &reader)) << reader.rows;
        EXPECT_LT(reader.rows, 200000);
        EXPECT_STRNE(db_strerror(db), "");
        JOB_DBR job;
        job.JobId = 9;
        EXPECT_FALSE(db_get_job_record(jcr_, db, &job));
        // Ten files are too few to be sent yet, so saving works without a server; the failure
        // comes with end(), which also cancels the job.
        EXPECT_TRUE(cut.save(10));
        EXPECT_FALSE(cut.end());
        EXPECT_TRUE(cut.jcr->is_job_canceled());

        power.on(options);
        EXPECT_TRUE(db_store_message(db, "INSERT INTO Log (JobId, LogText) VALUES (1, 'x')"));
        EXPECT_TRUE(db_get_job_record(jcr_, db, &job)) << db_strerror(db);
        EXPECT_TRUE(late.save(1500));
        EXPECT_TRUE(late.end()) << db_strerror(db);
        EXPECT_EQ(files_of(late), "1500\n");
        EXPECT_TRUE(early.save(1000));
        EXPECT_TRUE(early.end()) << db_strerror(db);
        EXPECT_EQ(files_of(early), "2500\n");
        db_close_database(jcr_, db);
    }
}

TEST_F(OutageTest, ARestartIsWaitedFor) {
    restart_seconds = 600;
    Power power;
    for (int round = 0; round < 2; round++) {
        Job job(db_, 10 + round);
        EXPECT_TRUE(job.save(10));
        power.off();
        std::thread later([&] {
            sleep(2);
            power.on({});
        });
        // The server is down when this starts and is started again after 2 seconds, far below the
        // 600 allowed, so the call has to wait and then store the ten files.
        EXPECT_TRUE(job.end()) << db_strerror(db_);
        later.join();
        EXPECT_EQ(files_of(job), "10\n");
    }

    // Also by the next statement after one that was lost with the server.
    std::thread cut([&] {
        // Waits until the server lists the statement as running; killed earlier, the test would
        // cover a failed connection and not a lost statement.
        while (sql("SELECT COUNT(*) FROM information_schema.processlist WHERE info = 'SELECT SLEEP(1000)'") != "1\n") {
            usleep(10000);
        }
        power.off();
        sleep(2);
        power.on({});
    });
    // Lost in the middle, the statement fails and isn't sent again; the next one waits for the
    // restart and succeeds.
    EXPECT_FALSE(db_sql_query(db_, "SELECT SLEEP(1000)"));
    EXPECT_TRUE(db_sql_query(db_, "SELECT 1")) << db_strerror(db_);
    cut.join();
}

// Each attempt to reach such a host lasts its full time limit, and the end of a job has dozens of messages.
TEST_F(OutageTest, MessagesDontWaitForASilentHost) {
    const HeldPort held;
    const int silent = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<uint16_t>(held.number));
    setsockopt(silent, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
    ASSERT_EQ(bind(silent, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
    // The system completes connections to a listening socket even though nobody calls accept, so a
    // client connects and then waits for a greeting that never comes.
    ASSERT_EQ(listen(silent, 10), 0);
    B_DB* db = db_init_database(jcr_, "MySQL", "x", "x", "x", "127.0.0.1", held.number, nullptr, true, true);
    const auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < 50; i++) {
        EXPECT_FALSE(db_store_message(db, "INSERT INTO Log (JobId, LogText) VALUES (1, 'x')"));
    }
    // 300 seconds for 50 messages leave 6 seconds each, so they can't each wait out a long attempt
    // of their own.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::minutes(5));
    db_close_database(jcr_, db);
    close(silent);
}

TEST_F(OutageTest, BatchIsLostWithItsConnection) {
    B_DB* db = open(true, false);
    // Rows go out 32 at a time: 100 is three times 32 with 4 left waiting, 128 is exactly four
    // times 32. The loss has to be noticed even when end() has no rows left to send.
    for (uint32_t saved : {100, 128}) { // with rows that wait, and without
        Job cut(db, 10), late(db, 11);
        EXPECT_TRUE(cut.save(saved));
        std::string id;
        EXPECT_TRUE(db_sql_query(
            cut.jcr->db_batch, "SELECT CONNECTION_ID()",
            [](void* text, int, char** row) {
                *static_cast<std::string*>(text) = row[0];
                return 0;
            },
            &id));
        sql("KILL " + id);
        EXPECT_FALSE(cut.end());
        EXPECT_TRUE(cut.jcr->is_job_canceled());
        EXPECT_EQ(files_of(cut), "0\n");
        EXPECT_TRUE(late.save(saved));
        EXPECT_TRUE(late.end());
        EXPECT_EQ(files_of(late), std::to_string(saved) + "\n");
        // The next round uses the same JobIds and would count these files too.
        sql("DELETE FROM File");
    }
    db_close_database(jcr_, db);
}

// With a flush each second, which is enough for everything but this, a server whose machine died lacks what it had
// confirmed last.
TEST_F(OutageTest, ServerReturnsWithoutItsLastSecond) {
    Job early(db_, 10), late(db_, 11);
    EXPECT_TRUE(early.save(1000));
    sql("DELETE FROM File; DELETE FROM Path; DELETE FROM Filename");
    Power power;
    power.off();
    power.on({});
    // Paths and names must be stored anew; an id remembered from early would point to a deleted
    // row, and the joins in files_of wouldn't count the file.
    EXPECT_TRUE(late.save(1000)); // the same names
    EXPECT_TRUE(late.end());
    EXPECT_EQ(files_of(late), "1000\n");
    early.save(1);
    EXPECT_FALSE(early.end());
    EXPECT_STREQ(db_strerror(db_), "The catalog has lost files of JobId 10 that it had stored.\n");
}

TEST_F(OutageTest, FullDisk) {
    Power power;
    power.off();
    // Keeps the tables in one file of at most 100 MB, so space can run out without filling the
    // real disk.
    power.on({"--innodb-file-per-table=0", "--innodb-data-file-path=ibdata1:12M:autoextend:max:100M"});
    std::string name = server().add_catalog(),
                filler = "INSERT INTO Log (LogText) SELECT REPEAT('x', 8000) FROM seq_1_to_";
    // 20000 rows of 8000 bytes are 160 MB and don't fit. A failure is ignored and half as many are
    // tried, down to a single row, until hardly any gap is left.
    for (int rows = 20000; rows > 0; rows /= 2) {
        try {
            server().sql(filler + std::to_string(rows), name);
        } catch (const std::exception&) {
        }
    }
    for (bool batch : {false, true}) {
        B_DB* db = db_init_database(jcr_, "MySQL", name.c_str(), name.c_str(), name.c_str(), nullptr, 0,
                                    server().socket().c_str(), batch, !batch);
        ASSERT_TRUE(db_open_database(jcr_, db)) << db_strerror(db);
        Job job(db, batch ? 20 : 10);
        // The lack of space may show while saving or only at the end; end() isn't called after a
        // failed save, and either failure will do.
        EXPECT_FALSE(job.save(20000) && job.end());
        EXPECT_TRUE(job.jcr->is_job_canceled());
        db_close_database(jcr_, db);
    }
    power.off();
    power.on({"--innodb-file-per-table=0", "--innodb-data-file-path=ibdata1:12M:autoextend"});
}

TEST_F(OutageTest, LockHeldForTooLong) {
    // New global values apply to connections opened afterwards, so both handles are opened below
    // this line; a blocked statement then gives up after 1 second.
    sql("SET GLOBAL innodb_lock_wait_timeout=1, lock_wait_timeout=1;"
        "INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus) VALUES (1, 'j', 'j', 'B', 'F', 'R')");
    B_DB *db = open(true), *other = open(true);
    EXPECT_TRUE(db_sql_query(other, "START TRANSACTION"));
    EXPECT_TRUE(db_sql_query(other, "SELECT * FROM Job FOR UPDATE"));
    JOB_DBR job;
    job.JobId = 1;
    job.JobStatus = 'T';
    EXPECT_FALSE(db_update_job_end_record(jcr_, db, &job));
    EXPECT_NE(strstr(db_strerror(db), "Lock wait timeout exceeded"), nullptr) << db_strerror(db);
    EXPECT_TRUE(db_sql_query(other, "ROLLBACK"));
    EXPECT_TRUE(db_update_job_end_record(jcr_, db, &job)) << db_strerror(db);

    // A table lock is waited for under lock_wait_timeout, unlike the row locks above; the ten
    // files are held back until end(), so that is where it shows.
    EXPECT_TRUE(db_sql_query(other, "LOCK TABLES File WRITE"));
    Job early(db, 10), late(db, 11);
    EXPECT_TRUE(early.save(10));
    EXPECT_FALSE(early.end());
    EXPECT_NE(strstr(db_strerror(db), "Lock wait timeout exceeded"), nullptr) << db_strerror(db);
    EXPECT_TRUE(db_sql_query(other, "UNLOCK TABLES"));
    EXPECT_TRUE(late.save(10));
    EXPECT_TRUE(late.end()) << db_strerror(db);
    sql("SET GLOBAL innodb_lock_wait_timeout=50, lock_wait_timeout=86400");
    db_close_database(jcr_, db);
    db_close_database(jcr_, other);
}

} // namespace
