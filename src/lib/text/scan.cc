// Trimming, command-line words, path splitting, and the scanner of protocol lines.
#include "lib/text/scan.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <string>

#include "lib/core/list.h"
#include "lib/core/pool.h"
#include "lib/messages/report.h"
#include "lib/text/ascii.h"

namespace {

constexpr int BIG = 1000; // longest word of a "%s" without a width

void strip_trailing(char* text, const char* unwanted) {
    size_t length = strlen(text);
    while (length > 0 && strchr(unwanted, text[length - 1])) {
        length--;
    }
    text[length] = 0;
}

} // namespace

// Moves the text to the front, so the caller's pointer stays its beginning. The two places
// overlap, hence memmove, and the NUL moves along.
char* strip_leading_space(char* text) {
    char* start = text;
    while (is_space(*start)) {
        start++;
    }
    if (start != text) memmove(text, start, strlen(start) + 1);
    return text;
}

void strip_trailing_junk(char* text) {
    strip_trailing(text, "\n\r ");
}
void strip_trailing_newline(char* text) {
    strip_trailing(text, "\n\r");
}
void strip_trailing_slashes(char* text) {
    strip_trailing(text, "/");
}

// Cuts blanks only, not tabs or newlines. The result may point into the middle of the text, so it
// can't stand in for the pointer that was allocated.
char* trim(char* text) {
    while (*text == ' ') {
        text++;
    }
    size_t length = strlen(text);
    while (length > 0 && text[length - 1] == ' ') {
        length--;
    }
    text[length] = 0;
    return text;
}

void char_replace(char* text, char from, char to) {
    for (; *text; text++) {
        if (*text == from) *text = to;
    }
}

bool skip_spaces(char** text) {
    char* p = *text;
    if (!p) return false;
    while (is_space(*p)) {
        p++;
    }
    *text = p;
    return *p != 0;
}

bool skip_nonspaces(char** text) {
    char* p = *text;
    if (!p) return false;
    while (*p && !is_space(*p)) {
        p++;
    }
    *text = p;
    return *p != 0;
}

// True when a is the beginning of b, whatever the case: stat fits STATUS, but not the other way
// round. An empty a fits everything.
bool fstrsch(const char* a, const char* b) {
    while (*a && to_lower(*a) == to_lower(*b)) {
        a++;
        b++;
    }
    return *a == 0;
}

// --- Arguments ------------------------------------------------------------------------------------------------------

char* next_arg(char** cursor) {
    skip_spaces(cursor);
    char* start = *cursor;
    char* end = start; // of what has been kept
    bool in_quote = false;
    char* p = start;
    DMSG(900, "Next arg=%s\n", p);
    for (; *p; p++) {
        // Quotes are dropped and only switch whether a space ends the word, even in its middle:
        // name="My Job" x gives name=My Job and leaves the cursor at x. An unclosed quote takes
        // the rest. The word is written over itself, which works because `end` never gets ahead of
        // p.
        if (*p == '"') {
            in_quote = !in_quote;
        } else if (is_space(*p) && !in_quote) {
            p++;
            break;
        } else {
            *end++ = *p;
        }
    }
    *end = 0; // at or before the character that ended the word, so `p` still stands on the rest
    *cursor = p;
    DMSG(900, "End arg=%s next=%s\n", start, p);
    return start;
}

// The keywords point into *buffer, so they hold only as long as it isn't changed. Words beyond max
// are left out.
bool parse_args_only(const char* command, POOLMEM** buffer, int* count, char** keywords, char** values, int max) {
    pm_strcpy(buffer, command);
    strip_trailing_junk(*buffer);
    char* cursor = *buffer;
    *count = 0;
    while (*count < max) {
        char* word = next_arg(&cursor);
        if (!*word) break;
        keywords[*count] = word;
        values[(*count)++] = nullptr;
    }
    return true;
}

bool parse_args(const char* command, POOLMEM** buffer, int* count, char** keywords, char** values, int max) {
    parse_args_only(command, buffer, count, keywords, values, max);
    for (int i = 0; i < *count; i++) {
        // Only the first = divides: where=/a=b has the value /a=b. A word ending in its only =
        // gets an empty value, while one without any keeps null.
        if (char* equals = strchr(keywords[i], '=')) {
            *equals = 0;
            values[i] = equals + 1;
        }
    }
    return true;
}

static int split(const char* text, char separator, alist* list, bool only_new) {
    if (!text || !list) return 0;
    auto known = [&](const std::string& piece) {
        for (int i = 0; i < list->size(); i++) {
            if (piece == static_cast<const char*>(list->get(i))) return true;
        }
        return false;
    };
    while (*text) {
        // The search starts one character on, so a separator in front stays with the first piece:
        // /a//b split at / gives /a and b. A separator at the end adds no empty piece.
        const char* end = strchr(text + 1, separator);
        std::string piece = end ? std::string(text, end) : text;
        if (!(only_new && known(piece))) list->append(bstrdup(piece.c_str()));
        if (!end) break;
        text = end + 1;
        while (*text == separator) {
            text++;
        }
    }
    return list->size();
}

