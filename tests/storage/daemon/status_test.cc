// The status report and its sections.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/sd_jobs.h"

using namespace sd_harness;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::StartsWith;

// The tests put status commands to a daemon that runs in the test process and compare the texts
// that come back. Each question goes over a new monitor connection, which gathers texts until the
// end signal and can then be probed to see whether it still takes commands. The daemon is started
// once for all tests, so finished jobs stay in its lists: the idle test expects empty ones and has
// to run before the test with a job.
class Status : public testing::Test {
protected:
    static void SetUpTestSuite() { start_storage_daemon(); }
    void TearDown() override { EXPECT_TRUE(daemon_is_idle()); }

    // One message for each text; reports end theirs with a zero byte.
    static std::vector<std::string> ask(const std::string& line, bool* goes_on = nullptr) {
        DirectorLink director("monitor1", "watch");
        std::vector<std::string> texts;
        director.send(line);
        Message message = director.receive();
        // A signal of zero marks a text. Anything else ends the loop, and the check below accepts
        // only the regular end of data.
        for (; message.signal == 0; message = director.receive()) texts.push_back(message.text);
        EXPECT_EQ(message.signal, BNET_EOD) << line;
        // The probe is an unknown command on the same connection: its error reply comes back only
        // if the daemon still listens after the status command.
        if (goes_on) *goes_on = director.ask("nonsense") == "3900 Invalid command: nonsense\n";
        return texts;
    }
    static std::string joined(const std::vector<std::string>& texts) {
        std::string all;
        // Going through c_str() drops the closing zero byte of a report, which would otherwise
        // stand in the middle of the joined text and break searches across two messages.
        for (const std::string& text : texts) all += text.c_str();
        return all;
    }
};

TEST_F(Status, AnIdleDaemon) {
    const std::vector<std::string> texts = ask("status");
    const std::string report = joined(texts);
    EXPECT_THAT(report, StartsWith("\ntest-sd Version: 4.0 (1 November 2017) x86_64-unknown-linux-gnu redhat \n"
                                   "Daemon started "));
    EXPECT_THAT(report, HasSubstr("\nRunning Jobs:\nNo Jobs running.\n====\n\nJobs waiting to reserve a drive:\n====\n"
                                  "\nTerminated Jobs:\n====\n\nDevice status:\n\nDevice \"disk1\" ("));
    EXPECT_THAT(report, testing::EndsWith(") is not open.\n==\n====\n\nUsed Volume status:\n====\n\n====\n\n"));
    // The literal has six characters, so a length of 7 takes in its terminating zero as well.
    EXPECT_EQ(texts.back(), std::string("====\n\n", 7)) << "with its zero byte";

    EXPECT_THAT(ask(".status running"), IsEmpty());
    EXPECT_THAT(ask(".status Resources"), IsEmpty());
    EXPECT_THAT(ask(".status terminated"), IsEmpty());
    EXPECT_THAT(ask(".status current"), ElementsAre("3000 OK .status\n"));
    EXPECT_THAT(ask(".status last"), ElementsAre("3000 OK .status\n"));
    EXPECT_EQ(ask(".status header").size(), 4u);
}

TEST_F(Status, WhatIsNotKnownEndsTheConversation) {
    // Preset to the opposite of what is expected, so that the check fails if ask() doesn't set it.
    bool goes_on = true;
    EXPECT_THAT(ask(".status", &goes_on), ElementsAre("3900 No arg in .status command: .status\n"));
    EXPECT_FALSE(goes_on);
    goes_on = true;
    EXPECT_THAT(ask(".status tapes", &goes_on), ElementsAre("3900 Unknown arg in .status command: .status tapes\n"));
    EXPECT_FALSE(goes_on);
    ask(".status devices", &goes_on);
    EXPECT_TRUE(goes_on);
}

TEST_F(Status, AJobFromItsStartToItsEnd) {
    Catalog catalog;
    // Held by a pointer so that the job can be ended halfway through the test. The reports show
    // its name without the time stamp, as "nightly".
    auto backup = std::make_unique<Backup>(catalog, "nightly.2024-01-31_23.05.00_07", "disk1");
    ASSERT_EQ(backup->started, "3000 OK data\n");
    const std::string device = next_device(nullptr)->dev->print_name();
    const std::string report = joined(ask("status"));
    EXPECT_THAT(report,
                HasSubstr("Writing: Full Backup job nightly JobId=1001 Volume=\"Vol-0001\"\n    pool=\"Default\" "
                          "device=" +
                          device + "\n    spooling=0 despooling=0 despool_wait=0\n    Files=0 "));
    EXPECT_THAT(report, HasSubstr("Device " + device +
                                  " is mounted with:\n    Volume:      Vol-0001\n    Pool:        "
                                  "Default\n    Media type:  Disk\n    Total Bytes="));
    EXPECT_THAT(report, HasSubstr("Reserved volume: Vol-0001 on file device " + device));

    // The second rate is that since the first report.
    SD_JCR* jcr = sd(get_jcr_by_id(1001));
    jcr->run_time = time(nullptr) - 100;
    jcr->last_time = 0;
    jcr->LastRate = 0;
    jcr->JobBytes += 100'000'000;
    EXPECT_THAT(joined(ask(".status running")), HasSubstr("Bytes=100,000,000 AveBytes/sec="));
    // 100,000,000 new bytes in 10 s make 10,000,000 a second, and 20 s on a slow machine make
    // 5,000,000. Counting from the job's start would give 20,000,000 and not match.
    jcr->last_time = time(nullptr) - 10;
    jcr->JobBytes += 100'000'000;
    EXPECT_THAT(joined(ask(".status running")),
                testing::ContainsRegex("LastBytes/sec=(10,000,000|[5-9],[0-9]{3},[0-9]{3})\n")); // in 10 s or more
    // Takes the invented bytes out again, as the finished job has to show just the 4 bytes of
    // "data".
    jcr->JobBytes = 0;
    free_jcr(jcr);
    EXPECT_THAT(ask(".status current"), ElementsAre("3000 OK .status\n", "JobId=1001 JobStatus=R JobErrors=0\n"));

    debug_level = 5; // more about the device
    EXPECT_THAT(joined(ask(".status devices")),
                AllOf(HasSubstr("  OPENED !TAPE LABEL !MALLOC APPEND !READ !EOT "),
                      HasSubstr("  num_writers=1 reserves=0 block=0\nAttached JobsIds: 1001\n")));
    debug_level = 0;
    backup->store({{1, 2, "data"}});
    backup.reset();
    // Only an ended job is among the terminated ones, so the test stops here if it is still
    // running.
    ASSERT_TRUE(daemon_is_idle());
    EXPECT_THAT(ask(".status last"), ElementsAre("3000 OK .status\n", StartsWith("JobId=1001 JobStatus=T JobErrors=")));
    EXPECT_THAT(joined(ask(".status terminated")),
                MatchesRegex("  1001\tFull  \t       1\t        4 \tOK     \t.*\tnightly\n"));
    EXPECT_THAT(joined(ask("status")), HasSubstr("  1001  Full          1         4   OK       "));
}
