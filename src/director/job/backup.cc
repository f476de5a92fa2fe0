// Backup jobs: their set-up, and the director's side of the run. The storage daemon is ready before the file daemon is
// told to begin; from then on the data goes past the director, and it serves both until they report their end.
// Virtual fulls read volumes instead of a client and have a file of their own.
#include <cstring>
#include <ctime>
#include <string>

#include "applog/clog.h"
#include "cats/client_state.h"
#include "cats/helpers.h"
#include "cats/mgmt.h"
#include "director/director.h"
#include "director/job/backup_check.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "director/mgmt/config/policy_schedule.h"
#include "lib/messages/report.h"

namespace {

constexpr int RETRY_INTERVAL = 10; // seconds between two tries to connect

// The level that the job was asked for, also when its set-up raised it: the words for the report say so.
int32_t asked_level(const DirJcr* jcr) {
    for (int32_t level : {L_INCREMENTAL, L_DIFFERENTIAL}) {
        if (std::string(" (upgraded from ") + level_to_str(level) + ")" == jcr->since) return level;
    }
    return jcr->getJobLevel();
}

// The job's row gets the pool, and its storages are those that the pool wants.
bool use_pool(DirJcr* jcr) {
    jcr->jr.PoolId = get_or_create_pool_record(jcr, jcr->pool->hdr.name);
    if (jcr->jr.PoolId == 0) return false;
    apply_pool_storage(jcr);
    if (jcr->wstorage && !jcr->wstorage->empty()) return true;
    Jmsg(jcr, M_FATAL, 0, "No Storage specification found in Job or Pool.\n");
    return false;
}

} // namespace

bool do_backup_init(DirJcr* jcr) {
    if (jcr->is_wjcr) return true; // it takes everything from the job that reads
    if (jcr->getJobLevel() == L_VIRTUAL_FULL) return do_vbackup_init(jcr);
    free_rstorage(jcr);
    if (!get_or_create_fileset_record(jcr)) return false;
    get_level_since_time(jcr, jcr->since, sizeof(jcr->since));
    apply_pool_overrides(jcr);
    if (!allow_duplicate_job(jcr) || jcr->is_job_canceled()) {
        // Mostly it gives way to the very Full that it lacks: recorded as a failed Full, it would have that run again.
        jcr->jr.JobLevel = asked_level(jcr);
        return false;
    }
    if (!use_pool(jcr)) return false;
    create_clones(jcr);
    return true;
}

// --- The run --------------------------------------------------------------------------------------------------------

