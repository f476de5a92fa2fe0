// The mutual login by challenge and keyed digest. No text here shows a secret, nor an answer from which one could be
// guessed.
#include "lib/net/login.h"

#include <sys/random.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>

#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/crypto/digest.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/net/tls.h"
#include "lib/net/visitors.h"
#include "lib/text/codec.h"
#include "lib/text/scan.h"

namespace {

constexpr int debug = 50;
// The "%499s" in cram_md5_respond() is this size less the NUL; the two must change together.
constexpr int MAX_CHALLENGE = 500; // with its NUL
// The 16 bytes of a digest make at most 24 characters of base64, so this leaves room.
constexpr int MAX_ANSWER = 50;
constexpr int ANSWER_SECONDS = 180;

// Each failure costs the peer 5 s, so that guessing is slow. Where this side gave up, there is nothing to slow down.
bool refuse(const BSOCK* socket) {
    if (!socket->is_timed_out()) pause_after_refusal(5);
    return false;
}

// Bounds the wait for the start of the message. A timeout, an error and an empty message all count
// as failure.
bool receive_in_time(BSOCK* socket) {
    return socket->wait_data(ANSWER_SECONDS) > 0 && socket->recv() > 0;
}

// The answer is the HMAC-MD5 of the challenge text, angle brackets included and NUL excluded, with
// the secret as key. `compatible` selects the variant of base64, which both sides must share.
void answer_of(const char* challenge, const char* secret, int compatible, char answer[MAX_ANSWER]) {
    uint8_t digest[MD5_DIGEST_SIZE];
    hmac_md5(reinterpret_cast<const uint8_t*>(challenge), static_cast<int>(strlen(challenge)),
             reinterpret_cast<const uint8_t*>(secret), static_cast<int>(strlen(secret)), digest);
    bin_to_base64(answer, MAX_ANSWER, reinterpret_cast<const char*>(digest), sizeof(digest), compatible);
}

// Takes the same time wherever the texts differ.
bool is_same(const char* expected, const char* received) {
    size_t length = strlen(expected);
    // An early end is harmless here, as the length of an answer doesn't depend on the secret's
    // content. Within the loop it would show how many leading characters were right.
    if (strlen(received) != length) return false;
    unsigned difference = 0;
    for (size_t i = 0; i < length; i++) difference |= static_cast<unsigned char>(expected[i] ^ received[i]);
    return difference == 0;
}

} // namespace

