// Saves and restores dumps of databases and tables.
#include "plugins/mysql/dump_nodes.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "plugins/mysql/log_filter.h"
#include "plugins/mysql/log_replay.h"
#include "plugins/mysql/views.h"

// Saves databases and tables by reading what the server's dump tool writes, and restores them by
// sending the dump through a text filter to a loading client. The node types answer the backup
// system's calls for each item and pass opening, data and closing on to a DumpPipe, which dumps or
// loads by the type of the job. A load keeps the beginning of the dump, checks it before the
// server is touched, and notes at its end what has to wait. Views, events and new accounts gather
// in the context until finish_restore deals with them, after the last item. The position in the
// logs is kept only for a database that was loaded whole under its own name.
static constexpr size_t HEAD_SIZE = 8192; // the position stands before the first table

// Each search starts where the one before it ended, and npos is handed on when one finds nothing.
// Name and offset must stand on one line: with _LOG_FILE='bin.000003' and then _LOG_POS=157; the
// result is bin.000003 and 157, while a line break between the two gives none. A missing line
// break is npos, which is larger than any offset and so passes.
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
    // A percent sign at the very end is no error: compare then gets an empty rest, which equals
    // neither code.
    return text.compare(percent + 1, 2, "2F") == 0 || text.compare(percent + 1, 2, "25") == 0;
}

// Makes a name fit for one part of a path. A percent sign is written as a code only where it would
// otherwise be read as one, so most names stay as they are: a/b becomes a%2Fb, a%2Fb becomes
// a%252Fb, and 50% remains 50%.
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

// The reverse of to_item_name. A %25 counts as a code only if 2F or 25 follows it, since
// to_item_name writes it nowhere else: a%252Fb gives a%2Fb, but a%25x stays a%25x.
std::string from_item_name(const std::string& item) {
    std::string name;
    for (size_t i = 0; i < item.size(); i++) {
        name += item[i];
        if (item[i] != '%') continue;
        if (item.compare(i + 1, 2, "2F") == 0) {
            name.back() = '/';
            i += 2;
        } else if (item.compare(i + 1, 2, "25") == 0 && is_code_behind(item, i + 2)) {
            // The percent sign is already in the name, so just its 25 is skipped. The 2F or 25
            // behind it is then copied as plain text and not decoded a second time.
            i += 2;
        }
    }
    return name;
}

// --- What is left for the end ---------------------------------------------------------------------------------------------

void finish_restore(mysql_fd_context_t* context) {
    // The replay ends before the views are made, and the loop comes last. A view can read tables
    // of other databases, so it can't be made as soon as its own database is loaded.
    end_replay(context);
    load_views(context, JOB_FATAL); // by now the job would end well in spite of an error
    CMySqlWrapper& server = context->m_SqlWrapper;
    for (const auto& [name, rest] : context->rest) {
        if (context->is_cancelled()) break;
        // Asks about the cancellation once more, because it can come in the middle of the steps
        // below and not just between two instances.
        auto tell = [&, instance = name.c_str()](JobMessageType type, const char* what, const std::string& error) {
            if (!context->is_cancelled())
                JOB_MESSAGE(context->context, type, "Mysql_Log: %s: %s: %s\n", instance, what, error.c_str());
        };
        // One connection object serves the instances in turn, so it has to take on this one's
        // parameters before any of the calls below.
        set_parameters(server, rest.instance);
        if (rest.has_new_accounts && !server.FoldRoutines())
            tell(JOB_FATAL, "Not all routines are restored", server.getSqlErrorLog());
        // These are the events that conclude_load has collected. They were loaded in a held form,
        // so that none of them runs on data that is still being restored.
        if (!rest.events.empty() && !server.EnableEvents(rest.events))
            tell(JOB_FATAL, "Events are still switched off", server.getSqlErrorLog());
        if (!rest.has_new_accounts) continue;
        // The accounts were loaded as rows of tables, and a running server goes on with those that
        // it has in memory until it is told to read them again.
        if (!server.FlushPrivileges())
            tell(JOB_WARNING, "The restored accounts count only when the server has started again",
                 server.getSqlErrorLog());
        // Has to come after the flush: before it the server would still judge the login by the old
        // accounts.
        if (std::string error; !checkInstance(rest.instance, error))
            tell(
                JOB_WARNING,
                "With its restored accounts the server doesn't take the login that it is registered with, which has to "
                "be changed before the next backup",
                error);
    }
    // Also reached after a cancellation, so a second call finds nothing left to do.
    context->rest.clear();
}

