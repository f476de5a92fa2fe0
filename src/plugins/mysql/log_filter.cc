// Picks the events of a binary log that a restore still needs.
#include "plugins/mysql/log_filter.h"

#include <sys/stat.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>
#include <stdexcept>

#include "plugins/mysql/log_events.h"

namespace {

constexpr size_t OUT_SIZE = 1 << 16;
constexpr char BEGIN[] = "START TRANSACTION";        // which means the same in every sql_mode
constexpr char NO_DATABASE[] = "information_schema"; // in which nothing can be made or changed

bool is_rows(uint8_t type) {
    return (type >= ROWS_FIRST && type < ROWS_FIRST + 3) || (type >= ROWS2_FIRST && type < ROWS2_FIRST + 3) ||
           type == PARTIAL_ROWS || (type >= PACKED_ROWS_FIRST && type < PACKED_ROWS_FIRST + 6);
}

void put_number(std::string& bytes, size_t at, size_t size, uint64_t value) {
    for (size_t i = 0; i < size; i++) bytes[at + i] = static_cast<char>(value >> 8 * i);
}

uint8_t type_of(const std::string& event) {
    return static_cast<uint8_t>(event[4]);
}

// Makes the checksum at the end of a changed event right.
void seal(std::string& event, size_t checksum) {
    size_t size = event.size() - checksum;
    put_number(event, size, checksum, crc32(0, reinterpret_cast<const Bytef*>(event.data()), static_cast<uInt>(size)));
}

} // namespace

// --- Events -------------------------------------------------------------------------------------------------------------

// What the first event tells of the others.
struct LogFilter::Layout {
    size_t checksum = 0;    // bytes at the end of each event
    std::string head_sizes; // of the types' own heads, from type 1 on
    bool is_closed = true;
    bool is_mariadb = false;
    bool logs_new_tables_only = false; // no CREATE TABLE IF NOT EXISTS that found one

    size_t content(uint8_t type) const {
        return HEAD + (type <= head_sizes.size() && type > 0 ? static_cast<uint8_t>(head_sizes[type - 1]) : 0);
    }

    // Gives an event its length and its checksum, which it doesn't have yet.
    std::string finish(std::string event) const {
        event.append(checksum, 0);
        put_number(event, 9, 4, event.size());
        seal(event, checksum);
        return event;
    }

    // A statement without a database in the place of another event. In that of one that also numbers its transaction:
    // replayed ones get new numbers, or the server's own logs would count backwards.
    std::string statement(const std::string& other, const char* text, const std::string& database = "") const {
        std::string event = other.substr(0, HEAD);
        event.append(content(QUERY) - HEAD, 0).append(database).append(1, 0).append(text);
        event[4] = QUERY;
        event[HEAD + 8] = static_cast<char>(database.size());
        put_number(event, 17, 2, 0);
        return finish(event);
    }

    bool read(const std::string& event) {
        constexpr size_t VERSION = HEAD + 2, SIZES = HEAD + 2 + 50 + 4 + 1;
        if (type_of(event) != FORMAT || event.size() < SIZES + 20) return false;
        std::string version = event.substr(VERSION, 50);
        int major = 0, minor = 0;
        sscanf(version.c_str(), "%d.%d", &major, &minor);
        is_mariadb = version.find("MariaDB") != version.npos;
        logs_new_tables_only = is_mariadb && major >= 10;
        bool has_algorithm = major > 5 || (major == 5 && minor >= 6) || is_mariadb;
        if (has_algorithm && event[event.size() - 5] == 1) checksum = 4;
        head_sizes = event.substr(SIZES, event.size() - SIZES - (has_algorithm ? 5 : 0));
        is_closed = !(number(event, 17, 2) & NOT_CLOSED);
        return true;
    }
};

// One byte with the size of the length, the length, and what zlib has made of the text.
static bool unpack(std::string& text) {
    constexpr uLongf MOST = 1100; // times the size: zlib can't do more
    size_t length_size = text.empty() ? 0 : text[0] & 7;
    if (text.size() <= 1 + length_size) return false;
    uLongf length = 0;
    for (size_t i = 1; i <= length_size; i++) length = length << 8 | static_cast<uint8_t>(text[i]);
    if (length / MOST > text.size()) return false;
    std::string plain(length, 0);
    if (uncompress(reinterpret_cast<Bytef*>(plain.data()), &length,
                   reinterpret_cast<const Bytef*>(text.data()) + 1 + length_size,
                   text.size() - 1 - length_size) != Z_OK)
        return false;
    text = plain;
    return true;
}

static std::string quoted(const FullName& name) {
    return quote_identifier(name.first) + "." + quote_identifier(name.second);
}

