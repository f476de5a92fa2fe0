// Verify jobs compare files, on a client's disk or on volumes, with what the catalog has of an earlier job, or store what
// later ones compare with. The client reports the files; the comparison itself stands in verify_compare.cc.
#include "director/job/verify_compare.h"

#include <unistd.h>

#include "cats/cats.h"
#include "director/director.h"
#include "director/job/bootstrap.h"
#include "director/job/daemon_links.h"
#include "director/job/job_report.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/core/version.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

constexpr int RETRY_INTERVAL = 10; // seconds between two tries to connect

// One row of the table below. level_of hands out pointers to these rows, which are constants of
// the program, so no caller frees them and they stay valid after it returns.
struct Level {
    int32_t letter;
    const char* word;   // for the client
    bool reads_volumes; // needs a storage
    bool compares;      // with an earlier job
};
// A level without a row here is refused by level_of, both at set-up and at the start of the run.
// reads_volumes decides whether do_verify_init keeps the read storages; compares decides whether
// do_verify looks for an earlier job.
constexpr Level levels[] = {
    {L_VERIFY_INIT, "init", false, false},
    {L_VERIFY_CATALOG, "catalog", false, true},
    {L_VERIFY_VOLUME_TO_CATALOG, "volume", true, true},
    {L_VERIFY_DISK_TO_CATALOG, "disk_to_catalog", false, true},
    {L_VERIFY_DATA, "data", false, false}, // fails at the client
};

// Null after a message.
const Level* level_of(DirJcr* jcr) {
    const int32_t letter = jcr->getJobLevel();
    for (const Level& level : levels) {
        if (level.letter == letter) return &level;
    }
    Jmsg(jcr, M_FATAL, 0, "Unimplemented Verify level %d(%c)\n", letter, letter);
    return nullptr;
}

} // namespace

// False also for a job that was cancelled in the meantime, so that nothing is set up for it.
bool do_verify_init(DirJcr* jcr) {
    if (!allow_duplicate_job(jcr) || jcr->is_job_canceled()) return false;
    const Level* level = level_of(jcr);
    if (!level) return false;
    // Only a level that reads volumes keeps its read storages, which open_storage needs later. No
    // level writes to a volume, so the write storages go in any case.
    if (!level->reads_volumes) free_rstorage(jcr);
    free_wstorage(jcr);
    return true;
}

// --- The earlier job ------------------------------------------------------------------------------------------------

