// The two passes over a resource file: blocks, statements, defaults, and what happens after an error.
#include "config/parse_conf.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <strings.h>

#include "lib/core/list.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"

CONFIG* new_config_parser() {
    return new CONFIG;
}

void CONFIG::init(const char* cf, LEX_ERROR_HANDLER* scan_error, int32_t err_type, void* scratch, int32_t scratch_size,
                  int32_t first, int32_t last, RES_TABLE* table, RES** heads) {
    m_cf = cf;
    m_scan_error = scan_error;
    m_err_type = err_type;
    m_res_all = scratch;
    m_res_all_size = scratch_size;
    m_r_first = first;
    m_r_last = last;
    m_resources = table;
    m_res_head = heads;
}

// --- Lists ----------------------------------------------------------------------------------------------------------

RES** CONFIG::new_res_head() {
    return static_cast<RES**>(bcalloc(static_cast<size_t>(m_r_last - m_r_first + 1), sizeof(RES*)));
}

RES** CONFIG::save_resources() {
    RES** saved = new_res_head();
    for (int i = 0; i <= m_r_last - m_r_first; i++) {
        saved[i] = m_res_head[i];
        m_res_head[i] = nullptr;
    }
    return saved;
}

void CONFIG::free_resources() {
    for (int type = m_r_first; type <= m_r_last; type++) {
        RES*& head = m_res_head[type - m_r_first];
        if (head) {
            free_resource(head, type);
            head = nullptr;
        }
    }
}

void prtmsg(void*, const char* format, ...) {
    POOL_MEM text(PM_MESSAGE);
    va_list arguments;
    va_start(arguments, format);
    vmmsg_unchecked(text.addr(), format, arguments);
    va_end(arguments);
    fputs(text.c_str(), stdout);
}

// --- The file -------------------------------------------------------------------------------------------------------

const char* get_default_configdir() {
    return "/etc/dozuze";
}

void find_config_file(const char* name, char* path, int size) {
    const char* folder = strchr(name, '/') ? "" : get_default_configdir();
    const char* slash = *folder ? "/" : "";
    if (bsnprintf(path, size, "%s%s%s", folder, slash, name) >= size) EMSG(M_ABORT, 0, "Config filename too long.\n");
}

// --- Errors ---------------------------------------------------------------------------------------------------------

static thread_local LEX* saving; // the lexer of the parse that calls save_resource

void config_error_unchecked(const char* file, int line, const char* format, ...) {
    char text[1000];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    if (saving) {
        lex_error(file, line, saving, "%s", text);
    } else {
        e_msg(file, line, M_ERROR, 0, "%s", text);
    }
}

// Reports a mistake at the place that was read last, and quotes the line only up to there.
#define SYNTAX_ERROR(...) (lex_hide_rest_of_line(lexer), LEX_ERROR(lexer, __VA_ARGS__))

// --- The scratch record ---------------------------------------------------------------------------------------------

static void store_default(const RES_ITEM& item, int pass) {
    int32_t value = item.default_value;
    if (item.handler == store_bit) {
        *static_cast<uint32_t*>(item.value) |= static_cast<uint32_t>(item.code);
    } else if (item.handler == store_bool) {
        *static_cast<bool*>(item.value) = true;
    } else if (item.handler == store_pint32 || item.handler == store_int32 || item.handler == store_size32 ||
               item.handler == store_port) {
        *static_cast<int32_t*>(item.value) = value;
    } else if (item.handler == store_int64 || item.handler == store_size64 || item.handler == store_speed ||
               item.handler == store_time) {
        *static_cast<int64*>(item.value) = value;
    } else if (item.handler == store_addresses && pass == 1) {
        init_default_addresses(static_cast<dlist**>(item.value), value);
    }
}

