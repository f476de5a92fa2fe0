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

// The level that the job was asked for, when its set-up raised it: the words for the report say so. Else 0.
int32_t raised_from(const DirJcr* jcr) {
    for (int32_t level : {L_INCREMENTAL, L_DIFFERENTIAL}) {
        if (std::string(" (upgraded from ") + level_to_str(level) + ")" == jcr->since) return level;
    }
    return 0;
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
        if (const int32_t asked = raised_from(jcr)) jcr->jr.JobLevel = asked;
        return false;
    }
    jcr->jr.PoolId = get_or_create_pool_record(jcr, jcr->pool->hdr.name);
    if (jcr->jr.PoolId == 0) return false;
    apply_pool_storage(jcr);
    if (!jcr->wstorage || jcr->wstorage->empty()) {
        Jmsg(jcr, M_FATAL, 0, "No Storage specification found in Job or Pool.\n");
        return false;
    }
    create_clones(jcr);
    return true;
}

// --- The run --------------------------------------------------------------------------------------------------------

namespace {

// A job may have waited for the very Full that it lacked at its set-up. Its pool was chosen by then, so no other level is
// changed: a Full would be kept as long as a Differential. Its clones were told the level, and take part.
void settle_level(DirJcr* jcr) {
    const int32_t asked = raised_from(jcr);
    if (asked == 0 || jcr->getJobLevel() != L_FULL || jcr->job->run) return;
    jcr->jr.JobLevel = asked;
    jcr->jr.JobId = 0; // asks for the job that this one builds on
    const bool is_there = db_find_job_start_time(jcr, jcr->db, &jcr->jr, &jcr->stime, jcr->PrevJob);
    jcr->jr.JobId = jcr->JobId;
    jcr->jr.JobLevel = L_FULL;
    if (!is_there) return;
    jcr->jr.JobLevel = asked;
    jcr->setJobLevel(asked);
    get_level_since_time(jcr, jcr->since, sizeof(jcr->since));
    if (jcr->getJobLevel() == L_FULL) return;
    Jmsg(jcr, M_INFO, 0, "What it builds on has been saved while it waited. Doing %s backup.\n",
         level_to_str(jcr->getJobLevel()));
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
    settle_level(jcr);
    if (!store_start(jcr)) return false;
    note_next_run(jcr);

    jcr->setJobStatus(JS_WAIT_SD);
    if (!connect_to_storage_daemon(jcr, RETRY_INTERVAL, SDConnectTimeout, 1) ||
        !start_storage_daemon_job(jcr, nullptr, jcr->wstorage, false)) {
        return false;
    }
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
