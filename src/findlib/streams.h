// Numbers that every part of the system shares about a backed-up file: the stream of each record (what kind of data it
// carries) and the file type code of its attribute record. They stand on volumes and in the catalog: never renumber.
#pragma once

// Only the low 11 bits of a stream number name its kind; the bits above are flags of other layers.
inline constexpr int STREAMMASK_TYPE = 0x7FF;

enum Stream : int {
    STREAM_NONE = 0,
    STREAM_UNIX_ATTRIBUTES = 1, // stat packet and names
    STREAM_FILE_DATA = 2,
    STREAM_MD5_DIGEST = 3,
    STREAM_GZIP_DATA = 4,
    STREAM_UNIX_ATTRIBUTES_EX = 5, // with the extended-attribute text
    STREAM_SPARSE_DATA = 6,        // pieces, each with its 64-bit file offset
    STREAM_SPARSE_GZIP_DATA = 7,
    STREAM_PROGRAM_NAMES = 8,
    STREAM_PROGRAM_DATA = 9,
    STREAM_SHA1_DIGEST = 10,
    STREAM_WIN32_DATA = 11,
    STREAM_WIN32_GZIP_DATA = 12,
    STREAM_MACOS_FORK_DATA = 13,
    STREAM_HFSPLUS_ATTRIBUTES = 14,
    STREAM_UNIX_ACCESS_ACL = 15,
    STREAM_UNIX_DEFAULT_ACL = 16,
    STREAM_SHA256_DIGEST = 17,
    STREAM_SHA512_DIGEST = 18,
    STREAM_SIGNED_DIGEST = 19,
    STREAM_ENCRYPTED_FILE_DATA = 20,
    STREAM_ENCRYPTED_WIN32_DATA = 21,
    STREAM_ENCRYPTED_SESSION_DATA = 22,
    STREAM_ENCRYPTED_FILE_GZIP_DATA = 23,
    STREAM_ENCRYPTED_WIN32_GZIP_DATA = 24,
    STREAM_ENCRYPTED_MACOS_FORK_DATA = 25,
    STREAM_PLUGIN_NAME = 26, // names the plug-in and command of the records that follow
    STREAM_PLUGIN_DATA = 27,
    STREAM_RESTORE_OBJECT = 28,
    STREAM_COMPRESSED_DATA = 29,
    STREAM_SPARSE_COMPRESSED_DATA = 30,
    STREAM_WIN32_COMPRESSED_DATA = 31,
    STREAM_ENCRYPTED_FILE_COMPRESSED_DATA = 32,
    STREAM_ENCRYPTED_WIN32_COMPRESSED_DATA = 33,

    STREAM_ACL_SOLARIS_POSIX = 1012, // the ACL and attribute streams that this system writes;
    STREAM_ACL_SOLARIS_NFS4 = 1013,  // stream_to_ascii knows the names of the others
    STREAM_XATTR_SOLARIS = 1995,
};

// What an attribute record is about (its form: lib/job/attr.h).
enum FileType : int {
    FT_LNKSAVED = 1, // hard link to a file saved earlier in this job
    FT_REGE = 2,     // regular file without data to read
    FT_REG = 3,
    FT_LNK = 4,    // symbolic link
    FT_DIREND = 5, // a changed directory, after its entries
    FT_SPEC = 6,   // device, FIFO, socket: status only
    FT_ACCESSERR = 7,
    FT_LINKERR = 8,
    FT_STATERR = 9,
    FT_UNCHANGED = 10,
    FT_DIRUNCHANGED = 11,
    FT_ARCHIVE = 12,
    FT_RECURSEOFF = 13,
    FT_FSCHANGE = 14,
    FT_OPENERR = 15,
    FT_RAW = 16,      // block device read as data
    FT_FIFO = 17,     // FIFO read as data
    FT_DIRSTART = 18, // a changed directory, before its entries
    FT_BADFSTYPE = 19,
    FT_BADDRIVETYPE = 20,
    FT_REPARSEPT = 21,
    FT_DELETED = 23,       // deleted since the previous backup (accurate mode)
    FT_BASE = 24,          // unchanged since a base job
    FT_RESTORE_FIRST = 25, // plug-in restore object
    FT_JUNCTIONPT = 26,
    FT_PLUGIN_CONFIG = 27,
    FT_TAKEN_BACK = FT_ACCESSERR, // in a record: forget the file before this one
};

// Display name of the stream's kind; a number without a name is written in decimal, in a buffer of the calling thread.
const char* stream_to_ascii(int stream);
// Whether the data are in the form that only Windows writes back. For programs that read volumes with this library.
bool is_win32_stream(int stream);
bool is_restore_stream_supported(int stream);
