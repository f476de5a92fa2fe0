// This build: each job without a parent runs a script of its own, and the jobs that name it as their parent take pieces of it.
#include "plugins/oracle/build.h"

#include "plugins/oracle/after_backup.h"
#include "plugins/oracle/instances.h"
#include "plugins/oracle/piece_map.h"
#include "plugins/oracle/rman_script.h"
#include "plugins/oracle/script_thread.h"
#include "plugins/oracle/whole_backup.h"

extern "C" void SetAppName(const char* name);

const char BUILD_DATE[] = "2017-09-08", BUILD_VERSION[] = "4166";
const int MOST_PER_READ = 5120;

void load_build() {
    SetAppName("zazodevodovi");
    PLUGIN_LOG(LOG_STARTUP, "load oracle plugin.bdate<%s> bversion<%s> fileversion<%s>.", BUILD_DATE, BUILD_VERSION,
               "17090801");
    instances().load_ConfInfo();
}

void unload_build() {
    end_all_scripts();
}

bRC begin_pieces(sbtlink_fd_context_t* context) {
    if (context->parent_jobid != 0) return bRC_OK;
    const std::vector<std::string>& fields = context->path_bits;
    PLUGIN_LOG(PL_DEBUG, "CreateBackupScripts JobLevel=%c.", context->job_level);
    std::string command_line;
    ScriptError error =
        CreateBackupScripts(fields[1], fields[2], fields[3], level_to_run(context), command_line, context->jobid);
    if (error != SCRIPT_WRITTEN) {
        script_ended(context->jobid, false);
        if (error == NO_SUCH_INSTANCE) {
            JOB_MESSAGE(context->context, JOB_INFO, "This client has no such Oracle instance: register it first.\n");
        }
        JOB_MESSAGE(context->context, JOB_FATAL, "CreateBackupScripts failed, ret=%d.\n", static_cast<int>(error));
        return bRC_Error;
    }
    JOB_MESSAGE(context->context, JOB_INFO, "Start Rman Backup Script:%s\n", command_line.c_str());
    return startRmanScript(context, command_line) == 0 ? bRC_OK : bRC_Error;
}

namespace {

constexpr time_t PARENT_SECONDS = 120; // that a child job waits for its parent

// Whether no more pieces can come for the job. A child job may begin before its parent, or after the parent's end.
bool check_job_end_state(sbtlink_fd_context_t* context) {
    if (context->jobend) return true;
    if (context->parent_jobid == 0) return is_script_finished(context);
    if (is_script_over(context)) return true;
    if (!daemon_functions->CheckParentJobEnd(context->parent_jobid)) {
        context->first_parent_check = false;
        return false;
    }
    if (!context->first_parent_check) return true;
    if (context->parent_deadline == 0) context->parent_deadline = time(nullptr) + PARENT_SECONDS;
    return time(nullptr) >= context->parent_deadline;
}

} // namespace

Next next_piece(sbtlink_fd_context_t* context, std::string& piece) {
    for (;;) {
        unsigned seen = change_count();
        if (context->jobcancel) return Next::CANCELLED;
        if (check_job_end_state(context) || is_job_stopped(context->context)) return Next::OVER;
        if (getOraclePieceName(piece, context->script_jobid())) {
            JOB_MESSAGE(context->context, JOB_INFO, "Start to backup piece: %s. Parent jobid:%d.\n", piece.c_str(),
                        static_cast<int>(context->script_jobid()));
            return Next::PIECE;
        }
        wait_for_change(seen);
    }
}

void note_end() {} // the script's own thread tells

void report_no_piece(sbtlink_fd_context_t* context) {
    JOB_MESSAGE(context->context, JOB_ERROR, "No oracle backup piece have been backed up in this job.\n");
}
