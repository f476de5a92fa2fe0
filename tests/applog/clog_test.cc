// The log has one object for each process, so every case runs in a child of its own and looks at the files it left.
#include "applog/clog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>
#include <thread>
#include <vector>

namespace fs = std::filesystem;

namespace {

std::string day(int days_ago) {
    time_t then = time(nullptr) - days_ago * 86400;
    tm local;
    localtime_r(&then, &local);
    char name[32];
    strftime(name, sizeof(name), "%Y%m%d.log", &local);
    return name;
}

class ClogTest : public testing::Test {
protected:
    ClogTest() {
        std::string name = testing::TempDir() + "clog.XXXXXX";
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
            chdir((folder_ + "/work").c_str()) == 0 ? SetLogHome(LogHome::beside_working_directory) : _exit(1);
            SetAppName("app");
            steps();
            _exit(0);
        }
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
        fs::remove_all(log());
        fs::create_directories(log());
        if (c.settings) {
            settings(c.settings);
        }
        run([&c] { GenericLogImpl("autoprune", 92, "prune_volumes")(c.level, "PoolId=%d", 3); });
        ASSERT_EQ(lines().size(), c.line ? 1 : 0);
        if (c.line) {
            EXPECT_THAT(lines()[0], testing::MatchesRegex(c.line));
        }
    }
}

TEST_F(ClogTest, AnEditCountsFromTheNextLine) {
    run([this] {
        LOGMSG(AL_INFO, "one");
        settings("[Cfg]\nInfo=0\n");
        LOGMSG(AL_INFO, "two");
        settings("[Cfg]\nInfo=1\n"); // the same size, within the same second
        LOGMSG(AL_INFO, "three");
        fs::remove(log() + "/log.ini");
        LOGMSG(AL_INFO, "four");
    });
    ASSERT_EQ(lines().size(), 3);
    EXPECT_TRUE(lines()[1].ends_with("|three"));
}

TEST_F(ClogTest, LongMessageIsCut) {
    run([] {
        LOGMSG(AL_INFO, "%s", std::string(7000, 'x').c_str());
        LOGMSG(AL_INFO, "next");
    });
    ASSERT_EQ(lines().size(), 2);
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
    EXPECT_EQ(lines().size(), 2);
    EXPECT_TRUE(fs::exists(log() + "/app" + day(6)));
    EXPECT_FALSE(fs::exists(log() + "/app" + day(7)));
    EXPECT_FALSE(fs::exists(log() + "/app" + day(8)));
    EXPECT_TRUE(fs::exists(log() + "/other" + day(8)));

    // Midnight passes: two time zones 26 hours apart never have the same date.
    fs::remove_all(log());
    fs::create_directories(log());
    run([] {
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
        char thread = line[line.size() - 2];
        EXPECT_NE(line.find(std::string("file") + thread + ":" + thread), std::string::npos) << line;
    }
    EXPECT_EQ(lines().size(), 4000);
}

} // namespace
