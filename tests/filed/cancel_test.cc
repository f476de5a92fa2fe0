// A cancelled job leaves whatever it waits for within two seconds, and a job whose peer has gone ends as failed.
#include <arpa/inet.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "filed/filed.h"
#include "findlib/tree.h"
#include "support/fd_harness.h"
#include "support/held_port.h"

using testing::HasSubstr;
using testing::StartsWith;

// Cancels jobs at many points and measures how long their end line takes. A test hands
// cancel_while a function that brings a job to the place where it blocks; cancel_once then cancels
// it over a second connection and reads the end line from the first. The daemon runs inside the
// test process, so tests also reach job records and settings directly.
class Cancel : public testing::Test {
protected:
    // One job at a time is what makes a second one wait in WaitingUntilAnotherJobHasEnded. The
    // interval of one second lets the heartbeat tests see several beats without long waits.
    static void SetUpTestSuite() { start_file_daemon("HeartbeatInterval = 1; Maximum Concurrent Jobs = 1"); }

    // Runs a job up to where `wait` leaves it, cancels it there and returns its end line.
    std::string cancel_while(const std::function<void(Director&)>& wait) {
        std::string end;
        // Any value from 2 up lets the loop start. It stops at the first attempt below two
        // seconds: after 2.4 and 0.3 there is no third, and `end` holds the line of the second.
        // `wait` therefore has to work when it is called several times.
        double seconds = 60;
        for (int i = 0; i < 3 && seconds >= 2; i++) seconds = cancel_once(wait, end); // a busy machine may be late
        EXPECT_LT(seconds, 2);
        return end;
    }
    double cancel_once(const std::function<void(Director&)>& wait, std::string& end) {
        Director job;
        job.set_up_job(20, "cancelled.1");
        wait(job);
        // Without the pause the cancel could arrive before the job blocks, and the test would show
        // no more than that a job looks at its status on the way there.
        std::this_thread::sleep_for(std::chrono::milliseconds(100)); // it has begun to wait
        const auto start = std::chrono::steady_clock::now();
        Director canceller;
        EXPECT_THAT(canceller.list("cancel Job=cancelled.1"),
                    testing::ElementsAre("2001 Job \"cancelled.1\" marked to be canceled.\n"));
        end = job.end_line();
        const std::chrono::duration<double> passed = std::chrono::steady_clock::now() - start;
        EXPECT_FALSE(job.has_message("Read error")) << "nothing is wrong with the file";
        EXPECT_FALSE(job.has_message("Data record error")) << "nor with the volume";
        // `canceller` lives until the function returns, so its connection would still be open
        // during the idle check.
        canceller.peer->close();
        EXPECT_TRUE(daemon_is_idle());
        return passed.count();
    }
};

TEST_F(Cancel, BetweenTwoCommands) {
    EXPECT_THAT(cancel_while([](Director&) {}), StartsWith("2800 End Job TermCode=65 "));
}

TEST_F(Cancel, WaitingUntilAnotherJobHasEnded) {
    Director other;
    other.set_up_job(19, "other.1");
    Director job;
    // Sent without waiting for an answer, since `other` holds the only place. The loop below waits
    // until the job has a record, for a cancel that comes earlier would find no such job. At the
    // end `other` is asked once more, to show that the cancel met only the job it named.
    job.peer->send("JobId=20 ParentJobId=0 Job=waits.1 SDid=1 SDtime=1700000000 Authorization=" + std::string(JOB_KEY));
    while (!JcrRef(get_jcr_by_full_name("waits.1"))) usleep(1000);
    Director canceller;
    canceller.list("cancel Job=waits.1");
    EXPECT_THAT(job.end_line(5), StartsWith("2800 End Job TermCode=65 "));
    EXPECT_EQ(other.ask("level = full"), "2000 OK level\n");
}

TEST_F(Cancel, WaitingForTheStorageDaemonToCall) {
    // With port=0 the job has nowhere to call, and waits for the storage daemon to do so.
    EXPECT_THAT(cancel_while([](Director& job) { job.peer->send("storage address=x port=0 ssl=0\n"); }),
                StartsWith("2800 End Job TermCode=65 "));
}

