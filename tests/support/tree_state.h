// What a folder holds: all that a backup has to keep of it and a restore to bring back. Sockets don't count.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <map>
#include <string>

struct TreeEntry {
    mode_t mode = 0; // with the kind
    uid_t owner = 0;
    gid_t group = 0;
    time_t changed = 0; // the time of its content
    uint64_t size = 0;
    uint64_t content = 0; // a sum over all bytes
    std::string target;   // of a symbolic link

    // Not to be compared with what a restore has made: they tell a new entry from an old one.
    ino_t inode = 0;
    timespec status_changed = {};

    bool is_folder() const { return S_ISDIR(mode); }
    bool is_file() const { return S_ISREG(mode); }
    bool is_link() const { return S_ISLNK(mode); }
    // Nothing has happened to it between two readings of a folder.
    bool is_untouched_since(const TreeEntry& earlier) const;
};

// By the path below the folder; "" is the folder itself.
using TreeState = std::map<std::string, TreeEntry>;

// Throws std::runtime_error when something can't be read. Nobody may change the folder meanwhile.
TreeState read_tree(const std::string& folder);

std::string describe(const TreeEntry& entry);
std::string shown(const std::string& path); // on one line, whatever bytes it has

// The folder above, "" for the topmost entries; nothing lies above "".
std::string folder_of(const std::string& path);
bool is_below(const std::string& path, const std::string& folder); // also when both are the same
