// The job queue with an engine of the test's own.
#include "director/job/life/jobq.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <vector>

#include "director/job/job_fixture.h"

using namespace std::chrono_literals;

// The handler given to jobq_init has to be a plain function pointer and cannot capture, so it
// calls whatever this holds at that moment. A test sets it before start() and exchanges it only
// while the queue has no job in hand.
static std::function<void(DirJcr*)> engine;
static std::atomic<DirJcr*> successor; // of a failed job that has written something

// Keeps the job for the test to look at instead of starting it. The extra use count makes the
// record outlive its release by the caller; the destructor of JobQueue gives it back.
uint32_t run_job(DirJcr* jcr) {
    jcr->inc_use_count();
    successor = jcr;
    return 1;
}

namespace {

// One sets no limit of its own, and the tests rely on a second run of it having to wait. Narrow1
// and Narrow2 are different Jobs with one client, so between them the limit of the client decides
// and not that of a Job. OneReader has room for 100 jobs, but for one that counts as a reader.
constexpr char JOBS[] = R"(
Client { Name = fd2; Address = localhost; Password = fdpw; Catalog = Cat }
Client { Name = narrow; Address = localhost; Password = fdpw; Catalog = Cat; Maximum Concurrent Jobs = 1 }
Storage { Name = OneReader; Address = localhost; Password = sdpw; Device = Disk2; Media Type = File
  Maximum Concurrent Jobs = 100; Maximum Concurrent Read Jobs = 1 }
JobDefs { Name = Base; Type = Backup; FileSet = Etc; Storage = OneReader; Pool = Default
  Messages = Standard }
Job { Name = Many; JobDefs = Base; AgentType = file_system; Client = fd2; Maximum Concurrent Jobs = 1000 }
Job { Name = One; JobDefs = Base; AgentType = file_system; Client = fd2 }
Job { Name = Mixed1; JobDefs = Base; AgentType = file_system; Client = fd2; Allow Mixed Priority = yes }
Job { Name = Mixed2; JobDefs = Base; AgentType = file_system; Client = fd2; Allow Mixed Priority = yes }
Job { Name = Narrow1; JobDefs = Base; AgentType = file_system; Client = narrow }
Job { Name = Narrow2; JobDefs = Base; AgentType = file_system; Client = narrow }
Job { Name = Stubborn; JobDefs = Base; AgentType = file_system; Client = fd2; Reschedule On Error = yes; Reschedule Times = 2
  Reschedule Interval = 0 }
FileSet { Name = Home; Include { File = /home } }
)";

// Puts jobs into a real queue and observes when its workers call the engine. jobs_ holds a
// reference to each job made here, so a use count of 1 means that the queue has let go of it.
class JobQueue : public JobTest {
protected:
    // The static successor outlives a test, so what an earlier one left there must be forgotten.
    JobQueue() : JobTest(JOBS) { successor = nullptr; }
    // The order matters: jobs held at the gate must be let go before the queue can wind up, and
    // the references are given back when no worker uses the records any longer. The marker is
    // checked because a test may have destroyed the queue itself or never started it.
    ~JobQueue() override {
        open_gate();
        if (job_queue.valid_marker == JOBQ_VALID) jobq_destroy(&job_queue);
        for (DirJcr* jcr : jobs_) free_jcr(jcr);
        if (successor) free_jcr(successor.load());
    }

    void start(int workers) {
        ASSERT_EQ(jobq_init(&job_queue, workers,
                            [](void* jcr) -> void* {
                                engine(static_cast<DirJcr*>(jcr));
                                return nullptr;
                            }),
                  0);
    }
    // The default engine: notes the job and waits for the gate.
    void start_gated(int workers) {
        // The start is recorded under the lock that wait() then gives up, so other workers can
        // record theirs while this one is held. A job that arrives here already cancelled passes
        // without the gate being open.
        engine = [this](DirJcr* jcr) {
            std::unique_lock guard(mutex_);
            started_.push_back(jcr);
            changed_.notify_all();
            changed_.wait(guard, [&] { return gate_open_ || jcr->is_job_canceled(); });
        };
        start(workers);
    }
    // The gate stays open: jobs that start later are still recorded in order, but no longer held.
    void open_gate() {
        std::lock_guard guard(mutex_);
        gate_open_ = true;
        changed_.notify_all();
    }
    // Counts the starts since the test began, not the jobs running now. The result is false if the
    // count is not reached within 60 seconds.
    bool wait_started(size_t count) {
        std::unique_lock guard(mutex_);
        return changed_.wait_for(guard, 60s, [&] { return started_.size() >= count; });
    }
    bool has_started(DirJcr* jcr) {
        std::lock_guard guard(mutex_);
        return std::find(started_.begin(), started_.end(), jcr) != started_.end();
    }
    // Asks once a millisecond, for about 60 seconds at the longest. The condition is asked once
    // more at the end, so it must be one that stays true after it has come true.
    static bool soon(const std::function<bool()>& condition) {
        for (int i = 0; i < 60000 && !condition(); i++) usleep(1000);
        return condition();
    }

