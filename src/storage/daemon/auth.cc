// Who is at the other end: a director that calls, whoever brings a job's data, and the storage daemon that this one
// calls to copy a job. Both sides prove the secret to each other, then TLS starts if both want it.
#include <strings.h>

#include <cstring>

#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/net/login.h"
#include "lib/net/tls.h"
#include "lib/net/visitors.h"
#include "lib/text/scan.h"
#include "storage/daemon/commands.h"
#include "storage/storage.h"

static constexpr int LOGIN_SECONDS = 600;
static constexpr int SD_VERSION = 3;
static constexpr int FD_VERSION = 10; // of the file daemon whose role this daemon takes towards another one

// What an empty password looks like in its stored form: who has no password lets nobody in.
static constexpr char MD5_OF_NOTHING[] = "d41d8cd98f00b204e9800998ecf8427e";

namespace {

// Interrupts a login that takes too long.
class LoginTimer {
public:
    explicit LoginTimer(BSOCK* peer) : peer_(peer) { peer_->start_timer(LOGIN_SECONDS); }
    ~LoginTimer() { peer_->stop_timer(); }
    LoginTimer(const LoginTimer&) = delete;
    LoginTimer& operator=(const LoginTimer&) = delete;

private:
    BSOCK* peer_;
};

// What this side wants of TLS; from the resource that stands for the peer.
struct TlsWish {
    int need;
    bool only_login; // the session ends with the login
    TLS_Context* context;
    alist* allowed_names;
};

template<class Resource>
TlsWish tls_wish(const Resource* resource) {
    int need = resource->tls_authenticate ? TLS_NEED_REQUIRED
               : !resource->tls_enable    ? TLS_NEED_NONE
               : resource->tls_require    ? TLS_NEED_REQUIRED
                                          : TLS_NEED_OK;
    return {need, resource->tls_authenticate, resource->tls_ctx,
            resource->tls_verify_peer ? resource->tls_allowed_cns : nullptr};
}

bool needs_agree(JCR* jcr, int local_need, int remote_need) {
    if (local_need == remote_need || local_need == TLS_NEED_OK || remote_need == TLS_NEED_OK) return true;
    Jmsg(jcr, M_FATAL, 0, "%s",
         remote_need < local_need ? "Authorization problem: Remote server did not advertize required TLS support.\n"
                                  : "Authorization problem: Remote server requires TLS.\n");
    return false;
}

using StartTls = bool(TLS_Context* context, BSOCK* socket, alist* allowed_names);

// True when both sides agree and TLS runs if it has to. A handshake that failed sets `failed`.
bool agree_on_tls(JCR* jcr, BSOCK* peer, const TlsWish& wish, int remote_need, StartTls* start, bool& failed) {
    if (!needs_agree(jcr, wish.need, remote_need)) return false;
    if (wish.need < TLS_NEED_OK || remote_need < TLS_NEED_OK) return true;
    if (!start(wish.context, peer, wish.allowed_names)) {
        failed = true;
        return false;
    }
    if (wish.only_login) peer->free_tls();
    return true;
}

} // namespace

template<class... Values>
static void report(JCR* jcr, checked_format<Values...> format, Values... values) {
    if (may_report_visitor()) Jmsg(jcr, M_FATAL, 0, format, values...);
}

// --- A director -----------------------------------------------------------------------------------------------------

// The resource that the hello names. Null: the job has a message.
static DIRECTORRES* greeted_director(SD_JCR* jcr, BSOCK* dir) {
    if (dir->msglen < 25 || dir->msglen > 500) {
        report(jcr, "Bad Hello command from Director at %s. Len=%d.\n", dir->host(), dir->msglen);
        return nullptr;
    }
    char name[MAX_NAME_LENGTH];
    int32_t version;
    if (bsscanf(dir->msg, "Hello SD: Dozuze Director %127s calling %d", name, &version) != 2 &&
        bsscanf(dir->msg, "Hello SD: Dozuze Director %127s calling", name) != 1) {
        report(jcr, "Bad Hello command from Director at %s: %.100s\n", dir->host(), dir->msg);
        return nullptr;
    }
    unbash_spaces(name);
    for (DIRECTORRES* director = next_director(nullptr); director; director = next_director(director)) {
        if (strcasecmp(director->hdr.name, name) == 0) return director;
    }
    report(jcr, "Connection from unknown Director %s at %s rejected.\nPlease see Software manual for help.\n", name,
           dir->host());
    return nullptr;
}

