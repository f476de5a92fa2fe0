// The root and the instances of a MySQL job: what each level saves.
#include "plugins/mysql/root_instance.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstring>

#include "plugins/mysql/binlog_nodes.h"
#include "plugins/mysql/commands.h"
#include "plugins/mysql/dump_nodes.h"
#include "plugins/mysql/instance_dump.h"
#include "plugins/mysql/log_state.h"

// --- The root -----------------------------------------------------------------------------------------------------------

root_node_t::root_node_t(const char* name) : mysql_node_t(name, ROOT_NODE) {
    PLUGIN_LOG(PL_DEBUG, "root_node_t. name=%s.", name);
}

// `what` is part of the message and also tells a restore, where a folder put in front of the names
// is a likely cause and gets a hint of its own.
bRC root_node_t::check_name(mysql_fd_context_t* context, const char* what) {
    if (name == ROOT_NAME) return bRC_OK;
    if (strcmp(what, "restore") == 0) {
        JOB_MESSAGE(context->context, JOB_INFO,
                    "The Restore Job's folder stands in front of the names: use where=/.\n");
    }
    return fail_node(context, this,
                     std::string("Root Node Invalid ") + what + " path specified, must start with '/@MYSQL/'");
}

// State 0 makes the node of the instance and goes straight on to state 1, which hands control to
// it. In state 2, set by endBackupFile(), the instance is done and the root's own folder is saved.
// Any other state is an error.
bRC root_node_t::startBackupFile(mysql_fd_context_t* context, save_pkt* sp) {
    trace_state(context, "startBackupFile_Node_Root", state);
    if (state == 0) {
        if (check_name(context, "backup") != bRC_OK) return bRC_Error;
        const char* instance = name_of_child(context);
        if (!instance) return fail_node(context, this, "The backup command names no instance.");
        instance_node = std::make_unique<instance_node_t>(instance, this);
        state = 1;
    }
    if (state == 1) {
        // From here the instance's node is the current one, until its endBackupFile() sets
        // current_node back to its parent.
        context->current_node = instance_node.get();
        return bRC_OK;
    }
    return state == 2 ? save_folder(sp) : bRC_Error;
}

bRC root_node_t::endBackupFile(mysql_fd_context_t* context) {
    trace_state(context, "endBackupFile_Node_Root", state);
    // The instance has given control back. bRC_More asks for one more round, in which
    // startBackupFile() saves the folder of the root.
    if (state == 1) {
        state = 2;
        return bRC_More;
    }
    if (state != 2) return fail_state(context, this, "Root Node");
    instance_node.reset();
    context->at_end.end_command(context->context);
    return bRC_OK;
}

// An item without a name below the root is the root's folder itself, for which nothing is to be
// written. For others a new instance node is made and takes over. After a failure the root refuses
// all further items.
bRC root_node_t::createFile(mysql_fd_context_t* context, restore_pkt* rp) {
    trace_state(context, "createFile_Node_Root", state);
    if (state == FAILED || check_name(context, "restore") != bRC_OK) return bRC_Error;
    const char* instance = name_of_child(context);
    if (!instance) {
        rp->create_status = CREATE_DONE;
        return bRC_OK;
    }
    instance_node = std::make_unique<instance_node_t>(instance, this);
    context->current_node = instance_node.get();
    return bRC_OK;
}

bRC root_node_t::endRestoreFile(mysql_fd_context_t* context) {
    trace_state(context, "endRestoreFile_Node_Root", state);
    if (state == FAILED) return bRC_Error;
    instance_node.reset(); // the next item may be of another one
    return bRC_OK;
}

// --- An instance --------------------------------------------------------------------------------------------------------

bool instance_node_t::find_instance(mysql_fd_context_t* context) {
    // Besides naming the instance for messages, this is what replay_log() compares to notice that
    // the logs of another one begin.
    context->strInsName = name;
    if (!vtConf_Item.get_ConfItem(name, context->sConf_Item)) {
        fail_node(context, this, "Can't get mysql instance(" + name + ")config information.");
        return false;
    }
    // Only after sConf_Item is filled: the queries that follow go to the server it describes.
    set_parameters(context->m_SqlWrapper, context->sConf_Item);
    return true;
}

