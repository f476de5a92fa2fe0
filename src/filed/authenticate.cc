// Who is at the other end: the login of a director, and the login to the storage daemon of a job. No secret, and
// nothing that one could be guessed from, reaches a message or a debug line.
#include <cstring>

#include "config/res.h"
#include "filed/filed.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/net/login.h"
#include "lib/net/socket.h"
#include "lib/net/tls.h"
#include "lib/text/scan.h"

static constexpr int debug = 50;
static constexpr int LOGIN_SECONDS = 600;
static constexpr int FAILURE_SECONDS = 6;
static constexpr int FD_VERSION = 5;

// What an empty password looks like in its stored form: who has no password lets nobody in.
static constexpr char MD5_OF_NOTHING[] = "d41d8cd98f00b204e9800998ecf8427e";

// Failed logins are paid for one at a time, so that many connections don't make guessing faster.
static void pay_for_failure() {
    static pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    MutexGuard guard(mutex);
    bmicrosleep(FAILURE_SECONDS, 0);
}

static bool tls_needs_agree(JCR* jcr, int local_need, int remote_need) {
    if (local_need == remote_need || local_need == TLS_NEED_OK || remote_need == TLS_NEED_OK) return true;
    Jmsg(jcr, M_FATAL, 0, "%s",
         remote_need < local_need ? "Authorization problem: Remote server did not advertize required TLS support.\n"
                                  : "Authorization problem: Remote server requires TLS.\n");
    DMSG(debug, "remote_need=%d local_need=%d\n", remote_need, local_need);
    return false;
}

// --- A director -----------------------------------------------------------------------------------------------------

// The resource that the hello names. Null: the job has a message.
static DIRRES* find_director(FD_JCR* jcr, BSOCK* dir) {
    char who[128];
    if (dir->get_peer(who, sizeof(who)) != 0) bstrncpy(who, dir->who());

    char name[1001]; // as much as the scanner takes for a word
    int32_t version;
    if (bsscanf(dir->msg, "Hello Director %s calling %d", name, &version) != 2 &&
        bsscanf(dir->msg, "Hello Director %s calling", name) != 1) {
        Jmsg(jcr, M_FATAL, 0, "Bad Hello command from Director at %s: %.100s\n", who, dir->msg);
        return nullptr;
    }
    unbash_spaces(name);
    auto* director = reinterpret_cast<DIRRES*>(GetResWithName(R_DIRECTOR, name));
    if (!director) {
        Jmsg(jcr, M_FATAL, 0, "Connection from unknown Director %s at %s rejected.\n", name, who);
    }
    return director;
}

static bool log_in(FD_JCR* jcr, BSOCK* dir, const DIRRES* director) {
    const char* password = strcmp(director->password, MD5_OF_NOTHING) == 0 ? "" : director->password;
    int remote_need = TLS_NEED_NONE, compatible = 1;
    bool ok = !jcr->is_job_canceled() && cram_md5_challenge(dir, password, TLS_NEED_NONE, compatible);
    if (!ok) {
        DMSG(debug, "cram_auth challenge failed for Director %s\n", director->hdr.name);
    } else if (!cram_md5_respond(dir, password, &remote_need, &compatible)) {
        DMSG(debug, "cram_get_auth respond failed for Director: %s\n", director->hdr.name);
        ok = false;
    }
    if (!ok) {
        Jmsg(jcr, M_FATAL, 0, "Incorrect password given by Director at %s.\n", dir->who());
        return false;
    }
    return tls_needs_agree(jcr, TLS_NEED_NONE, remote_need);
}

bool authenticate_director(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    jcr->director = find_director(jcr, dir);
    bool ok = false;
    if (jcr->director) {
        dir->start_timer(LOGIN_SECONDS);
        ok = log_in(jcr, dir, jcr->director);
        dir->stop_timer();
    }
    if (!ok) {
        pay_for_failure();
        dir->fsend("%s", "2999 Authentication failed.\n");
        EMSG(M_FATAL, 0, "Unable to authenticate Director\n");
        return false;
    }
    return dir->fsend("2000 OK Hello %d\n", FD_VERSION);
}

// --- A storage daemon -----------------------------------------------------------------------------------------------

static bool log_in_to_storage(FD_JCR* jcr, BSOCK* sd) {
    int local_need = me->tls_authenticate ? TLS_NEED_REQUIRED : TLS_NEED_NONE;
    int remote_need = TLS_NEED_NONE, compatible = 1;
    if (jcr->is_job_canceled()) return false;
    if (!jcr->sd_auth_key || !*jcr->sd_auth_key) {
        Jmsg(jcr, M_FATAL, 0, "No authorization key for the Storage daemon.\n");
        return false;
    }
    sd->fsend("Hello Dozuze SD: Start Job %s %d\n", jcr->Job, FD_VERSION);
    DMSG(100, "Send to SD: %s\n", sd->msg);

    bool ok = cram_md5_respond(sd, jcr->sd_auth_key, &remote_need, &compatible);
    if (!ok) {
        DMSG(debug, "cram_respond failed for SD: %s\n", jcr->Job);
    } else if (!cram_md5_challenge(sd, jcr->sd_auth_key, local_need, compatible)) {
        DMSG(debug, "cram_challenge failed for SD: %s\n", jcr->Job);
        ok = false;
    }
    if (jcr->interrupted) return false;
    if (!ok) {
        Jmsg(jcr, M_FATAL, 0, "Authorization key rejected by Storage daemon.\nPlease see Software manual for help.\n");
        return false;
    }
    DMSG(40, "Authorization with SD is OK\n");
    if (!tls_needs_agree(jcr, local_need, remote_need)) return false;
    if (local_need != TLS_NEED_NONE && remote_need != TLS_NEED_NONE) {
        if (!bnet_tls_client(me->tls_ctx, sd, nullptr)) {
            Jmsg(jcr, M_FATAL, 0, "TLS negotiation failed.\n");
            return false;
        }
        if (me->tls_authenticate) sd->free_tls(); // only the login is protected
    }
    int32_t version;
    if (sd->recv() <= 0 || bsscanf(sd->msg, "3000 OK Hello %d", &version) != 1) {
        if (!jcr->interrupted) Jmsg(jcr, M_FATAL, 0, "Storage daemon did not accept the job.\n");
        return false;
    }
    return true;
}

bool authenticate_storagedaemon(FD_JCR* jcr) {
    BSOCK* sd = jcr->login_bsock;
    sd->start_timer(LOGIN_SECONDS);
    bool ok = log_in_to_storage(jcr, sd);
    sd->stop_timer();
    if (jcr->sd_auth_key) explicit_bzero(jcr->sd_auth_key, strlen(jcr->sd_auth_key));
    if (!ok && !jcr->interrupted) pay_for_failure();
    return ok;
}
