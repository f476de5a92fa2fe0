// Director configurations written to a file of their own and read by the director's parser.
#pragma once

#include <cstdarg>
#include <filesystem>
#include <fstream>
#include <string>
#include <unistd.h>

#include "director/config/conf.h"
#include "director/config/generation.h"
#include "lib/messages/report.h"

class ConfigFile {
public:
    ConfigFile() {
        std::string pattern = std::filesystem::temp_directory_path() / "dirconf.XXXXXX";
        folder = mkdtemp(pattern.data());
        path = folder + "/director.conf";
    }
    ~ConfigFile() { std::filesystem::remove_all(folder); }
    void write(const std::string& text) const { std::ofstream(path) << text; }

    // A Director that works in the folder of this file.
    std::string director(const std::string& more = "") const {
        return "Director {\n  Name = backup1\n  QueryFile = /dev/null\n  Working Directory = \"" + folder +
               "\"\n  Pid Directory = \"" + folder + "\"\n  Password = dirpw\n" + more + "}\n";
    }

    std::string folder, path;
};

// The smallest configuration that passes the checks, but for its Director.
inline constexpr char SMALL_CONFIG[] = R"(
Messages { Name = Standard; stdout = all, !skipped }
Catalog { Name = Cat; dbname = dozuze; dbuser = dozuze; dbpassword = catpw }
Client { Name = fd1; Address = localhost; Password = fdpw; Catalog = Cat }
Storage { Name = File; Address = localhost; Password = sdpw; Device = Disk1; Media Type = File }
Pool { Name = Default; Pool Type = Backup }
FileSet { Name = Etc; Include { File = /etc } }
Job {
  Name = Backup1; Type = Backup; AgentType = file_system; Level = Incremental
  Client = fd1; FileSet = Etc; Storage = File; Pool = Default; Messages = Standard
}
)";
