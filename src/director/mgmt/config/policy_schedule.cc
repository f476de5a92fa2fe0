// What the schedule of a policy means: the Run lines of its Schedule resource, and when it runs next, as the management
// console shows it. It has items of these types:
//
//    0  once a year          info: YYYY-MM-DD
//    1  every N minutes      info: N
//    2  hourly               info: the minute
//    3  daily
//    4  on weekdays          info: 0 (Sunday) to 6, with commas; or weeks of the month (1 to 5), an "@" and weekdays
//    5  on days of the month info: the days, with commas
//
// Week w of a month are its w-th seven days, as the scheduler counts them: the 2nd sun is its second Sunday.
#include "director/mgmt/config/policy_schedule.h"

#include <algorithm>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

#include "director/config/resources.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

namespace {

// Reads the schedule text of a policy and gets two things from it: the next moment when it runs,
// and the Run lines of a Schedule resource. For the first, next_run_after splits the text at
// semicolons, has next_time work out a moment for each item that parse_item can read, and keeps
// the earliest. For the second, print_schedule_info takes a single item, finds the name of its
// level in joblevels and adds a line for each text that run_times gives. Moments are compared as
// texts such as "2023-12-21 22:00", whose order is their order in time. An item that can't be used
// adds nothing and stops no other.
constexpr size_t LONGEST_TIME = 19;
constexpr size_t LONGEST_INFO = 99;

struct Item {
    int32_t type;
    char level;
    std::string time; // HH:MM
    std::string info;
};

// The item may be partly filled when the result is false, so callers use its fields only after
// true.
bool parse_item(const std::string& text, Item* item) {
    char time[1001], info[1001];
    if (bsscanf(text.c_str(), "type=%d level=%c time=%s info=%s", &item->type, &item->level, time, info) != 4) {
        return false;
    }
    item->time = time;
    item->info = info;
    // With at most 19 characters of time, "level=F time=" (13), the date and a space (11) and the
    // time come to 43, which fits into NEXT_RUN_SIZE with the closing NUL.
    return item->time.size() <= LONGEST_TIME && item->info.size() <= LONGEST_INFO;
}

// Keeps order and repetitions; empty parts vanish in split_items, so "1,,3" gives 1 and 3.
std::vector<int> numbers(const std::string& text) {
    std::vector<int> result;
    for (const std::string& part : split_items(text, ','))
        result.push_back(static_cast<int>(str_to_int64(part.c_str())));
    return result;
}

bool contains(const std::vector<int>& list, int value) {
    return std::find(list.begin(), list.end(), value) != list.end();
}

tm local_time(time_t time) {
    tm local;
    localtime_r(&time, &local);
    return local;
}

// The longest format used here gives 16 characters. One that could exceed the array needs a larger
// one, since strftime leaves its contents undefined then.
std::string text_of(const tm& time, const char* format) {
    char text[60];
    strftime(text, sizeof(text), format, &time);
    return text;
}

// `hour` may be any moment within the hour, as only its date and hour are used: 14:37 with minute
// 5 gives 14:05.
std::string in_minute(time_t hour, int minute) {
    char text[20];
    bsnprintf(text, sizeof(text), ":%02d", minute);
    return text_of(local_time(hour), "%Y-%m-%d %H") + text;
}

// The first day from today on, within a year, that the test accepts and whose time isn't over.
template<class F>
std::string next_day(time_t now, const std::string& time, F accepts) {
    if (time.empty()) return "";
    std::string now_text = text_of(local_time(now), "%Y-%m-%d %H:%M");
    // Days are counted without a time zone: a change of the clocks changes none, and it is many times as fast.
    tm today = local_time(now);
    // timegm takes the local date and time as if they were UTC, so each step of 86400 seconds is
    // exactly one calendar day. Only the date of `moment` is used.
    time_t moment = timegm(&today);
    // 367 days are tried, today included. A yearly item whose time is over today is thus found
    // again next year, even across a leap day: from 2024-01-10 to 2025-01-10 are 366 days.
    for (int i = 0; i <= 366; i++, moment += 86400) {
        tm day;
        gmtime_r(&moment, &day);
        if (!accepts(day)) continue;
        std::string text = text_of(day, "%Y-%m-%d ") + time;
        // Equal texts count as not over, so a run due in this very minute is returned;
        // getnextruntime relies on that. The comparison needs hours of two digits.
        if (text >= now_text) return text;
    }
    return "";
}

std::string next_on_weekdays(time_t now, const Item& item) {
    std::vector<std::string> parts = split_items(item.info, '@');
    // Without an "@" there is one part, the weekdays, and every week counts. A second "@" makes
    // the item unusable.
    if (parts.empty() || parts.size() > 2) return "";
    std::vector<int> weekdays = numbers(parts.back());
    std::vector<int> weeks = parts.size() == 2 ? numbers(parts.front()) : std::vector<int>{};
    return next_day(now, item.time, [&](const tm& day) {
        // Days 8 to 14 are week 2: (8 - 1) / 7 + 1 and (14 - 1) / 7 + 1 both give 2. With "2@0"
        // the 10th is taken if it is a Sunday.
        return contains(weekdays, day.tm_wday) && (weeks.empty() || contains(weeks, (day.tm_mday - 1) / 7 + 1));
    });
}

// Empty when the item gives no time.
std::string next_time(time_t now, const Item& item) {
    int minute = local_time(now).tm_min;
    int number = static_cast<int>(str_to_int64(item.info.c_str()));
    switch (item.type) {
    case 0: {
        int year, month, day;
        // The year must be there but isn't compared, so the item comes round each year.
        if (sscanf(item.info.c_str(), "%d-%d-%d", &year, &month, &day) != 3) return "";
        return next_day(now, item.time,
                        [&](const tm& date) { return date.tm_mon + 1 == month && date.tm_mday == day; });
    }
    case 1: {
        // Keeps the division below from dividing by zero.
        if (number < 1) return "";
        // The next multiple of N after this minute: at minute 37 with N = 15, 37 / 15 + 1 = 3
        // gives 45. At minute 45 it gives 60, which becomes minute 0 of the next hour.
        int next = (minute / number + 1) * number;
        return next < 60 ? in_minute(now, next) : in_minute(now + 3600, 0);
    }
    // At 14:37 an item for minute 5 gives 15:05, but at 14:05 still 14:05, as in next_day.
    case 2: return in_minute(minute > number ? now + 3600 : now, number);
    case 3: return next_day(now, item.time, [](const tm&) { return true; });
    case 4: return next_on_weekdays(now, item);
    case 5: {
        std::vector<int> days = numbers(item.info);
        // Day 31 passes over shorter months, since next_day offers only dates that exist.
        return next_day(now, item.time, [&](const tm& date) { return contains(days, date.tm_mday); });
    }
    default: return "";
    }
}

} // namespace

