// Picks from a binary log what a restore still needs: events behind the point that each restored database has reached, and
// none of the databases that the restore didn't bring back. The result is a log again, for the server's own tool to decode.
//
// The tool's own choice by database goes by the one that a statement was run from, so it would miss "TRUNCATE shop.orders"
// and take "UPDATE other.t" for the wrong one; and it knows one starting point for all.
//
//     log       4 bytes "\xfe" "bin", then events
//     event     time 4, type 1, server 4, length 4, next position 4, flags 2; the type's own head; content; CRC32 4 if the
//               first event says so. Numbers are little-endian.
#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "plugins/mysql/log_state.h"

class LogFilter {
public:
    // `restored`: when no dump was ever restored here, everything passes. `on_server`: the databases that are there now.
    // `stop`: the first event of this second or a later one ends the replay; 0: none does.
    LogFilter(const RestoredInstance& restored, const std::vector<std::string>& on_server, time_t stop);

    // Gives all that is wanted of the log to `write`. False when that fails (then error() is empty) or the log is damaged.
    bool run(const std::string& path, const std::string& log, const std::function<bool(const char*, size_t)>& write);

    const std::string& error() const { return error_; }
    bool is_stopped() const { return stopped_; }

    // How far the databases reach once the result is in the server, those that the log has created among them.
    const RestoredInstance& reached() const { return restored_; }

    // Those whose changes were left out although they aren't on the server: nobody has them.
    const std::set<std::string>& left_out() const { return left_out_; }

    // Those that statements have read and that weren't restored: what they hold now may lead to another result than then.
    const std::set<std::string>& read_as_they_are() const { return read_as_they_are_; }

private:
    struct Layout;

    bool pass(const std::string& event, const Layout& layout, int64_t start);
    bool pass_statement(const std::string& event, const Layout& layout, int64_t start);
    bool pass_rows(const std::string& event, const Layout& layout);
    bool wants(const std::string& database, int64_t start);
    void note_sources(const std::string& statement);
    bool put(const std::string& event);
    bool flush();
    bool fail(const std::string& error);
    void set_reached(const LogPosition& position);

    RestoredInstance restored_;
    const std::set<std::string> on_server_;
    std::set<std::string> others_; // of these, those that weren't restored
    const time_t stop_;
    std::string log_;
    const std::function<bool(const char*, size_t)>* write_ = nullptr;

    std::string out_;       // not yet written
    std::string beginning_; // of a transaction that has nothing to keep so far
    std::string settings_;  // for the next statement
    int64_t group_ = -1;    // where the open transaction begins
    std::string next_;      // the log that follows

    std::map<uint64_t, bool> tables_; // of the current change of rows: whether they are wanted
    bool mixed_ = false;              // some are, others not
    std::string last_rows_;           // held back then: it may have to be marked as the last one

    bool stopped_ = false;
    std::set<std::string> left_out_;
    std::set<std::string> read_as_they_are_;
    std::string error_;
};

// The databases that a statement may change which was run from `current`: "mysql" for one about accounts.
std::set<std::string> changed_databases(const std::string& statement, const std::string& current);
