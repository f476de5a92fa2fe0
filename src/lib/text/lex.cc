// The configuration lexer: characters, tokens, included files, and what the error texts show.
#include "lib/text/lex.h"

#include <cerrno>
#include <cstring>
#include <string>

#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/process/child.h"
#include "lib/text/ascii.h"
#include "lib/text/numbers.h"

// Turns configuration text, from files or from the output of commands, into tokens for a parser.
// lex_get_token runs scan_token, a state machine fed by lex_get_char, then tests the result
// against what the caller expects; the text stays in `str`, numbers go to the value fields. The
// LEX record holds the shared state: line, position, last character and, through `next`, the
// including files. The caller's pointer stays the same across includes. Errors go through
// `scan_error`, and the texts they show have secret values masked. lex_open_file comes first,
// lex_close_file or lex_close_all last.
constexpr int buffer_size = 5000;
// One less than MAX_NAME_LENGTH, because it is compared with `str_len`, which doesn't count the
// terminating zero.
constexpr int longest_name = MAX_NAME_LENGTH - 1;

const char* lex_tok_to_str(int token) {
    switch (token) {
    case T_NONE: return "T_NONE";
    case T_EOF: return "T_EOF";
    case T_NUMBER: return "T_NUMBER";
    case T_IPADDR: return "T_IPADDR";
    case T_IDENTIFIER: return "T_IDENTIFIER";
    case T_UNQUOTED_STRING: return "T_UNQUOTED_STRING";
    case T_QUOTED_STRING: return "T_QUOTED_STRING";
    case T_BOB: return "T_BOB";
    case T_EOB: return "T_EOB";
    case T_EQUALS: return "T_EQUALS";
    case T_COMMA: return "T_COMMA";
    case T_EOL: return "T_EOL";
    case T_ERROR: return "T_ERROR";
    case T_UTF8_BOM: return "T_UTF8_BOM";
    case T_UTF16_BOM: return "T_UTF16_BOM";
    case L_EOF: return "L_EOF";
    case L_EOL: return "L_EOL";
    default: return "??????";
    }
}

const char* lex_state_to_str(lex_state state) {
    // Indexed by the state itself, so the order must follow the enumerators of lex_state. A new
    // state needs its name at the same position, and the bound in the return below must move with
    // the last one.
    static constexpr const char* names[] = {
        "none",
        "comment",
        "number",
        "ip_addr",
        "identifier",
        "string",
        "quoted_string",
        "include_quoted_string",
        "include",
        "UTF-8 Byte Order Mark",
        "UTF-16le Byte Order Mark",
    };
    return state >= lex_none && state <= lex_utf16_le_bom ? names[state] : "??????";
}

// --- What error texts show ------------------------------------------------------------------------------------------

// The character behind the word when the text begins with it, or null. Blanks within it don't count.
static const char* behind_word(const char* text, const char* word) {
    // `| 0x20` turns an ASCII capital into a small letter, so `word` must be given in small
    // letters. The end of the text becomes a blank, which matches no letter, so the loop can't run
    // past it. For "Pass Word = x" the result points to the '=': blanks behind the last letter are
    // skipped too.
    while (*word && (*text | 0x20) == *word) {
        word++;
        do {
            text++;
        } while (*text == ' ' || *text == '\t');
    }
    return *word ? nullptr : text;
}

// The character behind the first secret keyword in the text, or null.
static const char* behind_secret_keyword(const char* text) {
    // Tries every position, so a keyword within a longer word counts as well. The result may point
    // to the terminating zero when nothing follows the keyword; that is not the same as null.
    for (; *text; text++) {
        for (const char* word : {"password", "keyinfo"}) { // the second is the access secret of a cloud device
            if (const char* rest = behind_word(text, word)) return rest;
        }
    }
    return nullptr;
}

bool lex_is_secret_keyword(const char* keyword) {
    return behind_secret_keyword(keyword) != nullptr;
}