// --- The pipe -----------------------------------------------------------------------------------------------------------

// What a dump of its own begins with; those of a whole instance have it already.
std::string DumpPipe::preface(mysql_fd_context_t* context) const {
    if (context->instance_dump) return context->instance_dump->preface(item_.database);
    std::map<std::string, std::string> sets;
    // The dump of a single table has no preface. Neither has a database whose character sets the
    // server doesn't give, so the lookup below always finds its entry.
    if (!item_.table.empty() || !context->m_SqlWrapper.GetCharacterSets(sets) || !sets.count(item_.database)) return "";
    std::set<std::string> tables;
    context->m_SqlWrapper.GetTableNames(item_.database, tables); // if not, a restore notices it later
    return sets[item_.database] + describe_twins(item_.database, tables, context->dump_options);
}

// A dump of its own sees one moment, and is in nobody's way where the tables know transactions. Its options may ask for more.
static void choose_lock(mysql_fd_context_t* context, const DumpPipe::Item& item, std::vector<std::string>& options) {
    std::vector<std::string> names;
    if (!context->m_SqlWrapper.GetTablesWithoutTransactions(item.database, names)) return; // the tool will say why
    // For a single table the list shrinks to that table or to nothing, so other tables of the
    // database don't cause a lock.
    if (!item.table.empty()) std::erase_if(names, [&](const std::string& name) { return name != item.table; });
    // Beside the dump of an instance only what never changes has one of its own.
    const bool needs_lock = !names.empty() && !context->instance_dump;
    std::vector<std::string> views; // that would have to be locked, too
    if (needs_lock && item.table.empty()) context->m_SqlWrapper.GetViewsWithoutOwner(item.database, views);
    // Views that the dump leaves out needn't be locked. The broken ones are among them, because
    // start_dump has added their options before.
    std::erase_if(views, [&](const std::string& view) { return is_ignored(options, item.database + "." + view); });
    // A choice made in the item's options stands. Otherwise a database with nothing but
    // transactional tables gets one transaction. With a table that lacks them nothing is added,
    // and the tool locks the tables as it does by default, unless a view without an owner would
    // have to be locked with them: then it is one transaction again.
    if (!has_option(options, {"single-transaction", "lock-tables", "lock-all-tables"}, "lx") &&
        (!needs_lock || !views.empty()))
        options.insert(options.begin(), "--single-transaction");
    if (!needs_lock) return;
    JOB_MESSAGE(context->context, JOB_INFO,
                has_option(options, {"single-transaction"})
                    ? "Mysql_Log: Tables of %s without transactions, such as %s, may be saved as they are a "
                      "little later than the others.\n"
                    : "Mysql_Log: Writes to %s wait until it is dumped: it has tables without transactions, such "
                      "as %s.\n",
                item.database.c_str(), names[0].c_str());
}

// Whether the item, a database or DATABASE/TABLE, isn't that of an earlier dump, for a server that takes both names for one.
static bool is_free(mysql_fd_context_t* context, const std::string& item, std::string& error) {
    // The key holds the name in lower case and the value its first spelling, which try_emplace
    // never replaces. After Shop, a dump of shop finds Shop here and differs from it, while a
    // second dump of Shop finds itself and is free.
    const std::string& first = context->loaded.try_emplace({context->strInsName, lower_case(item)}, item).first->second;
    int rule = 0;
    // Rule 0 means that the server tells upper and lower case apart. If the rule can't be asked
    // for, the item counts as free.
    if (first == item || !context->m_SqlWrapper.GetCaseRule(rule) || rule == 0) return true;
    // Logs tell two databases apart, too: where both are known, none is replayed.
    auto& databases = context->restored_instance().databases;
    if (auto reached = databases.find(first); reached != databases.end()) databases[item] = reached->second;
    context->keep_restored();
    error = item + " is not restored: this server takes it for " + first +
            ", which was restored before. Restore it by itself, under another name: pluginoptions=\"mysql:F&NAME\".";
    return false;
}

