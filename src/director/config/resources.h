// The director's configuration as records: one struct for each resource type, filled by the parser (config/
// parse_conf.h) from the tables in conf_tables.cc. Field names are the keywords that set them.
//
// Texts and lists belong to their record; pointers to other resources lead into the same configuration. A configuration
// lives as long as a record pins it (config/generation.h): whoever keeps a resource pointer must hold a JCR.
#pragma once

#include "lib/core/list.h"
#include "lib/core/restypes.h"
#include "lib/core/types.h"
#include "lib/crypto/digest.h"
#include "lib/job/jcr.h"
#include "lib/messages/deliver.h"

struct CAT;
struct CLIENT;
struct CONSOLE;
struct COUNTER;
struct FILESET;
struct JOB;
struct POOL;
struct RUN;
struct SCHEDULE;
struct STORE;

enum ResourceCode : int32_t {
    R_DIRECTOR = 1001,
    R_CLIENT = 1002,
    R_JOB = 1003,
    R_STORAGE = 1004,
    R_CATALOG = 1005,
    R_SCHEDULE = 1006,
    R_FILESET = 1007,
    R_POOL = 1008,
    R_MSGS = 1009,
    R_COUNTER = 1010,
    R_CONSOLE = 1011,
    R_JOBDEFS = 1012,
    R_DEVICE = 1013, // types the device names of a Storage; can't be defined in a file
    R_FIRST = R_DIRECTOR,
    R_LAST = R_DEVICE,
};

// How many jobs run now against a resource's limit. The counts are shared by all generations of the configuration, by
// type and name, so that a reload doesn't start a limit at zero beside running jobs (config/generation.h).
struct RunningCounts {
    int32_t NumConcurrentJobs;     // guarded by the job queue's lock
    int32_t NumConcurrentReadJobs; // the same; storages only
};

struct DIRECTOR {
    RES hdr;
    dlist* diraddresses; // of IPADDR: listen addresses
    dlist* dirsourceaddress;
    char* password; // MD5 hex text
    char* queryfile;
    char* workingdirectory;
    char* scriptsdirectory;
    char* plugindirectory;
    char* piddirectory;
    char* subsysdirectory;
    MSGS* messages;
    uint32_t maximumconcurrentjobs;
    uint32_t maximumconsoleconnections;
    utime_t fdconnecttimeout;
    utime_t sdconnecttimeout;
    utime_t heartbeatinterval;
    char* tlscacertificatefile;
    char* tlscacertificatedir;
    char* tlscertificate;
    char* tlskey;
    char* tlsdhfile;
    alist* tlsallowedcn;
    TLS_Context* tls_ctx;
    utime_t statisticsretention;
    bool tlsauthenticate;
    bool tlsenable;
    bool tlsrequire;
    bool tlsverifypeer;
    char* verid;
};

struct CLIENT {
    RES hdr;
    int32_t fdport;
    utime_t fileretention;
    utime_t jobretention;
    utime_t heartbeatinterval;
    char* address;        // the console's setip command may replace it
    alist* old_addresses; // what it replaced; others may still read them
    char* fdstorageaddress;
    char* password; // MD5 hex text
    CAT* catalog;
    int32_t maximumconcurrentjobs;
    RunningCounts* running;
    char* tlscacertificatefile;
    char* tlscacertificatedir;
    char* tlscertificate;
    char* tlskey;
    alist* tlsallowedcn;
    TLS_Context* tls_ctx;
    bool tlsauthenticate;
    bool tlsenable;
    bool tlsrequire;
    bool autoprune;
    bool sdcallsclient;
    int64 maximumbandwidthperjob;
};

struct STORE {
    RES hdr;
    int32_t sdport;
    int32_t sddport;
    char* address;
    char* fdstorageaddress;
    char* password; // MD5 hex text
    char* mediatype;
    alist* device; // of char*: device names
    int32_t maximumconcurrentjobs;
    int32_t maximumconcurrentreadjobs;
    RunningCounts* running;
    char* tlscacertificatefile;
    char* tlscacertificatedir;
    char* tlscertificate;
    char* tlskey;
    TLS_Context* tls_ctx;
    bool tlsauthenticate;
    bool tlsenable;
    bool tlsrequire;
    bool enabled;
    bool autochanger;
    bool allowcompression;
    int64 StorageId; // of the catalog's Storage row
    utime_t heartbeatinterval;
    Shared<int32_t> drives; // remembered drive count of an autochanger; 0: not asked yet
};

