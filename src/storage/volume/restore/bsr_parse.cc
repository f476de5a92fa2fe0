// The bootstrap file, read into a chain of BSR: lines of "Keyword = value, value", where each "Volume" begins a new
// entry once the current one has a volume. It comes over the network, so it is read without includes, and whatever is
// wrong with it fails this job and nothing else. What the entries mean is bsr_match.cc.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "lib/core/system.h"
#include "lib/job/attr.h"
#include "lib/text/bounded_pattern.h"
#include "lib/text/lex.h"
#include "storage/storage.h"
#include "storage/volume/restore/bootstrap.h"

// --- Entries and items ----------------------------------------------------------------------------------------------

BSR* new_bsr() {
    // The zeroed memory is the valid start state: null heads are empty lists, and a count of 0
    // stands for none given. append() also relies on zeroed items, as it finds the end of a list
    // by its null `next`.
    return static_cast<BSR*>(bcalloc(1, sizeof(BSR)));
}

// Takes the head by reference and moves it along, so the list is empty and not dangling when the
// loop ends. An empty list passes straight through.
template<class T>
static void free_bsr_item(T*& first) {
    while (T* item = first) {
        first = item->next;
        bfree(item);
    }
}

static void free_entry(BSR* bsr) {
    free_bsr_item(bsr->volume);
    free_bsr_item(bsr->volfile);
    free_bsr_item(bsr->volblock);
    free_bsr_item(bsr->voladdr);
    free_bsr_item(bsr->sesstime);
    free_bsr_item(bsr->sessid);
    free_bsr_item(bsr->JobId);
    free_bsr_item(bsr->job);
    free_bsr_item(bsr->client);
    free_bsr_item(bsr->FileIndex);
    free_bsr_item(bsr->JobType);
    free_bsr_item(bsr->JobLevel);
    free_bsr_item(bsr->stream);
    // Made with `new` in store_fileregex, so it needs `delete`, while the entry and its list items
    // come from bcalloc and go back with bfree.
    delete bsr->fileregex_re;
    bfree_and_null(bsr->fileregex);
    if (bsr->attr) free_attr(bsr->attr);
    free_bsr_search(bsr);
    bfree(bsr);
}

void free_bsr(BSR* bsr) {
    while (bsr) {
        // Fetched first, because free_entry releases the memory that holds the link.
        BSR* next = bsr->next;
        free_entry(bsr);
        bsr = next;
    }
}

// Takes one entry out of its chain and frees it. If it's the first one, the chain afterwards
// begins at its successor; nothing is returned, so a caller that holds the head has to pick up
// `next` before the call.
void remove_bsr(BSR* bsr) {
    // The search data hangs on the root, so it's dropped there before the links change, whichever
    // entry is leaving.
    if (bsr->root) free_bsr_search(bsr->root);
    if (bsr->prev) bsr->prev->next = bsr->next;
    if (bsr->next) bsr->next->prev = bsr->prev;
    // State of the whole chain is kept in its first entry and must move on with that role. Of A,
    // B, C without A, B takes over the flags, and both B and C get B as their root; otherwise they
    // would go on pointing to freed memory.
    if (bsr->root == bsr && bsr->next) {
        BSR* root = bsr->next;
        root->reposition = bsr->reposition;
        root->next_volume_needed = bsr->next_volume_needed;
        root->use_fast_rejection = bsr->use_fast_rejection;
        root->use_positioning = bsr->use_positioning;
        for (BSR* entry = root; entry; entry = entry->next) entry->root = root;
    }
    free_entry(bsr);
}

// --- Statements -----------------------------------------------------------------------------------------------------

namespace {

// What one statement leaves for the next. `bsr` moves on to the newest entry as volumes come in,
// so the head of the chain has to be kept elsewhere, as parse_bsr does.
struct Parser {
    LEX* lexer;
    BSR* bsr;        // the entry being filled
    void* last_list; // where the last item went, and the item: long lists come line by line
    void* last_item;

