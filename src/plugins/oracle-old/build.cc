// The older build: the file daemon runs the script, one at a time. A job that finds none running starts its own. Those that
// begin meanwhile and want the same backup take pieces of it, as the children of that job; the others wait for its end.
#include "plugins/oracle/build.h"

#include <signal.h>
#include <unistd.h>

#include <cstdio>
#include <mutex>

#include "plugins/common/plugin_util.h"
#include "plugins/oracle-old/run.h"
#include "plugins/oracle/after_backup.h"
#include "plugins/oracle/instances.h"
#include "plugins/oracle/piece_map.h"
#include "plugins/oracle/script_text.h"
#include "plugins/oracle/whole_backup.h"

const char BUILD_DATE[] = "2016-11-08", BUILD_VERSION[] = "4165";
const int MOST_PER_READ = 4096;

namespace {

std::mutex sc_mutex; // guards the starts and ends of scripts, and these texts
std::string state_file;
std::string running_backup;
std::atomic<uint32_t> script_job = 0; // that has started the last one

bool runs() {
    return script_state(script_job) == ScriptState::RUNNING;
}

// The script's process and its result, -1 each while it hasn't written them.
struct State {
    int pid = -1, result = -1;
    State() {
        std::string text;
        if (ReadFile(state_file, text)) sscanf(text.c_str(), "%d %d", &pid, &result);
    }
};

const char* level_clause(int job_level) {
    return job_level == 'Y'   ? "INCREMENTAL LEVEL=1"
           : job_level == 'Z' ? "INCREMENTAL LEVEL=1 CUMULATIVE"
                              : "INCREMENTAL LEVEL=0";
}

// The instance, and what of it.
std::string wanted_backup(const sbtlink_fd_context_t* context) {
    return context->path_bits[1] + "#" + context->path_bits[3] + "#" + level_clause(context->job_level);
}

ScriptError CreateBackupScripts(sbtlink_fd_context_t* context, std::string& path) {
    const std::vector<std::string>& fields = context->path_bits;
    std::string text;
    ScriptError error = make_script(fields[1], fields[2], fields[3], level_clause(level_to_run(context)), path, text);
    if (error == SCRIPT_WRITTEN && path.find('"') != std::string::npos) error = INVALID_ARGUMENT;
    return error == SCRIPT_WRITTEN ? write_script(path, text) : error;
}

// For the daemon, which puts in the job's data behind '%'. In a group of its own, all that the script starts can be stopped.
std::string command_for(const std::string& path) {
    std::string command = "setsid \"";
    for (char character : path) command += character == '%' ? "%%" : std::string(1, character);
    return command + "\"";
}

} // namespace

// Takes down the script's result once the daemon says that it runs no more.
void note_end() {
    std::lock_guard guard(sc_mutex);
    if (!runs() || !daemon_functions->check_script_isfinished()) return;
    script_ended(script_job, State().result == 0);
    unlink(state_file.c_str());
}

void load_build() {
    PLUGIN_LOG(LOG_STARTUP, "load oracle plugin.bdate<%s> bversion<%s>.", BUILD_DATE, BUILD_VERSION);
    std::string base;
    if (GetProgramBasePath(base)) SetClientBasePath(base);
    instances().load_ConfInfo();
}

void unload_build() {
    stopRmanScript(script_job);
}

uint32_t running_script() {
    return daemon_functions->check_script_isfinished() ? 0 : script_job.load();
}

bRC begin_pieces(sbtlink_fd_context_t* context) {
    context->parent_jobid = 0;
    std::unique_lock guard(sc_mutex, std::defer_lock);
    for (bool is_told = false;; is_told = true) {
        const unsigned seen = change_count();
        if (context->jobcancel || is_job_stopped(context->context)) return bRC_Error;
        note_end();
        guard.lock();
        if (!runs()) break;
        if (running_backup == wanted_backup(context)) {
            context->parent_jobid = script_job.load();
            return bRC_OK;
        }
        guard.unlock();
        if (!is_told)
            JOB_MESSAGE(context->context, JOB_INFO, "Another Oracle backup runs: this one waits for its end.\n");
        wait_for_change(seen);
    }
    std::string path;
    if (ScriptError error = CreateBackupScripts(context, path); error != SCRIPT_WRITTEN) {
        if (error == NO_SUCH_INSTANCE) {
            JOB_MESSAGE(context->context, JOB_INFO, "This client has no such Oracle instance: register it first.\n");
        }
        JOB_MESSAGE(context->context, JOB_FATAL, "CreateBackupScripts failed, ret=%d.\n", static_cast<int>(error));
        return bRC_Error;
    }
    WhenWhole when_whole = begin_backup(context);
    if (!when_whole) return bRC_Error;
    JOB_MESSAGE(context->context, JOB_INFO, "Start Rman Backup Script:%s\n", path.c_str());
    state_file = path + ".state";
    unlink(state_file.c_str());
    script_job = context->jobid;
    running_backup = wanted_backup(context);
    script_began(context->jobid, context->path_bits[1], std::move(when_whole));
    if (!daemon_functions->StartScript(context->context, command_for(path).c_str())) {
        script_ended(context->jobid, false);
        JOB_MESSAGE(context->context, JOB_FATAL, "Run rman script failed.\n");
        PLUGIN_LOG(PL_ERROR, "run rmanscript failed.");
        return bRC_Error;
    }
    context->script_started = true;
    return bRC_OK;
}

Next next_piece(sbtlink_fd_context_t* context, std::string& piece) {
    for (;;) {
        unsigned seen = change_count();
        if (context->jobcancel) return Next::CANCELLED;
        note_end();
        if (context->jobend || is_script_over(context) || is_job_stopped(context->context)) return Next::OVER;
        if (getOraclePieceName(piece, context->script_jobid())) return Next::PIECE;
        wait_for_change(seen);
    }
}

void report_no_piece(sbtlink_fd_context_t* context) {
    JOB_MESSAGE(context->context, JOB_INFO, "Job oracle backup script finished.\n");
}

void stopRmanScript(uint32_t jobid) {
    std::lock_guard guard(sc_mutex);
    if (jobid == 0 || jobid != script_job || !runs()) return;
    for (int tries = 0; tries < 500 && !daemon_functions->check_script_isfinished(); tries++) {
        if (State state; state.pid > 1) {
            kill(-state.pid, SIGKILL);
            return;
        }
        usleep(10'000); // it has only just begun
    }
}

void release_context(sbtlink_fd_context_t* context) {
    if (context->script_started && script_state(context->jobid) == ScriptState::RUNNING) {
        stopRmanScript(context->jobid);
        daemon_functions->StopScript(context->context);
        note_end();
    }
    delete context;
}
