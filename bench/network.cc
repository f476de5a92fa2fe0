// Framed messages over loopback, against the bare system calls that move the same bytes.
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <thread>

#include "lib/net/socket.h"
#include "measure.h"

namespace {

// Two ends of a TCP connection.
void connect_pair(int ends[2]) {
    // The port is left at 0, so the kernel picks a free one; getsockname reads it back for the
    // connect below.
    int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof(address);
    if (bind(listener, reinterpret_cast<sockaddr*>(&address), length) != 0 || listen(listener, 1) != 0) abort();
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    ends[0] = socket(AF_INET, SOCK_STREAM, 0);
    // The kernel completes the connection in the listener's queue, so connect returns before
    // accept is called and one thread can do both.
    if (connect(ends[0], reinterpret_cast<sockaddr*>(&address), length) != 0) abort();
    ends[1] = accept(listener, nullptr, nullptr);
    close(listener);
    // Without TCP_NODELAY a small write could be held back until earlier data is acknowledged, and
    // the delay would be measured instead of the calls.
    int on = 1;
    for (int i = 0; i < 2; i++) setsockopt(ends[i], IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
}

// The receiver needs its own thread: the sender would block once the socket buffers are full. The
// clock stops after the join, so bytes that still wait in the kernel when the sender is done count
// too.
double seconds(const std::function<void()>& sender, const std::function<void()>& receiver) {
    auto start = std::chrono::steady_clock::now();
    std::thread other(receiver);
    sender();
    other.join();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Either thread may call this. It ends the whole process, so that one failed side doesn't leave
// the other waiting.
void check(bool ok) {
    if (!ok) {
        std::fprintf(stderr, "a transfer failed\n");
        abort();
    }
}

// One call to write and one to read for each message of `size` bytes.
double plain(int size, int count) {
    int ends[2];
    connect_pair(ends);
    std::string out(static_cast<size_t>(size), 'd'), in(static_cast<size_t>(size), 0);
    double time = seconds(
        [&] {
            for (int i = 0; i < count; i++) check(write(ends[0], out.data(), out.size()) == size);
        },
        [&] {
            // TCP keeps no message bounds, so bytes are counted instead of reads. 65536 * 30000 is
            // 1,966,080,000, close to the limit of an int; the product is therefore computed in 64
            // bits.
            for (int64 left = int64{size} * count; left > 0;) {
                ssize_t got = read(ends[1], in.data(), in.size());
                check(got > 0);
                left -= got;
            }
        });
    close(ends[0]);
    close(ends[1]);
    return time;
}

double framed(int size, int count, bool gather) {
    int ends[2];
    connect_pair(ends);
    BSOCK* out = init_bsock(nullptr, ends[0], "sender", "loopback", 1, nullptr);
    BSOCK* in = init_bsock(nullptr, ends[1], "receiver", "loopback", 1, nullptr);
    std::string body(static_cast<size_t>(size), 'd');
    double time = seconds(
        [&] {
            if (gather) out->start_gathering();
            for (int i = 0; i < count; i++) check(out->send_data(body.data(), size));
            check(out->signal(BNET_EOD));
        },
        [&] {
            // Each recv must return one whole body, and the one after the last must return -1 for
            // the signal. A lost or split message fails here.
            for (int i = 0; i < count; i++) check(in->recv() == size);
            check(in->recv() == -1);
        });
    out->destroy();
    in->destroy();
    return time;
}

} // namespace

int main() {
    measure::compare(
        "messages of 64 KiB", "speed against plain write and read of the same blocks",
        [] { return plain(65536, 30000); }, [] { return framed(65536, 30000, false); });
    measure::compare(
        "messages of 100 bytes", "speed of a gathered stream against one system call a message",
        [] { return plain(104, 300000); }, [] { return framed(100, 300000, true); });
}
