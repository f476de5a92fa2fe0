// Message files that can't be redirected: see the header.
#include "lib/messages/msgfile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

static bool link_can_be_trusted(const char* path) {
    // lstat looks at the link itself; stat would give the owner of its target.
    struct stat link;
    return lstat(path, &link) == 0 && (link.st_uid == 0 || link.st_uid == geteuid());
}

static FILE* to_stream(int fd, const char* mode) {
    if (fd < 0) return nullptr;
    FILE* stream = fdopen(fd, mode);
    if (!stream) {
        // close may change errno, and the caller is to see why fdopen failed.
        int error = errno;
        close(fd);
        errno = error;
    }
    return stream;
}

FILE* open_message_file(const char* path, const char* mode, mode_t permissions) {
    int flags = O_CREAT | O_CLOEXEC | O_NONBLOCK | (strchr(mode, '+') ? O_RDWR : O_WRONLY) |
                (*mode == 'a' ? O_APPEND : O_TRUNC);
    // With O_NOFOLLOW a link as the last part of the path gives ELOOP; only then is its owner
    // looked at.
    int fd = open(path, flags | O_NOFOLLOW, permissions);
    if (fd < 0 && errno == ELOOP) {
        if (link_can_be_trusted(path)) {
            fd = open(path, flags, permissions);
        } else {
            // The lstat of the check may have changed errno.
            errno = ELOOP;
        }
    }
    if (fd >= 0) fcntl(fd, F_SETPIPE_SZ, 1 << 20); // as much as anybody may ask for; fails for all but pipes
    return to_stream(fd, mode);
}

FILE* create_private_file(const char* path) {
    // O_EXCL refuses a name that exists, even as a link, so the old entry has to go first.
    unlink(path);
    return to_stream(open(path, O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0600), "w+");
}
