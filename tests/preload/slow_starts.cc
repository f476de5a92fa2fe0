// Whenever a daemon locks a file another program is being started, as on a busy host: until that begins it has the file, too, and
// keeps it open for a moment.
#undef _FILE_OFFSET_BITS // it would make fcntl and fcntl64 one name
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdarg>

static void start_slowly(int file) {
    const pid_t child = fork();
    if (child > 0) waitpid(child, nullptr, 0);
    if (child != 0) return;
    if (fork() != 0) _exit(0); // so that nobody has to wait for the other one
    for (int other = 0; other < 1024; other++) {
        if (other != file) close(other);
    }
    sleep(1);
    _exit(0);
}

extern "C" int fcntl64(int fd, int command, ...) {
    static auto* next = reinterpret_cast<int (*)(int, int, ...)>(dlsym(RTLD_NEXT, "fcntl64"));
    va_list arguments;
    va_start(arguments, command);
    void* argument = va_arg(arguments, void*);
    va_end(arguments);
    const int result = next(fd, command, argument);
    if (command == F_OFD_SETLK && result == 0 && static_cast<flock*>(argument)->l_type == F_WRLCK) start_slowly(fd);
    return result;
}
