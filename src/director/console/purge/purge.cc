// Takes jobs out of the catalog, whatever their age, and marks the volumes that have none left. The purge and truncate
// commands are in purge_cmd.cc.
#include "director/console/purge/purge.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <set>
#include <string>

#include "applog/clog.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

// --- Lists of jobs --------------------------------------------------------------------------------------------------

int file_delete_handler(void* context, int, char** row) {
    auto* jobs = static_cast<del_ctx*>(context);
    // The list is capped at MAX_DEL_LIST_LEN: once it holds 2000000 ids, this row is refused with
    // 1 and nothing is appended.
    if (jobs->JobId.size() >= MAX_DEL_LIST_LEN) return 1;
    jobs->JobId.push_back(static_cast<JobId_t>(str_to_uint64(row[0])));
    return 0;
}

// Also drops JobId 0, which stands for no job. The ids that stay keep their order. The set of busy
// jobs is a snapshot taken once per call and can be out of date a moment later, which is why
// purge_batch calls this again under its locks. With 0,3,5,9 in the list and 5 in use, 3 and 9 are
// left and the result is 2.
int exclude_running_jobs_from_list(del_ctx* jobs) {
    const std::set<JobId_t> running = get_jobs_in_use();
    std::erase_if(jobs->JobId, [&](JobId_t job) { return job == 0 || running.contains(job); });
    return static_cast<int>(jobs->JobId.size());
}

// --- Purges ---------------------------------------------------------------------------------------------------------

namespace {

// One purge at a time: a second one that meets the same rows would wait for them in the server, which gives up after a
// while. Taken with the catalog handle locked.
pthread_mutex_t purging = PTHREAD_MUTEX_INITIALIZER;

using Removal = bool(B_DB* db, const std::string& jobs);

// Removes those that nobody has begun to work with since the list was made.
bool purge_batch(UAContext* ua, del_ctx& batch, Removal* removal) {
    // The three are released in the reverse order: first the mutex, then the catalog, and the held
    // output last, when neither lock is held any more.
    HeldOutput held(ua);
    CatalogLock lock(ua->db);
    MutexGuard guard(purging);
    // The list was checked in purge_list too, but earlier batches may have taken their time since.
    // The batch belongs to the caller and shrinks here, so that the caller counts just what was
    // removed. When nothing is left, that is a success, and the removal is never called with an
    // empty list.
    if (exclude_running_jobs_from_list(&batch) == 0) return true;
    std::string jobs;
    // Gives "3,5,9": every id but the first gets a comma before it.
    for (JobId_t job : batch.JobId) jobs += (jobs.empty() ? "" : ",") + std::to_string(job);
    if (removal(ua->db, jobs)) return true;
    ua->error_msg("%s", db_strerror(ua->db));
    return false;
}

// Works through the list in batches, each with its own lock and its own call of the removal, so
// others get at the catalog in between. 2500 free jobs go as 1000, 1000 and 500. If the second
// batch fails, the first stays removed, num_del is 1000 and the third is not tried. The caller's
// list loses only the jobs that are busy at the start, so num_del can end up lower than its size.
bool purge_list(UAContext* ua, del_ctx& jobs, Removal* removal) {
    exclude_running_jobs_from_list(&jobs);
    for (size_t next = 0; next < jobs.JobId.size();) {
        const size_t end = std::min(next + MAX_JOBS_IN_PURGE, jobs.JobId.size());
        del_ctx batch;
        for (; next < end; next++) batch.JobId.push_back(jobs.JobId[next]);
        if (!purge_batch(ua, batch, removal)) return false;
        // Counted after purge_batch has returned, because it may have taken jobs out of the batch.
        jobs.num_del += static_cast<int>(batch.JobId.size());
    }
    return true;
}

// All or nothing, as far as can be told at the start: one busy job keeps purge_list from being
// called at all. For "3,5,9" with 5 running, wanted is 3 but two are left, so num_del stays 0 and
// the result is false.
bool purge_text(UAContext* ua, const char* text, Removal* removal) {
    del_ctx jobs;
    const char* position = text;
    uint32_t JobId;
    // Positive means that an id was read, 0 that the text is at its end, negative that it is no
    // list. Starting with -1 for a text that fails the first test skips the loop and leads
    // straight to the message.
    int found = is_a_number_list(text) ? 1 : -1;
    while (found > 0 && (found = get_next_jobid_from_list(&position, &JobId)) > 0) jobs.JobId.push_back(JobId);
    if (found < 0) {
        ua->error_msg("Invalid JobId list: %s\n", text);
        return false;
    }
    // Has to be counted before the exclusion below shortens the list.
    const auto wanted = static_cast<int>(jobs.JobId.size());
    const bool all_are_free = exclude_running_jobs_from_list(&jobs) == wanted;
    // A failure was already reported by purge_batch, so there is no second message here.
    if (all_are_free && !purge_list(ua, jobs, removal)) return false;
    // Also catches a job that became busy after the check above: purge_batch leaves it out, and
    // num_del falls short of wanted.
    if (jobs.num_del == wanted) return true;
    ua->error_msg("A Job that is running or being restored cannot be purged.\n");
    return false;
}

} // namespace

