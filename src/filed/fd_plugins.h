// The binary interface between the file daemon and its plug-ins: shared objects named "*-plugin.so" that back up and
// restore application data. A plug-in includes this header and applog/ and nothing else of the daemon.
//
// The records are C-compatible with a fixed field order; sizes and versions are checked when a plug-in is loaded, so a
// plug-in built apart from the daemon either fits or is refused.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <cstddef>
#include <cstdint>

#include "lib/process/plugin_records.h"

inline constexpr uint32_t FD_PLUGIN_INTERFACE_VERSION = 12;
#define FD_PLUGIN_MAGIC "*FDPluginData*"

enum bEventType : uint32_t {
    bEventJobStart = 1, // text "JobId=%d Job=%s"
    bEventJobEnd = 2,
    bEventStartBackupJob = 3,
    bEventEndBackupJob = 4,
    bEventStartRestoreJob = 5,
    bEventEndRestoreJob = 6,
    bEventStartVerifyJob = 7,
    bEventEndVerifyJob = 8,
    bEventBackupCommand = 9, // the command text; only to the plug-in that it names, like the next two
    bEventRestoreCommand = 10,
    bEventEstimateCommand = 11,
    bEventLevel = 12, // the level letter, in the pointer itself
    bEventSince = 13, // seconds, in the pointer itself
    bEventCancelCommand = 14,
    bEventVssBackupAddComponents = 15,
    bEventVssRestoreLoadComponentMetadata = 16,
    bEventVssRestoreSetComponentsSelected = 17,
    bEventRestoreObject = 18, // restore_object_pkt, or null when the objects end
    bEventEndFileSet = 19,
    bEventPluginCommand = 20,
    bEventVssBeforeCloseRestore = 21,
    bEventVssPrepareSnapshot = 22,
    bEventOptionPlugin = 23,     // the plug-in options of a restore
    bEventHandleBackupFile = 24, // save_pkt
    bEventComponentInfo = 25,
};

enum bVariable : int32_t {
    bVarJobId = 1,
    bVarFDName = 2,
    bVarLevel = 3,
    bVarType = 4,
    bVarClient = 5,
    bVarJobName = 6,
    bVarJobStatus = 7,
    bVarSinceTime = 8,
    bVarAccurate = 9,
    bVarFileSeen = 10,
    bVarVssObject = 11,
    bVarVssDllHandle = 12,
    bVarWorkingDir = 13,
    bVarWhere = 14,
    bVarRegexWhere = 15,
    bVarExePath = 16,
    bVarVersion = 17,
    bVarDistName = 18,
    bVarBEEF = 19,
    bVarPrevJobName = 20,
    bVarPrefixLinks = 21,
    bVarParentJobId = 22,
    bVarIsInCatalog = 23, // int; for freePlugin of a backup: waits until the director has noted its end, or won't
};

enum pVariable : int32_t { pVarName = 1, pVarDescription = 2 };

enum PluginIo : int32_t { IO_OPEN = 1, IO_READ = 2, IO_WRITE = 3, IO_CLOSE = 4, IO_SEEK = 5 };

// create_status of restore_pkt: the results of create_file (findlib/create_file.h), and this one.
inline constexpr int CF_BY_DAEMON = 5; // the daemon creates the file, or sets its attributes

// One file or object of a plug-in backup. The daemon owns it and fills the sizes and `cmd`, the plug-in the rest.
struct save_pkt {
    int32_t pkt_size;
    char* fname;
    char* link;
    struct stat statp;
    int32_t type;   // file type code (findlib/streams.h)
    uint32_t flags; // FO_PLUGIN_PORTABLE, FO_SPARSE_DATA, FO_DELTA_SEQ, FO_KEEP_OFFSETS
    bool no_read;
    bool portable;
    bool accurate_found;
    char* cmd;
    uint32_t delta_seq;
    char* object_name;
    char* object;
    int32_t object_len;
    int32_t index;
    int32_t pkt_end;
};

struct restore_pkt {
    int32_t pkt_size;
    int32_t stream;
    int32_t data_stream;
    int32_t type;
    int32_t file_index;
    int32_t LinkFI;
    uid_t uid;
    struct stat statp;
    const char* attrEx;
    const char* ofname;
    const char* olname;
    const char* where;
    const char* RegexWhere;
    int replace;
    int create_status;
    uint32_t delta_seq;
    int32_t pkt_end;
};

