// Runs compiled patterns: the matcher with its stack of failure points, and the search loop. The daemons use
// lib/text/pattern.h and bounded_pattern.h instead.
#include <algorithm>
#include <cstring>
#include <new>
#include <vector>

#include "lib/core/pool.h"
#include "lib/text/regexprogram.h"

namespace {

using Text = const unsigned char*;

// A place to go on after a failure, or the state of a register that a failure brings back.
struct Entry {
    Text text;    // failure point: null for a dummy. Register: its start
    Text end;     // register: its end
    int position; // failure point: in the program. Register: its number
    int count;    // failure point: registers saved below it, since the one before
    int level;    // when it was made; for a register: when it had changed last
    bool phantom; // failure point: made by a loop that renews it
};
static_assert(sizeof(Entry) == 32);

// Short matches stay within the first page and allocate nothing.
class Stack {
public:
    int size() const { return size_; }
    Entry& operator[](int i) { return i < PAGE ? first_[i] : more_[static_cast<size_t>(i - PAGE)]; }
    void push(const Entry& entry) {
        if (size_ < PAGE) {
            first_[size_] = entry;
        } else {
            more_.push_back(entry);
        }
        size_++;
    }
    // An index of PAGE or more lies in more_: with 257 entries the top is more_[0], and taking it
    // leaves size_ at 256 and shrinks the vector too. The stack must not be empty.
    Entry pop() {
        Entry top = (*this)[--size_];
        if (size_ >= PAGE) more_.pop_back();
        return top;
    }

private:
    static constexpr int PAGE = 256;
    Entry first_[PAGE];
    std::vector<Entry> more_;
    int size_ = 0;
};

// A value-initialised register has null pointers and changed 0. As levels begin at 1, its first
// write in a match is always saved.
struct Register {
    Text start;
    Text end;
    int changed;
};

class Matcher {
public:
    Matcher(b_regex_t* re, Text text, int size)
        : re_(re), program_(re->buffer), text_(text), end_(text + size), translate_(re->translate) {}
    int run(int position, b_re_registers* result);

private:
    static constexpr int damaged = -2;

    int report(const char* message) {
        re_->errmsg = message;
        return damaged;
    }
    bool outside(int target) const { return target < 0 || target >= re_->used; }
    static bool is_word(unsigned char c) { return b_re_syntax_table[c] & RE_WORD; }
    bool word_before() const { return t_ != text_ && is_word(t_[-1]); }
    bool word_behind() const { return t_ != end_ && is_word(*t_); }
    unsigned char translated(unsigned char c) const { return translate_ ? translate_[c] : c; }

    bool matches_character(int at, unsigned char untranslated) const;
    bool matches_test(unsigned char code) const;
    bool matches_register(int number);
    void save_register(int number);
    void push_failure(int position, Text text, bool phantom);
    void renew_failure();
    bool turned_without_progress(int loop);
    bool fail();
    void store(Text start, b_re_registers* result) const;