namespace {

// Returns false so that callers can report and leave in one statement. The text goes through "%s"
// because a database error may contain percent signs.
bool fail(DirJcr* jcr, const char* message) {
    Jmsg(jcr, M_FATAL, 0, "%s", message);
    return false;
}

// Fills previous_jr.
bool find_earlier_job(DirJcr* jcr) {
    const bool compares_states = jcr->getJobLevel() == L_VERIFY_CATALOG;
    // A copy, so that the search can fill in a JobId without touching this job's own record.
    JOB_DBR wanted = jcr->jr;
    // A JobId given for the job wins: the search below runs only when this is 0.
    wanted.JobId = jcr->TargetJobId;
    // The Verify Job's name limits the search only at levels that don't compare with a stored
    // state. For L_VERIFY_CATALOG it is left out even when one is configured.
    const char* name = jcr->verify_job && !compares_states ? jcr->verify_job->hdr.name : nullptr;
    if (wanted.JobId == 0 && !db_find_last_jobid(jcr, jcr->db, name, &wanted)) {
        return fail(jcr, compares_states
                             ? "Unable to find JobId of previous InitCatalog Job.\nPlease run a Verify with "
                               "Level=InitCatalog before\nrunning the current Job.\n"
                             : "Unable to find JobId of previous Job for this client.\n");
    }
    // A reference: what is read here stays in the job, where add_jobs, find_jobs and the report
    // use it. It is emptied first so that nothing of an earlier choice remains.
    JOB_DBR& earlier = jcr->previous_jr;
    earlier = {};
    earlier.JobId = wanted.JobId;
    if (!db_get_job_record(jcr, jcr->db, &earlier)) {
        Jmsg(jcr, M_FATAL, 0, "Could not get job record for previous Job. ERR=%s", db_strerror(jcr->db));
        return false;
    }
    // Holds for a JobId that was asked for as well as for one that was found: a job that failed or
    // was cancelled is no basis for a comparison.
    if (earlier.JobStatus != JS_TERMINATED && earlier.JobStatus != JS_WARNINGS) {
        Jmsg(jcr, M_FATAL, 0, "Last Job %d did not terminate normally. JobStatus=%c\n", earlier.JobId,
             earlier.JobStatus);
        return false;
    }
    return true;
}

// The jobs whose files are compared: the earlier one, and when the disk is compared with an Incremental or Differential
// also those that it builds on, or all that it didn't save again would seem new.
bool add_jobs(DirJcr* jcr, db_list_ctx* jobs) {
    // A copy, because the level is changed below for the query and previous_jr must keep the real
    // one.
    JOB_DBR earlier = jcr->previous_jr;
    const bool builds_on_others = earlier.JobLevel == L_INCREMENTAL || earlier.JobLevel == L_DIFFERENTIAL;
    if (jcr->getJobLevel() == L_VERIFY_DISK_TO_CATALOG && builds_on_others) {
        earlier.JobLevel = L_INCREMENTAL; // all up to the job itself
        if (!db_accurate_get_jobids(jcr, jcr->db, &earlier, jobs)) return fail(jcr, db_strerror(jcr->db));
    }
    // Reached with an empty list at the other levels, for a Full, and when the query found
    // nothing. A Full with JobId 12 gives the list "12".
    if (jobs->count == 0) jobs->add(std::to_string(earlier.JobId).c_str());
    return true;
}

// Fills the list of jobs to compare with and makes sure that the catalog still has their files.
// The choice runs inside choose_and_hold, and starts by emptying the list, so that repeating it
// can't add the same jobs twice.
bool find_jobs(DirJcr* jcr, db_list_ctx* jobs) {
    const auto choose = [&](std::string& chosen) {
        jobs->reset();
        const bool found = find_earlier_job(jcr) && add_jobs(jcr, jobs);
        chosen = jobs->list;
        return found;
    };
    if (!choose_and_hold(jcr, choose)) return false;
    Jmsg(jcr, M_INFO, 0, "Verifying against JobId=%d Job=%s\n", jcr->previous_jr.JobId, jcr->previous_jr.Job);

    POOL_MEM query(PM_MESSAGE);
    // Counts the jobs that can still be compared with. One without files has lost nothing by
    // pruning and counts as well. With the list "12,14", where 14 had 30 files that were purged,
    // usable is 1 and jobs->count 2, so the job fails; a job that has left the catalog lowers the
    // number in the same way.
    Mmsg(query, "SELECT COUNT(*) FROM Job WHERE JobId IN (%s) AND (PurgedFiles=0 OR JobFiles=0)", jobs->list);
    uint32_t usable = 0;
    if (!db_sql_query(jcr->db, query.c_str(), db_int_handler, &usable)) return fail(jcr, db_strerror(jcr->db));
    if (usable == jobs->count) return true;
    return fail(jcr, "The file records of the previous Job have been pruned: there is nothing to compare with.\n");
}

// --- The daemons ----------------------------------------------------------------------------------------------------

bool open_storage(DirJcr* jcr) {
    if (!jcr->rstorage || jcr->rstorage->empty()) return fail(jcr, "No Storage specification found in Job or Pool.\n");
    jcr->setJobStatus(JS_BLOCKED);
    if (!connect_to_storage_daemon(jcr, RETRY_INTERVAL, SDConnectTimeout, 1) ||
        !start_storage_daemon_job(jcr, jcr->rstorage, nullptr, false)) {
        return false;
    }
    // Decides who starts the storage daemon's job. If the client is to be called, the run command
    // waits until bring_together has sent the client's address; otherwise it goes out here, once
    // the bootstrap has been accepted.
    jcr->sd_calls_client = jcr->client->sdcallsclient;
    return send_bootstrap_file(jcr, jcr->store_bsock) &&
           response(jcr, jcr->store_bsock, "3000 OK bootstrap\n", "Bootstrap", true) &&
           (jcr->sd_calls_client || run_storage_and_start_message_thread(jcr, jcr->store_bsock));
}

// The job counts as blocked until the client has answered, and as running from then on. The lists
// of files go to the client at every level.
bool open_client(DirJcr* jcr) {
    jcr->setJobStatus(JS_BLOCKED);
    if (!connect_to_file_daemon(jcr, RETRY_INTERVAL, FDConnectTimeout, 1)) return false;
    jcr->setJobStatus(JS_RUNNING);
    return send_include_list(jcr) && send_exclude_list(jcr);
}

// Tells the client where the volumes are read, and the storage daemon whom to call if it is to do that.
bool bring_together(DirJcr* jcr) {
    STORE* store = jcr->rstore;
    // The usual direction: the client calls the storage daemon. A port set in sddport comes first;
    // with sddport 0 and sdport 9103 the client gets 9103.
    if (!jcr->sd_calls_client) {
        const int32_t port = store->sddport != 0 ? store->sddport : store->sdport;
        return send_store_addr_to_fd(jcr, store, get_storage_address(jcr->client, store), static_cast<uint32_t>(port));
    }
    constexpr int FIRST_VERSION = 5;
    if (jcr->FDVersion < FIRST_VERSION) return fail(jcr, "The File daemon does not support SDCallsClient.\n");
    // The order matters: the storage daemon must know the client's address before it is told to
    // run. The client gets port 0, since it isn't the one that calls.
    return send_client_addr_to_sd(jcr) && run_storage_and_start_message_thread(jcr, jcr->store_bsock) &&
           send_store_addr_to_fd(jcr, store, store->address, 0);
}

// Scripts are sent before the verify command, so the client has them when the work begins. What
// follows its "2000 OK verify" is left to take_files.
bool start_client(DirJcr* jcr, const Level& level) {
    if (!open_client(jcr)) return false;
    if (level.letter == L_VERIFY_VOLUME_TO_CATALOG && !bring_together(jcr)) return false;
    jcr->setJobStarted();
    if (!send_runscripts_commands(jcr)) return false;
    jcr->file_bsock->fsend("verify level=%s\n", level.word);
    return response(jcr, jcr->file_bsock, "2000 OK verify\n", "Verify", true);
}

bool store_state(DirJcr* jcr) {
    // The result is kept, not returned at once: the transaction must be ended and the batch
    // written even when the client broke off. What did arrive is then stored, though the job still
    // fails.
    const bool complete = get_attributes_and_put_in_catalog(jcr);
    db_end_transaction(jcr, jcr->db);
    return db_write_batch_file_records(jcr) && complete;
}

// From the client's answer on. False: the job has failed.
bool take_files(DirJcr* jcr, const char* jobs) {
    // Differences are no failure here. They show in the job's status, which verify_end turns into
    // words; only a cancelled comparison gives false.
    switch (jcr->getJobLevel()) {
    case L_VERIFY_INIT: return store_state(jcr);
    case L_VERIFY_DATA: Jmsg(jcr, M_FATAL, 0, "Unimplemented verify level %d\n", jcr->getJobLevel()); return false;
    default: get_attributes_and_compare_to_catalog(jcr, jobs); return !jcr->is_job_canceled();
    }
}

} // namespace

