// The rows of pools, storages, devices and media types.
#include "cats/pools.h"

#include "cats/helpers.h"
#include "cats/rows.h"
#include "lib/messages/report.h"

namespace {

// Creates, reads, updates and deletes catalog rows by building SQL text and passing it to the
// shared query helpers. Every public function takes the CatalogLock first, because the handle's
// statement buffer db->cmd, its current result and db->errmsg are shared state. The functions
// nest, so the same thread must be able to take that lock again. Texts from records are escaped
// before they enter a statement. Pools, devices and media types share one create path that refuses
// an existing name, while a storage that exists is read back and counts as success.
constexpr char pool_columns[] =
    "PoolId,Name,NumVols,MaxVols,UseOnce,UseCatalog,AcceptAnyVolume,AutoPrune,Recycle,VolRetention,VolUseDuration,"
    "MaxVolJobs,MaxVolFiles,MaxVolBytes,PoolType,LabelType,LabelFormat,RecyclePoolId,ScratchPoolId,ActionOnPurge";

// The pool's volumes, -1 after a failure.
int32_t count_volumes(JCR* jcr, B_DB* db, DBId_t PoolId) {
    // get_sql_record_max is given no statement of its own: it works on db->cmd, so whatever stood
    // there before is lost.
    Mmsg(db->cmd, "SELECT count(*) from Media WHERE PoolId=%u", PoolId);
    return get_sql_record_max(jcr, db);
}

// How messages call a kind of row.
struct Kind {
    // The table name also goes to insert_row; the other two texts only word the errors, as in
    // "pool record Default already exists".
    const char* table;
    const char* exists;
    const char* create;
};
constexpr Kind pool_kind = {"Pool", "pool", "Pool"};
constexpr Kind device_kind = {"Device", "Device", "Device"};
constexpr Kind mediatype_kind = {"MediaType", "mediatype", "mediatype"};

// Makes a row for a name that has none.
bool create_new(JCR* jcr, B_DB* db, const Kind& kind, const char* name, const POOL_MEM& search, const POOL_MEM& insert,
                DBId_t& key) {
    // Only the number of rows matters here, so the key of an existing row is not copied to the
    // caller's record. A failed query counts as not found, and the insert is then tried.
    auto exists = [&] {
        bool found = QUERY_DB(jcr, db, search.c_str()) && sql_num_rows(db) > 0;
        sql_free_result(db);
        return found;
    };
    std::string error;
    // The insert runs only when the search finds nothing. insert_row gets the same search and can
    // answer Insert::exists too, so both routes end in the same message and return false.
    Insert made = exists() ? Insert::exists : insert_row(db, insert.c_str(), kind.table, key, exists, error);
    if (made == Insert::exists) {
        Mmsg(db->errmsg, "%s record %s already exists\n", kind.exists, name);
    } else if (made == Insert::failed) {
        Mmsg(db->errmsg, "Create db %s record %s failed: ERR=%s\n", kind.create, insert.c_str(), error.c_str());
    }
    return made == Insert::done;
}

} // namespace

// --- Pools

bool db_create_pool_record(JCR* jcr, B_DB* db, POOL_DBR* pr) {
    CatalogLock lock(db);
    EscapedText name(jcr, db, pr->Name), type(jcr, db, pr->PoolType), format(jcr, db, pr->LabelFormat);
    // Both statements need buffers of their own, since create_new may run the search again after
    // the insert was built.
    POOL_MEM search(PM_MESSAGE), insert(PM_MESSAGE);
    Mmsg(search, "SELECT PoolId,Name FROM Pool WHERE Name='%s'", name.c_str());
    Mmsg(insert,
         "INSERT INTO Pool (Name,NumVols,MaxVols,UseOnce,UseCatalog,AcceptAnyVolume,AutoPrune,Recycle,VolRetention,"
         "VolUseDuration,MaxVolJobs,MaxVolFiles,MaxVolBytes,PoolType,LabelType,LabelFormat,RecyclePoolId,ScratchPoolId,"
         "ActionOnPurge) VALUES ('%s',%u,%u,%d,%d,%d,%d,%d,%llu,%llu,%u,%u,%llu,'%s',%d,'%s',%u,%u,%d)",
         name.c_str(), pr->NumVols, pr->MaxVols, pr->UseOnce, pr->UseCatalog, pr->AcceptAnyVolume, pr->AutoPrune,
         pr->Recycle, pr->VolRetention, pr->VolUseDuration, pr->MaxVolJobs, pr->MaxVolFiles, pr->MaxVolBytes,
         type.c_str(), pr->LabelType, format.c_str(), pr->RecyclePoolId, pr->ScratchPoolId, pr->ActionOnPurge);
    return create_new(jcr, db, pool_kind, pr->Name, search, insert, pr->PoolId);
}

