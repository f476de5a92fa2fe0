// The commands that make and remove catalog records by hand: create, add, delete.
#include "director/console/commands.h"
#include "director/console/purge/purge.h"
#include "director/console/volumes/changer.h"
#include "director/job/daemon_links.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/sellist.h"

#include <cstring>

// --- create ---------------------------------------------------------------------------------------------------------

int create_cmd(UAContext* ua, const char*) {
    // Every path through this command returns 1, failures included, so the outcome shows only in
    // the messages sent to the console.
    if (!open_client_db(ua)) return 1;
    POOL* pool = get_pool_resource(ua);
    if (!pool) return 1;
    // Results 0 and 1 are both answers from a working catalog. Only the remaining values lead to
    // db_strerror, since only then is there a catalog error to show.
    switch (create_pool(ua->jcr, ua->db, pool, POOL_CREATE_OP)) {
    case 0: ua->error_msg("Error: Pool %s already exists.\nUse update to change it.\n", pool->hdr.name); break;
    case 1: ua->send_msg("Pool %s created.\n", pool->hdr.name); break;
    default: ua->error_msg("%s", db_strerror(ua->db));
    }
    return 1;
}

// --- add ------------------------------------------------------------------------------------------------------------

namespace {

constexpr size_t LONGEST_BASE_NAME = 117; // leaves room for a number

// What the operator wants to add to a pool.
struct NewVolumes {
    // May be null: the volumes then belong to no known storage, the media type is asked for, and
    // ask_place has no questions.
    STORE* storage;
    int count; // 0: one volume of exactly this name
    char name[MAX_NAME_LENGTH];
    // Is asked for only when count is above 0. A volume with a fixed name leaves it at 0.
    int first_number;
    int slot;
    bool in_changer;
};

// Asks until the answer is at least `least` and at most `most`; otherwise the warning goes out. False: cancelled.
template<class... A>
bool ask_number(UAContext* ua, const char* question, int64 least, int64 most, int* number, checked_format<A...> warning,
                A... args) {
    while (get_pint(ua, question)) {
        // The range is checked on the 64-bit answer, before the cast. Narrowing first could turn a
        // huge number into one that seems to fit.
        if (ua->int64_value >= least && ua->int64_value <= most) {
            *number = static_cast<int>(ua->int64_value);
            return true;
        }
        ua->warning_msg(runtime_format(warning.text), args...);
    }
    return false;
}

// Relies on add_cmd having raised the maximum first: with NumVols below MaxVols the subtraction
// can't wrap around and at least one volume fits.
bool ask_count(UAContext* ua, const POOL_DBR& pr, NewVolumes* wanted) {
    // With MaxVols 10 and NumVols 7 the operator may add 3. An unlimited pool (MaxVols 0) has no
    // such remainder, so 1000 is the limit for one run of the command.
    int most = pr.MaxVols == 0 ? 1000 : static_cast<int>(pr.MaxVols - pr.NumVols);
    POOL_MEM question(PM_MESSAGE);
    Mmsg(question, runtime_format(translated(ua, "Enter number of Volumes to create. 0=>fixed name. Max=%d: ")), most);
    return ask_number(ua, question.c_str(), 0, most, &wanted->count, "The number must be between 0 and %d\n", most);
}

bool ask_name(UAContext* ua, NewVolumes* wanted) {
    // The prompt depends on wanted->count, so ask_count has to come first. An illegal or overlong
    // name leads to the same question again; only a failing get_cmd ends the loop with false.
    while (get_cmd(ua, wanted->count > 0 ? "Enter base volume name: " : "Enter Volume name: ")) {
        if (!is_volume_name_legal(ua, ua->cmd)) continue;
        // A number has up to ten digits, so a base of 117 characters gives at most 127. The same
        // limit holds for a fixed name, although nothing is added to it.
        if (strlen(ua->cmd) > LONGEST_BASE_NAME) {
            ua->warning_msg("Volume name too long.\n");
            continue;
        }
        bstrncpy(wanted->name, ua->cmd);
        return true;
    }
    return false;
}

// Without an autochanger there is nothing to ask: slot and in_changer keep their zeros from
// add_cmd, and the result is still true. False means that the operator cancelled.
bool ask_place(UAContext* ua, NewVolumes* wanted) {
    if (!wanted->storage || !wanted->storage->autochanger) return true;
    if (!ask_number(ua, "Enter slot (0 for none): ", 0, INT32_MAX, &wanted->slot, "Please enter a smaller number.\n") ||
        !get_yesno(ua, "InChanger? yes/no: ")) {
        return false;
    }
    wanted->in_changer = ua->pint32_value != 0;
    return true;
}

// Creates the records one after the other from a single MEDIA_DBR, which already holds the media
// type and the pool's defaults. Only name, id, slot, changer flag and storage are set anew in each
// round. The first failure ends it, and records created before it are not taken back here.
bool add_volumes(UAContext* ua, const NewVolumes& wanted, MEDIA_DBR* mr) {
    int count = wanted.count > 0 ? wanted.count : 1;
    for (int i = 0; i < count; i++) {
        if (wanted.count > 0) {
            // Base "Vol" with first number 7 gives Vol0007, Vol0008, Vol0009. Four digits are a
            // minimum: 10000 is written in full.
            bsnprintf(mr->VolumeName, sizeof(mr->VolumeName), "%s%04d", wanted.name, wanted.first_number + i);
        } else {
            bstrncpy(mr->VolumeName, wanted.name);
        }
        // The record is used again for each volume, so an id left from the previous round must not
        // go along into the next create.
        mr->MediaId = 0;
        // Volumes take consecutive slots: starting at 5, three of them get 5, 6 and 7. Slot 0
        // means none and therefore isn't counted up.
        mr->Slot = wanted.slot > 0 ? wanted.slot + i : 0;
        mr->InChanger = wanted.in_changer;
        set_storageid_in_mr(wanted.storage, mr);
        if (!db_create_media_record(ua->jcr, ua->db, mr)) {
            ua->error_msg("%s", db_strerror(ua->db));
            return false;
        }
    }
    return true;
}

} // namespace

