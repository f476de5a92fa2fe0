// Virtual fulls: a new Full made out of the last one and what followed it, from volume to volume in one storage daemon. No
// client takes part.
//
// What a restore of the earlier jobs would bring back is what the new one gets. Until all of it is on the new volumes, no
// other job counts on it; then it takes the place in time of the last job that it holds, so that the next Incremental
// saves what has changed since that one.
#include <algorithm>
#include <climits>
#include <cstring>
#include <ctime>
#include <memory>
#include <string>
#include <vector>

#include "cats/client_state.h"
#include "director/console/console.h"
#include "director/console/restore/tree.h"
#include "director/director.h"
#include "director/job/backup_check.h"
#include "director/job/bootstrap.h"
#include "director/job/daemon_links.h"
#include "director/job/job_report.h"
#include "director/job/jobs.h"
#include "director/job/restore_check.h"
#include "lib/core/system.h"
#include "lib/core/version.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/sellist.h"

// --- Set-up ---------------------------------------------------------------------------------------------------------

bool do_vbackup_init(DirJcr* jcr) {
    jcr->is_virtual_full = true;
    if (!get_or_create_fileset_record(jcr) || !read_own_pool(jcr)) return false;
    copy_rstorage(jcr, jcr->pool->storage, "Pool resource");
    jcr->start_time = jcr->jr.StartTime = time(nullptr);
    if (!db_update_job_start_record(jcr, jcr->db, &jcr->jr)) Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
    return apply_wstorage_overrides(jcr, jcr->pool);
}

// --- The earlier jobs -----------------------------------------------------------------------------------------------

