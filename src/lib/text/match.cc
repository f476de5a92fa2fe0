// The wildcard matcher. It runs for every file and every pattern of a file set.
#include "lib/text/match.h"

#include <array>
#include <cstring>

static constexpr int MAX_STARS = 64;
static constexpr char SPECIAL[] = "*?[\\";

namespace {

char fold(char c, int flags) {
    return (flags & FNM_CASEFOLD) && c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c;
}

// Bytes that aren't simply compared, the pattern's end among them.
constexpr auto special = [] {
    std::array<bool, 256> table{};
    for (char c : {'\0', '*', '?', '[', '\\'}) {
        table[static_cast<unsigned char>(c)] = true;
    }
    return table;
}();

struct Name {
    const char* begin;
    const char* at;

    bool on_leading_period(int flags) const {
        return *at == '.' && (flags & FNM_PERIOD) && (at == begin || ((flags & FNM_PATHNAME) && at[-1] == '/'));
    }
    // Whether '?' or a set may take the character.
    bool open_to_wildcards(int flags) const {
        return *at && !(*at == '/' && (flags & FNM_PATHNAME)) && !on_leading_period(flags);
    }
};

enum Verdict { inside, outside, no_set };

// Reads the set whose text begins at `p`, behind the '['; leaves `p` behind its ']'.
Verdict match_set(const char*& p, char wanted, int flags) {
    const char* at = p;
    bool negated = *at == '!' || *at == '^';
    if (negated) at++;
    wanted = fold(wanted, flags);
    bool found = false;
    bool slash = false;
    auto member = [&] {
        if (*at == '\\' && !(flags & FNM_NOESCAPE)) at++;
        return *at ? *at++ : '\0';
    };
    do { // the first character belongs to the set even when it is ']'
        char low = member();
        if (!low) return no_set;
        slash |= low == '/';
        char high = low;
        if (*at == '-' && at[1] && at[1] != ']') {
            at++;
            high = member();
            if (!high) return no_set;
        }
        auto value = [&](char c) { return static_cast<signed char>(fold(c, flags)); };
        found |= value(low) <= value(wanted) && value(wanted) <= value(high);
    } while (*at != ']');
    p = at + 1;
    if (slash && (flags & FNM_PATHNAME)) return outside;
    return found != negated ? inside : outside;
}

// Compares one element of the pattern, which is neither a star nor its end, with one character; then steps over it.
bool match_one(const char*& p, const Name& name, int flags) {
    char c = *p++;
    switch (c) {
    case '?': return name.open_to_wildcards(flags);
    case '[':
        if (!name.open_to_wildcards(flags)) return false;
        if (Verdict verdict = match_set(p, *name.at, flags); verdict != no_set) return verdict == inside;
        break; // never closed: an ordinary character
    case '\\':
        if (!(flags & FNM_NOESCAPE) && *p) c = *p++;
        break;
    default: break;
    }
    return *name.at && (c == *name.at || fold(c, flags) == fold(*name.at, flags));
}

// A star that only plain text follows: the name must end with that text.
bool match_tail(const char* tail, size_t tail_length, const char* text, int flags) {
    size_t length = strlen(text);
    if (length < tail_length || memcmp(text + length - tail_length, tail, tail_length) != 0) return false;
    return !(flags & FNM_PATHNAME) || !memchr(text, '/', length - tail_length);
}

} // namespace

extern "C" int fnmatch(const char* pattern, const char* text, int flags) {
    const char* p = pattern;
    Name name{text, text};
    // Where to try again: what a star takes never has to be given back to an earlier one, so one place is enough.
    const char* behind_star = nullptr;
    const char* star_end = nullptr;
    int stars = 0;
    for (;;) {
        while (*p == *name.at && !special[static_cast<unsigned char>(*p)]) {
            p++;
            name.at++;
        }
        if (*p == '*') {
            while (*p == '*') {
                p++;
            }
            if (name.on_leading_period(flags)) return FNM_NOMATCH;
            if (!*p) {
                bool part_only = (flags & FNM_PATHNAME) && !(flags & FNM_LEADING_DIR);
                return part_only && strchr(name.at, '/') ? FNM_NOMATCH : 0;
            }
            if (*p == '/' && (flags & FNM_PATHNAME)) {
                name.at = strchr(name.at, '/');
                if (!name.at) return FNM_NOMATCH;
                behind_star = nullptr;
                continue;
            }
            size_t plain = strcspn(p, SPECIAL);
            if (!p[plain] && !(flags & (FNM_LEADING_DIR | FNM_CASEFOLD))) {
                return match_tail(p, plain, name.at, flags) ? 0 : FNM_NOMATCH;
            }
            if (++stars >= MAX_STARS) return FNM_NOMATCH;
            flags &= ~FNM_PERIOD;
            behind_star = p;
            star_end = name.at;
            continue;
        }
        if (!*p) {
            if (!*name.at || ((flags & FNM_LEADING_DIR) && *name.at == '/')) return 0;
        } else if (match_one(p, name, flags)) {
            name.at++;
            continue;
        }
        if (!behind_star || !*star_end || ((flags & FNM_PATHNAME) && *star_end == '/')) return FNM_NOMATCH;
        p = behind_star;
        name.at = ++star_end;
    }
}
