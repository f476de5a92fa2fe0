// The job control record: one for each job in each daemon, and one for each piece of work that a daemon does itself (a
// console session, the job monitor). Here is the part that all daemons share, the registry of live records, and the
// rule by which a job's status changes.
//
// Ownership: new_jcr gives its caller one use. Every look-up and walk step that returns a record gives one more. Each
// use is given back with exactly one free_jcr(); with the last one the record ends: its queued messages are delivered,
// its end callbacks run, the daemon's hook frees the daemon's fields, then the common ones go.
//
// Locks (order: lib/lock_order.h): the job-start lock, then the chain lock, then a record's `mutex`.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdio>

#include "lib/core/list.h"
#include "lib/core/types.h"

// A value that one thread writes while others read it: a progress counter, a status shown on a console. Reads and
// writes are single and unordered. `+=` is meant for one writer at a time. Pass it to a format as `.get()`.
template<class T>
class Shared {
public:
    Shared() = default;
    Shared(T value) : value_(value) {}
    Shared(const Shared& other) : value_(other.get()) {}
    T get() const { return value_.load(std::memory_order_relaxed); }
    operator T() const { return get(); }
    Shared& operator=(T value) {
        value_.store(value, std::memory_order_relaxed);
        return *this;
    }
    Shared& operator=(const Shared& other) { return *this = other.get(); }
    Shared& operator+=(T value) { return *this = static_cast<T>(get() + value); }
    Shared& operator-=(T value) { return *this = static_cast<T>(get() - value); }
    Shared& operator++() { return *this += 1; }
    Shared& operator--() { return *this -= 1; }

private:
    std::atomic<T> value_;
};

using JCR_free_HANDLER = void(JCR* jcr);

// Every daemon's own record derives from this one (plain fields, no virtual functions), so that the library, the
// catalog code and the daemon agree on one layout. new_jcr zero-fills it: what isn't set below starts as 0, false,
// null.
struct JCR {
    pthread_mutex_t mutex;             // guards my_thread_killable, and the three socket pointers while they change
    std::atomic<int32_t> _use_count;   // holders of this record
    Shared<int32_t> m_JobType;         // JobType letter
    int32_t m_AgentType;               // agent type letter ('F': file system)
    Shared<int32_t> m_JobLevel;        // JobLevel letter
    Shared<bool> my_thread_killable;   // the job thread may be interrupted by SIGUSR2
    dlink link;                        // in the job chain
    pthread_t my_thread_id;            // the thread that runs the job
    BSOCK* dir_bsock;                  // connection to the director; the library closes and destroys it at the end
    BSOCK* store_bsock;                // connection to the storage daemon; the daemon's hook frees it
    BSOCK* file_bsock;                 // connection to the file daemon; the daemon's hook frees it
    JCR_free_HANDLER* daemon_free_jcr; // frees the daemon's own fields
    dlist* msg_queue;                  // messages that wait for delivery
    pthread_mutex_t msg_queue_mutex;   // guards msg_queue
    Shared<bool> dequeuing_msgs;       // the queue is being delivered
    alist job_end_push;                // end callbacks: pairs of function and argument
    POOLMEM* VolumeName;               // volume wanted by the job
    POOLMEM* errmsg;                   // edited error message
    char Job[MAX_NAME_LENGTH];         // unique job name; "*System*" until it is set
    char event[MAX_NAME_LENGTH];       // name of the current event
    uint32_t eventType;
    Shared<uint32_t> JobId; // the catalog's id; 0 for a daemon's own work
    uint32_t ParentJobId;   // the job that this one continues
    uint32_t CloudJobId;    // the job whose cloud objects a cloud restore reads
    uint32_t VolSessionId;  // session numbers of the storage daemon
    uint32_t VolSessionTime;
    // JobTotalFiles and JobTotalBytes: what the job is expected to handle. For programs that link the library and know it;
    // the daemons leave them 0.
    Shared<uint32_t> JobTotalFiles;
    Shared<uint32_t> JobFiles;  // files handled so far
    Shared<uint32_t> JobErrors; // non-fatal errors
    Shared<uint32_t> JobWarnings;
    Shared<uint32_t> LastRate; // last sampled rate, bytes per second
    char FileName[256];        // file being handled
    Shared<uint64> JobTotalBytes;
    Shared<uint64> JobBytes;        // bytes handled so far
    Shared<uint64> LastJobBytes;    // JobBytes at the last rate sample
    Shared<uint64> ReadBytes;       // bytes read before compression
    int64 FileId;                   // last catalog FileId used
    std::atomic<int32_t> JobStatus; // JobStatusLetter; changed by setJobStatus
    int32_t JobPriority;
    utime_t sched_time;         // when the job should start
    utime_t initial_sched_time; // the same before any rescheduling
    Shared<utime_t> start_time; // when it really started
    Shared<utime_t> run_time;   // base of speed computations
    Shared<utime_t> last_time;  // time of the last rate sample
    Shared<utime_t> end_time;
    Shared<utime_t> wait_time_sum;    // seconds spent waiting so far
    Shared<utime_t> wait_time;        // when the current wait began; 0: not waiting
    Shared<utime_t> job_started_time; // start of the maximum run time
    POOLMEM* client_name;
    POOLMEM* JobIds;           // comma-separated JobIds
    POOLMEM* RestoreBootstrap; // bootstrap file of a restore
    POOLMEM* stime;            // since-time of an incremental or differential level
    char* sd_auth_key;         // secret of the job's data connection (bmalloc'ed)
    MSGS* jcr_msgs;            // the job's own copy of its message resource
    uint32_t ClientId;
    char* where;          // restore prefix
    char* RegexWhere;     // restore rename rules
    alist* where_bregexp; // the same, compiled
    int32_t cached_pnl;   // length of cached_path
    POOLMEM* cached_path; // last path looked up
    bool prefix_links;
    bool gui;
    Shared<bool> authenticated;
    bool cached_attribute;
    bool batch_started;
    bool cmd_plugin;
    bool opt_plugin;
    bool keep_path_list;
    bool accurate;
    bool HasBase;
    bool rerunning;           // an interrupted job goes on: the daemons can, but the director never asks for it
    Shared<bool> job_started; // setJobStarted was called
    bool sd_calls_client;
    POOLMEM* attr;  // attribute text received from the storage daemon
    B_DB* db;       // catalog handle
    B_DB* db_batch; // second handle: batch inserts and accurate mode
    uint64 nb_base_files;
    uint64 nb_base_files_used;
    ATTR_DBR* ar;       // attribute record on its way to the catalog
    guid_list* id_list; // names of users and groups
    bpContext* plugin_ctx_list;
    bpContext* plugin_ctx;
    Plugin* plugin;
    save_pkt* plugin_sp;
    char* plugin_options; // given by the user
    POOLMEM* comment;
    Shared<int64> max_bandwidth; // bytes per second; 0: no limit
    htable* path_list;           // folders already created by a restore
    POOLMEM* scriptpath;
    Shared<bool> stop_scripts; // job messages are dropped and run scripts don't run

