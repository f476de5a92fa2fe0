// What all plug-ins share.
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstdarg>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <signal.h>
#include <thread>

#include "plugins/common/browse_util.h"
#include "plugins/common/daemon.h"
#include "plugins/common/des_text.h"
#include "plugins/common/plugin_util.h"
#include "plugins/common/target_store.h"
#include "plugins/common/tool.h"

using testing::ElementsAre;
using testing::HasSubstr;

// --- Texts ------------------------------------------------------------------------------------------------------------

TEST(PluginUtil, OptionFieldsNeverReachBeyondTheirText) {
    // The numbers before the first & are the lengths of the fields behind it, so a field may
    // itself hold a colon or an &: 3:0:6 cuts abchost:1 into abc, nothing and host:1. A length
    // that is no number counts as 0. One that is negative, or larger than what is left, ends the
    // parsing: fields found before it are kept, later ones aren't tried, as 5:3 over three bytes
    // shows.
    const struct {
        const char* text;
        std::vector<std::string> fields;
    } cases[] = {{"3:0:6&abchost:1", {"abc", "", "host:1"}},
                 {"5:3&abc", {}},
                 {"abc", {}},
                 {"3:-1:1&abcd", {"abc"}},
                 {"2:x:1&ab&", {"ab", "", "&"}},
                 {"3:99999999999999999999&abc", {"abc"}}};
    for (const auto& each : cases) {
        std::vector<std::string> fields;
        parsePluginOption(each.text, fields);
        EXPECT_EQ(fields, each.fields) << each.text;
    }
}

TEST(PluginUtil, Texts) {
    std::vector<std::string> parts;
    // The two functions differ in more than a capital: SplitString drops empty parts and returns
    // the count, while splitString keeps them and stops at the given number of parts, so that with
    // 2 the rest of the path is lost.
    EXPECT_EQ(SplitString("/a//b/", '/', parts), 2u);
    EXPECT_THAT(parts, ElementsAre("a", "b"));
    EXPECT_THAT(splitString("/@VMWARE/h/v", '/', 6), ElementsAre("", "@VMWARE", "h", "v"));
    EXPECT_THAT(splitString("/@VMWARE/h/v", '/', 2), ElementsAre("", "@VMWARE"));
    for (const char* good : {"10.0.0.1", "255.255.255.255"}) EXPECT_TRUE(checkIP(good)) << good;
    // Four numbers up to 255 with dots between them are required, and nothing may follow the last
    // one.
    for (const char* bad : {"10.0.0.256", "10.0.0", "10,0,0,1", "10.0.0.1x", "-1.0.0.0", ""})
        EXPECT_FALSE(checkIP(bad)) << bad;
    std::string text;
    // The unit changes at 1024, not at 1000: 1023 is still shown in bytes, and 1536 / 1024 gives
    // 1.50 KB.
    for (auto [size, shown] :
         {std::pair{1023LL, "1023.00 B"}, {1536, "1.50 KB"}, {1LL << 30, "1.00 GB"}, {3LL << 40, "3.00 TB"}}) {
        format_capacity(size, text);
        EXPECT_EQ(text, shown);
    }
    std::wstring wide;
    // The last character lies beyond 16 bits and takes four bytes in UTF-8, so the way there and
    // back shows that neither direction cuts it.
    chartowchar("a\u00fc\u4e2d\U0001F600", wide);
    EXPECT_EQ(wide, L"a\u00fc\u4e2d\U0001F600");
    wchartochar(wide, text);
    EXPECT_EQ(text, "a\u00fc\u4e2d\U0001F600");
    std::string zeros(100000, 0);
    EXPECT_TRUE(is_buf_zero(zeros.data(), zeros.size()));
    // Just the very last byte differs, which a check that leaves out the end of the buffer would
    // miss.
    zeros.back() = 1;
    EXPECT_FALSE(is_buf_zero(zeros.data(), zeros.size()));
}

// --- The cipher -------------------------------------------------------------------------------------------------------

