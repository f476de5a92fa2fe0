// Starting and ending child processes.
#include "lib/process/child.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstring>
#include <ctime>
#include <system_error>
#include <thread>

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "lib/core/system.h"
#include "lib/job/time_limits.h"
#include "lib/messages/report.h"

const int execvp_errors[] = {EACCES, ENOEXEC, EFAULT, EINTR, E2BIG, ENAMETOOLONG, ENOMEM, ETXTBSY, ENOENT};
const int num_execvp_errors = 9;

constexpr int max_words = 100;
constexpr char timeout_text[] = "Program killed by Dozuze (timeout)\n";

// --- Command texts --------------------------------------------------------------------------------------------------

static char* skip_blanks(char* text) {
    return text + strspn(text, " \t");
}

void build_argc_argv(char* command, int* count, char* words[], int max) {
    int n = 0;
    char* p = skip_blanks(command);
    while (*p && n < max - 1) {
        char end[] = " ";
        if (*p == '"' || *p == '\'') end[0] = *p++;
        words[n++] = p;
        p += strcspn(p, end);
        if (*p) *p++ = 0;
        p = skip_blanks(p);
    }
    words[n] = nullptr;
    *count = n;
}

void build_sh_argc_argv(char* command, int* count, char* words[]) {
    static char shell[] = "/bin/sh";
    static char option[] = "-c";
    words[0] = shell;
    words[1] = option;
    words[2] = command;
    words[3] = nullptr;
    *count = 3;
}

// --- Starting -------------------------------------------------------------------------------------------------------

namespace {

// Both ends of a pipe; closes what wasn't taken. Other threads start programs meanwhile, so no child may inherit it.
class Pipe {
public:
    ~Pipe() {
        close_end(0);
        close_end(1);
    }
    bool open() { return pipe2(ends, O_CLOEXEC) == 0; }
    int end(int index) const { return ends[index]; }
    int take(int index) {
        int fd = ends[index];
        ends[index] = -1;
        return fd;
    }

private:
    void close_end(int index) {
        int error = errno;
        if (ends[index] >= 0) close(ends[index]);
        errno = error;
    }
    int ends[2] = {-1, -1};
};

} // namespace

// In the child, where only calls that are safe in a signal handler may be made. Ends by starting the program.
[[noreturn]] static void run_child(char* words[], int input, int output) {
    // The standard descriptors may be the pipes themselves when the daemon has closed its own.
    input = input < 0 ? input : fcntl(input, F_DUPFD, 3);
    output = output < 0 ? output : fcntl(output, F_DUPFD, 3);
    if (input >= 0) dup2(input, STDIN_FILENO);
    if (output >= 0) {
        dup2(output, STDOUT_FILENO);
        dup2(output, STDERR_FILENO);
    }
    close_range(3, ~0u, 0);

    // The daemon's threads block signals that must end a program, and ignore a broken pipe.
    signal(SIGPIPE, SIG_DFL);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);

    execvp(words[0], words);
    const int* known = std::find(execvp_errors, execvp_errors + num_execvp_errors, errno);
    _exit(known == execvp_errors + num_execvp_errors ? 255 : 200 + static_cast<int>(known - execvp_errors));
}

BPIPE* open_bpipe(const char* program, int wait, const char* mode) {
    bool reads = mode[0] == 'r';
    bool writes = mode[0] == 'w' || (mode[0] && mode[1] == 'w');
    bool shell = mode[0] && (mode[1] == 's' || (mode[1] && mode[2] == 's'));

    POOL_MEM command(PM_FNAME);
    command.strcpy(program);
    char* words[max_words];
    int count;
    if (shell) {
        build_sh_argc_argv(command.c_str(), &count, words);
    } else {
        build_argc_argv(command.c_str(), &count, words, max_words);
    }
    if (count == 0) {
        static char nothing[] = "";
        words[0] = nothing; // a program that doesn't exist
        words[1] = nullptr;
    }

    Pipe input, output;
    if ((writes && !input.open()) || (reads && !output.open())) return nullptr;
    pid_t pid = fork();
    if (pid < 0) return nullptr;
    if (pid == 0) run_child(words, input.end(0), output.end(1));

    auto* bpipe = static_cast<BPIPE*>(bcalloc(1, sizeof(BPIPE)));
    if (reads) bpipe->rfd = fdopen(output.take(0), "r");
    if (writes) bpipe->wfd = fdopen(input.take(1), "w");
    bpipe->worker_pid = pid;
    bpipe->worker_stime = time(nullptr);
    bpipe->wait = wait;
    if (wait > 0) bpipe->timer_id = start_child_timer(nullptr, pid, static_cast<uint32_t>(wait));
    return bpipe;
}