// Sets back what an earlier use may have left, then goes one of two ways: any job that isn't a
// backup is taken for a load. The empty head_ matters, for write knows the first piece by it.
bRC DumpPipe::open(mysql_fd_context_t* context, io_pkt* io, const Item& item) {
    if (bRC result = check_open(context, io); result != bRC_OK) return result;
    if (context->job_type == NO_JOB) return fail_io(context, io, EPERM, "Database Node Invalid job type specified!");
    item_ = item;
    head_.clear();
    preface_.clear();
    failed_ = ended_ = false;
    return context->job_type == BACKUP_JOB ? start_dump(context, io) : start_load(context, io);
}

static void tell_command(mysql_fd_context_t* context, const std::string& text) {
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Begin to Execute cmd = [%s].\n", text.c_str());
    PLUGIN_LOG(PL_DEBUG, "Begin to Execute cmd = [%s].", text.c_str());
}

// When the dump of the whole instance has this database, no tool is started and read_some takes
// the bytes from there. A made-up database has neither source, so its first read gives 0 bytes.
bRC DumpPipe::start_dump(mysql_fd_context_t* context, io_pkt* io) {
    is_part_ = context->instance_dump && context->instance_dump->has(item_.database);
    if (is_part_ || is_made_up(item_.database)) return bRC_OK; // of the latter nothing is saved
    ToolCommand::Values values{item_.database, item_.table, context->options_for(item_.database), {}};
    preface_ = preface(context);
    std::map<std::string, std::string> broken_views;
    if (item_.table.empty())
        context->m_SqlWrapper.GetBrokenViews(item_.database, broken_views); // if not, the tool fails
    // The tool would stop at a view that can't be resolved. For a broken view v of shop this adds
    // --ignore-table=shop.v.
    for (const auto& [view, query] : broken_views)
        values.dump_options.push_back("--ignore-table=" + item_.database + "." + view);
    tell_broken_views(context, item_.database, broken_views);
    // Comes after the broken views are added, since it looks in these options for the views that
    // are left out.
    choose_lock(context, item_, values.dump_options);

    command_ = std::make_unique<ToolCommand>(item_.table.empty() ? szDumpCmd_Database_NoPwd : szDumpCmd_Table_NoPwd,
                                             context->sConf_Item, values);
    tell_command(context, command_->text());
    tool_ = context->new_tool();
    // Held from before the start of the tool until its first bytes have come, when read_some lets
    // go of it.
    login_ = std::make_unique<LoginLimit>(context->sConf_Item, LoginLimit::DUMP);
    if (command_->is_ready() && tool_->start(command_->pipeline(), Tool::READ, "", large_writes())) return bRC_OK;
    // Taken at once, because the resets below can change errno.
    int error = errno;
    login_.reset();
    tool_.reset();
    return fail_io(context, io, error, "Execute cmd = [" + command_->text() + "] failed. " + strerror(error));
}

