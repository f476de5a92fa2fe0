// How old jobs are.
#pragma once

#include <string>

#include "lib/core/types.h"

// A condition on rows of Job and JobHisto: what is from before `limit`. JobTDate tells, which keeps the order of backups whatever
// the clock says. Behind one that ran while the clock was ahead it lies in the future: then EndTime tells.
std::string is_older_than(utime_t limit);
