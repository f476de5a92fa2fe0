// The watchdog and its timers.
#include "lib/core/timers.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <memory>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

#include <gtest/gtest.h>

#include "lib/core/memory.h"
#include "lib/job/jcr.h"
#include "lib/job/time_limits.h"

using Clock = std::chrono::steady_clock;
using std::chrono::duration;

static double since(Clock::time_point begin) {
    return duration<double>(Clock::now() - begin).count();
}

namespace {

struct Firing {
    Clock::time_point begin = Clock::now();
    std::atomic<double> after{0};
    watchdog_t* wd = new_watchdog();

    explicit Firing(int seconds) {
        wd->interval = seconds;
        wd->data = this;
        wd->callback = [](watchdog_t* wd) {
            auto* firing = static_cast<Firing*>(wd->data);
            firing->after = since(firing->begin);
        };
        register_watchdog(wd);
    }
    // A machine may be busy for a while, but a timer that was overlooked comes only with the next pass.
    void expect_in_time() {
        while (after == 0 && since(begin) < 20) usleep(1000);
        EXPECT_GE(after, 0.999); // the watchdog counts in microseconds
        EXPECT_LT(after, 10);
    }
    ~Firing() {
        EXPECT_TRUE(unregister_watchdog(wd));
        bfree(wd);
    }
};

// A child that ignores SIGTERM.
pid_t stubborn_child() {
    int ready[2];
    EXPECT_EQ(pipe(ready), 0);
    pid_t pid = fork();
    if (pid == 0) {
        signal(SIGTERM, SIG_IGN);
        EXPECT_EQ(write(ready[1], "", 1), 1);
        for (;;) pause();
    }
    char byte;
    EXPECT_EQ(read(ready[0], &byte, 1), 1);
    close(ready[0]);
    close(ready[1]);
    return pid;
}

} // namespace

TEST(timers, fire_on_time_whatever_the_watchdog_does_meanwhile) {
    start_watchdog();
    pid_t child = stubborn_child();
    auto begin = Clock::now();
    btimer_t* child_timer = start_child_timer(nullptr, child, 1);

    // Registered back to back: the thread may be busy, about to sleep or asleep.
    std::vector<std::unique_ptr<Firing>> many;
    for (int i = 0; i < 200; i++) many.push_back(std::make_unique<Firing>(1));
    for (auto& firing : many) firing->expect_in_time();
    many.clear();

    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child); // the last pass is long ago then
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL);
    EXPECT_GE(since(begin), 6);
    EXPECT_LT(since(begin), 20);
    Firing(1).expect_in_time();
    stop_child_timer(child_timer);
}

TEST(timers, interrupt_a_thread_until_they_are_stopped) {
    free_jcr(new_jcr<JCR>(nullptr)); // installs the handler of SIGUSR2
    auto begin = Clock::now();
    btimer_t* timer = start_thread_timer(nullptr, pthread_self(), 1);
    for (int i = 0; i < 2; i++) { // the first signal may come just before the system call
        EXPECT_EQ(usleep(60000000), -1);
        EXPECT_EQ(errno, EINTR);
    }
    EXPECT_GE(since(begin), 1);
    EXPECT_LT(since(begin), 50);
    stop_thread_timer(timer);
    EXPECT_EQ(start_bsock_timer(nullptr, 0), nullptr);
    stop_bsock_timer(nullptr);
}

TEST(timers, a_repeating_callback_may_register_and_stopping_frees_all) {
    static std::atomic<int> fired, destroyed;
    fired = destroyed = 0;
    watchdog_t* wd = new_watchdog();
    wd->one_shot = false;
    wd->interval = 1;
    wd->destructor = [](watchdog_t*) { destroyed++; };
    wd->callback = [](watchdog_t* wd) {
        EXPECT_TRUE(is_watchdog());
        if (++fired == 1) {
            watchdog_t* other = new_watchdog();
            other->interval = 1;
            other->destructor = wd->destructor;
            other->callback = [](watchdog_t*) { fired += 10; };
            register_watchdog(other);
        }
    };
    register_watchdog(wd);
    for (int i = 0; i < 20000 && fired < 11; i++) usleep(1000);
    EXPECT_FALSE(is_watchdog());
    EXPECT_EQ(stop_watchdog(), 0);
    EXPECT_GE(fired, 11);
    EXPECT_EQ(destroyed, 2);
}