namespace {

// False: another job has saved what this one lacked at its set-up, or its last backup or the Full below that has gone.
bool builds_on_the_same(DirJcr* jcr) {
    const int32_t level = jcr->getJobLevel(), asked = asked_level(jcr);
    if (jcr->cloned) return true; // it was told its level
    if (asked != L_INCREMENTAL && asked != L_DIFFERENTIAL) return !lacks_oracle_full(jcr);
    JOB_DBR jr = jcr->jr;
    jr.JobId = 0; // asks for the job that this one builds on
    jr.JobLevel = level == L_FULL ? asked : level;
    POOL_MEM stime(PM_MESSAGE);
    char job[MAX_NAME_LENGTH];
    db_find_job_start_time(jcr, jcr->db, &jr, stime.addr(), job);
    return strcmp(job, jcr->PrevJob) == 0;
}

// The level that the job was asked for is judged anew, and pool and storage follow from it.
bool settle_level(DirJcr* jcr) {
    if (builds_on_the_same(jcr)) return true;
    const int32_t before = jcr->getJobLevel();
    jcr->jr.JobLevel = asked_level(jcr);
    jcr->setJobLevel(jcr->jr.JobLevel);
    get_level_since_time(jcr, jcr->since, sizeof(jcr->since));
    if (jcr->getJobLevel() == before) return true;
    Jmsg(jcr, M_INFO, 0, "What it builds on has changed since it was set up. Doing %s backup.\n",
         level_to_str(jcr->getJobLevel()));
    apply_pool_overrides(jcr);
    if (!jcr->run_storage_override) copy_wstorage(jcr, jcr->job->storage, "Job resource");
    if (!use_pool(jcr)) return false;
    if (jcr->store_bsock && jcr->store_bsock->res != &jcr->wstore->hdr) jcr->store_bsock->close();
    return true;
}

// What the job builds on stays until its client knows it: no other job is given these volumes.
void hold_foundation(DirJcr* jcr) {
    const int32_t level = jcr->getJobLevel();
    Foundation foundation;
    if (level == L_INCREMENTAL || level == L_DIFFERENTIAL) db_get_foundation(jcr, jcr->db, jcr->jr, &foundation);
    hold_earlier_jobs(jcr, list_of(foundation.jobs).c_str());
}

bool store_start(DirJcr* jcr) {
    if (db_update_job_start_record(jcr, jcr->db, &jcr->jr)) return true;
    Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
    return false;
}

// A job that comes from a backup policy: the policy shows when it runs next.
void note_next_run(DirJcr* jcr) {
    const char* name = jcr->job->hdr.name;
    BACKUPPOLICY_DBR policy;
    if (!db_find_backuppolicy_schedule_by_name(jcr, jcr->db, &policy, name)) return;
    char next_run[NEXT_RUN_SIZE] = "";
    getnextruntime(next_run, policy.Schedule);
    free_pool_memory(policy.Schedule);
    LOGMSG(AL_DEBUG, "next run info:%s", next_run);
    if (*next_run) {
        db_update_backuppolicy_next_runtime(jcr, jcr->db, name, static_cast<int>(strlen(name)), next_run,
                                            static_cast<int>(strlen(next_run)));
    }
}

// The storage daemon writes the level on the volume, and may be given the very one that holds the Full: then it is told
// once more.
bool open_storage(DirJcr* jcr) {
    do {
        hold_earlier_jobs(jcr, ""); // of an earlier try
        if (!settle_level(jcr) || !store_start(jcr)) return false;
        jcr->setJobStatus(JS_WAIT_SD);
        if (!connect_to_storage_daemon(jcr, RETRY_INTERVAL, SDConnectTimeout, 1) ||
            !start_storage_daemon_job(jcr, nullptr, jcr->wstorage, false)) {
            return false;
        }
        hold_foundation(jcr);
    } while (!builds_on_the_same(jcr));
    return true;
}

// The outcome doesn't matter: a client that can't limit its speed still saves its files.
void limit_bandwidth(DirJcr* jcr) {
    if (jcr->job->maximumbandwidth > 0) {
        jcr->max_bandwidth = jcr->job->maximumbandwidth;
    } else if (jcr->client->maximumbandwidthperjob > 0) {
        jcr->max_bandwidth = jcr->client->maximumbandwidthperjob;
    }
    if (jcr->max_bandwidth > 0) send_bwlimit(jcr, jcr->Job);
}

// Brings client and storage daemon together, whichever of them calls the other.
bool send_storage_address(DirJcr* jcr) {
    STORE* store = jcr->wstore;
    if (!jcr->sd_calls_client) {
        int32_t port = store->sddport != 0 ? store->sddport : store->sdport;
        return send_store_addr_to_fd(jcr, store, get_storage_address(jcr->client, store), static_cast<uint32_t>(port));
    }
    constexpr int FIRST_VERSION = 5;
    if (jcr->FDVersion < FIRST_VERSION) {
        Jmsg(jcr, M_FATAL, 0, "The File daemon does not support SDCallsClient.\n");
        return false;
    }
    return send_client_addr_to_sd(jcr) && run_storage_and_start_message_thread(jcr, jcr->store_bsock) &&
           send_store_addr_to_fd(jcr, store, store->address, 0);
}

// A restore reads volumes or a bucket, but not both.
void warn_of_other_place(DirJcr* jcr) {
    const int level = jcr->getJobLevel();
    if (level != L_INCREMENTAL && level != L_DIFFERENTIAL) return;
    ClientState state;
    const StateQuestion question = {.ClientId = jcr->jr.ClientId, .FileSetId = jcr->jr.FileSetId, .at = &jcr->jr};
    if (!db_get_client_state(jcr, jcr->db, question, &state) || state.jobs.empty()) return;
    if (level == L_DIFFERENTIAL) state.jobs.resize(1);
    const bool in_bucket = is_bucket(jcr->BackupLocation);
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, "SELECT MIN(JobId) FROM Job WHERE JobId IN (%s) AND (BackupLocation IN (%d,%d))<>%d",
         list_of(state.jobs).c_str(), LOCATION_OSS, LOCATION_S3, in_bucket);
    db_int64_ctx other;
    if (!db_sql_query(jcr->db, query.c_str(), db_int64_handler, &other) || other.count == 0) return;
    Jmsg(jcr, M_WARNING, 0,
         "This backup builds on JobId %lld, which lies %s: no restore reads both at once. Give Jobs that save to a "
         "bucket "
         "a FileSet of their own.\n",
         other.value, in_bucket ? "on Volumes" : "in a bucket");
}

bool start_client(DirJcr* jcr) {
    jcr->setJobStatus(JS_WAIT_FD);
    if (!connect_to_file_daemon(jcr, RETRY_INTERVAL, FDConnectTimeout, 1)) return false;
    jcr->setJobStatus(JS_RUNNING);
    if (!send_level_command(jcr) || !send_include_list(jcr) || !send_exclude_list(jcr)) return false;
    limit_bandwidth(jcr);
    if (!send_storage_address(jcr)) return false;

    jcr->setJobStarted();
    if (!send_runscripts_commands(jcr)) return false;
    jcr->start_time = time(nullptr); // the scripts may have taken long
    jcr->jr.StartTime = jcr->start_time;
    store_start(jcr);
    if (!send_accurate_current_files(jcr)) return false;
    if (jcr->getJobLevel() != L_FULL) hold_earlier_jobs(jcr, "");
    jcr->file_bsock->fsend("backup FileIndex=%ld\n", jcr->JobFiles.get());
    return response(jcr, jcr->file_bsock, "2000 OK backup\n", "backup", true);
}

// The files that wait on their way into the catalog. False: it lacks some.
bool store_files(DirJcr* jcr) {
    return db_write_batch_file_records(jcr) && (!jcr->HasBase || db_commit_base_file_attributes_record(jcr, jcr->db));
}

} // namespace

bool do_backup(DirJcr* jcr) {
    if (jcr->getJobLevel() == L_VIRTUAL_FULL) return do_vbackup(jcr);
    Jmsg(jcr, M_INFO, 0, "Start Backup JobId %u, Job=%s\n", jcr->JobId.get(), jcr->Job);
    jcr->setJobStatus(JS_RUNNING);
    note_next_run(jcr);
    if (!open_storage(jcr)) return false;
    warn_of_other_place(jcr);
    jcr->sd_calls_client = jcr->client->sdcallsclient;
    if ((!jcr->sd_calls_client && !run_storage_and_start_message_thread(jcr, jcr->store_bsock)) || !start_client(jcr)) {
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        wait_for_job_termination(jcr, FDConnectTimeout);
        return false;
    }

    int status = wait_for_job_termination(jcr);
    if (!store_files(jcr) || jcr->is_job_canceled() || status != JS_TERMINATED ||
        !is_backup_whole(jcr, jcr->JobId, jcr->BackupLocation, jcr->SDJobFiles)) {
        return false;
    }
    backup_cleanup(jcr, JS_TERMINATED);
    return true;
}
