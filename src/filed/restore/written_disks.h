// The file systems that a restore writes to. They keep data in memory at first, and one on a worn disk or a full thin
// volume loses them when it stores them, long after every write has succeeded. A restore isn't done before that. So that
// it needn't wait for long at its end, they store what there is all along.
#pragma once

#include <sys/types.h>

#include <future>
#include <string>
#include <vector>

#include "lib/core/types.h"

class WrittenDisks {
public:
    WrittenDisks() = default;
    ~WrittenDisks();
    WrittenDisks(const WrittenDisks&) = delete;
    WrittenDisks& operator=(const WrittenDisks&) = delete;

    // Before a file gets its data: `fd` is it, as it was created last, or the folder that was asked for last.
    void add(JCR* jcr, int fd);

    // After each write: so many bytes have been written by now. Has them begin to store, now and then, on another thread.
    void begin_to_store(uint64 written) {
        if (written - begun_at_ >= PORTION) begin(written);
    }

    // Has them store everything. Where one can't, the job gets an error.
    void store(JCR* jcr);

private:
    static constexpr uint64 PORTION = 10'000'000;
    struct Disk {
        dev_t device;
        int folder; // a descriptor from before the first write, to which the system reports all that is lost since
        std::string name;
        int error; // the system tells a loss only once
    };
    void begin(uint64 written);
    void take_results();

    std::vector<Disk> disks_;
    std::future<std::vector<int>> storing_; // the error numbers of the first disks
    uint64 begun_at_ = 0;
};
