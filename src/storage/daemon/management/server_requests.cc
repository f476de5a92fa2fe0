// Requests that concern the server itself: what it is, its devices, and its restart.
#include <strings.h>
#include <sys/utsname.h>

#include <cstring>

#include "applog/clog.h"
#include "lib/core/version.h"
#include "lib/process/child.h"
#include "lib/process/install.h"
#include "lib/text/scan.h"
#include "storage/daemon/management/management.h"

// An answer's line, which the log gets as well.
template<class... A>
static bool answer(BSOCK* dir, const char* what, checked_format<A...> format, A... args) {
    const bool sent = dir->fsend(format, args...);
    LOGMSG(AL_DEBUG, "%s:%.*s.", what, static_cast<int>(strcspn(dir->msg, "\n")), dir->msg);
    return sent;
}

bool GetServerInfo(BSOCK* dir, const std::string&, uint32_t&) {
    utsname system;
    if (uname(&system) != 0) {
        LOGMSG(AL_ERROR, "uname err!.");
        return false;
    }
    std::string text = std::string(system.sysname) + " " + system.nodename + " " + system.release + " " +
                       system.version + " " + system.machine;
    LOGMSG(AL_DEBUG, "systeminfo:%s.", text.c_str());
    return answer(dir, "deviceserver_info", "deviceinfo hostname=\"%s\" osinfo=\"%s\" version=\"%s\" bdate=\"%s\"\n",
                  system.nodename, text.substr(0, 511).c_str(), DOZUZE_VERSION, DOZUZE_BUILD_DATE);
}

// The answer goes first: the script stops this daemon.
bool RebootServer(BSOCK* dir, const std::string&, uint32_t&) {
    char base[256];
    if (!get_base_exepath(base, sizeof base)) {
        LOGMSG(AL_ERROR, "get_base_exepath failed.");
        return false;
    }
    std::string command = "'" + std::string(base) + "/scripts/device.sh' restart";
    LOGMSG(AL_DEBUG, "baseexepath :%s.", base);
    LOGMSG(AL_DEBUG, "reboot cmd:%s.", command.c_str());
    dir->fsend("Master cmd handle ok\n");
    run_script(command.c_str());
    return true;
}

bool GetAllDevice(BSOCK* dir, const std::string& argument, uint32_t&) {
    int32_t user;
    if (bsscanf(argument.c_str(), "userid=%d", &user) != 1) {
        LOGMSG(AL_ERROR, "cmd msg invalid:%s.", argument.c_str());
        return false;
    }
    for (DEVRES* device = next_device(nullptr); device; device = next_device(device)) {
        uint64 total = 0, unused = 0;
        bool has_owner = is_disk_device(device) || is_cloud_device(device);
        if (has_owner &&
            (strcasecmp(device->hdr.name, DEFAULT_DEVICE) == 0 || device->user_id != static_cast<uint32_t>(user))) {
            continue;
        }
        if (is_disk_device(device)) get_disk_devpath_size(&total, &unused, device->device_name);
        answer(dir, "device", "%s %s %s %llu %llu\n", device->hdr.name, device->media_type, device->device_name, total,
               unused);
    }
    for (AUTOCHANGER* changer = next_autochanger(nullptr); changer; changer = next_autochanger(changer)) {
        answer(dir, "autochanger", "%s %s %s %d %d\n", changer->hdr.name, "Changer", changer->changer_name, 0, 0);
    }
    return true;
}
