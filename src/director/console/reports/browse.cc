// Dot commands for a program that shows saved files as a file manager shows a disk. What they list comes from
// cats/browse.h, one message for each row:
//
//    folder   PathId 0 FileId JobId LStat name/       "." and ".." first
//    file     PathId FilenameId FileId JobId LStat name
//    version  PathId FilenameId FileId JobId LStat digest volume in-changer
//    volume   volume in-changer
//
// with tabs between the columns. Each works on a connection of its own, so rows may go out while they arrive.
#include <strings.h>
#include <sys/stat.h>

#include <cctype>
#include <cstring>
#include <string>

#include "cats/browse.h"
#include "config/res.h"
#include "director/console/commands.h"
#include "director/console/reports/catalog_view.h"
#include "findlib/attribs.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// --- Arguments

struct Arguments {
    // Stays 0 when no usable id was given; then `path` decides. The pointers below lead into the
    // session's arguments and are valid only as long as those are.
    DBId_t PathId = 0;
    const char* path = nullptr; // or the name of a restore list
    const char* jobids = nullptr;
    const char* user = nullptr;
    // Also in force when the argument is no number or too large, because read_number then leaves
    // it alone.
    int32_t limit = 2000;
    int32_t offset = 0;
};

// The value of the last argument of that name; null when there is none.
const char* last_value(UAContext* ua, const char* keyword) {
    // Runs backwards and stops before 0, the command word. With path=/a path=/b the result is /b.
    // A keyword without a value is passed over, so an earlier one that has a value still counts.
    for (int i = ua->argc - 1; i > 0; i--) {
        if (ua->argv[i] && strcasecmp(ua->argk[i], keyword) == 0) return ua->argv[i];
    }
    return nullptr;
}

// What isn't such a number, or too large, leaves the value as it is.
template<class Number>
void read_number(UAContext* ua, const char* keyword, Number& value) {
    const char* text = last_value(ua, keyword);
    // Any number of 19 digits fits into 64 bits, while one of 20 may not, so longer texts are
    // dropped before they are converted.
    if (!text || !is_an_integer(text) || strlen(text) > 19) return;
    uint64 number = str_to_uint64(text);
    // Converts to the target type and back: only a number that survives this is taken. For a limit
    // of 3000000000 the 32-bit value would be -1294967296, which doesn't convert back to the same
    // number, so the limit stays 2000.
    if (static_cast<uint64>(static_cast<Number>(number)) == number) value = static_cast<Number>(number);
}

// A list that ends in a comma is refused as well, since "3,5," would not fit between the brackets
// of an SQL IN. A malformed list gives null, so callers can't tell it from a missing one.
const char* number_list(UAContext* ua, const char* keyword) {
    const char* text = last_value(ua, keyword);
    return text && is_a_number_list(text) && !strchr(text + strlen(text) - 1, ',') ? text : nullptr;
}

// True when they name a folder and, for commands that ask for jobs, these too.
bool bvfs_parse_arg(UAContext* ua, Arguments* arguments, bool with_jobs) {
    // Everything is read before the result is formed, so a caller that ignores the result still
    // finds what was given. The job list is read only if it is asked for; otherwise `jobids` stays
    // null.
    read_number(ua, "pathid", arguments->PathId);
    arguments->path = last_value(ua, "path");
    arguments->user = last_value(ua, "username");
    if (with_jobs) arguments->jobids = number_list(ua, "jobid");
    read_number(ua, "limit", arguments->limit);
    read_number(ua, "offset", arguments->offset);
    return (arguments->PathId != 0 || arguments->path) && (!with_jobs || arguments->jobids);
}

// The same for commands that need both. False after a message.
bool parse_folder_of_jobs(UAContext* ua, Arguments* arguments) {
    if (bvfs_parse_arg(ua, arguments, true)) return true;
    ua->error_msg("Can't find jobid, pathid or path argument\n");
    return false;
}

// --- Rows

