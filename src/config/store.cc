// The item handlers that all daemons share. Each reads its value, stores it, sees that the statement ends there and marks
// the item. After an error, which the lexer counts, they return at once: the parse is over.
#include "config/parse_conf.h"

#include <cstdio>
#include <cstring>
#include <string>
#include <strings.h>

#include "lib/core/list.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/net/login.h"
#include "lib/text/numbers.h"

// Turns the value of one statement into a typed field of the scratch record. A handler takes
// tokens from the lexer, writes through item->value with field<T>, and checks the end of the
// statement before the item's bit is set in item_present. Names, numbers and choices are stored in
// both passes, other single texts in pass 1, references and lists in pass 2. Values with units go
// through read_words and read_with_unit, which also finish the item. On an error a handler returns
// without marking the item.
void mark_item_present(int index) {
    set_bit(index, reinterpret_cast<RES*>(&res_all)->item_present);
}

static void end_item(LEX* lexer, int index) {
    lex_end_whole_value(lexer);
    mark_item_present(index);
}

// In the pass that doesn't read the value.
static void skip_item(LEX* lexer, int index) {
    // The value isn't looked at, so a mistake in it is reported only in pass 2. The item is marked
    // all the same, because a check of required items after pass 1 would otherwise miss it.
    scan_to_eol(lexer);
    mark_item_present(index);
}

// The cast is unchecked: T must be the type of the variable that the item table points to, or the
// handler overwrites its neighbours.
template<class T>
static T& field(RES_ITEM* item) {
    return *static_cast<T*>(item->value);
}

// --- Texts ----------------------------------------------------------------------------------------------------------

static void set_text(RES_ITEM* item, const char* text) {
    bfree_and_null(field<char*>(item)); // the statement may stand twice in a block
    field<char*>(item) = bstrdup(text);
}

// Doesn't look at the pass: in pass 2 save_resource needs the name again to find the record that
// was kept in pass 1. The field must be null when a block begins, since any text in it counts as a
// second Name.
void store_name(LEX* lexer, RES_ITEM* item, int index, int) {
    if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return;
    POOL_MEM reason(PM_EMSG);
    if (!is_name_valid(lexer->str, reason.addr())) {
        LEX_ERROR(lexer, "%s\n", reason.c_str());
        return;
    }
    if (field<char*>(item)) {
        LEX_ERROR(lexer, "Attempt to redefine name \"%s\" to \"%s\".", field<char*>(item), lexer->str);
        return;
    }
    set_text(item, lexer->str);
    end_item(lexer, index);
}

void store_strname(LEX* lexer, RES_ITEM* item, int index, int pass) {
    if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return;
    // The record kept in pass 1 has taken over the text. In pass 2 the value is read only to get
    // past it.
    if (pass == 1) set_text(item, lexer->str);
    end_item(lexer, index);
}

void store_str(LEX* lexer, RES_ITEM* item, int index, int pass) {
    if (lex_get_token(lexer, T_EXPECT_STRING) == T_ERROR) return;
    if (pass == 1) set_text(item, lexer->str);
    end_item(lexer, index);
}

void store_dir(LEX* lexer, RES_ITEM* item, int index, int pass) {
    if (lex_get_token(lexer, T_EXPECT_STRING) == T_ERROR) return;
    if (pass == 1) {
        // Expansion works in place in the lexer's buffer, hence the buffer's size and not the
        // text's length. A value such as "|cmd $x" is stored as written.
        if (lexer->str[0] != '|') do_shell_expansion(lexer->str, sizeof_pool_memory(lexer->str));
        set_text(item, lexer->str);
    }
    end_item(lexer, index);
}

void store_password(LEX* lexer, RES_ITEM* item, int index, int pass) {
    if (lex_get_token(lexer, T_EXPECT_STRING) == T_ERROR) return;
    // Only the digest reaches the record. The temporary string lives until set_text has copied it.
    if (pass == 1) set_text(item, stored_password({lexer->str, static_cast<size_t>(lexer->str_len)}).c_str());
    end_item(lexer, index);
}

