// The volumes that a job wrote, and the jobs that a volume holds.
#include <new>

#include "applog/clog.h"
#include "cats/jobs.h"
#include "cats/rows.h"
#include "lib/core/memory.h"
#include "lib/messages/report.h"

// Gives the names as "Vol1|Vol2" and their number. A volume is placed by its last stretch: with
// stretches on A, B and A again, A has 3 and B has 2, which gives "B|A". 0 stands for a failure as
// well as for no volumes; errmsg tells which.
int db_get_job_volume_names(JCR* jcr, B_DB* db, JobId_t JobId, POOLMEM** VolumeNames) {
    CatalogLock lock(db);
    pm_strcpy(*VolumeNames, "");
    Mmsg(db->cmd,
         "SELECT VolumeName,MAX(VolIndex) FROM JobMedia,Media WHERE JobMedia.JobId=%u AND "
         "JobMedia.MediaId=Media.MediaId GROUP BY VolumeName ORDER BY 2 ASC",
         JobId);
    DMSG(130, "VolNam=%s\n", db->cmd);
    if (!QUERY_DB(jcr, db, db->cmd)) {
        Mmsg(db->errmsg, "No Volume for JobId %u found in Catalog.\n", JobId);
        return 0;
    }
    ResultGuard result(db);
    int volumes = 0;
    while (SQL_ROW row = sql_fetch_row(db)) {
        if (volumes++ > 0) pm_strcat(*VolumeNames, "|");
        pm_strcat(*VolumeNames, row[0]);
    }
    if (volumes == 0) Mmsg(db->errmsg, "No volumes found for JobId=%u\n", JobId);
    return volumes;
}

// One entry for each stretch, not for each volume, in the order of writing. The array comes from
// bmalloc and belongs to the caller; whenever 0 is returned the pointer is null.
int db_get_job_volume_parameters(JCR* jcr, B_DB* db, JobId_t JobId, VOL_PARAMS** VolParams) {
    CatalogLock lock(db);
    *VolParams = nullptr;
    Mmsg(
        db->cmd,
        "SELECT VolumeName,MediaType,FirstIndex,LastIndex,StartFile,JobMedia.EndFile,StartBlock,JobMedia.EndBlock,Slot,"
        "InChanger,Storage.Name FROM JobMedia JOIN Media ON (JobMedia.MediaId=Media.MediaId) LEFT JOIN Storage ON "
        "(Storage.StorageId=Media.StorageId) WHERE JobMedia.JobId=%u ORDER BY VolIndex,JobMediaId",
        JobId);
    DMSG(130, "VolNam=%s\n", db->cmd);
    if (!QUERY_DB(jcr, db, db->cmd)) return 0;
    ResultGuard result(db);
    int rows = sql_num_rows(db);
    if (rows == 0) {
        Mmsg(db->errmsg, "No volumes found for JobId=%u\n", JobId);
        return 0;
    }
    *VolParams = static_cast<VOL_PARAMS*>(bmalloc(sizeof(VOL_PARAMS) * static_cast<size_t>(rows)));
    VOL_PARAMS* stretch = *VolParams;
    while (SQL_ROW row = sql_fetch_row(db)) {
        // bmalloc gives raw memory, so each entry is constructed in place before it is filled.
        new (stretch) VOL_PARAMS;
        uint32_t StartFile, EndFile, StartBlock, EndBlock;
        read_row(row, stretch->VolumeName, stretch->MediaType, stretch->FirstIndex, stretch->LastIndex, StartFile,
                 EndFile, StartBlock, EndBlock, stretch->Slot, stretch->InChanger, stretch->Storage);
        // File number in the upper half, block in the lower, so addresses sort by file first: file
        // 2, block 5 is 2*4294967296+5=8589934597. The cast must come before the shift, which
        // would overflow 32 bits.
        stretch->StartAddr = static_cast<uint64>(StartFile) << 32 | StartBlock;
        stretch->EndAddr = static_cast<uint64>(EndFile) << 32 | EndBlock;
        if (*stretch->Storage) LOGMSG(AL_DEBUG, "%s:%s", stretch->Storage, stretch->Storage);
        stretch++;
    }
    return rows;
}

// Adds to what `lst` already holds. A volume without jobs gives true and adds nothing.
bool db_get_volume_jobids(JCR*, B_DB* db, MEDIA_DBR* mr, db_list_ctx* lst) {
    CatalogLock lock(db);
    Mmsg(db->cmd, "SELECT DISTINCT JobId FROM JobMedia WHERE MediaId=%u", mr->MediaId);
    return db_sql_query(db, db->cmd, db_list_handler, lst);
}
