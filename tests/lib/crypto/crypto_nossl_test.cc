// The build without OpenSSL.
#include "lib/crypto/crypto.h"

#include <gtest/gtest.h>

#include <string>

#include "lib/messages/deliver.h"
#include "lib/net/socket.h"

namespace {

TEST(CryptoWithoutLibrary, OwnDigestsAndNothingElse) {
    const struct {
        crypto_digest_t type;
        const char* name;
        std::string digest;
    } cases[] = {
        {CRYPTO_DIGEST_MD5, "MD5", "900150983cd24fb0d6963f7d28e17f72"},
        {CRYPTO_DIGEST_SHA1, "SHA1", "a9993e364706816aba3e25717850c26c9cd0d89d"},
    };
    for (const auto& c : cases) {
        DIGEST* digest = crypto_digest_new(nullptr, c.type);
        ASSERT_TRUE(digest);
        EXPECT_STREQ(c.name, crypto_digest_name(digest));
        uint8_t bytes[CRYPTO_DIGEST_MAX_SIZE];
        // Goes in as the room in the buffer and comes back as the number of bytes written, which
        // sets how many are turned into hex below.
        uint32_t length = sizeof(bytes);
        EXPECT_TRUE(crypto_digest_update(digest, reinterpret_cast<const uint8_t*>("abc"), 3));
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

    init_msg(nullptr, nullptr); // all messages to standard output
    // Must begin before the calls that are expected to fail, since their messages are compared
    // further down.
    testing::internal::CaptureStdout();
    EXPECT_FALSE(crypto_digest_new(nullptr, CRYPTO_DIGEST_SHA256));

    BSOCK* socket = new_bsock();
    // Without the library both directions must report failure, so a caller cannot take the
    // connection for an encrypted one.
    EXPECT_FALSE(bnet_tls_server(nullptr, socket, nullptr));
    EXPECT_FALSE(bnet_tls_client(nullptr, socket, nullptr));
    socket->destroy();
    // Ends the capture before the checks, so their own failure texts are printed as usual.
    const std::string output = testing::internal::GetCapturedStdout();
    EXPECT_NE(std::string::npos, output.find("Unsupported digest type=3 specified\n")) << output;
    // Server and client use different wordings, "enabled" and "enable". Neither contains the
    // other, so finding both proves that each call reported its failure.
    EXPECT_NE(std::string::npos, output.find("TLS enabled but not configured.\n")) << output;
    EXPECT_NE(std::string::npos, output.find("TLS enable but not configured.\n")) << output;
}

} // namespace
