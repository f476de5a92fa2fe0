// Moves a volume from one pool to another.
#include "director/console/purge.h"

#include "lib/report.h"

// Repoints one catalog row at the target pool while the catalog lock is held, then updates both
// pool records so that their volume counts follow; a failed count update is reported, but the move
// still returns true.
bool move_volume(UAContext* ua, MEDIA_DBR* mr, POOL_DBR* from, POOL_DBR* to) {
    HeldOutput held(ua);
    CatalogLock lock(ua->db);
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, "UPDATE Media SET PoolId=%u WHERE MediaId=%u", to->PoolId, mr->MediaId);
    if (!db_sql_query(ua->db, query.c_str())) {
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }
    mr->PoolId = to->PoolId;
    ua->info_msg(N_("New Pool is: %s\n"), to->Name);
    for (POOL_DBR* pool : {from, to}) { // the update counts the volumes
        if (!db_update_pool_record(ua->jcr, ua->db, pool)) ua->error_msg("%s", db_strerror(ua->db));
    }
    return true;
}