bRC DumpPipe::start_load(mysql_fd_context_t* context, io_pkt* io) {
    end_replay(context);
    int64_t now = 0;
    std::string error;
    // A copy under a new name leaves the records of restored databases alone: no log is replayed
    // into it. It needs the case rule instead, for find_other_table and for its views.
    if (!context->strNewDBName.empty()) {
        context->m_SqlWrapper.GetCaseRule(case_rule_); // if not, the load will say so
    } else {
        // Both parts are encoded, so the slash between them can't be mistaken for one in a name:
        // table c of database a/b is a%2Fb/c.
        if (!item_.table.empty() &&
            !is_free(context, to_item_name(item_.database) + "/" + to_item_name(item_.table), error))
            return fail_io(context, io, EEXIST, error);
        // Asked for a single table, too: a table of shop would otherwise end up in the database
        // that was restored as Shop.
        if (!is_free(context, item_.database, error)) return fail_io(context, io, EEXIST, error);
        context->m_SqlWrapper.GetTime(now); // if not, the load will say so
        RestoredInstance& restored = context->restored_instance();
        const std::string job = get_job_text(context->context, bVarJobName);
        if (restored.job != job) restored = {job, {}, now}; // what earlier jobs have loaded may have changed since
        // The old position goes before the load begins, and conclude_load sets the new one after
        // it. If the load breaks off in between, the database has none, and no log is replayed on
        // a half-loaded state. This has to be stored before anything changes, hence the failure
        // below.
        restored.databases.erase(item_.database);
        if (!context->keep_restored())
            return fail_io(context, io, errno, "The state of the restored databases can't be kept.");
    }
    // Those of a copy would do everything twice, perhaps to the databases that the original ones are for.
    bool has_long_times = false;
    context->m_SqlWrapper.HasLongTimes(has_long_times); // if not, the load will say so
    // From here on text_ marks the pipe as one that loads: write refuses to work without it, and
    // close takes the way of a load. Events of a copy are disabled for good, while those of an
    // original are held until finish_restore.
    text_ = std::make_unique<DumpText>(context->strNewDBName.empty() ? HELD_EVENT : "DISABLE",
                                       item_.table.empty() ? item_.source : "", has_long_times);
    return bRC_OK;
}

// Only now is anything made on the server: a dump that is refused by how it begins leaves nothing there.
bool DumpPipe::begin_load(mysql_fd_context_t* context) {
    const bool is_new = !context->strNewDBName.empty();
    if (is_new)
        JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Create new database, new DBName = %s.\n",
                    item_.database.c_str());
    // A failure is no more than a warning, because the database may be there already. If it really
    // is missing, the loader fails on its own.
    if (!context->m_SqlWrapper.CreateDatabase(item_.database)) // the client will say so, too, unless it is there
        JOB_MESSAGE(context->context, JOB_WARNING, "Mysql_Log :Create %sdatabase failed. Error=%s.!\n",
                    is_new ? "new " : "", context->m_SqlWrapper.getSqlErrorLog().c_str());
    else if (is_new)
        JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log :Create new database success!\n");
    // Set before anything here can return false, so the callers can ask loader_ for the error even
    // when the start has failed.
    loader_ = std::make_unique<Loader>(context, context->sConf_Item, item_.database);
    tell_command(context, loader_->command());
    return loader_->start();
}

// Waits for the dump tool. False when it wasn't content.
bool DumpPipe::finish(mysql_fd_context_t* context, std::string& error) {
    // Marks the dump as ended whatever the result is, so that later reads give 0 bytes and close
    // doesn't stop a tool that is already gone.
    int result = tool_->finish();
    login_.reset();
    ended_ = true;
    // Accepted just for a whole database, where the other tables are still worth having. For a
    // single table the same error means that nothing was saved, so it remains a failure.
    if (result != 0 && item_.table.empty() && is_only_of_changed_tables(tool_->all_errors())) {
        JOB_MESSAGE(context->context, JOB_WARNING,
                    "Mysql_Log: Tables of %s were changed while it was dumped, and their rows are missing: %s\n",
                    item_.database.c_str(), tool_->errors().c_str());
        return true;
    }
    if (result != 0)
        error = "The tool for " + name() + " ended with " + std::to_string(result) + ": " + tool_->errors();
    return result == 0;
}

std::string DumpPipe::name() const {
    return item_.database + (item_.table.empty() ? "" : "." + item_.table);
}

