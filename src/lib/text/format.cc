// The formatter itself: one pass over the format, and one function for each kind of conversion. It stands below every
// other module, so it allocates nothing and reports nothing.
#include "lib/text/format.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "lib/core/types.h"

namespace {

// A precision of -1 stands for none. A dot without digits leaves it at -1 but sets
// `precision_given`, which the text functions take as 0 characters.
struct Conversion {
    bool left = false;  // '-'
    bool plus = false;  // '+'
    bool blank = false; // ' '
    bool zero = false;  // '0'
    bool precision_given = false;
    int width = 0;
    int precision = -1;
};

// Stores `count` times `c`, as far as the buffer reaches. All functions here take the buffer, the position and the
// size, and return the new position, which never passes the size.
int32_t put_fill(char* buffer, int32_t pos, int32_t size, char c, int64 count) {
    // A negative count stores nothing, so callers may pass width minus length unchecked. It is 64
    // bits wide because that difference may not fit an int.
    int32_t room = static_cast<int32_t>(std::clamp<int64>(count, 0, size - pos));
    memset(buffer + pos, c, room);
    return pos + room;
}

int32_t put_bytes(char* buffer, int32_t pos, int32_t size, const char* bytes, size_t count) {
    // Relies on pos never passing size: a negative difference would become a huge size_t here.
    size_t room = std::min(count, static_cast<size_t>(size - pos));
    memcpy(buffer + pos, bytes, room);
    return pos + static_cast<int32_t>(room);
}

int32_t put_char(char* buffer, int32_t pos, int32_t size, char c) {
    if (pos < size) buffer[pos++] = c;
    return pos;
}

// `sign` is 0 for none. Zero padding wins over left-justify and over a given precision.
int32_t fmtint(char* buffer, int32_t pos, int32_t size, uint64 magnitude, char sign, int base, bool upper,
               const Conversion& c) {
    // Enough for 64 bits in the smallest base in use, octal, which takes 22 digits.
    char digits[25];
    int count = static_cast<int>(std::to_chars(digits, digits + sizeof(digits), magnitude, base).ptr - digits);
    if (upper) {
        std::transform(digits, digits + count, digits, [](char d) { return d >= 'a' ? static_cast<char>(d - 32) : d; });
    }
    // For "%8.4d" and -42 there are 2 digits, so 2 zeros and 8 - 4 - 1 = 3 blanks, which gives "
    // -0042".
    int64 zeros = std::max<int64>(0, int64{c.precision} - count);
    int64 blanks = std::max<int64>(0, int64{c.width} - std::max<int64>(c.precision, count) - (sign ? 1 : 0));
    // The blanks turn into zeros, which go behind the sign: "%05d" makes "-0042" of -42.
    if (c.zero) {
        zeros = std::max(zeros, blanks);
        blanks = 0;
    }
    if (!c.left) pos = put_fill(buffer, pos, size, ' ', blanks);
    if (sign) pos = put_char(buffer, pos, size, sign);
    pos = put_fill(buffer, pos, size, '0', zeros);
    pos = put_bytes(buffer, pos, size, digits, count);
    if (c.left) pos = put_fill(buffer, pos, size, ' ', blanks);
    return pos;
}

// A plus flag wins over a blank. Only signed conversions ask for this; the unsigned ones pass 0.
char sign_of(bool negative, const Conversion& c) {
    return negative ? '-' : c.plus ? '+' : c.blank ? ' ' : 0;
}

// With a precision, no byte behind it is read: the text may be unterminated.
int32_t fmtstr(char* buffer, int32_t pos, int32_t size, const char* value, const Conversion& c) {
    if (!value) value = "<NULL>";
    // The precision can be negative here, from a lone dot or from a '*' argument, and would become
    // a huge limit for strnlen.
    size_t length = c.precision_given ? strnlen(value, std::max(c.precision, 0)) : strlen(value);
    int64 blanks = c.width - static_cast<int64>(length);
    if (!c.left) pos = put_fill(buffer, pos, size, ' ', blanks);
    pos = put_bytes(buffer, pos, size, value, length);
    if (c.left) pos = put_fill(buffer, pos, size, ' ', blanks);
    return pos;
}

int32_t fmtwstr(char* buffer, int32_t pos, int32_t size, const wchar_t* value, const Conversion& c) {
    if (!value) value = L"<NULL>";
    int64 length = 0;
    // The precision is tested first, so that no character behind it is read.
    while ((!c.precision_given || length < c.precision) && value[length]) {
        length++;
    }
    if (!c.left) pos = put_fill(buffer, pos, size, ' ', c.width - length);
    for (int64 i = 0; i < length && pos < size; i++) {
        buffer[pos++] = static_cast<char>(value[i]);
    }
    if (c.left) pos = put_fill(buffer, pos, size, ' ', c.width - length);
    return pos;
}

int32_t fmtfp(char* buffer, int32_t pos, int32_t size, double value, const Conversion& c) {
    // At most 9 decimals: that keeps the digits within `fraction`, and the scaled fraction within
    // 64 bits.
    int precision = c.precision < 0 ? 6 : std::min(c.precision, 9);
    char sign = sign_of(value < 0, c);
    double magnitude = std::fabs(value);
    // The largest double has 309 digits before the point.
    char whole[311];
    char fraction[16];
    int whole_digits;
    if (!std::isfinite(magnitude)) {
        // With no decimals `fraction` is never read, which matters because it stays unset on this
        // path.
        precision = 0;
        whole_digits = 3;
        memcpy(whole, std::isnan(magnitude) ? "nan" : "inf", 3);
    } else if (magnitude >= 9223372036854775808.0) { // beyond 64 bits there is no fraction left
        auto end = std::to_chars(whole, whole + sizeof(whole), magnitude, std::chars_format::fixed, 0).ptr;
        whole_digits = static_cast<int>(end - whole);
        memset(fraction, '0', sizeof(fraction));
    } else {
        int64 integer = static_cast<int64>(magnitude);
        double power = 1;
        for (int i = 0; i < precision; i++) {
            power *= 10;
        }
        double scaled = power * (magnitude - static_cast<double>(integer));
        int64 part = static_cast<int64>(scaled);
        // Halves round away from zero, as the sign is kept apart. For "%.2f" and 3.999 the scaled
        // fraction 99.9 becomes 100, which carries into the integer and leaves "4.00".
        if (scaled - static_cast<double>(part) >= 0.5) part++;
        if (part >= static_cast<int64>(power)) {
            integer++;
            part -= static_cast<int64>(power);
        }
        whole_digits =
            static_cast<int>(std::to_chars(whole, whole + sizeof(whole), static_cast<uint64>(integer)).ptr - whole);
        // Filled from the back, so leading zeros survive: a part of 5 with three decimals gives
        // "005".
        for (int i = precision - 1; i >= 0; i--, part /= 10) {
            fraction[i] = static_cast<char>('0' + part % 10);
        }
    }

    int64 padding = int64{c.width} - whole_digits - precision - (precision > 0 ? 1 : 0) - (sign ? 1 : 0);
    // Left-justify wins over zero padding here, unlike in fmtint. Zeros go behind the sign, blanks
    // before it.
    bool zeros = c.zero && !c.left;
    if (!c.left && !zeros) pos = put_fill(buffer, pos, size, ' ', padding);
    if (sign) pos = put_char(buffer, pos, size, sign);
    if (zeros) pos = put_fill(buffer, pos, size, '0', padding);
    pos = put_bytes(buffer, pos, size, whole, whole_digits);
    if (precision > 0) {
        pos = put_char(buffer, pos, size, '.');
        pos = put_bytes(buffer, pos, size, fraction, precision);
    }
    if (c.left) pos = put_fill(buffer, pos, size, ' ', padding);
    return pos;
}

// Reads decimal digits at `f`; a number too large for an int stays at the largest.
int read_number(const char*& f) {
    // Without digits the result is 0 and f stays where it is, so a missing width means no padding.
    int64 number = 0;
    for (; *f >= '0' && *f <= '9'; f++) {
        number = std::min<int64>(number * 10 + (*f - '0'), INT32_MAX);
    }
    return static_cast<int>(number);
}

} // namespace

