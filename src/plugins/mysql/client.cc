// Talks SQL with an instance.
#include "plugins/mysql/client.h"

#include <strings.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstdlib>
#include <tuple>

#include "plugins/common/daemon.h"
#include "plugins/mysql/store_browse.h"

namespace {

constexpr char szSqlCmd_ShowDatabases[] = "show databases;";
constexpr char szSqlCmd_ShowTables[] = "show tables;";
// The newest servers know only the second form; ShowCurrentLog tries it after a syntax error.
constexpr char szSqlCmd_ShowCurBinLog[] = "show master status;",
               szSqlCmd_ShowCurBinLog_Newer[] = "show binary log status;";
constexpr char szSqlCmd_ShowAllBinLog[] = "show binary logs;";
constexpr char szSqlCmd_PurgeBinLog[] = "purge binary logs to ";
constexpr char szSqlCmd_CreateDatabase[] = "create database if not exists ";

// The server looks through all tables that such a condition doesn't leave out, which takes ten times as long.
const std::string NOT_MADE_UP = "table_schema not in ('information_schema', 'performance_schema')";

constexpr unsigned CONNECT_SECONDS = 60;

std::string join_names(const std::vector<std::string>& names) {
    std::string text;
    // Each name gets the '&', the last one too: a and b give a&b&.
    for (const std::string& name : names) text += name + "&";
    return text;
}

const std::string& or_else(const std::string& text, const std::string& usual) {
    return text.empty() ? usual : text;
}

} // namespace

bool BinLogList::has(const std::string& name) const {
    return std::any_of(all.begin(), all.end(), [&](const BinLog& log) { return log.name == name; });
}

bool is_made_up(const std::string& database) {
    return strcasecmp(database.c_str(), "information_schema") == 0 ||
           strcasecmp(database.c_str(), "performance_schema") == 0;
}

// The database has to come in quotes already, as quote() gives it, since it goes into the text
// twice as it stands. A view counts as broken when the server lists no column of it.
std::string select_broken_views(const std::string& database) {
    return "select table_name, view_definition from information_schema.views v where table_schema = " + database +
           " and not exists (select 1 from information_schema.columns c where c.table_schema = " + database +
           " and c.table_name = v.table_name)";
}

std::string quote_identifier(const std::string& name) {
    std::string quoted = "`";
    // A backtick inside the name is doubled, as it would end the name otherwise.
    for (char character : name) quoted.append(character == '`' ? 2 : 1, character);
    return quoted + "`";
}

CMySqlWrapper::CMySqlWrapper() {
    PLUGIN_LOG(PL_DEBUG, "CMySqlWrapper().");
}

CMySqlWrapper::~CMySqlWrapper() {
    PLUGIN_LOG(PL_DEBUG, "~CMySqlWrapper().");
    disconnect();
}

void CMySqlWrapper::SetDBParam(const std::string& host, const std::string& user, const std::string& password,
                               const std::string& database, unsigned port, const std::string& socket_file) {
    PLUGIN_LOG(PL_DEBUG, "SetDBParam. host=%s,username=%s,dbname=%s,port=%d,socketfile=%s.", host.c_str(), user.c_str(),
               database.c_str(), static_cast<int>(port), socket_file.c_str());
    auto parameters = [this] {
        return std::tuple(m_strHost, m_strUserName, m_strPassword, m_strDBName, m_nPort, m_strSocketFile);
    };
    const auto before = parameters();
    m_strHost = or_else(host, "localhost");
    m_strUserName = or_else(user, "root");
    // A single blank stands for no password.
    m_strPassword = password == " " ? "" : password;
    m_strDBName = or_else(database, "mysql");
    m_nPort = port;
    m_strSocketFile = socket_file;
    // A kept connection belongs to the old server or account, and openConnection makes a new one
    // when it is needed next. One that isn't kept ends with its operation anyway.
    if (is_kept_ && parameters() != before) disconnect();
}

