// Framed messages over a connection: sending, gathering, receiving with read-ahead, spooling, the bandwidth limit.
// Making, connecting and closing sockets is connect.cc.
#include "lib/net/socket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <poll.h>

#include <cerrno>
#include <cstring>
#include <ctime>

#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/core/timers.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"
#include "lib/net/socket_link.h"
#include "lib/net/tls.h"
#include "lib/net/visitors.h"

// --- The shared part of a connection --------------------------------------------------------------------------------

SocketLink::SocketLink() : users(1) {
    // Sending and receiving have a lock each, so that a thread that waits in a receive doesn't
    // keep another from sending over the same connection.
    pthread_mutex_init(&send_lock, nullptr);
    pthread_mutex_init(&receive_lock, nullptr);
}

SocketLink::~SocketLink() {
    pthread_mutex_destroy(&send_lock);
    pthread_mutex_destroy(&receive_lock);
    // Both buffers are made at their first use, so either may still be null here.
    bfree_and_null(gathered);
    bfree_and_null(ahead);
}

// Tries the lock at once, then waits for it in slices of LOOK_MILLISECONDS and looks between them
// whether the socket was interrupted. The lock may therefore be missing afterwards: callers must
// look at `held` before they touch the link.
LinkGuard::LinkGuard(BSOCK* socket, pthread_mutex_t& mutex) : held(pthread_mutex_trylock(&mutex) == 0), mutex_(mutex) {
    while (!held && !is_interrupted(socket)) {
        timespec until;
        clock_gettime(CLOCK_REALTIME, &until);
        until.tv_nsec += LOOK_MILLISECONDS * 1'000'000L;
        // The time limit is absolute, and its nanosecond part must stay below a full second or the
        // call fails with EINVAL. With a slice of 200 ms, 900,000,000 ns become 1,100,000,000: one
        // second is carried and 100,000,000 remain.
        until.tv_sec += until.tv_nsec / 1'000'000'000;
        until.tv_nsec %= 1'000'000'000;
        held = pthread_mutex_timedlock(&mutex, &until) == 0;
    }
    if (!held) errno = ETIMEDOUT;
}

// Returns what poll returns: 0 when the time is over, negative on an error, positive when there is
// something to see, which may also be a hangup or an error of the descriptor.
int wait_for_descriptor(int fd, short events, int64 milliseconds) {
    pollfd descriptor{fd, events, 0};
    return poll(&descriptor, 1, static_cast<int>(milliseconds));
}

namespace {

// True when the transfer may go on after a system call that moved nothing.
bool may_retry(BSOCK* socket, short events) {
    if (errno == EINTR) return true;
    if (errno != EAGAIN) return false;
    // The descriptor is non-blocking, or its own time limit (connect.cc) let us look at the flags.
    if (!is_interrupted(socket)) wait_for_descriptor(socket->m_fd, events, LOOK_MILLISECONDS);
    // True even after an interruption: the loops of the callers look at the flags before their
    // next system call and set the error there.
    return true;
}

// The size on the wire: a message of 100 bytes takes 104, a signal such as -1 takes just the 4 of
// its length word.
int32_t packet_size(int32_t length) {
    return 4 + (length > 0 ? length : 0);
}

} // namespace

// Returns `count`, or fewer bytes when the connection ends or fails midway, or -1 when nothing
// came. The caller holds the receive lock. When the peer has closed its side, errno stays 0, which
// read_head and read_body turn into ENODATA.
int32_t read_bytes(BSOCK* socket, char* place, int32_t count) {
    SocketLink* link = socket->m_link;
    errno = 0;
    if (socket->tls) {
        int32_t got = tls_bsock_readn(socket, place, count);
        return got > 0 ? got : -1;
    }

    // What an earlier call read too much comes first in the stream, so it must be used up before
    // the descriptor is read again.
    int32_t left = count;
    int32_t ready = link->ahead_left;
    if (ready > 0) {
        int32_t part = ready < left ? ready : left;
        memcpy(place, link->ahead + link->ahead_at, static_cast<size_t>(part));
        link->ahead_at += part;
        link->ahead_left = ready - part;
        left -= part;
    }
    if (left > 0 && !link->ahead) link->ahead = static_cast<char*>(bmalloc(SocketLink::AHEAD_SIZE));
    while (left > 0) {
        if (link->closed || is_interrupted(socket)) {
            errno = link->closed ? EBADF : ETIMEDOUT;
            break;
        }
        int32_t room = count >= SocketLink::LARGE_BODY ? SocketLink::AHEAD_AFTER_LARGE : SocketLink::AHEAD_SIZE;
        // One system call fills the caller's place first and puts the surplus into the read-ahead
        // buffer. If 158 bytes lie ready and 4 are wanted, 154 land there, and the next heads and
        // small bodies are copied without a system call.
        iovec parts[2] = {{place + (count - left), static_cast<size_t>(left)},
                          {link->ahead, static_cast<size_t>(room)}};
        errno = 0;
        ssize_t got = readv(socket->m_fd, parts, 2);
        if (got < 0 && may_retry(socket, POLLIN)) continue;
        if (got <= 0) break;
        if (got > left) {
            // Nothing is overwritten: this loop is reached with bytes still wanted only after the
            // read-ahead was emptied.
            link->ahead_at = 0;
            link->ahead_left = static_cast<int32_t>(got - left);
            got = left;
        }
        left -= static_cast<int32_t>(got);
    }
    // An end after 2 of 4 bytes gives 2, an end before the first gives -1. A `count` of 0 would
    // give -1 too, which is why read_nbytes doesn't call this for it.
    return left < count ? count - left : -1;
}

