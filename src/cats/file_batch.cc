// The batch road of saved files: they gather in a temporary table on the job's second connection and move into place
// when the job ends.
#include <pthread.h>

#include <cstring>

#include "cats/file_writer.h"
#include "cats/files.h"
#include "cats/helpers.h"
#include "cats/sqltexts.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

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

// Keeps a statement of the move short, since other jobs add no file while File takes rows from another table.
constexpr uint32_t MAX_ROWS = 250000;

bool fail_step(JCR* jcr, const char* step, const char* reason) {
    Qmsg(jcr, M_FATAL, 0, "%s %s\n", step, reason);
    jcr->setJobStatus(JS_FATAL_ERROR);
    return false;
}

// The tables of the job's batch: "batch1", "batch2", ... and "batch".
std::vector<std::string> batch_tables(const B_DB* db) {
    std::vector<std::string> tables;
    for (uint32_t i = 1; i <= db->full_batches; i++) tables.push_back("batch" + std::to_string(i));
    tables.push_back("batch");
    return tables;
}

// Makes an empty table, after setting a full one aside.
bool begin_table(JCR* jcr, B_DB* db) {
    if (jcr->batch_started) {
        std::string rename = "ALTER TABLE batch RENAME TO batch" + std::to_string(db->full_batches + 1);
        if (!sql_batch_end(jcr, db, nullptr) || !sql_query(db, rename.c_str())) return false;
        db->full_batches++;
    }
    db->batch_rows = 0;
    return sql_batch_start(jcr, db);
}

// Adds the file to the job's batch. Null, or what failed.
const char* add_to_batch(JCR* jcr, B_DB* db, ATTR_DBR* ar) {
    if (!jcr->batch_started || db->batch_rows >= MAX_ROWS) {
        if (!begin_table(jcr, db)) return "Can't start batch mode";
        jcr->batch_started = true;
    }
    db->batch_rows++;
    db->batch_files++;
    split_path_and_file(jcr, db, ar->fname);
    return sql_batch_insert(jcr, db, ar) ? nullptr : "Batch insert failed";
}

bool fill_names(JCR* jcr, const SqlByKind& statement, const std::string& table, const char* step) {
    B_DB* db = jcr->db_batch;
    Mmsg(db->cmd, runtime_format(statement[db_get_type_index(db)]), table.c_str());
    return db_sql_query(db, db->cmd) || fail_step(jcr, step, db_strerror(db));
}

bool move_batch(JCR* jcr) {
    B_DB* db = jcr->db_batch;
    CatalogLock lock(db);
    if (!sql_batch_end(jcr, db, nullptr)) return fail_step(jcr, "Batch end", sql_strerror(db));
    std::vector<std::string> moves;
    for (const std::string& table : batch_tables(db)) {
        if (jcr->is_job_canceled()) return false;
        // No locks on the tables themselves: they would wait for every running file list, and all other jobs for them.
        CatalogNamesLock names;
        if (!fill_names(jcr, batch_fill_path_query, table, "Fill Path table") ||
            !fill_names(jcr, batch_fill_filename_query, table, "Fill Filename table")) {
            return false;
        }
        // Joined from the batch on, so that rows lie in the order in which the files were saved and will be read.
        moves.push_back("INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat, MD5, DeltaSeq) SELECT "
                        "batch.FileIndex, batch.JobId, Path.PathId, Filename.FilenameId,batch.LStat, batch.MD5, "
                        "batch.DeltaSeq FROM " +
                        table +
                        " AS batch STRAIGHT_JOIN Path ON (batch.Path = Path.Path) STRAIGHT_JOIN Filename ON "
                        "(batch.Name = Filename.Name)");
    }
    return db_change(db, moves, db->batch_files) || fail_step(jcr, "Fill File table", db_strerror(db));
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
    // The move finds rows by the indexes of their texts. Those that these don't lead to go the direct road.
    SplitName name(ar->fname);
    if (PATHS.is_long(name.path) || NAMES.is_long(name.file)) return db_create_file_attributes_record(jcr, db, ar);
    if (!db_open_batch_connexion(jcr, db)) return false;
    // Only this job uses the connection, but a cancelled one may end before the thread that gives its files.
    CatalogLock batch_lock(jcr->db_batch);
    const char* failed = add_to_batch(jcr, jcr->db_batch, ar);
    if (!failed) return true;
    std::string reason = sql_strerror(jcr->db_batch);
    batch_lock.unlock();

    CatalogLock lock(db); // the shared handle, just to say what failed
    Mmsg(db->errmsg, "%s: ERR=%s\n", failed, reason.c_str());
    if (!jcr->is_job_canceled()) db_report(jcr, M_FATAL, db); // once is enough
    return false;
}

bool db_write_batch_file_records(JCR* jcr) {
    bool ok = true;
    if (jcr->db) {
        jcr->db->file_writer->prepare(jcr, jcr->db);
        CatalogLock lock(jcr->db);
        ok = jcr->db->file_writer->finish(jcr, jcr->db);
    }
    if (!jcr->batch_started) return ok;
    int32_t status = jcr->getJobStatus();
    if (jcr->is_job_canceled()) {
        ok = false;
    } else {
        jcr->setJobStatus(JS_ATTR_INSERTING);
        ok = wait_for_batch_mode(jcr) && move_batch(jcr) && ok;
        // Never forced: a cancel that came meanwhile stays.
        if (ok) jcr->setJobStatus(status);
    }
    CatalogLock lock(jcr->db_batch);
    for (const std::string& table : batch_tables(jcr->db_batch)) {
        db_sql_query(jcr->db_batch, ("DROP TABLE " + table).c_str());
    }
    jcr->db_batch->full_batches = 0;
    jcr->db_batch->batch_files = 0;
    jcr->batch_started = false;
    return ok;
}
