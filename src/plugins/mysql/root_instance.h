// The upper two levels of the tree: the root, and the instance that the command or the restored name tells. The instance
// decides what a backup holds:
//
//     Full of the instance             a new log is begun; then the dump of every database
//     Incremental of the instance      a new log is begun; then the logs since the last good job
//     Differential of the instance     the same, since the last good Full
//     any level of a database or table its dump
//
// Only when the storage daemon has all of it does the server give up logs, and only those before a Full: a Differential
// may still need the others.
#pragma once

#include <deque>
#include <memory>

#include "plugins/mysql/job.h"

class root_node_t : public mysql_node_t {
public:
    explicit root_node_t(const char* name);
    bRC startBackupFile(mysql_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(mysql_fd_context_t* context) override;
    bRC createFile(mysql_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(mysql_fd_context_t* context) override;

private:
    bRC check_name(mysql_fd_context_t* context, const char* what);
    std::unique_ptr<mysql_node_t> instance_node;
};

class instance_node_t : public mysql_node_t {
public:
    instance_node_t(const char* name, mysql_node_t* parent) : mysql_node_t(name, INSTANCE_NODE, parent) {}
    bRC startBackupFile(mysql_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(mysql_fd_context_t* context) override;
    bRC createFile(mysql_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(mysql_fd_context_t* context) override;

private:
    bool find_instance(mysql_fd_context_t* context);
    bool flush_logs(mysql_fd_context_t* context, BinLogList& logs);
    bRC begin_backup(mysql_fd_context_t* context);
    void save_history(mysql_fd_context_t* context, const std::string& database);
    bool check_settings(mysql_fd_context_t* context, const std::string& database);
    bRC begin_full(mysql_fd_context_t* context);
    bRC begin_logs(mysql_fd_context_t* context);
    void when_saved(mysql_fd_context_t* context, const BinLogList& logs, bool purge);
    bool choose_logs(mysql_fd_context_t* context, const BinLogList& logs, std::deque<BinLog>& chosen);
    void enter(mysql_fd_context_t* context, std::unique_ptr<mysql_node_t> node);

    std::unique_ptr<mysql_node_t> child_; // a database, or the logs
    bool m_bSelectAllDBs = false;
    std::deque<std::string> m_vtNames; // databases that are still to be dumped
};