// Takes the mutex and gives it back at once. A batch that is at work made its check before, so
// this returns only when that batch is done. A later one calls get_jobs_in_use anew while it holds
// the mutex, and thus sees what the caller announced beforehand.
void await_purge() {
    MutexGuard guard(purging);
}

bool purge_files_from_job_list(UAContext* ua, del_ctx& jobs) {
    return purge_list(ua, jobs, db_remove_files_of_jobs);
}
bool purge_job_list_from_catalog(UAContext* ua, del_ctx& jobs) {
    return purge_list(ua, jobs, db_remove_jobs);
}
bool purge_jobs_of_volume(UAContext* ua, del_ctx& jobs) {
    return purge_list(ua, jobs, db_remove_jobs_of_volume);
}
bool purge_files_from_jobs(UAContext* ua, const char* jobs) {
    return purge_text(ua, jobs, db_remove_files_of_jobs);
}
bool purge_jobs_from_catalog(UAContext* ua, const char* jobs) {
    return purge_text(ua, jobs, db_remove_jobs);
}

// Call it before the purge: a SELECT passed as `jobs` may read the very rows that the purge
// removes. The set names each Job once, in alphabetical order, however many gaps it has. A failed
// search is reported but stops nobody, as there is no result to test.
void tell_who_needs_full(UAContext* ua, const std::string& jobs) {
    std::vector<Gap> gaps;
    std::set<std::string> names;
    if (!db_find_gaps(ua->db, jobs, &gaps)) ua->error_msg("%s", db_strerror(ua->db));
    for (const Gap& gap : gaps) {
        if (gap.needs_full) names.insert(gap.Name);
    }
    for (const std::string& name : names) {
        ua->warning_msg("Later backups of Job \"%s\" build on what is removed. The next one will be a Full.\n",
                        name.c_str());
    }
}

// --- Jobs of a client -----------------------------------------------------------------------------------------------

// Reads the client's row and those of its jobs that pass the condition.
static bool get_client_jobs(UAContext* ua, CLIENT* client, const char* condition, del_ctx& jobs) {
    POOL_MEM query(PM_MESSAGE);
    CLIENT_DBR row;
    bstrncpy(row.Name, client->hdr.name);
    if (db_create_client_record(ua->jcr, ua->db, &row)) {
        // The condition is appended right behind the number and so has to begin with a blank:
        // "WHERE ClientId=7" and " AND PurgedFiles=0". An empty one selects all jobs of the
        // client.
        Mmsg(query, "SELECT JobId FROM Job WHERE ClientId=%u%s", row.ClientId, condition);
        if (db_sql_query(ua->db, query.c_str(), file_delete_handler, &jobs)) return true;
    }
    ua->error_msg("%s", db_strerror(ua->db));
    return false;
}

// A purge leaves out what somebody works with. `found`: how many jobs the list had before.
static void tell_kept(UAContext* ua, size_t found, const del_ctx& jobs) {
    // Call it after the purge, with the size from before it: 12 found and 10 left in the list make
    // 2 kept. Jobs that only purge_batch leaves out are not counted, since it shortens its batch
    // and not this list.
    auto kept = static_cast<int>(found - jobs.JobId.size());
    if (kept > 0) ua->warning_msg("%d Jobs that are running or being restored are kept.\n", kept);
}

