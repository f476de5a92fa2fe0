// Setting a job up: its name and key, the level with its since time, the storage daemon on both roads.
#include <ctime>
#include <future>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "filed/filed.h"
#include "support/fd_harness.h"

using testing::HasSubstr;
using testing::StartsWith;

// The tests share one file daemon, started once for the suite, so a job left behind by one test
// would reach into the next. A test's local directors and storage daemons are destroyed before
// TearDown runs, and the daemon must be idle by then.
class JobSetup : public testing::Test {
protected:
    static void SetUpTestSuite() { start_file_daemon("HeartbeatInterval = 1"); }
    void TearDown() override { EXPECT_TRUE(daemon_is_idle()); }

    // The daemon's record of a job, while its director waits.
    static JcrRef record(const char* job) { return JcrRef(get_jcr_by_full_name(job)); }
};

TEST_F(JobSetup, TheOlderJobLineAsksForTheNewerOne) {
    Director director;
    // Without ParentJobId the line is answered with 2Job and its key is not stored, so sd_auth_key
    // is still null. The same job sent again with ParentJobId=4 on the same connection is accepted
    // and stores AAAA.
    EXPECT_EQ(director.ask("JobId=5 Job=old.1 SDid=1 SDtime=2 Authorization=AAAA"), "2000 OK 2Job\n");
    EXPECT_EQ(record("old.1")->sd_auth_key, nullptr);
    EXPECT_THAT(director.ask("JobId=5 ParentJobId=4 Job=old.1 SDid=1 SDtime=2 Authorization=AAAA"),
                StartsWith("2000 OK Job 4.0 (01Nov17) "));
    EXPECT_STREQ(record("old.1")->sd_auth_key, "AAAA");
    EXPECT_EQ(director.ask("JobId=x Job Authorization=SECRET"), "2901 Bad Job\n");
    EXPECT_THAT(director.end_line(), StartsWith("2800 End Job TermCode=102 "));
    // The message quotes the refused line only up to "Authorization=", so that a key never lands
    // in a job's messages.
    EXPECT_TRUE(director.has_message("Bad Job Command: JobId=x Job Authorization="));
    EXPECT_FALSE(director.has_message("SECRET"));
}

TEST_F(JobSetup, ConnectsToTheStorageDaemonAndForgetsTheKey) {
    StorageDaemon storage;
    Director director;
    director.set_up_job(6, "connect.1");
    // The storage side runs on its own thread because connect_storage waits for an answer that
    // depends on it. The future is declared after storage and so destroyed first, which keeps the
    // captured reference valid.
    auto session = std::async(std::launch::async, [&] { return storage.take_job(); });
    EXPECT_EQ(director.connect_storage(storage.port), "2000 OK storage\n");
    auto sd = session.get();
    ASSERT_TRUE(sd);
    // EXPECT_STREQ tells null from empty: the key has been emptied after use, not left unset.
    EXPECT_STREQ(record("connect.1")->sd_auth_key, "");
    EXPECT_TRUE(record("connect.1")->store_bsock);
    director.peer->signal(BNET_EOD);
    EXPECT_EQ(sd->receive().signal, BNET_TERMINATE);
    EXPECT_THAT(director.end_line(), StartsWith("2800 End Job TermCode=67 JobFiles=0 "));
}

TEST_F(JobSetup, AStorageDaemonMayCallBeforeItsKeyIsKnown) {
    Director director;
    director.set_up_job(7, "callback.1");
    auto session = std::async(std::launch::async, [] { return StorageDaemon::call("callback.1", "NEW-KEY"); });
    JcrRef job = record("callback.1");
    while (!has_caller(fd(job.get()))) std::this_thread::yield();
    // The caller is held apart from store_bsock until the director's storage line names the key to
    // compare.
    EXPECT_FALSE(job->store_bsock);
    job.reset();
    // Port 0 gives nothing to dial, so the OK has to come from the connection already waiting with
    // NEW-KEY.
    EXPECT_EQ(director.ask("storage address=x port=0 ssl=0 Authorization=NEW-KEY"), "2000 OK storage\n");
    EXPECT_TRUE(session.get());
    EXPECT_TRUE(fd(record("callback.1").get())->multi_restore);
    director.peer->close();
}

TEST_F(JobSetup, LevelLines) {
    Director director;
    director.set_up_job(8, "level.1");
    EXPECT_EQ(director.ask("level = full mtime_only=0"), "2000 OK level\n");
    EXPECT_EQ(record("level.1")->getJobLevel(), L_FULL);
    director.peer->send("level = accurate_incremental"); // not answered: the since time follows
    EXPECT_EQ(director.ask("level = OracleLevel0"), "2000 OK level\n");
    // The answer to the second line shows that the first has been handled too. Its accurate flag
    // outlives the change of level.
    EXPECT_TRUE(record("level.1")->accurate);
    EXPECT_EQ(record("level.1")->getJobLevel(), L_ORACLE_LEVEL0);
    EXPECT_THAT(director.ask("level = sometimes "), StartsWith("2800 End Job TermCode=102 ")); // no answer
}

