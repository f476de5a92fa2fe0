// What a daemon does with signals. The handler runs on any thread at any moment, so until the traceback is taken it
// uses neither memory of the heap nor locks.
#include "lib/process/crash.h"

#include <cxxabi.h>
#include <execinfo.h>
#include <fcntl.h>
#include <libintl.h>
#include <semaphore.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <syslog.h>
#include <unistd.h>

#include <climits>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "lib/core/times.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/process/plugin.h"

// Decides what the daemon does with a signal and gathers evidence when one means a crash.
// init_signals first prepares what the handler relies on, then installs it. signal_handler drops a
// few signals, hands a termination request to a waiting thread, or writes a crash report by
// running a traceback script on this process and dumping the state of locks, jobs and plugins.
// already_dead keeps the first signal that counts; another one after it ends the process at once.
// init_stack_dump must have run in the daemon's final process, because the script and the
// traceback's file name use main_pid.
bool no_signals = false;
pid_t main_pid = 0;
std::atomic<int> already_dead{0};

namespace {

constexpr int MAX_SIGNAL = 65;
// Indexed by signal number, so the order matters: 11 gives "Segmentation violation". Entries 31 to
// 65 are null, which get_signal_name reports as invalid and the translation loop skips.
const char* sig_names[MAX_SIGNAL + 1] = {
    "UNKNOWN SIGNAL",
    "Hangup",
    "Interrupt",
    "Quit",
    "Illegal instruction",
    "Trace/Breakpoint trap",
    "IOT trap",
    "BUS error",
    "Floating-point exception",
    "Kill, unblockable",
    "User-defined signal 1",
    "Segmentation violation",
    "User-defined signal 2",
    "Broken pipe",
    "Alarm clock",
    "Termination",
    "Stack fault",
    "Child status has changed",
    "Continue",
    "Stop, unblockable",
    "Keyboard stop",
    "Background read from tty",
    "Background write to tty",
    "Urgent condition on socket",
    "CPU limit exceeded",
    "File size limit exceeded",
    "Virtual alarm clock",
    "Profiling alarm clock",
    "Window size change",
    "I/O now possible",
    "Power failure restart",
};

// SIGCHLD and SIGUSR2 are here although the handler returns from them at once. Ignoring SIGCHLD
// would let the kernel discard the status of ended children, and an ignored SIGUSR2 wouldn't
// interrupt a blocking call.
constexpr int handled_signals[] = {SIGCHLD, SIGIO,   SIGQUIT, SIGILL,  SIGTRAP,   SIGABRT, SIGBUS,
                                   SIGFPE,  SIGUSR1, SIGSEGV, SIGUSR2, SIGALRM,   SIGTERM, SIGSTKFLT,
                                   SIGTSTP, SIGTTIN, SIGTTOU, SIGURG,  SIGVTALRM, SIGPWR};
// With SIGPIPE ignored, a write to a closed pipe or socket fails with EPIPE instead of ending the
// daemon. An ignored signal stays ignored across exec.
constexpr int ignored_signals[] = {SIGPIPE, SIGCONT, SIGPROF, SIGWINCH, SIGHUP};
constexpr int default_signals[] = {SIGINT, SIGXCPU, SIGXFSZ};

void (*exit_handler)(int signal) = nullptr;
// A semaphore, because sem_post is one of the few ways to wake a thread that a signal handler may
// use.
sem_t termination_wanted;
bool has_termination_thread = false;

char program_path[PATH_MAX]; // the running program, links resolved
char program_folder[PATH_MAX];

extern "C" void* termination_thread(void*) {
    set_jcr_in_tsd(NO_JCR_MARKER);
    // A signal handled on this thread can end the wait with EINTR; without the loop a mere SIGUSR2
    // would shut the daemon down.
    while (sem_wait(&termination_wanted) != 0) {
    }
    syslog(LOG_DAEMON | LOG_ERR, "Shutting down Dozuze service: %s ...\n", my_name);
    exit_handler(SIGTERM);
    DMSG(500, "Done exit_handler\n");
    return nullptr;
}

// From "/opt/app/bin/daemon" the folder becomes "/opt/app/bin". readlink adds no terminating zero,
// hence the spare byte. If it fails, both texts are empty and report_crash runs no script.
void find_program() {
    ssize_t length = readlink("/proc/self/exe", program_path, sizeof(program_path) - 1);
    program_path[length > 0 ? length : 0] = 0;
    strcpy(program_folder, program_path);
    char* slash = strrchr(program_folder, '/');
    program_folder[slash ? slash - program_folder : 0] = 0;
}

} // namespace

