// The director's job control record, for jobs and for the control records of consoles, run scripts and the job monitor.
// Created with new_dir_jcr, filled by set_jcr_defaults, owned by the job queue while it runs.
#pragma once

#include "cats/cats.h"
#include "director/config/generation.h"
#include "director/config/resources.h"
#include "lib/core/types.h"
#include "lib/job/jcr.h"

enum BackupLocation : int32_t { LOCATION_DISK = 0, LOCATION_TAPE = 1, LOCATION_OSS = 2, LOCATION_S3 = 3 };

// Such a backup has an object for each file, and no volumes.
inline bool is_bucket(int32_t location) {
    return location == LOCATION_OSS || location == LOCATION_S3;
}

// Fixed text that stands for a storage key where none was made (control records, the first job command). It is no
// secret: a daemon never accepts a data connection with it.
inline constexpr char PLACEHOLDER_KEY[] = "dummy";

struct RestoreCheck; // director/job/restore_check.h

struct DirJcr : JCR {
    ConfigGeneration* config; // pinned by new_dir_jcr until the last step of the release
    int32_t BackupLocation;
    uint32_t CloudVolSessionId;
    uint32_t CloudVolSessionTime;

    // The thread that serves the storage daemon; `term_mutex` guards its two fields and is held to signal `term_wait`.
    pthread_t SD_msg_chan;
    pthread_mutex_t term_mutex;
    pthread_cond_t term_wait; // broadcast when the thread ends
    bool SD_msg_chan_started;
    bool term_wait_inited;

    JOB* job;
    JOB* verify_job;
    alist* rstorage; // read-storage candidates; the list is owned, its items aren't
    STORE* rstore;   // the one selected
    alist* wstorage;
    STORE* wstore;
    CLIENT* client;
    POOL* pool;
    POOL* next_pool;
    POOL* rpool;
    POOL* full_pool;
    POOL* inc_pool;
    POOL* diff_pool;
    FILESET* fileset;
    CAT* catalog;
    MSGS* messages;
    Shared<uint32_t> SDJobFiles; // what the storage daemon counted
    Shared<uint64> SDJobBytes;
    Shared<uint32_t> SDErrors;
    Shared<int32_t> SDJobStatus;
    Shared<int32_t> FDJobStatus;
    uint64 client_text; // bytes of the client's messages
    uint32_t left_out_messages;
    uint32_t ExpectedFiles;
    uint64 ExpectedBytes;     // known only of restores that a program started
    uint32_t MediaId;         // last volume handed to the storage daemon
    uint32_t written_MediaId; // the last one that it was given to write to
    uint32_t ended_MediaId;   // the same, before the storage daemon began to ask for the next one
    uint32_t purged_MediaId;  // the last one that was purged to give it room,
    uint64 purged_bytes;      // and how much was on it
    uint32_t FileIndex;       // of the attribute record being received
    utime_t MaxRunSchedTime;
    POOLMEM* fname;
    POOLMEM* media_type;
    JOB_DBR jr;                  // the job's own catalog row
    JOB_DBR previous_jr;         // row of the job that a copy, migration, verify or virtual full reads
    RestoreCheck* restore_check; // of a restore, or of the console that prepares one; null: nothing is noted
    // The jobs that a virtual full reads, as a list; JobIds has those that it was asked for. Both under the record's lock.
    POOLMEM* source_jobs;
    DirJcr* wjcr; // copy and migration: the writing half, owned by the reading one
    char FSCreateTime[MAX_TIME_LENGTH];
    char since[MAX_TIME_LENGTH];
    char PrevJob[MAX_NAME_LENGTH];
    uint32_t TargetJobId;
    POOLMEM* client_uname;
    POOLMEM* pool_source; // texts naming where each choice came from
    POOLMEM* next_pool_source;
    POOLMEM* rpool_source;
    POOLMEM* rstore_source;
    POOLMEM* wstore_source;
    POOLMEM* catalog_source;
    int32_t replace;
    uint32_t NumVols;
    int32_t reschedule_count;
    int32_t FDVersion;
    int32_t SDVersion;
    int64 spool_size;
    int32_t userid;    // owner; the Job's unless a request names another
    alist* runscripts; // of RUNSCRIPT*: the Job's unless a request brings its own (then owned)
    bool own_runscripts;
    bool is_virtual_full;
    bool IgnoreDuplicateCheck;
    bool spool_data;
    bool limits_held;            // the job holds its counts in the queue
    bool read_slot_held;         // a read slot of the storage whose counts are `read_counts`
    RunningCounts* read_counts;  // the storage may change while the slot is held
    RunningCounts* write_counts; // the same for writing; null: no slot held
    bool fn_printed;
    bool write_part_after_job;
    bool cloned;
    bool unlink_bsr;
    bool VSS;
    bool Encrypt;
    bool skip_time_limits;
    bool keep_auth_key;
    bool accurate_checksum;
    bool run_pool_override;
    bool run_next_pool_override;
    bool run_full_pool_override;
    bool run_inc_pool_override;
    bool run_diff_pool_override;
    bool run_storage_override; // wstorage was chosen for this run: the pool's own doesn't take its place
    Shared<bool> sd_cancel_sent;
    bool alljobid;
    bool sd_client;
    bool is_wjcr;
    bool end_record_missing; // the job has ended, but its row couldn't be told
};

// The director's record of a registered JCR. Every record in this process is one.
inline DirJcr* dir(JCR* jcr) {
    return static_cast<DirJcr*>(jcr);
}

// A new record that pins the current configuration. Release with free_jcr. Who has looked up a Job for it before holds
// the job-start lock from then on.
DirJcr* new_dir_jcr();
// The same with the configuration of another record, whose resource pointers it may take over.
DirJcr* new_dir_jcr(const DirJcr* other);
void dird_free_jcr(JCR* jcr);             // the release hook
void dird_free_jcr_pointers(DirJcr* jcr); // ends the daemon connections and frees what a rerun must not keep

// One choice of storage with the text that names its source.
struct USTORE {
    STORE* store;
    POOLMEM* store_source;
    USTORE();
    ~USTORE();
    USTORE(const USTORE&) = delete;
    USTORE& operator=(const USTORE&) = delete;
};
