// In a sorted list, all names that a name begins with are found from its place: they are beginnings of the one in front of
// it as well, and of those each knows the next shorter one.
#include "filed/backup/marked_names.h"

#include <algorithm>

void MarkedNames::add(std::string_view name, utime_t since) {
    marks_.push_back({std::string(without_slashes(name)), since, NONE});
}

void MarkedNames::sort() {
    std::sort(marks_.begin(), marks_.end(), [](const Mark& a, const Mark& b) {
        const int order = a.name.compare(b.name);
        return order != 0 ? order < 0 : a.since < b.since;
    });
    const auto same_name = [](const Mark& a, const Mark& b) { return a.name == b.name; };
    marks_.erase(std::unique(marks_.begin(), marks_.end(), same_name), marks_.end());
    for (size_t i = 0; i < marks_.size(); i++) {
        size_t above = i == 0 ? NONE : i - 1;
        while (above != NONE && !marks_[i].name.starts_with(marks_[above].name)) above = marks_[above].above;
        marks_[i].above = above;
    }
}

utime_t MarkedNames::since(std::string_view name, utime_t since) const {
    find(name, &since);
    return since;
}

bool MarkedNames::find(std::string_view name, utime_t* since) const {
    name = without_slashes(name);
    const auto behind = std::upper_bound(marks_.begin(), marks_.end(), name,
                                         [](std::string_view asked, const Mark& mark) { return asked < mark.name; });
    if (behind == marks_.begin()) return false;
    size_t at = static_cast<size_t>(behind - marks_.begin()) - 1;
    const std::string& nearest = marks_[at].name;
    const auto same = static_cast<size_t>(
        std::mismatch(name.begin(), name.end(), nearest.begin(), nearest.end()).first - name.begin());
    bool found = false;
    for (; at != NONE; at = marks_[at].above) {
        const size_t length = marks_[at].name.size();
        if (length > same || (length < name.size() && name[length] != '/')) continue;
        found = true;
        if (!since) break;
        *since = std::min(*since, marks_[at].since);
    }
    return found;
}
