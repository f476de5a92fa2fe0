// The file set: its blocks in order, the options that let a file in, and the rule by which one counts as changed. The
// walk down each name is in find_one.cc.
#include "findlib/find.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <vector>

#include <sys/stat.h>
#include <unistd.h>

#include "findlib/match.h"
#include "findlib/system_name.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/match.h"

// Keeps the settings of a backup's file set in one FF_PKT and decides by them about single files.
// After init_find_files and the setters, find_files goes through the include blocks, loads a
// block's settings into the packet before each name or plug-in command, and hands that on.
// accept_file and check_changes answer for the file that the packet describes at the moment, by
// its fname and statp. The settings are shared state: accept_file overwrites them with those that
// fit the file, and fileset->incexe tells it which block is current.
int path_max = 0;
int name_max = 0;

static constexpr const char* default_verify_options = "V";
static constexpr const char* default_accurate_options = "Cmcs";

// --- The packet -----------------------------------------------------------------------------------------------------

static bool read_limits() {
    // pathconf gives -1 where there is no limit, so max also covers that case. One byte is added
    // for the closing zero: 4096 becomes 4097, and a name limit of 255 becomes 2049.
    path_max = static_cast<int>(std::max(pathconf(".", _PC_PATH_MAX), 2048L)) + 1;
    name_max = static_cast<int>(std::max(pathconf(".", _PC_NAME_MAX), 2048L)) + 1;
    return true;
}

FF_PKT* init_find_files() {
    // A static local is initialized once, even if several threads make their first packet
    // together.
    static const bool limits_known = read_limits();
    (void)limits_known;
    auto* ff = static_cast<FF_PKT*>(bcalloc(1, sizeof(FF_PKT)));
    ff->sys_fname = get_pool_memory(PM_FNAME);
    binit(&ff->bfd);
    binit(&ff->rsrc_bfd);
    // Zero would be a valid descriptor, so "none" has to be set explicitly.
    ff->opened_file = -1;
    DMSG(450, "init_find_files ff=%p\n", ff);
    return ff;
}

int term_find_files(FF_PKT* ff) {
    if (!ff) return 0;
    for (POOLMEM** buffer : {&ff->sys_fname, &ff->fname_save, &ff->link_save, &ff->ignoredir_fname}) {
        free_and_null_pool_memory(*buffer);
    }
    term_include_exclude_files(ff);
    // Counted before the table is deleted, since the number of its entries is the return value.
    // The packet is freed as plain memory, without a destructor, so what it points to must go
    // first.
    const int links = ff->linkhash ? static_cast<int>(ff->linkhash->size()) : 0;
    delete ff->linkhash;
    bfree(ff);
    return links;
}

void set_find_options(FF_PKT* ff, int incremental, utime_t save_time) {
    ff->incremental = incremental != 0;
    ff->save_time = save_time;
}

// A function that is set here replaces the whole rule in check_changes, including the test for
// `incremental`.
void set_find_changed_function(FF_PKT* ff, check_changes_t* check_fct) {
    ff->check_fct = check_fct;
}

// --- The blocks of a file set ---------------------------------------------------------------------------------------

template<size_t SIZE>
static void copy_letters(char (&letters)[SIZE], const char* text) {
    // Text that is too long is cut, and the result ends in a zero in any case: an array of 4 keeps
    // "Cmc" of "Cmcs".
    size_t length = strnlen(text, SIZE - 1);
    memcpy(letters, text, length);
    letters[length] = 0;
}

static bool has_patterns(const findFOPTS& options) {
    return !options.wild.empty() || !options.wilddir.empty() || !options.wildfile.empty() ||
           !options.wildbase.empty() || !options.regex.empty() || !options.regexdir.empty() ||
           !options.regexfile.empty();
}

static bool is_excluding(const findFOPTS& options) {
    return options.flags & FO_EXCLUDE_MATCH;
}

// Options that exclude and name no pattern, but do name file system or drive types, are aimed at
// those types. accept_file must not read them as "exclude every file".
bool excludes_disks(const findFOPTS& options) {
    return is_excluding(options) && !has_patterns(options) && !(options.fstype.empty() && options.drivetype.empty());
}

// The packet points into the options and owns nothing of them, so the file set must outlive its
// use. Null stands for options whose types are excluded rather than allowed.
static void take_disk_types(FF_PKT* ff, findFOPTS* options) {
    const bool allows = !excludes_disks(*options);
    ff->fstypes = allows ? &options->fstype : nullptr;
    ff->drivetypes = allows ? &options->drivetype : nullptr;
}