struct CAT {
    RES hdr;
    int32_t dbport;
    char* address;
    char* dbsocket;
    char* password; // as written: the connection needs it
    char* dbuser;
    char* dbname;
    char* dbdriver;
    uint32_t multipleconnections;
    bool disablebatchinsert;

    const char* display(POOLMEM*& buffer) const; // all settings but the password
};

struct SCHEDULE {
    RES hdr;
    RUN* run;
};

inline constexpr int MAX_FOPTS_LETTERS = 200; // more than all keywords together need

// One Options block of an Include or Exclude block; the lists own their texts.
struct FOPTS {
    char opts[MAX_FOPTS_LETTERS + 1];
    alist regex;
    alist regexdir;
    alist regexfile;
    alist wild;
    alist wilddir;
    alist wildfile;
    alist wildbase;
    alist base;
    alist fstype;
    alist drivetype;
    char* plugin;
};

// One Include or Exclude block.
struct INCEXE {
    FOPTS* current_opts;
    FOPTS** opts_list;
    int32_t num_opts;
    alist name_list;   // File lines
    alist plugin_list; // Plugin lines
    char* excludedircontaining;
};

struct FILESET {
    RES hdr;
    bool new_include;
    INCEXE** include_items;
    int32_t num_includes;
    INCEXE** exclude_items;
    int32_t num_excludes;
    bool have_MD5;
    MD5Context md5c; // running digest of the definition
    char MD5[30];    // its base64 text
    bool ignorefilesetchanges;
    bool enablevss;
};

struct POOL {
    RES hdr;
    char* pooltype;
    char* labelformat;
    char* cleaningprefix;
    int32_t labeltype;
    int32_t maximumvolumes;
    utime_t volumeretention;
    utime_t volumeuseduration;
    int32_t maximumvolumejobs;
    int32_t maximumvolumefiles;
    int64 maximumvolumebytes;
    utime_t migrationtime;
    int64 migrationhighbytes;
    int64 migrationlowbytes;
    POOL* nextpool;
    alist* storage; // of STORE*
    bool usecatalog;
    bool catalogfiles;
    bool usevolumeonce;
    bool purgeoldestvolume;
    bool recycleoldestvolume;
    bool recyclecurrentvolume;
    bool autoprune;
    bool recycle;
    int32_t actiononpurge; // bit 1: truncate
    POOL* recyclepool;
    POOL* scratchpool;
    alist* copypool;
    CAT* catalog;
    utime_t fileretention;
    utime_t jobretention;
};

struct COUNTER {
    RES hdr;
    int32_t minimum;
    int32_t maximum;
    Shared<int32_t> CurrentValue;
    COUNTER* wrapcounter;
    CAT* catalog;
    Shared<bool> created; // its catalog row exists
};

enum AclIndex : int {
    JOB_ACL = 0,
    CLIENT_ACL,
    STORAGE_ACL,
    SCHEDULE_ACL,
    RUN_ACL,
    POOL_ACL,
    COMMAND_ACL,
    FILESET_ACL,
    CATALOG_ACL,
    WHERE_ACL,
    PLUGIN_OPTIONS_ACL,
    NUM_ACL,
};

struct CONSOLE {
    RES hdr;
    char* password; // MD5 hex text
    alist* ACL_lists[NUM_ACL];
    char* tlscacertificatefile;
    char* tlscacertificatedir;
    char* tlscertificate;
    char* tlskey;
    char* tlsdhfile;
    alist* tlsallowedcn;
    TLS_Context* tls_ctx;
    bool tlsauthenticate;
    bool tlsenable;
    bool tlsrequire;
    bool tlsverifypeer;
};

