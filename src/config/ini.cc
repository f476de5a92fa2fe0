// Option files: the kinds of options, and reading and writing both files. None of the system's plug-ins has them; the
// log's settings are read by applog/inifile.cc.
#include "config/ini.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>
#include <strings.h>

#include <fcntl.h>
#include <unistd.h>

#include "lib/core/list.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"

// --- Kinds of options -----------------------------------------------------------------------------------------------

const ini_kind funcs[] = {
    {"@INT32@", "Integer", ini_store_int32},
    {"@PINT32@", "Integer", ini_store_pint32},
    {"@PINT64@", "Positive Integer", ini_store_pint64},
    {"@INT64@", "Integer", ini_store_int64},
    {"@NAME@", "Simple String", ini_store_name},
    {"@STR@", "String", ini_store_str},
    {"@BOOL@", "on/off", ini_store_bool},
    {"@ALIST@", "String list", ini_store_alist_str},
    {nullptr, nullptr, nullptr},
};

const char* ini_get_store_code(INI_ITEM_HANDLER* handler) {
    const ini_kind* kind = funcs;
    while (kind->code && kind->handler != handler) {
        kind++;
    }
    return kind->code;
}

INI_ITEM_HANDLER* ini_get_store_handler(const char* code) {
    const ini_kind* kind = funcs;
    while (kind->code && strcmp(kind->code, code) != 0) {
        kind++;
    }
    return kind->handler;
}

// Reads a token of the kind. False after any error: the lexer returns some of them as the number 0.
static bool read(LEX* lexer, int expectation) {
    int errors = lexer->errors;
    return lex_get_token(lexer, expectation) != T_ERROR && lexer->errors == errors;
}

static bool finish(LEX* lexer) {
    scan_to_eol(lexer);
    return true;
}

// Writes a text so that the lexer reads the same one again: as it stands if that is enough, else in quotes.
static void print_text(POOLMEM*& output, const char* text) {
    bool plain = *text && *text != '@' && !strpbrk(text, " \t\r\n\v\f={};,#\"") && text[strspn(text, "0123456789")];
    if (plain) {
        pm_strcpy(output, text);
        return;
    }
    output = check_pool_memory_size(output, static_cast<int32_t>(2 * strlen(text) + 3));
    quote_string(output, text);
}

bool ini_store_int32(LEX* lexer, ConfigFile* file, ini_items* item) {
    if (!lexer) {
        Mmsg(file->value_text, "%d", item->option_value.int32val);
        return true;
    }
    if (!read(lexer, T_EXPECT_INT32)) return false;
    item->option_value.int32val = lexer->int32_val;
    return finish(lexer);
}

bool ini_store_pint32(LEX* lexer, ConfigFile* file, ini_items* item) {
    if (!lexer) {
        Mmsg(file->value_text, "%u", item->option_value.pint32val);
        return true;
    }
    if (!read(lexer, T_EXPECT_PINT32)) return false;
    item->option_value.pint32val = lexer->pint32_val;
    return finish(lexer);
}

bool ini_store_int64(LEX* lexer, ConfigFile* file, ini_items* item) {
    if (!lexer) {
        Mmsg(file->value_text, "%lld", item->option_value.int64val);
        return true;
    }
    if (!read(lexer, T_EXPECT_INT64)) return false;
    item->option_value.int64val = lexer->int64_val;
    return finish(lexer);
}

bool ini_store_pint64(LEX* lexer, ConfigFile* file, ini_items* item) {
    if (!lexer) {
        Mmsg(file->value_text, "%llu", item->option_value.pint64val);
        return true;
    }
    if (!read(lexer, T_EXPECT_PINT64_RANGE)) return false;
    if (lexer->token != T_EXPECT_PINT64) {
        LEX_ERROR(lexer, "expected a positive integer number, got: %s", "a range");
        return false;
    }
    item->option_value.pint64val = lexer->pint64_val;
    return finish(lexer);
}

bool ini_store_name(LEX* lexer, ConfigFile* file, ini_items* item) {
    if (!lexer) {
        print_text(file->value_text, item->option_value.nameval);
        return true;
    }
    if (!read(lexer, T_EXPECT_NAME)) return false;
    bstrncpy(item->option_value.nameval, lexer->str);
    return finish(lexer);
}

bool ini_store_str(LEX* lexer, ConfigFile* file, ini_items* item) {
    if (!lexer) {
        print_text(file->value_text, item->option_value.strval);
        return true;
    }
    if (!read(lexer, T_EXPECT_STRING)) return false;
    bfree_and_null(item->option_value.strval);
    item->option_value.strval = bstrdup(lexer->str);
    return finish(lexer);
}

