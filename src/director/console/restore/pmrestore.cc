// Restores that a program asks for: through the management server, as the answers of a fixed dialogue (filerestore), or
// for one item of a plug-in (orarestore). They choose the files of one backup, write the bootstrap and start the restore
// with that backup's identity.
#include "director/console/restore/pmrestore.h"

#include <cstring>
#include <ctime>
#include <string>
#include <utility>
#include <vector>

#include "applog/clog.h"
#include "config/res.h"
#include "director/console/restore/restore_select.h"
#include "director/console/restore/tree.h"
#include "director/console/run/run_ctx.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// Turns a request from a program into one started restore job, by way of three entry points that
// share the class ProgramRestore. Such an object holds the selection, the catalog record of the
// backup and the byte count, while a RestoreRequest carries what the caller adds, such as folder,
// scripts and storage. The order of the steps matters: find the restore job, read the backup's
// record, choose files, write the bootstrap, start. Each step reads what the earlier ones left in
// rx and jr. Before any of this the entry point has to open the catalog.
std::string number(int64 value) {
    return std::to_string(value);
}

// What a request adds to the choice of files.
struct RestoreRequest {
    std::string job_name, restore_client;
    std::string where; // counts also when it is empty: it isn't left to the Job
    // An empty text means "not given": start() leaves the keyword out. Storage is the exception,
    // since start() passes it even when it is empty.
    std::string replace, before, after, storage, options;
};

// Empty: everything goes to where it was. Any other text that isn't absolute would lead below the folder of the file daemon's
// program. The host may have drive letters.
bool is_folder(const std::string& where) {
    // "/data", "D:/data" and the empty text pass, "data/x" doesn't. The size test stands before
    // where[1] is read, and the cast keeps isalpha defined for bytes above 127.
    return where.empty() || where[0] == '/' ||
           (where.size() >= 2 && isalpha(static_cast<unsigned char>(where[0])) && where[1] == ':');
}

// One object serves one request: the counters in rx are only added to here, so a second use would
// count twice. The public members are filled and read by the free functions below, between the
// calls of the methods.
class ProgramRestore {
public:
    explicit ProgramRestore(UAContext* ua) : ua_(ua) {}

    // The pointer that is returned becomes true when a job was found. The first job of the restore
    // type is taken, and a later one replaces it only if it is called "Restore". With "A",
    // "Restore" and "B" in the list the result is "Restore" and restore_jobs is 3.
    bool find_restore_job() {
        ResLockGuard resources_locked;
        JOB* job;
        foreach_res(job, R_JOB) {
            if (job->type != JT_RESTORE) continue;
            // Of several the one that every generated configuration has.
            if (!rx.restore_job || strcmp(job->hdr.name, "Restore") == 0) rx.restore_job = job;
            rx.restore_jobs++;
        }
        return rx.restore_job;
    }

    // The backup that is restored. False: the session may not read it, or there is none.
    bool read_job(JobId_t JobId) {
        // The JobId is kept as a number and as text, because the text is the list that start()
        // gives to the jcr. Both are set before the access check, so a caller has to stop on
        // false.
        rx.JobId = JobId;
        Mmsg(rx.JobIds, "%u", JobId);
        if (!may_read_job(ua_, JobId, &jr)) return false;
        ua_->jcr->BackupLocation = jr.BackupLocation;
        rx.TotalFiles += jr.JobFiles;
        return true;
    }

    // Reads the record that read_job has filled, so it has no meaning before that call.
    bool lies_in_cloud() const { return is_bucket(jr.BackupLocation); }

    // The number of files. They are read by `storage`; when it is empty it becomes that of the volumes, or one that has the
    // same media when that has another name by now.
    uint32_t write_bootstrap(std::string& storage) {
        // This walk only writes to the log and changes nothing in the records.
        for (const RBSR* bsr = rx.bsr; bsr; bsr = bsr->next) {
            for (int i = 0; i < bsr->NumVolParams; i++) {
                const char* own = bsr->VolParams[i].Storage;
                LOGMSG(AL_DEBUG, "bsr->VolParams[%d].Storage:%s", i, own);
                if (storage.empty() || storage == own) {
                    LOGMSG(AL_DEBUG, "retore to use old unit_name::%s", own);
                } else {
                    LOGMSG(AL_DEBUG, "retore to use new unit_name::%s", storage.c_str());
                }
            }
        }
        // A named storage has to be in the records before the bootstrap file is written from them.
        if (!storage.empty()) read_all_from(rx.bsr, storage.c_str());
        rx.selected_files = write_bsr_file(ua_, rx);
        LOGMSG(AL_DEBUG, "%s files selected to be restored.", number(rx.selected_files).c_str());
        // The parameter is a reference, so the name found here reaches the caller's request and
        // start() passes it on. It is still empty if the selection has no store.
        if (storage.empty() && rx.store) storage = rx.store->hdr.name;
        return rx.selected_files;
    }

