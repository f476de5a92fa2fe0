// Include and Exclude blocks of a FileSet. The director only keeps them: the option letters and patterns go to the file
// daemon as they are, and a digest of the names tells the catalog when the definition has changed.
//
// Everything is stored in pass 1; pass 2 reads the same text into nothing.
#include <cerrno>
#include <cstring>
#include <regex.h>
#include <string>

#include "director/config/conf.h"
#include "lib/core/list.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/pattern.h"

// --- Options --------------------------------------------------------------------------------------------------------

enum OptionKeyword : int32_t {
    // The numbers only tie a row of options_items to its rows in FS_options or to its case in
    // option_letters. They stay inside this source, so they have to differ from each other, but
    // their order doesn't matter.
    INC_KW_COMPRESSION = 1,
    INC_KW_DIGEST = 2,
    INC_KW_ENCRYPTION = 3,
    INC_KW_VERIFY = 4,
    INC_KW_BASEJOB = 5,
    INC_KW_ACCURATE = 6,
    INC_KW_ONEFS = 7,
    INC_KW_RECURSE = 8,
    INC_KW_SPARSE = 9,
    INC_KW_HARDLINK = 10,
    INC_KW_REPLACE = 11,
    INC_KW_READFIFO = 12,
    INC_KW_PORTABLE = 13,
    INC_KW_MTIMEONLY = 14,
    INC_KW_KEEPATIME = 15,
    INC_KW_EXCLUDE = 16,
    INC_KW_ACL = 17,
    INC_KW_IGNORECASE = 18,
    INC_KW_HFSPLUS = 19,
    INC_KW_NOATIME = 20,
    INC_KW_ENHANCEDWILD = 21,
    INC_KW_CHKCHANGES = 22,
    INC_KW_STRIPPATH = 23,
    INC_KW_HONOR_NODUMP = 24,
    INC_KW_XATTR = 25,
};

struct OptionValue {
    const char* name;
    int32_t keyword;
    const char* letters; // what the file daemon gets; '0' stands for the default
};
// Names repeat between options, so a row is found by keyword and name together: "yes" gives "s"
// for sparse but "0" for onefs. Options that take free text have no rows, since option_letters
// builds their letters itself. The row of nulls ends the search and has to stay last.
static constexpr OptionValue FS_options[] = {
    {"md5", INC_KW_DIGEST, "M"},
    {"sha1", INC_KW_DIGEST, "S"},
    {"sha256", INC_KW_DIGEST, "S2"},
    {"sha512", INC_KW_DIGEST, "S3"},
    {"gzip", INC_KW_COMPRESSION, "Z6"},
    {"gzip1", INC_KW_COMPRESSION, "Z1"},
    {"gzip2", INC_KW_COMPRESSION, "Z2"},
    {"gzip3", INC_KW_COMPRESSION, "Z3"},
    {"gzip4", INC_KW_COMPRESSION, "Z4"},
    {"gzip5", INC_KW_COMPRESSION, "Z5"},
    {"gzip6", INC_KW_COMPRESSION, "Z6"},
    {"gzip7", INC_KW_COMPRESSION, "Z7"},
    {"gzip8", INC_KW_COMPRESSION, "Z8"},
    {"gzip9", INC_KW_COMPRESSION, "Z9"},
    {"lzo", INC_KW_COMPRESSION, "Zo"},
    {"blowfish", INC_KW_ENCRYPTION, "B"},
    {"3des", INC_KW_ENCRYPTION, "3"},
    {"yes", INC_KW_ONEFS, "0"},
    {"no", INC_KW_ONEFS, "f"},
    {"yes", INC_KW_RECURSE, "0"},
    {"no", INC_KW_RECURSE, "h"},
    {"yes", INC_KW_SPARSE, "s"},
    {"no", INC_KW_SPARSE, "0"},
    {"yes", INC_KW_HARDLINK, "0"},
    {"no", INC_KW_HARDLINK, "H"},
    {"always", INC_KW_REPLACE, "a"},
    {"ifnewer", INC_KW_REPLACE, "w"},
    {"never", INC_KW_REPLACE, "n"},
    {"yes", INC_KW_READFIFO, "r"},
    {"no", INC_KW_READFIFO, "0"},
    {"yes", INC_KW_PORTABLE, "p"},
    {"no", INC_KW_PORTABLE, "0"},
    {"yes", INC_KW_MTIMEONLY, "m"},
    {"no", INC_KW_MTIMEONLY, "0"},
    {"yes", INC_KW_KEEPATIME, "k"},
    {"no", INC_KW_KEEPATIME, "0"},
    {"yes", INC_KW_EXCLUDE, "e"},
    {"no", INC_KW_EXCLUDE, "0"},
    {"yes", INC_KW_ACL, "A"},
    {"no", INC_KW_ACL, "0"},
    {"yes", INC_KW_IGNORECASE, "i"},
    {"no", INC_KW_IGNORECASE, "0"},
    {"yes", INC_KW_HFSPLUS, "R"},
    {"no", INC_KW_HFSPLUS, "0"},
    {"yes", INC_KW_NOATIME, "K"},
    {"no", INC_KW_NOATIME, "0"},
    {"yes", INC_KW_ENHANCEDWILD, "K"},
    {"no", INC_KW_ENHANCEDWILD, "0"},
    {"yes", INC_KW_CHKCHANGES, "c"},
    {"no", INC_KW_CHKCHANGES, "0"},
    {"yes", INC_KW_HONOR_NODUMP, "N"},
    {"no", INC_KW_HONOR_NODUMP, "0"},
    {"yes", INC_KW_XATTR, "X"},
    {"no", INC_KW_XATTR, "0"},
    {nullptr, 0, nullptr},
};

