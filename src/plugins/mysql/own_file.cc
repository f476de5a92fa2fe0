// Makes the files that nobody else may read, and removes those that nobody uses any more.
#include "plugins/mysql/own_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "plugins/common/plugin_util.h"

// Makes private files in the data folder and uses an exclusive flock() on each as the sign that it
// is in use, by which remove_remains() tells abandoned files from those of a living process.
OwnFile::OwnFile(const char* kind) {
    std::string folder;
    if (!GetClientBasePath(folder)) return;
    folder += "data/";
    CreateDir(folder);
    do {
        if (file_ >= 0) close(file_); // a daemon that starts just now has removed it
        path_ = folder + kind + "XXXXXX";
        file_ = mkostemp(path_.data(), O_CLOEXEC);
        // Until this lock is held, another process may take the file for a remnant. If the path is
        // gone afterwards, the loop makes a new one.
        if (file_ >= 0) flock(file_, LOCK_EX);
    } while (file_ >= 0 && access(path_.c_str(), F_OK) != 0);
    if (file_ < 0) path_.clear();
}

OwnFile::~OwnFile() {
    if (file_ < 0) return;
    unlink(path_.c_str());
    close(file_);
}

bool OwnFile::write(const std::string& text) {
    const ssize_t count = ::write(file_, text.data(), text.size());
    // A short write sets no errno, but callers look there for the reason.
    if (count >= 0 && count != static_cast<ssize_t>(text.size())) errno = ENOSPC;
    return count == static_cast<ssize_t>(text.size());
}

void remove_remains() {
    std::string base;
    if (!GetClientBasePath(base)) return;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(base + "data", error)) {
        const std::string name = entry.path().filename();
        if (!name.starts_with(PASSWORD_FILE) && !name.starts_with(REPLAYED_LOG)) continue;
        // Neither follows a link nor waits at a pipe of that name.
        const int file = open(entry.path().c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
        std::error_code ignored;
        // A lock that can't be had at once means a living owner, whose file stays.
        if (file >= 0 && flock(file, LOCK_EX | LOCK_NB) == 0) std::filesystem::remove_all(entry.path(), ignored);
        if (file >= 0) close(file);
    }
}
