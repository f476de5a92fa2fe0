// What a job leaves behind for later ones, kept in "data/mysql_agent.state" beside the store of instances:
//
//   marks      for each backup job that was saved whole, the first log that isn't in it: where a job that builds on it
//              begins. Which one that is, the director says by the job's unique name.
//   positions  for each database that a restore has brought back, how far into the server's logs it reaches: where a
//              replay goes on.
//
// Any thread. Changes are on the disk when a function returns true.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "plugins/mysql/client.h"

struct LogMark {
    std::string log;
    uint32_t created = 0; // as the log's first event says: after a reset the names begin anew. 0: unknown
    bool is_full = false; // of a Full
    bool has_gap = false; // some changes behind it are in no log: nothing can build on it
};
using LogMarks = std::map<std::string, LogMark>; // by the jobs' unique names

// Keeps the mark of a job and drops those whose log the server had no more when it listed `logs`. `marks` gets all that are
// left.
bool keep_mark(const std::string& instance, const std::string& job, const LogMark& mark, const BinLogList& logs,
               LogMarks& marks);
bool find_mark(const std::string& instance, const std::string& job, LogMark& mark);

// The server doesn't log all of its changes now: all marks that it has get a gap, which stays when it does so again.
bool note_gap(const std::string& instance);

// While it lives, a running job needs this log of the instance and all that follow: to save them, or since the next job will
// build on them.
class LogClaim {
public:
    LogClaim(const std::string& instance, const std::string& log);
    ~LogClaim();
    LogClaim(const LogClaim&) = delete;
    LogClaim& operator=(const LogClaim&) = delete;

private:
    const std::string instance_, log_;
};

// The first log that the server has to keep behind this Full: what running jobs claim, and what others will build on. Other
// Jobs that save the same instance need those since their own last Full, as long as they still run: a Job that hasn't for a
// week, nor since the last Full of this one, is taken for given up, or its logs would fill the server's disk for ever.
std::string first_needed_log(const std::string& instance, const LogMarks& marks, const std::string& job);

struct LogPosition {
    static constexpr int64_t END = INT64_MAX; // behind the last event of a log whose follower isn't known

    std::string log;
    int64_t offset = 0;
};

// The number that a log's name ends with: logs follow each other by it.
uint64_t log_number(const std::string& log);

struct RestoredInstance {
    std::string job; // the restore that has loaded the dumps
    std::map<std::string, LogPosition> databases;
    int64_t since = 0; // when it began to, by the server's clock; 0: unknown

    bool is_known() const { return !job.empty(); } // else no dump was ever restored here
};

// For the jobs that follow: one that is at work has its own (job.h).
RestoredInstance get_restored(const std::string& instance);
bool set_restored(const std::string& instance, const RestoredInstance& restored);
