// Has the server run the events that log_filter.cc leaves.
#include "plugins/mysql/log_replay.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <optional>
#include <thread>

#include "plugins/mysql/commands.h"
#include "plugins/mysql/log_filter.h"
#include "plugins/mysql/log_state.h"
#include "plugins/mysql/login_limit.h"
#include "plugins/mysql/views.h"

time_t parse_stop_time(const std::string& text) {
    for (const char* form : {"%Y-%m-%d %H:%M:%S", "%Y-%m-%d"}) {
        tm time = {};
        time.tm_isdst = -1;
        const char* end = strptime(text.c_str(), form, &time);
        if (end && !*end) return mktime(&time);
    }
    return -1;
}

// --- The client ---------------------------------------------------------------------------------------------------------

// What the client prints: results of statements, which nobody wants, and a sign behind each log.
class Answers {
public:
    Answers() = default;
    ~Answers() {
        if (thread_.joinable()) thread_.join(); // the client has ended by now
    }
    Answers(const Answers&) = delete;
    Answers& operator=(const Answers&) = delete;

    void read_from(int file) {
        thread_ = std::thread([this, file] { read(file); });
    }

    // Waits for it. False when the client has ended before.
    bool wait_for(const std::string& sign) {
        std::unique_lock guard(mutex_);
        changed_.wait(guard, [&] { return ended_ || last_line_ == sign; });
        return last_line_ == sign;
    }

private:
    void read(int file) {
        std::string line;
        char buffer[4096];
        for (;;) {
            ssize_t count = ::read(file, buffer, sizeof buffer);
            if (count < 0 && errno == EINTR) continue;
            std::lock_guard guard(mutex_);
            if (count <= 0) {
                ended_ = true;
                changed_.notify_all();
                break;
            }
            for (char character : std::string_view(buffer, static_cast<size_t>(count))) {
                if (character != '\n') {
                    if (line.size() < 100) line += character;
                    continue;
                }
                last_line_.swap(line);
                line.clear();
            }
            changed_.notify_all();
        }
        close(file);
    }

    std::thread thread_;
    std::mutex mutex_; // guards these
    std::condition_variable changed_;
    std::string last_line_;
    bool ended_ = false;
};

// The logs of one instance go to one client, since a temporary table lives as long as its session. It also stays logged in
// when they change the login's password.
class Replay {
public:
    explicit Replay(mysql_fd_context_t* context)
        : instance(context->strInsName), context_(context), command_(szMyqlCmd_Res_Binlog_NoPwd, context->sConf_Item) {}
    ~Replay() {
        if (client_) client_->finish(); // before its answers
    }

    bool start(std::string& error); // the client has logged in then
    bool run(const std::string& path, const std::string& log, std::string& error);

    const std::string instance;
    std::optional<LogFilter> filter; // of which run() takes what passes

private:
    bool say(const std::string& statements, const std::string& sign);

    mysql_fd_context_t* const context_;
    ToolCommand command_; // the tool that reads logs, and the client
    Answers answers_;
    std::shared_ptr<Tool> client_;
    int logs_ = 0;
};

// Waits until the client has done all up to here.
bool Replay::say(const std::string& statements, const std::string& sign) {
    const std::string text = statements + "SELECT '" + sign + "';\n";
    return client_->write_all(text.data(), text.size()) && answers_.wait_for(sign);
}

bool Replay::start(std::string& error) {
    int ends[2];
    client_ = context_->new_tool();
    if (!command_.is_ready() || pipe2(ends, O_CLOEXEC) != 0) {
        error = strerror(errno);
        return false;
    }
    const LoginLimit login(context_->sConf_Item, LoginLimit::LOAD);
    bool started = client_->start({command_.pipeline()[1]}, Tool::WRITE, "", {}, ends[1]);
    if (!started) error = strerror(errno);
    close(ends[1]);
    answers_.read_from(ends[0]);
    if (!started || say("", "ready")) return started;
    client_->finish();
    error = client_->errors();
    return false;
}

bool Replay::run(const std::string& path, const std::string& log, std::string& error) {
    JOB_MESSAGE(context_->context, JOB_INFO, "Mysql_Log: Rollback bin logs Cmd = [%s].\n", command_.text().c_str());
    auto reader = context_->new_tool();
    if (!reader->start({command_.pipeline()[0]}, Tool::WRITE, "", {}, client_->descriptor())) {
        error = strerror(errno);
        return false;
    }
    bool written = filter->run(path, log, [&](const char* data, size_t size) { return reader->write_all(data, size); });
    if (!filter->error().empty()) reader->stop(); // it must not take the rest for all
    int result = reader->finish();
    if (written && result == 0 && say("\nROLLBACK;\n", "replayed " + std::to_string(++logs_))) return true;
    client_->stop(); // it must not take half a statement for all
    int client_result = client_->finish();
    error = filter->error();
    if (!error.empty()) return false;
    error = "the tools ended with " + std::to_string(result) + " and " + std::to_string(client_result) + ": " +
            reader->errors() + client_->errors();
    return false;
}

// --- A log --------------------------------------------------------------------------------------------------------------

