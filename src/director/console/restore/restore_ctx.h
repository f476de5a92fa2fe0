// What one restore command has chosen so far.
#pragma once

#include "director/job/bootstrap.h"

// Restore commands have their own, a RestoreSelection (restore_select.h).
struct RESTORE_CTX : BootstrapRequest {
    JobId_t JobId;
    uint32_t TotalFiles;
    char ClientName[MAX_NAME_LENGTH]; // whose backup it is
    POOLMEM* BaseJobIds;
    JOB* restore_job;
    POOL* pool;
    int restore_jobs;
    uint32_t selected_files;
    char* comment;
    char* where;
    char* RegexWhere;
    char* replace;
    POOLMEM* query;
    bool all;      // every file is marked from the start
    bool is_typed; // an operator enters one name after the other, and sees at once which of them no backup has
};
