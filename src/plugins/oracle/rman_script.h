// The shell script with which RMAN saves an instance: written from the instance's record and the job's options, kept in
// "data/ora_scripts", and run as root or as the daemon's own user.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Why there is no script.
enum ScriptError : int {
    SCRIPT_WRITTEN = 0,
    INVALID_ARGUMENT = 1, // also a value that no script could hold
    NO_BASE_PATH = 2,
    NO_DATA_FOLDER = 3,
    NO_SCRIPT_FOLDER = 4,
    NO_SUCH_INSTANCE = 5,
    NOT_WRITTEN = 6,
};

// Writes the script PREFIX_INSTANCE_backup.sh and makes the command line that runs it for the job: its path, a letter for
// the level, and the JobId.
//
// `options`: fourteen numbers with '-' between them; those that are missing are 0.
//   0 to 8    1 saves the parameter file, the control file, the database, the archived logs; deletes these logs then;
//             archives the current log; skips what is offline, read-only, inaccessible
//   9 to 12   channels for the database and for the logs; files in a backup set of each
//   13        0 leaves a script that is there as it is, and writes the new one beside it as ".temp"
ScriptError CreateBackupScripts(const std::string& instance, const std::string& prefix, const std::string& options,
                                int job_level, std::string& command_line, uint32_t jobid);

void save_backup_script(const std::string& instance, const std::string& prefix, const std::string& options);

// Takes that command line apart at its last two blanks: "/bin/sh", the path, the letter, the JobId.
std::vector<std::string> build_sh_argc_argv(const std::string& command_line);
