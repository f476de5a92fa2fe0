// Writes the scripts of jobs to their files.
#include "plugins/oracle/rman_script.h"

#include <sys/stat.h>

#include "plugins/common/plugin_util.h"

namespace {

// Whether the script is there and usable. One of an earlier version doesn't hand on the JobId: its pieces would reach no job.
bool is_usable(const std::string& script) {
    std::string text;
    return ReadFile(script, text) && text.find("BACKUP_JOBID") != std::string::npos;
}

const char* level_argument(int job_level) {
    return job_level == 'Y' ? " I" : job_level == 'Z' ? " D" : " F";
}

} // namespace

ScriptError CreateBackupScripts(const std::string& instance, const std::string& prefix, const std::string& options,
                                int job_level, std::string& command_line, uint32_t jobid) {
    std::string script, text;
    ScriptError error = make_script(instance, prefix, options, nullptr, script, text);
    if (error != SCRIPT_WRITTEN) return error;
    if (Options(options)[OVERWRITE] == 0 && is_usable(script)) {
        ReplaceFile(script + ".temp", text);
        chmod(script.c_str(), 0700);
    } else if ((error = write_script(script, text)) != SCRIPT_WRITTEN) {
        return error;
    }
    command_line = script + level_argument(job_level) + " " + std::to_string(jobid);
    return SCRIPT_WRITTEN;
}

void save_backup_script(const std::string& instance, const std::string& prefix, const std::string& options) {
    std::string command_line;
    CreateBackupScripts(instance, prefix, options, 'F', command_line, 0);
}

std::vector<std::string> build_sh_argc_argv(const std::string& command_line) {
    size_t jobid = command_line.rfind(' '), level = command_line.rfind(' ', jobid - 1);
    return {"/bin/sh", command_line.substr(0, level), command_line.substr(level + 1, jobid - level - 1),
            command_line.substr(jobid + 1)};
}