    // Adds a zeroed item at the end, so that lists keep the order of the file. The heads are
    // fields of the entries, so their address tells both entry and keyword apart: a new entry
    // never matches the remembered list, and a match also proves that the cast of `last_item` has
    // the right type.
    template<class T>
    T* append(T*& list) {
        T* item = static_cast<T*>(bcalloc(1, sizeof(T)));
        T** end = &list;
        // With thousands of values for one keyword in a row, each takes one step instead of a walk
        // from the head. After another list came between, the walk starts at the head again.
        if (last_list == &list) end = &static_cast<T*>(last_item)->next;
        while (*end) end = &(*end)->next;
        *end = item;
        last_list = &list;
        last_item = item;
        return item;
    }

    // Reads the values of a list and calls `take` for each. The token behind the last one is the end of the line.
    template<class F>
    void read_list(int expectation, F take) {
        do {
            // An earlier error stops the list too, so `take` sees just values that were read
            // properly. "1-3,7" calls it twice.
            if (lex_get_token(lexer, expectation) == T_ERROR || lexer->errors != 0) return;
            take();
        } while (lex_get_token(lexer, T_EXPECT_ANY) == T_COMMA);
    }
    bool read(int expectation) { return lex_get_token(lexer, expectation) != T_ERROR && lexer->errors == 0; }
};

// Limits instead of wrapping: 4294967295 becomes 2147483647, where a plain cast would give -1, and
// negative indexes are those of labels.
int32_t as_file_index(uint32_t number) {
    return static_cast<int32_t>(std::min<uint32_t>(number, INT32_MAX));
}

void store_client(Parser& parser) {
    parser.read_list(T_EXPECT_NAME,
                     [&] { bstrncpy(parser.append(parser.bsr->client)->ClientName, parser.lexer->str); });
}

void store_count(Parser& parser) {
    if (!parser.read(T_EXPECT_PINT32)) return;
    parser.bsr->count = parser.lexer->pint32_val;
    // Drops the rest of the line, which the statement loop would otherwise take for the next
    // keyword.
    scan_to_eol(parser.lexer);
}

// Has to come behind the Volume line of its entry, since it's written into the volumes that are
// already there. After "A|B" both get the same device.
void store_device(Parser& parser) {
    if (!parser.read(T_EXPECT_STRING)) return;
    if (!parser.bsr->volume) EMSG(M_ERROR, 0, "Device \"%s\" in bsr at inappropriate place.\n", parser.lexer->str);
    for (BSR_VOLUME* volume = parser.bsr->volume; volume; volume = volume->next) {
        bstrncpy(volume->Device, parser.lexer->str);
    }
}

void store_findex(Parser& parser) {
    parser.read_list(T_EXPECT_PINT32_RANGE, [&] {
        BSR_FINDEX* item = parser.append(parser.bsr->FileIndex);
        item->findex = as_file_index(parser.lexer->pint32_val);
        item->findex2 = as_file_index(parser.lexer->pint32_val2);
    });
}

void store_fileregex(Parser& parser) {
    if (!parser.read(T_EXPECT_STRING)) return;
    BSR* bsr = parser.bsr;
    // One expression per entry: a second statement replaces the first, whose pattern and text are
    // released here.
    delete bsr->fileregex_re;
    bfree_and_null(bsr->fileregex);
    // Copied, because the next token overwrites the lexer's buffer.
    bsr->fileregex = bstrdup(parser.lexer->str);
    bsr->fileregex_re = new BoundedPattern;
    const std::string error = bsr->fileregex_re->compile(bsr->fileregex);
    if (error.empty()) return;
    EMSG(M_ERROR, 0, "REGEX '%s' compile error. ERR=%s\n", bsr->fileregex, error.c_str());
    // The message alone doesn't stop the parser. The counted error ends the loop in parse_bsr,
    // which then frees the whole chain, this pattern included.
    lex_count_error(parser.lexer);
}

void store_jobid(Parser& parser) {
    parser.read_list(T_EXPECT_PINT32_RANGE, [&] {
        BSR_JOBID* item = parser.append(parser.bsr->JobId);
        item->JobId = parser.lexer->pint32_val;
        item->JobId2 = parser.lexer->pint32_val2;
    });
}

void store_job(Parser& parser) {
    parser.read_list(T_EXPECT_NAME, [&] { bstrncpy(parser.append(parser.bsr->job)->Job, parser.lexer->str); });
}

// These two leave their value unread, which then is no keyword and fails the parse: nothing may seem restricted that
// isn't.
void refuse_joblevel(Parser&) {
    PMSG(-1, "JobLevel not yet implemented\n");
}
void refuse_jobtype(Parser&) {
    PMSG(-1, "JobType not yet implemented\n");
}

// Bound to the same order as Device: it fills the volumes that the entry has by now.
void store_mediatype(Parser& parser) {
    if (!parser.read(T_EXPECT_STRING)) return;
    if (!parser.bsr->volume) EMSG(M_ERROR, 0, "MediaType %s in bsr at inappropriate place.\n", parser.lexer->str);
    for (BSR_VOLUME* volume = parser.bsr->volume; volume; volume = volume->next) {
        bstrncpy(volume->MediaType, parser.lexer->str);
    }
}

void store_slot(Parser& parser) {
    if (!parser.read(T_EXPECT_PINT32)) return;
    if (!parser.bsr->volume) {
        EMSG(M_ERROR, 0, "Slot %d in bsr at inappropriate place.\n", parser.lexer->pint32_val);
        return;
    }
    // Goes to the first volume of the entry; in "A|B" the slot of B stays 0.
    parser.bsr->volume->Slot = static_cast<int32_t>(parser.lexer->pint32_val);
    scan_to_eol(parser.lexer);
}

void store_stream(Parser& parser) {
    // Read as signed, unlike the other numbers here, so a negative stream is accepted.
    parser.read_list(T_EXPECT_INT32, [&] { parser.append(parser.bsr->stream)->stream = parser.lexer->int32_val; });
}

// Gives an entry a position by itself, where VolFile and VolBlock do so only as a pair; see
// is_positioning_ok.
void store_voladdr(Parser& parser) {
    parser.read_list(T_EXPECT_PINT64_RANGE, [&] {
        BSR_VOLADDR* item = parser.append(parser.bsr->voladdr);
        item->saddr = parser.lexer->pint64_val;
        item->eaddr = parser.lexer->pint64_val2;
    });
}

void store_volblock(Parser& parser) {
    parser.read_list(T_EXPECT_PINT32_RANGE, [&] {
        BSR_VOLBLOCK* item = parser.append(parser.bsr->volblock);
        item->sblock = parser.lexer->pint32_val;
        item->eblock = parser.lexer->pint32_val2;
    });
}

void store_volfile(Parser& parser) {
    parser.read_list(T_EXPECT_PINT32_RANGE, [&] {
        BSR_VOLFILE* item = parser.append(parser.bsr->volfile);
        item->sfile = parser.lexer->pint32_val;
        item->efile = parser.lexer->pint32_val2;
    });
}

void store_sessid(Parser& parser) {
    parser.read_list(T_EXPECT_PINT32_RANGE, [&] {
        BSR_SESSID* item = parser.append(parser.bsr->sessid);
        item->sessid = parser.lexer->pint32_val;
        item->sessid2 = parser.lexer->pint32_val2;
    });
}

// Single values, not ranges. Together with the session id they name a session, which is why
// is_fast_rejection_ok asks for both.
void store_sesstime(Parser& parser) {
    parser.read_list(T_EXPECT_PINT32,
                     [&] { parser.append(parser.bsr->sesstime)->sesstime = parser.lexer->pint32_val; });
}

// "A|B" are two volumes of one entry.
void store_volume(Parser& parser) {
    if (!parser.read(T_EXPECT_STRING)) return;
    // The first Volume goes into the entry that parse_bsr made, along with whatever stood before
    // it. Each later one opens a new entry, and the statements behind it fill that one.
    if (parser.bsr->volume) {
        BSR* bsr = new_bsr();
        // `root` stays null here; parse_bsr sets it once the chain is complete.
        bsr->prev = parser.bsr;
        parser.bsr->next = bsr;
        parser.bsr = bsr;
    }
    // Cuts the lexer's buffer in place. "A|B" becomes "A" and "B", and behind B there is no bar,
    // so `name` turns null and ends the loop. An empty name ends it as well: "A|" gives just A.
    for (char* name = parser.lexer->str; name && *name && *name != '|';) {
        char* bar = strchr(name, '|');
        if (bar) *bar++ = 0;
        bstrncpy(parser.append(parser.bsr->volume)->VolumeName, name);
        name = bar;
    }
}

void ignore_line(Parser& parser) {
    scan_to_eol(parser.lexer);
}
// Consumes exactly one value, unlike ignore_line, which drops all that is left of the line.
void ignore_string(Parser& parser) {
    parser.read(T_EXPECT_STRING);
}

// Names are compared whole and without regard to case, so the order of rows doesn't matter and
// "job" can't catch "jobid".
constexpr struct {
    const char* name;
    void (*store)(Parser& parser);
} keywords[] = {
    {"client", store_client},       {"count", store_count},
    {"device", store_device},       {"exclude", ignore_line},
    {"fileindex", store_findex},    {"fileregex", store_fileregex},
    {"include", ignore_line},       {"job", store_job},
    {"jobid", store_jobid},         {"joblevel", refuse_joblevel},
    {"jobtype", refuse_jobtype},    {"mediatype", store_mediatype},
    {"slot", store_slot},           {"storage", ignore_string},
    {"stream", store_stream},       {"voladdr", store_voladdr},
    {"volblock", store_volblock},   {"volfile", store_volfile},
    {"volsessionid", store_sessid}, {"volsessiontime", store_sesstime},
    {"volume", store_volume},
};

// --- The file -------------------------------------------------------------------------------------------------------

void s_err(const char*, int, LEX* lexer, const char* format, ...) {
    // A longer message is cut to fit, terminating zero included.
    char message[500];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(message, sizeof(message), format, arguments);
    va_end(arguments);
    // Reporting doesn't break off the parse: control goes back to the lexer and its caller, and so
    // the readers above check for errors after each token.
    Jmsg(static_cast<SD_JCR*>(lexer->caller_ctx), M_FATAL, 0,
         "Bootstrap file error: %s\n            : Line %d, col %d of file %s\n%s\n", message, lexer->line_no,
         lexer->col_no, lexer->fname, lexer->line);
}

// Expects the keyword as the lexer's current token. It must be looked up before the equals sign is
// read, since that replaces `lexer->str`.
void parse_statement(Parser& parser) {
    LEX* lexer = parser.lexer;
    auto keyword = std::find_if(std::begin(keywords), std::end(keywords),
                                [&](const auto& row) { return strcasecmp(row.name, lexer->str) == 0; });
    if (keyword == std::end(keywords)) {
        LEX_ERROR(lexer, "Keyword %s not found", lexer->str);
    } else if (lex_get_token(lexer, T_EXPECT_ANY) != T_EQUALS) {
        LEX_ERROR(lexer, "expected an equals, got: %s", lexer->str);
    } else {
        keyword->store(parser);
    }
}

} // namespace