struct LogFilter::Statement {
    static constexpr uint8_t TIME_ZONE = 5; // a value's code

    std::string head; // all before the database's name
    std::string database, text;
    Thread thread = 0;
    unsigned error = 0; // that it ended with on the server
    unsigned flags = 0;
    const std::string* event; // null when it was changed

    // False when the event is damaged.
    bool read(const std::string& source, const Layout& layout) {
        event = &source;
        uint8_t type = type_of(source);
        size_t begin = layout.content(type) + number(source, HEAD + 11, 2);
        size_t name_length = number(source, HEAD + 8, 1), end = source.size() - layout.checksum;
        if (begin + name_length + 1 > end) return false;
        head = source.substr(0, begin);
        database = source.substr(begin, name_length);
        text = source.substr(begin + name_length + 1, end - begin - name_length - 1);
        thread = static_cast<Thread>(number(source, HEAD, 4));
        error = static_cast<unsigned>(number(source, HEAD + 9, 2));
        flags = static_cast<unsigned>(number(source, 17, 2));
        if (type != PACKED_QUERY) return true;
        event = nullptr; // the server doesn't take all packed ones that its tool hands on
        return unpack(text);
    }

    void change_text(const std::string& other) {
        if (other == text) return;
        text = other;
        event = nullptr;
    }

    // Where the head has the statement's sql_mode, 8 bytes; npos when it has none.
    size_t mode_at(const Layout& layout) const {
        constexpr size_t MODE = 6; // behind the options and the signs of both
        const size_t at = layout.content(type_of(head)) + MODE;
        return at + 8 <= head.size() && head[at - 1] == 1 ? at : std::string::npos;
    }

    // Where the head has a value of the statement's session: it lists them behind their codes. npos when it has none.
    size_t value_at(uint8_t wanted, const Layout& layout) const {
        static constexpr std::pair<uint8_t, size_t> SIZES[] = {{0, 4}, {1, 8},  {3, 4},  {4, 6},   {7, 2},  {8, 2},
                                                               {9, 8}, {10, 4}, {13, 3}, {128, 3}, {129, 8}};
        constexpr uint8_t CATALOG = 6;
        for (size_t at = layout.content(type_of(head)); at + 1 < head.size();) {
            const auto code = static_cast<uint8_t>(head[at++]);
            if (code == wanted) return at;
            auto size =
                std::find_if(std::begin(SIZES), std::end(SIZES), [&](const auto& each) { return each.first == code; });
            if (size == std::end(SIZES) && code != CATALOG && code != TIME_ZONE) break;
            at += size == std::end(SIZES) ? 1 + number(head, at, 1) : size->second;
        }
        return std::string::npos;
    }

    // Empty where the statement depends on none.
    std::string time_zone(const Layout& layout) const {
        const size_t at = value_at(TIME_ZONE, layout);
        return at == std::string::npos ? "" : head.substr(at + 1, number(head, at, 1));
    }

    // Who has run the statement, "`name`@`host`"; empty where the head doesn't say so.
    std::string invoker(const Layout& layout) const {
        constexpr uint8_t INVOKER = 11;
        const size_t at = value_at(INVOKER, layout);
        if (at == std::string::npos) return "";
        const size_t host = at + 1 + number(head, at, 1);
        return quote_identifier(head.substr(at + 1, host - at - 1)) + "@" +
               quote_identifier(head.substr(host + 1, number(head, host, 1)));
    }

    // An event belongs to who changes it last, unless that one names another.
    void name_definer(const Layout& layout) {
        Words words(text);
        const Words::Word verb = words.next(), object = words.next();
        if (!verb.is("alter") || !object.is("event")) return;
        if (const std::string user = invoker(layout); !user.empty())
            change_text(text.substr(0, object.begin) + "definer = " + user + " " + text.substr(object.begin));
    }

    // The replay goes on when the statement ends with one of these errors. Other servers know no such block.
    void expect(const std::string& errors, const Layout& layout) {
        constexpr uint64_t ORACLE = 512; // has another language for blocks
        if (!layout.is_mariadb) return;
        const size_t mode = mode_at(layout);
        if (mode != std::string::npos && number(head, mode, 8) & ORACLE)
            return change_text("BEGIN " + text + "\n; EXCEPTION WHEN " + errors + " THEN NULL; END");
        change_text("BEGIN NOT ATOMIC DECLARE CONTINUE HANDLER FOR " + errors + " BEGIN END; " + text + "\n; END");
    }

    void change_database(const std::string& other) {
        database = other;
        event = nullptr;
    }

    // Chooses the database before it.
    void choose_database() {
        flags &= ~WITHOUT_USE;
        put_number(head, 17, 2, flags);
        event = nullptr;
    }

