// How old jobs are, whatever the director's clock has been.
#pragma once

#include <string>

#include "lib/core/types.h"

// A condition on rows of Job and JobHisto: what ended before `limit`, by the earlier one of its two times. JobTDate tells the
// order of backups, so it lies in the future as long as that of one that ran while the clock was ahead. That one itself tells
// no time: it is as old as the next one.
std::string is_older_than(utime_t limit);
