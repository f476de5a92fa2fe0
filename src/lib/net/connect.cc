// Making sockets, connecting them to a host, controlling their descriptors, and closing them.
#include <arpa/inet.h>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/job/time_limits.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"
#include "lib/net/peer.h"
#include "lib/net/socket.h"
#include "lib/net/socket_link.h"
#include "lib/net/tls.h"

// --- Life -----------------------------------------------------------------------------------------------------------

void BSOCK::init() {
    *this = BSOCK();
    // Negative means that there is no descriptor, since 0 would be a valid one; close_connection()
    // and wait_for_input() test for it.
    m_fd = -1;
    // A new socket counts as closed until init_bsock() or open() clears the mark, so close() on
    // one that never got a connection returns at once.
    set_closed();
    set_terminated();
    m_blocking = 1;
    m_longest = MAX_RECV_LENGTH;
    msg = get_pool_memory(PM_BSOCK);
    errmsg = get_pool_memory(PM_MESSAGE);
    msg[0] = errmsg[0] = 0;
    timeout = DEFAULT_SOCKET_TIMEOUT;
}

// The caller ends the life of the object with destroy(), which also deletes it.
BSOCK* new_bsock() {
    BSOCK* socket = new BSOCK;
    socket->init();
    return socket;
}

// A socket and its duplicates share one link. dup_bsock() counts a copy in, this counts one out,
// and the last one out deletes it. So a copy can still read `closed` in the link after the
// original socket is gone.
static void release_link(BSOCK* socket) {
    if (socket->m_link && --socket->m_link->users == 0) delete socket->m_link;
    socket->m_link = nullptr;
}

// Copies before it frees, so `text` may be the very string that `owned` holds. A null text leaves
// a null pointer.
static void replace_text(char*& owned, const char* text) {
    char* copy = text ? bstrdup(text) : nullptr;
    bfree_and_null(owned);
    owned = copy;
}

// For a family other than the two, just the family field counts, so fin_init() reads nothing
// behind an address whose size it doesn't know.
static socklen_t address_length(const sockaddr* address) {
    switch (address->sa_family) {
    case AF_INET: return sizeof(sockaddr_in);
    case AF_INET6: return sizeof(sockaddr_in6);
    default: return sizeof(address->sa_family);
    }
}

// Makes a connected descriptor the socket's own and replaces what was left of an earlier
// connection. It leaves the closed and terminated marks alone: init_bsock() and open() clear them
// afterwards.
void BSOCK::fin_init(JCR* jcr, int fd, const char* who, const char* host, int port,
                     const struct sockaddr* client_address) {
    DMSG(100, "who=%s host=%s port=%d\n", who, host, port);
    m_fd = fd;
    replace_text(m_who, who);
    replace_text(m_host, host);
    set_port(port);
    // Cleared first, because the new address may be shorter than the storage, or null.
    client_addr = {};
    if (client_address) memcpy(&client_addr, client_address, address_length(client_address));
    set_jcr(jcr);
    // A new connection needs a new link. Duplicates of the earlier connection keep the old one, in
    // which `closed` stays set, and so don't take the new descriptor for theirs.
    release_link(this);
    m_link = new SocketLink;
    m_body_left = 0;
    m_gathering = false;

    // Messages that belong together leave in one call, so holding back the last small packet gains nothing. The time
    // limits end nothing: a signal that comes just before a system call interrupts nothing, and after each limit the
    // transfer looks whether it was stopped. Neither exists for every kind of descriptor.
    int on = 1;
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    // The microseconds of a timeval must stay below 1000000, so this form holds for a
    // LOOK_MILLISECONDS below 1000; a longer step would need the seconds too.
    const timeval look = {0, LOOK_MILLISECONDS * 1000};
    setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &look, sizeof(look));
    setsockopt(fd, SOL_SOCKET, SO_SNDTIMEO, &look, sizeof(look));
}

BSOCK* init_bsock(JCR* jcr, int fd, const char* who, const char* host, int port,
                  const struct sockaddr* client_address) {
    BSOCK* socket = new_bsock();
    socket->fin_init(jcr, fd, who, host, port, client_address);
    socket->m_closed = false;
    socket->m_terminated = false;
    return socket;
}

