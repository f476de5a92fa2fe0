// Files one at a time: which road a new one takes, its folder's row, restore objects, and reading a file's row back.
#include "cats/files.h"

#include <cstring>

#include "cats/file_writer.h"
#include "cats/helpers.h"
#include "lib/core/system.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// As findlib/streams.h numbers them; the catalog stands below that folder.
constexpr uint32_t STREAM_ATTRIBUTES = 1, STREAM_ATTRIBUTES_EX = 5;
constexpr uint32_t FILE_FROM_BASE_JOB = 24;

// Reports what errmsg holds at that moment, so callers fill errmsg first; the constant false lets
// them report and leave in one statement.
bool fail(JCR* jcr, int type, B_DB* db) {
    db_report(jcr, type, db);
    return false;
}

} // namespace

// --- New files ------------------------------------------------------------------------------------------------------

bool db_create_attributes_record(JCR* jcr, B_DB* db, ATTR_DBR* ar) {
    // Both attribute streams count as files; every other stream ends in the fatal message below. A
    // file of type FILE_FROM_BASE_JOB skips the two roads for new files and goes to the base file
    // call, provided that the job has a base.
    bool is_file = ar->Stream == STREAM_ATTRIBUTES || ar->Stream == STREAM_ATTRIBUTES_EX;
    if (is_file && ar->FileType != FILE_FROM_BASE_JOB) {
        return db->batch_insert_available() ? db_create_batch_file_attributes_record(jcr, db, ar)
                                            : db_create_file_attributes_record(jcr, db, ar);
    }
    // Locked only from here on: the direct road above is meant to run without the handle's lock,
    // and taking it earlier would make each file wait for whoever holds it.
    CatalogLock lock(db);
    *db->errmsg = 0;
    if (!is_file) {
        Mmsg(db->errmsg, "Attempt to put non-attributes into catalog. Stream=%d\n", ar->Stream);
        return fail(jcr, M_FATAL, db);
    }
    if (jcr->HasBase) return db_create_base_file_attributes_record(jcr, db, ar);
    Mmsg(db->errmsg, "Cannot Copy/Migrate job using BaseJob.\n");
    db_report(jcr, M_FATAL, db);
    return true; // the job has failed; its other files go on
}

// Without the handle's lock: others may hold it for long, and most files are only noted.
bool db_create_file_attributes_record(JCR* jcr, B_DB* db, ATTR_DBR* ar) {
    DMSG(100, "Fname=%s\n", ar->fname);
    // The file may only be noted by now, so there is no row id to give. A digest that comes later
    // with FileId 0 is taken for the job's last file, see db_add_digest_to_file_record.
    ar->FileId = 0;
    SplitName name(ar->fname);
    if (!name.path.empty()) return db->file_writer->add(jcr, db, ar, name.path, name.file);
    // Reached only when the name has no folder part. The lock is needed because
    // split_path_and_file works on the handle's shared buffers.
    CatalogLock lock(db);
    split_path_and_file(jcr, db, ar->fname); // says what is wrong
    return false;
}

bool db_flush_file_records(JCR* jcr, B_DB* db, JobId_t JobId) {
    // Must come before the lock: learning the long texts can take long, and other jobs get the
    // handle in between. Under the lock they would all have to wait for it.
    db->file_writer->prepare(jcr, db);
    CatalogLock lock(db);
    return db->file_writer->flush(jcr, db, JobId);
}

bool db_create_restore_object_record(JCR* jcr, B_DB* db, ROBJECT_DBR* ro) {
    CatalogLock lock(db);
    DMSG(100, "Oname=%s\n", ro->object_name);
    EscapedText name(jcr, db, ro->object_name);
    EscapedText plugin(jcr, db, ro->plugin_name);
    const char* object = db_escape_object(jcr, db, ro->object, ro->object_len);
    // ObjectLength gets object_len as it was before escaping, so it can be smaller than the length
    // of the text placed in the statement.
    Mmsg(db->cmd,
         "INSERT INTO RestoreObject (ObjectName,PluginName,RestoreObject,ObjectLength,ObjectFullLength,ObjectIndex,"
         "ObjectType,ObjectCompression,FileIndex,JobId) VALUES ('%s','%s','%s',%d,%d,%d,%d,%d,%d,%u)",
         name.c_str(), plugin.c_str(), object, ro->object_len, ro->object_full_len, ro->object_index, ro->object_type,
         ro->object_compression, ro->FileIndex, ro->JobId);
    // An id of 0 means that the insert failed, and the caller then finds RestoreObjectId 0 as
    // well.
    ro->RestoreObjectId = static_cast<DBId_t>(sql_insert_autokey_record(db, db->cmd, "RestoreObject"));
    if (ro->RestoreObjectId) return true;
    Mmsg(db->errmsg, "Create db Object record %s failed. ERR=%s", db_shown(db, db->cmd).c_str(), sql_strerror(db));
    return fail(jcr, M_FATAL, db);
}

