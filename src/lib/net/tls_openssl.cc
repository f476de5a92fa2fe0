// TLS by OpenSSL: contexts, sessions on a socket's descriptor, the checks of the peer's certificate.
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <strings.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string_view>

#include "lib/core/list.h"
#include "lib/core/memory.h"
#include "lib/core/timers.h"
#include "lib/crypto/crypto.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/net/socket_link.h"
#include "lib/net/tls.h"

// Builds an OpenSSL context from certificate files and runs encrypted sessions over sockets. A
// negotiation flushes the socket, attaches a session to it, shakes hands and then compares the
// names in the peer's certificate; a failure after the attachment takes the session off again.
// Reads and writes then share one loop, which repeats each library call until all bytes are moved,
// the call fails or the socket is interrupted. The library's reads and writes end in a BIO over
// the socket itself, so that bytes already read ahead aren't lost.
struct TLS_Context : public SMARTALLOC {
    SSL_CTX* openssl;
    CRYPTO_PEM_PASSWD_CB* pem_callback;
    // Only the pointer is kept, so what it points to must live as long as the callback may use it.
    const void* pem_userdata;
    bool tls_enable;
};

// The session may read on one thread while it writes on another: each call of the library is made under the lock, and
// every wait happens outside.
struct TLS_Connection : public SMARTALLOC {
    // Owned, together with the BIO attached to it: SSL_free releases both.
    SSL* openssl;
    pthread_mutex_t mutex;
};

// --- The library ----------------------------------------------------------------------------------------------------

template<class Report>
static void take_errors(const JCR* jcr, const char* text, Report report) {
    // The library queues errors per thread. ERR_get_error removes the oldest and gives 0 when none
    // is left, so this also empties the queue for the calls that follow.
    while (unsigned long error = ERR_get_error()) {
        char reason[512];
        ERR_error_string_n(error, reason, sizeof(reason));
        DMSG(50, "jcr=%p %s: ERR=%s\n", jcr, text, reason);
        report(reason);
    }
}

// The type is ignored: even with M_FATAL the errors are queued as M_ERROR. A caller that wants the
// job to fail must send its own fatal message, as bnet_tls_server does.
void openssl_post_errors(JCR* jcr, int /*type*/, const char* text) {
    take_errors(jcr, text, [&](const char* reason) { Qmsg(jcr, M_ERROR, 0, "%s: ERR=%s\n", text, reason); });
}

void openssl_post_errors(int type, const char* text) {
    if (get_jcr_from_tsd()) return openssl_post_errors(nullptr, type, text);
    // Of the daemon itself, such as at its start: only the system's log would hear of a queued message.
    take_errors(nullptr, text, [&](const char* reason) { Jmsg(nullptr, M_ERROR, 0, "%s: ERR=%s\n", text, reason); });
}

// This release of the library locks and collects entropy by itself.
int openssl_init_threads() {
    return 0;
}
void openssl_cleanup_threads() {}
bool openssl_seed_prng() {
    // RAND_load_file gives the number of bytes read, so the second device is opened only when the
    // first yields nothing.
    return RAND_load_file("/dev/urandom", 1024) > 0 || RAND_load_file("/dev/random", 1024) > 0;
}
bool openssl_save_prng() {
    return true;
}

// --- Contexts -------------------------------------------------------------------------------------------------------

static int tls_pem_callback_dispatch(char* buffer, int size, int /*writing*/, void* userdata) {
    // This is the context that set_up registered. The indirection lets the caller's callback
    // receive its own pem_userdata instead.
    auto* context = static_cast<TLS_CONTEXT*>(userdata);
    return context->pem_callback(buffer, size, context->pem_userdata);
}

