// Copy and migration jobs: the data of an earlier backup goes from its volumes to those of another pool, from one storage
// daemon to the next or within one, and no client takes part.
//
// The job that the operator or the schedule starts reads. Its set-up makes a second record, `wjcr`, which writes a new
// backup and has a session, a catalog row and messages of its own. Until everything is on the new volumes, that row is a
// copy that hasn't ended: no other job builds on it, and the earlier backup stays as it was. Then one transaction gives
// it the earlier one's place in time, and for a migration also its place among the backups.
#include <chrono>
#include <ctime>
#include <mutex>
#include <string>
#include <vector>

#include "director/console/console.h"
#include "director/console/purge/purge.h"
#include "director/director.h"
#include "director/job/backup_check.h"
#include "director/job/bootstrap.h"
#include "director/job/daemon_links.h"
#include "director/job/job_report.h"
#include "director/job/jobs.h"
#include "director/job/volumes/pruning_session.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

// --- Set-up ---------------------------------------------------------------------------------------------------------

void start_mac_job(DirJcr* jcr) {
    ConfigurationHold hold(jcr->config);
    UAContext* ua = new_ua_context(jcr);
    ua->batch = true;
    std::string JobId = std::to_string(jcr->TargetJobId);
    std::vector<Argument> arguments = {{"run", nullptr},
                                       {"job", jcr->job->hdr.name},
                                       {"jobid", JobId.c_str()},
                                       {"ignoreduplicatecheck", "yes"},
                                       {"pool", jcr->rpool->hdr.name}};
    if (jcr->next_pool) arguments.push_back({"nextpool", jcr->next_pool->hdr.name});
    set_ua_args(ua, arguments.data(), static_cast<int>(arguments.size()));
    if (int started = run_cmd(ua, ua->cmd)) {
        Jmsg(jcr, M_INFO, 0, "%s JobId %d started.\n", jcr->get_OperationName(), started);
    } else {
        Jmsg(jcr, M_ERROR, 0, "Could not start migration/copy job.\n");
    }
    close_db(ua);
    free_ua_context(ua);
}

bool set_mac_next_pool(DirJcr* jcr, POOL** pool) {
    POOL_DBR row;
    row.PoolId = jcr->jr.PoolId;
    if (!db_get_pool_record(jcr, jcr->db, &row)) {
        Jmsg(jcr, M_FATAL, 0, "Pool for JobId %u not in database. ERR=%s\n", jcr->JobId.get(), db_strerror(jcr->db));
        return false;
    }
    *pool = reinterpret_cast<POOL*>(find_resource(jcr->config, R_POOL, row.Name));
    if (!*pool) {
        Jmsg(jcr, M_FATAL, 0, "Pool resource \"%s\" not found.\n", row.Name);
        return false;
    }
    return apply_wstorage_overrides(jcr, *pool);
}

