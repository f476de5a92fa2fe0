// Files that the walk has passed and that are visited once more when it is through.
#pragma once

#include <chrono>
#include <vector>

#include "findlib/find.h"
#include "lib/core/memory.h"

struct LaterFiles : SMARTALLOC {
    std::vector<FilePlace> places;
    // Whoever holds a file under a lease may take his time until he gives it up: so all are asked first, and what still is
    // held then is waited for until here.
    std::chrono::steady_clock::time_point wait_until = std::chrono::steady_clock::time_point::min();
    bool walk_is_over = false;
};
