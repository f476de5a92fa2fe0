// The operations of the template language: what may stand behind ':' in a reference.
#include <strings.h>

#include <climits>
#include <cstring>

#include "lib/text/bounded_pattern.h"
#include "lib/text/expand_parts.h"

// --- Arguments ------------------------------------------------------------------------------------------------------

// Text up to one of `stops` with the values of the references in it.
static int parse_with_variables(var_t* var, var_parse_st& ctx, const char* begin, const char* end,
                                std::string_view stops, std::string& text) {
    // Plain text and references alternate here, so the variable character is added to the stops:
    // parse_text halts at each reference and parse_variable takes it from there.
    std::string all_stops(stops);
    all_stops += var->syntax.var_char;
    const char* p = begin;
    for (;;) {
        int rc = parse_text(var, p, end, all_stops, text);
        if (rc < 0) return rc;
        p += rc;
        tokenbuf_t value;
        rc = parse_variable(var, ctx, p, end, value);
        if (rc < 0) return rc;
        // Nothing more is a reference, so p is at a stop or at the end. The stop is not counted:
        // the caller has to check for it and skip it.
        if (rc == 0) return static_cast<int>(p - begin);
        text += value.value_or("");
        p += rc;
    }
}

// A word ends at the next operation or at the end of the reference. The variable character is
// among them because the flags of a replacement are read with parse_text alone, which knows no
// references.
static std::string word_stops(const var_t* var) {
    return {var->syntax.var_char, var->syntax.close_char, ':'};
}

// Digits; returns their number.
static int parse_integer(const char* begin, const char* end, int& number) {
    // Without digits the number is 0 and so is the result, which op_offset uses for a missing
    // second number. The cap in each round keeps value within 64 bits however many digits follow.
    const char* p = begin;
    int64 value = 0;
    for (; p != end && *p >= '0' && *p <= '9'; p++) {
        value = value * 10 + (*p - '0');
        if (value > INT_MAX) value = INT_MAX;
    }
    number = static_cast<int>(value);
    return static_cast<int>(p - begin);
}

static std::string folded(std::string text, bool upper) {
    // Works on ASCII letters alone, whatever the locale. The two cases differ in one bit: 'a' is
    // 0x61 and 'A' is 0x41.
    for (char& c : text) {
        char first = upper ? 'a' : 'A';
        if (c >= first && c < first + 26) c ^= 0x20;
    }
    return text;
}

// --- Cutting and padding --------------------------------------------------------------------------------------------

static int cut(int start, char delimiter, int second, std::string& value) {
    // A missing second number arrives as 0 and keeps everything from start on. In "abcdef" both
    // 2,4 and 2-3 give "cde": the first names the last character, the second a count.
    int length = static_cast<int>(value.size());
    // A start equal to the length is allowed and gives an empty text.
    if (start > length) return VAR_ERR_OFFSET_OUT_OF_BOUNDS;
    size_t count = std::string::npos;
    if (second != 0 && delimiter == '-') {
        // Compared by subtraction, which can't go below 0 after the check above; start + second
        // could overflow, as both may be as large as INT_MAX.
        if (second > length - start) return VAR_ERR_RANGE_OUT_OF_BOUNDS;
        count = static_cast<size_t>(second);
    } else if (second != 0) {
        if (second < start) return VAR_ERR_OFFSET_LOGIC;
        if (second >= length) return VAR_ERR_RANGE_OUT_OF_BOUNDS;
        count = static_cast<size_t>(second - start + 1);
    }
    value = value.substr(static_cast<size_t>(start), count);
    return VAR_OK;
}

// The syntax is read and checked even for an undefined value, because the parser needs the length
// of the operation to go on behind it. The range is checked only against a value that exists.
static int op_offset(const char* begin, const char* end, tokenbuf_t& value) {
    const char* p = begin;
    int start;
    int digits = parse_integer(p, end, start);
    if (digits == 0) return VAR_ERR_MISSING_START_OFFSET;
    p += digits;
    if (p == end || (*p != ',' && *p != '-')) return VAR_ERR_INVALID_OFFSET_DELIMITER;
    char delimiter = *p++;
    int second;
    p += parse_integer(p, end, second);
    if (value) {
        if (int rc = cut(start, delimiter, second, *value); rc < 0) return rc;
    }
    return static_cast<int>(p - begin);
}

