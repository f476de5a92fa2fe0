// The log has one object for each process, so every case runs in a child of its own and looks at the files it left.
#include "applog/clog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>
#include <thread>
#include <vector>

namespace fs = std::filesystem;

namespace {

// Checks the log through what it leaves on disk. The fixture prepares a temporary folder and a
// time zone, run() forks a child that sets up the log and performs the steps, and the parent then
// reads the file whose name day() builds from the local date. Expectations belong in the parent,
// because a failure recorded in the child would be lost with it; the child can report trouble
// through its exit status alone.
std::string day(int days_ago) {
    time_t then = time(nullptr) - days_ago * 86400;
    tm local;
    localtime_r(&then, &local);
    char name[32];
    strftime(name, sizeof(name), "%Y%m%d.log", &local);
    return name;
}

// Owns a temporary folder with the neighbours work and log, and removes it after the test. The
// children inherit the time zone set here.
class ClogTest : public testing::Test {
protected:
    ClogTest() {
        // It is noon, so that no test runs over midnight.
        setenv("TZ", ("NOON" + std::to_string(time(nullptr) / 3600 % 24 - 12)).c_str(), 1);
        // In a POSIX zone the number is what has to be added to local time to reach UTC. At 15:20
        // UTC the name is NOON3 and local time 12:20; at 05:20 it is NOON-7, again 12:20.
        // localtime_r need not read TZ itself, hence the call.
        tzset();
        std::string name = testing::TempDir() + "clog.XXXXXX";
        // mkdtemp writes the final name into the buffer of the string, which therefore has to be
        // writable.
        folder_ = mkdtemp(name.data());
        fs::create_directories(folder_ + "/work");
        fs::create_directories(log());
    }
    ~ClogTest() override { fs::remove_all(folder_); }

    std::string log() const { return folder_ + "/log"; }
    void settings(const std::string& text) const { std::ofstream(log() + "/log.ini") << text; }

    // Runs the steps in a child whose log lies in log().
    void run(const std::function<void()>& steps) {
        pid_t child = fork();
        if (child == 0) {
            // The child stands in work, so that the folder beside it is log. A failed chdir shows
            // up as status 1.
            chdir((folder_ + "/work").c_str()) == 0 ? SetLogHome(LogHome::beside_working_directory) : _exit(1);
            SetAppName("app");
            steps();
            // _exit keeps the child from returning into the test runner and from running the exit
            // handlers and flushing the buffers it copied from the parent.
            _exit(0);
        }
        // The -1 makes the check below fail if waitpid gives no status. Zero means a normal exit
        // with code 0, so a child killed by a signal fails too.
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }

    std::vector<std::string> lines(const std::string& name) const {
        std::vector<std::string> result;
        std::ifstream file(log() + "/" + name);
        for (std::string line; std::getline(file, line);) {
            result.push_back(line);
        }
        return result;
    }
    std::vector<std::string> lines() const { return lines("app" + day(0)); }

