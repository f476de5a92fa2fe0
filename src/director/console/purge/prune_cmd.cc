// The prune command: asks whose records and which period are meant, and leaves the rest to prune.cc.
#include "config/res.h"
#include "director/console/commands.h"
#include "director/console/purge/prune.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

#include <string>

namespace {

// A period that the operator enters becomes the resource's own until the next reload, for the director's prunings too.
bool confirm_setting(UAContext* ua, utime_t* setting, const char* name) {
    // Works on a copy, so the lock is not held while the operator is asked, and a refusal leaves
    // the resource as it was.
    utime_t period;
    {
        ResLockGuard lock;
        period = *setting;
    }
    if (!confirm_retention(ua, &period, name)) return false;
    ResLockGuard lock;
    *setting = period;
    return true;
}

// What both need: the client, and the pool when one is named. `of_pool` and `of_client` are the period in question.
bool choose_client_and_pool(UAContext* ua, const char* name, utime_t CLIENT::*of_client, utime_t POOL::*of_pool,
                            CLIENT** client, POOL** pool) {
    if (!is_named_resource_usable(ua, R_CLIENT) || !is_named_resource_usable(ua, R_POOL)) return false;
    *client = get_client_resource(ua);
    if (!*client) return false;
    *pool = nullptr;
    if (find_arg_with_value(ua, "pool") >= 0) {
        *pool = get_pool_resource(ua);
        if (!*pool) return false; // without it the whole client would be pruned
    }
    // The same choice as get_retention() in prune.cc, which reads the period again afterwards: the
    // two must agree, or the operator would confirm one period and the prune use another. With 0
    // in the pool and 2592000 in the client, the client's is asked for and changed; with 86400 in
    // the pool, the pool's is, and the client's stays.
    bool pool_decides = *pool && (*pool)->*of_pool > 0;
    return confirm_setting(ua, pool_decides ? &((*pool)->*of_pool) : &((*client)->*of_client), name);
}

// A volume's record has only the number of its pool, while access goes by name, hence the lookup.
// A pool that can't be read counts as forbidden.
bool may_use_pool(UAContext* ua, DBId_t PoolId) {
    POOL_DBR pool;
    pool.PoolId = PoolId;
    return db_get_pool_record(ua->jcr, ua->db, &pool) && acl_access_ok(ua, POOL_ACL, pool.Name);
}

// The conditions that the arguments add to the search for expired volumes. False: the console was told what is wrong.
bool build_volume_filter(UAContext* ua, std::string& filter) {
    if (int i = find_arg_with_value(ua, "pool"); i >= 0) {
        POOL_DBR pool;
        bstrncpy(pool.Name, ua->argv[i]);
        // Comes before the lookup, so a console without access gets the same answer whether or not
        // the pool exists.
        if (!acl_access_ok(ua, POOL_ACL, pool.Name)) {
            ua->error_msg("No access to Pool \"%s\"\n", pool.Name);
            return false;
        }
        if (!db_get_pool_record(ua->jcr, ua->db, &pool)) {
            ua->error_msg("%s", db_strerror(ua->db));
            return false;
        }
        filter += " AND PoolId = " + std::to_string(pool.PoolId) + " ";
    }
    if (int i = find_arg_with_value(ua, "mediatype"); i >= 0) {
        filter += std::string(" AND MediaType = '") + EscapedText(ua->jcr, ua->db, ua->argv[i]).c_str() + "' ";
    }
    if (int i = find_arg_with_value(ua, "limit"); i >= 0) {
        // Goes into the statement without quotes, so nothing but a number may pass. It must also
        // stay the last part, as SQL wants LIMIT behind the conditions: pool number 3 and limit=5
        // give "AND PoolId = 3" and then "LIMIT 5".
        if (!is_an_integer(ua->argv[i])) {
            ua->error_msg("Expecting limit argument as integer\n");
            return false;
        }
        filter += std::string(" LIMIT ") + ua->argv[i] + " ";
    }
    return true;
}

bool prune_expired_volumes(UAContext* ua) {
    std::string filter;
    if (!build_volume_filter(ua, filter)) return false;
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, runtime_format(expired_volumes[db_get_type_index(ua->db)]), filter.c_str());
    alist names(5);
    // Collects all names first, because the loop below sends its own statements over the same
    // catalog connection.
    if (!db_sql_query(ua->db, query.c_str(), db_string_list_handler, &names)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }
    for (const char* name : alist_items<char>(&names)) {
        MEDIA_DBR mr;
        bstrncpy(mr.VolumeName, name);
        if (!db_get_media_record(ua->jcr, ua->db, &mr)) {
            ua->error_msg("%s", db_strerror(ua->db));
            continue;
        }
        // Without a pool argument the search covers volumes of every pool, so each one is checked
        // here. Those skipped still count towards the limit, which the query has already applied.
        if (!may_use_pool(ua, mr.PoolId)) continue;
        std::string label = std::string("Volume \"") + name + "\"";
        auto retention = static_cast<utime_t>(mr.VolRetention);
        if (!confirm_retention(ua, &retention, label.c_str())) continue;
        // Changes only this copy of the record, from which get_prune_list_for_volume() works out
        // which jobs are old.
        mr.VolRetention = static_cast<uint64>(retention);
        prune_volume(ua, &mr);
    }
    return true;
}

