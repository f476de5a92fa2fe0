// The compiler and the matcher of patterns from outside.
#include "lib/text/bounded_pattern.h"

#include <langinfo.h>
#include <wchar.h>

#include <algorithm>
#include <cctype>
#include <cstddef>
#include <cstring>
#include <iterator>

#include "lib/text/ascii.h"

// A pattern costs what it is long; repetitions like "a{1000}" may add this many steps. The work for a name is at most
// its length times all steps.
static constexpr size_t MAX_COPIED_STEPS = 4000;
// Looked at by has_room, before steps are added and not after, so the list may end somewhat above
// this number. It also keeps every jump distance far inside int32_t.
static constexpr size_t MAX_STEPS = 20000;
static constexpr int MAX_OPEN_GROUPS = 200; // each is a call of the compiler

namespace {

// Kept as the value of a `place` step and decided by PatternSearch::is_at, whose default branch
// stands for no_word_edge: another entry needs its own case there.
enum Place : uint8_t {
    line_begin,
    line_end,
    text_begin,
    text_end,
    word_begin,
    word_end,
    word_edge,
    no_word_edge,
};

constexpr struct {
    char letter;
    Place place;
} PLACES[] = {{'`', text_begin}, {'\'', text_end}, {'<', word_begin},
              {'>', word_end},   {'b', word_edge}, {'B', no_word_edge}};

// --- Characters -----------------------------------------------------------------------------------------------------

constexpr int32_t NO_CHARACTER = 0x40000000; // and the byte

struct Character {
    int32_t code;
    int32_t size; // in bytes
};

// The character at `at`; the text ends with a NUL.
Character read_character(const char* at, bool is_utf8) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(at);
    const int32_t first = bytes[0];
    if (!is_utf8 || first < 0x80) return {first, 1};
    // A byte that begins no proper character counts as one of its own. 0xFF becomes 0x400000FF,
    // which is above every Unicode code point, so it equals the same stray byte in a pattern and
    // no real character.
    const Character none{NO_CHARACTER | first, 1};
    const int32_t size = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
    int32_t code = first & (0x7F >> size);
    for (int32_t i = 1; i < size; i++) {
        // The NUL at the end isn't a continuation byte either, so a character cut off by the end
        // of the text stops here and nothing behind the NUL is read.
        if ((bytes[i] & 0xC0) != 0x80) return none;
        code = code << 6 | (bytes[i] & 0x3F);
    }
    // The smallest code that needs `size` bytes. E0 80 AF would give 0x2F, which is below 0x800:
    // such a longer spelling of '/' is three stray bytes instead, and doesn't match a '/'.
    constexpr int32_t least[] = {0, 0, 0x80, 0x800, 0x10000};
    const bool is_surrogate = code >= 0xD800 && code < 0xE000;
    return first < 0xC2 || code < least[size] || code > 0x10FFFF || is_surrogate ? none : Character{code, size};
}

// The <wctype.h> functions want a wide character. In UTF-8 the code is used as one; in other
// encodings it is a byte, which btowc turns into one, or into WEOF, which is in no class.
wint_t wide(int32_t code, bool is_utf8) {
    return is_utf8 || code < 0x80 ? static_cast<wint_t>(code) : btowc(code);
}

// Ignoring case means that pattern and text are both turned into capitals with this function
// before they are compared. Changing it for one side alone would lose matches. Below 0x80 the
// locale has no say, and stray bytes stay as they are.
int32_t capital(int32_t code, bool is_utf8) {
    if (code < 0x80) return code >= 'a' && code <= 'z' ? code - 32 : code;
    if (code & NO_CHARACTER) return code;
    return is_utf8 ? static_cast<int32_t>(towupper(static_cast<wint_t>(code))) : toupper(code);
}

bool is_word(int32_t code, bool is_utf8) {
    if (code < 0x80) return is_letter(code) || is_digit(code) || code == '_';
    return !(code & NO_CHARACTER) && iswalnum(wide(code, is_utf8));
}

