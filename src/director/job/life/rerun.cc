// Failed backups that run once more, as their Job wishes: the same record while it has written nothing, else a new job
// of the same kind. "The same kind" means all that this run was asked for, also where it differs from its Job. And Jobs that run
// once more since the Full of their last backup has gone.
#include <atomic>
#include <cstring>
#include <ctime>
#include <string>

#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/times.h"
#include "lib/job/runscript.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"

bool wants_rerun(const DirJcr* jcr) {
    return jcr->is_JobType(JT_BACKUP) && jcr->job->rescheduleonerror && !jcr->is_JobStatus(JS_TERMINATED) &&
           !jcr->is_JobStatus(JS_WARNINGS) && !jcr->is_JobStatus(JS_CANCELED) &&
           (jcr->job->rescheduletimes == 0 || jcr->reschedule_count < jcr->job->rescheduletimes);
}

namespace {

// A client that has died reports no files, and the catalog may know some all the same, or volumes that were full by then.
// A second run under that JobId would be mixed with them. What a bucket holds nobody can ask here.
bool wrote_nothing(DirJcr* jcr) {
    if (jcr->JobBytes != 0 || jcr->JobFiles != 0 || jcr->SDJobFiles != 0) return false;
    if (!jcr->db) return true; // it has ended before it had a catalog
    const bool has_volumes = jcr->BackupLocation != LOCATION_OSS && jcr->BackupLocation != LOCATION_S3;
    if (!has_volumes && jcr->job_started) return false;
    std::string query;
    for (const char* table : {"File", "JobMedia", "RestoreObject"}) {
        query += (query.empty() ? "SELECT " : " OR ") + std::string("EXISTS (SELECT 1 FROM ") + table +
                 " WHERE JobId=" + std::to_string(jcr->JobId.get()) + ")";
    }
    uint32_t found = 1;
    return db_flush_file_records(jcr, jcr->db, jcr->JobId) &&
           db_sql_query(jcr->db, query.c_str(), db_int_handler, &found) && found == 0;
}

void announce_rerun(DirJcr* jcr) {
    utime_t now = time(nullptr);
    jcr->reschedule_count++;
    jcr->sched_time = now + jcr->job->rescheduleinterval;
    char at[MAX_TIME_LENGTH], next[MAX_TIME_LENGTH];
    Jmsg(jcr, M_INFO, 0, "Rescheduled Job %s at %s to re-run in %d seconds (%s).\n", jcr->Job,
         bstrftime(at, sizeof(at), now), static_cast<int>(jcr->job->rescheduleinterval),
         bstrftime(next, sizeof(next), jcr->sched_time));
}

int32_t asked_level(const DirJcr* jcr) {
    return jcr->is_virtual_full ? int32_t{L_VIRTUAL_FULL} : jcr->getJobLevel();
}

void copy_text(POOLMEM*& field, const char* text) {
    free_and_null_pool_memory(field);
    if (text) {
        field = get_pool_memory(PM_MESSAGE);
        pm_strcpy(field, text);
    }
}

// The failed run wrote nothing: the same record runs again, as if it had just been set up. What has failed is mailed now,
// since the record may live on for months, or end with the director.
void queue_again(DirJcr* jcr) {
    // As of any job that waits: a director that is started anew tells that it won't run.
    const std::string waits = "UPDATE Job SET JobStatus='C' WHERE JobId=" + std::to_string(jcr->JobId.get());
    if (jcr->db) db_sql_query(jcr->db, waits.c_str());
    init_msg(jcr, jcr->messages);
    POOL_MEM JobIds(PM_MESSAGE); // those that a virtual full was asked to read
    bool has_JobIds = jcr->JobIds != nullptr;
    if (has_JobIds) pm_strcpy(JobIds, jcr->JobIds);
    dird_free_jcr_pointers(jcr);
    if (has_JobIds) {
        jcr->lock();
        copy_text(jcr->JobIds, JobIds.c_str());
        jcr->unlock();
    }
    jcr->fname = get_pool_memory(PM_FNAME);
    jcr->forceJobStatus(JS_WAIT_START_TIME);
    jcr->SDJobStatus = 0;
    jcr->FDJobStatus = 0;
    jcr->SDErrors = 0;
    jcr->JobErrors = 0;
    jcr->JobWarnings = 0;
    jcr->JobFiles = 0;
    jcr->ReadBytes = 0;
    jcr->sd_cancel_sent = false;
    jcr->job_started = false; // its time limits begin anew
    jcr->job_started_time = 0;
    jcr->wait_time = 0;
    jcr->wait_time_sum = 0;
    jcr->jr.RealEndTime = 0;
    const MEDIA_DBR none;
    note_volume_of_job(jcr, &none); // meanwhile others may have the volume that it was given
    std::atomic_ref(jcr->written_MediaId).store(0);
    allow_duplicate_job(jcr);
    jcr->setJobLevel(asked_level(jcr));
    if (int error = jobq_add(&job_queue, jcr)) {
        berrno be;
        Jmsg(jcr, M_FATAL, 0, "Could not add job queue: ERR=%s\n", be.bstrerror(error));
        update_job_end(jcr, JS_ERROR_TERMINATED);
    }
}

// --- The new job ----------------------------------------------------------------------------------------------------

void take_over_storage(DirJcr* jcr, const DirJcr* old) {
    jcr->run_storage_override = old->run_storage_override;
    free_rwstorage(jcr);
    if (old->rstore) copy_rstorage(jcr, old->rstorage, "previous Job");
    if (old->wstore) copy_wstorage(jcr, old->wstorage, "previous Job");
}

void take_over_pools(DirJcr* jcr, const DirJcr* old) {
    jcr->pool = old->pool;
    jcr->next_pool = old->next_pool;
    jcr->full_pool = old->full_pool;
    jcr->inc_pool = old->inc_pool;
    jcr->diff_pool = old->diff_pool;
    jcr->run_pool_override = old->run_pool_override;
    jcr->run_next_pool_override = old->run_next_pool_override;
    jcr->run_full_pool_override = old->run_full_pool_override;
    jcr->run_inc_pool_override = old->run_inc_pool_override;
    jcr->run_diff_pool_override = old->run_diff_pool_override;
    copy_text(jcr->pool_source, old->pool_source);
    copy_text(jcr->next_pool_source, old->next_pool_source);
}

void take_over_scripts(DirJcr* jcr, const DirJcr* old) {
    if (!old->own_runscripts) return;
    jcr->runscripts = new alist(10, false);
    jcr->own_runscripts = true;
    for (auto* script : items_of<RUNSCRIPT>(old->runscripts)) {
        jcr->runscripts->append(copy_runscript(script));
    }
}

// Whose files are saved, which ones, and how.
void take_over_contents(DirJcr* jcr, const DirJcr* old) {
    jcr->client = old->client;
    copy_text(jcr->client_name, old->client->hdr.name);
    jcr->fileset = old->fileset;
    jcr->catalog = old->catalog;
    copy_text(jcr->catalog_source, old->catalog_source);
    jcr->m_AgentType = old->m_AgentType;
    jcr->accurate = old->accurate;
    jcr->setJobLevel(asked_level(old));
    jcr->cloned = old->cloned;
    if (old->cloned) {
        jcr->ParentJobId = old->ParentJobId;
        copy_text(jcr->stime, old->stime);
    }
    copy_text(jcr->JobIds, old->JobIds);
    jcr->TargetJobId = old->TargetJobId;
    jcr->alljobid = old->alljobid;
}

void take_over_manner(DirJcr* jcr, const DirJcr* old) {
    jcr->reschedule_count = old->reschedule_count;
    jcr->sched_time = old->sched_time;
    jcr->initial_sched_time = old->initial_sched_time;
    jcr->MaxRunSchedTime = old->MaxRunSchedTime;
    jcr->JobPriority = old->JobPriority;
    jcr->messages = old->messages;
    jcr->spool_data = old->spool_data;
    jcr->spool_size = old->spool_size;
    jcr->write_part_after_job = old->write_part_after_job;
    jcr->userid = old->userid;
    copy_text(jcr->comment, old->comment);
}

// What the failed run wrote belongs to its JobId, so the next run is a new job. The old record keeps its status.
void start_successor(DirJcr* old) {
    int32_t failed_as = old->getJobStatus();
    bool ignores_duplicates = old->IgnoreDuplicateCheck;
    old->forceJobStatus(JS_WAIT_START_TIME);
    allow_duplicate_job(old);
    int32_t status = old->getJobStatus();
    old->forceJobStatus(failed_as);
    old->IgnoreDuplicateCheck = true; // else the new job would find it still running

    DirJcr* jcr = new_dir_jcr(old);
    set_jcr_defaults(jcr, old->job);
    jcr->setJobStatus(status);
    jcr->IgnoreDuplicateCheck = ignores_duplicates;
    take_over_contents(jcr, old);
    take_over_manner(jcr, old);
    take_over_pools(jcr, old);
    take_over_storage(jcr, old);
    take_over_scripts(jcr, old);
    run_job(jcr);
    free_jcr(jcr);
}

} // namespace

