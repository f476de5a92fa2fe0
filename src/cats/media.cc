// The rows of volumes: made, read, updated, purged, deleted, and the search for the next one to write.
#include "cats/media.h"

#include <cstring>
#include <ctime>

#include "applog/clog.h"
#include "cats/helpers.h"
#include "cats/jobs.h"
#include "cats/rows.h"
#include "cats/sqltexts.h"
#include "lib/messages/report.h"

namespace {

// Must name the columns in the same order as read_media_row reads them, since values are matched
// by position alone. A new column goes into both at the same place.
constexpr char media_columns[] =
    "MediaId,VolumeName,VolJobs,VolFiles,VolBlocks,VolBytes,VolMounts,VolErrors,VolWrites,MaxVolBytes,VolCapacityBytes,"
    "MediaType,VolStatus,PoolId,VolRetention,VolUseDuration,MaxVolJobs,MaxVolFiles,Recycle,Slot,FirstWritten,"
    "LastWritten,InChanger,EndFile,EndBlock,VolParts,LabelType,LabelDate,StorageId,Enabled,LocationId,RecycleCount,"
    "InitialWrite,ScratchPoolId,RecyclePoolId,VolReadTime,VolWriteTime,ActionOnPurge";

void read_media_row(SQL_ROW row, MEDIA_DBR* mr) {
    // A Date takes one column and ties it to two fields of the record, the text and the time. That
    // is why there are more fields here than columns in media_columns.
    read_row(row, mr->MediaId, mr->VolumeName, mr->VolJobs, mr->VolFiles, mr->VolBlocks, mr->VolBytes, mr->VolMounts,
             mr->VolErrors, mr->VolWrites, mr->MaxVolBytes, mr->VolCapacityBytes, mr->MediaType, mr->VolStatus,
             mr->PoolId, mr->VolRetention, mr->VolUseDuration, mr->MaxVolJobs, mr->MaxVolFiles, mr->Recycle, mr->Slot,
             Date{mr->cFirstWritten, mr->FirstWritten}, Date{mr->cLastWritten, mr->LastWritten}, mr->InChanger,
             mr->EndFile, mr->EndBlock, mr->VolParts, mr->LabelType, Date{mr->cLabelDate, mr->LabelDate}, mr->StorageId,
             mr->Enabled, mr->LocationId, mr->RecycleCount, Date{mr->cInitialWrite, mr->InitialWrite},
             mr->ScratchPoolId, mr->RecyclePoolId, mr->VolReadTime, mr->VolWriteTime, mr->ActionOnPurge);
}

// Empties the slot for a volume that was written, and keeps the outcome of that in db_strerror: it is no failure when
// the slot was free.
void take_slot(JCR* jcr, B_DB* db, MEDIA_DBR* mr) {
    // A copy of the text and not the pointer, because the update writes its own message into the
    // same buffer.
    std::string reason = db->errmsg;
    db_make_inchanger_unique(jcr, db, mr);
    pm_strcpy(db->errmsg, reason.c_str());
}

} // namespace

// --- One volume

