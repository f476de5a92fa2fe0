// Saves and restores dumps of databases and tables.
#include "plugins/mysql/dump_nodes.h"

#include <sys/stat.h>

#include <cstdlib>
#include <cstring>

static constexpr size_t HEAD_SIZE = 8192; // the position stands before the first table

// What the server makes up itself: their dumps can't be loaded, and that of the first one always breaks off.
static bool is_virtual(const std::string& database) {
    return strcasecmp(database.c_str(), "information_schema") == 0 ||
           strcasecmp(database.c_str(), "performance_schema") == 0;
}

std::optional<LogPosition> find_position(const std::string& head) {
    static constexpr char FILE[] = "_LOG_FILE='", OFFSET[] = "_LOG_POS=";
    size_t file = head.find(FILE);
    size_t end = file == head.npos ? head.npos : head.find('\'', file + strlen(FILE));
    size_t offset = end == head.npos ? head.npos : head.find(OFFSET, end);
    if (offset == head.npos || head.find('\n', file) < offset) return std::nullopt;
    file += strlen(FILE);
    return LogPosition{head.substr(file, end - file), strtoll(head.c_str() + offset + strlen(OFFSET), nullptr, 10)};
}

// --- Names of items -----------------------------------------------------------------------------------------------------

static bool is_code_behind(const std::string& text, size_t percent) {
    return text.compare(percent + 1, 2, "2F") == 0 || text.compare(percent + 1, 2, "25") == 0;
}

std::string to_item_name(const std::string& name) {
    std::string item;
    for (size_t i = 0; i < name.size(); i++) {
        if (name[i] == '/') {
            item += "%2F";
        } else if (name[i] == '%' && is_code_behind(name, i)) {
            item += "%25";
        } else {
            item += name[i];
        }
    }
    return item;
}

std::string from_item_name(const std::string& item) {
    std::string name;
    for (size_t i = 0; i < item.size(); i++) {
        name += item[i];
        if (item[i] != '%') continue;
        if (item.compare(i + 1, 2, "2F") == 0) {
            name.back() = '/';
            i += 2;
        } else if (item.compare(i + 1, 2, "25") == 0 && is_code_behind(item, i + 2)) {
            i += 2;
        }
    }
    return name;
}

// --- Views --------------------------------------------------------------------------------------------------------------

size_t ViewFinder::pass(std::string_view piece) {
    static constexpr std::string_view MARK = "\n-- Final view structure for view ";
    if (found_) {
        definitions_ += piece;
        return 0;
    }
    size_t before = seam_.size(), begin = piece.size();
    seam_ += piece.substr(0, MARK.size());
    if (size_t at = seam_.find(MARK); at != seam_.npos) {
        begin = at + MARK.size() - before;
    } else if (const void* at = memmem(piece.data(), piece.size(), MARK.data(), MARK.size())) {
        begin = static_cast<size_t>(static_cast<const char*>(at) - piece.data()) + MARK.size();
    } else {
        if (piece.size() > MARK.size()) seam_ = piece.substr(piece.size() - MARK.size());
        seam_.erase(0, seam_.size() - std::min(seam_.size(), MARK.size() - 1));
        return begin;
    }
    found_ = true;
    definitions_ = "-- "; // the mark's line goes on
    definitions_ += piece.substr(begin);
    return begin;
}

std::string ViewFinder::statements(const std::string& head) const {
    if (!found_) return "";
    std::string text;
    for (size_t begin = 0, end; (end = head.find('\n', begin)) != head.npos; begin = end + 1) {
        std::string line = head.substr(begin, end + 1 - begin);
        if (line.starts_with("/*!") && line.find(" SET ") != line.npos) {
            text += line;
        } else if (line != "\n" && !line.starts_with("--") && !line.starts_with("/*M!")) {
            break;
        }
    }
    // Behind them the dump sets back what the head has set, and things that this session doesn't have.
    return text + definitions_.substr(0, definitions_.find("\n/*!40103 SET TIME_ZONE=@OLD_TIME_ZONE")) + "\n";
}

