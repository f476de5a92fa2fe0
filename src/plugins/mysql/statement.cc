// Tells which databases a statement changes, by the server's own grammar: what stands before a "." is a name, whatever it
// says, and keywords count only where the grammar has them.
#include "plugins/mysql/statement.h"

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <clocale>
#include <cwctype>
#include <iterator>
#include <memory>
#include <type_traits>

#include "plugins/common/plugin_util.h"
#include "plugins/mysql/client.h"

// --- Words --------------------------------------------------------------------------------------------------------------

bool Words::Word::is(const char* keyword) const {
    // A quoted word is a name or a string, so "table" in backticks doesn't match the keyword.
    // Signs such as "(" and "." are asked for in the same way, as words of one character.
    return !quote && strcasecmp(text.c_str(), keyword) == 0;
}

static bool is_name(char character) {
    // Bytes from 0x80 on belong to multi-byte letters, so a name with an umlaut stays one word.
    // The cast is needed because isalnum() isn't defined for negative values.
    return isalnum(static_cast<unsigned char>(character)) || character == '_' || character == '$' ||
           static_cast<unsigned char>(character) >= 0x80;
}

void Words::skip() {
    const std::string& text = *text_;
    for (;;) {
        while (at_ < text.size() && isspace(static_cast<unsigned char>(text[at_]))) at_++;
        if (text.compare(at_, 2, "/*") == 0) {
            if (at_ + 2 < text.size() && (text[at_ + 2] == '!' || text.compare(at_ + 2, 2, "M!") == 0)) {
                at_ = text.find('!', at_) + 1; // the server executes these
                while (at_ < text.size() && isdigit(static_cast<unsigned char>(text[at_]))) at_++;
            } else {
                size_t end = text.find("*/", at_ + 2);
                at_ = end == text.npos ? text.size() : end + 2;
            }
        } else if (text.compare(at_, 2, "*/") == 0) {
            // The end of an executed comment, whose beginning was stepped over above. A plain
            // comment is skipped together with its end.
            at_ += 2;
        } else if (text.compare(at_, 1, "#") == 0 ||
                   (text.compare(at_, 2, "--") == 0 &&
                    (at_ + 2 >= text.size() || isspace(static_cast<unsigned char>(text[at_ + 2]))))) {
            at_ = std::min(text.find('\n', at_), text.size());
        } else {
            return;
        }
    }
}

// Returns a quoted text without its quotes, a run of name characters, or a single sign. begin and
// end are offsets into the statement and include the quotes, so callers can cut the statement
// there. At the end of the text the word is empty and begin equals end.
Words::Word Words::next() {
    const std::string& text = *text_;
    skip();
    Word word;
    word.begin = word.end = at_;
    if (at_ >= text.size()) return word;
    char first = text[at_];
    if (first == '`' || first == '"' || first == '\'') {
        word.quote = first;
        for (at_++; at_ < text.size(); at_++) {
            // Without this the inner quote of 'it\'s' would end the string, and the rest of it
            // would be read as words. The escaped character is taken as it stands, so \n gives
            // "n". Within backticks a backslash is an ordinary character.
            if (text[at_] == '\\' && first != '`' && escapes_ && at_ + 1 < text.size()) {
                at_++;
            } else if (text[at_] == first) {
                if (text.compare(at_ + 1, 1, {first}) != 0) break;
                at_++; // two of them stand for one
            }
            word.text += text[at_];
        }
        // Steps over the closing quote. If the quote isn't closed, at_ is at the end already and
        // must not pass it: compare() in skip() throws when it starts beyond the text.
        at_ = std::min(at_ + 1, text.size());
    } else if (!is_name(first)) {
        word.text = text[at_++];
    } else {
        while (at_ < text.size() && is_name(text[at_])) word.text += text[at_++];
    }
    word.end = at_;
    return word;
}

