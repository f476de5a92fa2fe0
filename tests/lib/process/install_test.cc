// The installation files.
#include "lib/process/install.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <sys/stat.h>

#include <gtest/gtest.h>

namespace {

// Checks reading, changing and deleting of "name=value" lines in a configuration file, and the
// search for the program's base folder. Each test of the file gets a temporary folder of its own,
// writes a whole text, calls the function and compares the value or the whole text afterwards. The
// folder is removed with the fixture.
struct InstallFile : testing::Test {
    InstallFile() {
        char name[] = "/tmp/install_test_XXXXXX";
        folder = mkdtemp(name);
        path = folder + "/master.conf";
    }
    ~InstallFile() override { std::filesystem::remove_all(folder); }
    // The temporary stream is closed at the end of the statement, so the text is on disk before
    // the function under test reads it.
    void write(const std::string& text) { std::ofstream(path) << text; }
    std::string text() {
        std::stringstream all;
        all << std::ifstream(path).rdbuf();
        return all.str();
    }
    std::string value(const char* key) {
        char value[255] = "untouched";
        // "no untouched" shows both that nothing was found and that the buffer was left alone.
        return ReadConfig(path.c_str(), key, value) ? value : std::string("no ") + value;
    }
    std::string folder;
    std::string path;
};

} // namespace

TEST_F(InstallFile, reads_the_first_entry_with_the_name) {
    write("no entry\r\nMaxConcurrentJobs = 200\r\nPort=1\nPort=2\nEmpty=\nLong=" + std::string(400, 'x') + "\n");
    EXPECT_EQ(value("MaxConcurrentJobs"), " 200");
    EXPECT_EQ(value("Port"), "1");
    EXPECT_EQ(value("Empty"), "");
    // The buffer of 255 has room for 254 characters and the final zero.
    EXPECT_EQ(value("Long"), std::string(254, 'x'));
    EXPECT_EQ(value("port"), "no untouched");
}

TEST_F(InstallFile, changes_and_removes_every_entry_and_keeps_the_rest) {
    // None of these lines may change: "Port = 9102" has a blank before the sign and isn't taken
    // for a "Port=" entry.
    std::string rest = "# Port of the daemon\nPort = 9102\nLong=" + std::string(400, 'x') + "\n\nlast";
    write("Port=1\n" + rest + "\nPort=2");
    EXPECT_TRUE(AddOrAltConfig(path.c_str(), "Port", "Port=7"));
    EXPECT_EQ(text(), "Port=7\n" + rest + "\nPort=7\n");
    EXPECT_TRUE(DeleteConfig(path.c_str(), "Port"));
    EXPECT_EQ(text(), rest + "\n");
    write(rest);
    EXPECT_TRUE(AddOrAltConfig(path.c_str(), "Name", "Name=sd"));
    EXPECT_EQ(text(), rest + "\nName=sd\n");
    struct stat info;
    stat(path.c_str(), &info);
    EXPECT_EQ(info.st_mode & 0777, 0600u);
    // A line break would smuggle in a second entry, so the call fails.
    EXPECT_FALSE(AddOrAltConfig(path.c_str(), "Name", "Name=sd\nPassword=x"));
    EXPECT_FALSE(AddOrAltConfig((path + "2").c_str(), "Name", "Name=sd"));
    // Only master.conf is there: the missing file wasn't created, and no temporary one was left
    // behind.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
}

TEST(install, finds_the_base_folder) {
    char base[1000];
    ASSERT_TRUE(get_base_exepath(base, sizeof(base)));
    std::string program = std::filesystem::read_symlink("/proc/self/exe");
    EXPECT_TRUE(program.starts_with(std::string(base) + "/"));
    // Two slashes remain, as in "/bin/program", so the base is the folder above the program's own.
    EXPECT_EQ(std::count(program.begin() + strlen(base), program.end(), '/'), 2);
}
