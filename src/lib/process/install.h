// The installation files (`master.conf`, `device.conf`, `client.conf`): plain "key=value" lines from which daemons write
// their configurations when they start. Nothing here reports: the result says all.
//
// A line without '=' is no entry and stays as it is; there are no comments. A key has at most 39 characters. Two
// writers of one file at the same time lose one of the changes: the caller serialises them.
#pragma once

#include <optional>
#include <string>

// Copies the value of the first entry named `key` (blanks around the name don't count) into `value`, which holds at
// least 255 bytes; more is cut. The value isn't trimmed. False when there is none; `value` is then untouched.
bool ReadConfig(const char* path, const char* key, char* value);

// The value for a generated configuration: as it follows the equals sign, but at most `longest` characters of it and
// without the blanks at its end. An empty one counts as missing.
std::string installed_value(const std::string& path, const char* key, size_t longest, const char* value_if_missing);

// Replaces every entry whose name is exactly `key` (no trimming) by `line`, a whole "key=value" without line end, or
// adds it at the end. The old file stays until the new one is complete. False when that fails.
bool AddOrAltConfig(const char* path, const char* key, const char* line);

// Removes every entry whose name is exactly `key`; true also when there was none.
bool DeleteConfig(const char* path, const char* key);

// The whole text of a file. None when it can't be read to its end: with a part of it nobody may replace the file.
std::optional<std::string> read_file(const std::string& path);

// The folder that the system is installed in. Where the program links libplx, the parent of the program's folder;
// in the director and the file daemon, the parent of the folder that they were started in. False when it isn't found.
bool get_base_exepath(char* buffer, int size);
