// One record for each kind of catalog row that jobs work with: jobs, files, volumes, pools, clients and the like. They
// are plain data, all zero and empty when they are made. Texts are cut to their size, names keep 127 characters. The
// rows of the management tables have headers of their own.
//
// An id of 0 asks a read operation to find the row by its name. A time is in seconds since the epoch, 0 for none; its
// text as the catalog gave it ("%Y-%m-%d %H:%M:%S", the director's local time) stands beside it in the field that
// begins with 'c'. Letters (types, levels, statuses) are the codes of lib/core/types.h.
#pragma once

#include "lib/core/times.h"
#include "lib/core/types.h"

inline constexpr int MAX_LSTAT_LENGTH = 256; // encoded attributes, with their NUL
inline constexpr int MAX_DIGEST_LENGTH = 87; // the longest digest (SHA-512) has 86 characters

inline constexpr utime_t LAST_DATE = 253402128000; // in 9999: columns take no later time

// A row of Job.
struct JOB_DBR {
    JobId_t JobId = 0;
    int32_t UserId = 0;              // the management user who owns the job
    char Job[MAX_NAME_LENGTH] = {};  // unique name
    char Name[MAX_NAME_LENGTH] = {}; // name of the Job resource
    int JobType = 0;                 // column Type
    int AgentType = 0;
    int JobLevel = 0; // column Level
    int JobStatus = 0;
    DBId_t ClientId = 0;
    char ClientName[MAX_NAME_LENGTH] = {}; // only the management lists fill it and filter by it
    DBId_t PoolId = 0;
    char PoolName[MAX_NAME_LENGTH] = {}; // as ClientName
    DBId_t FileSetId = 0;
    JobId_t PriorJobId = 0; // the job that a copy or migration was made from
    utime_t SchedTime = 0;
    utime_t StartTime = 0;
    utime_t EndTime = 0;
    utime_t RealEndTime = 0;
    uint64 JobTDate =
        0; // the job's time stamp: when it ended, but later than the client's other backups (cats/client_state.h)
    uint32_t VolSessionId = 0;
    uint32_t VolSessionTime = 0;
    uint32_t JobFiles = 0;
    uint32_t JobErrors = 0;
    uint32_t JobMissingFiles = 0;
    uint64 JobBytes = 0;
    uint64 ReadBytes = 0;
    int32_t PurgedFiles = 0;
    int32_t HasBase = 0;
    int32_t BackupLocation = 0; // where the data lies: 0 disk, 1 tape, 2 OSS cloud, 3 S3 cloud
    uint32_t FirstIndex = 0;    // file indexes seen so far; kept by the director, not stored
    uint32_t LastIndex = 0;
    uint32_t FileIndex = 0; // the file that a verify of volumes looks up (cats/files.h)
    char cSchedTime[MAX_TIME_LENGTH] = {};
    char cStartTime[MAX_TIME_LENGTH] = {};
    char cEndTime[MAX_TIME_LENGTH] = {};
    char cRealEndTime[MAX_TIME_LENGTH] = {};
    int32_t limit = 0; // most rows of a list; below 1: all
};

// A row of JobMedia: one stretch of a volume that a job wrote. Its running number is given by the create operation.
struct JOBMEDIA_DBR {
    DBId_t JobMediaId = 0;
    JobId_t JobId = 0;
    DBId_t MediaId = 0;
    uint32_t FirstIndex = 0;
    uint32_t LastIndex = 0;
    uint32_t StartFile = 0;
    uint32_t EndFile = 0;
    uint32_t StartBlock = 0;
    uint32_t EndBlock = 0;
};

// The same stretch as a bootstrap record needs it.
struct VOL_PARAMS {
    char VolumeName[MAX_NAME_LENGTH] = {};
    char MediaType[MAX_NAME_LENGTH] = {};
    char Storage[MAX_NAME_LENGTH] = {}; // empty when none is recorded
    uint32_t FirstIndex = 0;
    uint32_t LastIndex = 0;
    int32_t Slot = 0;
    uint64 StartAddr = 0; // file number in the high 32 bits, block number in the low ones
    uint64 EndAddr = 0;
    int32_t InChanger = 0;
};

// One file on its way into the catalog. The texts belong to the caller and must live until the call returns.
struct ATTR_DBR {
    char* fname = nullptr; // full name; a folder's ends with '/'
    char* attr = nullptr;  // encoded attributes
    uint32_t FileIndex = 0;
    uint32_t Stream = 0;   // 1 or 5
    uint32_t FileType = 0; // 24: supplied by a base job
    uint32_t DeltaSeq = 0;
    JobId_t JobId = 0;
    DBId_t PathId = 0; // the three ids are set when the rows are made (cats/files.h)
    DBId_t FilenameId = 0;
    uint64 FileId = 0;
    char* Digest = nullptr; // null or empty: none
    int32_t DigestType = 0;
};

// A row of File, read back.
struct FILE_DBR {
    uint64 FileId = 0;
    uint32_t FileIndex = 0;
    JobId_t JobId = 0;
    DBId_t FilenameId = 0;
    DBId_t PathId = 0;
    char LStat[MAX_LSTAT_LENGTH] = {};
    char Digest[MAX_DIGEST_LENGTH] = {}; // "0": none
};

// A row of RestoreObject. The texts and the data belong to the caller.
struct ROBJECT_DBR {
    char* object_name = nullptr;
    char* object = nullptr; // object_len bytes
    char* plugin_name = nullptr;
    int32_t object_len = 0;
    int32_t object_full_len = 0; // before compression
    int32_t object_index = 0;
    int32_t object_compression = 0;
    int32_t FileIndex = 0;
    int32_t object_type = 0;
    JobId_t JobId = 0;
    DBId_t RestoreObjectId = 0;
};