// Copies the line with the values of secret keywords masked. `open` becomes true when such a value is a quoted string
// that goes on in the next line.
static std::string mask_line(const char* line, bool* open) {
    std::string shown;
    *open = false;
    // Each round copies the text up to the value, then its '=' and blanks, and puts "***" for the
    // value: `Password = "a;b"; Name = x` becomes `Password = ***; Name = x`. The search goes on
    // behind the value, since a line can hold several.
    while (const char* value = behind_secret_keyword(line)) {
        shown.append(line, value);
        for (; *value == '=' || *value == ' ' || *value == '\t'; value++) {
            shown += *value;
        }
        const char* end = value;
        // The value ends at a ';' or a newline outside quotes. Within quotes a backslash takes the
        // next character with it, so that an escaped quote doesn't end the value early and let the
        // rest of it be shown.
        for (bool quoted = false; *end; end++) {
            if (*end == '"') {
                quoted = !quoted;
            } else if (*end == '\\' && quoted && end[1]) {
                end++;
            } else if (!quoted && (*end == ';' || *end == '\n')) {
                break;
            }
            *open = quoted;
        }
        // A value that runs to the end of the buffer has swallowed the newline, which is put back
        // here. An empty value gets no mask.
        if (end != value) shown += *end ? "***" : "***\n";
        line = end;
    }
    return shown + line;
}

// A part of the token's text.
static const char* shown_part(const LEX* lexer, const char* text) {
    static thread_local std::string shown;
    if (lexer->secret) return "***";
    // A blank is enough to make one word of a secret keyword and its value.
    const char* rest = behind_secret_keyword(text);
    // A keyword with nothing behind it gives nothing away and is shown as it is. "PasswordHunter"
    // becomes "Password***". The result lies in a buffer of the thread that the next masked text
    // overwrites, so one message can't show two of them.
    if (!rest || !*rest) return text;
    shown.assign(text, rest);
    return (shown += "***").c_str();
}

const char* lex_shown_text(const LEX* lexer) {
    return shown_part(lexer, lexer->str);
}

const char* lex_shown_line(const LEX* lexer) {
    static thread_local std::string shown;
    bool open;
    // While `secret` is set, a line without a keyword is hidden whole, as there is nothing to tell
    // where the value begins. With a keyword in it, masking the value is enough, and the rest
    // still helps to find the error.
    if (lexer->line_is_secret || (lexer->secret && !lex_is_secret_keyword(lexer->line))) return "***\n";
    shown = mask_line(lexer->line, &open);
    return shown.c_str();
}

void lex_hide_rest_of_line(LEX* lexer) {
    // Cuts the line buffer itself at the current position, so the lexer can't read the removed
    // text any more either. The test of `col_no` keeps rest[-1] within the buffer.
    char* rest = lexer->line + lexer->col_no;
    if (*rest && *rest != '\n') {
        *rest = 0;
        pm_strcat(lexer->line, lexer->col_no > 0 && rest[-1] == ' ' ? "...\n" : " ...\n");
    }
}

// --- Errors ---------------------------------------------------------------------------------------------------------

std::string lex_hint(const LEX* lexer) {
    if (lexer->line_no > lexer->begin_line_no)
        return "Problem probably begins at line " + std::to_string(lexer->begin_line_no) + ".\n";
    if (lexer->long_text_begin == 0) return "";
    return "The quoted text that begins at line " + std::to_string(lexer->long_text_begin) + " ends only at line " +
           std::to_string(lexer->long_text_end) + ". Its closing quote may be missing.\n";
}

static void s_err(const char* file, int line, LEX* lexer, const char* format, ...) {
    char message[500];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(message, sizeof(message), format, arguments);
    va_end(arguments);

    int type = lexer->err_type ? lexer->err_type : M_ERROR_TERM;
    // No line has been read yet, so there is no position or text to show.
    if (lexer->line_no == 0) {
        e_msg(file, line, type, 0, "Config error: %s\n", message);
        return;
    }
    e_msg(file, line, type, 0, "Config error: %s\n            : line %d, col %d of file %s\n%s\n%s", message,
          lexer->line_no, lexer->col_no, lexer->fname, lex_shown_line(lexer), lex_hint(lexer).c_str());
}

