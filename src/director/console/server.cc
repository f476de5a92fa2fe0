// The director's port: the listener, the session that serves one connection from its first message to its end, the
// login of a text console, and the session's way to a catalog.
#include <pthread.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <ctime>

#include "config/res.h"
#include "director/console/commands.h"
#include "director/director.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "director/job/own_challenges.h"
#include "director/mgmt/mgmt.h"
#include "lib/core/system.h"
#include "lib/core/version.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/login.h"
#include "lib/net/server.h"
#include "lib/net/tls.h"
#include "lib/net/visitors.h"
#include "lib/text/scan.h"
#include "lib/text/shown_name.h"

namespace {

// Bounds the connections that are not let in yet. Those that are in count against the Places in
// welcome.
constexpr size_t MAX_STRANGERS = 100;
constexpr int CONSOLE_PROTOCOL_VERSION = 1;
constexpr int FIRST_MESSAGE_SECONDS = 30;
constexpr int LOGIN_SECONDS = 60;
constexpr int MANAGEMENT_LOGIN_SECONDS = 600; // its user may still be typing the password
constexpr int REFUSAL_PAUSE = 5;              // seconds

// "Hello ", a name of one character and " calling" make 6 + 1 + 8 = 15 bytes, or 16 with a line
// end.
constexpr int SHORTEST_HELLO = 16;
// With a name of 127 characters the same sum is 141, or 142 with a line end, so the longest name
// fits only without a version number.
constexpr int LONGEST_HELLO = 142;

workq_t ua_workq;
pthread_t listener;
// Tells term_ua_server whether `listener` holds a thread at all.
bool listening = false;

void* connect_thread(void* addresses) {
    set_jcr_in_tsd(NO_JCR_MARKER);
    // Sets no bound of its own on the clients; Visitor and Places do that for each connection.
    bnet_thread_server(static_cast<dlist*>(addresses), INT_MAX, &ua_workq, handle_UA_client_request);
    return nullptr;
}

// Interrupts a peer that keeps a worker waiting.
class PeerTimer {
public:
    // The timer runs exactly as long as the object lives, so every return stops it. A copy would
    // stop it a second time, hence no copying.
    PeerTimer(BSOCK* peer, int seconds) : peer_(peer) { peer_->start_timer(seconds); }
    ~PeerTimer() { peer_->stop_timer(); }
    PeerTimer(const PeerTimer&) = delete;
    PeerTimer& operator=(const PeerTimer&) = delete;

private:
    BSOCK* peer_;
};

} // namespace

void start_UA_server(dlist* addresses) {
    static dlist* remembered = nullptr;
    // The addresses of the first call stay in use; those of a later call are ignored.
    if (!remembered) remembered = addresses;
    // pthread functions return their error and don't set errno, so the code is handed to
    // bstrerror.
    if (int error = pthread_create(&listener, nullptr, connect_thread, remembered)) {
        berrno be;
        EMSG(M_ABORT, 0, "Cannot create UA thread: %s\n", be.bstrerror(error));
    }
    // Nobody joins the thread. Its id is kept for the request to stop.
    pthread_detach(listener);
    listening = true;
}

void term_ua_server() {
    if (listening) bnet_stop_thread_server(listener);
}

// --- The session's records ------------------------------------------------------------------------------------------

// Without a base name the record isn't named yet.
DirJcr* new_control_jcr(const char* base_name, int job_type) {
    // Makes the record of something that isn't a backup job but needs the surroundings of one,
    // such as a console session. The caller owns it and ends it with free_jcr.
    DirJcr* jcr = new_dir_jcr();
    // Any Job resource will do for the defaults. Type, level and status are set after it, so that
    // those of the Job don't stay.
    if (RES* job = first_resource(jcr->config, R_JOB)) set_jcr_defaults(jcr, reinterpret_cast<JOB*>(job));
    bfree_and_null(jcr->sd_auth_key);
    // Replaces the key that the record came with, which is freed first.
    jcr->sd_auth_key = bstrdup(PLACEHOLDER_KEY);
    if (base_name) create_unique_job_name(jcr, base_name);
    jcr->sched_time = jcr->start_time = time(nullptr);
    jcr->setJobType(job_type);
    jcr->setJobLevel(L_NONE);
    jcr->forceJobStatus(JS_RUNNING);
    // Zero marks the record as no job: the selection of running jobs passes over it.
    jcr->JobId = 0;
    return jcr;
}

