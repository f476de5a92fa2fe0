// The dialogue before a job starts: a summary for each type of job, the question whether to run it, and the menu that
// changes one of its parameters. The menu changes the run context where a parameter has a field there, since the
// context is brought into the record once more before the next summary.
#include <strings.h>

#include <cstdio>
#include <cstring>
#include <memory>

#include "director/console/run/run_ctx.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/rename.h"

// --- Summaries ------------------------------------------------------------------------------------------------------

namespace {

// Stands in the summaries for a value that is missing, so that no null pointer reaches a %s.
constexpr char NONE[] = "*None*";

// Treats null and the empty string alike: both come out as *None*. The result points either to the
// argument itself or to the constant, so it lasts only as long as the argument does.
const char* or_none(const char* text) {
    return text && *text ? text : NONE;
}

template<class T>
const char* name_of(const T* resource) {
    // Works for any resource type with an hdr.name, and gives *None* for a null pointer, so Shown
    // can be built from a record in which some resources aren't set.
    return resource ? resource->hdr.name : NONE;
}

// The texts that several summaries show.
struct Shown {
    // The start time and the JobId are formatted into buffers of this struct, because the record
    // holds them as numbers.
    char when[MAX_TIME_LENGTH];
    char jobid[EDIT_BUFFER_SIZE];
    // These and the sources below are borrowed pointers into the resources and the job record. A
    // Shown is therefore built, printed and dropped within one summary; after a change to the
    // record a new one is needed.
    const char *job, *client, *fileset, *pool, *next_pool, *catalog, *read_storage, *write_storage, *bootstrap;
    const char *pool_source, *next_pool_source, *read_source, *write_source;