void lex_set_default_error_handler(LEX* lexer) {
    lexer->scan_error = s_err;
}

int lex_set_error_handler_error_type(LEX* lexer, int type) {
    // The previous type is returned so that a caller can set it back. An included file takes over
    // the type in force when it is opened.
    int previous = lexer->err_type;
    lexer->err_type = type;
    return previous;
}

void lex_count_error(LEX* lexer) {
    lexer->errors++;
}

// --- Files ----------------------------------------------------------------------------------------------------------

LEX* lex_open_file(LEX* lexer, const char* filename, LEX_ERROR_HANDLER* handler) {
    BPIPE* bpipe = nullptr;
    FILE* fd;
    if (filename[0] == '|') {
        bpipe = open_bpipe(filename + 1, 0, "rb");
        fd = bpipe ? bpipe->rfd : nullptr;
    } else {
        fd = fopen(filename, "rbe");
    }
    // Up to here the record is untouched: after a failed open the caller can go on with the file
    // it was reading.
    if (!fd) return nullptr;
    DMSG(400, "Open config file: %s\n", filename);
    char* name = bstrdup(filename); // the name may lie in the record that is cleared now
    if (!lexer) {
        lexer = new LEX;
        lexer->err_type = M_ERROR_TERM;
    } else {
        // The outer file moves to a new record, which now owns its buffers, name and stream, and
        // the caller's record becomes the included file. That is why the parser needs no new
        // pointer. lex_close_file reverses this.
        LEX* including = new LEX(*lexer);
        *lexer = LEX();
        lexer->next = including;
        lexer->options = including->options;
        lexer->err_type = including->err_type;
        lexer->errors = including->errors;
        lexer->secret = including->secret;
    }
    lexer->scan_error = handler ? handler : s_err;
    lexer->fd = fd;
    lexer->bpipe = bpipe;
    lexer->fname = name;
    lexer->line = get_memory(buffer_size);
    lexer->str = get_memory(buffer_size);
    lexer->line[0] = lexer->str[0] = 0;
    // Makes the first lex_get_char fetch a line, as if one had just ended.
    lexer->ch = L_EOL;
    return lexer;
}

// Closes the file, or waits for the command and returns its status.
static int close_input(LEX* lexer) {
    int status = 0;
    if (lexer->bpipe) {
        status = close_bpipe(lexer->bpipe);
    } else if (lexer->fd) {
        fclose(lexer->fd);
    }
    // Cleared so that lex_close_file can call this again after end_input without closing anything
    // twice.
    lexer->bpipe = nullptr;
    lexer->fd = nullptr;
    return status;
}

LEX* lex_close_file(LEX* lexer) {
    if (!lexer) EMSG(M_ABORT, 0, "Close of NULL file\n");
    close_input(lexer);
    bfree(lexer->fname);
    free_pool_memory(lexer->line);
    free_pool_memory(lexer->str);
    LEX* including = lexer->next;
    if (!including) {
        delete lexer;
        return nullptr;
    }
    // These three belong to the whole run rather than to one file: what changed during the include
    // must survive the copy below, which restores everything else of the outer file.
    including->options = lexer->options;
    including->errors = lexer->errors;
    including->secret = lexer->secret;
    *lexer = *including;
    delete including;
    return lexer;
}

void lex_close_all(LEX* lexer) {
    while (lexer) {
        lexer = lex_close_file(lexer);
    }
}

