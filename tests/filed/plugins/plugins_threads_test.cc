// Jobs through a plug-in (sample-plugin.cc): several at once, and what becomes of one whose plug-in fails.
#include <sys/stat.h>

#include <future>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "filed/filed.h"
#include "findlib/tree.h"
#include "lib/messages/deliver.h"
#include "lib/process/plugin.h"
#include "lib/text/codec.h"
#include "support/fd_harness.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

// Drives whole backups and restores through sample-plugin.cc, with the test playing both director
// and storage daemon. A backup returns its records in memory, where a test can inspect them,
// damage them or hand them to a restore. Faults are named in the plug-in's command or set through
// the environment, and the tests then compare the end line, the messages and the files that
// remain. The plug-ins are loaded once for the whole suite, and the daemon must be idle again
// after each test.
constexpr char ENDED_WELL[] = "2800 End Job TermCode=84 ";
constexpr char WITH_ERRORS[] = "2800 End Job TermCode=69 ";
constexpr char FAILED[] = "2800 End Job TermCode=102 ";

// Goes by the path of the running program, so the working directory doesn't matter.
std::string built_plugins() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "plugins/filed";
}

struct Job {
    std::string end;
    std::vector<std::string> messages;
    std::vector<Record> records;
};

// Runs one backup from start to end. The storage side needs a thread of its own, since it has to
// serve the daemon's call while this thread talks as the director.
Job back_up(uint32_t JobId, const std::vector<std::string>& fileset) {
    StorageDaemon storage;
    Director director;
    director.set_up_job(JobId, "plugins." + std::to_string(JobId));
    auto session = std::async(std::launch::async, [&] { return storage.take_job()->serve_backup(); });
    EXPECT_EQ(director.connect_storage(storage.port), "2000 OK storage\n");
    EXPECT_EQ(director.send_fileset(fileset), "2000 OK include\n");
    EXPECT_EQ(director.ask("backup FileIndex=0\n"), "2000 OK backup\n");
    // The end line is read before the messages are copied, so that those arriving ahead of it can
    // be among them.
    const std::string end = director.end_line();
    return {end, director.messages, session.get()};
}

// Feeds `records` back to the daemon. `options` is the command for the plug-in, such as
// "sample:TARGET:FAULT", while `where` goes before the names of ordinary files. The result carries
// no records.
Job restore(uint32_t JobId, const std::vector<Record>& records, const std::string& options,
            const std::string& where = "") {
    StorageDaemon storage;
    Director director;
    director.set_up_job(JobId, "plugins." + std::to_string(JobId));
    auto session = std::async(std::launch::async, [&] { storage.take_job()->serve_restore(records); });
    EXPECT_EQ(director.connect_storage(storage.port), "2000 OK storage\n");
    EXPECT_EQ(director.ask("restore files=1 replace=a prelinks=0 pluginoptions=" + options + " where=" + where + "\n"),
              "2000 OK restore\n");
    const std::string end = director.end_line();
    session.get();
    return {end, director.messages, {}};
}

// A backup that somebody cancels meanwhile.
void back_up_until_cancelled(uint32_t JobId, const std::string& command) {
    const std::string name = "plugins." + std::to_string(JobId);
    StorageDaemon storage;
    Director director;
    director.set_up_job(JobId, name);
    std::thread session([&] { storage.take_job()->serve_backup(); });
    EXPECT_EQ(director.connect_storage(storage.port), "2000 OK storage\n");
    EXPECT_EQ(director.send_fileset({"I", "N", "P " + command, "N"}), "2000 OK include\n");
    // The cancel comes over a second connection and races with the backup, so neither its effect
    // nor the reply to "backup" is checked.
    std::thread canceller([&] { Director().list("cancel Job=" + name); });
    director.ask("backup FileIndex=0\n");
    canceller.join();
    director.peer->close();
    session.join();
}