constexpr char no_attributes[] = "A A A A A A A A A A A A A A";

// A column that is NULL in the catalog arrives as a null pointer, which must not reach a %s.
const char* text_of(const char* column) {
    return column ? column : "";
}

// Turns one row of the browser's queries into one message. The letter in row[0] tells the kind;
// then come PathId, FilenameId, the name or digest, JobId, LStat, FileId, volume and in-changer.
// All nine have to be there, though some may be null.
int bvfs_result_handler(void* session, int, char** row) {
    auto* ua = static_cast<UAContext*>(session);
    // A row without a FileId has no saved entry of its own. It gets 0 for both ids and a
    // placeholder for the attributes, so that a reader still finds the same number of columns.
    bool saved = row[6] && is_an_integer(row[6]);
    const char* FileId = saved ? row[6] : "0";
    const char* JobId = saved ? text_of(row[4]) : "0";
    const char* LStat = saved ? text_of(row[5]) : no_attributes;
    switch (*row[0]) {
    case 'D':
        ua->send_msg("%s\t0\t%s\t%s\t%s\t%s\n", row[1], FileId, JobId, LStat, bvfs_basename_dir(text_of(row[3])));
        break;
    case 'F': ua->send_msg("%s\t%s\t%s\t%s\t%s\t%s\n", row[1], row[2], FileId, JobId, LStat, text_of(row[3])); break;
    case 'V':
        ua->send_msg("%s\t%s\t%s\t%s\t%s\t%s\t%s\t%s\n", row[1], row[2], FileId, JobId, LStat, text_of(row[3]),
                     text_of(row[7]), text_of(row[8]));
        break;
    case 'L': ua->send_msg("%s\t%s\n", text_of(row[7]), text_of(row[8])); break;
    }
    // Tells the query whether the session has gone, so that a long listing need not run on for
    // nobody.
    return has_left(ua);
}

// --- The browser

// What of a list of jobs the console may see.
std::string visible_jobs(UAContext* ua, B_DB* db, const char* jobids) {
    // A session without a console resource is not restricted and gets its list back unchanged. For
    // others the list is read again through the view, where hidden jobs have no row: "3,5,9" with
    // 5 hidden becomes "3,9". If the query fails the result is empty, so that no job is shown
    // rather than all.
    if (!ua->console_res) return jobids;
    db_list_ctx visible;
    const std::string query = std::string("SELECT JobId FROM Job WHERE JobId IN (") + jobids + ") ORDER BY JobId";
    return db_sql_query(db, query.c_str(), db_list_handler, &visible) ? visible.list : "";
}

// On a view of the catalog that lives as long.
class Browser {
public:
    // The members are built in the order in which they are declared, and browser_ needs the
    // connection of view_. So view_ has to stay declared before it, and is then also destroyed
    // after it.
    explicit Browser(UAContext* ua) : ua_(ua), view_(ua), browser_(ua->jcr, view_.db()) {}
    // Test this first: without a connection none of the other methods may be used.
    explicit operator bool() const { return view_.db(); }
    Bvfs* operator->() { return &browser_; }
    B_DB* db() { return view_.db(); }

    // Prepares what all listings share. The folder and the offset are left to enter(), because
    // volumes and restore lists are asked for without a current folder.
    void set_up(const Arguments& arguments) {
        if (arguments.user) browser_.set_username(arguments.user);
        if (arguments.jobids) set_jobids(arguments.jobids);
        browser_.set_handler(bvfs_result_handler, ua_);
        browser_.set_limit(arguments.limit);
    }
    // For job lists that come from the arguments. Lists that were read through this view hold only
    // visible jobs already and go to the Bvfs object directly.
    void set_jobids(const char* jobids) { browser_.set_jobids(visible_jobs(ua_, view_.db(), jobids).c_str()); }

