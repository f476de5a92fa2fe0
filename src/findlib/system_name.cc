// Reaches files whose names are longer than a system call takes.
#include "findlib/system_name.h"

#include <cerrno>

#include <fcntl.h>
#include <unistd.h>

static constexpr size_t LONGEST = PATH_MAX - sizeof("/proc/self/fd/2147483647/");

void SystemName::shorten() {
    const char* rest = name_;
    while (strlen(rest) > LONGEST) {
        auto* slash = static_cast<const char*>(memrchr(rest, '/', LONGEST));
        if (!slash || slash == rest) return; // no system has such a name: the call tells
        short_name_.assign(rest, slash);
        int next = openat(folder_ < 0 ? AT_FDCWD : folder_, short_name_.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
        int error = errno;
        if (folder_ >= 0) close(folder_);
        folder_ = next;
        if (next < 0) {
            if (error == ENOENT) name_ = "";
            return;
        }
        rest = slash + strspn(slash, "/");
    }
    short_name_ = "/proc/self/fd/" + std::to_string(folder_) + "/" + rest;
    name_ = short_name_.c_str();
}

SystemName::~SystemName() {
    if (folder_ < 0) return;
    int error = errno;
    close(folder_);
    errno = error;
}
