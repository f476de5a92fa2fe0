// Reads and writes the local end of a transfer.
#include "objstore/local_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

// Wraps one file descriptor for a transfer. A failed open or close puts the text of errno into the
// caller's status, while a failed write only returns false.
static void explain(const char* what, HttpStatus& status) {
    status.setErrorCode("LocalFile");
    status.setErrorMsg(std::string(what) + " local file failed: " + strerror(errno));
}

LocalFile::LocalFile(const std::string& path, int flags, HttpStatus& status)
    : fd_(open(path.c_str(), flags | O_CLOEXEC, 0666)) {
    if (fd_ < 0) explain("open", status);
}

LocalFile::~LocalFile() {
    if (fd_ >= 0) ::close(fd_);
}

int64_t LocalFile::size() const {
    struct stat now;
    return fstat(fd_, &now) == 0 ? now.st_size : 0;
}

void LocalFile::empty() {
    // Truncating doesn't move the file offset. Without the seek the next write would leave a gap
    // of zeros before it.
    if (ftruncate(fd_, 0) == 0) lseek(fd_, 0, SEEK_SET);
}

bool LocalFile::write(const char* data, size_t length) {
    while (length > 0) {
        // A write may take fewer bytes than offered; the loop goes on with the rest.
        ssize_t written = ::write(fd_, data, length);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return false;
        data += written;
        length -= static_cast<size_t>(written);
    }
    return true;
}

bool LocalFile::close(HttpStatus& status) {
    int result = ::close(fd_);
    // Keeps the destructor from closing the same number twice.
    fd_ = -1;
    if (result != 0) explain("close", status);
    return result == 0;
}
