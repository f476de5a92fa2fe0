// Those who only pretend to be a job's file daemon, and one that comes too late. A failed login takes its time.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "scripted_mover.h"

using namespace sd_harness;
using testing::HasSubstr;
using testing::StartsWith;

// Whoever knows a job's name may call. None of this may touch the job.
TEST(Strangers, StrangersDontHarmAJob) {
    start_storage_daemon("Client Connect Wait = 2");
    DirectorLink director;
    std::string key = director.start_job(50, "wanted");
    std::vector<std::future<void>> strangers;
    auto call = [&](std::string hello, std::string secret) {
        strangers.push_back(std::async(std::launch::async, [hello, secret] {
            Link stranger;
            stranger.send(hello);
            EXPECT_FALSE(stranger.log_in(secret)) << hello;
        }));
    };
    call("Hello Dozuze SD: Start Job *System* 5\n", "");
    call("Hello Dozuze SD: Start Job  5\n", "");
    call("Hello Start Job \n", "");
    call("Hello Dozuze SD: Start Job nobody 5 3\n", key);
    call("Hello FD: Dozuze Storage calling Start Job wanted 3", "wrong");
    call("Hello Dozuze SD: Start Job wanted 5\n", "");
    call("Hello SD: Dozuze Director open1 calling 4\n", stored_password(""));
    call("Hello SD: Dozuze Director dir1 calling 4\n", "wrong");
    call(std::string(501, 'x'), "x");
    call("12345", "x");

    FileLink file("wanted", key);
    EXPECT_EQ(file.greeting, "3000 OK Hello 3\n");
    call("Hello Dozuze SD: Start Job wanted 5\n", key); // a second one, while the first is served
    strangers.back().get();
    EXPECT_THAT(file.ask("append open session\n"), StartsWith("3000 OK open"));
    EXPECT_THAT(file.ask("append close session 1\n"), StartsWith("3000 OK close"));
    file.close();
    EXPECT_THAT(director.end_line(), HasSubstr("JobStatus=84 "));
    for (auto& stranger : strangers) {
        if (stranger.valid()) stranger.get();
    }
    EXPECT_TRUE(daemon_is_idle());
}

TEST(Strangers, AFileDaemonThatDoesntComeEndsTheWait) {
    start_storage_daemon("Client Connect Wait = 2");
    DirectorLink director;
    std::string key = director.start_job(61, "alone");
    EXPECT_EQ(director.end_line(), "");
    EXPECT_EQ(director.lines.size(), 0u);
    FileLink late("alone", key);
    EXPECT_EQ(late.greeting, "");
}

// Otherwise somebody could stand between the two and carry the questions of one to the other.
TEST(Strangers, AJobWhoseClientIsCalledTakesNoCalls) {
    start_storage_daemon("Client Connect Wait = 2");
    DirectorLink director;
    std::string reply = director.ask(DirectorLink::job_line(62, "called"));
    const std::string key = reply.substr(reply.rfind('=') + 1, 39);
    Link early; // was asked for the key before the client was called, and answers late
    early.send("Hello Dozuze SD: Start Job called 5\n");
    EXPECT_EQ(early.socket->wait_data(60), 1);
    EXPECT_EQ(director.ask("client address=127.0.0.1 port=" + std::to_string(accept_one()) + " ssl=0\n"),
              "3000 OK client command\n");
    EXPECT_FALSE(early.log_in(key));
    EXPECT_EQ(FileLink("called", key).greeting, "");
    director.close();
    EXPECT_TRUE(daemon_is_idle());
}
