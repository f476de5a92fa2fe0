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
#include <sys/stat.h>
#include <unistd.h>

#include "findlib/restored_folders.h"
#include "findlib/system_name.h"
#include "findlib/unfinished.h"
#include "lib/job/attr.h"
#include "lib/job/jcr.h"
#include "lib/job/time_limits.h"
#include "lib/messages/report.h"

// Turns one attribute record into a file system object and answers with a CreateResult.
// create_file finds the target's folder and last name, stops at what the replace rule protects,
// then makes directories through makepath and leaves everything else to create_no_directory.
// Files, links and nodes are created relative to an open folder descriptor. A regular file takes
// two stages: create_regular opens it unfinished and keeps the rule in bfd->replaces, and after
// the caller has written the data, take_place moves it to its name. The path lists of the job
// remember what this restore has made, so that later records may replace it even where the rule
// would protect a file.
static constexpr uint32_t FIFO_TIMEOUT = 60; // seconds in which somebody must read

// The record's type decides, not statp.st_mode. Reparse points and junctions count as folders
// because create_file makes them with makepath too.
static bool is_folder(const ATTR* attr) {
    return attr->type == FT_DIREND || attr->type == FT_DIRSTART || attr->type == FT_REPARSEPT ||
           attr->type == FT_JUNCTIONPT;
}

// --- Places ---------------------------------------------------------------------------------------------------------

// A place's folder may also be FOLDER_MISSING or WAY_REFUSED.

static std::string_view without_slashes(std::string_view name) {
    while (name.ends_with('/')) name.remove_suffix(1);
    // A name of slashes alone ends up empty: "/" gives "", while "/a/b//" gives "/a/b".
    return name;
}

// Without a slash rfind gives npos, which min cuts down to the length, so "b" comes back whole.
// "/a//b" gives "/a", and "/b" gives an empty name for the root.
static std::string_view folder_of(std::string_view name) {
    return without_slashes(name.substr(0, std::min(name.rfind('/'), name.size())));
}

// Folder records may end in a slash. Both names lose it here, so that a folder is looked up in the
// same form that folder_of gives for the files in it.
static TargetName name_of_folder(const JCR* jcr, const ATTR* attr) {
    return target_name(jcr, without_slashes(attr->fname), without_slashes(attr->ofname));
}

// The returned name points into `path`, so the Place mustn't outlive that buffer. For "/a/b/" the
// folder is "/a/b" and the name is empty, which make_folder_above turns down.
static Place find_place(JCR* jcr, const char* saved, const char* path) {
    const char* slash = strrchr(path, '/');
    return {find_target_folder(jcr, target_name(jcr, folder_of(saved), folder_of(path))), slash ? slash + 1 : path};
}

int find_folder_above(JCR* jcr, const ATTR* attr) {
    return find_place(jcr, attr->fname, attr->ofname).folder;
}

// A negative folder stands for FOLDER_MISSING or WAY_REFUSED and must not reach fstatat, which
// would fail or, for AT_FDCWD, look in the working directory. A link is described itself, not what
// it leads to.
static bool has_status(const Place& place, struct stat* status) {
    return place.folder >= 0 && fstatat(place.folder, place.name, status, AT_SYMLINK_NOFOLLOW) == 0;
}

// --- Replacing ------------------------------------------------------------------------------------------------------

// What a record finds in its place is this restore's own (a directory made a moment ago for the files in it, or what an older
// backup had there), what one before it has left that broke off, or somebody's. The rules protect the last only.
static bool is_somebodys(JCR* jcr, const ATTR* attr) {
    const std::string name(without_slashes(attr->ofname));
    // One list that knows the name is enough. So with rule 'n' a file that note_own has noted for
    // an older backup still gives way to the same name in the next one. A folder that merely came
    // into being on the way to something else is in none of the lists, hence the last test.
    return !path_list_lookup(jcr, name.c_str()) && !path_list_lookup_file(jcr, name.c_str()) &&
           !path_list_lookup_link(jcr, name.c_str()) &&
           !(is_folder(attr) && is_made_on_the_way(find_target_folder(jcr, name_of_folder(jcr, attr))));
}