struct JOB { // also JobDefs
    RES hdr;
    int32_t type;
    int32_t agenttype;
    int32_t level;
    int32_t userid;
    int32_t CopySame;
    int32_t priority;
    int32_t rescheduletimes;
    int32_t replace;
    int32_t selectiontype;
    int32_t RecopyTime;
    int32_t RecopyType;
    char* where;
    char* regexwhere;
    char* stripprefix;
    char* addprefix;
    char* addsuffix;
    char* bootstrap;
    char* pluginoptions;
    char* writebootstrap;
    utime_t maxruntime;
    utime_t maxwaittime;
    utime_t fullmaxruntime;
    utime_t differentialmaxruntime;
    utime_t incrementalmaxruntime;
    utime_t maxstartdelay;
    utime_t maxrunschedtime;
    utime_t rescheduleinterval;
    utime_t maxfullinterval;
    utime_t maxdiffinterval;
    int64 spoolsize;
    int32_t maximumconcurrentjobs;
    RunningCounts* running;
    int32_t maximumspawnedjobs;
    bool allowmixedpriority;
    MSGS* messages;
    SCHEDULE* schedule;
    CLIENT* client;
    FILESET* fileset;
    alist* storage; // of STORE*
    POOL* pool;
    POOL* nextpool;
    POOL* fullbackuppool;
    POOL* incrementalbackuppool;
    POOL* differentialbackuppool;
    char* selectionpattern;
    JOB* verifyjob;
    JOB* jobdefs;
    alist* run;       // of char*: jobs started with this one
    alist* runscript; // of RUNSCRIPT*
    bool rescheduleonerror;
    bool prefixlinks;
    bool prunejobs;
    utime_t JobRetention;
    bool prunefiles;
    bool prunevolumes;
    bool spoolattributes;
    bool spooldata;
    bool rerunfailedlevels;
    bool prefermountedvolumes;
    bool writepartafterjob;
    Shared<bool> enabled; // the console's enable and disable commands change it
    bool accurate;
    bool allowduplicatejobs;
    bool allowhigherduplicates;
    bool cancellowerlevelduplicates;
    bool cancelqueuedduplicates;
    bool cancelrunningduplicates;
    bool purgemigrationjob;
    bool IgnoreDuplicateCheck;
    alist* base; // of JOB*
    int64 maximumbandwidth;
};

// One Run line of a Schedule. Bit n of a set is bit n%8 of byte n/8.
struct RUN {
    RUN* next;
    int32_t level;
    int32_t Priority;
    int32_t job_type;
    utime_t MaxRunSchedTime;
    bool MaxRunSchedTime_set;
    bool spool_data, spool_data_set;
    bool accurate, accurate_set;
    bool write_part_after_job, write_part_after_job_set;
    bool priority_set;
    bool level_set;
    POOL* pool;
    POOL* next_pool;
    POOL* full_pool;
    POOL* inc_pool;
    POOL* diff_pool;
    STORE* storage;
    MSGS* msgs;
    int32_t minute;
    unsigned char hour[3];
    unsigned char mday[4]; // bit 31: the last day of the month
    unsigned char month[2];
    unsigned char wday[1];
    unsigned char wom[1];
    unsigned char woy[7];
};

// The scratch record that the parser fills.
union URES {
    URES() {}
    ~URES() {}
    RES hdr;
    DIRECTOR res_dir;
    CLIENT res_client;
    CONSOLE res_con;
    JOB res_job;
    STORE res_store;
    CAT res_cat;
    SCHEDULE res_sch;
    FILESET res_fs;
    POOL res_pool;
    MSGS res_msgs;
    COUNTER res_counter;
};

// --- Value tables ---------------------------------------------------------------------------------------------------
// Each ends with a null name; keywords are looked up without regard to case, the first match counts.

struct s_jl {
    const char* level_name;
    int32_t level;
    int32_t job_type; // the row is for this job type
};
struct s_jt {
    const char* type_name;
    int32_t job_type;
};
struct s_kw {
    const char* name;
    int32_t token;
};
extern const s_jl joblevels[];
extern const s_jt jobtypes[];
extern const s_jt agenttypes[];
extern const s_jt migtypes[];
extern const s_kw ReplaceOptions[];
extern const s_kw RunFields[];

const char* level_to_str(int level);