// The memory comes zeroed, so whatever isn't set here starts as null, zero or false.
UAContext* new_ua_context(DirJcr* jcr) {
    auto* ua = static_cast<UAContext*>(bcalloc(1, sizeof(UAContext)));
    ua->jcr = jcr;
    // A connection that the record already has is borrowed. Keeping it in job_db as well is how
    // close_db knows not to close it.
    ua->db = ua->common_db = ua->job_db = jcr->db;
    if (jcr->db) ua->catalog = jcr->catalog;
    ua->cmd = get_pool_memory(PM_FNAME);
    ua->args = get_pool_memory(PM_FNAME);
    ua->errmsg = get_pool_memory(PM_FNAME);
    ua->cmd[0] = ua->args[0] = ua->errmsg[0] = 0;
    ua->verbose = true;
    ua->automount = true;
    return ua;
}

// Needs ua->jcr to be alive, since closing the catalog uses it. The record itself isn't freed
// here; the caller does that afterwards. The socket goes with the context.
void free_ua_context(UAContext* ua) {
    close_db(ua);
    free_pool_memory(ua->cmd);
    free_pool_memory(ua->args);
    free_pool_memory(ua->errmsg);
    clear_prompts(ua);
    bfree_and_null(ua->prompts);
    bfree_and_null(ua->prompt_values);
    if (ua->sock) ua->sock->destroy();
    bfree(ua);
}

// --- One connection -------------------------------------------------------------------------------------------------

