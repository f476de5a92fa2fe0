// The catalog's record of a pool follows the Pool resource: made and brought up to date here, by consoles and at the
// director's start. Also what a new volume takes over from its pool.
#include "director/console/console.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"

#include <algorithm>

// Carries settings from a Pool resource into the catalog's pool record, and from a pool record
// into that of a new volume. create_pool and update_pool_references look the row up by name, lay
// the resource's values over it, turn the recycle and scratch pools into ids and write last. Those
// ids need the other pools' rows, so create_pool can leave them out and update_pool_references can
// set them later.
void set_pooldbr_from_poolres(POOL_DBR* pr, POOL* pool, e_pool_op op) {
    bstrncpy(pr->PoolType, pool->pooltype);
    auto most = static_cast<uint32_t>(pool->maximumvolumes);
    if (op == POOL_CREATE_OP) {
        pr->MaxVols = most;
        pr->NumVols = 0;
    } else {
        // An update needs NumVols from the catalog, so the record must have been read before. A
        // limit of 5 on a pool with 8 volumes becomes 8.
        pr->MaxVols = most == 0 ? 0 : std::max(most, pr->NumVols); // no limit below what the pool has already
    }
    pr->LabelType = pool->labeltype;
    pr->UseOnce = pool->usevolumeonce;
    pr->UseCatalog = pool->usecatalog;
    pr->Recycle = pool->recycle;
    pr->AutoPrune = pool->autoprune;
    pr->ActionOnPurge = pool->actiononpurge;
    pr->VolRetention = static_cast<uint64>(pool->volumeretention);
    pr->VolUseDuration = static_cast<uint64>(pool->volumeuseduration);
    pr->MaxVolJobs = static_cast<uint32_t>(pool->maximumvolumejobs);
    pr->MaxVolFiles = static_cast<uint32_t>(pool->maximumvolumefiles);
    pr->MaxVolBytes = static_cast<uint64>(pool->maximumvolumebytes);
    bstrncpy(pr->LabelFormat, pool->labelformat ? pool->labelformat : "*");
}

// Looks up the record of a pool that another one names. False: there is none, and `id` stays.
static bool find_reference(DirJcr* jcr, B_DB* db, POOL* from, const char* keyword, POOL* to, DBId_t* id) {
    if (!to) {
        *id = 0;
        return true;
    }
    POOL_DBR other;
    bstrncpy(other.Name, to->hdr.name);
    if (db_get_pool_record(jcr, db, &other)) {
        *id = other.PoolId;
        return true;
    }
    const char* name = from->hdr.name;
    const char* missing = to->hdr.name;
    Jmsg(jcr, M_WARNING, 0, "Can't set %s %s to %s, %s is not in database.\nTry to update it with 'update pool=%s'\n",
         name, keyword, missing, missing, name);
    return false;
}

bool set_pooldbr_references(DirJcr* jcr, B_DB* db, POOL_DBR* pr, POOL* pool) {
    // Both lookups run before the results are combined; joined directly by &&, a missing recycle
    // pool would skip the scratch pool.
    bool recycle = find_reference(jcr, db, pool, "RecyclePool", pool->recyclepool, &pr->RecyclePoolId);
    bool scratch = find_reference(jcr, db, pool, "ScratchPool", pool->scratchpool, &pr->ScratchPoolId);
    return recycle && scratch;
}

int update_pool_references(DirJcr* jcr, B_DB* db, POOL* pool) {
    if (!pool->recyclepool && !pool->scratchpool) return 1;
    POOL_DBR pr;
    bstrncpy(pr.Name, pool->hdr.name);
    if (!db_get_pool_record(jcr, db, &pr)) return -1;
    set_pooldbr_from_poolres(&pr, pool, POOL_UPDATE_OP);
    bool complete = set_pooldbr_references(jcr, db, &pr, pool);
    // The record is written even when a reference is missing, which then keeps its earlier id; the
    // result is still -1.
    return db_update_pool_record(jcr, db, &pr) && complete ? 1 : -1;
}

int create_pool(DirJcr* jcr, B_DB* db, POOL* pool, e_pool_op op, bool with_references) {
    POOL_DBR pr;
    bstrncpy(pr.Name, pool->hdr.name);
    if (db_get_pool_record(jcr, db, &pr)) {
        if (op == POOL_UPDATE_OP) {
            set_pooldbr_from_poolres(&pr, pool, op);
            set_pooldbr_references(jcr, db, &pr, pool);
            db_update_pool_record(jcr, db, &pr);
        }
        // 0 means that the row was there already, whether or not it was updated.
        return 0;
    }
    set_pooldbr_from_poolres(&pr, pool, op);
    if (with_references) set_pooldbr_references(jcr, db, &pr, pool);
    return db_create_pool_record(jcr, db, &pr) ? 1 : -1;
}

// Overwrites status and limits, so callers set values that differ, such as the status "Cleaning",
// after this call.
void set_pool_dbr_defaults_in_media_dbr(MEDIA_DBR* mr, POOL_DBR* pr) {
    mr->PoolId = pr->PoolId;
    bstrncpy(mr->VolStatus, "Append");
    mr->Recycle = pr->Recycle;
    mr->VolRetention = pr->VolRetention;
    mr->VolUseDuration = pr->VolUseDuration;
    mr->ActionOnPurge = pr->ActionOnPurge;
    mr->RecyclePoolId = pr->RecyclePoolId;
    mr->MaxVolJobs = pr->MaxVolJobs;
    mr->MaxVolFiles = pr->MaxVolFiles;
    mr->MaxVolBytes = pr->MaxVolBytes;
    mr->LabelType = pr->LabelType;
    mr->Enabled = 1;
}
