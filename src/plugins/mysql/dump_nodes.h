// The dumps of databases and tables: on a backup the output of the dump tool, on a restore the input of the client.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string_view>

#include "plugins/mysql/commands.h"
#include "plugins/mysql/job.h"
#include "plugins/mysql/log_state.h"

// Cuts the definitions of views from the end of a dump that goes by in pieces.
class ViewFinder {
public:
    // Returns how much of the piece stands before them, and keeps the rest.
    size_t pass(std::string_view piece);
    // What makes the views, beginning with the settings from the dump's head; empty when there are none.
    std::string statements(const std::string& head) const;

private:
    bool found_ = false;
    std::string seam_; // the end of the last piece
    std::string definitions_;
};

// Makes the views of all databases that this job has loaded. What fails is told in messages of that type.
void load_views(mysql_fd_context_t* context, JobMessageType type);

// Has the servers go by the accounts that this job has restored. The last thing to do: the plug-in's own login may change.
void use_new_accounts(mysql_fd_context_t* context);

// One dump while it is made or loaded.
class DumpPipe {
public:
    struct Item {
        std::string database; // that is dumped, or loaded into
        std::string table;    // empty for the whole database
        bool may_fail;        // a part of the server itself, of which a cut dump is no loss
    };
    bRC open(mysql_fd_context_t* context, io_pkt* io, const Item& item);
    bRC read(mysql_fd_context_t* context, io_pkt* io);
    bRC write(mysql_fd_context_t* context, io_pkt* io);
    bRC close(mysql_fd_context_t* context, io_pkt* io);

private:
    bool finish(mysql_fd_context_t* context, std::string& error);
    void keep_head(const io_pkt* io);
    bool conclude_load(mysql_fd_context_t* context, std::string& error);

    Item item_;
    std::unique_ptr<ToolCommand> command_; // its password file lasts as long as the tool
    std::shared_ptr<Tool> tool_;
    std::string head_; // of a dump that is loaded: it may tell a position in the logs
    ViewFinder views_;
    std::chrono::steady_clock::time_point begun_;
    bool failed_ = false;
    bool ended_ = false; // the tool has, and all was read
};

class database_node_t : public mysql_node_t {
public:
    database_node_t(const char* name, mysql_node_t* parent);
    bRC startBackupFile(mysql_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(mysql_fd_context_t* context) override;
    bRC createFile(mysql_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(mysql_fd_context_t* context) override;
    bRC pluginIoOpen(mysql_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoRead(mysql_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoWrite(mysql_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoClose(mysql_fd_context_t* context, io_pkt* io) override;

    const std::string& database() const { return database_; }

private:
    bool create_target(mysql_fd_context_t* context, JobMessageType type);

    const std::string database_;
    std::unique_ptr<mysql_node_t> table_node;
    bool m_bSelectAllTables = false; // this node's item is the dump of the whole database
    DumpPipe pipe_;
};

class table_node_t : public mysql_node_t {
public:
    table_node_t(const char* name, database_node_t* parent);
    bRC startBackupFile(mysql_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(mysql_fd_context_t* context) override;
    bRC createFile(mysql_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(mysql_fd_context_t* context) override;
    bRC pluginIoOpen(mysql_fd_context_t* context, io_pkt* io) override;
    bRC pluginIoRead(mysql_fd_context_t* context, io_pkt* io) override { return pipe_.read(context, io); }
    bRC pluginIoWrite(mysql_fd_context_t* context, io_pkt* io) override { return pipe_.write(context, io); }
    bRC pluginIoClose(mysql_fd_context_t* context, io_pkt* io) override { return pipe_.close(context, io); }

private:
    const std::string& database_;
    DumpPipe pipe_;
};

// Where a dump says that the server's logs go on from it.
std::optional<LogPosition> find_position(const std::string& head);
