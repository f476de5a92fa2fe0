// Which jobs a restore reads: those that hold the state of a client before a date, or a list that the operator gives;
// and the client, the date and the storage that go with them.
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <set>
#include <string>
#include <string_view>

#include "cats/client_state.h"
#include "config/res.h"
#include "director/console/console.h"
#include "director/console/reports/catalog_view.h"
#include "director/console/restore/restore_select.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"
#include "lib/text/bounded_pattern.h"
#include "lib/text/numbers.h"

// --- Lists of jobs --------------------------------------------------------------------------------------------------

void add_jobid(RESTORE_CTX* rx, JobId_t JobId) {
    // The list is plain text with commas, so the scan compares whole numbers and not substrings:
    // with "12,7" a new 2 is added and a 7 isn't. The comma goes in only when something stands
    // before it, so an empty list gets no leading one.
    const char* position = rx->JobIds;
    for (uint32_t known; get_next_jobid_from_list(&position, &known) > 0;) {
        if (known == JobId) return;
    }
    char number[EDIT_BUFFER_SIZE];
    if (*rx->JobIds) pm_strcat(rx->JobIds, ",");
    pm_strcat(rx->JobIds, edit_uint64(JobId, number));
}

// The record is read before the access check, because jr->Name goes into the refusal message.
// Callers also use it: check_jobids tells a refused job from a missing one by whether the name is
// empty, so pass a fresh JOB_DBR.
bool may_read_job(UAContext* ua, JobId_t JobId, JOB_DBR* jr) {
    char number[EDIT_BUFFER_SIZE];
    edit_uint64(JobId, number);
    jr->JobId = JobId;
    if (!db_get_job_record(ua->jcr, ua->db, jr)) {
        ua->error_msg("Unable to get Job record for JobId=%s: ERR=%s\n", number, db_strerror(ua->db));
        return false;
    }
    if (may_see_job(ua, JobId)) return true;
    ua->error_msg("Access to JobId=%s (Job \"%s\") not authorized. Not selected.\n", number, jr->Name);
    return false;
}

static void find_base_jobs(UAContext* ua, RESTORE_CTX* rx) {
    db_list_ctx base;
    // A failed lookup is only a warning, and BaseJobIds is replaced either way, so nothing of an
    // earlier list stays there.
    if (!db_get_used_base_jobids(ua->jcr, ua->db, rx->JobIds, &base)) ua->warning_msg("%s", db_strerror(ua->db));
    pm_strcpy(rx->BaseJobIds, base.list);
}

bool check_jobids(UAContext* ua, RESTORE_CTX* rx) {
    // The copy is needed because the same text is emptied below and then filled again through
    // add_jobid. `position` points into this copy, which must therefore outlive the loop.
    std::string wanted = rx->JobIds;
    std::set<uint32_t> seen;
    *rx->JobIds = 0;
    rx->TotalFiles = 0;
    const char* position = wanted.c_str();
    uint32_t JobId;
    int found;
    while ((found = get_next_jobid_from_list(&position, &JobId)) > 0) {
        // A repeated number is dropped before its record is read, so it is neither counted nor
        // refused twice. With "5,5,8" and jobs of 10 and 20 files, TotalFiles ends at 30.
        if (!seen.insert(JobId).second) continue;
        JOB_DBR jr;
        // A job that the session may not read is left out and the loop goes on; a number without a
        // record makes the whole list fail.
        if (may_read_job(ua, JobId, &jr)) {
            add_jobid(rx, JobId);
            rx->TotalFiles += jr.JobFiles;
        } else if (!*jr.Name) {
            return false; // there is no such job
        }
    }
    // Zero means the end of the text, a negative value something that isn't a number. The jobs
    // before the bad item are already in rx->JobIds, so after false the list must not be taken as
    // complete.
    if (found < 0) {
        ua->error_msg("Invalid JobId in list.\n");
        return false;
    }
    if (!*rx->JobIds) {
        ua->warning_msg("No Jobs selected.\n");
        return false;
    }
    find_base_jobs(ua, rx);
    return true;
}

void get_and_display_basejobs(UAContext* ua, RESTORE_CTX* rx) {
    find_base_jobs(ua, rx);
    if (!*rx->BaseJobIds) return;
    HeldOutput held(ua);
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, uar_print_jobs, rx->BaseJobIds);
    ua->send_msg("The restore will use the following job(s) as Base\n");
    db_list_sql_query(ua->jcr, ua->db, query.c_str(), prtit, ua, true, LIST_HORIZONTAL);
}