    // Takes its texts from the record as it is at this moment. What a summary changes first, such
    // as the JobId that show_restore asks for, must be in the record before this runs.
    Shown(const DirJcr* jcr) {
        bstrutime(when, sizeof(when), jcr->sched_time);
        if (jcr->TargetJobId == 0) {
            // sizeof(NONE) is 7, six characters and the terminator, so the copy is a complete
            // string. JobId 0 means that none was chosen.
            memcpy(jobid, NONE, sizeof(NONE));
        } else {
            edit_uint64(jcr->TargetJobId, jobid);
        }
        job = name_of(jcr->job);
        client = name_of(jcr->client);
        fileset = name_of(jcr->fileset);
        pool = name_of(jcr->pool);
        next_pool = name_of(jcr->next_pool);
        catalog = name_of(jcr->catalog);
        read_storage = name_of(jcr->rstore);
        write_storage = name_of(jcr->wstore);
        bootstrap = or_none(jcr->RestoreBootstrap);
        pool_source = or_none(jcr->pool_source);
        next_pool_source = or_none(jcr->next_pool_source);
        read_source = or_none(jcr->rstore_source);
        write_source = or_none(jcr->wstore_source);
    }
};

using Summary = bool(UAContext* ua, DirJcr* jcr, const run_ctx& rc); // false: the job can't run

bool show_backup(UAContext* ua, DirJcr* jcr, const run_ctx&) {
    Shown s(jcr);
    // A virtual full backup is the one level of backup whose summary has a NextPool line;
    // has_parameter offers NextPool in the menu by the same test.
    bool is_virtual = jcr->getJobLevel() == L_VIRTUAL_FULL;
    const char* level = level_to_str(jcr->getJobLevel());
    // Stays empty for other levels. Its text carries its own line end, so an empty one adds
    // neither a line nor a gap to the summary below.
    POOL_MEM next_pool(PM_MESSAGE);
    if (ua->api) {
        // The API form leaves out where each value came from; the form for people adds it as
        // "(From ...)".
        if (is_virtual) Mmsg(next_pool, "NextPool: %s\n", s.next_pool);
        // The signal goes out before the text, so that an API client knows that what follows is a
        // run summary.
        ua->signal(BNET_RUN_SUMMARY);
        ua->send_msg("Type: Backup\nTitle: Run Backup Job\nJobName:  %s\nLevel:    %s\nClient:   %s\nFileSet:  %s\n"
                     "Pool:     %s\n%sStorage:  %s\nWhen:     %s\nPriority: %d\n",
                     s.job, level, s.client, s.fileset, s.pool, next_pool.c_str(), s.write_storage, s.when,
                     jcr->JobPriority);
        return true;
    }
    if (is_virtual) Mmsg(next_pool, "NextPool: %s (From %s)\n", s.next_pool, s.next_pool_source);
    ua->send_msg("Run Backup job\nJobName:  %s\nLevel:    %s\nClient:   %s\nFileSet:  %s\nPool:     %s (From %s)\n"
                 "%sStorage:  %s (From %s)\nWhen:     %s\nPriority: %d\n",
                 s.job, level, s.client, s.fileset, s.pool, s.pool_source, next_pool.c_str(), s.write_storage,
                 s.write_source, s.when, jcr->JobPriority);
    return true;
}

bool show_verify(UAContext* ua, DirJcr* jcr, const run_ctx& rc) {
    Shown s(jcr);
    JOB_DBR verified;
    // The job to verify against comes from a Job resource if one is set, which gives its name at
    // once. Otherwise a JobId is looked up in the catalog to get the name.
    if (jcr->verify_job) {
        bstrncpy(verified.Name, jcr->verify_job->hdr.name);
    } else if (jcr->TargetJobId != 0) {
        verified.JobId = jcr->TargetJobId;
        if (!db_get_job_record(ua->jcr, ua->db, &verified)) {
            // Without the record there is no name to show. False makes confirm_run stop the
            // dialogue before the question is put.
            ua->error_msg("Could not get job record for selected JobId. ERR=%s", db_strerror(ua->db));
            return false;
        }
    }
    const char* list = rc.shown_verify_list.c_str();
    // The list from the run context comes first; the Job's write bootstrap stands in when that is
    // empty. With neither, the line shows an empty text, not *None*.
    if (!*list && jcr->job->writebootstrap) list = jcr->job->writebootstrap;
    if (ua->api) ua->signal(BNET_RUN_SUMMARY);
    // One format serves both forms: the first %s takes either the Type and Title lines of the API
    // or the plain heading. The sources are shown in both.
    ua->send_msg("%sJobName:     %s\nLevel:       %s\nClient:      %s\nFileSet:     %s\nPool:        %s (From %s)\n"
                 "Storage:     %s (From %s)\nVerify Job:  %s\nVerify List: %s\nWhen:        %s\nPriority:    %d\n",
                 ua->api ? "Type: Verify\nTitle: Run Verify Job\n" : "Run Verify Job\n", s.job,
                 level_to_str(jcr->getJobLevel()), s.client, s.fileset, s.pool, s.pool_source, s.read_storage,
                 s.read_source, verified.Name, list, s.when, jcr->JobPriority);
    return true;
}

bool show_admin(UAContext* ua, DirJcr* jcr, const run_ctx&) {
    Shown s(jcr);
    if (ua->api) ua->signal(BNET_RUN_SUMMARY);
    ua->send_msg("%sJobName:  %s\nFileSet:  %s\nClient:   %s\nStorage:  %s\nWhen:     %s\nPriority: %d\n",
                 ua->api ? "Type: Admin\nTitle: Run Admin Job\n" : "Run Admin Job\n", s.job, s.fileset, s.client,
                 s.write_storage, s.when, jcr->JobPriority);
    // The level isn't part of this summary. It is set to Full here each time, so a level put in
    // the record before doesn't last beyond the summary.
    jcr->setJobLevel(L_FULL);
    return true;
}

// Where the files go: rename rules or a prefix, the request's before the Job's.
struct Destination {
    const char* label;
    // Borrowed from the record or the Job resource, or the *None* constant; not owned.
    const char* text;
    bool is_rule;