std::string lower_case(const std::string& name) {
    // Made at the first call and kept. With a locale of its own the result doesn't depend on the
    // one the process has set. If the system doesn't have it, letters is null and the name keeps
    // its case.
    static const std::unique_ptr<std::remove_pointer_t<locale_t>, void (*)(locale_t)> letters(
        newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr), freelocale);
    std::wstring wide;
    chartowchar(name, wide);
    for (wchar_t& letter : wide)
        letter = static_cast<wchar_t>(letters ? towlower_l(static_cast<wint_t>(letter), letters.get()) : letter);
    std::string lower;
    wchartochar(wide, lower);
    return lower;
}

// --- What is changed ----------------------------------------------------------------------------------------------------

namespace {

using Word = Words::Word;

template<size_t N>
bool is_one_of(const Word& word, const char* const (&keywords)[N]) {
    return std::any_of(std::begin(keywords), std::end(keywords), [&](const char* each) { return word.is(each); });
}

constexpr const char* ROW_VERBS[] = {"insert", "replace", "truncate", "update", "delete", "load"};

constexpr const char* ACCOUNT_VERBS[] = {"grant", "revoke", "install", "uninstall"};
constexpr const char* VERBS_WITHOUT_CHANGES[] = {"analyze", "optimize", "repair", "check", "checksum"};
constexpr const char* ONE_TABLE_VERBS[] = {"insert", "replace", "truncate"};
constexpr const char* OBJECT_VERBS[] = {"create", "alter", "drop", "rename"};
constexpr const char* SERVER_OBJECTS[] = {"user", "role", "server"}; // they are in the database "mysql"
constexpr const char* OBJECTS[] = {"table",    "tables", "view",     "trigger", "procedure",
                                   "function", "event",  "sequence", "package"};
constexpr const char* REPLACED[] = {"table", "view", "procedure", "function", "event", "sequence"};
constexpr const char* DATABASES[] = {"database", "schema"};
constexpr const char* DATABASE_OPTIONS[] = {"default", "character", "collate", "charset", "comment", "upgrade"};
constexpr const char* PLAIN_NAMES[] = {"charset", "comment", "upgrade"}; // of these, those that may be a database's
constexpr const char* BEFORE_A_TABLE[] = {"low_priority", "high_priority", "delayed", "ignore", "into", "table"};
constexpr const char* BEFORE_A_NAME[] = {"if", "not", "exists", "body"};
constexpr const char* JOINS[] = {"join", "straight_join"};
// These end a list of tables outside parentheses. The ";" matters when a body of several
// statements is searched: the list of one must not run on into the next.
constexpr const char* REFERENCES_END[] = {"set", "where", "order", "limit", "returning", ";"};
constexpr const char* QUERIES[] = {"select", "with", "values"};
constexpr const char* PARTS_OF_TABLES[] = {"column", "index", "key", "constraint"};

// Servers may take names for the same that differ in the case of their letters.
FullName lower_case(const FullName& name) {
    // The "::" is needed, since in this namespace the overload for FullName hides the one for
    // strings.
    return {::lower_case(name.first), ::lower_case(name.second)};
}

// Reads one statement from begin on and collects its changes in found_. find() chooses by the verb
// which method reads the rest; they share words_, so one goes on where another stopped. Both
// strings are held by reference and must outlive the object. find() moves found_ out, so it can be
// called just once.
class Finder {
public:
    Finder(const std::string& statement, const std::string& current, size_t begin)
        : statement_(statement), current_(current), words_(statement, begin) {}

