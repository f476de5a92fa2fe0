// The configuration file that the daemon makes for itself at its first start, and the saved one that takes effect at
// the next. Both lie in the folder `etc` of the installation, which a start with -c doesn't change.
#include <unistd.h>

#include <string>

#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/process/install.h"
#include "storage/daemon/commands.h"

namespace {

std::string base_folder() {
    char folder[256];
    if (get_base_exepath(folder, sizeof(folder))) return folder;
    DMSG(100, "get_base_exepath failed.\n");
    return {};
}

constexpr size_t NAME = 127, NUMBER = 49; // longest values

// The file that comes out.
constexpr char BASE[] = R"(Director {
   Name =%s
   Password =%s
}

Storage {
   Name =%s
   SDPort =%s
   WorkingDirectory = "%s/working"
   PidDirectory = "%s/working"
   Maximum Concurrent Jobs =%s
   Heartbeat Interval =%s
   Messages = Standard
}

Messages {
   Name = Standard
   director = %s = all, !skipped, !restored
}

Device {
   Name = dozuze_defdev
   Media Type = Disk
   Archive Device = /tmp
   LabelMedia = Yes
   Random Access = Yes
   AutomaticMount = yes
   RemovableMedia = no
   AlwaysOpen = no
}

)";

std::string base_config(const std::string& base) {
    const std::string file = base + "/etc/device.conf";
    DMSG(100, "configfile:%s.\n", file.c_str());
    const std::string director = installed_value(file, "SerName", NAME, "duvezederevu");
    const std::string password = quoted(installed_value(file, "Password", NAME, ""));
    const std::string name = installed_value(file, "DevName", NAME, "dozuzedevice");
    const std::string port = installed_value(file, "DevPort", NUMBER, "9803");
    const std::string jobs = installed_value(file, "MaxConcurrentJobs", NUMBER, "200");
    const std::string heartbeat = installed_value(file, "HearbeatInterval", NUMBER, "60");
    POOL_MEM text(PM_MESSAGE);
    Mmsg(text, BASE, director.c_str(), password.c_str(), name.c_str(), port.c_str(), base.c_str(), base.c_str(),
         jobs.c_str(), heartbeat.c_str(), director.c_str() + director.find_first_not_of(' '));
    return text.c_str();
}

} // namespace

void create_base_config() {
    const std::string base = base_folder();
    if (!base.empty()) replace_file(base + "/etc/dozuzedevice.conf", base_config(base));
}

bool update_conf(const char* saved_name, const char* conf_name) {
    const std::string base = base_folder();
    if (base.empty()) return false;
    const std::string saved = base + "/etc/" + saved_name;
    const std::string conf = base + "/etc/" + conf_name;
    DMSG(100, "oldfilepath:%s,newfilepath:%s.\n", saved.c_str(), conf.c_str());
    if (is_file_exist(saved.c_str())) {
        const std::optional<std::string> text = read_file(saved);
        if (text && replace_file(conf, *text)) { // otherwise the next start tries again
            DMSG(100, "unlink:%s.\n", saved.c_str());
            unlink(saved.c_str());
        }
        return true;
    }
    DMSG(100, "no dozuze-tmp.conf.\n");
    if (is_file_exist(conf.c_str())) {
        DMSG(100, "no dozuze-tmp.conf and dozuzedevice.conf exsit.\n");
    } else {
        create_base_config();
    }
    return true;
}
