// What belongs to a resource but must outlive its configuration: how many jobs run under its limit, and when a Run line
// last started a job. Entries are made once for each name and stay, so pointers to them are always good.
#include <map>
#include <string>
#include <utility>

#include "director/config/generation.h"
#include "lib/messages/report.h"

static pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
static std::map<std::pair<int32_t, std::string>, RunningCounts> counts; // both guarded by `mutex`
static std::map<std::pair<std::string, int>, utime_t> last_runs;

RunningCounts* running_counts(int32_t rcode, const char* name) {
    MutexGuard guard(mutex);
    return &counts[{rcode, name}];
}

utime_t get_last_run(const char* job, int run_index) {
    MutexGuard guard(mutex);
    auto found = last_runs.find({job, run_index});
    return found == last_runs.end() ? 0 : found->second;
}

void set_last_run(const char* job, int run_index, utime_t when) {
    MutexGuard guard(mutex);
    last_runs[{job, run_index}] = when;
}
