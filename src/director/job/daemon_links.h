// The director's connections to storage and file daemons: login, the commands of a job, and the reader that serves what
// a daemon sends in between (job messages, catalog requests, progress).
//
// Replies are read only through bget_dirmsg or response: a storage daemon may ask for a volume, or report a message,
// before it answers.
#pragma once

#include "director/job/job_record.h"
#include "lib/net/socket.h"

#include <functional>
#include <set>
#include <shared_mutex>
#include <string>
#include <string_view>

struct UAContext;

// How long a command lets its operator wait for a daemon that can't be reached, or is frozen, without a word.
inline int operator_patience = 15; // seconds

// --- Login (daemons/dauth.cc) ---------------------------------------------------------------------------------------
// Both introduce the director over a fresh connection, prove the shared password both ways, start TLS when both sides
// want it, and keep the daemon's protocol version (SDVersion, FDVersion; 0: it named none). They take 600 s at most, and
// for a console `operator_patience`. False: the job has a fatal message; the caller ends the connection.
bool authenticate_storage_daemon(DirJcr* jcr, STORE* store); // on store_bsock
bool authenticate_file_daemon(DirJcr* jcr);                  // on file_bsock

// The same for a connection that belongs to no job, with the password of this director's own resource. It takes `seconds` at
// most; false: the log tells why.
enum class DaemonKind { storage, client };
bool authenticate_to_daemon(BSOCK* socket, DaemonKind kind, const DIRECTOR* own, int seconds);

// What a resource asks of connections to its daemon, as the number after "ssl=": lib/net/login.h.
template<class T>
int tls_need(const T* resource) {
    return !resource->tlsenable ? 0 : resource->tlsrequire ? 2 : 1;
}

// --- Reading (daemons/dirmsg.cc) ------------------------------------------------------------------------------------
// The next message that is for the caller: its length, -1 a signal (in msglen), below -1 the end. Everything else that
// a daemon sends in between is served here. Catalog requests, attributes and status lines are taken from the job's
// storage connection alone: a client that sends one is refused.
int32_t bget_dirmsg(BSOCK* socket);

// Whatever a client says comes here before it reaches a log, a mail or the catalog. A protected host may be in foreign
// hands: it fills no disk, and none of its lines looks like one of another job.
void pass_on_client_message(DirJcr* jcr, int32_t type, utime_t when, std::string_view text);

// Asked after each connection is made. Whoever cancels a job sets its status first and then tells those daemons that it
// is connected to: the others would be left with a job that nobody serves. Consoles go on after a failure.
inline bool has_ended(const DirJcr* jcr) {
    return jcr->JobId != 0 && jcr->is_job_canceled();
}

// Until the job runs in both daemons, none of its time limits counts, and a daemon answers each command at once or says
// every minute that it still looks for a device. While this lives, one that is silent for longer than `longest_silence`
// is given up: the read fails.
inline utime_t longest_silence = 600; // seconds
class SilenceLimit {
public:
    explicit SilenceLimit(BSOCK* socket, utime_t seconds = longest_silence)
        : socket_(socket), before_(socket->timeout), limit_(seconds) {
        socket_->timeout = seconds;
    }
    ~SilenceLimit() {
        if (socket_->timeout == limit_) socket_->timeout = before_; // else the job has failed meanwhile and set its own
    }
    SilenceLimit(const SilenceLimit&) = delete;
    SilenceLimit& operator=(const SilenceLimit&) = delete;

private:
    BSOCK* socket_;
    utime_t before_;
    utime_t limit_;
};

// Reads a reply and compares it whole, line end included. False: the job has a message when `display` is set.
bool response(DirJcr* jcr, BSOCK* socket, const char* expected, const char* command, bool display);

// A storage daemon waits for an operator. Its job messages tell him; here it only leaves a debug line.
void mount_request(DirJcr* jcr, BSOCK* socket, const char* message);

// --- Storage daemon (daemons/sd_link.cc) ----------------------------------------------------------------------------
// In this order: connect, start_storage_daemon_job, run_storage_and_start_message_thread, wait_for_..._termination.
// Every false of them has left a fatal message on the job (but for a cancel, and a cloud restore without a list).

