// Lists of included names and of exclusion patterns, and the walk over them.
#include "findlib/match.h"

#include <algorithm>
#include <cstring>

#include "lib/job/attr.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/match.h"

// --- Filling the lists ----------------------------------------------------------------------------------------------

static constexpr struct {
    char letter;
    // A row with 0 makes its letter known without setting a bit, so set_option doesn't report it.
    // V and Z have no row because read_options takes them itself.
    uint32_t option;
} option_letters[] = {
    {'0', 0},
    {'a', 0},
    {'A', FO_SAVE_ACL},
    {'K', FO_OPEN_NOATIME},
    {'M', FO_DIGEST_MD5},
    {'S', FO_DIGEST_SHA1},
    {'X', FO_SAVE_XATTR},
    {'f', FO_MULTI_FS},
    {'h', FO_NO_RECURSE},
    {'k', FO_KEEP_ATIME},
    {'m', FO_MTIME_ONLY},
    {'n', FO_REPLACE_NEVER},
    {'p', FO_PORTABLE_FMT},
    {'r', FO_READ_FIFO},
    {'s', FO_SPARSE_DATA},
    {'w', FO_REPLACE_NEWER},
};

// Bits are only ever added, so the order of letters doesn't matter; an unknown letter is reported
// and the rest still count.
static void set_option(s_included_file& inc, char letter) {
    for (auto& row : option_letters) {
        if (row.letter == letter) {
            inc.options |= row.option;
            return;
        }
    }
    EMSG(M_ERROR, 0, "Unknown include/exclude option: %c\n", letter);
}

// Reads the option letters; returns the name behind them.
static const char* read_options(s_included_file& inc, const char* text) {
    for (; *text && *text != ' '; text++) {
        if (*text == 'V') {
            size_t length = strcspn(text, ":");
            // The V is kept and the ':' is not: "Vpin:" gives "Vpin". Longer text is cut to 19
            // characters, which leaves room for the NUL.
            size_t kept = std::min(length, sizeof(inc.VerifyOpts) - 1);
            memcpy(inc.VerifyOpts, text, kept);
            inc.VerifyOpts[kept] = 0;
            text += length;
            // Without a ':' the text already stands on its NUL, and the loop's own step would go
            // past it.
            if (!*text) break;
        } else if (*text == 'Z') {
            char level = text[1];
            if (level >= '0' && level <= '9') {
                inc.options |= FO_COMPRESS;
                inc.algo = COMPRESS_GZIP;
                inc.level = level - '0';
            } else if (level == 'o') {
                inc.options |= FO_COMPRESS;
                inc.algo = COMPRESS_LZO1X;
                inc.level = 1;
            }
            // A Z at the very end has no level to skip; stepping over two characters would leave
            // the string.
            if (!level) return text + 1;
            text++;
        } else {
            set_option(inc, *text);
        }
    }
    while (*text == ' ') {
        text++;
    }
    return text;
}

// The options are gathered in a local record first, since the size of the entry depends on the
// name, which is found only behind the letters.
void add_fname_to_include_list(FF_PKT* ff, int prefixed, const char* fname) {
    s_included_file read = {};
    strcpy(read.VerifyOpts, "V:");
    if (prefixed) fname = read_options(read, fname);
    size_t length = strlen(fname);
    // Stops at one character so that "/" stays, while "/home//" becomes "/home".
    while (length > 1 && fname[length - 1] == '/') {
        length--;
    }
    // The NUL needs no extra byte, as fname[1] is already part of the struct.
    auto* inc = static_cast<s_included_file*>(bmalloc(sizeof(s_included_file) + length));
    *inc = read;
    // Has to come after the record is copied, which would overwrite the start of the name.
    memcpy(inc->fname, fname, length);
    inc->fname[length] = 0;
    inc->len = static_cast<int>(length);
    inc->pattern = strpbrk(inc->fname, "*[?") != nullptr;

    // Names are appended because match_files walks them in list order. Exclusions go to the front,
    // as any match among them will do.
    s_included_file** end = &ff->included_files_list;
    while (*end) {
        end = &(*end)->next;
    }
    *end = inc;
    DMSG(100, "add_fname_to_include prefix=%d compres=%d alg= %d fname=%s\n", prefixed, inc->options & FO_COMPRESS,
         inc->algo, inc->fname);
}