// Has the server begin a new log, and asks for all.
bool instance_node_t::flush_logs(mysql_fd_context_t* context, BinLogList& logs) {
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Begin to flush mysql bin logs.\n");
    // The password stays out of the command's text, which goes into the job's log in the next
    // message.
    ToolCommand command(szAdminCmd_FlushLogs_NoPwd, context->sConf_Item);
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Flush mysql bin logs Cmd = [%s].\n", command.text().c_str());
    auto tool = context->new_tool();
    // Stays negative if the tool gives no result of its own. The message then takes its reason
    // from errno, and otherwise from what the tool has written.
    int result = -1;
    if (!command.is_ready() || !ExecuteCmd(*tool, command.pipeline(), result) || result != 0) {
        fail_node(context, this,
                  "Flush mysql bin logs failed. " + (result < 0 ? std::string(strerror(errno)) : tool->errors()));
        return false;
    }
    // Asked after the flush, so that `current` is the log just begun and those before it are
    // complete. It is empty where the server keeps no logs.
    if (context->m_SqlWrapper.GetBinLogs(logs)) return true;
    fail_node(context, this, "Get all mysql bin logs list failed.Error:" + context->m_SqlWrapper.getSqlErrorLog());
    return false;
}

// Destroys the child before, so nothing may still use that one. child_ owns the new node, and
// current_node only points to it.
void instance_node_t::enter(mysql_fd_context_t* context, std::unique_ptr<mysql_node_t> node) {
    child_ = std::move(node);
    context->current_node = child_.get();
}

// In state 0 begin_backup() chooses what to save and enters the first child itself. State 1 enters
// the remaining databases one by one, and state 2 saves the instance's folder. If begin_backup()
// fails, the state doesn't move on to 1.
bRC instance_node_t::startBackupFile(mysql_fd_context_t* context, save_pkt* sp) {
    trace_state(context, "startBackupFile_Node_Instance", state);
    switch (state) {
    case 0: {
        bRC result = begin_backup(context);
        if (result == bRC_OK) state = 1;
        return result;
    }
    case 1:
        // There is a name left here: endBackupFile() goes to state 2 as soon as the list is empty.
        enter(context, std::make_unique<database_node_t>(to_item_name(m_vtNames.front()).c_str(), this));
        m_vtNames.pop_front();
        return bRC_OK;
    case 2: return save_folder(sp);
    default: return bRC_Error;
    }
}

// What a tool writes.
static std::string output_of(mysql_fd_context_t* context, const char* form) {
    // Gives an empty text when the tool doesn't start or ends with an error, even if it has
    // written something. Callers take an empty text as "can't be used".
    ToolCommand command(form, context->sConf_Item);
    auto tool = context->new_tool();
    std::string text;
    if (!tool->start(command.pipeline(), Tool::READ)) return text;
    char buffer[4096];
    for (ssize_t count; (count = tool->read(buffer, sizeof buffer)) > 0;)
        text.append(buffer, static_cast<size_t>(count));
    return tool->finish() == 0 ? text : "";
}

// The dump tool saves earlier rows of system-versioned tables only when it is asked to, if it can, and fails where versions
// count transactions.
void instance_node_t::save_history(mysql_fd_context_t* context, const std::string& database) {
    // The option is added when there are such tables, their versions go by time and the tool's
    // help mentions it. In the other cases a warning says that earlier rows are missing.
    static constexpr char OPTION[] = "--dump-history";
    std::vector<std::string> tables;
    bool by_transactions;
    bool is_known = context->m_SqlWrapper.GetVersionedTables(database, tables, by_transactions);
    // Without such tables there is nothing to add or to warn of. A failed query goes on to the
    // warning, which then names no table.
    if (is_known && tables.empty()) return;
    // The help is asked for last, as that starts a tool.
    if (is_known && !by_transactions && output_of(context, szDumpCmd_Help).find(OPTION) != std::string::npos) {
        context->dump_options.insert(context->dump_options.begin(), OPTION);
        return;
    }
    JOB_MESSAGE(context->context, JOB_WARNING,
                "Mysql_Log: Only the present rows of system-versioned tables are saved%s%s.\n",
                tables.empty() ? "" : ", such as ", tables.empty() ? "" : tables[0].c_str());
}

