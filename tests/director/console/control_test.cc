// Commands that steer jobs and daemons.
#include <future>

#include "director/console/command_session.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// The two consoles are limited from opposite sides: alpha names a client but has no Job ACL, guest
// names a job but has no Client ACL. A list that is left out permits nothing, so alpha can't
// enable Nightly, and guest can't reach the client of a job that it may run.
constexpr char consoles[] = R"(
Console { Name = alpha; Password = x; Command ACL = *all*; Client ACL = alpha; Catalog ACL = *all* }
Console { Name = guest; Password = x; Command ACL = *all*; Job ACL = Nightly; Catalog ACL = *all* }
Job { Name = Nightly; JobDefs = Common; AgentType = file_system; Level = Full }
)";

// Gives the daemons their answers before a test types anything; a test adds those that its own
// commands need. Setting ua->console_res turns the session into a limited console, and null lifts
// the limits again.
class Control : public CommandSession {
protected:
    Control() : CommandSession(consoles) {
        client.answer("setdebug=", {"2000 OK setdebug\n"});
        client.reply("setbandwidth=", {"2000 OK Bandwidth\n"});
        storage.answer("setdebug=", {"3000 OK setdebug\n"});
    }
};

TEST_F(Control, DebugLevelsReachTheDaemonsOnce) {
    std::string output = type("setdebug level=0 trace=0 options=0 all");
    // Compared as a whole, because several Storage resources lead to this one daemon and a second
    // visit would double the line. The hangup that wasn't typed goes out as 0 here but as -1 to
    // the client.
    EXPECT_EQ(storage.received(), "setdebug=0 trace=0 hangup=0 options=0 tags=\n");
    EXPECT_THAT(client.received(), HasSubstr("\nsetdebug=0 trace=0 hangup=-1 options=0 tags=\n"));
    EXPECT_THAT(output, testing::AllOf(HasSubstr("3000 OK setdebug\n"), HasSubstr("2000 OK setdebug\n")));
    EXPECT_THAT(type("setdebug level=0 tags=nonsense dir"), "Incorrect tags found on command line nonsense\n");
    EXPECT_THAT(type("setdebug level=0", {"1"}), HasSubstr("Available daemons are: \n     1: Director\n"));
    // The director runs inside the test process, so this changes the test's own debug_level, which
    // has to go back to 0 for the tests that follow.
    type("setdebug level=7 dir");
    EXPECT_EQ(debug_level, 7);
    debug_level = 0;
}

TEST_F(Control, BandwidthOfAClientAndOfAJob) {
    EXPECT_THAT(type("setbandwidth limit=100 client=alpha"),
                HasSubstr("2000 OK Limiting bandwidth to 100kb/s on running and future jobs\n"));
    // The limit is typed in kb/s and sent in bytes: 100 * 1024 = 102400. Job= stays empty when the
    // limit is for the client as a whole.
    EXPECT_THAT(client.received(), HasSubstr("\nsetbandwidth=102400 Job=\n"));
    EXPECT_THAT(type("setbandwidth limit=2mb client=alpha", {"2048"}), HasSubstr("bandwidth to 2048kb/s on running"));
    JcrRef job = start_job("Nightly", 5);
    for (const char* name : {"job=Nightly", "jobid=5", "jobname=Nightly", "ujobid=Nightly.5"}) {
        // Without this reset the value from the previous way of naming the job would satisfy the
        // check below.
        job->max_bandwidth = 0;
        type(std::string("setbandwidth limit=1 ") + name);
        EXPECT_THAT(client.received(), HasSubstr("\nsetbandwidth=1024 Job=Nightly.5\n")) << name;
        EXPECT_EQ(job->max_bandwidth, 1024) << name;
    }
}

TEST_F(Control, VolumesAreMounted) {
    storage.answer("mount", {"3001 Mounted Volume: x\n"});
    EXPECT_THAT(type("mount storage=Changer slot=3 drive=0"), HasSubstr("3001 Mounted Volume: x\n"));
    type("umount storage=Changer slot=3 drive=0");
    type("release storage=Disk");
    // An octal escape takes three digits at most, so \0011 is the byte 1 followed by the digit 1.
    // The slot is passed on by mount but not by unmount, and release without a drive sends -1.
    EXPECT_EQ(storage.received(),
              "mount Drive\0011 drive=0 slot=3\nunmount Drive\0011 drive=0\nrelease Folder drive=-1\n");
}

