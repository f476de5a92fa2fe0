// Puts the times of restored folders back once nothing changes them any more.
#include "filed/restore/folder_times.h"

#include <cstring>

void FolderTimes::add(TargetName folder, const struct stat& saved) {
    times_.push_back({saved.st_atime, saved.st_mtime, folder.below});
    names_.append(folder.path).push_back('\0');
}

void FolderTimes::put_back(JCR* jcr) const {
    const char* name = names_.c_str();
    for (const Times& saved : times_) {
        const int folder = find_target_folder(jcr, {name, saved.below});
        struct stat now;
        // One that two backups have brought is set twice: the later one counts.
        if (folder >= 0 && fstat(folder, &now) == 0 && now.st_mtime != saved.mtime) {
            const timespec times[] = {{saved.atime, 0}, {saved.mtime, 0}};
            set_times(folder, times);
        }
        name += strlen(name) + 1;
    }
}