namespace {

// What one virtual full is made of.
struct Sources {
    db_list_ctx jobs;     // the oldest first
    db_list_ctx all_jobs; // the same behind the base jobs that they rest on
    int level = L_FULL;
    std::vector<std::string> choice;       // how they were chosen, in lines for the job's log
    std::vector<SavedFile> data_only = {}; // data of hard links, saved under names that are gone
};

bool fail(DirJcr* jcr) {
    Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
    return false;
}

// Jobs that ran while this one waited count as well, and those that began while the clock was ahead.
bool choose_newest(DirJcr* jcr, Sources& sources) {
    const StateQuestion newest = {.ClientId = jcr->jr.ClientId, .FileSetId = jcr->jr.FileSetId};
    ClientState state;
    if (!db_get_client_state(jcr, jcr->db, newest, &state)) return fail(jcr);
    for (JobId_t job : state.jobs) sources.jobs.add(std::to_string(job).c_str());
    return true;
}

bool choose_state_at(DirJcr* jcr, JobId_t JobId, Sources& sources) {
    JOB_DBR job;
    job.JobId = JobId;
    if (!db_get_job_record(jcr, jcr->db, &job)) {
        Jmsg(jcr, M_ERROR, 0, "Unable to get Job record for JobId=%s: ERR=%s\n", jcr->JobIds, db_strerror(jcr->db));
        return false;
    }
    if (job.ClientId != jcr->jr.ClientId) {
        Jmsg(jcr, M_FATAL, 0, "JobId %u is no backup of this Job's client.\n", JobId);
        return false;
    }
    sources.choice = {std::string("Selecting jobs to build the Full state at ") + job.cStartTime};
    job.JobLevel = L_INCREMENTAL;
    return db_accurate_get_jobids(jcr, jcr->db, &job, &sources.jobs) || fail(jcr);
}

// A backup that the operator has listed, itself or by its copy.
struct Listed {
    JobId_t JobId = 0, backup = 0;
    char level = 0;
};

int take_listed(void* context, int, char** row) {
    auto number = [row](int column) { return static_cast<JobId_t>(str_to_uint64(row[column])); };
    static_cast<std::vector<Listed>*>(context)->push_back({number(0), number(1), *row[2]});
    return 0;
}

// Backups of this client and file set that have ended well; of this Job's name, unless the operator wants all.
bool read_listed(DirJcr* jcr, const std::string& selection, std::vector<Listed>& jobs) {
    EscapedText name(jcr, jcr->db, jcr->job->hdr.name);
    std::string query =
        "SELECT JobId,IF(Type='C',PriorJobId,JobId),Level FROM Job WHERE JobId IN (" + selection +
        ") AND Type IN ('B','C') AND JobStatus IN ('T','W') AND ClientId=" + std::to_string(jcr->jr.ClientId) +
        " AND FileSetId IN (SELECT Other.FileSetId FROM FileSet JOIN FileSet AS Other USING (FileSet) "
        "WHERE FileSet.FileSetId=" +
        std::to_string(jcr->jr.FileSetId) + ")";
    if (!jcr->alljobid) query += std::string(" AND Name='") + name.c_str() + "'";
    return db_sql_query(jcr->db, (query + " ORDER BY JobTDate,JobId").c_str(), take_listed, &jobs) || fail(jcr);
}

// Leaves of the list what the client's state at its last job lies in. Older ones would bring deleted files back, and one that
// is left out would be missed by all that build on the new job.
bool keep_state(DirJcr* jcr, std::vector<Listed>& jobs) {
    JOB_DBR last;
    last.JobId = jobs.back().JobId;
    ClientState state;
    const StateQuestion question = {.ClientId = jcr->jr.ClientId, .FileSetId = jcr->jr.FileSetId, .at = &last};
    if (!db_get_job_record(jcr, jcr->db, &last) || !db_get_client_state(jcr, jcr->db, question, &state)) {
        return fail(jcr);
    }
    if (state.jobs.empty()) return true; // the Full below them is gone
    const bool has_full = std::any_of(jobs.begin(), jobs.end(), [](const Listed& job) { return job.level == L_FULL; });
    std::vector<Listed> kept;
    for (JobId_t JobId : state.jobs) {
        auto job = std::find_if(jobs.begin(), jobs.end(), [JobId](const Listed& each) { return each.backup == JobId; });
        if (job != jobs.end()) {
            kept.push_back(*job);
        } else if (has_full || !kept.empty()) {
            Jmsg(jcr, M_FATAL, 0, "The list lacks JobId %u, which belongs to the state at JobId %u.\n", JobId,
                 last.JobId);
            return false;
        }
    }
    jobs = std::move(kept);
    return true;
}

bool choose_listed(DirJcr* jcr, Sources& sources) {
    sellist selection;
    if (!selection.set_string(jcr->JobIds, true) || selection.is_all()) return true; // chooses nothing
    if (selection.size() > sellist::MOST_EXPANDED) {
        Jmsg(jcr, M_FATAL, 0, "The list of JobIds is too long: %s\n", jcr->JobIds);
        return false;
    }
    std::vector<Listed> jobs;
    if (!read_listed(jcr, selection.get_expanded_list(), jobs) || (!jobs.empty() && !keep_state(jcr, jobs))) {
        return false;
    }
    if (jobs.empty()) {
        Jmsg(jcr, M_FATAL, 0, "No valid Jobs found from user selection.\n");
        return false;
    }
    std::string levels;
    for (const Listed& job : jobs) {
        sources.jobs.add(std::to_string(job.JobId).c_str());
        levels += job.level;
    }
    sources.choice = {std::string("Using user supplied JobIds=") + sources.jobs.list};
    if (levels.find(L_FULL) != levels.npos) return true;
    sources.level = levels.find(L_DIFFERENTIAL) != levels.npos ? L_DIFFERENTIAL : L_INCREMENTAL;
    sources.choice.push_back(std::string("No previous Full found in list, using ") + level_to_str(sources.level) +
                             " level");
    return true;
}

struct Unusable {
    std::string JobId, Job;
    bool in_cloud = false, has_gap = false;
};

int take_unusable(void* context, int, char** row) {
    *static_cast<Unusable*>(context) = {row[0], row[1], *row[2] == '1', *row[3] == '1'};
    return 0;
}

// A Full that lacks the files of a job would be taken for the whole state by all that follow.
bool are_complete(DirJcr* jcr, const Sources& sources) {
    Unusable job;
    POOL_MEM query(PM_MESSAGE);
    const int is_full = sources.level == L_FULL;
    Mmsg(query,
         "SELECT JobId,Job,BackupLocation IN (%d,%d),JobMissingFiles>0 AND %d FROM Job WHERE JobId IN (%s) AND "
         "((JobMissingFiles>0 AND %d) OR (JobFiles>0 AND (PurgedFiles<>0 OR BackupLocation IN (%d,%d) OR (NOT EXISTS "
         "(SELECT 1 FROM File WHERE File.JobId=Job.JobId) AND NOT EXISTS (SELECT 1 FROM BaseFiles WHERE "
         "BaseFiles.JobId=Job.JobId) AND NOT EXISTS (SELECT 1 FROM RestoreObject WHERE "
         "RestoreObject.JobId=Job.JobId))))) ORDER BY JobId DESC",
         LOCATION_OSS, LOCATION_S3, is_full, sources.all_jobs.list, is_full, LOCATION_OSS, LOCATION_S3);
    if (!db_sql_query(jcr->db, query.c_str(), take_unusable, &job)) return fail(jcr);
    if (job.JobId.empty()) return true;
    if (job.has_gap) {
        Jmsg(jcr, M_FATAL, 0,
             "Backups that JobId %s, Job=%s builds on have been removed: a virtual Full would lack their files.\n",
             job.JobId.c_str(), job.Job.c_str());
    } else if (job.in_cloud) {
        Jmsg(jcr, M_FATAL, 0, "JobId %s, Job=%s lies in a cloud, where no virtual Full can read it.\n",
             job.JobId.c_str(), job.Job.c_str());
    } else {
        Jmsg(jcr, M_FATAL, 0,
             "The catalog has no file records of JobId %s, Job=%s any more: a virtual Full would lack its files.\n",
             job.JobId.c_str(), job.Job.c_str());
    }
    return false;
}

// With the base jobs.
bool choose_all_jobs(DirJcr* jcr, Sources& sources) {
    const char* wanted = jcr->JobIds ? jcr->JobIds : "";
    sources.jobs.reset();
    sources.all_jobs.reset();
    sources.level = L_FULL;
    bool chosen;
    if (!*wanted) {
        chosen = choose_newest(jcr, sources);
    } else if (is_an_integer(wanted)) {
        chosen = choose_state_at(jcr, static_cast<JobId_t>(str_to_uint64(wanted)), sources);
    } else {
        chosen = choose_listed(jcr, sources);
    }
    if (!chosen) return false;
    if (sources.jobs.count == 0) {
        Jmsg(jcr, M_FATAL, 0, "No previous Jobs found.\n");
        return false;
    }
    if (!db_get_used_base_jobids(jcr, jcr->db, sources.jobs.list, &sources.all_jobs)) return fail(jcr);
    sources.all_jobs.add(sources.jobs);
    return true;
}

// Also reads the last one, whose place the new job takes.
bool choose_jobs(DirJcr* jcr, Sources& sources) {
    const auto choose = [&](std::string& chosen) {
        const bool ok = choose_all_jobs(jcr, sources);
        chosen = sources.all_jobs.list;
        return ok;
    };
    if (!choose_and_hold(jcr, choose)) return false;
    for (const std::string& line : sources.choice) Jmsg(jcr, M_INFO, 0, "%s\n", line.c_str());
    const std::string jobs = sources.jobs.list;
    jcr->previous_jr = JOB_DBR();
    jcr->previous_jr.JobId = static_cast<JobId_t>(str_to_uint64(jobs.c_str() + jobs.rfind(',') + 1));
    if (!db_get_job_record(jcr, jcr->db, &jcr->previous_jr)) {
        Jmsg(jcr, M_FATAL, 0, "Error getting Job record for previous Job: ERR=%s", db_strerror(jcr->db));
        return false;
    }
    return are_complete(jcr, sources);
}

// --- Their files ----------------------------------------------------------------------------------------------------

struct FreeTree {
    void operator()(TREE_ROOT* root) const { free_tree(root); }
};

int take_object(void* context, int, char** row) {
    add_findex(static_cast<RBSR*>(context), static_cast<uint32_t>(str_to_uint64(row[0])),
               static_cast<int32_t>(str_to_int64(row[1])));
    return 0;
}

// Marks all that a restore of the jobs would bring back, and what plug-ins want to have again then.
bool choose_files(DirJcr* jcr, UAContext* ua, RBSR* bsr, Sources& sources) {
    if (!db_open_batch_connexion(jcr, jcr->db)) {
        Jmsg(jcr, M_FATAL, 0, "Can't get batch sql connexion");
        return false;
    }
    db_int64_ctx files;
    const std::string jobs = std::string(" WHERE JobId IN (") + sources.jobs.list + ")";
    if (!db_sql_query(jcr->db, ("SELECT SUM(JobFiles) FROM Job" + jobs).c_str(), db_int64_handler, &files) ||
        !db_sql_query(jcr->db, ("SELECT JobId,FileIndex FROM RestoreObject" + jobs).c_str(), take_object, bsr)) {
        return fail(jcr);
    }
    std::unique_ptr<TREE_ROOT, FreeTree> root(new_tree(static_cast<int>(std::clamp<int64>(files.value, 0, INT_MAX))));
    TREE_CTX tree = {root.get(), root.get(), ua, true, 0};
    HeldOutput held(ua); // the rows come with the catalog locked
    if (!db_get_file_list(jcr, jcr->db_batch, sources.jobs.list, false, true, insert_tree_handler, &tree)) {
        Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db_batch));
        return false;
    }
    settle_kinds(&tree);
    add_marked_files(&tree, bsr, sources.data_only);
    return true;
}

