// Has the server run the events that log_filter.cc leaves.
#include "plugins/mysql/log_replay.h"

#include <cerrno>
#include <cstring>
#include <optional>

#include "plugins/mysql/loader.h"
#include "plugins/mysql/log_filter.h"
#include "plugins/mysql/log_state.h"
#include "plugins/mysql/views.h"

// Streams the restored logs of an instance, one after another, through a filter into a client
// session that stays open between them. replay_log() is called once for each log. It has
// begin_replay() start the client, ask the server about its databases and build the filter, and
// then lets Replay::run() move the data. Two members of the context carry the state between calls:
// `replay` holds the open session, and `no_replay` names the instances whose further logs are
// passed over. The positions reached go back into the context after a log that has run to its end,
// and end_replay() gives the warnings and drops the session.
time_t parse_stop_time(const std::string& text) {
    for (const char* form : {"%Y-%m-%d %H:%M:%S", "%Y-%m-%d"}) {
        // Fresh for each form, so that nothing of a failed attempt remains. With the day alone the
        // clock fields stay zero: "2024-02-29" means midnight.
        tm time = {};
        // Has mktime() find out by itself whether daylight saving time held at that moment.
        time.tm_isdst = -1;
        const char* end = strptime(text.c_str(), form, &time);
        // The whole text has to be used up. "2024-02-29 13h" fails with the first form and leaves
        // " 13h" with the second, so it gives -1.
        if (end && !*end) return mktime(&time);
    }
    return -1;
}

// The logs of one instance go to one client, since a temporary table lives as long as its session. It also stays logged in
// when they change the login's password.
class Replay {
public:
    explicit Replay(mysql_fd_context_t* context)
        : instance(context->strInsName), loader(context, context->sConf_Item), context_(context) {}
    bool run(const std::string& path, const std::string& log, std::string& error);

    // A copy, since the context's strInsName changes with the item being restored: replay_log()
    // compares the two to see that another instance has begun.
    const std::string instance;
    Loader loader;
    // Empty until begin_replay() has asked the server what the filter must know. run() uses it
    // without a check, so it may be called only after that.
    std::optional<LogFilter> filter; // of which run() takes what passes

private:
    mysql_fd_context_t* const context_;
};

// The filter reads the file and hands what passes to the reader tool, whose output goes to the
// client that `loader` keeps. The reader is started anew for each log, while the client stays. On
// failure the client is stopped, so this object can't take another log.
bool Replay::run(const std::string& path, const std::string& log, std::string& error) {
    const ToolCommand command(szMyqlCmd_Res_Binlog_NoPwd, context_->sConf_Item);
    JOB_MESSAGE(context_->context, JOB_INFO, "Mysql_Log: Rollback bin logs Cmd = [%s | %s].\n", command.text().c_str(),
                loader.command().c_str());
    auto reader = context_->new_tool();
    if (!reader->start(command.pipeline(), Tool::WRITE, "", {}, loader.descriptor())) {
        error = strerror(errno);
        return false;
    }
    // Before each piece the loader is asked for room, and a false answer is passed on to the
    // filter like a failed write.
    bool written = filter->run(
        path, log, [&](const char* data, size_t size) { return loader.has_room() && reader->write_all(data, size); });
    if (!filter->error().empty()) reader->stop(); // it must not take the rest for all
    // Called after a failed write, too: the reader's result and its errors() are needed for the
    // message below.
    const int result = reader->finish();
    // The order matters: the reader must have ended well before ROLLBACK is written, or its last
    // statements could come behind it. ROLLBACK drops a transaction that the log leaves open,
    // which would otherwise run on into the next log of the same session.
    if (written && result == 0 && loader.write("\nROLLBACK;\n") && loader.wait()) return true;
    loader.stop(); // it must not take half a statement for all
    // An error of the filter goes first, since the tools' complaints may only follow from it.
    error = filter->error();
    if (error.empty()) error = "the tools ended: " + reader->errors() + loader.error();
    return false;
}

