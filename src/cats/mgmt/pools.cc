// The table ResPool, and what its changes mean for the rows of Pool and Media.
#include "cats/mgmt/pools.h"

#include <cstring>

#include "cats/helpers.h"
#include "cats/mgmt/table.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// Keeps the pools that users edit in ResPool and carries their settings over to the volumes in
// Media. Create, update, delete and list go through the shared row functions with the description
// below. The update of the volumes is a separate step: it copies most limits from the row of Pool,
// not from the record, so that row has to be up to date before the call. ResPool and Pool are tied
// by their Name, Media and Pool by PoolId.
constexpr Column columns[] = {
    COLUMN(RESPOOL_DBR, PoolId, LISTED),
    COLUMN(RESPOOL_DBR, UserId),
    COLUMN(RESPOOL_DBR, Name, INSERTED | LISTED),
    COLUMN(RESPOOL_DBR, MaximumVoumes),
    COLUMN(RESPOOL_DBR, PoolType),
    COLUMN(RESPOOL_DBR, Storage),
    COLUMN(RESPOOL_DBR, UseVolumeOnce),
    COLUMN(RESPOOL_DBR, MaximumVolumeJobs),
    COLUMN(RESPOOL_DBR, MaximumVolumeFiles),
    COLUMN(RESPOOL_DBR, MaximumVolumeBytes),
    COLUMN(RESPOOL_DBR, VolumeUseDuration),
    COLUMN(RESPOOL_DBR, CatalogFiles),
    COLUMN(RESPOOL_DBR, AutoPrune),
    COLUMN(RESPOOL_DBR, VolumeRetention),
    COLUMN(RESPOOL_DBR, ActionOnPurge),
    COLUMN(RESPOOL_DBR, ScratchPool),
    COLUMN(RESPOOL_DBR, RecyclePool),
    COLUMN(RESPOOL_DBR, Recycle),
    COLUMN(RESPOOL_DBR, RecycleOldestVolume),
    COLUMN(RESPOOL_DBR, RecycleCurrentVolume),
    COLUMN(RESPOOL_DBR, PurgeOldestVolume),
    COLUMN(RESPOOL_DBR, FileRetention),
    COLUMN(RESPOOL_DBR, JobRetention),
    COLUMN(RESPOOL_DBR, CleaningPrefix),
    COLUMN(RESPOOL_DBR, LabelFormat),
    column<int32_t>("Pool.NumVols", offsetof(RESPOOL_DBR, NumVols), EXTRA),
};
constexpr ManagementTable pools = {
    .name = "ResPool",
    .columns = columns,
    .record_size = sizeof(RESPOOL_DBR),
    .creating = "create respool.",
    .looking = "select respool:%s.",
    .inserting = "Create ResPool: %s.",
    .created = "Create ResPool:done.",
    .updating = "update ResPool record.",
    .listing = "list all ResPool record: %s.",
    .none = "No ResPool records.",
};

// 64 bits wide on purpose: from 49711 days on, the seconds no longer fit into 32 bits.
constexpr uint64 DAY = 86400;

} // namespace

template<>
std::span<const Column> columns_of<RESPOOL_DBR>() {
    return columns;
}

bool db_create_respool_record(JCR* jcr, B_DB* db, RESPOOL_DBR* pr) {
    return create_row(jcr, db, pools, pr);
}
bool db_delete_respool_record(JCR* jcr, B_DB* db, RESPOOL_DBR* pr) {
    return delete_row(jcr, db, pools, pr);
}
bool db_list_all_respool_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId, bool pool_rows_only) {
    // The join drops pools without a row of Pool. With null the EXTRA column Pool.NumVols isn't
    // asked for either, and NumVols stays 0.
    return list_rows(jcr, db, pools, rlist, user_or_all(UserId),
                     pool_rows_only ? nullptr : " JOIN Pool ON Pool.Name=ResPool.Name");
}

bool db_update_respool_record(JCR* jcr, B_DB* db, RESPOOL_DBR* pr) {
    return update_row(jcr, db, pools, pr);
}

// Takes digits up to the end of the text and nothing else: "30" gives 30, while "", "-5" and "30
// days" give none. Nine digits are at most 999999999, which fits into uint32_t; ten might not.
std::optional<uint32_t> retention_days(const char* text) {
    constexpr size_t MOST_DIGITS = 9;
    size_t digits = strspn(text, "0123456789");
    if (digits == 0 || digits > MOST_DIGITS || text[digits]) return std::nullopt;
    return static_cast<uint32_t>(str_to_int64(text));
}

bool db_update_respool_volumes(JCR* jcr, B_DB* db, const RESPOOL_DBR* pr, bool recycle_anew) {
    CatalogLock lock(db);
    LOGMSG(AL_DEBUG, "Update Media\n");
    EscapedText name(jcr, db, pr->Name);
    // Made of fixed text and one number, so only the pool's name needs escaping. RecyclePoolId 0
    // means that the pool has none, and the volume then keeps its own.
    std::string changes =
        "Media.VolUseDuration=Pool.VolUseDuration,Media.MaxVolJobs=Pool.MaxVolJobs,Media.MaxVolFiles=Pool.MaxVolFiles,"
        "Media.RecyclePoolId=IF(Pool.RecyclePoolId=0,Media.RecyclePoolId,Pool.RecyclePoolId),"
        "Media.ActionOnPurge=Pool.ActionOnPurge";
    std::optional<uint32_t> days = retention_days(pr->VolumeRetention);
    if (days) changes += ",Media.VolRetention=" + std::to_string(*days * DAY);
    // Three outcomes: 0 for a pool that doesn't recycle or has no number of days, 1 with
    // `recycle_anew`, else no change. So "30" with Recycle set adds just
    // Media.VolRetention=2592000, and each volume keeps its Recycle.
    if (!days || !pr->Recycle) {
        changes += ",Media.Recycle=0";
    } else if (recycle_anew) {
        changes += ",Media.Recycle=1";
    }
    Mmsg(db->cmd, "UPDATE Media JOIN Pool ON Pool.PoolId=Media.PoolId SET %s WHERE Pool.Name='%s'", changes.c_str(),
         name.c_str());
    LOGMSG(AL_DEBUG, "Update Media:%s.", db->cmd);
    if (UPDATE_DB(jcr, db, db->cmd)) return true;
    // No row met means that the pool has no volumes, which gets its own message. Any other failure
    // returns without one from here.
    if (sql_affected_rows(db) == 0) {
        refuse(db, CallSite(), AL_ERROR, std::string("Media record ") + pr->Name + " no exists");
    }
    return false;
}

bool db_reduce_nummedia_from_pool_record(JCR* jcr, B_DB* db, DBId_t PoolId) {
    CatalogLock lock(db);
    // The condition keeps the count from falling below 0: 1 becomes 0, but at 0 no row matches and
    // the result is false.
    Mmsg(db->cmd, "UPDATE Pool SET NumVols = (NumVols-1) WHERE PoolId=%u AND NumVols>0", PoolId);
    DMSG(400, "%s\n", db->cmd);
    return UPDATE_DB(jcr, db, db->cmd);
}
