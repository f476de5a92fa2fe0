// Cryptography of backup data by OpenSSL. The records' layout is in the header.
#include <openssl/asn1t.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/provider.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <cstring>

#include "lib/core/list.h"
#include "lib/core/memory.h"
#include "lib/crypto/crypto.h"
#include "lib/messages/report.h"

// Signs digests with RSA, and encrypts data with a random session key that is stored only in
// RSA-encrypted form, once for each recipient. Key pairs and stored records are matched by the
// subject key identifier of the certificate. The wrapper objects own the OpenSSL objects inside
// them, and their free functions release both. A session holds the plain key beside the record;
// encoding writes the record alone, and a cipher context takes key and IV from the session.
// init_crypto has to run first, since it loads the algorithms and seeds the random numbers that
// new sessions draw on.
static constexpr int debug = 150;

// --- Stored records -------------------------------------------------------------------------------------------------

struct SignerInfo {
    // The fields stand in the order of the DER sequence, which the template below repeats.
    // SignerInfo_new allocates the members and SignerInfo_free releases them, so whatever is put
    // here belongs to the record.
    ASN1_INTEGER* version;
    ASN1_OCTET_STRING* subjectKeyIdentifier;
    ASN1_OBJECT* digestAlgorithm;
    ASN1_OBJECT* signatureAlgorithm;
    ASN1_OCTET_STRING* signature;
};
struct RecipientInfo {
    ASN1_INTEGER* version;
    ASN1_OCTET_STRING* subjectKeyIdentifier;
    ASN1_OBJECT* keyEncryptionAlgorithm;
    ASN1_OCTET_STRING* encryptedKey;
};
// Defines the typed sk_SignerInfo_ and sk_RecipientInfo_ functions with which the code below
// counts, reads and extends the sets.
DEFINE_STACK_OF(SignerInfo)
DEFINE_STACK_OF(RecipientInfo)
struct SignatureData {
    ASN1_INTEGER* version;
    // DER sorts the elements of a SET OF by their encoding, so after decoding the signers may come
    // in another order than they were added. Nothing may depend on their position; the lookups go
    // by key id.
    STACK_OF(SignerInfo) * signerInfo;
};
struct CryptoData {
    ASN1_INTEGER* version;
    ASN1_OBJECT* contentEncryptionAlgorithm;
    ASN1_OCTET_STRING* iv;
    STACK_OF(RecipientInfo) * recipientInfo;
};

// clang-format off
ASN1_SEQUENCE(SignerInfo) = {
    ASN1_SIMPLE(SignerInfo, version, ASN1_INTEGER),
    ASN1_SIMPLE(SignerInfo, subjectKeyIdentifier, ASN1_OCTET_STRING),
    ASN1_SIMPLE(SignerInfo, digestAlgorithm, ASN1_OBJECT),
    ASN1_SIMPLE(SignerInfo, signatureAlgorithm, ASN1_OBJECT),
    ASN1_SIMPLE(SignerInfo, signature, ASN1_OCTET_STRING),
} ASN1_SEQUENCE_END(SignerInfo)
ASN1_SEQUENCE(RecipientInfo) = {
    ASN1_SIMPLE(RecipientInfo, version, ASN1_INTEGER),
    ASN1_SIMPLE(RecipientInfo, subjectKeyIdentifier, ASN1_OCTET_STRING),
    ASN1_SIMPLE(RecipientInfo, keyEncryptionAlgorithm, ASN1_OBJECT),
    ASN1_SIMPLE(RecipientInfo, encryptedKey, ASN1_OCTET_STRING),
} ASN1_SEQUENCE_END(RecipientInfo)
ASN1_SEQUENCE(SignatureData) = {
    ASN1_SIMPLE(SignatureData, version, ASN1_INTEGER),
    ASN1_SET_OF(SignatureData, signerInfo, SignerInfo),
} ASN1_SEQUENCE_END(SignatureData)
ASN1_SEQUENCE(CryptoData) = {
    ASN1_SIMPLE(CryptoData, version, ASN1_INTEGER),
    ASN1_SIMPLE(CryptoData, contentEncryptionAlgorithm, ASN1_OBJECT),
    ASN1_SIMPLE(CryptoData, iv, ASN1_OCTET_STRING),
    ASN1_SET_OF(CryptoData, recipientInfo, RecipientInfo),
} ASN1_SEQUENCE_END(CryptoData)

DECLARE_ASN1_FUNCTIONS(SignerInfo)
IMPLEMENT_ASN1_FUNCTIONS(SignerInfo)
DECLARE_ASN1_FUNCTIONS(RecipientInfo)
IMPLEMENT_ASN1_FUNCTIONS(RecipientInfo)
DECLARE_ASN1_FUNCTIONS(SignatureData)
IMPLEMENT_ASN1_FUNCTIONS(SignatureData)
DECLARE_ASN1_FUNCTIONS(CryptoData)
IMPLEMENT_ASN1_FUNCTIONS(CryptoData)

