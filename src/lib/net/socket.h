// One TCP connection that carries framed messages: how all daemons and consoles talk to each other.
//
// One message on the wire:
//
//   offset  size    content
//   0       4       length word, signed, big-endian: >0 length of the body; 0 empty message; <0 a signal (netsignals.h)
//   4       length  body; text goes without its NUL
//
// A sender refuses a body over 4,000,000 bytes. A receiver takes at most 1,000,000 and treats more as the end of the
// conversation. One thread at a time uses a BSOCK. Another thread takes a duplicate (dup_bsock) of it: whole messages
// of a socket and its duplicates exclude each other on the wire, and one that waits for input keeps nobody from
// sending. The creator closes and destroys it.
//
// Sending a stream of records at full speed (file data, attributes):
//
//    socket->start_gathering();                                   // small messages now wait for each other
//    socket->fsend("%ld %d 0", file_index, stream);               // gathered
//    socket->send_data(buffer, bytes_read);                       // goes out from `buffer`, with what was gathered
//    socket->end_record();                                        // BNET_EOD inside the stream: gathered
//    ...
//    if (!socket->signal(BNET_EOD)) ...                           // ends the phase: everything is on its way, or false
//    socket->stop_gathering();
//
// Receiving a body where it belongs, without a copy in between:
//
//    int32_t length = socket->recv_head();                        // as recv, but the body still waits
//    if (length > 0 && socket->recv_body(place, length)) ...      // also in parts, into several places
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstdarg>
#include <cstdio>
#include <utility>

#include "lib/core/memory.h"
#include "lib/core/types.h"
#include "lib/job/jcr.h"
#include "lib/net/netsignals.h"
#include "lib/text/format.h"

inline constexpr int32_t MAX_SEND_LENGTH = 4000000;
inline constexpr int32_t MAX_RECV_LENGTH = 1000000;
inline constexpr int32_t DEFAULT_NETWORK_BUFFER_SIZE = 65536;
inline constexpr utime_t DEFAULT_SOCKET_TIMEOUT = 200 * 86400;

struct btimer_t;
struct SocketLink; // lib/net/socket_link.h

struct BSOCK : public SMARTALLOC {
    // --- used directly by the daemons --------------------------------------------------------------------------------
    Shared<uint64> read_seqno;   // recv calls that got past the entry checks
    POOLMEM* msg;                // body of the last message received, or the body to send; grows, so never keep it
    POOLMEM* errmsg;             // text of the last error
    RES* res;                    // resource that the connection belongs to; set by the daemons
    FILE* m_spool_fd;            // spool file while spooling is on; the daemon opens and closes it
    TLS_Connection* tls;         // active TLS session
    IPADDR* src_addr;            // local address that outgoing connections bind to
    uint32_t in_msg_no;          // messages received, without signals
    uint32_t out_msg_no;         // messages sent, signals included
    int32_t msglen;              // length of the body in `msg`, or the (negative) signal
    Shared<utime_t> timer_start; // watchdog_steady_time when the read or write in progress began; 0: none
    Shared<utime_t> timeout;     // seconds that one read or write may stall
    int m_fd;
    int b_errno; // last error number
    int m_blocking;
    Shared<int> errors; // hard errors; any stops further sending and receiving
    Shared<bool> m_suppress_error_msgs;
    struct sockaddr_storage client_addr; // peer, as accepted or connected
    struct sockaddr_storage peer_addr;   // peer, as filled by get_peer

    // --- sending and receiving ---------------------------------------------------------------------------------------
    // Sends msg[0, msglen) as one message, or only the length word when msglen <= 0. False: nothing more will work on
    // this connection, and a job message has said why (unless suppressed).
    bool send();

    // Formats into `msg` and sends it. The arguments may point into `msg` itself.
    template<class... A>
    bool fsend(checked_format<A...> format, A... args) {
        return fsend_unchecked(format.text, args...);
    }
    bool fsend_unchecked(const char* format, ...);

    // Sends a signal of netsignals.h, and with it everything that was gathered.
    bool signal(int32_t signal);

    // Receives one message into `msg`: its length; 0 an empty message; -1 a signal (its value in msglen); -2 end of
    // file or no usable connection; -3 a message cut short.
    int32_t recv();

    // Sends `length` bytes of the caller's memory as one message. They aren't copied (a few are, while gathering), may
    // lie anywhere, and are free again when this returns. `msg` and `msglen` stay as they are.
    bool send_data(const char* data, int32_t length);

