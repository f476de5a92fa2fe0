// What all handlers of management requests share: one request on its way from the message to the reply.
//
//   int process_add_user_request(UAContext* ua) {
//       static constexpr ExchangeTexts texts = {"Parse the add user message failed.", "AddUserReq", "AddUserResp", ...};
//       return answer_request<AddUserReq, AddUserResp>(ua, 0x0008, texts, [&](const AddUserReq& request, AddUserResp&) {
//           ...                                   // the catalog is open: ua->db
//           return MGMT_OK;                       // or the error number that the reply is to have
//       });
//   }
//
// The status, `errornum` and `sequence` of the reply are set here, and nothing that a reply lacks can end the process:
// required fields that the work left out are sent as 0 or as empty texts.
#pragma once

#include <google/protobuf/arena.h>

#include <cstring>
#include <string>

#include "applog/clog.h"
#include "director/console/console.h"
#include "director/mgmt/mgmt.h"
#include "director/proto/net_proto.pb.h"
#include "lib/core/system.h"

// Lines of the application log. Null ones aren't written.
struct ExchangeTexts {
    const char* parse_failed;             // "Parse the add user message failed."
    const char* request;                  // the label of the request's text form: "AddUserReq"
    const char* reply;                    // and of the reply's: "AddUserResp"
    const char* step = nullptr;           // "process package add user req."
    const char* done = nullptr;           // "add user  success."
    int unreadable = MGMT_UNREADABLE;     // error number when the body can't be read
    bool needs_catalog = true;            // open it before the work begins
    bool sequence_when_unreadable = true; // copy what could be read of it
    unsigned level = AL_DEBUG;            // of the two text forms
};

// --- Texts ------------------------------------------------------------------------------------------------------------
// Texts of messages are bytes that end at their first NUL, if there is one.
inline std::string text_of(const std::string& field) {
    return field.c_str();
}
// Into the field of a catalog record: cut to its size, always ended.
template<size_t SIZE>
void copy_text(char (&field)[SIZE], const std::string& text) {
    bstrncpy(field, text.c_str(), SIZE);
}

std::string short_size(uint64 bytes); // "1.512 KB"

// The readable form of a message for the log, without the fields that may hold a secret.
std::string text_form(const google::protobuf::Message& message);

// --- Replies ----------------------------------------------------------------------------------------------------------
// Sends a reply as one message behind its header. `type`: REPLY_BIT | the request's type.
void send_reply(const google::protobuf::Message& reply, uint32_t type, UAContext* ua);
template<class Reply>
void master_process_retinfo(const Reply& reply, uint32_t type, UAContext* ua) {
    send_reply(reply, type, ua);
}

// Appends a line of at most 1023 characters to the reply's `loglist`.
std::string log_list_line(const char* format, ...);
template<class Reply, class... A>
void master_process_loglist(Reply& reply, checked_format<A...> format, A... args) {
    reply.add_loglist(log_list_line(format.text, args...));
}

// Logs why the work failed, and returns the error's number.
inline int failure(const char* line, int error) {
    LOGMSG(AL_ERROR, "%s", line);
    return error;
}

// --- One exchange -----------------------------------------------------------------------------------------------------
// The steps of answer_request, for the few handlers that go another way.
template<class Request>
bool parse_request(UAContext* ua, Request& request) {
    return ua->sock->msglen >= MGMT_HEADER_SIZE &&
           request.ParseFromArray(ua->sock->msg + MGMT_HEADER_SIZE, ua->sock->msglen - MGMT_HEADER_SIZE);
}
// Status (`oper_status` or `list_status`) 1 and number 0, or status 0 and the error's number.
void set_outcome(google::protobuf::Message& reply, int error);
void log_message(unsigned level, const char* label, const google::protobuf::Message& message);

// `send` is the function that sends the reply.
template<class Request, class Reply, void (*send)(const Reply&, uint32_t, UAContext*) = master_process_retinfo<Reply>,
         class Work>
int answer_request(UAContext* ua, uint32_t code, const ExchangeTexts& texts, Work work) {
    Request request;
    google::protobuf::ArenaOptions blocks;
    blocks.max_block_size = 64 << 10; // a list may have a million texts
    google::protobuf::Arena memory(blocks);
    Reply& reply = *google::protobuf::Arena::CreateMessage<Reply>(&memory);
    int error = MGMT_OK;
    if (!parse_request(ua, request)) {
        LOGMSG(AL_ERROR, "%s", texts.parse_failed);
        error = texts.unreadable;
    } else {
        log_message(texts.level, texts.request, request);
        if (texts.step) LOGMSG(AL_DEBUG, "%s", texts.step);
        if (texts.needs_catalog && !open_client_db(ua)) {
            LOGMSG(AL_ERROR, "Open database failed.");
            error = MGMT_NO_CATALOG;
        } else {
            error = work(const_cast<const Request&>(request), reply);
            if (error == MGMT_OK && texts.done) LOGMSG(AL_DEBUG, "%s", texts.done);
        }
    }
    set_outcome(reply, error);
    if (error != texts.unreadable || texts.sequence_when_unreadable) reply.set_sequence(text_of(request.sequence()));
    log_message(texts.level, texts.reply, reply);
    send(reply, REPLY_BIT | code, ua);
    return 1;
}