void CMySqlWrapper::SetDBName(const std::string& database) {
    PLUGIN_LOG(PL_DEBUG, "SetDBName=%s.", database.c_str());
    m_strDBName = or_else(database, "mysql");
}

// --- The connection ---------------------------------------------------------------------------------------------------

bool CMySqlWrapper::fail(const std::string& text) {
    // m_strSqlErrorLog keeps the whole text, while the line for the log loses line ends and '!' at
    // its end, because a full stop follows. The result is false in each case, so that callers can
    // return it at once.
    m_strSqlErrorLog = text;
    std::string line = text.substr(0, text.find_last_not_of("\n!") + 1);
    PLUGIN_LOG(PL_ERROR, "%s.", line.c_str());
    return false;
}

bool CMySqlWrapper::openConnection() {
    PLUGIN_LOG(PL_DEBUG, "openConnection.");
    // A kept connection is used again only if the server still answers on it; otherwise a new one
    // is made.
    if (is_kept_ && IsConnected && mysql_ping(&mySQLClient) == 0) return true;
    disconnect();
    mysql_init(&mySQLClient);
    unsigned seconds = CONNECT_SECONDS;
    unsigned nothing_local = 0; // a server may ask for any file of this host
    mysql_options(&mySQLClient, MYSQL_OPT_CONNECT_TIMEOUT, &seconds);
    mysql_options(&mySQLClient, MYSQL_OPT_LOCAL_INFILE, &nothing_local);
    if (!mysql_real_connect(&mySQLClient, m_strHost.c_str(), m_strUserName.c_str(), m_strPassword.c_str(),
                            m_strDBName.c_str(), m_nPort, m_strSocketFile.empty() ? nullptr : m_strSocketFile.c_str(),
                            0)) {
        // Copied first, for mysql_close frees what the text belongs to. IsConnected is still
        // false, so disconnect won't close the handle again.
        std::string error = mysql_error(&mySQLClient);
        mysql_close(&mySQLClient);
        return fail("Error connection to database:" + error + "\n");
    }
    mysql_set_character_set(&mySQLClient, "utf8");
    IsConnected = true;
    // interrupt() may have come from another thread while there was no socket yet, so it is
    // carried out here. This still returns true, but the first statement fails. Nothing here
    // resets interrupted_, so later connections end the same way.
    std::lock_guard guard(mutex_);
    socket_ = static_cast<int>(mysql_get_socket(&mySQLClient));
    if (interrupted_) shutdown(socket_, SHUT_RDWR);
    return true;
}

void CMySqlWrapper::destroyConnection() {
    if (!is_kept_) disconnect();
}

bool CMySqlWrapper::keepConnection() {
    // Set first, so that destroyConnection leaves this connection open from now on. wait_timeout
    // is in seconds: the server lets it idle for more than 24 days.
    is_kept_ = true;
    return openConnection() && runSQLCommand2("set session wait_timeout = 2147483, autocommit = 1");
}

void CMySqlWrapper::disconnect() {
    PLUGIN_LOG(PL_DEBUG, "destroyConnection.");
    {
        // The socket is withdrawn under the lock before mysql_close. Otherwise interrupt() could
        // shut down a number that belongs to another file by then.
        std::lock_guard guard(mutex_);
        socket_ = -1;
    }
    if (IsConnected) mysql_close(&mySQLClient);
    IsConnected = false;
}

// Meant for another thread: shutdown wakes the one that waits for the server, and its statement
// fails. Closing is left to disconnect. No statement runs while the lock is held, so this doesn't
// have to wait for one.
void CMySqlWrapper::interrupt() {
    std::lock_guard guard(mutex_);
    interrupted_ = true;
    if (socket_ >= 0) shutdown(socket_, SHUT_RDWR);
}

