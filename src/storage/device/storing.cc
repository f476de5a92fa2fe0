// That the disk has what was written. A write only hands data to the file system, which may find out much later that it
// can't keep it: so the disk begins while a job still sends, and its end waits for the disk. Nobody says "OK" before.
//
// The file system tells of a loss once, to whoever asks first. Several jobs may have written, so all of them hear of it.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "storage/device/device_events.h"
#include "storage/storage.h"

// So much is written before the disk is told to begin with it. What is left at the end is little then, also where the
// machine's memory would hold all of it.
static constexpr uint64 STEP = 16'000'000;

// No file system says this of an open file: somebody has removed, moved, replaced or emptied the volume while jobs wrote to
// it. They all could go on, and nobody would find their data.
static constexpr int VOLUME_TAKEN_AWAY = ENOENT;

// A virtual tape lies in a file as well.
static bool is_in_file(const DEVICE* dev) {
    return dev->is_file() || dev->dev_type == B_VTAPE_DEV;
}

void DEVICE::begin_storing(uint32_t written) {
    const uint64 start = (file_addr - written) / STEP * STEP;
    const uint64 length = file_addr - start;
    if (!is_in_file(this) || length < STEP) return;
    const bool is_place = is_file(); // a tape counts its bytes from the last mark on: all of it then
    sync_file_range(m_fd, is_place ? static_cast<off_t>(start) : 0, is_place ? static_cast<off_t>(length) : 0,
                    SYNC_FILE_RANGE_WRITE);
}

int DEVICE::d_sync(int fd) {
    // Some file systems know no such request. They say so at once, and have no more to tell than closing does.
    return ::fdatasync(fd) == 0 || errno == EINVAL || errno == ENOSYS || errno == EOPNOTSUPP ? 0 : -1;
}

Unstored DEVICE::unstored() const {
    if (!is_open() || !is_in_file(this)) return {};
    const int fd = fcntl(m_fd, F_DUPFD_CLOEXEC, 0);
    // Another job's change of volumes may have closed the file since the first line. It had it stored before.
    if (fd < 0 && errno == EBADF) return {};
    const int error = fd < 0 ? errno : is_file() && !is_volume_in_place(fd) ? VOLUME_TAKEN_AWAY : 0;
    return {fd, error, stores};
}

// Some network file systems tell of a loss only when the file is closed.
void DEVICE::store(Unstored unstored) {
    MutexGuard guard(store_mutex);
    int error = unstored.error;
    if (unstored.fd >= 0) {
        const bool is_done = stores != unstored.stores; // by another job, which began after we had written
        if (!is_done) ++stores;
        if (!is_done && d_sync(unstored.fd) != 0) error = errno;
        if (DEVICE::d_close(unstored.fd) != 0 && error == 0) error = errno; // a virtual tape's own would end its use
    }
    if (error == 0) return;
    store_error = error;
    notify_lost_data_in_attached_dcrs();
}

void store_before_release(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (!dcr->has_device || !dcr->is_writing() || dcr->jcr->is_job_canceled()) return;
    dev->lock();
    const Unstored unstored = dev->unstored();
    dev->unlock();
    dev->store(unstored);
}

void check_stored_data(DCR* dcr) {
    dcr->dev->store(dcr->dev->unstored());
    report_lost_data(dcr);
}

void report_lost_data(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    const int error = dev->store_error;
    if (error != 0 && strcmp(dev->VolCatInfo.VolCatStatus, "Error") != 0) {
        dev->VolCatInfo.VolCatErrors++;
        dev->setVolCatStatus("Error");
    }
    if (!dcr->lost_data) return;
    dcr->lost_data = false;
    if (error == VOLUME_TAKEN_AWAY) {
        fail_job(dcr->jcr,
                 "Data of this job may be lost: its volume on device %s was removed, moved, replaced or emptied while "
                 "jobs wrote to it.\n",
                 dev->print_name());
        return;
    }
    berrno be;
    fail_job(dcr->jcr, "Data of this job may be lost: the file system of device %s hasn't stored all of it. ERR=%s\n",
             dev->print_name(), be.bstrerror(error));
}
