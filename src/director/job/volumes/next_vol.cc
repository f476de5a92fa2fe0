// Chooses the volume that a job writes next: one that may be appended to, else a recycled, a purged or a pruned one,
// one from the scratch pool, one that is left over or a new one, or as the last resort the pool's oldest. Also decides when a
// volume has reached a limit, and whether one that the storage daemon holds may still be written.
//
// The catalog is locked for a search, but not while volumes are pruned, so messages are queued here, and delivered by those who asked.
#include "applog/clog.h"
#include "director/console/console.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "director/job/volumes/pruning_session.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

#include <atomic>
#include <cstring>
#include <ctime>
#include <mutex>
#include <optional>

namespace {

constexpr int MAX_CLOSED_VOLUMES = 200; // in one search
constexpr int NAMES_TO_TRY = 99;
constexpr utime_t RETENTION_GRACE = 60;
constexpr uint64 SMALL_VOLUME = 1 << 20; // it may make less room than a block needs
constexpr utime_t ONE_DAY = 20 * 3600;   // names of hours or weekdays come again later

// One job at a time takes a volume out of the scratch pool or names a new one, whatever its catalog connection.
pthread_mutex_t new_volumes = PTHREAD_MUTEX_INITIALIZER;

// One job at a time purges the oldest volume, or each of them would take one.
std::mutex purges_for_space;

bool has_status(const MEDIA_DBR* mr, const char* status) {
    return strcmp(mr->VolStatus, status) == 0;
}

// The first volume of the status that will do. Otherwise the record is as it was.
template<class WillDo>
bool find_volume(DirJcr* jcr, bool InChanger, MEDIA_DBR* mr, const char* status, WillDo will_do) {
    bstrncpy(mr->VolStatus, status);
    const MEDIA_DBR wanted = *mr;
    for (int item = 1; db_find_next_volume(jcr, jcr->db, item, InChanger, mr); item++) {
        if (will_do()) return true;
        *mr = wanted;
    }
    return false;
}

} // namespace

bool is_left_over(const MEDIA_DBR* mr) {
    return mr->FirstWritten != 0 && mr->LastWritten == 0 &&
           (mr->VolErrors > 0 || (has_status(mr, "Used") && mr->VolBytes > 0));
}

void set_storageid_in_mr(STORE* store, MEDIA_DBR* mr) {
    if (store) mr->StorageId = static_cast<DBId_t>(store->StorageId);
}

// --- Limits ---------------------------------------------------------------------------------------------------------

bool has_volume_expired(DirJcr* jcr, MEDIA_DBR* mr) {
    if (!has_status(mr, "Append") || mr->VolJobs == 0) return false;
    std::string reason;
    const auto look_at = [&](const char* what, uint64 value, uint64 limit, const char* unit = "") {
        char number[EDIT_BUFFER_SIZE];
        if (!reason.empty() || limit == 0 || value < limit) return;
        reason = std::string(what) + "=" + edit_uint64_with_commas(limit, number) + unit + " exceeded";
    };
    look_at("Max Volume bytes", mr->VolBytes, mr->MaxVolBytes);
    const char* status = reason.empty() ? "Used" : "Full";
    if (reason.empty() && mr->VolBytes > 0 && jcr->pool && jcr->pool->usevolumeonce) reason = "Volume used once";
    look_at("Max Volume jobs", mr->VolJobs, mr->MaxVolJobs);
    look_at("Max Volume files", mr->VolFiles, mr->MaxVolFiles);
    // Minutes of a day early, or the next night's first jobs get it and it's closed under them.
    const uint64 age = std::abs(time(nullptr) - mr->FirstWritten) + mr->VolUseDuration / 100;
    look_at("Max configured use duration", age, mr->VolUseDuration, " sec.");
    if (reason.empty()) return false;
    Qmsg(jcr, M_INFO, 0, "%s. Marking Volume \"%s\" as %s.\n", reason.c_str(), mr->VolumeName, status);
    bstrncpy(mr->VolStatus, status);
    POOL_MEM update(PM_MESSAGE); // of the status alone: jobs may still be writing the volume
    Mmsg(update, "UPDATE Media SET VolStatus='%s' WHERE MediaId=%u AND VolStatus='Append'", status, mr->MediaId);
    if (!db_sql_query(jcr->db, update.c_str())) {
        Qmsg(jcr, M_ERROR, 0, "Catalog error updating volume \"%s\". ERR=%s", mr->VolumeName, db_strerror(jcr->db));
    }
    return true;
}

