// Works out which runs of the schedules are due, also when the clock jumps.
#include "director/job/life/run_plan.h"

#include <algorithm>
#include <ctime>

#include "config/res.h"
#include "director/config/generation.h"
#include "director/job/jobs.h"
#include "lib/core/times.h"

namespace {

// Keeps a sorted list of due times and hands them out from the front. `take_due` first lets
// `follow_clock` compare the time with the last one it saw, which may reset the plan, extend it
// through `collect` or drop what is too old. `collect` goes forward minute by minute and tests the
// Run lines through `Minute` and `Moment`, which deal with local time. `handled_` outlives
// `discard`, so a plan that is built again goes on where the old one stopped.
constexpr utime_t HORIZON = 3600;
constexpr utime_t LOOK_BACK = 24 * 3600; // for missed runs, after a longer pause

// --- The calendar ---------------------------------------------------------------------------------------------------

bool has_bit(const unsigned char* set, int bit) {
    // The lowest bit of a byte comes first: bit 31 is the top one of byte 3.
    return (set[bit / 8] >> (bit % 8)) & 1;
}

// A minute of local time as the bit sets of a Run see it.
struct Moment {
    int hour, minute, mday, month, wday, wom, woy; // from 0
    bool last_day;                                 // of its month

    // Members are set in the order of their declaration, so `mday` and `month` must stay in front
    // of `wom` and `last_day`. The 15th gives mday 14 and wom 2.
    Moment(const tm& local, int week_of_year)
        : hour(local.tm_hour), minute(local.tm_min), mday(local.tm_mday - 1), month(local.tm_mon), wday(local.tm_wday),
          wom(mday / 7), woy(week_of_year), last_day(mday == tm_ldom(month, local.tm_year + 1900)) {}

    bool is_day_of(const RUN* run) const {
        if (!has_bit(run->month, month)) return false;
        // Bit 31 of mday means the last day of the month, whatever its weekday or week; only the
        // month still has to fit.
        return (has_bit(run->mday, mday) && has_bit(run->wday, wday) && has_bit(run->wom, wom) &&
                has_bit(run->woy, woy)) ||
               (last_day && has_bit(run->mday, 31));
    }
    bool is_hour_of(const RUN* run) const { return has_bit(run->hour, hour) && is_day_of(run); }
};

tm local_time(utime_t when) {
    time_t seconds = when;
    tm local;
    localtime_r(&seconds, &local);
    return local;
}

// A minute of real time: mostly one of local time, but at a change of the clocks also those that are left out there.
struct Minute {
    Moment local;
    bool repeated = false; // the same local time has been before
    std::vector<Moment> skipped;

    explicit Minute(utime_t when) : Minute(when, local_time(when), tm_woy(when)) {}

    bool starts(const RUN* run) const {
        bool own = run->minute == local.minute && local.is_hour_of(run);
        bool every_hour = run->hour[0] == 0xff && run->hour[1] == 0xff && run->hour[2] == 0xff;
        if (every_hour) return own;
        // However many lost minutes fit, the run starts once: one for 02:30 starts at 03:00 if the
        // clock jumps there from 02:00.
        return (own && !repeated) || std::any_of(skipped.begin(), skipped.end(), [run](const Moment& moment) {
                   return run->minute == moment.minute && moment.is_hour_of(run);
               });
    }

private:
    Minute(utime_t when, const tm& now, int week) : local(now, week) {
        // In the minute of that jump the offset grows by 3600, say from 3600 to 7200, and the loop
        // adds the 60 minutes from 02:00 to 02:59. `gmtime_r` fits because the offset is already
        // added.
        long before = local_time(when - 60).tm_gmtoff;
        for (long offset = before; offset < now.tm_gmtoff; offset += 60) {
            time_t clock = when + offset;
            tm lost;
            gmtime_r(&clock, &lost);
            skipped.emplace_back(lost, week);
        }
        // If 03:00 went back to 02:00, the second 02:30 finds the old offset an hour earlier and
        // is repeated; the 03:00 after it finds the new one and isn't.
        long earlier = local_time(when - RunPlan::MOST_LATE).tm_gmtoff;
        repeated = earlier > now.tm_gmtoff && local_time(when + now.tm_gmtoff - earlier).tm_gmtoff == earlier;
    }
};

} // namespace

