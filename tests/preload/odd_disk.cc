// Disks as a restore may meet them. ODD_DISK names a folder: while there is a file "named" in it, no file can be written
// without a name, as on many file servers; while there is "stuck", no write to a large file comes to its end.
#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <string>

static bool is(const char* what) {
    const char* folder = getenv("ODD_DISK");
    return folder && access((std::string(folder) + "/" + what).c_str(), F_OK) == 0;
}

extern "C" int openat(int folder, const char* name, int flags, ...) {
    va_list arguments;
    va_start(arguments, flags);
    const mode_t mode = flags & (O_CREAT | O_TMPFILE) ? va_arg(arguments, mode_t) : 0;
    va_end(arguments);
    if ((flags & O_TMPFILE) == O_TMPFILE && is("named")) {
        errno = EOPNOTSUPP;
        return -1;
    }
    return static_cast<int>(syscall(SYS_openat, folder, name, flags, mode));
}

extern "C" ssize_t pwrite(int fd, const void* data, size_t length, off_t position) {
    while (is("stuck")) usleep(10'000);
    return syscall(SYS_pwrite64, fd, data, length, position);
}