// Writes the parts in order and moves them behind what went out.
static bool write_parts(BSOCK* socket, iovec*& parts, int& count) {
    while (count > 0) {
        if (socket->m_link->closed || is_interrupted(socket)) {
            errno = socket->m_link->closed ? EBADF : ETIMEDOUT;
            return false;
        }
        msghdr message{};
        message.msg_iov = parts;
        message.msg_iovlen = static_cast<size_t>(count);
        errno = 0;
        // Without MSG_NOSIGNAL, a peer that has closed the connection would raise SIGPIPE, which
        // by default ends the process.
        ssize_t sent = sendmsg(socket->m_fd, &message, MSG_NOSIGNAL);
        if (sent < 0 && may_retry(socket, POLLOUT)) continue;
        if (sent < 0) return false;
        size_t done = static_cast<size_t>(sent);
        // The kernel may take less than was offered. With parts of 4 and 100 bytes and 54 sent,
        // the first part is dropped, and the second then starts 50 bytes further with 50 left.
        for (; count > 0 && done >= parts->iov_len; parts++, count--) done -= parts->iov_len;
        if (count > 0) {
            parts->iov_base = static_cast<char*>(parts->iov_base) + done;
            parts->iov_len -= done;
        }
    }
    return true;
}

// Sends what was gathered, then `parts`, so that the order of the messages holds. The caller holds
// the send lock and passes at most five parts, since `all` keeps one place for the gathered bytes.
// `parts` may be null when `count` is 0.
bool write_bytes(BSOCK* socket, iovec* parts, int count) {
    SocketLink* link = socket->m_link;
    // Once a message was torn, the peer would take whatever follows for the rest of it. So later
    // writes fail with the error of the first.
    if (link->broken) {
        errno = link->broken;
        return false;
    }
    if (socket->tls) {
        int32_t waiting = link->waiting;
        bool ok = waiting == 0 || tls_bsock_writen(socket, link->gathered + link->gathered_at, waiting) == waiting;
        // Cleared even after a failure: `broken` then keeps the link from writing again, so the
        // rest is of no use.
        link->waiting = 0;
        for (int i = 0; ok && i < count; i++) {
            int32_t size = static_cast<int32_t>(parts[i].iov_len);
            ok = tls_bsock_writen(socket, static_cast<char*>(parts[i].iov_base), size) == size;
        }
        if (!ok) link->broken = errno ? errno : EIO;
        return ok;
    }

    iovec all[6];
    int total = 0;
    if (link->waiting > 0) all[total++] = {link->gathered + link->gathered_at, static_cast<size_t>(link->waiting)};
    int gathered = total;
    for (int i = 0; i < count; i++) all[total++] = parts[i];

    iovec* next = all;
    int left = total;
    bool ok = write_parts(socket, next, left);
    if (gathered > 0) {
        // A duplicate may be interrupted while it sends what the other gathered: that must not be lost.
        int32_t still_waiting = next == all && left > 0 ? static_cast<int32_t>(all[0].iov_len) : 0;
        // If 120 of 300 gathered bytes went out, the first part has 180 left: the start moves by
        // 120 and 180 keep waiting.
        link->gathered_at += link->waiting - still_waiting;
        link->waiting = still_waiting;
    }
    if (!ok) {
        int error = errno;
        iovec* first = all + gathered;
        // Tells whether a byte of the caller's own parts went out. If not, the stream can go on:
        // the rest of the gathered bytes is still kept, and the next write continues there. If 2
        // bytes of a head are gone, its base has moved, and the link counts as broken.
        bool untouched = next < first || (next == first && count > 0 && next->iov_base == parts[0].iov_base);
        if (!untouched) link->broken = error ? error : EIO;
        errno = error;
    }
    return ok;
}

