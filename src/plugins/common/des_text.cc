// The cipher in which the stores of targets are kept.
#include "plugins/common/des_text.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <vector>

namespace {

// Tables of the standard: bits are counted from 1.
constexpr uint8_t IP[] = {58, 50, 42, 34, 26, 18, 10, 2,  60, 52, 44, 36, 28, 20, 12, 4,  62, 54, 46, 38, 30, 22,
                          14, 6,  64, 56, 48, 40, 32, 24, 16, 8,  57, 49, 41, 33, 25, 17, 9,  1,  59, 51, 43, 35,
                          27, 19, 11, 3,  61, 53, 45, 37, 29, 21, 13, 5,  63, 55, 47, 39, 31, 23, 15, 7};
constexpr uint8_t IP_INVERSE[] = {40, 8, 48, 16, 56, 24, 64, 32, 39, 7, 47, 15, 55, 23, 63, 31,
                                  38, 6, 46, 14, 54, 22, 62, 30, 37, 5, 45, 13, 53, 21, 61, 29,
                                  36, 4, 44, 12, 52, 20, 60, 28, 35, 3, 43, 11, 51, 19, 59, 27,
                                  34, 2, 42, 10, 50, 18, 58, 26, 33, 1, 41, 9,  49, 17, 57, 25};
constexpr uint8_t E[] = {32, 1,  2,  3,  4,  5,  4,  5,  6,  7,  8,  9,  8,  9,  10, 11, 12, 13, 12, 13, 14, 15, 16, 17,
                         16, 17, 18, 19, 20, 21, 20, 21, 22, 23, 24, 25, 24, 25, 26, 27, 28, 29, 28, 29, 30, 31, 32, 1};
constexpr uint8_t P[] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
                         2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25};
constexpr uint8_t PC_1[] = {57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18, 10, 2,  59, 51, 43,
                            35, 27, 19, 11, 3,  60, 52, 44, 36, 63, 55, 47, 39, 31, 23, 15, 7,  62, 54,
                            46, 38, 30, 22, 14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};
constexpr uint8_t PC_2[] = {14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,
                            26, 8,  16, 7,  27, 20, 13, 2,  41, 52, 31, 37, 47, 55, 30, 40,
                            51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};