struct X509_Keypair : public SMARTALLOC {
    // Each of the three may be null: a pair can have a certificate without a private key, or the
    // reverse. The functions that use a pair test for what they need, and crypto_keypair_free
    // releases all three.
    ASN1_OCTET_STRING* keyid;
    EVP_PKEY* pubkey;
    EVP_PKEY* privkey;
};
// clang-format on
struct Digest : public SMARTALLOC {
    JCR* jcr;
    crypto_digest_t type;
    EVP_MD_CTX* state;
};
struct Signature : public SMARTALLOC {
    SignatureData* sigData;
    JCR* jcr;
};
struct Crypto_Session : public SMARTALLOC {
    CryptoData* cryptoData;
    // The plain key, of which the first session_key_len bytes count. It is never part of
    // cryptoData, so encoding the session can't write it out; crypto_session_free wipes the whole
    // array.
    uint8_t session_key[EVP_MAX_KEY_LENGTH];
    size_t session_key_len;
};
struct Cipher_Context : public SMARTALLOC {
    EVP_CIPHER_CTX* state;
};

namespace {

// Encodes a record, or only tells its size when *length is 0.
template<class Record>
bool encode(const Record* record, int (*encoder)(const Record*, unsigned char**), uint8_t* output, uint32_t* length) {
    // With a null output the encoder only computes the size. For a record of 300 bytes, *length 0
    // gives 300 and writes nothing, 200 fails and leaves *length alone, and 512 writes 300 bytes
    // and stores 300.
    int size = encoder(record, nullptr);
    if (size <= 0 || (*length != 0 && *length < static_cast<uint32_t>(size))) return false;
    // The encoder moves the pointer past what it wrote. That changes only this function's own copy
    // of output, so the caller's pointer still shows the start.
    if (*length != 0 && encoder(record, &output) != size) return false;
    *length = static_cast<uint32_t>(size);
    return true;
}

bool set_bytes(ASN1_OCTET_STRING* string, const uint8_t* bytes, size_t length) {
    // Copies the bytes into the string, so callers may release or reuse their buffer at once.
    return ASN1_OCTET_STRING_set(string, bytes, static_cast<int>(length)) == 1;
}

// OBJ_nid2obj gives constant objects, which need no release.
void set_object(ASN1_OBJECT*& object, int nid) {
    // Releases what the record's constructor or an earlier call left here. ASN1_OBJECT_free
    // ignores the library's constant objects, so the record's own free function can later treat
    // this member like the others.
    ASN1_OBJECT_free(object);
    object = OBJ_nid2obj(nid);
}

} // namespace

// --- The process ----------------------------------------------------------------------------------------------------

static bool crypto_initialized;
// The default provider and the legacy one, in this order; a slot is null when its provider isn't
// loaded.
static OSSL_PROVIDER* providers[2];

int init_crypto() {
    int status = openssl_init_threads();
    if (status != 0) {
        berrno be;
        Jmsg(nullptr, M_ABORT, 0, "Unable to init OpenSSL threading: ERR=%s\n", be.bstrerror(status));
    }
    // The library's configuration file isn't read, so the providers don't come from there but from
    // the two calls below.
    OPENSSL_init_ssl(OPENSSL_INIT_LOAD_SSL_STRINGS | OPENSSL_INIT_LOAD_CRYPTO_STRINGS | OPENSSL_INIT_ADD_ALL_CIPHERS |
                         OPENSSL_INIT_ADD_ALL_DIGESTS | OPENSSL_INIT_NO_LOAD_CONFIG,
                     nullptr);
    // Blowfish, in which older backups are encrypted, is only in the legacy provider. Naming one provider drops the
    // default one unless it is named too.
    providers[0] = OSSL_PROVIDER_load(nullptr, "default");
    providers[1] = OSSL_PROVIDER_load(nullptr, "legacy");
    if (!providers[1]) {
        DMSG(debug, "No legacy provider: Blowfish isn't available.\n");
        // A missing legacy provider is tolerated. Its errors are dropped from the queue, or the
        // next failure to be reported would bring them up as if they were its own.
        ERR_clear_error();
    }
    if (!openssl_seed_prng()) Jmsg(nullptr, M_ERROR_TERM, 0, "Failed to seed OpenSSL PRNG\n");
    crypto_initialized = true;
    return status;
}

// The library releases the rest of its tables itself when the process ends.
int cleanup_crypto() {
    // Without a finished init_crypto, or on a second call, there is nothing to undo. The flag is
    // set at the very end of the initialisation and cleared at the end here.
    if (!crypto_initialized) return 0;
    if (!openssl_save_prng()) Jmsg(nullptr, M_ERROR, 0, "Failed to save OpenSSL PRNG\n");
    openssl_cleanup_threads();
    // The providers go last, after the random state has been saved, and the slots are cleared so
    // that a later init_crypto starts afresh.
    for (OSSL_PROVIDER*& provider : providers) {
        if (provider) OSSL_PROVIDER_unload(provider);
        provider = nullptr;
    }
    crypto_initialized = false;
    return 0;
}

// --- Key pairs ------------------------------------------------------------------------------------------------------

X509_KEYPAIR* crypto_keypair_new() {
    return new X509_Keypair;
}

