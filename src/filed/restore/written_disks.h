// The file systems that a restore writes to. They keep data in memory at first, and one on a worn disk or a full thin
// volume loses them when it stores them, long after every write has succeeded. A restore isn't done before that.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "lib/core/types.h"

class WrittenDisks {
public:
    WrittenDisks() = default;
    ~WrittenDisks();
    WrittenDisks(const WrittenDisks&) = delete;
    WrittenDisks& operator=(const WrittenDisks&) = delete;

    // Before the file, which was created last and is open as `fd`, gets its data.
    void add(JCR* jcr, int fd);

    // Has them store everything. Where one can't, the job gets an error.
    void store(JCR* jcr) const;

private:
    struct Disk {
        dev_t device;
        int folder; // a descriptor from before the first write, to which the system reports all that is lost since
        std::string name;
    };
    std::vector<Disk> disks_;
};