void init_stack_dump() {
    main_pid = getpid();
}

const char* get_signal_name(int signal) {
    return signal < 0 || signal > MAX_SIGNAL || !sig_names[signal] ? "Invalid signal number" : sig_names[signal];
}

// Threads don't survive a fork, so a process that forks after init_signals must call this again in
// the child. Without a thread, signal_handler calls exit_handler itself.
void restart_termination_thread() {
    if (!exit_handler) return;
    sem_init(&termination_wanted, 0, 0);
    pthread_t thread;
    has_termination_thread = pthread_create(&thread, nullptr, termination_thread, nullptr) == 0;
    if (has_termination_thread) pthread_detach(thread);
}

void init_signals(void (*terminate)(int signal)) {
    find_program();
    for (const char*& name : sig_names) { // now: the handler itself can't ask for a translation
        if (name) name = gettext(name);
    }
    // Must be set before the thread is started: restart_termination_thread does nothing while it
    // is null.
    exit_handler = terminate;
    restart_termination_thread();

    struct sigaction action = {};
    // While the handler runs, its thread has all other signals blocked; signal_handler has to
    // unblock SIGALRM for its time limit.
    sigfillset(&action.sa_mask);
    auto install = [&](const auto& signals, void (*handler)(int)) {
        action.sa_handler = handler;
        for (int signal : signals) {
            // A child's end and the wish to terminate leave running reads and writes alone.
            action.sa_flags = signal == SIGCHLD || signal == SIGTERM ? SA_RESTART : 0;
            sigaction(signal, &action, nullptr);
        }
    };
    install(handled_signals, signal_handler);
    install(ignored_signals, SIG_IGN);
    install(default_signals, SIG_DFL);
}

// --- Crash ----------------------------------------------------------------------------------------------------------