std::string reason_of(int error) {
    char text[200];
    regerror(error, nullptr, text, sizeof(text));
    return text;
}

} // namespace

// --- Compiling ------------------------------------------------------------------------------------------------------

// One pass over the text that appends steps. A repetition or an alternative puts a step in front of what it holds: jumps
// are counted from their own step, so nothing else changes by that.
class PatternParser {
public:
    using Step = BoundedPattern::Step;
    using Set = BoundedPattern::Set;

    // Writes straight into the pattern's own steps, sets and group count. is_utf8_ and any_case_
    // are copied here, so compile must have set them before.
    PatternParser(BoundedPattern& pattern, const char* text)
        : pattern_(pattern), steps_(pattern.steps_), p_(text), is_utf8_(pattern.is_utf8_),
          any_case_(pattern.any_case_) {}

    // An empty result means success. At depth 0 a ')' is an ordinary character, so
    // read_alternatives comes back without an error at the end of the text alone, and nothing is
    // left unread.
    std::string run() {
        if (!read_alternatives(0)) return error_;
        steps_.push_back({BoundedPattern::done});
        return {};
    }

private:
    bool fail(std::string reason) {
        error_ = std::move(reason);
        return false;
    }
    bool fail(int error) { return fail(reason_of(error)); }

    // Looked at in front of everything that adds steps or moves them.
    bool has_room() { return steps_.size() <= MAX_STEPS || fail(REG_ESIZE); }

    // "a|b" becomes: 0 try_next +3, 1 'a', 2 jump +2, 3 'b', 4 done. The first alternative is
    // preferred, and its jump leads past the other one. An empty alternative, as in "a|", adds no
    // steps and matches nothing at all, which is allowed.
    bool read_alternatives(int depth) {
        std::vector<size_t> ends; // jumps behind the last alternative
        for (;;) {
            size_t begin = steps_.size();
            if (!has_room() || !read_sequence(depth)) return false;
            if (*p_ != '|') break;
            p_++;
            // The distance covers the alternative, this step itself and the jump that is appended
            // next. Positions noted in `ends` lie in front of `begin`, so the insertion doesn't
            // move them.
            insert(begin, {BoundedPattern::try_next, distance(begin, steps_.size()) + 2});
            ends.push_back(steps_.size());
            steps_.push_back({BoundedPattern::jump});
        }
        // How far these jumps go is known when the last alternative has been read, and not
        // earlier.
        for (size_t end : ends) {
            steps_[end].value = distance(end, steps_.size());
        }
        return true;
    }

    bool read_sequence(int depth) {
        while (*p_ && *p_ != '|' && !(*p_ == ')' && depth > 0)) {
            size_t begin = steps_.size();
            bool is_place = false;
            if (!has_room() || !read_item(depth, is_place)) return false;
            // A place can't be repeated: "^*" is an error. strchr also finds the NUL that ends its
            // list, hence the second test, without which a pattern ending in "$" would fail.
            if (is_place && strchr("*+?{", *p_) && *p_) return fail(REG_BADRPT);
            // Repetitions may follow each other, as in "a+*". Each one wraps everything from
            // `begin` on, including what the one before has made of it.
            while (*p_ && strchr("*+?{", *p_)) {
                if (!has_room() || !read_repetition(begin)) return false;
            }
        }
        return true;
    }

    bool read_item(int depth, bool& is_place) {
        switch (*p_++) {
        case '(': return read_group(depth);
        case '[': return read_set();
        case '\\': return read_escape(is_place);
        case '*':
        case '+':
        case '?':
        case '{': return fail(REG_BADRPT);
        // An empty set negated: every character, but no line end when the pattern works by lines.
        case '.': add_set(Set(), true); return true;
        case '^': is_place = add_place(line_begin); return true;
        case '$': is_place = add_place(line_end); return true;
        // Put back, since the character may have several bytes and take_character must see it
        // whole.
        default: p_--; return add_character();
        }
    }

