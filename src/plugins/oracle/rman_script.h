// The script of a job: written, kept for later jobs of its prefix and instance, and run as root or as the daemon's own user.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "plugins/oracle/script_text.h"

// Writes the script and makes the command line that runs it for the job: its path, a letter for the level, and the JobId.
// Without OVERWRITE a script that is there stays as it is, and the new one is written beside it as ".temp".
ScriptError CreateBackupScripts(const std::string& instance, const std::string& prefix, const std::string& options,
                                int job_level, std::string& command_line, uint32_t jobid);

void save_backup_script(const std::string& instance, const std::string& prefix, const std::string& options);

// Takes that command line apart at its last two blanks: "/bin/sh", the path, the letter, the JobId.
std::vector<std::string> build_sh_argc_argv(const std::string& command_line);