constexpr uint8_t S[8][64] = {
    {14, 4,  13, 1, 2,  15, 11, 8, 3, 10, 6, 12, 5,  9,  0,  7,  0,  15, 7,  4,  14, 2,
     13, 1,  10, 6, 12, 11, 9,  5, 3, 8,  4, 1,  14, 8,  13, 6,  2,  11, 15, 12, 9,  7,
     3,  10, 5,  0, 15, 12, 8,  2, 4, 9,  1, 7,  5,  11, 3,  14, 10, 0,  6,  13},
    {15, 1,  8, 14, 6,  11, 3,  4, 9, 7, 2,  13, 12, 0, 5, 10, 3,  13, 4,  7, 15, 2,  8, 14, 12, 0, 1, 10, 6, 9, 11, 5,
     0,  14, 7, 11, 10, 4,  13, 1, 5, 8, 12, 6,  9,  3, 2, 15, 13, 8,  10, 1, 3,  15, 4, 2,  11, 6, 7, 12, 0, 5, 14, 9},
    {10, 0,  9,  14, 6, 3,  15, 5,  1,  13, 12, 7, 11, 4,  2,  8,  13, 7, 0,  9, 3, 4,
     6,  10, 2,  8,  5, 14, 12, 11, 15, 1,  13, 6, 4,  9,  8,  15, 3,  0, 11, 1, 2, 12,
     5,  10, 14, 7,  1, 10, 13, 0,  6,  9,  8,  7, 4,  15, 14, 3,  11, 5, 2,  12},
    {7, 13, 14, 3, 0, 6,  9, 10, 1,  2, 8,  5, 11, 12, 4,  15, 13, 8,  11, 5, 6, 15,
     0, 3,  4,  7, 2, 12, 1, 10, 14, 9, 10, 6, 9,  0,  12, 11, 7,  13, 15, 1, 3, 14,
     5, 2,  8,  4, 3, 15, 0, 6,  10, 1, 13, 8, 9,  4,  5,  11, 12, 7,  2,  14},
    {2,  12, 4, 1,  7,  10, 11, 6, 8, 5,  3, 15, 13, 0,  14, 9,  14, 11, 2,  12, 4,  7,
     13, 1,  5, 0,  15, 10, 3,  9, 8, 6,  4, 2,  1,  11, 10, 13, 7,  8,  15, 9,  12, 5,
     6,  3,  0, 14, 11, 8,  12, 7, 1, 14, 2, 13, 6,  15, 0,  9,  10, 4,  5,  3},
    {12, 1,  10, 15, 9,  2,  6, 8,  0, 13, 3,  4,  14, 7,  5, 11, 10, 15, 4, 2, 7, 12,
     9,  5,  6,  1,  13, 14, 0, 11, 3, 8,  9,  14, 15, 5,  2, 8,  12, 3,  7, 0, 4, 10,
     1,  13, 11, 6,  4,  3,  2, 12, 9, 5,  15, 10, 11, 14, 1, 7,  6,  0,  8, 13},
    {4, 11, 2,  14, 15, 0, 8, 13, 3,  12, 9, 7, 5, 10, 6, 1, 13, 0,  11, 7, 4, 9, 1,  10, 14, 3, 5, 12, 2,  15, 8, 6,
     1, 4,  11, 13, 12, 3, 7, 14, 10, 15, 6, 8, 0, 5,  9, 2, 6,  11, 13, 8, 1, 4, 10, 7,  9,  5, 0, 15, 14, 2,  3, 12},
    {13, 2, 8, 4, 6,  15, 11, 1, 10, 9,  3,  14, 5, 0, 12, 7, 1, 15, 13, 8, 10, 3, 7,  4,  12, 5, 6, 11, 0, 14, 9, 2, 7,
     11, 4, 1, 9, 12, 14, 2,  0, 6,  10, 13, 15, 3, 5, 8,  2, 1, 14, 7,  4, 10, 8, 13, 15, 12, 9, 0, 3,  5, 6,  11}};
constexpr int SHIFTS[] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};

template<size_t N>
using Bits = std::array<uint8_t, N>; // one bit in each byte

template<size_t N, size_t M>
Bits<N> pick(const Bits<M>& bits, const uint8_t (&table)[N]) {
    Bits<N> result;
    for (size_t i = 0; i < N; i++) result[i] = bits[table[i] - 1];
    return result;
}

Bits<64> to_bits(const uint8_t* bytes) {
    Bits<64> bits;
    for (size_t i = 0; i < 64; i++) bits[i] = bytes[i / 8] >> i % 8 & 1;
    return bits;
}

void to_bytes(const Bits<64>& bits, uint8_t* bytes) {
    memset(bytes, 0, 8);
    for (size_t i = 0; i < 64; i++) bytes[i / 8] |= static_cast<uint8_t>(bits[i] << i % 8);
}

using Half = Bits<32>;

class Schedule {
public:
    explicit Schedule(const uint8_t* key) {
        Bits<56> halves = pick(to_bits(key), PC_1);
        for (int round = 0; round < 16; round++) {
            std::rotate(halves.begin(), halves.begin() + SHIFTS[round], halves.begin() + 28);
            std::rotate(halves.begin() + 28, halves.begin() + 28 + SHIFTS[round], halves.end());
            keys_[round] = pick(halves, PC_2);
        }
    }

    void encipher(uint8_t* block) const {
        auto [left, right] = split(block);
        for (int round = 0; round < 16; round++) {
            mix(left, right, keys_[round]);
            std::swap(left, right);
        }
        join(left, right, block);
    }

    void decipher(uint8_t* block) const {
        auto [left, right] = split(block);
        for (int round = 15; round >= 0; round--) {
            std::swap(left, right);
            mix(left, right, keys_[round]);
        }
        join(left, right, block);
    }

private:
    static std::pair<Half, Half> split(const uint8_t* block) {
        Bits<64> bits = pick(to_bits(block), IP);
        std::pair<Half, Half> halves;
        std::copy_n(bits.begin(), 32, halves.first.begin());
        std::copy_n(bits.begin() + 32, 32, halves.second.begin());
        return halves;
    }

