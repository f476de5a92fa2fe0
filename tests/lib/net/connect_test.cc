// Outgoing connections with a source address of their own.
#include <arpa/inet.h>
#include <dlfcn.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <thread>

#include <gtest/gtest.h>

#include "lib/core/system.h"
#include "lib/core/timers.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"
#include "lib/net/socket.h"
#include "support/held_port.h"

// A host that has addresses of both families, and one with two addresses.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** found) {
    // This definition takes the place of the C library's in the whole test program. RTLD_NEXT
    // finds the one it hides, and the static keeps that lookup to a single time.
    static auto real = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    // The real function gets a numeric address of the family asked for, so no name server is
    // needed.
    if (host && strcmp(host, "both.test") == 0) host = hints->ai_family == AF_INET6 ? "::1" : "127.0.0.1";
    if (host && strcmp(host, "two.test") == 0) {
        addrinfo any = *hints;
        any.ai_family = AF_INET;
        return real(hints->ai_family == AF_INET6 ? "127.0.0.3" : "127.0.0.1", service, &any, found);
    }
    return real(host, service, hints, found);
}

TEST(connect, leaves_from_its_source_address_and_waits_for_a_peer_that_restarts) {
    const HeldPort port;
    int server = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
    setsockopt(server, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port.number));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    // Bound but not yet listening: until the thread below calls listen, the system refuses
    // connections to this port.
    ASSERT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);

    dlist* source = nullptr;
    init_default_addresses(&source, 0); // what a configuration without the item holds
    for (const char* expected : {"127.0.0.1", "127.0.0.2"}) {
        JCR* jcr = new_jcr<JCR>(nullptr);
        std::thread peer([&] {
            bmicrosleep(0, 300'000); // refused at first, unless it is the second round
            listen(server, 1);
        });
        BSOCK* client = new_bsock();
        client->set_source_address(source);
        // In the first round the peer listens only after 0.3 s, so success means that connect
        // tried again after a refusal. The host also has ::1, where this server isn't bound.
        EXPECT_TRUE(client->connect(jcr, 1, 60, 0, "peer", "both.test", nullptr, port.number, 1)) << expected;
        peer.join();
        sockaddr_in from{};
        socklen_t length = sizeof(from);
        // The connection is already complete in the queue, so accept returns at once. Only the
        // address it came from matters, and the new descriptor is closed straight away.
        close(accept(server, reinterpret_cast<sockaddr*>(&from), &length));
        EXPECT_STREQ(inet_ntoa(from.sin_addr), expected);
        client->destroy();
        // The refused attempts before the success must not count as errors of the job.
        EXPECT_EQ(jcr->JobErrors, 0u);
        free_jcr(jcr);

        auto* own = static_cast<IPADDR*>(source->first());
        in_addr second;
        inet_aton("127.0.0.2", &second);
        own->set_type(IPADDR::R_SINGLE);
        own->set_addr4(&second);
    }
    free_addresses(source);
    close(server);
}

// A firewall drops what goes to the first address: the second one mustn't wait until the system gives that up.
TEST(connect, goes_on_to_the_next_address_when_one_is_silent) {
    const HeldPort port;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port.number));
    int listeners[2], on = 1;
    const char* const hosts[] = {"127.0.0.3", "127.0.0.1"};
    for (int i = 0; i < 2; i++) {
        listeners[i] = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        setsockopt(listeners[i], SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
        inet_aton(hosts[i], &address.sin_addr);
        ASSERT_EQ(bind(listeners[i], reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
        ASSERT_EQ(listen(listeners[i], i), 0);
    }
    // Once its queue is full, the system doesn't answer for a listener any more.
    inet_aton(hosts[0], &address.sin_addr);
    int fill[4];
    for (int& fd : fill) {
        // Non-blocking, because those connections that find the queue full would otherwise hold up
        // the test itself.
        fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
        connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof(address));
    }

    BSOCK* client = new_bsock();
    const time_t start = time(nullptr);
    int fatal = 0;
    // This is a single call of open, without the repeated attempts of connect, so the move to the
    // second address has to happen inside it.
    EXPECT_TRUE(client->open(nullptr, "peer", "two.test", nullptr, port.number, 0, &fatal));
    // By default Linux repeats an unanswered request for about two minutes, so staying below 60 s
    // shows that open gave up the silent address by itself.
    EXPECT_LT(time(nullptr) - start, 60);
    char peer[INET_ADDRSTRLEN];
    EXPECT_EQ(client->get_peer(peer, sizeof(peer)), 0);
    EXPECT_STREQ(peer, "127.0.0.1");
    client->destroy();
    for (int fd : fill) close(fd);
    for (int fd : listeners) close(fd);
}

// A host that is switched off answers nothing; here it is a listener whose queue is full.
TEST(connect, tells_that_a_silent_host_has_timed_out) {
    int server = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof(address);
    auto* any = reinterpret_cast<sockaddr*>(&address);
    ASSERT_EQ(bind(server, any, length), 0);
    ASSERT_EQ(listen(server, 0), 0);
    // Port 0 was bound, so the system chose a free one; this reads it back for the connections
    // below.
    ASSERT_EQ(getsockname(server, any, &length), 0);
    int waiting[4];
    for (int& fd : waiting) {
        // As above, these fill the queue without blocking the test.
        fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
        connect(fd, any, length);
    }

    start_watchdog();
    JCR* jcr = new_jcr<JCR>(nullptr);
    BSOCK* client = new_bsock();
    testing::internal::CaptureStderr();
    EXPECT_FALSE(client->connect(jcr, 1, 2, 0, "peer", "127.0.0.1", nullptr, ntohs(address.sin_port), 1));
    client->destroy();
    free_jcr(jcr);
    // Taken only after the job is freed, so that anything printed on the way there is included.
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_NE(told.find("Connection timed out"), std::string::npos) << told;
    stop_watchdog();
    for (int fd : waiting) close(fd);
    close(server);
}
