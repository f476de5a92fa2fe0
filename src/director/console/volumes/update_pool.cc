// Moves volumes between pools, and gives them the settings that their pools have for new ones.
#include "director/console/purge/purge.h"
#include "director/console/volumes/update.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"

// Gives the volume another pool in the catalog, then in mr, then refreshes the records of both
// pools. The result is false only when the Media row could not be changed; trouble with a pool
// record is reported, but the move stands. The lock is declared after the held output, so it is
// released first.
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
    ua->info_msg("New Pool is: %s\n", to->Name);
    // Both pools need it, since one loses a volume and the other gains one: with 5 and 2 volumes
    // before the move, they have 4 and 3 after it.
    for (POOL_DBR* pool : {from, to}) { // the update counts the volumes
        if (!db_update_pool_record(ua->jcr, ua->db, pool)) ua->error_msg("%s", db_strerror(ua->db));
    }
    return true;
}

// Clears *pr, then looks the pool up by name. Access is checked before the catalog is asked, and
// an empty name ends in the same refusal. A false result comes after a message, so callers add
// none of their own.
bool find_pool(UAContext* ua, const char* name, POOL_DBR* pr) {
    *pr = POOL_DBR();
    bstrncpy(pr->Name, name);
    if (*name && acl_access_ok(ua, POOL_ACL, name)) {
        if (db_get_pool_numvols(ua->jcr, ua->db, pr)) return true;
        ua->error_msg("Could not find Pool \"%s\": ERR=%s", name, db_strerror(ua->db));
    } else {
        ua->error_msg("No access to Pool \"%s\"\n", name);
    }
    return false;
}

// Loads the present pool by the id in mr, because move_volume writes both pool records and needs
// them filled. Nothing is moved unless both pools are found.
void update_vol_pool(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    POOL_DBR from, to;
    from.PoolId = mr->PoolId;
    if (!db_get_pool_numvols(ua->jcr, ua->db, &from)) {
        ua->error_msg("%s", db_strerror(ua->db));
    } else if (find_pool(ua, value, &to)) {
        move_volume(ua, mr, &from, &to);
    }
}

void update_vol_from_pool(UAContext* ua, MEDIA_DBR* mr) {
    POOL_DBR pool;
    pool.PoolId = mr->PoolId;
    if (!db_get_pool_numvols(ua->jcr, ua->db, &pool) || !acl_access_ok(ua, POOL_ACL, pool.Name)) return;
    // The settings go into mr first, and the catalog update then takes them from there.
    set_pool_dbr_defaults_in_media_dbr(mr, &pool);
    if (db_update_media_defaults(ua->jcr, ua->db, mr)) {
        ua->info_msg("Volume defaults updated from \"%s\" Pool record.\n", pool.Name);
    } else {
        ua->error_msg("Error updating Volume record: ERR=%s", db_strerror(ua->db));
    }
}

// Needs a pool that db_get_pool_numvols has filled, because NumVols decides whether there is
// anything to update.
static void update_vols_of(UAContext* ua, POOL_DBR* pool) {
    MEDIA_DBR all; // without a name: every volume of the pool
    set_pool_dbr_defaults_in_media_dbr(&all, pool);
    // For a pool with no volumes the catalog call is skipped and counts as done.
    if (pool->NumVols == 0 || db_update_media_defaults(ua->jcr, ua->db, &all)) {
        ua->info_msg("All Volume defaults updated from \"%s\" Pool record.\n", pool->Name);
    } else {
        ua->error_msg("Error updating Volume records: ERR=%s", db_strerror(ua->db));
    }
}

void update_all_vols_from_pool(UAContext* ua, const char* pool_name) {
    POOL_DBR pool;
    if (find_pool(ua, pool_name, &pool)) update_vols_of(ua, &pool);
}

void update_all_vols(UAContext* ua) {
    CatalogIds pools;
    if (!db_get_pool_ids(ua->jcr, ua->db, &pools.count, &pools.ids)) {
        ua->error_msg("Error obtaining pool ids. ERR=%s\n", db_strerror(ua->db));
    }
    for (uint32_t id : pools) {
        // A new record in each round, so that nothing of the previous pool gets into the next
        // lookup.
        POOL_DBR pool;
        pool.PoolId = id;
        if (!db_get_pool_numvols(ua->jcr, ua->db, &pool)) {
            // One unreadable pool doesn't stop the others; the loop goes on with the next id.
            ua->warning_msg("Updating all pools, but skipped PoolId=%d. ERR=%s\n", id, db_strerror(ua->db));
        } else if (acl_access_ok(ua, POOL_ACL, pool.Name)) {
            update_vols_of(ua, &pool);
        }
    }
}
