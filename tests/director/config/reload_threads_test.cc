// Reloads while records of older generations are at work.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <future>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "config_fixture.h"
#include "director/director.h"
#include "lib/core/memory.h"
#include "lib/core/system.h"

// These two need a catalog and a scheduler; here they only count.
static std::atomic<int> catalog_checks, schedule_changes;
static std::atomic<bool> catalog_fails;
static void (*during_catalog_check)(RES* const* heads);

// Stands in for the catalog's own check. The hook runs before the result is decided, so a test can
// change the new resources, or those still in force, in the middle of a reload. The lists in heads
// are found by the type's number less R_FIRST.
bool check_catalog(RES* const* heads, cat_op operation, ConfigProblems& problems) {
    EXPECT_EQ(operation, CAT_UPDATE);
    EXPECT_TRUE(heads[R_CATALOG - R_FIRST]);
    catalog_checks++;
    if (during_catalog_check) {
        during_catalog_check(heads);
    }
    if (catalog_fails) {
        problems.add("Could not open Catalog\n");
    }
    return !catalog_fails;
}
void invalidate_schedules() {
    schedule_changes++;
}

namespace {

// The tests share one file and one running configuration, so what one leaves behind is there for
// the next. Each therefore writes its own text and reloads before it relies on anything.
class Reload : public testing::Test {
protected:
    static void SetUpTestSuite() {
        file = new ConfigFile;
        write(0);
        bfree_and_null(configfile);
        // A copy is needed because configfile is released with bfree_and_null(), here and at the
        // end of the suite. The file already has to hold a valid text when start_configuration()
        // comes.
        configfile = bstrdup(file->path.c_str());
        start_configuration();
    }
    static void TearDownTestSuite() {
        EXPECT_TRUE(free_configuration());
        bfree_and_null(configfile);
        delete file;
    }

    // The same configuration, told apart by the description of each resource and by the Director's time-out.
    static std::string text(int number) {
        std::string text = file->director("FD Connect Timeout = " + std::to_string(number) + "\n") + SMALL_CONFIG;
        // With number 1 the inserted text has 19 characters, so the name just found moves to at +
        // 19. Going on from at + 40 steps over it, while a step of 19 or less would find it again
        // without end. A next name nearer than those 40 characters would get no description.
        for (size_t at = text.find("Name ="); at != std::string::npos; at = text.find("Name =", at + 40)) {
            text.insert(at, "Description = \"" + std::to_string(number) + "\"; ");
        }
        return text;
    }
    static void write(int number) { file->write(text(number)); }