    std::string folder_;
};

TEST_F(ClogTest, SettingsDecideWhatIsWritten) {
    // Without a file Info is written and Debug is not. Just the value 1 switches a level on: both
    // 0 and 2 silence Info. A level without a name is still written, but level 0 is not.
    struct {
        const char* settings; // null: no file
        unsigned level;
        const char* line; // null: nothing is written
    } cases[] = {
        {nullptr, AL_INFO, R"(\[[0-9]{2}:[0-9]{2}:[0-9]{2}\.[0-9]{3}\]\|\[[0-9a-f]{4,}\]\|\[Info\]\|PoolId=3)"},
        {nullptr, AL_DEBUG, nullptr},
        {nullptr, 3, R"(.*\|\[Unkown\]\|PoolId=3)"},
        {nullptr, 0, nullptr},
        {"[Cfg]\nInfo=0\n", AL_INFO, nullptr},
        {"[Cfg]\nInfo=2\n", AL_INFO, nullptr},
        {"[Cfg]\nDebug=1\n", AL_DEBUG, R"(.*\|\[Debug\]\|PoolId=3)"},
        {"[Cfg]\nDebug=2\n", AL_DEBUG, nullptr},
        {"[Cfg]\nFileLine=1\nFunction=1\n", AL_ERROR,
         R"(\[[^|]*\]\|\[[^|]*\]\|\[autoprune:92\]\|\[Error\]\|\[prune_volumes\]\|PoolId=3)"},
        {"[Cfg]\nDiskFile=0\n", AL_ERROR, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings ? c.settings : "no settings");
        // The folder goes as well, so that neither lines nor settings of the previous case count
        // in this one.
        fs::remove_all(log());
        fs::create_directories(log());
        if (c.settings) {
            settings(c.settings);
        }
        run([&c] { GenericLogImpl("autoprune", 92, "prune_volumes")(c.level, "PoolId=%d", 3); });
        // This has to stop the test on a wrong count, since the first line is accessed next.
        ASSERT_EQ(lines().size(), c.line ? 1 : 0);
        if (c.line) {
            EXPECT_THAT(lines()[0], testing::MatchesRegex(c.line));
        }
    }
}

TEST_F(ClogTest, AnEditCountsFromTheNextLine) {
    run([this] {
        LOGMSG(AL_INFO, "one");
        // The temporary stream closes at the end of this statement, so the whole text is in the
        // file before the next line is logged.
        settings("[Cfg]\nInfo=0\n");
        LOGMSG(AL_INFO, "two");
        settings("[Cfg]\nInfo=1\n"); // the same size, within the same second
        LOGMSG(AL_INFO, "three");
        fs::remove(log() + "/log.ini");
        LOGMSG(AL_INFO, "four");
    });
    // The lines are "one", "three" and "four": "two" was switched off, and removing the file
    // brought back the default.
    ASSERT_EQ(lines().size(), 3);
    EXPECT_TRUE(lines()[1].ends_with("|three"));
}

// From now on any system call but a look at a descriptor's state and the end of the process kills it.
void allow_no_file_access() {
    // The filter loads the number of the system call and compares it. A match on ioctl jumps over
    // two rules and a match on exit_group over one, both landing on ALLOW; anything else falls
    // through to the kill.
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_ioctl, 2, 0),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_exit_group, 1, 0),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    sock_fprog program = {std::size(rules), rules};
    // An unprivileged process may install a filter only after giving up new privileges. Status 2
    // makes run() fail, as the test would prove nothing without the filter.
    if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0 || prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) != 0) {
        _exit(2);
    }
}

TEST_F(ClogTest, ALineThatIsNotWantedCostsNeitherFileAccessNorFormatting) {
    settings("[Cfg]\nInfo=0\n");
    run([] {
        // These two lines come before the filter, while the log may still open its file and read
        // its settings.
        LOGMSG(AL_ERROR, "one");
        LOGMSG(AL_INFO, "two");
        allow_no_file_access();
        // Nothing is normally mapped at this address, so formatting the text would crash the
        // child.
        auto* unreadable = reinterpret_cast<const char*>(16);
        for (int i = 0; i < 1000; i++) {
            LOGMSG(AL_INFO, "%s", unreadable);
            LOGMSG(AL_DEBUG, "%s", unreadable);
        }
        syscall(SYS_exit_group, 0); // _exit makes the sanitizers do more
    });
    EXPECT_EQ(lines().size(), 1);
}

TEST_F(ClogTest, SettingsAreFoundWhereverTheyComeFrom) {
    std::string folder = log(), beside = log() + ".old", file = log() + "/log.ini", own = folder_ + "/own.ini";
    run([&] {
        LOGMSG(AL_INFO, "1");
        std::ofstream(own) << "[Cfg]\nInfo=0\n";
        fs::rename(own, file); // as editors do
        LOGMSG(AL_INFO, "no");
        fs::rename(folder, beside); // the whole folder is replaced
        fs::create_directories(folder);
        LOGMSG(AL_INFO, "2");
        // The stream stays open, so the settings have to count from the flush and not from the
        // closing of the file.
        std::ofstream open(file);
        open << "[Cfg]\nInfo=0\n" << std::flush;
        LOGMSG(AL_INFO, "no");
        pid_t child = fork(); // which doesn't take the notices from its parent
        if (child == 0) {
            settings("[Cfg]\nInfo=1\n");
            LOGMSG(AL_INFO, "3");
            _exit(0);
        }
        waitpid(child, nullptr, 0);
        // The edit came from another process, and this one has to notice it too: with Info=0 still
        // in force, the 4 would be missing.
        LOGMSG(AL_INFO, "4");
    });
    std::string written;
    // Both folders are read and the characters sorted, so it doesn't matter which folder received
    // which line. A wrongly written "no" would add an 'o'.
    for (const std::string& name : {beside, folder}) {
        std::ifstream lines(name + "/app" + day(0));
        for (std::string line; std::getline(lines, line);) {
            written += line.back();
        }
    }
    std::sort(written.begin(), written.end());
    EXPECT_EQ(written, "1234");
}

