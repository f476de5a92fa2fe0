// Makes the command lines of the server's own tools.
#include "plugins/mysql/commands.h"

#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "plugins/common/plugin_util.h"

const char szAdminCmd_FlushLogs_NoPwd[] = "%b/mysqladmin %c flush-logs";
const char szDumpCmd_Help[] = "%b/mysqldump --no-defaults --help";
const char szLogCmd_Version[] = "%b/mysqlbinlog --no-defaults --version";
// Without these two a database would come back without its procedures and events. Options behind them may say otherwise.
// The host's own settings may name a character set that lacks letters of the data, or leave out of a dump what a restore needs,
// and a row may be as large as a server takes.
#define LETTERS "--default-character-set=utf8mb4 --max-allowed-packet=1G"
// Behind a table that somebody has changed the tool goes on, but not to the end of its lock; nor could a table reach its
// sequence under one.
#define DUMP_TOOL "%b/mysqldump %c --force --skip-compact --opt --skip-add-locks --no-tablespaces " LETTERS
// Behind the options, since a tool that reads a whole table first would be silent while writes stand still, and without its
// comments a restore doesn't find the views.
#define OPTIONS " %o --quick --comments"
#define DUMP DUMP_TOOL " --routines --events" OPTIONS
#define TABLES_ONLY " --skip-triggers --skip-routines --skip-events"
const char szDumpCmd_Database_NoPwd[] = DUMP " -- %d";
const char szDumpCmd_Table_NoPwd[] = DUMP_TOOL OPTIONS " -- %d %t";
// The plug-in holds the locks that these would take.
#define UNLOCKED " --skip-lock-all-tables --skip-lock-tables"
const char szDumpCmd_Databases_NoPwd[] =
    DUMP TABLES_ONLY " --skip-lock-all-tables --single-transaction --quote-names --no-create-db --databases -- %l";
const char szDumpCmd_Quiet_NoPwd[] = DUMP UNLOCKED " -- %d";
const char szDumpCmd_Tables_NoPwd[] = DUMP TABLES_ONLY UNLOCKED " -- %d %l";
const char szDumpCmd_Definitions_NoPwd[] = DUMP UNLOCKED " --no-data --no-create-info -- %d %l";
const char szDumpCmd_Views_NoPwd[] = DUMP TABLES_ONLY UNLOCKED " --no-data -- %d %l";
// Without the binary mode a zero byte ends the input, and a line of the dump may run a program. A server may ask for any
// file of this host. The next data may come late, from a tape that somebody has to load. No log says that tables which keep
// their history were allowed to be changed, and rows are there that a check would refuse. What an application holds it lets go
// some time, but for locks of InnoDB: whoever has one may wait for this session, which no server notices. The second SET may
// fail: not every server has that engine.
#define SETTINGS                                                                                                       \
    "SET@@wait_timeout=2147483,@@lock_wait_timeout=31536000,@@sql_safe_updates=0"                                      \
    "/*M!100300,@@system_versioning_alter_history=KEEP,@@check_constraint_checks=0,@@max_statement_time=0,"            \
    "@@group_concat_max_len=1048576*/;"                                                                                \
    "SET@@innodb_strict_mode=0" // an argument without blanks
const char szMysqlCmd_Res_ADatabase_NoPwd[] =
    "%b/mysql %c " LETTERS " --comments --binary-mode --skip-safe-updates --local-infile=0 --force --line-numbers "
    "--loose-print-query-on-error "
    "--init-command=" SETTINGS " -- %d";
// The host's settings for clients mean nothing to this one, which would refuse them.
const char szMyqlCmd_Res_Binlog_NoPwd[] = "%b/mysqlbinlog --no-defaults -";

namespace {

// As the tools read a quoted value of an option file.
std::string quote_value(const std::string& value) {
    std::string quoted = "\"";
    for (char character : value) {
        if (character == '\n') {
            quoted += "\\n";
            continue;
        }
        if (strchr("\\\"'", character) && character) quoted += '\\';
        quoted += character;
    }
    return quoted + "\"";
}

} // namespace

std::vector<std::string> large_writes() {
    static constexpr char STDBUF[] = "/usr/libexec/coreutils/libstdbuf.so"; // of the command "stdbuf"
    if (access(STDBUF, R_OK) != 0) return {};
    const char* const others = getenv("LD_PRELOAD"); // the host's own
    return {std::string("LD_PRELOAD=") + (others ? others : "") + ":" + STDBUF, "_STDBUF_O=65536"};
}

// --- Commands -----------------------------------------------------------------------------------------------------------

std::vector<std::string> ToolCommand::connection(const Conf_Item& item) const {
    std::vector<std::string> options;
    if (password_file_) options.push_back("--defaults-extra-file=" + password_file_->path()); // must be the first
    bool local = item.strHost.empty() || item.strHost == "localhost";
    // Of the two the tools take the last one, whatever the host is.
    if (local && !item.strBasePath.empty()) options.insert(options.end(), {"-S", item.strBasePath});
    if (!local && item.nPort != 0) options.insert(options.end(), {"-P", std::to_string(item.nPort)});
    options.push_back("-h" + (item.strHost.empty() ? "localhost" : item.strHost));
    options.push_back("-u" + (item.strDBUser.empty() ? "root" : item.strDBUser));
    return options;
}