// When this returns true, verify_cleanup has already run; when it returns false, it hasn't.
bool do_verify(DirJcr* jcr) {
    const Level* level = level_of(jcr);
    if (!level) return false;
    const bool volume = level->letter == L_VERIFY_VOLUME_TO_CATALOG;
    free_wstorage(jcr);
    // A level that compares with nothing leaves it empty, and the report then shows 0 as Verify
    // JobId.
    jcr->previous_jr = {};
    db_list_ctx jobs;
    if (level->compares && !find_jobs(jcr, &jobs)) return false;
    if (volume) {
        const int files = create_restore_bootstrap_file(jcr);
        if (files < 0) return fail(jcr, "Create bootstrap file failed.\n");
        // Nothing to read is no error: the job ends before any daemon is called and before its
        // start is recorded.
        if (files == 0) {
            verify_cleanup(jcr, JS_TERMINATED);
            return true;
        }
    }
    // The disk must be searched with the file set of the job that is compared with. This has to
    // come before start_client, which sends the lists.
    if (level->letter == L_VERIFY_DISK_TO_CATALOG && jcr->verify_job) jcr->fileset = jcr->verify_job->fileset;

    if (!db_update_job_start_record(jcr, jcr->db, &jcr->jr)) return fail(jcr, db_strerror(jcr->db));
    Jmsg(jcr, M_INFO, 0, "Start Verify JobId=%u Level=%s Job=%s\n", jcr->JobId.get(), level_to_str(level->letter),
         jcr->Job);
    if (!volume) jcr->SDJobStatus = JS_TERMINATED; // none takes part
    // The storage daemon comes first, because start_client needs its connection to bring the two
    // together.
    if ((volume && !open_storage(jcr)) || !start_client(jcr, *level) || !take_files(jcr, jobs.list)) {
        // The status is set before the wait, so the job already counts as failed while its daemons
        // finish.
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        wait_for_job_termination(jcr, FDConnectTimeout);
        return false;
    }
    verify_cleanup(jcr, wait_for_job_termination(jcr));
    return true;
}

