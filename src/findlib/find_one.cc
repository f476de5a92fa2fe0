// The walk down one tree: the status of each name, hard links, symbolic links, and the directories with their entries.
// Which files are let in, and whether one has changed, is decided in find.cc.
#include <cerrno>
#include <climits>
#include <cstring>
#include <deque>
#include <memory>
#include <string>
#include <utility>

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include "findlib/find.h"
#include "findlib/linked_folders.h"
#include "findlib/match.h"
#include "findlib/read_ahead.h"
#include "findlib/system_name.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/shown_name.h"

// --- Hard links -----------------------------------------------------------------------------------------------------

namespace {

bool may_have_links(const struct stat& status) {
    return status.st_nlink > 1 && !S_ISDIR(status.st_mode) && !S_ISLNK(status.st_mode);
}

// The system gives a deleted file's inode to the next new file: two files with one number are told apart by this.
int64 birth_time(const FF_PKT* ff) {
    struct statx status;
    if (statx(ff->folder, SystemName(ff->folder_entry), AT_SYMLINK_NOFOLLOW, STATX_BTIME, &status) != 0 ||
        !(status.stx_mask & STATX_BTIME)) {
        return 0;
    }
    return status.stx_btime.tv_sec * 1'000'000'000LL + status.stx_btime.tv_nsec;
}

// --- Directories ----------------------------------------------------------------------------------------------------

// The entries of one directory in its own order, which is also the order on the volume and the fastest to read. Some names
// are known in advance, so that these files can be opened and their data asked for.
class Entries {
public:
    ~Entries() {
        if (dir_) closedir(dir_);
    }
    bool open(int folder, const char* name, bool leave_access_time) {
        int fd = openat(folder, SystemName(name), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (fd >= 0 && leave_access_time) fcntl(fd, F_SETFL, O_NOATIME);
        if (fd >= 0 && !(dir_ = fdopendir(fd))) {
            int error = errno;
            close(fd);
            errno = error;
        }
        return dir_ != nullptr;
    }
    // Null at the end; then `error` is set if it isn't the true end. The name is valid until the next call. `file`: its
    // descriptor, now the caller's, if it was opened ahead, else -1.
    const char* next(ReadAhead* read_ahead, int& file) {
        while (dir_ && known_ + AT_ONCE <= AHEAD && read(AT_ONCE, read_ahead)) {
        }
        if (known_ == 0) return nullptr;
        known_--;
        const char* name = names_.data() + position_;
        position_ += strlen(name) + 1;
        file = opened_.empty() ? -1 : opened_.front()->take(name);
        if (!opened_.empty() && opened_.front()->is_over()) opened_.pop_front();
        return name;
    }
    // While the walk is in a folder below, which may take long and have many files itself.
    void close_files() { opened_.clear(); }
    // Reads the rest into memory and gives the descriptor back.
    void read_all() {
        while (read(AHEAD, nullptr)) {
        }
        closedir(dir_);
        dir_ = nullptr;
    }
    int descriptor() const { return dir_ ? dirfd(dir_) : -1; }

    int error = 0;

private:
    static constexpr size_t AHEAD = 100, AT_ONCE = FilesAhead::MOST;

    // Reads so many names more. False at the end of the directory.
    bool read(size_t count, ReadAhead* read_ahead) {
        if (at_end_) return false;
        names_.erase(0, position_);
        position_ = 0;
        std::string files;
        while (count > 0) {
            errno = 0;
            const dirent* entry = readdir(dir_);
            if (!entry) {
                error = errno;
                at_end_ = true;
                break;
            }
            const char* name = entry->d_name;
            if (strcmp(name, ".") == 0 || strcmp(name, "..") == 0) continue;
            const size_t size = strlen(name) + 1;
            names_.append(name, size);
            if (read_ahead && entry->d_type == DT_REG) files.append(name, size);
            known_++;
            count--;
        }
        auto opened = files.empty() ? nullptr : read_ahead->ask_for(dirfd(dir_), std::move(files));
        if (opened) opened_.push_back(std::move(opened));
        return !at_end_;
    }

    DIR* dir_ = nullptr;
    bool at_end_ = false;
    std::string names_; // each with a NUL; those before `position_` are done
    size_t position_ = 0;
    size_t known_ = 0;
    std::deque<std::shared_ptr<FilesAhead>> opened_; // some of the names that are known
};

// --- The walk -------------------------------------------------------------------------------------------------------

// Deeper directories are read ahead and closed, so that no tree uses up the daemon's descriptors. What lies in them is
// reached from the next one above that is open; one stays open wherever that name would become longer than this.
constexpr size_t MAX_OPEN_FOLDERS = 100;
constexpr size_t LONG_NAME = 2000;
static_assert(LONG_NAME + 2 * NAME_MAX + 2 < PATH_MAX);

class TreeWalk {
public:
    TreeWalk(JCR* jcr, FF_PKT* ff, file_save_t* callback, bool filter)
        : jcr_(jcr), ff_(ff), callback_(callback), filter_(filter) {}
    ~TreeWalk() {
        close_opened_file();
        ff_->folder_entry = nullptr;
        ff_->folder_status = nullptr;
    }