// The next bytes, 0 behind the last one, -1 after a failure.
ssize_t DumpPipe::read_some(mysql_fd_context_t* context, char* buffer, size_t size, std::string& error) {
    if (is_part_) return context->instance_dump->read(item_.database, buffer, size, error);
    if (login_) { // the tool's first words: by now it sees the moment that it saves
        // Waits until the tool writes something. Those bytes are put behind the preface rather
        // than returned directly, because the preface has to come first.
        const ssize_t count = tool_->read(buffer, size);
        login_.reset();
        // The time is asked for after the first bytes, so it is never earlier than the state that
        // the dump shows. An error of some seconds thus makes a restore to a point in time refuse
        // the dump rather than take one that is too young. Its line goes before everything else,
        // where find_obstacle looks for it.
        if (int64_t now = 0; !context->instance_dump && context->m_SqlWrapper.GetTime(now))
            preface_.insert(0, MOMENT + std::to_string(now) + "\n");
        // An end or a failure adds nothing here and is left for the next read of the tool to
        // report.
        preface_.append(buffer, static_cast<size_t>(std::max<ssize_t>(count, 0)));
    }
    // Goes out in pieces if the buffer is small: 100 bytes into a buffer of 64 make one read of 64
    // and one of 36.
    if (!preface_.empty()) {
        size = std::min(size, preface_.size());
        memcpy(buffer, preface_.data(), size);
        preface_.erase(0, size);
        return static_cast<ssize_t>(size);
    }
    ssize_t count = tool_->read(buffer, size);
    if (count < 0)
        error = std::string(item_.table.empty() ? "Database" : "Table") + "_Pipe read error: ERR=" + strerror(errno);
    return count;
}

// Fills the buffer: one read becomes one record, and the tool writes a few KB at a time.
bRC DumpPipe::read(mysql_fd_context_t* context, io_pkt* io) {
    io->status = 0;
    io->io_errno = 0;
    // Covers a made-up database, for which nothing was started, and reads after the end.
    if ((!tool_ && !is_part_) || ended_) return bRC_OK;
    auto size = static_cast<size_t>(io->count);
    size_t filled = 0;
    std::string error;
    while (filled < size) {
        ssize_t count = read_some(context, io->buf + filled, size - filled, error);
        if (count < 0) {
            failed_ = true;
            return fail_io(context, io, EIO, error);
        }
        if (count == 0) break;
        filled += static_cast<size_t>(count);
    }
    // The end is dealt with in a read that gets nothing at all, so the last bytes go out before
    // the tool's result is known. A dump of 150 KB read by 64 KB gives 64, 64, 22 and then 0, and
    // it is this fourth read that fails if the tool did.
    if (filled == 0 && is_part_) ended_ = true;
    if (filled == 0 && !is_part_ && !finish(context, error)) return fail_io(context, io, EIO, error);
    io->status = static_cast<int32_t>(filled);
    return bRC_OK;
}

// Gathers the beginning over several writes and no more than HEAD_SIZE: of pieces of 5000 bytes
// the first is kept whole, the second with 3192, the third not at all. conclude_load needs it when
// the pieces are long gone.
void DumpPipe::keep_head(const io_pkt* io) {
    if (head_.size() < HEAD_SIZE)
        head_.append(io->buf, std::min(static_cast<size_t>(io->count), HEAD_SIZE - head_.size()));
}

// With failed_ set, further writes are turned away and close stays silent, so the reason is told
// once. The loader is dropped without its finish, which would take the part for the whole.
bRC DumpPipe::refuse(mysql_fd_context_t* context, io_pkt* io, const std::string& why) {
    failed_ = true;
    loader_.reset();
    return fail_io(context, io, EINVAL, why);
}

