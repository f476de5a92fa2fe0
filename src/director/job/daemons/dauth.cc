// The login of the director at a storage or file daemon. Both go the same way, so one function does it and says how far
// it came; what a job is told about a failure differs.
#include "director/job/daemon_links.h"
#include "director/job/own_challenges.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/net/login.h"
#include "lib/net/tls.h"
#include "lib/text/scan.h"

#include <cctype>
#include <string>
#include <string_view>

// Logs the director in at a storage or file daemon and, for a job, reports why that failed. A
// caller packs password, TLS need and wording into an Account, and log_in() runs one exchange:
// hello, an answer to the daemon's challenge, a challenge of its own, TLS if the two needs lead to
// it, then the welcome line. The order is part of the protocol, because each step reads what the
// daemon sends next on the same socket. The result is a Login value, which the two job functions
// turn into a fatal message and authenticate_to_daemon() reduces to yes or no.
OpenChallenges& own_challenges = *new OpenChallenges; // never destroyed: logins may go on while the process ends

namespace {

constexpr int LOGIN_TIME = 600; // seconds for the whole exchange of a job
constexpr int DIRECTOR_PROTOCOL_VERSION = 1;

// Each value but done names the step that ended the exchange. The switches of both job functions
// have no default, so a new value needs a case in each; without one the job would fail with no
// message.
enum class Login { done, hello_not_sent, refused, tls_not_offered, tls_not_allowed, tls_failed, no_reply, rejected };

struct Protocol {
    const char* greeting;           // in front of "Director" in the hello line
    std::string_view welcome;       // the daemon's answer, but for its version
    const char *answer, *challenge; // the two halves of the proof, as the debug output calls them
};
// The greeting ends in a blank because it stands directly before "Director": a storage daemon gets
// "Hello SD: Dozuze Director main calling 1", a file daemon "Hello Director main calling 1".
constexpr Protocol to_storage = {"SD: Dozuze ", "3000 OK Hello", "cram_respond", "cram_challenge"};
constexpr Protocol to_client = {"", "2000 OK Hello", "cram_get_auth", "cram_auth"};

// Borrows all it points to, the protocol included, so it must not outlive the resource it was
// filled from. The callers build one on the stack for a single login.
struct Account {
    const Protocol& protocol;
    const char* password;
    int tls_need;
    bool tls_only_for_login;
    TLS_Context* tls_context;
    alist* allowed_names; // of the daemon's certificate; null: the host's name
};

// tlsauthenticate overrides the need that the resource states otherwise: a login that is to run
// under TLS can't accept a daemon without it.
template<class T>
int login_tls_need(const T* resource) {
    return resource->tlsauthenticate ? TLS_NEED_REQUIRED : tls_need(resource);
}

// Interrupts a read or write of the login that hangs.
class LoginTimer {
public:
    LoginTimer(BSOCK* socket, int seconds) : socket_(socket) { socket_->start_timer(seconds); }
    // Runs on every return from log_in(), so the timer can't go off later and interrupt the job's
    // own traffic on this socket.
    ~LoginTimer() { socket_->stop_timer(); }
    LoginTimer(const LoginTimer&) = delete;
    LoginTimer& operator=(const LoginTimer&) = delete;

private:
    BSOCK* socket_;
};

// "<welcome>" alone or "<welcome> <version>".
bool read_welcome(const char* reply, std::string_view welcome, int32_t* version) {
    std::string_view text(reply);
    *version = 0;
    // Behind this check the reply is at least as long as the welcome, so rest points into the
    // string or at its terminator.
    if (!text.starts_with(welcome)) return false;
    const char* rest = reply + welcome.size();
    if (!*rest) return true;
    // With the welcome "2000 OK Hello", the reply "2000 OK Hello 5" gives version 5, while "2000
    // OK Hello5" and "2000 OK Hello -5" are rejected. The digit test is needed because %d alone
    // would also take a sign or further blanks.
    return *rest == ' ' && isdigit(static_cast<unsigned char>(rest[1])) && bsscanf(rest, " %d", version) == 1;
}

Login log_in(BSOCK* socket, const char* director_name, const Account& account, int32_t* version, int seconds) {
    LoginTimer timer(socket, seconds);
    // bash_spaces() changes the text in place, so it works on a copy and the resource keeps its
    // name. Without it a name with blanks would fall apart into several words of the hello line.
    std::string name(director_name);
    bash_spaces(name.data());
    if (!socket->fsend("Hello %sDirector %s calling %d\n", account.protocol.greeting, name.c_str(),
                       DIRECTOR_PROTOCOL_VERSION)) {
        return Login::hello_not_sent;
    }

    int need = account.tls_need;
    int daemon_need = TLS_NEED_NONE;
    int compatible = 1;
    // The daemon challenges first, so answering has to come before asking. This call also fills in
    // daemon_need and compatible; the next one needs compatible, and the TLS decision needs
    // daemon_need.
    if (!cram_md5_respond(socket, account.password, &daemon_need, &compatible, &own_challenges)) {
        DMSG(50, "%s failed for %s\n", account.protocol.answer, socket->who());
        return Login::refused;
    }
    if (!cram_md5_challenge(socket, account.password, need, compatible, &own_challenges)) {
        DMSG(50, "%s failed for %s\n", account.protocol.challenge, socket->who());
        return Login::refused;
    }

    // One side that merely can use TLS adapts to the other. Need OK against NONE goes on in plain
    // text, and OK against REQUIRED uses TLS; only NONE against REQUIRED, in either direction,
    // ends the login.
    bool flexible = need == TLS_NEED_OK || daemon_need == TLS_NEED_OK;
    if (daemon_need < need && !flexible) return Login::tls_not_offered;
    if (daemon_need > need && !flexible) return Login::tls_not_allowed;
    if (need > TLS_NEED_NONE && daemon_need > TLS_NEED_NONE) {
        if (!bnet_tls_client(account.tls_context, socket, account.allowed_names)) return Login::tls_failed;
        // The handshake has served its purpose by now, and everything from the welcome line on is
        // read without TLS.
        if (account.tls_only_for_login) socket->free_tls();
    }

    // A negative result is a signal as well as a broken connection, so a daemon that sends a
    // signal in place of its welcome also ends here.
    if (socket->recv() < 0) return Login::no_reply;
    return read_welcome(socket->msg, account.protocol.welcome, version) ? Login::done : Login::rejected;
}

// For a job, or for the console that the control record belongs to.
Login log_in(const DirJcr* jcr, BSOCK* socket, const Account& account, int32_t* version) {
    // A control record with JobId 0 belongs to a console, where somebody sits waiting, so it gets
    // operator_patience in place of the ten minutes of a job.
    return log_in(socket, director_of(jcr->config)->hdr.name, account, version,
                  jcr->JobId == 0 ? operator_patience : LOGIN_TIME);
}

} // namespace

