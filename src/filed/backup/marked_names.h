// Names of files and folders with a time each, which counts for all that lies below them too. A question takes no longer
// when it is about a name far down: any user can nest folders by the thousand.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "lib/core/types.h"

class MarkedNames {
public:
    struct Mark {
        std::string name; // without slashes at its end; the root's is empty
        utime_t since;
        size_t above; // the place of the longest other name that this one begins with, or NONE
    };

    // Slashes at the name's end don't count. Call `sort` behind the last one, before any question.
    void add(std::string_view name, utime_t since = 0);
    void sort();

    bool empty() const { return marks_.empty(); }
    const std::vector<Mark>& marks() const { return marks_; } // in their order, each name once, with its earliest time

    // The earliest of `since` and the times of the name and all folders above it.
    utime_t since(std::string_view name, utime_t since) const;
    bool covers(std::string_view name) const { return find(name, nullptr); } // it, or a folder above it, is marked

private:
    static constexpr size_t NONE = ~size_t{0};
    bool find(std::string_view name, utime_t* since) const;

    std::vector<Mark> marks_;
};

inline std::string_view without_slashes(std::string_view name) {
    while (name.ends_with('/')) name.remove_suffix(1);
    return name;
}
