#include "cats/job_times.h"

#include <ctime>

#include "cats/client_state.h"
#include "cats/rows.h"

std::string is_older_than(utime_t limit) {
    const std::string before = std::string("<'") + DateText(limit).c_str() + "'";
    return "(JobTDate<" + std::to_string(limit) + " OR EndTime" + before + " OR (EndTime>'" +
           DateText(time(nullptr) + CLOCK_TOLERANCE).c_str() +
           "' AND JobId<(SELECT MAX(JobId) FROM Job WHERE StartTime" + before + ")))";
}
