// A local file that is sent to a store or comes from one. What fails is told in the caller's status.
#pragma once

#include <cstdint>
#include <string>

#include "objstore/types.h"

class LocalFile {
public:
    LocalFile(const std::string& path, int flags, HttpStatus& status);
    ~LocalFile();
    LocalFile(const LocalFile&) = delete;
    LocalFile& operator=(const LocalFile&) = delete;
    bool is_open() const { return fd_ >= 0; }
    int fd() const { return fd_; }
    int64_t size() const; // now
    void empty();         // to be written from its start
    bool write(const char* data, size_t length);
    bool close(HttpStatus& status); // false: what was written isn't all there

private:
    int fd_;
};
