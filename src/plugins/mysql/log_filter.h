// Picks from binary logs what a restore still needs: events behind the point that each restored database has reached, and
// none of the databases that the restore didn't bring back. The result is a log again, for the server's own tool to decode.
//
// The tool's own choice by database goes by the one that a statement was run from, so it would miss "TRUNCATE shop.orders"
// and take "UPDATE other.t" for the wrong one; and it knows one starting point for all.
//
// Where all databases of a server came back from one moment, everything behind it passes. Else each statement has to be
// placed by what it changes; one that can't be is left out, and named.
#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "plugins/mysql/loader.h"
#include "plugins/mysql/log_state.h"
#include "plugins/mysql/statement.h"

// What is on the server that the logs are replayed into. Names are as fold() gives them.
struct ReplayTarget {
    std::vector<std::string> databases;
    bool folds_case = false; // it tells no letters of names apart by their case
    // Where a statement would change databases that nobody restored, by triggers and functions: the table or function, by
    // its database and name, and what it changes.
    std::map<FullName, std::string> strays;
    // Tables of restored databases that stood there before the restore: where a log makes one of that name, it takes their
    // place.
    std::set<FullName> older = {};
    // Where the server knows later times than the saved one: its system-versioned tables, see CMySqlWrapper::HasLongTimes().
    bool has_long_times = false;
    std::set<FullName> with_history = {};
    // Whether the server can do what a session with this time zone has done. Not set: it can.
    std::function<bool(const std::string& zone)> knows_zone = {};

    std::string fold(const std::string& name) const { return folds_case ? lower_case(name) : name; }
};

inline constexpr char HELD_EVENT[] = "DISABLE ON SLAVE"; // in the place of ENABLE, until a restore is done

// One of these for all logs of a restore: a transaction may be prepared in one log and committed in another one.
class LogFilter {
public:
    // `restored`, with names as fold() gives them: when no dump was ever restored here, everything passes. `stop`: the first
    // event of this second or a later one ends the replay; 0: none does.
    LogFilter(const RestoredInstance& restored, const ReplayTarget& target, time_t stop);

    // Gives all that is wanted of the log to `write`. False when that fails (then error() is empty), or the log can't be read.
    bool run(const std::string& path, const std::string& log, const std::function<bool(const char*, size_t)>& write);

    const std::string& error() const { return error_; }
    bool is_stopped() const { return stopped_; }

    // What was wanted but can't be replayed, since the last call.
    Refusals take_refusals() { return std::exchange(refusals_, {}); }

    // How far the databases reach once the results are in the server, those that the logs have created among them.
    const RestoredInstance& reached() const { return restored_; }

    // Those whose changes were left out: they weren't restored with the others.
    const std::set<std::string>& left_out() const { return left_out_; }

    // Those that statements have read and that weren't restored: what they hold now may lead to another result than then.
    const std::set<std::string>& read_as_they_are() const { return read_as_they_are_; }

    // Dumps were of different moments, and statements from between have run for some of the databases alone.
    bool is_between() const { return is_between_; }

    // Events that would have been switched on, by their databases and names: they are on when the restore is done.
    const std::set<FullName>& held_events() const { return held_; }

    // Only looks whether sessions have temporary tables at the end of the log, which is in no restored database.
    bool leaves_temporary_tables(const std::string& path, const std::string& log);

private:
    struct Layout;
    struct Statement;
    using Thread = uint32_t;

    bool pass(const std::string& event, int64_t start);
    bool pass_statement(const std::string& event, int64_t start);
    bool pass_transaction(const Statement& statement, const Words::Word& verb, const Words::Word& word, int64_t start);
    std::string place(const Statement& statement, const Changes& changes, int64_t start, bool& wanted);
    std::string find_obstacle(const Statement& statement, const Changes& changes) const;
    std::string pass_temporary(Statement& statement, const Changes& changes, int64_t start, bool& wanted);
    void note_temporary(const Statement& statement, const Changes& changes);
    bool end_sessions();
    bool pass_change(Statement& statement, const Changes& changes, int64_t start);
    bool pass_rows(const std::string& event);
    void note_history(const Statement& statement, const Changes& changes);
    std::string prolong_rows(const std::string& event) const;
    bool collect(const std::string& event, int64_t start);
    bool pass_prepared(const std::string& name, int64_t start);
    bool finish_transaction(const std::string& event);

    bool is_behind(int64_t start) const; // some restored database lacks what stands there
    bool wants(const std::string& database, int64_t start);
    std::string find_strays(const Statement& statement, const Changes& changes) const;
    void note_sources(const std::string& statement);
    bool put(const std::string& event);
    void add(const std::string& events);
    bool flush();
    bool fail(const std::string& error);
    void set_reached(const LogPosition& position);
    std::string fold(const std::string& name) const { return target_.fold(name); }

    RestoredInstance restored_;
    ReplayTarget target_;
    const std::set<std::string> on_server_;
    std::set<std::string> others_; // of these, those that weren't restored
    const time_t stop_;
    std::string log_;
    const std::function<bool(const char*, size_t)>* write_ = nullptr;
    const Layout* layout_ = nullptr;

    std::string out_;       // not yet written
    std::string chosen_;    // the database that the tool has had the client choose
    std::string beginning_; // of a transaction that has nothing to keep so far
    std::string settings_;  // for the next statement
    int64_t group_ = -1;    // where the open transaction begins
    std::string next_;      // the log that follows

    std::map<uint64_t, bool> tables_; // of the current change of rows: whether they are wanted
    std::set<uint64_t> with_history_; // of these tables, those whose rows say until when they count
    bool mixed_ = false;              // some are, others not
    std::string last_rows_;           // held back then: it may have to be marked as the last one

    // Transactions in two steps: what they do counts from the second one on. Events without their checksums.
    using Events = std::vector<std::string>;
    std::map<std::string, Events> prepared_;
    Events collected_; // of the one that is being prepared; begins with what began it
    std::string collected_name_;

    // Temporary tables that were made before the dump, by their sessions: nobody has their rows.
    std::map<Thread, std::set<FullName>> lost_;

    // Those that the replay has open, each with the event that drops it.
    std::map<Thread, std::map<FullName, std::string>> open_;

    bool stopped_ = false, is_between_ = false;
    std::set<std::string> left_out_, read_as_they_are_;
    std::set<FullName> held_;
    std::set<FullName> renamed_; // what tables may be called since: no RENAME says whether it has done anything
    Refusals refusals_;
    std::string error_;
};