// --- References -----------------------------------------------------------------------------------------------------

void store_res(LEX* lexer, RES_ITEM* item, int index, int pass) {
    if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return;
    if (pass == 2) {
        RES* resource = GetResWithName(item->code, lexer->str);
        if (!resource) {
            LEX_ERROR(lexer, "Could not find config Resource %s referenced on line %d : %s\n", lexer->str,
                      lexer->line_no, lex_shown_line(lexer));
            return;
        }
        // Set by an earlier statement of the same block. Unlike a text, which the later statement
        // replaces, a reference may be given only once.
        if (field<RES*>(item)) {
            LEX_ERROR(lexer, "Attempt to redefine resource \"%s\" referenced on line %d : %s\n", item->name,
                      lexer->line_no, lex_shown_line(lexer));
            return;
        }
        field<RES*>(item) = resource;
    }
    end_item(lexer, index);
}

// The list that a statement fills: the item's only one, or the first unused one of its array. Null when all are used.
static alist* list_for_statement(RES_ITEM* item) {
    auto** slot = &field<alist*>(item);
    // Here default_value is the length of an array of lists and not a default. With 3, the first
    // statement fills slot 0, the second slot 1, and a fourth gets null. With 0 there is one list,
    // and a repeated statement adds to it.
    if (item->default_value > 0) {
        auto** end = slot + item->default_value;
        while (slot != end && *slot) {
            slot++;
        }
        if (slot == end) return nullptr;
    }
    // The list doesn't own its elements: the resources belong to the lists of their types and are
    // freed there.
    return *slot ? *slot : *slot = new alist(10, false);
}

void store_alist_res(LEX* lexer, RES_ITEM* item, int index, int pass) {
    if (pass == 1) return skip_item(lexer, index);
    // Taken once, before the loop: all names of one statement go into the same list, and only the
    // next statement moves on to another slot.
    alist* list = list_for_statement(item);
    if (!list) {
        LEX_ERROR(lexer, "Too many %s directives. Max. is %d. line %d: %s\n", item->name, item->default_value,
                  lexer->line_no, lex_shown_line(lexer));
        return;
    }
    do {
        if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return;
        RES* resource = GetResWithName(item->code, lexer->str);
        if (!resource) {
            LEX_ERROR(lexer, "Could not find config Resource \"%s\" referenced on line %d : %s\n", lexer->str,
                      lexer->line_no, lex_shown_line(lexer));
            return;
        }
        list->append(resource);
    } while (lex_list_goes_on(lexer));
    mark_item_present(index);
}

void store_alist_str(LEX* lexer, RES_ITEM* item, int index, int pass) {
    // The strings refer to nothing, yet they wait for pass 2 like references. So save_resource
    // must copy this list's pointer into the kept record in pass 2, or the strings are lost.
    if (pass == 1) return skip_item(lexer, index);
    if (lex_get_token(lexer, T_EXPECT_STRING) == T_ERROR) return;
    auto*& list = field<alist*>(item);
    // This list owns its elements, so each must be a separate allocation; hence the bstrdup below.
    if (!list) list = new alist(10, true);
    list->append(bstrdup(lexer->str));
    end_item(lexer, index);
}

void store_defs(LEX* lexer, RES_ITEM* item, int, int pass) {
    if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return;
    // In pass 1 any name passes, since its resource may stand further down. Nothing is stored in
    // either pass.
    if (pass == 2 && !GetResWithName(item->code, lexer->str)) {
        LEX_ERROR(lexer, "Missing config Resource \"%s\" referenced on line %d : %s\n", lexer->str, lexer->line_no,
                  lex_shown_line(lexer));
        return;
    }
    lex_end_whole_value(lexer);
}

// --- Numbers --------------------------------------------------------------------------------------------------------

