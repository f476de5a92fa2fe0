// Who may do what on a connection to the file daemon.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/fd_harness.h"

using testing::HasSubstr;
using testing::StartsWith;

// HeartbeatInterval matters little here; DisableCommand is given as a beginning, "sm_", and is
// expected to catch "sm_dump". The idle check after each test shows that refused connections leave
// nothing running.
class Connection : public testing::Test {
protected:
    static void SetUpTestSuite() { start_file_daemon("HeartbeatInterval = 1; DisableCommand = sm_"); }
    void TearDown() override { EXPECT_TRUE(daemon_is_idle()); }
};

TEST_F(Connection, TheFirstMessageDecides) {
    struct {
        std::string first, answer;
    } cases[] = {
        {"Ping and more", "2000 Ping OK\n"},
        {"Ping" + std::string(600, 'x'), "2000 Ping OK\n"},
        {"abcd", ""},
        {"Hello Director " + std::string(500, 'x'), ""},
        {"Master type=1 cmd=x", ""},
        {"status", ""},
    };
    // Each row gets a connection of its own, because whatever the first message was, the daemon
    // hangs up afterwards. What begins with "Ping" is answered first, however long it is; the
    // others get no text at all.
    for (const auto& row : cases) {
        auto peer = call_file_daemon();
        peer->send(row.first);
        EXPECT_EQ(peer->receive().text, row.answer) << row.first;
        EXPECT_EQ(peer->receive().signal, LOST) << row.first;
    }
}

TEST_F(Connection, AMonitorOnlyWatches) {
    Director monitor("monitor1", "watch");
    // A refusal leaves the monitor's connection open, so the next line can go over the same one.
    // In the test below, a disabled command closes it.
    for (const char* line :
         {"backup FileIndex=0\n", "cancel Job=x", "Master type=2 cmd=agenttype=F,msg=/", "fileset"}) {
        EXPECT_THAT(monitor.list(line), testing::ElementsAre(StartsWith("2997 Invalid command"))) << line;
    }
    EXPECT_THAT(monitor.list("status"), testing::Contains(HasSubstr("No Jobs running.")));
    EXPECT_EQ(monitor.ask("nonsense"), "2999 Invalid command\n");
    EXPECT_EQ(monitor.ask("status"), "");
}

TEST_F(Connection, ADisabledCommandEndsTheConversation) {
    Director director;
    EXPECT_THAT(director.list("sm_dump"), testing::ElementsAre("Command: \"sm_dump\" is disabled.\n"));
    EXPECT_EQ(director.peer->receive().signal, LOST);
}