TEST_F(ClogTest, LongMessageIsCut) {
    run([] {
        LOGMSG(AL_INFO, "%s", std::string(7000, 'x').c_str());
        LOGMSG(AL_INFO, "next");
    });
    ASSERT_EQ(lines().size(), 2);
    // getline drops the newline, hence the + 1: the whole line takes 6138 bytes on disk.
    EXPECT_EQ(lines()[0].size() + 1, 6138);
    EXPECT_TRUE(lines()[1].ends_with("|next"));
}

TEST_F(ClogTest, NewDayOpensItsFileAndClearsOldOnes) {
    for (int days : {6, 7, 8}) {
        std::ofstream(log() + "/app" + day(days)) << "old";
        std::ofstream(log() + "/other" + day(days)) << "old";
    }
    std::ofstream(log() + "/app" + day(0)) << "earlier\n";
    run([] { LOGMSG(AL_INFO, "today"); });
    // The line of today joins the "earlier" one instead of replacing it. Below, six days is the
    // last age that is kept, and files of another name stay whatever their age.
    EXPECT_EQ(lines().size(), 2);
    EXPECT_TRUE(fs::exists(log() + "/app" + day(6)));
    EXPECT_FALSE(fs::exists(log() + "/app" + day(7)));
    EXPECT_FALSE(fs::exists(log() + "/app" + day(8)));
    EXPECT_TRUE(fs::exists(log() + "/other" + day(8)));

    // Midnight passes: two time zones 26 hours apart never have the same date.
    fs::remove_all(log());
    fs::create_directories(log());
    run([] {
        // WWW12 is twelve hours behind UTC and EEE-14 fourteen ahead. At 10:00 UTC on the 2nd, it
        // is 22:00 on the 1st in one and 00:00 on the 3rd in the other.
        setenv("TZ", "WWW12", 1);
        tzset();
        LOGMSG(AL_INFO, "before");
        setenv("TZ", "EEE-14", 1);
        tzset();
        LOGMSG(AL_INFO, "after");
    });
    EXPECT_EQ(std::distance(fs::directory_iterator(log()), fs::directory_iterator()), 2);
}

TEST_F(ClogTest, ThreadsKeepTheirLinesAndPlaces) {
    settings("[Cfg]\nFileLine=1\n");
    run([] {
        std::vector<std::thread> threads;
        for (unsigned t = 1; t <= 8; t++) {
            threads.emplace_back([t] {
                std::string file = "file" + std::to_string(t);
                for (int i = 0; i < 500; i++) {
                    GenericLogImpl(file.c_str(), t, "f")(AL_INFO, "from %u.", t);
                }
            });
        }
        for (auto& thread : threads) {
            thread.join();
        }
    });
    for (const std::string& line : lines()) {
        ASSERT_THAT(line,
                    testing::MatchesRegex(R"(\[[^|]*\]\|\[[^|]*\]\|\[file[1-8]:[1-8]\]\|\[Info\]\|from [1-8]\.)"));
        // The message ends in a digit and a period, so the thread's number is the last character
        // but one. The place in the same line has to carry that number, such as file3:3 with "from
        // 3."; a place shared between threads would mix them.
        char thread = line[line.size() - 2];
        EXPECT_NE(line.find(std::string("file") + thread + ":" + thread), std::string::npos) << line;
    }
    // Eight threads with 500 lines each; a lost or torn line changes the count or fails the
    // pattern above.
    EXPECT_EQ(lines().size(), 4000);
}

} // namespace