    // False: the catalog has no such folder.
    bool enter(const Arguments& arguments) {
        // An id goes before a path. Without an id `path` must not be null, which bvfs_parse_arg
        // makes sure of when it returns true. Only a path can fail here; the outcome for an id
        // isn't looked at.
        if (arguments.PathId == 0 && !browser_.ch_dir(arguments.path)) return false;
        if (arguments.PathId != 0) browser_.ch_dir(arguments.PathId);
        browser_.set_offset(arguments.offset);
        return true;
    }
    void report_failure() {
        if (browser_.failed()) ua_->error_msg("%s", db_strerror(view_.db()));
    }

private:
    UAContext* ua_;
    CatalogView view_;
    Bvfs browser_;
};

// Has `list` send what is in the folder. Nothing when there is no such folder.
template<class List>
int list_folder(UAContext* ua, const Arguments& arguments, List list) {
    // The result is 1 in every case, as in the other commands here: failures reach the client as
    // messages. `list` runs once, after the folder has been entered, and need not report errors
    // itself, since that follows here.
    if (!open_client_db(ua)) return 1;
    Browser browser(ua);
    if (!browser) return 1;
    browser.set_up(arguments);
    if (!browser.enter(arguments)) return 1;
    list(browser);
    browser.report_failure();
    return 1;
}

} // namespace

// --- The cache behind the tree --------------------------------------------------------------------------------------

int dot_bvfs_update(UAContext* ua, const char*) {
    if (!open_new_client_db(ua)) return 1;
    // A malformed list counts as none, and then the general update below is run instead of the one
    // for single jobs.
    const char* jobids = number_list(ua, "jobid");
    if (jobids) {
        if (!bvfs_update_path_hierarchy_cache(ua->jcr, ua->db, jobids)) {
            ua->error_msg("ERROR: BVFS reported a problem for %s\n", jobids);
        }
    } else if (!bvfs_update_cache(ua->jcr, ua->db)) {
        ua->error_msg("%s", db_strerror(ua->db));
    }
    return 1;
}

int dot_bvfs_clear_cache(UAContext* ua, const char*) {
    if (!open_client_db(ua)) return 1;
    // The word "yes" has to be among the arguments, since the cache is dropped without a further
    // question.
    if (find_arg(ua, "yes") < 0) {
        ua->error_msg("Can't find 'yes' argument\n");
    } else if (Bvfs(ua->jcr, ua->db).clear_cache()) {
        ua->info_msg("OK\n");
    } else {
        ua->error_msg("%s", db_strerror(ua->db));
    }
    return 1;
}

// --- Folders, files, versions, volumes ------------------------------------------------------------------------------

int dot_bvfs_lsdirs(UAContext* ua, const char*) {
    Arguments arguments;
    if (!parse_folder_of_jobs(ua, &arguments)) return 1;
    return list_folder(ua, arguments, [](Browser& browser) {
        // Sends "." and "..", which have to come before the other folders. If that fails the
        // listing is not started, and list_folder reports the error.
        browser->ls_special_dirs();
        if (!browser->failed()) browser->ls_dirs();
    });
}

int dot_bvfs_lsfiles(UAContext* ua, const char*) {
    Arguments arguments;
    if (!parse_folder_of_jobs(ua, &arguments)) return 1;
    return list_folder(ua, arguments, [ua](Browser& browser) {
        // Both filters are optional and can be given together. They have to be set before
        // ls_files, which does the query.
        if (const char* pattern = last_value(ua, "pattern")) browser->set_pattern(pattern);
        if (const char* filename = last_value(ua, "filename")) browser->set_filename(filename);
        browser->ls_files();
    });
}

