// Jobs that read from one device while they write to another: copies, migrations, virtual fulls. Two of them that each
// held the device which the other one wants would wait for ever, and so would one whose storages have a single device.
#include <algorithm>
#include <string>

#include "director/console/daemon_talk.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/rwlock.h"
#include "lib/messages/report.h"

namespace {

pthread_mutex_t turns_mutex = PTHREAD_MUTEX_INITIALIZER; // nothing is taken inside
pthread_cond_t turn_over = PTHREAD_COND_INITIALIZER;
std::vector<const TwoDevicesTurn*> turns; // of the jobs that reserve devices now

void add_devices(std::vector<std::string>& devices, const alist* storages) {
    for (const STORE* store : items_of<STORE>(storages)) {
        for (const char* device : items_of<char>(store->device)) {
            devices.push_back(std::string(store->address) + ":" + std::to_string(store->sdport) + "/" + device);
        }
    }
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
    auto in_the_way = [this](const TwoDevicesTurn* other) {
        return std::find_first_of(devices_.begin(), devices_.end(), other->devices_.begin(), other->devices_.end()) !=
               devices_.end();
    };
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
