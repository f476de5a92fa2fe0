// Signatures and encryption sessions.
#include "lib/crypto/crypto.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstring>
#include <fstream>
#include <string>
#include <vector>

#include "lib/core/list.h"
#include "lib/net/certificates.h"
#include "lib/text/format.h"

// Gathers what the code under test reports. Since texts are appended, a test that compares the
// whole string has to clear it first.
static std::string messages;
static void collect(int type, const char* format, va_list arguments) {
    char text[2000];
    bvsnprintf(text, sizeof(text), format, arguments);
    // The type number goes in front, so a comparison such as "4 Unsupported digest type: 0\n"
    // checks the kind of message too.
    messages += std::to_string(type) + " " + text;
}
// This and jmsg_unchecked take the place of the real message functions, so reports need neither a
// job nor an output to be examined.
void qmsg_unchecked(JCR*, int type, utime_t, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    collect(type, format, arguments);
    va_end(arguments);
}
void jmsg_unchecked(JCR*, int type, utime_t, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    collect(type, format, arguments);
    va_end(arguments);
}

namespace {

using Bytes = std::vector<uint8_t>;

// Creates the certificates once for the whole suite, as making keys is slow, while key pairs are
// loaded anew in each test and freed after it.
class CryptoTest : public ::testing::Test {
protected:
    static void SetUpTestSuite() {
        init_crypto();
        made = new Certificates;
        for (const char* name : {"one", "two", "stranger"}) made->make(name, name);
    }
    static void TearDownTestSuite() {
        delete made;
        EXPECT_EQ(0, cleanup_crypto());
        // A second cleanup must do no harm and also report success.
        EXPECT_EQ(0, cleanup_crypto());
    }
    void SetUp() override { messages.clear(); }
    void TearDown() override {
        // Frees from front to back, which matters for pairs that share a key.
        for (X509_KEYPAIR* pair : pairs) crypto_keypair_free(pair);
    }
    // Certificate and private key are named separately, so a test can leave out the key or combine
    // a certificate with a foreign one. The result belongs to the fixture; callers must not free
    // it.
    X509_KEYPAIR* pair(const char* certificate, const char* key) {
        X509_KEYPAIR* loaded = crypto_keypair_new();
        EXPECT_TRUE(crypto_keypair_load_cert(loaded, made->certificate(certificate).c_str())) << messages;
        if (key) {
            EXPECT_TRUE(crypto_keypair_load_key(loaded, made->key(key).c_str(), nullptr, nullptr)) << messages;
        }
        pairs.push_back(loaded);
        return loaded;
    }
    // Encodes a signature or a session: first the size, then the bytes.
    template<class Record>
    static Bytes encoded(Record* record, bool (*encode)(Record*, uint8_t*, uint32_t*)) {
        // The call without a buffer only asks for the size. The second call writes the bytes and
        // must arrive at the same size, or the stored record would have a wrong length.
        uint32_t size = 0;
        EXPECT_TRUE(encode(record, nullptr, &size));
        Bytes bytes(size);
        EXPECT_TRUE(encode(record, bytes.data(), &size));
        EXPECT_EQ(bytes.size(), size);
        return bytes;
    }

