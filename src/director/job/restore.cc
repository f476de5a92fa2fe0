// Restore jobs: the storage daemons that hold the data are opened one after the other, as the bootstrap file names
// them, and the file daemon is sent to each. Its own session lasts for the whole restore.
#include <cerrno>
#include <cstring>
#include <string>
#include <unistd.h>

#include "applog/clog.h"
#include "director/director.h"
#include "director/job/bootstrap.h"
#include "director/job/daemon_links.h"
#include "director/job/job_report.h"
#include "director/job/jobs.h"
#include "director/job/restore_check.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

constexpr int RETRY_INTERVAL = 10;          // seconds between two tries to connect
constexpr int LONGEST_SLOT_WAIT = 6 * 3600; // seconds, for a storage that others read from
constexpr int SEVERAL_STORAGES = 2;         // file daemon versions from which on something is supported
constexpr int SD_CALLS_CLIENT = 5;
constexpr int EXPECTED_FILES = 7;

int32_t replace_letter(const DirJcr* jcr) {
    if (jcr->replace != 0) return jcr->replace;
    return jcr->job->replace != 0 ? jcr->job->replace : 'a';
}

// --- The restore command --------------------------------------------------------------------------------------------

// Where the files go: a folder, or rules that rename them. What was asked for this restore goes before the Job's own
// settings, or its rules would put files over the originals.
struct Target {
    const char* keyword;
    const char* text;
};
Target target_of(const DirJcr* jcr) {
    if (jcr->RegexWhere) return {"regexwhere", jcr->RegexWhere};
    if (jcr->where) return {"where", jcr->where};
    if (jcr->job->regexwhere) return {"regexwhere", jcr->job->regexwhere};
    return {"where", jcr->job->where ? jcr->job->where : ""};
}

void build_restore_command(DirJcr* jcr, POOL_MEM& command) {
    jcr->prefix_links = jcr->job->prefixlinks;
    Target target = target_of(jcr);
    POOL_MEM where(PM_FNAME), options(PM_FNAME);
    pm_strcpy(where, target.text);
    const char* own_options = jcr->job->pluginoptions ? jcr->job->pluginoptions : "";
    pm_strcpy(options, jcr->plugin_options ? jcr->plugin_options : own_options);
    bash_spaces(where);
    bash_spaces(options);
    char files[40] = "";
    if (jcr->FDVersion >= EXPECTED_FILES) bsnprintf(files, sizeof(files), "files=%d ", jcr->ExpectedFiles);
    Mmsg(command, "restore %sreplace=%c prelinks=%d pluginoptions=%s %s=%s\n", files, replace_letter(jcr),
         jcr->prefix_links, options.c_str(), target.keyword, where.c_str());
}

// --- Steps that disk and cloud restores share -----------------------------------------------------------------------

bool connect_storage(DirJcr* jcr) {
    return connect_to_storage_daemon(jcr, RETRY_INTERVAL, SDConnectTimeout, 1);
}

// Its answers show which storage daemon key belongs to it, so the key stays until the address is sent.
bool connect_client(DirJcr* jcr) {
    jcr->setJobStatus(JS_WAIT_FD);
    jcr->keep_auth_key = true;
    return connect_to_file_daemon(jcr, RETRY_INTERVAL, FDConnectTimeout, 1);
}

struct Address {
    const char* host;
    int32_t port; // 0: the storage daemon calls
};

// The storage daemon begins, and serves the job on a thread of its own from now on.
bool run_storage(DirJcr* jcr, Address* address) {
    const STORE* store = jcr->rstore;
    jcr->sd_calls_client = jcr->client->sdcallsclient;
    if (!jcr->sd_calls_client) {
        *address = {get_storage_address(jcr->client, jcr->rstore),
                    store->sddport != 0 ? store->sddport : store->sdport};
        return run_storage_and_start_message_thread(jcr, jcr->store_bsock);
    }
    if (jcr->FDVersion < SD_CALLS_CLIENT) {
        Jmsg(jcr, M_FATAL, 0, "The File daemon does not support SDCallsClient.\n");
        return false;
    }
    *address = {store->address, 0};
    return send_client_addr_to_sd(jcr) && run_storage_and_start_message_thread(jcr, jcr->store_bsock);
}

bool send_address(DirJcr* jcr, const Address& address) {
    jcr->file_bsock->fsend("storage address=%s port=%d ssl=%d Authorization=%s\n", address.host, address.port,
                           tls_need(jcr->rstore), jcr->sd_auth_key);
    explicit_bzero(jcr->sd_auth_key, strlen(jcr->sd_auth_key));
    bfree_and_null(jcr->sd_auth_key);
    return response(jcr, jcr->file_bsock, "2000 OK storage\n", "Storage", true);
}