    Changes find() {
        Word verb = words_.next();
        while (verb.is("(")) verb = words_.next();
        // A statement without a word, such as a mere comment, is counted as a change of the
        // current database.
        if (verb.is_end()) {
            found_.databases.insert(current_);
        } else if (is_one_of(verb, ACCOUNT_VERBS)) {
            found_.databases.insert("mysql");
        } else if (is_one_of(verb, ONE_TABLE_VERBS)) {
            take_changed_table(skip(BEFORE_A_TABLE));
        } else if (verb.is("update")) {
            take_references(skip(BEFORE_A_TABLE));
        } else if (verb.is("delete")) {
            find_deleted();
        } else if (verb.is("load")) {
            skip_to("into");
            take_changed_table(skip(BEFORE_A_TABLE));
        } else if (verb.is("select") || verb.is("do")) {
            find_functions();
        } else if (verb.is("set")) {
            // SET STATEMENT variable = value FOR ... wraps another statement, and a new Finder
            // judges what stands behind FOR.
            if (!words_.next().is("statement"))
                found_.databases.insert("mysql"); // a password or a role
            else
                return rest_behind(skip_to("for"));
        } else if (verb.is("flush")) {
            if (words_.next().is("privileges")) found_.databases.insert("mysql");
        } else if (verb.is("with")) {
            return find_behind_with();
        } else if (is_one_of(verb, OBJECT_VERBS)) {
            find_object(verb);
        } else if (!is_one_of(verb, VERBS_WITHOUT_CHANGES)) {
            // A verb that isn't handled, such as CALL, is reported as unknown, which differs from
            // no changes: ANALYZE and the like return without a database but leave is_known alone.
            found_.is_known = false;
        }
        return std::move(found_);
    }

private:
    Changes rest_behind(const Word& word) { return Finder(statement_, current_, word.end).find(); }

    // The first word that isn't one of these; one before a "." is a name.
    template<size_t N>
    Word skip(const char* const (&keywords)[N]) {
        Word word = words_.next();
        while (is_one_of(word, keywords) && !words_.peek().is(".")) word = words_.next();
        return word;
    }

    Word skip_to(const char* keyword) {
        Word word = words_.next();
        while (!word.is_end() && !word.is(keyword)) word = words_.next();
        return word;
    }

    void skip_parentheses() { // behind the opening one
        // In "a, f(b)) x" the depth goes from 1 to 2 and back to 1, and the second ")" makes it 0,
        // so x is the next word. If a parenthesis isn't closed, the end of the statement ends the
        // loop.
        for (int depth = 1; depth > 0;) {
            Word word = words_.next();
            if (word.is_end()) return;
            depth += word.is("(") - word.is(")");
        }
    }

    // The name that begins with this word, which may have its database before it.
    std::pair<std::string, std::string> take_name(const Word& word) {
        // Without a "." behind it the word is a name in the current database; "db1.t1" gives db1
        // and t1. The database is entered in both cases, the table only by take_table().
        std::pair name(current_, word.text);
        if (words_.peek().is(".")) {
            words_.next();
            name = {word.text, words_.next().text};
        }
        found_.databases.insert(name.first);
        return name;
    }

    FullName take_table(const Word& word) { return *found_.tables.insert(take_name(word)).first; }

    void take_changed_table(const Word& word) {
        found_.is_of_rows = true;
        take_table(word);
    }

    // The tables that are joined from this word on. Which of them are only read isn't looked at.
    void take_references(Word word) {
        // In "a JOIN b ON f(a.x, 1) = b.x, c SET ..." the ON sets condition to 0. The comma within
        // f() is at depth 1 and belongs to the condition; the one before c is at depth 0, so it
        // ends the condition and c is taken as a table. -1 means that no condition is open.
        int depth = 0, condition = -1; // the depth of the ON at work
        bool is_table = true;
        for (; !word.is_end() && !(depth == 0 && is_one_of(word, REFERENCES_END)); word = words_.next()) {
            if (word.is("(")) {
                // A subquery is only read from, so it is skipped as a whole, and its alias isn't
                // taken for a table. Other parentheses may group joined tables, so is_table is
                // kept for the word behind them.
                if (is_one_of(words_.peek(), QUERIES)) {
                    skip_parentheses();
                    is_table = false;
                } else {
                    depth++;
                }
            } else if (word.is(")")) {
                depth--;
                if (depth < condition) condition = -1;
                is_table = false;
            } else if (is_one_of(word, JOINS) || (word.is(",") && (condition < 0 || depth <= condition))) {
                condition = -1;
                is_table = true;
            } else if (word.is("on") || word.is("using")) {
                condition = depth;
                is_table = false;
            } else if (is_table) {
                // What follows a table, such as its alias, is passed over until a JOIN or a comma
                // announces another one.
                take_changed_table(word);
                is_table = false;
            }
        }
    }

