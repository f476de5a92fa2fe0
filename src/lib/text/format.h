// The system's own formatter. Every message, protocol line, log line and catalog text goes through it, so its rules
// decide what peers and people read. They are not those of printf:
//
//   %d %i %u %o %x %X            a 32-bit integer (char, short, bool and enum too). So do "%hd" and "%ld": an 'l' alone
//                                changes nothing.
//   %lld %llu %llo %llx %llX     a 64-bit integer; 'q' and 'z' say the same as "ll" ("%zu" for a size_t)
//   %s                           a `const char*`; null prints "<NULL>"
//   %ls                          a `const wchar_t*`: the low byte of each character
//   %f %e %g                     a double, always in fixed-point form with at most nine fraction digits
//   %p                           a pointer, in hexadecimal digits without "0x"
//   %c %%                        one character, whatever the width
//
// Between '%' and the letter stand the usual flags (- + blank 0, and '#', which changes nothing), width and precision;
// '*' takes either from a 32-bit integer.
//
// A constant format is checked against its arguments when it is compiled; a mismatch is an error that names one of the
// functions of `format_error` below. A format that is only known at run time (a translated or configured text) is
// passed as runtime_format(text). A named constant format must be `constexpr`:
// `static constexpr char hello[] = "Hello %s\n"`.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <type_traits>

// Formats into `buffer`, writes at most `size` bytes (at least 1) and always terminates the text. Returns the number of
// characters, at most `size`. A result below `size` means that everything fitted; a result equal to it, that the text
// was cut to size - 1 characters. Allocates nothing, keeps no state.
int bvsnprintf(char* buffer, int32_t size, const char* format, va_list arguments);

// The same with variable arguments and without a check: only for the checked calls that stand on it.
int bsnprintf_unchecked(char* buffer, int32_t size, const char* format, ...);

// --- Checked formats ------------------------------------------------------------------------------------------------

namespace format_error {
// Never defined: the compiler names the one that it meets while it checks a constant format.
void too_few_arguments();
void too_many_arguments();
void wants_a_32_bit_integer();
void wants_a_64_bit_integer();
void wants_a_double();
void wants_a_text();
void wants_a_wide_text();
void wants_a_pointer();
void unknown_conversion();
} // namespace format_error

namespace format_check {

enum Kind : unsigned char { other, int32, int64, real, text, wide_text, pointer };

template<class T>
consteval Kind kind_of() {
    if constexpr (std::is_integral_v<T> || (std::is_enum_v<T> && std::is_convertible_v<T, int>)) {
        return sizeof(T) <= 4 ? int32 : sizeof(T) == 8 ? int64 : other;
    } else if constexpr (std::is_same_v<T, double> || std::is_same_v<T, float>) {
        return real;
    } else if constexpr (std::is_pointer_v<T>) {
        using Target = std::remove_cv_t<std::remove_pointer_t<T>>;
        if constexpr (std::is_same_v<Target, char> || std::is_same_v<Target, unsigned char>) {
            return text;
        } else {
            return std::is_same_v<Target, wchar_t> ? wide_text : pointer;
        }
    } else {
        return other;
    }
}

// Walks the format as bvsnprintf does. One plain function for all argument lists, so that a call site costs little.
constexpr void check(const char* f, const Kind* kinds, int count) {
    int next = 0;
    auto take = [&]() -> Kind {
        if (next == count) format_error::too_few_arguments();
        return kinds[next++];
    };
    auto number = [&] {
        if (*f == '*') {
            if (take() != int32) format_error::wants_a_32_bit_integer();
            f++;
        } else {
            while (*f >= '0' && *f <= '9') {
                f++;
            }
        }
    };
    while (*f) {
        if (*f++ != '%') continue;
        while (*f == '-' || *f == '+' || *f == ' ' || *f == '#' || *f == '0') {
            f++;
        }
        number();
        if (*f == '.') {
            f++;
            number();
        }
        bool wide = false;
        bool wide_string = false;
        if (*f == 'l') {
            f++;
            if (*f == 'l') {
                wide = true;
                f++;
            } else {
                wide_string = *f == 's';
            }
        } else if (*f == 'q' || *f == 'z') {
            wide = true;
            f++;
        } else if (*f == 'h' || *f == 'L') {
            f++;
        }
        switch (*f++) {
        case 'd':
        case 'i':
        case 'u':
        case 'o':
        case 'x':
        case 'X':
            if (wide && take() != int64) format_error::wants_a_64_bit_integer();
            if (!wide && take() != int32) format_error::wants_a_32_bit_integer();
            break;
        case 'c':
            if (take() != int32) format_error::wants_a_32_bit_integer();
            break;
        case 's':
            if (wide_string && take() != wide_text) format_error::wants_a_wide_text();
            if (!wide_string && take() != text) format_error::wants_a_text();
            break;
        case 'f':
        case 'e':
        case 'E':
        case 'g':
        case 'G':
            if (take() != real) format_error::wants_a_double();
            break;
        case 'p': {
            Kind kind = take();
            if (kind != pointer && kind != text && kind != wide_text) format_error::wants_a_pointer();
            break;
        }
        case '%': break;
        default: format_error::unknown_conversion();
        }
    }
    if (next != count) format_error::too_many_arguments();
}

template<class... A>
inline constexpr Kind kinds[sizeof...(A) + 1] = {kind_of<A>()..., other};

} // namespace format_check

// Marks a format that the compiler can't check. Its arguments must be what the text asks for: never pass text from
// outside here, pass it as an argument of "%s".
struct runtime_format {
    explicit constexpr runtime_format(const char* format) : text(format) {}
    const char* text;
};

// Parameter type of every call that takes a format: `template <class... A> f(checked_format<A...> format, A... args)`,
// with `format.text` and `args...` handed on to a function with variable arguments.
template<class... A>
struct basic_checked_format {
    consteval basic_checked_format(const char* format) : text(format) {
        format_check::check(format, format_check::kinds<A...>, sizeof...(A));
    }
    constexpr basic_checked_format(runtime_format format) : text(format.text) {}
    const char* text;
};
template<class... A>
using checked_format = basic_checked_format<std::type_identity_t<A>...>;

// bvsnprintf with a checked format.
template<class... A>
int bsnprintf(char* buffer, int32_t size, checked_format<A...> format, A... args) {
    return bsnprintf_unchecked(buffer, size, format.text, args...);
}
