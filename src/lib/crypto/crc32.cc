// The checksum of volume blocks. With carry-less multiplication 64 bytes are folded into the following 64 at a time;
// what remains is 16 bytes with the same checksum, and these go through the tables like any other data.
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

// At least 64 bytes, a multiple of 16.
__attribute__((target("pclmul,sse4.1"))) uint32_t update_folding(uint32_t crc, const uint8_t* data, size_t length) {
    auto load = [](const uint8_t* at) __attribute__((target("pclmul,sse4.1"))) {
        return _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
    };
    const __m128i by_64 = _mm_set_epi64x(fold_factor(4 * 128 - 32), fold_factor(4 * 128 + 32));
    const __m128i by_16 = _mm_set_epi64x(fold_factor(128 - 32), fold_factor(128 + 32));

    __m128i a = _mm_xor_si128(load(data), _mm_cvtsi32_si128(static_cast<int>(crc)));
    __m128i b = load(data + 16), c = load(data + 32), d = load(data + 48);
    data += 64;
    length -= 64;
    for (; length >= 64; length -= 64, data += 64) {
        a = fold(a, by_64, load(data));
        b = fold(b, by_64, load(data + 16));
        c = fold(c, by_64, load(data + 32));
        d = fold(d, by_64, load(data + 48));
    }
    a = fold(fold(fold(a, by_16, b), by_16, c), by_16, d);
    for (; length >= 16; length -= 16, data += 16) {
        a = fold(a, by_16, load(data));
    }
    uint8_t rest[16];
    _mm_storeu_si128(reinterpret_cast<__m128i*>(rest), a);
    return update_plain(0, rest, sizeof(rest));
}

bool can_fold() {
    __builtin_cpu_init();
    return __builtin_cpu_supports("pclmul") && __builtin_cpu_supports("sse4.1");
}
#endif

} // namespace

uint32_t bcrc32(const uint8_t* data, int32_t length) {
    size_t left = length > 0 ? static_cast<size_t>(length) : 0;
    uint32_t crc = 0xFFFFFFFF;
#ifdef HAVE_CARRYLESS_MULTIPLY
    static const bool folding = can_fold();
    if (folding && left >= 64) {
        size_t folded = left / 16 * 16;
        crc = update_folding(crc, data, folded);
        data += folded;
        left -= folded;
    }
#endif
    return ~update_plain(crc, data, left);
}
