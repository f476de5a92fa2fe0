// The file handle of backup and restore. A file that belongs to a command plug-in is served by the plug-in's hooks
// instead of the file system. A handle belongs to one job thread.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include "findlib/streams.h"
#include "lib/core/types.h"

// Header of one stream in the Windows backup format, as it stands in the data (little-endian, 20 bytes):
//   0 dwStreamId (1: file data)   4 dwStreamAttributes   8 Size (64 bits)   16 dwStreamNameSize
struct BWIN32_STREAM_ID {
    int32_t dwStreamId;
    int32_t dwStreamAttributes;
    int64 Size;
    int32_t dwStreamNameSize;
};
inline constexpr int WIN32_STREAM_HEADER_SIZE = 20;

struct PROCESS_WIN32_BACKUPAPIBLOCK_CONTEXT {
    int64 liNextHeader;             // position of the next header, relative to the start of the next block
    int64 data_begin;               // likewise, of the first data byte behind the last header and its name
    bool bIsInData;                 // the bytes passing now are file data
    BWIN32_STREAM_ID header_stream; // header being assembled
    unsigned char header_bytes[WIN32_STREAM_HEADER_SIZE];
};

class WriteBehind;

struct BFILE {
    int fid;    // file descriptor, -1 when closed
    int berrno; // error number of the last open, read, write, seek or close
    int32_t lerror;
    int block;          // reads or writes since the last open
    uint64 m_flags;     // flags given to the last open
    uint64 total_bytes; // read or written since the last open
    int64 offset;       // kept for callers
    JCR* jcr;           // set when the handle is given to a command plug-in
    PROCESS_WIN32_BACKUPAPIBLOCK_CONTEXT win32DecompContext;
    int use_backup_decomp; // restored data go through it; told to programs that link the library
    bool reparse_point;
    bool cmd_plugin; // served by the plug-in hooks
    // Of a restored file that hasn't taken its place yet: the rule by which it does (create_file.h). Else 0.
    int replaces;
    WriteBehind* behind; // writes the data, or null; it belongs to whoever lent it
};

// Hooks for plug-in files; null until the file daemon sets them, before its first job.
extern int (*plugin_bopen)(BFILE* bfd, const char* fname, uint64 flags, mode_t mode);
extern int (*plugin_bclose)(BFILE* bfd);
extern ssize_t (*plugin_bread)(BFILE* bfd, void* buffer, size_t count);
extern ssize_t (*plugin_bwrite)(BFILE* bfd, void* buffer, size_t count);
extern int64 (*plugin_blseek)(BFILE* bfd, int64 offset, int whence);

// All return -1 on failure with the error number in `bfd->berrno`.
void binit(BFILE* bfd);
int bopen(BFILE* bfd, const char* fname, uint64 flags, mode_t mode); // the descriptor
// The same for a name in the folder whose descriptor is `folder`. Plug-ins are given `fname`, the full name.
int bopenat(BFILE* bfd, int folder, const char* name, const char* fname, uint64 flags, mode_t mode);
// The same for a plain file that is open already: the handle closes it.
int btake(BFILE* bfd, int file, uint64 flags);
int bclose(BFILE* bfd);                                // 0 at once when it isn't open
ssize_t bread(BFILE* bfd, void* buffer, size_t count); // 0 at the end
ssize_t bwrite(BFILE* bfd, const void* buffer, size_t count);
int64 blseek(BFILE* bfd, int64 offset, int whence);
// For a plain file that has just been opened for writing: from now on `behind` writes its data, until it is closed. A write
// that failed is told by a later bwrite or by bfinish.
void bwrite_behind(BFILE* bfd, WriteBehind* behind);
int bfinish(BFILE* bfd); // waits until everything is written; 0 at once for other files
inline bool is_bopen(const BFILE* bfd) {
    return bfd->fid >= 0;
}

bool set_cmd_plugin(BFILE* bfd, JCR* jcr); // from now on the plug-in hooks serve this handle
bool set_portable_backup(BFILE* bfd);
bool is_portable_backup(const BFILE* bfd);
bool have_win32_api();
int enable_backup_privileges(JCR* jcr, int ignore_errors);
// For programs that link the library. This system has none of it: they fail.
bool set_win32_backup(BFILE* bfd);
bool set_prog(BFILE* bfd, const char* program, JCR* jcr);
int bopen_rsrc(BFILE* bfd, const char* fname, uint64 flags, mode_t mode);

// win32_split.cc: writes the file data of one block of a Windows backup stream; blocks come in order. False: a short
// write, or a header whose sizes lead outside the stream.
bool processWin32BackupAPIBlock(BFILE* bfd, void* buffer, ssize_t length);
void int32_LE2BE(int32_t* out, int32_t value);
void int64_LE2BE(int64* out, int64 value);