    // DELETE FROM table ..., DELETE tables FROM references, DELETE FROM tables USING references
    void find_deleted() {
        // The copy looks ahead while words_ stays behind FROM. "DELETE FROM a USING a JOIN b"
        // moves words_ behind USING, where the references stand. In "DELETE a FROM a JOIN b USING
        // (id)" the search ends at JOIN, because that USING names columns, and reading starts at
        // the a behind FROM.
        Word from = skip_to("from");
        Words behind(statement_, from.end);
        int depth = 0;
        for (Word word = behind.next(); !word.is_end() && !is_one_of(word, REFERENCES_END); word = behind.next()) {
            depth += word.is("(") - word.is(")");
            if (is_one_of(word, JOINS)) break;
            if (depth > 0 || !word.is("using")) continue;
            words_ = behind;
            break;
        }
        take_references(words_.next());
    }

    // What a function changes isn't said: its own database stands for it.
    void find_functions() {
        // In "SELECT db1.f(1)" the word before the "." is db1, and the "(" behind f shows a call,
        // so db1 is entered. A column such as t.x has no parenthesis and is passed over.
        for (Word word = words_.next(), before; !word.is_end(); before = word, word = words_.next()) {
            if (!word.is(".")) continue;
            words_.next();
            if (words_.peek().is("(")) found_.databases.insert(before.text);
        }
        if (found_.databases.empty()) found_.databases.insert(current_);
    }

    Changes find_behind_with() {
        // The named queries stand in parentheses and are skipped, so the first verb found is that
        // of the statement itself. The new Finder starts at the beginning of this verb, because
        // find() has to read it.
        for (Word word = words_.next(); !word.is_end(); word = words_.next()) {
            if (word.is("(")) skip_parentheses();
            if (word.is("update") || word.is("delete") || word.is("insert") || word.is("replace") || word.is("select"))
                return Finder(statement_, current_, word.begin).find();
        }
        found_.is_known = false;
        return std::move(found_);
    }

    void find_object(const Word& verb) {
        Word object = words_.next();
        const bool replaces = object.is("or");
        // Passes over what may stand between the verb and the kind of object, such as OR REPLACE
        // or a DEFINER, and stops at the first kind it knows.
        for (; !object.is_end(); object = words_.next()) {
            if (object.is("temporary")) found_.is_temporary = true;
            if (is_one_of(object, SERVER_OBJECTS)) {
                found_.databases.insert("mysql");
                return;
            }
            // An index is a change of its table, which is named behind ON: "CREATE INDEX i ON
            // db1.t (x)" enters db1. The table itself isn't put into tables.
            if (object.is("index")) {
                Word name = skip(BEFORE_A_NAME);
                if (!name.is("on")) skip_to("on");
                take_name(words_.next());
                return;
            }
            if (is_one_of(object, DATABASES)) return find_database(verb);
            if (is_one_of(object, OBJECTS)) break;
        }
        if (object.is_end()) {
            found_.is_known = false;
            return;
        }
        // Has to be asked before skip() consumes the IF.
        const bool may_exist = words_.peek().is("if");
        const FullName first = take_table(skip(BEFORE_A_NAME));
        if (verb.is("create")) {
            if (is_one_of(object, REPLACED))
                found_.made.push_back({::lower_case(object.text), first, may_exist, {}, replaces});
            // Comes after the entry in made, because a function from a library takes that entry
            // back.
            if (object.is("function")) find_library();
            return;
        }
        if (verb.is("alter")) {
            find_other_tables(first);
            if (!object.is("table")) found_.made.clear(); // an event may be called like a table
            return;
        }
        // In "RENAME TABLE a TO b, c TO d" the first TO pairs b with a, the comma makes c the next
        // source, and the second TO pairs d with c. A DROP has no TO, so it only adds to tables.
        FullName from = first;
        // Collects the sources in lower case. "a TO t, b TO a, t TO b" has the sources a, b and t,
        // so its three entries in made are all removed below. "a TO b, b TO c" keeps only c, made
        // from b.
        std::set<FullName> renamed = {lower_case(first)};
        for (Word word = words_.next(); !word.is_end(); word = words_.next()) { // DROP and RENAME take lists
            if (!word.is(",") && !word.is("to")) continue;
            const FullName name = take_table(words_.next());
            if (word.is("to")) {
                found_.made.push_back({"table", name, false, from});
            } else {
                from = name;
                renamed.insert(lower_case(name));
            }
        }
        // They change places.
        std::erase_if(found_.made, [&](const Made& made) { return renamed.contains(lower_case(made.name)); });
    }

