// TLS in the build without the cryptography library: no context can be made, so no session ever reaches a socket.
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/net/tls.h"

// Answers for the TLS functions with fixed results: asking for a context reports an error and
// gives null, and a negotiation sends a fatal message to the socket's job and fails. The rest do
// nothing or return null, false or zero.
TLS_CONTEXT* new_tls_context(const char*, const char*, const char*, const char*, CRYPTO_PEM_PASSWD_CB*, const void*,
                             const char*, bool) {
    Jmsg(nullptr, M_ERROR, 0, "This program has no TLS: its connections can't use certificates.\n");
    return nullptr;
}
void free_tls_context(TLS_CONTEXT*) {}
bool get_tls_enable(TLS_CONTEXT*) {
    return false;
}
bool get_tls_require(TLS_CONTEXT*) {
    return false;
}

bool bnet_tls_server(TLS_CONTEXT*, BSOCK* socket, alist*) {
    Jmsg(socket->jcr(), M_FATAL, 0, "TLS enabled but not configured.\n");
    return false;
}

bool bnet_tls_client(TLS_CONTEXT*, BSOCK* socket, alist*) {
    Jmsg(socket->jcr(), M_FATAL, 0, "TLS enable but not configured.\n");
    return false;
}

TLS_CONNECTION* new_tls_connection(TLS_CONTEXT*, int) {
    return nullptr;
}
// Nothing to release, since new_tls_connection gives only null.
void free_tls_connection(TLS_CONNECTION*) {}
bool tls_bsock_accept(BSOCK*) {
    return false;
}
bool tls_bsock_connect(BSOCK*) {
    return false;
}
void tls_bsock_shutdown(BSOCK*) {}
// Zero bytes moved is less than any positive count, so a caller that compares the two sees a
// failed transfer.
int tls_bsock_readn(BSOCK*, char*, int32_t) {
    return 0;
}
int tls_bsock_writen(BSOCK*, const char*, int32_t) {
    return 0;
}
bool tls_bsock_pending(BSOCK*) {
    return false;
}