// The library calls this during the check of the peer's chain, with ok 0 for a problem. It only
// reports: returning ok unchanged lets the failure stand, while returning 1 would accept the
// certificate.
static int openssl_verify_peer(int ok, X509_STORE_CTX* store) {
    if (ok) return ok;
    char issuer[256] = "", subject[256] = "";
    // Some errors concern no particular certificate; issuer and subject then stay empty strings in
    // the message.
    if (X509* certificate = X509_STORE_CTX_get_current_cert(store)) {
        X509_NAME_oneline(X509_get_issuer_name(certificate), issuer, sizeof(issuer));
        X509_NAME_oneline(X509_get_subject_name(certificate), subject, sizeof(subject));
    }
    int error = X509_STORE_CTX_get_error(store);
    Qmsg(nullptr, M_ERROR, 0, "Error with certificate at depth: %d, issuer = %s, subject = %s, ERR=%d:%s\n",
         X509_STORE_CTX_get_error_depth(store), issuer, subject, error, X509_verify_cert_error_string(error));
    return ok;
}

static bool load_dh_parameters(SSL_CTX* context, const char* file) {
    BIO* bio = BIO_new_file(file, "r");
    if (!bio) {
        openssl_post_errors(M_FATAL, "Unable to open DH parameters file");
        return false;
    }
    EVP_PKEY* parameters = PEM_read_bio_Parameters(bio, nullptr);
    // The parameters are a separate object by now, so the BIO goes on both paths, before the
    // result is looked at.
    BIO_free(bio);
    if (!parameters) {
        openssl_post_errors(M_FATAL, "Unable to load DH parameters from specified file");
        return false;
    }
    if (!SSL_CTX_set0_tmp_dh_pkey(context, parameters)) {
        openssl_post_errors(M_FATAL, "Failed to set TLS Diffie-Hellman parameters");
        // The context takes over the parameters only when the call succeeds. Freeing them after
        // success would leave it with a dangling pointer.
        EVP_PKEY_free(parameters);
        return false;
    }
    return true;
}

