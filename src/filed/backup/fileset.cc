// The file set of a job, as the director sends it: one item a line, whose first characters say what it is. The blocks
// built here are what findlib walks. Plug-ins add to them while the job runs, through the same functions.
//
//   I  include block       R RD RF  regular expression     B  base job      G  option plug-in
//   E  exclude block       W WD WF WB  wildcard            X  file system   Z  name of a marker file
//   F  file name           O  option letters               XD drive type    D T  nothing
//   P  plug-in command     N  end of an option or name list
//
// A name that comes with the end of its line is one of a list that the director has read.
#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>

#include "filed/filed.h"
#include "lib/core/list.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/process/child.h"
#include "lib/text/pattern.h"
#include "lib/text/scan.h"

// Turns the director's lines into a tree: the file set holds include and exclude blocks, and these
// hold names, plug-in commands and option blocks. fileset_cmd receives the lines, and add_item
// takes each one apart and hands it to the function for its kind. They share the current block in
// fileset->incexe, its current_opts and fileset->state, which tells whether the next option joins
// the open option block or begins another. Once the state is state_error, further lines are
// received but not used. free_fileset takes the whole tree down.
enum FilesetState : int { state_none = 0, state_options = 1, state_include = 2, state_error = 3 };

// --- Blocks ---------------------------------------------------------------------------------------------------------

findINCEXE* get_incexe(FD_JCR* jcr) {
    // Null as long as there is no file set or no block in it yet, so callers outside of an item
    // have to check.
    return jcr->ff && jcr->ff->fileset ? jcr->ff->fileset->incexe : nullptr;
}

void set_incexe(FD_JCR* jcr, findINCEXE* incexe) {
    jcr->ff->fileset->incexe = incexe;
}

// Makes an empty block and the current one at once: names and options that follow go into it,
// whichever list the caller then puts it in. The memory starts zeroed, so current_opts is null and
// the first option opens an option block.
static findINCEXE* new_block(FD_JCR* jcr) {
    auto* block = static_cast<findINCEXE*>(bcalloc(1, sizeof(findINCEXE)));
    block->opts_list.init(1, true);
    block->name_list.init(64, true);
    block->own_names.init(1, true);
    block->plugin_list.init(1, true);
    set_incexe(jcr, block);
    return block;
}

findINCEXE* new_include(FD_JCR* jcr) {
    findINCEXE* block = new_block(jcr);
    jcr->ff->fileset->include_list.append(block);
    return block;
}

findINCEXE* new_preinclude(FD_JCR* jcr) {
    findINCEXE* block = new_block(jcr);
    // In front of the blocks that are there already, while new_include goes behind them.
    jcr->ff->fileset->include_list.prepend(block);
    return block;
}

findINCEXE* new_exclude(FD_JCR* jcr) {
    findINCEXE* block = new_block(jcr);
    jcr->ff->fileset->exclude_list.append(block);
    return block;
}

static findFOPTS* new_option_block() {
    auto* options = static_cast<findFOPTS*>(bcalloc(1, sizeof(findFOPTS)));
    // A list must be named here and in free_options too, or it would be used without init or never
    // be destroyed.
    for (alist* list :
         {&options->regex, &options->regexdir, &options->regexfile, &options->wild, &options->wilddir,
          &options->wildfile, &options->wildbase, &options->base, &options->fstype, &options->drivetype}) {
        list->init(1, true);
    }
    return options;
}

// A block has no option block at first, whatever the reader was doing in the one before: then one begins here too.
findFOPTS* start_options(FF_PKT* ff) {
    findFILESET* fileset = ff->fileset;
    findINCEXE* block = fileset->incexe;
    // Options that follow each other share one option block. After an 'N' or a name the state is a
    // different one, so the next option begins a new block behind the earlier ones.
    if (fileset->state != state_options || !block->current_opts) {
        fileset->state = state_options;
        block->current_opts = new_option_block();
        block->opts_list.append(block->current_opts);
    }
    return block->current_opts;
}

