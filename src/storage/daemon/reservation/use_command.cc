// The director's request for a device: "use storage=" with its "use device=" lines. The search goes through passes that
// grow less and less particular, and begins anew whenever a device is released, until one is found or the job ends.
#include <cstring>

#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/text/scan.h"
#include "storage/daemon/commands.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/storage.h"

// --- The request ----------------------------------------------------------------------------------------------------

void free_stores(alist*& stores) {
    for (REQSTORE* store : items_of<REQSTORE>(stores)) {
        delete store->device_names;
        bfree(store);
    }
    delete stores;
    stores = nullptr;
}

namespace {

struct Request {
    alist* append_stores = new alist(10, false);
    alist* read_stores = new alist(10, false);
    bool append = false; // of the last line; it decides for which side a device is searched
    POOL_MEM line;       // the last one, with its blanks: the answer quotes it
    char device_name[MAX_NAME_LENGTH] = "";

    Request() = default;
    Request(const Request&) = delete;
    Request& operator=(const Request&) = delete;
    ~Request() {
        free_stores(append_stores);
        free_stores(read_stores);
    }
};

} // namespace

static bool read_storage_line(const char* line, Request& request) {
    char name[MAX_NAME_LENGTH], media_type[MAX_NAME_LENGTH], pool_name[MAX_NAME_LENGTH], pool_type[MAX_NAME_LENGTH];
    int32_t append, copy, stripe;
    if (bsscanf(line,
                "use storage=%127s media_type=%127s pool_name=%127s pool_type=%127s append=%d copy=%d stripe=%d\n",
                name, media_type, pool_name, pool_type, &append, &copy, &stripe) != 7) {
        return false;
    }
    for (char* text : {name, media_type, pool_name, pool_type}) unbash_spaces(text);
    auto* store = static_cast<REQSTORE*>(bcalloc(1, sizeof(REQSTORE)));
    store->device_names = new alist(10, true);
    store->append = request.append = append != 0;
    bstrncpy(store->name, name);
    bstrncpy(store->media_type, media_type);
    bstrncpy(store->pool_name, pool_name);
    bstrncpy(store->pool_type, pool_type);
    (request.append ? request.append_stores : request.read_stores)->append(store);
    return true;
}

// The next line of the director, also kept in the request. False: a signal came instead, or the connection is gone.
static bool next_line(BSOCK* dir, Request& request) {
    if (dir->recv() < 0) return false;
    request.line.strcpy(dir->msg);
    unbash_spaces(request.line);
    return true;
}

// The storage line is in dir->msg. False: a line isn't understood, or the connection is gone.
static bool read_request(BSOCK* dir, Request& request) {
    request.line.strcpy(dir->msg);
    unbash_spaces(request.line);
    do {
        if (!read_storage_line(dir->msg, request)) return false;
        alist* names = static_cast<REQSTORE*>((request.append ? request.append_stores : request.read_stores)->last())
                           ->device_names;
        while (next_line(dir, request)) {
            if (bsscanf(dir->msg, "use device=%127s\n", request.device_name) != 1) return false;
            unbash_spaces(request.device_name);
            names->append(bstrdup(request.device_name));
        }
    } while (!dir->is_stop() && next_line(dir, request));
    return !dir->is_stop();
}

// The job keeps the request, for as long as it lives.
static void keep_stores(SD_JCR* jcr, Request& request) {
    if (!request.append_stores->empty()) std::swap(jcr->append_stores, request.append_stores);
    if (!request.read_stores->empty()) std::swap(jcr->read_stores, request.read_stores);
}

// Gives the job a DCR for this request. One of the other direction stays: a copying job reads and writes.
static void make_dcr(SD_JCR* jcr, bool append) {
    DCR* old = append ? jcr->dcr : jcr->read_dcr;
    if (old && !(append && old == jcr->read_dcr)) free_dcr(old);
    DCR* dcr = new_dcr(jcr, nullptr, nullptr, append);
    jcr->lock();
    if (append || !jcr->dcr) jcr->dcr = dcr;
    if (!append) jcr->read_dcr = dcr;
    jcr->unlock();
}

// --- The passes -----------------------------------------------------------------------------------------------------