// "stream name" of the attribute and object records, and of those that name a plug-in "stream text".
std::vector<std::string> names_of(const std::vector<Record>& records) {
    std::vector<std::string> names;
    for (const Record& record : records) {
        const std::string text = record.data();
        size_t name = 0;
        // The name follows the second blank: in "2 3 /@SAMPLE/0" it starts at 4. With fewer than
        // two blanks npos + 1 wraps round to 0, and the record is left out.
        if (record.stream == STREAM_UNIX_ATTRIBUTES) name = text.find(' ', text.find(' ') + 1) + 1;
        if (name > 0 || record.stream == STREAM_PLUGIN_NAME || record.stream == STREAM_RESTORE_OBJECT) {
            // c_str() ends the text at its first zero byte, which cuts off the fields that follow
            // the name.
            names.push_back(std::to_string(record.stream) + " " + text.substr(name).c_str());
        }
    }
    return names;
}

// Holds what the tests share: `source` is what the plug-in saves, `beside` is a folder for
// ordinary files, and `target` takes what is restored.
class Plugins : public testing::Test {
protected:
    static void SetUpTestSuite() {
        TemporaryTree none;
        start_file_daemon("PluginDirectory = /");
        std::string messages;
        // Static, so that the callback reaches the local string without a capture. It must be
        // unregistered before this function returns.
        static std::string* heard = &messages;
        register_message_callback([](int, const char* text) { *heard += text; });
        // Neither a missing folder nor an empty one may leave a list of plug-ins behind.
        for (const std::string& folder : {none / "missing", none.root}) {
            load_fd_plugins(folder.c_str());
            EXPECT_FALSE(bplugin_list);
        }
        load_fd_plugins(built_plugins().c_str());
        register_message_callback(nullptr);
        EXPECT_THAT(messages, HasSubstr("Loaded plugin: sample-plugin.so\n"));
        // older-plugin.cc declares a version one below the daemon's, so it is turned away and the
        // list holds a single entry.
        EXPECT_THAT(messages, HasSubstr("Plugin version incorrect. Plugin=older-plugin.so wanted=12 got=11\n"));
        ASSERT_TRUE(bplugin_list);
        ASSERT_EQ(bplugin_list->size(), 1);
    }
    static void TearDownTestSuite() { unload_plugins(); }
    void SetUp() override {
        // File i has i * 50000 bytes of one letter: "0" is empty, and "3" has 150000 times 'd'.
        for (int i = 0; i < 4; i++)
            source.file(std::to_string(i), std::string(static_cast<size_t>(i * 50000), 'a' + i));
    }
    void TearDown() override { EXPECT_TRUE(daemon_is_idle()); }

    TemporaryTree source, target, beside;
};

TEST_F(Plugins, EachItemStandsBetweenRecordsThatNameItsPlugin) {
    Job job = back_up(1, {"I", "O M", "N", "P sample:" + source.root, "N"});
    EXPECT_THAT(job.end, StartsWith(ENDED_WELL));
    const std::string command = " 1 1 sample:" + source.root;
    // The object comes first as item 1, then the four files as 2 to 5 and the folder as 6. Its two
    // equal lengths are those of "object of " plus the folder, hence the size of the path + 10.
    // Data records don't show up, since names_of passes them over.
    EXPECT_THAT(names_of(job.records),
                ElementsAre("26 1" + command,
                            "28 1 27 1 " + std::to_string(source.root.size() + 10) + " " +
                                std::to_string(source.root.size() + 10) + " 0 sample:" + source.root,
                            "26 1 0", "26 2" + command, "1 /@SAMPLE/0", "26 2 0", "26 3" + command, "1 /@SAMPLE/1",
                            "26 3 0", "26 4" + command, "1 /@SAMPLE/2", "26 4 0", "26 5" + command, "1 /@SAMPLE/3",
                            "26 5 0", "26 6" + command, "1 /@SAMPLE/", "26 6 0"));
}

