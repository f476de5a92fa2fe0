// One run of the parser for the director: what becomes of each block when it is complete, and of the errors.
#include <cstdarg>
#include <cstring>

#include "director/config/conf.h"
#include "director/config/generation.h"
#include "lib/messages/report.h"
#include "lib/text/rename.h"

// --- Problems -------------------------------------------------------------------------------------------------------

void ConfigProblems::add_unchecked(const char* format, ...) {
    // The message is formatted at once and kept as a copy, so that one parse can gather several
    // problems before report or print shows them.
    POOL_MEM text(PM_MESSAGE);
    va_list arguments;
    va_start(arguments, format);
    vmmsg_unchecked(text.addr(), format, arguments);
    va_end(arguments);
    texts_.emplace_back(text.c_str());
}

// Each text goes through "%s" because it may quote lines of the configuration, where a percent
// sign must not be read as a format. The message type is the one parse_dir_config sets when a
// parse fails.
void ConfigProblems::report() const {
    for (const std::string& text : texts_) {
        EMSG(type, -1, "%s", text.c_str());
    }
}

void ConfigProblems::print() const {
    for (const std::string& text : texts_) {
        PMSG(-1, "%s", text.c_str());
    }
}

// The callback has no parameter for the list it fills, so parse_dir_config puts the list here for
// the length of one parse. Afterwards the pointer is null again, and collect_error must not be
// called.
static thread_local ConfigProblems* problems_of_parse;

static void collect_error(const char*, int, LEX* lexer, const char* format, ...) {
    char message[1000];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(message, sizeof(message), format, arguments);
    va_end(arguments);
    if (lexer->line_no == 0) {
        problems_of_parse->add("Config error: %s\n", message);
        return;
    }
    // Keeps the line of the first problem. The test has to come before add, after which the list
    // is no longer empty.
    if (problems_of_parse->empty()) problems_of_parse->line = lexer->line_no;
    problems_of_parse->add("Config error: %s\n            : line %d, col %d of file %s\n%s\n%s", message,
                           lexer->line_no, lexer->col_no, lexer->fname, lex_shown_line(lexer), lex_hint(lexer).c_str());
}

// --- The scratch record ---------------------------------------------------------------------------------------------

// Moves the scratch record into a new one.
static RES* take_scratch(int type) {
    // The copy is bitwise, so strings and lists that the scratch record points to now belong to
    // the new one.
    auto size = static_cast<size_t>(resource_size(type));
    auto* record = static_cast<RES*>(bmalloc(size));
    memcpy(static_cast<void*>(record), static_cast<void*>(&res_all), size);
    // Clearing the whole scratch area ends its claim on those pointers, and the zero type in its
    // header tells clear_scratch that nothing is left to free.
    memset(static_cast<void*>(&res_all), 0, sizeof(res_all));
    return record;
}

// Frees whatever the handlers have stored there and nobody has taken over.
static void clear_scratch() {
    // The type in the header doubles as the mark that something is stored. The contents move to
    // the heap first, since free_resource gets a record of its own to free.
    if (auto type = static_cast<int>(res_all.hdr.rcode)) free_resource(take_scratch(type), type);
}

// --- Saving ---------------------------------------------------------------------------------------------------------

bool is_given(const RES& header, const RES_ITEM* items, const RES_ITEM& item) {
    // Items are compared by the address they store to, not by name. When two names in the table
    // share one field, giving either of them counts for both.
    for (int i = 0; items[i].name; i++) {
        if (items[i].value == item.value && bit_is_set(i, header.item_present)) return true;
    }
    return false;
}

// An address without a text, above all, is that of this host.
static bool is_empty_text(const RES_ITEM& item) {
    // Just items stored by store_str can be empty texts. For these, value is the address of the
    // char pointer, hence the extra dereference; a null pointer doesn't count as empty.
    const char* text = item.handler == store_str ? *static_cast<char**>(item.value) : nullptr;
    return text && !*text;
}