// The end of the input: half a file, or what a failing command printed, must not pass for a whole configuration.
static void end_input(LEX* lexer) {
    if (!lexer->fd) return;
    berrno be;
    // Asked before the close, because the stream can't be asked afterwards. A read error counts
    // even when a command ends with status 0.
    bool failed = ferror(lexer->fd);
    int status = close_input(lexer);
    if (failed || status != 0) {
        LEX_ERROR(lexer, "Cannot read config file %s: %s\n", lexer->fname,
                  failed ? be.bstrerror() : be.bstrerror(status));
    }
}

static bool include_file(LEX* lexer) {
    // Must come before the open, which saves a copy of this record: the outer file has to resume
    // between tokens, not within the include's name.
    lexer->state = lex_none;
    bool endless = false;
    for (LEX* open = lexer; open; open = open->next) {
        // Compares the name, as written, with every file now open, including the current one.
        // Commands are left out, since they aren't files that could include themselves by name.
        endless |= lexer->str[0] != '|' && strcmp(open->fname, lexer->str) == 0;
    }
    // Gives a refused loop an error text, as no open is tried then. A failing fopen replaces it
    // with its own reason.
    errno = ELOOP;
    if (!endless && lex_open_file(lexer, lexer->str, lexer->scan_error)) return true;
    berrno be;
    LEX_ERROR(lexer, "Cannot open included config file %s: %s\n", lexer->str, be.bstrerror());
    return false;
}

// --- Characters -----------------------------------------------------------------------------------------------------

int lex_get_char(LEX* lexer) {
    if (lexer->ch == L_EOF) {
        if (lexer->next) { // it ended inside a token, which has been reported
            return lex_close_file(lexer)->ch;
        }
        // The first end of file is not counted. A parser that keeps asking gets L_EOF 1000 more
        // times, and the next read aborts, which stops a loop that never checks for the end.
        if (++lexer->reads_past_end > 1000) {
            EMSG(M_ABORT, 0,
                 "get_char: called after EOF. You may have a open double quote without the closing double quote.\n");
        }
        return L_EOF;
    }
    if (lexer->ch == L_EOL) {
        bool secret = false;
        // Must look at the old line before bfgets overwrites it: a secret quoted value still open
        // at its end makes the next line secret.
        if (lexer->state == lex_quoted_string && !lexer->line_is_secret) mask_line(lexer->line, &secret);
        if (!lexer->fd || !bfgets(lexer->line, lexer->fd)) {
            end_input(lexer);
            if (lexer->next && lexer->state == lex_none) {
                return lex_close_file(lexer)->ch; // what ended the include's name is handled only now
            }
            return lexer->ch = L_EOF;
        }
        lexer->line_is_secret = secret || (lexer->line_is_secret && lexer->state == lex_quoted_string);
        lexer->line_no++;
        lexer->col_no = 0;
        DMSG(1000, "fget line=%d %s", lexer->line_no, lex_shown_line(lexer));
    }
    auto ch = static_cast<unsigned char>(lexer->line[lexer->col_no]);
    // The end of the buffer is reported without moving on. The next read then sees L_EOL in `ch`
    // and fetches a new line.
    if (ch == 0) return lexer->ch = L_EOL;
    lexer->col_no++;
    return lexer->ch = ch;
}

void lex_unget_char(LEX* lexer) {
    // L_EOL took no column, so it must not give one back. Clearing `ch` keeps the next read from
    // fetching a new line.
    if (lexer->ch == L_EOL) {
        lexer->ch = 0; // the next read reports the end of the same line
    } else {
        lexer->col_no--;
    }
}

// --- Tokens ---------------------------------------------------------------------------------------------------------

static void begin_str(LEX* lexer, int ch) {
    lexer->str_len = 0;
    // 0 starts an empty text, for tokens whose first character, such as a quote or '@', is not
    // part of them.
    if (ch != 0) lexer->str[lexer->str_len++] = static_cast<char>(ch);
    lexer->str[lexer->str_len] = 0;
    lexer->begin_line_no = lexer->line_no;
}

