// The template language: context, escapes, references, indexes, loops.
#include "lib/text/expand.h"

#include <libintl.h>

#include <climits>
#include <cstring>
#include <new>
#include <stdexcept>

#include "lib/core/memory.h"
#include "lib/text/ascii.h"
#include "lib/text/expand_parts.h"

// A loop without an end stops at the first index without a value. A variable that has one for every index would keep it
// going for ever.
static constexpr int MAX_OPEN_PASSES = 100000;

// --- The context ----------------------------------------------------------------------------------------------------

var_rc_t var_create(var_t** var) {
    if (!var) return VAR_ERR_INVALID_ARGUMENT;
    *var = static_cast<var_t*>(bcalloc(1, sizeof(var_t)));
    // No callback is set yet. Until one is, lookup_value treats every variable as undefined.
    return var_config(*var, VAR_SET_SYNTAX, &var_syntax_default);
}

var_rc_t var_destroy(var_t* var) {
    if (!var) return VAR_ERR_INVALID_ARGUMENT;
    // This runs no destructor and leaves value_ctx and operation_ctx alone; they remain the
    // caller's.
    bfree(var);
    return VAR_OK;
}

// Appends the characters that a description such as "a-cX" stands for: "abcX". A '-' without a
// character on both sides stands for itself, so "a-" gives 'a' and '-'. A range that runs
// backwards, "c-a", returns false.
bool expand_class(std::string_view description, std::string& characters) {
    for (size_t i = 0; i < description.size(); i++) {
        int low = static_cast<unsigned char>(description[i]);
        int high = low;
        if (i + 2 < description.size() && description[i + 1] == '-') {
            high = static_cast<unsigned char>(description[i + 2]);
            i += 2;
        }
        if (high < low) return false;
        // The counter is an int because a range may end at 255, where an unsigned char would wrap
        // to 0 and never leave the loop.
        for (int c = low; c <= high; c++) {
            characters += static_cast<char>(c);
        }
    }
    return true;
}

static var_rc_t set_syntax(var_t* var, const var_syntax_rec* syntax) {
    if (!syntax) return VAR_ERR_INVALID_ARGUMENT;
    var->syntax = *syntax;
    var->syntax.name_class = nullptr; // the caller's text; name_table holds what it says
    std::string names;
    if (!expand_class(syntax->name_class ? syntax->name_class : "", names)) return VAR_ERR_INCORRECT_CLASS_SPEC;
    memset(var->name_table, 0, sizeof(var->name_table));
    for (char c : names) {
        var->name_table[static_cast<unsigned char>(c)] = true;
    }
    // A name ends at the first character outside the class. If the closing brace were in the
    // class, the name in "${a}" would run on past its end.
    for (char c : {syntax->var_char, syntax->open_char, syntax->close_char, syntax->escape_char}) {
        if (var->in_name(c)) return VAR_ERR_INVALID_CONFIGURATION;
    }
    return VAR_OK;
}

// The arguments behind `what` have no checked types: a pointer to the syntax for VAR_SET_SYNTAX,
// for the others the callback and then its context, in the order in which they are read here.
var_rc_t var_config(var_t* var, var_config_t what, ...) {
    if (!var) return VAR_ERR_INVALID_ARGUMENT;
    var_rc_t rc = VAR_OK;
    va_list arguments;
    va_start(arguments, what);
    switch (what) {
    case VAR_SET_SYNTAX: rc = set_syntax(var, va_arg(arguments, const var_syntax_rec*)); break;
    case VAR_SET_VALUE_CALLBACK:
        var->value_cb = va_arg(arguments, var_cb_value_t*);
        var->value_ctx = va_arg(arguments, void*);
        break;
    case VAR_SET_OPERATION_CALLBACK:
        var->operation_cb = va_arg(arguments, var_cb_operation_t*);
        var->operation_ctx = va_arg(arguments, void*);
        break;
    default: rc = VAR_ERR_INVALID_ARGUMENT;
    }
    // No case returns from within the switch, so that va_end is reached on every path.
    va_end(arguments);
    return rc;
}

