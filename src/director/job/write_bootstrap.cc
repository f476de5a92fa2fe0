// The bootstrap file that a good backup leaves behind: with it the client's newest state can be restored when the catalog
// is lost. It is written anew each time, since what it has to name may have moved, or have become one Full, meanwhile.
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "director/console/console.h"
#include "director/job/bootstrap.h"
#include "director/job/job_report.h"
#include "director/job/jobs.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/process/child.h"

namespace {

// A program that reads the lines, or a file. A plain file stays as it is until the new one is complete: a full disk or a
// director that is killed meanwhile must not cost the only way back to a lost catalog.
class BootstrapOutput {
public:
    BootstrapOutput(const std::string& name, JobId_t writer) {
        if (name[0] == '|') {
            program_ = open_bpipe(name.c_str() + 1, 0, "w");
            file_ = program_ ? program_->wfd : nullptr;
            return;
        }
        struct stat old;
        const bool exists = stat(name.c_str(), &old) == 0;
        if (!exists || S_ISREG(old.st_mode)) {
            std::unique_ptr<char, decltype(&free)> target(realpath(name.c_str(), nullptr), free); // a link stays one
            place_ = target ? target.get() : name;
            fresh_ = place_ + "." + std::to_string(writer);
            unlink(fresh_.c_str()); // a director that was killed may have left it
            file_ = fopen(fresh_.c_str(), "wbxe");
            if (file_ && exists) fchmod(fileno(file_), old.st_mode & 07777);
            if (file_ || (errno != EACCES && errno != EROFS)) return;
        }
        place_.clear(); // a device, or a folder in which only this file may be written
        file_ = fopen(name.c_str(), "wbe");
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
        if (error == 0 && !place_.empty() && fsync(fileno(file)) != 0) error = errno;
        if (fclose(file) != 0 && error == 0) error = errno;
        if (place_.empty()) return error;
        if (error == 0 && rename(fresh_.c_str(), place_.c_str()) != 0) error = errno;
        if (error != 0) unlink(fresh_.c_str());
        return error;
    }

private:
    FILE* file_ = nullptr;
    BPIPE* program_ = nullptr;
    std::string place_, fresh_; // of the plain file, and of the new one until it takes that place
};

// Jobs that write the same file do it one after the other, each from its look into the catalog on: what an earlier one has
// seen never takes the place of what a later one knows.
class Turn {
public:
    explicit Turn(const std::string& name) : name_(name) {
        MutexGuard guard(mutex_);
        while (written_.contains(name_)) pthread_cond_wait(&over_, &mutex_);
        written_.insert(name_);
    }
    ~Turn() {
        MutexGuard guard(mutex_);
        written_.erase(name_);
        pthread_cond_broadcast(&over_);
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

private:
    static inline pthread_mutex_t mutex_ = PTHREAD_MUTEX_INITIALIZER; // nothing is taken inside
    static inline pthread_cond_t over_ = PTHREAD_COND_INITIALIZER;
    static inline std::set<std::string> written_;
    std::string name_;
};

// What a restore needs, the oldest job first. Base jobs come before those that use them. Jobs of plug-ins have levels of
// their own, and no state beyond themselves.
bool find_jobs(DirJcr* jcr, db_list_ctx* jobs) {
    const JOB_DBR& jr = jcr->jr;
    if (jr.JobLevel != L_FULL && jr.JobLevel != L_DIFFERENTIAL && jr.JobLevel != L_INCREMENTAL) {
        jobs->add(std::to_string(jr.JobId).c_str());
        return true;
    }
    ClientState state;
    const StateQuestion newest = {.ClientId = jr.ClientId, .FileSetId = jr.FileSetId};
    if (!db_get_client_state(jcr, jcr->db, newest, &state)) return false;
    const std::string list = list_of(state.jobs);
    if (list.empty()) return true;
    if (!db_get_used_base_jobids(jcr, jcr->db, list.c_str(), jobs)) return false;
    for (JobId_t job : state.jobs) jobs->add(std::to_string(job).c_str());
    return true;
}

// Those that lie on volumes. What is in a bucket can't be named here.
bool add_jobs(DirJcr* jcr, const db_list_ctx& jobs, RBSR* bsr) {
    const char* position = jobs.list;
    for (uint32_t JobId; get_next_jobid_from_list(&position, &JobId) > 0;) {
        JOB_DBR job;
        job.JobId = JobId;
        if (!db_get_job_record(jcr, jcr->db, &job)) return false;
        if (is_bucket(job.BackupLocation)) {
            Jmsg(jcr, M_WARNING, 0, "JobId %u lies in a bucket: the WriteBootstrap file can't bring it back.\n", JobId);
        } else if (job.JobFiles > 0) {
            add_findex_all(bsr, JobId);
        }
    }
    return true;
}

// False: the catalog doesn't tell all of it, and the job knows.
bool write_lines(DirJcr* jcr, FILE* file) {
    UAContext* ua = new_ua_context(jcr);
    BootstrapRequest request = {};
    request.bsr = new_bsr();
    request.store = reinterpret_cast<STORE*>(first_resource(jcr->config, R_STORAGE)); // nobody is to be asked
    db_list_ctx jobs;
    const bool complete = find_jobs(jcr, &jobs) && add_jobs(jcr, jobs, request.bsr) &&
                          (request.bsr->JobId == 0 || complete_bsr(ua, request.bsr));
    if (complete) {
        fprintf(file, "# %s - %s - %s%s\n", time_text(time(nullptr)).c_str(), jcr->jr.Job,
                level_to_str(jcr->getJobLevel()), jcr->since);
        if (request.bsr->JobId != 0) print_bsr(ua, request, file);
    } else {
        Jmsg(jcr, M_ERROR, 0, "Could not get Job Volume Parameters to update Bootstrap file. ERR=%s\n",
             db_strerror(jcr->db));
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    }
    free_ua_context(ua);
    free_bsr(request.bsr);
    return complete;
}

// The whole text, so that nothing happens to the old file when there is no new one.
std::string new_lines(DirJcr* jcr) {
    char* text = nullptr;
    size_t size = 0;
    FILE* file = open_memstream(&text, &size);
    if (!file) return "";
    const bool complete = write_lines(jcr, file);
    std::string lines = fclose(file) == 0 && complete ? std::string(text, size) : "";
    free(text);
    return lines;
}

} // namespace

void update_bootstrap_file(DirJcr* jcr) {
    const JOB_DBR& jr = jcr->jr;
    if (!jcr->job->writebootstrap || (!jcr->is_JobStatus(JS_TERMINATED) && !jcr->is_JobStatus(JS_WARNINGS))) return;
    // A Full of an empty folder may be one of a disk that isn't there.
    if (jr.JobFiles == 0 || (jr.JobBytes == 0 && jr.JobLevel == L_FULL)) return;
    if (is_bucket(jcr->BackupLocation)) {
        Jmsg(jcr, M_INFO, 0,
             "The WriteBootstrap file leaves this job out: it names Volumes, not objects of a bucket.\n");
        return;
    }
    POOLMEM* buffer =
        edit_job_codes(jcr, get_pool_memory(PM_FNAME), jcr->job->writebootstrap, "", job_code_callback_director);
    std::string name = buffer;
    free_pool_memory(buffer);
    Turn turn(name);
    const std::string lines = new_lines(jcr);
    if (lines.empty()) return;

    auto fail = [&](const char* what, int error) {
        berrno be;
        Jmsg(jcr, M_ERROR, 0, "Could not %s WriteBootstrap file:\n%s: ERR=%s\n", what, name.c_str(),
             be.bstrerror(error));
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    };
    BootstrapOutput output(name, jr.JobId);
    if (!output.file()) return fail("open", errno);
    fwrite(lines.data(), 1, lines.size(), output.file());
    if (int status = output.close()) fail("write", status);
}
