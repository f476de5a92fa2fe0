// The file daemon: its configuration, its job record, and the functions through which its files call each other.
//
// A connection's first message decides what it is (connection.cc). A director's job is a series of command lines, each
// with a handler `bool x_cmd(FD_JCR*)`: true goes on with the next line, false ends the conversation.
//
// The road of a backup: backup/backup.cc, findlib/find.cc and find_one.cc, which hand it one file after the other,
// backup/send_attrs.cc and send_data.cc. That of a restore: restore/restore.cc, findlib/create_file.cc,
// restore/restore_data.cc, findlib/attribs.cc; small files leave it for restore/small_files.cc. The items of plug-ins
// take it by way of plugins/.
#pragma once

#include "filed/fd_plugins.h"
#include "findlib/attribs.h"
#include "findlib/find.h"
#include "lib/core/restypes.h"
#include "lib/core/types.h"
#include "lib/crypto/crypto.h"
#include "lib/job/jcr.h"
#include "lib/net/socket.h"

struct CONFIG;
struct Digest;
class DigestThread;
class RecordBatch;
class MissedFiles;
struct LaterFiles;
class htable;

// --- Configuration (config/: filed_conf.cc, check_config.cc, gen_config.cc) -----------------------------------------

enum FdResourceCode : int32_t { R_DIRECTOR = 1001, R_CLIENT = 1002, R_MSGS = 1003, R_FIRST = 1001, R_LAST = 1003 };

// This daemon.
struct CLIENT {
    RES hdr;
    dlist* FDaddrs;    // of IPADDR: where to listen
    dlist* FDsrc_addr; // source of connections to storage daemons
    char* working_directory;
    char* pid_directory;
    char* subsys_directory;
    char* plugin_directory;
    char* scripts_directory;
    MSGS* messages;
    uint32_t MaxConcurrentJobs;
    utime_t SDConnectTimeout;
    utime_t heartbeat_interval; // 0: no heartbeats
    uint32_t max_network_buffer_size;
    bool pki_sign;
    bool pki_encrypt;
    char* pki_keypair_file;
    alist* pki_signing_key_files;
    alist* pki_master_key_files;
    uint32_t pki_cipher;
    uint32_t pki_digest;
    bool tls_authenticate;
    bool tls_enable;
    bool tls_require;
    char* tls_ca_certfile;
    char* tls_ca_certdir;
    char* tls_certfile;
    char* tls_keyfile;
    X509_Keypair* pki_keypair;
    alist* pki_signers;
    alist* pki_recipients;
    TLS_Context* tls_ctx;
    char* verid;
    Shared<int64> max_bandwidth_per_job; // "setbandwidth" changes it
    alist* disable_cmds;
    bool* disabled_cmds_array; // one for each row of the command table
};

// A director that may connect.
struct DIRRES {
    RES hdr;
    char* password; // MD5 hex text; that of the empty text never logs in
    char* address;
    bool monitor; // only commands with monitor access
    bool tls_authenticate;
    bool tls_enable;
    bool tls_require;
    bool tls_verify_peer;
    char* tls_ca_certfile;
    char* tls_ca_certdir;
    char* tls_certfile;
    char* tls_keyfile;
    char* tls_dhfile;
    alist* tls_allowed_cns;
    int64 max_bandwidth_per_job;
    TLS_Context* tls_ctx;
    alist* disable_cmds;
    bool* disabled_cmds_array; // one for each row of the command table
};

extern CLIENT* me;
extern CONFIG* config;
extern char* configfile;
extern void* start_heap;
bool parse_fd_config(CONFIG* config, const char* configfile, int exit_code);
bool check_resources();
void create_base_config();                   // writes the generated configuration file
extern "C" void terminate_filed(int signal); // main.cc

// --- The job record -------------------------------------------------------------------------------------------------

struct CRYPTO_CTX {
    bool pki_sign;
    bool pki_encrypt;
    Digest* digest;
    X509_Keypair* pki_keypair;
    alist* pki_signers;
    alist* pki_recipients;
};

struct acl_data_t;
struct xattr_data_t;

