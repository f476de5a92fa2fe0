// Choosing catalog records for a command: clients, pools, volumes and jobs, by its arguments, else from what the
// catalog has and the session's access lists allow.
#include <libintl.h>
#include <strings.h>

#include <cstring>

#include "director/console/console.h"
#include "director/console/reports/catalog_view.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// The value of the first argument of one of these keywords, when the session may use what it names; else null. With
// such an argument the only choice of a list isn't taken by itself: that was not what it said.
const char* allowed_value(UAContext* ua, int acl, std::initializer_list<const char*> keywords) {
    // A name that the session may not use doesn't end the search: with client=a barred and fd=b
    // allowed, the result is b. Arguments without a value are passed over. The result points into
    // the session's arguments, so callers copy it.
    for (int i = 1; i < ua->argc; i++) {
        for (const char* keyword : keywords) {
            if (!ua->argv[i] || !*ua->argv[i] || strcasecmp(ua->argk[i], keyword) != 0) continue;
            // Set even if the name turns out to be barred. Callers clear it once the catalog has
            // the record.
            ua->wrong_name = true;
            if (acl_access_ok(ua, acl, ua->argv[i])) return ua->argv[i];
        }
    }
    return nullptr;
}

} // namespace

// --- Clients --------------------------------------------------------------------------------------------------------

bool select_client_dbr(UAContext* ua, CLIENT_DBR* cr) {
    // The caller's record loses its id at once, but the rest of it changes only after a successful
    // choice.
    cr->ClientId = 0;
    CatalogIds ids;
    if (!db_get_client_ids(ua->jcr, ua->db, &ids.count, &ids.ids)) {
        ua->error_msg("Error obtaining client ids. ERR=%s\n", db_strerror(ua->db));
        return false;
    }
    if (ids.count <= 0) {
        ua->error_msg("No clients defined. You must run a job before using this command.\n");
        return false;
    }
    start_prompt(ua, "Defined Clients:\n");
    for (uint32_t id : ids) {
        CLIENT_DBR other;
        other.ClientId = id;
        // Records that can't be read, or that the access list bars, are left out of the list
        // without a message.
        if (!db_get_client_record(ua->jcr, ua->db, &other) || !acl_access_ok(ua, CLIENT_ACL, other.Name)) continue;
        add_prompt(ua, other.Name);
    }
    CLIENT_DBR chosen;
    if (do_prompt(ua, "Client", "Select the Client", chosen.Name, sizeof(chosen.Name)) < 0) return false;
    // The prompt gives back only a name, so the full record is read by it. `chosen` is a fresh
    // record, with no id of another client beside that name.
    if (!db_get_client_record(ua->jcr, ua->db, &chosen)) {
        ua->error_msg("Could not find Client \"%s\": ERR=%s", chosen.Name, db_strerror(ua->db));
        return false;
    }
    *cr = chosen;
    return true;
}

// Tries three sources in turn: the name already in the record, then the arguments, then a list to
// choose from. A source that fails reports its error and hands over to the next, so a wrong name
// still ends in a question and not in a failure.
bool get_client_dbr(UAContext* ua, CLIENT_DBR* cr) {
    if (cr->Name[0]) {
        if (db_get_client_record(ua->jcr, ua->db, cr)) return true;
        ua->error_msg("Could not find Client %s: ERR=%s", cr->Name, db_strerror(ua->db));
        // Keeps the list that follows from taking its only entry by itself, since the user meant
        // some other client.
        ua->wrong_name = true;
    }
    if (const char* name = allowed_value(ua, CLIENT_ACL, {"client", "fd"})) {
        // The id of an earlier attempt must not stand beside the new name, or the lookup could go
        // by the wrong one.
        cr->ClientId = 0;
        bstrncpy(cr->Name, name);
        if (db_get_client_record(ua->jcr, ua->db, cr)) {
            ua->wrong_name = false;
            return true;
        }
        ua->error_msg("Could not find Client \"%s\": ERR=%s", name, db_strerror(ua->db));
        cr->ClientId = 0;
    }
    return select_client_dbr(ua, cr);
}

// --- Pools ----------------------------------------------------------------------------------------------------------

