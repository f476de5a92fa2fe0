// Child processes: their pipes and how they ended.
#include "lib/process/child.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "lib/core/system.h"
#include "lib/messages/report.h"

// No child is left, running or dead.
static bool no_child_left() {
    // With WNOHANG, waitpid returns 0 while a child still runs and a process number for a dead
    // one, which it also collects. Only -1 with ECHILD means that there is none.
    return waitpid(-1, nullptr, WNOHANG) == -1 && errno == ECHILD;
}

TEST(child, status_tells_how_it_ended) {
    // Mode "s" hands the text to a shell, which `exit` and `$$` need. A program that can't be
    // started shows in the status as well: 208 if it is missing or its name empty, 200 if the file
    // is there but can't be executed.
    const struct {
        const char* program;
        const char* mode;
        int status;
    } cases[] = {
        {"true", "r", 0},
        {"exit 3", "rs", b_errno_exit + 3},
        {"kill -9 $$", "rs", b_errno_signal + SIGKILL},
        {"/no/such/program", "r", b_errno_exit + 208},
        {"/etc/passwd", "r", b_errno_exit + 200},
        {"", "r", b_errno_exit + 208},
    };
    for (const auto& c : cases) {
        BPIPE* bpipe = open_bpipe(c.program, 0, c.mode);
        // Opening succeeds even for a missing program; the failure is only known at closing.
        ASSERT_TRUE(bpipe);
        EXPECT_EQ(close_bpipe(bpipe), c.status) << c.program;
    }
    berrno be;
    EXPECT_STREQ(be.bstrerror(b_errno_exit + 208), "No such file or directory");
    EXPECT_TRUE(no_child_left());
}

TEST(child, both_pipes_and_nothing_else_reach_it) {
    int other = open("/dev/null", O_RDONLY); // would be inherited by a careless fork
    // ls sees its three standard streams and the folder it reads, so a leaked `other` would make
    // it five.
    BPIPE* bpipe = open_bpipe("ls /proc/self/fd | wc -w; cat; echo end >&2", 0, "rws");
    ASSERT_TRUE(bpipe);
    fputs("in\n", bpipe->wfd);
    // cat ends only when its input does. Without this, the fread below would wait for it forever.
    EXPECT_TRUE(close_wpipe(bpipe));
    char text[100] = "";
    text[fread(text, 1, sizeof(text) - 1, bpipe->rfd)] = 0;
    EXPECT_STREQ(text, "4\nin\nend\n"); // the fourth is the folder that ls reads
    EXPECT_EQ(close_bpipe(bpipe), 0);
    close(other);
}

TEST(child, output_is_returned) {
    POOLMEM* result = get_pool_memory(PM_FNAME);
    EXPECT_EQ(run_program("sh -c 'echo one; sleep 0.1; echo two'", 0, result), 0);
    // Only the first line is returned, but the status is still that of the whole program.
    EXPECT_STREQ(result, "one\n");
    EXPECT_EQ(run_program_full_output("seq 100000", 0, result), 0);
    // The lines of seq with their line breaks: 9*2 + 90*3 + 900*4 + 9000*5 + 90000*6 + 7 = 588895.
    EXPECT_EQ(strlen(result), 588'895u);
    EXPECT_EQ(run_program_full_output("sh -c 'echo out; echo err >&2; exit 2'", 0, result), b_errno_exit + 2);
    EXPECT_STREQ(result, "out\nerr\n");
    free_pool_memory(result);
}

// One that keeps the pipe open and prints without end: whoever started it goes on, and so does the service.
TEST(child, a_service_that_it_leaves_running_holds_nobody) {
    char folder[] = "/tmp/service.XXXXXX";
    // mkdtemp puts the final name into `folder` itself, so it has to run before the other strings
    // are built from it.
    const std::string beats = std::string(mkdtemp(folder)) + "/beats", gone = std::string(folder) + ".gone";
    // The loop runs in the background until the folder is gone, while the shell prints "started"
    // and ends at once. Each round adds one byte to the beats.
    const std::string service = "while test -d " + std::string(folder) + "; do echo alive; echo >>" + beats +
                                "; done 2>/dev/null & echo started";
    auto size_of_beats = [&] {
        struct stat status;
        return stat(beats.c_str(), &status) == 0 ? status.st_size : 0;
    };
    // Waits up to a minute for 100 more beats. A service that was killed or is stuck on a full
    // pipe wouldn't get there.
    auto goes_on = [&] {
        const off_t size = size_of_beats();
        for (int i = 0; i < 6000 && size_of_beats() < size + 100; i++) bmicrosleep(0, 10'000);
        return size_of_beats() >= size + 100;
    };
    POOLMEM* result = get_pool_memory(PM_FNAME);
    EXPECT_EQ(run_program_full_output(("sh -c '" + service + "'").c_str(), 0, result), 0);
    // Lines of the service may be mixed in, so the text isn't compared as a whole.
    EXPECT_NE(strstr(result, "started\n"), nullptr);
    free_pool_memory(result);
    EXPECT_TRUE(goes_on());

    BPIPE* bpipe = open_bpipe(service.c_str(), 0, "rs");
    OutputLines lines(bpipe, [] { return false; });
    int started = 0;
    for (std::string line; lines.next(line);) started += line == "started";
    EXPECT_EQ(close_bpipe(bpipe), 0);
    EXPECT_EQ(started, 1);
    EXPECT_TRUE(goes_on());
    // The new name stops the loops and keeps them from writing into the folder while it is being
    // removed.
    rename(folder, gone.c_str()); // ends both
    std::filesystem::remove_all(gone);
}

TEST(child, words_of_a_command) {
    auto words_of = [](std::string text) {
        char* words[100];
        int count;
        // The words point into `text`, which is split in place, so they are copied into strings
        // before it goes.
        build_argc_argv(text.data(), &count, words, 100);
        EXPECT_EQ(words[count], nullptr);
        return std::vector<std::string>(words, words + count);
    };
    using List = std::vector<std::string>;
    EXPECT_EQ(words_of(" a  'b c'  d"), (List{"a", "b c", "d"}));
    // A quote of the other kind inside quotes is plain text, and so is one in the middle of a
    // word.
    EXPECT_EQ(words_of("\"a 'b\" c\"d e"), (List{"a 'b", "c\"d", "e"}));
    std::string many;
    for (int i = 0; i < 150; i++) {
        many += "x ";
    }
    // The last of the 100 entries is kept for the closing null pointer.
    EXPECT_EQ(words_of(many).size(), 99u);
}

TEST(child, commands_are_waited_for) {
    char name[] = "/tmp/child_test_XXXXXX";
    const std::filesystem::path folder = mkdtemp(name);
    const std::string path = folder / "made";
    // The result is true although the command exits with 3. The file holds "done\n", five bytes,
    // only if the call waited past the sleep.
    EXPECT_TRUE(run_script(("echo output; sleep 0.1; echo done > " + path + "; exit 3").c_str()));
    EXPECT_EQ(std::filesystem::file_size(path), 5u);
    EXPECT_FALSE(run_script(nullptr));
    std::filesystem::remove_all(folder);
}