// Sends one statement and leaves its rows, if any, to be fetched. m_nError becomes 0 after a
// success and the error's number after a failure, by which callers recognise those they expect;
// without a connection or a statement it keeps its old value.
bool CMySqlWrapper::send(const std::string& statement) {
    if (!IsConnected) return fail("Not connect to database!");
    if (statement.empty()) return fail("sqlcmd is empty!");
    bool done = mysql_real_query(&mySQLClient, statement.data(), statement.size()) == 0;
    m_nError = mysql_errno(&mySQLClient);
    if (done) return true;
    return fail("SqlCmd: " + statement + ". Error query from database: " + mysql_error(&mySQLClient) + "\n");
}

// Puts all rows into m_resultList as text. The methods share that list, so whoever sends another
// query while walking it needs a copy. After a failure it still has the rows of an earlier
// statement.
bool CMySqlWrapper::runSQLCommand(const std::string& statement) {
    PLUGIN_LOG(PL_DEBUG, "runSQLCommand sqlcmd=%s.", statement.c_str());
    if (!send(statement)) return false;
    MYSQL_RES* result = mysql_store_result(&mySQLClient);
    // A statement without rows, such as SET, gives no result either; only the error number tells
    // that from a failure.
    if (!result && mysql_errno(&mySQLClient)) {
        return fail("SqlCmd: " + statement + ". Error query from database: " + mysql_error(&mySQLClient) + "\n");
    }
    m_resultList.clear();
    if (!result) return true;
    unsigned columns = mysql_num_fields(result);
    while (MYSQL_ROW row = mysql_fetch_row(result)) {
        // With its length a value keeps zero bytes inside it. NULL becomes empty text and can't be
        // told from it afterwards.
        const unsigned long* lengths = mysql_fetch_lengths(result);
        auto& texts = m_resultList.emplace_back();
        for (unsigned i = 0; i < columns; i++) texts.emplace_back(row[i] ? row[i] : "", row[i] ? lengths[i] : 0);
    }
    mysql_free_result(result);
    return true;
}

// Where a table stays locked too long, a query of information_schema can succeed without it and
// just give a warning. This makes an error of that, so that no caller takes part of a list for the
// whole. Other warnings are ignored.
bool CMySqlWrapper::runCompleteQuery(const std::string& statement) {
    if (!runSQLCommand(statement)) return false;
    if (mysql_warning_count(&mySQLClient) == 0) return true;
    // Put aside, for "show warnings" fills m_resultList with rows of its own: level, number, text.
    std::vector<std::vector<std::string>> answer = std::move(m_resultList);
    if (!runSQLCommand("show warnings")) return false;
    for (const auto& row : m_resultList) {
        if (row[1] != std::to_string(LOCK_WAIT_TIMEOUT)) continue;
        m_nError = LOCK_WAIT_TIMEOUT;
        return fail("SqlCmd: " + statement + ". Error query from database: " + row[2] + "\n");
    }
    m_resultList = std::move(answer);
    return true;
}

// For statements without rows. Those of a SELECT would remain unfetched, and the next statement
// would fail.
bool CMySqlWrapper::runSQLCommand2(const std::string& statement) {
    PLUGIN_LOG(PL_DEBUG, "runSQLCommand sqlcmd2=%s.", statement.c_str());
    return send(statement);
}

// Each byte may become two, and a zero follows: for it's that is 4 * 2 + 1 = 9 bytes, of which 5
// are used. The escaping follows the character set of the connection, so this is called while one
// is open.
std::string CMySqlWrapper::quote(const std::string& text) {
    std::string escaped(text.size() * 2 + 1, 0);
    escaped.resize(mysql_real_escape_string(&mySQLClient, escaped.data(), text.data(), text.size()));
    return "'" + escaped + "'";
}

// --- Operations with a connection of their own --------------------------------------------------------------------------

template<class Work>
bool CMySqlWrapper::with_connection(const char* name, Work work) {
    // Uses the kept connection or opens one, runs the work and closes what isn't kept, also after
    // a failure. The work mustn't call another method built on this: that one would close the
    // connection under it.
    PLUGIN_LOG(PL_DEBUG, "%s.", name);
    if (!openConnection()) {
        PLUGIN_LOG(PL_ERROR, "openConnection failed.");
        return false;
    }
    bool done = work();
    if (!done) PLUGIN_LOG(PL_ERROR, "runSQLCommand failed.");
    destroyConnection();
    return done;
}