    static void join(const Half& left, const Half& right, uint8_t* block) {
        Bits<64> bits;
        std::copy(left.begin(), left.end(), bits.begin());
        std::copy(right.begin(), right.end(), bits.begin() + 32);
        to_bytes(pick(bits, IP_INVERSE), block);
    }

    // left ^= f(right, key)
    static void mix(Half& left, const Half& right, const Bits<48>& key) {
        Bits<48> wide = pick(right, E);
        for (size_t i = 0; i < 48; i++) wide[i] ^= key[i];
        Half boxes;
        for (size_t i = 0; i < 8; i++) {
            const uint8_t* b = &wide[6 * i];
            uint8_t value = S[i][(2 * b[0] + b[5]) * 16 + 8 * b[1] + 4 * b[2] + 2 * b[3] + b[4]];
            for (size_t bit = 0; bit < 4; bit++) boxes[4 * i + bit] = value >> bit & 1;
        }
        Half result = pick(boxes, P);
        for (size_t i = 0; i < 32; i++) left[i] ^= result[i];
    }

    Bits<48> keys_[16];
};

int digit(char ch) {
    if (ch >= '0' && ch <= '9') return ch - '0';
    if (ch >= 'a' && ch <= 'f') return ch - 'a' + 10;
    return ch >= 'A' && ch <= 'F' ? ch - 'A' + 10 : 0;
}

size_t whole_blocks(size_t length) {
    return (length + 7) / 8 * 8;
}

} // namespace

bool Des_Go(char* output, const char* input, long length, const char* key, int key_length, DesDirection direction) {
    if (!output || !input || !key || length <= 0 || key_length <= 0) return false;
    uint8_t both_keys[16] = {};
    memcpy(both_keys, key, static_cast<size_t>(std::min(key_length, 16)));
    const Schedule first(both_keys), second(both_keys + 8);
    const bool triple = key_length >= 9;
    std::vector<uint8_t> blocks(whole_blocks(static_cast<size_t>(length)));
    memcpy(blocks.data(), input, static_cast<size_t>(length));
    for (size_t at = 0; at < blocks.size(); at += 8) {
        uint8_t* block = &blocks[at];
        if (direction == ENCRYPT) {
            first.encipher(block);
            if (!triple) continue;
            second.decipher(block);
            first.encipher(block);
        } else {
            first.decipher(block);
            if (!triple) continue;
            second.encipher(block);
            first.decipher(block);
        }
    }
    memcpy(output, blocks.data(), blocks.size());
    return true;
}

const char* GetDESKey(const char* text, int length) {
    static constexpr const char* KEYS[] = {"birch_41", "cedar_07", "hazel_93", "larch_26", "maple_58",
                                           "olive_12", "poplar_6", "rowan_84", "walnut_3", "willow_9"};
    uint32_t sum = 0;
    for (int i = 0; i < length; i++) sum += static_cast<uint32_t>(static_cast<signed char>(text[i]));
    return KEYS[sum % std::size(KEYS)];
}

std::string EncodeCustomHexTextDES(const char* text, int length, const char* key, int key_length) {
    if (length <= 0) return "";
    std::vector<char> cipher(whole_blocks(static_cast<size_t>(length)));
    if (!Des_Go(cipher.data(), text, length, key, key_length, ENCRYPT)) return "";
    std::string hex;
    for (char byte : cipher) {
        hex += "0123456789ABCDEF"[static_cast<uint8_t>(byte) >> 4];
        hex += "0123456789ABCDEF"[byte & 15];
    }
    return hex;
}

void DecodeCustomHexTextDES(char* output, int size, const char* hex, int length, const char* key, int key_length) {
    if (!hex || size < 8 || length < 2) return;
    size_t count = std::min(static_cast<size_t>(length) / 2, static_cast<size_t>(size) / 8 * 8);
    std::vector<char> cipher(count);
    for (size_t i = 0; i < count; i++) cipher[i] = static_cast<char>(digit(hex[2 * i]) << 4 | digit(hex[2 * i + 1]));
    Des_Go(output, cipher.data(), static_cast<long>(count), key, key_length, DECRYPT);
}
