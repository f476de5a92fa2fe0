// Scripts of a job: commands that run before it, after it, or once its snapshot is taken, when the job stands well or
// badly. A shell command runs as a child whose output becomes job messages; a console command goes to the director's
// console. Both daemons call run_scripts at the moments of a job.
#pragma once

#include "lib/core/memory.h"
#include "lib/core/types.h"
#include "lib/job/jobtext.h"

enum ScriptMoment : int32_t { SCRIPT_Never = 0, SCRIPT_After = 1, SCRIPT_Before = 2, SCRIPT_AfterVSS = 4 };

enum ScriptType : int32_t { SHELL_CMD = '|', CONSOLE_CMD = '@' };

struct RUNSCRIPT : SMARTALLOC {
    POOLMEM* command;   // with %-codes; owned
    POOLMEM* target;    // null or empty: runs here, else the client that runs a shell command; owned
    int32_t when;       // ScriptMoment bits
    int32_t cmd_type;   // ScriptType
    char level;         // job level; for the daemons
    bool on_success;    // run when the job is doing well (default)
    bool on_failure;    // run when it has failed
    bool fail_on_error; // a failing script fails the job (default)
    bool old_proto;     // goes to the file daemon in the older form
    job_code_callback_t* job_code_callback;
    alist* commands; // working list of the configuration parser, which owns it

    // The defaults: on success, fails the job, never runs. `free_texts` frees command and target first.
    void reset_default(bool free_texts = false);
    void set_command(const char* text, int type = SHELL_CMD); // null changes nothing
    void set_target(const char* name);                        // null changes nothing
    void set_job_code_callback(job_code_callback_t* callback) { job_code_callback = callback; }
    bool is_local() const { return cmd_type == CONSOLE_CMD || !target || !*target; } // only the director has a console

    // Runs the script now. `label` names the moment in the job's messages. False when it failed; with `fail_on_error`
    // the job's status is then 'E' or worse.
    bool run(JCR* jcr, const char* label);
    void debug() const;
};

RUNSCRIPT* new_runscript();
RUNSCRIPT* copy_runscript(const RUNSCRIPT* script); // with copies of its texts
void free_runscript(RUNSCRIPT* script);
void free_runscripts(alist* scripts); // every record; the list stays with its owner and still holds the pointers

// Runs the local scripts that are due: "Before" in the label means before the job, "ClientAfterVSS" after the snapshot,
// everything else after the job. False only for a null list.
bool run_scripts(JCR* jcr, alist* scripts, const char* label);

// The director's console interpreter; null in the other daemons, where a console command does nothing.
extern bool (*console_command)(JCR* jcr, const char* command);