void load_views(mysql_fd_context_t* context, JobMessageType type) {
    std::vector<mysql_fd_context_t::Views> all = std::move(context->views);
    context->views.clear();
    for (const auto& views : all) {
        if (context->is_cancelled()) return;
        ToolCommand command(szMysqlCmd_Res_ADatabase_NoPwd, views.instance, {views.database, "", {}});
        auto tool = context->new_tool();
        std::string error;
        if (!command.is_ready() || !tool->start(command.pipeline(), Tool::WRITE)) {
            error = strerror(errno);
        } else {
            bool written = tool->write_all(views.statements.data(), views.statements.size());
            if (tool->finish() == 0 && written) continue;
            error = tool->errors();
        }
        JOB_MESSAGE(context->context, type, "Mysql_Log: Not all views of %s are restored: %s\n", views.database.c_str(),
                    error.c_str());
    }
}

void use_new_accounts(mysql_fd_context_t* context) {
    for (const Conf_Item& instance : context->new_accounts) {
        set_parameters(context->m_SqlWrapper, instance);
        if (context->is_cancelled() || context->m_SqlWrapper.FlushPrivileges()) continue;
        JOB_MESSAGE(context->context, JOB_WARNING,
                    "Mysql_Log: The restored accounts of %s count only when the server has started again: %s\n",
                    instance.strInsName.c_str(), context->m_SqlWrapper.getSqlErrorLog().c_str());
    }
    context->new_accounts.clear();
}

// --- The pipe -----------------------------------------------------------------------------------------------------------

bRC DumpPipe::open(mysql_fd_context_t* context, io_pkt* io, const Item& item) {
    if (bRC result = check_open(context, io); result != bRC_OK) return result;
    if (context->job_type == NO_JOB) return fail_io(context, io, EPERM, "Database Node Invalid job type specified!");
    bool backup = context->job_type == BACKUP_JOB;
    item_ = item;
    head_.clear();
    views_ = {};
    begun_ = std::chrono::steady_clock::now();
    failed_ = ended_ = false;

    ToolCommand::Values values{item.database, item.table, {}};
    if (backup) {
        values.dump_options = context->dump_options;
        if (context->log_positions) values.dump_options.push_back("--master-data=2"); // as a comment
    } else if (context->strNewDBName.empty() &&
               !set_position(context->strInsName, get_job_text(context->context, bVarJobName), item.database,
                             nullptr)) {
        return fail_io(context, io, errno, "The state of the restored databases can't be kept.");
    }
    const char* form = !backup              ? szMysqlCmd_Res_ADatabase_NoPwd
                       : item.table.empty() ? szDumpCmd_Database_NoPwd
                                            : szDumpCmd_Table_NoPwd;
    command_ = std::make_unique<ToolCommand>(form, context->sConf_Item, values);
    std::string text = command_->text();
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Begin to Execute cmd = [%s].\n", text.c_str());
    PLUGIN_LOG(PL_DEBUG, "Begin to Execute cmd = [%s].", text.c_str());
    tool_ = context->new_tool();
    if (command_->is_ready() && tool_->start(command_->pipeline(), backup ? Tool::READ : Tool::WRITE)) return bRC_OK;
    int error = errno;
    tool_.reset();
    return fail_io(context, io, error, "Execute cmd = [" + text + "] failed. " + strerror(error));
}

// Waits for the tool. False when it wasn't content.
bool DumpPipe::finish(mysql_fd_context_t* context, std::string& error) {
    int result = tool_->finish();
    ended_ = true;
    if (result == 0) return true;
    error = "The tool for " + item_.database + (item_.table.empty() ? "" : "." + item_.table) + " ended with " +
            std::to_string(result) + ": " + tool_->errors();
    if (!item_.may_fail || context->is_cancelled()) return false;
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: %s\nThe server makes %s anew by itself.\n", error.c_str(),
                item_.database.c_str());
    return true;
}

// Fills the buffer: one read becomes one record, and the tool writes a few KB at a time.
bRC DumpPipe::read(mysql_fd_context_t* context, io_pkt* io) {
    io->status = 0;
    io->io_errno = 0;
    if (!tool_ || ended_) return bRC_OK;
    auto size = static_cast<size_t>(io->count);
    size_t filled = 0;
    while (filled < size) {
        ssize_t count = tool_->read(io->buf + filled, size - filled);
        if (count < 0) {
            failed_ = true;
            return fail_io(context, io, errno, std::string("Database_Pipe read error: ERR=") + strerror(errno));
        }
        if (count == 0) break;
        filled += static_cast<size_t>(count);
    }
    std::string error;
    if (filled == 0 && !finish(context, error)) return fail_io(context, io, EIO, error);
    io->status = static_cast<int32_t>(filled);
    return bRC_OK;
}