static bool has_required_items(int type, const RES_ITEM* items) {
    // A JobDefs may leave out anything, as it is merely a source of defaults. For a Job the limit
    // of 1 checks the first row of the table alone.
    if (type == R_JOBDEFS) return true;
    int last = type == R_JOB ? 1 : MAX_RES_ITEMS; // the others of a Job may come from its JobDefs
    for (int i = 0; i < last && items[i].name; i++) {
        if ((items[i].flags & ITEM_FLAG_REQUIRED) && !is_given(res_all.hdr, items, items[i])) {
            CONFIG_ERROR("%s item is required in %s resource, but not found.\n", items[i].name, res_to_str(type));
            return false;
        }
        if ((items[i].flags & ITEM_FLAG_REQUIRED) && is_empty_text(items[i])) {
            CONFIG_ERROR("%s item is required in %s resource, but empty.\n", items[i].name, res_to_str(type));
            return false;
        }
    }
    return true;
}

void insert_resource(int type, RES* record) {
    // Must be asked before the append, which makes the answer false for good. It affects nothing
    // but the debug message.
    const bool is_first = !GetNextRes(type, nullptr);
    append_resource(type, record);
    if (is_first) {
        DMSG(900, "Inserting first %s res: %s index=%d\n", res_to_str(type), record->name, type - r_first);
    } else {
        DMSG(900, "Inserting %s res: %s index=%d pass=%d\n", res_to_str(type), record->name, type - r_first, 1);
    }
}

static void append_scratch(int type) {
    // A duplicate stays in the scratch record and isn't taken over; whatever is still there when
    // the parse ends is freed by clear_scratch.
    if (GetResWithName(type, res_all.hdr.name)) {
        CONFIG_ERROR("Attempt to define second %s resource named \"%s\" is not permitted.\n", res_to_str(type),
                     res_all.hdr.name);
        return;
    }
    // From here on the scratch record is zeroed, so the name has to be read from the new record.
    // The counts are looked up by type and name.
    RES* record = take_scratch(type);
    switch (type) {
    case R_JOB: reinterpret_cast<JOB*>(record)->running = running_counts(type, record->name); break;
    case R_CLIENT: reinterpret_cast<CLIENT*>(record)->running = running_counts(type, record->name); break;
    case R_STORAGE: reinterpret_cast<STORE*>(record)->running = running_counts(type, record->name); break;
    default: break;
    }
    insert_resource(type, record);
}

// Takes a reference or a list over from the scratch record.
template<class T>
static void move_field(T*& to, T*& from) {
    // The source is set to null so that clear_scratch can't free what the record now owns. The old
    // value of the target is overwritten without being freed, so pass 1 must have left nothing
    // there; store_run, for one, builds its list in pass 2.
    to = from;
    from = nullptr;
}

// Serves Jobs and JobDefs alike, which share the JOB structure. A new reference or list in it
// needs a line here, or the value found in pass 2 is lost with the scratch record.
static void complete_job(JOB* job, JOB& found) {
    move_field(job->messages, found.messages);
    move_field(job->schedule, found.schedule);
    move_field(job->client, found.client);
    move_field(job->fileset, found.fileset);
    move_field(job->storage, found.storage);
    move_field(job->base, found.base);
    move_field(job->pool, found.pool);
    move_field(job->nextpool, found.nextpool);
    move_field(job->fullbackuppool, found.fullbackuppool);
    move_field(job->incrementalbackuppool, found.incrementalbackuppool);
    move_field(job->differentialbackuppool, found.differentialbackuppool);
    move_field(job->verifyjob, found.verifyjob);
    move_field(job->jobdefs, found.jobdefs);
    move_field(job->run, found.run);
    move_field(job->runscript, found.runscript);
    // The prefix and suffix texts aren't moved above, so this works on those the record has had
    // since pass 1.
    set_regexwhere(job);
}

