// Creates what an attribute record describes, by the job's replace rule.
#include "findlib/create_file.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "findlib/streams.h"
#include "findlib/system_name.h"
#include "lib/core/timers.h"
#include "lib/job/attr.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

static constexpr uint32_t FIFO_TIMEOUT = 60; // seconds in which somebody must read

// --- Replacing ------------------------------------------------------------------------------------------------------

// The rules protect what was there before the restore: a directory made a moment ago for the files in it still gets its
// owner, mode and times, and a file from an older backup gives way to that of a later one.
static bool is_own(JCR* jcr, const ATTR* attr) {
    const bool folder = attr->type == FT_DIREND || attr->type == FT_DIRSTART;
    return folder ? path_list_lookup(jcr, attr->ofname)
                  : path_list_lookup_file(jcr, attr->ofname) || path_list_lookup_link(jcr, attr->ofname);
}

static void note_own(JCR* jcr, const ATTR* attr, int replace) {
    if (attr->type == FT_LNK && is_restored_elsewhere(jcr, attr)) {
        path_list_add_link(jcr, attr->ofname);
    } else if (replace == 'w' || replace == 'o' || replace == 'n' || attr->statp.st_nlink > 1) {
        path_list_add_file(jcr, attr->ofname);
    }
}

// Of a file until it is whole. The sticky bit means nothing to the system there, and nobody sets it: what a restore has
// left that was killed in the middle of a file is known by it, and no rule protects that.
static constexpr mode_t UNFINISHED = S_ISVTX | S_IRUSR | S_IWUSR;

static bool is_unfinished(const struct stat& existing) {
    return existing.st_mode == (S_IFREG | UNFINISHED);
}

static bool skipped_by_rule(JCR* jcr, const ATTR* attr, int replace, const struct stat& existing) {
    if (is_unfinished(existing)) return false;
    switch (replace) {
    case 'w':
        if (existing.st_mtime < attr->statp.st_mtime || is_own(jcr, attr)) return false;
        Jmsg(jcr, M_SKIPPED, 0, N_("File skipped. Not newer: %s\n"), attr->ofname);
        return true;
    case 'o':
        if (attr->statp.st_mtime < existing.st_mtime || is_own(jcr, attr)) return false;
        Jmsg(jcr, M_SKIPPED, 0, N_("File skipped. Not older: %s\n"), attr->ofname);
        return true;
    case 'n':
        if (is_own(jcr, attr)) return false;
        Jmsg(jcr, M_SKIPPED, 0, N_("File skipped. Already exists: %s\n"), attr->ofname);
        return true;
    default: return false;
    }
}

// The data of a hard link may come under a name that had gone by the time of a later backup, which has something else
// where its folder was. Lists what the folder holds, the deepest first. False: not all of it is such data.
static bool holds_linked_data_only(JCR* jcr, const std::string& folder, std::vector<std::string>& entries) {
    if (!path_list_lookup(jcr, folder.c_str())) return false;
    const std::unique_ptr<DIR, int (*)(DIR*)> list(opendir(SystemName(folder.c_str())), closedir);
    if (!list) return false;
    while (const dirent* entry = readdir(list.get())) {
        if (strcmp(entry->d_name, ".") == 0 || strcmp(entry->d_name, "..") == 0) continue;
        const std::string name = folder + "/" + entry->d_name;
        struct stat status;
        if (lstat(SystemName(name.c_str()), &status) != 0) return false;
        if (S_ISDIR(status.st_mode)) {
            if (!holds_linked_data_only(jcr, name, entries)) return false;
        } else if (status.st_nlink > 1 && path_list_lookup_file(jcr, name.c_str())) {
            entries.push_back(name);
        } else {
            return false;
        }
    }
    entries.push_back(folder);
    return true;
}