// To be called once the object has its name, since later records take a noted name for this
// restore's own. With rule 'a' no rule asks who made a file, so it is noted only if it has more
// names: a later FT_LNKSAVED record looks its target up in that list.
static void note_own(JCR* jcr, const ATTR* attr, int replace) {
    if (attr->type == FT_LNK && is_restored_elsewhere(jcr, attr)) {
        path_list_add_link(jcr, attr->ofname, attr->olname);
    } else if (replace == 'w' || replace == 'o' || replace == 'n' || attr->statp.st_nlink > 1) {
        path_list_add_file(jcr, attr->ofname);
    }
}

// `existing`: when what stands there was changed last.
static bool skipped_by_rule(JCR* jcr, const ATTR* attr, int replace, time_t existing) {
    // Times are whole seconds, and equal ones count as neither newer nor older. With 1000 saved
    // and 1000 there, both 'w' and 'o' skip the file; with 2000 saved, 'w' replaces it and 'o'
    // skips it. The times are compared first, so the lists are asked only when a skip is likely.
    switch (replace) {
    case 'w':
        if (existing < attr->statp.st_mtime || !is_somebodys(jcr, attr)) return false;
        Jmsg(jcr, M_SKIPPED, 0, "File skipped. Not newer: %s\n", attr->ofname);
        return true;
    case 'o':
        if (attr->statp.st_mtime < existing || !is_somebodys(jcr, attr)) return false;
        Jmsg(jcr, M_SKIPPED, 0, "File skipped. Not older: %s\n", attr->ofname);
        return true;
    case 'n':
        if (!is_somebodys(jcr, attr)) return false;
        Jmsg(jcr, M_SKIPPED, 0, "File skipped. Already exists: %s\n", attr->ofname);
        return true;
    // 'a' ends here: whatever stands there may be replaced.
    default: return false;
    }
}

