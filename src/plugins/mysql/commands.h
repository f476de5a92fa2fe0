// The server's command-line tools: how they are called. Every value becomes one argument, and a password reaches them in a
// file that only its owner may read and that is gone with the command.
#pragma once

#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

#include "plugins/common/tool.h"
#include "plugins/mysql/own_file.h"
#include "plugins/mysql/store_browse.h"

using Pipeline = std::vector<std::vector<std::string>>;

// The commands, by what stands in the place of
//     %b  the folder with the tools        %d  the database      %o  the dump options
//     %c  how to reach the server          %t  the table     %l  databases or tables
extern const char szAdminCmd_FlushLogs_NoPwd[];
extern const char szDumpCmd_Help[];
extern const char szLogCmd_Version[];
extern const char szDumpCmd_Database_NoPwd[];
extern const char szDumpCmd_Table_NoPwd[];
extern const char szDumpCmd_Databases_NoPwd[];      // tables of several databases, as one transaction sees them
extern const char szDumpCmd_Quiet_NoPwd[];          // these four while writes stand still: a database
extern const char szDumpCmd_Tables_NoPwd[];         // tables
extern const char szDumpCmd_Definitions_NoPwd[];    // triggers of tables, procedures and events
extern const char szDumpCmd_Views_NoPwd[];          // views
extern const char szMysqlCmd_Res_ADatabase_NoPwd[]; // runs statements, and goes on after one that fails: see loader.h
extern const char szMyqlCmd_Res_Binlog_NoPwd[];     // makes statements of a binary log

// A command on one instance, with the password file that it needs while it runs.
class ToolCommand {
public:
    struct Values {
        std::string database, table;
        std::vector<std::string> dump_options;
        std::vector<std::string> names;
    };
    ToolCommand(const char* form, const Conf_Item& item, const Values& values = {});
    ToolCommand(const ToolCommand&) = delete;
    ToolCommand& operator=(const ToolCommand&) = delete;

    bool is_ready() const { return ready_; } // false with errno: the password file can't be written
    const Pipeline& pipeline() const { return pipeline_; }
    std::string text() const; // for messages

private:
    std::vector<std::string> connection(const Conf_Item& item) const;

    std::unique_ptr<OwnFile> password_file_;
    bool ready_ = true;
    Pipeline pipeline_;
};

// Variables with which the dump tool writes 64 KB at a time in place of 4, which saves it a tenth of its time. Not for a dump
// whose first bytes are waited for. None where the system has no library for that.
std::vector<std::string> large_writes();

// Runs a pipeline and drops its output. False when it can't be started; `result` is then -1, else that of Tool::finish.
bool ExecuteCmd(Tool& tool, const Pipeline& pipeline, int& result);

// The dump options of a backup command, cut into arguments at blanks. Quotes around a whole value are a shell's, others a part of
// it: --where='id > 5', --where=name='x'. False for an open quote, and for an option that would send the dump elsewhere, choose
// other databases than the item's, or show a password: `refused` names it.
bool split_dump_options(const std::string& text, std::vector<std::string>& options, std::string& refused);

// Whether the dump tool has failed at nothing but tables that were changed or dropped after it had begun: the others are there.
bool is_only_of_changed_tables(const std::string& errors);

// Whether dump options have one of these, by its name or its letter.
bool has_option(const std::vector<std::string>& options, std::initializer_list<const char*> names,
                const char* letters = "");

// For a dump under locks of the plug-in: takes out those that would tell a position in the logs. True when the options ask for
// all writes of the server to wait.
bool take_lock_options(std::vector<std::string>& options);
