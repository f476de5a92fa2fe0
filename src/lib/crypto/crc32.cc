// The checksum of volume blocks. With carry-less multiplication 64 bytes are folded into the following 64 at a time, or
// 256 into 256 where the processor has wide registers; what remains is 16 bytes with the same checksum, and these go
// through the tables like any other data.
#include <array>
#include <bit>
#include <cstring>

#include "lib/crypto/digest.h"

#if defined(__x86_64__) || defined(__i386__)
#include <immintrin.h>
#define HAVE_CARRYLESS_MULTIPLY 1
#endif

namespace {

constexpr uint32_t polynomial = 0xEDB88320; // reflected: the highest power is the lowest bit

constexpr uint32_t times_x(uint32_t value) {
    return value >> 1 ^ (value & 1 ? polynomial : 0);
}

// tables[k][n]: the register after the byte n and k zero bytes.
constexpr auto tables = [] {
    std::array<std::array<uint32_t, 256>, 8> t{};
    for (uint32_t n = 0; n < 256; n++) {
        uint32_t value = n;
        for (int bit = 0; bit < 8; bit++) value = times_x(value);
        t[0][n] = value;
    }
    for (size_t k = 1; k < t.size(); k++) {
        for (uint32_t n = 0; n < 256; n++) t[k][n] = t[k - 1][n] >> 8 ^ t[0][t[k - 1][n] & 0xFF];
    }
    return t;
}();

inline uint32_t load_word(const uint8_t* bytes) {
    uint32_t word;
    memcpy(&word, bytes, 4);
    return std::endian::native == std::endian::little ? word : __builtin_bswap32(word);
}

uint32_t update_plain(uint32_t crc, const uint8_t* data, size_t length) {
    for (; length >= 8; length -= 8, data += 8) {
        uint32_t low = load_word(data) ^ crc, high = load_word(data + 4);
        crc = tables[7][low & 0xFF] ^ tables[6][low >> 8 & 0xFF] ^ tables[5][low >> 16 & 0xFF] ^ tables[4][low >> 24] ^
              tables[3][high & 0xFF] ^ tables[2][high >> 8 & 0xFF] ^ tables[1][high >> 16 & 0xFF] ^
              tables[0][high >> 24];
    }
    for (; length > 0; length--) {
        crc = crc >> 8 ^ tables[0][(crc ^ *data++) & 0xFF];
    }
    return crc;
}

#ifdef HAVE_CARRYLESS_MULTIPLY
// x^power modulo the polynomial, shifted as the reflected product of two halves needs it.
constexpr long long fold_factor(int power) {
    uint32_t value = 0x80000000;
    for (int i = 0; i < power; i++) value = times_x(value);
    return static_cast<long long>(uint64_t{value} << 1);
}

// 16 bytes moved ahead by the distance that `factors` stand for, added to the data there.
__attribute__((target("pclmul,sse4.1"))) inline __m128i fold(__m128i bytes, __m128i factors, __m128i data) {
    __m128i low = _mm_clmulepi64_si128(bytes, factors, 0x00);
    __m128i high = _mm_clmulepi64_si128(bytes, factors, 0x11);
    return _mm_xor_si128(_mm_xor_si128(low, high), data);
}

__attribute__((target("pclmul,sse4.1"))) inline __m128i load_16(const void* at) {
    return _mm_loadu_si128(static_cast<const __m128i*>(at));
}

// The factors that move 16 bytes ahead by that many, as often as they fit into a wide register.
struct Factors {
    alignas(64) long long words[8];
};
constexpr Factors factors_for(int bytes) {
    const long long low = fold_factor(bytes * 8 + 32), high = fold_factor(bytes * 8 - 32);
    return {{low, high, low, high, low, high, low, high}};
}
constexpr Factors by_16 = factors_for(16), by_64 = factors_for(64), by_256 = factors_for(256);

// The checksum of four times 16 bytes, each folded with all that stood before, and of the data behind them.
__attribute__((target("pclmul,sse4.1"))) uint32_t finish_folding(__m128i a, __m128i b, __m128i c, __m128i d,
                                                                 const uint8_t* data, size_t length) {
    const __m128i factors = load_16(by_16.words);
    a = fold(fold(fold(a, factors, b), factors, c), factors, d);
    for (; length >= 16; length -= 16, data += 16) a = fold(a, factors, load_16(data));
    uint8_t rest[16];
    _mm_storeu_si128(reinterpret_cast<__m128i*>(rest), a);
    return update_plain(0, rest, sizeof(rest));
}

// Both take at least what they fold at a time, and a multiple of 16 bytes.
__attribute__((target("pclmul,sse4.1"))) uint32_t update_folding(uint32_t crc, const uint8_t* data, size_t length) {
    const __m128i factors = load_16(by_64.words);
    __m128i a = _mm_xor_si128(load_16(data), _mm_cvtsi32_si128(static_cast<int>(crc)));
    __m128i b = load_16(data + 16), c = load_16(data + 32), d = load_16(data + 48);
    for (data += 64, length -= 64; length >= 64; length -= 64, data += 64) {
        a = fold(a, factors, load_16(data));
        b = fold(b, factors, load_16(data + 16));
        c = fold(c, factors, load_16(data + 32));
        d = fold(d, factors, load_16(data + 48));
    }
    return finish_folding(a, b, c, d, data, length);
}

#define WIDE_REGISTERS __attribute__((target("avx512f,vpclmulqdq,pclmul,sse4.1")))
constexpr size_t WIDE_STEP = 256;

WIDE_REGISTERS inline __m512i fold_wide(__m512i bytes, __m512i factors, __m512i data) {
    constexpr int EXCLUSIVE_OR = 0x96; // of all three
    return _mm512_ternarylogic_epi64(_mm512_clmulepi64_epi128(bytes, factors, 0x00),
                                     _mm512_clmulepi64_epi128(bytes, factors, 0x11), data, EXCLUSIVE_OR);
}

WIDE_REGISTERS uint32_t update_folding_wide(uint32_t crc, const uint8_t* data, size_t length) {
    const __m512i far = _mm512_load_si512(by_256.words), near = _mm512_load_si512(by_64.words);
    const __m512i start = _mm512_zextsi128_si512(_mm_cvtsi32_si128(static_cast<int>(crc)));
    __m512i a = _mm512_xor_si512(_mm512_loadu_si512(data), start), b = _mm512_loadu_si512(data + 64);
    __m512i c = _mm512_loadu_si512(data + 128), d = _mm512_loadu_si512(data + 192);
    for (data += WIDE_STEP, length -= WIDE_STEP; length >= WIDE_STEP; length -= WIDE_STEP, data += WIDE_STEP) {
        a = fold_wide(a, far, _mm512_loadu_si512(data));
        b = fold_wide(b, far, _mm512_loadu_si512(data + 64));
        c = fold_wide(c, far, _mm512_loadu_si512(data + 128));
        d = fold_wide(d, far, _mm512_loadu_si512(data + 192));
    }
    a = fold_wide(fold_wide(fold_wide(a, near, b), near, c), near, d);
    for (; length >= 64; length -= 64, data += 64) a = fold_wide(a, near, _mm512_loadu_si512(data));
    uint8_t folded[64];
    _mm512_storeu_si512(folded, a);
    return finish_folding(load_16(folded), load_16(folded + 16), load_16(folded + 32), load_16(folded + 48), data,
                          length);
}

using Update = uint32_t(uint32_t crc, const uint8_t* data, size_t length);

// What this processor can do. Null: neither.
Update* const folding = [] {
    __builtin_cpu_init();
    const bool can_fold = __builtin_cpu_supports("pclmul") && __builtin_cpu_supports("sse4.1");
    return can_fold ? update_folding : nullptr;
}();
Update* const wide_folding = [] {
    __builtin_cpu_init();
    const bool can_fold = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("vpclmulqdq");
    return can_fold ? update_folding_wide : folding;
}();
#endif

} // namespace

uint32_t bcrc32(const uint8_t* data, int32_t length) {
    size_t left = length > 0 ? static_cast<size_t>(length) : 0;
    uint32_t crc = 0xFFFFFFFF;
#ifdef HAVE_CARRYLESS_MULTIPLY
    if (folding && left >= 64) {
        const size_t folded = left / 16 * 16;
        crc = (left >= WIDE_STEP ? wide_folding : folding)(crc, data, folded);
        data += folded;
        left -= folded;
    }
#endif
    return ~update_plain(crc, data, left);
}
