// Changes the text of a dump while it is loaded.
#include "plugins/mysql/dump_text.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "plugins/mysql/client.h"

namespace {

// Lines of the dump tool that matter here. In what stands outside of its DELIMITER lines nothing else can look like them:
// line ends are escaped in texts, and backquotes are doubled in names.
constexpr std::string_view BODIES = "\nDELIMITER ;;\n", BODIES_END = "\nDELIMITER ;\n";
constexpr std::string_view VIEWS = "\n-- Final view structure for view ";
constexpr std::string_view MODE = "\n/*!50003 SET sql_mode ";
constexpr std::string_view ROUTINE = "\n/*!50003 DROP ";
constexpr std::string_view ALTER = "\nALTER DATABASE ";
constexpr std::string_view DROP = "\nDROP TABLE IF EXISTS `", TABLE = "\nCREATE TABLE `";
constexpr std::string_view SEQUENCE = "\nDROP SEQUENCE IF EXISTS `";
constexpr std::string_view KEYS = "\n/*!40000 ALTER TABLE `"; // in front of a table's rows, and behind them
constexpr std::string_view HEAD_MODE = "\n/*!40101 SET @OLD_SQL_MODE=@@SQL_MODE, SQL_MODE='";
constexpr std::string_view MARKS[] = {BODIES, VIEWS, MODE, ROUTINE, ALTER, DROP, TABLE, SEQUENCE, KEYS, HEAD_MODE};
constexpr std::string_view SECOND_LETTERS = "D-/AC"; // of all marks
constexpr size_t LONGEST = HEAD_MODE.size();

// The last moment of servers whose times end in 2038, and of those that know later ones: as long.
constexpr std::string_view PRESENT = "'2038-01-19 03:14:07.999999", LATER_PRESENT = "'2106-02-07 06:28:15.999999";
static_assert(PRESENT.size() == LATER_PRESENT.size());

size_t find(std::string_view text, std::string_view mark) {
    const void* at = memmem(text.data(), text.size(), mark.data(), mark.size());
    return at ? static_cast<size_t>(static_cast<const char*>(at) - text.data()) : text.npos;
}

size_t find_mark(std::string_view text) {
    for (size_t line = text.find('\n'); line < text.size() - 1; line = text.find('\n', line + 1)) {
        if (SECOND_LETTERS.find(text[line + 1]) == SECOND_LETTERS.npos) continue; // most are rows
        if (std::any_of(std::begin(MARKS), std::end(MARKS),
                        [rest = text.substr(line)](std::string_view mark) { return rest.starts_with(mark); }))
            return line;
    }
    return text.npos;
}

// Where a mark could begin whose end is still to come.
size_t begin_of_rest(std::string_view text) {
    size_t line = text.find('\n', text.size() - std::min(text.size(), LONGEST - 1));
    for (; line < text.size(); line = text.find('\n', line + 1)) {
        if (std::any_of(std::begin(MARKS), std::end(MARKS),
                        [rest = text.substr(line)](std::string_view mark) { return mark.starts_with(rest); }))
            return line;
    }
    return text.size();
}

// Whatever a backslash means.
std::string quote_text(const std::string& text) {
    static constexpr char DIGITS[] = "0123456789ABCDEF";
    std::string quoted = "_utf8mb4 X'";
    for (unsigned char letter : text) (quoted += DIGITS[letter >> 4]) += DIGITS[letter & 15];
    return quoted + "'";
}

// Whoever writes to a table that refers to another one looks for rows in that one, whatever lock it has, and keeps what he has
// looked at from others. So a table is locked together with those that refer to it: for WRITE, since a READ lock lets everybody go
// first who writes. Only MariaDB can do that.
std::string find_referring(const std::string& table) {
    auto stored = [](const std::string& name) {
        return "CONVERT(IF(@@lower_case_table_names, LOWER(" + name + "), " + name + ") USING filename)";
    };
    auto identifier = [](const std::string& part) {
        return "'`', REPLACE(CONVERT(CAST(CAST(SUBSTRING_INDEX(FOR_NAME, '/', " + part +
               ") AS BINARY) AS CHAR CHARACTER SET filename) USING utf8mb4), '`', '``'), '`'";
    };
    return "SET @referred = CONCAT(BINARY " + stored("DATABASE()") + ", '/', BINARY " + stored(quote_text(table)) +
           "); SET @referring = (SELECT GROUP_CONCAT(DISTINCT " + identifier("1") + ", '.', " + identifier("-1") +
           ", ' WRITE, ' SEPARATOR '') FROM information_schema.INNODB_SYS_FOREIGN "
           "WHERE REF_NAME = @referred AND FOR_NAME != REF_NAME); ";
}

// One of them may be damaged or just go: then there is only what `otherwise` does.
std::string lock_with_referring(const std::string& locks, const std::string& find, const std::string& otherwise) {
    return "\n/*M!100602 BEGIN NOT ATOMIC DECLARE EXIT HANDLER FOR SQLEXCEPTION " + otherwise + "; " + find +
           "EXECUTE IMMEDIATE IFNULL(CONCAT('LOCK TABLE ', @referring, " + quote_text(locks) + "), 'DO 0'); END */;;";
}

// Without the lock InnoDB has it wait for whoever has written to a table that refers to this one, and who may be waiting for this
// one. Under it no table is dropped whose name a view has.
std::string drop_table(const std::string& name, const std::string& drop) {
    const std::string table = quote_identifier(name);
    return "\n/*M!100602 DROP VIEW IF EXISTS " + table + " */;\nDELIMITER ;;" +
           lock_with_referring(table + " WRITE", find_referring(name), "BEGIN END") + "\nDELIMITER ;" + drop +
           ";\nUNLOCK TABLES";
}

// InnoDB takes no table that refers to one which is just being rebuilt, as OPTIMIZE does it. To change nothing of that one waits
// for its end, and for nobody who reads or writes.
std::string wait_for_rebuilt(const std::string& statement, bool escapes) {
    std::string waits;
    Words words(statement, 0, escapes);
    for (Words::Word word = words.next(); !word.is_end(); word = words.next()) {
        if (!word.is("references")) continue;
        const size_t begin = words.peek().begin;
        size_t end = words.next().end;
        for (; words.peek().is("."); end = words.next().end) words.next();
        waits += "ALTER TABLE " + statement.substr(begin, end - begin) + "; ";
    }
    if (waits.empty()) return "";
    return "\nDELIMITER ;;\n/*M!100602 BEGIN NOT ATOMIC DECLARE CONTINUE HANDLER FOR SQLEXCEPTION BEGIN END; " + waits +
           "END */;;\nDELIMITER ;";
}

std::string without_name(const std::string& statement) {
    Words words(statement);
    words.next();
    words.next();
    Words::Word name = words.next();
    return statement.substr(0, name.begin) + statement.substr(name.end);
}

// A table with its default values, of which some are numbers of sequences.
std::string without_database(const std::string& statement, const std::string& database, bool escapes) {
    const std::string owner = "(" + quote_identifier(database) + ".";
    std::string text;
    size_t done = 0;
    Words words(statement, 0, escapes);
    for (Words::Word word = words.next(); !word.is_end(); word = words.next()) {
        if (!word.is("nextval") || statement.compare(word.end, owner.size(), owner) != 0) continue;
        text += statement.substr(done, word.end - done) + "(";
        done = word.end + owner.size();
    }
    return text + statement.substr(done);
}

bool is_of_sequence(const Words::Word& function) {
    return function.is("nextval") || function.is("lastval") || function.is("setval");
}

// The sequences that a table's default values are made of, as the statement that makes it names them, behind the plain names.
std::vector<std::pair<std::string, std::string>> find_sequences(const std::string& statement, bool escapes) {
    std::vector<std::pair<std::string, std::string>> sequences;
    Words words(statement, 0, escapes);
    for (Words::Word word = words.next(); !word.is_end(); word = words.next()) {
        if (!is_of_sequence(word)) continue;
        const size_t begin = words.next().end;
        Words::Word name = words.next();
        for (; words.peek().is("."); name = words.next()) words.next();
        sequences.emplace_back(lower_case(name.text), statement.substr(begin, name.end - begin));
    }
    return sequences;
}

// Such a table without these default values.
std::string without_sequences(const std::string& statement, bool escapes) {
    std::string text;
    size_t done = 0;
    Words words(statement, 0, escapes);
    for (Words::Word word = words.next(); !word.is_end(); word = words.next()) {
        if (!word.is("default")) continue;
        Words value = words;
        Words::Word end = value.next();
        if (!end.is("(")) end = value.next(); // behind the name of a function
        if (!end.is("(")) continue;
        for (int depth = 1; depth > 0 && !end.is_end(); depth += end.is("(") - end.is(")")) end = value.next();
        if (find_sequences(statement.substr(word.begin, end.end - word.begin), escapes).empty()) continue;
        text += statement.substr(done, word.begin - done);
        done = end.end;
        words = value;
    }
    return text + statement.substr(done);
}

// The text of a view that reads the tables and functions of another database in the place of its own. The server names that one
// where the view reads a second database, too, or its owner is gone. What else may be called like it are aliases of tables.
// `folds_names`: for the server, `own` is the same in any case.
std::string with_database(const std::string& text, const std::string& own, const std::string& other, bool folds_names) {
    if (own == other) return text; // it is no copy
    std::string changed;
    size_t done = 0;
    bool is_table = false;                 // the next name
    std::vector<bool> has_select = {true}; // the open brackets: EXTRACT(YEAR FROM t.at) has none
    Words words(text);
    for (Words::Word word = words.next(), before; !word.is_end(); before = word, word = words.next()) {
        if (word.is("(")) {
            has_select.push_back(false);
            is_table = is_table || is_of_sequence(before);
            continue;
        }
        if (word.is(")") && has_select.size() > 1) has_select.pop_back();
        if (word.is("select")) has_select.back() = true;
        const bool is_own = folds_names ? lower_case(word.text) == lower_case(own) : word.text == own;
        if (is_own && !before.is(".") && words.peek().is(".")) {
            Words behind = words;
            behind.next();
            behind.next();
            if (is_table || behind.peek().is(".") || behind.peek().is("(")) {
                changed += text.substr(done, word.begin - done) + quote_identifier(other);
                done = word.end;
            }
        }
        is_table = word.is("join") || (word.is("straight_join") && !before.is("select")) ||
                   (word.is("from") && has_select.back());
    }
    return changed + text.substr(done);
}

} // namespace