bool ask_for_fileregex(UAContext* ua, RESTORE_CTX* rx) {
    ua->send_msg(
        "\n\nFor one or more of the JobIds selected, no files were found,\nso file selection is not possible.\n"
        "Most likely your retention policy pruned the files.\n");
    if (find_arg(ua, "all") > 0) {
        ua->warning_msg("All that these Jobs saved is restored, also files that were deleted later.\n");
        return true;
    }
    if (!get_yesno(ua, "\nDo you want to restore all the files? (yes|no): ")) return false;
    if (ua->pint32_value == 1) return true;
    // The pattern is compiled here just to test it; what is kept is its text. An error asks again,
    // while an empty line or the end of input gives up with false.
    while (get_cmd(ua, "\nRegexp matching files to restore? (empty to abort): ") && *ua->cmd) {
        const std::string error = BoundedPattern().compile(ua->cmd);
        if (error.empty()) {
            // The records own this string, so an earlier pattern is freed first. The new one is a
            // copy, because the next command read overwrites ua->cmd.
            bfree_and_null(rx->bsr->fileregex);
            rx->bsr->fileregex = bstrdup(ua->cmd);
            return true;
        }
        ua->send_msg("Regex compile error: %s\n", error.c_str());
    }
    return false;
}

// --- The newest backups before a date -------------------------------------------------------------------------------

namespace {

bool may_use_fileset(UAContext* ua, const char* name) {
    return !ua->console_res || acl_access_ok(ua, FILESET_ACL, name);
}

int fileset_handler(void* context, int, char** row) {
    auto* ua = static_cast<UAContext*>(context);
    // A file set that the console may not use isn't offered at all, which is why ask_fileset
    // checks no access after the choice.
    if (may_use_fileset(ua, row[0])) add_prompt(ua, row[0]);
    return 0;
}

bool ask_fileset(UAContext* ua, const CLIENT_DBR& client, FILESET_DBR& fileset) {
    char id[EDIT_BUFFER_SIZE];
    edit_uint64(client.ClientId, id);
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, uar_sel_fileset, id, id);
    start_prompt(ua, "The defined FileSet resources are:\n");
    if (!db_sql_query(ua->db, query.c_str(), fileset_handler, ua)) ua->error_msg("%s\n", db_strerror(ua->db));
    // This must come before the prompt, which writes the chosen name into the record. It also
    // clears the name that choose_fileset left there when its own lookup failed.
    fileset = FILESET_DBR();
    if (do_prompt(ua, "FileSet", "Select FileSet resource", fileset.FileSet, sizeof(fileset.FileSet)) < 0) {
        ua->error_msg("No FileSet found for client \"%s\".\n", client.Name);
        return false;
    }
    // A failed lookup doesn't stop the restore: the result is still true, and the caller asks for
    // the state with the FileSetId that the record then holds.
    if (!db_get_fileset_record(ua->jcr, ua->db, &fileset)) {
        ua->warning_msg("Error getting FileSet record: %s\n", db_strerror(ua->db));
        ua->send_msg("This probably means you modified the FileSet.\nContinuing anyway.\n");
    }
    return true;
}

bool choose_fileset(UAContext* ua, const CLIENT_DBR& client, FILESET_DBR& fileset) {
    // Without the argument the operator is asked. A name that is malformed gives true with the
    // record untouched, one that is forbidden gives false, and one that the catalog doesn't know
    // sets wrong_name and falls back to asking.
    int i = find_arg_with_value(ua, "FileSet");
    if (i < 0) return ask_fileset(ua, client, fileset);
    POOL_MEM reason(PM_MESSAGE);
    if (!is_name_valid(ua->argv[i], reason.addr())) {
        ua->error_msg("FileSet argument: %s\n", reason.c_str());
        return true; // no backup has it
    }
    if (!may_use_fileset(ua, ua->argv[i])) {
        ua->error_msg("No authorization. FileSet \"%s\".\n", ua->argv[i]);
        return false;
    }
    bstrncpy(fileset.FileSet, ua->argv[i]);
    if (db_get_fileset_record(ua->jcr, ua->db, &fileset)) return true;
    ua->error_msg("Error getting FileSet \"%s\": ERR=%s\n", ua->argv[i], db_strerror(ua->db));
    ua->wrong_name = true;
    return ask_fileset(ua, client, fileset);
}

// A limited console sees the state that the Jobs it may use have saved.
bool find_own_jobs(UAContext* ua, DBId_t ClientId, std::vector<std::string>& own) {
    alist names(10, true);
    const std::string query = "SELECT DISTINCT Name FROM Job WHERE ClientId=" + std::to_string(ClientId);
    if (!db_sql_query(ua->db, query.c_str(), db_string_list_handler, &names)) return false;
    // Access rules are applied here, name by name, since the query knows only the client. `own`
    // receives copies, as the list frees its strings at the end of the function.
    for (const char* name : items_of<char>(names)) {
        if (acl_access_ok(ua, JOB_ACL, name)) own.push_back(name);
    }
    return true;
}