// The size must be at least 1, for the NUL. A result equal to the size means that the text was
// cut: "abcdef" in 4 bytes leaves "abc" and returns 4.
int bvsnprintf(char* buffer, int32_t size, const char* format, va_list arguments) {
    int32_t pos = 0;
    const char* f = format;
    while (*f && pos < size) {
        if (*f != '%') {
            buffer[pos++] = *f++;
            continue;
        }
        f++;

        Conversion c;
        // Flags may come in any order and repeat; '#' is accepted without effect. A leading 0 is
        // taken here, so a width never starts with one.
        for (;; f++) {
            if (*f == '-') {
                c.left = true;
            } else if (*f == '+') {
                c.plus = true;
            } else if (*f == ' ') {
                c.blank = true;
            } else if (*f == '0') {
                c.zero = true;
            } else if (*f != '#') {
                break;
            }
        }
        // Arguments are taken in the order of the format: width, precision, then the value.
        if (*f == '*') {
            c.width = va_arg(arguments, int);
            f++;
        } else {
            c.width = read_number(f);
        }
        if (*f == '.') {
            f++;
            c.precision_given = true;
            if (*f == '*') {
                c.precision = va_arg(arguments, int);
                f++;
            } else if (*f >= '0' && *f <= '9') {
                c.precision = read_number(f);
            }
        }
        // The type given to va_arg must be the one that was passed. Integers are read as 64 bits
        // after ll, q or z, and as 32 bits otherwise.
        bool wide = false;      // a 64-bit integer
        bool wide_text = false; // "%ls"
        if (*f == 'l') {
            f++;
            if (*f == 'l') {
                wide = true;
                f++;
            } else {
                // The 's' is only looked at, since it is still to be read as the conversion.
                wide_text = *f == 's';
            }
        } else if (*f == 'q' || *f == 'z') {
            wide = true;
            f++;
        } else if (*f == 'h' || *f == 'L') {
            f++;
        }
        // The format ends inside a conversion: nothing is printed for it, and f must not move past
        // the NUL.
        if (!*f) break;

        char conversion = *f++;
        switch (conversion) {
        case 'd':
        case 'i': {
            int64 value = wide ? va_arg(arguments, int64) : va_arg(arguments, int);
            // Negated as unsigned, because the smallest int64 has no positive counterpart in its
            // own type.
            uint64 magnitude = value < 0 ? 0 - static_cast<uint64>(value) : static_cast<uint64>(value);
            pos = fmtint(buffer, pos, size, magnitude, sign_of(value < 0, c), 10, false, c);
            break;
        }
        case 'u':
        case 'o':
        case 'x':
        case 'X': {
            uint64 value = wide ? va_arg(arguments, uint64) : va_arg(arguments, unsigned int);
            int base = conversion == 'u' ? 10 : conversion == 'o' ? 8 : 16;
            pos = fmtint(buffer, pos, size, value, 0, base, conversion == 'X', c);
            break;
        }
        case 'p':
            pos = fmtint(buffer, pos, size, reinterpret_cast<uintptr_t>(va_arg(arguments, void*)), 0, 16, false, c);
            break;
        case 'c': pos = put_char(buffer, pos, size, static_cast<char>(va_arg(arguments, int))); break;
        case 's':
            pos = wide_text ? fmtwstr(buffer, pos, size, va_arg(arguments, const wchar_t*), c)
                            : fmtstr(buffer, pos, size, va_arg(arguments, const char*), c);
            break;
        // All five letters give the same fixed notation, never an exponent.
        case 'f':
        case 'e':
        case 'E':
        case 'g':
        case 'G': pos = fmtfp(buffer, pos, size, va_arg(arguments, double), c); break;
        case '%': pos = put_char(buffer, pos, size, '%'); break;
        case 'w': // takes the next character with it
            if (*f) f++;
            break;
        // An unknown letter prints nothing and takes no argument.
        default: break;
        }
    }
    // When the buffer is full, the NUL replaces the last character stored.
    buffer[std::min(pos, size - 1)] = 0;
    return pos;
}

// The arguments must match the format in number and type, since nothing here can detect a
// difference.
int bsnprintf_unchecked(char* buffer, int32_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    int length = bvsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}
