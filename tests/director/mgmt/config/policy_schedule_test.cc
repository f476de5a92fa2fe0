// When a policy runs next, seen on Wednesday, 23 December 2026, at 13:45.
#include "director/mgmt/config/policy_schedule.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <string>

// Passes schedule texts to the calculation of the next run and compares the level and time that it
// writes. The table is seen from one fixed moment in UTC, so its dates can be counted by hand,
// while the second test goes through the function that takes the current time. When a text holds
// several policies, the earliest run wins, and of two at the same time the one that stands first.
TEST(PolicySchedule, ShowsTheNextRun) {
    setenv("TZ", "UTC", 1);
    tzset();
    // This is a full minute, so a daily run at 13:45 is still due today, while one at 13:44 moves
    // to tomorrow. An interval of 15 minutes goes on to 14:00.
    constexpr utime_t now = 1798033500;
    struct Case {
        const char* schedule;
        const char* next;
    };
    // For type 4, weekdays count from Sunday as 0, and numbers before the @ say which one of the
    // month. "5@0,6" is a fifth Sunday or Saturday: December 2026 has none left, and in January
    // 2027 Saturday the 30th comes before Sunday the 31st.
    const Case cases[] = {
        {"type=0 level=F time=22:00 info=2020-12-24", "level=F time=2026-12-24 22:00"},
        {"type=0 level=F time=22:00 info=2026-03-01", "level=F time=2027-03-01 22:00"},
        {"type=1 level=I time= info=15", "level=I time=2026-12-23 14:00"},
        {"type=1 level=I time= info=20", "level=I time=2026-12-23 14:00"},
        {"type=1 level=I time= info=10", "level=I time=2026-12-23 13:50"},
        {"type=1 level=I time= info=0", ""},
        {"type=2 level=I time= info=45", "level=I time=2026-12-23 13:45"},
        {"type=2 level=I time= info=5", "level=I time=2026-12-23 14:05"},
        {"type=3 level=D time=13:45 info=", "level=D time=2026-12-23 13:45"},
        {"type=3 level=D time=13:44 info=", "level=D time=2026-12-24 13:44"},
        {"type=3 level=D time= info=", ""},
        {"type=4 level=F time=23:00 info=0,1", "level=F time=2026-12-27 23:00"},
        {"type=4 level=F time=10:00 info=3", "level=F time=2026-12-30 10:00"},
        {"type=4 level=F time=23:00 info=1,2@6", "level=F time=2027-01-02 23:00"}, // the first Saturday of January
        {"type=4 level=F time=23:00 info=2@0", "level=F time=2027-01-10 23:00"},
        {"type=4 level=F time=23:00 info=5@0,6", "level=F time=2027-01-30 23:00"},
        {"type=4 level=F time=23:00 info=1@1", "level=F time=2027-01-04 23:00"},
        {"type=5 level=F time=01:00 info=1,15,23", "level=F time=2027-01-01 01:00"},
        {"type=5 level=F time=01:00 info=31", "level=F time=2026-12-31 01:00"},
        {";type=3 level=D time=09:00 info=;type=3 level=I time=08:00 info=;type=3 level=F time=08:00 info=;",
         "level=I time=2026-12-24 08:00"},
        {"type=9 level=F time=01:00 info=1;nonsense", ""},
        {"", ""},
    };
    for (const Case& c : cases) {
        // The old text shows that the buffer is emptied when there is no next run, besides the
        // null that is returned.
        char next[NEXT_RUN_SIZE] = "old";
        EXPECT_EQ(next_run_after(now, next, c.schedule) == nullptr, !*c.next) << c.schedule;
        EXPECT_STREQ(next, c.next) << c.schedule;
    }
}

TEST(PolicySchedule, TheRunThatHasJustBegunIsNotTheNext) {
    time_t now = time(nullptr), tomorrow = now + 86400;
    char minute[6], expected[60], next[NEXT_RUN_SIZE];
    // localtime() returns a shared buffer, so each result is formatted before the next call
    // overwrites it.
    strftime(minute, sizeof minute, "%H:%M", localtime(&now));
    strftime(expected, sizeof expected, "level=F time=%Y-%m-%d %H:%M", localtime(&tomorrow));
    EXPECT_STREQ(getnextruntime(next, (std::string("type=3 level=F time=") + minute + " info=").c_str()), expected);
}
