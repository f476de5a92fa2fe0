// The plug-in's parts without a daemon: the store and its requests, the script that RMAN gets, and the pipes.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <future>
#include <set>
#include <thread>

#include "plugins/common/plugin_util.h"
#include "plugins/common/tool.h"
#include "plugins/oracle/after_backup.h"
#include "plugins/oracle/context.h"
#include "plugins/oracle/instances.h"
#include "plugins/oracle/namepipe.h"
#include "plugins/oracle/piece_map.h"
#include "plugins/oracle/rman_script.h"
#include "plugins/oracle/store_browse.h"

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// Runs the plug-in's parts inside the test process, with a shell script in the place of rman and,
// where one is needed, a hand-filled table in the place of the daemon's functions. The tests share
// one temporary folder and state of the whole process: the store of instances, the map of pieces
// and scripts, and the working directory. SetUp() clears the store and the generated scripts but
// not the map, so tests that count on a fresh map call initMap() first. Pipes lie directly in
// /tmp, outside the shared folder, and their tests remove them on their own.
class Oracle : public testing::Test {
protected:
    // The client's folder is found once, from the working directory.
    static void SetUpTestSuite() {
        // mkdtemp() replaces the X's in place, so this has to be a writable array and not a
        // pointer to a literal.
        char folder[] = "/tmp/oracle parts.XXXXXX"; // blanks are allowed in it
        base = mkdtemp(folder);
        fs::create_directories(base / "bin");
        fs::create_directories(home() / "bin");
        fs::create_directories(home() / "lib");
        // With bin as the working directory the plug-in's data folder is base/data, where the
        // tests look for scripts and marks.
        fs::current_path(base / "bin");
    }
    static void TearDownTestSuite() {
        // The process leaves the folder first, or its working directory would be one that no
        // longer exists.
        fs::current_path("/");
        fs::remove_all(base);
    }
    void SetUp() override {
        // Instances of an earlier test would show up in listings, and a script left on disk would
        // keep a new one from taking its place.
        for (const Conf_Item& item : instances().all()) instances().del_ConfItem(item.strInsName);
        fs::remove_all(base / "data" / "ora_scripts");
    }

    static fs::path home() { return base / "oracle home"; }
    static void write_rman(const char* commands) {
        // The stream is a temporary that closes at the end of this statement. A script still open
        // for writing couldn't be executed.
        std::ofstream(home() / "bin" / "rman") << "#!/bin/sh\n" << commands;
        fs::permissions(home() / "bin" / "rman", fs::perms::owner_all);
    }
    static std::string text_of(const fs::path& file) {
        std::string text;
        ReadFile(file, text);
        return text;
    }

    static inline fs::path base;
};

// True only if the request was accepted and had nothing to say, so this suits requests that change
// something. A listing never passes, as even an empty store answers with a blank.
bool request(const std::string& text) {
    std::string reply;
    return parsebrowse(text, reply) && reply.empty();
}

std::string listed() {
    std::string reply;
    EXPECT_TRUE(parsebrowse("L", reply));
    return reply;
}

} // namespace

TEST_F(Oracle, RequestsChangeTheStore) {
    EXPECT_EQ(listed(), " ");
    EXPECT_TRUE(request("A$ORCL$/ora$sys$p&w"));
    EXPECT_TRUE(request("A$two$/ora$sys$pw$ora2"));
    // Each of the five fields is followed by & and each instance by $. The & in the password p&w
    // isn't escaped, and the missing fifth field of ORCL leaves the && before its $.
    const std::string both = "ORCL&/ora&sys&p&w&&$two&/ora&sys&pw&ora2&$";
    EXPECT_EQ(listed(), both);
    // Among these are a name that is taken, an empty home, changes to an unknown instance, a field
    // too many or too few, a piece called \"..\" and an unknown letter. None may leave a trace in
    // the store.
    for (const char* refused : {"", "$$", "A$ORCL$/ora$sys$other", "A$three$$sys$pw", "M$three$/ora$sys$pw", "D$three",
                                "D$ORCL$x", "D", "P$7", "P$7$..", "S$ORCL$x", "X$1$2$3$4"}) {
        EXPECT_FALSE(request(refused)) << refused;
    }
    EXPECT_EQ(listed(), both);
    // Reading the stored file again must give the same list, so the & in the password has to
    // survive the way to disk and back.
    instances().load_ConfInfo();
    EXPECT_EQ(listed(), both);
    // A change replaces the whole record: the request names no fifth field, so ora2 is gone from
    // the next listing.
    EXPECT_TRUE(request("M$two$/ora$sys$new") && request("D$ORCL"));
    EXPECT_EQ(listed(), "two&/ora&sys&new&&$");

    // A file as it was once written
    ASSERT_TRUE(ReplaceFile(base / "data" / "oracle_agent.conf",
                            instances().EncodeString("old&/ora&sys&pw&$short&/ora&sys&$older&/o&s&p&u&$")));
    instances().load_ConfInfo();
    EXPECT_EQ(listed(), "old&/ora&sys&pw&&$older&/o&s&p&u&$");
}