    // The name and all below it. `entry` is the part of `fname` that names the file in `folder`.
    int walk(char* fname, int folder, const char* entry, dev_t parent_device, bool top_level);

private:
    // A directory on the way to the current file. They aren't kept on the thread's stack: any user can nest folders until
    // that is full.
    struct Level {
        explicit Level(const FolderState& state) : state(state) {}
        const FolderState state; // kept while the entries pass through the same packet
        Entries entries;
        bool top_level;
        int folder;           // descriptor of the open directory from which its entries are reached
        size_t folder_length; // of that one's name in `path_`, with the "/"
        size_t length;        // of its own name
    };

    int visit(char* fname, int folder, const char* entry, dev_t parent_device, bool top_level);
    bool take_status();
    void close_opened_file();
    int hand_over(int type, bool top_level);
    int hand_over_unreadable(int type, int error, bool top_level);
    bool allowed_at_top();
    int visit_link(bool top_level);
    int visit_directory(dev_t parent_device, bool top_level);
    int enter(bool top_level);
    void leave();
    bool has_ignore_marker();
    void select(char* fname, int folder, const char* entry);
    void report_unreadable(int error, bool top_level);
    void put_back_access_time();

    JCR* jcr_;
    FF_PKT* ff_;
    file_save_t* callback_;
    bool filter_;
    char* top_name_ = nullptr; // where the walk began, with its folder and its name there
    int top_folder_ = AT_FDCWD;
    const char* top_entry_ = nullptr;
    const struct stat* top_folder_status_ = nullptr;
    std::deque<Level> levels_;
    std::string path_;   // of the current file, below the top; its buffer serves the whole walk
    std::string link_;   // of the current directory, with its "/"
    std::string target_; // of a symbolic link
};

void TreeWalk::select(char* fname, int folder, const char* entry) {
    ff_->fname = ff_->link = fname;
    ff_->folder = folder;
    ff_->folder_entry = entry;
}

int TreeWalk::hand_over(int type, bool top_level) {
    ff_->type = type;
    ff_->FileIndex = 0;
    int result = callback_(jcr_, ff_, top_level);
    if (ff_->FileIndex != 0) ff_->callback_numbers_files = true;
    if (ff_->linked) {
        if (result < 1) {
            // It wasn't saved: the next name of the file must be, with its data.
            *ff_->linked = {};
            ff_->linked = nullptr;
        } else {
            ff_->linked->FileIndex = static_cast<uint32_t>(ff_->FileIndex);
        }
    }
    return result;
}

void TreeWalk::report_unreadable(int error, bool top_level) {
    ff_->ff_errno = error;
    // An entry that has vanished is gone; a missing top name may be a file system that isn't mounted.
    if (ff_->unreadable_fct && (error != ENOENT || top_level)) ff_->unreadable_fct(jcr_, ff_);
}

int TreeWalk::hand_over_unreadable(int type, int error, bool top_level) {
    report_unreadable(error, top_level);
    return hand_over(type, top_level);
}

// Only the access time: setting the modification time too could hide a change made meanwhile. A time that hasn't moved
// is left alone, since setting it makes the file look changed.
void TreeWalk::put_back_access_time() {
    if (!(ff_->flags & FO_KEEP_ATIME)) return;
    const timespec& before = ff_->statp.st_atim;
    struct stat now;
    if (fstatat(ff_->folder, SystemName(ff_->folder_entry), &now, AT_SYMLINK_NOFOLLOW) != 0 ||
        now.st_ino != ff_->statp.st_ino || now.st_dev != ff_->statp.st_dev || // it was renamed
        (now.st_atim.tv_sec == before.tv_sec && now.st_atim.tv_nsec == before.tv_nsec)) {
        return;
    }
    const timespec times[] = {before, {0, UTIME_OMIT}};
    utimensat(ff_->folder, SystemName(ff_->folder_entry), times, AT_SYMLINK_NOFOLLOW);
}

bool is_listed(const alist* types, const char* name) {
    for (const char* type : items_of<char>(types)) {
        if (strcmp(type, name) == 0) return true;
    }
    return false;
}

const char* fstype_of(const FF_PKT* ff) {
    return fstype_at(ff->folder, ff->folder_entry, ff->statp.st_dev);
}

bool is_excluded_fstype(const FF_PKT* ff) {
    if (!ff->fileset || !ff->fileset->incexe) return false;
    for (const findFOPTS* options : items_of<findFOPTS>(ff->fileset->incexe->opts_list)) {
        if (!excludes_disks(*options)) continue;
        const char* type = fstype_of(ff);
        if (type && is_listed(&options->fstype, type)) return true;
    }
    return false;
}

bool accept_fstype(const FF_PKT* ff) {
    if (is_excluded_fstype(ff)) return false;
    if (!ff->fstypes || ff->fstypes->empty()) return true;
    const char* type = fstype_of(ff);
    if (!type) {
        DMSG(10, "Cannot determine file system type for \"%s\"\n", ff->fname);
        return false;
    }
    return is_listed(ff->fstypes, type);
}

bool accept_drivetype(const FF_PKT* ff) {
    if (!ff->drivetypes || ff->drivetypes->empty()) return true;
    char type[100];
    if (!drivetype(ff->fname, type, sizeof(type))) {
        DMSG(10, "Cannot determine drive type for \"%s\"\n", ff->fname);
        return false;
    }
    return is_listed(ff->drivetypes, type);
}

bool TreeWalk::allowed_at_top() {
    if (!accept_fstype(ff_)) {
        ff_->type = FT_BADFSTYPE;
        const char* type = fstype_of(ff_);
        Jmsg(jcr_, M_NOTSAVED, 0, "Top level directory \"%s\" has %s fstype \"%s\"\n", ff_->fname,
             is_excluded_fstype(ff_) ? "excluded" : "unlisted", type ? type : "unknown");
        if (!type) report_unreadable(0, true);
    } else if (!accept_drivetype(ff_)) {
        ff_->type = FT_BADDRIVETYPE;
        char type[100];
        Jmsg(jcr_, M_NOTSAVED, 0, "Top level directory \"%s\" has an unlisted drive type \"%s\"\n", ff_->fname,
             drivetype(ff_->fname, type, sizeof(type)) ? type : "unknown");
        report_unreadable(0, true);
    } else {
        return true;
    }
    ++jcr_->JobErrors; // it was named, so its backup lacks something
    put_back_access_time();
    return false;
}

void TreeWalk::close_opened_file() {
    if (ff_->opened_file >= 0) close(ff_->opened_file);
    ff_->opened_file = -1;
}

// The current file's status, or false with errno. That of the file which was opened ahead, unless the name has another one
// by now.
bool TreeWalk::take_status() {
    struct stat& status = ff_->statp;
    if (ff_->opened_file >= 0) {
        if (fstat(ff_->opened_file, &status) == 0 && S_ISREG(status.st_mode) && status.st_nlink > 0) return true;
        close_opened_file();
    }
    return fstatat(ff_->folder, SystemName(ff_->folder_entry), &status, AT_SYMLINK_NOFOLLOW) == 0;
}

int TreeWalk::visit(char* fname, int folder, const char* entry, dev_t parent_device, bool top_level) {
    select(fname, folder, entry);
    ff_->type = 0;
    ff_->linked = nullptr;
    ff_->LinkFI = 0;
    const int error = take_status() ? 0 : errno;
    if (error) ff_->statp = {};
    // First of all, since the options of the file's own block decide about the rest.
    if (filter_ && !top_level && !accept_file(ff_)) {
        DMSG(450, "Skip file %s\n", fname);
        return -1;
    }
    if (error) return hand_over_unreadable(FT_STATERR, error, top_level);
    if (top_level && !allowed_at_top()) return 1;
    if (S_ISDIR(ff_->statp.st_mode)) return visit_directory(parent_device, top_level);

    if (!check_changes(jcr_, ff_)) {
        DMSG(500, "Non-directory incremental: %s\n", fname);
        return hand_over(FT_UNCHANGED, top_level);
    }
    if (may_have_links(ff_->statp) && !(ff_->flags & FO_NO_HARDLINKS)) {
        if (!ff_->linkhash) ff_->linkhash = new std::unordered_map<FileId, f_link, LINKHASH>;
        f_link& first = (*ff_->linkhash)[{ff_->statp.st_dev, ff_->statp.st_ino}];
        const int64 birth = birth_time(ff_);
        if (!first.name.empty() && first.birth == birth && (first.FileIndex != 0 || !ff_->callback_numbers_files)) {
            if (first.name == fname) {
                DMSG(400, "== Name identical skip FI=%d file=%s\n", first.FileIndex, fname);
                return 1;
            }
            ff_->link = first.name.data();
            ff_->link_strip_path = first.strip_path;
            ff_->LinkFI = static_cast<int32_t>(first.FileIndex);
            ff_->digest = first.digest.empty() ? nullptr : first.digest.data();
            ff_->digest_stream = first.digest_stream;
            ff_->digest_len = static_cast<uint32_t>(first.digest.size());
            return hand_over(FT_LNKSAVED, top_level);
        }
        first = {fname, birth, ff_->flags & FO_PATH_STRIP ? ff_->strip_path : 0};
        ff_->linked = &first;
    }

    mode_t mode = ff_->statp.st_mode;
    if (S_ISREG(mode)) {
        bool no_data = ff_->null_output_device || (ff_->statp.st_size == 0 && (mode & 0444) == 0444);
        int result = hand_over(no_data ? FT_REGE : FT_REG, top_level);
        put_back_access_time();
        return result;
    }
    if (S_ISLNK(mode)) return visit_link(top_level);
    if (top_level && S_ISBLK(mode)) return hand_over(FT_RAW, top_level);
    if (top_level && S_ISFIFO(mode) && (ff_->flags & FO_READ_FIFO)) return hand_over(FT_FIFO, top_level);
    return hand_over(FT_SPEC, top_level);
}

int TreeWalk::visit_link(bool top_level) {
    if (target_.empty()) target_.resize(static_cast<size_t>(path_max + name_max + 102));
    ssize_t length = readlinkat(ff_->folder, SystemName(ff_->folder_entry), target_.data(), target_.size() - 1);
    if (length < 0) return hand_over_unreadable(FT_LINKERR, errno, top_level);
    target_[static_cast<size_t>(length)] = 0;
    ff_->link = target_.data();
    return hand_over(FT_LNK, top_level);
}

bool TreeWalk::has_ignore_marker() {
    const findINCEXE* block = ff_->fileset ? ff_->fileset->incexe : nullptr;
    if (!block || !block->ignoredir) return false;
    if (!ff_->ignoredir_fname) ff_->ignoredir_fname = get_pool_memory(PM_FNAME);
    pm_strcpy(ff_->ignoredir_fname, ff_->folder_entry);
    pm_strcat(ff_->ignoredir_fname, "/");
    pm_strcat(ff_->ignoredir_fname, block->ignoredir);
    struct stat status;
    if (fstatat(ff_->folder, SystemName(ff_->ignoredir_fname), &status, 0) != 0) return false;
    DMSG(100, "Directory '%s' ignored (found %s)\n", ff_->fname, ff_->ignoredir_fname);
    return true;
}

// A directory is handed over twice: before its entries, and after them, when a restore can set its times for good.
int TreeWalk::visit_directory(dev_t parent_device, bool top_level) {
    if (has_ignore_marker()) return 1;

    link_ = ff_->fname;
    while (!link_.empty() && link_.back() == '/') {
        link_.pop_back();
    }
    link_ += '/';
    if (link_.size() > MAX_FOLDER_NAME) return hand_over_unreadable(FT_OPENERR, ENAMETOOLONG, top_level);
    ff_->link = link_.data();
    bool changed = check_changes(jcr_, ff_);
    int result = hand_over(changed ? FT_DIRSTART : FT_DIRUNCHANGED, top_level);
    if (result < 1 || ff_->type == FT_REPARSEPT || ff_->type == FT_JUNCTIONPT) return result;

    if (!top_level) {
        int reason = 0;
        if (ff_->flags & FO_NO_RECURSE) {
            reason = FT_RECURSEOFF;
        } else if (ff_->statp.st_dev != parent_device) {
            reason = !(ff_->flags & FO_MULTI_FS) ? FT_FSCHANGE : !accept_fstype(ff_) ? FT_BADFSTYPE : 0;
        }
        if (reason) {
            result = hand_over(reason, top_level);
            ff_->link = ff_->fname;
            put_back_access_time();
            return result;
        }
    }
    ff_->type = changed ? FT_DIREND : FT_DIRUNCHANGED;
    return enter(top_level);
}

int TreeWalk::enter(bool top_level) {
    if (!levels_.empty()) levels_.back().entries.close_files();
    Level& level = levels_.emplace_back(*ff_);
    if (!level.entries.open(ff_->folder, ff_->folder_entry, ff_->flags & FO_LEAVE_ATIME)) {
        int error = errno;
        levels_.pop_back();
        ff_->link = ff_->fname;
        return hand_over_unreadable(FT_OPENERR, error, top_level);
    }
    if (ff_->linked_folders) ff_->linked_folders->entered(ff_->statp.st_dev, ff_->statp.st_ino);
    path_ = link_;
    level.top_level = top_level;
    level.length = path_.size();
    const Level* above = levels_.size() > 1 ? &levels_[levels_.size() - 2] : nullptr;
    if (levels_.size() > MAX_OPEN_FOLDERS && level.length - above->folder_length < LONG_NAME) {
        level.entries.read_all();
        level.folder = above->folder;
        level.folder_length = above->folder_length;
    } else {
        level.folder = level.entries.descriptor();
        level.folder_length = level.length;
    }
    return 1; // that of a directory without entries
}

// Back to the directory itself, whose entries are done.
void TreeWalk::leave() {
    const Level& level = levels_.back();
    const bool top_level = level.top_level;
    link_.assign(path_, 0, level.length);
    path_.resize(level.length - 1);
    if (levels_.size() == 1) {
        ff_->folder_status = top_folder_status_;
        select(top_name_, top_folder_, top_entry_);
    } else {
        const Level& above = levels_[levels_.size() - 2];
        ff_->folder_status = &above.state.statp;
        select(path_.data(), above.folder, path_.data() + above.folder_length);
    }
    static_cast<FolderState&>(*ff_) = level.state;
    const int type = level.state.type, error = level.entries.error;
    levels_.pop_back();
    if (error) {
        berrno text;
        Jmsg(jcr_, M_NOTSAVED, 0, "     Could not read all of directory \"%s\": ERR=%s\n", shown_name(ff_->fname),
             text.bstrerror(error));
        ++jcr_->JobErrors;
        report_unreadable(error, true);
    }
    ff_->link = link_.data();
    hand_over(type, top_level);
    ff_->link = ff_->fname;
    put_back_access_time();
}

// Every entry is visited whatever the callback says of others. The last one's result is the directory's.
int TreeWalk::walk(char* fname, int folder, const char* entry, dev_t parent_device, bool top_level) {
    top_name_ = fname;
    top_folder_ = folder;
    top_entry_ = entry;
    top_folder_status_ = ff_->folder_status;
    int result = visit(fname, folder, entry, parent_device, top_level);
    while (!levels_.empty()) {
        Level& level = levels_.back();
        close_opened_file(); // unless somebody has read it
        const char* name = jcr_->is_job_canceled() ? nullptr : level.entries.next(ff_->read_ahead, ff_->opened_file);
        if (!name) {
            leave();
            continue;
        }
        path_.resize(level.length);
        path_ += name;
        if (file_is_excluded(ff_, path_.c_str())) continue;
        ff_->folder_status = &level.state.statp;
        result = visit(path_.data(), level.folder, path_.data() + level.folder_length, level.state.statp.st_dev, false);
    }
    return result;
}

} // namespace

int find_one_file(JCR* jcr, FF_PKT* ff, file_save_t* handle_file, char* fname, dev_t parent_device, bool top_level,
                  bool filter) {
    return TreeWalk(jcr, ff, handle_file, filter).walk(fname, AT_FDCWD, fname, parent_device, top_level);
}

// --- Once more ------------------------------------------------------------------------------------------------------

FilePlace place_of(const FF_PKT* ff) {
    const struct stat* folder = ff->folder_status;
    return {ff->fileset ? ff->fileset->incexe : nullptr, ff->top_fname, ff->fname, folder ? folder->st_dev : NO_DEVICE,
            folder ? folder->st_ino : 0};
}

bool is_saved(const FF_PKT* ff, dev_t device, ino_t inode) {
    if (!ff->linkhash) return false;
    const auto link = ff->linkhash->find({device, inode});
    return link != ff->linkhash->end() && link->second.FileIndex != 0;
}

bool visit_again(JCR* jcr, FF_PKT* ff, file_save_t* file_save, const FilePlace& place) {
    ff->fileset->incexe = place.block;
    take_block_settings(ff, place.block);
    ff->top_fname = place.top_fname;
    std::string fname = place.fname;
    if (place.folder_device == NO_DEVICE) {
        find_one_file(jcr, ff, file_save, fname.data(), NO_DEVICE, true, true);
        return true;
    }
    // A link may have taken the place of any folder on the way: what lies behind it isn't the file that was met.
    const size_t entry = fname.rfind('/') + 1;
    const std::string above(fname, 0, entry);
    const int folder = open(SystemName(above.c_str()), O_PATH | O_DIRECTORY | O_CLOEXEC);
    struct stat status;
    const bool same = folder >= 0 && fstat(folder, &status) == 0 && status.st_dev == place.folder_device &&
                      status.st_ino == place.folder_inode;
    if (same) {
        ff->folder_status = &status;
        TreeWalk(jcr, ff, file_save, true).walk(fname.data(), folder, fname.data() + entry, status.st_dev, false);
    }
    if (folder >= 0) close(folder);
    return same;
}

// --- The current file, for the callback -----------------------------------------------------------------------------

int open_current_file(FF_PKT* ff, uint64 flags) {
    if (ff->flags & FO_LEAVE_ATIME) flags |= O_NOATIME;
    if (ff->opened_file >= 0 && !ff->bfd.cmd_plugin) return btake(&ff->bfd, std::exchange(ff->opened_file, -1), flags);
    if (!ff->folder_entry) return bopen(&ff->bfd, ff->fname, O_RDONLY | flags, 0);
    return bopenat(&ff->bfd, ff->folder, SystemName(ff->folder_entry), ff->fname, O_RDONLY | flags, 0);
}

bool created_before(const FF_PKT* ff, utime_t time) {
    const int64 birth = ff->folder_entry ? birth_time(ff) : 0;
    return birth != 0 && birth < time * 1'000'000'000LL;
}

static bool differs(const timespec& a, const timespec& b) {
    return a.tv_sec != b.tv_sec || a.tv_nsec != b.tv_nsec;
}

bool has_file_changed(JCR* jcr, FF_PKT* ff) {
    if (ff->type != FT_REG) return false;
    struct stat now;
    int result = ff->folder_entry ? fstatat(ff->folder, SystemName(ff->folder_entry), &now, AT_SYMLINK_NOFOLLOW)
                                  : lstat(SystemName(ff->fname), &now);
    if (result != 0) {
        berrno error;
        Jmsg(jcr, M_WARNING, 0, "Cannot stat file %s: ERR=%s\n", shown_name(ff->fname), error.bstrerror());
        return true;
    }
    if (differs(now.st_mtim, ff->statp.st_mtim)) {
        Jmsg(jcr, M_ERROR, 0, "%s mtime changed during backup.\n", shown_name(ff->fname));
    } else if (differs(now.st_ctim, ff->statp.st_ctim)) {
        Jmsg(jcr, M_ERROR, 0, "%s ctime changed during backup.\n", shown_name(ff->fname));
    } else if (now.st_size != ff->statp.st_size) {
        Jmsg(jcr, M_ERROR, 0, "%s size of %lld changed during backup to %lld.\n", shown_name(ff->fname),
             static_cast<int64>(ff->statp.st_size), static_cast<int64>(now.st_size));
    } else {
        return false;
    }
    DMSG(50, "%s mtime %lld now %lld, ctime %lld now %lld\n", ff->fname, static_cast<int64>(ff->statp.st_mtime),
         static_cast<int64>(now.st_mtime), static_cast<int64>(ff->statp.st_ctime), static_cast<int64>(now.st_ctime));
    return true;
}

void ff_pkt_set_link_digest(FF_PKT* ff, int32_t digest_stream, const char* digest, uint32_t len) {
    f_link* first = ff->linked;
    if (!first || !first->digest.empty()) return;
    first->digest.assign(digest, len);
    first->digest_stream = digest_stream;
}