bool is_run_day(const RUN* run, utime_t when) {
    return Moment(local_time(when), tm_woy(when)).is_day_of(run);
}

// --- The plan -------------------------------------------------------------------------------------------------------

void RunPlan::discard() {
    runs_.clear();
    planned_until_ = 0;
}

void RunPlan::add(const DueRun& run) {
    auto place = std::find_if(runs_.begin(), runs_.end(), [&run](const DueRun& other) {
        // Lower priority numbers come first; equal runs keep the order in which they were added.
        return other.when > run.when || (other.when == run.when && other.priority > run.priority);
    });
    runs_.insert(place, run);
}

void RunPlan::collect(utime_t from, utime_t until) {
    ResLockGuard guard;
    // Rounds up to a full minute: 61 becomes 120, and 120 stays.
    for (utime_t when = (from + 59) / 60 * 60; when < until; when += 60) {
        if (when >= done_from_ && when < done_until_) continue;
        Minute minute(when);
        JOB* job;
        foreach_res(job, R_JOB) {
            int index = 0;
            for (RUN* run = job->schedule ? job->schedule->run : nullptr; run; run = run->next, index++) {
                // After `discard` a minute that was only partly handed out is collected again; the
                // last run tells which of its lines are done.
                bool done = when <= handled_ && get_last_run(job->hdr.name, index) == when;
                if (!done && minute.starts(run)) {
                    add({when, run->Priority != 0 ? run->Priority : job->priority, job, run, index});
                }
            }
        }
    }
    planned_until_ = until;
}

void RunPlan::follow_clock(utime_t now) {
    bool corrected = now < last_now_ - MOST_LATE;
    bool before_begin = now < begun_ - 60; // nobody has started what is due until then
    if (handled_ == 0 || corrected || before_begin) {
        discard();
        // To be saved before `begun_` and `handled_` are overwritten. After a correction the range
        // is empty, so times that the old clock has passed can start again.
        done_from_ = begun_;
        done_until_ = corrected ? 0 : handled_;
        handled_ = begun_ = now;
    }
    last_now_ = now;
    utime_t oldest = now - MOST_LATE;
    if (planned_until_ <= now) {
        // After a week's pause this begins 27 hours back, not at the old end of the plan.
        utime_t from = std::max(planned_until_ == 0 ? handled_ : planned_until_, oldest - LOOK_BACK);
        collect(from, std::max(from, now) + HORIZON);
    }
    drop_before(oldest);
    // Keeps the dropped runs from being collected and reported again after a `discard`.
    handled_ = std::max(handled_, oldest);
}

void RunPlan::drop_before(utime_t oldest) {
    for (; !runs_.empty() && runs_.front().when < oldest; runs_.erase(runs_.begin())) {
        const DueRun& run = runs_.front();
        // The loop still erases the run; a disabled job just isn't reported.
        if (!run.job->enabled) continue;
        std::erase_if(missed_, [&run](const MissedRun& other) {
            return other.job == run.job->hdr.name && other.index == run.index;
        });
        missed_.push_back({run.job->hdr.name, run.index, run.when});
    }
}

// A later run of the same line is due as well.
bool RunPlan::is_overtaken(const DueRun& run, utime_t now) const {
    return std::any_of(runs_.begin(), runs_.end(), [&](const DueRun& other) {
        return other.run == run.run && other.job == run.job && other.when > run.when && other.when <= now;
    });
}

bool RunPlan::take_due(utime_t now, DueRun& run) {
    follow_clock(now);
    while (!runs_.empty() && runs_.front().when <= now) {
        run = runs_.front();
        runs_.erase(runs_.begin());
        handled_ = std::max(handled_, run.when);
        if (is_overtaken(run, now)) continue;
        // Noted before the job is looked at, so a run of a disabled one counts as done too.
        set_last_run(run.job->hdr.name, run.index, run.when);
        if (run.job->enabled) return true;
    }
    // Everything up to and including `now` is done, so a plan built again starts after it.
    handled_ = std::max(handled_, now + 1);
    return false;
}

utime_t RunPlan::next_time() const {
    // The end of the planned time counts as well, since the next stretch must be collected then.
    return runs_.empty() ? planned_until_ : std::min(runs_.front().when, planned_until_);
}
