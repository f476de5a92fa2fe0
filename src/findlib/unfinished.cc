// Keeps unfinished files apart from what has its place, and from those of other jobs.
#include "findlib/unfinished.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <filesystem>
#include <system_error>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "findlib/system_name.h"

// --- Names ----------------------------------------------------------------------------------------------------------

static std::string links; // the folder of the links; empty: none are kept

// Removes the link and what has its name where it leads to.
static void remove_left(const std::string& link) {
    const std::string name = link.substr(links.size());
    if (unlink((link + name).c_str()) == 0 || errno == ENOENT || errno == ENOTDIR) unlink(link.c_str());
    rmdir(links.c_str()); // with the last one
}

void remove_unfinished_of_last_run(const std::string& folder) {
    std::error_code error;
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error)) names.push_back(entry.path());
    links = folder;
    if (names.empty()) return;
    try {
        std::thread([names] { std::ranges::for_each(names, remove_left); }).detach(); // a file server may take its time
    } catch (const std::system_error&) {
        // The next start does it.
    }
}

OwnName::OwnName(const char* job, int thread) : name_(".restored-" + std::string(job) + "." + std::to_string(thread)) {
    // Some file servers know few other characters.
    std::ranges::replace_if(
        name_, [](unsigned char c) { return !isalnum(c) && c != '.' && c != '-'; }, '_');
    if (!links.empty()) link_ = links + "/" + name_;
}

OwnName::~OwnName() {
    if (folder_.second != 0) remove_left(link_);
}

const char* OwnName::in(int folder) {
    struct stat status;
    if (link_.empty() || fstat(folder, &status) != 0 || folder_ == std::pair(status.st_dev, status.st_ino)) {
        return name_.c_str();
    }
    char path[PATH_MAX];
    const ssize_t length = readlink(DescriptorName(folder), path, sizeof(path));
    if (length > 0 && length < PATH_MAX) {
        path[length] = 0;
        mkdir(links.c_str(), S_IRWXU);
        unlink(link_.c_str());
        folder_ = {};
        if (symlink(path, link_.c_str()) == 0) folder_ = {status.st_dev, status.st_ino};
    }
    return name_.c_str();
}

// --- Files ----------------------------------------------------------------------------------------------------------

int open_unfinished(int folder, OwnName& own) {
    const int file = openat(folder, ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (file >= 0) return file;
    if (keeps_all_names(folder)) return -1;
    return openat(folder, own.in(folder), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, S_IRUSR | S_IWUSR);
}

static bool has_name(int file) {
    struct stat status;
    return fstat(file, &status) == 0 && status.st_nlink > 0;
}

void remove_unfinished(int file, int folder, OwnName& own) {
    if (has_name(file)) unlinkat(folder, own.in(folder), 0);
}

bool keeps_all_names(int folder) {
    struct statx status;
    if (statx(folder, "", AT_EMPTY_PATH, 0, &status) != 0 || !(status.stx_attributes & STATX_ATTR_APPEND)) return false;
    errno = EPERM;
    return true;
}

bool rename_into_place(const Place& place, OwnName& own) {
    const char* name = own.in(place.folder);
    if (renameat(place.folder, name, place.folder, place.name) == 0) return true;
    const int error = errno;
    unlinkat(place.folder, name, 0);
    errno = error;
    return false;
}

// Whether the system has taken all data: file servers, which know no files without a name, report a failed write only when a
// file is closed.
static bool is_written(int file) {
    const int copy = fcntl(file, F_DUPFD_CLOEXEC, 0);
    return copy < 0 || close(copy) == 0;
}

bool move_into_place(int file, const Place& place, OwnName& own) {
    if (has_name(file)) return is_written(file) && rename_into_place(place, own);
    return make_in_place(place, own, [&](const char* name) {
        return linkat(file, "", place.folder, name, AT_EMPTY_PATH) == 0 || // for root alone, but without /proc
               (errno != EEXIST && linkat(AT_FDCWD, DescriptorName(file), place.folder, name, AT_SYMLINK_FOLLOW) == 0);
    });
}