static bool set_up(TLS_CONTEXT* context, const char* ca_certfile, const char* ca_certdir, const char* certfile,
                   const char* keyfile, const char* dhfile, bool verify_peer) {
    // Stored in the context before any step can fail, so that new_tls_context can release it
    // through free_tls_context whichever step returns false.
    SSL_CTX* openssl = context->openssl = SSL_CTX_new(TLS_method());
    if (!openssl) {
        openssl_post_errors(M_FATAL, "Error initializing SSL context");
        return false;
    }
    // Not 1.3: a server sends session tickets after the handshake, and they would reach the clear text of a connection
    // that uses TLS only to authenticate.
    SSL_CTX_set_min_proto_version(openssl, TLS1_VERSION);
    SSL_CTX_set_max_proto_version(openssl, TLS1_2_VERSION);
    // The peer can't start another handshake in the middle of the data, so after the first one a
    // session only carries bytes and its end.
    SSL_CTX_set_options(openssl, SSL_OP_NO_RENEGOTIATION);
    SSL_CTX_set_session_cache_mode(openssl, SSL_SESS_CACHE_OFF);
    // With partial writes SSL_write may return after one record instead of after the whole buffer.
    // The loop in transfer then gives up the lock between records, and a thread that reads gets
    // its turn.
    SSL_CTX_set_mode(openssl, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    // The callback and its userdata must be set before the key is loaded below, since an encrypted
    // key file makes the library ask for the passphrase right there.
    SSL_CTX_set_default_passwd_cb(openssl, tls_pem_callback_dispatch);
    SSL_CTX_set_default_passwd_cb_userdata(openssl, context);

    if (ca_certfile || ca_certdir) {
        // Either argument may be null, but not both, which the condition above ensures.
        if (!SSL_CTX_load_verify_locations(openssl, ca_certfile, ca_certdir)) {
            openssl_post_errors(M_FATAL, "Error loading certificate verification stores");
            return false;
        }
    } else if (verify_peer) {
        // With no authority loaded no peer's certificate could be verified. Refusing the context
        // here shows the mistake at once instead of at each handshake.
        Qmsg(nullptr, M_ERROR, 0,
             "Either a certificate file or a directory must be specified as a verification store\n");
        return false;
    }
    // The file holds the own certificate first, then those of the intermediate authorities, which
    // are sent along to the peer.
    if (certfile && !SSL_CTX_use_certificate_chain_file(openssl, certfile)) {
        openssl_post_errors(M_FATAL, "Error loading certificate file");
        return false;
    }
    // Loaded after the certificate: the library then compares the two and refuses a key that
    // doesn't belong to it.
    if (keyfile && !SSL_CTX_use_PrivateKey_file(openssl, keyfile, SSL_FILETYPE_PEM)) {
        openssl_post_errors(M_FATAL, "Error loading private key");
        return false;
    }
    if (dhfile && !load_dh_parameters(openssl, dhfile)) return false;

    // Older peers speak 1.0, which the library allows only on its lowest level. That level would also let in ciphers
    // without any certificate, so these are excluded by name.
    if (!SSL_CTX_set_cipher_list(openssl, "ALL:!aNULL:!ADH:!LOW:!EXP:!MD5:@STRENGTH:@SECLEVEL=0")) {
        Qmsg(nullptr, M_ERROR, 0, "Error setting cipher list, no valid ciphers available\n");
        return false;
    }
    if (verify_peer) {
        // On a server SSL_VERIFY_PEER alone would let in a client that shows no certificate; the
        // second flag ends the handshake in that case. A client ignores that flag.
        SSL_CTX_set_verify(openssl, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, openssl_verify_peer);
    }
    return true;
}

TLS_CONTEXT* new_tls_context(const char* ca_certfile, const char* ca_certdir, const char* certfile, const char* keyfile,
                             CRYPTO_PEM_PASSWD_CB* pem_callback, const void* pem_userdata, const char* dhfile,
                             bool verify_peer) {
    auto* context = new TLS_Context;
    context->pem_callback = pem_callback ? pem_callback : crypto_default_pem_callback;
    // Userdata without a callback is dropped, so the default callback gets null and never a
    // pointer meant for another function.
    context->pem_userdata = pem_callback ? pem_userdata : nullptr;
    context->tls_enable = true; // only resources that want TLS make a context
    if (set_up(context, ca_certfile, ca_certdir, certfile, keyfile, dhfile, verify_peer)) return context;
    free_tls_context(context);
    return nullptr;
}

void free_tls_context(TLS_CONTEXT* context) {
    if (!context) return;
    // Each session holds its own reference to the SSL_CTX, so the library keeps it alive until the
    // last session is freed too.
    SSL_CTX_free(context->openssl);
    delete context;
}

bool get_tls_enable(TLS_CONTEXT* context) {
    return context && context->tls_enable;
}
bool get_tls_require(TLS_CONTEXT*) {
    return false;
}

// --- Sessions -------------------------------------------------------------------------------------------------------

TLS_CONNECTION* new_tls_connection(TLS_CONTEXT* context, int fd) {
    // BIO_NOCLOSE leaves the descriptor open when the session is freed: it belongs to the socket.
    BIO* bio = BIO_new_socket(fd, BIO_NOCLOSE);
    if (!bio) {
        openssl_post_errors(M_FATAL, "Error creating file descriptor-based BIO");
        return nullptr;
    }
    SSL* openssl = SSL_new(context->openssl);
    if (!openssl) {
        openssl_post_errors(M_FATAL, "Error creating new SSL object");
        // Until SSL_set_bio hands it over, the BIO is still ours to free.
        BIO_free(bio);
        return nullptr;
    }
    // One BIO serves both directions and its single reference passes to the session, so it must
    // not be freed separately.
    SSL_set_bio(openssl, bio, bio);
    auto* connection = new TLS_Connection;
    connection->openssl = openssl;
    pthread_mutex_init(&connection->mutex, nullptr);
    return connection;
}

// Destroys the mutex and the session, so no other thread may still be inside transfer or
// tls_bsock_pending with this connection.
void free_tls_connection(TLS_CONNECTION* connection) {
    if (!connection) return;
    SSL_free(connection->openssl);
    pthread_mutex_destroy(&connection->mutex);
    delete connection;
}

namespace {

// The bytes that a socket's session reads: those that the socket had read ahead in clear text come first.
int read_socket(BIO* bio, char* place, int size) {
    auto* socket = static_cast<BSOCK*>(BIO_get_data(bio));
    BIO_clear_retry_flags(bio);
    SocketLink* link = socket->m_link;
    // May give less than asked for, and the library calls again for the rest. If 5 bytes are
    // wanted and 2 are ahead, this returns 2 and leaves ahead_left at 0; the next call receives
    // from the descriptor. Skipping these bytes would lose the start of the peer's handshake.
    if (int32_t ready = link->ahead_left; ready > 0) {
        int32_t part = ready < size ? ready : size;
        memcpy(place, link->ahead + link->ahead_at, static_cast<size_t>(part));
        link->ahead_at += part;
        link->ahead_left = ready - part;
        return part;
    }
    errno = 0;
    ssize_t got = ::recv(socket->m_fd, place, static_cast<size_t>(size), 0);
    // An empty non-blocking socket isn't a failure: the retry flag makes SSL_get_error answer
    // SSL_ERROR_WANT_READ, for which after_call waits. At the end of the stream got is 0 and no
    // flag is set.
    if (got < 0 && BIO_sock_should_retry(static_cast<int>(got))) BIO_set_retry_read(bio);
    return static_cast<int>(got);
}

int write_socket(BIO* bio, const char* bytes, int size) {
    auto* socket = static_cast<BSOCK*>(BIO_get_data(bio));
    BIO_clear_retry_flags(bio);
    errno = 0;
    // MSG_NOSIGNAL turns a connection closed by the peer into the error EPIPE; without it SIGPIPE
    // could end the whole process.
    ssize_t sent = ::send(socket->m_fd, bytes, static_cast<size_t>(size), MSG_NOSIGNAL);
    if (sent < 0 && BIO_sock_should_retry(static_cast<int>(sent))) BIO_set_retry_write(bio);
    return static_cast<int>(sent);
}

long control_socket(BIO*, int command, long, void*) {
    // The library flushes its BIO during the handshake and takes 0 for a failure. Nothing is
    // buffered here, so 1 is the right answer.
    return command == BIO_CTRL_FLUSH || command == BIO_CTRL_DUP ? 1 : 0;
}

BIO* socket_bio(BSOCK* socket) {
    // Made once, by the first session, and shared by all sockets; C++ makes this initialization
    // safe between threads. The socket itself is in the data of each BIO.
    static BIO_METHOD* const method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "framed socket");
        BIO_meth_set_read(made, read_socket);
        BIO_meth_set_write(made, write_socket);
        BIO_meth_set_ctrl(made, control_socket);
        return made;
    }();
    BIO* bio = BIO_new(method);
    if (bio) {
        BIO_set_data(bio, socket);
        // The library refuses to read or write through a BIO that isn't marked as initialized.
        BIO_set_init(bio, 1);
    }
    return bio;
}

