// The end of a job in its two daemons: the file daemon's last line is read here, the storage daemon's by the job's
// message thread. All jobs that move data between the two wait here.
#include <csignal>
#include <optional>

#include "director/director.h"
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

void report_unexpected(DirJcr* jcr, const BSOCK* fd) {
    pass_on_client_message(jcr, M_WARNING, 0, "Unexpected Client Job message: " + std::string(fd->msg) + "\n");
}

// Once the job has failed, the next line is the last one that counts.
std::optional<ClientEnd> read_client_end(DirJcr* jcr, BSOCK* fd) {
    while (bget_dirmsg(fd) >= 0) {
        if (std::optional<ClientEnd> end = parse_end(fd->msg)) {
            jcr->FDJobStatus = end->status;
            if (end->status == JS_ERROR_TERMINATED) hear_storage_daemon_out(jcr);
            jcr->setJobStatus(end->status);
            return end;
        }
        report_unexpected(jcr, fd);
        if (jcr->is_job_canceled()) break;
    }
    return {};
}

bool has_lost_client(DirJcr* jcr, BSOCK* fd) {
    if (!fd->is_error()) return false;
    if (!jcr->is_JobStatus(JS_CANCELED)) {
        Jmsg(jcr, M_FATAL, 0, "Network error with FD during %s: ERR=%s\n", job_type_to_str(jcr->getJobType()),
             fd->bstrerror());
    }
    return true;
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
        const bool is_over = !end || jcr->is_job_canceled() || jcr->is_JobType(JT_BACKUP);
        while (!is_over && bget_dirmsg(fd) >= 0) report_unexpected(jcr, fd);
        stop_bsock_timer(timer);
        lost = has_lost_client(jcr, fd);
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

void hear_client_out(DirJcr* jcr) {
    BSOCK* fd = jcr->file_bsock;
    if (!fd || jcr->FDJobStatus != JS_TERMINATED || jcr->is_JobStatus(JS_CANCELED)) return;
    // Of a job that has failed no time limit ends the wait.
    btimer_t* timer = jcr->is_job_canceled() ? start_bsock_timer(fd, static_cast<uint32_t>(FDConnectTimeout)) : nullptr;
    while (bget_dirmsg(fd) >= 0 && !fd->is_stop()) report_unexpected(jcr, fd); // a cancel stops it
    stop_bsock_timer(timer);
    has_lost_client(jcr, fd);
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