TEST_F(Control, AClientTellsItsNewAddress) {
    EXPECT_EQ(type("setip"), "Unauthorized command from this console.\n");
    ua->console_res = resource<CONSOLE>(R_CONSOLE, "alpha");
    // The new address is taken from the connection and not from the command line, so the test
    // writes one into the socket. s_addr is in network order, hence htonl: 0x0a000001 is 10.0.0.1.
    auto* peer = reinterpret_cast<sockaddr_in*>(&ua->sock->peer_addr);
    peer->sin_family = AF_INET;
    peer->sin_addr.s_addr = htonl(0x0a000001);
    // Fetched before the command, since afterwards the resource points to another string. The old
    // text must stay readable for threads that picked up the pointer earlier.
    const char* old = resource<CLIENT>(R_CLIENT, "alpha")->address;
    EXPECT_EQ(type("setip"), "Client \"alpha\" address set to 10.0.0.1\n");
    EXPECT_STREQ(resource<CLIENT>(R_CLIENT, "alpha")->address, "10.0.0.1");
    EXPECT_STREQ(old, "127.0.0.1") << "others may still read it";
}

TEST_F(Control, JobsAreSwitchedOnAndOff) {
    EXPECT_EQ(type("disable job=Nightly"), "Job \"Nightly\" disabled\n");
    // Only the loaded resource is changed; the refused enable below must leave it disabled until
    // the unrestricted console asks.
    EXPECT_FALSE(resource<JOB>(R_JOB, "Nightly")->enabled);
    ua->console_res = resource<CONSOLE>(R_CONSOLE, "alpha");
    EXPECT_EQ(type("enable job=Nightly"), "Unauthorized command from this console.\n");
    ua->console_res = nullptr;
    EXPECT_EQ(type("enable job=Nightly"), "Job \"Nightly\" enabled\n");
    EXPECT_EQ(type("enable job=Nobody"), "Job \"Nobody\" not found.\n");
    EXPECT_EQ(type("disable batch"), "Job Attributes Insertion disabled\n");
    EXPECT_EQ(type("enable batch"), "Job Attributes Insertion enabled\n");
}

TEST_F(Control, WaitEndsWithTheJob) {
    sql("INSERT INTO Job SET JobId=5, Job='Nightly.5', Name='Nightly', Type='B', Level='F', JobStatus='W'");
    // The capture is evaluated before the thread starts, so the job is already running when the
    // wait begins. The thread holds the reference, and its reset after 0.3 seconds is what ends
    // the job.
    std::thread job([job = start_job("Nightly", 5)]() mutable {
        bmicrosleep(0, 300000);
        job.reset();
    });
    ua->gui = true;
    EXPECT_THAT(type("wait job=Nightly"), HasSubstr("JobId=5\nJobStatus=OK -- with warnings (W)\nExitStatus=0\n"));
    job.join();
    EXPECT_EQ(job_count(), 0);
    // There is neither a running job nor a catalog row 6, and still the wait comes back at once
    // with the number; text that is no number is an error instead.
    EXPECT_THAT(type("wait jobid=6"), HasSubstr("JobId=6\n"));
    EXPECT_EQ(type("wait jobid=abc"), "ERR: Job was not found\n");
    EXPECT_EQ(type("wait mount timeout=1"), "Wait on mount timed out\n");

    JcrRef next = start_job("Nightly", 7);
    // This wait has no timeout, so only the status set here ends it. The lambda uses next by
    // reference and must be joined before that goes out of scope.
    std::thread drive([&] {
        bmicrosleep(0, 100000);
        next->setJobStatus(JS_WAIT_MOUNT);
    });
    EXPECT_EQ(type("wait mount"), "");
    drive.join();
}

