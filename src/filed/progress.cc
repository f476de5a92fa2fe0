// The smoothed transfer rate with its progress line, and the errors of lists and attributes that a job survives.
#include "filed/progress.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <ctime>

#include "lib/core/times.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"

// report_progress measures the job's counters against those it saved at the last line, has
// update_rate smooth the difference and then sends the director a new line, while passes stands
// apart and turns a result code into going on or stopping.
static constexpr utime_t PROGRESS_SECONDS = 2;
static constexpr size_t PROGRESS_NAME = 255;
static constexpr uint32_t MAX_WARNINGS = 25;

static void update_rate(FD_JCR* jcr, utime_t now) {
    const uint64 seconds = static_cast<uint64>(std::max<utime_t>(now - jcr->last_stat_time, 1));
    const uint64 bytes = jcr->JobBytes, before = jcr->LastJobBytes;
    const uint64 rate = bytes > before ? (bytes - before) / seconds : 0;
    // The first rate stands in for the missing average, which would otherwise climb slowly from 0.
    // With 3000 first and 6000 next, the average goes from 3000 to (6000 + 2 * 3000) / 3 = 4000.
    if (jcr->LastRate == 0) jcr->LastRate = static_cast<uint32_t>(rate);
    jcr->LastJobBytes = bytes;
    jcr->LastRate = static_cast<uint32_t>((rate + 2 * uint64{jcr->LastRate}) / 3);
}

void report_progress(FD_JCR* jcr) {
    const utime_t now = coarse_milliseconds() / 1000;
    // The first call only sets the starting point, since there is no span yet to work a rate out
    // of.
    if (jcr->last_stat_time == 0) {
        jcr->last_stat_time = now;
        jcr->stat_interval = PROGRESS_SECONDS;
        jcr->LastJobBytes = jcr->JobBytes;
        return;
    }
    if (now < jcr->last_stat_time + jcr->stat_interval) return;

    update_rate(jcr, now);
    char name[PROGRESS_NAME + 1] = "  ";
    if (*jcr->last_fname) {
        size_t length = strnlen(jcr->last_fname, PROGRESS_NAME);
        memcpy(name, jcr->last_fname, length);
        name[length] = 0;
        // A blank in the name would end the last field of the line too early for its reader.
        bash_spaces(name);
    }
    jcr->dir_bsock->fsend("Progress Job=x files=%ld bytes=%lld bps=%ld fname=%s\n", jcr->JobFiles.get(),
                          jcr->JobBytes.get(), jcr->LastRate.get(), static_cast<const char*>(name));
    jcr->last_stat_time = now;
}

bool passes(FD_JCR* jcr, int result, uint32_t& errors) {
    if (result < 0) return false;
    if (result == 0) {
        if (errors < MAX_WARNINGS) Jmsg(jcr, M_WARNING, 0, "%s", jcr->errmsg);
        errors++;
    }
    return true;
}
