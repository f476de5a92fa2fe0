// Life of a job in the director: set-up, the queue, the thread that runs it, its end, cancel, and the table of job types.
//
// Beside this file lie the types of jobs, and in rooms what they share:
//    life       from the schedule or a request through the queue to the end, also an early one
//    daemons    what the director says to the two daemons of a job, and hears from them
//    volumes    the volumes that a job writes, and what the storage daemon tells the catalog of them and of their files
#pragma once

#include <string>
#include <vector>

#include "director/job/job_record.h"

struct UAContext;

// --- Set-up (life/job_setup.cc) -------------------------------------------------------------------------------------

// Fills a new record from a Job. False: the Job has no client; the caller frees the record.
bool set_jcr_defaults(DirJcr* jcr, JOB* job);
int32_t default_level(int32_t type); // of a Job of this type that names none

// Names the job, opens its catalog, makes its row and runs its type's own set-up. False: the job is over; its row says
// how it ended, the caller frees the record.
bool setup_job(DirJcr* jcr);
uint32_t run_job(DirJcr* jcr); // sets up and queues; the JobId, or 0. The caller gives back its use in both cases.

// Names the record "base.date_time_nn". Waits for the next second when this one has no name left.
void create_unique_job_name(DirJcr* jcr, const char* base_name);
bool init_term_wait(DirJcr* jcr); // makes term_mutex and term_wait unless they are; setup_job and jobq_add do it
void init_jcr_job_record(DirJcr* jcr);
bool get_or_create_client_record(DirJcr* jcr);
bool get_or_create_fileset_record(DirJcr* jcr);
DBId_t get_or_create_pool_record(DirJcr* jcr, const char* pool_name); // 0: failed, the job has a message
// Opens the handle of its Catalog. False: the handle, if there is one, has the reason.
bool connect_catalog(DirJcr* jcr);

// The end of a job's row (life/end_record.cc)
// Gives a database server that is being restarted the time to come back, so that the end of a job reaches its row.
void await_catalog(DirJcr* jcr);
void update_job_end_record(DirJcr* jcr);
void update_job_end(DirJcr* jcr, int status);
// What comes behind the end of a backup that is stored as a good one, such as a script or a cancel, never takes that back:
// a failure there adds a warning. To be called after each such thing. False: the job is no such backup.
bool keep_good_end(DirJcr* jcr);
// For a record that is released without its row knowing of the end: stores that once the server is back.
void store_end_later(const DirJcr* jcr);
extern int late_record_seconds; // between two tries

// Storage and pool choices (life/job_storage.cc)
void apply_pool_overrides(DirJcr* jcr);
void apply_pool_storage(DirJcr* jcr); // for a backup whose pool is settled
// For jobs that read volumes and write others: the pool is the one to read from, until the next pool takes its place. False:
// the job has been cancelled, as a duplicate too, or the pool has no row.
bool read_own_pool(DirJcr* jcr);
bool apply_wstorage_overrides(DirJcr* jcr, POOL* original_pool);
// Makes the next pool's storages those that the job writes to. Without a console the reason of a failure is fatal.
bool set_mac_wstorage(UAContext* ua, DirJcr* jcr, POOL* pool, POOL* next_pool, const char* source);
void get_job_storage(USTORE* store, JOB* job, RUN* run);
void copy_rstorage(DirJcr* jcr, alist* storage, const char* source);
void copy_wstorage(DirJcr* jcr, alist* storage, const char* source);
void copy_rwstorage(DirJcr* jcr, alist* storage, const char* source);
void set_rstorage(DirJcr* jcr, USTORE* store);
void set_wstorage(DirJcr* jcr, USTORE* store);
void set_rwstorage(DirJcr* jcr, USTORE* store);
void free_rstorage(DirJcr* jcr);
void free_wstorage(DirJcr* jcr);
void free_rwstorage(DirJcr* jcr);

// Expands the variables of a volume label format (volumes/expand_vars.cc). False: the job has a message.
int variable_expansion(DirJcr* jcr, const char* input, POOLMEM** expanded);

// --- Job types (job_types.cc, and files named after each type) ------------------------------------------------------
// One row for each type; a type whose file isn't part of this build ends its jobs as failed.

struct JobTypeRow {
    int32_t type;
    bool (*init)(DirJcr* jcr);                // during set-up
    bool (*run)(DirJcr* jcr);                 // on the job thread; true: it ended the job itself
    void (*cleanup)(DirJcr* jcr, int status); // writes the end record and the report
};
const JobTypeRow* find_job_type(int32_t type);