bool is_same_daemon(const STORE* one, const STORE* other) {
    return strcmp(one->address, other->address) == 0 && one->sdport == other->sdport;
}

// The storages that have the volumes, in the order of reading.
bool choose_read_storages(DirJcr* jcr, const RBSR* bsr) {
    alist storages(10, false);
    for (; bsr; bsr = bsr->next) {
        for (int i = 0; i < bsr->NumVolParams; i++) {
            auto* store = reinterpret_cast<STORE*>(find_resource(jcr->config, R_STORAGE, bsr->VolParams[i].Storage));
            bool is_known = !store;
            for (const STORE* known : items_of<STORE>(&storages)) is_known |= known == store;
            if (is_known) continue;
            if (!is_same_daemon(store, jcr->wstore)) {
                Jmsg(
                    jcr, M_FATAL, 0,
                    "JobId %u lies in Storage \"%s\", and the new job would be written to \"%s\": a virtual Full can't "
                    "go from one Storage daemon to another.\n",
                    bsr->JobId, store->hdr.name, jcr->wstore->hdr.name);
                return false;
            }
            storages.append(store);
        }
    }
    if (!storages.empty()) copy_rstorage(jcr, &storages, "Catalog");
    return true;
}

// Writes the bootstrap for the storage daemon. False: there is nothing to read, or the job has a message.
bool prepare_reading(DirJcr* jcr, Sources& sources) {
    UAContext* ua = new_ua_context(jcr);
    BootstrapRequest request = {};
    request.JobIds = sources.all_jobs.list;
    request.bsr = new_bsr();
    request.store = jcr->rstore ? jcr->rstore : jcr->wstore; // for volumes whose own is gone: nobody is to be asked
    jcr->ExpectedFiles = 0;
    bool ok = choose_files(jcr, ua, request.bsr, sources) && complete_bsr(ua, request.bsr) &&
              choose_read_storages(jcr, request.bsr);
    if (ok) jcr->ExpectedFiles = write_bsr_file(ua, request);
    close_db(ua);
    free_ua_context(ua);
    free_bsr(request.bsr);
    if (ok && jcr->ExpectedFiles == 0) {
        Jmsg(jcr, M_FATAL, 0, "%s",
             request.failed ? "Create bootstrap file failed.\n" : "The previous Jobs have no files.\n");
    }
    if (!ok || jcr->ExpectedFiles == 0) return false;
    const LostFiles& lost = restore_check(jcr).lost;
    if (lost.count == 0) return true;
    Jmsg(jcr, M_FATAL, 0, "No Volume holds the data of %llu of the files that belong to this backup: %s\n", lost.count,
         lost.text().c_str());
    return false;
}