    // One that removes what stands under the name, whatever refers to it. It runs as a session that has no temporary tables.
    std::string drop(const Made& made, const Layout& layout) const {
        constexpr size_t OPTIONS = 1; // behind their sign, 0
        Statement other = *this;
        std::string text = "drop " + made.kind + " if exists " + quoted(made.name);
        // MariaDB also logs a RENAME of a temporary table, and one IF EXISTS that found none: then the other one stays.
        if (!made.from.second.empty() && layout.is_mariadb) {
            text = "BEGIN NOT ATOMIC DECLARE EXIT HANDLER FOR SQLEXCEPTION BEGIN END; DO EXISTS (SELECT * FROM " +
                   quoted(made.from) + "); " + text + "; END";
        }
        other.change_text(text);
        const size_t settings = layout.content(type_of(head));
        if (settings + OPTIONS + 4 <= head.size() && head[settings] == 0)
            other.head[settings + OPTIONS + 3] |= static_cast<char>(NO_FOREIGN_KEYS);
        if (const size_t mode = mode_at(layout); mode != std::string::npos) put_number(other.head, mode, 8, 0);
        put_number(other.head, HEAD, 4, 0);
        put_number(other.head, 17, 2, flags | OF_A_SESSION);
        return other.write(layout);
    }

    // One that ends a temporary table of the same session. Without its checksum: another log may have others.
    std::string drop_temporary(const FullName& name, const Layout& layout) const {
        Statement other = *this;
        other.change_text("drop temporary table if exists " + quoted(name));
        put_number(other.head, 17, 2, flags | OF_A_SESSION);
        const std::string event = other.write(layout);
        return event.substr(0, event.size() - layout.checksum);
    }

    std::string write(const Layout& layout) const {
        if (event) return *event;
        std::string changed = head;
        changed[4] = QUERY;
        changed[HEAD + 8] = static_cast<char>(database.size());
        return layout.finish(changed + database + '\0' + text);
    }
};

// --- The choice ---------------------------------------------------------------------------------------------------------

using Word = Words::Word;

LogFilter::LogFilter(const RestoredInstance& restored, const ReplayTarget& target, time_t stop)
    : restored_(restored), target_(target), on_server_(target.databases.begin(), target.databases.end()), stop_(stop) {
    if (!restored.is_known()) return;
    for (const std::string& name : on_server_) {
        if (!restored.databases.count(name) && !is_made_up(name) && !name.starts_with("#mysql50#"))
            others_.insert(name);
    }
}

bool LogFilter::fail(const std::string& error) {
    error_ = error;
    return false;
}

bool LogFilter::flush() {
    bool written = out_.empty() || (*write_)(out_.data(), out_.size());
    out_.clear();
    return written;
}

// The tool has the client choose a statement's database by a statement of its own. Where the server refuses that one, nothing
// behind it may reach the database before: so that is one in which nothing can be changed.
void LogFilter::add(const std::string& events) {
    for (size_t at = 0, size; at < events.size(); at += size) {
        size = number(events, at + 9, 4);
        const size_t name = at + layout_->content(QUERY) + number(events, at + HEAD + 11, 2);
        if (static_cast<uint8_t>(events[at + 4]) == QUERY && !(number(events, at + 17, 2) & WITHOUT_USE)) {
            const std::string database = events.substr(name, number(events, at + HEAD + 8, 1));
            if (!database.empty() && database != std::exchange(chosen_, database))
                out_ += layout_->statement(events.substr(at, HEAD), "DO 0", NO_DATABASE);
        }
        out_.append(events, at, size);
    }
}

bool LogFilter::put(const std::string& event) {
    for (const std::string* events : {&std::as_const(beginning_), &std::as_const(settings_), &event}) add(*events);
    beginning_.clear();
    settings_.clear();
    return out_.size() < OUT_SIZE || flush();
}

static std::pair<uint64_t, int64_t> order_of(const LogPosition& position) {
    return {log_number(position.log), position.offset};
}

bool LogFilter::is_behind(int64_t start) const {
    return !restored_.is_known() ||
           std::any_of(restored_.databases.begin(), restored_.databases.end(), [&](const auto& each) {
               return order_of(each.second) <= order_of({log_, start});
           });
}

bool LogFilter::wants(const std::string& database, int64_t start) {
    if (!restored_.is_known()) return true;
    auto found = restored_.databases.find(database);
    if (found != restored_.databases.end()) return order_of(found->second) <= order_of({log_, start});
    if (is_behind(start)) left_out_.insert(database);
    return false;
}

// --- Transactions -------------------------------------------------------------------------------------------------------