bool ini_store_bool(LEX* lexer, ConfigFile* file, ini_items* item) {
    if (!lexer) {
        pm_strcpy(file->value_text, item->option_value.boolval ? "yes" : "no");
        return true;
    }
    if (!read(lexer, T_EXPECT_NAME)) return false;
    static constexpr const char* words[] = {"no", "false", "off", "yes", "true", "on"};
    for (int i = 0; i < 6; i++) {
        if (strcasecmp(lexer->str, words[i]) == 0) {
            item->option_value.boolval = i >= 3;
            return finish(lexer);
        }
    }
    LEX_ERROR(lexer, "Expect %s, got: %s", "YES, NO, ON, OFF, TRUE, or FALSE", lexer->str);
    return false;
}

bool ini_store_alist_str(LEX* lexer, ConfigFile*, ini_items* item) {
    if (!lexer) {
        return true; // has no single text: dump_results writes each of its own
    }
    if (!read(lexer, T_EXPECT_STRING)) return false;
    if (!item->option_value.alistval) item->option_value.alistval = new alist(10, true);
    item->option_value.alistval->append(bstrdup(lexer->str));
    return finish(lexer);
}

// --- The table ------------------------------------------------------------------------------------------------------

ConfigFile::ConfigFile() {
    value_text = get_pool_memory(PM_NAME);
    *value_text = 0;
}

ConfigFile::~ConfigFile() {
    clear_items();
    free_items();
    free_pool_memory(value_text);
    free_and_null_pool_memory(dump_file_name);
}

int ConfigFile::get_item(const char* name) const {
    for (int i = 0; option_table && i < MAX_INI_ITEMS && option_table[i].option_name; i++) {
        if (strcasecmp(option_table[i].option_name, name) == 0) return i;
    }
    return -1;
}

void ConfigFile::clear_items() {
    for (ini_items* item = option_table; item && item->option_name; item++) {
        if (item->kind_handler == ini_store_str) {
            bfree_and_null(item->option_value.strval);
        } else if (item->kind_handler == ini_store_alist_str) {
            delete item->option_value.alistval;
            item->option_value.alistval = nullptr;
        }
        item->is_set = false;
    }
}

static void free_descriptions(ini_items* items, int count) {
    for (int i = 0; i < count; i++) {
        bfree_and_null(items[i].option_name);
        bfree_and_null(items[i].prompt_text);
        bfree_and_null(items[i].default_text);
        items[i].kind_handler = nullptr;
        items[i].is_required = false;
    }
}

void ConfigFile::free_items() {
    if (owns_items) {
        clear_items();
        free_descriptions(option_table, MAX_INI_ITEMS);
        bfree(option_table);
    }
    option_table = nullptr;
    owns_items = false;
}

// --- Writing --------------------------------------------------------------------------------------------------------

static std::string file_header(int version) {
    return "# Plugin configuration file\n# Version " + std::to_string(version) + "\n";
}

int ConfigFile::serialize(POOL_MEM& output) const {
    if (!option_table) return output.strcpy("");
    std::string text = file_header(header_version);
    for (const ini_items* item = option_table; item->option_name; item++) {
        if (item->prompt_text) text += "OptPrompt=" + quoted(item->prompt_text) + "\n";
        if (item->default_text) text += "OptDefault=" + quoted(item->default_text) + "\n";
        if (item->is_required) text += "OptRequired=yes\n";
        const char* code = ini_get_store_code(item->kind_handler);
        text += std::string(item->option_name) + "=" + (code ? code : "") + "\n\n";
    }
    return output.strcpy(text.c_str());
}

