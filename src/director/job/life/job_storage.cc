// Which pool and which storages a job uses: the choices of its Job, of its Pool, and what a Run line or a request puts
// in their place. Every choice keeps a text that says where it came from.
#include "director/console/console.h"
#include "director/job/jobs.h"
#include "lib/messages/report.h"

// --- Pools ----------------------------------------------------------------------------------------------------------

void apply_pool_overrides(DirJcr* jcr) {
    struct LevelPool {
        POOL* pool;
        bool overridden;
        const char* run_source;
        const char* job_source;
    } choice = {};
    // Only these three levels have a pool of their own. Any other leaves choice.pool null, and the
    // pool set earlier then stands unless the rule below sends the job back to its Job's pool.
    switch (jcr->getJobLevel()) {
    case L_FULL:
        choice = {jcr->full_pool, jcr->run_full_pool_override, "Run FullPool override", "Job FullPool override"};
        break;
    case L_INCREMENTAL:
        choice = {jcr->inc_pool, jcr->run_inc_pool_override, "Run IncPool override", "Job IncPool override"};
        break;
    case L_DIFFERENTIAL:
        choice = {jcr->diff_pool, jcr->run_diff_pool_override, "Run DiffPool override", "Job DiffPool override"};
        break;
    }
    if (jcr->run_pool_override) pm_strcpy(jcr->pool_source, "Run Pool override");
    // Suppose only incrementals have their own pool and a job was raised from incremental to full:
    // jcr->pool may still be the incremental pool from an earlier call, so the Job's pool is put
    // back. A pool from the Run line is left alone.
    if (!choice.pool && !jcr->run_pool_override && (jcr->full_pool || jcr->inc_pool || jcr->diff_pool)) {
        choice = {jcr->job->pool, false, "", "Job resource"}; // another level may have had its own before
    }
    if (!choice.pool) return;
    jcr->pool = choice.pool;
    pm_strcpy(jcr->pool_source, choice.overridden ? choice.run_source : choice.job_source);
    if (jcr->pool->catalog && !jcr->db) { // the job stays in the catalog that has its row
        jcr->catalog = jcr->pool->catalog;
        pm_strcpy(jcr->catalog_source, "Pool resource");
    }
}

// The overrides come first, since jr.PoolId and rpool are taken from the pool they leave in
// jcr->pool. False means that the job must not go on: it is a duplicate, it was canceled, or its
// pool has no row.
bool read_own_pool(DirJcr* jcr) {
    apply_pool_overrides(jcr);
    if (!allow_duplicate_job(jcr) || jcr->is_job_canceled()) return false;
    jcr->jr.PoolId = get_or_create_pool_record(jcr, jcr->pool->hdr.name);
    if (jcr->jr.PoolId == 0) {
        Jmsg(jcr, M_FATAL, 0, "Could not get or create a Pool record.\n");
        return false;
    }
    jcr->rpool = jcr->pool;
    if (!jcr->rpool_source) jcr->rpool_source = get_pool_memory(PM_MESSAGE);
    pm_strcpy(jcr->rpool_source, jcr->pool_source);
    return true;
}

void apply_pool_storage(DirJcr* jcr) {
    if (jcr->pool->storage && !jcr->run_storage_override) copy_wstorage(jcr, jcr->pool->storage, "Pool resource");
}

// Replaces the write storages by those of next_pool; on false they are untouched. `pool` serves
// only for the message, and `ua` may be null, in which case a missing next pool is reported to the
// job.
bool set_mac_wstorage(UAContext* ua, DirJcr* jcr, POOL* pool, POOL* next_pool, const char* source) {
    if (!next_pool) {
        if (ua) {
            ua->error_msg("No Next Pool specification found in Pool \"%s\".\n", pool->hdr.name);
        } else {
            Jmsg(jcr, M_FATAL, 0, "No Next Pool specification found in Pool \"%s\".\n", pool->hdr.name);
        }
        return false;
    }
    if (!next_pool->storage || next_pool->storage->empty()) {
        Jmsg(jcr, M_FATAL, 0, "No Storage specification found in Next Pool \"%s\".\n", next_pool->hdr.name);
        return false;
    }
    copy_wstorage(jcr, next_pool->storage, source);
    return true;
}

// Turns the next pool into the pool the job writes to. The Run line wins, then the Job, then
// original_pool; with a Run override next_pool is expected to be set already and is left alone.
// jcr->pool changes only on success and names the former pool until then.
bool apply_wstorage_overrides(DirJcr* jcr, POOL* original_pool) {
    const char* source;
    const char* storage_source;
    if (jcr->run_next_pool_override) {
        source = storage_source = "Run NextPool override";
    } else if (jcr->job->nextpool) {
        jcr->next_pool = jcr->job->nextpool;
        source = storage_source = "Job's NextPool resource";
    } else {
        jcr->next_pool = original_pool->nextpool;
        source = "Job Pool's NextPool resource";
        storage_source = "Pool's NextPool resource";
    }
    pm_strcpy(jcr->next_pool_source, source);
    pm_strcpy(jcr->pool_source, source);
    // Without a next pool this step is skipped, and set_mac_wstorage reports the lack and returns
    // false.
    if (jcr->next_pool) {
        jcr->jr.PoolId = get_or_create_pool_record(jcr, jcr->next_pool->hdr.name);
        if (jcr->jr.PoolId == 0) return false;
    }
    if (!set_mac_wstorage(nullptr, jcr, original_pool, jcr->next_pool, storage_source)) return false;
    jcr->pool = jcr->next_pool;
    pm_strcpy(jcr->pool_source, storage_source);
    return true;
}

