// Logins that fail, and are made slow on purpose; and who never says a word.
#include <future>

#include <gtest/gtest.h>

#include "support/fd_harness.h"

TEST(Login, OnlyTheRightPasswordLogsIn) {
    start_file_daemon();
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
    EXPECT_EQ(silent->receive().signal, LOST);
    EXPECT_TRUE(daemon_is_idle()); // failed logins are paid for one after the other
}