    // --- operations -------------------------------------------------------------------------------------------------
    void lock();
    void unlock();
    void init_mutex();
    void destroy_mutex();
    void inc_use_count() { _use_count.fetch_add(1); }
    void dec_use_count() { _use_count.fetch_sub(1); }
    int32_t use_count() const { return _use_count.load(); }

    void setJobType(int32_t type) { m_JobType = type; }
    int32_t getJobType() const { return m_JobType; }
    bool is_JobType(int32_t type) const { return m_JobType == type; }
    void setJobLevel(int32_t level) { m_JobLevel = level; }
    int32_t getJobLevel() const { return m_JobLevel; }
    bool no_client_used() const { return m_JobLevel == L_VIRTUAL_FULL; }
    bool JobReads() const; // the job reads volumes

    int32_t getJobStatus() const { return JobStatus.load(); }
    bool is_JobStatus(int32_t letter) const { return JobStatus.load() == letter; }
    bool is_job_canceled() const; // 'A', 'E' or 'f'
    bool is_canceled() const { return is_job_canceled(); }

    // Replaces the status when the new letter ranks higher ('A','E','f'; then 'e'; then 'D'; then all others), or when
    // both are of the lowest rank: the first failure stays. Also keeps the sum of the waiting time.
    void setJobStatus(int32_t letter);
    void forceJobStatus(int32_t letter) { JobStatus = letter; } // without that rule
    void setJobStarted();

    // Names a record that others may already find and look at. They read `Job` under lock(), or have it from a look-up.
    void set_job_name(const char* name);

    // Sends "Status Job=... JobStatus=..." to the director; true when it was sent or there is no connection.
    bool sendJobStatus();
    bool sendJobStatus(int32_t letter); // sets it first; sends only a change

    void set_killable(bool killable);
    bool is_killable() const { return my_thread_killable; }
    // Interrupts a blocked system call of the job thread, when that thread is killable and isn't the caller.
    void my_thread_send_signal(int signal);

    // Takes a connection out of the record, then closes and destroys it; null is fine. The only way to end a connection
    // of a registered record: whoever looks at another thread's connection does so under lock().
    void free_bsock(BSOCK*& socket);

    const char* get_OperationName() const;       // "Backup", "Restoring", ... in the user's language
    const char* get_ActionName(bool past) const; // "restore", "restored", ...
};

// Creates and registers a record of `size` bytes (the daemon's whole record) with one use, bound to the calling thread.
// `daemon_free_jcr` may be null. Never call it while holding only the resource lock.
JCR* new_jcr(int size, JCR_free_HANDLER* daemon_free_jcr);

// The same for a daemon's own record type: DirJcr* jcr = new_jcr<DirJcr>(free_hook).
template<class T>
T* new_jcr(JCR_free_HANDLER* daemon_free_jcr) {
    return static_cast<T*>(new_jcr(static_cast<int>(sizeof(T)), daemon_free_jcr));
}