std::string_view DumpText::pass(std::string_view piece) {
    ready_.clear();
    replaced_.clear();
    if (in_views_) {
        views_ += piece;
        return {};
    }
    if (!in_bodies_ && text_.empty() && table_.end.empty() && find_mark(piece) == piece.npos) {
        size_t rest = begin_of_rest(piece);
        text_ = piece.substr(rest);
        return piece.substr(0, rest);
    }
    text_ += piece;
    while (in_bodies_ ? pass_bodies() : pass_line()) {
    }
    return ready_;
}

std::string_view DumpText::finish() {
    ready_ = std::exchange(text_, "") + end_table();
    return ready_;
}

// Up to the next line that matters, and that one. False: more text is needed.
bool DumpText::pass_line() {
    size_t mark = find_mark(text_);
    size_t begin = mark == text_.npos ? begin_of_rest(text_) : mark;
    if (!table_.end.empty()) begin = prolong_rows(begin);
    ready_.append(text_, 0, begin);
    text_.erase(0, begin);
    if (mark == text_.npos) return false;
    if (!text_.starts_with(KEYS)) ready_ += end_table(); // its rows may have been cut short
    if (text_.starts_with(VIEWS)) {
        ready_ += "\n";
        views_ = text_.substr(1);
        text_.clear();
        in_views_ = true;
        return false;
    }
    if (text_.starts_with(BODIES)) {
        ready_.append(BODIES);
        text_.erase(0, BODIES.size());
        in_bodies_ = true;
        return true;
    }
    if (text_.starts_with(HEAD_MODE)) {
        ready_.append(HEAD_MODE).append("ALLOW_INVALID_DATES,");
        text_.erase(0, HEAD_MODE.size());
        return true;
    }
    size_t end = text_.find(";\n", 1);
    if (end == text_.npos) return false;
    const std::string line = text_.substr(0, end);
    text_.erase(0, end + 1);
    const bool is_begin = line.ends_with(" DISABLE KEYS */"), is_end = line.ends_with(" ENABLE KEYS */");
    if (is_begin) ready_ += lock_table();
    const bool is_idle = is_locked_ && table_.is_innodb && (is_begin || is_end); // that engine ignores these, slowly
    if (!is_idle) ready_ += changed(line) + ";";
    if (is_end) ready_ += end_table();
    return true;
}

