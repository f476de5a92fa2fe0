// Display and parsing of times, the scheduler's calendar, and Julian days.
#include "lib/core/times.h"

#include <locale.h>
#include <sys/time.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/scan.h"

namespace {

// The texts are fixed, so month and day names must not follow the process's locale.
char* edit_time(char* buffer, int size, utime_t time, const char* format) {
    static const locale_t english = newlocale(LC_ALL_MASK, "C", nullptr);
    time_t seconds = time;
    struct tm tm;
    // strftime_l returns 0 when the text doesn't fit and leaves the buffer undefined, so it
    // becomes an empty text.
    if (!localtime_r(&seconds, &tm) || strftime_l(buffer, size, format, &tm, english) == 0) *buffer = 0;
    return buffer;
}

bool same_clock_text(const struct tm& a, const struct tm& b) {
    return a.tm_sec == b.tm_sec && a.tm_min == b.tm_min && a.tm_hour == b.tm_hour && a.tm_mday == b.tm_mday &&
           a.tm_mon == b.tm_mon && a.tm_year == b.tm_year;
}

bool is_leap_year(int year) {
    return year % 400 == 0 || (year % 4 == 0 && year % 100 != 0);
}

} // namespace

// --- Display --------------------------------------------------------------------------------------------------------

char* bstrftime(char* buffer, int size, utime_t time) {
    return edit_time(buffer, size, time, "%d-%b-%Y %H:%M");
}
char* bstrftimes(char* buffer, int size, utime_t time) {
    return edit_time(buffer, size, time, "%d-%b-%Y %H:%M:%S");
}
char* bstrftime_dn(char* buffer, int size, utime_t time) {
    return edit_time(buffer, size, time, "%a %d-%b %H:%M");
}
char* bstrftime_ny(char* buffer, int size, utime_t time) {
    return edit_time(buffer, size, time, "%d-%b %H:%M");
}
char* bstrutime(char* buffer, int size, utime_t time) {
    return edit_time(buffer, size, time, "%Y-%m-%d %H:%M:%S");
}

char* bstrftime_nc(char* buffer, int size, utime_t time) {
    constexpr size_t century = 7; // behind "21-Dec-"
    bstrftime(buffer, size, time);
    // "21-Dec-1999 10:15" becomes "21-Dec-99 10:15": everything from the third digit of the year
    // moves left by 2, terminator included. The length check passes over a buffer that edit_time
    // left empty.
    if (strlen(buffer) > century + 2) memmove(buffer + century, buffer + century + 2, strlen(buffer + century + 2) + 1);
    return buffer;
}

bool get_current_time(char* buffer, int size) {
    if (!buffer || size <= 0) return false;
    time_t now = time(nullptr);
    tm local;
    char text[30];
    strftime(text, sizeof(text), "%Y/%m/%d %H:%M:%S", localtime_r(&now, &local));
    bstrncpy(buffer, text, size);
    return true;
}

utime_t str_to_utime(const char* text) {
    if (!text || !*text) return 0;
    int year, month, day, hour, minute, second;
    if (bsscanf(text, "%d-%d-%d %d:%d:%d", &year, &month, &day, &hour, &minute, &second) != 6 || month <= 0 ||
        year < 1900) {
        return 0;
    }
    struct tm tm = {};
    tm.tm_year = year - 1900;
    tm.tm_mon = month - 1;
    tm.tm_mday = day;
    tm.tm_hour = hour;
    tm.tm_min = minute;
    tm.tm_sec = second;
    // -1 lets mktime find out whether summer time applies. It also carries over a day beyond the
    // end of the month, so the 31st of April becomes the 1st of May.
    tm.tm_isdst = -1;
    time_t time = mktime(&tm);
    if (time == -1) return 0;
    // When clocks are set back, a text comes twice. A backup that builds on a job of that hour must not lose what changed
    // in between.
    for (int set_back : {3600, 1800}) {
        time_t earlier = time - set_back;
        struct tm then;
        if (localtime_r(&earlier, &then) && same_clock_text(then, tm)) return earlier;
    }
    return time;
}

// --- Clock ----------------------------------------------------------------------------------------------------------

btime_t get_current_btime() {
    struct timeval now;
    if (gettimeofday(&now, nullptr) != 0) {
        now.tv_sec = time(nullptr);
        now.tv_usec = 0;
    }
    return btime_t{now.tv_sec} * 1000000 + now.tv_usec;
}

timespec deadline_in(int64 seconds) {
    timespec deadline;
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    deadline.tv_sec += seconds;
    return deadline;
}