void add_fname_to_exclude_list(FF_PKT* ff, const char* fname) {
    DMSG(20, "Add name to exclude: %s\n", fname);
    // A reference to the chosen head, so that the assignment at the end changes the packet itself.
    s_excluded_file*& list = strchr(fname, '/') ? ff->excluded_paths_list : ff->excluded_files_list;
    size_t length = strlen(fname);
    auto* exc = static_cast<s_excluded_file*>(bmalloc(sizeof(s_excluded_file) + length));
    exc->next = list;
    exc->len = static_cast<int>(length);
    memcpy(exc->fname, fname, length + 1);
    list = exc;
}

template<class T>
static void free_list(T*& list) {
    while (list) {
        // Read before the entry is freed; the head is null when the loop ends, so the list can be
        // filled again.
        T* next = list->next;
        bfree(list);
        list = next;
    }
}

void term_include_exclude_files(FF_PKT* ff) {
    free_list(ff->included_files_list);
    free_list(ff->excluded_files_list);
    free_list(ff->excluded_paths_list);
}

// --- Matching -------------------------------------------------------------------------------------------------------

bool file_is_included(FF_PKT* ff, const char* file) {
    for (const s_included_file* inc = ff->included_files_list; inc; inc = inc->next) {
        if (inc->pattern) {
            if (fnmatch(inc->fname, file, FNM_LEADING_DIR) == 0) return true;
        } else if (strncmp(inc->fname, file, static_cast<size_t>(inc->len)) == 0) {
            // An equal beginning must end at a component: "/home" covers "/home/a" but not
            // "/homes". The name "/" has its slash inside the compared part, so it needs a case of
            // its own.
            char behind = file[inc->len];
            if (!behind || IsPathSeparator(behind) || (inc->len == 1 && IsPathSeparator(inc->fname[0]))) return true;
        }
    }
    return false;
}

bool file_in_excluded_list(s_excluded_file* exc, const char* file) {
    if (!exc) DMSG(900, "exc is NULL\n");
    for (; exc; exc = exc->next) {
        if (fnmatch(exc->fname, file, FNM_PATHNAME) == 0) {
            DMSG(900, "Match exc pat=%s: file=%s:\n", exc->fname, file);
            return true;
        }
        DMSG(900, "No match exc pat=%s: file=%s:\n", exc->fname, file);
    }
    return false;
}

bool file_is_excluded(FF_PKT* ff, const char* file) {
    if (ff->excluded_paths_list && file_in_excluded_list(ff->excluded_paths_list, file)) return true;
    if (!ff->excluded_files_list) return false;
    // For "/src/a/x.o" this tries the whole name, then "src/a/x.o", "a/x.o" and "x.o"; "*.o"
    // matches only the last. The first position is tested before part[-1] is read, which would lie
    // before the string.
    for (const char* part = file; *part; part++) {
        bool begins = part == file || (IsPathSeparator(part[-1]) && !IsPathSeparator(*part));
        if (begins && file_in_excluded_list(ff->excluded_files_list, part)) return true;
    }
    return false;
}

// --- The walk -------------------------------------------------------------------------------------------------------

s_included_file* get_next_included_file(FF_PKT* ff, s_included_file* inc) {
    inc = inc ? inc->next : ff->included_files_list;
    if (inc) {
        // Assigned, not added, so no option of the previous name carries over.
        ff->flags = inc->options;
        ff->Compress_algo = inc->algo;
        ff->Compress_level = inc->level;
    }
    return inc;
}

int match_files(JCR* jcr, FF_PKT* ff, file_save_t* file_save) {
    ff->file_save = file_save;
    s_included_file* inc = nullptr;
    while (!jcr->is_job_canceled() && (inc = get_next_included_file(ff, inc))) {
        // Unlike the flags, these letters add up from name to name until the array is full.
        append_letters(ff->VerifyOpts, inc->VerifyOpts);
        // An excluded name is skipped with all below it, whereas a 0 from find_one_file ends the
        // whole walk.
        if (!file_is_excluded(ff, inc->fname) && find_one_file(jcr, ff, file_save, inc->fname, NO_DEVICE, true) == 0) {
            return 0;
        }
    }
    // Also reached when the job is canceled, so 1 doesn't mean that every name was walked.
    return 1;
}