// Writes the text as the whole content of a file, which may hold secrets. False when anything fails.
static bool write_file(const char* filename, const char* text, size_t length) {
    int fd = open(filename, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    FILE* file = fd < 0 ? nullptr : fdopen(fd, "wb");
    if (!file) return false;
    bool written = fwrite(text, 1, length, file) == length;
    return fclose(file) == 0 && written;
}

bool ConfigFile::serialize(const char* filename) const {
    if (!option_table) return false;
    POOL_MEM text(PM_MESSAGE);
    int length = serialize(text);
    return write_file(filename, text.c_str(), static_cast<size_t>(length));
}

int ConfigFile::dump_results(POOL_MEM& output) {
    if (!option_table) return output.strcpy("");
    std::string text = file_header(header_version);
    for (ini_items* item = option_table; item->option_name; item++) {
        if (!item->is_set) continue;
        if (item->prompt_text && *item->prompt_text) text += "# " + std::string(item->prompt_text) + "\n";
        if (item->kind_handler == ini_store_alist_str) {
            for (char* each : items_of<char>(item->option_value.alistval)) {
                print_text(value_text, each);
                text += std::string(item->option_name) + "=" + value_text + "\n";
            }
            text += "\n";
            continue;
        }
        item->kind_handler(nullptr, this, item);
        text += std::string(item->option_name) + "=" + value_text + "\n\n";
    }
    return output.strcpy(text.c_str());
}

bool ConfigFile::dump_string(const char* text, int32_t length) {
    if (!dump_file_name) {
        static std::atomic<int> last_number{0};
        dump_file_name = get_pool_memory(PM_FNAME);
        make_unique_filename(dump_file_name, ++last_number, "configfile");
    }
    return write_file(dump_file_name, text, static_cast<size_t>(length));
}

// --- Reading --------------------------------------------------------------------------------------------------------

static void option_file_error(const char* file, int line, LEX* lexer, const char* format, ...) {
    char message[500];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(message, sizeof(message), format, arguments);
    va_end(arguments);
    static constexpr char text[] = "Config file error: %s\n            : Line %d, col %d of file %s\n%s\n";
    auto* options = static_cast<ConfigFile*>(lexer->caller_ctx);
    if (options && options->job) {
        Jmsg(options->job, M_ERROR, 0, text, message, lexer->line_no, lexer->col_no, lexer->fname,
             lex_shown_line(lexer));
    } else {
        e_msg(file, line, M_ERROR, 0, text, message, lexer->line_no, lexer->col_no, lexer->fname,
              lex_shown_line(lexer));
    }
}

bool ConfigFile::open(const char* filename) {
    lexer = lex_open_file(nullptr, filename, option_file_error);
    if (!lexer) {
        berrno be;
        EMSG(M_ERROR, 0, "Cannot open config file %s: %s\n", filename, be.bstrerror());
        return false;
    }
    lexer->options = LEX_OPT_NO_INCLUDE;
    lexer->caller_ctx = this;
    return true;
}

static bool read_equals(LEX* lexer) {
    int token = lex_get_token(lexer, T_EXPECT_ANY);
    if (token != T_EQUALS && token != T_ERROR) LEX_ERROR(lexer, "expected an equals, got: %s", lex_shown_text(lexer));
    return token == T_EQUALS;
}

// Reads the statements of a description into the table; `count` becomes the number of options begun. The result is that
// of the last statement.
bool ConfigFile::read_description(int* count) {
    int token;
    bool good = true;
    for (*count = 0; (token = lex_get_token(lexer, T_EXPECT_ANY)) != T_EOF;) {
        if (token == T_EOL) continue;
        good = false;
        if (token == T_ERROR || *count == MAX_INI_ITEMS) return false;
        ini_items* item = &option_table[*count];
        if (strcasecmp(lexer->str, "optrequired") == 0) {
            item->is_required = true; // of the option whose name must follow
            scan_to_eol(lexer);
            continue;
        }
        const char** field = strcasecmp(lexer->str, "optprompt") == 0    ? &item->prompt_text
                             : strcasecmp(lexer->str, "optdefault") == 0 ? &item->default_text
                                                                         : &item->option_name;
        std::string name = lexer->str;
        if (!read_equals(lexer) || lex_get_token(lexer, T_EXPECT_STRING) == T_ERROR) return false;
        bool is_name = field == &item->option_name;
        if (is_name) {
            item->kind_handler = ini_get_store_handler(lexer->str);
            if (!item->kind_handler) {
                LEX_ERROR(lexer, "expected a data type, got: %s", lexer->str);
                return false;
            }
            ++*count;
        }
        bfree_and_null(*field);
        *field = bstrdup(is_name ? name.c_str() : lexer->str);
        scan_to_eol(lexer);
        good = true;
    }
    return good;
}

bool ConfigFile::unserialize(const char* filename) {
    if (!open(filename)) return false;
    free_items();
    option_table = static_cast<ini_items*>(bcalloc(MAX_INI_ITEMS + 1, sizeof(ini_items)));
    owns_items = true;
    int count;
    bool good = read_description(&count);
    if (!good) free_descriptions(option_table, MAX_INI_ITEMS);
    lexer = lex_close_file(lexer);
    return good;
}

bool ConfigFile::read_values() {
    int token;
    bool good = false;
    while ((token = lex_get_token(lexer, T_EXPECT_ANY)) != T_EOF) {
        if (token == T_EOL) continue;
        int index = token == T_ERROR ? -1 : get_item(lexer->str);
        if (index < 0) {
            if (token != T_ERROR) LEX_ERROR(lexer, "Keyword %s not found", lex_shown_text(lexer));
            return false;
        }
        if (!read_equals(lexer)) return false;
        ini_items* item = &option_table[index];
        lexer->secret = lex_is_secret_keyword(item->option_name);
        good = item->is_set = item->kind_handler(lexer, this, item);
        lexer->secret = false;
        if (!good) return false;
    }
    return good && lexer->errors == 0;
}

bool ConfigFile::parse(const char* filename) {
    if (!option_table || !open(filename)) return false;
    bool good = read_values();
    for (const ini_items* item = option_table; item->option_name; item++) {
        if (item->is_required && !item->is_set) {
            LEX_ERROR(lexer, "%s required but not found", item->option_name);
            good = false;
        }
    }
    lexer = lex_close_file(lexer);
    return good;
}
