// Compiles patterns in one pass, and wraps the engine in calls like those of POSIX. The daemons use lib/text/pattern.h and
// bounded_pattern.h instead.
#include "lib/text/regexengine.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/text/regexprogram.h"

// --- Syntax tables --------------------------------------------------------------------------------------------------

namespace {

// Turns a pattern into the byte program that the matcher runs, with process-wide tables that say
// what each byte means, plain or behind a backslash, under the current syntax. For each operator,
// Compiler::run reads it, moves to its precedence level and emits its code, up to the pattern's
// NUL; then it appends Cend and lets optimise_loops settle the loop jumps. The tables must be
// filled before a pattern is read, which b_re_compile_pattern and b_regcomp see to. The POSIX-like
// calls at the end keep their results and error texts in the b_regex_t.
enum Operator : unsigned char {
    op_character,
    op_end,
    op_any,
    op_quote,
    op_line_begin,
    op_line_end,
    op_optional,
    op_star,
    op_plus,
    op_or,
    op_open,
    op_close,
    op_register,
    op_far_register,
    op_set,
    op_buf_begin,
    op_buf_end,
    op_word,
    op_not_word,
    op_word_begin,
    op_word_end,
    op_boundary,
    op_not_boundary,
    number_of_operators,
};

Operator plain_operators[256];
Operator quoted_operators[256]; // behind a backslash
// Higher numbers bind tighter: 0 is the pattern's end, 1 a closing parenthesis, 2 and 3 the bar
// and the line anchors, 4 the rest. They index starts_, whose second dimension must cover them.
int precedences[number_of_operators];
bool initialised = false;

constexpr char ends_prematurely[] = "Regular expression ends prematurely";
constexpr char too_complex[] = "Regular expression too complex";
constexpr char badly_placed_parenthesis[] = "Badly placed parenthesis";
constexpr char badly_placed_character[] = "Badly placed special character";
constexpr char bad_register[] = "Bad match register number";
constexpr char bad_hexadecimal[] = "Bad hexadecimal number";

} // namespace

int b_re_syntax = RE_SYNTAX_DEFAULT;
unsigned char b_re_syntax_table[256];

// Knows ASCII only, so bytes from 128 up have no class. '7' gets RE_WORD, RE_DIGIT, RE_OCTAL_DIGIT
// and RE_HEX_DIGIT: 1 + 4 + 8 + 16 = 29.
static void fill_class_table() {
    for (int c = 0; c < 256; c++) {
        bool letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
        bool digit = c >= '0' && c <= '9';
        bool hex = digit || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
        b_re_syntax_table[c] = static_cast<unsigned char>(
            (letter || digit || c == '_' ? RE_WORD : 0) | ((c >= 9 && c <= 13) || c == ' ' ? RE_SPACE : 0) |
            (digit ? RE_DIGIT : 0) | (digit && c < '8' ? RE_OCTAL_DIGIT : 0) | (hex ? RE_HEX_DIGIT : 0));
    }
}

