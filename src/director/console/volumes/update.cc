// The update command, and what it changes besides volumes: a pool's record, a job's client and times, the job history.
#include "director/console/volumes/update.h"
#include "director/console/commands.h"
#include "director/console/reports/catalog_view.h"
#include "director/console/volumes/changer.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

#include <string>

namespace {

// The record follows the Pool resource.
void update_pool(UAContext* ua) {
    if (!is_named_resource_usable(ua, R_POOL)) return;
    POOL* pool = get_pool_resource(ua);
    POOL_DBR pr;
    // Reads the existing record first, so that pr carries the PoolId and whatever the resource
    // doesn't set. The settings are then laid over it and the whole is written back.
    if (!pool || !find_pool(ua, pool->hdr.name, &pr)) return;
    set_pooldbr_from_poolres(&pr, pool, POOL_UPDATE_OP);
    set_pooldbr_references(ua->jcr, ua->db, &pr, pool);
    if (!db_update_pool_record(ua->jcr, ua->db, &pr)) {
        ua->error_msg("db_update_pool_record returned %d. ERR=%s\n", 0, db_strerror(ua->db));
        return;
    }
    {
        // The block ends the view as soon as the new row has been shown, before the closing
        // message.
        CatalogView view(ua);
        if (!view.db()) return;
        POOL_MEM query(PM_MESSAGE);
        Mmsg(query, list_pool, std::to_string(pr.PoolId).c_str());
        db_list_sql_query(ua->jcr, view.db(), query.c_str(), prtit, ua, true, LIST_HORIZONTAL);
    }
    ua->info_msg("Pool DB record updated from resource.\n");
}

// The other times move with the start. One that the job hasn't got stays so.
std::string move_times(const JOB_DBR& jr, utime_t start) {
    // Measured from the start, or from the scheduled time if the job never started. With SchedTime
    // 900, StartTime 1000 and EndTime 1600, a new start of 5000 gives a delta of 4000, hence 4900
    // for the schedule and 5600 for the end.
    utime_t delta = start - (jr.StartTime ? jr.StartTime : jr.SchedTime);
    std::string changes;
    // Each assignment ends with a comma. That is right only because JobTDate always follows as the
    // last one, without a comma.
    auto set = [&](const char* column, utime_t time) {
        char text[MAX_TIME_LENGTH];
        changes += std::string(column) + "='" + bstrutime(text, sizeof(text), time) + "',";
    };
    set("StartTime", start);
    if (jr.SchedTime) set("SchedTime", jr.SchedTime + delta);
    if (jr.EndTime) set("EndTime", jr.EndTime + delta);
    // JobTDate is a plain number in the catalog, so it is written without quotes and not as a time
    // text.
    return changes + "JobTDate=" + std::to_string(static_cast<utime_t>(jr.JobTDate) + delta);
}

// Checks everything before it writes: the job, the right to it, the client and the time. Both
// changes then go into one UPDATE, so a bad date can't leave a job with only its client changed.
// False after a message.
bool update_job(UAContext* ua) {
    const char* number = value_of_arg(ua, "jobid");
    if (!number) {
        ua->error_msg("Expect JobId keyword, not found.\n");
        return false;
    }
    JOB_DBR jr;
    jr.JobId = to_jobid(str_to_int64(number));
    if (!db_get_job_record(ua->jcr, ua->db, &jr)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }
    if (!acl_access_ok(ua, JOB_ACL, jr.Name)) {
        ua->error_msg("No authorization for Job \"%s\"\n", jr.Name);
        return false;
    }
    int start = find_arg_with_value(ua, "starttime");
    int client = find_arg_with_value(ua, "client");
    if (start < 0 && client < 0) {
        ua->error_msg("Neither Client nor StartTime specified.\n");
        return false;
    }
    std::string changes;
    if (client >= 0) {
        CLIENT_DBR cr;
        bstrncpy(cr.Name, ua->argv[client]);
        // The session needs the right to the new client too, not only to the job.
        if (!acl_access_ok(ua, CLIENT_ACL, cr.Name)) {
            ua->error_msg("No authorization for Client \"%s\"\n", cr.Name);
            return false;
        }
        if (!db_get_client_record(ua->jcr, ua->db, &cr)) {
            ua->error_msg("Could not find Client \"%s\": ERR=%s", cr.Name, db_strerror(ua->db));
            return false;
        }
        changes = "ClientId=" + std::to_string(cr.ClientId);
    }
    if (start >= 0) {
        utime_t time = str_to_utime(ua->argv[start]);
        if (time == 0) {
            ua->error_msg("Improper date format: %s\n", ua->argv[start]);
            return false;
        }
        // The comma is needed only if a client came first, as in ClientId=7,StartTime='...'. One
        // of the two is present here, so the SET list is never empty.
        changes += (changes.empty() ? "" : ",") + move_times(jr, time);
    }
    std::string update = "UPDATE Job SET " + changes + " WHERE JobId=" + std::to_string(jr.JobId);
    if (db_sql_query(ua->db, update.c_str())) return true;
    ua->error_msg("%s", db_strerror(ua->db));
    return false;
}

void update_stats(UAContext* ua) {
    constexpr int64 DAY = 86400;
    int i = find_arg_with_value(ua, "days");
    // Without the argument the age is 0. The catalog call takes seconds: days=30 becomes 2592000.
    int64 days = i < 0 ? 0 : str_to_int64(ua->argv[i]);
    ua->info_msg("Updating %i job(s).\n", db_update_stats(ua->jcr, ua->db, days * DAY));
}

} // namespace

int update_cmd(UAContext* ua, const char*) {
    static const char* items[] = {"media", "volume", "pool", "slots", "slot", "jobid", "stats", nullptr};
    if (!open_client_db(ua)) return true;
    // The numbers are positions in items, where media and volume mean the same, and so do slot and
    // slots. Without any of these words no case fits and the menu follows.
    switch (find_arg_keyword(ua, items)) {
    case 0:
    case 1: update_volume(ua); return true;
    case 2: update_pool(ua); return true;
    case 3:
    case 4: update_slots(ua); return true;
    // The only path whose result can be false; the others report success whatever happened and
    // leave the rest to their messages.
    case 5: return update_job(ua);
    case 6: update_stats(ua); return true;
    }
    start_prompt(ua, "Update choice:\n");
    for (const char* choice :
         {"Volume parameters", "Pool from resource", "Slots from autochanger", "Long term statistics"}) {
        add_prompt(ua, choice);
    }
    // These numbers follow the menu, not items: 2 is the pool among the keywords but the slots
    // here. A job can't be chosen, since it needs arguments. A cancelled prompt matches no case
    // and changes nothing.
    switch (do_prompt(ua, "item", "Choose catalog item to update", nullptr, 0)) {
    case 0: update_volume(ua); break;
    case 1: update_pool(ua); break;
    case 2: update_slots(ua); break;
    case 3: update_stats(ua); break;
    }
    return true;
}
