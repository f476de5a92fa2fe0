// The director's connection to the file daemon of a job: login, the job command, and what tells the file daemon where
// its storage daemon is and how fast it may send.
#include "applog/clog.h"
#include "director/job/daemon_links.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/shown_name.h"

#include <cstring>
#include <string_view>

namespace {

// Opens the director's conversation with a client and sends it what one job needs.
// connect_to_file_daemon connects, authenticates, sends the job command and stores the client's
// description of its system; the later senders use the same jcr->file_bsock, so they need that
// call first. The session numbers and the key in the job command come from jcr, where the storage
// daemon's session has to have put them before. Replies are left in fd->msg and must be looked at
// before the next read. A failed step of the connecting ends in fail, which marks the job as
// failed.
bool fail(DirJcr* jcr) {
    jcr->setJobStatus(JS_ERROR_TERMINATED);
    return false;
}

bool open_connection(DirJcr* jcr, int retry_interval, int max_retry_time, int verbose) {
    // A connection that is still open is kept, so a repeated call doesn't connect twice. A closed
    // socket that jcr still holds is used again below.
    if (jcr->file_bsock && !jcr->file_bsock->is_closed()) return true;

    const CLIENT* client = jcr->client;
    const DIRECTOR* own = director_of(jcr->config);
    BSOCK* fd = jcr->file_bsock ? jcr->file_bsock : new_bsock();
    fd->set_source_address(own->dirsourceaddress);
    utime_t heartbeat = client->heartbeatinterval ? client->heartbeatinterval : own->heartbeatinterval;
    // "Client: " takes 8 characters, which leaves 227 for the name and 1 for the NUL; bsnprintf
    // cuts a longer name.
    char name[8 + 227 + 1];
    bsnprintf(name, sizeof(name), "Client: %s", client->hdr.name);
    if (!fd->connect(jcr, retry_interval, max_retry_time, heartbeat, name, client->address, nullptr, client->fdport,
                     verbose)) {
        // A socket that jcr already points to is only closed, or jcr would keep a dangling
        // pointer. A new one is known to nobody else yet and has to be destroyed here.
        fd == jcr->file_bsock ? fd->close() : fd->destroy();
        return false;
    }
    jcr->lock();
    jcr->file_bsock = fd;
    jcr->unlock();
    return true;
}

bool read_job_reply(DirJcr* jcr, BSOCK* fd) {
    if (bget_dirmsg(fd) >= 0) return true;
    Jmsg(jcr, M_FATAL, 0, "FD gave bad response to JobId command: %s\n", fd->bstrerror());
    return false;
}

bool send_job(DirJcr* jcr, BSOCK* fd) {
    SilenceLimit limit(fd);
    char job_id[EDIT_BUFFER_SIZE];
    char parent[EDIT_BUFFER_SIZE];
    edit_uint64(jcr->JobId, job_id);
    fd->fsend("JobId=%s Job=%s SDid=%u SDtime=%u Authorization=%s\n", job_id, jcr->Job, jcr->VolSessionId,
              jcr->VolSessionTime, jcr->sd_auth_key);
    if (!read_job_reply(jcr, fd)) return false;
    // "2000 OK 2Job" asks for the command again, with the parent job in it. Other replies,
    // refusals too, return true here, because connect_to_file_daemon judges the one that is left
    // in fd->msg.
    if (!std::string_view(fd->msg).starts_with("2000 OK 2Job")) return true;

    LOGMSG(AL_DEBUG, "ParentJobId:%d", static_cast<int>(jcr->ParentJobId));
    fd->fsend("JobId=%s ParentJobId=%s Job=%s SDid=%u SDtime=%u Authorization=%s\n", job_id,
              edit_uint64(jcr->ParentJobId, parent), jcr->Job, jcr->VolSessionId, jcr->VolSessionTime,
              jcr->sd_auth_key);
    return read_job_reply(jcr, fd);
}

// The words behind "2000 OK Job " describe the client's system.
void store_client_system(DirJcr* jcr, const char* description) {
    CLIENT_DBR record;
    bstrncpy(record.Name, jcr->client->hdr.name);
    record.AutoPrune = jcr->client->autoprune;
    record.FileRetention = static_cast<uint64>(jcr->client->fileretention);
    record.JobRetention = static_cast<uint64>(jcr->client->jobretention);
    bstrncpy(record.Uname, description);
    // A failure here is only a warning: the job goes on without the updated client record.
    if (!db_update_client_record(jcr, jcr->db, &record)) {
        Jmsg(jcr, M_WARNING, 0, "Error updating Client record. ERR=%s\n", db_strerror(jcr->db));
    }
}

} // namespace