namespace {

// After a reload the session goes on with the new configuration: what it had from the old one is looked up again, so
// that a connection that lasts for months doesn't keep every configuration of that time alive. Only its Console's
// rights stay those of its login.
void follow_configuration(UAContext* ua) {
    // Replaces ua->jcr when the configuration has changed, so a copy of that pointer must not be
    // kept across this call.
    if (is_current_configuration(ua->jcr->config)) return;
    DirJcr* old = ua->jcr;
    DirJcr* fresh = new_control_jcr("-Console-", old->getJobType());
    set_jcr_in_tsd(NO_JCR_MARKER);
    fresh->gui = old->gui;
    // Has to come before ua->jcr changes, as the connection was opened with the old record and is
    // noted there.
    close_db(ua); // the new Catalog may be another database
    if (ua->catalog)
        ua->catalog = reinterpret_cast<CAT*>(find_resource(fresh->config, R_CATALOG, ua->catalog->hdr.name));
    ua->jcr = fresh;
    // Comes last, because the old record holds the configuration that the name of the Catalog was
    // just read from.
    free_jcr(old);
}

// With automatic display the messages are shown at once; otherwise the user gets one notice, and
// user_notified holds back the next until messages have been shown. A session with an interface
// gets a signal it can read in place of the sentence.
void tell_about_messages(UAContext* ua) {
    if (!console_msg_pending || !acl_access_ok(ua, COMMAND_ACL, "messages")) return;
    if (ua->auto_display) {
        if (has_hung_up(ua)) return; // they wait for somebody who sees them
        pm_strcpy(ua->cmd, "messages");
        qmessagescmd(ua, ua->cmd);
        ua->user_notified = false;
    } else if (!ua->gui && !ua->user_notified) {
        ua->api != 0 ? ua->signal(BNET_MESSAGES_WAITING) : ua->send_msg("You have messages.\n");
        ua->user_notified = true;
    }
}

void run_command_line(UAContext* ua) {
    // The command works on its own copy, because the socket's buffer is used again when the
    // command asks a question or sends its reply.
    pm_strcpy(ua->cmd, ua->sock->msg);
    parse_ua_args(ua);
    if (ua->argc > 0 && ua->argk[0][0] == '.') {
        do_a_dot_command(ua);
    } else {
        do_a_command(ua);
    }
    // Messages that the command left for later go out before the end of the reply.
    dequeue_messages(ua->jcr);
    if (ua->quit) return;
    tell_about_messages(ua);
    // Marks the end of the reply for a text console; with an api mode the mark isn't sent here.
    if (ua->api == 0) ua->signal(BNET_EOD);
}

// Serves what the connection has just received.
void serve_message(UAContext* ua) {
    // Done before and after the message: before, so that the command sees the current
    // configuration; after, so that an idle session doesn't hold on to the one that a reload
    // during the command has replaced.
    follow_configuration(ua);
    // Whatever the message makes the session point to stays until the session has caught up with the configuration.
    ConfigurationHold hold(ua->jcr->config);
    ua->jcr->forceJobStatus(JS_RUNNING); // a failed query of an earlier command must not make the next one give up
    // True means that the message was one of the management protocol and is dealt with. Anything
    // else is a command line, which a management connection may send only once it is logged in;
    // before that it ends the session.
    if (!handle_sock_message(ua)) {
        if (ua->conn_kind == ConnectionKind::management && !ua->mgmt_logged_in) {
            ua->quit = true;
        } else {
            run_command_line(ua);
        }
        // A command may have switched to a connection of its own through open_new_client_db. The
        // next one starts from the common one again.
        ua->db = ua->common_db;
    }
    follow_configuration(ua);
}

// Decides by the first message what the connection is, and lets a console in. False: the connection is over.
bool begin_session(UAContext* ua) {
    {
        // The block ends the timer with the first message, so that the login, which has its own,
        // isn't cut short by it.
        PeerTimer timer(ua->sock, FIRST_MESSAGE_SECONDS);
        if (ua->sock->recv() < 0) return false;
    }
    // The login keeps pointers into the resources of this configuration, which a reload must not
    // take away meanwhile.
    ConfigurationHold hold(ua->jcr->config);
    if (handle_sock_message(ua)) {
        ua->conn_kind = ConnectionKind::management;
        follow_configuration(ua);
        return true;
    }
    ua->conn_kind = ConnectionKind::console;
    return authenticate_user_agent(ua);
}

// Keep-alives alone don't keep a place for somebody who never logs in.
int32_t receive(UAContext* ua, time_t begin) {
    // Consoles have logged in by now, so they may stay silent for as long as they like.
    if (ua->conn_kind != ConnectionKind::management || ua->mgmt_logged_in) return ua->sock->recv();
    // Counts from the start of the session, not from the last message: 590 seconds after it 10 are
    // left, whatever has arrived in between.
    auto left = static_cast<int>(begin + MANAGEMENT_LOGIN_SECONDS - time(nullptr));
    // Past the deadline the difference is zero or negative and becomes 1, so the timer still
    // fires. The upper bound matters if the clock was set back and the difference exceeds 600.
    PeerTimer timer(ua->sock, std::clamp(left, 1, MANAGEMENT_LOGIN_SECONDS));
    return ua->sock->recv();
}

// Only now the session takes a place and a name: there are 60 names a second, and jobs wait for theirs.
void welcome(UAContext* ua) {
    // Made once, at the first login, and kept to the end of the process. A changed limit in a
    // reloaded configuration has no effect on it.
    static auto& places = *new Places(static_cast<int>(director->maximumconsoleconnections));
    let_visitor_in(&places);
    create_unique_job_name(ua->jcr, "-Console-");
}

void serve_session(UAContext* ua) {
    // Taken before the first message, so waiting for that counts towards the time for a management
    // login.
    const time_t begin = time(nullptr);
    if (!begin_session(ua)) return;
    bool is_welcome = false;
    while (!ua->quit) {
        // A console gets here only after its login, but a management connection logs in by
        // messages served in this loop. So the check is repeated on each round until it succeeds
        // once.
        if (!is_welcome && (ua->conn_kind == ConnectionKind::console || ua->mgmt_logged_in)) {
            welcome(ua);
            is_welcome = true;
        }
        ua->signal_kind(BNET_READY_PROMPT);
        if (receive(ua, begin) >= 0) {
            serve_message(ua);
        } else if (ua->sock->is_stop()) {
            return;
        } else {
            ua->sock->signal(BNET_POLL);
        }
    }
}

} // namespace

