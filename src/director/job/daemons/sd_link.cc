// The director's side of a job at its storage daemon, up to "run": connection, session, what is to be read, and the
// devices. What the storage daemon sends from then on is served in sd_messages.cc.
#include "applog/clog.h"
#include "director/console/console.h"
#include "director/director.h"
#include "director/job/bootstrap.h"
#include "director/job/daemon_links.h"
#include "director/job/restore_check.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <string_view>

namespace {

// Takes a job at its storage daemon from the first connection to "run". connect_to_storage_daemon
// provides jcr->store_bsock; start_storage_daemon_job then opens the session, sends what is to be
// read and reserves devices; run_storage_and_start_message_thread comes last, since the message
// thread reads from the connection afterwards. The session numbers and the key that the daemon
// returns are kept in jcr, from where the job command to the file daemon takes them. Other
// functions give the storage daemon an address to work with, or serve a console that needs a
// connection.
constexpr int MAX_KEY = 100; // characters of a key that travel in a command

// A name as one word of a protocol line.
std::string wire_name(const char* name) {
    // bash_spaces changes the text in place, so it works on a copy. A null name becomes an empty
    // word.
    std::string text(name ? name : "");
    bash_spaces(text.data());
    return text;
}

// Takes resources with a header. A const char* goes to the function above, because a plain
// function is preferred to a template that fits equally well.
template<class T>
std::string wire_name(const T* resource) {
    return wire_name(resource ? resource->hdr.name : "*None*");
}

// --- What is to be read ---------------------------------------------------------------------------------------------

bool send_objects(DirJcr* jcr, BSOCK* sd, const ObjectsOfBackup& backup) {
    sd->fsend("cloudflist VolSessionId=%d VolSessionTime=%d jobid=%d ", backup.VolSessionId, backup.VolSessionTime,
              backup.JobId);
    sd->start_gathering();
    const bool ok = std::all_of(backup.names.begin(), backup.names.end(), [sd](const std::string& name) {
        LOGMSG(AL_DEBUG, "send to sd file:%s", name.c_str());
        return sd->send_data(name.c_str(), static_cast<int32_t>(name.size()));
    });
    // Sent even when a name could not be, to close the list.
    sd->signal(BNET_EOD);
    // stop_gathering stands first so that the gathering ends on failure too. The reply is waited
    // for only when everything went out.
    return sd->stop_gathering() && ok && response(jcr, sd, "3000 OK cloudflist\n", "Cloudflist", true);
}

bool send_cloud_list(DirJcr* jcr, BSOCK* sd) {
    LOGMSG(AL_DEBUG, "send_bootstrap_file: %s\n", jcr->RestoreBootstrap);
    const std::vector<ObjectsOfBackup>& backups = restore_check(jcr).backups;
    // Stops at the first backup that fails; with no backups the result is true.
    return std::all_of(backups.begin(), backups.end(),
                       [&](const ObjectsOfBackup& backup) { return send_objects(jcr, sd, backup); });
}

// --- Devices --------------------------------------------------------------------------------------------------------

struct CloudKind {
    const char* media_type;
    int32_t location;
};
constexpr CloudKind media_locations[] = {
    {"ali_dev", LOCATION_OSS}, {"s3_dev", LOCATION_S3}, {"Disk", LOCATION_DISK}, {"Tape", LOCATION_TAPE}};

// Gives the location for a known media type, or the caller's fallback for others: can_read takes
// them for disk, reserve_to_write keeps the location it had.
int32_t location_of(const char* media_type, int32_t otherwise) {
    for (const CloudKind& kind : media_locations) {
        if (bstrcmp(media_type, kind.media_type)) return kind.location;
    }
    return otherwise;
}

// A cloud's media are read only from that cloud, others never from one.
bool can_read(const char* media_type, int32_t location) {
    int32_t own = location_of(media_type, LOCATION_DISK);
    // Media of type "s3_dev" belong to LOCATION_S3, so they are refused when the backup lies at
    // LOCATION_OSS. "Tape" is accepted as long as the backup's location is no bucket.
    return is_bucket(own) ? own == location : !is_bucket(location);
}

// Offers the devices of one storage. Returns the name of the last one.
const char* send_storage(BSOCK* sd, const STORE* store, const char* media_type, const POOL* pool, bool append) {
    // A missing pool travels as "*None*" with an empty type, so this function accepts null for it.
    sd->fsend("use storage=%s media_type=%s pool_name=%s pool_type=%s append=%d copy=%d stripe=%d\n",
              wire_name(store).c_str(), wire_name(media_type).c_str(), wire_name(pool).c_str(),
              wire_name(pool ? pool->pooltype : "").c_str(), append ? 1 : 0, 0, 0);
    const char* last = "";
    for (const char* device : items_of<char>(store->device)) {
        sd->fsend("use device=%s\n", wire_name(device).c_str());
        last = device;
    }
    // Ends the devices of this storage. The whole offer is ended by a second BNET_EOD, which
    // read_reserved_device sends after the last storage.
    sd->signal(BNET_EOD);
    return last;
}

bool read_reserved_device(DirJcr* jcr, BSOCK* sd, const char* last_offered, bool append) {
    char device[1001];
    sd->signal(BNET_EOD);
    if (bget_dirmsg(sd) > 0 && bsscanf(sd->msg, "3000 OK use device device=%s\n", device) == 1) {
        unbash_spaces(device);
        if (append) {
            Jmsg(jcr, M_INFO, 0, "Using Device \"%s\" to write.\n", device);
        } else {
            Jmsg(jcr, M_INFO, 0, "Using Device \"%s\" to read.\n", device);
        }
        return true;
    }
    // What the daemon said, if anything, is given as the reason. Several devices may have been
    // offered, but only the last one is named.
    if (sd->msg[0]) {
        Jmsg(jcr, M_FATAL, 0, "\n     Storage daemon didn't accept Device \"%s\" because:\n     %s", last_offered,
             sd->msg);
    } else {
        Jmsg(jcr, M_FATAL, 0, "\n     Storage daemon didn't accept Device \"%s\" command.\n", last_offered);
    }
    return false;
}

bool reserve_to_read(DirJcr* jcr, BSOCK* sd, alist* storages) {
    bool from_other_pool = jcr->is_JobType(JT_COPY) || jcr->is_JobType(JT_MIGRATE) ||
                           (jcr->is_JobType(JT_BACKUP) && jcr->getJobLevel() == L_VIRTUAL_FULL);
    // Copy, migration and virtual full jobs read from rpool, while reserve_to_write uses jcr->pool
    // for what they write.
    const POOL* pool = from_other_pool ? jcr->rpool : jcr->pool;
    const char* last = "";
    for (const STORE* store : items_of<STORE>(storages)) {
        // A media type set in the job overrides that of each storage, and so also decides below
        // whether the storage is skipped.
        const char* media_type = jcr->media_type ? jcr->media_type : store->mediatype;
        if (!can_read(media_type, jcr->BackupLocation)) {
            LOGMSG(AL_DEBUG, "Invalid store:%s,skip it", store->hdr.name);
            continue;
        }
        last = send_storage(sd, store, media_type, pool, false);
    }
    // When all storages were skipped, the offer is ended without a device and the daemon's answer
    // decides.
    return read_reserved_device(jcr, sd, last, false);
}

bool reserve_to_write(DirJcr* jcr, BSOCK* sd, alist* storages) {
    const char* last = "";
    for (const STORE* store : items_of<STORE>(storages)) {
        // With several storages the last one of a known media type determines the location; an
        // unknown type leaves it unchanged.
        jcr->BackupLocation = location_of(store->mediatype, jcr->BackupLocation);
        last = send_storage(sd, store, store->mediatype, jcr->pool, true);
    }
    return read_reserved_device(jcr, sd, last, true);
}

// --- Session --------------------------------------------------------------------------------------------------------

void set_key(DirJcr* jcr, const char* key) {
    // The old key is wiped and freed before the new one is copied, so key must not point into
    // jcr->sd_auth_key. The copy belongs to jcr.
    if (jcr->sd_auth_key) {
        explicit_bzero(jcr->sd_auth_key, strlen(jcr->sd_auth_key));
        bfree(jcr->sd_auth_key);
    }
    jcr->sd_auth_key = bstrdup(key);
}

// An earlier run of this job may still live at the storage daemon.
void cancel_earlier_session(DirJcr* jcr, BSOCK* sd) {
    sd->fsend("cancel Job=%s\n", jcr->Job);
    // The answers don't matter but have to be read, or open_session would take one of them for the
    // reply to its job command.
    while (bget_msg(sd) >= 0) {
    }
}

bool open_session(DirJcr* jcr, BSOCK* sd) {
    // The storage daemon keeps the key of a session that calls another one, so it must not be guessable.
    if (jcr->sd_client && !jcr->sd_auth_key) {
        char key[SESSION_KEY_SIZE];
        make_session_key(key, nullptr, true);
        set_key(jcr, key);
    }
    const char* file_set_digest = jcr->fileset && *jcr->fileset->MD5 ? jcr->fileset->MD5 : "**Dummy**";
    char job_id[EDIT_BUFFER_SIZE];
    char spool_size[EDIT_BUFFER_SIZE];
    char sent_key[MAX_KEY];
    bstrncpy(sent_key, jcr->sd_auth_key ? jcr->sd_auth_key : PLACEHOLDER_KEY);
    sd->fsend("JobId=%s job=%s job_name=%s client_name=%s type=%d level=%d FileSet=%s NoAttr=%d SpoolAttr=%d "
              "FileSetMD5=%s SpoolData=%d WritePartAfterJob=%d PreferMountedVols=%d SpoolSize=%s rerunning=%d "
              "VolSessionId=%d VolSessionTime=%d sd_client=%d Authorization=%s\n",
              edit_uint64(jcr->JobId, job_id), jcr->Job, wire_name(jcr->job).c_str(), wire_name(jcr->client).c_str(),
              jcr->getJobType(), jcr->getJobLevel(), wire_name(jcr->fileset).c_str(),
              jcr->pool && !jcr->pool->catalogfiles, jcr->job->spoolattributes, file_set_digest, jcr->spool_data,
              jcr->write_part_after_job, jcr->job->prefermountedvolumes, edit_int64(jcr->spool_size, spool_size),
              jcr->rerunning, jcr->VolSessionId, jcr->VolSessionTime, jcr->sd_client, sent_key);
    if (bget_dirmsg(sd) < 0) {
        Jmsg(jcr, M_FATAL, 0, "<stored: bad response to Job command: %s\n", sd->bstrerror());
        return false;
    }
    // Room for the 100 characters that %100s may read, and the NUL. The width in the format
    // doesn't follow MAX_KEY, so both have to be changed together.
    char key[MAX_KEY + 1];
    uint32_t session;
    uint32_t session_time;
    if (bsscanf(sd->msg, "3000 OK Job SDid=%d SDtime=%d Authorization=%100s\n", &session, &session_time, key) != 3) {
        Jmsg(jcr, M_FATAL, 0, "Storage daemon rejected Job command: %s\n", sd->msg);
        return false;
    }
    // jcr is changed only after all three values were read; a refused command leaves its session
    // numbers and key alone.
    jcr->VolSessionId = session;
    jcr->VolSessionTime = session_time;
    // From here on the daemon's key replaces the one that was sent, and the file daemon will be
    // given this one.
    set_key(jcr, key);
    explicit_bzero(key, sizeof(key));
    return true;
}

} // namespace

