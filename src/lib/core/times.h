// Times: their display formats, the catalog's date-time text, the microsecond clock, the calendar of the scheduler, and
// dates as Julian days (the form that volume labels hold).
#pragma once

#include <cstdint>
#include <ctime>

#include "lib/core/types.h"

// --- Display --------------------------------------------------------------------------------------------------------
// Each writes the local time into a buffer of `size` bytes and returns the buffer. MAX_TIME_LENGTH bytes are enough.

inline constexpr int MAX_TIME_LENGTH = 50;

char* bstrftime(char* buffer, int size, utime_t time);    // 21-Dec-2023 13:45
char* bstrftimes(char* buffer, int size, utime_t time);   // 21-Dec-2023 13:45:07
char* bstrftime_dn(char* buffer, int size, utime_t time); // Thu 21-Dec 13:45
char* bstrftime_ny(char* buffer, int size, utime_t time); // 21-Dec 13:45
char* bstrftime_nc(char* buffer, int size, utime_t time); // 21-Dec-23 13:45
char* bstrutime(char* buffer, int size, utime_t time);    // 2023-12-21 13:45:07, the catalog's form

// The local time as "2024/12/31 23:59:59". False for a null buffer or a size of 0 or less.
bool get_current_time(char* buffer, int size);

// Reads the catalog's form as local time; the earlier one where the clock has shown it twice. 0 for a text that isn't one.
utime_t str_to_utime(const char* text);

// --- Clock ----------------------------------------------------------------------------------------------------------

btime_t get_current_btime(); // microseconds since the epoch
utime_t btime_to_unix(btime_t time);
utime_t btime_to_utime(btime_t time);

// The steady clock, which nobody sets: for how long something lasts. Its time so many seconds from now, for
// pthread_cond_clockwait with CLOCK_MONOTONIC; and its milliseconds. The coarse ones are a few behind and cost a fraction:
// for what is asked with every record.
timespec deadline_in(int64 seconds);
int64 steady_milliseconds();
int64 coarse_milliseconds();

// When time() gives `when`, as a time of the steady clock, but at most `longest` seconds from now. For waits until a time
// of day (pthread_cond_clockwait): on the clock of the day they would take as much longer as it is set back meanwhile.
timespec steady_time(utime_t when, int longest);

// --- Calendar -------------------------------------------------------------------------------------------------------

int tm_ldom(int month, int year);          // last day of the month (0 to 11), counted from 0
int tm_wom(int day_of_month, int weekday); // week of the month, from 0; weekday 0 is Sunday
int tm_woy(utime_t time);                  // week of the year, 0 to 53; week 1 holds 4 January

// --- Julian days ----------------------------------------------------------------------------------------------------

using fdate_t = double; // astronomical Julian day at 0 h: ends in .5
using ftime_t = double; // time of day as a part of 86,400 seconds

struct date_time {
    fdate_t julian_day_number;
    ftime_t julian_day_fraction;
};

fdate_t date_encode(uint32_t year, uint8_t month, uint8_t day); // month 1 to 12, day 1 to 31
ftime_t time_encode(uint8_t hour, uint8_t minute, uint8_t second, float fraction);
void date_time_encode(date_time* record, uint32_t year, uint8_t month, uint8_t day, uint8_t hour, uint8_t minute,
                      uint8_t second, float fraction);

void date_decode(fdate_t date, uint32_t* year, uint8_t* month, uint8_t* day);
void time_decode(ftime_t time, uint8_t* hour, uint8_t* minute, uint8_t* second,
                 float* fraction); // fraction may be null
void date_time_decode(const date_time* record, uint32_t* year, uint8_t* month, uint8_t* day, uint8_t* hour,
                      uint8_t* minute, uint8_t* second, float* fraction);

void tm_encode(date_time* record, const struct tm* time);
void tm_decode(const date_time* record, struct tm* time);               // leaves weekday and day of the year alone
void get_current_time(date_time* record);                               // in UTC
int date_time_compare(const date_time* first, const date_time* second); // -1, 0, 1