TEST_F(Plugins, AHardLinkNamesItsFileAsThatWentOut) {
    using namespace std::string_literals;
    source.file("0.link");
    // Real hard links among the daemon's own files, so that both kinds of link occur in one job.
    link(beside.file("a").c_str(), (beside / "b").c_str());
    const struct {
        const char *of_files, *of_plugin; // options
        // P1 takes the first folder off a name: /@SAMPLE/0 becomes /0, and the link has to point
        // to that shortened name. In the other case the option stands in the block of the ordinary
        // files and must not touch the plug-in's.
        std::string name;
    } cases[] = {{"O P1:", "O M", "/@SAMPLE/0"}, {"O M", "O P1:", "/0"}};
    for (const auto& [of_files, of_plugin, name] : cases) {
        const Job job = back_up(
            1, {"I", of_files, "N", "F " + beside.root, "N", "I", of_plugin, "N", "P sample:" + source.root, "N"});
        EXPECT_THAT(names_of(job.records), Contains("1 " + name));
        const auto has_link = [&](const Record& record) {
            // The s suffix keeps the zero bytes in the strings that are searched for; a plain
            // literal would end at the first. Name and link target are both closed by one in the
            // record.
            return record.data().find(" 1 " + name + ".link\0"s) != std::string::npos &&
                   record.data().find("\0"s + name + "\0"s) != std::string::npos;
        };
        EXPECT_EQ(std::ranges::count_if(job.records, has_link), 1) << name;
    }
}

// Three threads go through the plug-in and a fourth saves ordinary files, while this one has ten
// more backups cancelled. Jobs that run at the same time must not share a number: the threads use
// 1 and 2, 11 and 12, 21 and 22, then 30 to 32 and 40 to 42, and the cancelled ones 50 to 59.
TEST_F(Plugins, JobsAtOnce) {
    beside.file("ordinary", "file");
    std::thread jobs[4];
    for (uint32_t i = 0; i < 4; i++) {
        jobs[i] = std::thread([&, i] {
            const std::string place = target / std::to_string(i);
            for (uint32_t round = 0; round < 3; round++) {
                // Files left from the round before would pass the checks below even if nothing
                // were restored.
                std::filesystem::remove_all(place);
                if (i == 3) { // an ordinary one
                    Job saved = back_up(30 + round, {"I", "O MZ1", "N", "F " + beside.root, "N"});
                    EXPECT_THAT(restore(40 + round, saved.records, "", place).end, StartsWith(ENDED_WELL));
                    EXPECT_EQ(read_file(place + beside.root + "/ordinary"), "file");
                    continue;
                }
                // The plug-in makes its target only when the folder's own item comes, which is
                // last, so its first file needs the folder to be there already.
                std::filesystem::create_directory(place);
                Job saved =
                    back_up(10 * i + 1, {"I", "O MZ1", "N", "F " + beside.root, "P sample:" + source.root, "N"});
                EXPECT_THAT(saved.end, StartsWith(ENDED_WELL));
                // The plug-in's items go to `place` itself and the ordinary files below "files",
                // so the two can't be mixed up.
                Job restored = restore(10 * i + 2, saved.records, "sample:" + place, place + "/files");
                EXPECT_THAT(restored.end, StartsWith(ENDED_WELL));
                for (int file = 0; file < 4; file++) {
                    const std::string name = "/" + std::to_string(file);
                    EXPECT_EQ(read_file(place + name), read_file(source.root + name));
                }
            }
        });
    }
    for (uint32_t i = 0; i < 10; i++) back_up_until_cancelled(50 + i, "sample:" + source.root);
    for (std::thread& job : jobs) job.join();
}

