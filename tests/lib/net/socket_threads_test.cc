// The framed socket: its bytes, its signals, and peers that misbehave.
#include "lib/net/socket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <climits>
#include <cstring>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "lib/core/pool.h"

// Job messages of the sockets under test, in place of their delivery.
static std::mutex messages_mutex;
// Tests compare this whole text through take_messages, which also empties it, so each check sees
// only what came since the last one.
static std::string messages;
// The type goes in front as a number, so a test notices when a message keeps its words but changes
// its severity.
void qmsg_unchecked(JCR*, int type, utime_t, const char* format, ...) {
    char text[2000];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    std::lock_guard lock(messages_mutex);
    messages += std::to_string(type) + " " + text;
}

namespace {

// Reads and empties under one lock, so a message from another thread can't get lost in between.
std::string take_messages() {
    std::lock_guard lock(messages_mutex);
    return std::exchange(messages, "");
}

// The length word is four bytes in network order, signals included: 1000 is 00 00 03 e8 and -1 is
// ff ff ff ff. The string is built with an explicit size because these bytes may be zero.
std::string head(int32_t length) {
    length = static_cast<int32_t>(htonl(static_cast<uint32_t>(length)));
    return std::string(reinterpret_cast<char*>(&length), 4);
}

// No terminator goes over the wire: "data" makes 4 + 4 = 8 bytes.
std::string frame(const std::string& body) {
    return head(static_cast<int32_t>(body.size())) + body;
}

// A socket and the other end of its connection, as a plain descriptor and, when wanted, as a socket too.
class SocketTest : public ::testing::Test {
protected:
    // Also called by hand to get a fresh connection within one test. Old messages are dropped so
    // that they aren't taken for those of the new one.
    void SetUp() override {
        int ends[2];
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, ends));
        socket = init_bsock(nullptr, ends[0], "client", "host", 9103, nullptr);
        peer = ends[1];
        take_messages();
    }
    // The peer's descriptor must be closed just once: by `other` if that was made, otherwise here,
    // unless peer_closes already did it. `other` keeps its value, so a test that calls this by
    // hand and goes on must not have used peer_socket.
    void TearDown() override {
        socket->destroy();
        if (other) {
            other->destroy();
        } else if (peer >= 0) {
            close(peer);
        }
    }
    // Made at the first call, and from then on `other` owns the descriptor. Nothing guards the
    // creation, so the first call must not come from two threads at once.
    BSOCK* peer_socket() {
        if (!other) other = init_bsock(nullptr, peer, "server", "host", 9103, nullptr);
        return other;
    }
    // Meant for small texts, which fit into the buffer of the connection; more would block, as the
    // socket under test isn't being read yet.
    void peer_writes(const std::string& bytes) {
        ASSERT_EQ(static_cast<ssize_t>(bytes.size()), write(peer, bytes.data(), bytes.size()));
    }
    void peer_closes() {
        close(peer);
        peer = -1;
    }
    // Blocks until `count` bytes are there. A shorter result means that the connection ended
    // first.
    std::string peer_reads(size_t count) {
        std::string bytes(count, 0);
        size_t got = 0;
        while (got < count) {
            ssize_t n = read(peer, bytes.data() + got, count - got);
            if (n <= 0) break;
            got += static_cast<size_t>(n);
        }
        bytes.resize(got);
        return bytes;
    }
    // Peeking leaves a byte that is there for the next read. A closed connection gives 0 and not
    // -1, so it doesn't count as nothing.
    bool nothing_for_peer() {
        char byte;
        return ::recv(peer, &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0;
    }

    BSOCK* socket = nullptr;
    BSOCK* other = nullptr;
    int peer = -1;
};

