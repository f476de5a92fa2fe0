// The end of the daemon, as a process of its own.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <chrono>
#include <csignal>

#include "lib/process/crash.h"
#include "scripted_mover.h"
#include "support/held_port.h"

using namespace sd_harness;
using testing::HasSubstr;

// A forked child runs the daemon's start sequence and serves connections, while the test plays the
// director and the file daemon. SIGTERM arrives in the middle of a job's data, with an idle and a
// silent connection open too. The job must be reported to the director and the process must then
// exit by itself within the time limit.
[[noreturn]] static void run_daemon() {
    init_signals(terminate_stored);
    begin_daemon_files();
    start_watchdog();
    pthread_t thread;
    pthread_create(&thread, nullptr, device_initialization, nullptr);
    serve_connections();
    // Reached only if serving returns. The test expects another exit code, so this would show.
    _exit(99);
}

static BSOCK* call(int port) {
    BSOCK* socket = new_bsock();
    // The child may not be listening yet: 1200 tries with pauses of 50 ms wait for at least a
    // minute.
    for (int tries = 0; tries < 1200; tries++) {
        int fatal = 0;
        if (socket->open(nullptr, "Storage daemon", "127.0.0.1", nullptr, port, 0, &fatal)) return socket;
        bmicrosleep(0, 50000);
    }
    return socket;
}

TEST(Stop, ADaemonWithARunningJobEndsInTime) {
    const HeldPort held;
    const int port = held.number;
    // The connections are more than twice the jobs.
    configure("Maximum Concurrent Jobs = 1\nSDAddresses = { ipv4 = { addr = 127.0.0.1; port = " + std::to_string(port) +
              " } }");
    std::string files = folder + "/dozuzedevice." + std::to_string(port);
    // Forked after configure(), so that the child has the settings and the port.
    pid_t daemon = fork();
    if (daemon == 0) run_daemon();

    DirectorLink director(call(port), "dir1", "secret"), idle(call(port), "dir1", "secret");
    Link silent(call(port)); // hasn't even said its hello
    ASSERT_EQ(director.greeting, "3000 OK Hello 3\n");
    std::string key = director.start_job(1, "long");
    FileLink file("long", key, call(port));
    ASSERT_THAT(file.ask("append open session\n"), HasSubstr("3000 OK open"));
    ASSERT_EQ(file.ask("append data 1\n"), "3000 OK data\n");
    file.send("some data");
    EXPECT_TRUE(std::filesystem::exists(files + ".pid"));

    auto start = std::chrono::steady_clock::now();
    kill(daemon, SIGTERM);
    EXPECT_THAT(director.end_line(), HasSubstr("JobStatus=65 "));
    int status = 0;
    ASSERT_EQ(waitpid(daemon, &status, 0), daemon);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    // A normal exit with the signal's number as its code, not a death by the signal.
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == SIGTERM) << status;
    EXPECT_FALSE(std::filesystem::exists(files + ".pid"));
    EXPECT_GT(std::filesystem::file_size(files + ".state"), 0u);
}
