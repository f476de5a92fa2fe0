// TLS connections and peers that aren't let in.
#include "lib/net/tls.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

#include "lib/core/list.h"
#include "lib/crypto/crypto.h"
#include "lib/net/certificates.h"
#include "lib/net/socket.h"

// Runs TLS handshakes between two BSOCKs joined by a socket pair, and checks who is let in and
// what is reported. SetUp makes a fresh pair for each test, while the certificates are made once
// for the suite. Each end of a handshake waits for the other, so `both` runs the server's part in
// a second thread. Messages of either thread are gathered in `messages` under the mutex, and the
// tests compare them after the threads have been joined.
static std::mutex messages_mutex;
static std::string messages;
// Keeps the type number, a blank and the text, with no line break added: type 3 gives "3 TLS
// Negotiation failed.\n".
static void keep_message(int type, const char* format, va_list arguments) {
    char text[2000];
    bvsnprintf(text, sizeof(text), format, arguments);
    std::lock_guard lock(messages_mutex);
    messages += std::to_string(type) + " " + text;
}
void qmsg_unchecked(JCR*, int type, utime_t, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    keep_message(type, format, arguments);
    va_end(arguments);
}
void jmsg_unchecked(JCR*, int type, utime_t, const char* format, ...) { // the daemon's own
    va_list arguments;
    va_start(arguments, format);
    keep_message(type, format, arguments);
    va_end(arguments);
}

namespace {

class TlsTest : public ::testing::Test {
protected:
    static void SetUpTestSuite() {
        init_crypto();
        made = new Certificates;
        made->make("server", "storage1", "-addext subjectAltName=DNS:localhost,DNS:*.example.com");
        made->make("client", "Director-1");
    }
    static void TearDownTestSuite() {
        delete made;
        cleanup_crypto();
    }

    // A context of one side that trusts the certificate of the other.
    static TLS_CONTEXT* context(const char* own, const char* trusted) {
        // Without `trusted` there is no verification store and the last argument is false, so the
        // peer needn't show a certificate. The temporary strings behind the c_str() pointers live
        // only until the call returns.
        return new_tls_context(trusted ? made->certificate(trusted).c_str() : nullptr, nullptr,
                               own ? made->certificate(own).c_str() : nullptr, own ? made->key(own).c_str() : nullptr,
                               nullptr, nullptr, nullptr, trusted != nullptr);
    }

    void SetUp() override {
        int ends[2];
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, ends));
        server = init_bsock(nullptr, ends[0], "client", "somewhere", 1, nullptr);
        client = init_bsock(nullptr, ends[1], "server", "127.0.0.1", 1, nullptr);
        messages.clear();
    }
    void TearDown() override {
        // Both ends are closed at the same time, so that one that waits for the other's farewell
        // still gets it.
        std::thread other([this] { server->destroy(); });
        client->destroy();
        other.join();
    }
    void both(const std::function<void()>& on_server, const std::function<void()>& on_client) {
        std::thread other(on_server);
        on_client();
        other.join();
    }

    static inline Certificates* made;
    BSOCK* server = nullptr;
    BSOCK* client = nullptr;
};

TEST_F(TlsTest, GoodCertificatesCarryMessagesBothWays) {
    TLS_CONTEXT* server_context = context("server", "client");
    TLS_CONTEXT* client_context = context("client", "server");
    ASSERT_TRUE(server_context && client_context);
    alist allowed(2, false);
    // A name that doesn't fit comes first, and the next differs from Director-1 in case: the whole
    // list counts, and case doesn't.
    allowed.append(const_cast<char*>("nobody"));
    allowed.append(const_cast<char*>("director-1"));

    both(
        [&] {
            usleep(50000); // the client's first words of TLS are there: they are read ahead with the message
            EXPECT_EQ(5, server->recv());
            EXPECT_TRUE(bnet_tls_server(server_context, server, &allowed)) << messages;
        },
        [&] {
            client->start_gathering(); // what was gathered must leave in clear text
            client->fsend("start");
            EXPECT_TRUE(bnet_tls_client(client_context, client, nullptr)) << messages;
            client->stop_gathering();
        });
    ASSERT_TRUE(server->tls && client->tls);
    // These match an alternative name, the wildcard, the wildcard in capitals, and the name
    // storage1, which isn't among the alternative names.
    for (const char* host : {"localhost", "a.example.com", "A.EXAMPLE.COM", "storage1"}) {
        EXPECT_TRUE(tls_postconnect_verify_host(nullptr, client->tls, host)) << host;
    }
    // The wildcard stands for exactly one label, so neither none nor two will do. A name one
    // character shorter or longer than storage1 and an empty one fail too.
    for (const char* host : {"example.com", "a.b.example.com", "storage", "storage12", ""}) {
        EXPECT_FALSE(tls_postconnect_verify_host(nullptr, client->tls, host)) << host;
    }

    // One thread of each side sends while another receives: neither waits for the other.
    const std::string body(900000, 'T');
    auto send_all = [&](BSOCK* socket) {
        // The sender has a duplicate because another thread receives through the original
        // meanwhile. Destroying it must leave the connection open.
        BSOCK* duplicate = dup_bsock(socket);
        for (int i = 0; i < 20; i++) {
            EXPECT_TRUE(duplicate->fsend("%d", i));
            EXPECT_TRUE(duplicate->send_data(body.data(), 900000));
        }
        duplicate->destroy();
    };
    auto receive_all = [&](BSOCK* socket) {
        for (int i = 0; i < 20; i++) {
            ASSERT_GT(socket->recv(), 0);
            ASSERT_EQ(std::to_string(i), socket->msg);
            ASSERT_EQ(900000, socket->recv());
            ASSERT_EQ(body, socket->msg);
        }
    };
    both([&] { both([&] { send_all(server); }, [&] { receive_all(server); }); },
         [&] { both([&] { send_all(client); }, [&] { receive_all(client); }); });

    client->free_tls(); // only for the login: on in clear text
    server->free_tls();
    EXPECT_TRUE(client->fsend("clear"));
    EXPECT_EQ(5, server->recv());
    EXPECT_EQ("", messages);
    free_tls_context(server_context);
    free_tls_context(client_context);
}