// Adds the first column to the names without emptying them; whoever needs that does it before.
bool CMySqlWrapper::get_names(const char* name, const char* statement, std::vector<std::string>& names) {
    return with_connection(name, [&] {
        if (!runSQLCommand(statement)) return false;
        PLUGIN_LOG(PL_DEBUG, "m_resultList.size = %d.", static_cast<int>(m_resultList.size()));
        for (const auto& row : m_resultList) {
            if (!row.empty()) names.push_back(row[0]);
        }
        return true;
    });
}

bool CMySqlWrapper::GetAllDatabases(std::vector<std::string>& names) {
    names.clear();
    return get_names("GetAllDatabases", szSqlCmd_ShowDatabases, names);
}

bool CMySqlWrapper::GetAllDatabases(std::string& names) {
    std::vector<std::string> list;
    bool done = GetAllDatabases(list);
    names = join_names(list);
    return done;
}

bool CMySqlWrapper::GetAllTables(std::vector<std::string>& names) {
    return get_names("GetAllTables", szSqlCmd_ShowTables, names);
}

bool CMySqlWrapper::GetAllTables(std::string& names) {
    std::vector<std::string> list;
    bool done = GetAllTables(list);
    names = join_names(list);
    return done;
}

bool CMySqlWrapper::GetDBListJsonStr(std::string& json) {
    std::vector<std::string> names;
    json.clear();
    return GetAllDatabases(names) && vtStrings_To_JsonStr(names, json) == 0;
}

bool CMySqlWrapper::GetDBTableListJsonStr(std::string& json) {
    std::vector<std::string> names;
    json.clear();
    return GetAllTables(names) && vtStrings_To_JsonStr(names, json) == 0;
}

bool CMySqlWrapper::CreateDatabase(const std::string& name) {
    return with_connection("CreateDatabase",
                           [&] { return runSQLCommand2(szSqlCmd_CreateDatabase + quote_identifier(name)); });
}

// Tells "not there" from "can't be found out": for a missing database or table the result is true
// and is_there false. Another error, such as a missing right, makes the result false. Without a
// table it asks for the database itself.
bool CMySqlWrapper::IsThere(const std::string& database, const std::string& table, bool& is_there) {
    constexpr unsigned NO_SUCH_DATABASE = 1049, NO_SUCH_TABLE = 1146;
    const std::string name = quote_identifier(database);
    return with_connection("IsThere", [&] {
        is_there = runSQLCommand(table.empty() ? "show create database " + name
                                               : "show columns from " + name + "." + quote_identifier(table));
        return is_there || m_nError == NO_SUCH_DATABASE || m_nError == NO_SUCH_TABLE;
    });
}

// An event keeps its owner and the character set of its text only when both are said again.
bool CMySqlWrapper::EnableEvents(const std::set<std::pair<std::string, std::string>>& events) {
    return with_connection("EnableEvents", [&] {
        for (const auto& [database, name] : events) {
            if (!runSQLCommand(
                    "select definer, character_set_client, collation_connection from information_schema.events "
                    "where event_schema = " +
                    quote(database) + " and event_name = " + quote(name) + " and status <> 'DISABLED'"))
                return false;
            if (m_resultList.empty()) continue;
            const std::vector<std::string> event = m_resultList[0];
            // The last '@' divides, for a user's name may have one and a host's has none:
            // me@home@% is the user me@home on the host %.
            const size_t at = event[0].rfind('@');
            const std::string enable = "alter definer = " + quote(event[0].substr(0, at)) + "@" +
                                       quote(event[0].substr(at + 1)) + " event " + quote_identifier(database) + "." +
                                       quote_identifier(name) + " enable";
            // The statement is stored while the connection still uses utf8 and executed only after
            // the character set has become that of the event. In one step the server would read
            // the statement itself in the wrong set.
            bool done =
                runSQLCommand2("set @enable = " + quote(enable)) &&
                runSQLCommand2("set character_set_client = " + event[1] + ", collation_connection = " + event[2]) &&
                runSQLCommand2("execute immediate @enable");
            // utf8 has to come back whatever happened, or the next event's names would be read
            // wrongly. If the stored way failed, as on a server without EXECUTE IMMEDIATE, the
            // plain statement is tried.
            if (!runSQLCommand2("set names utf8") || (!done && !runSQLCommand2(enable))) return false;
        }
        return true;
    });
}