// --- Recycling ------------------------------------------------------------------------------------------------------

// One statement, and only for a volume that is still purged: of several jobs that have found it, one gets it. VolBytes=0 would
// mean that it has no label.
bool recycle_volume(DirJcr* jcr, MEDIA_DBR* mr) {
    CatalogLock lock(jcr->db);
    POOL_MEM update(PM_MESSAGE);
    Mmsg(update,
         "UPDATE Media SET VolStatus='Recycle',RecycleCount=RecycleCount+1,VolJobs=0,VolFiles=0,VolBlocks=0,"
         "VolErrors=0,VolBytes=1,FirstWritten=NULL,LastWritten=NULL WHERE MediaId=%u AND VolStatus='Purged'",
         mr->MediaId);
    return UPDATE_DB(jcr, jcr->db, update.c_str()) && db_get_media_record(jcr, jcr->db, mr);
}

bool find_recycled_volume(DirJcr* jcr, bool InChanger, MEDIA_DBR* mr, STORE* store, bool unused) {
    LOGMSG(AL_INFO, "find_recycled_volume");
    set_storageid_in_mr(store, mr);
    const auto will_do = [&] { return !unused || !is_volume_in_use(jcr, mr, false); };
    if (!find_volume(jcr, InChanger, mr, "Recycle", will_do)) return false;
    note_volume_of_job(jcr, mr);
    LOGMSG(AL_INFO, "Find_next_vol MediaId=%u", mr->MediaId);
    return true;
}

bool recycle_oldest_purged_volume(DirJcr* jcr, bool InChanger, MEDIA_DBR* mr, STORE* store) {
    LOGMSG(AL_INFO, "recycle_oldest_purged_volume");
    set_storageid_in_mr(store, mr);
    const auto will_do = [&] { return !is_volume_in_use(jcr, mr, true) && recycle_volume(jcr, mr); };
    if (!find_volume(jcr, InChanger, mr, "Purged", will_do)) {
        LOGMSG(AL_INFO, "return 0  recycle_oldest_purged_volume end");
        return false;
    }
    Qmsg(jcr, M_INFO, 0, "Recycled volume \"%s\"\n", mr->VolumeName);
    LOGMSG(AL_INFO, "Recycled volume \"%s\"", mr->VolumeName);
    LOGMSG(AL_INFO, "return 1  recycle_oldest_purged_volume Vol=%s", mr->VolumeName);
    return true;
}

// --- Scratch pool ---------------------------------------------------------------------------------------------------

bool get_scratch_volume(DirJcr* jcr, bool InChanger, MEDIA_DBR* mr, STORE* store) {
    CatalogLock lock(jcr->db);
    MutexGuard guard(new_volumes);
    POOL_DBR scratch;
    scratch.PoolId = mr->ScratchPoolId;
    bstrncpy(scratch.Name, "Scratch");
    if (!db_get_pool_record(jcr, jcr->db, &scratch)) return false;

    MEDIA_DBR found;
    found.PoolId = scratch.PoolId;
    bstrncpy(found.MediaType, mr->MediaType);
    set_storageid_in_mr(store, &found);
    if (!find_volume(jcr, InChanger, &found, "Append", [] { return true; }) &&
        !find_recycled_volume(jcr, InChanger, &found, store) &&
        !recycle_oldest_purged_volume(jcr, InChanger, &found, store)) {
        return false;
    }

    POOL_DBR pool;
    bstrncpy(pool.Name, jcr->pool->hdr.name);
    if (!db_get_pool_numvols(jcr, jcr->db, &pool)) {
        Qmsg(jcr, M_WARNING, 0, "Unable to get Pool record: ERR=%s\n", db_strerror(jcr->db));
        return false;
    }
    if (pool.MaxVols > 0 && pool.NumVols >= pool.MaxVols) {
        Qmsg(jcr, M_WARNING, 0, "Unable add Scratch Volume, Pool \"%s\" full MaxVols=%d\n", pool.Name, pool.MaxVols);
        return false;
    }

    *mr = found;
    set_storageid_in_mr(store, mr);
    set_pool_dbr_defaults_in_media_dbr(mr, &pool);
    bstrncpy(mr->VolStatus, found.VolStatus);
    if (found.RecyclePoolId != 0) mr->RecyclePoolId = found.RecyclePoolId;
    mr->MaxVolBytes = found.MaxVolBytes;
    if (!db_update_media_record(jcr, jcr->db, mr)) {
        Qmsg(jcr, M_WARNING, 0, "Failed to move Scratch Volume. ERR=%s\n", db_strerror(jcr->db));
        return false;
    }
    for (POOL_DBR* changed : {&pool, &scratch}) db_get_pool_numvols(jcr, jcr->db, changed);
    Qmsg(jcr, M_INFO, 0, "Using Volume \"%s\" from 'Scratch' pool.\n", mr->VolumeName);
    return true;
}