namespace {

// Runs the traceback script on this process and waits for it; its exit status.
int run_traceback(const char* script, const char* working, int signal) {
    char pid_text[20];
    bsnprintf(pid_text, sizeof(pid_text), "%d", main_pid);
    unlink("./core");
    pid_t child = _Fork(); // unlike fork it takes no lock that the crashed thread may hold
    if (child == 0) {
        // The child inherits the handler's full signal mask, and exec would pass it on to the
        // script and its debugger.
        sigset_t none;
        sigemptyset(&none);
        pthread_sigmask(SIG_SETMASK, &none, nullptr);
        dprintf(2, "Calling: %s %s %s %s\n", script, program_path, pid_text, working);
        const char* arguments[] = {script, program_path, pid_text, working, nullptr};
        execv(script, const_cast<char* const*>(arguments));
        dprintf(1, "execv: %s failed: ERR=%s\n", script, strerrordesc_np(errno));
        _exit(255);
    }
    ::signal(signal, SIG_DFL);
    if (child < 0) {
        dprintf(2, "Fork error: ERR=%s\n", strerrordesc_np(errno));
        return 255;
    }
    prctl(PR_SET_PTRACER, child, 0, 0, 0); // the debugger that it starts may look at us
    int status = 0;
    while (waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    // A script that was killed by a signal counts as 255, like one that couldn't be executed.
    return WIFEXITED(status) ? WEXITSTATUS(status) : 255;
}

void copy_to_stdout(FILE* file, const char* title, const char* end) {
    char piece[400];
    printf("\n\n ==== %s ====\n", title);
    while (fgets(piece, sizeof(piece), file)) {
        fputs(piece, stdout);
    }
    printf(" ==== %s ====\n", end);
    fflush(stdout);
}

void print_traceback(const char* working) {
    char path[PATH_MAX];
    bsnprintf(path, sizeof(path), "%s/dozuze.%d.traceback", working, main_pid);
    if (FILE* file = fopen(path, "r")) {
        copy_to_stdout(file, "Traceback output", "End traceback output");
        fclose(file);
    }
}

void report_crash(int signal) {
    const char* name = get_signal_name(signal);
    dprintf(2, "Dozuze interrupted by signal %d: %s\n", signal, name);
    syslog(LOG_DAEMON | LOG_ERR, "Dozuze interrupted by signal %d: %s\n", signal, name);
    bstrftimes(fail_time, sizeof(fail_time), time(nullptr));
    dprintf(2, "Kaboom! %s, %s got signal %d - %s at %s. Attempting traceback.\n", exename ? exename : "", my_name,
            signal, name, fail_time);
    dprintf(2, "Kaboom! exepath=%s\n", program_folder);

    const char* working = working_directory && *working_directory ? working_directory : "/tmp/";
    if (chdir(working) < 0) {
        dprintf(2, "chdir to %s failed. ERR=%s\n", working, strerrordesc_np(errno));
        working = "/tmp/";
    }
    char script[PATH_MAX];
    int length = bsnprintf(script, sizeof(script), "%s/ptraceback", program_folder);
    // An empty folder would turn the path into "/ptraceback", so only an absolute one is used.
    if (program_folder[0] == '/' && length < static_cast<int>(sizeof(script))) {
        int status = run_traceback(script, working, signal);
        if (status == 0) {
            dprintf(2, "It looks like the traceback worked...\n");
        } else {
            dprintf(2, "The ptraceback call returned %d\n", status);
        }
    }
    if (prt_kaboom) print_traceback(working);
    dbg_print_dozuze();
}

} // namespace

void signal_handler(int signal) {
    if (signal == 0 || signal == SIGCHLD || signal == SIGUSR2) return;
    int saved_errno = errno;
    // Only the first signal finds 0 here. A second SIGTERM during a slow shutdown finds 15 and
    // ends the process with status 1, as does a crash within the crash report.
    if (already_dead.exchange(signal) != 0) _exit(1);
    if (signal == SIGTERM && has_termination_thread) {
        sem_post(&termination_wanted);
        // The interrupted code goes on after this return and may be about to look at errno.
        errno = saved_errno;
        return;
    }
    if (signal != SIGTERM) {
        // The daemon may have crashed while it held a lock that the rest needs.
        sigset_t limit;
        sigemptyset(&limit);
        sigaddset(&limit, SIGALRM);
        pthread_sigmask(SIG_UNBLOCK, &limit, nullptr);
        // When the time is up, SIGALRM enters this handler again, finds already_dead set and
        // exits, even if the report hangs on a lock.
        alarm(CRASH_TIME_LIMIT);
        report_crash(signal);
    }
    // Reached after a crash report, and for SIGTERM when there is no termination thread.
    if (exit_handler) exit_handler(signal);
    DMSG(500, "Done exit_handler\n");
}

// --- Dumps ----------------------------------------------------------------------------------------------------------

void dbg_print_dozuze() {
    char path[512];
    bsnprintf(path, sizeof(path), "%s/%s.%d.lockdump", working_directory ? working_directory : "/tmp", my_name,
              getpid());
    // Appends to an earlier dump of the same process. If the name is a symbolic link the open
    // fails, and the dump goes to standard error.
    int fd = open(path, O_CREAT | O_APPEND | O_RDWR | O_NOFOLLOW | O_CLOEXEC, 0640);
    FILE* file = fd < 0 ? nullptr : fdopen(fd, "a+");
    FILE* stream = file ? file : stderr;
    dprintf(2, "Dumping: %s\n", path);
    dbg_print_lock(stream);
    dbg_print_jcr(stream);
    dbg_print_plugin(stream);
    if (file) {
        if (prt_kaboom) {
            // Also flushes what was written, which a stream needs before it changes from writing
            // to reading.
            rewind(file);
            copy_to_stdout(file, "lockdump output", "End baktrace output");
        }
        fclose(file);
    }
}

void stack_trace() {
    constexpr int MAX_FRAMES = 100;
    constexpr int SKIPPED_FRAMES = 3;
    void* frames[MAX_FRAMES];
    int count = backtrace(frames, MAX_FRAMES);
    char** texts = backtrace_symbols(frames, count); // "file(function+offset) [address]"
    for (int i = SKIPPED_FRAMES; texts && i < count; i++) {
        char* open_bracket = strchr(texts[i], '(');
        char* plus = open_bracket ? strchr(open_bracket, '+') : nullptr;
        // "prog(_Z3foov+0x1c) [0x4011]" is split at the bracket and the plus and printed as
        // "prog:foo()". "prog(+0x1c) [0x4011]" names no function and is printed whole.
        if (!plus || open_bracket == texts[i] || plus == open_bracket + 1) {
            PMSG(0, "    %s\n", texts[i]);
            continue;
        }
        *open_bracket = *plus = 0;
        const char* function = open_bracket + 1;
        int status = 0;
        // Null for a name that isn't mangled, such as "main"; the other branch then adds the
        // parentheses itself.
        char* readable = abi::__cxa_demangle(function, nullptr, nullptr, &status);
        if (readable) {
            PMSG(0, "    %s:%s\n", texts[i], readable);
        } else {
            PMSG(0, "    %s:%s()\n", texts[i], function);
        }
        actuallyfree(readable);
    }
    // backtrace_symbols puts the pointers and their texts into one malloc block, so the single
    // texts must not be freed.
    actuallyfree(texts);
}