bool LogFilter::finish_transaction(const std::string& event) {
    bool nothing_kept = !beginning_.empty();
    beginning_.clear();
    settings_.clear();
    group_ = -1;
    return nothing_kept || put(event);
}

bool LogFilter::pass_transaction(const Statement& statement, const Word& verb, const Word& word, int64_t start) {
    if (verb.is("xa")) {
        std::string name = statement.text.substr(std::min(statement.text.size(), word.end + 1));
        if (word.is("start") || word.is("begin")) {
            collected_ = {statement.write(*layout_)};
        } else if (word.is("rollback")) {
            prepared_.erase(name);
        } else if (word.is("commit")) {
            return pass_prepared(name, start);
        }
        return true;
    }
    if (verb.is("begin") || verb.is("start")) {
        beginning_ += statement.write(*layout_);
        if (group_ < 0) group_ = start;
        return true;
    }
    bool ends = verb.is("commit") || (verb.is("rollback") && !word.is("to"));
    return ends ? finish_transaction(statement.write(*layout_)) : put(statement.write(*layout_));
}

// An event of a transaction that is being prepared.
bool LogFilter::collect(const std::string& event, int64_t start) {
    constexpr char END[] = "XA END ";
    uint8_t type = type_of(event);
    if (type == XA_PREPARE) {
        bool ends = number(event, layout_->content(type), 1);
        prepared_[collected_name_] = std::move(collected_);
        collected_.clear();
        return !ends || pass_prepared(collected_name_, start);
    }
    Statement statement;
    if (type == QUERY && statement.read(event, *layout_) && statement.text.starts_with(END)) {
        collected_name_ = statement.text.substr(strlen(END));
    } else {
        collected_.push_back(event.substr(0, event.size() - layout_->checksum));
    }
    return true;
}

// It does everything where it is committed: until then no other one could touch what it has changed.
bool LogFilter::pass_prepared(const std::string& name, int64_t start) {
    auto found = prepared_.find(name);
    if (found == prepared_.end()) {
        if (is_behind(start))
            refusals_.add("XA COMMIT " + name, "it was prepared in an earlier log, which the same job has to restore");
        return true;
    }
    Events events = std::move(found->second);
    prepared_.erase(found);
    if (!is_behind(start)) return true;
    beginning_ = layout_->statement(events[0], BEGIN);
    group_ = start;
    for (size_t i = 1; i < events.size(); i++) {
        if (!pass(layout_->finish(events[i]), start)) return false;
    }
    return finish_transaction(layout_->statement(events[0], "COMMIT"));
}

// --- Statements ---------------------------------------------------------------------------------------------------------

static bool is_one_of(const Word& word, std::initializer_list<const char*> keywords) {
    return std::any_of(keywords.begin(), keywords.end(), [&](const char* each) { return word.is(each); });
}

// Temporary tables from before the dump are lost. Where only their own rows change nothing is missing; what was written from
// them can't be had again. With rows in the logs there is no such statement.
std::string LogFilter::pass_temporary(Statement& statement, const Changes& changes, int64_t start, bool& wanted) {
    auto& lost = lost_[statement.thread];
    bool is_drop = Words(statement.text).next().is("drop");
    if (changes.is_temporary) {
        for (const auto& table : changes.tables) {
            if (lost.erase(table) && is_drop) wanted = false;
            if (!is_drop && !is_behind(start)) lost.insert(table);
        }
        return "";
    }
    if (!wanted || !changes.is_of_rows) return "";
    bool reads = false;
    Words words(statement.text);
    for (Word word = words.next(); !word.is_end(); word = words.next()) {
        reads = reads || is_one_of(word, {"select", "join"});
        bool is_lost =
            std::any_of(lost.begin(), lost.end(), [&](const auto& table) { return fold(word.text) == table.second; });
        if (!is_lost) continue;
        wanted = false;
        if (std::all_of(changes.tables.begin(), changes.tables.end(),
                        [&](const auto& table) { return lost.count(table); }))
            return "";
        return "it needs the temporary table " + word.text + ", which was made before the backup";
    }
    if (!reads) statement.expect("1146", *layout_); // the table may be such a one, from before the log
    return "";
}

// Whether the statement sets off changes of databases that nobody restored.
std::string LogFilter::find_strays(const Statement& statement, const Changes& changes) const {
    auto tell = [](const auto& stray) {
        return stray.first.first + "." + stray.first.second + " would change " + stray.second +
               ", which was not restored";
    };
    for (const auto& table : changes.tables) {
        auto found = target_.strays.find(table);
        if (changes.is_of_rows && found != target_.strays.end()) return tell(*found);
    }
    if (target_.strays.empty() || (!changes.is_of_rows && !changes.tables.empty())) return ""; // it runs no function
    Words words(statement.text);
    for (Word word = words.next(); !word.is_end(); word = words.next()) {
        if (!words.peek().is("(")) continue;
        for (const auto& stray : target_.strays) {
            if (strcasecmp(stray.first.second.c_str(), word.text.c_str()) == 0) return tell(stray);
        }
    }
    return "";
}