static bool purge_from_client(UAContext* ua, CLIENT* client, bool only_files) {
    const char *name = client->hdr.name, *catalog = client->catalog->hdr.name;
    del_ctx jobs;
    ua->info_msg("Begin purging %s Client \"%s\"\n", only_files ? "files for" : "jobs from", name);
    // Jobs whose files are gone already are left out when only files are purged; otherwise they
    // would be removed and counted again on each run.
    if (!get_client_jobs(ua, client, only_files ? " AND PurgedFiles=0" : "", jobs)) return false;
    const size_t found = jobs.JobId.size();
    const bool ok = purge_list(ua, jobs, only_files ? db_remove_files_of_jobs : db_remove_jobs);
    tell_kept(ua, found, jobs);
    // With nothing removed, the warning comes only if no error was reported. After a failure in a
    // later batch num_del is above 0, and the count of what did go is still told although the
    // result is false.
    if (jobs.num_del == 0) {
        if (ok) ua->warning_msg("No Files found for client %s to purge from %s catalog.\n", name, catalog);
    } else if (only_files) {
        ua->info_msg("Files for %d Jobs for client \"%s\" purged from %s catalog.\n", jobs.num_del, name, catalog);
    } else {
        ua->info_msg("%d Jobs for client %s purged from %s catalog.\n", jobs.num_del, name, catalog);
    }
    return ok;
}

bool purge_files_from_client(UAContext* ua, CLIENT* client) {
    return purge_from_client(ua, client, true);
}
bool purge_jobs_from_client(UAContext* ua, CLIENT* client) {
    return purge_from_client(ua, client, false);
}

// --- Volumes --------------------------------------------------------------------------------------------------------

bool is_volume_free(UAContext* ua, const MEDIA_DBR* mr) {
    if (!is_volume_in_use(ua->jcr, mr, true, ua->db)) return true;
    ua->error_msg("Volume \"%s\" is in use by a running Job.\n", mr->VolumeName);
    return false;
}

// The comparison is exact, case included. "Purged" is not in the list, so callers that accept a
// volume in that state have to test for it themselves, as mark_media_purged does.
static bool may_be_purged(const MEDIA_DBR* mr) {
    for (const char* status : {"Append", "Full", "Used", "Error"}) {
        if (strcmp(mr->VolStatus, status) == 0) return true;
    }
    return false;
}

// Removes the volume's jobs first and then lets is_volume_purged decide about its status. The
// result is therefore false even after a purge without errors when jobs remain on the volume, for
// example because a list chose only some of them or one is running.
bool purge_jobs_from_volume(UAContext* ua, MEDIA_DBR* mr, bool force) {
    if (!may_be_purged(mr)) {
        ua->error_msg("\nVolume \"%s\" has VolStatus \"%s\" and cannot be purged.\n"
                      "The VolStatus must be: Append, Full, Used, or Error to be purged.\n",
                      mr->VolumeName, mr->VolStatus);
        return false;
    }
    // A list on the command line chooses among the volume's jobs.
    std::string chosen;
    if (int argument = find_arg(ua, "jobid"); argument >= 0) {
        const char* list = ua->argv[argument];
        // The text goes into the query as it was typed, so it has to pass as a list of numbers
        // first. "3,5" becomes " AND JobId IN (3,5)".
        if (!list || !is_a_number_list(list)) {
            ua->error_msg("Invalid JobId list: %s\n", list ? list : "");
            return false;
        }
        chosen = std::string(" AND JobId IN (") + list + ")";
    }
    // A job can have several JobMedia rows on one volume. Without DISTINCT it would be in the list
    // more than once and would be counted each time.
    std::string query = "SELECT DISTINCT JobId FROM JobMedia WHERE MediaId=" + std::to_string(mr->MediaId) + chosen;
    del_ctx jobs;
    if (!db_sql_query(ua->db, query.c_str(), file_delete_handler, &jobs)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }
    size_t found = jobs.JobId.size();
    bool ok = purge_job_list_from_catalog(ua, jobs);
    tell_kept(ua, found, jobs);
    ua->info_msg("%d File%s on Volume \"%s\" purged from catalog.\n", jobs.num_del, jobs.num_del > 1 ? "s" : "",
                 mr->VolumeName);
    return ok && is_volume_purged(ua, mr, force);
}

