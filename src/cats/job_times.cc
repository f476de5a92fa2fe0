/*
 * Builds the SQL text of a test for a job's age, with the present time written in as a number at
 * each call.
 */
#include "cats/job_times.h"

#include <ctime>

#include "cats/client_state.h"
#include "cats/rows.h"

std::string is_older_than(utime_t limit) {
    return "(JobTDate<" + std::to_string(limit) + " OR (JobTDate>" + std::to_string(time(nullptr) + CLOCK_TOLERANCE) +
           " AND EndTime<'" + DateText(limit).c_str() + "'))";
}
