// Decides which jobs' retention is over: their file records, whole jobs, the jobs of a volume, the job history. It never
// gives up what a restore of a client's newest state needs, but for that of a volume, whose own retention decides. Every
// question to the catalog must be answered in full before the first row goes. purge.cc removes them, prune_cmd.cc has the
// command.
#include "director/console/purge/prune.h"

#include <cstring>
#include <ctime>
#include <map>
#include <set>
#include <string>

#include "applog/clog.h"
#include "cats/client_state.h"
#include "cats/job_times.h"
#include "config/res.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// The pool's period when it has one, else the client's, whatever that is; below 0: there is none. The console's "mod"
// may change both at any time.
utime_t get_retention(CLIENT* client, POOL* pool, utime_t CLIENT::*of_client, utime_t POOL::*of_pool) {
    ResLockGuard lock;
    if (pool && pool->*of_pool > 0) return pool->*of_pool;
    return client ? client->*of_client : -1;
}

// Jobs before it are old.
utime_t oldest_kept(uint64 retention) {
    auto now = static_cast<uint64>(time(nullptr));
    return retention < now ? static_cast<utime_t>(now - retention) : 0;
}

bool run(UAContext* ua, const std::string& statement, DB_RESULT_HANDLER* handler = nullptr, void* context = nullptr) {
    if (db_sql_query(ua->db, statement.c_str(), handler, context)) return true;
    ua->error_msg("%s", db_strerror(ua->db));
    return false;
}

// For a prune with the period of a client or pool: jobs whose own Job keeps them longer are none of its business.
std::string spare_longer_kept(UAContext* ua, utime_t period) {
    std::map<utime_t, std::string> names; // by retention
    for (RES* res = first_resource(ua->jcr->config, R_JOB); res; res = res->next) {
        utime_t own = reinterpret_cast<JOB*>(res)->JobRetention;
        if (own <= period) continue;
        std::string& list = names[own];
        list += (list.empty() ? "'" : ",'") + std::string(EscapedText(ua->jcr, ua->db, res->name).c_str()) + "'";
    }
    std::string conditions;
    for (const auto& [retention, list] : names) {
        conditions += " AND (Job.Name NOT IN (" + list + ") OR " +
                      is_older_than(oldest_kept(static_cast<uint64>(retention))) + ")";
    }
    return conditions;
}

// Which rows of Job a prune looks at: text to follow "FROM Job", and conditions.
struct Filter {
    std::string joins, conditions;
    Filter(UAContext* ua, CLIENT* client, POOL* pool, utime_t period) {
        conditions = " AND " + is_older_than(oldest_kept(static_cast<uint64>(period)));
        if (client) {
            joins += " JOIN Client USING (ClientId)";
            conditions +=
                std::string(" AND Client.Name='") + EscapedText(ua->jcr, ua->db, client->hdr.name).c_str() + "'";
        }
        if (pool) {
            joins += " JOIN Pool ON (Job.PoolId=Pool.PoolId)";
            conditions += std::string(" AND Pool.Name='") + EscapedText(ua->jcr, ua->db, pool->hdr.name).c_str() + "'";
        }
    }
};

// The work table of one job prune, which belongs to the catalog connection.
class DelCandidates {
public:
    explicit DelCandidates(UAContext* ua) : ua_(ua) {
        // Only when one is left over: to drop a table that isn't there makes the server wait for its disk.
        const char* create = create_deltabs[db_get_type_index(ua->db)];
        bool made = db_sql_query(ua->db, create);
        if (!made) {
            drop();
            made = run(ua, create);
        }
        made_ = made && run(ua, create_delindex);
    }
    ~DelCandidates() { drop(); }
    DelCandidates(const DelCandidates&) = delete;
    DelCandidates& operator=(const DelCandidates&) = delete;
    bool is_made() const { return made_; }

private:
    void drop() {
        for (const char* const* statement = drop_deltabs; *statement; statement++) db_sql_query(ua_->db, *statement);
    }
    UAContext* ua_;
    bool made_;
};

// A client and one of the definitions of a file set that it was saved with.
struct ClientFileSet {
    DBId_t ClientId, FileSetId;
};

int job_select_handler(void* context, int, char** row) {
    static_cast<std::vector<ClientFileSet>*>(context)->push_back(
        {static_cast<DBId_t>(str_to_uint64(row[0])), static_cast<DBId_t>(str_to_uint64(row[1]))});
    return 0;
}

