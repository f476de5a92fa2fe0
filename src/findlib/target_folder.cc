// Goes to the folders that a restore writes to, by descriptors.
#include "findlib/target_folder.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>
#include <vector>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "findlib/acl_text.h"
#include "findlib/create_file.h"
#include "findlib/restored_folders.h"
#include "findlib/system_name.h"
#include "lib/core/memory.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

namespace {

constexpr int MOST_LINKS = 40;    // on one way, as the system has it
constexpr size_t MOST_STEPS = 64; // descriptors kept on the way to one folder
constexpr int FOLDER_FLAGS = O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;

// Resolves "." and ".." behind `floor`, where no links count. False: the name leads out.
bool stay_behind(std::string& path, size_t floor) {
    if (path.find("/.", floor > 0 ? floor - 1 : 0) == path.npos && path.compare(floor, 1, ".") != 0) return true;
    std::string result = path.substr(0, floor);
    for (size_t at = floor; at < path.size();) {
        const size_t begin = std::min(path.find_first_not_of('/', at), path.size());
        const size_t end = std::min(path.find('/', begin), path.size());
        const std::string_view part(path.data() + begin, end - begin);
        if (part == "..") {
            if (result.size() <= floor) return false;
            result.resize(std::max(result.rfind('/'), floor));
        } else if (!part.empty() && part != ".") {
            if (!result.ends_with('/')) result += '/';
            result += part;
        }
        at = end;
    }
    path = std::move(result);
    return true;
}

// Of the folder whose name ends there.
TargetName name_on_way(std::string_view path, size_t below, size_t end) {
    return {path.substr(0, end), end - std::min(end, path.size() - below)};
}

bool is_removed(int folder) {
    struct stat status;
    return fstat(folder, &status) != 0 || status.st_nlink == 0;
}

} // namespace

// The folders that a job has open. Used by the job's own thread.
class TargetFolders : public SMARTALLOC {
public:
    explicit TargetFolders(JCR* jcr) : jcr_(jcr) {}
    ~TargetFolders() {
        leave_way();
        for (const Held& held : held_) {
            if (held.fd >= 0) close(held.fd);
        }
        if (root_ >= 0) close(root_);
        if (entry >= 0) close(entry);
    }
    TargetFolders(const TargetFolders&) = delete;
    TargetFolders& operator=(const TargetFolders&) = delete;

    int enter(TargetName name, const FolderMade* made);
    int last(std::string_view path) const { return held_[last_].path == path ? held_[last_].fd : -1; }
    TargetName last_name() const { return {held_[last_].path, held_[last_].below}; }
    bool passes_list_on() const { return held_[last_].passes_list; }

    std::string refusal;
    int entry = -1;

private:
    struct Held {
        int fd = -1;
        std::string path;
        size_t below = 0;
        bool passes_list = false;
    };
    struct Step {   // a folder on the way
        size_t end; // of its name in `way_`
        int fd;
    };
    struct Link {
        std::string name, target; // both whole names
    };
    struct Part { // of a path: the name of an entry of `folder`
        int folder;
        size_t begin, end;
        std::string name;
    };
    enum class Ahead { folder, other_way, missing, refused };

    int walk(std::string& path, size_t& below, const FolderMade* made);
    size_t go_back(const std::string& path);
    void note_step(size_t end, int fd);
    void leave_way();
    void take_known_links(std::string& path, size_t below) const;
    Ahead pass(std::string& path, size_t& below, Part& part, const FolderMade* made, int& next);
    Ahead follow(std::string& path, size_t below, const Part& part, uid_t owner);
    bool leads_inside(std::string& path, size_t& below, const Part& part, const char* target);
    bool is_closed(std::string_view folder);
    Ahead refuse(std::string reason);
    Ahead fail(const std::string& path, checked_format<const char*, const char*> message, int error);

    JCR* jcr_;
    int root_ = -1;
    Held held_[2];
    size_t last_ = 0;
    std::string way_; // a name without links
    std::vector<Step> steps_;
    std::vector<Link> links_; // that were followed
    int nested_ = 0;          // links that are being looked at
};

// --- The way --------------------------------------------------------------------------------------------------------