static bool was_killed(const BPIPE* bpipe) {
    return bpipe->timer_id && __atomic_load_n(&bpipe->timer_id->killed, __ATOMIC_ACQUIRE);
}

bool write_input(BPIPE* bpipe, const char* bytes, size_t count) {
    if (fflush(bpipe->wfd) != 0) return false;
    pollfd writable{fileno(bpipe->wfd), POLLOUT, 0};
    while (count > 0) {
        if (was_killed(bpipe)) return false;
        if (poll(&writable, 1, 250) <= 0) continue;
        ssize_t written = write(writable.fd, bytes, std::min<size_t>(count, PIPE_BUF)); // so much never blocks now
        if (written < 0 && errno != EINTR) return false;
        if (written > 0) {
            bytes += written;
            count -= static_cast<size_t>(written);
        }
    }
    return true;
}

// --- Ending ---------------------------------------------------------------------------------------------------------

bool close_wpipe(BPIPE* bpipe) {
    bool written = !bpipe->wfd || fclose(bpipe->wfd) == 0;
    bpipe->wfd = nullptr;
    return written;
}

// Sees whether the child has ended, without taking its status: until that is done its number belongs to nobody else, so
// that its timer can't hit a stranger. 0, an error number, or EAGAIN while it runs.
static int wait_for_end(pid_t pid, int options) {
    siginfo_t info;
    int status;
    do {
        info.si_pid = 0;
        status = waitid(P_PID, static_cast<id_t>(pid), &info, WEXITED | WNOWAIT | options);
    } while (status != 0 && errno == EINTR);
    return status != 0 ? errno : info.si_pid == 0 ? EAGAIN : 0;
}

static int take_status(pid_t pid) {
    int status;
    pid_t ended;
    do {
        ended = waitpid(pid, &status, 0);
    } while (ended < 0 && errno == EINTR);
    if (ended < 0) return errno;
    DMSG(800, "Got break wpid=%d status=%d ERR=%s\n", ended, status, "none");
    if (WIFSIGNALED(status)) {
        DMSG(800, "Child died from signal %d\n", WTERMSIG(status));
        return WTERMSIG(status) | b_errno_signal;
    }
    if (WEXITSTATUS(status) != 0) {
        DMSG(800, "Non-zero status %d returned from child.\n", WEXITSTATUS(status));
        return WEXITSTATUS(status) | b_errno_exit;
    }
    return 0;
}

// Waits until the child has ended, at most the given time. As wait_for_end.
static int wait_at_most(pid_t pid, int seconds) {
    int64 left = int64{seconds} * 1000;
    for (int64 pause = 5;; pause = std::min<int64>(2 * pause, 250)) {
        int error = wait_for_end(pid, WNOHANG);
        if (error != EAGAIN || left <= 0) return error;
        pause = std::min(pause, left);
        bmicrosleep(0, static_cast<int32_t>(pause * 1000));
        left -= pause;
    }
}

// Ends a child that nobody waits for any more, unless it may go on, and takes its status so that no dead process stays
// behind. On a thread of its own, which needs nothing of the daemon: that may be ending too.
static void abandon(pid_t pid, bool terminated, bool goes_on) {
    constexpr int grace = 5; // seconds, as a child timer gives
    if (!terminated && !goes_on) kill(pid, SIGTERM);
    try {
        std::thread([pid, goes_on] {
            if (!goes_on && wait_at_most(pid, grace) == EAGAIN) kill(pid, SIGKILL);
            take_status(pid);
        }).detach();
    } catch (const std::system_error&) { // no thread left
        if (!goes_on) kill(pid, SIGKILL);
    }
}