TEST(DesText, GivesBackWhatItTook) {
    // One key is shorter than the 8 bytes of a DES key and one is longer, so that both ways of
    // filling up the key are used.
    for (const char* key : {"short", "FJORDS_TAB_93107265"}) {
        // The closing zero counts as part of the key; both directions must be given the same
        // length.
        int key_length = static_cast<int>(strlen(key)) + 1;
        for (std::string plain : {std::string("x"), std::string("12345678"), std::string(1000, 'y')}) {
            std::string hex = EncodeCustomHexTextDES(plain.data(), static_cast<int>(plain.size()), key, key_length);
            // The text is filled up to blocks of 8 bytes, and each byte becomes two digits: 1 byte
            // and 8 bytes both give 16 digits, 1000 bytes give 125 * 16 = 2000. A text that fills
            // its last block gets no further one.
            EXPECT_EQ(hex.size(), (plain.size() + 7) / 8 * 16);
            // There is room for the filled-up block and a zero behind it. The comparison below
            // stops at the first zero, which takes the filling away.
            std::string back(plain.size() + 8, 0);
            DecodeCustomHexTextDES(back.data(), static_cast<int>(back.size()), hex.data(), static_cast<int>(hex.size()),
                                   key, key_length);
            EXPECT_EQ(back.c_str(), plain);
        }
    }
    // Equal halves of a key make three passes one.
    EXPECT_EQ(EncodeCustomHexTextDES("12345678", 8, "abcdefghabcdefgh", 16),
              EncodeCustomHexTextDES("12345678", 8, "abcdefgh", 8));
    // The 64 digits stand for 32 bytes, four times what the buffer holds, so the size of the
    // target has to limit the decoding.
    char small[8] = "";
    DecodeCustomHexTextDES(small, sizeof small, std::string(64, '0').data(), 64, "k", 1); // more than fits
}

// --- The store --------------------------------------------------------------------------------------------------------

struct Conf_Item {
    // FIELDS pairs the name of a field with its member. The stores below are given "host" as the
    // name of the field that tells items apart.
    std::string host, user, password;
    static constexpr Field<Conf_Item> FIELDS[] = {
        {"host", &Conf_Item::host}, {"user", &Conf_Item::user}, {"password", &Conf_Item::password}};
};

// One folder serves all tests of the suite, and its name holds the process id so that two runs
// don't meet. What a test leaves in the data folder is there for the next one.
class Store : public testing::Test {
protected:
    static void SetUpTestSuite() {
        base = std::filesystem::temp_directory_path() / ("store." + std::to_string(getpid()));
        std::filesystem::create_directories(base / "bin");
        // The store gets a bare file name and finds its place from the current folder: started in
        // bin, it writes to the data folder beside it, where file() looks.
        std::filesystem::current_path(base / "bin"); // as the daemon is started
    }
    static void TearDownTestSuite() {
        // The process steps out first, or its current folder would be gone for whatever runs
        // afterwards.
        std::filesystem::current_path("/");
        std::filesystem::remove_all(base);
    }
    static inline std::filesystem::path base;
    std::filesystem::path file() { return base / "data" / "test_agent.conf"; }
};

TEST_F(Store, ChangesOutliveTheProcess) {
    TargetStore<Conf_Item> store("test_agent.conf", "host", "FJORDS_TAB_93107265");
    store.load_ConfInfo();
    std::string long_password(5000, '$'); // more than a buffer of 4 KB
    EXPECT_TRUE(store.add_ConfItem({"a", "root", "p&w$\"\\"}));
    // Names are compared with their case, so A is a second target beside a, whereas the next line
    // offers a again and is refused.
    EXPECT_TRUE(store.add_ConfItem({"A", "root", long_password}));
    EXPECT_FALSE(store.add_ConfItem({"a", "", ""}));
    EXPECT_TRUE(store.mod_ConfItem({"a", "user", "p&w$\"\\"}));
    EXPECT_FALSE(store.del_ConfItem("b"));
    struct stat status;
    ASSERT_EQ(stat(file().c_str(), &status), 0);
    // The file holds passwords, so nobody but its owner may read it. The mask takes away the bits
    // for the type of file.
    EXPECT_EQ(status.st_mode & 0777, 0600u);

    // A second store with the same name and key plays the restarted process: what it knows can
    // only come from the file.
    TargetStore<Conf_Item> again("test_agent.conf", "host", "FJORDS_TAB_93107265");
    again.load_ConfInfo();
    Conf_Item item;
    ASSERT_TRUE(again.get_ConfItem("a", item));
    EXPECT_EQ(item.user + item.password, "userp&w$\"\\");
    ASSERT_TRUE(again.get_ConfItem("A", item));
    EXPECT_EQ(item.password, long_password);
    EXPECT_FALSE(again.get_ConfItem("b", item));
    // The item still held the values of A; a search without a result has to empty it.
    EXPECT_EQ(item.host, "");
    EXPECT_TRUE(again.del_ConfItem("a") && again.del_ConfItem("A"));
    std::string text;
    again.list_ConfItem(text);
    // An empty list is written as null, not as [].
    EXPECT_EQ(text, "{\"vtConfItem\":null}\n");
}