// Repeats the fill and cuts the last copy: "ab" for length 5 gives "ababa". The fill must not be
// empty, or the loop would never end; op_padding sees to that. The length is checked before memory
// is reserved for it.
static std::string filled(const std::string& fill, int length) {
    check_expanded(static_cast<size_t>(length));
    std::string text;
    text.reserve(static_cast<size_t>(length));
    while (text.size() < static_cast<size_t>(length)) {
        text.append(fill, 0, static_cast<size_t>(length) - text.size());
    }
    return text;
}

static int op_padding(var_t* var, var_parse_st& ctx, const char* begin, const char* end, tokenbuf_t& value) {
    const char* p = begin;
    if (p == end || *p++ != '/') return VAR_ERR_MALFORMATTED_PADDING;
    int width;
    int digits = parse_integer(p, end, width);
    if (digits == 0) return VAR_ERR_MISSING_PADDING_WIDTH;
    p += digits;
    if (p == end || *p++ != '/') return VAR_ERR_MALFORMATTED_PADDING;
    std::string fill;
    int rc = parse_with_variables(var, ctx, p, end, "/", fill);
    if (rc < 0) return rc;
    p += rc;
    if (p == end || *p++ != '/') return VAR_ERR_MALFORMATTED_PADDING;
    // strchr also finds the NUL that ends "lcr", so a NUL in the input has to be ruled out
    // separately.
    if (p == end || !strchr("lcr", *p) || !*p) return VAR_ERR_MALFORMATTED_PADDING;
    char side = *p++;

    if (value) {
        if (fill.empty()) return VAR_ERR_EMPTY_PADDING_FILL_STRING;
        // Zero or negative when the value already fills the width, and then no branch below
        // applies: padding never shortens. For 'c' an odd rest goes behind: 5 missing characters
        // become 2 before and 3 behind.
        int missing = width - static_cast<int>(value->size());
        if (missing > 0 && side == 'l') {
            *value += filled(fill, missing);
        } else if (missing > 0 && side == 'r') {
            *value = filled(fill, missing) + *value;
        } else if (missing / 2 > 0) {
            *value = filled(fill, missing / 2) + *value + filled(fill, missing - missing / 2);
        }
    }
    return static_cast<int>(p - begin);
}

// --- Search and replace ---------------------------------------------------------------------------------------------

namespace {

// Without `global` only the first match is replaced. `lines` matters to regular expressions alone.
struct ReplaceFlags {
    bool global = false, any_case = false, lines = false, plain = false;
};

} // namespace

static std::string replace_plain(const std::string& text, const std::string& search, const std::string& replacement,
                                 const ReplaceFlags& flags) {
    // Goes from left to right and never searches what it has inserted, so "aa" replaced by "b"
    // throughout "aaa" gives "ba". The search text must not be empty, since `at` advances by its
    // length; op_search_and_replace refuses that.
    std::string result;
    size_t at = 0;
    while (at + search.size() <= text.size()) {
        const char* here = text.c_str() + at;
        bool found = flags.any_case ? strncasecmp(here, search.c_str(), search.size()) == 0
                                    : memcmp(here, search.data(), search.size()) == 0;
        if (!found) {
            result += text[at++];
            continue;
        }
        result += replacement;
        check_expanded(result.size());
        at += search.size();
        if (!flags.global) break;
    }
    return result.append(text, at);
}

// Appends the replacement with the parts of this match.
static int parse_regex_replace(const char* text, const std::string& replacement, const regmatch_t* match,
                               std::string& result) {
    for (size_t i = 0; i < replacement.size(); i++) {
        if (replacement[i] != '\\') {
            result += replacement[i];
            continue;
        }
        if (++i == replacement.size()) return VAR_ERR_INVALID_ARGUMENT;
        char c = replacement[i];
        if (c == '\\') {
            result += c;
        } else if (c >= '0' && c <= '9') {
            // A single digit can't leave the array of ten that replace_regex passes. Group 0 is
            // the whole match.
            const regmatch_t& group = match[c - '0'];
            // A group that took no part in the match starts at -1, as \1 does when (a)|b has
            // matched "b".
            if (group.rm_so < 0) return VAR_ERR_SUBMATCH_OUT_OF_RANGE;
            result.append(text + group.rm_so, text + group.rm_eo);
            check_expanded(result.size());
        } else {
            return VAR_ERR_UNKNOWN_QUOTED_PAIR_IN_REPLACE;
        }
    }
    return VAR_OK;
}

