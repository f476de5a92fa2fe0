// The run command: the record of the job that it starts, made from the arguments (run_args.cc) and, unless the operator
// has said yes beforehand, changed and confirmed in a dialogue (run_dialog.cc).
#include <strings.h>
#include <unistd.h>

#include <cstring>
#include <utility>

#include "applog/clog.h"
#include "director/console/commands.h"
#include "director/console/run/run_ctx.h"
#include "director/job/jobs.h"
#include "director/job/restore_check.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

// --- The new record -------------------------------------------------------------------------------------------------

namespace {

// A reload may come between the look-up of a resource and the start of the job, and the record pins only the
// configuration of its making: the job gets the resources of the same names from that one.
template<class T>
bool adopt(UAContext* ua, DirJcr* jcr, int type, T*& resource) {
    if (!resource) return true;
    RES* own = find_resource(jcr->config, type, resource->hdr.name);
    if (!own) {
        ua->error_msg("The configuration has changed: \"%s\" is not the same any more. Please repeat the command.\n",
                      resource->hdr.name);
        return false;
    }
    resource = reinterpret_cast<T*>(own);
    return true;
}

bool adopt_resources(UAContext* ua, DirJcr* jcr, run_ctx& rc) {
    return adopt(ua, jcr, R_JOB, rc.job) && adopt(ua, jcr, R_JOB, rc.verify_job) &&
           adopt(ua, jcr, R_JOB, rc.migration_job) && adopt(ua, jcr, R_STORAGE, rc.store.store) &&
           adopt(ua, jcr, R_CLIENT, rc.client) && adopt(ua, jcr, R_FILESET, rc.fileset) &&
           adopt(ua, jcr, R_POOL, rc.pool) && adopt(ua, jcr, R_POOL, rc.next_pool) &&
           adopt(ua, jcr, R_CATALOG, rc.catalog);
}

// Gives the record the defaults of the Job. The bootstrap file is one of them unless the request has named its own.
bool take_job(DirJcr* jcr, JOB* job) {
    POOLMEM* bootstrap = jcr->RestoreBootstrap;
    bool is_default = bootstrap && jcr->job->bootstrap && strcmp(bootstrap, jcr->job->bootstrap) == 0;
    if (is_default) free_and_null_pool_memory(bootstrap);
    jcr->RestoreBootstrap = nullptr;
    bool taken = set_jcr_defaults(jcr, job);
    if (bootstrap) {
        free_and_null_pool_memory(jcr->RestoreBootstrap);
        jcr->RestoreBootstrap = bootstrap;
    }
    return taken;
}

// The control record holds what a restore command has left for the job that it starts now: the JobIds, and whether the
// bootstrap file was made for it. A job that starts others has both for itself.
bool has_restore(const DirJcr* control) {
    return control->JobId == 0;
}

void take_over_restore(DirJcr* control, DirJcr* jcr, const run_ctx& rc) {
    if (!has_restore(control)) return;
    if (rc.bootstrap) {
        set_bootstrap(jcr, rc.bootstrap);
        jcr->unlink_bsr =
            control->unlink_bsr && control->RestoreBootstrap && strcmp(rc.bootstrap, control->RestoreBootstrap) == 0;
        if (jcr->unlink_bsr) control->unlink_bsr = false;
    }
    std::swap(jcr->JobIds, control->JobIds);
    std::swap(jcr->restore_check, control->restore_check);
}

void replace_text(char*& field, const char* text) {
    bfree_and_null(field);
    if (text) field = bstrdup(text);
}

void set_text(POOLMEM*& field, const char* text) {
    if (!field) field = get_pool_memory(PM_MESSAGE);
    pm_strcpy(field, text);
}

} // namespace

void forget_restore(DirJcr* control) {
    if (!has_restore(control)) return;
    if (control->unlink_bsr && control->RestoreBootstrap) unlink(control->RestoreBootstrap);
    control->unlink_bsr = false;
    free_and_null_pool_memory(control->JobIds);
    free_restore_check(control);
}

DirJcr* new_job_record(UAContext* ua, run_ctx& rc) {
    DirJcr* jcr = new_dir_jcr();
    if (adopt_resources(ua, jcr, rc) && take_job(jcr, rc.job)) {
        take_over_restore(ua->jcr, jcr, rc);
    } else {
        free_jcr(jcr);
        jcr = nullptr;
    }
    forget_restore(ua->jcr);
    return jcr;
}