int dot_bvfs_versions(UAContext* ua, const char*) {
    Arguments arguments;
    // No jobs are asked for: the versions are found by folder, file name and client, whichever
    // jobs saved them.
    if (!bvfs_parse_arg(ua, &arguments, false)) {
        ua->error_msg("Can't find pathid or path argument\n");
        return 1;
    }
    // Still 0 after read_number if the argument is missing, no number or too large, so one test
    // below covers all three.
    DBId_t FilenameId = 0;
    read_number(ua, "fnid", FilenameId);
    const char* client = last_value(ua, "client");
    if (!client || FilenameId == 0) {
        ua->error_msg("Can't find client or fnid argument\n");
        return 1;
    }
    return list_folder(ua, arguments, [=](Browser& browser) {
        // find_arg gives the position of the argument or a negative number, so this asks whether
        // "copies" was given. get_pwd() is the folder that enter() has just set, which makes a
        // path work as well as an id.
        browser->set_show_copies(find_arg(ua, "copies") > 0);
        browser->get_all_file_versions(browser->get_pwd(), FilenameId, client);
    });
}

int dot_bvfs_get_volumes(UAContext* ua, const char*) {
    Arguments arguments;
    if (last_value(ua, "filename")) { // a search by name finds nothing
        // Called only for its message about missing arguments.
        parse_folder_of_jobs(ua, &arguments);
        return 1;
    }
    // The result is ignored on purpose, because the file id alone decides and a folder isn't
    // needed. For the same reason enter() is not called below.
    bvfs_parse_arg(ua, &arguments, false);
    uint64 FileId = 0;
    const char* text = last_value(ua, "fileid");
    // read_number would pass over such a text in silence and leave FileId at 0, so it is reported
    // here first.
    if (text && !is_an_integer(text)) {
        ua->error_msg("Expecting integer for FileId, got %s\n", text);
        return 1;
    }
    read_number(ua, "fileid", FileId);
    if (!open_client_db(ua)) return 1;
    Browser browser(ua);
    if (!browser) return 1;
    browser.set_up(arguments);
    browser->get_volumes(FileId);
    browser.report_failure();
    return 1;
}

// --- The jobs that a restore needs ----------------------------------------------------------------------------------

namespace {

// Shared by the two queries below, which put it behind an AND.
constexpr char good_backups[] = "Type='B' AND JobStatus IN ('T','W')";

// The newest good backup of what a Job saves; 0: there is none.
JobId_t newest_backup(UAContext* ua, B_DB* db, const JOB* job) {
    // Searches by client and file set and not by the Job's name, so a backup made by another Job
    // with the same pair counts too. A Job that lacks one of the two can't be looked up. Of
    // backups with the same time the one with the higher JobId wins.
    if (!job->client || !job->fileset) return 0;
    CatalogLock lock(db);
    EscapedText client(ua->jcr, db, job->client->hdr.name), fileset(ua->jcr, db, job->fileset->hdr.name);
    // Stays 0 when the query gives no row, which is how the caller learns that there is no backup.
    uint32_t JobId = 0;
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query,
         "SELECT JobId FROM Job JOIN Client USING (ClientId) JOIN FileSet USING (FileSetId) WHERE Client.Name='%s' AND "
         "FileSet.FileSet='%s' AND %s ORDER BY JobTDate DESC, JobId DESC LIMIT 1",
         client.c_str(), fileset.c_str(), good_backups);
    if (db_sql_query(db, query.c_str(), db_int_handler, &JobId)) return JobId;
    ua->error_msg("Unable to get last Job record for Job=%s\n", job->hdr.name);
    return 0;
}

void send_backups_of_client(UAContext* ua, Browser& browser, const char* name) {
    // The client has to be in the configuration. One that exists only in the catalog is refused
    // with the message.
    auto* client = reinterpret_cast<CLIENT*>(GetResWithName(R_CLIENT, name));
    if (!client) {
        ua->error_msg("Unable to get Client record for Client=%s\n", name);
        return;
    }
    db_list_ctx jobs;
    POOL_MEM query(PM_MESSAGE);
    {
        // Covers just the escaping and the building of the query, which has its own copy of the
        // name when the block ends.
        CatalogLock lock(browser.db());
        EscapedText escaped(ua->jcr, browser.db(), client->hdr.name);
        Mmsg(
            query,
            "SELECT JobId FROM Job JOIN Client USING (ClientId) WHERE Client.Name='%s' AND %s ORDER BY JobTDate, JobId",
            escaped.c_str(), good_backups);
    }
    if (!db_sql_query(browser.db(), query.c_str(), db_list_handler, &jobs)) {
        ua->error_msg("Unable to get last Job record for Client=%s\n", name);
    }
    browser->set_jobids(jobs.list);
    // Sends the list as the browser holds it after set_jobids, oldest job first, and not the raw
    // result of the query.
    ua->send_msg("%s\n", browser->jobids());
}