bool db_create_media_record(JCR* jcr, B_DB* db, MEDIA_DBR* mr) {
    CatalogLock lock(db);
    EscapedText name(jcr, db, mr->VolumeName), type(jcr, db, mr->MediaType), status(jcr, db, mr->VolStatus),
        barcode(jcr, db, mr->Barcode);
    // Asked before the insert and also handed to insert_row, as another connection may create the
    // same volume in between. It writes over db->cmd, which is why the INSERT is built in a buffer
    // of its own.
    auto exists = [&] {
        Mmsg(db->cmd, "SELECT MediaId FROM Media WHERE VolumeName='%s'", name.c_str());
        bool found = QUERY_DB(jcr, db, db->cmd) && sql_num_rows(db) > 0;
        sql_free_result(db);
        return found;
    };
    // The value goes into the statement without quotes around it, so that NULL stays the SQL
    // keyword. A real date brings its own quotes.
    std::string label_date = "NULL";
    if (mr->set_label_date) {
        // Written back to the record, so the caller sees the date that the row got.
        if (mr->LabelDate == 0) mr->LabelDate = time(nullptr);
        label_date = "'" + std::string(DateText(mr->LabelDate).c_str()) + "'";
    }
    POOL_MEM insert(PM_MESSAGE);
    Mmsg(insert,
         "INSERT INTO Media (UserId,VolumeName,MediaType,MediaTypeId,PoolId,MaxVolBytes,VolCapacityBytes,Recycle,"
         "VolRetention,VolUseDuration,MaxVolJobs,MaxVolFiles,VolStatus,Slot,VolBytes,InChanger,VolReadTime,"
         "VolWriteTime,VolParts,EndFile,EndBlock,LabelType,StorageId,DeviceId,LocationId,ScratchPoolId,RecyclePoolId,"
         "Enabled,ActionOnPurge,Barcode,LabelDate) VALUES ('%u','%s','%s',0,%u,'%llu','%llu',%d,'%llu','%llu',%u,%u,"
         "'%s',%d,'%llu',%d,'%lld','%lld',%d,0,0,%d,'%u','%u','%u','%u','%u',%d,%d,'%s',%s)",
         mr->UserId, name.c_str(), type.c_str(), mr->PoolId, mr->MaxVolBytes, mr->VolCapacityBytes, mr->Recycle,
         mr->VolRetention, mr->VolUseDuration, mr->MaxVolJobs, mr->MaxVolFiles, status.c_str(), mr->Slot, mr->VolBytes,
         mr->InChanger, mr->VolReadTime, mr->VolWriteTime, mr->VolParts, mr->LabelType, mr->StorageId, mr->DeviceId,
         mr->LocationId, mr->ScratchPoolId, mr->RecyclePoolId, mr->Enabled, mr->ActionOnPurge, barcode.c_str(),
         label_date.c_str());
    std::string error;
    // The first check spares an insert that is bound to fail. Both ways of finding the name taken
    // end in the same message.
    Insert made = exists() ? Insert::exists : insert_row(db, insert.c_str(), "Media", mr->MediaId, exists, error);
    if (made == Insert::exists) {
        Mmsg(db->errmsg, "Volume \"%s\" already exists.\n", mr->VolumeName);
        return false;
    }
    if (made == Insert::failed) {
        Mmsg(db->errmsg, "Create DB Media record %s failed. ERR=%s\n", insert.c_str(), error.c_str());
        return false;
    }
    // Only after the insert: the new volume has its row by now, and it is the others that must
    // leave the slot. What comes of it doesn't change the answer, since the volume exists either
    // way.
    take_slot(jcr, db, mr);
    return true;
}

bool db_get_media_record(JCR* jcr, B_DB* db, MEDIA_DBR* mr) {
    CatalogLock lock(db);
    // With neither id nor name this answers another question: MediaId becomes the number of
    // volumes, and nothing else is filled in. Callers that want a certain volume must check for
    // this case first, as find_volume does.
    if (mr->MediaId == 0 && !*mr->VolumeName) {
        mr->MediaId = static_cast<DBId_t>(db_get_num_media_records(jcr, db));
        return true;
    }
    // The id wins when both are given; the name isn't compared then.
    if (mr->MediaId != 0) {
        Mmsg(db->cmd, "SELECT %s FROM Media WHERE MediaId=%u", media_columns, mr->MediaId);
    } else {
        EscapedText name(jcr, db, mr->VolumeName);
        Mmsg(db->cmd, "SELECT %s FROM Media WHERE VolumeName='%s'", media_columns, name.c_str());
    }
    SQL_ROW row = query_row(jcr, db, "Volume", true);
    // Frees the result on every way out. The row points into it, so read_media_row has to be done
    // before the function returns.
    ResultGuard result(db);
    if (row) {
        read_media_row(row, mr);
        return true;
    }
    int rows = sql_num_rows(db); // more than one: reported already
    if (rows == 0) {
        if (mr->MediaId != 0) {
            Mmsg(db->errmsg, "Media record MediaId=%u not found.\n", mr->MediaId);
        } else {
            Mmsg(db->errmsg, "Media record for Volume \"%s\" not found.\n", mr->VolumeName);
        }
    } else if (rows < 0) {
        if (mr->MediaId != 0) {
            Mmsg(db->errmsg, "Media record for MediaId=%u not found in Catalog.\n", mr->MediaId);
        } else {
            Mmsg(db->errmsg, "Media record for Vol=%s not found in Catalog.\n", mr->VolumeName);
        }
    }
    return false;
}