// var_strerror takes the negated code as the index, so each text must stand at the place of its
// code; a new one put in between shifts all that follow.
static const char* const error_texts[] = {
    "everything ok",
    "incomplete named character",
    "incomplete hexadecimal value",
    "invalid hexadecimal value",
    "octal value too large",
    "invalid octal value",
    "incomplete octal value",
    "incomplete grouped hexadecimal value",
    "incorrect character class specification",
    "invalid expansion configuration",
    "out of memory",
    "incomplete variable specification",
    "undefined variable",
    "input is neither text nor variable",
    "unknown command character in variable",
    "malformatted search and replace operation",
    "unknown flag in search and replace operation",
    "invalid regex in search and replace operation",
    "missing parameter in command",
    "empty search string in search and replace operation",
    "start offset missing in cut operation",
    "offsets in cut operation delimited by unknown character",
    "range out of bounds in cut operation",
    "offset out of bounds in cut operation",
    "logic error in cut operation",
    "malformatted transpose operation",
    "source and target class mismatch in transpose operation",
    "empty character class in transpose operation",
    "incorrect character class in transpose operation",
    "malformatted padding operation",
    "width parameter missing in padding operation",
    "fill string missing in padding operation",
    "unknown quoted pair in search and replace operation",
    "sub-matching reference out of range",
    "invalid argument",
    "incomplete quoted pair",
    "lookup function does not support variable arrays",
    "index of array variable contains an invalid character",
    "index of array variable is incomplete",
    "bracket expression in array variable's index not closed",
    "division by zero error in index specification",
    "unterminated loop construct",
    "invalid character in loop limits",
    "malformed operation argument list",
    "undefined operation",
    "formatting failure",
};

const char* var_strerror(var_t*, var_rc_t code) {
    int number = -static_cast<int>(code);
    // A positive code becomes a negative number here and, like one beyond the table, gets the
    // general text.
    bool known = number >= 0 && number < static_cast<int>(std::size(error_texts));
    return gettext(known ? error_texts[number] : "unknown error");
}

// --- Escapes --------------------------------------------------------------------------------------------------------

static int hex_digit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

// Reads exactly two digits and moves `p` only on success: "4a" gives 4 * 16 + 10 = 74, 'J'.
static var_rc_t hex_byte(const char*& p, const char* end, char*& output) {
    if (end - p < 2) return VAR_ERR_INCOMPLETE_HEX;
    int high = hex_digit(p[0]);
    int low = hex_digit(p[1]);
    if (high < 0 || low < 0) return VAR_ERR_INVALID_HEX;
    *output++ = static_cast<char>(high * 16 + low);
    p += 2;
    return VAR_OK;
}

// `p` stands behind "\x".
static var_rc_t unescape_hex(const char*& p, const char* end, char*& output) {
    if (p == end || *p != '{') return hex_byte(p, end, output);
    p++;
    // Each pair in the braces is one byte: "\x{4a4b}" gives "JK", and "\x{}" gives nothing. With
    // an odd number of digits the last one is paired with the brace, which hex_byte refuses.
    while (p != end && hex_digit(*p) >= 0) {
        if (var_rc_t rc = hex_byte(p, end, output); rc != VAR_OK) return rc;
    }
    if (p == end || *p != '}') return VAR_ERR_INCOMPLETE_GROUPED_HEX;
    p++;
    return VAR_OK;
}

static var_rc_t unescape_octal(const char*& p, char*& output) {
    for (int i = 0; i < 3; i++) {
        // The caller has made sure of three decimal digits within the input, so only 8 and 9
        // remain to be refused.
        if (p[i] > '7') return VAR_ERR_INVALID_OCTAL;
    }
    // "\377" is 255, the most that a byte holds; "\400" would be 256.
    if (p[0] > '3') return VAR_ERR_OCTAL_TOO_LARGE;
    *output++ = static_cast<char>((p[0] - '0') * 64 + (p[1] - '0') * 8 + (p[2] - '0'));
    p += 3;
    return VAR_OK;
}