// Often called while another thread is using the socket: reads only what transfers don't change.
BSOCK* dup_bsock(BSOCK* socket) {
    BSOCK* copy = new_bsock();
    // The same descriptor number, not a second descriptor. The original remains the owner;
    // set_duped() below keeps close() of the copy from closing it or freeing the shared TLS
    // connection.
    copy->m_fd = socket->m_fd;
    // Through the link the copy learns that the original has closed the descriptor, since its own
    // m_fd keeps the old number.
    copy->m_link = socket->m_link;
    if (copy->m_link) copy->m_link->users++;
    copy->tls = socket->tls;
    copy->res = socket->res;
    copy->m_jcr = socket->m_jcr;
    replace_text(copy->m_who, socket->m_who);
    replace_text(copy->m_host, socket->m_host);
    copy->m_port = socket->m_port;
    // A copy of its own, because destroy() of either socket deletes its src_addr.
    if (socket->src_addr) copy->src_addr = new IPADDR(*socket->src_addr);
    copy->client_addr = socket->client_addr;
    copy->peer_addr = socket->peer_addr;
    copy->timeout = socket->timeout;
    copy->errors = socket->errors;
    copy->m_suppress_error_msgs = socket->m_suppress_error_msgs;
    copy->m_closed = socket->m_closed;
    copy->m_terminated = socket->m_terminated;
    copy->m_blocking = socket->m_blocking;
    copy->m_bwlimit = socket->m_bwlimit;
    copy->m_spool_fd = socket->m_spool_fd;
    copy->m_spool = socket->m_spool;
    copy->set_duped();
    return copy;
}

void BSOCK::free_tls() {
    if (!tls) return;
    free_tls_connection(tls);
    tls = nullptr;
    // Without a descriptor fcntl() would fail, and descriptor_flags() reports that with M_ABORT.
    if (m_fd >= 0) set_blocking(); // as it was before the handshake
}

// When the network is silent, the system tries an open connection again for a quarter of an hour. A closed one it would give
// up within two minutes of silence, and with it a daemon's last word, that a job is done.
static void let_last_words_arrive(int fd) {
    const unsigned milliseconds = 15 * 60 * 1000;
    setsockopt(fd, IPPROTO_TCP, TCP_USER_TIMEOUT, &milliseconds, sizeof(milliseconds));
}

// The order matters: the TLS farewell needs the open descriptor, and the link must be marked
// before the descriptor goes.
static void close_connection(BSOCK* socket) {
    if (socket->tls) {
        // After an error or a timeout the farewell is left out, as it would go over a connection
        // that no longer works.
        if (socket->errors == 0 && !socket->m_timed_out) tls_bsock_shutdown(socket);
        socket->free_tls();
    }
    // Before the close, because the system may give the number to the next file or socket opened.
    // A duplicate that still used it would then read from a foreign connection.
    if (socket->m_link) socket->m_link->closed = true;
    if (socket->m_fd < 0) return;
    if (socket->m_timed_out) {
        // Ends both directions at once, which also wakes a thread that is blocked on the
        // descriptor; closing alone doesn't do that.
        shutdown(socket->m_fd, SHUT_RDWR);
    } else {
        let_last_words_arrive(socket->m_fd);
    }
    ::close(socket->m_fd);
    socket->m_fd = -1;
}

void BSOCK::close() {
    if (m_closed) return;
    // What is still held back has to leave while the descriptor and TLS exist, thus before the
    // loop. A duplicate leaves this to the original, and on a stopped or timed out connection it
    // is not tried.
    if (!m_duped && !is_stop() && !m_timed_out) flush();
    // Closes the sockets chained behind this one too. Each is judged by its own marks, so a
    // duplicate in the chain is marked closed but its descriptor stays open.
    for (BSOCK* socket = this; socket; socket = socket->m_next) {
        if (socket->m_closed) continue;
        socket->set_closed();
        socket->set_terminated();
        if (!socket->m_duped) close_connection(socket);
    }
}

// Frees the whole chain, since each socket destroys the next one before it deletes itself. No
// pointer to any of them may be used afterwards.
void BSOCK::destroy() {
    close();
    if (!msg) assertion_failed(__FILE__, __LINE__, "Two calls to destroy socket");
    free_and_null_pool_memory(msg);
    free_and_null_pool_memory(errmsg);
    free_and_null_pool_memory(m_spare);
    bfree_and_null(m_who);
    bfree_and_null(m_host);
    delete src_addr;
    src_addr = nullptr;
    // After close(), which still writes to the link.
    release_link(this);
    if (m_next) m_next->destroy();
    delete this;
}

