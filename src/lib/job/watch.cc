// The watches' events, and who wakes them: the release of a job's record, and each new status.
#include "lib/job/watch.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <vector>

namespace {

std::mutex watches_mutex; // guards the list
// Never destroyed: threads may still end jobs while the process exits.
std::vector<int>& watches = *new std::vector<int>;
std::atomic<size_t> number; // of watches: without any, nobody who changes a status waits for a lock

} // namespace

JobWatch::JobWatch() : event_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (event_ < 0) return; // no descriptor is left: `wait` looks again and again
    std::lock_guard guard(watches_mutex);
    watches.push_back(event_);
    number.exchange(watches.size());
}

JobWatch::~JobWatch() {
    if (event_ < 0) return;
    {
        std::lock_guard guard(watches_mutex);
        std::erase(watches, event_);
        number = watches.size();
    }
    close(event_);
}

bool JobWatch::wait(int connection, int milliseconds) {
    constexpr int WITHOUT_EVENT = 200;
    if (event_ < 0 && (milliseconds < 0 || milliseconds > WITHOUT_EVENT)) milliseconds = WITHOUT_EVENT;
    pollfd sources[] = {{event_, POLLIN, 0}, {connection, POLLRDHUP, 0}};
    if (poll(sources, 2, milliseconds) <= 0) return true;
    eventfd_t count;
    if (sources[0].revents) eventfd_read(event_, &count);
    return sources[1].revents == 0;
}

void wake_job_watches() {
    // Both sides read and write the number in one step: so a new watch sees the change that came first, or is seen here.
    if (number.fetch_add(0) == 0) return;
    std::lock_guard guard(watches_mutex);
    for (int event : watches) eventfd_write(event, 1);
}