// The statements between two DELIMITER lines, each of which ends with ";;".
bool DumpText::pass_bodies() {
    if (find(text_, BODIES_END) == text_.npos && !text_.starts_with(BODIES_END.substr(1))) return false;
    std::string done;
    for (size_t begin = 0;;) {
        if (text_.compare(begin, BODIES_END.size() - 1, BODIES_END.substr(1)) == 0) {
            ready_ += done;
            text_.erase(0, begin); // its line goes on as a plain one
            in_bodies_ = false;
            return true;
        }
        Words words(text_, begin, escapes_);
        Words::Word word = words.next();
        while (!word.is_end() && !(word.is(";") && text_.compare(word.end, 1, ";") == 0)) word = words.next();
        if (word.is_end()) return false; // what looked like the end stands inside of a statement
        done += changed(text_.substr(begin, word.begin - begin)) + ";;";
        begin = word.end + 1;
        while (begin < text_.size() && isspace(static_cast<unsigned char>(text_[begin]))) done += text_[begin++];
    }
}

std::string DumpText::changed(const std::string& statement) {
    Words words(statement, 0, escapes_);
    Words::Word verb = words.next(), word = words.next();
    if (verb.is("set") && word.is("sql_mode")) {
        escapes_ = statement.find("NO_BACKSLASH_ESCAPES") == statement.npos;
    } else if (verb.is("alter") && word.is("database")) {
        return without_name(statement);
    } else if (verb.is("drop") && (word.is("table") || word.is("sequence"))) {
        words.next();
        words.next(); // IF EXISTS
        replaced_.push_back(words.next().text);
        if (word.is("sequence")) return statement;
        table_ = {replaced_.back()};
        return drop_table(table_.name, statement);
    } else if (statement.starts_with(ROUTINE)) { // only for servers other than MariaDB, which know no OR REPLACE
        return "\n/*!50700 DROP " + statement.substr(ROUTINE.size());
    } else if (verb.is("create") && word.is("table")) {
        return make_table(words.next().text, without_database(statement, database_, escapes_));
    }
    return with_event_state(with_replacement(without_trigger_database(statement, escapes_), escapes_), event_state_,
                            held_, escapes_);
}