// --- Connecting -----------------------------------------------------------------------------------------------------

bool has_hung_up(const BSOCK* connection) {
    // Asks for the hang-up alone, so waiting data doesn't count as one. poll() reports errors and
    // invalid descriptors without being asked, and these count too. The time limit of 0 makes it
    // return at once.
    pollfd peer{connection->m_fd, POLLRDHUP, 0};
    return connection->is_stop() || poll(&peer, 1, 0) > 0;
}

// Calls open() until it succeeds, reports a fatal error, the job is cancelled or the time is over.
// The time is checked after the pause: with an interval of 10 s and a limit of 25 s, attempts that
// fail at once start at 0, 10 and 20 s, and at 30 s it gives up. A limit of 0 allows one attempt.
bool BSOCK::connect(JCR* jcr, int retry_interval, utime_t max_retry_time, utime_t heart_beat, const char* name,
                    const char* host, const char* service, int port, int verbose) {
    const utime_t give_up = time(nullptr) + max_retry_time;
    btimer_t* timer = nullptr;
    if (max_retry_time != 0) timer = start_thread_timer(jcr, pthread_self(), static_cast<uint32_t>(max_retry_time));

    bool ok;
    int fatal = 0;
    utime_t until_warning = 0;
    while (!(ok = open(jcr, name, host, service, port, heart_beat, &fatal))) {
        // Looked at right after open(), which sets errno as its last step when no address could be
        // reached; later calls may change it.
        bool interrupted = errno == EINTR;
        if (interrupted) errno = ETIMEDOUT; // a host that doesn't answer, unless the time isn't over
        berrno be;
        // Leaves without a message of its own: open() has reported a fatal error already, and a
        // cancelled job needs none.
        if (fatal || (jcr && jcr->is_job_canceled())) break;
        if (interrupted && time(nullptr) < give_up) continue; // the signal was meant for something else
        DMSG(50, "Unable to connect to %s on %s:%d. ERR=%s\n", name, host, port, be.bstrerror());
        // The first failure is not reported, as 0 isn't negative. With an interval of 10 s the
        // second one finds -10, warns and sets 300; the next warning comes 31 rounds later, when
        // the count is at -10 again.
        if (until_warning < 0) {
            until_warning = 5 * 60;
            if (verbose) {
                Qmsg(jcr, M_WARNING, 0, "Could not connect to %s on %s:%d. ERR=%s\nRetrying ...\n", name, host, port,
                     be.bstrerror());
            }
        }
        // In short steps, since a signal that comes just before a sleep doesn't end it.
        for (int i = 0; i < retry_interval && !(jcr && jcr->is_job_canceled()); i++) bmicrosleep(1, 0);
        if ((jcr && jcr->is_job_canceled()) || has_lost_director(jcr)) break;
        if (time(nullptr) >= give_up) {
            Qmsg(jcr, M_FATAL, 0, "Unable to connect to %s on %s:%d. ERR=%s\n", name, host, port, be.bstrerror());
            break;
        }
        until_warning -= retry_interval;
    }
    // All ways out of the loop lead here. A timer left running would later hit this thread while
    // it does something else.
    if (timer) stop_thread_timer(timer);
    return ok;
}

// A host that is gone, or behind a firewall that answers nothing, lets the call wait for two minutes. So that a cancelled
// job needn't, it goes on in short steps; and while the host has other addresses, it isn't worth more than a few seconds.
static bool connect_to(JCR* jcr, int fd, const sockaddr* address, bool has_others) {
    // About five seconds, counted in steps: steps of 100 ms would make it 50.
    constexpr int MOST_STEPS = 5000 / LOOK_MILLISECONDS;
    const timeval look = {0, LOOK_MILLISECONDS * 1000};
    setsockopt(fd, SOL_SOCKET, SO_SNDTIMEO, &look, sizeof(look));
    // The send limit also bounds connect(). When it runs out, the attempt goes on in the kernel,
    // and calling again waits for the same attempt: the first call ends with EINPROGRESS, later
    // ones with EALREADY. Other errors, EINTR among them, end the loop and stay in errno for the
    // caller.
    for (int step = 0; ::connect(fd, address, address_length(address)) < 0; step++) {
        bool waits = errno == EINPROGRESS || errno == EALREADY;
        if (!waits || (jcr && jcr->is_job_canceled())) return false;
        if (has_others && step >= MOST_STEPS) {
            // Otherwise the caller would report an operation in progress instead of a host that
            // doesn't answer.
            errno = ETIMEDOUT;
            return false;
        }
    }
    return true;
}