    b_regex_t* re_;
    const unsigned char* program_;
    const Text text_;
    const Text end_;
    const unsigned char* translate_;
    Text t_ = nullptr;
    int at_ = 0;
    int count_ = 0; // registers saved since the newest failure point
    int level_ = 1;
    Register registers_[B_RE_NREGS];
    Stack stack_;
};

// Only the text character is translated; the operand is compared as it stands in the program. The
// default case means Cnot_syntax, so the caller must have made sure that the instruction reads a
// character.
bool Matcher::matches_character(int at, unsigned char c) const {
    const unsigned char* operand = program_ + at + 1;
    switch (program_[at]) {
    case Cexact: return translated(c) == *operand;
    case Cany: return c != '\n';
    case Cset: return in_set(operand, translated(c));
    case Csyntax: return (b_re_syntax_table[translated(c)] & *operand) != 0;
    default: return (b_re_syntax_table[translated(c)] & *operand) == 0;
    }
}

// Tests of a place, which read nothing.
bool Matcher::matches_test(unsigned char code) const {
    switch (code) {
    case Cline_begin: return t_ == text_ || t_[-1] == '\n';
    case Cline_end: return t_ == end_ || *t_ == '\n';
    case Cbuf_begin: return t_ == text_;
    case Cbuf_end: return t_ == end_;
    case Cword_begin: return word_behind() && !word_before();
    case Cword_end: return word_before() && !word_behind();
    case Cword_boundary: return t_ == text_ || t_ == end_ || word_before() != word_behind();
    default: return t_ != text_ && t_ != end_ && word_before() == word_behind();
    }
}

// A group that wasn't both opened and closed doesn't match, not even as an empty text. The lengths
// are compared first, so a group of three characters fails when two are left. After a mismatch
// halfway t_ has already moved, but fail() sets it anew.
bool Matcher::matches_register(int number) {
    if (number >= re_->num_registers) return false;
    const Register& group = registers_[number];
    if (!group.start || !group.end || group.end - group.start > end_ - t_) return false;
    for (Text p = group.start; p < group.end; p++, t_++) {
        if (translated(*p) != translated(*t_)) return false;
    }
    return true;
}

// Puts the old value on the stack before the caller overwrites it, at most once per level. At
// level 3, a register last changed at level 1 is pushed with that 1 and marked 3. A second change
// at level 3 pushes nothing, since going back needs only the oldest value.
void Matcher::save_register(int number) {
    Register& group = registers_[number];
    if (group.changed >= level_) return;
    stack_.push({group.start, group.end, number, 0, group.changed, false});
    group.changed = level_;
    count_++;
}

// Closes the current run of saved registers: their number goes into the point, and counting starts
// anew above it. Read from the top, the stack is count_ registers, a point, as many registers as
// that point's count, the next point and so on.
void Matcher::push_failure(int position, Text text, bool phantom) {
    stack_.push({text, nullptr, position, count_, level_, phantom});
    count_ = 0;
    level_++;
}

// Lets the loop's failure point follow the text: one point for all turns.
void Matcher::renew_failure() {
    // A point that is no phantom stays, and a phantom with the same target goes on top of it.
    // Later turns find that phantom and only move it.
    Entry newest = stack_[stack_.size() - count_ - 1];
    if (!newest.phantom) {
        push_failure(newest.position, t_, true);
        return;
    }
    // These values belong to the place that the point is about to leave. The registers as they are
    // now suit the new place, so the old values are dropped and not brought back.
    for (; count_ > 0; count_--) {
        stack_.pop();
    }
    stack_[stack_.size() - 1].text = t_;
    // A register changed in the turn just ended carries the old level. Without a new one
    // save_register would take it for saved, though its entry has just been dropped.
    level_++;
}

// Whether the loop that begins at `loop` has just taken nothing. It would go on so for ever.
bool Matcher::turned_without_progress(int loop) {
    // The loop's failure point is known by its target. Each step down also passes the registers
    // below a point: with 6 entries and count_ 2 the newest point is at 3, and if its count is 1,
    // the next is at 1. The null text of a dummy never equals t_, so a loop entered through one
    // gets another turn.
    int behind = jump_target(program_, loop);
    for (int i = stack_.size() - count_ - 1; i >= 0; i -= stack_[i].count + 1) {
        if (stack_[i].position == behind) return stack_[i].text == t_;
    }
    return false;
}

// Goes back to the newest failure point. False when there is none left.
bool Matcher::fail() {
    for (;;) {
        for (; count_ > 0; count_--) {
            Entry saved = stack_.pop();
            registers_[saved.position] = {saved.text, saved.end, saved.level};
        }
        if (stack_.size() == 0) return false;
        Entry point = stack_.pop();
        count_ = point.count;
        level_ = point.level;
        // A dummy is no place to resume. It is dropped, and the next round brings back the
        // registers saved below it, whose number has just been restored.
        if (point.text) {
            at_ = point.position;
            t_ = point.text;
            return true;
        }
    }
}

void Matcher::store(Text start, b_re_registers* result) const {
    result->start[0] = static_cast<int32_t>(start - text_);
    result->end[0] = static_cast<int32_t>(t_ - text_);
    for (int i = 1; i < B_RE_NREGS; i++) {
        bool set = i < re_->num_registers && registers_[i].start && registers_[i].end;
        result->start[i] = set ? static_cast<int32_t>(registers_[i].start - text_) : -1;
        result->end[i] = set ? static_cast<int32_t>(registers_[i].end - text_) : -1;
    }
}

int Matcher::run(int position, b_re_registers* result) {
    const Text start = text_ + position;
    t_ = start;
    std::fill_n(registers_, re_->num_registers, Register{});
    for (;;) {
        unsigned char code = program_[at_];
        int size = instruction_size(code);
        if (size == 0 || at_ + size > re_->used) return report(unknown_opcode);
        unsigned char operand = size > 1 ? program_[at_ + 1] : 0;
        int target = size == JUMP_SIZE ? jump_target(program_, at_) : 0;
        bool matched = true;
        switch (code) {
        case Cend:
            if (result) store(start, result);
            return static_cast<int>(t_ - start);
        case Cset:
        case Cexact:
        case Cany:
        case Csyntax:
        case Cnot_syntax: matched = t_ != end_ && matches_character(at_, *t_++); break;
        case Cgroup_open:
            save_register(operand);
            registers_[operand].start = t_;
            break;
        case Cgroup_close:
            save_register(operand);
            registers_[operand].end = t_;
            break;
        case Cbackref: matched = matches_register(operand); break;
        case Cjump:
        case Cloop_jump:
            if (outside(target)) return report("Regex VM jump out of bounds (Cjump)");
            // After a turn that took no text the jump isn't taken: matched is still true, so the
            // program goes on behind the loop.
            if (target < at_ && program_[target] == Cfailure_jump && turned_without_progress(target)) break;
            at_ = target;
            continue;
        case Cfailure_jump:
            if (outside(target)) return report("Regex VM jump out of bounds (Cfailure_jump)");
            push_failure(target, t_, false);
            break;
        case Cupdate_jump:
            if (outside(target)) return report("Regex VM jump out of bounds (Cjump)");
            renew_failure();
            at_ = target;
            continue;
        // Borrows the target of the failure jump right behind this instruction: a dummy at 10,
        // followed by a displacement of 5 at 13, gives 13 + 3 + 5 = 21. The null text keeps fail()
        // from resuming there, so the first turn can't be left out, but renew_failure can still
        // take the target from the point.
        case Cdummy_failure_jump: {
            int behind = jump_target(program_, at_ + JUMP_SIZE);
            if (outside(behind)) return report("Regex VM jump out of bounds (Cdummy_failure_jump failuredest)");
            if (outside(target)) return report("Regex VM jump out of bounds (Cdummy_failure_jump code)");
            push_failure(behind, nullptr, false);
            at_ = target;
            continue;
        }
        case Crepeat1:
            if (outside(target)) return report("Regex VM jump out of bounds (Crepeat1)");
            if (!reads_one_character(program_[target])) return report(unknown_opcode);
            // Takes as many characters as match, without a point for each. renew_failure then
            // leaves a single one at the end of the run, with the target of the newest point, and
            // fail() resumes there at once.
            while (t_ != end_ && matches_character(target, *t_)) {
                t_++;
            }
            renew_failure();
            matched = false; // resumes behind the loop, where the run ends
            break;
        default: matched = matches_test(code);
        }
        if (matched) {
            at_ += size;
        } else if (!fail()) {
            return -1;
        }
    }
}

} // namespace