namespace {

bool is_backup(const JOB_DBR& jr) {
    return (jr.JobType == JT_BACKUP || jr.JobType == JT_JOB_COPY) &&
           (jr.JobStatus == JS_TERMINATED || jr.JobStatus == JS_WARNINGS);
}

// 1: there is something to read, 0: there is nothing to do, -1: failed.
int find_earlier_job(DirJcr* jcr) {
    int found = getJob_to_migrate(jcr);
    if (found <= 0) return found;
    const JOB_DBR& earlier = jcr->previous_jr;
    if (!is_backup(earlier)) {
        Jmsg(jcr, M_FATAL, 0, "JobId %u is no backup that has ended well.\n", earlier.JobId);
        return -1;
    }
    db_list_ctx bases;
    if (!db_get_used_base_jobids(jcr, jcr->db, std::to_string(earlier.JobId).c_str(), &bases)) {
        Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
        return -1;
    }
    if (bases.count > 0) {
        Jmsg(jcr, M_FATAL, 0, "Cannot Copy/Migrate job using BaseJob.\n");
        return -1;
    }
    if (!is_backup_whole(jcr, earlier.JobId, earlier.BackupLocation, earlier.JobFiles)) return -1;
    if (create_restore_bootstrap_file(jcr) < 0) {
        Jmsg(jcr, M_FATAL, 0, "Create bootstrap file failed.\n");
        return -1;
    }
    if (jcr->ExpectedFiles > 0) return 1;
    jcr->setJobStatus(JS_TERMINATED);
    Jmsg(jcr, M_INFO, 0, "Previous Job has no data to %s.\n", jcr->get_ActionName(false));
    return 0;
}

// The record that writes: another job of the earlier one's Job, in everything but its type and its pool.
bool make_writing_record(DirJcr* jcr) {
    const JOB_DBR& earlier = jcr->previous_jr;
    auto* job = reinterpret_cast<JOB*>(find_resource(jcr->config, R_JOB, earlier.Name));
    if (!job) {
        Jmsg(jcr, M_FATAL, 0, "Previous Job resource not found for \"%s\".\n", earlier.Name);
        return false;
    }
    DirJcr* wjcr = new_dir_jcr(jcr);
    bool ready = set_jcr_defaults(wjcr, job);
    wjcr->is_wjcr = true;
    wjcr->IgnoreDuplicateCheck = true; // it is no second run of that Job
    wjcr->skip_time_limits = true;
    wjcr->previous_jr = earlier;
    wjcr->setJobLevel(earlier.JobLevel);
    wjcr->m_AgentType = jcr->m_AgentType = earlier.AgentType;
    jcr->lock();
    jcr->wjcr = wjcr;
    jcr->unlock();
    if (!ready || !setup_job(wjcr)) {
        Jmsg(jcr, M_FATAL, 0, "setup job failed.\n");
        return false;
    }
    JOB_DBR own = wjcr->jr;
    wjcr->jr = earlier;
    wjcr->jr.JobId = own.JobId;
    wjcr->jr.JobType = own.JobType;
    bstrncpy(wjcr->jr.Job, own.Job);
    wjcr->jr.PoolId = jcr->jr.PoolId;
    wjcr->jr.PriorJobId = earlier.JobId;
    wjcr->jr.RealEndTime = 0;
    wjcr->jr.PurgedFiles = 0;
    wjcr->jr.JobErrors = 0;
    wjcr->pool = jcr->pool;
    wjcr->next_pool = jcr->next_pool;
    wjcr->spool_data = jcr->job->spooldata;
    std::swap(wjcr->spool_size, jcr->spool_size);
    jcr->spool_size = 0;
    return true;
}

} // namespace

bool do_mac_init(DirJcr* jcr) {
    POOL* pool;
    if (!read_own_pool(jcr)) return false;
    if (!get_or_create_fileset_record(jcr)) {
        Jmsg(jcr, M_FATAL, 0, "Could not get or create the FileSet record.\n");
        return false;
    }
    if (!set_mac_next_pool(jcr, &pool)) return false;
    if (pool->storage && !jcr->run_storage_override) copy_rstorage(jcr, pool->storage, "Pool resource");
    // Before others are started. Those are asked when they run, as this one is once more.
    if (jcr->TargetJobId == 0 && !has_two_devices(jcr, jcr->rstorage, jcr->wstorage)) return false;
    int found = find_earlier_job(jcr);
    return found == 0 || (found > 0 && make_writing_record(jcr));
}

// --- The run --------------------------------------------------------------------------------------------------------

