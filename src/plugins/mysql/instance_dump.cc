// Dumps all databases of an instance as they are at one moment.
#include "plugins/mysql/instance_dump.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "plugins/common/plugin_util.h"
#include "plugins/mysql/binlog_nodes.h"
#include "plugins/mysql/log_filter.h"
#include "plugins/mysql/login_limit.h"

static constexpr long long MOST_ASIDE = 1LL << 30; // bytes of tables without transactions

// The server ends a session with a lock, and so the lock, when it hears nothing for five minutes: this host may be gone, the
// storage may wait for an operator, or the moment may take too long, for which doc/mysql.md names the limit. See keep_locks().
#define LOCK_SESSION "set session wait_timeout = 300, lock_wait_timeout = "
static constexpr auto LOCK_SIGN_INTERVAL = std::chrono::seconds(10);

// A tool that is silent for so many seconds waits for a table: somebody is about to change it, and waits for a transaction,
// which can't end as long as writes stand still.
static constexpr int LONGEST_SILENCE = 5, LONGEST_SILENCE_IN_DUMP = 60, FOR_EVER = -1;

static constexpr int TRIES = 39; // to find everybody out of the way

InstanceDump::~InstanceDump() {
    if (main_) main_->stop();
    main_.reset();
    release_locks();
    if (aside_file_ >= 0) close(aside_file_);
}

// --- What there is ------------------------------------------------------------------------------------------------------

bool is_ignored(const std::vector<std::string>& options, const std::string& table) {
    return std::any_of(options.begin(), options.end(),
                       [&](const std::string& option) { return option.ends_with("=" + table); });
}

std::string describe_twins(const std::string& database, const std::set<std::string>& tables,
                           const std::vector<std::string>& options) {
    std::map<std::string, std::string> names;
    for (const std::string& table : tables) {
        if (is_ignored(options, database + "." + table)) continue;
        auto [first, is_new] = names.try_emplace(lower_case(table), table);
        if (is_new) continue;
        std::string line = first->second + ", " + table;
        std::replace(line.begin(), line.end(), '\n', ' ');
        return TWINS + line + "\n";
    }
    return "";
}

bool InstanceDump::query(const std::string& statement, std::string& error) {
    CMySqlWrapper& server = context_->m_SqlWrapper;
    if (server.runCompleteQuery(statement)) return true;
    is_busy_ = server.getErrorNumber() == LOCK_WAIT_TIMEOUT;
    error = server.getSqlErrorLog();
    return false;
}

bool InstanceDump::list_all(std::string& error) {
    CMySqlWrapper& server = context_->m_SqlWrapper;
    if (!server.GetCharacterSets(character_sets_) || !server.openConnection() ||
        !server.runSQLCommand2("set session lock_wait_timeout = 10")) {
        error = server.getSqlErrorLog();
        return false;
    }
    return list_tables(error) && set_broken_views_apart(error) && list_definitions(error);
}

bool InstanceDump::list_tables(std::string& error) {
    for (auto& [name, item] : items_) item.tables = item.written = item.held = item.views = {};
    if (!query("select t.table_schema, t.table_name, t.table_type, coalesce(e.transactions, 'YES') "
               "from information_schema.tables t left join information_schema.engines e on e.engine = t.engine "
               "where t.table_schema not in ('information_schema', 'performance_schema', 'sys', 'mysql')",
               error))
        return false;
    for (const auto& row : context_->m_SqlWrapper.getResult()) {
        auto item = items_.find(row[0]);
        if (item == items_.end()) continue;
        (row[2] == "VIEW"  ? item->second.views
         : row[3] == "YES" ? item->second.tables
                           : item->second.written)
            .push_back(row[1]);
    }
    return true;
}