bool db_add_digest_to_file_record(JCR* jcr, B_DB* db, uint64 FileId, const char* digest, int) {
    CatalogLock lock(db);
    if (FileId == 0) {
        // A job that copies another gives files under the JobId of its copy, so the one in jcr->ar
        // goes first. With jcr->JobId 12 and ar->JobId 13 the digest goes to the last file of job
        // 13; without ar, or with 0 in it, to that of job 12.
        return db->file_writer->set_digest(jcr, db, jcr->ar && jcr->ar->JobId ? jcr->ar->JobId : jcr->JobId.get(),
                                           digest);
    }
    EscapedText escaped(jcr, db, digest);
    Mmsg(db->cmd, "UPDATE File SET MD5='%s' WHERE FileId=%llu", escaped.c_str(), FileId);
    return UPDATE_DB(jcr, db, db->cmd);
}

bool db_mark_file_record(JCR* jcr, B_DB* db, uint64 FileId, JobId_t JobId) {
    CatalogLock lock(db);
    // Needs the id of a stored row: unlike the digest call, this one does not take FileId 0 for
    // the job's last file.
    Mmsg(db->cmd, "UPDATE File SET MarkId=%u WHERE FileId=%llu", JobId, FileId);
    return UPDATE_DB(jcr, db, db->cmd);
}

// --- Folders --------------------------------------------------------------------------------------------------------
// The files of a folder arrive together, so each handle remembers the last one.

namespace {

bool path_is_cached(B_DB* db) {
    // Has to run before the comparison, since ids learnt on an earlier connection must not be used
    // on a new one.
    db_connection(db); // a new one forgets it
    // Id 0 stands for an empty cache. The lengths are compared first, so memcmp never reads beyond
    // the shorter text.
    return db->cached_path_id != 0 && db->cached_path_len == db->path_len &&
           memcmp(db->cached_path, db->path, static_cast<size_t>(db->path_len)) == 0;
}

void cache_path(B_DB* db, uint32_t PathId) {
    if (PathId == db->cached_path_id) return;
    db->cached_path_id = PathId;
    // Keeps a copy, because db->path is overwritten by the next file.
    db->cached_path_len = pm_strcpy(db->cached_path, db->path);
}

// Looks db->path up. 1: found, 0: there is none, -1: the row is unusable; the reason is in errmsg unless it was found.
int find_path(JCR* jcr, B_DB* db, uint32_t& PathId) {
    // db_get_path_record hands PathId on without looking at the result, so it has to be 0 when the
    // search ends early.
    PathId = 0;
    // A path of 699 bytes is still searched by its text below; one of 700 goes to the file writer,
    // which finds long texts by their digests.
    if (std::string_view path(db->path, static_cast<size_t>(db->path_len)); PATHS.is_long(path)) {
        if (!db->file_writer->find_path(jcr, db, path, PathId)) return 0;
        if (PathId != 0) {
            cache_path(db, PathId);
            return 1;
        }
        Mmsg(db->errmsg, "Path record: %s not found.\n", db->path);
        return 0;
    }
    EscapedText escaped(jcr, db, db->path, db->path_len);
    Mmsg(db->cmd, "SELECT PathId FROM Path WHERE Path='%s'", escaped.c_str());
    if (!QUERY_DB(jcr, db, db->cmd)) {
        Mmsg(db->errmsg, "Path record: %s not found in Catalog.\n", db->path);
        return 0;
    }
    ResultGuard result(db);
    if (sql_num_rows(db) == 0) {
        Mmsg(db->errmsg, "Path record: %s not found.\n", db->path);
        return 0;
    }
    // Duplicates are only a warning: the first row that the server returns is used, and no order
    // is asked for.
    if (sql_num_rows(db) > 1) {
        Mmsg(db->errmsg, "More than one Path!: %d for path: %s\n", sql_num_rows(db), db->path);
        db_report(jcr, M_WARNING, db);
    }
    SQL_ROW row = sql_fetch_row(db);
    if (!row) {
        Mmsg(db->errmsg, "error fetching row: %s\n", sql_strerror(db));
        return -1;
    }
    PathId = static_cast<uint32_t>(str_to_int64(row[0]));
    // A row without a usable id gives -1 and not 0, so that db_create_path_record stops instead of
    // adding another row for the same text.
    if (PathId == 0) {
        Mmsg(db->errmsg, "Get DB path record %s found bad record: %s\n", db->path, row[0]);
        return -1;
    }
    cache_path(db, PathId);
    return 1;
}

} // namespace