// --- New volumes ----------------------------------------------------------------------------------------------------

namespace {

// The text with the next free number behind it.
bool name_by_number(DirJcr* jcr, MEDIA_DBR* mr, const POOL_DBR& pool, const std::string& text) {
    uint32_t base = 0;
    if (!db_sql_query(jcr->db, "SELECT MAX(MediaId) FROM Media", db_int_handler, &base)) {
        Qmsg(jcr, M_WARNING, 0, "SQL failed, but ignored. ERR=%s\n", db_strerror(jcr->db));
        base = pool.NumVols + 1;
    }
    for (uint32_t number = base + 1; number <= base + NAMES_TO_TRY; number++) {
        MEDIA_DBR existing;
        bsnprintf(existing.VolumeName, sizeof(existing.VolumeName), "%s%04d", text.c_str(), number);
        bstrncpy(mr->VolumeName, existing.VolumeName);
        if (!db_get_media_record(jcr, jcr->db, &existing)) return true;
        Qmsg(jcr, M_WARNING, 0, "Wanted to create Volume \"%s\", but it already exists. Trying again.\n",
             mr->VolumeName);
    }
    Qmsg(jcr, M_ERROR, 0, "Too many failures. Giving up creating Volume name.\n");
    return false;
}

bool name_by_expression(DirJcr* jcr, MEDIA_DBR* mr, const POOL_DBR& pool) {
    POOL_MEM name(PM_FNAME);
    jcr->NumVols = pool.NumVols;
    if (!variable_expansion(jcr, pool.LabelFormat, name.addr())) return false;
    bstrncpy(mr->VolumeName, name.c_str());
    if (!is_volume_name_legal(nullptr, mr->VolumeName)) {
        Qmsg(jcr, M_ERROR, 0, "Illegal character in Volume name \"%s\"\n", mr->VolumeName);
        return false;
    }
    MEDIA_DBR existing;
    bstrncpy(existing.VolumeName, mr->VolumeName);
    if (!db_get_media_record(jcr, jcr->db, &existing)) return true;
    // Where the oldest volume is given up for a new one, names that come again, such as those of weekdays, may be what limits
    // their number.
    const bool comes_again = existing.RecycleCount > 0 || time(nullptr) - existing.FirstWritten > ONE_DAY;
    return (jcr->pool->purgeoldestvolume && existing.FirstWritten != 0 && comes_again) ||
           name_by_number(jcr, mr, pool, std::string(mr->VolumeName) + "-");
}

bool name_volume(DirJcr* jcr, MEDIA_DBR* mr, const POOL_DBR& pool) {
    pm_strcpy(jcr->VolumeName, "");
    generate_plugin_event(jcr, DIR_EVENT_NEW_VOLUME);
    if (*jcr->VolumeName && is_volume_name_legal(nullptr, jcr->VolumeName)) {
        bstrncpy(mr->VolumeName, jcr->VolumeName);
        return true;
    }
    if (!*pool.LabelFormat || *pool.LabelFormat == '*') return false;
    return is_volume_name_legal(nullptr, pool.LabelFormat) ? name_by_number(jcr, mr, pool, pool.LabelFormat)
                                                           : name_by_expression(jcr, mr, pool);
}

} // namespace

