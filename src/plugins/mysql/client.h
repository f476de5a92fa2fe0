// A plug-in's only road to the SQL interface of a server: a set of parameters, one connection at a time, one statement at a
// time. Each of the longer operations opens a connection of its own and closes it again. A wrapper is one thread's; only
// interrupt() may come from another one.
#pragma once

#include <mysql.h>

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

inline constexpr unsigned LOCK_WAIT_TIMEOUT = 1205; // the server's number for it

struct BinLog {
    std::string name;
    unsigned long long size = 0;
};

// What a server says of its logs. Without logging there is no current one.
struct BinLogList {
    std::string current;
    std::vector<BinLog> all; // the oldest first, the current one too

    bool has(const std::string& name) const;
};

class CMySqlWrapper {
public:
    CMySqlWrapper();
    ~CMySqlWrapper();
    CMySqlWrapper(const CMySqlWrapper&) = delete;
    CMySqlWrapper& operator=(const CMySqlWrapper&) = delete;

    // Empty texts become "localhost", "root", no password and the database "mysql". "localhost" is reached through the
    // socket file, any other host through the port. A password of one blank is none.
    void SetDBParam(const std::string& host, const std::string& user, const std::string& password,
                    const std::string& database, unsigned port, const std::string& socket_file);
    void SetDBName(const std::string& database);

    // All answer false after a failure, which getSqlErrorLog() then tells.
    bool openConnection();
    void destroyConnection();
    // From now on one connection serves all operations, as long as the parameters are the same: it goes on when the server
    // has another password for the login.
    bool keepConnection();
    bool runSQLCommand(const std::string& statement);  // keeps the rows for getResult()
    bool runSQLCommand2(const std::string& statement); // for one that returns none
    // An answer from information_schema leaves out what is locked for too long, with no more than a warning. Fails then.
    bool runCompleteQuery(const std::string& statement);
    bool getConnectionStatus() const { return IsConnected; }
    std::string getSqlErrorLog() const { return m_strSqlErrorLog; }
    unsigned getErrorNumber() const { return m_nError; } // the server's, of the last statement
    const std::vector<std::vector<std::string>>& getResult() const { return m_resultList; }

    bool GetAllDatabases(std::vector<std::string>& names);
    bool GetAllDatabases(std::string& names);           // each followed by '&'
    bool GetAllTables(std::vector<std::string>& names); // of the current database
    bool GetAllTables(std::string& names);
    bool GetDBListJsonStr(std::string& json);
    bool GetDBTableListJsonStr(std::string& json);
    bool CreateDatabase(const std::string& name); // unless it exists
    // Switches events on, by their databases and names, but for those that are off for good.
    bool EnableEvents(const std::set<std::pair<std::string, std::string>>& events);
    bool FlushPrivileges();
    // Whether the server has the database, or the table of it when one is named.
    bool IsThere(const std::string& database, const std::string& table, bool& is_there);
    bool GetCaseRule(int& rule); // the server's lower_case_table_names: unless it is 0, Shop and shop are one database
    // After tables of "mysql" have come from another server: one that writes names of databases in small letters finds
    // routines and events only under these.
    bool FoldRoutines();
    bool GetTime(int64_t& seconds); // by the server's clock
    // Whether its times go on behind the year 2038. Present rows of system-versioned tables last until the last one that a
    // server knows, and are past to a server that knows later ones.
    bool HasLongTimes(bool& has_long_times);
    bool KnowsZone(const std::string& time_zone, bool& is_known);
    // What gives each database its character set again, and its comment.
    bool GetCharacterSets(std::map<std::string, std::string>& sets);

    bool ShowCurrentLog(); // keeps name and position for getResult(), with an open connection; no row without logging
    bool GetBinLogs(BinLogList& logs);
    bool GetAllBinLogFiles(std::vector<std::string>& names); // but the current one
    bool PurgeBinLogs(const std::string& first_kept);        // removes those before it

    std::string quote(const std::string& text); // as a text in a statement; with an open connection

    bool GetTableNames(const std::string& database, std::set<std::string>& names); // views too

    // Views of a database that refer to what isn't there any more, each with its query: the dump tool fails at them.
    bool GetBrokenViews(const std::string& database, std::map<std::string, std::string>& views);

    // Views of a database that read with the rights of an account that is gone: nobody can lock them.
    bool GetViewsWithoutOwner(const std::string& database, std::vector<std::string>& names);

    // Tables of a database whose rows no transaction keeps as they are.
    bool GetTablesWithoutTransactions(const std::string& database, std::vector<std::string>& names);
    // System-versioned tables of a database, or of all for an empty name, each with its database. `by_transactions`: the
    // versions of some count transactions, not times.
    bool GetVersionedTables(const std::string& database, std::vector<std::string>& names, bool& by_transactions);
    // The databases whose tables take numbers from sequences, each with the sequence's database.
    bool GetSequenceUsers(std::vector<std::pair<std::string, std::string>>& users);
    // Databases with an event that the dump tool never ends at, each with the event.
    bool GetEndlessEvents(std::map<std::string, std::string>& events);
    // Whether the server's own settings end the answers to the dump tool early, which can't tell it otherwise.
    bool CutsResults(bool& cuts);
    // Columns of a database, or of all for an empty name, with bytes that aren't letters of their character set: the dump
    // tool saves these as "?". It looks at the beginning of each table.
    bool GetStrangeLetters(const std::string& database, std::vector<std::string>& columns);
    // Tables with numbers that the dump tool rounds, each with its database.
    bool GetRoundedTables(std::vector<std::string>& names);

    // Why the server's logs don't hold all changes of its databases; empty when they do.
    bool GetLogGaps(std::string& why);

    // Ends the connection under a statement that waits, which then fails, and refuses new ones. From any thread.
    void interrupt();

private:
    template<class Work>
    bool with_connection(const char* name, Work work);
    bool get_names(const char* name, const char* statement, std::vector<std::string>& names);
    void disconnect();
    bool send(const std::string& statement);
    bool fail(const std::string& text);

    bool IsConnected = false, is_kept_ = false;
    std::vector<std::vector<std::string>> m_resultList;
    MYSQL mySQLClient;
    unsigned m_nPort = 3306;
    std::string m_strHost = "localhost";
    std::string m_strUserName;
    std::string m_strPassword;
    std::string m_strDBName = "mysql";
    std::string m_strSocketFile;
    std::string m_strSqlErrorLog;
    unsigned m_nError = 0;

    std::mutex mutex_; // guards these
    int socket_ = -1;  // of the open connection
    bool interrupted_ = false;
};

// Whether the server makes this database up itself: it can be neither saved nor loaded.
bool is_made_up(const std::string& database);

// Asks for the names and queries of a database's views that refer to what isn't there any more: they have no columns. The
// database as a quoted text.
std::string select_broken_views(const std::string& database);

// The name as an identifier in a statement.
std::string quote_identifier(const std::string& name);