TEST_F(Plugins, ABackupFailsWithEachCallButSavesTheRest) {
    const struct {
        const char *fault, *message;
        // What follows /@SAMPLE/ in the names that must be there; "" is the folder. With "open"
        // the first file leaves no attributes, with "read" and "close" they are already out. "end"
        // first strikes after file 0, because the object's end returns before that check.
        std::vector<const char*> saved; // of the items
    } cases[] = {
        {"command", "the plug-in refused the command", {}},
        {"start", "the plug-in failed before its last item", {}},
        {"memory", "A plug-in failed: std::bad_alloc", {}},
        {"open", "/@SAMPLE/0 is not saved whole", {"1", "2", "3", ""}},
        {"read", "/@SAMPLE/0 is not saved whole", {"0", "1", "2", "3", ""}},
        {"close", "/@SAMPLE/0 is not saved whole", {"0", "1", "2", "3", ""}},
        {"end", "the plug-in failed at the end of an item", {"0"}},
        {"fatal", "gives up", {"0"}},
        {"late", "fails late", {"0", "1", "2", "3", ""}},
    };
    for (const auto& [fault, message, saved] : cases) {
        SCOPED_TRACE(fault);
        // The second block has nothing to do with the plug-in and must be saved whatever the first
        // one does.
        Job job =
            back_up(2, {"I", "N", "P sample:" + source.root + ":" + fault, "N", "I", "N", "F " + beside.root, "N"});
        EXPECT_THAT(job.end, StartsWith(WITH_ERRORS));
        EXPECT_THAT(job.messages, Contains(HasSubstr(message)));
        EXPECT_THAT(job.messages, Contains(HasSubstr("Data of plug-ins is missing in this backup")));
        const std::vector<std::string> names = names_of(job.records);
        for (const char* name : saved) EXPECT_THAT(names, Contains(std::string("1 /@SAMPLE/") + name));
        EXPECT_THAT(names, Contains("1 " + beside.root + "/"));
        // The same plug-in must work again at once: a fault stays with the job that had it.
        EXPECT_THAT(back_up(3, {"I", "N", "P sample:" + source.root, "N"}).end, StartsWith(ENDED_WELL));
    }
    // setenv must not run while another thread may read the environment, so the daemon has to be
    // at rest first.
    ASSERT_TRUE(daemon_is_idle());
    setenv("SAMPLE_ILL", "1", 1);
    Job job = back_up(4, {"I", "N", "P sample:" + source.root, "N", "I", "N", "F " + beside.root, "N"});
    unsetenv("SAMPLE_ILL");
    EXPECT_THAT(job.end, StartsWith(WITH_ERRORS));
    EXPECT_THAT(job.messages, Contains(HasSubstr("the plug-in could not start for this job")));
    // A plug-in that didn't start leaves nothing at all, not even a record with its name.
    EXPECT_THAT(names_of(job.records), ElementsAre("1 " + beside.root + "/"));
}

TEST_F(Plugins, ACommandWithoutItsPluginFailsTheJob) {
    // An unknown name, one in the wrong case, an empty one and a command without a colon all count
    // as a plug-in that isn't found.
    for (const char* command : {"P another:/x", "P Sample:/x", "P :x", "P no command"}) {
        SCOPED_TRACE(command);
        // Unlike a plug-in that fails at its work, one that is missing ends the whole job as
        // failed, before a single record goes out.
        Job job = back_up(2, {"I", "N", command, "N"});
        EXPECT_THAT(job.end, StartsWith(FAILED));
        EXPECT_THAT(job.messages, Contains(HasSubstr("\" not found.")));
        EXPECT_THAT(job.records, IsEmpty());
    }
}

