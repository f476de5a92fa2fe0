// Labels: the records that say which volume this is and which job a session belongs to. The volume label is the first
// record of a volume; a start and an end label bracket each job's session.
//
// The data of a label record, at most 1024 bytes: texts with their NUL, words big-endian. Version 11, which is written:
//
//   volume label   Id, VerNum, LabelBTime, WriteBTime, 0.0, 0.0, VolName, PrevVolName, PoolName, PoolType, MediaType,
//                  HostName, LabelProgram, ProgramVersion, ProgramBuildDate
//   session label  Id, VerNum, JobId, WriteBTime, 0.0, PoolName, PoolType, JobName, ClientName, Job, FileSetName,
//                  JobType, JobLevel, FileSetMD5; end of session also: JobFiles, JobBytes (8 bytes), StartBlock,
//                  EndBlock, StartFile, EndFile, JobErrors, JobStatus
//
// Versions 9 and 10 are read: dates are pairs of doubles instead of times, and fields are missing (label_record.cc).
#pragma once

#include "lib/core/types.h"
#include "storage/volume/record.h"

inline constexpr char LABEL_ID[] = "Dozuze 1.0 immortal\n";
inline constexpr char OLD_LABEL_ID[] = "Dozuze 0.9 mortal\n";
inline constexpr uint32_t LABEL_VERSION = 11;
inline constexpr int32_t MAX_LABEL_DATA = 1024;

// What read_dev_volume_label and read_ansi_ibm_label return.
enum VolumeLabelStatus : int {
    VOL_OK = 2,
    VOL_NO_LABEL = 3,   // no readable label
    VOL_IO_ERROR = 4,   // the device could not be opened or read
    VOL_NAME_ERROR = 5, // another volume, or the volume could not be reserved
    VOL_VERSION_ERROR = 7,
    VOL_LABEL_ERROR = 8, // not a volume label
    VOL_NO_MEDIA = 9,
};

enum LabelType : int32_t { LABELTYPE_OWN = 0, LABELTYPE_ANSI = 1, LABELTYPE_IBM = 2 };

// The label of the volume in a device (DEVICE::VolHdr).
struct Volume_Label {
    int32_t LabelType;  // PRE_LABEL or VOL_LABEL; on the medium it is the record's file index
    uint32_t LabelSize; // data length of the label last read
    char Id[32];
    uint32_t VerNum;
    double LabelDate, LabelTime; // versions up to 10
    btime_t LabelBTime;          // when the volume was labelled
    btime_t WriteBTime;          // when the label was last built
    double WriteDate, WriteTime;
    char VolName[MAX_NAME_LENGTH];
    char PrevVolName[MAX_NAME_LENGTH]; // the volume that the job wrote before this one
    char PoolName[MAX_NAME_LENGTH];
    char PoolType[MAX_NAME_LENGTH];
    char MediaType[MAX_NAME_LENGTH];
    char HostName[MAX_NAME_LENGTH];
    char LabelProgram[50];
    char ProgramVersion[50];
    char ProgramBuildDate[50];
};

// One session label as read back.
struct Session_Label {
    char Id[32];
    uint32_t VerNum;
    uint32_t JobId;
    btime_t WriteBTime;
    double WriteDate, WriteTime;
    char PoolName[MAX_NAME_LENGTH];
    char PoolType[MAX_NAME_LENGTH];
    char JobName[MAX_NAME_LENGTH];
    char ClientName[MAX_NAME_LENGTH];
    char Job[MAX_NAME_LENGTH];
    char FileSetName[MAX_NAME_LENGTH];
    char FileSetMD5[MAX_NAME_LENGTH];
    uint32_t JobType;
    uint32_t JobLevel;
    uint32_t JobFiles; // from here on: end of session only
    uint64 JobBytes;
    uint32_t StartBlock, EndBlock, StartFile, EndFile;
    uint32_t JobErrors;
    uint32_t JobStatus;
};

// --- Label records (label_record.cc) --------------------------------------------------------------------------------

// Fills dev->VolHdr for a volume about to be labelled and marks the device labelled.
void create_volume_header(DEVICE* dev, const char* VolName, const char* PoolName);
// Builds the record of dev->VolHdr; copies the volume's name into the DCR.
void create_volume_label_record(DCR* dcr, DEVICE* dev, DEV_RECORD* record);
// Reads a volume label record into dev->VolHdr. False: it is none, and dev->errmsg says so. Id and version are not
// judged here.
bool unser_volume_label(DEVICE* dev, DEV_RECORD* record);
void create_session_label(DCR* dcr, DEV_RECORD* record, int kind); // the caller sets FileIndex
bool unser_session_label(Session_Label* label, DEV_RECORD* record);
void dump_volume_label(DEVICE* dev);
// Print what a label record holds, for whoever looks into a volume: from a debugger, or with a program of his own.
void dump_session_label(DEV_RECORD* record, const char* type);
void dump_label_record(DEVICE* dev, DEV_RECORD* record, bool verbose);

// --- Labels on a device (label.cc) ----------------------------------------------------------------------------------
// The caller owns the device: it holds its mutex or has it blocked.

// Reads and checks the label of the medium in the DCR's device (opens it when needed) and reserves the volume for the
// job. dcr->VolumeName is the volume wanted; empty or beginning with "*" takes any. Returns a VolumeLabelStatus; the
// reason of a failure is in the job's errmsg.
int read_dev_volume_label(DCR* dcr);
// Whether the tape, on which no label was found, may get one without `relabel`: a blank one, and for an operator also one
// with data of other programs. What can't be read, or has blocks of volumes, may be the only copy of something. The reason
// is in dev->errmsg. True for other devices.
bool may_label_tape(DCR* dcr);
// Labels the medium as a new volume of the pool, and reserves it. A disk volume that holds anything is only labelled with
// `relabel`, which empties it first. The reason of a failure is in the job's errmsg.
bool write_new_volume_label_to_dev(DCR* dcr, const char* VolName, const char* PoolName, bool relabel);
bool write_volume_label_to_block(DCR* dcr);   // empties the DCR's block first
bool write_session_label(DCR* dcr, int kind); // SOS_LABEL or EOS_LABEL, never split over two blocks

// --- ANSI and IBM labels (ansi_label.cc): on tapes only -------------------------------------------------------------

enum AnsiLabelKind : int { ANSI_WRITE_VOLUME = 0, ANSI_WRITE_EOF = 1, ANSI_WRITE_EOV = 2 };
// Reads the group at the beginning of a tape and leaves it behind its end. VOL_OK at once off tape. The reason of
// anything else is in the job's errmsg.
int read_ansi_ibm_label(DCR* dcr);
// True at once where the volume has the system's own labels alone, and off tape. A failure fails the job.
bool write_ansi_ibm_labels(DCR* dcr, int kind, const char* VolName);
bool same_label_names(const char* name, const char* serial);            // a serial has 6 characters, blanks at the end
char* ansi_date(time_t when, char* buffer);                             // 0: now; `buffer` holds 10 bytes; returns it
void ascii_to_ebcdic(char* destination, const char* source, int count); // both also in place
void ebcdic_to_ascii(char* destination, const char* source, int count);
