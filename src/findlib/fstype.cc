// Names of file system types, by which a file set can be limited.
#include <cstring>

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/vfs.h>
#include <unistd.h>

#include "findlib/find.h"
#include "findlib/system_name.h"
#include "lib/messages/report.h"
#include "lib/process/mounts.h"

// Each subvolume has a device number of its own, which the mount table doesn't know unless it is mounted itself.
static bool is_on_btrfs(int folder, const char* name) {
    const int fd = openat(folder, SystemName(name), O_PATH | O_NOFOLLOW | O_CLOEXEC);
    if (fd < 0) return false;
    struct statfs status;
    const bool is_btrfs = fstatfs(fd, &status) == 0 && status.f_type == BTRFS_SUPER_MAGIC;
    close(fd);
    return is_btrfs;
}

const char* fstype_at(int folder, const char* name, dev_t device) {
    const mntent_cache_entry_t* mount = find_mntent_mapping(static_cast<uint32_t>(device));
    return mount ? mount->fstype.c_str() : is_on_btrfs(folder, name) ? "btrfs" : nullptr;
}

bool fstype(const char* fname, char* fs, int fslen) {
    struct stat status;
    if (lstat(fname, &status) != 0) {
        DMSG(50, "lstat() failed for \"%s\"\n", fname);
        return false;
    }
    const char* type = fstype_at(AT_FDCWD, fname, status.st_dev);
    if (!type) return false;
    bsnprintf(fs, fslen, "%s", type);
    return true;
}

bool fstype_equals(const char* fname, const char* fstypename) {
    char name[128];
    return fstype(fname, name, sizeof(name)) && strcmp(name, fstypename) == 0;
}

bool drivetype(const char*, char*, int) {
    DMSG(10, "!!! drivetype() not implemented for this OS. !!!\n");
    return false;
}

int get_win32_driveletters(FF_PKT*, char*) {
    return 0;
}