    static ConfigFile* file;
};
ConfigFile* Reload::file;

// Looks only in the generation it is given, whatever the calling thread would find by
// GetResWithName().
JOB* job_of(const ConfigGeneration* generation) {
    return reinterpret_cast<JOB*>(find_resource(generation, R_JOB, "Backup1"));
}

// All resources that a job reaches come from one file.
bool is_whole(const JOB* job) {
    // text() gives the resources of one file the same description, so two different numbers mean
    // that a pointer leads into another generation. A missing job or description counts as not
    // whole.
    return job && job->hdr.desc && strcmp(job->hdr.desc, job->client->hdr.desc) == 0 &&
           strcmp(job->hdr.desc, job->client->catalog->hdr.desc) == 0 &&
           strcmp(job->hdr.desc, job->messages->hdr.desc) == 0 &&
           strcmp(job->hdr.desc, static_cast<STORE*>(job->storage->get(0))->hdr.desc) == 0;
}

TEST_F(Reload, ARecordKeepsItsConfigurationAndTheCountsGoOn) {
    write(1);
    ASSERT_TRUE(reload_configEx());
    // The pin keeps this generation's records in memory after the next reload replaces it; job may
    // be used until the pin is returned below.
    ConfigGeneration* old = pin_configuration();
    JOB* job = job_of(old);
    job->running->NumConcurrentJobs = 3;
    set_last_run("Backup1", 0, 1234);

    write(2);
    int changes = schedule_changes;
    ASSERT_TRUE(reload_configEx());
    EXPECT_EQ(schedule_changes, changes + 1);
    EXPECT_FALSE(is_current_configuration(old));
    EXPECT_EQ(FDConnectTimeout, 2);
    EXPECT_EQ(director->fdconnecttimeout, 2);
    EXPECT_STREQ(job->hdr.desc, "1");
    EXPECT_TRUE(is_whole(job));

    auto* fresh = reinterpret_cast<JOB*>(GetResWithName(R_JOB, "Backup1"));
    EXPECT_STREQ(fresh->hdr.desc, "2");
    // Both generations point to the same running record, so jobs started under the old one still
    // count against the limits of the new one.
    EXPECT_EQ(fresh->running, job->running);
    EXPECT_EQ(fresh->running->NumConcurrentJobs, 3);
    EXPECT_EQ(get_last_run("Backup1", 0), 1234);
    // The count would outlive this test, as it passes from generation to generation.
    fresh->running->NumConcurrentJobs = 0;
    unpin_configuration(old);
}

TEST_F(Reload, ABadConfigurationChangesNothing) {
    write(7);
    ASSERT_TRUE(reload_configEx());
    auto* job = GetResWithName(R_JOB, "Backup1");
    const std::string good = text(8);
    const std::string broken[] = {
        good + "Client {",                                    // ends in a block
        good + "Job { Name = J }",                            // misses items
        good + "Pool { Name = Default; Pool Type = Backup }", // repeats a name
        good + "Schedule { Name = S; Run = Full Pool=None at 1:00 }",
        good.substr(0, good.find("Messages {")), // fails the check
        "Director { Name = x; QueryFile = a; Working Directory = /nowhere; Pid Directory = /; Password = a }" +
            std::string(SMALL_CONFIG),
    };
    for (const std::string& text : broken) {
        file->write(text);
        EXPECT_FALSE(reload_configEx());
        // Counted after a first failure, so that only what one more failure leaves behind can make
        // a difference.
        uint32_t blocks = sm_buffers;
        EXPECT_FALSE(reload_configEx());
        EXPECT_EQ(sm_buffers, blocks) << text.substr(good.size());
    }
    std::filesystem::remove(file->path);
    EXPECT_FALSE(reload_configEx());
    // This text is valid and only the catalog check refuses it. The same file is accepted further
    // down, once the check passes again, and the time-out goes from 7 to 9.
    write(9);
    catalog_fails = true;
    EXPECT_FALSE(reload_configEx());
    catalog_fails = false;

    // The same address as before the failed attempts: the old records stayed in force and were not
    // rebuilt.
    EXPECT_EQ(GetResWithName(R_JOB, "Backup1"), job);
    EXPECT_EQ(FDConnectTimeout, 7);
    EXPECT_TRUE(reload_configEx());
    EXPECT_EQ(FDConnectTimeout, 9);
}

COUNTER* counter(const char* name) {
    return reinterpret_cast<COUNTER*>(GetResWithName(R_COUNTER, name));
}

TEST_F(Reload, NoCounterGivesANumberTwice) {
    file->write(text(1) + "Counter { Name = Rows; Catalog = Cat }\nCounter { Name = Memory; Minimum = 1 }\n");
    ASSERT_TRUE(reload_configEx());
    counter("Rows")->CurrentValue = 5;
    counter("Memory")->CurrentValue = 8;
    during_catalog_check = [](RES* const* heads) {
        // Takes the head of the list without looking at its name, so the test relies on Rows, the
        // first counter in the file, standing there.
        auto* fresh = reinterpret_cast<COUNTER*>(heads[R_COUNTER - R_FIRST]);
        fresh->CurrentValue = 5;
        fresh->created = true;
        // The new configuration is not in force yet, so this look-up still finds the old counter.
        // It moves on to 6 after the new one was given 5, and the reload has to keep the higher
        // number.
        counter("Rows")->CurrentValue = 6; // a job labels a volume
    };
    EXPECT_TRUE(reload_configEx());
    EXPECT_EQ(counter("Rows")->CurrentValue, 6);
    EXPECT_EQ(counter("Memory")->CurrentValue, 8);
    during_catalog_check = [](RES* const* heads) {
        auto* fresh = reinterpret_cast<COUNTER*>(heads[R_COUNTER - R_FIRST]);
        fresh->CurrentValue = 20; // an administrator has changed the row
        fresh->created = true;
    };
    EXPECT_TRUE(reload_configEx());
    EXPECT_EQ(counter("Rows")->CurrentValue, 20);
    // Later tests reload files without counters, where the hook would have no record to write to.
    during_catalog_check = nullptr;
}

TEST_F(Reload, ACommandKeepsOneConfigurationAcrossAnyNumber) {
    write(1);
    ASSERT_TRUE(reload_configEx());
    ConfigGeneration* session = pin_configuration();
    // From here on this thread's look-ups answer from session, even after newer generations have
    // come into force.
    ConfigurationHold hold(session);
    auto* job = reinterpret_cast<JOB*>(GetResWithName(R_JOB, "Backup1"));
    write(2);
    ASSERT_TRUE(reload_configEx());
    // Generation 2 is in force by now. Five more reloads must each release the one they replace,
    // although the older session is still pinned.
    uint32_t blocks = sm_buffers;
    for (int i = 0; i < 5; i++) ASSERT_TRUE(reload_configEx());
    EXPECT_EQ(sm_buffers, blocks);
    EXPECT_EQ(GetResWithName(R_JOB, "Backup1"), &job->hdr);
    EXPECT_STREQ(job->hdr.desc, "1");
    // A new thread has no hold and sees the current configuration.
    std::thread([] { EXPECT_STREQ(GetResWithName(R_JOB, "Backup1")->desc, "2"); }).join();
    unpin_configuration(session);
}

// The configuration may include what a program gives, or lie on a host that doesn't answer.
TEST_F(Reload, WhoeverNeedsAResourceDoesntWaitForAFile) {
    const std::string pipe = file->folder + "/pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    file->write(text(3) + "@\"" + pipe + "\"\n");
    std::atomic<bool> ended = false;
    std::thread reload([&] {
        EXPECT_TRUE(reload_configEx());
        ended = true;
    });
    // Opening a pipe for writing waits until someone opens it for reading, so the reload is in the
    // middle of its file once this returns.
    const int held = open(pipe.c_str(), O_WRONLY); // it is being read now
    auto found = std::async(std::launch::async, [] { return GetResWithName(R_JOB, "Backup1"); });
    // An ASSERT would leave the function here with the reload thread not joined, which ends the
    // whole program.
    EXPECT_EQ(found.wait_for(std::chrono::seconds(60)), std::future_status::ready);
    close(held);
    while (!ended) { // it is read twice
        // Opening and closing gives a waiting reader its end of file. Without O_NONBLOCK the open
        // would hang if the reload had finished meanwhile; with it, it fails when nobody reads.
        if (int fd = open(pipe.c_str(), O_WRONLY | O_NONBLOCK); fd >= 0) close(fd);
        usleep(1000);
    }
    reload.join();
    EXPECT_TRUE(found.get());
    EXPECT_EQ(FDConnectTimeout, 3);
}