static void complete_pool(POOL* pool, POOL& found) { // copy pools aren't kept
    move_field(pool->nextpool, found.nextpool);
    move_field(pool->recyclepool, found.recyclepool);
    move_field(pool->scratchpool, found.scratchpool);
    move_field(pool->storage, found.storage);
    move_field(pool->catalog, found.catalog);
}

// Gives the record of pass 1 what the second pass has found.
static void complete_record(int type) {
    // The block is read again in pass 2, and its name leads back to the record that pass 1
    // appended.
    RES* record = GetResWithName(type, res_all.hdr.name);
    if (!record) {
        CONFIG_ERROR("Cannot find %s resource %s\n", res_to_str(type), res_all.hdr.name);
        return;
    }
    switch (type) {
    case R_DIRECTOR: {
        auto* resource = reinterpret_cast<DIRECTOR*>(record);
        move_field(resource->messages, res_all.res_dir.messages);
        move_field(resource->tlsallowedcn, res_all.res_dir.tlsallowedcn);
        break;
    }
    case R_CLIENT: {
        auto* resource = reinterpret_cast<CLIENT*>(record);
        move_field(resource->catalog, res_all.res_client.catalog);
        move_field(resource->tlsallowedcn, res_all.res_client.tlsallowedcn);
        break;
    }
    case R_STORAGE: move_field(reinterpret_cast<STORE*>(record)->device, res_all.res_store.device); break;
    case R_SCHEDULE: move_field(reinterpret_cast<SCHEDULE*>(record)->run, res_all.res_sch.run); break;
    case R_COUNTER: {
        auto* resource = reinterpret_cast<COUNTER*>(record);
        move_field(resource->catalog, res_all.res_counter.catalog);
        move_field(resource->wrapcounter, res_all.res_counter.wrapcounter);
        break;
    }
    case R_CONSOLE: move_field(reinterpret_cast<CONSOLE*>(record)->tlsallowedcn, res_all.res_con.tlsallowedcn); break;
    case R_POOL: complete_pool(reinterpret_cast<POOL*>(record), res_all.res_pool); break;
    case R_JOB:
    case R_JOBDEFS: complete_job(reinterpret_cast<JOB*>(record), res_all.res_job); break;
    default: break;
    }
}

// Two passes let a block refer to one that stands further down. Pass 1 checks and appends the
// records; in pass 2 all names are known, and the references are added to the same records.
void save_resource(int32_t type, RES_ITEM* items, int32_t pass) {
    if (type < r_first || type > r_last || type == R_DEVICE) {
        CONFIG_ERROR("Unknown resource type %d in save_resource.\n", type);
        return;
    }
    if (pass == 1) {
        if (has_required_items(type, items)) append_scratch(type);
    } else {
        complete_record(type);
        // Frees what complete_record didn't move, also when it found no record to complete.
        clear_scratch();
    }
}

// A regexwhere that is already set wins over the prefixes and the suffix, so calling this again
// changes nothing.
void set_regexwhere(JOB* job) {
    if (!job->regexwhere && (job->stripprefix || job->addprefix || job->addsuffix)) {
        int size = bregexp_get_build_where_size(job->stripprefix, job->addprefix, job->addsuffix);
        job->regexwhere = static_cast<char*>(bmalloc(static_cast<size_t>(size)));
        bregexp_build_where(job->regexwhere, size, job->stripprefix, job->addprefix, job->addsuffix);
    }
    // Whether given or built, the expression replaces where; a job doesn't keep both.
    if (job->regexwhere) bfree_and_null(job->where);
}

bool parse_dir_config(CONFIG* parser, const char* file, ConfigProblems& problems) {
    // Must be set before the parser can report its first error, and stays until the scratch record
    // is cleared.
    problems_of_parse = &problems;
    parser->init(file, collect_error, M_ERROR, &res_all, res_all_size, r_first, r_last, resources, lists_in_use());
    bool good = parser->parse_config() != 0;
    if (!good) problems.type = M_ERROR;
    // A parse that stops inside a block leaves it half read in the scratch record, where the next
    // run would find it.
    clear_scratch();
    problems_of_parse = nullptr;
    return good;
}