bool select_pool_dbr(UAContext* ua, POOL_DBR* pr, const char* argk) {
    // `argk` is the keyword to look for, so one command can ask for two different pools, such as
    // its pool and its recycle pool.
    if (const char* name = allowed_value(ua, POOL_ACL, {argk})) {
        pr->PoolId = 0;
        bstrncpy(pr->Name, name);
        if (db_get_pool_numvols(ua->jcr, ua->db, pr)) {
            ua->wrong_name = false;
            return true;
        }
        ua->error_msg("Could not find Pool \"%s\": ERR=%s", name, db_strerror(ua->db));
    }
    pr->PoolId = 0;
    CatalogIds ids;
    if (!db_get_pool_ids(ua->jcr, ua->db, &ids.count, &ids.ids)) {
        ua->error_msg("Error obtaining pool ids. ERR=%s\n", db_strerror(ua->db));
        return false;
    }
    if (ids.count <= 0) {
        ua->error_msg("No pools defined. Use the \"create\" command to create one.\n");
        return false;
    }
    // Only a recycle pool can be unset, so only there the list begins with an entry for none. That
    // entry takes index 0 and moves the pools up by one; in other lists index 0 is the first pool.
    bool may_be_none = strcmp(argk, "recyclepool") == 0;
    start_prompt(ua, "Defined Pools:\n");
    if (may_be_none) add_prompt(ua, gettext("*None*"));
    for (uint32_t id : ids) {
        POOL_DBR other;
        other.PoolId = id;
        if (!db_get_pool_record(ua->jcr, ua->db, &other) || !acl_access_ok(ua, POOL_ACL, other.Name)) continue;
        add_prompt(ua, other.Name);
    }
    POOL_DBR chosen;
    int choice = do_prompt(ua, "Pool", "Select the Pool", chosen.Name, sizeof(chosen.Name));
    if (choice < 0) return false;
    // Choosing none is a success with a blank record. Callers must not take true to mean that
    // there is a pool.
    if (may_be_none && choice == 0) {
        *pr = POOL_DBR();
        return true;
    }
    if (!db_get_pool_numvols(ua->jcr, ua->db, &chosen)) {
        ua->error_msg("Could not find Pool \"%s\": ERR=%s", chosen.Name, db_strerror(ua->db));
        return false;
    }
    *pr = chosen;
    return true;
}

bool get_pool_dbr(UAContext* ua, POOL_DBR* pr, const char* argk) {
    if (pr->Name[0]) {
        // A pool that exists but is barred to the session is handled like one that is missing: a
        // message, then the choice by argument or list.
        if (db_get_pool_numvols(ua->jcr, ua->db, pr) && acl_access_ok(ua, POOL_ACL, pr->Name)) return true;
        ua->error_msg("Could not find Pool \"%s\": ERR=%s", pr->Name, db_strerror(ua->db));
        ua->wrong_name = true;
    }
    return select_pool_dbr(ua, pr, argk);
}

// --- Volumes --------------------------------------------------------------------------------------------------------

// Takes a volume's name into the record. False: it can't be one, and the console was told why.
static bool take_volume_name(UAContext* ua, MEDIA_DBR* mr, const char* name) {
    // The check writes its reason into ua->errmsg, which is passed on as data through "%s", so a
    // percent sign in it does no harm.
    if (!is_name_valid(name, &ua->errmsg)) {
        ua->error_msg("%s", ua->errmsg);
        return false;
    }
    bstrncpy(mr->VolumeName, name);
    return true;
}

// Asks for a pool first, only to show its volumes. The answer isn't tied to that pool, as any
// volume may be typed, which is why select_media_dbr looks at the volume's own pool afterwards.
static bool ask_for_volume(UAContext* ua, MEDIA_DBR* mr) {
    POOL_DBR pr;
    if (!get_pool_dbr(ua, &pr)) return false;
    {
        // The view ends with this block, before the console waits for an answer that may be long
        // in coming.
        CatalogView view(ua);
        if (!view.db()) return false;
        MEDIA_DBR all;
        all.PoolId = pr.PoolId;
        db_list_media_records(ua->jcr, view.db(), &all, prtit, ua, LIST_HORIZONTAL);
    }
    if (!get_cmd(ua, "Enter *MediaId or Volume name: ")) return false;
    // The asterisk tells an id from a name made of digits: "*12" is MediaId 12, while "12" is the
    // volume called 12. An asterisk followed by anything but a number is tried as a name.
    if (ua->cmd[0] == '*' && is_an_integer(ua->cmd + 1)) {
        mr->MediaId = static_cast<DBId_t>(str_to_int64(ua->cmd + 1));
        if (mr->MediaId != 0) return true; // a search for nothing finds the number of volumes
        ua->error_msg("Media record MediaId=%u not found.\n", mr->MediaId);
        return false;
    }
    return take_volume_name(ua, mr, ua->cmd);
}