X509_KEYPAIR* crypto_keypair_dup(X509_KEYPAIR* keypair) {
    X509_KEYPAIR* copy = crypto_keypair_new();
    if (keypair->keyid) {
        // The key id is copied in full because ASN.1 strings have no reference count. The two keys
        // do have one, so below the copy takes a reference to the same key, and each pair can be
        // freed without regard to the other.
        copy->keyid = ASN1_OCTET_STRING_dup(keypair->keyid);
        if (!copy->keyid) {
            crypto_keypair_free(copy);
            return nullptr;
        }
    }
    if (keypair->pubkey && EVP_PKEY_up_ref(keypair->pubkey)) copy->pubkey = keypair->pubkey;
    if (keypair->privkey && EVP_PKEY_up_ref(keypair->privkey)) copy->privkey = keypair->privkey;
    return copy;
}

void crypto_keypair_free(X509_KEYPAIR* keypair) {
    if (!keypair) return;
    EVP_PKEY_free(keypair->pubkey);
    EVP_PKEY_free(keypair->privkey);
    ASN1_OCTET_STRING_free(keypair->keyid);
    delete keypair;
}

// Takes public key and key id from the certificate.
static bool take_certificate(X509_KEYPAIR* keypair, X509* certificate) {
    // X509_get_pubkey returns a reference of our own, so the key outlives the certificate, which
    // the caller frees right after this.
    keypair->pubkey = X509_get_pubkey(certificate);
    if (!keypair->pubkey) {
        openssl_post_errors(M_ERROR, "Unable to extract public key from certificate");
        return false;
    }
    // Returns a new object that the key pair then owns. Null means that the extension is absent,
    // can't be parsed or occurs more than once. Without a key id the pair could not be found in
    // any record, so the certificate is refused.
    keypair->keyid =
        static_cast<ASN1_OCTET_STRING*>(X509_get_ext_d2i(certificate, NID_subject_key_identifier, nullptr, nullptr));
    if (!keypair->keyid) {
        Qmsg(nullptr, M_ERROR, 0, "Provided certificate does not include the required subjectKeyIdentifier extension.");
        return false;
    }
    // Signing and key encryption both set RSA padding on their contexts, so another kind of key is
    // turned away here instead of failing at its first use.
    if (EVP_PKEY_get_base_id(keypair->pubkey) != EVP_PKEY_RSA) {
        Qmsg(nullptr, M_ERROR, 0, "Unsupported key type provided: %d\n", EVP_PKEY_get_id(keypair->pubkey));
        return false;
    }
    return true;
}

bool crypto_keypair_load_cert(X509_KEYPAIR* keypair, const char* file) {
    BIO* bio = BIO_new_file(file, "r");
    if (!bio) {
        openssl_post_errors(M_ERROR, "Unable to open certificate file");
        return false;
    }
    X509* certificate = PEM_read_bio_X509(bio, nullptr, nullptr, nullptr);
    BIO_free(bio);
    if (!certificate) {
        openssl_post_errors(M_ERROR, "Unable to read certificate from file");
        return false;
    }
    // The old key and key id are dropped only once the new certificate has been parsed; a file
    // that can't be opened or read leaves the pair as it was.
    EVP_PKEY_free(keypair->pubkey);
    ASN1_OCTET_STRING_free(keypair->keyid);
    keypair->pubkey = nullptr;
    keypair->keyid = nullptr;
    bool ok = take_certificate(keypair, certificate);
    X509_free(certificate);
    if (!ok) {
        EVP_PKEY_free(keypair->pubkey);
        keypair->pubkey = nullptr;
    }
    return ok;
}

bool crypto_keypair_has_key(const char* file) {
    BIO* bio = BIO_new_file(file, "r");
    if (!bio) {
        openssl_post_errors(M_ERROR, "Unable to open private key file");
        return false;
    }
    bool found = false;
    char *name, *header;
    unsigned char* data;
    long length;
    // Goes through the PEM blocks until one is a private key or no further block can be read, so a
    // key may follow certificates in the same file. Only the block's name is compared: nothing is
    // decrypted and no pass phrase is asked for.
    while (!found && PEM_read_bio(bio, &name, &header, &data, &length)) {
        for (const char* kind : {PEM_STRING_RSA, PEM_STRING_DSA, PEM_STRING_PKCS8, PEM_STRING_PKCS8INF}) {
            if (strcmp(name, kind) == 0) found = true;
        }
        OPENSSL_free(name);
        OPENSSL_free(header);
        // The block may hold a private key, so its bytes are wiped before the memory goes back.
        // All three buffers are allocated anew for each block and have to be released in each
        // round.
        OPENSSL_clear_free(data, static_cast<size_t>(length));
    }
    BIO_free(bio);
    openssl_post_errors(M_ERROR, "Unable to read private key from file");
    return found;
}

namespace {
// Carries the caller's callback and its argument through the single user pointer that OpenSSL
// passes on.
struct PassPhrase {
    CRYPTO_PEM_PASSWD_CB* callback;
    const void* userdata;
};
} // namespace

// Has the signature that OpenSSL expects of a pass phrase callback and hands the question to the
// callback in PassPhrase, leaving out the flag for writing. The length returned goes back
// unchanged.
static int ask_pass_phrase(char* buffer, int size, int /*writing*/, void* userdata) {
    auto* source = static_cast<PassPhrase*>(userdata);
    return source->callback(buffer, size, source->userdata);
}

