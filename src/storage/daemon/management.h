// Requests of the management console, which a director passes on: "Master type=%d cmd=%s", one on each connection. The answer
// is what the request's handler sends, and a final line.
#pragma once

#include <cstdint>
#include <string>

#include "storage/daemon/sd_config.h"
#include "storage/storage.h"

// Numbers in the final line of a refused request
inline constexpr uint32_t ERR_DEVICE_EXISTS = 4001; // also for the name of the default device
inline constexpr uint32_t ERR_NO_FOLDER = 4002;

inline constexpr char DEFAULT_DEVICE[] = "dozuze_defdev"; // every generated configuration has it

// A handler: the connection, the argument as it came (blanks inside a value as the byte 0x01), and the place for an error
// number. False: the request failed.
using MasterHandler = bool(BSOCK* dir, const std::string& argument, uint32_t& error);

MasterHandler GetServerInfo, RebootServer, GetAllDevice;                    // server_requests.cc
MasterHandler AddDiskDevice, AddCloudDevice, DelDiskDevice;                 // disk_devices.cc
MasterHandler GetDiskDeviceSize, GetDiskFileInfo, DelDiskMediaFile;         // disk_files.cc
MasterHandler ScanTapeLib, LoadTape, UnLoadTape, EraseTape, ListTapeStatus; // tape_library.cc

std::string with_blanks(std::string text); // 0x01 as blanks again

// Sizes of the file system that holds the path; both 0 when it can't be examined.
void get_disk_devpath_size(uint64* total, uint64* unused, const char* path);

// How a cloud device is reached.
struct CloudDeviceKeyInfo {
    char cloud_node[256]; // the store's endpoint
    char cloud_keyid[256];
    char cloud_keyinfo[256]; // secret
};
int JsonStrToCloudDeviceKeyInfo(const char* text, CloudDeviceKeyInfo* info); // 0, or -1: no JSON object

// What kind a Device is, by its media type.
bool is_disk_device(const DEVRES* device);
bool is_cloud_device(const DEVRES* device);

// --- The configuration file (config_writer.cc) --------------------------------------------------------------------------
// Its text from the resources in memory, for a new file. The director's password comes from the installation file, since
// memory has only its digest. `drives` false: without autochangers and tape drives. Call them with the resource lock held.
std::string base_serverinfo_text();
std::string devices_text(bool drives);

bool follows_installed_config(); // this daemon reads the generated file, by whatever name
// After a scan for tape libraries its new configuration waits for the next start: it follows the present one
// (tape_library.cc). With the resource lock held.
void update_saved_scan();

// Writes the file anew, complete or not at all. False also when this daemon follows another one: the change would be gone
// after the next start.
bool flush_mem_resource_toconf();
