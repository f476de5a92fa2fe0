// Admin jobs: no daemon takes part. They exist for their scripts, their pruning and their report.
#include "director/job/jobs.h"
#include "lib/core/times.h"
#include "lib/core/version.h"
#include "lib/messages/report.h"

// No storage is read, so the job gives up its read storage. A false result from the check for
// duplicates means that the job must not run.
bool do_admin_init(DirJcr* jcr) {
    free_rstorage(jcr);
    return allow_duplicate_job(jcr);
}

bool do_admin(DirJcr* jcr) {
    // admin_cleanup reads the catalog row through jr, so the id has to be there first.
    jcr->jr.JobId = jcr->JobId;
    Jmsg(jcr, M_INFO, 0, "Start Admin JobId %d, Job=%s\n", jcr->JobId.get(), jcr->Job);
    jcr->setJobStatus(JS_RUNNING);
    admin_cleanup(jcr, JS_TERMINATED);
    return true;
}

// Closes the job in the catalog first and then reads its row back, so that the report shows the
// times as stored.
void admin_cleanup(DirJcr* jcr, int TermCode) {
    update_job_end(jcr, TermCode);
    if (!db_get_job_record(jcr, jcr->db, &jcr->jr)) {
        Jmsg(jcr, M_WARNING, 0, "Error getting Job record for Job report: ERR=%s", db_strerror(jcr->db));
        // Set before the switch below, so a job whose row can't be read is reported as an error
        // even if it ended well.
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    }

    char unknown[50];
    const char* termination = unknown;
    int type = M_INFO;
    // Judges by the job's own status and not by TermCode, because the status may have changed
    // since the call.
    switch (jcr->getJobStatus()) {
    case JS_TERMINATED: termination = "Admin OK"; break;
    case JS_CANCELED: termination = "Admin Canceled"; break;
    case JS_FATAL_ERROR:
    case JS_ERROR_TERMINATED:
        termination = "*** Admin Error ***";
        type = M_ERROR;
        break;
    // termination already points to this buffer, so filling it is enough.
    default: bsnprintf(unknown, sizeof(unknown), "Inappropriate term code: %c\n", jcr->getJobStatus());
    }
    char scheduled[MAX_TIME_LENGTH], started[MAX_TIME_LENGTH], ended[MAX_TIME_LENGTH];
    bstrftimes(scheduled, sizeof(scheduled), jcr->jr.SchedTime);
    bstrftimes(started, sizeof(started), jcr->jr.StartTime);
    bstrftimes(ended, sizeof(ended), jcr->jr.EndTime);
    Jmsg(jcr, type, 0,
         "Dozuze " DOZUZE_VERSION " (" DOZUZE_RELEASE_DATE "): %s\n"
         "  JobId:                  %d\n"
         "  Job:                    %s\n"
         "  Scheduled time:         %s\n"
         "  Start time:             %s\n"
         "  End time:               %s\n"
         "  Termination:            %s\n\n",
         ended, jcr->jr.JobId, jcr->jr.Job, scheduled, started, ended, termination);
}