void LogFilter::note_sources(const std::string& statement) {
    Words words(statement);
    for (Word word = words.next(), before; !word.is_end(); before = word, word = words.next()) {
        if (word.is(".") && others_.count(fold(before.text))) read_as_they_are_.insert(before.text);
    }
}

// Whether the statement is wanted. If so and it can't be told what it would change here, returns why.
std::string LogFilter::place(const Statement& statement, const Changes& changes, int64_t start, bool& wanted) {
    wanted = is_behind(start);
    if (!changes.is_known || changes.databases.count(""))
        return others_.empty() ? "" : "it isn't known which databases it changes";
    // A server that tells no letters apart by their case logs names as somebody has typed them, but for the chosen database:
    // that is the one itself where one is made.
    for (const std::string& name : changes.databases) {
        const std::string lower = lower_case(name);
        if (wanted && name != statement.database &&
            (changes.makes_database
                 ? lower == statement.database
                 : !on_server_.count(name) && !restored_.databases.count(name) && restored_.databases.count(lower)))
            return "this server doesn't take " + name + " for " + lower +
                   ": it needs the saved one's lower_case_table_names";
        if (!changes.makes_database) continue;
        if (!on_server_.count(name)) { // the logs have seen it from its beginning: it is whole without a dump
            restored_.databases.try_emplace(name, LogPosition{log_, start});
            left_out_.erase(name); // where it was dropped first
        }
    }
    wanted = false;
    bool changes_others = false;
    for (const std::string& name : changes.databases) {
        if (wants(name, start))
            wanted = true;
        else if (on_server_.count(name) || restored_.databases.count(name))
            changes_others = true;
    }
    return changes_others ? "it changes several databases, of which only some are to be changed" : "";
}

bool LogFilter::pass_statement(const std::string& event, int64_t start) {
    Statement statement;
    if (!statement.read(event, *layout_)) return fail("a statement is damaged");
    Words words(statement.text);
    Word verb = words.next(), word = words.next();
    if (is_one_of(verb, {"begin", "commit", "rollback", "savepoint", "release", "xa", "start"}))
        return pass_transaction(statement, verb, word, start);

    Changes changes = find_changes(statement.text, statement.database);
    if (target_.folds_case) {
        const Changes typed = std::exchange(
            changes,
            {changes.is_known, changes.is_temporary, {}, changes.is_of_rows, {}, changes.makes_database, changes.made});
        for (const auto& name : typed.databases) changes.databases.insert(fold(name));
        for (const auto& [database, name] : typed.tables) changes.tables.emplace(fold(database), fold(name));
    }
    bool wanted = false;
    std::string why = place(statement, changes, start, wanted);
    if (changes.is_temporary || statement.flags & OF_A_SESSION) {
        const std::string lost = pass_temporary(statement, changes, start, wanted);
        if (why.empty()) why = lost;
    }
    if (why.empty()) why = find_obstacle(statement, changes);
    if (wanted && why.empty()) return pass_change(statement, changes, start);
    settings_.clear();
    if (!wanted) return true;
    refusals_.add(statement.text, why);
    // What the session does to it must not reach another one of that name.
    if (changes.is_temporary) lost_[statement.thread].insert(changes.tables.begin(), changes.tables.end());
    return true;
}

// Why a statement can't be replayed, wherever it belongs.
std::string LogFilter::find_obstacle(const Statement& statement, const Changes& changes) const {
    if (statement.event && type_of(*statement.event) == EXECUTE_LOAD) return "a file was loaded by it";
    if (is_broken_off(statement.error)) return "it was broken off on the server";
    const std::string zone = statement.time_zone(*layout_);
    if (!zone.empty() && target_.knows_zone && !target_.knows_zone(zone))
        return "this server doesn't know the time zone " + zone +
               ": load it with mariadb-tzinfo-to-sql, and restore again";
    return find_strays(statement, changes);
}

// Temporary tables live as long as their session: those that a server's end has ended are to be dropped there.
void LogFilter::note_temporary(const Statement& statement, const Changes& changes) {
    const Word verb = Words(statement.text).next();
    auto& open = open_[statement.thread];
    for (const FullName& table : changes.tables) {
        if (verb.is("drop"))
            open.erase(table);
        else if (is_one_of(verb, {"create", "alter", "rename"}))
            open.try_emplace(table, statement.drop_temporary(table, *layout_));
    }
    if (open.empty()) open_.erase(statement.thread);
}

