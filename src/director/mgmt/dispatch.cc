// Tells management requests from console lines, and calls their handlers.
#include "applog/clog.h"
#include "director/console/console.h"
#include "director/mgmt/mgmt.h"
#include "director/proto/net_proto.pb.h"
#include "lib/net/visitors.h"

namespace {

// Decides whether what arrived on a connection is a management request, and if so runs the handler
// that a table holds for its code. handle_sock_message looks at the length, then the header, then
// the login and last the table, and each step relies on the one before. It returns false for what
// isn't a management message, and true for what has been dealt with, even if no handler ran.
// Around the handler it switches the connection to management without questions, empties the
// arguments, and afterwards puts the former mode back.
struct RequestType {
    // Written in hexadecimal but counted as if decimal: 0x0010 follows 0x0009, and no code has a
    // digit from a to f. A message with type 16 is therefore 0x0010, while type 10 finds no entry.
    uint32_t code;
    // Reads the body from ua->sock and sends the reply itself. The number it returns isn't looked
    // at; handlers built on answer_request return 1 whether the work succeeded or not.
    int (*handler)(UAContext* ua);
    bool changes;      // something in the catalog, a configuration or a job: the log tells who asked for it
    const char* begin; // lines of the application log around the call
    const char* end;
};

// The order of the entries means nothing to the search, but each code may stand here only once, as
// the first match is taken. A new request needs an entry here and a handler. If it is to be
// allowed before the login, it also needs a place in the test in handle_sock_message, which names
// its codes directly.
constexpr RequestType REQUEST_TYPES[] = {
    {0x0001, process_keepalive_request, false, "process keep alive begin...", "process keep avlive end..."},
    {0x0002, process_login_request, false, "process login request begin...", "process login request end..."},
    {0x0003, process_list_usergroup_request, false, "process list all user group request begin...",
     "process list all user group request end..."},
    {0x0004, process_add_usergroup_request, true, "process add user group request begin...",
     "process add user group request end..."},
    {0x0005, process_mod_usergroup_request, true, "process mod user group request begin...",
     "process mod user group request end..."},
    {0x0006, process_del_usergroup_request, true, "process del user group request begin...",
     "process del user group request end..."},
    {0x0007, process_list_user_request, false, "process list all user request begin...",
     "process list all user request end..."},
    {0x0008, process_add_user_request, true, "process add user request begin...", "process add user request end..."},
    {0x0009, process_mod_user_request, true, "process mod user request begin...", "process mod user request end..."},
    {0x0010, process_del_user_request, true, "process del user request begin...", "process del user request end..."},
    {0x0011, process_list_resclient_request, false, "process list client request begin...",
     "process list client request end..."},
    {0x0012, process_search_resclient_request, false, "process search resclient request begin...",
     "process search resclient request end..."},
    {0x0013, process_netsearch_resclient_request, false, "process search netresclient request begin...",
     "process search netresclient request end..."},
    {0x0014, process_add_resclient_request, true, "process add client request begin...",
     "process add client request end..."},
    {0x0015, process_mod_resclient_request, true, "process mod client request begin...",
     "process mod client request end..."},
    {0x0016, process_del_resclient_request, true, "process del client request begin...",
     "process del client request end..."},
    {0x0019, process_apm_agentinfo_request, true, "process apm agentinfo request begin...",
     "process apm agentinfo request end..."},
    {0x0020, process_list_clientgroup_request, false, "process list client group request begin...",
     "process list client group request end..."},
    {0x0021, process_add_clientgroup_request, true, "process add client group request begin...",
     "process add client group request end..."},
    {0x0022, process_mod_clientgroup_request, true, "process mod client group request begin...",
     "process mod client group request end..."},
    {0x0023, process_del_clientgroup_request, true, "process del client group request begin...",
     "process del client group request end..."},
    {0x0024, process_list_resstorageserver_request, false, "process list resstorageserver  request begin...",
     "process list resstorageserver  request end..."},
    {0x0025, process_add_resstorageserver_request, true, "process add resstorageserver  request begin...",
     "process add resstorageserver  request end..."},
    {0x0026, process_mod_resstorageserver_request, true, "process mod resstorageserver  request begin...",
     "process mod resstorageserver  request end..."},
    {0x0027, process_del_resstorageserver_request, true, "process del resstorageserver  request begin...",
     "process del resstorageserver  request end..."},
    {0x0028, process_search_deviceserver_request, false, "process search resstorageserver request  begin...",
     "process search resstorageserver request end..."},
    {0x0031, process_list_resstorageunit_request, false, "process list resstorageunit  request begin...",
     "process list resstorageunit  request end..."},
    {0x0032, process_add_resstorageunit_request, true, "process add resstorageunit  request begin...",
     "process add resstorageunit  request end..."},
    {0x0033, process_mod_resstorageunit_request, true, "process mod resstorageunit  request begin...",
     "process mod resstorageunit  request end..."},
    {0x0034, process_del_resstorageunit_request, true, "process del resstorageunit  request begin...",
     "process del resstorageunit  request end..."},
    {0x0035, process_list_respool_request, false, "process list respool  request begin...",
     "process list respool  request end..."},
    {0x0036, process_add_respool_request, true, "process add respool  request begin...",
     "process add respool  request end..."},
    {0x0037, process_mod_respool_request, true, "process mod respool  request begin...",
     "process mod respool  request end..."},
    {0x0038, process_del_respool_request, true, "process del respool  request begin...",
     "process del respool  request end..."},
    {0x0039, process_list_backuppolicy_request, false, "process list backuppolicy  request begin...",
     "process list backuppolicy  request end..."},
    {0x0040, process_add_backuppolicy_request, true, "process add backuppolicy  request begin...",
     "process add backuppolicy  request end..."},
    {0x0041, process_mod_backuppolicy_request, true, "process mod backuppolicy  request begin...",
     "process mod backuppolicy  request end..."},
    {0x0042, process_del_backuppolicy_request, true, "process del backuppolicy  request begin...",
     "process del backuppolicy  request end..."},
    {0x0043, process_run_backuppolicy_request, true, "process run backuppolicy  request begin...",
     "process run backuppolicy  request end..."},
    {0x0044, process_reboot_deviceserver_request, true, "process reboot server request  begin...",
     "process reboot server request end..."},
    {0x0045, process_get_all_deviceinfo_request, false, "process get all devicesinfo request  begin...",
     "process get all devicesinfo request end..."},
    {0x0046, process_add_diskdevice_request, true, "process add diskdevice request  begin...",
     "process add diskdevice request end..."},
    {0x0047, process_del_diskdevice_request, true, "process del diskdevice request  begin...",
     "process del diskdevice request end..."},
    {0x0048, process_get_diskdevicesize_request, false, "process get diskdevicesize request  begin...",
     "process get diskdevicesize request end..."},
    {0x0049, process_get_diskfileinfo_request, false, "process get diskfileinfo request  begin...",
     "process get diskfileinfo request end..."},
    {0x0050, process_del_diskmediafile_request, true, "process del diskmediafile request  begin...",
     "process del diskmediafile request end..."},
    {0x0051, process_change_backuppolicy_state_request, true, "process change backuppolicy request begin...",
     "process change backuppolicy request end..."},
    {0x0052, process_get_job_resset_request, false, "process get job resset request begin...",
     "process get job resset request end..."},
    {0x0055, process_tapemanager_cmd_request, true, "process tapemanagercmd request  begin...",
     "process tapemanagercmd request end..."},
    {0x0056, process_list_copypolicy_request, false, "process list copypolicy  request begin...",
     "process list copypolicy  request end..."},
    {0x0057, process_add_copypolicy_request, true, "process add copypolicy  request begin...",
     "process add copypolicy  request end..."},
    {0x0058, process_mod_copypolicy_request, true, "process mod copypolicy  request begin...",
     "process mod copypolicy  request end..."},
    {0x0059, process_del_copypolicy_request, true, "process del copypolicy  request begin...",
     "process del copypolicy  request end..."},
    {0x0060, process_run_copypolicy_request, true, "process run copypolicy  request begin...",
     "process run copypolicy  request end..."},
    {0x0061, process_change_copypolicy_state_request, true, "process change copypolicy request begin...",
     "process change copypolicy request end..."},
    {0x0080, process_get_joblist_request, false, "process get joblist request begin...",
     "process get joblist request end..."},
    {0x0081, process_get_joblog_request, false, "process get joblog request begin...",
     "process get joblog request end..."},
    {0x0082, process_get_runjoblist_request, false, "process get runjoblist request begin...",
     "process get runjoblist request end..."},
    {0x0083, process_cancel_job_request, true, "process cancel job resset request begin...",
     "process cancel job request end..."},
    {0x0084, process_del_joblog_request, true, "process del joblog request begin...",
     "process del joblog request end..."},
    {0x0095, process_list_media_request, false, "process list media  request begin...",
     "process list media request end..."},
    {0x0096, process_add_media_request, true, "process add media  request begin...",
     "process add media request end..."},
    {0x0097, process_mod_media_request, true, "process mod media  request begin...",
     "process mod media request end..."},
    {0x0098, process_del_media_request, true, "process del media  request begin...",
     "process del media request end..."},
    {0x0099, process_manage_media_request, true, "process manage media  request begin...",
     "process manage media request end..."},
    {0x0151, process_add_clouddevice_request, true, "process add clouddevice request  begin...",
     "process add clouddevice request end..."},
    {0x0204, process_get_serverinfo_request, false, "process get serverinfo request  begin...",
     "process get serverinfo request end..."},
    {0x0205, process_resreloadconfig_request, true, "process resreloadconfig request  begin...",
     "process resreloadconfig request end..."},
    {0x0206, process_restore_request, true, "process restore request  begin...", "process restore request end..."},
};

// The result points into the constant table, so it stays valid and is never freed. Null means that
// no handler has this code.
const RequestType* find_request_type(uint32_t code) {
    for (const RequestType& type : REQUEST_TYPES) {
        if (type.code == code) return &type;
    }
    return nullptr;
}

// A console line may begin with bytes that read as some fields, but no typed text has the tag of `msgtype`, a control
// character.
bool read_header(const BSOCK* socket, NET_PROTO::Header& header) {
    // What isn't a message is no error worth a line on standard error.
    [[maybe_unused]] static const auto silenced = google::protobuf::SetLogHandler(nullptr);
    // Reads MGMT_HEADER_SIZE bytes without looking at msglen, so the caller must have checked the
    // length. The partial form of parsing accepts a message that lacks required fields, which is
    // why msgtype is asked for separately. The log handler set above holds for the whole process
    // from the first call on, not just for this parse.
    return header.ParsePartialFromArray(socket->msg, MGMT_HEADER_SIZE) && header.has_msgtype();
}

// Strangers could fill the disk. Every console's hello is no management message; whose isn't valid is reported elsewhere.
bool is_worth_a_line(const UAContext* ua) {
    // Comes first, so that such a connection doesn't even reach the question to
    // may_report_visitor.
    if (ua->conn_kind == ConnectionKind::undecided) return false;
    // may_report_visitor is asked last, and only about a connection that is neither a console nor
    // logged in. For the other two a line is written each time.
    return ua->conn_kind == ConnectionKind::console || ua->mgmt_logged_in || may_report_visitor();
}

// A handler finds no argument of the request before it, and leaves none to the next.
void forget_arguments(UAContext* ua) {
    // Called on both sides of the handler, since arguments may come from a console command before
    // the request or be set by the handler itself.
    set_ua_args(ua, nullptr, 0);
}

} // namespace

