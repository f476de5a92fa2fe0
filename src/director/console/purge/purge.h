// What takes jobs and their files out of the catalog: the purges, on which pruning, the delete command and the clean-up
// after a migration stand as well.
//
// A purge removes up to 1000 jobs in one transaction: they are gone from every table, or nothing has changed. It never
// touches a job that is running, or that a running restore reads. Whatever fails is told to the session.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "director/console/console.h"

inline constexpr int MAX_DEL_LIST_LEN = 2000000;
inline constexpr int MAX_JOBS_IN_PURGE = 1000; // in one transaction

// The jobs that one pruning or purging run removes.
struct del_ctx {
    std::vector<JobId_t> JobId;
    int num_del = 0; // those that were removed
};

// For db_sql_query: adds the first column to a del_ctx. A full list takes no further row: its jobs can go, the others
// are left for the next run.
DB_RESULT_HANDLER file_delete_handler;

// Takes the running jobs out of the list; the number of those left.
int exclude_running_jobs_from_list(del_ctx* jobs);

// Waits for the purge that is at work. Whatever a job says that it reads before it calls this, no purge takes afterwards:
// what is then in the catalog stays. Call it without a lock.
void await_purge();

// Remove the jobs' file records, or the jobs whole, and count them in num_del. Running jobs stay. False at the first
// failure, after which nothing more is removed.
bool purge_files_from_job_list(UAContext* ua, del_ctx& jobs);
bool purge_job_list_from_catalog(UAContext* ua, del_ctx& jobs);
bool purge_jobs_of_volume(UAContext* ua, del_ctx& jobs); // but the records of failed ones stay

// The same for a list as a text, "3,5,9". False also when it isn't such a list or one of its jobs is running: then
// nothing is removed.
bool purge_files_from_jobs(UAContext* ua, const char* jobs);
bool purge_jobs_from_catalog(UAContext* ua, const char* jobs);

// For an operator who is about to purge these, a list of JobIds or a SELECT of them: the Jobs whose newest backups build on them.
void tell_who_needs_full(UAContext* ua, const std::string& jobs);

bool purge_files_from_client(UAContext* ua, CLIENT* client);
bool purge_jobs_from_client(UAContext* ua, CLIENT* client);

// True when the volume is purged: its status says so, or it was written (`force`: or not), has no job left and is in no
// running job's hands; then it gets that status here, and moves to its recycle pool.
bool is_volume_purged(UAContext* ua, MEDIA_DBR* mr, bool force = false);
bool mark_media_purged(UAContext* ua, MEDIA_DBR* mr);

// False after a message: a running job works on the volume or has data there.
bool is_volume_free(UAContext* ua, const MEDIA_DBR* mr);

// Moves the volume between two pools and sets both records right (volumes/update_pool.cc).
bool move_volume(UAContext* ua, MEDIA_DBR* mr, POOL_DBR* from, POOL_DBR* to);
