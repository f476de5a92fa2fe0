// The login of a management console, how long it counts, and keep-alives.
#include <atomic>
#include <functional>
#include <string_view>

#include "cats/mgmt.h"
#include "director/mgmt/exchange.h"
#include "lib/crypto/crypto.h"
#include "lib/net/visitors.h"

using namespace NET_PROTO;

namespace {

// Who fails must wait before the next try, as at a text console.
constexpr int FAILED_LOGIN_SECONDS = 5;

std::atomic<uint32_t> user_changes;

size_t digest_of(const char* password) {
    return std::hash<std::string_view>()(password);
}

// Strangers could fill the disk.
void log_refusal(const UAContext* ua, const char* reason) {
    if (ua->mgmt_logged_in || may_report_visitor()) LOGMSG(AL_ERROR, "%s", reason);
}

// An unknown name and a wrong password give the same answer.
bool find_user(UAContext* ua, const LoginReq& request, USER_DBR& user) {
    user.clear();
    copy_text(user.Name, request.name());
    if (!db_get_user_record(ua->jcr, ua->db, &user)) return false;
    char password[sizeof user.PassWord];
    copy_text(password, request.pwd());
    return password[0] != 0 && bstrcmp(password, user.PassWord); // a user without a password can't log in
}

int log_in(UAContext* ua, const LoginReq& request, LoginResp& reply) {
    if (!open_client_db(ua)) {
        LOGMSG(AL_ERROR, "Open database failed.");
        return MGMT_NO_CATALOG;
    }
    const uint32_t changes = user_changes;
    USER_DBR user;
    if (!find_user(ua, request, user)) {
        log_refusal(ua, "get user record failed.");
        return MGMT_QUERY_FAILED;
    }
    reply.set_userid(user.UserId);
    ua->mgmt_logged_in = true;
    bstrncpy(ua->mgmt_user, user.Name, sizeof ua->mgmt_user);
    ua->mgmt_password = digest_of(user.PassWord);
    ua->mgmt_user_changes = changes;
    LOGMSG(AL_DEBUG, "Login success.");
    return MGMT_OK;
}

} // namespace

void note_user_change(UAContext* ua, const USER_DBR& user) {
    if (bstrcmp(user.Name, ua->mgmt_user)) ua->mgmt_password = digest_of(user.PassWord);
    ++user_changes;
}

void check_login(UAContext* ua) {
    const uint32_t changes = user_changes;
    if (!ua->mgmt_logged_in || ua->mgmt_user_changes == changes) return;
    USER_DBR user;
    user.clear();
    bstrncpy(user.Name, ua->mgmt_user);
    ua->mgmt_logged_in = open_client_db(ua) && db_get_user_record(ua->jcr, ua->db, &user) &&
                         digest_of(user.PassWord) == ua->mgmt_password;
    ua->mgmt_user_changes = changes;
    if (!ua->mgmt_logged_in) LOGMSG(AL_WARNING, "The login of user \"%s\" doesn't count any more.", ua->mgmt_user);
}

int process_login_request(UAContext* ua) {
    LoginReq request;
    LoginResp reply;
    int error = MGMT_UNREADABLE;
    if (!parse_request(ua, request)) {
        log_refusal(ua, "Parse the login message failed.");
    } else {
        log_message(AL_DEBUG, "loginreq", request);
        error = log_in(ua, request, reply);
    }
    reply.set_login_status(error == MGMT_OK ? LoginResp::LOGIN_SUCCESS : LoginResp::LOGIN_FAILURE);
    reply.set_errornum(error);
    reply.set_sequence(text_of(request.sequence()));
    log_message(AL_DEBUG, "loginResp", reply);
    if (error == MGMT_QUERY_FAILED) bmicrosleep(FAILED_LOGIN_SECONDS, 0);
    master_process_retinfo(reply, REPLY_BIT | 0x0002, ua);
    return 1;
}

int process_keepalive_request(UAContext* ua) {
    KeepAliveReq request;
    KeepAliveResp reply;
    bool parsed = parse_request(ua, request);
    if (!parsed) log_refusal(ua, "Parse the keep alive message failed.");
    log_message(AL_TRACE, "keepAliveReq", request);
    reply.set_keep_alive(parsed);
    reply.set_sequence(text_of(request.sequence()));
    log_message(AL_TRACE, "keepaliveResp", reply);
    master_process_retinfo(reply, REPLY_BIT | 0x0001, ua);
    return 1;
}