// No escape writes more characters than it reads, so input_length + 1 bytes of output are enough
// for any input. After an error the output has no NUL at its end.
var_rc_t var_unescape(var_t* var, const char* input, int input_length, char* output, int, int all) {
    if (!var || !input || !output) return VAR_ERR_INVALID_ARGUMENT;
    const char* end = input + input_length;
    for (const char* p = input; p < end;) {
        if (*p != '\\') {
            *output++ = *p++;
            continue;
        }
        if (++p == end) return VAR_ERR_INCOMPLETE_NAMED_CHARACTER;
        var_rc_t rc = VAR_OK;
        switch (*p) {
        case 'n':
            *output++ = '\n';
            p++;
            break;
        case 't':
            *output++ = '\t';
            p++;
            break;
        case 'r':
            *output++ = '\r';
            p++;
            break;
        case 'x': rc = unescape_hex(++p, end, output); break;
        default:
            // Three digits are taken as octal: "\101" gives 64 + 1 = 65, 'A', and "\189" is an
            // error. Fewer than three fall through and are treated like any other pair.
            if (end - p >= 3 && is_digit(p[0]) && is_digit(p[1]) && is_digit(p[2])) {
                rc = unescape_octal(p, output);
                break;
            }
            // Without `all` an unknown pair stays as it is, backslash included, so that a later
            // step can still tell "\1" from "1".
            if (!all) *output++ = '\\';
            *output++ = *p++;
        }
        if (rc != VAR_OK) return rc;
    }
    *output = 0;
    return VAR_OK;
}

// --- Values ---------------------------------------------------------------------------------------------------------

int parse_text(const var_t* var, const char* p, const char* end, std::string_view stops, std::string& text) {
    const char* begin = p;
    for (; p != end && stops.find(*p) == std::string_view::npos; p++) {
        // The character behind an escape is passed over unseen, so an escaped stop doesn't end the
        // text. Both characters are copied: of "a\$b$c" with the stop '$', the part "a\$b" is
        // taken. An escape with nothing behind it is an error, and `text` stays unchanged.
        if (*p == var->syntax.escape_char && ++p == end) return VAR_ERR_INVALID_ARGUMENT;
    }
    text.append(begin, p);
    return static_cast<int>(p - begin);
}

// A capacity above 0 hands the text over to this function, which copies it before freeing it. With
// 0 the text remains the callback's and is only copied.
void take_callback_text(const char* text, int length, int capacity, tokenbuf_t& value) {
    value.emplace(text, static_cast<size_t>(length));
    if (capacity > 0) bfree(const_cast<char*>(text));
}

// An undefined variable isn't an error here: the result is VAR_OK with `value` unset, and
// parse_variable decides by force_expand what becomes of it. Other errors of the callback are
// passed on.
static int lookup_value(var_t* var, var_parse_st& ctx, const std::string& name, bool increment, int index,
                        tokenbuf_t& value) {
    value.reset();
    // When only the length of a reference is wanted the callback isn't asked, so that measuring
    // has no effect on the variables.
    if (ctx.length_only) return VAR_OK;
    const char* text = nullptr;
    int length = 0;
    int capacity = 0;
    int rc = var->value_cb ? var->value_cb(var, var->value_ctx, name.c_str(), static_cast<int>(name.size()), increment,
                                           index, &text, &length, &capacity)
                           : VAR_ERR_UNDEFINED_VARIABLE;
    if (rc == VAR_OK) {
        take_callback_text(text, length, capacity, value);
        return VAR_OK;
    }
    if (rc != VAR_ERR_UNDEFINED_VARIABLE) return rc;
    // In a loop a missing value reads as empty, and taking one off the count cancels a use of the
    // index; that is how parse_loop notices the end of the values. An operand stays unset instead,
    // so that the expression is marked undefined.
    if (ctx.in_loop) {
        ctx.lookup_count--;
        if (!ctx.in_operand) value.emplace();
    }
    return VAR_OK;
}