TEST_F(SocketTest, WireFormat) {
    EXPECT_TRUE(socket->fsend("Hello %s %d\n", "fd", 7));
    EXPECT_TRUE(socket->signal(BNET_EOD));
    // An empty message is sent as a length word of 0 with no body, which is different from a
    // signal, whose word is negative.
    socket->msglen = 0;
    EXPECT_TRUE(socket->send());
    EXPECT_TRUE(socket->send_data("\0\1", 2));
    // Makes two messages from one call, the formatted line and then the data.
    EXPECT_TRUE(socket->fsend_with_data("data", 4, "%d %d 0", 1, 2));
    const std::string expected =
        frame("Hello fd 7\n") + head(-1) + head(0) + frame(std::string("\0\1", 2)) + frame("1 2 0") + frame("data");
    EXPECT_EQ(expected, peer_reads(expected.size()));
    // Every message counts, signals and empty ones too: four single calls and the two of
    // fsend_with_data.
    EXPECT_EQ(6U, socket->out_msg_no);
}

TEST_F(SocketTest, LengthWordsFromAnyPeer) {
    // The results of recv: the length of a message, -1 for a signal or a length that can't be
    // accepted, -2 at the end of the connection and -3 when it breaks within a message. A length
    // over the limit is turned into signal -4 and ends the conversation. The bytes 17 03 03 00
    // read as a length are 386073344, which the message explains as TLS.
    const struct {
        std::string bytes;
        int32_t result, msglen;
        bool terminated;
        const char* message;
    } cases[] = {
        {head(0), 0, 0, false, ""},
        {frame(std::string(1000, 'x')), 1000, 1000, false, ""},
        {head(-1), -1, -1, false, ""},
        {head(-4), -1, -4, true, ""},
        {head(INT_MIN), -1, INT_MIN, false, ""},
        {head(1000001), -1, -4, true,
         "3 Packet size=1000001 too big from \"client:host:9103. Terminating connection.\n"},
        {std::string("\x17\x03\x03\0", 4), -1, -4, true,
         "3 Packet size=386073344 too big from \"client:host:9103. Terminating connection. The other side speaks TLS "
         "here, and this one doesn't.\n"},
        {head(INT_MAX), -1, -4, true,
         "3 Packet size=2147483647 too big from \"client:host:9103. Terminating connection.\n"},
        {"", -2, 0, false, ""},
        {std::string(2, 0), -3, 0, false, "4 Read expected 4 got 2 from client:host:9103\n"},
        {head(100) + "only this", -3, 0, false, "4 Read error from client:host:9103: ERR=No data available\n"},
    };
    for (const auto& c : cases) {
        peer_writes(c.bytes);
        // With the peer gone, a message that is too short shows up as an end of the connection;
        // otherwise recv would wait for the rest.
        peer_closes();
        EXPECT_EQ(c.result, socket->recv()) << c.bytes;
        EXPECT_EQ(c.msglen, socket->msglen);
        EXPECT_EQ(c.terminated, socket->is_terminated());
        EXPECT_EQ(c.message, take_messages());
        // Only an end or a break counts as an error of the socket; signals don't, and neither do
        // refused lengths.
        if (c.result < -1) {
            EXPECT_EQ(1, socket->errors.get());
        }
        EXPECT_EQ(-2, socket->recv()); // the end, or not usable any more
        // A connection can't be used again after its end, so each case gets a new one.
        TearDown();
        SetUp();
    }
}

TEST_F(SocketTest, LargestMessages) {
    // One byte more than the largest message that may be sent.
    std::string body(4000001, 'b');
    // Messages of this size don't fit into the connection's buffer, so sending has to run beside
    // the reading.
    std::thread sender([&] {
        EXPECT_TRUE(socket->send_data(body.data(), 1000000));
        EXPECT_TRUE(socket->send_data(body.data(), 4000000));
        EXPECT_FALSE(socket->send_data(body.data(), 4000001));
    });
    ASSERT_EQ(1000000, peer_socket()->recv());
    EXPECT_EQ(0, memcmp(body.data(), other->msg, 1000000));
    // A zero follows the received data, so that msg can also be used as a C string.
    EXPECT_EQ(0, other->msg[1000000]);
    std::string second(4000004, 0);
    // Four million may be sent but are more than recv accepts, so the length word and the body are
    // read raw: 4 + 4,000,000 bytes.
    ASSERT_EQ(4000004, read_nbytes(other, second.data(), 4000004));
    EXPECT_EQ(head(4000000), second.substr(0, 4));
    sender.join();
    EXPECT_EQ("4 Socket has insane msglen=4000001 on call to client:host:9103\n", take_messages());
}