std::string DumpText::make_table(const std::string& name, std::string statement) {
    const std::string& first = tables_.try_emplace(lower_case(name), name).first->second;
    if (first != name) twins_ = first + ", " + name;
    const bool is_replaced = table_.name == name; // else the dump options may want to add to what is there
    table_ = {name, quote_identifier(name)};
    note_options(statement, is_replaced);
    const std::string trigger = take_places_as_bytes(statement);
    const std::string made =
        "\nDROP VIEW IF EXISTS " + table_.quoted + ";" + wait_for_rebuilt(statement, escapes_) + statement;
    if (find_sequences(statement, escapes_).empty()) return made + trigger;
    // A sequence may be gone, or be in a database that isn't here: that costs the default value, not the table.
    return made + ";\nCREATE TABLE IF NOT EXISTS `" + without_sequences(statement, escapes_).substr(TABLE.size()) +
           trigger;
}

// From NULL the server makes '' again when the column may not have it. One with an index, or that others are made of, stays.
std::string DumpText::take_places_as_bytes(std::string& statement) {
    static constexpr const char* TYPES[] = {"geometry",   "point",           "linestring",   "polygon",
                                            "multipoint", "multilinestring", "multipolygon", "geometrycollection"};
    static constexpr char TRIGGER[] = "`places while they are loaded`", NEXT[] = "\n  `";
    std::string changes, columns;
    for (size_t line = statement.find(NEXT); line != statement.npos; line = statement.find(NEXT, line + 1)) {
        Words words(statement, line);
        const Words::Word name = words.next(), type = words.next();
        if (std::none_of(std::begin(TYPES), std::end(TYPES), [&](const char* each) { return type.is(each); }) ||
            !words.next().is("not") || !words.next().is("null"))
            continue;
        const std::string column = quote_identifier(name.text);
        if (statement.find(column, statement.find('(')) != name.begin ||
            statement.find(column, name.end) != statement.npos)
            continue;
        size_t end = statement.find('\n', name.end);
        if (statement[end - 1] == ',') end--;
        changes += (changes.empty() ? " MODIFY " : ", MODIFY ") + statement.substr(name.begin, end - name.begin);
        columns += (columns.empty() ? " NEW." : ", NEW.") + column + " = NULLIF(NEW." + column + ", '')";
        statement.replace(type.begin, end - type.begin, "longblob");
    }
    if (changes.empty()) return "";
    table_.behind_rows =
        "\nSET @mode = @@sql_mode, sql_mode = 'ALLOW_INVALID_DATES,NO_AUTO_VALUE_ON_ZERO';\nALTER TABLE " +
        table_.quoted + changes + ";\nDROP TRIGGER " + TRIGGER + ";\nSET sql_mode = @mode;";
    return ";\nDROP TRIGGER IF EXISTS " + std::string(TRIGGER) + ";\nCREATE TRIGGER " + TRIGGER + " BEFORE INSERT ON " +
           table_.quoted + " FOR EACH ROW SET" + columns;
}

