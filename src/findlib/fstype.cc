// Names of file system types, by which a file set can be limited.
#include <cstring>

#include "findlib/find.h"
#include "lib/messages/report.h"
#include "lib/process/mounts.h"

bool fstype(const char* fname, char* fs, int fslen) {
    struct stat status;
    if (lstat(fname, &status) != 0) {
        DMSG(50, "lstat() failed for \"%s\"\n", fname);
        return false;
    }
    const mntent_cache_entry_t* mount = find_mntent_mapping(static_cast<uint32_t>(status.st_dev));
    if (!mount) return false;
    bsnprintf(fs, fslen, "%s", mount->fstype.c_str());
    return true;
}

bool drivetype(const char*, char*, int) {
    DMSG(10, "!!! drivetype() not implemented for this OS. !!!\n");
    return false;
}