// A row of Media: a volume.
struct MEDIA_DBR {
    DBId_t MediaId = 0;
    uint32_t UserId = 0;
    char VolumeName[MAX_NAME_LENGTH] = {};
    char MediaType[MAX_NAME_LENGTH] = {};
    DBId_t MediaTypeId = 0; // only the management lists read it
    DBId_t PoolId = 0;
    char PoolName[MAX_NAME_LENGTH] = {}; // only the management lists fill it and filter by it
    utime_t FirstWritten = 0;
    utime_t LastWritten = 0;
    utime_t LabelDate = 0;
    utime_t InitialWrite = 0;
    int32_t LabelType = 0;
    uint32_t VolJobs = 0;
    uint32_t VolFiles = 0;
    uint32_t VolBlocks = 0;
    uint32_t VolMounts = 0;
    uint32_t VolErrors = 0;
    uint32_t VolWrites = 0;
    uint64 VolBytes = 0;
    int32_t VolParts = 0;
    uint64 MaxVolBytes = 0;
    uint64 VolCapacityBytes = 0;
    int64 VolReadTime = 0;
    int64 VolWriteTime = 0;
    uint64 VolRetention = 0; // seconds
    uint64 VolUseDuration = 0;
    int32_t ActionOnPurge = 0;
    uint32_t MaxVolJobs = 0;
    uint32_t MaxVolFiles = 0;
    int32_t Recycle = 0;
    int32_t Slot = 0; // 0: none
    int32_t Enabled = 0;
    int32_t InChanger = 0;
    int32_t MediaAddressing = 0; // only the management lists read it
    DBId_t StorageId = 0;
    char StorageName[MAX_NAME_LENGTH] = {};   // as PoolName
    char StorageServer[MAX_NAME_LENGTH] = {}; // as PoolName
    uint32_t EndFile = 0;                     // the end of what has been written
    uint32_t EndBlock = 0;
    uint32_t RecycleCount = 0;
    char VolStatus[20] = {};
    DBId_t DeviceId = 0;
    DBId_t LocationId = 0;
    DBId_t ScratchPoolId = 0;
    DBId_t RecyclePoolId = 0;
    char cFirstWritten[MAX_TIME_LENGTH] = {};
    char cLastWritten[MAX_TIME_LENGTH] = {};
    char cLabelDate[MAX_TIME_LENGTH] = {};
    char cVolReadTime[MAX_TIME_LENGTH] = {};
    char cVolWriteTime[MAX_TIME_LENGTH] = {};
    char cInitialWrite[MAX_TIME_LENGTH] = {};
    char Barcode[MAX_NAME_LENGTH] = {};
    bool set_first_written = false; // asks the update to store FirstWritten
    bool set_label_date = false;    // asks create and update to store LabelDate
};

// A row of Pool.
struct POOL_DBR {
    DBId_t PoolId = 0;
    char Name[MAX_NAME_LENGTH] = {};
    uint32_t NumVols = 0;
    uint32_t MaxVols = 0;
    int32_t LabelType = 0;
    int32_t UseOnce = 0;
    int32_t UseCatalog = 0;
    int32_t AcceptAnyVolume = 0;
    int32_t AutoPrune = 0;
    int32_t Recycle = 0;
    int32_t ActionOnPurge = 0;
    uint64 VolRetention = 0; // seconds
    uint64 VolUseDuration = 0;
    uint32_t MaxVolJobs = 0;
    uint32_t MaxVolFiles = 0;
    uint64 MaxVolBytes = 0;
    DBId_t RecyclePoolId = 0;
    DBId_t ScratchPoolId = 0;
    char PoolType[MAX_NAME_LENGTH] = {};
    char LabelFormat[MAX_NAME_LENGTH] = {};
};

struct STORAGE_DBR {
    DBId_t StorageId = 0;
    char Name[MAX_NAME_LENGTH] = {};
    int32_t AutoChanger = 0;
    bool created = false; // the last create call inserted the row
};

struct DEVICE_DBR {
    DBId_t DeviceId = 0;
    char Name[MAX_NAME_LENGTH] = {};
    DBId_t MediaTypeId = 0;
    DBId_t StorageId = 0;
};

struct MEDIATYPE_DBR {
    DBId_t MediaTypeId = 0;
    char MediaType[MAX_NAME_LENGTH] = {};
    int32_t ReadOnly = 0;
};

struct CLIENT_DBR {
    DBId_t ClientId = 0;
    int32_t AutoPrune = 0;
    uint64 FileRetention = 0; // seconds
    uint64 JobRetention = 0;
    char Name[MAX_NAME_LENGTH] = {};
    char Uname[256] = {}; // the client's description of its system
};

// A row of FileSet: one for each definition that a file set of this name ever had, told apart by its digest.
struct FILESET_DBR {
    DBId_t FileSetId = 0;
    char FileSet[MAX_NAME_LENGTH] = {};
    char MD5[50] = {};
    utime_t CreateTime = 0;
    char cCreateTime[MAX_TIME_LENGTH] = {};
    bool created = false; // the last create call inserted the row
};

struct COUNTER_DBR {
    char Counter[MAX_NAME_LENGTH] = {};
    int32_t MinValue = 0;
    int32_t MaxValue = 0;
    int32_t CurrentValue = 0;
    char WrapCounter[MAX_NAME_LENGTH] = {}; // the counter that is stepped when this one wraps; empty: none
};
