/*
 * Keeps one open folder for each writable device that a restore touches, and has syncfs store
 * these devices, now and then on another thread and once more at the end. add() appends to the
 * list, begin() gives the thread copies of the descriptors, and take_results() puts the error
 * numbers back by position, which works because disks are only appended. store() first collects
 * the last round, then syncs in the caller's thread and reports each disk with an error, old or
 * new.
 */
#include "filed/restore/written_disks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <system_error>

#include "findlib/target_folder.h"
#include "lib/messages/report.h"

WrittenDisks::~WrittenDisks() {
    // The thread uses the descriptors that the next line closes.
    if (storing_.valid()) storing_.wait();
    for (const Disk& disk : disks_) close(disk.folder);
}

static bool is_read_only(int fd) {
    struct statfs status;
    return fstatfs(fd, &status) == 0 && (status.f_flags & ST_RDONLY);
}

void WrittenDisks::add(JCR* jcr, int fd) {
    struct stat status;
    if (fstat(fd, &status) != 0 || !(S_ISREG(status.st_mode) || S_ISDIR(status.st_mode))) return;
    // A read-only disk is left out, as store_disk would take it for one that failed and return
    // EROFS.
    if (std::ranges::count(disks_, status.st_dev, &Disk::device) > 0 || is_read_only(fd)) return;
    const TargetName name = last_target_folder(jcr);
    const int folder = openat(find_target_folder(jcr, name), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder >= 0) disks_.push_back({status.st_dev, folder, std::string(name.path) + "/", 0});
}

static int store_disk(int folder) {
    const bool ok = syncfs(folder) == 0 || errno == ENOSYS || errno == EINVAL || errno == EOPNOTSUPP;
    if (!ok) return errno;
    // After an error many systems stop writing to it, drop what is in memory, and then find nothing to store.
    return is_read_only(folder) ? EROFS : 0;
}

void WrittenDisks::take_results() {
    if (!storing_.valid()) return;
    const std::vector<int> errors = storing_.get();
    for (size_t i = 0; i < errors.size(); i++) {
        if (errors[i] != 0) disks_[i].error = errors[i];
    }
}

void WrittenDisks::begin(uint64 written) {
    // The last round is still running. `begun_at_` stays as it is, so the next call of
    // begin_to_store tries again.
    if (storing_.valid() && storing_.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;
    take_results();
    begun_at_ = written;
    std::vector<int> folders;
    for (const Disk& disk : disks_) folders.push_back(disk.folder);
    try {
        storing_ = std::async(std::launch::async, [folders] {
            std::vector<int> errors;
            for (int folder : folders) errors.push_back(store_disk(folder));
            return errors;
        });
    } catch (const std::system_error&) {
        // The system has no thread left: everything is stored at the end.
    }
}

void WrittenDisks::store(JCR* jcr) {
    take_results();
    for (Disk& disk : disks_) {
        if (const int error = store_disk(disk.folder); error != 0) disk.error = error;
        if (disk.error == 0) continue;
        Jmsg(jcr, M_ERROR, 0, "The disk with %s has lost data during this restore. ERR=%s\n", disk.name.c_str(),
             berrno().bstrerror(disk.error));
    }
}
