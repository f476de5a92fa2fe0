// Reads the whole state of a tree of files.
#include "tree_state.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <stdexcept>
#include <vector>

namespace {

// Reads a tree of files into entries keyed by their path below the folder, and has helpers that
// compare and print entries and paths. The reading starts at the folder itself, under the empty
// path, and calls itself for what each folder holds. A failed lstat, open, read, readlink or
// opendir ends it with an exception whose text comes from errno, so no other call may come between
// the failure and the throw. The tree should be at rest meanwhile: an entry that vanishes after it
// was listed also throws.
[[noreturn]] void fail(const std::string& path) {
    throw std::runtime_error(path + ": " + strerror(errno));
}

uint64_t sum_of(const std::string& path) {
    // O_NOATIME keeps the reading from changing access times. Linux grants it only to the file's
    // owner or a privileged process.
    const int fd = open(path.c_str(), O_RDONLY | O_NOATIME | O_CLOEXEC);
    if (fd < 0) fail(path);
    static thread_local std::vector<unsigned char> buffer(1 << 16);
    uint64_t sum = 14695981039346656037u; // FNV-1a
    ssize_t count;
    while ((count = read(fd, buffer.data(), buffer.size())) > 0) {
        // The product wraps at 64 bits, which is well defined for unsigned numbers and part of the
        // hash.
        for (ssize_t i = 0; i < count; i++) sum = (sum ^ buffer[static_cast<size_t>(i)]) * 1099511628211u;
    }
    if (count < 0) fail(path);
    close(fd);
    return sum;
}

void read_below(const std::string& folder, const std::string& path, TreeState& tree) {
    const std::string name = path.empty() ? folder : folder + "/" + path;
    struct stat status;
    if (lstat(name.c_str(), &status) != 0) fail(name);
    // Sockets are left out, and this must come before tree[path], which would add an entry.
    if (S_ISSOCK(status.st_mode)) return;
    TreeEntry& entry = tree[path];
    entry.mode = status.st_mode;
    entry.owner = status.st_uid;
    entry.group = status.st_gid;
    entry.changed = status.st_mtime;
    entry.inode = status.st_ino;
    entry.status_changed = status.st_ctim;
    if (entry.is_file()) {
        entry.size = static_cast<uint64_t>(status.st_size);
        entry.content = sum_of(name);
    } else if (entry.is_link()) {
        entry.target.resize(PATH_MAX);
        const ssize_t length = readlink(name.c_str(), entry.target.data(), entry.target.size());
        if (length < 0) fail(name);
        // readlink() writes no final zero, so its result alone tells where the target ends.
        entry.target.resize(static_cast<size_t>(length));
    } else if (entry.is_folder()) {
        DIR* entries = opendir(name.c_str());
        if (!entries) fail(name);
        while (const dirent* found = readdir(entries)) {
            const std::string part = found->d_name;
            // "." and ".." would make the recursion endless. Paths have no leading slash: "a",
            // then "a/b".
            if (part != "." && part != "..") read_below(folder, path.empty() ? part : path + "/" + part, tree);
        }
        closedir(entries);
    }
}

} // namespace

// Programs can set a modification time but not a status time, so even a write that puts the old
// time back shows here.
bool TreeEntry::is_untouched_since(const TreeEntry& earlier) const {
    return inode == earlier.inode && status_changed.tv_sec == earlier.status_changed.tv_sec &&
           status_changed.tv_nsec == earlier.status_changed.tv_nsec;
}

TreeState read_tree(const std::string& folder) {
    TreeState tree;
    read_below(folder, "", tree);
    return tree;
}

std::string shown(const std::string& path) {
    std::string text = "\"";
    for (const char byte : path) {
        char code[5];
        // Where char is signed, bytes from 0x80 up are negative and fail the first test; where it
        // is unsigned, the second. The cast below keeps 0xff from printing as ffffffff, which
        // wouldn't fit in `code`.
        const bool plain = byte >= ' ' && byte < 127;
        snprintf(code, sizeof(code), plain ? "%c" : "\\x%02x", plain ? byte : static_cast<unsigned char>(byte));
        text += code;
    }
    return text + "\"";
}

std::string describe(const TreeEntry& entry) {
    const char* kind = entry.is_file() ? "file" : entry.is_folder() ? "folder" : entry.is_link() ? "link" : "other";
    char text[200];
    snprintf(text, sizeof(text), "%s %o %u:%u, time %lld", kind, entry.mode & 07777, entry.owner, entry.group,
             static_cast<long long>(entry.changed));
    std::string all = text;
    if (entry.is_link()) all += " -> " + shown(entry.target);
    if (entry.is_file()) {
        snprintf(text, sizeof(text), ", %llu bytes %016llx", static_cast<unsigned long long>(entry.size),
                 static_cast<unsigned long long>(entry.content));
        all += text;
    }
    return all;
}

// "a/b/c" gives "a/b"; "a" gives the empty path, the top folder.
std::string folder_of(const std::string& path) {
    const size_t slash = path.rfind('/');
    return slash == path.npos ? "" : path.substr(0, slash);
}

// A path counts as below itself, and everything is below the empty path. The test for the slash
// keeps "ab" from counting as below "a".
bool is_below(const std::string& path, const std::string& folder) {
    return folder.empty() || (path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/'));
}
