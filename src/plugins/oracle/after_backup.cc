// Sees to what follows a whole backup: the level of the next one, and logs that may go.
#include "plugins/oracle/after_backup.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <iterator>
#include <mutex>
#include <set>
#include <sstream>

#include "plugins/oracle/context.h"
#include "plugins/oracle/script_text.h"

namespace {

std::string file_of(const std::string& instance, const char* end) {
    std::string base;
    GetClientBasePath(base);
    return base + "data/ora_scripts/" + instance + end;
}

// It is there while a backup of the instance's database isn't whole, and holds the JobId of each such one, a line each.
std::string mark_of(const std::string& instance) {
    return file_of(instance, ".unsaved");
}

// Why logs couldn't be deleted, for the next job to tell.
std::string complaint_of(const std::string& instance) {
    return file_of(instance, ".undeleted");
}

std::mutex mark_lock; // held from the reading of a mark to its replacement

std::set<uint32_t> read_mark(const std::string& instance) {
    std::string text;
    ReadFile(mark_of(instance), text);
    std::istringstream lines(text);
    return {std::istream_iterator<uint32_t>(lines), {}};
}

// Notes that the job's backup has begun. Returns those that it makes up for once it is whole: itself, and lost ones from
// before. One that still runs may be lost yet. None: the mark can't be written.
std::set<uint32_t> add_to_mark(const std::string& instance, uint32_t jobid) {
    std::lock_guard guard(mark_lock);
    std::set<uint32_t> lost = read_mark(instance);
    std::string text;
    for (uint32_t id : lost) text += std::to_string(id) + "\n";
    if (!ReplaceFile(mark_of(instance), text + std::to_string(jobid) + "\n")) return {};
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

// When a job began, by a clock that runs evenly and by the host's, which may be set, or change to summer time.
struct Moment {
    std::chrono::steady_clock::time_point even = std::chrono::steady_clock::now();
    time_t shown = shown_now();

    static time_t shown_now() {
        const time_t now = time(nullptr);
        tm parts = {};
        localtime_r(&now, &parts);
        return now + parts.tm_gmtoff;
    }
    long long seconds_ago() const { // the larger answer
        const auto passed = std::chrono::steady_clock::now() - even;
        return std::max<long long>(std::chrono::duration_cast<std::chrono::seconds>(passed).count(),
                                   shown_now() - shown);
    }
};

constexpr int LONGEST_LOGIN = 600; // seconds until RMAN asks its server for the time

// RMAN takes a log for saved whatever became of the job. Those from before this one began it has saved itself.
void delete_logs(const std::string& instance, const Moment& began) {
    Tool rman;
    std::string text, output;
    char buffer[4096];
    int result = make_log_deletion(instance, began.seconds_ago() + LONGEST_LOGIN, text);
    if (result == SCRIPT_WRITTEN && !rman.start({{"/bin/sh"}}, Tool::READ_ALL, text)) {
        result = -1;
        output = "no program could be started";
    } else if (result == SCRIPT_WRITTEN) {
        for (ssize_t count; (count = rman.read(buffer, sizeof buffer)) > 0;)
            output.assign(buffer, static_cast<size_t>(count));
        result = rman.finish();
    }
    if (result != 0) ReplaceFile(complaint_of(instance), output);
}

void pass_on_complaint(const sbtlink_fd_context_t* context, const std::string& instance) {
    std::string output;
    if (!ReadFile(complaint_of(instance), output)) return;
    JOB_MESSAGE(context->context, JOB_WARNING,
                "The archived logs of %s that an earlier backup has saved could not be deleted: %s\n", instance.c_str(),
                output.c_str());
    unlink(complaint_of(instance).c_str());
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
    pass_on_complaint(context, instance);
    std::set<uint32_t> jobs;
    if (has_database) jobs = add_to_mark(instance, context->jobid);
    if (has_database && jobs.empty()) {
        JOB_MESSAGE(context->context, JOB_FATAL, "%s can't be written.\n", mark_of(instance).c_str());
        return {};
    }
    return [=, began = Moment()] {
        if (has_database) take_from_mark(instance, jobs);
        // A job that is reading them would fail. They go with that one, or with the next.
        if (deletes_logs && !is_at_work_on(instance, beginning_of_pieces("archive"))) delete_logs(instance, began);
    };
}
