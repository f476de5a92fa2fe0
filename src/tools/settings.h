// The file `env` of the folder that each of these programs gets as its first argument: lines NAME=VALUE that say where the
// daemons are, and the passwords, which never stand on a command line, where everybody on the host could read them.
#pragma once

#include <map>
#include <string>

class Settings {
public:
    // Reads FOLDER/env. Without it, the program ends with status 2 and says what the file has to hold.
    explicit Settings(const std::string& folder);

    // The value of a line; `otherwise` without one.
    std::string get(const std::string& name, const std::string& otherwise = "") const;
    // The same for a value that has to be there: without it, the program ends with status 2 and names the line.
    std::string need(const std::string& name) const;

    bool has(const std::string& name) const { return values_.count(name) != 0; }
    const std::string& file() const { return file_; }

    // The text with each @NAME@ replaced by that line's value, so that a request can hold a password. Between double quotes,
    // as in JSON, quotes and backslashes of the value get a backslash. An @...@ that names no line stays as it is.
    std::string fill_in(const std::string& text) const;

private:
    std::string file_;
    std::map<std::string, std::string> values_;
};
