// The arguments of a run command, and the resources that they name. What isn't named comes from the Job; everything is
// checked against the session's access lists.
#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <utility>

#include "applog/clog.h"
#include "config/res.h"
#include "director/console/run/run_ctx.h"
#include "director/job/jobs.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/sellist.h"

// --- Keywords -------------------------------------------------------------------------------------------------------

namespace {

// Declared ahead because Reader takes a Keyword and Keyword in turn holds a pointer to a Reader.
struct Keyword;
using Reader = bool(UAContext* ua, run_ctx& rc, const Keyword& keyword, const char* value); // false: after a message

// One row of the table below. The member pointers let one reader serve many fields, but the
// readers follow them unchecked: read_text, read_jobid and read_where need text, read_number needs
// number, and read_yesno needs number and given. A new row must set what its reader uses.
struct Keyword {
    const char* name;
    Reader* read;
    const char* run_ctx::*text = nullptr;
    int32_t run_ctx::*number = nullptr;
    bool run_ctx::*given = nullptr;
    const char* twice = nullptr; // the message when the field is set already; null: the last value counts
    bool replaceable = false;    // a change to the job may set it again
    // Passed to LOGMSG as the format, so its one conversion must fit the reader: %s for read_text,
    // an integer one or %c for read_number.
    const char* log = nullptr;
};

// Decides whether a value may be stored. Keywords that share a field share the check: client=a
// fd=b ends with "Client specified twice.", while since=a since=b keeps b, because that row has no
// twice.
bool is_first(UAContext* ua, const run_ctx& rc, const Keyword& keyword, bool is_set) {
    if (!is_set || !keyword.twice || (keyword.replaceable && rc.modifying)) return true;
    ua->send_msg("%s specified twice.\n", keyword.twice);
    return false;
}

bool read_text(UAContext* ua, run_ctx& rc, const Keyword& keyword, const char* value) {
    // The pointer itself is the mark for "already set", so an empty value counts as set too.
    if (!is_first(ua, rc, keyword, rc.*keyword.text != nullptr)) return false;
    rc.*keyword.text = value;
    if (keyword.log) LOGMSG(AL_DEBUG, keyword.log, value);
    return true;
}

// Makes no is_first check, so a repeated keyword simply overwrites the number.
bool read_number(UAContext*, run_ctx& rc, const Keyword& keyword, const char* value) {
    rc.*keyword.number = static_cast<int32_t>(str_to_int64(value));
    // Some rows print the number as a character: joblevel=70 is logged as F.
    if (keyword.log) LOGMSG(AL_DEBUG, keyword.log, rc.*keyword.number);
    return true;
}

// A reader of its own, because bytes is 64 bits wide and Keyword::number can point to 32-bit
// fields only.
bool read_bytes(UAContext*, run_ctx& rc, const Keyword&, const char* value) {
    rc.bytes = str_to_int64(value);
    LOGMSG(AL_DEBUG, "bytes:%lld", rc.bytes);
    return true;
}

// The given flag sets an explicit no apart from a keyword that wasn't used; the number alone can't
// show that. It is set only after the value has been accepted.
bool read_yesno(UAContext* ua, run_ctx& rc, const Keyword& keyword, const char* value) {
    if (!is_first(ua, rc, keyword, rc.*keyword.given)) return false;
    if (!is_yesno(value, &(rc.*keyword.number))) {
        ua->send_msg("Invalid %s flag.\nInvalid keyword: %s\n", keyword.name, keyword.name);
        return false;
    }
    rc.*keyword.given = true;
    return true;
}

// jobid and alljobid fill the same text field, so a command can hold one of them only. For a list
// such as 12,15 the text keeps the whole list and jobid_number becomes 12, since atoi stops at the
// comma.
bool read_jobid(UAContext* ua, run_ctx& rc, const Keyword& keyword, const char* value) {
    if (!read_text(ua, rc, keyword, value)) return false;
    rc.jobid_number = atoi(value);
    // Assigned in both cases, so that a later jobid= in a change to the job takes back an earlier
    // alljobid=.
    rc.all_jobids = strcasecmp(keyword.name, "alljobid") == 0;
    return true;
}

// A prefix and rename rules exclude each other.
bool read_where(UAContext* ua, run_ctx& rc, const Keyword& keyword, const char* value) {
    // Looks at both fields, not just the keyword's own: where= after regexwhere= must be refused
    // as well, unless it is a change to the job.
    if (!is_first(ua, rc, keyword, rc.where || rc.regexwhere)) return false;
    if (!acl_access_ok(ua, WHERE_ACL, value)) {
        // The reader serves both rows; the field that a row points to tells which keyword was
        // used.
        if (keyword.text == &run_ctx::where) {
            ua->send_msg("No authoriztion for \"where\" specification.\n");
        } else {
            ua->send_msg("No authorization for \"regexwhere\" specification.\n");
        }
        return false;
    }
    // While modifying, is_first lets a second value through, so the other kind may still be set
    // here. Clearing both first keeps at most one of them.
    rc.where = rc.regexwhere = nullptr;
    rc.*keyword.text = value;
    return true;
}

bool read_bootstrap(UAContext* ua, run_ctx& rc, const Keyword& keyword, const char* value) {
    // The check comes first, so a refused file name never gets into the context. It also gives the
    // message.
    return may_use_bootstrap(ua, value) && read_text(ua, rc, keyword, value);
}

bool read_plugin_options(UAContext* ua, run_ctx& rc, const Keyword& keyword, const char* value) {
    return may_use_plugin_options(ua, value) && read_text(ua, rc, keyword, value);
}

bool read_priority(UAContext* ua, run_ctx& rc, const Keyword& keyword, const char* value) {
    // 0 can serve as "not given yet" because the lines below never leave it in the field.
    if (!is_first(ua, rc, keyword, rc.priority != 0)) return false;
    rc.priority = atoi(value);
    // A bad value is replaced, not refused: priority=0, priority=-3 and priority=abc, which atoi
    // turns into 0, all give 10.
    if (rc.priority < 1) {
        ua->send_msg("Priority must be positive nonzero setting it to 10.\n");
        rc.priority = 10;
    }
    return true;
}

// The value isn't looked at, but read_argument still insists on one.
bool read_cloned(UAContext*, run_ctx& rc, const Keyword&, const char*) {
    rc.cloned = true;
    return true;
}

// Has nothing to store. Without its row, though, a bare yes would be taken for the job name in
// read_argument.
bool read_yes(UAContext*, run_ctx&, const Keyword&, const char*) {
    return true;
}

using R = run_ctx;
// Values of plug-in options may be passwords: none is logged.
const Keyword keywords[] = {
    {.name = "alljobid", .read = read_jobid, .text = &R::jobid_text, .twice = "JobId", .replaceable = true},
    {.name = "jobid", .read = read_jobid, .text = &R::jobid_text, .twice = "JobId", .replaceable = true},
    {.name = "client", .read = read_text, .text = &R::client_name, .twice = "Client"},
    {.name = "fd", .read = read_text, .text = &R::client_name, .twice = "Client"},
    {.name = "fileset", .read = read_text, .text = &R::fileset_name, .twice = "FileSet"},
    {.name = "level", .read = read_text, .text = &R::level_name, .twice = "Level"},
    {.name = "storage", .read = read_text, .text = &R::storage_name, .twice = "Storage"},
    {.name = "sd", .read = read_text, .text = &R::storage_name, .twice = "Storage"},
    {.name = "regexwhere",
     .read = read_where,
     .text = &R::regexwhere,
     .twice = "RegexWhere or Where",
     .replaceable = true},
    {.name = "where", .read = read_where, .text = &R::where, .twice = "Where or RegexWhere", .replaceable = true},
    {.name = "bootstrap", .read = read_bootstrap, .text = &R::bootstrap, .twice = "Bootstrap", .replaceable = true},
    {.name = "replace", .read = read_text, .text = &R::replace, .twice = "Replace", .replaceable = true},
    {.name = "when", .read = read_text, .text = &R::when, .twice = "When", .replaceable = true},
    {.name = "priority", .read = read_priority, .twice = "Priority", .replaceable = true},
    {.name = "yes", .read = read_yes},
    {.name = "verifyjob", .read = read_text, .text = &R::verify_job_name, .twice = "Verify Job"},
    {.name = "files", .read = read_number, .number = &R::files},
    {.name = "catalog", .read = read_text, .text = &R::catalog_name},
    {.name = "since", .read = read_text, .text = &R::since},
    {.name = "cloned", .read = read_cloned},
    {.name = "verifylist", .read = read_text, .text = &R::verify_list},
    {.name = "migrationjob", .read = read_text, .text = &R::migration_job_name, .twice = "Migration Job"},
    {.name = "pool", .read = read_text, .text = &R::pool_name, .twice = "Pool"},
    {.name = "backupclient", .read = read_text, .text = &R::client_name, .twice = "Client"},
    {.name = "restoreclient",
     .read = read_text,
     .text = &R::restore_client_name,
     .twice = "Restore Client",
     .replaceable = true},
    {.name = "pluginoptions", .read = read_plugin_options, .text = &R::plugin_options, .twice = "Plugin Options"},
    {.name = "spooldata",
     .read = read_yesno,
     .number = &R::spool_data,
     .given = &R::spool_data_given,
     .twice = "Spool flag"},
    {.name = "comment", .read = read_text, .text = &R::comment},
    {.name = "ignoreduplicatecheck",
     .read = read_yesno,
     .number = &R::ignore_duplicate_check,
     .given = &R::ignore_duplicate_check_given,
     .twice = "IgnoreDuplicateCheck flag"},
    {.name = "accurate",
     .read = read_yesno,
     .number = &R::accurate,
     .given = &R::accurate_given,
     .twice = "Accurate flag"},
    {.name = "job", .read = read_text, .text = &R::job_name, .twice = "Job name"},
    {.name = "mediatype", .read = read_text, .text = &R::media_type, .twice = "Media Type"},
    {.name = "nextpool", .read = read_text, .text = &R::next_pool_name, .twice = "NextPool"},
    {.name = "jobresname", .read = read_text, .text = &R::job_resname, .twice = "Job ResName", .log = "job_resname:%s"},
    {.name = "runbeforejob", .read = read_text, .text = &R::run_before_job, .twice = "RunBeforeJob"},
    {.name = "runafterjob", .read = read_text, .text = &R::run_after_job, .twice = "RunAfterJob"},
    {.name = "agenttype", .read = read_number, .number = &R::agent_type, .log = "agenttype:%c"},
    {.name = "bytes", .read = read_bytes},
    {.name = "joblevel", .read = read_number, .number = &R::job_level, .log = "JobLevel:%c"},
    {.name = "userid", .read = read_number, .number = &R::user_id, .log = "UserId:%d"},
    {.name = "backuplocation", .read = read_number, .number = &R::backup_location, .log = "backuplocation:%d"},
    {.name = "volsessionid", .read = read_number, .number = &R::vol_session_id, .log = "volsessionid:%d"},
    {.name = "volsessiontime", .read = read_number, .number = &R::vol_session_time, .log = "volsessiontime:%d"},
    {.name = "ParentJobId", .read = read_number, .number = &R::parent_jobid, .log = "ParentJobId:%d"},
};

// Finds the row by the whole name, ignoring case, and leaves the value to its reader. value is
// null for a bare word. Only yes may come bare, so the other readers can use value without a
// check.
bool read_argument(UAContext* ua, run_ctx& rc, const char* name, const char* value) {
    for (const Keyword& keyword : keywords) {
        if (strcasecmp(name, keyword.name) != 0) continue;
        if (!value && keyword.read != read_yes) {
            ua->send_msg("Value missing for keyword %s\n", name);
            return false;
        }
        // j is the row's index in the table, from the distance of the pointers: 0 for alljobid, 2
        // for client.
        LOGMSG(AL_DEBUG, "Got j=%d keyword=%s.", static_cast<int>(&keyword - keywords), keyword.name);
        return keyword.read(ua, rc, keyword, value);
    }
    // A bare word that is no keyword names the Job, once: "run nightly" sets job_name, "run
    // nightly weekly" ends with "Invalid keyword: weekly". A Job that is called like a keyword
    // needs job=.
    if (!rc.job_name && !value) {
        rc.job_name = name;
        return true;
    }
    ua->send_msg("Invalid keyword: %s\n", name);
    return false;
}

// Quotes only hold words together. One that is meant to stand in a value ends it, or takes the words behind it along.
bool has_sound_quotes(UAContext* ua) {
    std::string_view line = ua->cmd;
    // The count finds a quote left open, as in where="/tmp with its single one. It can't find
    // comment="a \"b\" c", whose four quotes are even, hence the search for a backslash before a
    // quote.
    if (std::count(line.begin(), line.end(), '"') % 2 == 0 && line.find("\\\"") == std::string_view::npos) return true;
    ua->send_msg("A double quote is not closed, or is meant to be part of a value, which it cannot be.\n");
    return false;
}

// What the arguments of an earlier pass named has been taken over by now.
void forget_names(run_ctx& rc) {
    // Names left over would make is_first refuse the same keyword in the next pass, and the
    // getters below would look them up again in place of the resources already found.
    rc.job_name = rc.catalog_name = rc.pool_name = rc.next_pool_name = rc.storage_name = rc.client_name = nullptr;
    rc.media_type = rc.restore_client_name = rc.fileset_name = rc.verify_job_name = rc.migration_job_name = nullptr;
    rc.comment = rc.verify_list = rc.job_resname = rc.run_before_job = rc.run_after_job = nullptr;
    // Only the marks go; the numbers keep their values, which count for nothing until they are
    // given again.
    rc.accurate_given = rc.spool_data_given = rc.ignore_duplicate_check_given = false;
}

// --- Resources ------------------------------------------------------------------------------------------------------

template<class T>
T* find(int type, const char* name) {
    // The cast is unchecked: type and T must belong together, as R_POOL and POOL do. Callers take
    // null as "no such resource".
    return reinterpret_cast<T*>(GetResWithName(type, name));
}

// Another Job than before brings its own resources. A restore keeps them: they say what is read and who gets it.
void change_job(run_ctx& rc, JOB* job) {
    bool both_restore = rc.job && rc.job->type == JT_RESTORE && job->type == JT_RESTORE;
    // On the first pass rc.job is null and nothing is dropped, so the catalog that get_catalog has
    // just found stays.
    if (rc.job && rc.job != job && !both_restore) {
        // The getters turn to the Job only where a field is null. Anything left here would pass
        // for a choice made for the new Job.
        rc.client = nullptr;
        rc.fileset = nullptr;
        rc.store.store = nullptr;
        rc.store_chosen = false;
        rc.pool = rc.next_pool = nullptr;
        rc.pool_source = nullptr;
        rc.verify_job = rc.migration_job = nullptr;
        rc.catalog = nullptr;
    }
    rc.job = job;
}

// Of the Jobs that it sees, a console may be allowed to run some only.
bool may_run(UAContext* ua, const JOB* job) {
    const char* name = job->hdr.name;
    // RUN_ACL counts only where the session has a restricted one. Without it, every Job that
    // JOB_ACL admits may be run.
    if (acl_access_ok(ua, JOB_ACL, name) && (!have_restricted_acl(ua, RUN_ACL) || acl_access_ok(ua, RUN_ACL, name))) {
        return true;
    }
    ua->error_msg("No authorization. Job \"%s\".\n", name);
    return false;
}

// Takes the named Job, else the one from an earlier pass, else asks. The context changes only at
// the end, so a refused Job or a selection without result leaves the old one in place.
bool get_job(UAContext* ua, run_ctx& rc) {
    JOB* job = rc.job;
    if (rc.job_name) {
        job = find<JOB>(R_JOB, rc.job_name);
        if (!job) {
            // An empty name, as in job="", is no mistake to report: it leads straight to the
            // selection, and wrong_name becomes zero because the first character is the
            // terminator.
            if (*rc.job_name) ua->send_msg("Job \"%s\" not found\n", rc.job_name);
            ua->wrong_name = *rc.job_name;
            job = select_job_resource(ua);
        }
    } else if (!job) {
        ua->send_msg("A job name must be specified.\n");
        job = select_job_resource(ua);
    }
    if (!job) return false;
    if (!may_run(ua, job)) return false;
    change_job(rc, job);
    return true;
}

bool may_use_pool(UAContext* ua, const POOL* pool, const char* what) {
    if (acl_access_ok(ua, POOL_ACL, pool->hdr.name)) return true;
    ua->error_msg("No authorization. %s \"%s\".\n", what, pool->hdr.name);
    return false;
}

// Named pool first, then one kept from before, then the Job's. Storage, client and fileset follow
// the same order, so a resource once found survives later passes until it is named anew or
// change_job drops it.
bool get_pool(UAContext* ua, run_ctx& rc) {
    if (rc.pool_name) {
        rc.pool = find<POOL>(R_POOL, rc.pool_name);
        if (!rc.pool) {
            if (*rc.pool_name) ua->warning_msg("Pool \"%s\" not found.\n", rc.pool_name);
            ua->wrong_name = *rc.pool_name;
            rc.pool = select_pool_resource(ua);
        }
        // Also set when the pool was picked from the list. It stays null if the pool comes from
        // the Job.
        rc.pool_source = "Command input";
    } else if (!rc.pool) {
        rc.pool = rc.job->pool;
    }
    return rc.pool && may_use_pool(ua, rc.pool, "Pool");
}

bool get_next_pool(UAContext* ua, run_ctx& rc) {
    if (rc.next_pool_name) {
        rc.next_pool = find<POOL>(R_POOL, rc.next_pool_name);
        if (!rc.next_pool) {
            if (*rc.next_pool_name) ua->warning_msg("NextPool \"%s\" not found.\n", rc.next_pool_name);
            ua->wrong_name = *rc.next_pool_name;
            rc.next_pool = select_pool_resource(ua);
        }
    }
    // The check covers the pool that will really be used, even if nobody named it. A job without a
    // next pool passes. get_pool must have run before, since next_pool_of may read rc.pool.
    const POOL* next_pool = next_pool_of(rc);
    return !next_pool || may_use_pool(ua, next_pool, "NextPool");
}

bool get_storage(UAContext* ua, run_ctx& rc) {
    // Store, source and store_chosen have to change together. If the name isn't found, the second
    // call replaces "command line" by "user selection"; a null store is caught further down.
    auto take = [&rc](STORE* store, const char* source) {
        rc.store_chosen = true;
        rc.store.store = store;
        pm_strcpy(rc.store.store_source, source);
    };
    if (rc.storage_name) {
        take(find<STORE>(R_STORAGE, rc.storage_name), "command line");
        if (!rc.store.store) {
            if (*rc.storage_name) ua->warning_msg("Storage \"%s\" not found.\n", rc.storage_name);
            ua->wrong_name = *rc.storage_name;
            take(select_storage_resource(ua), "user selection");
        }
    } else if (!rc.store.store) {
        // Leaves store_chosen alone, so storage that comes from the Job doesn't pass for the
        // operator's choice.
        get_job_storage(&rc.store, rc.job, nullptr);
    }
    if (!rc.store.store) {
        ua->error_msg("No storage specified.\n");
        return false;
    }
    // Checks the name of the resource found, not the text typed: after a selection the two differ.
    const char* name = rc.store.store->hdr.name;
    if (acl_access_ok(ua, STORAGE_ACL, name)) return true;
    ua->error_msg("No authorization. Storage \"%s\".\n", name);
    return false;
}

bool get_client(UAContext* ua, run_ctx& rc) {
    // client_name plays no part here; saves_named_client compares it afterwards.
    if (rc.restore_client_name) {
        rc.client = find<CLIENT>(R_CLIENT, rc.restore_client_name);
        if (!rc.client) {
            if (*rc.restore_client_name) ua->warning_msg("Restore Client \"%s\" not found.\n", rc.restore_client_name);
            ua->wrong_name = *rc.restore_client_name;
            rc.client = select_client_resource(ua);
        }
    } else if (!rc.client) {
        rc.client = rc.job->client;
    }
    if (!rc.client) return false;
    if (acl_access_ok(ua, CLIENT_ACL, rc.client->hdr.name)) return true;
    ua->error_msg("No authorization. Client \"%s\".\n", rc.client->hdr.name);
    return false;
}

// client= names whose files a restore brings back. Whoever gives it to a backup means the one that is saved.
bool saves_named_client(UAContext* ua, const run_ctx& rc) {
    // Needs rc.client, so it runs after get_client. If the Job saves web1, client=web2 is refused
    // with the hint restoreclient=web2, while client=web1 passes. The comparison heeds case.
    if (rc.job->type != JT_BACKUP || !rc.client_name || strcmp(rc.client_name, rc.client->hdr.name) == 0) return true;
    ua->error_msg("Job \"%s\" saves Client \"%s\". For another one use restoreclient=%s\n", rc.job->hdr.name,
                  rc.client->hdr.name, rc.client_name);
    return false;
}

bool get_fileset(UAContext* ua, run_ctx& rc) {
    if (rc.fileset_name) {
        rc.fileset = find<FILESET>(R_FILESET, rc.fileset_name);
        if (!rc.fileset) {
            ua->send_msg("FileSet \"%s\" not found.\n", rc.fileset_name);
            ua->wrong_name = *rc.fileset_name;
            rc.fileset = select_fileset_resource(ua);
        }
    } else if (!rc.fileset) {
        rc.fileset = rc.job->fileset;
    }
    if (!rc.fileset) return false;
    if (acl_access_ok(ua, FILESET_ACL, rc.fileset->hdr.name)) return true;
    ua->send_msg("No authorization. FileSet \"%s\".\n", rc.fileset->hdr.name);
    return false;
}

bool get_catalog(UAContext* ua, run_ctx& rc) {
    // Leaves a catalog from an earlier pass as it is.
    if (!rc.catalog_name) return true;
    rc.catalog = find<CAT>(R_CATALOG, rc.catalog_name);
    if (!rc.catalog) {
        // Unlike the other resources, an unknown catalog offers no selection and ends the command.
        ua->error_msg("Catalog \"%s\" not found\n", rc.catalog_name);
        return false;
    }
    if (acl_access_ok(ua, CATALOG_ACL, rc.catalog_name)) return true;
    ua->error_msg("No authorization. Catalog \"%s\".\n", rc.catalog_name);
    return false;
}

// The Job whose backup this one verifies, copies or migrates.
bool get_earlier_job(UAContext* ua, const run_ctx& rc, const char* name, const char* what, JOB*& job) {
    // job refers to a field of the same context, verify_job or migration_job, so assigning it
    // stores the result although rc is const here.
    if (name) {
        job = find<JOB>(R_JOB, name);
        if (!job) {
            ua->send_msg("%s \"%s\" not found.\n", what, name);
            ua->wrong_name = *name;
            job = select_job_resource(ua);
            return job != nullptr;
        }
        if (!acl_access_ok(ua, JOB_ACL, name)) {
            ua->error_msg("No authorization. Job \"%s\".\n", name);
            return false;
        }
    } else if (!job) {
        job = rc.job->verifyjob;
    }
    // job may still be null here. That is no error, as not every job has an earlier one to work
    // on.
    return true;
}

// Called by db_sql_query for each row, with the pair from may_use_jobids as context. The binding
// is a reference, so the name of a refused Job reaches the caller.
int note_refused_job(void* context, int, char** row) {
    auto& [ua, refused] = *static_cast<std::pair<UAContext*, std::string>*>(context);
    if (!row[0] || !acl_access_ok(ua, JOB_ACL, row[0])) refused = row[0] ? row[0] : "";
    // 0 lets the query go on to the next row.
    return 0;
}

// Who may use some Jobs only may read the backups of these only.
bool may_use_jobids(UAContext* ua, const char* jobids) {
    // Without a list, or in a session without console_res, the catalog isn't asked at all.
    if (!jobids || !ua->console_res) return true;
    sellist selection;
    // Every JobId is written out in the IN list below, which is why "all" and very long selections
    // are refused. The query gets the parsed numbers, not the operator's text.
    if (!selection.set_string(jobids, true) || selection.is_all() || selection.size() > sellist::MOST_EXPANDED) {
        ua->error_msg("Invalid JobId in list.\n");
        return false;
    }
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, "SELECT Name FROM Job WHERE JobId IN (%s)", selection.get_expanded_list());
    // note_refused_job casts its void pointer back to exactly this type; change both together.
    std::pair<UAContext*, std::string> check(ua, {});
    // A failed query refuses the list, because nothing is known about its Jobs then.
    if (!db_sql_query(ua->db, query.c_str(), note_refused_job, &check)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }
    if (check.second.empty()) return true;
    ua->error_msg("No authorization. Job \"%s\".\n", check.second.c_str());
    return false;
}

} // namespace

