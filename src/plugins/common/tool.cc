// Runs outside programs whose output or input is the data of a job.
#include "plugins/common/tool.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

extern char** environ;

namespace {

constexpr ssize_t ENOUGH = 1 << 15; // bytes for one read of data
constexpr useconds_t PAUSE = 1000;  // us, in which no program fills the pipe

std::vector<char*> pointers(const std::vector<std::string>& texts) {
    std::vector<char*> result;
    for (const std::string& text : texts) result.push_back(const_cast<char*>(text.c_str()));
    result.push_back(nullptr);
    return result;
}

// Starts one program. Descriptors of the daemon are closed in it: all but its own are close-on-exec, and the last range
// closes what isn't.
int spawn(pid_t* program, const std::vector<std::string>& arguments, char** environment, int input, int output,
          int errors) {
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, input, STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, output, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&actions, errors, STDERR_FILENO);
    posix_spawn_file_actions_addclosefrom_np(&actions, 3);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t defaults, none;
    sigfillset(&defaults);
    sigemptyset(&none);
    posix_spawnattr_setsigdefault(&attributes, &defaults);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setpgroup(&attributes, 0); // so that stop() reaches what it starts itself
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETPGROUP);
    int error =
        posix_spawnp(program, arguments[0].c_str(), &actions, &attributes, pointers(arguments).data(), environment);
    posix_spawn_file_actions_destroy(&actions);
    posix_spawnattr_destroy(&attributes);
    return error;
}

int result_of(int status) {
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// Descriptors that end with the scope; those at 0 to 2 would be in the way of a program's own.
struct Descriptors {
    std::vector<int> all;
    int add(int descriptor) {
        if (descriptor >= 0 && descriptor < 3) {
            int higher = fcntl(descriptor, F_DUPFD_CLOEXEC, 3);
            close(descriptor);
            descriptor = higher;
        }
        all.push_back(descriptor);
        return descriptor;
    }
    int release(int descriptor) {
        std::erase(all, descriptor);
        return descriptor;
    }
    ~Descriptors() {
        int saved = errno;
        for (int descriptor : all) {
            if (descriptor >= 0) close(descriptor);
        }
        errno = saved;
    }
};

bool make_pipe(Descriptors& descriptors, int (&ends)[2]) {
    if (pipe2(ends, O_CLOEXEC) != 0) return false;
    for (int& end : ends) end = descriptors.add(end);
    fcntl(ends[1], F_SETPIPE_SZ, Tool::PIPE_SIZE);
    return ends[0] >= 0 && ends[1] >= 0;
}

} // namespace

Tool::~Tool() {
    stop();
    finish();
}

bool Tool::start(const std::vector<std::vector<std::string>>& pipeline, Direction direction, const std::string& input,
                 const std::vector<std::string>& more_environment, int taken_output, int taken_errors) {
    Descriptors open;
    int outer[2], nothing = open.add(::open("/dev/null", O_RDWR | O_CLOEXEC));
    int errors = open.add(memfd_create("errors", MFD_CLOEXEC));
    if (nothing < 0 || errors < 0 || !make_pipe(open, outer)) return false;
    const int last_output = direction != WRITE ? outer[1] : taken_output >= 0 ? taken_output : nothing;
    int next_input = direction == WRITE ? outer[0] : nothing;
    if (direction != WRITE && !input.empty()) {
        int given[2];
        if (!make_pipe(open, given) ||
            write(given[1], input.data(), input.size()) != static_cast<ssize_t>(input.size()))
            return false;
        close(open.release(given[1]));
        next_input = given[0];
    }
    std::vector<char*> environment;
    for (char** variable = environ; *variable; variable++) environment.push_back(*variable);
    for (const std::string& variable : more_environment) environment.push_back(const_cast<char*>(variable.c_str()));
    environment.push_back(nullptr);

    const int error_output = direction == READ_ALL ? outer[1] : taken_errors >= 0 ? taken_errors : errors;
    std::vector<pid_t> started;
    int error = 0;
    for (size_t i = 0; i < pipeline.size() && error == 0; i++) {
        bool last = i + 1 == pipeline.size();
        int between[2] = {-1, -1};
        if (!last && !make_pipe(open, between)) error = errno;
        int output = !last ? between[1] : last_output;
        pid_t program;
        if (error == 0) error = spawn(&program, pipeline[i], environment.data(), next_input, output, error_output);
        if (error == 0) started.push_back(program);
        next_input = between[0];
    }
    std::lock_guard guard(mutex_);
    programs_ = started;
    if (error != 0 || stopped_) {
        for (pid_t program : started) kill(-program, SIGKILL);
        for (pid_t program : started) waitpid(program, nullptr, 0);
        programs_.clear();
        errno = error ? error : ECANCELED;
        return false;
    }
    reads_data_ = direction == READ;
    pipe_ = open.release(outer[direction == WRITE ? 1 : 0]);
    error_file_ = open.release(errors);
    return true;
}

ssize_t Tool::read(char* buffer, size_t size) {
    // A program may write a few KB at a time. A reader that always waits is woken by each, which costs the program more than
    // the data themselves.
    if (reads_data_ && last_count_ > 0 && last_count_ < ENOUGH) usleep(PAUSE);
    ssize_t count;
    while ((count = ::read(pipe_, buffer, size)) < 0 && errno == EINTR) {
        if (is_stopped()) return -1;
    }
    if (count == 0 && is_stopped()) {
        errno = ECANCELED;
        return -1;
    }
    last_count_ = count;
    return count;
}

bool Tool::write_all(const char* buffer, size_t size) {
    while (size > 0) {
        ssize_t count = ::write(pipe_, buffer, size);
        if (count < 0 && errno == EINTR && !is_stopped()) continue;
        if (count < 0) return false;
        buffer += count;
        size -= static_cast<size_t>(count);
    }
    return true;
}

void Tool::close_pipe() {
    if (pipe_ >= 0) close(pipe_);
    pipe_ = -1;
}

int Tool::finish() {
    close_pipe();
    std::vector<pid_t> programs;
    {
        std::lock_guard guard(mutex_);
        programs = programs_;
    }
    int result = programs.empty() ? -1 : 0;
    for (pid_t program : programs) {
        // Seen ended first and only then collected, so that stop() never hits a number that is somebody else's by now.
        siginfo_t info;
        while (waitid(P_PID, static_cast<id_t>(program), &info, WEXITED | WNOWAIT) != 0 && errno == EINTR) {
        }
        std::lock_guard guard(mutex_);
        int status = 0;
        waitpid(program, &status, 0);
        std::erase(programs_, program);
        if (result == 0) {
            result = result_of(status);
            signal_ = WIFSIGNALED(status) ? WTERMSIG(status) : 0;
        }
    }
    if (error_file_ >= 0) {
        const off_t length = lseek(error_file_, 0, SEEK_END), kept = std::min<off_t>(length, ALL_ERRORS);
        errors_.resize(static_cast<size_t>(kept));
        const ssize_t count = pread(error_file_, errors_.data(), errors_.size(), length - kept);
        errors_.resize(static_cast<size_t>(std::max<ssize_t>(count, 0)));
        close(error_file_);
        error_file_ = -1;
    }
    return result;
}

void Tool::stop() {
    std::lock_guard guard(mutex_);
    stopped_ = true;
    for (pid_t program : programs_) kill(-program, SIGKILL);
}

bool Tool::is_stopped() {
    std::lock_guard guard(mutex_);
    return stopped_;
}
