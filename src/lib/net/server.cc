// The accept loop of the daemons.
#include "lib/net/server.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <vector>

#include "lib/messages/report.h"
#include "lib/net/address.h"
#include "lib/net/socket.h"
#include "lib/process/starter.h"

namespace {

std::atomic<bool> quit;           // never cleared again
std::atomic<bool> listening;      // or it was stopped before
std::atomic<int> stop_event = -1; // readable once `quit` is set, so that no wait can miss it

struct Listener {
    int fd;
    uint16_t port; // network order
};

// Waits at most `milliseconds`; true when the server shall stop.
bool stopped_within(int milliseconds) {
    pollfd event{stop_event, POLLIN, 0};
    poll(&event, 1, milliseconds);
    return quit;
}

// A process mostly starts with a limit of 1024 descriptors, for the sake of programs that use select. A thousand
// clients need more: each has a connection, and its job has others and open files.
void allow_many_descriptors() {
    constexpr rlim_t enough = 65536;
    rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= enough) return;
    limit.rlim_cur = std::min(limit.rlim_max, enough);
    setrlimit(RLIMIT_NOFILE, &limit);
}

// An IPv6 socket for any address also takes IPv4 connections, unless another entry listens for them on the same port.
bool has_ipv4_twin(dlist* addresses, const IPADDR* address) {
    for (IPADDR* other : items_of<IPADDR>(addresses)) {
        if (other->get_family() == AF_INET && other->get_port_net_order() == address->get_port_net_order()) return true;
    }
    return false;
}

// A descriptor that listens on the address. Busy ports are tried for a minute, then the daemon ends. -1 when the server
// was stopped meanwhile.
int listen_on(dlist* addresses, const IPADDR* address) {
    char current[256], all[256 * 10];
    int fd;
    for (int countdown = 60; (fd = socket(address->get_family(), SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) < 0;
         countdown -= 10) {
        berrno be;
        if (countdown <= 0) {
            EMSG(M_ABORT, 0, "Cannot open stream socket. ERR=%s. Current %s All %s\n", be.bstrerror(),
                 address->build_address_str(current, sizeof(current)),
                 build_addresses_str(addresses, all, sizeof(all)));
        }
        if (stopped_within(10000)) return -1;
    }
    int on = 1;
    if (setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on)) < 0) {
        berrno be;
        EMSG(M_WARNING, 0, "Cannot set SO_REUSEADDR on socket: %s\n", be.bstrerror());
    }
    if (address->get_family() == AF_INET6 && has_ipv4_twin(addresses, address)) {
        setsockopt(fd, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof(on));
    }

    const int port = address->get_port_host_order();
    for (int tries = 1; bind(fd, address->get_sockaddr(), static_cast<socklen_t>(address->get_sockaddr_len())) < 0;
         tries++) {
        berrno be;
        if (tries == 1) {
            // In the foreground nothing else shows it to whoever has started the daemon.
            PMSG(-1, "Cannot bind port %d: ERR=%s: Retrying ...\n", port, be.bstrerror());
            EMSG(M_WARNING, 0, "Cannot bind port %d: ERR=%s: Retrying ...\n", port, be.bstrerror());
        }
        if (stopped_within(5000)) {
            close(fd);
            return -1;
        }
        if (tries == 12) {
            PMSG(-1, "Aborting cannot bind port %d: ERR=%s.\n", port, be.bstrerror());
            EMSG(M_ABORT, 0, "Cannot bind port %d: ERR=%s.\n", port, be.bstrerror());
        }
    }
    // Many clients start at the same minute: the kernel shortens the queue to what it allows.
    if (listen(fd, 4096) < 0) {
        berrno be;
        EMSG(M_ABORT, 0, "Cannot bind port %d: ERR=%s.\n", port, be.bstrerror());
    }
    return fd;
}

// A host that loses its power says no goodbye. The system asks silent ones after five minutes, and after a quarter of an hour
// without an answer the connection counts as ended: its job mustn't hold a device for hours, or restore on. Not earlier, since
// a job's data wait as long on a silent line.
void notice_vanished_peer(int fd) {
    const struct { int option, value; } settings[] = {{TCP_KEEPIDLE, 300}, {TCP_KEEPINTVL, 60}, {TCP_KEEPCNT, 15}};
    for (auto [option, value] : settings) setsockopt(fd, IPPROTO_TCP, option, &value, sizeof(value));
}

