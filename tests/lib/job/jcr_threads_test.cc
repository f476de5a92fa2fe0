// Job control records: their status, their registry, and their end.
#include "lib/job/jcr.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstring>
#include <future>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

#include <gtest/gtest.h>

#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/core/timers.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"

// By how much somebody has set the time of day forward.
static std::atomic<time_t> clock_was_set{0};
// Takes the place of the C library's time(), so that a test can move the clock that its callers
// see. It reads the real time with clock_gettime and adds the shift; code that calls clock_gettime
// itself does not notice it. As with the original, result may be null.
extern "C" time_t time(time_t* result) noexcept {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    const time_t shown = now.tv_sec + clock_was_set;
    if (result) *result = shown;
    return shown;
}

// Makes a backup job with an id and a name. The caller holds its first use and has to give it back
// with free_jcr.
static JCR* new_job(uint32_t JobId, const char* name = "job") {
    JCR* jcr = new_jcr<JCR>(nullptr);
    jcr->JobId = JobId;
    jcr->setJobType(JT_BACKUP);
    bstrncpy(jcr->Job, name);
    return jcr;
}

TEST(jcr, a_status_gives_way_only_to_a_worse_one) {
    JCR* jcr = new_job(1);
    // The rows {'D', 'e', 'e'} and {'e', 'D', 'e'} belong together: in either order the worse
    // status remains. Between equally bad ones the first stays, as with 'E' and then 'A'.
    struct {
        int first, then, result;
    } cases[] = {
        {'E', 'A', 'E'}, {'e', 'f', 'f'}, {'R', 'T', 'T'}, {'D', 'T', 'D'}, {'E', 'R', 'E'}, {'A', 'T', 'A'},
        {'D', 'e', 'e'}, {'e', 'D', 'e'}, {'f', 'S', 'f'}, {0, 'C', 'C'},   {'W', 'A', 'A'}, {'e', 'e', 'e'},
    };
    for (auto& c : cases) {
        // Sets the start of the row without regard to rank. With setJobStatus the 'f' left by the
        // second row would not give way to the 'R' of the third.
        jcr->forceJobStatus(c.first);
        jcr->setJobStatus(c.then);
        EXPECT_EQ(jcr->getJobStatus(), c.result) << char(c.first) << " then " << char(c.then);
    }
    free_jcr(jcr);
}

TEST(jcr, a_cancel_is_never_overwritten) {
    JCR* jcr = new_job(1);
    // `round` releases the canceller into a round and `ready` reports that its cancel has been
    // set. Between the two, both threads set the status of the same record at once.
    std::atomic<int> round{0}, ready{0};
    constexpr int ROUNDS = 100000;
    std::thread canceller([&] {
        for (int i = 1; i <= ROUNDS; i++) {
            while (round < i) std::this_thread::yield();
            jcr->setJobStatus(JS_CANCELED);
            ready = i;
        }
    });
    int lost = 0;
    for (int i = 1; i <= ROUNDS; i++) {
        jcr->forceJobStatus(JS_RUNNING);
        round = i;
        // Runs against the cancel of the other thread. If setting a status were a comparison
        // followed by a separate store, a cancel that fell between the two would be overwritten.
        jcr->setJobStatus(JS_TERMINATED);
        while (ready < i) std::this_thread::yield();
        // Looked at only after the canceller has reported, so a missing cancel was really lost and
        // is not just late.
        lost += !jcr->is_JobStatus(JS_CANCELED);
    }
    canceller.join();
    EXPECT_EQ(lost, 0);
    free_jcr(jcr);
}

