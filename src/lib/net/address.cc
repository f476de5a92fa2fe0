// Listen and source addresses: the record, lists of it, and what a resource file can say about them.
#include "lib/net/address.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/text/lex.h"

// The parser of the configuration library marks an item as given. Programs without that library have no such items.
__attribute__((weak)) void mark_item_present(int index);

// --- One address ----------------------------------------------------------------------------------------------------

IPADDR::IPADDR(int family) : type(R_EMPTY), link{} {
    // The other methods treat every family that is not AF_INET as IPv6, so only these two may
    // enter an object.
    ASSERT(family == AF_INET || family == AF_INET6);
    memset(saddrbuf, 0, sizeof(saddrbuf));
    // All three pointers are views of this object's own saddrbuf. The family has to be stored
    // before the two setters below run, because they read it to choose the IPv4 or IPv6 layout.
    saddr = reinterpret_cast<sockaddr*>(saddrbuf);
    saddr4 = reinterpret_cast<sockaddr_in*>(saddrbuf);
    saddr6 = reinterpret_cast<sockaddr_in6*>(saddrbuf);
    saddr->sa_family = static_cast<sa_family_t>(family);
    // A placeholder that reads the same in either byte order. find_port refuses 65535 as a number,
    // so a configured numeric port can't be mistaken for it.
    set_port_net(0xFFFF);
    set_addr_any();
}

// Delegates first, so that the three pointers refer to this object's buffer and not to the
// other's. The bytes then bring family, address and port over together; the link stays fresh, so
// the copy belongs to no list yet.
IPADDR::IPADDR(const IPADDR& other) : IPADDR(other.get_family()) {
    type = other.type;
    memcpy(saddrbuf, other.saddrbuf, sizeof(saddrbuf));
}

uint16_t IPADDR::get_port_net_order() const {
    return get_family() == AF_INET ? saddr4->sin_port : saddr6->sin6_port;
}

void IPADDR::set_port_net(uint16_t port) {
    if (get_family() == AF_INET) {
        saddr4->sin_port = port;
    } else {
        saddr6->sin6_port = port;
    }
}

// Copies the address alone; port and type stay as they are. With different families nothing
// changes, and the caller isn't told.
void IPADDR::copy_addr(const IPADDR* other) {
    if (other->get_family() != get_family()) return;
    if (get_family() == AF_INET) {
        saddr4->sin_addr = other->saddr4->sin_addr;
    } else {
        saddr6->sin6_addr = other->saddr6->sin6_addr;
    }
}

void IPADDR::set_addr_any() {
    if (get_family() == AF_INET) {
        saddr4->sin_addr.s_addr = INADDR_ANY;
    } else {
        saddr6->sin6_addr = in6addr_any;
    }
}

void IPADDR::set_addr4(const in_addr* address) {
    if (get_family() != AF_INET) {
        // M_ERROR_TERM doesn't return, so the assignment below never writes an IPv4 address into
        // the IPv6 layout.
        EMSG(M_ERROR_TERM, 0, "You tried to assign an ipv4 address to an ipv6(%d)\n", get_family());
    }
    saddr4->sin_addr = *address;
}

void IPADDR::set_addr6(const in6_addr* address) {
    if (get_family() != AF_INET6) {
        EMSG(M_ERROR_TERM, 0, "You tried to assign a ipv6 address to an ipv4(%d)\n", get_family());
    }
    saddr6->sin6_addr = *address;
}

const char* IPADDR::get_address(char* buffer, int size) const {
    if (size <= 0) return buffer;
    const void* address = get_family() == AF_INET ? static_cast<const void*>(&saddr4->sin_addr) : &saddr6->sin6_addr;
    // inet_ntop fails when the text doesn't fit; the caller then gets an empty string, not a
    // partial address.
    if (!inet_ntop(get_family(), address, buffer, static_cast<socklen_t>(size))) buffer[0] = 0;
    return buffer;
}

const char* IPADDR::build_address_str(char* buffer, int size) const {
    char address[INET6_ADDRSTRLEN];
    get_address(address, sizeof(address));
    if (get_family() == AF_INET) {
        bsnprintf(buffer, size, "%s:%hu ", address, get_port_host_order());
    } else {
        bsnprintf(buffer, size, "[%s]:%hu ", address, get_port_host_order());
    }
    return buffer;
}