enum class Next { done, again, failed };

// Waits for what a call of the library lacked. `result` is the call's, `error` what SSL_get_error made of it.
Next after_call(BSOCK* socket, int result, int error, const char* text) {
    switch (error) {
    case SSL_ERROR_NONE: return Next::done;
    case SSL_ERROR_WANT_READ: wait_for_descriptor(socket->m_fd, POLLIN, LOOK_MILLISECONDS); break;
    case SSL_ERROR_WANT_WRITE: wait_for_descriptor(socket->m_fd, POLLOUT, LOOK_MILLISECONDS); break;
    default:
        // A signal cut the call short: it is tried again, after the same look at is_interrupted as
        // a wait.
        if (error == SSL_ERROR_SYSCALL && result == -1 && errno == EINTR) break;
        // Reporting may change errno, and the callers of transfer should find the reason of the
        // failed call in it.
        int system_error = errno;
        openssl_post_errors(socket->jcr(), M_FATAL, text);
        errno = system_error;
        return Next::failed;
    }
    // Reached after a wait or a signal, not after a finished call. It is what ends the loops when
    // a peer stays silent, since a wait that brings nothing just leads to another try.
    if (!is_interrupted(socket)) return Next::again;
    errno = ETIMEDOUT;
    return Next::failed;
}

