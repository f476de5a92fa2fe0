// The mutual login of two daemons.
#include "lib/net/login.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <cstring>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "lib/messages/report.h"
#include "lib/net/socket.h"

// Every debug line and message of the exchange, to look for secrets in them.
static std::mutex lines_mutex;
static std::string lines;
// Formats before taking the lock, so the threads of the exchanges hold each other up only while
// appending. Text beyond the buffer is cut.
static void collect(const char* format, va_list arguments) {
    char text[2000];
    bvsnprintf(text, sizeof(text), format, arguments);
    std::lock_guard lock(lines_mutex);
    lines += text;
}
// Defined here so that the debug lines of the login code end up in `lines`. The level is ignored:
// whatever gets as far as this call is kept.
void d_msg_unchecked(const char*, int, int64, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    collect(format, arguments);
    va_end(arguments);
}
// The same for job messages, since a secret could leak through either way.
void qmsg_unchecked(JCR*, int, utime_t, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    collect(format, arguments);
    va_end(arguments);
}

namespace {

// Runs one thread on each end of a connection.
void talk(const std::function<void(BSOCK*)>& one, const std::function<void(BSOCK*)>& two) {
    // `one` runs in the calling thread and `two` in a new one. Both sockets stay open until both
    // functions have returned, so a side that returns early leaves the other waiting rather than
    // showing it the end of the connection.
    int ends[2];
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, ends));
    BSOCK* first = init_bsock(nullptr, ends[0], "client", "host", 1, nullptr);
    BSOCK* second = init_bsock(nullptr, ends[1], "server", "host", 1, nullptr);
    std::thread other([&] { two(second); });
    one(first);
    other.join();
    first->destroy();
    second->destroy();
}

// Gives the 16-byte digest as 32 lower-case hex digits, the form in which the vectors are written.
std::string hmac(const std::string& text, const std::string& key) {
    uint8_t digest[16];
    hmac_md5(reinterpret_cast<const uint8_t*>(text.data()), static_cast<int>(text.size()),
             reinterpret_cast<const uint8_t*>(key.data()), static_cast<int>(key.size()), digest);
    char hex[33];
    // Each call writes two digits and a zero, and the next one overwrites that zero; the last zero
    // lands in hex[32].
    for (int i = 0; i < 16; i++) snprintf(hex + 2 * i, 3, "%02x", digest[i]);
    return hex;
}

// The 80-byte key is longer than the 64-byte block of MD5, so HMAC has to hash the key first.
TEST(Hmac, PublishedVectorsAndLongKeys) {
    EXPECT_EQ("9294727a3638bb1c13f48ef8158bfc9d", hmac("Hi There", std::string(16, '\x0b')));
    EXPECT_EQ("750c783e6ab0b503eaa86e310a5db738", hmac("what do ya want for nothing?", "Jefe"));
    EXPECT_EQ("56be34521d144c88dbb8c733f0e8b3f6", hmac(std::string(50, '\xDD'), std::string(16, '\xAA')));
    EXPECT_EQ("6b1ab7fe4bd7bf8f0b62e6ce61b9d0cd",
              hmac("Test Using Larger Than Block-Size Key - Hash Key First", std::string(80, '\xAA')));
}

