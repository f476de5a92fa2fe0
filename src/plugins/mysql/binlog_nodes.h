// Binary logs: a backup copies the server's files, a restore writes them back and has the server replay them.
#pragma once

#include <deque>
#include <memory>

#include "plugins/mysql/job.h"
#include "plugins/mysql/log_check.h"
#include "plugins/mysql/own_file.h"

// The folder "BinLogs" of an instance.
class log_node_t : public mysql_node_t {
public:
    explicit log_node_t(mysql_node_t* parent, std::deque<BinLog> logs = {}); // those to be saved
    bRC startBackupFile(mysql_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(mysql_fd_context_t* context) override;
    bRC createFile(mysql_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(mysql_fd_context_t* context) override;

private:
    std::unique_ptr<mysql_node_t> log_file_node;
    std::deque<BinLog> m_vtNames;
};

class log_file_node_t : public mysql_node_t {
public:
    log_file_node_t(const char* name, mysql_node_t* parent, unsigned long long size = 0)
        : mysql_node_t(name, DATA_NODE, parent), expected_size_(size) {}
    ~log_file_node_t() override;
    bRC startBackupFile(mysql_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(mysql_fd_context_t* context) override;
    bRC createFile(mysql_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(mysql_fd_context_t* context) override;
    bRC pluginIoOpen(mysql_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoRead(mysql_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoWrite(mysql_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoClose(mysql_fd_context_t* context, io_pkt* io) override;

private:
    bRC open_to_save(mysql_fd_context_t* context, io_pkt* io);
    bRC open_to_restore(mysql_fd_context_t* context, io_pkt* io);
    bool choose_folder(mysql_fd_context_t* context, std::string& folder, std::string& error);

    const unsigned long long expected_size_; // as the server says
    int m_hFile = -1;
    std::string strFullPath;
    std::unique_ptr<OwnFile> own_file_; // for a log that can't be put where the server has its own
    bool failed_ = false;
    LogCheck check_;
};

std::string log_path(const Conf_Item& item, const std::string& log);

// The time in the first event of a server's log; 0 when it can't be read.
uint32_t read_log_time(const Conf_Item& item, const std::string& log);
