// Creates what an attribute record describes, by the job's replace rule.
#include "findlib/create_file.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <unistd.h>

#include "findlib/streams.h"
#include "findlib/system_name.h"
#include "lib/job/attr.h"
#include "lib/job/jcr.h"
#include "lib/job/time_limits.h"
#include "lib/messages/report.h"

static constexpr uint32_t FIFO_TIMEOUT = 60; // seconds in which somebody must read

static bool is_folder(const ATTR* attr) {
    return attr->type == FT_DIREND || attr->type == FT_DIRSTART || attr->type == FT_REPARSEPT ||
           attr->type == FT_JUNCTIONPT;
}

// --- Replacing ------------------------------------------------------------------------------------------------------

// The rules protect what was there before the restore: a directory made a moment ago for the files in it still gets its
// owner, mode and times, and a file from an older backup gives way to that of a later one.
static bool is_own(JCR* jcr, const ATTR* attr) {
    return is_folder(attr) ? path_list_lookup(jcr, attr->ofname)
                           : path_list_lookup_file(jcr, attr->ofname) || path_list_lookup_link(jcr, attr->ofname);
}

static void note_own(JCR* jcr, const ATTR* attr, int replace) {
    if (attr->type == FT_LNK && is_restored_elsewhere(jcr, attr)) {
        path_list_add_link(jcr, attr->ofname, attr->olname);
    } else if (replace == 'w' || replace == 'o' || replace == 'n' || attr->statp.st_nlink > 1) {
        path_list_add_file(jcr, attr->ofname);
    }
}

// Of a file until it is whole, while it is the daemon's own. No file of a user has such a mode and that owner: what a
// restore has left that was killed in the middle of a file is known by it, and no rule protects that.
static constexpr mode_t UNFINISHED = S_ISVTX | S_ISGID | S_IRUSR | S_IWUSR;

static bool is_unfinished(const struct stat& existing) {
    return existing.st_mode == (S_IFREG | UNFINISHED) && existing.st_uid == geteuid();
}

static bool skipped_by_rule(JCR* jcr, const ATTR* attr, int replace, const struct stat& existing) {
    if (is_unfinished(existing)) return false;
    switch (replace) {
    case 'w':
        if (existing.st_mtime < attr->statp.st_mtime || is_own(jcr, attr)) return false;
        Jmsg(jcr, M_SKIPPED, 0, "File skipped. Not newer: %s\n", attr->ofname);
        return true;
    case 'o':
        if (attr->statp.st_mtime < existing.st_mtime || is_own(jcr, attr)) return false;
        Jmsg(jcr, M_SKIPPED, 0, "File skipped. Not older: %s\n", attr->ofname);
        return true;
    case 'n':
        if (is_own(jcr, attr)) return false;
        Jmsg(jcr, M_SKIPPED, 0, "File skipped. Already exists: %s\n", attr->ofname);
        return true;
    default: return false;
    }
}

