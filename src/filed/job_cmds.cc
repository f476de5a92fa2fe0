// The command lines that set a job up: its name and session, its level and since time, the session of a restore.
#include <strings.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "applog/clog.h"
#include "filed/filed.h"
#include "findlib/restored_folders.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/times.h"
#include "lib/core/version.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/net/visitors.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

// --- Job ------------------------------------------------------------------------------------------------------------

// Those who ask for the status or cancel a job introduce themselves as job 0. They needn't wait: all places may be taken by
// the jobs that they want to end.
static Places& job_places() {
    static auto& places = *new Places(static_cast<int>(me->MaxConcurrentJobs));
    return places;
}

void wake_place_wait() {
    job_places().wake();
}

bool job_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    char* line = dir->msg;
    char name[MAX_NAME_LENGTH] = "", key[101] = "";
    uint32_t JobId = 0;
    int fields = bsscanf(line, "JobId=%d ParentJobId=%d Job=%127s SDid=%d SDtime=%d Authorization=%100s", &JobId,
                         &jcr->ParentJobId, name, &jcr->VolSessionId, &jcr->VolSessionTime, key);
    const bool complete = fields == 6;
    // The older form only introduces the job: its key isn't taken, and the director is asked for the newer one.
    const bool older = !complete && bsscanf(line, "JobId=%d Job=%127s SDid=%d SDtime=%d Authorization=%100s", &JobId,
                                            name, &jcr->VolSessionId, &jcr->VolSessionTime, key) == 5;
    char* rest = line + shown_length(line); // the line may still be shown somewhere
    explicit_bzero(rest, strlen(rest));
    LOGMSG(AL_DEBUG, "JobCmd:%s", line);

    if (complete || older) {
        jcr->set_job_name(name);
        jcr->JobId = JobId;
    }

    bool ok;
    if (JobId != 0 && !let_visitor_in(&job_places(), [jcr] { return jcr->interrupted; })) {
        ok = false; // cancelled
    } else if (complete) {
        set_storage_auth_key(jcr, key);
        DMSG(120, "JobId=%d ParentJobId=%d\n", JobId, jcr->ParentJobId);
        LOGMSG(AL_DEBUG, "JobId=%u ParentJobId=%u", JobId, jcr->ParentJobId);
        Mmsg(jcr->errmsg, "JobId=%d Job=%s", JobId, jcr->Job);
        new_plugins(jcr);
        generate_plugin_event(jcr, bEventJobStart, jcr->errmsg);
        ok = dir->fsend("2000 OK Job %s (%s) %s,%s,%s", DOZUZE_VERSION, "01Nov17", host_os, distname, distver);
    } else if (older) {
        ok = dir->fsend("2000 OK 2Job\n");
    } else {
        pm_strcpy(jcr->errmsg, line);
        Jmsg(jcr, M_FATAL, 0, "Bad Job Command: %s\n", jcr->errmsg);
        dir->fsend("2901 Bad Job\n");
        ok = false;
    }
    explicit_bzero(key, sizeof(key));
    return ok;
}

// --- Level ----------------------------------------------------------------------------------------------------------

static constexpr struct {
    const char* word;
    int level;
    bool any_case;
} levels[] = {
    {"base", L_BASE, true},
    {"full", L_FULL, true},
    {"SqlserverFile", 's', false},
    {"SqlserverLog", 'L', false},
    {"OracleFull", L_ORACLE_FULL, false},
    {"OracleLevel0", L_ORACLE_LEVEL0, false},
    {"OracleLevel1", L_ORACLE_LEVEL1, false},
};

// By how many whole seconds this clock is at least ahead of the director's; below 0 when it is behind. Rounded down: the
// files' times count in whole seconds, and one that changed just after the last job had read it must not seem older than
// that job. False when the director doesn't answer.
static bool measure_clock(BSOCK* dir, utime_t* ahead) {
    constexpr int QUESTIONS = 10;
    constexpr btime_t SECOND = 1000000;
    constexpr btime_t START = 1000; // a job takes longer than this before it reads its first file
    btime_t least = INT64_MIN;
    for (int i = 0; i < QUESTIONS; i++) {
        char text[64];
        const btime_t asked = get_current_btime();
        dir->signal(BNET_CLOCK_QUERY);
        if (dir->recv() <= 0 || bsscanf(dir->msg, "btime %63s", text) != 1) return false;
        const btime_t director = str_to_int64(text);
        least = std::max(least, asked - director); // the director has looked at its clock later than this one was read
        DMSG(100, "Dirtime=%lld FDtime=%lld rt=%lld\n", director, asked, get_current_btime() - asked);
    }
    least += START;
    *ahead = least / SECOND - (least % SECOND < 0);
    return true;
}

// When a job of this daemon began, by its clock then; a time in the far future when that is forgotten.
static utime_t start_of_job(const char* job) {
    utime_t start = INT64_MAX;
    lock_last_jobs_list();
    for (const auto* known : items_of<s_last_job>(last_jobs)) {
        if (strcmp(known->Job, job) == 0) start = known->start_time;
    }
    unlock_last_jobs_list();
    return start;
}

