// The plan of scheduled runs, asked minute by minute with a clock of the test's own.
#include "director/job/life/run_plan.h"

#include <cstdlib>
#include <ctime>
#include <map>
#include <vector>

#include <gmock/gmock.h>

#include "director/job/job_fixture.h"
#include "lib/core/times.h"

// Each Job has one schedule and is named after it. Clocks in Berlin go forward on 31 March 2024 at 2:00 and back on
// 27 October 2024 at 3:00.
static std::string scheduled_jobs(const std::vector<std::pair<std::string, std::string>>& runs) {
    // The pair {"night", "at 2:30"} becomes a Schedule "night" with "Run = at 2:30" and a Job
    // "night" that uses it, so the name of a job in the results also tells which Run line it came
    // from.
    std::string text;
    for (const auto& [name, run] : runs) {
        text += "Schedule { Name = " + name + "; Run = " + run + " }\nJob { Name = " + name +
                "; Type = Backup; AgentType = file_system; Client = fd1; FileSet = Etc; Storage = File; Pool = Default;"
                " Messages = Standard; Schedule = " +
                name + " }\n";
    }
    return text;
}

class RunPlanTest : public JobTest {
protected:
    RunPlanTest()
        : JobTest(scheduled_jobs({{"night", "at 2:30"},
                                  {"hourly", "hourly at 0:10"},
                                  {"lastday", "lastday at 20:00"},
                                  {"leap", "on 29 feb at 12:00"},
                                  {"late", "Priority=20 at 10:30"},
                                  {"early", "Priority=5 at 10:30"}})) {
        // The times in the tests are local ones, so the zone must be fixed before the first of
        // them is converted. The C library takes up the changed variable with tzset().
        setenv("TZ", "Europe/Berlin", 1);
        tzset();
    }

    // What starts while the clock runs from one time to another, asked every `step` seconds, "job hh:mm" each.
    std::vector<std::string> run(const char* from, const char* until, int step = 20) {
        // The start is included and the end is not. With 20 seconds a step, each minute is asked
        // about three times, so a run that was handed out twice in its minute would show up twice.
        std::vector<std::string> started;
        for (utime_t now = str_to_utime(from); now < str_to_utime(until); now += step) {
            ask(now, started);
        }
        return started;
    }
    // take_due() hands out one run a call, so it is asked until nothing is left for this moment.
    // The time noted is that of the asking, not that of the schedule: a run of 10:30 that is
    // fetched at 11:00 reads "early 11:00".
    void ask(utime_t now, std::vector<std::string>& started) {
        DueRun due;
        while (plan_.take_due(now, due)) {
            char time[MAX_TIME_LENGTH];
            // The text has the form "2024-05-13 10:30:00", in which the five characters from
            // position 11 are "10:30".
            bstrutime(time, sizeof(time), now);
            started.push_back(std::string(due.job->hdr.name) + " " + std::string(time).substr(11, 5));
        }
        // Once everything due has been taken, the next time must lie ahead; otherwise a caller
        // that sleeps until then would not sleep at all.
        EXPECT_GT(plan_.next_time(), now);
    }
    static int count(const std::vector<std::string>& started, const std::string& job) {
        int found = 0;
        // The blank is part of the comparison, so that a name does not match a longer one that
        // begins with it.
        for (const std::string& start : started) found += start.compare(0, job.size() + 1, job + " ") == 0;
        return found;
    }

    // Remembers what has run from one run() or ask() to the next. A test that wants to begin
    // without a past assigns a new one.
    RunPlan plan_;
};

using Starts = std::vector<std::string>;

TEST_F(RunPlanTest, RunsStartInTheirMinuteByPriorityAndNeverForThePast) {
    // The plan is first asked 30 seconds after 10:10, so that hourly run is past and is not made
    // up for. The configuration names late before early; it is priority 5 against 20 that turns
    // them round.
    EXPECT_EQ(run("2024-05-13 10:10:30", "2024-05-13 11:11:00"), (Starts{"early 10:30", "late 10:30", "hourly 11:10"}));
}

TEST_F(RunPlanTest, MonthEndsAndLeapDays) {
    // The last day is 31 January, 29 February 2024 and 28 February 2025; 29 February exists in the
    // second case alone. The fourth case stops at 19:00 on 30 April, an hour before the run, and
    // must find nothing: 29 April is not the last day.
    for (auto [from, until, lastday, leap] : {std::tuple{"2024-01-30 00:00:30", "2024-02-01 00:00:00", 1, 0},
                                              {"2024-02-28 00:00:30", "2024-03-02 00:00:00", 1, 1},
                                              {"2025-02-27 00:00:30", "2025-03-02 00:00:00", 1, 0},
                                              {"2025-04-29 00:00:30", "2025-04-30 19:00:00", 0, 0}}) {
        // Without a new plan, the change to the dates of the next case would look like a clock
        // that was set.
        plan_ = RunPlan();
        auto started = run(from, until);
        EXPECT_EQ(count(started, "lastday"), lastday) << from;
        EXPECT_EQ(count(started, "leap"), leap) << from;
    }
}