    Destination(const DirJcr* jcr) {
        // The order is: the request's rules, the request's prefix, the Job's rules, the Job's
        // prefix. With where=/tmp in the request and regexwhere in the Job, the middle test gives
        // null, so the Job's rules are passed over and /tmp is shown.
        const char* rules = jcr->RegexWhere ? jcr->RegexWhere : jcr->where ? nullptr : jcr->job->regexwhere;
        is_rule = rules != nullptr;
        label = is_rule ? "RegexWhere" : "Where";
        // When there are no rules, the request's prefix wins over the Job's. An empty prefix shows
        // as *None*, which is what an answer of "/" in change_where comes to.
        text = is_rule ? rules : or_none(jcr->where ? jcr->where : jcr->job->where);
    }
};

bool show_restore(UAContext* ua, DirJcr* jcr, const run_ctx& rc) {
    jcr->setJobLevel(L_FULL);
    // A restore needs a JobId or a bootstrap file to know what to bring back. The question is put
    // here, not in the menu, so it also comes up again after change_jobid or change_bootstrap has
    // left both unset.
    if (jcr->TargetJobId == 0 && !jcr->RestoreBootstrap) {
        if (!get_pint(ua, "Please enter a JobId for restore: ")) return false;
        jcr->TargetJobId = to_jobid(ua->int64_value);
    }
    // Built only after the question above, since it turns TargetJobId into text at once; earlier
    // it would show *None* for a number just typed.
    Shown s(jcr);
    // Reads jcr->job without a check, so the record must have its Job by now.
    Destination to(jcr);
    if (ua->api) ua->signal(BNET_RUN_SUMMARY);
    // A restore by JobId has a summary of its own: it shows the JobId but neither the FileSet nor
    // the client that was backed up. The other form, for a bootstrap file, shows those two and no
    // JobId.
    if (jcr->TargetJobId != 0) {
        ua->send_msg("Run Restore job\nJobName:    %s\nBootstrap:  %s\n", s.job, s.bootstrap);
        if (to.is_rule) {
            ua->send_msg("RegexWhere: %s\n", to.text);
        } else {
            ua->send_msg("Where:      %s\n", to.text);
        }
        ua->send_msg("Replace:         %s\nClient:          %s\nStorage:         %s\nJobId:           %s\n"
                     "When:            %s\nCatalog:         %s\nPriority:        %d\n",
                     rc.replace, s.client, s.read_storage, s.jobid, s.when, s.catalog, jcr->JobPriority);
        return true;
    }
    const char* title = !ua->api     ? "Run Restore job\n"
                        : to.is_rule ? "Type: Restore\nTitle: Run Restore Job\n"
                                     : "Type: Restore\nTitle: Run Restore job\n";
    // The padding after the label is chosen with it, so that the values line up: "RegexWhere" has
    // 10 characters and gets a colon and 6 blanks, "Where" has 5 and gets a colon and 11.
    ua->send_msg("%sJobName:         %s\nBootstrap:       %s\n%s%s%s\nReplace:         %s\nFileSet:         %s\n"
                 "Backup Client:   %s\nRestore Client:  %s\nStorage:         %s\nWhen:            %s\n"
                 "Catalog:         %s\nPriority:        %d\n",
                 title, s.job, s.bootstrap, to.label, to.is_rule ? ":      " : ":           ", to.text, rc.replace,
                 s.fileset, or_none(rc.shown_client.c_str()), s.client, s.read_storage, s.when, s.catalog,
                 jcr->JobPriority);
    return true;
}

// Copy and migration jobs share this summary and differ just in the heading. Both read from one
// storage and write to another, so both storages are shown, and the pool together with the next
// pool.
bool show_mac(UAContext* ua, DirJcr* jcr, const run_ctx&) {
    jcr->setJobLevel(L_FULL);
    Shown s(jcr);
    bool copy = jcr->is_JobType(JT_COPY);
    if (ua->api) {
        ua->signal(BNET_RUN_SUMMARY);
        ua->send_msg("%sJobName:       %s\nBootstrap:     %s\nClient:        %s\nFileSet:       %s\nPool:          %s\n"
                     "NextPool:      %s\nRead Storage:  %s\nWrite Storage: %s\nJobId:         %s\nWhen:          %s\n"
                     "Catalog:       %s\nPriority:      %d\n",
                     copy ? "Type: Copy\nTitle: Run Copy Job\n" : "Type: Migration\nTitle: Run Migration Job\n", s.job,
                     s.bootstrap, s.client, s.fileset, s.pool, s.next_pool, s.read_storage, s.write_storage, s.jobid,
                     s.when, s.catalog, jcr->JobPriority);
        return true;
    }
    ua->send_msg("%sJobName:       %s\nBootstrap:     %s\nClient:        %s\nFileSet:       %s\n"
                 "Pool:          %s (From %s)\nNextPool:      %s (From %s)\nRead Storage:  %s (From %s)\n"
                 "Write Storage: %s (From %s)\nJobId:         %s\nWhen:          %s\nCatalog:       %s\n"
                 "Priority:      %d\n",
                 copy ? "Run Copy job\n" : "Run Migration job\n", s.job, s.bootstrap, s.client, s.fileset, s.pool,
                 s.pool_source, s.next_pool, s.next_pool_source, s.read_storage, s.read_source, s.write_storage,
                 s.write_source, s.jobid, s.when, s.catalog, jcr->JobPriority);
    return true;
}

// Picks the summary by the type of the job. This isn't mere output: some summaries set the level,
// and the one for a restore may ask for a JobId, so it has to run before the question in
// confirm_run.
bool show_summary(UAContext* ua, DirJcr* jcr, const run_ctx& rc) {
    switch (jcr->getJobType()) {
    case JT_BACKUP: return show_backup(ua, jcr, rc);
    case JT_VERIFY: return show_verify(ua, jcr, rc);
    case JT_ADMIN: return show_admin(ua, jcr, rc);
    case JT_RESTORE: return show_restore(ua, jcr, rc);
    case JT_COPY:
    case JT_MIGRATE: return show_mac(ua, jcr, rc);
    }
    // A type without a summary can't be confirmed: false ends the dialogue and the job isn't
    // started.
    ua->error_msg("Unknown Job Type=%d\n", jcr->getJobType());
    return false;
}

// --- Levels ---------------------------------------------------------------------------------------------------------

struct LevelChoice {
    const char* text;
    int32_t level;
};
// The order here is the order in the menu, and the number of the answer is used as an index into
// the table. A row can be added or moved without touching other code.
constexpr LevelChoice backup_levels[] = {{"Full", L_FULL},
                                         {"Incremental", L_INCREMENTAL},
                                         {"Differential", L_DIFFERENTIAL},
                                         {"Since", L_SINCE},
                                         {"VirtualFull", L_VIRTUAL_FULL}};
constexpr LevelChoice verify_levels[] = {{"Initialize Catalog", L_VERIFY_INIT},
                                         {"Verify Catalog", L_VERIFY_CATALOG},
                                         {"Verify Volume to Catalog", L_VERIFY_VOLUME_TO_CATALOG},
                                         {"Verify Disk to Catalog", L_VERIFY_DISK_TO_CATALOG},
                                         {"Verify Volume Data (not yet implemented)", L_VERIFY_DATA}};

// The size of the table is taken from the argument, so one function serves both tables. The
// prompts are added in table order, which makes the answer an index: picking "Differential" gives
// item 2, and backup_levels[2] holds L_DIFFERENTIAL.
template<size_t count>
void ask_level(UAContext* ua, DirJcr* jcr, const LevelChoice (&levels)[count]) {
    start_prompt(ua, "Levels:\n");
    for (const LevelChoice& choice : levels) add_prompt(ua, choice.text);
    int item = do_prompt(ua, "", "Select level", nullptr, 0);
    // A negative item means that nothing was chosen. The old level stays, and the index isn't
    // used.
    if (item >= 0) jcr->setJobLevel(levels[item].level);
}

// Writes the level straight to the job record, not to the run context. It returns true in each
// case, so a cancelled choice or a job without levels leads back to the summary.
bool change_level(UAContext* ua, DirJcr* jcr, run_ctx&) {
    if (jcr->is_JobType(JT_BACKUP)) {
        ask_level(ua, jcr, backup_levels);
    } else if (jcr->is_JobType(JT_VERIFY)) {
        ask_level(ua, jcr, verify_levels);
    } else {
        ua->warning_msg("Level not appropriate for this Job. Cannot be changed.\n");
    }
    return true;
}

// --- The other parameters -------------------------------------------------------------------------------------------
// Each asks for one. False: the dialogue ends and the job isn't run.

bool change_storage(UAContext* ua, DirJcr*, run_ctx& rc) {
    // The storage and its source are set together, so that the summary doesn't name a new storage
    // with an old origin. A cancelled choice leaves null here, and the return value then ends the
    // dialogue.
    rc.store.store = select_storage_resource(ua);
    pm_strcpy(rc.store.store_source, "user selection");
    // Marks the storage as the operator's choice, apart from one that the context got in another
    // way.
    rc.store_chosen = true;
    return rc.store.store != nullptr;
}

bool change_job(UAContext* ua, DirJcr*, run_ctx& rc) {
    JOB* job = select_job_resource(ua);
    // A new Job brings its own settings, so the switch is left to use_job instead of setting one
    // field. The && keeps a null job away from it; a cancelled choice or a failure there ends the
    // dialogue.
    return job && use_job(ua, rc, job);
}

bool change_fileset(UAContext* ua, DirJcr*, run_ctx& rc) {
    // Overwrites the field before the test. That does no harm on a cancelled choice, because false
    // ends the dialogue and the context isn't used for another summary.
    rc.fileset = select_fileset_resource(ua);
    return rc.fileset != nullptr;
}

bool change_client(UAContext* ua, DirJcr*, run_ctx& rc) {
    rc.client = select_client_resource(ua);
    return rc.client != nullptr;
}

bool change_when(UAContext* ua, DirJcr* jcr, run_ctx&) {
    if (!get_cmd(ua, "Please enter desired start time as YYYY-MM-DD HH:MM:SS (return for now): ")) return false;
    // The answer is handed on as typed, including an empty one, which the question offers as
    // "now".
    set_start_time(ua, jcr, ua->cmd);
    return true;
}

bool change_priority(UAContext* ua, DirJcr* jcr, run_ctx&) {
    if (!get_pint(ua, "Enter new Priority: ")) return false;
    // The range is checked on the 64-bit value before the cast below: 2147483648 is one more than
    // an int32_t holds and is refused. The message is followed by true, so the old priority is
    // kept and the summary comes again.
    if (ua->int64_value == 0 || ua->int64_value > INT32_MAX) {
        ua->send_msg("Priority must be a positive integer.\n");
    } else {
        jcr->JobPriority = static_cast<int32_t>(ua->pint32_value);
    }
    return true;
}

bool change_pool(UAContext* ua, DirJcr* jcr, run_ctx& rc) {
    POOL* pool = select_pool_resource(ua);
    // Choosing the pool that the job already has changes nothing, so the summary goes on naming
    // its real source instead of "User input".
    if (pool && strcmp(pool->hdr.name, jcr->pool->hdr.name) != 0) {
        rc.pool = pool;
        rc.pool_source = "User input";
    }
    // Unlike a cancelled choice of storage, FileSet or client, a cancelled pool keeps the old one
    // and returns to the summary. The next two functions do the same.
    return true;
}

bool change_next_pool(UAContext* ua, DirJcr*, run_ctx& rc) {
    // There is no source to set along with the pool here, as change_pool does.
    if (POOL* pool = select_pool_resource(ua)) rc.next_pool = pool;
    return true;
}

bool change_verify_job(UAContext* ua, DirJcr*, run_ctx& rc) {
    if (JOB* job = select_job_resource(ua)) rc.verify_job = job;
    return true;
}

bool change_bootstrap(UAContext* ua, DirJcr* jcr, run_ctx&) {
    if (!get_cmd(ua, "Please enter the Bootstrap file name: ")) return false;
    // A refused name leaves the bootstrap as it was; true leads back to the summary.
    if (!may_use_bootstrap(ua, ua->cmd)) return true;
    // An empty answer clears the bootstrap. If there is no JobId either, show_restore then asks
    // for one.
    set_bootstrap(jcr, *ua->cmd ? ua->cmd : nullptr);
    if (!jcr->RestoreBootstrap) return true;
    // Opened only to find out now, while the operator can still correct the name, whether the file
    // can be read. The "e" in the mode closes the descriptor in any program that is started
    // meanwhile.
    if (FILE* file = fopen(jcr->RestoreBootstrap, "re")) {
        fclose(file);
        return true;
    }
    // Made before the message is sent, because sending may change errno and the reason for the
    // failed open would be lost.
    berrno be;
    ua->send_msg("Warning cannot open %s: ERR=%s\n", jcr->RestoreBootstrap, be.bstrerror());
    // A file that can't be opened is dropped from the record, so the job isn't started with it.
    // The message above still needs the name, so this comes after it.
    set_bootstrap(jcr, nullptr);
    return true;
}

const char* unless_root(const char* prefix) {
    // A prefix of "/" would change nothing, so it becomes the empty text for "no prefix": "/"
    // gives "", while "/tmp/" stays as it is.
    return strcmp(prefix, "/") == 0 ? "" : prefix;
}

// Checks the destination against the session's access list, both for a prefix from change_where
// and for rename rules from Relocation::use. It tells the operator itself, so the callers just
// skip the change.
bool may_restore_to(UAContext* ua, const char* where) {
    if (acl_access_ok(ua, WHERE_ACL, where)) return true;
    ua->send_msg("No authoriztion for \"where\" specification.\n");
    return false;
}

bool change_where(UAContext* ua, DirJcr* jcr, run_ctx&) {
    if (!get_cmd(ua, "Please enter the full path prefix for restore (/ for none): ")) return false;
    // Converted before the access check, so the list is asked about the empty text and not about
    // "/".
    const char* where = unless_root(ua->cmd);
    // Passes null for the rules: a prefix and rename rules exclude each other, and the latest
    // choice is the one that counts.
    if (may_restore_to(ua, where)) set_where(jcr, where, nullptr);
    return true;
}

bool change_replace(UAContext* ua, DirJcr*, run_ctx& rc) {
    start_prompt(ua, "Replace:\n");
    // The table ends with a row whose name is null. Prompts follow its order, so the answer below
    // is an index into it.
    for (const s_kw* option = ReplaceOptions; option->name; option++) add_prompt(ua, option->name);
    int item = do_prompt(ua, "", "Select replace option", nullptr, 0);
    // Points to the name in the table, which show_restore prints as it is.
    if (item >= 0) rc.replace = ReplaceOptions[item].name;
    return true;
}

bool change_jobid(UAContext* ua, DirJcr* jcr, run_ctx&) {
    // Only clears the number. The question for the new one comes from show_restore, which asks
    // when it finds neither a JobId nor a bootstrap; hence the hint below when a bootstrap is set.
    jcr->TargetJobId = 0;
    if (jcr->RestoreBootstrap) ua->send_msg("You must set the bootstrap file to NULL to be able to specify a JobId.\n");
    return true;
}

bool change_plugin_options(UAContext* ua, DirJcr*, run_ctx& rc) {
    if (!get_cmd(ua, "Please enter the plugin options: ")) return false;
    // Replaced only when the session may use these options; otherwise the earlier ones stay.
    if (may_use_plugin_options(ua, ua->cmd)) rc.plugin_options = ua->cmd;
    return true;
}

// --- File relocation ------------------------------------------------------------------------------------------------

struct FreeRules {
    void operator()(alist* rules) const {
        // The entries are freed before the list that holds them; the other way round they could no
        // longer be reached.
        free_bregexps(rules);
        delete rules;
    }
};
using Rules = std::unique_ptr<alist, FreeRules>;

// A small menu that collects texts for renaming restored files. They stay in this object while the
// operator edits and tests them, and the job record isn't touched until "Use this ?" is chosen.
class Relocation {
public:
    bool run(UAContext* ua, DirJcr* jcr) {
        for (;;) {
            ua->send_msg("strip_prefix=%s add_prefix=%s add_suffix=%s\n", or_none(strip_.c_str()),
                         or_none(prefix_.c_str()), or_none(suffix_.c_str()));
            start_prompt(ua, "This will replace your current Where value\n");
            // The order of these items gives the case numbers below, so the two must be changed
            // together.
            for (const char* item : {"Strip prefix", "Add prefix", "Add file suffix", "Enter a regexp",
                                     "Test filename manipulation", "Use this ?"}) {
                add_prompt(ua, item);
            }
            switch (do_prompt(ua, "", "Select parameter to modify", nullptr, 0)) {
            case 0: ask(ua, "Please enter the path prefix to strip: ", strip_); break;
            case 1:
                ask(ua, "Please enter the path prefix to add (/ for none): ", prefix_);
                // As in change_where, "/" stands for no prefix. Cleared, it counts as not given
                // when text() builds the rules.
                if (prefix_ == "/") prefix_.clear();
                break;
            case 2: ask(ua, "Please enter the file suffix to add: ", suffix_); break;
            case 3: ask(ua, "Please enter a valid regexp (!from!to!): ", regexp_); break;
            case 4: test(ua); break;
            // Leaves the menu even if the rules were refused or can't be used; the next summary
            // shows what is then in force.
            case 5: use(ua, jcr); return true;
            // A cancelled menu throws the texts away, and true leads back to the summary with the
            // job unchanged.
            default: return true;
            }
        }
    }

private:
    static void ask(UAContext* ua, const char* question, std::string& text) {
        // Without an answer the old text stays. An empty answer replaces it, which is the way to
        // take a text back.
        if (get_cmd(ua, question)) text = ua->cmd;
    }

