// The installation file and common helpers.
#include "lib/process/install.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <sys/stat.h>
#include <vector>

#include <gtest/gtest.h>

#include "lib/core/list.h"

namespace {

struct InstallFile : testing::Test {
    InstallFile() {
        char name[] = "/tmp/install_test_XXXXXX";
        folder = mkdtemp(name);
        path = folder + "/master.conf";
    }
    ~InstallFile() override { std::filesystem::remove_all(folder); }
    void write(const std::string& text) { std::ofstream(path) << text; }
    std::string text() {
        std::stringstream all;
        all << std::ifstream(path).rdbuf();
        return all.str();
    }
    std::string value(const char* key) {
        char value[255] = "untouched";
        return ReadConfig(path.c_str(), key, value) ? value : std::string("no ") + value;
    }
    std::string folder;
    std::string path;
};

std::vector<std::string> pieces(const char* text, char separator, bool only_new) {
    alist list(10, true);
    int size = only_new ? split_string_delsame(text, separator, &list) : split_string(text, separator, &list);
    std::vector<std::string> result;
    for (int i = 0; i < size; i++) {
        result.push_back(static_cast<char*>(list[i]));
    }
    return result;
}

} // namespace

TEST_F(InstallFile, reads_the_first_entry_with_the_name) {
    write("no entry\r\nMaxConcurrentJobs = 200\r\nPort=1\nPort=2\nEmpty=\nLong=" + std::string(400, 'x') + "\n");
    EXPECT_EQ(value("MaxConcurrentJobs"), " 200");
    EXPECT_EQ(value("Port"), "1");
    EXPECT_EQ(value("Empty"), "");
    EXPECT_EQ(value("Long"), std::string(254, 'x'));
    EXPECT_EQ(value("port"), "no untouched");
}

TEST_F(InstallFile, changes_and_removes_every_entry_and_keeps_the_rest) {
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
    EXPECT_FALSE(AddOrAltConfig(path.c_str(), "Name", "Name=sd\nPassword=x"));
    EXPECT_FALSE(AddOrAltConfig((path + "2").c_str(), "Name", "Name=sd"));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
}

TEST_F(InstallFile, is_replaced_behind_its_link) {
    write("old");
    std::string link = folder + "/link";
    std::filesystem::create_symlink(path, link);
    EXPECT_TRUE(replace_file(link, std::string(100000, 'x')));
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    EXPECT_EQ(text(), std::string(100000, 'x'));
    EXPECT_FALSE(replace_file(folder + "/no/such/folder", "x"));
}

TEST_F(InstallFile, commands_are_waited_for) {
    EXPECT_TRUE(run_script(("echo output; echo done > " + path + "; exit 3").c_str()));
    EXPECT_EQ(text(), "done\n");
    EXPECT_FALSE(run_script(nullptr));
    EXPECT_TRUE(is_file_exist(path.c_str()) && is_dir_exist(folder.c_str()));
    EXPECT_FALSE(is_dir_exist(path.c_str()) || is_file_exist(nullptr));
}

TEST(install, sizes_in_binary_units) {
    const struct {
        uint64 value;
        const char* text;
    } cases[] = {
        {512, "512 B"},           {1023, "1.023 KB"},        {1024, "1.000 KB"},
        {1536, "1.512 KB"},       {1 << 20, "1.000 MB"},     {5ull << 30, "5.000 GB"},
        {1ull << 50, "1.024 PB"}, {10ull << 30, "10.00 GB"}, {~0ull, "16.77 EB"},
    };
    for (const auto& c : cases) {
        char buffer[27];
        EXPECT_STREQ(edit_uint64_with_suffix_ex(c.value, buffer), c.text);
    }
}

TEST(install, splits_and_trims) {
    using List = std::vector<std::string>;
    EXPECT_EQ(pieces("a,b,,c", ',', false), (List{"a", "b", "c"}));
    EXPECT_EQ(pieces(",a", ',', false), (List{",a"}));
    EXPECT_EQ(pieces("", ',', false), List());
    EXPECT_EQ(pieces("x y x", ' ', true), (List{"x", "y"}));
    char text[] = "  ab c  ";
    EXPECT_STREQ(trim(text), "ab c");
    char blanks[] = "   ";
    EXPECT_STREQ(trim(blanks), "");
    char path[] = "/a/b";
    char_replace(path, '/', '_');
    EXPECT_STREQ(path, "_a_b");
    char now[30] = "untouched";
    EXPECT_FALSE(get_current_time(now, 0));
    EXPECT_STREQ(now, "untouched");
    EXPECT_TRUE(get_current_time(now, sizeof(now)));
    EXPECT_EQ(std::string(now).find_first_not_of("0123456789/: "), std::string::npos);
    EXPECT_EQ(strlen(now), 19u);
}

TEST(install, finds_the_base_folder) {
    char base[1000];
    ASSERT_TRUE(get_base_exepath(base, sizeof(base)));
    std::string program = std::filesystem::read_symlink("/proc/self/exe");
    EXPECT_TRUE(program.starts_with(std::string(base) + "/"));
    EXPECT_EQ(std::count(program.begin() + strlen(base), program.end(), '/'), 2);
}
