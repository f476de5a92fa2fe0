// A watched file, by the kernel's own notices.
#include "applog/file_watch.h"

#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>

bool FileWatch::quiet() const {
    int queue = queue_;
    int waiting = 0;
    return queue >= 0 && ioctl(queue, FIONREAD, &waiting) == 0 && waiting == 0;
}

void FileWatch::start_reading(const std::string& folder, const std::string& path) {
    int queue = queue_.exchange(-1); // others look at the file themselves meanwhile
    if (queue < 0) queue = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    char notices[4096];
    while (read(queue, notices, sizeof(notices)) > 0) {
    }
    // Both are watched anew each time: either may be another one by now. Writing to the folder's other files, the log
    // among them, is no notice.
    constexpr uint32_t comes_or_goes =
        IN_CREATE | IN_DELETE | IN_MOVED_TO | IN_MOVED_FROM | IN_DELETE_SELF | IN_MOVE_SELF;
    bool watched = inotify_add_watch(queue, folder.c_str(), comes_or_goes | IN_ONLYDIR) >= 0 &&
                   (inotify_add_watch(queue, path.c_str(), IN_MODIFY | IN_ATTRIB) >= 0 || errno == ENOENT);
    if (watched) {
        queue_ = queue;
    } else if (queue >= 0) {
        close(queue);
    }
}
