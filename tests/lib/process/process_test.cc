// A daemon's life: start, signals, a crash, the end.
#include "lib/process/process.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <functional>
#include <grp.h>
#include <netinet/in.h>
#include <string>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include <gtest/gtest.h>

#include "lib/core/memory.h"
#include "lib/core/system.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"
#include "lib/net/server.h"
#include "lib/net/socket.h"
#include "lib/process/starter.h"
#include "support/held_port.h"

namespace fs = std::filesystem;

namespace {

// Takes a daemon through its start, signals, a crash and its end, and checks the exit status,
// output, files and notifications it leaves. Work that may exit, give up root or die runs in a
// forked child through run(), which collects what the child printed and how it ended. The checks
// stay in the parent, because a failed expectation in the child would be lost with it. Children
// report by exit status, by text on the pipe or by files in a folder under /tmp, which is made for
// one test and removed with the fixture.
class process : public testing::Test {
protected:
    process() {
        char name[] = "/tmp/process_test.XXXXXX";
        folder = mkdtemp(name);
    }
    ~process() override { fs::remove_all(folder); }
    std::string file(const char* name) { return folder + "/" + name; }

    std::string folder;
};

struct Ended {
    int status;
    std::string output;
};

// What a child of its own leaves behind when it runs `work`.
Ended run(const std::function<void()>& work) {
    int output[2];
    EXPECT_EQ(pipe(output), 0);
    pid_t pid = fork();
    if (pid == 0) {
        // Output and errors share one pipe, so a test can search both in one string.
        dup2(output[1], 1);
        dup2(output[1], 2);
        close(output[0]);
        close(output[1]);
        init_stack_dump();
        work();
        // _exit skips the exit handlers and the flushing of stdio buffers that were copied from
        // the parent, so the child can't repeat the test program's own output.
        _exit(0);
    }
    // The parent has to give up its writing end, or read would never report the end of the output.
    // The same goes for a descendant: the loop lasts until the last process that holds the pipe
    // has closed it.
    close(output[1]);
    Ended ended;
    char piece[1000];
    // Only 0 ends the loop. A failed read gives -1, which counts as true, so an interrupted one is
    // tried again and nothing is appended.
    while (ssize_t count = read(output[0], piece, sizeof(piece))) {
        if (count > 0) ended.output.append(piece, count);
    }
    close(output[0]);
    // This is the raw status of wait: 0 stands for a normal exit with 0, and other exit codes need
    // WEXITSTATUS.
    waitpid(pid, &ended.status, 0);
    return ended;
}

// Makes and frees `count` backup jobs, numbered from 1. Freeing is what puts a job among the last
// jobs and counts it as run. The byte counts start at 5000000000, beyond 32 bits, so a count cut
// short on the way to the file would show.
void finish_jobs(int count) {
    for (int i = 1; i <= count; i++) {
        JCR* jcr = new_jcr<JCR>(nullptr);
        jcr->setJobType(JT_BACKUP);
        jcr->JobId = i;
        jcr->JobBytes = 5000000000ULL * i;
        jcr->setJobStatus(JS_TERMINATED);
        bsnprintf(jcr->Job, sizeof(jcr->Job), "job.%d", i);
        free_jcr(jcr);
    }
}

void patch(const std::string& path, long offset, uint32_t value) {
    // Opening for both reading and writing keeps the rest of the file. Opened for writing alone,
    // it would be emptied first.
    std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(offset);
    file.write(reinterpret_cast<const char*>(&value), sizeof(value));
}

} // namespace

