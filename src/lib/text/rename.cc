// Rename rules of a restore.
#include "lib/text/rename.h"

#include <libintl.h>

#include <algorithm>
#include <cstring>

#include "lib/messages/report.h"

// A rule may repeat a name any number of times. What is longer than this is cut; no system takes such a name either way.
static constexpr size_t LONGEST_RESULT = 200000;
static constexpr size_t MAX_STEPS = 20000; // of all rules of a list together, which a name may have to take

static constexpr char strip_prefix_rule[] = "!%s!!i";
// The group puts back the last character, which the match has taken: with .old, a.txt becomes
// a.txt.old. A name that ends in a slash doesn't match and gets no suffix.
static constexpr char add_suffix_rule[] = "!([^/])$!$1%s!";
static constexpr char add_prefix_rule[] = "!^!%s!";

// --- One rule -------------------------------------------------------------------------------------------------------

BREGEXP* new_bregexp(const char* source, std::string* reason) {
    DMSG(500, "bregexp: creating new bregexp object\n");
    // Zeroed, so that a rule given up halfway reaches free_bregexp with null in each pointer that
    // wasn't set yet.
    auto* rule = static_cast<BREGEXP*>(bcalloc(1, sizeof(BREGEXP)));
    if (std::string error = rule->extract_regexp(source); !error.empty()) {
        DMSG(100, "bregexp: extract_regexp error\n");
        if (reason) *reason = std::move(error);
        free_bregexp(rule);
        return nullptr;
    }
    rule->result = get_pool_memory(PM_FNAME);
    *rule->result = 0;
    return rule;
}

void free_bregexp(BREGEXP* rule) {
    if (!rule) return;
    DMSG(500, "bregexp: freeing BREGEXP object\n");
    bfree_and_null(rule->expr);
    free_and_null_pool_memory(rule->result);
    // Freeing the rule's memory runs no destructor, so the pattern, which was made with new, has
    // to be deleted first.
    delete rule->preg;
    bfree(rule);
}

// Copies one part up to the separator. Returns where the source goes on, or null when the separator is missing.
static const char* copy_part(const char* source, char separator, char*& target) {
    for (; *source != separator; source++) {
        // A backslash is dropped only before the separator or another backslash, so the pattern
        // keeps its own escapes: with ! as separator, a\!b\.c becomes a!b\.c.
        if (*source == '\\' && (source[1] == separator || source[1] == '\\')) source++;
        if (!*source) return nullptr;
        *target++ = *source;
    }
    *target++ = 0;
    return source + 1;
}

std::string BREGEXP::extract_regexp(const char* source) {
    static constexpr char form[] = "A rule has the form !from!to!";
    // The test for an empty source must come before strchr, which would find the NUL at the end of
    // its list.
    if (!source || !*source || !strchr("!:;|,&%=~/<#", *source)) return form;
    const char separator = *source;
    // Enough for both parts: each needs its length and a NUL, and has a separator behind it in the
    // source. The 6 characters of !ab!c! fill 5 bytes.
    expr = static_cast<char*>(bmalloc(strlen(source) + 1));
    char* target = expr;
    const char* p = copy_part(source + 1, separator, target);
    if (!p) return form;
    subst = target;
    p = copy_part(p, separator, target);
    if (!p) return form;

    int options = REG_NEWLINE;
    while (*p) {
        char flag = *p++;
        if (flag == 'i') {
            options |= REG_ICASE;
        } else if (flag != 'g' && flag != separator) {
            // By now p has passed that character, for instance a comma, so eor stands behind it.
            break; // whatever stands between two rules
        }
    }
    preg = new BoundedPattern;
    std::string error = preg->compile(expr, options);
    if (!error.empty()) DMSG(100, "bregexp: compile error: %s\n", error.c_str());
    eor = p;
    return error;
}

char* BREGEXP::return_fname(const char* fname, int length) {
    result = check_pool_memory_size(result, length + 1);
    memcpy(result, fname, static_cast<size_t>(length));
    result[length] = 0;
    return result;
}

// The name must not be this rule's own result, which is written while fname is still read. Without
// a match the result is a plain copy, so the caller gets the rule's buffer either way.
char* BREGEXP::replace(const char* fname) {
    success = false;
    int length = static_cast<int>(strlen(fname));
    // Any failure leaves the positions of an earlier match behind.
    if (!preg->find(fname, std::size(regs), regs)) {
        DMSG(500, "bregexp: regex mismatch\n");
        return return_fname(fname, length);
    }
    int size = compute_dest_len(fname, regs);
    // An empty new name still has size 1 for its NUL, so 0 can only mean failure.
    if (size == 0) {
        DMSG(100, "bregexp: error in substitution\n");
        return return_fname(fname, length);
    }
    result = check_pool_memory_size(result, size);
    edit_subst(fname, regs);
    // Set for each replacement made, even if the new name equals the old one.
    success = true;
    DMSG(500, "bregexp: len = %i, result_len = %i\n", size, static_cast<int>(strlen(result)));
    return result;
}

// Calls `add(text, length)` for each piece of the expanded replacement.
template<class Add>
static void expand(const char* subst, const char* fname, const regmatch_t* match, Add add) {
    for (const char* p = subst; *p; p++) {
        // Just one digit belongs to a reference, so $12 is group 1 followed by a 2, and no group
        // above 9 is asked for. A $ or backslash before anything else is copied, and a group that
        // took no part adds nothing.
        if ((*p != '$' && *p != '\\') || p[1] < '0' || p[1] > '9') {
            add(p, 1);
            continue;
        }
        p++;
        const regmatch_t& group = match[*p - '0'];
        if (group.rm_so >= 0 && group.rm_eo >= 0) add(fname + group.rm_so, group.rm_eo - group.rm_so);
    }
}

