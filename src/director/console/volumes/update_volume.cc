// Changes the settings of one volume, as the arguments of the update command give them.
#include "director/console/purge/purge.h"
#include "director/console/volumes/update.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

#include <cstring>
#include <string>
#include <strings.h>

// --- Setters --------------------------------------------------------------------------------------------------------

namespace {

// `complaint` has a %s for what the catalog says.
bool set(UAContext* ua, const MEDIA_DBR* mr, const std::string& column, const std::string& value,
         const char* complaint = "%s") {
    // The value goes into the statement as it stands, so numbers come from std::to_string and text
    // has to come through quoted(). Slot 5 for MediaId 12 gives: UPDATE Media SET Slot=5 WHERE
    // MediaId=12.
    std::string update = "UPDATE Media SET " + column + "=" + value + " WHERE MediaId=" + std::to_string(mr->MediaId);
    if (db_sql_query(ua->db, update.c_str())) return true;
    ua->error_msg(runtime_format(complaint), db_strerror(ua->db));
    return false;
}

// Escapes the text for the catalog's connection and adds the quotes around it, so the result is a
// complete SQL literal and callers must not quote it again.
std::string quoted(UAContext* ua, const char* text) {
    return std::string("'") + EscapedText(ua->jcr, ua->db, text).c_str() + "'";
}

// An empty answer is no period: 0 would give up the volume's data at the next pruning.
bool read_period(const char* text, uint64* period) {
    // The parser works on a copy, so the caller can still show the text as it was typed when it is
    // refused.
    std::string copy = text;
    utime_t seconds;
    if (copy.empty() || !duration_to_utime(copy.data(), &seconds)) return false;
    *period = static_cast<uint64>(seconds);
    return true;
}

const char* yes_or_no(const UAContext* ua, int flag) {
    return translated(ua, flag ? "yes" : "no");
}

// Reports a bad answer itself, so a setter only has to return on false.
bool read_yesno(UAContext* ua, const char* text, int* flag) {
    if (is_yesno(text, flag)) return true;
    ua->error_msg("Invalid value. It must be yes or no.\n");
    return false;
}

// The next job writes over a volume to be recycled. Jobs that are still on it would stay in the catalog, and later ones
// build on them. False after a message.
bool may_be_recycled(UAContext* ua, MEDIA_DBR* mr) {
    db_list_ctx jobs;
    if (!is_volume_free(ua, mr)) return false;
    if (!db_get_volume_jobids(ua->jcr, ua->db, mr, &jobs)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }
    // A volume that is free can still have jobs in the catalog, which is why they are counted
    // separately here.
    if (jobs.count > 0) ua->error_msg("Volume \"%s\" still has Jobs: purge it first.\n", mr->VolumeName);
    return jobs.count == 0;
}

} // namespace

// Compares without regard to case but stores the spelling of the list, so "append" is saved as
// "Append". Text outside the list never reaches the catalog.
void update_volstatus(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    for (const char* status :
         {"Append", "Archive", "Disabled", "Full", "Used", "Cleaning", "Recycle", "Read-Only", "Error"}) {
        if (strcasecmp(status, value) != 0) continue;
        // The check comes before the catalog is changed, since a volume marked for recycling may
        // be written over by the next job.
        if (strcmp(status, "Recycle") == 0 && !may_be_recycled(ua, mr)) return;
        if (set(ua, mr, "VolStatus", quoted(ua, status))) {
            bstrncpy(mr->VolStatus, status);
            ua->info_msg("New Volume status is: %s\n", status);
        }
        // The status was recognised, so the search ends here even if the update failed; the
        // message below is only for words that match nothing.
        return;
    }
    ua->error_msg("Invalid VolStatus specified: %s\n", value);
}

// The catalog gets the period as a plain number, and mr changes only after the catalog has
// accepted it. The answer shows the period in words again, so the operator sees how the text was
// understood.
void update_volretention(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    char words[100];
    uint64 period;
    if (!read_period(value, &period)) {
        ua->error_msg("Invalid retention period specified: %s\n", value);
    } else if (set(ua, mr, "VolRetention", std::to_string(period))) {
        mr->VolRetention = period;
        ua->info_msg("New retention period is: %s\n", edit_utime(static_cast<utime_t>(period), words, sizeof(words)));
    }
}

