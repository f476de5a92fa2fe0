// Cryptography of backup data: digests, signatures of digests, encryption sessions and their ciphers, key pairs. In the
// build without the cryptography library only MD5 and SHA-1 digests work; everything else fails quietly.
//
//   sign      crypto_digest_new, _update ...; crypto_sign_new, _add_signer for each key pair, _encode twice (for the
//             size, then for the bytes)
//   verify    crypto_sign_decode, _get_digest (a new digest), crypto_digest_update ..., crypto_sign_verify
//   encrypt   crypto_session_new, _encode twice; crypto_cipher_new, _update ..., _finalize
//   decrypt   crypto_session_decode; crypto_cipher_new, _update ..., _finalize
//
// The stored records are DER, every tag universal and no field optional, versions written as 0 and never looked at:
//
//   SignatureData ::= SEQUENCE { version INTEGER, signerInfo SET OF SignerInfo }
//   SignerInfo    ::= SEQUENCE { version INTEGER, subjectKeyIdentifier OCTET STRING, digestAlgorithm OBJECT IDENTIFIER,
//                                signatureAlgorithm OBJECT IDENTIFIER, signature OCTET STRING }
//   CryptoData    ::= SEQUENCE { version INTEGER, contentEncryptionAlgorithm OBJECT IDENTIFIER, iv OCTET STRING,
//                                recipientInfo SET OF RecipientInfo }
//   RecipientInfo ::= SEQUENCE { version INTEGER, subjectKeyIdentifier OCTET STRING,
//                                keyEncryptionAlgorithm OBJECT IDENTIFIER, encryptedKey OCTET STRING }
//
// Each object is used by one thread at a time; key pairs are only read and may be shared. Every `_free` takes null.
#pragma once

#include <cstdint>

#include "lib/core/types.h"
#include "lib/net/tls.h"

enum crypto_digest_t : int {
    CRYPTO_DIGEST_NONE = 0,
    CRYPTO_DIGEST_MD5 = 1,    // 16 bytes
    CRYPTO_DIGEST_SHA1 = 2,   // 20
    CRYPTO_DIGEST_SHA256 = 3, // 32
    CRYPTO_DIGEST_SHA512 = 4, // 64
};
inline constexpr int CRYPTO_DIGEST_MAX_SIZE = 64;

enum crypto_cipher_t : int {
    CRYPTO_CIPHER_AES_128_CBC = 0,
    CRYPTO_CIPHER_AES_192_CBC = 1,
    CRYPTO_CIPHER_AES_256_CBC = 2,
    CRYPTO_CIPHER_BLOWFISH_CBC = 3,
};
inline constexpr int CRYPTO_CIPHER_MAX_BLOCK_SIZE = 32; // more than any cipher's block

enum crypto_error_t : int {
    CRYPTO_ERROR_NONE = 0,
    CRYPTO_ERROR_NOSIGNER = 1,
    CRYPTO_ERROR_NORECIPIENT = 2,
    CRYPTO_ERROR_INVALID_DIGEST = 3,
    CRYPTO_ERROR_INVALID_CRYPTO = 4,
    CRYPTO_ERROR_BAD_SIGNATURE = 5,
    CRYPTO_ERROR_DECRYPTION = 6,
    CRYPTO_ERROR_INTERNAL = 7,
};
const char* crypto_strerror(crypto_error_t error);

struct X509_Keypair;
struct Digest;
struct Signature;
struct Crypto_Session;
struct Cipher_Context;
using X509_KEYPAIR = X509_Keypair;
using DIGEST = Digest;
using SIGNATURE = Signature;
using CRYPTO_SESSION = Crypto_Session;
using CIPHER_CONTEXT = Cipher_Context;

// --- The process ----------------------------------------------------------------------------------------------------

int init_crypto();    // before everything else here; 0 or an error number
int cleanup_crypto(); // at exit
int crypto_default_pem_callback(char* buffer, int size, const void* userdata); // an empty pass phrase

// --- Digests --------------------------------------------------------------------------------------------------------

DIGEST* crypto_digest_new(JCR* jcr, crypto_digest_t type); // null after a message when the kind isn't there
bool crypto_digest_update(DIGEST* digest, const uint8_t* data, uint32_t length);

// Writes the digest and its size. `length` is the room on entry: give CRYPTO_DIGEST_MAX_SIZE.
bool crypto_digest_finalize(DIGEST* digest, uint8_t* output, uint32_t* length);
void crypto_digest_free(DIGEST* digest);
const char* crypto_digest_name(DIGEST* digest); // "MD5", "SHA1", ...
const char* crypto_digest_name(crypto_digest_t type);
crypto_digest_t crypto_digest_stream_type(int stream); // the kind of a digest stream (findlib/streams.h)

// --- Key pairs ------------------------------------------------------------------------------------------------------

X509_KEYPAIR* crypto_keypair_new();
X509_KEYPAIR* crypto_keypair_dup(X509_KEYPAIR* keypair);                // shares the keys
bool crypto_keypair_load_cert(X509_KEYPAIR* keypair, const char* file); // public key and key id
bool crypto_keypair_has_key(const char* file);                          // the file holds a private key
bool crypto_keypair_load_key(X509_KEYPAIR* keypair, const char* file, CRYPTO_PEM_PASSWD_CB* pem_callback,
                             const void* pem_userdata);
void crypto_keypair_free(X509_KEYPAIR* keypair);

// --- Signatures -----------------------------------------------------------------------------------------------------

SIGNATURE* crypto_sign_new(JCR* jcr);
// Leaves the digest as it is, so that several key pairs can sign it.
bool crypto_sign_add_signer(SIGNATURE* signature, DIGEST* digest, X509_KEYPAIR* keypair);
// Stores the kind of digest that the key pair's owner signed, and a new digest of that kind for the data.
crypto_error_t crypto_sign_get_digest(SIGNATURE* signature, X509_KEYPAIR* keypair, crypto_digest_t& type,
                                      DIGEST** digest);
crypto_error_t crypto_sign_verify(SIGNATURE* signature, X509_KEYPAIR* keypair, DIGEST* digest);
// With *length 0 only stores the size needed; otherwise writes that many bytes.
bool crypto_sign_encode(SIGNATURE* signature, uint8_t* output, uint32_t* length);
SIGNATURE* crypto_sign_decode(JCR* jcr, const uint8_t* data, uint32_t length); // null when it is no such record
void crypto_sign_free(SIGNATURE* signature);

// --- Encryption sessions --------------------------------------------------------------------------------------------

CRYPTO_SESSION* crypto_session_new(crypto_cipher_t cipher, alist* recipients); // X509_KEYPAIRs; null when it fails
bool crypto_session_encode(CRYPTO_SESSION* session, uint8_t* output, uint32_t* length); // as crypto_sign_encode
crypto_error_t crypto_session_decode(const uint8_t* data, uint32_t length, alist* keypairs, CRYPTO_SESSION** session);
void crypto_session_free(CRYPTO_SESSION* session);

// --- Ciphers --------------------------------------------------------------------------------------------------------

CIPHER_CONTEXT* crypto_cipher_new(CRYPTO_SESSION* session, bool encrypt, uint32_t* block_size);
// Writes up to length + block size - 1 bytes.
bool crypto_cipher_update(CIPHER_CONTEXT* context, const uint8_t* data, uint32_t length, uint8_t* output,
                          uint32_t* written);
// Writes the last bytes, at most one block. False when what was decrypted is damaged or cut short.
bool crypto_cipher_finalize(CIPHER_CONTEXT* context, uint8_t* output, uint32_t* written);
void crypto_cipher_free(CIPHER_CONTEXT* context);