// A retention of "1,5 years" gets a message of its own. True after an error.
static bool is_cut_by_comma(LEX* lexer) {
    // The lexer's `ch` is the character right behind the token: for "1,5" the number read is 1 and
    // `ch` is the comma. Call this straight after reading, before another token moves `ch` on.
    if (lexer->ch != ',') return false;
    LEX_ERROR(lexer, "expected a number without a comma");
    return true;
}

void store_int32(LEX* lexer, RES_ITEM* item, int index, int) {
    if (lex_get_token(lexer, T_EXPECT_INT32) != T_ERROR && !is_cut_by_comma(lexer)) {
        // Stored in both passes. A number owns no memory, so writing it again does no harm.
        field<int32_t>(item) = lexer->int32_val;
        end_item(lexer, index);
    }
}

static void store_up_to(uint32_t most, const char* expected, LEX* lexer, RES_ITEM* item, int index) {
    if (lex_get_token(lexer, T_EXPECT_PINT32) == T_ERROR || is_cut_by_comma(lexer)) return;
    // The limit itself is allowed: as a port, 65535 passes and 65536 is refused. With UINT32_MAX,
    // as store_pint32 gives it, the test is never true.
    if (lexer->pint32_val > most) {
        LEX_ERROR(lexer, "expected a %s, got: %u", expected, lexer->pint32_val);
        return;
    }
    field<uint32_t>(item) = lexer->pint32_val;
    end_item(lexer, index);
}

void store_pint32(LEX* lexer, RES_ITEM* item, int index, int) {
    store_up_to(UINT32_MAX, "number", lexer, item, index);
}

void store_port(LEX* lexer, RES_ITEM* item, int index, int) {
    store_up_to(UINT16_MAX, "port up to 65535", lexer, item, index);
}

void store_int64(LEX* lexer, RES_ITEM* item, int index, int) {
    if (lex_get_token(lexer, T_EXPECT_INT64) != T_ERROR && !is_cut_by_comma(lexer)) {
        field<int64>(item) = lexer->int64_val;
        end_item(lexer, index);
    }
}

// Reads a value of several words, such as "10 MB", and joins them. `next` is the token behind them, or T_NONE while it wasn't
// read. False after an error, which names `kind`.
static bool read_words(LEX* lexer, const char* kind, std::string* words, int* next) {
    auto is_part = [](int token) { return token == T_NUMBER || token == T_IDENTIFIER || token == T_UNQUOTED_STRING; };
    int token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
    if (!is_part(token)) {
        // A T_ERROR has been reported by the lexer already; a second message would only repeat it.
        if (token != T_ERROR) LEX_ERROR(lexer, "expected a %s, got: %s", kind, lexer->str);
        return false;
    }
    *words = lexer->str;
    // Blanks between words are dropped: "1 day 2 hours" becomes "1day2hours". If the last word is
    // followed directly by ';', the loop ends with nothing read ahead and `next` is T_NONE. If a
    // blank stands before the ';', that token has been taken from the lexer when the loop breaks,
    // and must be handed on in `next`.
    while (lexer->ch == ' ' || lexer->ch == '\t') {
        token = lex_get_token(lexer, T_EXPECT_ANY);
        if (!is_part(token)) break;
        *words += lexer->str;
    }
    *next = is_part(token) ? T_NONE : token;
    // An error behind the first word also lands here, because T_ERROR isn't a part and breaks the
    // loop.
    return token != T_ERROR;
}

// Reads a value with units and gives it to `convert`, one of the conversions of lib/text/numbers.h. False after an error.
template<class T, class Convert>
static bool read_with_unit(LEX* lexer, const char* kind, const char* kind_of_number, Convert convert, T* value,
                           int index) {
    std::string words;
    int next;
    if (!read_words(lexer, kind, &words, &next) || is_cut_by_comma(lexer)) return false;
    // The conversion gets a writable copy that it may change, so that the message below can still
    // show the value as it was read.
    std::string used_up = words;
    if (!convert(used_up.data(), static_cast<int>(words.size()), value)) {
        LEX_ERROR(lexer, "expected a %s, got: %s", kind_of_number, words.c_str());
        return false;
    }
    // A token that read_words took too many is passed along, or the check would start one token
    // too late. The item is finished here, so callers only store the value and must not call
    // end_item as well.
    next == T_NONE ? lex_end_whole_value(lexer) : lex_end_whole_value(lexer, next);
    mark_item_present(index);
    return true;
}

