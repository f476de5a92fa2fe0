// The walk down one tree: the status of each name, hard links, symbolic links, and the directories with their entries.
// Which files are let in, and whether one has changed, is decided in find.cc.
#include <cerrno>
#include <cstring>
#include <string>

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include "findlib/find.h"
#include "findlib/match.h"
#include "findlib/system_name.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/process/mounts.h"

// --- Hard links -----------------------------------------------------------------------------------------------------

namespace {

uint32_t LINKHASH(dev_t dev, ino_t ino) {
    uint64 folded = ino ^ (ino >> 16) ^ (ino >> 32) ^ (ino >> 48) ^ dev;
    return static_cast<uint32_t>(folded & (LINK_HASHTABLE_SIZE - 1));
}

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

// The place in its chain where the file's entry hangs, or would.
f_link** find_link(FF_PKT* ff, dev_t dev, ino_t ino) {
    if (!ff->linkhash) ff->linkhash = static_cast<f_link**>(bcalloc(LINK_HASHTABLE_SIZE, sizeof(f_link*)));
    f_link** place = &ff->linkhash[LINKHASH(dev, ino)];
    while (*place && ((*place)->ino != ino || (*place)->dev != dev)) {
        place = &(*place)->next;
    }
    return place;
}

void forget_link(f_link** place) {
    f_link* entry = *place;
    *place = entry->next;
    bfree_and_null(entry->digest);
    bfree(entry);
}

f_link* add_link(FF_PKT* ff, int64 birth) {
    size_t length = strlen(ff->fname);
    auto* entry = static_cast<f_link*>(bmalloc(sizeof(f_link) + length));
    *entry = {};
    entry->dev = ff->statp.st_dev;
    entry->ino = ff->statp.st_ino;
    entry->birth = birth;
    memcpy(entry->name, ff->fname, length + 1);
    f_link** chain = &ff->linkhash[LINKHASH(entry->dev, entry->ino)];
    entry->next = *chain;
    return *chain = entry;
}

// --- Directories ----------------------------------------------------------------------------------------------------

// The entries of one directory in its own order, which is also the order on the volume and the fastest to read.
class Entries {
public:
    ~Entries() {
        if (dir_) closedir(dir_);
    }
    bool open(int folder, const char* name) {
        int fd = openat(folder, SystemName(name), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (fd >= 0 && !(dir_ = fdopendir(fd))) {
            int error = errno;
            close(fd);
            errno = error;
        }
        return dir_ != nullptr;
    }
    // Null at the end; then `error` is set if it isn't the true end. The name is valid until the next call.
    const char* next() {
        if (!dir_) {
            if (position_ == names_.size()) return nullptr;
            const char* name = names_.data() + position_;
            position_ += strlen(name) + 1;
            return name;
        }
        for (;;) {
            errno = 0;
            dirent* entry = readdir(dir_);
            if (!entry) {
                error = errno;
                return nullptr;
            }
            const char* name = entry->d_name;
            if (strcmp(name, ".") != 0 && strcmp(name, "..") != 0) return name;
        }
    }
    // Reads the rest into memory and gives the descriptor back.
    void read_ahead() {
        while (const char* name = next()) {
            names_.append(name, strlen(name) + 1);
        }
        closedir(dir_);
        dir_ = nullptr;
    }
    int descriptor() const { return dir_ ? dirfd(dir_) : AT_FDCWD; }

    int error = 0;

private:
    DIR* dir_ = nullptr;
    std::string names_;
    size_t position_ = 0;
};

// What the packet says of a directory, kept while its entries pass through the same packet.
struct FolderState {
    struct stat statp;
    int type;
    uint32_t flags;
    uint32_t Compress_algo;
    int Compress_level;
    int strip_path;
    alist* fstypes;
    alist* drivetypes;
    int32_t delta_seq;
    bool accurate_found;

