// Which volumes the running jobs work on. Nothing may take their data away, whatever the catalog says of their age: a
// job's stretches of a volume reach the catalog only when it has finished with them.
#include "director/job/daemon_links.h"
#include "lib/report.h"

#include <atomic>
#include <string>

void note_volume_of_job(DirJcr* jcr, const MEDIA_DBR* mr) {
    std::atomic_ref(jcr->MediaId).store(mr->MediaId, std::memory_order_relaxed);
    pm_strcpy(jcr->VolumeName, mr->VolumeName);
}

bool is_volume_in_use(DirJcr* jcr, const MEDIA_DBR* mr, bool by_other_jobs, B_DB* db) {
    std::string running;
    bool handed_out = false;
    JCR* other;
    foreach_jcr(other) {
        if (other->JobId == 0) continue;
        running += (running.empty() ? "" : ",") + std::to_string(other->JobId.get());
        if (other == jcr && by_other_jobs) continue;
        handed_out |= std::atomic_ref(dir(other)->MediaId).load(std::memory_order_relaxed) == mr->MediaId;
    }
    endeach_jcr(other);
    if (handed_out || running.empty()) return handed_out;

    // Earlier volumes of jobs that have gone on to the next one.
    POOL_MEM query(PM_MESSAGE);
    uint32_t jobs = 0;
    Mmsg(query, "SELECT COUNT(*) FROM JobMedia WHERE MediaId=%u AND JobId IN (%s)", mr->MediaId, running.c_str());
    return !db_sql_query(db ? db : jcr->db, query.c_str(), db_int_handler, &jobs) || jobs > 0;
}
