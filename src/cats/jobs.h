// Job rows: made when a job is set up, updated when it starts and when it ends; the volume stretches that it wrote; and
// the questions about earlier jobs that level selection, accurate backups, verify and restore ask. JobIds in lists are
// numbers separated by commas.
#pragma once

#include "cats/helpers.h"
#include "cats/records.h"

// --- A job's own rows -----------------------------------------------------------------------------------------------

bool db_create_job_record(JCR* jcr, B_DB* db, JOB_DBR* jr); // needs SchedTime; sets JobId
bool db_update_job_start_record(JCR* jcr, B_DB* db, JOB_DBR* jr);
bool db_update_job_end_record(JCR* jcr, B_DB* db, JOB_DBR* jr); // raises RealEndTime to EndTime
bool db_get_job_record(JCR* jcr, B_DB* db, JOB_DBR* jr);        // by JobId, or by Job when it is 0

// The good end of a job that stands for an earlier one: the row gets its status, level, counts and PriorJobId from `jr`,
// the type, and the earlier job's times, all at once. Until then no other job may take it for a backup. `more`:
// statements that are done as well, or none of it is. False: the catalog is as it was.
bool db_update_successor_end_record(JCR* jcr, B_DB* db, JOB_DBR* jr, const JOB_DBR* earlier, int type,
                                    const std::vector<std::string>& more = {});

// Adds a stretch of a volume to the job and moves the volume's end.
bool db_create_jobmedia_record(JCR* jcr, B_DB* db, JOBMEDIA_DBR* jm);

// Remove the file records of jobs, "3,5,9", or the jobs whole. Whoever removes jobs does it with these: a copy takes the
// place of its backup, and what builds on a gap is marked (cats/client_state.h). False: nothing has changed.
bool db_remove_files_of_jobs(B_DB* db, const std::string& jobs);
bool db_remove_jobs(B_DB* db, const std::string& jobs);
// The same for a volume that is written anew, but the records of those that have failed stay: the next backup makes up for them.
bool db_remove_jobs_of_volume(B_DB* db, const std::string& jobs);

// A statement for db_change: what backups have taken over from a base job comes from another one from now on, which has
// the same files. `pairs`: a SELECT of the JobIds of both, as Gone and Heir.
std::string succession_of_base_files(const std::string& pairs);

// Which job (JobId) uses which base job (BaseJobId): to be joined in place of BaseFiles, whose rows the server would read
// one by one.
inline constexpr char USED_BASES[] = "(SELECT DISTINCT JobId,BaseJobId FROM BaseFiles) AS BaseFiles";

// Copies finished jobs that are older than `age` seconds into the history; the number of rows copied.
int db_update_stats(JCR* jcr, B_DB* db, utime_t age);

// --- The volumes of a job -------------------------------------------------------------------------------------------

// The number of volumes, their names separated by '|'. 0 after a failure or when there are none.
int db_get_job_volume_names(JCR* jcr, B_DB* db, JobId_t JobId, POOLMEM** VolumeNames);

// The number of stretches in the order written. Free *VolParams with bfree whenever it isn't null, also after a 0.
int db_get_job_volume_parameters(JCR* jcr, B_DB* db, JobId_t JobId, VOL_PARAMS** VolParams);

// The jobs that have data on the volume mr->MediaId.
bool db_get_volume_jobids(JCR* jcr, B_DB* db, MEDIA_DBR* mr, db_list_ctx* lst);

// --- Earlier jobs ---------------------------------------------------------------------------------------------------
// `job` has room for MAX_NAME_LENGTH bytes. Times are texts as the catalog gives them.

// Start time and unique name of the job jr->JobId, or of the one that this Differential or Incremental builds on.
bool db_find_job_start_time(JCR* jcr, B_DB* db, JOB_DBR* jr, POOLMEM** stime, char* job);
bool db_find_last_job_start_time(JCR* jcr, B_DB* db, JOB_DBR* jr, POOLMEM** stime, char* job, int JobLevel);

// Start time of the newest job of the name, or the creation time of the backup policy of that name.
bool db_find_last_job_start_time_by_name(JCR* jcr, B_DB* db, const char* name, char* stime, int size);

// True, with its level, when a Full or Differential of this job failed after `stime`.
bool db_find_failed_job_since(JCR* jcr, B_DB* db, JOB_DBR* jr, const char* stime, int& JobLevel);

// Sets jr->JobId to the job that a verify compares with. `Name` may be null.
bool db_find_last_jobid(JCR* jcr, B_DB* db, const char* Name, JOB_DBR* jr);

// The jobs whose files together are the state that the job builds on: the last Full, for an Incremental ('I') or
// Virtual Full ('f') also what followed it. No earlier Full: true and an empty list. False: the list says nothing.
bool db_accurate_get_jobids(JCR* jcr, B_DB* db, JOB_DBR* jr, db_list_ctx* jobids);

// The base jobs that they use, without those that are gone.
bool db_get_used_base_jobids(JCR* jcr, B_DB* db, const char* jobids, db_list_ctx* result);
bool db_get_base_jobid(JCR* jcr, B_DB* db, JOB_DBR* jr, JobId_t* jobid); // 0: none