// The letters of an option's value; empty after an error.
static std::string option_letters(LEX* lexer, int keyword) {
    // These texts have no fixed length, so a colon marks where they end: verify = pins5 becomes
    // "Vpins5:", and the letters of the next option can follow directly.
    switch (keyword) {
    case INC_KW_VERIFY: return "V" + std::string(lexer->str) + ":";
    case INC_KW_ACCURATE: return "C" + std::string(lexer->str) + ":";
    case INC_KW_BASEJOB: return "J" + std::string(lexer->str) + ":";
    case INC_KW_STRIPPATH:
        // A strip path of 2 becomes "P2:", while a word such as "two" is reported and gives no
        // letters.
        if (!is_an_integer(lexer->str)) {
            LEX_ERROR(lexer, "Expected a strip path positive integer, got:%s:", lexer->str);
            return {};
        }
        return "P" + std::string(lexer->str) + ":";
    default: break;
    }
    for (const OptionValue* row = FS_options; row->name; row++) {
        if (row->keyword == keyword && strcasecmp(row->name, lexer->str) == 0) return row->letters;
    }
    LEX_ERROR(lexer, "Expected a FileSet option keyword, got:%s:", lexer->str);
    return {};
}

// The handlers of an Options block get the block, or null in pass 2.

static void store_opts(LEX* lexer, FOPTS* options, int keyword) {
    // The options are saved and put back whole, on the error path too, because LEX_OPT_STRING must
    // hold for this one word and not for the tokens after it.
    int32_t lexer_options = lexer->options;
    lexer->options |= LEX_OPT_STRING; // "gzip9" and "30" are both words
    bool read = lex_get_token(lexer, T_EXPECT_STRING) != T_ERROR;
    std::string letters = read ? option_letters(lexer, keyword) : "";
    lexer->options = lexer_options;
    // A default still gives "0", so no letters at all can only mean an error. Nothing is stored
    // then, and the rest of the line is left unread.
    if (letters.empty()) return;
    DMSG(900, "Catopts=%s option=%s optlen=%d\n", letters.c_str(), lexer->str, static_cast<int>(letters.size()));
    // A comma directly after the value is read and dropped before the end of the value is checked.
    if (lexer->ch == ',') lex_get_token(lexer, T_EXPECT_ANY);
    if (options) {
        // The letters already collected go in front, so the text keeps the order of the lines:
        // with "Z6" stored, signature = MD5 gives "Z6M". The limit is tested on the sum, before
        // opts is touched.
        letters.insert(0, options->opts);
        if (letters.size() > MAX_FOPTS_LETTERS) { // one that is left out would change what is saved
            LEX_ERROR(lexer, "Too many options in one Options block\n");
            return;
        }
        bstrncpy(options->opts, letters.c_str(), sizeof(options->opts));
        DMSG(900, "new pass=%d incexe opts=%s\n", 1, options->opts);
    }
    lex_end_whole_value(lexer);
}

