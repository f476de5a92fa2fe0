// Disk and cloud devices that are added and taken out while the daemon runs.
#include <dirent.h>
#include <json/json.h>
#include <strings.h>

#include <cstring>
#include <memory>

#include "applog/clog.h"
#include "config/res.h"
#include "lib/core/system.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"
#include "storage/daemon/management/management.h"
#include "storage/device/device.h"

bool is_disk_device(const DEVRES* device) {
    return strcasecmp(device->media_type, "Disk") == 0;
}
bool is_cloud_device(const DEVRES* device) {
    return strcasecmp(device->media_type, "ali_dev") == 0 || strcasecmp(device->media_type, "s3_dev") == 0;
}

namespace {

constexpr size_t LONGEST_VALUE = MAX_NAME_LENGTH - 1; // that the configuration's reader takes for a device

bool is_folder(const char* path) {
    DIR* folder = opendir(path);
    if (folder) closedir(folder);
    return folder;
}

bool is_taken(const char* name, const char* path) {
    if (strcasecmp(name, DEFAULT_DEVICE) == 0) {
        LOGMSG(AL_ERROR, "device:%s is dozuze_defdev,no allowed.", name);
        return true;
    }
    for (DEVRES* device = next_device(nullptr); device; device = next_device(device)) {
        if (strcasecmp(device->hdr.name, name) == 0 || (path && strcasecmp(device->device_name, path) == 0)) {
            LOGMSG(AL_ERROR, "device:%s exsit or devicepath:%s exsit.", name, path ? path : "");
            return true;
        }
    }
    return false;
}

DEVRES* new_device_resource(const char* name, const char* media_type, const char* archive, int32_t user) {
    auto* device = static_cast<DEVRES*>(bmalloc(sizeof(DEVRES)));
    memset(static_cast<void*>(device), 0, sizeof(DEVRES));
    init_disk_device_resource(device);
    device->hdr.name = bstrdup(name);
    device->media_type = bstrdup(media_type);
    device->device_name = bstrdup(archive);
    device->user_id = static_cast<uint32_t>(user);
    device->cap_bits &= ~static_cast<uint32_t>(CAP_ALWAYSOPEN);
    return device;
}

// Into the chain and into the file; with the resource lock held. The device counts only when both have it.
bool add(DEVRES* device) {
    LOGMSG(AL_DEBUG, "Inserting %s res: %s.", res_to_str(R_DEVICE), device->hdr.name);
    add_disk_device_resource(device);
    if (add_to_config(device)) return true;
    LOGMSG(AL_ERROR, "flush_mem_resource_toconf failed.");
    del_disk_device_resource(device);
    return false;
}

// The daemon wouldn't start without it.
bool is_needed(const DEVRES* device) {
    return strcasecmp(device->hdr.name, DEFAULT_DEVICE) == 0 || device->changer_res ||
           (next_device(nullptr) == device && !device->hdr.next);
}

// A name that every road can carry: the director's lines, the configuration file, the daemon's own list. With one that the
// reader of that file refuses, the daemon wouldn't start again.
bool is_device_name(const char* name) {
    return is_name_valid(name) && !strchr(name, ' ');
}

bool is_bucket_name(const std::string& name) {
    return !name.empty() && name.size() <= LONGEST_VALUE && name.find_first_of("/\"\\{}#;=,\n\r\t ") == name.npos;
}

} // namespace

bool AddDiskDevice(BSOCK*, const std::string& argument, uint32_t& error) {
    char name[1001], path[1001];
    int32_t user;
    if (bsscanf(argument.c_str(), "devname=%s devpath=%s userid=%d", name, path, &user) != 3) {
        LOGMSG(AL_ERROR, "cmd msg invalid:%s.", argument.c_str());
        return false;
    }
    std::string folder = with_blanks(path);
    if (!is_device_name(name) || folder.size() > LONGEST_VALUE || folder.find_first_of("\"\\\n") != std::string::npos) {
        LOGMSG(AL_ERROR, "cmd msg invalid:%s.", argument.c_str());
        return false;
    }
    ResLockGuard resources_locked;
    if (is_taken(name, folder.c_str())) {
        error = ERR_DEVICE_EXISTS;
        return false;
    }
    if (!is_folder(folder.c_str())) {
        LOGMSG(AL_ERROR, "devicepath:%s no exsit.", folder.c_str());
        error = ERR_NO_FOLDER;
        return false;
    }
    DEVRES* device = new_device_resource(name, "Disk", folder.c_str(), user);
    // As the file will describe it after the next start.
    device->cap_bits |= CAP_LABEL | CAP_RACCESS | CAP_AUTOMOUNT;
    device->cap_bits &= ~static_cast<uint32_t>(CAP_REM | CAP_BLOCKCHECKSUM);
    return add(device);
}