namespace {

constexpr int RETRY_INTERVAL = 10; // seconds between two tries to connect

// While the job runs, the storage that is written belongs to the writing record.
class WriteStorageLoan {
public:
    explicit WriteStorageLoan(DirJcr* jcr) : jcr_(jcr) {
        free_rwstorage(jcr_->wjcr);
        pass(jcr_, jcr_->wjcr);
    }
    ~WriteStorageLoan() { pass(jcr_->wjcr, jcr_); }
    WriteStorageLoan(const WriteStorageLoan&) = delete;
    WriteStorageLoan& operator=(const WriteStorageLoan&) = delete;

private:
    static void pass(DirJcr* from, DirJcr* to) {
        std::swap(from->wstorage, to->wstorage);
        std::swap(from->wstore, to->wstore);
    }
    DirJcr* jcr_;
};

bool open_sessions(DirJcr* jcr, DirJcr* wjcr) {
    for (DirJcr* half : {jcr, wjcr}) half->setJobStatus(JS_WAIT_SD);
    for (DirJcr* half : {wjcr, jcr}) {
        if (!connect_to_storage_daemon(half, RETRY_INTERVAL, SDConnectTimeout, 1)) return false;
    }
    if (!has_two_devices(jcr, jcr->rstorage, wjcr->wstorage)) return false;
    jcr->sd_calls_client = jcr->client->sdcallsclient;
    wjcr->sd_calls_client = true;
    wjcr->sd_client = !jcr->sd_calls_client;
    TwoDevicesTurn turn(jcr, jcr->rstorage, wjcr->wstorage);
    return turn.is_held() && start_storage_daemon_job(jcr, jcr->rstorage, nullptr, true) &&
           start_storage_daemon_job(wjcr, nullptr, wjcr->wstorage, false);
}

bool store_starts(DirJcr* jcr, DirJcr* wjcr) {
    for (DirJcr* half : {jcr, wjcr}) {
        half->setJobStarted();
        half->start_time = time(nullptr);
        half->jr.StartTime = half->start_time;
        half->setJobStatus(JS_RUNNING);
        if (db_update_job_start_record(half, half->db, &half->jr)) continue;
        Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(half->db));
        return false;
    }
    return true;
}

uint32_t data_port(const STORE* store) {
    return static_cast<uint32_t>(store->sddport != 0 ? store->sddport : store->sdport);
}

// The writing storage daemon calls the one that reads, or the other way round.
bool join_daemons(DirJcr* jcr, DirJcr* wjcr) {
    if (!jcr->sd_calls_client) {
        return run_storage_and_start_message_thread(jcr, jcr->store_bsock) &&
               send_store_addr_to_sd(wjcr, jcr->Job, jcr->sd_auth_key, jcr->rstore,
                                     get_storage_address(jcr->client, jcr->rstore), data_port(jcr->rstore)) &&
               run_storage_and_start_message_thread(wjcr, wjcr->store_bsock);
    }
    constexpr int FIRST_VERSION = 3;
    if (jcr->SDVersion < FIRST_VERSION) {
        Jmsg(jcr, M_FATAL, 0, "The Storage daemon does not support SDCallsClient.\n");
        return false;
    }
    return run_storage_and_start_message_thread(wjcr, wjcr->store_bsock) &&
           send_store_addr_to_sd(jcr, wjcr->Job, wjcr->sd_auth_key, wjcr->wstore, wjcr->wstore->address,
                                 data_port(wjcr->wstore)) &&
           run_storage_and_start_message_thread(jcr, jcr->store_bsock);
}

// Waits for the end of one half, and takes over what its storage daemon says of it.
bool await_end(DirJcr* half) {
    wait_for_storage_daemon_termination(half);
    int32_t status = half->SDJobStatus;
    half->setJobStatus(status);
    return status == JS_TERMINATED && half->is_JobStatus(JS_TERMINATED);
}

// True when all data is on the new volumes and all files are in the catalog.
bool move_data(DirJcr* jcr, DirJcr* wjcr) {
    if (!open_sessions(jcr, wjcr) || !store_starts(jcr, wjcr) || !join_daemons(jcr, wjcr)) {
        for (DirJcr* half : {jcr, wjcr}) {
            half->setJobStatus(JS_ERROR_TERMINATED);
            cancel_storage_daemon_job(half);
            wait_for_storage_daemon_termination(half);
        }
        return false;
    }
    bool written = await_end(wjcr);
    if (!written) cancel_storage_daemon_job(jcr); // it may still wait for a volume to read
    bool read = await_end(jcr);
    if (!db_write_batch_file_records(wjcr) || !written || !read || jcr->is_job_canceled()) return false;

    // Every file that the earlier job has must have arrived.
    uint32_t files = wjcr->SDJobFiles;
    if (files == jcr->ExpectedFiles) return is_backup_whole(jcr, wjcr->JobId, wjcr->BackupLocation, files);
    Jmsg(jcr, M_FATAL, 0, "Only %u of %u files were written. JobId %u stays as it is.\n", files, jcr->ExpectedFiles,
         jcr->previous_jr.JobId);
    return false;
}