struct FD_JCR : JCR {
    Shared<bool> interrupted; // interrupt_job was called: wait for nobody any more
    Shared<uint32_t> num_files_examined;
    POOLMEM* last_fname; // changed and read by others under the record's lock
    POOLMEM* job_metadata;
    pthread_cond_t job_start_wait; // a storage daemon has called back, or the job was cancelled
    BSOCK* callers[5];  // those who called as its storage daemon and wait to be asked for the job key, newest first
    BSOCK* login_bsock; // the storage daemon that is being asked; changed under the record's lock
    acl_data_t* acl_data;
    xattr_data_t* xattr_data;
    int32_t last_type;
    int incremental;        // 1: a since time applies
    utime_t last_stat_time; // of the steady clock
    utime_t stat_interval;
    utime_t mtime; // the since time
    int listing;
    int32_t Ticket;
    char* big_buf; // I/O buffer of the data paths
    POOLMEM* compress_buf;
    int32_t compress_buf_size;
    void* pZLIB_compress_workset;
    DigestThread* digest_thread; // of a backup, once a file has asked for a digest (digest_thread.h)
    RecordBatch* record_batch;   // of a backup (record_batch.h)
    int32_t replace;
    int32_t buf_size;
    FF_PKT* ff;
    char stored_addr[MAX_NAME_LENGTH];
    char PrevJob[MAX_NAME_LENGTH];
    Shared<uint32_t> ExpectedFiles;
    uint32_t StartFile;
    uint32_t EndFile;
    uint32_t StartBlock;
    uint32_t EndBlock;
    pthread_t heartbeat_id;  // these five: heartbeat.cc
    Shared<bool> hb_started; // there is a thread to be joined
    int hb_stop;             // event descriptor that ends its waiting
    BSOCK* hb_bsock;
    BSOCK* hb_dir_bsock;
    alist* RunScripts;
    CRYPTO_CTX crypto;
    DIRRES* director;
    bool VSS;
    bool got_metadata;
    bool multi_restore;        // several storage daemons: "endrestore" ends the restore
    htable* file_list;         // accurate mode: the files of earlier jobs
    MissedFiles* missed_files; // of a backup or estimate (missed_files.h)
    LaterFiles* later_files;   // of a backup (later_files.h)
    uint64 base_size;
    bool warned_of_plugin;      // an options plug-in could not start: files are saved without it
    int plugin_visitors;        // cancel commands that its plug-ins are being told of (fd_plugins.cc)
    Shared<bool> saves_data;    // a backup has begun: what fails in a plug-in no longer ends it
    Shared<bool> plugin_failed; // a plug-in hasn't handed out everything: the backup will fail
    POOLMEM* unserved_command;  // the last plug-in command whose items couldn't be restored
};

inline FD_JCR* fd(JCR* jcr) {
    return static_cast<FD_JCR*>(jcr);
}

// --- Connections and commands (connection.cc, authenticate.cc, commands.cc, job_cmds.cc, job_setup.cc) --------------

void* handle_connection_request(void* socket); // the listener's handler; owns the connection
void* handle_director_request(BSOCK* dir);
void* handle_storage_request(BSOCK* sd);

// The rows of the command table, by which `disabled_cmds_array` counts.
int command_count();
int find_command(const char* beginning); // the first row whose word begins so, in any case of letters; -1: none

// How much of a command line a log or a message may show: an authorization value ends every line that has one.
int shown_length(const char* line);

bool authenticate_director(FD_JCR* jcr);
// Logs in to the storage daemon at `login_bsock` with the job's key, which is gone afterwards. When that one doesn't know
// the key, but others wait in `callers`, the key stays for them and the job hasn't failed yet.
bool authenticate_storagedaemon(FD_JCR* jcr);
bool has_caller(FD_JCR* jcr);
void set_storage_auth_key(FD_JCR* jcr, const char* key);

// Makes the job's thread leave whatever it waits for, now and from now on. Its status must say already why it ends.
void interrupt_job(FD_JCR* jcr);
void wake_storage_wait(FD_JCR* jcr); // the share of a job that waits for its storage daemon to call
void wake_place_wait();              // the share of a job that waits until others have ended

// Hands a storage daemon that has called to the job's storage command, which asks it for the job's key.
void park_callback(FD_JCR* jcr, BSOCK* sd);
void filed_free_jcr(JCR* jcr);
// Reads one reply of a storage daemon and compares it whole. False: the job has a message.
bool response(FD_JCR* jcr, BSOCK* sd, const char* expected, const char* command);