    // Exchanges the messages of two sockets: one that is passed on needn't be copied.
    void swap_msgs(BSOCK* other) {
        std::swap(msg, other->msg);
        std::swap(msglen, other->msglen);
    }

    // Sends the text as one message and the data as the next, in one system call. Formats into `msg` as fsend does.
    template<class... A>
    bool fsend_with_data(const char* data, int32_t length, checked_format<A...> format, A... args) {
        return fsend_with_data_unchecked(data, length, format.text, args...);
    }
    bool fsend_with_data_unchecked(const char* data, int32_t length, const char* format, ...);

    // The same for a message on which nobody waits: it may wait for others also while the socket doesn't gather. The
    // next message of any other kind takes it along.
    bool send_data_later(const char* data, int32_t length);

    // Sends `count` messages that lie in memory as they go over the wire, `length` bytes with their length words.
    bool send_framed(const char* messages, int32_t length, uint32_t count);

    // Somebody keeps messages for this socket (not for its duplicates) and sends them with send_framed. `release` is
    // called before any other message goes out and before this socket receives; false: the connection is of no more
    // use. Null ends it.
    void keep_back(bool (*release)(void* context), void* context) {
        m_release = release;
        m_release_context = context;
    }

    // While a socket gathers, small messages wait in a buffer and go out together, so true only means that nothing has
    // failed so far. What waits is sent when the buffer is full or 0.1 s old at the next message, with any large
    // message or signal(), before this socket receives or waits for input, by flush(), stop_gathering() and close(). So
    // it never holds back a message on which the peer waits, provided that the sender goes on sending or ends with one
    // of these.
    void start_gathering() { m_gathering = true; }
    bool stop_gathering();
    bool flush();      // false: something that was sent before is lost; the connection is of no more use
    bool end_record(); // sends BNET_EOD as the end of one record of a stream: it may be gathered

    // Receives the head of a message: results as recv, but of a positive length the body still waits. recv_body then
    // takes the next `count` bytes of it, at most what is left; false: cut short, a job message has said so. The next
    // recv or recv_head skips what wasn't taken. Between the calls no duplicate may receive.
    int32_t recv_head();
    bool recv_body(char* place, int32_t count);
    int32_t body_left() const { return m_body_left; }

    // Sends the spool file's messages. The callback is told how many bytes of `total_size` were handled since its last
    // call. False: the file can't be read, a message couldn't be sent, or the job was cancelled.
    bool despool(void (*update_attr_spool_size)(ssize_t size), ssize_t total_size);

    // --- life --------------------------------------------------------------------------------------------------------
    void init();
    void fin_init(JCR* jcr, int fd, const char* who, const char* host, int port, const struct sockaddr* client_address);

    // Connects, trying again every `retry_interval` seconds until `max_retry_time` is over. False: the job has a fatal
    // message, or was cancelled.
    bool connect(JCR* jcr, int retry_interval, utime_t max_retry_time, utime_t heart_beat, const char* name,
                 const char* host, const char* service, int port, int verbose);
    bool open(JCR* jcr, const char* name, const char* host, const char* service, int port, utime_t heart_beat,
              int* fatal); // one pass over the host's addresses
    bool set_source_address(dlist* addresses);

    // Logs a console program in to a director, over a fresh connection. `reply` receives the director's greeting, or
    // what went wrong.
    bool authenticate_director(const char* name, const char* secret, TLS_Context* tls_context, char* reply,
                               int reply_size);
    void free_tls(); // goes on in clear text
    void close();
    void destroy(); // closes, then frees this object

    // --- control -----------------------------------------------------------------------------------------------------
    bool set_buffer_size(uint32_t size, int which); // which: 1 receive, 2 send
    int set_nonblocking();
    int set_blocking();
    void restore_blocking(int flags);
    int wait_data(int seconds, int microseconds = 0);      // 1 input waits, 0 time is over, -1 error
    int wait_data_intr(int seconds, int microseconds = 0); // the same, but -1 when a signal interrupts it
    void set_killable(bool killable);
    void start_timer(int seconds); // marks the socket timed out and interrupts the calling thread when it expires
    void stop_timer();
    int get_peer(char* buffer, socklen_t size);
    const char* bstrerror();
    // For programs that share a socket between threads: whole messages of a socket exclude each other in any case.
    bool set_locking() { return true; }
    void clear_locking() {}
    void set_longest_message(int32_t length) { m_longest = length; } // that is received; MAX_RECV_LENGTH unless set
    void set_bwlimit(int64 bytes_per_second) { m_bwlimit = bytes_per_second; }
    bool use_bwlimit() const { return m_bwlimit > 0; }
    void control_bwlimit(int bytes);