// What the dump tool can't be told: true when its dump would be one.
bool instance_node_t::check_settings(mysql_fd_context_t* context, const std::string& database) {
    CMySqlWrapper& server = context->m_SqlWrapper;
    // Not being able to ask counts as a refusal, too: a dump that is cut would look like a whole
    // one.
    if (bool cuts = false; !server.CutsResults(cuts) || cuts) {
        fail_node(context, this,
                  cuts ? "The server's global sql_select_limit would cut the dump of each table. Set it to DEFAULT."
                       : server.getSqlErrorLog());
        return false;
    }
    server.GetEndlessEvents(context->endless_events); // if not, the dump will say why
    for (const auto& [name, event] : context->endless_events) {
        // An empty name stands for the whole instance, so that all such databases are named.
        if (!database.empty() && name != database) continue;
        JOB_MESSAGE(
            context->context, JOB_WARNING,
            "Mysql_Log: The dump of %s lacks its events: the tool never ends at a text with \";;\", as %s has.\n",
            name.c_str(), event.c_str());
    }
    std::vector<std::string> columns;
    // This only serves a warning, so a failed query doesn't stop the backup.
    if (!server.GetStrangeLetters(database, columns) || columns.empty()) return true;
    std::string names;
    for (const std::string& column : columns) names += (names.empty() ? "" : ", ") + column;
    JOB_MESSAGE(context->context, JOB_WARNING,
                "Mysql_Log: What isn't a letter of its column's character set is saved as \"?\", here in %s.\n",
                names.c_str());
    return true;
}

// A named database is dumped at every level. The whole instance is dumped for a Full, and
// otherwise its logs are saved.
bRC instance_node_t::begin_backup(mysql_fd_context_t* context) {
    if (!find_instance(context)) return bRC_Error;
    context->instance_dump.reset(); // of an earlier command
    const char* database = name_of_child(context);
    m_bSelectAllDBs = !database;
    // These checks are about the dump tool, so a backup of logs alone does without them. They come
    // before the dump begins, since save_history() may add to its options.
    if (database || context->job_level == 'F') {
        const std::string name = database ? from_item_name(database) : "";
        if (!check_settings(context, name)) return bRC_Error;
        save_history(context, name);
    }
    if (!database) return context->job_level == 'F' ? begin_full(context) : begin_logs(context);
    // Logs are kept for the whole instance: of a part of it every backup is a dump.
    if (context->job_level != 'F') {
        JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: %s is saved whole: only instances have smaller backups.\n",
                    database);
    }
    // m_vtNames stays empty on this path, so endBackupFile() goes on to the folder after this one
    // database.
    enter(context, std::make_unique<database_node_t>(database, this));
    return bRC_OK;
}

// A database is to come back behind those whose sequences give it numbers.
static void put_sequences_first(std::vector<std::string>& names,
                                const std::vector<std::pair<std::string, std::string>>& users) {
    bool is_moved = true;
    // One pass can undo the order of another pair, so passes repeat until nothing moves. Databases
    // that need each other would never settle: the number of names limits the passes.
    for (size_t i = 0; is_moved && i < names.size(); i++) { // they may also need each other
        is_moved = false;
        for (const auto& [user, owner] : users) {
            // The owner is searched for from the user on, so one that already stands in front
            // isn't found and stays there.
            auto first = std::find(names.begin(), names.end(), user), other = std::find(first, names.end(), owner);
            if (other == names.end() || other == first) continue;
            // Puts the owner in the user's place and moves those between back by one: of a, b, c
            // with a using c becomes c, a, b.
            std::rotate(first, other, other + 1);
            is_moved = true;
        }
    }
}

// The logs are flushed before the dumps begin: the new log then holds what changes during them,
// and the mark set by when_saved() points to it. A flush after the dumps would leave changes in
// logs that no later job saves.
bRC instance_node_t::begin_full(mysql_fd_context_t* context) {
    BinLogList logs;
    if (!flush_logs(context, logs)) return bRC_Error;
    // Claimed before the long dump begins, so that another job of this process doesn't have the
    // log purged meanwhile.
    if (!logs.current.empty()) context->log_claims.emplace_back(name, logs.current);
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Begin to backup all databases.\n");
    std::vector<std::string> names;
    if (!context->m_SqlWrapper.GetAllDatabases(names)) {
        return fail_node(context, this,
                         "Get all databases list failed.Error:" + context->m_SqlWrapper.getSqlErrorLog());
    }
    std::erase_if(names, [](const std::string& name) { return name == "#mysql50#lost+found"; }); // a folder of the disk
    if (names.empty()) return fail_node(context, this, "No databases to backup.", JOB_ERROR);
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: All databases list size=%d.\n", static_cast<int>(names.size()));
    std::vector<std::pair<std::string, std::string>> sequence_users;
    // Must be done before InstanceDump gets the names, since their order is that of the backup and
    // so of the restore.
    context->m_SqlWrapper.GetSequenceUsers(sequence_users); // if not, a restore may name such a table
    put_sequences_first(names, sequence_users);

    // Also before the dump begins: it works on the same options that InstanceDump finds in the
    // context.
    context->holds_writes = take_lock_options(context->dump_options);
    if (context->holds_writes) {
        JOB_MESSAGE(
            context->context, JOB_WARNING,
            "Mysql_Log: All writes of the server wait until its databases are dumped, as the dump options say.\n");
    }
    context->instance_dump = std::make_shared<InstanceDump>(context);
    if (std::string error; !context->instance_dump->begin(names, logs.current, error))
        return fail_node(context, this, "The databases can't be dumped: " + error);
    if (std::vector<std::string> rounded; context->m_SqlWrapper.GetRoundedTables(rounded) && !rounded.empty()) {
        JOB_MESSAGE(
            context->context, JOB_WARNING,
            "Mysql_Log: Numbers of the type FLOAT are saved with six digits, since the server's tool shows no more: in "
            "%s%s. Where such a table has no key, later changes of its rows can't be replayed.\n",
            rounded[0].c_str(), rounded.size() > 1 ? " and others" : "");
    }
    // Registered only when the dump has begun, so that a Full that can't start leaves no mark and
    // purges nothing.
    when_saved(context, logs, true);
    // All names are queued and the first is taken at once; startBackupFile() takes the others in
    // the same order.
    m_vtNames.assign(names.begin(), names.end());
    enter(context, std::make_unique<database_node_t>(to_item_name(m_vtNames.front()).c_str(), this));
    m_vtNames.pop_front();
    return bRC_OK;
}

