// Runs a job's backup script beside the job, on a thread of its own that passes the script's output on to the job.
//
// sc_lock guards the scripts, and the fields of a job's context that say so. It is held for single steps only, and for a
// job message, so that freePlugin can't free what the message needs.
#pragma once

#include "plugins/oracle/context.h"

// Starts the script of this command line for the job. 0, or after a fatal message the number of the error.
int startRmanScript(sbtlink_fd_context_t* context, const std::string& command_line);

bool is_script_finished(sbtlink_fd_context_t* context);

void end_all_scripts(); // stops them and waits: none of their threads is left