// Connects store_bsock to wstore, else rstore, and logs in. Does nothing while it is open.
bool connect_to_storage_daemon(DirJcr* jcr, int retry_interval, int max_retry_time, int verbose);

// How many devices there are behind the name of the storage's device: the drives of a changer, 1 for any other device.
// 0: the daemon doesn't know the device, or the connection is gone. `ua` hears what else the daemon says; it may be null.
int32_t ask_drives(BSOCK* sd, const STORE* store, UAContext* ua);

// Opens the job's session: session numbers and key are the job's from then on. Reserves one device to read from `rstore`
// and one to write to `wstore` (lists of STORE*, each may be null). `send_bsr`: what is to be read goes first, from
// RestoreBootstrap.
bool start_storage_daemon_job(DirJcr* jcr, alist* rstore, alist* wstore, bool send_bsr);
bool send_bootstrap_file(DirJcr* jcr, BSOCK* sd); // true also without a file

// From "run" on a thread of the job's own reads the storage connection; nobody else may.
bool run_storage_and_start_message_thread(DirJcr* jcr, BSOCK* sd);
bool send_client_addr_to_sd(DirJcr* jcr); // the storage daemon is to call the client
// The storage daemon is to connect to another one and its job `Job`.
bool send_store_addr_to_sd(DirJcr* jcr, const char* Job, const char* sd_auth_key, STORE* store,
                           const char* store_address, uint32_t store_port);

// A console's loan of its control record's storage connection. Null: the console has been told.
BSOCK* open_sd_bsock(UAContext* ua);
void close_sd_bsock(UAContext* ua);

// --- The thread that serves the storage connection (daemons/sd_messages.cc) -----------------------------------------
bool start_storage_daemon_message_thread(DirJcr* jcr);

// Returns when the storage daemon's end line is there (SDJobStatus and the other SD fields), its connection is gone, or
// half a minute after a cancel; at once when no thread runs. Asks for the job status 'T'.
void wait_for_storage_daemon_termination(DirJcr* jcr);

// The client has failed, but may have saved much before. The storage daemon gets half a minute to say on which volumes that lies:
// once the job counts as failed it isn't heard any more.
void hear_storage_daemon_out(DirJcr* jcr);

// --- File daemon: connection and addresses (daemons/fd_link.cc) -----------------------------------------------------
// Connects file_bsock to the job's client, logs in, and hands over the job with its storage key, which is erased here
// afterwards. False: the job has ended with 'E' and a message.
bool connect_to_file_daemon(DirJcr* jcr, int retry_interval, int max_retry_time, int verbose);
bool send_store_addr_to_fd(DirJcr* jcr, STORE* store, const char* store_address, uint32_t store_port);
const char* get_storage_address(CLIENT* client, STORE* store); // as the client must call it; `client` may be null
bool send_bwlimit(DirJcr* jcr, const char* Job);               // max_bandwidth, to clients that know of it

// --- File daemon: what a backup is to do (daemons/fd_cmds.cc) -------------------------------------------------------
// Decides the level and the time since which files count, from the earlier jobs in the catalog: jr.JobLevel, m_JobLevel,
// stime and PrevJob. `since` gets the words for the report.
void get_level_since_time(DirJcr* jcr, char* since, int since_len);
// An Oracle server leaves out whatever it has saved before, also when that is gone: true for a job that would build on it. A clone
// takes part in another job's backup.
bool lacks_oracle_full(DirJcr* jcr);
bool send_level_command(DirJcr* jcr);
bool send_include_list(DirJcr* jcr);        // the whole file set, excludes too
bool send_exclude_list(DirJcr* jcr);        // nothing is left for it
bool send_runscripts_commands(DirJcr* jcr); // those that the client runs; it runs its before-scripts at once

