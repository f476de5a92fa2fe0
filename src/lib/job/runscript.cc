// Run scripts: their records, the choice of those that are due, and the run of one.
#include "lib/job/runscript.h"

#include <cerrno>
#include <cstring>
#include <string>

#include "lib/core/list.h"
#include "lib/core/system.h"
#include "lib/job/jcr.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/process/child.h"
#include "lib/text/scan.h"

// Keeps the records of run scripts and runs those that are due. run_scripts turns the label into a
// MomentRule, is_due holds each record against that rule and the job's status, and RUNSCRIPT::run
// expands the command and passes it to the shell or to the console. A failure comes back as false
// and, with fail_on_error, changes the job's status, which is read anew for the next script in the
// list. Once jcr->stop_scripts is set, no further command is started.
bool (*console_command)(JCR* jcr, const char* command);

static const char* shown(const char* text) {
    return text ? text : "*None*";
}

// --- Records --------------------------------------------------------------------------------------------------------

RUNSCRIPT* new_runscript() {
    DMSG(500, "runscript: creating new RUNSCRIPT object\n");
    auto* script = new RUNSCRIPT;
    script->reset_default();
    return script;
}

// Without `free_texts` the two pointers are simply overwritten, as a new record needs; a record
// that owns texts would lose them. cmd_type, level and commands keep their values.
void RUNSCRIPT::reset_default(bool free_texts) {
    if (free_texts) {
        free_and_null_pool_memory(command);
        free_and_null_pool_memory(target);
    }
    command = nullptr;
    target = nullptr;
    on_success = true;
    on_failure = false;
    fail_on_error = true;
    when = SCRIPT_Never;
    old_proto = false;
    job_code_callback = nullptr;
}

RUNSCRIPT* copy_runscript(const RUNSCRIPT* script) {
    DMSG(500, "runscript: creating new RUNSCRIPT object from other\n");
    auto* copy = new RUNSCRIPT(*script);
    // The copied pointers still belong to the source record. Unless they are cleared first, store
    // would write into its buffers and both records would free them. A null text stays null in the
    // copy.
    copy->command = nullptr;
    copy->target = nullptr;
    copy->set_command(script->command, script->cmd_type);
    copy->set_target(script->target);
    return copy;
}

void free_runscript(RUNSCRIPT* script) {
    DMSG(500, "runscript: freeing RUNSCRIPT object\n");
    free_and_null_pool_memory(script->command);
    free_and_null_pool_memory(script->target);
    delete script;
}

void free_runscripts(alist* scripts) {
    DMSG(500, "runscript: freeing all RUNSCRIPTS object\n");
    for (auto* script : items_of<RUNSCRIPT>(scripts)) {
        free_runscript(script);
    }
}

// Takes the field by reference, since the buffer is allocated on first use and the record must
// receive the new pointer. Later texts reuse it.
static void store(POOLMEM*& field, const char* text) {
    if (!field) field = get_pool_memory(PM_FNAME);
    pm_strcpy(field, text);
}

void RUNSCRIPT::set_command(const char* text, int type) {
    DMSG(500, "runscript: setting command = %s\n", shown(text));
    // With a null text the type stays as it was too, so command and type always change together
    // here.
    if (text) {
        store(command, text);
        cmd_type = type;
    }
}

void RUNSCRIPT::set_target(const char* name) {
    DMSG(500, "runscript: setting target = %s\n", shown(name));
    // An empty name is stored, and is_local treats it like no target.
    if (name) store(target, name);
}

void RUNSCRIPT::debug() const {
    DMSG(200, "runscript: debug\n");
    DMSG(200, " --> RunScript\n");
    DMSG(200, "  --> Command=%s\n", shown(command));
    DMSG(200, "  --> Target=%s\n", shown(target));
    DMSG(200, "  --> RunOnSuccess=%u\n", on_success);
    DMSG(200, "  --> RunOnFailure=%u\n", on_failure);
    DMSG(200, "  --> FailJobOnError=%u\n", fail_on_error);
    DMSG(200, "  --> RunWhen=%u\n", when);
}

// --- Running --------------------------------------------------------------------------------------------------------

// For each moment: which status counts as doing well, and whether differences found by a verify count as a failure.
struct MomentRule {
    ScriptMoment moment;
    const char* name;
    // Each character is one job status: with "TW", either 'T' or 'W' counts as doing well.
    const char* well;
    bool differences_fail;
};
// rule_for picks by position, so the order here must stay in step with it.
static constexpr MomentRule moment_rules[] = {
    {SCRIPT_Before, "SCRIPT_Before", "RC", true},
    {SCRIPT_AfterVSS, "SCRIPT_AfterVSS", "B", false},
    {SCRIPT_After, "SCRIPT_After", "TW", true},
};

// "Before" may stand anywhere in the label, while "ClientAfterVSS" must match entirely. An unknown
// label falls to the rule for after the job.
static const MomentRule& rule_for(const char* label) {
    return strstr(label, "Before")            ? moment_rules[0]
           : bstrcmp(label, "ClientAfterVSS") ? moment_rules[1]
                                              : moment_rules[2];
}