// What speaks against the dump by how it begins: nothing has been changed yet.
std::string DumpPipe::find_obstacle(mysql_fd_context_t* context, std::string_view head) {
    // The first piece can be larger than the head. Without the cut, a row of some table that
    // contains one of the marks could be taken for the dump's own line.
    head = head.substr(0, HEAD_SIZE);
    const size_t moment = head.find(MOMENT), twins = head.find(TWINS);
    // A dump made in the very second of the wanted time is refused as well. The digits are copied
    // into a string because strtoll needs an end that a view doesn't have.
    if (!context->strResTime.empty() && moment != head.npos &&
        strtoll(std::string(head.substr(moment + strlen(MOMENT), 20)).c_str(), nullptr, 10) >=
            parse_stop_time(context->strResTime))
        return "The dump of " + item_.database + " is younger than " + context->strResTime +
               ": restore an earlier backup.";
    if (twins == head.npos) return "";
    const size_t names = twins + strlen(TWINS);
    return find_lost_table(context, std::string(head.substr(names, head.find('\n', names) - names)));
}

// Why this server can't have both of these tables; empty when it can.
std::string DumpPipe::find_lost_table(mysql_fd_context_t* context, const std::string& twins) {
    // Under rule 0 both tables have their place. A rule that can't be read doesn't stop the
    // restore.
    int rule = 0;
    if (!context->m_SqlWrapper.GetCaseRule(rule) || rule == 0) return "";
    return item_.database + " is not restored: this server would take two of its tables for one: " + twins +
           ". Start it with lower_case_table_names = 0 for that.";
}

// Why the next tables can't go to a copy: one would take the place of another database's. Empty when they can.
std::string DumpPipe::find_other_table(mysql_fd_context_t* context) {
    // Several databases can be copied into one. If a.t has gone to the new database copy, the key
    // copy/t holds a.t, and a later b.t is refused there. Where the server ignores case, the
    // table's name is folded first, so that T and t meet in one key.
    if (context->strNewDBName.empty()) return "";
    for (const std::string& table : text_->replaced()) {
        const std::string name = case_rule_ == 0 ? table : lower_case(table), own = item_.source + "." + table;
        const std::string& first =
            context->loaded.try_emplace({context->strInsName, item_.database + "/" + name}, own).first->second;
        if (first != own)
            return item_.source + " is not restored whole: in " + item_.database + ", " + own +
                   " would take the place of " + first +
                   ". Restore it by itself, under another name: pluginoptions=\"mysql:F&NAME\".";
    }
    return "";
}

bRC DumpPipe::write(mysql_fd_context_t* context, io_pkt* io) {
    if (!text_ || failed_) return fail_io(context, io, EPERM, "There is nothing to load " + item_.database + " into.");
    const std::string_view piece(io->buf, static_cast<size_t>(io->count));
    // An empty head_ means that this is the first piece, so keep_head has to come after this
    // check. The marks are looked for in this piece alone.
    if (std::string why = head_.empty() ? find_obstacle(context, piece) : ""; !why.empty())
        return refuse(context, io, why);
    keep_head(io);
    const bool had_twins = !text_->twins().empty();
    std::string_view text = text_->pass(piece);
    if (!had_twins && !text_->twins().empty()) { // older dumps don't begin with that
        if (std::string why = find_lost_table(context, text_->twins()); !why.empty()) return refuse(context, io, why);
    }
    // Stands between the filter and the loader: the piece that would replace the other table is
    // refused before the server gets it.
    if (std::string why = find_other_table(context); !why.empty()) return refuse(context, io, why);
    // The database and the loader are made with the first piece that has passed all checks above.
    if ((loader_ || begin_load(context)) && loader_->write(text)) {
        // Reports the bytes that were taken in, not those that were sent on: the filter may change
        // the length of the text or hold a part back until finish.
        io->status = io->count;
        io->io_errno = 0;
        return bRC_OK;
    }
    failed_ = true;
    return fail_io(context, io, EPIPE, name() + " is not loaded whole: " + loader_->error());
}

bRC DumpPipe::close(mysql_fd_context_t* context, io_pkt* io) {
    io->status = 0;
    io->io_errno = 0;
    if (text_) {
        bRC result = failed_ ? bRC_OK : end_load(context, io); // a failure has been told
        loader_.reset();
        text_.reset();
        return result;
    }
    // Still running means that the reader has given up before the end, so the tool is stopped and
    // not waited for.
    if (tool_ && !ended_) tool_->stop(); // it may wait for a lock
    tool_.reset();
    login_.reset();
    // Goes after the tool, because the command owns the password file that the tool needs while it
    // runs.
    command_.reset();
    return bRC_OK;
}