TEST_F(Oracle, PiecesAreHandedOutOnceAndInTheirOrder) {
    initMap();
    script_began(7, "ORCL");
    // \"x\" is no number, so its piece is filed under job 0 and is fetched from there below.
    EXPECT_TRUE(request("P$7$first") && request("P$7$second") && request("P$8$other") && request("P$x$none"));
    std::string piece;
    EXPECT_TRUE(getOraclePieceName(piece, 7) && piece == "first");
    // A piece that is given back goes to the front again, ahead of \"second\".
    returnPieceName(piece, 7);
    EXPECT_TRUE(getOraclePieceName(piece, 7) && piece == "first");
    EXPECT_TRUE(getOraclePieceName(piece, 7) && piece == "second");
    // The piece of job 8 is still waiting, but it isn't handed to job 7.
    EXPECT_FALSE(getOraclePieceName(piece, 7));
    EXPECT_TRUE(getOraclePieceName(piece, 0) && piece == "none");
    EXPECT_EQ(script_state(7), ScriptState::RUNNING);
    script_ended(7, true);
    EXPECT_EQ(script_state(7), ScriptState::DONE);

    // What was announced and not taken, or taken and not saved, isn't in the backup.
    for (bool taken : {false, true}) {
        // The script reports success in both rounds and must still count as failed. Beginning anew
        // under the same number also drops the DONE of before.
        script_began(7, "ORCL");
        addPieceNameToMap("piece", 7);
        if (taken && getOraclePieceName(piece, 7)) spoil_script(7);
        script_ended(7, true);
        EXPECT_EQ(script_state(7), ScriptState::FAILED);
    }
}

// Their data would come from one pipe.
TEST_F(Oracle, TwoScriptsThatRunHaveNoPieceOfOneName) {
    initMap();
    script_began(7, "ORCL");
    script_began(8, "ORCL");
    std::string piece;
    // Job 7 has already taken the piece, yet the name stays reserved for as long as its script
    // runs.
    EXPECT_TRUE(request("P$7$same") && getOraclePieceName(piece, 7));
    EXPECT_FALSE(request("P$8$same"));
    EXPECT_TRUE(request("P$8$other") && getOraclePieceName(piece, 8) && piece == "other");
    // Job 8 took its other piece and its script reports success, but the refused name alone makes
    // it fail. Job 7 isn't harmed by that.
    script_ended(8, true);
    EXPECT_EQ(script_state(8), ScriptState::FAILED);
    EXPECT_THAT(spoiling_reason(8), HasSubstr("Job 7"));
    script_ended(7, true);
    EXPECT_EQ(script_state(7), ScriptState::DONE);
    script_began(8, "ORCL");
    EXPECT_TRUE(request("P$8$same"));
}

TEST_F(Oracle, OnlyTheLastJobOfAWholeBackupDoesWhatHadToWait) {
    // In round 0 nobody fails, and only the last call for job 8 may yield something that counts as
    // true. In round 7 the first job fails, in round 8 the second, and then no call may yield it.
    for (uint32_t failing : {0u, 7u, 8u}) {
        script_began(7, "ORCL", [] {});
        take_part(7, 8);
        // Job 9 never took part, so its failure mustn't count against the backup; round 0 would
        // end with nothing if it did.
        EXPECT_FALSE(end_part(7, 9, false)) << "it has no part";
        if (failing == 8) {
            EXPECT_FALSE(end_part(7, 8, false));
        }
        script_ended(7, true);
        EXPECT_FALSE(end_part(7, 7, failing != 7));
        EXPECT_EQ(!end_part(7, 8, true), failing != 0) << failing;
        // What had to wait is handed out once, so a second end of the same job gets nothing.
        EXPECT_FALSE(end_part(7, 8, true));
    }
}

static bRC ignore_message(bpContext*, const char*, int, int, int64_t, const char*, ...) {
    return bRC_OK;
}

