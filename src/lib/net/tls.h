// TLS on a connected and authenticated socket. The build without the cryptography library has the same functions: no
// context can be made there, and starting TLS fails with a message.
//
// A context holds the TLS settings of one resource and serves any number of sockets at once. A session belongs to the
// socket that it is attached to; closing the socket ends it, BSOCK::free_tls drops it and goes on in clear text.
#pragma once

#include "lib/core/types.h"

using TLS_CONTEXT = TLS_Context;
using TLS_CONNECTION = TLS_Connection;

// Writes the pass phrase of a private key into `buffer` and returns its length.
using CRYPTO_PEM_PASSWD_CB = int(char* buffer, int size, const void* userdata);

// Any text may be null. Null, after a message, when something can't be loaded, or when peers are to be verified and
// neither a file nor a folder of authorities is given. Free it with free_tls_context when no socket uses it any more.
TLS_CONTEXT* new_tls_context(const char* ca_certfile, const char* ca_certdir, const char* certfile, const char* keyfile,
                             CRYPTO_PEM_PASSWD_CB* pem_callback, const void* pem_userdata, const char* dhfile,
                             bool verify_peer);
void free_tls_context(TLS_CONTEXT* context); // null is fine
bool get_tls_enable(TLS_CONTEXT* context);
bool get_tls_require(TLS_CONTEXT* context); // never: a resource that has a context wants TLS anyway

// Start TLS in the server's or the client's role. With a list of names (char*) the peer's certificate must carry one of
// them as its commonName; without it a client checks that the certificate names the host it connected to. False after a
// message; the socket is open and in clear text then.
bool bnet_tls_server(TLS_CONTEXT* context, BSOCK* socket, alist* verify_list);
bool bnet_tls_client(TLS_CONTEXT* context, BSOCK* socket, alist* verify_list);

// --- For the socket -------------------------------------------------------------------------------------------------

TLS_CONNECTION* new_tls_connection(TLS_CONTEXT* context, int fd);
void free_tls_connection(TLS_CONNECTION* connection); // sends nothing
bool tls_bsock_accept(BSOCK* socket);
bool tls_bsock_connect(BSOCK* socket);
void tls_bsock_shutdown(BSOCK* socket);

// Move `count` bytes; fewer when the connection failed or was stopped.
int tls_bsock_readn(BSOCK* socket, char* buffer, int32_t count);
int tls_bsock_writen(BSOCK* socket, const char* buffer, int32_t count);
bool tls_bsock_pending(BSOCK* socket); // decrypted bytes wait to be read

// --- In the build with the cryptography library -------------------------------------------------------------

bool tls_postconnect_verify_cn(JCR* jcr, TLS_CONNECTION* connection, alist* verify_list);
bool tls_postconnect_verify_host(JCR* jcr, TLS_CONNECTION* connection, const char* host);

// Sends each error that waits in the calling thread's queue of the library as "text: ERR=...", and empties the queue.
void openssl_post_errors(JCR* jcr, int type, const char* text);
void openssl_post_errors(int type, const char* text);
int openssl_init_threads(); // 0, or an error number
void openssl_cleanup_threads();
bool openssl_seed_prng();
bool openssl_save_prng();