// Unlike start_options, this begins a new option block in any case and puts it in front of the
// others. Without a block given it takes the current one, and does nothing if there is none.
void new_options(FD_JCR* jcr, findINCEXE* incexe) {
    if (!incexe) incexe = get_incexe(jcr);
    if (!incexe) return;
    incexe->current_opts = new_option_block();
    incexe->opts_list.prepend(incexe->current_opts);
    // With this state, a following start_options adds to the new option block instead of opening
    // another, provided that incexe is the current block.
    jcr->ff->fileset->state = state_options;
}

// --- Freeing --------------------------------------------------------------------------------------------------------

static void free_options(findFOPTS* options) {
    for (alist* list : {&options->regex, &options->regexdir, &options->regexfile}) {
        // Compiled expressions hold memory of their own, which regfree has to release before the
        // list goes.
        for (auto* expression : items_of<regex_t>(list)) regfree(expression);
        list->destroy();
    }
    for (alist* list : {&options->wild, &options->wilddir, &options->wildfile, &options->wildbase, &options->base,
                        &options->fstype, &options->drivetype}) {
        list->destroy();
    }
    bfree_and_null(options->plugin);
}

static void free_blocks(alist& blocks) {
    for (auto* block : items_of<findINCEXE>(blocks)) {
        // From the inside out: the option blocks are reached through opts_list, so they are
        // emptied before the list is destroyed.
        for (auto* options : items_of<findFOPTS>(block->opts_list)) free_options(options);
        block->opts_list.destroy();
        block->name_list.destroy();
        block->own_names.destroy();
        block->plugin_list.destroy();
        bfree_and_null(block->ignoredir);
    }
    blocks.destroy();
}

void free_fileset(FF_PKT* ff) {
    if (!ff || !ff->fileset) return;
    free_blocks(ff->fileset->include_list);
    free_blocks(ff->fileset->exclude_list);
    // The pointer becomes null, so a second call does nothing and fileset_cmd accepts a file set
    // again.
    bfree_and_null(ff->fileset);
}

// --- Names ----------------------------------------------------------------------------------------------------------

void append_file(FD_JCR* jcr, findINCEXE* incexe, const char* name, bool is_file) {
    if (!*name) return; // an empty line of a list
    if (is_file) {
        incexe->name_list.append(bstrdup(name));
    } else if (me->plugin_directory) {
        // Plug-ins hear of the command before it is in the list.
        generate_plugin_event(jcr, bEventPluginCommand, const_cast<char*>(name));
        incexe->plugin_list.append(bstrdup(name));
    } else {
        Jmsg(jcr, M_FATAL, 0, "Plugin Directory not defined. Cannot use plugin: \"%s\"\n", name);
    }
}

// Runs a program, after putting the job's values in place of the codes in its command line, and
// adds each line of its output as a name or plug-in command.
static void append_output(FD_JCR* jcr, const char* command, bool is_file) {
    POOLMEM* program = edit_job_codes(jcr, get_pool_memory(PM_FNAME), command, "", job_code_callback_filed);
    if (BPIPE* bpipe = open_bpipe(program, 0, "r")) {
        OutputLines output(bpipe, [&] { return jcr->is_job_canceled(); });
        for (std::string line; output.next(line);) {
            // This shortens the text in place but not the string's own length, so only c_str shows
            // the new end.
            strip_trailing_junk(line.data());
            // The current block is asked for anew with each line, because append_file may call
            // plug-ins, and these may have made another one current.
            append_file(jcr, get_incexe(jcr), line.c_str(), is_file);
        }
        // The exit status is known only now. Names read up to here stay in the block, but the
        // fatal message tells that the list can't be relied on.
        if (int status = close_bpipe(bpipe); status != 0) {
            berrno be;
            Jmsg(jcr, M_FATAL, 0, "Error running program: %s. stat=%d: ERR=%s\n", program, be.code(status),
                 be.bstrerror(status));
        }
    } else {
        berrno be;
        Jmsg(jcr, M_FATAL, 0, "Cannot run program: %s. ERR=%s\n", program, be.bstrerror());
    }
    free_pool_memory(program);
}

