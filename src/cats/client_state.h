// Which backups hold the state of a client. This is the one place that chooses the jobs of a chain: restores, the next
// backup, virtual fulls, verifies, bootstrap files, pruning and removals ask here, so that none of them builds on what
// another one leaves out.
//
// The rules:
//
// - A state belongs to a client and a file set, whatever Jobs have saved it and however often the file set was redefined.
// - Backups that ended well count (type B, status T or W). A copy counts once it has taken the place of its backup.
// - They follow each other in the order in which they ended: JobTDate, of which each has its own. What stands for an
//   earlier job (a moved backup, a copy in its place, a virtual full) has the JobTDate of that one, and so its place. A
//   backup that ends after the clock was set back stands behind those of the time before, however far it was ahead.
// - The state lies in the newest Full, the newest Differential behind it and all Incrementals behind that one. A Full
//   that found no file holds no state.
// - A Differential that couldn't read some files doesn't hide what was saved of them since the Full: the backups between
//   the two stay in the list, before it, and what it has itself is newer. They are there for restores; the next backup
//   doesn't rely on them and saves such a file again.
// - Where the data lie isn't asked, or a state would lose what was saved to a bucket. A restore that can't read all
//   volumes says so (`readable`), gets the best that the others hold, and learns what is left out.
// - When a backup is removed, those that stay and build on it get JobMissingFiles: a Full builds on its base jobs, a
//   Differential on the Full, an Incremental on the backup before it. Nothing is missing where another job has the same
//   place and is whole. Restores tell of such a gap, no virtual full is made over it, and the next backup is a Full.
// - The backups of an Oracle server make no such state: it knows itself what it has saved. The OracleFulls before one that is
//   removed get JobMissingFiles, and the next incremental looks for one without. A prune keeps the newest one and all behind it.
// - What a Full took over from its base jobs is its own, with its time, client and file set.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "cats/handle.h"
#include "cats/records.h"

struct StateQuestion {
    DBId_t ClientId = 0;
    DBId_t FileSetId = 0; // any definition of the file set

    // Up to when; neither: the newest state.
    const JOB_DBR* at = nullptr;  // this job; while it runs, what had begun by its start
    const char* before = nullptr; // what had begun before this clock time, "2026-12-24 03:00:00"

    // Only what can be read: jobs with data on an enabled volume, of this pool and of these Jobs where they are given.
    bool readable = false;
    DBId_t PoolId = 0;
    std::optional<std::vector<std::string>> Jobs = {};
};

struct ClientState {
    std::vector<JobId_t> jobs;     // the oldest first; empty: there is no Full
    std::vector<JobId_t> spare;    // some of them, which only have what a later Differential couldn't read
    std::vector<JobId_t> left_out; // those that the state lies in as well, but that aren't readable
    JobId_t broken = 0;            // the first that builds on removed backups; 0: nothing is missing
};

// False: db_strerror has the reason, and `state` says nothing.
bool db_get_client_state(JCR* jcr, B_DB* db, const StateQuestion& question, ClientState* state);

// What an accurate backup of this client, file set and level compares the folder with: the files of `jobs`. Those of
// `passed` alone may be in a state as well: the backup has to say which of them are gone.
struct Foundation {
    std::vector<JobId_t> jobs, passed;
};
bool db_get_foundation(JCR* jcr, B_DB* db, const JOB_DBR& job, Foundation* foundation);

// Of these jobs, the unlisted ones: the catalog doesn't know all their files, since the records were removed or never came
// into it, so each may hold any file. Jobs that are gone count as well.
// With `counts_gone_bases` so do those that took files over from a base job that is gone: nobody knows any more which.
bool db_find_unlisted(B_DB* db, const std::vector<JobId_t>& jobs, std::vector<JobId_t>* unlisted,
                      bool counts_gone_bases = false);

// Unlisted backups, the oldest first, that may have a newer version of a file than the job `known`, the last one that is
// known to have had it. `before`: as in a StateQuestion.
bool db_find_unlisted_behind(JCR* jcr, B_DB* db, JobId_t known, const char* before, std::vector<JobId_t>* unlisted);

// A backup that stays when others are removed, and lacks something then. Or the newest one, when it goes itself and no other has
// its files.
struct Gap {
    JobId_t JobId = 0;
    std::string Name;            // of its Job
    std::string Client, FileSet; // whose state it belongs to
    uint64 last = 0;             // JobTDate of this state's newest backup, also when that still runs
    uint64 files = 0;            // how many the removed ones have that it builds on
    bool needs_full = false;     // the newest state lacks them, so the next backup will be a Full
    bool goes = false;           // it is removed itself
};
// For jobs, "3,5,9", that are about to go, also when their copies have taken their places already.
bool db_find_gaps(B_DB* db, const std::string& jobs, std::vector<Gap>* gaps);

// A backup that began by so little later than now is an earlier one all the same: clocks are corrected. Behind one that lies
// further in the future only a Full will do.
inline constexpr utime_t CLOCK_TOLERANCE = 60;

// A condition on rows of Job: what isn't a Full that found no file.
inline constexpr char HOLDS_STATE[] = "(Level<>'F' OR JobFiles>0 OR HasBase=1)";

// One for the backups of Oracle servers.
inline constexpr char IS_OF_ORACLE[] = "(Job.Level IN ('X','Y','Z') OR Job.AgentType='O')";

std::string list_of(const std::vector<JobId_t>& jobs); // "3,5,9"