    void set_data_end(int32_t FileIndex); // while spooling: where the data of this file begins
    boffset_t get_last_data_end() const { return m_last_data_end; }
    int32_t get_lastFileIndex() const { return m_lastFileIndex; }
    void set_spooling() { m_spool = true; }
    void clear_spooling() { m_spool = false; }
    bool is_spooling() const { return m_spool; }

    JCR* jcr() const { return m_jcr; }
    JCR* get_jcr() const { return m_jcr; }
    void set_jcr(JCR* jcr) { m_jcr = jcr; }
    char* who() const { return m_who; }
    char* host() const { return m_host; }
    int port() const { return m_port; }
    void set_who(char* who) { m_who = who; }     // takes the text (bmalloc'ed)
    void set_host(char* host) { m_host = host; } // takes the text (bmalloc'ed)
    void set_port(int port) { m_port = port; }

    bool is_open() const { return !m_closed; }
    bool is_closed() const { return m_closed; }
    bool is_duped() const { return m_duped; }
    bool is_terminated() const { return m_terminated; }
    bool is_timed_out() const { return m_timed_out; }
    bool is_stop() const { return errors != 0 || m_terminated || m_closed; }
    bool is_error(); // errors != 0; copies b_errno into errno
    void set_closed() { m_closed = true; }
    void set_duped() { m_duped = true; }
    void set_terminated() { m_terminated = true; }
    void set_timed_out() { m_timed_out = true; }
    void clear_timed_out() { m_timed_out = false; }
    void suppress_error_messages(bool suppress) { m_suppress_error_msgs = suppress; }

    // --- inside ------------------------------------------------------------------------------------------------------
    // The parts of send and recv. Their refusals and errors are job messages.
    struct Frame {
        const char* body;
        int32_t length; // <= 0: only the length word
    };
    bool send_frames(const Frame* frames, int count, bool may_gather);
    bool may_send(int32_t length);
    bool after_send(bool ok, int32_t total);
    void format_message(const char* format, va_list arguments);
    void flush_before_input();
    int32_t interrupted_receive();
    int32_t read_head();
    bool read_body(char* place, int32_t count);
    void begin_transfer();

    BSOCK* m_next;
    JCR* m_jcr;         // job that the socket serves; target of its messages
    SocketLink* m_link; // what it shares with its duplicates: locks, read-ahead, gathered messages
    char* m_who;
    char* m_host;
    int m_port;
    btimer_t* m_tid;
    boffset_t m_data_end;
    boffset_t m_last_data_end;
    int32_t m_FileIndex;
    int32_t m_lastFileIndex;
    Shared<bool> m_timed_out;
    Shared<bool> m_terminated;
    Shared<bool> m_closed;
    bool m_duped;
    bool m_spool;
    bool m_gathering;
    int32_t m_body_left;
    int32_t m_longest;
    POOLMEM* m_spare; // fsend formats here first, since its arguments may lie in msg
    bool (*m_release)(void* context);
    void* m_release_context;
    Shared<int64> m_bwlimit; // another thread may change it
    int64 m_nb_bytes;
    btime_t m_last_tick;
};

BSOCK* new_bsock(); // closed; connect or open makes it usable
BSOCK* init_bsock(JCR* jcr, int fd, const char* who, const char* host, int port, const struct sockaddr* client_address);
BSOCK* dup_bsock(BSOCK* socket); // its own message buffer over the same connection; closing it leaves that open

// recv that answers the housekeeping signals itself; returns data, an empty message, any other signal, or a failure.
int32_t bget_msg(BSOCK* socket);
int32_t bget_head(BSOCK* socket); // the same with recv_head

// Raw bytes of the connection, for what isn't framed: the count, or -1.
int32_t read_nbytes(BSOCK* socket, char* buffer, int32_t count);
int32_t write_nbytes(BSOCK* socket, const char* buffer, int32_t count);
const char* bnet_sig_to_ascii(BSOCK* socket);

dlist* bnet_host2ipaddrs(const char* host, int family, const char** error);
const char* resolv_host(int family, const char* host, dlist* addresses);