// --- A log --------------------------------------------------------------------------------------------------------------

namespace {

// The names come in the order of the set: b and a give "a, b", and an empty set gives "".
std::string join(const std::set<std::string>& names) {
    std::string text;
    for (const std::string& name : names) text += (text.empty() ? "" : ", ") + name;
    return text;
}

// A log between this one and what the databases have reached would leave a hole.
bool follows(const RestoredInstance& restored, const std::string& log, std::string& error) {
    // Example: a database that has reached bin.000005 refuses bin.000007, since 5 < 7, but accepts
    // bin.000005 and bin.000004. Without databases there is nothing to compare, and every log is
    // accepted.
    for (const auto& [name, position] : restored.databases) {
        // At END the log named is finished and the next one isn't known, so its number can't show
        // a hole.
        if (position.offset == LogPosition::END || log_number(position.log) >= log_number(log)) continue;
        error = name + " has to go on in " + position.log + ", which was not restored before this log.";
        return false;
    }
    return true;
}

// Triggers and functions of restored databases that change others. Each database is asked for alone: one of the others may
// have locked tables.
bool find_strays(CMySqlWrapper& server, const RestoredInstance& restored, ReplayTarget& target) {
    for (const auto& [database, position] : restored.databases) {
        // Both queries give the same three columns, so that one loop can read them: the schema,
        // the table or function, and the text to search.
        for (const char* statement :
             {"select trigger_schema, event_object_table, action_statement from information_schema.triggers "
              "where event_object_schema = ",
              "select routine_schema, routine_name, routine_definition from information_schema.routines "
              "where routine_type = 'FUNCTION' and routine_schema = "}) {
            if (!server.runCompleteQuery(statement + server.quote(database))) return false;
            for (const auto& row : server.getResult()) {
                // Where case counts, `Shop` and `shop` are two databases: rows that a looser
                // comparison of the server brings along are passed over.
                if (target.fold(row[0]) != database) continue;
                for (const std::string& name : find_changes_within(row[2], database)) {
                    // A change counts as a stray when its target is neither restored nor made up.
                    // The entry is found by the trigger's table or by the function's own name; if
                    // one changes several such databases, the last one found stays.
                    const std::string changed = target.fold(name);
                    if (!restored.databases.count(changed) && !is_made_up(changed))
                        target.strays[{database, target.fold(row[1])}] = changed;
                }
            }
        }
    }
    return true;
}

// Collects the tables that were there before the restore began, which the dumps therefore haven't
// made anew. Both times are the server's, so a different clock on this host does no harm. Views
// have no creation time, and the comparison leaves them out.
bool find_older(CMySqlWrapper& server, const RestoredInstance& restored, ReplayTarget& target) {
    for (const auto& [database, position] : restored.databases) {
        if (!server.runCompleteQuery(
                "select table_name from information_schema.tables where table_schema = " + server.quote(database) +
                " and unix_timestamp(create_time) < " + std::to_string(restored.since)))
            return false;
        for (const auto& row : server.getResult()) target.older.emplace(database, target.fold(row[0]));
    }
    return true;
}

// Each database is asked for alone, as above.
bool find_history(CMySqlWrapper& server, const RestoredInstance& restored, ReplayTarget& target) {
    // Then `with_history` stays empty, and the server is spared the queries.
    if (!target.has_long_times) return true;
    // Without a restored dump the logs go to all databases, so all are asked for; otherwise the
    // list is emptied and filled with the restored ones.
    std::set<std::string> databases(target.databases.begin(), target.databases.end());
    if (restored.is_known()) databases.clear();
    for (const auto& [database, position] : restored.databases) databases.insert(database);
    for (const std::string& database : databases) {
        if (!server.runCompleteQuery("select table_name from information_schema.tables where table_schema = " +
                                     server.quote(database) + " and table_type = 'SYSTEM VERSIONED'"))
            return false;
        for (const auto& row : server.getResult()) target.with_history.emplace(database, target.fold(row[0]));
    }
    return true;
}

// Dumps and logs have the names of the server that was saved; this one may write them in small letters.
void fold_names(RestoredInstance& restored, ReplayTarget& target) {
    for (std::string& name : target.databases) name = target.fold(name);
    std::map<std::string, LogPosition> databases;
    // If two names fold to one, emplace() keeps the first: `Shop` and `shop` leave a single entry.
    // begin_replay() notices that by the smaller count.
    for (const auto& [name, position] : restored.databases) databases.emplace(target.fold(name), position);
    restored.databases = std::move(databases);
}

// Fills `target` from the server and folds the names in `restored`. The lists of databases and the
// case rule are needed first, since the later queries and lookups use folded names.
bool look_at_server(CMySqlWrapper& server, RestoredInstance& restored, ReplayTarget& target) {
    int rule = 0;
    if (!server.GetAllDatabases(target.databases) || !server.GetCaseRule(rule) ||
        !server.HasLongTimes(target.has_long_times) || !server.openConnection())
        return false;
    // To be set before the first call of fold(), which is in fold_names(). Any rule but 0 means
    // that case doesn't count.
    target.folds_case = rule != 0;
    fold_names(restored, target);
    // The result is kept rather than returned at once, so that the connection is closed after a
    // failure, too. Strays and older tables matter only when some databases are restored and
    // others aren't.
    const bool done =
        find_history(server, restored, target) &&
        (!restored.is_known() || (find_strays(server, restored, target) && find_older(server, restored, target)));
    server.destroyConnection();
    return done;
}

bool begin_replay(mysql_fd_context_t* context, std::string& error) {
    load_views(context, JOB_ERROR); // the log may change them
    // A copy: folding its names leaves the context's own untouched until replay_log() writes back
    // what was reached.
    RestoredInstance restored = context->restored_instance();
    // Where existing databases are to be kept, logs may only go on from dumps that this very job
    // has loaded.
    if (context->keeps_existing && restored.job != get_job_text(context->context, bVarJobName)) {
        error = "It would change databases that are there: only replace=always does that.";
        return false;
    }
    // Taken before look_at_server() folds the names, for the comparison below.
    const size_t count = restored.databases.size();
    ReplayTarget target;
    // Reaches the context only at the end. If a step before fails, context->replay stays empty,
    // and end_replay() has nothing to do.
    auto replay = std::make_shared<Replay>(context);
    // The client has to log in before the privileges are flushed below: a restored "mysql"
    // database may hold another password for this login.
    if (!replay->loader.start()) {
        error = replay->loader.error();
        return false;
    }
    // The accounts and routines of the dump count from here on, since the log may change or call them. Who is logged in by now
    // stays so.
    CMySqlWrapper& server = context->m_SqlWrapper;
    // The steps run in this order, and the first failure ends them. Flushing is needed only when
    // the dumps have replaced the server's own "mysql" database.
    if (!server.keepConnection() ||
        (restored.databases.count("mysql") && !(server.FoldRoutines() && server.FlushPrivileges())) ||
        !look_at_server(server, restored, target)) {
        error = server.getSqlErrorLog();
        return false;
    }
    if (restored.databases.size() != count) {
        error = "Restored databases have names that differ only in the case of their letters: here they are one.";
        return false;
    }
    if (!restored.is_known()) {
        JOB_MESSAGE(context->context, JOB_WARNING,
                    "Mysql_Log: No dump of %s was restored here: all logs are replayed, for every database.\n",
                    context->strInsName.c_str());
    }
    // The answers are kept inside the function object, so a zone is asked for once in a replay.
    // `server` belongs to the context, which also holds the filter that calls this.
    target.knows_zone = [&server, known = std::map<std::string, bool>()](const std::string& zone) mutable {
        // True is entered first and stays unless KnowsZone() writes another answer.
        const auto [answer, is_new] = known.try_emplace(zone, true);
        if (is_new) server.KnowsZone(zone, answer->second); // if not, the replay will say why
        return answer->second;
    };
    time_t stop = context->strResTime.empty() ? 0 : parse_stop_time(context->strResTime);
    // Only now are the names in `restored` and `target` folded and the lists complete.
    replay->filter.emplace(restored, target, stop);
    context->replay = std::move(replay);
    return true;
}

void tell_names(mysql_fd_context_t* context, const std::set<std::string>& names, const char* message) {
    if (!names.empty())
        JOB_MESSAGE(context->context, JOB_WARNING, "Mysql_Log: %s: %s.\n", message, join(names).c_str());
}

} // namespace