// --- File daemon: plug-ins' objects, and its files into the catalog (daemons/fd_objects.cc) -------------------------
// Gives the client's plug-ins back what they have saved as objects with the jobs in JobIds. For restores that don't choose
// files: the others read objects from the volumes.
bool send_restore_objects(DirJcr* jcr);
// Stores the state that the client reports to a verify job, for later ones to compare with.
bool get_attributes_and_put_in_catalog(DirJcr* jcr);

// --- Saved files into the catalog (daemons/saved_attributes.cc) -----------------------------------------------------
// Stores the attributes, the digest or the object in the message that stands in the storage daemon's socket.
void catalog_update(DirJcr* jcr, BSOCK* socket);

// Stores every record of the file in which this job's storage daemon has spooled attributes. False: the storage daemon
// must send them itself; the job has a message when the file is damaged.
bool despool_attributes_from_file(DirJcr* jcr, const char* file);

// --- Catalog requests of the storage daemon (volumes/catreq.cc) -----------------------------------------------------
void catalog_request(DirJcr* jcr, BSOCK* socket); // answers the one that stands in the socket

// --- Volumes for append (volumes/next_vol.cc) -----------------------------------------------------------------------
// All need jcr->db, lock it themselves, and only queue their messages: call dequeue_messages with no lock held.

// Finds the volume that the job writes next, for wstore and with the caller's PoolId and ScratchPoolId. `index` (from 1)
// chooses among the volumes that may be appended to. `create`: volumes may also be moved, made, or purged for it;
// `prune`: old jobs may be removed for it.
bool find_next_volume_for_append(DirJcr* jcr, MEDIA_DBR* mr, int index, bool create, bool prune);
bool has_volume_expired(DirJcr* jcr, MEDIA_DBR* mr); // closes a volume at one of its limits; true when it did

// Null, or why the volume may not be written. Recycles it when that is all that it lacks.
void check_if_volume_valid_or_recyclable(DirJcr* jcr, MEDIA_DBR* mr, const char** reason);

// The steps of the search. True: the record holds a volume to write.
bool newVolume(DirJcr* jcr, MEDIA_DBR* mr, STORE* store);
bool find_recycled_volume(DirJcr* jcr, bool InChanger, MEDIA_DBR* mr, STORE* store,
                          bool unused = false); // `unused`: only one that no running job works on
bool recycle_oldest_purged_volume(DirJcr* jcr, bool InChanger, MEDIA_DBR* mr, STORE* store);
bool get_scratch_volume(DirJcr* jcr, bool InChanger, MEDIA_DBR* mr, STORE* store);
bool recycle_volume(DirJcr* jcr, MEDIA_DBR* mr);       // for a purged one: its data may be overwritten from now on
void set_storageid_in_mr(STORE* store, MEDIA_DBR* mr); // a null storage changes nothing

// --- Volumes of running jobs (volumes/volumes_in_use.cc) ------------------------------------------------------------
void note_volume_of_job(DirJcr* jcr, const MEDIA_DBR* mr); // the job works on it from now on
std::set<JobId_t> get_jobs_in_use();                       // those that run, and those that a running job reads
// While the job's list names them (numbers, separated by commas), nobody takes these or their volumes away.
void hold_earlier_jobs(DirJcr* jcr, const char* jobs);
// Chooses jobs in the catalog, as such a list, and again when they have been moved or purged before everybody knew that they
// are held. From then on their rows and files stay. False: `choose` has failed.
bool choose_and_hold(DirJcr* jcr, const std::function<bool(std::string& chosen)>& choose);
// Held, shared, from the choice of the jobs that an accurate backup builds on until the client has the list of their files
// (daemons/accurate.cc). A migration waits for it before it purges what it has moved: a client can't find to be gone what it
// doesn't know. A slow one may keep it for long, so nobody waits without a limit.
extern std::shared_timed_mutex clients_lists;
// True when a running job works on the volume or has data there, and when the catalog can't tell. `by_other_jobs`: that
// this job works on it doesn't count. `db`: a handle that the caller has locked; null: the job's.
bool is_volume_in_use(DirJcr* jcr, const MEDIA_DBR* mr, bool by_other_jobs, B_DB* db = nullptr);
