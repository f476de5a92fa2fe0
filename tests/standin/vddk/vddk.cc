// Stands in for the outside library that reads and writes virtual disks. VSPHERE_STANDIN names the folder that it shares with
// the server beside it (../vsphere/server): "[datastore] folder/x.vmdk" is a raw file there, and what is opened through a
// snapshot is the state that this snapshot has frozen.
//
// It is as strict as the real one: a login that the server knows, access that was prepared, one writer for each disk, whole
// sectors within the disk. A disk stays locked when its process dies, until VixDiskLib_Cleanup is called (VMware's Virtual Disk
// Programming Guide, on cleaning up after a crash).
//
// Faults to play are files in the folder "faults", which hold a number: the N-th call fails, and the file is gone. Their names:
// open, read, write, close; and hold, at which the N-th read or write waits, the file renamed to "held", until somebody removes
// that.
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "plugins/vsphere/vddk_api.h"

struct VixDiskLibConnectStruct {
    std::string snapshot;
    bool is_read_only;
};
struct VixDiskLibHandleStruct {
    std::string lock;
    int file;
    uint64_t sectors;
    bool is_read_only;
};

enum Error : VixError {
    OK,
    PLAYED,
    NO_LOGIN,
    NOT_PREPARED,
    NO_SNAPSHOT,
    NO_FILE,
    LOCKED,
    READ_ONLY,
    OUT_OF_RANGE,
    FAILED
};
static const char* const TEXTS[] = {"The operation was successful",
                                    "A fault was played",
                                    "Cannot connect to host: wrong login or thumbprint",
                                    "Access to the machine was not prepared",
                                    "The machine has no such snapshot",
                                    "The file was not found",
                                    "The file is locked",
                                    "The disk is open for reading only",
                                    "The sectors are not within the disk",
                                    "The operation failed"};

static std::mutex mutex; // guards the sets
static std::multiset<std::string> prepared;
static std::multiset<std::string> locks; // of this process

static std::string place(const std::string& name) {
    const char* folder = getenv("VSPHERE_STANDIN");
    return std::string(folder ? folder : "/nonexistent") + "/" + name;
}

static std::string line_of(const std::string& path, int number) {
    std::ifstream file(path);
    std::string line;
    while (number-- > 0) std::getline(file, line);
    return line;
}

static bool is_due(const char* fault) {
    const std::string path = place(std::string("faults/") + fault);
    if (access(path.c_str(), F_OK) != 0) return false;
    int left = atoi(line_of(path, 1).c_str()) - 1;
    if (left > 0) {
        std::ofstream(path) << left;
        return false;
    }
    const std::string held = place("faults/held");
    if (strcmp(fault, "hold") != 0) return unlink(path.c_str()) == 0;
    rename(path.c_str(), held.c_str());
    while (access(held.c_str(), F_OK) == 0) usleep(10000);
    return true;
}

static bool knows(const VixDiskLibConnectParams* parameters) {
    const std::string login = place("login"); // user, password, thumbprint
    return parameters->credType == VIXDISKLIB_CRED_UID && line_of(login, 1) == parameters->uid.userName &&
           line_of(login, 2) == parameters->uid.password && parameters->thumbPrint &&
           line_of(login, 3) == parameters->thumbPrint;
}

