// Sends requests of the management protocol to the director, and shows its replies.
//
//   manage DIR REQUEST ...     each one message in protobuf's text form behind its name, such as
//                              'GetRunJobListReq { userid: 1 }'
//
// DIR/env has the lines
//   management_user=, management_password=     a user of the catalog; no login is sent without the first
//   console_host=, console_port=               the director, this host and 9801 unless set
// A password for a request itself stands there too, under any name: @NAME@ in REQUEST is replaced by it.
//
// Each reply is printed in its text form behind its name; console texts that come between the replies are printed behind "| ".
// Exit status: 0 when every request got its reply (whose errornum says whether it was served), 1 when the director couldn't be
// reached or the login failed, 2 when the connection ended first or an argument is wrong.
//
//   manage DIR --sizes REQUEST ...
//
// prints only the number of bytes of each reply behind its name, and reads no more of it: for measures of the director, since
// the text form of a long list takes longer than the list.
#include <google/protobuf/text_format.h>
#include <unistd.h>

#include <iostream>
#include <string>

#include "tools/management.h"

// Sends "NAMEReq { ... }" and prints the reply, or only its size. False after a failure.
static bool exchange(int connection, const std::string& argument, bool only_size) {
    size_t end = argument.find_first_of(" {");
    std::string name = argument.substr(0, end);
    if (name.ends_with("Req")) name.resize(name.size() - 3);
    auto known = MANAGEMENT_REQUESTS.find(name);
    if (known == MANAGEMENT_REQUESTS.end()) {
        std::cerr << "manage: there is no request " << name << "Req\n";
        return false;
    }
    auto request = new_message(name + "Req");
    std::string fields = end == std::string::npos ? "" : argument.substr(end);
    size_t open = fields.find('{'), close = fields.rfind('}');
    if (open != std::string::npos && close != std::string::npos) fields = fields.substr(open + 1, close - open - 1);
    google::protobuf::TextFormat::Parser parser;
    parser.AllowPartialMessage(true); // a request that lacks something is a test too
    if (!parser.ParseFromString(fields, request.get())) return false;
    if (!send_request(connection, known->second, *request)) return false;
    if (only_size) {
        std::string reply;
        if (!receive_body(connection, known->second, reply)) return false;
        std::cout << name << "Resp " << reply.size() << "\n" << std::flush;
        return true;
    }
    auto reply = receive_reply(connection, known->second, name);
    if (reply) std::cout << name << "Resp {\n" << reply->DebugString() << "}\n" << std::flush;
    return reply != nullptr;
}

int main(int count, char** arguments) {
    const bool only_sizes = count > 2 && std::string(arguments[2]) == "--sizes";
    const int first = only_sizes ? 3 : 2;
    if (count <= first) {
        std::cerr
            << "usage: manage DIR 'REQUEST { FIELDS }' ...\n"
               "DIR/env names the director and the login: console_host=, management_user=, management_password=\n";
        return 2;
    }
    const Settings settings(arguments[1]);
    const int connection = connect_to_management(settings);
    if (connection < 0) return 1;
    for (int i = first; i < count; i++) {
        if (!exchange(connection, settings.fill_in(arguments[i]), only_sizes)) {
            std::cerr << "manage: no reply to " << arguments[i] << "\n";
            return 2;
        }
    }
    close(connection);
    return 0;
}