    // Starts the job. The JobId, or 0.
    uint32_t start(const RestoreRequest& request) {
        // Only a backup with the agent type 'F' has its folder checked. For the others the text
        // goes on as it is.
        if (jr.AgentType == 'F' && !is_folder(request.where)) {
            ua_->error_msg("The folder to restore to is no absolute path: %s\n", request.where.c_str());
            LOGMSG(AL_ERROR, "The folder to restore to is no absolute path: %s", request.where.c_str());
            return 0;
        }
        // An Argument holds plain pointers, so the numbers need named strings that live as long as
        // the list. A temporary would leave a pointer to freed memory. The agent type is passed as
        // its number: 'F' becomes "70".
        std::string user = number(jr.UserId), agent = number(jr.AgentType), level = number(jr.JobLevel);
        std::string files = number(rx.selected_files), size = number(static_cast<int64>(bytes));
        std::string location = number(jr.BackupLocation), session = number(jr.VolSessionId);
        std::string session_time = number(jr.VolSessionTime), job = number(jr.JobId);
        std::vector<Argument> arguments = {
            {"run", nullptr},
            {"job", rx.restore_job->hdr.name},
            {"userid", user.c_str()},
            {"agenttype", agent.c_str()},
            {"joblevel", level.c_str()},
            {"client", rx.ClientName},
            {"restoreclient", request.restore_client.c_str()},
            {"storage", request.storage.c_str()},
            {"bootstrap", ua_->jcr->RestoreBootstrap},
            {"files", files.c_str()},
            {"bytes", size.c_str()},
            {"backuplocation", location.c_str()},
            {"volsessionid", session.c_str()},
            {"volsessiontime", session_time.c_str()},
            {"jobid", job.c_str()},
            {"where", request.where.c_str()},
        };
        // The text is taken by reference because the list keeps its c_str(): a copy would be gone
        // when the lambda returns.
        auto add = [&](const char* keyword, const std::string& text) {
            if (!text.empty()) arguments.push_back({keyword, text.c_str()});
        };
        add("jobresname", request.job_name);
        add("runbeforejob", request.before);
        add("runafterjob", request.after);
        add("pluginoptions", request.options);
        add("replace", request.replace);
        LOGMSG(AL_DEBUG, "restore cmd: job=%s client=%s restoreclient=%s storage=%s files=%s jobid=%s",
               rx.restore_job->hdr.name, rx.ClientName, request.restore_client.c_str(), request.storage.c_str(),
               files.c_str(), job.c_str());
        // The list of jobs changes its owner. The old one of the jcr is freed and set to null
        // first, so that after the swap rx holds null and not a second pointer to the same memory.
        // From here on rx.JobIds can't be read any more.
        free_and_null_pool_memory(ua_->jcr->JobIds);
        std::swap(ua_->jcr->JobIds, rx.JobIds);
        set_ua_args(ua_, arguments.data(), static_cast<int>(arguments.size()));
        uint32_t JobId = run_resjob(ua_, ua_->cmd);
        if (JobId == 0) forget_restore(ua_->jcr);
        return JobId;
    }

    RestoreSelection rx;
    JOB_DBR jr;
    // Filled by select_files() from the marked files. The ways that don't go through it pass 0 as
    // "bytes".
    uint64 bytes = 0;

private:
    UAContext* ua_;
};

// Lets a check log its reason and leave in one statement. It also serves functions that return
// bool: false goes in as 0 and comes out as false.
int refuse(const char* line, int result) {
    LOGMSG(AL_ERROR, "%s", line);
    return result;
}

// --- The management server ----------------------------------------------------------------------------------------------