bool InstanceDump::set_broken_views_apart(std::string& error) {
    for (auto& [name, item] : items_) {
        item.broken_views = {};
        if (item.views.empty()) continue;
        if (!query(select_broken_views(context_->m_SqlWrapper.quote(name)), error)) return false;
        for (const auto& row : context_->m_SqlWrapper.getResult()) {
            std::erase(item.views, row[0]);
            item.broken_views[row[0]] = row[1];
        }
    }
    return true;
}

void tell_broken_views(mysql_fd_context_t* context, const std::string& database,
                       const std::map<std::string, std::string>& views) {
    for (const auto& [name, text] : views) {
        JOB_MESSAGE(
            context->context, JOB_WARNING,
            "Mysql_Log: The view %s of %s isn't saved: it refers to something that isn't there, or that it may not "
            "use. It reads: %s\n",
            name.c_str(), database.c_str(), text.c_str());
    }
}

bool InstanceDump::list_definitions(std::string& error) {
    for (auto& [name, item] : items_) item.with_triggers = {};
    static constexpr struct {
        const char* statement;
        bool Item::*has;
    } LISTS[] = {{"select distinct trigger_schema, event_object_table from information_schema.triggers", nullptr},
                 {"select distinct routine_schema from information_schema.routines", &Item::has_routines},
                 {"select distinct event_schema from information_schema.events", &Item::has_events}};
    for (const auto& list : LISTS) {
        if (!query(list.statement, error)) return false;
        for (const auto& row : context_->m_SqlWrapper.getResult()) {
            auto item = items_.find(row[0]);
            if (item == items_.end()) continue;
            if (list.has)
                item->second.*list.has = true;
            else
                item->second.with_triggers.push_back(row[1]);
        }
    }
    return true;
}

// Tables without transactions are set aside, unless they are too large for it: then writes have to wait for the whole dump.
// The lock of definitions stops writes to some of them, and of the unusual ones it isn't known.
bool InstanceDump::weigh_uncovered(std::string& error) {
    static constexpr char KIND[] =
        "case when engine in ('MyISAM', 'CSV') or (engine = 'Aria' and row_format <> 'Page') then 'held' "
        "when engine = 'MEMORY' or create_options like '%transactional=1%' then 'written' end";
    long long size = 0;
    std::string names;
    stops_tables_ = false;
    for (auto& [database, item] : items_) {
        Tables written;
        for (const std::string& table : item.written) {
            if (!query(std::string("select coalesce(data_length, 0), ") + KIND +
                           " from information_schema.tables where table_schema = " +
                           context_->m_SqlWrapper.quote(database) +
                           " and table_name = " + context_->m_SqlWrapper.quote(table),
                       error))
                return false;
            std::string kind;
            for (const auto& row : context_->m_SqlWrapper.getResult()) {
                size += strtoll(row[0].c_str(), nullptr, 10);
                kind = row[1];
            }
            (is_guarded_ && kind == "held" ? item.held : written).push_back(table);
            stops_tables_ = stops_tables_ || kind != "written";
            if (names.size() < 200) names += (names.empty() ? "" : ", ") + database + "." + table;
        }
        item.written = std::move(written);
    }
    std::string folder;
    GetClientBasePath(folder);
    struct statvfs disk = {};
    statvfs(folder.c_str(), &disk);
    if (size <= std::min(MOST_ASIDE, static_cast<long long>(disk.f_bavail * disk.f_frsize / 4))) return true;
    JOB_MESSAGE(context_->context, JOB_WARNING,
                "Mysql_Log: All writes of the server wait until its databases are dumped: it has large tables without "
                "transactions, such as %s.\n",
                names.c_str());
    context_->holds_writes = true;
    return true;
}

// --- The moment ---------------------------------------------------------------------------------------------------------