bool connect_to_file_daemon(DirJcr* jcr, int retry_interval, int max_retry_time, int verbose) {
    if (!open_connection(jcr, retry_interval, max_retry_time, verbose)) return fail(jcr);
    BSOCK* fd = jcr->file_bsock;
    fd->res = &jcr->client->hdr;
    jcr->setJobStatus(JS_RUNNING);
    if (!authenticate_file_daemon(jcr) || has_ended(jcr)) return fail(jcr);

    // The job command prints the key with %s, so it needs a text even when no storage session has
    // supplied one.
    if (!jcr->sd_auth_key) jcr->sd_auth_key = bstrdup(PLACEHOLDER_KEY);
    if (!send_job(jcr, fd)) return fail(jcr);
    // Once the client has the key, its characters are wiped unless keep_auth_key asks for them to
    // stay. The allocation itself remains with jcr.
    if (!jcr->keep_auth_key && strcmp(jcr->sd_auth_key, PLACEHOLDER_KEY) != 0) {
        explicit_bzero(jcr->sd_auth_key, strlen(jcr->sd_auth_key));
    }

    constexpr std::string_view accepted = "2000 OK Job";
    std::string_view reply(fd->msg);
    if (!reply.starts_with(accepted)) {
        Jmsg(jcr, M_FATAL, 0, "File daemon \"%s\" rejected Job command: %s\n", jcr->client->hdr.name,
             shown_name(fd->msg));
        return fail(jcr);
    }
    // The accepted words are 11 characters long, so the description starts at offset 12, behind
    // the blank. A reply of exactly 11 characters has none and yields an empty text.
    if (jcr->db) store_client_system(jcr, reply.size() > accepted.size() ? fd->msg + accepted.size() + 1 : "");
    return true;
}

// The client's own setting wins, then the storage's address for file daemons, then its general
// one. The result belongs to the resource and must not be freed; client may be null, store may
// not.
const char* get_storage_address(CLIENT* client, STORE* store) {
    if (client && client->fdstorageaddress) return client->fdstorageaddress;
    return store->fdstorageaddress ? store->fdstorageaddress : store->address;
}

bool send_store_addr_to_fd(DirJcr* jcr, STORE* store, const char* store_address, uint32_t store_port) {
    constexpr utime_t LONGEST_TRY = 3600; // the client may have to wait for its storage daemon before it answers
    LOGMSG(AL_DEBUG, "store_address:%s.", store_address);
    BSOCK* fd = jcr->file_bsock;
    SilenceLimit limit(fd, LONGEST_TRY);
    fd->fsend("storage address=%s port=%d ssl=%d\n", store_address, store_port, tls_need(store));
    return response(jcr, fd, "2000 OK storage\n", "Storage", true);
}

bool send_bwlimit(DirJcr* jcr, const char* Job) {
    constexpr int FIRST_VERSION = 4;
    // A client below version 4 isn't sent the limit, which counts as success and leaves
    // max_bandwidth as it is.
    if (jcr->FDVersion < FIRST_VERSION) return true;
    BSOCK* fd = jcr->file_bsock;
    SilenceLimit limit(fd);
    fd->fsend("setbandwidth=%lld Job=%s\n", jcr->max_bandwidth.get(), Job);
    const bool is_jobs_own = jcr->JobId != 0; // a console tells its user by itself
    if (response(jcr, fd, "2000 OK Bandwidth\n", "Bandwidth", is_jobs_own)) return true;
    jcr->max_bandwidth = 0;
    return false;
}
