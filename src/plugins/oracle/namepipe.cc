// Opens, reads and writes the named pipes of backup pieces.
#include "plugins/oracle/namepipe.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <thread>

#include "plugins/common/daemon.h"

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr int PIPE_SIZE = 1 << 20; // fewer switches between the two sides

std::string path_of(const char* name) {
    return std::string("/tmp/") + name;
}

// Opens what is there if it is a pipe of one of the owners. -1 when it isn't, with errno.
int open_owned(const std::string& path, int flags, const std::vector<uid_t>& owners) {
    struct stat entry;
    if (lstat(path.c_str(), &entry) != 0) return -1;
    auto is_right = [&] { return S_ISFIFO(entry.st_mode) && std::ranges::count(owners, entry.st_uid) > 0; };
    errno = EACCES;
    if (!is_right()) return -1;
    int pipe = open(path.c_str(), flags | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC);
    if (pipe < 0 || (fstat(pipe, &entry) == 0 && is_right())) return pipe;
    close(pipe);
    errno = EACCES;
    return -1;
}

// Waits up to a second until the pipe is ready. A reader's one isn't before the first writer has come.
bool wait_for(int pipe, short events, int milliseconds = 1000) {
    pollfd entry = {pipe, events, 0};
    return poll(&entry, 1, milliseconds) > 0;
}

// After a read or write that couldn't be done: whether to try again. Once given up there is one last try, since the other
// side may have done all its work and gone since the one before.
bool may_try_again(int pipe, short events, const GivesUp& gives_up, bool& is_last) {
    if (is_last || (errno != EAGAIN && errno != EINTR)) return false;
    is_last = !(errno == EAGAIN && wait_for(pipe, events)) && gives_up();
    return true;
}

} // namespace

bool is_plain_name(const std::string& name) {
    return !name.empty() && name != "." && name != ".." && name.find('/') == std::string::npos;
}

void remove_namepipe(const char* name) {
    struct stat entry;
    std::string path = path_of(name);
    if (lstat(path.c_str(), &entry) == 0 && S_ISFIFO(entry.st_mode)) unlink(path.c_str());
}

// --- The plug-in's side -------------------------------------------------------------------------------------------------

int connect_namepipe(const char* name, int waitsecs, int flags, const std::vector<uid_t>& owners,
                     const GivesUp& gives_up) {
    if (!name || !is_plain_name(name)) {
        PLUGIN_LOG(PL_ERROR, "failed for parameter.");
        return -1;
    }
    PLUGIN_LOG(PL_DEBUG, "connect_namepipe. pipename = %s. waitsecs=%d.", name, waitsecs);
    const std::string path = path_of(name);
    const auto deadline = Clock::now() + std::chrono::seconds(waitsecs);
    int pipe = -1;
    // The media library makes the pipe right after it has announced it, and nothing tells when: the pauses grow from short
    // ones. A pipe that nobody reads yet (ENXIO) can't be opened for writing.
    for (auto pause = 1ms; (pipe = open_owned(path, flags, owners)) < 0; pause = std::min(2 * pause, 200ms)) {
        if (errno != ENOENT && errno != ENXIO && errno != EINTR) {
            PLUGIN_LOG(PL_ERROR, "open pipe failed. errno=%d.", errno);
            return -3;
        }
        if (gives_up()) return -4;
        if (Clock::now() >= deadline) {
            PLUGIN_LOG(PL_ERROR, "failed for time out.");
            return -2;
        }
        std::this_thread::sleep_for(pause);
    }
    fcntl(pipe, F_SETPIPE_SZ, PIPE_SIZE);
    while (flags == O_RDONLY && !wait_for(pipe, POLLIN)) {
        if (!gives_up() || wait_for(pipe, POLLIN, 0)) continue;
        close(pipe);
        return -4;
    }
    return pipe;
}

int oraso_read_namepipe(int pipe, char* buffer, int size, const GivesUp& gives_up) {
    if (pipe < 0 || !buffer || size <= 0) return -1;
    ssize_t count;
    bool is_last = false;
    while ((count = read(pipe, buffer, static_cast<size_t>(size))) < 0) {
        if (!may_try_again(pipe, POLLIN, gives_up, is_last)) return is_last ? -4 : -2;
    }
    return static_cast<int>(count);
}

int oraso_write_namepipe(int pipe, const char* buffer, int length, const GivesUp& gives_up) {
    if (pipe < 0 || !buffer || length <= 0) {
        PLUGIN_LOG(PL_ERROR, "failed for parameter.");
        return -1;
    }
    bool is_last = false;
    for (int done = 0; done < length;) {
        ssize_t count = write(pipe, buffer + done, static_cast<size_t>(length - done));
        if (count >= 0) {
            done += static_cast<int>(count);
        } else if (!may_try_again(pipe, POLLOUT, gives_up, is_last)) {
            return is_last ? -4 : -2;
        }
    }
    return length;
}

int close_namepipe(int pipe) {
    if (close(pipe) != 0 && errno != EINTR) PLUGIN_LOG(PL_ERROR, "close pipe failed. errno=%d.", errno);
    return 0;
}

// --- The media library's side -------------------------------------------------------------------------------------------

int create_namepipe(const char* name) {
    if (!name || !is_plain_name(name)) {
        PLUGIN_LOG(PL_ERROR, "failed for parameter.");
        return -1;
    }
    const std::string path = path_of(name);
    if (mkfifo(path.c_str(), 0600) != 0) {
        bool exists = errno == EEXIST;
        PLUGIN_LOG(PL_ERROR, "%s", exists ? "failed for pipename is exist." : "failed for mkfifo.");
        return exists ? -3 : -2;
    }
    int pipe;
    while ((pipe = open(path.c_str(), O_WRONLY | O_CLOEXEC)) < 0 && errno == EINTR) {
    }
    if (pipe >= 0) return pipe;
    PLUGIN_LOG(PL_ERROR, "open pipe failed. errno=%d.", errno);
    return -4;
}

int orasbt_write_namepipe(int pipe, const char* buffer, int length) {
    int done = 0;
    while (done < length) {
        ssize_t count = write(pipe, buffer + done, static_cast<size_t>(std::min(length - done, PIPE_CHUNK)));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) break;
        done += static_cast<int>(count);
    }
    return done;
}

int orasbt_read_namepipe(int pipe, char* buffer, int length) {
    int done = 0;
    while (done < length) {
        ssize_t count = read(pipe, buffer + done, static_cast<size_t>(std::min(length - done, PIPE_CHUNK)));
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        done += static_cast<int>(count);
    }
    return done;
}