// Closes the end from which the child's output was read. A service that it has left running would die of its next line,
// and so would a child that goes on.
static void close_output(const BPIPE* bpipe) {
    pollfd pipe{fileno(bpipe->rfd), POLLIN, 0};
    if ((bpipe->has_ended || bpipe->goes_on) && poll(&pipe, 1, 0) >= 0 && !(pipe.revents & POLLHUP)) {
        const int fd = fcntl(pipe.fd, F_DUPFD_CLOEXEC, 3);
        try {
            std::thread([fd] {
                char dropped[4096];
                ssize_t count;
                while ((count = read(fd, dropped, sizeof(dropped))) > 0 || (count < 0 && errno == EINTR)) {
                }
                close(fd);
            }).detach();
        } catch (const std::system_error&) { // no thread left
            close(fd);
        }
    }
    fclose(bpipe->rfd);
}

int close_bpipe(BPIPE* bpipe) {
    if (bpipe->rfd) close_output(bpipe);
    close_wpipe(bpipe);
    pid_t pid = bpipe->worker_pid;
    const bool goes_on = bpipe->goes_on;
    DMSG(800, "Wait for %d opt=%d\n", pid, bpipe->wait > 0 || goes_on ? WNOHANG : 0);
    int status = bpipe->wait > 0 ? wait_at_most(pid, bpipe->wait) : wait_for_end(pid, goes_on ? WNOHANG : 0);
    bool terminated = was_killed(bpipe);
    stop_child_timer(bpipe->timer_id);
    bfree(bpipe);

    if (status == 0) {
        status = take_status(pid);
    } else if (status == EAGAIN) {
        abandon(pid, terminated, goes_on);
        status = ETIME;
    }
    DMSG(800, "returning stat=%d,%d\n", status & ~(b_errno_exit | b_errno_signal), status);
    return status;
}

// --- Running a program for its output -------------------------------------------------------------------------------

// Whether the child has ended. All that it has written lies in the pipe by then.
static bool has_ended(BPIPE* bpipe) {
    if (!bpipe->has_ended && wait_for_end(bpipe->worker_pid, WNOHANG) == 0) {
        bpipe->has_ended = true;
        if (ioctl(fileno(bpipe->rfd), FIONREAD, &bpipe->rest) != 0) bpipe->rest = 0;
    }
    return bpipe->has_ended;
}

// Waits for output, at most for a moment. 1: there is some, or the pipe's end; 0: not yet; -1: there won't be any.
static int wait_for_output(BPIPE* bpipe) {
    if (has_ended(bpipe)) return bpipe->rest > 0 ? 1 : -1;
    if (was_killed(bpipe)) return -1;
    pollfd readable{fileno(bpipe->rfd), POLLIN, 0};
    return poll(&readable, 1, 250) > 0 ? 1 : 0;
}

// Reads as much as there is, up to `room` bytes; waits for the first. 0 at the end.
static int read_some(BPIPE* bpipe, char* buffer, int room) {
    int ready;
    while ((ready = wait_for_output(bpipe)) == 0) {
    }
    if (ready < 0) return 0;
    if (bpipe->has_ended) room = std::min(room, bpipe->rest);
    ssize_t count;
    do {
        count = read(fileno(bpipe->rfd), buffer, static_cast<size_t>(room));
    } while (count < 0 && errno == EINTR);
    if (count < 0) return 0;
    bpipe->rest -= static_cast<int>(count);
    return static_cast<int>(count);
}