// What the server has refused costs no more than that: the logs go on from here.
bRC DumpPipe::end_load(mysql_fd_context_t* context, io_pkt* io) {
    if (!context->is_item_whole || is_job_stopped(context->context)) {
        loader_.reset(); // at its end it would take what it has for all
        return fail_io(context, io, EIO, item_.database + " is not loaded whole.");
    }
    std::string error;
    // A dump without a single byte hasn't begun its load yet, so that happens here and the
    // database is made all the same. The filter's finish gives out what it has held back, which
    // must reach the loader before that one's own finish.
    if ((!loader_ && !begin_load(context)) || !loader_->write(text_->finish()) || !loader_->finish())
        return fail_io(context, io, EIO, name() + " is not loaded whole: " + loader_->error());
    // Comes before the refusals are looked at, so the position is kept even if the server has
    // refused single statements. The item is still reported as failed below.
    if (!conclude_load(context, error)) return fail_io(context, io, EIO, error);
    const Refusals refusals = loader_->take_refusals();
    return refusals.empty()
               ? bRC_OK
               : fail_io(context, io, EIO, name() + " is restored but for what the server refuses, " + refusals.text());
}

bool DumpPipe::conclude_load(mysql_fd_context_t* context, std::string& error) {
    auto& rest = context->rest_of_instance();
    // Noted for single tables and copies as well, and made by finish_restore when the other
    // databases are there.
    for (View& view : text_->views(item_.database, head_, item_.source, case_rule_ != 0))
        rest.views.push_back(std::move(view));
    // The rest is for a whole database under its own name. One table doesn't bring the database to
    // the position of the dump, and a copy must neither run events nor follow the logs.
    if (!item_.table.empty() || !context->strNewDBName.empty()) return true;
    for (const auto& [database, name] : text_->held_events()) rest.events.emplace(item_.database, name);
    // Once set it stays set, whichever databases of the instance come after mysql.
    rest.has_new_accounts = rest.has_new_accounts || item_.database == "mysql";
    // Set in advance for the last line, and without meaning when the result is true.
    error = "The state of the restored databases can't be kept.";
    std::optional<LogPosition> position = find_position(head_);
    // Without a position the load is still good, but the database keeps no entry, as start_load
    // has removed the old one.
    if (!position) return true;
    context->restored_instance().databases[item_.database] = *position;
    return context->keep_restored();
}

// --- A database ---------------------------------------------------------------------------------------------------------

database_node_t::database_node_t(const char* name, mysql_node_t* parent)
    : mysql_node_t(name, DATABASE_NODE, parent), database_(from_item_name(name)) {
    PLUGIN_LOG(PL_DEBUG, "database_node_t. name=%s.", name);
}

bRC database_node_t::startBackupFile(mysql_fd_context_t* context, save_pkt* sp) {
    // State 0 is the first call, 1 means that a single table is being saved, and 2 that it is done
    // and the database follows as a folder. A whole database is one data item and stays in state
    // 0.
    trace_state(context, "startBackupFile_Database_Node", state);
    if (state == 2) return save_folder(sp);
    if (state != 0) return bRC_Error;
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Begin to backup database. DBName = [%s].\n", database_.c_str());
    if (const char* table = name_of_child(context)) {
        JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Backup a table of the database DBName = [%s].\n",
                    database_.c_str());
        table_node = std::make_unique<table_node_t>(table, this);
        context->current_node = table_node.get();
        state = 1;
        return bRC_OK;
    }
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Backup all tables of the database DBName = [%s].\n",
                database_.c_str());
    // Sends the data calls below to the pipe. Where it isn't set, the item is a folder and they
    // answer without data.
    m_bSelectAllTables = true;
    full_path.pop_back(); // it is no folder
    return save_data_item(sp, full_path);
}