bool may_use_bootstrap(UAContext* ua, const char* name) {
    const DirJcr* control = ua->jcr;
    if (!ua->console_res || !*name) return true;
    if (control->unlink_bsr && control->RestoreBootstrap && strcmp(name, control->RestoreBootstrap) == 0) return true;
    ua->send_msg("No authorization for \"bootstrap\" specification.\n");
    return false;
}

bool may_use_plugin_options(UAContext* ua, const char* options) {
    if (!have_restricted_acl(ua, PLUGIN_OPTIONS_ACL) || acl_access_ok(ua, PLUGIN_OPTIONS_ACL, options)) return true;
    ua->send_msg("No authorization for \"pluginoptions\" specification.\n");
    return false;
}

void set_bootstrap(DirJcr* jcr, const char* name) {
    if (name && jcr->RestoreBootstrap && strcmp(name, jcr->RestoreBootstrap) == 0) return;
    if (jcr->unlink_bsr && jcr->RestoreBootstrap) unlink(jcr->RestoreBootstrap);
    jcr->unlink_bsr = false;
    free_restore_check(jcr); // what was missing of the choice that the other file was made for
    free_and_null_pool_memory(jcr->RestoreBootstrap);
    if (name) {
        jcr->RestoreBootstrap = get_pool_memory(PM_FNAME);
        pm_strcpy(jcr->RestoreBootstrap, name);
    }
}

void set_where(DirJcr* jcr, const char* where, const char* regexwhere) {
    replace_text(jcr->where, where);
    replace_text(jcr->RegexWhere, regexwhere);
}

void set_start_time(UAContext* ua, DirJcr* jcr, const char* text) {
    utime_t when = str_to_utime(text);
    if (when == 0) {
        if (*text) ua->send_msg("Invalid time, using current time.\n");
        when = time(nullptr);
    }
    jcr->sched_time = jcr->initial_sched_time = when;
}

// --- The context into the record ------------------------------------------------------------------------------------

namespace {

void set_resources(DirJcr* jcr, run_ctx& rc) {
    jcr->verify_job = rc.verify_job;
    jcr->pool = rc.pool;
    set_text(jcr->pool_source, rc.pool_source ? rc.pool_source : "Job resource");
    if (rc.pool_source) { // what the operator has chosen holds for every level
        jcr->full_pool = jcr->inc_pool = jcr->diff_pool = nullptr;
    }
    jcr->next_pool = next_pool_of(rc);
    if (rc.next_pool) {
        set_text(jcr->next_pool_source, "Command input");
        jcr->run_next_pool_override = true;
    }
    set_rwstorage(jcr, &rc.store);
    jcr->run_storage_override = rc.store_chosen;
    jcr->client = rc.client;
    set_text(jcr->client_name, rc.client->hdr.name);
    if (rc.media_type) set_text(jcr->media_type, rc.media_type);
    jcr->fileset = rc.fileset;
    jcr->ExpectedFiles = static_cast<uint32_t>(rc.files);
    if (rc.catalog) {
        jcr->catalog = rc.catalog;
        set_text(jcr->catalog_source, "User input");
    }
}

void set_texts(UAContext* ua, DirJcr* jcr, run_ctx& rc) {
    if (rc.comment) set_text(jcr->comment, rc.comment);
    if (rc.where || rc.regexwhere) set_where(jcr, rc.where, rc.regexwhere);
    if (rc.bootstrap) set_bootstrap(jcr, rc.bootstrap);
    if (rc.plugin_options) replace_text(jcr->plugin_options, rc.plugin_options);
    if (rc.since) set_text(jcr->stime, rc.since);
    if (rc.when) set_start_time(ua, jcr, rc.when);
    rc.comment = rc.where = rc.regexwhere = rc.bootstrap = rc.plugin_options = rc.since = rc.when = nullptr;
    rc.media_type = nullptr;
}

bool set_replace(UAContext* ua, DirJcr* jcr, run_ctx& rc) {
    const s_kw* option = ReplaceOptions;
    if (rc.replace) {
        while (option->name && strcasecmp(option->name, rc.replace) != 0) option++;
        if (!option->name) {
            ua->send_msg("Invalid replace option: %s\n", rc.replace);
            return false;
        }
    } else {
        while (option->name && option->token != rc.job->replace) option++;
        if (!option->name) option = ReplaceOptions;
    }
    jcr->replace = option->token;
    rc.replace = option->name;
    return true;
}

bool set_level(UAContext* ua, DirJcr* jcr, run_ctx& rc) {
    if (rc.level_name && !get_level_from_name(jcr, rc.level_name)) {
        ua->send_msg("Level \"%s\" not valid.\n", rc.level_name);
        return false;
    }
    rc.level_name = nullptr;
    return true;
}

void set_jobids(DirJcr* jcr, run_ctx& rc) {
    if (!rc.jobid_text) return;
    jcr->TargetJobId = to_jobid(str_to_int64(rc.jobid_text));
    set_text(jcr->JobIds, rc.jobid_text);
    jcr->alljobid = rc.all_jobids;
    rc.jobid_text = nullptr;
    rc.all_jobids = false;
}

void set_numbers(DirJcr* jcr, run_ctx& rc) {
    if (rc.priority != 0) jcr->JobPriority = rc.priority;
    rc.priority = 0;
    if (rc.cloned) {
        jcr->cloned = true;
        jcr->ParentJobId = static_cast<uint32_t>(rc.parent_jobid);
        rc.cloned = false;
        LOGMSG(AL_DEBUG, "set ParentJobId JobId=%d ParentJobId=%d\n", static_cast<int>(jcr->JobId.get()),
               rc.parent_jobid);
    }
    if (rc.spool_data_given) jcr->spool_data = rc.spool_data != 0;
    if (rc.accurate_given) jcr->accurate = rc.accurate != 0;
    if (rc.ignore_duplicate_check_given) jcr->IgnoreDuplicateCheck = rc.ignore_duplicate_check != 0;
}

bool writes_to_next_pool(const DirJcr* jcr) {
    return jcr->is_JobType(JT_COPY) || jcr->is_JobType(JT_MIGRATE) ||
           (jcr->is_JobType(JT_BACKUP) && jcr->getJobLevel() == L_VIRTUAL_FULL);
}

} // namespace