    // Group n marks its beginning with the value 2n - 1 and its end with 2n. These are indices
    // into the boundaries of a thread, where 0 is the beginning of the whole match. Numbers are
    // given at the '(', so an outer group has a lower one than those inside.
    bool read_group(int depth) {
        if (depth == MAX_OPEN_GROUPS) return fail(REG_ESIZE);
        const auto number = static_cast<int32_t>(++pattern_.groups_);
        steps_.push_back({BoundedPattern::group, number * 2 - 1});
        if (!read_alternatives(depth + 1)) return false;
        if (*p_ != ')') return fail(REG_EPAREN);
        p_++;
        steps_.push_back({BoundedPattern::group, number * 2});
        return true;
    }

    bool read_escape(bool& is_place) {
        const char c = *p_;
        if (!c) return fail(REG_EESCAPE);
        p_++;
        if (c >= '1' && c <= '9') {
            return fail(std::string("A back reference (\"\\") + c +
                        "\") isn't possible here: write out what the group may match once more");
        }
        for (const auto& known : PLACES) {
            if (known.letter == c) return is_place = add_place(known.place);
        }
        // The capital letters negate the class. \W takes a line end even when the pattern works by
        // lines, therefore `false` below; \S doesn't, because a line end is itself a space.
        if (strchr("wWsS", c)) {
            Set set;
            add_class(set, to_lower(c) == 'w' ? "alnum" : "space");
            // Must come before add_set, which flips the bits for \W.
            if (to_lower(c) == 'w') set.bytes.set('_');
            add_set(std::move(set), c == 'W' || c == 'S', false);
            return true;
        }
        p_--;
        return add_character();
    }

    // Behind '['.
    bool read_set() {
        Set set;
        const bool is_negated = *p_ == '^';
        if (is_negated) p_++;
        // A ']' directly behind "[" or "[^" is a member, not the end. If the text ends first,
        // read_member fails, so the loop isn't left at the NUL.
        const char* first = p_;
        while (*p_ != ']' || p_ == first) {
            // A '-' stands for itself as the first or last member, and may end a range, as in
            // "[+--]". Elsewhere, as in the second one of "[a-c-e]", it is an error.
            if (*p_ == '-' && p_ != first && p_[1] != ']') return fail(p_[1] ? REG_ERANGE : REG_EBRACK);
            int32_t low = 0;
            if (!read_member(set, low)) return false;
            int32_t high = low;
            if (*p_ == '-' && p_[1] != ']') {
                p_++;
                if (!read_member(set, high)) return false;
                // -1 stands for a class, which can't be either end of a range. As the upper end it
                // is caught by being less than `low`.
                if (low < 0 || high < low) return fail(REG_ERANGE);
            }
            if (low < 0) continue; // a class
            // The bits answer quickly for small codes, the ranges for the rest. "[a-é]" in UTF-8
            // sets the bits 0x61 to 0xE9 and also keeps the pair (0x61, 0xE9), because in UTF-8
            // `takes` uses the bits below 0x80 alone.
            for (int32_t i = low; i <= high && i < 256; i++) {
                set.bytes.set(static_cast<size_t>(i));
            }
            if (high >= 0x80) set.ranges.emplace_back(low, high);
        }
        p_++;
        join_ranges(set.ranges);
        add_set(std::move(set), is_negated);
        return true;
    }

    // Afterwards the ranges are sorted and don't overlap, which the binary search in `takes`
    // relies on: (0x400, 0x450) and (0x430, 0x4FF) become (0x400, 0x4FF). The results are written
    // over entries that have been read already, as `count` never gets ahead of the loop.
    static void join_ranges(std::vector<std::pair<int32_t, int32_t>>& ranges) {
        std::sort(ranges.begin(), ranges.end());
        size_t count = 0;
        for (const auto& range : ranges) {
            if (count > 0 && range.first <= ranges[count - 1].second) {
                ranges[count - 1].second = std::max(ranges[count - 1].second, range.second);
            } else {
                ranges[count++] = range;
            }
        }
        ranges.resize(count);
    }

