// The dumps of all databases of an instance, of one moment:
//
//   - Where the server has a lock for that, nothing can be made, changed or dropped until the end, be it a table, trigger,
//     procedure, event or view. It stops writes to some tables without transactions, too: where there are such ones it ends
//     when they are set aside. A table that is changed or gone by the time when the dump tool comes to it is missing, and named.
//   - For the moment all writes of the server stand still, just as long as it takes to begin a transaction that goes on seeing
//     it, and to set aside what changes otherwise: accounts, and tables without transactions. That goes to a nameless file.
//     A tool that has nothing to say meanwhile waits for a table, and that perhaps for a write: all locks go, and it begins
//     anew later.
//   - Then one run of the dump tool reads all databases in that transaction. Its output is cut at each database while it goes
//     by; what was set aside follows.
#pragma once

#include <chrono>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "plugins/mysql/commands.h"
#include "plugins/mysql/job.h"
#include "plugins/mysql/log_filter.h"

// In a preface, each with what follows:
inline constexpr char MOMENT[] = "-- Moment: ";                             // seconds since 1970
inline constexpr char TWINS[] = "-- Not for lower_case_table_names != 0: "; // tables that are one to such a server

// Whether dump options leave out this table or view, DATABASE.NAME.
bool is_ignored(const std::vector<std::string>& options, const std::string& table);

// The line of TWINS for these tables of a database, but for those that the dump options leave out; empty when there are none.
std::string describe_twins(const std::string& database, const std::set<std::string>& tables,
                           const std::vector<std::string>& options);

// Says that these views, each with its query, aren't saved.
void tell_broken_views(mysql_fd_context_t* context, const std::string& database,
                       const std::map<std::string, std::string>& views);

class InstanceDump {
public:
    explicit InstanceDump(mysql_fd_context_t* context) : context_(context) {}
    ~InstanceDump();

    // Finds the moment. `log`: the server's current log, empty without logs. False after a failure, which `error` tells.
    bool begin(const std::vector<std::string>& databases, const std::string& log, std::string& error);

    // What stands before the dump of a database: where the logs go on from it, and the database's character set.
    std::string preface(const std::string& database) const;

    // Databases that the server makes up itself or never changes aren't here: the tool dumps them one by one.
    bool has(const std::string& database) const { return items_.count(database); }

    // The next bytes of a database's dump, 0 behind the last one, -1 after a failure. Databases come in the order of begin().
    ssize_t read(const std::string& database, char* buffer, size_t size, std::string& error);

private:
    using Tables = std::vector<std::string>;
    struct Range {
        int64_t begin, end;
    };
    struct Item {
        Tables tables, views, with_triggers;
        std::map<std::string, std::string> broken_views; // with their queries
        Tables written, held; // without transactions; the lock of definitions stops writes to the latter
        bool has_routines = false, has_events = false;
        std::map<std::string, bool> seen; // the tables as the tool's comments name them, and whether they came by whole
        std::string preface;              // not yet read
        bool is_in_main = false;
        std::deque<Range> aside; // in the file
    };

    bool query(const std::string& statement, std::string& error);
    bool list_all(std::string& error);
    bool list_tables(std::string& error);
    bool set_broken_views_apart(std::string& error);
    bool list_definitions(std::string& error);
    bool weigh_uncovered(std::string& error);
    bool stop_writes(std::string& error);
    void keep_locks();
    void release_locks();
    void count_stop();
    bool let_write(std::string& error);
    bool hold_definitions(bool is_patient, std::string& error);
    void let_change();
    bool make_way();
    bool is_in_vain();
    bool stop_all(std::string& error);
    bool find_moment(const std::string& log, std::string& error);
    bool keep_moment(std::string& error);
    bool is_quiet(const std::string& log, const std::set<std::string>& prepared);
    std::set<std::string> prepared_transactions();
    ssize_t read_soon(Tool& tool, char* buffer, size_t size, int seconds, std::string& error);
    bool start_main(std::string& error);
    bool begin_main(std::string& error);
    bool set_aside(bool (InstanceDump::*part)(const std::string&, const Item&, std::string&), std::string& error);
    bool set_aside_written(const std::string& database, const Item& item, std::string& error);
    bool set_aside_held(const std::string& database, const Item& item, std::string& error);
    bool run_aside(const char* form, const std::string& database, const Tables& names, std::string& error);

    bool fill(int seconds, std::string& error);
    ssize_t read_part(char* buffer, size_t size, std::string& error);
    ssize_t read_main(const std::string& database, char* buffer, size_t size, std::string& error);
    bool end_main(std::string& error);
    bool note_table(std::string_view comment, Item& item);
    void tell_missing(const std::string& database, const Item& item);
    void tell_changes(const std::string& what);

    mysql_fd_context_t* const context_;
    std::map<std::string, Item> items_;
    std::map<std::string, std::string> character_sets_;
    std::string position_; // in the logs, as a comment

    LogFilter ended_logs_{{"nothing", {}}, {}, 0}; // takes no event, but knows the temporary tables up to here:
    uint64_t last_ended_log_ = 0;

    bool is_guarded_ = false;   // the definitions are held
    bool is_listed_ = false;    // and have been since they were listed
    bool stops_tables_ = false; // which lets writes to some tables wait
    bool is_busy_ = false;      // the last step failed since somebody else had a lock
    int tries_ = 0;             // that failed so
    std::optional<std::chrono::steady_clock::time_point> stopped_since_; // writes stand still
    std::chrono::steady_clock::duration writes_waited_{};
    std::chrono::steady_clock::time_point last_sign_; // to the sessions that hold the locks

    std::unique_ptr<ToolCommand> command_; // its password file lasts as long as the tool
    std::shared_ptr<Tool> main_;
    std::vector<std::string> main_databases_;
    size_t current_ = 0;    // of these; the one at work
    std::string text_;      // read from the tool
    size_t at_ = 0;         // what is before it was handed out
    size_t clear_ = 0;      // up to here there is no comment
    std::string table_;     // the one at work
    bool is_newer_ = false; // it was made after the moment, and is left out
    bool is_main_over_ = false;
    int aside_file_ = -1;
};