// Without it the next incremental builds on nothing. Of the logs a job deletes those that were there before it began, unless
// another one is reading them.
TEST_F(Oracle, ALostBackupIsMadeUpForOnlyByOneThatBeganBehindIt) {
    // The shell creates the file before grep runs, so its existence tells that rman was started
    // and its text which deletion it was given.
    write_rman("grep DELETE >\"$ORACLE_HOME/deletion\"\n");
    initMap();
    ASSERT_TRUE(instances().add_ConfItem({"ORCL", home(), "sys", "pw", getpwuid(getuid())->pw_name}));
    // Static, because the lambdas below become plain function pointers and so can't capture
    // anything.
    static std::set<uint32_t> running;
    bFuncs functions = {};
    functions.CheckParentJobEnd = [](uint32_t jobid) { return running.count(jobid) == 0; };
    functions.getDozuzeValue = [](bpContext*, bVariable, void* value) {
        *static_cast<int*>(value) = 'R';
        return bRC_OK;
    };
    daemon_functions = &functions;
    fs::create_directories(base / "data" / "ora_scripts");
    const fs::path mark = base / "data" / "ora_scripts" / "ORCL.unsaved";
    // The context is gone when begin() returns, while the function it returns is called much later
    // and so can't rely on it.
    auto begin = [](uint32_t jobid) {
        sbtlink_fd_context_t job(nullptr);
        job.jobid = jobid;
        job.path_bits = {"0", "ORCL", "p", "0-0-1-1-1"};
        running.insert(jobid);
        return begin_backup(&job);
    };
    // Both jobs count as running when the second begins, which decides below what the second may
    // make up for.
    WhenWhole first = begin(1), second = begin(2);
    // Three numbers follow the instance's name in a piece. So dozuze_archive_ORCL_2_1_1_1 belongs
    // to ORCL_2 and doesn't hold up ORCL, while dozuze_archive_ORCL_2_1_1 belongs to ORCL and
    // does. A database piece reads no logs.
    for (auto [instance, piece, deletes] : {std::tuple{"ORCL_2", "dozuze_archive_ORCL_2_1_1_1", true},
                                            {"ORCL", "dozuze_database_ORCL_1_1_1", true},
                                            {"ORCL", "dozuze_archive_ORCL_2_1_1", false},
                                            {"ORCL", "dozuze_archive_2_1_1", false}}) { // of an earlier script
        script_began(1, instance);
        EXPECT_TRUE(addPieceNameToMap(piece, 1));
        // Removed in each round, so that the file can only come from the call that follows.
        fs::remove(home() / "deletion");
        second();
        EXPECT_EQ(fs::exists(home() / "deletion"), deletes) << piece;
    }
    script_ended(1, false);
    running.erase(2);
    second();
    // The pattern leaves the last two digits open, so that a run may take some seconds longer.
    EXPECT_THAT(text_of(home() / "deletion"),
                testing::MatchesRegex("DELETE NOPROMPT ARCHIVELOG ALL COMPLETED BEFORE 'SYSDATE-6[0-9][0-9]/86400' "
                                      "BACKED UP 1 TIMES TO DEVICE TYPE sbt;\n"));
    EXPECT_TRUE(fs::exists(mark)) << "the first may be lost yet";
    running.erase(1); // and is
    // Job 1 ended without its function being called. Job 3 begins after that, so once it is whole
    // the mark may go.
    WhenWhole third = begin(3);
    EXPECT_TRUE(fs::exists(mark));
    third();
    EXPECT_FALSE(fs::exists(mark));

    // A backup that nobody could make up for doesn't begin.
    functions.JobMessage = ignore_message;
    // The mark would lie in this folder, so without it there is no place to note that a backup is
    // unsaved.
    fs::remove_all(mark.parent_path());
    EXPECT_FALSE(begin(4));
}

// --- The script ---------------------------------------------------------------------------------------------------------

