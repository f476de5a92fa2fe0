// Regular expressions that consoles, bootstrap files and other daemons send. The system's regexec may need the square of
// a name's length, or hours, and can't be stopped; this matcher takes each character of the name once, with at most all
// places of the pattern, and no memory beyond the pattern's own. Its results are those of regexec: of all matches the
// one that begins first, of these the longest; groups take what they can from left to right.
//
//   characters    .  [a-z]  [^a-z]  [[:alpha:]]  \w  \W  \s  \S  \x for the character x
//   repetitions   *  +  ?  {2}  {2,}  {,5}  {2,5}
//   places        ^  $  \<  \>  \b  \B  \`  \'
//   parts         (...)  a|b
//
// Characters are those of the locale: UTF-8 or single bytes. A byte that is no character, as in a name of an older
// system, counts as one that no class has: "." takes it, so that such a file isn't left out. Back references ("(a*)\1")
// are refused.
#pragma once

#include <regex.h>
#include <wctype.h>

#include <bitset>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

class BoundedPattern {
public:
    // `options`: REG_ICASE, REG_NEWLINE or 0, as for regcomp. Returns what is wrong with the pattern, or an empty text;
    // until then it matches nothing.
    std::string compile(const char* pattern, int options = 0);

    // Whether the text holds a match. One pattern serves one thread at a time.
    bool is_in(const char* text);

    // As regexec: writes the places of the match and of the first `count` - 1 groups, -1 for those that took no part.
    // `flags`: REG_NOTBOL or 0.
    bool find(const char* text, size_t count, regmatch_t* places, int flags = 0);

    size_t size() const { return steps_.size(); } // a search costs at most this times the length of its text

private:
    friend class PatternParser;
    friend class PatternSearch;

    struct Set {
        std::bitset<256> bytes;                          // the characters that are one byte
        std::vector<std::pair<int32_t, int32_t>> ranges; // the others: from, to; in order, and apart
        std::vector<wctype_t> classes;
        bool is_negated = false; // holds for the others; `bytes` says it itself
    };

    enum Kind : uint8_t {
        character,  // `value`
        set,        // one of sets_[value]
        place,      // the condition `value` holds here
        group,      // note the position as boundary `value`
        jump,       // go on `value` steps from here
        try_next,   // go on with the next step, otherwise `value` steps from here
        try_target, // the other way round
        done,
    };
    struct Step {
        Kind kind;
        int32_t value = 0;
    };
    bool takes(const Step& step, int32_t code) const;
    void find_first_bytes();

    struct Threads { // in the order in which they are preferred
        std::vector<int32_t> steps;
        std::vector<int32_t> boundaries; // `width` for each: its begin, then two for each group
    };
    struct Branch { // still to be followed, or a boundary to be put back
        int32_t step;
        int32_t boundary;
        int32_t value;
    };

    std::vector<Step> steps_;
    std::vector<Set> sets_;
    size_t groups_ = 0;
    bool is_utf8_ = false;
    bool any_case_ = false;      // the pattern is in capitals, and so is each character that it is compared with
    bool lines_ = false;         // ^ and $ hold at each line
    bool at_line_begin_ = false; // each match begins at a "^"
    bool skips_ = false;         // a match begins with one of `first_`
    std::bitset<256> first_;

    // What a search works with; kept, so that it allocates nothing.
    Threads now_, next_;
    std::vector<int32_t> fresh_, best_; // boundaries of a new thread, of the match so far
    std::vector<uint64_t> seen_;        // the round in which a step was last reached
    uint64_t round_ = 0;
    std::vector<Branch> branches_;
};
