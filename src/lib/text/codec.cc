// Encoders of stored and exchanged data: base64, values at a byte cursor, zlib buffers.
#include "lib/text/codec.h"

#include <zlib.h>

#include <array>
#include <bit>
#include <cstring>

#include "lib/messages/report.h"

namespace {

constexpr char base64_digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr auto base64_map = [] {
    std::array<uint8_t, 256> map{};
    for (uint8_t i = 0; i < 64; i++) map[static_cast<uint8_t>(base64_digits[i])] = i;
    return map;
}();

// The cast matters where char is signed: a byte of 0x80 or more would otherwise index in front of
// the map.
inline uint32_t digit_value(char character) {
    return base64_map[static_cast<uint8_t>(character)];
}

} // namespace

void base64_init() {}

int to_base64(int64 value, char* text) {
    // Negating as unsigned also works for the lowest int64, whose magnitude, 2^63, has no signed
    // form.
    uint64 magnitude = value < 0 ? -static_cast<uint64>(value) : static_cast<uint64>(value);
    int length = value < 0 ? 1 : 0;
    if (value < 0) text[0] = '-';
    // The bit width, divided by six and rounded up: 64 needs 7 bits, (7 + 5) / 6 = 2 digits, "BA".
    // Zero has width 0 but still takes one digit.
    length += magnitude == 0 ? 1 : (std::bit_width(magnitude) + 5) / 6;
    text[length] = 0;
    char* digit = text + length;
    do {
        *--digit = base64_digits[magnitude & 63];
        magnitude >>= 6;
    } while (magnitude != 0);
    return length;
}

int from_base64(int64* value, const char* text) {
    const char* at = text;
    bool negative = *at == '-';
    if (negative) at++;
    uint64 magnitude = 0;
    for (; *at != 0 && *at != ' '; at++) {
        // Bits beyond 64 are shifted out at the top without an error, so an overlong number yields
        // only its lowest bits.
        magnitude = magnitude << 6 | digit_value(*at);
    }
    *value = static_cast<int64>(negative ? -magnitude : magnitude);
    return static_cast<int>(at - text);
}

int bin_to_base64(char* text, int size, const char* bytes, int length, int compatible) {
    int written = 0;
    auto write = [&](uint32_t digit) {
        // Once the room is used up, digits are dropped while the loop runs on; the last place
        // stays free for the NUL.
        if (written < size - 1) text[written++] = base64_digits[digit & 63];
    };
    uint32_t bits = 0;
    int count = 0; // bits that aren't written yet
    for (int i = 0; i < length;) {
        // A byte is loaded only when fewer than six bits wait, so at most 4 + 8 = 12 are pending.
        // Bits already written stay above them, and the mask in `write` hides them.
        if (count < 6) {
            // The older form extends the sign, which sets the bits that still wait in front of the byte.
            bits = bits << 8 | (compatible ? static_cast<uint32_t>(static_cast<uint8_t>(bytes[i]))
                                           : static_cast<uint32_t>(static_cast<int8_t>(bytes[i])));
            i++;
            count += 8;
        }
        write(bits >> (count - 6));
        count -= 6;
    }
    // After three bytes six bits wait, a whole digit, and the shift is 0. After the single byte
    // 0x4D the bits 01 wait: standard base64 shifts them to 16, giving "TQ"; the older form writes
    // 1, giving "TB".
    if (count > 0) {
        uint32_t rest = bits & ((1U << count) - 1);
        write(compatible ? rest << (6 - count) : rest);
    }
    if (size > 0) text[written] = 0;
    return written;
}

int base64_to_bin(char* bytes, int size, const char* text, int length) {
    if (length < 0) length = 0;
    // The room is judged by `length`, before the blank is looked for, so a text that ends early
    // still needs the room of its full length: 4 characters need 4 bytes.
    if (size < (length + 3) / 4 * 3 + 1) {
        if (size > 0) bytes[0] = 0;
        return 0;
    }
    int digits = 0;
    while (digits < length && text[digits] != ' ') digits++;

    int written = 0;
    for (int i = 0; i < digits; i += 4) {
        int group = digits - i < 4 ? digits - i : 4;
        uint32_t bits = 0;
        for (int k = 0; k < 4; k++) {
            bits = bits << 6 | (k < group ? digit_value(text[i + k]) : 0);
        }
        // A group of n digits holds n - 1 bytes: "TQ" gives the one byte 0x4D, and a single digit
        // left over gives none.
        for (int k = 1; k < group; k++) {
            bytes[written++] = static_cast<char>(bits >> (24 - 8 * k));
        }
    }
    bytes[written] = 0;
    return written;
}

// --- Values at a cursor ---------------------------------------------------------------------------------------------