static int replace_regex(std::string& value, const std::string& search, const std::string& replacement,
                         const ReplaceFlags& flags) {
    BoundedPattern pattern;
    // REG_NEWLINE lets ^ and $ match at line breaks too, and keeps the dot from matching one.
    int options = (flags.lines ? REG_NEWLINE : 0) | (flags.any_case ? REG_ICASE : 0);
    if (!pattern.compile(search.c_str(), options).empty()) return VAR_ERR_INVALID_REGEX_IN_REPLACE;

    std::string result;
    const char* begin = value.c_str();
    const char* end = begin + value.size();
    const char* p = begin;
    size_t searched = 0; // each search may look at all that is left
    do {
        // The sum grows with the square of the length when there are many matches, so it is
        // limited to about 100 million characters. A match at each of 20,000 characters would add
        // up to 200 million and is refused.
        check_expanded((searched += static_cast<size_t>(end - p)) / 100);
        regmatch_t match[10];
        // A search that resumes inside a line must not take its start for the start of the line:
        // otherwise ^a with g would replace all three letters of "aaa".
        int where = p == begin || p[-1] == '\n' ? 0 : REG_NOTBOL;
        if (!pattern.find(p, std::size(match), match, where)) break;
        bool empty = match[0].rm_so == match[0].rm_eo;
        // Keeps an empty match behind the last line break from counting as one more line: ^
        // replaced by x with g and m turns "a\n" into "xa\n", not "xa\nx".
        if (flags.lines && empty && p + match[0].rm_so == end) break;
        result.append(p, p + match[0].rm_so);
        if (int rc = parse_regex_replace(p, replacement, match, result); rc < 0) return rc;
        check_expanded(result.size());
        // Goes on behind the match. An empty one leaves p in place, and the next line then copies
        // one character: x* replaced by "-" with g turns "abc" into "-a-b-c".
        p += match[0].rm_eo;
        if (empty && p != end && flags.global) result += *p++; // or the same place would match again
    } while (flags.global && p != end);
    // Takes the rest behind the last match, or the whole value when nothing matched.
    result.append(p, end);
    value = std::move(result);
    return VAR_OK;
}

static int op_search_and_replace(var_t* var, var_parse_st& ctx, const char* begin, const char* end, tokenbuf_t& value) {
    const char* p = begin;
    if (p == end || *p++ != '/') return VAR_ERR_MALFORMATTED_REPLACE;
    std::string search;
    // No references are resolved in the search part, so a $ in it stays an anchor of the regular
    // expression. The replacement below does resolve them.
    int rc = parse_text(var, p, end, "/", search);
    if (rc < 0) return rc;
    p += rc;
    if (p == end || *p++ != '/') return VAR_ERR_MALFORMATTED_REPLACE;
    std::string replacement;
    rc = parse_with_variables(var, ctx, p, end, "/", replacement);
    if (rc < 0) return rc;
    p += rc;
    if (p == end || *p++ != '/') return VAR_ERR_MALFORMATTED_REPLACE;
    std::string letters;
    rc = parse_text(var, p, end, word_stops(var), letters);
    if (rc < 0) return rc;
    p += rc;
    // For an undefined value the parts are only read over: an empty search or an unknown flag is
    // reported just when there is something to replace.
    if (!value) return static_cast<int>(p - begin);

    if (search.empty()) return VAR_ERR_EMPTY_SEARCH_STRING;
    ReplaceFlags flags;
    for (char letter : folded(letters, false)) {
        switch (letter) {
        case 'g': flags.global = true; break;
        case 'i': flags.any_case = true; break;
        case 'm': flags.lines = true; break;
        case 't': flags.plain = true; break;
        default: return VAR_ERR_UNKNOWN_REPLACE_FLAG;
        }
    }
    if (flags.plain) {
        *value = replace_plain(*value, search, replacement, flags);
    } else if (rc = replace_regex(*value, search, replacement, flags); rc < 0) {
        return rc;
    }
    return static_cast<int>(p - begin);
}

// --- Transposition and the caller's operations ----------------------------------------------------------------------

static int op_transpose(var_t* var, var_parse_st& ctx, const char* begin, const char* end, tokenbuf_t& value) {
    const char* p = begin;
    if (p == end || *p++ != '/') return VAR_ERR_MALFORMATTED_TRANSPOSE;
    std::string descriptions[2];
    // Both classes are read the same way, each with the slash that closes it, and may contain
    // references.
    for (std::string& description : descriptions) {
        int rc = parse_with_variables(var, ctx, p, end, "/", description);
        if (rc < 0) return rc;
        p += rc;
        if (p == end || *p++ != '/') return VAR_ERR_MALFORMATTED_TRANSPOSE;
    }
    if (value) {
        std::string source;
        std::string target;
        if (!expand_class(descriptions[0], source) || !expand_class(descriptions[1], target)) {
            return VAR_ERR_INCORRECT_TRANSPOSE_CLASS_SPEC;
        }
        if (source.empty()) return VAR_ERR_EMPTY_TRANSPOSE_CLASS;
        if (source.size() != target.size()) return VAR_ERR_TRANSPOSE_CLASSES_MISMATCH;
        // Characters are exchanged by their position in the classes. Each one is looked up once,
        // so y/ab/ba/ swaps them and makes "baab" of "abba". If a character occurs twice in the
        // source, its first place counts.
        for (char& c : *value) {
            if (size_t at = source.find(c); at != std::string::npos) c = target[at];
        }
    }
    return static_cast<int>(p - begin);
}