// A client that accepts connections and says nothing holds up a conversation until its time is over.
TEST_F(Control, CancelledJobsDontWaitForEachOthersDaemons) {
    // Listening without a bind lets the system choose a free port, which getsockname then reports
    // for the client resource.
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ASSERT_EQ(listen(listener, 5), 0);
    sockaddr_in address;
    socklen_t length = sizeof(address);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    resource<CLIENT>(R_CLIENT, "alpha")->fdport = ntohs(address.sin_port);
    std::vector<JcrRef> jobs;
    for (uint32_t JobId : {5, 6, 7}) {
        jobs.push_back(start_job("Nightly", JobId));
        sockaddr_storage nowhere = {};
        // Gives each job a client connection of its own, so that cancelling has a File daemon to
        // tell. The socket leads nowhere; the conversation to watch is the new one that goes to
        // the listener.
        jobs.back()->file_bsock = init_bsock(jobs.back().get(), socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0),
                                             "client", "host1", 0, reinterpret_cast<sockaddr*>(&nowhere));
    }
    // Has to run beside the test, because the command can't finish until the connections accepted
    // below have been closed.
    auto output = std::async(std::launch::async, [&] { return type("cancel yes all"); });
    std::vector<pollfd> conversations;
    for (size_t i = 0; i < jobs.size(); i++)
        conversations.push_back({accept(listener, nullptr, nullptr), POLLRDHUP, 0});
    // With a timeout of 0 poll only looks: 0 means that the director has hung up on none of the
    // three. If the jobs were told one after another, the second accept would return only after
    // the first conversation had timed out, and that one would show POLLRDHUP.
    EXPECT_EQ(poll(conversations.data(), conversations.size(), 0), 0) << "one was over before the last began";
    // Closing our ends makes all three conversations fail now, which gives one message for each
    // job and spares the test the timeout.
    for (const pollfd& each : conversations) close(each.fd);
    close(listener);
    const std::string failed = "Failed to connect to File daemon.\n";
    EXPECT_EQ(output.get(), failed + failed + failed);
    for (const JcrRef& job : jobs) EXPECT_TRUE(job->is_JobStatus(JS_CANCELED));
}

TEST_F(Control, AnEstimateAsksTheClient) {
    sql("INSERT INTO Pool (Name, PoolType) VALUES ('Tapes', 'Backup')");
    client.reply("level = ", {"2000 OK level\n"});
    // These lines of the file set are taken without a reply. The client answers only when the end
    // signal <-1> arrives, and an earlier answer would be read as the reply to something else.
    for (const char* line : {"fileset", "I", "F", "N"}) client.reply(line, {});
    client.reply("<-1>", {"2000 OK include\n"});
    client.answer("estimate", {"/etc/one\n", "2000 OK estimate files=1 bytes=5\n"});
    EXPECT_THAT(type("estimate job=Nightly listing accurate=no"),
                HasSubstr("/etc/one\n2000 OK estimate files=1 bytes=5\n"));
    EXPECT_THAT(client.received(), HasSubstr("\nestimate listing=1\n"));
    EXPECT_EQ(type("estimate job=Nobody"), "Job \"Nobody\" not found.\n");
    EXPECT_EQ(type("estimate client"), "Client name missing.\n");
    ua->console_res = resource<CONSOLE>(R_CONSOLE, "guest"); // of a Job that it may run the client is another's
    EXPECT_EQ(type("estimate job=Nightly listing"), "No authorization for Client \"alpha\"\n");
    ua->console_res = nullptr;
    client.reply("estimate", {"/etc/one\n", "/etc/two\n"}); // and so on
    // The operator's end is closed before the command starts, so nothing can be shown. What counts
    // is that the command returns while the client still has lines to send; there is no output to
    // check.
    run_for_nobody("estimate job=Nightly listing accurate=no");
}

TEST_F(Control, AFailedReloadIsTold) {
    // The temporary stream is destroyed at the end of this statement, which writes the line to
    // disk before reload reads the file.
    std::ofstream(configfile, std::ios::app) << "Pool { Nmae = Wrong }\n";
    EXPECT_THAT(type("reload"),
                testing::AllOf(HasSubstr("Nmae"), HasSubstr("the old configuration stays in force.\n")));
}

TEST_F(Control, SmallCommands) {
    // MatchesRegex compares the whole output, so nothing may stand before or after the time.
    EXPECT_THAT(type("time"), testing::MatchesRegex("... ..-...-.... ..:..:..\n"));
    type("automount off");
    EXPECT_FALSE(ua->automount);
    // Without a value on the command line the command asks, and the answer does the same as an
    // argument would.
    type("automount", {"on"});
    EXPECT_TRUE(ua->automount);
    EXPECT_EQ(type("var"), "Using Catalog \"Main\"\n\n");
    EXPECT_THAT(type("use catalog=Main"), HasSubstr("Using Catalog name=Main DB="));
}

} // namespace
