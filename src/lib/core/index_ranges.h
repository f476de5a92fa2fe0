// File indexes as the ranges that they make: the files of a job that lie together take one, however many they are.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <map>

class IndexRanges {
public:
    void add(uint32_t first, uint32_t last) {
        if (first > last) return;
        auto next = ranges_.upper_bound(first);
        auto at = next;
        if (next != ranges_.begin() && touches(*std::prev(next), first)) {
            at = std::prev(next);
            at->second = std::max(at->second, last);
        } else {
            at = ranges_.emplace_hint(next, first, last);
        }
        while (next != ranges_.end() && touches(*at, next->first)) {
            at->second = std::max(at->second, next->second);
            next = ranges_.erase(next);
        }
    }

    // What isn't in the other ones.
    IndexRanges without(const IndexRanges& other) const {
        IndexRanges rest;
        for (const auto& [first, last] : ranges_) {
            uint64_t from = first;
            auto cut = other.ranges_.upper_bound(first);
            if (cut != other.ranges_.begin()) --cut;
            for (; cut != other.ranges_.end() && cut->first <= last; ++cut) {
                if (cut->second < from) continue;
                if (cut->first > from) rest.append(static_cast<uint32_t>(from), cut->first - 1);
                from = uint64_t{cut->second} + 1;
            }
            if (from <= last) rest.append(static_cast<uint32_t>(from), last);
        }
        return rest;
    }

    bool empty() const { return ranges_.empty(); }
    uint64_t count() const {
        uint64_t sum = 0;
        for (const auto& [first, last] : ranges_) sum += uint64_t{last} - first + 1;
        return sum;
    }
    // From the first to the last index of each range, in their order. No two of them touch.
    auto begin() const { return ranges_.begin(); }
    auto end() const { return ranges_.end(); }

private:
    static bool touches(const std::pair<const uint32_t, uint32_t>& range, uint32_t index) {
        return index <= uint64_t{range.second} + 1;
    }
    void append(uint32_t first, uint32_t last) { ranges_.emplace_hint(ranges_.end(), first, last); }

    std::map<uint32_t, uint32_t> ranges_;
};