// Owns the session from the accepted socket to the end. The record starts without a name, which
// welcome gives it after the login.
void* handle_UA_client_request(void* socket) {
    auto* peer = static_cast<BSOCK*>(socket);
    peer->suppress_error_messages(true); // a console may go at any time
    Visitor visitor(peer, MAX_STRANGERS);
    UAContext* ua = new_ua_context(new_control_jcr(nullptr, JT_CONSOLE));
    set_jcr_in_tsd(NO_JCR_MARKER);
    ua->sock = peer;
    // ua->console_res points into this configuration even after follow_configuration has moved on,
    // so it stays pinned for the whole session.
    ConfigGeneration* login = pin_configuration(ua->jcr->config); // has the Console that logs in
    serve_session(ua);
    // Read again from the context, because a reload may have replaced the record that the session
    // began with. The context is freed first, as it still uses the record to close its catalog.
    DirJcr* jcr = ua->jcr;
    free_ua_context(ua);
    free_jcr(jcr);
    unpin_configuration(login);
    return nullptr;
}

// --- Login of a console ---------------------------------------------------------------------------------------------

namespace {

// What a login needs, in one form for the director's own entry and for a Console. The pointers
// belong to the resource, so its configuration must be held while an Account is in use.
struct Account {
    const char* password;
    int tls_need;
    bool tls_only_for_login;
    TLS_Context* tls_context;
    alist* allowed_names; // of the peer's certificate; null: any
};

template<class T>
Account account_of(const T* resource) {
    // TLS for the login alone still has to happen, so it counts as required whatever the other
    // settings say.
    int need = resource->tlsauthenticate ? TLS_NEED_REQUIRED : tls_need(resource);
    return {resource->password, need, resource->tlsauthenticate, resource->tls_ctx,
            resource->tlsverifypeer ? resource->tlsallowedcn : nullptr};
}

// The needs are ordered none, ok, required. Required against none fails in either direction. If
// one side says ok, the other decides: ok with none stays plain, ok with required uses TLS. Two
// sides that both say ok use it as well.
bool agree_on_tls(BSOCK* peer, const Account& account, int remote_need) {
    bool flexible = account.tls_need == TLS_NEED_OK || remote_need == TLS_NEED_OK;
    if (remote_need < account.tls_need && !flexible) {
        EMSG(M_FATAL, 0, "Authorization problem: Remote client did not advertise required TLS support.\n");
        return false;
    }
    if (remote_need > account.tls_need && !flexible) {
        EMSG(M_FATAL, 0, "Authorization problem: Remote client requires TLS.\n");
        return false;
    }
    if (account.tls_need == TLS_NEED_NONE || remote_need == TLS_NEED_NONE) return true;
    if (!bnet_tls_server(account.tls_context, peer, account.allowed_names)) {
        EMSG(M_ERROR, 0, "TLS negotiation failed.\n");
        return false;
    }
    // The encryption covers the handshake only; from here on the connection is plain.
    if (account.tls_only_for_login) peer->free_tls();
    return true;
}

// The order is part of the protocol. The peer proves first that it knows the password, then the
// director does, and that second step brings the peer's TLS need, without which agree_on_tls can't
// decide. One timer covers all three.
bool log_in(BSOCK* peer, const Account& account) {
    PeerTimer timer(peer, LOGIN_SECONDS);
    int remote_need = TLS_NEED_NONE;
    int compatible = 0;
    return cram_md5_challenge(peer, account.password, account.tls_need, 1, &own_challenges) &&
           cram_md5_respond(peer, account.password, &remote_need, &compatible, &own_challenges) &&
           agree_on_tls(peer, account, remote_need);
}

// The name in a hello. False: it is none.
bool read_hello(BSOCK* peer, char (&name)[MAX_NAME_LENGTH]) {
    // Checked before the text is scanned. A negative length, as signals have, fails here too.
    if (peer->msglen < SHORTEST_HELLO || peer->msglen > LONGEST_HELLO) {
        // This only decides whether the log gets a line; the hello is refused in either case.
        if (may_report_visitor()) {
            EMSG(M_ERROR, 0, "UA Hello from %s:%s:%d is invalid. Len=%d\n", peer->who(), peer->host(), peer->port(),
                 peer->msglen);
        }
        return false;
    }
    int32_t version;
    // The longer form is tried first. The version is read but not used, and a hello without one is
    // just as good. The width 127 leaves a byte for the terminating zero.
    if (bsscanf(peer->msg, "Hello %127s calling %d", name, &version) == 2 ||
        bsscanf(peer->msg, "Hello %127s calling", name) == 1) {
        return true;
    }
    if (may_report_visitor()) {
        EMSG(M_ERROR, 0, "UA Hello from %s:%s:%d is invalid. Got: %.100s\n", peer->who(), peer->host(), peer->port(),
             shown_name(peer->msg));
    }
    return false;
}

} // namespace