TEST_F(Cancel, WaitingForTheLoginOfTheStorageDaemon) {
    StorageDaemon storage; // accepts and says nothing
    EXPECT_THAT(cancel_while([&](Director& job) {
                    job.peer->send("storage address=127.0.0.1 port=" + std::to_string(storage.port) + " ssl=0\n");
                }),
                StartsWith("2800 End Job TermCode=65 "));
}

TEST_F(Cancel, BetweenTwoAttemptsToConnect) {
    const HeldPort silent;
    EXPECT_THAT(cancel_while([&](Director& job) {
                    job.peer->send("storage address=127.0.0.1 port=" + std::to_string(silent.number) + " ssl=0\n");
                }),
                StartsWith("2800 End Job TermCode=65 "));
}

// A full queue in front of a listener keeps further connections waiting, as a host that drops packets does.
TEST_F(Cancel, Connecting) {
    // The port stays zero, so bind lets the system choose a free one, and getsockname has to come
    // after it to learn the number that the job is told.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof(address);
    int listener = socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), length), 0);
    ASSERT_EQ(listen(listener, 0), 0);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    int fillers[4];
    for (int& filler : fillers) {
        // Non-blocking, because the queue has no room for all four: a blocking connect would hold
        // up the test itself. They stay open until the job has been cancelled, since the queue
        // must be full when the job connects.
        filler = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
        connect(filler, reinterpret_cast<sockaddr*>(&address), length);
    }
    EXPECT_THAT(cancel_while([&](Director& job) {
                    job.peer->send("storage address=127.0.0.1 port=" + std::to_string(ntohs(address.sin_port)) +
                                   " ssl=0\n");
                }),
                StartsWith("2800 End Job TermCode=65 "));
    for (int filler : fillers) close(filler);
    close(listener);
}

TEST_F(Cancel, WhileAProgramRuns) {
    EXPECT_THAT(cancel_while([](Director& job) {
                    job.peer->send("fileset vss=0\n");
                    job.peer->send("I\n");
                    // The program's output is read as a list of names. It gives one, then sleeps
                    // for a minute without closing its output, so the job is in the middle of
                    // reading when the cancel comes.
                    job.peer->send("F |sh -c \"echo /etc; sleep 60; echo\"\n");
                    job.peer->signal(BNET_EOD);
                }),
                StartsWith("2800 End Job TermCode=65 "));
    // An octal escape takes three digits at most, so "\00160" is the byte 1 followed by "60". The
    // byte stands for the space in "sleep 60".
    EXPECT_THAT(cancel_while([](Director& job) { job.peer->send("RunBeforeJob sleep\00160"); }),
                StartsWith("2800 End Job TermCode=65 "));
}

// --- While data flow ------------------------------------------------------------------------------------------------

class CancelData : public Cancel {
protected:
    // The storage daemon's end of a job that is set up now; it answers `answers` to as many commands and then nothing.
    std::unique_ptr<Peer> start(Director& job, const std::string& command, const std::vector<std::string>& answers) {
        // On a thread of its own, because both sides have to act at once: the daemon calls the
        // storage daemon before it answers the director, and take_job must be there to accept the
        // call.
        auto session = std::async(std::launch::async, [&] { return storage.take_job(); });
        EXPECT_EQ(job.connect_storage(storage.port), "2000 OK storage\n");
        auto sd = session.get();
        job.peer->send(command);
        for (const std::string& answer : answers) {
            // One command is taken for each answer, and signal 0 means that it was a text. With
            // fewer answers than the job has commands, it stays waiting at the one that got none.
            EXPECT_EQ(sd->receive().signal, 0);
            sd->send(answer);
        }
        return sd;
    }
    std::string cancel_backup(const std::string& name, const std::vector<std::string>& answers) {
        return cancel_while([&](Director& job) {
            EXPECT_EQ(job.send_fileset({"I", "O r", "N", "F " + name, "N"}), "2000 OK include\n");
            sd = start(job, "backup FileIndex=0\n", answers);
        });
    }
    std::string cancel_restore(const std::vector<std::string>& records) {
        // The records go out as soon as the data channel is open. What is missing from them
        // decides where the job waits: no header at all, or a header without its data.
        return cancel_while([&](Director& job) {
            sd = start(job, "restore files=1 replace=a prelinks=0 pluginoptions= where=" + tree.root + "\n",
                       {"3000 OK open ticket = 1\n", "3000 OK data\n"});
            for (const std::string& record : records) sd->send(record);
        });
    }