bool do_backup_init(DirJcr* jcr);
bool do_backup(DirJcr* jcr);
void backup_cleanup(DirJcr* jcr, int TermCode);
bool do_restore_init(DirJcr* jcr);
bool do_restore(DirJcr* jcr);
void restore_cleanup(DirJcr* jcr, int TermCode);
bool do_admin_init(DirJcr* jcr);
bool do_admin(DirJcr* jcr);
void admin_cleanup(DirJcr* jcr, int TermCode);
bool do_verify_init(DirJcr* jcr);
bool do_verify(DirJcr* jcr);
void verify_cleanup(DirJcr* jcr, int TermCode);
bool do_mac_init(DirJcr* jcr);
bool do_mac(DirJcr* jcr);
void mac_cleanup(DirJcr* jcr, int TermCode, int writerTermCode);

// Backups that are virtual fulls go on here.
bool do_vbackup_init(DirJcr* jcr);
bool do_vbackup(DirJcr* jcr);
void vbackup_cleanup(DirJcr* jcr, int TermCode);

// Copies and migrations (mac.cc, mac_select.cc). The first finds the job to read, previous_jr, holds it, and starts others
// for what else it has selected: 1, 0 when there is nothing to do, -1 failed. The second starts one, for jcr->TargetJobId.
int getJob_to_migrate(DirJcr* jcr);
void start_mac_job(DirJcr* jcr);
// Makes the next pool of jcr->jr.PoolId, and its storage, those that the job writes to. *pool: the one with that id.
bool set_mac_next_pool(DirJcr* jcr, POOL** pool);

// --- Jobs that read from one device and write to another (two_devices.cc) -------------------------------------------

// False after a fatal message: both lists offer one and the same device, so the job could only wait for itself. How many
// drives a changer has is asked over the job's storage connection. Before there is one a call of its own is made, and when
// that fails the answer is true: ask again once the job is connected.
bool has_two_devices(DirJcr* jcr, const alist* read_storages, const alist* write_storages);

// Held while a job reserves its two devices: no other one that wants any of theirs does so meanwhile, so none waits for a
// device whose holder waits for its own. The constructor waits for the turn; a cancel ends that.
class TwoDevicesTurn {
public:
    TwoDevicesTurn(DirJcr* jcr, const alist* read_storages, const alist* write_storages);
    ~TwoDevicesTurn();
    TwoDevicesTurn(const TwoDevicesTurn&) = delete;
    TwoDevicesTurn& operator=(const TwoDevicesTurn&) = delete;
    bool is_held() const { return held_; } // false: the job was cancelled
    static void wake_cancelled();

private:
    std::vector<std::string> devices_;
    bool held_;
};

// For such a job that has waited for a volume for a while: the JobId of a backup or another ordinary job that has waited as
// long for what this one holds. 0: there is none.
uint32_t find_held_up_job(DirJcr* jcr);

// --- The client's files, and the end in both daemons (daemons/accurate.cc, daemons/job_end.cc) ----------------------

// The list of the files that a backup builds on, for the client. True also for a backup that needs none.
bool send_accurate_current_files(DirJcr* jcr);

// Waits until both daemons have ended the job, and takes over what they counted: the resulting status letter. `timeout`
// bounds the wait for the file daemon (0: none). A job that has failed already is ended in both.
int wait_for_job_termination(DirJcr* jcr, int timeout = 0);

// A client ends its backup before it runs its last scripts. Takes what these still have to say, once the backup is stored.
void hear_client_out(DirJcr* jcr);

// Takes leave of the client once the catalog has its backup: a client may wait for that before it deletes what it has saved.
void confirm_backup(DirJcr* jcr);

// For a failed or cancelled job at its end: takes leave of the storage daemon, and wakes the message thread if one still
// waits for it.
void end_storage_connection(DirJcr* jcr);

// --- Queue (life/jobq.cc) -------------------------------------------------------------------------------------------

struct jobq_t; // director/job/life/jobq.h
extern jobq_t job_queue;
int jobq_init(jobq_t* queue, int max_workers, void* (*engine)(void* jcr));

// Ends the queue: jobs that still wait are cancelled and end, running ones are waited for.
int jobq_destroy(jobq_t* queue);