// --- Sending --------------------------------------------------------------------------------------------------------

// Marks the start of a read or write for the stall check. A timer of start_timer may have fired since the last one:
// its mark stays until stop_timer.
void BSOCK::begin_transfer() {
    timer_start = watchdog_steady_time.load(std::memory_order_relaxed);
    if (!m_tid && m_timed_out) clear_timed_out();
}

// Reports the first reason that applies, so the length is blamed when none of the others does.
// Signals are negative and pass the check of the length.
bool BSOCK::may_send(int32_t length) {
    if (!is_stop() && length <= MAX_SEND_LENGTH) return true;
    if (m_suppress_error_msgs) return false;
    if (m_closed) {
        Qmsg(m_jcr, M_ERROR, 0, "Socket is closed\n");
    } else if (errors != 0) {
        Qmsg(m_jcr, M_ERROR, 0, "Socket has errors=%d on call to %s:%s:%d\n", errors.get(), m_who, m_host, m_port);
    } else if (m_terminated) {
        Qmsg(m_jcr, M_ERROR, 0, "Socket is terminated=%d on call to %s:%s:%d\n", 1, m_who, m_host, m_port);
    } else {
        Qmsg(m_jcr, M_ERROR, 0, "Socket has insane msglen=%d on call to %s:%s:%d\n", length, m_who, m_host, m_port);
    }
    return false;
}

static bool spool_bytes(BSOCK* socket, const void* bytes, int32_t count) {
    // A short write need not set errno: an old error mustn't be reported as its cause.
    errno = 0;
    size_t written = fwrite(bytes, 1, static_cast<size_t>(count), socket->m_spool_fd);
    if (written == static_cast<size_t>(count)) return true;
    socket->b_errno = errno;
    berrno be;
    Qmsg(socket->m_jcr, M_FATAL, 0, "Attr spool write error. wrote=%d wanted=%d bytes. ERR=%s\n",
         static_cast<int>(written), count, be.bstrerror(socket->b_errno));
    DMSG(400, "nwritten=%d nbytes=%d.\n", static_cast<int>(written), count);
    // The reports above may have changed errno, and after_send takes the cause from it.
    errno = socket->b_errno;
    return false;
}

// Appends behind the waiting bytes without a check for room, which send_frames has to make first.
// With a start of 120 and 180 waiting, the next byte goes to offset 300.
static void gather(SocketLink* link, const void* bytes, int32_t count) {
    memcpy(link->gathered + link->gathered_at + link->waiting, bytes, static_cast<size_t>(count));
    link->waiting += count;
}

// What follows a write of `total` bytes: the report of its failure, or the pause that the bandwidth limit asks for.
bool BSOCK::after_send(bool ok, int32_t total) {
    if (!ok) {
        // A failure without an errno becomes EIO, so that b_errno names an error in any case.
        b_errno = errno ? errno : EIO;
        ++errors;
        if (!m_suppress_error_msgs) {
            Qmsg(m_jcr, M_ERROR, 0, "Write error sending %d bytes to %s:%s:%d: ERR=%s\n", total, m_who, m_host, m_port,
                 bstrerror());
        }
        return false;
    }
    if (use_bwlimit()) control_bwlimit(total);
    return true;
}

// Sends `count` messages that already carry their length words, in one piece. Neither the single
// lengths nor the total are checked against MAX_SEND_LENGTH. What was gathered before still goes
// out first.
bool BSOCK::send_framed(const char* messages, int32_t length, uint32_t count) {
    if (!may_send(0)) return false;
    bool ok;
    {
        begin_transfer();
        LinkGuard guard(this, m_link->send_lock);
        out_msg_no += count;
        iovec part{const_cast<char*>(messages), static_cast<size_t>(length)};
        ok = guard.held && (m_spool ? spool_bytes(this, messages, length) : write_bytes(this, &part, 1));
        int error = errno;
        timer_start = 0;
        errno = error;
    }
    // Runs after the lock is released, so that a pause for the bandwidth limit doesn't hold up a
    // duplicate that wants to send.
    return after_send(ok, length);
}

