// Texts, files and option fields: what several plug-ins need.
#include "plugins/common/plugin_util.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>

namespace {

std::mutex base_mutex;
std::string strBasePath; // guarded by base_mutex

struct Close {
    void operator()(FILE* file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, Close>;

std::string format_text(size_t maximum, const char* format, va_list arguments) {
    std::string text(maximum + 1, 0);
    vsnprintf(text.data(), text.size(), format, arguments);
    text.resize(strlen(text.c_str()));
    return text;
}

} // namespace

// --- Files ------------------------------------------------------------------------------------------------------------

bool GetClientBasePath(std::string& path) {
    std::lock_guard guard(base_mutex);
    if (strBasePath.empty()) {
        char folder[1024];
        if (!getcwd(folder, sizeof folder)) return false;
        char* slash = strrchr(folder, '/');
        if (!slash) return false;
        slash[1] = 0;
        strBasePath = folder;
    }
    path = strBasePath;
    return true;
}

void SetClientBasePath(const std::string& path) {
    std::lock_guard guard(base_mutex);
    strBasePath = path;
}

bool GetProgramBasePath(std::string& path) {
    char program[4096];
    const ssize_t length = readlink("/proc/self/exe", program, sizeof program);
    if (length <= 0 || length == sizeof program) return false;
    std::string folder(program, static_cast<size_t>(length));
    for (int up = 0; up < 2; up++) {
        const size_t slash = folder.rfind('/');
        if (slash == folder.npos) return false;
        folder.resize(slash);
    }
    path = folder + "/";
    return true;
}

bool ReadFile(const std::string& path, std::string& text) {
    File file(fopen(path.c_str(), "rbe"));
    if (!file) return false;
    char buffer[65536];
    while (size_t count = fread(buffer, 1, sizeof buffer, file.get())) text.append(buffer, count);
    return !ferror(file.get());
}

bool WriteFile(const std::string& path, const std::string& text) {
    FILE* file = fopen(path.c_str(), "wbe");
    if (!file) return false;
    bool written = fwrite(text.data(), text.size(), 1, file) == 1;
    return fclose(file) == 0 && written;
}

bool ReplaceFile(const std::string& path, const std::string& text) {
    std::string fresh = path + ".XXXXXX";
    int file = mkostemp(fresh.data(), O_CLOEXEC); // readable by its owner only
    if (file < 0) return false;
    bool written = write(file, text.data(), text.size()) == static_cast<ssize_t>(text.size()) && fsync(file) == 0;
    if (close(file) == 0 && written && rename(fresh.c_str(), path.c_str()) == 0) return SyncName(path);
    unlink(fresh.c_str());
    return false;
}

bool SyncName(const std::string& path) {
    int folder = open((path.substr(0, path.rfind('/') + 1) + ".").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0) return false;
    bool is_done = fsync(folder) == 0;
    close(folder);
    return is_done;
}

bool IsFileExsit(const std::string& path) {
    return access(path.c_str(), R_OK) == 0;
}

bool IsPathExsit(const char* path) {
    DIR* folder = path ? opendir(path) : nullptr;
    if (folder) closedir(folder);
    return folder;
}

bool CreateDir(const std::string& path) {
    return mkdir(path.c_str(), 0775) == 0 || IsPathExsit(path.c_str()); // another job may make it, too
}

// --- Texts ------------------------------------------------------------------------------------------------------------

size_t SplitString(const std::string& text, char separator, std::vector<std::string>& parts) {
    for (size_t at = 0; at < text.size();) {
        size_t end = std::min(text.find(separator, at), text.size());
        if (end > at) parts.push_back(text.substr(at, end - at));
        at = end + 1;
    }
    return parts.size();
}

std::vector<std::string> splitString(const std::string& text, char separator, size_t maximum) {
    std::vector<std::string> parts;
    for (size_t at = 0; at < text.size() && parts.size() < maximum;) {
        size_t end = std::min(text.find(separator, at), text.size());
        parts.push_back(text.substr(at, end - at));
        at = end + 1;
    }
    return parts;
}

std::string FormatString(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::string text = format_text(1023, format, arguments);
    va_end(arguments);
    return text;
}

std::string FormatString(int maximum, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::string text = format_text(static_cast<size_t>(std::max(maximum, 0)), format, arguments);
    va_end(arguments);
    return text;
}

void Long64ToString(long long number, std::string& text) {
    text = std::to_string(number);
}

int StringToLong64(const std::string& text, long long& number) {
    return sscanf(text.c_str(), "%lld", &number);
}

// The daemon's locale isn't a plug-in's to change: the two encodings are converted by hand.
void wchartochar(const std::wstring& wide, std::string& text) {
    text.clear();
    for (wchar_t character : wide) {
        auto code = static_cast<uint32_t>(character);
        if (code < 0x80) {
            text += static_cast<char>(code);
            continue;
        }
        int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
        text += static_cast<char>((0xF00 >> (more + 1) & 0xFF) | code >> 6 * more);
        while (more-- > 0) text += static_cast<char>(0x80 | (code >> 6 * more & 0x3F));
    }
}

void chartowchar(const std::string& text, std::wstring& wide) {
    wide.clear();
    for (size_t at = 0; at < text.size();) {
        auto first = static_cast<unsigned char>(text[at++]);
        int more = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : first >= 0xC0 ? 1 : 0;
        uint32_t code = more ? first & (0x3F >> more) : first;
        while (more-- > 0 && at < text.size() && (text[at] & 0xC0) == 0x80)
            code = code << 6 | (static_cast<unsigned char>(text[at++]) & 0x3F);
        wide += static_cast<wchar_t>(code);
    }
}

void strip_newline(char* text) {
    for (char* end = text + strlen(text); end > text && (end[-1] == '\n' || end[-1] == '\r');) *--end = 0;
}

void TrimPath(std::string& path) {
    if (path.ends_with('/')) path.pop_back();
}

void ChangString(std::string& text) {
    std::vector<std::string> parts;
    SplitString(text, '$', parts);
    text.clear();
    for (const std::string& part : parts) {
        text += part + " \"";
        for (char byte : part) text += FormatString("%02X ", static_cast<unsigned char>(byte));
        text += "\"\n";
    }
}

bool is_buf_zero(const void* buffer, size_t length) {
    auto* bytes = static_cast<const char*>(buffer);
    // Equal to itself one byte further on, and zero at the beginning: zero everywhere.
    return length == 0 || (bytes[0] == 0 && memcmp(bytes, bytes + 1, length - 1) == 0);
}

void format_capacity(long long bytes, std::string& text) {
    static constexpr struct {
        long long size;
        const char* unit;
    } UNITS[] = {{1LL << 40, "TB"}, {1LL << 30, "GB"}, {1LL << 20, "MB"}, {1LL << 10, "KB"}, {1, "B"}};
    const auto* unit = UNITS;
    while (unit->size > 1 && bytes < unit->size) unit++;
    text = FormatString("%.2f %s", static_cast<double>(bytes) / static_cast<double>(unit->size), unit->unit);
}

bool checkIP(const std::string& text) {
    int numbers[4];
    char marks[3], rest;
    int found = sscanf(text.c_str(), "%d%c%d%c%d%c%d%c", &numbers[0], &marks[0], &numbers[1], &marks[1], &numbers[2],
                       &marks[2], &numbers[3], &rest);
    if (found != 7) return false;
    for (char mark : marks) {
        if (mark != '.') return false;
    }
    for (int number : numbers) {
        if (number < 0 || number > 255) return false;
    }
    return true;
}

void parsePluginOption(const std::string& text, std::vector<std::string>& fields, char separator,
                       const std::string& terminator) {
    fields.clear();
    size_t end = text.find(terminator);
    if (end == std::string::npos) return;
    std::vector<std::string> lengths;
    SplitString(text.substr(0, end), separator, lengths);
    size_t at = end + 1;
    for (const std::string& each : lengths) {
        long length = strtol(each.c_str(), nullptr, 10);
        if (length < 0 || static_cast<size_t>(length) > text.size() - at) return;
        fields.push_back(text.substr(at, static_cast<size_t>(length)));
        at += static_cast<size_t>(length);
    }
}
