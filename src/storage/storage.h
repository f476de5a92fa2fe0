// The storage daemon: its job record and what belongs to the whole process.
//
// A connection's first message decides what it is (daemon/dispatch.cc). A director's connection carries one job: its
// thread reserves devices, waits for the file daemon (daemon/session.cc), talks with it (daemon/fd_session.cc) and then moves
// the data. On a volume, what a job writes between two labels is called a session as well (volume/append.cc).
//
// The road of a backup: daemon/session.cc and fd_session.cc, volume/append.cc, record_write.cc and block_io.cc,
// device/. On the way append.cc gives each file's attributes to daemon/catalog_requests.cc, which sends them to the
// director. That of a restore: daemon/session.cc and fd_session.cc, volume/read.cc, which sends what
// volume/restore/read_records.cc finds by way of volume/block_io.cc and record_read.cc. Where the device is a bucket,
// both leave for volume/cloud.
#pragma once

#include "lib/core/list.h"
#include "lib/core/pool.h"
#include "lib/core/types.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "storage/daemon/sd_config.h"
#include "storage/device/dcr.h"
#include "storage/device/device.h"

struct AttributeSpool;
struct BSR;
class RecordLane;
class SentFiles;
struct VirtualFull;
struct VOL_LIST;

// --- The job record -------------------------------------------------------------------------------------------------

// Created with new_jcr<SD_JCR>(stored_free_jcr): all zero, no constructor runs.
struct SD_JCR : JCR, WaitTimers {
    DCR* read_dcr;     // changed under the record's lock; other threads look at both only with it
    DCR* dcr;          // the writing one
    alist* dcrs;       // not owning
    POOLMEM* job_name; // base name of the job
    POOLMEM* fileset_name;
    POOLMEM* fileset_md5;
    char stored_addr[MAX_NAME_LENGTH];
    char client_addr[MAX_NAME_LENGTH];
    VOL_LIST* VolList; // volumes to read (volume/restore/bootstrap.h)
    int32_t NumReadVolumes;
    int32_t CurReadVolume;   // counts from 1
    int32_t NumWriteVolumes; // volumes written to so far
    int32_t label_errors;
    bool next_volume_forced; // the record reader left a volume before its end
    bool read_incomplete;    // it couldn't hand on all that is wanted, or not as it was written
    utime_t last_stat_time;  // rate report of copy and migration
    utime_t stat_interval;
    int32_t FDVersion;
    int32_t SDVersion;
    Shared<bool> session_opened;
    bool spool_attributes;
    bool no_attributes;
    bool spool_data;
    int64 spool_size;
    DIRECTORRES* director;
    alist* append_stores; // of REQSTORE (daemon/reservation/reservation.h); each owns its device names
    alist* read_stores;
    alist* reserve_messages; // refusals of the reservation; under the record's lock
    alist* cloudflist;       // object names to restore, owned
    bool write_part_after_job;
    bool PreferMountedVols;
    bool sd_client;      // the data connection is another storage daemon's, or this one calls it
    bool append_running; // the append mover runs: no second one may start
    BSR* bsr;            // bootstrap
    uint32_t read_VolSessionId, read_VolSessionTime;
    uint32_t read_StartFile, read_EndFile, read_StartBlock, read_EndBlock;
    pthread_cond_t job_start_wait; // the file daemon has come, or the job was cancelled; with the job-start mutex
    POOLMEM* attribute_line;       // start of the message that takes a file's attributes to the director, then the rest
    int32_t attribute_prefix;      // length of that start; 0: not written yet
    SentFiles* sent_files;         // while a restore reads (volume/sent_files.h)
    RecordLane* lane;          // a copy within this daemon reads, and its records go this way (volume/record_lane.h)
    VirtualFull* virtual_full; // while records are copied into a new session (volume/vbackup.cc)
    AttributeSpool* attribute_spool; // null: they go to the director at once (volume/attr_spool.cc)
};

// A job record of this daemon as what it is. Every record here is one.
inline SD_JCR* sd(JCR* jcr) {
    return static_cast<SD_JCR*>(jcr);
}

void stored_free_jcr(JCR* jcr); // the free hook of every record (daemon/session.cc)

// --- The process (daemon/globals.cc) --------------------------------------------------------------------------------

extern STORAGERES* me;   // the one Storage resource; set when the configuration has been checked
extern char* configfile; // owned
extern CONFIG* config;
extern bool forge_on;           // option -p: readers go on past errors
extern uint32_t VolSessionTime; // start of the daemon, stamped on every session
extern void* start_heap;

uint32_t newVolSessionId(); // 1, 2, 3, ...