// The file sets to consider: the job's own, or the newest of each name that its client was saved with.
bool find_filesets(UAContext* ua, B_DB* db, const JOB_DBR& jr, db_list_ctx* filesets) {
    // Without "all" the list is the one id from the job's record, such as "4", and the catalog
    // isn't asked. So false can only mean that the query for the client's file sets failed.
    if (find_arg(ua, "all") < 0) {
        filesets->add(std::to_string(jr.FileSetId).c_str());
        return true;
    }
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, uar_sel_filesetid, std::to_string(jr.ClientId).c_str());
    return db_sql_query(db, query.c_str(), db_list_handler, filesets);
}

} // namespace

int dot_bvfs_get_jobids(UAContext* ua, const char* cmd) {
    if (!open_client_db(ua)) return 1;
    Browser browser(ua);
    if (!browser) return 1;
    if (const char* user = last_value(ua, "username")) browser->set_username(user);

    JOB_DBR jr;
    // The first of jobid, job, ujobid and client that is given decides; the others are ignored.
    // The first three put either a JobId or a unique name into `jr`, from which the lookup below
    // fills in the rest. A client has no single job to start from and is answered at once.
    if (last_value(ua, "jobid")) {
        read_number(ua, "jobid", jr.JobId);
    } else if (const char* name = last_value(ua, "job")) {
        auto* job = reinterpret_cast<JOB*>(GetResWithName(R_JOB, name));
        if (!job) {
            ua->error_msg("Unable to get Job record for Job=%s\n", name);
            return 1;
        }
        jr.JobId = newest_backup(ua, browser.db(), job);
    } else if (const char* unique_name = last_value(ua, "ujobid")) {
        bstrncpy(jr.Job, unique_name);
    } else if (const char* client = last_value(ua, "client")) {
        send_backups_of_client(ua, browser, client);
        return 1;
    }
    // Reads through the view, so a job that the console may not see is reported as not found.
    if (!db_get_job_record(ua->jcr, browser.db(), &jr)) {
        ua->error_msg("Unable to get Job record for JobId=%s: ERR=%s\n", cmd, db_strerror(browser.db()));
        return 1;
    }

    const bool only_name = find_arg(ua, "jobname") > 0;
    // These cases need just the one job, without those it builds on: the caller asked for it alone
    // or by name, or it is a base job.
    if (find_arg(ua, "only") > 0 || jr.JobLevel == L_BASE || only_name) {
        browser->set_jobid(jr.JobId);
        // The browser keeps the id only if the job may be shown, so an empty list means that it is
        // hidden. Its name then isn't sent either.
        bool hidden = !*browser->jobids();
        // "only" goes before "jobname", and a base job is answered with its id even when the name
        // was asked for.
        if (only_name && find_arg(ua, "only") < 0 && jr.JobLevel != L_BASE) {
            if (!hidden) ua->send_msg("%s\n", jr.Job);
        } else {
            ua->send_msg("%s\n", browser->jobids());
        }
        return 1;
    }

    db_list_ctx filesets, chain;
    bool found = find_filesets(ua, browser.db(), jr, &filesets);
    // Makes the search below collect the whole chain down to the incrementals, whatever level the
    // chosen job itself has.
    jr.JobLevel = L_INCREMENTAL;
    const char* position = filesets.list;
    // One round for each file set: for "4,7" the record is given FileSetId 4 and then 7, and the
    // jobs of both chains end up in one list. A failed search ends the loop with `found` false, so
    // no partial list is sent.
    while (found && get_next_jobid_from_list(&position, &jr.FileSetId) > 0) {
        db_list_ctx jobs;
        found = db_accurate_get_jobids(ua->jcr, browser.db(), &jr, &jobs);
        if (jobs.count > 0) chain.add(jobs);
    }
    if (!found) { // an empty line would mean that nothing is needed
        ua->error_msg("%s\n", db_strerror(browser.db()));
        return 1;
    }
    // The chain was read through the view, so it needs no filtering by visible_jobs. The browser
    // may still narrow it by the user name set above, and its own list is what is sent.
    browser->set_jobids(chain.list);
    ua->send_msg("%s\n", browser->jobids());
    return 1;
}