// Sends up to two messages, or with none only what was gathered.
bool BSOCK::send_frames(const Frame* frames, int count, bool may_gather) {
    int32_t heads[2], total = 0;
    if (m_release && !m_release(m_release_context)) return false;
    // Asked once without a length, since a flush comes here with no frames and must be refused on
    // a stopped socket too.
    if (!may_send(0)) return false;
    for (int i = 0; i < count; i++) {
        // The lengths of both frames are checked before the first byte leaves, so a pair isn't
        // sent by halves because the second is too long.
        if (!may_send(frames[i].length)) return false;
        heads[i] = static_cast<int32_t>(htonl(static_cast<uint32_t>(frames[i].length)));
        total += packet_size(frames[i].length);
    }

    bool ok;
    {
        begin_transfer();
        LinkGuard guard(this, m_link->send_lock);
        ok = guard.held;
        out_msg_no += static_cast<uint32_t>(count);
        if (ok && m_spool) {
            // The file gets the same bytes as the wire would, with length words in network order:
            // despool reads them back in this form.
            for (int i = 0; ok && i < count; i++) {
                ok = spool_bytes(this, &heads[i], 4) &&
                     (frames[i].length <= 0 || spool_bytes(this, frames[i].body, frames[i].length));
            }
        } else if (ok) {
            // Inside TLS a message and its head always go together: each write becomes a record with its own overhead.
            bool wait = m_gathering && may_gather;
            bool copy = (wait || tls) && total <= SocketLink::GATHER_MOST && count > 0;
            if (copy) {
                if (!m_link->gathered) m_link->gathered = static_cast<char*>(bmalloc(SocketLink::GATHER_SIZE));
                if (m_link->waiting == 0) m_link->gathered_at = 0;
                // Bytes that were partly sent leave a gap in front, so the start counts as well as
                // the waiting bytes. After the write nothing waits and the start goes back to 0.
                // There is no second check: GATHER_MOST must not exceed GATHER_SIZE.
                if (m_link->gathered_at + m_link->waiting + total > SocketLink::GATHER_SIZE) {
                    ok = write_bytes(this, nullptr, 0);
                }
            }
            if (ok && copy) {
                if (m_link->waiting == 0) {
                    m_link->gathered_at = 0;
                    m_link->gathered_since = coarse_milliseconds();
                }
                for (int i = 0; i < count; i++) {
                    gather(m_link, &heads[i], 4);
                    if (frames[i].length > 0) gather(m_link, frames[i].body, frames[i].length);
                }
                // The age of the oldest gathered message is looked at when another is added; no
                // timer sends it. Whoever pauses must flush. Without `wait` this is the TLS case,
                // where head and body were copied just to leave in one record.
                if (!wait || coarse_milliseconds() - m_link->gathered_since >= SocketLink::GATHER_MILLISECONDS) {
                    ok = write_bytes(this, nullptr, 0);
                }
            } else if (ok) {
                // A head and a body for each of two frames. `heads` and the bodies are written
                // from where they lie, so they must last until the write returns. With no frames
                // this sends just what was gathered.
                iovec parts[4];
                int used = 0;
                for (int i = 0; i < count; i++) {
                    parts[used++] = {&heads[i], 4};
                    if (frames[i].length > 0) {
                        parts[used++] = {const_cast<char*>(frames[i].body), static_cast<size_t>(frames[i].length)};
                    }
                }
                ok = write_bytes(this, parts, used);
            }
        }
        int error = errno;
        timer_start = 0;
        errno = error;
    }

    return after_send(ok, total);
}

// A negative `msglen` goes out as a signal without a body; despool relies on this when it replays
// signals.
bool BSOCK::send() {
    Frame frame{msg, msglen};
    return send_frames(&frame, 1, true);
}

// Leaves `msg` and `msglen` as they are, unlike the sends that format a text.
bool BSOCK::send_data(const char* data, int32_t length) {
    Frame frame{data, length};
    return send_frames(&frame, 1, true);
}

// Lets this one message wait although the connection doesn't gather otherwise. It goes out in
// front of the next direct write, with a flush, or before the next receive.
bool BSOCK::send_data_later(const char* data, int32_t length) {
    bool gathering_before = m_gathering;
    m_gathering = true;
    bool ok = send_data(data, length);
    m_gathering = gathering_before;
    return ok;
}

// Formats beside `msg` and copies: the arguments may lie in it, and it keeps at least the size that set_buffer_size
// gave.
void BSOCK::format_message(const char* format, va_list arguments) {
    if (!m_spare) m_spare = get_pool_memory(PM_BSOCK);
    msglen = vmmsg_unchecked(&m_spare, format, arguments);
    msg = check_pool_memory_size(msg, msglen + 1);
    memcpy(msg, m_spare, static_cast<size_t>(msglen) + 1);
}

