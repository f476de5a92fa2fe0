// Runs commands for plug-ins beside their jobs.
#include "filed/plugins/plugin_script.h"

#include <algorithm>
#include <ctime>
#include <vector>

#include "lib/core/pool.h"
#include "lib/core/times.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/process/child.h"
#include "lib/text/scan.h"

// Runs a command in a detached thread of its own and queues its output as messages of the job that
// asked for it. A script stands in one shared list from before its thread starts until it ends,
// and a condition variable tells waiters when one leaves. Starting waits briefly for the new
// script, stopping waits for the list to empty, and both give up after the same time.
static constexpr char LABEL[] = "SBTLog";
static constexpr int SECONDS = 2; // that a plug-in waits for its script

namespace {

struct Script {
    JcrRef job;
    std::string command;
    // Set from another thread while the script's own one reads it. It silences later messages but
    // doesn't end the command.
    Shared<bool> is_stopped = false;
};

} // namespace

static pthread_mutex_t scripts_mutex = PTHREAD_MUTEX_INITIALIZER;
static pthread_cond_t script_ended = PTHREAD_COND_INITIALIZER;
static std::vector<Script*> scripts; // that run; guarded by the mutex

// The messages are only queued: the job's connections are its own thread's.
static void run_script(const Script& script) {
    JCR* jcr = script.job.get();
    Qmsg(jcr, M_INFO, 0, "%s: run %s \"%s\"\n", LABEL, "shell command", script.command.c_str());
    BPIPE* bpipe = open_bpipe(script.command.c_str(), 0, "r");
    if (!bpipe) {
        berrno error;
        Qmsg(jcr, M_ERROR, 0, "Runscript: %s could not execute. ERR=%s\n", LABEL, error.bstrerror());
        return;
    }
    OutputLines output(bpipe, [] { return false; });
    for (std::string line; output.next(line);) {
        // Lines are still read after a stop, so that the command can't block on a full pipe.
        if (!script.is_stopped) Qmsg(jcr, M_INFO, 0, "%s: %s\n", LABEL, line.c_str());
    }
    const int status = close_bpipe(bpipe);
    if (status == 0 || script.is_stopped) return;
    berrno error;
    Qmsg(jcr, M_ERROR, 0, "Runscript: %s returned non-zero status=%d. ERR=%s\n", LABEL, error.code(status),
         error.bstrerror(status));
}

static void end_script(Script* script) {
    MutexGuard guard(scripts_mutex);
    // Out of the list before it is freed, so that whoever walks the list under the mutex never
    // meets a dead pointer.
    std::erase(scripts, script);
    pthread_cond_broadcast(&script_ended);
    guard.unlock();
    delete script;
}

static void* script_thread(void* argument) {
    auto* script = static_cast<Script*>(argument);
    set_jcr_in_tsd(NO_JCR_MARKER);
    run_script(*script);
    end_script(script);
    return nullptr;
}

// Waits as long as `script` runs, or any when it is null. True when it ended in time.
static bool wait_for(const Script* script) {
    // One deadline for the whole wait: wake-ups for other scripts don't extend it.
    const timespec deadline = deadline_in(SECONDS);
    MutexGuard guard(scripts_mutex);
    auto runs = [&] { return script ? std::ranges::count(scripts, script) > 0 : !scripts.empty(); };
    while (runs()) {
        if (pthread_cond_clockwait(&script_ended, &scripts_mutex, CLOCK_MONOTONIC, &deadline) == ETIMEDOUT) break;
    }
    return !runs();
}

bool start_plugin_script(FD_JCR* jcr, const char* command) {
    POOL_MEM text(PM_FNAME);
    pm_strcpy(text, command);
    unbash_spaces(text);
    POOLMEM* expanded = edit_job_codes(jcr, get_pool_memory(PM_FNAME), text.c_str(), "", nullptr);
    jcr->inc_use_count();
    auto* script = new Script{JcrRef(jcr), expanded};
    free_pool_memory(expanded);
    MutexGuard guard(scripts_mutex);
    scripts.push_back(script);
    guard.unlock();

    pthread_t thread;
    if (int error = pthread_create(&thread, nullptr, script_thread, script); error != 0) {
        berrno be;
        Jmsg(nullptr, M_ERROR, 0, "pthread_create:ERR=%s\n", be.bstrerror(error));
        end_script(script);
        return false;
    }
    pthread_detach(thread);
    // The script may already be deleted here, so only its address is compared. A slow one runs on,
    // and the answer is still true.
    wait_for(script);
    return true;
}

bool plugin_scripts_finished() {
    MutexGuard guard(scripts_mutex);
    return scripts.empty();
}

bool stop_plugin_scripts(FD_JCR* jcr) {
    MutexGuard guard(scripts_mutex);
    for (Script* script : scripts) {
        if (script->job.get() == jcr) script->is_stopped = true;
    }
    // The wait takes the same mutex. It covers the scripts of other jobs too, so one of theirs can
    // also make the answer false.
    guard.unlock();
    return wait_for(nullptr);
}