bool authenticate_user_agent(UAContext* ua) {
    BSOCK* peer = ua->sock;
    char name[MAX_NAME_LENGTH];
    if (!read_hello(peer, name)) return false;

    const DIRECTOR* me = director_of(ua->jcr->config);
    bool known;
    CONSOLE* console = nullptr;
    // This name stands for the console without a Console resource. It logs in with the director's
    // own password, and console_res stays null for it.
    if (strcmp(name, "*UserAgent*") == 0) {
        known = log_in(peer, account_of(me));
    } else {
        // The scan stops at a space, so names travel with their spaces replaced. They must be
        // restored before the resource can be found.
        unbash_spaces(name);
        console = reinterpret_cast<CONSOLE*>(find_resource(ua->jcr->config, R_CONSOLE, name));
        known = console && log_in(peer, account_of(console));
    }
    if (!known) {
        peer->fsend("1999 You are not authorized.\n");
        if (may_report_visitor()) {
            EMSG(M_ERROR, 0, "Unable to authenticate console \"%s\" at %s:%s:%d.\n", shown_name(name), peer->who(),
                 peer->host(), peer->port());
        }
        pause_after_refusal(REFUSAL_PAUSE);
        return false;
    }
    // Set only after the login has succeeded. From here on the access lists of this Console apply
    // to the session.
    ua->console_res = console;
    peer->fsend("1000 OK: %d %s Version: %s (%s)\n", CONSOLE_PROTOCOL_VERSION, me->hdr.name, DOZUZE_VERSION,
                DOZUZE_BUILD_DATE);
    return true;
}

// --- The session's catalog ------------------------------------------------------------------------------------------

