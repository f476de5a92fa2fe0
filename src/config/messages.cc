// The Messages resource: its item table, and the statements that route message types to destinations.
#include <cstddef>
#include <string>
#include <strings.h>

#include "config/parse_conf.h"
#include "lib/messages/deliver.h"

// Offsets stand for fields of the scratch record, whose type only the program knows.
static void* in_scratch(size_t offset) {
    return reinterpret_cast<char*>(&res_all) + offset;
}

RES_ITEM msgs_items[] = {
    {"name", store_name, in_scratch(offsetof(MSGS, hdr.name)), 0, 0, 0},
    {"description", store_str, in_scratch(offsetof(MSGS, hdr.desc)), 0, 0, 0},
    {"mailcommand", store_str, in_scratch(offsetof(MSGS, mail_cmd)), 0, 0, 0},
    {"operatorcommand", store_str, in_scratch(offsetof(MSGS, operator_cmd)), 0, 0, 0},
    {"syslog", store_msgs, in_scratch(0), MD_SYSLOG, 0, 0},
    {"mail", store_msgs, in_scratch(0), MD_MAIL, 0, 0},
    {"mailonerror", store_msgs, in_scratch(0), MD_MAIL_ON_ERROR, 0, 0},
    {"mailonsuccess", store_msgs, in_scratch(0), MD_MAIL_ON_SUCCESS, 0, 0},
    {"file", store_msgs, in_scratch(0), MD_FILE, 0, 0},
    {"append", store_msgs, in_scratch(0), MD_APPEND, 0, 0},
    {"stdout", store_msgs, in_scratch(0), MD_STDOUT, 0, 0},
    {"stderr", store_msgs, in_scratch(0), MD_STDERR, 0, 0},
    {"director", store_msgs, in_scratch(0), MD_DIRECTOR, 0, 0},
    {"console", store_msgs, in_scratch(0), MD_CONSOLE, 0, 0},
    {"operator", store_msgs, in_scratch(0), MD_OPERATOR, 0, 0},
    {"catalog", store_msgs, in_scratch(0), MD_CATALOG, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

const KEYWORD_CODE msg_types[] = {
    {"debug", M_DEBUG},
    {"abort", M_ABORT},
    {"fatal", M_FATAL},
    {"error", M_ERROR},
    {"warning", M_WARNING},
    {"info", M_INFO},
    {"saved", M_SAVED},
    {"notsaved", M_NOTSAVED},
    {"skipped", M_SKIPPED},
    {"mount", M_MOUNT},
    {"terminate", M_TERM},
    {"restored", M_RESTORED},
    {"security", M_SECURITY},
    {"alert", M_ALERT},
    {"volmgmt", M_VOLMGMT},
    {"all", M_ALL},
    {nullptr, 0},
};

namespace {

// One destination as its statement gives it. A null resource in pass 2: the text is read again, and nothing is stored.
struct Destination {
    MSGS* resource;
    int code;
    const char* where;
    const char* mail_command;
};

} // namespace

static void route(const Destination& to, int type, bool removes) {
    if (!to.resource) return;
    if (type == M_ALL) {
        for (int each = 1; each < M_ALL; each++) {
            add_msg_dest(to.resource, to.code, each, to.where, to.mail_command);
        }
    } else if (removes) {
        rem_msg_dest(to.resource, to.code, type, to.where);
    } else {
        add_msg_dest(to.resource, to.code, type, to.where, to.mail_command);
    }
}

// Reads "all, !skipped, ..." and the end of the statement. False after an error.
static bool scan_types(LEX* lexer, const Destination& to) {
    do {
        if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return false;
        bool removes = lexer->str[0] == '!';
        const KEYWORD_CODE* type = msg_types;
        while (type->name && strcasecmp(type->name, lexer->str + removes) != 0) {
            type++;
        }
        if (!type->name) {
            LEX_ERROR(lexer, "message type: %s not found", lexer->str + removes);
            return false;
        }
        route(to, type->code, removes);
    } while (lex_list_goes_on(lexer));
    return true;
}

// Reads what stands between the two equals signs: a file name, or recipients with commas between them, which become
// words. False after an error.
static bool scan_where(LEX* lexer, bool several, std::string* where) {
    for (;;) {
        if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return false;
        *where += where->empty() ? "" : " ";
        *where += lexer->str;
        int token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
        if (token == T_EQUALS) return true;
        if (token != T_COMMA || !several) {
            if (token != T_ERROR) LEX_ERROR(lexer, "expected an =, got: %s", lexer->str);
            return false;
        }
    }
}

void store_msgs(LEX* lexer, RES_ITEM* item, int index, int pass) {
    auto* resource = static_cast<MSGS*>(item->value);
    Destination to = {pass == 1 ? resource : nullptr, item->code, nullptr, nullptr};
    std::string where;
    switch (item->code) {
    case MD_SYSLOG:
    case MD_STDOUT:
    case MD_STDERR:
    case MD_CONSOLE:
    case MD_CATALOG: break;
    case MD_MAIL:
    case MD_DIRECTOR:
    case MD_OPERATOR:
    case MD_MAIL_ON_ERROR:
    case MD_MAIL_ON_SUCCESS:
        if (!scan_where(lexer, true, &where)) return;
        to.where = where.c_str();
        to.mail_command = item->code == MD_OPERATOR ? resource->operator_cmd : resource->mail_cmd;
        break;
    case MD_FILE:
    case MD_APPEND:
        if (!scan_where(lexer, false, &where)) return;
        to.where = where.c_str();
        break;
    default: LEX_ERROR(lexer, "Unknown item code: %d\n", item->code); return;
    }
    if (scan_types(lexer, to)) mark_item_present(index);
}
