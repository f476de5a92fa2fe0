// Logins that fail, and are made slow on purpose; and who never says a word.
#include <future>
#include <thread>

#include <gtest/gtest.h>

#include "filed/filed.h"
#include "support/fd_harness.h"

TEST(Login, OnlyTheRightPasswordLogsIn) {
    start_file_daemon();
    auto mistaken = call_file_daemon();
    mistaken->send("Hello FD: Dozuze Storage calling Start Job nobody.1 3\n");
    auto silent = call_file_daemon(); // may keep a worker for half a minute
    auto login = [](const char* name, const char* password) {
        return std::async(std::launch::async, [=] { return Director(name, password).greeting; });
    };
    auto right = login("dir1", "secret");
    auto wrong = login("dir1", "Secret");
    auto empty = login("open1", "");
    EXPECT_EQ(right.get(), "2000 OK Hello 5\n");
    EXPECT_EQ(wrong.get(), "");
    EXPECT_EQ(empty.get(), "");
    EXPECT_EQ(mistaken->receive().signal, LOST);
    EXPECT_EQ(silent->receive().signal, LOST);
    EXPECT_TRUE(daemon_is_idle()); // failed logins are paid for one after the other
}

// Whoever knows a job's name may call as its storage daemon.
TEST(Login, StrangersDontKeepTheStorageDaemonOutThatCalls) {
    start_file_daemon();
    Director director;
    director.set_up_job(7, "called.1");
    auto wait_for_callers = [](int count) {
        JcrRef job(get_jcr_by_full_name("called.1"));
        while (!fd(job.get())->callers[count - 1]) std::this_thread::yield();
    };
    auto storage = std::async(std::launch::async, [] { return StorageDaemon::call("called.1"); });
    wait_for_callers(1);
    auto silent = call_file_daemon();
    silent->send("Hello FD: Dozuze Storage calling Start Job called.1 3\n");
    wait_for_callers(2);
    auto stranger = std::async(std::launch::async, [] { return StorageDaemon::call("called.1", "wrong"); });
    wait_for_callers(3);
    EXPECT_EQ(director.ask("storage address=x port=0 ssl=0"), "2000 OK storage\n");
    EXPECT_TRUE(storage.get());
    EXPECT_FALSE(stranger.get());
    EXPECT_TRUE(director.has_message("doesn't know its key"));
    EXPECT_FALSE(JcrRef(get_jcr_by_full_name("called.1"))->is_job_canceled());
    director.peer->close();
}