int TargetFolders::enter(TargetName name, const FolderMade* made) {
    for (Held& held : held_) {
        if (held.fd < 0 || held.below != name.below || held.path != name.path) continue;
        if (is_removed(held.fd)) { // the other one may be in use
            close(std::exchange(held.fd, -1));
            break;
        }
        last_ = static_cast<size_t>(&held - held_);
        return held.fd;
    }
    if (!steps_.empty() && is_removed(steps_.back().fd)) leave_way();
    if (root_ < 0) root_ = open("/", FOLDER_FLAGS);
    std::string path(name.path);
    size_t below = name.below;
    const size_t floor = path.size() - below;
    if (!stay_behind(path, floor)) {
        refuse("its name leads out of " + path.substr(0, floor));
        return WAY_REFUSED;
    }
    below = path.size() - floor;
    const int folder = walk(path, below, made);
    if (folder < 0) return folder;
    last_ = 1 - last_;
    Held& held = held_[last_];
    if (held.fd >= 0) close(held.fd);
    held.fd = fcntl(folder, F_DUPFD_CLOEXEC, 0);
    held.path = name.path;
    held.below = name.below;
    held.passes_list = getxattr(DescriptorName(folder), DEFAULT_LIST, nullptr, 0) > 0;
    return held.fd;
}

void TargetFolders::leave_way() {
    for (const Step& step : steps_) close(step.fd);
    steps_.clear();
    way_.clear();
}

// Keeps those steps that lead to `path` too. The length of the part of it that they have reached.
size_t TargetFolders::go_back(const std::string& path) {
    const size_t shortest = std::min(way_.size(), path.size());
    const auto same = static_cast<size_t>(
        std::mismatch(way_.begin(), way_.begin() + static_cast<ptrdiff_t>(shortest), path.begin()).first -
        way_.begin());
    while (!steps_.empty()) {
        const size_t end = steps_.back().end;
        if (end <= same && (end == path.size() || path[end] == '/')) break;
        close(steps_.back().fd);
        steps_.pop_back();
    }
    way_ = path;
    return steps_.empty() ? 0 : steps_.back().end;
}

// On a long way only some of the folders far behind stay open, so that a tree of any depth needs few descriptors and going
// back in it few steps.
void TargetFolders::note_step(size_t end, int fd) {
    steps_.push_back({end, fd});
    if (steps_.size() < MOST_STEPS) return;
    size_t kept = 0;
    for (size_t i = 0; i < steps_.size(); i++) {
        if (i % 2 == 0 && i < MOST_STEPS / 2) {
            close(steps_[i].fd);
        } else {
            steps_[kept++] = steps_[i];
        }
    }
    steps_.resize(kept);
}

void TargetFolders::take_known_links(std::string& path, size_t below) const {
    for (const Link& link : links_) {
        const size_t length = link.name.size();
        if (length > path.size() - below || !path.starts_with(link.name)) continue;
        if (length == path.size() || path[length] == '/') path.replace(0, length, link.target);
    }
}

// Goes to the folder. `path` becomes its name without links.
int TargetFolders::walk(std::string& path, size_t& below, const FolderMade* made) {
    for (int links = 0; links < MOST_LINKS; links++) {
        take_known_links(path, below);
        size_t at = go_back(path);
        int folder = steps_.empty() ? root_ : steps_.back().fd;
        Ahead ahead = Ahead::folder;
        for (;;) {
            Part part = {folder, path.find_first_not_of('/', at), 0, ""};
            if (part.begin == path.npos) return folder;
            part.end = std::min(path.find('/', part.begin), path.size());
            part.name.assign(path, part.begin, part.end - part.begin);
            int next = openat(folder, part.name.c_str(), FOLDER_FLAGS);
            if (next < 0) ahead = pass(path, below, part, made, next);
            if (ahead != Ahead::folder) break;
            restored_folders(jcr_).take_over(name_on_way(path, below, part.end), next);
            note_step(part.end, next);
            folder = next;
            at = part.end;
        }
        if (ahead == Ahead::missing) return FOLDER_MISSING;
        if (ahead == Ahead::refused) return WAY_REFUSED;
    }
    refuse("too many links lead to it");
    return WAY_REFUSED;
}

TargetFolders::Ahead TargetFolders::refuse(std::string reason) {
    refusal = std::move(reason);
    return Ahead::refused;
}

TargetFolders::Ahead TargetFolders::fail(const std::string& path, checked_format<const char*, const char*> message,
                                         int error) {
    Jmsg(jcr_, M_ERROR, 0, message, path.c_str(), berrno().bstrerror(error));
    return Ahead::missing;
}

