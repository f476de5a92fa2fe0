// The base of the generated configuration. Its resources named "default", "MyCatalog", "Standard" and "Restore" are
// what the resources from the catalog refer to.
#include "director/mgmt/config/base_config.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <dirent.h>
#include <string>
#include <string_view>
#include <unistd.h>

#include "director/director.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/process/install.h"

namespace {

std::string base_folder() {
    char folder[256];
    if (!get_base_exepath(folder, sizeof(folder))) {
        DMSG(100, "get_base_exepath failed.\n");
        return {};
    }
    return folder;
}

std::string without_leading_blanks(const std::string& text) {
    size_t first = text.find_first_not_of(' ');
    return first == std::string::npos ? "" : text.substr(first);
}

// --- Text -----------------------------------------------------------------------------------------------------------

constexpr size_t NAME = 127, PATH = 255, NUMBER = 49; // longest values

constexpr char BASE[] = R"(Director {
   Name =%s
   DIRport =%s
   QueryFile = "%s/scripts/query.sql"
   WorkingDirectory = "%s/working"
   PidDirectory = "%s/working"
   Maximum Concurrent Jobs =%s
   FD Connect Timeout =%s mins
   SD Connect Timeout =%s mins
   Password =%s
   Heartbeat Interval =%s
   Messages = Standard
}

Catalog {
   Name = MyCatalog
   dbname = %s; dbuser = %s; dbpassword = %s
%s}

Messages {
   Name = Standard
   console = all, !skipped
   catalog = all
}

Client {
   Name = default
   Address = localhost
   FDPort = 9802
   Catalog = MyCatalog
   Password =%s
   File Retention = 30 days
   Job Retention = 6 months
   AutoPrune = no
}

Storage {
   Name = default
   Address = localhost
   SDPort = 9803
   Password =%s
   Device = File
   Media Type = File
}

Pool {
   Name = default
   Pool Type  = Backup
}

FileSet {
   Name = "default"
   Include {
      Options {
      }
   }
}

Job {
   Name = "Restore"
   Type = Restore
   AgentType = file_system
   Client = default
   FileSet = default
   Storage = default
   Pool = default
   Messages = Standard
   Where = /tmp/
   maximumconcurrentjobs = 1000
}

)";

std::string base_resources(const std::string& base) {
    const std::string file = base + "/etc/master.conf";
    std::string name = installed_value(file, "SerName", NAME, DAEMON_NAME);
    std::string port = installed_value(file, "SerPort", NUMBER, "9801");
    std::string password = quoted(installed_value(file, "Password", NAME, ""));
    std::string jobs = installed_value(file, "MaxConcurrentJobs", NUMBER, "1000");
    std::string heartbeat = installed_value(file, "HearbeatInterval", NUMBER, "60");
    std::string fd_timeout = installed_value(file, "FdConnectTimeOut", NUMBER, "30");
    std::string sd_timeout = installed_value(file, "SdConnectTimeOut", NUMBER, "30");
    std::string dbname = without_leading_blanks(installed_value(file, "dbname", NAME, "dozuze"));
    std::string dbuser = without_leading_blanks(installed_value(file, "dbuser", NAME, "dozuze"));
    std::string dbpassword = without_leading_blanks(installed_value(file, "dbpwd", NAME, ""));
    std::string dbsocket = without_leading_blanks(installed_value(file, "dbsocket", PATH, ""));

    if (!dbsocket.empty()) dbsocket = "   dbsocket = " + quoted(dbsocket) + "\n";
    POOL_MEM text(PM_MESSAGE);
    Mmsg(text, BASE, name.c_str(), port.c_str(), base.c_str(), base.c_str(), base.c_str(), jobs.c_str(),
         fd_timeout.c_str(), sd_timeout.c_str(), password.c_str(), heartbeat.c_str(), quoted(dbname).c_str(),
         quoted(dbuser).c_str(), quoted(dbpassword).c_str(), dbsocket.c_str(), password.c_str(), password.c_str());
    return text.c_str();
}

// --- File -----------------------------------------------------------------------------------------------------------

std::string generated_path(const std::string& base) {
    return base + "/etc/" + GENERATED_CONFIG;
}

// Whether a director of this installation is alive, by the pid files in its working directory.
bool is_running(const std::string& base) {
    std::string folder = base + "/working/";
    DIR* entries = opendir(folder.c_str());
    bool running = false;
    while (dirent* entry = entries && !running ? readdir(entries) : nullptr) {
        std::string_view name = entry->d_name;
        if (!name.starts_with(std::string(DAEMON_NAME) + ".") || !name.ends_with(".pid")) continue;
        if (FILE* file = fopen((folder + entry->d_name).c_str(), "re")) {
            int pid = 0;
            running =
                fscanf(file, "%d", &pid) == 1 && pid > 0 && pid != getpid() && (kill(pid, 0) == 0 || errno != ESRCH);
            fclose(file);
        }
    }
    if (entries) closedir(entries);
    return running;
}

} // namespace

std::string generated_config_path() {
    std::string base = base_folder();
    return base.empty() ? base : generated_path(base);
}

std::string base_config_text() {
    return base_resources(base_folder());
}

bool create_base_config() {
    std::string base = base_folder();
    return !base.empty() && replace_file(generated_path(base), base_resources(base));
}

void start_base_config(bool test) {
    std::string base = base_folder();
    if (base.empty()) return;
    std::string path = generated_path(base), last = path + LAST_CONFIG;
    if (is_file_exist(path.c_str())) {
        if (test || is_running(base)) return;
        // When there is one already, no catalog has answered since, and what stands in the file is only the base.
        if (!is_file_exist(last.c_str())) rename(path.c_str(), last.c_str());
    }
    if (create_base_config() || is_file_exist(path.c_str())) return;
    rename(last.c_str(), path.c_str()); // a full disk must not leave the director without any
}
