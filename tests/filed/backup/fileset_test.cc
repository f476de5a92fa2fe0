// File sets as the director sends them, and the blocks that they become.
#include <fstream>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "filed/filed.h"
#include "lib/core/list.h"
#include "support/fd_harness.h"

using testing::ElementsAre;
using testing::IsEmpty;

// Talks to a running file daemon as the director would and looks at the block structures it built.
// The file set belongs to the job, so a pointer from read() is good until the connection closes in
// TearDown().
class Fileset : public testing::Test {
protected:
    static void SetUpTestSuite() { start_file_daemon(); }
    void TearDown() override {
        // Closing the connection ends the job, and the daemon must then have nothing left running,
        // whether the file set was taken or refused.
        director.peer->close();
        EXPECT_TRUE(daemon_is_idle());
    }

    // Sends the items; the job's file set, or null when it was refused.
    findFILESET* read(const std::vector<std::string>& items) {
        director.set_up_job(1, "fileset.1");
        if (director.send_fileset(items) != "2000 OK include\n") return nullptr;
        // The reference holds the job while its file set is fetched by name.
        job = JcrRef(get_jcr_by_full_name("fileset.1"));
        findFILESET* fileset = fd(job.get())->ff->fileset;
        job.reset(); // the job goes on as long as its connection
        return fileset;
    }
    static std::vector<std::string> texts(const alist& list) {
        std::vector<std::string> all;
        for (auto* text : items_of<char>(list)) all.push_back(text);
        return all;
    }

    Director director;
    JcrRef job;
};

TEST_F(Fileset, BlocksOptionsAndNames) {
    const std::string list = start_file_daemon() + "/names";
    // The blank at the end of the first name is dropped, lines that are empty or blank give no
    // name, and the line of 3000 letters must come through in one piece.
    std::ofstream(list) << "/from file \n\n  \n" << std::string(3000, 'n') << "\n";
    findFILESET* fileset = read({"I",
                                 "Z .nobackup",
                                 "O MZ6P2:Vpins5:S3Ci0123456789012345678901234567890123:h",
                                 "R ^a",
                                 "RD b$",
                                 "WF *.o",
                                 "W *",
                                 "X ext4",
                                 "XD fixed",
                                 "B base",
                                 "G",
                                 "D",
                                 "T",
                                 "N",
                                 "O e",
                                 "WD /proc*",
                                 "N",
                                 "F /etc",
                                 "Fx /with blank",
                                 "F <" + list,
                                 "F |echo %D",
                                 "N",
                                 "E",
                                 "F /etc/secret",
                                 "N"});
    ASSERT_TRUE(fileset);
    ASSERT_EQ(fileset->include_list.size(), 1);
    auto* include = static_cast<findINCEXE*>(fileset->include_list.get(0));
    EXPECT_STREQ(include->ignoredir, ".nobackup");
    // Names stay in the order they were sent, with those from the list file in the place of its
    // item. In the last one %D has become dir1 before the command ran, and the command's output is
    // the name.
    EXPECT_THAT(texts(include->name_list),
                ElementsAre("/etc", "/with blank", "/from file", std::string(3000, 'n'), "dir1"));
    ASSERT_EQ(include->opts_list.size(), 2);
    auto* first = static_cast<findFOPTS*>(include->opts_list.get(0));
    // The last flag comes from the h behind the overlong C value, so the rest of that value was
    // skipped and not read as options.
    EXPECT_EQ(first->flags, FO_DIGEST_MD5 | FO_COMPRESS | FO_PATH_STRIP | FO_DIGEST_SHA1 | FO_NO_RECURSE);
    EXPECT_EQ(first->Compress_algo, COMPRESS_GZIP);
    EXPECT_EQ(first->Compress_level, 6);
    EXPECT_EQ(first->strip_path, 2);
    EXPECT_STREQ(first->VerifyOpts, "Vpins5");
    // The 36 characters sent are cut to 29.
    EXPECT_STREQ(first->AccurateOpts, "Ci012345678901234567890123456");
    EXPECT_EQ(first->regex.size(), 1);
    EXPECT_EQ(first->regexdir.size(), 1);
    EXPECT_THAT(texts(first->wildfile), ElementsAre("*.o"));
    EXPECT_THAT(texts(first->wild), ElementsAre("*"));
    EXPECT_THAT(texts(first->fstype), ElementsAre("ext4"));
    EXPECT_THAT(texts(first->drivetype), ElementsAre("fixed"));
    EXPECT_THAT(texts(first->base), ElementsAre("base"));
    auto* second = static_cast<findFOPTS*>(include->opts_list.get(1));
    // Nothing carries over from the first option block: its digest and compression flags are
    // absent here.
    EXPECT_EQ(second->flags, uint32_t{FO_EXCLUDE_MATCH});
    EXPECT_THAT(texts(second->wilddir), ElementsAre("/proc*"));
    auto* exclude = static_cast<findINCEXE*>(fileset->exclude_list.get(0));
    EXPECT_THAT(texts(exclude->name_list), ElementsAre("/etc/secret"));
}

