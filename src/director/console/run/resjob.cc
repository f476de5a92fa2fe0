// Starts a job from the arguments that a program has put into the session: no summary, no question. A restore also gets
// the identity of the backup that it reads, and scripts of its own.
#include "applog/clog.h"
#include "director/console/restore/pmrestore.h"
#include "director/console/run/run_ctx.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/job/runscript.h"

namespace {

void add_script(alist* scripts, DirJcr* jcr, const char* command, int when) {
    if (!command || !*command) return;
    RUNSCRIPT* script = new_runscript();
    script->set_command(command);
    script->when = when;
    script->set_target(jcr->client->hdr.name);
    script->old_proto = true;
    script->set_job_code_callback(job_code_callback_director);
    scripts->append(script);
}

void take_identity(DirJcr* jcr, const run_ctx& rc) {
    jcr->ExpectedBytes = static_cast<uint64>(rc.bytes);
    jcr->ExpectedFiles = static_cast<uint32_t>(rc.files);
    bstrncpy(jcr->Job, rc.job_resname ? rc.job_resname : "");
    jcr->m_AgentType = rc.agent_type;
    jcr->setJobLevel(rc.job_level);
    jcr->userid = rc.user_id;
    jcr->BackupLocation = rc.backup_location;
    jcr->CloudVolSessionId = static_cast<uint32_t>(rc.vol_session_id);
    jcr->CloudVolSessionTime = static_cast<uint32_t>(rc.vol_session_time);
    jcr->CloudJobId = static_cast<JobId_t>(rc.jobid_number);
    // The Job's own scripts stay with the Job.
    jcr->runscripts = new alist(10, false);
    jcr->own_runscripts = true;
    add_script(jcr->runscripts, jcr, rc.run_before_job, SCRIPT_Before);
    add_script(jcr->runscripts, jcr, rc.run_after_job, SCRIPT_After);
}

} // namespace

uint32_t run_resjob(UAContext* ua, const char*) {
    run_ctx rc;
    DirJcr* jcr = nullptr;
    if (open_client_db(ua) && scan_run_command_line_arguments(ua, rc)) jcr = new_job_record(ua, rc);
    bool level_named = rc.level_name; // in words, which wins over the code
    if (jcr && set_run_context_in_jcr(ua, jcr, rc)) {
        if (jcr->is_JobType(JT_RESTORE)) {
            if (level_named || rc.job_level == 0) rc.job_level = jcr->getJobLevel();
            LOGMSG(AL_DEBUG, "restore jcr->Job=%s rc.job_resname=%s agenttype=%c,level=%c,UserId=%d.", jcr->Job,
                   rc.job_resname ? rc.job_resname : "", rc.agent_type, rc.job_level, rc.user_id);
            take_identity(jcr, rc);
        }
        LOGMSG(AL_DEBUG, "start_job");
        return start_job(ua, jcr, rc);
    }
    drop_job(ua, jcr);
    return 0;
}
