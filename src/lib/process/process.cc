// A daemon's process: going into the background, the pid file, and the switch to an unprivileged user.
#include "lib/process/process.h"

#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "lib/core/system.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/process/starter.h"

namespace {

int pid_file = -1; // written and locked by this process
int starter = -1;  // the process that waits in daemon_start reads its other end; guarded by starter_mutex
pthread_mutex_t starter_mutex = PTHREAD_MUTEX_INITIALIZER;

void pid_file_name(POOL_MEM& path, const char* folder, const char* name, int port) {
    Mmsg(path, "%s/%s.%d.pid", folder, name, port);
}

// Lets go of everything that the starting program had open.
void close_descriptors(int kept) {
    // Both keep a descriptor of their own, whose number would soon belong to another file.
    bool tracing = get_trace();
    set_trace(0);
    closelog();
    close_range(debug_level > 0 ? 3 : 0, static_cast<unsigned>(kept) - 1, 0);
    close_range(static_cast<unsigned>(kept) + 1, ~0U, 0);
    set_trace(tracing);
    open_standard_descriptors();
}

} // namespace

static void tell_systemd(const std::string& text) {
    const char* path = getenv("NOTIFY_SOCKET");
    sockaddr_un address{};
    if (!path || strlen(path) >= sizeof(address.sun_path)) return;
    address.sun_family = AF_UNIX;
    strcpy(address.sun_path, path);
    const int fd = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (sendto(fd, text.data(), text.size(), 0, reinterpret_cast<sockaddr*>(&address), sizeof(address)) < 0) {
        perror("systemd doesn't learn that the daemon has started");
    }
    close(fd);
    unsetenv("NOTIFY_SOCKET"); // what the daemon starts has nothing to tell
}

static pid_t starting_daemon;

// In the starting process: its exit status says whether there is a daemon now. Whoever ends it ends the start.
[[noreturn]] static void wait_for_daemon(pid_t daemon, int pipe) {
    starting_daemon = daemon;
    for (int number : {SIGTERM, SIGINT}) signal(number, [](int) { kill(starting_daemon, SIGTERM); });
    char text[4096]; // of messages; a zero byte says that the daemon is ready
    ssize_t count;
    while ((count = read(pipe, text, sizeof(text))) > 0 || (count < 0 && errno == EINTR)) {
        if (count < 0) continue;
        const bool ready = text[count - 1] == 0;
        fwrite(text, 1, static_cast<size_t>(count - ready), stderr);
        if (!ready) continue;
        // A unit of an earlier build starts the daemon in the background. systemd has to know it among the other processes of
        // its service, such as an application that a script has started: else it neither stops the daemon nor starts it again.
        tell_systemd("MAINPID=" + std::to_string(daemon));
        _exit(0);
    }
    int status = 0;
    waitpid(daemon, &status, 0);
    fprintf(stderr, "%s has ended at its start; its messages say why.\n", my_name);
    _exit(WIFEXITED(status) && WEXITSTATUS(status) != 0 ? WEXITSTATUS(status) : 1);
}

void show_to_starter(const char* text) {
    // One that has ended gives an error only: the daemon ignores the signal.
    MutexGuard guard(starter_mutex);
    for (size_t left = strlen(text); starter >= 0 && left > 0;) {
        ssize_t written = write(starter, text, left);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return;
        text += written;
        left -= static_cast<size_t>(written);
    }
}

void tell_starter_of_success() {
    MutexGuard guard(starter_mutex);
    if (starter < 0) return tell_systemd("READY=1"); // in the foreground
    if (write(starter, "", 1) != 1) DMSG(50, "The starting process has ended.\n");
    close(starter);
    starter = -1;
}