static void fill_operator_tables() {
    // Another syntax may move an operator from one table to the other, so both are cleared first;
    // otherwise the old entry would stay in force.
    std::fill(std::begin(plain_operators), std::end(plain_operators), op_character);
    std::fill(std::begin(quoted_operators), std::end(quoted_operators), op_character);
    auto put = [](bool quoted, unsigned char c, Operator op) { (quoted ? quoted_operators : plain_operators)[c] = op; };
    plain_operators[0] = op_end;
    put(false, '\\', op_quote);
    put(false, '.', op_any);
    put(false, '[', op_set);
    put(false, '^', op_line_begin);
    put(false, '$', op_line_end);
    put(false, '*', op_star);
    put(b_re_syntax & RE_ESCAPED_PLUS_QM, '+', op_plus);
    put(b_re_syntax & RE_ESCAPED_PLUS_QM, '?', op_optional);
    put(!(b_re_syntax & RE_PLAIN_PARENS), '(', op_open);
    put(!(b_re_syntax & RE_PLAIN_PARENS), ')', op_close);
    put(!(b_re_syntax & RE_PLAIN_BAR), '|', op_or);
    if (b_re_syntax & RE_NEWLINE_ALT) put(false, '\n', op_or);
    for (unsigned char c = '0'; c <= '9'; c++) {
        put(true, c, op_register);
    }
    if (b_re_syntax & RE_ESCAPE_SEQUENCES) put(true, 'v', op_far_register);
    if (!(b_re_syntax & RE_NO_EXTENSIONS)) {
        put(true, 'w', op_word);
        put(true, 'W', op_not_word);
        put(true, '<', op_word_begin);
        put(true, '>', op_word_end);
        put(true, 'b', op_boundary);
        put(true, 'B', op_not_boundary);
        put(true, '`', op_buf_begin);
        put(true, '\'', op_buf_end);
    }
    std::fill(std::begin(precedences), std::end(precedences), 4);
    bool tight = b_re_syntax & RE_TIGHT_BAR;
    precedences[op_end] = 0;
    precedences[op_close] = 1;
    // Normally the bar (2) reaches around an anchor (3), so ^a|b is (^a)|b. With RE_TIGHT_BAR the
    // bar (3) starts behind the ^ (2), and a $ behind the alternatives first ends them, so it
    // holds for both.
    precedences[op_or] = tight ? 3 : 2;
    precedences[op_line_begin] = precedences[op_line_end] = tight ? 2 : 3;
}

// The class table depends on no setting and is filled once. The operator tables follow b_re_syntax
// and are refilled by each call, so a bare assignment to b_re_syntax doesn't change filled tables.
void b_re_compile_initialize() {
    if (!initialised) {
        initialised = true;
        fill_class_table();
    }
    fill_operator_tables();
}

int b_re_set_syntax(int syntax) {
    int before = b_re_syntax;
    b_re_syntax = syntax;
    b_re_compile_initialize();
    return before;
}

// --- The compiler ---------------------------------------------------------------------------------------------------

namespace {

constexpr int MAX_NESTING = 100;
constexpr int MAX_JUMPS = 100;

// Writes the program while it reads the pattern. What an operator applies to is the code since the start of the
// operator's precedence level; jumps are inserted in front of it.
class Compiler {
public:
    Compiler(b_regex_t* re, const unsigned char* pattern) : re_(re), p_(pattern) {}
    const char* run();

private:
    void read_operator();
    void read_escape();
    void check_context();
    bool ends_expression() const;
    unsigned char read_hex();
    unsigned char escape_letter(unsigned char letter);
    void enter_level(int level);
    void emit_operator();
    void emit_set();
    void open_group();
    void close_group();
    void alternative();

    // Keeps the first message, since a step may run on and fail again before run() looks at
    // error_.
    void fail(const char* message) {
        if (!error_) error_ = message;
    }
    int& start() { return starts_[depth_][level_]; }
    void set_start() { start() = re_->used; }
    bool level_is_empty() { return start() == re_->used; }
    unsigned char translated(unsigned char c) const { return re_->translate ? re_->translate[c] : c; }

    bool make_room(int size);
    void emit(std::initializer_list<int> bytes);
    void set_target(int displacement_at, int target);
    void insert_jump(int at, RegexInstruction code, int target);

