// The extents of one virtual disk as one stream of bytes, to be read or to be written.
#pragma once

#include "plugins/vsphere/vddk_wrapper.h"

class DiskStream {
public:
    // Without extents, all of the disk. False: error() says why.
    bool open_to_read(const DiskPlace& place, const std::vector<ChangeSector>& extents, bool skips_zeros);
    bool open_to_write(const DiskPlace& place, const std::vector<ChangeSector>& extents);
    bool is_open() const { return disk_.is_open(); }
    bool skips_zeros() const { return disk_.skips_zeros; }
    bool close() { return disk_.close(); }

    int read(char* buffer, int size);      // whole sectors; 0 at the end; -1: error() says why
    int write(const char* data, int size); // less than `size`: it failed, or the extents are full
    const std::vector<ChangeSector>& read_extents() const {
        return disk_.skips_zeros ? disk_.non_zero_chunks : extents_;
    }

    std::string information() const; // of the opening
    std::string error() const;

private:
    bool start(bool is_open, const std::vector<ChangeSector>& extents);
    bool next_extent();

    CVddkWrapper disk_;
    std::vector<ChangeSector> extents_;
    size_t current_ = 0;
};