TEST_F(process, last_jobs_survive_a_restart) {
    // A console is no job to remember: twelve records are freed in all, but only the eleven
    // backups count.
    JCR* console = new_jcr<JCR>(nullptr);
    console->setJobType(JT_CONSOLE);
    console->JobId = 99;
    free_jcr(console);
    finish_jobs(11);
    EXPECT_EQ(num_jobs_run, 11);
    write_state_file(folder.c_str(), "fd", 9102);
    // Empties the list in memory, so that what is found later can only come from the file.
    term_last_jobs_list();

    std::string path = file("fd.9102.state");
    // A header of 192 bytes, a count of 4 and ten records of 200 make 2196 bytes.
    EXPECT_EQ(fs::file_size(path), 192u + 4 + 10 * 200);
    read_state_file(folder.c_str(), "fd", 9102);
    ASSERT_EQ(last_jobs->size(), 10);
    // Eleven jobs ended and ten are kept, so job 1 has dropped out and job 2 comes first, with 2 *
    // 5000000000 bytes.
    auto* oldest = static_cast<s_last_job*>(last_jobs->first());
    EXPECT_EQ(oldest->JobId, 2u);
    EXPECT_STREQ(oldest->Job, "job.2");
    EXPECT_EQ(oldest->JobBytes, 10000000000ULL);
    EXPECT_EQ(oldest->JobStatus, 'T');
    term_last_jobs_list();

    // A state file that is refused gets deleted, so each kind of damage starts from this good
    // copy.
    fs::copy(path, file("good"));
    struct {
        long offset;
        uint32_t value;
    } damages[] = {{0, 0}, {16, 3}, {192, 41}, {192, 11}};
    // Offsets 0 and 16 lie in the header. Offset 192 is the count behind it: 41 and 11 both
    // promise more records than the ten that follow.
    for (auto& damage : damages) {
        fs::copy(file("good"), path, fs::copy_options::overwrite_existing);
        patch(path, damage.offset, damage.value);
        read_state_file(folder.c_str(), "fd", 9102);
        EXPECT_FALSE(fs::exists(path)) << damage.offset << " " << damage.value;
        term_last_jobs_list();
    }
}

TEST_F(process, pid_file_keeps_a_second_copy_out) {
    std::string path = file("fd.9102.pid");
    auto start = [&] { create_pid_file(folder.c_str(), "fd", 9102); };
    // With no file there, and none created by this process, there is nothing to delete.
    EXPECT_FALSE(delete_pid_file(folder.c_str(), "fd", 9102));
    start();
    // The test process itself plays the first daemon. Its number is in the file and it is alive,
    // so the child has to give up and name it.
    Ended second = run(start);
    EXPECT_EQ(WEXITSTATUS(second.status), 1);
    EXPECT_NE(second.output.find("fd is already running. pid=" + std::to_string(getpid())), std::string::npos);
    EXPECT_TRUE(delete_pid_file(folder.c_str(), "fd", 9102));

    // What is left behind by one that couldn't remove it: its number may be somebody else's by now.
    for (const std::string& left : {std::to_string(getppid()) + "\n", std::string("x\n"), std::string()}) {
        // The three leftovers are the number of a living process that isn't this daemon, text that
        // is no number, and an empty file. None may stop a start. The child ends without deleting
        // its file, and the next round overwrites that.
        std::ofstream(path) << left;
        EXPECT_EQ(run(start).status, 0) << left;
    }
    start();
    std::string content;
    std::ifstream(path) >> content;
    EXPECT_EQ(content, std::to_string(getpid()));
    EXPECT_TRUE(delete_pid_file(folder.c_str(), "fd", 9102));
    EXPECT_FALSE(fs::exists(path));
}

