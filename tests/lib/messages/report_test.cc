// Messages on their way to logs, mails and operators.
#include "lib/messages/report.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <sstream>
#include <thread>

#include "lib/job/jcr.h"
#include "lib/messages/deliver.h"
#include "lib/messages/mail.h"
#include "lib/net/socket.h"

// The system log, in place of the machine's.
static std::mutex log_mutex;
// system_log holds the records one after the other, each in brackets, so that a test sees where
// one ends and the next begins. Take log_mutex to add to it, as messages may come from several
// threads.
static std::string system_log, log_identity;
// A definition in the program itself takes precedence over the C library's, so the code under test
// calls this one. Text beyond 5999 characters is cut by vsnprintf.
extern "C" void syslog(int, const char* format, ...) {
    char text[6000];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    std::lock_guard lock(log_mutex);
    system_log += std::string("[") + text + "]";
}
extern "C" void openlog(const char* identity, int, int) {
    log_identity = identity;
}

namespace {

// Gives an empty string for a file that doesn't exist, which the tests use to check that nothing
// was delivered.
std::string read_file(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

// Gives each test a folder of its own and a daemon named "tester". A test creates its job with
// job() and ends it with end_job(), or leaves that to TearDown; many deliveries, such as mails,
// happen only at that end.
class Report : public testing::Test {
protected:
    void SetUp() override {
        char pattern[] = "/tmp/reportXXXXXX";
        folder_ = mkdtemp(pattern);
        // Points into folder_, which therefore must not change until TearDown resets the pointer.
        // Name and directory are set before init_msg because the files for pending mail are
        // created in this directory and begin with the name.
        working_directory = folder_.c_str();
        my_name_is(0, nullptr, "tester");
        init_msg(nullptr, nullptr);
        signal(SIGPIPE, SIG_IGN); // as in every daemon
    }
    void TearDown() override {
        // The job goes first: its end can still deliver messages, which needs the folder and the
        // database callbacks.
        if (jcr_) free_jcr(jcr_);
        p_sql_query = nullptr;
        p_sql_escape = nullptr;
        working_directory = nullptr;
        if (system(("rm -rf " + folder_).c_str()) != 0) FAIL();
    }

    std::string path(const char* name) { return folder_ + "/" + name; }

    // A job whose messages of these types go to the destination. The command stands below that in the resource.
    JCR* job(int dest_code, const char* where, std::initializer_list<int> types, const char* command = nullptr) {
        MSGS configured{};
        for (int type : types) {
            add_msg_dest(&configured, dest_code, type, where, nullptr);
        }
        (dest_code == MD_OPERATOR ? configured.operator_cmd : configured.mail_cmd) = const_cast<char*>(command);
        return job(configured);
    }
    // The destinations are freed right after init_msg while the job goes on delivering, so the job
    // doesn't depend on them. The caller's resource comes back with an empty chain and must be
    // filled again before another use.
    JCR* job(MSGS& configured) {
        jcr_ = new_jcr<JCR>(nullptr);
        jcr_->JobId = 7;
        strcpy(jcr_->Job, "Nightly.2014-05-01_10.00.05_07");
        init_msg(jcr_, &configured);
        while (DEST* d = configured.dest_chain) {
            // The next pointer is saved before its owner is freed.
            configured.dest_chain = d->next;
            if (d->where) bfree(d->where);
            if (d->mail_cmd) bfree(d->mail_cmd);
            bfree(d);
        }
        return jcr_;
    }
    void end_job() {
        free_jcr(jcr_);
        // Keeps TearDown from freeing the job a second time.
        jcr_ = nullptr;
    }

    std::string folder_;
    JCR* jcr_ = nullptr;
};

// With this time a line starts at the daemon's name, without a date, so that whole files can be
// compared. Tests that pass 0 search for parts of a line instead.
constexpr int NO_TIME = 1;

TEST_F(Report, PrefixAndEffectOfEachType) {
    // The counts are running totals of one job. M_ERROR raises JobErrors to 1, and the security
    // and fatal messages after it leave it there; a fatal one shows in the status instead.
    struct {
        int type;
        const char* line;
        uint32_t errors, warnings;
        int status;
    } const cases[] = {
        {M_INFO, "tester JobId 7: text\n", 0, 0, JS_CREATED},
        {M_WARNING, "tester JobId 7: Warning: text\n", 0, 1, JS_CREATED},
        {M_ERROR, "tester JobId 7: Error: text\n", 1, 1, JS_CREATED},
        {M_SECURITY, "tester JobId 7: Security violation: text\n", 1, 1, JS_CREATED},
        {M_FATAL, "tester JobId 7: Fatal error: text\n", 1, 1, JS_FATAL_ERROR},
    };
    JCR* jcr = job(MD_FILE, path("log").c_str(), {M_INFO, M_WARNING, M_ERROR, M_SECURITY, M_FATAL});
    std::string log;
    for (const auto& c : cases) {
        Jmsg(jcr, c.type, NO_TIME, "%s\n", "text");
        // The file is compared with all lines so far, so a message written twice or out of order
        // fails as well.
        log += c.line;
        EXPECT_EQ(read_file(path("log")), log); // at once, not when a buffer is full
        EXPECT_EQ(jcr->JobErrors, c.errors);
        EXPECT_EQ(jcr->JobWarnings, c.warnings);
        EXPECT_EQ(jcr->getJobStatus(), c.status);
    }
    // From here on messages are dropped before they are counted, so JobErrors stays 1.
    jcr->stop_scripts = true;
    Jmsg(jcr, M_ERROR, NO_TIME, "dropped\n");
    EXPECT_EQ(jcr->JobErrors, 1u);
    EXPECT_EQ(read_file(path("log")), log);
}

// A job whose messages nobody collects must not end as a good one for that reason.
TEST_F(Report, FailuresCountWithoutReaders) {
    // The job takes M_INFO alone, so neither failure has a destination. The error must still be
    // counted and the fatal one must still set the status.
    JCR* jcr = job(MD_FILE, path("log").c_str(), {M_INFO});
    EXPECT_FALSE(message_wanted(jcr, M_FATAL));
    EXPECT_TRUE(message_wanted(jcr, M_INFO));
    Jmsg(jcr, M_ERROR, 0, "lost\n");
    Jmsg(jcr, M_FATAL, 0, "lost\n");
    EXPECT_EQ(jcr->JobErrors, 1u);
    EXPECT_EQ(jcr->getJobStatus(), JS_FATAL_ERROR);
    EXPECT_EQ(read_file(path("log")), "");
}

TEST_F(Report, QueuedMessagesComeFirst) {
    JCR* jcr = job(MD_FILE, path("log").c_str(), {M_INFO, M_ERROR});
    Qmsg(jcr, M_ERROR, 0, "first %s\n", std::string(2000, 'x').c_str());
    // Joined at once, which fixes the order: this message is queued after the first and before the
    // third.
    std::thread([&] { Qmsg(jcr, M_INFO, 0, "second\n"); }).join();
    EXPECT_EQ(read_file(path("log")), "");
    EXPECT_EQ(jcr->JobErrors, 1u); // the job's status may be read before the next message
    // Delivers what is queued before its own text. The queued error was counted when it was queued
    // and must not be counted again now.
    Jmsg(jcr, M_INFO, NO_TIME, "third\n");
    EXPECT_EQ(jcr->JobErrors, 1u);
    Qmsg(jcr, M_INFO, 0, "last\n");
    // No further message follows the last queued one, so the job's end has to deliver it.
    end_job();
    std::string log = read_file(path("log"));
    size_t first = log.find("Error: first " + std::string(2000, 'x') + "\n");
    ASSERT_NE(first, std::string::npos);
    EXPECT_LT(first, log.find("JobId 7: second\n"));
    EXPECT_LT(log.find("JobId 7: second\n"), log.find("JobId 7: third\n"));
    EXPECT_LT(log.find("JobId 7: third\n"), log.find("JobId 7: last\n"));
    EXPECT_NE(log.find("JobId 7: last\n"), std::string::npos);
}

// The catalog is slow and fails. Whoever queues meanwhile isn't held up, and the report of the failure doesn't come
// back to the catalog.
TEST_F(Report, DeliveryBlocksNobody) {
    // Static, because the callbacks are plain function pointers and their lambdas can't capture
    // anything.
    static JCR* jcr;
    static std::string stored;
    static int statements;
    jcr = job(MD_CATALOG, nullptr, {M_INFO, M_ERROR});
    // Neither callback uses the connection, so any address will do.
    jcr->db = reinterpret_cast<B_DB*>(this);
    stored.clear();
    statements = 0;
    p_sql_escape = [](JCR*, B_DB*, char* output, const char* input, int length) {
        memcpy(output, input, static_cast<size_t>(length));
        return true;
    };
    p_sql_query = [](JCR*, const char* statement) {
        statements++;
        stored = statement;
        // Joined inside the callback: if Qmsg waited for a lock that is held during delivery, the
        // test would hang here.
        std::thread([] { Qmsg(jcr, M_INFO, 0, "from another thread\n"); }).join();
        // Reports a failure from within the delivery itself, as a database layer would. If this
        // message went to the catalog too, statements would exceed 1 after the first dequeue.
        Jmsg(jcr, M_ERROR, 0, "the statement failed\n");
        // The first statement fails, the second succeeds.
        return statements > 1;
    };
    Qmsg(jcr, M_INFO, 0, "queued\n");
    testing::internal::CaptureStdout();
    dequeue_messages(jcr);
    std::string output = testing::internal::GetCapturedStdout();
    // The pass handles what was queued when it began. The other thread's message stays for the
    // next pass, which makes the second statement.
    EXPECT_EQ(statements, 1);
    dequeue_messages(jcr); // what came meanwhile
    EXPECT_NE(output.find("Message delivery ERROR: Msg delivery error: Unable to store data in database."),
              std::string::npos);
    EXPECT_EQ(statements, 2);
    // The time is quoted and begins with the century of the year, hence the '20 at the end of the
    // pattern.
    EXPECT_EQ(stored.find("INSERT INTO Log (JobId, Time, LogText) VALUES (7,'20"), 0u) << stored;
    EXPECT_NE(stored.find("'tester JobId 7: from another thread\n')"), std::string::npos) << stored;
    // The second statement has queued another message. This callback queues nothing, so the job's
    // end doesn't start the same round again.
    p_sql_query = [](JCR*, const char*) { return true; };
    jcr->db = nullptr;
}

TEST_F(Report, MailDependsOnTheEnd) {
    // Warnings count as success: they suppress the mail on error and allow the one on success. A
    // canceled job is no success.
    struct {
        int dest_code;
        int status;
        bool mailed;
    } const cases[] = {
        {MD_MAIL, JS_TERMINATED, true},
        {MD_MAIL, JS_FATAL_ERROR, true},
        {MD_MAIL_ON_ERROR, JS_TERMINATED, false},
        {MD_MAIL_ON_ERROR, JS_WARNINGS, false},
        {MD_MAIL_ON_ERROR, JS_ERROR_TERMINATED, true},
        {MD_MAIL_ON_SUCCESS, JS_WARNINGS, true},
        {MD_MAIL_ON_SUCCESS, JS_CANCELED, false},
    };
    for (const auto& c : cases) {
        std::string mail = path("mail");
        // %r becomes the recipient, here a path, and %n the job's name without its date, so the
        // mail ends up in "mail.Nightly".
        JCR* jcr = job(c.dest_code, mail.c_str(), {M_INFO}, "/bin/cp /dev/stdin %r.%n");
        Jmsg(jcr, M_INFO, NO_TIME, "one\n");
        Jmsg(jcr, M_INFO, NO_TIME, "two\n");
        struct stat status;
        POOL_MEM pattern;
        // While the job runs, its text is collected in a file in the working directory.
        ASSERT_EQ(system(("ls " + folder_ + "/tester.Nightly*.mail > /dev/null").c_str()), 0);
        // The status has to be set before the end, which is when it is decided whether to mail.
        jcr->forceJobStatus(c.status);
        end_job();
        mail += ".Nightly";
        // cp rewrites its target, so finding both lines there shows that they came in one mail.
        EXPECT_EQ(read_file(mail), c.mailed ? "tester JobId 7: one\ntester JobId 7: two\n" : "")
            << c.dest_code << " " << static_cast<char>(c.status);
        unlink(mail.c_str());
        // The collected text must be gone whether it was mailed or not. ls fails when the pattern
        // matches nothing.
        EXPECT_NE(system(("ls " + folder_ + "/*.mail > /dev/null 2>&1").c_str()), 0);
        EXPECT_NE(stat(mail.c_str(), &status), 0);
    }
}

TEST_F(Report, TheDaemonsMailDoesntWaitForItsEnd) {
    // The daemon has no end of a job to wait for, so its mail goes out after a delay, which the
    // test sets to none.
    daemon_mail_delay = 0;
    MSGS configured{};
    add_msg_dest(&configured, MD_MAIL, M_ERROR, path("mail").c_str(), "/bin/cp /dev/stdin %r");
    init_msg(nullptr, &configured);

    // Without room for a thread the mail waits for the next message.
    pthread_attr_t usual, huge;
    pthread_getattr_default_np(&usual);
    pthread_attr_init(&huge);
    // A stack of 2^50 bytes doesn't fit in the address space, so creating a thread with the
    // default attributes fails until the usual ones are restored.
    pthread_attr_setstacksize(&huge, size_t{1} << 50);
    ASSERT_EQ(pthread_setattr_default_np(&huge), 0);
    testing::internal::CaptureStdout();
    EMSG(M_ERROR, -1, "early\n");
    EXPECT_NE(testing::internal::GetCapturedStdout().find("mail waits for its next message"), std::string::npos);
    ASSERT_EQ(pthread_setattr_default_np(&usual), 0);

    for (const char* text : {"first\n", "second\n"}) {
        EMSG(M_ERROR, -1, "%s", text);
        // The mail is sent in the background, so the test polls for up to 3000 times 10 ms, or 30
        // seconds.
        for (int i = 0; i < 3000 && !read_file(path("mail")).ends_with(text); i++) usleep(10000);
        EXPECT_TRUE(read_file(path("mail")).ends_with(std::string("tester: ERROR: ") + text))
            << read_file(path("mail"));
        // The first mail also carries the text that had to wait. The second replaces the file and
        // must not repeat it.
        EXPECT_EQ(read_file(path("mail")).find("early") != std::string::npos, text[0] == 'f');
    }
    bfree(configured.dest_chain->where);
    bfree(configured.dest_chain->mail_cmd);
    bfree(configured.dest_chain);
    term_msg(); // waits for the mails' end
    EXPECT_NE(system(("ls " + folder_ + "/*.mail > /dev/null 2>&1").c_str()), 0);
    // Gives the daemon a fresh record after term_msg, for TearDown and the tests that follow.
    init_msg(nullptr, nullptr);
}

// A mail program may leave another one running that has its output open, and the job ends all the same.
TEST_F(Report, MailProgramsMayLeaveOthersRunning) {
    // The subshell in the background inherits the program's output and keeps it open while it
    // waits for a line from the fifo. Opening the fifo with <> doesn't block, as it serves as both
    // reader and writer. If end_job read the output until its end, it would hang.
    std::string command =
        "/bin/sh -c \"cat > " + path("mail") + "; echo queued; ( read x ) <> " + path("fifo") + " &\"";
    ASSERT_EQ(mkfifo(path("fifo").c_str(), 0600), 0);
    JCR* jcr = job(MD_MAIL, "somebody", {M_INFO}, command.c_str());
    Jmsg(jcr, M_INFO, NO_TIME, "text\n");
    testing::internal::CaptureStdout();
    end_job();
    EXPECT_NE(testing::internal::GetCapturedStdout().find("Message delivery ERROR: Mail prog: queued\n"),
              std::string::npos);
    EXPECT_EQ(read_file(path("mail")), "tester JobId 7: text\n");
    // Gives the process left behind its line, so that it ends.
    std::ofstream(path("fifo")) << "end\n";
}

// Messages that a full disk swallows are missing in the mail, which says so; somebody has to hear of it.
TEST_F(Report, LostMessagesAreReported) {
    // By default this signal ends the process when a file passes its limit. Ignored, it lets the
    // write fail with EFBIG, whose text is "File too large".
    signal(SIGXFSZ, SIG_IGN);
    rlimit before, small;
    getrlimit(RLIMIT_FSIZE, &before);
    small = before;
    // Lowers just the soft limit, which may be raised again afterwards without privileges. The
    // message of 2000 characters can't fit in 1000 bytes.
    small.rlim_cur = 1000;
    init_console_msg(folder_.c_str());
    for (int dest_code : {MD_MAIL, MD_APPEND, MD_CONSOLE}) {
        JCR* jcr = job(dest_code, path("log").c_str(), {M_INFO}, "/bin/cp /dev/stdin %r");
        testing::internal::CaptureStdout();
        // The limit holds for the whole process, so it is in force for this one message and lifted
        // before the job's end has to write its mail.
        setrlimit(RLIMIT_FSIZE, &small);
        Jmsg(jcr, M_INFO, NO_TIME, "%s\n", std::string(2000, 'x').c_str());
        setrlimit(RLIMIT_FSIZE, &before);
        std::string output = testing::internal::GetCapturedStdout();
        EXPECT_NE(output.find("Msg delivery error: write to " + folder_), std::string::npos) << dest_code;
        EXPECT_NE(output.find("ERR=File too large\n"), std::string::npos) << output;
        end_job();
        // cp writes the mail to "log", notice first. The appended file has the same path but gets
        // no notice, and the console's text goes to another file, so "log" is missing there and
        // reads as empty.
        const bool is_told = read_file(path("log")).starts_with("Messages are missing here: ");
        EXPECT_EQ(is_told, dest_code == MD_MAIL);
        std::filesystem::remove(path("log"));
    }
    console_msg_pending = false;

    ASSERT_EQ(mkfifo(path("unread").c_str(), 0600), 0);
    JCR* jcr = job(MD_APPEND, path("unread").c_str(), {M_INFO});
    testing::internal::CaptureStdout();
    Jmsg(jcr, M_INFO, NO_TIME, "nobody reads this\n");
    // Opening a fifo for writing without blocking fails with ENXIO while there is no reader. A
    // blocking open would hang the job here.
    EXPECT_NE(testing::internal::GetCapturedStdout().find("ERR=No such device or address\n"), std::string::npos);

    // O_NONBLOCK also lets this open return before there is a writer.
    const int reader = open(path("unread").c_str(), O_RDONLY | O_NONBLOCK); // it is busy while much comes
    const std::string line(1000, 'x');
    // These are over 300000 bytes, more than the 65536 a Linux pipe holds by default, and nothing
    // is read until the job has ended. The messages must neither block the job nor get lost.
    for (int i = 0; i < 300; i++) Jmsg(jcr, M_INFO, NO_TIME, "%s\n", line.c_str());
    end_job();
    // Room to spare: 300 lines with a prefix of 16 characters, 1000 x and a line end make 305100
    // bytes.
    std::string received(1000000, 0);
    size_t size = 0;
    for (ssize_t count; (count = read(reader, received.data() + size, received.size() - size)) > 0;) size += count;
    close(reader);
    // The prefix contains no x, so the count covers the messages' text alone.
    EXPECT_EQ(std::count(received.begin(), received.end(), 'x'), 300000);
}

TEST_F(Report, OperatorsGetEachMessageAtOnce) {
    // The command runs once for each message, and tee -a keeps the earlier text. The file is
    // checked right after Jmsg, so Jmsg has to wait for the program's end.
    JCR* jcr = job(MD_OPERATOR, path("operator").c_str(), {M_MOUNT}, "/usr/bin/tee -a %r");
    for (int i = 1; i <= 2; i++) {
        Jmsg(jcr, M_MOUNT, NO_TIME, "mount %d\n", i);
        EXPECT_EQ(read_file(path("operator")),
                  i == 1 ? "tester JobId 7: mount 1\n" : "tester JobId 7: mount 1\ntester JobId 7: mount 2\n");
    }
    end_job();
    // Exits with 1 without reading its input. The report shows the command with the recipient
    // filled in.
    jcr = job(MD_OPERATOR, "nobody", {M_MOUNT}, "/bin/false %r");
    testing::internal::CaptureStdout();
    Jmsg(jcr, M_MOUNT, NO_TIME, "lost\n");
    EXPECT_NE(testing::internal::GetCapturedStdout().find("Operator mail program terminated in error.\n"
                                                          "CMD=/bin/false nobody\nERR=Child exited with code 1"),
              std::string::npos);
}

TEST_F(Report, SystemLogTakesOneRecordForEachLine) {
    JCR* jcr = job(MD_SYSLOG, nullptr, {M_INFO});
    system_log.clear();
    Jmsg(jcr, M_INFO, 0, "one\n%s\nlast", std::string(2000, 'x').c_str());
    // A record keeps its line end, but a long line is cut to 1023 characters and the rest of it is
    // left out. The last line needs no line end to be sent.
    EXPECT_EQ(system_log, "[tester JobId 7: one\n][" + std::string(1023, 'x') + "][last]");
    system_log.clear();
    Qmsg(nullptr, M_INFO, 0, "of no job\n"); // has nowhere else to go
    EXPECT_EQ(system_log, "[of no job\n]");
    initFtslog();
    // This isn't the name given to my_name_is but one of 15 characters, the longest that Linux
    // keeps as a process's command name.
    EXPECT_EQ(log_identity, "lib_messages_re");
}

TEST_F(Report, TheDaemonsFilesOpenAgain) {
    MSGS configured{};
    add_msg_dest(&configured, MD_FILE, M_INFO, path("daemon").c_str(), nullptr);
    init_msg(nullptr, &configured);
    EMSG(M_INFO, 0, "first\n");
    // MD_FILE starts its file anew whenever it is opened, so closing here makes the second message
    // wipe out the first.
    close_msg(nullptr);
    EMSG(M_INFO, 0, "second\n");
    std::string log = read_file(path("daemon"));
    EXPECT_EQ(log.find("first"), std::string::npos);
    EXPECT_NE(log.find(" tester: second\n"), std::string::npos);

    ASSERT_EQ(rename(path("daemon").c_str(), path("yesterday").c_str()), 0); // as a log is rotated
    EMSG(M_INFO, 0, "third\n");
    // The renamed file is unchanged: the third message went to a new file under the old name,
    // without a call to close_msg.
    EXPECT_EQ(read_file(path("yesterday")), log);
    EXPECT_TRUE(read_file(path("daemon")).ends_with(" tester: third\n"));
    bfree(configured.dest_chain->where);
    bfree(configured.dest_chain);
    init_msg(nullptr, nullptr);
}

TEST_F(Report, FilesAreRewrittenOrAppended) {
    for (int round = 0; round < 2; round++) {
        // Filled anew in each round, since job() empties the chain.
        MSGS configured{};
        add_msg_dest(&configured, MD_FILE, M_INFO, path("new").c_str(), nullptr);
        add_msg_dest(&configured, MD_APPEND, M_INFO, path("all").c_str(), nullptr);
        add_msg_dest(&configured, MD_APPEND, M_ERROR, path("all").c_str(), nullptr);
        // Takes back one type. The same file stays the destination for M_INFO, while the error
        // below must not reach it.
        rem_msg_dest(&configured, MD_APPEND, M_ERROR, path("all").c_str());
        JCR* jcr = job(configured);
        Jmsg(jcr, M_INFO, NO_TIME, "%d\n", round);
        Jmsg(jcr, M_ERROR, NO_TIME, "not routed\n");
        end_job();
    }
    // MD_FILE keeps the second round's line, MD_APPEND both.
    EXPECT_EQ(read_file(path("new")), "tester JobId 7: 1\n");
    EXPECT_EQ(read_file(path("all")), "tester JobId 7: 0\ntester JobId 7: 1\n");
}

TEST_F(Report, PlantedLinksAreNotFollowed) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's link";
    std::ofstream(path("target")) << "precious\n";
    for (bool planted : {true, false}) {
        std::string name = path(planted ? "planted" : "own");
        ASSERT_EQ(symlink(path("target").c_str(), name.c_str()), 0);
        if (planted) {
            // lchown changes the link's owner, not the target's. The other link stays with the
            // user who runs the test and is followed.
            ASSERT_EQ(lchown(name.c_str(), 65534, 65534), 0);
        }
        JCR* jcr = job(MD_APPEND, name.c_str(), {M_INFO});
        testing::internal::CaptureStdout();
        Jmsg(jcr, M_INFO, NO_TIME, "text\n");
        std::string output = testing::internal::GetCapturedStdout();
        EXPECT_EQ(output.find("fopen " + name + " failed") != std::string::npos, planted);
        end_job();
    }
    EXPECT_EQ(read_file(path("target")), "precious\ntester JobId 7: text\n");
}

// A connection to a director that the test plays.
struct Director {
    int peer;
    BSOCK* socket;
    explicit Director(JCR* jcr) {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        // The test holds one end and the job's socket gets the other.
        peer = ends[0];
        sockaddr_storage address{};
        socket = init_bsock(jcr, ends[1], "director", "localhost", 9101, reinterpret_cast<sockaddr*>(&address));
        jcr->dir_bsock = socket;
        // Fills the buffer as if a line had just arrived. The test passes this buffer as an
        // argument to Jmsg, which has to send over the same socket without overwriting it.
        socket->msglen = pm_strcpy(&socket->msg, "the line received");
    }
    ~Director() { close(peer); }
    // Reads one message: four bytes of length, high byte first, then the text. Only the lower two
    // bytes are used, so 0 0 1 4 means 260 and lengths up to 65535 work. MSG_WAITALL waits for the
    // full size when the data comes in pieces.
    std::string read_message() {
        unsigned char head[4];
        if (recv(peer, head, 4, MSG_WAITALL) != 4) return "closed";
        std::string body(static_cast<size_t>(head[2] << 8 | head[3]), 0);
        recv(peer, body.data(), body.size(), MSG_WAITALL);
        return body;
    }
};

TEST_F(Report, MessagesToTheDirector) {
    JCR* jcr = job(MD_DIRECTOR, "director", {M_INFO});
    Director director(jcr);
    Jmsg(jcr, M_INFO, 1500000000, "bad command: %s\n", director.socket->msg);
    std::string line = director.read_message();
    // The director gets the job, type and time as fields before the text, and the time is the
    // number passed to Jmsg.
    EXPECT_EQ(line, "Jmsg Job=Nightly.2014-05-01_10.00.05_07 type=6 level=1500000000 "
                    "tester JobId 7: bad command: the line received\n");
    // Without a JobId it is a console's: the text alone.
    jcr->JobId = 0;
    // M_ERROR isn't among the job's types and still arrives. It isn't counted as an error of the
    // job either.
    Jmsg(jcr, M_ERROR, 0, "3900 Invalid command: %s\n", director.socket->msg);
    EXPECT_EQ(director.read_message(), "3900 Invalid command: the line received\n");
    EXPECT_EQ(jcr->JobErrors, 0u);
    EXPECT_STREQ(director.socket->msg, "the line received");
    jcr->JobId = 7;
    end_job();
}

TEST_F(Report, ConsoleFile) {
    init_console_msg(folder_.c_str());
    EXPECT_FALSE(console_msg_pending);
    JCR* jcr = job(MD_CONSOLE, nullptr, {M_INFO});
    Jmsg(jcr, M_INFO, NO_TIME, "with\n");
    Jmsg(jcr, M_INFO, NO_TIME, "without");
    EXPECT_TRUE(console_msg_pending);
    // The second message had no line end and gets one, so that the next one would start on its own
    // line.
    EXPECT_EQ(read_file(path("tester.conmsg")), "tester JobId 7: with\ntester JobId 7: without\n");
    struct stat status;
    ASSERT_EQ(stat(path("tester.conmsg").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST_F(Report, EndsOfTheProcess) {
    // The child is forked from here and goes on with the fixture's state, instead of running the
    // test from its start again.
    testing::FLAGS_gtest_death_test_style = "fast";
    // Death tests compare what comes on the standard error, while these messages go to the
    // standard output.
    auto to_stderr = [] { dup2(STDERR_FILENO, STDOUT_FILENO); };
    EXPECT_EXIT((to_stderr(), EMSG(M_ERROR_TERM, 0, "no %s\n", "way")), testing::ExitedWithCode(1),
                "tester: ERROR TERMINATION at messages/report_test.cc:[0-9]+\nno way");
    EXPECT_DEATH((to_stderr(), Jmsg(nullptr, M_ABORT, 0, "lost\n")),
                 "tester ABORTING due to ERROR\nlost\nDozuze forced SEG FAULT to obtain traceback.");
    EXPECT_DEATH((to_stderr(), assertion_failed("src/lib/x.cc", 3, "a == b")),
                 "tester: ERROR in lib/x.cc:3 Failed ASSERT: a == b\ntester: lib/x.cc:3-0 Failed ASSERT: a == b");
    // Also on a record whose messages are dropped or sent elsewhere.
    JCR* jcr = job(MD_STDOUT, nullptr, {M_INFO});
    // The message itself is dropped, but its type must still end the process with code 1.
    jcr->stop_scripts = true;
    EXPECT_EXIT(Jmsg(jcr, M_ERROR_TERM, 0, "lost\n"), testing::ExitedWithCode(1), "");
}

TEST_F(Report, DebugLinesGoToTheTraceFile) {
    set_trace(1);
    // The level and the tags share one number. A message passes if its level isn't above this one
    // and, when it has tags, at least one of them is set here.
    debug_level = 100 | DT_NETWORK;
    DMSG(100, "at the level\n");
    DMSG(101, "above it\n");
    DMSG(10 | DT_SQL, "other tag\n");
    DMSG(10 | DT_NETWORK | DT_SQL, "one of its tags\n");
    // A negative level leaves out the name and the place in the source; its size is compared as
    // usual.
    DMSG(-10, "bare\n");
    bool evaluated = false;
    // The assignment shows that the arguments of a message that isn't printed aren't evaluated.
    DMSG(101, "%d\n", evaluated = true);
    EXPECT_FALSE(evaluated);
    PMSG(-1, "always %d\n", 1);
    set_trace(0);
    set_debug_flags("tT"); // the time in front, and not
    // Goes to the trace file although set_trace(0) has turned it off for the other messages.
    TMSG(50, "only the %s\n", "trace");
    debug_level = 0;
    close_trace();
    std::string trace = read_file(path("tester.trace"));
    std::string expected;
    for (const char* line : {"at the level", "one of its tags"}) {
        size_t at = trace.find(line);
        ASSERT_NE(at, std::string::npos);
        // The prefix up to the colon after the file name is 8 + 24 = 32 characters. The five after
        // it begin with the line number and are compared with themselves, so that moving the code
        // doesn't break the test.
        expected = trace.substr(trace.rfind("tester: ", at), 37);
        EXPECT_EQ(expected, "tester: messages/report_test.cc:" + expected.substr(32));
    }
    EXPECT_EQ(trace.find("above"), std::string::npos);
    EXPECT_EQ(trace.find("other"), std::string::npos);
    // The two lines are adjacent, so the message at level 101 between them left nothing behind.
    EXPECT_NE(trace.find("\nbare\nalways 1\n"), std::string::npos);
    EXPECT_TRUE(trace.ends_with(" only the trace\n")) << trace;
}

TEST_F(Report, DebugTags) {
    // Tags are added to the level or removed from it, and removing one that isn't set is no error.
    // An unknown name gives false but keeps the tags read before it, as "Network,nonsense" shows;
    // case doesn't matter.
    struct {
        const char* text;
        bool known;
        int64 level;
    } const cases[] = {
        {"network,sql", true, 100 | DT_NETWORK | DT_SQL},
        {"all-sql", true, (100 | DT_ALL) & ~DT_SQL},
        {"!network", true, 100},
        {"Network,nonsense", false, 100 | DT_NETWORK},
        {"net work", false, 100},
        {"", true, 100},
    };
    for (const auto& c : cases) {
        int64 level = 100;
        EXPECT_EQ(debug_parse_tags(c.text, &level), c.known) << c.text;
        EXPECT_EQ(level, c.level) << c.text;
    }
}

TEST_F(Report, GrowingBuffers) {
    // Far too small for the text, so Mmsg has to enlarge it.
    POOLMEM* buffer = get_memory(1);
    std::string text(600, 'x');
    EXPECT_EQ(Mmsg(buffer, "%s", text.c_str()), 600);
    EXPECT_EQ(buffer, text);
    // Replaces the old text. The result counts the 600 characters of the message and not the 11 of
    // "lib/x.cc:5 ".
    EXPECT_EQ(m_msg("../src/lib/x.cc", 5, buffer, "%s", text.c_str()), 600);
    EXPECT_EQ(buffer, "lib/x.cc:5 " + text);
    free_pool_memory(buffer);
}

TEST_F(Report, ErrorTexts) {
    // One number holds either an errno, an exit code added to b_errno_exit or a signal added to
    // b_errno_signal. Exit code 2 is reported as such, while 208 stands for an errno and gets its
    // text.
    struct {
        int number;
        const char* text;
    } const cases[] = {
        {ENOENT, "No such file or directory"},
        {b_errno_exit, "Child exited normally."},
        {b_errno_exit + 2, "Child exited with code 2"},
        {b_errno_exit + 208, "No such file or directory"},
        {b_errno_exit + 255, "Unknown error during program execvp"},
        {b_errno_signal + 9, "Child died from signal 9: "},
    };
    set_assert_msg("src/lib/x.cc", 5, "Two calls");
    EXPECT_STREQ(assert_msg, "ASSERT at lib/x.cc:5-0 ERR=Two calls");
    errno = EACCES;
    // Takes the value of errno when it is constructed, so nothing that could change errno may come
    // between. It must leave errno as it was.
    berrno be;
    EXPECT_EQ(errno, EACCES);
    EXPECT_STREQ(be.bstrerror(), "Permission denied");
    for (const auto& c : cases) {
        // Compares the beginning alone, since the system's name for the signal may follow.
        EXPECT_EQ(std::string(be.bstrerror(c.number)).find(c.text), 0u) << be.bstrerror(c.number);
    }
    EXPECT_EQ(be.code(b_errno_signal + 9), 9);
}

TEST_F(Report, NamesAndPaths) {
    char absolute[] = "/opt/x-2.0/sbin/dozuzedevice";
    char relative[] = "./dozuzedevice";
    char* arguments[] = {absolute, nullptr};
    my_name_is(1, arguments, "a name that is longer than the room for it");
    // The name is cut to 29 characters.
    EXPECT_STREQ(my_name, "a name that is longer than th");
    EXPECT_STREQ(exename, "dozuzedevice");
    EXPECT_STREQ(exepath, "/opt/x-2.0/sbin/");
    arguments[0] = relative;
    my_name_is(1, arguments, "tester");
    // The relative path has been turned into an absolute one that ends in a slash, as for the
    // absolute path above.
    EXPECT_EQ(*exepath, '/');
    EXPECT_EQ(exepath[strlen(exepath) - 1], '/');
    // The last directory and the file name remain, so "/src/lib/a.c" gives "lib/a.c". With fewer
    // than two directories in front, the path stays whole.
    for (auto [path, name] : {std::pair{"../lib/berrno.h", "lib/berrno.h"},
                              {"message.c", "message.c"},
                              {"/message.c", "/message.c"},
                              {"/lib/a.c", "/lib/a.c"},
                              {"/src/lib/a.c", "lib/a.c"}}) {
        EXPECT_STREQ(get_basename(path), name);
    }
}

} // namespace