const char* getnextruntime(char* next_run, const char* schedule) {
    utime_t now = time(nullptr);
    const char* next = next_run_after(now, next_run, schedule);
    // The text begins with the level, so only its end is compared. This must be settled before the
    // second call, which writes over the buffer that `next` points to.
    bool has_begun = next && std::string_view(next).ends_with(text_of(local_time(now), "%Y-%m-%d %H:%M"));
    return has_begun ? next_run_after(now + 60, next_run, schedule) : next;
}

const char* next_run_after(utime_t now, char* next_run, const char* schedule) {
    std::string earliest;
    *next_run = 0;
    // `schedule` must not be null here, unlike the text given to print_schedule_info.
    const std::vector<std::string> items = split_items(schedule, ';');
    DMSG(100, "schedule item size:%d\n", static_cast<int>(items.size()));
    for (const std::string& text : items) {
        Item item;
        std::string next = parse_item(text, &item) ? next_time(now, item) : "";
        // Of two items due at the same time the first in the text wins, and so does its level.
        if (next.empty() || (!earliest.empty() && next >= earliest)) continue;
        earliest = next;
        bsnprintf(next_run, NEXT_RUN_SIZE, "level=%c time=%s", item.level, next.c_str());
    }
    return *next_run ? next_run : nullptr;
}

std::vector<std::string> split_items(const std::string& text, char separator) {
    std::vector<std::string> parts;
    for (size_t at = 0; at < text.size();) {
        // After the last separator find gives npos, which min turns into the end of the text. In
        // "a;b;;c" the search from 4 ends at 4, so nothing is added there.
        size_t end = std::min(text.find(separator, at), text.size());
        if (end > at) parts.push_back(text.substr(at, end - at));
        at = end + 1;
    }
    return parts;
}

// --- Run lines --------------------------------------------------------------------------------------------------------

