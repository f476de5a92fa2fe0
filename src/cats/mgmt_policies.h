// Backup policies: the managed form of backup jobs.
#pragma once

#include "cats/handle.h"

// A row of BackupPolicy. The four pool buffers belong to whom the operations below name.
struct BACKUPPOLICY_DBR {
    int32_t BackupPolicyId = 0;
    int32_t UserId = 0;
    char Name[MAX_NAME_LENGTH] = {};
    int32_t Enabled = 0;
    int32_t Type = 0; // letters
    int32_t AgentType = 0;
    int32_t Level = 0;
    int32_t Accurate = 0;
    int32_t Estimate = 0;
    int32_t ClientId = 0;
    char Client[MAX_NAME_LENGTH] = {};
    POOLMEM* Include = nullptr;
    POOLMEM* Exclude = nullptr;
    char Base[500] = {};
    int32_t PoolId = 0;
    char Pool[MAX_NAME_LENGTH] = {};
    char FullBackupPool[MAX_NAME_LENGTH] = {};
    char DiffBackupPool[MAX_NAME_LENGTH] = {};
    char IncBackupPool[MAX_NAME_LENGTH] = {};
    int32_t RunMod = 0;
    POOLMEM* Schedule = nullptr;
    POOLMEM* ShowSchedule = nullptr;
    int32_t StorageUnitId = 0;
    char StorageUnit[MAX_NAME_LENGTH] = {};
    int32_t MaxRunTime = 0;
    int32_t Priority = 0;
    int32_t RescheduleTimes = 0;
    int32_t RescheduleInterval = 0;
    int32_t Compression = 0;
    int32_t Signature = 0;
    int32_t VSS = 0;
    int32_t Onefs = 0;
    int32_t Hardlinks = 0;
    int32_t Sparse = 0;
    char RunBeforeScript[500] = {};
    char RunAfterScript[500] = {};
    char CreateTime[MAX_NAME_LENGTH] = {};
    char BackupOption[500] = {};
    char ExternValue[500] = {};
    char Wild[500] = {};
    char Regex[500] = {};

    void clear() { *this = BACKUPPOLICY_DBR(); } // forgets the buffers, doesn't free them
};

// Reads the schedule of the policy into a new pool buffer `Schedule`, which the caller frees. False when there is no
// such policy or it has no schedule; then there is no buffer.
bool db_find_backuppolicy_schedule_by_name(JCR* jcr, B_DB* db, BACKUPPOLICY_DBR* bp, const char* name);

// Stores when the policy runs next. The texts end at their length or at a NUL before it.
bool db_update_backuppolicy_next_runtime(JCR* jcr, B_DB* db, const char* name, int name_len, const char* next_run,
                                         int next_run_len);