void update_voluseduration(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    char words[100];
    uint64 period;
    if (!read_period(value, &period)) {
        ua->error_msg("Invalid use duration specified: %s\n", value);
    } else if (set(ua, mr, "VolUseDuration", std::to_string(period))) {
        mr->VolUseDuration = period;
        ua->info_msg("New use duration is: %s\n", edit_utime(static_cast<utime_t>(period), words, sizeof(words)));
    }
}

void update_volmaxjobs(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    // The text isn't parsed here, so it has to go through quoted() to be a valid literal in the
    // statement.
    if (set(ua, mr, "MaxVolJobs", quoted(ua, value))) ua->info_msg("New max jobs is: %s\n", value);
}

void update_volmaxfiles(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    if (set(ua, mr, "MaxVolFiles", quoted(ua, value))) ua->info_msg("New max files is: %s\n", value);
}

void update_volmaxbytes(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    std::string copy = value;
    uint64 bytes;
    if (!size_to_uint64(copy.data(), static_cast<int>(copy.size()), &bytes)) {
        ua->error_msg("Invalid max. bytes specification: %s\n", value);
    } else if (set(ua, mr, "MaxVolBytes", std::to_string(bytes))) {
        mr->MaxVolBytes = bytes;
        // Shows the number that was stored rather than the text that was typed.
        ua->info_msg("New Max bytes is: %s\n", std::to_string(bytes).c_str());
    }
}

void update_volrecycle(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    int flag;
    // The order matters: flag is used only after read_yesno has accepted the text, and mr below
    // only changes once the catalog has.
    if (!read_yesno(ua, value, &flag) || !set(ua, mr, "Recycle", std::to_string(flag))) return;
    mr->Recycle = flag;
    ua->info_msg("New Recycle flag is: %s\n", yes_or_no(ua, flag));
}

void update_volinchanger(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    int flag;
    if (!read_yesno(ua, value, &flag) || !set(ua, mr, "InChanger", std::to_string(flag))) return;
    mr->InChanger = flag;
    // Gets the record itself, so the new flag has to be in mr before this call.
    db_make_inchanger_unique(ua->jcr, ua->db, mr);
    ua->info_msg("New InChanger flag is: %s\n", yes_or_no(ua, flag));
}

// The pool is read first because its MaxVols limits the slot.
void update_volslot(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    POOL_DBR pool;
    pool.PoolId = mr->PoolId;
    if (!db_get_pool_numvols(ua->jcr, ua->db, &pool)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return;
    }
    int64 slot = str_to_int64(value);
    // A leading minus is skipped for the test of the digits. The comparison refuses what doesn't
    // fit in 32 bits: 4294967297 would become 1 in the cast, differs from it and is rejected.
    bool is_number = is_an_integer(*value == '-' ? value + 1 : value) && slot == static_cast<int32_t>(slot);
    // MaxVols 0 means no upper limit. With MaxVols 20, slot 20 passes and 21 is refused; with
    // MaxVols 0 both pass.
    if (!is_number || (pool.MaxVols > 0 && slot > pool.MaxVols)) {
        ua->error_msg("Invalid slot, it must be between 0 and MaxVols=%d\n", pool.MaxVols);
        return;
    }
    if (!set(ua, mr, "Slot", std::to_string(slot), "Error updating media record Slot: ERR=%s")) return;
    mr->Slot = static_cast<int32_t>(slot);
    // As with the InChanger flag, the record must hold the new slot before this call.
    db_make_inchanger_unique(ua->jcr, ua->db, mr);
    ua->info_msg("New Slot is: %d\n", mr->Slot);
}

// Takes a number instead of text, so it doesn't fit the table of setters in update_volume.
void update_volfiles(UAContext* ua, uint32_t files, MEDIA_DBR* mr) {
    if (set(ua, mr, "VolFiles", std::to_string(files))) ua->info_msg("New Volume Files is: %u\n", files);
}