// --- Lists ----------------------------------------------------------------------------------------------------------

const char* build_addresses_str(dlist* addresses, char* buffer, int size) {
    if (size <= 0) return buffer;
    buffer[0] = 0;
    int length = 0;
    for (IPADDR* address : items_of<IPADDR>(addresses)) {
        if (length >= size - 1) break;
        address->build_address_str(buffer + length, size - length);
        // Measured from the text in the buffer, so an entry that was cut counts only for what was
        // stored.
        length += static_cast<int>(strlen(buffer + length));
    }
    return buffer;
}

const char* get_first_address(dlist* addresses, char* buffer, int size) {
    if (!addresses || addresses->empty()) {
        if (size > 0) buffer[0] = 0;
        return buffer;
    }
    return static_cast<IPADDR*>(addresses->first())->get_address(buffer, size);
}

int get_first_port_net_order(dlist* addresses) {
    // Zero stands for "no address". It is the same in both byte orders, so the host order variant
    // can convert it without a test.
    if (!addresses || addresses->empty()) return 0;
    return static_cast<IPADDR*>(addresses->first())->get_port_net_order();
}

int get_first_port_host_order(dlist* addresses) {
    return ntohs(static_cast<uint16_t>(get_first_port_net_order(addresses)));
}

// Frees the entries and the list object itself, so the caller's pointer is dead afterwards. Null
// is accepted.
void free_addresses(dlist* addresses) {
    if (!addresses) return;
    while (IPADDR* address = static_cast<IPADDR*>(addresses->first())) {
        // The link lies inside the entry, so the entry must leave the list before its memory goes.
        addresses->remove(address);
        delete address;
    }
    delete addresses;
}

// Keeps the first of equal entries, so the order of the list survives. The type isn't compared:
// entries that differ only in type count as duplicates.
void remove_duplicate_addresses(dlist* addresses) {
    if (!addresses) return;
    for (auto* kept = static_cast<IPADDR*>(addresses->first()); kept;
         kept = static_cast<IPADDR*>(addresses->next(kept))) {
        IPADDR* next = nullptr;
        for (auto* other = static_cast<IPADDR*>(addresses->next(kept)); other; other = next) {
            // Fetched before a possible delete, since the way to the next entry is stored in the
            // one being deleted.
            next = static_cast<IPADDR*>(addresses->next(other));
            // The bytes compared include family and port, so the same address on ports 80 and 81
            // stays twice. The constructor zeroes the whole buffer, which keeps unused bytes from
            // making equal addresses differ.
            if (other->get_sockaddr_len() == kept->get_sockaddr_len() &&
                memcmp(other->saddrbuf, kept->saddrbuf, static_cast<size_t>(kept->get_sockaddr_len())) == 0) {
                addresses->remove(other);
                delete other;
            }
        }
    }
}

// --- Adding configured addresses ------------------------------------------------------------------------------------