bRC instance_node_t::begin_logs(mysql_fd_context_t* context) {
    BinLogList logs;
    std::deque<BinLog> chosen;
    // choose_logs() may succeed with an empty list, where the server keeps no logs or none was
    // completed since the earlier job.
    if (!flush_logs(context, logs) || !choose_logs(context, logs, chosen)) return bRC_Error;
    // A claim covers the log and all that follow, so the oldest one is enough.
    if (!chosen.empty()) context->log_claims.emplace_back(name, chosen.front().name);
    // A trial run for a warning only: saving the logs doesn't need this tool, but replaying them
    // does.
    if (output_of(context, szLogCmd_Version).empty()) {
        JOB_MESSAGE(
            context->context, JOB_WARNING,
            "Mysql_Log: The tool mysqlbinlog doesn't run from \"%s\": these logs are saved, but a host without it "
            "can't replay them.\n",
            context->sConf_Item.strBinPath.c_str());
    }
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Flush mysql bin logs success.\n");
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Begin to backup all bin logs.\n");
    when_saved(context, logs, false);
    enter(context, std::make_unique<log_node_t>(this, std::move(chosen)));
    return bRC_OK;
}

// What is left to do when the storage daemon has everything: later jobs begin where this one has ended, and behind a Full
// the server needs no older logs, but for those of other jobs.
void instance_node_t::when_saved(mysql_fd_context_t* context, const BinLogList& logs, bool purge) {
    // A server without binary logs has no place where a later job could begin, so no mark is left.
    if (logs.current.empty()) return;
    std::string gaps;
    // If the server can't be asked, a gap is assumed: a Full too many does less harm than changes
    // that are missing unnoticed.
    const bool has_gap = !context->m_SqlWrapper.GetLogGaps(gaps) || !gaps.empty();
    LogMark mark{logs.current, read_log_time(context->sConf_Item, logs.current), purge, has_gap};
    // Runs later, when the context may already describe another instance. So the logs, the mark
    // and the configuration are captured as copies.
    context->at_end.when_saved([context, logs, purge, mark, item = context->sConf_Item] {
        const std::string job = get_job_text(context->context, bVarJobName);
        LogMarks marks;
        // Without a mark that is safely kept nothing is purged: the older logs may still be
        // needed.
        if (!keep_mark(item.strInsName, job, mark, logs, marks)) {
            JOB_MESSAGE(context->context, JOB_WARNING,
                        "Mysql_Log: It can't be kept where this job has ended in the logs of %s: no smaller backup can "
                        "build on it.\n",
                        item.strInsName.c_str());
            return;
        }
        if (!purge) return;
        JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log :Begin to Purge bin logs!\n");
        // Points the connection back to this instance, since a later command of the job may have
        // changed it.
        set_parameters(context->m_SqlWrapper, item);
        // Names the first log that has to stay, reckoned from the marks that keep_mark() has just
        // left and from the claims of running jobs.
        if (context->m_SqlWrapper.PurgeBinLogs(first_needed_log(item.strInsName, marks, job))) {
            JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log :Purge bin logs success!\n");
        } else {
            JOB_MESSAGE(context->context, JOB_WARNING, "Mysql_Log :Purge bin logs failed.Error=%s.!\n",
                        context->m_SqlWrapper.getSqlErrorLog().c_str());
        }
    });
}

