// Requests for the folders of disk devices: their space, the volumes in them, and the end of one.
#include <dirent.h>
#include <limits.h>
#include <strings.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>

#include "applog/clog.h"
#include "lib/job/jobtext.h"
#include "lib/text/numbers.h"
#include "storage/daemon/management/management.h"
#include "storage/daemon/reservation/volume_list.h"

namespace {

constexpr char VOLUME_MARK[] = "NDISK"; // in the names that the management console gives its disk volumes

// The value of an argument that has only one field.
bool take_field(const std::string& argument, const char* name, std::string& value) {
    std::string start = std::string(name) + "=";
    value = argument.starts_with(start) ? with_blanks(argument.substr(start.size())) : "";
    LOGMSG(AL_DEBUG, "%s:%s.", name, value.c_str());
    if (!value.empty()) return true;
    LOGMSG(AL_ERROR, "cmd msg invalid:%s.", argument.c_str());
    return false;
}

// Whether a file lies in the folder of a disk device, and not only by its name. That of the default device is everybody's.
bool is_in_disk_device(const std::string& file) {
    size_t slash = file.rfind('/');
    if (slash == std::string::npos) return false;
    char folder[PATH_MAX], of_device[PATH_MAX];
    if (!realpath(file.substr(0, slash + 1).c_str(), folder)) return false;
    bool is_marked = file.find(VOLUME_MARK, slash) != file.npos;
    for (DEVRES* device = next_device(nullptr); device; device = next_device(device)) {
        if (!is_marked && strcasecmp(device->hdr.name, DEFAULT_DEVICE) == 0) continue;
        if (is_disk_device(device) && realpath(device->device_name, of_device) && strcmp(folder, of_device) == 0) {
            return true;
        }
    }
    return false;
}

bool is_in_use(const char* volume) {
    VolumeListGuard volumes_locked;
    const VOLRES* writing = find_volume(volume);
    return (writing && writing->is_in_use()) || find_read_volume(volume);
}

} // namespace

void get_disk_devpath_size(uint64* total, uint64* unused, const char* path) {
    struct statfs system;
    *total = *unused = 0;
    LOGMSG(AL_TRACE, "Begin get_disk_devpath_size.");
    if (!path || statfs(path, &system) != 0) {
        LOGMSG(AL_ERROR, "The size of %s can't be found out.", path ? path : "NULL");
        return;
    }
    *total = static_cast<uint64>(system.f_bsize) * system.f_blocks;
    *unused = static_cast<uint64>(system.f_bsize) * system.f_bfree;
    LOGMSG(AL_TRACE, "End get_disk_devpath_size.");
}

bool GetDiskDeviceSize(BSOCK* dir, const std::string& argument, uint32_t&) {
    std::string path;
    uint64 total, unused;
    if (!take_field(argument, "devpath", path)) return false;
    get_disk_devpath_size(&total, &unused, path.c_str());
    return total > 0 &&
           dir->fsend("total=%dMB,free=%dMB", static_cast<int32_t>(total >> 20), static_cast<int32_t>(unused >> 20));
}

// Sends a line for each volume file.
static void get_dozuze_media_filelist_from_path(BSOCK* dir, const char* path) {
    DIR* folder = opendir(path);
    if (!folder) {
        LOGMSG(AL_ERROR, "opendir:%s  failed.", path);
        return;
    }
    while (dirent* entry = readdir(folder)) {
        struct stat status;
        LOGMSG(AL_DEBUG, "file or path name:%s.", entry->d_name);
        if (!strstr(entry->d_name, VOLUME_MARK)) continue;
        if (fstatat(dirfd(folder), entry->d_name, &status, 0) != 0) {
            LOGMSG(AL_ERROR, "stat file:%s  failed.", entry->d_name);
            continue;
        }
        if (S_ISDIR(status.st_mode)) continue;
        char size[50];
        edit_uint64_with_suffix_ex(static_cast<uint64>(status.st_size), size);
        bash_spaces(size);
        LOGMSG(AL_DEBUG, "disk_file:filename=%s filesize=%s", entry->d_name, size);
        dir->fsend("filename=%s filesize=%s nfilesize=%llu", entry->d_name, size, static_cast<uint64>(status.st_size));
    }
    closedir(folder);
}

bool GetDiskFileInfo(BSOCK* dir, const std::string& argument, uint32_t&) {
    std::string path;
    if (!take_field(argument, "devpath", path)) return false;
    get_dozuze_media_filelist_from_path(dir, path.c_str());
    return true;
}

// Only volumes: this daemon may run as root, and the path comes from outside.
bool DelDiskMediaFile(BSOCK*, const std::string& argument, uint32_t&) {
    std::string file;
    struct stat status;
    if (!take_field(argument, "filepath", file)) return false;
    if (lstat(file.c_str(), &status) != 0) return errno == ENOENT; // gone already
    if (!S_ISREG(status.st_mode) || !is_in_disk_device(file)) {
        LOGMSG(AL_ERROR, "%s is no volume of a disk device.", file.c_str());
        return false;
    }
    if (is_in_use(file.substr(file.rfind('/') + 1).c_str())) {
        LOGMSG(AL_ERROR, "%s is in use.", file.c_str());
        return false;
    }
    LOGMSG(AL_DEBUG, "unlink filepath:%s.", file.c_str());
    return unlink(file.c_str()) == 0;
}
