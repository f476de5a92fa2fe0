// Sees to what follows a whole backup: the level of the next one, and logs that may go.
#include "plugins/oracle/after_backup.h"

#include <unistd.h>

#include "plugins/oracle/context.h"
#include "plugins/oracle/script_text.h"

namespace {

// It is there while the last backup of the instance's database isn't whole.
std::string mark_of(const std::string& instance) {
    std::string base;
    GetClientBasePath(base);
    return base + "data/ora_scripts/" + instance + ".unsaved";
}

void delete_logs(const std::string& instance, sbtlink_fd_context_t* last) {
    std::string text, output;
    char buffer[4096];
    int result = make_log_deletion(instance, text);
    if (result == SCRIPT_WRITTEN && last->log_deletion.start({{"/bin/sh"}}, Tool::READ_ALL, text)) {
        for (ssize_t count; (count = last->log_deletion.read(buffer, sizeof buffer)) > 0;)
            output.assign(buffer, static_cast<size_t>(count));
        result = last->log_deletion.finish();
    }
    if (result == 0) return;
    JOB_MESSAGE(last->context, JOB_WARNING, "The archived logs of %s are saved, but could not be deleted: %s\n",
                instance.c_str(), output.c_str());
}

} // namespace

int level_to_run(sbtlink_fd_context_t* context) {
    const std::string& instance = context->path_bits[1];
    if ((context->job_level != 'Y' && context->job_level != 'Z') || !IsFileExsit(mark_of(instance)) ||
        !Options(context->path_bits[3]).has(SAVE_DATABASE))
        return context->job_level;
    JOB_MESSAGE(context->context, JOB_WARNING, "The last backup of %s is not whole: this one saves everything.\n",
                instance.c_str());
    return 'X';
}

WhenWhole begin_backup(const sbtlink_fd_context_t* context) {
    const std::string instance = context->path_bits[1];
    const Options options(context->path_bits[3]);
    const bool has_database = options.has(SAVE_DATABASE);
    const bool deletes_logs = options.has(SAVE_LOGS) && options.has(DELETE_LOGS);
    if (has_database) ReplaceFile(mark_of(instance), std::to_string(context->jobid) + "\n");
    return [=](sbtlink_fd_context_t* last) {
        if (has_database) unlink(mark_of(instance).c_str());
        if (deletes_logs) delete_logs(instance, last);
    };
}