static void take_settings(FF_PKT* ff, findFOPTS* options) {
    ff->flags = options->flags;
    ff->Compress_algo = options->Compress_algo;
    ff->Compress_level = options->Compress_level;
    ff->strip_path = options->strip_path;
    take_disk_types(ff, options);
}

// For a file that no pattern names: those of the last block for all files, else of the last one that lets files in.
static void take_general_settings(FF_PKT* ff, const findINCEXE& block) {
    // Excluding options rank lowest, then those with patterns, then those for all files. Because
    // of >= the last of equal rank wins: ranks 2, 1, 2, 0 give the third, and 1, 0, 1 the third as
    // well.
    auto rank = [](const findFOPTS& options) { return is_excluding(options) ? 0 : has_patterns(options) ? 1 : 2; };
    findFOPTS* general = nullptr;
    for (findFOPTS* options : items_of<findFOPTS>(block.opts_list)) {
        if (!general || rank(*options) >= rank(*general)) general = options;
    }
    // Null only if the block has no options at all; the packet then keeps what it had.
    if (general) take_settings(ff, general);
}

// Starts from defaults, so that nothing remains of the file before. No file is known yet, so this
// is a provisional mixture of all options in the block, which accept_file narrows down later.
void take_block_settings(FF_PKT* ff, findINCEXE* block) {
    ff->flags = 0;
    ff->Compress_algo = 0;
    ff->Compress_level = 0;
    ff->strip_path = 0;
    ff->fstypes = ff->drivetypes = nullptr;
    ff->plugin = nullptr;
    ff->opt_plugin = false;
    copy_letters(ff->VerifyOpts, default_verify_options);
    copy_letters(ff->AccurateOpts, default_accurate_options);
    copy_letters(ff->BaseJobOpts, DEFAULT_BASE_JOB_OPTIONS);
    take_general_settings(ff, *block);
    for (findFOPTS* options : items_of<findFOPTS>(block->opts_list)) {
        // Flags add up over all options, whereas for disk types and plug-in the last one that sets
        // them counts.
        ff->flags |= options->flags;
        take_disk_types(ff, options);
        if (options->plugin) {
            ff->plugin = options->plugin;
            ff->opt_plugin = true;
        }
        append_letters(ff->VerifyOpts, options->VerifyOpts);
        // These letters replace the default or those of earlier options, and empty ones leave them
        // alone. The verify letters above are appended instead.
        if (*options->AccurateOpts) copy_letters(ff->AccurateOpts, options->AccurateOpts);
        if (*options->BaseJobOpts) copy_letters(ff->BaseJobOpts, options->BaseJobOpts);
    }
}

// Patterns for whole names. Lists may have comments.
static void report_useless(JCR* jcr, const alist& patterns) {
    for (const char* pattern : items_of<char>(patterns)) {
        if (strchr("/*?[\\#", *pattern)) continue;
        Jmsg(jcr, M_WARNING, 0, "No file fits \"%s\" in the FileSet: names begin with a slash.\n", pattern);
    }
}

static void report_useless_patterns(JCR* jcr, const findFILESET* fileset) {
    // In an exclude block the names are patterns themselves; in an include block only the options
    // have any. wildfile and wildbase aren't checked, since they are also compared with the last
    // part of a name, which has no slash.
    for (const findINCEXE* block : items_of<findINCEXE>(fileset->exclude_list)) report_useless(jcr, block->name_list);
    for (const findINCEXE* block : items_of<findINCEXE>(fileset->include_list)) {
        for (const findFOPTS* options : items_of<findFOPTS>(block->opts_list)) {
            report_useless(jcr, options->wild);
            report_useless(jcr, options->wilddir);
        }
    }
}

// The names as they were given, but each before those that lie below it. Some of these may lead through a link, and a restore
// that came to the link last would have it in the place of all that was saved behind it.
static std::vector<char*> in_order(const alist& list) {
    // "/a/b//" gives "/a/b". For "/" find_last_not_of gives npos, and adding 1 makes that 0, so
    // the root is the empty name.
    const auto bare = [](std::string_view name) { return name.substr(0, name.find_last_not_of('/') + 1); };
    std::unordered_map<std::string_view, size_t> places;  // of the first name at or below each folder
    std::vector<std::tuple<size_t, size_t, char*>> order; // that place, the name's length, and the name
    for (char* name : items_of<char>(list)) {
        // Climbs from the name to the root and enters the current position for each folder on the
        // way. It stops at the first one already known, because those above it are known too; the
        // root leads to itself and ends the climb likewise. The keys point into the names of the
        // list.
        std::string_view folder = bare(name);
        while (places.try_emplace(folder, order.size()).second) folder = bare(folder.substr(0, folder.rfind('/')));
        order.emplace_back(0, strlen(name), name);
    }
    // Every name gets the position of the first one at or below it. For "/a/b", "/c", "/a" these
    // are 0, 1 and 0; sorted by position and then by length, the order is "/a", "/a/b", "/c".
    for (auto& [place, length, name] : order) place = places[bare(name)];
    std::ranges::sort(order);
    std::vector<char*> names;
    for (const auto& entry : order) names.push_back(std::get<char*>(entry));
    return names;
}