// Adds the jobs that hold the newest state of the client and file set, and those that a restore would take while some of
// them lie on disabled volumes.
bool keep_newest(UAContext* ua, const ClientFileSet& pair, db_list_ctx& keep) {
    StateQuestion newest = {.ClientId = pair.ClientId, .FileSetId = pair.FileSetId};
    for (bool readable : {false, true}) {
        newest.readable = readable;
        ClientState state;
        if (!db_get_client_state(ua->jcr, ua->db, newest, &state)) {
            ua->error_msg("%s", db_strerror(ua->db));
            return false;
        }
        for (JobId_t job : state.jobs) keep.add(std::to_string(job).c_str());
    }
    // The next incremental of an Oracle server builds on the newest OracleFull and all behind it. Jobs that share a backup end
    // within a day.
    const std::string same =
        " FROM Job WHERE Type='B' AND JobStatus IN ('T','W') AND ClientId=" + std::to_string(pair.ClientId) +
        " AND FileSetId IN (SELECT Other.FileSetId FROM FileSet JOIN FileSet AS Other USING "
        "(FileSet) WHERE FileSet.FileSetId=" +
        std::to_string(pair.FileSetId) + ")";
    return run(ua,
               "SELECT JobId" + same + " AND " + IS_OF_ORACLE + " AND JobTDate+86400>(SELECT MAX(JobTDate)" + same +
                   " AND Level='X')",
               db_list_handler, &keep);
}

// Takes out of the list the base jobs whose files belong to other jobs as well, of those that the condition describes.
bool spare_base_jobs(UAContext* ua, del_ctx& jobs, const std::string& users) {
    if (jobs.JobId.empty()) return true;
    del_ctx bases;
    if (!run(ua,
             std::string("SELECT DISTINCT BaseJobId FROM Job JOIN ") + USED_BASES +
                 " USING (JobId) WHERE HasBase=1 AND " + users,
             file_delete_handler, &bases)) {
        return false;
    }
    const std::set<JobId_t> needed(bases.JobId.begin(), bases.JobId.end());
    std::erase_if(jobs.JobId, [&](JobId_t job) { return needed.contains(job); });
    return true;
}

// Takes out of the candidates what must stay although it is old. Kept jobs without files go all the same.
bool spare_needed_jobs(UAContext* ua, const Filter& filter) {
    std::vector<ClientFileSet> pairs;
    if (!run(
            ua,
            std::string("SELECT Job.ClientId,MAX(Job.FileSetId) FROM DelCandidates JOIN Job USING (JobId) JOIN FileSet "
                        "ON (FileSet.FileSetId=Job.FileSetId) WHERE Job.Type='B' AND Job.JobStatus IN ('T','W') GROUP "
                        "BY Job.ClientId,FileSet.FileSet"),
            job_select_handler, &pairs)) {
        return false;
    }
    db_list_ctx keep;
    for (const ClientFileSet& pair : pairs) {
        if (!keep_newest(ua, pair, keep)) return false;
    }
    // What the next verify of the catalog compares with.
    if (!run(ua,
             "SELECT JobId FROM Job" + filter.joins + " WHERE Type='V' AND Level='V' AND JobStatus IN ('T','W')" +
                 filter.conditions + " ORDER BY JobId DESC LIMIT 1",
             db_list_handler, &keep)) {
        return false;
    }
    if (keep.count > 0 && !run(ua, std::string("DELETE FROM DelCandidates WHERE JobId IN (") + keep.list +
                                       ") AND (JobFiles<>0 OR JobId IN (SELECT JobId FROM Job WHERE HasBase=1))")) {
        return false;
    }
    // The base jobs of every job that stays, whatever its age.
    db_list_ctx bases;
    return run(ua,
               std::string("SELECT DISTINCT BaseJobId FROM Job JOIN ") + USED_BASES +
                   " USING (JobId) LEFT JOIN DelCandidates ON "
                   "(DelCandidates.JobId=Job.JobId) WHERE Job.HasBase=1 AND DelCandidates.JobId IS NULL",
               db_list_handler, &bases) &&
           (bases.count == 0 || run(ua, std::string("DELETE FROM DelCandidates WHERE JobId IN (") + bases.list + ")"));
}

bool get_old_jobs(UAContext* ua, CLIENT* client, POOL* pool, const JOB* job, utime_t period, del_ctx& jobs) {
    HeldOutput held(ua);
    CatalogLock lock(ua->db);
    Filter filter(ua, client, pool, period);
    filter.conditions +=
        job ? std::string(" AND Job.Name='") + EscapedText(ua->jcr, ua->db, job->hdr.name).c_str() + "'"
            : spare_longer_kept(ua, period);
    DelCandidates candidates(ua);
    return candidates.is_made() &&
           run(ua, "INSERT INTO DelCandidates SELECT JobId,PurgedFiles,FileSetId,JobFiles,JobStatus FROM Job" +
                       filter.joins + " WHERE Type IN ('B','C','M','V','D','R','c','m','g')" + filter.conditions) &&
           spare_needed_jobs(ua, filter) &&
           run(ua, "SELECT DISTINCT JobId FROM DelCandidates ORDER BY JobId", file_delete_handler, &jobs);
}