bool crypto_keypair_load_key(X509_KEYPAIR* keypair, const char* file, CRYPTO_PEM_PASSWD_CB* pem_callback,
                             const void* pem_userdata) {
    BIO* bio = BIO_new_file(file, "r");
    if (!bio) {
        openssl_post_errors(M_ERROR, "Unable to open private key file");
        return false;
    }
    // Without a callback the default one is used, and then the caller's userdata is left out as
    // well. The structure may live on the stack because OpenSSL uses it only during the read
    // below.
    PassPhrase source{pem_callback ? pem_callback : crypto_default_pem_callback, pem_callback ? pem_userdata : nullptr};
    EVP_PKEY* key = PEM_read_bio_PrivateKey(bio, nullptr, ask_pass_phrase, &source);
    BIO_free(bio);
    if (!key) {
        openssl_post_errors(M_ERROR, "Unable to read private key from file");
        return false;
    }
    // The previous key is released only after the new one has been read, so a failed load keeps
    // the old key.
    EVP_PKEY_free(keypair->privkey);
    keypair->privkey = key;
    return true;
}

// --- Digests --------------------------------------------------------------------------------------------------------

static const struct {
    // The rows follow the values of crypto_digest_t, since most code finds a row by type - 1:
    // SHA-256 has the value 3 and is digests[2]. A new kind needs its row in the same place and
    // the range checks extended.
    crypto_digest_t type;
    const EVP_MD* (*algorithm)();
    int nid;
    int signature_nid;
    const char* debug_line;
} digests[] = {
    {CRYPTO_DIGEST_MD5, EVP_md5, NID_md5, NID_md5WithRSAEncryption, "sign digest algorithm is MD5\n"},
    {CRYPTO_DIGEST_SHA1, EVP_sha1, NID_sha1, NID_sha1WithRSAEncryption, "sign digest algorithm is SHA1\n"},
    {CRYPTO_DIGEST_SHA256, EVP_sha256, NID_sha256, NID_sha256WithRSAEncryption, "sign digest algorithm is SHA256\n"},
    {CRYPTO_DIGEST_SHA512, EVP_sha512, NID_sha512, NID_sha512WithRSAEncryption, "sign digest algorithm is SHA512\n"},
};

DIGEST* crypto_digest_new(JCR* jcr, crypto_digest_t type) {
    DMSG(debug, "crypto_digest_new jcr=%p\n", jcr);
    auto* digest = new Digest;
    digest->jcr = jcr;
    digest->type = type;
    digest->state = EVP_MD_CTX_new();
    // The range is tested before the table is indexed: CRYPTO_DIGEST_NONE would otherwise give
    // index -1. Both failures end below, where the half-made digest is released.
    if (type < CRYPTO_DIGEST_MD5 || type > CRYPTO_DIGEST_SHA512) {
        Jmsg(jcr, M_ERROR, 0, "Unsupported digest type: %d\n", type);
    } else if (EVP_DigestInit_ex(digest->state, digests[type - 1].algorithm(), nullptr)) {
        return digest;
    }
    DMSG(debug, "Digest init failed.\n");
    openssl_post_errors(jcr, M_ERROR, "OpenSSL digest initialization failed");
    crypto_digest_free(digest);
    return nullptr;
}

bool crypto_digest_update(DIGEST* digest, const uint8_t* data, uint32_t length) {
    if (EVP_DigestUpdate(digest->state, data, length)) return true;
    DMSG(debug, "digest update failed\n");
    openssl_post_errors(digest->jcr, M_ERROR, "OpenSSL digest update failed");
    return false;
}

bool crypto_digest_finalize(DIGEST* digest, uint8_t* output, uint32_t* length) {
    // OpenSSL stores the size in *length but doesn't read the room from it, so the output must be
    // large enough in any case, up to 64 bytes for SHA-512. The context is finished afterwards and
    // takes no more data.
    if (EVP_DigestFinal_ex(digest->state, output, length)) return true;
    DMSG(debug, "digest finalize failed\n");
    openssl_post_errors(digest->jcr, M_ERROR, "OpenSSL digest finalize failed");
    return false;
}

void crypto_digest_free(DIGEST* digest) {
    if (!digest) return;
    EVP_MD_CTX_free(digest->state);
    delete digest;
}

const char* crypto_digest_name(DIGEST* digest) {
    return crypto_digest_name(digest->type);
}

// The digest of what was fed so far; more may be fed, and others may ask too.
static bool digest_so_far(DIGEST* digest, uint8_t* output, unsigned* length) {
    // Finishing a context ends it, so a copy is finished instead. This is what lets
    // crypto_sign_add_signer run for several key pairs on one digest, and crypto_sign_verify leave
    // its digest usable. The output needs room for EVP_MAX_MD_SIZE bytes.
    EVP_MD_CTX* copy = EVP_MD_CTX_new();
    bool ok = copy && EVP_MD_CTX_copy_ex(copy, digest->state) && EVP_DigestFinal_ex(copy, output, length);
    EVP_MD_CTX_free(copy);
    return ok;
}

// --- Signatures -----------------------------------------------------------------------------------------------------

SIGNATURE* crypto_sign_new(JCR* jcr) {
    DMSG(debug, "crypto_sign_new jcr=%p\n", jcr);
    SignatureData* data = SignatureData_new();
    if (!data) return nullptr;
    ASN1_INTEGER_set(data->version, 0);
    auto* signature = new Signature;
    signature->sigData = data;
    signature->jcr = jcr;
    return signature;
}