// Where there is no folder that can be opened: finds out what there is, and makes one if that is wanted.
TargetFolders::Ahead TargetFolders::pass(std::string& path, size_t& below, Part& part, const FolderMade* made,
                                         int& next) {
    int error = errno;
    const std::string name = path.substr(0, part.end);
    struct stat there;
    const bool exists = fstatat(part.folder, part.name.c_str(), &there, AT_SYMLINK_NOFOLLOW) == 0;
    const bool is_link = exists && S_ISLNK(there.st_mode);
    if (is_link) {
        if (part.begin < path.size() - below) return follow(path, below, part, there.st_uid);
        const char* target = path_list_lookup_link(jcr_, name.c_str());
        if (!target) return refuse("the link " + name + " isn't followed");
        if (path_list_is_way(jcr_, name.c_str()) && leads_inside(path, below, part, target)) {
            path_list_pass_link(jcr_, name.c_str());
            return Ahead::other_way;
        }
        // The look at the link has taken another way.
        std::string back = path.substr(0, part.begin - 1);
        size_t back_below = back.size() - std::min(back.size(), path.size() - below);
        part.folder = walk(back, back_below, nullptr);
        way_ = path;
        if (part.folder < 0) return Ahead::missing;
    }
    if (!made || jcr_->is_job_canceled()) return Ahead::missing;
    if (exists && !S_ISDIR(there.st_mode)) {
        // A later backup has a folder there. What this restore has made gives way: it is an older backup's, or came for
        // its data alone, which have another name by now.
        if (!is_link && !path_list_lookup_file(jcr_, name.c_str()) &&
            !is_made_by_restore(jcr_, part.folder, part.name.c_str())) {
            Jmsg(jcr_, M_ERROR, 0, "%s exists but is not a directory.\n", name.c_str());
            return Ahead::missing;
        }
        if (unlinkat(part.folder, part.name.c_str(), 0) != 0) {
            return fail(name, "File %s already exists and could not be replaced. ERR=%s.\n", errno);
        }
        if (is_link) {
            path_list_add(jcr_, static_cast<uint32_t>(name.size()), name.c_str());
            Jmsg(jcr_, M_WARNING, 0, "Restored link %s gives way to a folder of the same name.\n", name.c_str());
        }
    } else if (exists || error != ENOENT) {
        return fail(name, "Cannot create directory %s: ERR=%s\n", error);
    }
    if (jcr_->keep_path_list) restored_folders(jcr_).note_time(part.folder);
    const bool is_new = mkdirat(part.folder, part.name.c_str(), 0777) == 0;
    error = errno;
    if (is_new || error == EEXIST) { // somebody else was quicker
        next = openat(part.folder, part.name.c_str(), FOLDER_FLAGS);
        error = errno;
    }
    if (next < 0) return fail(name, "Cannot create directory %s: ERR=%s\n", error);
    if (is_new) {
        if (getxattr(DescriptorName(next), DEFAULT_LIST, nullptr, 0) > 0) drop_inherited_lists(next);
        (*made)(next, name_on_way(path, below, part.end), path.find_first_not_of('/', part.end) == path.npos);
    }
    return Ahead::folder;
}

// --- Links ----------------------------------------------------------------------------------------------------------

static bool is_trusted(uid_t owner) {
    return owner == 0 || owner == geteuid();
}

// Whether nobody but root can have changed which folder has this name, nor what links it holds. Others may only have put
// their own files beside a folder that leads there, as in /tmp.
bool TargetFolders::is_closed(std::string_view folder) {
    int at = openat(root_, ".", FOLDER_FLAGS);
    bool ok = true;
    for (;;) {
        struct stat status;
        const size_t begin = folder.find_first_not_of('/');
        const bool is_last = begin == folder.npos;
        ok = at >= 0 && fstat(at, &status) == 0 && is_trusted(status.st_uid) &&
             (!(status.st_mode & 022) || (!is_last && status.st_mode & S_ISVTX));
        if (!ok || is_last) break;
        folder.remove_prefix(begin);
        const std::string name(folder.substr(0, folder.find('/')));
        folder.remove_prefix(name.size());
        const int next = openat(at, name.c_str(), FOLDER_FLAGS);
        close(at);
        at = next;
    }
    if (at >= 0) close(at);
    return ok;
}

