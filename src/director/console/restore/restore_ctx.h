// What a restore is to read: the selection that a restore command builds up, and the bootstrap records made from it.
#pragma once

#include <cstdio>
#include <map>
#include <string>
#include <string_view>

#include "director/job/job_record.h"
#include "lib/core/types.h"

struct UAContext;

struct RBSR_RANGE { // wanted file indexes; the ranges of a record are sorted and don't touch
    RBSR_RANGE* next;
    int32_t first;
    int32_t last;
};

// Bootstrap record of one job.
struct RBSR {
    RBSR* next;
    JobId_t JobId; // 0 while the head of a chain is still empty
    uint32_t VolSessionId;
    uint32_t VolSessionTime;
    int32_t NumVolParams;
    VOL_PARAMS* VolParams; // the job's volume stretches, owned
    RBSR_RANGE* FileIndexes;
    char* fileregex;
    // Files that are read only for the data of a hard link, by their index, with the full name of that link: the client
    // gives it to them in place of their own, which nobody has chosen. Empty: it was chosen as well. Null: none.
    std::map<int32_t, std::string>* linked_data;
    RBSR* last_record; // head only: where the previous add_findex ended
    RBSR_RANGE* last_range;
};

// What one restore reads. Restore commands have their own, a RestoreSelection (restore_select.h); jobs fill in what they need.
struct RESTORE_CTX {
    JobId_t JobId;
    uint32_t TotalFiles;
    char ClientName[MAX_NAME_LENGTH]; // whose backup it is
    char MediaType[MAX_NAME_LENGTH];  // set when the command names another storage than the volume's
    POOLMEM* JobIds;
    POOLMEM* BaseJobIds;
    STORE* store;
    JOB* restore_job;
    POOL* pool;
    int restore_jobs;
    uint32_t selected_files;
    char* comment;
    char* where;
    char* RegexWhere;
    char* replace;
    RBSR* bsr;
    POOLMEM* query;
    bool all;      // every file is marked from the start
    bool is_typed; // an operator enters one name after the other, and sees at once which of them no backup has
};

// --- Bootstrap records (job/bsr.cc) ---------------------------------------------------------------------------------
RBSR* new_bsr();
void free_bsr(RBSR* bsr);
void add_findex(RBSR* bsr, uint32_t JobId, int32_t findex);
void add_findex_all(RBSR* bsr, uint32_t JobId);
// The first link counts, unless the file itself was chosen: then `link` is empty.
void add_linked_data(RBSR* bsr, uint32_t JobId, int32_t findex, const std::string& link);
bool complete_bsr(UAContext* ua, RBSR* bsr); // session ids and volume stretches from the catalog

// --- Bootstrap files (job/bsr_file.cc) ------------------------------------------------------------------------------
// The number of files, 0: nothing or an error. Those that no volume has are noted in the session's record
// (job/restore_check.h).
uint32_t write_bsr_file(UAContext* ua, RESTORE_CTX& rx);
uint32_t write_cloud_bsr_file(UAContext* ua, RESTORE_CTX& rx, const char* list);

// Takes the first name out of a list in which ';' ends each. In a full path a ';' stands for itself unless another full
// path or the end of the list follows.
std::string_view next_listed_name(std::string_view& list);

void display_bsr_info(UAContext* ua, RESTORE_CTX& rx);
uint32_t print_bsr(UAContext* ua, RESTORE_CTX& rx, FILE* file = stdout);

// --- The storage to read from (console/restore/restore_select.cc) ---------------------------------------------------

// Leaves in rx.store, unless there is one, the storage of that name or one for the media type, which the session may be asked
// for. A storage that the command names takes its place.
void find_storage_resource(UAContext* ua, RESTORE_CTX& rx, const char* Storage, const char* MediaType);
