// Reads and rewrites the installation files.
#include "lib/process/install.h"

#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>

#include "lib/core/system.h"
#include "lib/messages/report.h"

constexpr size_t longest_key = 39;
constexpr size_t longest_value = 254;

// The name part of a line, blanks included; false when the line is no entry.
static bool key_of(std::string_view line, std::string_view* key) {
    size_t equals = line.find('=');
    if (line.size() < 3 || equals == line.npos || equals > longest_key) return false;
    *key = line.substr(0, equals);
    return true;
}

static std::string_view without_blanks(std::string_view text) {
    size_t first = text.find_first_not_of(' ');
    return first == text.npos ? std::string_view() : text.substr(first, text.find_last_not_of(' ') - first + 1);
}

bool ReadConfig(const char* path, const char* key, char* value) {
    FILE* file = fopen(path, "re");
    if (!file) return false;
    POOL_MEM buffer(PM_FNAME);
    bool found = false;
    while (!found && bfgets(*buffer.addr(), file)) {
        std::string_view line = buffer.c_str();
        std::string_view name;
        if (key_of(line, &name) && without_blanks(name) == key) {
            std::string_view text = line.substr(name.size() + 1);
            if (text.ends_with('\n')) text.remove_suffix(1);
            text = text.substr(0, longest_value);
            text.copy(value, text.size());
            value[text.size()] = 0;
            found = true;
        }
    }
    fclose(file);
    return found;
}

std::string installed_value(const std::string& path, const char* key, size_t longest, const char* value_if_missing) {
    const char* file = path.c_str() + path.rfind('/') + 1;
    char value[longest_value + 1];
    if (!ReadConfig(path.c_str(), key, value)) {
        DMSG(100, "get %s from  %s failed.\n", key, file);
        return value_if_missing;
    }
    const bool is_secret = strcmp(key, "Password") == 0 || strcmp(key, "dbpwd") == 0;
    DMSG(100, "get %s from  %s:%s.\n", key, file, is_secret ? "***" : value);
    std::string text = std::string(value).substr(0, longest);
    text.erase(text.find_last_not_of(' ') + 1);
    return text.empty() ? value_if_missing : text;
}

// Rewrites the file with `line` in place of the entries named `key`, or without them when `line` is null.
static bool rewrite_entries(const char* path, const char* key, const char* line) {
    FILE* file = fopen(path, "r+e");
    if (!file) return false;
    std::string content;
    bool found = false;
    POOL_MEM buffer(PM_FNAME);
    while (bfgets(*buffer.addr(), file)) {
        std::string_view name;
        if (!key_of(buffer.c_str(), &name) || name != key) {
            content += buffer.c_str();
            continue;
        }
        found = true;
        if (line) content.append(line).append("\n");
    }
    bool complete = !ferror(file);
    fclose(file);
    if (!complete) return false;
    if (line && !found) {
        if (!content.empty() && content.back() != '\n') content += '\n';
        content.append(line).append("\n");
    }
    return replace_file(path, content);
}

bool AddOrAltConfig(const char* path, const char* key, const char* line) {
    return !strpbrk(line, "\r\n") && rewrite_entries(path, key, line);
}

bool DeleteConfig(const char* path, const char* key) {
    return rewrite_entries(path, key, nullptr);
}

std::optional<std::string> read_file(const std::string& path) {
    FILE* file = fopen(path.c_str(), "re");
    if (!file) return {};
    std::string text;
    char part[65536];
    while (size_t count = fread(part, 1, sizeof part, file)) text.append(part, count);
    const bool complete = !ferror(file);
    fclose(file);
    return complete ? std::optional(text) : std::nullopt;
}
