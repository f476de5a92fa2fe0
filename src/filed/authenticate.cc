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
#include "lib/net/visitors.h"
#include "lib/text/scan.h"

static constexpr int debug = 50;
static constexpr int LOGIN_SECONDS = 600;
static constexpr int CALLER_SECONDS = 8;
static constexpr int LAST_CALLER_SECONDS = 30;
static constexpr int FAILURE_SECONDS = 6;
static constexpr int FD_VERSION = 5;

// What an empty password looks like in its stored form: who has no password lets nobody in.
static constexpr char MD5_OF_NOTHING[] = "d41d8cd98f00b204e9800998ecf8427e";

// Null when both sides can agree, else what is wrong.
static const char* tls_disagreement(int local_need, int remote_need) {
    if (local_need == remote_need || local_need == TLS_NEED_OK || remote_need == TLS_NEED_OK) return nullptr;
    DMSG(debug, "remote_need=%d local_need=%d\n", remote_need, local_need);
    return remote_need < local_need ? "Authorization problem: Remote server did not advertize required TLS support.\n"
                                    : "Authorization problem: Remote server requires TLS.\n";
}

template<class... Values>
static void report(FD_JCR* jcr, checked_format<Values...> format, Values... values) {
    if (may_report_visitor()) Jmsg(jcr, M_FATAL, 0, format, values...);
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
        report(jcr, "Bad Hello command from Director at %s: %.100s\n", who, dir->msg);
        return nullptr;
    }
    unbash_spaces(name);
    auto* director = reinterpret_cast<DIRRES*>(GetResWithName(R_DIRECTOR, name));
    if (!director) report(jcr, "Connection from unknown Director %s at %s rejected.\n", name, who);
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
        report(jcr, "Incorrect password given by Director at %s.\n", dir->who());
        return false;
    }
    const char* problem = tls_disagreement(TLS_NEED_NONE, remote_need);
    if (problem) Jmsg(jcr, M_FATAL, 0, "%s", problem);
    return !problem;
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
        pause_after_refusal(FAILURE_SECONDS, true);
        dir->fsend("%s", "2999 Authentication failed.\n");
        if (may_report_visitor()) EMSG(M_FATAL, 0, "Unable to authenticate Director\n");
        return false;
    }
    let_visitor_in();
    return dir->fsend("2000 OK Hello %d\n", FD_VERSION);
}

// --- A storage daemon -----------------------------------------------------------------------------------------------

// Null, or why the login failed; the text is empty when the job was interrupted.
static const char* log_in_to_storage(FD_JCR* jcr, BSOCK* sd) {
    int local_need = me->tls_authenticate ? TLS_NEED_REQUIRED : TLS_NEED_NONE;
    int remote_need = TLS_NEED_NONE, compatible = 1;
    if (jcr->is_job_canceled()) return "";
    if (!jcr->sd_auth_key || !*jcr->sd_auth_key) return "No authorization key for the Storage daemon.\n";
    sd->fsend("Hello Dozuze SD: Start Job %s %d\n", jcr->Job, FD_VERSION);
    DMSG(100, "Send to SD: %s\n", sd->msg);

    DMSG(40, "==== respond to SD challenge\n");
    bool ok = cram_md5_respond(sd, jcr->sd_auth_key, &remote_need, &compatible);
    if (!ok) {
        DMSG(debug, "cram_respond failed for SD: %s\n", jcr->Job);
    } else {
        DMSG(40, "==== Challenge SD\n");
        ok = cram_md5_challenge(sd, jcr->sd_auth_key, local_need, compatible);
        if (!ok) DMSG(debug, "cram_challenge failed for SD: %s\n", jcr->Job);
    }
    if (jcr->interrupted) return "";
    if (!ok) return "Authorization key rejected by Storage daemon.\nPlease see Software manual for help.\n";
    DMSG(40, "Authorization with SD is OK\n");
    if (const char* problem = tls_disagreement(local_need, remote_need)) return problem;
    if (local_need != TLS_NEED_NONE && remote_need != TLS_NEED_NONE) {
        if (!bnet_tls_client(me->tls_ctx, sd, nullptr)) return "TLS negotiation failed.\n";
        if (me->tls_authenticate) sd->free_tls(); // only the login is protected
    }
    int32_t version;
    if (sd->recv() > 0 && bsscanf(sd->msg, "3000 OK Hello %d", &version) == 1) return nullptr;
    return jcr->interrupted ? "" : "Storage daemon did not accept the job.\n";
}

bool authenticate_storagedaemon(FD_JCR* jcr) {
    BSOCK* sd = jcr->login_bsock;
    // One that has called has its answers ready, and the true one waits for a minute while others are tried.
    sd->start_timer(!jcr->sd_calls_client ? LOGIN_SECONDS : has_caller(jcr) ? CALLER_SECONDS : LAST_CALLER_SECONDS);
    const char* problem = log_in_to_storage(jcr, sd);
    sd->stop_timer();
    if (problem && *problem && jcr->sd_calls_client && has_caller(jcr)) {
        Jmsg(jcr, M_INFO, 0, "%s called as the Storage daemon of this job, but doesn't know its key.\n", sd->host());
        return false;
    }
    if (jcr->sd_auth_key) explicit_bzero(jcr->sd_auth_key, strlen(jcr->sd_auth_key));
    if (!problem) return true;
    if (*problem) {
        Jmsg(jcr, M_FATAL, 0, "%s", problem);
        pause_after_refusal(FAILURE_SECONDS, true);
    }
    return false;
}