TEST_F(Store, NeitherAWrongKeyNorAFullDiskLosesTargets) {
    {
        TargetStore<Conf_Item> store("test_agent.conf", "host", "one key of the store");
        EXPECT_TRUE(store.add_ConfItem({"a", "root", "x"}));
    }
    TargetStore<Conf_Item> other("test_agent.conf", "host", "another key of a store");
    // The file can't be deciphered with this key. The store starts out empty, and the old file is
    // put aside under another name instead of being overwritten by the next change.
    other.load_ConfInfo();
    EXPECT_TRUE(other.add_ConfItem({"b", "root", "x"}));
    EXPECT_TRUE(std::filesystem::exists(file().string() + ".unreadable"));

    std::filesystem::remove_all(base / "data");
    // A plain file takes the place of the folder, which stops root as well, unlike missing rights
    // would.
    std::ofstream(base / "data").put('x'); // nothing can be written below it
    EXPECT_FALSE(other.add_ConfItem({"c", "root", "x"}));
    Conf_Item item;
    // A change that can't be written must not stay in memory either: c is taken back, and b, which
    // was saved before, remains.
    EXPECT_FALSE(other.get_ConfItem("c", item));
    EXPECT_TRUE(other.get_ConfItem("b", item));
    std::filesystem::remove(base / "data");
}

// --- Outside programs -------------------------------------------------------------------------------------------------

std::string read_everything(Tool& tool) {
    std::string text;
    char buffer[65536];
    // Both the end of the output (0) and a failure (-1) end the loop, so a caller learns from
    // finish() how it went.
    for (ssize_t count; (count = tool.read(buffer, sizeof buffer)) > 0;)
        text.append(buffer, static_cast<size_t>(count));
    return text;
}

TEST(Tool, TellsEveryFailureOfAPipeline) {
    // The result belongs to the pipeline as a whole: the 3 of the first program counts although
    // cat behind it ends with 0. A program killed by a signal gives 128 and the signal's number,
    // 137 for 9.
    const struct {
        std::vector<std::vector<std::string>> pipeline;
        std::string output;
        int result;
    } cases[] = {{{{"cat"}, {"tr", "a-z", "A-Z"}}, "SECRET", 0},
                 {{{"sh", "-c", "cat; exit 3"}, {"cat"}}, "secret", 3},
                 {{{"sh", "-c", "cat; kill -9 $$"}}, "secret", 128 + 9},
                 {{{"sh", "-c", "ls /proc/self/fd | wc -l >&2"}}, "", 0}};
    for (const auto& each : cases) {
        Tool tool;
        ASSERT_TRUE(tool.start(each.pipeline, Tool::READ, "secret"));
        EXPECT_EQ(read_everything(tool), each.output);
        EXPECT_EQ(tool.finish(), each.result);
        // The fourth case alone has no output, as its count goes to the error stream. A higher
        // count would mean that the program has inherited an end of some pipe, and such an end can
        // keep a reader waiting forever.
        if (each.output.empty()) {
            EXPECT_EQ(atoi(tool.errors().c_str()), 4); // 0 to 2, and the folder itself
        }
    }
    Tool missing;
    // A program that can't be found is told by start() already, and finish() may still be called
    // afterwards.
    EXPECT_FALSE(missing.start({{"no-such-program"}}, Tool::READ));
    EXPECT_EQ(missing.finish(), -1);

    Tool writer; // the program ends before it has read everything
    ASSERT_TRUE(writer.start({{"sh", "-c", "head -c 10 >/dev/null; echo too much >&2; exit 5"}}, Tool::WRITE));
    // Otherwise writing to the closed pipe would kill the test itself. Ignored, the signal turns
    // into an error that write_all can return.
    signal(SIGPIPE, SIG_IGN);
    // 8 MB are far more than a pipe holds, so the writing can't be over before the reader has
    // gone.
    std::string data(8 << 20, 'x');
    EXPECT_FALSE(writer.write_all(data.data(), data.size()));
    EXPECT_EQ(writer.finish(), 5);
    EXPECT_THAT(writer.errors(), HasSubstr("too much"));
}

