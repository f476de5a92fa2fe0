// The login between two programs that share a secret: each in turn sends a challenge and checks the keyed digest that
// comes back, so that the secret itself never travels. It also tells each side whether the other wants TLS.
//
//    challenger                                     responder
//    "auth cram-md5 <number.time@host> ssl=%d\n" ->
//                                                <- base64 of HMAC-MD5(challenge, secret), and a NUL
//    "1000 OK auth\n"                            ->     or "1999 Authorization failed.\n"
//
// The daemons always run both halves, one as each role. A failed half takes 5 s, so that guessing is slow. The socket
// stays open either way; after a failure the caller ends the connection.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "lib/core/types.h"

inline constexpr int TLS_NEED_NONE = 0;     // this side doesn't use TLS
inline constexpr int TLS_NEED_OK = 1;       // enabled, not required
inline constexpr int TLS_NEED_REQUIRED = 2; // required

// The challenges that a program has sent and that wait for their answers. Who calls somebody answers him before he has
// proved anything: a stranger could bring him his own challenge over another connection, and take the answer back as
// his. A program that does so while it has other logins gives one object to all of them.
class OpenChallenges {
public:
    void add(const std::string& challenge);
    void remove(const std::string& challenge);
    bool has(const std::string& challenge) const;

private:
    mutable std::mutex mutex_; // guards the list
    std::vector<std::string> challenges_;
};

// Challenges the peer and announces `tls_local_need`. True when the peer knows the secret. `compatible`: the answer may
// come in standard base64; the older form is always accepted. An empty secret lets nobody in. `own`: the challenge is
// kept there until this returns; may be null.
bool cram_md5_challenge(BSOCK* socket, const char* secret, int tls_local_need, int compatible,
                        OpenChallenges* own = nullptr);

// Answers the peer's challenge. True when the peer accepted. Stores the peer's TLS need, if it names one, and whether
// it asked for standard base64: pass that on to your own challenge. One of `own` is refused like a wrong answer.
bool cram_md5_respond(BSOCK* socket, const char* secret, int* tls_remote_need, int* compatible,
                      const OpenChallenges* own = nullptr);

// A configured password as the daemons keep it, and as it serves as the secret of logins: its MD5 digest in hexadecimal.
std::string stored_password(std::string_view password);

// HMAC with MD5 (RFC 2104).
void hmac_md5(const uint8_t* text, int text_length, const uint8_t* key, int key_length, uint8_t digest[16]);
