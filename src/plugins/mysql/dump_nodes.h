// The dumps of databases and tables: on a backup the output of the dump tool, on a restore the input of the client.
#pragma once

#include <memory>
#include <optional>

#include "plugins/mysql/commands.h"
#include "plugins/mysql/dump_text.h"
#include "plugins/mysql/instance_dump.h"
#include "plugins/mysql/job.h"
#include "plugins/mysql/loader.h"
#include "plugins/mysql/log_state.h"
#include "plugins/mysql/login_limit.h"

// The end of a restore: views, events, and last of all the restored accounts, since the plug-in's own login may change.
void finish_restore(mysql_fd_context_t* context);

// One dump while it is made or loaded.
class DumpPipe {
public:
    struct Item {
        std::string database; // that is dumped, or loaded into
        std::string table;    // empty for the whole database
        std::string source;   // the saved database
    };
    bRC open(mysql_fd_context_t* context, io_pkt* io, const Item& item);
    bRC read(mysql_fd_context_t* context, io_pkt* io);
    bRC write(mysql_fd_context_t* context, io_pkt* io);
    bRC close(mysql_fd_context_t* context, io_pkt* io);
    bool has_tool() const { return tool_ || loader_; } // one of its own, which close() waits for

private:
    bRC start_dump(mysql_fd_context_t* context, io_pkt* io);
    bRC start_load(mysql_fd_context_t* context, io_pkt* io);
    bool begin_load(mysql_fd_context_t* context);
    bRC end_load(mysql_fd_context_t* context, io_pkt* io);
    std::string name() const;
    std::string preface(mysql_fd_context_t* context) const;
    ssize_t read_some(mysql_fd_context_t* context, char* buffer, size_t size, std::string& error);
    bRC refuse(mysql_fd_context_t* context, io_pkt* io, const std::string& why);
    std::string find_obstacle(mysql_fd_context_t* context, std::string_view head);
    std::string find_lost_table(mysql_fd_context_t* context, const std::string& twins);
    std::string find_other_table(mysql_fd_context_t* context);
    bool finish(mysql_fd_context_t* context, std::string& error);
    void keep_head(const io_pkt* io);
    bool conclude_load(mysql_fd_context_t* context, std::string& error);

    Item item_;
    // A backup's
    std::unique_ptr<ToolCommand> command_; // its password file lasts as long as the tool
    std::shared_ptr<Tool> tool_;
    std::unique_ptr<LoginLimit> login_; // until the tool has said something
    std::string preface_;               // not yet read
    bool is_part_ = false;              // of the dump of a whole instance

    // A restore's
    std::unique_ptr<DumpText> text_; // as long as the item is open
    int case_rule_ = 0;              // of the server that gets a copy
    std::unique_ptr<Loader> loader_; // from the first data on
    std::string head_;               // of the dump: it may tell a position in the logs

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
    bool is_kept(mysql_fd_context_t* context, const std::string& table);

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
    bRC pluginIoClose(mysql_fd_context_t* context, io_pkt* io) override;

private:
    const std::string& database_;
    DumpPipe pipe_;
};

// Where a dump says that the server's logs go on from it.
std::optional<LogPosition> find_position(const std::string& head);