namespace {

// add_address formats its error text with this size and has no size parameter, so each caller must
// pass a buffer at least this large.
constexpr int ERROR_SIZE = 1024;

// Port of a text: a number from 1 to 65534 or the name of a TCP service. In network order; false when it is neither.
bool find_port(const char* text, uint16_t& port) {
    char* end;
    long number = strtol(text, &end, 10);
    // The whole text must be a number: "80" is taken here, while "80x" leaves `end` on the 'x' and
    // is tried as a service name. "0", "70000" and an empty text fail here and are refused below
    // as well.
    if (*end == 0 && number > 0 && number < 0xFFFF) {
        port = htons(static_cast<uint16_t>(number));
        return true;
    }
    addrinfo hints{}, *found = nullptr;
    // Fixes the layout of the result, so that the cast to sockaddr_in below holds. Only the port
    // is read from it, and that serves entries of both families.
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    // Only names: the resolver would take numbers that are no port of ours.
    if (*text == 0 || *end == 0 || getaddrinfo(nullptr, text, &hints, &found) != 0) return false;
    port = reinterpret_cast<sockaddr_in*>(found->ai_addr)->sin_port;
    freeaddrinfo(found);
    return true;
}

// Adds an entry for each address of `host` (null: the any address), or changes the single entry of the old style.
// False with an error text, and nothing is added.
bool add_address(dlist** list, IPADDR::i_type kind, uint16_t default_port, int family, const char* host,
                 const char* port_text, char* error) {
    error[0] = 0;
    // The list is made on first use and stays with the caller, even when this call fails later.
    if (!*list) *list = new dlist(&IPADDR::link);
    dlist* addresses = *list;

    // Both old style kinds leave their entry marked R_SINGLE, so that is the type to expect in the
    // list, not the kind passed in.
    bool single = kind == IPADDR::R_SINGLE_PORT || kind == IPADDR::R_SINGLE_ADDR;
    if (kind != IPADDR::R_DEFAULT) {
        IPADDR* default_entry = nullptr;
        for (IPADDR* entry : items_of<IPADDR>(addresses)) {
            // Built-in defaults give way to the first configured address. Any other entry must be
            // of the same style: an R_SINGLE entry in the list makes a call with R_MULTIPLE fail.
            if (entry->get_type() == IPADDR::R_DEFAULT) {
                default_entry = entry;
            } else if (entry->get_type() != (single ? IPADDR::R_SINGLE : kind)) {
                bsnprintf(error, ERROR_SIZE,
                          "Old style addresses cannot be mixed with new style. Try removing Port=nnn.");
                DMSG(20, "%s\n", error);
                return false;
            }
        }
        // Removed only after the loop, so that the list doesn't change while it is walked and a
        // style conflict leaves it untouched.
        if (default_entry) {
            addresses->remove(default_entry);
            delete default_entry;
        }
    }

    // A null or empty port text keeps the default, which is already in network order like the
    // result of find_port.
    uint16_t port = default_port;
    if (port_text && *port_text && !find_port(port_text, port)) {
        bsnprintf(error, ERROR_SIZE, "Cannot resolve service(%s)", port_text);
        return false;
    }
    const char* reason = "";
    // This list belongs to this function: its entries are copied below, and it is freed at the
    // end. For R_SINGLE_PORT the result serves only as a check, as the port branch doesn't use it.
    dlist* resolved = bnet_host2ipaddrs(host, family, &reason);
    if (!resolved) {
        bsnprintf(error, ERROR_SIZE, "Cannot resolve hostname(%s) %s", host, reason);
        return false;
    }

    if (single) {
        auto* entry = static_cast<IPADDR*>(addresses->first());
        if (kind == IPADDR::R_SINGLE_ADDR) {
            // The host may be of the other family than the entry that the port item made: take its place.
            auto* changed = new IPADDR(*static_cast<IPADDR*>(resolved->first()));
            // Reads the port from the old entry, so this must come before the delete. Of several
            // resolved addresses only the first is used in the old style.
            changed->set_port_net(entry ? entry->get_port_net_order() : default_port);
            if (entry) {
                addresses->remove(entry);
                delete entry;
            }
            addresses->prepend(changed);
            entry = changed;
        } else {
            if (!entry) {
                // A new entry starts with the any address, which is what a port without an address
                // means.
                entry = new IPADDR(family);
                addresses->append(entry);
            }
            entry->set_port_net(port);
        }
        entry->set_type(IPADDR::R_SINGLE);
    } else {
        for (IPADDR* address : items_of<IPADDR>(resolved)) {
            // A copy is needed because the resolved entry is linked into the other list and is
            // freed with it. A host with two addresses and port 80 yields two entries, both on
            // port 80.
            auto* entry = new IPADDR(*address);
            entry->set_type(kind);
            entry->set_port_net(port);
            addresses->append(entry);
        }
    }
    free_addresses(resolved);
    return true;
}

uint16_t default_port_of(const RES_ITEM* item) {
    return htons(static_cast<uint16_t>(item->default_value));
}

void finish_item(LEX* lexer, int index) {
    lex_end_whole_value(lexer);
    // A weak function that no library defines has a null address, so it must be tested before the
    // call.
    if (mark_item_present) mark_item_present(index);
}

bool is_word(int token) {
    return token == T_IDENTIFIER || token == T_UNQUOTED_STRING;
}

// One entry of a block after its keyword: "= { addr = host; port = number }". False when an error was reported.
bool store_entry(LEX* lexer, RES_ITEM* item, int pass, int family) {
    // An item left out of the block stays an empty string; for the port, add_address then uses the
    // default.
    char host[1024] = "", port[128] = "";
    bool has_host = false, has_port = false;

    if (lex_get_token(lexer, T_EXPECT_SKIP_EOL) != T_EQUALS) {
        LEX_ERROR(lexer, "Expected an equal = but got: %s", lexer->str);
        return false;
    }
    if (lex_get_token(lexer, T_EXPECT_SKIP_EOL) != T_BOB) {
        LEX_ERROR(lexer, "Expected a block to begin with { but got: %s", lexer->str);
        return false;
    }
    int token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
    // The loop runs at least once, so an empty inner block is an error. addr and port may come in
    // either order, each at most once.
    do {
        if (token != T_IDENTIFIER) {
            LEX_ERROR(lexer, "Expected an identifier [addr|port] but got: %s", lexer->str);
            return false;
        }
        bool is_port = bstrcasecmp(lexer->str, "port");
        if (!is_port && !bstrcasecmp(lexer->str, "addr")) {
            LEX_ERROR(lexer, "Expected a identifier [addr|port] but got: %s", lexer->str);
            return false;
        }
        if (is_port ? has_port : has_host) {
            if (is_port) {
                LEX_ERROR(lexer, "Only one port per address block");
            } else {
                LEX_ERROR(lexer, "Only one addr per address block");
            }
            return false;
        }
        (is_port ? has_port : has_host) = true;
        if (lex_get_token(lexer, T_EXPECT_SKIP_EOL) != T_EQUALS) {
            LEX_ERROR(lexer, "Expected a equal =, got: %s", lexer->str);
            return false;
        }
        token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
        if (is_port) {
            if (token != T_NUMBER && !is_word(token)) {
                LEX_ERROR(lexer, "Expected a number or a string but got: %s", lexer->str);
                return false;
            }
            // Copied at once, because reading the next token replaces lexer->str.
            bstrncpy(port, lexer->str);
        } else {
            if (!is_word(token)) {
                LEX_ERROR(lexer, "Expected an IP number or a hostname but got: %s", lexer->str);
                return false;
            }
            bstrncpy(host, lexer->str);
        }
        token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
    } while (token == T_IDENTIFIER);
    if (token != T_EOB) {
        LEX_ERROR(lexer, "Expected a end of block with } but got: %s", lexer->str);
        return false;
    }

    char error[ERROR_SIZE];
    // The syntax is checked on every pass, but the list is changed only on pass 1, so a further
    // pass doesn't add the entries again. `error` is filled, and read, only when add_address has
    // run.
    if (pass == 1 && !add_address(static_cast<dlist**>(item->value), IPADDR::R_MULTIPLE, default_port_of(item), family,
                                  host, port, error)) {
        LEX_ERROR(lexer, "Cannot add hostname(%s) and port(%s) to addrlist (%s)", host, port, error);
        return false;
    }
    return true;
}

// Serves both old style items, always with IPv4 as the family. A port item passes no host, an
// address item no port, and add_address merges the two into one entry.
void store_single(LEX* lexer, RES_ITEM* item, int index, int pass, IPADDR::i_type kind) {
    int token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
    bool is_port = kind == IPADDR::R_SINGLE_PORT;
    if (token != T_NUMBER && !is_word(token)) {
        if (is_port) {
            LEX_ERROR(lexer, "Expected a port number or string, got: %s", lexer->str);
        } else {
            LEX_ERROR(lexer, "Expected an IP number or a hostname, got: %s", lexer->str);
        }
        return;
    }
    char error[ERROR_SIZE];
    if (pass == 1 && !add_address(static_cast<dlist**>(item->value), kind, default_port_of(item), AF_INET,
                                  is_port ? nullptr : lexer->str, is_port ? lexer->str : nullptr, error)) {
        LEX_ERROR(lexer, "Cannot add port (%s) to (%s)", lexer->str, error);
        return;
    }
    // Reads on in the input, so it has to follow the last use of lexer->str. After an error it
    // isn't reached, and the item isn't marked as given.
    finish_item(lexer, index);
}

} // namespace