// Gives the job to the queue, which takes a use of its own. 0, or the error for which it wasn't taken.
int jobq_add(jobq_t* queue, DirJcr* jcr);

// Lets a waiting job run at once, whatever it waits for, so that it can end. EINVAL: it isn't waiting.
int jobq_remove(jobq_t* queue, DirJcr* jcr);

// For the worker of a backup that has ended (life/rerun.cc): whether its Job wants it to run once more, and has it do
// so: the same record when it has written nothing, else a new job with all that this run was asked for.
bool wants_rerun(const DirJcr* jcr);
void run_again(DirJcr* jcr);

// The last backup of the Job can't be restored any more, since this job takes the volume with its Full. That shall not last until
// the Job's next night: it runs again as soon as this job has ended, several one after the other. One that is about to begin sees
// to it itself.
void save_anew(DirJcr* jcr, const char* name, const MEDIA_DBR* volume);

// A read slot of rstore, also for restores that change their storage while they run. False: all are taken. Giving one
// back, or having none, is fine at any time; never call them with the queue's lock held.
bool inc_read_store(DirJcr* jcr);
bool wait_for_read_store(DirJcr* jcr, int seconds); // the same, but waits for one; a cancel ends that
void dec_read_store(DirJcr* jcr);
void dec_write_store(DirJcr* jcr);

// --- Job thread, monitor, cancel (life/job_thread.cc, life/job_cancel.cc) -------------------------------------------

void init_job_server(int max_workers); // the queue and the job monitor
int term_job_server();                 // waits until all jobs have ended
void* job_thread(void* jcr);           // the queue's engine

// Cancels a job wherever it is: in the queue, or in the daemons and in the threads that work for it here. A daemon that
// doesn't answer holds up the caller for some twenty seconds, and the job for one. `ua` gets the daemons' answers and
// may be null. Without `cancel` only the daemons are told, and the job ends with them.
bool cancel_job(UAContext* ua, DirJcr* jcr, bool cancel = true);
void cancel_job_later(DirJcr* jcr);          // the same on a thread of its own, for callers that can't wait
void end_stopped_job(DirJcr* jcr);           // a cancelled one, when its daemons were told but don't end it
void cancel_storage_daemon_job(DirJcr* jcr); // once for each job, when the file daemon's side has failed
void sd_msg_thread_send_signal(DirJcr* jcr, int signal);

// Duplicate control. Always true; a job that must not run has the status 'A' and a message.
bool allow_duplicate_job(DirJcr* jcr);
void create_clones(DirJcr* jcr);
bool run_console_command(JCR* jcr, const char* command);
bool job_check_maxrunschedtime(DirJcr* jcr);

// --- Schedule (life/scheduler.cc) -----------------------------------------------------------------------------------

DirJcr* wait_for_next_job(const char* one_shot_job); // blocks until a job is due; null when the director stops
// A job beside its schedule, which chooses the pool as for its Fulls. Null: no schedule runs the Job any more.
DirJcr* make_extra_job(const char* name);
void invalidate_schedules();
void term_scheduler(); // ends the wait above; callable from any thread
// A Run is due on the day that `when` lies in, at whatever hour (life/run_plan.cc).
bool is_run_day(const RUN* run, utime_t when);

// --- Pruning after a job (volumes/autoprune.cc) ---------------------------------------------------------------------

void do_autoprune(DirJcr* jcr);
void prune_volumes(DirJcr* jcr, bool InChanger, MEDIA_DBR* mr, STORE* store, bool also_needed);

// --- Director plug-ins (life/dir_plugins.cc) ------------------------------------------------------------------------

enum DirPluginEvent : int32_t {
    DIR_EVENT_JOB_START = 1,     // the job has its row in the catalog
    DIR_EVENT_JOB_END = 2,       // after its last scripts
    DIR_EVENT_JOB_INIT = 3,      // its type is set up
    DIR_EVENT_JOB_RUN = 4,       // before its main work
    DIR_EVENT_VOLUME_PURGED = 5, // its name is in VolumeName
    DIR_EVENT_NEW_VOLUME = 6,    // a legal name left in VolumeName is taken
};

void load_dir_plugins(const char* plugin_dir);
void new_plugins(DirJcr* jcr);
void free_plugins(DirJcr* jcr);
int generate_plugin_event(DirJcr* jcr, int event, void* value = nullptr);
const char* job_code_callback_director(JCR* jcr, const char* code);