TEST_F(SocketTest, FormatsItsOwnMessage) {
    std::string line(6000, 'q');
    std::thread sender([&] { EXPECT_TRUE(peer_socket()->send_data(line.data(), 6000)); });
    sender.join();
    ASSERT_EQ(6000, socket->recv());
    // Both arguments lie in the buffer into which fsend writes its result, and the result is
    // longer than what that held. The old text must therefore survive until the formatting is
    // done.
    ASSERT_TRUE(socket->fsend("3900 Invalid command: %s%s", socket->msg, socket->msg));
    // The fixed part has 22 characters: 22 + 2 * 6000 = 12022.
    ASSERT_EQ(12022, other->recv());
    EXPECT_EQ("3900 Invalid command: " + line + line, other->msg);
    // An empty text still goes out, as a message of length 0.
    ASSERT_TRUE(socket->fsend("%s", ""));
    EXPECT_EQ(0, other->recv());
}

TEST_F(SocketTest, AnswersHousekeepingSignals) {
    // bget_msg deals with the first three signals by itself and returns only with the data. The
    // heartbeat gets no answer, a poll gets "2000 OK", and a status request gets its line and an
    // end-of-data signal.
    peer_writes(head(BNET_HEARTBEAT) + head(BNET_POLL) + head(BNET_STATUS) + frame("data") + head(BNET_EOD_POLL));
    EXPECT_EQ(4, bget_msg(socket));
    EXPECT_STREQ("data", socket->msg);
    const std::string expected = frame("2000 OK\n") + frame("Status OK\n") + head(BNET_EOD);
    EXPECT_EQ(expected, peer_reads(expected.size()));
    // This signal is both answered and handed to the caller, who learns from msglen which one it
    // was.
    EXPECT_EQ(-1, bget_msg(socket));
    EXPECT_EQ(BNET_EOD_POLL, socket->msglen);
    // Four bytes of length and the eight of "2000 OK\n".
    EXPECT_EQ(frame("2000 OK\n"), peer_reads(12));
}

TEST_F(SocketTest, GatheredMessagesKeepTheirBytesAndOrder) {
    std::string large(100000, 'L'), expected;
    socket->start_gathering();
    for (int i = 0; i < 3; i++) {
        EXPECT_TRUE(socket->fsend("%d 1 0", i));
        EXPECT_TRUE(socket->send_data("small", 5));
        // On the wire this is the same word as the signal BNET_EOD, but it stays in the buffer
        // with the messages before it.
        EXPECT_TRUE(socket->end_record());
        expected += frame(std::to_string(i) + " 1 0") + frame("small") + head(-1);
    }
    EXPECT_TRUE(nothing_for_peer());
    std::thread sender([&] { // too large to be copied: takes with it what waits
        EXPECT_TRUE(socket->send_data(large.data(), 100000));
        EXPECT_TRUE(socket->fsend("last"));
        // Unlike end_record, a signal also sends what is waiting. Without that, "last" would stay
        // in the buffer and the read below would never end.
        EXPECT_TRUE(socket->signal(BNET_EOD));
    });
    expected += frame(large) + frame("last") + head(-1);
    EXPECT_TRUE(expected == peer_reads(expected.size()));
    sender.join();

    // More than the buffer holds goes out by itself, and the rest with the end of gathering.
    expected.clear();
    std::string record(1000, 'r');
    // Until the join only this thread touches `expected`. It has to read meanwhile, since 300 *
    // 1004 = 301,200 bytes may be more than the connection holds.
    std::thread reader([&] {
        for (int i = 0; i < 300; i++) expected += frame(record);
        EXPECT_TRUE(expected == peer_reads(expected.size()));
    });
    for (int i = 0; i < 300; i++) EXPECT_TRUE(socket->send_data(record.data(), 1000));
    // The last records don't fill the buffer, so they leave only with this call.
    EXPECT_TRUE(socket->stop_gathering());
    reader.join();
}