bool prune_chosen_volume(UAContext* ua) {
    constexpr int ARCHIVED = 2;
    POOL_DBR pool;
    MEDIA_DBR mr;
    if (!select_pool_and_media_dbr(ua, &pool, &mr)) return false;
    // prune_volume() turns such a volume down too, but silently; here the console is told, before
    // it is asked for a period.
    if (mr.Enabled == ARCHIVED) {
        ua->error_msg("Cannot prune Volume \"%s\" because it is archived.\n", mr.VolumeName);
        return false;
    }
    auto retention = static_cast<utime_t>(mr.VolRetention);
    if (!confirm_retention(ua, &retention, "Volume")) return false;
    mr.VolRetention = static_cast<uint64>(retention);
    // False also comes back for a volume that is neither Full nor Used, so the result doesn't
    // decide whether the command succeeded.
    prune_volume(ua, &mr);
    return true;
}

} // namespace

int prunecmd(UAContext* ua, const char*) {
    // Indexes into the keywords below, so both must keep the same order.
    enum { FILES, JOBS, VOLUME, STATS };
    static const char* keywords[] = {"Files", "Jobs", "Volume", "Stats", nullptr};
    if (!open_new_client_db(ua)) return false;
    int item = find_arg_keyword(ua, keywords);
    if (item < 0) item = do_keyword_prompt(ua, "Choose item to prune", keywords);

    // Set only by choose_client_and_pool(); the && below keeps them from being read when it fails.
    CLIENT* client;
    POOL* pool;
    switch (item) {
    case FILES:
        return choose_client_and_pool(ua, "File", &CLIENT::fileretention, &POOL::fileretention, &client, &pool) &&
               prune_files(ua, client, pool);
    case JOBS:
        return choose_client_and_pool(ua, "Job", &CLIENT::jobretention, &POOL::jobretention, &client, &pool) &&
               prune_jobs(ua, client, pool, JT_BACKUP);
    case VOLUME: return find_arg(ua, "expired") >= 0 ? prune_expired_volumes(ua) : prune_chosen_volume(ua);
    case STATS: {
        auto* director = reinterpret_cast<DIRECTOR*>(GetNextRes(R_DIRECTOR, nullptr));
        utime_t retention = director->statisticsretention;
        // A period of 0 ends the command before any question. Unlike the periods for files and
        // jobs, one entered here holds for this run only, since the director's resource is not
        // written.
        return retention != 0 && confirm_retention(ua, &retention, "Statistics") && prune_stats(ua, retention);
    }
    default: return true; // the operator chose nothing
    }
}
