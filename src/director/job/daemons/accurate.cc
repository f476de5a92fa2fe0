// The list of the files that a backup builds on. With it the client finds files that are new, changed or gone whatever
// their times say, and those that a base job has already.
#include <cstdio>
#include <cstring>
#include <mutex>
#include <shared_mutex>
#include <string>

#include "cats/client_state.h"
#include "cats/helpers.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// --- What is compared -----------------------------------------------------------------------------------------------

enum class Digests { needed, not_asked_for, no_options_for_base_jobs };

// Option letters hold sections "C...:", "J...:" and "V...:", each with what is compared in accurate backups, against
// base jobs and by verify jobs.
Digests digests_of(const DirJcr* jcr) {
    bool base_options = false;
    const FILESET* fileset = jcr->fileset; // the client has been sent its options
    for (int i = 0; i < fileset->num_includes; i++) {
        const INCEXE* block = fileset->include_items[i];
        for (int j = 0; j < block->num_opts; j++) {
            bool applies = false;
            for (const char* letter = block->opts_list[j]->opts; *letter; letter++) {
                switch (*letter) {
                case 'C': applies = jcr->getJobLevel() != L_FULL; break;
                case 'J':
                    applies = jcr->HasBase;
                    base_options = true;
                    break;
                case 'V': applies = jcr->is_JobType(JT_VERIFY); break;
                case ':': applies = false; break;
                case '1':
                case '5':
                    if (applies) return Digests::needed;
                    break;
                }
            }
        }
    }
    return base_options ? Digests::not_asked_for : Digests::no_options_for_base_jobs;
}

// --- The jobs it builds on ------------------------------------------------------------------------------------------

bool choose_base_jobs(DirJcr* jcr, db_list_ctx* jobs) {
    jobs->reset();
    for (const JOB* base : items_of<JOB>(jcr->job->base)) {
        JOB_DBR row;
        bstrncpy(row.Name, base->hdr.name);
        row.StartTime = jcr->jr.StartTime;
        JobId_t found = 0;
        if (!db_get_base_jobid(jcr, jcr->db, &row, &found)) {
            Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
            return false;
        }
        char id[EDIT_BUFFER_SIZE];
        if (found != 0) jobs->add(edit_uint64(found, id));
    }
    return true;
}

// They are held until the job ends, which then refers to their files.
bool find_base_jobs(DirJcr* jcr, db_list_ctx* jobs) {
    if (!jcr->job->base) return true;
    const auto choose = [&](std::string& chosen) {
        const bool ok = choose_base_jobs(jcr, jobs);
        chosen = jobs->list;
        return ok;
    };
    if (!choose_and_hold(jcr, choose)) return false;
    if (jobs->count == 0) return true;
    jcr->HasBase = true;
    Jmsg(jcr, M_INFO, 0, "Using BaseJobId(s): %s\n", jobs->list);
    return true;
}

bool find_earlier_jobs(DirJcr* jcr, db_list_ctx* jobs, std::string* passed) {
    Foundation foundation;
    if (db_get_foundation(jcr, jcr->db, jcr->jr, &foundation) && !foundation.jobs.empty()) {
        for (JobId_t job : foundation.jobs) jobs->add(std::to_string(job).c_str());
        *passed = list_of(foundation.passed);
        return true;
    }
    Jmsg(jcr, M_FATAL, 0, "Cannot find previous jobids.\n");
    return false;
}

// --- The list -------------------------------------------------------------------------------------------------------

enum Column { PATH, NAME, FILE_INDEX, JOB_ID, ATTRIBUTES, DELTA_SEQ, DIGEST, ALL_COLUMNS };

// One file: "path/name", attributes, digest and delta sequence, with a NUL between them. The first without a digest:
// "path/name" NUL attributes NUL NUL delta sequence.
//
// Some come as names alone, without attributes, behind the others. Those of a Differential end with "1": the client saves
// them even if they are again as the Full has them. A virtual full of the time between may take that one's place, and
// lacks what was moved away then.
int send_file(void* context, int num_fields, char** row) {
    auto* jcr = static_cast<DirJcr*>(context);
    if (jcr->is_job_canceled()) return 1;
    if (row[FILE_INDEX][0] == '0') return 0; // deleted since
    bool has_digest = jcr->accurate_checksum && num_fields == ALL_COLUMNS && row[DIGEST] && strlen(row[DIGEST]) >= 2;

    BSOCK* fd = jcr->file_bsock;
    size_t length = 0;
    auto add = [&](const char* text, bool ends) {
        size_t size = strlen(text);
        fd->msg = check_pool_memory_size(fd->msg, static_cast<int32_t>(length + size + 1));
        memcpy(fd->msg + length, text, size + 1);
        length += size + ends;
    };
    add(row[PATH], false);
    add(row[NAME], true);
    add(row[ATTRIBUTES], true);
    add(has_digest ? row[DIGEST] : "", true);
    const bool is_name_alone = *row[ATTRIBUTES] == 0;
    add(is_name_alone && jcr->getJobLevel() == L_DIFFERENTIAL ? "1" : row[DELTA_SEQ], false);
    fd->msglen = static_cast<int32_t>(length);
    return fd->send() ? 0 : 1;
}

