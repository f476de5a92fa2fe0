// The estimate command: what a backup would save now, as the client counts or lists it.
#include "config/res.h"
#include "director/console/commands.h"
#include "director/console/daemon_talk.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"

#include <ctime>
#include <strings.h>

namespace {

struct Estimate {
    JOB* job = nullptr;
    CLIENT* client = nullptr;
    FILESET* fileset = nullptr;
    bool listing = false;
    int accurate = -1; // as the Job
};

bool is_allowed(UAContext* ua, int acl, const char* kind, const char* name) {
    if (acl_access_ok(ua, acl, name)) return true;
    ua->error_msg("No authorization for %s \"%s\"\n", kind, name);
    return false;
}

// The resource that an argument names. Null: the console was told what is wrong.
template<class T>
T* take_resource(UAContext* ua, int i, int type, int acl, const char* missing, const char* kind) {
    const char* name = ua->argv[i];
    if (!name) {
        ua->error_msg("%s", missing);
        return nullptr;
    }
    auto* resource = reinterpret_cast<T*>(GetResWithName(type, name));
    if (!resource) {
        ua->error_msg("%s \"%s\" not found.\n", kind, name);
        return nullptr;
    }
    return is_allowed(ua, acl, type == R_FILESET ? "FileSet" : kind, name) ? resource : nullptr;
}

// False ends the command.
bool read_argument(UAContext* ua, int i, Estimate* estimate) {
    auto is = [keyword = ua->argk[i]](const char* name) { return strcasecmp(keyword, name) == 0; };
    const char* value = ua->argv[i];
    if (is("client") || is("fd")) {
        estimate->client = take_resource<CLIENT>(ua, i, R_CLIENT, CLIENT_ACL, "Client name missing.\n", "Client");
        return estimate->client != nullptr;
    }
    if (is("job")) {
        estimate->job = take_resource<JOB>(ua, i, R_JOB, JOB_ACL, "Job name missing.\n", "Job");
        return estimate->job != nullptr;
    }
    if (is("fileset")) {
        estimate->fileset = take_resource<FILESET>(ua, i, R_FILESET, FILESET_ACL, "Fileset name missing.\n", "Fileset");
        return estimate->fileset != nullptr;
    }
    if (is("listing")) estimate->listing = true;
    if (is("level")) {
        if (!value) {
            ua->error_msg("Level value missing.\n");
            return false;
        }
        if (!get_level_from_name(ua->jcr, value)) ua->error_msg("Level \"%s\" not valid.\n", value);
    }
    if (is("accurate")) {
        if (!value) {
            ua->error_msg("Accurate value missing.\n");
            return false;
        }
        if (!is_yesno(value, &estimate->accurate)) {
            ua->error_msg("Invalid value for accurate. It must be yes or no.\n");
            estimate->accurate = -1;
        }
    }
    return true;
}

bool choose_job(UAContext* ua, Estimate* estimate) {
    if (estimate->job) return true;
    if (!estimate->client || !estimate->fileset) {
        estimate->job = select_job_resource(ua);
        return estimate->job != nullptr;
    }
    estimate->job = reinterpret_cast<JOB*>(GetResWithName(R_JOB, ua->argk[1]));
    if (!estimate->job) {
        ua->error_msg("No job specified.\n");
        return false;
    }
    return is_allowed(ua, JOB_ACL, "Job", estimate->job->hdr.name);
}

// Those of the Job may be others' as well: the listing shows what lies on the client.
bool complete(UAContext* ua, Estimate* estimate) {
    if (!estimate->client) estimate->client = estimate->job->client;
    if (!estimate->fileset) estimate->fileset = estimate->job->fileset;
    return is_allowed(ua, CLIENT_ACL, "Client", estimate->client->hdr.name) &&
           is_allowed(ua, FILESET_ACL, "FileSet", estimate->fileset->hdr.name);
}

// The session goes on with the Job's catalog.
bool open_catalog(UAContext* ua, const Estimate& estimate) {
    CAT* catalog =
        estimate.job->pool && estimate.job->pool->catalog ? estimate.job->pool->catalog : estimate.client->catalog;
    if (!is_allowed(ua, CATALOG_ACL, "Catalog", catalog->hdr.name)) return false;
    close_db(ua);
    ua->catalog = catalog;
    return open_db(ua);
}

// Fills the control record as if it were the job.
bool prepare_record(DirJcr* jcr, const Estimate& estimate) {
    jcr->client = estimate.client;
    jcr->fileset = estimate.fileset;
    jcr->job = estimate.job;
    jcr->setJobType(JT_BACKUP);
    jcr->start_time = time(nullptr);
    jcr->accurate = estimate.accurate < 0 ? estimate.job->accurate : estimate.accurate != 0;
    init_jcr_job_record(jcr);
    if (!get_or_create_client_record(jcr) || !get_or_create_fileset_record(jcr)) return false;
    get_level_since_time(jcr, jcr->since, sizeof(jcr->since));
    return true;
}

void ask_client(UAContext* ua, const Estimate& estimate) {
    DirJcr* jcr = ua->jcr;
    BSOCK* fd = call_client(ua, estimate.client, true);
    if (!fd) {
        ua->error_msg("Failed to connect to Client.\n");
        return;
    }
    if (!send_level_command(jcr)) return;
    if (!send_include_list(jcr)) {
        ua->error_msg("Error sending include list.\n");
        return;
    }
    if (!send_exclude_list(jcr)) {
        ua->error_msg("Error sending exclude list.\n");
        return;
    }
    if (jcr->accurate && !send_accurate_current_files(jcr)) return;
    fd->fsend("estimate listing=%d\n", estimate.listing);
    relay_answers(ua, fd);
}

} // namespace

int estimate_cmd(UAContext* ua, const char*) {
    DirJcr* jcr = ua->jcr;
    Estimate estimate;
    jcr->setJobLevel(L_FULL);
    for (int i = 1; i < ua->argc; i++) {
        if (!read_argument(ua, i, &estimate)) return 1;
    }
    if (!choose_job(ua, &estimate) || !complete(ua, &estimate) || !open_catalog(ua, estimate)) return 1;
    if (prepare_record(jcr, estimate)) ask_client(ua, estimate);
    hang_up(ua, jcr->file_bsock);
    jcr->setJobType(JT_CONSOLE); // the record goes on as the console's
    return 1;
}
