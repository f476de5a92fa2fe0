// The purge and truncate commands: what the arguments name is purged (purge.cc), or emptied by its storage daemon.
#include "director/console/commands.h"
#include "director/console/purge/purge.h"
#include "director/console/volumes/changer.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

#include <cstring>
#include <strings.h>

// --- purge ----------------------------------------------------------------------------------------------------------

namespace {

// The caller passes what is to be done, purge_files_from_client or purge_jobs_from_client, so that
// both choose the client in the same way. Without a client nothing is purged and the result is
// false.
bool purge_client(UAContext* ua, bool (*purge)(UAContext* ua, CLIENT* client)) {
    if (!is_named_resource_usable(ua, R_CLIENT)) return false;
    CLIENT* client = get_client_resource(ua);
    return client && purge(ua, client);
}

// A job that is named and doesn't exist ends the command: an answer meant for something else could choose another one.
bool choose_job(UAContext* ua, JOB_DBR* jr) {
    int number = find_arg_with_value(ua, "jobid");
    int name = find_arg_with_value(ua, "ujobid");
    if (number >= 0 || name >= 0) {
        // This record serves only the test. The caller's is filled by get_job_dbr at the end, and
        // only if the test passes or no job was named by number or unique name.
        JOB_DBR named;
        if (name >= 0) bstrncpy(named.Job, ua->argv[name]);
        if (number >= 0) named.JobId = to_jobid(str_to_int64(ua->argv[number]));
        // The order of the conditions counts: "12x" is refused before the catalog is asked for
        // whatever number was read from it, and the access check needs the Name that the lookup
        // fills in.
        if ((number >= 0 && !is_an_integer(ua->argv[number])) || !db_get_job_record(ua->jcr, ua->db, &named) ||
            !acl_access_ok(ua, JOB_ACL, named.Name)) {
            ua->error_msg("Could not find Job \"%s\": ERR=%s", ua->argv[number >= 0 ? number : name],
                          db_strerror(ua->db));
            return false;
        }
    }
    return get_job_dbr(ua, jr) != 0;
}

bool purge_files_of_job(UAContext* ua) {
    JOB_DBR jr;
    // Goes through the text form of the purge with a single id, such as "57", and so gets its
    // all-or-nothing check: a running job gives a message and false.
    return choose_job(ua, &jr) && purge_files_from_jobs(ua, std::to_string(jr.JobId).c_str());
}

bool purge_chosen_volume(UAContext* ua) {
    MEDIA_DBR mr;
    if (!select_media_dbr(ua, &mr)) return false;
    // Has to come before the purge, as the SELECT finds the jobs by the JobMedia rows that the
    // purge takes away.
    tell_who_needs_full(ua, "SELECT JobId FROM JobMedia WHERE MediaId=" + std::to_string(mr.MediaId));
    // With `force`, a volume that has no bytes in the catalog or whose retention isn't over is
    // marked purged as well, once no job is left on it.
    return purge_jobs_from_volume(ua, &mr, true);
}

// One after the other, as the arguments name them.
bool purge_volumes(UAContext* ua) {
    if (find_arg(ua, "volume") < 0) { // files or jobs of something that has none
        ua->error_msg("Nothing purged: name a Client or a Volume, or for files a Job.\n");
        return false;
    }
    bool ok = true;
    // Ends because each round blanks the keyword it has used. With volume=A volume=B the first
    // round handles A, the second finds B, the third finds none.
    for (int i; (i = find_arg(ua, "volume")) >= 0;) {
        // The call stands before `&& ok`, so the remaining volumes are still purged after one has
        // failed, and the result is false if any did.
        ok = purge_chosen_volume(ua) && ok;
        *ua->argk[i] = 0; // the next one is found
        ua->send_msg("\n");
    }
    return ok;
}

bool ask_what_to_purge(UAContext* ua, const char** items) {
    // The numbers are positions in `items`, so the cases here and in purge_cmd have to follow the
    // order of that array.
    switch (do_keyword_prompt(ua, "Choose item to purge", items)) {
    case 0: return purge_client(ua, purge_files_from_client);
    case 1: return purge_client(ua, purge_jobs_from_client);
    case 2: return purge_chosen_volume(ua);
    default: return true; // nothing
    }
}

} // namespace