void daemon_start() {
    DMSG(900, "Enter daemon_start\n");
    close_msg(nullptr); // its files would stay open here, and their numbers belong to others soon
    fflush(nullptr);    // or both would write what is buffered
    int ends[2];
    pid_t pid = pipe2(ends, O_CLOEXEC) == 0 ? fork() : -1;
    if (pid < 0) {
        berrno be;
        EMSG(M_ABORT, 0, "Cannot fork to become daemon: ERR=%s\n", be.bstrerror());
    }
    // systemd waits for the end of its own children only, and kills others: the daemon becomes one when its parent ends.
    const bool for_systemd = getenv("NOTIFY_SOCKET");
    if (pid > 0) {
        close(ends[1]);
        if (for_systemd && (waitpid(pid, nullptr, 0) < 0 || read(ends[0], &pid, sizeof(pid)) != sizeof(pid))) _exit(1);
        wait_for_daemon(pid, ends[0]);
    }
    if (for_systemd) {
        if (fork() != 0) _exit(0);
        pid = getpid();
        if (write(ends[1], &pid, sizeof(pid)) != sizeof(pid)) _exit(1);
    }
    setsid();
    unsetenv("NOTIFY_SOCKET");                    // the starting process tells it
    starter = fcntl(ends[1], F_DUPFD_CLOEXEC, 3); // the standard ones are about to be closed
    close_descriptors(starter);
    umask(umask(0) | 026);
    restart_termination_thread();
    DMSG(900, "Exit daemon_start\n");
}

// --- The pid file ---------------------------------------------------------------------------------------------------

// Opens the file and locks it, so that nobody needs to guess whether the process that it names is still the daemon: after
// a power cut its number belongs to another. The descriptor, or -1 with EWOULDBLOCK while another copy runs.
static int lock_pid_file(const char* path) {
    for (;;) {
        int fd = open(path, O_CREAT | O_RDWR | O_CLOEXEC, 0640);
        if (fd < 0) return -1;
        struct stat locked, named;
        bool ok = flock(fd, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK; // some file systems know no locks
        if (ok && fstat(fd, &locked) == 0 && stat(path, &named) == 0 && locked.st_ino == named.st_ino) return fd;
        close(fd);
        if (!ok) {
            errno = EWOULDBLOCK;
            return -1;
        }
        // a daemon that was just ending has removed it meanwhile
    }
}

static int read_pid(const char* path) {
    char text[21] = {};
    int fd = open(path, O_RDONLY | O_CLOEXEC);
    if (fd < 0) return 0;
    ssize_t length = read(fd, text, sizeof(text) - 1);
    close(fd);
    return length > 0 ? atoi(text) : 0;
}

void create_pid_file(const char* folder, const char* name, int port) {
    POOL_MEM path(PM_FNAME);
    pid_file_name(path, folder, name, port);
    int fd = lock_pid_file(path.c_str());
    if (fd < 0 && errno == EWOULDBLOCK) {
        EMSG(M_ERROR_TERM, 0, "%s is already running. pid=%d\nCheck file %s\n", name, read_pid(path.c_str()),
             path.c_str());
    }
    char text[21];
    int length = bsnprintf(text, sizeof(text), "%d\n", getpid());
    if (fd < 0 || ftruncate(fd, 0) != 0 || write(fd, text, length) != length) {
        berrno be;
        if (fd >= 0) unlink(path.c_str());
        EMSG(M_ERROR_TERM, 0, "Could not open pid file. %s ERR=%s\n", path.c_str(), be.bstrerror());
    }
    pid_file = fd;
}

bool delete_pid_file(const char* folder, const char* name, int port) {
    if (pid_file < 0) return false;
    POOL_MEM path(PM_FNAME);
    pid_file_name(path, folder, name, port);
    unlink(path.c_str());
    close(pid_file);
    pid_file = -1;
    return true;
}

// --- Privileges -----------------------------------------------------------------------------------------------------

void drop(const char* uname, const char* gname, bool keep_readall_caps) {
    DMSG(900, "uname=%s gname=%s\n", uname ? uname : "NONE", gname ? gname : "NONE");
    if (!uname && !gname) return;
    errno = 0;
    struct passwd* entry = uname ? getpwnam(uname) : getpwuid(getuid());
    if (!entry) {
        berrno be;
        if (uname) EMSG(M_ERROR_TERM, 0, "Could not find userid=%s: ERR=%s\n", uname, be.bstrerror());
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
    if (keep_readall_caps) EMSG(M_ERROR_TERM, 0, "Keep readall caps not implemented this OS or missing libraries.\n");
    if (setuid(uid) != 0) EMSG(M_ERROR_TERM, 0, "Could not set specified userid: %s\n", user.c_str());
}
