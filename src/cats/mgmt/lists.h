// What the management console shows of finished jobs, their logs and the volumes, and the settings of the system's
// backup of itself. How lists behave: cats/mgmt.h.
//
// A filter is a record whose fields choose the rows: UserId always, each of the others named below when it isn't 0 or
// empty. A letter that is none is refused.
#pragma once

#include "cats/mgmt/users.h"
#include "cats/records.h"

// A row of Log.
struct JOBLOG_DBR {
    int32_t LogId = 0;
    int32_t JobId = 0;
    char Time[MAX_NAME_LENGTH] = {};
    char LogText[1024] = {};

    void clear() { *this = JOBLOG_DBR(); }
};

// Settings of the system's backup of its own catalog.
struct SysBackupInfo {
    char SysBackupPool[MAX_NAME_LENGTH] = {}; // name of a ResPool
    char SysBackupUnit[MAX_NAME_LENGTH] = {}; // name of a ResStorageUnit
    char SysBackupTime[256] = {};
    int32_t SysBackupEnable = 0; // 1: it is on
};

// Finished jobs as JOB_DBR, the newest first, at most `limit` of them if that is above 0. Chosen by JobType, AgentType,
// JobStatus, Name, ClientName, PoolName, and by cStartTime with cEndTime: begun after the one, ended before the other.
// Restores have no PoolName then, copies and migrations no ClientName. Times are texts only.
bool db_get_joblist_record(JCR* jcr, B_DB* db, alist* rlist, const JOB_DBR* filter);

// Jobs that a restore can start from, as JOB_DBR with JobId, Job, Name, JobType, JobLevel, ClientName and JobBytes, by
// their ids. Chosen by AgentType, and by cStartTime with cEndTime.
bool db_get_jobresset_record(JCR* jcr, B_DB* db, alist* rlist, const JOB_DBR* filter);

// The log of a job, as JOBLOG_DBR. A long line is cut.
bool db_get_joblog_record(JCR* jcr, B_DB* db, alist* rlist, int32_t JobId);

// Deletes the row of a job, but not when it ended well. Its log, files and volumes stay in the catalog.
bool db_delete_joblog_record(JCR* jcr, B_DB* db, JobId_t JobId);

// Volumes as MEDIA_DBR, by their ids; only those whose Storage row has a unit of its name. Chosen by StorageName,
// StorageServer and PoolName. Times are texts only.
bool db_list_all_media_record(JCR* jcr, B_DB* db, alist* rlist, const MEDIA_DBR* filter);

// Volumes that don't lie on disk, as MEDIA_DBR with VolumeName, PoolName and Barcode. Chosen by UserId alone.
bool db_get_tape_media_labelinfo_record(JCR* jcr, B_DB* db, alist* rlist, const MEDIA_DBR* filter);

// Reads PoolName, StorageName and VolCapacityBytes of the volume `VolumeName` on a unit of `StorageServer`. False unless
// there is exactly one.
bool db_get_disk_media_labelinfo_record(JCR* jcr, B_DB* db, MEDIA_DBR* mr);

// Reads the settings that the catalog has; the others keep the caller's values. False when they don't name one pool and
// one storage unit that there are; db_strerror is empty then, unless it was a query that failed.
bool db_get_sysbackupinfo_record(JCR* jcr, B_DB* db, SysBackupInfo* info);
