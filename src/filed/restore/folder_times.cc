// Puts the times of restored folders back once nothing changes them any more.
#include "filed/restore/folder_times.h"

#include <algorithm>

void FolderTimes::add(TargetName folder, const struct stat& saved) {
    const auto end = std::ranges::mismatch(folder.path, last_name_).in1;
    const auto shared = static_cast<size_t>(end - folder.path.begin());
    times_.push_back({saved.st_atime, saved.st_mtime, folder.below, shared, folder.path.size() - shared});
    rests_ += folder.path.substr(shared);
    last_name_ = folder.path;
}

void FolderTimes::put_back(JCR* jcr) const {
    std::string name;
    size_t at = 0;
    for (const Times& saved : times_) {
        name.replace(saved.shared, name.npos, rests_, at, saved.rest);
        at += saved.rest;
        const int folder = find_target_folder(jcr, {name, saved.below});
        struct stat now;
        // One that two backups have brought is set twice: the later one counts.
        if (folder >= 0 && fstat(folder, &now) == 0 && now.st_mtime != saved.mtime) {
            const timespec times[] = {{saved.atime, 0}, {saved.mtime, 0}};
            set_times(folder, times);
        }
    }
}
