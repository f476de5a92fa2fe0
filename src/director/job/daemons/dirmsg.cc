// The one reader of a job's daemon connections. A daemon may report messages and progress, ask for a volume or forward
// file attributes at any time, so whoever waits for a reply reads through here.
#include "applog/clog.h"
#include "cats/client_state.h"
#include "director/job/daemon_links.h"
#include "director/job/restore_check.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/job/jobtext.h"
#include "lib/job/watch.h"
#include "lib/messages/report.h"
#include "lib/text/scan.h"
#include "lib/text/shown_name.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>
#include <string_view>

namespace {

constexpr int STOPPED = -4;                     // result of a read on a connection that was at its end before
constexpr uint64 MOST_CLIENT_TEXT = 20'000'000; // bytes of one job's messages
constexpr uint64 MESSAGE_COST = 300;            // what a log and a catalog need for each, beside its text

bool is_over(BSOCK* socket) {
    return socket->is_stop() || socket->is_timed_out();
}

// Behind "Word Job=name " begins the text proper; null when the message doesn't begin like that.
const char* text_behind_job(const char* message) {
    constexpr size_t LONGEST_WORD = 20;
    size_t word = strcspn(message, " \t\r\n");
    if (word == 0 || word > LONGEST_WORD) return nullptr;
    const char* job = message + word + strspn(message + word, " \t\r\n");
    if (strncmp(job, "Job=", 4) != 0 || job == message + word) return nullptr;
    job += 4;
    size_t name = strcspn(job, " \t\r\n");
    if (name == 0 || name >= MAX_NAME_LENGTH) return nullptr;
    return job + name + strspn(job + name, " \t\r\n");
}

// The client's end line has told its status and its number of errors. What it reports behind that line, such as a plug-in
// that couldn't finish its work, stands in neither.
void note_late_error(DirJcr* jcr, int32_t type) {
    if (type != M_ERROR && type != M_FATAL) return;
    ++jcr->JobErrors;
    if (type == M_FATAL || jcr->is_JobType(JT_RESTORE)) jcr->FDJobStatus = JS_ERROR_TERMINATED;
}

} // namespace

void pass_on_client_message(DirJcr* jcr, int32_t type, utime_t when, std::string_view text) {
    if (jcr->client_text + text.size() > MOST_CLIENT_TEXT) {
        jcr->left_out_messages++;
        return;
    }
    const std::string job = " JobId " + std::to_string(jcr->JobId) + ": ";
    std::string marked;
    while (!text.empty()) {
        const std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
        const bool has_sender = line.find(" JobId ") == line.find(job) && line.find(job) != line.npos;
        if (!has_sender && line != "\n") marked += jcr->client->hdr.name + job;
        marked += line;
        text.remove_prefix(line.size());
    }
    jcr->client_text += marked.size() + MESSAGE_COST;
    if (type == M_MOUNT) type = M_INFO;         // a client waits for no volume
    if (when < 0 || when > LAST_DATE) when = 0; // now
    dispatch_message(jcr, type, when, marked.c_str());
}