bool BSOCK::fsend_unchecked(const char* format, ...) {
    if (is_stop()) return false;
    va_list arguments;
    va_start(arguments, format);
    format_message(format, arguments);
    va_end(arguments);
    return send();
}

// The formatted text goes first, then `data` as a message of its own, both under one lock so that
// nothing of a duplicate comes between them. `data` mustn't lie in `msg`, which the formatting
// overwrites.
bool BSOCK::fsend_with_data_unchecked(const char* data, int32_t length, const char* format, ...) {
    if (is_stop()) return false;
    va_list arguments;
    va_start(arguments, format);
    format_message(format, arguments);
    va_end(arguments);
    Frame frames[2] = {{msg, msglen}, {data, length}};
    return send_frames(frames, 2, true);
}

// A signal isn't held back: it takes along what was gathered before it. `msglen` holds the signal
// afterwards.
bool BSOCK::signal(int32_t signal) {
    msglen = signal;
    // The peer may be gone already when it is told to end, so errors from here on aren't reported.
    if (signal == BNET_TERMINATE) m_suppress_error_msgs = true;
    Frame frame{nullptr, signal};
    return send_frames(&frame, 1, false);
}

// Unlike signal(BNET_EOD), this end mark may be gathered, so that many short records share one
// write.
bool BSOCK::end_record() {
    msglen = BNET_EOD;
    Frame frame{nullptr, BNET_EOD};
    return send_frames(&frame, 1, true);
}

// True also when nothing waits; false when the socket had errors before, even if nothing was lost
// now.
bool BSOCK::flush() {
    if (errors != 0 || (m_release && !m_release(m_release_context))) return false;
    return !m_link || m_link->waiting == 0 || send_frames(nullptr, 0, false);
}

bool BSOCK::stop_gathering() {
    m_gathering = false;
    return flush();
}

// Before this connection is waited for: the peer may need what was gathered to answer. A duplicate, which another
// thread uses, sends only what goes without waiting, since the peer may itself wait for somebody to read.
void BSOCK::flush_before_input() {
    if (m_release) m_release(m_release_context);
    if (!m_link || m_link->waiting == 0 || is_stop()) return;
    if (m_gathering) {
        flush();
    } else if (!tls && pthread_mutex_trylock(&m_link->send_lock) == 0) {
        if (m_link->waiting > 0 && !m_link->closed && !m_link->broken) {
            ssize_t sent = ::send(m_fd, m_link->gathered + m_link->gathered_at, static_cast<size_t>(m_link->waiting),
                                  MSG_NOSIGNAL | MSG_DONTWAIT);
            // A part is enough: the rest keeps its place, and the next write continues in the
            // middle of the message. An error is left for that write to meet.
            if (sent > 0) {
                m_link->gathered_at += static_cast<int32_t>(sent);
                m_link->waiting -= static_cast<int32_t>(sent);
            }
        }
        pthread_mutex_unlock(&m_link->send_lock);
    }
}

// --- Receiving ------------------------------------------------------------------------------------------------------

// A length word is in truth the begin of a TLS record: its type, and version 3.
static bool is_tls_record(int32_t length) {
    // The bytes 22, 3, 1, 2 read as a length give 369,295,618: the top byte is 22 and the next one
    // 3, so this counts as a TLS record.
    const int type = length >> 24;
    return type >= 20 && type <= 23 && (length >> 16 & 255) == 3;
}

