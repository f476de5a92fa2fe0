// Jobs that read from one device while they write to another: copies, migrations, virtual fulls. Two of them that each
// held the device which the other one wants would wait for ever, and so would one whose storages have a single device. One
// that waits for a volume holds both devices meanwhile.
#include <algorithm>
#include <string>

#include "director/console/daemon_talk.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/rwlock.h"
#include "lib/core/timers.h"
#include "lib/messages/report.h"

namespace {

pthread_mutex_t turns_mutex = PTHREAD_MUTEX_INITIALIZER; // nothing is taken inside
pthread_cond_t turn_over = PTHREAD_COND_INITIALIZER;
std::vector<const TwoDevicesTurn*> turns; // of the jobs that reserve devices now

void add_devices(std::vector<std::string>& devices, const STORE* store) {
    for (const char* device : items_of<char>(store->device)) {
        devices.push_back(std::string(store->address) + ":" + std::to_string(store->sdport) + "/" + device);
    }
}

void add_devices(std::vector<std::string>& devices, const alist* storages) {
    for (const STORE* store : items_of<STORE>(storages)) add_devices(devices, store);
}

bool have_common_device(const std::vector<std::string>& some, const std::vector<std::string>& others) {
    return std::find_first_of(some.begin(), some.end(), others.begin(), others.end()) != some.end();
}

std::vector<std::string> devices_of(const alist* storages) {
    std::vector<std::string> devices;
    add_devices(devices, storages);
    std::sort(devices.begin(), devices.end());
    devices.erase(std::unique(devices.begin(), devices.end()), devices.end());
    return devices;
}

// How many devices the storage daemon has behind the name of a changer. 0: it doesn't say.
int32_t count_drives(DirJcr* jcr, STORE* store) {
    if (jcr->store_bsock && !jcr->store_bsock->is_closed()) {
        SilenceLimit limit(jcr->store_bsock);
        return ask_drives(jcr->store_bsock, store, nullptr);
    }
    DirJcr* control = new_control_jcr("-Drives-", JT_SYSTEM);
    UAContext* ua = new_ua_context(control);
    BSOCK* sd = call_storage(ua, store, false);
    int32_t drives = 0;
    if (sd) {
        SilenceLimit limit(sd, operator_patience);
        drives = ask_drives(sd, store, nullptr);
    }
    hang_up(ua, control->store_bsock);
    free_ua_context(ua);
    free_jcr(control);
    return drives;
}

} // namespace

bool has_two_devices(DirJcr* jcr, const alist* read_storages, const alist* write_storages) {
    std::vector<std::string> reading = devices_of(read_storages);
    if (reading.size() != 1 || reading != devices_of(write_storages)) return true;
    for (STORE* store : items_of<STORE>(read_storages)) {
        if (store->autochanger && count_drives(jcr, store) != 1) return true;
    }
    Jmsg(jcr, M_FATAL, 0,
         "The job would read from the device that it writes to, \"%s\", which can't do both at once.\n",
         reading.front().c_str());
    return false;
}

TwoDevicesTurn::TwoDevicesTurn(DirJcr* jcr, const alist* read_storages, const alist* write_storages) {
    add_devices(devices_, read_storages);
    add_devices(devices_, write_storages);
    auto in_the_way = [this](const TwoDevicesTurn* other) { return have_common_device(devices_, other->devices_); };
    MutexGuard guard(turns_mutex);
    while (!jcr->is_job_canceled() && std::any_of(turns.begin(), turns.end(), in_the_way)) {
        pthread_cond_wait(&turn_over, &turns_mutex);
    }
    held_ = !jcr->is_job_canceled();
    if (held_) turns.push_back(this);
}

TwoDevicesTurn::~TwoDevicesTurn() {
    if (!held_) return;
    MutexGuard guard(turns_mutex);
    std::erase(turns, this);
    pthread_cond_broadcast(&turn_over);
}

void TwoDevicesTurn::wake_cancelled() {
    MutexGuard guard(turns_mutex);
    pthread_cond_broadcast(&turn_over);
}

// --- Without a volume -----------------------------------------------------------------------------------------------

namespace {

// Less than the shortest Volume Poll Interval: when that is over, a job looks at its device and begins to wait anew.
constexpr utime_t PATIENCE = 45; // seconds

bool has_waited(const DirJcr* jcr) {
    const utime_t since = jcr->wait_time;
    return since != 0 && watchdog_steady_time - since >= PATIENCE;
}

bool has_no_volume(const DirJcr* half) {
    const int32_t status = half->SDJobStatus;
    return (status == JS_WAIT_MEDIA || status == JS_WAIT_MOUNT) && has_waited(half);
}

bool takes_two_devices(const DirJcr* jcr) {
    return jcr->is_JobType(JT_COPY) || jcr->is_JobType(JT_MIGRATE) || jcr->is_virtual_full || jcr->is_wjcr;
}

void add_devices(std::vector<std::string>& devices, const DirJcr* jcr) {
    for (const STORE* store : {jcr->rstore, jcr->wstore}) {
        if (store) add_devices(devices, store);
    }
}

// Whether the other job waits for something that this one holds.
bool is_held_up(const DirJcr* other, const DirJcr* jcr, const std::vector<std::string>& held) {
    std::vector<std::string> wanted;
    switch (other->getJobStatus()) {
    case JS_WAIT_PRIORITY: return other->JobPriority != jcr->JobPriority;
    case JS_WAIT_JOB_RES: return other->job->running == jcr->job->running;
    case JS_WAIT_CLIENT_RES: return other->client->running == jcr->client->running;
    case JS_WAIT_STORE_RES:
    case JS_WAIT_SD: add_devices(wanted, other); return have_common_device(wanted, held);
    default: return false;
    }
}

} // namespace

uint32_t find_held_up_job(DirJcr* jcr) {
    if (!takes_two_devices(jcr)) return 0;
    jcr->lock();
    const DirJcr* wjcr = jcr->wjcr;
    jcr->unlock();
    if (!has_no_volume(jcr) && !(wjcr && has_no_volume(wjcr))) return 0;
    std::vector<std::string> held;
    add_devices(held, jcr);
    if (wjcr) add_devices(held, wjcr);
    uint32_t JobId = 0;
    JCR* record;
    foreach_jcr(record) {
        const DirJcr* other = dir(record);
        if (other->JobId == 0 || takes_two_devices(other) || !has_waited(other)) continue;
        if (!is_held_up(other, jcr, held)) continue;
        JobId = other->JobId;
        break;
    }
    endeach_jcr(record);
    return JobId;
}
