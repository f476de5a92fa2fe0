// What the plug-in knows of one job: made by newPlugin and freed by freePlugin, or by the job's script thread when the
// script outlives the job.
#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "plugins/common/job_end.h"
#include "plugins/common/plugin_node.h"
#include "plugins/common/tool.h"

struct sbtlink_fd_context_t;

enum NodeType : int { ROOT = 1, INSTANCE = 2, BACKUP_PIECE = 3 };
using OracleNode = node_t<sbtlink_fd_context_t, BACKUP_PIECE>;

enum JobType : int { NO_JOB, BACKUP_JOB, RESTORE_JOB };

struct sbtlink_fd_context_t {
    explicit sbtlink_fd_context_t(bpContext* context) : context(context) {}
    ~sbtlink_fd_context_t() { delete root_node; }
    sbtlink_fd_context_t(const sbtlink_fd_context_t&) = delete;
    sbtlink_fd_context_t& operator=(const sbtlink_fd_context_t&) = delete;

    // The JobId under which the job's pieces are announced: that of the job that runs the script.
    uint32_t script_jobid() const {
        const uint32_t parent = parent_jobid;
        return parent != 0 ? parent : jobid;
    }

    bpContext* const context;

    // Backup: the '#' fields of the command, of which [1] is the instance, [2] the script's prefix and [3] its options.
    // Restore: the parts of the file's name, "@SBTLINK", the instance and the piece.
    std::vector<std::string> path_bits;
    OracleNode* root_node = nullptr; // owned
    OracleNode* current_node = nullptr;
    JobEnd job_end;

    JobType job_type = NO_JOB;
    int job_level = 0; // its letter
    uint32_t jobid = 0;
    std::atomic<uint32_t> parent_jobid = 0; // of the job that runs the script, when it isn't this one
    bool plugin_active = false;
    bool piece_seen = false; // the job has taken a piece
    std::string piece_name;  // of the one that it has taken and not begun yet
    time_t parent_deadline = 0;
    bool first_parent_check = true; // a child job hasn't seen its parent yet

    std::atomic<bool> jobend = false;
    std::atomic<bool> jobcancel = false; // set by the thread of the cancel command

    // Of the job that runs the script; guarded by sc_lock (script_thread.h).
    bool script_started = false;
    bool script_finished = false;
    bool context_released = false; // freePlugin has left the context to the script thread
};
