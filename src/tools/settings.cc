// Reads the settings of the programs that an administrator types.
#include "tools/settings.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>

// Loads the env file into a map once, after which get, need and fill_in answer from that map
// without touching the file again. An unreadable file ends the program here, so the other methods
// can rely on a finished load.
Settings::Settings(const std::string& folder) : file_(folder + "/env") {
    std::ifstream lines(file_);
    if (!lines) {
        fprintf(stderr,
                "%s can't be read: %s\n"
                "The first argument is a folder with this file, whose lines NAME=VALUE tell where the daemons are and "
                "their passwords.\n",
                file_.c_str(), strerror(errno));
        exit(2);
    }
    for (std::string line; std::getline(lines, line);) {
        const size_t equals = line.find('=');
        // The first '=' splits the line, so "A=b=c" gives A the value "b=c". Spaces are kept, a
        // repeated name takes its last value, and lines without '=' are skipped.
        if (equals != std::string::npos) values_[line.substr(0, equals)] = line.substr(equals + 1);
    }
}

std::string Settings::get(const std::string& name, const std::string& otherwise) const {
    const auto found = values_.find(name);
    return found == values_.end() ? otherwise : found->second;
}

std::string Settings::need(const std::string& name) const {
    if (!has(name)) {
        fprintf(stderr, "%s lacks the line %s=...\n", file_.c_str(), name.c_str());
        exit(2);
    }
    return get(name);
}

std::string Settings::fill_in(const std::string& text) const {
    std::string filled;
    bool quoted = false;
    for (size_t i = 0; i < text.size(); i++) {
        const size_t end = text[i] == '@' ? text.find('@', i + 1) : std::string::npos;
        const auto found = end == std::string::npos ? values_.end() : values_.find(text.substr(i + 1, end - i - 1));
        if (found != values_.end()) {
            for (const char c : found->second) {
                if (quoted && (c == '"' || c == '\\')) filled += '\\';
                filled += c;
            }
            // Continues behind the closing '@', so an inserted value isn't searched for names
            // itself.
            i = end;
            continue;
        }
        filled += text[i];
        // An escaped character is copied along with its backslash, so that \" doesn't count as the
        // end of the quoted part.
        if (text[i] == '\\' && i + 1 < text.size()) {
            filled += text[++i];
        } else if (text[i] == '"') {
            quoted = !quoted;
        }
    }
    return filled;
}
