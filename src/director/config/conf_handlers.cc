// The item handlers that only the director has: words from its value tables, devices, access lists and run scripts.
#include <cstring>

#include "director/config/conf.h"
#include "director/job/jobs.h"
#include "lib/core/list.h"
#include "lib/job/jobtext.h"
#include "lib/job/runscript.h"
#include "lib/messages/report.h"

// --- Blocks ---------------------------------------------------------------------------------------------------------

bool next_keyword(LEX* lexer) {
    // Once an error is counted, nested blocks wind up in turn: the inner loop stops, then the
    // outer one, as both ask here before they read on. This avoids a string of follow-up messages.
    if (lexer->errors != 0) return false;
    int token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
    if (token == T_EOB || token == T_EOF || token == T_ERROR) return false;
    if (token != T_IDENTIFIER) {
        LEX_ERROR(lexer, "Expecting keyword, got: %s\n", lex_shown_text(lexer));
        return false;
    }
    return true;
}

bool expect_equals(LEX* lexer) {
    int token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
    // T_ERROR gets no message here, only a token of the wrong kind does. Both give false, so the
    // caller leaves the value unread.
    if (token != T_EQUALS && token != T_ERROR) LEX_ERROR(lexer, "expected an equals, got: %s", lex_shown_text(lexer));
    return token == T_EQUALS;
}

bool expect_brace(LEX* lexer) {
    // Line ends are skipped, so the brace may stand on the line after its keyword.
    int token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
    if (token != T_BOB && token != T_ERROR) LEX_ERROR(lexer, "Expecting open brace. Got %s", lex_shown_text(lexer));
    return token == T_BOB;
}

// --- Words ----------------------------------------------------------------------------------------------------------

// Reads one word, looks it up and stores its value. The format reports a word that isn't in the table.
template<class Row>
static void store_word(LEX* lexer, RES_ITEM* item, int index, const Row* rows, const char* Row::*name,
                       int32_t Row::*value, checked_format<const char*> unknown) {
    // The members that hold the name and the value are parameters, so one function serves the
    // tables of s_jt, s_jl and s_kw. item->value must point to an int32_t. The pass doesn't
    // matter, as a second reading stores the same value again.
    if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return;
    const Row* row = find_row(rows, name, lexer->str);
    if (!row) {
        LEX_ERROR(lexer, runtime_format(unknown.text), lexer->str);
        return;
    }
    *static_cast<int32_t*>(item->value) = row->*value;
    lex_end_whole_value(lexer);
    mark_item_present(index);
}

void store_jobtype(LEX* lexer, RES_ITEM* item, int index, int) {
    store_word(lexer, item, index, jobtypes, &s_jt::type_name, &s_jt::job_type, "Expected a Job Type keyword, got: %s");
}
void store_level(LEX* lexer, RES_ITEM* item, int index, int) {
    store_word(lexer, item, index, joblevels, &s_jl::level_name, &s_jl::level, "Expected a Job Level keyword, got: %s");
}
void store_agenttype(LEX* lexer, RES_ITEM* item, int index, int) {
    store_word(lexer, item, index, agenttypes, &s_jt::type_name, &s_jt::job_type,
               "Expected a Job AgentType keyword, got: %s");
}
void store_migtype(LEX* lexer, RES_ITEM* item, int index, int) {
    store_word(lexer, item, index, migtypes, &s_jt::type_name, &s_jt::job_type,
               "Expected a Migration Job Type keyword, got: %s");
}
void store_replace(LEX* lexer, RES_ITEM* item, int index, int) {
    store_word(lexer, item, index, ReplaceOptions, &s_kw::name, &s_kw::token,
               "Expected a Restore replacement option, got: %s");
}

void store_actiononpurge(LEX* lexer, RES_ITEM* item, int index, int) {
    if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return;
    // A match adds its bit with |=, so bits already in the field stay, and reading the line in
    // both passes changes nothing more.
    if (strcasecmp(lexer->str, "truncate") != 0) {
        LEX_ERROR(lexer, "Expected one of: %s, got: %s", "Truncate", lexer->str);
        return;
    }
    *static_cast<int32_t*>(item->value) |= ON_PURGE_TRUNCATE;
    lex_end_whole_value(lexer);
    mark_item_present(index);
}

// --- Lists ----------------------------------------------------------------------------------------------------------

// Reads "a, b, c" and the end of the statement, and hands each text on.
template<class Take>
static void read_list(LEX* lexer, int index, int expectation, Take take) {
    // At least one text is required. After an error the texts already handed on stay where take
    // put them, but the item isn't marked as present.
    do {
        if (lex_get_token(lexer, expectation) == T_ERROR) return;
        // The text is the lexer's own, so take has to copy what it wants to keep.
        take(lexer->str);
    } while (lex_list_goes_on(lexer));
    mark_item_present(index);
}