bool AddCloudDevice(BSOCK*, const std::string& argument, uint32_t& error) {
    char name[1001], bucket[1001], key[1001];
    int32_t type, user;
    if (bsscanf(argument.c_str(), "devname=%s devobj=%s type=%d keyinfo=%s userid=%d", name, bucket, &type, key,
                &user) != 5) {
        LOGMSG(AL_ERROR, "cmd msg invalid."); // it may hold the key
        return false;
    }
    CloudDeviceKeyInfo access = {};
    auto is_value = [](const char* text) { return *text && strlen(text) <= LONGEST_VALUE; };
    if (!is_device_name(name) || !is_bucket_name(with_blanks(bucket)) ||
        JsonStrToCloudDeviceKeyInfo(with_blanks(key).c_str(), &access) != 0 || !is_value(access.cloud_node) ||
        !is_value(access.cloud_keyid) || !is_value(access.cloud_keyinfo)) {
        LOGMSG(AL_ERROR, "The device %s lacks its bucket or its access data.", name);
        return false;
    }
    ResLockGuard resources_locked;
    if (is_taken(name, nullptr)) {
        error = ERR_DEVICE_EXISTS;
        return false;
    }
    DEVRES* device = new_device_resource(name, type == 1 ? "s3_dev" : "ali_dev", bucket, user);
    device->dev_type = type == 1 ? B_S3_DEV : B_ALI_DEV;
    device->cloud_node = bstrdup(access.cloud_node);
    device->cloud_keyid = bstrdup(access.cloud_keyid);
    device->cloud_keyinfo = bstrdup(access.cloud_keyinfo);
    return add(device);
}

// Jobs that use the device go on with it: its record stays allocated.
bool DelDiskDevice(BSOCK*, const std::string& argument, uint32_t&) {
    char name[1001];
    int32_t user;
    if (bsscanf(argument.c_str(), "devname=%s userid=%d", name, &user) != 2) {
        LOGMSG(AL_ERROR, "cmd msg invalid:%s.", argument.c_str());
        return false;
    }
    ResLockGuard resources_locked;
    for (DEVRES* device = next_device(nullptr); device; device = next_device(device)) {
        if (strcasecmp(device->hdr.name, name) != 0 || device->user_id != static_cast<uint32_t>(user)) continue;
        // One that stays in the file would be back after the next start.
        if (is_needed(device) || !remove_from_config(device)) return false;
        LOGMSG(AL_DEBUG, "Delete Device Res,Name=%s.", device->hdr.name);
        del_disk_device_resource(device);
        return true;
    }
    return true;
}

int JsonStrToCloudDeviceKeyInfo(const char* text, CloudDeviceKeyInfo* info) {
    LOGMSG(AL_DEBUG, "Begin JsonStrToCloudDeviceKeyInfo");
    Json::CharReaderBuilder builder;
    std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
    Json::Value root;
    std::string errors;
    if (!reader->parse(text, text + strlen(text), &root, &errors) || !root.isObject()) {
        LOGMSG(AL_ERROR, "JsonStrToCloudDeviceKeyInfo reader parse error.");
        return -1;
    }
    auto copy = [&](char(&field)[256], const char* member) {
        bstrncpy(field, root[member].isString() ? root[member].asCString() : "");
    };
    copy(info->cloud_node, "cloud_node");
    copy(info->cloud_keyid, "cloud_keyid");
    copy(info->cloud_keyinfo, "cloud_keyinfo");
    LOGMSG(AL_DEBUG, "End JsonStrToCloudDeviceKeyInfo");
    return 0;
}
