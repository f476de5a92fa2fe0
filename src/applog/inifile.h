// Small INI text files: sections in square brackets, lines of "key=value", comment lines that begin with ';'.
//
// No parsed copy is kept: every call opens the file, works on it and closes it, so a file edited by hand is seen at the
// next call. Sections and keys are found as parts of a line, without trimming blanks; a ';' ends a value. The reader
// takes the last match in the file, the writer replaces the first one of each section. Nothing is locked: callers that
// share a file serialise their writes.
#pragma once

#include <cstddef>
#include <string>

class CInifile {
public:
    static constexpr size_t MAX_LINE = 511;        // characters; the reader takes a longer line as several
    static constexpr size_t MAX_FILE = 512 * 1024; // a file that is rewritten is smaller than this
    static constexpr size_t MAX_LINES = 511;       // and has at most this many lines

    void SetIniFile(const char* path);

    // True when `key` stands in `section`; otherwise `value` is left as it was. A null argument gives false.
    bool GetPrivateProfileString(const char* section, const char* key, std::string& value) const;

    // The same, with the value's leading number (0 when it doesn't begin with one).
    bool GetPrivateProfileInt(const char* section, const char* key, int& value) const;

    // Sets the key's value and rewrites the file: line ends become CR LF, empty lines are dropped. The section is added
    // when it is missing. False when the file doesn't exist, is above the limits or can't be written whole; it is then
    // as it was before, since the new text is written beside it and takes its place only when it is complete.
    bool WritePrivateProfileString(const char* section, const char* key, const char* value);
    bool WritePrivateProfileInt(const char* section, const char* key, int value);

private:
    std::string path_;
};