// `port` is in host order. The R_DEFAULT type lets the first configured address replace this
// entry; a failure ends the process.
void init_default_addresses(dlist** addresses, int port) {
    char error[ERROR_SIZE];
    if (!add_address(addresses, IPADDR::R_DEFAULT, htons(static_cast<uint16_t>(port)), AF_INET, nullptr, nullptr,
                     error)) {
        EMSG(M_ERROR_TERM, 0, "Can't add default IPv4 address (%s)\n", error);
    }
    char text[1024];
    // The list is formatted only when this debug level is on, as DMSG evaluates its arguments
    // late.
    DMSG(20, "Initaddr %s\n", build_addresses_str(*addresses, text, sizeof(text)));
}

void store_addresses(LEX* lexer, RES_ITEM* item, int index, int pass) {
    int token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
    if (token != T_BOB) {
        LEX_ERROR(lexer, "Expected a block to begin with { but got: %s", lexer->str);
        return;
    }
    token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
    if (token == T_EOB) {
        LEX_ERROR(lexer, "Empty addr block is not allowed");
        return;
    }
    do {
        if (!is_word(token)) {
            LEX_ERROR(lexer, "Expected a string but got: %s", lexer->str);
            return;
        }
        // "ip" and "ipv6" are treated alike and both resolve with AF_INET6; only "ipv4" changes
        // the family.
        int family = AF_INET6;
        if (bstrcasecmp(lexer->str, "ipv4")) {
            family = AF_INET;
        } else if (!bstrcasecmp(lexer->str, "ip") && !bstrcasecmp(lexer->str, "ipv6")) {
            LEX_ERROR(lexer, "Expected a string [ip|ipv4|ipv6] but got: %s", lexer->str);
            return;
        }
        // store_entry has already reported its error. On success it has consumed the entry's
        // closing brace, so the next token is another keyword or the end of the outer block.
        // Entries added before an error stay in the list.
        if (!store_entry(lexer, item, pass, family)) return;
        token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
    } while (is_word(token));
    if (token != T_EOB) {
        LEX_ERROR(lexer, "Expected an end of block with } but got: %s", lexer->str);
        return;
    }
    finish_item(lexer, index);
}

