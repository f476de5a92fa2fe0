// Conversations with the storage daemon: directors, file daemons, and those who only pretend to be one.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <chrono>
#include <csignal>
#include <future>

#include "scripted_mover.h"

using namespace sd_harness;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Plays the director, the file daemon and a silent caller against a daemon in the same process,
// and compares its answers line by line. The movers are replaced, so what a file daemon sends
// comes back to the director as attribute records, and a reading job sends one fixed record. The
// daemon is started once for all tests, and each must leave it idle. Tests about cancelling
// measure the time on a steady clock, because a job that hangs would otherwise just look slow.
static double seconds_since(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

class Sessions : public testing::Test {
protected:
    static void SetUpTestSuite() { start_storage_daemon(); }
    // The test's own links are closed by now, since its locals are destroyed before TearDown runs,
    // so a daemon that is still busy has kept a job.
    void TearDown() override { EXPECT_TRUE(daemon_is_idle()); }
};

TEST_F(Sessions, ADirectorGetsAnAnswerToEveryLine) {
    struct {
        const char *name, *password, *line;
        std::vector<std::string> answers;
        // Whether the connection survives the line: then a second command must be answered,
        // otherwise the daemon hangs up with BNET_TERMINATE.
        bool goes_on;
    } cases[] = {
        {"dir1", "secret", "nonsense", {"3900 Invalid command: nonsense\n"}, false},
        {"dir1", "secret", ".die", {}, false},
        {"dir1", "secret", "stop Job=x", {"3903 Error scanning cancel command.\n"}, true},
        {"dir1", "secret", "cancel Job=nobody", {"3904 Job nobody not found.\n"}, true},
        {"dir1", "secret", "cancel Job=*System*", {"3904 Job *System* not found.\n"}, true},
        {"dir1", "secret", "setdebug=-1 trace=0", {"3991 Bad setdebug command: setdebug=-1 trace=0\n"}, false},
        {"dir1", "secret", "setdebug=0 trace=0", {"3000 OK setdebug=0 trace=0 options= tags=\n"}, true},
        {"dir1",
         "secret",
         "JobId=5 job=x Authorization=hidden", // no key comes back, since the director logs it
         {"3915 Bad Job command. stat=-1 CMD: JobId=5 job=x Authorization=\n"},
         false},
        {"DIR1",
         "secret",
         "storage address=x Authentication=hidden", // the name's case doesn't matter
         {"Bad storage command: storage address=x Authentication=\n", "2902 Bad storage\n"},
         false},
        {"monitor1",
         "watch",
         "label x",
         {"3997 Invalid command for a Director with Monitor directive enabled.\n", "<EOD>",
          "3900 Invalid command: label x\n"},
         false},
        {"monitor1", "watch", "Master type=2 cmd=x", {"Master cmd handle failed."}, false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.line);
        DirectorLink director(row.name, row.password);
        ASSERT_EQ(director.greeting, "3000 OK Hello 3\n");
        director.send(row.line);
        for (const std::string& expected : row.answers) {
            Message message = director.receive();
            EXPECT_EQ(message.signal == BNET_EOD ? "<EOD>" : message.text, expected);
        }
        // Answers to stop and cancel are followed by an end of data. Job= begins at 5 in "stop
        // Job=x" but at 7 after "cancel", hence the second condition.
        if (std::string_view(row.line).find("Job=") == 5 || std::string_view(row.line).starts_with("cancel")) {
            EXPECT_EQ(director.receive().signal, BNET_EOD);
        }
        if (row.goes_on) {
            EXPECT_EQ(director.ask("nonsense"), "3900 Invalid command: nonsense\n");
        } else {
            EXPECT_EQ(director.receive().signal, BNET_TERMINATE);
        }
    }
}

TEST_F(Sessions, ABackupGoesItsWay) {
    DirectorLink director;
    std::string key = director.start_job(21, "J");
    EXPECT_EQ(key.size(), 39u);
    FileLink file("J", key);
    EXPECT_EQ(file.greeting, "3000 OK Hello 3\n");
    EXPECT_THAT(file.ask("append open session\n"), StartsWith("3000 OK open ticket = "));
    EXPECT_EQ(file.ask("append data 1\n"), "3000 OK data\n");
    // One message makes one record in do_append_data, and the BNET_EOD after it ends the loop
    // there, which brings the answer below.
    file.send(std::string(1000, 'a'));
    file.socket->signal(BNET_EOD);
    EXPECT_EQ(file.receive().text, "3000 OK append data\n");
    EXPECT_EQ(file.ask("append end session 1\n"), "3000 OK end\n");
    EXPECT_EQ(file.ask("append end session 1\n"), "3000 OK end\n");
    // 84 is the character code of T, the status JS_TERMINATED that the mover has set.
    EXPECT_EQ(file.ask("append close session 1\n"), "3000 OK close Status = 84\n");
    EXPECT_EQ(file.receive().signal, BNET_EOD);
    file.socket->signal(BNET_TERMINATE);

    EXPECT_EQ(director.end_line(), "3099 Job J end JobStatus=84 JobFiles=1 JobBytes=1000 JobErrors=0\n");
    ASSERT_EQ(director.lines.size(), 2u);
    EXPECT_EQ(director.lines[0], "3010 Job J start\n");
    const std::string& attributes = director.lines[1];
    // 28 characters of text, five numbers of four bytes, and the 1000 bytes of data.
    ASSERT_EQ(attributes.size(), 1048u);
    EXPECT_EQ(attributes.substr(0, 28), "UpdCat Job=J FileAttributes ");
    // Big-endian numbers: the session time, file index 1, stream 1 and the length, 0x3E8 or 1000.
    // The session number before them isn't compared. The 16 is needed because the literal contains
    // zero bytes.
    EXPECT_EQ(attributes.substr(32, 16), std::string("\1\2\3\4\0\0\0\1\0\0\0\1\0\0\3\xE8", 16));
    EXPECT_EQ(attributes.substr(48), std::string(1000, 'a'));
}

TEST_F(Sessions, WhatTheFileDaemonDoesWrongEndsTheJob) {
    struct {
        const char *line, *answer;
        // Written as a character but compared as a number: E becomes 69 and f becomes 102.
        int status;
    } cases[] = {
        {"append data 1\n", "3902 Error session not opened\n", 'E'},
        {"append end session 1\n", "3902 Error session not opened\n", 'E'},
        {"read close session 1\n", "3902 Error session not opened\n", 'E'},
        {"read open session = ../x 0 0 0 0 0 0\n", "3900 Invalid command\n", 'E'},
        {"nonsense\n", "3900 Invalid command\n", 'f'},
    };
    uint32_t JobId = 30;
    for (const auto& row : cases) {
        SCOPED_TRACE(row.line);
        DirectorLink director;
        std::string job = "wrong." + std::to_string(++JobId);
        FileLink file(job, director.start_job(JobId, job));
        EXPECT_EQ(file.ask(row.line), row.answer);
        EXPECT_THAT(director.end_line(), HasSubstr("JobStatus=" + std::to_string(row.status) + " "));
    }

    DirectorLink director;
    FileLink file("dies", director.start_job(40, "dies"));
    EXPECT_THAT(file.ask("append open session\n"), StartsWith("3000 OK open"));
    file.close();
    EXPECT_THAT(director.end_line(), HasSubstr("JobStatus=102 ")) << "a file daemon that died inside its session";
}

// One storage daemon in the role of a file daemon towards another; here it calls itself.
TEST_F(Sessions, OneStorageDaemonCopiesToAnother) {
    DirectorLink writing, reading;
    std::string key = writing.start_job(25, "writer");
    std::string line = DirectorLink::job_line(26, "reader", 'c');
    // Both texts have 11 characters, so the rest of the line stays as it was. Were the first one
    // not found, replace would throw.
    line.replace(line.find("sd_client=0"), 11, "sd_client=1");
    EXPECT_THAT(reading.ask(line), testing::EndsWith("Authorization=xxx\n"));
    // The reader gets the writer's job name and key, and with them calls in where a file daemon
    // would.
    EXPECT_EQ(reading.ask("storage address=127.0.0.1 port=" + std::to_string(accept_one()) +
                          " ssl=0 Job=writer Authentication=" + key + "\n"),
              "2000 OK storage\n");
    reading.send("run");
    EXPECT_THAT(reading.end_line(), StartsWith("3099 Job reader end JobStatus=84 "));
    // The eight bytes are the text "a record" that do_read_data sends; do_append_data counts it as
    // one file.
    EXPECT_EQ(writing.end_line(), "3099 Job writer end JobStatus=84 JobFiles=1 JobBytes=8 JobErrors=0\n");
}

TEST_F(Sessions, CancelGetsAJobOutOfEveryWait) {
    for (bool has_file_daemon : {false, true}) {
        EXPECT_TRUE(daemon_is_idle()); // the first job of this name has gone
        DirectorLink director, canceller;
        std::string key = director.start_job(60, "slow");
        std::unique_ptr<FileLink> file;
        // In one round the job waits for its file daemon to call, in the other for data inside
        // do_append_data.
        if (has_file_daemon) {
            file = std::make_unique<FileLink>("slow", key);
            EXPECT_THAT(file->ask("append open session\n"), StartsWith("3000 OK open"));
            EXPECT_EQ(file->ask("append data 1\n"), "3000 OK data\n"); // and then nothing more
        }
        auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(canceller.ask("cancel Job=slow"), "3000 JobId=60 Job=\"slow\" marked to be canceled.\n");
        std::string end = director.end_line();
        // The 31 characters include the blank after 65, the code of A for cancelled. Without a
        // file daemon the job ends with no such line, and the text is empty.
        EXPECT_EQ(end.substr(0, 31), has_file_daemon ? "3099 Job slow end JobStatus=65 " : "");
        EXPECT_LT(seconds_since(start), 20); // it would wait for half an hour
    }
}

TEST_F(Sessions, ACancelledJobDoesntWaitForACallerWhoFallsSilent) {
    DirectorLink director, canceller;
    director.start_job(63, "called");
    // A bare link without a login: it gets as far as the challenge and leaves it unanswered.
    Link caller;
    EXPECT_THAT(caller.ask("Hello Dozuze SD: Start Job called 5\n"),
                StartsWith("auth cram-md5")); // and then nothing more
    EXPECT_EQ(canceller.ask("cancel Job=called"), "3000 JobId=63 Job=\"called\" marked to be canceled.\n");
    const auto start = std::chrono::steady_clock::now();
    while (JcrRef(get_jcr_by_full_name("called")) && seconds_since(start) < 20) usleep(20000);
    EXPECT_FALSE(JcrRef(get_jcr_by_full_name("called"))) << "it keeps its device";
}

// Such as one behind a tunnel that keeps its connections open and passes nothing on.
TEST_F(Sessions, ACancelledJobLeavesADirectorThatHasStoppedReading) {
    init_jcr_subsystem(1);
    patience_with_director = 1;
    DirectorLink director, canceller;
    FileLink file("unread", director.start_job(61, "unread"));
    EXPECT_THAT(file.ask("append open session\n"), StartsWith("3000 OK open"));
    EXPECT_EQ(file.ask("append data 1\n"), "3000 OK data\n");
    // Each message turns into an attribute record for the director. Nobody reads these, so the
    // buffers fill until the daemon's own sending stands still. The loop ends when send fails.
    auto sender = std::async(std::launch::async, [&] {
        while (file.send(std::string(10000, 'x'))) {
        }
    });
    const auto is_blocked = [] {
        JcrRef job(get_jcr_by_full_name("unread"));
        return job && job->dir_bsock->timer_start != 0;
    };
    // One look could hit a send that is just passing through, so ten in a row, 20 ms apart, have
    // to find the director's socket busy; an idle one starts the count again.
    for (int in_a_row = 0; in_a_row < 10; in_a_row = is_blocked() ? in_a_row + 1 : 0) usleep(20000);
    EXPECT_EQ(canceller.ask("cancel Job=unread"), "3000 JobId=61 Job=\"unread\" marked to be canceled.\n");
    EXPECT_EQ(sender.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    // It has to happen before the test returns, because the destructor of sender waits for its
    // loop.
    director.close(); // a job that still waits ends now
}

TEST_F(Sessions, AJobWhoseDirectorHasGoneDoesntWaitForItsFileDaemon) {
    watch_directors(1);
    // Held by pointer so that it can go while the file daemon's link stays open and silent.
    auto director = std::make_unique<DirectorLink>();
    FileLink file("left", director->start_job(62, "left"));
    EXPECT_THAT(file.ask("append open session\n"), StartsWith("3000 OK open"));
    EXPECT_EQ(file.ask("append data 1\n"), "3000 OK data\n"); // and then nothing more
    director.reset();
    EXPECT_TRUE(daemon_is_idle(20));
}

TEST_F(Sessions, ABootstrapThatDoesntFitFailsTheJob) {
    DirectorLink director;
    EXPECT_THAT(director.ask(DirectorLink::job_line(70, "restore.70", 'R')), StartsWith("3000 OK Job"));
    rlimit before, small;
    getrlimit(RLIMIT_FSIZE, &before);
    small = before;
    // Just the soft limit is lowered, which can be raised again without privileges. Twenty lines
    // of 10003 bytes make 200060, so writing must fail about halfway.
    small.rlim_cur = 100000;
    // Exceeding the limit raises SIGXFSZ, which would end the whole process, test and daemon
    // alike; ignored, it leaves a failed write. So it is set before the limit and restored after
    // it.
    auto old_handler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    director.send("bootstrap");
    for (int i = 0; i < 20; i++) director.send("# " + std::string(10000, 'x') + "\n");
    director.socket->signal(BNET_EOD);
    // Waiting for the answer before the limit is lifted keeps the whole transfer under it.
    std::string answer = director.answer();
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, old_handler);
    EXPECT_EQ(answer, "3904 Error bootstrap\n");
    EXPECT_THAT(director.messages, testing::Contains(HasSubstr("Could not create bootstrap file")));
    // The part already written must not stay in the folder.
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        EXPECT_THAT(entry.path().string(), Not(HasSubstr("bootstrap")));
    }
}