// Reads the length word and says what recv says, without a body.
int32_t BSOCK::read_head() {
    ++read_seqno;
    begin_transfer();
    // Left in the stream, these bytes would be taken for a length word. If the caller took 1000 of
    // 10,000 bytes, the other 9000 are skipped as 4096, 4096 and 808.
    while (m_body_left > 0) { // what the caller of recv_head didn't take
        char skipped[4096];
        int32_t part = m_body_left < int32_t{sizeof(skipped)} ? m_body_left : int32_t{sizeof(skipped)};
        if (!read_body(skipped, part)) return -3;
    }

    int32_t length;
    int32_t got = read_bytes(this, reinterpret_cast<char*>(&length), 4);
    int error = errno;
    timer_start = 0;
    // No message is queued here, since a peer may well end between two messages; the caller learns
    // it from -2 and `b_errno`.
    if (got <= 0) {
        b_errno = error ? error : ENODATA;
        ++errors;
        return -2;
    }
    // One to three bytes came: the connection ended inside the length word, which is reported,
    // unlike an end before it.
    if (got != 4) {
        b_errno = EIO;
        ++errors;
        Qmsg(m_jcr, M_ERROR, 0, "Read expected %d got %d from %s:%s:%d\n", 4, got, m_who, m_host, m_port);
        return -3;
    }

    length = static_cast<int32_t>(ntohl(static_cast<uint32_t>(length)));
    if (length == 0) {
        in_msg_no++;
        return 0;
    }
    if (length < 0 || length > m_longest) {
        if (length > 0) {
            if (!m_suppress_error_msgs || may_report_visitor()) {
                Qmsg(m_jcr, M_FATAL, 0, "Packet size=%d too big from \"%s:%s:%d. Terminating connection.%s\n", length,
                     m_who, m_host, m_port,
                     is_tls_record(length) ? " The other side speaks TLS here, and this one doesn't." : "");
            }
            // After a senseless length nobody knows where the next message starts, so the
            // connection is treated as if the peer had ended it.
            length = BNET_TERMINATE;
        }
        if (length == BNET_TERMINATE) set_terminated();
        b_errno = ENODATA;
        // The caller gets -1 for a signal and finds in `msglen` which one it was. `errors` isn't
        // raised.
        msglen = length;
        return -1;
    }
    m_body_left = length;
    return length;
}

// Takes the next `count` bytes of the body that read_head announced; more than `m_body_left` would
// run into the next message. A short read is an error. The message counts as received with its
// last byte.
bool BSOCK::read_body(char* place, int32_t count) {
    begin_transfer();
    int32_t got = read_bytes(this, place, count);
    int error = errno;
    timer_start = 0;
    if (got != count) {
        b_errno = error ? error : ENODATA;
        ++errors;
        Qmsg(m_jcr, M_ERROR, 0, "Read error from %s:%s:%d: ERR=%s\n", m_who, m_host, m_port, bstrerror());
        return false;
    }
    m_body_left -= count;
    if (m_body_left == 0) in_msg_no++;
    return true;
}

// Returns the length of the message, 0 for an empty one, -1 for a signal, -2 when the connection
// has ended, failed or was interrupted, and -3 when it broke inside a message.
int32_t BSOCK::recv() {
    msg[0] = 0;
    msglen = 0;
    flush_before_input();
    if (is_stop()) return -2;

    int32_t length;
    {
        // Head and body are read under one lock, or a duplicate could take the body for its own
        // length word.
        LinkGuard guard(this, m_link->receive_lock);
        if (!guard.held) return interrupted_receive();
        length = read_head();
        if (length <= 0) return length;
        // The NUL behind the body needs a byte too: a body of 512 bytes doesn't fit into 512, and
        // the buffer grows to 612.
        if (sizeof_pool_memory(msg) <= length) msg = realloc_pool_memory(msg, length + 100);
        if (!read_body(msg, length)) return -3;
    }
    msg[length] = 0;
    msglen = length;
    if (use_bwlimit()) control_bwlimit(packet_size(length));
    return length;
}

// Returns like recv, but leaves the body in the connection for recv_body. The lock is free in
// between, so no other thread may receive until the body is taken. `msg` stays empty.
int32_t BSOCK::recv_head() {
    msg[0] = 0;
    msglen = 0;
    flush_before_input();
    if (is_stop()) return -2;
    LinkGuard guard(this, m_link->receive_lock);
    if (!guard.held) return interrupted_receive();
    int32_t length = read_head();
    if (length > 0) msglen = length;
    return length;
}

// May be called several times for one body, as long as the sum stays within the announced length.
bool BSOCK::recv_body(char* place, int32_t count) {
    ASSERT(count >= 0 && count <= m_body_left);
    if (count == 0) return true;
    if (is_stop()) return false;
    {
        LinkGuard guard(this, m_link->receive_lock);
        // Always false, but the interruption is recorded like that of the other receives.
        if (!guard.held) return interrupted_receive() >= 0;
        if (!read_body(place, count)) return false;
    }
    if (use_bwlimit()) control_bwlimit(count);
    return true;
}

int32_t BSOCK::interrupted_receive() {
    b_errno = ETIMEDOUT;
    ++errors;
    return -2;
}

