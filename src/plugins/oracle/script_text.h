// The text of the shell script with which RMAN saves an instance, made from the instance's record and a job's options.
#pragma once

#include <string>

#include "plugins/oracle/instances.h"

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

// Numbers with '-' between them; those that are missing are 0. Up to SKIP_INACCESSIBLE 1 means yes.
enum Option {
    SAVE_SPFILE,
    SAVE_CONTROLFILE,
    SAVE_DATABASE,
    SAVE_LOGS,
    DELETE_LOGS, // once the jobs are confirmed that have saved them
    SWITCH_LOG,  // archives the current one after the database
    SKIP_OFFLINE,
    SKIP_READONLY,
    SKIP_INACCESSIBLE,
    DATABASE_CHANNELS,
    LOG_CHANNELS,
    DATABASE_FILESPERSET,
    LOG_FILESPERSET,
    OVERWRITE, // else a script that is there stays in use
    OPTIONS
};

struct Options {
    int numbers[OPTIONS] = {};

    explicit Options(const std::string& text);
    bool has(Option option) const { return numbers[option] == 1; }
    int operator[](Option option) const { return numbers[option]; }
};

// Makes the text of the script PREFIX_INSTANCE_backup.sh, and its path in "data/ora_scripts", a folder that is there then.
// `level`: the clause for the database, in a script without arguments that writes "PID" into PATH.state and, when it has ended,
// "PID RESULT"; without it, the script takes a letter for the level
// and the JobId, which it hands on to the media library.
ScriptError make_script(const std::string& instance, const std::string& prefix, const std::string& option_text,
                        const char* level, std::string& path, std::string& text);

// What the names of pieces begin with. `part`: "database", "archive", "spfile" or "controlfile".
std::string beginning_of_pieces(const std::string& part);

// Makes the text of a script that deletes the archived logs which have been saved and are older than `seconds`. The shell
// reads it from its input.
ScriptError make_log_deletion(const std::string& instance, long long seconds, std::string& text);

ScriptError write_script(const std::string& path, const std::string& text); // only its owner can read it
