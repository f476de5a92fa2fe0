// SHA-1. Blocks are compressed by the processor's SHA instructions where it has them, found out once at the first use.
#include <bit>
#include <cstring>

#include "lib/crypto/digest.h"

#if defined(__x86_64__) || defined(__i386__)
#include <immintrin.h>
// Computes SHA-1 digests over data that arrives in pieces. SHA1Init sets up the context,
// SHA1Update buffers an unfilled block and sends full ones through compress_blocks, and SHA1Final
// pads the rest and writes the digest. compress_blocks calls the routine that choose picked; both
// candidates take the same arguments and must leave the same state. Computed and Corrupted in the
// context decide whether a later call still does its work or returns an error.
#define HAVE_SHA_INSTRUCTIONS 1
#endif

namespace {

using Compress = void(uint32_t state[5], const uint8_t* data, size_t blocks);

inline uint32_t load_word(const uint8_t* bytes) {
    uint32_t word;
    memcpy(&word, bytes, 4);
    return std::endian::native == std::endian::big ? word : __builtin_bswap32(word);
}

inline void store_word(uint8_t* bytes, uint32_t word) {
    if (std::endian::native != std::endian::big) word = __builtin_bswap32(word);
    memcpy(bytes, &word, 4);
}

void compress_plain(uint32_t state[5], const uint8_t* data, size_t blocks) {
    for (; blocks > 0; blocks--, data += 64) {
        uint32_t w[16];
        uint32_t a = state[0], b = state[1], c = state[2], d = state[3], e = state[4];
        // The 80 schedule words live in a ring of 16, where w[t & 15] still holds word t - 16
        // until it is overwritten. For t = 16 the others are at 13, 8 and 2, that is t - 3, t - 8
        // and t - 14. This works only if t rises by one from call to call, starting at 0.
        auto word = [&](int t) {
            if (t < 16) return w[t] = load_word(data + 4 * t);
            return w[t & 15] = std::rotl(w[(t + 13) & 15] ^ w[(t + 8) & 15] ^ w[(t + 2) & 15] ^ w[t & 15], 1);
        };
        // f is computed from b, c and d before the call, so it sees the values from before they
        // shift. next is likewise finished before a is replaced.
        auto step = [&](uint32_t f, uint32_t constant, int t) {
            uint32_t next = std::rotl(a, 5) + f + e + constant + word(t);
            e = d;
            d = c;
            c = std::rotl(b, 30);
            b = a;
            a = next;
        };
#pragma GCC unroll 20
        for (int t = 0; t < 20; t++) step(d ^ (b & (c ^ d)), 0x5A827999, t);
#pragma GCC unroll 20
        for (int t = 20; t < 40; t++) step(b ^ c ^ d, 0x6ED9EBA1, t);
#pragma GCC unroll 20
        // The majority of b, c and d. The two parts have no common bits, because b & c needs equal
        // bits and b ^ c different ones, so the sum equals an OR.
        for (int t = 40; t < 60; t++) step((b & c) + (d & (b ^ c)), 0x8F1BBCDC, t);
#pragma GCC unroll 20
        for (int t = 60; t < 80; t++) step(b ^ c ^ d, 0xCA62C1D6, t);
        state[0] += a;
        state[1] += b;
        state[2] += c;
        state[3] += d;
        state[4] += e;
    }
}

#ifdef HAVE_SHA_INSTRUCTIONS
// Four steps per instruction. `abcd` holds four words of the state, the first in the highest lane; the fifth comes out
// of the state before the last four steps (sha1nexte).
__attribute__((target("sha,sse4.1"))) void compress_sha(uint32_t state[5], const uint8_t* data, size_t blocks) {
    // Reverses all 16 bytes, which does two things at once: it turns the big-endian words into
    // host order and puts the first word into the highest lane, where the SHA instructions expect
    // it.
    const __m128i reverse = _mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f);
    __m128i abcd = _mm_shuffle_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(state)), 0x1B);
    // The lower lanes are zero so that adding w[0] in group 0 changes just the word of the first
    // step.
    __m128i e = _mm_set_epi32(static_cast<int>(state[4]), 0, 0, 0);
    for (; blocks > 0; blocks--, data += 64) {
        const __m128i abcd_before = abcd, e_before = e;
        __m128i w[4];
        for (int i = 0; i < 4; i++) {
            w[i] = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(data + 16 * i)), reverse);
        }
        // The fifth state word of a group is the first word from four steps earlier, rotated by
        // 30, so each group saves the state it began with here. Group 0 has no earlier group and
        // adds e itself. Group 15 makes the words for group 19, so the groups after it extend the
        // schedule no further.
        __m128i previous = abcd;
        // Steps 4 * group to 4 * group + 3, and the words for the group four later.
