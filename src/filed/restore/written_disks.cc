#include "filed/restore/written_disks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "findlib/target_folder.h"
#include "lib/messages/report.h"

WrittenDisks::~WrittenDisks() {
    for (const Disk& disk : disks_) close(disk.folder);
}

void WrittenDisks::add(JCR* jcr, int fd) {
    struct stat status;
    if (fstat(fd, &status) != 0 || !S_ISREG(status.st_mode)) return;
    if (std::ranges::count(disks_, status.st_dev, &Disk::device) > 0) return;
    const TargetName name = last_target_folder(jcr);
    const int folder = openat(find_target_folder(jcr, name), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder >= 0) disks_.push_back({status.st_dev, folder, std::string(name.path) + "/"});
}

void WrittenDisks::store(JCR* jcr) const {
    for (const Disk& disk : disks_) {
        if (syncfs(disk.folder) == 0 || errno == ENOSYS || errno == EINVAL || errno == EOPNOTSUPP) continue;
        berrno error;
        Jmsg(jcr, M_ERROR, 0, "The disk with %s has lost data during this restore. ERR=%s\n", disk.name.c_str(),
             error.bstrerror());
    }
}
