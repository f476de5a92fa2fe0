// Reads statements of a server's log as far as it takes to know what they change.
#pragma once

#include <set>
#include <string>
#include <utility>
#include <vector>

// The words of a statement: names without their quotes, single characters for the rest. Comments are skipped, but for those
// that the server executes.
class Words {
public:
    // The text must outlive this. `escapes`: a backslash does, in texts.
    explicit Words(const std::string& text, size_t begin = 0, bool escapes = true)
        : text_(&text), at_(begin), escapes_(escapes) {}

    struct Word {
        std::string text;
        char quote = 0; // the sign around it: it is a name or a text, whatever it says
        size_t begin = 0, end = 0;

        bool is(const char* keyword) const;
        bool is_end() const { return begin == end; }
    };
    Word next();
    Word peek() const { return Words(*this).next(); }

private:
    void skip();

    const std::string* text_;
    size_t at_;
    bool escapes_;
};

// The database and name of something.
using FullName = std::pair<std::string, std::string>;

struct Made {
    std::string kind; // as a DROP calls it, in small letters
    FullName name;
    bool may_exist = false; // the statement has IF NOT EXISTS
    FullName from = {};     // what a renamed table was called before
    bool replaces = false;  // the statement removes what has the name
};

struct Changes {
    bool is_known = true;            // false: nobody can say what the statement changes
    bool is_temporary = false;       // makes or drops tables that only its session sees
    std::set<std::string> databases; // "mysql" for accounts, "" for a missing current one. None: it changes no data
    bool is_of_rows = false;         // of some tables, and no more
    std::set<FullName> tables;       // that are named in their places
    bool makes_database = false;
    std::vector<Made> made; // tables, views, procedures, functions and events that are new under these names
};

// What a statement may change that was run while `current` was the chosen database.
Changes find_changes(const std::string& statement, const std::string& current);

// The text of a statement that would make an event or switch it on, with `state` in the place of that; `held` gets the event, with an empty
// database where the statement leaves it to the chosen one.
// Other statements come back as they are.
std::string with_event_state(const std::string& statement, const std::string& state, std::set<FullName>& held,
                             bool escapes = true);

// The text of a statement that would make a procedure, a function or a package, so that it takes the place of one that is there:
// rights on that one stay, which a DROP would end. For MariaDB. Other statements come back as they are.
std::string with_replacement(const std::string& statement, bool escapes = true);

// The text of a statement that would make a trigger, without the database that may stand in front of its name and its table's.
// Other statements come back as they are.
std::string without_trigger_database(const std::string& statement, bool escapes = true);

// The databases that the body of a trigger or a function changes, which belongs to `current`.
std::set<std::string> find_changes_within(const std::string& body, const std::string& current);

// As the server writes names of databases and tables when it tells no letters apart by their case.
std::string lower_case(const std::string& name);