// Receives until there is something for the caller: a message, an end of data, or a stopped
// socket. Status questions, polls and heartbeats are dealt with here and then the next message is
// read.
static int32_t get(BSOCK* socket, int32_t (BSOCK::*receive)()) {
    for (;;) {
        int32_t n = (socket->*receive)();
        if (n >= 0 || socket->is_stop()) return n;
        auto answer_poll = [socket] {
            socket->is_terminated() ? socket->fsend("2999 Terminate\n") : socket->fsend("2000 OK\n");
        };
        switch (socket->msglen) {
        case BNET_EOD: DMSG(500, "Got BNET_EOD\n"); return n;
        case BNET_EOD_POLL:
            DMSG(500, "Got BNET_EOD_POLL\n");
            answer_poll();
            // The answer has put its own length into `msglen`, 8 for "2000 OK\n"; the caller must
            // find the signal there.
            socket->msglen = BNET_EOD_POLL;
            return n;
        case BNET_STATUS:
            DMSG(500, "Got BNET_STATUS\n");
            socket->fsend("Status OK\n");
            socket->signal(BNET_EOD);
            break;
        case BNET_POLL:
            DMSG(500, "Got BNET_POLL\n");
            answer_poll();
            break;
        case BNET_HEARTBEAT:
        case BNET_HB_RESPONSE: break;
        default: EMSG(M_ERROR, 0, "bget_msg: unknown signal %d\n", socket->msglen); break;
        }
    }
}

int32_t bget_msg(BSOCK* socket) {
    return get(socket, &BSOCK::recv);
}

int32_t bget_head(BSOCK* socket) {
    return get(socket, &BSOCK::recv_head);
}

// Reads bytes without framing, all of them or -1. It neither raises `errors` nor sets `b_errno`. A
// `count` of 0 or less is returned unchanged.
int32_t read_nbytes(BSOCK* socket, char* buffer, int32_t count) {
    if (!socket->m_link) return -1;
    LinkGuard guard(socket, socket->m_link->receive_lock);
    return guard.held && (count <= 0 || read_bytes(socket, buffer, count) == count) ? count : -1;
}

// Writes bytes without framing behind what was gathered, or into the spool file while spooling.
int32_t write_nbytes(BSOCK* socket, const char* buffer, int32_t count) {
    if (!socket->m_link) return -1;
    LinkGuard guard(socket, socket->m_link->send_lock);
    if (!guard.held) return -1;
    if (socket->m_spool) return spool_bytes(socket, buffer, count) ? count : -1;
    iovec part{const_cast<char*>(buffer), static_cast<size_t>(count)};
    return count <= 0 || write_bytes(socket, &part, 1) ? count : -1;
}

const char* bnet_sig_to_ascii(BSOCK* socket) {
    static constexpr struct {
        int32_t signal;
        const char* name;
    } names[] = {
        {BNET_EOD, "BNET_EOD"},
        {BNET_EOD_POLL, "BNET_EOD_POLL"},
        {BNET_STATUS, "BNET_STATUS"},
        {BNET_TERMINATE, "BNET_TERMINATE"},
        {BNET_POLL, "BNET_POLL"},
        {BNET_HEARTBEAT, "BNET_HEARTBEAT"},
        {BNET_HB_RESPONSE, "BNET_HB_RESPONSE"},
        {BNET_SUB_PROMPT, "BNET_SUB_PROMPT"},
        {BNET_TEXT_INPUT, "BNET_TEXT_INPUT"},
    };
    for (const auto& known : names) {
        if (known.signal == socket->msglen) return known.name;
    }
    // One buffer per thread: the text holds until the same thread asks for another unknown signal.
    static thread_local char unknown[30];
    bsnprintf(unknown, sizeof(unknown), "Unknown sig %d", socket->msglen);
    return unknown;
}

// --- Spooling -------------------------------------------------------------------------------------------------------

void BSOCK::set_data_end(int32_t FileIndex) {
    // Keeps the ends of the last two files in the spool. If file 5 ended at 1000 and file 6 ends
    // at 1800, 5 and 1000 become the previous pair. An index that isn't higher changes nothing, so
    // call this after the file's data are spooled.
    if (!m_spool || FileIndex <= m_FileIndex) return;
    m_lastFileIndex = m_FileIndex;
    m_last_data_end = m_data_end;
    m_FileIndex = FileIndex;
    m_data_end = ftello(m_spool_fd);
}

