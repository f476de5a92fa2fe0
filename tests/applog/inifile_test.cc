// INI files: what is read, and that a rewrite loses nothing.
#include "applog/inifile.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <sstream>

namespace fs = std::filesystem;

namespace {

// Tries CInifile on real files. The fixture points it at test.ini in a temporary folder; put()
// writes the starting text and get() returns the result, both in binary mode so that line ends
// compare byte for byte. The tables cover reading and rewriting, and the remaining tests cover
// refused writes and the file's mode and link.
class InifileTest : public testing::Test {
protected:
    InifileTest() {
        std::string name = testing::TempDir() + "inifile.XXXXXX";
        folder_ = mkdtemp(name.data());
        path_ = folder_ + "/test.ini";
        ini_.SetIniFile(path_.c_str());
    }
    ~InifileTest() override { fs::remove_all(folder_); }

    void put(const std::string& text) { std::ofstream(path_, std::ios::binary) << text; }
    std::string get() const {
        std::ostringstream text;
        // A missing or empty file gives an empty string.
        text << std::ifstream(path_, std::ios::binary).rdbuf();
        return text.str();
    }

    std::string folder_, path_;
    CInifile ini_;
};

TEST_F(InifileTest, Reads) {
    // The number column is 7 where nothing is found, the value preset below. Conversion stops at
    // the first character that doesn't fit: " -5x" gives -5. A ';' before the header or before the
    // '=' hides what follows it.
    struct {
        const char* file;
        const char* key;
        const char* value; // null: not found
        int number;
    } cases[] = {
        {"[Cfg]\nStartup=0\r\nStartup=1\n", "Startup", "1", 1},  // the last match wins
        {"[Cfg]\nTrace=1 ; on for now\n", "Trace", "1 ", 1},     // a ';' ends the value
        {"[Cfg]\nA=2\n; note\nTrace=1\n", "Trace", nullptr, 7},  // a comment ends the section
        {"[Cfg]\nA=2\n[Other]\nTrace=1\n", "Trace", nullptr, 7}, // so does the next section
        {"[Other]\nTrace=1\n[Cfg]\nTrace= -5x\n", "Trace", " -5x", -5},
        {";[Cfg]\nTrace=1\n", "Trace", nullptr, 7},
        {"[Cfg]\nTrace ;=1\n", "Trace", nullptr, 7},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file);
        put(c.file);
        // The presets show that a failed lookup leaves the caller's variable alone.
        std::string value = "untouched";
        int number = 7;
        EXPECT_EQ(ini_.GetPrivateProfileString("Cfg", c.key, value), c.value != nullptr);
        EXPECT_EQ(value, c.value ? c.value : "untouched");
        EXPECT_EQ(ini_.GetPrivateProfileInt("Cfg", c.key, number), c.value != nullptr);
        EXPECT_EQ(number, c.number);
    }
    std::string value;
    EXPECT_FALSE(ini_.GetPrivateProfileString(nullptr, "Trace", value));
    EXPECT_FALSE(ini_.GetPrivateProfileString("Cfg", nullptr, value));
}

TEST_F(InifileTest, Rewrites) {
    // A change rewrites the whole file with \r\n and drops empty lines and the comment behind the
    // replaced value. A new key goes to the end of its section, which a comment line also ends:
    // K=3 lands before "; K=9". A missing section is appended.
    struct {
        const char* before;
        const char* key;
        const char* value;
        const char* after;
    } cases[] = {
        {"", "K", "1", "[Cfg]\r\nK=1\r\n"},
        {"[Cfg]\nK=1\n\nL=2", "K", "1", "[Cfg]\nK=1\n\nL=2"}, // the value is there: nothing is touched
        {"[A]\nx=1\n\n[Cfg]\nL=2\n", "K", "3", "[A]\r\nx=1\r\n[Cfg]\r\nL=2\r\nK=3\r\n"},
        {"[Cfg]\nL=2\n\n[B]\ny=1\n", "K", "3", "[Cfg]\r\nL=2\r\nK=3\r\n[B]\r\ny=1\r\n"},
        {"; top\n[Cfg]\nK=2 ; why\nL=2\n", "K", "3", "; top\r\n[Cfg]\r\nK=3\r\nL=2\r\n"},
        {"[Cfg]\nL=2\n; K=9\nM=1\n", "K", "3", "[Cfg]\r\nL=2\r\nK=3\r\n; K=9\r\nM=1\r\n"},
        {"[B]\nK=1\n", "K", "3", "[B]\r\nK=1\r\n[Cfg]\r\nK=3\r\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.before);
        put(c.before);
        EXPECT_TRUE(ini_.WritePrivateProfileString("Cfg", c.key, c.value));
        EXPECT_EQ(get(), c.after);
    }
}

TEST_F(InifileTest, FailedRewriteLeavesTheFile) {
    // Writing doesn't create a file that isn't there.
    EXPECT_FALSE(ini_.WritePrivateProfileInt("Cfg", "K", 1));
    EXPECT_FALSE(fs::exists(path_));

    std::string lines = "[Cfg]\n";
    // With its header the text has 512 lines, so the new key would be the 513th. The other text
    // exceeds MAX_FILE by the six bytes of its header.
    for (int i = 0; i < 511; i++) {
        lines += "a=1\n";
    }
    for (const std::string& text : {lines, "[Cfg]\n" + std::string(CInifile::MAX_FILE, 'x')}) {
        put(text);
        EXPECT_FALSE(ini_.WritePrivateProfileInt("Cfg", "K", 1));
        EXPECT_EQ(get(), text);
    }
    put("[Cfg]\nK=1\n");
    // "K=" and 510 characters make 512 before the line end, which is refused as well.
    EXPECT_FALSE(ini_.WritePrivateProfileString("Cfg", "K", std::string(510, 'v').c_str()));
    EXPECT_EQ(get(), "[Cfg]\nK=1\n");
    EXPECT_EQ(std::distance(fs::directory_iterator(folder_), fs::directory_iterator()), 1); // nothing left beside it
}

TEST_F(InifileTest, RewriteKeepsRightsAndLinks) {
    put("[Cfg]\nK=1\n");
    chmod(path_.c_str(), 0640);
    std::string link = folder_ + "/link.ini";
    // The target is relative and resolves in the link's own folder.
    fs::create_symlink("test.ini", link);
    ini_.SetIniFile(link.c_str());
    EXPECT_TRUE(ini_.WritePrivateProfileInt("Cfg", "K", -2));
    // Replacing the path by a new file would turn the link into a plain file and leave test.ini
    // unchanged.
    EXPECT_TRUE(fs::is_symlink(link));
    EXPECT_EQ(get(), "[Cfg]\r\nK=-2\r\n");
    // If the rewrite makes a new file, it has to carry over the mode set above.
    EXPECT_EQ(fs::status(path_).permissions(), fs::perms(0640));
}

} // namespace