// --- Integer expressions --------------------------------------------------------------------------------------------

namespace {

struct Number {
    int value = 0;
    bool undefined = false; // a variable in it was
};

// Keeps the lowest 32 bits, so that sums and products wrap around instead of overflowing. The
// operands are widened to int64 first; thus even the lowest int divided by -1 is computed without
// overflow and wraps back to itself.
int wrap(int64 value) {
    return static_cast<int>(static_cast<uint32_t>(value));
}

} // namespace

static int parse_numexp(var_t* var, var_parse_st& ctx, const char* begin, const char* end, Number& result);

static int parse_decimal(const char* p, const char* end, Number& result) {
    const char* begin = p;
    bool negative = *p == '-';
    if (negative || *p == '+') p++;
    if (p == end || !is_digit(*p)) return VAR_ERR_INVALID_CHAR_IN_INDEX_SPEC;
    int64 value = 0;
    // Wrapping after each digit keeps the intermediate value far inside int64, however many digits
    // follow: "4294967297" gives 1.
    for (; p != end && is_digit(*p); p++) {
        value = wrap(value * 10 + (*p - '0'));
    }
    result.value = wrap(negative ? -value : value);
    return static_cast<int>(p - begin);
}

// A variable in an expression: its value is an expression itself.
static int parse_variable_operand(var_t* var, var_parse_st& ctx, const char* p, const char* end, Number& result) {
    // The flags are changed in a copy, so that they end with this operand; only the count goes
    // back, since parse_loop needs it.
    var_parse_st inner = ctx;
    inner.force_expand = true;
    inner.in_operand = true;
    tokenbuf_t value;
    int rc = parse_variable(var, inner, p, end, value);
    ctx.lookup_count = inner.lookup_count;
    // The error has taken the place of the reference's length, which the caller needs to go on. A
    // second parse, without lookups and without force, finds it; its copy of the context is
    // dropped, so that nothing is counted twice.
    if (rc == VAR_ERR_UNDEFINED_VARIABLE) {
        result = {0, true};
        var_parse_st length = ctx;
        length.force_expand = false;
        length.length_only = true;
        return parse_variable(var, length, p, end, value);
    }
    if (rc <= 0) return rc < 0 ? rc : VAR_ERR_INVALID_CHAR_IN_INDEX_SPEC;
    if (ctx.length_only || !value) return rc;
    // A variable that holds "2+3" counts as 5. Only an error is taken from this call: the length
    // returned is that of the reference, not of its value, and text behind the expression in the
    // value is ignored.
    int value_rc = parse_numexp(var, ctx, value->data(), value->data() + value->size(), result);
    return value_rc < 0 ? value_rc : rc;
}

static int parse_numexp_operand(var_t* var, var_parse_st& ctx, const char* p, const char* end, Number& result) {
    if (p == end) return VAR_ERR_INCOMPLETE_INDEX_SPEC;
    if (*p == '(') {
        int rc = parse_numexp(var, ctx, p + 1, end, result);
        if (rc < 0) return rc;
        // `rc` is the length between the brackets; the 2 adds the brackets themselves.
        return p + 1 + rc != end && p[1 + rc] == ')' ? rc + 2 : VAR_ERR_UNCLOSED_BRACKET_IN_INDEX;
    }
    if (var->syntax.loop_index_char && *p == var->syntax.loop_index_char) {
        result.value = ctx.loop_index;
        // Each use of the index counts, and each undefined variable takes one off again;
        // parse_loop reads the difference.
        if (ctx.in_loop) ctx.lookup_count++;
        return 1;
    }
    if (*p == var->syntax.var_char) return parse_variable_operand(var, ctx, p, end, result);
    return parse_decimal(p, end, result);
}