bool hello_cmd(FD_JCR* jcr);
bool cancel_cmd(FD_JCR* jcr);
bool setbandwidth_cmd(FD_JCR* jcr);
bool setdebug_cmd(FD_JCR* jcr);
bool sm_dump_cmd(FD_JCR* jcr);
bool job_cmd(FD_JCR* jcr);
bool level_cmd(FD_JCR* jcr);
bool session_cmd(FD_JCR* jcr);
bool storage_cmd(FD_JCR* jcr);
bool end_restore_cmd(FD_JCR* jcr);

// --- File set and run scripts (backup/fileset.cc, runscripts.cc) ----------------------------------------------------

bool fileset_cmd(FD_JCR* jcr);
void add_file_to_fileset(FD_JCR* jcr, const char* fname, bool is_file);
void append_file(FD_JCR* jcr, findINCEXE* incexe, const char* name, bool is_file);
findINCEXE* get_incexe(FD_JCR* jcr);
void set_incexe(FD_JCR* jcr, findINCEXE* incexe);
findINCEXE* new_include(FD_JCR* jcr);
findINCEXE* new_exclude(FD_JCR* jcr);
findINCEXE* new_preinclude(FD_JCR* jcr);
findFOPTS* start_options(FF_PKT* ff);
void new_options(FD_JCR* jcr, findINCEXE* incexe);
int add_regex_to_fileset(FD_JCR* jcr, const char* item, int type);
int add_wild_to_fileset(FD_JCR* jcr, const char* item, int type);
int add_options_to_fileset(FD_JCR* jcr, const char* item);
void free_fileset(FF_PKT* ff);
bool runbefore_cmd(FD_JCR* jcr);
bool runbeforenow_cmd(FD_JCR* jcr);
bool runafter_cmd(FD_JCR* jcr);
bool runscript_cmd(FD_JCR* jcr);
const char* job_code_callback_filed(JCR* jcr, const char* code);

// --- Backup (backup/: backup.cc, send_attrs.cc, strip_path.cc, accurate.cc, estimate.cc) ----------------------------

bool backup_cmd(FD_JCR* jcr);
bool blast_data_to_storage_daemon(FD_JCR* jcr);
int save_file(JCR* jcr, FF_PKT* ff, bool top_level);
bool encode_and_send_attributes(FD_JCR* jcr, FF_PKT* ff, int& data_stream);
void strip_path(FF_PKT* ff);
void unstrip_path(FF_PKT* ff);
bool do_strip(int count, char* in);
bool accurate_cmd(FD_JCR* jcr);
bool accurate_check_file(JCR* jcr, FF_PKT* ff);
// In a restore the list has the names of links that get the data of files which nobody has chosen, by the numbers of
// their records (director/job/linked_data.h). Null: the file has its own name.
char* accurate_name_for_data(FD_JCR* jcr, uint32_t session_id, uint32_t session_time, int32_t file_index);
bool accurate_mark_file_as_seen(FD_JCR* jcr, const char* fname);
// At the walk's end: adds the files to `later_files` that were left out as unchanged, but must be saved after all.
void accurate_doubt_unchanged(FD_JCR* jcr);
void accurate_keep_listed(FD_JCR* jcr, FF_PKT* ff);  // the current file stays as the earlier jobs have it
void accurate_keep_unreadable(JCR* jcr, FF_PKT* ff); // so does what lies at and below it
bool accurate_finish(FD_JCR* jcr);
void accurate_free(FD_JCR* jcr);
bool estimate_cmd(FD_JCR* jcr);
int make_estimate(FD_JCR* jcr);

// --- Files that count as changed (backup/missed_files.cc) -----------------------------------------------------------

// Tells the walk which files count as changed. Ends with free_missed_files.
void set_changed_rule(FD_JCR* jcr);
void free_missed_files(FD_JCR* jcr);
bool was_missed(FD_JCR* jcr, FF_PKT* ff); // the last job couldn't read all of the current file, as it is now

// --- Digests of files on disk (backup/digest_file.cc) ---------------------------------------------------------------