bool send_restore_command(DirJcr* jcr, const POOL_MEM& command) {
    jcr->file_bsock->fsend("%s", command.c_str());
    return response(jcr, jcr->file_bsock, "2000 OK restore\n", "Restore", true);
}

// Returns when the client has everything from this storage daemon, and that one has ended the job. False: the client
// can't go on. `*complete` is cleared when the storage daemon had an error: the next one would hide it.
bool wait_for_storage_end(DirJcr* jcr, bool* complete) {
    if (!response(jcr, jcr->file_bsock, "2000 OK storage end\n", "Store end", true)) return false;
    wait_for_storage_daemon_termination(jcr);
    if (jcr->SDJobStatus != JS_TERMINATED) *complete = false;
    return !jcr->is_job_canceled();
}

// --- Bootstrap files ------------------------------------------------------------------------------------------------

// An operator may have named a file that was written long ago. Then the jobs that it reads are found in the catalog, so
// that nobody takes them or their volumes away meanwhile. A catalog that can't tell keeps no restore from running.
void hold_jobs_of_bootstrap(DirJcr* jcr, const BootstrapFile& bootstrap) {
    std::string any;
    for (const std::string& jobs : bootstrap.jobs) any += (any.empty() ? "(" : ") OR (") + jobs;
    db_list_ctx jobs;
    const std::string query = "SELECT JobId FROM Job WHERE Type IN ('B','C','M') AND (" + any + "))";
    if (!any.empty() && db_sql_query(jcr->db, query.c_str(), db_list_handler, &jobs) && jobs.count > 0) {
        hold_earlier_jobs(jcr, jobs.list);
    }
}

const STORE* find_storage(DirJcr* jcr, const std::string& name) {
    return reinterpret_cast<const STORE*>(find_resource(jcr->config, R_STORAGE, name.c_str()));
}

// Whether a line "Storage" is for another storage daemon than the current one.
bool leads_elsewhere(DirJcr* jcr, const std::string& name) {
    if (name == jcr->rstore->hdr.name) return false;
    const STORE* store = find_storage(jcr, name);
    if (!store) Jmsg(jcr, M_WARNING, 0, "Could not get storage resource '%s'.\n", name.c_str());
    return !store || !bstrcmp(store->address, jcr->rstore->address) || store->sdport != jcr->rstore->sdport;
}

// The file on its way to the storage daemons, each of which gets the lines that begin with its Storage.
class BootstrapSender {
public:
    BootstrapSender(DirJcr* jcr, File file, const BootstrapFile& bootstrap)
        : jcr_(jcr), file_(std::move(file)), storages_(bootstrap.storages) {}

    bool is_at_end() const { return ungetc(getc(file_.get()), file_.get()) == EOF; }

    // Whose part comes next
    std::string storage() const { return next_ < storages_.size() ? storages_[next_].Storage : jcr_->rstore->hdr.name; }

    // Sends the current storage daemon its part.
    bool send_part() {
        BSOCK* sd = jcr_->store_bsock;
        sd->fsend("bootstrap\n");
        sd->start_gathering();
        POOL_MEM line(PM_MESSAGE);
        while (!next_is_elsewhere() && bfgets(*line.addr(), file_.get()) && sd->fsend("%s", line.c_str())) number_++;
        sd->signal(BNET_EOD);
        sd->stop_gathering();
        if (ferror(file_.get())) {
            berrno error;
            Jmsg(jcr_, M_FATAL, 0, "Error reading bootstrap file %s: ERR=%s\n", jcr_->RestoreBootstrap,
                 error.bstrerror());
            return false;
        }
        return response(jcr_, sd, "3000 OK bootstrap\n", "Bootstrap", true);
    }

private:
    // Whether the line behind the last one that was sent begins another one's part. An old client knows one storage only.
    bool next_is_elsewhere() {
        for (; next_ < storages_.size() && storages_[next_].number == number_ + 1; next_++) {
            if (jcr_->FDVersion >= SEVERAL_STORAGES && leads_elsewhere(jcr_, storages_[next_].Storage)) return true;
        }
        return false;
    }

    DirJcr* jcr_;
    File file_;
    const std::vector<BootstrapFile::StorageLine>& storages_;
    size_t next_ = 0;
    int32_t number_ = 0; // of the line that was sent last
};

