// Writes this daemon's configuration file from the resources in memory, after devices have come or gone. What a generated
// configuration doesn't have isn't kept.
#include <sys/stat.h>

#include <cstring>

#include "applog/clog.h"
#include "config/parse_conf.h"
#include "lib/core/list.h"
#include "lib/messages/deliver.h"
#include "lib/process/install.h"
#include "storage/daemon/management.h"

namespace {

constexpr size_t NAME = 127, NUMBER = 49; // longest values

void line(std::string& out, const char* keyword, const std::string& value) {
    out.append("  ").append(keyword).append(" = ").append(value) += '\n';
}

std::string installation_folder() {
    char base[256];
    return get_base_exepath(base, sizeof base) ? base : "";
}

std::string without_leading_blanks(const std::string& text) {
    size_t first = text.find_first_not_of(' ');
    return first == std::string::npos ? "" : text.substr(first);
}

std::string autochanger_text(const AUTOCHANGER* changer) {
    std::string out = "Autochanger {\n";
    line(out, "Name", quoted(changer->hdr.name));
    for (int i = 0; i < changer->device->size(); i++)
        line(out, "Device", quoted(static_cast<const DEVRES*>(changer->device->get(i))->hdr.name));
    line(out, "Changer Command", quoted(changer->changer_command));
    line(out, "Changer Device", quoted(changer->changer_name));
    return out + "}\n\n";
}

std::string disk_device_text(const DEVRES* device) {
    std::string out = "Device {\n";
    line(out, "Name", quoted(device->hdr.name));
    line(out, "Media Type", "Disk");
    line(out, "Archive Device", quoted(device->device_name));
    out += "  LabelMedia = yes;\n  Random Access = Yes;\n  AutomaticMount = yes;\n  RemovableMedia = no;\n"
           "  AlwaysOpen = no;\n  Block Checksum = no;\n";
    line(out, "userid", std::to_string(device->user_id) + ";");
    return out + "}\n\n";
}

std::string cloud_device_text(const DEVRES* device) {
    std::string out = "Device {\n";
    line(out, "Name", quoted(device->hdr.name));
    line(out, "Media Type", device->media_type);
    for (const s_dev_type* type = dev_types; type->name; type++) {
        if (type->type == device->dev_type) line(out, "Device Type", type->name);
    }
    line(out, "Archive Device", quoted(device->device_name));
    line(out, "cloud node", quoted(device->cloud_node ? device->cloud_node : ""));
    line(out, "cloud key id", quoted(device->cloud_keyid ? device->cloud_keyid : ""));
    line(out, "cloud key info", quoted(device->cloud_keyinfo ? device->cloud_keyinfo : ""));
    out += "  AlwaysOpen = no;\n";
    line(out, "userid", std::to_string(device->user_id) + ";");
    return out + "}\n\n";
}

std::string tape_device_text(const DEVRES* device) {
    std::string out = "Device {\n";
    line(out, "Name", quoted(device->hdr.name));
    line(out, "Drive Index", std::to_string(device->drive_index));
    line(out, "Media Type", "Tape");
    line(out, "Archive Device", quoted(device->device_name));
    return out + "  AutomaticMount = yes;\n  AlwaysOpen = no;\n  RemovableMedia = yes;\n  RandomAccess = no;\n"
                 "  Maximum File Size = 2GB\n  AutoChanger = yes\n  Block Checksum = no\n  Maximum Concurrent Jobs = "
                 "1\n}\n\n";
}

// Of the file that is generated.
std::string config_path() {
    return installation_folder() + "/etc/dozuzedevice.conf";
}

} // namespace

bool follows_installed_config() {
    const std::string path = config_path();
    char followed[MAX_CONFIG_PATH];
    find_config_file(configfile, followed, sizeof followed);
    struct stat ours, theirs;
    return stat(path.c_str(), &ours) == 0 && stat(followed, &theirs) == 0 && ours.st_ino == theirs.st_ino &&
           ours.st_dev == theirs.st_dev;
}

std::string base_serverinfo_text() {
    const std::string file = installation_folder() + "/etc/device.conf";
    const std::string port = without_leading_blanks(installed_value(file, "DevPort", NUMBER, "9803"));
    const std::string heartbeat = without_leading_blanks(installed_value(file, "HearbeatInterval", NUMBER, "60"));
    const std::string password = installed_value(file, "Password", NAME, "");
    const std::string master = without_leading_blanks(installed_value(file, "SerName", NAME, "duvezederevu"));
    std::string out;
    for (STORAGERES* own = next_storage(nullptr); own; own = next_storage(own)) {
        out += "Storage {\n";
        line(out, "Name", quoted(own->hdr.name));
        line(out, "SDPort", port);
        line(out, "WorkingDirectory", quoted(own->working_directory));
        line(out, "Pid Directory", quoted(own->pid_directory));
        line(out, "Maximum Concurrent Jobs", std::to_string(own->max_concurrent_jobs));
        line(out, "Heartbeat Interval", heartbeat);
        if (own->messages) line(out, "Messages", quoted(own->messages->hdr.name));
        out += "}\n\n";
    }
    for (DIRECTORRES* director = next_director(nullptr); director; director = next_director(director)) {
        out += "Director {\n";
        line(out, "Name", quoted(director->hdr.name));
        line(out, "Password", quoted(password));
        if (director->monitor) line(out, "Monitor", "yes");
        out += "}\n\n";
    }
    for (RES* messages = GetNextRes(R_MSGS, nullptr); messages; messages = GetNextRes(R_MSGS, messages)) {
        out += "Messages {\n";
        line(out, "Name", quoted(messages->name));
        line(out, "director", master + " = all, !skipped, !restored");
        out += "}\n\n";
    }
    return out;
}

std::string devices_text(bool drives) {
    std::string out;
    for (AUTOCHANGER* changer = drives ? next_autochanger(nullptr) : nullptr; changer;
         changer = next_autochanger(changer))
        out += autochanger_text(changer);
    for (DEVRES* device = next_device(nullptr); device; device = next_device(device)) {
        if (is_disk_device(device)) {
            out += disk_device_text(device);
        } else if (is_cloud_device(device)) {
            out += cloud_device_text(device);
        } else if (drives) {
            out += tape_device_text(device);
        }
    }
    return out;
}

bool flush_mem_resource_toconf() {
    const std::string path = config_path();
    if (!follows_installed_config()) {
        LOGMSG(AL_ERROR, "This daemon follows %s: its devices can't be changed by requests.", configfile);
        return false;
    }
    LOGMSG(AL_DEBUG, "filename:%s.", path.c_str());
    if (!replace_file(path, base_serverinfo_text() + devices_text(true))) return false;
    update_saved_scan();
    return true;
}