// Returns the length of the expression and stops without an error at the first character that
// can't continue it; the caller checks what stands there. Sums group from the right: "10-2-3" is
// 10 - (2 - 3) = 11. "2*3+4" is 10, since the product takes only the 3.
static int parse_numexp(var_t* var, var_parse_st& ctx, const char* begin, const char* end, Number& result) {
    Nesting nesting(ctx);
    if (nesting.too_deep()) return VAR_ERR_INVALID_ARGUMENT;
    const char* p = begin;
    int rc = parse_numexp_operand(var, ctx, p, end, result);
    if (rc < 0) return rc;
    p += rc;
    // strchr also finds the NUL that ends its list, so a NUL in the input has to be excluded
    // separately.
    while (p != end && strchr("+-*/%", *p) && *p) {
        char operation = *p++;
        Number right;
        // A sum takes in everything that follows, a product only the next operand.
        bool sum = operation == '+' || operation == '-';
        rc = sum ? parse_numexp(var, ctx, p, end, right) : parse_numexp_operand(var, ctx, p, end, right);
        if (rc < 0) return rc;
        p += rc;
        result.undefined |= right.undefined;
        int64 left = result.value;
        // With an undefined variable, or when only the length is measured, the 0 is merely a
        // placeholder; parsing must go on to find the end of the expression.
        if (right.value == 0 && (operation == '/' || operation == '%')) {
            if (!result.undefined && !ctx.length_only) return VAR_ERR_DIVISION_BY_ZERO_IN_INDEX;
            result.value = 0;
            continue;
        }
        switch (operation) {
        case '+': result.value = wrap(left + right.value); break;
        case '-': result.value = wrap(left - right.value); break;
        case '*': result.value = wrap(left * right.value); break;
        case '/': result.value = wrap(left / right.value); break;
        case '%': result.value = wrap(left % right.value); break;
        }
    }
    return static_cast<int>(p - begin);
}

// --- References -----------------------------------------------------------------------------------------------------

// The name between the braces: runs of name characters and nested references.
static int parse_name(var_t* var, var_parse_st& ctx, const char* begin, const char* end, std::string& name) {
    // Nested references are expanded before the lookup: with b holding "1", "a${b}c" names the
    // variable "a1c". The name may come out empty, which the caller has to handle.
    const char* p = begin;
    for (;;) {
        while (p != end && var->in_name(*p)) {
            name += *p++;
        }
        tokenbuf_t inner;
        int rc = parse_variable(var, ctx, p, end, inner);
        if (rc < 0) return rc;
        if (rc == 0) return static_cast<int>(p - begin);
        name += inner.value_or("");
        p += rc;
    }
}

// `begin` stands on the variable character, an opening brace follows.
static int parse_variable_complex(var_t* var, var_parse_st& ctx, const char* begin, const char* end,
                                  tokenbuf_t& value) {
    Nesting nesting(ctx);
    // References nest within names, indexes and operations; the limit turns endless recursion, as
    // from a variable whose index refers to itself, into an error.
    if (nesting.too_deep()) return VAR_ERR_INVALID_ARGUMENT;
    const var_syntax_rec& syntax = var->syntax;
    const char* p = begin + 2;
    if (p == end) return VAR_ERR_INCOMPLETE_VARIABLE_SPEC;

    std::string name;
    int rc = parse_name(var, ctx, p, end, name);
    if (rc < 0) return rc;
    // Without force the two opening characters become plain text, and the rest of the input is
    // then read as usual: "${}" comes out unchanged.
    if (name.empty()) {
        if (ctx.force_expand) return VAR_ERR_INCOMPLETE_VARIABLE_SPEC;
        value.emplace(begin, p);
        return 2;
    }
    p += rc;

    // Starts as 0 and defined, so a reference without an index asks for the same value as one with
    // index 0.
    Number index;
    if (syntax.index_open_char && p != end && *p == syntax.index_open_char) {
        rc = parse_numexp(var, ctx, ++p, end, index);
        if (rc < 0) return rc;
        p += rc;
        if (p == end) return VAR_ERR_INCOMPLETE_INDEX_SPEC;
        if (*p++ != syntax.index_close_char) return VAR_ERR_INVALID_CHAR_IN_INDEX_SPEC;
    }
    bool increment = p != end && *p == '+';
    if (increment) p++;
    if (p == end || (*p != syntax.close_char && *p != ':')) return VAR_ERR_INCOMPLETE_VARIABLE_SPEC;

    value.reset();
    if (!index.undefined) {
        rc = lookup_value(var, ctx, name, increment, index.value, value);
        if (rc < 0) return rc;
    }
    while (p != end && *p == ':') {
        tokenbuf_t nothing;
        // Each operation gets what the one before it left in `value`. The 1 added below is its
        // colon.
        rc = parse_operation(var, ctx, p + 1, end, index.undefined ? nothing : value);
        if (rc < 0) return rc;
        p += 1 + rc;
    }
    if (p == end || *p != syntax.close_char) return VAR_ERR_INCOMPLETE_VARIABLE_SPEC;
    p++;
    // Tested only after the operations, so that what they left decides. Without a value, the
    // reference is put back as it was written, operations included.
    if (!value) {
        if (ctx.force_expand && !index.undefined) return VAR_ERR_UNDEFINED_VARIABLE;
        value.emplace(begin, p);
    }
    return static_cast<int>(p - begin);
}