bool connect_to_storage_daemon(DirJcr* jcr, int retry_interval, int max_retry_time, int verbose) {
    // An open connection isn't authenticated again; the result only says whether the job may still
    // go on.
    if (jcr->store_bsock && !jcr->store_bsock->is_closed()) return !has_ended(jcr);

    // A job that both reads and writes connects to the storage it writes to.
    STORE* store = jcr->wstore ? jcr->wstore : jcr->rstore;
    const DIRECTOR* own = director_of(jcr->config);
    BSOCK* sd = jcr->store_bsock ? jcr->store_bsock : new_bsock();
    sd->set_source_address(own->dirsourceaddress);
    utime_t heartbeat = store->heartbeatinterval ? store->heartbeatinterval : own->heartbeatinterval;
    if (!sd->connect(jcr, retry_interval, max_retry_time, heartbeat, "Storage daemon", store->address, nullptr,
                     store->sdport, verbose)) {
        // Only a new socket is destroyed. One that jcr holds stays, so that a later call can use
        // it again.
        if (sd != jcr->store_bsock) sd->destroy();
        return false;
    }
    sd->res = &store->hdr;
    jcr->lock();
    jcr->store_bsock = sd;
    jcr->unlock();
    if (authenticate_storage_daemon(jcr, store) && !has_ended(jcr)) return true;
    // jcr already points to the socket, so it is closed but not destroyed. The next call sees that
    // it is closed and connects it anew.
    sd->close();
    return false;
}