void run_again(DirJcr* jcr) {
    announce_rerun(jcr);
    if (wrote_nothing(jcr)) {
        queue_again(jcr);
    } else {
        start_successor(jcr);
    }
}

void save_anew(DirJcr* jcr, const char* name, const MEDIA_DBR* volume) {
    constexpr utime_t ONE_DAY = 20 * 3600; // what is given up earlier would go again at once, and drive out others
    auto* job = reinterpret_cast<JOB*>(find_resource(jcr->config, R_JOB, name));
    bool is_wanted = job && job->enabled && job->schedule && time(nullptr) - volume->LastWritten >= ONE_DAY;
    JCR* other;
    foreach_jcr(other) {
        const bool is_same = other->JobId != 0 && dir(other)->job && strcmp(name, dir(other)->job->hdr.name) == 0;
        is_wanted &= !is_same || (other->job_started && other->getJobLevel() != L_FULL);
    }
    endeach_jcr(other);
    if (!is_wanted) return;
    Qmsg(jcr, M_INFO, 0,
         "What the last backup of Job \"%s\" needs goes with Volume \"%s\": the Job runs again after this one.\n", name,
         volume->VolumeName);
    auto run = [](JCR* ended, void* loser) {
        JcrRef next(make_extra_job(static_cast<char*>(loser)));
        bfree(loser);
        if (!next) return;
        // One after the other: all at once would share what room there is, and none of them might have enough.
        while (!ended->job_end_push.empty()) next->job_end_push.prepend(ended->job_end_push.pop());
        run_job(dir(next.get()));
    };
    job_end_push(jcr, run, bstrdup(name));
}