bool CMySqlWrapper::FlushPrivileges() {
    return with_connection("FlushPrivileges", [&] { return runSQLCommand2("flush privileges"); });
}

bool CMySqlWrapper::GetCaseRule(int& rule) {
    return with_connection("GetCaseRule", [&] {
        if (!runSQLCommand("select @@lower_case_table_names")) return false;
        rule = atoi(m_resultList[0][0].c_str());
        return true;
    });
}

bool CMySqlWrapper::FoldRoutines() {
    constexpr unsigned NO_SUCH_TABLE = 1146; // some servers keep them elsewhere
    int rule = 0;
    // Asked before with_connection, since GetCaseRule uses that itself.
    if (!GetCaseRule(rule)) return false;
    // With rule 1 the server keeps names of databases in lower case, so only then are the rows
    // changed.
    if (rule != 1) return true;
    return with_connection("FoldRoutines", [&] {
        for (const char* table : {"mysql.proc", "mysql.event"}) {
            // IGNORE leaves a row as it is when its lower-case twin exists already, instead of
            // ending the update.
            if (!runSQLCommand2(std::string("update ignore ") + table + " set db = lower(db)") &&
                m_nError != NO_SUCH_TABLE)
                return false;
        }
        return true;
    });
}

bool CMySqlWrapper::GetTime(int64_t& seconds) {
    return with_connection("GetTime", [&] {
        if (!runSQLCommand("select unix_timestamp()")) return false;
        seconds = strtoll(m_resultList[0][0].c_str(), nullptr, 10);
        return true;
    });
}

bool CMySqlWrapper::HasLongTimes(bool& has_long_times) {
    return with_connection("HasLongTimes", [&] {
        // 4000000000 is in the year 2096, beyond 2147483647, where signed 32 bits end in 2038. A
        // server that can't go further answers NULL, and the comparison makes 0 of it.
        if (!runSQLCommand("select from_unixtime(4000000000) is not null")) return false;
        has_long_times = m_resultList[0][0] != "0";
        return true;
    });
}

bool CMySqlWrapper::KnowsZone(const std::string& time_zone, bool& is_known) {
    return with_connection("KnowsZone", [&] {
        // convert_tz gives NULL for a zone that the server doesn't know, also where its tables of
        // zones are empty.
        if (!runSQLCommand("select convert_tz('2024-02-29', '+00:00', " + quote(time_zone) + ") is not null"))
            return false;
        is_known = m_resultList[0][0] != "0";
        return true;
    });
}

bool CMySqlWrapper::GetTableNames(const std::string& database, std::set<std::string>& names) {
    return with_connection("GetTableNames", [&] {
        if (!runSQLCommand("show tables from " + quote_identifier(database))) return false;
        for (const auto& row : m_resultList) names.insert(row[0]);
        return true;
    });
}

bool CMySqlWrapper::GetBrokenViews(const std::string& database, std::map<std::string, std::string>& views) {
    return with_connection("GetBrokenViews", [&] {
        // A view behind a locked table might show no columns either and look broken. So the wait
        // is limited to 10 seconds, and runCompleteQuery turns a lock that lasts longer into a
        // failure.
        if (!runSQLCommand2("set session lock_wait_timeout = 10") ||
            !runCompleteQuery(select_broken_views(quote(database))))
            return false;
        for (const auto& row : m_resultList) views[row[0]] = row[1];
        return true;
    });
}

