// Writes the daemon's configuration file at every start, from the few lines that the installer left on the host.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "filed/filed.h"
#include "lib/install.h"
#include "lib/report.h"

static constexpr int debug = 100;

// The value of one key, at most `size` characters of it and without the blanks behind it; the default when nothing is
// left. Blanks in front stay: they are written as they are.
static std::string setting(const std::string& file, const char* key, size_t size, const char* default_value) {
    char value[256] = "";
    bool is_secret = std::string_view(key) == "Password";
    if (!ReadConfig(file.c_str(), key, value)) {
        DMSG(debug, "get %s from  client.conf failed.\n", key);
    } else if (!is_secret) {
        DMSG(debug, "get %s from  client.conf:%s.\n", key, value);
    }
    std::string text = std::string(value).substr(0, size);
    text.erase(text.find_last_not_of(' ') + 1);
    return text.empty() ? default_value : text;
}

void create_base_config() {
    char base[256];
    if (!get_base_exepath(base, sizeof(base))) {
        DMSG(debug, "get_base_exepath failed.\n");
        return;
    }
    const std::string folder = base;
    const std::string source = folder + "/etc/client.conf";
    DMSG(debug, "configfile:%s.\n", source.c_str());

    const std::string director = setting(source, "SerName", 127, "duvezederevu");
    const std::string password = setting(source, "Password", 127, "");
    const std::string name = setting(source, "CliName", 127, "zazodevodovi");
    const std::string port = setting(source, "CliPort", 49, "9802");
    const std::string jobs = setting(source, "MaxConcurrentJobs", 49, "200");
    const std::string heartbeat = setting(source, "HearbeatInterval", 49, "60"); // installers spell it so

    const std::string text = "Director {\n"
                             "   Name =" +
                             director +
                             "\n"
                             "   Password =\"" +
                             password +
                             "\"\n"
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

    // The file holds a password: nobody else may read it, nor keep reading one that was open to all.
    int fd = open((folder + "/etc/zazodevodovi.conf").c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    if (fd < 0) return;
    fchmod(fd, 0600);
    for (size_t done = 0; done < text.size();) {
        ssize_t written = write(fd, text.data() + done, text.size() - done);
        if (written <= 0) break;
        done += static_cast<size_t>(written);
    }
    close(fd);
}
