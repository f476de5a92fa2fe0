// The restore command: reads its keywords, lets the operator choose jobs by a menu when none are named, has the files
// selected (restore_files.cc), writes the bootstrap file and starts the Restore Job by the way of the run command.
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "cats/client_state.h"
#include "config/res.h"
#include "director/console/commands.h"
#include "director/console/reports/catalog_view.h"
#include "director/console/restore/restore_select.h"
#include "director/console/restore/tree.h"
#include "director/console/run/run_ctx.h"
#include "director/job/restore_check.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/rename.h"

// Carries the operator's restore command from its keywords to the run command. Restore::run()
// first reads and checks the keywords, then follows a Next value that says how far the selection
// has come: the keywords may settle it, else the menu does, and a mere list of jobs still goes
// through the file tree. Only Next::run leads on to the bootstrap and the start. The steps share
// the selection rx_, where JobIds lists jobs and bsr holds the chosen files. The functions ahead
// of the class set up and free such a selection and report its file count.
RestoreSelection::RestoreSelection() : RESTORE_CTX{} {
    // The loop takes the addresses of the pointers so that it can set them. The buffers start as
    // empty strings, since later code asks *JobIds to learn whether a job was named.
    for (POOLMEM** text : {&JobIds, &BaseJobIds, &query}) {
        *text = get_pool_memory(PM_FNAME);
        **text = 0;
    }
    bsr = new_bsr();
}

// Each pointer is null afterwards, so nothing is left that points to freed memory. JobIds may be
// null on entry, because start() hands that list over to the jcr.
void free_rx(RESTORE_CTX* rx) {
    free_bsr(rx->bsr);
    rx->bsr = nullptr;
    free_and_null_pool_memory(rx->JobIds);
    free_and_null_pool_memory(rx->BaseJobIds);
    free_and_null_pool_memory(rx->query);
}

void tell_selected_files(UAContext* ua, uint32_t count) {
    char number[EDIT_BUFFER_SIZE];
    // Gives "1 file selected" for 1 and "1,234 files selected" for 1234. A count of 0 takes the
    // plural.
    ua->info_msg("\n%s file%s selected to be restored.\n\n", edit_uint64_with_commas(count, number),
                 count == 1 ? "" : "s");
}

// --- One restore ----------------------------------------------------------------------------------------------------

namespace {

// How the selection stands after a step.
enum class Next {
    stop,       // nothing is restored; the operator knows why
    menu,       // nothing is chosen yet
    check_jobs, // rx.JobIds has jobs whose files are still to be picked
    run,        // rx.bsr has the files
};

// One object serves one command. Its members only gather: a job, a file or a date that was read
// stays until a later step replaces it.
class Restore {
public:
    explicit Restore(UAContext* ua) : ua_(ua) {
        set_date(LAST_DATE); // also what began before the clock was set back counts
    }

    bool run() {
        // The order counts. check_options() needs the rules that read_options() puts together, and
        // the first step that fails keeps the later ones from running.
        if (!read_options() || !check_options() || !find_restore_jobs() || !read_conditions()) return false;
        Next next = read_selection();
        // Each test may change what the next one sees, so they must stay in this order. "jobid=5"
        // starts at check_jobs and skips the menu, while "file=/etc/hosts" starts at run and skips
        // both.
        if (next == Next::menu) next = ask_menu();
        if (next == Next::check_jobs) next = select_files();
        return next == Next::run && write_bootstrap() && start();
    }

private:
    bool read_options();
    bool check_options();
    bool check_restore_client();
    bool find_restore_jobs();
    bool read_conditions();
    bool read_condition(const char* keyword, const char* value);
    Next read_selection();
    Next ask_menu();
    Next choose(int item);
    void tell_gap();
    Next select_files();
    bool order_jobs();
    void tell_other_clients();
    bool write_bootstrap();
    bool start();

    bool may_use_sql();
    Next list(B_DB* db, const char* query);
    Next list_jobs_of_file();
    Next ask_jobids();
    Next ask_sql();
    Next select_before_date(bool ask_date, Next found);
    Next ask_files(bool ask_date);
    Next ask_directories();
    Next select_state_of_job();

