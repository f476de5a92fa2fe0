// One message in which a client reports a file, or the digest of the last one, to a verify job.
//
//    "<file index> <stream> <word> <rest>"
//    a file      the word has the letters of what is compared; the rest is name, NUL, attributes, NUL, and more
//    a digest    the word is the digest
#pragma once

#include <charconv>
#include <cstring>

#include "lib/core/types.h"

struct ClientRecord {
    int32_t file_index = 0;
    int32_t stream = 0;
    char* word = nullptr; // ends with a NUL
    char* rest = nullptr;
    char* end = nullptr;
    int fields = 0; // found

    ClientRecord(char* message, int32_t length) : end(message + length) {
        auto* at = const_cast<char*>(std::from_chars(message, end, file_index).ptr);
        if (at == message || *at != ' ') return;
        fields = 1;
        char* second = at + 1;
        at = const_cast<char*>(std::from_chars(second, end, stream).ptr);
        if (at == second || *at != ' ') return;
        fields = 2;
        word = at + 1;
        at = static_cast<char*>(memchr(word, ' ', static_cast<size_t>(end - word)));
        if (!at) return;
        *at = 0;
        rest = at + 1;
        fields = 3;
    }

    // A file's attributes, behind its name, which is the rest. Null when either isn't whole.
    char* attributes() const {
        auto* name_end = static_cast<char*>(memchr(rest, 0, static_cast<size_t>(end - rest)));
        if (!name_end || !memchr(name_end + 1, 0, static_cast<size_t>(end - name_end - 1))) return nullptr;
        return name_end + 1;
    }
};