TEST_F(process, dropping_to_a_user_leaves_the_group_root_too) {
    if (getuid() != 0) GTEST_SKIP() << "needs root";
    auto shows_ids = [](const char* user, const char* group) {
        // Root that has been given up can't be had back, so each combination needs a child of its
        // own.
        return run([=] {
                   drop(user, group, false);
                   gid_t groups[50];
                   int count = getgroups(50, groups);
                   bool root = false;
                   // The supplementary groups count as well: a process that changed only its user
                   // and main group would still have the rights of group 0 through them.
                   for (int i = 0; i < count; i++) root |= groups[i] == 0;
                   dprintf(1, "%d %d %d %d %d", getuid(), geteuid(), getgid(), getegid(), root);
               })
            .output;
    };
    // With no group named, the user's own main group is taken. The second case names one, and only
    // the two group numbers change.
    EXPECT_EQ(shows_ids("nobody", nullptr), "65534 65534 65534 65534 0");
    EXPECT_EQ(shows_ids("nobody", "daemon"), "65534 65534 1 1 0");
    // Only the four ids are compared, which are seven characters. Whether root's supplementary
    // groups include 0 depends on where the test runs.
    EXPECT_EQ(shows_ids(nullptr, nullptr).substr(0, 7), "0 0 0 0");
    EXPECT_EQ(WEXITSTATUS(run([] { drop("no such user", nullptr, false); }).status), 1);
    EXPECT_EQ(WEXITSTATUS(run([] { drop("nobody", nullptr, true); }).status), 1);
}

// The termination function takes locks that the interrupted thread may hold.
TEST_F(process, sigterm_ends_a_daemon_whose_threads_hold_locks) {
    Ended ended = run([] {
        // Static, because a lambda without captures can still use it.
        static pthread_mutex_t lock = PTHREAD_MUTEX_INITIALIZER;
        init_signals([](int signal) {
            // The main thread holds this lock when SIGTERM arrives. If the function ran inside
            // that interrupted thread, it would wait for itself for ever, so it has to run
            // elsewhere and go on once the lock is released.
            lmgr_p(&lock);
            dprintf(1, "ended by %d", signal);
            _exit(3);
        });
        lmgr_p(&lock);
        kill(getpid(), SIGCHLD);
        kill(getpid(), SIGTERM);
        kill(getpid(), SIGCHLD); // doesn't cut the end short
        lmgr_v(&lock);
        // The main thread must stay alive and do nothing, so that the exit status 3 can only come
        // from the termination function.
        for (;;) pause();
    });
    EXPECT_EQ(ended.output, "ended by 15");
    EXPECT_EQ(WEXITSTATUS(ended.status), 3);
}

