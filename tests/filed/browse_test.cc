// Requests of the management console about the host: its files, and what plug-ins answer.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "filed/filed.h"
#include "findlib/tree.h"
#include "lib/job/jobtext.h"
#include "lib/process/plugin.h"
#include "support/fd_harness.h"

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::Not;
using testing::SizeIs;

namespace {

constexpr char OK[] = "Master cmd handle ok\n";
// The refusal, and then why.
const auto REFUSES = ElementsAre("Master cmd handle failed\n", Not(IsEmpty()));

// All answers to the request.
std::vector<std::string> ask(const std::string& line) {
    // The Director is a temporary that is gone at the end of this statement, so no request can
    // lean on what an earlier one left on its connection.
    return Director().list(line);
}

// `text` is taken by value because bash_spaces rewrites the buffer in place; the caller's string
// keeps its spaces. The agent letter stands in front of the message, as in "agenttype=F,msg=/etc".
std::vector<std::string> browse(char agent, std::string text) {
    bash_spaces(text.data());
    return ask(std::string("Master type=2 cmd=agenttype=") + agent + ",msg=" + text);
}

// The daemon is started once for the suite, while `tree` is made anew for each test. TearDown runs
// before `tree` is destroyed, so the folders of the test are still there during the idle check.
class Browse : public testing::Test {
protected:
    static void SetUpTestSuite() { start_file_daemon(); }
    void TearDown() override { EXPECT_TRUE(daemon_is_idle()); }
    TemporaryTree tree;
};

// Type 1 asks about the host and type 2 goes to an agent, where an empty message to F gives the
// root. Refused are an unknown type, a request without a command, an agent type without a letter
// and a folder that doesn't exist.
TEST_F(Browse, ARequestEndsWithWhetherItWasServed) {
    EXPECT_THAT(ask("Master type=1 cmd=x"),
                ElementsAre(MatchesRegex("clientinfo hostname=\".+\" osinfo=\"Linux .*\" version=\"4.0\" "
                                         "bdate=\"2017-09-08\"\n"),
                            OK));
    EXPECT_THAT(browse('F', ""), ElementsAre("{\"fileinfo\":\"/\",\"ostype\":1}\n", OK));
    for (const std::string& line :
         {std::string("Master type=3 cmd=x"), std::string("Master type=1"), std::string("Master type=2 cmd=agenttype="),
          "Master type=2 cmd=agenttype=F,msg=" + tree / "missing"}) {
        EXPECT_THAT(ask(line), REFUSES) << line;
    }
}

// 1536 bytes are 1 KB and 512 bytes, which the listing writes as 1.512 KB and not as 1.5. In the
// name the quote, the backslash and the newline are escaped, while the byte that is no valid UTF-8
// passes as it is. A link to a folder is shown as a folder, one that leads nowhere as the link
// itself. The six answers are five entries and the OK.
TEST_F(Browse, EveryEntryIsShownWithItsNameAsItStands) {
    tree.folder("a folder/below");
    const std::string odd = "100% \xff\"\\\n\xc3\xa4";
    tree.file("a folder/" + odd, std::string(1536, 'x'));
    chmod((tree / "a folder/" + odd).c_str(), 0754);
    mkfifo((tree / "a folder/pipe").c_str(), 0600);
    symlink("nowhere", (tree / "a folder/broken").c_str());
    symlink("below", (tree / "a folder/link").c_str());
    EXPECT_THAT(
        browse('F', tree / "a folder"),
        AllOf(SizeIs(6), Contains(OK),
              Contains(AllOf(HasSubstr("\"file_attr\":\"-rwxr-xr--\""),
                             HasSubstr("\"file_name\":\"100% \xff\\\"\\\\\\n\xc3\xa4\",\"file_size\":\"1.512 KB\""),
                             HasSubstr("\"type\":0}\n"))),
              Contains(AllOf(HasSubstr("\"file_name\":\"below\""), HasSubstr("\"type\":1}\n"))),
              Contains(AllOf(HasSubstr("\"file_name\":\"pipe\""), HasSubstr("\"type\":0}\n"))),
              Contains(AllOf(HasSubstr("\"file_attr\":\"l"), HasSubstr("\"file_name\":\"broken\""),
                             HasSubstr("\"type\":0}\n"))),
              Contains(AllOf(HasSubstr("\"file_attr\":\"d"), HasSubstr("\"file_name\":\"link\""),
                             HasSubstr("\"type\":1}\n")))));
}

TEST_F(Browse, AHundredThousandFiles) {
    const int folder = open(tree.root.c_str(), O_RDONLY | O_DIRECTORY);
    // Each file is closed at once, or the descriptors would run out long before the last one.
    for (int i = 0; i < 100000; i++) close(openat(folder, std::to_string(i).c_str(), O_CREAT | O_WRONLY, 0600));
    close(folder);
    EXPECT_THAT(browse('F', tree.root), AllOf(SizeIs(100001), Contains(OK), Contains(HasSubstr("\"99999\""))));
}

TEST_F(Browse, APluginAnswersForItself) {
    EXPECT_THAT(browse('M', "GI"), REFUSES); // none is loaded at all
    std::filesystem::copy(std::filesystem::read_symlink("/proc/self/exe").parent_path() /
                              "plugins/filed/sample-plugin.so",
                          tree / "SbtLink-plugin.so");
    load_fd_plugins(tree.root.c_str());
    EXPECT_THAT(browse('O', "two words"), ElementsAre("two", "words", OK));
    EXPECT_THAT(browse('O', std::string(5000, 'x')), ElementsAre(std::string(5000, 'x'), OK));
    EXPECT_THAT(browse('O', "refuse"), REFUSES);
    EXPECT_THAT(browse('v', "GV"), ElementsAre(OK, "This client has not loaded vmware-plugin.so.\n"));
    EXPECT_THAT(browse('Z', "GV"), REFUSES);
    // Checked before the unloading, since a thread still inside the plug-in would go on in code
    // that is no longer mapped.
    EXPECT_TRUE(daemon_is_idle());
    unload_plugins();
}

} // namespace
