// The types, codes and limits that every part of the system shares: integer and time types, forward declarations of
// the records that cross folders, message types and destinations, job letters, pool numbers.
// It declares no function and includes nothing of the project.
#pragma once

#include <pthread.h>
#include <sys/types.h>

#include <cstddef>
#include <cstdint>

// 64-bit integers are `long long` everywhere: the system's own formatter reads "%lld" for them, and its "%ld" takes
// 32 bits. PRId64 and int64_t (a `long` on 64-bit Linux) would print half of a number.
using int64 = long long;
using uint64 = unsigned long long;

using utime_t = int64;   // seconds since the epoch, or a duration in seconds
using btime_t = int64;   // microseconds since the epoch
using boffset_t = int64; // a file offset
using JobId_t = uint32_t;
using DBId_t = uint32_t; // the id of a catalog row (FileId alone needs 64 bits)

using POOLMEM = char; // the first text byte of a pooled buffer (lib/core/pool.h)

inline constexpr int MAX_NAME_LENGTH = 128; // resource, job, volume, pool and media type names, with their NUL
inline constexpr int MAX_RES_ITEMS = 100;   // items of one resource type; sizes the `item_present` bits of every RES

// --- Records that cross folders -------------------------------------------------------------------------------------

struct JCR;            // job control record          lib/job/jcr.h
struct BSOCK;          // framed message connection   lib/net/socket.h
struct IPADDR;         // listen or source address    lib/net/address.h
struct TLS_Context;    // TLS settings                lib/net/tls.h
struct TLS_Connection; // one TLS session             lib/net/tls.h
struct MSGS;           // message resource            lib/messages/deliver.h
struct RES;            // header of every resource    lib/core/restypes.h
struct RES_ITEM;
struct RES_TABLE;
struct BREGEXP;   // rename rule                      lib/text/rename.h
struct RUNSCRIPT; // script of a job                  lib/job/runscript.h
struct BPIPE;     // child process with pipes         lib/process/child.h
struct Plugin;    // loaded plug-in library           lib/process/plugin.h
struct ATTR;      // attribute record of one file     lib/job/attr.h
struct guid_list; // user and group names             lib/job/idcache.h
class alist;      // lib/core/list.h
class dlist;
class htable;         // lib/core/hash.h
class rblist;         // lib/core/rbtree.h
struct s_lex_context; // lib/text/lex.h
class B_DB;           // catalog handle                cats/cats.h
struct ATTR_DBR;
struct bpContext; // a plug-in's context for one job
struct save_pkt;
struct FF_PKT; // findlib/find.h
struct BFILE;  // findlib/bfile.h

// --- Messages -------------------------------------------------------------------------------------------------------

// Type of a message. It decides the prefix, the effect on the job and the destinations that take it.
enum MessageType : int {
    M_ABORT = 1, // delivered, then the process ends abnormally with a traceback
    M_DEBUG = 2,
    M_FATAL = 3,   // the job's status becomes 'f'
    M_ERROR = 4,   // counts a job error
    M_WARNING = 5, // counts a job warning
    M_INFO = 6,
    M_SAVED = 7,
    M_NOTSAVED = 8,
    M_SKIPPED = 9,
    M_MOUNT = 10,
    M_ERROR_TERM = 11, // delivered, then the process exits with status 1
    M_TERM = 12,
    M_RESTORED = 13,
    M_SECURITY = 14,
    M_ALERT = 15,
    M_VOLMGMT = 16,
    M_ALL = 17, // configuration shorthand, never a message's type
};
inline constexpr int MESSAGE_TYPE_SET_BYTES = 3; // type t is bit t%8 of byte t/8

// Where a message goes (the `dest_code` of a DEST).
enum MessageDestination : int {
    MD_SYSLOG = 1,
    MD_MAIL = 2,
    MD_FILE = 3,
    MD_APPEND = 4,
    MD_STDOUT = 5,
    MD_STDERR = 6,
    MD_DIRECTOR = 7,
    MD_OPERATOR = 8,
    MD_CONSOLE = 9,
    MD_MAIL_ON_ERROR = 10,
    MD_MAIL_ON_SUCCESS = 11,
    MD_CATALOG = 12,
};

// --- Buffer pools (lib/core/pool.h) --------------------------------------------------------------------------------------

enum PoolNumber : int {
    PM_NOPOOL = 0,  // 256 bytes, freed when returned
    PM_NAME = 1,    // 130
    PM_FNAME = 2,   // 256
    PM_MESSAGE = 3, // 512
    PM_EMSG = 4,    // 1,024
    PM_BSOCK = 5,   // 4,096
};

// --- Job letters ----------------------------------------------------------------------------------------------------
// Sent between the daemons and stored in the catalog. Their texts are in lib/job/jobtext.h.

enum JobType : int {
    JT_BACKUP = 'B',
    JT_MIGRATED_JOB = 'M', // a job whose data has been migrated
    JT_VERIFY = 'V',
    JT_RESTORE = 'R',
    JT_CONSOLE = 'U',
    JT_SYSTEM = 'I',
    JT_ADMIN = 'D',
    JT_ARCHIVE = 'A',
    JT_JOB_COPY = 'C', // the record of a copied job
    JT_COPY = 'c',
    JT_MIGRATE = 'g',
    JT_SCAN = 'S',
};

enum JobLevel : int {
    L_FULL = 'F',
    L_INCREMENTAL = 'I',
    L_DIFFERENTIAL = 'D',
    L_SINCE = 'S',
    L_BASE = 'B',
    L_NONE = ' ',
    L_VIRTUAL_FULL = 'f',
    L_VERIFY_CATALOG = 'C',
    L_VERIFY_INIT = 'V',
    L_VERIFY_VOLUME_TO_CATALOG = 'O',
    L_VERIFY_DISK_TO_CATALOG = 'd',
    L_VERIFY_DATA = 'A',
    L_ORACLE_FULL = 'X',
    L_ORACLE_LEVEL0 = 'Y',
    L_ORACLE_LEVEL1 = 'Z',
};

enum JobStatusLetter : int {
    JS_CREATED = 'C',
    JS_RUNNING = 'R',
    JS_BLOCKED = 'B',
    JS_TERMINATED = 'T',
    JS_WARNINGS = 'W',
    JS_ERROR_TERMINATED = 'E',
    JS_ERROR = 'e',
    JS_FATAL_ERROR = 'f',
    JS_DIFFERENCES = 'D',
    JS_CANCELED = 'A',
    JS_WAIT_FD = 'F',
    JS_WAIT_SD = 'S',
    JS_WAIT_MEDIA = 'm',
    JS_WAIT_MOUNT = 'M',
    JS_WAIT_STORE_RES = 's',
    JS_WAIT_JOB_RES = 'j',
    JS_WAIT_CLIENT_RES = 'c',
    JS_WAIT_MAX_JOBS = 'd',
    JS_WAIT_START_TIME = 't',
    JS_WAIT_PRIORITY = 'p',
    JS_ATTR_DESPOOLING = 'a',
    JS_ATTR_INSERTING = 'i',
    JS_DATA_DESPOOLING = 'l',
    JS_DATA_COMMITTING = 'L',
};
