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
#include "director/job/linked_data.h"
#include "director/job/restore_check.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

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

// The storage that a line `Storage="name"` names; empty for all other lines.
std::string storage_of(const char* line) {
    char* keyword[2];
    char* value[2];
    int count;
    POOL_MEM words(PM_MESSAGE);
    parse_args(line, words.addr(), &count, keyword, value, 2);
    return count == 1 && value[0] && strcasecmp(keyword[0], "storage") == 0 ? value[0] : "";
}

File open_bootstrap(DirJcr* jcr, std::string* first_storage) {
    File file = open_bootstrap_file(jcr);
    if (!file) return file;
    *first_storage = jcr->rstore->hdr.name;
    POOL_MEM line(PM_MESSAGE);
    while (bfgets(*line.addr(), file.get())) {
        std::string storage = storage_of(line.c_str());
        if (storage.empty()) continue;
        *first_storage = storage;
        break;
    }
    rewind(file.get());
    return file;
}

// An operator may have named a file that was written long ago. Then the jobs that it reads are found by their sessions, so
// that nobody takes them or their volumes away meanwhile. A catalog that can't tell keeps no restore from running.
void hold_jobs_of_bootstrap(DirJcr* jcr, FILE* file) {
    POOL_MEM line(PM_MESSAGE);
    std::string sessions;
    for (uint32_t id = 0, time; bfgets(*line.addr(), file);) {
        if (bsscanf(line.c_str(), "VolSessionTime=%u", &time) == 1) {
            sessions += (sessions.empty() ? "(" : ",(") + std::to_string(id) + "," + std::to_string(time) + ")";
        } else {
            bsscanf(line.c_str(), "VolSessionId=%u", &id);
        }
    }
    rewind(file);
    db_list_ctx jobs;
    const std::string query =
        "SELECT JobId FROM Job WHERE Type IN ('B','C','M') AND (VolSessionId,VolSessionTime) IN (" + sessions + ")";
    if (!sessions.empty() && db_sql_query(jcr->db, query.c_str(), db_list_handler, &jobs) && jobs.count > 0) {
        hold_earlier_jobs(jcr, jobs.list);
    }
}

bool is_at_end(FILE* file) {
    return ungetc(getc(file), file) == EOF;
}

const STORE* find_storage(DirJcr* jcr, const std::string& name) {
    return reinterpret_cast<const STORE*>(find_resource(jcr->config, R_STORAGE, name.c_str()));
}

// Whether the lines from this one on are for another storage daemon: then `storage` names it.
bool leads_elsewhere(DirJcr* jcr, const char* line, std::string* storage) {
    std::string name = storage_of(line);
    if (name.empty() || name == jcr->rstore->hdr.name) return false;
    const STORE* store = find_storage(jcr, name);
    if (!store) {
        Jmsg(jcr, M_WARNING, 0, "Could not get storage resource '%s'.\n", name.c_str());
    } else if (bstrcmp(store->address, jcr->rstore->address) && store->sdport == jcr->rstore->sdport) {
        return false;
    }
    *storage = name;
    return true;
}

// Sends the storage daemon its part of the file, which then stands at the beginning of the next one's.
bool send_part(DirJcr* jcr, FILE* file, std::string* storage) {
    BSOCK* sd = jcr->store_bsock;
    sd->fsend("bootstrap\n");
    sd->start_gathering();
    POOL_MEM line(PM_MESSAGE);
    for (;;) {
        off_t start = ftello(file);
        if (!bfgets(*line.addr(), file)) break;
        if (jcr->FDVersion >= SEVERAL_STORAGES && leads_elsewhere(jcr, line.c_str(), storage)) {
            fseeko(file, start, SEEK_SET);
            break;
        }
        if (!sd->fsend("%s", line.c_str())) break;
    }
    sd->signal(BNET_EOD);
    sd->stop_gathering();
    if (ferror(file)) {
        berrno error;
        Jmsg(jcr, M_FATAL, 0, "Error reading bootstrap file %s: ERR=%s\n", jcr->RestoreBootstrap, error.bstrerror());
        return false;
    }
    return response(jcr, sd, "3000 OK bootstrap\n", "Bootstrap", true);
}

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
    std::string storage;
    File file = open_bootstrap(jcr, &storage);
    if (!file) return false;
    if (!jcr->unlink_bsr) hold_jobs_of_bootstrap(jcr, file.get());
    POOL_MEM command(PM_MESSAGE);
    bool complete = true;
    utime_t client_timeout = 0;
    for (bool first = true; !is_at_end(file.get()); first = false) {
        if (!change_storage(jcr, storage)) return false;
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
        if (!send_part(jcr, file.get(), &storage) || !run_storage(jcr, &address) || !send_address(jcr, address)) {
            return false;
        }
        jcr->setJobStarted();
        if (first && (!send_runscripts_commands(jcr) || !send_linked_data(jcr))) return false;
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
    if (!note_chosen_objects(jcr)) return false;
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
    if (!send_runscripts_commands(jcr)) return false;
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
