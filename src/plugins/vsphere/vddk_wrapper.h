// One virtual disk, opened through the disk library (vddk_api.h) to be read or to be written, stretch by stretch.
//
// lib/vddklib/vddk.conf of the client's folder is the library's configuration; lib/vddklib/tranmode.conf may hold the ways to
// the disk that it may take, as "vddk_transportmodes=nbdssl:nbd".
#pragma once

#include <string>

#include "plugins/common/daemon.h"
#include "plugins/vsphere/vddk_api.h"
#include "plugins/vsphere/vm_records.h"

// When the plug-in is loaded, and when it is unloaded. What the library says goes to the daemon's log, or to a file of its own
// below the client's folder.
void VDDKLibInit(const char* log_name);
void VDDKLibUnInit();

// Where a disk is and who may open it.
struct DiskPlace {
    std::string vmxspec, host, user, password;
    std::string thumbprint; // of the host's certificate, as the session saw it: the library then takes no other
    std::string disk_path, snapshot_reference;
    bpContext* job = nullptr; // whose end breaks off what waits for the library
};

// Frees the disks that a client which died had open on this server; until then their snapshots can't be removed. Does so once for
// each server: later ones may be in use. Waits while the library opens or closes a disk.
void CleanUpDisks(DiskPlace server);

class CVddkWrapper {
public:
    CVddkWrapper() = default;
    ~CVddkWrapper() { close(); }
    CVddkWrapper(const CVddkWrapper&) = delete;
    CVddkWrapper& operator=(const CVddkWrapper&) = delete;

    // False: GetLogInfo says why, and nothing stays open or prepared.
    bool ReadyToReadVMDK(const DiskPlace& place) { return open(place, VIXDISKLIB_FLAG_OPEN_READ_ONLY); }
    bool ReadyToWriteVMDK(const DiskPlace& place) { return open(place, 0); }
    bool is_open() const { return disk_; }
    long long capacity() const { return capacity_; } // bytes

    // The stretch that is read or written next. Both in bytes; what is no whole sector is dropped.
    void set_extent(const ChangeSector& extent);
    long long remaining_sectors() const { return remaining_; }

    // The next piece of the stretch, whole sectors, as much as the buffer holds: its size; 0 at the end; -1: it can't be read.
    // While zeros are skipped, pieces without anything else are left out, and those that were read are noted.
    int BeginToReadVMDK(char* buffer, int length);
    bool skips_zeros = true;
    std::vector<ChangeSector> non_zero_chunks; // neighbours joined

    // Writes whole sectors, no more than remain: what was written, or -1.
    int BeginToWriteVMDK(const char* buffer, int length);

    bool close(); // false: the library says that it failed

    // What the last opening, or a failure, has to tell. False when that is nothing.
    bool GetLogInfo(std::string& information, std::string& error) const;

private:
    bool open(const DiskPlace& place, uint32_t flags);
    bool fail(const char* step, VixError error);

    DiskPlace place_;
    VixDiskLibConnectParams parameters_ = {}; // point into place_
    bool is_begun_ = false;                   // open() has called the library: close() has to
    bool is_prepared_ = false, is_written_ = false;
    VixDiskLibConnection connection_ = nullptr;
    VixDiskLibHandle disk_ = nullptr;
    long long capacity_ = 0, current_ = 0, remaining_ = 0;
    std::string information_, error_;
};

bool GetVddkTranMode(std::string& modes); // of tranmode.conf; false when it names none
