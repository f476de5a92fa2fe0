// The cost of a regular expression, counted without compiling it.
#include "lib/text/pattern.h"

#include <algorithm>
#include <cctype>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <vector>

namespace {

// At these limits the worst pattern takes some 30 MB and a second, and a thread's usual stack.
constexpr size_t MAX_GROUPS = 200;      // open at once
constexpr uint64_t MAX_NODES = 20000;   // characters, after copying
constexpr uint64_t MAX_BRANCHES = 1000; // places where a match may go on in two ways

struct Cost {
    uint64_t nodes = 0;
    uint64_t branches = 0;

    void add(const Cost& other) {
        nodes += other.nodes;
        branches += other.branches;
    }
    void repeat(uint64_t copies, uint64_t more_branches) {
        nodes *= copies;
        branches = branches * copies + more_branches;
    }
    bool is_affordable() const { return nodes <= MAX_NODES && branches <= MAX_BRANCHES; }
};

struct Group {
    Cost before; // all but the last item
    Cost last;   // what a repetition would repeat

    void begin_item(const Cost& item) {
        before.add(last);
        last = item;
    }
    Cost total() const {
        Cost sum = before;
        sum.add(last);
        return sum;
    }
};

// Behind a bracket expression that begins at `p`; at the text's end when nothing closes it.
const char* skip_bracket(const char* p) {
    p++;
    if (*p == '^') p++;
    if (*p == ']') p++;
    while (*p && *p != ']') {
        if (*p == '[' && p[1] && strchr(":.=", p[1])) { // "[:alpha:]"
            const char end[] = {p[1], ']', 0};
            const char* behind = strstr(p + 2, end);
            if (!behind) return p + strlen(p);
            p = behind + 1;
        }
        p++;
    }
    return *p ? p + 1 : p;
}

// Reads "{3}", "{3,}", "{,5}" or "{3,5}" into the item's cost. Returns what follows, or `p` when it is none.
const char* read_interval(const char* p, Cost& item) {
    char* end;
    const char* q = p + 1;
    auto number = [&](uint64_t otherwise) {
        if (!isdigit(static_cast<unsigned char>(*q))) return otherwise;
        uint64_t value = std::min<uint64_t>(strtoull(q, &end, 10), RE_DUP_MAX + 1);
        q = end;
        return value;
    };
    const uint64_t least = number(0);
    uint64_t most = least;
    if (*q == ',') {
        q++;
        most = number(least + 1);
    }
    if (*q != '}') return p;
    item.repeat(std::max<uint64_t>({least, most, 1}), most > least ? most - least : 1);
    return q + 1;
}

bool is_affordable_pattern(const char* pattern) {
    std::vector<Group> groups(1);
    for (const char* p = pattern; *p;) {
        Group& group = groups.back();
        const char* next = p + 1;
        switch (*p) {
        case '(':
            if (groups.size() > MAX_GROUPS) return false;
            groups.emplace_back();
            break;
        case ')':
            if (groups.size() > 1) {
                Cost inside = group.total();
                inside.add({1, 1});
                groups.pop_back();
                groups.back().begin_item(inside);
            }
            break;
        case '|': group.begin_item({1, 1}); break;
        case '*':
        case '?': group.last.repeat(1, 1); break;
        case '+': group.last.repeat(2, 1); break;
        case '{':
            next = read_interval(p, group.last);
            if (next == p) next = p + 1;
            break;
        case '[':
            next = skip_bracket(p);
            group.begin_item({1, 0});
            break;
        case '\\':
            if (p[1]) next = p + 2;
            group.begin_item({1, 0});
            break;
        default: group.begin_item({1, 0});
        }
        if (!groups.back().total().is_affordable()) return false;
        p = next;
    }
    // Groups that nothing closes are for the compiler to refuse.
    return true;
}

} // namespace

int compile_pattern(regex_t* compiled, const char* pattern, int options) {
    return is_affordable_pattern(pattern) ? regcomp(compiled, pattern, options) : REG_ESIZE;
}