int BREGEXP::compute_dest_len(const char* fname, const regmatch_t* match) const {
    if (!fname || !match || match[0].rm_so < 0) return 0;
    // For the rule !o+!a$0! and the name foo.c: 5 characters, less the 2 matched, plus 3 for aoo,
    // make 6 for faoo.c, and 7 with the NUL.
    size_t length = strlen(fname) - static_cast<size_t>(match[0].rm_eo - match[0].rm_so);
    expand(subst, fname, match, [&](const char*, int count) { length += static_cast<size_t>(count); });
    return static_cast<int>(std::min(length, LONGEST_RESULT)) + 1;
}

char* BREGEXP::edit_subst(const char* fname, const regmatch_t* match) {
    char* target = result;
    auto add = [&](const char* text, size_t count) {
        // Cuts at the same limit that compute_dest_len used for the room. After 199990 characters
        // a piece of 50 gives only 10, and later pieces give none.
        count = std::min(count, LONGEST_RESULT - static_cast<size_t>(target - result));
        memcpy(target, text, count);
        target += count;
    };
    add(fname, static_cast<size_t>(match[0].rm_so));
    expand(subst, fname, match, [&](const char* text, int count) { add(text, static_cast<size_t>(count)); });
    add(fname + match[0].rm_eo, strlen(fname + match[0].rm_eo));
    *target = 0;
    return result;
}

void BREGEXP::debug() const {
    printf("expr=[%s]\n", expr);
    printf("subst=[%s]\n", subst);
    printf("result=%s\n", result ? result : gettext("*None*"));
}

// --- Lists of rules -------------------------------------------------------------------------------------------------

alist* get_bregexps(const char* source, std::string* reason) {
    auto* rules = new alist(10, false);
    size_t steps = 0;
    while (BREGEXP* rule = new_bregexp(source, reason)) {
        // Appended before the checks, so that the clean-up at the end frees this rule too.
        rules->append(rule);
        source = rule->eor + strspn(rule->eor, " \t\r\n");
        steps += rule->preg->size() + 20; // a rule costs something, however short it is
        if (steps > MAX_STEPS) {
            if (reason) *reason = "There are too many rules";
            break;
        }
        if (!*source) return rules;
    }
    free_bregexps(rules);
    delete rules;
    return nullptr;
}

void free_bregexps(alist* rules) {
    DMSG(500, "bregexp: freeing all BREGEXP object\n");
    for (BREGEXP* rule : items_of<BREGEXP>(rules)) {
        free_bregexp(rule);
    }
}

bool apply_bregexps(const char* fname, alist* rules, char** result) {
    bool changed = false;
    char* name = const_cast<char*>(fname);
    for (BREGEXP* rule : items_of<BREGEXP>(rules)) {
        // Each rule writes into its own buffer, so the output of the one before can be read
        // meanwhile.
        name = rule->replace(name);
        changed |= rule->success;
    }
    DMSG(500, "bregexp: fname=%s ret=%s\n", fname, name);
    *result = name;
    return changed;
}

// --- Rules from plain options ---------------------------------------------------------------------------------------

char* bregexp_escape_string(char* destination, const char* source, char separator) {
    char* target = destination;
    for (; *source; source++) {
        if (*source == separator || *source == '\\') *target++ = '\\';
        *target++ = *source;
    }
    *target = 0;
    return destination;
}

int bregexp_get_build_where_size(const char* strip_prefix, const char* add_prefix, const char* add_suffix) {
    size_t size = 2;
    // Escaping can double an option, which is why the sum is doubled in the end. A prefix /a to
    // strip gives 2 + 2 + 6 = 10 and so 20, more than !/a!!i needs.
    size += strip_prefix ? strlen(strip_prefix) + strlen(strip_prefix_rule) : 0;
    size += add_prefix ? strlen(add_prefix) + strlen(add_prefix_rule) : 0;
    size += add_suffix ? strlen(add_suffix) + strlen(add_suffix_rule) : 0;
    DMSG(200, "bregexp_get_build_where_size = %i\n", static_cast<int>(size * 2));
    return static_cast<int>(size * 2);
}

char* bregexp_build_where(char* destination, int size, const char* strip_prefix, const char* add_prefix,
                          const char* add_suffix) {
    POOL_MEM escaped(PM_FNAME);
    int length = 0;
    *destination = 0;
    auto add = [&](const char* option, auto format) {
        if (!option) return;
        escaped.check_size(static_cast<int>(strlen(option)) * 2 + 1);
        bregexp_escape_string(escaped.c_str(), option, '!');
        if (length > 0 && length < size - 1) destination[length++] = ',';
        length += bsnprintf(destination + length, size - length, runtime_format(format), escaped.c_str());
    };
    // The order counts: stripping must see the original name and not a prefix just added. With
    // /home to strip, suffix .bak and prefix /tmp/x, the name /home/a becomes /a, then /a.bak,
    // then /tmp/x/a.bak.
    add(strip_prefix, strip_prefix_rule);
    add(add_suffix, add_suffix_rule);
    add(add_prefix, add_prefix_rule);
    return destination;
}