// A later backup may have something else where an older one had a folder, also one that came only for the data of a hard link.
// Whether the folder `name` of `above` holds nothing but what this restore has made; with `remove`, takes it away. False with
// errno.
static bool holds_only_ours(JCR* jcr, int above, const char* name, const std::string& path, bool remove) {
    // Set in advance for the case that the folder itself isn't ours: clear_folder reports whatever
    // errno holds when this returns false.
    errno = EISDIR;
    const bool is_noted = path_list_lookup(jcr, path.c_str());
    // The folder's dates can't be asked yet, since they change with each entry made in it. An
    // empty one is tested more strictly below.
    if (!is_noted && !is_made_by_restore(jcr, above, name, false)) return false;
    // O_NOFOLLOW keeps the walk inside the tree: a link that stands here makes the call fail
    // instead of leading elsewhere. Once fdopendir has succeeded, the descriptor belongs to `list`
    // and is closed with it.
    const int fd = openat(above, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    const std::unique_ptr<DIR, int (*)(DIR*)> list(fd < 0 ? nullptr : fdopendir(fd), closedir);
    if (!list) return false;
    // The names are collected before anything is removed, because readdir needn't give a
    // consistent listing of a directory that changes meanwhile.
    std::vector<std::string> names;
    while (const dirent* entry = readdir(list.get())) {
        if (strcmp(entry->d_name, ".") != 0 && strcmp(entry->d_name, "..") != 0) names.push_back(entry->d_name);
    }
    errno = EISDIR;
    // Nothing inside speaks for an empty folder, so one that isn't noted must also pass the test
    // by its dates.
    if (names.empty() && !is_noted && !is_made_by_restore(jcr, above, name)) return false;
    for (const std::string& entry : names) {
        const std::string entry_path = path + "/" + entry;
        struct stat status;
        if (fstatat(fd, entry.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) return false;
        // The reason to report if this entry turns out to be somebody's. It is set after fstatat,
        // whose own error would otherwise be lost; a folder below sets its own in the recursion.
        errno = ENOTEMPTY;
        const bool is_ours = S_ISDIR(status.st_mode) ? holds_only_ours(jcr, fd, entry.c_str(), entry_path, remove)
                                                     : path_list_lookup_file(jcr, entry_path.c_str()) ||
                                                           path_list_lookup_link(jcr, entry_path.c_str()) ||
                                                           is_made_by_restore(jcr, fd, entry.c_str());
        if (!is_ours) return false;
        // Folders are left out because the recursive call has already removed them through its
        // last line.
        if (remove && !S_ISDIR(status.st_mode) && unlinkat(fd, entry.c_str(), 0) != 0) return false;
    }
    // Every entry has been removed by now. If another one has come in the meantime, AT_REMOVEDIR
    // fails and leaves the folder with it.
    return !remove || unlinkat(above, name, AT_REMOVEDIR) == 0;
}

void report_refused(JCR* jcr, const ATTR* attr) {
    Jmsg(jcr, M_ERROR, 0, "Not restored, since %s: %s\n", why_refused(jcr), static_cast<const char*>(attr->ofname));
}

static bool clear_folder(JCR* jcr, const ATTR* attr, const Place& place) {
    // The first pass only looks, the second removes. With a single pass, a foreign file deep in
    // the tree would be found after its neighbours had already been deleted.
    if (holds_only_ours(jcr, place.folder, place.name, attr->ofname, false) &&
        holds_only_ours(jcr, place.folder, place.name, attr->ofname, true)) {
        return true;
    }
    berrno error;
    Jmsg(jcr, M_ERROR, 0, "File %s already exists and could not be replaced. ERR=%s.\n", attr->ofname,
         error.bstrerror());
    return false;
}

static bool make_folder_above(JCR* jcr, ATTR* attr, Place& place) {
    // An `ofname` that ends in a slash leaves no name to create in the folder. This is found out
    // before any directory is made for it.
    if (!*place.name) {
        Jmsg(jcr, M_ERROR, 0, "Zero length filename: %s\n", attr->fname);
        return false;
    }
    if (place.folder >= 0) return true;
    const TargetName folder = target_name(jcr, folder_of(attr->fname), folder_of(attr->ofname));
    // The folders take their rights from the file, plus write and search for the owner, without
    // which nothing could be created in them: 0440 becomes 0740.
    const mode_t mode = attr->statp.st_mode | 0300;
    DMSG(400, "Make path %s\n", std::string(folder.path).c_str());
    if (!makepath(attr, folder, mode, mode, attr->statp.st_uid, attr->statp.st_gid, 1)) {
        DMSG(10, "Could not make path. %s\n", attr->ofname);
        return false;
    }
    // makepath answers only yes or no, so the folder is looked up once more. `place` is a
    // reference: the caller goes on with the descriptor that is set here.
    place.folder = find_target_folder(jcr, folder);
    return place.folder >= 0;
}

// The place of what has been created. Its record may be gone by now, and with it the saved name.
static Place restored_place(JCR* jcr, const ATTR* attr) {
    const char* slash = strrchr(attr->ofname, '/');
    return {target_folder_again(jcr, folder_of(attr->ofname)), slash ? slash + 1 : attr->ofname};
}

int open_restored(JCR* jcr, const ATTR* attr) {
    // Whichever way this fails before a system call is made, the caller finds a reason in errno.
    errno = ENOENT;
    if (*attr->ofname != '/') return -1; // a plug-in's own
    if (is_folder(attr)) {
        const int folder = target_folder_again(jcr, without_slashes(attr->ofname));
        if (folder < 0) errno = ENOENT;
        // The caller closes what it gets, so it gets a duplicate; the descriptor from
        // target_folder_again stays open for others.
        return folder < 0 ? -1 : fcntl(folder, F_DUPFD_CLOEXEC, 0);
    }
    const Place place = restored_place(jcr, attr);
    // O_PATH opens nothing for reading or writing, so a FIFO doesn't wait and a device isn't
    // touched. Together with O_NOFOLLOW it gives a symbolic link itself.
    const int fd = place.folder < 0 ? -1 : openat(place.folder, place.name, O_PATH | O_NOFOLLOW | O_CLOEXEC);
    struct stat status;
    // Only the type bits are compared. If the record is a regular file and a link stands there
    // now, the descriptor is closed and the answer is "nothing there".
    if (fd >= 0 && fstat(fd, &status) == 0 && (status.st_mode & S_IFMT) == (attr->statp.st_mode & S_IFMT)) return fd;
    if (fd >= 0) close(fd);
    errno = ENOENT;
    return -1;
}

// --- Regular files --------------------------------------------------------------------------------------------------

bool take_place(JCR* jcr, const ATTR* attr, BFILE* bfd, bool is_damaged) {
    // `replaces` is nonzero from create_regular until the move below has succeeded. Thus a second
    // call does nothing, nor does one for a file that was opened in place.
    if (!bfd->replaces) return true;
    const Place place = restored_place(jcr, attr);
    struct stat existing;
    // The position at the end is the size that was really written. With 700 bytes of 1000 the file
    // is given up if something stands in its place, and is still moved there if the place is free.
    if ((is_damaged || blseek(bfd, 0, SEEK_END) < attr->statp.st_size) && has_status(place, &existing)) {
        remove_unfinished_file(jcr, attr, bfd);
        return false;
    }
    if (!move_into_place(bfd->fid, place, own_name(jcr))) {
        berrno error;
        // The wording depends on what is there after the failure: either something couldn't be
        // replaced, or the name couldn't be created at all.
        checked_format<const char*, const char*> message = "Could not create %s: ERR=%s\n";
        if (has_status(place, &existing)) message = "File %s already exists and could not be replaced. ERR=%s.\n";
        Jmsg(jcr, M_ERROR, 0, message, static_cast<const char*>(attr->ofname), error.bstrerror());
        // Before bclose, since the descriptor is what tells remove_unfinished which file is meant.
        remove_unfinished(bfd->fid, place.folder, own_name(jcr));
        bclose(bfd);
        return false;
    }
    // Reads the rule for note_own and clears it in one step. From here on remove_unfinished_file
    // would just close the file and leave it in place.
    note_own(jcr, attr, std::exchange(bfd->replaces, 0));
    return true;
}

void remove_unfinished_file(JCR* jcr, const ATTR* attr, BFILE* bfd) {
    // A rule that is still set means that the file hasn't got its name yet, so what stands under
    // that name is not touched.
    if (bfd->replaces) {
        remove_unfinished(bfd->fid, restored_place(jcr, attr).folder, own_name(jcr));
        Jmsg(jcr, M_ERROR, 0, "Not restored, since it isn't whole: %s\n", attr->ofname);
    }
    bclose(bfd);
}

static void close_last(JCR* jcr, BFILE* bfd) {
    // A BFILE holds one open file. One left over from an earlier record would lose its descriptor
    // if the next were opened over it.
    if (!is_bopen(bfd)) return;
    Jmsg(jcr, M_ERROR, 0, "bpkt already open fid=%d\n", bfd->fid);
    bclose(bfd);
}

static int create_regular(JCR* jcr, ATTR* attr, BFILE* bfd, int replace, const Place& place) {
    DMSG(100, "Create=%s\n", attr->ofname);
    close_last(jcr, bfd);
    // The new file is opened in the target folder but not under its final name, so what stands
    // there remains until take_place. A failure passes through btake, and its error is read from
    // bfd->berrno.
    if (btake(bfd, open_unfinished(place.folder, own_name(jcr)), O_WRONLY) < 0) {
        berrno error;
        Jmsg(jcr, M_ERROR, 0, "Could not create %s: ERR=%s\n", attr->ofname, error.bstrerror(bfd->berrno));
        return CF_ERROR;
    }
    // Done before any data arrives, so that a list passed on by the folder lets nobody read it in
    // the meantime.
    if (passes_list_on(jcr)) drop_inherited_lists(bfd->fid);
    // Set last: the rule's letter is nonzero, and that is how take_place and
    // remove_unfinished_file recognize an unfinished file.
    bfd->replaces = replace;
    return CF_OPEN_FOR_DATA;
}

bool create_whole_file(const Place& place, OwnName& own, bool may_inherit, const struct stat& saved,
                       std::string_view data, std::span<const FileAttribute> attributes) {
    const int file = open_unfinished(place.folder, own);
    if (file < 0) return false;
    if (may_inherit) drop_inherited_lists(file);
    // The record's times are used in whole seconds, with the nanoseconds at zero.
    const timespec times[] = {{saved.st_atime, 0}, {saved.st_mtime, 0}};
    const auto set = [file](const FileAttribute& it) { return set_attribute(file, it.name, it.value) == 0; };
    // The chain stops at the first failure, and a short write is one. The times follow the data
    // because writing would date the file anew. The move is last, so the name leads to the old
    // file or to the complete new one. The mask takes the type bits off: 0100644 becomes 0644.
    const bool ok = write(file, data.data(), data.size()) == static_cast<ssize_t>(data.size()) &&
                    fchown(file, saved.st_uid, saved.st_gid) == 0 && // first: it takes other rights away
                    std::ranges::all_of(attributes, set) && fchmod(file, saved.st_mode & 07777) == 0 &&
                    futimens(file, times) == 0 && move_into_place(file, place, own);
    if (!ok) remove_unfinished(file, place.folder, own);
    // close stands on the left so that it runs after a failure too.
    return close(file) == 0 && ok;
}

// --- Links and nodes ------------------------------------------------------------------------------------------------

// What was read from a FIFO or a device goes into the one that is there, but not into a device that is mounted (O_EXCL): the
// system would go on with what it has in memory of the old data, and mix both. A file that stands there instead keeps nothing
// of what it had; but one with more names is somebody's under the others.
static int open_in_place(JCR* jcr, ATTR* attr, BFILE* bfd, const Place& place) {
    close_last(jcr, bfd);
    // Without O_CREAT only what is there can be opened. O_TRUNC is left out as well, since the
    // number of names must be known before a regular file is emptied.
    constexpr int flags = O_WRONLY | O_EXCL | O_NOFOLLOW;
    DMSG(400, "open %s flags=0x%x\n", attr->ofname, flags);
    struct stat status;
    if (bopenat(bfd, place.folder, place.name, attr->ofname, flags, 0) >= 0) {
        if (bfd->cmd_plugin || fstat(bfd->fid, &status) != 0 || !S_ISREG(status.st_mode)) return CF_OPEN_FOR_DATA;
        // The reason to report when the file has several names: nothing else sets errno then,
        // while a failing ftruncate puts its own there.
        errno = EMLINK;
        if (status.st_nlink == 1 && ftruncate(bfd->fid, 0) == 0) return CF_OPEN_FOR_DATA;
    }
    berrno error;
    Jmsg(jcr, M_ERROR, 0, "Could not open %s: ERR=%s\n", attr->ofname, error.bstrerror());
    bclose(bfd);
    return CF_ERROR;
}

// Closed to others, also to those whom the folder's list would let in, until it gets its own mode.
static bool make_node(JCR* jcr, int folder, const char* name, const struct stat& saved) {
    // Only the type comes from the record; the mode is 0600 for now. A saved 0020666 is created as
    // 0020600.
    if (mknodat(folder, name, (saved.st_mode & S_IFMT) | S_IRUSR | S_IWUSR, saved.st_rdev) != 0) return false;
    // The node must be opened to drop its lists, and O_PATH does that without touching the device
    // or waiting at the FIFO. If the folder passes none on, or opening fails, the node counts as
    // made.
    const int node = passes_list_on(jcr) ? openat(folder, name, O_PATH | O_NOFOLLOW | O_CLOEXEC) : -1;
    if (node < 0) return true;
    drop_inherited_lists(node);
    close(node);
    return true;
}

static int create_node(JCR* jcr, ATTR* attr, BFILE* bfd, const Place& place, bool exists) {
    const mode_t mode = attr->statp.st_mode;
    const bool is_fifo = S_ISFIFO(mode);
    // A FIFO is exempt because it leads to no device, and so is FT_SPEC, which brings no data. If
    // something stands there already, it is opened further down instead of being made.
    if (!is_fifo && attr->type != FT_SPEC && !exists && is_restored_elsewhere(jcr, attr)) {
        // A new node would lead to the device itself, whose data somebody wanted to keep: he restores elsewhere.
        Jmsg(jcr, M_ERROR, 0, "Not restored, since its data would go to the device itself: %s\n", attr->ofname);
        return CF_ERROR;
    } else if (attr->type == FT_SPEC || !exists) {
        DMSG(400, "Restore %s: %s\n", is_fifo ? "fifo" : "node", attr->ofname);
        // make_in_place supplies the name to create under, which is why the function doesn't use
        // place.name. FT_SPEC comes here even if something stands there; the types with data only
        // if the place is free.
        const auto make = [&](const char* name) { return make_node(jcr, place.folder, name, attr->statp); };
        if (!make_in_place(place, own_name(jcr), make)) {
            berrno error;
            Jmsg(jcr, M_ERROR, 0, "Cannot make %s %s: ERR=%s\n", is_fifo ? "fifo" : "node", attr->ofname,
                 error.bstrerror());
            return CF_ERROR;
        }
    }
    if (attr->type == FT_SPEC) {
        DMSG(400, "FT_SPEC %s\n", attr->ofname);
        return CF_CREATED;
    }
    DMSG(400, "FT_RAW|FT_FIFO %s\n", attr->ofname);
    if (is_fifo) DMSG(400, "Set FIFO timer\n");
    // Opening a FIFO for writing waits until somebody opens it for reading. The timer limits this
    // thread's wait to FIFO_TIMEOUT and is stopped as soon as the open returns; devices get none.
    btimer_t* timer = is_fifo ? start_thread_timer(jcr, pthread_self(), FIFO_TIMEOUT) : nullptr;
    int result = open_in_place(jcr, attr, bfd, place);
    stop_thread_timer(timer);
    return result;
}

static int create_symbolic_link(JCR* jcr, ATTR* attr, const Place& place) {
    DMSG(130, "FT_LNK should restore: %s -> %s\n", attr->ofname, attr->olname);
    // The target is stored as it is written, and it needn't exist.
    const auto make = [&](const char* name) { return symlinkat(attr->olname, place.folder, name) == 0; };
    if (make_in_place(place, own_name(jcr), make)) return CF_CREATED;
    berrno error;
    Jmsg(jcr, M_ERROR, 0, "Could not symlink %s -> %s: ERR=%s\n", attr->ofname, attr->olname, error.bstrerror());
    return CF_ERROR;
}

// Whoever restores elsewhere may give the result away, and with another name of a live file that file as well. Below `where` a full
// name stays (build_attr_output_fnames); rename rules have no such folder, so they must have moved the target too.
static bool may_link(JCR* jcr, const ATTR* attr) {
    // Nothing more is asked without rename rules, in the old place, or if the rules have changed
    // the target's name too. Otherwise the target must be a file that this restore has made. Say
    // the rules move /a/x to /b/x but leave its target /c/y alone: then the link is made only if
    // /c/y is in the list.
    if (*attr->olname != '/') return false;
    return !jcr->where_bregexp || !is_restored_elsewhere(jcr, attr) || strcmp(attr->olname, attr->lname) != 0 ||
           path_list_lookup_file(jcr, attr->olname);
}

// Whether the file that stands there is still the one that was saved.
static bool is_saved_file(const ATTR* attr, const struct stat& there) {
    // Kind, size and time in whole seconds must agree. Owner and mode aren't compared.
    const struct stat& saved = attr->statp;
    return (there.st_mode & S_IFMT) == (saved.st_mode & S_IFMT) && there.st_size == saved.st_size &&
           there.st_mtime == saved.st_mtime;
}

static int create_hard_link(JCR* jcr, ATTR* attr, const Place& place, const Place& target) {
    DMSG(130, "Hard link %s => %s\n", attr->ofname, attr->olname);
    // The reason for the message if there is no target folder and therefore no system call that
    // could set one.
    errno = ENOENT;
    // With flags 0 a symbolic link as the target gets another name itself; it isn't followed.
    const auto make = [&](const char* name) { return linkat(target.folder, target.name, place.folder, name, 0) == 0; };
    if (target.folder >= 0 && make_in_place(place, own_name(jcr), make)) return CF_CREATED;
    berrno error;
    Jmsg(jcr, M_ERROR, 0, "Could not hard link %s -> %s: ERR=%s\n", attr->ofname, attr->olname, error.bstrerror());
    return CF_ERROR;
}

static int create_no_directory(JCR* jcr, ATTR* attr, BFILE* bfd, int replace, Place place,
                               const struct stat* existing) {
    // No socket is made, but the record counts as done.
    if (attr->type == FT_SPEC && S_ISSOCK(attr->statp.st_mode)) {
        DMSG(200, "Skipping restore of socket: %s\n", attr->ofname);
        return CF_CREATED;
    }
    // Becomes false for just one case: a hard link to an unchanged file that this restore hasn't
    // made. The link is created, but the result is CF_SKIPPED.
    bool is_ours = true;
    Place target = {FOLDER_MISSING, ""};
    if (attr->type == FT_LNKSAVED) {
        // Nothing is removed for a link that can't be made, nor for one that is there already.
        if (may_link(jcr, attr)) target = find_place(jcr, attr->lname, attr->olname);
        struct stat status;
        // The missing folder makes create_hard_link fail without trying, so this call serves for
        // its message and CF_ERROR.
        if (!has_status(target, &status)) return create_hard_link(jcr, attr, place, {FOLDER_MISSING, ""});
        is_ours = path_list_lookup_file(jcr, attr->olname);
        if (!is_ours && !is_saved_file(attr, status)) {
            Jmsg(jcr, M_ERROR, 0,
                 "Not restored: %s was another name of %s, which has changed since and stays as it is. Both can be "
                 "restored to another place.\n",
                 attr->ofname, attr->olname);
            return CF_ERROR;
        }
        // Both names lead to the same file already. The device is compared too, since inode
        // numbers are unique only within one file system.
        if (existing && existing->st_ino == status.st_ino && existing->st_dev == status.st_dev) return CF_CREATED;
    }
    if (existing && S_ISDIR(existing->st_mode)) {
        // One without a record of its own stands there for files that the file set names behind the link.
        if (attr->type == FT_LNK && is_made_on_the_way(find_target_folder(jcr, name_of_folder(jcr, attr)))) {
            Jmsg(jcr, M_WARNING, 0, "Restored link %s gives way to a folder of the same name.\n", attr->ofname);
            return CF_SKIPPED;
        }
        // A file, link or node can't be moved over a directory, so the folder has to go first, and
        // only if all in it is ours.
        if (!clear_folder(jcr, attr, place)) return CF_ERROR;
        if (attr->type == FT_LNK) {
            Jmsg(jcr, M_WARNING, 0,
                 "Restored folder %s gives way to a link of the same name, with all that was in it.\n", attr->ofname);
        }
    }
    if (!make_folder_above(jcr, attr, place)) return CF_ERROR;
    // Before anything is created, because a new entry changes the folder's time. It needs the
    // descriptor that make_folder_above may have just filled in.
    if (jcr->keep_path_list) restored_folders(jcr).note_time(place.folder);

    int result;
    switch (attr->type) {
    case FT_REGE:
    // Returns at once, without note_own: the file has no name yet, and take_place notes it when it
    // gets one.
    case FT_REG: return create_regular(jcr, attr, bfd, replace, place);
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
    // If no folder can be reached by that name, something else may still stand there, such as a
    // file, and the replace rule must see it.
    return folder >= 0 ? fstat(folder, existing) == 0 : has_status(place, existing);
}

int create_file(JCR* jcr, ATTR* attr, BFILE* bfd, int replace) {
    bfd->reparse_point = false;
    set_portable_backup(bfd);
    const mode_t mode = attr->statp.st_mode;
    DMSG(200, "type=%d newmode=%x file=%s\n", attr->type, mode, attr->ofname);
    DMSG(400, "Replace=%c %d\n", replace, replace);
    // Places are found from the root, so a relative name would depend on the working directory of
    // the process.
    if (*attr->ofname != '/') {
        Jmsg(jcr, M_ERROR, 0, "Not restored, since it would get no absolute name: \"%s\", saved as %s\n", attr->ofname,
             attr->fname);
        return CF_ERROR;
    }
    const Place place = find_place(jcr, attr->fname, attr->ofname);
    // FOLDER_MISSING, by contrast, goes on: has_status then finds nothing, and the folder is made
    // later.
    if (place.folder == WAY_REFUSED) {
        report_refused(jcr, attr);
        return CF_ERROR;
    }
    struct stat existing;
    const bool exists = look_at_existing(jcr, attr, place, &existing);
    // `existing` is filled only if `exists` is true. The rule gets its time through time_before
    // and not straight from st_mtime, since a folder's time changes when this restore puts
    // something in it.
    if (exists && skipped_by_rule(jcr, attr, replace, restored_folders(jcr).time_before(existing))) return CF_SKIPPED;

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
        // The folder gets its saved mode, those above also write and search for the owner: 0555
        // gives 0755 for them. The last argument is 0, unlike in make_folder_above.
        return makepath(attr, name_of_folder(jcr, attr), mode, mode | 0300, attr->statp.st_uid, attr->statp.st_gid, 0)
                   ? CF_CREATED
                   : CF_ERROR;
    // From here on the types bring nothing that could be created. The result is CF_ERROR even
    // where the message is just information.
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