static constexpr int32_t MORE_THAN_ANY_DRIVE_HAS = 20000000;

// A drive for the job alone: a free one of a library, or the library's least busy one, or any free device.
static bool find_free_drive(SD_JCR* jcr, RCTX& rctx) {
    rctx.PreferMountedVols = false;
    rctx.exact_volume = false;
    rctx.changer_only = true;
    bool lost_to_others;
    do {
        rctx.num_writers = MORE_THAN_ANY_DRIVE_HAS;
        rctx.low_use_drive = nullptr;
        if (find_suitable_device_for_job(jcr, rctx)) return true;
        const DEVICE* least_busy = rctx.low_use_drive;
        if (!least_busy) break;
        rctx.try_low_use = true;
        bool found = find_suitable_device_for_job(jcr, rctx);
        rctx.try_low_use = false;
        if (found) return true;
        lost_to_others = rctx.low_use_drive != least_busy;
    } while (lost_to_others && !jcr->is_job_canceled());
    rctx.changer_only = false;
    return find_suitable_device_for_job(jcr, rctx);
}

static bool try_all_passes(SD_JCR* jcr, RCTX& rctx) {
    pop_reserve_messages(jcr);
    rctx.suitable_device = false;
    rctx.pool_waits = false;
    rctx.have_vol = false;
    rctx.VolumeName[0] = 0;
    rctx.any_drive = false;
    if (!jcr->PreferMountedVols && find_free_drive(jcr, rctx)) return true;
    rctx.PreferMountedVols = true;
    rctx.exact_volume = true;
    rctx.changer_only = false;
    if (find_suitable_device_for_job(jcr, rctx)) return true;
    rctx.exact_volume = false;
    if (find_suitable_device_for_job(jcr, rctx)) return true;
    rctx.any_drive = true;
    return find_suitable_device_for_job(jcr, rctx);
}

// False: there is no such device, the job was cancelled, or its director is gone.
static bool reserve_a_device(SD_JCR* jcr, RCTX& rctx) {
    static constexpr int FIRST_CYCLES = 2; // later the wait is shorter, as something moves in this daemon
    static constexpr int LATER_WAIT = 30;
    int waits = 0;
    for (int cycle = 1;; cycle++) {
        uint64 releases = device_release_count(); // first, so that none is missed
        if (jcr->is_job_canceled()) return false;
        if (try_all_passes(jcr, rctx)) return true;
        if (cycle > FIRST_CYCLES) {
            wait_for_device_release(releases, LATER_WAIT);
        } else if (rctx.suitable_device) {
            wait_for_any_device(jcr, waits, releases);
        } else {
            return false;
        }
        if (!jcr->dir_bsock->signal(BNET_HEARTBEAT)) return false;
    }
}

// --- The command ----------------------------------------------------------------------------------------------------

bool use_device_cmd(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    Request request;
    release_reserve_messages(jcr);
    jcr->lock();
    jcr->reserve_messages = new alist(10, false);
    jcr->unlock();

    bool ok = read_request(dir, request);
    init_jcr_device_wait_timers(jcr);
    if (ok) {
        keep_stores(jcr, request);
        make_dcr(jcr, request.append);
        RCTX rctx{};
        rctx.jcr = jcr;
        rctx.append = request.append;
        rctx.notify_director = true;
        ok = reserve_a_device(jcr, rctx);
        if (!ok) {
            Jmsg(jcr, M_FATAL, 0, "Device reservation failed for JobId=%d: %s\n", jcr->JobId.get(),
                 request.line.c_str());
            dir->fsend("3924 Device \"%s\" not in SD Device resources or no matching Media Type.\n",
                       request.device_name);
        }
    } else {
        Jmsg(jcr, M_FATAL, 0, "Failed command: %s\n", request.line.c_str());
        dir->fsend("3913 Bad use command: %s\n", request.line.c_str());
    }
    release_reserve_messages(jcr);
    return ok;
}

bool use_cmd(SD_JCR* jcr) {
    if (use_device_cmd(jcr)) return true;
    jcr->setJobStatus(JS_ERROR_TERMINATED);
    set_job_key(jcr, nullptr); // no file daemon may join a job that has no device
    return false;
}