int choose_digest(uint32_t flags);                // the digest stream that a file's options ask for, or STREAM_NONE
Digest* new_file_digest(FD_JCR* jcr, int stream); // an empty one of that kind; null after a warning
// Adds the data of the walk's current file to the digest. 1 after a message: it can't be opened. A read error is reported
// and gives 0; the digest is then of what was read.
int digest_file(JCR* jcr, FF_PKT* ff, Digest* digest);
int read_digest(BFILE* bfd, Digest* digest, JCR* jcr); // the same for an open file; -1 after a read error
// Moves over the full blocks that lie in a hole and end before `size`, as if each had been read. Returns the position.
int64 skip_hole(BFILE* bfd, int64 at, int64 block, int64 size);
// Whether a plain file has so many that they are left out in any case: anybody can make such a file, of any size, and hold a
// backup up with it.
bool has_huge_holes(const FF_PKT* ff);

// --- Restore and verify (restore/restore.cc, restore/restore_object.cc, verify.cc) ----------------------------------

bool restore_cmd(FD_JCR* jcr);
bool open_sd_read_session(FD_JCR* jcr);
void do_restore(FD_JCR* jcr);
bool restore_object_cmd(FD_JCR* jcr);
bool verify_cmd(FD_JCR* jcr);

// --- Heartbeats, status, management (heartbeat.cc, status.cc, master_request.cc) ------------------------------------

// A backup's thread sends heartbeats to the director and takes what the storage daemon sends meanwhile. Stop it before
// the end of the data, which the storage daemon answers. The other one, for restore and verify, only sends heartbeats.
// Both end the job when the director is gone. Stopping one that was never started does nothing.
void start_heartbeat_monitor(FD_JCR* jcr);
void stop_heartbeat_monitor(FD_JCR* jcr);
void start_dir_heartbeat(FD_JCR* jcr);
void stop_dir_heartbeat(FD_JCR* jcr);
void interrupt_heartbeat(FD_JCR* jcr); // its share of interrupt_job
bool status_cmd(FD_JCR* jcr);
bool qstatus_cmd(FD_JCR* jcr);
int handle_master_request(BSOCK* socket);

// --- Plug-in host (plugins/: fd_plugins.cc, plugin_save.cc, plugin_restore.cc; its inside: plugin_host.h) -----------

void load_fd_plugins(const char* plugin_dir); // once, before the first job; null: none
void new_plugins(FD_JCR* jcr);                // gives the job a context for each plug-in
void free_plugins(FD_JCR* jcr);
// Tells the plug-ins, or the one that the value names. A cancelled or failed job's hear only of the end of its backup,
// restore or verify. bEventCancelCommand may come from any thread that holds the job, all others from the job's own.
void generate_plugin_event(FD_JCR* jcr, bEventType event, void* value = nullptr);
bool plugin_check_file(FD_JCR* jcr, char* fname); // a plug-in knows the file: it isn't deleted

// The walk's callbacks for a plug-in command. Always 1; what went wrong is in the job's messages.
int plugin_save(JCR* jcr, FF_PKT* ff, bool top_level);
int plugin_estimate(JCR* jcr, FF_PKT* ff, bool top_level);
// At the end of a backup, when the storage daemon has confirmed its data: the job fails if those of plug-ins are missing.
// Then tells the plug-ins.
void end_plugin_backup(FD_JCR* jcr);
// Asks the option plug-in about the walk's current file and fills `sp` for it. bRC_OK: the plug-in reads it, and is the
// job's current one until the file is done. bRC_Skip: it isn't saved. Else the daemon saves it itself.
bRC plugin_option_handle_file(FD_JCR* jcr, FF_PKT* ff, save_pkt* sp);
// Sends the record before or behind an item. False after a message, or when the job has ended.
bool send_plugin_name(FD_JCR* jcr, BSOCK* sd, bool start);

// Takes such a record in a restore. Behind one that begins an item, the job's `plugin` is set: the item's files go to
// plugin_create_file, which refuses them when their plug-in can't take them. True for a beginning.
bool plugin_name_stream(FD_JCR* jcr, char* name);
// The result of create_file, or CF_BY_DAEMON: the caller creates the file.
int plugin_create_file(FD_JCR* jcr, ATTR* attr, BFILE* bfd, int replace);
bool plugin_set_attributes(FD_JCR* jcr, ATTR* attr, BFILE* ofd, const SetRest& set_rest); // as set_attributes
