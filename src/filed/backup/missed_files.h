// The files that a job couldn't read, kept for the jobs that build on it. These go by the files' times: without the list,
// what changed before tonight and couldn't be read would be in no backup until the next Full. Accurate jobs notice such a
// file by themselves.
//
// They stand in the working directory, in "<job's unique name>.missed": for each one "<since> <name>" and a NUL. All
// changes from `since` on are still to be saved; 0 is everything.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "lib/core/memory.h"
#include "lib/core/types.h"

class MissedFiles : public SMARTALLOC {
public:
    void load(const char* job); // what that job has missed, if anything
    bool empty() const { return earlier_.empty(); }

    // Since when changes of this file are to be saved, when those of others are since `since`.
    utime_t since(std::string_view name, utime_t since) const;

    // The current job can't read the file, or what lies below the folder, of which it would have saved the changes since
    // `since`.
    void add(std::string_view name, utime_t since);

    // Keeps what was added under the job's name. False with errno: the next job won't know of it.
    bool store(const char* job) const;

private:
    std::map<std::string, utime_t, std::less<>> earlier_, now_;
};

inline std::string_view without_slashes(std::string_view name) {
    while (name.ends_with('/')) name.remove_suffix(1);
    return name;
}

// Calls f(name) for the name and each folder above it, without slashes at their ends; that of the root is empty.
template<class Function>
void for_name_and_folders(std::string_view name, Function f) {
    for (;;) {
        name = without_slashes(name);
        f(name);
        size_t slash = name.rfind('/');
        if (slash == name.npos) return;
        name = name.substr(0, slash);
    }
}
