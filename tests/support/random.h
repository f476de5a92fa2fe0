// Numbers that look random and are the same for each seed.
#pragma once

#include <cstdint>

// Each draw moves one 64-bit state on through next(), so an added or reordered call changes the
// results after it.
class Random {
public:
    explicit Random(uint64_t seed) : state_(seed) {}

    // `limit` must not be zero, as it divides; so one_of() needs a list with entries.
    uint64_t below(uint64_t limit) { return next() % limit; }
    // Draws 0 to 99: 0 percent never holds, 100 always does.
    bool chance(int percent) { return below(100) < static_cast<uint64_t>(percent); }

    template<class List>
    const auto& one_of(const List& list) {
        return list[below(std::size(list))];
    }

    uint64_t next() { // splitmix64
        uint64_t mixed = state_ += 0x9e3779b97f4a7c15;
        mixed = (mixed ^ mixed >> 30) * 0xbf58476d1ce4e5b9;
        mixed = (mixed ^ mixed >> 27) * 0x94d049bb133111eb;
        return mixed ^ mixed >> 31;
    }

private:
    uint64_t state_;
};
