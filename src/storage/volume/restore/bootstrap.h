// The bootstrap: which records a reading job wants, on which volumes and where. The director writes it as text, one
// keyword a line; here is its parsed form, the list of volumes made from it, and the match of records against it.
//
// A chain of BSR belongs to one job and its thread. Matching only ever moves `done` from false to true.
#pragma once

#include "lib/core/types.h"
#include "lib/text/bounded_pattern.h"
#include "storage/volume/label.h"
#include "storage/volume/record.h"

struct SD_JCR;

// --- The parsed form ------------------------------------------------------------------------------------------------
// Every list is in file order; an empty one restricts nothing. A single number n is the range n to n.

struct BSR_VOLUME {
    BSR_VOLUME* next;
    char VolumeName[MAX_NAME_LENGTH];
    char MediaType[MAX_NAME_LENGTH];
    char Device[MAX_NAME_LENGTH];
    int32_t Slot;
};
struct BSR_CLIENT {
    BSR_CLIENT* next;
    char ClientName[MAX_NAME_LENGTH];
};
struct BSR_JOB {
    BSR_JOB* next;
    char Job[MAX_NAME_LENGTH];
};
struct BSR_JOBID {
    BSR_JOBID* next;
    uint32_t JobId, JobId2;
};
struct BSR_VOLFILE {
    BSR_VOLFILE* next;
    uint32_t sfile, efile;
    bool done;
};
struct BSR_VOLBLOCK {
    BSR_VOLBLOCK* next;
    uint32_t sblock, eblock;
    bool done;
};
struct BSR_VOLADDR {
    BSR_VOLADDR* next;
    uint64 saddr, eaddr;
    bool done;
};
struct BSR_SESSID {
    BSR_SESSID* next;
    uint32_t sessid, sessid2;
};
struct BSR_SESSTIME {
    BSR_SESSTIME* next;
    uint32_t sesstime;
    bool done;
};
struct BSR_FINDEX {
    BSR_FINDEX* next;
    int32_t findex, findex2;
    bool done;
};
struct BSR_STREAM {
    BSR_STREAM* next;
    int32_t stream;
};
struct BSR_JOBTYPE {
    BSR_JOBTYPE* next;
    uint32_t JobType;
};
struct BSR_JOBLEVEL {
    BSR_JOBLEVEL* next;
    uint32_t JobLevel;
};

struct BsrSearch; // bsr_match.cc

struct BSR {
    BSR* next;
    BSR* prev;
    BSR* root;               // first of the chain
    bool reposition;         // root: something became done, the reader may skip ahead
    bool next_volume_needed; // root: nothing more is wanted on the mounted volume
    bool done;
    bool use_fast_rejection; // root: blocks can be rejected by their header's session
    bool use_positioning;    // root: the reader may seek
    bool skip_file;          // the current file doesn't match `fileregex`
    BSR_VOLUME* volume;
    uint32_t count; // files wanted; 0: not counted
    uint32_t found;
    uint32_t walk;         // the one over the volumes in which it is read; see restore_volumes.cc
    uint32_t current_walk; // root: the one going on
    BSR_VOLFILE* volfile;
    BSR_VOLBLOCK* volblock;
    BSR_VOLADDR* voladdr;
    BSR_SESSTIME* sesstime;
    BSR_SESSID* sessid;
    BSR_JOBID* JobId;
    BSR_JOB* job;
    BSR_CLIENT* client;
    BSR_FINDEX* FileIndex;
    BSR_JOBTYPE* JobType;
    BSR_JOBLEVEL* JobLevel;
    BSR_STREAM* stream;
    char* fileregex;              // owned
    BoundedPattern* fileregex_re; // owned
    ATTR* attr;                   // owned; of the file-name filter
    BSR_FINDEX* next_findex;      // in a list that ascends: the first one that isn't done
    BsrSearch* search;            // root: what keeps the match of a record from walking the whole chain; owned
};

// --- Parser (bsr_parse.cc) ------------------------------------------------------------------------------------------

// Parses the file; `jcr` may be null. Null: it has an error, which the job was told. Free the chain with free_bsr.
BSR* parse_bsr(SD_JCR* jcr, const char* fname);
BSR* new_bsr();
void free_bsr(BSR* bsr);   // this one and all behind it; null is fine
void remove_bsr(BSR* bsr); // unlinks and frees one
void dump_bsr(BSR* bsr, bool recurse);
bool is_positioning_ok(const BSR* bsr);
bool is_fast_rejection_ok(const BSR* bsr);

// --- The volumes to be read (restore_volumes.cc) --------------------------------------------------------------------

// One volume that a job will read.
struct VOL_LIST {
    VOL_LIST* next;
    char VolumeName[MAX_NAME_LENGTH];
    char MediaType[MAX_NAME_LENGTH];
    char Device[MAX_NAME_LENGTH];
    int32_t Slot;
    uint32_t start_file;
    uint32_t walk; // a volume stands in the list once for each walk that needs it
};

// Makes jcr->VolList from the bootstrap, or from the names in the reading DCR when there is none, and enters the
// volumes into the daemon's read list (daemon/reservation/volume_list.h). Divides the bootstrap into walks.
void create_restore_volume_list(SD_JCR* jcr);
void free_restore_volume_list(SD_JCR* jcr); // and takes them off the read list
VOL_LIST* new_restore_volume();
bool add_restore_volume(SD_JCR* jcr, VOL_LIST* volume); // true: taken; false: was there, free it

// --- Matching (bsr_match.cc) ----------------------------------------------------------------------------------------

// 1: the record is wanted; 0: it isn't; -1: everything wanted was read. Without a bootstrap all is wanted.
int match_bsr(BSR* root, DEV_RECORD* record, Volume_Label* volume_label, Session_Label* session_label, SD_JCR* jcr);
// Counts a file for the entry that the record matched; true when that entry has just got its `count`.
bool is_this_bsr_done(BSR* root, DEV_RECORD* record);
// The unfinished entry on the mounted volume that starts first, or null.
BSR* find_next_bsr(BSR* root, DEVICE* dev);
// Lowest address of an entry (0 for null); also as file and block number when both are given.
uint64 get_bsr_start_addr(const BSR* bsr, uint32_t* file = nullptr, uint32_t* block = nullptr);
// Where the data ends that unfinished entries with a count of files name on the volume; 0 when they name none.
uint64 get_bsr_end_addr(const BSR* root, const char* volume);
// The address behind which no unfinished entry wants anything on the volume; UINT64_MAX where that isn't known.
uint64 get_bsr_limit(const BSR* root, const char* volume);
// How many files the bootstrap wants; 0 where it doesn't say.
uint32_t count_wanted_files(const BSR* root);
// False: no entry wants the session of this block.
bool match_bsr_block(const BSR* root, const DEV_BLOCK* block);
void free_bsr_search(BSR* root); // before the chain changes; the next match makes a new one
