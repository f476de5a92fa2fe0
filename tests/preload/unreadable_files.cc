// Keeps a program from reading some files, without any change to the files themselves, as a lock or a bad disk does.
// UNREADABLE_FILES names a folder. A file in it whose name is an inode number stands for that inode: when it is empty,
// opening fails; else it holds the number of bytes that can be read before the error.
#undef _FILE_OFFSET_BITS // it would make open and open64 one name; a daemon may use either
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

namespace {

constexpr long ALL = -1, NOTHING = 0;

// How much of an open file can be read.
long readable_bytes(int fd) {
    static const char* folder = getenv("UNREADABLE_FILES");
    struct stat status;
    if (!folder || fd < 0 || fstat(fd, &status) != 0 || !S_ISREG(status.st_mode)) return ALL;
    char name[4096];
    snprintf(name, sizeof(name), "%s/%lu", folder, static_cast<unsigned long>(status.st_ino));
    struct stat mark;
    if (stat(name, &mark) != 0) return ALL;
    long bytes = NOTHING;
    if (FILE* file = fopen(name, "re")) {
        if (fscanf(file, "%ld", &bytes) != 1) bytes = NOTHING;
        fclose(file);
    }
    return bytes;
}

int open_it(int folder, const char* name, int flags, mode_t mode) {
    static auto* next = reinterpret_cast<int (*)(int, const char*, int, ...)>(dlsym(RTLD_NEXT, "openat"));
    const int fd = next(folder, name, flags, mode);
    if ((flags & O_ACCMODE) != O_RDONLY || readable_bytes(fd) != NOTHING) return fd;
    close(fd);
    errno = EBUSY;
    return -1;
}

mode_t mode_of(int flags, va_list arguments) {
    return flags & (O_CREAT | O_TMPFILE) ? va_arg(arguments, mode_t) : 0;
}

} // namespace

extern "C" {

#define OPEN(NAME)                                                                                                     \
    int NAME(const char* name, int flags, ...) {                                                                       \
        va_list arguments;                                                                                             \
        va_start(arguments, flags);                                                                                    \
        const mode_t mode = mode_of(flags, arguments);                                                                 \
        va_end(arguments);                                                                                             \
        return open_it(AT_FDCWD, name, flags, mode);                                                                   \
    }
#define OPENAT(NAME)                                                                                                   \
    int NAME(int folder, const char* name, int flags, ...) {                                                           \
        va_list arguments;                                                                                             \
        va_start(arguments, flags);                                                                                    \
        const mode_t mode = mode_of(flags, arguments);                                                                 \
        va_end(arguments);                                                                                             \
        return open_it(folder, name, flags, mode);                                                                     \
    }
OPEN(open)
OPEN(open64)
OPENAT(openat)
OPENAT(openat64)

ssize_t read(int fd, void* buffer, size_t size) {
    static auto* next = reinterpret_cast<ssize_t (*)(int, void*, size_t)>(dlsym(RTLD_NEXT, "read"));
    const long readable = readable_bytes(fd);
    if (readable == ALL) return next(fd, buffer, size);
    const long left = readable - lseek(fd, 0, SEEK_CUR);
    if (left > 0) return next(fd, buffer, std::min(size, static_cast<size_t>(left)));
    errno = EIO;
    return -1;
}
}