TEST_F(SocketTest, GatheredQuestionLeavesBeforeTheAnswerIsAwaited) {
    // Answers only after a question has arrived, so a question that stays in the buffer would
    // leave both sides waiting for ever. Three ways of waiting are tried: recv, wait_data, and
    // recv on a duplicate.
    std::thread server([this] {
        for (int i = 0; i < 3; i++) {
            ASSERT_EQ(8, peer_socket()->recv());
            other->fsend("answer");
        }
    });
    socket->start_gathering();
    socket->fsend("question");
    EXPECT_EQ(6, socket->recv());
    socket->fsend("question");
    EXPECT_EQ(1, socket->wait_data(10));
    EXPECT_EQ(6, socket->recv());
    socket->fsend("question");
    // The duplicate has to send what was gathered through the original, so the two share that
    // buffer.
    BSOCK* duplicate = dup_bsock(socket); // another reader of the same connection
    EXPECT_EQ(6, duplicate->recv());
    duplicate->destroy();
    server.join();
    // Destroying a duplicate must leave the connection of the original open.
    EXPECT_TRUE(socket->is_open());
}

TEST_F(SocketTest, LostGatheredMessageIsNeverASuccess) {
    socket->start_gathering();
    // A success here only means that the message was taken into the buffer; it says nothing about
    // the peer.
    EXPECT_TRUE(socket->fsend("lost"));
    peer_closes();
    // The first call that really writes reports the loss. The failure then sticks: later calls
    // fail too, so a caller who checks only at the end still notices.
    EXPECT_FALSE(socket->signal(BNET_EOD));
    EXPECT_EQ("4 Write error sending 4 bytes to client:host:9103: ERR=Broken pipe\n", take_messages());
    EXPECT_FALSE(socket->flush());
    EXPECT_FALSE(socket->fsend("more"));
}

TEST_F(SocketTest, ReceivesIntoTheCallersPlaces) {
    peer_writes(frame("0123456789") + frame("skipped") + frame("next") + head(-1));
    char place[10] = {};
    // recv_head reads only the length, and the caller then fetches the body in pieces to any
    // place. The first six bytes go to the back and the other four to the front, which gives
    // "6789" followed by "012345".
    ASSERT_EQ(10, socket->recv_head());
    EXPECT_TRUE(socket->recv_body(place + 4, 6));
    EXPECT_TRUE(socket->recv_body(place, 4));
    EXPECT_EQ("6789012345", std::string(place, 10));
    ASSERT_EQ(7, socket->recv_head());
    // Two of seven bytes are taken. The next recv must skip the five that are left, or it would
    // read them as a length word.
    EXPECT_TRUE(socket->recv_body(place, 2));
    EXPECT_EQ(5, socket->body_left());
    EXPECT_EQ(4, socket->recv());
    EXPECT_STREQ("next", socket->msg);
    EXPECT_EQ(1, socket->wait_data(0)); // read ahead, so the descriptor itself is empty
    // A signal has no body, so recv_head returns -1 and nothing has to be fetched.
    EXPECT_EQ(-1, socket->recv_head());
    EXPECT_EQ(0, socket->wait_data(0));
}

