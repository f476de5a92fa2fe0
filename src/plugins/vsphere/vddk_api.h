// The outside library that reads and writes virtual disks, as far as this plug-in calls it: the types below and one table of
// its functions, filled when it is loaded. It lies in lib/vddklib of the client's folder or where the system finds it; without
// it the plug-in still browses and answers, and only the opening of a disk fails.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

using VixError = uint64_t; // 0 is success

struct VixDiskLibHandleStruct;
struct VixDiskLibConnectStruct;
using VixDiskLibHandle = VixDiskLibHandleStruct*;
using VixDiskLibConnection = VixDiskLibConnectStruct*;

inline constexpr uint32_t VIXDISKLIB_CRED_UID = 1; // user and password
inline constexpr uint32_t VIXDISKLIB_FLAG_OPEN_READ_ONLY = 4;
inline constexpr long long VIXDISKLIB_SECTOR_SIZE = 512;

struct VixDiskLibConnectParams {
    char* vmxSpec;
    char* serverName;
    char* thumbPrint;
    long unused = 0;
    uint32_t credType;
    struct {
        char* userName;
        char* password;
        char* unused = nullptr;
    } uid;
    uint32_t port = 0; // of the web service; 0: the library chooses
    uint32_t data_port = 0;
    char rest[56] = {};
};
static_assert(offsetof(VixDiskLibConnectParams, credType) == 32 && offsetof(VixDiskLibConnectParams, uid) == 40 &&
              offsetof(VixDiskLibConnectParams, port) == 64 && sizeof(VixDiskLibConnectParams) == 128);

struct VixDiskLibInfo {
    uint32_t geometries[2][3];
    uint64_t capacity; // sectors
};
static_assert(offsetof(VixDiskLibInfo, capacity) == 24);

using VixDiskLibGenericLogFunc = void(const char* format, va_list arguments);

struct VddkApi {
    VixError (*InitEx)(uint32_t major, uint32_t minor, VixDiskLibGenericLogFunc* log, VixDiskLibGenericLogFunc* warn,
                       VixDiskLibGenericLogFunc* panic, const char* library_folder, const char* configuration_file);
    void (*Exit)();
    VixError (*PrepareForAccess)(const VixDiskLibConnectParams* parameters, const char* identity);
    VixError (*ConnectEx)(const VixDiskLibConnectParams* parameters, char read_only, const char* snapshot_reference,
                          const char* transport_modes, VixDiskLibConnection* connection);
    VixError (*Connect)(const VixDiskLibConnectParams* parameters, VixDiskLibConnection* connection);
    VixError (*Open)(VixDiskLibConnection connection, const char* path, uint32_t flags, VixDiskLibHandle* disk);
    const char* (*GetTransportMode)(VixDiskLibHandle disk);
    VixError (*GetInfo)(VixDiskLibHandle disk, VixDiskLibInfo** info);
    void (*FreeInfo)(VixDiskLibInfo* info);
    VixError (*Read)(VixDiskLibHandle disk, uint64_t start_sector, uint64_t sectors, uint8_t* buffer);
    VixError (*Write)(VixDiskLibHandle disk, uint64_t start_sector, uint64_t sectors, const uint8_t* buffer);
    VixError (*Flush)(VixDiskLibHandle disk); // null before version 6
    VixError (*Close)(VixDiskLibHandle disk);
    VixError (*Disconnect)(VixDiskLibConnection connection);
    VixError (*EndAccess)(const VixDiskLibConnectParams* parameters, const char* identity);
    VixError (*Cleanup)(const VixDiskLibConnectParams* parameters, uint32_t* cleaned, uint32_t* remaining);
    char* (*GetErrorText)(VixError error, const char* locale);
    void (*FreeErrorText)(char* text);
};

// Loads the library; null when there is none or it lacks a function, which the log says. The same table afterwards.
const VddkApi* load_vddk(const char* library_folder);
void unload_vddk();
