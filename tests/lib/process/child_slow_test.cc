// The time limit of child processes.
#include <cerrno>
#include <csignal>
#include <string>

#include <sys/wait.h>

#include <gtest/gtest.h>

#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"
#include "lib/process/child.h"

static bool no_child_left() {
    return waitpid(-1, nullptr, WNOHANG) == -1 && errno == ECHILD;
}

TEST(child, time_limit_ends_it) {
    POOLMEM* result = get_pool_memory(PM_FNAME);
    btime_t begin = get_current_btime();
    // The sleeping grandchild keeps the pipe open.
    EXPECT_EQ(run_program_full_output("sh -c 'echo x; sleep 30; echo y'", 1, result), b_errno_signal + SIGTERM);
    EXPECT_STREQ(result, "Program killed by Dozuze (timeout)\n");
    free_pool_memory(result);

    // So does this one, which reads nothing.
    BPIPE* reader = open_bpipe("sleep 30; true", 1, "rws");
    const std::string text(1'000'000, 'x');
    EXPECT_FALSE(write_input(reader, text.data(), text.size()));
    EXPECT_EQ(close_bpipe(reader), b_errno_signal + SIGTERM);

    // One that doesn't listen is left to its end, and still taken care of.
    BPIPE* bpipe = open_bpipe("trap '' TERM; while true; do sleep 0.1; done", 1, "rs");
    pid_t pid = bpipe->worker_pid;
    EXPECT_EQ(close_bpipe(bpipe), ETIME);
    EXPECT_LT(get_current_btime() - begin, 25'000'000);
    EXPECT_EQ(kill(pid, 0), 0);
    for (int i = 0; i < 600 && !no_child_left(); i++) {
        bmicrosleep(0, 100'000);
    }
    EXPECT_TRUE(no_child_left());
}
