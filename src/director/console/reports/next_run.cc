// Looks into the future of the schedules for "status" and the like, without queueing anything.
#include "director/console/reports/next_run.h"

#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"

#include <ctime>

RUN* find_next_run(RUN* run, JOB* job, utime_t& runtime, int ndays) {
    run = run ? run->next : job->schedule ? job->schedule->run : nullptr;
    utime_t now = time(nullptr);
    utime_t end = now + ndays * DAY;
    for (; run; run = run->next) {
        for (utime_t day = now; day <= end; day += DAY) {
            if (!is_run_day(run, day)) continue;
            time_t seconds = day;
            tm local;
            localtime_r(&seconds, &local);
            for (int hour = 0; hour < 24; hour++) {
                if (!((run->hour[hour / 8] >> (hour % 8)) & 1)) continue;
                tm start = local;
                start.tm_hour = hour;
                start.tm_min = run->minute;
                start.tm_sec = 0;
                start.tm_isdst = -1;
                runtime = mktime(&start);
                if (runtime > now && runtime < end) {
                    DMSG(200, "Found it level=%d %c\n", run->level, run->level);
                    return run;
                }
            }
        }
    }
    return nullptr;
}

int32_t level_of_run(const JOB* job, const RUN* run) {
    return run->level != 0 ? run->level : job->level != 0 ? job->level : default_level(job->type);
}

POOL* pool_of_run(const JOB* job, const RUN* run) {
    POOL* for_level = nullptr;
    if (job->type == JT_BACKUP) {
        switch (level_of_run(job, run)) {
        case L_FULL: for_level = run->full_pool ? run->full_pool : job->fullbackuppool; break;
        case L_INCREMENTAL: for_level = run->inc_pool ? run->inc_pool : job->incrementalbackuppool; break;
        case L_DIFFERENTIAL: for_level = run->diff_pool ? run->diff_pool : job->differentialbackuppool; break;
        }
    }
    return for_level ? for_level : run->pool ? run->pool : job->pool;
}

namespace {

bool open_catalog(DirJcr* jcr) {
    if (jcr->db) db_close_database(jcr, jcr->db);
    const CAT* catalog = jcr->catalog;
    jcr->db = db_init_database(jcr, catalog->dbdriver, catalog->dbname, catalog->dbuser, catalog->password,
                               catalog->address, catalog->dbport, catalog->dbsocket, catalog->multipleconnections != 0,
                               catalog->disablebatchinsert);
    if (jcr->db && db_open_database(jcr, jcr->db)) return true;
    Jmsg(jcr, M_FATAL, 0, "Could not open database \"%s\".\n", catalog->dbname);
    if (jcr->db) Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
    return false;
}

bool find_or_create_pool(DirJcr* jcr, POOL_DBR* pr) {
    bstrncpy(pr->Name, jcr->pool->hdr.name);
    if (db_get_pool_record(jcr, jcr->db, pr)) return true;
    if (create_pool(jcr, jcr->db, jcr->pool, POOL_CREATE_OP) >= 0) {
        Jmsg(jcr, M_INFO, 0, "Pool %s created in database.\n", pr->Name);
        if (db_get_pool_record(jcr, jcr->db, pr)) return true;
    }
    Jmsg(jcr, M_FATAL, 0, "Pool %s not in database. %s", pr->Name, db_strerror(jcr->db));
    return false;
}

} // namespace

bool complete_jcr_for_job(DirJcr* jcr, JOB* job, POOL* pool) {
    if (!set_jcr_defaults(jcr, job)) return false;
    if (pool) jcr->pool = pool;
    POOL_DBR pr;
    if (!open_catalog(jcr) || !find_or_create_pool(jcr, &pr)) {
        db_close_database(jcr, jcr->db);
        jcr->db = nullptr;
        return false;
    }
    jcr->jr.PoolId = pr.PoolId;
    return true;
}

bool find_volume_for_run(DirJcr* jcr, STORE* store, MEDIA_DBR* mr, bool prune) {
    USTORE choice;
    choice.store = store;
    set_wstorage(jcr, &choice);
    *mr = {};
    mr->PoolId = jcr->jr.PoolId;
    return find_next_volume_for_append(jcr, mr, 1, false, prune);
}
