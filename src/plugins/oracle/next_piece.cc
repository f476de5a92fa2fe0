/*
 * Tells a job which piece to save next and when to stop, and turns a lost piece into a failed
 * backup. next_piece checks the job, then the queue in piece_map, and sleeps there until something
 * changes. conclude_pieces judges the script's end state once no more pieces come.
 */
#include "plugins/oracle/next_piece.h"

#include "plugins/oracle/piece_map.h"
#include "plugins/oracle/script_thread.h"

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
    // first_parent_check falls once the parent has been seen at work, and from then on its end is
    // final. Otherwise it gets 120 seconds from the first such look: first look at 1000, over from
    // 1120.
    if (!context->first_parent_check) return true;
    if (context->parent_deadline == 0) context->parent_deadline = time(nullptr) + PARENT_SECONDS;
    return time(nullptr) >= context->parent_deadline;
}

} // namespace

bool is_script_over(const sbtlink_fd_context_t* context) {
    ScriptState state = script_state(context->script_jobid());
    return state == ScriptState::DONE || state == ScriptState::FAILED;
}

Next next_piece(sbtlink_fd_context_t* context, std::string& piece) {
    for (;;) {
        // Counted before the checks, so that a change between them and the wait ends the wait at
        // once.
        unsigned seen = change_count();
        if (context->jobcancel) return Next::CANCELLED;
        if (check_job_end_state(context) || is_job_stopped(context->context)) return Next::OVER;
        if (getOraclePieceName(piece, context->script_jobid())) return Next::PIECE;
        wait_for_change(seen);
    }
}

void lose_piece(sbtlink_fd_context_t* context, const std::string& piece, bool opened) {
    const uint32_t script = context->script_jobid();
    if (!opened && context->parent_jobid != 0 && (context->jobcancel || is_job_stopped(context->context)))
        return returnPieceName(piece, script); // another job can still save it
    context->job_end.item_failed();
    spoil_script(script);
    if (!opened) stopRmanScript(script);
}

void conclude_pieces(sbtlink_fd_context_t* context) {
    ScriptState state = script_state(context->script_jobid());
    // An unknown script is accepted only when no piece was seen; one that failed or still runs
    // makes the job fail.
    if (state == ScriptState::DONE || (state == ScriptState::UNKNOWN && !context->piece_seen)) return;
    JOB_MESSAGE(context->context, JOB_ERROR, "The Oracle backup of job %d is not whole.\n",
                static_cast<int>(context->script_jobid()));
    context->job_end.item_failed();
}
