// The option files of plug-ins.
#include "config/ini.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

#include <gtest/gtest.h>

#include "config/parse_conf.h"
#include "lib/core/list.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"

// The library asks its program for these; option files need none of them.
union URES {
    MSGS msgs;
};
URES res_all;
int32_t res_all_size = sizeof(res_all), r_first, r_last;
RES_TABLE resources[1];
RES** res_head;
void save_resource(int32_t, RES_ITEM*, int32_t) {}
void dump_resource(int32_t, RES*, PRINT_HANDLER*, void*) {}
void free_resource(RES*, int32_t) {}

namespace {

// Messages gathered by the callback that the fixture registers; cleared for each test and before
// each faulty text.
std::string errors;

// Gives a test its own folder and makes it the current one, so that plain names such as "file" and
// "description" end up there and vanish with it.
struct OptionFile : testing::Test {
    OptionFile() {
        // mkdtemp writes the final name over the X's, so this has to be a writable array.
        char name[] = "/tmp/ini_test_XXXXXX";
        folder = mkdtemp(name);
        std::filesystem::current_path(folder);
        // Points into the member folder, which therefore must not change while the test runs.
        working_directory = folder.c_str();
        errors.clear();
        register_message_callback([](int, const char* text) { errors += text; });
    }
    ~OptionFile() override {
        register_message_callback(nullptr);
        std::filesystem::remove_all(folder);
    }
    // Overwrites the same file at each call. The stream is a temporary and closes at the end of
    // its statement, so the text is on disk before a parser opens it.
    const char* write(const std::string& text) {
        std::ofstream("file") << text;
        return "file";
    }
    std::string folder;
};

} // namespace

// Goes the whole way round: a table of options becomes a description, a second object learns its
// options from that, reads values, writes them out and reads its own output again.
TEST_F(OptionFile, description_and_values_come_back) {
    ini_items options[] = {
        {"folder", ini_store_str, "The \"data\"", true, "/var/lib", false, {}},
        {"depth", ini_store_pint64, nullptr, false, nullptr, false, {}},
        {"big", ini_store_pint32, nullptr, false, nullptr, false, {}},
        {"fast", ini_store_bool, nullptr, false, nullptr, false, {}},
        {"host", ini_store_name, nullptr, false, nullptr, false, {}},
        {"skip", ini_store_alist_str, nullptr, false, nullptr, false, {}},
        {nullptr, nullptr, nullptr, 0, nullptr, false, {}},
    };
    ConfigFile writer;
    writer.option_table = options;
    writer.header_version = 3;
    POOL_MEM text;
    int length = writer.serialize(text);
    EXPECT_EQ(length, static_cast<int>(strlen(text.c_str())));
    EXPECT_STREQ(text.c_str(), "# Plugin configuration file\n# Version 3\n"
                               "OptPrompt=\"The \\\"data\\\"\"\nOptDefault=\"/var/lib\"\nOptRequired=yes\n"
                               "folder=@STR@\n\ndepth=@PINT64@\n\nbig=@PINT32@\n\nfast=@BOOL@\n\nhost=@NAME@\n\n"
                               "skip=@ALIST@\n\n");
    ASSERT_TRUE(writer.serialize("description"));

    ConfigFile reader;
    ASSERT_TRUE(reader.unserialize("description")) << errors;
    EXPECT_STREQ(reader.option_table[0].prompt_text, "The \"data\"");
    // Lookup ignores case and returns the position in the table, or -1 for an unknown name.
    EXPECT_EQ(reader.get_item("SKIP"), 5);
    // The numbers are 2^64 - 1 and one above 2147483647, so either would be damaged in a signed
    // type of its width. A repeated "skip" adds to the list.
    ASSERT_TRUE(reader.parse(write("Folder = \"/srv/my data\"\ndepth = 18446744073709551615; big = 4000000000\n"
                                   "fast = ON\nhost = @me\nskip = a\nskip = \"5\"\n")))
        << errors;
    reader.header_version = 3;
    reader.dump_results(text);
    EXPECT_STREQ(text.c_str(), "# Plugin configuration file\n# Version 3\n# The \"data\"\nfolder=\"/srv/my data\"\n\n"
                               "depth=18446744073709551615\n\nbig=4000000000\n\nfast=yes\n\nhost=\"@me\"\n\n"
                               "skip=a\nskip=\"5\"\n\n");
    ASSERT_TRUE(reader.dump_string(text.c_str(), static_cast<int32_t>(strlen(text.c_str()))));
    // The old values go first, so what is compared below must come from the dumped file.
    reader.clear_items();
    ASSERT_TRUE(reader.parse(reader.dump_file_name));
    EXPECT_STREQ(reader.option_table[0].option_value.strval, "/srv/my data");
    EXPECT_EQ(reader.option_table[5].option_value.alistval->size(), 2);
    EXPECT_EQ(errors, "");
}

TEST_F(OptionFile, mistakes_are_reported) {
    // Fills the table to its last place; one more option, as in the first faulty text below, is
    // too many.
    std::string many;
    for (int i = 0; i < MAX_INI_ITEMS; i++) {
        many += "option-" + std::to_string(i) + "=@INT32@\n";
    }
    ConfigFile file;
    EXPECT_TRUE(file.unserialize(write(many)));
    EXPECT_EQ(file.get_item("option-31"), 31);
    // After a refused description no option may be left, not even those read before the mistake.
    // In the second text no option follows the OptRequired line.
    for (const std::string& text : {many + "more=@STR@\n", std::string("a=@STR@\nOptRequired=yes\n"),
                                    std::string("a=@NOTHING@\n"), std::string("a @STR@\n")}) {
        EXPECT_FALSE(file.unserialize(write(text))) << text;
        EXPECT_EQ(file.get_item("a"), -1);
        EXPECT_FALSE(file.option_table[0].option_name);
    }
    // OptRequired belongs to the option after it, here size.
    ASSERT_TRUE(file.unserialize(write("OptRequired=yes\nsize=@PINT32@\nfast=@BOOL@\n")));
    const struct {
        const char* text;
        const char* error;
    } cases[] = {
        {"fast=yes\n", "size required but not found"},
        {"size=1\nother=2\n", "Keyword other not found"},
        {"size=1\nfast=maybe\n", "Expect YES, NO, ON, OFF, TRUE, or FALSE, got: maybe"},
        {"size=big\n", "expected a positive integer number, got: big"},
        {"size \"5\"\n", "expected an equals, got: 5"},
        {"", "size required but not found"},
    };
    for (const auto& c : cases) {
        errors.clear();
        // Without this, the size stored by an earlier case could satisfy the last one, which
        // expects it to be missing.
        file.clear_items();
        EXPECT_FALSE(file.parse(write(c.text))) << c.text;
        EXPECT_NE(errors.find(c.error), errors.npos) << errors;
    }
    EXPECT_FALSE(file.parse("none"));
}
