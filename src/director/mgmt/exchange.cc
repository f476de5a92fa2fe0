// Reads management requests and sends their replies.
#include "director/mgmt/exchange.h"

#include <cstdarg>

#include "lib/core/pool.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

using google::protobuf::Descriptor;
using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using google::protobuf::Reflection;

namespace {

// Passwords, keys, and texts of plug-ins, which may name either.
constexpr const char* SECRET_FIELDS[] = {"pwd",          "password",     "cloud_keyinfo",
                                         "agentmsg",     "agentresult",  "restore_option",
                                         "backupoption", "externoption", "resultcontext"};

// Only the whole name counts, whatever message the field is in. A new field that holds a secret
// needs its name in the list, or text_form shows it.
bool may_be_secret(const FieldDescriptor* field) {
    for (const char* name : SECRET_FIELDS) {
        if (field->name() == name) return true;
    }
    return false;
}

// Calls `work` for the message and for every message inside it.
template<class Work>
void for_all_messages(Message& message, Work work) {
    // Comes before the way down: messages that `complete` creates here are found below and
    // completed in turn, and those that clear_secrets removes aren't visited.
    work(message);
    const Descriptor* type = message.GetDescriptor();
    const Reflection* access = message.GetReflection();
    for (int i = 0; i < type->field_count(); i++) {
        const FieldDescriptor* field = type->field(i);
        if (field->cpp_type() != FieldDescriptor::CPPTYPE_MESSAGE) continue;
        // The library doesn't allow HasField for a repeated field, so its messages are counted
        // instead.
        if (field->is_repeated()) {
            for (int k = 0; k < access->FieldSize(message, field); k++)
                for_all_messages(*access->MutableRepeatedMessage(&message, field, k), work);
        } else if (access->HasField(message, field)) {
            // Only for a message that is present: MutableMessage would create a missing one, and a
            // type that contains itself would never come to an end.
            for_all_messages(*access->MutableMessage(&message, field), work);
        }
    }
}

void clear_secrets(Message& message) {
    const Descriptor* type = message.GetDescriptor();
    for (int i = 0; i < type->field_count(); i++) {
        if (may_be_secret(type->field(i))) message.GetReflection()->ClearField(&message, type->field(i));
    }
}

// Gives every required field that is missing its empty value. The library ends the process when one is missing.
void complete(Message& message) {
    const Descriptor* type = message.GetDescriptor();
    const Reflection* access = message.GetReflection();
    for (int i = 0; i < type->field_count(); i++) {
        const FieldDescriptor* field = type->field(i);
        if (!field->is_required() || access->HasField(message, field)) continue;
        switch (field->cpp_type()) {
        // A field set to 0 counts as present, which is all that the library asks for.
        case FieldDescriptor::CPPTYPE_INT32: access->SetInt32(&message, field, 0); break;
        case FieldDescriptor::CPPTYPE_INT64: access->SetInt64(&message, field, 0); break;
        case FieldDescriptor::CPPTYPE_STRING: access->SetString(&message, field, ""); break;
        case FieldDescriptor::CPPTYPE_MESSAGE: access->MutableMessage(&message, field); break;
        // A required field of another type, such as bool, needs a case of its own above.
        default: ASSERT(!"a type that the schema doesn't use");
        }
    }
}

} // namespace

std::string short_size(uint64 bytes) {
    char text[50];
    return edit_uint64_with_suffix_ex(bytes, text);
}

std::string text_form(const Message& message) {
    std::unique_ptr<Message> copy(message.New());
    copy->CopyFrom(message);
    // Works on the copy, since the caller still needs the message with its secrets.
    for_all_messages(*copy, clear_secrets);
    return copy->DebugString();
}

void log_message(unsigned level, const char* label, const Message& message) {
    // Asks for the level first, because text_form copies the whole message and a long list would
    // cost much for nothing.
    if (label && LogWanted(level)) LOGMSG(level, "%s:\n%s", label, text_form(message).c_str());
}

std::string log_list_line(const char* format, ...) {
    char line[1024];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    return line;
}

void set_outcome(Message& reply, int error) {
    const Descriptor* type = reply.GetDescriptor();
    // Replies have no common base with these fields, so they are looked up by name, and a field
    // that the type lacks is passed over.
    const FieldDescriptor* status = type->FindFieldByName("oper_status");
    if (!status) status = type->FindFieldByName("list_status");
    if (status) reply.GetReflection()->SetInt32(&reply, status, error == MGMT_OK);
    const FieldDescriptor* number = type->FindFieldByName("errornum");
    if (number) reply.GetReflection()->SetInt32(&reply, number, error);
}

void send_reply(const Message& reply, uint32_t type, UAContext* ua) {
    std::unique_ptr<Message> completed;
    const Message* whole = &reply;
    // A reply that is already whole is sent without a copy. Otherwise `completed` owns the copy
    // until the function ends.
    if (!reply.IsInitialized()) {
        completed.reset(reply.New());
        completed->CopyFrom(reply);
        for_all_messages(*completed, complete);
        whole = completed.get();
    }
    BSOCK* socket = ua->sock;
    // Also stores the sizes of the inner messages, which the writing below relies on: the message
    // must not change in between.
    size_t size = whole->ByteSizeLong();
    if (size > MGMT_MAX_REPLY) {
        // The console would wait for ever for a reply that is too large to be sent.
        LOGMSG(AL_ERROR, "A reply of %zu bytes is too large to be sent.", size);
        // An empty reply of the same type, with the error and the sequence of the first, by which
        // the console can match it.
        std::unique_ptr<Message> apology(reply.New());
        set_outcome(*apology, MGMT_QUERY_FAILED);
        const FieldDescriptor* sequence = reply.GetDescriptor()->FindFieldByName("sequence");
        if (sequence) {
            apology->GetReflection()->SetString(apology.get(), sequence,
                                                reply.GetReflection()->GetString(reply, sequence));
        }
        // The second call fills in the required fields. It goes no deeper as long as the outcome
        // and the sequence alone stay within the limit.
        return send_reply(*apology, type, ua);
    }
    NET_PROTO::Header header;
    header.set_version(1);
    header.set_length(size);
    header.set_msgtype(type);
    // The buffer may move, so the pointer is stored again. The extra byte is for the NUL, which
    // msglen doesn't count: a body of 100 bytes needs 101 behind the header.
    socket->msg = check_pool_memory_size(socket->msg, size + MGMT_HEADER_SIZE + 1);
    // The body begins at MGMT_HEADER_SIZE, the same place where parse_request looks for it in a
    // request.
    header.SerializeToArray(socket->msg, MGMT_HEADER_SIZE);
    // The sizes inside are known from ByteSizeLong; for a long list, finding them again would take as long as writing it.
    whole->SerializeWithCachedSizesToArray(reinterpret_cast<uint8_t*>(socket->msg + MGMT_HEADER_SIZE));
    socket->msg[MGMT_HEADER_SIZE + size] = 0;
    LOGMSG(AL_TRACE, "send pkg nLength=%d,HeadLen=%d.", static_cast<int>(size), MGMT_HEADER_SIZE);
    socket->msglen = size + MGMT_HEADER_SIZE;
    socket->send();
}
