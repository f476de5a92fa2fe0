// MD5. The 64 steps depend on each other one by one, so the speed lies in the shortest chain from one to the next.
#include <bit>
#include <cstring>

#include "lib/crypto/digest.h"

namespace {

// Computes MD5 digests over data that arrives in pieces. A context goes through MD5Init, then
// MD5Update as often as needed, then MD5Final, and must be set up again before the next message.
// MD5Update keeps an unfilled block in the context and hands full ones to compress_blocks, which
// shares the rounds in compress with MD5Transform; the two differ in how they fetch a word. Words
// are read and written through memcpy, so byte pointers need no alignment.
inline uint32_t load_word(const uint8_t* bytes) {
    uint32_t word;
    memcpy(&word, bytes, 4);
    return std::endian::native == std::endian::little ? word : __builtin_bswap32(word);
}

inline void store_word(uint8_t* bytes, uint32_t word) {
    if (std::endian::native != std::endian::little) word = __builtin_bswap32(word);
    memcpy(bytes, &word, 4);
}

// Picks y where a bit of x is set and z elsewhere, since z ^ (y ^ z) is y. The part y ^ z doesn't
// wait for x, the result of the step before.
#define F(x, y, z) ((z) ^ ((x) & ((y) ^ (z))))
#define H(x, y, z) ((x) ^ ((y) ^ (z)))
#define I(x, y, z) ((y) ^ ((x) | ~(z)))
// The step macros expand to several bare statements and use their arguments more than once, so
// they must stand alone inside braces and take plain variables.
#define STEP(f, a, b, c, d, word, constant, turn)                                                                      \
    a += (word) + constant;                                                                                            \
    a += f(b, c, d);                                                                                                   \
    a = std::rotl(a, turn) + b;
// The second round's function is a sum of two parts without common bits, and only one of them waits for the step
// before.
#define STEP_G(a, b, c, d, word, constant, turn)                                                                       \
    a += (word) + constant;                                                                                            \
    a += (c) & ~(d);                                                                                                   \
    a += (b) & (d);                                                                                                    \
    a = std::rotl(a, turn) + b;

// Rather than moving the four values after a step, the calls below rotate the order of the
// arguments. After four steps each name has its first role again, so after 64 they line up with
// state. w takes an index from 0 to 15 and must return that word in host order.
template<class Word>
inline __attribute__((always_inline)) void compress(uint32_t state[4], const Word& w) {
    uint32_t a = state[0], b = state[1], c = state[2], d = state[3];

    STEP(F, a, b, c, d, w(0), 0xd76aa478, 7)
    STEP(F, d, a, b, c, w(1), 0xe8c7b756, 12)
    STEP(F, c, d, a, b, w(2), 0x242070db, 17)
    STEP(F, b, c, d, a, w(3), 0xc1bdceee, 22)
    STEP(F, a, b, c, d, w(4), 0xf57c0faf, 7)
    STEP(F, d, a, b, c, w(5), 0x4787c62a, 12)
    STEP(F, c, d, a, b, w(6), 0xa8304613, 17)
    STEP(F, b, c, d, a, w(7), 0xfd469501, 22)
    STEP(F, a, b, c, d, w(8), 0x698098d8, 7)
    STEP(F, d, a, b, c, w(9), 0x8b44f7af, 12)
    STEP(F, c, d, a, b, w(10), 0xffff5bb1, 17)
    STEP(F, b, c, d, a, w(11), 0x895cd7be, 22)
    STEP(F, a, b, c, d, w(12), 0x6b901122, 7)
    STEP(F, d, a, b, c, w(13), 0xfd987193, 12)
    STEP(F, c, d, a, b, w(14), 0xa679438e, 17)
    STEP(F, b, c, d, a, w(15), 0x49b40821, 22)

    STEP_G(a, b, c, d, w(1), 0xf61e2562, 5)
    STEP_G(d, a, b, c, w(6), 0xc040b340, 9)
    STEP_G(c, d, a, b, w(11), 0x265e5a51, 14)
    STEP_G(b, c, d, a, w(0), 0xe9b6c7aa, 20)
    STEP_G(a, b, c, d, w(5), 0xd62f105d, 5)
    STEP_G(d, a, b, c, w(10), 0x02441453, 9)
    STEP_G(c, d, a, b, w(15), 0xd8a1e681, 14)
    STEP_G(b, c, d, a, w(4), 0xe7d3fbc8, 20)
    STEP_G(a, b, c, d, w(9), 0x21e1cde6, 5)
    STEP_G(d, a, b, c, w(14), 0xc33707d6, 9)
    STEP_G(c, d, a, b, w(3), 0xf4d50d87, 14)
    STEP_G(b, c, d, a, w(8), 0x455a14ed, 20)
    STEP_G(a, b, c, d, w(13), 0xa9e3e905, 5)
    STEP_G(d, a, b, c, w(2), 0xfcefa3f8, 9)
    STEP_G(c, d, a, b, w(7), 0x676f02d9, 14)
    STEP_G(b, c, d, a, w(12), 0x8d2a4c8a, 20)

    STEP(H, a, b, c, d, w(5), 0xfffa3942, 4)
    STEP(H, d, a, b, c, w(8), 0x8771f681, 11)
    STEP(H, c, d, a, b, w(11), 0x6d9d6122, 16)
    STEP(H, b, c, d, a, w(14), 0xfde5380c, 23)
    STEP(H, a, b, c, d, w(1), 0xa4beea44, 4)
    STEP(H, d, a, b, c, w(4), 0x4bdecfa9, 11)
    STEP(H, c, d, a, b, w(7), 0xf6bb4b60, 16)
    STEP(H, b, c, d, a, w(10), 0xbebfbc70, 23)
    STEP(H, a, b, c, d, w(13), 0x289b7ec6, 4)
    STEP(H, d, a, b, c, w(0), 0xeaa127fa, 11)
    STEP(H, c, d, a, b, w(3), 0xd4ef3085, 16)
    STEP(H, b, c, d, a, w(6), 0x04881d05, 23)
    STEP(H, a, b, c, d, w(9), 0xd9d4d039, 4)
    STEP(H, d, a, b, c, w(12), 0xe6db99e5, 11)
    STEP(H, c, d, a, b, w(15), 0x1fa27cf8, 16)
    STEP(H, b, c, d, a, w(2), 0xc4ac5665, 23)

    STEP(I, a, b, c, d, w(0), 0xf4292244, 6)
    STEP(I, d, a, b, c, w(7), 0x432aff97, 10)
    STEP(I, c, d, a, b, w(14), 0xab9423a7, 15)
    STEP(I, b, c, d, a, w(5), 0xfc93a039, 21)
    STEP(I, a, b, c, d, w(12), 0x655b59c3, 6)
    STEP(I, d, a, b, c, w(3), 0x8f0ccc92, 10)
    STEP(I, c, d, a, b, w(10), 0xffeff47d, 15)
    STEP(I, b, c, d, a, w(1), 0x85845dd1, 21)
    STEP(I, a, b, c, d, w(8), 0x6fa87e4f, 6)
    STEP(I, d, a, b, c, w(15), 0xfe2ce6e0, 10)
    STEP(I, c, d, a, b, w(6), 0xa3014314, 15)
    STEP(I, b, c, d, a, w(13), 0x4e0811a1, 21)
    STEP(I, a, b, c, d, w(4), 0xf7537e82, 6)
    STEP(I, d, a, b, c, w(11), 0xbd3af235, 10)
    STEP(I, c, d, a, b, w(2), 0x2ad7d2bb, 15)
    STEP(I, b, c, d, a, w(9), 0xeb86d391, 21)

    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
}

void compress_blocks(uint32_t state[4], const uint8_t* data, size_t blocks) {
    for (; blocks > 0; blocks--, data += 64) {
        compress(state, [data](int i) { return load_word(data + 4 * i); });
    }
}

} // namespace