// Makes the storage the one that the job reads from, and waits until it may.
bool change_storage(DirJcr* jcr, const std::string& name) {
    if (name == jcr->rstore->hdr.name) return true;
    USTORE choice;
    choice.store = const_cast<STORE*>(find_storage(jcr, name));
    if (!choice.store) {
        Jmsg(jcr, M_FATAL, 0, "Could not get storage resource '%s'.\n", name.c_str());
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        return false;
    }
    pm_strcpy(choice.store_source, "Bootstrap file");
    jcr->free_bsock(jcr->store_bsock);
    dec_read_store(jcr);
    set_rstorage(jcr, &choice);
    jcr->setJobStatus(JS_WAIT_SD);
    if (!wait_for_read_store(jcr, LONGEST_SLOT_WAIT)) {
        if (!jcr->is_job_canceled()) {
            Jmsg(jcr, M_FATAL, 0, "Could not acquire read storage lock for \"%s\"", name.c_str());
        }
        return false;
    }
    jcr->setJobStatus(JS_RUNNING);
    return true;
}

// --- The two kinds of restore ---------------------------------------------------------------------------------------

bool restore_bootstrap(DirJcr* jcr) {
    std::optional<BootstrapFile> bootstrap = read_bsr_file(jcr);
    File file = bootstrap ? open_bootstrap_file(jcr) : nullptr;
    if (!file) return false;
    if (!jcr->unlink_bsr) hold_jobs_of_bootstrap(jcr, *bootstrap);
    restore_check(jcr).wanted = std::move(bootstrap->files);
    BootstrapSender sender(jcr, std::move(file), *bootstrap);
    POOL_MEM command(PM_MESSAGE);
    bool complete = true;
    utime_t client_timeout = 0;
    for (bool first = true; !sender.is_at_end(); first = false) {
        if (!change_storage(jcr, sender.storage())) return false;
        jcr->setJobStatus(JS_WAIT_SD);
        if (!connect_storage(jcr) || !start_storage_daemon_job(jcr, jcr->rstorage, nullptr, false)) return false;
        if (first) {
            if (!connect_client(jcr)) return false;
            build_restore_command(jcr, command);
            client_timeout = jcr->file_bsock->timeout;
        }
        jcr->file_bsock->timeout = client_timeout; // a storage daemon that has failed left the client a short one
        jcr->setJobStatus(JS_RUNNING);
        Address address;
        if (!sender.send_part() || !run_storage(jcr, &address) || !send_address(jcr, address)) return false;
        jcr->setJobStarted();
        if (first && (!send_runscripts_commands(jcr) || !send_linked_data(jcr, bootstrap->linked_data))) {
            return false;
        }
        if (!send_restore_command(jcr, command)) return false;
        if (jcr->FDVersion < SEVERAL_STORAGES) return true; // it had the whole file
        if (!wait_for_storage_end(jcr, &complete)) return false;
    }
    if (jcr->file_bsock && jcr->FDVersion >= SEVERAL_STORAGES) jcr->file_bsock->fsend("endrestore");
    return complete;
}

// Reads one object for each file; the list of them goes to the storage daemon with the start of the job.
bool restore_fromcloud(DirJcr* jcr) {
    auto tell = [jcr](const char* text) { Jmsg(jcr, M_INFO, 0, "%s", text); };
    auto fail = [jcr](const char* text) {
        Jmsg(jcr, M_FATAL, 0, "%s", text);
        return false;
    };
    LOGMSG(AL_DEBUG, "restore_fromcloud");
    std::vector<LinkedData> linked_data;
    if (!note_chosen_objects(jcr, linked_data)) return false;
    jcr->setJobStatus(JS_WAIT_SD);
    LOGMSG(AL_DEBUG, "connect_to_storage_daemon");
    tell("Start connecting the Device server.\n");
    if (!connect_storage(jcr)) return fail("Failed to connect to the Device server.\n");
    tell("Successfully connected to the Device server.\n");
    if (!start_storage_daemon_job(jcr, jcr->rstorage, nullptr, false)) return false;
    tell("Successfully start a job with the Device server.\n");

    tell("Start connecting the Client server.\n");
    if (!connect_client(jcr)) return fail("Failed to connect to the Client server.\n");
    tell("Successfully connected to the Client server.\n");
    POOL_MEM command(PM_MESSAGE);
    build_restore_command(jcr, command);
    jcr->setJobStatus(JS_RUNNING);

    if (!jcr->client->sdcallsclient) tell("Start Device server message thread.\n");
    Address address;
    if (!run_storage(jcr, &address)) return false;
    tell("Send Device server addr to Client server.\n");
    if (!send_address(jcr, address)) return false;
    jcr->setJobStarted();
    tell("Send Runscripts to Client server.\n");
    if (!send_runscripts_commands(jcr) || !send_linked_data(jcr, linked_data)) return false;
    tell("Send Restore cmd to Client server.\n");
    if (!send_restore_command(jcr, command)) return false;
    if (jcr->FDVersion < SEVERAL_STORAGES) return true;
    bool complete = true;
    return wait_for_storage_end(jcr, &complete) && jcr->file_bsock->fsend("endrestore") && complete;
}