// Works on db->path and db->path_len, not on ar->fname, so the path must have been split before.
// It takes no handle lock itself although it uses the handle's buffers: the caller holds it.
bool db_create_path_record(JCR* jcr, B_DB* db, ATTR_DBR* ar) {
    *db->errmsg = 0;
    // A remembered path has its row already, so neither a statement nor the names lock is needed.
    if (path_is_cached(db)) {
        ar->PathId = db->cached_path_id;
        return true;
    }

    // Held until the function returns. Otherwise two handles could both find no row for a new
    // folder, and both insert one.
    CatalogNamesLock names;
    int found = find_path(jcr, db, ar->PathId);
    if (found > 0) return true;
    if (found < 0) {
        // Sends the reason that find_path left before the next message overwrites errmsg.
        db_report(jcr, M_ERROR, db);
        Mmsg(db->errmsg, "Your Path table is broken. Please, use catmend to correct it.");
        return fail(jcr, M_FATAL, db);
    }
    EscapedText escaped(jcr, db, db->path, db->path_len);
    Mmsg(db->cmd, "INSERT INTO Path (Path) VALUES ('%s')", escaped.c_str());
    ar->PathId = static_cast<DBId_t>(sql_insert_autokey_record(db, db->cmd, "Path"));
    if (ar->PathId == 0) {
        Mmsg(db->errmsg, "Create db Path record %s failed. ERR=%s\n", db->cmd, sql_strerror(db));
        return fail(jcr, M_FATAL, db);
    }
    cache_path(db, ar->PathId);
    return true;
}

// Only searches and never makes a row. Returns 0 when there is none or the search failed, with no
// error reported here beyond the warning about duplicates.
DBId_t db_get_path_record(JCR* jcr, B_DB* db) {
    if (path_is_cached(db)) return db->cached_path_id;
    uint32_t PathId;
    find_path(jcr, db, PathId);
    return PathId;
}

// --- Reading a file back --------------------------------------------------------------------------------------------

