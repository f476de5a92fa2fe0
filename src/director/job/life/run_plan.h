// Which Run lines of the schedules are due, and when. The plan looks an hour ahead; the scheduler asks it with the time
// of day and makes a job of each run that it hands out.
//
// It hands out each run once, whatever happens to the clock or to the scheduler's thread:
// - Runs that fell due while the thread was busy follow late, one of each Run line. What is more than MOST_LATE seconds
//   old is dropped and goes into the list of missed runs; what fell due before the director started isn't looked for.
// - A clock that is set back repeats nothing. By more than MOST_LATE seconds, or to a time before the director's start,
//   it counts as corrected: the new time holds.
// - Where the local time jumps ahead, the runs of the lost hour start at the jump; where an hour comes twice, they start
//   in the first one. Runs of every hour go on hourly through both.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "director/config/resources.h"

struct DueRun {
    utime_t when;
    int32_t priority;
    JOB* job; // both belong to the configuration in force
    RUN* run;
    int index; // of the run in its schedule
};

class RunPlan {
public:
    static constexpr utime_t MOST_LATE = 3 * 3600;

    // After a reload: the resources of the old plan are gone. What was handed out stays so.
    void discard();

    // The next run that is due at `now`. All calls need the job-start lock, so that no reload comes in between.
    bool take_due(utime_t now, DueRun& run);

    // The runs dropped since the last call: the newest one of each Run line.
    struct MissedRun {
        std::string job;
        int index;
        utime_t when;
    };
    std::vector<MissedRun> take_missed() { return std::exchange(missed_, {}); }

    // When to ask again: nothing is due before.
    utime_t next_time() const;

private:
    void follow_clock(utime_t now);
    void collect(utime_t from, utime_t until);
    void add(const DueRun& run);
    void drop_before(utime_t oldest);
    bool is_overtaken(const DueRun& run, utime_t now) const;

    std::vector<DueRun> runs_; // by time, then priority
    std::vector<MissedRun> missed_;
    utime_t handled_ = 0;   // all runs before this time are done; those at it may be. 0: not started
    utime_t begun_ = 0;     // by the clock that holds
    utime_t done_from_ = 0; // the same by the clock before, under which all runs until done_until_ were started
    utime_t done_until_ = 0;
    utime_t planned_until_ = 0; // 0: to be collected
    utime_t last_now_ = 0;
};