bool newVolume(DirJcr* jcr, MEDIA_DBR* mr, STORE* store) {
    CatalogLock lock(jcr->db);
    MutexGuard guard(new_volumes);
    POOL_DBR pool;
    pool.PoolId = mr->PoolId;
    if (!db_get_pool_numvols(jcr, jcr->db, &pool)) return false;
    if (pool.MaxVols > 0 && pool.NumVols >= pool.MaxVols) return false;

    *mr = {};
    set_pool_dbr_defaults_in_media_dbr(mr, &pool);
    bstrncpy(mr->MediaType, store->mediatype);
    if (!name_volume(jcr, mr, pool)) return false;
    mr->Enabled = 1;
    pool.NumVols++;
    set_storageid_in_mr(store, mr);
    if (!db_create_media_record(jcr, jcr->db, mr) || !db_update_pool_record(jcr, jcr->db, &pool)) {
        Qmsg(jcr, M_ERROR, 0, "%s", db_strerror(jcr->db));
        return false;
    }
    Qmsg(jcr, M_INFO, 0, "Created new Volume=\"%s\", Pool=\"%s\", MediaType=\"%s\" in catalog.\n", mr->VolumeName,
         pool.Name, mr->MediaType);
    return true;
}

// --- Next volume ----------------------------------------------------------------------------------------------------

namespace {

struct Search {
    CatalogLock& lock; // on the job's handle
    DirJcr* jcr;
    STORE* store;
    const MEDIA_DBR wanted; // every step begins with it, since what is found replaces the record
    MEDIA_DBR last;         // what the job was given to write to before
    MEDIA_DBR ended;        // the one before those that it is offered in a row, as each is in use
    int index;
    bool create;
    bool prune;
    bool also_needed = false; // whether what the last backup of a Job builds on may be freed

    void log(const char* step, bool found, bool in_changer, const MEDIA_DBR* mr) const {
        LOGMSG(AL_INFO, "after %s ok=%d index=%d InChanger=%d Vstat=%s\n", step, found, index, in_changer,
               mr->VolStatus);
    }
};

bool find_existing(const Search& s, bool in_changer, MEDIA_DBR* mr) {
    *mr = s.wanted;
    int index = s.index;
    const auto will_do = [&] { return !is_left_over(mr) && --index == 0; };
    if (find_volume(s.jcr, in_changer, mr, "Append", will_do)) return true;
    s.log("find_next_vol", false, in_changer, mr);

    // The storage daemon asks for a second volume when the first is in use on another device.
    bool found = find_recycled_volume(s.jcr, in_changer, mr, s.store, s.index > 1);
    LOGMSG(AL_INFO, "find_recycled_volume ok=%d FW=%lld\n", found, mr->FirstWritten);
    if (found || recycle_oldest_purged_volume(s.jcr, in_changer, mr, s.store)) return true;
    for (bool freed = s.prune; freed;) { // another job may be faster to take what was freed
        LOGMSG(AL_INFO, "Call prune_volumes.");
        *mr = s.wanted;
        {
            CatalogPause others_go_on(s.lock); // many volumes may be pruned before one is free
            prune_volumes(s.jcr, in_changer, mr, s.store, s.also_needed);
        }
        freed = mr->MediaId != 0;
        if (recycle_oldest_purged_volume(s.jcr, in_changer, mr, s.store)) return true;
    }
    *mr = s.wanted;
    if (!s.create) return false;
    s.log("prune volumes_vol", false, in_changer, mr);
    found = get_scratch_volume(s.jcr, in_changer, mr, s.store);
    s.log("get scratch volume", found, in_changer, mr);
    return found;
}

// The pool's volume that was written longest ago and that no running job works on: of those that are left over, or of the
// others that may be recycled. One without a byte in the catalog may hold data of a lost one: no job frees it.
bool find_oldest(const Search& s, bool left_over, MEDIA_DBR* mr) {
    EscapedText media_type(s.jcr, s.jcr->db, s.wanted.MediaType);
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query,
         "SELECT MediaId FROM Media WHERE PoolId=%u AND StorageId=%u AND MediaType='%s' AND Enabled=1 AND VolStatus IN "
         "('Full','Recycle','Purged','Used','Append') AND %s%s %s",
         s.wanted.PoolId, s.wanted.StorageId, media_type.c_str(),
         left_over ? "LastWritten IS NULL" : "LastWritten IS NOT NULL AND VolBytes>0 AND Recycle=1",
         s.store->autochanger ? " AND InChanger=1" : "", oldest_volume_first);
    dbid_list volumes;
    if (!db_get_query_dbids(s.jcr, s.jcr->db, query, volumes)) return false;
    for (int i = 0; i < volumes.num_ids; i++) {
        *mr = {};
        mr->MediaId = volumes.ids[i];
        // Only a job that asks for a second volume has no use for the one that it has left over itself.
        if (db_get_media_record(s.jcr, s.jcr->db, mr) && is_left_over(mr) == left_over &&
            !is_volume_in_use(s.jcr, mr, left_over && s.index == 1)) {
            return true;
        }
    }
    return false;
}

