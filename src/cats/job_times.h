// Conditions on rows of Job that hold whatever the director's clock has been. JobTDate tells the order of backups: it lies
// in the future as long as that of one that ran while the clock was ahead.
#pragma once

#include <string>

#include "lib/core/types.h"

// What ended before `limit`, by the earlier one of its two times. For JobHisto as well.
std::string is_older_than(utime_t limit);

// What didn't begin more than MOST_SECONDS_AHEAD from now. A backup that did holds no state: all others would have to wait
// for its time to come.
std::string has_sound_clock();
