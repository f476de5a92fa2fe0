// Which volumes the running jobs work on. Nothing may take their data away, whatever the catalog says of their age: a
// job's stretches of a volume reach the catalog only when it has finished with them.
#include "director/console/purge/purge.h"
#include "director/job/daemon_links.h"
#include "lib/messages/report.h"

#include <atomic>
#include <string>

void note_volume_of_job(DirJcr* jcr, const MEDIA_DBR* mr) {
    std::atomic_ref(jcr->MediaId).store(mr->MediaId, std::memory_order_relaxed);
    pm_strcpy(jcr->VolumeName, mr->VolumeName);
}

std::set<JobId_t> get_jobs_in_use() {
    std::set<JobId_t> jobs;
    JCR* jcr;
    foreach_jcr(jcr) {
        if (jcr->JobId == 0) continue;
        jobs.insert(jcr->JobId);
        jcr->lock(); // what restores, copies and others read; a job that runs again gives up its list
        for (const char* position : {jcr->JobIds, dir(jcr)->source_jobs}) {
            uint32_t JobId;
            while (position && get_next_jobid_from_list(&position, &JobId) > 0) jobs.insert(JobId);
        }
        jcr->unlock();
    }
    endeach_jcr(jcr);
    return jobs;
}

void hold_earlier_jobs(DirJcr* jcr, const char* jobs) {
    jcr->lock();
    POOLMEM*& held = jcr->is_virtual_full ? jcr->source_jobs : jcr->JobIds;
    if (!held) held = get_pool_memory(PM_MESSAGE);
    pm_strcpy(held, jobs);
    jcr->unlock();
    if (*jobs) await_purge();
}

bool choose_and_hold(DirJcr* jcr, const std::function<bool(std::string& chosen)>& choose) {
    for (std::string held;;) {
        std::string chosen;
        if (!choose(chosen)) return false;
        if (chosen == held) return true;
        hold_earlier_jobs(jcr, chosen.c_str());
        held = chosen;
    }
}

bool is_volume_in_use(DirJcr* jcr, const MEDIA_DBR* mr, bool by_other_jobs, B_DB* db) {
    bool handed_out = false;
    JCR* other;
    foreach_jcr(other) {
        if (other->JobId == 0 || (other == jcr && by_other_jobs)) continue;
        // A virtual full asks for volumes to read while it writes to its own.
        for (uint32_t* held : {&dir(other)->MediaId, &dir(other)->written_MediaId}) {
            handed_out |= std::atomic_ref(*held).load(std::memory_order_relaxed) == mr->MediaId;
        }
    }
    endeach_jcr(other);
    if (handed_out) return true;

    // Earlier volumes of jobs that have gone on to the next one, and all that a restore has still to read.
    std::string in_use;
    for (JobId_t JobId : get_jobs_in_use()) in_use += (in_use.empty() ? "" : ",") + std::to_string(JobId);
    if (in_use.empty()) return false;
    POOL_MEM query(PM_MESSAGE);
    uint32_t jobs = 0;
    Mmsg(query, "SELECT COUNT(*) FROM JobMedia WHERE MediaId=%u AND JobId IN (%s)", mr->MediaId, in_use.c_str());
    return !db_sql_query(db ? db : jcr->db, query.c_str(), db_int_handler, &jobs) || jobs > 0;
}