// Gives back one use. free_jcr(jcr) names the place of the call. On the watchdog thread the release of a last use is
// handed to a helper thread.
void b_free_jcr(const char* file, int line, JCR* jcr);
#define free_jcr(jcr) b_free_jcr(__FILE__, __LINE__, (jcr))

// Holds one use and gives it back on every way out.
class JcrRef {
public:
    explicit JcrRef(JCR* jcr = nullptr) : jcr_(jcr) {}
    ~JcrRef() { reset(); }
    JcrRef(JcrRef&& other) noexcept : jcr_(other.release()) {}
    JcrRef& operator=(JcrRef&& other) noexcept {
        reset(other.release());
        return *this;
    }
    JCR* get() const { return jcr_; }
    JCR* operator->() const { return jcr_; }
    explicit operator bool() const { return jcr_ != nullptr; }
    JCR* release() {
        JCR* jcr = jcr_;
        jcr_ = nullptr;
        return jcr;
    }
    void reset(JCR* jcr = nullptr) {
        if (jcr_) free_jcr(jcr_);
        jcr_ = jcr;
    }

private:
    JCR* jcr_;
};

// The job-start lock: held around work that must not overlap the registration of a new record (a reload). Re-entrant.
void lock_jobs();
void unlock_jobs();

// Registers the check that interrupts job threads stalled on a connection, every `interval` seconds. After
// start_watchdog.
bool init_jcr_subsystem(utime_t interval = 30);
int32_t job_count(); // registered records with a JobId

// Walks all records; the returned record carries a use. next gives back the use on `previous`; end gives back the use
// where a walk stops early (null is fine). foreach_jcr(jcr) { ... } endeach_jcr(jcr); covers both ways out. When a
// record has no other use left by then, its release runs on a thread of its own: a walker may hold locks.
JCR* jcr_walk_start();
JCR* jcr_walk_next(JCR* previous);
void jcr_walk_end(JCR* jcr);
#define foreach_jcr(jcr) for ((jcr) = jcr_walk_start(); (jcr); (jcr) = jcr_walk_next(jcr))
#define endeach_jcr(jcr) jcr_walk_end(jcr)

// The first matching record with a use for the caller, or null.
JCR* get_jcr_by_id(uint32_t JobId);
JCR* get_jcr_by_session(uint32_t session_id, uint32_t session_time);
JCR* get_jcr_by_partial_name(const char* name); // its Job begins with `name`
JCR* get_jcr_by_full_name(const char* name);
uint32_t get_jobid_from_tid(pthread_t thread);

// The calling thread's current record: messages without a job go to it. NO_JCR_MARKER says that the thread runs none.
inline JCR* const NO_JCR_MARKER = reinterpret_cast<JCR*>(~uintptr_t{0});
void set_jcr_in_tsd(JCR* jcr);
JCR* get_jcr_from_tsd(); // null when none; without a use
void remove_jcr_from_tsd(JCR* jcr);
uint32_t get_jobid_from_tsd();

// Runs `callback(jcr, context)` when the record ends; the newest first.
void job_end_push(JCR* jcr, void (*callback)(JCR* jcr, void* context), void* context);

// Takes the next JobId off a comma-separated list: 1 found, 0 end of the list, -1 no JobId (position unchanged).
int get_next_jobid_from_list(const char** position, uint32_t* JobId);

// Functions that add to the dump of all jobs that a crash writes; at most MAX_DBG_HOOK.
inline constexpr int MAX_DBG_HOOK = 10;
using dbg_jcr_hook_t = void(JCR* jcr, FILE* stream);
void dbg_jcr_add_hook(dbg_jcr_hook_t* hook);
void dbg_print_jcr(FILE* stream); // takes no lock: the process is dying

extern "C" void timeout_handler(int signal); // of SIGUSR2: only interrupts a system call

// --- Finished jobs --------------------------------------------------------------------------------------------------

inline constexpr int max_last_jobs = 10;

// Summary of a finished job; the last ten are kept and written to the state file (lib/process/process.h).
struct s_last_job {
    dlink link;
    int32_t Errors;
    int32_t JobType;
    int32_t JobStatus;
    int32_t JobLevel;
    uint32_t JobId;
    uint32_t VolSessionId;
    uint32_t VolSessionTime;
    uint32_t JobFiles;
    uint64 JobBytes;
    utime_t start_time;
    utime_t end_time;
    char Job[MAX_NAME_LENGTH];
};
extern dlist* last_jobs; // oldest first
extern std::atomic<int32_t> num_jobs_run;
void lock_last_jobs_list();
void unlock_last_jobs_list();

// At the daemon's end, before anything goes that a record refers to: waits for releases in progress. What is let go from
// then on is released at once by who lets it go.
void finish_releases();

void init_last_jobs_list();
// At the daemon's end: waits for releases in progress, then frees the summaries and the registry. Records that threads
// still work with are left alone.
void term_last_jobs_list();

// Inside the library: the registry's share of these two, and the entry that a job's release makes.
void create_job_registry();
void discard_job_registry();
void remember_last_job(JCR* jcr);