TEST_F(TlsTest, WrongPeersAreRefused) {
    // A null certificate means that a side shows none, a null trust that it doesn't verify its
    // peer, and a null `allowed` that the server checks no names. In turn: the host isn't in the
    // server's certificate; the client has no certificate though one is demanded; the client
    // trusts another certificate than the server's; Director-1 isn't the allowed director-2; a
    // name is required of a client that was never asked for a certificate.
    const struct {
        const char *server, *server_trusts, *client, *client_trusts, *host;
        const char* allowed; // by the server
        const char* message;
    } cases[] = {
        {"server", nullptr, nullptr, "server", "other.host", nullptr, "Host name \"other.host\" did not match"},
        {"server", "client", nullptr, "server", "localhost", nullptr, "peer did not return a certificate"},
        {"server", nullptr, nullptr, "client", "localhost", nullptr, "Error with certificate at depth: 0"},
        {"server", "client", "client", "server", "localhost", "director-2", "did not match a required commonName"},
        {"server", nullptr, nullptr, "server", "localhost", "director-1", "Peer failed to present a TLS certificate"},
    };
    for (const auto& c : cases) {
        TLS_CONTEXT* server_context = context(c.server, c.server_trusts);
        TLS_CONTEXT* client_context = context(c.client, c.client_trusts);
        alist allowed(1, false);
        if (c.allowed) allowed.append(const_cast<char*>(c.allowed));
        client->set_host(bstrdup(c.host));
        bool server_ok, client_ok;
        both([&] { server_ok = bnet_tls_server(server_context, server, c.allowed ? &allowed : nullptr); },
             [&] { client_ok = bnet_tls_client(client_context, client, nullptr); });
        // One refusal is enough: the other side may have finished its part of the handshake before
        // it.
        EXPECT_FALSE(server_ok && client_ok) << c.message;
        EXPECT_NE(std::string::npos, messages.find(c.message)) << messages;
        EXPECT_TRUE(server_ok || !server->tls);
        EXPECT_TRUE(client_ok || !client->tls);
        free_tls_context(server_context);
        free_tls_context(client_context);
        // A refused connection can't be used again. SetUp also empties the messages, so each case
        // sees only its own.
        TearDown();
        SetUp();
    }
}

TEST_F(TlsTest, SilentPeerAndMissingFiles) {
    TLS_CONTEXT* server_context = context("server", nullptr);
    // The client never says a word, so without the timer the server would wait for it forever.
    server->start_timer(1);
    EXPECT_FALSE(bnet_tls_server(server_context, server, nullptr));
    server->stop_timer();
    EXPECT_EQ("3 TLS Negotiation failed.\n", messages);
    free_tls_context(server_context);

    // A locked key and Diffie-Hellman parameters of one's own.
    messages.clear();
    const std::string locked = made->key("locked"), dh = made->folder + "/dh",
                      certificate = made->certificate("server");
    made->run("openssl rsa -aes128 -passout pass:phrase -in " + made->key("server") + " -out " + locked);
    made->run("openssl genpkey -genparam -algorithm DH -pkeyopt group:ffdhe2048 -out " + dh);
    // Gives the text passed along with it as the pass phrase and returns its length without the
    // final zero. It captures nothing, so it can be passed as a plain function pointer.
    auto phrase = [](char* buffer, int size, const void* text) {
        return snprintf(buffer, size, "%s", (const char*)text);
    };
    for (const char* text : {"phrase", "other"}) {
        TLS_CONTEXT* made_context =
            new_tls_context(nullptr, nullptr, certificate.c_str(), locked.c_str(), phrase, text, dh.c_str(), false);
        EXPECT_EQ(strcmp(text, "phrase") == 0, made_context != nullptr) << messages;
        // With the wrong phrase the context is null, and both this call and the freeing must
        // accept that.
        EXPECT_EQ(made_context != nullptr, get_tls_enable(made_context));
        free_tls_context(made_context);
    }
    EXPECT_NE(std::string::npos, messages.find("4 Error loading private key: ERR=")) << messages;

    messages.clear();
    EXPECT_FALSE(new_tls_context(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, true));
    EXPECT_EQ("4 Either a certificate file or a directory must be specified as a verification store\n", messages);
    EXPECT_FALSE(new_tls_context(nullptr, nullptr, "/no/such/file", nullptr, nullptr, nullptr, nullptr, false));
}

} // namespace
