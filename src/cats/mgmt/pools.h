// Volume pools as the management console edits them. The director keeps a row of Pool under the same name, to which the
// volumes belong. How the operations behave: cats/mgmt.h.
#pragma once

#include <optional>

#include "cats/mgmt/users.h"

// A row of ResPool.
struct RESPOOL_DBR {
    int32_t PoolId = 0;
    int32_t UserId = 0;
    char Name[MAX_NAME_LENGTH] = {};
    int32_t MaximumVoumes = 0; // 0: no limit
    char PoolType[MAX_NAME_LENGTH] = {};
    char Storage[MAX_NAME_LENGTH] = {};
    int32_t UseVolumeOnce = 0;
    int32_t MaximumVolumeJobs = 0;
    int32_t MaximumVolumeFiles = 0;
    int32_t MaximumVolumeBytes = 0;
    char VolumeUseDuration[MAX_NAME_LENGTH] = {};
    char CatalogFiles[MAX_NAME_LENGTH] = {};
    int32_t AutoPrune = 0;
    char VolumeRetention[MAX_NAME_LENGTH] = {}; // days
    char ActionOnPurge[MAX_NAME_LENGTH] = {};
    char ScratchPool[MAX_NAME_LENGTH] = {};
    char RecyclePool[MAX_NAME_LENGTH] = {};
    int32_t Recycle = 0;
    int32_t RecycleOldestVolume = 0;
    int32_t RecycleCurrentVolume = 0;
    int32_t PurgeOldestVolume = 0;
    char FileRetention[MAX_NAME_LENGTH] = {};
    char JobRetention[MAX_NAME_LENGTH] = {};
    char CleaningPrefix[MAX_NAME_LENGTH] = {};
    char LabelFormat[MAX_NAME_LENGTH] = {};
    int32_t NumVols = 0; // volumes of the row of Pool; only the list fills it, when it isn't asked for ResPool alone

    void clear() { *this = RESPOOL_DBR(); }
};

bool db_create_respool_record(JCR* jcr, B_DB* db, RESPOOL_DBR* pr);
bool db_delete_respool_record(JCR* jcr, B_DB* db, RESPOOL_DBR* pr); // the row of Pool and its volumes stay

// Changes the pool alone.
bool db_update_respool_record(JCR* jcr, B_DB* db, RESPOOL_DBR* pr);

// Gives its volumes its VolumeRetention, and the limits and the recycle pool of its row of Pool: only once the pool as it is
// now has come into force, since shorter ones let go of backups. A volume keeps its capacity, and its recycle pool when the
// pool has none. One that isn't recycled, though its pool's are, may hold backups that the catalog doesn't know: only
// `recycle_anew`, for a pool that recycles since this change, lets go of it. Without a number of days no volume is recycled,
// and all keep their retention. False also when the pool has no volumes.
bool db_update_respool_volumes(JCR* jcr, B_DB* db, const RESPOOL_DBR* pr, bool recycle_anew);

// A VolumeRetention as days; none when the text is anything but one number that times can be added to.
std::optional<uint32_t> retention_days(const char* text);

// The pools of this user, with 0 or less everybody's. Without `pool_rows_only` each with its NumVols, and only those
// that the director has taken into Pool already.
bool db_list_all_respool_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId, bool pool_rows_only);

// Counts one volume less in the row of Pool with this id. False when it has none.
bool db_reduce_nummedia_from_pool_record(JCR* jcr, B_DB* db, DBId_t PoolId);