// While this waits for a statement that writes, all others wait for it: so it gives up soon.
bool InstanceDump::stop_writes(std::string& error) {
    CMySqlWrapper& lock = context_->writes_lock;
    if (lock.getConnectionStatus() || (lock.openConnection() && lock.runSQLCommand2(LOCK_SESSION "3"))) {
        stopped_since_ = std::chrono::steady_clock::now();
        if (lock.runSQLCommand2("flush tables with read lock")) return true;
        is_busy_ = lock.getErrorNumber() == LOCK_WAIT_TIMEOUT;
    }
    error = lock.getSqlErrorLog();
    return false;
}

// Somebody may have ended the session that everybody waited for: then what was read under its lock is of several moments.
static bool has_held(CMySqlWrapper& lock, std::string& error) {
    if (lock.runSQLCommand2("unlock tables")) return true; // no matter to a backup stage
    error = "The server has ended a lock of the dump too early: " + lock.getSqlErrorLog();
    return false;
}

// To be called behind the moment, while the dump goes on. Whether they were held all the time has_held() tells, where it
// matters.
void InstanceDump::keep_locks() {
    auto now = std::chrono::steady_clock::now();
    if (now - last_sign_ < LOCK_SIGN_INTERVAL) return;
    last_sign_ = now;
    for (CMySqlWrapper* lock : {&context_->writes_lock, &context_->tables_lock}) {
        if (lock->getConnectionStatus()) lock->runSQLCommand2("do 0");
    }
}

void InstanceDump::release_locks() {
    context_->writes_lock.destroyConnection();
    context_->tables_lock.destroyConnection();
}

void InstanceDump::count_stop() {
    if (stopped_since_) writes_waited_ += std::chrono::steady_clock::now() - *stopped_since_;
    stopped_since_.reset();
}

bool InstanceDump::let_write(std::string& error) {
    count_stop();
    return has_held(context_->writes_lock, error);
}

// A change of a table that had begun before would end with that table locked, or closed to writes, and wait for this lock;
// everybody else, the dump too, would wait for the table. So no change may be at work, which is so when writes stand still.
// Not every server has such a lock, and another backup may have it for too long: then a change of tables fails the dump.
bool InstanceDump::hold_definitions(bool is_patient, std::string& error) {
    CMySqlWrapper& lock = context_->tables_lock;
    is_guarded_ = lock.openConnection();
    if (!stop_writes(error)) return false;
    for (const char* statement :
         {LOCK_SESSION "0", "backup stage start", "backup stage flush", "backup stage block_ddl"}) {
        if (!is_guarded_ || lock.runSQLCommand2(statement)) continue;
        is_guarded_ = false;
        is_busy_ = is_patient && lock.getErrorNumber() == LOCK_WAIT_TIMEOUT;
    }
    error = lock.getSqlErrorLog();
    if (!is_guarded_) lock.destroyConnection(); // the first stages alone would be in everybody's way
    return let_write(error) && !is_busy_;
}

void InstanceDump::let_change() {
    context_->tables_lock.destroyConnection();
    is_listed_ = false;
}

// Lets go of all locks for a while when the last step failed since somebody else had one. False when it is no use.
bool InstanceDump::make_way() {
    constexpr int FIRST_PAUSE = 2000, LONGEST_PAUSE = 5 * 60 * 1000; // ms; more than two hours in all
    main_.reset();
    release_locks();
    count_stop();
    is_listed_ = false;
    if (!is_busy_ || tries_ == TRIES) return false;
    if (tries_ == 0) {
        JOB_MESSAGE(context_->context, JOB_INFO,
                    "Mysql_Log: The dump waits for statements that have been writing for long or change tables, or for "
                    "another backup of the server.\n");
    }
    return context_->pause(std::min(FIRST_PAUSE << std::min(tries_++, 10), LONGEST_PAUSE));
}

// Whether the lock of writes would hardly come while all others wait with it, or the dump would wait for a table: a statement
// that has been writing for so long mostly goes on.
bool InstanceDump::is_in_vain() {
    std::string error;
    return query(
               "select id from information_schema.processlist where command in ('Query', 'Execute') and time >= 10 and "
               "info regexp '^([[:space:]]|/[*].*[*]/)*(insert|replace|update|delete|load|create|alter|optimize|"
               "truncate|rename|drop)' and "
               "info not like 'create temporary%'",
               error) &&
           !context_->m_SqlWrapper.getResult().empty();
}