// Returns a chain that the caller frees with free_bsr, or null after a fatal message. A file
// without statements isn't an error: it gives one entry without any restriction.
BSR* parse_bsr(SD_JCR* jcr, const char* fname) {
    LEX* lexer = lex_open_file(nullptr, fname, s_err);
    if (!lexer) {
        berrno be;
        Jmsg(jcr, M_FATAL, 0, "Cannot open bootstrap file %s: %s\n", fname, be.bstrerror());
        return nullptr;
    }
    // Needed before the first token, because s_err reports to the job through it.
    lexer->caller_ctx = jcr;
    lexer->options |= LEX_OPT_NO_INCLUDE;

    BSR* root = new_bsr();
    Parser parser{lexer, root, nullptr, nullptr};
    while (lexer->errors == 0) {
        int token = lex_get_token(lexer, T_EXPECT_SKIP_EOL);
        if (token == T_EOF || token == T_ERROR) break;
        parse_statement(parser);
    }
    // Kept in a variable, as the lexer is gone after the next line.
    bool ok = lexer->errors == 0;
    lex_close_all(lexer);
    if (!ok) {
        free_bsr(root);
        return nullptr;
    }
    // These look at all entries, so they wait for the end of the file. The results are stored in
    // the root alone.
    root->use_fast_rejection = is_fast_rejection_ok(root);
    root->use_positioning = is_positioning_ok(root);
    for (BSR* bsr = root; bsr; bsr = bsr->next) bsr->root = root;
    return root;
}