bool db_get_pool_record(JCR* jcr, B_DB* db, POOL_DBR* pr) {
    CatalogLock lock(db);
    if (pr->PoolId != 0) {
        Mmsg(db->cmd, "SELECT %s FROM Pool WHERE Pool.PoolId=%u", pool_columns, pr->PoolId);
    } else {
        EscapedText name(jcr, db, pr->Name);
        // The escaped name lives only to the end of this block, which is enough because Mmsg has
        // written it into the statement by then.
        Mmsg(db->cmd, "SELECT %s FROM Pool WHERE Pool.Name='%s'", pool_columns, name.c_str());
    }
    SQL_ROW row = query_row(jcr, db, "Pool", true);
    ResultGuard result(db);
    if (!row) return false;
    // Fields are filled by position, so this list must keep the order of pool_columns: a column
    // added to one must be added at the same place in the other.
    read_row(row, pr->PoolId, pr->Name, pr->NumVols, pr->MaxVols, pr->UseOnce, pr->UseCatalog, pr->AcceptAnyVolume,
             pr->AutoPrune, pr->Recycle, pr->VolRetention, pr->VolUseDuration, pr->MaxVolJobs, pr->MaxVolFiles,
             pr->MaxVolBytes, pr->PoolType, pr->LabelType, pr->LabelFormat, pr->RecyclePoolId, pr->ScratchPoolId,
             pr->ActionOnPurge);
    return true;
}

bool db_get_pool_numvols(JCR* jcr, B_DB* db, POOL_DBR* pr) {
    CatalogLock lock(db);
    if (!db_get_pool_record(jcr, db, pr)) {
        Mmsg(db->errmsg, "Pool record not found in Catalog.\n");
        return false;
    }
    int32_t volumes = count_volumes(jcr, db, pr->PoolId);
    DMSG(400, "Actual NumVols=%d Pool NumVols=%d\n", volumes, pr->NumVols);
    // The sign is tested before the cast, as -1 would turn into 4294967295 and be taken for a
    // count. After a failed count the stored number stays in pr. With 5 stored and 3 counted,
    // NumVols becomes 3 and the row is updated.
    if (volumes >= 0 && static_cast<uint32_t>(volumes) != pr->NumVols) {
        pr->NumVols = static_cast<uint32_t>(volumes);
        db_update_pool_record(jcr, db, pr);
    }
    return true;
}

// Writes all the listed columns from pr, not just changed ones. A caller should therefore read the
// row first, or fields it left at zero overwrite the stored values. The caller's NumVols is
// replaced by a fresh count.
bool db_update_pool_record(JCR* jcr, B_DB* db, POOL_DBR* pr) {
    CatalogLock lock(db);
    int32_t volumes = count_volumes(jcr, db, pr->PoolId);
    if (volumes < 0) return false;
    pr->NumVols = static_cast<uint32_t>(volumes);
    EscapedText format(jcr, db, pr->LabelFormat);
    Mmsg(db->cmd,
         "UPDATE Pool SET NumVols=%u,MaxVols=%u,UseOnce=%d,UseCatalog=%d,AcceptAnyVolume=%d,VolRetention='%llu',"
         "VolUseDuration='%llu',MaxVolJobs=%u,MaxVolFiles=%u,MaxVolBytes=%llu,Recycle=%d,AutoPrune=%d,LabelType=%d,"
         "LabelFormat='%s',RecyclePoolId=%u,ScratchPoolId=%u,ActionOnPurge=%d WHERE PoolId=%u",
         pr->NumVols, pr->MaxVols, pr->UseOnce, pr->UseCatalog, pr->AcceptAnyVolume, pr->VolRetention,
         pr->VolUseDuration, pr->MaxVolJobs, pr->MaxVolFiles, pr->MaxVolBytes, pr->Recycle, pr->AutoPrune,
         pr->LabelType, format.c_str(), pr->RecyclePoolId, pr->ScratchPoolId, pr->ActionOnPurge, pr->PoolId);
    return UPDATE_DB(jcr, db, db->cmd);
}

bool db_delete_pool_record(JCR* jcr, B_DB* db, POOL_DBR* pr) {
    CatalogLock lock(db);
    EscapedText name(jcr, db, pr->Name);
    // The pool is found by name alone: an id set by the caller is dropped, and stays 0 when the
    // lookup fails.
    pr->PoolId = pr->NumVols = 0;
    Mmsg(db->cmd, "SELECT PoolId FROM Pool WHERE Name='%s'", name.c_str());
    if (!QUERY_DB(jcr, db, db->cmd)) return false;
    {
        // The inner block ends the guard, and with it the lookup's result, before the deletes use
        // the same handle.
        ResultGuard result(db);
        int rows = sql_num_rows(db);
        if (rows == 0) {
            Mmsg(db->errmsg, "No pool record %s exists\n", pr->Name);
            return false;
        }
        if (rows > 1) {
            Mmsg(db->errmsg, "Expecting one pool record, got %d\n", rows);
            return false;
        }
        read_row(sql_fetch_row(db), pr->PoolId);
    }
    // Volumes go before their pool: if this delete fails, the Pool row is still there and the call
    // can be repeated by name.
    Mmsg(db->cmd, "DELETE FROM Media WHERE Media.PoolId = %u", pr->PoolId);
    int volumes = DELETE_DB(jcr, db, db->cmd);
    // Only a negative number is a failure; a pool without volumes gives 0 and is deleted as well.
    if (volumes < 0) return false;
    DMSG(200, "Deleted %d Media records\n", volumes);
    Mmsg(db->cmd, "DELETE FROM Pool WHERE Pool.PoolId = %u", pr->PoolId);
    return DELETE_DB(jcr, db, db->cmd) >= 0;
}