static void begin_scratch(const CONFIG* config, const RES_TABLE& type, int pass) {
    memset(config->m_res_all, 0, static_cast<size_t>(config->m_res_all_size));
    auto* header = static_cast<RES*>(config->m_res_all);
    header->rcode = type.rcode;
    header->refcnt = 1;
    for (int i = 0; type.items[i].name; i++) {
        if (i >= MAX_RES_ITEMS) EMSG(M_ERROR_TERM, 0, "Too many items in %s resource\n", type.name);
        const RES_ITEM& item = type.items[i];
        if ((item.flags & ITEM_FLAG_DEFAULT) && item.default_value != 0) store_default(item, pass);
    }
}

// Frees what the handlers have stored for a block that is given up, so that a refused reload leaves nothing behind.
static void free_scratch(const RES_TABLE& type) {
    for (const RES_ITEM* item = type.items; item->name; item++) {
        if (item->handler == store_name || item->handler == store_strname || item->handler == store_str ||
            item->handler == store_dir || item->handler == store_password) {
            bfree_and_null(*static_cast<char**>(item->value));
        } else if (item->handler == store_alist_str || item->handler == store_alist_res) {
            auto** lists = static_cast<alist**>(item->value);
            int count = item->handler == store_alist_res && item->default_value > 0 ? item->default_value : 1;
            for (int i = 0; i < count; i++) {
                delete lists[i];
                lists[i] = nullptr;
            }
        } else if (item->handler == store_addresses) {
            free_addresses(*static_cast<dlist**>(item->value));
            *static_cast<dlist**>(item->value) = nullptr;
        }
    }
}

static const RES& scratch() {
    return reinterpret_cast<const RES&>(res_all);
}

bool check_required_items(int type, const RES_ITEM* items, const char* quote) {
    for (int i = 0; items[i].name; i++) {
        if ((items[i].flags & ITEM_FLAG_REQUIRED) && !bit_is_set(i, scratch().item_present)) {
            CONFIG_ERROR("%s%s%s item is required in %s%s%s resource, but not found.\n", quote, items[i].name, quote,
                         quote, res_to_str(type), quote);
            return false;
        }
    }
    return true;
}

void keep_scratch_record(int type, size_t size, const char* quote) {
    const RES& header = scratch();
    if (GetResWithName(type, header.name)) {
        CONFIG_ERROR("Attempt to define second %s%s%s resource named \"%s\" is not permitted.\n", quote,
                     res_to_str(type), quote, header.name);
        return;
    }
    auto* record = static_cast<RES*>(bmalloc(size));
    memcpy(static_cast<void*>(record), &header, size);
    record->next = nullptr;
    append_resource(type, record);
    DMSG(90, "Inserting %s res: %s\n", res_to_str(type), record->name);
}

// --- Blocks and statements ------------------------------------------------------------------------------------------

namespace {

class Pass {
public:
    Pass(const CONFIG* config, LEX*& lexer, int number, int& level)
        : config(config), lexer(lexer), number(number), level(level) {}

    bool parse_file();

private:
    bool parse_block(const RES_TABLE& type);
    bool parse_item(const RES_TABLE& type);
    bool save(const RES_TABLE& type);