// The logs from where the job that this one builds on has ended, up to the current one.
bool instance_node_t::choose_logs(mysql_fd_context_t* context, const BinLogList& logs, std::deque<BinLog>& chosen) {
    std::string earlier = get_job_text(context->context, bVarPrevJobName);
    auto refuse = [&](const std::string& why) {
        fail_node(context, this, why + " Changes would be missing: run a Full backup of the instance " + name + ".");
        return false;
    };
    std::string gaps;
    if (!context->m_SqlWrapper.GetLogGaps(gaps)) return refuse(context->m_SqlWrapper.getSqlErrorLog());
    LogMark mark;
    // Read before note_gap() below, so `mark` shows whether there was a gap before this job.
    bool known = find_mark(name, earlier, mark);
    // A later job finds a server that logs everything again, and would take these changes for saved.
    if ((logs.current.empty() || !gaps.empty()) && !note_gap(name)) return refuse("The server's state can't be kept.");
    if (!gaps.empty()) return refuse(gaps);
    // With no logs and no mark there was never anything to build on, so a warning is enough. If
    // there is a mark, the job goes on and is refused further down, where its log can't be found.
    if (logs.current.empty() && !known) {
        JOB_MESSAGE(context->context, JOB_WARNING,
                    "Mysql_Log: The server %s keeps no binary logs: only Full backups save its changes.\n",
                    name.c_str());
        return true;
    }
    if (!known) return refuse("It isn't known where the job " + earlier + " has ended in the server's logs.");
    if (mark.has_gap) return refuse("Not all changes since the job " + earlier + " are in the server's logs.");
    auto first =
        std::find_if(logs.all.begin(), logs.all.end(), [&](const BinLog& log) { return log.name == mark.log; });
    if (first == logs.all.end()) return refuse("The server no longer has the log " + mark.log + ".");
    // After a reset the server uses the same names again, so the name alone proves nothing. The
    // times are compared only if both are known, that is, not 0.
    uint32_t created = read_log_time(context->sConf_Item, mark.log);
    if (mark.created && created && created != mark.created)
        return refuse("The log " + mark.log + " is another one by now.");
    // The current log is left out, as the server still writes to it; the next job begins there.
    // With a mark at bin.000005 and bin.000008 as the current log, 5, 6 and 7 are chosen. A mark
    // at the current log itself gives none.
    for (; first != logs.all.end() && first->name != logs.current; ++first) chosen.push_back(*first);
    return true;
}

// In state 1 a child has ended, and bRC_More asks for the next round: another database or, when
// none is left, the instance's folder. In state 2 the folder is saved, and control goes back to
// the root.
bRC instance_node_t::endBackupFile(mysql_fd_context_t* context) {
    trace_state(context, "endBackupFile_Node_Instance", state);
    if (state == 1) {
        child_.reset();
        if (m_vtNames.empty()) state = 2;
        return bRC_More;
    }
    if (state != 2) return fail_state(context, this, "Instance Node");
    // The dump serves all databases of the instance, so it is dropped only after the last of them.
    context->instance_dump.reset();
    context->current_node = parent;
    return bRC_OK;
}

// Each item finds its instance anew, which also sets the name and the connection for the nodes
// below. An item without a further name is the instance's folder, for which nothing is written.
bRC instance_node_t::createFile(mysql_fd_context_t* context, restore_pkt* rp) {
    trace_state(context, "createFile_Node_Instance", state);
    if (state != 0 || !find_instance(context)) return bRC_Error;
    const char* item = name_of_child(context);
    if (!item) {
        rp->create_status = CREATE_DONE;
        return bRC_OK;
    }
    // A database may have the name of the logs' folder: its dump is no folder and has nothing below it.
    bool is_dump = context->path_bits.size() == 3 && S_ISREG(rp->statp.st_mode);
    // The logs' folder and what lies in it go to a log node. A regular file of that name directly
    // below the instance is the dump of a database and goes the other way.
    if (std::string(item) == LOGS_NAME && !is_dump) {
        enter(context, std::make_unique<log_node_t>(this));
    } else {
        enter(context, std::make_unique<database_node_t>(item, this));
    }
    return bRC_OK;
}

// Drops the child and gives control back even after a failure, so that the root can go on to its
// own end of the item.
bRC instance_node_t::endRestoreFile(mysql_fd_context_t* context) {
    trace_state(context, "endRestoreFile_Node_Instance", state);
    child_.reset();
    context->current_node = parent;
    return state == FAILED ? bRC_Error : bRC_OK;
}
