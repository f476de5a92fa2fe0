// Runs backup scripts beside their jobs.
#include "plugins/oracle/script_thread.h"

#include <poll.h>

#include <cerrno>
#include <cstring>
#include <iterator>
#include <list>
#include <mutex>
#include <system_error>
#include <thread>

#include "plugins/common/tool.h"
#include "plugins/oracle/after_backup.h"
#include "plugins/oracle/build.h"
#include "plugins/oracle/piece_map.h"
#include "plugins/oracle/rman_script.h"

namespace {

constexpr size_t LONGEST_LINE = 1023;

struct Script {
    sbtlink_fd_context_t* context; // guarded by sc_lock: released ones belong to the thread
    const uint32_t jobid;
    const std::string command_line;
    Tool tool;
    bool has_ended = false; // its thread needs nothing of this any more
    std::thread thread;
};

std::mutex sc_lock; // guards the list, too
std::list<Script> scripts;

// Threads that have ended, but for their last steps.
void collect_ended() {
    std::list<Script> ended;
    {
        std::lock_guard guard(sc_lock);
        for (auto each = scripts.begin(); each != scripts.end();) {
            auto next = std::next(each);
            if (each->has_ended) ended.splice(ended.end(), scripts, each);
            each = next;
        }
    }
    for (Script& script : ended) script.thread.join();
}

// To the log, and to the job while there is one.
void report(const Script& script, PluginLogLevel level, JobMessageType type, const std::string& text) {
    PLUGIN_LOG(level, "%s", text.c_str());
    std::lock_guard guard(sc_lock);
    if (!script.context->context_released) JOB_MESSAGE(script.context->context, type, "%s\n", text.c_str());
}

void pass_on(const Script& script, std::string& line) {
    report(script, PL_DEBUG, JOB_INFO, "sbtlog:" + line);
    line.clear();
}

// The script's output, line by line, until it ends or the script has been stopped. What a stopped script has started may go
// on holding the pipe.
void pass_on_output(Script& script) {
    std::string line;
    char buffer[4096];
    for (;;) {
        pollfd pipe = {script.tool.descriptor(), POLLIN, 0};
        int ready = poll(&pipe, 1, 1000);
        if (script.tool.is_stopped()) {
            PLUGIN_LOG(PL_DEBUG, "job canceled.");
            return;
        }
        if (ready <= 0) continue;
        ssize_t count = script.tool.read(buffer, sizeof buffer);
        if (count <= 0) break;
        for (char character : std::string_view(buffer, static_cast<size_t>(count))) {
            if (character != '\n') line += character;
            if (character == '\n' || line.size() == LONGEST_LINE) pass_on(script, line);
        }
    }
    if (!line.empty()) pass_on(script, line);
}

// What a program that can't be started ends with.
int status_of(int error) {
    static constexpr int KNOWN[] = {EACCES, ENOEXEC, EFAULT, EINTR, E2BIG, ENAMETOOLONG, ENOMEM, ETXTBSY, ENOENT};
    for (size_t i = 0; i < std::size(KNOWN); i++) {
        if (KNOWN[i] == error) return 200 + static_cast<int>(i);
    }
    return 255;
}

// True when it ended well.
bool run(Script& script) {
    PLUGIN_LOG(PL_DEBUG, "to run rmanscript:%s.", script.command_line.c_str());
    int status, signal = 0;
    if (script.tool.start({build_sh_argc_argv(script.command_line)}, Tool::READ_ALL)) {
        pass_on_output(script);
        PLUGIN_LOG(PL_DEBUG, "Wait for worker child to exit.");
        status = script.tool.finish();
        signal = script.tool.signal();
    } else {
        status = status_of(errno);
    }
    if (signal != 0) {
        report(script, PL_ERROR, JOB_FATAL, FormatString("Child died from signal %d", signal));
    } else if (status != 0) {
        report(script, PL_ERROR, JOB_FATAL, FormatString("Non-zero status %d returned from child.", status));
    }
    return status == 0;
}

void run_script(Script* script) {
    bool well = run(*script);
    script_ended(script->jobid, well);
    {
        std::lock_guard guard(sc_lock);
        script->context->script_finished = true;
        if (script->context->context_released) {
            PLUGIN_LOG(PL_TRACE, "delete context in scripts thread.");
            delete script->context;
        }
        script->context = nullptr;
        PLUGIN_LOG(PL_DEBUG, "end run_script");
        script->has_ended = true;
    }
    wake_all();
}

} // namespace

int startRmanScript(sbtlink_fd_context_t* context, const std::string& command_line) {
    collect_ended();
    WhenWhole when_whole = begin_backup(context);
    if (!when_whole) {
        script_ended(context->jobid, false);
        return EIO;
    }
    script_began(context->jobid, context->path_bits[1], std::move(when_whole));
    std::lock_guard guard(sc_lock);
    Script& script = scripts.emplace_back(context, context->jobid, command_line);
    try {
        script.thread = std::thread(run_script, &script);
    } catch (const std::system_error& error) {
        scripts.pop_back();
        script_ended(context->jobid, false);
        JOB_MESSAGE(context->context, JOB_FATAL, "startRmanScript pthread_create failed.stat=%d\n",
                    error.code().value());
        return error.code().value();
    }
    context->script_started = true;
    return 0;
}

void stopRmanScript(uint32_t jobid) {
    std::lock_guard guard(sc_lock);
    for (Script& script : scripts) {
        if (script.jobid != jobid || script.has_ended) continue;
        PLUGIN_LOG(PL_DEBUG, "to kill the script of job %d.", static_cast<int>(jobid));
        script.tool.stop();
    }
}

bool is_script_finished(sbtlink_fd_context_t* context) {
    std::lock_guard guard(sc_lock);
    return !context->script_started || context->script_finished;
}

void release_context(sbtlink_fd_context_t* context) {
    stopRmanScript(context->jobid);
    {
        std::lock_guard guard(sc_lock);
        if (context->script_started && !context->script_finished) {
            PLUGIN_LOG(PL_TRACE, "no delete context here.delete in scripts thread.");
            context->context_released = true;
            return;
        }
    }
    PLUGIN_LOG(PL_TRACE, "delete context.");
    delete context;
    collect_ended();
}

void end_all_scripts() {
    std::list<Script> all;
    {
        std::lock_guard guard(sc_lock);
        for (Script& script : scripts) script.tool.stop();
        all.swap(scripts);
    }
    for (Script& script : all) script.thread.join();
}