    // Makes a job without queueing it, so that a test can still change its type, time or storage.
    // From jobq_add on, the queue may act on these at once.
    DirJcr* make(const char* name, int priority = 10) {
        DirJcr* jcr = new_job(name);
        jcr->JobPriority = priority;
        jobs_.push_back(jcr);
        return jcr;
    }
    DirJcr* add(const char* name, int priority = 10) {
        DirJcr* jcr = make(name, priority);
        EXPECT_EQ(jobq_add(&job_queue, jcr), 0);
        return jcr;
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    // started_ and gate_open_ are shared with the workers and guarded by mutex_; jobs_ belongs to
    // the thread of the test alone.
    std::vector<DirJcr*> started_, jobs_;
    bool gate_open_ = false;
};

TEST_F(JobQueue, PriorityThenArrivalDecides) {
    start_gated(1);
    // This job occupies the only worker, so the four that follow are all queued before the next
    // choice is made.
    DirJcr* first = add("Many");
    ASSERT_TRUE(wait_started(1));
    DirJcr *a = add("Many"), *b = add("Many"), *urgent = add("Many", 5), *c = add("Many");
    open_gate();
    ASSERT_TRUE(wait_started(5));
    // The lower number goes first: 5 overtakes the three jobs with 10, which keep their order of
    // arrival. The job that was running already is not displaced.
    EXPECT_EQ(started_, (std::vector{first, urgent, a, b, c}));
}

TEST_F(JobQueue, LimitsHoldBackOnlyWhatTheyConcern) {
    // With 50 workers there is no lack of threads, so a job that waits here waits for a limit.
    start_gated(50);
    add("One");
    add("Narrow1");
    ASSERT_TRUE(wait_started(2));
    // The first One already fills its Job, and Narrow1 fills the client that Narrow2 shares, so
    // each of the two is held back for a different reason.
    DirJcr *same_job = add("One"), *same_client = add("Narrow2");
    add("Many");
    ASSERT_TRUE(wait_started(3)) << "a job behind those that wait is free to run";
    EXPECT_EQ(same_job->getJobStatus(), JS_WAIT_JOB_RES);
    EXPECT_EQ(same_client->getJobStatus(), JS_WAIT_CLIENT_RES);

    // The read storage and the type must be in place before jobq_add, since they decide whether
    // the job needs the single read slot of OneReader.
    auto reader = [this](int type) {
        DirJcr* jcr = make("Many");
        jcr->setJobType(type);
        copy_rstorage(jcr, jcr->job->storage, "test");
        EXPECT_EQ(jobq_add(&job_queue, jcr), 0);
        return jcr;
    };
    reader(JT_COPY);
    ASSERT_TRUE(wait_started(4));
    // The first copy holds the read slot, so this one has to wait. The restore queued behind it
    // reads from the same storage and yet becomes the fifth to start, because the limit does not
    // hold back restores.
    DirJcr* second_copy = reader(JT_COPY);
    DirJcr* restore = reader(JT_RESTORE);
    ASSERT_TRUE(wait_started(5));
    EXPECT_TRUE(has_started(restore));
    EXPECT_EQ(second_copy->getJobStatus(), JS_WAIT_STORE_RES);

    // A restore that leaves its storage lets others in, before it ends.
    dec_read_store(restore);
    // Giving up the same storage again must not count twice. The first copy still holds the read
    // slot, so the second one stays out, and the counts must come back to exactly 0 at the end.
    dec_read_store(restore);
    EXPECT_FALSE(has_started(second_copy));
    open_gate();
    // Eight are all jobs of this test: two of One, two of the narrow client, one Many, two copies
    // and the restore.
    ASSERT_TRUE(wait_started(8));
    // A start says nothing about the end. Once the use count is back to 1 the queue is through
    // with the job, and the counts below can be compared.
    for (DirJcr* jcr : jobs_) {
        ASSERT_TRUE(soon([jcr] { return jcr->use_count() == 1; }));
    }
    EXPECT_EQ(running_counts(R_STORAGE, "OneReader")->NumConcurrentJobs, 0);
    EXPECT_EQ(running_counts(R_STORAGE, "OneReader")->NumConcurrentReadJobs, 0);
    EXPECT_EQ(running_counts(R_CLIENT, "narrow")->NumConcurrentJobs, 0);
    EXPECT_EQ(running_counts(R_JOB, "One")->NumConcurrentJobs, 0);
}

TEST_F(JobQueue, OtherPrioritiesWaitUnlessBothMayMix) {
    start_gated(50);
    add("Mixed1");
    ASSERT_TRUE(wait_started(1));
    add("Mixed2", 5);
    ASSERT_TRUE(wait_started(2));
    // Mixed1 with 10 and Mixed2 with 5 run side by side since both allow it. Many does not, so it
    // waits for the running job of another priority although its own is the more urgent.
    DirJcr* urgent = add("Many", 5);
    EXPECT_EQ(urgent->getJobStatus(), JS_WAIT_PRIORITY);
    EXPECT_FALSE(has_started(urgent));
}

TEST_F(JobQueue, NothingPausesBetweenJobs) {
    std::atomic<int> running = 0, most = 0, done = 0;
    engine = [&](DirJcr* jcr) {
        int now = ++running;
        // Raises the maximum without a lock. If another thread was faster, the failed exchange
        // loads its value into seen: with now = 7 and a stored 8 the loop ends, with a stored 6 it
        // tries again.
        for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) {
        }
        if (jcr->job == job("Many")) soon([&] { return most == 50; }); // they all get to run at once
        running--;
        done++;
    };
    start(50);
    running_counts(R_CLIENT, "fd2");
    // With 1000 for the client and the Job and 100 for the storage, the 50 workers are the
    // tightest bound, which is why the peak must be exactly 50.
    reinterpret_cast<CLIENT*>(GetResWithName(R_CLIENT, "fd2"))->maximumconcurrentjobs = 1000;
    auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < 500; i++) add("Many");
    ASSERT_TRUE(soon([&] { return done == 500; }));
    // Each of these can start only when the one before has ended. 100 such handovers within the 20
    // seconds leave less than 0.2 seconds for each.
    for (int i = 0; i < 100; i++) add("One"); // one after the other
    ASSERT_TRUE(soon([&] { return done == 600; }));
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 20s); // a poll of any kind would take minutes
    EXPECT_EQ(most, 50);
}