// An account may be that of several hosts, and a view may read others: only the server knows. A SELECT that is just prepared
// reads nothing.
bool CMySqlWrapper::GetViewsWithoutOwner(const std::string& database, std::vector<std::string>& names) {
    constexpr unsigned NO_SUCH_OWNER = 1449;
    names.clear();
    return with_connection("GetViewsWithoutOwner", [&] {
        if (!runSQLCommand2("set session lock_wait_timeout = 10") ||
            !runSQLCommand("select table_name from information_schema.views where table_schema = " + quote(database)))
            return false;
        for (const auto& row : std::vector(m_resultList)) {
            const std::string view = quote_identifier(database) + "." + quote_identifier(row[0]);
            // Preparing makes the server resolve the view and check its owner. A view that fails
            // for another reason than its owner isn't named.
            if (runSQLCommand2("prepare look from " + quote("select 1 from " + view))) continue;
            if (m_nError == NO_SUCH_OWNER) names.push_back(row[0]);
            // After the first lock there is no more waiting: 30 locked views take about 10 seconds
            // rather than 300.
            if (m_nError == LOCK_WAIT_TIMEOUT) runSQLCommand2("set session lock_wait_timeout = 0"); // for the others
        }
        return true;
    });
}

bool CMySqlWrapper::GetTablesWithoutTransactions(const std::string& database, std::vector<std::string>& names) {
    names.clear();
    return with_connection("GetTablesWithoutTransactions", [&] {
        // The join drops views, which have no engine.
        if (!runSQLCommand("select t.table_name from information_schema.tables t "
                           "join information_schema.engines e on e.engine = t.engine "
                           "where t.table_schema = " +
                           quote(database) + " and e.transactions <> 'YES'"))
            return false;
        for (const auto& row : m_resultList) names.push_back(row[0]);
        return true;
    });
}

bool CMySqlWrapper::GetVersionedTables(const std::string& database, std::vector<std::string>& names,
                                       bool& by_transactions) {
    names.clear();
    by_transactions = false;
    return with_connection("GetVersionedTables", [&] {
        const std::string where = (database.empty() ? NOT_MADE_UP : "table_schema = " + quote(database)) + " and ";
        if (!runSQLCommand2("set session lock_wait_timeout = 10") ||
            !runCompleteQuery("select concat(table_schema, '.', table_name) from information_schema.tables where " +
                              where + "table_type = 'SYSTEM VERSIONED'"))
            return false;
        for (const auto& row : m_resultList) names.push_back(row[0]);
        if (names.empty()) return true;
        // A ROW START column of type bigint holds numbers of transactions, otherwise it holds
        // times. One such column settles the answer, hence the limit. The query is skipped when no
        // table is versioned.
        if (!runCompleteQuery("select table_name from information_schema.columns where " + where +
                              "generation_expression = 'ROW START' and data_type = 'bigint' limit 1"))
            return false;
        by_transactions = !m_resultList.empty();
        return true;
    });
}

bool CMySqlWrapper::GetSequenceUsers(std::vector<std::pair<std::string, std::string>>& users) {
    users.clear();
    return with_connection("GetSequenceUsers", [&] {
        if (!runSQLCommand2("set session lock_wait_timeout = 10") ||
            !runCompleteQuery("select distinct table_schema from information_schema.tables where " + NOT_MADE_UP +
                              " and table_type = 'SEQUENCE'"))
            return false;
        // Walks a copy, because the query in the loop replaces m_resultList.
        for (const auto& sequence : std::vector(m_resultList)) {
            // The text to look for is nextval( with the quoted database and a dot, so that shop
            // doesn't match shop2. locate takes '%' and '_' in names literally, unlike LIKE.
            const std::string name = quote_identifier(sequence[0]) + ".";
            if (!runCompleteQuery("select distinct table_schema from information_schema.columns where locate(" +
                                  quote("nextval(" + name) + ", column_default)"))
                return false;
            for (const auto& row : m_resultList) users.emplace_back(row[0], sequence[0]);
        }
        return true;
    });
}