DBId_t find_pool(UAContext* ua, const POOL* wanted) {
    // Zero stands for any pool, both when none is wanted and when the wanted one isn't in the
    // catalog. tell_left_out reads the number in the same way.
    if (!wanted) return 0;
    POOL_DBR pool;
    bstrncpy(pool.Name, wanted->hdr.name);
    if (db_get_pool_record(ua->jcr, ua->db, &pool)) return pool.PoolId;
    ua->warning_msg("Pool \"%s\" not found, using any pool.\n", pool.Name);
    return 0;
}

void tell_left_out(UAContext* ua, const StateQuestion& question, const ClientState& state) {
    if (state.left_out.empty()) return;
    // The reasons follow from how the question was put. With a PoolId of 3 and a list of Jobs the
    // text reads "disabled or in another Pool, or you may not use them"; with neither it ends at
    // "disabled".
    ua->warning_msg("These Jobs are left out, since their Volumes are disabled%s%s: %s\n"
                    "What only they hold comes back as it was before them, or not at all.\n",
                    question.PoolId != 0 ? " or in another Pool" : "", question.Jobs ? ", or you may not use them" : "",
                    list_of(state.left_out).c_str());
}

void list_selected_jobs(UAContext* ua, RESTORE_CTX* rx) {
    HeldOutput held(ua);
    if (find_arg(ua, "copies") > 0) db_list_copies_records(ua->jcr, ua->db, 0, rx->JobIds, prtit, ua, LIST_HORIZONTAL);
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, uar_print_jobs, rx->JobIds);
    db_list_sql_query(ua->jcr, ua->db, query.c_str(), prtit, ua, true, LIST_HORIZONTAL);
}

} // namespace

bool select_backups_before_date(UAContext* ua, RESTORE_CTX* rx, const char* date) {
    CLIENT_DBR client;
    bstrncpy(client.Name, rx->ClientName);
    if (!get_client_dbr(ua, &client)) return false;
    // The name is copied back because the operator may have chosen the client only now.
    bstrncpy(rx->ClientName, client.Name);
    FILESET_DBR fileset;
    if (!choose_fileset(ua, client, fileset)) return false;

    StateQuestion question = {.ClientId = client.ClientId, .FileSetId = fileset.FileSetId, .before = date};
    question.readable = true;
    question.PoolId = find_pool(ua, rx->pool);
    // Jobs stays unset for a full console, which means no limit. It has to be set before
    // find_own_jobs dereferences it, and it stays set even if no name is added.
    if (ua->console_res) question.Jobs.emplace();
    ClientState state;
    if ((question.Jobs && !find_own_jobs(ua, client.ClientId, *question.Jobs)) ||
        !db_get_client_state(ua->jcr, ua->db, question, &state)) {
        ua->error_msg("%s\n", db_strerror(ua->db));
        return false;
    }
    // This comes before the test for an empty result, so that an operator who gets no jobs still
    // learns which ones were passed over.
    tell_left_out(ua, question, state);
    if (state.jobs.empty()) {
        char now[MAX_TIME_LENGTH];
        bstrutime(now, sizeof(now), time(nullptr));
        // Both texts run from year to second with fixed widths, so the smaller text is the earlier
        // time. A date in the year 2999 is thus reported as the present moment. data() can be
        // printed as a C string because each view covers a whole one.
        ua->error_msg("No Full backup before %s found.\n", std::min<std::string_view>(date, now).data());
        return false;
    }
    pm_strcpy(rx->JobIds, list_of(state.jobs).c_str());
    list_selected_jobs(ua, rx);
    return true;
}

// --- Client and date ------------------------------------------------------------------------------------------------

bool get_client_name(UAContext* ua, RESTORE_CTX* rx) {
    int i = find_arg_with_value(ua, "client");
    if (i < 0) {
        CLIENT_DBR client;
        if (!get_client_dbr(ua, &client)) return false;
        bstrncpy(rx->ClientName, client.Name);
        return true;
    }
    POOL_MEM reason(PM_MESSAGE);
    // Here the name is checked for its form and for access, but not looked up;
    // select_backups_before_date does that later.
    if (!is_name_valid(ua->argv[i], reason.addr())) {
        ua->error_msg("%s argument: %s", ua->argk[i], reason.c_str());
        return false;
    }
    if (!acl_access_ok(ua, CLIENT_ACL, ua->argv[i])) {
        ua->error_msg("No authorization for Client \"%s\"\n", ua->argv[i]);
        return false;
    }
    bstrncpy(rx->ClientName, ua->argv[i]);
    return true;
}