TEST(jcr, sums_the_time_that_it_waits) {
    JCR* jcr = new_job(1);
    // Waiting for the start time is not counted: wait_time, which marks the beginning of a counted
    // wait, stays 0.
    jcr->setJobStatus(JS_WAIT_START_TIME);
    EXPECT_EQ(jcr->wait_time, 0);
    jcr->setJobStatus(JS_WAIT_SD);
    EXPECT_NE(jcr->wait_time, 0);
    // Moves the beginning back by 100, as if the job had already waited that long.
    jcr->wait_time -= 100;
    jcr->setJobStatus(JS_WAIT_FD);
    // The jump must not count as waiting. The sum has to hold the 100 from above but stay below
    // 10000, which it would not if the wait were measured with time().
    clock_was_set = 100000;
    jcr->setJobStatus(JS_RUNNING);
    clock_was_set = 0;
    EXPECT_LT(jcr->wait_time_sum, 10000);
    EXPECT_GE(jcr->wait_time_sum, 100);
    EXPECT_EQ(jcr->wait_time, 0);
    free_jcr(jcr);
}

TEST(jcr, is_found_and_ends_with_its_last_use) {
    // Static, because a lambda passed as a plain function pointer cannot capture anything.
    static std::string ended;
    ended.clear();
    uint32_t blocks = sm_buffers;
    JCR* console = new_jcr<JCR>(nullptr);
    JCR* first = new_jcr<JCR>([](JCR*) { ended += " hook"; });
    first->JobId = 5;
    bstrncpy(first->Job, "nightly.1");
    JCR* second = new_job(7, "nightly.2");
    second->VolSessionId = 3;
    second->VolSessionTime = 4;
    // Three records exist, but the console was given no JobId and is not counted.
    EXPECT_EQ(job_count(), 2);

    JCR* found = get_jcr_by_partial_name("nightly");
    EXPECT_EQ(found, first);
    // A look-up adds a use for its caller, here to the one use of the creator, and the caller must
    // give it back.
    EXPECT_EQ(first->use_count(), 2);
    free_jcr(found);
    JcrRef by_session(get_jcr_by_session(3, 4)), by_id(get_jcr_by_id(7)), by_name(get_jcr_by_full_name("nightly.2"));
    EXPECT_EQ(by_session.get(), second);
    EXPECT_EQ(by_id.get(), second);
    EXPECT_EQ(by_name.get(), second);
    // The three references each hold a use of the second job. They are given up here, as otherwise
    // free_jcr below would not be the last use and the record would live on.
    by_session.reset(), by_id.reset(), by_name.reset();
    EXPECT_EQ(get_jcr_by_full_name("nightly"), nullptr);
    EXPECT_EQ(get_jobid_from_tid(second->my_thread_id), 0u); // the console's, which the same thread made first
    // One thread made all three records, and a search by thread returns the earliest. With the
    // thread ids of the first two cleared, only the second job is left to find.
    console->my_thread_id = first->my_thread_id = {};
    EXPECT_EQ(get_jobid_from_tid(second->my_thread_id), 7u);
    EXPECT_EQ(get_jcr_by_partial_name(nullptr), nullptr);

    JCR* jcr;
    std::vector<JCR*> walked;
    foreach_jcr(jcr) {
        walked.push_back(jcr);
        // Leaving the loop early keeps the use that the walk holds on the current record.
        // endeach_jcr gives it back, which the use counts of 1 below confirm.
        if (jcr == first) break;
    }
    endeach_jcr(jcr);
    EXPECT_EQ(walked, (std::vector<JCR*>{console, first}));
    EXPECT_EQ(console->use_count(), 1);
    EXPECT_EQ(first->use_count(), 1);

    job_end_push(
        first, [](JCR*, void* text) { ended += static_cast<const char*>(text); }, const_cast<char*>(" old"));
    job_end_push(
        first, [](JCR*, void* text) { ended += static_cast<const char*>(text); }, const_cast<char*>(" new"));
    set_jcr_in_tsd(first);
    EXPECT_EQ(get_jobid_from_tsd(), 5u);
    free_jcr(first);
    // Functions pushed for the end of a job run last in, first out, and the hook given to new_jcr
    // comes after them.
    EXPECT_EQ(ended, " new old hook");
    EXPECT_EQ(get_jcr_from_tsd(), nullptr);
    EXPECT_EQ(get_jcr_by_id(5), nullptr);
    free_jcr(second);
    free_jcr(console);
    // The list of past jobs and the memory pool keep blocks of their own, so both are emptied
    // before the count is compared.
    term_last_jobs_list();
    close_memory_pool();
    EXPECT_LE(sm_buffers, blocks);
}