static void define_device(const char* name) {
    // Storages that name the same device share one record: the first mention defines it and later
    // ones find it.
    if (GetResWithName(R_DEVICE, name)) return;
    auto* device = static_cast<RES*>(bcalloc(1, sizeof(RES)));
    device->name = bstrdup(name);
    device->rcode = R_DEVICE;
    device->refcnt = 1;
    insert_resource(R_DEVICE, device);
}

void store_device(LEX* lexer, RES_ITEM* item, int index, int pass) {
    auto*& names = *static_cast<alist**>(item->value);
    // Pass 1 makes the device records and pass 2 the list of names, so the list is created only in
    // pass 2. A further line for the same item adds to the list that is there.
    if (pass == 2 && !names) names = new alist(10, true);
    read_list(lexer, index, T_EXPECT_NAME, [&](const char* name) {
        if (pass == 1) {
            define_device(name);
        } else {
            names->append(bstrdup(name));
        }
    });
}

void store_acl(LEX* lexer, RES_ITEM* item, int index, int pass) {
    // item->value is the start of an array of lists and the code is the index, so a code must stay
    // within that array.
    alist*& texts = static_cast<alist**>(item->value)[item->code];
    if (pass == 1 && !texts) {
        texts = new alist(10, true);
        DMSG(900, "Defined new ACL alist at %d\n", item->code);
    }
    read_list(lexer, index, T_EXPECT_STRING, [&](const char* text) {
        // Storing in pass 2 as well would put each text in the list twice. The text is still read
        // then, to reach the end of the statement.
        if (pass == 1) {
            texts->append(bstrdup(text));
            DMSG(900, "Appended to %d %s\n", item->code, text);
        }
    });
}

// --- Run scripts ----------------------------------------------------------------------------------------------------

static constexpr char ON_CLIENT[] = "%c";

// The short directives and the RunScript blocks both end here, so a job's scripts stand in one
// list. It is created with the first script and doesn't own them, which leaves freeing them to
// free_runscripts.
static void add_script(alist*& scripts, RUNSCRIPT* script) {
    if (!scripts) scripts = new alist(10, false);
    script->set_job_code_callback(job_code_callback_director);
    scripts->append(script);
    script->debug();
}

struct ShortScript {
    const char* keyword;
    int32_t when;
    bool on_success, on_failure;
    bool on_client;
};
// Each short form stands for a fixed set of conditions: runafterfailedjob runs after the job, on
// failure only, and not on the client.
static constexpr ShortScript short_scripts[] = {
    {"runbeforejob", SCRIPT_Before, true, false, false},     {"runafterjob", SCRIPT_After, true, false, false},
    {"runafterfailedjob", SCRIPT_After, false, true, false}, {"clientrunbeforejob", SCRIPT_Before, true, false, true},
    {"clientrunafterjob", SCRIPT_After, true, false, true},  {nullptr, 0, false, false, false},
};

void store_short_runscript(LEX* lexer, RES_ITEM* item, int, int pass) {
    if (lex_get_token(lexer, T_EXPECT_STRING) == T_ERROR) return;
    // The text is read in both passes, but adding it in both would give the job the same script
    // twice.
    if (pass == 2) {
        // The item's own name is looked up and the result is used untested, so an item that gets
        // this handler needs a row in short_scripts with the same keyword.
        const ShortScript* kind = find_row(short_scripts, &ShortScript::keyword, item->name);
        RUNSCRIPT* script = new_runscript();
        script->set_command(lexer->str);
        script->when = kind->when;
        script->on_success = kind->on_success;
        script->on_failure = kind->on_failure;
        script->old_proto = kind->on_client;
        if (kind->on_client) script->set_target(ON_CLIENT);
        add_script(*static_cast<alist**>(item->value), script);
    }
    lex_end_whole_value(lexer);
}

// The conditions of the block that is being read, and in `commands` a script for each of its commands.
static RUNSCRIPT res_runscript;

static void store_runscript_cmd(LEX* lexer, RES_ITEM* item, int, int pass) {
    if (lex_get_token(lexer, T_EXPECT_STRING) == T_ERROR) return;
    if (pass == 2) {
        DMSG(1, "runscript cmd=%s type=%c\n", lexer->str, item->code);
        RUNSCRIPT* script = new_runscript();
        script->set_command(lexer->str, item->code);
        // The script has only its command and type so far. Conditions may still follow in the
        // block, so store_runscript copies them in at the end.
        res_runscript.commands->append(script);
    }
    lex_end_whole_value(lexer);
}

static void store_runscript_target(LEX* lexer, RES_ITEM*, int, int pass) {
    if (lex_get_token(lexer, T_EXPECT_STRING) == T_ERROR) return;
    // A client may be defined further down than the job that names it, so the lookup waits for
    // pass 2, when pass 1 has been through the configuration. Until then any text is accepted.
    if (pass == 2) {
        // The fixed words are tried before the client names, so "yes" and "no" are not looked up
        // as clients.
        if (strcmp(lexer->str, ON_CLIENT) == 0 || strcasecmp(lexer->str, "yes") == 0) {
            res_runscript.set_target(ON_CLIENT);
        } else if (strcasecmp(lexer->str, "no") == 0) {
            res_runscript.set_target("");
        } else if (GetResWithName(R_CLIENT, lexer->str)) {
            res_runscript.set_target(lexer->str);
        } else {
            LEX_ERROR(lexer, "Could not find config Resource %s referenced on line %d : %s\n", lexer->str,
                      lexer->line_no, lex_shown_line(lexer));
            return;
        }
    }
    lex_end_whole_value(lexer);
}