int split_string(const char* text, char separator, alist* list) {
    return split(text, separator, list, false);
}

int split_string_delsame(const char* text, char separator, alist* list) {
    return split(text, separator, list, true);
}

// --- Paths ----------------------------------------------------------------------------------------------------------

void split_path_and_filename(const char* name, POOLMEM** path, int* path_length, POOLMEM** file, int* file_length) {
    int length = static_cast<int>(strlen(name));
    // Slashes at the end belong to the file: /usr/bin/ gives /usr/ and bin/. Without any slash the
    // path is empty, and for / alone the file is.
    int split = std::max(length - 1, 0);
    while (split > 0 && name[split] == '/') {
        split--;
    }
    DMSG(200, "after strip len=%d f=%s\n", length, name + split);
    while (split > 0 && name[split] != '/') {
        split--;
    }
    if (name[split] == '/') split++;
    *path_length = split;
    *file_length = length - split;
    DMSG(200, "pnl=%d fnl=%d\n", *path_length, *file_length);

    *path = check_pool_memory_size(*path, *path_length + 1);
    memcpy(*path, name, *path_length);
    (*path)[*path_length] = 0;
    pm_strcpy(file, name + split);
    DMSG(200, "split fname=%s path=%s file=%s\n", name, *path, *file);
}

const char* last_path_separator(const char* path) {
    return strrchr(path, '/');
}

bool parseSeparatorForFile(const char* name, char* result) {
    int length = 0;
    for (const char* p = name; *p; p++) {
        int needed = *p == '\\' ? 2 : 1;
        // A backslash and its double go in together or not at all, and the comparison keeps a byte
        // for the NUL. A name that is too long leaves the result empty.
        if (length + needed >= PARSED_NAME_SIZE) {
            *result = 0;
            return false;
        }
        result[length++] = *p;
        if (needed == 2) result[length++] = '\\';
    }
    result[length] = 0;
    DMSG(100, "parse after file=%s\n", result);
    return true;
}

// --- Protocol lines -------------------------------------------------------------------------------------------------

int bsscanf_unchecked(const char* input, const char* format, ...) {
    // All or nothing: the result is -1 unless the whole format fits, though targets reached before
    // a mismatch have been written by then. Input left over behind the end of the format is no
    // mismatch.
    va_list targets;
    va_start(targets, format);
    int count = 0;
    bool fits = true;
    const char* f = format;
    while (*f && fits) {
        if (is_space(*f)) {
            f++;
            while (is_space(*input)) {
                input++;
            }
            continue;
        }
        if (*f != '%') {
            fits = *f == *input;
            f++;
            input++;
            continue;
        }
        f++;

        bool wide = false;
        int width = BIG;
        // A single l changes nothing: %ld fills 32 bits, while %lld and %qd fill 64. The target
        // must have that size.
        if (*f == 'l' || *f == 'q') {
            wide = *f == 'q';
            f++;
            if (!wide && *f == 'l') {
                wide = true;
                f++;
            }
            fits = *f == 'd' || *f == 'u';
        } else if (is_digit(*f)) {
            for (width = 0; is_digit(*f); f++) {
                // The limit keeps the product within an int, however many digits follow. The NUL
                // isn't counted, so the target of %127s needs 128 bytes.
                width = std::min(width * 10 + (*f - '0'), 100000000);
            }
            fits = *f == 's';
        }
        if (!fits) break;

        switch (*f) {
        case '%':
            fits = *input == '%';
            input++;
            break;
        case 'c':
            *va_arg(targets, char*) = *input;
            // At the end of the input the NUL is stored and counted, but not passed.
            if (*input) input++;
            count++;
            break;
        case 'd':
        case 'u': {
            bool negative = *f == 'd' && *input == '-';
            if (negative) input++;
            uint64 value = 0;
            // Without a digit the value is 0 and still counts. Spaces before a number aren't
            // skipped here; the format needs a space for them.
            for (; is_digit(*input); input++) {
                value = value * 10 + static_cast<uint64>(*input - '0');
            }
            // Unsigned arithmetic wraps: -5 becomes 2^64 - 5, whose low 32 bits read as -5 in a
            // signed target.
            if (negative) value = 0 - value;
            if (wide) {
                *va_arg(targets, uint64*) = value;
            } else {
                *va_arg(targets, uint32_t*) = static_cast<uint32_t>(value);
            }
            count++;
            break;
        }
        case 's': {
            char* word = va_arg(targets, char*);
            // Of a word longer than width the rest stays in the input and meets what follows in
            // the format. An empty word counts too.
            for (; width > 0 && *input && !is_space(*input); width--) {
                *word++ = *input++;
            }
            *word = 0;
            count++;
            break;
        }
        default: // the end of the format too, which must not be passed
            fits = false;
        }
        f += fits;
    }
    va_end(targets);
    return fits ? count : -1;
}
