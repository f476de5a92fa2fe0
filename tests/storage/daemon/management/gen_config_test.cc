// The configuration that the daemon makes for itself, in an installation of its own.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "config/parse_conf.h"
#include "lib/messages/deliver.h"
#include "storage/daemon/commands.h"
#include "storage/storage.h"

using testing::HasSubstr;
namespace fs = std::filesystem;

// The installation is found by the place of the running program, so a copy of this one does the work there.
TEST(DISABLED_InTheInstallation, Start) {
    // Both names are bare, so it is the place of the running program that decides which files are
    // meant. Run from the copy under base/bin, this works on base/etc. The DISABLED_ prefix keeps
    // an ordinary test run from doing it.
    update_conf("dozuze-tmp.conf", "dozuzedevice.conf");
}

class GenConfig : public testing::Test {
protected:
    void SetUp() override {
        // mkdtemp replaces the X's inside base itself, so paths made from base are right only
        // after this line. That is why conf is composed at the end and not where it is declared.
        ASSERT_TRUE(mkdtemp(base.data()));
        for (const char* folder : {"/bin", "/etc", "/working"}) fs::create_directory(base + folder);
        fs::copy_file("/proc/self/exe", base + "/bin/program");
        conf = base + "/etc/dozuzedevice.conf";
    }
    void TearDown() override { fs::remove_all(base); }

    std::string start() {
        // The filter matches the one disabled test by its full name, so the copy doesn't run the
        // GenConfig tests and start itself again.
        std::string command =
            base + "/bin/program --gtest_also_run_disabled_tests --gtest_filter=DISABLED_* >/dev/null";
        EXPECT_EQ(system(command.c_str()), 0);
        std::stringstream text;
        text << std::ifstream(conf).rdbuf();
        struct stat info;
        EXPECT_EQ(stat(conf.c_str(), &info), 0);
        EXPECT_EQ(info.st_mode & 0777, 0600u) << "it holds passwords";
        return text.str();
    }

    std::string base = fs::temp_directory_path() / "install.XXXXXX";
    std::string conf;
};

TEST_F(GenConfig, TheFirstStartWritesItAndASavedOneReplacesIt) {
    // The input has awkward values: the password keeps its leading blank and loses the two at its
    // end, and a job limit of blanks alone counts as not given, which yields 200.
    std::ofstream(base + "/etc/device.conf")
        << "SerName = dir1\nPassword= a b  \nDevPort=19803\nMaxConcurrentJobs=  \n";
    std::string text = start();
    EXPECT_THAT(text, HasSubstr("Director {\n   Name = dir1\n   Password =\" a b\"\n}\n\nStorage {\n   "
                                "Name =dozuzedevice\n   SDPort =19803\n"));
    EXPECT_THAT(text, HasSubstr("   Maximum Concurrent Jobs =200\n"));
    EXPECT_THAT(text, HasSubstr("   director = dir1 = all, !skipped, !restored\n"));

    // The mark shows that a second start keeps an existing configuration and doesn't generate it
    // from device.conf again.
    std::ofstream(conf) << text << "# edited\n";
    EXPECT_THAT(start(), HasSubstr("# edited"));

    // A waiting dozuze-tmp.conf wins over the existing configuration and is gone afterwards, so it
    // is taken over once.
    std::ofstream(base + "/etc/dozuze-tmp.conf") << text << "# saved\n";
    EXPECT_THAT(start(), HasSubstr("# saved"));
    EXPECT_FALSE(fs::exists(base + "/etc/dozuze-tmp.conf"));

    // And it is one that the daemon can read.
    init_msg(nullptr, nullptr);
    CONFIG* parser = new_config_parser();
    ASSERT_TRUE(parse_sd_config(parser, conf.c_str(), M_ERROR));
    EXPECT_STREQ(next_device(nullptr)->hdr.name, "dozuze_defdev");
    EXPECT_EQ(next_storage(nullptr)->max_concurrent_jobs, 200u);
}