// The first keyword found in `items` chooses the branch, and a second search within it finds the
// owner. Each branch that finds no owner falls through to the next. "purge files" alone passes
// through all three and ends in purge_volumes, which says that nothing was purged; with an action
// it ends in truncate_cmd.
int purge_cmd(UAContext* ua, const char* cmd) {
    static const char* items[] = {"files", "jobs", "volume", nullptr};
    static const char* owners_of_files[] = {"Job", "JobId", "Client", "Volume", nullptr};
    static const char* owners_of_jobs[] = {"Client", "Volume", nullptr};
    bool truncate = find_arg(ua, "action") >= 0;
    // The warning is left out only when both an action and a volume are given.
    if (!truncate || find_arg(ua, "volume") < 0) {
        ua->warning_msg("\nThis command can be DANGEROUS!!!\n\n"
                        "It purges (deletes) all Files from a Job,\n"
                        "JobId, Client or Volume; or it purges (deletes)\n"
                        "all Jobs from a Client or Volume without regard\n"
                        "to retention periods. Normally you should use the\n"
                        "PRUNE command, which respects retention periods.\n");
    }
    if (!open_new_client_db(ua)) return false;
    switch (find_arg_keyword(ua, items)) {
    case 0:
        switch (find_arg_keyword(ua, owners_of_files)) {
        case 0:
        case 1: return purge_files_of_job(ua);
        case 2: return purge_client(ua, purge_files_from_client);
        case 3: { // a volume has no file records of its own
            MEDIA_DBR mr;
            return select_media_dbr(ua, &mr);
        }
        }
        [[fallthrough]];
    case 1:
        switch (find_arg_keyword(ua, owners_of_jobs)) {
        case 0: return purge_client(ua, purge_jobs_from_client);
        // Handles one volume, whereas the volume branch below goes through all that are named.
        case 1: return purge_chosen_volume(ua);
        }
        [[fallthrough]];
    case 2: return truncate ? truncate_cmd(ua, cmd) : purge_volumes(ua);
    default: return ask_what_to_purge(ua, items);
    }
}

// --- truncate -------------------------------------------------------------------------------------------------------