namespace {

constexpr const char* MONTHS[] = {"jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"};
constexpr const char* WEEKS[] = {"1st ", "2nd ", "3rd ", "4th ", "5th "};
constexpr const char* WEEKDAYS[] = {"sun ", "mon ", "tue ", "wed ", "thu ", "fri ", "sat "};

bool is_time_of_day(const std::string& text) {
    int32_t hour, minute;
    char rest;
    // The %c matches only if something follows the minute: "9:30" gives 2 and is accepted, "9:30x"
    // gives 3 and isn't.
    return text.size() <= 5 && sscanf(text.c_str(), "%2d:%2d%c", &hour, &minute, &rest) == 2 && hour >= 0 &&
           hour < 24 && minute >= 0 && minute < 60;
}

// The words of the numbers from `first` on that have one.
template<size_t N>
std::string words(const std::vector<int>& list, const char* const (&names)[N], int first) {
    std::string text;
    for (int number : list) {
        // Numbers out of range are passed over and the rest are kept. For WEEKS `first` is 1, so 2
        // finds names[1], "2nd ".
        if (number >= first && number < first + static_cast<int>(N)) text += names[number - first];
    }
    return text;
}

std::string once_a_year(const Item& item) {
    int year, month, day;
    char rest;
    if (sscanf(item.info.c_str(), "%d-%d-%d%c", &year, &month, &day, &rest) != 3) return "";
    if (month < 1 || month > 12) {
        DMSG(100, "Invalid month found.\n");
        return "";
    }
    // The 29th of February is accepted and the 30th refused.
    if (day < 1 || day > getMonMaxDay(2024, month)) return ""; // in a leap year
    return std::string("at ") + MONTHS[month - 1] + " " + std::to_string(day) + " " + item.time;
}

std::string on_weekdays(const Item& item) {
    std::vector<std::string> parts = split_items(item.info, '@');
    if (parts.empty() || parts.size() > 2) return "";
    std::string weeks = parts.size() == 2 ? words(numbers(parts[0]), WEEKS, 1) : "";
    std::string days = words(numbers(parts.back()), WEEKDAYS, 0);
    // "2,4@0" begins with "2nd 4th sun", and "1,3" with "weekly mon wed".
    return days.empty() ? "" : (weeks.empty() ? "weekly " : weeks) + days + " at " + item.time;
}

std::string on_days_of_month(const Item& item) {
    std::string days;
    for (int day : numbers(item.info)) {
        // One impossible day refuses the whole item, whereas words() only drops what it has no
        // word for.
        if (day < 1 || day > 31) return "";
        days += (days.empty() ? "" : " ") + std::to_string(day);
    }
    return days.empty() ? "" : "monthly " + days + " at " + item.time;
}

// What follows the level in each Run line of the item.
std::vector<std::string> run_times(const Item& item) {
    int number = static_cast<int>(str_to_int64(item.info.c_str()));
    std::vector<std::string> runs;
    auto hourly = [&](int minute) {
        char text[30];
        bsnprintf(text, sizeof(text), "hourly at 0:%02d", minute);
        runs.push_back(text);
    };
    if (item.type == 1) {
        if (contains({5, 10, 15, 20, 30}, number)) {
            // Running up to 60 and taking the remainder puts the full hour last: 15 gives the
            // minutes 15, 30, 45 and 0.
            for (int minute = number; minute <= 60; minute += number) hourly(minute % 60);
        }
        return runs;
    }
    if (item.type == 2) {
        if (number >= 0 && number < 60) hourly(number);
        return runs;
    }
    // Stands below the types 1 and 2, which don't use the time of the item.
    if (!is_time_of_day(item.time)) return runs;
    switch (item.type) {
    case 0: runs.push_back(once_a_year(item)); break;
    case 3: runs.push_back("daily at " + item.time); break;
    case 4: runs.push_back(on_weekdays(item)); break;
    case 5: runs.push_back(on_days_of_month(item)); break;
    default: break;
    }
    // The functions above return an empty text for an item they can't express; left in, it would
    // become a Run line without a time.
    std::erase(runs, "");
    return runs;
}

} // namespace

void print_schedule_info(std::string& out, const char* text) {
    Item item;
    if (!text) return;
    DMSG(100, "schbuf:%s.\n", text);
    if (!parse_item(text, &item)) {
        DMSG(100, "Invalid schedule item.\n");
        return;
    }
    // The table ends with an entry without a name, which is how an unknown level is noticed below.
    const s_jl* level = joblevels;
    while (level->level_name && level->level != item.level) level++;
    if (!level->level_name) {
        DMSG(100, "Invalid level found.\n");
        return;
    }
    for (const std::string& run : run_times(item))
        out.append("   Run = ").append(level->level_name).append(" ").append(run) += '\n';
}

int getMonMaxDay(int year, int month) {
    constexpr int DAYS[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    if (month < 1 || month > 12) return 0;
    // 2000 is a leap year and 1900 isn't.
    bool leap = (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
    return DAYS[month - 1] + (month == 2 && leap);
}