    explicit FolderState(const FF_PKT* ff)
        : statp(ff->statp), type(ff->type), flags(ff->flags), Compress_algo(ff->Compress_algo),
          Compress_level(ff->Compress_level), strip_path(ff->strip_path), fstypes(ff->fstypes),
          drivetypes(ff->drivetypes), delta_seq(ff->delta_seq), accurate_found(ff->accurate_found) {}
    void put_back(FF_PKT* ff) const {
        ff->statp = statp;
        ff->type = type;
        ff->flags = flags;
        ff->Compress_algo = Compress_algo;
        ff->Compress_level = Compress_level;
        ff->strip_path = strip_path;
        ff->fstypes = fstypes;
        ff->drivetypes = drivetypes;
        ff->delta_seq = delta_seq;
        ff->accurate_found = accurate_found;
        ff->linked = nullptr;
        ff->LinkFI = 0;
    }
};

// --- The walk -------------------------------------------------------------------------------------------------------

// Deeper directories are read ahead and reached by their full names, so that no tree uses up the daemon's descriptors.
constexpr int MAX_OPEN_FOLDERS = 100;

class TreeWalk {
public:
    TreeWalk(JCR* jcr, FF_PKT* ff, file_save_t* callback, bool filter)
        : jcr_(jcr), ff_(ff), callback_(callback), filter_(filter) {}
    ~TreeWalk() { ff_->folder_entry = nullptr; }

    // `entry` is the part of `fname` that names the file in `folder`.
    int visit(char* fname, int folder, const char* entry, dev_t parent_device, bool top_level);

private:
    int hand_over(int type, bool top_level);
    int hand_over_unreadable(int type, int error, bool top_level);
    bool allowed_at_top();
    int visit_link(bool top_level);
    int visit_directory(dev_t parent_device, bool top_level);
    int visit_entries(char* top_name, bool top_level);
    bool has_ignore_marker();
    void select(char* fname, int folder, const char* entry);
    void report_unreadable(int error, bool top_level);
    void put_back_access_time();