bool OutputLines::read_more() {
    do {
        if (is_over_()) {
            if (ends_child_) {
                kill(bpipe_->worker_pid, SIGTERM);
                bpipe_->wait = 1;
            } else {
                bpipe_->goes_on = true;
            }
            return false;
        }
    } while (wait_for_output(bpipe_) == 0);
    char buffer[4096];
    int count = read_some(bpipe_, buffer, sizeof(buffer));
    text_.append(buffer, static_cast<size_t>(count));
    return count > 0;
}

bool OutputLines::next(std::string& line) {
    for (size_t searched = 0;;) {
        if (after_cr_ && !text_.empty()) {
            if (text_[0] == '\n') text_.erase(0, 1);
            after_cr_ = false;
        }
        size_t end = text_.find_first_of("\r\n", searched);
        if (end != text_.npos) {
            after_cr_ = text_[end] == '\r';
            line.assign(text_, 0, end);
            text_.erase(0, end + 1);
            return true;
        }
        searched = text_.size();
        if (!read_more()) {
            line.swap(text_); // the last one may lack its end
            text_.clear();
            return !line.empty();
        }
    }
}

static void read_all(BPIPE* bpipe, POOL_MEM& output) {
    int length = 0;
    for (;;) {
        if (output.max_size() - length < 4096) output.check_size(2 * length + 8192);
        int count = read_some(bpipe, output.c_str() + length, output.max_size() - length - 1);
        if (count == 0) break;
        length += count;
    }
    output.c_str()[length] = 0;
}

std::string last_output(BPIPE* bpipe) {
    constexpr size_t most = 65536;
    std::string output;
    char part[4096];
    for (int count; (count = read_some(bpipe, part, sizeof(part))) > 0;) {
        output.append(part, std::min(static_cast<size_t>(count), most - output.size()));
    }
    return output;
}

void drop_output(BPIPE* bpipe) {
    last_output(bpipe);
}

// Reads one line of at most `limit` bytes.
static void read_line(BPIPE* bpipe, POOL_MEM& output, int limit) {
    char* text = output.check_size(limit + 1);
    int length = 0;
    text[0] = 0;
    while (length < limit && !strpbrk(text, "\r\n")) {
        int count = read_some(bpipe, text + length, limit - length);
        if (count == 0) break;
        length += count;
        text[length] = 0;
    }
}

// Turns CR LF and CR into line feeds, as every other reader of lines does.
static void unify_line_ends(char* text) {
    char* out = text;
    for (; *text; text++) {
        if (*text == '\r') {
            *out++ = '\n';
            text += text[1] == '\n';
        } else {
            *out++ = *text;
        }
    }
    *out = 0;
}

static int run(const char* program, int wait, POOLMEM*& result, bool first_line) {
    BPIPE* bpipe = open_bpipe(program, wait, "r");
    if (!bpipe) return ENOENT;
    POOL_MEM output(PM_MESSAGE);
    if (first_line) {
        read_line(bpipe, output, sizeof_pool_memory(result) - 2);
        drop_output(bpipe);
    } else {
        read_all(bpipe, output);
    }
    unify_line_ends(output.c_str());
    if (char* end = first_line ? strchr(output.c_str(), '\n') : nullptr) end[1] = 0;
    int killed = 0;
    if (was_killed(bpipe)) {
        DMSG(150, "Run program fgets killed=%d\n", 1);
        output.strcpy(timeout_text);
        killed = ETIME;
    }
    pm_strcpy(result, output.c_str());
    int status = close_bpipe(bpipe);
    DMSG(150, "Run program returning %d\n", status ? status : killed);
    return status ? status : killed;
}

int run_program(const char* program, int wait, POOLMEM*& result) {
    return run(program, wait, result, true);
}

int run_program_full_output(const char* program, int wait, POOLMEM*& result) {
    result[0] = 0;
    return run(program, wait, result, false);
}

bool run_script(const char* command) {
    if (!command) return false;
    // Not open_bpipe: a service that the command leaves running keeps its standard error, and would hold that pipe
    // open.
    if (FILE* output = popen(command, "re")) {
        char discarded[1024];
        while (fgets(discarded, sizeof(discarded), output)) {
        }
        pclose(output);
    }
    return true;
}