// Runs the handshake. The descriptor stays non-blocking while TLS is on; BSOCK::free_tls changes it back.
bool shake_hands(BSOCK* socket, int (*step)(SSL*)) {
    int flags = socket->set_nonblocking();
    socket->begin_transfer();
    Next next;
    do {
        // SSL_get_error also looks at this thread's error queue, so an old entry would make a good
        // call look failed.
        ERR_clear_error();
        errno = 0;
        // No lock is taken here, so no other thread may use the session before the handshake is
        // over.
        int result = step(socket->tls->openssl);
        next = after_call(socket, result, SSL_get_error(socket->tls->openssl, result), "Connect failure");
    } while (next == Next::again);
    socket->timer_start = 0;
    // After success the descriptor must stay non-blocking, since transfer does its waiting in
    // after_call, outside the lock. After a failure the socket gets its earlier flags back.
    if (next != Next::done) socket->restore_blocking(flags);
    return next == Next::done;
}

// Moves all bytes by SSL_read or SSL_write; returns how many.
template<class Call>
int transfer(BSOCK* socket, int32_t count, Call call) {
    TLS_CONNECTION* connection = socket->tls;
    // A start time that is already set is kept, so the time counts from the earlier moment.
    if (!socket->timer_start) socket->timer_start = watchdog_steady_time.load(std::memory_order_relaxed);
    int32_t done = 0;
    while (done < count) {
        int result, error;
        {
            MutexGuard guard(connection->mutex);
            ERR_clear_error();
            errno = 0;
            // The call gets the offset and the rest. With count 10, a first result of 4 makes the
            // next call start at 4 with 6 left; after a wait both are the same as before, as
            // SSL_write demands of a repeated call.
            result = call(connection->openssl, done, count - done);
            error = SSL_get_error(connection->openssl, result);
        }
        // The lock is free by now. The error queue belongs to the thread, so another thread's
        // calls can't disturb what is reported here.
        Next next = after_call(socket, result, error, "TLS read/write failure.");
        // The result is then smaller than count, which is how a caller learns of the failure;
        // errno holds the reason, such as ETIMEDOUT.
        if (next == Next::failed) break;
        if (next == Next::done) done += result;
    }
    int system_error = errno;
    socket->timer_start = 0;
    errno = system_error;
    return done;
}

} // namespace

bool tls_bsock_accept(BSOCK* socket) {
    return shake_hands(socket, SSL_accept);
}
bool tls_bsock_connect(BSOCK* socket) {
    return shake_hands(socket, SSL_connect);
}

int tls_bsock_readn(BSOCK* socket, char* buffer, int32_t count) {
    return transfer(socket, count,
                    [buffer](SSL* openssl, int32_t at, int32_t left) { return SSL_read(openssl, buffer + at, left); });
}

int tls_bsock_writen(BSOCK* socket, const char* buffer, int32_t count) {
    return transfer(socket, count,
                    [buffer](SSL* openssl, int32_t at, int32_t left) { return SSL_write(openssl, buffer + at, left); });
}

bool tls_bsock_pending(BSOCK* socket) {
    MutexGuard guard(socket->tls->mutex);
    // Polling the descriptor wouldn't show bytes that the library has already taken from it. True
    // also for a record that has arrived only in part, so a read may still have to wait.
    return SSL_has_pending(socket->tls->openssl) != 0;
}

void tls_bsock_shutdown(BSOCK* socket) {
    // On a blocking descriptor SSL_shutdown waits by itself instead of asking for a retry. The
    // timer is there to limit that wait.
    socket->set_blocking();
    socket->start_timer(120);
    int result = SSL_shutdown(socket->tls->openssl);
    if (result == 0) result = SSL_shutdown(socket->tls->openssl); // ours is sent; now the peer's
    socket->stop_timer();
    if (result != 1) openssl_post_errors(socket->jcr(), M_ERROR, "TLS shutdown failure.");
}