// The earlier job may have changed since this one was set up. 1: it is as it was, 0: somebody else was faster.
int look_at_earlier_job(DirJcr* jcr) {
    JOB_DBR& earlier = jcr->previous_jr;
    JobId_t JobId = earlier.JobId;
    earlier = JOB_DBR();
    earlier.JobId = JobId;
    if (!db_get_job_record(jcr, jcr->db, &earlier)) {
        Jmsg(jcr, M_FATAL, 0, "Could not get job record for JobId %u to %s. ERR=%s", JobId, jcr->get_ActionName(false),
             db_strerror(jcr->db));
        return -1;
    }
    if (is_backup(earlier)) return 1;
    Jmsg(jcr, M_INFO, 0, "JobId %u already %s probably by another Job. %s stopped.\n", JobId, jcr->get_ActionName(true),
         jcr->get_OperationName());
    return 0;
}

} // namespace

bool do_mac(DirJcr* jcr) {
    DirJcr* wjcr = jcr->wjcr;
    int usable = wjcr ? look_at_earlier_job(jcr) : 0;
    if (usable < 0) return false;
    if (usable == 0) {
        jcr->setJobStatus(JS_TERMINATED);
        mac_cleanup(jcr, JS_TERMINATED, JS_CANCELED);
        return true;
    }
    Jmsg(jcr, M_INFO, 0, "Start %s JobId %u, Job=%s\n", jcr->get_OperationName(), jcr->JobId.get(), jcr->Job);
    {
        WriteStorageLoan loan(jcr);
        if (!move_data(jcr, wjcr)) return false;
    }
    mac_cleanup(jcr, JS_TERMINATED, JS_TERMINATED);
    return true;
}

// --- The end --------------------------------------------------------------------------------------------------------

