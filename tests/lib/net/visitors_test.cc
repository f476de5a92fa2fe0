// Strangers at a daemon's door.
#include "lib/net/visitors.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <atomic>
#include <list>
#include <thread>

#include "lib/net/socket.h"

namespace {

// A connection from `host`, served by a thread of its own.
class Call {
public:
    template<class Handler>
    Call(const char* host, Handler handler) {
        int ends[2];
        // ASSERT_EQ can't be used in a constructor, since it returns a value-less `return` from
        // the function around it.
        if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) abort();
        sockaddr_in6 address{};
        if (inet_pton(AF_INET6, host, &address.sin6_addr) == 1) address.sin6_family = AF_INET6;
        accepted_ = init_bsock(nullptr, ends[0], "client", host, 1, reinterpret_cast<sockaddr*>(&address));
        peer = init_bsock(nullptr, ends[1], "server", host, 1, nullptr);
        // The thread holds `this`, so a Call must stay where it was made; a std::list doesn't move
        // its elements. The constructor returns only once the Visitor exists, so calls are as old
        // as their order in the test says.
        thread_ = std::thread([this, handler] {
            Visitor visitor(accepted_, 100);
            is_heard = true;
            handler(accepted_);
            accepted_->destroy();
            is_over = true;
        });
        while (!is_heard) std::this_thread::yield();
    }
    ~Call() {
        // Closing the peer ends a recv() in the handler. Joining first would wait forever for a
        // handler that still listens.
        peer->destroy();
        thread_.join();
    }

    BSOCK* peer;
    std::atomic<bool> is_heard = false, is_over = false;

private:
    BSOCK* accepted_;
    std::thread thread_;
};

// There is no time limit: a condition that never comes true hangs the test.
void wait_for(const std::atomic<bool>& condition) {
    while (!condition) std::this_thread::yield();
}

TEST(Visitors, StrangersTakeNoPlacesFromOthers) {
    auto listen = [](BSOCK* socket) { socket->recv(); };
    Places places(1);
    auto log_in = [&places](BSOCK* socket) {
        let_visitor_in(&places);
        while (socket->recv() > 0) socket->fsend("%s", socket->msg);
    };
    Call elsewhere("10.0.0.2", listen); // the oldest, but alone at its address
    std::list<Call> strangers;
    // These don't listen but sit out an hour's pause, which must be cut short when their place is
    // needed.
    for (int i = 0; i < 30; i++) strangers.emplace_back("10.0.0.1", [](BSOCK*) { pause_after_refusal(3600); });
    for (int i = 0; i < 30; i++) strangers.emplace_back("10.0.0.1", listen);
    auto first = std::make_unique<Call>("10.0.0.1", log_in);
    auto is_served = [](Call& call) {
        return call.peer->fsend("hello") && call.peer->wait_data(60) && call.peer->recv() == 5;
    };
    EXPECT_TRUE(is_served(*first));
    for (int i = 0; i < 100; i++) strangers.emplace_back("10.0.0.1", listen);
    int number = 0;
    for (Call& stranger : strangers) {
        // 160 strangers and the one elsewhere make 161 who haven't logged in. With a limit of 100,
        // the 61 oldest strangers go and 99 stay; `first` has logged in and doesn't count.
        if (number++ < 61) wait_for(stranger.is_over); // with the one elsewhere there are a hundred left
    }
    EXPECT_FALSE(strangers.back().is_over);
    EXPECT_FALSE(elsewhere.is_over);
    EXPECT_TRUE(is_served(*first));

    Call second("10.0.0.1", log_in); // waits for its place, whatever the strangers do
    second.peer->fsend("hello");
    EXPECT_EQ(second.peer->wait_data(0, 100000), 0);
    // The only place becomes free when the first call ends, and then the second gets its echo.
    first.reset();
    EXPECT_TRUE(second.peer->wait_data(60));
}

TEST(Visitors, ANetworkWithManyAddressesTakesNoPlaceFromOthersNorAHostFromItsNeighbours) {
    auto listen = [](BSOCK* socket) { socket->recv(); };
    Call elsewhere("2001:db8:0:1::1", listen), mapped("::ffff:10.0.0.1", listen), other("::ffff:10.0.0.2", listen);
    std::list<Call> strangers;
    // The digits of i make 150 different addresses that share their first 64 bits, so they count
    // together and the oldest of them has to go.
    for (int i = 0; i < 150; i++) strangers.emplace_back(("2001:db8:0:2::" + std::to_string(i)).c_str(), listen);
    wait_for(strangers.front().is_over);
    Call neighbour("2001:db8:0:3::1", listen);
    std::list<Call> of_one_host;
    // Here the crowd is a single host, and its neighbour with the same first 64 bits is older but
    // stays.
    for (int i = 0; i < 150; i++) of_one_host.emplace_back("2001:db8:0:3::2", listen);
    wait_for(of_one_host.front().is_over);
    for (Call* call : {&elsewhere, &mapped, &other, &neighbour}) EXPECT_FALSE(call->is_over);
}

// Many strangers who announce large messages would cost the daemon all its memory.
TEST(Visitors, OnlyWhoHasLoggedInMaySendMuch) {
    const std::string message(100000, 'x');
    for (bool logs_in : {false, true}) {
        std::atomic<int> received = 0;
        Call call("10.0.0.5", [&](BSOCK* socket) {
            if (logs_in) let_visitor_in();
            received = socket->recv();
        });
        // The sender may find the connection closed in the middle of its message, which is
        // expected here.
        call.peer->suppress_error_messages(true);
        call.peer->send_data(message.data(), static_cast<int32_t>(message.size()));
        wait_for(call.is_over);
        EXPECT_EQ(received, logs_in ? 100000 : -1);
    }
}

TEST(Visitors, OnlyTheFirstOfAnAddressAreReported) {
    std::atomic<int> reported = 0;
    for (int i = 0; i < 50; i++) {
        // Each temporary Call ends with its statement, so the 50 come one after another. A call
        // adds one only if both of its lines may be reported, which holds for ten of them.
        Call("10.0.0.3", [&](BSOCK*) { reported += may_report_visitor() && may_report_visitor(); });
    }
    EXPECT_EQ(reported, 10);
    Call("10.0.0.4", [&](BSOCK*) {
        // A single visitor gets ten of its 50 lines reported, which makes 20 with the ten from
        // before.
        for (int i = 0; i < 50; i++) reported += may_report_visitor();
    });
    EXPECT_EQ(reported, 20) << "lines about one";
}

} // namespace