namespace {

std::string join(const std::set<std::string>& names) {
    std::string text;
    for (const std::string& name : names) text += (text.empty() ? "" : ", ") + name;
    return text;
}

// A log between this one and what the databases have reached would leave a hole.
bool follows(const RestoredInstance& restored, const std::string& log, std::string& error) {
    for (const auto& [name, position] : restored.databases) {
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
        for (const char* statement :
             {"select trigger_schema, event_object_table, action_statement from information_schema.triggers "
              "where event_object_schema = ",
              "select routine_schema, routine_name, routine_definition from information_schema.routines "
              "where routine_type = 'FUNCTION' and routine_schema = "}) {
            if (!server.runCompleteQuery(statement + server.quote(database))) return false;
            for (const auto& row : server.getResult()) {
                if (target.fold(row[0]) != database) continue;
                for (const std::string& name : find_changes_within(row[2], database)) {
                    const std::string changed = target.fold(name);
                    if (!restored.databases.count(changed) && !is_made_up(changed))
                        target.strays[{database, target.fold(row[1])}] = changed;
                }
            }
        }
    }
    return true;
}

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

// Dumps and logs have the names of the server that was saved; this one may write them in small letters.
void fold_names(RestoredInstance& restored, ReplayTarget& target) {
    for (std::string& name : target.databases) name = target.fold(name);
    std::map<std::string, LogPosition> databases;
    for (const auto& [name, position] : restored.databases) databases.emplace(target.fold(name), position);
    restored.databases = std::move(databases);
}

bool look_at_server(CMySqlWrapper& server, RestoredInstance& restored, ReplayTarget& target) {
    int rule = 0;
    if (!server.GetAllDatabases(target.databases) || !server.GetCaseRule(rule) || !server.openConnection())
        return false;
    target.folds_case = rule != 0;
    fold_names(restored, target);
    const bool done =
        !restored.is_known() || (find_strays(server, restored, target) && find_older(server, restored, target));
    server.destroyConnection();
    return done;
}

bool begin_replay(mysql_fd_context_t* context, std::string& error) {
    load_views(context, JOB_ERROR); // the log may change them
    RestoredInstance restored = get_restored(context->strInsName);
    if (context->keeps_existing && restored.job != get_job_text(context->context, bVarJobName)) {
        error = "It would change databases that are there: only replace=always does that.";
        return false;
    }
    const size_t count = restored.databases.size();
    ReplayTarget target;
    auto replay = std::make_shared<Replay>(context);
    if (!replay->start(error)) return false;
    // The accounts and routines of the dump count from here on, since the log may change or call them. Who is logged in by now
    // stays so.
    CMySqlWrapper& server = context->m_SqlWrapper;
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
    time_t stop = context->strResTime.empty() ? 0 : parse_stop_time(context->strResTime);
    replay->filter.emplace(restored, target, stop);
    context->replay = std::move(replay);
    return true;
}

void tell_names(mysql_fd_context_t* context, const std::set<std::string>& names, const char* message) {
    if (!names.empty())
        JOB_MESSAGE(context->context, JOB_WARNING, "Mysql_Log: %s: %s.\n", message, join(names).c_str());
}

} // namespace

void end_replay(mysql_fd_context_t* context) {
    if (!context->replay) return;
    const LogFilter& filter = *context->replay->filter;
    tell_names(context, filter.left_out(), "Changes of databases that were not restored are left out");
    tell_names(context, filter.left_alone(),
               "Databases that were made after the backup and are on the server stay as they are now");
    tell_names(context, filter.read_as_they_are(),
               "Statements have read databases that were not restored, and may have found other data there than then");
    if (filter.is_between()) {
        JOB_MESSAGE(context->context, JOB_WARNING,
                    "Mysql_Log: The dumps are of different moments, and statements from between have run again: rows "
                    "that went from one database to another may be missing or double.\n");
    }
    context->replay.reset();
}

bool replay_log(mysql_fd_context_t* context, const std::string& path, const std::string& log, std::string& error) {
    const std::string& instance = context->strInsName;
    if (auto ended = context->no_replay.find(instance); ended != context->no_replay.end()) {
        JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: %s is not replayed: %s\n", log.c_str(),
                    ended->second.c_str());
        return true;
    }
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Automatic rollback mysql bin log. LogFile = [%s].\n",
                log.c_str());
    auto failed = [&] {
        end_replay(context);
        context->no_replay[instance] = "the replay of " + log + " failed.";
        error = "Rollback mysql bin logs failed. " + log + ": " + error;
        return false;
    };
    if (context->replay && context->replay->instance != instance) end_replay(context);
    if (!context->replay && !begin_replay(context, error)) return failed();
    Replay& replay = *context->replay;
    const LogFilter& filter = *replay.filter;
    if (!follows(filter.reached(), log, error) || !replay.run(path, log, error)) return failed();
    if (filter.reached().is_known() && !set_restored(instance, filter.reached())) {
        error = "The state of the restored databases can't be kept.";
        return failed();
    }
    context->rest_of_instance().events.insert(filter.held_events().begin(), filter.held_events().end());
    if (filter.is_stopped()) {
        context->no_replay[instance] = "the time to stop at was reached before.";
        end_replay(context);
    }
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Rollback mysql bin logs success.\n");
    return true;
}