extern "C" {
#define EXPORTED __attribute__((visibility("default")))

EXPORTED VixError VixDiskLib_InitEx(uint32_t major, uint32_t, VixDiskLibGenericLogFunc*, VixDiskLibGenericLogFunc*,
                                    VixDiskLibGenericLogFunc*, const char*, const char*) {
    return major == 5 ? OK : FAILED;
}
EXPORTED void VixDiskLib_Exit() {}

EXPORTED VixError VixDiskLib_PrepareForAccess(const VixDiskLibConnectParams* parameters, const char*) {
    std::lock_guard guard(mutex);
    prepared.insert(parameters->vmxSpec);
    return OK;
}

EXPORTED VixError VixDiskLib_EndAccess(const VixDiskLibConnectParams* parameters, const char*) {
    std::lock_guard guard(mutex);
    auto found = prepared.find(parameters->vmxSpec);
    if (found == prepared.end()) return NOT_PREPARED;
    prepared.erase(found);
    return OK;
}

EXPORTED VixError VixDiskLib_ConnectEx(const VixDiskLibConnectParams* parameters, char read_only, const char* snapshot,
                                       const char*, VixDiskLibConnection* connection) {
    if (!knows(parameters)) return NO_LOGIN;
    {
        std::lock_guard guard(mutex);
        if (!prepared.count(parameters->vmxSpec)) return NOT_PREPARED;
    }
    if (!snapshot || !*snapshot ||
        "moref=" + line_of(place(std::string("snapshots/") + snapshot + "/machine"), 1) != parameters->vmxSpec)
        return NO_SNAPSHOT;
    *connection = new VixDiskLibConnectStruct{snapshot, read_only != 0};
    return OK;
}

EXPORTED VixError VixDiskLib_Connect(const VixDiskLibConnectParams*, VixDiskLibConnection*) {
    return NO_SNAPSHOT; // the disks of a machine that may run are never opened without one
}

EXPORTED VixError VixDiskLib_Open(VixDiskLibConnection connection, const char* path, uint32_t flags,
                                  VixDiskLibHandle* disk) {
    if (is_due("open")) return PLAYED;
    const bool is_read_only = flags & VIXDISKLIB_FLAG_OPEN_READ_ONLY;
    if (connection->is_read_only && !is_read_only) return READ_ONLY;
    const char* end = strstr(path, "] ");
    if (*path != '[' || !end) return NO_FILE;
    const std::string file_name =
        place("snapshots/" + connection->snapshot + "/" + std::string(path + 1, end) + "/" + (end + 2));
    int file = open(file_name.c_str(), (is_read_only ? O_RDONLY : O_RDWR) | O_CLOEXEC);
    struct stat status;
    if (file < 0 || fstat(file, &status) != 0) return NO_FILE;
    if (flock(file, (is_read_only ? LOCK_SH : LOCK_EX) | LOCK_NB) != 0) {
        close(file);
        return LOCKED;
    }
    const std::string lock = file_name + ".lck";
    std::lock_guard guard(mutex);
    locks.insert(lock);
    std::ofstream(lock).flush();
    *disk = new VixDiskLibHandleStruct{lock, file, static_cast<uint64_t>(status.st_size / VIXDISKLIB_SECTOR_SIZE),
                                       is_read_only};
    return OK;
}

EXPORTED const char* VixDiskLib_GetTransportMode(VixDiskLibHandle) {
    return "file";
}
EXPORTED VixError VixDiskLib_GetInfo(VixDiskLibHandle disk, VixDiskLibInfo** info) {
    *info = new VixDiskLibInfo{disk->sectors};
    return OK;
}
EXPORTED void VixDiskLib_FreeInfo(VixDiskLibInfo* info) {
    delete info;
}

static VixError check(VixDiskLibHandle disk, const char* fault, uint64_t start, uint64_t sectors) {
    is_due("hold");
    if (is_due(fault)) return PLAYED;
    return sectors == 0 || start >= disk->sectors || sectors > disk->sectors - start ? OUT_OF_RANGE : OK;
}

EXPORTED VixError VixDiskLib_Read(VixDiskLibHandle disk, uint64_t start, uint64_t sectors, uint8_t* buffer) {
    if (VixError error = check(disk, "read", start, sectors)) return error;
    const size_t size = sectors * VIXDISKLIB_SECTOR_SIZE;
    ssize_t got = pread(disk->file, buffer, size, static_cast<off_t>(start * VIXDISKLIB_SECTOR_SIZE));
    return got == static_cast<ssize_t>(size) ? OK : FAILED;
}

EXPORTED VixError VixDiskLib_Write(VixDiskLibHandle disk, uint64_t start, uint64_t sectors, const uint8_t* buffer) {
    if (disk->is_read_only) return READ_ONLY;
    if (VixError error = check(disk, "write", start, sectors)) return error;
    const size_t size = sectors * VIXDISKLIB_SECTOR_SIZE;
    ssize_t put = pwrite(disk->file, buffer, size, static_cast<off_t>(start * VIXDISKLIB_SECTOR_SIZE));
    return put == static_cast<ssize_t>(size) ? OK : FAILED;
}

EXPORTED VixError VixDiskLib_Close(VixDiskLibHandle disk) {
    close(disk->file);
    {
        std::lock_guard guard(mutex);
        locks.erase(locks.find(disk->lock));
        if (!locks.count(disk->lock)) unlink(disk->lock.c_str());
    }
    delete disk;
    return is_due("close") ? PLAYED : OK;
}
EXPORTED VixError VixDiskLib_Disconnect(VixDiskLibConnection connection) {
    delete connection;
    return OK;
}

EXPORTED VixError VixDiskLib_Cleanup(const VixDiskLibConnectParams* parameters, uint32_t* cleaned,
                                     uint32_t* remaining) {
    *cleaned = *remaining = 0;
    if (!knows(parameters)) return NO_LOGIN;
    std::lock_guard guard(mutex);
    std::vector<std::string> left;
    for (const auto& each : std::filesystem::recursive_directory_iterator(place("snapshots"))) {
        if (each.path().extension() == ".lck" && !locks.count(each.path())) left.push_back(each.path());
    }
    for (const std::string& each : left) *cleaned += unlink(each.c_str()) == 0;
    return OK;
}

EXPORTED char* VixDiskLib_GetErrorText(VixError error, const char*) {
    return strdup(error <= FAILED ? TEXTS[error] : "Unknown error");
}
EXPORTED void VixDiskLib_FreeErrorText(char* text) {
    free(text);
}
}