    // One character, "[.a.]" or "[=a=]" into `value`, or a class like "[:alpha:]" into the set, and -1.
    bool read_member(Set& set, int& value) {
        if (!*p_) return fail(REG_EBRACK);
        const char kind = p_[1];
        if (*p_ != '[' || (kind != ':' && kind != '.' && kind != '=')) {
            value = take_character();
            return true;
        }
        const char end[] = {kind, ']', 0};
        const char* begin = p_ + 2;
        // The search starts one byte later, so that there is at least one byte between the marks:
        // "[::]" isn't an empty class name.
        const char* behind = *begin ? strstr(begin + 1, end) : nullptr;
        if (!behind) return fail(REG_EBRACK);
        if (kind == ':') {
            value = -1;
            p_ = behind + 2;
            return add_class(set, std::string(begin, behind)) || fail(REG_ECTYPE);
        }
        p_ = begin;
        value = take_character();
        // "[.ab.]" holds more than one character, and is refused as an unknown collating element.
        const bool is_one = p_ == behind;
        p_ = behind + 2;
        return is_one || fail(REG_ECOLLATE);
    }

    bool add_class(Set& set, std::string name) {
        // The text is turned into capitals before it is compared, so "lower" would match no
        // ordinary letter.
        if (any_case_ && (name == "lower" || name == "upper")) name = "alpha";
        const wctype_t type = wctype(name.c_str());
        if (!type) return false;
        for (int32_t i = 0; i < (is_utf8_ ? 0x80 : 256); i++) {
            if (iswctype(wide(i, is_utf8_), type)) set.bytes.set(static_cast<size_t>(i));
        }
        // For characters from 0x80 on in UTF-8 the class itself is kept, and `takes` asks iswctype
        // during the search.
        if (std::find(set.classes.begin(), set.classes.end(), type) == set.classes.end()) set.classes.push_back(type);
        return true;
    }

    // At '*', '+', '?' or '{', behind the item that begins at `begin`.
    bool read_repetition(size_t begin) {
        // With one step as the item, "a*" becomes try_next +3, 'a', try_target -1, and "a+"
        // becomes 'a', try_target -1. "a{2,4}" becomes 'a', 'a', try_next +4, 'a', try_next +2,
        // 'a', where both jumps lead behind the end. "a{0}" leaves no steps.
        int least = *p_ == '+' ? 1 : 0;
        int most = *p_ == '?' ? 1 : -1; // any number
        if (*p_++ == '{' && !read_interval(least, most)) return false;
        const std::vector<Step> item(steps_.begin() + static_cast<ptrdiff_t>(begin), steps_.end());
        const size_t copies = static_cast<size_t>(std::max({least, most, 1}));
        // Summed up over the whole pattern, so nested repetitions pay for what they multiply:
        // "(a{10}){10}" costs 2 * 9 for the inner one and, with 12 steps in the group, 13 * 9 for
        // the outer one, 135 together. The 1 is for the try_next in front of a copy.
        copied_ += (item.size() + 1) * (copies - 1);
        if (copied_ > MAX_COPIED_STEPS) {
            return fail("The repetitions are too large: write \"*\" or \"+\" in place of large numbers");
        }
        // The item is taken away and put back as often as needed. Its jumps are relative, so each
        // copy works wherever it lands, and copies of a set step share one entry in sets_.
        steps_.resize(begin);
        const int32_t length = static_cast<int32_t>(item.size());
        auto add_item = [&] { steps_.insert(steps_.end(), item.begin(), item.end()); };
        for (int i = 0; i < least; i++) {
            add_item();
        }
        if (most < 0) { // an item that matched nothing isn't tried again in the same place
            if (least == 0) {
                steps_.push_back({BoundedPattern::try_next, length + 2});
                add_item();
            }
            steps_.push_back({BoundedPattern::try_target, -length});
        }
        for (int i = least; i < most; i++) { // each further one only behind the one before
            steps_.push_back({BoundedPattern::try_next, (most - i) * (length + 1)});
            add_item();
        }
        return true;
    }