ToolCommand::ToolCommand(const char* form, const Conf_Item& item, const Values& values) {
    if (!item.strDBPwd.empty() && item.strDBPwd != " ") {
        password_file_ = std::make_unique<OwnFile>(PASSWORD_FILE);
        ready_ = !password_file_->path().empty() &&
                 password_file_->write("[client]\npassword=" + quote_value(item.strDBPwd) + "\n");
    }
    std::string tools = item.strBinPath;
    TrimPath(tools);
    if (!tools.empty()) tools += '/';

    std::vector<std::string> words;
    SplitString(form, ' ', words);
    pipeline_.emplace_back();
    for (const std::string& word : words) {
        std::vector<std::string>& command = pipeline_.back();
        if (word == "|") {
            pipeline_.emplace_back();
        } else if (word.starts_with("%b/")) {
            command.push_back(tools + word.substr(3));
        } else if (word == "%c") {
            for (std::string& option : connection(item)) command.push_back(std::move(option));
        } else if (word == "%o") {
            command.insert(command.end(), values.dump_options.begin(), values.dump_options.end());
        } else if (word == "%l") {
            command.insert(command.end(), values.names.begin(), values.names.end());
        } else {
            command.push_back(word == "%d" ? values.database : word == "%t" ? values.table : word);
        }
    }
}

std::string ToolCommand::text() const {
    std::string text;
    for (const auto& command : pipeline_) {
        if (!text.empty()) text += " | ";
        for (const std::string& argument : command) text += (&argument == &command[0] ? "" : " ") + argument;
    }
    return text;
}

bool ExecuteCmd(Tool& tool, const Pipeline& pipeline, int& result) {
    result = -1;
    if (!tool.start(pipeline, Tool::READ)) return false;
    char dropped[4096];
    while (tool.read(dropped, sizeof dropped) > 0) {
    }
    result = tool.finish();
    return true;
}

// --- Dump options -------------------------------------------------------------------------------------------------------

// Whether an option is one of these, by its name or its letter. The tools take the beginning of a name for the name.
static bool is_one_of(const std::string& option, std::initializer_list<const char*> names, const char* letters) {
    static constexpr char LETTERS_WITH_VALUE[] = "hPSuw#O";
    if (option.starts_with("--")) {
        std::string name = option.substr(2, option.find('=') - 2);
        std::replace(name.begin(), name.end(), '_', '-');
        return std::any_of(names.begin(), names.end(),
                           [&](const char* each) { return name.size() >= 3 && std::string(each).starts_with(name); });
    }
    for (char letter : option.substr(1)) {
        if (strchr(letters, letter)) return true;
        if (strchr(LETTERS_WITH_VALUE, letter)) return false;
    }
    return false;
}

static bool is_refused(const std::string& option) {
    return !option.starts_with("-") || // a further database or table
           is_one_of(option,
                     {"databases", "all-databases", "result-file", "tab", "xml", "password", "help", "version",
                      "print-defaults"},
                     "ABrTXp?IV");
}

bool is_only_of_changed_tables(const std::string& errors) {
    if (errors.size() >= Tool::ALL_ERRORS) return false; // it may be the end of a longer text
    std::vector<std::string> lines;
    SplitString(errors, '\n', lines);
    return !lines.empty() && std::all_of(lines.begin(), lines.end(), [](const std::string& line) {
        return line.find(": Error 1412: ") != line.npos || line.ends_with(" (1146)") ||
               line.starts_with("Error: Couldn't read status information for table ");
    });
}

bool has_option(const std::vector<std::string>& options, std::initializer_list<const char*> names,
                const char* letters) {
    return std::any_of(options.begin(), options.end(),
                       [&](const std::string& each) { return is_one_of(each, names, letters); });
}

bool take_lock_options(std::vector<std::string>& options) {
    std::erase_if(options, [](const std::string& each) { return is_one_of(each, {"master-data", "source-data"}, ""); });
    return has_option(options, {"lock-all-tables"}, "x");
}

// Cuts at blanks outside quotes. Quotes around a word or an option's value are a shell's and go; others stay, as in
// --where=name='x'. False when one is open at the end.
static bool split_words(const std::string& text, std::vector<std::string>& words) {
    char quote = 0;
    bool is_in_word = false, is_shell = false;
    for (size_t i = 0; i < text.size(); i++) {
        const char letter = text[i], next = text[i + 1];
        if (!quote && isspace(static_cast<unsigned char>(letter))) {
            is_in_word = false;
            continue;
        }
        if (!std::exchange(is_in_word, true)) {
            words.emplace_back();
            is_shell = false;
        }
        std::string& word = words.back();
        if (letter == quote || (!quote && (letter == '\'' || letter == '"'))) {
            // Where a value begins: behind --where= or -w
            if (!quote) is_shell |= word.starts_with("--") ? word.find('=') == word.size() - 1 : word.size() <= 2;
            quote = quote ? 0 : letter;
            if (!is_shell) word += letter;
            continue;
        }
        const bool escapes =
            letter == '\\' && next &&
            (quote ? is_shell && quote == '"' && strchr("\"\\$`", next) : !isalnum(static_cast<unsigned char>(next)));
        word += escapes ? text[++i] : letter;
    }
    return !quote;
}

bool split_dump_options(const std::string& text, std::vector<std::string>& options, std::string& refused) {
    options.clear();
    if (!split_words(text, options)) {
        refused = "with an open quote";
        return false;
    }
    for (const std::string& option : options) {
        if (option == "--" || is_refused(option)) {
            refused = option;
            return false;
        }
    }
    return true;
}