// Appends a character; false, and the token is given up, when there is no room.
static bool add_str(LEX* lexer, int ch) {
    // The last byte is kept for the terminating zero, so a token holds at most 4999 characters.
    if (lexer->str_len >= buffer_size - 1) {
        lexer->state = lex_none;
        LEX_ERROR(lexer, "Config token too long, file: %s, line %d, begins at line %d\n", lexer->fname, lexer->line_no,
                  lexer->begin_line_no);
        return false;
    }
    lexer->str[lexer->str_len++] = static_cast<char>(ch);
    lexer->str[lexer->str_len] = 0;
    return true;
}

static int end_word(LEX* lexer, int token) {
    lexer->state = lex_none;
    // The character that ended the word may be a token itself, such as '=' or '}', so it is left
    // for the next call.
    lex_unget_char(lexer);
    return token;
}

// Between tokens. Returns the token when the character is one, else T_NONE, having entered the state of a longer one.
static int begin_token(LEX* lexer, int ch, bool skip_eol) {
    auto enter = [&](lex_state state, int first) {
        begin_str(lexer, first);
        lexer->state = state;
        return T_NONE;
    };
    auto character = [&](int token) {
        begin_str(lexer, ch);
        return token;
    };
    if (ch == L_EOF) return T_EOF;
    // A ';' ends a statement just like the end of the line, so callers see T_EOL for both.
    if (ch == L_EOL || ch == ';') return skip_eol ? T_NONE : T_EOL;
    if (is_space(ch)) return T_NONE;
    if (is_letter(ch)) {
        return enter(lexer->options & (LEX_OPT_NO_IDENT | LEX_OPT_STRING) ? lex_string : lex_identifier, ch);
    }
    if (is_digit(ch)) return enter(lexer->options & LEX_OPT_STRING ? lex_string : lex_number, ch);
    // lex_get_char has already moved on, so the first character of a file stands at column 1.
    // Anywhere else these bytes are ordinary text and begin a string.
    bool first_of_file = lexer->line_no == 1 && lexer->col_no == 1;
    switch (ch) {
    case '"': return enter(lex_quoted_string, 0);
    case '#': lexer->state = lex_comment; return T_NONE;
    case ',': return character(T_COMMA);
    case '=': return character(T_EQUALS);
    case '{': return character(T_BOB);
    case '}': return character(T_EOB);
    case '@':
        if (!(lexer->options & LEX_OPT_NO_INCLUDE)) return enter(lex_include, 0);
        break;
    case 0xEF:
        if (first_of_file) return enter(lex_utf8_bom, ch);
        break;
    case 0xFF:
        if (first_of_file) return enter(lex_utf16_le_bom, ch);
        break;
    case 0xFE:
        if (first_of_file) {
            LEX_ERROR(lexer,
                      "This config file appears to be in an unsupported Unicode format (UTF-16be). Please resave "
                      "as UTF-8\n");
            return T_ERROR;
        }
        break;
    default: break;
    }
    return enter(lex_string, ch);
}

// The next character of a quoted string. True while it goes on.
static bool in_quotes(int ch, bool* escaped) {
    // An escaped character never ends the string, not even a quote. The end of a line doesn't
    // either, so quoted texts may span lines.
    if (*escaped || ch == L_EOL) {
        *escaped = false;
        return true;
    }
    *escaped = ch == '\\';
    return ch != '"';
}

// Whether the backslash before this character of a quoted string belongs to the text.
static bool keeps_backslash(const LEX* lexer, int ch) {
    if (lexer->options & LEX_OPT_LIST_ITEM) {
        // At the start of a list item `\|` and `\<` stay distinct from a bare '|' or '<': the
        // backslash remains in the text for the caller to see.
        if (lexer->str_len == 0) return ch == '|' || ch == '<';
        // Skips a kept leading backslash to find the character that decides. For other texts the
        // pattern rule below applies: `a\.b` stays `a\.b`, while `a\"b` becomes `a"b` and `a\1`
        // becomes `a1`.
        const char first = lexer->str[lexer->str[0] == '\\'];
        if (first == '|' || first == '<') return false; // a program or a file, whatever its lines are
    }
    // '-' and ']' are escaped within brackets, where a regular expression would take the backslash for one of the set.
    return lexer->options & LEX_OPT_PATTERN && !is_digit(ch) && !strchr("\"\\-]", ch);
}

