// Cryptography of backup data in the build without the cryptography library: digests by our own MD5 and SHA-1; nothing
// else can be made.
#include <variant>

#include "lib/core/memory.h"
#include "lib/crypto/crypto.h"
#include "lib/crypto/digest.h"
#include "lib/messages/report.h"

// Digests by the program's own MD5 and SHA-1, behind the same functions that the build with
// OpenSSL offers. crypto_digest_new picks the kind and starts its context, update feeds it, and
// finalize writes the result; type and the variant's active member are set together there, so the
// later calls may branch on either. Key pairs, signatures, sessions and ciphers are stubs: what
// would make an object returns null, what would work on one returns false or
// CRYPTO_ERROR_INTERNAL, and the matching free functions do nothing.
struct Digest : public SMARTALLOC {
    JCR* jcr;
    crypto_digest_t type;
    std::variant<MD5Context, SHA1Context> state;
};

DIGEST* crypto_digest_new(JCR* jcr, crypto_digest_t type) {
    if (type != CRYPTO_DIGEST_MD5 && type != CRYPTO_DIGEST_SHA1) {
        Jmsg(jcr, M_ERROR, 0, "Unsupported digest type=%d specified\n", type);
        return nullptr;
    }
    auto* digest = new Digest;
    digest->jcr = jcr;
    digest->type = type;
    if (type == CRYPTO_DIGEST_MD5) {
        // emplace makes this context the active member before it is initialised; update and
        // finalize later find the kind by asking which member is active.
        MD5Init(&digest->state.emplace<MD5Context>());
    } else {
        SHA1Init(&digest->state.emplace<SHA1Context>());
    }
    return digest;
}

bool crypto_digest_update(DIGEST* digest, const uint8_t* data, uint32_t length) {
    if (auto* md5 = std::get_if<MD5Context>(&digest->state)) {
        MD5Update(md5, data, length);
        return true;
    }
    // std::get throws if the other member is active, which can't happen here: the MD5 case has
    // returned above and the variant has just two members.
    int result = SHA1Update(&std::get<SHA1Context>(digest->state), data, length);
    if (result == SHA1_SUCCESS) return true;
    Jmsg(digest->jcr, M_ERROR, 0, "SHA1Update() returned an error: %d\n", result);
    return false;
}

bool crypto_digest_finalize(DIGEST* digest, uint8_t* output, uint32_t* length) {
    const uint32_t size = digest->type == CRYPTO_DIGEST_MD5 ? MD5_DIGEST_SIZE : SHA1_DIGEST_SIZE;
    // The room that the caller offers is checked before anything is written: 16 bytes do for MD5,
    // but SHA-1 needs 20. Afterwards *length holds the real size.
    ASSERT(*length >= size);
    *length = size;
    if (auto* md5 = std::get_if<MD5Context>(&digest->state)) {
        MD5Final(output, md5);
        return true;
    }
    return SHA1Final(&std::get<SHA1Context>(digest->state), output) == SHA1_SUCCESS;
}

void crypto_digest_free(DIGEST* digest) {
    delete digest;
}
const char* crypto_digest_name(DIGEST* digest) {
    return crypto_digest_name(digest->type);
}

// Reports success although there is nothing to set up, so that start-up goes on and the two
// digests can be used.
int init_crypto() {
    return 0;
}
int cleanup_crypto() {
    return 0;
}

X509_KEYPAIR* crypto_keypair_new() {
    return nullptr;
}
X509_KEYPAIR* crypto_keypair_dup(X509_KEYPAIR*) {
    return nullptr;
}
bool crypto_keypair_load_cert(X509_KEYPAIR*, const char*) {
    return false;
}
bool crypto_keypair_has_key(const char*) {
    return false;
}
bool crypto_keypair_load_key(X509_KEYPAIR*, const char*, CRYPTO_PEM_PASSWD_CB*, const void*) {
    return false;
}
void crypto_keypair_free(X509_KEYPAIR*) {}

SIGNATURE* crypto_sign_new(JCR*) {
    return nullptr;
}
bool crypto_sign_add_signer(SIGNATURE*, DIGEST*, X509_KEYPAIR*) {
    return false;
}
// Leaves the type and the digest pointer as they were, so a caller can go by the returned error
// only.
crypto_error_t crypto_sign_get_digest(SIGNATURE*, X509_KEYPAIR*, crypto_digest_t&, DIGEST**) {
    return CRYPTO_ERROR_INTERNAL;
}
crypto_error_t crypto_sign_verify(SIGNATURE*, X509_KEYPAIR*, DIGEST*) {
    return CRYPTO_ERROR_INTERNAL;
}
bool crypto_sign_encode(SIGNATURE*, uint8_t*, uint32_t*) {
    return false;
}
SIGNATURE* crypto_sign_decode(JCR*, const uint8_t*, uint32_t) {
    return nullptr;
}
void crypto_sign_free(SIGNATURE*) {}

CRYPTO_SESSION* crypto_session_new(crypto_cipher_t, alist*) {
    return nullptr;
}
bool crypto_session_encode(CRYPTO_SESSION*, uint8_t*, uint32_t*) {
    return false;
}
crypto_error_t crypto_session_decode(const uint8_t*, uint32_t, alist*, CRYPTO_SESSION**) {
    return CRYPTO_ERROR_INTERNAL;
}
void crypto_session_free(CRYPTO_SESSION*) {}

CIPHER_CONTEXT* crypto_cipher_new(CRYPTO_SESSION*, bool, uint32_t*) {
    return nullptr;
}
bool crypto_cipher_update(CIPHER_CONTEXT*, const uint8_t*, uint32_t, uint8_t*, uint32_t*) {
    return false;
}
bool crypto_cipher_finalize(CIPHER_CONTEXT*, uint8_t*, uint32_t*) {
    return false;
}
void crypto_cipher_free(CIPHER_CONTEXT*) {}
