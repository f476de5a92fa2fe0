// Rules by which a restore renames files: sed-like substitutions, "/regular expression/replacement/flags", separated by
// commas. The separator may also be one of ! : ; | , & % = ~ < #; a backslash takes it into the text. Flag 'i' ignores
// case. Only the first match is replaced. In the replacement $1 or \1 is what the first group matched, $0 everything.
//
// A rule keeps its last output, so one list serves one thread.
#pragma once

#include <string>

#include "lib/core/list.h"
#include "lib/core/pool.h"
#include "lib/core/types.h"
#include "lib/text/bounded_pattern.h"

struct BREGEXP {
    POOLMEM* result;      // output of the last replace; owned
    bool success;         // the last replace changed something
    char* expr;           // regular expression, NUL, replacement; owned
    char* subst;          // the replacement in `expr`
    BoundedPattern* preg; // owned
    regmatch_t regs[11];  // positions of the last match
    const char* eor;      // behind this rule in the source text; null until it was parsed

    std::string extract_regexp(const char* source); // what is wrong with it, or an empty text
    char* replace(const char* fname);               // the new name, or a copy of the old one; valid until the next call
    int compute_dest_len(const char* fname, const regmatch_t* match) const; // with its NUL; 0 without a usable match
    char* edit_subst(const char* fname, const regmatch_t* match);           // `result` must have that room
    char* return_fname(const char* fname, int length);
    void debug() const;
};

// One rule; null when it isn't a valid one. `reason`, unless null, is then told why.
BREGEXP* new_bregexp(const char* source, std::string* reason = nullptr);
void free_bregexp(BREGEXP* rule); // null is fine

// A list of rules; null when there is none, or one of them isn't valid: without it, files would land where nobody wants
// them. Free them with free_bregexps, then delete the list.
alist* get_bregexps(const char* source, std::string* reason = nullptr);
void free_bregexps(alist* rules);

// Runs a name through all rules, each on the output of the one before. True when any changed it. `*result` belongs to
// the rules (or is `fname` when the list is empty): copy it before the next call.
bool apply_bregexps(const char* fname, alist* rules, char** result);

// --- Rules from plain options ---------------------------------------------------------------------------------------
// Each option may be null. The prefix to strip is itself a regular expression and goes wherever it stands first in the
// name.

int bregexp_get_build_where_size(const char* strip_prefix, const char* add_prefix, const char* add_suffix);
char* bregexp_build_where(char* destination, int size, const char* strip_prefix, const char* add_prefix,
                          const char* add_suffix);

// Copies the text with a backslash before each separator and backslash: up to twice its length and a NUL.
char* bregexp_escape_string(char* destination, const char* source, char separator);
