// The batch road of saved files: they gather in a temporary table on the job's second connection and move into place
// when the job ends.
#include <pthread.h>

#include <cstring>

#include "cats/file_writer.h"
#include "cats/files.h"
#include "cats/helpers.h"
#include "cats/sqltexts.h"
#include "lib/jcr.h"
#include "lib/report.h"

namespace {

pthread_mutex_t hold_mutex = PTHREAD_MUTEX_INITIALIZER; // guards batch_mode_enabled
pthread_cond_t hold_changed = PTHREAD_COND_INITIALIZER;
bool batch_mode_enabled = true;

// Waits while batches are on hold. False when the job ends meanwhile; nothing else wakes us for that, so look each
// second.
bool wait_for_batch_mode(JCR* jcr) {
    MutexGuard guard(hold_mutex);
    while (!batch_mode_enabled && !jcr->is_job_canceled()) {
        DMSG(50, "batch mode is on hold\n");
        timespec until;
        clock_gettime(CLOCK_REALTIME, &until);
        until.tv_sec++;
        pthread_cond_timedwait(&hold_changed, &hold_mutex, &until);
    }
    return !jcr->is_job_canceled();
}

// One statement of the move. On failure the job learns the step and the reason.
bool step(JCR* jcr, const char* statement, const char* name) {
    B_DB* db = jcr->db_batch;
    if (db_sql_query(db, statement)) return true;
    Qmsg(jcr, M_FATAL, 0, "%s %s\n", name, db_strerror(db));
    jcr->setJobStatus(JS_FATAL_ERROR);
    return false;
}

bool move_batch(JCR* jcr) {
    B_DB* db = jcr->db_batch;
    CatalogLock lock(db);
    if (!sql_batch_end(jcr, db, nullptr)) {
        Qmsg(jcr, M_FATAL, 0, "Batch end %s\n", sql_strerror(db));
        jcr->setJobStatus(JS_FATAL_ERROR);
        return false;
    }
    if (jcr->is_job_canceled()) return false;
    {
        // No locks on the tables themselves: they would wait for every running file list, and all other jobs for them.
        CatalogNamesLock names;
        int kind = db_get_type_index(db);
        if (!step(jcr, batch_fill_path_query[kind], "Fill Path table") ||
            !step(jcr, batch_fill_filename_query[kind], "Fill Filename table")) {
            return false;
        }
    }
    // Joined from the batch on, so that rows lie in the order in which the files were saved and will be read.
    return step(jcr,
                "INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat, MD5, DeltaSeq) SELECT STRAIGHT_JOIN "
                "batch.FileIndex, batch.JobId, Path.PathId, Filename.FilenameId,batch.LStat, batch.MD5, batch.DeltaSeq "
                "FROM batch JOIN Path ON (batch.Path = Path.Path) JOIN Filename ON (batch.Name = Filename.Name)",
                "Fill File table");
}

} // namespace

bool db_disable_batch_insert(bool enabled) {
    MutexGuard guard(hold_mutex);
    batch_mode_enabled = enabled;
    pthread_cond_broadcast(&hold_changed);
    return enabled;
}

bool db_create_batch_file_attributes_record(JCR* jcr, B_DB* db, ATTR_DBR* ar) {
    DMSG(100, "Fname=%s\n", ar->fname);
    if (!jcr->batch_started) {
        if (!db_open_batch_connexion(jcr, db)) return false;
        if (!sql_batch_start(jcr, jcr->db_batch)) {
            Mmsg(db->errmsg, "Can't start batch mode: ERR=%s", sql_strerror(jcr->db_batch));
            db_report(jcr, M_FATAL, db);
            return false;
        }
        jcr->batch_started = true;
    }
    split_path_and_file(jcr, jcr->db_batch, ar->fname);
    if (sql_batch_insert(jcr, jcr->db_batch, ar)) return true;
    Mmsg(db->errmsg, "Batch insert failed: ERR=%s\n", sql_strerror(jcr->db_batch));
    return false;
}

bool db_write_batch_file_records(JCR* jcr) {
    if (!jcr->batch_started) {
        if (!jcr->db || !jcr->db->file_writer) return true;
        CatalogLock lock(jcr->db);
        FileWriter& writer = *jcr->db->file_writer;
        // A job that copies another stores files under the JobId of its copy.
        JobId_t own = jcr->JobId, copy = jcr->ar ? jcr->ar->JobId : 0;
        bool ok = writer.finish(jcr, jcr->db, own);
        return (copy == 0 || copy == own || writer.finish(jcr, jcr->db, copy)) && ok;
    }
    int32_t status = jcr->getJobStatus();
    bool ok = false;
    if (!jcr->is_job_canceled()) {
        jcr->setJobStatus(JS_ATTR_INSERTING);
        ok = wait_for_batch_mode(jcr) && move_batch(jcr);
        // Never forced: a cancel that came meanwhile stays.
        if (ok) jcr->setJobStatus(status);
    }
    db_sql_query(jcr->db_batch, "DROP TABLE batch");
    jcr->batch_started = false;
    return ok;
}