int find_files(JCR* jcr, FF_PKT* ff, file_save_t* file_save, plugin_save_t* plugin_save) {
    ff->file_save = file_save;
    ff->plugin_save = plugin_save;
    findFILESET* fileset = ff->fileset;
    // Without a file set there is nothing to do, which counts as success.
    if (!fileset) return 1;
    report_useless_patterns(jcr, fileset);

    for (findINCEXE* block : items_of<findINCEXE>(fileset->include_list)) {
        // accept_file finds the options of the current block through this, so it must be set
        // before the walk begins.
        fileset->incexe = block;
        for (char* name : in_order(block->name_list)) {
            DMSG(100, "F %s\n", name);
            // Anew for each name, since accept_file has put the settings of single files into the
            // packet during the last walk.
            take_block_settings(ff, block);
            ff->top_fname = name;
            // A result of 0 ends the whole run, not just this name, and so does a canceled job.
            if (find_one_file(jcr, ff, file_save, name, NO_DEVICE, true, true) == 0 || jcr->is_job_canceled()) return 0;
        }
        for (char* command : items_of<char>(block->plugin_list)) {
            if (!plugin_save) {
                Jmsg(jcr, M_FATAL, 0, "Plugin: \"%s\" not found.\n", command);
                return 0;
            }
            DMSG(100, "PluginCommand: %s\n", command);
            take_block_settings(ff, block);
            ff->top_fname = command;
            ff->cmd_plugin = true;
            // take_block_settings may have entered a plug-in from the options. Here the command
            // itself names the plug-in, so that one is taken out again.
            ff->opt_plugin = false;
            ff->plugin = nullptr;
            plugin_save(jcr, ff, true);
            ff->cmd_plugin = false;
            if (jcr->is_job_canceled()) return 0;
        }
    }
    return 1;
}

// Compares whole names letter by letter, without patterns: "/a" and "/a/" differ. A name in the
// exclude list counts as well.
bool is_in_fileset(FF_PKT* ff) {
    if (!ff->fileset) return false;
    for (const alist* blocks : {&ff->fileset->include_list, &ff->fileset->exclude_list}) {
        for (findINCEXE* block : items_of<findINCEXE>(blocks)) {
            for (const char* name : items_of<char>(block->name_list)) {
                if (strcmp(name, ff->fname) == 0) return true;
            }
        }
    }
    return false;
}

// --- Which files are let in -----------------------------------------------------------------------------------------

// A pattern that ends with a slash fits folders alone.
static bool fits(const char* pattern, const char* name, int flags, bool is_folder) {
    if (fnmatch(pattern, name, flags) == 0) return true;
    return is_folder && std::string_view(pattern).ends_with('/') &&
           fnmatch(pattern, (std::string(name) + '/').c_str(), flags) == 0;
}

static bool any_wildcard(const alist& patterns, const char* name, int flags, const char* kind, bool excludes,
                         bool is_folder = false) {
    for (const char* pattern : items_of<char>(patterns)) {
        if (fits(pattern, name, flags, is_folder)) {
            if (excludes) DMSG(450, "Exclude %s: %s file=%s\n", kind, pattern, name);
            return true;
        }
    }
    return false;
}

static bool any_regex(const alist& expressions, const char* name) {
    for (const regex_t* expression : items_of<regex_t>(expressions)) {
        if (regexec(expression, name, 0, nullptr, 0) == 0) return true;
    }
    return false;
}

