// One clock for several daemons, which jumps ahead: JUMPING_CLOCK names a file whose first eight bytes say by how many
// nanoseconds it is ahead of the machine's, or behind it when they are negative. The steady clock jumps with it, and a wait is over
// as soon as the clock has come to its end. The times of files stay those of the machine. CLOCK_AHEAD names such a file for a
// clock that somebody has set: the steady one goes on.
#include <dlfcn.h>
#include <fcntl.h>
#include <pthread.h>
#include <semaphore.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <ctime>

namespace {

constexpr int64_t SECOND = 1'000'000'000;
constexpr int64_t LONGEST_NAP = SECOND / 4; // then a wait looks at the clock again

const volatile int64_t* map_clock(const char* name) {
    const int file = name ? open(name, O_RDONLY | O_CLOEXEC) : -1;
    void* clock = file < 0 ? MAP_FAILED : mmap(nullptr, sizeof(int64_t), PROT_READ, MAP_SHARED, file, 0);
    if (clock == MAP_FAILED) abort();
    close(file);
    return static_cast<const volatile int64_t*>(clock);
}

bool is_wall(clockid_t clock) {
    return clock == CLOCK_REALTIME || clock == CLOCK_REALTIME_COARSE;
}

bool is_steady(clockid_t clock) {
    return clock == CLOCK_MONOTONIC || clock == CLOCK_MONOTONIC_COARSE || clock == CLOCK_BOOTTIME;
}

int64_t ahead(clockid_t clock) {
    static const char* const set_clock = getenv("CLOCK_AHEAD");
    static const volatile int64_t* const now = map_clock(set_clock ? set_clock : getenv("JUMPING_CLOCK"));
    static const int64_t at_first = *now; // a steady clock never shows less than the time since the machine's start
    return is_wall(clock) ? *now : is_steady(clock) && !set_clock ? *now - at_first : 0;
}

int64_t in_nanoseconds(const timespec& time) {
    return time.tv_sec * SECOND + time.tv_nsec;
}
timespec as_time(int64_t nanoseconds) {
    return {nanoseconds / SECOND, nanoseconds % SECOND};
}

int64_t now_on_machine(clockid_t clock) {
    timespec time;
    syscall(SYS_clock_gettime, clock, &time);
    return in_nanoseconds(time);
}

int64_t left_until(clockid_t clock, const timespec* end) {
    return std::max<int64_t>(in_nanoseconds(*end) - now_on_machine(clock) - ahead(clock), 0);
}

// Waits in naps. `wait` takes a time of the machine's clock, and returns ETIMEDOUT when that has come.
template<class Wait>
int wait_in_naps(clockid_t clock, const timespec* end, Wait wait) {
    for (;;) {
        const int64_t left = left_until(clock, end);
        const timespec nap_end = as_time(now_on_machine(clock) + std::min(left, LONGEST_NAP));
        const int result = wait(&nap_end);
        if (result != ETIMEDOUT || left <= LONGEST_NAP) return result;
    }
}

template<class Function>
Function* real(const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

} // namespace

extern "C" {

int clock_gettime(clockid_t clock, timespec* now) noexcept {
    const int result = static_cast<int>(syscall(SYS_clock_gettime, clock, now));
    if (result == 0) *now = as_time(in_nanoseconds(*now) + ahead(clock));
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

int pthread_cond_clockwait(pthread_cond_t* condition, pthread_mutex_t* mutex, clockid_t clock, const timespec* end) {
    static auto* next =
        real<int(pthread_cond_t*, pthread_mutex_t*, clockid_t, const timespec*)>("pthread_cond_clockwait");
    return wait_in_naps(clock, end, [&](const timespec* nap_end) { return next(condition, mutex, clock, nap_end); });
}

int pthread_cond_timedwait(pthread_cond_t* condition, pthread_mutex_t* mutex, const timespec* end) {
    return pthread_cond_clockwait(condition, mutex, CLOCK_REALTIME, end);
}

int pthread_mutex_timedlock(pthread_mutex_t* mutex, const timespec* end) noexcept {
    static auto* next = real<int(pthread_mutex_t*, const timespec*)>("pthread_mutex_timedlock");
    return wait_in_naps(CLOCK_REALTIME, end, [&](const timespec* nap_end) { return next(mutex, nap_end); });
}

int sem_clockwait(sem_t* semaphore, clockid_t clock, const timespec* end) {
    static auto* next = real<int(sem_t*, clockid_t, const timespec*)>("sem_clockwait");
    const int error = wait_in_naps(
        clock, end, [&](const timespec* nap_end) { return next(semaphore, clock, nap_end) == 0 ? 0 : errno; });
    if (error != 0) errno = error;
    return error == 0 ? 0 : -1;
}

int sem_timedwait(sem_t* semaphore, const timespec* end) {
    return sem_clockwait(semaphore, CLOCK_REALTIME, end);
}

int clock_nanosleep(clockid_t clock, int flags, const timespec* time, timespec* rest) {
    const timespec end =
        flags & TIMER_ABSTIME ? *time : as_time(now_on_machine(clock) + ahead(clock) + in_nanoseconds(*time));
    for (int64_t left; (left = left_until(clock, &end)) > 0;) {
        const timespec nap = as_time(std::min(left, LONGEST_NAP));
        if (syscall(SYS_nanosleep, &nap, nullptr) == 0) continue;
        if (rest && !(flags & TIMER_ABSTIME)) *rest = as_time(left_until(clock, &end));
        return errno;
    }
    return 0;
}

int nanosleep(const timespec* time, timespec* rest) {
    const int error = clock_nanosleep(CLOCK_MONOTONIC, 0, time, rest);
    if (error != 0) errno = error;
    return error == 0 ? 0 : -1;
}
}