#define GROUP(group, function)                                                                                         \
    {                                                                                                                  \
        __m128i next_e = group == 0 ? _mm_add_epi32(e, w[0]) : _mm_sha1nexte_epu32(previous, w[group & 3]);            \
        previous = abcd;                                                                                               \
        abcd = _mm_sha1rnds4_epu32(abcd, next_e, function);                                                            \
        if (group < 16) {                                                                                              \
            __m128i mixed = _mm_sha1msg1_epu32(w[group & 3], w[(group + 1) & 3]);                                      \
            w[group & 3] = _mm_sha1msg2_epu32(_mm_xor_si128(mixed, w[(group + 2) & 3]), w[(group + 3) & 3]);           \
        }                                                                                                              \
    }
        // clang-format off
        GROUP(0, 0) GROUP(1, 0) GROUP(2, 0) GROUP(3, 0) GROUP(4, 0)
        GROUP(5, 1) GROUP(6, 1) GROUP(7, 1) GROUP(8, 1) GROUP(9, 1)
        GROUP(10, 2) GROUP(11, 2) GROUP(12, 2) GROUP(13, 2) GROUP(14, 2)
        GROUP(15, 3) GROUP(16, 3) GROUP(17, 3) GROUP(18, 3) GROUP(19, 3)
        e = _mm_sha1nexte_epu32(previous, e_before);
        // clang-format on
#undef GROUP
        abcd = _mm_add_epi32(abcd, abcd_before);
    }
    // The same lane reversal as at the load, back to state[0] in the lowest lane.
    _mm_storeu_si128(reinterpret_cast<__m128i*>(state), _mm_shuffle_epi32(abcd, 0x1B));
    state[4] = static_cast<uint32_t>(_mm_extract_epi32(e, 3));
}
#endif

Compress* choose() {
#ifdef HAVE_SHA_INSTRUCTIONS
    // Fills in the processor data that the checks read, in case this runs before the program's
    // constructors have done so.
    __builtin_cpu_init();
    if (__builtin_cpu_supports("sha") && __builtin_cpu_supports("sse4.1")) return compress_sha;
#endif
    return compress_plain;
}

void compress_blocks(uint32_t state[5], const uint8_t* data, size_t blocks) {
    // A local static is initialized once, even if several threads arrive together.
    static Compress* const compress = choose();
    if (blocks > 0) compress(state, data, blocks);
}

} // namespace

int SHA1Init(SHA1Context* context) {
    if (!context) return SHA1_NULL;
    *context = {};
    const uint32_t initial[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
    memcpy(context->Intermediate_Hash, initial, sizeof(initial));
    return SHA1_SUCCESS;
}

int SHA1Update(SHA1Context* context, const void* data, uint32_t count) {
    if (count == 0) return SHA1_SUCCESS;
    if (!context || !data) return SHA1_NULL;
    // This error also replaces the digest: a later SHA1Final returns it and writes nothing.
    if (context->Computed) return context->Corrupted = SHA1_STATE_ERROR;
    if (context->Corrupted) return context->Corrupted;

    uint64_t bits = uint64_t{context->Length_High} << 32 | context->Length_Low;
    // On overflow the wrapped sum stays in the local variable; the context keeps its old length
    // and the new data is dropped.
    if (__builtin_add_overflow(bits, uint64_t{count} << 3, &bits)) {
        context->Corrupted = SHA1_NULL; // shows from the next call on
        return SHA1_SUCCESS;
    }
    context->Length_Low = static_cast<uint32_t>(bits);
    context->Length_High = static_cast<uint32_t>(bits >> 32);

    const uint8_t* bytes = static_cast<const uint8_t*>(data);
    uint32_t used = static_cast<uint32_t>(context->Message_Block_Index);
    if (used != 0) {
        // With 60 bytes buffered and 10 fed, part is 4, the block is compressed, and the other 6
        // start the next one.
        uint32_t part = count < 64 - used ? count : 64 - used;
        memcpy(context->Message_Block + used, bytes, part);
        bytes += part;
        count -= part;
        used += part;
        if (used < 64) {
            context->Message_Block_Index = static_cast<int32_t>(used);
            return SHA1_SUCCESS;
        }
        compress_blocks(context->Intermediate_Hash, context->Message_Block, 1);
    }
    compress_blocks(context->Intermediate_Hash, bytes, count / 64);
    context->Message_Block_Index = static_cast<int32_t>(count % 64);
    memcpy(context->Message_Block, bytes + count / 64 * 64, count % 64);
    return SHA1_SUCCESS;
}

int SHA1Final(SHA1Context* context, uint8_t digest[SHA1_DIGEST_SIZE]) {
    if (!context || !digest) return SHA1_NULL;
    if (context->Corrupted) return context->Corrupted;
    // Padding is done once. Intermediate_Hash then holds the finished digest, so a repeated call
    // goes straight to writing it out.
    if (!context->Computed) {
        uint8_t* block = context->Message_Block;
        uint32_t used = static_cast<uint32_t>(context->Message_Block_Index);
        block[used++] = 0x80;
        if (used > 56) {
            memset(block + used, 0, 64 - used);
            compress_blocks(context->Intermediate_Hash, block, 1);
            used = 0;
        }
        memset(block + used, 0, 56 - used);
        // The high word of the length comes first, the reverse of MD5.
        store_word(block + 56, context->Length_High);
        store_word(block + 60, context->Length_Low);
        compress_blocks(context->Intermediate_Hash, block, 1);
        memset(block, 0, 64);
        context->Length_Low = context->Length_High = 0;
        context->Message_Block_Index = 0;
        context->Computed = 1;
    }
    for (int i = 0; i < 5; i++) {
        store_word(digest + 4 * i, context->Intermediate_Hash[i]);
    }
    return SHA1_SUCCESS;
}
