// Backup policies, the managed form of backup jobs, and copy policies, that of copy and migration jobs. Their names are
// unique over both tables. How the operations behave: cats/mgmt.h.
//
// Texts of any length are pool buffers, null for an empty text:
// - create and update take them over and free them on every way out; the record's pointers are null then;
// - a list and db_find_backuppolicy_schedule_by_name make new ones, which the caller frees with free_buffers().
//
// A letter is one of lib/core/types.h, or a blank. Create and update refuse any other value.
#pragma once

#include "cats/mgmt/users.h"

// A row of BackupPolicy.
struct BACKUPPOLICY_DBR {
    int32_t BackupPolicyId = 0;
    int32_t UserId = 0;
    char Name[MAX_NAME_LENGTH] = {};
    int32_t Enabled = 0;
    int32_t Type = 0; // letters
    int32_t AgentType = 0;
    int32_t Level = 0;
    int32_t Accurate = 0;
    int32_t Estimate = 0; // only create stores it
    int32_t ClientId = 0;
    char Client[MAX_NAME_LENGTH] = {};
    POOLMEM* Include = nullptr;
    POOLMEM* Exclude = nullptr;
    char Base[MAX_DESCRIPTION_LENGTH] = {};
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
    char RunBeforeScript[MAX_DESCRIPTION_LENGTH] = {};
    char RunAfterScript[MAX_DESCRIPTION_LENGTH] = {};
    char CreateTime[MAX_NAME_LENGTH] = {};          // this and the next: only create stores them
    char BackupOption[MAX_DESCRIPTION_LENGTH] = {}; // of the plug-in
    char ExternValue[MAX_DESCRIPTION_LENGTH] = {};  // this and the next two: only read
    char Wild[MAX_DESCRIPTION_LENGTH] = {};
    char Regex[MAX_DESCRIPTION_LENGTH] = {};

    void clear() { *this = BACKUPPOLICY_DBR(); } // forgets the buffers, doesn't free them
    void free_buffers();
};

// A row of CopyPolicy.
struct COPYPOLICY_DBR {
    int32_t CopyPolicyId = 0;
    int32_t UserId = 0;
    char Name[MAX_NAME_LENGTH] = {};
    int32_t Enabled = 0;
    int32_t Type = 0;                         // letter: JT_COPY or JT_MIGRATE
    char SelectionType[MAX_NAME_LENGTH] = {}; // how the jobs to copy are chosen
    char SelectionPattern[MAX_NAME_LENGTH] = {};
    int32_t PoolId = 0;
    char Pool[MAX_NAME_LENGTH] = {}; // read from
    int32_t NextPoolId = 0;
    char NextPool[MAX_NAME_LENGTH] = {}; // written to
    int32_t RunMod = 0;
    POOLMEM* Schedule = nullptr;
    int32_t StorageUnitId = 0;
    char StorageUnit[MAX_NAME_LENGTH] = {};
    int32_t MaxRunTime = 0;
    int32_t Priority = 0;
    int32_t RescheduleTimes = 0;
    int32_t RescheduleInterval = 0;
    char CreateTime[MAX_NAME_LENGTH] = {};
    char ExternOption[MAX_DESCRIPTION_LENGTH] = {};

    void clear() { *this = COPYPOLICY_DBR(); } // forgets the buffer, doesn't free it
    void free_buffers();
};

bool db_create_backuppolicy_record(JCR* jcr, B_DB* db, BACKUPPOLICY_DBR* bp);
bool db_update_backuppolicy_record(JCR* jcr, B_DB* db, BACKUPPOLICY_DBR* bp);
bool db_update_backuppolicy_state_record(JCR* jcr, B_DB* db, BACKUPPOLICY_DBR* bp); // stores Enabled alone
bool db_delete_backuppolicy_record(JCR* jcr, B_DB* db, BACKUPPOLICY_DBR* bp);

// The policies of this user, with 0 or less everybody's.
bool db_list_all_backuppolicy_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId);

bool db_create_copypolicy_record(JCR* jcr, B_DB* db, COPYPOLICY_DBR* cp);
bool db_update_copypolicy_record(JCR* jcr, B_DB* db, COPYPOLICY_DBR* cp);
bool db_update_copypolicy_state_record(JCR* jcr, B_DB* db, COPYPOLICY_DBR* cp); // stores Enabled alone
bool db_delete_copypolicy_record(JCR* jcr, B_DB* db, COPYPOLICY_DBR* cp);
bool db_list_all_copypolicy_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId);

// Reads the schedule of the policy into a new pool buffer `Schedule`. False when there is no such policy or it has no
// schedule; then there is no buffer.
bool db_find_backuppolicy_schedule_by_name(JCR* jcr, B_DB* db, BACKUPPOLICY_DBR* bp, const char* name);

// Stores when the policy runs next. The texts end at their length or at a NUL before it.
bool db_update_backuppolicy_next_runtime(JCR* jcr, B_DB* db, const char* name, int name_len, const char* next_run,
                                         int next_run_len);