bRC database_node_t::endBackupFile(mysql_fd_context_t* context) {
    trace_state(context, "endBackupFile_Database_Node", state);
    if (state == 1) {
        // bRC_More asks for another startBackupFile, which finds state 2 and saves the folder
        // behind its table.
        state = 2;
        table_node.reset();
        return bRC_More;
    }
    if (state != 0 && state != 2) return fail_state(context, this, "Database Node");
    context->current_node = parent;
    return bRC_OK;
}

// Whether the restore's rule keeps what the server has of that name. Nobody can say which of its rows are newer.
bool database_node_t::is_kept(mysql_fd_context_t* context, const std::string& table) {
    if (!context->keeps_existing) return false;
    const std::string& target = context->strNewDBName.empty() ? database_ : context->strNewDBName;
    // Starts as there, so an answer that can't be had protects what the server may have: the item
    // is skipped and the server's error is told.
    bool is_there = true;
    const bool is_known = context->m_SqlWrapper.IsThere(target, table, is_there);
    if (is_known && !is_there) return false;
    JOB_MESSAGE(context->context, JOB_ERROR, "Mysql_Log: %s%s%s is not restored: %s\n", target.c_str(),
                table.empty() ? "" : ".", table.c_str(),
                is_known ? "it is there, and only replace=always sets it back."
                         : context->m_SqlWrapper.getSqlErrorLog().c_str());
    return true;
}

bRC database_node_t::createFile(mysql_fd_context_t* context, restore_pkt* rp) {
    trace_state(context, "createFile_Database_Node", state);
    if (state == FAILED) return bRC_Error;
    const char* table = name_of_child(context);
    // Folders aren't asked about, since they bring no data. The check stands before the table's
    // node is made, so a skipped table leaves current_node as it is.
    if ((table || !S_ISDIR(rp->statp.st_mode)) && !is_made_up(database_) &&
        is_kept(context, table ? from_item_name(table) : "")) {
        rp->create_status = CREATE_SKIP;
        return bRC_OK;
    }
    if (table) {
        table_node = std::make_unique<table_node_t>(table, this);
        // The status isn't set here: that is done by the table's own createFile.
        context->current_node = table_node.get();
        return bRC_OK;
    }
    if (S_ISDIR(rp->statp.st_mode)) {
        rp->create_status = CREATE_DONE;
    } else if (is_made_up(database_)) {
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
    const bool renamed = context->job_type == RESTORE_JOB && !context->strNewDBName.empty();
    // The last value is the name at the time of the backup, which a copy needs to tell its source
    // from its target.
    return pipe_.open(context, io, {renamed ? context->strNewDBName : database_, "", database_});
}

bRC database_node_t::pluginIoRead(mysql_fd_context_t* context, io_pkt* io) {
    return m_bSelectAllTables ? pipe_.read(context, io) : answer_io(io, 0, 0);
}

bRC database_node_t::pluginIoWrite(mysql_fd_context_t* context, io_pkt* io) {
    return m_bSelectAllTables ? pipe_.write(context, io) : answer_io(io, -1, EPERM);
}

bRC database_node_t::pluginIoClose(mysql_fd_context_t* context, io_pkt* io) {
    if (!m_bSelectAllTables) return answer_io(io, 0, 0);
    const char* name = database_.c_str();
    // Asked before the close, which lets go of the tool.
    const bool has_tool = pipe_.has_tool(); // which may take its time for the last of what it loads
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: End backup database. DBName = [%s].\n", name);
    bRC result = pipe_.close(context, io);
    if (has_tool)
        JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: End backup database. pclose DBName = [%s].\n", name);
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
    // Gives control back to the database's node, whose endBackupFile then moves on to the folder.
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
    // The name of the node is the encoded one from the path, while the tool and the server need
    // the real one.
    return pipe_.open(context, io, {renamed ? context->strNewDBName : database_, from_item_name(name), database_});
}

bRC table_node_t::pluginIoClose(mysql_fd_context_t* context, io_pkt* io) {
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: End backup table. TableName = [%s].\n", name.c_str());
    return pipe_.close(context, io);
}
