// Requests of the management console, which a director passes on: "Master type=%d cmd=%s", one on each connection. The answer
// is what the request's handler sends, and a final line.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "storage/daemon/management/config_blocks.h"
#include "storage/daemon/sd_config.h"
#include "storage/storage.h"

// Numbers in the final line of a refused request
inline constexpr uint32_t ERR_DEVICE_EXISTS = 4001; // also for the name of the default device
inline constexpr uint32_t ERR_NO_FOLDER = 4002;

inline constexpr char DEFAULT_DEVICE[] = "dozuze_defdev"; // every generated configuration has it

// A handler: the connection, the argument (blanks inside a value as the byte 0x01), and the place for an error number. False:
// the request failed.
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
// Call all of this with the resource lock held.

// The file as it is written. False: it can't be read, or this daemon follows another one than that of the installation,
// which requests don't change.
bool read_own_config(std::vector<ConfigBlock>& blocks);
std::string text_of(const std::vector<ConfigBlock>& blocks);

// Adds a disk or cloud device, or takes out any device. False: the file is as before.
bool add_to_config(const DEVRES* device);
bool remove_from_config(const DEVRES* device);

// After a scan for tape libraries its new configuration waits for the next start: it follows the present one
// (tape_library.cc).
void update_saved_scan();