utime_t read_date(const char* text) {
    int year, month, day, hour, minute, second;
    utime_t time = str_to_utime(text);
    // All six numbers must be there, so a date without seconds is refused. They are kept to
    // compare with what the conversion made of them: "2023-24-05 10:00:00" becomes December 2024,
    // the years differ, and the result is 0.
    if (time == 0 || sscanf(text, "%d-%d-%d %d:%d:%d", &year, &month, &day, &hour, &minute, &second) != 6) return 0;
    const time_t when = time;
    struct tm local;
    // Of an hour that clocks leave out in spring, the next one is meant.
    bool exists = localtime_r(&when, &local) && local.tm_year + 1900 == year && local.tm_mon + 1 == month &&
                  local.tm_mday == day && local.tm_min == minute && local.tm_sec == second;
    return exists ? time : 0;
}

bool get_date(UAContext* ua, char* date, int date_len) {
    ua->send_msg("The restored files will the most current backup\nBEFORE the date you specify below.\n\n");
    while (get_cmd(ua, "Enter date as YYYY-MM-DD HH:MM:SS :")) {
        if (utime_t time = read_date(ua->cmd)) {
            // The buffer gets the converted time and not the typed text, so an hour that was moved
            // in spring already appears moved.
            bstrutime(date, date_len, time);
            return true;
        }
        ua->error_msg("Improper date format.\n");
    }
    return false;
}

// --- The storage to read from ---------------------------------------------------------------------------------------

void read_all_from(RBSR* bsr, const char* storage) {
    for (; bsr; bsr = bsr->next) {
        for (int i = 0; i < bsr->NumVolParams; i++) bstrncpy(bsr->VolParams[i].Storage, storage);
    }
}

namespace {

STORE* find_store(const char* name) {
    return reinterpret_cast<STORE*>(GetResWithName(R_STORAGE, name));
}

bool may_use(UAContext* ua, const STORE* store) {
    return acl_access_ok(ua, STORAGE_ACL, store->hdr.name);
}

// The storage that the command names takes the place of the volume's own.
void override_storage(UAContext* ua, BootstrapRequest& rx, const char* MediaType) {
    int i = find_arg_with_value(ua, "storage");
    STORE* store = i > 0 ? find_store(ua->argv[i]) : nullptr;
    // An unknown name, the storage already in use or one without access changes nothing, and no
    // message is given.
    if (!store || store == rx.store || !may_use(ua, store)) return;
    ua->info_msg("\nWarning Storage is overridden by \"%s\" on the command line.\n", store->hdr.name);
    rx.store = store;
    // Each volume entry carries a storage name of its own, so setting rx.store alone would leave
    // the records pointing at the old one.
    read_all_from(rx.bsr, store->hdr.name);
    // This remains the volume's media type, even where the new storage has another. Such a
    // difference is reported but doesn't prevent the override.
    bstrncpy(rx.MediaType, MediaType);
    if (strcmp(MediaType, store->mediatype) != 0) {
        ua->info_msg("This may not work because of two different MediaTypes:\n  Storage MediaType=\"%s\"\n"
                     "  Volume  MediaType=\"%s\".\n\n",
                     store->mediatype, MediaType);
    }
}

STORE* first_with_media_type(const char* MediaType) {
    ResLockGuard lock;
    STORE* store;
    foreach_res(store, R_STORAGE) {
        // The match is exact, including case, and the first one wins. Access isn't looked at here;
        // the caller checks it.
        if (strcmp(store->mediatype, MediaType) == 0) return store;
    }
    return nullptr;
}

} // namespace

void find_storage_resource(UAContext* ua, BootstrapRequest& rx, const char* Storage, const char* MediaType) {
    // A storage once set is kept, so the first volume that finds one decides. After that come the
    // storage by name, then one with the same media type, and last the operator's choice.
    if (rx.store) return;
    STORE* store = find_store(Storage);
    if (store && may_use(ua, store)) {
        rx.store = store;
        override_storage(ua, rx, MediaType);
        return;
    }
    store = first_with_media_type(MediaType);
    if (!store) {
        ua->warning_msg("\nUnable to find Storage resource for\nMediaType \"%s\", needed by the Jobs you selected.\n",
                        MediaType);
        // This path skips override_storage, so the records keep the storage names that they have.
        rx.store = get_storage_resource(ua, false);
        return;
    }
    if (!may_use(ua, store)) return;
    rx.store = store;
    // An empty name means that there was none to look for, so the message doesn't speak of one
    // that wasn't found.
    if (*Storage) {
        ua->warning_msg("Storage \"%s\" not found, using Storage \"%s\" from MediaType \"%s\".\n", Storage,
                        store->hdr.name, MediaType);
    } else {
        ua->warning_msg("Using Storage \"%s\" from MediaType \"%s\".\n", store->hdr.name, MediaType);
    }
    override_storage(ua, rx, MediaType);
}
