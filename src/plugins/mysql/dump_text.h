// What changes in the text of a dump on its way into a server:
//
//   views              are cut out: they may read databases that come back only later. Those of a copy read the copy
//   events             are made switched off, as the caller says: what they do would come on top of what is restored
//   tables             take the place of views that have their names by now, and are locked while their rows come, with those
//                      that refer to them: what an application has written until then goes, and it waits for the rest
//   procedures         and functions replace the ones that are there: rights on these don't outlive a DROP
//   columns of places  are loaded as bytes where they may hold '', which the server puts there itself and takes from nobody
//   ALTER DATABASE     loses the name, and so do triggers and the database's own sequences that give numbers to its tables: a dump
//                      is also loaded under another one, while the first database lives
//   present rows       of system-versioned tables last until the end of time that this server knows, as the caller says
//   the SQL mode       takes any date that the saved server has taken: the dump tool's own would make some of them zero
//
// Procedures and triggers hold whatever their authors wrote, also lines that look like the dump tool's own. So the text
// between the tool's two DELIMITER lines is read as the client reads it.
#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "plugins/mysql/statement.h"

struct View {
    FullName name;
    std::string statements; // that make it, in any session
};

class DumpText {
public:
    // `database`: that was dumped as a whole. `has_long_times`: see CMySqlWrapper.
    explicit DumpText(std::string event_state, std::string database = "", bool has_long_times = false)
        : event_state_(std::move(event_state)), database_(std::move(database)), has_long_times_(has_long_times) {}

    // Returns what has to be written after this piece: valid until the next call, or as long as the piece is.
    std::string_view pass(std::string_view piece);
    std::string_view finish(); // the rest, behind the last piece

    const std::set<FullName>& held_events() const { return held_; } // those that the dump would have switched on

    // Two tables of the dump whose names differ only in the case of their letters; empty as long as there are none.
    const std::string& twins() const { return twins_; }

    // Tables, views and sequences whose places the last piece takes.
    const std::vector<std::string>& replaced() const { return replaced_; }

    // What was cut out, for `database`. `head`: the beginning of the dump, with its settings. `source`: the saved database.
    // `folds_names`: the server takes Shop and shop for one.
    std::vector<View> views(const std::string& database, const std::string& head, const std::string& source,
                            bool folds_names = false) const;

private:
    bool pass_line();
    bool pass_bodies();
    std::string changed(const std::string& statement);
    std::string make_table(const std::string& name, std::string statement);
    std::string take_places_as_bytes(std::string& statement);
    void note_options(const std::string& statement, bool is_replaced);
    size_t prolong_rows(size_t end);
    std::string lock_table();
    std::string end_table();

    const std::string event_state_, database_;
    const bool has_long_times_;
    std::string text_, ready_; // still to be looked at, and done with
    bool in_bodies_ = false;   // between the DELIMITER lines
    bool in_views_ = false;
    bool escapes_ = true; // a backslash in a text does, in the mode of the next statements
    std::string views_;
    std::set<FullName> held_;
    std::vector<std::string> replaced_;
    std::map<std::string, std::string> tables_; // by their names in small letters
    struct Table {
        std::string name = {}, quoted = {};
        std::string locks = {}; // what is to be locked for its rows, if it can be
        bool is_innodb = false;
        bool has_history = false;     // it is system-versioned
        std::string end = {};         // how its rows say that they are present, where this server says it otherwise
        std::string behind_rows = {}; // what makes its columns what they were
    };
    Table table_; // that the dump has dropped or made last
    bool is_locked_ = false;
    std::string twins_;
};