TEST_F(Oracle, RmanGetsTheLoginUnchangedAndNotAsAnArgument) {
    write_rman("exec >\"$ORACLE_HOME/called\"\n"
               "echo \"$# $*, $ORACLE_SID\"\n"
               "cat\n"
               "exit 3\n");
    // Holds what a shell, printf or an unquoted here-document would change: variables, backquotes,
    // a backslash, both quotes and %s.
    const std::string password = "a b$HOME`id`\\n'x\"$(id)%s;&";
    ASSERT_TRUE(
        instances().add_ConfItem({"OR CL", home().string() + "//", "sys", password, getpwuid(getuid())->pw_name}));

    std::string command_line;
    // The 2 asks for two channels and the 4 for FILESPERSET 4. Level Y gives a cumulative level 1
    // in the script, but reaches it as the argument I.
    ASSERT_EQ(CreateBackupScripts("OR CL", "my policy", "0-0-1-0-0-0-0-1-0-2-0-4-0-1", 'Y', command_line, 12), 0);
    const std::string script = base / "data" / "ora_scripts" / "my policy_OR CL_backup.sh";
    ASSERT_THAT(build_sh_argc_argv(command_line), ElementsAre("/bin/sh", script, "I", "12"));
    struct stat status;
    ASSERT_EQ(stat(script.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0700u);

    Tool shell;
    ASSERT_TRUE(shell.start({build_sh_argc_argv(command_line)}, Tool::READ_ALL));
    char output[1000] = "";
    // Output is read to its end before finish(), as a child with a full pipe would wait for a
    // reader. One byte is held back so that the buffer stays terminated.
    while (shell.read(output, sizeof output - 1) > 0) {
    }
    EXPECT_EQ(shell.finish(), 3) << output;
    // Only \"nocatalog\" and \"append\" are arguments, which other users could see in a process
    // list; the login comes through standard input.
    EXPECT_EQ(text_of(home() / "called"), "2 nocatalog append, OR CL\n"
                                          "CONNECT TARGET \"sys/" +
                                              password +
                                              "\"\n"
                                              "RUN {\n"
                                              "   ALLOCATE CHANNEL CH0 DEVICE TYPE 'sbt_tape' PARMS='ENV=(JOBID=12)';\n"
                                              "   ALLOCATE CHANNEL CH1 DEVICE TYPE 'sbt_tape' PARMS='ENV=(JOBID=12)';\n"
                                              "   BACKUP\n"
                                              "   INCREMENTAL LEVEL=1 CUMULATIVE\n"
                                              "   SKIP READONLY\n"
                                              "   FILESPERSET 4\n"
                                              "   FORMAT 'dozuze_database_OR CL_%s_%p_%t'\n"
                                              "   DATABASE;\n"
                                              "   RELEASE CHANNEL CH0;\n"
                                              "   RELEASE CHANNEL CH1;\n"
                                              "\n"
                                              "}\n");
}

TEST_F(Oracle, AScriptThatIsThereStaysUnlessToldOtherwise) {
    ASSERT_TRUE(instances().add_ConfItem({"ORCL", home(), "sys", "pw", ""}));
    std::string command_line;
    const std::string script = base / "data" / "ora_scripts" / "p_ORCL_backup.sh";
    auto create = [&](const char* options) { return CreateBackupScripts("ORCL", "p", options, 'F', command_line, 1); };
    EXPECT_EQ(create("1"), 0);
    const std::string first = text_of(script);
    EXPECT_THAT(first, HasSubstr("SPFILE;"));
    EXPECT_THAT(first, Not(HasSubstr("CONTROLFILE")));
    EXPECT_EQ(create("0-1-0-0-0-0-0-0-0-0-0-0-0"), 0); // thirteen of them
    EXPECT_EQ(text_of(script), first);
    EXPECT_THAT(text_of(script + ".temp"), HasSubstr("CURRENT CONTROLFILE;"));
    EXPECT_EQ(create("0-1-0-0-0-0-0-0-0-0-0-0-0-1"), 0);
    // The .temp file is still that of the call before, so the fourteenth option changes only where
    // the text goes.
    EXPECT_EQ(text_of(script), text_of(script + ".temp"));

    std::ofstream(script) << "#!/bin/sh\n# of a version that saved one job at a time\n";
    // The options don't ask for a replacement, but a script of the older kind is replaced all the
    // same.
    EXPECT_EQ(create("1"), 0);
    EXPECT_EQ(text_of(script), first);

    EXPECT_EQ(CreateBackupScripts("none", "p", "1", 'F', command_line, 1), NO_SUCH_INSTANCE);
    // The policy becomes part of the script's file name, and a slash in it would lead out of the
    // folder.
    EXPECT_EQ(CreateBackupScripts("ORCL", "../p", "1", 'F', command_line, 1), INVALID_ARGUMENT);
    // A line break would end the CONNECT line, and what follows would reach RMAN as a command of
    // its own.
    ASSERT_TRUE(instances().mod_ConfItem({"ORCL", home(), "sys", "pw\nHOST 'id';", ""}));
    EXPECT_EQ(create("1"), INVALID_ARGUMENT);
}

// --- Pipes --------------------------------------------------------------------------------------------------------------

TEST_F(Oracle, APieceArrivesWholeWhicheverSideComesFirst) {
    const std::string name = "piece of " + std::to_string(getpid());
    const std::vector<uid_t> owners = {getuid()};
    const GivesUp never = [] { return false; };
    // An empty piece must end cleanly and not look like a missing writer. Three million bytes
    // exceed what a pipe holds, so both sides have to take turns.
    for (size_t size : {size_t{0}, size_t{1}, size_t{3'000'001}}) {
        std::string data(size, 'x');
        // The pattern 0, 1, 2, 4, 5, 7 and so on repeats after 1280 bytes, so swapped or lost
        // blocks of 4096 bytes would show.
        for (size_t i = 0; i < size; i++) data[i] = static_cast<char>(i * 7 / 5);
        std::thread media([&] {
            int pipe = create_namepipe(name.c_str());
            EXPECT_EQ(orasbt_write_namepipe(pipe, data.data(), static_cast<int>(size)), static_cast<int>(size));
            close_namepipe(pipe);
        });
        int pipe = connect_namepipe(name.c_str(), 300, O_RDONLY, owners, never);
        EXPECT_GE(pipe, 0);
        std::string arrived;
        char buffer[PIPE_CHUNK];
        for (int count; (count = oraso_read_namepipe(pipe, buffer, sizeof buffer, never)) > 0;)
            arrived.append(buffer, static_cast<size_t>(count));
        // The writer is joined while the reading end is still open and before data, which it uses
        // by reference, goes away.
        media.join();
        close_namepipe(pipe);
        remove_namepipe(name.c_str());
        // Not EXPECT_EQ, which would print both texts on a failure.
        EXPECT_TRUE(arrived == data) << size;
    }
}

TEST_F(Oracle, AWriterMayTakeItsTimeForTheFirstByte) {
    const std::string name = "slow piece of " + std::to_string(getpid());
    ASSERT_EQ(mkfifo(("/tmp/" + name).c_str(), 0600), 0);
    std::promise<void> overdue;
    std::thread media([&] {
        // Opening for writing blocks until a reader comes. From then on the pipe has a writer that
        // sends nothing until it is told to.
        const int pipe = open(("/tmp/" + name).c_str(), O_WRONLY);
        overdue.get_future().wait();
        EXPECT_EQ(orasbt_write_namepipe(pipe, "x", 1), 1);
        close_namepipe(pipe);
    });
    int asked = 0;
    // With a limit of 0 a missing pipe ends in -2, as the next test shows. Here the writer is
    // there, so the wait goes on.
    const int pipe = connect_namepipe(name.c_str(), 0, O_RDONLY, {getuid()}, [&] {
        // Exactly on the second question, since a promise can be fulfilled only once.
        if (++asked == 2) overdue.set_value();
        return false;
    });
    EXPECT_GE(pipe, 0);
    // If the connection was made sooner, the writer still waits for its word and join() would
    // never return.
    if (asked < 2) overdue.set_value();
    close_namepipe(pipe);
    media.join();
    remove_namepipe(name.c_str());
}

TEST_F(Oracle, NobodyElsesPipeIsOpened) {
    const std::string name = "planted for " + std::to_string(getpid()), path = "/tmp/" + name;
    const std::vector<uid_t> owners = {getuid()};
    int asked = 0;
    // The count isn't reset between calls: the first one is given up at the fourth question, later
    // ones at their first.
    const GivesUp soon = [&] { return ++asked > 3; };
    auto connect = [&](const std::vector<uid_t>& from) {
        return connect_namepipe(name.c_str(), 300, O_RDONLY, from, soon);
    };
    EXPECT_EQ(connect(owners), -4); // nothing there
    EXPECT_EQ(connect_namepipe(name.c_str(), 0, O_RDONLY, owners, [] { return false; }), -2);

    ASSERT_EQ(mkfifo((path + "2").c_str(), 0600), 0);
    // The target is a pipe of an accepted owner, and still the link isn't followed.
    fs::create_symlink(path + "2", path);
    EXPECT_EQ(connect(owners), -3);
    fs::remove(path);
    fs::rename(path + "2", path);
    // The pipe is a real one now, but its owner isn't on the list.
    EXPECT_EQ(connect({getuid() + 1}), -3);
    remove_namepipe(name.c_str());
    std::ofstream(path) << "no pipe";
    EXPECT_EQ(connect(owners), -3);
    // remove_namepipe() must leave an ordinary file alone; the next line finds it still there.
    remove_namepipe(name.c_str());
    EXPECT_TRUE(fs::remove(path));
    EXPECT_EQ(connect_namepipe("../etc/passwd", 300, O_RDONLY, owners, soon), -1);
}
