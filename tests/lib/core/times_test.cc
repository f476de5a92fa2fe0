// Times and dates as texts.
#include "lib/core/times.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {

// Fixes the time zone before each test, so the expected numbers hold on any machine and a test
// that switches the zone does not affect the next one.
class Times : public testing::Test {
protected:
    void SetUp() override {
        // In this notation the sign is reversed: CET-1 is one hour ahead of UTC. Summer time runs
        // from the last Sunday of March to the last Sunday of October, when it ends at 03:00.
        setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
        tzset();
    }
};

TEST_F(Times, DisplayFormats) {
    utime_t time = str_to_utime("2023-12-21 13:45:07");
    // The text is local time: 13:45:07 in winter is 12:45:07 UTC.
    EXPECT_EQ(time, 1703162707);
    char buffer[MAX_TIME_LENGTH];
    struct {
        char* (*edit)(char*, int, utime_t);
        const char* text;
    } cases[] = {{bstrftime, "21-Dec-2023 13:45"},   {bstrftimes, "21-Dec-2023 13:45:07"},
                 {bstrftime_dn, "Thu 21-Dec 13:45"}, {bstrftime_ny, "21-Dec 13:45"},
                 {bstrftime_nc, "21-Dec-23 13:45"},  {bstrutime, "2023-12-21 13:45:07"}};
    for (const auto& c : cases) {
        EXPECT_STREQ(c.edit(buffer, sizeof(buffer), time), c.text);
        EXPECT_STREQ(c.edit(buffer, 5, time), ""); // cut short it would be another time
    }
}

TEST_F(Times, Now) {
    char now[30] = "untouched";
    // With no room at all, not even a terminator may be written.
    EXPECT_FALSE(get_current_time(now, 0));
    EXPECT_STREQ(now, "untouched");
    EXPECT_TRUE(get_current_time(now, sizeof(now)));
    EXPECT_EQ(std::string(now).find_first_not_of("0123456789/: "), std::string::npos);
    EXPECT_EQ(strlen(now), 19u);
}

TEST_F(Times, ReadsCatalogTimes) {
    // Days beyond the end of the month run on into the next: February 2014 has 28 days, so the
    // 30th becomes March 2.
    EXPECT_EQ(str_to_utime("2014-02-30 10:00:00"), str_to_utime("2014-03-02 10:00:00"));
    EXPECT_EQ(str_to_utime("2014-1-5 1:2:3"), str_to_utime("2014-01-05 01:02:03"));
    EXPECT_EQ(str_to_utime("2023-07-01 02:00:00"), 1688169600); // summer time
    // The clock shows 02:30 twice that night. The first is still summer time, 00:30 UTC; the
    // second would be 3600 seconds later.
    EXPECT_EQ(str_to_utime("2023-10-29 02:30:00"), 1698539400); // the first of two
    EXPECT_EQ(str_to_utime("2023-10-29 03:00:00"), 1698544800);
    // Here the clock goes back from 02:00 to 01:30, so 01:45 comes twice, only 1800 seconds apart.
    // The expected value is the first, at eleven hours ahead of UTC. Code that assumes a shift of
    // a full hour would miss it.
    setenv("TZ", "<+1030>-10:30<+11>-11,M10.1.0,M4.1.0", 1); // half an hour
    tzset();
    EXPECT_EQ(str_to_utime("2024-04-07 01:45:00"), 1712414700);
    for (const char* no : {"1899-12-31 00:00:00", "2014-00-10 00:00:00", "2014-01-10", "", "now"}) {
        // Zero stands for a text that is no valid time: a year before 1900, a month 0, a missing
        // time of day or no date at all.
        EXPECT_EQ(str_to_utime(no), 0) << no;
    }
    EXPECT_EQ(str_to_utime(nullptr), 0);
    // Microseconds are cut towards zero: -1.5 seconds gives -1, not -2.
    EXPECT_EQ(btime_to_utime(-1500000), -1);
    EXPECT_EQ(btime_to_unix(1999999), 1);
}

TEST_F(Times, Calendar) {
    // Month and result both count from 0, so 28 for month 1 means February 29. The year 2000 is a
    // leap year because 400 divides it, while 1900 is not.
    EXPECT_EQ(tm_ldom(1, 2000), 28);
    EXPECT_EQ(tm_ldom(1, 2024), 28);
    EXPECT_EQ(tm_ldom(1, 1900), 27);
    EXPECT_EQ(tm_ldom(1, 2023), 27);
    EXPECT_EQ(tm_ldom(0, 2023), 30);

    // December 2023 begins on a Friday, and a week ends with its Sunday
    for (auto [day, weekday, week] : {std::array{1, 5, 0}, {3, 0, 0}, {4, 1, 1}, {10, 0, 1}, {11, 1, 2}, {31, 0, 4}}) {
        EXPECT_EQ(tm_wom(day, weekday), week) << day;
    }
    // Days before the year's first counted week give 0 rather than the last week of the old year.
    // Weeks start on Monday, here on January 4 and 11.
    EXPECT_EQ(tm_woy(str_to_utime("2010-01-01 12:00:00")), 0);
    EXPECT_EQ(tm_woy(str_to_utime("2010-01-04 12:00:00")), 1);
    EXPECT_EQ(tm_woy(str_to_utime("2010-01-11 00:00:00")), 2);
    EXPECT_EQ(tm_woy(str_to_utime("2009-12-31 12:00:00")), 53);
}

TEST_F(Times, JulianDays) {
    struct {
        fdate_t date;
        uint32_t year;
        int month, day;
    } cases[] = {{2451544.5, 2000, 1, 1}, {2299160.5, 1582, 10, 15}, {2299159.5, 1582, 10, 4}, {2460310.5, 2024, 1, 1}};
    // Julian days begin at noon, so midnight ends in .5. October 4 and October 15, 1582 are
    // neighbours, one day apart, because the change to the Gregorian calendar left out the dates
    // between.
    for (const auto& c : cases) {
        uint32_t year;
        uint8_t month, day;
        date_decode(c.date, &year, &month, &day);
        EXPECT_EQ(year, c.year);
        EXPECT_EQ(month, c.month);
        EXPECT_EQ(day, c.day);
    }
    EXPECT_EQ(date_encode(2000, 1, 1), 2451544.5);

    // The earlier day has the larger fraction, so the comparison must look at the day first.
    date_time early = {2451544.5, 0.9};
    date_time late = {2451545.5, 0.1};
    EXPECT_EQ(date_time_compare(&late, &early), 1);
    EXPECT_EQ(date_time_compare(&early, &late), -1);
    EXPECT_EQ(date_time_compare(&late, &late), 0);
}

TEST_F(Times, EverySecondOfADayComesBack) {
    // The time of day is stored as a fraction of the day. Cutting off instead of rounding could
    // bring some seconds back one too low, which a few samples might not show.
    for (int second = 0; second < 86400; second++) {
        struct tm in = {};
        // Years count from 1900 and months from 0: this is February 29, 2024, which the last check
        // expects as 124 * 10000 + 1 * 100 + 29.
        in.tm_year = 124;
        in.tm_mon = 1;
        in.tm_mday = 29;
        in.tm_hour = second / 3600;
        in.tm_min = second / 60 % 60;
        in.tm_sec = second % 60;
        date_time record;
        tm_encode(&record, &in);
        struct tm out = {};
        tm_decode(&record, &out);
        ASSERT_EQ(out.tm_hour * 3600 + out.tm_min * 60 + out.tm_sec, second);
        ASSERT_EQ(out.tm_year * 10000 + out.tm_mon * 100 + out.tm_mday, 1240129);
    }
}

} // namespace
