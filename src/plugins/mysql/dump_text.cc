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
constexpr std::string_view ALTER = "\nALTER DATABASE ";
constexpr std::string_view TABLE = "\nCREATE TABLE `";
constexpr std::string_view HEAD_MODE = "\n/*!40101 SET @OLD_SQL_MODE=@@SQL_MODE, SQL_MODE='";
constexpr std::string_view MARKS[] = {BODIES, VIEWS, MODE, ALTER, TABLE, HEAD_MODE};
constexpr size_t LONGEST = HEAD_MODE.size();

size_t find(std::string_view text, std::string_view mark) {
    const void* at = memmem(text.data(), text.size(), mark.data(), mark.size());
    return at ? static_cast<size_t>(static_cast<const char*>(at) - text.data()) : text.npos;
}

size_t find_mark(std::string_view text) {
    size_t first = text.npos;
    for (std::string_view mark : MARKS) first = std::min(first, find(text.substr(0, first), mark));
    return first;
}

// Where a mark could begin whose end is still to come.
size_t begin_of_rest(std::string_view text) {
    size_t end = text.size() - std::min(text.size(), LONGEST - 1);
    return std::min(text.find('\n', end), text.size());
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

} // namespace

std::string_view DumpText::pass(std::string_view piece) {
    ready_.clear();
    if (in_views_) {
        views_ += piece;
        return {};
    }
    if (!in_bodies_ && text_.empty() && find_mark(piece) == piece.npos) {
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
    ready_ = std::exchange(text_, "") + std::exchange(behind_rows_, "");
    return ready_;
}

// Up to the next line that matters, and that one. False: more text is needed.
bool DumpText::pass_line() {
    size_t mark = find_mark(text_);
    size_t begin = mark == text_.npos ? begin_of_rest(text_) : mark;
    ready_.append(text_, 0, begin);
    text_.erase(0, begin);
    if (mark == text_.npos) return false;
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
    std::string line = text_.substr(0, end);
    text_.erase(0, end);
    ready_ += changed(line);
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
    } else if (verb.is("create") && word.is("table")) {
        const std::string name = words.next().text;
        const std::string& first = tables_.try_emplace(lower_case(name), name).first->second;
        if (first != name) twins_ = first + ", " + name;
        const std::string table = quote_identifier(name);
        const std::string before = std::exchange(behind_rows_, "") + "\nDROP VIEW IF EXISTS " + table + ";";
        return before + with_places_as_bytes(without_database(statement, database_, escapes_), table);
    }
    return with_event_state(statement, event_state_, held_, escapes_);
}

// From NULL the server makes '' again when the column may not have it. One with an index, or that others are made of, stays.
std::string DumpText::with_places_as_bytes(std::string statement, const std::string& table) {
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
    if (changes.empty()) return statement;
    behind_rows_ = "\nSET @mode = @@sql_mode, sql_mode = 'ALLOW_INVALID_DATES,NO_AUTO_VALUE_ON_ZERO';\nALTER TABLE " +
                   table + changes + ";\nDROP TRIGGER " + TRIGGER + ";\nSET sql_mode = @mode;\n";
    return statement + ";\nDROP TRIGGER IF EXISTS " + TRIGGER + ";\nCREATE TRIGGER " + TRIGGER + " BEFORE INSERT ON " +
           table + " FOR EACH ROW SET" + columns;
}

std::vector<View> DumpText::views(const std::string& database, const std::string& head) const {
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
        views.push_back({{database, name}, settings + text.substr(begin, end - begin) + "\n"});
    }
    return views;
}