// Waits for long statements and other backups, holding nothing meanwhile. Then the lists are right as long as the definitions
// are held, and writes stand still.
bool InstanceDump::stop_all(std::string& error) {
    do {
        is_busy_ = tries_ % 4 != TRIES % 4 && is_in_vain(); // some that look like it don't matter
        if (!is_busy_ &&
            (is_listed_ || (hold_definitions(tries_ < TRIES, error) && list_all(error) &&
                            (context_->holds_writes || weigh_uncovered(error)))) &&
            stop_writes(error)) {
            is_listed_ = is_guarded_;
            return true;
        }
    } while (make_way());
    return false;
}

std::set<std::string> InstanceDump::prepared_transactions() {
    std::set<std::string> names;
    if (std::string error; !query("xa recover", error)) return names;
    for (const auto& row : context_->m_SqlWrapper.getResult()) names.insert(row[1] + ":" + row[2] + ":" + row[3]);
    return names;
}

// What is open now and goes on in the logs has to have begun in those that the next backup saves.
bool InstanceDump::is_quiet(const std::string& log, const std::set<std::string>& prepared) {
    if (log.empty()) return true;
    std::set<std::string> now = prepared_transactions();
    if (std::any_of(now.begin(), now.end(), [&](const auto& name) { return prepared.count(name); })) return false;
    std::string error;
    if (!query("show binary logs", error)) return false;
    const auto logs = context_->m_SqlWrapper.getResult(); // others may have begun new ones meanwhile
    for (const auto& row : logs) {
        const uint64_t number = log_number(row[0]);
        if (number < log_number(log) || number <= last_ended_log_) continue;
        const std::string path = log_path(context_->sConf_Item, row[0]);
        if (&row == &logs.back()) return !LogFilter(ended_logs_).leaves_temporary_tables(path, row[0]);
        ended_logs_.leaves_temporary_tables(path, row[0]);
        last_ended_log_ = number;
    }
    return true;
}

bool InstanceDump::find_moment(const std::string& log, std::string& error) {
    constexpr int TRIES = 25, LONGEST_PAUSE = 1000; // ms; some 20 s in all
    std::set<std::string> prepared = prepared_transactions();
    for (int i = 0, pause = 20;; i++, pause = std::min(2 * pause, LONGEST_PAUSE)) {
        if (i == TRIES || is_quiet(log, prepared)) { // now, or nobody need wait
            if (!stop_all(error)) return false;
            if (is_quiet(log, prepared)) return true;
            if (i == TRIES) break;
            if (!let_write(error)) return false;
            if (stops_tables_) let_change();
        }
        if (!context_->pause(pause)) return false;
    }
    JOB_MESSAGE(
        context_->context, JOB_WARNING,
        "Mysql_Log: There was no moment without a transaction that has long been prepared (XA RECOVER lists them) or a "
        "temporary table: should later logs need one of them, they can't be replayed on this backup.\n");
    return true;
}

// What has to happen while writes stand still.
bool InstanceDump::keep_moment(std::string& error) {
    const LoginLimit login(context_->sConf_Item, LoginLimit::DUMP);
    if ((!is_guarded_ && !list_all(error)) || !start_main(error) || !query("select unix_timestamp()", error))
        return false;
    position_ = MOMENT + context_->m_SqlWrapper.getResult()[0][0] + "\n";
    if (!context_->m_SqlWrapper.ShowCurrentLog()) {
        error = context_->m_SqlWrapper.getSqlErrorLog();
        return false;
    }
    if (const auto& rows = context_->m_SqlWrapper.getResult(); !rows.empty())
        position_ += "-- CHANGE MASTER TO MASTER_LOG_FILE='" + rows[0][0] + "', MASTER_LOG_POS=" + rows[0][1] + ";\n";
    for (auto& [name, item] : items_) {
        item.preface = preface(name);
        item.aside.clear();
    }
    // Meanwhile the tool for all databases begins.
    return set_aside(&InstanceDump::set_aside_written, error) &&
           (is_guarded_ || set_aside(&InstanceDump::set_aside_held, error)) && begin_main(error) &&
           (context_->holds_writes || let_write(error)) &&
           (!is_guarded_ ||
            (set_aside(&InstanceDump::set_aside_held, error) && has_held(context_->tables_lock, error)));
}