    void find_database(const Word& verb) {
        Word name = skip(BEFORE_A_NAME);
        // ALTER DATABASE may leave out the name and mean the current database. In "ALTER DATABASE
        // comment CHARACTER SET ..." another option follows, so "comment" is the name; in "ALTER
        // DATABASE COMMENT 'x'" none follows, so it is an option.
        bool is_option = verb.is("alter") && is_one_of(name, DATABASE_OPTIONS) &&
                         !(is_one_of(name, PLAIN_NAMES) && is_one_of(words_.peek(), DATABASE_OPTIONS));
        found_.databases.insert(name.is_end() || is_option ? current_ : name.text);
        found_.makes_database = verb.is("create");
    }

    // FUNCTION name RETURNS type SONAME 'library': the server has one list of them.
    void find_library() {
        // A stored function has its parameters in parentheses here and is left as it was entered.
        // For one from a library, "mysql" replaces the database that take_table() entered.
        if (!words_.next().is("returns")) return;
        words_.next();
        if (!words_.next().is("soname")) return;
        found_.databases = {"mysql"};
        found_.made.clear();
    }

    // ALTER TABLE ... RENAME TO name, EXCHANGE PARTITION p WITH TABLE name, CONVERT TABLE name TO PARTITION ...
    void find_other_tables(const FullName& table) {
        for (Word word = words_.next(); !word.is_end(); word = words_.next()) {
            // Column and partition definitions stand in parentheses; a word within them must not
            // be read as TABLE or RENAME.
            if (word.is("(")) {
                skip_parentheses();
            } else if (word.is("table")) {
                take_name(words_.next());
            } else if (word.is("rename") && !is_one_of(words_.peek(), PARTS_OF_TABLES)) {
                Word name = words_.next();
                while (name.is("to") || name.is("as") || name.is("=")) name = words_.next();
                // take_name() enters the target's database in any case. A new name that differs
                // only in the case of its letters isn't counted as another table.
                if (const FullName other = take_name(name); lower_case(other) != lower_case(table))
                    found_.made.push_back({"table", other, false, table});
            }
        }
    }

    const std::string& statement_;
    const std::string& current_;
    Words words_;
    Changes found_;
};

} // namespace

// Names without a database count as those of current. They are returned in the case in which they
// were written, so compare them through lower_case().
Changes find_changes(const std::string& statement, const std::string& current) {
    return Finder(statement, current, 0).find();
}

// The name that stands next.
static FullName next_name(Words& words) {
    // Unlike take_name(), this knows no current database: the first part stays empty if the
    // statement doesn't name one.
    Word word = words.next();
    while (is_one_of(word, BEFORE_A_NAME) && !words.peek().is(".")) word = words.next();
    if (!words.peek().is(".")) return {"", word.text};
    words.next();
    return {word.text, words.next().text};
}