void store_size32(LEX* lexer, RES_ITEM* item, int index, int) {
    uint64 value;
    if (read_with_unit(lexer, "size", "size number", size_to_uint64, &value, index)) {
        // The upper half is dropped without a message: 4294967297 is stored as 1.
        field<uint32_t>(item) = static_cast<uint32_t>(value);
    }
}

void store_size64(LEX* lexer, RES_ITEM* item, int index, int) {
    uint64 value;
    if (read_with_unit(lexer, "size", "size number", size_to_uint64, &value, index)) field<uint64>(item) = value;
}

void store_speed(LEX* lexer, RES_ITEM* item, int index, int) {
    uint64 value;
    if (read_with_unit(lexer, "speed", "speed number", speed_to_uint64, &value, index)) field<uint64>(item) = value;
}

void store_time(LEX* lexer, RES_ITEM* item, int index, int) {
    utime_t value;
    // duration_to_utime takes no length; the lambda gives it the three parameters with which
    // read_with_unit calls a conversion.
    auto convert = [](char* text, int, utime_t* seconds) { return duration_to_utime(text, seconds); };
    if (read_with_unit(lexer, "time period", "time period", convert, &value, index)) field<utime_t>(item) = value;
}

// --- Choices --------------------------------------------------------------------------------------------------------

// 1 for yes, 0 for no, -1 after an error.
static int read_yes_or_no(LEX* lexer) {
    // Both callers test for a negative answer first, so after an error the field keeps its value
    // and the item stays unmarked.
    if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return -1;
    if (strcasecmp(lexer->str, "yes") == 0 || strcasecmp(lexer->str, "true") == 0) return 1;
    if (strcasecmp(lexer->str, "no") == 0 || strcasecmp(lexer->str, "false") == 0) return 0;
    LEX_ERROR(lexer, "Expect %s, got: %s", "YES, NO, TRUE, or FALSE", lexer->str);
    return -1;
}

void store_bit(LEX* lexer, RES_ITEM* item, int index, int) {
    int answer = read_yes_or_no(lexer);
    if (answer >= 0) {
        auto bits = static_cast<uint32_t>(item->code);
        // Several items can share one field, each with its own `code`, so only those bits may
        // change. With 5 in the field and code 2, yes gives 7; with code 4, no gives 1.
        field<uint32_t>(item) = answer ? field<uint32_t>(item) | bits : field<uint32_t>(item) & ~bits;
        end_item(lexer, index);
    }
}

void store_bool(LEX* lexer, RES_ITEM* item, int index, int) {
    int answer = read_yes_or_no(lexer);
    if (answer >= 0) {
        field<bool>(item) = answer == 1;
        end_item(lexer, index);
    }
}

static const KEYWORD_CODE* find_keyword(const KEYWORD_CODE* table, const char* name) {
    while (table->name && strcasecmp(table->name, name) != 0) {
        table++;
    }
    // Returns the entry and not its code, because 0 is a valid code, as for the first tape label,
    // and couldn't be told from "not found".
    return table->name ? table : nullptr;
}

const KEYWORD_CODE tapelabels[] = {{"dozuze", 0}, {"ansi", 1}, {"ibm", 2}, {nullptr, 0}};

void store_label(LEX* lexer, RES_ITEM* item, int index, int) {
    if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return;
    const KEYWORD_CODE* label = find_keyword(tapelabels, lexer->str);
    // The field is written only after the keyword was found, so an unknown label leaves the former
    // value in place.
    if (!label) {
        LEX_ERROR(lexer, "Expected a Tape Label keyword, got: %s", lexer->str);
        return;
    }
    field<int32_t>(item) = label->code;
    end_item(lexer, index);
}