void MD5Transform(uint32_t state[4], const uint32_t block[16]) {
    compress(state, [block](int i) { return block[i]; });
}

// On a little-endian host the bytes stay as they are; on a big-endian one 01 02 03 04 becomes 04
// 03 02 01.
void byteReverse(uint8_t* bytes, uint32_t words) {
    for (; words > 0; words--, bytes += 4) {
        uint32_t word = load_word(bytes);
        memcpy(bytes, &word, 4);
    }
}

void MD5Init(MD5Context* context) {
    *context = {{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}, {0, 0}, {}};
}

void MD5Update(MD5Context* context, const void* data, uint32_t count) {
    const uint8_t* bytes = static_cast<const uint8_t*>(data);
    // The fill level of the buffer is derived from the bit count, so it must be read before the
    // count is raised: after 100 bytes bits[0] is 800, which gives 100 & 63 = 36.
    uint32_t used = (context->bits[0] >> 3) & 63;
    // count is widened before the shift, since 0x20000000 bytes are 2^32 bits and would become 0
    // in 32 bits.
    uint64_t bits = (uint64_t{context->bits[1]} << 32 | context->bits[0]) + (uint64_t{count} << 3);
    context->bits[0] = static_cast<uint32_t>(bits);
    context->bits[1] = static_cast<uint32_t>(bits >> 32);

    if (used != 0) {
        uint32_t room = 64 - used;
        if (count < room) {
            // With no bytes to add, data may be null, which memcpy doesn't accept.
            if (count > 0) memcpy(context->in + used, bytes, count);
            return;
        }
        memcpy(context->in + used, bytes, room);
        compress_blocks(context->buf, context->in, 1);
        bytes += room;
        count -= room;
    }
    // Whole blocks are compressed straight from the caller's memory. With 36 bytes buffered and
    // 100 fed, 28 complete the buffer, 64 are compressed here and 8 are kept.
    compress_blocks(context->buf, bytes, count / 64);
    if (count % 64 != 0) memcpy(context->in, bytes + count / 64 * 64, count % 64);
}

void MD5Final(uint8_t digest[MD5_DIGEST_SIZE], MD5Context* context) {
    uint32_t used = (context->bits[0] >> 3) & 63;
    context->in[used++] = 0x80;
    // The last 8 bytes of the final block belong to the length. A tail of 55 bytes makes used 56
    // and still fits; one of 56 makes it 57, so this block is filled with zeros and the length
    // goes into another.
    if (used > 56) {
        memset(context->in + used, 0, 64 - used);
        compress_blocks(context->buf, context->in, 1);
        used = 0;
    }
    memset(context->in + used, 0, 56 - used);
    store_word(context->in + 56, context->bits[0]);
    store_word(context->in + 60, context->bits[1]);
    compress_blocks(context->buf, context->in, 1);
    for (int i = 0; i < 4; i++) {
        store_word(digest + 4 * i, context->buf[i]);
    }
    // The compiler may drop a plain memset of memory that isn't read again, but not this call. It
    // comes last because buf is wiped too.
    explicit_bzero(context, sizeof(*context)); // it may have held a secret
}