// --- Restore lists --------------------------------------------------------------------------------------------------

int dot_bvfs_restore(UAContext* ua, const char*) {
    Arguments arguments;
    if (!parse_folder_of_jobs(ua, &arguments)) return 1;
    if (!open_client_db(ua)) return 1;
    Browser browser(ua);
    if (!browser) return 1;
    // Not followed by enter(), since `path` is the name of the list to be made here and not a
    // folder.
    browser.set_up(arguments);
    // Files, folders and hard links are each optional. A missing one is passed on as an empty text
    // and not as null.
    if (browser->compute_restore_list(text_of(last_value(ua, "fileid")), text_of(last_value(ua, "dirid")),
                                      text_of(last_value(ua, "hardlink")), text_of(arguments.path))) {
        ua->send_msg("OK\n");
    } else {
        ua->error_msg("Can't create restore list\n");
    }
    return 1;
}

int dot_bvfs_cleanup(UAContext* ua, const char*) {
    const char* name = last_value(ua, "path");
    // Sends no message, whether a list was dropped or not. Without a name the catalog isn't even
    // opened.
    if (name && open_client_db(ua)) Bvfs(ua->jcr, ua->db).drop_restore_list(name);
    return 1;
}

// --- Attributes -----------------------------------------------------------------------------------------------------

int dot_bvfs_decode_lstat(UAContext* ua, const char*) {
    const char* lstat = last_value(ua, "lstat");
    if (!lstat) return 1;
    for (const char* c = lstat; *c; c++) {
        // Allows the characters of base64 numbers, a minus sign and the blanks between the fields.
        // The cast is needed because isalnum and isspace are undefined for negative values, which
        // a plain char can have. strchr would also find the terminating zero, but the loop ends
        // before it gets there.
        if (isalnum(static_cast<unsigned char>(*c)) || isspace(static_cast<unsigned char>(*c)) || strchr("/+-", *c)) {
            continue;
        }
        ua->error_msg("Can't accept %c in lstat\n", *c);
        return 1;
    }
    struct stat file;
    int32_t LinkFI;
    decode_stat(lstat, &file, sizeof(file), &LinkFI);
    // The width of these fields differs between platforms, whereas %lld takes exactly 64 bits, so
    // each value is widened before it is passed on. The order of the arguments has to follow the
    // names in the format.
    auto number = [](auto value) { return static_cast<int64>(value); };
    ua->send_msg("st_nlink=%lld\nst_mode=%lld\nst_uid=%lld\nst_gid=%lld\nst_size=%lld\nst_blocks=%lld\nst_ino=%lld\n"
                 "st_ctime=%lld\nst_mtime=%lld\nst_atime=%lld\nst_dev=%lld\nLinkFI=%lld\n",
                 number(file.st_nlink), number(file.st_mode), number(file.st_uid), number(file.st_gid),
                 number(file.st_size), number(file.st_blocks), number(file.st_ino), number(file.st_ctime),
                 number(file.st_mtime), number(file.st_atime), number(file.st_dev), number(LinkFI));
    return 1;
}