static int64 milliseconds_of(clockid_t clock) {
    timespec now;
    clock_gettime(clock, &now);
    return int64{now.tv_sec} * 1000 + now.tv_nsec / 1000000;
}

int64 steady_milliseconds() {
    return milliseconds_of(CLOCK_MONOTONIC);
}
int64 coarse_milliseconds() {
    return milliseconds_of(CLOCK_MONOTONIC_COARSE);
}

timespec steady_time(utime_t when, int longest) {
    constexpr btime_t SECOND = 1000000;
    constexpr btime_t TICK = SECOND / 100; // time() is behind by up to one of the kernel's
    btime_t left = std::clamp<btime_t>(when * SECOND + TICK - get_current_btime(), 0, longest * SECOND);
    timespec steady = deadline_in(0);
    // The two fractions can add up to more than a second. With 2.31 s left and the steady clock at
    // 100.9 s, nanoseconds is 1,210,000,000: the seconds become 100 + 2 + 1, and 210,000,000 ns
    // remain.
    btime_t nanoseconds = steady.tv_nsec + left % SECOND * 1000;
    steady.tv_sec += left / SECOND + nanoseconds / 1000000000;
    steady.tv_nsec = nanoseconds % 1000000000;
    return steady;
}

utime_t btime_to_unix(btime_t time) {
    return time / 1000000;
}
utime_t btime_to_utime(btime_t time) {
    return time / 1000000;
}

// --- Calendar -------------------------------------------------------------------------------------------------------

int tm_ldom(int month, int year) {
    // Month and result count from 0: January gives 30, February 27 or, in a leap year, 28.
    static constexpr int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    return month == 1 && is_leap_year(year) ? 28 : days[month] - 1;
}

int tm_wom(int day_of_month, int weekday) {
    // With days counted from 1 and Sunday as weekday 0, first is the date of the month's first
    // Sunday, 1 to 7. Days up to it are week 0, and a new week begins after each Sunday. Wednesday
    // the 17th: 17 % 7 - 3 is 0, so first becomes 7, and 1 + 9 / 7 gives week 2.
    int first = day_of_month % 7 - weekday;
    if (first <= 0) first += 7;
    return day_of_month <= first ? 0 : 1 + (day_of_month - first - 1) / 7;
}

int tm_woy(utime_t time) {
    time_t seconds = time;
    struct tm tm;
    localtime_r(&seconds, &tm);
    // Saved before tm is turned into 4 January, the day whose week counts as week 1.
    int day_of_year = tm.tm_yday;
    tm.tm_mon = 0;
    tm.tm_mday = 4;
    tm.tm_isdst = 0;
    time_t fourth = mktime(&tm);
    localtime_r(&fourth, &tm);
    // The 4th on a Thursday gives offset 4, so n is the day of the year from 0, and 1 January
    // opens week 1. The 4th on a Monday gives 7, so n is -3 to -1 for the first three days; they
    // are week 0, not the last week of the old year.
    int offset = 1 - tm.tm_wday;
    if (offset <= 0) offset += 7;
    int n = day_of_year - offset + 4;
    return n < 0 ? 0 : 1 + n / 7;
}

// --- Julian days ----------------------------------------------------------------------------------------------------

fdate_t date_encode(uint32_t year, uint8_t month, uint8_t day) {
    ASSERT(month < 13);
    ASSERT(day > 0 && day < 32);

    int64 y = year;
    int64 m = month;
    // January and February count as months 13 and 14 of the year before, which puts the leap day
    // at the end of the counted year. For 1 January 2000, y = 1999, m = 13, correction = 2 - 19 +
    // 4 = -13, days = 2452653 + 428 + 1 - 13 = 2453069, and the result is 2451544.5.
    if (m <= 2) {
        y--;
        m += 12;
    }
    int64 correction = 0; // for the days that the Gregorian calendar left out
    bool julian = year < 1582 || (year == 1582 && (month < 9 || (month == 9 && day < 5)));
    if (!julian) {
        int64 century = y / 100;
        correction = 2 - century + century / 4;
    }
    int64 days = static_cast<int64>(365.25 * static_cast<double>(y + 4716)) +
                 static_cast<int64>(30.6001 * static_cast<double>(m + 1)) + day + correction;
    // Julian days begin at noon, and the result stands for midnight, hence the half.
    return static_cast<double>(days) - 1524.5;
}

ftime_t time_encode(uint8_t hour, uint8_t minute, uint8_t second, float fraction) {
    // fraction is part of a day, not of a second; 06:00:00 adds 21600 / 86400 = 0.25.
    return fraction + (3600 * hour + 60 * minute + second) / 86400.0;
}