TEST_F(Plugins, ARestoreFailsWithEachCallButRestoresTheRest) {
    // One backup without faults serves all the cases, since the fault comes with the options of
    // the restore.
    const Job saved = back_up(1, {"I", "N", "P sample:" + source.root, "N", "I", "N", "F " + beside.root, "N"});
    const struct {
        const char *fault, *message;
        // True where the fault comes before the plug-in has opened its target: "create" and "open"
        // leave no file, while a later fault finds one there.
        bool is_lost; // the first item
    } cases[] = {
        {"option", "refused the command. Its files are not restored", false}, // the object's turn
        {"begin", "refused an item, which is not restored", false},
        {"create", "Plugin createFile call failed. Stat=2 file=/@SAMPLE/0", true},
        {"open", "Could not create /@SAMPLE/0: ERR=No data available", true},
        {"write", "Write write error at", false},
        {"close", "Could not finish writing file /@SAMPLE/0", false},
        {"attributes", "could not set the attributes of /@SAMPLE/0", false},
        {"end", "could not complete", false},
    };
    for (const auto& [fault, message, is_lost] : cases) {
        SCOPED_TRACE(fault);
        const std::string place = target.folder(fault);
        Job job = restore(2, saved.records, "sample:" + place + ":" + fault);
        EXPECT_THAT(job.end, StartsWith(WITH_ERRORS));
        EXPECT_THAT(job.messages, Contains(HasSubstr(message)));
        EXPECT_EQ(std::filesystem::exists(place + "/0"), !is_lost);
        // Each fault strikes once, so the last file must come back in full.
        EXPECT_EQ(read_file(place + "/3"), read_file(source / "3"));
    }

    // Without the plug-in its files don't become files of the host.
    ASSERT_TRUE(daemon_is_idle());
    setenv("SAMPLE_ILL", "1", 1);
    Job job = restore(3, saved.records, "", target.root);
    unsetenv("SAMPLE_ILL");
    EXPECT_THAT(job.end, StartsWith(WITH_ERRORS));
    EXPECT_THAT(job.messages, Contains(HasSubstr("could not start for this job")));
    // /@SAMPLE/ is a made-up folder; it would appear here if the daemon took the plug-in's names
    // for paths of its own.
    EXPECT_FALSE(std::filesystem::exists(target / "@SAMPLE"));
    EXPECT_TRUE(std::filesystem::exists(target / beside.root));
}

// The plug-in decides by the ending: "mine" it reads itself, "other.plain" it leaves to the
// daemon, and "neither.skip" is not saved.
TEST_F(Plugins, AnOptionPluginReadsTheFilesThatItWants) {
    for (const char* name : {"mine", "other.plain", "neither.skip"}) beside.file(name, name);
    Job saved = back_up(1, {"I", "O M", "G sample:", "N", "F " + beside.root, "N"});
    EXPECT_THAT(saved.end, StartsWith(ENDED_WELL));
    const std::vector<std::string> names = names_of(saved.records);
    EXPECT_THAT(names, Contains("1 " + beside.root + "/other.plain"));
    // An opening record ends in the plug-in's command and a closing one in 0, so this counts
    // openings alone.
    EXPECT_EQ(std::ranges::count_if(names, [](const std::string& name) { return name.ends_with(" sample:"); }), 2);
    EXPECT_THAT(restore(2, saved.records, "", target.root).end, StartsWith(ENDED_WELL));
    const std::string restored = target.root + beside.root;
    EXPECT_EQ(read_file(restored + "/mine"), "mine");
    // The plug-in hands the attributes of files not named "*.own" back to the daemon, which must
    // then set the time.
    EXPECT_EQ(status_of(restored + "/mine").st_mtime, status_of(beside / "mine").st_mtime);
    EXPECT_EQ(read_file(restored + "/other.plain"), "other.plain");
    EXPECT_FALSE(std::filesystem::exists(restored + "/neither.skip"));
}

