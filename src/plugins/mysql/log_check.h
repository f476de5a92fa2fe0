// Looks at a binary log while it is saved: what no replay can do is told now, and not when the backup is needed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

class LogCheck {
public:
    void pass(const char* data, size_t size);               // the log's next bytes
    const std::string& problem() const { return problem_; } // with the way out; empty when there is none

private:
    void look_at_event();

    std::string begin_; // of the next event
    uint64_t skip_ = 4; // bytes without interest
    std::string problem_;
};
