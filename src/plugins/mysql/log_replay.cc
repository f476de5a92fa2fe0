// Has the server run the events that log_filter.cc leaves.
#include "plugins/mysql/log_replay.h"

#include "plugins/mysql/commands.h"
#include "plugins/mysql/dump_nodes.h"
#include "plugins/mysql/log_filter.h"
#include "plugins/mysql/log_state.h"

time_t parse_stop_time(const std::string& text) {
    for (const char* form : {"%Y-%m-%d %H:%M:%S", "%Y-%m-%d"}) {
        tm time = {};
        time.tm_isdst = -1;
        const char* end = strptime(text.c_str(), form, &time);
        if (end && !*end) return mktime(&time);
    }
    return -1;
}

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

bool run(mysql_fd_context_t* context, LogFilter& filter, const std::string& path, const std::string& log,
         std::string& error) {
    ToolCommand command(szMyqlCmd_Res_Binlog_NoPwd, context->sConf_Item);
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Rollback bin logs Cmd = [%s].\n", command.text().c_str());
    auto tool = context->new_tool();
    if (!command.is_ready() || !tool->start(command.pipeline(), Tool::WRITE)) {
        error = strerror(errno);
        return false;
    }
    bool written = filter.run(path, log, [&](const char* data, size_t size) { return tool->write_all(data, size); });
    if (!filter.error().empty()) tool->stop(); // it must not take the rest for all
    int result = tool->finish();
    if (written && result == 0) return true;
    error = filter.error().empty() ? "the tools ended with " + std::to_string(result) + ": " + tool->errors()
                                   : filter.error();
    return false;
}

} // namespace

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
        context->no_replay[instance] = "the replay of " + log + " failed.";
        error = "Rollback mysql bin logs failed. " + log + ": " + error;
        return false;
    };

    load_views(context, JOB_ERROR); // the log may change them
    RestoredInstance restored = get_restored(instance);
    std::vector<std::string> on_server;
    // The accounts of the dump count from here on, since the log may change them.
    bool new_accounts = restored.databases.count("mysql");
    if ((new_accounts && !context->m_SqlWrapper.FlushPrivileges()) ||
        !context->m_SqlWrapper.GetAllDatabases(on_server)) {
        error = context->m_SqlWrapper.getSqlErrorLog();
        if (new_accounts) {
            error +=
                "The server has the accounts of the restored dump. If the instance is registered with another login, "
                "change that and restore the logs again.";
        }
        return failed();
    }
    if (!restored.is_known()) {
        JOB_MESSAGE(context->context, JOB_WARNING,
                    "Mysql_Log: No dump of %s was restored here: all of %s is replayed, for every database.\n",
                    instance.c_str(), log.c_str());
    }
    if (!follows(restored, log, error)) return failed();

    time_t stop = context->strResTime.empty() ? 0 : parse_stop_time(context->strResTime);
    LogFilter filter(restored, on_server, stop);
    if (!run(context, filter, path, log, error)) return failed();
    if (restored.is_known() && !set_restored(instance, filter.reached())) {
        error = "The state of the restored databases can't be kept.";
        return failed();
    }
    if (!filter.left_out().empty()) {
        JOB_MESSAGE(context->context, JOB_WARNING,
                    "Mysql_Log: Changes of databases that were not restored are left out: %s.\n",
                    join(filter.left_out()).c_str());
    }
    if (!filter.read_as_they_are().empty()) {
        JOB_MESSAGE(context->context, JOB_WARNING,
                    "Mysql_Log: Statements of %s have read databases that were not restored, and may have found other "
                    "data there than then: %s.\n",
                    log.c_str(), join(filter.read_as_they_are()).c_str());
    }
    if (filter.is_stopped()) context->no_replay[instance] = "the time to stop at was reached before.";
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Rollback mysql bin logs success.\n");
    return true;
}