    JCR* jcr_;
    FF_PKT* ff_;
    file_save_t* callback_;
    bool filter_;
    int depth_ = 0;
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
            forget_link(find_link(ff_, ff_->linked->dev, ff_->linked->ino));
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
    const mntent_cache_entry_t* mount = find_mntent_mapping(static_cast<uint32_t>(ff->statp.st_dev));
    return mount ? mount->fstype.c_str() : nullptr;
}

bool accept_fstype(const FF_PKT* ff) {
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
        Jmsg(jcr_, M_INFO, 0, N_("Top level directory \"%s\" has unlisted fstype \"%s\"\n"), ff_->fname,
             type ? type : "unknown");
        if (!type) report_unreadable(0, true);
    } else if (!accept_drivetype(ff_)) {
        ff_->type = FT_BADDRIVETYPE;
        char type[100];
        Jmsg(jcr_, M_INFO, 0, N_("Top level directory \"%s\" has an unlisted drive type \"%s\"\n"), ff_->fname,
             drivetype(ff_->fname, type, sizeof(type)) ? type : "unknown");
        report_unreadable(0, true);
    } else {
        return true;
    }
    put_back_access_time();
    return false;
}

int TreeWalk::visit(char* fname, int folder, const char* entry, dev_t parent_device, bool top_level) {
    select(fname, folder, entry);
    ff_->type = 0;
    ff_->linked = nullptr;
    ff_->LinkFI = 0;
    int error = fstatat(folder, SystemName(entry), &ff_->statp, AT_SYMLINK_NOFOLLOW) == 0 ? 0 : errno;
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
        f_link** place = find_link(ff_, ff_->statp.st_dev, ff_->statp.st_ino);
        int64 birth = birth_time(ff_);
        f_link* first = *place;
        if (first && (first->birth != birth || (first->FileIndex == 0 && ff_->callback_numbers_files))) {
            forget_link(place);
            first = nullptr;
        }
        if (first && strcmp(first->name, fname) == 0) {
            DMSG(400, "== Name identical skip FI=%d file=%s\n", first->FileIndex, fname);
            return 1;
        }
        if (first) {
            ff_->link = first->name;
            ff_->LinkFI = static_cast<int32_t>(first->FileIndex);
            ff_->digest = first->digest;
            ff_->digest_stream = first->digest_stream;
            ff_->digest_len = first->digest_len;
            return hand_over(FT_LNKSAVED, top_level);
        }
        ff_->linked = add_link(ff_, birth);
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
    return visit_entries(ff_->fname, top_level);
}

int TreeWalk::visit_entries(char* top_name, bool top_level) {
    const FolderState state(ff_);
    const int folder = ff_->folder;
    const size_t entry = static_cast<size_t>(ff_->folder_entry - ff_->fname);

    Entries entries;
    if (!entries.open(folder, ff_->folder_entry)) {
        int error = errno;
        ff_->link = ff_->fname;
        return hand_over_unreadable(FT_OPENERR, error, top_level);
    }
    if (depth_ >= MAX_OPEN_FOLDERS) entries.read_ahead();

    if (top_level) {
        path_ = link_;
    } else {
        path_ += '/';
    }
    const size_t length = path_.size();
    const bool by_full_name = entries.descriptor() == AT_FDCWD;
    int result = 1;
    depth_++;
    while (!jcr_->is_job_canceled()) {
        const char* name = entries.next();
        if (!name) break;
        path_.resize(length);
        path_ += name;
        if (file_is_excluded(ff_, path_.c_str())) continue;
        char* fname = path_.data();
        result = visit(fname, entries.descriptor(), by_full_name ? fname : fname + length, state.statp.st_dev, false);
    }
    depth_--;

    // Back to the directory itself.
    link_.assign(path_, 0, length);
    path_.resize(length - 1);
    char* fname = top_level ? top_name : path_.data();
    select(fname, folder, fname + entry);
    state.put_back(ff_);
    if (entries.error) {
        berrno error;
        Jmsg(jcr_, M_NOTSAVED, 0, N_("     Could not read all of directory \"%s\": ERR=%s\n"), fname,
             error.bstrerror(entries.error));
        ++jcr_->JobErrors;
        report_unreadable(entries.error, true);
    }
    ff_->link = link_.data();
    hand_over(state.type, top_level);
    ff_->link = ff_->fname;
    put_back_access_time();
    return result;
}

} // namespace

int find_one_file(JCR* jcr, FF_PKT* ff, file_save_t* handle_file, char* fname, dev_t parent_device, bool top_level,
                  bool filter) {
    return TreeWalk(jcr, ff, handle_file, filter).visit(fname, AT_FDCWD, fname, parent_device, top_level);
}

// --- The current file, for the callback -----------------------------------------------------------------------------

int open_current_file(FF_PKT* ff, uint64 flags) {
    if (!ff->folder_entry) return bopen(&ff->bfd, ff->fname, O_RDONLY | flags, 0);
    return bopenat(&ff->bfd, ff->folder, SystemName(ff->folder_entry), ff->fname, O_RDONLY | flags, 0);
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
        Jmsg(jcr, M_WARNING, 0, N_("Cannot stat file %s: ERR=%s\n"), ff->fname, error.bstrerror());
        return true;
    }
    if (differs(now.st_mtim, ff->statp.st_mtim)) {
        Jmsg(jcr, M_ERROR, 0, N_("%s mtime changed during backup.\n"), ff->fname);
    } else if (differs(now.st_ctim, ff->statp.st_ctim)) {
        Jmsg(jcr, M_ERROR, 0, N_("%s ctime changed during backup.\n"), ff->fname);
    } else if (now.st_size != ff->statp.st_size) {
        Jmsg(jcr, M_ERROR, 0, N_("%s size of %lld changed during backup to %lld.\n"), ff->fname,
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
    if (!first || first->digest) return;
    first->digest = static_cast<char*>(bmalloc(len));
    memcpy(first->digest, digest, len);
    first->digest_len = len;
    first->digest_stream = digest_stream;
}
