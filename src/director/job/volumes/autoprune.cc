// The prunings that run inside jobs: after a job the client's old jobs leave the catalog, and when a job finds no
// volume to write, the pool's volumes are searched for one whose jobs have all expired.
#include "applog/clog.h"
#include "cats/client_state.h"
#include "director/console/purge/prune.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "director/job/volumes/pruning_session.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"

#include <cstring>
#include <ctime>
#include <string>
#include <vector>

PruningSession::PruningSession(DirJcr* jcr) : ua_(new_ua_context(jcr)), held_(ua_) {
    B_DB* own = db_clone_database_connection(jcr->db, jcr, true);
    if (own && db_open_database(jcr, own)) {
        ua_->db = ua_->own_db = own;
        ua_->want_own_db = true;
    } else { // the server may have no further connection for us
        db_close_database(nullptr, own);
    }
}

PruningSession::~PruningSession() {
    held_.reset();
    db_close_database(nullptr, ua_->own_db); // of the session: the job's waiting files go another way
    ua_->db = ua_->own_db = nullptr;
    free_ua_context(ua_);
}

void do_autoprune(DirJcr* jcr) {
    if (!jcr->client || (!jcr->job->prunejobs && !jcr->client->autoprune)) return;
    prune_jobs_ex(PruningSession(jcr), jcr->client, jcr->pool, jcr->job, jcr->getJobType());
    Jmsg(jcr, M_INFO, 0, "End auto prune.\n\n");
}

namespace {

// Whether somebody still saves this: the Job may have got another name.
bool has_job(const ConfigGeneration* config, const Gap& gap) {
    for (RES* res = first_resource(config, R_JOB); res; res = res->next) {
        const auto* job = reinterpret_cast<JOB*>(res);
        if (gap.Name == res->name || (job->type == JT_BACKUP && job->client && gap.Client == job->client->hdr.name &&
                                      job->fileset && gap.FileSet == job->fileset->hdr.name)) {
            return true;
        }
    }
    return false;
}

// The Jobs whose last backups need what these ones hold, a SELECT of JobIds. A Job that is gone counts until the time of its
// last backup is over.
bool find_losers(DirJcr* jcr, UAContext* ua, const std::string& jobs, uint64 retention, std::set<std::string>* names) {
    std::vector<Gap> gaps;
    const uint64 now = time(nullptr);
    if (!db_find_gaps(ua->db, jobs, &gaps)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }
    for (const Gap& gap : gaps) {
        const bool counts = gap.last + retention >= now || has_job(jcr->config, gap);
        if ((gap.needs_full || gap.goes) && counts) names->insert(gap.Name);
    }
    return true;
}

} // namespace

bool free_volume(DirJcr* jcr, UAContext* ua, MEDIA_DBR* volume, bool also_needed, bool whole,
                 const std::string& others) {
    if (is_left_over(volume) || is_volume_in_use(jcr, volume, true)) return false;
    LOGMSG(AL_INFO, "Add prune list MediaId=%d Volume %s", static_cast<int>(volume->MediaId), volume->VolumeName);
    const std::string on_volume = " FROM JobMedia WHERE MediaId=" + std::to_string(volume->MediaId);
    uint32_t all = 0;
    del_ctx old;
    std::set<std::string> losers;
    if (!db_sql_query(ua->db, ("SELECT COUNT(DISTINCT JobId)" + on_volume).c_str(), db_int_handler, &all) ||
        (!whole && get_prune_list_for_volume(ua, volume, &old, others) != static_cast<int>(all)) ||
        !find_losers(jcr, ua, "SELECT JobId" + on_volume, volume->VolRetention, &losers) ||
        (!also_needed && !losers.empty()) ||
        !(whole ? purge_jobs_from_volume(ua, volume) : prune_volume(ua, volume, others))) {
        DMSG(100, "Vol=%s not pruned\n", volume->VolumeName);
        return false;
    }
    LOGMSG(AL_INFO, "Vol=%s is purged", volume->VolumeName);
    for (const std::string& name : losers) save_anew(jcr, name.c_str(), volume);
    return true;
}

