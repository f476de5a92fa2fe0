// Addresses in the configuration.
#include "lib/net/address.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdarg>
#include <string>

#include "lib/net/socket.h"
#include "lib/text/format.h"
#include "lib/text/lex.h"

namespace {

// While this is non-empty, addresses_of reads no further, so a follow-up error can't hide the one
// that came first.
std::string errors; // first one
// Handed to lex_open_file as the error handler. It returns instead of ending the program, so the
// parser may go on and report again; later texts are dropped.
void keep_error(const char*, int, LEX*, const char* format, ...) {
    char text[2000];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    if (errors.empty()) errors = text;
}

// Reads items as a resource block would: a block, an address or a port after "A =", "a =" or "p =". Returns the list.
std::string addresses_of(const std::string& text) {
    // An array and not a literal, because mkstemp writes the real name over the X's. Both passes
    // open the file by that name.
    char name[] = "/tmp/addresses.XXXXXX";
    int fd = mkstemp(name);
    EXPECT_EQ(static_cast<ssize_t>(text.size()), write(fd, text.data(), text.size()));
    close(fd);
    errors.clear();

    std::string result;
    // The same text is read twice, each time with a new lexer and list. The result comes from pass
    // 1 only.
    for (int pass : {1, 2}) {
        dlist* list = nullptr;
        if (pass == 1) init_default_addresses(&list, 9102);
        RES_ITEM item{"item", nullptr, &list, 0, 0, 9102};
        LEX* lexer = lex_open_file(nullptr, name, keep_error);
        int token;
        while (errors.empty() && (token = lex_get_token(lexer, T_EXPECT_SKIP_EOL)) != T_EOF) {
            // Kept before the next token is read, since the choice of the function below still
            // depends on it.
            const char kind = lexer->str[0];
            EXPECT_EQ(T_EQUALS, lex_get_token(lexer, T_EXPECT_ANY));
            (kind == 'A'   ? store_addresses
             : kind == 'a' ? store_addresses_address
                           : store_addresses_port)(lexer, &item, 0, pass);
        }
        lex_close_all(lexer);
        char all[1000];
        if (pass == 1) {
            // The assignment copies the text, as `all` ends with this round of the loop.
            result = build_addresses_str(list, all, sizeof(all));
        } else {
            EXPECT_EQ(nullptr, list); // the second pass stores nothing
        }
        free_addresses(list);
    }
    unlink(name);
    return errors.empty() ? result : errors;
}

// A block without a port takes 9102, and one without an address takes the wildcard of its family.
// The old items `a` and `p` change one shared entry, so their order doesn't matter. Ports are
// accepted from 1 to 65534: the cases just outside, 0 and 65535, are refused.
TEST(Addresses, AsConfigured) {
    const struct {
        const char *text, *result;
    } cases[] = {
        {"", "0.0.0.0:9102 "},
        {"A = { ipv4 = { addr = 10.0.0.5; port = 9103; }; ipv6 = { addr = ::1 } }\n", "10.0.0.5:9103 [::1]:9102 "},
        {"A = {\n ip = {\n port = 65534\n }\n IPV4 = { Addr = 10.0.0.6 }\n}\n", "[::]:65534 10.0.0.6:9102 "},
        {"A = { ipv6 = { addr = 127.0.0.1 } }", "127.0.0.1:9102 "},
        {"p = 9105\na = 10.1.2.3\n", "10.1.2.3:9105 "},
        {"a = 10.1.2.3\np = 9105\n", "10.1.2.3:9105 "},
        {"p = 9105; a = ::1", "[::1]:9105 "},
        {"p = 65535", "Cannot add port (65535) to (Cannot resolve service(65535))"},
        {"p = 0", "Cannot add port (0) to (Cannot resolve service(0))"},
        {"A = { ip = { addr = ::1 } }\np = 9105",
         "Cannot add port (9105) to (Old style addresses cannot be mixed with new style. Try removing Port=nnn.)"},
        {"A = { }", "Empty addr block is not allowed"},
        {"A = { ip = { } }", "Expected an identifier [addr|port] but got: }"},
        {"A = { ip = { port = 1; port = 2 } }", "Only one port per address block"},
        {"A = { ip = { addr = ::1, port = 2 } }", "Expected a end of block with } but got: ,"},
        {"A = { tcp = { port = 1 } }", "Expected a string [ip|ipv4|ipv6] but got: tcp"},
        {"A = { ipv4 = { addr = no.such.host.invalid } }", "Cannot add hostname(no.such.host.invalid) and port() to "
                                                           "addrlist (Cannot resolve hostname(no.such.host.invalid) "},
    };
    for (const auto& c : cases) {
        std::string result = addresses_of(c.text);
        // The resolver's own words end this message and differ between systems, so only the known
        // beginning is compared. A shorter result would be padded with zero bytes and still fail.
        if (std::string(c.text).find("invalid") != std::string::npos) result.resize(std::string(c.result).size());
        EXPECT_EQ(c.result, result) << c.text;
    }
}

TEST(Addresses, ListsAndNames) {
    const struct {
        const char* host;
        int family;
        const char* result;
    } cases[] = {
        {"127.0.0.1", AF_INET6, "127.0.0.1:65535 "},
        {"::1", AF_INET, "[::1]:65535 "},
        {"", 0, "0.0.0.0:65535 [::]:65535 "},
        {nullptr, AF_INET6, "[::]:65535 "},
    };
    char text[100];
    for (const auto& c : cases) {
        const char* error;
        dlist* list = bnet_host2ipaddrs(c.host, c.family, &error);
        EXPECT_STREQ(c.result, build_addresses_str(list, text, sizeof(text)));
        free_addresses(list);
    }

    const char* error;
    dlist* list = bnet_host2ipaddrs("10.0.0.1", 0, &error);
    for (const char* host : {"10.0.0.2", "10.0.0.1", "10.0.0.1", "10.0.0.2"}) {
        dlist* one = bnet_host2ipaddrs(host, 0, &error);
        // The element still belongs to `one`, which is freed next, so the list gets a copy of its
        // own.
        list->append(new IPADDR(*static_cast<IPADDR*>(one->first())));
        free_addresses(one);
    }
    // The list holds .1, .2, .1, .1, .2 here, so equal entries that aren't neighbours have to be
    // found too.
    remove_duplicate_addresses(list);
    EXPECT_STREQ("10.0.0.1:65535 10.0.0.2:65535 ", build_addresses_str(list, text, sizeof(text)));
    // A size of 12 leaves room for 11 characters and the final zero, so the text is cut within the
    // port.
    EXPECT_STREQ("10.0.0.1:65", build_addresses_str(list, text, 12));
    EXPECT_STREQ("10.0.0.1", get_first_address(list, text, sizeof(text)));
    auto* first = static_cast<IPADDR*>(list->first());
    first->copy_addr(static_cast<IPADDR*>(list->last()));
    // The port is set in network order, hence htons; both getters below give it back in host
    // order.
    first->set_port_net(htons(9102));
    EXPECT_STREQ("10.0.0.2:9102 ", first->build_address_str(text, sizeof(text)));
    EXPECT_EQ(9102, get_first_port_host_order(list));
    EXPECT_EQ(9102, sockaddr_get_port(first->get_sockaddr()));
    // An address of a family without ports gives -1, which can't be mistaken for a port number.
    const sockaddr local{AF_UNIX, {}};
    EXPECT_EQ(-1, sockaddr_get_port(&local));
    free_addresses(list);
}

} // namespace