// --- Names in certificates ------------------------------------------------------------------------------------------

namespace {

// A name with a NUL inside would be read as two different ones: such a name is none.
std::string_view text_of(const ASN1_STRING* name) {
    std::string_view text(reinterpret_cast<const char*>(ASN1_STRING_get0_data(name)),
                          static_cast<size_t>(ASN1_STRING_length(name)));
    return text.find('\0') == text.npos ? text : std::string_view();
}

bool same_name(std::string_view a, std::string_view b) {
    // The views needn't end with a NUL, so the sizes are compared first and bound the comparison.
    // Case doesn't matter in host names.
    return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

// "*.domain" stands for exactly one label in front of the domain.
bool matches_host(std::string_view name, std::string_view host) {
    // An empty name is also what text_of makes of one with a NUL inside; it must match nothing.
    if (name.empty()) return false;
    if (!name.starts_with("*.")) return same_name(name, host);
    DMSG(250, "Wildcard Certificate\n");
    size_t dot = host.find('.');
    // Compares from the first dot on. For "*.example.org" the host "a.example.org" gives
    // ".example.org" on both sides and matches; "a.b.example.org" gives ".b.example.org" and
    // "example.org" gives ".org", which don't.
    return dot != host.npos && same_name(name.substr(1), host.substr(dot));
}

// Calls `check` with each commonName of the subject until it returns true.
template<class Check>
bool any_common_name(X509* certificate, Check check) {
    X509_NAME* subject = X509_get_subject_name(certificate);
    // The search begins after the index given, so -1 starts at the first entry and each hit
    // continues from itself. A negative result means that there are no more.
    for (int i = -1; (i = X509_NAME_get_index_by_NID(subject, NID_commonName, i)) >= 0;) {
        if (check(text_of(X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, i))))) return true;
    }
    return false;
}

bool names_host(X509* certificate, const char* host) {
    // Null when the certificate has no such extension. The count of a null stack is -1, so the
    // loop is skipped, and freeing null does nothing.
    auto* names = static_cast<GENERAL_NAMES*>(X509_get_ext_d2i(certificate, NID_subject_alt_name, nullptr, nullptr));
    bool found = false;
    for (int i = 0; !found && i < sk_GENERAL_NAME_num(names); i++) {
        const GENERAL_NAME* name = sk_GENERAL_NAME_value(names, i);
        // Entries of other types, such as IP addresses, keep their value in another member of the
        // union, so dNSName may be read only after this test.
        if (name->type != GEN_DNS) continue;
        DMSG(250, "Check DNS name\n");
        std::string_view text = text_of(name->d.dNSName);
        found = matches_host(text, host);
        if (!found)
            DMSG(250, "No DNS name match. Host=%s cert=%.*s\n", host, static_cast<int>(text.size()), text.data());
    }
    GENERAL_NAMES_free(names);
    if (found) return true;

    DMSG(250, "Check subject name name\n");
    return any_common_name(certificate, [host](std::string_view text) {
        if (matches_host(text, host)) return true;
        DMSG(250, "No subject name match. Host=%s cert=%.*s\n", host, static_cast<int>(text.size()), text.data());
        return false;
    });
}

} // namespace

bool tls_postconnect_verify_cn(JCR* jcr, TLS_CONNECTION* connection, alist* verify_list) {
    // This gives a reference of our own, which X509_free must return on every path from here.
    X509* certificate = SSL_get1_peer_certificate(connection->openssl);
    if (!certificate) {
        Qmsg(jcr, M_ERROR, 0, "Peer failed to present a TLS certificate\n");
        return false;
    }
    // One commonName equal to one entry of the list is enough. Case is ignored, and unlike in
    // matches_host a "*" has no special meaning.
    bool ok = any_common_name(certificate, [verify_list](std::string_view text) {
        for (const char* allowed : items_of<char>(verify_list)) {
            // Without the test for empty text, a name that text_of rejected would match an empty
            // entry in the list.
            if (!text.empty() && same_name(text, allowed)) return true;
        }
        return false;
    });
    X509_free(certificate);
    return ok;
}