namespace {

// What the new job takes over from the earlier one beside its data.
std::vector<std::string> succession(const DirJcr* jcr, const JOB_DBR& earlier, bool moves) {
    const std::string from = std::to_string(earlier.JobId), to = std::to_string(jcr->wjcr->JobId.get());
    std::vector<std::string> all;
    if (earlier.HasBase) {
        all.push_back("INSERT INTO BaseFiles (BaseJobId,JobId,FileId,FileIndex) SELECT BaseJobId," + to +
                      ",FileId,FileIndex FROM BaseFiles WHERE JobId=" + from);
    }
    if (!moves) {
        all.push_back("INSERT INTO Log (JobId,Time,LogText) SELECT " + to +
                      ",Time,LogText FROM Log WHERE JobId=" + from);
        return all;
    }
    // Whoever refers to the earlier job refers to the new one from now on.
    all.push_back("UPDATE Log SET JobId=" + to + " WHERE JobId=" + from);
    all.push_back("UPDATE Job SET PriorJobId=" + to + " WHERE Type='C' AND PriorJobId=" + from + " AND JobId<>" + to);
    all.push_back(succession_of_base_files("SELECT " + from + " AS Gone," + to + " AS Heir"));
    all.push_back("UPDATE Job SET Type='M' WHERE JobId=" + from);
    return all;
}

// Gives the new job the earlier one's place. False: the catalog is as it was.
bool store_successor(DirJcr* jcr) {
    DirJcr* wjcr = jcr->wjcr;
    const JOB_DBR& earlier = jcr->previous_jr;
    bool moves = jcr->is_JobType(JT_MIGRATE);
    JOB_DBR& jr = wjcr->jr;
    jr.JobStatus = earlier.JobStatus;
    jr.JobFiles = wjcr->SDJobFiles;
    jr.JobBytes = wjcr->SDJobBytes;
    jr.VolSessionId = wjcr->VolSessionId;
    jr.VolSessionTime = wjcr->VolSessionTime;
    jr.BackupLocation = wjcr->BackupLocation;
    // A migrated copy is a copy still, of the same backup.
    bool is_copy = !moves || earlier.JobType == JT_JOB_COPY;
    jr.PriorJobId = moves && is_copy ? earlier.PriorJobId : earlier.JobId;
    if (db_update_successor_end_record(wjcr, wjcr->db, &jr, &earlier, is_copy ? JT_JOB_COPY : JT_BACKUP,
                                       succession(jcr, earlier, moves))) {
        return true;
    }
    Jmsg(jcr, M_FATAL, 0, "Error updating job record. %s", db_strerror(wjcr->db));
    return false;
}

// The new job has the files now; the volumes lose theirs when the earlier job's retention is over.
void purge_migrated_job(DirJcr* jcr) {
    hold_earlier_jobs(jcr, "");
    constexpr std::chrono::minutes patience(5);
    std::unique_lock alone(clients_lists, std::chrono::system_clock::now() + patience);
    if (!alone) {
        Jmsg(jcr, M_INFO, 0, "The files of JobId %u stay in the catalog: a client is still reading such lists.\n",
             jcr->previous_jr.JobId);
        return;
    }
    PruningSession ua(jcr);
    std::string JobId = std::to_string(jcr->previous_jr.JobId);
    if (jcr->job->purgemigrationjob) {
        purge_jobs_from_catalog(ua, JobId.c_str());
    } else {
        purge_files_from_jobs(ua, JobId.c_str());
    }
}

// Ends the writing half. False: it was to end well and couldn't.
bool end_writing(DirJcr* jcr, int TermCode) {
    DirJcr* wjcr = jcr->wjcr;
    wjcr->setJobType(JT_JOB_COPY);     // for whoever lists the jobs that have ended
    if (wjcr->JobId == 0) return true; // its set-up didn't come as far as its row
    wjcr->JobFiles = wjcr->SDJobFiles.get();
    wjcr->JobBytes = wjcr->SDJobBytes.get();
    jcr->JobFiles = wjcr->JobFiles.get();
    jcr->JobBytes = wjcr->JobBytes.get();
    if (TermCode == JS_TERMINATED && store_successor(jcr)) {
        if (jcr->is_JobType(JT_MIGRATE)) {
            update_bootstrap_file(wjcr);
            purge_migrated_job(jcr);
        }
        return true;
    }
    update_job_end(wjcr, TermCode == JS_CANCELED ? JS_CANCELED : JS_ERROR_TERMINATED);
    return TermCode != JS_TERMINATED;
}

void send_report(DirJcr* jcr) {
    DirJcr* wjcr = jcr->wjcr;
    MEDIA_DBR volume;
    if (wjcr) read_written_volumes(wjcr, &volume);
    const char* operation = jcr->get_OperationName();
    ReportEnd end = report_end(operation, jcr->getJobStatus());
    ReportKeepsCounts counts(jcr);
    uint32_t device_errors = jcr->SDErrors + (wjcr ? wjcr->SDErrors.get() : 0);
    if (!wjcr && jcr->is_JobStatus(JS_TERMINATED)) {
        end.text = std::string(operation) + " -- no files to " + jcr->get_ActionName(false);
    } else if (jcr->is_JobStatus(JS_TERMINATED) && (counts.errors() != 0 || device_errors != 0)) {
        end = report_end(operation, JS_WARNINGS);
    }
    const JOB_DBR& jr = jcr->jr;
    auto name = [](const auto* resource) { return resource ? resource->hdr.name : "*None*"; };
    char elapsed[100];
    edit_utime(run_seconds(jcr), elapsed, sizeof(elapsed));
    uint64 bytes = jcr->JobBytes;
    double seconds = static_cast<double>(run_seconds(jcr));

    report_head(jcr, end.type);
    Jmsg(jcr, end.type, 0, "  Prev Backup JobId: %u\n", jcr->previous_jr.JobId);
    Jmsg(jcr, end.type, 0, "  Prev Backup Job: %s\n", jcr->previous_jr.Job);
    Jmsg(jcr, end.type, 0, "  New Backup JobId: %u\n", wjcr ? wjcr->jr.JobId : 0);
    Jmsg(jcr, end.type, 0, "  Current JobId: %u\n", jr.JobId);
    Jmsg(jcr, end.type, 0, "  Current Job: %s\n", jcr->Job);
    Jmsg(jcr, end.type, 0, "  Backup Level: %s%s\n", level_to_str(wjcr ? wjcr->getJobLevel() : jcr->getJobLevel()),
         jcr->since);
    Jmsg(jcr, end.type, 0, "  Read Pool: \"%s\"\n", name(jcr->rpool));
    Jmsg(jcr, end.type, 0, "  Read Storage: \"%s\"\n", name(jcr->rstore));
    Jmsg(jcr, end.type, 0, "  Write Pool: \"%s\"\n", name(jcr->pool));
    Jmsg(jcr, end.type, 0, "  Write Storage: \"%s\"\n", name(jcr->wstore));
    Jmsg(jcr, end.type, 0, "  Start time: %s\n", time_text(jr.StartTime).c_str());
    Jmsg(jcr, end.type, 0, "  End time: %s\n", time_text(jr.EndTime).c_str());
    Jmsg(jcr, end.type, 0, "  Elapsed time: %s\n", elapsed);
    Jmsg(jcr, end.type, 0, "  Priority: %d\n", jcr->JobPriority);
    Jmsg(jcr, end.type, 0, "  Device Server Files Written: %s\n", commas(jcr->JobFiles).text);
    Jmsg(jcr, end.type, 0, "  SD Bytes Written: %s\n", with_commas_and_unit(bytes).c_str());
    Jmsg(jcr, end.type, 0, "  Rate: %.1f KB/s\n", seconds > 0 ? static_cast<double>(bytes) / (1000 * seconds) : 0.0);
    Jmsg(jcr, end.type, 0, "  Volume name(s): %s\n", wjcr ? wjcr->VolumeName : "");
    Jmsg(jcr, end.type, 0, "  Volume Session Id: %u\n", wjcr ? wjcr->VolSessionId : 0);
    Jmsg(jcr, end.type, 0, "  Volume Session Time: %u\n", wjcr ? wjcr->VolSessionTime : 0);
    Jmsg(jcr, end.type, 0, "  Last Volume Bytes: %s\n", with_commas_and_unit(volume.VolBytes).c_str());
    Jmsg(jcr, end.type, 0, "  Device Server Errors: %u\n", device_errors);
    Jmsg(jcr, end.type, 0, "  Device Server termination status: %s\n", status_text(jcr->SDJobStatus).c_str());
    Jmsg(jcr, end.type, 0, "  Termination: %s\n\n", end.text.c_str());
}

} // namespace

void mac_cleanup(DirJcr* jcr, int TermCode, int writerTermCode) {
    await_catalog(jcr);
    dequeue_messages(jcr);
    if (jcr->wjcr && !end_writing(jcr, writerTermCode)) TermCode = JS_ERROR_TERMINATED;
    hold_earlier_jobs(jcr, "");
    update_job_end(jcr, TermCode);
    if (!db_get_job_record(jcr, jcr->db, &jcr->jr)) {
        Jmsg(jcr, M_WARNING, 0, "Error getting Job record for Job report: ERR=%s", db_strerror(jcr->db));
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    }
    if (jcr->is_job_canceled()) {
        end_storage_connection(jcr);
        if (jcr->wjcr) end_storage_connection(jcr->wjcr);
    }
    send_report(jcr);
}