bool LogFilter::end_sessions() {
    lost_.clear();
    bool done = true;
    for (const auto& [thread, tables] : open_) {
        for (const auto& [name, drop] : tables) done = done && put(layout_->finish(drop));
    }
    open_.clear();
    return done;
}

bool LogFilter::pass_change(Statement& statement, const Changes& changes, int64_t start) {
    is_between_ =
        is_between_ || std::any_of(restored_.databases.begin(), restored_.databases.end(), [&](const auto& each) {
            return order_of(each.second) > order_of({log_, start});
        });
    if (!others_.empty() && changes.is_of_rows) note_sources(statement.text);
    if (target_.has_long_times) note_history(statement, changes);
    if (changes.is_temporary || statement.flags & OF_A_SESSION) note_temporary(statement, changes);
    // A list may name what wasn't there on the server either, and temporary tables from before the logs aren't there now.
    if (Words(statement.text).next().is("drop") && (changes.tables.size() > 1 || changes.is_temporary))
        statement.expect("1051, 4091, 4092", *layout_);
    if (statement.error) statement.expect(std::to_string(statement.error), *layout_);
    statement.name_definer(*layout_);
    std::set<FullName> held;
    statement.change_text(with_event_state(statement.text, HELD_EVENT, held));
    for (const auto& [database, name] : held) held_.emplace(database.empty() ? statement.database : database, name);
    // Servers say that it needs no chosen database, also where it names none.
    Words words(statement.text);
    if (words.next().is("alter") && is_one_of(words.next(), {"database", "schema"})) statement.choose_database();
    // In a database that isn't there nothing can be run; in this one no table is taken for another one's.
    std::string current = fold(statement.database);
    if (!current.empty() && !(statement.flags & WITHOUT_USE) && !on_server_.count(current) &&
        !restored_.databases.count(current) && restored_.is_known())
        statement.change_database(NO_DATABASE);
    // What has such a name by now was made after the backup: like the tables of the dump, the log's own takes its place.
    const bool may_be_temporary =
        changes.is_temporary || (statement.flags & OF_A_SESSION && !Words(statement.text).next().is("create"));
    if (restored_.is_known() && !statement.error && !may_be_temporary) {
        for (const Made& made : changes.made) {
            const FullName name = {fold(made.name.first), fold(made.name.second)};
            const bool is_table = made.kind == "table";
            // Tables that a session has locked are logged as if they were new.
            const bool is_new =
                !made.may_exist || (layout_->logs_new_tables_only && is_table && !renamed_.contains(name));
            const bool may_be_there = is_table ? target_.older.count(name) : on_server_.count(name.first);
            const bool is_routine = made.kind == "procedure" || made.kind == "function";
            if (is_new && !made.replaces && may_be_there) {
                if (is_routine && layout_->is_mariadb)
                    statement.change_text(with_replacement(statement.text));
                else
                    beginning_ += statement.drop(made, *layout_);
            }
            // What has the name from here on is the log's. A change of names doesn't say whether it has done anything.
            if (is_table && made.from.second.empty()) target_.older.erase(name);
            if (is_table && !made.from.second.empty()) renamed_.insert(name);
        }
    }
    return put(statement.write(*layout_));
}

// --- Rows ---------------------------------------------------------------------------------------------------------------

// The log may make, rename and copy such tables.
void LogFilter::note_history(const Statement& statement, const Changes& changes) {
    Words words(statement.text);
    if (!is_one_of(words.next(), {"create", "alter", "rename"})) return;
    bool has_history = false;
    for (Word word = words.next(); !word.is_end(); word = words.next()) {
        has_history = has_history || word.is("versioning") ||
                      std::any_of(target_.with_history.begin(), target_.with_history.end(),
                                  [&](const FullName& table) { return table.second == fold(word.text); });
    }
    if (!has_history) return;
    target_.with_history.insert(changes.tables.begin(), changes.tables.end());
    for (const Made& made : changes.made) target_.with_history.emplace(fold(made.name.first), fold(made.name.second));
}