static bool remove_existing(JCR* jcr, const ATTR* attr, const struct stat& existing) {
    std::vector<std::string> entries;
    const bool gives_way = S_ISDIR(existing.st_mode) && holds_linked_data_only(jcr, attr->ofname, entries);
    if (!gives_way) entries = {attr->ofname};
    for (const std::string& name : entries) {
        DMSG(400, "remove %s\n", name.c_str());
        const SystemName path(name.c_str());
        if ((gives_way ? remove(path) : unlink(path)) == 0) continue;
        berrno error;
        Jmsg(jcr, M_ERROR, 0, N_("File %s already exists and could not be replaced. ERR=%s.\n"), attr->ofname,
             error.bstrerror());
        return false;
    }
    return true;
}

// --- The folder above -----------------------------------------------------------------------------------------------

static bool path_already_seen(JCR* jcr, const char* path, int length) {
    if (!jcr->cached_path) {
        jcr->cached_path = get_pool_memory(PM_FNAME);
    } else if (length == jcr->cached_pnl && strcmp(path, jcr->cached_path) == 0) {
        return true;
    }
    pm_strcpy(jcr->cached_path, path);
    jcr->cached_pnl = length;
    return false;
}

// Where a later backup has a folder, a file that this restore has made gives way: it is an older backup's, or came for its
// data alone, which have another name by now. False after a message.
static bool clear_way_for_folder(JCR* jcr, char* path) {
    if (!jcr->path_list) return true;
    for (char* end = path; *end;) {
        end += strspn(end, "/");
        end += strcspn(end, "/");
        const char behind = *end;
        *end = 0;
        struct stat there;
        const bool is_in_way = path_list_lookup_file(jcr, path) && lstat(SystemName(path), &there) == 0 &&
                               !S_ISDIR(there.st_mode) && !S_ISLNK(there.st_mode);
        const bool ok = !is_in_way || unlink(SystemName(path)) == 0;
        if (!ok) {
            berrno error;
            Jmsg(jcr, M_ERROR, 0, N_("File %s already exists and could not be replaced. ERR=%s.\n"), path,
                 error.bstrerror());
        }
        *end = behind;
        if (!ok) return false;
    }
    return true;
}

static bool make_folder_above(JCR* jcr, ATTR* attr) {
    char* slash = strrchr(attr->ofname, '/');
    if (!slash || !slash[1]) {
        Jmsg(jcr, M_ERROR, 0, N_("Zero length filename: %s\n"), attr->fname);
        return false;
    }
    if (slash == attr->ofname) return true;
    *slash = 0;
    bool ok = path_already_seen(jcr, attr->ofname, static_cast<int>(slash - attr->ofname));
    if (!ok) {
        DMSG(50, "Make path %s\n", attr->ofname);
        mode_t mode = attr->statp.st_mode | 0300;
        ok = clear_way_for_folder(jcr, attr->ofname) &&
             makepath(attr, attr->ofname, mode, mode, attr->statp.st_uid, attr->statp.st_gid, 1);
        if (!ok) {
            DMSG(10, "Could not make path. %s\n", attr->ofname);
            jcr->cached_pnl = 0;
        }
    }
    *slash = '/';
    return ok;
}

// --- Files, links and nodes -----------------------------------------------------------------------------------------

static int open_for_data(JCR* jcr, ATTR* attr, BFILE* bfd, uint64 flags, mode_t mode,
                         checked_format<const char*, const char*> message) {
    if (is_bopen(bfd)) {
        Jmsg(jcr, M_ERROR, 0, N_("bpkt already open fid=%d\n"), bfd->fid);
        bclose(bfd);
    }
    if (bopen(bfd, attr->ofname, flags, mode) >= 0) return CF_OPEN_FOR_DATA;
    berrno error;
    error.set_errno(bfd->berrno);
    Jmsg(jcr, M_ERROR, 0, message, static_cast<const char*>(attr->ofname), error.bstrerror());
    return CF_ERROR;
}

static int create_regular(JCR* jcr, ATTR* attr, BFILE* bfd) {
    constexpr int flags = O_WRONLY | O_CREAT | O_EXCL;
    DMSG(100, "Create=%s\n", attr->ofname);
    if (!is_bopen(bfd) && bopen(bfd, attr->ofname, flags, UNFINISHED) >= 0) return CF_OPEN_FOR_DATA;
    // Some file servers refuse the sticky bit.
    return open_for_data(jcr, attr, bfd, flags, S_IRUSR | S_IWUSR, N_("Could not create %s: ERR=%s\n"));
}

