// Starting a job from a console: what the arguments of a run command say (run_ctx), how it gets into the record of a
// new job, and the dialogue that shows the job to the operator before it starts. Restores are started the same way.
//
//    scan_run_command_line_arguments    arguments -> run_ctx, with every resource that the job needs   (run_args.cc)
//    set_run_context_in_jcr             run_ctx -> job record                                          (run.cc)
//    confirm_run                        summary, question, changes; then the step above again          (run_dialog.cc)
//    start_job                          into the queue                                                 (run.cc)
#pragma once

#include <string>

#include "director/console/console.h"

// Texts point into the session's arguments, which the next answer that is parsed replaces. So set_run_context_in_jcr
// takes every text over and clears its field, and a repeated pass applies nothing twice.
struct run_ctx {
    const char* job_name = nullptr;
    const char* level_name = nullptr;
    const char* jobid_text = nullptr;
    const char* storage_name = nullptr;
    const char* pool_name = nullptr;
    const char* where = nullptr;
    const char* fileset_name = nullptr;
    const char* client_name = nullptr; // of the backup that a restore reads; only shown
    const char* bootstrap = nullptr;
    const char* regexwhere = nullptr;
    const char* restore_client_name = nullptr; // the client that the job runs on
    const char* comment = nullptr;
    const char* media_type = nullptr;
    const char* next_pool_name = nullptr;
    const char* replace = nullptr; // once the record is set: the name of its replace option
    const char* when = nullptr;
    const char* verify_job_name = nullptr;
    const char* catalog_name = nullptr;
    const char* migration_job_name = nullptr;
    const char* since = nullptr;
    const char* plugin_options = nullptr;
    const char* verify_list = nullptr;

    JOB* job = nullptr;
    JOB* verify_job = nullptr;
    JOB* migration_job = nullptr;
    USTORE store;
    bool store_chosen = false; // by the operator; else it is the Job's or its pool's
    CLIENT* client = nullptr;
    FILESET* fileset = nullptr;
    POOL* pool = nullptr;
    const char* pool_source = nullptr; // who chose the pool; null: it is the Job's
    POOL* next_pool = nullptr;         // null: the Job's or the pool's own
    CAT* catalog = nullptr;            // null: the Job's

    int32_t priority = 0; // 0: the Job's
    int32_t files = 0;
    bool cloned = false;
    bool modifying = false; // the arguments answer the question whether to run: they may replace earlier ones
    bool all_jobids = false;
    int32_t spool_data = 0;
    bool spool_data_given = false;
    int32_t accurate = 0;
    bool accurate_given = false;
    int32_t ignore_duplicate_check = 0;
    bool ignore_duplicate_check_given = false;

    // Only for jobs that a program starts for a resource.
    const char* job_resname = nullptr;
    const char* run_before_job = nullptr;
    const char* run_after_job = nullptr;
    int32_t agent_type = 0;
    int32_t job_level = 0;
    int64 bytes = 0;
    int32_t user_id = 0;
    int32_t backup_location = 0;
    int32_t vol_session_id = 0;
    int32_t vol_session_time = 0;
    int32_t jobid_number = 0;
    int32_t parent_jobid = 0;

    // What the summaries show of texts that are gone by then.
    std::string shown_client;
    std::string shown_verify_list;
};

// Reads the session's arguments from the second one on. False after a message.
bool scan_run_command_line_arguments(UAContext* ua, run_ctx& rc);

// Takes another Job, with its own resources in place of the old one's. False after a message.
bool use_job(UAContext* ua, run_ctx& rc, JOB* job);

// The next pool of the job: the one chosen, the Job's, or the pool's. May be null.
POOL* next_pool_of(const run_ctx& rc);

// Makes the record of the new job, with the defaults of its Job and what a restore command has left for it in the
// session's control record. Null after a message.
DirJcr* new_job_record(UAContext* ua, run_ctx& rc);

// Brings the context into the record, also after every change to either. False after a message.
bool set_run_context_in_jcr(UAContext* ua, DirJcr* jcr, run_ctx& rc);

// Drops what a restore command has left in the control record for a job that doesn't start.
void forget_restore(DirJcr* control);

// Whether the session may have a job read this bootstrap file. What such a file names is restored whatever the access
// lists say, so a limited console gets only what its restore command has just made. False after a message.
bool may_use_bootstrap(UAContext* ua, const char* name);
bool may_use_plugin_options(UAContext* ua, const char* options); // the same for these

// Replaces the record's bootstrap file (null: none). One that was made for this job alone is deleted.
void set_bootstrap(DirJcr* jcr, const char* name);
void set_where(DirJcr* jcr, const char* where, const char* regexwhere); // replaces both; null: none

void set_start_time(UAContext* ua, DirJcr* jcr, const char* text); // empty: now

// Queues the job and gives back the caller's use. The JobId, or 0.
uint32_t start_job(UAContext* ua, DirJcr* jcr, run_ctx& rc);
void drop_job(UAContext* ua, DirJcr* jcr); // "Job not run."; the record may be null

enum class RunAnswer { start, again, stop };
RunAnswer confirm_run(UAContext* ua, DirJcr* jcr, run_ctx& rc);

// Starts the job that the session's arguments describe, without summary or question; a restore also gets the identity
// of the backup that it reads. The JobId, or 0 after a message.
uint32_t run_resjob(UAContext* ua, const char* command);