static bool matches(const findFOPTS& options, const FF_PKT* ff) {
    const bool excludes = is_excluding(options);
    int flags = 0;
    if (options.flags & FO_IGNORE_CASE) flags |= FNM_CASEFOLD;
    if (options.flags & FO_ENHANCED_WILD) flags |= FNM_PATHNAME;
    const char* slash = strrchr(ff->fname, '/');
    const char* basename = slash ? slash + 1 : ff->fname;
    const bool is_folder = S_ISDIR(ff->statp.st_mode);
    if (is_folder) {
        // Folders are compared by their full names. For files, wildfile tries the full name and
        // the last part, wildbase just the last part. Whatever doesn't fit goes on to the patterns
        // for both kinds.
        if (any_wildcard(options.wilddir, ff->fname, flags, "wilddir", excludes, is_folder)) return true;
    } else if (any_wildcard(options.wildfile, ff->fname, flags, "wildfile", excludes) ||
               any_wildcard(options.wildfile, basename, flags, "wildfile", excludes) ||
               any_wildcard(options.wildbase, basename, flags, "wildbase", excludes)) {
        return true;
    }
    return any_wildcard(options.wild, ff->fname, flags, "wild", excludes, is_folder) ||
           any_regex(is_folder ? options.regexdir : options.regexfile, ff->fname) ||
           any_regex(options.regex, ff->fname);
}

static bool is_excluded(const findINCEXE& block, const char* fname, bool is_folder) {
    for (const findFOPTS* options : items_of<findFOPTS>(block.opts_list)) {
        int flags = options->flags & FO_IGNORE_CASE ? FNM_CASEFOLD : 0;
        for (const char* pattern : items_of<char>(options->wild)) {
            if (fits(pattern, fname, flags, is_folder)) {
                DMSG(450, "Reject wild1: %s\n", fname);
                return true;
            }
        }
    }
    int flags = block.current_opts && block.current_opts->flags & FO_IGNORE_CASE ? FNM_CASEFOLD : 0;
    for (const char* pattern : items_of<char>(block.name_list)) {
        if (fits(pattern, fname, flags, is_folder)) {
            DMSG(450, "Reject wild2: %s\n", fname);
            return true;
        }
    }
    return false;
}

bool accept_file(FF_PKT* ff) {
    const findFILESET* fileset = ff->fileset;
    // The order of the options matters, since the first whose pattern fits decides.
    for (findFOPTS* options : items_of<findFOPTS>(fileset->incexe->opts_list)) {
        if (!has_patterns(*options)) {
            // Excluding options without a pattern reject every file that got this far, except
            // those meant for disks. Including ones don't decide here; their settings may come in
            // through take_general_settings.
            if (is_excluding(*options) && !excludes_disks(*options)) return false;
        } else if (matches(*options, ff)) {
            if (is_excluding(*options)) return false;
            // A file that a pattern lets in returns here, before the exclude list is asked, so it
            // is saved even if its name stands there.
            take_settings(ff, options);
            return true;
        }
    }
    for (const findINCEXE* block : items_of<findINCEXE>(fileset->exclude_list)) {
        if (is_excluded(*block, ff->fname, S_ISDIR(ff->statp.st_mode))) return false;
    }
    take_general_settings(ff, *fileset->incexe);
    return true;
}

// --- Changed or not -------------------------------------------------------------------------------------------------

bool is_read_as_data(const FF_PKT* ff) {
    // Block devices are read in any case, FIFOs only if the options ask for it.
    const bool is_read = S_ISBLK(ff->statp.st_mode) || (S_ISFIFO(ff->statp.st_mode) && ff->flags & FO_READ_FIFO);
    return is_read && !ff->folder_status;
}

time_t link_to_folder(const FF_PKT* ff) {
    if (ff->folder_status || !S_ISDIR(ff->statp.st_mode)) return 0;
    std::string link = ff->fname;
    if (!link.ends_with('/')) return 0;
    // With its closing slash the name would lead lstat through the link to the folder. "/a/link/"
    // is therefore looked up as "/a/link".
    link.resize(link.find_last_not_of('/') + 1);
    struct stat status;
    if (lstat(SystemName(link.c_str()), &status) != 0 || !S_ISLNK(status.st_mode)) return 0;
    // The later of both times, so that a link that was renamed or got a new owner counts as
    // changed too. Zero means that no link is involved.
    return std::max(status.st_mtime, status.st_ctime);
}

bool check_changes(JCR* jcr, FF_PKT* ff) {
    if (ff->check_fct) return ff->check_fct(jcr, ff);
    // Times equal to save_time count as changed, since a file may have been written later in that
    // same second. With save_time 800, mtime 500 and ctime 900 the file is saved, but not under
    // FO_MTIME_ONLY. What is read as data is saved each time, because the times of a device or
    // FIFO don't tell whether its data changed.
    return !ff->incremental || is_read_as_data(ff) || ff->statp.st_mtime >= ff->save_time ||
           (!(ff->flags & FO_MTIME_ONLY) && ff->statp.st_ctime >= ff->save_time) || link_to_folder(ff) >= ff->save_time;
}
