// The bootstrap file that a successful backup leaves behind: with it the job can be restored when the catalog is lost.
#include <cerrno>
#include <cstdio>
#include <ctime>
#include <string>
#include <utility>

#include "director/job/job_report.h"
#include "director/job/jobs.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/process/child.h"

namespace {

// A file, or a program that reads the lines.
class BootstrapOutput {
public:
    BootstrapOutput(const char* name, bool append) {
        if (*name == '|') {
            program_ = open_bpipe(name + 1, 0, "w");
            file_ = program_ ? program_->wfd : nullptr;
        } else {
            file_ = fopen(name, append ? "a+b" : "w+b");
        }
    }
    ~BootstrapOutput() { close(); }
    BootstrapOutput(const BootstrapOutput&) = delete;
    BootstrapOutput& operator=(const BootstrapOutput&) = delete;
    FILE* file() const { return file_; }

    // 0, or why not everything has arrived: an error number, or the status of the program.
    int close() {
        FILE* file = std::exchange(file_, nullptr);
        if (!file) return 0;
        int error = fflush(file) != 0 || ferror(file) ? (errno ? errno : EIO) : 0;
        if (program_) {
            int status = close_bpipe(program_);
            return status != 0 ? status : error;
        }
        return fclose(file) != 0 && error == 0 ? errno : error;
    }

private:
    FILE* file_ = nullptr;
    BPIPE* program_ = nullptr;
};

void write_stretch(FILE* file, const DirJcr* jcr, const VOL_PARAMS& part) {
    fprintf(file, "Volume=\"%s\"\nMediaType=\"%s\"\n", part.VolumeName, part.MediaType);
    if (part.Slot > 0) fprintf(file, "Slot=%d\n", part.Slot);
    fprintf(file, "VolSessionId=%u\nVolSessionTime=%u\nVolAddr=%llu-%llu\nFileIndex=%u-%u\n", jcr->VolSessionId,
            jcr->VolSessionTime, part.StartAddr, part.EndAddr, part.FirstIndex, part.LastIndex);
}

void write_lines(DirJcr* jcr, FILE* file) {
    VOL_PARAMS* parts = nullptr;
    int count = db_get_job_volume_parameters(jcr, jcr->db, jcr->JobId, &parts);
    if (count == 0) {
        Jmsg(jcr, M_ERROR, 0, N_("Could not get Job Volume Parameters to update Bootstrap file. ERR=%s\n"),
             db_strerror(jcr->db));
        if (jcr->SDJobFiles != 0) jcr->setJobStatus(JS_ERROR_TERMINATED);
    }
    fprintf(file, "# %s - %s - %s%s\n", time_text(time(nullptr)).c_str(), jcr->jr.Job, level_to_str(jcr->getJobLevel()),
            jcr->since);
    for (int i = 0; i < count; i++) write_stretch(file, jcr, parts[i]);
    if (parts) bfree(parts);
}

} // namespace

void update_bootstrap_file(DirJcr* jcr) {
    if (!jcr->is_JobStatus(JS_TERMINATED) || jcr->jr.JobBytes == 0 || !jcr->job->writebootstrap) return;
    if (is_bucket(jcr->BackupLocation)) {
        Jmsg(jcr, M_INFO, 0,
             "The WriteBootstrap file leaves this job out: it names Volumes, not objects of a bucket.\n");
        return;
    }
    POOLMEM* buffer =
        edit_job_codes(jcr, get_pool_memory(PM_FNAME), jcr->job->writebootstrap, "", job_code_callback_director);
    std::string name = buffer;
    free_pool_memory(buffer);

    auto fail = [&](const char* reason) {
        Jmsg(jcr, M_ERROR, 0, N_("Could not open WriteBootstrap file:\n%s: ERR=%s\n"), name.c_str(), reason);
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    };
    berrno error;
    // A migrated job is mostly not the newest one, so it replaces nothing.
    BootstrapOutput output(name.c_str(), jcr->getJobLevel() != L_FULL || jcr->is_wjcr);
    if (!output.file()) return fail(error.bstrerror(errno));
    write_lines(jcr, output.file());
    if (int status = output.close()) {
        Jmsg(jcr, M_ERROR, 0, N_("Could not write WriteBootstrap file:\n%s: ERR=%s\n"), name.c_str(),
             error.bstrerror(status));
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    }
}