    b_regex_t* re_;
    const unsigned char* p_;
    const char* error_ = nullptr;
    Operator op_ = op_end;
    unsigned char c_ = 0; // the character or register of the operator
    bool beginning_ = true;
    int depth_ = 0;
    int level_ = 0;
    // For each open group and precedence level, where the code begins that an operator of that
    // level applies to. The outer rows stay untouched while an inner group is compiled.
    int starts_[MAX_NESTING][5] = {};
    int registers_[MAX_NESTING]; // of the open groups; 0: it has none
    int next_register_ = 1;
    int jumps_[MAX_JUMPS]; // displacements of the jumps behind finished alternatives, which don't know their end yet
    int num_jumps_ = 0;
};

// Growing may move the buffer, so the compiler keeps offsets, not pointers. The record's pointer
// is replaced only on success, which leaves the old one for b_regfree.
bool Compiler::make_room(int size) {
    if (re_->used + size <= re_->allocated) return true;
    int wanted = re_->buffer ? re_->allocated + 256 + size : std::max(256, size);
    void* buffer = sm_try_realloc(__FILE__, __LINE__, re_->buffer, static_cast<size_t>(wanted));
    if (!buffer) {
        fail("Out of memory");
        return false;
    }
    re_->buffer = static_cast<unsigned char*>(buffer);
    re_->allocated = wanted;
    return true;
}

void Compiler::emit(std::initializer_list<int> bytes) {
    if (!make_room(static_cast<int>(bytes.size()))) return;
    for (int byte : bytes) {
        re_->buffer[re_->used++] = static_cast<unsigned char>(byte);
    }
}

// A displacement counts from the byte behind its own two, low byte first, and reaches from -32768
// to 32767. In "a*" the loop jump's displacement is at 6 and its target is 0: 0 - 8 = -8, stored
// as F8 FF.
void Compiler::set_target(int displacement_at, int target) {
    int displacement = target - (displacement_at + 2);
    if (displacement != static_cast<int16_t>(displacement)) {
        fail(too_complex); // the jump would lead somewhere else
        return;
    }
    re_->buffer[displacement_at] = static_cast<unsigned char>(displacement);
    re_->buffer[displacement_at + 1] = static_cast<unsigned char>(displacement >> 8);
}

// `target` counts as the program is after the insertion.
void Compiler::insert_jump(int at, RegexInstruction code, int target) {
    if (!make_room(JUMP_SIZE)) return;
    // Jumps within the moved code stay right, as both their ends shift together. The positions in
    // jumps_ aren't adjusted, so those still pending must lie before `at`.
    memmove(re_->buffer + at + JUMP_SIZE, re_->buffer + at, static_cast<size_t>(re_->used - at));
    re_->used += JUMP_SIZE;
    re_->buffer[at] = code;
    set_target(at + 1, target);
}

// --- Reading ---

unsigned char Compiler::read_hex() {
    int value = 0;
    for (int i = 0; i < 2; i++) {
        unsigned char digit = *p_;
        // The NUL is no hexadecimal digit either, so the next test returns before p_ can pass the
        // end, and this message, being the first, is kept.
        if (!digit) fail(ends_prematurely);
        if (!(b_re_syntax_table[digit] & RE_HEX_DIGIT)) {
            fail(bad_hexadecimal);
            return 0;
        }
        // Setting 0x20 makes a capital small: 4F gives 4, then 4 * 16 + 15 = 79.
        value = value * 16 + (digit <= '9' ? digit - '0' : (digit | 0x20) - 'a' + 10);
        p_++;
    }
    return static_cast<unsigned char>(value);
}

// The byte that a letter behind a backslash stands for.
unsigned char Compiler::escape_letter(unsigned char letter) {
    switch (letter) {
    case 'a':
    case 'A': return '\a';
    case 'b':
    case 'B': return '\b';
    case 'f':
    case 'F': return '\f';
    case 'n':
    case 'N': return '\n';
    case 'r':
    case 'R': return '\r';
    case 't':
    case 'T': return '\t';
    case 'v':
    case 'V': return '\v';
    case 'x':
    case 'X': return read_hex();
    default: return letter;
    }
}

void Compiler::read_escape() {
    if (!*p_) {
        fail(ends_prematurely);
        return;
    }
    c_ = *p_++;
    op_ = quoted_operators[c_];
    // Letters that are operators don't get to escape_letter here: \b is a word boundary unless
    // RE_NO_EXTENSIONS is set, and \v begins a register number. In a set, emit_set asks
    // escape_letter directly, and they are backspace and vertical tab.
    if (op_ == op_character) {
        if (b_re_syntax & RE_ESCAPE_SEQUENCES) c_ = escape_letter(c_);
    } else if (op_ == op_register) {
        c_ = static_cast<unsigned char>(c_ - '0');
        if (c_ == 0) fail(bad_register);
    } else if (op_ == op_far_register) {
        if (!p_[0] || !p_[1]) {
            fail(ends_prematurely);
            return;
        }
        bool digits = (b_re_syntax_table[p_[0]] & RE_DIGIT) && (b_re_syntax_table[p_[1]] & RE_DIGIT);
        // The first digit counts ones, the second tens: \v21 is 2 + 10 * 1 = 12. Anything but two
        // digits becomes 0 and is refused; the largest, 99, is still below B_RE_NREGS.
        int number = digits ? (p_[0] - '0') + 10 * (p_[1] - '0') : 0;
        if (number == 0) fail(bad_register);
        c_ = static_cast<unsigned char>(number);
        p_ += 2;
    }
}

// Looks ahead for a $ just read: a$|b and (a$) count as ends, a$b doesn't. p_[1] is read only
// behind a backslash, so never beyond the NUL.
bool Compiler::ends_expression() const {
    Operator next = plain_operators[*p_];
    if (next == op_quote) next = quoted_operators[p_[1]];
    return next == op_end || next == op_or || next == op_close;
}

// An anchor or a repetition in a place where it can't be one is a literal character, or an error.
void Compiler::check_context() {
    bool misplaced = false;
    switch (op_) {
    case op_line_begin: misplaced = !beginning_; break;
    case op_line_end: misplaced = !ends_expression(); break;
    case op_star:
    case op_plus:
    case op_optional: misplaced = beginning_; break;
    default: break;
    }
    if (!misplaced) return;
    if (b_re_syntax & RE_CONTEXT_FREE_OPS) {
        fail(badly_placed_character);
    } else {
        // c_ still holds the character itself, which emit_operator then writes as a literal.
        op_ = op_character;
    }
}

void Compiler::read_operator() {
    c_ = *p_;
    op_ = plain_operators[c_];
    if (op_ == op_end) return;
    p_++;
    if (op_ == op_quote) read_escape();
    check_context();
}

// --- Writing ---

void Compiler::enter_level(int level) {
    if (level > level_) {
        // Each level passed on the way up has no code yet, so it begins here.
        while (level_ < level) {
            level_++;
            set_start();
        }
    } else if (level < level_) {
        level_ = level;
        // Leaving for a lower level ends the alternatives begun within it, so their jumps learn
        // where to go. They are on top of the stack, at or behind the level's start; those of
        // enclosing groups lie before it and stay pending. So does the first jump of a|b|c at the
        // second bar, as the level's start has moved behind it.
        while (num_jumps_ > 0 && jumps_[num_jumps_ - 1] >= start()) {
            set_target(jumps_[--num_jumps_], re_->used);
        }
    }
}

void Compiler::emit_set() {
    // One bit for each byte value: 'a' is 97, which is bit 1 of set[12].
    unsigned char set[32] = {};
    bool complement = *p_ == '^';
    if (complement) p_++;
    auto member = [&]() -> unsigned char {
        unsigned char c = *p_;
        if (!c) {
            fail(ends_prematurely);
            return 0;
        }
        p_++;
        if (c == '\\' && (b_re_syntax & RE_ESCAPE_SEQUENCES)) {
            if (!*p_) {
                fail(ends_prematurely);
                return 0;
            }
            c = *p_++;
            return escape_letter(c);
        }
        return c;
    };
    int last = -1; // a member that a range may begin with
    // A ] as the first member is literal, so []a] holds both characters. An unclosed set runs into
    // the NUL, where member() fails and thereby ends the loop.
    for (bool first = true; !error_ && (first || *p_ != ']'); first = false) {
        if (*p_ == '-' && last >= 0 && p_[1] != ']') {
            p_++;
            int high = member();
            // The range runs over the bytes as written and translates each of them. When `high` is
            // below `last`, it adds nothing.
            for (int c = last; c <= high; c++) {
                unsigned char byte = translated(static_cast<unsigned char>(c));
                set[byte / 8] |= static_cast<unsigned char>(1 << (byte % 8));
            }
            // The end of a range can't begin another: in [a-c-e] the second - is literal, which
            // gives a, b, c, - and e.
            last = -1;
            continue;
        }
        unsigned char c = member();
        last = c;
        c = translated(c);
        set[c / 8] |= static_cast<unsigned char>(1 << (c % 8));
    }
    if (error_) return;
    p_++;
    emit({Cset});
    for (unsigned char byte : set) {
        emit({complement ? static_cast<unsigned char>(~byte) : byte});
    }
}

void Compiler::open_group() {
    // Marks the group on the outer level before Cgroup_open is written. close_group returns to
    // this very start, so a repetition behind the group takes in its opening and closing too.
    set_start();
    // Groups get 1 to 99 in the order of their opening parentheses; 0 is the whole match. Further
    // groups still group, but emit no code of their own and record no place.
    int number = next_register_ < B_RE_NREGS ? next_register_++ : 0;
    if (number) {
        emit({Cgroup_open, number});
        re_->num_registers++;
        re_->uses_registers = true;
    }
    if (depth_ + 1 == MAX_NESTING) {
        fail(too_complex);
        return;
    }
    registers_[depth_++] = number;
    level_ = 0;
    set_start();
}

void Compiler::close_group() {
    if (depth_ == 0) {
        fail(badly_placed_parenthesis);
        return;
    }
    depth_--;
    level_ = 4; // what follows applies to the whole group
    if (int number = registers_[depth_]) emit({Cgroup_close, number});
}

void Compiler::alternative() {
    // A bar keeps its place in jumps_ until its level is left, so at most 100 can be pending over
    // all open groups.
    if (num_jumps_ == MAX_JUMPS) {
        fail(too_complex);
        return;
    }
    // For a|b, the code of a at 0 moves to 3 behind a failure jump that leads to 8. The jump
    // behind a, at 5, stays blank until enter_level gives it the target 10, behind b, which stands
    // at 8.
    insert_jump(start(), Cfailure_jump, re_->used + 2 * JUMP_SIZE);
    emit({Cjump, 0, 0});
    jumps_[num_jumps_++] = re_->used - 2;
    set_start();
}

void Compiler::emit_operator() {
    auto simple = [&](std::initializer_list<int> bytes) {
        set_start();
        emit(bytes);
    };
    switch (op_) {
    case op_character: simple({Cexact, translated(c_)}); break;
    case op_any: simple({Cany}); break;
    case op_line_begin: simple({Cline_begin}); break;
    case op_line_end: simple({Cline_end}); break;
    case op_buf_begin: simple({Cbuf_begin}); break;
    case op_buf_end: simple({Cbuf_end}); break;
    case op_word: simple({Csyntax, RE_WORD}); break;
    case op_not_word: simple({Cnot_syntax, RE_WORD}); break;
    case op_word_begin: simple({Cword_begin}); break;
    case op_word_end: simple({Cword_end}); break;
    case op_boundary: simple({Cword_boundary}); break;
    case op_not_boundary: simple({Cnot_word_boundary}); break;
    case op_register:
    case op_far_register:
        re_->uses_registers = true;
        simple({Cbackref, c_});
        break;
    case op_set:
        set_start();
        emit_set();
        break;
    case op_optional:
        // a? becomes a failure jump at 0 that leads to 5, behind the item at 3.
        if (!level_is_empty()) insert_jump(start(), Cfailure_jump, re_->used + JUMP_SIZE);
        break;
    case op_star:
    case op_plus:
        // After an anchor, as in ^*, this level has just begun and holds no code, so the
        // repetition emits nothing.
        if (level_is_empty()) break;
        // a* becomes a failure jump at 0 that leads out to 8, a at 3, and a loop jump at 5 back to
        // 0. optimise_loops relies on the failure jump standing right at the loop jump's target.
        insert_jump(start(), Cfailure_jump, re_->used + 2 * JUMP_SIZE);
        insert_jump(re_->used, Cloop_jump, start());
        // Enters the loop behind its failure jump, so the first round can't be skipped: in a+ this
        // jump at 0 leads to 6, where a now stands, past the failure jump at 3.
        if (op_ == op_plus) insert_jump(start(), Cdummy_failure_jump, start() + 2 * JUMP_SIZE);
        break;
    case op_or: alternative(); break;
    case op_open: open_group(); break;
    case op_close: close_group(); break;
    default: break;
    }
    beginning_ = op_ == op_open || op_ == op_or;
}

const char* Compiler::run() {
    // The buffer is kept and written over, so this also serves a record that has a program
    // already. The old map of first characters no longer fits, hence fastmap_accurate is cleared.
    re_->used = 0;
    re_->num_registers = 1;
    re_->uses_registers = false;
    re_->fastmap_accurate = false;
    re_->errmsg = nullptr;
    re_->anchor = 0;
    do {
        read_operator();
        if (error_) return error_;
        enter_level(precedences[op_]);
        emit_operator();
        if (error_) return error_;
    } while (op_ != op_end);
    if (depth_ > 0) return badly_placed_parenthesis;
    emit({Cend});
    if (error_) return error_;
    return optimise_loops(re_) ? nullptr : "Optimization error";
}

} // namespace