TEST_F(process, a_daemon_in_the_background_still_ends_in_order) {
    std::string pid_path = file("pid"), end_path = file("end");
    static const char* end_file;
    end_file = end_path.c_str();
    sockaddr_un systemd{};
    systemd.sun_family = AF_UNIX;
    strcpy(systemd.sun_path, file("notify").c_str());
    // Bound before the daemon starts, so that no message is lost. Not blocking, so that the check
    // for a third message returns at once instead of waiting for one that never comes.
    const int notified = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    ASSERT_EQ(bind(notified, reinterpret_cast<sockaddr*>(&systemd), sizeof(systemd)), 0);
    Ended parent = run([&] {
        init_signals([](int signal) {
            int fd = open(end_file, O_CREAT | O_WRONLY, 0666);
            // The second number is 1 if descriptors 0 and 2 are still open in the background.
            // Otherwise the next files opened would take their numbers and receive what is meant
            // for the standard streams.
            dprintf(fd, "%d %d", signal, fcntl(0, F_GETFD) == 0 && fcntl(2, F_GETFD) == 0);
            _exit(0);
        });
        setenv("NOTIFY_SOCKET", systemd.sun_path, 1);
        tell_starter_of_success(); // as one in the foreground does
        // The call has to remove the variable once it has told. It is set anew below for the start
        // in the background.
        if (getenv("NOTIFY_SOCKET")) _exit(2);
        setenv("NOTIFY_SOCKET", systemd.sun_path, 1);
        const pid_t starter = getpid();
        daemon_start();
        // The daemon must not be a direct child of the starter. Exit code 2 here means no pid file
        // for the test, which then fails at the check of `pid`.
        if (getppid() == starter) _exit(2); // systemd would kill it
        create_pid_file(folder.c_str(), "fd", 9102);
        tell_starter_of_success();
        // Written under another name and then renamed, so the waiting test sees either no file or
        // a complete one.
        std::ofstream(pid_path + ".new") << getpid() << " " << getsid(0);
        fs::rename(pid_path + ".new", pid_path);
        for (;;) pause();
    });
    EXPECT_EQ(parent.status, 0);
    // Waits at most 3000 * 10 ms, about 30 seconds.
    for (int i = 0; i < 3000 && !fs::exists(pid_path); i++) usleep(10000);
    int pid = 0, session = 0;
    std::ifstream(pid_path) >> pid >> session;
    ASSERT_GT(pid, 0);
    // A session with the daemon's own number means that it leads the session and has left the
    // starter's terminal.
    EXPECT_EQ(session, pid);
    // READY=1 comes from the call in the foreground, the daemon's number from the one in the
    // background. The empty string stands for silence: the read fails and `text` stays empty.
    for (const std::string& told : {std::string("READY=1"), "MAINPID=" + std::to_string(pid), std::string()}) {
        char text[100] = "";
        EXPECT_EQ(read(notified, text, sizeof(text) - 1) > 0, !told.empty());
        EXPECT_EQ(text, told);
    }
    close(notified);
    kill(pid, SIGTERM);
    std::string signal, open_files;
    // The file is opened afresh each time, and the loop goes by the second word, since the first
    // may already be there while the second isn't.
    for (int i = 0; i < 3000 && open_files.empty(); i++) {
        usleep(10000);
        std::ifstream(end_path) >> signal >> open_files;
    }
    EXPECT_EQ(signal, "15");
    EXPECT_EQ(open_files, "1");
    struct stat status;
    ASSERT_EQ(stat(end_path.c_str(), &status), 0);
    // The file was asked for with 0666, so the missing bits come from the daemon's umask: 026
    // covers writing by the group, and reading and writing by others.
    EXPECT_EQ(status.st_mode & 026, 0u); // closed to others
}

TEST_F(process, a_start_that_fails_is_told) {
    Ended starter = run([&] {
        // From here on the code runs in the daemon, while the process that run() forked waits as
        // the starter. The failure below must reach that starter as exit status 1 and as text.
        daemon_start();
        create_pid_file("/no/such/folder", "fd", 9102);
    });
    EXPECT_EQ(WEXITSTATUS(starter.status), 1);
    EXPECT_NE(starter.output.find("Could not open pid file. /no/such/folder/"), std::string::npos) << starter.output;
    EXPECT_NE(starter.output.find(" has ended at its start"), std::string::npos) << starter.output;
}

TEST_F(process, whoever_ends_a_start_ends_the_daemon) {
    const std::string log = file("log");
    Ended starter = run([&] {
        const pid_t first = getpid();
        daemon_start();
        std::ofstream(log) << getpid();
        const auto catches_signals = [first] {
            std::ifstream status("/proc/" + std::to_string(first) + "/status");
            for (std::string line; std::getline(status, line);) {
                // The kernel lists caught signals as a hexadecimal mask in which signal n is bit n
                // - 1, so SIGTERM, 15, is 0x4000. The signal is sent only once this bit is set:
                // before that it would simply kill the starter, and nobody would pass the end on
                // to the daemon.
                if (line.starts_with("SigCgt:"))
                    return (std::stoull(line.substr(7), nullptr, 16) & 1 << (SIGTERM - 1)) != 0;
            }
            return false;
        };
        while (!catches_signals()) usleep(1000);
        kill(first, SIGTERM);
        for (;;) pause();
    });
    EXPECT_EQ(WEXITSTATUS(starter.status), 1);
    int daemon = 0;
    std::ifstream(log) >> daemon;
    // kill with signal 0 only asks whether the process exists. The number must be above 0 first,
    // since 0 would address the test's own process group.
    EXPECT_TRUE(daemon > 0 && kill(daemon, 0) != 0);
}