void update_volenabled(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    int enabled = get_enabled(ua, value);
    // A negative result means that the text gave no usable state, and the setter ends before the
    // catalog is touched.
    if (enabled < 0 ||
        !set(ua, mr, "Enabled", std::to_string(enabled), "Error updating media record Enabled: ERR=%s")) {
        return;
    }
    mr->Enabled = enabled;
    ua->info_msg("New Enabled is: %d\n", enabled);
}

void update_vol_recyclepool(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    POOL_DBR pool; // with the id 0: none
    // A null or empty value skips the lookup, so the id stays 0: the volume then has no recycle
    // pool, and the answer names "*None*". A name that can't be found leaves the old setting in
    // place.
    if (value && *value && !find_pool(ua, value, &pool)) return;
    if (!set(ua, mr, "RecyclePoolId", std::to_string(pool.PoolId))) return;
    mr->RecyclePoolId = pool.PoolId;
    ua->info_msg("New RecyclePool is: %s\n", pool.PoolId ? pool.Name : translated(ua, "*None*"));
}

void update_vol_actiononpurge(UAContext* ua, const char* value, MEDIA_DBR* mr) {
    // Any word but "truncate", in whatever case, clears the action.
    uint32_t action = strcasecmp(value, "truncate") == 0 ? ON_PURGE_TRUNCATE : 0;
    if (!set(ua, mr, "ActionOnPurge", std::to_string(action), "Error updating media record ActionOnPurge: ERR=%s")) {
        return;
    }
    mr->ActionOnPurge = static_cast<int32_t>(action);
    POOL_MEM name(PM_NAME);
    ua->info_msg("New ActionOnPurge is: %s\n", action_on_purge_to_string(action, name));
}

// --- Arguments ------------------------------------------------------------------------------------------------------

void update_volume(UAContext* ua) {
    // In the order in which they are applied.
    static const struct {
        const char* keyword;
        // Null marks the one keyword that works on a whole pool and needs no volume to be
        // selected.
        VolumeSetter* setter;
    } settings[] = {
        {"VolStatus", update_volstatus},
        {"VolRetention", update_volretention},
        {"VolUse", update_voluseduration},
        {"MaxVolJobs", update_volmaxjobs},
        {"MaxVolFiles", update_volmaxfiles},
        {"MaxVolBytes", update_volmaxbytes},
        {"Recycle", update_volrecycle},
        {"InChanger", update_volinchanger},
        {"Slot", update_volslot},
        {"Pool", update_vol_pool},
        {"FromPool", [](UAContext* session, const char*, MEDIA_DBR* mr) { update_vol_from_pool(session, mr); }},
        {"AllFromPool", nullptr},
        {"Enabled", update_volenabled},
        {"RecyclePool", update_vol_recyclepool},
        {"ActionOnPurge", update_vol_actiononpurge},
    };
    bool found = false;
    // Walks the table and not the command line, so the order in which the operator typed the
    // arguments has no effect.
    for (const auto& setting : settings) {
        int i = find_arg_with_value(ua, setting.keyword);
        if (i < 0) continue;
        // Set before the setter runs, so a setting that fails doesn't lead to the menu.
        found = true;
        // A copy, which stays valid whatever the selection or a setter does with the arguments.
        std::string value = ua->argv[i];
        // Ends the command: settings further down the table, and fromallpools, are not looked at
        // any more.
        if (!setting.setter) {
            update_all_vols_from_pool(ua, value.c_str());
            return;
        }
        // The volume is selected anew for each setting, so a later one starts from what an earlier
        // one has stored. With both Pool and FromPool given, the volume moves first and then takes
        // the defaults of its new pool.
        MEDIA_DBR mr;
        if (!select_media_dbr(ua, &mr)) return;
        setting.setter(ua, value.c_str(), &mr);
        if (strcmp(setting.keyword, "FromPool") == 0) return;
    }
    // Stands outside the table because it needs neither a value nor a volume. It also runs after
    // settings from the table, unless one of them has returned.
    if (find_arg(ua, "fromallpools") >= 0) {
        update_all_vols(ua);
    } else if (!found) {
        // Only a command that named no setting at all gets the menu.
        update_volume_by_menu(ua);
    }
}