bool InstanceDump::begin(const std::vector<std::string>& databases, const std::string& log, std::string& error) {
    for (const std::string& name : databases) {
        if (is_made_up(name) || name == "sys") continue;
        items_[name].is_in_main = name != "mysql";
        if (name != "mysql") main_databases_.push_back(name);
    }
    std::string folder;
    GetClientBasePath(folder);
    folder += "data/";
    CreateDir(folder);
    aside_file_ = open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
    if (aside_file_ < 0) {
        error = folder + ": " + strerror(errno);
        return false;
    }
    set_parameters(context_->writes_lock, context_->sConf_Item);
    set_parameters(context_->tables_lock, context_->sConf_Item);
    CMySqlWrapper& server = context_->m_SqlWrapper;
    bool is_done = false;
    if (server.openConnection()) {
        do {
            is_done = find_moment(log, error) && keep_moment(error);
        } while (!is_done && make_way());
    }
    if (!is_done && error.empty()) error = server.getSqlErrorLog();
    server.destroyConnection();
    for (auto& [name, item] : items_) {
        if (is_done) tell_broken_views(context_, name, item.broken_views);
        std::set<std::string> tables;
        for (const Tables* some : {&item.tables, &item.written, &item.held, &item.views})
            tables.insert(some->begin(), some->end());
        item.preface += describe_twins(name, tables, context_->dump_options);
    }
    if (!is_done || context_->holds_writes) return is_done;
    context_->writes_lock.destroyConnection();
    if (stops_tables_) context_->tables_lock.destroyConnection();
    JOB_MESSAGE(context_->context, JOB_INFO,
                "Mysql_Log: All databases are saved as they are now. Writes have waited for %d ms.%s\n",
                static_cast<int>(std::chrono::duration_cast<std::chrono::milliseconds>(writes_waited_).count()),
                is_guarded_ && !stops_tables_ ? " Tables can't be made, changed or dropped until the dump is done."
                                              : "");
    return true;
}

std::string InstanceDump::preface(const std::string& database) const {
    auto set = character_sets_.find(database);
    return position_ + (set == character_sets_.end() ? "" : set->second);
}

// --- What is set aside --------------------------------------------------------------------------------------------------

// As Tool::read. A tool that says nothing for so many seconds is to be stopped.
ssize_t InstanceDump::read_soon(Tool& tool, char* buffer, size_t size, int seconds, std::string& error) {
    pollfd output = {tool.descriptor(), POLLIN, 0};
    int ready;
    while ((ready = poll(&output, 1, seconds == FOR_EVER ? -1 : seconds * 1000)) < 0 && errno == EINTR) {
    }
    is_busy_ = ready == 0;
    ssize_t count = is_busy_ ? -1 : tool.read(buffer, size);
    if (count < 0) error = is_busy_ ? "A table is about to be changed, and waits for a transaction." : strerror(errno);
    return count;
}