    // Behind '{'. `most` becomes -1 when there is no limit.
    bool read_interval(int& least, int& most) {
        // Gives -1 when there is no digit. The value stops at RE_DUP_MAX + 1, so a long row of
        // digits can't overflow and is still recognized as too large below.
        auto number = [&] {
            int value = -1;
            for (; is_digit(*p_); p_++) {
                value = std::min(std::max(value, 0) * 10 + (*p_ - '0'), RE_DUP_MAX + 1);
            }
            return value;
        };
        // Asked before number() moves on. "{,5}" is taken as "{0,5}", but "{}" is an error. When
        // neither ',' nor '}' follows anywhere, the brace counts as unclosed.
        const bool has_least = is_digit(*p_);
        least = std::max(number(), 0);
        most = least;
        if (*p_ == ',') {
            p_++;
            most = number();
        } else if (!has_least) {
            return fail(strpbrk(p_, ",}") ? REG_BADBR : REG_EBRACE);
        }
        if (*p_ != '}') return fail(strpbrk(p_, ",}") ? REG_BADBR : REG_EBRACE);
        p_++;
        if (most >= 0 && most < least) return fail(REG_BADBR);
        return std::max(least, most) <= RE_DUP_MAX || fail(REG_ESIZE);
    }

    int32_t take_character() {
        const Character next = read_character(p_, is_utf8_);
        p_ += next.size;
        return any_case_ ? capital(next.code, is_utf8_) : next.code;
    }
    bool add_character() {
        steps_.push_back({BoundedPattern::character, take_character()});
        return true;
    }
    // With lines, what takes all but a few characters takes no line end.
    void add_set(Set set, bool is_negated, bool leaves_line_end = true) {
        set.is_negated = is_negated;
        // The negation goes into the bits right away, so `takes` returns them as they are;
        // is_negated is for ranges and classes. The line end must be taken out after the flip,
        // which would otherwise bring it back.
        if (is_negated) set.bytes.flip();
        if (is_negated && leaves_line_end && pattern_.lines_) set.bytes.reset('\n');
        steps_.push_back({BoundedPattern::set, static_cast<int32_t>(pattern_.sets_.size())});
        pattern_.sets_.push_back(std::move(set));
    }
    bool add_place(Place place) {
        steps_.push_back({BoundedPattern::place, place});
        return true;
    }
    void insert(size_t at, Step step) { steps_.insert(steps_.begin() + static_cast<ptrdiff_t>(at), step); }
    static int32_t distance(size_t from, size_t to) { return static_cast<int32_t>(to) - static_cast<int32_t>(from); }

    BoundedPattern& pattern_;
    std::vector<Step>& steps_;
    const char* p_;
    const bool is_utf8_;
    const bool any_case_;
    size_t copied_ = 0;
    std::string error_;
};

// Takes regcomp's REG_ICASE and REG_NEWLINE and returns the reason of a failure, or an empty
// string. Whatever was compiled before is gone in either case; after a failure there are no steps,
// and `find` finds nothing.
std::string BoundedPattern::compile(const char* pattern, int options) {
    *this = BoundedPattern();
    // Asked once and kept: texts searched later are read in the encoding that was in force here.
    is_utf8_ = strcmp(nl_langinfo(CODESET), "UTF-8") == 0;
    any_case_ = options & REG_ICASE;
    lines_ = options & REG_NEWLINE;
    std::string error = PatternParser(*this, pattern).run();
    if (!error.empty()) {
        *this = BoundedPattern();
        return error;
    }
    seen_.resize(steps_.size());
    // Holds for "^a", but not for "^a|b" or "(^a)", which begin with another step. Those are
    // searched without the shortcut in next_begin.
    at_line_begin_ = steps_[0].kind == place && steps_[0].value == line_begin;
    find_first_bytes();
    return {};
}

