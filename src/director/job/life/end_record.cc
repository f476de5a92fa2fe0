// How a job's row in the catalog learns of its end. Every job that has a row gets there, also when the catalog's server
// is away meanwhile: for a short time the job waits for it, after that its end is stored without it.
#include <ctime>
#include <string>

#include "director/director.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/core/workqueue.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"

void await_catalog(DirJcr* jcr) {
    constexpr int SECONDS = 60;
    if (jcr->end_record_missing) return; // it has waited before
    for (int second = 0; !db_sql_query(jcr->db, "SELECT 1", nullptr, nullptr); second++) {
        if (second == SECONDS) {
            jcr->end_record_missing = true;
            return;
        }
        bmicrosleep(1, 0);
    }
}

void update_job_end_record(DirJcr* jcr) {
    JOB_DBR& jr = jcr->jr;
    jr.EndTime = time(nullptr);
    jcr->end_time = jr.EndTime;
    jr.JobId = jcr->JobId;
    jr.JobStatus = jcr->getJobStatus();
    jr.JobFiles = jcr->JobFiles;
    jr.JobBytes = jcr->JobBytes;
    jr.ReadBytes = jcr->ReadBytes;
    jr.VolSessionId = jcr->VolSessionId;
    jr.VolSessionTime = jcr->VolSessionTime;
    jr.JobErrors = jcr->JobErrors;
    jr.HasBase = jcr->HasBase;
    jr.BackupLocation = jcr->BackupLocation;
    jcr->end_record_missing = !db_update_job_end_record(jcr, jcr->db, &jr);
    if (jcr->end_record_missing) Jmsg(jcr, M_WARNING, 0, "Error updating job record. %s", db_strerror(jcr->db));
}

void update_job_end(DirJcr* jcr, int status) {
    await_catalog(jcr);
    dequeue_messages(jcr);
    jcr->setJobStatus(status);
    update_job_end_record(jcr);
}

bool keep_good_end(DirJcr* jcr) {
    JOB_DBR& jr = jcr->jr;
    if (!jcr->is_JobType(JT_BACKUP) || (jr.JobStatus != JS_TERMINATED && jr.JobStatus != JS_WARNINGS)) return false;
    if (!jcr->is_job_canceled() && jcr->JobErrors <= jr.JobErrors) return true;
    Jmsg(jcr, M_WARNING, 0, "The backup is whole and can be restored: only what came after it has failed.\n");
    if (jcr->jcr_msgs) jcr->jcr_msgs->m_job_status = JS_ERROR_TERMINATED; // "mail on error" tells of it
    jcr->forceJobStatus(JS_WARNINGS);
    jr.JobStatus = JS_WARNINGS;
    jr.JobErrors = jcr->JobErrors;
    // Not the whole row: its new time stamp would put it behind later backups of the same files.
    const std::string update = "UPDATE Job SET JobStatus='W' WHERE JobStatus='T' AND JobId=" + std::to_string(jr.JobId);
    db_sql_query(jcr->db, update.c_str());
    return true;
}

// --- After a longer outage ------------------------------------------------------------------------------------------

int late_record_seconds = 30;

namespace {

constexpr int TRIES = 20; // with a server that answers

void* store_late_record(void* record) {
    auto* late = static_cast<DirJcr*>(record);
    for (int tries = 0; tries < TRIES && !is_stopping(); bmicrosleep(late_record_seconds, 0)) {
        if (!connect_catalog(late) || !db_sql_query(late->db, "SELECT 1")) continue;
        if (db_update_job_end_record(late, late->db, &late->jr)) break;
        tries++;
    }
    free_jcr(late);
    return nullptr;
}

} // namespace

void store_end_later(const DirJcr* jcr) {
    constexpr int MOST_THREADS = 3;
    static workq_t queue;
    static pthread_once_t once = PTHREAD_ONCE_INIT;
    pthread_once(&once, [] { workq_init(&queue, MOST_THREADS, store_late_record); });
    DirJcr* late = new_dir_jcr(jcr);
    late->setJobType(JT_SYSTEM);
    late->catalog = jcr->catalog;
    late->jr = jcr->jr;
    workq_add(&queue, late, nullptr, 0);
}