// Reads the volume's pool, which the session must be allowed to use.
static bool get_pool_of(UAContext* ua, const MEDIA_DBR* mr, POOL_DBR* pr) {
    *pr = POOL_DBR();
    pr->PoolId = mr->PoolId;
    if (!db_get_pool_record(ua->jcr, ua->db, pr)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }
    if (!acl_access_ok(ua, POOL_ACL, pr->Name)) {
        ua->error_msg("No access to Pool \"%s\"\n", pr->Name);
        return false;
    }
    return true;
}

bool select_media_dbr(UAContext* ua, MEDIA_DBR* mr) {
    *mr = MEDIA_DBR();
    // A "volume" argument settles the matter: if its name is invalid or unknown the call fails and
    // doesn't go on to ask.
    int i = find_arg_with_value(ua, "volume");
    if (!(i > 0 ? take_volume_name(ua, mr, ua->argv[i]) : ask_for_volume(ua, mr))) return false;
    if (!db_get_media_record(ua->jcr, ua->db, mr)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }
    POOL_DBR pr;
    // Without a Console resource the session has no restrictions to check. For the others the
    // right to a volume follows from the right to its pool.
    return !ua->console_res || get_pool_of(ua, mr, &pr);
}

// The order matters, because the pool is found through the PoolId that reading the volume fills
// in.
bool select_pool_and_media_dbr(UAContext* ua, POOL_DBR* pr, MEDIA_DBR* mr) {
    return select_media_dbr(ua, mr) && get_pool_of(ua, mr, pr);
}

// --- Jobs -----------------------------------------------------------------------------------------------------------

// Reads the job of jr->JobId or jr->Job. False: there is none for this session, and `ua->errmsg` says why.
static bool find_job(UAContext* ua, JOB_DBR* jr) {
    // Leaves the reporting to the caller, which knows how the job was named; so both reasons go to
    // ua->errmsg.
    if (!db_get_job_record(ua->jcr, ua->db, jr)) {
        pm_strcpy(ua->errmsg, db_strerror(ua->db));
        return false;
    }
    if (!acl_access_ok(ua, JOB_ACL, jr->Name)) {
        Mmsg(ua->errmsg, "No authorization for Job \"%s\"\n", jr->Name);
        return false;
    }
    return true;
}

// Returns 0 when no job was chosen. The first "jobid" or "ujobid" with a value is tried, and if
// that fails the user picks from a list.
uint32_t get_job_dbr(UAContext* ua, JOB_DBR* jr) {
    for (int i = 1; i < ua->argc; i++) {
        const char* value = ua->argv[i];
        bool unique_name = strcasecmp(ua->argk[i], "ujobid") == 0;
        if (!value || (!unique_name && strcasecmp(ua->argk[i], "jobid") != 0)) continue;
        // Both keys are set each time, one of them to nothing, so that the search goes by the one
        // that was given.
        jr->JobId = unique_name ? 0 : to_jobid(str_to_int64(value));
        bstrncpy(jr->Job, unique_name ? value : "");
        if (find_job(ua, jr)) return jr->JobId;
        ua->error_msg("Could not find Job \"%s\": ERR=%s", value, ua->errmsg);
        // Only one such argument is tried; a later one doesn't make up for the first.
        break;
    }
    *jr = JOB_DBR();
    // A Job name doesn't choose a job, as many runs share it. It only goes into the record that
    // the list is made from.
    for (int i = 1; i < ua->argc; i++) {
        if (!ua->argv[i] || (strcasecmp(ua->argk[i], "jobname") != 0 && strcasecmp(ua->argk[i], "job") != 0)) continue;
        bstrncpy(jr->Name, ua->argv[i]);
        break;
    }
    {
        CatalogView view(ua);
        if (!view.db()) return 0;
        db_list_job_records(ua->jcr, view.db(), jr, prtit, ua, LIST_HORIZONTAL);
    }
    if (!get_pint(ua, "Enter the JobId to select: ")) return 0;
    // The number needn't be one from the list, so find_job checks the access list again for
    // whatever was typed.
    jr->JobId = to_jobid(ua->int64_value);
    if (find_job(ua, jr)) return jr->JobId;
    ua->error_msg("%s", ua->errmsg);
    return 0;
}