const char* b_re_compile_pattern(b_regex_t* re, const unsigned char* pattern) {
    if (!initialised) b_re_compile_initialize();
    return Compiler(re, pattern).run();
}

// --- Calls like those of POSIX --------------------------------------------------------------------------------------

static unsigned char lowered(unsigned char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<unsigned char>(c | 0x20) : c;
}

// Clears the record without freeing anything: one that holds a program must go through b_regfree
// first, and a fastmap or translate table set before the call is dropped.
int b_regcomp(b_regex_t* re, const char* pattern, int cflags) {
    *re = {};
    re->cflags = cflags;
    if (!initialised) b_re_compile_initialize();
    std::string text = pattern;
    if (cflags & REG_ICASE_FLAG) {
        bool quoted = false;
        for (char& c : text) {
            auto byte = static_cast<unsigned char>(c);
            // \W isn't \w.
            if (!quoted || quoted_operators[byte] == op_character) c = static_cast<char>(lowered(byte));
            // The second of two backslashes is itself quoted and quotes nothing, so the W in \\W
            // is an ordinary letter and becomes small.
            quoted = c == '\\' && !quoted;
        }
    }
    const char* error = b_re_compile_pattern(re, reinterpret_cast<const unsigned char*>(text.c_str()));
    // optimise_loops may have left a more exact text, which is preferred to the returned one.
    if (!re->errmsg) re->errmsg = error;
    return error || re->errmsg ? -1 : 0;
}

