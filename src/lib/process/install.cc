// Installation files and the helpers around them.
#include "lib/process/install.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>
#include <string>
#include <string_view>

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include "lib/core/list.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

// --- Installation files ---------------------------------------------------------------------------------------------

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

std::string quoted(const std::string& text) {
    std::string output(2 * text.size() + 3, '\0');
    quote_string(output.data(), text.c_str());
    output.resize(strlen(output.c_str()));
    return output;
}

bool replace_file(const std::string& path, std::string_view text) {
    std::unique_ptr<char, decltype(&free)> target(realpath(path.c_str(), nullptr), free); // a link stays one
    const std::string place = target ? target.get() : path;
    std::string fresh = place + ".XXXXXX";
    int fd = mkostemp(fresh.data(), O_CLOEXEC);
    if (fd < 0) return false;
    bool good = true;
    while (good && !text.empty()) {
        ssize_t written = write(fd, text.data(), text.size());
        good = written > 0;
        text.remove_prefix(good ? static_cast<size_t>(written) : 0);
    }
    good = fsync(fd) == 0 && good;
    good = close(fd) == 0 && good;
    if (good && rename(fresh.c_str(), place.c_str()) == 0) return true;
    unlink(fresh.c_str());
    return false;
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

// --- Files, commands, time ------------------------------------------------------------------------------------------

bool get_current_time(char* buffer, int size) {
    if (!buffer || size <= 0) return false;
    time_t now = time(nullptr);
    tm local;
    char text[30];
    strftime(text, sizeof(text), "%Y/%m/%d %H:%M:%S", localtime_r(&now, &local));
    bstrncpy(buffer, text, size);
    return true;
}

bool run_script(const char* command) {
    if (!command) return false;
    // Not open_bpipe: a service that the command leaves running keeps its standard error, and would hold that pipe
    // open.
    if (FILE* output = popen(command, "re")) {
        char discarded[1024];
        while (fgets(discarded, sizeof(discarded), output)) {
        }
        pclose(output);
    }
    return true;
}

bool is_file_exist(const char* path) {
    return path && access(path, F_OK) == 0;
}

bool is_dir_exist(const char* path) {
    DIR* folder = path ? opendir(path) : nullptr;
    if (folder) closedir(folder);
    return folder != nullptr;
}

// --- Texts ----------------------------------------------------------------------------------------------------------

char* edit_uint64_with_suffix_ex(uint64 value, char* buffer) {
    static constexpr const char* units[] = {"B", "KB", "MB", "GB", "TB", "PB", "EB", "Z", "Y", "FIX ME"};
    // Make the decimal groups say what the binary ones hold.
    uint64 decimal = 1'000'000'000'000;
    for (int shift = 40; shift > 0; shift -= 10, decimal /= 1000) {
        if (value >> shift) {
            value = (value >> shift) * decimal + (value & ((uint64{1} << shift) - 1));
            break;
        }
    }
    char digits[EDIT_BUFFER_SIZE];
    edit_uint64_with_commas(value, digits);
    int groups = 0;
    for (char* comma = strchr(digits, ','); comma; comma = strchr(comma + 1, ',')) {
        groups++;
    }
    if (char* point = strchr(digits, ',')) {
        *point = '.';
        digits[strcspn(digits, ",")] = 0;
        digits[5] = 0;
    }
    sprintf(buffer, "%s %s", digits, units[groups]);
    return buffer;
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

void char_replace(char* text, char from, char to) {
    for (; *text; text++) {
        if (*text == from) *text = to;
    }
}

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