// The start lasts until the daemon has its port, and whoever waits for it learns why.
TEST_F(process, a_start_waits_for_a_taken_port_and_says_so) {
    for (bool foreground : {false, true}) {
        const std::string log = file(foreground ? "foreground" : "background");
        Ended starter = run([&] {
            if (!foreground) daemon_start();
            const HeldPort port;
            int other = socket(AF_INET, SOCK_STREAM, 0);
            sockaddr_in place{};
            place.sin_family = AF_INET;
            place.sin_port = htons(static_cast<uint16_t>(port.number));
            int on = 1;
            setsockopt(other, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
            // Status 2 tells a failed preparation apart from the result under test, which is 0.
            if (bind(other, reinterpret_cast<sockaddr*>(&place), sizeof(place)) != 0 || listen(other, 1) != 0) _exit(2);
            MSGS messages{};
            // Warnings are appended to this file. Text in it is the sign for the thread below that
            // the failed bind has been reported.
            add_msg_dest(&messages, MD_APPEND, M_WARNING, log.c_str(), nullptr);
            init_msg(nullptr, &messages);
            std::thread([&] {
                while (!fs::exists(log) || fs::file_size(log) == 0) usleep(10000);
                // In the foreground the message is all that is wanted. In the background the port
                // is set free, and the start has to finish with the server listening before the
                // daemon ends.
                if (foreground) _exit(0);
                close(other);
                wait_for_thread_server();
                _exit(0);
            }).detach();
            const char* error = nullptr;
            dlist* addresses = bnet_host2ipaddrs("127.0.0.1", AF_INET, &error);
            for (IPADDR* address : items_of<IPADDR>(addresses)) address->set_port_net(place.sin_port);
            workq_t queue;
            bnet_thread_server(addresses, 1, &queue, [](void*) -> void* { return nullptr; });
        });
        EXPECT_EQ(starter.status, 0);
        EXPECT_NE(starter.output.find("Cannot bind port"), std::string::npos) << starter.output;
    }
}

TEST_F(process, the_call_stack_names_the_program) {
    std::string output = run(stack_trace).output;
    // The first place named must follow the first ": " directly. If neither is found the check
    // fails too, because npos + 2 wraps round to 1.
    EXPECT_EQ(output.find("process/crash.cc:"), output.find(": ") + 2) << output;
    EXPECT_NE(output.find("lib_process_process_test"), std::string::npos) << output;
}

TEST_F(process, a_crash_leaves_a_dump_and_ends_in_order) {
    // Static, so that the child's lambda can use it without capturing, and so that
    // working_directory points to text that stays.
    static std::string path;
    path = folder;
    Ended ended = run([] {
        working_directory = path.c_str();
        bstrncpy(my_name, "fd", sizeof(my_name));
        init_signals([](int signal) {
            dprintf(1, "ended by %d", signal);
            _exit(3);
        });
        // A job that is still there at the crash, so the dump has one to list.
        JCR* jcr = new_jcr<JCR>(nullptr);
        jcr->JobId = 17;
        raise(SIGSEGV);
    });
    EXPECT_EQ(WEXITSTATUS(ended.status), 3);
    EXPECT_NE(ended.output.find("fd got signal 11 - Segmentation violation"), std::string::npos);
    EXPECT_NE(ended.output.find("ended by 11"), std::string::npos);
    std::string dump, traceback;
    for (auto& entry : fs::directory_iterator(folder)) {
        std::ifstream stream(entry.path());
        // The crash leaves a lock dump, known by its extension, and a traceback. Whatever has
        // another extension is taken for the traceback.
        std::string text(std::istreambuf_iterator<char>(stream), {});
        (entry.path().extension() == ".lockdump" ? dump : traceback) = text;
    }
    EXPECT_NE(traceback.find("Traceback of"), std::string::npos) << ended.output;
    EXPECT_NE(dump.find("njcrs=1"), std::string::npos);
    EXPECT_NE(dump.find("JobId=17 JobStatus=C"), std::string::npos);
}