static void append_content(FD_JCR* jcr, const char* path, bool is_file) {
    DMSG(100, "Doing < of '%s' include on client.\n", path);
    FILE* file = fopen(path, "re");
    if (!file) {
        berrno be;
        Jmsg(jcr, M_FATAL, 0, "Cannot open FileSet input file: %s. ERR=%s\n", path, be.bstrerror());
        return;
    }
    // One name a line, of any length: a name that came in pieces would select other files.
    POOLMEM* line = get_pool_memory(PM_FNAME);
    while (bfgets(line, file)) {
        strip_trailing_junk(line);
        append_file(jcr, get_incexe(jcr), line, is_file);
    }
    // bfgets ends the loop at the end of the file and on an error alike. Without this question a
    // list cut short would pass for a complete one.
    if (ferror(file)) {
        berrno be;
        Jmsg(jcr, M_FATAL, 0, "Cannot read FileSet input file: %s. ERR=%s\n", path, be.bstrerror());
    }
    free_pool_memory(line);
    fclose(file);
}

// The first character decides: "</etc/list" reads names from the file /etc/list, "|ls /home" takes
// them from the program's output, and "/etc" is a name itself. What a file or program yields goes
// straight to append_file, so a '<' or '|' in front of such a line has no special meaning.
void add_file_to_fileset(FD_JCR* jcr, const char* fname, bool is_file) {
    switch (*fname) {
    case '<': append_content(jcr, fname + 1, is_file); break;
    case '|': append_output(jcr, fname + 1, is_file); break;
    default: append_file(jcr, get_incexe(jcr), fname, is_file);
    }
}

// --- Patterns -------------------------------------------------------------------------------------------------------

int add_regex_to_fileset(FD_JCR* jcr, const char* item, int type) {
    findFOPTS* options = start_options(jcr->ff);
    alist* list = type == ' '   ? &options->regex
                  : type == 'D' ? &options->regexdir
                  : type == 'F' ? &options->regexfile
                                : nullptr;
    if (!list) return state_error;
    auto* expression = static_cast<regex_t*>(bcalloc(1, sizeof(regex_t)));
    // The flags are taken as they are at this moment: the letter 'i' has to come in an option line
    // before the expression, or it doesn't apply to it.
    int status = compile_pattern(expression, item, REG_EXTENDED | (options->flags & FO_IGNORE_CASE ? REG_ICASE : 0));
    if (status != 0) {
        char text[500];
        // The text has to be made before the expression is freed, since regerror is given it too.
        regerror(status, expression, text, sizeof(text));
        bfree(expression);
        Jmsg(jcr, M_FATAL, 0, "REGEX %s compile error. ERR=%s\n", item, text);
        return state_error;
    }
    list->append(expression);
    return state_options;
}

// Keeps the pattern as text, in the list for its kind. Unlike an expression it isn't compiled, so
// only an unknown kind can fail here.
int add_wild_to_fileset(FD_JCR* jcr, const char* item, int type) {
    findFOPTS* options = start_options(jcr->ff);
    alist* list = nullptr;
    switch (type) {
    case ' ': list = &options->wild; break;
    case 'D': list = &options->wilddir; break;
    case 'F': list = &options->wildfile; break;
    case 'B': list = &options->wildbase; break;
    default: return state_error;
    }
    list->append(bstrdup(item));
    return state_options;
}

// --- Options --------------------------------------------------------------------------------------------------------

