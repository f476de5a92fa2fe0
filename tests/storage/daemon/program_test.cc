// The program itself, as a service manager starts it: it tests its configuration, serves a director, and stops.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <chrono>
#include <csignal>

#include "support/held_port.h"
#include "support/sd_harness.h"

using namespace sd_harness;
using testing::StartsWith;

// Starts the program with the test's configuration and the given options and returns the pid to
// the parent. The child either becomes the program or leaves with 99; _exit keeps it from running
// the test program's own clean-up.
static pid_t start_program(std::initializer_list<const char*> options) {
    // Beside its own folder it looks for what an installation has generated.
    std::string program = folder + "/bin/dozuzedevice";
    // The copy is made at the first call and used again by later ones.
    if (!std::filesystem::exists(program)) {
        std::filesystem::create_directories(folder + "/bin");
        std::filesystem::copy_file(
            std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../bin/dozuzedevice", program);
    }
    std::string conf = folder + "/sd.conf";
    // The list has pointers into program and conf, so both strings must stay as they are until
    // execv.
    std::vector<char*> arguments{program.data(), const_cast<char*>("-c"), conf.data()};
    for (const char* option : options) arguments.push_back(const_cast<char*>(option));
    arguments.push_back(nullptr);
    pid_t process = fork();
    if (process != 0) return process;
    execv(program.c_str(), arguments.data());
    _exit(99);
}

// The exit status; -1: it didn't end in time.
static int end_of(pid_t process) {
    int status;
    // 3000 looks with pauses of 20 ms make one minute.
    for (int tries = 0; tries < 60 * 50; tries++) {
        // An exit status is at most 255, so 1000 can't be mistaken for one: it means that a signal
        // ended the process.
        if (waitpid(process, &status, WNOHANG) == process) return WIFEXITED(status) ? WEXITSTATUS(status) : 1000;
        bmicrosleep(0, 20000);
    }
    kill(process, SIGKILL);
    // The killed process is still collected, so that it doesn't remain as a zombie.
    waitpid(process, &status, 0);
    return -1;
}

// The program has only just been forked and may not listen yet, so connecting is repeated for
// about a minute.
static BSOCK* call(int port) {
    BSOCK* socket = new_bsock();
    for (int tries = 0; tries < 1200; tries++) {
        int fatal = 0;
        if (socket->open(nullptr, "Storage daemon", "127.0.0.1", nullptr, port, 0, &fatal)) break;
        bmicrosleep(0, 50000);
    }
    return socket;
}

TEST(Program, ServesADirectorUntilItIsStopped) {
    const HeldPort held;
    const int port = held.number;
    configure("SDAddresses = { ipv4 = { addr = 127.0.0.1; port = " + std::to_string(port) + " } }");
    // The files for the pid and the state have the port in their names, so the paths can be worked
    // out here.
    std::string files = folder + "/dozuzedevice." + std::to_string(port);

    EXPECT_EQ(end_of(start_program({"-t"})), 0);
    // A mere test of the configuration must not leave a state file behind.
    EXPECT_FALSE(std::filesystem::exists(files + ".state"));

    pid_t daemon = start_program({"-f"});
    DirectorLink director(call(port), "dir1", "secret");
    ASSERT_EQ(director.greeting, "3000 OK Hello 3\n");
    ASSERT_THAT(director.ask(DirectorLink::job_line(1, "job")), StartsWith("3000 OK Job"));
    director.send("use storage=st media_type=Disk pool_name=p pool_type=Backup append=1 copy=0 stripe=0\n");
    director.send("use device=disk1\n");
    director.socket->signal(BNET_EOD);
    director.socket->signal(BNET_EOD);
    // After the two end-of-data signals the daemon asks its director for a volume before it
    // answers the request. The director has none, yet the device is granted.
    EXPECT_EQ(director.answer(), "CatReq Job=job FindMedia=1 pool_name=p media_type=Disk\n");
    EXPECT_EQ(director.ask("1901 No Media.\n"), "3000 OK use device device=disk1\n");

    EXPECT_TRUE(std::filesystem::exists(files + ".pid"));
    kill(daemon, SIGTERM);
    // The daemon catches the signal and exits with its number, 15 for SIGTERM. Had the signal
    // itself killed it, end_of() would return 1000.
    EXPECT_EQ(end_of(daemon), SIGTERM);
    // An orderly stop removes the pid file and writes the state file, which the test run with -t
    // did not.
    EXPECT_FALSE(std::filesystem::exists(files + ".pid"));
    EXPECT_TRUE(std::filesystem::exists(files + ".state"));
}
