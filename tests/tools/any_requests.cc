// Sends a director whatever a management console could: random bytes, and fields that hold what breaks careless programs.
//
//   any_requests DIR SEED COUNT [FIELD=VALUE ...]
//
// sends COUNT requests of every type after the login that DIR/env has for `manage`; the fields that are given keep their value.
// Prints the number of requests; exit status 2 when one doesn't get its reply.
#include <cstdint>
#include <cstdlib>
#include <iostream>
#include <map>
#include <random>
#include <string>

#include "tools/management.h"

namespace {

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using Random = std::mt19937;

// The draw modulo the length is the index: with ten entries a draw of 23 takes the entry at index
// 3. An empty list would divide by zero. The plain auto returns a copy, which the caller may keep
// or alter.
template<class List>
auto pick(Random& random, const List& list) {
    return list[random() % std::size(list)];
}

std::string any_text(Random& random) {
    // The text with a zero byte needs its length of 3 beside it, since a string built from the
    // bare literal would end after the "a".
    static const std::string texts[] = {"",
                                        "name",
                                        "a name",
                                        "o'neil \"x\" \\",
                                        "%s%n%99999d",
                                        "../../../tmp/none",
                                        "|false",
                                        "<file",
                                        "a\nName = b }\n",
                                        "-1",
                                        "99999999999999999999",
                                        "\xe9\xff\x01",
                                        std::string("a\0b", 3),
                                        std::string(127, 'n'),
                                        std::string(128, 'n'),
                                        std::string(600, ';'),
                                        std::string(70000, '/'),
                                        "type=0 level=F time=25:61 info=;;;"};
    return pick(random, texts);
}

// Sets every field of the message, and goes down into messages within it with the same given
// values, so a given name counts at any depth. A type that contains itself would never come to an
// end.
void fill(Message& message, Random& random, const std::map<std::string, std::string>& given) {
    static const int32_t numbers[] = {0, 1, 2, -1, 66, 70, 92, 300, INT32_MAX, INT32_MIN};
    const auto* access = message.GetReflection();
    for (int i = 0; i < message.GetDescriptor()->field_count(); i++) {
        const FieldDescriptor* field = message.GetDescriptor()->field(i);
        auto known = given.find(field->name());
        // Number and text are both drawn whatever the field's type, but a given field draws
        // neither. Giving one more field therefore shifts what the same seed picks for all that
        // follow.
        int32_t number = known != given.end() ? std::atoi(known->second.c_str()) : pick(random, numbers);
        std::string text = known != given.end() ? known->second : any_text(random);
        switch (field->cpp_type()) {
        case FieldDescriptor::CPPTYPE_INT32:
            field->is_repeated() ? access->AddInt32(&message, field, number)
                                 : access->SetInt32(&message, field, number);
            break;
        case FieldDescriptor::CPPTYPE_INT64: access->SetInt64(&message, field, number); break;
        case FieldDescriptor::CPPTYPE_ENUM: access->SetEnumValue(&message, field, 1); break;
        case FieldDescriptor::CPPTYPE_MESSAGE: fill(*access->MutableMessage(&message, field), random, given); break;
        default:
            field->is_repeated() ? access->AddString(&message, field, text) : access->SetString(&message, field, text);
        }
    }
}

// The number of requests. Below 0 when one had no reply.
int send_any(int connection, Random random, int count, const std::map<std::string, std::string>& given) {
    int sent = 0;
    // Rounds 0, 3, 6 and so on send random bytes, the others filled messages: of 4 rounds, 0 and 3
    // are bytes.
    for (int round = 0; round < count; round++) {
        for (const auto& [name, code] : MANAGEMENT_REQUESTS) {
            if (name == "RebootStorageServer" || name == "Login") continue; // they take their time
            std::string body;
            if (round % 3 == 0) {
                // The length, 0 to 199, is drawn once before the loop, then one draw is made for
                // each byte.
                for (size_t left = random() % 200; left > 0; left--) body += static_cast<char>(random());
            } else {
                auto request = new_message(name + "Req");
                fill(*request, random, given);
                request->SerializePartialToString(&body);
            }
            // The next request waits for this reply, so a failure can be told by the name of the
            // request that met it.
            if (!send_body(connection, code, body) || !receive_reply(connection, code, name)) {
                std::cerr << "no reply to " << name << " in round " << round << "\n";
                return -1;
            }
            sent++;
        }
    }
    return sent;
}

} // namespace

int main(int count, char** arguments) {
    if (count < 4) {
        std::cerr << "usage: any_requests DIR SEED COUNT [FIELD=VALUE ...]\n";
        return 2;
    }
    const int connection = connect_to_management(Settings(arguments[1]));
    if (connection < 0) return 1;
    std::map<std::string, std::string> given;
    for (int i = 4; i < count; i++) {
        const std::string pair = arguments[i];
        // Only the first equals sign divides: "a=b=c" gives the field a the value "b=c". Without
        // one, npos + 1 wraps to 0 and the whole argument becomes both name and value.
        given[pair.substr(0, pair.find('='))] = pair.substr(pair.find('=') + 1);
    }
    const int sent = send_any(connection, Random(std::atoi(arguments[2])), std::atoi(arguments[3]), given);
    std::cout << sent << "\n";
    return sent < 0 ? 2 : 0;
}
