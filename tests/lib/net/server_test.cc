// The listening server, and connections to it.
#include "lib/net/server.h"

#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "lib/net/address.h"
#include "lib/net/socket.h"
#include "support/held_port.h"

namespace {

constexpr int PATIENCE = 15 * 60; // seconds that the system waits for an answer to data on an open connection

// If the option can't be read the value stays 0, which fails the lower bounds checked below
// instead of passing unnoticed.
int option(int fd, int name) {
    int value = 0;
    socklen_t length = sizeof(value);
    getsockopt(fd, IPPROTO_TCP, name, &value, &length);
    return value;
}

// Written by the threads that serve connections and read by the test.
std::atomic<int> served, seconds_until_a_silent_host_is_gone;

// Serves one connection until its client closes it, then destroys the socket, which is its own to
// release. Each reply begins with the client's address as the server sees it.
void* echo(void* argument) {
    auto* socket = static_cast<BSOCK*>(argument);
    const int fd = socket->m_fd;
    // A dead peer is noticed after the idle time plus all unanswered probes: 600 s idle and 5
    // probes 60 s apart would give 900 s.
    seconds_until_a_silent_host_is_gone =
        option(fd, TCP_KEEPIDLE) + option(fd, TCP_KEEPINTVL) * option(fd, TCP_KEEPCNT);
    while (socket->recv() > 0) socket->fsend("%s %s", socket->host(), socket->msg);
    socket->destroy();
    served++;
    return nullptr;
}

// One test, since a process whose server was stopped serves no more.
TEST(Server, ServesAllAddressesAndManyClientsUntilItIsStopped) {
    const HeldPort held;
    const int port = held.number;
    const char* error = nullptr;
    dlist* addresses = bnet_host2ipaddrs("", 0, &error); // any IPv4, any IPv6
    // A copy of the first address. Binding the same address and port twice would fail, so the
    // server has to drop it; the list size of 2 at the end shows that it did.
    addresses->append(new IPADDR(*static_cast<IPADDR*>(addresses->first())));
    for (IPADDR* address : items_of<IPADDR>(addresses)) address->set_port_net(htons(static_cast<uint16_t>(port)));
    rlimit usual{};
    getrlimit(RLIMIT_NOFILE, &usual);
    // The 1000 clients below live in the same process as the server, so their ends alone nearly
    // use up this limit. The change holds for the rest of the process.
    usual.rlim_cur = 1024; // what most processes start with
    setrlimit(RLIMIT_NOFILE, &usual);
    workq_t queue;
    // The call returns only once the server is stopped, hence a thread of its own. `queue` and
    // `addresses` must last until the join.
    std::thread server([&] { bnet_thread_server(addresses, 30, &queue, echo); });

    auto connect_to = [port](const char* host) {
        BSOCK* socket = new_bsock();
        // The server thread may not be listening yet at the first call, so connect needs its time
        // for further attempts.
        EXPECT_TRUE(socket->connect(nullptr, 1, 60, 0, "server", host, nullptr, port, 0)) << host;
        return socket;
    };
    for (const char* host : {"127.0.0.1", "::1", "localhost"}) {
        BSOCK* socket = connect_to(host);
        EXPECT_TRUE(socket->fsend("hello"));
        EXPECT_GT(socket->recv(), 0);
        // "localhost" may lead to either family, so the expected text follows the address that was
        // really used. The server's host() puts IPv6 in brackets, get_peer doesn't.
        std::string expected = std::string(socket->client_addr.ss_family == AF_INET ? "127.0.0.1" : "[::1]") + " hello";
        EXPECT_EQ(expected, socket->msg);
        char peer[100];
        EXPECT_EQ(0, socket->get_peer(peer, sizeof(peer)));
        EXPECT_STREQ(socket->client_addr.ss_family == AF_INET ? "127.0.0.1" : "::1", peer);
        // The duplicate descriptor keeps the connection alive past destroy, so that the options
        // left on it at closing can still be read.
        const int kept = dup(socket->m_fd);
        socket->destroy();
        // This option counts in milliseconds: 900 s are 900,000.
        EXPECT_GE(option(kept, TCP_USER_TIMEOUT), PATIENCE * 1000) << "what was said last is lost in a silent network";
        close(kept);
    }
    // echo stores the value before it replies, so it is set once the first answer has arrived.
    EXPECT_GE(seconds_until_a_silent_host_is_gone, PATIENCE);
    EXPECT_LE(seconds_until_a_silent_host_is_gone, 2 * PATIENCE);

    // A thousand connections at once; 30 are served at a time, the others wait for a worker.
    std::vector<BSOCK*> clients;
    for (int i = 0; i < 1000; i++) {
        clients.push_back(connect_to("127.0.0.1"));
        EXPECT_TRUE(clients.back()->fsend("%d", i));
    }
    // A worker stays with its connection until the client closes it, so each destroy here frees
    // one for a waiting client. Reading in order of connecting works only if the server also
    // serves in that order.
    for (int i = 0; i < 1000; i++) {
        EXPECT_GT(clients[static_cast<size_t>(i)]->recv(), 0);
        EXPECT_EQ("127.0.0.1 " + std::to_string(i), clients[static_cast<size_t>(i)]->msg);
        clients[static_cast<size_t>(i)]->destroy();
    }

    bnet_stop_thread_server(pthread_t{});
    server.join();
    // Three single clients and the thousand. The count is complete only if the server waits for
    // its workers before it returns.
    EXPECT_EQ(1003, served);
    EXPECT_EQ(2, addresses->size());
    free_addresses(addresses);
}

TEST(Connect, FailuresAreToldApart) {
    // The port is held but nobody listens on it, so a connection is refused and doesn't reach some
    // other program.
    const HeldPort silent;
    BSOCK* socket = new_bsock();
    int fatal = 0;
    EXPECT_FALSE(socket->open(nullptr, "server", "no.such.host.invalid", nullptr, 1, 0, &fatal));
    EXPECT_EQ(1, fatal); // no use in trying again
    fatal = 0;
    EXPECT_FALSE(socket->open(nullptr, "server", "127.0.0.1", nullptr, silent.number, 0, &fatal));
    EXPECT_EQ(0, fatal);
    // The cause must still be in errno when open returns, so that callers can report it.
    EXPECT_EQ(ECONNREFUSED, errno);
    EXPECT_FALSE(socket->connect(nullptr, 1, 2, 0, "server", "127.0.0.1", nullptr, silent.number, 0));
    EXPECT_TRUE(socket->is_closed());
    // Writing to a socket that never got a connection fails as a result and does no harm.
    EXPECT_FALSE(socket->fsend("x"));
    socket->destroy();
}

// Nobody writes to or closes the other end, so only the timer can end recv. The result is the -2
// that a closed connection also gives; is_timed_out tells the two apart.
TEST(Connect, SocketTimerEndsASilentConversation) {
    int ends[2];
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, ends));
    BSOCK* socket = init_bsock(nullptr, ends[0], "client", "host", 1, nullptr);
    socket->start_timer(1);
    EXPECT_EQ(-2, socket->recv());
    EXPECT_TRUE(socket->is_timed_out());
    socket->stop_timer();
    socket->destroy();
    close(ends[1]);
}

} // namespace