bool db_update_media_record(JCR* jcr, B_DB* db, MEDIA_DBR* mr) {
    CatalogLock lock(db);
    // The row is found by VolumeName, not by MediaId. Apart from the dates, every column named
    // below is overwritten, so the record should have been read from the catalog before single
    // fields are changed. EndFile and EndBlock aren't among them; db_create_jobmedia_record moves
    // the end of a volume.
    EscapedText name(jcr, db, mr->VolumeName), status(jcr, db, mr->VolStatus);
    DMSG(100, "update_media: FirstWritten=%lld\n", mr->FirstWritten);
    std::string dates;
    // Each date ends with a comma, since the texts are put in front of VolJobs. With no date to
    // set, the list simply begins there.
    auto set_date = [&](const char* column, utime_t time) {
        dates += std::string(column) + "='" + DateText(time).c_str() + "',";
    };
    // The first and the label date change only when their flag is set, and a label date of 0 then
    // means now. LastWritten has no flag: 0 leaves the column alone.
    if (mr->set_first_written) set_date("FirstWritten", mr->FirstWritten);
    if (mr->set_label_date) set_date("LabelDate", mr->LabelDate ? mr->LabelDate : time(nullptr));
    if (mr->LastWritten != 0) set_date("LastWritten", mr->LastWritten);
    Mmsg(db->cmd,
         "UPDATE Media SET %sVolJobs=%u,VolFiles=%u,VolBlocks=%u,VolBytes=%llu,VolMounts=%u,VolErrors=%u,VolWrites=%u,"
         "MaxVolBytes=%llu,VolStatus='%s',Slot=%d,InChanger=%d,VolReadTime=%lld,VolWriteTime=%lld,VolParts=%d,"
         "LabelType=%d,StorageId=%u,PoolId=%u,VolRetention=%llu,VolUseDuration=%llu,MaxVolJobs=%u,MaxVolFiles=%u,"
         "Enabled=%d,LocationId=%u,ScratchPoolId=%u,RecyclePoolId=%u,RecycleCount=%u,Recycle=%d,ActionOnPurge=%d WHERE "
         "VolumeName='%s'",
         dates.c_str(), mr->VolJobs, mr->VolFiles, mr->VolBlocks, mr->VolBytes, mr->VolMounts, mr->VolErrors,
         mr->VolWrites, mr->MaxVolBytes, status.c_str(), mr->Slot, mr->InChanger, mr->VolReadTime, mr->VolWriteTime,
         mr->VolParts, mr->LabelType, mr->StorageId, mr->PoolId, mr->VolRetention, mr->VolUseDuration, mr->MaxVolJobs,
         mr->MaxVolFiles, mr->Enabled, mr->LocationId, mr->ScratchPoolId, mr->RecyclePoolId, mr->RecycleCount,
         mr->Recycle, mr->ActionOnPurge, name.c_str());
    DMSG(400, "%s\n", db->cmd);
    // Kept aside because take_slot runs another statement. That one preserves the message, so
    // db_strerror still fits the value returned.
    bool ok = UPDATE_DB(jcr, db, db->cmd);
    take_slot(jcr, db, mr);
    return ok;
}

bool db_update_media_defaults(JCR* jcr, B_DB* db, MEDIA_DBR* mr) {
    CatalogLock lock(db);
    POOL_MEM which(PM_MESSAGE);
    // With a name one volume gets the values, without it all volumes of the pool: PoolId 3 and an
    // empty name change every volume in pool 3.
    if (*mr->VolumeName) {
        EscapedText name(jcr, db, mr->VolumeName);
        Mmsg(which, "VolumeName='%s'", name.c_str());
    } else {
        Mmsg(which, "PoolId=%u", mr->PoolId);
    }
    Mmsg(db->cmd,
         "UPDATE Media SET ActionOnPurge=%d, Recycle=%d,VolRetention=%llu,VolUseDuration=%llu,MaxVolJobs=%u,"
         "MaxVolFiles=%u,MaxVolBytes=%llu,RecyclePoolId=%u WHERE %s",
         mr->ActionOnPurge, mr->Recycle, mr->VolRetention, mr->VolUseDuration, mr->MaxVolJobs, mr->MaxVolFiles,
         mr->MaxVolBytes, mr->RecyclePoolId, which.c_str());
    DMSG(400, "%s\n", db->cmd);
    return UPDATE_DB(jcr, db, db->cmd);
}

