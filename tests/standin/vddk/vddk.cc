// Stands in for the outside library that reads and writes virtual disks. VSPHERE_STANDIN names the folder that it shares with
// the server beside it (../vsphere/server): "[datastore] folder/x.vmdk" is a raw file there, and what is opened through a
// snapshot is the state that this snapshot has frozen.
//
// It is as strict as the real one, and takes its records apart by their offsets, not by what a caller takes them for:
// - a login that the server knows, at its port 443 or the one that 0 chooses; one writer for each disk, whole sectors within it
// - a part of its own is loaded by its bare name, and it has no search path for that
// - two disks can't be opened or closed at once, whatever threads do it
// - a machine whose access was prepared can't be moved to another host until that ends; only a vCenter can do it
// - an error of the last writes is known once they are flushed
// - when its process dies, a disk stays locked until VixDiskLib_Cleanup, and its machine can't be moved until EndAccess (VMware's
//   Virtual Disk Programming Guide)
//
// Faults to play are files in the folder "faults", which hold a number: the N-th call fails, and the file is gone. Their names:
// open, read, write, close; lost, a write that seems good at first; and hold, at which the N-th read or write waits, the file
// renamed to "held", until somebody removes that; hold_open does the same to the opening of a disk. While there is "slow", opening
// and closing take their time; while there is "alone", the host has no vCenter.
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>
#include <vector>

using VixError = uint64_t;
using Log = void(const char* format, va_list arguments);
static const uint32_t READ_ONLY_FLAG = 4;
static const uint64_t SECTOR = 512;

struct Connection {
    std::string snapshot;
    bool is_read_only;
};
struct Disk {
    std::string lock;
    int file;
    uint64_t sectors;
    bool is_read_only, has_lost_writes;
};

enum Error : VixError {
    OK,
    PLAYED,
    INVALID,
    NO_SERVER,
    NO_LOGIN,
    NOT_PREPARED,
    ALREADY_PREPARED,
    NO_VCENTER,
    NO_SNAPSHOT,
    NO_FILE,
    LOCKED,
    READ_ONLY,
    OUT_OF_RANGE,
    TWO_AT_ONCE,
    FAILED
};
static const char* const TEXTS[] = {"The operation was successful",
                                    "A fault was played",
                                    "One of the parameters supplied is invalid",
                                    "The server refused connection",
                                    "Cannot connect to host: wrong login or thumbprint",
                                    "Access to the machine was not prepared",
                                    "Access to the machine was already prepared",
                                    "The host has no vCenter",
                                    "The machine has no such snapshot",
                                    "The file was not found",
                                    "The file is locked",
                                    "The disk is open for reading only",
                                    "The sectors are not within the disk",
                                    "Another disk is being opened or closed",
                                    "The operation failed"};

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

static bool is_on(const char* fault) {
    return access(place(std::string("faults/") + fault).c_str(), F_OK) == 0;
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
    if (strncmp(fault, "hold", 4) != 0) return unlink(path.c_str()) == 0;
    rename(path.c_str(), held.c_str());
    while (access(held.c_str(), F_OK) == 0) usleep(10000);
    return true;
}

// The record of a connection on 64 bits: machine, server, thumbprint; a long; at 32 the kind of login, 1 for the user at 40 with
// the password at 48; the port at 64, and that of the data; from 72 to 128 nothing.
template<typename Field>
static Field field(const void* record, size_t offset) {
    Field value;
    memcpy(&value, static_cast<const char*>(record) + offset, sizeof value);
    return value;
}
static std::string text(const void* record, size_t offset) {
    const auto* value = field<const char*>(record, offset);
    return value ? value : "";
}

static Error log_in(const void* parameters) {
    const char* bytes = static_cast<const char*>(parameters);
    if (field<uint32_t>(parameters, 32) != 1 || std::any_of(bytes + 72, bytes + 128, [](char byte) { return byte; }))
        return INVALID;
    const auto port = field<uint32_t>(parameters, 64), data_port = field<uint32_t>(parameters, 68);
    if ((port != 0 && port != 443) || (data_port != 0 && data_port != 902)) return NO_SERVER;
    const std::string login = place("login"), server = text(parameters, 8);
    const bool is_known = server.substr(0, server.find(':')) == line_of(login, 4) &&
                          text(parameters, 40) == line_of(login, 1) && text(parameters, 48) == line_of(login, 2) &&
                          text(parameters, 16) == line_of(login, 3);
    return is_known ? OK : NO_LOGIN;
}

static std::string bar_of(const void* parameters) { // the file that keeps a machine where it is
    return place("barred/" + text(parameters, 0).substr(strlen("moref=")));
}

// One call that opens or closes. It also guards the list of locks.
static std::atomic_flag is_busy;
class Turn {
public:
    ~Turn() {
        if (is_mine_) is_busy.clear();
    }
    Error begin(const void* parameters = nullptr) {
        is_mine_ = !is_busy.test_and_set();
        usleep(is_on("slow") ? 50000 : 100);
        return !is_mine_ ? TWO_AT_ONCE : parameters ? log_in(parameters) : OK;
    }

private:
    bool is_mine_ = false;
};
static std::multiset<std::string> locks; // of this process