static bool is_due(const RUNSCRIPT* script, const MomentRule& rule, JCR* jcr) {
    int status = jcr->getJobStatus();
    // strchr would also find the terminator, so a status of 0 has to be ruled out first.
    bool well = status != 0 && strchr(rule.well, status);
    bool failed = jcr->is_job_canceled() || (rule.differences_fail && status == JS_DIFFERENCES);
    // `when` may hold several bits: 3 is due both before (2) and after (1) the job. A status that
    // is neither well nor failed runs nothing, whatever the two flags say.
    if (!(script->when & rule.moment) || !((script->on_success && well) || (script->on_failure && failed))) {
        return false;
    }
    DMSG(200, "runscript: Run it because %s (%s,%i,%i,%c)\n", rule.name, shown(script->command), script->on_success,
         script->on_failure, status);
    return true;
}

bool run_scripts(JCR* jcr, alist* scripts, const char* label) {
    DMSG(200, "runscript: running all RUNSCRIPT object (%s) JobStatus=%c\n", label, jcr->getJobStatus());
    if (!scripts) {
        DMSG(100, "runscript: WARNING RUNSCRIPTS list is NULL\n");
        return false;
    }
    const MomentRule& rule = rule_for(label);
    for (auto* script : items_of<RUNSCRIPT>(scripts)) {
        DMSG(200, "runscript: try to run %s:%s\n", shown(script->target), shown(script->command));
        // A script meant for a client is passed over here. The result of run is dropped, so one
        // failure doesn't keep the later scripts from being tried.
        if (is_due(script, rule, jcr) && script->is_local()) script->run(jcr, label);
    }
    return true;
}

static constexpr size_t MAX_SHOWN = 499; // of a line in one message

// Runs a command and makes each line of its output a job message. A failure is a message of the type `failure`. False when
// it failed.
static bool run_shell_command(JCR* jcr, const char* command, const char* label, int failure) {
    BPIPE* bpipe = open_bpipe(command, 0, "r");
    if (!bpipe) {
        berrno be;
        Jmsg(jcr, failure, 0, "Runscript: %s could not execute. ERR=%s\n", label, be.bstrerror());
        return false;
    }
    // A cancelled job waits for no script. What should have come before it is ended. What follows it goes on by itself: it
    // may put something back in order.
    const bool may_be_cancelled = !jcr->is_job_canceled();
    OutputLines output(
        bpipe, [&] { return may_be_cancelled && jcr->is_job_canceled(); }, strstr(label, "Before") != nullptr);
    // The stop flag is tested first, so that no further line is waited for once it is set.
    for (std::string line; !jcr->stop_scripts && output.next(line);) {
        // A line of 1,200 characters gives messages of 499, 499 and 202. The test for 0 lets an
        // empty line through as one empty message.
        for (size_t at = 0; at == 0 || at < line.size(); at += MAX_SHOWN) {
            Jmsg(jcr, M_INFO, 0, "%s: %s\n", label, line.substr(at, MAX_SHOWN).c_str());
        }
    }
    // Read now, because the pipe mustn't be touched after close_bpipe.
    const bool goes_on = bpipe->goes_on;
    int status = close_bpipe(bpipe);
    if (status == 0) {
        DMSG(100, "runscript OK\n");
        return true;
    }
    // A script left running also counts as failed, only with its own message. Other failures go
    // unreported when the scripts were told to stop, but still return false.
    if (goes_on && status == ETIME) {
        Jmsg(jcr, failure, 0, "Runscript: %s still runs. The job doesn't wait for it any longer.\n", label);
    } else if (!jcr->stop_scripts) {
        berrno be;
        Jmsg(jcr, failure, 0, "Runscript: %s returned non-zero status=%d. ERR=%s\n", label, be.code(status),
             be.bstrerror(status));
    }
    return false;
}

static bool run_command(JCR* jcr, int type, const char* command, const char* label, int failure) {
    if (jcr->stop_scripts) return false;
    Jmsg(jcr, M_INFO, 0, "%s: run %s \"%s\"\n", label, type == SHELL_CMD ? "shell command" : "console command",
         command);
    if (type == SHELL_CMD) return run_shell_command(jcr, command, label, failure);
    // Only a console interpreter that returns false makes this fail; without one, or with an
    // unknown type, the command counts as done.
    return type != CONSOLE_CMD || !console_command || console_command(jcr, command);
}

bool RUNSCRIPT::run(JCR* jcr, const char* label) {
    DMSG(100, "runscript: running a RUNSCRIPT object type=%d\n", cmd_type);
    // The expansion may move the buffer, so only the returned pointer is used and freed.
    POOLMEM* expanded = edit_job_codes(jcr, get_pool_memory(PM_FNAME), command, "", job_code_callback);
    DMSG(100, "runscript: running '%s'...\n", expanded);
    // What comes after a job and may fail is no error of that job.
    const bool is_harmless = !fail_on_error && rule_for(label).moment == SCRIPT_After;
    bool done = run_command(jcr, cmd_type, expanded, label, is_harmless ? M_WARNING : M_ERROR);
    free_pool_memory(expanded);
    if (!done) {
        // This also applies when run_command refused to start because of stop_scripts.
        if (fail_on_error) jcr->setJobStatus(JS_ERROR_TERMINATED);
        DMSG(100, "runscript failed. fail_on_error=%d\n", fail_on_error);
    }
    return done;
}