namespace {

// What the arguments of one truncate command say. `action` may point into the session's arguments,
// so this must not outlive them. The drive stays -1 when none is named and is sent to the storage
// daemon like that.
struct Truncation {
    bool all_pools = false;
    int drive = -1;
    const char* action = "truncate";
    POOL_DBR pool; // without a name: all pools
    MEDIA_DBR wanted;
};

// A value that can't be what its keyword says is refused: without it more volumes would be emptied than were meant.
bool read_truncation(UAContext* ua, Truncation& t) {
    // Starts at 1, behind the command word. A keyword without its value matches none of the
    // branches but allpools and is passed over, so `value` is never null where the message prints
    // it.
    for (int i = 1; i < ua->argc; i++) {
        const char* keyword = ua->argk[i];
        const char* value = ua->argv[i];
        auto is = [&](const char* name) { return strcasecmp(keyword, name) == 0; };
        bool ok = true;
        if (is("allpools")) {
            t.all_pools = true;
        } else if (is("volume") && value) {
            ok = is_name_valid(value);
            bstrncpy(t.wanted.VolumeName, value);
        } else if (is("mediatype") && value) {
            // An empty media type is refused, as it could not narrow the choice of volumes.
            ok = *value;
            bstrncpy(t.wanted.MediaType, value);
        } else if (is("drive") && value) {
            ok = is_an_integer(value);
            t.drive = static_cast<int>(str_to_int64(value));
        } else if (is("action") && value) {
            ok = is_name_valid(value);
            t.action = value;
        }
        if (!ok) {
            ua->error_msg("Invalid value for %s: %s\n", keyword, value);
            return false;
        }
    }
    return true;
}

bool relabel(UAContext* ua, BSOCK* sd, const Truncation& t, const MEDIA_DBR& mr, uint64* VolBytes) {
    // The names are changed in place so that blanks in them don't split the line sent to the
    // daemon. That is done on copies, because the caller still shows the real name in its
    // messages.
    MEDIA_DBR sent = mr;
    POOL_DBR pool = t.pool;
    for (char* text : {sent.VolumeName, sent.MediaType, pool.Name}) bash_spaces(text);
    sd->fsend("relabel %s OldName=%s NewName=%s PoolName=%s MediaType=%s Slot=%d drive=%d\n",
              device_word(ua->jcr->wstore).c_str(), sent.VolumeName, sent.VolumeName, pool.Name, sent.MediaType,
              mr.Slot, t.drive);
    bool done = false;
    // Reads until the daemon ends its answer and passes each line on to the operator. Only a line
    // that scan_label_reply recognises makes this a success. Without one the result is false and
    // VolBytes stays untouched.
    while (bget_msg(sd) >= 0) {
        ua->send_msg("%s", sd->msg);
        LabelReply reply;
        if (!scan_label_reply(sd->msg, &reply)) continue;
        *VolBytes = reply.VolBytes;
        done = true;
    }
    return done;
}

bool truncate_volume(UAContext* ua, BSOCK* sd, const Truncation& t, const MEDIA_DBR& mr) {
    uint64 VolBytes = 0;
    // The test for a running job has to come first: a relabel can't be undone, and `||` keeps it
    // from being sent for a volume in use.
    if (is_volume_in_use(ua->jcr, &mr, true, ua->db) || !relabel(ua, sd, t, mr, &VolBytes)) {
        ua->warning_msg("Unable to truncate volume \"%s\"\n", mr.VolumeName);
        return false;
    }
    // Only what the label changed, and only while no job has taken the volume.
    POOL_MEM update(PM_MESSAGE);
    Mmsg(update, "UPDATE Media SET VolFiles=0,VolBytes=%llu WHERE MediaId=%u AND VolStatus='Purged'", VolBytes,
         mr.MediaId);
    bool ok = db_sql_query(ua->db, update.c_str());
    if (!ok) ua->error_msg("Can't update volume size in the catalog\n");
    // Told even if the update failed, since the daemon has emptied the volume by then. The result
    // is still false.
    ua->send_msg("The volume \"%s\" has been truncated\n", mr.VolumeName);
    return ok;
}

// Judges the record as it was just read, not the list of ids, which is older. ActionOnPurge is a
// set of bits, of which only the lowest counts here: 1 and 3 allow it, 2 doesn't. The pool is
// checked for each volume, because with allpools the command itself names none that could be
// checked before.
bool may_truncate(UAContext* ua, const Truncation& t, const MEDIA_DBR& mr) {
    constexpr int TRUNCATE = 1;
    if (strcasecmp(t.action, "truncate") != 0 || !mr.Recycle || !(mr.ActionOnPurge & TRUNCATE)) return false;
    if (strcmp(mr.VolStatus, "Purged") != 0) return false; // a job was faster
    POOL_DBR pool;
    pool.PoolId = mr.PoolId;
    return db_get_pool_record(ua->jcr, ua->db, &pool) && acl_access_ok(ua, POOL_ACL, pool.Name);
}

bool truncate_volumes(UAContext* ua, const Truncation& t) {
    constexpr uint64 BYTES_OF_A_LABEL = 10000; // a volume of this size is empty already
    MEDIA_DBR wanted = t.wanted;
    wanted.Recycle = wanted.Enabled = 1;
    wanted.VolBytes = BYTES_OF_A_LABEL;
    wanted.PoolId = t.pool.PoolId;
    // Needs the storage that truncate_cmd has set with use_storage.
    wanted.StorageId = static_cast<DBId_t>(ua->jcr->wstore->StorageId);
    bstrncpy(wanted.VolStatus, "Purged");
    CatalogIds volumes;
    // A storage without an id would stand for all of them.
    if (wanted.StorageId == 0 || !db_get_media_ids(ua->jcr, ua->db, &wanted, &volumes.count, &volumes.ids))
        return false;
    // Finding nothing to do is a success, and the storage daemon isn't contacted for it.
    if (volumes.count == 0) {
        ua->send_msg("No Volumes found to perform %s action.\n", t.action);
        return true;
    }
    BSOCK* sd = open_sd_bsock(ua);
    if (!sd) return false;
    bool ok = true;
    for (uint32_t id : volumes) {
        MEDIA_DBR mr;
        mr.MediaId = id;
        // A volume that can't be read any more or may not be truncated is skipped in silence and
        // leaves the result as it is.
        if (!db_get_media_record(ua->jcr, ua->db, &mr) || !may_truncate(ua, t, mr)) continue;
        ok = truncate_volume(ua, sd, t, mr) && ok;
    }
    close_sd_bsock(ua);
    return ok;
}

// The pool whose volumes are meant, as the catalog knows it.
bool choose_pool(UAContext* ua, POOL_DBR* pr) {
    if (!is_named_resource_usable(ua, R_POOL)) return false;
    POOL* pool = get_pool_resource(ua);
    if (!pool) return false;
    // Only the name comes from the configuration. The lookup fills in the rest of the record, with
    // the PoolId by which the volumes are chosen.
    bstrncpy(pr->Name, pool->hdr.name);
    return db_get_pool_record(ua->jcr, ua->db, pr);
}

} // namespace

// All values are checked before a storage or pool is chosen. From use_storage on there is no early
// return: the outcome is kept in `ok`, so that free_wstorage runs after a failure too. choose_pool
// is skipped with allpools.
int truncate_cmd(UAContext* ua, const char*) {
    Truncation t;
    if (!read_truncation(ua, t) || !is_named_resource_usable(ua, R_STORAGE)) return false;
    STORE* store = get_storage_resource(ua, false);
    if (!store) return false;
    use_storage(ua, store);
    bool ok = open_db(ua) && (t.all_pools || choose_pool(ua, &t.pool)) && truncate_volumes(ua, t);
    free_wstorage(ua->jcr);
    return ok;
}