// Collects all answers before the first record is written, so cancelling at a question leaves the
// catalog as it was. The pool's record is updated last, when every volume exists.
int add_cmd(UAContext* ua, const char*) {
    ua->send_msg("You probably don't want to be using this command since it\n"
                 "creates database records without labeling the Volumes.\n"
                 "You probably want to use the \"label\" command.\n\n");
    POOL_DBR pr;
    if (!open_client_db(ua) || !get_pool_dbr(ua, &pr)) return 1;
    // Repeats until there is room. With 10 volumes, a new maximum of 10 is refused again, while 11
    // or 0 ends the loop. The new value lives only in pr until the update at the end of the
    // command.
    while (pr.MaxVols > 0 && pr.NumVols >= pr.MaxVols) {
        ua->warning_msg("Pool already has maximum volumes=%d\n", pr.MaxVols);
        if (!get_pint(ua, "Enter new maximum (zero for unlimited): ")) return 1;
        pr.MaxVols = ua->pint32_value;
    }

    MEDIA_DBR mr;
    NewVolumes wanted = {};
    wanted.storage = get_storage_resource(ua, false);
    // Having no storage is acceptable, but not when one was named in the arguments: going on would
    // create volumes without the storage that the operator asked for.
    if (!wanted.storage && find_arg_with_value(ua, "storage") > 0) return 1;
    if (wanted.storage && wanted.storage->mediatype) {
        bstrncpy(mr.MediaType, wanted.storage->mediatype);
    } else if (!get_media_type(ua, mr.MediaType, sizeof(mr.MediaType))) {
        return 1;
    }
    if (!ask_count(ua, pr, &wanted) || !ask_name(ua, &wanted)) return 1;
    // The upper limit depends on the count, so that first_number + i stays within an int for every
    // volume. This is why the count is asked for before the number.
    if (wanted.count > 0 && !ask_number(ua, "Enter the starting number: ", 1, INT32_MAX - wanted.count,
                                        &wanted.first_number, "Start number must be greater than zero.\n")) {
        return 1;
    }
    if (!ask_place(ua, &wanted)) return 1;

    set_pool_dbr_defaults_in_media_dbr(&mr, &pr);
    if (!add_volumes(ua, wanted, &mr)) return 1;
    int count = wanted.count > 0 ? wanted.count : 1;
    // A fixed name has count 0 in wanted but still makes one volume, hence the separate count.
    // This update also stores a maximum that was raised above.
    pr.NumVols += static_cast<uint32_t>(count);
    if (db_update_pool_record(ua->jcr, ua->db, &pr)) {
        ua->send_msg("%d Volumes created in pool %s\n", count, pr.Name);
    } else {
        ua->warning_msg("%s", db_strerror(ua->db));
    }
    return 1;
}

// --- delete ---------------------------------------------------------------------------------------------------------

