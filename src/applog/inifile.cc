// Reading and rewriting of INI files, line by line and without a parsed copy.
#include "applog/inifile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

namespace {

struct CloseFile {
    void operator()(FILE* file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, CloseFile>;

// Plain substring search with no trimming and no word borders; an empty `text` is found in any
// line.
bool has(std::string_view line, std::string_view text) {
    return line.find(text) != std::string_view::npos;
}

// The brackets aren't asked for, so "Cfg" is found in "[Cfg]" and in "[Cfg2]" alike. Reader and
// writer both use this test and so agree on where a section begins.
bool opens_section(std::string_view line, std::string_view section) {
    return has(line, section) && !line.starts_with(';');
}

// The value of a key line that was found; false when the '=' stands behind a comment's ';'.
bool value_of(std::string_view line, std::string& value) {
    // Each pass cuts at the first such character, and a character that is absent leaves the line
    // whole. "SaveDays=7 ;a week\r\n" ends as "SaveDays=7 ", so the value is "7 " with its blank.
    for (char end : {'\n', '\r', ';'}) {
        line = line.substr(0, line.find(end));
    }
    // The first '=' divides key and value; "a=b=c" gives "b=c".
    size_t equals = line.find('=');
    if (equals == std::string_view::npos) return false;
    value = line.substr(equals + 1);
    return true;
}

bool read_whole(const char* path, std::string& text, struct stat& status) {
    File file(fopen(path, "re"));
    if (!file || fstat(fileno(file.get()), &status) != 0) return false;
    // The buffer starts at the full limit and shrinks to what was read. A file that fills it may
    // be longer than what was seen, so it is refused rather than rewritten cut short.
    text.resize(CInifile::MAX_FILE);
    text.resize(fread(text.data(), 1, text.size(), file.get()));
    return !ferror(file.get()) && text.size() < CInifile::MAX_FILE;
}

// The pieces point into `text`, which must outlive them. In "a\r\n\r\nb" the gaps between the
// line-end characters are empty and skipped, which leaves "a" and "b".
std::vector<std::string_view> split_lines(std::string_view text) {
    std::vector<std::string_view> lines;
    while (!text.empty()) {
        size_t end = text.find_first_of("\r\n");
        if (end != 0) lines.push_back(text.substr(0, end));
        text.remove_prefix(end == std::string_view::npos ? text.size() : end + 1);
    }
    return lines;
}

// Puts `key_line` in place of the key's line, or in front of the line that ends the section, or into a new section.
void set_key(std::vector<std::string_view>& lines, std::string_view section, std::string_view section_line,
             std::string_view key, std::string_view key_line) {
    bool present = false, replaced = false;
    size_t insert_at = std::string_view::npos;
    for (size_t i = 0; i < lines.size(); i++) {
        if (!opens_section(lines[i], section)) continue;
        present = true;
        bool found = false;
        // Stops at the same place as the outer loop's next step skips: the ending line is used up
        // here as it is in the reader.
        for (i++; i < lines.size() && !lines[i].starts_with('[') && !lines[i].starts_with(';'); i++) {
            if (has(lines[i], key)) {
                lines[i] = key_line;
                found = replaced = true;
                break;
            }
        }
        // Matters only while no section has had the key, and then the last section wins. With
        // "[Cfg]", "Info=1", "[Other]" and the key Debug, `i` stops at 2 and the new line goes
        // before "[Other]"; at the end of the file it equals the line count and the insert
        // appends.
        if (!found && !replaced) insert_at = i;
    }
    if (!present) {
        lines.push_back(section_line);
        lines.push_back(key_line);
    } else if (!replaced) {
        lines.insert(lines.begin() + static_cast<ptrdiff_t>(insert_at), key_line);
    }
}

// A single write may take only part of the text, so the loop goes on with the rest. A count of 0
// is a failure, or the loop might never end.
bool write_all(int fd, std::string_view text) {
    while (!text.empty()) {
        ssize_t count = write(fd, text.data(), text.size());
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return false;
        text.remove_prefix(static_cast<size_t>(count));
    }
    return true;
}

// Writes the text beside the file and lets it take the file's place, with the same owner and rights.
bool replace_file(const std::string& path, std::string_view text, const struct stat& status) {
    // The new file lies in the same folder, because rename can't cross file systems and replaces
    // the old file in one step only within one.
    std::string beside = path + ".XXXXXX";
    int fd = mkostemp(beside.data(), O_CLOEXEC);
    if (fd < 0) return false;
    bool ok = write_all(fd, text) && fchmod(fd, status.st_mode & 07777) == 0;
    // Changing the owner usually needs privileges, so it is tried only when the ids differ. If it
    // is refused, the old file stays.
    if (ok && (status.st_uid != geteuid() || status.st_gid != getegid())) {
        ok = fchown(fd, status.st_uid, status.st_gid) == 0;
    }
    // The call stands before `&& ok` here and in the next line, so that the descriptor is closed
    // after a failure too. Syncing before the rename keeps a crash from leaving the new name with
    // missing contents.
    ok = fsync(fd) == 0 && ok;
    ok = close(fd) == 0 && ok;
    ok = ok && rename(beside.c_str(), path.c_str()) == 0;
    if (!ok) unlink(beside.c_str());
    return ok;
}

} // namespace

void CInifile::SetIniFile(const char* path) {
    path_ = path ? path : "";
}

bool CInifile::GetPrivateProfileString(const char* section, const char* key, std::string& value) const {
    if (!section || !key) return false;
    File file(fopen(path_.c_str(), "re"));
    if (!file) return false;
    bool found = false;
    char line[MAX_LINE + 1];
    while (fgets(line, sizeof(line), file.get())) {
        if (!opens_section(line, section)) continue;
        // The line that ends a section is used up: it never opens the next one.
        while (fgets(line, sizeof(line), file.get()) && !has(line, "[") && line[0] != ';') {
            // value_of comes first so that it runs for later matches as well: "Info=0" followed by
            // "Info=1" gives "1". A match without a usable '=' changes neither the value nor an
            // earlier success.
            if (has(line, key) && has(line, "=")) found = value_of(line, value) || found;
        }
    }
    return found;
}

bool CInifile::GetPrivateProfileInt(const char* section, const char* key, int& value) const {
    std::string text;
    if (!GetPrivateProfileString(section, key, text)) return false;
    value = static_cast<int>(strtol(text.c_str(), nullptr, 10));
    return true;
}

bool CInifile::WritePrivateProfileString(const char* section, const char* key, const char* value) {
    if (!section || !key || !value) return false;
    std::string present;
    // An unchanged value leaves the file alone, with its line ends, empty lines and times.
    if (GetPrivateProfileString(section, key, present) && present == value) return true;
    // A link is followed here, because the rename below would replace the link itself.
    std::unique_ptr<char, void (*)(void*)> target(realpath(path_.c_str(), nullptr), free);
    std::string text;
    struct stat status;
    if (!target || !read_whole(target.get(), text, status)) return false;
    std::string key_line = std::string(key) + "=" + value;
    std::string section_line = std::string("[") + section + "]";
    std::vector<std::string_view> lines = split_lines(text);
    // Checked before the key is set, so the result may have one or two lines more than the limit.
    // Empty lines don't count, as split_lines has dropped them.
    if (key_line.size() > MAX_LINE || lines.size() > MAX_LINES) return false;
    // From here `lines` points into `text`, `key_line` and `section_line`; all three must stay
    // unchanged until `rewritten` is built.
    set_key(lines, section, section_line, key, key_line);

    std::string rewritten;
    for (std::string_view line : lines) {
        rewritten.append(line).append("\r\n");
    }
    return replace_file(target.get(), rewritten, status);
}

bool CInifile::WritePrivateProfileInt(const char* section, const char* key, int value) {
    return WritePrivateProfileString(section, key, std::to_string(value).c_str());
}