TEST_F(Reload, HundredsOfReloadsUnderLoad) {
    write(0);
    ASSERT_TRUE(reload_configEx());
    uint32_t blocks = sm_buffers;
    std::atomic<bool> done = false;
    std::atomic<int> faults = 0;
    ConfigGeneration* long_job = pin_configuration();
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&, i] { // jobs: short ones, and some that last for several reloads
            for (int round = 0; !done; round++) {
                // Look-up and pin share one lock so that no reload falls between them; otherwise
                // the record could belong to another generation than the pinned one.
                lock_jobs();
                auto* looked_up = reinterpret_cast<JOB*>(GetResWithName(R_JOB, "Backup1"));
                ConfigGeneration* generation = pin_configuration();
                unlock_jobs();
                faults += job_of(generation) != looked_up;
                // Each thread sleeps long in one round of ten, at its own turn: thread 2 in rounds
                // 2, 12, 22 and so on.
                bmicrosleep(0, round % 10 == i ? 5000 : 50);
                faults += !is_whole(looked_up);
                faults += strcmp(director->hdr.name, "backup1") != 0;
                unpin_configuration(generation);
            }
        });
    }
    threads.emplace_back([&] { // a console, whose operator thinks for a while between two look-ups
        while (!done) {
            ConfigGeneration* session = pin_configuration();
            ConfigurationHold hold(session);
            // The hold has to keep the generation by itself from here; the look-ups below no
            // longer have the pin to rely on.
            unpin_configuration(session);
            auto* first = reinterpret_cast<JOB*>(GetResWithName(R_JOB, "Backup1"));
            bmicrosleep(0, 6000);
            faults += !is_whole(first) + (GetResWithName(R_JOB, "Backup1") != &first->hdr);
        }
    });
    std::thread other([&] { // a second source of reloads
        for (int i = 0; i < 100; i++) {
            faults += !reload_configEx();
        }
    });
    for (int i = 0; i < 500; i++) {
        faults += !reload_configEx();
    }
    // Both sources of reloads finish before done is set, so the jobs and the console are at work
    // until the last of the 600.
    other.join();
    done = true;
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(faults, 0);
    EXPECT_TRUE(is_whole(job_of(long_job)));
    unpin_configuration(long_job);
    EXPECT_LT(sm_buffers, blocks + 20); // one configuration has more; the rest are the threads' own buffers
}

} // namespace