bool open_db(UAContext* ua) {
    // A session has up to two connections: the common one, kept from command to command, and its
    // own one for work that mustn't share it. An open one is used again.
    ua->db = ua->want_own_db ? ua->own_db : ua->common_db;
    if (ua->db) return true;
    // Keeps a Catalog chosen by an earlier command; a default is looked for only when there is
    // none.
    if (!ua->catalog) ua->catalog = get_catalog_resource(ua);
    const CAT* catalog = ua->catalog;
    if (!catalog) {
        ua->error_msg("Could not find a Catalog resource\n");
        return false;
    }
    ua->jcr->catalog = ua->catalog;
    B_DB* db = db_init_database(ua->jcr, catalog->dbdriver, catalog->dbname, catalog->dbuser, catalog->password,
                                catalog->address, catalog->dbport, catalog->dbsocket,
                                ua->want_own_db || catalog->multipleconnections != 0, catalog->disablebatchinsert);
    if (!db || !db_open_database(ua->jcr, db)) {
        ua->error_msg("Could not open catalog database \"%s\".\n", catalog->dbname);
        if (db) ua->error_msg("%s", db_strerror(db));
        db_close_database(ua->jcr, db);
        // Also closes what was open before, so after a failure the session has no connection and
        // the next open_db starts anew.
        close_db(ua);
        return false;
    }
    ua->db = db;
    // The record of a job that lent its connection keeps that one.
    if (!ua->job_db) ua->jcr->db = db;
    (ua->want_own_db ? ua->own_db : ua->common_db) = db;
    // A management console waits for its reply.
    if (ua->api == 0 && ua->conn_kind != ConnectionKind::management)
        ua->send_msg("Using Catalog \"%s\"\n", catalog->hdr.name);
    return true;
}

// A borrowed connection is only forgotten, since it belongs to the job; the others are closed. The
// pointers are cleared, so a second call finds nothing left to close.
void close_db(UAContext* ua) {
    if (!ua->job_db) ua->jcr->db = nullptr;
    if (ua->common_db != ua->job_db) db_close_database(ua->jcr, ua->common_db);
    db_close_database(ua->jcr, ua->own_db);
    ua->db = ua->common_db = ua->own_db = nullptr;
}

static bool use_catalog(UAContext* ua, CAT* catalog) {
    // Without this open_db would find the connection to the earlier Catalog open and use it for
    // the new one.
    if (ua->catalog && ua->catalog != catalog) close_db(ua);
    ua->catalog = catalog;
    return open_db(ua);
}

// Finds the Catalog by the arguments, in the order catalog, client, job. A barred name ends the
// search with an error, while an unknown one passes on to the next argument. If none leads to a
// Catalog, the session's current or default one is opened.
bool open_client_db(UAContext* ua) {
    auto may_use = [ua](int acl, const char* kind, const char* name) {
        if (acl_access_ok(ua, acl, name)) return true;
        ua->error_msg("No authorization for %s \"%s\"\n", kind, name);
        return false;
    };
    if (const char* name = value_of_arg(ua, "catalog")) {
        if (!may_use(CATALOG_ACL, "Catalog", name)) return false;
        if (RES* catalog = GetResWithName(R_CATALOG, name)) return use_catalog(ua, reinterpret_cast<CAT*>(catalog));
    }
    CLIENT* client = nullptr;
    if (const char* name = value_of_arg(ua, "client")) {
        if (!may_use(CLIENT_ACL, "Client", name)) return false;
        client = reinterpret_cast<CLIENT*>(GetResWithName(R_CLIENT, name));
    }
    if (!client) {
        const char* name = value_of_arg(ua, "job");
        if (!name) return open_db(ua);
        if (!may_use(JOB_ACL, "Job", name)) return false;
        auto* job = reinterpret_cast<JOB*>(GetResWithName(R_JOB, name));
        if (!job) return open_db(ua);
        client = job->client;
    }
    if (!client || !client->catalog) return open_db(ua);
    // A Catalog reached through a client needs the same permission as one named directly.
    if (!may_use(CATALOG_ACL, "Catalog", client->catalog->hdr.name)) return false;
    return use_catalog(ua, client->catalog);
}

bool open_new_client_db(UAContext* ua) {
    // The wish holds for this one call. Afterwards ua->db is the separate connection until the
    // command ends, and serve_message then returns to the common one.
    ua->want_own_db = true;
    bool open = open_client_db(ua);
    ua->want_own_db = false;
    return open;
}