// Appends what the tool says to what is set aside of the database.
bool InstanceDump::run_aside(const char* form, const std::string& database, const Tables& names, std::string& error) {
    ToolCommand command(form, context_->sConf_Item, {database, {}, context_->options_for(database), names});
    auto tool = context_->new_tool();
    if (!command.is_ready() || !tool->start(command.pipeline(), Tool::READ)) {
        error = strerror(errno);
        return false;
    }
    const int64_t begin = lseek(aside_file_, 0, SEEK_END);
    std::vector<char> buffer(1 << 16);
    ssize_t count;
    while ((count = read_soon(*tool, buffer.data(), buffer.size(), LONGEST_SILENCE, error)) > 0) {
        for (ssize_t written = 0, more; written < count; written += more) {
            more = write(aside_file_, buffer.data() + written, static_cast<size_t>(count - written));
            if (more >= 0) continue;
            error = strerror(errno);
            return false;
        }
    }
    if (is_busy_) return false;
    items_[database].aside.push_back({begin, lseek(aside_file_, 0, SEEK_END)});
    int result = tool->finish();
    if (count == 0 && result == 0) return true;
    error = "The tool for " + database + " ended with " + std::to_string(result) + ": " + tool->errors();
    return false;
}

bool InstanceDump::set_aside(bool (InstanceDump::*part)(const std::string&, const Item&, std::string&),
                             std::string& error) {
    return std::all_of(items_.begin(), items_.end(),
                       [&](const auto& each) { return (this->*part)(each.first, each.second, error); });
}

// What only the lock of writes keeps as it is: accounts, and tables without transactions.
bool InstanceDump::set_aside_written(const std::string& database, const Item& item, std::string& error) {
    if (!item.is_in_main) return run_aside(szDumpCmd_Quiet_NoPwd, database, {}, error);
    return context_->holds_writes || item.written.empty() ||
           run_aside(szDumpCmd_Tables_NoPwd, database, item.written, error);
}

// What the lock of definitions keeps as it is.
bool InstanceDump::set_aside_held(const std::string& database, const Item& item, std::string& error) {
    if (!item.is_in_main) return true;
    if (!context_->holds_writes && !item.held.empty() && !run_aside(szDumpCmd_Tables_NoPwd, database, item.held, error))
        return false;
    if (item.has_routines || item.has_events || !item.with_triggers.empty()) {
        // Without a name the tool would look through all tables.
        Tables tables = item.with_triggers;
        for (const Tables* all : {&item.tables, &item.written, &item.held, &item.views}) {
            if (tables.empty() && !all->empty()) tables = {all->front()};
        }
        if (!run_aside(szDumpCmd_Definitions_NoPwd, database, tables, error)) return false;
    }
    return item.views.empty() || run_aside(szDumpCmd_Views_NoPwd, database, item.views, error);
}

// --- The run for all databases ------------------------------------------------------------------------------------------

// The tool's comments in front of each table and database. Only tables are in its output, so nothing else can look like
// them: line ends are escaped in texts, and backquotes are doubled in names.
static constexpr std::string_view COMMENT = "\n--\n-- ", COMMENT_END = "\n--\n";
static constexpr size_t LONGEST_COMMENT = 4096; // with the longest names
// What stands before the next one when the tool had to leave out the rows of a table.
static constexpr std::string_view CUT = " DISABLE KEYS */;\n";

static std::string commented_name(const std::string& name) {
    std::string text;
    for (char character : quote_identifier(name)) text += character == '\n' ? "\n-- " : std::string(1, character);
    return text;
}

static std::string beginning_of(const std::string& database) {
    return std::string(COMMENT) + "Current Database: " + commented_name(database) + std::string(COMMENT_END) +
           "\nUSE " + quote_identifier(database) + ";\n";
}

