// Runs short commands.
#include "plugins/kvm/commands.h"

#include <cerrno>
#include <cstring>

#include "plugins/common/daemon.h"
#include "plugins/common/tool.h"

bool Commands::MySystem(const Command& command) {
    Tool tool;
    {
        std::lock_guard guard(mutex_);
        errors_ = "cancelled";
        if (stopped_) return false;
        running_ = &tool;
    }
    // What these programs say is told in the language of all other messages.
    const bool started = tool.start({command}, Tool::WRITE, "", {"LC_ALL=C"});
    errors_ = started ? "" : command[0] + ": " + strerror(errno);
    const int status = tool.finish();
    {
        std::lock_guard guard(mutex_);
        running_ = nullptr;
    }
    if (started) errors_ = tool.errors();
    while (errors_.ends_with('\n')) errors_.pop_back();
    if (status != 0 && errors_.empty()) errors_ = command[0] + " ended with " + std::to_string(status);
    std::string line;
    for (const std::string& argument : command) line += " " + argument;
    PLUGIN_LOG(PL_DEBUG, "ExecuteCmd:%s %s%s", line.c_str(),
               status == 0 ? "OK" : "failed:", status == 0 ? "" : errors_.c_str());
    return status == 0;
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
