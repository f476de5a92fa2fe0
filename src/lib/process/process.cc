// A daemon's process: going into the background, the pid file, and the switch to an unprivileged user.
#include "lib/process/process.h"

#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>

#include "lib/core/system.h"
#include "lib/messages/report.h"

namespace {

bool del_pid_file_ok = false; // this process has written its pid file

void pid_file_name(POOL_MEM& path, const char* folder, const char* name, int port) {
    Mmsg(path, "%s/%s.%d.pid", folder, name, port);
}

// Lets go of everything that the starting program had open.
void close_descriptors() {
    // Both keep a descriptor of their own, whose number would soon belong to another file.
    bool tracing = get_trace();
    set_trace(0);
    closelog();
    close_range(debug_level > 0 ? 3 : 0, ~0U, 0);
    set_trace(tracing);
    open_standard_descriptors();
}

} // namespace

void daemon_start() {
    DMSG(900, "Enter daemon_start\n");
    fflush(nullptr); // or both would write what is buffered
    pid_t pid = fork();
    if (pid < 0) {
        berrno be;
        EMSG(M_ABORT, 0, "Cannot fork to become daemon: ERR=%s\n", be.bstrerror());
    }
    if (pid > 0) {
        _exit(0);
    }
    setsid();
    close_descriptors();
    umask(umask(0) | 026);
    restart_termination_thread();
    DMSG(900, "Exit daemon_start\n");
}

// --- The pid file ---------------------------------------------------------------------------------------------------

void create_pid_file(const char* folder, const char* name, int port) {
    POOL_MEM path(PM_FNAME);
    pid_file_name(path, folder, name, port);
    struct stat status;
    if (stat(path.c_str(), &status) == 0) {
        char text[21] = {};
        int old_pid = 0;
        int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
        bool known = fd >= 0 && read(fd, text, sizeof(text) - 1) > 0 && (old_pid = atoi(text)) > 0;
        berrno be;
        if (fd >= 0) {
            close(fd);
        }
        if (!known) {
            EMSG(M_ERROR_TERM, 0, "Cannot open pid file. %s ERR=%s\n", path.c_str(), be.bstrerror());
        }
        if (old_pid != getpid() && (kill(old_pid, 0) == 0 || errno != ESRCH)) {
            EMSG(M_ERROR_TERM, 0, "%s is already running. pid=%d\nCheck file %s\n", name, old_pid, path.c_str());
        }
        unlink(path.c_str());
    }
    int fd = open(path.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_CLOEXEC, 0640);
    char text[21];
    int length = bsnprintf(text, sizeof(text), "%d\n", getpid());
    bool written = fd >= 0 && write(fd, text, length) == length;
    berrno be;
    if (fd >= 0) {
        close(fd);
    }
    if (!written) {
        unlink(path.c_str());
        EMSG(M_ERROR_TERM, 0, "Could not open pid file. %s ERR=%s\n", path.c_str(), be.bstrerror());
    }
    del_pid_file_ok = true;
}

bool delete_pid_file(const char* folder, const char* name, int port) {
    if (!del_pid_file_ok) {
        return false;
    }
    del_pid_file_ok = false;
    POOL_MEM path(PM_FNAME);
    pid_file_name(path, folder, name, port);
    unlink(path.c_str());
    return true;
}

// --- Privileges -----------------------------------------------------------------------------------------------------

void drop(const char* uname, const char* gname, bool keep_readall_caps) {
    DMSG(900, "uname=%s gname=%s\n", uname ? uname : "NONE", gname ? gname : "NONE");
    if (!uname && !gname) {
        return;
    }
    errno = 0;
    struct passwd* entry = uname ? getpwnam(uname) : getpwuid(getuid());
    if (!entry) {
        berrno be;
        if (uname) {
            EMSG(M_ERROR_TERM, 0, "Could not find userid=%s: ERR=%s\n", uname, be.bstrerror());
        }
        EMSG(M_ERROR_TERM, 0, "Could not find password entry. ERR=%s\n", be.bstrerror());
    }
    POOL_MEM user;
    user.strcpy(entry->pw_name);
    uid_t uid = entry->pw_uid;
    gid_t gid = entry->pw_gid;
    if (gname) {
        errno = 0;
        struct group* group = getgrnam(gname);
        if (!group) {
            berrno be;
            EMSG(M_ERROR_TERM, 0, "Could not find group=%s: ERR=%s\n", gname, be.bstrerror());
        }
        gid = group->gr_gid;
    }
    if (initgroups(user.c_str(), gid) != 0) {
        berrno be;
        if (gname) {
            EMSG(M_ERROR_TERM, 0, "Could not initgroups for group=%s, userid=%s: ERR=%s\n", gname, user.c_str(),
                 be.bstrerror());
        }
        EMSG(M_ERROR_TERM, 0, "Could not initgroups for userid=%s: ERR=%s\n", user.c_str(), be.bstrerror());
    }
    // Also without a group name: the user's own group takes the place of root's.
    if (setgid(gid) != 0) {
        berrno be;
        EMSG(M_ERROR_TERM, 0, "Could not set group=%s: ERR=%s\n", gname ? gname : user.c_str(), be.bstrerror());
    }
    if (keep_readall_caps) {
        EMSG(M_ERROR_TERM, 0, "Keep readall caps not implemented this OS or missing libraries.\n");
    }
    if (setuid(uid) != 0) {
        EMSG(M_ERROR_TERM, 0, "Could not set specified userid: %s\n", user.c_str());
    }
}
