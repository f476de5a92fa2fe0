// Picks the events of a binary log that a restore still needs.
#include "plugins/mysql/log_filter.h"

#include <sys/stat.h>
#include <zlib.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>

namespace {

enum EventType : uint8_t {
    QUERY = 2,
    STOP = 3,
    ROTATE = 4,
    INTVAR = 5,
    RAND = 13,
    USER_VAR = 14,
    FORMAT = 15,
    XID = 16,
    EXECUTE_LOAD = 18,
    TABLE_MAP = 19,
    ROWS_FIRST = 23, // to 25
    ROWS_QUERY = 29,
    ROWS2_FIRST = 30, // to 32
    GTID = 33,        // these three: numbers by which a server takes what it has executed once for done
    NO_GTID = 34,
    EARLIER_GTIDS = 35,
    PARTIAL_ROWS = 39,
    PACKED_TRANSACTION = 40,
    ANNOTATE_ROWS = 160,
    CHECKPOINT = 161,
    GROUP = 162, // begins a transaction, or announces a single statement
    GROUP_LIST = 163,
    START_ENCRYPTION = 164,
    PACKED_QUERY = 165,
    PACKED_ROWS_FIRST = 166, // to 171
};

constexpr char LOG_MAGIC[4] = {'\xfe', 'b', 'i', 'n'};
constexpr size_t HEAD = 19;
constexpr size_t ROWS_END = 1; // a flag: the last event of a change of rows
constexpr size_t OUT_SIZE = 1 << 16;
constexpr uint32_t MOST = 0x7fffffff;

bool is_rows(uint8_t type) {
    return (type >= ROWS_FIRST && type < ROWS_FIRST + 3) || (type >= ROWS2_FIRST && type < ROWS2_FIRST + 3) ||
           type == PARTIAL_ROWS || (type >= PACKED_ROWS_FIRST && type < PACKED_ROWS_FIRST + 6);
}

uint64_t number(const std::string& bytes, size_t at, size_t size) {
    uint64_t value = 0;
    for (size_t i = size; i-- > 0;)
        value = value << 8 | (at + i < bytes.size() ? static_cast<uint8_t>(bytes[at + i]) : 0);
    return value;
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

// --- Statements ---------------------------------------------------------------------------------------------------------

namespace {

// The words of a statement: names without their quotes, single characters for the rest. Comments and texts are skipped.
class Words {
public:
    explicit Words(const std::string& text) : text_(text) {}

    struct Word {
        std::string text;
        bool quoted = false; // a name, whatever it says
        bool is(const char* keyword) const { return !quoted && strcasecmp(text.c_str(), keyword) == 0; }
    };

    Word next() {
        skip();
        Word word;
        if (at_ >= text_.size()) return word;
        char first = text_[at_];
        if (first == '`' || first == '"' || first == '\'') {
            word.quoted = true;
            for (at_++; at_ < text_.size(); at_++) {
                if (text_[at_] == first && (at_ + 1 >= text_.size() || text_[++at_] != first)) break;
                word.text += text_[at_];
            }
            return word;
        }
        if (!is_name(first)) return {std::string(1, text_[at_++])};
        while (at_ < text_.size() && is_name(text_[at_])) word.text += text_[at_++];
        return word;
    }

private:
    static bool is_name(char character) {
        return isalnum(static_cast<unsigned char>(character)) || character == '_' || character == '$' || character < 0;
    }
    void skip() {
        for (;;) {
            while (at_ < text_.size() && isspace(static_cast<unsigned char>(text_[at_]))) at_++;
            if (text_.compare(at_, 2, "/*") == 0) {
                if (at_ + 2 < text_.size() && (text_[at_ + 2] == '!' || text_.compare(at_ + 2, 2, "M!") == 0)) {
                    at_ = text_.find('!', at_) + 1; // the server executes these
                    while (at_ < text_.size() && isdigit(static_cast<unsigned char>(text_[at_]))) at_++;
                } else {
                    at_ = std::min(text_.find("*/", at_ + 2), text_.size() - 2) + 2;
                }
            } else if (text_.compare(at_, 2, "*/") == 0) {
                at_ += 2;
            } else if (text_.compare(at_, 3, "-- ") == 0 || text_.compare(at_, 1, "#") == 0) {
                at_ = std::min(text_.find('\n', at_), text_.size());
            } else {
                return;
            }
        }
    }

    const std::string& text_;
    size_t at_ = 0;
};

template<size_t N>
bool is_one_of(const Words::Word& word, const char* const (&keywords)[N]) {
    return std::any_of(std::begin(keywords), std::end(keywords), [&](const char* each) { return word.is(each); });
}

constexpr const char* TRANSACTION_WORDS[] = {"begin", "commit", "rollback", "savepoint", "release", "xa", "start"};
constexpr const char* ACCOUNT_VERBS[] = {"grant", "revoke", "set"};
constexpr const char* ACCOUNT_OBJECTS[] = {"user", "role"};
constexpr const char* CHANGE_VERBS[] = {"insert", "replace", "update", "delete", "truncate", "load"};
constexpr const char* OBJECTS[] = {"table",    "tables", "view",     "trigger", "procedure",
                                   "function", "event",  "sequence", "package", "on"};
constexpr const char* DATABASES[] = {"database", "schema"};
constexpr const char* LIST_VERBS[] = {"update", "delete", "drop", "rename"};
constexpr const char* LIST_SEPARATORS[] = {",", "join", "to", "straight_join"};
constexpr const char* LIST_ENDS[] = {"set", "where", "order", "limit"};
constexpr const char* DATABASE_OPTIONS[] = {"default", "character", "charset", "collate", "comment"}; // no name before
constexpr const char* FILLERS[] = {"low_priority", "high_priority", "delayed", "quick", "ignore", "concurrent",
                                   "into",         "from",          "table",   "if",    "not",    "exists",
                                   "body",         "local",         "infile",  "data"};

} // namespace

std::set<std::string> changed_databases(const std::string& statement, const std::string& current) {
    Words words(statement);
    Words::Word verb = words.next(), word;
    if (is_one_of(verb, ACCOUNT_VERBS)) return {"mysql"};
    // To what stands before the first table.
    if (verb.is("load") || verb.is("delete")) {
        while (!(word = words.next()).text.empty() && !word.is(verb.is("load") ? "into" : "from")) {
        }
    } else if (!is_one_of(verb, CHANGE_VERBS)) {
        do {
            word = words.next();
            if (word.text.empty()) return {current};
            if (is_one_of(word, ACCOUNT_OBJECTS)) return {"mysql"};
        } while (!is_one_of(word, DATABASES) && !is_one_of(word, OBJECTS));
    }
    bool is_database = is_one_of(word, DATABASES);
    do word = words.next();
    while (is_one_of(word, FILLERS));
    if (is_database) return {word.text.empty() || is_one_of(word, DATABASE_OPTIONS) ? current : word.text};

    // Tables, one of which stands behind each comma. Only these statements have several.
    bool is_list = is_one_of(verb, LIST_VERBS);
    std::set<std::string> databases;
    bool is_table = true;
    while (!word.text.empty() && !is_one_of(word, LIST_ENDS)) {
        Words::Word next = words.next();
        if (is_table && !word.is("(")) databases.insert(next.is(".") ? word.text : current);
        if (!is_list) break;
        is_table = is_one_of(word, LIST_SEPARATORS);
        word = next;
    }
    return databases.empty() ? std::set{current} : databases;
}

// --- The log ------------------------------------------------------------------------------------------------------------

// What the first event tells of the others.
struct LogFilter::Layout {
    size_t checksum = 0;    // bytes at the end of each event
    std::string head_sizes; // of the types' own heads, from type 1 on

    size_t content(uint8_t type) const {
        return HEAD + (type <= head_sizes.size() && type > 0 ? static_cast<uint8_t>(head_sizes[type - 1]) : 0);
    }

    // "BEGIN" in the place of an event that also numbers its transaction: replayed ones get new numbers, or the server's
    // own logs would count backwards.
    std::string begin(const std::string& group) const {
        std::string event = group.substr(0, HEAD);
        event.append(content(QUERY) - HEAD, 0).append("\0BEGIN", 6).append(checksum, 0);
        event[4] = QUERY;
        put_number(event, 9, 4, event.size());
        seal(event, checksum);
        return event;
    }

    bool read(const std::string& event) {
        constexpr size_t VERSION = HEAD + 2, SIZES = HEAD + 2 + 50 + 4 + 1;
        if (type_of(event) != FORMAT || event.size() < SIZES + 20) return false;
        std::string version = event.substr(VERSION, 50);
        int major = 0, minor = 0;
        sscanf(version.c_str(), "%d.%d", &major, &minor);
        bool has_algorithm = major > 5 || (major == 5 && minor >= 6) || version.find("MariaDB") != version.npos;
        if (has_algorithm && event[event.size() - 5] == 1) checksum = 4;
        head_sizes = event.substr(SIZES, event.size() - SIZES - (has_algorithm ? 5 : 0));
        return true;
    }
};

LogFilter::LogFilter(const RestoredInstance& restored, const std::vector<std::string>& on_server, time_t stop)
    : restored_(restored), on_server_(on_server.begin(), on_server.end()), stop_(stop) {
    if (!restored.is_known()) return;
    for (const std::string& name : on_server_) {
        if (!restored.databases.count(name)) others_.insert(name);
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

bool LogFilter::put(const std::string& event) {
    out_ += beginning_;
    out_ += settings_;
    out_ += event;
    beginning_.clear();
    settings_.clear();
    return out_.size() < OUT_SIZE || flush();
}

bool LogFilter::wants(const std::string& database, int64_t start) {
    if (!restored_.is_known()) return true;
    auto found = restored_.databases.find(database);
    if (found == restored_.databases.end()) {
        if (!on_server_.count(database) && !database.empty()) left_out_.insert(database);
        return false;
    }
    return std::pair(log_number(found->second.log), found->second.offset) <= std::pair(log_number(log_), start);
}

// One byte with the size of the length, the length, and what zlib has made of the text.
static bool unpack(std::string& text) {
    size_t length_size = text.empty() ? 0 : text[0] & 7;
    if (text.size() <= 1 + length_size) return false;
    uLongf length = 0;
    for (size_t i = 1; i <= length_size; i++) length = length << 8 | static_cast<uint8_t>(text[i]);
    if (length > MOST) return false;
    std::string plain(length, 0);
    if (uncompress(reinterpret_cast<Bytef*>(plain.data()), &length,
                   reinterpret_cast<const Bytef*>(text.data()) + 1 + length_size,
                   text.size() - 1 - length_size) != Z_OK)
        return false;
    text = plain;
    return true;
}

bool LogFilter::pass_statement(const std::string& event, const Layout& layout, int64_t start) {
    uint8_t type = type_of(event);
    size_t text = layout.content(type) + number(event, HEAD + 11, 2);
    size_t name_length = number(event, HEAD + 8, 1), end = event.size() - layout.checksum;
    if (text + name_length + 1 > end) return fail("a statement is damaged");
    std::string current = event.substr(text, name_length);
    std::string statement = event.substr(text + name_length + 1, end - text - name_length - 1);
    if (type == PACKED_QUERY && !unpack(statement)) return fail("a compressed statement is damaged");

    Words words(statement);
    Words::Word verb = words.next(), word = words.next();
    if (is_one_of(verb, TRANSACTION_WORDS)) {
        if (verb.is("begin") || verb.is("start")) {
            beginning_ += event;
            if (group_ < 0) group_ = start;
            return true;
        }
        bool ends = verb.is("commit") || (verb.is("rollback") && !word.is("to"));
        if (!ends) return put(event);
        bool nothing_kept = !beginning_.empty();
        beginning_.clear();
        settings_.clear();
        group_ = -1;
        return nothing_kept || put(event);
    }
    std::set<std::string> databases = changed_databases(statement, current);
    while (word.is("or") || word.is("replace")) word = words.next();
    // A database that the logs have seen from its beginning is whole without a dump.
    if (verb.is("create") && is_one_of(word, DATABASES) && !on_server_.count(*databases.begin()))
        restored_.databases.try_emplace(*databases.begin(), LogPosition{log_, start});
    auto wanted = std::count_if(databases.begin(), databases.end(), [&](auto& each) { return wants(each, start); });
    if (wanted == 0) {
        settings_.clear();
        return true;
    }
    if (static_cast<size_t>(wanted) < databases.size())
        return fail("a statement changes several databases, of which only some are to be changed: " +
                    statement.substr(0, 200));
    if (!others_.empty() && is_one_of(verb, CHANGE_VERBS)) note_sources(statement);
    return put(event);
}

void LogFilter::note_sources(const std::string& statement) {
    Words words(statement);
    for (Words::Word word = words.next(), before; !word.text.empty() || word.quoted;
         before = word, word = words.next()) {
        if (word.is(".") && others_.count(before.text)) read_as_they_are_.insert(before.text);
    }
}

// A change of rows: the tables first, then their rows. If the last event is not wanted, the one before becomes the last.
bool LogFilter::pass_rows(const std::string& event, const Layout& layout) {
    size_t id_size = layout.content(type_of(event)) - HEAD == 6 ? 4 : 6;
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
        seal(last_rows_, layout.checksum);
        done = done && put(last_rows_);
        last_rows_.clear();
    }
    tables_.clear();
    mixed_ = false;
    return done;
}

bool LogFilter::pass(const std::string& event, const Layout& layout, int64_t start) {
    uint8_t type = type_of(event);
    if (is_rows(type)) return pass_rows(event, layout);
    switch (type) {
    case QUERY:
    case PACKED_QUERY:
    case EXECUTE_LOAD: return pass_statement(event, layout, start);
    case TABLE_MAP: {
        size_t content = layout.content(type), id_size = content - HEAD == 6 ? 4 : 6;
        bool wanted = wants(event.substr(content + 1, number(event, content, 1)), start);
        for (const auto& [id, other] : tables_) mixed_ = mixed_ || other != wanted;
        tables_[number(event, HEAD, id_size)] = wanted;
        return !wanted || put(event);
    }
    case GROUP: {
        constexpr size_t FLAGS = HEAD + 12;
        bool is_single = number(event, FLAGS, 1) & 1;
        beginning_ = is_single ? "" : layout.begin(event);
        group_ = is_single ? -1 : start;
        return true;
    }
    case XID: {
        bool nothing_kept = !beginning_.empty();
        beginning_.clear();
        settings_.clear();
        group_ = -1;
        return nothing_kept || put(event);
    }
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
    case GROUP_LIST: return true;
    case ROTATE: next_ = event.substr(HEAD + 8, event.size() - HEAD - 8 - layout.checksum); return true;
    case START_ENCRYPTION: return fail("it is enciphered");
    case PACKED_TRANSACTION:
        if (restored_.is_known()) return fail("its transactions are compressed and can't be told apart");
        return put(event);
    default: return put(event);
    }
}

void LogFilter::set_reached(const LogPosition& position) {
    auto order = [](const LogPosition& each) { return std::pair(log_number(each.log), each.offset); };
    for (auto& [name, reached] : restored_.databases) {
        if (order(reached) < order(position)) reached = position;
    }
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
        event.resize(HEAD);
        uint64_t length = fread(event.data(), 1, HEAD, file_.get()) == HEAD ? number(event, 9, 4) : 0;
        if (length >= HEAD && length <= static_cast<uint64_t>(size_ - start_)) {
            event.resize(length);
            next_ = start_ + static_cast<int64_t>(length);
            if (fread(event.data() + HEAD, 1, length - HEAD, file_.get()) == length - HEAD) return true;
        }
        error_ = "it is damaged or cut short at byte " + std::to_string(start_);
        return false;
    }

    int64_t start() const { return start_; } // of the event read last
    const std::string& error() const { return error_; }

private:
    std::unique_ptr<FILE, int (*)(FILE*)> file_;
    int64_t size_ = 0, start_ = 0, next_ = sizeof LOG_MAGIC;
    std::string error_;
};

} // namespace

bool LogFilter::run(const std::string& path, const std::string& log,
                    const std::function<bool(const char*, size_t)>& write) try {
    log_ = log;
    write_ = &write;
    out_.assign(LOG_MAGIC, sizeof LOG_MAGIC);
    LogFile file(path);
    Layout layout;
    std::string event;
    while (file.next(event)) {
        if (type_of(event) == FORMAT) {
            if (!layout.read(event)) return fail("its first event is damaged");
            out_ += event;
            continue;
        }
        if (event.size() < layout.content(type_of(event)) + layout.checksum) return fail("an event is damaged");
        if (stop_ && static_cast<time_t>(number(event, 0, 4)) >= stop_) {
            stopped_ = true;
            set_reached({log_, group_ >= 0 ? group_ : file.start()});
            return flush();
        }
        if (!pass(event, layout, file.start())) return false;
    }
    if (!file.error().empty()) return fail(file.error());
    set_reached(next_.empty() ? LogPosition{log_, LogPosition::END} : LogPosition{next_, 0});
    return flush();
} catch (const std::exception&) { // a length that leads out of its event, or more than there is memory
    return fail("an event is damaged");
}