// --- The run --------------------------------------------------------------------------------------------------------

constexpr int RETRY_INTERVAL = 10; // seconds between two tries to connect

bool store_start(DirJcr* jcr) {
    jcr->setJobStarted();
    jcr->start_time = jcr->jr.StartTime = time(nullptr);
    jcr->setJobStatus(JS_RUNNING);
    return db_update_job_start_record(jcr, jcr->db, &jcr->jr) || fail(jcr);
}

// Each storage must be able to read while the job writes.
bool can_read_and_write(DirJcr* jcr) {
    for (STORE* store : items_of<STORE>(jcr->rstorage)) {
        alist one(1, false);
        one.append(store);
        if (!has_two_devices(jcr, &one, jcr->wstorage)) return false;
    }
    return true;
}

bool write_new_job(DirJcr* jcr) {
    jcr->setJobStatus(JS_WAIT_SD);
    if (!connect_to_storage_daemon(jcr, RETRY_INTERVAL, SDConnectTimeout, 1) || !can_read_and_write(jcr)) return false;
    // A job that reads in several storages takes further devices while it writes: it keeps its turn to the end.
    const bool may_change = jcr->rstorage->size() > 1;
    auto turn = std::make_unique<TwoDevicesTurn>(jcr, jcr->rstorage, jcr->wstorage);
    if (!turn->is_held() || !start_storage_daemon_job(jcr, jcr->rstorage, jcr->wstorage, true)) return false;
    if (!may_change) turn.reset();
    if (!store_start(jcr) || !run_storage_and_start_message_thread(jcr, jcr->store_bsock)) return false;
    wait_for_storage_daemon_termination(jcr);
    jcr->setJobStatus(jcr->SDJobStatus);
    if (!db_write_batch_file_records(jcr) || !jcr->is_JobStatus(JS_TERMINATED)) return false;
    if (jcr->SDJobFiles == jcr->ExpectedFiles) {
        return is_backup_whole(jcr, jcr->JobId, jcr->BackupLocation, jcr->SDJobFiles);
    }
    Jmsg(jcr, M_FATAL, 0, "Only %u of %u files were written.\n", jcr->SDJobFiles.get(), jcr->ExpectedFiles);
    return false;
}