// --- Storages -------------------------------------------------------------------------------------------------------

USTORE::USTORE() : store(nullptr), store_source(get_pool_memory(PM_MESSAGE)) {
    *store_source = 0;
}

USTORE::~USTORE() {
    free_pool_memory(store_source);
}

// The first source that has a storage wins: the Run's pool, the Run's storage, the Job's pool, the
// Job. A Run pool with an empty list thus falls through to the next source. If none has a storage,
// `choice` stays as it was, which is null in a fresh USTORE, and set_storage ignores that.
void get_job_storage(USTORE* choice, JOB* job, RUN* run) {
    auto take = [choice](STORE* store, const char* source) {
        choice->store = store;
        pm_strcpy(choice->store_source, source);
    };
    auto first = [](const alist* list) { return list ? static_cast<STORE*>(list->get(0)) : nullptr; };
    if (run && run->pool && first(run->pool->storage)) {
        take(first(run->pool->storage), "Run pool override");
    } else if (run && run->storage) {
        take(run->storage, "Run storage override");
    } else if (job->pool && first(job->pool->storage)) {
        take(first(job->pool->storage), "Pool resource");
    } else if (first(job->storage)) {
        take(first(job->storage), "Job resource");
    }
}

namespace {

// The candidates of one direction, the one selected, and where they came from.
struct Direction {
    // These are references into the job record, so the functions below change the record itself; a
    // Direction must not outlive it.
    alist*& candidates;
    STORE*& selected;
    POOLMEM*& source;
};

Direction reading(DirJcr* jcr) {
    return {jcr->rstorage, jcr->rstore, jcr->rstore_source};
}
Direction writing(DirJcr* jcr) {
    return {jcr->wstorage, jcr->wstore, jcr->wstore_source};
}

// The source text stays, for set_source to write over or dird_free_jcr to free.
void clear(Direction direction) {
    delete direction.candidates;
    direction.candidates = nullptr;
    direction.selected = nullptr;
}

void set_source(Direction direction, const char* source) {
    if (!direction.source) direction.source = get_pool_memory(PM_MESSAGE);
    pm_strcpy(direction.source, source);
}

// A null list changes nothing. Otherwise the first storage becomes the selected one, and the
// record gets a list of its own with the same STORE pointers, so clear can delete that list
// without touching the one in the resource.
void copy_storage(Direction direction, alist* storage, const char* source) {
    if (!storage) return;
    auto* candidates = new alist(10, false); // `storage` may be the list that is replaced
    for (auto* store : items_of<STORE>(storage)) {
        candidates->append(store);
    }
    clear(direction);
    direction.candidates = candidates;
    direction.selected = static_cast<STORE*>(candidates->get(0));
    set_source(direction, source);
}

// One explicit choice replaces the whole list, so no other candidate is left. A USTORE without a
// store leaves everything as it was.
void set_storage(Direction direction, const USTORE* choice) {
    if (!choice->store) return;
    clear(direction);
    direction.candidates = new alist(10, false);
    direction.candidates->append(choice->store);
    direction.selected = choice->store;
    set_source(direction, choice->store_source);
}

} // namespace

void copy_rstorage(DirJcr* jcr, alist* storage, const char* source) {
    copy_storage(reading(jcr), storage, source);
}
void copy_wstorage(DirJcr* jcr, alist* storage, const char* source) {
    copy_storage(writing(jcr), storage, source);
}
void copy_rwstorage(DirJcr* jcr, alist* storage, const char* source) {
    if (jcr->JobReads()) copy_rstorage(jcr, storage, source);
    copy_wstorage(jcr, storage, source);
}

void set_rstorage(DirJcr* jcr, USTORE* store) {
    set_storage(reading(jcr), store);
}
void set_wstorage(DirJcr* jcr, USTORE* store) {
    set_storage(writing(jcr), store);
}
void set_rwstorage(DirJcr* jcr, USTORE* store) {
    if (!store) {
        Jmsg(jcr, M_FATAL, 0, "No storage specified.\n");
        return;
    }
    if (jcr->JobReads()) set_rstorage(jcr, store);
    set_wstorage(jcr, store);
}

void free_rstorage(DirJcr* jcr) {
    clear(reading(jcr));
}
void free_wstorage(DirJcr* jcr) {
    clear(writing(jcr));
}
void free_rwstorage(DirJcr* jcr) {
    free_rstorage(jcr);
    free_wstorage(jcr);
}