// The files' times are those of this host: a director whose clock is ahead means an earlier time than it says. Never a
// later one, by however little: what changed in between would be in no backup.
TEST_F(JobSetup, TheSinceTimeFollowsTheClockOfThisHost) {
    // The expected shift is the negated lead, rounded down to whole seconds: 5.3 ahead gives -5.3
    // and so -6, 1.3 behind gives 1. With equal clocks the tiny measured difference may fall on
    // either side of zero, hence -1 to 0.
    struct {
        double ahead;
        int earliest, latest; // of the since time, against the director's
        const char* type;     // of the message
    } cases[] = {{0, -1, 0, nullptr},      {0.3, -1, -1, nullptr}, {-0.5, 0, 0, nullptr},
                 {5.3, -6, -6, "type=6 "}, {-1.3, 1, 1, nullptr},  {-700.5, 700, 700, "type=5 "}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.ahead);
        Director director;
        director.set_up_job(9, "since.1");
        const utime_t since = time(nullptr) - 1000;
        EXPECT_EQ(director.send_since(since, "before.1", row.ahead), "2000 OK level\n");
        const utime_t moved = fd(record("since.1").get())->mtime - since;
        EXPECT_GE(moved, row.earliest);
        EXPECT_LE(moved, row.latest);
        EXPECT_EQ(director.messages.size(), row.type ? 1u : 0u);
        EXPECT_TRUE(!row.type || director.has_message(row.type));
        // Each turn reuses job 9 and the name since.1, so the previous job must be gone before the
        // next one is set up.
        director.peer->close();
        EXPECT_TRUE(daemon_is_idle());
    }
}

TEST_F(JobSetup, Scripts) {
    const std::string out = start_file_daemon() + "/scripts";
    // Spaces become the byte 1, so that the whole command travels as a single word of the
    // director's line.
    auto command = [&](std::string word) {
        std::string text = "sh -c \"echo " + word + " >>" + out + "\"";
        for (char& c : text) c = c == ' ' ? 1 : c;
        return text;
    };
    {
        Director director;
        director.set_up_job(10, "scripts.1");
        EXPECT_EQ(director.ask("RunBeforeJob " + command("first %D")), "2000 OK RunBefore\n");
        EXPECT_EQ(director.ask("Run OnSuccess=1 OnFailure=0 AbortOnError=1 When=2 Command=" + command("before")),
                  "2000 OK RunScript\n");
        EXPECT_EQ(director.ask("Run OnSuccess=0 OnFailure=1 AbortOnError=0 When=1 Command=" + command("after")),
                  "2000 OK RunScript\n");
        EXPECT_EQ(director.ask("RunBeforeNow"), "2000 OK RunBeforeNow\n");
        // "false" exits with a non-zero status, which fails the job. That is what lets the script
        // with OnFailure=1 and OnSuccess=0 write "after".
        EXPECT_EQ(director.ask("RunBeforeJob false"), "2905 Bad RunBeforeJob command.\n");
        EXPECT_THAT(director.end_line(), StartsWith("2800 End Job TermCode=69 "));
    }
    // The last script runs as the job ends, so the file is complete only once the daemon is idle.
    ASSERT_TRUE(daemon_is_idle());
    FILE* file = fopen(out.c_str(), "r");
    ASSERT_TRUE(file);
    // The zeroed buffer and the read of one byte less keep the text terminated.
    char text[100] = "";
    EXPECT_GT(fread(text, 1, sizeof(text) - 1, file), 0u);
    fclose(file);
    EXPECT_STREQ(text, "first dir1\nbefore\nafter\n");
}

TEST_F(JobSetup, StatusOfARunningJob) {
    Director job, watcher("monitor1", "watch");
    job.set_up_job(11, "shown.2024-01-01_00.00.00_01");
    auto lines = watcher.list("status");
    // Comparing addresses picks out the first line, which works because the loop takes references.
    // The later lines carry their terminating zero as part of the message.
    for (const std::string& line : lines) EXPECT_EQ(line.back(), &line == &lines[0] ? '\n' : '\0');
    EXPECT_THAT(lines, testing::Contains(HasSubstr("JobId 11 Job shown.2024-01-01_00.00.00_01 is running.")));
    // This job was never given a storage line, so it has no storage socket to show.
    EXPECT_THAT(lines, testing::Contains(HasSubstr("    SDSocket closed.\n")));
    EXPECT_THAT(watcher.list(".status current"),
                testing::ElementsAre("2000 OK .status\n", "JobId=11 JobStatus=C JobErrors=0\n"));
    EXPECT_THAT(watcher.list(".status running api=1 api_opts=x"), testing::Contains(HasSubstr("\n Job=shown.")));
    EXPECT_THAT(watcher.list(".status everything"), testing::Contains("2900 Bad .status command, wrong argument.\n"));
}