    void set_date(utime_t when) { bstrutime(date_, sizeof(date_), when); }
    // A date from "before" or "current" holds for the menu as well, so the prompt comes only when
    // neither was given.
    bool need_date() { return has_date_ || get_date(ua_, date_, sizeof(date_)); }
    // A client that is already known is kept and not asked for again.
    bool need_client() { return *rx_.ClientName || get_client_name(ua_, &rx_); }

    UAContext* ua_;
    RestoreSelection rx_;
    char date_[MAX_TIME_LENGTH];
    // Says that the operator has settled the date by a keyword. It can't be told from date_, which
    // has a value from the start.
    bool has_date_ = false;
    std::string rules_;                    // for file names, in place of a prefix
    const char* restore_client_ = nullptr; // null: the client that the backup is of
};

// --- Keywords -------------------------------------------------------------------------------------------------------

// An empty value is a script's empty variable. Without it other files would come, or to another place: over the live ones.
constexpr const char* needing_a_value[] = {
    "jobid",   "before",     "pool",         "file",       "directory",  "where",
    "replace", "regexwhere", "strip_prefix", "add_prefix", "add_suffix",
};
// These may stand without a value. Some are only let through here and looked up elsewhere, such as
// "yes" and "done". A keyword in neither list stops the command, so a new one has to be entered in
// one of the two.
constexpr const char* other_keywords[] = {
    "current",   "all",  "select",        "client", "storage", "fileset",    "yes",
    "bootstrap", "done", "restoreclient", "copies", "comment", "restorejob",
};

bool is(const char* keyword, const char* name) {
    return strcasecmp(keyword, name) == 0;
}

bool is_one_of(const char* keyword, std::span<const char* const> names) {
    return std::ranges::any_of(names, [keyword](const char* name) { return is(keyword, name); });
}

// What the restored files become.
bool Restore::read_options() {
    const char *strip = nullptr, *prefix = nullptr, *suffix = nullptr;
    // Each row names one target: a field of rx_ that is used as it is, or a part from which the
    // rules are built below. The other pointer is null.
    struct {
        const char* keyword;
        char** field;
        const char** part;
    } const options[] = {{"comment", &rx_.comment, nullptr}, {"where", &rx_.where, nullptr},
                         {"replace", &rx_.replace, nullptr}, {"regexwhere", &rx_.RegexWhere, nullptr},
                         {"strip_prefix", nullptr, &strip},  {"add_prefix", nullptr, &prefix},
                         {"add_suffix", nullptr, &suffix}};
    for (int i = 1; i < ua_->argc; i++) {
        for (const auto& option : options) {
            // A keyword without a value is passed over here. read_conditions() refuses it later,
            // except for "comment", which may stand alone. When a keyword comes twice, the last
            // value holds.
            if (!ua_->argv[i] || !is(ua_->argk[i], option.keyword)) continue;
            if (option.field) *option.field = ua_->argv[i];
            if (option.part) *option.part = ua_->argv[i];
        }
    }
    if (rx_.RegexWhere) rules_ = rx_.RegexWhere;
    // One of the three parts is enough to replace a "regexwhere" that was given beside them.
    if (strip || prefix || suffix) {
        int size = bregexp_get_build_where_size(strip, prefix, suffix);
        // The buffer gets its full size before the rules are written into it. Afterwards it is cut
        // at the first zero byte, so that empty() and later comparisons see the text alone.
        rules_.assign(static_cast<size_t>(size), 0);
        bregexp_build_where(rules_.data(), size, strip, prefix, suffix);
        rules_.resize(strlen(rules_.c_str()));
    }
    return !rx_.comment || is_comment_legal(ua_, rx_.comment);
}

bool Restore::check_options() {
    if (rx_.where && !rules_.empty()) {
        ua_->error_msg("\"where\" can't be combined with \"strip_prefix\", \"add_prefix\", \"add_suffix\" or "
                       "\"regexwhere\".\n");
        return false;
    }
    // The finished rules are checked, so those built from "strip_prefix", "add_prefix" and
    // "add_suffix" need the same right as a "regexwhere" that was typed.
    if (!rules_.empty() && !acl_access_ok(ua_, WHERE_ACL, rules_.c_str())) {
        ua_->error_msg("\"RegexWhere\" specification not authorized.\n");
        return false;
    }
    if (rx_.where && !acl_access_ok(ua_, WHERE_ACL, rx_.where)) {
        ua_->error_msg("\"where\" specification not authorized.\n");
        return false;
    }
    if (ua_->console_res && find_arg_with_value(ua_, "bootstrap") > 0) { // it would be written over any file
        ua_->error_msg("\"bootstrap\" specification not authorized.\n");
        return false;
    }
    return check_restore_client() && is_named_resource_usable(ua_, R_STORAGE);
}

// With a wrong name, what was meant for another client would overwrite the files of the one that was saved.
bool Restore::check_restore_client() {
    // Null means that the keyword is missing. start() then sends the files to the client that the
    // backup is of.
    restore_client_ = value_of_arg(ua_, "restoreclient");
    if (!restore_client_) return true;
    POOL_MEM reason(PM_MESSAGE);
    if (!is_name_valid(restore_client_, reason.addr())) {
        ua_->error_msg("restoreclient argument: %s", reason.c_str());
        return false;
    }
    if (GetResWithName(R_CLIENT, restore_client_)) return true;
    ua_->error_msg("Error: Client resource %s does not exist.\n", restore_client_);
    return false;
}

bool Restore::find_restore_jobs() {
    {
        ResLockGuard lock;
        JOB* job;
        foreach_res(job, R_JOB) {
            if (job->type != JT_RESTORE) continue;
            // The first job is kept but the count goes on, because start() takes this job without
            // a question only if it is the only one.
            if (rx_.restore_jobs++ == 0) rx_.restore_job = job;
        }
    }
    if (rx_.restore_jobs > 0) return true;
    ua_->error_msg("No Restore Job Resource found in dozuze-dir.conf.\n"
                   "You must create at least one before running this command.\n");
    return false;
}

// What holds for the selection, wherever it stands in the line.
bool Restore::read_conditions() {
    // Place 0 holds the command itself. Each keyword is checked before it is read, and the first
    // bad one ends the command.
    for (int i = 1; i < ua_->argc; i++) {
        const char *keyword = ua_->argk[i], *value = ua_->argv[i];
        const bool needs_value = is_one_of(keyword, needing_a_value);
        if (!needs_value && !is_one_of(keyword, other_keywords)) {
            ua_->error_msg("Unknown keyword: %s\n", keyword);
            return false;
        }
        if (needs_value && (!value || !*value)) {
            ua_->error_msg("Missing value for keyword: %s\n", keyword);
            if (is(keyword, "where")) ua_->error_msg("where=/ puts files back to where they were.\n");
            return false;
        }
        if (!read_condition(keyword, value)) return false;
    }
    return true;
}

bool Restore::read_condition(const char* keyword, const char* value) {
    if (is(keyword, "jobid")) {
        // The keyword may be repeated: "jobid=3 jobid=5,7" gives the list "3,5,7".
        if (*rx_.JobIds) pm_strcat(rx_.JobIds, ",");
        pm_strcat(rx_.JobIds, value);
    } else if (is(keyword, "current")) {
        // The date itself stays as it is, which is the latest possible one unless "before" has set
        // another. Only the question for it is dropped.
        has_date_ = true;
    } else if (is(keyword, "before")) {
        utime_t when = read_date(value);
        // 0 stands for a text that couldn't be read as a date.
        if (when == 0) {
            ua_->error_msg("Improper date format: %s\nEnter it as YYYY-MM-DD HH:MM:SS\n", value);
            return false;
        }
        set_date(when);
        has_date_ = true;
    } else if (is(keyword, "pool")) {
        rx_.pool = reinterpret_cast<POOL*>(GetResWithName(R_POOL, value));
        if (!rx_.pool) {
            ua_->error_msg("Error: Pool resource \"%s\" does not exist.\n", value);
            return false;
        }
        if (!acl_access_ok(ua_, POOL_ACL, value)) {
            ua_->error_msg("Error: Pool resource \"%s\" access not allowed.\n", value);
            return false;
        }
    } else if (is(keyword, "all")) {
        rx_.all = true;
    }
    // Keywords without a branch here are accepted too: they are read by other steps.
    return true;
}

Next Restore::read_selection() {
    Next next = *rx_.JobIds ? Next::check_jobs : Next::menu;
    if (next == Next::menu && find_arg(ua_, "select") > 0) { // it doesn't replace jobs that were named
        if (!select_backups_before_date(ua_, &rx_, date_)) return Next::stop;
        next = Next::check_jobs;
    }
    for (int i = 1; i < ua_->argc; i++) {
        bool dir = is(ua_->argk[i], "directory");
        if (!dir && !is(ua_->argk[i], "file")) continue;
        // The state is Next::run after the first file, so the client is asked for and the jobs are
        // checked only once, before anything is inserted. Without named jobs there is no list to
        // check.
        if (next != Next::run && (!need_client() || (*rx_.JobIds && !check_jobids(ua_, &rx_)))) return Next::stop;
        // insert_one_file_or_dir isn't given the name as an argument: it is handed over in
        // ua_->cmd.
        pm_strcpy(ua_->cmd, ua_->argv[i]);
        insert_one_file_or_dir(ua_, &rx_, date_, dir);
        // From here on the files count as chosen, even when jobs were named too, so run() doesn't
        // show the tree.
        next = Next::run;
    }
    return next;
}

// --- The menu -------------------------------------------------------------------------------------------------------

constexpr const char* menu_items[] = {
    "List last 20 Jobs run",
    "List Jobs where a given File is saved",
    "Enter list of comma separated JobIds to select",
    "Enter SQL list command",
    "Select the most recent backup for a client",
    "Select backup for a client before a specified time",
    "Enter a list of files to restore",
    "Enter a list of files to restore before a specified time",
    "Find the JobIds of the most recent backup for a client",
    "Find the JobIds for a backup for a client before a specified time",
    "Enter a list of directories to restore for found JobIds",
    "Select full restore to a specified Job date",
    "Cancel",
};

Next Restore::ask_menu() {
    ua_->send_msg("\nFirst you select one or more JobIds that contain files\nto be restored. You will be presented "
                  "several methods\nof specifying the JobIds. Then you will be allowed to\nselect which files from "
                  "those JobIds are to be restored.\n\n");
    Next next = Next::menu;
    // The lists and the searches that only find JobIds return Next::menu and so bring the menu
    // back. What they put into rx_ is kept for the next choice.
    while (next == Next::menu) {
        start_prompt(ua_, "To select the JobIds, you have the following choices:\n");
        for (const char* item : menu_items) add_prompt(ua_, item);
        next = choose(do_prompt(ua_, "", "Select item: ", nullptr, 0));
    }
    return next;
}

// The case numbers are the places in menu_items, counted from 0. An item that is added or moved
// there needs its case changed here. "Cancel" and a prompt without a choice both fall to the
// default.
Next Restore::choose(int item) {
    switch (item) {
    case 0: return may_use_sql() ? list(ua_->db, uar_list_jobs) : Next::stop;
    case 1: return list_jobs_of_file();
    case 2: return ask_jobids();
    case 3: return ask_sql();
    case 4: return select_before_date(false, Next::check_jobs);
    case 5: return select_before_date(true, Next::check_jobs);
    case 6: return ask_files(false);
    case 7: return ask_files(true);
    // This is the same search as in case 4, but it returns to the menu with rx_.JobIds filled, so
    // that case 10 can take directories from these jobs.
    case 8: return select_before_date(false, Next::menu);
    case 9: return select_before_date(true, Next::menu);
    case 10: return ask_directories();
    case 11: return select_state_of_job();
    default: return Next::stop;
    }
}

bool Restore::may_use_sql() {
    if (acl_access_ok(ua_, COMMAND_ACL, "sqlquery")) return true;
    ua_->error_msg("SQL query not authorized.\n");
    return false;
}

Next Restore::list(B_DB* db, const char* query) {
    bool gui = ua_->jcr->gui;
    // The flag is switched on for this listing only and then gets back its earlier value, which
    // may have been true already.
    ua_->jcr->gui = true;
    db_list_sql_query(ua_->jcr, db, query, prtit, ua_, true, LIST_HORIZONTAL);
    ua_->jcr->gui = gui;
    return Next::menu;
}

Next Restore::list_jobs_of_file() {
    if (!need_client() || !get_cmd(ua_, "Enter Filename (no path):")) return Next::stop;
    // Both names go into the text of an SQL command, so a quote in a file name must not end the
    // string there.
    EscapedText client(ua_->jcr, ua_->db, rx_.ClientName), name(ua_->jcr, ua_->db, ua_->cmd);
    Mmsg(rx_.query, runtime_format(uar_file[db_get_type_index(ua_->db)]), client.c_str(), name.c_str());
    CatalogView view(ua_);
    return view.db() ? list(view.db(), rx_.query) : Next::stop;
}

Next Restore::ask_jobids() {
    if (!get_cmd(ua_, "Enter JobId(s), comma separated, to restore: ")) return Next::stop;
    // Replaces jobs that were found earlier. The text isn't checked here, because check_jobs leads
    // to select_files(), which does that first.
    pm_strcpy(rx_.JobIds, ua_->cmd);
    return Next::check_jobs;
}

Next Restore::ask_sql() {
    if (!may_use_sql() || !get_cmd(ua_, "Enter SQL list command: ")) return Next::stop;
    // The text is copied so that the query doesn't hang on ua_->cmd, the buffer for input.
    std::string query = ua_->cmd;
    return list(ua_->db, query.c_str());
}

Next Restore::select_before_date(bool ask_date, Next found) {
    if (ask_date && !need_date()) return Next::stop;
    return select_backups_before_date(ua_, &rx_, date_) ? found : Next::stop;
}

Next Restore::ask_files(bool ask_date) {
    if ((ask_date && !need_date()) || !need_client()) return Next::stop;
    ua_->send_msg(
        "Enter file names with paths, or < to enter a filename\ncontaining a list of file names with paths, and "
        "terminate\nthem with a blank line.\n");
    while (get_cmd(ua_, "Enter full filename: ")) {
        // A blank line ends the list and counts as success even if nothing was entered. Then
        // rx_.bsr still has JobId 0 and write_bootstrap() refuses it.
        if (!*ua_->cmd) return Next::run;
        // A name that begins with '<' is that of a list, so what comes from it wasn't typed by the
        // operator.
        rx_.is_typed = *ua_->cmd != '<';
        insert_one_file_or_dir(ua_, &rx_, date_, false);
    }
    return Next::stop;
}

Next Restore::ask_directories() {
    if (*rx_.JobIds) {
        ua_->send_msg("You have already selected the following JobIds: %s\n", rx_.JobIds);
    } else {
        if (!get_cmd(ua_, "Enter JobId(s), comma separated, to restore: ")) return Next::stop;
        pm_strcpy(rx_.JobIds, ua_->cmd);
    }
    // The jobs must be checked here, because this way ends in Next::run and never reaches the
    // check in select_files().
    if (!*rx_.JobIds || !check_jobids(ua_, &rx_) || !need_client()) return Next::stop;
    ua_->send_msg("Enter full directory names or start the name\nwith a < to indicate it is a filename containing a "
                  "list\nof directories and terminate them with a blank line.\n");
    while (get_cmd(ua_, "Enter directory name: ")) {
        size_t length = strlen(ua_->cmd);
        // The empty line is dealt with first, since length - 1 would wrap around below.
        if (length == 0) return Next::run;
        rx_.is_typed = *ua_->cmd != '<';
        // "/etc" becomes "/etc/", and "/etc/" stays as it is. The name of a list gets no slash, as
        // it would no longer name the file.
        if (*ua_->cmd != '<' && ua_->cmd[length - 1] != '/') pm_strcat(ua_->cmd, "/");
        insert_one_file_or_dir(ua_, &rx_, date_, true);
    }
    return Next::stop;
}

Next Restore::select_state_of_job() {
    if (!get_cmd(ua_, "Enter JobId to get the state to restore: ") || !is_an_integer(ua_->cmd)) return Next::stop;
    JOB_DBR jr;
    if (!may_read_job(ua_, to_jobid(str_to_int64(ua_->cmd)), &jr)) return Next::stop;
    ua_->send_msg("Selecting jobs to build the Full state at %s\n", jr.cStartTime);
    // Only the record in memory changes, not the catalog. With this level the search returns the
    // chain that makes up the state, also when the job that was entered has another level.
    jr.JobLevel = L_INCREMENTAL;
    db_list_ctx jobs;
    if (!db_accurate_get_jobids(ua_->jcr, ua_->db, &jr, &jobs)) {
        ua_->error_msg("%s\n", db_strerror(ua_->db));
        return Next::stop;
    }
    if (jobs.count == 0) {
        ua_->error_msg("There is no Full backup below JobId %u any more. \"restore jobid=%u\" brings back what it has "
                       "itself.\n",
                       jr.JobId, jr.JobId);
        return Next::stop;
    }
    *rx_.JobIds = 0;
    // The selection is built anew from the jobs found, in the order of the list. Each of them has
    // to pass the access check, not just the one that was entered.
    const char* position = jobs.list;
    for (uint32_t JobId; get_next_jobid_from_list(&position, &JobId) > 0;) {
        JOB_DBR part;
        if (!may_read_job(ua_, JobId, &part)) return Next::stop; // without it the state has a hole
        add_jobid(&rx_, JobId);
    }
    return Next::check_jobs;
}

// --- Files and start ------------------------------------------------------------------------------------------------

// What is left comes back all the same. Whoever restores an Incremental alone wants no state.
void Restore::tell_gap() {
    // Stays 0 when the query finds nothing. With several jobs, as in "12,15", any of them with
    // missing files counts; with "12" alone it must be a Full. That limit holds for the first half
    // of the condition only, not for the base jobs. The oldest job is named, and a query that
    // fails gives a warning but doesn't stop the restore.
    uint32_t JobId = 0;
    // A Full on a base job whose file records an earlier version removed has lost what it took over from that one.
    Mmsg(rx_.query,
         "SELECT JobId FROM Job WHERE JobId IN (%s) AND (JobMissingFiles>0%s OR (HasBase=1 AND PurgedFiles=1 AND NOT "
         "EXISTS "
         "(SELECT 1 FROM BaseFiles WHERE BaseFiles.JobId=Job.JobId))) ORDER BY JobTDate,JobId LIMIT 1",
         rx_.JobIds, strchr(rx_.JobIds, ',') ? "" : " AND Level='F'");
    if (!db_sql_query(ua_->db, rx_.query, db_int_handler, &JobId)) ua_->warning_msg("%s", db_strerror(ua_->db));
    if (JobId == 0) return;
    ua_->warning_msg("Backups that JobId %u builds on have been removed: what only they held can't be restored.\n",
                     JobId);
}

Next Restore::select_files() {
    if (!check_jobids(ua_, &rx_)) return Next::stop;
    if (strchr(rx_.JobIds, ',')) {
        ua_->info_msg("You have selected the following JobIds: %s\n", rx_.JobIds);
    } else {
        ua_->info_msg("You have selected the following JobId: %s\n", rx_.JobIds);
    }
    get_and_display_basejobs(ua_, &rx_);
    tell_gap();
    // An operator who has gone hasn't marked all that he wanted, and "yes" would start the job all the same.
    auto select = [this](TREE_CTX* tree) {
        // With "done" the tree is taken as it was built and no prompt appears. Otherwise both must
        // hold: the selection ended well and the operator is still there.
        return find_arg(ua_, "done") > 0 || (user_select_files_from_tree(tree) && !has_left(ua_));
    };
    return pick_from_tree(ua_, &rx_, select) ? Next::run : Next::stop;
}

// The jobs that are read, the oldest first: a later part of a file, or a newer version, comes after the earlier one.
bool Restore::order_jobs() {
    *rx_.JobIds = 0;
    // The list is made from the records, not from what was entered: jobs of which no file was
    // picked drop out, and those that a file name brought in are added.
    for (const RBSR* bsr = rx_.bsr; bsr; bsr = bsr->next) add_jobid(&rx_, bsr->JobId);
    // The IN list itself promises no order, so the sorted result is written back to rx_.JobIds
    // below.
    Mmsg(rx_.query, "SELECT JobId FROM Job WHERE JobId IN (%s) ORDER BY JobTDate,JobId", rx_.JobIds);
    db_list_ctx jobs;
    if (!db_sql_query(ua_->db, rx_.query, db_list_handler, &jobs)) {
        ua_->error_msg("%s\n", db_strerror(ua_->db));
        return false;
    }
    pm_strcpy(rx_.JobIds, jobs.list);
    return true;
}

// A mistyped JobId brings another host's files, perhaps over this one's own.
void Restore::tell_other_clients() {
    EscapedText client(ua_->jcr, ua_->db, rx_.ClientName);
    Mmsg(rx_.query,
         "SELECT DISTINCT Client.Name FROM Job JOIN Client USING (ClientId) WHERE JobId IN (%s) AND Client.Name<>'%s'",
         rx_.JobIds, client.c_str());
    // The list owns the names and frees them when it goes out of scope.
    alist names(10, true);
    // This step only warns. If the query fails the restore goes on without the hint.
    if (!db_sql_query(ua_->db, rx_.query, db_string_list_handler, &names)) return;
    for (const char* name : items_of<const char>(names)) {
        ua_->warning_msg("These are files of Client \"%s\", not of \"%s\".\n", name, rx_.ClientName);
    }
}

bool Restore::write_bootstrap() {
    if (rx_.bsr->JobId == 0) {
        ua_->warning_msg("No files selected to be restored.\n");
        return false;
    }
    // Both steps come before the file is written: write_bsr_file gets the whole selection, with
    // the jobs in order and the records complete.
    if (!order_jobs()) return false;
    if (!complete_bsr(ua_, rx_.bsr)) {
        ua_->error_msg("Unable to construct a valid BSR. Cannot continue.\n");
        return false;
    }
    rx_.selected_files = write_bsr_file(ua_, rx_);
    // This is a second check, after the one for an empty selection: there may be records that
    // still lead to no file.
    if (rx_.selected_files == 0) {
        ua_->warning_msg("No files selected to be restored.\n");
        return false;
    }
    display_bsr_info(ua_, rx_);
    // Files that are lost are reported, but they don't stop the restore of the others.
    if (const LostFiles& lost = restore_check(ua_->jcr).lost; lost.count > 0) {
        ua_->warning_msg("%llu of the files that you have chosen can't be restored: %s\n", lost.count,
                         lost.text().c_str());
    }
    tell_selected_files(ua_, rx_.selected_files);
    return true;
}

// The arguments go to the run command as they are: as a text they would have to survive another round of quoting.
bool Restore::start() {
    bool named = find_arg_with_value(ua_, "restorejob") > 0;
    // A single restore job is taken without asking. With several, or when "restorejob" names one,
    // get_restore_job decides, and null ends the command.
    JOB* job = rx_.restore_jobs == 1 && !named ? rx_.restore_job : get_restore_job(ua_);
    if (!job || !need_client()) return false;
    // This has to come after need_client(), because the names are compared with rx_.ClientName.
    tell_other_clients();
    // The list below keeps pointers, so this buffer has to stay in scope until the arguments have
    // been handed over.
    char files[EDIT_BUFFER_SIZE];
    std::vector<Argument> arguments = {
        {"run", nullptr},
        {"job", job->hdr.name},
        {"client", rx_.ClientName},
        {"restoreclient", restore_client_ ? restore_client_ : rx_.ClientName},
        {"storage", rx_.store ? rx_.store->hdr.name : ""},
        {"bootstrap", ua_->jcr->RestoreBootstrap},
        {"files", edit_uint64(rx_.selected_files, files)},
        {"catalog", ua_->catalog->hdr.name},
    };
    // From here on a keyword is added only if it was given or found, so that the run command can
    // tell a missing one from an empty one.
    if (*rx_.MediaType) arguments.push_back({"mediatype", rx_.MediaType});
    if (!rules_.empty()) arguments.push_back({"regexwhere", rules_.c_str()});
    if (rx_.where) arguments.push_back({"where", rx_.where});
    if (rx_.replace) arguments.push_back({"replace", rx_.replace});
    if (rx_.comment) arguments.push_back({"comment", rx_.comment});
    if (find_arg(ua_, "yes") > 0) arguments.push_back({"yes", nullptr});

    // The jobs aren't among the arguments: the run command gets them through the jcr. The old list
    // is freed first, and the swap leaves null in rx_, so the memory has one owner.
    free_and_null_pool_memory(ua_->jcr->JobIds);
    std::swap(ua_->jcr->JobIds, rx_.JobIds);
    set_ua_args(ua_, arguments.data(), static_cast<int>(arguments.size()));
    run_cmd(ua_, ua_->cmd);
    // True means that the run command was called. It doesn't say that a job has started.
    return true;
}

} // namespace

int restore_cmd(UAContext* ua, const char*) {
    // The Restore object is a temporary and is gone before the next line, so its selection is
    // already released when forget_restore clears the jcr. Without a catalog it isn't created at
    // all.
    if (open_new_client_db(ua) && Restore(ua).run()) return 1;
    forget_restore(ua->jcr);
    return 0;
}