// For character and set steps alone. With any_case_ the caller must have passed the code through
// `capital`, as the characters in the steps are capitals too.
bool BoundedPattern::takes(const Step& step, int32_t code) const {
    if (step.kind == character) return code == step.value;
    const Set& set = sets_[static_cast<size_t>(step.value)];
    if (code < (is_utf8_ ? 0x80 : 256)) return set.bytes[static_cast<size_t>(code)];
    // Finds the first range that begins behind `code`; as ranges don't overlap, the one before it
    // is the sole candidate. For 0x430 among (0x400, 0x4FF) and (0x600, 0x6FF) that is the first
    // one.
    auto behind = std::upper_bound(set.ranges.begin(), set.ranges.end(), std::pair(code, INT32_MAX));
    if (behind != set.ranges.begin() && code <= std::prev(behind)->second) return !set.is_negated;
    for (wctype_t type : set.classes) {
        // A stray byte is in no class, so a negated set takes it.
        if (!(code & NO_CHARACTER) && iswctype(static_cast<wint_t>(code), type)) return !set.is_negated;
    }
    return set.is_negated;
}

// Walks through all steps that can be reached before a character is taken, and collects the bytes
// a match can begin with. Places are passed as if they held, so there may be too many bytes but
// none is missing. When `done` is reached, an empty match is possible and no position may be
// skipped.
void BoundedPattern::find_first_bytes() {
    std::vector<bool> seen(steps_.size());
    std::vector<size_t> open{0};
    skips_ = true;
    while (!open.empty()) {
        const size_t at = open.back();
        open.pop_back();
        if (seen[at]) continue;
        seen[at] = true;
        const Step& step = steps_[at];
        // A negative distance wraps around in the cast and again in the sum, which gives the right
        // index.
        const size_t target = at + static_cast<size_t>(step.value);
        switch (step.kind) {
        case character:
        case set:
            for (int32_t i = 0; i < 256; i++) { // of a longer character any byte may be the first
                if ((is_utf8_ && i >= 0x80) || takes(step, any_case_ ? capital(i, is_utf8_) : i)) {
                    first_.set(static_cast<size_t>(i));
                }
            }
            break;
        case place:
        case group: open.push_back(at + 1); break;
        case jump: open.push_back(target); break;
        case try_next:
        case try_target:
            open.push_back(at + 1);
            open.push_back(target);
            break;
        case done: skips_ = false; break;
        }
    }
}

// --- Matching -------------------------------------------------------------------------------------------------------

// All ways through the pattern are followed at once, a thread for each step that waits for the next character. Two threads
// that reach the same step would go on alike, so only the first one stays: the one that began earlier, or chose what
// regexec prefers.
class PatternSearch {
public:
    using Pattern = BoundedPattern;

    // One number for the beginning, and two for each group that is both asked for and present:
    // with three places wanted and two groups that is 5. Fewer numbers make each thread cheaper to
    // copy.
    PatternSearch(Pattern& pattern, const char* text, size_t groups, bool at_line_begin)
        : pattern_(pattern), text_(text), length_(static_cast<int32_t>(strlen(text))),
          width_(groups == 0 ? 1 : 1 + 2 * std::min(groups - 1, pattern.groups_)), at_line_begin_(at_line_begin) {}