bool CMySqlWrapper::GetEndlessEvents(std::map<std::string, std::string>& events) {
    events.clear();
    return with_connection("GetEndlessEvents", [&] {
        if (!runSQLCommand("select event_schema, event_name from information_schema.events "
                           "where concat(event_definition, event_comment) like '%;;%'"))
            return false;
        // There is one entry for each database: of several such events the last one stays.
        for (const auto& row : m_resultList) events[row[0]] = row[1];
        return true;
    });
}

bool CMySqlWrapper::CutsResults(bool& cuts) {
    return with_connection("CutsResults", [&] {
        // The number is 2 to the power of 64, less 1: the highest value of this setting, which
        // means no limit. A lower one can cut the rows of a query.
        if (!runSQLCommand("select @@global.sql_select_limit < 18446744073709551615")) return false;
        cuts = m_resultList[0][0] != "0";
        return true;
    });
}

bool CMySqlWrapper::GetStrangeLetters(const std::string& database, std::vector<std::string>& columns) {
    static constexpr char FIRST_ROWS[] = "10000";
    columns.clear();
    return with_connection("GetStrangeLetters", [&] {
        if (!runSQLCommand("select table_schema, table_name, column_name, character_set_name from "
                           "information_schema.columns where " +
                           (database.empty() ? NOT_MADE_UP : "table_schema = " + quote(database)) +
                           // Each byte is a letter of these.
                           " and character_set_name not regexp '^(utf|ucs|latin|koi8|cp8|mac|keybcs)' and "
                           "(table_schema, table_name) not in (select table_schema, table_name from "
                           "information_schema.views)"))
            return false;
        const std::vector<std::vector<std::string>> all = std::move(m_resultList);
        if (!runSQLCommand2("set session lock_wait_timeout = 1")) return false;
        for (const auto& row : all) {
            const std::string column = quote_identifier(row[2]);
            // Turns the start of each text into utf8mb4 and back and compares the bytes: where
            // they differ, a letter doesn't survive the way. Only 10000 rows and 1000 characters
            // of each are looked at, and a column whose query fails is passed over, so an empty
            // list is no proof.
            if (runSQLCommand("select 1 from (select left(" + column + ", 1000) as " + column + " from " +
                              quote_identifier(row[0]) + "." + quote_identifier(row[1]) + " limit " + FIRST_ROWS +
                              ") rows_ where binary " + column + " <> convert(convert(" + column +
                              " using utf8mb4) using " + row[3] + ") limit 1") &&
                !m_resultList.empty())
                columns.push_back(row[0] + "." + row[1] + "." + row[2]);
        }
        return true;
    });
}

bool CMySqlWrapper::GetRoundedTables(std::vector<std::string>& names) {
    names.clear();
    // The server sends such a float with about 6 digits: 1234567 arrives as 1234570. One with
    // declared decimals, such as float(10,2), has a numeric_scale and isn't listed.
    return get_names("GetRoundedTables",
                     "select distinct concat(table_schema, '.', table_name) from information_schema.columns "
                     "where data_type = 'float' and numeric_scale is null and "
                     "table_schema not in ('information_schema', 'performance_schema', 'sys', 'mysql')",
                     names);
}

