#include "catalog_server.h"

#include <fcntl.h>
#include <spawn.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>

namespace fs = std::filesystem;

namespace {

// Runs a shell command and returns what it prints.
std::string run(const std::string& command) {
    FILE* pipe = popen(command.c_str(), "re");
    std::string output;
    char piece[4096];
    while (size_t count = fread(piece, 1, sizeof(piece), pipe)) output.append(piece, count);
    if (pclose(pipe) != 0) throw std::runtime_error("failed: " + command + "\n" + output);
    return output;
}

std::string find_script() {
    for (fs::path folder = fs::read_symlink("/proc/self/exe"); folder != folder.root_path();
         folder = folder.parent_path()) {
        fs::path script = folder / "tests/stack/database";
        if (fs::exists(script)) return script;
    }
    throw std::runtime_error("tests/stack/database is not above the test program");
}

// Starts a shell that waits until this process is gone, and then cleans up. It notices by the end of a pipe that only
// this process holds.
void clean_up_after_us(const std::string& command) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, ends[0], 0);
    posix_spawn_file_actions_addopen(&files, 1, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_adddup2(&files, 1, 2);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);
    std::string wait = "read -r _; exec " + command;
    const char* arguments[] = {"bash", "-c", wait.c_str(), nullptr};
    pid_t child;
    if (posix_spawnp(&child, "bash", &files, &attributes, const_cast<char**>(arguments), environ) != 0)
        throw std::runtime_error("no shell");
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
    close(ends[0]);
}

} // namespace

CatalogServer& CatalogServer::instance() {
    static CatalogServer* server = new CatalogServer;
    return *server;
}

CatalogServer::CatalogServer() : script_(find_script()) {
    std::string folder = fs::temp_directory_path() / "catalog.XXXXXX";
    folder_ = mkdtemp(folder.data());
    socket_ = folder_ + "/socket";
    clean_up_after_us(script_ + " down " + folder_);
    run(script_ + " up " + folder_ + " 2>&1");
}

std::string CatalogServer::add_catalog() {
    std::string name = "case" + std::to_string(++catalogs_);
    run(script_ + " add " + folder_ + " " + name + " 2>&1");
    return name;
}

std::string CatalogServer::sql(const std::string& statements, const std::string& database) {
    std::string file = folder_ + "/statements";
    std::ofstream(file) << statements;
    return run("mariadb --no-defaults --socket=" + socket_ + " --user=root --batch --skip-column-names " + database +
               " <" + file + " 2>&1");
}