// `job`: only its jobs. Null: those of all Jobs.
bool prune_older_jobs(UAContext* ua, CLIENT* client, POOL* pool, const JOB* job, utime_t period) {
    char words[100];
    Jmsg(ua->jcr, M_INFO, 0, "Begin pruning Jobs older than %s.\n", edit_utime(period, words, sizeof(words)));
    del_ctx jobs;
    bool ok = get_old_jobs(ua, client, pool, job, period, jobs) && purge_job_list_from_catalog(ua, jobs);
    if (jobs.num_del > 0) {
        ua->info_msg("Pruned %d %s for client %s from catalog.\n", jobs.num_del,
                     translated(ua, jobs.num_del == 1 ? "Job" : "Jobs"), client ? client->hdr.name : "*");
    } else if (ok && ua->verbose) {
        ua->info_msg("No Jobs found to prune.\n");
    }
    return ok;
}

} // namespace

bool prune_jobs_ex(UAContext* ua, CLIENT* client, POOL* pool, JOB* job, int) {
    if (job && job->JobRetention > 0) return prune_older_jobs(ua, client, pool, job, job->JobRetention);
    utime_t period = get_retention(client, pool, &CLIENT::jobretention, &POOL::jobretention);
    return period >= 0 && prune_older_jobs(ua, client, pool, nullptr, period);
}

bool prune_jobs(UAContext* ua, CLIENT* client, POOL* pool, int job_type) {
    return prune_jobs_ex(ua, client, pool, nullptr, job_type);
}

bool prune_files(UAContext* ua, CLIENT* client, POOL* pool) {
    utime_t period = get_retention(client, pool, &CLIENT::fileretention, &POOL::fileretention);
    if (period < 0) return false;
    Jmsg(ua->jcr, M_INFO, 0, "Begin pruning Files.\n");
    Filter filter(ua, client, pool, period);
    filter.conditions += std::string(" AND NOT ") + IS_OF_ORACLE; // RMAN asks for pieces by their names
    del_ctx jobs;
    if (!run(ua, "SELECT JobId FROM Job" + filter.joins + " WHERE PurgedFiles=0" + filter.conditions,
             file_delete_handler, &jobs) ||
        !spare_base_jobs(ua, jobs, "PurgedFiles=0")) {
        return false;
    }
    if (jobs.JobId.empty()) {
        if (ua->verbose) ua->warning_msg("No Files found to prune.\n");
        return true;
    }
    bool ok = purge_files_from_job_list(ua, jobs);
    char count[EDIT_BUFFER_SIZE];
    ua->info_msg("Pruned Files from %s Jobs for client %s from catalog.\n",
                 edit_uint64_with_commas(static_cast<uint64>(jobs.num_del), count), client ? client->hdr.name : "*");
    return ok;
}

bool prune_stats(UAContext* ua, utime_t retention) {
    if (!run(ua, "DELETE FROM JobHisto WHERE " + is_older_than(oldest_kept(static_cast<uint64>(retention))))) {
        return false;
    }
    ua->info_msg("Pruned Jobs from JobHisto catalog.\n");
    return true;
}

// --- Volumes --------------------------------------------------------------------------------------------------------

static constexpr int ARCHIVED = 2;

int get_prune_list_for_volume(UAContext* ua, MEDIA_DBR* mr, del_ctx* jobs, const std::string& others) {
    if (mr->Enabled == ARCHIVED) return 0;
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, sel_JobMedia, mr->MediaId, is_older_than(oldest_kept(mr->VolRetention)).c_str(), others.c_str());
    if (!run(ua, query.c_str(), file_delete_handler, jobs) || !spare_base_jobs(ua, *jobs, "TRUE")) return -1;
    return exclude_running_jobs_from_list(jobs);
}

bool prune_volume(UAContext* ua, MEDIA_DBR* mr, const std::string& others) {
    if (mr->Enabled == ARCHIVED) return false;
    if (strcmp(mr->VolStatus, "Full") != 0 && strcmp(mr->VolStatus, "Used") != 0) return false;
    del_ctx jobs;
    const int count = get_prune_list_for_volume(ua, mr, &jobs, others);
    if (count < 0) return false;
    LOGMSG(AL_INFO, "Num pruned = %d\n", count);
    if (count > 0) LOGMSG(AL_INFO, " to purge_job_list_from_catalog\n");
    return purge_jobs_of_volume(ua, jobs) && is_volume_purged(ua, mr);
}