static int create_node(JCR* jcr, ATTR* attr, BFILE* bfd, bool exists) {
    const mode_t mode = attr->statp.st_mode;
    if (S_ISFIFO(mode)) {
        DMSG(400, "Restore fifo: %s\n", attr->ofname);
        if (mkfifo(SystemName(attr->ofname), mode) != 0 && errno != EEXIST) {
            berrno error;
            Jmsg(jcr, M_ERROR, 0, N_("Cannot make fifo %s: ERR=%s\n"), attr->ofname, error.bstrerror());
            return CF_ERROR;
        }
    } else if (S_ISSOCK(mode)) {
        DMSG(200, "Skipping restore of socket: %s\n", attr->ofname);
    } else {
        // A new node would lead to the device itself, whose data somebody wanted to keep: he restores elsewhere.
        if (attr->type != FT_SPEC && !exists && is_restored_elsewhere(jcr, attr)) {
            Jmsg(jcr, M_ERROR, 0, N_("Not restored, since its data would go to the device itself: %s\n"), attr->ofname);
            return CF_ERROR;
        }
        DMSG(400, "Restore node: %s\n", attr->ofname);
        if (mknod(SystemName(attr->ofname), mode, attr->statp.st_rdev) != 0 && errno != EEXIST) {
            berrno error;
            Jmsg(jcr, M_ERROR, 0, N_("Cannot make node %s: ERR=%s\n"), attr->ofname, error.bstrerror());
            return CF_ERROR;
        }
    }
    if (attr->type == FT_SPEC) return CF_CREATED;

    btimer_t* timer = S_ISFIFO(mode) ? start_thread_timer(jcr, pthread_self(), FIFO_TIMEOUT) : nullptr;
    // A FIFO or device takes no notice of O_TRUNC; a file that stands there instead keeps nothing of what it had.
    int result = open_for_data(jcr, attr, bfd, O_WRONLY | O_TRUNC, 0, N_("Could not open %s: ERR=%s\n"));
    stop_thread_timer(timer);
    return result;
}

