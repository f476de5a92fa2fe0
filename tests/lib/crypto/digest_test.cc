// The project's own digests and checksums against published values.
#include "lib/crypto/digest.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "lib/crypto/sha1.cc" // also the plain compression, which a processor with SHA instructions never runs

namespace {

// Checks the MD5, SHA-1 and CRC-32 functions against known results and against simpler
// calculations of the same values. The helpers md5 and sha1 run a whole sequence of init, updates
// and final over a message cut into pieces, and return the digest as hex text that a table can
// hold. The tables repeat each message with several piece sizes, since a digest must not depend on
// how its input was cut. The other tests call the block functions directly, look at result codes,
// or carry a checksum forward bit by bit.
std::string hex(const uint8_t* bytes, int count) {
    std::string text;
    for (int i = 0; i < count; i++) {
        // Two hex digits and the ending zero. The width in %02x keeps a leading zero, so that 0x0a
        // gives "0a" and the text always has twice as many characters as there are bytes.
        char digits[3];
        snprintf(digits, sizeof(digits), "%02x", bytes[i]);
        text += digits;
    }
    return text;
}

// Feeds the message in pieces of `step` bytes.
std::string md5(const std::string& message, size_t step) {
    MD5Context context;
    MD5Init(&context);
    // An empty message skips the loop, so its digest comes from a context that was never updated.
    // The last piece is what remains: 65 bytes in steps of 64 go in as 64 and 1.
    for (size_t at = 0; at < message.size(); at += step) {
        MD5Update(&context, message.data() + at, static_cast<uint32_t>(std::min(step, message.size() - at)));
    }
    uint8_t digest[MD5_DIGEST_SIZE];
    MD5Final(digest, &context);
    // MD5Final has to leave the context all zero, so a further message needs a new MD5Init.
    const MD5Context zero{};
    EXPECT_EQ(0, memcmp(&context, &zero, sizeof(context)));
    return hex(digest, sizeof(digest));
}

std::string sha1(const std::string& message, size_t step) {
    SHA1Context context;
    EXPECT_EQ(SHA1_SUCCESS, SHA1Init(&context));
    for (size_t at = 0; at < message.size(); at += step) {
        EXPECT_EQ(SHA1_SUCCESS, SHA1Update(&context, message.data() + at,
                                           static_cast<uint32_t>(std::min(step, message.size() - at))));
    }
    uint8_t digest[SHA1_DIGEST_SIZE];
    EXPECT_EQ(SHA1_SUCCESS, SHA1Final(&context, digest));
    return hex(digest, sizeof(digest));
}

const std::string digits = "12345678901234567890123456789012345678901234567890123456789012345678901234567890";

TEST(Md5, PublishedVectors) {
    // The lengths 55 and 56 lie on both sides of a limit: the padding takes one byte and the
    // message length eight, so 55 + 1 + 8 fills a block of 64 exactly, while 56 bytes need a
    // second block.
    const struct {
        std::string message;
        const char* digest;
    } cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"a", "0cc175b9c0f1b6a831c399e269772661"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {"message digest", "f96b697d7cb7938d525a2f31aaf161d0"},
        {digits, "57edf4a22be3c955ac49da2e2107b67a"},
        {std::string(55, 'x'), "04364420e25c512fd958a70738aa8f72"},
        {std::string(56, 'x'), "668a72d5ba17f08e62dabcafad6db14b"},
        {std::string(1000000, 'a'), "7707d6ae4e027c70eea2a935c2296f21"},
    };
    for (const auto& c : cases) {
        // Steps of 63 and 65 make pieces that straddle block ends, 64 hands over whole blocks, and
        // 1 << 20 is more than the longest message, which then goes in at once.
        for (size_t step : {1, 63, 64, 65, 1 << 20}) {
            EXPECT_EQ(c.digest, md5(c.message, step)) << c.message.size() << " bytes in steps of " << step;
        }
    }
}

TEST(Md5, OneBlockByHand) {
    uint32_t state[4] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    // The padded empty message: the low byte of the first word is the 0x80 that begins the
    // padding, and the rest is zero, including the message length.
    const uint32_t empty_message[16] = {0x80};
    MD5Transform(state, empty_message);
    byteReverse(reinterpret_cast<uint8_t*>(state), 4);
    EXPECT_EQ(md5("", 1), hex(reinterpret_cast<uint8_t*>(state), 16));
}

