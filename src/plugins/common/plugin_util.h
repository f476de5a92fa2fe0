// Small helpers that every plug-in carries: the client's folders, whole files, splitting and formatting of texts. They
// report by their results alone and write no message.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

// The client's base directory, with a final '/': the parent of the folder that the file daemon was started in. Found once.
bool GetClientBasePath(std::string& path);

// The same by where the program lies, which some plug-ins have always gone by: the parent of its folder.
bool GetProgramBasePath(std::string& path);
void SetClientBasePath(const std::string& path); // what GetClientBasePath says from then on

bool ReadFile(const std::string& path, std::string& text);        // appends the whole file
bool WriteFile(const std::string& path, const std::string& text); // in place; false also for an empty text

// Writes the text beside the file and puts it in its place: whoever reads it gets the old one or the new one, whole. Only
// its owner may read it.
bool ReplaceFile(const std::string& path, const std::string& text);
bool SyncName(const std::string& path); // a new file is found there also after a power cut

// Adds every non-empty part between separators; the size of `parts` then.
size_t SplitString(const std::string& text, char separator, std::vector<std::string>& parts);

// The first parts, at most `maximum`, empty ones included but for one behind a final separator.
std::vector<std::string> splitString(const std::string& text, char separator, size_t maximum);

std::string FormatString(const char* format, ...) __attribute__((format(printf, 1, 2))); // at most 1023 characters
std::string FormatString(int maximum, const char* format, ...) __attribute__((format(printf, 2, 3)));

bool IsFileExsit(const std::string& path); // and can be read
bool IsPathExsit(const char* path);        // is a folder that can be opened; null is none
bool CreateDir(const std::string& path);   // or it is there

void wchartochar(const std::wstring& wide, std::string& text); // both as UTF-8
void chartowchar(const std::string& text, std::wstring& wide);

void strip_newline(char* text);   // line ends at its end
void TrimPath(std::string& path); // takes one '/' off its end
// For somebody who looks into a request with a debugger: each part between '$' on a line of its own, behind it its bytes.
void ChangString(std::string& text);
bool is_buf_zero(const void* buffer, size_t length);
void format_capacity(long long bytes, std::string& text); // "1.50 KB"
bool checkIP(const std::string& text);                    // a dotted IPv4 address

// The form of 64-bit numbers in the plug-ins' state files.
void Long64ToString(long long number, std::string& text);
int StringToLong64(const std::string& text, long long& number); // 1 when there was one

// The format of plug-in commands and restore options: the lengths of the fields, the terminator, then the fields one
// behind the other. With ':' and "&", "3:0:6&abchost:1" holds "abc", "" and "host:1". A length that is more than what is
// left ends the list: callers check the number of fields.
void parsePluginOption(const std::string& text, std::vector<std::string>& fields, char separator = ':',
                       const std::string& terminator = "&");