// Returns the length of the reference, 0 if none begins here, or a negative error. Callers rely on
// the 0: it ends a name in parse_name and the input in parse_input.
int parse_variable(var_t* var, var_parse_st& ctx, const char* begin, const char* end, tokenbuf_t& value) {
    if (begin == end || *begin != var->syntax.var_char) return 0;
    const char* p = begin + 1;
    if (p == end) return VAR_ERR_INCOMPLETE_VARIABLE_SPEC;
    if (*p == var->syntax.open_char) return parse_variable_complex(var, ctx, begin, end, value);

    while (p != end && var->in_name(*p)) {
        p++;
    }
    if (p == begin + 1) return 0;
    // The callback is told of the '+', but the returned length leaves it out, unlike the form in
    // braces, which consumes it.
    bool increment = p != end && *p == '+'; // it stays in the text
    if (int rc = lookup_value(var, ctx, {begin + 1, p}, increment, 0, value); rc < 0) return rc;
    if (!value) {
        if (ctx.force_expand) return VAR_ERR_UNDEFINED_VARIABLE;
        value.emplace(begin, p);
    }
    return static_cast<int>(p - begin);
}

// --- Texts and loops ------------------------------------------------------------------------------------------------

static int parse_input(var_t* var, var_parse_st& ctx, const char* begin, const char* end, std::string& output,
                       bool in_body, const char*& position);

namespace {

struct Limits {
    int start = 0;
    int step = 1;
    int stop = 0;
    bool open = true; // no end was given
    int length = 0;   // of their text; 0: there are none
};

} // namespace

static int parse_looplimits(var_t* var, var_parse_st& ctx, const char* begin, const char* end, Limits& limits) {
    // Limits are optional; without them the defaults stay, and their length of 0 tells parse_loop
    // so.
    if (begin == end || *begin != var->syntax.open_char) return VAR_OK;
    Number numbers[3];
    bool given[3] = {};
    int count = 0;
    const char* p = begin + 1;
    for (;; p++) {
        if (p == end) return VAR_ERR_INVALID_CHAR_IN_LOOP_LIMITS;
        // A part may be left out: "{1,,9}" has the step 1, and "{2,}" has no end. An empty part
        // still counts as one.
        if (*p != ',' && *p != var->syntax.close_char) {
            int rc = parse_numexp(var, ctx, p, end, numbers[count]);
            if (rc < 0) return rc;
            if (numbers[count].undefined) return VAR_ERR_UNDEFINED_VARIABLE;
            given[count] = true;
            p += rc;
        }
        count++;
        if (p == end) return VAR_ERR_INVALID_CHAR_IN_LOOP_LIMITS;
        // At least two parts are needed, so "{5}" is refused. The test for a third keeps `count`
        // within the arrays.
        if (*p == var->syntax.close_char && count >= 2) break;
        if (*p != ',' || count == 3) return VAR_ERR_INVALID_CHAR_IN_LOOP_LIMITS;
    }
    limits.start = numbers[0].value;
    // The last part is always the end, so the middle one is a step only if there are three:
    // "{1,5}" runs from 1 to 5, "{1,2,5}" takes 1, 3 and 5.
    limits.step = count == 3 && given[1] ? numbers[1].value : 1;
    limits.stop = numbers[count - 1].value;
    limits.open = !given[count - 1];
    limits.length = static_cast<int>(p + 1 - begin);
    return VAR_OK;
}