void date_time_encode(date_time* record, uint32_t year, uint8_t month, uint8_t day, uint8_t hour, uint8_t minute,
                      uint8_t second, float fraction) {
    record->julian_day_number = date_encode(year, month, day);
    record->julian_day_fraction = time_encode(hour, minute, second, fraction);
}

void date_decode(fdate_t date, uint32_t* year, uint8_t* month, uint8_t* day) {
    // The added half moves the start of the day from noon to midnight. Tracing 2451544.5: z =
    // 2451545, a = 2451558, b = 2453082, c = 6715, d = 2452653 and e = 14, hence day 1, month 1
    // and year 6715 - 4715 = 2000.
    double z = std::floor(date + 0.5);
    double f = date + 0.5 - z;
    double a = z;
    if (z >= 2299161) {
        double alpha = std::floor((z - 1867216.25) / 36524.25);
        a = z + 1 + alpha - std::floor(alpha / 4);
    }
    double b = a + 1524;
    double c = std::floor((b - 122.1) / 365.25);
    double d = std::floor(365.25 * c);
    double e = std::floor((b - d) / 30.6001);
    *day = static_cast<uint8_t>(b - d - std::floor(30.6001 * e) + f);
    *month = static_cast<uint8_t>(e < 14 ? e - 1 : e - 13);
    *year = static_cast<uint32_t>(*month < 3 ? c - 4715 : c - 4716);
}

void time_decode(ftime_t time, uint8_t* hour, uint8_t* minute, uint8_t* second, float* fraction) {
    // Whole days are dropped. The limit of 86399 below keeps a part just under 1, raised by
    // 0.0001, from becoming 24:00:00.
    double part = time - std::floor(time);
    // Most times of day are no exact binary fraction: without the 0.0001, one in sixteen comes back a second early.
    uint32_t seconds = std::min(static_cast<uint32_t>(part * 86400 + 0.0001), 86399u);
    *hour = static_cast<uint8_t>(seconds / 3600);
    *minute = static_cast<uint8_t>(seconds / 60 % 60);
    *second = static_cast<uint8_t>(seconds % 60);
    if (fraction) *fraction = static_cast<float>(part);
}

void date_time_decode(const date_time* record, uint32_t* year, uint8_t* month, uint8_t* day, uint8_t* hour,
                      uint8_t* minute, uint8_t* second, float* fraction) {
    date_decode(record->julian_day_number, year, month, day);
    time_decode(record->julian_day_fraction, hour, minute, second, fraction);
}

void tm_encode(date_time* record, const struct tm* time) {
    date_time_encode(record, time->tm_year + 1900, static_cast<uint8_t>(time->tm_mon + 1),
                     static_cast<uint8_t>(time->tm_mday), static_cast<uint8_t>(time->tm_hour),
                     static_cast<uint8_t>(time->tm_min), static_cast<uint8_t>(time->tm_sec), 0);
}

void tm_decode(const date_time* record, struct tm* time) {
    uint32_t year;
    uint8_t month, day, hour, minute, second;
    date_time_decode(record, &year, &month, &day, &hour, &minute, &second, nullptr);
    // Sets six fields; weekday, day of the year and tm_isdst keep what the caller had in them.
    time->tm_year = static_cast<int>(year) - 1900;
    time->tm_mon = month - 1;
    time->tm_mday = day;
    time->tm_hour = hour;
    time->tm_min = minute;
    time->tm_sec = second;
}

void get_current_time(date_time* record) {
    auto show = [](const struct tm& tm) {
        DMSG(200, "m=%d d=%d y=%d h=%d m=%d s=%d\n", tm.tm_mon + 1, tm.tm_mday, tm.tm_year + 1900, tm.tm_hour,
             tm.tm_min, tm.tm_sec);
    };
    time_t now = time(nullptr);
    struct tm tm;
    // UTC, unlike the text form of this function, which gives local time.
    gmtime_r(&now, &tm);
    show(tm);
    tm_encode(record, &tm);
    if (debug_wanted(200)) {
        DMSG(200, "jday=%f jmin=%f\n", record->julian_day_number, record->julian_day_fraction);
        tm_decode(record, &tm);
        show(tm);
    }
}

int date_time_compare(const date_time* first, const date_time* second) {
    // Compares exactly, and the day decides before the time of day; a fraction of 1 or more isn't
    // carried into the day.
    if (first->julian_day_number != second->julian_day_number) {
        return first->julian_day_number < second->julian_day_number ? -1 : 1;
    }
    if (first->julian_day_fraction != second->julian_day_fraction) {
        return first->julian_day_fraction < second->julian_day_fraction ? -1 : 1;
    }
    return 0;
}
