// Starts the jobs of backup and copy policies, and takes policies in and out of the schedule.
#include "director/mgmt/tables/run_policy.h"

#include <cstring>

#include "applog/clog.h"
#include "config/res.h"
#include "director/config/generation.h"
#include "director/job/jobs.h"
#include "director/mgmt/config/gen_config.h"
#include "director/mgmt/mgmt.h"

namespace {

// Finds the Job resource behind a policy's name and either starts it or switches it on and off.
// run_policy asks for the session's right to the Job, its pool, storage, client and fileset before
// it makes a job record, so a refusal leaves none behind. has_job and enable_job pin the
// configuration for their lookup and must give it back before they return.
bool allowed(UAContext* ua, int acl, const char* kind, const char* name) {
    if (acl_access_ok(ua, acl, name)) return true;
    LOGMSG(AL_DEBUG, "No authorization. %s \"%s\".", kind, name);
    return false;
}

// What the session may use of the Job. Returns the error number.
int check_job(UAContext* ua, const char* kind, JOB* job) {
    const char* name = job->hdr.name;
    if (!acl_access_ok(ua, JOB_ACL, name)) {
        LOGMSG(AL_DEBUG, "No authorization. %s %s.", kind, name);
        return MGMT_NOT_ALLOWED;
    }
    if (!job->pool) {
        LOGMSG(AL_DEBUG, "%s %s no pool.", kind, name);
        return MGMT_NO_POOL;
    }
    // The pool's name is read here, so the test for a missing pool has to come first; the storage
    // below follows the same order.
    if (!allowed(ua, POOL_ACL, "pool", job->pool->hdr.name)) return MGMT_NOT_ALLOWED;
    USTORE storage;
    get_job_storage(&storage, job, nullptr);
    if (!storage.store) {
        LOGMSG(AL_DEBUG, "%s %s no store.", kind, name);
        return MGMT_NO_STORAGE;
    }
    return allowed(ua, STORAGE_ACL, "store", storage.store->hdr.name) &&
                   allowed(ua, CLIENT_ACL, "client", job->client->hdr.name) &&
                   allowed(ua, FILESET_ACL, "fileset", job->fileset->hdr.name)
               ? MGMT_OK
               : MGMT_NOT_ALLOWED;
}

// A level's letter goes into statements and protocol lines.
bool is_level(int32_t level) {
    // The table ends with a row without a name. An unknown level stops there and yields null,
    // which counts as false.
    const s_jl* row = joblevels;
    while (row->level_name && row->level != level) row++;
    return row->level_name;
}

} // namespace

int run_policy(UAContext* ua, const char* kind, const std::string& name, int32_t level) {
    auto* job = reinterpret_cast<JOB*>(GetResWithName(R_JOB, name.c_str()));
    if (!job) {
        LOGMSG(AL_DEBUG, "%s %s not found.", kind, name.c_str());
        return MGMT_NO_JOB;
    }
    if (int error = check_job(ua, kind, job)) return error;
    DirJcr* jcr = new_dir_jcr(ua->jcr); // with the configuration that the Job was found in
    // Stays 0 when the level is unknown, the defaults can't be set or run_job gives 0, so these
    // failures share one answer below.
    uint32_t JobId = 0;
    if (is_level(level) && set_jcr_defaults(jcr, job)) {
        // The mark moves to the new job: the session's own record gives it up.
        jcr->unlink_bsr = ua->jcr->unlink_bsr;
        ua->jcr->unlink_bsr = false;
        jcr->setJobLevel(level);
        JobId = run_job(jcr);
    }
    // Also reached when nothing was started. JobId is a copy, so the log below no longer needs the
    // record.
    free_jcr(jcr);
    if (JobId == 0) {
        LOGMSG(AL_DEBUG, "Run %s %s failed.", kind, name.c_str());
        return MGMT_RUN_FAILED;
    }
    LOGMSG(AL_DEBUG, "run %s success JobId=%u.", strcmp(kind, "BackupPolicy") == 0 ? "backuppolicy" : kind, JobId);
    return MGMT_OK;
}

bool has_job(const char* policy) {
    ConfigGeneration* generation = pin_configuration();
    bool there = find_resource(generation, R_JOB, policy);
    unpin_configuration(generation);
    if (!there) LOGMSG(AL_ERROR, "no job:%s find in memory.", policy);
    return there;
}

void enable_job(const char* policy, bool enable) {
    ConfigGeneration* generation = pin_configuration();
    auto* job = reinterpret_cast<JOB*>(find_resource(generation, R_JOB, policy));
    if (job) {
        LOGMSG(AL_DEBUG, "job:%s,wjob:%s.", job->hdr.name, policy);
        // Written into the pinned generation itself, hence before the unpin.
        job->enabled = enable;
    }
    unpin_configuration(generation);
    load_conf_from_database();
}
