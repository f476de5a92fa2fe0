// One job of the plug-in, and what its nodes have in common. The items of a job:
//
//     /@MYSQL/INSTANCE/DATABASE            the dump of a whole database
//     /@MYSQL/INSTANCE/DATABASE/TABLE      the dump of a table
//     /@MYSQL/INSTANCE/BinLogs/NAME        a binary log
//     and a folder record behind what lies below it
//
// The road of a Full: the file daemon (filed/plugins/plugin_save.cc) calls entry.cc, which goes to the current node
// (common/plugin_node.h). root_instance.cc begins with the instance, instance_dump.cc runs the dump tool, and dump_nodes.cc
// gives its output out, a database at a time. Of an Incremental, binlog_nodes.cc gives the logs.
//
// That of a restore: filed/plugins/plugin_restore.cc, entry.cc, then dump_nodes.cc, which has the server's client (loader.cc) load
// each dump (dump_text.cc changes it on the way), or binlog_nodes.cc and log_replay.cc. views.cc makes all views at the end.
//
// client.h asks the server, commands.h calls its tools.
#pragma once

#include <chrono>
#include <condition_variable>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "plugins/common/job_end.h"
#include "plugins/common/plugin_node.h"
#include "plugins/common/tool.h"
#include "plugins/mysql/client.h"
#include "plugins/mysql/dump_text.h"
#include "plugins/mysql/log_state.h"
#include "plugins/mysql/store_browse.h"

enum NodeType : int { ROOT_NODE = 1, INSTANCE_NODE = 2, DATABASE_NODE = 3, LOGS_NODE = 3, DATA_NODE = 4 };
enum JobType : int { NO_JOB, BACKUP_JOB, RESTORE_JOB };

class mysql_fd_context_t;
class InstanceDump;
class Replay;
using mysql_node_t = node_t<mysql_fd_context_t, DATA_NODE>;

inline constexpr char ROOT_NAME[] = "@MYSQL";
inline constexpr char LOGS_NAME[] = "BinLogs";

class mysql_fd_context_t {
public:
    explicit mysql_fd_context_t(bpContext* context) : context(context) {}
    ~mysql_fd_context_t() {
        delete root_node;
        instance_dump.reset(); // it uses the connections
    }
    mysql_fd_context_t(const mysql_fd_context_t&) = delete;
    mysql_fd_context_t& operator=(const mysql_fd_context_t&) = delete;

    bpContext* const context;
    std::vector<std::string> path_bits; // of the backup command or of the restored name
    mysql_node_t* root_node = nullptr;
    mysql_node_t* current_node = nullptr;

    int job_type = NO_JOB;
    int job_level = 0;          // 'F', 'I' or 'D'
    int job_reslevel = 0;       // as the restore options say
    bool plugin_active = false; // it has a command for this plug-in, or is a restore
    bool jobend = false;

    Conf_Item sConf_Item; // the instance at work
    CMySqlWrapper m_SqlWrapper;
    std::string strInsName;
    std::vector<std::string> dump_options;
    std::map<std::string, std::string> endless_events; // by databases, whose events are left out
    std::vector<std::string> options_for(const std::string& database) const {
        std::vector<std::string> options = dump_options;
        if (endless_events.count(database)) options.push_back("--skip-events");
        return options;
    }
    std::shared_ptr<InstanceDump> instance_dump; // of a Full of the whole instance
    bool holds_writes = false;                   // for as long as it takes
    CMySqlWrapper writes_lock, tables_lock;      // connections that hold them
    JobEnd at_end;
    std::list<LogClaim> log_claims; // until what the job leaves behind is kept

    bool keeps_existing = false; // as the restore's rule says for what is there already

    // From the restore options
    bool res_log = false; // replays the logs
    std::string strNewDBName;
    std::string strNewBinLogPath;
    std::string strResTime;     // where the replay stops
    uint64_t room_to_leave = 0; // on the disk of the server's logs; known from the first load on

    bool is_item_whole = false;                   // the daemon has passed all data of the restored item
    std::map<std::string, std::string> no_replay; // instances whose logs this job replays no further, and why

    // What the job has restored of each instance: others may be at work there. Before its first dump, what they have left.
    std::map<std::string, RestoredInstance> restored;
    RestoredInstance& restored_instance() {
        const auto [own, is_new] = restored.try_emplace(strInsName);
        if (is_new) own->second = get_restored(strInsName);
        return own->second;
    }
    bool keep_restored() { return set_restored(strInsName, restored_instance()); }

    // Databases and tables that dumps were loaded into, by their instances and their names in small letters
    std::map<std::pair<std::string, std::string>, std::string> loaded;

