// Scripts that the director wants run on this host, before the job or after it. A command travels as one word, with its
// blanks in disguise.
#include <cstring>

#include "filed/filed.h"
#include "lib/core/list.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/job/jobtext.h"
#include "lib/job/runscript.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/text/scan.h"

// Gives the director's name for the code 'D', and null for other codes or while the job has no
// director.
const char* job_code_callback_filed(JCR* jcr, const char* code) {
    return *code == 'D' && fd(jcr)->director ? fd(jcr)->director->hdr.name : nullptr;
}

// A script with the command that follows `keyword` in the line, however long it is; null when there is none. A command
// that was cut short would do something else.
static RUNSCRIPT* new_script(const char* line, const char* keyword, int when) {
    // The keyword may stand anywhere in the line, and the word after it ends at the first blank.
    // So unbash_spaces comes after the cut: it brings back the command's own blanks, at which
    // strcspn would have stopped. The caller owns the script that it gets.
    const char* word = strstr(line, keyword);
    if (!word) return nullptr;
    word += strlen(keyword);
    const size_t length = strcspn(word, " \t\r\n\v\f");
    if (length == 0) return nullptr;
    POOL_MEM command(PM_FNAME);
    // Room for the word and its zero byte must be there before memcpy, which checks nothing.
    command.check_size(static_cast<int32_t>(length) + 1);
    memcpy(command.c_str(), word, length);
    command.c_str()[length] = 0;
    unbash_spaces(command);

    RUNSCRIPT* script = new_runscript();
    script->set_job_code_callback(job_code_callback_filed);
    script->set_command(command.c_str());
    script->when = when;
    return script;
}

// Refuses the line in the connection's buffer.
static bool refuse(FD_JCR* jcr, const char* name, const char* reply_name) {
    pm_strcpy(jcr->errmsg, jcr->dir_bsock->msg);
    Jmsg(jcr, M_FATAL, 0, "Bad %s command: %s\n", name, jcr->errmsg);
    jcr->dir_bsock->fsend("2905 Bad %s command.\n", reply_name);
    return false;
}

bool runbefore_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    DMSG(100, "runbefore_cmd: %s", dir->msg);
    RUNSCRIPT* script = new_script(dir->msg, "RunBeforeJob ", SCRIPT_Before);
    if (!script) return refuse(jcr, "RunBeforeJob", "RunBeforeJob");
    // Run at once and freed here. It never gets into `RunScripts`, so runbeforenow_cmd doesn't run
    // it again.
    bool ok = script->run(jcr, "ClientRunBeforeJob");
    free_runscript(script);
    dir->fsend("%s", ok ? "2000 OK RunBefore\n" : "2905 Bad RunBeforeJob command.\n");
    return ok;
}

bool runbeforenow_cmd(FD_JCR* jcr) {
    // No result of the scripts is looked at here: the answer depends on whether the job counts as
    // cancelled afterwards.
    run_scripts(jcr, jcr->RunScripts, "ClientBeforeJob");
    bool ok = !jcr->is_job_canceled();
    jcr->dir_bsock->fsend("%s", ok ? "2000 OK RunBeforeNow\n" : "2905 Bad RunBeforeNow command.\n");
    DMSG(100, "Back from run_scripts ClientBeforeJob now: %s\n", ok ? "OK" : "FAILED");
    return ok;
}

bool runafter_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    DMSG(100, "runafter_cmd: %s", dir->msg);
    RUNSCRIPT* script = new_script(dir->msg, "RunAfterJob ", SCRIPT_After);
    if (!script) return refuse(jcr, "RunAfter", "RunAfterJob");
    // From here on the list holds the script, so unlike runbefore_cmd this one doesn't free it.
    jcr->RunScripts->append(script);
    return dir->fsend("2000 OK RunAfter\n");
}

bool runscript_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    DMSG(100, "runscript_cmd: '%s'\n", dir->msg);
    int32_t on_success, on_failure, abort_on_error, when;
    RUNSCRIPT* script = nullptr;
    // All four numbers must be read. Their count says nothing about the text behind the last one,
    // so new_script looks for "Command=" itself. When either fails, `script` is null and the line
    // is refused.
    if (bsscanf(dir->msg, "Run OnSuccess=%d OnFailure=%d AbortOnError=%d When=%d Command=", &on_success, &on_failure,
                &abort_on_error, &when) == 4) {
        script = new_script(dir->msg, "Command=", when);
    }
    if (!script) return refuse(jcr, "RunScript", "RunScript");
    // Any number but 0 counts as yes, here and in the next two lines.
    script->on_success = on_success != 0;
    script->on_failure = on_failure != 0;
    script->fail_on_error = abort_on_error != 0;
    script->debug();
    jcr->RunScripts->append(script);
    return dir->fsend("2000 OK RunScript\n");
}