// Fills the bootstrap with the files that the text selects.
int select_files(UAContext* ua, ProgramRestore& restore, const char* selection) {
    RESTORE_CTX& rx = restore.rx;
    rx.all = strcmp(selection, "*") == 0;
    // When the catalog has no files of the job any more, only all of them can be restored.
    Argument arguments[] = {{"restore", nullptr}, {"all", nullptr}};
    // The count decides whether "all" is passed: 2 gives the command with the keyword, 1 the
    // command alone.
    set_ua_args(ua, arguments, rx.all ? 2 : 1);
    std::string paths = selection;
    // The last path may come without its end: "/a;/b" becomes "/a;/b;". An empty text stays empty.
    if (!paths.empty() && !paths.ends_with(';')) paths += ';';
    // pick_from_tree calls this with the tree, and only here is the tree at hand to sum up the
    // marked bytes. With "*" the paths aren't looked at, and false means that they couldn't be
    // selected.
    auto select = [&](TREE_CTX* tree) {
        LOGMSG(AL_DEBUG, "%s files inserted into the tree%s.", number(tree->files_inserted).c_str(),
               rx.all ? " and marked for extraction" : "");
        if (!rx.all && !user_select_files_from_tree2(tree, paths.c_str())) return false;
        restore.bytes = marked_bytes(tree);
        return true;
    };
    get_and_display_basejobs(ua, &rx);
    if (!pick_from_tree(ua, &rx, select)) return refuse("No files to restore.", PM_NO_FILES);
    // A first record that still has JobId 0 stands for an empty selection, so this is asked before
    // the records are completed.
    if (rx.bsr->JobId == 0) return refuse("No files selected to be restored.", PM_NO_FILES);
    LOGMSG(AL_DEBUG, "rx.bsr->JobId:%s", number(rx.bsr->JobId).c_str());
    if (!complete_bsr(ua, rx.bsr)) return refuse("Unable to construct a valid BSR. Cannot continue.", PM_NO_BOOTSTRAP);
    return 0;
}

// Returns 0 or a PmRestoreResult. The job, the names and the catalog record are checked before
// files are picked. The texts in info must end within their arrays, because they are read as C
// strings.
int restore_for_console(UAContext* ua, ProgramRestore& restore, const RestoreInfo& info, const char* selection) {
    RESTORE_CTX& rx = restore.rx;
    if (!restore.find_restore_job())
        return refuse("No Restore Job Resource found in daruzuziduve.zeva!", PM_NO_RESTORE_JOB);
    for (const char* name : {info.srcclient, info.desclient}) {
        if (!is_name_valid(name)) {
            // This compares addresses, not texts: it finds out which of the two arrays is being
            // checked, even when both hold the same name.
            LOGMSG(AL_DEBUG, "invalid %s client:%s", name == info.srcclient ? "src" : "des", name);
            return PM_BAD_NAME;
        }
    }
    // An empty name is allowed, and then start() passes no "jobresname".
    if (*info.resname && !is_name_valid(info.resname)) return refuse("invalid name of the restore job.", PM_BAD_NAME);
    bstrncpy(rx.ClientName, info.srcclient);
    // The sign is tested before the cast, because -1 would turn into the JobId 4294967295.
    if (info.jobid <= 0 || !restore.read_job(static_cast<JobId_t>(info.jobid))) {
        LOGMSG(AL_ERROR, "Unable to get Job record for JobId=%d: ERR=%s.", info.jobid, db_strerror(ua->db));
        return PM_NO_JOB_RECORD;
    }
    if (restore.jr.JobFiles == 0) return refuse("No files to restore.", PM_NO_FILES);
    LOGMSG(AL_DEBUG, "backup_location = %d", restore.jr.BackupLocation);

    RestoreRequest request = {.job_name = info.resname,
                              .restore_client = info.desclient,
                              .where = info.where,
                              .replace = info.replace,
                              .before = info.before_script,
                              .after = info.after_script,
                              .storage = info.unit_name,
                              .options = info.restore_option};
    if (restore.lies_in_cloud()) {
        const bool wants_all = strcmp(selection, "*") == 0; // below the root
        rx.selected_files = write_cloud_bsr_file(ua, rx, wants_all ? "/" : selection);
        if (rx.selected_files == 0) return refuse("No files selected to be restored.", PM_NOTHING_WRITTEN);
        // On this way write_bootstrap() isn't called, which would otherwise fill in an empty
        // storage from the volumes. So the caller has to name one.
        if (request.storage.empty()) return refuse("Restore from alicloud must select unitname.", PM_NOTHING_WRITTEN);
    } else {
        if (int error = select_files(ua, restore, selection)) return error;
        if (restore.write_bootstrap(request.storage) == 0)
            return refuse("No files selected to be restored.", PM_NOTHING_WRITTEN);
    }
    LOGMSG(AL_DEBUG, "Restore real use unitname:%s.", request.storage.c_str());
    return restore.start(request) ? 0 : PM_NOT_STARTED;
}

