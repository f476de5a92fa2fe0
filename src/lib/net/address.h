// Listen addresses of the daemons and source addresses of their outgoing connections: lists of IPADDR, an IPv4 or IPv6
// socket address with its port, and the items of a resource file that fill them. A list is a dlist linked through
// `link`; it owns its entries and belongs to the resource that holds the pointer.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include "lib/core/list.h"
#include "lib/core/memory.h"
#include "lib/core/restypes.h"
#include "lib/core/types.h"

struct IPADDR : public SMARTALLOC {
    enum i_type {
        R_SINGLE,      // made by the items `address = host` and `port = number`
        R_SINGLE_PORT, // what these two ask for; stored as R_SINGLE
        R_SINGLE_ADDR,
        R_MULTIPLE, // entry of an address block; also every resolved address
        R_DEFAULT,  // any IPv4 address on the default port; the first explicit entry takes its place
        R_EMPTY,    // not set yet
    };

    i_type type;
    union {
        char saddrbuf[sizeof(sockaddr_in6)];
        sockaddr_in6 storage; // only aligns the buffer
    };
    sockaddr* saddr; // three views of saddrbuf
    sockaddr_in* saddr4;
    sockaddr_in6* saddr6;
    dlink link;

    explicit IPADDR(int family); // AF_INET or AF_INET6: its any address, port 0xFFFF until the caller sets one
    IPADDR(const IPADDR& other); // without the link

    void set_type(i_type kind) { type = kind; }
    i_type get_type() const { return type; }
    int get_family() const { return saddr->sa_family; }
    sockaddr* get_sockaddr() const { return saddr; }
    int get_sockaddr_len() const { return get_family() == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6); }
    uint16_t get_port_net_order() const;
    uint16_t get_port_host_order() const { return ntohs(get_port_net_order()); }
    void set_port_net(uint16_t port);
    void copy_addr(const IPADDR* other); // only the address; of an entry of the other family: nothing
    void set_addr_any();
    void set_addr4(const in_addr* address); // an entry of the other family ends the daemon
    void set_addr6(const in6_addr* address);

    // Both write a text into the buffer and return it: "10.0.0.5", and "10.0.0.5:9102 " or "[::1]:9102 ".
    const char* get_address(char* buffer, int size) const;
    const char* build_address_str(char* buffer, int size) const;
};

const char* build_addresses_str(dlist* addresses, char* buffer,
                                int size); // the texts of all entries, as far as they fit

// Of the first entry; a null list gives an empty text or 0.
const char* get_first_address(dlist* addresses, char* buffer, int size);
int get_first_port_net_order(dlist* addresses);
int get_first_port_host_order(dlist* addresses);

void free_addresses(dlist* addresses); // with its entries; null is fine
void remove_duplicate_addresses(dlist* addresses);

// --- Items of a resource file ---------------------------------------------------------------------------------------
// The item's value is the address of the resource's list pointer, its default value the default port. The items of one
// resource for a block, an address and a port point at the same list.

void init_default_addresses(dlist** addresses, int port);
MSG_RES_HANDLER store_addresses;         // item = { ipv4 = { addr = 10.0.0.5; port = 9102 } ipv6 = { addr = ::1 } }
MSG_RES_HANDLER store_addresses_address; // item = host
MSG_RES_HANDLER store_addresses_port;    // item = port

// --- Socket addresses -----------------------------------------------------------------------------------------------

int sockaddr_get_port_net_order(const sockaddr* address); // -1 when it is neither IPv4 nor IPv6
int sockaddr_get_port(const sockaddr* address);

// The numeric host, IPv6 in brackets; "Hostname not found" when there is none. Returns the buffer.
char* sockaddr_to_ascii(const sockaddr* address, int length, char* buffer, int size);