// Reads a pattern or a name of this kind, with the backslashes that belong to it (a LexOption). False after an error, which
// is reported with the format.
static bool read_pattern(LEX* lexer, checked_format<const char*> unexpected, int backslashes) {
    // The bits hold for one token. They are cleared rather than restored, so one that was set
    // before the call is off afterwards; with 0 nothing changes.
    lexer->options |= backslashes;
    const int token = lex_get_token(lexer, T_EXPECT_ANY);
    lexer->options &= ~backslashes;
    // A word is accepted with or without quotes. T_ERROR goes back without a message from here;
    // other tokens are reported with the caller's text.
    switch (token) {
    case T_IDENTIFIER:
    case T_UNQUOTED_STRING:
    case T_QUOTED_STRING: return true;
    case T_ERROR: return false;
    default: LEX_ERROR(lexer, runtime_format(unexpected.text), lexer->str); return false;
    }
}

struct PatternList {
    const char* name;
    alist FOPTS::*list;
};
// Indexed by the code in options_items: 0 for regex, 1 for regexdir, 2 for regexfile. The order of
// these rows and the codes there must change together.
static constexpr PatternList regex_lists[] = {
    {"regex", &FOPTS::regex}, {"regexdir", &FOPTS::regexdir}, {"regexfile", &FOPTS::regexfile}};
// Rows 0 to 2 match the codes of wild, wilddir and wildfile. Row 3 has no keyword of its own;
// store_wild picks it.
static constexpr PatternList wild_lists[] = {{"wild", &FOPTS::wild},
                                             {"wilddir", &FOPTS::wilddir},
                                             {"wildfile", &FOPTS::wildfile},
                                             {"wildbase", &FOPTS::wildbase}};
static constexpr PatternList fstypes = {"fstype", &FOPTS::fstype};
static constexpr PatternList drivetypes = {"drivetype", &FOPTS::drivetype};

// Stores a copy, because lexer->str belongs to the lexer and changes with the tokens that follow.
// The list owns the copy and releases it when free_incexe destroys the list.
static void add_pattern(FOPTS* options, const PatternList& to, const char* text, int debug = 900) {
    alist& list = options->*to.list;
    list.append(bstrdup(text));
    DMSG(debug, "set %s %p size=%d %s\n", to.name, static_cast<void*>(&list), list.size(), text);
}

static void store_regex(LEX* lexer, FOPTS* options, int kind) {
    if (!read_pattern(lexer, "Expected a regex string, got: %s\n", LEX_OPT_PATTERN)) return;
    if (options) {
        // The compile is only a test, so that a bad expression is reported while the configuration
        // is read; what is kept is the text. Pass 2 has no block to fill and doesn't compile it
        // again.
        regex_t compiled;
        if (int error = compile_pattern(&compiled, lexer->str, REG_EXTENDED)) {
            char reason[256];
            regerror(error, &compiled, reason, sizeof(reason));
            LEX_ERROR(lexer, "Regex compile error. ERR=%s\n", reason);
            return;
        }
        regfree(&compiled);
        add_pattern(options, regex_lists[kind], lexer->str);
    }
    lex_end_whole_value(lexer);
}

