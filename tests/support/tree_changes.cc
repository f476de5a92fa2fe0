// Changes a tree of files at random.
#include "tree_changes.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <filesystem>

namespace {

// Changes a folder tree in random steps, with the choices drawn from one generator. Each step
// lists the tree afresh, picks names relative to the folder, where the empty name is the folder
// itself, and leaves most of the work to helpers that create, remove, write or set attributes.
// Names that are created, removed or renamed gather in a shared set until the caller takes them;
// plain writes and new attributes aren't noted there. A step that finds nothing suitable does
// nothing, so a count of steps isn't a count of changes.
constexpr const char* NAMES[] = {"a", "b", "c", "d", "old name", "new\nline", "\xff\xfe", "-r", "%s\\", "'\"", "z"};
// Repeats are weights: of nine draws, on average four give a file, two a folder, two a link and
// one a FIFO.
constexpr mode_t KINDS[] = {S_IFREG, S_IFREG, S_IFREG, S_IFREG, S_IFDIR, S_IFDIR, S_IFLNK, S_IFLNK, S_IFIFO};
// Limits where new entries are made, not the tree itself: a folder that is moved takes its
// contents along, perhaps deeper.
constexpr int DEEPEST = 5;
constexpr size_t MANY = 120; // entries; with more of them some go

// An entry directly in the folder has depth 0, "a/b/c" has 2.
int depth_of(const std::string& name) {
    return static_cast<int>(std::count(name.begin(), name.end(), '/'));
}

// Kind 0 takes all entries. Folders are searched even if their own kind isn't wanted; links to
// folders aren't followed, as their type is DT_LNK. A folder that can't be opened adds nothing.
void find_names(const std::string& folder, const std::string& below, mode_t kind, std::vector<std::string>& found) {
    DIR* entries = opendir((folder + "/" + below).c_str());
    if (!entries) return;
    while (const dirent* entry = readdir(entries)) {
        const std::string part = entry->d_name;
        if (part == "." || part == "..") continue;
        const std::string name = below.empty() ? part : below + "/" + part;
        if (kind == 0 || static_cast<mode_t>(DTTOIF(entry->d_type)) == kind) found.push_back(name);
        if (entry->d_type == DT_DIR) find_names(folder, name, kind, found);
    }
    closedir(entries);
}

} // namespace

// In an order that doesn't depend on the file system.
std::vector<std::string> TreeChanges::names(mode_t kind) {
    std::vector<std::string> found;
    find_names(folder_, "", kind, found);
    // Entries are picked by chance from this list, so its order must be fixed for a seed to repeat
    // its choices.
    std::sort(found.begin(), found.end());
    return found;
}

// The name may be taken already. make_entry() checks for that, move_entry() clears the place if
// need be, and link_file() lets link() fail.
std::string TreeChanges::new_name() {
    std::vector<std::string> folders = names(S_IFDIR);
    std::erase_if(folders, [](const std::string& name) { return depth_of(name) >= DEEPEST - 1; });
    // The folder itself is always a candidate, so there is something to pick even in an empty
    // tree.
    folders.push_back("");
    const std::string& folder = random_.one_of(folders);
    return (folder.empty() ? "" : folder + "/") + random_.one_of(NAMES);
}

// --- Single steps ---------------------------------------------------------------------------------------------------

void TreeChanges::make(const std::string& name, mode_t kind, int depth) {
    moved_.insert(name);
    const std::string full = path(name);
    if (kind == S_IFREG) {
        write(name);
    } else if (kind == S_IFIFO) {
        mkfifo(full.c_str(), 0600);
    } else if (kind == S_IFLNK) {
        const std::vector<std::string> others = names();
        // The target is a full path, so the link still points to the same place after it is moved.
        // "nowhere" gives a dangling link.
        const std::string target = random_.chance(20) || others.empty() ? "nowhere" : path(random_.one_of(others));
        if (symlink(target.c_str(), full.c_str()) != 0) return;
    } else {
        mkdir(full.c_str(), 0755);
        // The depth test ends the recursion: a folder made at DEEPEST stays empty.
        for (uint64_t i = random_.below(4); i > 0 && depth < DEEPEST; i--) {
            const std::string part = name + "/" + random_.one_of(NAMES);
            if (access(path(part).c_str(), F_OK) != 0) make(part, random_.one_of(KINDS), depth + 1);
        }
    }
    if (random_.chance(30)) set_attributes(name);
}