TEST_F(JobQueue, ACancelledJobEndsAtOnceWhereverItWaits) {
    start_gated(1);
    add("One");
    ASSERT_TRUE(wait_started(1));
    DirJcr* waiting = add("One");
    DirJcr* future = make("One");
    future->sched_time = time(nullptr) + 3600;
    ASSERT_EQ(jobq_add(&job_queue, future), 0);
    EXPECT_EQ(future->getJobStatus(), JS_WAIT_START_TIME);
    EXPECT_TRUE(cancel_job(nullptr, waiting)); // although the only worker is busy
    EXPECT_TRUE(cancel_job(nullptr, future));
    // Cancelled jobs are still passed to the engine, which lets them go at once. The first job
    // keeps the only worker at the closed gate, so these two starts must come about without it.
    EXPECT_TRUE(wait_started(3));
    EXPECT_TRUE(waiting->is_JobStatus(JS_CANCELED) && future->is_JobStatus(JS_CANCELED));
}

TEST_F(JobQueue, AJobStartsWhenItsTimeHasCome) {
    start_gated(5);
    DirJcr* jcr = make("One");
    jcr->sched_time = time(nullptr) + 2;
    ASSERT_EQ(jobq_add(&job_queue, jcr), 0);
    EXPECT_TRUE(wait_started(1));
    EXPECT_GE(time(nullptr), jcr->sched_time);
    DirJcr* again = make("Stubborn"); // it has failed while the clock was ahead
    // Stubborn may be rescheduled twice, so this is its last attempt. Its time lies more than
    // eleven days ahead although the interval is 0; the wait of 60 seconds below succeeds only if
    // the queue does not hold on to that time.
    again->reschedule_count = 2;      // for the last time
    again->sched_time = time(nullptr) + 1'000'000;
    ASSERT_EQ(jobq_add(&job_queue, again), 0);
    EXPECT_TRUE(wait_started(2));
}