static void store_wild(LEX* lexer, FOPTS* options, int kind) {
    if (!read_pattern(lexer, "Expected a wild-card string, got: %s\n", LEX_OPT_PATTERN)) return;
    if (options) {
        // A file pattern without a folder is compared with the last part of a name only.
        const bool is_base = kind == 2 && !strpbrk(lexer->str, "/\\");
        add_pattern(options, wild_lists[is_base ? 3 : kind], lexer->str, 9);
    }
    lex_end_whole_value(lexer);
}

static void store_fstype(LEX* lexer, FOPTS* options, int) {
    if (read_pattern(lexer, "Expected an fstype string, got: %s\n", 0)) {
        if (options) add_pattern(options, fstypes, lexer->str);
        lex_end_whole_value(lexer);
    }
}

static void store_drivetype(LEX* lexer, FOPTS* options, int) {
    if (read_pattern(lexer, "Expected an drivetype string, got: %s\n", 0)) {
        if (options) add_pattern(options, drivetypes, lexer->str);
        lex_end_whole_value(lexer);
    }
}

static void store_base(LEX* lexer, FOPTS* options, int) {
    if (lex_get_token(lexer, T_EXPECT_NAME) != T_ERROR) {
        // Each line adds a name, so several base lines add up, unlike plugin, where the last one
        // counts.
        if (options) options->base.append(bstrdup(lexer->str));
        lex_end_whole_value(lexer);
    }
}

static void store_plugin(LEX* lexer, FOPTS* options, int) {
    if (lex_get_token(lexer, T_EXPECT_NAME) != T_ERROR) {
        if (options) {
            // A second plugin line in the same block replaces the first, so the old text is freed
            // before the pointer is overwritten.
            bfree_and_null(options->plugin);
            options->plugin = bstrdup(lexer->str);
        }
        lex_end_whole_value(lexer);
    }
}

// The meaning of code depends on the handler: an OptionKeyword for store_opts, an index into their
// tables for store_regex and store_wild. Handlers that leave the parameter unnamed ignore it.
struct OptionItem {
    const char* name;
    void (*handler)(LEX* lexer, FOPTS* options, int code);
    int32_t code;
};
// A new yes/no option needs a row here and its values in FS_options; without those, store_opts
// would report each value as unknown.
static constexpr OptionItem options_items[] = {
    {"compression", store_opts, INC_KW_COMPRESSION},
    {"signature", store_opts, INC_KW_DIGEST},
    {"basejob", store_opts, INC_KW_BASEJOB},
    {"accurate", store_opts, INC_KW_ACCURATE},
    {"verify", store_opts, INC_KW_VERIFY},
    {"onefs", store_opts, INC_KW_ONEFS},
    {"recurse", store_opts, INC_KW_RECURSE},
    {"sparse", store_opts, INC_KW_SPARSE},
    {"hardlinks", store_opts, INC_KW_HARDLINK},
    {"readfifo", store_opts, INC_KW_READFIFO},
    {"replace", store_opts, INC_KW_REPLACE},
    {"portable", store_opts, INC_KW_PORTABLE},
    {"mtimeonly", store_opts, INC_KW_MTIMEONLY},
    {"keepatime", store_opts, INC_KW_KEEPATIME},
    {"regex", store_regex, 0},
    {"regexdir", store_regex, 1},
    {"regexfile", store_regex, 2},
    {"base", store_base, 0},
    {"wild", store_wild, 0},
    {"wilddir", store_wild, 1},
    {"wildfile", store_wild, 2},
    {"exclude", store_opts, INC_KW_EXCLUDE},
    {"aclsupport", store_opts, INC_KW_ACL},
    {"plugin", store_plugin, 0},
    {"ignorecase", store_opts, INC_KW_IGNORECASE},
    {"fstype", store_fstype, 0},
    {"hfsplussupport", store_opts, INC_KW_HFSPLUS},
    {"noatime", store_opts, INC_KW_NOATIME},
    {"enhancedwild", store_opts, INC_KW_ENHANCEDWILD},
    {"drivetype", store_drivetype, 0},
    {"checkfilechanges", store_opts, INC_KW_CHKCHANGES},
    {"strippath", store_opts, INC_KW_STRIPPATH},
    {"honornodumpflag", store_opts, INC_KW_HONOR_NODUMP},
    {"xattrsupport", store_opts, INC_KW_XATTR},
    {nullptr, nullptr, 0},
};

