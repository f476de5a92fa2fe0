// What the measures have in common. Each prints one line for what it measured: its name, the ratio, and what it was
// compared with in the same run.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>

namespace measure {

template<class Work>
double seconds(Work&& work) {
    auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline void report(const char* name, double ratio, const char* compared_with) {
    std::printf("%-36s %8.3f   %s\n", name, ratio, compared_with);
    std::fflush(stdout);
}

// Reports how many times as fast `ours` is as `base`. Both return their seconds; the best of several rounds counts, the
// two sides in turn, so that other load falls on both.
template<class Base, class Ours>
void compare(const char* name, const char* compared_with, Base&& base, Ours&& ours, int rounds = 7) {
    double best_base = 1e9, best_ours = 1e9;
    for (int round = 0; round < rounds; round++) {
        best_base = std::min(best_base, base());
        best_ours = std::min(best_ours, ours());
    }
    report(name, best_base / best_ours, compared_with);
}

} // namespace measure
