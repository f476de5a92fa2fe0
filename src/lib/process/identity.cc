// Who this process is: names, program path, version, and the settings that the daemons' options change.
#include <limits.h>
#include <syslog.h>
#include <unistd.h>

#include <cstring>
#include <string>

#include "lib/core/version.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

char my_name[30];
char host_name[50];
char* exepath = nullptr;
char* exename = nullptr;
const char* working_directory = nullptr;
bool prt_kaboom = false;
int verbose = 0;
utime_t daemon_start_time = 0;
char* assert_msg = nullptr;
char fail_time[30];

extern const char version[] = DOZUZE_VERSION " (" DOZUZE_RELEASE_DATE ")";
extern const char dist_name[] = "redhat ";
extern const char host_os[] = "x86_64-unknown-linux-gnu";
extern const char distname[] = "redhat";
extern const char distver[] = "";

// Folder of the running program with its final '/'. A relative program name says nothing sure about it, and tools that
// run as root are started from there, so the kernel is asked.
static std::string program_folder(const char* program) {
    std::string path = program;
    if (path.empty() || path[0] != '/') {
        char real[PATH_MAX];
        ssize_t length = readlink("/proc/self/exe", real, sizeof(real));
        if (length > 0 && length < static_cast<ssize_t>(sizeof(real))) {
            path.assign(real, static_cast<size_t>(length));
        } else if (getcwd(real, sizeof(real))) {
            path = std::string(real) + "/";
        }
    }
    return path.substr(0, path.rfind('/') + 1);
}

void my_name_is(int argc, char* argv[], const char* name) {
    if (gethostname(host_name, sizeof(host_name)) != 0) bsnprintf(host_name, sizeof(host_name), "Hostname unknown");
    host_name[sizeof(host_name) - 1] = 0;
    bsnprintf(my_name, sizeof(my_name), "%s", name);
    if (argc < 1 || !argv || !argv[0]) return;
    const char* slash = strrchr(argv[0], '/');
    bfree_and_null(exename);
    bfree_and_null(exepath);
    exename = bstrdup(slash ? slash + 1 : argv[0]);
    exepath = bstrdup(program_folder(argv[0]).c_str());
    DMSG(500, "exepath=%s\nexename=%s\n", exepath, exename);
}

void forget_program_path() {
    bfree_and_null(exepath);
    bfree_and_null(exename);
}

// In a buffer of its own: whoever records a failed assertion may be about to die, and so may the heap.
void set_assert_msg(const char* file, int line, const char* text) {
    static char record[2000];
    bsnprintf(record, sizeof(record), "ASSERT at %s:%d-%u ERR=%s", get_basename(file), line, get_jobid_from_tsd(),
              text);
    assert_msg = record;
}

const char* get_basename(const char* path) {
    const char* last = strrchr(path, '/');
    if (!last) return path;
    const char* before = static_cast<const char*>(memrchr(path, '/', static_cast<size_t>(last - path)));
    return before && before != path ? before + 1 : path;
}

int generate_daemon_event(JCR*, const char*) {
    return 0;
}

// The command name as the kernel shows it: "pid (name) state ...".
static void getThisProcessName(char* name, int size) {
    bsnprintf(name, size, "Dozuze_Server");
    char path[50];
    bsnprintf(path, sizeof(path), "/proc/%u/stat", static_cast<uint32_t>(getpid()));
    FILE* file = fopen(path, "re");
    if (!file) return;
    char line[200];
    if (fgets(line, sizeof(line), file)) {
        char* open = strchr(line, '(');
        char* close = strrchr(line, ')');
        if (open && close && close > open) {
            *close = 0;
            bsnprintf(name, size, "%s", open + 1);
        }
    }
    fclose(file);
}

void initFtslog() {
    static char identity[97]; // the system log keeps the pointer
    getThisProcessName(identity, sizeof(identity));
    openlog(identity, 0, LOG_DAEMON);
}