void TreeChanges::remove(const std::string& name) {
    moved_.insert(name);
    std::error_code error;
    // With the error code this doesn't throw. It removes a link itself, not its target, and a
    // missing entry is no error.
    std::filesystem::remove_all(path(name), error);
}

// Writes a new file, or anew, over, or behind what a file has.
void TreeChanges::write(const std::string& name) {
    const uint64_t sizes[] = {0, 100, 100, 100, 5000, 5000, 70'000, 300'000, random_.chance(20) ? 3'000'000u : 1000u};
    // The drawn size is only an upper limit. The + 1 lets the limit itself be reached and keeps
    // the argument above zero when the limit is 0.
    std::string content(random_.below(random_.one_of(sizes) + 1), 0);
    const bool is_text = random_.chance(50);
    // Three letters compress well, random bytes hardly at all.
    for (char& byte : content) byte = static_cast<char>(is_text ? 'a' + random_.below(3) : random_.below(256));
    // With 0 the new bytes go over the start and the rest stays: 100 bytes written over 5000 leave
    // the last 4900 as they were.
    const int ways[] = {O_TRUNC, O_TRUNC, O_APPEND, 0};
    const int fd = open(path(name).c_str(), O_WRONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC | random_.one_of(ways), 0644);
    if (fd < 0) return;
    // This has no effect with O_APPEND, where each write goes to the end of the file.
    if (random_.chance(10)) lseek(fd, static_cast<off_t>(random_.below(1'000'000)), SEEK_CUR); // leaves a hole
    if (::write(fd, content.data(), content.size()) < 0) perror("write");
    close(fd);
}

void TreeChanges::set_attributes(const std::string& name) {
    const std::string place = path(name);
    const char* full = place.c_str();
    struct stat status;
    if (lstat(full, &status) != 0) return;
    constexpr mode_t MODES[] = {0644, 0755, 0600, 0700, 0000, 0444, 04755, 01777};
    constexpr uid_t OWNERS[] = {0, 0, 1234, 4000000000};
    // The owner comes before the mode, because a change of owner can clear the set-user-ID bit
    // that 04755 sets.
    if (random_.chance(40) && lchown(full, random_.one_of(OWNERS), random_.one_of(OWNERS)) != 0) perror("lchown");
    // chmod() follows links and would change the target instead.
    if (random_.chance(50) && !S_ISLNK(status.st_mode)) chmod(full, random_.one_of(MODES));
    if (random_.chance(40)) {
        // The access time is left alone; the modification time goes back by up to about 23 days.
        const timespec times[] = {{0, UTIME_OMIT}, {time(nullptr) - static_cast<time_t>(random_.below(2'000'000)), 0}};
        utimensat(AT_FDCWD, full, times, AT_SYMLINK_NOFOLLOW);
    }
}

// --- What is done ---------------------------------------------------------------------------------------------------

void TreeChanges::make_entry() {
    const std::string name = new_name();
    struct stat status;
    // lstat() also sees a dangling link, which must count as an existing entry.
    if (lstat(path(name).c_str(), &status) != 0) make(name, random_.one_of(KINDS), depth_of(name));
}

void TreeChanges::write_file() {
    const std::vector<std::string> files = names(S_IFREG);
    if (files.empty()) return;
    const std::string& name = random_.one_of(files);
    struct stat before;
    if (lstat(path(name).c_str(), &before) != 0) return;
    write(name);
    if (random_.chance(20)) { // some programs put the time back
        // The status time can't be put back this way, so is_untouched_since() still notices the
        // write.
        const timespec times[] = {before.st_atim, before.st_mtim};
        utimensat(AT_FDCWD, path(name).c_str(), times, AT_SYMLINK_NOFOLLOW);
    }
}