// Asks about the storage's first device and returns 0 when no line gives a number. Lines other
// than the number go to the console, if there is one.
int32_t ask_drives(BSOCK* sd, const STORE* store, UAContext* ua) {
    int32_t drives = 0;
    sd->fsend("autochanger drives %s\n", wire_name(static_cast<const char*>(store->device->get(0))).c_str());
    while (bget_msg(sd) >= 0) {
        if (bsscanf(sd->msg, "drives=%d\n", &drives) == 1) continue;
        // Counts as one drive, but the line is still shown to the user.
        if (strncmp(sd->msg, "3998 ", 5) == 0) drives = 1; // the device belongs to no changer
        if (ua) ua->send_msg("%s", sd->msg);
    }
    return drives;
}

bool start_storage_daemon_job(DirJcr* jcr, alist* rstore, alist* wstore, bool send_bsr) {
    BSOCK* sd = jcr->store_bsock;
    SilenceLimit limit(sd);
    // Has to be noted before open_session, which stores a key in any session that succeeds.
    const bool has_session = jcr->sd_auth_key != nullptr; // of this run: its level has changed since
    if (jcr->reschedule_count && !has_session) cancel_earlier_session(jcr, sd);
    if (!open_session(jcr, sd)) return false;

    // A backup to a cloud that runs again has that location too, but nothing to read.
    if (rstore && is_bucket(jcr->BackupLocation)) {
        if (!send_cloud_list(jcr, sd)) return false;
    } else if (send_bsr && jcr->RestoreBootstrap) {
        // send_bootstrap_file only sends; the daemon's answer is read here.
        if (!send_bootstrap_file(jcr, sd) || !response(jcr, sd, "3000 OK bootstrap\n", "Bootstrap", true)) return false;
    }
    // Reading is reserved first because can_read needs the location of the earlier backup, which
    // reserve_to_write may overwrite.
    if (rstore && !reserve_to_read(jcr, sd, rstore)) return false;
    return !wstore || reserve_to_write(jcr, sd, wstore);
}