// The data of a hard link may come under a name that had gone by the time of a later backup, which has something else
// where its folder was. Whether the folder `name` of `above` holds nothing but such data; with `remove`, takes it away.
// False with errno.
static bool is_linked_data(JCR* jcr, int above, const char* name, const std::string& path, bool remove) {
    errno = EISDIR;
    if (!path_list_lookup(jcr, path.c_str())) return false;
    const int fd = openat(above, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    const std::unique_ptr<DIR, int (*)(DIR*)> list(fd < 0 ? nullptr : fdopendir(fd), closedir);
    if (!list) return false;
    std::vector<std::string> names;
    while (const dirent* entry = readdir(list.get())) {
        if (strcmp(entry->d_name, ".") != 0 && strcmp(entry->d_name, "..") != 0) names.push_back(entry->d_name);
    }
    for (const std::string& entry : names) {
        const std::string entry_path = path + "/" + entry;
        struct stat status;
        if (fstatat(fd, entry.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) return false;
        errno = ENOTEMPTY;
        const bool is_data = S_ISDIR(status.st_mode)
                                 ? is_linked_data(jcr, fd, entry.c_str(), entry_path, remove)
                                 : status.st_nlink > 1 && path_list_lookup_file(jcr, entry_path.c_str());
        if (!is_data) return false;
        if (remove && !S_ISDIR(status.st_mode) && unlinkat(fd, entry.c_str(), 0) != 0) return false;
    }
    return !remove || unlinkat(above, name, AT_REMOVEDIR) == 0;
}

// --- Places ---------------------------------------------------------------------------------------------------------

namespace {

// Where a name lies.
struct Place {
    int folder;       // or FOLDER_MISSING, WAY_REFUSED
    const char* name; // in it
};

} // namespace

static std::string_view without_slashes(std::string_view name) {
    while (name.ends_with('/')) name.remove_suffix(1);
    return name;
}

static std::string_view folder_of(std::string_view name) {
    return without_slashes(name.substr(0, std::min(name.rfind('/'), name.size())));
}

static TargetName name_of_folder(const JCR* jcr, const ATTR* attr) {
    return target_name(jcr, without_slashes(attr->fname), without_slashes(attr->ofname));
}

static Place find_place(JCR* jcr, const char* saved, const char* path) {
    const char* slash = strrchr(path, '/');
    return {find_target_folder(jcr, target_name(jcr, folder_of(saved), folder_of(path))), slash ? slash + 1 : path};
}

int find_folder_above(JCR* jcr, const ATTR* attr) {
    return find_place(jcr, attr->fname, attr->ofname).folder;
}

static bool has_status(const Place& place, struct stat* status) {
    return place.folder >= 0 && fstatat(place.folder, place.name, status, AT_SYMLINK_NOFOLLOW) == 0;
}

void report_refused(JCR* jcr, const ATTR* attr) {
    Jmsg(jcr, M_ERROR, 0, "Not restored, since %s: %s\n", why_refused(jcr), static_cast<const char*>(attr->ofname));
}

static bool remove_existing(JCR* jcr, const ATTR* attr, const Place& place, const struct stat& existing) {
    DMSG(400, "remove %s\n", attr->ofname);
    bool removed;
    if (S_ISDIR(existing.st_mode)) {
        removed = is_linked_data(jcr, place.folder, place.name, attr->ofname, false) &&
                  is_linked_data(jcr, place.folder, place.name, attr->ofname, true);
    } else {
        removed = unlinkat(place.folder, place.name, 0) == 0;
    }
    if (!removed) {
        berrno error;
        Jmsg(jcr, M_ERROR, 0, "File %s already exists and could not be replaced. ERR=%s.\n", attr->ofname,
             error.bstrerror());
    }
    return removed;
}

static bool has_plenty_of_room(int folder, int64 bytes) {
    constexpr int64 plenty = 1 << 20; // others write as well
    constexpr fsfilcnt_t few_files = 100;
    struct statvfs disk;
    if (fstatvfs(folder, &disk) != 0) return true;
    const bool takes_files = disk.f_files == 0 || disk.f_favail > few_files; // some disks have no limit
    return takes_files && disk.f_bavail * disk.f_frsize >= static_cast<uint64>(std::max<int64>(bytes, 0) + plenty);
}

// A subvolume may have a limit that the disk's numbers don't show.
static bool may_have_limit(int folder) {
    struct statfs disk;
    return fstatfs(folder, &disk) == 0 && disk.f_type == BTRFS_SUPER_MAGIC;
}

// Whether the disk can take one more file and so many bytes more. Only the disk itself knows what it keeps for root and for
// its own use, so one that is nearly full is asked for a file of that size. The place of a removed one may not be free yet:
// it may have other names, or somebody has it open.
static bool has_room(int folder, int64 bytes) {
    if (has_plenty_of_room(folder, bytes) && !may_have_limit(folder)) return true;
    auto is_full = [] { return errno == ENOSPC || errno == EDQUOT; };
    const int file = openat(folder, ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, S_IRUSR);
    if (file < 0) return !is_full();
    const bool has = bytes <= 0 || fallocate(file, 0, 0, bytes) == 0 || !is_full();
    close(file);
    return has;
}

static constexpr int64 BLOCK_UNIT = 512; // of st_blocks

// What the file takes on the disk, as far as its record tells. A backup that keeps holes leaves out whole blocks only, and
// never the last one.
static int64 needed_room(const ATTR* attr) {
    constexpr int64 more = 2 * 65'536, most = INT64_MAX / 4; // nothing is that long but in a damaged record
    if (attr->type != FT_REG) return 0;
    const bool keeps_holes = attr->data_stream == STREAM_SPARSE_DATA || attr->data_stream == STREAM_SPARSE_GZIP_DATA ||
                             attr->data_stream == STREAM_SPARSE_COMPRESSED_DATA;
    const int64 size = std::clamp<int64>(attr->statp.st_size, 0, most);
    if (!keeps_holes) return size;
    return std::min(size, std::clamp<int64>(attr->statp.st_blocks, 0, size / BLOCK_UNIT) * BLOCK_UNIT + more);
}

// On a full disk a file would be removed for one that can't be written.
static bool may_replace(JCR* jcr, const ATTR* attr, const Place& place, const struct stat& existing) {
    const int64 freed = existing.st_nlink == 1 ? existing.st_blocks * BLOCK_UNIT : 0;
    if (attr->type == FT_LNKSAVED || has_room(place.folder, needed_room(attr) - freed)) return true;
    Jmsg(jcr, M_ERROR, 0, "Not restored, since the disk has no room for it; what is there stays: %s\n", attr->ofname);
    return false;
}

static bool make_folder_above(JCR* jcr, ATTR* attr, Place& place) {
    if (!*place.name) {
        Jmsg(jcr, M_ERROR, 0, "Zero length filename: %s\n", attr->fname);
        return false;
    }
    if (place.folder >= 0) return true;
    const TargetName folder = target_name(jcr, folder_of(attr->fname), folder_of(attr->ofname));
    const mode_t mode = attr->statp.st_mode | 0300;
    if (!makepath(attr, folder, mode, mode, attr->statp.st_uid, attr->statp.st_gid, 1)) {
        DMSG(10, "Could not make path. %s\n", attr->ofname);
        return false;
    }
    place.folder = find_target_folder(jcr, folder);
    return place.folder >= 0;
}

// The place of what has been created. Its record may be gone by now, and with it the saved name.
static Place restored_place(JCR* jcr, const ATTR* attr) {
    const char* slash = strrchr(attr->ofname, '/');
    return {target_folder_again(jcr, folder_of(attr->ofname)), slash ? slash + 1 : attr->ofname};
}

int open_restored(JCR* jcr, const ATTR* attr) {
    errno = ENOENT;
    if (*attr->ofname != '/') return -1; // a plug-in's own
    if (is_folder(attr)) {
        const int folder = target_folder_again(jcr, without_slashes(attr->ofname));
        if (folder < 0) errno = ENOENT;
        return folder < 0 ? -1 : fcntl(folder, F_DUPFD_CLOEXEC, 0);
    }
    const Place place = restored_place(jcr, attr);
    const int fd = place.folder < 0 ? -1 : openat(place.folder, place.name, O_PATH | O_NOFOLLOW | O_CLOEXEC);
    struct stat status;
    if (fd >= 0 && fstat(fd, &status) == 0 && (status.st_mode & S_IFMT) == (attr->statp.st_mode & S_IFMT)) return fd;
    if (fd >= 0) close(fd);
    errno = ENOENT;
    return -1;
}

// --- Files, links and nodes -----------------------------------------------------------------------------------------

static int open_for_data(JCR* jcr, ATTR* attr, BFILE* bfd, const Place& place, uint64 flags, mode_t mode,
                         checked_format<const char*, const char*> message) {
    if (is_bopen(bfd)) {
        Jmsg(jcr, M_ERROR, 0, "bpkt already open fid=%d\n", bfd->fid);
        bclose(bfd);
    }
    if (bopenat(bfd, place.folder, place.name, attr->ofname, flags | O_NOFOLLOW, mode) >= 0) return CF_OPEN_FOR_DATA;
    berrno error;
    error.set_errno(bfd->berrno);
    Jmsg(jcr, M_ERROR, 0, message, static_cast<const char*>(attr->ofname), error.bstrerror());
    return CF_ERROR;
}

static int create_regular(JCR* jcr, ATTR* attr, BFILE* bfd, const Place& place) {
    constexpr int flags = O_WRONLY | O_CREAT | O_EXCL;
    DMSG(100, "Create=%s\n", attr->ofname);
    int result = CF_OPEN_FOR_DATA;
    if (is_bopen(bfd) || bopenat(bfd, place.folder, place.name, attr->ofname, flags, UNFINISHED) < 0) {
        // Some file servers refuse such modes.
        result = open_for_data(jcr, attr, bfd, place, flags, S_IRUSR | S_IWUSR, "Could not create %s: ERR=%s\n");
    }
    if (result == CF_OPEN_FOR_DATA && !bfd->cmd_plugin && passes_list_on(jcr)) drop_inherited_lists(bfd->fid);
    return result;
}

// Whether names can't be taken away there (chattr +i, +a). With an empty name it is about the folder itself.
static bool is_locked(int folder, const char* name) {
    struct statx status;
    return statx(folder, name, AT_EMPTY_PATH | AT_SYMLINK_NOFOLLOW, 0, &status) == 0 &&
           status.stx_attributes & (STATX_ATTR_IMMUTABLE | STATX_ATTR_APPEND);
}

// A large file whose data are still to come leaves the one that stands there alone until it is whole: only then it gets its
// name (take_place), so nothing is left of it when the restore breaks off. False: it couldn't take that place, the disk may
// have too little room for both, or it knows no files without a name.
static bool create_beside(JCR* jcr, const ATTR* attr, BFILE* bfd, int replace, const Place& place,
                          const struct stat& existing) {
    constexpr off_t small = 128 * 1024; // such files come in a record or two, and many of them would take longer so
    const bool is_large = attr->type == FT_REG && attr->statp.st_size > small;
    if (!is_large || S_ISDIR(existing.st_mode) || is_bopen(bfd)) return false;
    if (is_locked(place.folder, place.name) || is_locked(place.folder, "")) return false;
    if (!has_plenty_of_room(place.folder, 2 * needed_room(attr))) return false; // others write as well
    const int file = openat(place.folder, ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (file < 0) return false;
    DMSG(100, "Create beside=%s\n", attr->ofname);
    if (passes_list_on(jcr)) drop_inherited_lists(file);
    btake(bfd, file, O_WRONLY);
    bfd->replaces = replace;
    return true;
}

bool create_whole_file(int folder, bool may_inherit, const char* name, const struct stat& saved, std::string_view data,
                       std::span<const FileAttribute> attributes) {
    constexpr int flags = O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC;
    int fd = openat(folder, name, flags, UNFINISHED);
    if (fd < 0 && errno == EEXIST && has_plenty_of_room(folder, static_cast<int64>(data.size())) &&
        !may_have_limit(folder) && unlinkat(folder, name, 0) == 0) {
        fd = openat(folder, name, flags, UNFINISHED);
    }
    if (fd < 0) return false;
    if (may_inherit) drop_inherited_lists(fd);
    const timespec times[] = {{saved.st_atime, 0}, {saved.st_mtime, 0}};
    const auto set = [fd](const FileAttribute& it) { return set_attribute(fd, it.name, it.value) == 0; };
    bool ok = write(fd, data.data(), data.size()) == static_cast<ssize_t>(data.size()) &&
              fchown(fd, saved.st_uid, saved.st_gid) == 0 && // first: it clears the set-id bits of the mode
              fchmod(fd, saved.st_mode & 07777) == 0 && futimens(fd, times) == 0 &&
              std::ranges::all_of(attributes, set); // last: owner and mode take such rights away again
    ok = close(fd) == 0 && ok;
    if (!ok) unlinkat(folder, name, 0);
    return ok;
}

// What was read from a FIFO or a device goes into the one that is there, but not into a device that is mounted (O_EXCL): the
// system would go on with what it has in memory of the old data, and mix both. A file that stands there instead keeps nothing
// of what it had; but one with more names is somebody's under the others.
static int open_in_place(JCR* jcr, ATTR* attr, BFILE* bfd, const Place& place) {
    const int result = open_for_data(jcr, attr, bfd, place, O_WRONLY | O_EXCL, 0, "Could not open %s: ERR=%s\n");
    struct stat status;
    if (result != CF_OPEN_FOR_DATA || bfd->cmd_plugin || fstat(bfd->fid, &status) != 0 || !S_ISREG(status.st_mode)) {
        return result;
    }
    errno = EMLINK;
    if (status.st_nlink == 1 && ftruncate(bfd->fid, 0) == 0) return result;
    berrno error;
    Jmsg(jcr, M_ERROR, 0, "Could not open %s: ERR=%s\n", attr->ofname, error.bstrerror());
    bclose(bfd);
    return CF_ERROR;
}

static int create_node(JCR* jcr, ATTR* attr, BFILE* bfd, const Place& place, bool exists) {
    const mode_t mode = attr->statp.st_mode;
    if (S_ISFIFO(mode)) {
        DMSG(400, "Restore fifo: %s\n", attr->ofname);
        if (mkfifoat(place.folder, place.name, mode) != 0 && errno != EEXIST) {
            berrno error;
            Jmsg(jcr, M_ERROR, 0, "Cannot make fifo %s: ERR=%s\n", attr->ofname, error.bstrerror());
            return CF_ERROR;
        }
    } else if (S_ISSOCK(mode)) {
        DMSG(200, "Skipping restore of socket: %s\n", attr->ofname);
    } else {
        // A new node would lead to the device itself, whose data somebody wanted to keep: he restores elsewhere.
        if (attr->type != FT_SPEC && !exists && is_restored_elsewhere(jcr, attr)) {
            Jmsg(jcr, M_ERROR, 0, "Not restored, since its data would go to the device itself: %s\n", attr->ofname);
            return CF_ERROR;
        }
        DMSG(400, "Restore node: %s\n", attr->ofname);
        if (mknodat(place.folder, place.name, mode, attr->statp.st_rdev) != 0 && errno != EEXIST) {
            berrno error;
            Jmsg(jcr, M_ERROR, 0, "Cannot make node %s: ERR=%s\n", attr->ofname, error.bstrerror());
            return CF_ERROR;
        }
    }
    if (attr->type == FT_SPEC) return CF_CREATED;

    btimer_t* timer = S_ISFIFO(mode) ? start_thread_timer(jcr, pthread_self(), FIFO_TIMEOUT) : nullptr;
    int result = open_in_place(jcr, attr, bfd, place);
    stop_thread_timer(timer);
    return result;
}

static int create_symbolic_link(JCR* jcr, ATTR* attr, const Place& place) {
    DMSG(130, "FT_LNK should restore: %s -> %s\n", attr->ofname, attr->olname);
    if (symlinkat(attr->olname, place.folder, place.name) != 0 && errno != EEXIST) {
        berrno error;
        Jmsg(jcr, M_ERROR, 0, "Could not symlink %s -> %s: ERR=%s\n", attr->ofname, attr->olname, error.bstrerror());
        return CF_ERROR;
    }
    return CF_CREATED;
}

// Whether the file that stands there is still the one that was saved.
static bool is_saved_file(const ATTR* attr, const struct stat& there) {
    const struct stat& saved = attr->statp;
    return (there.st_mode & S_IFMT) == (saved.st_mode & S_IFMT) && there.st_size == saved.st_size &&
           there.st_mtime == saved.st_mtime;
}

static int create_hard_link(JCR* jcr, ATTR* attr, const Place& place, const Place& target) {
    DMSG(130, "Hard link %s => %s\n", attr->ofname, attr->olname);
    errno = ENOENT;
    if (target.folder < 0 || linkat(target.folder, target.name, place.folder, place.name, 0) != 0) {
        berrno error;
        Jmsg(jcr, M_ERROR, 0, "Could not hard link %s -> %s: ERR=%s\n", attr->ofname, attr->olname, error.bstrerror());
        return CF_ERROR;
    }
    return CF_CREATED;
}

static int create_no_directory(JCR* jcr, ATTR* attr, BFILE* bfd, int replace, Place place,
                               const struct stat* existing) {
    bool is_ours = true;
    Place target = {FOLDER_MISSING, ""};
    if (attr->type == FT_LNKSAVED) {
        // Nothing is removed for a link that can't be made, nor for one that is there already.
        target = find_place(jcr, attr->lname, attr->olname);
        struct stat status;
        if (!has_status(target, &status)) return create_hard_link(jcr, attr, place, {FOLDER_MISSING, ""});
        is_ours = path_list_lookup_file(jcr, attr->olname);
        if (!is_ours && !is_saved_file(attr, status)) {
            Jmsg(jcr, M_ERROR, 0,
                 "Not restored: %s was another name of %s, which has changed since and stays as it is. Both can be "
                 "restored to another place.\n",
                 attr->ofname, attr->olname);
            return CF_ERROR;
        }
        if (existing && existing->st_ino == status.st_ino && existing->st_dev == status.st_dev) return CF_CREATED;
    }
    bool written_in_place = attr->type == FT_RAW || attr->type == FT_FIFO;
    bool creates_nothing = S_ISSOCK(attr->statp.st_mode) && attr->type == FT_SPEC;
    const bool takes_place = existing && !written_in_place && !creates_nothing;
    if (takes_place && create_beside(jcr, attr, bfd, replace, place, *existing)) return CF_OPEN_FOR_DATA;
    if (takes_place && (!may_replace(jcr, attr, place, *existing) || !remove_existing(jcr, attr, place, *existing))) {
        return CF_ERROR;
    }
    if (!make_folder_above(jcr, attr, place)) return CF_ERROR;

    int result;
    switch (attr->type) {
    case FT_REGE:
    case FT_REG: result = create_regular(jcr, attr, bfd, place); break;
    case FT_LNK: result = create_symbolic_link(jcr, attr, place); break;
    case FT_LNKSAVED: result = create_hard_link(jcr, attr, place, target); break;
    default: result = create_node(jcr, attr, bfd, place, existing != nullptr);
    }
    if (result == CF_ERROR) return result;
    note_own(jcr, attr, replace);
    return is_ours ? result : int{CF_SKIPPED}; // the owner, mode and times of that file aren't ours to set
}

// What stands there. A folder may be reached through a link.
static bool look_at_existing(JCR* jcr, const ATTR* attr, const Place& place, struct stat* existing) {
    if (!is_folder(attr)) return has_status(place, existing);
    const int folder = find_target_folder(jcr, name_of_folder(jcr, attr));
    return folder >= 0 ? fstat(folder, existing) == 0 : has_status(place, existing);
}

int create_file(JCR* jcr, ATTR* attr, BFILE* bfd, int replace) {
    bfd->reparse_point = false;
    set_portable_backup(bfd);
    const mode_t mode = attr->statp.st_mode;
    DMSG(200, "type=%d newmode=%x file=%s\n", attr->type, mode, attr->ofname);
    DMSG(400, "Replace=%c %d\n", replace, replace);
    if (*attr->ofname != '/') {
        Jmsg(jcr, M_ERROR, 0, "Not restored, since it would get no absolute name: \"%s\", saved as %s\n", attr->ofname,
             attr->fname);
        return CF_ERROR;
    }
    const Place place = find_place(jcr, attr->fname, attr->ofname);
    if (place.folder == WAY_REFUSED) {
        report_refused(jcr, attr);
        return CF_ERROR;
    }
    struct stat existing;
    const bool exists = look_at_existing(jcr, attr, place, &existing);
    if (exists && skipped_by_rule(jcr, attr, replace, existing)) return CF_SKIPPED;

    switch (attr->type) {
    case FT_LNKSAVED:
    case FT_REGE:
    case FT_REG:
    case FT_LNK:
    case FT_SPEC:
    case FT_RAW:
    case FT_FIFO: return create_no_directory(jcr, attr, bfd, replace, place, exists ? &existing : nullptr);
    case FT_REPARSEPT:
    case FT_JUNCTIONPT: bfd->reparse_point = true; [[fallthrough]];
    case FT_DIREND:
    case FT_DIRSTART:
        DMSG(200, "Make dir mode=%o dir=%s\n", mode, attr->ofname);
        return makepath(attr, name_of_folder(jcr, attr), mode, mode | 0300, attr->statp.st_uid, attr->statp.st_gid, 0)
                   ? CF_CREATED
                   : CF_ERROR;
    case FT_DELETED:
        Jmsg(jcr, M_INFO, 0, "Original file %s have been deleted: type=%d\n", attr->fname, attr->type);
        return CF_ERROR;
    case FT_BASE:
        Jmsg(jcr, M_INFO, 0, "Original file %s is in a base job: type=%d\n", attr->fname, attr->type);
        return CF_ERROR;
    case FT_ACCESSERR:
    case FT_LINKERR:
    case FT_STATERR:
    case FT_UNCHANGED:
    case FT_DIRUNCHANGED:
    case FT_ARCHIVE:
    case FT_RECURSEOFF:
    case FT_FSCHANGE:
    case FT_OPENERR:
        Jmsg(jcr, M_ERROR, 0, "Original file %s not saved: type=%d\n", attr->fname, attr->type);
        return CF_ERROR;
    default:
        Jmsg(jcr, M_ERROR, 0, "Unknown file type %d; not restored: %s\n", attr->type, attr->fname);
        PMSG(0, "Unknown file type %d; not restored: %s\n", attr->type, attr->fname);
        return CF_ERROR;
    }
}

void mark_finished(const BFILE* bfd) {
    struct stat now;
    if (fstat(bfd->fid, &now) == 0 && is_unfinished(now)) fchmod(bfd->fid, S_IRUSR | S_IWUSR);
}

// Whether the system has taken all data: quotas and network file systems report a failed write only when a file is closed.
static bool is_written(int file) {
    const int copy = fcntl(file, F_DUPFD_CLOEXEC, 0);
    return copy < 0 || close(copy) == 0;
}

static bool give_name(int file, int folder, const char* name) {
    return linkat(file, "", folder, name, AT_EMPTY_PATH) == 0 || // for root alone, but without /proc
           (errno != EEXIST && linkat(AT_FDCWD, DescriptorName(file), folder, name, AT_SYMLINK_FOLLOW) == 0);
}

// Puts the file without a name into the place. The system names such a file only where there is none yet, so it comes in by
// another name. That is made of the other file's number: it is free unless a restore was killed at this very moment before.
// False with errno.
static bool move_into_place(int file, const Place& place) {
    struct stat other;
    if (!is_written(file)) return false;
    if (!has_status(place, &other)) return give_name(file, place.folder, place.name);
    errno = EISDIR;
    if (S_ISDIR(other.st_mode)) return false;
    const std::string name = ".restored-" + std::to_string(other.st_ino);
    if (!give_name(file, place.folder, name.c_str())) {
        if (errno != EEXIST || unlinkat(place.folder, name.c_str(), 0) != 0) return false;
        if (!give_name(file, place.folder, name.c_str())) return false;
    }
    if (renameat(place.folder, name.c_str(), place.folder, place.name) == 0) return true;
    const int error = errno;
    unlinkat(place.folder, name.c_str(), 0);
    errno = error;
    return false;
}

bool take_place(JCR* jcr, const ATTR* attr, BFILE* bfd) {
    if (!bfd->replaces) return true;
    if (blseek(bfd, 0, SEEK_END) < attr->statp.st_size) {
        remove_unfinished_file(jcr, attr, bfd);
        return false;
    }
    if (!move_into_place(bfd->fid, restored_place(jcr, attr))) {
        berrno error;
        Jmsg(jcr, M_ERROR, 0, "File %s already exists and could not be replaced. ERR=%s.\n", attr->ofname,
             error.bstrerror());
        return false;
    }
    note_own(jcr, attr, std::exchange(bfd->replaces, 0));
    return true;
}

void remove_unfinished_file(JCR* jcr, const ATTR* attr, BFILE* bfd) {
    const bool has_name = !bfd->replaces;
    bclose(bfd);
    if (attr->type != FT_REG && attr->type != FT_REGE) return; // written in place
    const Place place = restored_place(jcr, attr);
    if (has_name && (place.folder < 0 || unlinkat(place.folder, place.name, 0) != 0)) return;
    Jmsg(jcr, M_ERROR, 0, "Not restored, since its end is missing: %s\n", attr->ofname);
}