    // Whether there is a match. `best_` then has its boundaries, unless `any` will do; `end` is where it ends.
    bool run(bool any, int32_t& end) {
        // The working memory belongs to the pattern, so that later searches can use it again. Two
        // searches with the same pattern must therefore not run at the same time.
        std::vector<int32_t>& best = pattern_.best_;
        Pattern::Threads* now = &pattern_.now_;
        Pattern::Threads* next = &pattern_.next_;
        bool found = false;
        clear(*now);
        // The position behind the last character gets a round too: there `done` and "$" are still
        // looked at, though nothing more is taken.
        for (int32_t at = 0; at <= length_;) {
            if (now->steps.empty()) {
                if (found) break;
                const int32_t begin = next_begin(at);
                if (begin > length_) break;
                if (begin != at) clear(*now); // what was seen at the place before says nothing about this one
                at = begin;
            }
            if (!found) { // those that begin here come last
                pattern_.fresh_.assign(width_, -1);
                pattern_.fresh_[0] = at;
                follow(*now, 0, at, pattern_.fresh_.data());
            }
            // This starts a new round of marks for the next position. In the next turn the thread
            // that begins there is followed in the same round, so it gets no step that an earlier
            // thread already holds.
            clear(*next);
            Character here = read_character(text_ + at, pattern_.is_utf8_);
            if (pattern_.any_case_) here.code = capital(here.code, pattern_.is_utf8_);
            for (size_t i = 0; i < now->steps.size(); i++) {
                int32_t* mine = &now->boundaries[i * width_];
                // Threads are in order of their beginning, so all from here on begin later than
                // the match. Those with the same beginning go on, because a longer match wins:
                // "a|ab" in "ab" first ends at 1, then at 2.
                if (found && mine[0] > best[0]) break;
                const int32_t number = now->steps[i];
                const Pattern::Step& step = pattern_.steps_[static_cast<size_t>(number)];
                if (step.kind == Pattern::done) {
                    if (any) return true;
                    found = true;
                    best.assign(mine, mine + width_);
                    end = at;
                } else if (at < length_ && pattern_.takes(step, here.code)) {
                    follow(*next, number + 1, at + here.size, mine);
                }
            }
            std::swap(now, next);
            at += here.size;
        }
        return found;
    }

private:
    void clear(Pattern::Threads& threads) {
        threads.steps.clear();
        threads.boundaries.clear();
        // Makes all marks in seen_ out of date at once, without touching them.
        pattern_.round_++;
    }

    // The next position at which a match may begin; behind the end when there is none.
    int32_t next_begin(int32_t at) const {
        // A pattern that begins with "^" can go straight to the next line: in "ab\ncd" from 1 to
        // 3. When it doesn't work by lines, there is no further place.
        if (pattern_.at_line_begin_ && at > 0 && text_[at - 1] != '\n') {
            const void* line = pattern_.lines_ ? memchr(text_ + at, '\n', static_cast<size_t>(length_ - at)) : nullptr;
            return line ? static_cast<int32_t>(static_cast<const char*>(line) - text_) + 1 : length_ + 1;
        }
        if (!pattern_.skips_) return at;
        // In UTF-8 all bytes from 0x80 on are in first_ when skipping is possible, so this passes
        // ASCII alone and doesn't stop inside a character.
        while (at < length_ && !pattern_.first_[static_cast<uint8_t>(text_[at])]) {
            at++;
        }
        return at < length_ ? at : length_ + 1;
    }

    bool is_word_at(int32_t at) const {
        return at < length_ && is_word(read_character(text_ + at, pattern_.is_utf8_).code, pattern_.is_utf8_);
    }
    bool is_word_before(int32_t at) const {
        int32_t begin = at - 1;
        // Goes back over at most three continuation bytes. If the character found there doesn't
        // end exactly at `at`, the byte before is a stray one and is judged by itself.
        while (pattern_.is_utf8_ && begin > 0 && begin > at - 4 && (text_[begin] & 0xC0) == 0x80) {
            begin--;
        }
        if (begin >= 0 && begin + read_character(text_ + begin, pattern_.is_utf8_).size != at) begin = at - 1;
        return begin >= 0 && is_word_at(begin);
    }

