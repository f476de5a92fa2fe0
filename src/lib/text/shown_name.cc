// Makes them out of the bytes that the file system has.
#include "lib/text/shown_name.h"

#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>

// Escapes control characters and shortens long names for messages. A name that needs neither is
// returned as it came, without a copy; another one is built in one of two buffers of the thread,
// which take turns, so that one message can show two names.
static constexpr size_t LONGEST = 1000; // a message has a few thousand characters in all

static bool is_control(char c) {
    // Without the cast, bytes from 0x80 on, as in UTF-8, could be negative and count as control
    // characters.
    return static_cast<unsigned char>(c) < ' ' || c == 0x7F;
}

static void append_shown(std::string& text, std::string_view part) {
    for (char c : part) {
        if (c == '\n') {
            text += "\\n";
        } else if (is_control(c)) {
            char code[5];
            snprintf(code, sizeof(code), "\\x%02X", static_cast<unsigned char>(c));
            text += code;
        } else {
            text += c;
        }
    }
}

const char* shown_name(const char* name) {
    const char* end = name;
    while (*end && !is_control(*end)) end++;
    if (!*end && static_cast<size_t>(end - name) <= LONGEST) return name;

    thread_local std::string texts[2];
    thread_local bool second = false;
    second = !second;
    std::string& text = texts[second];
    text.clear();
    const std::string_view whole = name;
    if (whole.size() <= LONGEST) {
        append_shown(text, whole);
    } else {
        append_shown(text, whole.substr(0, LONGEST / 2));
        text += "...";
        append_shown(text, whole.substr(whole.size() - LONGEST / 2));
    }
    return text.c_str();
}