    // The rules typed, or those that the other texts stand for; empty when there are neither.
    std::string text() const {
        // A typed regexp wins over the three other texts, even if they are set. When nothing at
        // all is given, regexp_ is itself empty, so the same return covers both cases.
        if (!regexp_.empty() || (strip_.empty() && prefix_.empty() && suffix_.empty())) return regexp_;
        // The building functions take null for an option that wasn't given, so an empty text is
        // turned into null.
        auto given = [](const std::string& option) { return option.empty() ? nullptr : option.c_str(); };
        // The size is asked for with the same three options as the build below, so that the buffer
        // fits the rules.
        int size = bregexp_get_build_where_size(given(strip_), given(prefix_), given(suffix_));
        std::string rules(static_cast<size_t>(size), 0);
        bregexp_build_where(rules.data(), size, given(strip_), given(prefix_), given(suffix_));
        // The size is that of the buffer, not of the text. Cutting at the first zero byte removes
        // the unused rest: 12 characters in a buffer of 20 give a string of length 12.
        rules.resize(strlen(rules.c_str()));
        return rules;
    }

    void test(UAContext* ua) const {
        std::string rules_text = text();
        std::string reason;
        // Compiles what use() would compile, so a test shows what the restore would do. On failure
        // the pointer is null and the reason is printed below.
        Rules rules(get_bregexps(rules_text.c_str(), &reason));
        if (!regexp_.empty()) {
            ua->send_msg("regexwhere=%s\n", regexp_.c_str());
        } else {
            ua->send_msg("strip_prefix=%s add_prefix=%s add_suffix=%s result=%s\n", or_none(strip_.c_str()),
                         or_none(prefix_.c_str()), or_none(suffix_.c_str()), or_none(rules_text.c_str()));
        }
        if (!rules) {
            ua->send_msg("%s.\nCannot use your regexp\n", reason.c_str());
            return;
        }
        ua->send_msg("Enter a period (.) to stop this test\n");
        // Runs until get_cmd gives no more input; then the relocation menu comes again with the
        // texts unchanged.
        while (get_cmd(ua, "Please enter filename to test: ")) {
            char* renamed;
            apply_bregexps(ua->cmd, rules.get(), &renamed);
            ua->send_msg("%s -> %s\n", ua->cmd, renamed);
        }
    }