void announce_target(DirJcr* jcr) {
    if (jcr->m_AgentType != 'F') return;
    int32_t replace = replace_letter(jcr);
    if (replace == 'a' && jcr->where) {
        if (*jcr->where) {
            Jmsg(jcr, M_INFO, 0, "Restore to the new path:%s.\n", jcr->where);
        } else {
            Jmsg(jcr, M_INFO, 0, "Restore to the original path, when the file exists, update the existing file.\n");
        }
    } else if (replace == 'n') {
        Jmsg(jcr, M_INFO, 0, "Restore to the original path, skip the existing file.\n");
    }
}

} // namespace

bool do_restore_init(DirJcr* jcr) {
    free_wstorage(jcr);
    return true;
}

bool do_restore(DirJcr* jcr) {
    free_wstorage(jcr);
    if (!allow_duplicate_job(jcr) || jcr->is_job_canceled()) return false;
    if (!db_update_job_start_record(jcr, jcr->db, &jcr->jr)) {
        Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
        return false;
    }
    if (!jcr->RestoreBootstrap) {
        Jmsg(jcr, M_FATAL, 0,
             "Cannot restore without a bootstrap file.\nYou probably ran a restore job directly. All restore jobs "
             "must\nbe run using the restore command.\n");
        return false;
    }
    restore_check(jcr); // before another thread needs it
    Jmsg(jcr, M_INFO, 0, "Start Restore Job %s\n", jcr->Job);
    announce_target(jcr);

    bool cloud = is_bucket(jcr->BackupLocation);
    Jmsg(jcr, M_INFO, 0, "%s", cloud ? "Restore data from alicloud.\n" : "Restore data from disk device.\n");
    if (!(cloud ? restore_fromcloud(jcr) : restore_bootstrap(jcr))) {
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        if (jcr->file_bsock) wait_for_job_termination(jcr, FDConnectTimeout);
        return false;
    }
    restore_cleanup(jcr, wait_for_job_termination(jcr));
    return true;
}

// --- The end --------------------------------------------------------------------------------------------------------

void restore_cleanup(DirJcr* jcr, int TermCode) {
    // One that was broken off lacks whatever came behind.
    const bool has_end = !jcr->is_JobStatus(JS_CANCELED) && !jcr->is_JobStatus(JS_FATAL_ERROR) && jcr->restore_check;
    const bool is_whole = has_end && is_restore_whole(jcr);
    if (has_end && !is_whole) TermCode = JS_ERROR_TERMINATED;
    if (jcr->unlink_bsr && jcr->RestoreBootstrap) {
        unlink(jcr->RestoreBootstrap);
        jcr->unlink_bsr = false;
    }
    update_job_end(jcr, TermCode); // whoever waits for the job finds nothing of it
    if (jcr->is_job_canceled()) {
        cancel_storage_daemon_job(jcr);
        end_storage_connection(jcr);
    }

    const JOB_DBR& jr = jcr->jr;
    ReportEnd end = report_end("Restore", jcr->getJobStatus()); // an earlier failure outranks the code given here
    if (jcr->is_JobStatus(JS_TERMINATED) && jr.JobFiles < jcr->ExpectedFiles && !jcr->restore_check->is_told) {
        end.text = "Restore OK -- warning file count mismatch";
    }
    ReportKeepsCounts counts(jcr);
    report_head(jcr, end.type);
    Jmsg(jcr, end.type, 0, "  Restore Client: %s\n", jcr->client->hdr.name);
    Jmsg(jcr, end.type, 0, "  Start time: %s\n", time_text(jr.StartTime).c_str());
    Jmsg(jcr, end.type, 0, "  End time: %s\n", time_text(jr.EndTime).c_str());
    Jmsg(jcr, end.type, 0, "  Files Expected: %s\n", commas(jcr->ExpectedFiles).text);
    Jmsg(jcr, end.type, 0, "  Files Restored: %s\n", commas(jr.JobFiles).text);
    Jmsg(jcr, end.type, 0, "  Bytes Restored: %s\n", commas(jr.JobBytes).text);
    Jmsg(jcr, end.type, 0, "  Rate: %.1f KB/s\n", kilobytes_per_second(jcr));
    Jmsg(jcr, end.type, 0, "  Client Server Errors: %d\n", counts.errors());
    Jmsg(jcr, end.type, 0, "  Client Server termination status: %s\n", status_text(jcr->FDJobStatus).c_str());
    Jmsg(jcr, end.type, 0, "  Device Server termination status: %s\n", status_text(jcr->SDJobStatus).c_str());
    Jmsg(jcr, end.type, 0, "  Master Server termination status: %s\n", end.text.c_str());
}
