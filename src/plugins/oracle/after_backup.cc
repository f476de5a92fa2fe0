// Sees to what follows a whole backup: the level of the next one, and logs that may go.
#include "plugins/oracle/after_backup.h"

#include <unistd.h>

#include <iterator>
#include <mutex>
#include <set>
#include <sstream>

#include "plugins/oracle/context.h"
#include "plugins/oracle/script_text.h"

namespace {

// It is there while a backup of the instance's database isn't whole, and holds the JobId of each such one, a line each.
std::string mark_of(const std::string& instance) {
    std::string base;
    GetClientBasePath(base);
    return base + "data/ora_scripts/" + instance + ".unsaved";
}

std::mutex mark_lock; // held from the reading of a mark to its replacement

std::set<uint32_t> read_mark(const std::string& instance) {
    std::string text;
    ReadFile(mark_of(instance), text);
    std::istringstream lines(text);
    return {std::istream_iterator<uint32_t>(lines), {}};
}

// Notes that the job's backup has begun. Returns those that it makes up for once it is whole: itself, and lost ones from
// before. One that still runs may be lost yet.
std::set<uint32_t> add_to_mark(const std::string& instance, uint32_t jobid) {
    std::lock_guard guard(mark_lock);
    std::set<uint32_t> lost = read_mark(instance);
    std::string text;
    for (uint32_t id : lost) text += std::to_string(id) + "\n";
    ReplaceFile(mark_of(instance), text + std::to_string(jobid) + "\n");
    std::erase_if(lost, [](uint32_t id) { return !daemon_functions->CheckParentJobEnd(id); });
    lost.insert(jobid);
    return lost;
}

void take_from_mark(const std::string& instance, const std::set<uint32_t>& jobs) {
    std::lock_guard guard(mark_lock);
    std::string text;
    for (uint32_t id : read_mark(instance)) {
        if (!jobs.count(id)) text += std::to_string(id) + "\n";
    }
    if (text.empty()) {
        unlink(mark_of(instance).c_str());
    } else {
        ReplaceFile(mark_of(instance), text);
    }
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
    std::set<uint32_t> jobs;
    if (has_database) jobs = add_to_mark(instance, context->jobid);
    return [=](sbtlink_fd_context_t* last) {
        if (deletes_logs) delete_logs(instance, last);
        // A job that is cancelled meanwhile keeps no pieces: the next one must not build on it.
        if (has_database && !is_job_stopped(last->context)) take_from_mark(instance, jobs);
    };
}