// --- Blocks ---------------------------------------------------------------------------------------------------------

static alist* lists_of(FOPTS* options) {
    // The lists are walked as an array that starts at regex. A distance of nine lists from the
    // first to the last means ten in all, which is PATTERN_LISTS. A list added between them stops
    // the build until both numbers are raised.
    static_assert(offsetof(FOPTS, drivetype) - offsetof(FOPTS, regex) == 9 * sizeof(alist));
    return &options->regex;
}
static constexpr int PATTERN_LISTS = 10;

static FOPTS* new_options() {
    // bcalloc gives zeroed memory and runs no constructors: opts starts as an empty text and
    // plugin as null, but each list has to be set up with init before it is used.
    auto* options = static_cast<FOPTS*>(bcalloc(1, sizeof(FOPTS)));
    for (int i = 0; i < PATTERN_LISTS; i++) {
        lists_of(options)[i].init(1, true);
    }
    return options;
}

static INCEXE* new_incexe() {
    auto* block = static_cast<INCEXE*>(bcalloc(1, sizeof(INCEXE)));
    block->name_list.init(10, true);
    block->plugin_list.init(10, true);
    return block;
}

// Grows the array by one pointer at a time. brealloc may move the array, so a pointer into it can
// be stale afterwards, while the items stay where they are; to.incexe and current_opts therefore
// remain valid.
template<class T>
static void append(T**& array, int32_t& count, T* item) {
    array = static_cast<T**>(brealloc(array, static_cast<size_t>(count + 1) * sizeof(T*)));
    array[count++] = item;
}

void free_incexe(INCEXE* block) {
    block->name_list.destroy();
    block->plugin_list.destroy();
    // Each Options block is released before the array that points to it. current_opts needs no
    // call of its own, since it points to one of these blocks.
    for (int i = 0; i < block->num_opts; i++) {
        FOPTS* options = block->opts_list[i];
        for (int list = 0; list < PATTERN_LISTS; list++) {
            lists_of(options)[list].destroy();
        }
        bfree_and_null(options->plugin);
        bfree(options);
    }
    bfree_and_null(block->opts_list);
    bfree_and_null(block->excludedircontaining);
    bfree(block);
}

// What the handlers of a block fill; both pointers are null in pass 2.
struct Block {
    // store_line reaches the digest through this, and only once it has found incexe set.
    FILESET* fileset;
    INCEXE* incexe;
    bool exclude;
};

static void options_res(LEX* lexer, const Block& to) {
    if (to.exclude) {
        LEX_ERROR(lexer, "Options section not permitted in Exclude\n");
        return;
    }
    if (!expect_brace(lexer)) return;
    FOPTS* options = nullptr;
    if (to.incexe) {
        // A second Options block doesn't add to the first: each gets its own letters and lists,
        // and they are kept in the order they are written. In pass 2 options stays null and the
        // handlers only read.
        options = to.incexe->current_opts = new_options();
        append(to.incexe->opts_list, to.incexe->num_opts, options);
    }
    while (next_keyword(lexer)) {
        const OptionItem* item = find_row(options_items, &OptionItem::name, lexer->str);
        if (!item) {
            LEX_ERROR(lexer, "Keyword %s not permitted in this resource", lex_shown_text(lexer));
        } else if (expect_equals(lexer)) {
            item->handler(lexer, options, item->code);
        }
    }
}