bool db_make_inchanger_unique(JCR* jcr, B_DB* db, MEDIA_DBR* mr) {
    CatalogLock lock(db);
    // A volume that isn't in a changer, or has no slot or storage, can't be in another's way.
    // False therefore doesn't have to mean that a statement failed.
    if (mr->InChanger == 0 || mr->Slot == 0 || mr->StorageId == 0) return false;
    POOL_MEM others(PM_MESSAGE);
    // Leaves out the volume itself, which would otherwise lose its own slot. For volume 9 in slot
    // 4 of storage 2, any other row with slot 4 and storage 2 gets Slot and InChanger 0. A record
    // with neither id nor name spares none.
    if (mr->MediaId != 0) {
        Mmsg(others, " AND MediaId!=%u", mr->MediaId);
    } else if (*mr->VolumeName) {
        EscapedText name(jcr, db, mr->VolumeName);
        Mmsg(others, " AND VolumeName!='%s'", name.c_str());
    }
    Mmsg(db->cmd, "UPDATE Media SET InChanger=0, Slot=0 WHERE Slot=%d AND StorageId=%u%s", mr->Slot, mr->StorageId,
         others.c_str());
    DMSG(100, "%s\n", db->cmd);
    return UPDATE_DB(jcr, db, db->cmd);
}

// --- Purge

namespace {

// Reads the volume's row unless its id is known. A record that names no volume would be given the number of volumes as
// its id, which is some other volume's.
bool find_volume(JCR* jcr, B_DB* db, MEDIA_DBR* mr) {
    // Nothing is read when there is an id, so a caller that gives one must give the other fields
    // too: deletion looks at VolStatus, and a purge writes the whole record back by its
    // VolumeName.
    if (mr->MediaId != 0) return true;
    if (*mr->VolumeName) return db_get_media_record(jcr, db, mr);
    Mmsg(db->errmsg, "Media record for Volume \"\" not found.\n");
    return false;
}

// Removes the volume's jobs from the catalog, some at a time, since a volume may hold any number of them. What a failure
// leaves is found again by the next purge.
bool do_media_purge(B_DB* db, const MEDIA_DBR* mr) {
    POOL_MEM query(PM_MESSAGE);
    for (;;) {
        // A fresh list for each round. If it lived outside the loop, it would keep the ids already
        // done and its count would never return to 0.
        db_list_ctx jobs;
        // No offset is needed, because the jobs of one round are gone, with their JobMedia rows,
        // before the next one asks. With 2500 jobs the rounds take 1000, 1000 and 500, and a
        // fourth finds none and ends the loop. This relies on db_remove_jobs to remove those rows;
        // if they stayed, the same jobs would come back forever.
        Mmsg(query, "SELECT DISTINCT JobId FROM JobMedia WHERE MediaId=%u LIMIT 1000", mr->MediaId);
        if (!db_sql_query(db, query.c_str(), db_list_handler, &jobs)) return false;
        if (jobs.count == 0) return true;
        DMSG(400, "Delete JobId=%s\n", jobs.list);
        if (!db_remove_jobs(db, jobs.list)) return false;
    }
}

} // namespace

bool db_purge_media_record(JCR* jcr, B_DB* db, MEDIA_DBR* mr) {
    CatalogLock lock(db);
    if (!find_volume(jcr, db, mr)) return false;
    // The status changes only after all jobs are gone. If a round fails, the volume keeps its old
    // status, so it isn't taken for an empty one.
    if (!do_media_purge(db, mr)) return false;
    bstrncpy(mr->VolStatus, "Purged");
    return db_update_media_record(jcr, db, mr);
}

bool db_delete_media_record(JCR* jcr, B_DB* db, MEDIA_DBR* mr) {
    CatalogLock lock(db);
    if (!find_volume(jcr, db, mr)) return false;
    // A volume marked as purged has no jobs left to remove, so that step is skipped. For others
    // the row goes last: after a failure it is still there, and the deletion can be tried again.
    if (!bstrcmp(mr->VolStatus, "Purged") && !do_media_purge(db, mr)) return false;
    Mmsg(db->cmd, "DELETE FROM Media WHERE MediaId=%u", mr->MediaId);
    return db_sql_query(db, db->cmd);
}

// --- Searches