static int op_callback(var_t* var, var_parse_st& ctx, const char* begin, const char* end, tokenbuf_t& value) {
    const char* p = begin;
    while (p != end && var->in_name(*p)) {
        p++;
    }
    std::string name(begin, p);
    tokenbuf_t argument;
    // Keeps "%name" apart from "%name()": the callback gets a null argument for the first and an
    // empty text for the second.
    if (p != end && *p == '(') {
        argument.emplace();
        int rc = parse_with_variables(var, ctx, ++p, end, ")", *argument);
        if (rc < 0) return rc;
        p += rc;
        if (p == end || *p++ != ')') return VAR_ERR_MALFORMED_OPERATION_ARGUMENTS;
    }
    // Without a value or a callback the operation is read but changes nothing.
    if (value && var->operation_cb) {
        const char* text = nullptr;
        int length = 0;
        int capacity = 0;
        int rc =
            var->operation_cb(var, var->operation_ctx, name.c_str(), static_cast<int>(name.size()),
                              argument ? argument->c_str() : nullptr, argument ? static_cast<int>(argument->size()) : 0,
                              value->c_str(), static_cast<int>(value->size()), &text, &length, &capacity);
        if (rc < 0) return rc;
        tokenbuf_t result; // the callback may return the value that it was given
        take_callback_text(text, length, capacity, result);
        value = std::move(result);
    }
    return static_cast<int>(p - begin);
}

// --- Choice ---------------------------------------------------------------------------------------------------------

static int op_word(var_t* var, var_parse_st& ctx, char operation, const char* p, const char* end, tokenbuf_t& value) {
    // The word is read whether it is needed or not, since its length must be known. References in
    // it are resolved then too, and an error in one stops the expansion.
    std::string word;
    std::string stops = word_stops(var);
    int rc = parse_with_variables(var, ctx, p, end, stops, word);
    if (rc < 0) return rc;
    // rc counts characters of the input, so a word that consists of a reference to an empty
    // variable is accepted, while ${name:-} is not.
    if (rc == 0) return VAR_ERR_MISSING_PARAMETER_IN_COMMAND;
    bool empty = value && value->empty();
    // With the word w, the values undefined, empty and "x" become w, w and "x" for '-', undefined,
    // empty and w for '+', and undefined, w and empty for '*'.
    switch (operation) {
    case '-':
        if (!value || empty) value = word;
        break;
    case '+':
        if (value && !empty) value = word;
        break;
    case '*':
        if (value) value = empty ? word : "";
        break;
    }
    return rc;
}

// Only '-' can turn an undefined value into a defined one. The others leave it undefined, so in
// ${name:u:-none} the second operation still sees that the variable is missing.
int parse_operation(var_t* var, var_parse_st& ctx, const char* begin, const char* end, tokenbuf_t& value) {
    if (begin == end) return VAR_ERR_INCOMPLETE_VARIABLE_SPEC;
    const char* p = begin + 1;
    int rc = 0;
    switch (*begin) {
    case '#':
        if (value) value = std::to_string(value->size());
        break;
    case 'l':
    case 'L':
        if (value) value = folded(*value, false);
        break;
    case 'u':
    case 'U':
        if (value) value = folded(*value, true);
        break;
    case '-':
    case '+':
    case '*': rc = op_word(var, ctx, *begin, p, end, value); break;
    case 'o':
    case 'O': rc = op_offset(p, end, value); break;
    case 'p':
    case 'P': rc = op_padding(var, ctx, p, end, value); break;
    case 's':
    case 'S': rc = op_search_and_replace(var, ctx, p, end, value); break;
    case 'y':
    case 'Y': rc = op_transpose(var, ctx, p, end, value); break;
    case '%': rc = op_callback(var, ctx, p, end, value); break;
    default: return VAR_ERR_UNKNOWN_COMMAND_CHAR;
    }
    // Adds the operation's own character: for "o2,4" op_offset returns 3 and this returns 4.
    // Operations without an argument have left rc at 0.
    return rc < 0 ? rc : rc + 1;
}