int b_re_match(b_regex_t* re, const unsigned char* text, int size, int position, b_re_registers* registers) {
    // The position may equal size, because an empty match can lie at the end. The result is -1 for
    // no match, and -2 for a damaged program or a stack that found no memory.
    if (position < 0 || position > size || re->used == 0) return -1;
    try {
        return Matcher(re, text, size).run(position, registers);
    } catch (const std::bad_alloc&) {
        return -2;
    }
}

// The text in small letters, in the record's own buffer.
static const unsigned char* lower_text(b_regex_t* re, const unsigned char* text, int& size) {
    // The text ends at its first NUL here, and the caller's size shrinks with it: the bytes A, B,
    // NUL, C leave a size of 2. Bytes are changed one for one, so offsets found in the copy hold
    // for the original.
    size = static_cast<int>(strnlen(reinterpret_cast<const char*>(text), static_cast<size_t>(size)));
    if (!re->lcase) re->lcase = get_pool_memory(PM_FNAME);
    re->lcase = check_pool_memory_size(re->lcase, size + 1);
    for (int i = 0; i < size; i++) {
        unsigned char c = text[i];
        re->lcase[i] = static_cast<char>(c >= 'A' && c <= 'Z' ? c | 0x20 : c);
    }
    re->lcase[size] = 0;
    return reinterpret_cast<const unsigned char*>(re->lcase);
}

int b_re_search(b_regex_t* re, const unsigned char* text, int size, int position, int range,
                b_re_registers* registers) {
    if (re->cflags & REG_ICASE_FLAG) text = lower_text(re, text, size);
    if (re->fastmap && !re->fastmap_accurate) {
        b_re_compile_fastmap(re);
        if (re->errmsg) return -2;
    }
    // With can_be_null 1 the map isn't used at all. With 0 even the end of the text is passed over
    // below, as no character is left there for a match to begin with.
    const unsigned char* map = re->fastmap && re->can_be_null != 1 ? re->fastmap : nullptr;
    int step = range < 0 ? -1 : 1;
    // The last place is tried too: position 5 with range 3 covers 5 to 8, with range -3 it covers
    // 5 down to 2, and range 0 tries one place.
    int last = position + range;
    if (re->anchor == 2) {
        if (position != 0) return -1;
        last = 0;
    }
    for (;; position += step) {
        // A backward search may begin behind the text. Nothing is read at such places and
        // b_re_match answers -1, so the loop comes down to size.
        if (step > 0 ? position > last || position > size : position < last || position < 0) return -1;
        if (map && position < size && position >= 0) {
            unsigned char c = text[position];
            if (!map[re->translate ? re->translate[c] : c]) continue;
        }
        if (map && position == size && re->can_be_null == 0) continue;
        if (re->anchor == 1 && position > 0 && position <= size && text[position - 1] != '\n') continue;
        int length = b_re_match(re, text, size, position, registers);
        if (length != -1) return length < 0 ? length : position;
    }
}
