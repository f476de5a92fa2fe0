// Devices that come and go while the daemon runs, in its configuration file. Everything else there stays as it was written:
// the memory doesn't know how, and a password only as its digest.
#include <sys/stat.h>

#include <algorithm>

#include "applog/clog.h"
#include "config/parse_conf.h"
#include "lib/core/system.h"
#include "lib/process/install.h"
#include "storage/daemon/management/management.h"

static void line(std::string& out, const char* keyword, const std::string& value) {
    out.append("  ").append(keyword).append(" = ").append(value) += '\n';
}

static std::string disk_device_text(const DEVRES* device) {
    std::string out = "\nDevice {\n";
    line(out, "Name", quoted(device->hdr.name));
    line(out, "Media Type", "Disk");
    line(out, "Archive Device", quoted(device->device_name));
    out += "  LabelMedia = yes;\n  Random Access = Yes;\n  AutomaticMount = yes;\n  RemovableMedia = no;\n"
           "  AlwaysOpen = no;\n  Block Checksum = no;\n";
    line(out, "userid", std::to_string(device->user_id) + ";");
    return out + "}\n";
}

static std::string cloud_device_text(const DEVRES* device) {
    std::string out = "\nDevice {\n";
    line(out, "Name", quoted(device->hdr.name));
    line(out, "Media Type", device->media_type);
    for (const s_dev_type* type = dev_types; type->name; type++) {
        if (type->type == device->dev_type) line(out, "Device Type", type->name);
    }
    line(out, "Archive Device", quoted(device->device_name));
    line(out, "cloud node", quoted(device->cloud_node));
    line(out, "cloud key id", quoted(device->cloud_keyid));
    line(out, "cloud key info", quoted(device->cloud_keyinfo));
    out += "  AlwaysOpen = no;\n";
    line(out, "userid", std::to_string(device->user_id) + ";");
    return out + "}\n";
}

// --- The file -------------------------------------------------------------------------------------------------------

// The file that is generated, where this daemon reads it, by whatever name. Empty: it follows another one, and a change
// would be gone after the next start.
static std::string own_config_path() {
    char base[256], followed[MAX_CONFIG_PATH];
    if (!get_base_exepath(base, sizeof base)) return {};
    const std::string path = std::string(base) + "/etc/dozuzedevice.conf";
    LOGMSG(AL_DEBUG, "base_exepath:%s.", base);
    LOGMSG(AL_DEBUG, "confFile:%s.", path.c_str());
    find_config_file(configfile, followed, sizeof followed);
    struct stat ours, theirs;
    const bool is_followed = stat(path.c_str(), &ours) == 0 && stat(followed, &theirs) == 0 &&
                             ours.st_ino == theirs.st_ino && ours.st_dev == theirs.st_dev;
    if (is_followed) return path;
    LOGMSG(AL_ERROR, "This daemon follows %s, which requests can't change.", configfile);
    return {};
}

bool read_own_config(std::vector<ConfigBlock>& blocks) {
    const std::optional<std::string> text = read_file(own_config_path());
    return text && !text->empty() && split_config(*text, blocks);
}

std::string text_of(const std::vector<ConfigBlock>& blocks) {
    std::string text;
    for (const ConfigBlock& block : blocks) text += block.text;
    if (!text.ends_with('\n')) text += '\n';
    return text;
}

static bool replace_own_config(const std::string& text) {
    if (!replace_file(own_config_path(), text)) return false;
    update_saved_scan();
    return true;
}

bool add_to_config(const DEVRES* device) {
    std::vector<ConfigBlock> blocks;
    return read_own_config(blocks) &&
           replace_own_config(text_of(blocks) +
                              (is_cloud_device(device) ? cloud_device_text(device) : disk_device_text(device)));
}

bool remove_from_config(const DEVRES* device) {
    std::vector<ConfigBlock> blocks;
    return read_own_config(blocks) &&
           std::erase_if(blocks,
                         [&](const ConfigBlock& block) {
                             return block.kind == "device" && block.name == device->hdr.name;
                         }) > 0 &&
           replace_own_config(text_of(blocks));
}