// A locked table reaches only what was locked with it, and each name no more than once. Of other engines it isn't known whose
// rows a DELETE would take.
void DumpText::note_options(const std::string& statement, bool is_replaced) {
    static constexpr const char* ENGINES[] = {"InnoDB", "MyISAM", "Aria", "MEMORY", "CSV"};
    bool is_known = false;
    Words words(statement, std::min(statement.find("\n)"), statement.size()), escapes_);
    for (Words::Word word = words.next(); !word.is_end(); word = words.next()) {
        if (word.is("versioning")) table_.has_history = true;
        if (!word.is("engine")) continue;
        words.next(); // =
        word = words.next();
        table_.is_innodb = word.is("InnoDB");
        is_known = std::any_of(std::begin(ENGINES), std::end(ENGINES), [&](const char* each) { return word.is(each); });
    }
    const bool has_own_period =
        statement.find("\n  PERIOD FOR SYSTEM_TIME ") != statement.npos; // else it is the last column
    if (table_.has_history && has_long_times_) table_.end = std::string(PRESENT) + (has_own_period ? "'" : "')");
    if (!is_replaced || !is_known) return;
    std::string locks = table_.quoted + " WRITE";
    std::set<std::string> names = {lower_case(table_.name)};
    for (const auto& [name, sequence] : find_sequences(statement, escapes_)) {
        if (!names.insert(name).second) return;
        locks += ", " + sequence + " WRITE";
    }
    table_.locks = locks;
}

// Rows only go to a table that is empty: where the server refuses to empty it, it refuses them as well. An empty one is left
// alone, since a DELETE also needs what the triggers of other tables write to, and that may be missing until it is restored.
// Only MariaDB can ask for that.
std::string DumpText::lock_table() {
    if (table_.locks.empty()) return "";
    is_locked_ = true;
    const std::string& table = table_.quoted;
    const std::string rows = table + (table_.has_history ? " FOR SYSTEM_TIME ALL" : "");
    const std::string history = table_.has_history ? " DELETE HISTORY FROM " + table + ";" : "";
    const std::string lock = "LOCK TABLE " + table_.locks;
    const std::string more =
        table_.is_innodb ? lock_with_referring(table_.locks, "", "EXECUTE IMMEDIATE " + quote_text(lock)) : "";
    return "\n" + lock + ";\n/*!50700 DELETE FROM " + table + " */;\nDELIMITER ;;" + more +
           "\n/*M!100101 IF EXISTS(SELECT * FROM " + rows + ") THEN BEGIN" +
           "\nDECLARE EXIT HANDLER FOR SQLEXCEPTION BEGIN SET SESSION TRANSACTION READ ONLY; RESIGNAL; END;" + //
           "\nDELETE FROM " + table + ";" + history + " END; END IF */;;\nDELIMITER ;";
}

// In the text up to `end`. Returns how far it is done: the next piece may bring the rest of such a time.
size_t DumpText::prolong_rows(size_t end) {
    const size_t length = table_.end.size();
    for (size_t at = text_.find(table_.end); at < end; at = text_.find(table_.end, at + length))
        text_.replace(at, LATER_PRESENT.size(), LATER_PRESENT);
    return end < text_.size() ? end : end - std::min(end, length - 1);
}

std::string DumpText::end_table() {
    const std::string changes = std::exchange(table_.behind_rows, "");
    if (!std::exchange(is_locked_, false)) return changes;
    return "\nSET SESSION TRANSACTION READ WRITE;" + changes + "\nUNLOCK TABLES;";
}

std::vector<View> DumpText::views(const std::string& database, const std::string& head, const std::string& source,
                                  bool folds_names) const {
    // If the database is gone, nothing must reach the one before.
    std::string settings = "USE information_schema;\nUSE " + quote_identifier(database) + ";\n";
    for (size_t begin = 0, end; (end = head.find('\n', begin)) != head.npos; begin = end + 1) {
        std::string line = head.substr(begin, end + 1 - begin);
        if (line.starts_with("/*!") && line.find(" SET ") != line.npos) {
            settings += line;
        } else if (line != "\n" && !line.starts_with("--") && !line.starts_with("/*M!")) {
            break;
        }
    }
    // Behind them the dump sets back what the head has set, and things that these sessions don't have.
    const std::string text = views_.substr(0, views_.rfind("\n/*!40103 SET TIME_ZONE=@OLD_TIME_ZONE"));
    std::vector<View> views;
    for (size_t begin = 0, end; begin < text.size(); begin = end + 1) {
        end = std::min(text.find(VIEWS, begin), text.size());
        const std::string name = Words(text, begin + VIEWS.size() - 1).next().text;
        views.push_back(
            {{database, name},
             settings + with_database(text.substr(begin, end - begin), source, database, folds_names) + "\n"});
    }
    return views;
}