bool fail(DirJcr* jcr, B_DB* db) {
    Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(db));
    return false;
}

// The base jobs' files stand in temporary tables of the handle that all jobs may share. The client may read as slowly
// as it likes, so the list lies in a file meanwhile.
bool send_base_files(DirJcr* jcr, const char* jobs) {
    BSOCK* fd = jcr->file_bsock;
    fd->m_spool_fd = tmpfile();
    if (!fd->m_spool_fd) {
        berrno error;
        Jmsg(jcr, M_FATAL, 0, "Could not create a temporary file: ERR=%s\n", error.bstrerror());
        return false;
    }
    fd->set_spooling();
    bool listed = db_create_base_file_list(jcr, jcr->db, jobs) &&
                  db_get_base_file_list(jcr, jcr->db, jcr->accurate_checksum, send_file, jcr);
    fd->clear_spooling();
    bool sent = listed && fd->despool([](ssize_t) {}, 0);
    fclose(fd->m_spool_fd);
    fd->m_spool_fd = nullptr;
    return listed ? sent : fail(jcr, jcr->db);
}

// `passed`: jobs whose files are only named, so that the client notices which of them are gone, or came back.
bool send_files(DirJcr* jcr, const char* jobs, const std::string& passed) {
    BSOCK* fd = jcr->file_bsock;
    fd->start_gathering();
    bool listed = db_get_file_list(jcr, jcr->db_batch, jobs, jcr->accurate_checksum, false, send_file, jcr) &&
                  (passed.empty() || db_get_file_names(jcr->db_batch, passed.c_str(), send_file, jcr));
    bool sent = fd->stop_gathering();
    return listed ? sent : fail(jcr, jcr->db_batch);
}

} // namespace

std::shared_timed_mutex clients_lists;

bool send_accurate_current_files(DirJcr* jcr) {
    const int level = jcr->getJobLevel();
    // An Oracle server's backup finds out by itself what has changed, and a Base builds on nothing.
    const bool compares = level == L_FULL || level == L_DIFFERENTIAL || level == L_INCREMENTAL;
    if (jcr->is_job_canceled() || !compares || (!jcr->accurate && !jcr->rerunning)) return true;
    jcr->HasBase = false; // the record may have served an earlier try
    db_list_ctx jobs;
    std::string passed;
    std::shared_lock reading(clients_lists);
    if (level == L_FULL) {
        if (!find_base_jobs(jcr, &jobs)) return false;
        if (jobs.count == 0 && !jcr->rerunning) return true;
    } else if (!find_earlier_jobs(jcr, &jobs, &passed)) {
        return false;
    }
    char own[EDIT_BUFFER_SIZE];
    if (jcr->rerunning) jobs.add(edit_uint64(jcr->JobId, own));

    Digests digests = digests_of(jcr);
    jcr->accurate_checksum =
        digests == Digests::needed || (digests == Digests::no_options_for_base_jobs && jcr->HasBase);
    Jmsg(jcr, M_INFO, 0, "Sending Accurate information to the FD.\n");
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, "SELECT sum(JobFiles) FROM Job WHERE JobId IN (%s)", jobs.list);
    db_int64_ctx files;
    if (!db_sql_query(jcr->db, query.c_str(), db_int64_handler, &files)) return fail(jcr, jcr->db);
    char count[EDIT_BUFFER_SIZE];
    jcr->file_bsock->fsend("accurate files=%s\n", edit_int64(files.value, count));
    if (!db_open_batch_connexion(jcr, jcr->db)) {
        Jmsg(jcr, M_FATAL, 0, "Can't get batch sql connexion");
        return false;
    }
    if (jcr->HasBase) jcr->nb_base_files = static_cast<uint64>(files.value);
    if (!(jcr->HasBase ? send_base_files(jcr, jobs.list) : send_files(jcr, jobs.list, passed))) return false;
    return jcr->file_bsock->signal(BNET_EOD);
}