// Letters that only switch something on.
static constexpr struct {
    char letter;
    uint32_t flag;
} option_letters[] = {
    {'0', 0},
    {'a', 0},
    {'A', FO_SAVE_ACL},
    {'H', FO_NO_HARDLINKS},
    {'K', FO_OPEN_NOATIME},
    {'M', FO_DIGEST_MD5},
    {'N', FO_OBEY_NODUMP},
    {'R', FO_MAC_FORKS},
    {'W', FO_ENHANCED_WILD},
    {'X', FO_SAVE_XATTR},
    {'c', FO_CHANGE_CHECK},
    {'e', FO_EXCLUDE_MATCH},
    {'f', FO_MULTI_FS},
    {'h', FO_NO_RECURSE},
    {'i', FO_IGNORE_CASE},
    {'k', FO_KEEP_ATIME},
    {'m', FO_MTIME_ONLY},
    {'n', FO_REPLACE_NEVER},
    {'p', FO_PORTABLE_FMT},
    {'r', FO_READ_FIFO},
    {'s', FO_SPARSE_DATA},
    {'w', FO_REPLACE_NEWER},
};

// Copies the text up to the next ':' as far as it fits, and returns the place behind the ':' or the end of the text.
static const char* take_value(const char* text, char* value, size_t size) {
    // With a size of 4, "abcdef:i" leaves "abc" in value, and the place returned is that of the
    // 'i': what doesn't fit is dropped, not read as further letters.
    size_t length = strcspn(text, ":");
    size_t kept = length < size ? length : size - 1;
    memcpy(value, text, kept);
    value[kept] = 0;
    return text + length + (text[length] == ':');
}

// Starts behind the 'Z': "Z6" means GZIP at level 6, "Zo" LZO at level 1. Another character is
// passed over and changes nothing.
static const char* take_compression(const char* p, findFOPTS* options) {
    if (isdigit(static_cast<unsigned char>(*p))) {
        options->flags |= FO_COMPRESS;
        options->Compress_algo = COMPRESS_GZIP;
        options->Compress_level = *p - '0';
    } else if (*p == 'o') {
        options->flags |= FO_COMPRESS;
        options->Compress_algo = COMPRESS_LZO1X;
        options->Compress_level = 1;
    }
    // At the end of the text it stays where it is, so that the caller's loop sees the NUL.
    return p + (*p != 0);
}

static const char* take_flag(const char* p, findFOPTS* options) {
    for (const auto& row : option_letters) {
        if (row.letter == *p) {
            options->flags |= row.flag;
            return p + 1;
        }
    }
    // An unknown letter is reported and skipped, and the letters behind it still count.
    JMSG_HERE(nullptr, M_ERROR, 0, "Unknown include/exclude option: %c\n", *p);
    return p + 1;
}

int add_options_to_fileset(FD_JCR* jcr, const char* item) {
    findFOPTS* options = start_options(jcr->ff);
    // The loop has no step of its own: every branch must return a place further on, or it would
    // never end.
    for (const char* p = item; *p;) {
        switch (*p) {
        // These three keep their own letter in the text.
        case 'C': p = take_value(p, options->AccurateOpts, sizeof(options->AccurateOpts)); break;
        case 'J': p = take_value(p, options->BaseJobOpts, sizeof(options->BaseJobOpts)); break;
        case 'V': p = take_value(p, options->VerifyOpts, sizeof(options->VerifyOpts)); break;
        case 'P': {
            char count[100];
            // "P2:i" gives a strip_path of 2 and goes on with the 'i'. Without the ':' the rest of
            // the text would be taken as the number's.
            p = take_value(p + 1, count, sizeof(count));
            options->strip_path = atoi(count);
            options->flags |= FO_PATH_STRIP;
            break;
        }
        case 'S':
            options->flags |= FO_DIGEST_SHA1; // the only one of its family here
            // A digit from 1 to 3 belongs to the 'S' and is passed over with it. Any other
            // character is read as the next option.
            p += p[1] >= '1' && p[1] <= '3' ? 2 : 1;
            break;
        case 'Z': p = take_compression(p + 1, options); break;
        default: p = take_flag(p, options);
        }
    }
    return state_options;
}

// --- The command ----------------------------------------------------------------------------------------------------

static int add_drive_or_fstype(FD_JCR* jcr, const char* item, int subcode) {
    findFOPTS* options = start_options(jcr->ff);
    if (subcode != ' ' && subcode != 'D') return state_error;
    (subcode == 'D' ? options->drivetype : options->fstype).append(bstrdup(item));
    return state_options;
}

