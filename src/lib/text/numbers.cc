// Editing and parsing of numbers, sizes and durations, and the shape of names.
#include "lib/text/numbers.h"

#include <libintl.h>
#include <strings.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>

#include "lib/messages/report.h"
#include "lib/text/ascii.h"
#include "lib/text/scan.h"

namespace {

struct Unit {
    const char* keyword;
    int64 factor;
};

// Searched in this order for the first keyword that begins with what was written: 'm' alone reaches "months".
constexpr Unit duration_units[] = {
    {"n", 60},       {"seconds", 1},    {"months", 2592000},   {"minutes", 60},     {"mins", 60}, {"hours", 3600},
    {"days", 86400}, {"weeks", 604800}, {"quarters", 7862400}, {"years", 31536000}, {nullptr, 0},
};

// "*" is what a number without a unit takes.
constexpr Unit size_units[] = {
    {"*", 1},        {"k", 1024},       {"kb", 1000},       {"m", 1048576},
    {"mb", 1000000}, {"g", 1073741824}, {"gb", 1000000000}, {nullptr, 0},
};
constexpr Unit speed_units[] = {
    {"*", 1}, {"k/s", 1024}, {"kb/s", 1000}, {"m/s", 1048576}, {"mb/s", 1000000}, {nullptr, 0},
};

const Unit* find_unit(const Unit* units, const char* written) {
    for (const Unit* unit = units; unit->keyword; unit++) {
        if (strncasecmp(unit->keyword, written, strlen(written)) == 0) return unit;
    }
    return nullptr;
}

// Copies text[begin, end) into `target`, as much as fits.
void copy_part(char* target, int size, const char* text, int begin, int end) {
    int length = std::min(end - begin, size - 1);
    memcpy(target, text + begin, length);
    target[length] = 0;
}

// Takes one number and its unit from the front of the text and moves the rest there. False when there is no number.
bool get_modifier(char* text, char* number, int number_size, char* modifier, int modifier_size) {
    strip_trailing_junk(text);
    int number_begin = 0;
    while (is_space(text[number_begin])) {
        number_begin++;
    }
    int number_end = number_begin;
    while (is_digit(text[number_end]) || text[number_end] == '.') {
        number_end++;
    }
    int modifier_begin = number_end;
    while (is_space(text[modifier_begin])) {
        modifier_begin++;
    }
    int modifier_end = modifier_begin;
    while (is_letter(text[modifier_end])) {
        modifier_end++;
    }
    DMSG(900, "str=%s: num_beg=%d num_end=%d mod_beg=%d mod_end=%d\n", text, number_begin, number_end, modifier_begin,
         modifier_end);
    copy_part(number, number_size, text, number_begin, number_end);
    copy_part(modifier, modifier_size, text, modifier_begin, modifier_end);
    if (!is_a_number(number)) return false;
    memmove(text, text + modifier_end, strlen(text + modifier_end) + 1);
    DMSG(900, "num=%s mod=%s\n", number, modifier);
    return true;
}

// Takes one number with its unit from the text and returns what it stands for, or -1.
double next_amount(char* text, const Unit* units, const Unit* without_unit) {
    char number[50];
    char modifier[20];
    if (!get_modifier(text, number, sizeof(number), modifier, sizeof(modifier))) return -1;
    const Unit* unit = *modifier ? find_unit(units, modifier) : without_unit;
    if (!unit) return -1;
    DMSG(900, "str=%s: mult=%d\n", text, static_cast<int32_t>(unit->factor));
    double value; // from_chars, since strtod wants the decimal comma of some locales
    if (std::from_chars(number, number + strlen(number), value).ec != std::errc()) return -1;
    return value * static_cast<double>(unit->factor);
}

bool strunit_to_uint64(char* text, uint64* result, const Unit* units) {
    double amount = next_amount(text, units, units);
    if (amount < 0 || amount >= 18446744073709551616.0) return false;
    // "1_000_000" would else be one byte.
    if (*text && !(units == speed_units && strncasecmp(text, "/s", 2) == 0)) return false;
    *result = static_cast<uint64>(amount);
    return true;
}

} // namespace

// --- Numbers into texts ---------------------------------------------------------------------------------------------

char* edit_uint64(uint64 value, char* buffer) {
    *std::to_chars(buffer, buffer + 26, value).ptr = 0;
    return buffer;
}

char* edit_int64(int64 value, char* buffer) {
    *std::to_chars(buffer, buffer + 26, value).ptr = 0;
    return buffer;
}

char* add_commas(char* text, char* buffer) {
    size_t length = strlen(text);
    if (text != buffer) memcpy(buffer, text, length + 1);
    size_t first = *buffer == '-' ? 1 : 0;
    if (length <= first) return buffer;
    size_t commas = (length - first - 1) / 3;
    char* from = buffer + length;
    char* to = from + commas;
    *to = 0;
    for (int digits = 0; to != from; digits++) {
        if (digits == 3) {
            *--to = ',';
            digits = 0;
        }
        *--to = *--from;
    }
    return buffer;
}

char* edit_uint64_with_commas(uint64 value, char* buffer) {
    return add_commas(edit_uint64(value, buffer), buffer);
}
char* edit_int64_with_commas(int64 value, char* buffer) {
    return add_commas(edit_int64(value, buffer), buffer);
}

EditedNumber commas(uint64 value) {
    EditedNumber number;
    edit_uint64_with_commas(value, number.text);
    return number;
}