// A refused option gives just a warning, since the connection works without it. A heart_beat of 0
// keeps the system's own idle time; otherwise it is the number of silent seconds before the first
// probe.
static void keep_alive(JCR* jcr, int fd, utime_t heart_beat) {
    int on = 1;
    if (setsockopt(fd, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof(on)) < 0) {
        berrno be;
        Qmsg(jcr, M_WARNING, 0, "Cannot set SO_KEEPALIVE on socket: %s\n", be.bstrerror());
    }
    int idle = static_cast<int>(heart_beat);
    if (idle != 0 && setsockopt(fd, IPPROTO_TCP, TCP_KEEPIDLE, &idle, sizeof(idle)) < 0) {
        berrno be;
        Qmsg(jcr, M_WARNING, 0, "Cannot set TCP_KEEPIDLE on socket: %s\n", be.bstrerror());
    }
}

// A source address reaches only hosts of its own family: leaves out the other addresses of a host that has both.
static void keep_family(dlist* addresses, int family) {
    // If the host has no address of the family, all of them stay, so that the list doesn't become
    // empty and the attempt fails with a real error.
    bool any = false;
    for (IPADDR* address : items_of<IPADDR>(addresses)) any |= address->get_family() == family;
    for (auto* address = static_cast<IPADDR*>(addresses->first()); any && address;) {
        // Fetched before the removal, because the link to the next entry lies inside the entry
        // that is deleted.
        auto* next = static_cast<IPADDR*>(addresses->next(address));
        if (address->get_family() != family) {
            addresses->remove(address);
            delete address;
        }
        address = next;
    }
}

