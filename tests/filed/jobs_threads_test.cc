// Ten jobs at once, with status reports, bandwidth changes and cancels from others all the while.
#include <atomic>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "filed/filed.h"
#include "findlib/tree.h"
#include "support/fd_harness.h"

// Runs two rounds of ten jobs against one file daemon while one thread keeps listing its status
// and another keeps setting bandwidths. A job thread plays director and storage daemon itself,
// first for a backup and then for a restore that is fed the records of that backup from memory.
// The tree behind `source` is filled before the job threads start, and they share it without
// changing it. Once all threads are joined, the daemon must be idle and hold no job.
static constexpr int JOBS = 10, ROUNDS = 2;
static const TemporaryTree* source;

// One backup and, of what it has saved, one restore. Whoever cancels one may come at any moment.
static void run_job(int number, bool is_cancelled) {
    const std::string name = "many." + std::to_string(number);
    TemporaryTree target;
    std::vector<Record> records;
    for (const bool restores : {false, true}) {
        StorageDaemon storage;
        Director director;
        ASSERT_EQ(director.greeting, "2000 OK Hello 5\n");
        director.set_up_job(static_cast<uint32_t>(number), name);
        std::thread sd([&] {
            // A cancel may come before the daemon has called, so there may be no session.
            // `records` belongs to this thread until sd.join(), and the restore round reads it
            // only after that.
            auto session = storage.take_job();
            if (session && restores) session->serve_restore(records);
            if (session && !restores) records = session->serve_backup();
        });
        EXPECT_EQ(director.connect_storage(storage.port), "2000 OK storage\n");
        std::thread canceller([&] {
            if (is_cancelled) Director().list("cancel Job=" + name);
        });
        if (restores) {
            director.ask("restore files=9 replace=a prelinks=0 pluginoptions= where=" + target.root + "\n");
        } else {
            director.send_fileset({"I", number % 2 ? "O MsZ1" : "O Ms", "N", "F " + source->root, "N"});
            director.ask("backup FileIndex=0\n");
        }
        canceller.join();
        // A cancelled job has none for a director that is slow, as this one may be.
        std::string end = director.end_line();
        if (!is_cancelled) {
            EXPECT_THAT(end, testing::StartsWith("2800 End Job TermCode=84 "));
        }
        director.peer->close();
        sd.join();
    }
    if (!is_cancelled) {
        // The restore puts `where` before the absolute path, so the copy lies at target plus the
        // path of the source.
        EXPECT_EQ(describe_tree(target / source->root), describe_tree(source->root));
    }
}

TEST(Jobs, ManyAtOnceWhileOthersLookOn) {
    start_file_daemon("HeartbeatInterval = 1; MaximumBandwidthPerJob = 100 MB", "all, !restored");
    TemporaryTree tree;
    source = &tree;
    for (int i = 0; i < 30; i++) {
        // Sizes run from 0 bytes for file 0 to 290000 for file 29.
        tree.file(std::to_string(i), std::string(static_cast<size_t>(i * 10000), 'x'));
        tree.folder("small " + std::to_string(i % 6)); // several threads make these
        tree.file("small " + std::to_string(i % 6) + "/" + std::to_string(i), std::to_string(i));
    }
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
            EXPECT_EQ(director.ask("setbandwidth=50000000 Job="), "2000 OK Bandwidth\n");
        }
    });
    for (int round = 0; round < ROUNDS; round++) {
        std::thread jobs[JOBS];
        // Numbers run from 1 to 20 over both rounds, so no job name comes twice. In each round i =
        // 0, 3, 6 and 9 are cancelled.
        for (int i = 0; i < JOBS; i++) jobs[i] = std::thread(run_job, round * JOBS + i + 1, i % 3 == 0);
        for (std::thread& job : jobs) job.join();
    }
    // Both loops end only through this flag, and their connections must be gone before the daemon
    // can be found idle.
    done = true;
    watcher.join();
    throttle.join();
    EXPECT_TRUE(daemon_is_idle());
    EXPECT_EQ(job_count(), 0);
}