void crypto_sign_free(SIGNATURE* signature) {
    if (!signature) return;
    SignatureData_free(signature->sigData);
    delete signature;
}

// Signs the digest (or checks the signature of one) with PKCS #1 version 1.5 padding.
static EVP_PKEY_CTX* signing_context(EVP_PKEY* key, const EVP_MD* algorithm, int (*init)(EVP_PKEY_CTX*)) {
    EVP_PKEY_CTX* context = EVP_PKEY_CTX_new(key, nullptr);
    // These calls report errors as 0 or as negative numbers, hence the comparisons with > 0. The
    // init call must come first, because padding and digest are settings of the operation it
    // starts. The digest kind goes into the signed block with the value, so a signature fits only
    // the kind it was made for. The caller frees the context.
    if (context && init(context) > 0 && EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PADDING) > 0 &&
        EVP_PKEY_CTX_set_signature_md(context, algorithm) > 0) {
        return context;
    }
    EVP_PKEY_CTX_free(context);
    return nullptr;
}

static bool sign_digest(SignerInfo* signer, DIGEST* digest, EVP_PKEY* key) {
    uint8_t value[EVP_MAX_MD_SIZE];
    unsigned length;
    if (!digest_so_far(digest, value, &length)) return false;
    EVP_PKEY_CTX* context = signing_context(key, digests[digest->type - 1].algorithm(), EVP_PKEY_sign_init);
    // The key's size is the most that a signature can take, 256 bytes for a 2048-bit key.
    // EVP_PKEY_sign takes size as the room and changes it to the length really written, which is
    // what gets stored.
    size_t size = static_cast<size_t>(EVP_PKEY_get_size(key));
    auto* bytes = static_cast<uint8_t*>(bmalloc(size));
    bool ok = context && EVP_PKEY_sign(context, bytes, &size, value, length) > 0;
    if (ok) ok = set_bytes(signer->signature, bytes, size);
    EVP_PKEY_CTX_free(context);
    bfree(bytes);
    return ok;
}

bool crypto_sign_add_signer(SIGNATURE* signature, DIGEST* digest, X509_KEYPAIR* keypair) {
    // The digest kind is checked because it becomes a table index below, and the key id because
    // the signature can't be found again without it. A pair without a private key can't sign.
    // These refusals give no message.
    if (digest->type < CRYPTO_DIGEST_MD5 || digest->type > CRYPTO_DIGEST_SHA512 || !keypair->keyid ||
        !keypair->pubkey || !keypair->privkey || EVP_PKEY_get_base_id(keypair->privkey) != EVP_PKEY_RSA) {
        return false;
    }
    SignerInfo* signer = SignerInfo_new();
    if (!signer) return false;
    ASN1_INTEGER_set(signer->version, 0);
    set_object(signer->digestAlgorithm, digests[digest->type - 1].nid);
    set_object(signer->signatureAlgorithm, digests[digest->type - 1].signature_nid);
    bool ok = ASN1_STRING_copy(signer->subjectKeyIdentifier, keypair->keyid) == 1;
    if (ok && !sign_digest(signer, digest, keypair->privkey)) {
        openssl_post_errors(signature->jcr, M_ERROR, "Signature creation failed");
        ok = false;
    }
    // Once pushed, the signer belongs to the record and is freed with it. On every other path it
    // is still ours and is released below.
    if (ok && sk_SignerInfo_push(signature->sigData->signerInfo, signer) > 0) return true;
    SignerInfo_free(signer);
    return false;
}

crypto_error_t crypto_sign_get_digest(SIGNATURE* signature, X509_KEYPAIR* keypair, crypto_digest_t& type,
                                      DIGEST** digest) {
    type = CRYPTO_DIGEST_NONE;
    *digest = nullptr;
    // Looks for the signer with the pair's key id; the first one that matches decides. Its digest
    // algorithm is looked up by NID among the known kinds, and an unknown one gives
    // CRYPTO_ERROR_INVALID_DIGEST. On success the caller owns the new digest, feeds it the data
    // and passes it to crypto_sign_verify.
    for (int i = 0; i < sk_SignerInfo_num(signature->sigData->signerInfo); i++) {
        const SignerInfo* signer = sk_SignerInfo_value(signature->sigData->signerInfo, i);
        if (!keypair->keyid || ASN1_OCTET_STRING_cmp(keypair->keyid, signer->subjectKeyIdentifier) != 0) {
            openssl_post_errors(signature->jcr, M_ERROR, "OpenSSL sign get digest failed");
            continue;
        }
        DMSG(debug, "crypto_sign_get_digest jcr=%p\n", signature->jcr);
        for (const auto& known : digests) {
            if (known.nid != OBJ_obj2nid(signer->digestAlgorithm)) continue;
            DMSG(100, "%s", known.debug_line);
            type = known.type;
            *digest = crypto_digest_new(signature->jcr, type);
            if (*digest) return CRYPTO_ERROR_NONE;
            openssl_post_errors(signature->jcr, M_ERROR, "OpenSSL digest_new failed");
        }
        return CRYPTO_ERROR_INVALID_DIGEST;
    }
    return CRYPTO_ERROR_NOSIGNER;
}

