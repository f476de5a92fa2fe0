// A temporary folder for the tests of the find library; it is removed at the end, whatever the test has put there.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <string>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

class TemporaryTree {
public:
    explicit TemporaryTree(const char* below = "/tmp") {
        root = std::string(below) + "/tree.XXXXXX";
        if (!mkdtemp(root.data())) abort();
    }
    ~TemporaryTree() {
        // Not by full names: a test may nest folders deeper than those can be long.
        if (system(("rm -rf " + root).c_str()) != 0) abort();
    }
    std::string operator/(const std::string& name) const { return root + "/" + name; }
    std::string file(const std::string& name, const std::string& content = "data") const {
        std::string path = *this / name;
        std::ofstream(path) << content;
        return path;
    }
    std::string folder(const std::string& name) const {
        std::string path = *this / name;
        std::filesystem::create_directories(path);
        return path;
    }
    std::string root;
};

inline std::string read_file(const std::string& path) {
    std::ifstream in(path);
    return {std::istreambuf_iterator<char>(in), {}};
}

inline struct stat status_of(const std::string& path) {
    struct stat status = {};
    lstat(path.c_str(), &status);
    return status;
}

// Every name below the folder with all of it that a restore has to bring back.
inline std::map<std::string, std::string> describe_tree(const std::string& folder) {
    std::map<std::string, std::string> names = {{"/", ""}};
    std::map<ino_t, std::string> first_names;
    for (auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        names[entry.path().string().substr(folder.size())] = "";
    }
    for (auto& [name, text] : names) {
        std::string path = folder + name;
        struct stat status = status_of(path);
        text = std::to_string(status.st_mode) + " " + std::to_string(status.st_uid) + ":" +
               std::to_string(status.st_gid) + " links " + std::to_string(status.st_nlink);
        if (S_ISLNK(status.st_mode)) {
            text += " to " + std::filesystem::read_symlink(path).string();
        } else {
            text += " at " + std::to_string(status.st_mtime);
        }
        if (S_ISCHR(status.st_mode) || S_ISBLK(status.st_mode)) text += " device " + std::to_string(status.st_rdev);
        if (S_ISREG(status.st_mode)) {
            const std::string content = read_file(path);
            text += " with " + (content.size() < 100 ? content
                                                     : std::to_string(content.size()) + " bytes " +
                                                           std::to_string(std::hash<std::string>()(content)));
        }
        if (!S_ISDIR(status.st_mode)) text += " is " + first_names.try_emplace(status.st_ino, name).first->second;
    }
    return names;
}