// May be called at any time and more than once: without an open replay it does nothing. An open
// one always has its filter, since begin_replay() stores it only when that is made.
void end_replay(mysql_fd_context_t* context) {
    if (!context->replay) return;
    const LogFilter& filter = *context->replay->filter;
    tell_names(context, filter.left_out(),
               "The logs go to the databases that the last restore of dumps has brought. Changes are left out of");
    tell_names(context, filter.read_as_they_are(),
               "Statements have read databases that were not restored, and may have found other data there than then");
    if (filter.is_between()) {
        JOB_MESSAGE(context->context, JOB_WARNING,
                    "Mysql_Log: The dumps are of different moments, and statements from between have run again: rows "
                    "that went from one database to another may be missing or double.\n");
    }
    // Last, since `filter` above is part of what is dropped here.
    context->replay.reset();
}

bool replay_log(mysql_fd_context_t* context, const std::string& path, const std::string& log, std::string& error) {
    const std::string& instance = context->strInsName;
    // A log passed over counts as done. The failure was told with the log that caused it, and a
    // stop time that was reached is no failure.
    if (auto ended = context->no_replay.find(instance); ended != context->no_replay.end()) {
        JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: %s is not replayed: %s\n", log.c_str(),
                    ended->second.c_str());
        return true;
    }
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Automatic rollback mysql bin log. LogFile = [%s].\n",
                log.c_str());
    Refusals refusals;
    // The common way out of a failure: it closes the session, bars later logs of this instance and
    // completes the message. `refusals` is captured by reference, so what was collected by then is
    // named, too.
    auto failed = [&] {
        end_replay(context);
        if (!refusals.empty()) error += "\nMissing before that: " + refusals.text();
        context->no_replay[instance] = "the replay of " + log + " failed.";
        error = "Rollback mysql bin logs failed. " + log + ": " + error;
        return false;
    };
    // A session serves one instance: that of the last one ends before another begins.
    if (context->replay && context->replay->instance != instance) end_replay(context);
    if (!context->replay && !begin_replay(context, error)) return failed();
    Replay& replay = *context->replay;
    const LogFilter& filter = *replay.filter;
    if (!follows(filter.reached(), log, error)) return failed();
    const bool done = replay.run(path, log, error);
    // Taken before the result is looked at, so that a failure can also name the statements refused
    // before it.
    refusals = replay.filter->take_refusals();
    refusals.add(replay.loader.take_refusals());
    if (!done) return failed();
    // Reached only after a complete run: after a failure the context keeps the positions from
    // before this log. Without a restored dump there are no positions to keep.
    if (filter.reached().is_known()) context->restored_instance() = filter.reached();
    if (filter.reached().is_known() && !context->keep_restored()) {
        error = "The state of the restored databases can't be kept.";
        return failed();
    }
    context->rest_of_instance().events.insert(filter.held_events().begin(), filter.held_events().end());
    // Later logs are then passed over without an error, while the refusals of this one are still
    // reported below.
    if (filter.is_stopped()) {
        context->no_replay[instance] = "the time to stop at was reached before.";
        end_replay(context);
    }
    // Unlike failed(), this leaves the session open and the instance unbarred: the next log goes
    // on from here, although this call returns false.
    if (!refusals.empty()) {
        error =
            log + " is replayed but for " + refusals.text() + "\nOf transactions with one of these the rest is there.";
        return false;
    }
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Rollback mysql bin logs success.\n");
    return true;
}