// --- The end --------------------------------------------------------------------------------------------------------

namespace {

// A file that couldn't be read wasn't compared, so the job isn't a clean one. A state that lacks it still serves others.
int status_with_errors(const DirJcr* jcr, int status) {
    // Only a normal end is changed; differences, failure and cancellation stay as they are. With 2
    // errors, JS_TERMINATED becomes JS_WARNINGS for InitCatalog and JS_ERROR for the others.
    if (status != JS_TERMINATED || (jcr->JobErrors == 0 && jcr->SDErrors == 0)) return status;
    return jcr->getJobLevel() == L_VERIFY_INIT ? JS_WARNINGS : JS_ERROR;
}

// JS_ERROR is what status_with_errors gives for files that couldn't be read, so it is reported as
// a warning, unlike the failures that report_end words.
ReportEnd verify_end(int status) {
    switch (status) {
    case JS_DIFFERENCES: return {M_INFO, "Verify Differences"};
    case JS_WARNINGS:
    case JS_ERROR: return {M_INFO, "Verify warnings"};
    default: return report_end("Verify", status);
    }
}

void send_report(DirJcr* jcr) {
    ReportKeepsCounts counts(jcr);
    const ReportEnd end = verify_end(jcr->getJobStatus());
    const bool volume = jcr->getJobLevel() == L_VERIFY_VOLUME_TO_CATALOG;
    POOL_MEM text(PM_MESSAGE), line(PM_MESSAGE);
    // Appends one line to the text. Names are padded to 23 characters, so "JobId:" gets 17 blanks
    // and the values stand in one column. The heading must be written first, since Mmsg replaces
    // what text holds.
    auto add = [&](const char* name, const std::string& value) {
        Mmsg(line, "  %-23s %s\n", name, value.c_str());
        pm_strcat(text, line.c_str());
    };
    Mmsg(text, "%s %s %s (%s):\n", "Dozuze", my_name, DOZUZE_VERSION, DOZUZE_RELEASE_DATE);
    add(volume ? "Build OS:" : "Build:", std::string(DOZUZE_BUILD_NUMBER) + " " + DOZUZE_BUILD_DATE);
    add("JobId:", std::to_string(jcr->JobId));
    add("Job:", jcr->Job);
    add("FileSet:", jcr->fileset ? jcr->fileset->hdr.name : "");
    add("Verify Level:", level_to_str(jcr->getJobLevel()));
    add("Client:", jcr->client->hdr.name);
    add("Verify JobId:", std::to_string(jcr->previous_jr.JobId));
    add("Verify Job:", jcr->verify_job ? jcr->verify_job->hdr.name : "");
    add("Start time:", time_text(jcr->jr.StartTime));
    add("End time:", time_text(jcr->jr.EndTime));
    if (volume) add("Files Expected:", commas(jcr->ExpectedFiles).text);
    add("Files Examined:", commas(jcr->JobFiles).text);
    add("Non-fatal FD errors:", std::to_string(counts.errors()));
    add("FD termination status:", status_text(jcr->FDJobStatus));
    if (volume) add("SD termination status:", status_text(jcr->SDJobStatus));
    add("Termination:", end.text);
    Jmsg(jcr, end.type, 0, "%s\n", text.c_str());
}

} // namespace

void verify_cleanup(DirJcr* jcr, int TermCode) {
    // Whatever the comparison found, a volume that gave fewer or more files than the bootstrap
    // promised fails the job: 118 examined of 120 expected is an error, even if all 118 agree.
    if (jcr->getJobLevel() == L_VERIFY_VOLUME_TO_CATALOG && jcr->JobFiles != jcr->ExpectedFiles) {
        TermCode = JS_ERROR_TERMINATED;
    }
    update_job_end(jcr, status_with_errors(jcr, TermCode));
    if (jcr->is_job_canceled()) {
        cancel_storage_daemon_job(jcr);
        end_storage_connection(jcr);
    }
    // Only a bootstrap marked for removal is deleted. Clearing the mark keeps a second call from
    // deleting a file of that name again.
    if (jcr->unlink_bsr && jcr->RestoreBootstrap) {
        unlink(jcr->RestoreBootstrap);
        jcr->unlink_bsr = false;
    }
    hold_earlier_jobs(jcr, "");
    send_report(jcr);
}