void DumpPipe::keep_head(const io_pkt* io) {
    if (head_.size() < HEAD_SIZE)
        head_.append(io->buf, std::min(static_cast<size_t>(io->count), HEAD_SIZE - head_.size()));
}

bRC DumpPipe::write(mysql_fd_context_t* context, io_pkt* io) {
    if (!tool_ || failed_) return fail_io(context, io, EPERM, "There is nothing to load " + item_.database + " into.");
    keep_head(io);
    if (tool_->write_all(io->buf, views_.pass({io->buf, static_cast<size_t>(io->count)}))) {
        io->status = io->count;
        io->io_errno = 0;
        return bRC_OK;
    }
    failed_ = true;
    std::string error;
    if (finish(context, error)) error = "The tool for " + item_.database + " ended before all was written.";
    return fail_io(context, io, EPIPE, error);
}

// On a restore the client has only now all that it needs to fail.
bRC DumpPipe::close(mysql_fd_context_t* context, io_pkt* io) {
    io->status = 0;
    io->io_errno = 0;
    if (!tool_) return bRC_OK;
    bool loading = context->job_type == RESTORE_JOB;
    bool cut = loading && (!context->is_item_whole || is_job_stopped(context->context));
    if (!ended_ && (!loading || cut)) tool_->stop(); // else it may wait for a lock, or take what it has for all
    std::string error;
    bool done = ended_ ? !failed_ : finish(context, error);
    tool_.reset();
    command_.reset();
    if (!loading || failed_) return bRC_OK; // a failure has been told
    if (cut || !done) {
        return fail_io(context, io, EIO, cut ? item_.database + " is not loaded whole." : error);
    }
    return conclude_load(context, error) ? bRC_OK : fail_io(context, io, EIO, error);
}

bool DumpPipe::conclude_load(mysql_fd_context_t* context, std::string& error) {
    if (std::string views = views_.statements(head_); !views.empty())
        context->views.push_back({context->sConf_Item, item_.database, std::move(views)});
    if (!item_.table.empty()) return true;
    if (!context->strNewDBName.empty()) {
        // Those of a copy would do everything twice, perhaps to the databases that the original ones are for.
        auto seconds = std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - begun_);
        if (context->m_SqlWrapper.DisableEvents(item_.database, seconds.count() + 1)) return true;
        error = "The events of the copy " + item_.database +
                " can't be disabled: " + context->m_SqlWrapper.getSqlErrorLog();
        return false;
    }
    if (item_.database == "mysql") context->new_accounts.push_back(context->sConf_Item);
    error = "The state of the restored databases can't be kept.";
    std::optional<LogPosition> position = find_position(head_);
    return !position ||
           set_position(context->strInsName, get_job_text(context->context, bVarJobName), item_.database, &*position);
}

// --- A database ---------------------------------------------------------------------------------------------------------

database_node_t::database_node_t(const char* name, mysql_node_t* parent)
    : mysql_node_t(name, DATABASE_NODE, parent), database_(from_item_name(name)) {
    PLUGIN_LOG(PL_DEBUG, "database_node_t. name=%s.", name);
}

bRC database_node_t::startBackupFile(mysql_fd_context_t* context, save_pkt* sp) {
    trace_state(context, "startBackupFile_Database_Node", state);
    if (state == 2) return save_folder(sp);
    if (state != 0) return bRC_Error;
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Begin to backup database. DBName = [%s].\n", database_.c_str());
    if (const char* table = name_of_child(context)) {
        table_node = std::make_unique<table_node_t>(table, this);
        context->current_node = table_node.get();
        state = 1;
        return bRC_OK;
    }
    m_bSelectAllTables = true;
    full_path.pop_back(); // it is no folder
    return save_data_item(sp, full_path);
}

bRC database_node_t::endBackupFile(mysql_fd_context_t* context) {
    trace_state(context, "endBackupFile_Database_Node", state);
    if (state == 1) {
        state = 2;
        table_node.reset();
        return bRC_More;
    }
    if (state != 0 && state != 2) return fail_state(context, this, "Database Node");
    context->current_node = parent;
    return bRC_OK;
}

