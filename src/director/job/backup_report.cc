// How a backup ends: its row in the catalog, its bootstrap file, and the report to the administrator.
#include "director/job/bootstrap.h"
#include "director/job/daemon_links.h"
#include "director/job/job_report.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

// The rows that the report shows. A job whose own row or volume can't be read again isn't a good one.
void read_records(DirJcr* jcr, MEDIA_DBR* volume) {
    // The row is read into jcr->jr, from which send_report takes times, files and bytes, and
    // backup_cleanup the number of missing files.
    if (!db_get_job_record(jcr, jcr->db, &jcr->jr)) {
        Jmsg(jcr, M_WARNING, 0, "Error getting Job record for Job report: ERR=%s", db_strerror(jcr->db));
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    }
    CLIENT_DBR client;
    bstrncpy(client.Name, jcr->client->hdr.name);
    // A client without a row costs only a warning: nothing below uses the record, so the job's
    // status stays as it is.
    if (!db_get_client_record(jcr, jcr->db, &client)) {
        Jmsg(jcr, M_WARNING, 0, "Error getting Client record for Job report: ERR=%s", db_strerror(jcr->db));
    }
    // The name is the key of the lookup. The record found goes back to the caller, and the report
    // shows its VolBytes.
    bstrncpy(volume->VolumeName, jcr->VolumeName);
    if (!db_get_media_record(jcr, jcr->db, volume)) {
        Jmsg(jcr, M_WARNING, 0, "Error getting Media record for Volume \"%s\": ERR=%s", volume->VolumeName,
             db_strerror(jcr->db));
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    }
}

// The share saved and the ratio, both from bytes read against bytes written: 1000 read and 250
// written give 100 - 25 = 75, shown as "75.0% 4.0:1".
std::string compression_text(const DirJcr* jcr) {
    double read = static_cast<double>(jcr->ReadBytes);
    double written = static_cast<double>(jcr->JobBytes);
    // Nothing read counts as 0 percent, which avoids a division by zero. Data that grew gives a
    // negative percentage and so ends as "None", like savings below half a percent.
    double percent = read > 0 ? 100 - written / read * 100 : 0;
    if (percent < 0.5) return "None";
    char text[60];
    // With nothing written the ratio would divide by zero, so it is given as 1.0: "100.0% 1.0:1".
    bsnprintf(text, sizeof(text), "%.1f%% %.1f:1", percent, written > 0 ? read / written : 1.0);
    return text;
}

const char* yes_no(bool value) {
    return value ? "yes" : "no";
}