TEST(Tool, AStopReachesWhatWaits) {
    Tool tool;
    // The sleep in the background has inherited the output. If the stop killed the shell alone,
    // the pipe would stay open and the read would wait on.
    ASSERT_TRUE(tool.start({{"sh", "-c", "sleep 1000 & wait"}}, Tool::READ));
    std::thread canceller([&] { tool.stop(); });
    char buffer[10];
    // The stop may come before or during the read; either way it must give -1, so that a cut
    // output isn't taken for a complete one.
    EXPECT_EQ(tool.read(buffer, sizeof buffer), -1);
    canceller.join();
    EXPECT_EQ(tool.finish(), 128 + 9);
}

// --- Folders ------------------------------------------------------------------------------------------------------------

TEST(CreateDir, ServesJobsThatBeginTogether) {
    char place[] = "/tmp/folders.XXXXXX";
    ASSERT_TRUE(mkdtemp(place));
    std::atomic<int> begun = 0, refused = 0;
    auto make_all = [&] {
        for (int i = 1; i <= 300; i++) {
            // Each thread counts itself in and spins until both have arrived: round 1 waits for 2,
            // round 300 for 600. Both then ask for the same folder at nearly the same moment, and
            // the one that finds it just made must report success, too.
            for (begun++; begun < 2 * i;) std::this_thread::yield();
            if (!CreateDir(place + ("/" + std::to_string(i)))) refused++;
        }
    };
    std::thread other(make_all);
    make_all();
    other.join();
    std::filesystem::remove_all(place);
    EXPECT_EQ(refused, 0);
}

// --- What happens to a job ----------------------------------------------------------------------------------------------

static std::string debug_output;
// The daemon's callback has no parameter for data of one's own, hence the global string.
static bRC take_debug_output(bpContext*, const char*, int, int, const char* format, ...) {
    char text[200];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    debug_output += text;
    return bRC_OK;
}

TEST(Events, AreToldWithoutTheOptionsOfACommand) {
    // Only DebugMessage is set, the other pointers are null, so trace_event has to get along with
    // this one function.
    bFuncs functions = {};
    functions.DebugMessage = take_debug_output;
    daemon_functions = &functions;
    auto tell = [](bEventType type, const void* value) {
        const bEvent event = {type};
        trace_event(nullptr, &event, value);
    };
    tell(bEventJobStart, "JobId=7 Job=Shop");
    // The level is the pointer's value itself and not something it points to: F, which is 70.
    tell(bEventLevel, reinterpret_cast<void*>('F'));
    // The part in brackets can carry a password, so the output ends before it.
    tell(bEventBackupCommand, "mysql:/@MYSQL/shop/[--password=secret]");
    tell(bEventCancelCommand, nullptr);
    tell(bEventEndFileSet, nullptr);
    // The table lies on the stack of this test, and the global pointer must not outlive it.
    daemon_functions = nullptr;
    EXPECT_EQ(debug_output, "JobStart=JobId=7 Job=Shop\nJobLevel=F 70\nbackup command=mysql:/@MYSQL/shop/\nJob cancel\n"
                            "Ignored event=19\n");
}