// Each line becomes a message, the end of the file BNET_EOD. Deletes a file that was made for this job alone.
bool send_bootstrap_file(DirJcr* jcr, BSOCK* sd) {
    if (!jcr->RestoreBootstrap) return true;
    File file = open_bootstrap_file(jcr);
    if (!file) return false;
    sd->fsend("bootstrap\n");
    POOL_MEM line(PM_MESSAGE);
    sd->start_gathering();
    // Ends at the end of the file, at a read error or when a line can't be sent. ferror and
    // stop_gathering tell these apart afterwards. The "%s" keeps a percent sign in a line from
    // being taken for a format.
    while (bfgets(*line.addr(), file.get()) && sd->fsend("%s", line.c_str())) {
    }
    bool complete = !ferror(file.get());
    if (!complete) {
        berrno error;
        Jmsg(jcr, M_FATAL, 0, "Error reading bootstrap file %s: ERR=%s\n", jcr->RestoreBootstrap, error.bstrerror());
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    }
    // Sent after a read error too, so that the daemon isn't left waiting for more lines.
    sd->signal(BNET_EOD);
    bool sent = sd->stop_gathering();
    // The file is deleted whether or not the sending worked, and the flag is cleared so that it
    // isn't deleted twice.
    if (jcr->unlink_bsr) {
        unlink(jcr->RestoreBootstrap);
        jcr->unlink_bsr = false;
    }
    return complete && sent;
}

bool run_storage_and_start_message_thread(DirJcr* jcr, BSOCK* sd) {
    // "run" has to go out before the thread starts, as the connection is the thread's from then
    // on.
    if (!sd->fsend("run")) return false;
    if (!start_storage_daemon_message_thread(jcr)) return false;
    DMSG(150, "Storage daemon connection OK\n");
    return true;
}

bool send_client_addr_to_sd(DirJcr* jcr) {
    const CLIENT* client = jcr->client;
    BSOCK* sd = jcr->store_bsock;
    SilenceLimit limit(sd);
    sd->fsend("client address=%s port=%d ssl=%d\n", client->address, client->fdport, tls_need(client));
    return response(jcr, sd, "3000 OK client command\n", "Client", true);
}

// Job and key come from the caller, not from jcr, so they can name the session of another job. The
// expected reply is the same text that a file daemon gives to this command.
bool send_store_addr_to_sd(DirJcr* jcr, const char* Job, const char* sd_auth_key, STORE* store,
                           const char* store_address, uint32_t store_port) {
    BSOCK* sd = jcr->store_bsock;
    sd->fsend("storage address=%s port=%d ssl=%d Job=%s Authentication=%s\n", store_address, store_port,
              tls_need(store), Job, sd_auth_key);
    if (response(jcr, sd, "2000 OK storage\n", "Storage", true)) return true;
    Jmsg(jcr, M_FATAL, 0, "Response failure: storeddr=%s:%d Job=%s\n", store_address, store_port, Job);
    return false;
}

BSOCK* open_sd_bsock(UAContext* ua) {
    DirJcr* jcr = ua->jcr;
    if (jcr->store_bsock && !jcr->store_bsock->is_closed()) return jcr->store_bsock;
    // Must be set when there is no open connection. connect_to_storage_daemon prefers wstore as
    // well, so the message names the storage that is really called.
    const STORE* store = jcr->wstore;
    ua->send_msg("Connecting to Storage daemon %s at %s:%d ...\n", store->hdr.name, store->address, store->sdport);
    if (connect_to_storage_daemon(jcr, 1, operator_patience, 0)) return jcr->store_bsock;
    ua->error_msg("Failed to connect to Storage daemon.\n");
    return nullptr;
}

void close_sd_bsock(UAContext* ua) {
    if (!ua->jcr->store_bsock) return;
    // Tells the daemon that the conversation is over, which has to happen before the socket is
    // freed.
    ua->jcr->store_bsock->signal(BNET_TERMINATE);
    ua->jcr->free_bsock(ua->jcr->store_bsock);
}