// The release sends mail, closes connections and waits for locks: neither a walker, who may hold some, nor the
// watchdog, which every timer needs, may do it.
TEST(jcr, a_release_that_falls_to_a_walk_runs_elsewhere) {
    static std::atomic<bool> released;
    static pthread_t releaser;
    released = false;
    // The hook takes the jobs lock itself. On another thread it cannot get past that line while
    // the test holds the lock, so `released` stays false until both unlocks are done.
    JCR* jcr = new_jcr<JCR>([](JCR*) {
        lock_jobs();
        unlock_jobs();
        releaser = pthread_self();
        released = true;
    });
    lock_jobs();
    lock_jobs(); // re-entrant
    JCR* walked = jcr_walk_start();
    ASSERT_EQ(walked, jcr);
    // Gives back the creator's use, which leaves that of the walk as the last. The step to the
    // next record then gives that up too, and so the release falls to the walk.
    free_jcr(jcr);
    EXPECT_EQ(jcr_walk_next(walked), nullptr);
    usleep(20000);
    EXPECT_FALSE(released);
    unlock_jobs();
    unlock_jobs();
    // Waits for the release, and so has to come after the unlocks: the hook needs the lock that
    // this thread was holding.
    finish_releases();
    EXPECT_TRUE(released);
    EXPECT_FALSE(pthread_equal(releaser, pthread_self()));
    term_last_jobs_list();
}

TEST(jcr, survives_walks_look_ups_and_releases_side_by_side) {
    std::atomic<bool> stop{false};
    std::atomic<int> released{0};
    static std::atomic<int>* count;
    count = &released;
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; i++) {
        threads.emplace_back([&] {
            while (!stop) {
                JCR* jcr;
                foreach_jcr(jcr) {
                    // Leaves the walk early when it meets this id. The fourth job thread uses the
                    // ids 40 to 59, so 50 comes up again and again; the first two threads both use
                    // the 20 that is looked up below.
                    if (jcr->JobId == 50) break;
                }
                endeach_jcr(jcr);
                if ((jcr = get_jcr_by_id(20))) free_jcr(jcr);
            }
        });
    }
    std::vector<std::thread> jobs;
    for (int i = 0; i < 4; i++) {
        jobs.emplace_back([i] {
            for (int round = 0; round < 500; round++) {
                JCR* jcr = new_jcr<JCR>([](JCR*) { ++*count; });
                jcr->JobId = 10 * (i + 1) + round % 20;
                free_jcr(jcr);
            }
        });
    }
    for (auto& job : jobs) job.join();
    stop = true;
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(job_count(), 0);
    term_last_jobs_list();
    // Each of the 2000 records must have been released exactly once, whichever thread held its
    // last use.
    EXPECT_EQ(released, 4 * 500);
}

TEST(jcr, says_what_it_does) {
    // For backups the level decides whether the job reads: a full one does not, a virtual full one
    // does.
    const struct {
        int type, level;
        bool reads;
        const char *operation, *did;
    } cases[] = {
        {JT_BACKUP, L_FULL, false, "Backup", "backup"},
        {JT_BACKUP, L_VIRTUAL_FULL, true, "Backup", "backup"},
        {JT_RESTORE, L_NONE, true, "Restoring", "restored"},
        {JT_COPY, L_NONE, true, "Copying", "copied"},
        {JT_MIGRATE, L_NONE, true, "Migration", "migrated"},
        {JT_VERIFY, L_NONE, true, "Verifying", "verified"},
        {JT_ADMIN, L_NONE, false, "Unknown operation", "unknown action"},
    };
    JCR* jcr = new_job(1);
    for (auto& c : cases) {
        jcr->setJobType(c.type);
        jcr->setJobLevel(c.level);
        EXPECT_EQ(jcr->JobReads(), c.reads) << c.operation;
        EXPECT_STREQ(jcr->get_OperationName(), c.operation);
        EXPECT_STREQ(jcr->get_ActionName(true), c.did);
    }
    free_jcr(jcr);
}

