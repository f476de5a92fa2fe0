// The schedule text of backup and copy policies: items "type=%d level=%c time=%s info=%s" separated by semicolons.
#pragma once

#include <string>
#include <vector>

#include "lib/core/types.h"

inline constexpr int NEXT_RUN_SIZE = 50;

// When the policy runs next, as "level=F time=2023-12-21 22:00", into a buffer of NEXT_RUN_SIZE bytes. Null, and an
// empty text there, when it never does. What was due in this minute has begun.
const char* getnextruntime(char* next_run, const char* schedule);

// The same as seen at the beginning of the minute `now`.
const char* next_run_after(utime_t now, char* next_run, const char* schedule);

// Appends the Run lines of one item of a schedule text to a Schedule resource: none for an item that the scheduler
// couldn't follow.
void print_schedule_info(std::string& out, const char* item);

int getMonMaxDay(int year, int month); // days of a month (1 to 12); 0 for another number

// The parts of a list text such as "a;b;;c", without the empty ones.
std::vector<std::string> split_items(const std::string& text, char separator);