namespace {

// The ids of the volumes that could end up in the wanted pool, the one written longest ago first. What somebody needs goes only
// for a volume that this job gets. Those with a job whose time isn't over, but for the `others`, aren't worth a look: they may be
// thousands.
void find_candidates(DirJcr* jcr, bool InChanger, const MEDIA_DBR* wanted, bool also_needed, const std::string& others,
                     dbid_list& volumes) {
    std::string pools;
    POOL_DBR scratch;
    bstrncpy(scratch.Name, "Scratch");
    if (db_get_pool_record(jcr, jcr->db, &scratch)) pools = std::to_string(scratch.PoolId) + ",";
    if (wanted->ScratchPoolId) pools += std::to_string(wanted->ScratchPoolId) + ",";
    LOGMSG(AL_INFO, "Scratch pool(s)=%s\n", pools.c_str());
    std::string more = InChanger ? "AND InChanger=1 " : "";
    if (InChanger || also_needed) more += "AND StorageId=" + std::to_string(wanted->StorageId) + " ";
    if (also_needed) more += "AND PoolId=" + std::to_string(wanted->PoolId) + " ";
    EscapedText media_type(jcr, jcr->db, wanted->MediaType);
    const std::string now = std::to_string(time(nullptr));
    more +=
        "AND NOT EXISTS (SELECT 1 FROM JobMedia JOIN Job USING (JobId) WHERE JobMedia.MediaId=Media.MediaId AND NOT "
        "(JobTDate+VolRetention<" +
        now + " OR JobTDate>" + now + others + ")) ";
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query,
         "SELECT MediaId FROM Media WHERE (PoolId=%u OR RecyclePoolId IN (%s%u)) AND MediaType='%s' AND Enabled=1 AND "
         "Recycle=1 AND VolStatus IN ('Full','Used') %s%s",
         wanted->PoolId, pools.c_str(), wanted->PoolId, media_type.c_str(), more.c_str(), oldest_volume_first);
    LOGMSG(AL_INFO, "query=%s", query.c_str());
    db_get_query_dbids(jcr, jcr->db, query, volumes);
}

// A condition for what can no longer be restored as a whole.
std::string or_worthless(DirJcr* jcr, UAContext* ua) {
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, sel_worthless, jcr->file_bsock ? jcr->JobId.get() : 0); // a host that is off may have nothing else
    db_list_ctx jobs;
    if (!db_sql_query(ua->db, query.c_str(), db_list_handler, &jobs)) ua->error_msg("%s", db_strerror(ua->db));
    return jobs.count > 0 ? std::string(" OR JobId IN (") + jobs.list + ")" : "";
}

} // namespace

void prune_volumes(DirJcr* jcr, bool InChanger, MEDIA_DBR* mr, STORE* store, bool also_needed) {
    LOGMSG(AL_INFO, "Prune volumes PoolId=%d", static_cast<int>(jcr->jr.PoolId));
    if (!jcr->job->prunevolumes && !jcr->pool->autoprune) {
        LOGMSG(AL_INFO, "AutoPrune not set in Pool.");
        return;
    }
    PruningSession ua(jcr);
    const bool is_tape = store->autochanger || !jcr->pool->labelformat; // there may be others
    const std::string others = also_needed && !is_tape ? or_worthless(jcr, ua) : "";
    dbid_list volumes;
    find_candidates(jcr, InChanger, mr, also_needed, others, volumes);
    for (bool needed = also_needed && others.empty();; needed = true) {
        for (int i = 0; i < volumes.num_ids; i++) {
            LOGMSG(AL_INFO, "Get record MediaId=%d", static_cast<int>(volumes.ids[i]));
            MEDIA_DBR volume;
            volume.MediaId = volumes.ids[i];
            if (!db_get_media_record(jcr, jcr->db, &volume)) {
                Qmsg(jcr, M_ERROR, 0, "%s", db_strerror(jcr->db));
                continue;
            }
            LOGMSG(AL_INFO, "Examine vol=%s\n", volume.VolumeName);
            if (also_needed) volume.RecyclePoolId = 0; // it stays for this job
            if (!free_volume(jcr, ua, &volume, needed, false, others)) continue;
            if (volume.StorageId != mr->StorageId) {
                LOGMSG(AL_INFO, "Vol=%s not inchanger", volume.VolumeName);
            } else if (volume.PoolId == mr->PoolId) {
                LOGMSG(AL_INFO, "Got Vol=%s MediaId=%d purged.", volume.VolumeName, static_cast<int>(volume.MediaId));
                *mr = volume;
                return;
            }
        }
        if (needed == also_needed) return;
    }
}