    // What an instance gets when all else is restored: views may read databases that come back only later, and what events
    // do would come on top of it.
    struct Rest {
        Conf_Item instance;
        std::vector<View> views;
        std::set<FullName> events;     // to be switched on
        bool has_new_accounts = false; // they don't count yet
    };
    std::map<std::string, Rest> rest; // by their names
    Rest& rest_of_instance() {
        Rest& of_instance = rest[strInsName];
        of_instance.instance = sConf_Item;
        return of_instance;
    }

    std::shared_ptr<Replay> replay; // while logs are restored

    // --- Outside programs ---
    // The event thread of a cancel ends them under the job's thread.

    std::shared_ptr<Tool> new_tool() { // stopped from the start when the job is cancelled
        std::lock_guard guard(mutex_);
        auto tool = std::make_shared<Tool>();
        std::erase_if(tools_, [](const auto& each) { return each.expired(); });
        tools_.push_back(tool);
        if (jobcancel_) tool->stop();
        return tool;
    }
    bool is_cancelled() {
        std::lock_guard guard(mutex_);
        return jobcancel_;
    }
    // Sleeps. False at once when the job is cancelled.
    bool pause(int milliseconds) {
        std::unique_lock guard(mutex_);
        return !cancelled_.wait_for(guard, std::chrono::milliseconds(milliseconds), [&] { return jobcancel_; });
    }
    void cancel() {
        std::vector<std::weak_ptr<Tool>> tools;
        {
            std::lock_guard guard(mutex_);
            jobcancel_ = true;
            tools = tools_;
        }
        cancelled_.notify_all();
        for (const auto& each : tools) {
            if (auto tool = each.lock()) tool->stop();
        }
        for (CMySqlWrapper* server : {&m_SqlWrapper, &writes_lock, &tables_lock}) server->interrupt();
    }

private:
    std::mutex mutex_; // guards these
    bool jobcancel_ = false;
    std::vector<std::weak_ptr<Tool>> tools_;
    std::condition_variable cancelled_;
};

// --- What the nodes share -----------------------------------------------------------------------------------------------

// A step of the walk, in the daemon's debug output and in the log.
inline void trace_state(mysql_fd_context_t* context, const char* step, int state) {
    TRACE_STEP(context->context, "%s: state = %d", step, state);
}

// A node that can't go on.
inline bRC fail_node(mysql_fd_context_t* context, mysql_node_t* node, const std::string& message,
                     JobMessageType type = JOB_FATAL) {
    JOB_MESSAGE(context->context, type, "Mysql_Log: %s\n", message.c_str());
    PLUGIN_LOG(PL_ERROR, "%s", message.c_str());
    node->state = mysql_node_t::FAILED;
    return bRC_Error;
}

inline bRC fail_state(mysql_fd_context_t* context, mysql_node_t* node, const char* what) {
    return fail_node(context, node, std::string(what) + " invalid internal state " + std::to_string(node->state));
}

// An item whose data can't be read or written: the daemon hears it by the status.
inline bRC fail_io(mysql_fd_context_t* context, io_pkt* io, int error, const std::string& message) {
    if (!context->is_cancelled()) JOB_MESSAGE(context->context, JOB_ERROR, "Mysql_Log: %s\n", message.c_str());
    PLUGIN_LOG(PL_ERROR, "%s", message.c_str());
    if (context->job_type == BACKUP_JOB) context->at_end.item_failed();
    io->status = -1;
    io->io_errno = error ? error : EIO;
    return bRC_Error;
}

// Whether an item may be opened now; the packet says why not.
inline bRC check_open(mysql_fd_context_t* context, io_pkt* io) {
    io->status = 0;
    io->io_errno = 0;
    if (!context->jobend && !context->is_cancelled()) return bRC_OK;
    PLUGIN_LOG(PL_ERROR, "%s", context->jobend ? "job finished." : "job canceled.");
    io->status = -1;
    io->io_errno = ECANCELED;
    return context->jobend ? bRC_Error : bRC_Cancel;
}

// The record of an item whose length only its data tell.
inline bRC save_data_item(save_pkt* sp, std::string& path) {
    sp->fname = sp->link = path.data();
    sp->type = FT_REG_FILE;
    sp->statp.st_mode = 0100700;
    sp->statp.st_size = -1;
    sp->statp.st_atime = sp->statp.st_mtime = sp->statp.st_ctime = time(nullptr);
    sp->no_read = false;
    return bRC_OK;
}

// Databases and tables may have a '/' in their names, which would look like a folder: in items and commands it stands as
// "%2F", and a '%' in front of what would then be misread as "%25".
std::string to_item_name(const std::string& name);
std::string from_item_name(const std::string& name);
