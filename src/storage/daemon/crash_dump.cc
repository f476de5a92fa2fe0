// What a crash leaves behind besides the traceback of lib/process/crash.h: a file with the registers, the calls and the memory
// map, small enough to be sent. Everything here runs in a broken process, so it takes no lock and no memory.
#include <execinfo.h>
#include <fcntl.h>
#include <sys/random.h>
#include <ucontext.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstring>

#include "lib/core/system.h"
#include "lib/text/format.h"
#include "storage/daemon/commands.h"

static constexpr int fatal_signals[] = {SIGSEGV, SIGABRT, SIGFPE, SIGILL, SIGBUS, SIGTRAP};

static char dump_id[37];
static char dump_path[1024];
static struct sigaction previous[65];

static bool report_dump(bool succeeded) {
    succeeded ? dprintf(STDOUT_FILENO, "dump guid is %s\n", dump_id) : dprintf(STDOUT_FILENO, "dump failed\n");
    return succeeded;
}

static bool write_dump(int signal, const siginfo_t* info, const ucontext_t* context) {
    int fd = open(dump_path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW, 0600);
    if (fd < 0) return false;
    dprintf(fd, "signal %d code %d address %p\n", signal, info->si_code, info->si_addr);
#ifdef __x86_64__
    for (greg_t value : context->uc_mcontext.gregs) dprintf(fd, "%llx\n", value);
#endif
    void* calls[100];
    backtrace_symbols_fd(calls, backtrace(calls, 100), fd);
    char piece[4096];
    int maps = open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
    ssize_t count;
    bool good = true;
    while (maps >= 0 && (count = read(maps, piece, sizeof(piece))) > 0) {
        good = write(fd, piece, static_cast<size_t>(count)) == count && good;
    }
    if (maps >= 0) close(maps);
    return close(fd) == 0 && good;
}

static void dump_and_pass_on(int signal, siginfo_t* info, void* context) {
    report_dump(write_dump(signal, info, static_cast<ucontext_t*>(context)));
    sigaction(signal, &previous[signal], nullptr);
    if (previous[signal].sa_handler == SIG_DFL || previous[signal].sa_handler == SIG_IGN) {
        raise(signal);
    } else {
        previous[signal].sa_handler(signal);
    }
}

void install_crash_dump(const char* folder) {
    unsigned char id[16];
    if (getrandom(id, sizeof(id), 0) != sizeof(id)) return;
    char* end = dump_id;
    for (size_t i = 0; i < sizeof(id); i++) {
        if (i == 4 || i == 6 || i == 8 || i == 10) *end++ = '-';
        end += snprintf(end, 3, "%02x", id[i]);
    }
    snprintf(dump_path, sizeof(dump_path), "%s/%s.dmp", folder, dump_id);
    void* call;
    backtrace(&call, 1); // loads what it needs while memory is still sound

    struct sigaction action = {};
    action.sa_sigaction = dump_and_pass_on;
    action.sa_flags = SA_SIGINFO;
    sigfillset(&action.sa_mask);
    for (int signal : fatal_signals) sigaction(signal, &action, &previous[signal]);
}
