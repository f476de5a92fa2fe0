// Puts the times of restored folders back once nothing changes them any more.
#include "filed/restore/folder_times.h"

#include <fcntl.h>

#include <cstring>

#include "findlib/system_name.h"

void FolderTimes::add(const char* name, const struct stat& saved) {
    times_.push_back({saved.st_atime, saved.st_mtime});
    names_.append(name, strlen(name) + 1);
}

void FolderTimes::put_back() const {
    const char* name = names_.c_str();
    for (const Times& saved : times_) {
        const SystemName system_name(name);
        struct stat now;
        // One that two backups have brought is set twice: the later one counts.
        if (stat(system_name, &now) == 0 && now.st_mtime != saved.mtime) {
            const timespec times[] = {{saved.atime, 0}, {saved.mtime, 0}};
            utimensat(AT_FDCWD, system_name, times, 0);
        }
        name += strlen(name) + 1;
    }
}