// Sends the messages of the spool file from its beginning. Spooling must be switched off before,
// or send would write them back into the file that is being read.
bool BSOCK::despool(void (*update_attr_spool_size)(ssize_t size), ssize_t total_size) {
    rewind(m_spool_fd);
    posix_fadvise(fileno(m_spool_fd), 0, 0, POSIX_FADV_WILLNEED);
    bool gathering_before = m_gathering;
    start_gathering();

    // Reads exactly `wanted` bytes of a message; reports a file that ends before them.
    auto read_spool = [this](void* place, int32_t wanted) {
        // A length that could not have been sent marks a damaged file: nothing is read for it, and
        // the replay fails.
        size_t got = wanted > MAX_SEND_LENGTH ? 0 : fread(place, 1, static_cast<size_t>(wanted), m_spool_fd);
        if (got == static_cast<size_t>(wanted)) return true;
        berrno be;
        DMSG(400, "nbytes=%d msglen=%d\n", static_cast<int>(got), wanted);
        Qmsg(m_jcr, M_FATAL, 0, "fread attr spool error. Wanted=%d got=%d bytes. ERR=%s\n", wanted,
             static_cast<int>(got), be.bstrerror());
        return false;
    };

    ssize_t size = 0, last = 0;
    uint32_t count = 0;
    bool ok = true;
    // Looking one byte ahead tells an end between two messages, which is normal, from one inside a
    // message, which read_spool reports.
    for (int next = getc(m_spool_fd); ok && next != EOF; next = ok ? getc(m_spool_fd) : EOF) {
        ungetc(next, m_spool_fd);
        int32_t length;
        if (!(ok = read_spool(&length, 4))) break;
        size += 4;
        msglen = static_cast<int32_t>(ntohl(static_cast<uint32_t>(length)));
        if (msglen > 0) {
            if (msglen <= MAX_SEND_LENGTH) msg = check_pool_memory_size(msg, msglen + 1);
            if (!(ok = read_spool(msg, msglen))) break;
            size += msglen;
            if (++count % 64 == 0) {
                // Reports the growth since the last call, heads included: 64 messages of 100 bytes
                // make 6656.
                update_attr_spool_size(size - last);
                last = size;
            }
        }
        if (!send() || (m_jcr && m_jcr->is_job_canceled())) {
            m_gathering = gathering_before;
            return false;
        }
    }
    bool all_sent = flush();
    m_gathering = gathering_before;
    // Settles the difference, so that the reported sizes add up to `total_size` even if reading
    // failed. A failed send or a canceled job returns before this.
    update_attr_spool_size(total_size - last);
    if (!ok) return false;
    // getc gives EOF for a read error too, so the loop alone can't tell it from the end of the
    // file.
    if (ferror(m_spool_fd)) {
        Qmsg(m_jcr, M_FATAL, 0, "fread attr spool I/O error.\n");
        return false;
    }
    return all_sent;
}

// --- Bandwidth ------------------------------------------------------------------------------------------------------

void BSOCK::control_bwlimit(int bytes) {
    // `m_nb_bytes` counts the bytes that the passing time hasn't yet paid for. At a limit of
    // 1,000,000 bytes per second, 50,000 bytes after 20,000 microseconds leave 30,000, and the
    // thread sleeps for 30,000 microseconds.
    if (bytes == 0) return;
    btime_t now = get_current_btime();
    btime_t elapsed = now - m_last_tick;
    m_nb_bytes += bytes;
    if (elapsed >= 0 && elapsed < 100) return; // settled later
    if (elapsed < 0 || elapsed > 10000000) {   // the first transfer, a long pause, or the clock was set back
        m_nb_bytes = bytes;
        m_last_tick = now;
        return;
    }
    const int64 limit = m_bwlimit; // another thread may just have lifted it
    // A limit of 0 would make the division below one by zero.
    if (limit <= 0) return;
    double bytes_per_microsecond = static_cast<double>(limit) / 1000000.0;
    m_nb_bytes -= static_cast<int64>(static_cast<double>(elapsed) * bytes_per_microsecond);
    // Slow times earn no credit, or a burst above the limit could follow them.
    if (m_nb_bytes < 0) m_nb_bytes = 0;
    int64 wait = static_cast<int64>(static_cast<double>(m_nb_bytes) / bytes_per_microsecond);
    if (wait > 100) {
        constexpr int64 longest = LOOK_MILLISECONDS * 1000;
        // Sleeps in slices, so that a canceled or timed-out transfer doesn't sit out a long pause.
        for (; wait > 0 && !is_interrupted(this); wait -= longest) {
            bmicrosleep(0, static_cast<int32_t>(wait < longest ? wait : longest));
        }
        m_last_tick = get_current_btime();
        m_nb_bytes = 0;
    } else {
        // Too short a pause to sleep for: the unpaid bytes stay in `m_nb_bytes` and count at the
        // next transfer.
        m_last_tick = now;
    }
}

bool BSOCK::is_error() {
    // Sets errno as a side effect, also when there is no error, so that the caller can format the
    // cause right after.
    errno = b_errno;
    return errors != 0;
}
