// A temporary folder for the tests of the find library; it is removed at the end, whatever the test has put there.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include <sys/stat.h>

class TemporaryTree {
public:
    TemporaryTree() {
        char name[] = "/tmp/tree.XXXXXX";
        root = mkdtemp(name);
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
