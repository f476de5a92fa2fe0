// The configuration file that the daemon makes for itself at its first start, and the saved one that takes effect at
// the next. Both lie in the folder `etc` of the installation, which a start with -c doesn't change.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

#include "lib/install.h"
#include "lib/report.h"
#include "storage/daemon/commands.h"

namespace {

// Returns an empty string when the installation folder can't be found; create_base_config and
// update_conf test for that before they build a path, since "/etc/..." would otherwise point into
// the root of the system.
std::string base_folder() {
    char folder[256];
    if (get_base_exepath(folder, sizeof(folder))) return folder;
    DMSG(100, "get_base_exepath failed.\n");
    return {};
}

// The new file takes the place of the old one when it is complete. It holds passwords: only its owner may read it.
bool replace_file(const std::string& path, std::string_view text) {
    // The temporary file lies beside its target, because rename replaces a file in one step only
    // within one file system. mkostemp needs the six X's, overwrites them in place with the name
    // it chose and creates the file with mode 0600.
    std::string fresh = path + ".XXXXXX";
    int fd = mkostemp(fresh.data(), O_CLOEXEC);
    if (fd < 0) return false;
    bool good = true;
    // write may take less than it was offered: of 1000 bytes it may accept 600, and the next round
    // offers the other 400. An empty text skips the loop and gives an empty file.
    while (good && !text.empty()) {
        ssize_t written = write(fd, text.data(), text.size());
        good = written > 0;
        if (good) text.remove_prefix(static_cast<size_t>(written));
    }
    // The data must be on the disk before the rename, or a crash could leave the final name on an
    // incomplete file.
    good = good && fsync(fd) == 0;
    // close stands first in the expression so that the descriptor is released after a failed write
    // too.
    good = close(fd) == 0 && good;
    if (good && rename(fresh.c_str(), path.c_str()) == 0) return true;
    // Whichever step failed, the old file is still untouched and only the temporary one has to go.
    unlink(fresh.c_str());
    return false;
}

// Appends to whatever text holds already. After false it may contain a part of the file, so it
// mustn't be used.
bool read_file(const std::string& path, std::string& text) {
    FILE* file = fopen(path.c_str(), "rbe");
    if (!file) return false;
    char piece[4096];
    while (size_t count = fread(piece, 1, sizeof(piece), file)) text.append(piece, count);
    // fread returns 0 at the end as well as on an error; only ferror tells them apart, and it must
    // be asked before fclose.
    bool good = ferror(file) == 0;
    fclose(file);
    return good;
}

// The value of a key as it follows the equals sign, without blanks at its end. An empty one counts as missing.
std::string installed(const std::string& path, const char* key, size_t longest, const char* value_if_missing) {
    char value[256];
    if (!ReadConfig(path.c_str(), key, value)) {
        DMSG(100, "get %s from  device.conf failed.\n", key);
        return value_if_missing;
    }
    // The password never reaches the debug log, only three stars.
    DMSG(100, "get %s from  device.conf:%s.\n", key, std::string_view(key) == "Password" ? "***" : value);
    std::string text = std::string(value).substr(0, longest);
    // For "9803  " the last other character is at 3, so erasing starts at 4. With nothing but
    // blanks the search gives npos, npos + 1 wraps to 0, and the whole text goes; the default then
    // takes its place.
    text.erase(text.find_last_not_of(' ') + 1);
    return text.empty() ? value_if_missing : text;
}

constexpr size_t NAME = 127, NUMBER = 49; // longest values

std::string base_config(const std::string& base) {
    const std::string file = base + "/etc/device.conf";
    DMSG(100, "configfile:%s.\n", file.c_str());
    // Blanks before a value are kept, so the Messages section strips them from the director's name
    // itself. Its substr would throw on a name of blanks alone; installed() can't return one as
    // long as this default has a visible character.
    const std::string director = installed(file, "SerName", NAME, "duvezederevu");
    const std::string password = installed(file, "Password", NAME, "");
    const std::string name = installed(file, "DevName", NAME, "dozuzedevice");
    const std::string port = installed(file, "DevPort", NUMBER, "9803");
    const std::string jobs = installed(file, "MaxConcurrentJobs", NUMBER, "200");
    const std::string heartbeat = installed(file, "HearbeatInterval", NUMBER, "60");
    return "Director {\n"
           "   Name =" +
           director +
           "\n"
           "   Password =\"" +
           password +
           "\"\n"
           "}\n\n"
           "Storage {\n"
           "   Name =" +
           name +
           "\n"
           "   SDPort =" +
           port +
           "\n"
           "   WorkingDirectory = \"" +
           base +
           "/working\"\n"
           "   PidDirectory = \"" +
           base +
           "/working\"\n"
           "   Maximum Concurrent Jobs =" +
           jobs +
           "\n"
           "   Heartbeat Interval =" +
           heartbeat +
           "\n"
           "   Messages = Standard\n"
           "}\n\n"
           "Messages {\n"
           "   Name = Standard\n"
           "   director = " +
           director.substr(director.find_first_not_of(' ')) +
           " = all, !skipped, !restored\n"
           "}\n\n"
           "Device {\n"
           "   Name = dozuze_defdev\n"
           "   Media Type = Disk\n"
           "   Archive Device = /tmp\n"
           "   LabelMedia = Yes\n"
           "   Random Access = Yes\n"
           "   AutomaticMount = yes\n"
           "   RemovableMedia = no\n"
           "   AlwaysOpen = no\n"
           "}\n\n";
}

} // namespace

void create_base_config() {
    const std::string base = base_folder();
    if (!base.empty()) replace_file(base + "/etc/dozuzedevice.conf", base_config(base));
}

// A saved file wins over an existing one. False means only that the installation folder is
// unknown; true doesn't say that a file was replaced.
bool update_conf(const char* saved_name, const char* conf_name) {
    const std::string base = base_folder();
    if (base.empty()) return false;
    const std::string saved = base + "/etc/" + saved_name;
    const std::string conf = base + "/etc/" + conf_name;
    DMSG(100, "oldfilepath:%s,newfilepath:%s.\n", saved.c_str(), conf.c_str());
    if (is_file_exist(saved.c_str())) {
        std::string text;
        // The saved file is deleted only after its text is in place under the new name, so a
        // failure at any point leaves it for another try.
        if (read_file(saved, text) && replace_file(conf, text)) { // otherwise the next start tries again
            DMSG(100, "unlink:%s.\n", saved.c_str());
            unlink(saved.c_str());
        }
        return true;
    }
    DMSG(100, "no dozuze-tmp.conf.\n");
    if (is_file_exist(conf.c_str())) {
        DMSG(100, "no dozuze-tmp.conf and dozuzedevice.conf exsit.\n");
    } else {
        // This writes dozuzedevice.conf whatever conf_name says, so a caller that passes another
        // name doesn't get that file created.
        create_base_config();
    }
    return true;
}
