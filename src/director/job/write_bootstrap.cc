// The bootstrap file that a good backup leaves behind: with it the client's newest state can be restored when the catalog
// is lost. It is written anew each time, since what it has to name may have moved, or have become one Full, meanwhile.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <set>
#include <string>

#include "director/console/console.h"
#include "director/job/bootstrap.h"
#include "director/job/job_report.h"
#include "director/job/jobs.h"
#include "lib/core/times.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/process/child.h"

int bootstrap_program_seconds = 300;

namespace {

// Why the lines haven't arrived; empty when they have.
struct Failure {
    const char* step = "";
    std::string reason = "";
};

Failure failed_to(const char* step, int error) {
    berrno be;
    return {step, be.bstrerror(error)};
}

// One that never ends would keep the job from its end.
Failure give_to_program(const char* command, const std::string& lines) {
    const int64 begun = steady_milliseconds();
    BPIPE* program = open_bpipe(command, bootstrap_program_seconds, "w");
    if (!program) return failed_to("open", errno);
    const bool taken = write_input(program, lines.data(), lines.size());
    const int status = close_bpipe(program);
    if (status == 0 && taken) return {};
    if (steady_milliseconds() - begun >= bootstrap_program_seconds * 1000LL) {
        return {"write", "the program has not ended within " + std::to_string(bootstrap_program_seconds) + " seconds"};
    }
    return failed_to("write", status != 0 ? status : EPIPE);
}

// A plain file stays as it is until the new one is complete: a full disk or a director that is killed meanwhile must not
// cost the only way back to a lost catalog.
Failure write_file(const std::string& name, const std::string& lines, JobId_t writer) {
    std::string place, fresh; // of the plain file, and of the new one until it takes that place
    FILE* file = nullptr;
    struct stat old;
    const bool exists = stat(name.c_str(), &old) == 0;
    if (!exists || S_ISREG(old.st_mode)) {
        std::unique_ptr<char, decltype(&free)> target(realpath(name.c_str(), nullptr), free); // a link stays one
        place = target ? target.get() : name;
        fresh = place + "." + std::to_string(writer);
        unlink(fresh.c_str()); // a director that was killed may have left it
        file = fopen(fresh.c_str(), "wbxe");
        if (file && exists) fchmod(fileno(file), old.st_mode & 07777);
        if (!file && errno != EACCES && errno != EROFS) return failed_to("open", errno);
    }
    if (!file) { // a device, or a folder in which only this file may be written
        place.clear();
        const int fd = open(name.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NONBLOCK, 0666);
        if (fd < 0) return failed_to("open", errno); // also a pipe that nobody reads
        fcntl(fd, F_SETFL, 0);
        file = fdopen(fd, "wb");
    }
    fwrite(lines.data(), 1, lines.size(), file);
    int error = fflush(file) != 0 || ferror(file) ? (errno ? errno : EIO) : 0;
    if (error == 0 && !place.empty() && fsync(fileno(file)) != 0) error = errno;
    if (fclose(file) != 0 && error == 0) error = errno;
    if (!place.empty()) {
        if (error == 0 && rename(fresh.c_str(), place.c_str()) != 0) error = errno;
        if (error != 0) unlink(fresh.c_str());
    }
    return error == 0 ? Failure() : failed_to("write", error);
}

// Jobs that write the same file do it one after the other, each from its look into the catalog on: what an earlier one has
// seen never takes the place of what a later one knows. Many Jobs may share a program, such as one that sends a mail: there
// only those wait for each other that save the same.
class Turn {
public:
    Turn(const std::string& name, const JOB_DBR& jr) : name_(name) {
        if (name[0] == '|') name_ += "\n" + std::to_string(jr.ClientId) + "," + std::to_string(jr.FileSetId);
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

// What a restore needs, the oldest job first, and the base jobs that it builds on. Jobs of plug-ins have levels of their own,
// and no state beyond themselves.
bool find_jobs(DirJcr* jcr, std::string* jobs, db_list_ctx* bases) {
    const JOB_DBR& jr = jcr->jr;
    *jobs = std::to_string(jr.JobId);
    if (jr.JobLevel != L_FULL && jr.JobLevel != L_DIFFERENTIAL && jr.JobLevel != L_INCREMENTAL) return true;
    ClientState state;
    const StateQuestion newest = {.ClientId = jr.ClientId, .FileSetId = jr.FileSetId};
    if (!db_get_client_state(jcr, jcr->db, newest, &state)) return false;
    *jobs = list_of(state.jobs);
    return jobs->empty() || db_get_used_base_jobids(jcr, jcr->db, jobs->c_str(), bases);
}

// Those that lie on volumes. What is in a bucket can't be named here.
bool add_jobs(DirJcr* jcr, const std::string& jobs, const db_list_ctx& bases, RBSR* bsr) {
    const std::string all = bases.list + std::string(bases.count > 0 ? "," : "") + jobs;
    const char* position = all.c_str();
    uint32_t count = 0;
    for (uint32_t JobId; get_next_jobid_from_list(&position, &JobId) > 0;) {
        const bool is_base = count++ < bases.count;
        JOB_DBR job;
        job.JobId = JobId;
        if (!db_get_job_record(jcr, jcr->db, &job)) return false;
        if (is_bucket(job.BackupLocation)) {
            Jmsg(jcr, M_WARNING, 0, "JobId %u lies in a bucket: the WriteBootstrap file can't bring it back.\n", JobId);
        } else if (is_base) {
            if (!add_base_files(jcr->db, bsr, jobs.c_str(), std::to_string(JobId).c_str())) return false;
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
    std::string jobs;
    db_list_ctx bases;
    const bool complete = find_jobs(jcr, &jobs, &bases) && add_jobs(jcr, jobs, bases, request.bsr) &&
                          (request.bsr->JobId == 0 || complete_bsr(ua, request.bsr));
    if (complete) {
        fprintf(file, "# %s - %s - %s%s\n", time_text(time(nullptr)).c_str(), jcr->jr.Job,
                level_to_str(jcr->getJobLevel()), jcr->since);
        if (request.bsr->JobId != 0) print_bsr(ua, request, file);
    } else {
        Jmsg(jcr, M_ERROR, 0, "Could not get Job Volume Parameters to update Bootstrap file. ERR=%s\n",
             db_strerror(jcr->db));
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
    Turn turn(name, jr);
    const std::string lines = new_lines(jcr);
    if (lines.empty()) return;
    const Failure failure =
        name[0] == '|' ? give_to_program(name.c_str() + 1, lines) : write_file(name, lines, jr.JobId);
    if (failure.reason.empty()) return;
    Jmsg(jcr, M_ERROR, 0, "Could not %s WriteBootstrap file:\n%s: ERR=%s\n", failure.step, name.c_str(),
         failure.reason.c_str());
}