namespace {

// The id of db->fname, or 0 with the reason in errmsg.
DBId_t get_filename_record(JCR* jcr, B_DB* db) {
    // Names of up to 255 bytes are searched by their text; from 256 on the file writer looks them
    // up.
    if (std::string_view name(db->fname, static_cast<size_t>(db->fname_len)); NAMES.is_long(name)) {
        DBId_t id = 0;
        // The message is written only if the search worked and found nothing; after a failed
        // search, errmsg is left as it is.
        if (db->file_writer->find_name(jcr, db, name, id) && id == 0) {
            Mmsg(db->errmsg, "Filename record: %s not found.\n", db->fname);
        }
        return id;
    }
    EscapedText escaped(jcr, db, db->fname, db->fname_len);
    Mmsg(db->cmd, "SELECT FilenameId FROM Filename WHERE Name='%s'", escaped.c_str());
    if (!QUERY_DB(jcr, db, db->cmd)) {
        Mmsg(db->errmsg, "Filename record: %s not found in Catalog.\n", db->fname);
        return 0;
    }
    ResultGuard result(db);
    if (sql_num_rows(db) > 1) {
        Mmsg(db->errmsg, "More than one Filename!: %d for file: %s\n", sql_num_rows(db), db->fname);
        db_report(jcr, M_WARNING, db);
    }
    if (sql_num_rows(db) == 0) {
        Mmsg(db->errmsg, "Filename record: %s not found.\n", db->fname);
        return 0;
    }
    SQL_ROW row = sql_fetch_row(db);
    if (!row) {
        Mmsg(db->errmsg, "error fetching row: %s\n", sql_strerror(db));
        return 0;
    }
    DBId_t FilenameId = static_cast<DBId_t>(str_to_int64(row[0]));
    // Nothing more to do for a bad row: the 0 returned below is already the sign of failure.
    if (FilenameId == 0) Mmsg(db->errmsg, "Get DB Filename record %s found bad record: %d\n", db->cmd, FilenameId);
    return FilenameId;
}

void build_file_query(B_DB* db, const JOB_DBR* jr, const FILE_DBR* fdbr) {
    int level = jr ? jr->JobLevel : 0;
    // This level disregards fdbr->JobId: it takes the file from the client's latest matching job.
    // If jobs started on Monday and Tuesday both have it, the descending order and LIMIT 1 give
    // Tuesday's row.
    if (level == L_VERIFY_DISK_TO_CATALOG) {
        Mmsg(db->cmd,
             "SELECT FileId, LStat, MD5, FileIndex FROM File,Job WHERE File.JobId=Job.JobId AND File.PathId=%u AND "
             "File.FilenameId=%u AND Job.Type='B' AND Job.JobStatus IN ('T','W') AND ClientId=%u ORDER BY StartTime "
             "DESC LIMIT 1",
             fdbr->PathId, fdbr->FilenameId, jr->ClientId);
        return;
    }
    Mmsg(db->cmd,
         "SELECT FileId, LStat, MD5, FileIndex FROM File WHERE File.JobId=%u AND File.PathId=%u AND File.FilenameId=%u",
         fdbr->JobId, fdbr->PathId, fdbr->FilenameId);
    // Narrows the search to one entry of the job, as the same path and name can stand there under
    // several indexes. The addition has 20 characters and at most 10 digits, so 40 bytes are
    // enough.
    if (level == L_VERIFY_VOLUME_TO_CATALOG) {
        char index[40];
        bsnprintf(index, sizeof(index), " AND File.FileIndex=%u", jr->FileIndex);
        pm_strcat(db->cmd, index);
    }
}

// Expects PathId and FilenameId in fdbr to be resolved already, and fills in the rest from the
// row.
bool get_file_record(JCR* jcr, B_DB* db, const JOB_DBR* jr, FILE_DBR* fdbr) {
    build_file_query(db, jr, fdbr);
    DMSG(100, "Query=%s\n", db->cmd);
    if (!QUERY_DB(jcr, db, db->cmd)) {
        Mmsg(db->errmsg, "File record not found in Catalog.\n");
        return false;
    }
    ResultGuard result(db);
    int rows = sql_num_rows(db);
    if (rows == 0) {
        Mmsg(db->errmsg, "File record for PathId=%u FilenameId=%u not found.\n", fdbr->PathId, fdbr->FilenameId);
        return false;
    }
    SQL_ROW row = sql_fetch_row(db);
    if (!row) {
        Mmsg(db->errmsg, "Error fetching row: %s\n", sql_strerror(db));
        return false;
    }
    fdbr->FileId = str_to_uint64(row[0]);
    // LStat and MD5 may be NULL in the row; they become empty strings.
    bstrncpy(fdbr->LStat, row[1] ? row[1] : "");
    bstrncpy(fdbr->Digest, row[2] ? row[2] : "");
    fdbr->FileIndex = static_cast<uint32_t>(str_to_uint64(row[3]));
    // Several rows do not make the call fail: the first has been used, and errmsg keeps a note of
    // the number.
    if (rows > 1) {
        Mmsg(db->errmsg, "get_file_record want 1 got rows=%d PathId=%u FilenameId=%u\n", rows, fdbr->PathId,
             fdbr->FilenameId);
        DMSG(0, "=== Problem!  %s", db->errmsg);
    }
    return true;
}

} // namespace

bool db_get_file_attributes_record(JCR* jcr, B_DB* db, const char* fname, JOB_DBR* jr, FILE_DBR* fdbr) {
    const SplitName name(fname);
    // Called with the name asked for as well, so that the long texts are learnt before the lock
    // below and not while others wait for it.
    db->file_writer->prepare(jcr, db, name.path, name.file);
    CatalogLock lock(db);
    DMSG(100, "db_get_file_att_record fname=%s \n", fname);
    // The file asked for may still be waiting in the writer, where the query on File would miss
    // it. This call locks the handle again, so CatalogLock has to allow nesting within a thread.
    db_flush_file_records(jcr, db, fdbr->JobId);
    // Fills db->path and db->fname, from which the next two lookups take their texts.
    split_path_and_file(jcr, db, fname);
    fdbr->FilenameId = get_filename_record(jcr, db);
    if (fdbr->FilenameId == 0) return false;
    fdbr->PathId = db_get_path_record(jcr, db);
    return fdbr->PathId != 0 && get_file_record(jcr, db, jr, fdbr);
}