bool set_run_context_in_jcr(UAContext* ua, DirJcr* jcr, run_ctx& rc) {
    if (!adopt_resources(ua, jcr, rc) || (jcr->job != rc.job && !take_job(jcr, rc.job))) return false;
    set_resources(jcr, rc);
    set_texts(ua, jcr, rc);
    if (!set_replace(ua, jcr, rc) || !set_level(ua, jcr, rc)) return false;
    set_jobids(jcr, rc);
    set_numbers(jcr, rc);
    if (jcr->is_JobType(JT_BACKUP) && jcr->getJobLevel() != L_VIRTUAL_FULL) { // as its set-up will do
        apply_pool_overrides(jcr);
        apply_pool_storage(jcr);
    }
    return !writes_to_next_pool(jcr) || set_mac_wstorage(ua, jcr, rc.pool, jcr->next_pool, jcr->next_pool_source);
}

// --- The command ----------------------------------------------------------------------------------------------------

uint32_t start_job(UAContext* ua, DirJcr* jcr, run_ctx&) {
    uint32_t JobId = run_job(jcr);
    free_jcr(jcr);
    if (JobId == 0) {
        ua->error_msg("Job failed.\n");
    } else {
        char number[EDIT_BUFFER_SIZE];
        ua->send_msg("Job queued. JobId=%s\n", edit_uint64(JobId, number));
    }
    return JobId;
}

void drop_job(UAContext* ua, DirJcr* jcr) {
    ua->send_msg("Job not run.\n");
    if (jcr) {
        set_bootstrap(jcr, nullptr);
        free_jcr(jcr);
    } else {
        forget_restore(ua->jcr);
    }
}

int run_cmd(UAContext* ua, const char*) {
    run_ctx rc;
    DirJcr* jcr = nullptr;
    if (open_client_db(ua) && scan_run_command_line_arguments(ua, rc)) jcr = new_job_record(ua, rc);
    RunAnswer answer = RunAnswer::again;
    while (jcr && answer == RunAnswer::again) {
        if (!set_run_context_in_jcr(ua, jcr, rc)) {
            answer = RunAnswer::stop;
        } else if (ua->batch || find_arg(ua, "yes") > 0) {
            answer = RunAnswer::start;
        } else {
            answer = confirm_run(ua, jcr, rc);
        }
    }
    if (jcr && answer == RunAnswer::start) return static_cast<int>(start_job(ua, jcr, rc));
    drop_job(ua, jcr);
    return 0;
}