// Tries the addresses of the host in the order of the list and keeps the first that answers.
// `fatal` is set for errors that another attempt wouldn't cure, and cleared if a later address
// connects; the caller starts it at 0. When no address connects, errno holds the error of the last
// one tried.
bool BSOCK::open(JCR* jcr, const char* name, const char* host, const char* /*service*/, int port, utime_t heart_beat,
                 int* fatal) {
    const char* reason = "";
    dlist* addresses = bnet_host2ipaddrs(host, 0, &reason);
    if (!addresses) {
        Qmsg(jcr, M_ERROR, 0, "gethostbyname() for host \"%s\" failed: ERR=%s\n", host, reason);
        DMSG(100, "bnet_host2ipaddrs() for host %s failed: ERR=%s\n", host, reason);
        *fatal = 1;
        return false;
    }
    // A repeated address would cost the same wait again, and would make connect_to() believe that
    // there is another one to try.
    remove_duplicate_addresses(addresses);
    if (src_addr) keep_family(addresses, src_addr->get_family());
    for (IPADDR* address : items_of<IPADDR>(addresses)) address->set_port_net(htons(static_cast<uint16_t>(port)));

    int connected = -1, error = 0;
    for (IPADDR* address : items_of<IPADDR>(addresses)) {
        char current[256], all[256 * 10];
        DMSG(100, "Current %sAll %s\n", address->build_address_str(current, sizeof(current)),
             build_addresses_str(addresses, all, sizeof(all)));
        int fd = ::socket(address->get_family(), SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (fd < 0) {
            error = errno;
            berrno be;
            // A system without IPv6, for example, refuses that family. This is no reason to give
            // up, as the next address may be of the other one.
            if (error != EAFNOSUPPORT) {
                *fatal = 1;
                PMSG(0, "Socket open error. proto=%d port=%d. ERR=%s\n", address->get_family(), port, be.bstrerror());
                Qmsg(jcr, M_ERROR, 0, "Socket open error. proto=%d port=%d. ERR=%s\n", address->get_family(), port,
                     be.bstrerror());
            }
            continue;
        }
        // Has to come before connecting, since connect() would otherwise choose the source address
        // itself.
        if (src_addr && bind(fd, src_addr->get_sockaddr(), static_cast<socklen_t>(src_addr->get_sockaddr_len())) < 0) {
            error = errno;
            berrno be;
            *fatal = 1;
            PMSG(0, "Source address bind error. proto=%d. ERR=%s\n", src_addr->get_family(), be.bstrerror());
            Qmsg(jcr, M_ERROR, 0, "Source address bind error. proto=%d. ERR=%s\n", src_addr->get_family(),
                 be.bstrerror());
            ::close(fd);
            continue;
        }
        keep_alive(jcr, fd, heart_beat);
        if (!connect_to(jcr, fd, address->get_sockaddr(), addresses->next(address) != nullptr)) {
            error = errno;
            ::close(fd);
            continue;
        }
        *fatal = 0;
        connected = fd;
        // From here on the socket owns the descriptor, and close() closes it.
        fin_init(jcr, fd, name, host, port, address->get_sockaddr());
        break;
    }
    free_addresses(addresses);
    if (connected < 0) {
        berrno be;
        DMSG(50, "Could not connect to server %s %s:%d. ERR=%s\n", name, host, port, be.bstrerror(error));
        // Set last, because the debug output may change errno, and connect() reads it to tell an
        // interruption from a failure.
        errno = error;
        return false;
    }

    m_closed = m_duped = m_spool = false;
    m_timed_out = m_terminated = m_suppress_error_msgs = false;
    errors = 0;
    m_blocking = 0;
    DMSG(50, "OK connected to server  %s %s:%d.\n", name, host, port);
    return true;
}

// Takes effect with the next open(). Just the first entry counts, and it is copied, so the list
// remains the caller's. A null or empty list, or a default entry, removes an earlier source
// address.
bool BSOCK::set_source_address(dlist* addresses) {
    delete src_addr;
    src_addr = nullptr;
    auto* source = addresses ? static_cast<IPADDR*>(addresses->first()) : nullptr;
    // That of an item which nobody has set names no address, only a family.
    if (source && source->get_type() != IPADDR::R_DEFAULT) src_addr = new IPADDR(*source);
    return true;
}

// --- Host names -----------------------------------------------------------------------------------------------------

static IPADDR* append_address(dlist* addresses, int family) {
    // Stands for any address of the family until the caller sets one; bnet_host2ipaddrs() relies
    // on that for an empty host. The list owns the entry.
    auto* entry = new IPADDR(family);
    entry->set_type(IPADDR::R_MULTIPLE);
    addresses->append(entry);
    return entry;
}

// Appends what it finds and returns null, or returns the reason of the failure, a text that must
// not be freed.
const char* resolv_host(int family, const char* host, dlist* addresses) {
    addrinfo hints{}, *found = nullptr;
    hints.ai_family = family;
    // Without a type and protocol, getaddrinfo() would return each address several times, once for
    // each kind of socket.
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    int status = getaddrinfo(host, nullptr, &hints, &found);
    if (status != 0) return gai_strerror(status);
    for (addrinfo* one = found; one; one = one->ai_next) {
        if (one->ai_family == AF_INET) {
            append_address(addresses, AF_INET)->set_addr4(&reinterpret_cast<sockaddr_in*>(one->ai_addr)->sin_addr);
        } else if (one->ai_family == AF_INET6) {
            append_address(addresses, AF_INET6)->set_addr6(&reinterpret_cast<sockaddr_in6*>(one->ai_addr)->sin6_addr);
        }
    }
    freeaddrinfo(found);
    return nullptr;
}

// The caller frees the list with free_addresses(). `family` 0 means both; it chooses the any
// addresses and the lookup of names, while a numeric address is taken whatever its family. `error`
// is set just when the result is null.
dlist* bnet_host2ipaddrs(const char* host, int family, const char** error) {
    dlist* addresses = new dlist(&IPADDR::link);
    in_addr address4;
    in6_addr address6;
    if (!host || !*host) {
        if (family != AF_INET6) append_address(addresses, AF_INET);
        if (family != AF_INET) append_address(addresses, AF_INET6);
    } else if (inet_aton(host, &address4)) {
        // inet_aton() also accepts short forms: "10.1" is 10.0.0.1. Such a text is not looked up
        // as a name.
        append_address(addresses, AF_INET)->set_addr4(&address4);
    } else if (inet_pton(AF_INET6, host, &address6) == 1) {
        append_address(addresses, AF_INET6)->set_addr6(&address6);
    } else {
        const char* reason;
        if (family != 0) {
            reason = resolv_host(family, host, addresses);
        } else {
            // The reason of this lookup is dropped, since many hosts have no IPv6 address. Its
            // entries come first in the list, so open() tries them first.
            resolv_host(AF_INET6, host, addresses);
            reason = resolv_host(AF_INET, host, addresses);
        }
        if (addresses->empty()) {
            free_addresses(addresses);
            *error = reason ? reason : "no address";
            return nullptr;
        }
    }
    return addresses;
}

// --- The descriptor -------------------------------------------------------------------------------------------------

// Sets one of the kernel's buffers, smaller if it refuses. Returns the size reached.
static int32_t set_kernel_buffer(BSOCK* socket, int option, int32_t wanted, int debug) {
    int32_t size = wanted;
    // Goes down by 1024 bytes for each refusal: 4096, 3072, 2048. A size of 1024 or less is not
    // offered to the kernel.
    while (size > 1024 && setsockopt(socket->m_fd, SOL_SOCKET, option, &size, sizeof(size)) < 0) {
        berrno be;
        Qmsg(socket->m_jcr, M_ERROR, 0, "sockopt error: %s\n", be.bstrerror());
        size -= 1024;
    }
    DMSG(debug, "set network buffer size=%d\n", size);
    if (size != wanted) Qmsg(socket->m_jcr, M_WARNING, 0, "Warning network buffer = %d bytes not max size.\n", size);
    return size;
}

// Bit 1 of `which` stands for the receive buffer, bit 2 for the send buffer, so 3 sets both. A
// size of 0 gives the message buffer its default size and leaves the kernel's buffers to the
// system.
bool BSOCK::set_buffer_size(uint32_t size, int which) {
    constexpr uint32_t most = 1 << 30;
    // Keeps the size and the 100 bytes added to it within an int32_t: at most 1073741924.
    if (size > most) {
        Qmsg(m_jcr, M_FATAL, 0, "Could not malloc BSOCK data buffer\n");
        return false;
    }
    int32_t wanted = size != 0 ? static_cast<int32_t>(size) : DEFAULT_NETWORK_BUFFER_SIZE;
    msg = realloc_pool_memory(msg, wanted + 100);
    msglen = wanted;
    if (size == 0) return true;
    if (which & 1) set_kernel_buffer(this, SO_RCVBUF, wanted, 200);
    // msglen follows the size that was reached for sending. The buffer keeps the wanted size,
    // which is never smaller.
    if (which & 2) msglen = set_kernel_buffer(this, SO_SNDBUF, wanted, 900);
    return true;
}

static int descriptor_flags(BSOCK* socket) {
    int flags = fcntl(socket->m_fd, F_GETFL, 0);
    if (flags < 0) {
        berrno be;
        Qmsg(socket->m_jcr, M_ABORT, 0, "fcntl F_GETFL error. ERR=%s\n", be.bstrerror());
    }
    return flags;
}

static void set_descriptor_flags(BSOCK* socket, int flags) {
    if (fcntl(socket->m_fd, F_SETFL, flags) < 0) {
        berrno be;
        Qmsg(socket->m_jcr, M_ABORT, 0, "fcntl F_SETFL error. ERR=%s\n", be.bstrerror());
    }
    // Mirrors O_NONBLOCK, so changes of that flag should go through here.
    socket->m_blocking = flags & O_NONBLOCK ? 0 : 1;
}

// Returns the flags from before, which restore_blocking() takes to undo the change.
int BSOCK::set_nonblocking() {
    int flags = descriptor_flags(this);
    set_descriptor_flags(this, flags | O_NONBLOCK);
    return flags;
}

int BSOCK::set_blocking() {
    int flags = descriptor_flags(this);
    set_descriptor_flags(this, flags & ~O_NONBLOCK);
    return flags;
}

// Writes the whole set of flags back, so a flag changed in between is lost too.
void BSOCK::restore_blocking(int flags) {
    set_descriptor_flags(this, flags);
}

// --- Waiting --------------------------------------------------------------------------------------------------------

static int wait_for_input(BSOCK* socket, int seconds, int microseconds, bool retry) {
    // The peer may be waiting for what is still held back here; then both sides would wait for
    // each other.
    socket->flush_before_input();
    SocketLink* link = socket->m_link;
    if (!link || link->closed || socket->m_fd < 0) {
        socket->b_errno = EBADF;
        return -1;
    }
    // Without a timer the mark is left over from an earlier wait. With one running it must stay,
    // or a timeout that has just struck would be lost.
    if (!socket->m_tid) socket->clear_timed_out();
    // A steady clock, so setting the system time changes nothing. Microseconds are rounded up:
    // 1500 become 2 ms, and 1 doesn't become 0.
    const int64 end = steady_milliseconds() + int64{seconds} * 1000 + (microseconds + 999) / 1000;
    for (;;) {
        // Data that was read ahead, or that TLS holds already, is gone from the descriptor, so
        // poll() wouldn't report it.
        if (link->ahead_left > 0 || (socket->tls && tls_bsock_pending(socket))) break;
        if (is_interrupted(socket)) {
            socket->b_errno = ETIMEDOUT;
            return -1;
        }
        int64 left = end - steady_milliseconds();
        if (left < 0) left = 0;
        // Waits in steps, so that is_interrupted() is asked again after each. With steps of 500
        // ms, a wait of 1200 ms takes 500, 500 and 200.
        int status = wait_for_descriptor(socket->m_fd, POLLIN, left < LOOK_MILLISECONDS ? left : LOOK_MILLISECONDS);
        if (status > 0) break;
        // A silent full step just leads to the next round; the time is over when a shortened step
        // ends without input.
        if (status == 0 && left < LOOK_MILLISECONDS) {
            socket->b_errno = 0;
            return 0;
        }
        // Here the two public calls differ: after a signal wait_data() goes on with the time left,
        // while wait_data_intr() returns -1 with EINTR in b_errno.
        if (status < 0 && (errno != EINTR || !retry)) {
            socket->b_errno = errno;
            return -1;
        }
    }
    socket->b_errno = 0;
    return 1;
}

int BSOCK::wait_data(int seconds, int microseconds) {
    return wait_for_input(this, seconds, microseconds, true);
}

int BSOCK::wait_data_intr(int seconds, int microseconds) {
    return wait_for_input(this, seconds, microseconds, false);
}

void BSOCK::set_killable(bool killable) {
    if (m_jcr) m_jcr->set_killable(killable);
}

void BSOCK::start_timer(int seconds) {
    // The old timer goes first; it could otherwise strike after the mark is cleared and be taken
    // for the new one.
    stop_timer();
    clear_timed_out();
    m_tid = start_bsock_timer(this, static_cast<uint32_t>(seconds));
}

void BSOCK::stop_timer() {
    if (m_tid) stop_bsock_timer(m_tid);
    // Null tells wait_for_input() that no timer runs. The timed out mark isn't touched, so the
    // caller can still ask for it.
    m_tid = nullptr;
}

// --- Texts ----------------------------------------------------------------------------------------------------------

int BSOCK::get_peer(char* buffer, socklen_t size) {
    // Family 0 means not asked yet. The answer is kept, so later calls work without asking the
    // kernel, even when the descriptor is closed.
    if (peer_addr.ss_family == 0) {
        socklen_t length = sizeof(peer_addr);
        int status = getpeername(m_fd, reinterpret_cast<sockaddr*>(&peer_addr), &length);
        if (status < 0) return status;
    }
    const void* address = peer_addr.ss_family == AF_INET6
                              ? static_cast<const void*>(&reinterpret_cast<sockaddr_in6*>(&peer_addr)->sin6_addr)
                              : &reinterpret_cast<sockaddr_in*>(&peer_addr)->sin_addr;
    // Fails for a family other than the two, and for a buffer that is too small.
    return inet_ntop(peer_addr.ss_family, address, buffer, size) ? 0 : -1;
}

const char* BSOCK::bstrerror() {
    berrno be;
    if (!errmsg) errmsg = get_pool_memory(PM_MESSAGE);
    // The text lies in the socket's own buffer and holds until the next call; a duplicate has a
    // buffer of its own.
    pm_strcpy(errmsg, be.bstrerror(b_errno));
    return errmsg;
}
