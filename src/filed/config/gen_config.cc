// Writes the daemon's configuration file at every start, from the few lines that the installer left on the host.
#include <string>

#include "filed/filed.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/process/install.h"

static constexpr int debug = 100;

static constexpr char BASE[] = R"(Director {
   Name =%s
   Password =%s
}

FileDaemon {
   Name =%s
   FDport =%s
   WorkingDirectory = "%s/working"
   PidDirectory = "%s/working"
   plugindirectory = "%s/agents"
   Maximum Concurrent Jobs =%s
   Heartbeat Interval =%s
   Messages = Standard
}

Messages {
   Name = Standard
   director = %s = all, !skipped, !restored
}

)";

void create_base_config() {
    char folder[256];
    if (!get_base_exepath(folder, sizeof(folder))) {
        DMSG(debug, "get_base_exepath failed.\n");
        return;
    }
    const std::string source = std::string(folder) + "/etc/client.conf";
    DMSG(debug, "configfile:%s.\n", source.c_str());

    const std::string director = installed_value(source, "SerName", 127, "duvezederevu");
    const std::string password = quoted(installed_value(source, "Password", 127, ""));
    const std::string name = installed_value(source, "CliName", 127, "zazodevodovi");
    const std::string port = installed_value(source, "CliPort", 49, "9802");
    const std::string jobs = installed_value(source, "MaxConcurrentJobs", 49, "200");
    const std::string heartbeat = installed_value(source, "HearbeatInterval", 49, "60"); // installers spell it so

    POOL_MEM text(PM_MESSAGE);
    Mmsg(text, BASE, director.c_str(), password.c_str(), name.c_str(), port.c_str(), folder, folder, folder,
         jobs.c_str(), heartbeat.c_str(), director.c_str() + director.find_first_not_of(' '));
    replace_file(std::string(folder) + "/etc/zazodevodovi.conf", text.c_str());
}