namespace {

template<class Bits>
Bits big_endian(Bits bits) {
    if constexpr (std::endian::native == std::endian::big) return bits;
    if constexpr (sizeof(Bits) == 2) return __builtin_bswap16(bits);
    if constexpr (sizeof(Bits) == 4) return __builtin_bswap32(bits);
    if constexpr (sizeof(Bits) == 8) return __builtin_bswap64(bits);
}

template<class Bits, class Value>
void store(uint8_t** cursor, Value value) {
    // bit_cast compiles only if both types have the same size, so a wrong pairing in the functions
    // below can't get through the build.
    Bits bits = big_endian(std::bit_cast<Bits>(value));
    // The cursor may stand at any address; a direct write through a wider pointer would need an
    // aligned one.
    memcpy(*cursor, &bits, sizeof(bits));
    *cursor += sizeof(bits);
}

template<class Value, class Bits>
Value load(uint8_t** cursor) {
    Bits bits;
    memcpy(&bits, *cursor, sizeof(bits));
    *cursor += sizeof(bits);
    return std::bit_cast<Value>(big_endian(bits));
}

} // namespace

void serial_int16(uint8_t** cursor, int16_t value) {
    store<uint16_t>(cursor, value);
}
void serial_uint16(uint8_t** cursor, uint16_t value) {
    store<uint16_t>(cursor, value);
}
void serial_int32(uint8_t** cursor, int32_t value) {
    store<uint32_t>(cursor, value);
}
void serial_uint32(uint8_t** cursor, uint32_t value) {
    store<uint32_t>(cursor, value);
}
void serial_int64(uint8_t** cursor, int64 value) {
    store<uint64>(cursor, value);
}
void serial_uint64(uint8_t** cursor, uint64 value) {
    store<uint64>(cursor, value);
}
void serial_btime(uint8_t** cursor, btime_t value) {
    store<uint64>(cursor, value);
}
void serial_float64(uint8_t** cursor, double value) {
    // The bit pattern is stored, not a converted number: 1.0 becomes 3F F0 and six zero bytes.
    store<uint64>(cursor, value);
}

void serial_string(uint8_t** cursor, const char* text) {
    size_t size = strlen(text) + 1;
    memcpy(*cursor, text, size);
    *cursor += size;
}

int16_t unserial_int16(uint8_t** cursor) {
    return load<int16_t, uint16_t>(cursor);
}
uint16_t unserial_uint16(uint8_t** cursor) {
    return load<uint16_t, uint16_t>(cursor);
}
int32_t unserial_int32(uint8_t** cursor) {
    return load<int32_t, uint32_t>(cursor);
}
uint32_t unserial_uint32(uint8_t** cursor) {
    return load<uint32_t, uint32_t>(cursor);
}
uint64 unserial_uint64(uint8_t** cursor) {
    return load<uint64, uint64>(cursor);
}
btime_t unserial_btime(uint8_t** cursor) {
    return load<btime_t, uint64>(cursor);
}
double unserial_float64(uint8_t** cursor) {
    return load<double, uint64>(cursor);
}

void unserial_string(uint8_t** cursor, char* text, int maximum) {
    if (maximum <= 0) return;
    size_t length = strnlen(reinterpret_cast<const char*>(*cursor), static_cast<size_t>(maximum));
    // With `maximum` 4, "abc" is kept whole; of "abcdef" strnlen reports 4, and one is given up
    // for the NUL, leaving "abc".
    size_t kept = length < static_cast<size_t>(maximum) ? length : length - 1;
    memcpy(text, *cursor, kept);
    text[kept] = 0;
    *cursor += length + 1;
}

// --- zlib -----------------------------------------------------------------------------------------------------------

int Zdeflate(const char* input, int input_length, char* output, int& output_length) {
    // Zeroed, so that zlib finds null allocator pointers and uses its own allocation.
    z_stream stream{};
    int status = deflateInit(&stream, Z_BEST_COMPRESSION);
    if (status != Z_OK) {
        DMSG(200, "deflateInit error\n");
        return status;
    }
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(input));
    stream.avail_in = static_cast<uInt>(input_length);
    stream.next_out = reinterpret_cast<Bytef*>(output);
    stream.avail_out = static_cast<uInt>(output_length);
    DMSG(200, "In: %d bytes\n", input_length);
    // The whole input is present, and Z_FINISH asks for all output in this one call; if the room
    // runs out, the status isn't Z_STREAM_END.
    status = deflate(&stream, Z_FINISH);
    output_length = static_cast<int>(stream.total_out);
    deflateEnd(&stream);
    DMSG(200, "compressed=%d\n", output_length);
    return status;
}

int Zinflate(const char* input, int input_length, char* output, int& output_length) {
    z_stream stream{};
    int status = inflateInit(&stream);
    if (status != Z_OK) {
        DMSG(200, "inflateInit error\n");
        return status;
    }
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(input));
    stream.avail_in = static_cast<uInt>(input_length);
    stream.next_out = reinterpret_cast<Bytef*>(output);
    stream.avail_out = static_cast<uInt>(output_length);
    DMSG(200, "In len: %d bytes\n", input_length);
    // Anything but Z_STREAM_END means that the end of the stream wasn't reached, for instance
    // because the input was cut off or the room too small; `output_length` then counts what was
    // written.
    status = inflate(&stream, Z_FINISH);
    output_length = static_cast<int>(stream.total_out);
    inflateEnd(&stream);
    DMSG(200, "Uncompressed=%d\n", output_length);
    return status;
}
