// Keeps the list of files that a job couldn't read, for the jobs after it.
#include "filed/backup/missed_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <limits>

#include "filed/filed.h"
#include "lib/messages/report.h"

namespace {

// Reads the lists that earlier jobs left, tells from when on a file's changes count, and writes a
// list of what this job missed. set_changed_rule makes the MissedFiles object before the walk and
// loads the lists into earlier_ for an incremental job; since then compares files with them by
// name and inode. What add gathers in now_ and links_ reaches the disk only through store.
// free_missed_files ends the object, so it belongs behind the last use.
constexpr std::string_view ENDING = ".missed";
constexpr time_t UNUSED_SECONDS = 400 * 86400; // a Full may serve its Differentials for a year

// Empty for a name that would lead out of the folder.
std::string list_path(std::string_view job) {
    if (job.empty() || job.starts_with('.') || job.find('/') != job.npos) return "";
    return std::string(working_directory).append("/").append(job).append(ENDING);
}

void remove_unused() {
    // With an error code, a folder that can't be opened gives an empty loop instead of an
    // exception.
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(working_directory, error)) {
        struct stat status;
        const std::string& path = entry.path().native();
        // A list goes when it was neither written nor used for 400 days. lstat looks at a link
        // itself, not at what it points to.
        if (path.ends_with(ENDING) && lstat(path.c_str(), &status) == 0 &&
            std::max(status.st_atime, status.st_mtime) + UNUSED_SECONDS < time(nullptr)) {
            unlink(path.c_str());
        }
    }
}

bool write_file(const std::string& path, std::string_view text) {
    const int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600);
    if (fd < 0) return false;
    bool ok = true;
    // write may take only a part: if 6 of 10 bytes went out, the next round writes the other 4. An
    // interrupted call is repeated.
    while (ok && !text.empty()) {
        const ssize_t count = write(fd, text.data(), text.size());
        if (count > 0) text.remove_prefix(static_cast<size_t>(count));
        ok = count > 0 || errno == EINTR;
    }
    ok = ok && fsync(fd) == 0;
    // close may change errno, which store's caller is to see.
    const int error = errno;
    close(fd);
    errno = error;
    return ok;
}

} // namespace

void MissedFiles::load(const char* job, utime_t since) {
    const std::string own = list_path(job);
    if (!own.empty()) read_list(own);
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(working_directory, error)) {
        struct stat status;
        const std::string& path = entry.path().native();
        // The job's own list was read above whatever its age; others count only if written at
        // `since` or later.
        if (path.ends_with(ENDING) && path != own && lstat(path.c_str(), &status) == 0 && status.st_mtime >= since)
            read_list(path);
    }
    earlier_.sort();
}

void MissedFiles::read_list(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) return;
    std::string entry;
    // Entries end with a NUL, so a name may contain a newline.
    while (std::getline(file, entry, '\0')) {
        const char* const end = entry.data() + entry.size();
        utime_t since;
        auto [rest, error] = std::from_chars(entry.data(), end, since);
        // For "0:42 /a/b" the time is 0, the inode 42 and the name "/a/b". If the number reaches
        // the entry's end, *rest is the string's closing NUL and the entry is left out.
        if (error == std::errc() && *rest == ':') {
            ino_t inode = 0;
            rest = std::from_chars(rest + 1, end, inode).ptr;
            const auto [link, is_new] = earlier_links_.emplace(inode, since);
            // Several lists may name the same inode; the earliest time wins.
            if (!is_new) link->second = std::min(link->second, since);
        }
        if (error == std::errc() && *rest == ' ') earlier_.add(rest + 1, since);
    }
    // Marks the list as used for remove_unused. The modification time must stay, since load goes
    // by it.
    constexpr timespec IN_USE[] = {{0, UTIME_NOW}, {0, UTIME_OMIT}};
    utimensat(AT_FDCWD, path.c_str(), IN_USE, 0);
}

static bool has_more_names(const struct stat& status) {
    // Directories are left out, as their link count may come from their subfolders.
    return status.st_nlink > 1 && !S_ISDIR(status.st_mode);
}

utime_t MissedFiles::since(const FF_PKT* ff, utime_t since) const {
    since = earlier_.since(ff->fname, since);
    if (earlier_links_.empty() || !has_more_names(ff->statp)) return since;
    const auto found = earlier_links_.find(ff->statp.st_ino);
    return found == earlier_links_.end() ? since : std::min(since, found->second);
}

void MissedFiles::add(const FF_PKT* ff, utime_t since) {
    // A file missed again keeps its earlier time: with 100 in an old list and 500 now, 100 is
    // stored.
    now_.add(ff->fname, this->since(ff, since));
    if (has_more_names(ff->statp)) links_.emplace(without_slashes(ff->fname), ff->statp.st_ino);
}

bool MissedFiles::store(const char* job) {
    if (now_.empty()) return true;
    remove_unused();
    now_.sort();
    std::string text;
    for (const auto& mark : now_.marks()) {
        text += std::to_string(mark.since);
        if (auto link = links_.find(mark.name); link != links_.end())
            text.append(":").append(std::to_string(link->second));
        text.append(" ").append(mark.name).push_back('\0');
    }
    const std::string path = list_path(job);
    if (path.empty()) {
        errno = EINVAL;
        return false;
    }
    return write_file(path, text);
}

// --- The rule for changed files -------------------------------------------------------------------------------------

// The usual rule, with a since time of the file's own.
static bool has_changed_since(JCR* jcr, FF_PKT* ff, utime_t since) {
    check_changes_t* const rule = ff->check_fct;
    const utime_t save_time = ff->save_time;
    ff->save_time = since;
    // Cleared for the call, so that check_changes can't come back to check_missed_file and go
    // round in circles. Both fields are put back afterwards, for the files that follow.
    ff->check_fct = nullptr;
    const bool changed = check_changes(jcr, ff);
    ff->check_fct = rule;
    ff->save_time = save_time;
    return changed;
}

static bool check_missed_file(JCR* jcr, FF_PKT* ff) {
    return has_changed_since(jcr, ff, fd(jcr)->missed_files->since(ff, ff->save_time));
}

bool was_missed(FD_JCR* jcr, FF_PKT* ff) {
    if (!jcr->missed_files || jcr->missed_files->empty()) return false;
    // since returns the smallest time it finds, so if this largest value comes back, no list has
    // the file.
    constexpr utime_t never = std::numeric_limits<utime_t>::max();
    const utime_t since = jcr->missed_files->since(ff, never);
    return since != never && has_changed_since(jcr, ff, since);
}

void set_changed_rule(FD_JCR* jcr) {
    set_find_options(jcr->ff, jcr->incremental, jcr->mtime);
    jcr->missed_files = new MissedFiles;
    if (jcr->incremental) jcr->missed_files->load(jcr->PrevJob, jcr->mtime);
    if (jcr->accurate) {
        set_find_changed_function(jcr->ff, accurate_check_file);
    } else if (!jcr->missed_files->empty()) {
        set_find_changed_function(jcr->ff, check_missed_file);
    }
}

void free_missed_files(FD_JCR* jcr) {
    delete jcr->missed_files;
    jcr->missed_files = nullptr;
}