static bool set_since_time(FD_JCR* jcr, BSOCK* dir) {
    constexpr int64 NOTED_SECONDS = 3, ALARMING_SECONDS = 600;
    char text[1001];
    int32_t mtime_only;
    if (bsscanf(dir->msg, "level = since_utime %s mtime_only=%d prev_job=%127s", text, &mtime_only, jcr->PrevJob) !=
            3 &&
        bsscanf(dir->msg, "level = since_utime %s mtime_only=%d", text, &mtime_only) != 2) {
        return false;
    }
    utime_t since = static_cast<utime_t>(str_to_uint64(text));
    DMSG(100, "since_time=%lld prev_job=%s\n", since, jcr->PrevJob);
    utime_t adjustment;
    if (!measure_clock(dir, &adjustment)) return false;
    since += adjustment; // the files' times are of this clock
    // One of the clocks may have been set since the last job: what changed between has times of the clock before.
    since = std::min(since, start_of_job(jcr->PrevJob));
    if (llabs(adjustment) > NOTED_SECONDS) {
        Jmsg(jcr, llabs(adjustment) > ALARMING_SECONDS ? M_WARNING : M_INFO, 0,
             "DIR and FD clocks differ by %lld seconds, FD automatically compensating.\n", adjustment);
    }
    dir->signal(BNET_EOD);
    DMSG(100, "adj=%lld since_time=%lld\n", adjustment, since);
    jcr->incremental = 1;
    jcr->mtime = since;
    generate_plugin_event(jcr, bEventSince, reinterpret_cast<void*>(static_cast<uintptr_t>(since)));
    return true;
}

enum class LevelLine { introduced, complete, bad, unknown };

static LevelLine set_level(FD_JCR* jcr, BSOCK* dir, const char* word) {
    for (const auto& row : levels) {
        if ((row.any_case ? strcasecmp(word, row.word) : strcmp(word, row.word)) == 0) {
            jcr->setJobLevel(row.level);
            return LevelLine::complete;
        }
    }
    // The next line gives the since time, and only that one is answered.
    if (strstr(word, "differential")) {
        jcr->setJobLevel(L_DIFFERENTIAL);
        return LevelLine::introduced;
    }
    if (strstr(word, "incremental")) {
        jcr->setJobLevel(L_INCREMENTAL);
        return LevelLine::introduced;
    }
    if (strcasecmp(word, "since_utime") != 0) return LevelLine::unknown;
    if (jcr->getJobLevel() == L_NONE) jcr->setJobLevel(L_SINCE);
    return set_since_time(jcr, dir) ? LevelLine::complete : LevelLine::bad;
}

bool level_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    DMSG(10, "level_cmd: %s", dir->msg);
    pm_strcpy(jcr->errmsg, dir->msg); // other lines take its place in the connection's buffer
    if (strstr(dir->msg, "accurate")) jcr->accurate = true;
    if (strstr(dir->msg, "rerunning")) jcr->rerunning = true;
    char word[1001] = "";
    bool has_word = bsscanf(dir->msg, "level = %s ", word) == 1 && *word;
    switch (has_word ? set_level(jcr, dir, word) : LevelLine::bad) {
    case LevelLine::introduced: return true;
    case LevelLine::unknown: Jmsg(jcr, M_FATAL, 0, "Unknown backup level: %s\n", word); return false;
    case LevelLine::bad: Jmsg(jcr, M_FATAL, 0, "Bad level command: %s\n", jcr->errmsg); return false;
    case LevelLine::complete: break;
    }
    generate_plugin_event(jcr, bEventLevel, reinterpret_cast<void*>(static_cast<uintptr_t>(jcr->getJobLevel())));
    return dir->fsend("2000 OK level\n");
}

// --- Restore --------------------------------------------------------------------------------------------------------

bool session_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    DMSG(100, "SessionCmd: %s", dir->msg);
    jcr->VolumeName = check_pool_memory_size(jcr->VolumeName, MAX_NAME_LENGTH);
    if (bsscanf(dir->msg, "session %127s %ld %ld %ld %ld %ld %ld\n", jcr->VolumeName, &jcr->VolSessionId,
                &jcr->VolSessionTime, &jcr->StartFile, &jcr->EndFile, &jcr->StartBlock, &jcr->EndBlock) != 7) {
        pm_strcpy(jcr->errmsg, dir->msg);
        Jmsg(jcr, M_FATAL, 0, "Bad session command: %s", jcr->errmsg);
        return false;
    }
    return dir->fsend("2000 OK session\n");
}

bool end_restore_cmd(FD_JCR* jcr) {
    DMSG(5, "end_restore_cmd\n");
    if (jcr->path_list && !jcr->is_job_canceled()) restored_folders(jcr).open_rest();
    if (jcr->JobErrors != 0) jcr->setJobStatus(JS_ERROR_TERMINATED);
    generate_plugin_event(jcr, bEventEndRestoreJob);
    return false;
}