// --- The end --------------------------------------------------------------------------------------------------------

// A name that was deleted, and whose data others need, is no file of the new job: restores find the data without it.
std::vector<std::string> removal_of_names(const DirJcr* jcr, const std::vector<SavedFile>& files) {
    std::vector<std::string> all;
    for (const SavedFile& file : files) {
        all.push_back("DELETE N FROM File AS N JOIN File AS O ON (O.JobId=" + std::to_string(file.JobId) +
                      " AND O.FileIndex=" + std::to_string(file.FileIndex) +
                      " AND N.PathId=O.PathId AND N.FilenameId=O.FilenameId AND N.LStat=O.LStat) WHERE N.JobId=" +
                      std::to_string(jcr->JobId.get()));
    }
    return all;
}

// From now on the new job is a backup. The file set is the one that its files come from: if it has changed since, the next
// job must be a Full.
bool store_successor(DirJcr* jcr, const Sources& sources) {
    JOB_DBR& jr = jcr->jr;
    const JOB_DBR& last = jcr->previous_jr;
    jr.JobStatus = last.JobStatus;
    jr.JobLevel = sources.level;
    jr.AgentType = last.AgentType;
    jr.FileSetId = last.FileSetId;
    jr.JobFiles = jcr->SDJobFiles;
    jr.JobBytes = jcr->SDJobBytes;
    jr.JobErrors = jcr->JobErrors;
    jr.VolSessionId = jcr->VolSessionId;
    jr.VolSessionTime = jcr->VolSessionTime;
    jr.BackupLocation = jcr->BackupLocation;
    if (db_update_successor_end_record(jcr, jcr->db, &jr, &last, JT_BACKUP, removal_of_names(jcr, sources.data_only))) {
        return true;
    }
    Jmsg(jcr, M_FATAL, 0, "Error updating job record. %s", db_strerror(jcr->db));
    return false;
}