static bool log_in(SD_JCR* jcr, BSOCK* dir, const DIRECTORRES* director) {
    LoginTimer timer(dir);
    const TlsWish wish = tls_wish(director);
    const char* password = strcmp(director->password, MD5_OF_NOTHING) == 0 ? "" : director->password;
    int remote_need = TLS_NEED_NONE, compatible = 1;
    if (!cram_md5_challenge(dir, password, wish.need, compatible) ||
        !cram_md5_respond(dir, password, &remote_need, &compatible)) {
        report(jcr, "Incorrect password given by Director.\nPlease see Software manual for help.\n");
        return false;
    }
    bool failed = false;
    if (agree_on_tls(jcr, dir, wish, remote_need, bnet_tls_server, failed)) return true;
    if (failed) Jmsg(jcr, M_FATAL, 0, "TLS negotiation failed with DIR at \"%s:%d\"\n", dir->host(), dir->port());
    return false;
}

bool authenticate_director(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    jcr->director = greeted_director(jcr, dir);
    if (jcr->director && log_in(jcr, dir, jcr->director)) {
        let_visitor_in();
        return dir->fsend("3000 OK Hello %d\n", SD_VERSION);
    }
    dir->fsend("3999 No go\n");
    if (may_report_visitor()) EMSG(M_ERROR, 0, "Unable to authenticate Director at %s.\n", dir->host());
    pause_after_refusal(5);
    return false;
}

// --- A job's data ---------------------------------------------------------------------------------------------------

bool authenticate_filed(JCR* jcr, BSOCK* fd, const char* key, int fd_version, const std::function<bool()>& is_awaited) {
    LoginTimer timer(fd);
    const TlsWish wish = tls_wish(me);
    int remote_need = TLS_NEED_NONE, compatible = 1;
    bool failed = false;
    bool ok = key && *key && cram_md5_challenge(fd, key, wish.need, compatible) && is_awaited() &&
              cram_md5_respond(fd, key, &remote_need, &compatible) &&
              agree_on_tls(jcr, fd, wish, remote_need, bnet_tls_server, failed);
    if (failed) Jmsg(jcr, M_FATAL, 0, "TLS negotiation failed with FD at \"%s:%d\"\n", fd->host(), fd->port());
    if (!ok) {
        report(jcr,
               "Incorrect authorization key from File daemon at %s rejected.\nPlease see Software manual for help.\n",
               fd->host());
        return false;
    }
    let_visitor_in();
    return fd_version <= 4 || fd->fsend("3000 OK Hello %d\n", SD_VERSION);
}

// --- Another storage daemon -----------------------------------------------------------------------------------------

static bool log_in_to_storage(SD_JCR* jcr, BSOCK* sd, const char* Job) {
    LoginTimer timer(sd);
    TlsWish wish = tls_wish(me);
    wish.need = wish.only_login ? TLS_NEED_REQUIRED : TLS_NEED_NONE;
    wish.allowed_names = nullptr;
    if (jcr->is_job_canceled()) return false;

    char name[MAX_NAME_LENGTH];
    bstrncpy(name, Job);
    bash_spaces(name);
    sd->fsend("Hello Dozuze SD: Start Job %s %d %d\n", name, FD_VERSION, SD_VERSION);
    int remote_need = TLS_NEED_NONE, compatible = 0;
    const char* key = jcr->sd_auth_key;
    bool ok = key && *key && cram_md5_respond(sd, key, &remote_need, &compatible);
    if (ok && jcr->is_job_canceled()) return false;
    if (!ok || !cram_md5_challenge(sd, key, wish.need, compatible)) {
        Jmsg(jcr, M_FATAL, 0, "Authorization key rejected by Storage daemon.\nPlease see Software manual for help.\n");
        return false;
    }
    bool failed = false;
    if (!agree_on_tls(jcr, sd, wish, remote_need, bnet_tls_client, failed)) {
        if (failed) Jmsg(jcr, M_FATAL, 0, "TLS negotiation failed.\n");
        return false;
    }
    return sd->recv() > 0; // its greeting; any version will do
}

bool authenticate_storagedaemon(SD_JCR* jcr, const char* Job) {
    bool ok = log_in_to_storage(jcr, jcr->store_bsock, Job);
    set_job_key(jcr, nullptr);
    if (ok) return true;
    // Failures are paid for one at a time, so that many connections don't make guessing faster.
    static pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    MutexGuard guard(mutex);
    bmicrosleep(6, 0);
    return false;
}