TEST_F(Fileset, OptionsMayFollowAnUnfinishedBlock) {
    findFILESET* fileset = read({"I", "O M", "E", "O i", "W x", "I", "W y"});
    ASSERT_TRUE(fileset);
    auto* exclude = static_cast<findINCEXE*>(fileset->exclude_list.get(0));
    EXPECT_THAT(texts(static_cast<findFOPTS*>(exclude->opts_list.get(0))->wild), ElementsAre("x"));
}

// No items at all is a valid file set, in contrast to a single empty item, which RefusedFileset
// expects to be turned down.
TEST_F(Fileset, AnEmptyOneIsTaken) {
    findFILESET* fileset = read({});
    ASSERT_TRUE(fileset);
    EXPECT_TRUE(fileset->include_list.empty());
}

TEST_F(Fileset, AListOfNamesThatCannotBeReadFailsTheJob) {
    const std::string folder = start_file_daemon(); // can be opened, but has no lines
    // The file set itself is accepted, so read() gives a result; the two failures arrive as
    // messages and cancel the job. The missing file fails on opening, the folder on the first
    // read.
    ASSERT_TRUE(read({"I", "F <" + folder + "/missing", "F <" + folder, "N"}));
    EXPECT_TRUE(director.has_message("Cannot open FileSet input file: " + folder + "/missing. ERR=No such file"));
    EXPECT_TRUE(director.has_message("Cannot read FileSet input file: " + folder + ". ERR=Is a directory"));
    EXPECT_TRUE(JcrRef(get_jcr_by_full_name("fileset.1"))->is_job_canceled());
}

TEST_F(Fileset, APluginNeedsItsFolder) {
    findFILESET* fileset = read({"I", "P mysql:all", "N"});
    ASSERT_TRUE(fileset);
    // The item is dropped with a message and the rest of the file set stands.
    EXPECT_TRUE(static_cast<findINCEXE*>(fileset->include_list.get(0))->plugin_list.empty());
    EXPECT_TRUE(director.has_message("Plugin Directory not defined. Cannot use plugin: \"mysql:all\""));
}

// Each parameter is a list of items with something that can't be accepted. After the refusal the
// daemon gives no answer to a further command.
class RefusedFileset : public Fileset, public testing::WithParamInterface<std::vector<std::string>> {};
TEST_P(RefusedFileset, EndsTheConversation) {
    EXPECT_FALSE(read(GetParam()));
    EXPECT_THAT(director.ask("status"), IsEmpty());
}
// The first four need an open block and have none. The others have a stray letter after I, an
// unknown kind of expression, an expression that doesn't compile, an unknown item and an empty
// one.
INSTANTIATE_TEST_SUITE_P(Items, RefusedFileset,
                         testing::Values(std::vector<std::string>{"F /etc"}, std::vector<std::string>{"P x:"},
                                         std::vector<std::string>{"Z x"}, std::vector<std::string>{"O M"},
                                         std::vector<std::string>{"Ix"}, std::vector<std::string>{"I", "RX a"},
                                         std::vector<std::string>{"I", "R (", "F /etc"},
                                         std::vector<std::string>{"I", "Q x"}, std::vector<std::string>{""}));