// Rows that are present on the saved server are so on this one. The event's content: how many columns, one or two maps of them,
// and the rows, which may be packed.
std::string LogFilter::prolong_rows(const std::string& event) const {
    constexpr size_t UPDATE = 1; // behind the first of each kind
    uint8_t type = type_of(event);
    const bool is_packed = type >= PACKED_ROWS_FIRST;
    if (is_packed) type = static_cast<uint8_t>(type - PACKED_ROWS_FIRST);
    const bool is_second = is_packed ? type >= 3 : type >= ROWS2_FIRST;
    type = static_cast<uint8_t>(is_packed ? type % 3 : type - (is_second ? ROWS2_FIRST : ROWS_FIRST));

    size_t at = layout_->content(type_of(event));
    if (is_second) at += number(event, at - 2, 2) - 2;
    const size_t size = number(event, at, 1);
    const uint64_t columns = size < 251 ? size : number(event, at + 1, size - 250);
    at += (size < 251 ? 1 : size - 249) + (columns + 7) / 8 * (type == UPDATE ? 2 : 1);
    std::string rows = event.substr(at, event.size() - layout_->checksum - at);
    if (is_packed && !unpack(rows)) throw std::runtime_error("rows that can't be unpacked");
    for (size_t found = rows.find(PRESENT); found != rows.npos; found = rows.find(PRESENT, found + 1))
        rows.replace(found, strlen(LATER_PRESENT), LATER_PRESENT);
    std::string changed = event.substr(0, at);
    changed[4] = static_cast<char>(type + (is_second ? ROWS2_FIRST : ROWS_FIRST));
    return layout_->finish(changed + rows);
}

// A change of rows: the tables first, then their rows. If the last event is not wanted, the one before becomes the last.
bool LogFilter::pass_rows(const std::string& event) {
    size_t id_size = layout_->content(type_of(event)) - HEAD == 6 ? 4 : 6;
    auto table = tables_.find(number(event, HEAD, id_size));
    bool wanted = table == tables_.end() || table->second;
    bool is_last = number(event, HEAD + id_size, 2) & ROWS_END;
    bool done = true;
    if (wanted && !last_rows_.empty()) {
        done = put(last_rows_);
        last_rows_.clear();
    }
    if (wanted && mixed_ && !is_last) {
        last_rows_ = event;
    } else if (wanted) {
        done = done && put(event);
    }
    if (!is_last) return done;
    if (!last_rows_.empty()) {
        last_rows_[HEAD + id_size] = static_cast<char>(last_rows_[HEAD + id_size] | ROWS_END);
        seal(last_rows_, layout_->checksum);
        done = done && put(last_rows_);
        last_rows_.clear();
    }
    tables_.clear();
    with_history_.clear();
    mixed_ = false;
    return done;
}

// --- The log ------------------------------------------------------------------------------------------------------------

bool LogFilter::pass(const std::string& event, int64_t start) {
    uint8_t type = type_of(event);
    if (!collected_.empty()) return collect(event, start);
    if (is_rows(type)) {
        const size_t id_size = layout_->content(type) - HEAD == 6 ? 4 : 6;
        return pass_rows(with_history_.count(number(event, HEAD, id_size)) ? prolong_rows(event) : event);
    }
    switch (type) {
    case QUERY:
    case PACKED_QUERY:
    case EXECUTE_LOAD: return pass_statement(event, start);
    case TABLE_MAP: {
        size_t content = layout_->content(type), id_size = content - HEAD == 6 ? 4 : 6;
        const size_t length = number(event, content, 1), table = content + 1 + length + 1;
        const std::string database = fold(event.substr(content + 1, length));
        const bool wanted = wants(database, start);
        for (const auto& [id, other] : tables_) mixed_ = mixed_ || other != wanted;
        const uint64_t id = number(event, HEAD, id_size);
        tables_[id] = wanted;
        if (target_.has_long_times &&
            target_.with_history.count({database, fold(event.substr(table + 1, number(event, table, 1)))}))
            with_history_.insert(id);
        return !wanted || put(event);
    }
    case GROUP: {
        constexpr size_t FLAGS = HEAD + 12;
        auto flags = static_cast<unsigned>(number(event, FLAGS, 1));
        if (flags & PREPARED) {
            collected_ = {event.substr(0, event.size() - layout_->checksum)};
            return true;
        }
        bool is_single = flags & 1;
        beginning_ = is_single ? "" : layout_->statement(event, BEGIN);
        group_ = is_single ? -1 : start;
        return true;
    }
    case XID: return finish_transaction(event);
    case INTVAR:
    case RAND:
    case USER_VAR: settings_ += event; return true;
    case STOP:
    case ROWS_QUERY:
    case GTID:
    case NO_GTID:
    case EARLIER_GTIDS:
    case ANNOTATE_ROWS:
    case CHECKPOINT:
    case GROUP_LIST:
    case APPEND_BLOCK:
    case DELETE_FILE:
    case BEGIN_LOAD: return true;
    case ROTATE: next_ = event.substr(HEAD + 8, event.size() - HEAD - 8 - layout_->checksum); return true;
    case START_ENCRYPTION: return fail("it is enciphered");
    case PACKED_TRANSACTION:
        if (!is_behind(start)) return true;
        if (!others_.empty()) return fail("its transactions are compressed and can't be told apart");
        return put(event);
    default: return put(event);
    }
}