void send_report(DirJcr* jcr, const MEDIA_DBR& volume) {
    read_volume_names(jcr);
    const JOB_DBR& jr = jcr->jr;
    ReportEnd end = report_end("Backup", jcr->getJobStatus());
    ReportKeepsCounts counts(jcr);
    // A job that ended well but met errors is reported as one with warnings. This replaces only
    // `end`, with its message type and closing text; the job's status isn't set here.
    if (jcr->is_JobStatus(JS_TERMINATED) && (counts.errors() != 0 || jcr->SDErrors != 0)) {
        end = report_end("Backup", JS_WARNINGS);
    }
    char elapsed[100];
    edit_utime(run_seconds(jcr), elapsed, sizeof(elapsed));

    report_head(jcr, end.type);
    Jmsg(jcr, end.type, 0, "  Backup Level: %s%s\n", level_to_str(jcr->getJobLevel()), jcr->since);
    Jmsg(jcr, end.type, 0, "  Client: \"%s\" \n", jcr->client->hdr.name);
    Jmsg(jcr, end.type, 0, "  Pool: \"%s\"\n", jcr->pool->hdr.name);
    Jmsg(jcr, end.type, 0, "  Storage Unit: \"%s\"\n", jcr->wstore ? jcr->wstore->hdr.name : "");
    Jmsg(jcr, end.type, 0, "  Scheduled time: %s\n", time_text(jr.SchedTime).c_str());
    Jmsg(jcr, end.type, 0, "  Start time: %s\n", time_text(jr.StartTime).c_str());
    Jmsg(jcr, end.type, 0, "  End time: %s\n", time_text(jr.EndTime).c_str());
    Jmsg(jcr, end.type, 0, "  Elapsed time: %s\n", elapsed);
    Jmsg(jcr, end.type, 0, "  Priority: %d\n", jcr->JobPriority);
    Jmsg(jcr, end.type, 0, "  Client Server Files Written: %s\n", commas(jr.JobFiles).text);
    Jmsg(jcr, end.type, 0, "  Device Server Files Written: %s\n", commas(jcr->SDJobFiles).text);
    Jmsg(jcr, end.type, 0, "  Client Server Bytes Written: %s\n", with_commas_and_unit(jr.JobBytes).c_str());
    Jmsg(jcr, end.type, 0, "  Device Server Bytes Written: %s\n", with_commas_and_unit(jcr->SDJobBytes).c_str());
    Jmsg(jcr, end.type, 0, "  Rate: %.1f KB/s\n", kilobytes_per_second(jcr));
    Jmsg(jcr, end.type, 0, "  Software Compression: %s\n", compression_text(jcr).c_str());
    Jmsg(jcr, end.type, 0, "  VSS: %s\n", yes_no(jcr->VSS));
    Jmsg(jcr, end.type, 0, "  Encryption: %s\n", yes_no(jcr->Encrypt));
    Jmsg(jcr, end.type, 0, "  Accurate: %s\n", yes_no(jcr->accurate));
    Jmsg(jcr, end.type, 0, "  Volume name(s): %s\n", jcr->VolumeName);
    Jmsg(jcr, end.type, 0, "  Volume Session Id: %d\n", jcr->VolSessionId);
    Jmsg(jcr, end.type, 0, "  Volume Session Time: %d\n", jcr->VolSessionTime);
    Jmsg(jcr, end.type, 0, "  Last Volume Bytes: %s\n", with_commas_and_unit(volume.VolBytes).c_str());
    Jmsg(jcr, end.type, 0, "  Non-fatal Client Server errors: %d\n", counts.errors());
    Jmsg(jcr, end.type, 0, "  Device Server Errors: %d\n", jcr->SDErrors.get());
    Jmsg(jcr, end.type, 0, "  Client Server termination status: %s\n", status_text(jcr->FDJobStatus).c_str());
    Jmsg(jcr, end.type, 0, "  Device Server termination status: %s\n", status_text(jcr->SDJobStatus).c_str());
    Jmsg(jcr, end.type, 0, "  Master Server termination status: %s\n", end.text.c_str());
}

} // namespace

// The order matters: the rows are read first, then the status is set, the end stored and the
// bootstrap file updated. The report goes last, so that it shows the status that these steps have
// left.
void backup_cleanup(DirJcr* jcr, int TermCode) {
    // A Virtual Full has an ending of its own and leaves before anything is read or stored here.
    if (jcr->getJobLevel() == L_VIRTUAL_FULL) return vbackup_cleanup(jcr, TermCode);
    await_catalog(jcr);
    MEDIA_DBR volume;
    read_records(jcr, &volume);
    jcr->setJobStatus(TermCode);
    // Asked only while the job still counts as JS_TERMINATED after TermCode was set; one that
    // ended otherwise gets no such notice.
    if (jcr->is_JobStatus(JS_TERMINATED) && (jcr->jr.JobMissingFiles > 0 || lacks_oracle_full(jcr))) {
        Jmsg(jcr, M_WARNING, 0,
             "Backups that this one builds on have been removed since it was set up: the next one will be a Full.\n");
    }
    // From here on TermCode can differ from the job's status: a job in JS_TERMINATED with no
    // errors and 2 warnings is handed to update_job_end as JS_WARNINGS.
    if (jcr->is_JobStatus(JS_TERMINATED) && (jcr->JobErrors != 0 || jcr->SDErrors != 0 || jcr->JobWarnings != 0)) {
        TermCode = JS_WARNINGS;
    }
    update_job_end(jcr, TermCode);
    // Has to come before send_report: a failure here changes the job's status, which the report
    // reads.
    update_bootstrap_file(jcr);
    hear_client_out(jcr);
    keep_good_end(jcr);
    confirm_backup(jcr);
    if (jcr->is_job_canceled()) end_storage_connection(jcr);
    send_report(jcr, volume);
}
