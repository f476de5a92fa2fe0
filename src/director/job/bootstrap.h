// What is to be read from volumes: bootstrap records say it in memory, bootstrap files tell it to storage daemons. Restore
// commands and the jobs that read volumes collect their choice in a chain of records, complete it from the catalog and
// write it down.
#pragma once

#include <cstdio>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "director/job/files.h"
#include "director/job/job_record.h"
#include "director/job/linked_data.h"
#include "lib/core/index_ranges.h"

struct UAContext;

// --- Records (bsr.cc) -----------------------------------------------------------------------------------------------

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

// A file in its backup job.
struct SavedFile {
    JobId_t JobId;
    int32_t FileIndex;
    auto operator<=>(const SavedFile&) const = default;
};

RBSR* new_bsr();
RBSR_RANGE* new_findex(); // empty, for a record's FileIndexes
void free_bsr(RBSR* bsr);
void add_findex(RBSR* bsr, uint32_t JobId, int32_t findex); // quick for indexes that come in order
void add_chosen(RBSR* bsr, std::vector<SavedFile> files);   // many, in any order
void add_findex_all(RBSR* bsr, uint32_t JobId);
// What the jobs took over from these base jobs; the rest of them is none of theirs. False: see db_strerror.
bool add_base_files(B_DB* db, RBSR* bsr, const char* jobs, const char* bases);
// The first link counts, unless the file itself was chosen: then `link` is empty.
void add_linked_data(RBSR* bsr, uint32_t JobId, int32_t findex, const std::string& link);
bool complete_bsr(UAContext* ua, RBSR* bsr); // session ids and volume stretches from the catalog

// --- Files (bsr_file.cc) --------------------------------------------------------------------------------------------

struct BootstrapRequest {
    POOLMEM* JobIds; // in the order in which they are to be read; null or empty: that of the chain
    RBSR* bsr;
    STORE* store;                    // null: find_storage_resource chooses it
    char MediaType[MAX_NAME_LENGTH]; // set when a command names another storage than the volume's
    bool failed;                     // write_bsr_file gave 0 because the file or the catalog failed
};

// The number of files, 0: nothing or an error. Those that no volume has are noted in the session's record
// (restore_check.h).
uint32_t write_bsr_file(UAContext* ua, BootstrapRequest& request);

// What the director needs to know of a bootstrap file. Persons write some of them, in any way that storage daemons
// understand.
struct BootstrapFile {
    struct StorageLine {
        int32_t number; // from 1
        std::string Storage;
    };
    std::vector<StorageLine> storages;
    // Conditions for rows of Job, of which each job that is read meets one
    std::set<std::string> jobs;
    // The files that a restore command has chosen, by the time and the id of their session. Of a block that a person
    // wrote, or that chooses by names, nobody knows how many there should be.
    std::map<std::pair<uint32_t, uint32_t>, IndexRanges> files;
    std::vector<LinkedData> linked_data;
};
// Reads jcr->RestoreBootstrap. Nothing: the job has failed and has a message.
std::optional<BootstrapFile> read_bsr_file(DirJcr* jcr);

// For a backup in a bucket: a line for each name, which a list may hold (next_listed_name). The number of names.
uint32_t write_cloud_bsr_file(UAContext* ua, BootstrapRequest& request, const char* list);
uint32_t write_cloud_bsr_file(UAContext* ua, BootstrapRequest& request, const std::vector<std::string>& names);
std::optional<std::vector<std::string>> read_cloud_bsr_file(DirJcr* jcr); // as read_bsr_file

// Takes the first name out of a list in which ';' ends each. In a full path a ';' stands for itself unless another full
// path or the end of the list follows.
std::string_view next_listed_name(std::string_view& list);

void display_bsr_info(UAContext* ua, BootstrapRequest& request);
uint32_t print_bsr(UAContext* ua, BootstrapRequest& request, FILE* file = stdout);

// Writes the file that reads all of the job previous_jr: the number of files, 0 none, -1 failed.
int create_restore_bootstrap_file(DirJcr* jcr);

// jcr->RestoreBootstrap for reading. Null: the job has failed and has a message.
File open_bootstrap_file(DirJcr* jcr);

// --- The storage to read from (console/restore/restore_select.cc) ---------------------------------------------------

// Leaves in `store`, unless there is one, the storage of that name or one for the media type, which the session may be asked
// for. A storage that the command names takes its place.
void find_storage_resource(UAContext* ua, BootstrapRequest& request, const char* Storage, const char* MediaType);

// --- The way back without a catalog (write_bootstrap.cc) ------------------------------------------------------------

// Writes where the client's newest state lies into the file, or sends it to the program, that the WriteBootstrap of a good
// backup's Job names. A failure turns the job's status to 'E'.
void update_bootstrap_file(DirJcr* jcr);
extern int bootstrap_program_seconds; // that such a program may take