// The refusals take 5 s each, so all exchanges run side by side.
TEST(Login, WhoGetsInAndWhoDoesNot) {
    // Set before any thread starts and put back after all have ended. The high level lets detailed
    // debug lines through to be searched as well.
    debug_level = 1000;
    // One byte longer than the MD5 block, the shortest key that has to be hashed first.
    const std::string key65(65, 'k');
    struct Case {
        const char *challenger, *responder;
        int compatible;
        bool ok;
    };
    // Equal secrets are not enough: an empty or a null one on both sides is refused too.
    const Case cases[] = {
        {"topsecretvalue", "topsecretvalue", 0, true},
        {"topsecretvalue", "topsecretvalue", 1, true}, // the older form is always accepted
        {key65.c_str(), key65.c_str(), 0, true},
        {"topsecretvalue", "othersecret", 1, false},
        {"topsecretvalue", "", 0, false},
        {"", "", 0, false},
        {nullptr, nullptr, 0, false},
    };
    std::vector<std::thread> exchanges;
    for (const Case& c : cases) {
        // The case is copied, pointers included. The strings behind them, key65 among them,
        // outlive the threads, as all are joined before the test returns.
        exchanges.emplace_back([c] {
            talk(
                [c](BSOCK* s) {
                    EXPECT_EQ(c.ok, cram_md5_challenge(s, c.challenger, TLS_NEED_REQUIRED, c.compatible));
                },
                [c](BSOCK* s) {
                    // Starting from -1 shows that both values are set even when the login fails.
                    // The challenger's TLS need travels with the challenge, before anything is
                    // decided.
                    int need = -1, compatible = -1;
                    EXPECT_EQ(c.ok, cram_md5_respond(s, c.responder, &need, &compatible));
                    EXPECT_EQ(TLS_NEED_REQUIRED, need);
                    EXPECT_EQ(0, compatible);
                });
        });
    }

    exchanges.emplace_back([] { // an answer that was right once
        std::string answer;
        talk([](BSOCK* s) { EXPECT_TRUE(cram_md5_challenge(s, "topsecretvalue", 0, 0)); },
             [&answer](BSOCK* s) {
                 // Somebody in the middle passes the challenge on to one who knows the secret, and keeps the answer.
                 ASSERT_GT(s->recv(), 0);
                 const std::string challenge = s->msg;
                 // An exchange inside the exchange: the outer challenge stays unanswered while the
                 // one who knows the secret works out the answer to it.
                 talk(
                     [&](BSOCK* inner) {
                         inner->fsend("%s", challenge.c_str());
                         // A digest of 16 bytes makes 22 base64 characters without padding, and
                         // the message is one byte longer. All 23 are kept and passed on
                         // unchanged.
                         ASSERT_EQ(23, inner->recv());
                         answer.assign(inner->msg, 23);
                         // Nobody runs cram_md5_challenge at this end, so the verdict that the
                         // responder waits for is sent by hand.
                         inner->fsend("1000 OK auth\n");
                     },
                     [](BSOCK* inner) {
                         int need, compatible;
                         EXPECT_TRUE(cram_md5_respond(inner, "topsecretvalue", &need, &compatible));
                     });
                 s->send_data(answer.data(), 23);
                 EXPECT_GT(s->recv(), 0);
             });
        // The second login makes a new challenge, so the answer that was accepted a moment ago
        // must no longer fit.
        talk([](BSOCK* s) { EXPECT_FALSE(cram_md5_challenge(s, "topsecretvalue", 0, 0)); },
             [&answer](BSOCK* s) {
                 ASSERT_GT(s->recv(), 0);
                 s->send_data(answer.data(), 23);
                 EXPECT_GT(s->recv(), 0);
                 EXPECT_STREQ("1999 Authorization failed.\n", s->msg);
             });
    });

    exchanges.emplace_back([] { // standard base64, when the challenger asks for it
        talk(
            [](BSOCK* s) {
                // A challenge written by hand: the `c` after md5 asks for standard base64 and
                // comes back as compatible = 1, while ssl=1 comes back as the TLS need.
                s->fsend("auth cram-md5c <1.2@host> ssl=1\n");
                EXPECT_EQ(23, s->recv());
                s->fsend("1000 OK auth\n");
            },
            [](BSOCK* s) {
                int need = 0, compatible = 0;
                EXPECT_TRUE(cram_md5_respond(s, "topsecretvalue", &need, &compatible));
                EXPECT_EQ(1, need);
                EXPECT_EQ(1, compatible);
            });
    });

    exchanges.emplace_back([] { // a stranger whom this program calls twice, and who knows no secret
        // Shared by the challenge and the response of this program. The responder knows the secret
        // and must still refuse, because the challenge it gets is one that its own side has open.
        // Otherwise it would hand out the very answer its own side is waiting for.
        OpenChallenges own;
        talk([&own](BSOCK* s) { EXPECT_FALSE(cram_md5_challenge(s, "topsecretvalue", 0, 0, &own)); },
             [&own](BSOCK* s) {
                 ASSERT_GT(s->recv(), 0);
                 const std::string challenge = s->msg;
                 talk(
                     [&](BSOCK* inner) {
                         inner->fsend("%s", challenge.c_str());
                         EXPECT_GT(inner->recv(), 0);
                         EXPECT_STREQ("1999 Authorization failed.\n", inner->msg);
                         // The refusal is passed on as the reply to the outer challenge, which
                         // lets that side finish, with a failure.
                         s->fsend("%s", inner->msg);
                     },
                     [&own](BSOCK* inner) {
                         int need, compatible;
                         EXPECT_FALSE(cram_md5_respond(inner, "topsecretvalue", &need, &compatible, &own));
                     });
             });
    });

    // The second message is 14 + 486 = 500 bytes long and gets no reply at all, while the short
    // one that is no challenge is refused in words.
    const struct {
        std::string message;
        const char* reply; // null: none
    } broken[] = {{"hello", "1999 Authorization failed.\n"}, {"auth cram-md5 " + std::string(486, 'x'), nullptr}};
    for (const auto& c : broken) {
        exchanges.emplace_back([c] {
            talk(
                [&c](BSOCK* s) {
                    s->send_data(c.message.data(), static_cast<int32_t>(c.message.size()));
                    // An expected reply gets up to 60 s, as refusals are slow; where none is
                    // expected, 2 s of silence count as proof.
                    EXPECT_EQ(c.reply ? 1 : 0, s->wait_data(c.reply ? 60 : 2));
                    if (c.reply) {
                        EXPECT_GT(s->recv(), 0);
                        EXPECT_STREQ(c.reply, s->msg);
                    }
                },
                [](BSOCK* s) {
                    int need, compatible;
                    EXPECT_FALSE(cram_md5_respond(s, "topsecretvalue", &need, &compatible));
                });
        });
    }
    // From here on no thread appends to `lines`, so the searches below need no lock.
    for (std::thread& exchange : exchanges) exchange.join();
    debug_level = 0;

    // Shows that output was really collected; without it the two searches for secrets would also
    // succeed on an empty text.
    EXPECT_NE(std::string::npos, lines.find("Authenticate NOT OK"));
    EXPECT_EQ(std::string::npos, lines.find("topsecretvalue"));
    EXPECT_EQ(std::string::npos, lines.find(key65));
}

} // namespace
