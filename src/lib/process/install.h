// The installation files (`master.conf`, `device.conf`, `client.conf`): plain "key=value" lines from which each daemon
// writes its configuration at its first start, and a few helpers of that work. Nothing here reports: the result says
// all.
//
// A line without '=' is no entry and stays as it is; there are no comments. A key has at most 39 characters. Two
// writers of one file at the same time lose one of the changes: the caller serialises them.
#pragma once

#include <string>
#include <string_view>

#include "lib/core/types.h"

// Copies the value of the first entry named `key` (blanks around the name don't count) into `value`, which holds at
// least 255 bytes; more is cut. The value isn't trimmed. False when there is none; `value` is then untouched.
bool ReadConfig(const char* path, const char* key, char* value);

// The value for a generated configuration: as it follows the equals sign, but at most `longest` characters of it and
// without the blanks at its end. An empty one counts as missing.
std::string installed_value(const std::string& path, const char* key, size_t longest, const char* value_if_missing);

// The text between double quotes, as a configuration has to give it so that its reader gets every character back.
std::string quoted(const std::string& text);

// Replaces every entry whose name is exactly `key` (no trimming) by `line`, a whole "key=value" without line end, or
// adds it at the end. The old file stays until the new one is complete. False when that fails.
bool AddOrAltConfig(const char* path, const char* key, const char* line);

// Removes every entry whose name is exactly `key`; true also when there was none.
bool DeleteConfig(const char* path, const char* key);

// Makes the text the whole content of a file. It is written beside the old one and takes its place when it is complete,
// so that nobody ever reads half of it and a full disk costs nothing. Only its owner may read it. False when that
// fails.
bool replace_file(const std::string& path, std::string_view text);

// The local time as "2024/12/31 23:59:59". False for a null buffer or a size of 0 or less.
bool get_current_time(char* buffer, int size);

// The folder that the system is installed in. Where the program links libplx, the parent of the program's folder;
// in the director and the file daemon, the parent of the folder that they were started in. False when it isn't found.
bool get_base_exepath(char* buffer, int size);

// Runs a command line in the shell, discards its output and waits for it. False only for null.
bool run_script(const char* command);

bool is_file_exist(const char* path);
bool is_dir_exist(const char* path); // and can be read

// A byte count as "1.512 KB" for management replies: the digits after the point are the first ones of the remainder
// in bytes, not a fraction. `buffer` holds at least 27 bytes. Returns it.
char* edit_uint64_with_suffix_ex(uint64 value, char* buffer);

// Appends the pieces of `text` between separators to `list`, each allocated with bstrdup; empty pieces are left out,
// and a separator at the very start belongs to the first piece. Returns the size of the list; 0 for a null text or
// list.
int split_string(const char* text, char separator, alist* list);
int split_string_delsame(const char* text, char separator, alist* list); // leaves out what the list already holds

void char_replace(char* text, char from, char to);

// Cuts the blanks after the text and returns the address of its first character that isn't one. Only ' ' is a blank.
char* trim(char* text);