// The volume is damaged where the end of each file was.
TEST_F(Plugins, AFileThatAnOptionPluginLeavesToTheDaemonIsReplacedByAWholeOneOnly) {
    const std::string large(200'000, 'x');
    for (const char* name : {"large", "large.own"}) beside.file(name, large);
    Job saved = back_up(1, {"I", "O M", "G sample:", "N", "F " + beside.root, "N"});
    // Without `where` the files go back over the originals. This first restore has the records
    // undamaged, to show that they suffice.
    EXPECT_THAT(restore(2, saved.records, "").end, StartsWith(ENDED_WELL));
    for (Record& record : saved.records) {
        // Takes the last piece off each file's data, so that the file ends too early.
        if (record.stream == STREAM_FILE_DATA) record.parts.pop_back();
    }
    for (const char* name : {"large", "large.own"}) {
        EXPECT_EQ(read_file(beside / name), large);
        // New contents under the old names show whether the damaged restore has touched the files.
        beside.file(name, "of now");
    }
    // The folder between the two colons is empty, and the fault is "attributes". It would give a
    // message if the plug-in were asked for the attributes of a file that has been given up.
    const Job job = restore(3, saved.records, "sample::attributes");
    EXPECT_THAT(job.end, StartsWith(WITH_ERRORS));
    for (const char* name : {"large", "large.own"}) {
        EXPECT_THAT(job.messages, Contains(HasSubstr("Not restored, since it isn't whole: " + (beside / name))));
        EXPECT_THAT(job.messages, testing::Not(Contains(HasSubstr("attributes of " + (beside / name)))));
        EXPECT_EQ(read_file(beside / name), "of now");
    }
}

// Sends six objects the way a director does: three that the plug-in must get, and three that are
// lost with a message each.
TEST_F(Plugins, ObjectsComeBackFromTheDirector) {
    ASSERT_TRUE(daemon_is_idle());
    setenv("SAMPLE_LOG", (target / "log").c_str(), 1);
    const std::string plain(2000, 'x');
    std::string packed(200, 0);
    // Goes in as the room in the buffer and comes back as the packed size, to which the buffer is
    // then cut.
    int length = static_cast<int>(packed.size());
    ASSERT_EQ(Zdeflate(plain.data(), 2000, packed.data(), length), 1);
    packed.resize(static_cast<size_t>(length));

    Director director;
    director.set_up_job(9, "plugins.9");
    // Sends one object as three messages: the header, its name and its bytes. `numbers` holds the
    // length as sent and the length unpacked; `command` starts with 1 if the bytes are packed,
    // otherwise with 0.
    auto send = [&](const std::string& numbers, const std::string& command, const std::string& bytes) {
        director.peer->send("restoreobject JobId=5 " + numbers + ",1,27," + command + "\n");
        director.peer->send("name");
        director.peer->send(bytes);
    };
    send("3,3", "0,7,sample:a\001b", "one"); // the blank in disguise
    send("3,3", "0,7", "two");               // from an older director, for all
    send(std::to_string(length) + ",2000", "1,7,sample:", packed);
    send("3,3", "0,7,another:", "???"); // these are lost, and the job says so
    send("9,9", "0,7,sample:", "short");
    send("9,2000000000", "1,7,sample:", "not packed");
    // Lost objects don't change this reply; they show in the job's messages.
    EXPECT_EQ(director.ask("restoreobject end\n"), "2000 OK ObjectRestored\n");
    for (const char* message :
         {"Plugin=another: not found. Its object name is not restored", "Object name has 5 bytes instead of 9",
          "Decompression failed. Len wanted=2000000000 got=0. Object=name"}) {
        EXPECT_TRUE(director.has_message(message)) << message;
    }
    // A command that can't be parsed is refused, and the job then ends as failed.
    EXPECT_EQ(director.ask("restoreobject nonsense"), "2909 Bad RestoreObject command.\n");
    EXPECT_THAT(director.end_line(), StartsWith(FAILED));
    EXPECT_TRUE(daemon_is_idle());
    unsetenv("SAMPLE_LOG");
    // Each line starts with the job's number. The objects come in the order sent, the packed one
    // at its full 2000 bytes, and none of the lost ones reached the plug-in.
    EXPECT_EQ(read_file(target / "log"),
              "9 start\n9 object name=one\n9 object name=two\n9 object name=" + plain + "\n9 objects end\n");
}

TEST_F(Plugins, AnEstimateCountsItems) {
    Director director;
    director.set_up_job(9, "plugins.9");
    director.send_fileset({"I", "N", "P sample:" + source.root, "N"});
    // Four files and the folder make 5; the object isn't counted. The plug-in gives its files a
    // size of -1, for unknown, which adds nothing to the bytes.
    EXPECT_THAT(director.list("estimate listing=0"), Contains("2000 OK estimate files=5 bytes=0\n"));
}

} // namespace