POOL* next_pool_of(const run_ctx& rc) {
    // Needs rc.job, and rc.pool too if neither the context nor the Job has a next pool.
    if (rc.next_pool) return rc.next_pool;
    return rc.job->nextpool ? rc.job->nextpool : rc.pool->nextpool;
}

// Needs rc.job. The order matters: get_next_pool reads the pool, saves_named_client the client.
// The first step that fails ends the chain, and what was found before it stays in the context.
static bool find_resources(UAContext* ua, run_ctx& rc) {
    return get_pool(ua, rc) && get_next_pool(ua, rc) && get_storage(ua, rc) && get_client(ua, rc) &&
           saves_named_client(ua, rc) && get_fileset(ua, rc) &&
           get_earlier_job(ua, rc, rc.verify_job_name, "Verify Job", rc.verify_job) &&
           get_earlier_job(ua, rc, rc.migration_job_name, "Migration Job", rc.migration_job);
}

bool use_job(UAContext* ua, run_ctx& rc, JOB* job) {
    // Comes before any change, so a refused Job leaves names and resources as they were.
    if (!may_run(ua, job)) return false;
    // The names belonged to the old Job's command; find_resources would otherwise apply them to
    // the new one.
    forget_names(rc);
    change_job(rc, job);
    return find_resources(ua, rc);
}

bool scan_run_command_line_arguments(UAContext* ua, run_ctx& rc) {
    // Must come before the loop, which stores the new names in the same fields.
    forget_names(rc);
    if (!has_sound_quotes(ua)) return false;
    // Starts at 1 because entry 0 is the command word itself.
    for (int i = 1; i < ua->argc; i++) {
        if (!read_argument(ua, rc, ua->argk[i], ua->argv[i])) return false;
    }
    // Copied into a string, since the argument text doesn't outlive the next parsed answer.
    // Without a new value the earlier one stays on show.
    if (rc.client_name) rc.shown_client = rc.client_name;
    if (rc.verify_list) rc.shown_verify_list = rc.verify_list;
    // get_job must come before find_resources, which relies on rc.job. The JobIds come last, so
    // the catalog is queried only once the rest has been accepted.
    return (!rc.comment || is_comment_legal(ua, rc.comment)) && get_catalog(ua, rc) && get_job(ua, rc) &&
           find_resources(ua, rc) && may_use_jobids(ua, rc.jobid_text);
}