// One entry without a position spoils it for the chain: its records could lie anywhere, and a jump
// to those of another might pass over them. VolFile without VolBlock isn't enough.
bool is_positioning_ok(const BSR* bsr) {
    for (; bsr; bsr = bsr->next) {
        if (!bsr->voladdr && !(bsr->volfile && bsr->volblock)) return false;
    }
    return true;
}

// Holds if each entry names its sessions by both time and id. An entry with just a VolSessionId
// makes it false for all.
bool is_fast_rejection_ok(const BSR* bsr) {
    for (; bsr; bsr = bsr->next) {
        if (!bsr->sesstime || !bsr->sessid) return false;
    }
    return true;
}

// --- Dump -----------------------------------------------------------------------------------------------------------

static void dump_range(const char* name, uint32_t from, uint32_t to) {
    // 7 to 7 prints as "7", 7 to 9 as "7-9".
    from == to ? PMSG(-1, "%s: %u\n", name, from) : PMSG(-1, "%s: %u-%u\n", name, from, to);
}

// Stream, file regex, JobType and JobLevel aren't printed, so an entry may be more restricted than
// its dump shows.
static void dump_entry(const BSR* bsr) {
    PMSG(-1, "Next        : 0x%llx\n", uint64{reinterpret_cast<uintptr_t>(bsr->next)});
    PMSG(-1, "Root bsr    : 0x%llx\n", uint64{reinterpret_cast<uintptr_t>(bsr->root)});
    for (const BSR_VOLUME* item = bsr->volume; item; item = item->next) {
        PMSG(-1, "VolumeName  : %s\n  MediaType : %s\n  Device    : %s\n  Slot      : %d\n", item->VolumeName,
             item->MediaType, item->Device, item->Slot);
    }
    for (const BSR_SESSID* item = bsr->sessid; item; item = item->next) {
        dump_range("SessId      ", item->sessid, item->sessid2);
    }
    for (const BSR_SESSTIME* item = bsr->sesstime; item; item = item->next) {
        PMSG(-1, "SessTime    : %u\n", item->sesstime);
    }
    for (const BSR_VOLFILE* item = bsr->volfile; item; item = item->next) {
        PMSG(-1, "VolFile     : %u-%u\n", item->sfile, item->efile);
    }
    for (const BSR_VOLBLOCK* item = bsr->volblock; item; item = item->next) {
        PMSG(-1, "VolBlock    : %u-%u\n", item->sblock, item->eblock);
    }
    for (const BSR_VOLADDR* item = bsr->voladdr; item; item = item->next) {
        PMSG(-1, "VolAddr    : %llu-%llu\n", item->saddr, item->eaddr);
    }
    for (const BSR_CLIENT* item = bsr->client; item; item = item->next) {
        PMSG(-1, "Client      : %s\n", item->ClientName);
    }
    for (const BSR_JOBID* item = bsr->JobId; item; item = item->next) {
        dump_range("JobId       ", item->JobId, item->JobId2);
    }
    for (const BSR_JOB* item = bsr->job; item; item = item->next) PMSG(-1, "Job          : %s\n", item->Job);
    for (const BSR_FINDEX* item = bsr->FileIndex; item; item = item->next) {
        // Parsed indexes were limited by as_file_index and aren't negative, so the cast keeps
        // their value.
        dump_range("FileIndex   ", static_cast<uint32_t>(item->findex), static_cast<uint32_t>(item->findex2));
    }
    if (bsr->count != 0) PMSG(-1, "count       : %u\nfound       : %u\n", bsr->count, bsr->found);
    // parse_bsr sets both flags in the root, so the entries behind it show 0 here.
    PMSG(-1, "done        : %s\npositioning : %d\nfast_reject : %d\n", bsr->done ? "yes" : "no", bsr->use_positioning,
         bsr->use_fast_rejection);
}

void dump_bsr(BSR* bsr, bool recurse) {
    if (!bsr) {
        PMSG(-1, "BSR is NULL\n");
        return;
    }
    dump_entry(bsr);
    // `recurse` is tested first: without it the loop never runs, and one entry is all that's
    // printed.
    while (recurse && (bsr = bsr->next)) {
        PMSG(-1, "\n");
        dump_entry(bsr);
    }
}