bool authenticate_storage_daemon(DirJcr* jcr, STORE* store) {
    BSOCK* sd = jcr->store_bsock;
    const Account account{
        .protocol = to_storage,
        .password = store->password ? store->password : "",
        .tls_need = login_tls_need(store),
        .tls_only_for_login = store->tlsauthenticate,
        .tls_context = store->tls_ctx,
        .allowed_names = nullptr,
    };
    // After success SDVersion holds the daemon's version, or 0 if its welcome named none.
    switch (log_in(jcr, sd, account, &jcr->SDVersion)) {
    case Login::done: return true;
    case Login::hello_not_sent:
        Jmsg(jcr, M_FATAL, 0, "Error sending Hello to Storage daemon. ERR=%s\n", sd->bstrerror());
        break;
    // Either half of the proof may have failed, and neither says why, so the message can only list
    // possible causes.
    case Login::refused:
        DMSG(50, "Director and Storage daemon passwords or names not the same.\n");
        Jmsg(jcr, M_FATAL, 0,
             "Director unable to authenticate with Storage daemon at \"%s:%d\". Possible causes:\n"
             "Passwords or names not the same or\n"
             "Maximum Concurrent Jobs exceeded on the SD or\n"
             "SD networking messed up (restart daemon).\n"
             "Please see Software manual for help.\n",
             sd->host(), sd->port());
        break;
    case Login::tls_not_offered:
        Jmsg(jcr, M_FATAL, 0, "Authorization problem: Remote server did not advertise required TLS support.\n");
        break;
    case Login::tls_not_allowed: Jmsg(jcr, M_FATAL, 0, "Authorization problem: Remote server requires TLS.\n"); break;
    case Login::tls_failed:
        Jmsg(jcr, M_FATAL, 0, "TLS negotiation failed with SD at \"%s:%d\"\n", sd->host(), sd->port());
        break;
    case Login::no_reply:
        Jmsg(jcr, M_FATAL, 0, "pdird<stored: \"%s:%s\" bad response to Hello command: ERR=%s\n", sd->who(), sd->host(),
             sd->bstrerror());
        break;
    case Login::rejected:
        Jmsg(jcr, M_FATAL, 0, "Storage daemon at \"%s:%d\" rejected Hello command\n", sd->host(), sd->port());
        break;
    }
    return false;
}

