#include "cats/job_times.h"

#include <ctime>

#include "cats/client_state.h"
#include "cats/rows.h"

std::string is_older_than(utime_t limit) {
    return "(JobTDate<" + std::to_string(limit) + " OR EndTime<'" + DateText(limit).c_str() + "')";
}

std::string has_sound_clock() {
    return std::string("StartTime<'") + DateText(time(nullptr) + MOST_SECONDS_AHEAD).c_str() + "'";
}