// Reads characters until they make a token.
static int scan_token(LEX* lexer, bool skip_eol) {
    bool escaped = false;
    for (int token = T_NONE;;) {
        int ch = lex_get_char(lexer);
        // The quoted states are the ones that read on past the end of a line, so a missing closing
        // quote ends up here. The state is reset so that the next call starts between tokens, in
        // the including file if there is one.
        if (ch == L_EOF && lexer->state != lex_none) {
            lexer->state = lex_none;
            LEX_ERROR(lexer, "End of file within a text. You may have a open double quote without the closing double "
                             "quote.\n");
            return T_ERROR;
        }
        switch (lexer->state) {
        case lex_none:
            token = begin_token(lexer, ch, skip_eol);
            if (token != T_NONE) return token;
            continue;
        case lex_comment:
            if (ch == L_EOL) {
                lexer->state = lex_none;
                if (!skip_eol) return T_EOL;
            }
            continue;
        case lex_number:
            if (ch == L_EOL || is_space(ch) || ch == ',' || ch == ';') return end_word(lexer, T_NUMBER);
            if (!is_digit(ch)) {
                // "10k" begins as a number and turns into a string at the 'k'. The character is
                // put back so that the string state decides whether it belongs to the word or ends
                // it; the digits collected so far stay.
                lexer->state = lex_string;
                lex_unget_char(lexer);
                continue;
            }
            break;
        case lex_identifier:
            // Blanks within an identifier are dropped: `Maximum Size =` yields "MaximumSize". As
            // soon as a character is no letter the word becomes a string, which ends at a blank,
            // so `Job1 x` yields "Job1".
            if (is_space(ch)) continue;
            if (ch == L_EOL || strchr("={};,\"#", ch)) return end_word(lexer, T_IDENTIFIER);
            if (!is_letter(ch)) lexer->state = lex_string;
            break;
        case lex_string:
            if (ch == L_EOL || is_space(ch) || strchr("={};,#", ch)) return end_word(lexer, T_UNQUOTED_STRING);
            break;
        case lex_quoted_string: {
            // Saved before in_quotes changes `escaped`: it tells whether this character follows a
            // backslash. An unescaped backslash is dropped here and put back below only where
            // keeps_backslash says so. `"a\"b"` yields a"b.
            bool literal = escaped;
            if (!in_quotes(ch, &escaped)) {
                if (lexer->line_no > lexer->begin_line_no) {
                    lexer->long_text_begin = lexer->begin_line_no;
                    lexer->long_text_end = lexer->line_no;
                }
                // end_word puts one character back, so the one behind the closing quote is read
                // first. Without it the quote would be read again and open a new string.
                lex_get_char(lexer);
                return end_word(lexer, T_QUOTED_STRING);
            }
            if (ch == L_EOL || (ch == '\\' && !literal)) continue;
            if (literal && keeps_backslash(lexer, ch) && !add_str(lexer, '\\')) return T_ERROR;
            break;
        }
        case lex_include:
            // What was collected before the quote stays: `@|"cmd a b"` gives the name `|cmd a b`.
            // Quotes are what allows blanks in it.
            if (ch == '"') {
                lexer->state = lex_include_quoted_string;
                continue;
            }
            if (ch == L_EOL || is_space(ch) || strchr("{};,#", ch)) {
                // The character that ended the name stays in `ch` of the saved record, and
                // lex_get_char hands it out when the included file ends. So a ';' or line end
                // behind the name isn't lost.
                if (!include_file(lexer)) return T_ERROR;
                continue;
            }
            break;
        case lex_include_quoted_string: {
            bool literal = escaped;
            if (!in_quotes(ch, &escaped)) {
                lex_get_char(lexer); // handled when the included file ends
                if (!include_file(lexer)) return T_ERROR;
                continue;
            }
            if (ch == L_EOL || (ch == '\\' && !literal)) continue;
            break;
        }
        case lex_utf8_bom:
        case lex_utf16_le_bom: {
            bool utf8 = lexer->state == lex_utf8_bom;
            // The first byte is already in `str`, so `str_len` tells which one is due: EF, then BB
            // at length 1 and BF at length 2. UTF-16 has just FE behind the FF.
            if (ch != (!utf8 ? 0xFE : lexer->str_len == 1 ? 0xBB : 0xBF)) {
                lexer->state = lex_none;
                LEX_ERROR(lexer, "This config file begins with a broken byte order mark\n");
                return T_ERROR;
            }
            if (!utf8 || lexer->str_len == 2) {
                lexer->state = lex_none;
                return utf8 ? T_UTF8_BOM : T_UTF16_BOM;
            }
            break;
        }
        case lex_ip_addr: break;
        }
        if (!add_str(lexer, ch)) return T_ERROR;
    }
}

