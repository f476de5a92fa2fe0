// The scheduler with the real clock: a Run of the coming minute, with everything that it may change.
#include <ctime>

#include <thread>

#include "director/job/job_fixture.h"

namespace {

// The Run line sets values that differ from those of the Job, such as pool Other for Default and
// storage Second for File, so the test can tell which of the two the new job has followed.
std::string jobs_for(time_t minute) {
    char at[20];
    strftime(at, sizeof(at), "%H:%M", localtime(&minute));
    return R"(
Pool { Name = Other; Pool Type = Backup }
Storage { Name = Second; Address = localhost; Password = sdpw; Device = Disk2; Media Type = File }
Schedule { Name = Soon
  Run = Level=Full Pool=Other FullPool=Default Storage=Second Priority=3 SpoolData=yes Accurate=yes MaxRunSchedTime=99 at )" +
           std::string(at) + R"(
}
Job { Name = Scheduled; Type = Backup; AgentType = file_system; Client = fd1; FileSet = Etc; Storage = File
  Pool = Default; Messages = Standard; Schedule = Soon }
)";
}

// Rounds up to a full minute at least 30 seconds away, which leaves time to read the configuration
// first. At 10:00:30 the result is 10:01:00, 30 seconds ahead; one second later it is 10:02:00, 89
// seconds ahead.
time_t next_minute() {
    time_t now = time(nullptr);
    return (now + 30 + 59) / 60 * 60;
}

class Scheduler : public JobTest {
protected:
    // The minute is computed once and passed on. Asked for a second time, the clock might give
    // another minute than the one written into the configuration.
    Scheduler() : Scheduler(next_minute()) {}
    explicit Scheduler(time_t minute) : JobTest(jobs_for(minute)), minute_(minute) {}
    time_t minute_;
};

TEST_F(Scheduler, StartsARunInItsMinuteAndStopsWhenTold) {
    // A job asked for by name comes at once, without regard to any schedule.
    DirJcr* named = wait_for_next_job("Backup1");
    EXPECT_STREQ(named->job->hdr.name, "Backup1");
    free_jcr(named);

    // Declares the schedules outdated while the main thread is already waiting below. The wait
    // must go on with the plan made anew and still find the run.
    std::thread reload([] {
        sleep(1);
        invalidate_schedules();
    });
    DirJcr* jcr = wait_for_next_job(nullptr);
    reload.join();
    EXPECT_GE(time(nullptr), minute_);
    EXPECT_LT(time(nullptr), minute_ + 30);
    EXPECT_STREQ(jcr->job->hdr.name, "Scheduled");
    EXPECT_EQ(jcr->getJobLevel(), L_FULL);
    EXPECT_STREQ(jcr->pool->hdr.name, "Other");
    // The line names Pool and FullPool but no pool for incremental jobs, so that flag must stay
    // unset.
    EXPECT_TRUE(jcr->run_pool_override && jcr->run_full_pool_override && !jcr->run_inc_pool_override);
    EXPECT_STREQ(jcr->full_pool->hdr.name, "Default");
    EXPECT_STREQ(jcr->wstore->hdr.name, "Second");
    EXPECT_EQ(jcr->JobPriority, 3);
    EXPECT_TRUE(jcr->spool_data && jcr->accurate);
    EXPECT_EQ(jcr->MaxRunSchedTime, 99);
    free_jcr(jcr);

    // The thread waits a second so that term_scheduler() meets a scheduler that is already asleep;
    // it has to wake it, and the null pointer tells the caller that no job will follow.
    std::thread stop([] {
        sleep(1);
        term_scheduler();
    });
    EXPECT_EQ(wait_for_next_job(nullptr), nullptr);
    stop.join();
    EXPECT_LT(time(nullptr), minute_ + 50);
}

} // namespace
