// The script that the daemon runs for the older build.
#pragma once

#include <cstdint>

uint32_t running_script(); // the JobId of the job that has started it, or 0