void store_addresses_address(LEX* lexer, RES_ITEM* item, int index, int pass) {
    store_single(lexer, item, index, pass, IPADDR::R_SINGLE_ADDR);
}

void store_addresses_port(LEX* lexer, RES_ITEM* item, int index, int pass) {
    store_single(lexer, item, index, pass, IPADDR::R_SINGLE_PORT);
}

// --- Socket addresses -----------------------------------------------------------------------------------------------

int sockaddr_get_port_net_order(const sockaddr* address) {
    switch (address->sa_family) {
    case AF_INET: return reinterpret_cast<const sockaddr_in*>(address)->sin_port;
    case AF_INET6: return reinterpret_cast<const sockaddr_in6*>(address)->sin6_port;
    // The result is an int so that -1 can stand apart from every real port, 0 to 65535.
    default: return -1;
    }
}

int sockaddr_get_port(const sockaddr* address) {
    int port = sockaddr_get_port_net_order(address);
    // Tested before the conversion: cast to 16 bits, -1 would become 65535 and look like a port.
    return port < 0 ? -1 : ntohs(static_cast<uint16_t>(port));
}

// Writes the numeric address without its port and asks no name service. On failure the buffer
// holds a message instead, so the result is for display and not for parsing.
char* sockaddr_to_ascii(const sockaddr* address, int length, char* buffer, int size) {
    char host[NI_MAXHOST];
    if (getnameinfo(address, static_cast<socklen_t>(length), host, sizeof(host), nullptr, 0, NI_NUMERICHOST) != 0) {
        return bstrncpy(buffer, "Hostname not found", size);
    }
    // Only IPv6 texts contain a colon; they get the same brackets as in build_address_str.
    if (strchr(host, ':')) {
        bsnprintf(buffer, size, "[%s]", host);
    } else {
        bstrncpy(buffer, host, size);
    }
    return buffer;
}
