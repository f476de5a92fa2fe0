// The data movers: what carries records between a connection and a device. The append mover takes a backup's records
// from the file daemon; the record reader walks the volumes of a restore, copy or virtual full and hands its records to
// a callback; the read mover sends them to the peer. They run on the job's thread.
#pragma once

#include "lib/core/types.h"
#include "storage/volume/label.h"
#include "storage/volume/record.h"

struct SD_JCR;

// --- Writing (append.cc) --------------------------------------------------------------------------------------------

// Stores everything that the peer on jcr->file_bsock sends. False: the job has been told why and its status is set.
bool do_append_data(SD_JCR* jcr);

// The steps of a session on a volume, for whatever its records come from: the spools and the start label; the end
// label, the last block and the data spool; the attributes that wait for the session to be whole. `ok`: nothing has
// failed so far. False: something has; the job has been told and its status is set.
bool begin_session(SD_JCR* jcr, DCR* dcr);
bool finish_session(SD_JCR* jcr, DCR* dcr, bool ok);
bool hand_over_attributes(SD_JCR* jcr, bool ok);

// Sends a record that carries attributes to the director's catalog; does nothing for any other.
bool send_attrs_to_dir(SD_JCR* jcr, DEV_RECORD* record);
void report_transfer_rate(SD_JCR* jcr); // elapsed time and speed since jcr->run_time, as a job message

// --- Reading (restore/read_records.cc, read.cc) ---------------------------------------------------------------------

using RecordCallback = bool(DCR* dcr, DEV_RECORD* record); // false stops the reading
using MountCallback = bool(DCR* dcr);                      // mounts the next volume; false: there is none

// Walks the job's volumes and hands each wanted record and each label record to `record_callback`. False: something
// stopped the job, which has been told. With jcr->read_incomplete all went on, but something is missing or damaged.
bool read_records(DCR* dcr, RecordCallback* record_callback, MountCallback* mount_callback);
void position_to_first_file(SD_JCR* jcr, DCR* dcr);
bool try_repositioning(SD_JCR* jcr, DEV_RECORD* record, DCR* dcr); // true: leave this volume
void handle_session_record(DEVICE* dev, DEV_RECORD* record, Session_Label* label);
const char* rec_state_bits_to_str(const DEV_RECORD* record); // in one static buffer, for debug lines

// Sends all that the job reads to the peer on jcr->file_bsock; releases the device.
bool do_read_data(SD_JCR* jcr);
RecordCallback read_record_cb; // to a file daemon
RecordCallback mac_record_cb;  // copy and migration: to another storage daemon, as a file daemon would send

// --- From volume to volume (vbackup.cc) -----------------------------------------------------------------------------

bool do_vbackup(SD_JCR* jcr);