// The end mark takes one entry: two entries give the whole match and the mark, one gives the mark
// alone, and even with 0 there must be room for it. The list stops at the first group that took no
// part.
void re_registers_to_regmatch(const b_re_registers* registers, b_regmatch_t match[], size_t entries) {
    size_t i = 0;
    for (; i + 1 < entries && i < B_RE_NREGS && registers->start[i] >= 0; i++) {
        match[i] = {registers->start[i], registers->end[i]};
    }
    match[i] = {-1, -1};
}

int b_regexec(b_regex_t* re, const char* text, size_t entries, b_regmatch_t match[], int) {
    b_re_registers registers;
    int length = static_cast<int>(strlen(text));
    // With `length` as the range a match may also begin at the text's very end, where only an
    // empty one fits. A damaged program (-2) and no match (-1) both come out as -1.
    if (b_re_search(re, reinterpret_cast<const unsigned char*>(text), length, 0, length, &registers) < 0) return -1;
    re_registers_to_regmatch(&registers, match, entries);
    return 0;
}

// Returns 0 in every case, not the size needed as POSIX regerror does. A longer text is cut to
// size - 1 bytes and the NUL.
size_t b_regerror(int, const b_regex_t* re, char* buffer, size_t size) {
    if (size == 0) return 0;
    const char* text = re->errmsg ? re->errmsg : "";
    size_t length = std::min(strlen(text), size - 1);
    memcpy(buffer, text, length);
    buffer[length] = 0;
    return 0;
}

// fastmap and translate are the caller's and stay. `allocated` has to fall to 0 with the buffer,
// or make_room would find room in memory that is gone.
void b_regfree(b_regex_t* re) {
    free_and_null_pool_memory(re->lcase);
    bfree_and_null(re->buffer);
    re->allocated = 0;
    re->used = 0;
}