bool InstanceDump::start_main(std::string& error) {
    ToolCommand::Values values{"", {}, context_->dump_options, {}};
    for (const std::string& name : main_databases_) {
        Item& item = items_[name];
        item.seen.clear();
        for (const std::string& view : item.views) values.dump_options.push_back("--ignore-table=" + name + "." + view);
        for (const auto& [view, text] : item.broken_views)
            values.dump_options.push_back("--ignore-table=" + name + "." + view);
        for (const Tables* uncovered : {&item.written, &item.held}) {
            for (const std::string& table : *uncovered) {
                if (context_->holds_writes)
                    item.tables.push_back(table);
                else
                    values.dump_options.push_back("--ignore-table=" + name + "." + table);
            }
        }
        for (const std::string& table : item.tables) {
            if (!is_ignored(context_->dump_options, name + "." + table)) item.seen[commented_name(table)] = false;
        }
    }
    if (main_databases_.empty()) return true;
    values.names = main_databases_;
    command_ = std::make_unique<ToolCommand>(szDumpCmd_Databases_NoPwd, context_->sConf_Item, values);
    JOB_MESSAGE(context_->context, JOB_INFO, "Mysql_Log: Begin to Execute cmd = [%s].\n", command_->text().c_str());
    text_.clear();
    at_ = clear_ = 0;
    is_main_over_ = false;
    main_ = context_->new_tool();
    if (command_->is_ready() && main_->start(command_->pipeline(), Tool::READ)) return true;
    error = strerror(errno);
    return false;
}

// Waits until the tool sees the moment: what it writes it has read in its transaction.
bool InstanceDump::begin_main(std::string& error) {
    if (main_databases_.empty()) return true;
    if (!fill(LONGEST_SILENCE, error)) return false;
    const std::string first = beginning_of(main_databases_[0]);
    size_t end = text_.find(first);
    if (end == text_.npos) {
        end_main(error);
        return false;
    }
    const std::string head = text_.substr(0, end); // of the tool's output, which each database needs
    for (const std::string& name : main_databases_) items_[name].preface += head;
    at_ = clear_ = end + first.size();
    return true;
}

// Reads on until a whole comment is there. False after a failure.
bool InstanceDump::fill(int seconds, std::string& error) {
    constexpr size_t SIZE = 1 << 18;
    const size_t kept = std::min(at_, CUT.size());
    text_.erase(0, at_ - kept);
    at_ = clear_ = kept;
    while (text_.size() - at_ < LONGEST_COMMENT && !is_main_over_) {
        size_t before = text_.size();
        text_.resize(SIZE);
        ssize_t count = read_soon(*main_, text_.data() + before, SIZE - before, seconds, error);
        text_.resize(before + static_cast<size_t>(std::max<ssize_t>(count, 0)));
        if (count < 0) return false;
        is_main_over_ = count == 0;
    }
    return true;
}

ssize_t InstanceDump::read(const std::string& database, char* buffer, size_t size, std::string& error) {
    Item& item = items_.at(database);
    if (!item.preface.empty()) {
        size_t count = std::min(size, item.preface.size());
        memcpy(buffer, item.preface.data(), count);
        item.preface.erase(0, count);
        return static_cast<ssize_t>(count);
    }
    if (item.is_in_main) {
        ssize_t count = read_main(database, buffer, size, error);
        if (count != 0) return count;
        item.is_in_main = false;
    }
    while (!item.aside.empty() && item.aside.front().begin == item.aside.front().end) item.aside.pop_front();
    if (item.aside.empty()) return 0;
    Range& range = item.aside.front();
    ssize_t count =
        pread(aside_file_, buffer, std::min(size, static_cast<size_t>(range.end - range.begin)), range.begin);
    if (count <= 0) {
        error = std::string("What was set aside can't be read: ") + (count == 0 ? "it ends too soon" : strerror(errno));
        return -1;
    }
    range.begin += count;
    return count;
}

