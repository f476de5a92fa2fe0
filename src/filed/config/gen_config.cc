// Writes the daemon's configuration file at every start, from the few lines that the installer left on the host.
#include <string>

#include "filed/filed.h"
#include "lib/messages/report.h"
#include "lib/process/install.h"

static constexpr int debug = 100;

void create_base_config() {
    char base[256];
    if (!get_base_exepath(base, sizeof(base))) {
        DMSG(debug, "get_base_exepath failed.\n");
        return;
    }
    const std::string folder = base;
    const std::string source = folder + "/etc/client.conf";
    DMSG(debug, "configfile:%s.\n", source.c_str());

    const std::string director = installed_value(source, "SerName", 127, "duvezederevu");
    const std::string password = quoted(installed_value(source, "Password", 127, ""));
    const std::string name = installed_value(source, "CliName", 127, "zazodevodovi");
    const std::string port = installed_value(source, "CliPort", 49, "9802");
    const std::string jobs = installed_value(source, "MaxConcurrentJobs", 49, "200");
    const std::string heartbeat = installed_value(source, "HearbeatInterval", 49, "60"); // installers spell it so

    const std::string text = "Director {\n"
                             "   Name =" +
                             director +
                             "\n"
                             "   Password =" +
                             password +
                             "\n"
                             "}\n\n"
                             "FileDaemon {\n"
                             "   Name =" +
                             name +
                             "\n"
                             "   FDport =" +
                             port +
                             "\n"
                             "   WorkingDirectory = \"" +
                             folder +
                             "/working\"\n"
                             "   PidDirectory = \"" +
                             folder +
                             "/working\"\n"
                             "   plugindirectory = \"" +
                             folder +
                             "/agents\"\n"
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
                             "}\n\n";

    replace_file(folder + "/etc/zazodevodovi.conf", text);
}