    const CONFIG* config;
    LEX*& lexer;
    int number; // 1 or 2
    int& level; // open braces
};

bool Pass::parse_file() {
    for (;;) {
        int token = lex_get_token(lexer, T_EXPECT_ANY);
        switch (token) {
        case T_EOF: return lexer->errors == 0;
        case T_EOL:
        case T_UTF8_BOM: continue;
        case T_ERROR: return false;
        case T_UTF16_BOM:
            SYNTAX_ERROR("Currently we cannot handle UTF-16 source files. Please convert the conf file to UTF-8\n");
            return false;
        case T_IDENTIFIER: break;
        default: SYNTAX_ERROR("Expected a Resource name identifier, got: %s", lex_shown_text(lexer)); return false;
        }
        const RES_TABLE* type = resources;
        while (type->name && strcasecmp(type->name, lexer->str) != 0) {
            type++;
        }
        if (!type->name || !type->items) {
            SYNTAX_ERROR("expected resource name, got: %s", lex_shown_text(lexer));
            return false;
        }
        begin_scratch(config, *type, number);
        if (!parse_block(*type)) {
            free_scratch(*type);
            return false;
        }
        if (!save(*type)) return false;
    }
}

// Reads up to the closing brace and fills the scratch record.
bool Pass::parse_block(const RES_TABLE& type) {
    for (;;) {
        int token = lex_get_token(lexer, T_EXPECT_ANY);
        switch (token) {
        case T_BOB: level++; break;
        case T_EOL: break;
        case T_ERROR: return false;
        case T_IDENTIFIER:
            if (!parse_item(type)) return false;
            break;
        case T_EOB:
            level--;
            if (!static_cast<RES*>(config->m_res_all)->name) {
                SYNTAX_ERROR("Name not specified for resource");
                return false;
            }
            return true;
        case T_EOF: SYNTAX_ERROR("End of conf file reached with unclosed resource."); return false;
        default:
            SYNTAX_ERROR("unexpected token %d %s in resource definition", token, lex_tok_to_str(token));
            return false;
        }
    }
}

bool Pass::parse_item(const RES_TABLE& type) {
    if (level != 1) {
        SYNTAX_ERROR("not in resource definition: %s", lex_shown_text(lexer));
        return false;
    }
    int index = 0;
    while (type.items[index].name && strcasecmp(type.items[index].name, lexer->str) != 0) {
        index++;
    }
    RES_ITEM* item = &type.items[index];
    if (!item->name) {
        SYNTAX_ERROR("Keyword \"%s\" not permitted in this resource.\n"
                     "Perhaps you left the trailing brace off of the previous resource.",
                     lex_shown_text(lexer));
        return false;
    }
    lexer->secret = item->handler == store_password || lex_is_secret_keyword(item->name);
    if (!(item->flags & ITEM_FLAG_NO_EQUALS) && lex_get_token(lexer, T_EXPECT_SKIP_EOL) != T_EQUALS) {
        if (lexer->errors == 0) SYNTAX_ERROR("expected an equals, got: %s", lex_shown_text(lexer));
        return false;
    }
    DMSG(800, "calling handler for %s\n", item->name);
    item->handler(lexer, item, index, number);
    lexer->secret = false;
    return lexer->errors == 0;
}

bool Pass::save(const RES_TABLE& type) {
    saving = lexer;
    save_resource(static_cast<int32_t>(type.rcode), type.items, number);
    saving = nullptr;
    return lexer->errors == 0;
}

} // namespace

// --- The whole file -------------------------------------------------------------------------------------------------

// Through the error handler like every other error, though there is no file to name a place in.
static void report_unreadable_file(const CONFIG* config, char* path) {
    berrno be;
    char nothing[] = "";
    LEX lexer{};
    lexer.fname = path;
    lexer.line = lexer.str = nothing;
    lex_set_default_error_handler(&lexer);
    if (config->m_scan_error) lexer.scan_error = config->m_scan_error;
    lexer.err_type = config->m_err_type;
    LEX_ERROR(&lexer, "Cannot open config file \"%s\": %s\n", path, be.bstrerror());
}

int CONFIG::parse_config() {
    char path[MAX_CONFIG_PATH];
    find_config_file(m_cf, path, sizeof(path));
    int level = 0;
    for (int number = 1; number <= 2; number++) {
        DMSG(900, "parse_config pass %d\n", number);
        LEX* lexer = lex_open_file(nullptr, path, m_scan_error);
        if (!lexer) {
            report_unreadable_file(this, path);
            return 0;
        }
        lex_set_error_handler_error_type(lexer, m_err_type);
        bool good = Pass(this, lexer, number, level).parse_file();
        lex_close_all(lexer);
        if (!good) return 0;
    }
    if (debug_wanted(900)) {
        for (int type = m_r_first; type <= m_r_last; type++) {
            dump_resource(type, m_res_head[type - m_r_first], prtmsg, nullptr);
        }
    }
    return 1;
}