TEST(Sha1, PublishedVectors) {
    const struct {
        std::string message;
        const char* digest;
    } cases[] = {
        {"", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
        {"abc", "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq", "84983e441c3bd26ebaae4aa1f95129e5e54670f1"},
        {std::string(55, 'x'), "cef734ba81a024479e09eb5a75b6ddae62e6abf1"},
        {std::string(1000000, 'a'), "34aa973cd4c4daa4f61eeb2bdbad27316534016f"},
    };
    for (const auto& c : cases) {
        for (size_t step : {1, 63, 64, 65, 1 << 20}) {
            EXPECT_EQ(c.digest, sha1(c.message, step)) << c.message.size() << " bytes in steps of " << step;
        }
    }
}

TEST(Sha1, PlainCompressionEqualsTheChosenOne) {
    std::string data;
    // 640 bytes are the ten blocks of 64 passed below. i * 37 alone would repeat every 256 bytes;
    // i / 7 shifts the pattern, by 36 at i = 256, so that the blocks differ.
    for (int i = 0; i < 640; i++) data += static_cast<char>(i * 37 + i / 7);
    uint32_t plain[5] = {1, 2, 3, 4, 0x80000005}, chosen[5] = {1, 2, 3, 4, 0x80000005};
    compress_plain(plain, reinterpret_cast<const uint8_t*>(data.data()), 10);
    compress_blocks(chosen, reinterpret_cast<const uint8_t*>(data.data()), 10);
    EXPECT_EQ(std::vector(plain, plain + 5), std::vector(chosen, chosen + 5));
}

TEST(Sha1, ResultCodes) {
    SHA1Context context;
    uint8_t first[SHA1_DIGEST_SIZE], second[SHA1_DIGEST_SIZE];
    EXPECT_EQ(SHA1_NULL, SHA1Init(nullptr));
    SHA1Init(&context);
    // A length of zero succeeds even without a context, while one byte from a null pointer is
    // refused.
    EXPECT_EQ(SHA1_SUCCESS, SHA1Update(nullptr, nullptr, 0));
    EXPECT_EQ(SHA1_NULL, SHA1Update(&context, nullptr, 1));
    EXPECT_EQ(SHA1_SUCCESS, SHA1Update(&context, "abc", 3));
    EXPECT_EQ(SHA1_SUCCESS, SHA1Final(&context, first));
    // Final may be repeated and gives the same digest. An update after it is an error that sticks:
    // the next Final fails as well.
    EXPECT_EQ(SHA1_SUCCESS, SHA1Final(&context, second));
    EXPECT_EQ(hex(first, 20), hex(second, 20));
    EXPECT_EQ(SHA1_STATE_ERROR, SHA1Update(&context, "x", 1));
    EXPECT_EQ(SHA1_STATE_ERROR, SHA1Final(&context, first));
}

TEST(Crc32, EqualsTheBitwiseDefinitionAtAllLengthsAndAlignments) {
    EXPECT_EQ(0xCBF43926U, bcrc32(reinterpret_cast<const uint8_t*>("123456789"), 9));
    std::vector<uint8_t> data(1200);
    for (size_t i = 0; i < data.size(); i++) data[i] = static_cast<uint8_t>(i * 131 + i / 5);
    for (size_t offset = 0; offset < 4; offset++) {
        uint32_t expected = 0xFFFFFFFF; // of the first `length` bytes
        for (int length = 0; length < 1100; length++) {
            // `expected` is kept without the final inversion, so that it can be carried on to the
            // next length. At length 0 the result is ~0xFFFFFFFF, which is 0.
            ASSERT_EQ(~expected, bcrc32(data.data() + offset, length)) << length << " bytes at " << offset;
            expected ^= data[offset + static_cast<size_t>(length)];
            for (int bit = 0; bit < 8; bit++) expected = expected >> 1 ^ (expected & 1 ? 0xEDB88320 : 0);
        }
    }
}

} // namespace