crypto_error_t crypto_sign_verify(SIGNATURE* signature, X509_KEYPAIR* keypair, DIGEST* digest) {
    for (int i = 0; i < sk_SignerInfo_num(signature->sigData->signerInfo); i++) {
        const SignerInfo* signer = sk_SignerInfo_value(signature->sigData->signerInfo, i);
        // Signers with another key id are passed over without a message. The first one that
        // matches gives the final answer, even if its signature is wrong.
        if (!keypair->keyid || ASN1_OCTET_STRING_cmp(keypair->keyid, signer->subjectKeyIdentifier) != 0) continue;

        uint8_t value[EVP_MAX_MD_SIZE];
        unsigned length;
        // Starts as an internal error, so a missing public key or a failed set-up doesn't look
        // like a bad signature. EVP_PKEY_verify then gives 1 for a match, 0 for a mismatch and a
        // negative number for other failures.
        int result = -1;
        if (keypair->pubkey && digest_so_far(digest, value, &length)) {
            EVP_PKEY_CTX* context =
                signing_context(keypair->pubkey, digests[digest->type - 1].algorithm(), EVP_PKEY_verify_init);
            if (context) {
                result = EVP_PKEY_verify(context, ASN1_STRING_get0_data(signer->signature),
                                         static_cast<size_t>(ASN1_STRING_length(signer->signature)), value, length);
            }
            EVP_PKEY_CTX_free(context);
        }
        if (result == 1) return CRYPTO_ERROR_NONE;
        openssl_post_errors(signature->jcr, M_ERROR, "OpenSSL digest Verify final failed");
        return result == 0 ? CRYPTO_ERROR_BAD_SIGNATURE : CRYPTO_ERROR_INTERNAL;
    }
    Jmsg(signature->jcr, M_ERROR, 0, "No signers found for crypto verify.\n");
    return CRYPTO_ERROR_NOSIGNER;
}

bool crypto_sign_encode(SIGNATURE* signature, uint8_t* output, uint32_t* length) {
    return encode(signature->sigData, i2d_SignatureData, output, length);
}

SIGNATURE* crypto_sign_decode(JCR* jcr, const uint8_t* data, uint32_t length) {
    // The decoder moves the data pointer forward, but that is this function's own copy. The record
    // is built in new memory, so the caller's buffer isn't needed afterwards.
    SignatureData* record = d2i_SignatureData(nullptr, &data, static_cast<long>(length));
    if (!record) {
        openssl_post_errors(jcr, M_ERROR, "Signature decoding failed");
        return nullptr;
    }
    auto* signature = new Signature;
    signature->sigData = record;
    signature->jcr = jcr;
    return signature;
}

// --- Encryption sessions --------------------------------------------------------------------------------------------

static EVP_PKEY_CTX* rsa_context(EVP_PKEY* key, int (*init)(EVP_PKEY_CTX*)) {
    EVP_PKEY_CTX* context = EVP_PKEY_CTX_new(key, nullptr);
    // As in signing_context, but without a digest, since the content is a bare session key. It
    // serves both encrypting and decrypting, depending on the init function given.
    if (context && init(context) > 0 && EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PADDING) > 0) return context;
    EVP_PKEY_CTX_free(context);
    return nullptr;
}

// Adds the session key, encrypted for the owner of the key pair.
static bool add_recipient(CRYPTO_SESSION* session, X509_KEYPAIR* keypair) {
    if (!keypair->keyid || !keypair->pubkey || EVP_PKEY_get_base_id(keypair->pubkey) != EVP_PKEY_RSA) return false;
    RecipientInfo* recipient = RecipientInfo_new();
    if (!recipient) return false;
    ASN1_INTEGER_set(recipient->version, 0);
    set_object(recipient->keyEncryptionAlgorithm, NID_rsaEncryption);

    EVP_PKEY_CTX* context = rsa_context(keypair->pubkey, EVP_PKEY_encrypt_init);
    // The result is as long as the RSA modulus. This padding takes at least 11 bytes of it, so a
    // 2048-bit key has room for 245 bytes, far more than the largest session key of 32.
    size_t size = static_cast<size_t>(EVP_PKEY_get_size(keypair->pubkey));
    auto* bytes = static_cast<uint8_t*>(bmalloc(size));
    // The push stands last in the chain: if any step fails, the recipient isn't in the set yet and
    // can be freed below without the record still pointing to it.
    bool ok = ASN1_STRING_copy(recipient->subjectKeyIdentifier, keypair->keyid) == 1 && context &&
              EVP_PKEY_encrypt(context, bytes, &size, session->session_key, session->session_key_len) > 0 &&
              set_bytes(recipient->encryptedKey, bytes, size) &&
              sk_RecipientInfo_push(session->cryptoData->recipientInfo, recipient) > 0;
    EVP_PKEY_CTX_free(context);
    bfree(bytes);
    if (!ok) RecipientInfo_free(recipient);
    return ok;
}