// Has the server make the database that the restore goes to, unless it is there.
bool database_node_t::create_target(mysql_fd_context_t* context, JobMessageType type) {
    const std::string& target = context->strNewDBName.empty() ? database_ : context->strNewDBName;
    if (!context->strNewDBName.empty()) {
        JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Create new database, new DBName = %s.\n", target.c_str());
    }
    if (context->m_SqlWrapper.CreateDatabase(target)) return true;
    JOB_MESSAGE(context->context, type, "Mysql_Log :Create database failed. Error=%s.!\n",
                context->m_SqlWrapper.getSqlErrorLog().c_str());
    return false;
}

bRC database_node_t::createFile(mysql_fd_context_t* context, restore_pkt* rp) {
    trace_state(context, "createFile_Database_Node", state);
    if (state == FAILED) return bRC_Error;
    if (const char* table = name_of_child(context)) {
        if (!create_target(context, JOB_ERROR)) return bRC_Error;
        table_node = std::make_unique<table_node_t>(table, this);
        context->current_node = table_node.get();
        return bRC_OK;
    }
    if (S_ISDIR(rp->statp.st_mode)) {
        rp->create_status = CREATE_DONE;
    } else if (is_virtual(database_)) {
        JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: %s is left out: the server makes it anew by itself.\n",
                    database_.c_str());
        rp->create_status = CREATE_SKIP;
    } else {
        m_bSelectAllTables = true;
        rp->create_status = CREATE_WITH_DATA;
    }
    return bRC_OK;
}

bRC database_node_t::endRestoreFile(mysql_fd_context_t* context) {
    trace_state(context, "endRestoreFile_Database_Node", state);
    table_node.reset();
    context->current_node = parent;
    return bRC_OK;
}

bRC database_node_t::pluginIoOpen(mysql_fd_context_t* context, io_pkt* io) {
    if (!m_bSelectAllTables) return answer_io(io, 0, 0);
    bool restore = context->job_type == RESTORE_JOB;
    if (restore && check_open(context, io) == bRC_OK)
        create_target(context, JOB_WARNING); // if not, the load will say so
    const std::string& target = restore && !context->strNewDBName.empty() ? context->strNewDBName : database_;
    return pipe_.open(context, io, {target, "", !restore && is_virtual(database_)});
}

bRC database_node_t::pluginIoRead(mysql_fd_context_t* context, io_pkt* io) {
    return m_bSelectAllTables ? pipe_.read(context, io) : answer_io(io, 0, 0);
}

bRC database_node_t::pluginIoWrite(mysql_fd_context_t* context, io_pkt* io) {
    return m_bSelectAllTables ? pipe_.write(context, io) : answer_io(io, -1, EPERM);
}

bRC database_node_t::pluginIoClose(mysql_fd_context_t* context, io_pkt* io) {
    if (!m_bSelectAllTables) return answer_io(io, 0, 0);
    bRC result = pipe_.close(context, io);
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: End backup database. DBName = [%s].\n", database_.c_str());
    return result;
}

// --- A table ------------------------------------------------------------------------------------------------------------

table_node_t::table_node_t(const char* name, database_node_t* parent)
    : mysql_node_t(name, DATA_NODE, parent), database_(parent->database()) {}

bRC table_node_t::startBackupFile(mysql_fd_context_t* context, save_pkt* sp) {
    trace_state(context, "startBackupFile_Table_Node", state);
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Begin to backup table. TableName = [%s].\n", name.c_str());
    return save_data_item(sp, full_path);
}

bRC table_node_t::endBackupFile(mysql_fd_context_t* context) {
    trace_state(context, "endBackupFile_Table_Node", state);
    context->current_node = parent;
    return bRC_OK;
}

bRC table_node_t::createFile(mysql_fd_context_t* context, restore_pkt* rp) {
    trace_state(context, "createFile_Table_Node", state);
    rp->create_status = CREATE_WITH_DATA;
    return bRC_OK;
}

bRC table_node_t::endRestoreFile(mysql_fd_context_t* context) {
    trace_state(context, "endRestoreFile_Table_Node", state);
    context->current_node = parent;
    return bRC_OK;
}

bRC table_node_t::pluginIoOpen(mysql_fd_context_t* context, io_pkt* io) {
    bool renamed = context->job_type == RESTORE_JOB && !context->strNewDBName.empty();
    return pipe_.open(context, io, {renamed ? context->strNewDBName : database_, from_item_name(name), false});
}