// The next bytes of the database at work, 0 behind them.
ssize_t InstanceDump::read_part(char* buffer, size_t size, std::string& error) {
    const std::string& database = main_databases_[current_];
    Item& item = items_.at(database);
    for (;;) {
        if (is_newer_) at_ = std::max(at_, clear_);
        if (at_ < clear_) {
            size = std::min(size, clear_ - at_);
            memcpy(buffer, text_.data() + at_, size);
            at_ += size;
            return static_cast<ssize_t>(size);
        }
        if (text_.size() - at_ < LONGEST_COMMENT && !is_main_over_) {
            keep_locks();
            if (!fill(context_->holds_writes ? LONGEST_SILENCE_IN_DUMP : FOR_EVER, error)) return -1;
        }
        std::string_view rest = std::string_view(text_).substr(at_);
        if (rest.empty()) {
            if (!end_main(error)) return -1;
            tell_missing(database, item);
            return 0;
        }
        if (rest.starts_with(COMMENT)) {
            if (!is_newer_ && std::string_view(text_).substr(0, at_).ends_with(CUT)) item.seen[table_] = false;
            if (current_ + 1 < main_databases_.size()) {
                std::string next = beginning_of(main_databases_[current_ + 1]);
                if (rest.starts_with(next)) {
                    at_ = clear_ = at_ + next.size();
                    current_++;
                    is_newer_ = false;
                    tell_missing(database, item);
                    return 0;
                }
            }
            is_newer_ = !note_table(rest.substr(COMMENT.size()), item);
            clear_ = at_ + COMMENT.size();
            continue;
        }
        const void* next = memmem(rest.data(), rest.size(), COMMENT.data(), COMMENT.size());
        clear_ = next            ? static_cast<size_t>(static_cast<const char*>(next) - text_.data())
                 : is_main_over_ ? text_.size()
                                 : text_.size() - (COMMENT.size() - 1);
    }
}

ssize_t InstanceDump::read_main(const std::string& database, char* buffer, size_t size, std::string& error) {
    while (current_ < main_databases_.size() && main_databases_[current_] != database) { // the job has left it out
        char skipped[1 << 14];
        if (read_part(skipped, sizeof skipped, error) < 0) return -1;
    }
    if (current_ < main_databases_.size()) return read_part(buffer, size, error);
    error = "The dump of all databases has ended before " + database + ".";
    return -1;
}

bool InstanceDump::end_main(std::string& error) {
    int result = main_->finish();
    const std::string errors = main_->errors();
    bool is_done =
        (result == 0 || is_only_of_changed_tables(main_->all_errors())) && current_ + 1 == main_databases_.size();
    if (!is_done) {
        error = "The tool for all databases ended with " + std::to_string(result) + " in " + main_databases_[current_] +
                ": " + errors;
        current_ = main_databases_.size();
    } else if (context_->holds_writes) {
        is_done = has_held(context_->writes_lock, error);
    }
    if (is_done && result != 0) tell_changes("the dump tool says: " + errors);
    release_locks();
    return is_done;
}

// Where the lock of definitions would stop writes, somebody may change tables meanwhile. The logs have what he did.
void InstanceDump::tell_changes(const std::string& what) {
    JOB_MESSAGE(
        context_->context, JOB_WARNING,
        "Mysql_Log: Tables were changed while the databases were dumped, and their rows are missing in this "
        "backup: %s\nNobody can do that when all tables of the server have transactions (ENGINE=InnoDB), nor with "
        "[--lock-all-tables].\n",
        what.c_str());
}

// False for a table that was made after the moment: the logs make it.
bool InstanceDump::note_table(std::string_view comment, Item& item) {
    static constexpr std::string_view KINDS[] = {"Table structure for table ", "Dumping data for table ",
                                                 "Sequence structure for "};
    for (std::string_view kind : KINDS) {
        if (!comment.starts_with(kind)) continue;
        table_ = comment.substr(kind.size(), comment.find(COMMENT_END) - kind.size());
        auto table = item.seen.find(table_);
        if (table == item.seen.end()) return false;
        table->second = true;
    }
    return true;
}

void InstanceDump::tell_missing(const std::string& database, const Item& item) {
    for (const auto& [name, seen] : item.seen) {
        if (!seen) tell_changes(database + "." + name);
    }
}
