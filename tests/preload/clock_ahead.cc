// Gives a daemon a clock of its own: CLOCK_AHEAD says by how many seconds it is ahead of the machine's ("-0.3": behind), or
// names a file ("/...") with that number. Its text may be written over while the daemon runs, but not get shorter. The times
// of files stay those of the machine, so for the daemon that reads and writes files this would be a lie.
#include <dlfcn.h>
#include <fcntl.h>
#include <pthread.h>
#include <semaphore.h>
#include <sys/mman.h>
#include <sys/time.h>
#include <unistd.h>

#include <cstdlib>
#include <ctime>

namespace {

constexpr long SECOND = 1'000'000'000;

const char* map_file(const char* name) {
    const int file = open(name, O_RDONLY | O_CLOEXEC);
    void* text = file < 0 ? MAP_FAILED : mmap(nullptr, 4096, PROT_READ, MAP_SHARED, file, 0);
    if (text == MAP_FAILED) abort();
    close(file);
    return static_cast<const char*>(text);
}

long ahead() { // in nanoseconds
    static const char* const setting = getenv("CLOCK_AHEAD");
    static const char* const text = setting && *setting == '/' ? map_file(setting) : setting;
    static const long value = text ? static_cast<long>(atof(text) * SECOND) : 0;
    return text == setting ? value : static_cast<long>(atof(text) * SECOND);
}

timespec later(timespec when, long by) {
    const long total = when.tv_nsec + by % SECOND + SECOND;
    return {when.tv_sec + by / SECOND + total / SECOND - 1, total % SECOND};
}

template<class Function>
Function* real(const char* name, const char* version = nullptr) {
    void* found = version ? dlvsym(RTLD_NEXT, name, version) : nullptr;
    return reinterpret_cast<Function*>(found ? found : dlsym(RTLD_NEXT, name));
}

// The waits take a time of the daemon's clock, or of the steady one, which counts from the machine's start.
timespec on_this_machine(const timespec* until) {
    constexpr time_t LONGEST_UPTIME = 1'000'000'000;
    return until->tv_sec > LONGEST_UPTIME ? later(*until, -ahead()) : *until;
}

} // namespace

extern "C" {

int clock_gettime(clockid_t clock, timespec* now) noexcept {
    static auto* next = real<int(clockid_t, timespec*)>("clock_gettime");
    const int result = next(clock, now);
    if (result == 0 && (clock == CLOCK_REALTIME || clock == CLOCK_REALTIME_COARSE)) *now = later(*now, ahead());
    return result;
}

int gettimeofday(timeval* now, void*) noexcept {
    timespec time;
    clock_gettime(CLOCK_REALTIME, &time);
    *now = {time.tv_sec, time.tv_nsec / 1000};
    return 0;
}

time_t time(time_t* now) noexcept {
    timespec time;
    clock_gettime(CLOCK_REALTIME_COARSE, &time);
    if (now) *now = time.tv_sec;
    return time.tv_sec;
}

int pthread_cond_timedwait(pthread_cond_t* condition, pthread_mutex_t* mutex, const timespec* until) {
    static auto* next =
        real<int(pthread_cond_t*, pthread_mutex_t*, const timespec*)>("pthread_cond_timedwait", "GLIBC_2.3.2");
    const timespec limit = on_this_machine(until);
    return next(condition, mutex, &limit);
}

int pthread_mutex_timedlock(pthread_mutex_t* mutex, const timespec* until) noexcept {
    static auto* next = real<int(pthread_mutex_t*, const timespec*)>("pthread_mutex_timedlock");
    const timespec limit = on_this_machine(until);
    return next(mutex, &limit);
}

int sem_timedwait(sem_t* semaphore, const timespec* until) {
    static auto* next = real<int(sem_t*, const timespec*)>("sem_timedwait");
    const timespec limit = on_this_machine(until);
    return next(semaphore, &limit);
}
}
