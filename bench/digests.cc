// Our own digests and checksum against those of the libraries.
#include <zlib.h>

#include <functional>
#include <vector>

#include "lib/crypto/crypto.h"
#include "lib/crypto/digest.h"
#include "measure.h"

namespace {

// 2,000 passes over 64 KiB make 131,072,000 bytes for each side of a comparison. The block is
// filled once, before main(), so no measurement pays for it.
const std::vector<uint8_t> block(65536, 0x5A);
constexpr int blocks = 2000;
uint32_t sink; // keeps the results in use

// Takes plain work and puts the clock around it. The base comes first and our own code second, in
// the order that measure::compare gets them.
void compare(const char* name, const char* text, const std::function<void()>& base, const std::function<void()>& ours) {
    measure::compare(
        name, text, [&] { return measure::seconds(base); }, [&] { return measure::seconds(ours); });
}

// Creating and freeing the digest is timed too, but happens once for 2,000 updates. The length
// goes in as the room in the buffer.
void by_library(crypto_digest_t type) {
    uint8_t output[CRYPTO_DIGEST_MAX_SIZE];
    uint32_t length = sizeof(output);
    DIGEST* digest = crypto_digest_new(nullptr, type);
    for (int i = 0; i < blocks; i++) crypto_digest_update(digest, block.data(), 65536);
    crypto_digest_finalize(digest, output, &length);
    crypto_digest_free(digest);
    sink += output[0];
}

} // namespace

int main() {
    init_crypto();
    // Sized for SHA-1, whose 20 bytes also leave room for the 16 of MD5, so both comparisons share
    // it. Mind the two final calls: MD5Final takes the output first, SHA1Final the context.
    uint8_t output[SHA1_DIGEST_SIZE];
    compare(
        "MD5", "speed against the cryptography library's", [] { by_library(CRYPTO_DIGEST_MD5); },
        [&] {
            MD5Context context;
            MD5Init(&context);
            for (int i = 0; i < blocks; i++) MD5Update(&context, block.data(), 65536);
            MD5Final(output, &context);
            sink += output[0];
        });
    compare(
        "SHA-1", "speed against the cryptography library's", [] { by_library(CRYPTO_DIGEST_SHA1); },
        [&] {
            SHA1Context context;
            SHA1Init(&context);
            for (int i = 0; i < blocks; i++) SHA1Update(&context, block.data(), 65536);
            SHA1Final(&context, output);
            sink += output[0];
        });
    compare(
        "block checksum", "speed against crc32 of zlib",
        [] {
            for (int i = 0; i < blocks; i++) sink += static_cast<uint32_t>(crc32(0, block.data(), 65536));
        },
        [] {
            for (int i = 0; i < blocks; i++) sink += bcrc32(block.data(), 65536);
        });
    // The exit status depends on the sum, so the compiler can't drop the work that went into it.
    return sink == 1 ? 1 : 0;
}