bool handle_sock_message(UAContext* ua) {
    BSOCK* socket = ua->sock;
    LOGMSG(AL_TRACE, "handle_sock_message");
    // Has to come before anything below reads mgmt_logged_in or conn_kind, so that the log lines
    // and the login test see the state that it leaves.
    check_login(ua);
    // A shorter text can't hold a header, and read_header would read past what was received.
    if (socket->msglen < MGMT_HEADER_SIZE) {
        if (is_worth_a_line(ua)) LOGMSG(AL_WARNING, "This is not the messages of the dozuze.");
        // The result doesn't depend on whether a line was logged: the caller learns in either case
        // that this is no management message.
        return false;
    }
    // A copy of its own, apart from the socket's buffer, which the reply will later be written
    // into.
    NET_PROTO::Header header;
    if (!read_header(socket, header)) {
        // The line may be a command with a password: it isn't shown.
        if (is_worth_a_line(ua)) {
            LOGMSG(AL_WARNING, "Parse the message header failed.Maybe is not messages of the dozuze.");
        }
        return false;
    }
    char peer[64];
    // When the address can't be had, `peer` isn't used at all, here or further down; who() takes
    // its place in both log lines.
    bool known = socket->get_peer(peer, sizeof peer) == 0;
    LOGMSG(AL_TRACE, "handle_poco_sock_message from who:%s", known ? peer : socket->who());
    // read_header has made sure that the type is there. Version and length may be missing, in
    // which case the library gives their default values.
    uint32_t code = header.msgtype();
    // The length from the header is only logged here; parse_request takes the size of the body
    // from msglen. The code is shown in hexadecimal, so that it reads as in the table: 0x00000010
    // for 0x0010.
    LOGMSG(AL_TRACE, "process package header,version=%d,length=%d,msgtype=0x%08x", header.version(), header.length(),
           code);
    // Before the login only keep-alive (0x0001) and the login itself (0x0002) go through. Since
    // this stands before the search, an unknown code on such a connection ends it as well.
    if (!ua->mgmt_logged_in && code != 0x0001 && code != 0x0002) {
        ua->quit = true;
        // No reply is sent. True keeps the caller from taking the message for a console line, and
        // `quit` asks for the end of the connection.
        return true;
    }
    const RequestType* type = find_request_type(code);
    // For a connection that is logged in, an unknown code costs nothing but a warning: it isn't
    // told to quit, and no reply is sent from here.
    if (!type) {
        LOGMSG(AL_WARNING, "No defined message type = 0x%08x. ", code);
        return true;
    }
    // Written before the handler runs, so the request is on record even if the handler fails or
    // doesn't come back. The two codes allowed before the login don't have `changes` set, so
    // whoever is named here has logged in.
    if (type->changes)
        LOGMSG(AL_INFO, "Request 0x%04x of user \"%s\" at %s", code, ua->mgmt_user, known ? peer : socket->who());
    // Both values are saved before they are changed, because the same UAContext goes on to the
    // next message. What a handler does to them is undone too, whereas a login lasts, since
    // mgmt_logged_in isn't among them.
    bool batch = ua->batch;
    ConnectionKind kind = ua->conn_kind;
    ua->batch = true; // nobody answers questions here: the next message is the next request
    ua->conn_kind = ConnectionKind::management;
    // Must come before the handler, which could otherwise take words of an earlier command for its
    // own.
    forget_arguments(ua);
    // Passed as an argument and not as the format, so a percent sign in a table text would do no
    // harm. A begin line without its end line shows which handler didn't return.
    LOGMSG(AL_TRACE, "%s", type->begin);
    // A handler that replies through send_reply leaves the reply in socket->msg and msglen, in
    // place of the request. Nothing after this call may read the request from there.
    type->handler(ua);
    LOGMSG(AL_TRACE, "%s", type->end);
    forget_arguments(ua);
    // From here on the connection is as it was before the request, apart from what the handler
    // changed elsewhere in `ua`. A return added between the saving and this line would leave the
    // connection in management mode.
    ua->batch = batch;
    ua->conn_kind = kind;
    // Also when the handler couldn't do its work: the error is told in the reply, not here.
    return true;
}