bool is_volume_purged(UAContext* ua, MEDIA_DBR* mr, bool force) {
    // Without a byte in the catalog it is unused, or holds data of another one: only an administrator frees it.
    if (!force && (mr->FirstWritten == 0 || mr->VolBytes == 0)) return false;
    // One that was begun when the director was killed may hold a lost catalog's data as well: its time has to be over.
    const bool is_begun = mr->LastWritten == 0;
    // For a volume first written at 1000000 with a retention of 86400 seconds, this is false until
    // 1086400.
    if (!force && is_begun && time(nullptr) < mr->FirstWritten + static_cast<utime_t>(mr->VolRetention)) return false;
    // Stands after the two checks above, so without `force` even a volume with this status has to
    // pass them.
    if (strcmp(mr->VolStatus, "Purged") == 0) return true;

    HeldOutput held(ua);
    // Held from the query to the end of mark_media_purged, which takes the same lock again within
    // this one.
    CatalogLock lock(ua->db);
    POOL_MEM query(PM_MESSAGE);
    uint32_t jobs = 0;
    // One row is enough to know that a job is left. Without a row the handler isn't called and
    // `jobs` stays 0.
    Mmsg(query, "SELECT 1 FROM JobMedia WHERE MediaId=%u LIMIT 1", mr->MediaId);
    LOGMSG(AL_INFO, "query: %s", query.c_str());
    if (!db_sql_query(ua->db, query.c_str(), db_int_handler, &jobs)) {
        ua->error_msg("%s", db_strerror(ua->db));
        LOGMSG(AL_ERROR, "query: %s", db_strerror(ua->db));
        return false;
    }
    if (jobs != 0) return false;
    // The first stretch that a running job writes may not have reached the catalog.
    if (is_volume_in_use(ua->jcr, mr, true, ua->db)) {
        ua->warning_msg("Volume \"%s\" is in use by a running Job. It is not marked purged.\n", mr->VolumeName);
        return false;
    }
    static constexpr char unused[] = "There are no more Jobs associated with Volume \"%s\". Marking it purged.\n";
    ua->warning_msg(unused, mr->VolumeName);
    LOGMSG(AL_INFO, unused, mr->VolumeName);
    if (mark_media_purged(ua, mr)) return true;
    ua->error_msg("%s", db_strerror(ua->db));
    LOGMSG(AL_ERROR, "mark_media_purged: %s", db_strerror(ua->db));
    return false;
}

// The volume stays where it is when that pool is full.
static void move_to_recycle_pool(UAContext* ua, MEDIA_DBR* mr) {
    POOL_DBR from, to;
    from.PoolId = mr->PoolId;
    to.PoolId = mr->RecyclePoolId;
    // Reads both pools with their current number of volumes. A failure is only reported: the
    // volume is already marked purged by then and stays so.
    if (!db_get_pool_numvols(ua->jcr, ua->db, &from) || !db_get_pool_numvols(ua->jcr, ua->db, &to)) {
        ua->error_msg("%s", db_strerror(ua->db));
    } else if (to.MaxVols > 0 && to.NumVols >= to.MaxVols) {
        ua->error_msg("Unable move recycled Volume in full Pool \"%s\" MaxVols=%d\n", to.Name, to.MaxVols);
    } else {
        move_volume(ua, mr, &from, &to);
    }
}

bool mark_media_purged(UAContext* ua, MEDIA_DBR* mr) {
    if (!may_be_purged(mr)) {
        ua->error_msg("Cannot purge Volume with VolStatus=%s\n", mr->VolStatus);
        // A volume that is purged already gets the message too, but counts as success.
        return strcmp(mr->VolStatus, "Purged") == 0;
    }
    HeldOutput held(ua);
    CatalogLock lock(ua->db);
    // Only while it is as it was read: another job may have purged it too, and have taken it since.
    EscapedText status(ua->jcr, ua->db, mr->VolStatus);
    POOL_MEM update(PM_MESSAGE);
    Mmsg(update, "UPDATE Media SET VolStatus='Purged',VolRetention=%llu WHERE MediaId=%u AND VolStatus='%s'",
         mr->VolRetention, mr->MediaId, status.c_str());
    if (!UPDATE_DB(ua->jcr, ua->db, update.c_str())) return false;
    // Only after the update went through, so that after a failure the caller's record still shows
    // the status it was read with.
    bstrncpy(mr->VolStatus, "Purged");

    // The event is given only the JCR and its code, so the volume's name has to be in the JCR
    // before it is raised.
    pm_strcpy(ua->jcr->VolumeName, mr->VolumeName);
    generate_plugin_event(ua->jcr, DIR_EVENT_VOLUME_PURGED);
    if (mr->RecyclePoolId != 0 && mr->RecyclePoolId != mr->PoolId) move_to_recycle_pool(ua, mr);
    // The message belongs in a job's report, so it is left out when no job stands behind this JCR.
    if (ua->jcr->JobId != 0) {
        Qmsg(ua->jcr, M_INFO, 0, "All records pruned from Volume \"%s\"; marking it \"Purged\"\n", mr->VolumeName);
    }
    return true;
}
