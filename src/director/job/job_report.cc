// Writes the lines that the reports of all kinds of jobs share.
#include "director/job/job_report.h"

#include <algorithm>
#include <cstring>

#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/core/version.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

// Turns a job's counts, times and end status into the wording of its closing report, and fetches
// the volume names for it. The rate builds on the run time, and the read of the last volume's
// record on the list of names, which is left in the job record's VolumeName. Both reads need the
// job's catalog handle.
std::string with_commas_and_unit(uint64 bytes) {
    char text[EDIT_BUFFER_SIZE];
    return std::string(commas(bytes).text) + " (" + edit_uint64_with_suffix(bytes, text) + "B)";
}

std::string time_text(utime_t time) {
    char text[MAX_TIME_LENGTH];
    return bstrftimes(text, sizeof(text), time);
}

std::string status_text(int status) {
    char text[100];
    return jobstatus_to_ascii(status, text, sizeof(text));
}

// A clock set back during the job could make the difference negative; that counts as 0.
utime_t run_seconds(const DirJcr* jcr) {
    return std::max<utime_t>(jcr->end_time - jcr->start_time, 0);
}

// 5,000,000 bytes in 10 seconds give 500; the check avoids a division by zero.
double kilobytes_per_second(const DirJcr* jcr) {
    utime_t seconds = run_seconds(jcr);
    return seconds > 0 ? static_cast<double>(jcr->jr.JobBytes) / (1000.0 * static_cast<double>(seconds)) : 0;
}

ReportEnd report_end(const char* what, int status) {
    std::string text(what);
    switch (status) {
    case JS_TERMINATED: return {M_INFO, text + " OK"};
    case JS_WARNINGS: return {M_INFO, text + " OK -- with warnings"};
    case JS_CANCELED: return {M_INFO, text + " Canceled"};
    case JS_ERROR_TERMINATED:
    case JS_FATAL_ERROR: return {M_ERROR, "*** " + text + " Error ***"};
    // Any other status shows its own character, and `what` is dropped.
    default: return {M_INFO, std::string("Inappropriate term code: ") + static_cast<char>(status) + "\n"};
    }
}

void report_head(DirJcr* jcr, int type) {
    Jmsg(jcr, type, 0, "  %s %s %s %s (%s):\n", "Dozuze", my_name, DOZUZE_VERSION, DOZUZE_BUILD_NUMBER,
         DOZUZE_BUILD_DATE);
}

void read_volume_names(DirJcr* jcr) {
    if (db_get_job_volume_names(jcr, jcr->db, jcr->jr.JobId, &jcr->VolumeName) > 0) return;
    // Having no names is an error only for a job that ended well and wrote bytes to volumes.
    if (jcr->is_JobStatus(JS_TERMINATED) && jcr->jr.JobBytes > 0 && !is_bucket(jcr->BackupLocation)) {
        Jmsg(jcr, M_ERROR, 0, "%s", db_strerror(jcr->db));
    }
    // Clears any earlier name, so that empty means no volumes.
    pm_strcpy(jcr->VolumeName, "");
}

void read_written_volumes(DirJcr* jcr, MEDIA_DBR* last) {
    read_volume_names(jcr);
    // `last` then stays as the caller passed it.
    if (!*jcr->VolumeName) return;
    // "A|B|C" gives "C"; a single name has no bar and is taken whole.
    const char* bar = strrchr(jcr->VolumeName, '|');
    bstrncpy(last->VolumeName, bar ? bar + 1 : jcr->VolumeName);
    if (db_get_media_record(jcr, jcr->db, last)) return;
    Jmsg(jcr, M_WARNING, 0, "Error getting Media record for Volume \"%s\": ERR=%s", last->VolumeName,
         db_strerror(jcr->db));
}