// --- The dialogue of filerestore ------------------------------------------------------------------------------------------

struct Question {
    const char* name;
    // A pointer to a member lets ask_all() store an answer without a case for each question.
    std::string RestoreRequest::*answer; // null: the client that the backup is of
    size_t size;                         // with its end
    bool is_name;
};
// The order of the rows is the order of the prompts. A program that sends its answers in a fixed
// order would have them stored under the wrong name if a row were moved.
const Question QUESTIONS[] = {
    {"jobresname", &RestoreRequest::job_name, 128, true},
    {"backupclient", nullptr, 128, true},
    {"restoreclient", &RestoreRequest::restore_client, 128, true},
    {"where", &RestoreRequest::where, 512, false},
    {"replace", &RestoreRequest::replace, 50, false},
    {"runbeforejob", &RestoreRequest::before, 1024, false},
    {"runafterjob", &RestoreRequest::after, 1024, false},
    {"storage", &RestoreRequest::storage, 128, false},
    {"pluginoption", &RestoreRequest::options, 512, false},
};

// False after a message. A folder or a command that was cut would be another one.
bool is_answer_sound(UAContext* ua, const Question& question, const char* text) {
    // The size counts the end of the text too, so a size of 128 admits 127 characters.
    if (strlen(text) >= question.size) {
        ua->error_msg("%s is too long.\n", question.name);
        return false;
    }
    if (!question.is_name || is_name_valid(text, &ua->errmsg)) return true;
    ua->error_msg("%s argument: %s", text, ua->errmsg);
    return false;
}

// Each answer is confirmed, so that the program can follow.
bool ask_all(UAContext* ua, ProgramRestore& restore, RestoreRequest& request) {
    for (const Question& question : QUESTIONS) {
        std::string prompt = std::string(question.name) + ":";
        if (!get_cmd(ua, prompt.c_str())) {
            ua->warning_msg("no %s key value.\n", question.name);
            ua->info_msg("%s failed\n", question.name);
            return false;
        }
        // The answer is copied because the next get_cmd reads into the same buffer.
        std::string text = ua->cmd;
        if (!is_answer_sound(ua, question, text.c_str())) {
            ua->info_msg("%s failed\n", question.name);
            return false;
        }
        if (question.answer) {
            request.*question.answer = text;
        } else {
            bstrncpy(restore.rx.ClientName, text.c_str());
        }
        ua->info_msg("%s ok\n", question.name);
    }
    return true;
}

// Commands on the client may write anywhere: they aren't for a console that may restore to some places only.
bool may_use_commands(UAContext* ua, const RestoreRequest& request) {
    if ((request.before.empty() && request.after.empty()) || acl_access_ok(ua, WHERE_ACL, "*all*")) return true;
    ua->error_msg("No authorization for commands on the client.\n");
    return false;
}

// Does what can be done before the dialogue begins, so that a wrong JobId is reported before the
// first question is asked. The restore job and the record it finds are used again by write_files()
// and start().
bool build_tree(UAContext* ua, ProgramRestore& restore) {
    if (!restore.find_restore_job()) {
        ua->error_msg("No Restore Job Resource found in daruzuziduve.zeva.\n"
                      "You must create at least one before running this command.\n");
        return false;
    }
    // Place 0 is the command itself, so 0 counts as not found, just as a negative result does.
    int given = find_arg(ua, "jobid");
    if (given <= 0) {
        ua->error_msg("No Restore JobId key.\n");
        return false;
    }
    if (!ua->argv[given]) {
        ua->error_msg("Missing value for keyword: %s\n", ua->argk[given]);
        return false;
    }
    std::string JobId = ua->argv[given];
    // The text is converted only when it is an integer. Either failure gives the same message.
    if (!is_an_integer(JobId.c_str()) || !restore.read_job(to_jobid(str_to_int64(JobId.c_str())))) {
        ua->error_msg("Unable to get Job record for JobId=%s: ERR=%s\n", JobId.c_str(), db_strerror(ua->db));
        return false;
    }
    if (restore.jr.JobFiles == 0) {
        ua->error_msg("no files to restore.\n");
        return false;
    }
    get_and_display_basejobs(ua, &restore.rx);
    return px_build_directory_tree(ua, &restore.rx);
}

