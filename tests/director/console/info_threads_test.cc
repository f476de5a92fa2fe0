// Reports while jobs come and go, and a console that stops reading: neither may hold up the other.
#include "director/console/command_session.h"

#include <atomic>
#include <future>

using testing::HasSubstr;

namespace {

// The fixture fills the catalog so far that the listings below are much larger than a shrunken
// socket buffer can take. The second test depends on that.
class BusyDirector : public CommandSession {
protected:
    BusyDirector() : CommandSession("Job { Name = Nightly; JobDefs = Common; AgentType = file_system; Level = Full }") {
        // The File rows are drawn from Filename with JobId fixed at 1, so all 20000 files belong
        // to the one job that "list files jobid=1" asks for.
        sql("INSERT INTO Pool (PoolId, Name, PoolType) VALUES (1, 'Tapes', 'Backup'); "
            "INSERT INTO Media (PoolId, VolumeName, MediaType) SELECT 1, CONCAT('Vol', seq), 'Disk' FROM "
            "seq_1_to_5000; "
            "INSERT INTO Job (JobId, Name, Job, Type, Level, JobStatus) SELECT seq, 'Nightly', CONCAT('j', seq), 'B', "
            "'F', 'T' FROM seq_1_to_5000; "
            "INSERT INTO Filename (Name) SELECT CONCAT('file', seq) FROM seq_1_to_20000; "
            "INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) SELECT 1, 1, 1, FilenameId, '' FROM "
            "Filename");
    }
};

TEST_F(BusyDirector, ReportsWhileJobsComeAndGo) {
    std::atomic<bool> stop = false;
    std::vector<std::thread> jobs;
    for (uint32_t i = 1; i <= 50; i++) {
        jobs.emplace_back([&stop, i] {
            // The reference is dropped at the end of each turn, so the job ends and another with
            // the same number starts about ten milliseconds later. Testing stop last gives every
            // thread at least one job.
            do {
                JcrRef job = start_job("Nightly", i);
                for (int n = 0; n < 10; n++) {
                    job->JobFiles += 1;
                    job->JobBytes += 1000;
                    bmicrosleep(0, 1000);
                }
            } while (!stop);
        });
    }
    for (int i = 0; i < 5; i++) {
        EXPECT_THAT(type("status dir"), HasSubstr("Running Jobs:\n"));
        EXPECT_THAT(type(".status dir current"), HasSubstr("1000 OK .status\n"));
        EXPECT_THAT(type("list jobs limit=50"), HasSubstr("Nightly"));
        EXPECT_THAT(type("show jobs"), HasSubstr("Nightly"));
    }
    // The threads hold a reference to stop and end only when it is set, so this must come before
    // the joins.
    stop = true;
    for (std::thread& job : jobs) job.join();
}

TEST_F(BusyDirector, AConsoleThatStopsReadingHoldsUpNobody) {
    int smallest = 1;
    // The kernel raises the size to its own minimum. A little output is then enough to block the
    // command.
    setsockopt(ua->sock->m_fd, SOL_SOCKET, SO_SNDBUF, &smallest, sizeof(smallest));
    type("list pools"); // opens the catalog
    std::vector<JcrRef> jobs;
    for (uint32_t i = 1; i <= 50; i++) jobs.push_back(start_job("Nightly", i));

    for (const char* line : {"show all", "status dir", "list jobs", "list media", "list files jobid=1", ".media"}) {
        std::unique_lock pause(reading);
        auto command = std::async(std::launch::async, [&] {
            set_jcr_in_tsd(NO_JCR_MARKER);
            return type(line);
        });
        pollfd writable = {ua->sock->m_fd, POLLOUT, 0};
        // Poll returns 0 once the socket takes no more, which means the command is stuck in a
        // write. The one-millisecond wait paces the loop and ends it if the command finishes
        // instead.
        while (poll(&writable, 1, 0) != 0 &&
               command.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
        }
        // A command that is done already fitted into the buffers, and the lock check below would
        // prove nothing.
        EXPECT_NE(command.wait_for(std::chrono::seconds(0)), std::future_status::ready) << line << " said too little";

        // If the stuck command held one of these locks, this task would hang at it and miss the
        // minute.
        auto others = std::async(std::launch::async, [&] {
            set_jcr_in_tsd(NO_JCR_MARKER);
            lock_jobs();
            { ResLockGuard guard; }
            { CatalogLock guard(ua->common_db); }
            lock_last_jobs_list();
            unlock_last_jobs_list();
            start_job("Nightly", 100).reset();
            unlock_jobs();
        });
        // This must not be an ASSERT: leaving the scope would wait in the destructors of both
        // futures while the reader is still paused.
        EXPECT_EQ(others.wait_for(std::chrono::seconds(60)), std::future_status::ready) << line;
        pause.unlock();
        EXPECT_NE(command.get(), "") << line;
    }
}

} // namespace