TEST_F(RunPlanTest, SummerTimeNeitherSkipsNorRepeatsARun) {
    auto spring = run("2024-03-30 23:30:00", "2024-03-31 12:00:00");
    EXPECT_EQ(count(spring, "night"), 1);
    // 2:30 does not exist on this day. The run is neither dropped nor moved to the next day, but
    // starts with the first minute after the gap.
    EXPECT_NE(std::find(spring.begin(), spring.end(), "night 03:00"), spring.end());
    // 0:10, 1:10 and then 3:10 to 11:10, which makes 2 + 9 runs; 2:10 is missing.
    EXPECT_EQ(count(spring, "hourly"), 11);
    plan_ = RunPlan();
    auto autumn = run("2024-10-26 23:30:00", "2024-10-27 12:00:00");
    EXPECT_EQ(count(autumn, "night"), 1);
    // 0:10 to 11:10 are twelve runs, and 2:10 comes twice, an hour apart. An hourly job takes
    // both, while the nightly one of 2:30 must run once although that time also comes twice.
    EXPECT_EQ(count(autumn, "hourly"), 13);
}

TEST_F(RunPlanTest, AClockThatIsSetMovesNoRunTwice) {
    Starts started = run("2024-05-13 10:00:00", "2024-05-13 10:40:00");
    // The clock goes back from 10:40 to 9:40 and passes 10:30 a second time.
    for (const std::string& start : run("2024-05-13 09:40:00", "2024-05-13 11:00:00")) started.push_back(start);
    EXPECT_EQ(count(started, "early"), 1);
    // The clock was wrong when the director began: what lies between has yet to run.
    plan_ = RunPlan();
    run("2024-05-12 11:45:00", "2024-05-12 12:15:00");
    EXPECT_EQ(run("2024-05-12 10:16:00", "2024-05-12 13:00:00"), (Starts{"early 10:30", "late 10:30", "hourly 11:10"}))
        << "12:10 has run";
    // Forward over the run: it follows at once.
    plan_ = RunPlan();
    run("2024-05-14 10:00:00", "2024-05-14 10:20:00");
    Starts after;
    // The clock jumps from 10:20 to 11:00. 10:10 has been served and 11:10 is still to come, so
    // the hourly job is absent from the result.
    ask(str_to_utime("2024-05-14 11:00:00"), after);
    EXPECT_EQ(after, (Starts{"early 11:00", "late 11:00"}));
    // A clock that was days ahead: the right time counts, also for runs that have been started at that date.
    run("2024-05-16 10:00:00", "2024-05-16 10:40:00");
    run("2024-05-15 12:00:00", "2024-05-15 12:01:00");
    // After a step back of an hour a run is not repeated, but here the clock goes back by almost a
    // day. The run of 16 May at 10:30 was started under the wrong date and must start again when
    // that time really comes.
    EXPECT_EQ(count(run("2024-05-15 12:01:00", "2024-05-16 11:00:00"), "early"), 1);
}

TEST_F(RunPlanTest, ABusySchedulerRunsEachLineOnceAndLate) {
    run("2024-05-13 08:00:00", "2024-05-13 08:20:00");
    Starts started;
    ask(str_to_utime("2024-05-13 11:00:00"), started); // 9:10 and 10:10 are one run of the hourly job
    // The hourly job comes first although early has the more urgent priority: it has been due
    // since 9:10, the other two since 10:30. Priority decides between runs of the same time.
    EXPECT_EQ(started, (Starts{"hourly 11:00", "early 11:00", "late 11:00"}));
}

TEST_F(RunPlanTest, WhatIsTooLateIsNamed) {
    run("2024-05-13 08:00:00", "2024-05-13 08:20:00");
    Starts started;
    // The runs of 10:30 are eight and a half hours late and are reported instead of started. The
    // hourly job has a run of 18:10, late by 50 minutes, which still starts.
    ask(str_to_utime("2024-05-13 19:00:00"), started);
    std::string missed;
    for (const RunPlan::MissedRun& run : plan_.take_missed()) missed += run.job + " ";
    EXPECT_THAT(missed, testing::AllOf(testing::HasSubstr("early "), testing::HasSubstr("late ")));
    EXPECT_EQ(started, Starts{"hourly 19:00"});
    // The list is handed over once; reading it empties it.
    EXPECT_TRUE(plan_.take_missed().empty());
}

TEST_F(RunPlanTest, AReloadRepeatsNothingAndLosesNothing) {
    run("2024-06-13 10:00:00", "2024-06-13 10:29:50");
    DueRun due;
    utime_t now = str_to_utime("2024-06-13 10:30:05");
    ASSERT_TRUE(plan_.take_due(now, due));
    EXPECT_STREQ(due.job->hdr.name, "early");
    // Two runs are due and one has been taken when the plan is discarded. What was started must be
    // remembered beyond that, or early would come again; what was not started must still come, or
    // late would be lost.
    plan_.discard();
    Starts started;
    ask(now, started);
    plan_.discard();
    ask(now + 10, started);
    EXPECT_EQ(started, Starts{"late 10:30"});

    // No discard() follows this change, yet the run of the next morning at 10:30 must not start.
    job("late")->enabled = false;
    EXPECT_EQ(count(run("2024-06-13 10:31:00", "2024-06-14 11:00:00"), "late"), 0);
}