CRYPTO_SESSION* crypto_session_new(crypto_cipher_t cipher, alist* recipients) {
    // Indexed by crypto_cipher_t, so the rows must keep the order of the enumeration.
    // CRYPTO_CIPHER_AES_256_CBC is 2 and gets a key of 32 bytes and an IV of 16; Blowfish is 3,
    // with 16 and 8.
    static constexpr struct {
        int nid;
        size_t key_size, iv_size;
    } ciphers[] = {
        {NID_aes_128_cbc, 16, 16}, {NID_aes_192_cbc, 24, 16}, {NID_aes_256_cbc, 32, 16}, {NID_bf_cbc, 16, 8}};
    if (cipher < CRYPTO_CIPHER_AES_128_CBC || cipher > CRYPTO_CIPHER_BLOWFISH_CBC) {
        Jmsg(nullptr, M_ERROR, 0, "Unsupported cipher type specified\n");
        return nullptr;
    }
    auto* session = new Crypto_Session;
    CryptoData* data = session->cryptoData = CryptoData_new();
    uint8_t iv[EVP_MAX_IV_LENGTH];
    const auto& chosen = ciphers[cipher];
    // The length has to be set before the recipients are added, because add_recipient encrypts
    // just that many bytes of the key.
    session->session_key_len = chosen.key_size;
    bool ok = data && ASN1_INTEGER_set(data->version, 0) &&
              RAND_bytes(session->session_key, static_cast<int>(chosen.key_size)) > 0 &&
              RAND_bytes(iv, static_cast<int>(chosen.iv_size)) > 0 && set_bytes(data->iv, iv, chosen.iv_size);
    if (ok) set_object(data->contentEncryptionAlgorithm, chosen.nid);
    for (X509_KEYPAIR* keypair : items_of<X509_KEYPAIR>(recipients)) {
        // One recipient that can't be added makes the whole session fail; those after it are then
        // skipped. An empty list gives a session that holds no encrypted key.
        ok = ok && add_recipient(session, keypair);
    }
    if (ok) return session;
    crypto_session_free(session);
    return nullptr;
}

void crypto_session_free(CRYPTO_SESSION* session) {
    if (!session) return;
    CryptoData_free(session->cryptoData);
    // OPENSSL_cleanse is used because a plain memset just before the release could be optimised
    // away.
    OPENSSL_cleanse(session->session_key, sizeof(session->session_key));
    delete session;
}

bool crypto_session_encode(CRYPTO_SESSION* session, uint8_t* output, uint32_t* length) {
    return encode(session->cryptoData, i2d_CryptoData, output, length);
}

// Decrypts the session key with the private key of the one that it was encrypted for.
static crypto_error_t open_session(CRYPTO_SESSION* session, const RecipientInfo* recipient, EVP_PKEY* key) {
    if (EVP_PKEY_get_base_id(key) != EVP_PKEY_RSA ||
        OBJ_obj2nid(recipient->keyEncryptionAlgorithm) != NID_rsaEncryption) {
        return CRYPTO_ERROR_INVALID_CRYPTO;
    }
    EVP_PKEY_CTX* context = rsa_context(key, EVP_PKEY_decrypt_init);
    // The buffer has the size of the RSA modulus, the most that decryption can yield.
    // EVP_PKEY_decrypt then sets size to the length of the key found, such as 32 for AES-256.
    size_t size = static_cast<size_t>(EVP_PKEY_get_size(key));
    auto* bytes = static_cast<uint8_t*>(bmalloc(size));
    bool ok = context && EVP_PKEY_decrypt(context, bytes, &size, ASN1_STRING_get0_data(recipient->encryptedKey),
                                          static_cast<size_t>(ASN1_STRING_length(recipient->encryptedKey))) > 0;
    // Newer releases of the library answer a wrong key with random bytes: only the length can tell.
    const EVP_CIPHER* cipher = EVP_get_cipherbyobj(session->cryptoData->contentEncryptionAlgorithm);
    // This bound holds even when the cipher is unknown and the exact comparison below is skipped;
    // without it the memcpy could run past session_key. An unknown cipher is refused later, when a
    // cipher context is made.
    if (size == 0 || size > sizeof(session->session_key)) ok = false;
    if (cipher && static_cast<int>(size) != EVP_CIPHER_get_key_length(cipher)) ok = false;
    if (ok) {
        memcpy(session->session_key, bytes, size);
        session->session_key_len = size;
    } else {
        openssl_post_errors(M_ERROR, "Failure decrypting the session key");
    }
    EVP_PKEY_CTX_free(context);
    // The size is asked for again because decryption changed the variable; the whole buffer is to
    // be wiped, not just the part that holds the key.
    OPENSSL_cleanse(bytes, static_cast<size_t>(EVP_PKEY_get_size(key)));
    bfree(bytes);
    return ok ? CRYPTO_ERROR_NONE : CRYPTO_ERROR_DECRYPTION;
}