namespace {

// True only for a clear yes. A cancelled question and a "no" both give false, so callers can
// simply stop.
template<class... A>
bool ask_yes(UAContext* ua, checked_format<A...> format, A... args) {
    POOL_MEM question(PM_MESSAGE);
    Mmsg(question, runtime_format(translated(ua, format.text)), args...);
    return get_yesno(ua, question.c_str()) && ua->pint32_value == 1;
}

// The order protects the catalog: question, fresh record, check for use, jobs, and the volume's
// own record last. Whatever fails on the way leaves the Media record in place, so the command can
// be given again.
void delete_volume(UAContext* ua) {
    MEDIA_DBR mr;
    if (!select_media_dbr(ua, &mr)) return;
    ua->warning_msg("\nThis command will delete volume %s\nand all Jobs saved on that volume from the Catalog\n",
                    mr.VolumeName);
    if (find_arg(ua, "yes") < 0 &&
        !ask_yes(ua, "Are you sure you want to delete Volume \"%s\"? (yes/no): ", mr.VolumeName)) {
        return;
    }
    if (!db_get_media_record(ua->jcr, ua->db, &mr)) { // jobs may have used it since the question
        ua->error_msg("%s", db_strerror(ua->db));
        return;
    }
    if (!is_volume_free(ua, &mr)) return; // the job would fail at its end
    // A volume already marked Purged skips the search for jobs and goes straight to the removal of
    // its record.
    if (strcmp(mr.VolStatus, "Purged") != 0) {
        db_list_ctx jobs;
        if (!db_get_volume_jobids(ua->jcr, ua->db, &mr, &jobs)) {
            ua->error_msg("Can't list jobs on this volume\n");
            return;
        }
        // Comes before the purge, while the records of these jobs are still there to be looked at.
        if (jobs.count > 0) tell_who_needs_full(ua, jobs.list);
        if (jobs.count > 0 && !purge_jobs_from_catalog(ua, jobs.list)) return; // the console was told why
    }
    if (!db_delete_media_record(ua->jcr, ua->db, &mr)) ua->error_msg("%s", db_strerror(ua->db));
}

// Their volumes, and those that they are still to ask for, would have no pool. False after a message.
bool is_pool_free(UAContext* ua, const POOL_DBR& pr) {
    // The walk isn't left early, since endeach_jcr has to close what foreach_jcr opened. The
    // result is collected in a flag and the message waits until the walk is over.
    bool used = false;
    JCR* record;
    foreach_jcr(record) {
        const DirJcr* jcr = dir(record);
        // Records without a JobId stand for no catalog job and can't hold a pool back.
        if (jcr->JobId == 0) continue;
        // A job can refer to up to three pools, and any of them may be null. Names are compared
        // because one side is a configured resource and the other a catalog record.
        for (const POOL* pool : {jcr->pool, jcr->rpool, jcr->next_pool}) {
            used |= pool && strcmp(pool->hdr.name, pr.Name) == 0;
        }
    }
    endeach_jcr(record);
    if (used) ua->error_msg("Pool \"%s\" is in use by a running Job.\n", pr.Name);
    return !used;
}

int take_volume(void* context, int, char** row) {
    MEDIA_DBR mr;
    // The columns must stay in the order of the SELECT in purge_volumes_of_pool: MediaId, then
    // VolumeName.
    mr.MediaId = static_cast<DBId_t>(str_to_uint64(row[0]));
    bstrncpy(mr.VolumeName, row[1]);
    static_cast<std::vector<MEDIA_DBR>*>(context)->push_back(mr);
    return 0;
}

// The volumes go with their pool, and so must the jobs on them: an Incremental would build on a Full that nobody can
// read any more. False after a message.
bool purge_volumes_of_pool(UAContext* ua, const POOL_DBR& pr) {
    const std::string of_pool = " WHERE PoolId=" + std::to_string(pr.PoolId);
    std::vector<MEDIA_DBR> volumes;
    del_ctx jobs;
    // Both lists are read before anything is removed. A job can have several JobMedia rows, so
    // DISTINCT keeps it from being purged more than once.
    if (!db_sql_query(ua->db, ("SELECT MediaId,VolumeName FROM Media" + of_pool).c_str(), take_volume, &volumes) ||
        !db_sql_query(ua->db, ("SELECT DISTINCT JobId FROM JobMedia JOIN Media USING (MediaId)" + of_pool).c_str(),
                      file_delete_handler, &jobs)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }
    // All volumes are checked before the first job is purged: one that is in use stops the command
    // with every job still in the catalog.
    for (const MEDIA_DBR& mr : volumes) {
        if (!is_volume_free(ua, &mr)) return false;
    }
    tell_who_needs_full(ua, "SELECT JobId FROM JobMedia JOIN Media USING (MediaId)" + of_pool);
    return purge_job_list_from_catalog(ua, jobs);
}

void delete_pool(UAContext* ua) {
    POOL_DBR pr;
    // The conditions run from left to right and the first false one ends the command. The purge
    // must stay last because it is the only one that removes anything; the early check merely
    // spares the operator a useless question.
    if (!get_pool_dbr(ua, &pr) || !is_pool_free(ua, pr) ||
        !ask_yes(ua, "Are you sure you want to delete Pool \"%s\"? (yes/no): ", pr.Name) || !is_pool_free(ua, pr) ||
        !purge_volumes_of_pool(ua, pr)) { // a job may have begun since the question
        return;
    }
    if (!db_delete_pool_record(ua->jcr, ua->db, &pr)) ua->error_msg("%s", db_strerror(ua->db));
}

void do_job_delete(UAContext* ua, int64 JobId) {
    std::string id = std::to_string(JobId);
    JOB_DBR jr;
    // A result of 0 from to_jobid counts as no job, and the catalog isn't asked for it.
    jr.JobId = to_jobid(JobId);
    if (jr.JobId == 0 || !db_get_job_record(ua->jcr, ua->db, &jr)) {
        ua->error_msg("There is no JobId %s.\n", id.c_str());
    } else if (!acl_access_ok(ua, JOB_ACL, jr.Name)) {
        ua->error_msg("No authorization for Job \"%s\"\n", jr.Name);
    } else if (purge_jobs_from_catalog(ua, id.c_str())) {
        ua->send_msg("Jobid %s and associated records deleted from the catalog.\n", id.c_str());
    }
}

void delete_job_list(UAContext* ua, const char* ids) {
    sellist selection;
    if (!selection.set_string(ids, true)) {
        ua->warning_msg("%s", selection.get_errmsg());
        return;
    }
    // Up to 25 JobIds go without a question; from 26 on it takes a yes, either as an argument or
    // as the answer.
    if (selection.size() > 25 && find_arg(ua, "yes") < 0 &&
        !ask_yes(ua, "Are you sure you want to delete %d JobIds ? (yes/no): ", selection.size())) {
        return;
    }
    // Only a limited, explicit selection is written out as a list for this message. For larger
    // ones, and for "all", the jobs are deleted without it.
    if (selection.size() <= MAX_JOBS_IN_PURGE && !selection.is_all()) {
        tell_who_needs_full(ua, selection.get_expanded_list());
        // Sets the selection back to its start, so that the loop below sees every JobId from the
        // first one on.
        selection.begin();
    }
    // A negative number marks the end of the selection. When the session has gone, the loop stops
    // between two jobs, and those already deleted stay deleted.
    for (int64 JobId; !has_left(ua) && (JobId = selection.next()) >= 0;) do_job_delete(ua, JobId);
}

// Every "jobid" argument in turn.
void delete_jobs(UAContext* ua) {
    for (int i; (i = find_arg(ua, "jobid")) > 0;) {
        if (ua->argv[i]) {
            delete_job_list(ua, ua->argv[i]);
        } else if (get_pint(ua, "Enter JobId to delete: ")) {
            do_job_delete(ua, ua->int64_value);
        }
        // Blanks the keyword so that find_arg moves on to the next one. With "jobid=3 jobid=5" the
        // second round finds the 5; without this line the first would be found forever.
        ua->argk[i][0] = 0;
    }
}

} // namespace

int delete_cmd(UAContext* ua, const char*) {
    // The positions are the item numbers used below: 0 volume, 1 pool, 2 jobid. The prompt uses
    // the same array, so a choice from it means the same as an argument.
    static const char* items[] = {"volume", "pool", "jobid", nullptr};
    if (!open_new_client_db(ua)) return 1;
    int item = find_arg_keyword(ua, items);
    if (item < 0) {
        ua->warning_msg("In general it is not a good idea to delete either a\n"
                        "Pool or a Volume since they may contain data.\n\n");
        item = do_keyword_prompt(ua, "Choose catalog item to delete", items);
        // No jobid argument was given on this path, so the number is asked for here instead of in
        // delete_jobs.
        if (item == 2 && get_pint(ua, "Enter JobId to delete: ")) do_job_delete(ua, ua->int64_value);
    } else if (item == 2) {
        delete_jobs(ua);
    }
    if (item == 0) delete_volume(ua);
    if (item == 1) delete_pool(ua);
    if (item < 0) ua->warning_msg("Nothing done.\n");
    return 1;
}
