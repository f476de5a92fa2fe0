// Judges whether the backup that several jobs share is whole.
#include "plugins/oracle/whole_backup.h"

#include "plugins/oracle/build.h"
#include "plugins/oracle/namepipe.h"
#include "plugins/oracle/piece_map.h"

bool is_script_over(const sbtlink_fd_context_t* context) {
    ScriptState state = script_state(context->script_jobid());
    return state == ScriptState::DONE || state == ScriptState::FAILED;
}

void lose_piece(sbtlink_fd_context_t* context, const std::string& piece, bool opened) {
    const uint32_t script = context->script_jobid();
    if (!opened && context->parent_jobid != 0 && (context->jobcancel || is_job_stopped(context->context)) &&
        returnPieceName(piece, script))
        return; // another job can still save it
    context->job_end.item_failed();
    spoil_script(script);
    if (opened) return;
    stopRmanScript(script);
    remove_namepipe(piece.c_str()); // nobody will read it
}

void conclude_pieces(sbtlink_fd_context_t* context) {
    ScriptState state = script_state(context->script_jobid());
    if (state == ScriptState::DONE || (state == ScriptState::UNKNOWN && !context->piece_seen)) return;
    JOB_MESSAGE(context->context, JOB_ERROR, "The Oracle backup of job %d is not whole.%s\n",
                static_cast<int>(context->script_jobid()), spoiling_reason(context->script_jobid()).c_str());
    context->job_end.item_failed();
}