// `begin` stands on the bracket that opens the body.
static int parse_loop(var_t* var, var_parse_st& ctx, const char* begin, const char* end, std::string& output) {
    Nesting nesting(ctx);
    if (nesting.too_deep()) return VAR_ERR_INVALID_ARGUMENT;
    const char* body = begin + 1;
    size_t kept = output.size();
    int uses = 0; // of the index in the last pass, less its undefined variables
    // Appends one pass of the body to the output and notes where it began, so that it can be
    // removed again. The context is a copy: the index and flags of this loop end with it, and uses
    // in a nested body don't count for the loop around it.
    auto run = [&](int index) {
        kept = output.size();
        var_parse_st inner = ctx;
        inner.force_expand = true;
        inner.in_loop = true;
        inner.loop_index = index;
        const char* position;
        int rc = parse_input(var, inner, body, end, output, true, position);
        uses = inner.lookup_count - ctx.lookup_count;
        return rc;
    };

    // The first pass also tells where the body ends.
    int length = run(0);
    if (length < 0) return length;
    const char* behind = body + length;
    if (behind == end || *behind != var->syntax.index_close_char) return VAR_ERR_UNTERMINATED_LOOP_CONSTRUCT;
    behind++;
    Limits limits;
    if (int rc = parse_looplimits(var, ctx, behind, end, limits); rc < 0) return rc;
    behind += limits.length;

    // Without limits the pass for index 0 already counts as the first, so the next index is 1. It
    // is an int64 so that a loop up to the largest int can step beyond its end and stop.
    int64 index = limits.step;
    if (limits.length > 0) {
        // With limits the first pass served only to find the end of the body; its text goes, and
        // the loop begins anew at the start that was given.
        output.resize(kept);
        index = limits.start;
    }
    // A step of 0 or less is refused only if a pass would follow. With a start beyond the end, as
    // in "{5,0,1}", the loop is simply empty.
    if (limits.step <= 0 && (limits.open ? uses > 0 : index <= limits.stop)) {
        return VAR_ERR_INVALID_CHAR_IN_LOOP_LIMITS; // it would never end
    }
    for (int passes = 0; limits.open ? uses > 0 : index <= limits.stop; index += limits.step) {
        if (limits.open && ++passes > MAX_OPEN_PASSES) return VAR_ERR_UNTERMINATED_LOOP_CONSTRUCT;
        if (int rc = run(wrap(index)); rc < 0) return rc;
    }
    if (limits.open) {
        // If a variable has values at 0 and 1, pass 2 counts one use and one undefined variable, 1
        // - 1 = 0, and ends the loop. Its text, with any separators in the body, is removed. With
        // several variables the loop goes on until all of them are missing in the same pass.
        output.resize(kept); // the pass that met the end of the values
    }
    return static_cast<int>(behind - begin);
}

