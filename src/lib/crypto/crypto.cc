// What the cryptography of backup data needs in both builds: names, texts and numbers.
#include "lib/crypto/crypto.h"

const char* crypto_strerror(crypto_error_t error) {
    switch (error) {
    case CRYPTO_ERROR_NONE: return "No error";
    case CRYPTO_ERROR_NOSIGNER: return "Signer not found";
    case CRYPTO_ERROR_NORECIPIENT: return "Recipient not found";
    case CRYPTO_ERROR_INVALID_DIGEST: return "Unsupported digest algorithm";
    case CRYPTO_ERROR_INVALID_CRYPTO: return "Unsupported encryption algorithm";
    case CRYPTO_ERROR_BAD_SIGNATURE: return "Signature is invalid";
    case CRYPTO_ERROR_DECRYPTION: return "Decryption error";
    case CRYPTO_ERROR_INTERNAL: return "Internal error";
    }
    return "Unknown error";
}

const char* crypto_digest_name(crypto_digest_t type) {
    switch (type) {
    case CRYPTO_DIGEST_NONE: return "None";
    case CRYPTO_DIGEST_MD5: return "MD5";
    case CRYPTO_DIGEST_SHA1: return "SHA1";
    case CRYPTO_DIGEST_SHA256: return "SHA256";
    case CRYPTO_DIGEST_SHA512: return "SHA512";
    }
    return "Invalid Digest Type";
}

// Numbers of the digest streams, as volumes hold them.
crypto_digest_t crypto_digest_stream_type(int stream) {
    switch (stream) {
    case 3: return CRYPTO_DIGEST_MD5;
    case 10: return CRYPTO_DIGEST_SHA1;
    case 17: return CRYPTO_DIGEST_SHA256;
    case 18: return CRYPTO_DIGEST_SHA512;
    default: return CRYPTO_DIGEST_NONE;
    }
}

int crypto_default_pem_callback(char* buffer, int size, const void* /*userdata*/) {
    if (size > 0) buffer[0] = 0;
    return 0;
}