    bool is_at(int32_t place, int32_t at) const {
        switch (place) {
        // REG_NOTBOL changes "^" at position 0 and nothing else; "\`" still holds there.
        case line_begin: return at == 0 ? at_line_begin_ : pattern_.lines_ && text_[at - 1] == '\n';
        case line_end: return at == length_ || (pattern_.lines_ && text_[at] == '\n');
        case text_begin: return at == 0;
        case text_end: return at == length_;
        case word_begin: return !is_word_before(at) && is_word_at(at);
        case word_end: return is_word_before(at) && !is_word_at(at);
        case word_edge: return is_word_before(at) != is_word_at(at);
        default: return is_word_before(at) == is_word_at(at);
        }
    }

    // Adds a thread for each step that can be reached from `first` without taking a byte, preferred ones first.
    // `boundaries` are the thread's own; they are changed on the way and put back.
    void follow(Pattern::Threads& threads, int32_t first, int32_t at, int32_t* boundaries) {
        // A stack with two kinds of entries: a step to be followed later, or, when `boundary`
        // isn't negative, an old value to be put back.
        std::vector<Pattern::Branch>& branches = pattern_.branches_;
        branches.push_back({first, -1, 0});
        while (!branches.empty()) {
            const Pattern::Branch branch = branches.back();
            branches.pop_back();
            if (branch.boundary >= 0) {
                boundaries[branch.boundary] = branch.value;
                continue;
            }
            int32_t here = branch.step;
            // Each step is entered once in a round. This ends loops without a character, as in
            // "(a*)*", and leaves a step to the preferred way, which comes first.
            while (here >= 0 && pattern_.seen_[static_cast<size_t>(here)] != pattern_.round_) {
                pattern_.seen_[static_cast<size_t>(here)] = pattern_.round_;
                const Pattern::Step& step = pattern_.steps_[static_cast<size_t>(here)];
                switch (step.kind) {
                case Pattern::place: here = is_at(step.value, at) ? here + 1 : -1; break;
                case Pattern::group:
                    if (static_cast<size_t>(step.value) < width_) {
                        // The old value lies below everything this way pushes from now on, and
                        // above the ways left open before. So the former see the new boundary and
                        // the latter the old one.
                        branches.push_back({0, step.value, boundaries[step.value]});
                        boundaries[step.value] = at;
                    }
                    here++;
                    break;
                case Pattern::jump: here += step.value; break;
                // try_next prefers the step behind it, try_target its target. Both thus favour
                // another repetition over leaving the loop.
                case Pattern::try_next:
                    branches.push_back({here + step.value, -1, 0});
                    here++;
                    break;
                case Pattern::try_target:
                    branches.push_back({here + 1, -1, 0});
                    here += step.value;
                    break;
                default: // waits for a byte, or is done
                    threads.steps.push_back(here);
                    // Thread i owns the `width_` numbers from i * width_ on, so steps and
                    // boundaries must grow together.
                    threads.boundaries.insert(threads.boundaries.end(), boundaries, boundaries + width_);
                    here = -1;
                }
            }
        }
    }

    Pattern& pattern_;
    const char* text_;
    const int32_t length_;
    const size_t width_;
    const bool at_line_begin_;
};

bool BoundedPattern::is_in(const char* text) {
    return find(text, 0, nullptr);
}

bool BoundedPattern::find(const char* text, size_t count, regmatch_t* places, int flags) {
    // Nothing was compiled, or the compiling failed.
    if (steps_.empty()) return false;
    int32_t end = 0;
    if (!PatternSearch(*this, text, count, !(flags & REG_NOTBOL)).run(count == 0, end)) return false;
    for (size_t i = 0; i < count; i++) {
        const size_t at = i * 2;
        places[i] = {-1, -1};
        if (i == 0) places[i] = {best_[0], end};
        // Places of groups that took no part, or that the pattern doesn't have, stay at -1: for
        // "(a)|b" in "b", places[1] is {-1, -1}.
        if (i > 0 && at < best_.size() && best_[at] >= 0) places[i] = {best_[at - 1], best_[at]};
    }
    return true;
}