bool tls_postconnect_verify_host(JCR* jcr, TLS_CONNECTION* connection, const char* host) {
    X509* certificate = SSL_get1_peer_certificate(connection->openssl);
    if (!certificate) {
        Qmsg(jcr, M_ERROR, 0, "Peer %s failed to present a TLS certificate\n", host);
        DMSG(250, "Peer %s failed to present a TLS certificate\n", host);
        return false;
    }
    // The host is turned into a string_view on the way, so it must not be null.
    bool ok = names_host(certificate, host);
    X509_free(certificate);
    return ok;
}

// --- Starting TLS ---------------------------------------------------------------------------------------------------

// Attaches a session to the socket. What was gathered leaves in clear text before it.
static bool attach(TLS_CONTEXT* context, BSOCK* socket) {
    // Must come before the session is attached, while the socket still sends in clear text. If it
    // fails, no session has been made.
    if (!socket->flush()) return false;
    socket->tls = new_tls_connection(context, socket->m_fd);
    BIO* bio = socket->tls ? socket_bio(socket) : nullptr;
    if (!bio) {
        socket->free_tls();
        Qmsg(socket->jcr(), M_FATAL, 0, "TLS connection initialization failed.\n");
        return false;
    }
    // Replaces and frees the BIO that new_tls_connection made for the bare descriptor. From here
    // on the session reads through read_socket and so finds what the socket had read ahead.
    SSL_set_bio(socket->tls->openssl, bio, bio);
    return true;
}

static bool verify_names(BSOCK* socket, alist* verify_list) {
    if (tls_postconnect_verify_cn(socket->jcr(), socket->tls, verify_list)) return true;
    Qmsg(socket->jcr(), M_FATAL, 0,
         "TLS certificate verification failed. Peer certificate did not match a required commonName\n");
    return false;
}

bool bnet_tls_server(TLS_CONTEXT* context, BSOCK* socket, alist* verify_list) {
    if (!attach(context, socket)) return false;
    bool ok = tls_bsock_accept(socket);
    if (!ok) Qmsg(socket->jcr(), M_FATAL, 0, "TLS Negotiation failed.\n");
    // The peer's certificate is known only after the handshake. A null list accepts any peer that
    // the handshake let through.
    if (ok && verify_list) ok = verify_names(socket, verify_list);
    if (!ok) {
        // The socket must not keep a session that wasn't accepted.
        socket->free_tls();
        return false;
    }
    DMSG(50, "TLS server negotiation established.\n");
    return true;
}

bool bnet_tls_client(TLS_CONTEXT* context, BSOCK* socket, alist* verify_list) {
    if (!attach(context, socket)) return false;
    bool ok = tls_bsock_connect(socket);
    // A list takes the place of the comparison with the host name; the two are never combined.
    if (ok && verify_list) {
        ok = verify_names(socket, verify_list);
    } else if (ok) {
        const char* host = socket->host();
        // A connection to the own machine by address may also meet a certificate made out to
        // "localhost", which is tried only when the address itself isn't named.
        ok = tls_postconnect_verify_host(socket->jcr(), socket->tls, host) ||
             (strcmp(host, "127.0.0.1") == 0 && tls_postconnect_verify_host(socket->jcr(), socket->tls, "localhost"));
        if (!ok) {
            Qmsg(socket->jcr(), M_FATAL, 0,
                 "TLS host certificate verification failed. Host name \"%s\" did not match presented certificate\n",
                 host);
        }
    }
    if (!ok) {
        socket->free_tls();
        return false;
    }
    DMSG(50, "TLS client negotiation established.\n");
    return true;
}