struct io_pkt {
    int32_t pkt_size;
    int32_t func; // PluginIo
    int32_t count;
    int32_t flags;
    mode_t mode;
    char* buf;
    const char* fname;
    int32_t status; // descriptor or byte count, -1 on failure
    int32_t io_errno;
    int32_t lerror;
    int32_t whence;
    int64_t offset;
    bool win32;
    int32_t pkt_end;
};

struct restore_object_pkt {
    int32_t pkt_size;
    char* object_name;
    char* object;
    char* plugin_name;
    int32_t object_type;
    int32_t object_len;
    int32_t object_full_len; // before compression
    int32_t object_index;
    int32_t object_compression;
    int32_t stream;
    uint32_t JobId;
    int32_t pkt_end;
};

extern "C" {

using SendInfoToSock = void(void* socket, const char* text); // sends one reply of a browse request

// What the daemon offers.
struct bFuncs {
    uint32_t size;
    uint32_t version;
    bRC (*registerDozuzeEvents)(bpContext* ctx, ...); // uint32_t event codes, ended by 0
    bRC (*getDozuzeValue)(bpContext* ctx, bVariable var, void* value);
    bRC (*setDozuzeValue)(bpContext* ctx, bVariable var, void* value);
    // A fatal message during a backup ends the plug-in's command. Everything else is still saved, then the job fails.
    bRC (*JobMessage)(bpContext* ctx, const char* file, int line, int type, int64_t mtime, const char* fmt, ...);
    bRC (*DebugMessage)(bpContext* ctx, const char* file, int line, int level, const char* fmt, ...);
    void* (*dozuzeMalloc)(bpContext* ctx, const char* file, int line, size_t size);
    void (*dozuzeFree)(bpContext* ctx, const char* file, int line, void* mem);
    bRC (*AddExclude)(bpContext* ctx, const char* file);
    bRC (*AddInclude)(bpContext* ctx, const char* file);
    bRC (*AddOptions)(bpContext* ctx, const char* opts);
    bRC (*AddRegex)(bpContext* ctx, const char* item, int type);
    bRC (*AddWild)(bpContext* ctx, const char* item, int type);
    bRC (*NewOptions)(bpContext* ctx);
    bRC (*NewInclude)(bpContext* ctx);
    bRC (*NewPreInclude)(bpContext* ctx);
    bRC (*checkChanges)(bpContext* ctx, save_pkt* sp);
    bRC (*AcceptFile)(bpContext* ctx, save_pkt* sp);
    int (*StartScript)(bpContext* ctx, const char* cmdline);
    bool (*check_script_isfinished)();
    bool (*StopScript)(bpContext* ctx);
    bool (*CheckParentJobEnd)(uint32_t JobId);
};

// What a plug-in does. All entries that the daemon calls must be there, checkFile excepted.
struct pFuncs {
    uint32_t size;
    uint32_t version;
    bRC (*newPlugin)(bpContext* ctx);
    bRC (*freePlugin)(bpContext* ctx);
    bRC (*getPluginValue)(bpContext* ctx, pVariable var, void* value);
    bRC (*setPluginValue)(bpContext* ctx, pVariable var, void* value);
    bRC (*handlePluginEvent)(bpContext* ctx, bEvent* event, void* value);
    bRC (*startBackupFile)(bpContext* ctx, save_pkt* sp);
    bRC (*endBackupFile)(bpContext* ctx);
    bRC (*startRestoreFile)(bpContext* ctx, const char* cmd);
    bRC (*endRestoreFile)(bpContext* ctx);
    bRC (*pluginIO)(bpContext* ctx, io_pkt* io);
    bRC (*createFile)(bpContext* ctx, restore_pkt* rp);
    bRC (*setFileAttributes)(bpContext* ctx, restore_pkt* rp);
    bRC (*checkFile)(bpContext* ctx, char* fname);
    bRC (*browse)(bpContext* ctx, SendInfoToSock* reply, void* socket, const char* request);
    bRC (*agentinfo)(bpContext* ctx, int, char*, char**, int*, int*);
};

// Exported by every plug-in.
using loadPlugin_t = bRC(bInfo* binfo, bFuncs* bfuncs, pInfo** pinfo, pFuncs** pfuncs);
using unloadPlugin_t = bRC();
}

#if __SIZEOF_POINTER__ == 8
static_assert(sizeof(pFuncs) == 128 && sizeof(bFuncs) == 176);
#endif
