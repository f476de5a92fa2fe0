// Has the server run the changes of restored logs that its databases lack.
#pragma once

#include <ctime>
#include <string>

#include "plugins/mysql/job.h"

// `path`: the file with the log of that name. After a failure or at the stop time, later logs of the instance aren't
// replayed by this job. False after a failure, which `error` tells.
bool replay_log(mysql_fd_context_t* context, const std::string& path, const std::string& log, std::string& error);

// After the last log of an instance, or before something else is done to it: ends the client, and tells what was left out.
void end_replay(mysql_fd_context_t* context);

// "2024-02-29 13:00:00", or only the day, in this host's time; -1 when it is neither.
time_t parse_stop_time(const std::string& text);
