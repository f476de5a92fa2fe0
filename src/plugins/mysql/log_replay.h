// Has the server run the changes of a restored log that its databases lack.
#pragma once

#include <string>

#include "plugins/mysql/job.h"

// `path`: the file with the log of that name. After a failure or at the stop time, later logs of the instance aren't
// replayed by this job. False after a failure, which `error` tells.
bool replay_log(mysql_fd_context_t* context, const std::string& path, const std::string& log, std::string& error);

// "2024-02-29 13:00:00", or only the day, in this host's time; -1 when it is neither.
time_t parse_stop_time(const std::string& text);