static void add_item(FD_JCR* jcr, char* text, bool is_listed) {
    findFILESET* fileset = jcr->ff->fileset;
    if (fileset->state == state_error) return;
    char* item = text;
    const int code = *item ? *item++ : 0;
    const int subcode = *item && *item != ' ' ? *item++ : ' ';
    if (*item == ' ') item++;

    // A reference, so that what the functions below return becomes the file set's state at once.
    int& state = fileset->state;
    if (code == 'I' || code == 'E') {
        code == 'I' ? new_include(jcr) : new_exclude(jcr);
        // The block exists by now, but an 'I' or 'E' with a subcode makes the whole file set
        // invalid.
        if (subcode != ' ') state = state_error;
        return;
    }
    if (code != 'N' && !fileset->incexe) { // whatever it is, there is no block that it could belong to
        Jmsg(jcr, M_FATAL, 0, "Invalid FileSet command: %s\n", item);
        state = state_error;
        return;
    }
    switch (code) {
    case 'N': state = state_none; break;
    case 'F':
    case 'P':
        add_file_to_fileset(jcr, item, code == 'F');
        // Keeps the names that stand in the file set itself, not those out of a list. An empty
        // item is left out as well, because strchr also finds the NUL that ends "<|".
        if (code == 'F' && !is_listed && !strchr("<|", *item)) fileset->incexe->own_names.append(bstrdup(item));
        state = state_include;
        break;
    case 'R': state = add_regex_to_fileset(jcr, item, subcode); break;
    case 'W': state = add_wild_to_fileset(jcr, item, subcode); break;
    case 'O': state = add_options_to_fileset(jcr, item); break;
    case 'X': state = add_drive_or_fstype(jcr, item, subcode); break;
    // The state isn't assigned here or for the next kinds, as start_options has already set it.
    case 'B': start_options(jcr->ff)->base.append(bstrdup(item)); break;
    case 'D':
    case 'T': start_options(jcr->ff); break;
    case 'G': {
        char*& plugin = start_options(jcr->ff)->plugin;
        // A later 'G' in the same option block replaces the earlier one.
        bfree_and_null(plugin);
        plugin = bstrdup(item);
        break;
    }
    case 'Z':
        bfree_and_null(fileset->incexe->ignoredir);
        fileset->incexe->ignoredir = bstrdup(item);
        state = state_include;
        break;
    default: Jmsg(jcr, M_FATAL, 0, "Invalid FileSet command: %s\n", item); state = state_error;
    }
}

// Receives the whole file set and answers it. False if the job has no FF_PKT or has a file set
// already, if an item was wrong, or if the connection failed.
bool fileset_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    if (!jcr->ff || jcr->ff->fileset) return false;
    auto* fileset = static_cast<findFILESET*>(bcalloc(1, sizeof(findFILESET)));
    fileset->include_list.init(1, true);
    fileset->exclude_list.init(1, true);
    // Attached before the first item, since all functions above reach the file set through the
    // jcr. After a failure it stays there until free_fileset.
    jcr->ff->fileset = fileset;

    // An item works on a text of its own: what it reports may go out over this connection.
    POOLMEM* item = get_pool_memory(PM_FNAME);
    int32_t length;
    while ((length = dir->recv()) >= 0) {
        // Has to be found out before the line is stripped, which takes the newline away.
        const bool is_listed = length > 0 && dir->msg[length - 1] == '\n';
        strip_trailing_junk(dir->msg);
        pm_strcpy(item, dir->msg);
        add_item(jcr, item, is_listed);
    }
    free_pool_memory(item);
    // A negative length ends the loop both at the regular end and when the connection breaks;
    // is_stop tells the two apart.
    if (fileset->state == state_error || dir->is_stop()) return false;
    bool sent = dir->fsend("2000 OK include\n");
    generate_plugin_event(jcr, bEventEndFileSet);
    return sent;
}