crypto_error_t crypto_session_decode(const uint8_t* data, uint32_t length, alist* keypairs, CRYPTO_SESSION** session) {
    *session = nullptr;
    if (!keypairs) return CRYPTO_ERROR_NORECIPIENT;
    CryptoData* record = d2i_CryptoData(nullptr, &data, static_cast<long>(length));
    if (!record) {
        openssl_post_errors(M_ERROR, "CryptoData decoding failed");
        return CRYPTO_ERROR_INTERNAL;
    }
    // From here on the session owns the record, so freeing the session on any path below releases
    // both.
    auto* opened = new Crypto_Session;
    opened->cryptoData = record;
    crypto_error_t result = CRYPTO_ERROR_NORECIPIENT;
    // Tries the key pairs in the order of the list, each against all recipients. The first match
    // of key ids ends the search whether or not its key can be decrypted, so later pairs aren't
    // tried after a failure. Pairs without a private key or key id are skipped, and with no match
    // the result stays CRYPTO_ERROR_NORECIPIENT.
    for (X509_KEYPAIR* keypair : items_of<X509_KEYPAIR>(keypairs)) {
        if (!keypair->privkey || !keypair->keyid) continue;
        for (int i = 0; i < sk_RecipientInfo_num(record->recipientInfo); i++) {
            const RecipientInfo* recipient = sk_RecipientInfo_value(record->recipientInfo, i);
            if (ASN1_OCTET_STRING_cmp(keypair->keyid, recipient->subjectKeyIdentifier) != 0) continue;
            result = open_session(opened, recipient, keypair->privkey);
            if (result == CRYPTO_ERROR_NONE) {
                *session = opened;
            } else {
                crypto_session_free(opened);
            }
            return result;
        }
    }
    crypto_session_free(opened);
    return result;
}

// --- Ciphers --------------------------------------------------------------------------------------------------------

static bool set_up_cipher(EVP_CIPHER_CTX* state, CRYPTO_SESSION* session, bool encrypt, uint32_t* block_size) {
    const ASN1_OBJECT* algorithm = session->cryptoData->contentEncryptionAlgorithm;
    const EVP_CIPHER* cipher = EVP_get_cipherbyobj(algorithm);
    if (!cipher) {
        Jmsg(nullptr, M_ERROR, 0, "Unsupported contentEncryptionAlgorithm: %d\n", OBJ_obj2nid(algorithm));
        return false;
    }
    // The context is set up in steps: first the cipher and direction without a key, then the key
    // length, and last key and IV. The length must be known before the key is read, since Blowfish
    // accepts keys of different lengths. AES accepts only its own, so a session key of the wrong
    // size is caught there.
    if (!EVP_CipherInit_ex(state, cipher, nullptr, nullptr, nullptr, encrypt)) {
        openssl_post_errors(M_ERROR, "OpenSSL cipher context initialization failed");
        return false;
    }
    if (!EVP_CIPHER_CTX_set_key_length(state, static_cast<int>(session->session_key_len))) {
        openssl_post_errors(M_ERROR, "Encryption session provided an invalid symmetric key");
        return false;
    }
    const ASN1_OCTET_STRING* iv = session->cryptoData->iv;
    // OpenSSL gets the IV as a bare pointer and reads as many bytes as the cipher needs. A shorter
    // one from a stored record would make it read past the end, hence the comparison first.
    if (EVP_CIPHER_CTX_get_iv_length(state) != ASN1_STRING_length(iv)) {
        openssl_post_errors(M_ERROR, "Encryption session provided an invalid IV");
        return false;
    }
    // The null cipher keeps the one chosen above, and -1 keeps the direction.
    if (!EVP_CipherInit_ex(state, nullptr, nullptr, session->session_key, ASN1_STRING_get0_data(iv), -1)) {
        openssl_post_errors(M_ERROR, "OpenSSL cipher context key/IV initialization failed");
        return false;
    }
    *block_size = static_cast<uint32_t>(EVP_CIPHER_CTX_get_block_size(state));
    return true;
}

CIPHER_CONTEXT* crypto_cipher_new(CRYPTO_SESSION* session, bool encrypt, uint32_t* block_size) {
    auto* context = new Cipher_Context;
    context->state = EVP_CIPHER_CTX_new();
    // The block size is stored only on success. The context keeps its own copy of key and IV and
    // no pointer to the session.
    if (context->state && set_up_cipher(context->state, session, encrypt, block_size)) return context;
    crypto_cipher_free(context);
    return nullptr;
}

bool crypto_cipher_update(CIPHER_CONTEXT* context, const uint8_t* data, uint32_t length, uint8_t* output,
                          uint32_t* written) {
    int count = 0;
    // Only whole blocks come out; the rest waits for the next call. Encrypting with 16-byte
    // blocks, 5 bytes write 0, and 30 more make 35, of which 32 are written and 3 kept. Decrypting
    // also holds back the last whole block, as it may be the padding: 32 bytes at first write 16.
    bool ok = EVP_CipherUpdate(context->state, output, &count, data, static_cast<int>(length)) == 1;
    *written = static_cast<uint32_t>(count);
    return ok;
}

bool crypto_cipher_finalize(CIPHER_CONTEXT* context, uint8_t* output, uint32_t* written) {
    int count = 0;
    // Encrypting always adds padding, so data that fills its blocks exactly gets one block more:
    // 32 bytes become 48. Decrypting checks the padding in the block held back and removes it,
    // which fails if the input didn't end on a block boundary.
    bool ok = EVP_CipherFinal_ex(context->state, output, &count) == 1;
    *written = static_cast<uint32_t>(count);
    return ok;
}

void crypto_cipher_free(CIPHER_CONTEXT* context) {
    if (!context) return;
    // Freeing the state also wipes the key material that OpenSSL keeps in it. A null state, left
    // by a failed allocation, is accepted.
    EVP_CIPHER_CTX_free(context->state);
    delete context;
}