// Unlike a storage daemon, a client may have a list of names that its certificate is allowed to
// carry. Otherwise the steps are those of authenticate_storage_daemon(), with FDVersion as the
// place for the version.
bool authenticate_file_daemon(DirJcr* jcr) {
    BSOCK* fd = jcr->file_bsock;
    CLIENT* client = jcr->client;
    const Account account{
        .protocol = to_client,
        .password = client->password ? client->password : "",
        .tls_need = login_tls_need(client),
        .tls_only_for_login = client->tlsauthenticate,
        .tls_context = client->tls_ctx,
        .allowed_names = client->tlsallowedcn,
    };
    switch (log_in(jcr, fd, account, &jcr->FDVersion)) {
    case Login::done: return true;
    case Login::hello_not_sent:
        Jmsg(jcr, M_FATAL, 0, "Error sending Hello to File daemon at \"%s:%d\". ERR=%s\n", fd->host(), fd->port(),
             fd->bstrerror());
        break;
    case Login::refused:
        DMSG(50, "Director and File daemon passwords or names not the same.\n");
        Jmsg(jcr, M_FATAL, 0,
             "Unable to authenticate with File daemon at \"%s:%d\". Possible causes:\n"
             "Passwords or names not the same or\n"
             "Maximum Concurrent Jobs exceeded on the FD or\n"
             "FD networking messed up (restart daemon).\n"
             "Please see Software manual for help.\n",
             fd->host(), fd->port());
        break;
    case Login::tls_not_offered:
        Jmsg(jcr, M_FATAL, 0, "Authorization problem: FD \"%s:%s\" did not advertise required TLS support.\n",
             fd->who(), fd->host());
        break;
    case Login::tls_not_allowed:
        Jmsg(jcr, M_FATAL, 0, "Authorization problem: FD at \"%s:%d\" requires TLS.\n", fd->host(), fd->port());
        break;
    case Login::tls_failed:
        Jmsg(jcr, M_FATAL, 0, "TLS negotiation failed with FD at \"%s:%d\".\n", fd->host(), fd->port());
        break;
    case Login::no_reply:
        Jmsg(jcr, M_FATAL, 0, "Bad response from File daemon at \"%s:%d\" to Hello command: ERR=%s\n", fd->host(),
             fd->port(), fd->bstrerror());
        break;
    case Login::rejected:
        Jmsg(jcr, M_FATAL, 0, "File daemon at \"%s:%d\" rejected Hello command\n", fd->host(), fd->port());
        break;
    }
    return false;
}

// For logins without a job: no message is written, and the caller learns only whether it worked.
// As the need is NONE and there is no TLS context, a daemon that requires TLS ends the login with
// tls_not_allowed, while one that merely offers it is used in plain text.
bool authenticate_to_daemon(BSOCK* socket, DaemonKind kind, const DIRECTOR* own, int seconds) {
    const Account account{
        .protocol = kind == DaemonKind::storage ? to_storage : to_client,
        .password = own->password ? own->password : "",
        .tls_need = TLS_NEED_NONE,
        .tls_only_for_login = false,
        .tls_context = nullptr,
        .allowed_names = nullptr,
    };
    int32_t version;
    return log_in(socket, own->hdr.name, account, &version, seconds) == Login::done;
}