static void store_runscript_bool(LEX* lexer, RES_ITEM* item, int, int) {
    if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return;
    bool yes = strcasecmp(lexer->str, "yes") == 0 || strcasecmp(lexer->str, "true") == 0;
    // Anything but the four words is an error, so a typing mistake isn't taken for "no".
    if (!yes && strcasecmp(lexer->str, "no") != 0 && strcasecmp(lexer->str, "false") != 0) {
        LEX_ERROR(lexer, "Expect %s, got: %s", "YES, NO, TRUE, or FALSE", lexer->str);
        return;
    }
    *static_cast<bool*>(item->value) = yes;
    lex_end_whole_value(lexer);
}

static void store_runscript_when(LEX* lexer, RES_ITEM*, int, int) {
    // "always" combines two bits, so a single script runs both before and after the job.
    static constexpr s_kw moments[] = {{"before", SCRIPT_Before},
                                       {"after", SCRIPT_After},
                                       {"aftervss", SCRIPT_AfterVSS},
                                       {"always", SCRIPT_Before | SCRIPT_After},
                                       {nullptr, 0}};
    if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return;
    const s_kw* moment = find_row(moments, &s_kw::name, lexer->str);
    if (!moment) {
        LEX_ERROR(lexer, "Expect %s, got: %s", "Before, After, AfterVSS or Always", lexer->str);
        return;
    }
    res_runscript.when = moment->token;
    lex_end_whole_value(lexer);
}

// The value pointers lead into the single res_runscript, so the table serves one block at a time.
// Rows with a null value have handlers that go to res_runscript themselves, and the code of a
// command row is the type of its command.
static RES_ITEM runscript_items[] = {
    {"command", store_runscript_cmd, nullptr, SHELL_CMD, 0, 0},
    {"console", store_runscript_cmd, nullptr, CONSOLE_CMD, 0, 0},
    {"target", store_runscript_target, nullptr, 0, 0, 0},
    {"runsonsuccess", store_runscript_bool, &res_runscript.on_success, 0, 0, 0},
    {"runsonfailure", store_runscript_bool, &res_runscript.on_failure, 0, 0, 0},
    {"failjobonerror", store_runscript_bool, &res_runscript.fail_on_error, 0, 0, 0},
    {"abortjobonerror", store_runscript_bool, &res_runscript.fail_on_error, 0, 0, 0},
    {"runswhen", store_runscript_when, nullptr, 0, 0, 0},
    {"runsonclient", store_runscript_target, nullptr, 0, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

static void read_runscript_block(LEX* lexer, int pass) {
    while (next_keyword(lexer)) {
        RES_ITEM* item = runscript_items;
        while (item->name && strcasecmp(item->name, lexer->str) != 0) {
            item++;
        }
        if (!item->name) {
            LEX_ERROR(lexer, "Keyword %s not permitted in this resource", lex_shown_text(lexer));
        } else if (expect_equals(lexer)) {
            // The index is the position in this table, not that of the RunScript item in the job's
            // own table. The handlers listed here ignore it.
            item->handler(lexer, item, static_cast<int>(item - runscript_items), pass);
        }
    }
}

void store_runscript(LEX* lexer, RES_ITEM* item, int index, int pass) {
    DMSG(200, "store_runscript: begin store_runscript pass=%i\n", pass);
    if (!expect_brace(lexer)) return;
    // The defaults are put back before reading, so that a block doesn't inherit conditions from
    // the one before it.
    res_runscript.reset_default(true);
    res_runscript.commands = new alist(10, false);
    read_runscript_block(lexer, pass);
    if (lexer->errors == 0) {
        const char* target = res_runscript.target ? res_runscript.target : ON_CLIENT;
        // In pass 1 the list is empty and nothing is added. In pass 2 a block with two commands
        // and RunsWhen = Always gives two scripts, each with both moments and the same target,
        // wherever in the block those lines stood.
        for (auto* script : items_of<RUNSCRIPT>(res_runscript.commands)) {
            script->when = res_runscript.when;
            script->on_success = res_runscript.on_success;
            script->on_failure = res_runscript.on_failure;
            script->fail_on_error = res_runscript.fail_on_error;
            script->set_target(target);
            add_script(*static_cast<alist**>(item->value), script);
        }
        mark_item_present(index);
    } else {
        // After an error the scripts haven't been handed to the job, so they have to be freed
        // here.
        free_runscripts(res_runscript.commands);
    }
    // This removes only the list, which doesn't own its scripts: by now they are in the job's list
    // or already freed.
    delete res_runscript.commands;
    res_runscript.commands = nullptr;
    res_runscript.reset_default(true);
}