    void use(UAContext* ua, DirJcr* jcr) const {
        std::string rules_text = text();
        // The rules as a whole are checked, in the form in which they would go into the record. A
        // refusal returns before anything is set.
        if (!may_restore_to(ua, rules_text.c_str())) return;
        std::string reason;
        // Compiled only to see whether it can be; the temporary list is freed at the end of this
        // statement, and the job gets the text.
        bool usable = Rules(get_bregexps(rules_text.c_str(), &reason)) != nullptr;
        // Null for the prefix, since rules replace it. Rules that can't be compiled aren't stored
        // either: both arguments are then null.
        set_where(jcr, nullptr, usable ? rules_text.c_str() : nullptr);
        if (!usable) ua->send_msg("%s.\nCannot use your regexp.\n", reason.c_str());
    }

    std::string strip_, prefix_, suffix_, regexp_;
};

bool change_relocation(UAContext* ua, DirJcr* jcr, run_ctx&) {
    // A new object for each visit, so the texts start empty again when the operator comes back to
    // this item.
    return Relocation().run(ua, jcr);
}

// --- The menu -------------------------------------------------------------------------------------------------------

struct Parameter {
    const char* text;
    // The letters are compared with the value of getJobType().
    const char* types; // of the jobs that have it; null: all
    bool (*change)(UAContext* ua, DirJcr* jcr, run_ctx& rc);
};
// The order of the rows is the order in the menu. The two rows for a client never show together,
// since no letter is in both of their lists.
constexpr Parameter parameters[] = {
    {"Level", nullptr, change_level},
    {"Storage", nullptr, change_storage},
    {"Job", nullptr, change_job},
    {"FileSet", nullptr, change_fileset},
    {"Restore Client", "R", change_client},
    {"Client", "BVDcg", change_client},
    {"When", nullptr, change_when},
    {"Priority", nullptr, change_priority},
    {"Pool", "BVcg", change_pool},
    {"NextPool", "Bcg", change_next_pool},
    {"Verify Job", "V", change_verify_job},
    {"Bootstrap", "R", change_bootstrap},
    {"Where", "R", change_where},
    {"File Relocation", "R", change_relocation},
    {"Replace", "R", change_replace},
    {"JobId", "R", change_jobid},
    {"Plugin Options", "BR", change_plugin_options},
};

bool has_parameter(const DirJcr* jcr, const Parameter& parameter) {
    if (parameter.types && !strchr(parameter.types, jcr->getJobType())) return false;
    // The letters can't express this rule: a backup has a next pool only at level VirtualFull. A
    // change of level in this dialogue can therefore make the item appear or go. Copy and
    // migration jobs have it at any level.
    return parameter.change != change_next_pool || !jcr->is_JobType(JT_BACKUP) || jcr->getJobLevel() == L_VIRTUAL_FULL;
}

bool change_parameter(UAContext* ua, DirJcr* jcr, run_ctx& rc) {
    // Maps the menu's numbers back to rows, as rows that don't apply are skipped. For a restore,
    // item 5 is "When", though that is parameters[6], because "Client" was left out. As large as
    // the table, it has room for each row.
    const Parameter* shown[std::size(parameters)];
    int count = 0;
    start_prompt(ua, "Parameters to modify:\n");
    for (const Parameter& parameter : parameters) {
        if (!has_parameter(jcr, parameter)) continue;
        add_prompt(ua, parameter.text);
        shown[count++] = &parameter;
    }
    int item = do_prompt(ua, "", "Select parameter to modify", nullptr, 0);
    // The test for a negative item comes first, so a cancelled menu doesn't index the array. It
    // gives false, which ends the whole dialogue rather than going back to the summary.
    return item >= 0 && shown[item]->change(ua, jcr, rc);
}

bool is_prefix_of(const char* answer, const char* word) {
    // Compares as many characters as were typed, in either case: "y" and "YE" fit "yes", "yesx"
    // doesn't. An empty answer fits any word, so the caller must deal with it first.
    return strncasecmp(answer, word, strlen(answer)) == 0;
}

} // namespace