void send_report(DirJcr* jcr) {
    CLIENT_DBR client;
    bstrncpy(client.Name, jcr->client->hdr.name);
    if (!db_get_client_record(jcr, jcr->db, &client)) {
        Jmsg(jcr, M_WARNING, 0, "Error getting Client record for Job report: ERR=%s", db_strerror(jcr->db));
    }
    MEDIA_DBR volume;
    read_written_volumes(jcr, &volume);
    const JOB_DBR& jr = jcr->jr;
    ReportEnd end = report_end("Backup", jcr->getJobStatus());
    ReportKeepsCounts counts(jcr);
    if (jcr->is_JobStatus(JS_TERMINATED) && (counts.errors() != 0 || jcr->SDErrors != 0)) {
        end = report_end("Backup", JS_WARNINGS);
    }
    auto name = [](const auto* resource) { return resource ? resource->hdr.name : "*None*"; };
    auto text = [](const char* source) { return source ? source : ""; };
    const utime_t seconds = run_seconds(jcr);
    char elapsed[100];
    edit_utime(seconds, elapsed, sizeof(elapsed));
    const double rate = seconds > 0 ? static_cast<double>(jr.JobBytes) / (1000.0 * static_cast<double>(seconds)) : 0;

    Jmsg(jcr, end.type, 0,
         "%s %s %s (%s):\n"
         "  Build OS:               %s %s\n"
         "  JobId:                  %u\n"
         "  Job:                    %s\n"
         "  Backup Level:           Virtual Full\n"
         "  Client:                 \"%s\" %s\n"
         "  FileSet:                \"%s\" %s\n"
         "  Pool:                   \"%s\" (From %s)\n"
         "  Catalog:                \"%s\" (From %s)\n"
         "  Storage:                \"%s\" (From %s)\n",
         "Dozuze", my_name, DOZUZE_VERSION, DOZUZE_RELEASE_DATE, DOZUZE_BUILD_NUMBER, DOZUZE_BUILD_DATE, jr.JobId,
         jr.Job, jcr->client->hdr.name, client.Uname, jcr->fileset->hdr.name, jcr->FSCreateTime, name(jcr->pool),
         text(jcr->pool_source), name(jcr->catalog), text(jcr->catalog_source), name(jcr->wstore),
         text(jcr->wstore_source));
    Jmsg(jcr, end.type, 0,
         "  Scheduled time:         %s\n"
         "  Start time:             %s\n"
         "  End time:               %s\n"
         "  Elapsed time:           %s\n"
         "  Priority:               %d\n"
         "  SD Files Written:       %s\n"
         "  SD Bytes Written:       %s\n"
         "  Rate:                   %.1f KB/s\n",
         time_text(jr.SchedTime).c_str(), time_text(jr.StartTime).c_str(), time_text(jr.EndTime).c_str(), elapsed,
         jcr->JobPriority, commas(jr.JobFiles).text, with_commas_and_unit(jr.JobBytes).c_str(), rate);
    Jmsg(jcr, end.type, 0,
         "  Volume name(s):         %s\n"
         "  Volume Session Id:      %u\n"
         "  Volume Session Time:    %u\n"
         "  Last Volume Bytes:      %s\n"
         "  SD Errors:              %u\n"
         "  SD termination status:  %s\n"
         "  Termination:            %s\n\n",
         jcr->VolumeName, jcr->VolSessionId, jcr->VolSessionTime, with_commas_and_unit(volume.VolBytes).c_str(),
         jcr->SDErrors.get(), status_text(jcr->SDJobStatus).c_str(), end.text.c_str());
}

// `sources`: null for a job that has failed.
void end_job(DirJcr* jcr, int TermCode, const Sources* sources) {
    await_catalog(jcr);
    dequeue_messages(jcr);
    jcr->JobFiles = jcr->SDJobFiles.get();
    jcr->JobBytes = jcr->SDJobBytes.get();
    jcr->setJobStatus(TermCode);
    const bool is_stored = sources && jcr->is_JobStatus(JS_TERMINATED) && store_successor(jcr, *sources);
    jcr->end_time = time(nullptr);
    if (!is_stored) update_job_end(jcr, JS_ERROR_TERMINATED);
    hold_earlier_jobs(jcr, "");
    jcr->setJobLevel(sources ? sources->level : int{L_FULL});
    if (!db_get_job_record(jcr, jcr->db, &jcr->jr)) {
        Jmsg(jcr, M_WARNING, 0, "Error getting Job record for Job report: ERR=%s", db_strerror(jcr->db));
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    }
    update_bootstrap_file(jcr);
    keep_good_end(jcr);
    if (jcr->is_job_canceled()) end_storage_connection(jcr);
    send_report(jcr);
}

} // namespace

bool do_vbackup(DirJcr* jcr) {
    Jmsg(jcr, M_INFO, 0, "Start Virtual Backup JobId %u, Job=%s\n", jcr->JobId.get(), jcr->Job);
    if (!jcr->accurate) {
        Jmsg(jcr, M_WARNING, 0, "This Job is not an Accurate backup so is not equivalent to a Full backup.\n");
    }
    Sources sources;
    if (!choose_jobs(jcr, sources) || !prepare_reading(jcr, sources) || !write_new_job(jcr)) return false;
    end_job(jcr, JS_TERMINATED, &sources);
    return true;
}

void vbackup_cleanup(DirJcr* jcr, int TermCode) {
    end_job(jcr, TermCode, nullptr);
}
