// Who gets into the director's port. A refusal takes its time, so all of them are tried at once.
#include <gmock/gmock.h>

#include <chrono>
#include <list>

#include "../job/job_fixture.h"
#include "console_peer.h"

namespace {

// The configured consoles cover a name with a space and an empty password. The first may only use
// version, which is the command the test sends after a login.
class Login : public JobTest {
protected:
    Login()
        : JobTest(R"(
Console { Name = "night shift"; Password = moon; Command ACL = version }
Console { Name = nobody; Password = "" }
)") {}
};

struct Try {
    const char* name;
    const char* password; // of this Console resource; null: the Director's; else as it stands
    bool let_in;
};

// The password is read from the loaded resource, so it has the form that the configuration parser
// gave it. Text that names no Console is returned as it stands.
std::string secret_of(const char* console) {
    auto* resource = reinterpret_cast<CONSOLE*>(GetResWithName(R_CONSOLE, console));
    return resource ? resource->password : console;
}

TEST_F(Login, OnlyWithThePasswordOfThatName) {
    // Names must match exactly, including case. The byte \1 takes the place of the space in a
    // name, since spaces separate the words of a hello: "night\1shift" finds the resource "night
    // shift", but "Night\1shift" doesn't.
    const Try tries[] = {
        {"*UserAgent*", nullptr, true},
        {"*UserAgent*", "night shift", false},
        {"*UserAgent*", "", false},
        {"*useragent*", nullptr, false},
        {"night\1shift", "night shift", true},
        {"night\1shift", nullptr, false},
        {"Night\1shift", "night shift", false},
        {"nobody", "", false},
        {"somebody", nullptr, false},
        {"backup1", nullptr, false},
    };
    std::list<std::thread> threads;
    // Each thread keeps a reference into tries, which outlives them because they are joined before
    // the test returns.
    for (const Try& one : tries) {
        threads.emplace_back([&one] {
            ConsolePeer console;
            std::string secret = one.password ? secret_of(one.password) : "";
            std::string reply = console.login(one.name, one.password ? secret.c_str() : nullptr);
            bool let_in = reply.find("1000 OK: 1 backup1 Version: 4.0 (2017-11-01)") != std::string::npos;
            EXPECT_EQ(let_in, one.let_in) << one.name << ": " << reply;
            if (one.let_in) {
                EXPECT_THAT(console.say("version"), testing::HasSubstr("backup1 Version"));
            } else {
                // A refused console sends the command all the same. Reading on to the end of the
                // connection catches an answer that comes late.
                console.socket->fsend("version");
                std::string rest;
                while (!rest.ends_with("<end>")) rest += console.receive();
                EXPECT_THAT(rest, testing::Not(testing::HasSubstr("Version"))) << one.name;
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
}

TEST_F(Login, WhatIsNoHelloGetsNoAnswer) {
    // It writes no lines of its own into the log. First, since few of an address are logged.
    static std::string told;
    // The callback is a plain function pointer, so the lambda can't capture anything and the text
    // has to be static.
    register_message_callback([](int, const char* text) { told += text; });
    ConsolePeer forger;
    forger.socket->fsend("Hello x\n24-Dec 11:00 backup1 JobId 7: Backup OK\n");
    EXPECT_EQ(forger.receive(), "<end>");
    forger.end();
    register_message_callback(nullptr);
    // The line break has to arrive as a backslash and an n. Otherwise the second half of the hello
    // would stand in the log as a line of its own.
    EXPECT_THAT(told, testing::HasSubstr("Got: Hello x\\n24-Dec"));

    // The parts add up to 6 + 127 + 10 = 143 bytes.
    std::string longest = "Hello " + std::string(127, 'x') + " calling 1";
    // The binary entry gives its length of 19 because it contains zero bytes, at the first of
    // which a plain literal would end.
    const std::string firsts[] = {
        "Hello x calling", // 15 bytes
        longest,           // 143
        "",
        "GET / HTTP/1.1\r\nHost: x\r\n\r\n",
        "Hello *UserAgent* calls 1",
        std::string("\x0D\x01\0\0\0\x15\x04\0\0\0\x1D\x01\0\0\x80\x08\x01\x12\0", 19),
        "Hello Director x calling 1",
    };
    for (const std::string& first : firsts) {
        ConsolePeer console;
        // Sending raw data with a size keeps the zero bytes and the empty message, and nothing is
        // taken for a format.
        console.socket->send_data(first.data(), static_cast<int32_t>(first.size()));
        EXPECT_EQ(console.receive(), "<end>") << first;
    }
    ConsolePeer signal;
    signal.socket->signal(BNET_HEARTBEAT);
    EXPECT_EQ(signal.receive(), "<end>");

    // This is the counterpart to the silence above: a hello of a known form gets a challenge, so
    // the others were turned away for what they said.
    ConsolePeer old; // a hello without a version
    old.socket->fsend("Hello *UserAgent* calling\n");
    EXPECT_THAT(old.receive(), testing::StartsWith("auth cram-md5"));
}

} // namespace