// One round of the dialogue: summary, question, answer. "Again" asks the caller to bring the
// context into the record and call once more; "start" and "stop" end the dialogue.
RunAnswer confirm_run(UAContext* ua, DirJcr* jcr, run_ctx& rc) {
    if (!show_summary(ua, jcr, rc) || !get_cmd(ua, "OK to run? (yes/mod/no): ")) return RunAnswer::stop;
    const char* answer = ua->cmd;
    bool has_keywords =
        strncasecmp(answer, ".mod ", 5) == 0 || (strncasecmp(answer, "mod ", 4) == 0 && strlen(answer) > 6);
    if (has_keywords) {
        // Splits the typed line into arguments, which the scan below then reads as if they
        // belonged to the command. It has to come first, or the scan would see the old arguments.
        parse_ua_args(ua);
        // Set before the scan, so that the scan knows that it changes a request already made.
        rc.modifying = true;
        return scan_run_command_line_arguments(ua, rc) ? RunAnswer::again : RunAnswer::stop;
    }
    // Return alone means yes. This must stand before the prefix tests, since the empty text would
    // fit "mod" and open the menu.
    if (!*answer) return RunAnswer::start;
    if (is_prefix_of(answer, "mod")) return change_parameter(ua, jcr, rc) ? RunAnswer::again : RunAnswer::stop;
    if (is_prefix_of(answer, "yes")) return RunAnswer::start;
    if (is_prefix_of(answer, "no")) return RunAnswer::stop;
    // An answer that isn't understood neither starts nor drops the job; the summary and the
    // question come again.
    ua->send_msg("\nBad response: %s. You must answer yes, mod, or no.\n\n", answer);
    return RunAnswer::again;
}