int db_get_num_pool_records(JCR* jcr, B_DB* db) {
    CatalogLock lock(db);
    Mmsg(db->cmd, "SELECT count(*) from Pool");
    return get_sql_record_max(jcr, db);
}

bool db_get_pool_ids(JCR* jcr, B_DB* db, int* num_ids, uint32_t** ids) {
    CatalogLock lock(db);
    Mmsg(db->cmd, "SELECT PoolId FROM Pool");
    return query_ids(jcr, db, "Pool", num_ids, ids);
}

// --- Storages, devices, media types

bool db_create_storage_record(JCR* jcr, B_DB* db, STORAGE_DBR* sr) {
    CatalogLock lock(db);
    EscapedText name(jcr, db, sr->Name);
    // Reads the stored row into sr, so for an existing storage the caller's AutoChanger is
    // replaced by the catalog's value. It also serves insert_row as the check for an existing row.
    auto find = [&] {
        Mmsg(db->cmd, "SELECT StorageId,AutoChanger FROM Storage WHERE Name='%s'", name.c_str());
        SQL_ROW row = query_row(jcr, db, "Storage record");
        ResultGuard result(db);
        if (row) read_row(row, sr->StorageId, sr->AutoChanger);
        return row != nullptr;
    };
    sr->StorageId = 0;
    sr->created = false;
    if (find()) return true;

    POOL_MEM insert(PM_MESSAGE);
    std::string error;
    // Built after the first search, which overwrites db->cmd, and kept in a separate buffer
    // because find may run again.
    Mmsg(insert, "INSERT INTO Storage (Name,AutoChanger) VALUES ('%s',%d)", name.c_str(), sr->AutoChanger);
    Insert made = insert_row(db, insert.c_str(), "Storage", sr->StorageId, find, error);
    // True only for a row inserted by this call; if insert_row reports an existing one, the
    // function still succeeds with created false.
    sr->created = made == Insert::done;
    if (made != Insert::failed) return true;
    Mmsg(db->errmsg, "Create DB Storage record %s failed. ERR=%s\n", insert.c_str(), error.c_str());
    db_report(jcr, M_ERROR, db);
    return false;
}

bool db_update_storage_record(JCR* jcr, B_DB* db, STORAGE_DBR* sr) {
    CatalogLock lock(db);
    // The row is chosen by StorageId alone, so the id must be set beforehand, for instance by
    // db_create_storage_record.
    Mmsg(db->cmd, "UPDATE Storage SET AutoChanger=%d WHERE StorageId=%u", sr->AutoChanger, sr->StorageId);
    return UPDATE_DB(jcr, db, db->cmd);
}

bool db_create_device_record(JCR* jcr, B_DB* db, DEVICE_DBR* dr) {
    CatalogLock lock(db);
    EscapedText name(jcr, db, dr->Name);
    POOL_MEM search(PM_MESSAGE), insert(PM_MESSAGE);
    Mmsg(search, "SELECT DeviceId,Name FROM Device WHERE Name='%s'", name.c_str());
    // MediaTypeId and StorageId are stored as given, without a lookup, so the caller has to fill
    // them in first.
    Mmsg(insert, "INSERT INTO Device (Name,MediaTypeId,StorageId) VALUES ('%s',%u,%u)", name.c_str(), dr->MediaTypeId,
         dr->StorageId);
    return create_new(jcr, db, device_kind, dr->Name, search, insert, dr->DeviceId);
}

bool db_create_mediatype_record(JCR* jcr, B_DB* db, MEDIATYPE_DBR* mr) {
    CatalogLock lock(db);
    EscapedText type(jcr, db, mr->MediaType);
    POOL_MEM search(PM_MESSAGE), insert(PM_MESSAGE);
    Mmsg(search, "SELECT MediaTypeId,MediaType FROM MediaType WHERE MediaType='%s'", type.c_str());
    Mmsg(insert, "INSERT INTO MediaType (MediaType,ReadOnly) VALUES ('%s',%d)", type.c_str(), mr->ReadOnly);
    return create_new(jcr, db, mediatype_kind, mr->MediaType, search, insert, mr->MediaTypeId);
}