// As editors do it.
void TreeChanges::replace_file() {
    const std::vector<std::string> files = names(S_IFREG);
    if (files.empty()) return;
    const std::string& name = random_.one_of(files);
    // The new content gets its own inode, and the rename puts it under the old name in one step.
    // The depth doesn't matter for a regular file.
    make(name + "~", S_IFREG, DEEPEST);
    moved_.insert(name);
    rename(path(name + "~").c_str(), path(name).c_str());
}

void TreeChanges::remove_entry() {
    if (const std::vector<std::string> all = names(); !all.empty()) remove(random_.one_of(all));
}

void TreeChanges::move_entry() {
    const std::vector<std::string> all = names();
    if (all.empty()) return;
    const std::string from = random_.one_of(all), to = new_name();
    // Also true for equal names. A folder can't move into itself, and if `from` lay below `to`,
    // the remove() further down would delete it too.
    if (is_below(to, from) || is_below(from, to)) return;
    moved_.insert({from, to});
    if (rename(path(from).c_str(), path(to).c_str()) == 0) return;
    // The rename fails, for example, if a file should replace a folder or if the folder in its
    // place isn't empty. The place is cleared for a second try.
    remove(to);
    rename(path(from).c_str(), path(to).c_str());
}

void TreeChanges::swap_entries() {
    const std::vector<std::string> all = names();
    if (all.empty()) return;
    if (!random_.chance(30)) swapped_ = {random_.one_of(all), random_.one_of(all)}; // else all is as it was before
    const auto& [one, other] = swapped_;
    // Before the first pair is drawn both names are empty, which counts as below, so nothing
    // happens.
    if (is_below(one, other) || is_below(other, one)) return;
    moved_.insert({one, other});
    renameat2(AT_FDCWD, path(one).c_str(), AT_FDCWD, path(other).c_str(), RENAME_EXCHANGE);
}

void TreeChanges::change_kind() {
    const std::vector<std::string> all = names();
    if (all.empty()) return;
    const std::string name = random_.one_of(all);
    // A folder loses all its contents here. The kind drawn next may be the same as before.
    remove(name);
    make(name, random_.one_of(KINDS), depth_of(name));
}

void TreeChanges::link_file() {
    const std::vector<std::string> files = names(S_IFREG);
    if (files.empty()) return;
    const std::string name = new_name();
    // link() never replaces an entry, so a name that is taken stays as it is and isn't noted.
    if (link(path(random_.one_of(files)).c_str(), path(name).c_str()) == 0) moved_.insert(name);
}

void TreeChanges::change_attributes() {
    std::vector<std::string> all = names();
    all.push_back("");
    set_attributes(random_.one_of(all));
}

void TreeChanges::change(int count) {
    using Action = void (TreeChanges::*)();
    using T = TreeChanges;
    // Repeats are weights again: of sixteen entries four make something, three write, two move and
    // two link.
    constexpr Action actions[] = {&T::make_entry,   &T::make_entry,        &T::make_entry, &T::make_entry,
                                  &T::write_file,   &T::write_file,        &T::write_file, &T::replace_file,
                                  &T::remove_entry, &T::move_entry,        &T::move_entry, &T::swap_entries,
                                  &T::change_kind,  &T::change_attributes, &T::link_file,  &T::link_file};
    for (; count > 0; count--) {
        // Only one entry goes per round, but a folder takes all below it along, so the tree hovers
        // around MANY rather than staying under it.
        if (names().size() > MANY) remove_entry();
        (this->*random_.one_of(actions))();
    }
}

void TreeChanges::show_moves(const TreeState& earlier, bool only_links) {
    for (const std::string& name : names()) {
        struct stat status;
        if (lstat(path(name).c_str(), &status) != 0) continue;
        if (only_links && (!S_ISREG(status.st_mode) || status.st_nlink == 1)) continue;
        const auto before = earlier.find(name);
        // The same inode under the same name means that the entry hasn't moved. A new name or
        // another inode goes on.
        if (before != earlier.end() && before->second.inode == status.st_ino) continue;
        if (S_ISLNK(status.st_mode)) {
            // Setting the owner or mode that an entry already has changes only its status time.
            // Links need lchown(), since chmod() would reach their target.
            if (lchown(path(name).c_str(), status.st_uid, status.st_gid) != 0) perror("lchown");
        } else {
            chmod(path(name).c_str(), status.st_mode & 07777);
        }
    }
}