TEST_F(JobQueue, FailedJobsRunAgainAsOftenAsTheyMay) {
    std::atomic<int> runs = 0;
    engine = [&](DirJcr* jcr) {
        runs++;
        jcr->setJobStatus(JS_FATAL_ERROR);
    };
    start(5);
    DirJcr* jcr = add("Stubborn");
    // The use count falls to 1 after the last attempt, not between attempts, so the number of runs
    // is final here.
    ASSERT_TRUE(soon([&] { return jcr->use_count() == 1; }));
    // The first run and the two that Reschedule Times allows.
    EXPECT_EQ(runs, 3);
    EXPECT_EQ(jcr->getJobStatus(), JS_FATAL_ERROR);

    // What has written something keeps its JobId and its failure; a new job takes over all that this run was to do,
    // also where its Job says otherwise.
    engine = [&](DirJcr* job) {
        // A single byte written is enough to take the other path: the job is not run again under
        // its own JobId, but handed to run_job as a new one.
        job->JobBytes = 1;
        job->setJobStatus(JS_ERROR_TERMINATED);
    };
    DirJcr* partial = make("Stubborn", 7);
    // Client, fileset and priority differ from what the Job says, so a successor filled from the
    // Job alone would fail the comparisons below.
    partial->client = reinterpret_cast<CLIENT*>(GetResWithName(R_CLIENT, "narrow"));
    partial->fileset = reinterpret_cast<FILESET*>(GetResWithName(R_FILESET, "Home"));
    partial->accurate = true;
    partial->IgnoreDuplicateCheck = true;
    partial->MaxRunSchedTime = 1000;
    partial->JobIds = get_pool_memory(PM_MESSAGE);
    pm_strcpy(partial->JobIds, "5,6");
    ASSERT_EQ(jobq_add(&job_queue, partial), 0);
    ASSERT_TRUE(soon([&] { return partial->use_count() == 1; }));
    EXPECT_EQ(partial->getJobStatus(), JS_ERROR_TERMINATED);
    ASSERT_TRUE(successor);
    const DirJcr* next = successor;
    // The count goes on in the new job. If it began at 0 again, a job that always fails after
    // writing would be repeated without end.
    EXPECT_EQ(next->reschedule_count, 1);
    EXPECT_EQ(next->job, partial->job);
    EXPECT_STREQ(next->client->hdr.name, "narrow");
    EXPECT_STREQ(next->client_name, "narrow");
    EXPECT_STREQ(next->fileset->hdr.name, "Home");
    EXPECT_EQ(next->JobPriority, 7);
    EXPECT_TRUE(next->accurate && next->IgnoreDuplicateCheck);
    EXPECT_EQ(next->MaxRunSchedTime, 1000);
    EXPECT_STREQ(next->JobIds, "5,6");
}

TEST_F(JobQueue, TheEndOfTheQueueEndsWhatWaits) {
    start_gated(1);
    add("One");
    ASSERT_TRUE(wait_started(1));
    DirJcr* waiting = add("One");
    open_gate();
    DirJcr* future = make("Many");
    future->sched_time = time(nullptr) + 3600;
    ASSERT_EQ(jobq_add(&job_queue, future), 0);
    // When this returns, both waiting jobs have been through the engine, also the one whose time
    // is an hour away. That one must have been cancelled; the other may just as well have run,
    // since the gate is open, so its status is not checked.
    EXPECT_EQ(jobq_destroy(&job_queue), 0);
    EXPECT_TRUE(has_started(waiting) && has_started(future));
    EXPECT_TRUE(future->is_JobStatus(JS_CANCELED));
    // A destroyed queue refuses jobs. Its marker is no longer valid either, so the destructor does
    // not destroy it a second time.
    EXPECT_NE(jobq_add(&job_queue, future), 0);
}

} // namespace