TEST(jcr, reads_lists_of_job_ids) {
    const char* text = "12,34,x";
    const char* position = text;
    uint32_t id = 0;
    // Returns 1 for an id, 0 at the end of the list and -1 for something that is not an id. The
    // position moves behind each id and its comma, but stays on the "x" at offset 6, so that a
    // caller can point to it.
    EXPECT_EQ(get_next_jobid_from_list(&position, &id), 1);
    EXPECT_EQ(id, 12u);
    EXPECT_EQ(get_next_jobid_from_list(&position, &id), 1);
    EXPECT_EQ(id, 34u);
    EXPECT_EQ(get_next_jobid_from_list(&position, &id), -1);
    EXPECT_EQ(position, text + 6);
    position = "";
    EXPECT_EQ(get_next_jobid_from_list(&position, &id), 0);
    for (const char* none : {"4294967308", "-4294967284"}) { // 12 in their last 32 bits
        position = none;
        EXPECT_EQ(get_next_jobid_from_list(&position, &id), -1) << none;
    }
}

namespace {

// A job thread that waits for a message of a peer that says nothing.
struct BlockedJob {
    JCR* jcr = nullptr;
    int peer = -1;
    std::promise<void> blocked;
    std::promise<int32_t> result;
    // Declared last, so that the promises exist before the thread starts. The thread makes the
    // record itself, since a record remembers the thread that made it and the signal is sent
    // there.
    std::thread thread{[this] {
        jcr = new_job(1);
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        peer = ends[1];
        sockaddr_in address = {};
        jcr->store_bsock = init_bsock(jcr, ends[0], "Storage daemon", "here", 1, reinterpret_cast<sockaddr*>(&address));
        jcr->store_bsock->timeout = 1;
        jcr->set_killable(true);
        // Comes after jcr, peer and the connection are set, because the constructor lets its
        // caller use them from here on. The read may not have begun by then.
        blocked.set_value();
        int32_t length = jcr->store_bsock->recv();
        jcr->set_killable(false);
        jcr->free_bsock(jcr->store_bsock);
        result.set_value(length);
    }};

    BlockedJob() { blocked.get_future().wait(); }
    // The thread works with the record until its end, so it is joined first. The peer stays open
    // until then; closing it earlier would end the read by itself.
    ~BlockedJob() {
        thread.join();
        close(peer);
        free_jcr(jcr);
    }
    // May be called once per job, as a promise hands out its future only once. It asks whether the
    // read came back in time, not what it returned.
    bool ends() { return result.get_future().wait_for(std::chrono::seconds(60)) == std::future_status::ready; }
};

} // namespace

TEST(jcr, a_cancelled_job_gets_its_thread_back_from_a_blocked_read) {
    start_watchdog();
    // The signal may come at any moment: before, in and after the system call.
    for (int i = 0; i < 200; i++) {
        BlockedJob job;
        // Every tenth round waits longer, up to 19 ms at i = 190, so that the thread is well
        // inside the read; the other rounds send the signal at once.
        if (i % 10 == 0) usleep(100 * i);
        job.jcr->setJobStatus(JS_CANCELED);
        // The job thread frees the connection as soon as its read returns, so the pointer is
        // tested and used under the record's lock. The marks are set before the signal, so that a
        // thread that wakes can find them.
        job.jcr->lock();
        if (job.jcr->store_bsock) {
            job.jcr->store_bsock->set_timed_out();
            job.jcr->store_bsock->set_terminated();
        }
        job.jcr->unlock();
        job.jcr->my_thread_send_signal(SIGUSR2);
        ASSERT_TRUE(job.ends()) << i;
    }
}

TEST(jcr, a_stalled_connection_is_given_up) {
    start_watchdog();
    BlockedJob job;
    // Nobody cancels this job and its peer stays open, so only the check that is started here
    // together with the watchdog can end the read.
    init_jcr_subsystem(1);
    EXPECT_TRUE(job.ends());
    EXPECT_EQ(stop_watchdog(), 0);
}