// Reads a name or a plug-in line and adds it to the list and to the digest.
static void store_line(LEX* lexer, const Block& to, alist INCEXE::*list) {
    const int backslashes = to.exclude ? LEX_OPT_LIST_ITEM | LEX_OPT_PATTERN : LEX_OPT_LIST_ITEM;
    if (!read_pattern(lexer, "Expected a filename, got: %s", backslashes)) return;
    // Without quotes a backslash is refused, so a Windows folder is written as C:/data or put in
    // quotes.
    if (lexer->token != T_QUOTED_STRING && strchr(lexer->str, '\\')) {
        LEX_ERROR(lexer, "Backslash found. Use forward slashes or quote the string.: %s\n", lexer->str);
        return;
    }
    if (to.incexe) {
        // Names enter the digest in the order of the lines, so swapping two File lines gives
        // another result. Option letters, patterns and ExcludeDirContaining aren't added here, so
        // a change in them leaves the digest as it was.
        MD5Update(&to.fileset->md5c, lexer->str, static_cast<uint32_t>(lexer->str_len));
        (to.incexe->*list).append(bstrdup(lexer->str));
        DMSG(900, "Add to %s %s\n", list == &INCEXE::name_list ? "name_list" : "plugin_list", lexer->str);
    }
    lex_end_whole_value(lexer);
}

static void store_fname(LEX* lexer, const Block& to) {
    store_line(lexer, to, &INCEXE::name_list);
}

static void store_plugin_name(LEX* lexer, const Block& to) {
    if (to.exclude) {
        LEX_ERROR(lexer, "Plugin directive not permitted in Exclude\n");
        return;
    }
    store_line(lexer, to, &INCEXE::plugin_list);
}

static void store_excludedir(LEX* lexer, const Block& to) {
    if (to.exclude) {
        LEX_ERROR(lexer, "ExcludeDirContaining directive not permitted in Exclude.\n");
        return;
    }
    if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return;
    if (to.incexe) {
        // A repeated line replaces the earlier name, so a block has at most one.
        bfree_and_null(to.incexe->excludedircontaining);
        to.incexe->excludedircontaining = bstrdup(lexer->str);
    }
    lex_end_whole_value(lexer);
}

// equals is false for a keyword that opens a block of its own; options_res then looks for the
// brace itself.
struct BlockItem {
    const char* name;
    void (*handler)(LEX* lexer, const Block& to);
    bool equals;
};
static constexpr BlockItem newinc_items[] = {
    {"file", store_fname, true},
    {"plugin", store_plugin_name, true},
    {"excludedircontaining", store_excludedir, true},
    {"options", options_res, false},
    {nullptr, nullptr, false},
};

static void begin_digest(FILESET* fileset) {
    // The Include and Exclude blocks of a fileset feed one digest. Starting it again at the second
    // block would lose the names of the first.
    if (!fileset->have_MD5) {
        MD5Init(&fileset->md5c);
        fileset->have_MD5 = true;
    }
}

void store_inc(LEX* lexer, RES_ITEM* item, int index, int pass) {
    auto* fileset = static_cast<FILESET*>(item->value);
    int token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
    if (token != T_BOB) {
        if (token != T_ERROR) LEX_ERROR(lexer, "Old style Include/Exclude not supported\n");
        return;
    }
    // The item's code tells Include (0) from Exclude. incexe stays null unless pass 1 sets it
    // below.
    Block to = {fileset, nullptr, item->code != 0};
    if (pass == 1) {
        begin_digest(fileset);
        fileset->new_include = true;
        to.incexe = new_incexe();
        // The block is appended before its content is read, so the fileset owns it even when a
        // later line fails, and free_fields can release it with the others.
        if (to.exclude) {
            append(fileset->exclude_items, fileset->num_excludes, to.incexe);
            DMSG(900, "num_excludes=%d\n", fileset->num_excludes);
        } else {
            append(fileset->include_items, fileset->num_includes, to.incexe);
            DMSG(900, "num_includes=%d\n", fileset->num_includes);
        }
    }
    while (next_keyword(lexer)) {
        const BlockItem* row = find_row(newinc_items, &BlockItem::name, lexer->str);
        if (!row) {
            LEX_ERROR(lexer, "Keyword %s not permitted in this resource", lex_shown_text(lexer));
        } else if (!row->equals || expect_equals(lexer)) {
            row->handler(lexer, to);
        }
    }
    if (lexer->errors == 0) mark_item_present(index);
}
