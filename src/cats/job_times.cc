#include "cats/job_times.h"

#include "cats/rows.h"

std::string is_older_than(utime_t limit) {
    return "(JobTDate<" + std::to_string(limit) + " OR EndTime<'" + DateText(limit).c_str() + "')";
}
