// Reads and writes the extents of a virtual disk as one stream.
#include "plugins/vsphere/disk_stream.h"

// Makes one run of bytes out of a disk's extents. Both openings go through start(), which keeps
// the list and sets the first extent, so one of them must come before read() or write(). These two
// move on with next_extent() whenever the disk answers 0 for the current one.
bool DiskStream::open_to_read(const DiskPlace& place, const std::vector<ChangeSector>& extents, bool skips_zeros) {
    disk_.skips_zeros = skips_zeros;
    disk_.non_zero_chunks.clear();
    return start(disk_.ReadyToReadVMDK(place), extents);
}

bool DiskStream::open_to_write(const DiskPlace& place, const std::vector<ChangeSector>& extents) {
    return start(disk_.ReadyToWriteVMDK(place), extents);
}

bool DiskStream::start(bool is_open, const std::vector<ChangeSector>& extents) {
    extents_ = extents;
    if (extents_.empty()) extents_.push_back({0, disk_.capacity()});
    current_ = 0;
    disk_.set_extent(extents_[0]);
    return is_open;
}

bool DiskStream::next_extent() {
    if (current_ + 1 >= extents_.size()) return false;
    disk_.set_extent(extents_[++current_]);
    return true;
}

int DiskStream::read(char* buffer, int size) {
    int got;
    do {
        got = disk_.BeginToReadVMDK(buffer, size);
    } while (got == 0 && next_extent());
    return got;
}

int DiskStream::write(const char* data, int size) {
    int written = 0;
    // A buffer may cross extents: with 1024 bytes to write and room for 512, the first pass writes
    // 512, the second gets 0 and moves on, the third writes the rest.
    while (written < size) {
        int piece = disk_.BeginToWriteVMDK(data + written, size - written);
        if (piece > 0)
            written += piece;
        else if (piece < 0 || !next_extent())
            break;
    }
    return written;
}

std::string DiskStream::information() const {
    std::string information, error;
    disk_.GetLogInfo(information, error);
    return information;
}

std::string DiskStream::error() const {
    std::string information, error;
    disk_.GetLogInfo(information, error);
    return error;
}