std::string stored_password(std::string_view password) {
    MD5Context context;
    uint8_t digest[MD5_DIGEST_SIZE];
    MD5Init(&context);
    MD5Update(&context, reinterpret_cast<const uint8_t*>(password.data()), static_cast<uint32_t>(password.size()));
    MD5Final(digest, &context);
    std::string text;
    for (uint8_t byte : digest) {
        // High half first: the byte 0xA7 becomes "a7", and the whole digest 32 characters.
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

void hmac_md5(const uint8_t* text, int text_length, const uint8_t* key, int key_length, uint8_t digest[16]) {
    MD5Context context;
    uint8_t pad[64] = {};
    // HMAC wants a key of one block, 64 bytes. A longer one is replaced by its digest, a shorter
    // one is filled up with zeros.
    if (key_length > 64) {
        MD5Init(&context);
        MD5Update(&context, key, static_cast<uint32_t>(key_length));
        MD5Final(pad, &context);
    } else if (key_length > 0) {
        memcpy(pad, key, static_cast<size_t>(key_length));
    }
    for (uint8_t& byte : pad) byte ^= 0x36;
    MD5Init(&context);
    MD5Update(&context, pad, sizeof(pad));
    MD5Update(&context, text, static_cast<uint32_t>(text_length));
    MD5Final(digest, &context);

    // Turns the inner pad into the outer one without the key: a key byte 0x01 stands as 0x37 after
    // the first round, and 0x37 ^ 0x6A is 0x5D, the same as 0x01 ^ 0x5C.
    for (uint8_t& byte : pad) byte ^= 0x36 ^ 0x5C;
    MD5Init(&context);
    MD5Update(&context, pad, sizeof(pad));
    // `digest` holds the inner result here and receives the final one.
    MD5Update(&context, digest, MD5_DIGEST_SIZE);
    MD5Final(digest, &context);
    // The pad still contains the key; an ordinary memset() before the return could be optimized
    // away.
    explicit_bzero(pad, sizeof(pad));
}

void OpenChallenges::add(const std::string& challenge) {
    std::lock_guard guard(mutex_);
    challenges_.push_back(challenge);
}

void OpenChallenges::remove(const std::string& challenge) {
    std::lock_guard guard(mutex_);
    // Removes every equal entry, not just one.
    std::erase(challenges_, challenge);
}

bool OpenChallenges::has(const std::string& challenge) const {
    std::lock_guard guard(mutex_);
    return std::find(challenges_.begin(), challenges_.end(), challenge) != challenges_.end();
}

namespace {

// Keeps a challenge among the open ones while it lives.
class Asking {
public:
    // A null list is allowed; then nothing is kept.
    Asking(OpenChallenges* own, const char* challenge) : own_(own), challenge_(challenge) {
        if (own_) own_->add(challenge_);
    }
    ~Asking() {
        if (own_) own_->remove(challenge_);
    }
    // A copy would take the challenge off the list when it dies, while the original is still
    // waiting for its answer.
    Asking(const Asking&) = delete;
    Asking& operator=(const Asking&) = delete;

private:
    OpenChallenges* own_;
    std::string challenge_;
};

} // namespace

// Asks the peer to prove that it knows the secret, and tells it the result. True means that the
// proof was right and that the confirmation could be sent.
bool cram_md5_challenge(BSOCK* socket, const char* secret, int tls_local_need, int compatible, OpenChallenges* own) {
    char host[MAX_CHALLENGE], challenge[MAX_CHALLENGE];
    if (gethostname(host, sizeof(host)) != 0) bstrncpy(host, my_name);
    // gethostname() may leave out the NUL when it cuts a long name.
    host[sizeof(host) - 1] = 0;
    uint32_t number;
    if (getentropy(&number, sizeof(number)) != 0) return false; // a challenge that can be foreseen proves nothing
    // With the number 42, the second 1000 and the host alpha it is "<42.1000@alpha>". It differs
    // from login to login, so an old answer is of no use later.
    bsnprintf(challenge, sizeof(challenge), "<%u.%u@%s>", number, static_cast<uint32_t>(time(nullptr)), host);

    // Listed before it is sent, so no other connection can bring it back unnoticed. It stays
    // listed until this method returns, whichever way.
    Asking asking(own, challenge);
    DMSG(debug, "send: auth cram-md5 challenge %s ssl=%d\n", challenge, tls_local_need);
    if (!socket->fsend("auth cram-md5 %s ssl=%d\n", challenge, tls_local_need)) {
        DMSG(debug, "Send challenge comm error. ERR=%s\n", socket->bstrerror());
        return false;
    }
    if (!receive_in_time(socket)) {
        DMSG(debug, "Receive cram-md5 response comm error. ERR=%s\n", socket->bstrerror());
        return refuse(socket);
    }

    bool ok = false;
    // Without a secret no answer is accepted, since anyone could compute the one for an empty key.
    if (secret && *secret) {
        char expected[MAX_ANSWER];
        answer_of(challenge, secret, compatible, expected);
        ok = is_same(expected, socket->msg);
        if (!ok) {
            // A second try with the other form of base64, for a peer that doesn't use the
            // compatible one.
            answer_of(challenge, secret, 0, expected);
            ok = is_same(expected, socket->msg);
        }
    }
    if (!ok) {
        DMSG(debug, "Authenticate NOT OK\n");
        socket->fsend("1999 Authorization failed.\n");
        return refuse(socket);
    }
    DMSG(debug, "Authenticate OK\n");
    return socket->fsend("1000 OK auth\n");
}

// The other half: answers the peer's challenge and waits for its verdict. `own` may be null, which
// leaves out the search for this side's challenges.
bool cram_md5_respond(BSOCK* socket, const char* secret, int* tls_remote_need, int* compatible,
                      const OpenChallenges* own) {
    char challenge[MAX_CHALLENGE];
    *compatible = 0;
    if (socket->recv() <= 0) return refuse(socket);
    if (socket->msglen >= MAX_CHALLENGE) {
        DMSG(debug, "Msg too long wanted auth cram... Got: %s", socket->msg);
        return refuse(socket);
    }
    DMSG(100, "cram-get received: %s", socket->msg);

    int32_t need = 0;
    // Three forms of the greeting. The "c" announces the compatible base64; the space after "md5"
    // keeps the second pattern from matching it. The last form says nothing of TLS, so
    // tls_remote_need keeps what the caller has put there.
    if (bsscanf(socket->msg, "auth cram-md5c %499s ssl=%d", challenge, &need) == 2) {
        *compatible = 1;
        *tls_remote_need = need;
    } else if (bsscanf(socket->msg, "auth cram-md5 %499s ssl=%d", challenge, &need) == 2) {
        *tls_remote_need = need;
    } else if (bsscanf(socket->msg, "auth cram-md5 %499s\n", challenge) != 1) {
        DMSG(debug, "Cannot scan received response to challenge: %s", socket->msg);
        socket->fsend("1999 Authorization failed.\n");
        return refuse(socket);
    }

    // The answer to a challenge of this side is just what the peer would need to log in here
    // without knowing the secret.
    if (own && own->has(challenge)) {
        DMSG(debug, "The peer has sent a challenge of this side\n");
        socket->fsend("1999 Authorization failed.\n");
        return refuse(socket);
    }

    // The buffer may move, so the pointer has to be taken anew. The challenge was copied out of it
    // above and survives the overwriting.
    socket->msg = check_pool_memory_size(socket->msg, MAX_ANSWER);
    answer_of(challenge, secret ? secret : "", *compatible, socket->msg);
    socket->msglen = static_cast<int32_t>(strlen(socket->msg)) + 1; // the NUL travels too
    if (!socket->send()) {
        DMSG(debug, "Send challenge failed. ERR=%s\n", socket->bstrerror());
        return false;
    }
    if (!receive_in_time(socket)) {
        DMSG(debug, "Receive cram-md5 response failed. ERR=%s\n", socket->bstrerror());
        return refuse(socket);
    }
    // Has to match the text that cram_md5_challenge() sends, down to the newline.
    if (strcmp(socket->msg, "1000 OK auth\n") == 0) return true;
    DMSG(debug, "Received bad response: %s\n", socket->msg);
    return refuse(socket);
}

// Both halves of the login and the switch to TLS that they agreed on.
static bool log_in(BSOCK* socket, const char* secret, TLS_Context* tls_context) {
    int local_need = get_tls_enable(tls_context) ? TLS_NEED_REQUIRED : TLS_NEED_NONE;
    int remote_need = TLS_NEED_NONE, compatible = 0;
    // This side answers first and asks second, so the peer must do it the other way round, or both
    // would wait. The first half also yields `compatible` for the second.
    if (!cram_md5_respond(socket, secret, &remote_need, &compatible) ||
        !cram_md5_challenge(socket, secret, local_need, compatible)) {
        return false;
    }
    // One side that requires TLS and one that has none can't agree. TLS_NEED_OK goes with either.
    if (local_need != remote_need && local_need != TLS_NEED_OK && remote_need != TLS_NEED_OK) return false;
    // TLS starts when neither side says none: required here and OK there switches it on, none here
    // and OK there stays plain.
    return local_need == TLS_NEED_NONE || remote_need == TLS_NEED_NONE || bnet_tls_client(tls_context, socket, nullptr);
}

bool BSOCK::authenticate_director(const char* name, const char* secret, TLS_Context* tls_context, char* reply,
                                  int reply_size) {
    reply[0] = 0;
    // One limit of 15 s for the whole exchange, from the greeting to the Director's reply. It is
    // shorter than ANSWER_SECONDS and so comes first; each way out below stops it.
    start_timer(15);
    fsend("Hello %s calling\n", name);
    if (!log_in(this, secret, tls_context)) {
        stop_timer();
        bsnprintf(reply, reply_size,
                  "Authorization error with Director at \"%s:%d\"\n"
                  "Most likely the passwords do not agree.\n"
                  "If you are using TLS, there may have been a certificate validation error during the TLS handshake.\n"
                  "Please see Software manual for help.\n",
                  m_host, m_port);
        return false;
    }
    DMSG(6, ">dird: %s", msg);
    // The result is kept so that the timer is stopped once for both outcomes.
    bool received = recv() > 0;
    stop_timer();
    if (!received) {
        bsnprintf(reply, reply_size,
                  "Bad errmsg to Hello command: ERR=%s\nThe Director at \"%s:%d\" may not be running.\n", bstrerror(),
                  m_host, m_port);
        return false;
    }
    DMSG(10, "<dird: %s", msg);
    // The colon matters: it tells this reply from the "1000 OK auth" of the login.
    if (strncmp(msg, "1000 OK:", 8) != 0) {
        bsnprintf(reply, reply_size, "Director at \"%s:%d\" rejected Hello command\n", m_host, m_port);
        return false;
    }
    // Through "%s", because a percent sign in the peer's text must not act as a format. A reply
    // longer than the buffer is cut.
    bsnprintf(reply, reply_size, "%s", msg);
    return true;
}
