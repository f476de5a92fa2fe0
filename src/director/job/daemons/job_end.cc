// The end of a job in its two daemons: the file daemon's last line is read here, the storage daemon's by the job's
// message thread. All jobs that move data between the two wait here.
#include <csignal>
#include <optional>

#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/job/jobtext.h"
#include "lib/job/time_limits.h"
#include "lib/messages/report.h"
#include "lib/text/scan.h"

namespace {

struct ClientEnd {
    int32_t status;
    uint32_t files;
    uint64 read_bytes;
    uint64 bytes;
    uint32_t errors;
    int32_t vss;
    int32_t encrypt;
};

std::optional<ClientEnd> parse_end(const char* line) {
    ClientEnd end = {};
    if (bsscanf(line, "2800 End Job TermCode=%d JobFiles=%u ReadBytes=%llu JobBytes=%llu Errors=%u VSS=%d Encrypt=%d\n",
                &end.status, &end.files, &end.read_bytes, &end.bytes, &end.errors, &end.vss, &end.encrypt) == 7) {
        return end;
    }
    end = {}; // an older client
    if (bsscanf(line, "2800 End Job TermCode=%d JobFiles=%u ReadBytes=%llu JobBytes=%llu Errors=%u\n", &end.status,
                &end.files, &end.read_bytes, &end.bytes, &end.errors) == 5) {
        return end;
    }
    return {};
}

// Reads until the client takes leave. Once the job has failed, the next line is the last one that counts.
std::optional<ClientEnd> read_client_end(DirJcr* jcr, BSOCK* fd) {
    std::optional<ClientEnd> end;
    while (bget_dirmsg(fd) >= 0) {
        std::optional<ClientEnd> line = end ? std::nullopt : parse_end(fd->msg);
        if (line) {
            end = line;
            jcr->FDJobStatus = line->status;
            if (line->status == JS_ERROR_TERMINATED) hear_storage_daemon_out(jcr);
            jcr->setJobStatus(line->status);
        } else {
            Jmsg(jcr, M_WARNING, 0, "Unexpected Client Job message: %s\n", fd->msg);
        }
        if (jcr->is_job_canceled()) break;
    }
    return end;
}

void take_leave(BSOCK* socket) {
    if (!socket->is_stop()) socket->signal(BNET_TERMINATE);
}

} // namespace

int wait_for_job_termination(DirJcr* jcr, int timeout) {
    BSOCK* fd = jcr->file_bsock;
    std::optional<ClientEnd> end;
    bool lost = false;
    if (fd) {
        // A client that waits for the next command of a failed job ends only when it is told so.
        if (jcr->is_job_canceled()) take_leave(fd);
        btimer_t* timer = timeout > 0 ? start_bsock_timer(fd, static_cast<uint32_t>(timeout)) : nullptr;
        end = read_client_end(jcr, fd);
        stop_bsock_timer(timer);
        lost = fd->is_error();
        if (lost && !jcr->is_JobStatus(JS_CANCELED)) {
            Jmsg(jcr, M_FATAL, 0, "Network error with FD during %s: ERR=%s\n", job_type_to_str(jcr->getJobType()),
                 fd->bstrerror());
        }
        if (!jcr->is_job_canceled() && !jcr->is_JobType(JT_BACKUP)) take_leave(fd);
    }
    if (jcr->is_job_canceled() || !end) cancel_storage_daemon_job(jcr);
    wait_for_storage_daemon_termination(jcr);

    if (end) {
        jcr->JobFiles = end->files;
        jcr->JobErrors += end->errors;
        jcr->ReadBytes = end->read_bytes;
        jcr->JobBytes = end->bytes;
        jcr->JobWarnings = 0;
        jcr->VSS = end->vss != 0;
        jcr->Encrypt = end->encrypt != 0;
    } else if (!jcr->is_JobStatus(JS_CANCELED)) {
        Jmsg(jcr, M_FATAL, 0, "No Job status returned from FD.\n");
    }
    if (!end || lost) jcr->FDJobStatus = jcr->is_JobStatus(JS_CANCELED) ? JS_CANCELED : JS_ERROR_TERMINATED;

    if (!jcr->is_JobStatus(JS_TERMINATED)) return jcr->getJobStatus();
    if (jcr->FDJobStatus != JS_TERMINATED) return jcr->FDJobStatus;
    return jcr->SDJobStatus;
}

void confirm_backup(DirJcr* jcr) {
    if (jcr->file_bsock && !jcr->end_record_missing && !jcr->is_job_canceled()) take_leave(jcr->file_bsock);
}

void end_storage_connection(DirJcr* jcr) {
    if (!jcr->store_bsock) return;
    MutexGuard guard(jcr->term_mutex);
    bool served = jcr->SD_msg_chan_started;
    guard.unlock();
    if (served) {
        // Its thread reads from the connection: nobody else may use it.
        jcr->store_bsock->set_timed_out();
        jcr->store_bsock->set_terminated();
        sd_msg_thread_send_signal(jcr, SIGUSR2);
    } else {
        take_leave(jcr->store_bsock);
    }
}