// select can't handle descriptors from 1024 on, so waiting must work another way. A daemon with
// many connections reaches such numbers.
TEST_F(SocketTest, DescriptorAbove1024) {
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    // Raises the soft limit as far as the hard one allows; where that isn't above 3000, the
    // assertion below fails.
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);
    // Gives the lowest free descriptor from 3000 on, for the same connection. `far` owns it and
    // closes it separately.
    int high = fcntl(socket->m_fd, F_DUPFD, 3000);
    ASSERT_GE(high, 3000);
    BSOCK* far = init_bsock(nullptr, high, "far", "host", 1, nullptr);
    EXPECT_EQ(0, far->wait_data(0, 1000));
    peer_writes(frame("x"));
    EXPECT_EQ(1, far->wait_data(5));
    EXPECT_EQ(1, far->recv());
    // When the connection is full, a write now returns at once with an error that only means
    // "later". send_data must wait for room and go on, not report a failure.
    far->set_nonblocking();
    std::string body(1000000, 'n'); // must wait for room, as the peer reads late
    std::thread reader([&] { EXPECT_EQ(1000004U, peer_reads(1000004).size()); });
    EXPECT_TRUE(far->send_data(body.data(), 1000000));
    reader.join();
    far->destroy();
}

TEST_F(SocketTest, DuplicatesNeverMixTheirMessages) {
    constexpr int rounds = 3000;
    std::string body(30000, 'D');
    BSOCK* duplicate = dup_bsock(socket);
    std::thread heartbeat([&] {
        // Each heartbeat is a bare length word. If one got into the middle of a message of the
        // other thread, the reader would lose its place at once.
        for (int i = 0; i < rounds; i++) EXPECT_TRUE(duplicate->signal(BNET_HEARTBEAT));
    });
    std::thread sender([&] {
        socket->start_gathering();
        // The remainder is taken before the 1 is added, so the lengths run from 1 to 30000 and
        // never go beyond the body: 1 for i = 0, 7920 for i = 1, 1677 for i = 4.
        for (int i = 0; i < rounds; i++) EXPECT_TRUE(socket->send_data(body.data(), 1 + i * 7919 % 30000));
        EXPECT_TRUE(socket->stop_gathering());
    });
    int heartbeats = 0, data = 0;
    while (heartbeats + data < 2 * rounds) {
        int32_t length = peer_socket()->recv();
        if (length == -1 && other->msglen == BNET_HEARTBEAT) {
            heartbeats++;
        } else {
            // Repeats the sender's sequence, so a lost, mixed or reordered message shows as a
            // wrong length.
            ASSERT_EQ(1 + data++ * 7919 % 30000, length);
        }
    }
    heartbeat.join();
    sender.join();
    duplicate->destroy();
    EXPECT_TRUE(socket->fsend("still open"));
    // Exchanges the buffers together with their lengths; nothing is received here, and the message
    // itself is still unread.
    socket->swap_msgs(other);
    EXPECT_STREQ("still open", other->msg);
    EXPECT_EQ(10, other->msglen);
}

TEST_F(SocketTest, StalledPeerBlocksOnlyItsOwnThread) {
    std::string body(4000000, 's');
    // Four million bytes don't fit into the connection, so this call blocks in the middle of its
    // message.
    std::thread sender([&] { EXPECT_FALSE(socket->send_data(body.data(), 4000000)); }); // nobody reads
    pollfd first_bytes{peer, POLLIN, 0};
    ASSERT_EQ(1, poll(&first_bytes, 1, 60000)); // the first sender holds the connection now
    BSOCK* duplicate = dup_bsock(socket);
    // Must wait until the first message is complete, as its bytes would otherwise land inside it.
    std::thread second([&] { EXPECT_FALSE(duplicate->fsend("waits for the first")); });
    usleep(50000);
    // Each socket gets its own mark, one as timed out and one as terminated; either must make its
    // thread give up.
    socket->set_timed_out(); // as the stall check does, but without its signal
    duplicate->set_terminated();
    peer_reads(1000);
    // Ends whatever write may still be blocked, so the joins below can't hang.
    shutdown(peer, SHUT_RDWR);
    sender.join();
    second.join();
    duplicate->destroy();
}