// ... ON SCHEDULE ... [ON COMPLETION [NOT] PRESERVE] [RENAME TO ...] [ENABLE | DISABLE [ON SLAVE]] [COMMENT ...] [DO ...]
std::string with_event_state(const std::string& statement, const std::string& state, std::set<FullName>& held,
                             bool escapes) {
    Words words(statement, 0, escapes);
    Word verb = words.next(), word = words.next();
    if (!verb.is("create") && !verb.is("alter")) return statement;
    // Stops at the first kind of object, so that the word "event" in the body of a procedure, for
    // example, doesn't make it an event.
    while (!word.is_end() && !word.is("event") && !is_one_of(word, OBJECTS) && !is_one_of(word, SERVER_OBJECTS))
        word = words.next();
    if (!word.is("event")) return statement;
    FullName event = next_name(words);
    for (word = words.next(); !word.is_end(); word = words.next()) {
        if (word.is("rename")) {
            words.next();
            event = next_name(words);
            held.insert(event); // it may have been held before
        }
        if (word.is("disable")) return statement;
        bool is_behind_state = word.is("comment") || word.is("do");
        if (is_behind_state && verb.is("alter")) return statement; // it stays as it is
        // A CREATE that names no state gets one before its COMMENT or DO: with the state DISABLE,
        // "... EVERY 1 DAY DO CALL p()" becomes "... EVERY 1 DAY DISABLE DO CALL p()". An ENABLE
        // is replaced where it stands. The rest of the text is copied unchanged.
        if (!word.is("enable") && !is_behind_state) continue;
        held.insert(event);
        return statement.substr(0, word.begin) + state +
               (is_behind_state ? " " + statement.substr(word.begin) : statement.substr(word.end));
    }
    return statement;
}

std::string with_replacement(const std::string& statement, bool escapes) {
    Words words(statement, 0, escapes);
    const Word verb = words.next();
    Word word = words.next();
    if (!verb.is("create") || word.is("or")) return statement;
    while (!word.is_end() && !is_one_of(word, OBJECTS) && !is_one_of(word, SERVER_OBJECTS)) word = words.next();
    if (!word.is("procedure") && !word.is("function") && !word.is("package")) return statement;
    const size_t at = verb.end + (statement.compare(verb.end, 2, "*/") == 0 ? 2 : 0);
    return statement.substr(0, at) + " /*M!100103 OR REPLACE */" + statement.substr(at);
}

std::string without_trigger_database(const std::string& statement, bool escapes) {
    Words words(statement, 0, escapes);
    if (!words.next().is("create")) return statement;
    Word word = words.next();
    while (!word.is_end() && !is_one_of(word, OBJECTS) && !is_one_of(word, SERVER_OBJECTS)) word = words.next();
    if (!word.is("trigger")) return statement;
    std::string text;
    size_t done = 0;
    // Drops the database and its "." before the trigger and before its table, and copies the text
    // between them. done is the offset up to which the statement has been taken over; the body is
    // appended from there as it is.
    for (; !word.is_end() && !word.is("each"); word = words.next()) { // the body follows
        if (!words.peek().is(".")) continue;
        text += statement.substr(done, word.begin - done);
        words.next();
        // In "db1.order" the word is plainly a name, but "order" alone would be a keyword, so an
        // unquoted name is quoted here. A quoted one is copied with its own quotes.
        const Word name = words.next(); // behind a database it may be any word of the language, such as "order"
        text += name.quote ? statement.substr(name.begin, name.end - name.begin) : quote_identifier(name.text);
        done = name.end;
    }
    return text + statement.substr(done);
}

std::set<std::string> find_changes_within(const std::string& body, const std::string& current) {
    std::set<std::string> databases;
    Words words(body);
    for (Word word = words.next(), before; !word.is_end(); before = word, word = words.next()) {
        // REPLACE() and INSERT() are functions, too, and an UPDATE may be a part of another statement.
        if (before.is(".") || words.peek().is("(") || before.is("for") || before.is("key")) continue;
        // A procedure that is called without a database adds nothing.
        if (word.is("call")) {
            Word name = words.next();
            if (words.peek().is(".")) databases.insert(name.text);
        } else if (is_one_of(word, ROW_VERBS)) {
            // The new Finder reads one statement from its verb on, with a position of its own, so
            // this loop goes on behind the verb and also finds later statements.
            databases.merge(Finder(body, current, word.begin).find().databases);
        }
    }
    return databases;
}