// --- What the caller expects ----------------------------------------------------------------------------------------

// A positive number up to `largest`. Reports anything else; the value is then 0.
static uint64 scan_positive(LEX* lexer, const char* text, uint64 largest) {
    // strtoull reports an overflow only through errno, which it doesn't clear itself. It also
    // accepts a minus sign and wraps the value around, hence the search for '-'.
    errno = 0;
    bool number = is_a_number(text) && !strchr(text, '-');
    uint64 value = number ? strtoull(text, nullptr, 10) : 0;
    if (!number || errno != 0 || value > largest) {
        LEX_ERROR(lexer, "expected a positive integer number, got: %s", shown_part(lexer, text));
        return 0;
    }
    return value;
}

static uint32_t scan_pint(LEX* lexer, const char* text) {
    return static_cast<uint32_t>(scan_positive(lexer, text, UINT32_MAX));
}

static uint64 scan_pint64(LEX* lexer, const char* text) {
    return scan_positive(lexer, text, UINT64_MAX);
}

static bool is_word(int token) {
    return token == T_IDENTIFIER || token == T_UNQUOTED_STRING || token == T_QUOTED_STRING;
}

static int expect_range(LEX* lexer, int token, bool wide) {
    char* dash = strchr(lexer->str, '-');
    if (token != T_NUMBER && !dash) {
        LEX_ERROR(lexer, "expected an integer or a range, got %s: %s", lex_tok_to_str(token), lex_shown_text(lexer));
        return T_ERROR;
    }
    const char* last = lexer->str;
    // Splits the token in place: "10-20" gives 10 and 20, and `str` then holds just "10". A single
    // number fills both values, so a caller can treat it as a range of one.
    if (dash) {
        *dash = 0;
        last = dash + 1;
    }
    if (wide) {
        lexer->pint64_val = scan_pint64(lexer, lexer->str);
        lexer->pint64_val2 = dash ? scan_pint64(lexer, last) : lexer->pint64_val;
        return dash ? T_EXPECT_PINT64_RANGE : T_EXPECT_PINT64;
    }
    lexer->pint32_val = scan_pint(lexer, lexer->str);
    lexer->pint32_val2 = dash ? scan_pint(lexer, last) : lexer->pint32_val;
    return dash ? T_EXPECT_PINT32_RANGE : T_EXPECT_PINT32;
}

static int expect_integer(LEX* lexer, int token, int expectation) {
    errno = 0;
    int64 value = token == T_NUMBER ? strtoll(lexer->str, nullptr, 10) : 0;
    bool narrow = expectation == T_EXPECT_INT32;
    // A T_NUMBER consists of digits alone, so the value can't be negative and the upper limit is
    // the only one to test. 2147483648 fails as a 32-bit integer and passes as a 64-bit one.
    if (token != T_NUMBER || errno != 0 || (narrow && value > INT32_MAX)) {
        LEX_ERROR(lexer, "expected an integer number, got %s: %s", lex_tok_to_str(token), lex_shown_text(lexer));
        return T_ERROR;
    }
    if (narrow) {
        lexer->int32_val = static_cast<int32_t>(value);
    } else {
        lexer->int64_val = value;
    }
    return expectation;
}