int db_find_next_volume(JCR* jcr, B_DB* db, int item, bool InChanger, MEDIA_DBR* mr) {
    CatalogLock lock(db);
    EscapedText type(jcr, db, mr->MediaType), status(jcr, db, mr->VolStatus);
    // These volumes hold nothing that is still needed, so the one written longest ago is taken
    // first, and only if it may be recycled. For other statuses the order is the opposite, the
    // most recently written first, in the wording for the server in use.
    bool recycled = bstrcmp(mr->VolStatus, "Recycle") || bstrcmp(mr->VolStatus, "Purged");
    if (item == -1) {
        // Its data will go, so only a volume that may be recycled will do.
        Mmsg(db->cmd,
             "SELECT %s FROM Media WHERE PoolId=%u AND StorageId=%u AND MediaType='%s' AND VolStatus IN "
             "('Full','Recycle','Purged','Used','Append') AND Enabled=1 AND Recycle=1 ORDER BY LastWritten,MediaId "
             "LIMIT 1",
             media_columns, mr->PoolId, mr->StorageId, type.c_str());
        // The statement gives at most one row, so the checks below look for the first. VolStatus
        // and InChanger of the request play no part in this search.
        item = 1;
    } else {
        // Items count from 1, and the limit stops at the one wanted: item 3 reads up to three rows
        // and takes the last. With just two rows the request fails below. An item of 0 or below -1
        // gives LIMIT 0 and fails there too.
        Mmsg(db->cmd,
             "SELECT %s FROM Media WHERE PoolId=%u AND StorageId=%u AND MediaType='%s' AND Enabled=1 AND "
             "VolStatus='%s' %s %s LIMIT %d",
             media_columns, mr->PoolId, mr->StorageId, type.c_str(), status.c_str(), InChanger ? "AND InChanger=1" : "",
             recycled ? "AND Recycle=1 ORDER BY LastWritten ASC,MediaId"
                      : sql_media_order_most_recently_written[db_get_type_index(db)],
             item < 0 ? 0 : item);
    }
    DMSG(100, "fnextvol=%s\n", db->cmd);
    LOGMSG(AL_INFO, "fnextvol=%s", db->cmd);
    if (!QUERY_DB(jcr, db, db->cmd)) return 0;
    ResultGuard result(db);
    int rows = sql_num_rows(db);
    if (item < 1 || rows < item) {
        Mmsg(db->errmsg, "Request for Volume item %d greater than max %d or less than 1\n", item, rows);
        LOGMSG(AL_ERROR, "Request for Volume item %d greater than max %d or less than 1", item, rows);
        return 0;
    }
    // The seek counts from 0, so item 3 is row 2. The check above made sure that it exists, so the
    // fetch has a row to give.
    sql_data_seek(db, item - 1);
    read_media_row(sql_fetch_row(db), mr);
    LOGMSG(AL_DEBUG, "mr->VolumeName:%s,mr->MediaType:%s,mr->MaxVolBytes:%llu", mr->VolumeName, mr->MediaType,
           mr->MaxVolBytes);
    DMSG(40, "Rtn numrows=%d\n", rows);
    // The number of rows read, which the limit keeps at `item` or less; it isn't the number of
    // volumes that would fit. 0 means that none was found or the query failed.
    return rows;
}

bool db_get_media_ids(JCR* jcr, B_DB* db, MEDIA_DBR* mr, int* num_ids, uint32_t** ids) {
    CatalogLock lock(db);
    POOL_MEM condition(PM_MESSAGE);
    // Recycle and Enabled are always compared, even when they are 0. For the other fields, 0 or an
    // empty text means that it doesn't matter.
    Mmsg(db->cmd, "SELECT DISTINCT MediaId FROM Media WHERE Recycle=%d AND Enabled=%d ", mr->Recycle, mr->Enabled);
    auto equals = [&](const char* column, const char* text) {
        if (!*text) return;
        EscapedText escaped(jcr, db, text);
        // Each condition is written into its own buffer and then appended, as db->cmd already
        // holds the beginning. The blank at its end separates it from the next.
        Mmsg(condition, "AND %s='%s' ", column, escaped.c_str());
        pm_strcat(db->cmd, condition.c_str());
    };
    // The text carries the operator, so one helper serves both equal and greater: a VolBytes of
    // 1000 adds "AND VolBytes>1000 ", which finds volumes with more than that.
    auto number = [&](const char* comparison, uint64 value) {
        if (value == 0) return;
        Mmsg(condition, "AND %s%llu ", comparison, value);
        pm_strcat(db->cmd, condition.c_str());
    };
    equals("MediaType", mr->MediaType);
    number("StorageId=", mr->StorageId);
    number("PoolId=", mr->PoolId);
    number("VolBytes>", mr->VolBytes);
    equals("VolumeName", mr->VolumeName);
    equals("VolStatus", mr->VolStatus);
    return query_ids(jcr, db, "Media", num_ids, ids);
}

int db_get_num_media_records(JCR* jcr, B_DB* db) {
    CatalogLock lock(db);
    // This number is also what db_get_media_record puts into MediaId for a record without id and
    // name.
    Mmsg(db->cmd, "SELECT count(*) from Media");
    return get_sql_record_max(jcr, db);
}
