// Names longer than the system takes in one call (4095 bytes). Trees that deep exist, and the walk through files reads
// them from folder to folder; a restore brings them back through this.
#pragma once

#include <string>

#include <limits.h>
#include <stdio.h>
#include <string.h>

// Gives a call the name of a file, however long: `lstat(SystemName(name), &status)`. A name that fits stands as it is,
// and must outlive this object; a longer one is reached over a descriptor of a folder on its way, which the object
// holds. A folder that isn't there makes the call fail with ENOENT.
class SystemName {
public:
    explicit SystemName(const char* name) : name_(name) {
        if (strnlen(name, PATH_MAX) == PATH_MAX) shorten();
    }
    ~SystemName();
    SystemName(const SystemName&) = delete;
    SystemName& operator=(const SystemName&) = delete;

    operator const char*() const { return name_; }

private:
    void shorten();

    const char* name_;
    int folder_ = -1;
    std::string short_name_;
};

// A name for what a descriptor stands for, for calls that take none, or none of O_PATH.
class DescriptorName {
public:
    explicit DescriptorName(int fd) { snprintf(name_, sizeof(name_), "/proc/self/fd/%d", fd); }
    operator const char*() const { return name_; }

private:
    char name_[32];
};