static int apply_expectation(LEX* lexer, int token, int expectation) {
    switch (expectation) {
    // The text decides here, not the kind of token, so a quoted number is accepted too. After an
    // error the value is 0 and the result is still T_EXPECT_PINT32.
    case T_EXPECT_PINT32: lexer->pint32_val = lexer->pint32_val2 = scan_pint(lexer, lexer->str); return T_EXPECT_PINT32;
    case T_EXPECT_PINT32_RANGE: return expect_range(lexer, token, false);
    case T_EXPECT_PINT64_RANGE: return expect_range(lexer, token, true);
    case T_EXPECT_INT32:
    case T_EXPECT_INT64: return expect_integer(lexer, token, expectation);
    case T_EXPECT_NAME:
        if (!is_word(token)) {
            LEX_ERROR(lexer, "expected a name, got %s: %s", lex_tok_to_str(token), lex_shown_text(lexer));
            return T_ERROR;
        }
        if (lexer->str_len > longest_name) {
            LEX_ERROR(lexer, "name %s length %d too long, max is %d\n", lex_shown_text(lexer), lexer->str_len,
                      longest_name);
            return T_ERROR;
        }
        // Unlike the string case, this returns the token itself, so the caller can tell a quoted
        // name from a bare one.
        return token;
    case T_EXPECT_STRING:
        if (!is_word(token)) {
            LEX_ERROR(lexer, "expected a string, got %s: %s", lex_tok_to_str(token), lex_shown_text(lexer));
            return T_ERROR;
        }
        return T_EXPECT_STRING;
    default: return token;
    }
}

int lex_get_token(LEX* lexer, int expectation) {
    int token = scan_token(lexer, expectation == T_EXPECT_SKIP_EOL);
    // A T_ERROR has been reported already; checking it against the expectation would report it
    // twice.
    if (token != T_ERROR) token = apply_expectation(lexer, token, expectation);
    DMSG(5000, "lex token %s at line %d\n", lex_tok_to_str(token), lexer->line_no);
    return lexer->token = token;
}

void scan_to_eol(LEX* lexer) {
    for (;;) {
        int token = lex_get_token(lexer, T_EXPECT_ANY);
        if (token == T_EOL || token == T_EOF) return;
        if (token == T_EOB) {
            // The '}' also closes the surrounding block, so it is put back for the caller that
            // handles the block.
            lex_unget_char(lexer);
            return;
        }
    }
}

void lex_end_whole_value(LEX* lexer, int token) {
    if (token == T_EOB) {
        lex_unget_char(lexer);
    } else if (token != T_EOL && token != T_EOF && token != T_ERROR) {
        LEX_ERROR(lexer,
                  "unexpected text behind the value. A value with blanks or commas needs quotes, and what follows it "
                  "a ';' or a line of its own.\n");
    }
}

void lex_end_whole_value(LEX* lexer) {
    lex_end_whole_value(lexer, lex_get_token(lexer, T_EXPECT_ANY));
}

bool lex_list_goes_on(LEX* lexer) {
    int token = lex_get_token(lexer, T_EXPECT_ANY);
    // Anything but a comma ends the list: a line end is consumed, a '}' put back, and other text
    // reported as an error.
    if (token != T_COMMA) lex_end_whole_value(lexer, token);
    return token == T_COMMA;
}

int scan_to_next_not_eol(LEX* lexer) {
    int token;
    // Also returns T_EOF and T_ERROR, so the caller must be ready for both.
    do {
        token = lex_get_token(lexer, T_EXPECT_ANY);
    } while (token == T_EOL);
    return token;
}