// A link on the way to the folder that the restore was sent to.
TargetFolders::Ahead TargetFolders::follow(std::string& path, size_t below, const Part& part, uid_t owner) {
    const std::string name = path.substr(0, part.end);
    if (!is_trusted(owner) || !is_closed(std::string_view(path).substr(0, part.begin))) {
        return refuse("the link " + name + " isn't followed, which others than root may have made");
    }
    std::string target(PATH_MAX, 0);
    const ssize_t length = readlinkat(part.folder, part.name.c_str(), target.data(), target.size());
    if (length <= 0) return Ahead::missing;
    target.resize(static_cast<size_t>(length));
    if (target[0] != '/') target.insert(0, path, 0, part.begin);
    while (target.ends_with('/')) target.pop_back();
    path.replace(0, part.end, target);
    if (path.size() < below) return Ahead::missing;
    links_.push_back({name, target});
    return Ahead::other_way;
}

// A link that this restore has made below the folder that it was sent to: whether it leads to a folder there. Rename rules
// have no such folder, so there it is the one of the link. Then `path` becomes the way behind it.
bool TargetFolders::leads_inside(std::string& path, size_t& below, const Part& part, const char* target) {
    const size_t sent_to = path.size() - below;
    std::string inside = path.substr(0, part.begin) + target;
    if (*target == '/' || nested_ == MOST_LINKS) return false;
    if (!stay_behind(inside, jcr_->where_bregexp ? part.begin - 1 : sent_to)) return false;
    size_t inside_below = inside.size() - sent_to;
    nested_++;
    const bool is_there = walk(inside, inside_below, nullptr) >= 0;
    nested_--;
    if (!is_there) return false;
    const size_t rest = path.size() - part.end;
    path = inside + path.substr(part.end);
    below = inside_below + rest;
    return true;
}

// --- For the others -------------------------------------------------------------------------------------------------

TargetFolders* new_target_folders(JCR* jcr) {
    return new TargetFolders(jcr);
}

void free_target_folders(TargetFolders* folders) {
    delete folders;
}

static TargetFolders& folders_of(JCR* jcr) {
    return *path_list_folders(jcr);
}

int find_target_folder(JCR* jcr, TargetName name) {
    return folders_of(jcr).enter(name, nullptr);
}

int make_target_folder(JCR* jcr, TargetName name, const FolderMade& made) {
    return folders_of(jcr).enter(name, &made);
}

int target_folder_again(JCR* jcr, std::string_view path) {
    const int folder = folders_of(jcr).last(path);
    return folder >= 0 ? folder : find_target_folder(jcr, target_name(jcr, path, path));
}

TargetName last_target_folder(JCR* jcr) {
    return folders_of(jcr).last_name();
}

const char* why_refused(JCR* jcr) {
    return folders_of(jcr).refusal.c_str();
}

bool passes_list_on(JCR* jcr) {
    return folders_of(jcr).passes_list_on();
}

void drop_inherited_lists(int fd) {
    for (const char* list : {ACCESS_LIST, DEFAULT_LIST}) removexattr(DescriptorName(fd), list);
}

int restored_entry(JCR* jcr) {
    return folders_of(jcr).entry;
}

void hold_restored_entry(JCR* jcr, int fd) {
    int& entry = folders_of(jcr).entry;
    if (entry >= 0) close(entry);
    entry = fd;
}

int set_owner(int fd, uid_t owner, gid_t group) {
    return fchownat(fd, "", owner, group, AT_EMPTY_PATH);
}

// The others need a name where the descriptor is one of O_PATH; a folder has one that needs no /proc.
int set_mode(int fd, mode_t mode) {
    if (fchmod(fd, mode) == 0) return 0;
    if (errno != EBADF) return -1;
    if (fchmodat(fd, ".", mode, 0) == 0) return 0;
    return errno == ENOTDIR ? chmod(DescriptorName(fd), mode) : -1;
}

int set_times(int fd, const timespec times[2]) {
    if (futimens(fd, times) == 0) return 0;
    if (errno != EBADF) return -1;
    if (utimensat(fd, ".", times, 0) == 0) return 0;
    return errno == ENOTDIR ? utimensat(AT_FDCWD, DescriptorName(fd), times, 0) : -1;
}

int set_attribute(int fd, const char* name, std::string_view value) {
    if (fsetxattr(fd, name, value.data(), value.size(), 0) == 0) return 0;
    return errno == EBADF ? setxattr(DescriptorName(fd), name, value.data(), value.size(), 0) : -1;
}