void accept_one(const Listener& listener, workq_t* queue) {
    sockaddr_storage peer{};
    socklen_t length = sizeof(peer);
    int fd;
    do {
        length = sizeof(peer);
        fd = set_socket_errno(accept4(listener.fd, reinterpret_cast<sockaddr*>(&peer), &length, SOCK_CLOEXEC));
    } while (fd < 0 && errno == EINTR);
    if (fd < 0) {
        int error = errno;
        if (error == EAGAIN) return; // the connection is gone; the next wait tells when there is another
        DMSG(20, "Accept=%d errno=%d\n", fd, error);
        // Without descriptors the connection stays in front of the queue: leave time for others to end.
        if (error == EMFILE || error == ENFILE || error == ENOBUFS || error == ENOMEM) stopped_within(200);
        return;
    }

    int on = 1;
    if (setsockopt(fd, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof(on)) < 0) {
        berrno be;
        EMSG(M_WARNING, 0, "Cannot set SO_KEEPALIVE on socket: %s\n", be.bstrerror());
    }
    notice_vanished_peer(fd);
    char host[128];
    const auto* address = reinterpret_cast<sockaddr*>(&peer);
    sockaddr_to_ascii(address, static_cast<int>(length), host, sizeof(host));
    BSOCK* client = init_bsock(nullptr, fd, "client", host, ntohs(listener.port), address);

    int status = workq_add(queue, client, nullptr, 0);
    if (status == 0) return;
    berrno be;
    Jmsg(nullptr, M_ERROR, 0, "Could not add job to client queue: ERR=%s\n", be.bstrerror(status));
    // With any other error it waits for a worker that becomes free.
    if (status == EINVAL || status == ENOMEM) client->destroy();
}

} // namespace

int set_socket_errno(int status) {
    if (status != -1) return status;
    switch (errno) {
    case ENONET:
    case EPROTO:
    case ENOPROTOOPT:
    case EOPNOTSUPP:
    case ENETDOWN:
    case ENETUNREACH:
    case EHOSTDOWN:
    case EHOSTUNREACH: errno = EAGAIN;
    }
    return status;
}

void wait_for_thread_server() {
    listening.wait(false);
}

void bnet_stop_thread_server(pthread_t /*listener*/) {
    quit = true;
    int event = stop_event;
    uint64_t one = 1;
    if (event >= 0 && write(event, &one, sizeof(one)) < 0) {
        // Only a full counter refuses, and that wakes the server too.
    }
}

void bnet_thread_server(dlist* addresses, int max_clients, workq_t* queue, void* handler(void* socket)) {
    char all[256 * 10];
    allow_many_descriptors();
    stop_event = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    remove_duplicate_addresses(addresses);
    DMSG(20, "Addresses %s\n", build_addresses_str(addresses, all, sizeof(all)));

    std::vector<Listener> listeners;
    for (IPADDR* address : items_of<IPADDR>(addresses)) {
        int fd = quit ? -1 : listen_on(addresses, address);
        if (fd >= 0) listeners.push_back({fd, address->get_port_net_order()});
    }
    if (listeners.empty() && !quit) EMSG(M_ABORT, 0, "No addr/port found to listen on.\n");
    if (int status = workq_init(queue, max_clients, handler)) {
        berrno be;
        EMSG(M_ABORT, 0, "Could not init client queue: ERR=%s\n", be.bstrerror(status));
    }

    if (!quit) tell_starter_of_success();
    listening = true;
    listening.notify_all();

    std::vector<pollfd> waits{{stop_event, POLLIN, 0}};
    for (const Listener& listener : listeners) waits.push_back({listener.fd, POLLIN, 0});
    while (!quit) {
        if (poll(waits.data(), waits.size(), -1) < 0) {
            if (errno == EINTR) continue;
            berrno be;
            EMSG(M_FATAL, 0, "Error in select: %s\n", be.bstrerror());
            break;
        }
        for (size_t i = 0; i < listeners.size() && !quit; i++) {
            if (waits[i + 1].revents != 0) accept_one(listeners[i], queue);
        }
    }

    for (const Listener& listener : listeners) close(listener.fd);
    if (int status = workq_destroy(queue)) {
        berrno be;
        EMSG(M_FATAL, 0, "Could not destroy client queue: ERR=%s\n", be.bstrerror(status));
    }
}