// `position` is left where the last complete part of the input ends.
static int parse_input(var_t* var, var_parse_st& ctx, const char* begin, const char* end, std::string& output,
                       bool in_body, const char*& position) {
    const var_syntax_rec& syntax = var->syntax;
    char stops[] = {syntax.var_char, syntax.index_open_char, syntax.index_close_char};
    // Without an index character there are no loops, and brackets are ordinary text; only the
    // variable character then stops a text.
    std::string_view text_stops(stops, syntax.index_open_char ? 3 : 1);
    position = begin;
    while (position != end) {
        int rc;
        if (syntax.index_open_char && *position == syntax.index_open_char) {
            rc = parse_loop(var, ctx, position, end, output);
        } else {
            rc = parse_text(var, position, end, text_stops, output);
            // No text was taken, so a stop character stands here: either a reference begins, or
            // parse_variable returns 0 too.
            if (rc == 0) {
                tokenbuf_t value;
                rc = parse_variable(var, ctx, position, end, value);
                output += value.value_or("");
                // A value can be far longer than its reference, and loops multiply it. The check
                // throws when the output grows too large, and var_expand turns that into an error
                // code.
                check_expanded(output.size());
            }
        }
        if (rc < 0) return rc;
        // Neither text, loop nor reference: in a body this is normally the closing bracket, which
        // parse_loop checks. At the top level the test below makes it an error.
        if (rc == 0) break;
        position += rc;
    }
    if (!in_body && position != end) return VAR_ERR_INPUT_ISNT_TEXT_NOR_VARIABLE;
    return static_cast<int>(position - begin);
}

var_rc_t var_expand(var_t* var, const char* input, int input_length, char** result, int* result_length, int force) {
    // An empty input is refused, too, not expanded to an empty text.
    if (!var || !input || input_length <= 0 || !result) return VAR_ERR_INVALID_ARGUMENT;
    var_parse_st ctx{};
    ctx.force_expand = force != 0;
    std::string output;
    const char* position = input;
    int rc;
    try {
        rc = parse_input(var, ctx, input, input + input_length, output, false, position);
    } catch (const std::bad_alloc&) {
        rc = VAR_ERR_OUT_OF_MEMORY;
    } catch (const std::length_error&) { // check_expanded
        rc = VAR_ERR_OUT_OF_MEMORY;
    }
    if (rc < 0) {
        // After a failure this is an offset into the input, not a length: for "ab$" it is 2, where
        // the incomplete reference begins. `result` isn't touched then.
        if (result_length) *result_length = static_cast<int>(position - input);
        return static_cast<var_rc_t>(rc);
    }
    *result = static_cast<char*>(bmalloc(output.size() + 1));
    // The NUL is copied but not counted in `result_length`. A value may hold NULs of its own, and
    // then only that length tells where the text ends.
    memcpy(*result, output.c_str(), output.size() + 1);
    if (result_length) *result_length = static_cast<int>(output.size());
    return VAR_OK;
}

// --- Formatting -----------------------------------------------------------------------------------------------------

var_rc_t var_formatv(var_t* var, char** result, int force, const char* format, va_list arguments) {
    if (!var || !result || !format) return VAR_ERR_INVALID_ARGUMENT;
    std::string text;
    for (const char* p = format; *p; p++) {
        // A '%' at the very end has no conversion behind it and stays as text.
        if (*p != '%' || !p[1]) {
            text += *p;
            continue;
        }
        switch (*++p) {
        case '%': text += '%'; break;
        case 'c': text += static_cast<char>(va_arg(arguments, int)); break;
        case 'd': text += std::to_string(va_arg(arguments, int)); break;
        case 's': {
            const char* argument = va_arg(arguments, const char*);
            text += argument ? argument : "(null)";
            break;
        }
        // An unknown conversion is copied and takes no argument, so the next known one gets the
        // argument that was meant for it. Widths aren't known either: "%5d" comes out as it is.
        default: text += '%'; text += *p;
        }
    }
    if (text.size() > 5000) return VAR_ERR_FORMATTING_FAILURE;
    // The arguments are part of the template by now, so a reference within a %s text is expanded
    // as well. The limit of 5000 above applies to the template, not to the result; an empty
    // template is refused by var_expand.
    return var_expand(var, text.data(), static_cast<int>(text.size()), result, nullptr, force);
}

var_rc_t var_format(var_t* var, char** result, int force, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    var_rc_t rc = var_formatv(var, result, force, format, arguments);
    va_end(arguments);
    return rc;
}