    static inline Certificates* made;
    std::vector<X509_KEYPAIR*> pairs;
};

const Bytes data(100000, 0x5A);

TEST_F(CryptoTest, DigestsOfData) {
    const struct {
        crypto_digest_t type;
        const char *name, *digest;
    } cases[] = {
        {CRYPTO_DIGEST_MD5, "MD5", "900150983cd24fb0d6963f7d28e17f72"},
        {CRYPTO_DIGEST_SHA256, "SHA256", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
    };
    for (const auto& c : cases) {
        DIGEST* digest = crypto_digest_new(nullptr, c.type);
        EXPECT_STREQ(c.name, crypto_digest_name(digest));
        EXPECT_TRUE(crypto_digest_update(digest, reinterpret_cast<const uint8_t*>("abc"), 3));
        uint8_t bytes[CRYPTO_DIGEST_MAX_SIZE];
        // Holds the room on the way in and the digest's real length on the way out: 16 bytes for
        // MD5, 32 for SHA256.
        uint32_t length = sizeof(bytes);
        EXPECT_TRUE(crypto_digest_finalize(digest, bytes, &length));
        std::string hex;
        for (uint32_t i = 0; i < length; i++) {
            char two[3];
            snprintf(two, sizeof(two), "%02x", bytes[i]);
            hex += two;
        }
        EXPECT_EQ(c.digest, hex);
        crypto_digest_free(digest);
    }
    EXPECT_STREQ("Signature is invalid", crypto_strerror(CRYPTO_ERROR_BAD_SIGNATURE));
    // A number without a text of its own gets a general answer instead of a null pointer.
    EXPECT_STREQ("Unknown error", crypto_strerror(static_cast<crypto_error_t>(8)));
}

TEST_F(CryptoTest, TwoSignersOfEachDigest) {
    X509_KEYPAIR *one = pair("one", "one"), *two = pair("two", "two"), *stranger = pair("stranger", nullptr);
    // Relies on the digest types being numbered without gaps from MD5 to SHA512.
    for (int type = CRYPTO_DIGEST_MD5; type <= CRYPTO_DIGEST_SHA512; type++) {
        DIGEST* digest = crypto_digest_new(nullptr, static_cast<crypto_digest_t>(type));
        crypto_digest_update(digest, data.data(), 100000);
        SIGNATURE* signature = crypto_sign_new(nullptr);
        // The same digest serves both signers, so signing must not use it up or change its state.
        EXPECT_TRUE(crypto_sign_add_signer(signature, digest, one));
        EXPECT_TRUE(crypto_sign_add_signer(signature, digest, two));
        EXPECT_FALSE(crypto_sign_add_signer(signature, digest, stranger)); // has no private key
        Bytes stored = encoded(signature, crypto_sign_encode);
        // Frees the original before decoding, so the checks below rest on the stored bytes alone.
        crypto_sign_free(signature);
        crypto_digest_free(digest);

        signature = crypto_sign_decode(nullptr, stored.data(), static_cast<uint32_t>(stored.size()));
        ASSERT_TRUE(signature);
        crypto_digest_t found;
        for (int altered = 0; altered < 2; altered++) {
            // Finds the entry of `two` and creates a fresh digest of the type it was signed with.
            // The data must be fed to it again before verifying, and the caller frees it.
            ASSERT_EQ(CRYPTO_ERROR_NONE, crypto_sign_get_digest(signature, two, found, &digest));
            EXPECT_EQ(type, found);
            // The second round leaves out the last byte. The signer is still found, but the
            // signature no longer fits the data.
            crypto_digest_update(digest, data.data(), 100000 - static_cast<uint32_t>(altered));
            EXPECT_EQ(altered ? CRYPTO_ERROR_BAD_SIGNATURE : CRYPTO_ERROR_NONE,
                      crypto_sign_verify(signature, two, digest));
            // The certificate decides who counts as a signer, so one that never signed is told
            // apart from a signature that is wrong.
            EXPECT_EQ(CRYPTO_ERROR_NOSIGNER, crypto_sign_verify(signature, stranger, digest));
            crypto_digest_free(digest);
        }
        EXPECT_EQ(CRYPTO_ERROR_NOSIGNER, crypto_sign_get_digest(signature, stranger, found, &digest));
        crypto_sign_free(signature);
    }
    EXPECT_FALSE(crypto_sign_decode(nullptr, data.data(), 100));
}

TEST_F(CryptoTest, EncryptsForTwoRecipients) {
    X509_KEYPAIR *one = pair("one", "one"), *two = pair("two", "two");
    // The fixture frees the key pairs in TearDown, so the lists must not own them.
    alist recipients(2, false), second(1, false), only_public(1, false), wrong_key(1, false);
    recipients.append(pair("one", nullptr));
    X509_KEYPAIR* public_two = crypto_keypair_dup(pair("two", nullptr)); // shares the key of one that goes first
    // Goes to the front, so TearDown frees this copy before the pair it was made from.
    pairs.insert(pairs.begin(), public_two);
    recipients.append(public_two);
    second.append(two);
    only_public.append(pair("two", nullptr));
    // The certificate matches a recipient of the session, but the private key belongs to another.
    // The entry is found and the failure comes only when the session key is decrypted.
    wrong_key.append(pair("two", "stranger"));
    (void)one;

    const struct {
        crypto_cipher_t cipher;
        uint32_t block;
    } cases[] = {{CRYPTO_CIPHER_AES_128_CBC, 16},
                 {CRYPTO_CIPHER_AES_192_CBC, 16},
                 {CRYPTO_CIPHER_AES_256_CBC, 16},
                 {CRYPTO_CIPHER_BLOWFISH_CBC, 8}};
    for (const auto& c : cases) {
        // Creating a session takes only the recipients' public keys; neither pair in the list has
        // a private one.
        CRYPTO_SESSION* session = crypto_session_new(c.cipher, &recipients);
        ASSERT_TRUE(session);
        Bytes stored = encoded(session, crypto_session_encode);
        uint32_t block, written, last;
        CIPHER_CONTEXT* cipher = crypto_cipher_new(session, true, &block);
        ASSERT_TRUE(cipher) << messages;
        EXPECT_EQ(c.block, block);
        // Room for the 16 bytes of text and for up to two further blocks that update and finalize
        // may write.
        Bytes secret(16 + 2 * block);
        EXPECT_TRUE(crypto_cipher_update(cipher, reinterpret_cast<const uint8_t*>("0123456789abcdef"), 16,
                                         secret.data(), &written));
        // Finalize writes behind what update has produced, hence the offset. The length of the
        // secret is the sum of both.
        EXPECT_TRUE(crypto_cipher_finalize(cipher, secret.data() + written, &last));
        // The text is a multiple of both block sizes, so the padding takes a whole block of its
        // own: 32 bytes in all with AES, 24 with Blowfish.
        EXPECT_EQ(16 + block, written + last);
        secret.resize(written + last);
        crypto_cipher_free(cipher);
        crypto_session_free(session);

        const uint32_t size = static_cast<uint32_t>(stored.size());
        EXPECT_EQ(CRYPTO_ERROR_NORECIPIENT, crypto_session_decode(stored.data(), size, nullptr, &session));
        // A certificate without its private key cannot open a session, so it gives the same result
        // as having no keys at all.
        EXPECT_EQ(CRYPTO_ERROR_NORECIPIENT, crypto_session_decode(stored.data(), size, &only_public, &session));
        EXPECT_EQ(CRYPTO_ERROR_DECRYPTION, crypto_session_decode(stored.data(), size, &wrong_key, &session));
        // Half a record cannot be parsed, which is told apart from the errors about keys.
        EXPECT_EQ(CRYPTO_ERROR_INTERNAL, crypto_session_decode(stored.data(), size / 2, &second, &session));
        // The first round decrypts the secret as it is and the second a damaged one. The order
        // matters, because the change stays in `secret`.
        for (int flipped = 0; flipped < 2; flipped++) {
            ASSERT_EQ(CRYPTO_ERROR_NONE, crypto_session_decode(stored.data(), size, &second, &session));
            cipher = crypto_cipher_new(session, false, &block);
            Bytes clear(secret.size() + block);
            // In CBC a flipped bit in one block flips the same bit in the next block's clear text.
            // With AES, byte 15 of 32 affects the last padding byte, turning 16 into 144, which is
            // no possible padding length.
            if (flipped) secret[secret.size() - 1 - block] ^= 0x80; // changes the padding
            uint32_t length = static_cast<uint32_t>(secret.size());
            EXPECT_TRUE(crypto_cipher_update(cipher, secret.data(), length, clear.data(), &written));
            // Update cannot notice the damage. The padding is checked at the end, so the result of
            // finalize must not be ignored.
            EXPECT_EQ(!flipped, crypto_cipher_finalize(cipher, clear.data() + written, &last));
            if (!flipped) {
                EXPECT_EQ(16U, written + last);
                EXPECT_EQ(0, memcmp("0123456789abcdef", clear.data(), 16));
            }
            crypto_cipher_free(cipher);
            crypto_session_free(session);
        }
    }
}

TEST_F(CryptoTest, KeyFiles) {
    EXPECT_TRUE(crypto_keypair_has_key(made->key("one").c_str()));
    EXPECT_FALSE(crypto_keypair_has_key(made->certificate("one").c_str()));
    // Key identifiers are what this certificate is made to lack; the library needs one to tell
    // recipients and signers apart, so loading has to fail.
    made->make("anonymous", "anonymous", "-addext subjectKeyIdentifier=none");
    messages.clear();
    X509_KEYPAIR* pair = crypto_keypair_new();
    EXPECT_FALSE(crypto_keypair_load_cert(pair, made->certificate("anonymous").c_str()));
    EXPECT_EQ("4 Provided certificate does not include the required subjectKeyIdentifier extension.", messages);
    crypto_keypair_free(pair);

    // Writes a copy of the key that is encrypted with the passphrase "phrase".
    made->run("openssl rsa -aes128 -passout pass:phrase -in " + made->key("one") + " -out " + made->key("locked"));
    // The callback puts the passphrase into the buffer and returns its length. `text` is the last
    // argument of crypto_keypair_load_key, handed through.
    auto phrase = [](char* buffer, int size, const void* text) {
        return snprintf(buffer, size, "%s", (const char*)text);
    };
    pair = crypto_keypair_new();
    EXPECT_FALSE(crypto_keypair_load_key(pair, made->key("locked").c_str(), nullptr, nullptr));
    EXPECT_FALSE(crypto_keypair_load_key(pair, made->key("locked").c_str(), phrase, "other"));
    // The same pair is used after two failed attempts, so a failure must leave it fit for another
    // try.
    EXPECT_TRUE(crypto_keypair_load_key(pair, made->key("locked").c_str(), phrase, "phrase"));
    // The failed attempts may be reported, but the passphrase must not turn up in a message.
    EXPECT_EQ(std::string::npos, messages.find("phrase"));
    crypto_keypair_free(pair);

    messages.clear();
    EXPECT_FALSE(crypto_digest_new(nullptr, CRYPTO_DIGEST_NONE));
    EXPECT_EQ("4 Unsupported digest type: 0\n", messages);
    // Stream numbers that stand for a digest give its type; another one, such as 4, gives NONE,
    // which crypto_digest_new refuses.
    EXPECT_EQ(CRYPTO_DIGEST_SHA1, crypto_digest_stream_type(10));
    EXPECT_EQ(CRYPTO_DIGEST_NONE, crypto_digest_stream_type(4));
}

} // namespace