extern "C" {
#define EXPORTED __attribute__((visibility("default")))

EXPORTED VixError VixDiskLib_InitEx(uint32_t major, uint32_t, Log*, Log*, Log*, const char*, const char*) {
    return major == 5 && dlopen("libvixDiskLibPart.so", RTLD_NOW) ? OK : FAILED;
}
EXPORTED void VixDiskLib_Exit() {}

EXPORTED VixError VixDiskLib_PrepareForAccess(const void* parameters, const char*) {
    Turn turn;
    if (Error error = turn.begin(parameters)) return error;
    if (is_on("alone")) return NO_VCENTER;
    const int file = open(bar_of(parameters).c_str(), O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    return file >= 0 && close(file) == 0 ? OK : ALREADY_PREPARED;
}

EXPORTED VixError VixDiskLib_EndAccess(const void* parameters, const char*) {
    Turn turn;
    if (Error error = turn.begin(parameters)) return error;
    if (is_on("alone")) return NO_VCENTER;
    return unlink(bar_of(parameters).c_str()) == 0 ? OK : NOT_PREPARED;
}

EXPORTED VixError VixDiskLib_ConnectEx(const void* parameters, char read_only, const char* snapshot, const char*,
                                       Connection** connection) {
    Turn turn;
    if (Error error = turn.begin(parameters)) return error;
    if (!is_on("alone") && access(bar_of(parameters).c_str(), F_OK) != 0) return NOT_PREPARED;
    if (!snapshot || !*snapshot ||
        "moref=" + line_of(place(std::string("snapshots/") + snapshot + "/machine"), 1) != text(parameters, 0))
        return NO_SNAPSHOT;
    *connection = new Connection{snapshot, read_only != 0};
    return OK;
}

EXPORTED VixError VixDiskLib_Connect(const void*, Connection**) {
    return NO_SNAPSHOT; // the disks of a machine that may run are never opened without one
}

EXPORTED VixError VixDiskLib_Open(Connection* connection, const char* path, uint32_t flags, Disk** disk) {
    Turn turn;
    if (Error error = turn.begin()) return error;
    is_due("hold_open");
    if (is_due("open")) return PLAYED;
    const bool is_read_only = flags & READ_ONLY_FLAG;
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
    locks.insert(lock);
    std::ofstream(lock).flush();
    *disk = new Disk{lock, file, static_cast<uint64_t>(status.st_size) / SECTOR, is_read_only, false};
    return OK;
}

EXPORTED const char* VixDiskLib_GetTransportMode(Disk*) {
    return "file";
}
// The record of a disk: cylinders, heads and sectors, twice; its capacity at 24; and more.
EXPORTED VixError VixDiskLib_GetInfo(Disk* disk, void** info) {
    const uint32_t geometry[] = {static_cast<uint32_t>(disk->sectors / 255 / 63), 255, 63};
    char* record = static_cast<char*>(calloc(1, 64));
    memcpy(record, geometry, sizeof geometry);
    memcpy(record + 12, geometry, sizeof geometry);
    memcpy(record + 24, &disk->sectors, sizeof disk->sectors);
    *info = record;
    return OK;
}
EXPORTED void VixDiskLib_FreeInfo(void* info) {
    free(info);
}

static Error check(Disk* disk, const char* fault, uint64_t start, uint64_t sectors) {
    is_due("hold");
    if (is_due(fault)) return PLAYED;
    return sectors == 0 || start >= disk->sectors || sectors > disk->sectors - start ? OUT_OF_RANGE : OK;
}

EXPORTED VixError VixDiskLib_Read(Disk* disk, uint64_t start, uint64_t sectors, uint8_t* buffer) {
    if (Error error = check(disk, "read", start, sectors)) return error;
    const size_t size = sectors * SECTOR;
    ssize_t got = pread(disk->file, buffer, size, static_cast<off_t>(start * SECTOR));
    return got == static_cast<ssize_t>(size) ? OK : FAILED;
}

EXPORTED VixError VixDiskLib_Write(Disk* disk, uint64_t start, uint64_t sectors, const uint8_t* buffer) {
    if (disk->is_read_only) return READ_ONLY;
    if (Error error = check(disk, "write", start, sectors)) return error;
    if (is_due("lost")) return disk->has_lost_writes = true, OK;
    const size_t size = sectors * SECTOR;
    ssize_t put = pwrite(disk->file, buffer, size, static_cast<off_t>(start * SECTOR));
    return put == static_cast<ssize_t>(size) ? OK : FAILED;
}

EXPORTED VixError VixDiskLib_Flush(Disk* disk) {
    return disk->is_read_only ? READ_ONLY : disk->has_lost_writes ? PLAYED : OK;
}

EXPORTED VixError VixDiskLib_Close(Disk* disk) {
    Turn turn;
    if (Error error = turn.begin()) return error;
    close(disk->file);
    locks.erase(locks.find(disk->lock));
    if (!locks.count(disk->lock)) unlink(disk->lock.c_str());
    delete disk;
    return is_due("close") ? PLAYED : OK;
}
EXPORTED VixError VixDiskLib_Disconnect(Connection* connection) {
    Turn turn;
    if (Error error = turn.begin()) return error;
    delete connection;
    return OK;
}

EXPORTED VixError VixDiskLib_Cleanup(const void* parameters, uint32_t* cleaned, uint32_t* remaining) {
    *cleaned = *remaining = 0;
    Turn turn;
    if (Error error = turn.begin(parameters)) return error;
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
