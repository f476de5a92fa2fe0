// Ten jobs at once, with status reports, bandwidth changes and cancels from others all the while.
#include <atomic>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "filed/filed.h"
#include "support/fd_harness.h"

static constexpr int JOBS = 10, ROUNDS = 3;

// One job up to its storage connection, with the heartbeat thread beside it. Whoever cancels it may come at any moment.
static void run_job(int number, bool is_cancelled) {
    const std::string name = "many." + std::to_string(number);
    StorageDaemon storage;
    Director director;
    ASSERT_EQ(director.greeting, "2000 OK Hello 5\n");
    director.set_up_job(static_cast<uint32_t>(number), name);
    std::thread sd([&] {
        auto session = storage.take_job();
        if (session) session->receive(); // the end of the job
    });
    std::string reply = director.connect_storage(storage.port);
    if (is_cancelled) {
        Director canceller;
        canceller.list("cancel Job=" + name);
        EXPECT_THAT(director.end_line(), testing::StartsWith("2800 End Job TermCode=65 "));
    } else {
        EXPECT_EQ(reply, "2000 OK storage\n");
        EXPECT_EQ(director.send_fileset({"I", "O M", "N", "F /etc", "N"}), "2000 OK include\n");
        EXPECT_EQ(director.ask("level = full"), "2000 OK level\n");
        director.peer->signal(BNET_EOD);
        EXPECT_THAT(director.end_line(), testing::StartsWith("2800 End Job TermCode=67 "));
    }
    director.peer->close();
    sd.join();
}

TEST(Jobs, ManyAtOnceWhileOthersLookOn) {
    start_file_daemon("HeartbeatInterval = 1; MaximumBandwidthPerJob = 10 MB");
    std::atomic<bool> done = false;
    std::thread watcher([&] {
        while (!done) {
            Director monitor("monitor1", "watch");
            monitor.list("status");
            monitor.list(".status running");
            monitor.list(".status terminated");
        }
    });
    std::thread throttle([&] {
        while (!done) {
            Director director;
            EXPECT_EQ(director.ask("setbandwidth=5000000 Job="), "2000 OK Bandwidth\n");
        }
    });
    for (int round = 0; round < ROUNDS; round++) {
        std::thread jobs[JOBS];
        for (int i = 0; i < JOBS; i++) jobs[i] = std::thread(run_job, round * JOBS + i + 1, i % 3 == 0);
        for (std::thread& job : jobs) job.join();
    }
    done = true;
    watcher.join();
    throttle.join();
    EXPECT_TRUE(daemon_is_idle());
    EXPECT_EQ(job_count(), 0);
}