bool LogFilter::leaves_temporary_tables(const std::string& path, const std::string& log) {
    run(path, log, [](const char*, size_t) { return true; });
    return std::any_of(lost_.begin(), lost_.end(), [](const auto& session) { return !session.second.empty(); });
}

void LogFilter::set_reached(const LogPosition& position) {
    for (auto& [name, reached] : restored_.databases) {
        if (order_of(reached) < order_of(position)) reached = position;
    }
}

// These say nothing of the data: the time to stop at isn't reached by them.
static bool is_of_the_log(uint8_t type) {
    static constexpr uint8_t TYPES[] = {STOP, ROTATE, EARLIER_GTIDS, CHECKPOINT, GROUP_LIST, START_ENCRYPTION};
    return std::count(std::begin(TYPES), std::end(TYPES), type) > 0;
}

namespace {

// The events of a file, one after the other.
class LogFile {
public:
    explicit LogFile(const std::string& path) : file_(fopen(path.c_str(), "rbe"), fclose) {
        struct stat status;
        char magic[4];
        if (!file_ || fstat(fileno(file_.get()), &status) != 0) {
            error_ = strerror(errno);
        } else if (fread(magic, 1, sizeof magic, file_.get()) != sizeof magic || memcmp(magic, LOG_MAGIC, 4) != 0) {
            error_ = "it is no binary log";
        } else {
            size_ = status.st_size;
        }
    }

    // False at the end, and when error() isn't empty.
    bool next(std::string& event) {
        start_ = next_;
        if (!error_.empty() || start_ == size_) return false;
        const auto left = static_cast<uint64_t>(size_ - start_);
        event.assign(HEAD, 0);
        if (left >= HEAD && !read(event, 0)) return false;
        const uint64_t length = number(event, 9, 4);
        if (length < HEAD || length > left) {
            is_cut_ = true;
            error_ = "it is damaged or cut short at byte " + std::to_string(start_);
            return false;
        }
        event.resize(length);
        next_ = start_ + static_cast<int64_t>(length);
        return read(event, HEAD);
    }

    int64_t start() const { return start_; } // of the event read last
    const std::string& error() const { return error_; }
    bool is_cut() const { return is_cut_; } // there is no further whole event

private:
    bool read(std::string& event, size_t begin) {
        if (fread(event.data() + begin, 1, event.size() - begin, file_.get()) == event.size() - begin) return true;
        error_ = strerror(errno);
        return false;
    }

    std::unique_ptr<FILE, int (*)(FILE*)> file_;
    int64_t size_ = 0, start_ = 0, next_ = sizeof LOG_MAGIC;
    std::string error_;
    bool is_cut_ = false;
};

} // namespace

bool LogFilter::run(const std::string& path, const std::string& log,
                    const std::function<bool(const char*, size_t)>& write) try {
    log_ = log;
    write_ = &write;
    out_.assign(LOG_MAGIC, sizeof LOG_MAGIC);
    for (std::string* rest : {&beginning_, &settings_, &next_, &last_rows_, &chosen_}) rest->clear();
    collected_.clear();
    group_ = -1;
    LogFile file(path);
    Layout layout;
    layout_ = &layout;
    std::string event;
    while (file.next(event)) {
        uint8_t type = type_of(event);
        if (type == FORMAT) {
            if (!layout.read(event)) return fail("its first event is damaged");
            out_ += event;
            if (number(event, STARTED, 4) && !end_sessions()) return false;
            continue;
        }
        if (event.size() < layout.content(type) + layout.checksum) return fail("an event is damaged");
        if (stop_ && static_cast<time_t>(number(event, 0, 4)) >= stop_ && !is_of_the_log(type)) {
            LogPosition end{log_, group_ >= 0 ? group_ : file.start()};
            for (const auto& [name, reached] : restored_.databases) {
                if (order_of(reached) > order_of(end))
                    return fail(name + " is already further than the time to stop at: restore an earlier backup of it");
            }
            stopped_ = true;
            set_reached(end);
            return flush();
        }
        if (!pass(event, file.start())) return false;
        if (type == ROTATE || type == STOP) break; // a server may write over an older file, whose end then follows
    }
    // A server that went down may have left half an event at the end.
    if (!file.error().empty() && (layout.is_closed || !file.is_cut())) return fail(file.error());
    set_reached(next_.empty() ? LogPosition{log_, LogPosition::END} : LogPosition{next_, 0});
    return flush();
} catch (const std::exception&) { // a length that leads out of its event, or more than there is memory
    return fail("an event is damaged");
}