// The next job writes behind whatever the volume holds: that may be more than the catalog knows. No limit closes it before.
bool reopen(DirJcr* jcr, MEDIA_DBR* mr) {
    POOL_MEM update(PM_MESSAGE);
    Mmsg(update,
         "UPDATE Media SET VolStatus='Append',VolJobs=0,VolErrors=0,FirstWritten=NULL WHERE MediaId=%u AND "
         "VolStatus='%s'",
         mr->MediaId, mr->VolStatus);
    return UPDATE_DB(jcr, jcr->db, update.c_str()) && db_get_media_record(jcr, jcr->db, mr);
}

// One that is left over or a new one.
bool take_empty(const Search& s, MEDIA_DBR* mr) {
    const MEDIA_DBR& ended = s.ended;
    const bool is_damaged = has_status(&ended, "Error"); // as many may be by one power cut: then a new one comes first
    const bool had_no_room = !is_damaged && ended.VolErrors > 0; // nor has the next one, but one that is freed may
    const bool may_purge =
        s.jcr->pool->purgeoldestvolume && (is_left_over(&ended) || ended.MediaId == s.jcr->purged_MediaId);
    if (had_no_room && (may_purge || !s.also_needed)) return false;
    for (bool is_new : {is_damaged, !is_damaged}) {
        *mr = s.wanted;
        if (is_new ? newVolume(s.jcr, mr, s.store) : find_oldest(s, true, mr) && reopen(s.jcr, mr)) return true;
    }
    return false;
}

// The last resort, for pools that allow it.
bool take_oldest(const Search& s, MEDIA_DBR* mr) {
    const POOL* pool = s.jcr->pool;
    LOGMSG(AL_INFO, "No next volume found. PurgeOldest=%d\n RecyleOldest=%d", pool->purgeoldestvolume,
           pool->recycleoldestvolume);
    if (!pool->purgeoldestvolume && !pool->recycleoldestvolume) return false;
    const bool whole = s.create && pool->purgeoldestvolume;
    *mr = s.ended.MediaId == s.jcr->purged_MediaId ? s.ended : s.last; // others may have been offered since
    if (whole && mr->MediaId == s.jcr->purged_MediaId && mr->PoolId == s.wanted.PoolId && mr->Enabled == 1) {
        // The disk or the drive is to blame when a fault ended it long before it held as much as it had, and may be when it
        // couldn't even be read: others would be given up for nothing.
        if (mr->VolErrors > 0 && mr->VolBytes < s.jcr->purged_bytes / 2) {
            if (has_status(mr, "Error")) return false;
            if (s.jcr->purged_bytes > SMALL_VOLUME) return reopen(s.jcr, mr);
        }
        if (has_status(mr, "Recycle") && !is_volume_in_use(s.jcr, mr, true)) return false;
    }
    bool found = find_oldest(s, false, mr);
    LOGMSG(AL_INFO, "Find oldest=%d Volume", found);
    if (!found || !s.prune) return found;

    LOGMSG(AL_INFO, "Try purge Volume.");
    if (!whole && !pool->recycleoldestvolume) return true;
    const char* what = whole ? "Purging" : "Pruning";
    Qmsg(s.jcr, M_INFO, 0, "%s oldest volume \"%s\"\n", what, mr->VolumeName);
    LOGMSG(AL_INFO, "%s oldest volume \"%s\"", what, mr->VolumeName);
    bool purged;
    const uint64 room = mr->VolBytes;
    const DBId_t held = s.jcr->MediaId;
    {
        // Its files may be millions, so others go on. One that may be appended to could be given to them meanwhile.
        std::optional<CatalogPause> others_go_on;
        if (!has_status(mr, "Append")) {
            std::atomic_ref(s.jcr->MediaId).store(mr->MediaId); // nobody else takes it
            others_go_on.emplace(s.lock);
        }
        PruningSession ua(s.jcr);
        mr->RecyclePoolId = 0; // it stays for this job
        purged = free_volume(s.jcr, ua, mr, true, whole);
    }
    std::atomic_ref(s.jcr->MediaId).store(held);
    const bool recycled = purged && recycle_volume(s.jcr, mr);
    LOGMSG(AL_INFO, "Recycle after purge oldest=%d", recycled);
    if (whole && recycled) {
        s.jcr->purged_MediaId = mr->MediaId;
        s.jcr->purged_bytes = room;
    }
    return recycled;
}

} // namespace