bool CMySqlWrapper::GetCharacterSets(std::map<std::string, std::string>& sets) {
    return with_connection("GetCharacterSets", [&] {
        // By it depends where a text ends, and the server that gets this one may have another.
        if (!runSQLCommand2("set sql_mode = ''") ||
            !runSQLCommand("select schema_name, default_character_set_name, default_collation_name "
                           "/*M!100502 , schema_comment */ from information_schema.schemata"))
            return false;
        for (const auto& row : m_resultList) {
            sets[row[0]] = "/*!40101 ALTER DATABASE CHARACTER SET " + row[1] + " COLLATE " + row[2] + " */;\n";
            // Servers that take the marked part of the query for a comment answer with three
            // columns, and then there is nothing to add.
            if (row.size() < 4 || row[3].empty()) continue;
            std::string comment = quote(row[3]);
            // A star and a slash in the text would end the surrounding comment early. The
            // backslash put between them is dropped when the server reads the string. That needs
            // an sql_mode in which backslashes escape, so the text below sets an empty one and
            // puts the old one back afterwards.
            for (size_t end; (end = comment.find("*/")) != comment.npos;) comment.insert(end + 1, "\\");
            sets[row[0]] += "/*M!100502 SET @mode = @@sql_mode, sql_mode = '' */;\n"
                            "/*M!100502 ALTER DATABASE COMMENT " +
                            comment + " */;\n/*M!100502 SET sql_mode = @mode */;\n";
        }
        return true;
    });
}

// --- Binary logs --------------------------------------------------------------------------------------------------------

bool CMySqlWrapper::ShowCurrentLog() {
    constexpr unsigned SYNTAX_ERROR = 1064;
    // Only a syntax error leads to the newer form. Another failure, such as a missing right, is
    // final.
    return runSQLCommand(szSqlCmd_ShowCurBinLog) ||
           (m_nError == SYNTAX_ERROR && runSQLCommand(szSqlCmd_ShowCurBinLog_Newer));
}

bool CMySqlWrapper::GetBinLogs(BinLogList& logs) {
    logs = {};
    return with_connection("GetBinLogs", [&] {
        if (!ShowCurrentLog()) return false;
        if (m_resultList.empty()) return true; // without logging the other question is an error
        logs.current = m_resultList[0][0];
        if (!runSQLCommand(szSqlCmd_ShowAllBinLog)) return false;
        for (const auto& row : m_resultList)
            logs.all.push_back({row[0], row.size() > 1 ? strtoull(row[1].c_str(), nullptr, 10) : 0});
        return true;
    });
}

bool CMySqlWrapper::GetAllBinLogFiles(std::vector<std::string>& names) {
    names.clear();
    BinLogList logs;
    if (!GetBinLogs(logs)) return false;
    for (const BinLog& log : logs.all) {
        // The current log is left out, as the server still writes to it.
        if (log.name != logs.current) names.push_back(log.name);
    }
    PLUGIN_LOG(PL_DEBUG, "vtBinLogFiles.size = %d.", static_cast<int>(names.size()));
    return true;
}

bool CMySqlWrapper::GetLogGaps(std::string& why) {
    why.clear();
    return with_connection("GetLogGaps", [&] {
        if (!ShowCurrentLog()) return false;
        for (const auto& row : m_resultList) {
            // These two columns list the databases that are logged and those that are ignored;
            // both empty means that nothing is left out.
            if (row.size() > 3 && !(row[2] + row[3]).empty())
                why = "The server's settings binlog-do-db and binlog-ignore-db leave out databases.";
        }
        // Without logging there are no rows, and why stays empty. A server that doesn't know this
        // setting isn't asked any further.
        if (m_resultList.empty() || !runSQLCommand("select @@log_slave_updates")) return true;
        // The server also logs what it receives, so it doesn't matter whether it is a replica.
        if (!m_resultList.empty() && m_resultList[0][0] != "0") return true;
        // A server may have several masters, but not each one knows that question.
        if ((runSQLCommand("show all slaves status") || runSQLCommand("show slave status") ||
             runSQLCommand("show replica status")) &&
            !m_resultList.empty())
            why = "The server is a replica, and without its setting log-slave-updates it logs nothing of what it "
                  "receives.";
        return true;
    });
}

bool CMySqlWrapper::PurgeBinLogs(const std::string& first_kept) {
    // The server deletes the logs before the named one, which itself stays: with binlog.000005
    // those up to binlog.000004 go.
    return with_connection("PurgeBinLogs", [&] { return runSQLCommand2(szSqlCmd_PurgeBinLog + quote(first_kept)); });
}