char* edit_uint64_with_suffix(uint64 value, char* buffer) {
    static constexpr const char* suffixes[] = {"", "K", "M", "G", "T", "P", "E"};
    char number[EDIT_BUFFER_SIZE];
    edit_uint64_with_commas(value, number);
    int thousands = static_cast<int>(std::count(number, number + strlen(number), ','));
    if (char* comma = strchr(number, ',')) {
        *comma = '.';
        number[5] = 0;
        if (char* second = strchr(number, ',')) *second = 0;
    }
    bsnprintf(buffer, 27, "%s %s", static_cast<const char*>(number), suffixes[thousands]);
    return buffer;
}

char* edit_uint64_with_suffix_ex(uint64 value, char* buffer) {
    static constexpr const char* units[] = {"B", "KB", "MB", "GB", "TB", "PB", "EB", "Z", "Y", "FIX ME"};
    // Make the decimal groups say what the binary ones hold.
    uint64 decimal = 1'000'000'000'000;
    for (int shift = 40; shift > 0; shift -= 10, decimal /= 1000) {
        if (value >> shift) {
            value = (value >> shift) * decimal + (value & ((uint64{1} << shift) - 1));
            break;
        }
    }
    char digits[EDIT_BUFFER_SIZE];
    edit_uint64_with_commas(value, digits);
    int groups = 0;
    for (char* comma = strchr(digits, ','); comma; comma = strchr(comma + 1, ',')) {
        groups++;
    }
    if (char* point = strchr(digits, ',')) {
        *point = '.';
        digits[strcspn(digits, ",")] = 0;
        digits[5] = 0;
    }
    sprintf(buffer, "%s %s", digits, units[groups]);
    return buffer;
}

char* edit_utime(utime_t seconds, char* buffer, int size) {
    static constexpr Unit words[] = {
        {"year", 31536000}, {"month", 2592000}, {"day", 86400}, {"hour", 3600}, {"min", 60},
    };
    int length = 0;
    *buffer = 0;
    for (const Unit& unit : words) {
        int64 count = seconds / unit.factor;
        if (count != 0 && length < size) {
            seconds -= count * unit.factor;
            length +=
                bsnprintf(buffer + length, size - length, "%lld %s%s ", count, unit.keyword, count > 1 ? "s" : "");
        }
    }
    if (length == 0 && seconds == 0) {
        bsnprintf(buffer, size, "0 secs");
    } else if (seconds != 0 && length < size) {
        bsnprintf(buffer + length, size - length, "%lld sec%s", seconds, seconds > 1 ? "s" : "");
    }
    return buffer;
}

// --- Texts into numbers ---------------------------------------------------------------------------------------------

uint64 str_to_uint64(const char* text) {
    if (!text) return 0;
    while (is_space(*text)) {
        text++;
    }
    if (*text == '+') text++;
    uint64 value = 0;
    for (; is_digit(*text); text++) {
        value = value * 10 + static_cast<uint64>(*text - '0');
    }
    return value;
}

int64 str_to_int64(const char* text) {
    if (!text) return 0;
    while (is_space(*text)) {
        text++;
    }
    bool negative = *text == '-';
    if (negative || *text == '+') text++;
    uint64 value = str_to_uint64(text);
    return static_cast<int64>(negative ? 0 - value : value);
}

bool duration_to_utime(char* text, utime_t* result) {
    static constexpr Unit seconds = {"seconds", 1};
    double total = 0;
    while (*text) {
        double amount = next_amount(text, duration_units, &seconds);
        if (amount < 0) return false;
        total += amount;
    }
    if (total >= 9223372036854775808.0) return false;
    *result = static_cast<utime_t>(total);
    return true;
}

bool size_to_uint64(char* text, int, uint64* result) {
    return strunit_to_uint64(text, result, size_units);
}
bool speed_to_uint64(char* text, int, uint64* result) {
    return strunit_to_uint64(text, result, speed_units);
}

// --- Tests ----------------------------------------------------------------------------------------------------------

bool is_a_number(const char* text) {
    if (!text) return false;
    auto skip_digits = [&] {
        const char* start = text;
        while (is_digit(*text)) {
            text++;
        }
        return text != start;
    };
    auto skip_sign = [&] {
        if (*text == '+' || *text == '-') text++;
    };
    skip_sign();
    if (!skip_digits()) return false;
    if (*text == '.') {
        text++;
        skip_digits();
    }
    if (*text == 'e' || *text == 'E') {
        text++;
        skip_sign();
        if (!skip_digits()) return false;
    }
    return *text == 0;
}

bool is_a_number_list(const char* text) {
    if (!text || !is_digit(*text)) return false;
    for (; *text; text++) {
        bool second_comma = *text == ',' && text[1] == ',';
        if ((!is_digit(*text) && *text != ',') || second_comma) return false;
    }
    return true;
}

bool is_an_integer(const char* text) {
    return text && *text && text[strspn(text, "0123456789")] == 0;
}

bool is_name_valid(const char* name, POOLMEM** message) {
    auto refuse = [&](const char* reason) {
        if (message) Mmsg(message, runtime_format(gettext(reason)));
        return false;
    };
    if (!name) return refuse("Empty name not allowed.\n");
    for (const char* p = name; *p; p++) {
        if (!is_letter(*p) && !is_digit(*p) && !strchr(":.-_ ", *p)) {
            if (message) Mmsg(message, runtime_format(gettext("Illegal character \"%c\" in name.\n")), *p);
            return false;
        }
    }
    size_t length = strlen(name);
    if (length >= static_cast<size_t>(MAX_NAME_LENGTH)) return refuse("Name too long.\n");
    if (length == 0) return refuse("Volume name must be at least one character long.\n");
    return true;
}
