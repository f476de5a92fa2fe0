// What a backup may only do once its data is safe: purge logs that it has saved, move the marks from which the next
// Incremental starts. And the end of a job some of whose items failed: it must not count as a backup, since later jobs and
// restores would build on it.
#pragma once

#include <functional>
#include <vector>

#include "plugins/common/daemon.h"

class JobEnd {
public:
    void item_failed() { failed_ = true; } // the other items are still saved
    bool has_failed() const { return failed_; }
    void when_saved(std::function<void()> work) { work_.push_back(std::move(work)); }

    // On bEventEndBackupJob, which comes after the storage daemon's last word. Does the work only after a good job.
    void end(bpContext* context) {
        if (!failed_ && !is_job_stopped(context)) {
            for (const auto& work : work_) work();
        }
        work_.clear();
    }

    // On the last endBackupFile of a command: makes the job end as failed when an item has.
    void end_command(bpContext* context) {
        if (failed_ && !reported_) {
            JOB_MESSAGE(context, JOB_FATAL, "Some items could not be saved: this job is no backup to build on.\n");
            reported_ = true;
        }
    }

private:
    std::vector<std::function<void()>> work_;
    bool failed_ = false;
    bool reported_ = false;
};
