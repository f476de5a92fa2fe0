// What a socket shares with its duplicates: the buffers in front of the descriptor and the locks that keep messages
// whole. Only for the files that implement sockets (socket.cc, connect.cc, tls_openssl.cc).
//
// Bytes that are read ahead come before anything that the descriptor still holds, and gathered bytes go out before
// anything that is sent later: every transfer passes through here.
#pragma once

#include <pthread.h>
#include <sys/uio.h>

#include <atomic>

#include "lib/core/memory.h"
#include "lib/core/types.h"
#include "lib/net/socket.h"

// A signal that comes just before a system call interrupts nothing. So every wait for a peer ends after this time, and
// the thread looks whether its socket was stopped: a cancelled job has it back within a second.
inline constexpr int LOOK_MILLISECONDS = 800;

struct SocketLink : public SMARTALLOC {
    static constexpr int32_t GATHER_SIZE = 65536;
    static constexpr int32_t GATHER_MOST = 16384;     // a larger message isn't copied
    static constexpr int64 GATHER_MILLISECONDS = 100; // gathered data that is older goes out with the next message
    static constexpr int32_t AHEAD_SIZE = 16384;
    static constexpr int32_t AHEAD_AFTER_LARGE = 4096; // behind a large body, where more would only be copied again
    static constexpr int32_t LARGE_BODY = 32768;

    std::atomic<int32_t> users; // the socket and its duplicates
    std::atomic<bool> closed;   // the descriptor is gone, and its number may be another connection's

    pthread_mutex_t send_lock;    // guards the next five, and is held while a message is written
    char* gathered;               // GATHER_SIZE bytes, once needed
    int32_t gathered_at;          // first byte that still waits
    std::atomic<int32_t> waiting; // bytes from there on
    int64 gathered_since;
    int broken; // errno of a write that cut a message: nobody can send any more

    pthread_mutex_t receive_lock; // guards the next three, and is held while a message is read
    char* ahead;                  // AHEAD_SIZE bytes, once needed
    int32_t ahead_at;
    std::atomic<int32_t> ahead_left;

    SocketLink();
    ~SocketLink();
    SocketLink(const SocketLink&) = delete;
    SocketLink& operator=(const SocketLink&) = delete;
};

// Holds one of the two locks. Waiting for a peer may keep it taken for long: a caller whose socket was stopped
// meanwhile gives up, and `held` is false.
class LinkGuard {
public:
    LinkGuard(BSOCK* socket, pthread_mutex_t& mutex);
    ~LinkGuard() {
        if (held) pthread_mutex_unlock(&mutex_);
    }
    LinkGuard(const LinkGuard&) = delete;
    LinkGuard& operator=(const LinkGuard&) = delete;
    bool held;

private:
    pthread_mutex_t& mutex_;
};

// A timer, the stall check or a cancelled job has ended this socket's work.
inline bool is_interrupted(const BSOCK* socket) {
    return socket->m_timed_out || socket->m_terminated;
}

// Waits until the descriptor can be read (POLLIN) or written (POLLOUT), a signal comes, or the time is over.
// Poll's result.
int wait_for_descriptor(int fd, short events, int64 milliseconds);

// Under the receive lock: reads exactly `count` bytes, first from those read ahead. Returns fewer, or -1 when there
// were none, at the end of the connection (errno 0), on an error, and when the socket was interrupted.
int32_t read_bytes(BSOCK* socket, char* place, int32_t count);

// Under the send lock: what was gathered, then the parts given. True when everything went out. After a failure with the
// parts untouched, others may still send.
bool write_bytes(BSOCK* socket, iovec* parts, int count);