bool write_files(UAContext* ua, ProgramRestore& restore, RestoreRequest& request) {
    RESTORE_CTX& rx = restore.rx;
    if (rx.bsr->JobId != 0 && !complete_bsr(ua, rx.bsr)) {
        ua->error_msg("Unable to construct a valid BSR. Cannot continue.\n");
        return false;
    }
    // The answer "*" stands for the volumes' own storage. It is emptied before write_bootstrap(),
    // which would otherwise take it for a name.
    if (request.storage == "*") request.storage.clear();
    // With an empty selection complete_bsr was skipped above, and the test here leads to the
    // warning. A bootstrap with 0 files ends the same way.
    if (rx.bsr->JobId != 0 && restore.write_bootstrap(request.storage) > 0) return true;
    ua->warning_msg("No files selected to be restored.\n");
    return false;
}

// --- One item of a plug-in ------------------------------------------------------------------------------------------------

bool restore_item(UAContext* ua) {
    const char *target = value_of_arg(ua, "restoreclient"), *source = value_of_arg(ua, "backupclient");
    const char *include = value_of_arg(ua, "include"), *storage = value_of_arg(ua, "storage");
    if (!target || !source || !include) return false;
    // The values are copied into the item, the request and rx, because set_ua_args replaces the
    // arguments of the session further down.
    std::string item = include;
    RestoreRequest request;
    request.job_name = "oracle_restore";
    request.restore_client = target;
    request.storage = storage ? storage : "";
    ProgramRestore restore(ua);
    RESTORE_CTX& rx = restore.rx;
    bstrncpy(rx.ClientName, source);
    if (!open_client_db(ua)) return false;
    if (!restore.find_restore_job()) {
        ua->error_msg("No Restore Job Resource found in dozuze-dir.conf.\n"
                      "You must create at least one before running this command.\n");
        return false;
    }
    char date[MAX_TIME_LENGTH];
    bstrutime(date, sizeof date, LAST_DATE); // also what began before the clock was set back counts
    insert_file_into_findex_list(ua, &rx, item.c_str(), date);
    // The caller names no backup here: the job is the one that the search for the item has left in
    // the first record.
    JobId_t JobId = rx.bsr->JobId;
    if (!restore.read_job(JobId)) {
        ua->error_msg("Unable to get Job record for JobId=%u: ERR=%s\n", JobId, db_strerror(ua->db));
        return false;
    }
    if (restore.lies_in_cloud()) {
        rx.selected_files = write_cloud_bsr_file(ua, rx, std::vector{item});
        if (rx.selected_files == 0) return refuse("No files selected to be restored.", false);
        if (request.storage.empty()) return refuse("Restore from alicloud must select unitname.", false);
    } else {
        request.storage.clear(); // the volumes say where they lie, not the command
        set_ua_args(ua, nullptr, 0);
        if (!write_files(ua, restore, request)) return false;
    }
    return restore.start(request);
}

} // namespace

int pm_restore_cmd(UAContext* ua, const RestoreInfo* info, const char* restoreinfo) {
    if (!ua || !info || !restoreinfo) return PM_NULL_ARGUMENT;
    if (!open_client_db(ua)) return refuse("open_client_db failed!", PM_NO_CATALOG);
    ProgramRestore restore(ua);
    int result = restore_for_console(ua, restore, *info, restoreinfo);
    // This covers a failure at any step. When run_resjob gave no job, start() has called
    // forget_restore already, so that function must bear a second call.
    if (result != 0) forget_restore(ua->jcr);
    return result;
}

int filerestore_cmd(UAContext* ua, const char*) {
    if (!open_client_db(ua)) return 0;
    ProgramRestore restore(ua);
    RestoreRequest request;
    if (!build_tree(ua, restore)) {
        // The && chain below fixes the order: answers first, then the right to use the commands
        // among them, and only then the bootstrap. The first step that fails ends it.
        ua->info_msg("build tree failed\n");
    } else if (ask_all(ua, restore, request) && may_use_commands(ua, request) && write_files(ua, restore, request)) {
        tell_selected_files(ua, restore.rx.selected_files);
        restore.start(request);
        return 0;
    }
    forget_restore(ua->jcr);
    return 0;
}

int orarestore_cmd(UAContext* ua, const char*) {
    bool started = restore_item(ua);
    if (!started) forget_restore(ua->jcr);
    // The program reads the outcome from this line; the same outcome is returned as 1 or 0.
    ua->info_msg("%s orarestore\n", started ? "ok" : "failed");
    return started;
}
