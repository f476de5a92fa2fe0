// The simple form of a file set: names with option letters, and exclusion patterns, as lists in the find packet. The
// file daemon describes its file sets by blocks instead (findlib/find.h) and leaves these lists empty.
#pragma once

#include <cstring>

#include "findlib/find.h"

struct s_included_file {
    s_included_file* next;
    uint32_t options; // FindOption bits
    uint32_t algo;
    int level;
    int len;     // of the name
    int pattern; // it holds a wildcard
    char VerifyOpts[20];
    char fname[1]; // without trailing slashes
};

struct s_excluded_file {
    s_excluded_file* next;
    int len;
    char fname[1];
};

// The option letters end at the first blank; "V" takes all letters up to a ':' (or the end), "Z" the one behind it:
//   0 a nothing   A ACLs   K no access time   M MD5   S SHA1   V verify options   X attributes
//   Z0-Z9 GZIP   Zo LZO   f other file systems   h no recursion   k keep access time   m modification time alone
//   n never replace   p portable   r read FIFOs   s sparse   w replace if newer
void add_fname_to_include_list(FF_PKT* ff, int prefixed, const char* fname);

// A pattern with a '/' is matched against whole names, one without against every part of a name from a component on.
void add_fname_to_exclude_list(FF_PKT* ff, const char* fname);

// The name behind `inc` (null: the first), its options copied into the packet; null at the end.
s_included_file* get_next_included_file(FF_PKT* ff, s_included_file* inc);

int match_files(JCR* jcr, FF_PKT* ff, file_save_t* file_save); // walks the included names; results as find_files
bool file_is_included(FF_PKT* ff, const char* file);
bool file_is_excluded(FF_PKT* ff, const char* file); // asked for every entry of the walk
bool file_in_excluded_list(s_excluded_file* exc, const char* file);

void term_include_exclude_files(FF_PKT* ff); // empties the lists

// Appends option letters as far as they fit.
template<size_t SIZE>
void append_letters(char (&letters)[SIZE], const char* text) {
    size_t length = strlen(letters);
    while (*text && length < SIZE - 1) {
        letters[length++] = *text++;
    }
    letters[length] = 0;
}
