// Runs short commands and returns their output.
#include "plugins/kvm/commands.h"

#include <cerrno>
#include <cstring>

#include "plugins/common/daemon.h"
#include "plugins/common/tool.h"

bool Commands::MySystem(const Command& command) {
    std::string output;
    return ExecuteCmd(command, output);
}

bool Commands::ExecuteCmd(const Command& command, std::string& output) {
    Tool tool;
    output.clear();
    errors_.clear();
    {
        std::lock_guard guard(mutex_);
        if (stopped_) {
            errors_ = "cancelled";
            return false;
        }
        running_ = &tool;
    }
    // What these programs say is read by this one, so it must be in no other language.
    const bool started = tool.start({command}, Tool::READ, "", {"LC_ALL=C"});
    if (!started) errors_ = command[0] + ": " + strerror(errno);
    char buffer[4096];
    ssize_t count = 0;
    while (started && (count = tool.read(buffer, sizeof buffer)) > 0) output.append(buffer, static_cast<size_t>(count));
    const int status = tool.finish();
    {
        std::lock_guard guard(mutex_);
        running_ = nullptr;
    }
    if (started) errors_ = tool.errors();
    while (errors_.ends_with('\n')) errors_.pop_back();
    if (started && status != 0 && errors_.empty()) errors_ = command[0] + " ended with " + std::to_string(status);
    const bool done = started && count == 0 && status == 0;
    std::string line;
    for (const std::string& argument : command) line += " " + argument;
    PLUGIN_LOG(PL_DEBUG, "ExecuteCmd:%s %s%s", line.c_str(), done ? "OK" : "failed:", done ? "" : errors_.c_str());
    return done;
}

bool Commands::pause(int milliseconds) {
    std::unique_lock lock(mutex_);
    return !woken_.wait_for(lock, std::chrono::milliseconds(milliseconds), [this] { return stopped_; });
}

void Commands::stop() {
    std::lock_guard guard(mutex_);
    stopped_ = true;
    if (running_) running_->stop();
    woken_.notify_all();
}