    const std::vector<std::string> append = {"3000 OK open ticket = 1\n", "3000 OK data\n"};
    TemporaryTree tree;
    StorageDaemon storage;
    // A member, so that the connection outlives the function that set it up. Were it closed there,
    // the job would end because its peer has gone and not because of the cancel.
    std::unique_ptr<Peer> sd;
};

TEST_F(CancelData, ReadingAFifoThatNobodyWrites) {
    mkfifo((tree / "fifo").c_str(), 0600);
    EXPECT_THAT(cancel_backup(tree / "fifo", append), StartsWith("2800 End Job TermCode=65 "));

    // Opened for reading and writing, which on Linux doesn't wait for another end. The job now has
    // a writer and waits for data, where in the first case there was nobody at the other end.
    std::fstream writer(tree / "fifo"); // holds it open and writes nothing
    EXPECT_THAT(cancel_backup(tree / "fifo", append), StartsWith("2800 End Job TermCode=65 "));
}

TEST_F(CancelData, SendingToAStorageDaemonThatHasStoppedReading) {
    tree.file("large", "x");
    // Resizing makes one hole of it, so the gigabyte takes next to no disk space. It is far more
    // than the socket buffers hold, and nothing reads them once the two answers are given.
    std::filesystem::resize_file(tree / "large", 1'000'000'000);
    EXPECT_THAT(cancel_backup(tree / "large", append), StartsWith("2800 End Job TermCode=65 "));
}

TEST_F(CancelData, WaitingForAnAnswerOfTheStorageDaemon) {
    // Without answers the job hangs at its first command. With both, the small file fits into the
    // buffers and the job gets as far as the answer that should follow the data.
    EXPECT_THAT(cancel_backup(tree.file("f"), {}), StartsWith("2800 End Job TermCode=65 "));
    EXPECT_THAT(cancel_backup(tree.file("f"), append), StartsWith("2800 End Job TermCode=65 "));
}

TEST_F(CancelData, WaitingForRecords) {
    EXPECT_THAT(cancel_restore({}), StartsWith("2800 End Job TermCode=65 "));
    EXPECT_THAT(cancel_restore({"rechdr 1 1 1 1 100"}), StartsWith("2800 End Job TermCode=65 "));
}

// The next restore may be told to bring only what is missing or older.
TEST_F(CancelData, InTheMiddleOfARestoredFile) {
    using namespace std::string_literals;
    // Looks through the descriptors of this process, which are the daemon's too. The data can be
    // read through /proc/self/fd even if no folder has an entry for the file. A descriptor may be
    // closed between the listing and read_symlink; the error code then leaves the name empty,
    // which matches nothing.
    const auto is_half_there = [&] { // without a name
        for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd")) {
            std::error_code closed;
            const std::string name = read_symlink(file, closed);
            if (name.starts_with(tree.root) && file.is_regular_file() && read_file(file.path()) == "half") return true;
        }
        return false;
    };
    // The suffix keeps the zero bytes inside the text, so record.size() in the header below counts
    // them. "\0000" is one zero byte and then the digit 0.
    const std::string record = "1 3 /f\0A A IGk B A A A Z A A A A A A A C\0\0\0000\0"s;
    EXPECT_THAT(cancel_while([&](Director& job) {
                    sd = start(job, "restore files=1 replace=a prelinks=0 pluginoptions= where=" + tree.root + "\n",
                               {"3000 OK open ticket = 1\n", "3000 OK data\n"});
                    for (const std::string& text :
                         {"rechdr 1 1 1 1 " + std::to_string(record.size()), record, "rechdr 1 1 1 2 4"s, "half"s}) {
                        sd->send(text);
                    }
                    // Cancels no sooner than the four bytes have been written, and gives up after
                    // 6000 waits of 10 ms, which is a minute. Without it the job might be
                    // cancelled before there is a half file to clear away.
                    for (int i = 0; i < 6000 && !is_half_there(); i++) usleep(10'000);
                    EXPECT_TRUE(is_half_there());
                }),
                StartsWith("2800 End Job TermCode=65 "));
    // The one entry is the root itself, so nothing of the half file has stayed.
    EXPECT_EQ(describe_tree(tree.root).size(), 1u);
}

TEST_F(CancelData, RestoringIntoAFifoThatNobodyReads) {
    using namespace std::string_literals;
    const std::string record = "1 17 /fifo\0A A BGA B A A A A A A A A A A A C\0\0\0000\0"s;
    EXPECT_THAT(cancel_restore({"rechdr 1 1 1 1 " + std::to_string(record.size()), record}),
                StartsWith("2800 End Job TermCode=65 "));
}

// Nobody can send an end line to a director that doesn't read; the thread must come back all the same.
TEST_F(Cancel, SendingToADirectorThatHasStoppedReading) {
    Director job;
    job.set_up_job(21, "unread.1");
    // Each line has 40 digits and a newline, so 300,000 lines are 12.3 MB of output for a director
    // that reads none of it. The spaces become bytes of value 1 below, which keeps the command
    // together as one argument.
    std::string command = "sh -c \"yes 0123456789012345678901234567890123456789 | head -n 300000\"";
    for (char& c : command) c = c == ' ' ? 1 : c;
    job.peer->send("RunBeforeJob " + command);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    Director canceller;
    canceller.list("cancel Job=unread.1");
    canceller.peer->close();
    EXPECT_TRUE(daemon_is_idle());
}

TEST_F(Cancel, UnknownJobs) {
    Director director;
    EXPECT_THAT(director.list("cancel Job=nobody.1"), testing::ElementsAre("2901 Job nobody.1 not found.\n"));
    EXPECT_THAT(director.list("cancel Job=*Director*"), testing::ElementsAre("2901 Job *Director* not found.\n"));
    EXPECT_THAT(director.list("cancel it"), testing::ElementsAre("2902 Error scanning cancel command.\n"));
}

// --- Peers that go --------------------------------------------------------------------------------------------------

TEST_F(Cancel, HeartbeatsKeepTheDirectorsConnectionAlive) {
    Director job;
    job.set_up_job(22, "heartbeat.1");
    JcrRef record(get_jcr_by_full_name("heartbeat.1"));
    double fastest = 60;
    for (int i = 0; i < 5 && fastest > 0.3; i++) { // a busy machine may be late
        start_dir_heartbeat(fd(record.get()));
        EXPECT_EQ(job.peer->receive().signal, BNET_HEARTBEAT);
        EXPECT_EQ(job.peer->receive().signal, BNET_HEARTBEAT);
        // Only the stopping is timed, right after a beat, when nearly a whole second is left until
        // the next. A thread that slept this out would need far more than the 0.3 seconds allowed.
        // The best of up to five attempts counts.
        const auto start = std::chrono::steady_clock::now();
        stop_dir_heartbeat(fd(record.get()));
        fastest = std::min(fastest, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    EXPECT_LT(fastest, 0.3) << "it waits for the next heartbeat";
    EXPECT_EQ(job.ask("level = full"), "2000 OK level\n");
}

TEST_F(Cancel, AJobWithoutHeartbeatsEndsToo) {
    Director job;
    job.set_up_job(25, "silent.1");
    JcrRef record(get_jcr_by_full_name("silent.1"));
    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    // dup returns the lowest free descriptor. If that is 12, then 0 to 11 are in use, and a limit
    // of 12 leaves no number for a new one. The old limit comes back right after the start has
    // failed, and stopping what was never started must still return.
    const int next = dup(0);
    close(next);
    const rlimit no_more = {static_cast<rlim_t>(next), before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &no_more);
    start_dir_heartbeat(fd(record.get()));
    setrlimit(RLIMIT_NOFILE, &before);
    stop_dir_heartbeat(fd(record.get()));
    EXPECT_EQ(job.ask("level = full"), "2000 OK level\n");
    EXPECT_TRUE(job.has_message("Cannot start the heartbeat thread. ERR=Too many open files"));
}

TEST_F(Cancel, AStorageDaemonThatDiesFailsTheJob) {
    StorageDaemon storage;
    Director job;
    job.set_up_job(23, "orphan.1");
    auto session = std::async(std::launch::async, [&] { return storage.take_job(); });
    ASSERT_EQ(job.connect_storage(storage.port), "2000 OK storage\n");
    auto sd = session.get();
    JcrRef record(get_jcr_by_full_name("orphan.1"));
    // The monitor passes the heartbeat on to the director and takes no offence at a text it
    // doesn't know. Only the closed connection ends the job, which the check of the record in
    // between shows.
    start_heartbeat_monitor(fd(record.get()));
    sd->signal(BNET_HEARTBEAT);
    sd->send("a word of the storage daemon");
    EXPECT_EQ(job.peer->receive().signal, BNET_HEARTBEAT);
    EXPECT_FALSE(record->is_job_canceled());
    sd->close();
    EXPECT_THAT(job.end_line(), StartsWith("2800 End Job TermCode=102 "));
    stop_heartbeat_monitor(fd(record.get()));
    // The reference would keep the job's record in existence, so it is dropped before the idle
    // check.
    record.reset();
    EXPECT_TRUE(daemon_is_idle());
}

// Nobody else would end it: the storage daemon may be waiting as well, or hang.
TEST_F(CancelData, ADirectorThatGoesEndsAJobThatWaits) {
    // Without heartbeats no failing write tells the daemon that its director has gone; it has to
    // notice in another way. Leaving an inner block destroys the Director, while `sd` stays open
    // as a member, so the storage side gives the job no reason to end. The old interval is put
    // back for the tests that follow.
    const utime_t interval = std::exchange(me->heartbeat_interval, 0);
    mkfifo((tree / "fifo").c_str(), 0600);
    {
        Director job;
        job.set_up_job(26, "left.1");
        EXPECT_EQ(job.send_fileset({"I", "O r", "N", "F " + (tree / "fifo"), "N"}), "2000 OK include\n");
        sd = start(job, "backup FileIndex=0\n", append);
    }
    EXPECT_TRUE(daemon_is_idle(20)) << "a backup";
    {
        Director job;
        job.set_up_job(27, "left.2");
        sd = start(job, "restore files=1 replace=a prelinks=0 pluginoptions= where=" + tree.root + "\n", append);
    }
    EXPECT_TRUE(daemon_is_idle(20)) << "a restore";
    me->heartbeat_interval = interval;
}

TEST_F(Cancel, AJobWhoseDirectorHasGoneIsAFailedOne) {
    {
        Director job;
        job.set_up_job(24, "lonely.1");
        // The record is made to look like a backup that has ended well before the director goes,
        // and the history must call it failed all the same. Each reference lasts for one
        // statement, so the test doesn't hold up the end of the job.
        JcrRef(get_jcr_by_full_name("lonely.1"))->setJobType(JT_BACKUP);
        JcrRef(get_jcr_by_full_name("lonely.1"))->setJobStatus(JS_TERMINATED);
    }
    ASSERT_TRUE(daemon_is_idle());
    Director director;
    EXPECT_THAT(director.list(".status last"), testing::Contains(HasSubstr("JobId=24 JobStatus=f ")));
}