static int create_symbolic_link(JCR* jcr, ATTR* attr) {
    DMSG(130, "FT_LNK should restore: %s -> %s\n", attr->ofname, attr->olname);
    if (symlink(attr->olname, SystemName(attr->ofname)) != 0 && errno != EEXIST) {
        berrno error;
        Jmsg(jcr, M_ERROR, 0, N_("Could not symlink %s -> %s: ERR=%s\n"), attr->ofname, attr->olname,
             error.bstrerror());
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

static int create_hard_link(JCR* jcr, ATTR* attr) {
    DMSG(130, "Hard link %s => %s\n", attr->ofname, attr->olname);
    if (link(SystemName(attr->olname), SystemName(attr->ofname)) != 0) {
        berrno error;
        Jmsg(jcr, M_ERROR, 0, N_("Could not hard link %s -> %s: ERR=%s\n"), attr->ofname, attr->olname,
             error.bstrerror());
        return CF_ERROR;
    }
    return CF_CREATED;
}

static int create_no_directory(JCR* jcr, ATTR* attr, BFILE* bfd, int replace, const struct stat* existing) {
    bool is_ours = true;
    if (attr->type == FT_LNKSAVED) {
        // Nothing is removed for a link that can't be made, nor for one that is there already.
        struct stat target;
        if (lstat(SystemName(attr->olname), &target) != 0) return create_hard_link(jcr, attr);
        is_ours = path_list_lookup_file(jcr, attr->olname);
        if (!is_ours && !is_saved_file(attr, target)) {
            Jmsg(jcr, M_ERROR, 0,
                 N_("Not restored: %s was another name of %s, which has changed since and stays as it is. Both can be "
                    "restored to another place.\n"),
                 attr->ofname, attr->olname);
            return CF_ERROR;
        }
        if (existing && existing->st_ino == target.st_ino && existing->st_dev == target.st_dev) return CF_CREATED;
    }
    bool written_in_place = attr->type == FT_RAW || attr->type == FT_FIFO;
    bool creates_nothing = S_ISSOCK(attr->statp.st_mode) && attr->type == FT_SPEC;
    const bool takes_place = existing && !written_in_place && !creates_nothing;
    if (takes_place && !remove_existing(jcr, attr, *existing)) return CF_ERROR;
    if (!make_folder_above(jcr, attr)) return CF_ERROR;

    int result;
    switch (attr->type) {
    case FT_REGE:
    case FT_REG: result = create_regular(jcr, attr, bfd); break;
    case FT_LNK: result = create_symbolic_link(jcr, attr); break;
    case FT_LNKSAVED: result = create_hard_link(jcr, attr); break;
    default: result = create_node(jcr, attr, bfd, existing != nullptr);
    }
    if (result == CF_ERROR) return result;
    note_own(jcr, attr, replace);
    return is_ours ? result : int{CF_SKIPPED}; // the owner, mode and times of that file aren't ours to set
}

int create_file(JCR* jcr, ATTR* attr, BFILE* bfd, int replace) {
    bfd->reparse_point = false;
    set_portable_backup(bfd);
    const mode_t mode = attr->statp.st_mode;
    DMSG(200, "type=%d newmode=%x file=%s\n", attr->type, mode, attr->ofname);
    DMSG(400, "Replace=%c %d\n", replace, replace);
    if (!stay_below_prefix(jcr, attr)) return CF_ERROR;

    struct stat existing;
    const bool exists = lstat(SystemName(attr->ofname), &existing) == 0;
    if (exists && skipped_by_rule(jcr, attr, replace, existing)) return CF_SKIPPED;

    switch (attr->type) {
    case FT_LNKSAVED:
    case FT_REGE:
    case FT_REG:
    case FT_LNK:
    case FT_SPEC:
    case FT_RAW:
    case FT_FIFO: return create_no_directory(jcr, attr, bfd, replace, exists ? &existing : nullptr);
    case FT_REPARSEPT:
    case FT_JUNCTIONPT: bfd->reparse_point = true; [[fallthrough]];
    case FT_DIREND:
    case FT_DIRSTART:
        DMSG(200, "Make dir mode=%o dir=%s\n", mode, attr->ofname);
        if (!clear_way_for_folder(jcr, attr->ofname)) return CF_ERROR;
        return makepath(attr, attr->ofname, mode, mode | 0300, attr->statp.st_uid, attr->statp.st_gid, 0) ? CF_CREATED
                                                                                                          : CF_ERROR;
    case FT_DELETED:
        Jmsg(jcr, M_INFO, 0, N_("Original file %s have been deleted: type=%d\n"), attr->fname, attr->type);
        return CF_ERROR;
    case FT_BASE:
        Jmsg(jcr, M_INFO, 0, N_("Original file %s is in a base job: type=%d\n"), attr->fname, attr->type);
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
        Jmsg(jcr, M_ERROR, 0, N_("Original file %s not saved: type=%d\n"), attr->fname, attr->type);
        return CF_ERROR;
    default:
        Jmsg(jcr, M_ERROR, 0, N_("Unknown file type %d; not restored: %s\n"), attr->type, attr->fname);
        PMSG(0, N_("Unknown file type %d; not restored: %s\n"), attr->type, attr->fname);
        return CF_ERROR;
    }
}

void mark_finished(const BFILE* bfd) {
    struct stat now;
    if (fstat(bfd->fid, &now) == 0 && is_unfinished(now)) fchmod(bfd->fid, S_IRUSR | S_IWUSR);
}

void remove_unfinished_file(JCR* jcr, const ATTR* attr) {
    if (attr->type != FT_REG && attr->type != FT_REGE) return; // written in place
    if (unlink(SystemName(attr->ofname)) != 0) return;
    Jmsg(jcr, M_ERROR, 0, N_("Not restored, since its end is missing: %s\n"), attr->ofname);
}
