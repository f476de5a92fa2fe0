// Shell wildcard patterns. The declaration and the flags are the system's own header's; the function behind them is
// this library's, so that every daemon matches names alike: without locale, with these rules only.
//
//   *  any text     ?  any character     [a-z]  [!a-z]  [^a-z]  one of a set, or none of it     \x  the character x
//
//   FNM_PATHNAME     '/' is matched by nothing but '/'
//   FNM_NOESCAPE     a backslash is an ordinary character
//   FNM_PERIOD       a '.' that begins the name (with FNM_PATHNAME each part of it) is matched by nothing but '.'
//   FNM_LEADING_DIR  the pattern may match a leading part of the name that a '/' follows
//   FNM_CASEFOLD     letters A to Z equal a to z
//
// Returns 0 for a match, else 1. A pattern with 64 stars or more that text follows matches nothing.
#pragma once

#include <fnmatch.h>

extern "C" int fnmatch(const char* pattern, const char* name, int flags);

static_assert(FNM_PATHNAME == 1 && FNM_NOESCAPE == 2 && FNM_PERIOD == 4 && FNM_LEADING_DIR == 8 && FNM_CASEFOLD == 16);
