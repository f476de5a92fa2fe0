// Outside programs that run to their end, one at a time, and of which only matters how they end. For data streams there is
// plugins/common/tool.h.
#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

using Command = std::vector<std::string>; // the program, then its arguments; no shell sees them

class Commands {
public:
    Commands() = default;
    Commands(const Commands&) = delete;
    Commands& operator=(const Commands&) = delete;

    // True only when the program ended with status 0. Otherwise errors() tells what it said.
    bool MySystem(const Command& command);
    const std::string& errors() const { return errors_; }

    bool pause(int milliseconds); // false at once when stopped

    void stop(); // from any thread: ends the running program, and no other one starts

private:
    std::mutex mutex_; // guards these
    std::condition_variable woken_;
    class Tool* running_ = nullptr;
    bool stopped_ = false;

    std::string errors_;
};