// The peer would take whatever follows for the rest of the message.
TEST_F(SocketTest, NothingFollowsAMessageThatWasCut) {
    const std::string body(4000000, 's');
    BSOCK* duplicate = dup_bsock(socket);
    std::thread sender([&] { EXPECT_FALSE(socket->send_data(body.data(), 4000000)); }); // nobody reads
    pollfd first_bytes{peer, POLLIN, 0};
    ASSERT_EQ(1, poll(&first_bytes, 1, 60000));
    // Ends the sender when part of its frame has already left, which can't be taken back.
    socket->set_terminated();
    sender.join();

    std::string received = peer_reads(100000); // there is room for more now
    // The duplicate itself did nothing wrong but must know that the connection is spoiled. Putting
    // a message aside, waiting for data and flushing are each a chance for it to slip out.
    duplicate->send_data_later("another", 7);
    duplicate->wait_data(0);
    EXPECT_FALSE(duplicate->flush());
    duplicate->destroy();
    // Closing mustn't send the waiting message either. With all descriptors of this side closed,
    // the read below meets an end.
    socket->close();
    // Asks for more than can come, so it reads up to the end of the connection.
    received += peer_reads(5000000);
    // Whatever has arrived must be the beginning of the one frame, however much of it that is; a
    // single byte of "another" after it would differ.
    EXPECT_TRUE(received == frame(body).substr(0, received.size()));
}

TEST_F(SocketTest, BandwidthLimit) {
    const std::string body(20000, 'b');
    // Each of the 16 messages takes 20,000 bytes and its length word.
    std::thread reader([&] { peer_reads(16 * 20004); });
    // In bytes per second: 16 * 20,000 = 320,000 bytes take about 0.32 s.
    socket->set_bwlimit(1000000);
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 16; i++) {
        if (i == 15) usleep(1000); // what goes out within 0.1 ms is settled later
        EXPECT_TRUE(socket->send_data(body.data(), 20000));
    }
    EXPECT_GT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(200)); // 0.32 s but for the ends
    reader.join();
}

TEST_F(SocketTest, BufferSizesAndSignalNames) {
    // A size of 0 chooses the default of 65536. msglen then tells the caller which size was set.
    EXPECT_TRUE(socket->set_buffer_size(0, 3));
    EXPECT_EQ(65536, socket->msglen);
    EXPECT_TRUE(socket->set_buffer_size(32768, 3));
    EXPECT_EQ(32768, socket->msglen);
    // The buffer is 100 bytes larger than the size that was set: 32768 + 100.
    EXPECT_EQ(32868, sizeof_pool_memory(socket->msg));
    for (auto [signal, name] : {std::pair{-1, "BNET_EOD"}, {-28, "BNET_TEXT_INPUT"}, {-9, "Unknown sig -9"}}) {
        // The name is looked up from msglen, where recv leaves the number of a signal.
        socket->msglen = signal;
        EXPECT_STREQ(name, bnet_sig_to_ascii(socket));
    }
}