bool find_next_volume_for_append(DirJcr* jcr, MEDIA_DBR* mr, int index, bool create, bool prune) {
    STORE* store = jcr->wstore;
    if (!store) return false; // the job only reads
    bstrncpy(mr->MediaType, store->mediatype);
    set_storageid_in_mr(store, mr);
    LOGMSG(AL_INFO, "find_next_vol_for_append: JobId=%u PoolId=%d, MediaType=%s index=%d create=%d prune=%d\n",
           jcr->JobId.get(), static_cast<int>(mr->PoolId), mr->MediaType, index, create, prune);

    CatalogLock lock(jcr->db);
    if (index == 1) jcr->ended_MediaId = jcr->written_MediaId;
    Search search{lock, jcr, store, *mr, {}, {}, index, create, prune};
    search.last.MediaId = jcr->written_MediaId;
    search.ended.MediaId = jcr->ended_MediaId;
    for (MEDIA_DBR* volume : {&search.last, &search.ended}) {
        if (volume->MediaId != 0) db_get_media_record(jcr, jcr->db, volume);
    }
    bool in_changer = store->autochanger;
    bool found;
    for (int closed = 0;;) {
        found = find_existing(search, in_changer, mr);
        if (!found && create && !in_changer) found = take_empty(search, mr);
        // What is needed goes last, but before a tape that isn't in the library: the night would wait for it.
        if (!found && create && !search.also_needed) {
            search.also_needed = true;
            continue;
        }
        if (!found && in_changer) {
            in_changer = search.also_needed = false;
            continue;
        }
        if (!found) {
            const bool may_purge = create && (jcr->pool->purgeoldestvolume || jcr->pool->recycleoldestvolume);
            std::unique_lock turn(purges_for_space, std::defer_lock);
            if (may_purge && !turn.try_lock()) {
                CatalogPause others_go_on(lock);
                std::lock_guard end_of_purge(purges_for_space);
                in_changer = store->autochanger;
                continue; // what was freed may do for this job, too
            }
            found = take_oldest(search, mr);
        }
        LOGMSG(AL_INFO, "VolJobs=%d FirstWritten=%d\n", static_cast<int>(mr->VolJobs),
               static_cast<int>(mr->FirstWritten));
        if (!found || !has_volume_expired(jcr, mr)) break;
        if (++closed > MAX_CLOSED_VOLUMES) {
            Qmsg(jcr, M_ERROR, 0, "We seem to be looping trying to find the next volume. I give up.\n");
            LOGMSG(AL_INFO, "We seem to be looping trying to find the next volume. I give up.\n");
            break;
        }
    }
    if (found) note_volume_of_job(jcr, mr);
    LOGMSG(AL_INFO, "return ok=%d find_next_vol\n", found);
    return found;
}

// --- The volume that the storage daemon holds -----------------------------------------------------------------------

void check_if_volume_valid_or_recyclable(DirJcr* jcr, MEDIA_DBR* mr, const char** reason) {
    has_volume_expired(jcr, mr);
    *reason = nullptr;
    if (has_status(mr, "Append") || has_status(mr, "Recycle")) return;
    const bool was_purged = has_status(mr, "Purged");
    if (!was_purged) {
        *reason = mr->Recycle ? "but should be Append, Purged or Recycle" : "volume has recycling disabled";
        bool expired = time(nullptr) > mr->LastWritten + static_cast<utime_t>(mr->VolRetention) - RETENTION_GRACE;
        bool is_closed = has_status(mr, "Full") || has_status(mr, "Used");
        if (!mr->Recycle || !expired || !jcr->pool->recyclecurrentvolume || !is_closed) return;
        *reason = "but should be Append, Purged or Recycle (cannot automatically recycle current volume, as it still "
                  "contains unpruned data or the Volume Retention time has not expired.)";
        mr->RecyclePoolId = 0; // it stays for this job
        if (!free_volume(jcr, PruningSession(jcr), mr, true)) return;
    }
    *reason = was_purged ? "and recycling of current volume failed"
                         : "but should be Append, Purged or Recycle (recycling of the current volume failed)";
    if (is_volume_in_use(jcr, mr, true) || !recycle_volume(jcr, mr)) return;
    Qmsg(jcr, M_INFO, 0, "Recycled current volume \"%s\"\n", mr->VolumeName);
    *reason = nullptr;
}
