// Commands that plug-ins have run beside their jobs.
#pragma once

#include "filed/filed.h"

// Runs the command on a thread of its own, and returns when it has ended or two seconds have passed. Blanks in it may be
// in disguise (bash_spaces). Its output and its failure become messages of the job, which is kept until then. False
// after a message when there is no thread for it.
bool start_plugin_script(FD_JCR* jcr, const char* command);

// Whether none runs, in any job.
bool plugin_scripts_finished();

// Stops taking over the output of the job's scripts, which run on, and gives them two seconds. As above.
bool stop_plugin_scripts(FD_JCR* jcr);