// A signal that comes just before the system call interrupts nothing: the thread has to look by itself.
TEST(SocketStop, IsSeenWithinASecondWithoutItsSignal) {
    // Static, because the functions in the table are plain pointers and can't capture anything.
    static const std::string body(4000000, 's');
    const struct {
        const char* name;
        void (*wait)(BSOCK* socket);
    } cases[] = {
        {"recv", [](BSOCK* socket) { socket->recv(); }},
        {"wait_data", [](BSOCK* socket) { socket->wait_data(60); }},
        {"send", [](BSOCK* socket) { socket->send_data(body.data(), 4000000); }},
        {"bandwidth",
         [](BSOCK* socket) {
             // At 1000 bytes a second, 100,000 bytes would take some 100 s, so the thread is
             // waiting for its allowance and not for the peer.
             socket->set_bwlimit(1000);
             socket->send_data(body.data(), 1);
             usleep(1000); // as above
             socket->send_data(body.data(), 100000);
         }},
        {"another thread that receives",
         [](BSOCK* socket) {
             BSOCK* duplicate = dup_bsock(socket);
             std::thread first([duplicate] { duplicate->recv(); });
             // Gives the first thread time to start its recv on the connection, so the second
             // waits for that thread and not in a read of its own.
             usleep(50000);
             socket->recv();
             // The duplicate wasn't told to stop, so its recv ends only when the connection does.
             shutdown(socket->m_fd, SHUT_RDWR);
             first.join();
             duplicate->destroy();
         }},
    };
    for (const auto& c : cases) {
        double fastest = 60;
        // Repeated only while no attempt has taken less than a second; one that is fast enough
        // proves the point.
        for (int i = 0; i < 5 && fastest >= 1; i++) { // a busy machine may be late
            int ends[2];
            ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, ends));
            BSOCK* socket = init_bsock(nullptr, ends[0], "client", "host", 1, nullptr);
            std::atomic<bool> ended = false;
            std::thread thread([&] {
                c.wait(socket);
                ended = true;
            });
            usleep(200000);
            // The thread must really be waiting by now, or the time measured below would mean
            // nothing.
            EXPECT_FALSE(ended) << c.name;
            auto start = std::chrono::steady_clock::now();
            // Both marks are set without waking the thread, so it can find them only by looking
            // from time to time.
            socket->set_terminated();
            socket->set_timed_out();
            thread.join();
            fastest =
                std::min(fastest, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
            socket->destroy();
            close(ends[1]);
        }
        EXPECT_LT(fastest, 1) << c.name;
    }
}

// Sum of the sizes that despool reports. It lies outside the test because the callback captures
// nothing.
ssize_t reported;

TEST_F(SocketTest, SpoolsAndSendsAgain) {
    socket->m_spool_fd = tmpfile();
    // From here on messages go to the file in the form they have on the wire, and the peer gets
    // none.
    socket->set_spooling();
    EXPECT_TRUE(socket->fsend("first"));
    socket->set_data_end(1);
    EXPECT_TRUE(socket->signal(BNET_EOD));
    socket->set_data_end(2);
    EXPECT_TRUE(socket->fsend("second"));
    // The getters tell of the mark before the latest one. With 2 set, they give index 1 and its
    // end, after the 4 + 5 = 9 bytes of "first".
    EXPECT_EQ(9, socket->get_last_data_end());
    EXPECT_EQ(1, socket->get_lastFileIndex());
    EXPECT_TRUE(nothing_for_peer());
    socket->clear_spooling();

    reported = 0;
    auto count = [](ssize_t size) { reported += size; };
    // The file holds 9 bytes for "first", 4 for the signal and 10 for "second", 23 in all, and the
    // callback is told of each of them.
    EXPECT_TRUE(socket->despool(count, 23));
    EXPECT_EQ(23, reported);
    const std::string expected = frame("first") + head(-1) + frame("second");
    EXPECT_EQ(expected, peer_reads(expected.size()));

    // Takes three bytes off the end, so the last length word still promises six but only three
    // follow.
    ASSERT_EQ(0, ftruncate(fileno(socket->m_spool_fd), 20)); // the last record is cut short
    reported = 0;
    EXPECT_FALSE(socket->despool(count, 23));
    // The full size is reported even after a failure, so a caller who keeps a running total can
    // still settle it.
    EXPECT_EQ(23, reported);
    EXPECT_EQ("3 fread attr spool error. Wanted=6 got=3 bytes. ERR=Success\n", take_messages());

    // The two whole records before the cut were still sent, 9 + 4 bytes; they are read before the
    // peer closes.
    peer_reads(13);
    peer_closes();
    // Now the file can be read but the peer is gone, so this failure comes from sending.
    EXPECT_FALSE(socket->despool(count, 23));
    // The test opened the file and closes it itself; the system then removes it, as tmpfile
    // promises.
    fclose(socket->m_spool_fd);
}

} // namespace