namespace {

void refuse_message(DirJcr* jcr, BSOCK* socket, const char* reason) {
    if (socket != jcr->file_bsock) {
        Jmsg(jcr, M_ERROR, 0, "%s: %s\n", reason, socket->msg);
        return;
    }
    ++jcr->JobErrors;
    pass_on_client_message(jcr, M_ERROR, 0, std::string(reason) + ": " + socket->msg + "\n");
}

void report_malformed(DirJcr* jcr, BSOCK* socket) {
    refuse_message(jcr, socket, "Malformed message");
}

// "Jmsg Job=name type=n level=time text"
void pass_on_message(DirJcr* jcr, BSOCK* socket, const char* fields) {
    int32_t type;
    utime_t when;
    const char* level = strstr(fields, "level=");
    if (!level || bsscanf(fields, "type=%d level=%lld", &type, &when) != 2 || type < M_ABORT || type >= M_ALL) {
        report_malformed(jcr, socket);
        return;
    }
    const char* text = level + strcspn(level, " \t\r\n");
    if (*text == ' ') text++;
    if (socket != jcr->file_bsock) {
        dispatch_message(jcr, type, when, text);
        return;
    }
    if (jcr->FDJobStatus != 0) note_late_error(jcr, type);
    pass_on_client_message(jcr, type, when, text);
}

void take_progress(DirJcr* jcr, const char* message) {
    uint32_t files;
    uint32_t rate;
    uint64 bytes;
    char name[1001];
    bool named =
        bsscanf(message, "Progress Job=x files=%ld bytes=%lld bps=%ld fname=%s\n", &files, &bytes, &rate, name) == 4;
    if (!named && bsscanf(message, "Progress Job=x files=%ld bytes=%lld bps=%ld\n", &files, &bytes, &rate) != 3) return;
    LOGMSG(AL_DEBUG, "JobId=%u %s", jcr->JobId.get(), message);
    jcr->JobFiles = files;
    jcr->JobBytes = bytes;
    jcr->LastRate = rate;
    if (!named) return;
    unbash_spaces(name);
    jcr->lock(); // lists of running jobs read it
    bstrncpy(jcr->FileName, name);
    jcr->unlock();
    LOGMSG(AL_DEBUG, "JobId=%u FileName=%s", jcr->JobId.get(), jcr->FileName);
}

bool already_waits(const DirJcr* jcr) {
    if (!jcr->job_started) return false;
    int32_t status = jcr->getJobStatus();
    int32_t storage_status = jcr->SDJobStatus;
    return (status && strchr("FSmMsjcdp", status)) || (storage_status && strchr("mMqd", storage_status));
}

void take_storage_status(DirJcr* jcr, BSOCK* socket) {
    char job[MAX_NAME_LENGTH];
    int32_t status;
    if (bsscanf(socket->msg, "Status Job=%127s JobStatus=%d\n", job, &status) != 2) {
        report_malformed(jcr, socket);
        return;
    }
    bool waits = status == JS_WAIT_MOUNT || status == JS_WAIT_MEDIA || status == JS_WAIT_MAX_JOBS;
    if (waits && !already_waits(jcr)) jcr->wait_time = steady_time(0, 0).tv_sec;
    jcr->SDJobStatus = status;
    wake_job_watches();
}

void take_attribute_file(DirJcr* jcr, BSOCK* socket) {
    char job[MAX_NAME_LENGTH];
    char file[256];
    if (bsscanf(socket->msg, "BlastAttr Job=%127s File=%255s", job, file) != 2) {
        report_malformed(jcr, socket);
        return;
    }
    unbash_spaces(file);
    if (despool_attributes_from_file(jcr, file)) {
        socket->fsend("1000 OK BlastAttr\n");
    } else {
        socket->fsend("1990 ERROR BlastAttr\n");
    }
}

// Serves a message that isn't a reply. False: it is for the caller.
bool serve_message(DirJcr* jcr, BSOCK* socket) {
    // Attributes of saved files are by far the most. They hold binary data, so they are taken apart elsewhere.
    bool from_storage = socket == jcr->store_bsock;
    if (socket->msg[0] == 'U' && from_storage) {
        catalog_update(jcr, socket);
        return true;
    }
    const char* text = text_behind_job(socket->msg);
    if (!text) {
        report_malformed(jcr, socket);
        return true;
    }
    switch (socket->msg[0]) {
    case 'J': pass_on_message(jcr, socket, text); return true;
    case 'P':
        if (!from_storage || !take_sent_files(jcr, text)) take_progress(jcr, socket->msg);
        return true;
    case 'S':
        if (from_storage) take_storage_status(jcr, socket);
        return true;
    case 'C':
    case 'U':
    case 'B':
    case 'M': break;
    default: return false;
    }

    // These change the catalog or make the director read a file.
    if (!from_storage) {
        refuse_message(jcr, socket, "Refused a request that only the storage daemon of the job may send");
        return true;
    }
    switch (socket->msg[0]) {
    case 'C': catalog_request(jcr, socket); break;
    case 'B': take_attribute_file(jcr, socket); break;
    case 'M': mount_request(jcr, socket, text); break;
    }
    return true;
}

// False: the signal ends the read.
bool serve_signal(DirJcr* jcr, BSOCK* socket) {
    switch (socket->msglen) {
    case BNET_EOD: return false;
    case BNET_EOD_POLL:
        socket->fsend("1000 OK\n");
        socket->msglen = BNET_EOD_POLL;
        return false;
    case BNET_STATUS:
        socket->fsend("Status OK\n");
        socket->signal(BNET_EOD);
        return true;
    case BNET_TERMINATE: socket->set_terminated(); return false;
    case BNET_POLL: socket->fsend("1000 OK\n"); return true;
    case BNET_HEARTBEAT:
    case BNET_HB_RESPONSE: return true;
    case BNET_CLOCK_QUERY: socket->fsend("btime %lld\n", get_current_btime()); return true;
    default: Jmsg(jcr, M_WARNING, 0, "bget_dirmsg: unknown bnet signal %d\n", socket->msglen); return false;
    }
}

} // namespace

int32_t bget_dirmsg(BSOCK* socket) {
    DirJcr* jcr = dir(socket->jcr());
    int32_t result = STOPPED;
    while (!is_over(socket)) {
        result = socket->recv();
        if (is_over(socket)) return result;
        if (result < 0) {
            if (serve_signal(jcr, socket)) continue;
            return result;
        }
        if (result > 0 && isdigit(static_cast<unsigned char>(socket->msg[0]))) return result;
        if (!serve_message(jcr, socket)) return result;
        result = STOPPED;
    }
    return result;
}

bool response(DirJcr* jcr, BSOCK* socket, const char* expected, const char* command, bool display) {
    if (socket->is_error()) return false;
    if (bget_dirmsg(socket) < 0) {
        if (display) Jmsg(jcr, M_FATAL, 0, "Socket error on %s command: ERR=%s\n", command, socket->bstrerror());
        return false;
    }
    if (strcmp(socket->msg, expected) == 0) return true;
    if (display) {
        Jmsg(jcr, M_FATAL, 0, "Bad response to %s command: wanted %s, got %s\n", command, expected,
             shown_name(socket->msg));
    }
    return false;
}

void mount_request(DirJcr* jcr, BSOCK*, const char* message) {
    DMSG(50, "Storage daemon waits for a volume of job %s: %s\n", jcr->Job, message);
}
