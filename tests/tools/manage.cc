// A management console for the director: what tests and scripts send to its management server.
//
//   manage DIR REQUEST ...     each one message in protobuf's text form behind its name, such as
//                              'LoginReq { name: "admin" pwd: "secret" }'
//
// DIR/env names the director (console_host=, console_port=) and, when it has management_user= and
// management_password=, the login that is sent first. Each reply is printed in its text form behind its name; console texts
// that come between the replies are printed behind "| ". Exit status: 0 when every request got its reply, 1 when the
// director couldn't be reached or the login failed, 2 when the connection ended first or an argument is wrong.
//
//   manage DIR --sizes REQUEST ...
//
// prints only the number of bytes of each reply behind its name, and reads no more of it: for measures of the director, since
// the text form of a long list takes longer than the list.
//
//   manage DIR --any SEED COUNT [FIELD=VALUE ...]
//
// sends COUNT requests of every type, whose bodies are random bytes or whose fields hold what breaks careless programs,
// except those given. Prints their number; exit status 2 when one doesn't get its reply.
#include <google/protobuf/text_format.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <iostream>
#include <map>
#include <memory>
#include <random>
#include <string>

#include "director/proto/net_proto.pb.h"

namespace {

using google::protobuf::Descriptor;
using google::protobuf::Message;

// The bytes of a header behind its leading length: three marks of one byte and three numbers of
// four, 3 + 12 = 15. The four bytes of the length itself aren't counted.
constexpr int HEADER_SIZE = 15;

// The requests, without the "Req" of their names, and their types.
const std::map<std::string, uint32_t> REQUESTS = {
    {"KeepAlive", 0x0001},
    {"Login", 0x0002},
    {"ListUserGroup", 0x0003},
    {"AddUserGroup", 0x0004},
    {"ModUserGroup", 0x0005},
    {"DelUserGroup", 0x0006},
    {"ListUser", 0x0007},
    {"AddUser", 0x0008},
    {"ModUser", 0x0009},
    {"DelUser", 0x0010},
    {"ListResClient", 0x0011},
    {"SearchResClient", 0x0012},
    {"AddResClient", 0x0014},
    {"ModResClient", 0x0015},
    {"DelResClient", 0x0016},
    {"ApmAgentInfo", 0x0019},
    {"ListResClientGroup", 0x0020},
    {"AddResClientGroup", 0x0021},
    {"ModResClientGroup", 0x0022},
    {"DelResClientGroup", 0x0023},
    {"ListResStorageServer", 0x0024},
    {"AddResStorageServer", 0x0025},
    {"ModResStorageServer", 0x0026},
    {"DelResStorageServer", 0x0027},
    {"SearchResStorageServer", 0x0028},
    {"ListResStorageUnit", 0x0031},
    {"AddResStorageUnit", 0x0032},
    {"ModResStorageUnit", 0x0033},
    {"DelResStorageUnit", 0x0034},
    {"ListResPool", 0x0035},
    {"AddResPool", 0x0036},
    {"ModResPool", 0x0037},
    {"DelResPool", 0x0038},
    {"ListBackupPolicy", 0x0039},
    {"AddBackupPolicy", 0x0040},
    {"ModBackupPolicy", 0x0041},
    {"DelBackupPolicy", 0x0042},
    {"RunBackupPolicy", 0x0043},
    {"RebootStorageServer", 0x0044},
    {"GetDeviceInfo", 0x0045},
    {"AddDiskDevice", 0x0046},
    {"DelDiskDevice", 0x0047},
    {"GetDiskDeviceSize", 0x0048},
    {"GetDiskFileInfo", 0x0049},
    {"DelDiskMediaFile", 0x0050},
    {"ChangeBackupPolicyState", 0x0051},
    {"GetJobResSet", 0x0052},
    {"TapeManagerCmd", 0x0055},
    {"ListCopyPolicy", 0x0056},
    {"AddCopyPolicy", 0x0057},
    {"ModCopyPolicy", 0x0058},
    {"DelCopyPolicy", 0x0059},
    {"RunCopyPolicy", 0x0060},
    {"ChangeCopyPolicyState", 0x0061},
    {"GetJobList", 0x0080},
    {"GetJobLog", 0x0081},
    {"GetRunJobList", 0x0082},
    {"CancelJob", 0x0083},
    {"DelJobLog", 0x0084},
    {"GetMediaList", 0x0095},
    {"AddMedia", 0x0096},
    {"DelMedia", 0x0098},
    {"MediaManagerCmd", 0x0099},
    {"AddCloudDevice", 0x0151},
    {"GetServerInfo", 0x0204},
    {"ResReloadConfig", 0x0205},
    {"Restore", 0x0206},
};

// Takes each line apart at its first equals sign, so a value may hold more of them. Lines without
// one are skipped, a later line replaces an earlier one of the same name, and a file that can't be
// opened gives an empty map.
std::map<std::string, std::string> read_settings(const std::string& file) {
    std::map<std::string, std::string> settings;
    std::ifstream in(file);
    for (std::string line; std::getline(in, line);) {
        size_t equals = line.find('=');
        if (equals != std::string::npos) settings[line.substr(0, equals)] = line.substr(equals + 1);
    }
    return settings;
}

// Finds the type by its name among those that are linked into the program, and gives null for an
// unknown one. Most callers use the result without asking, so each name in REQUESTS must have a
// type with "Req" and one with "Resp" behind it.
std::unique_ptr<Message> new_message(const std::string& name) {
    const Descriptor* type =
        google::protobuf::DescriptorPool::generated_pool()->FindMessageTypeByName("NET_PROTO." + name);
    if (!type) return nullptr;
    // The prototype belongs to the factory and is shared. New() makes an empty message of the same
    // type that the caller owns.
    return std::unique_ptr<Message>(google::protobuf::MessageFactory::generated_factory()->GetPrototype(type)->New());
}

// Tries the first address that the name resolves to and no other. The result is -1 both for an
// unknown host and for a refused connection.
int connect_to(const std::string& host, const std::string& port) {
    addrinfo wanted = {};
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (getaddrinfo(host.c_str(), port.c_str(), &wanted, &found) != 0) return -1;
    int connection = socket(found->ai_family, SOCK_STREAM, 0);
    bool connected = connection >= 0 && connect(connection, found->ai_addr, found->ai_addrlen) == 0;
    // This frees the address that connect reads as well, so it has to come after it.
    freeaddrinfo(found);
    return connected ? connection : -1;
}

// A stream may hand over fewer bytes than were asked for, such as 10 and then 5 of 15, so it reads
// on until the place is full. The end of the connection and an error both give false, and what has
// come until then is lost to the caller.
bool read_all(int connection, char* place, size_t size) {
    while (size > 0) {
        ssize_t count = read(connection, place, size);
        if (count <= 0) return false;
        place += count;
        size -= count;
    }
    return true;
}

// Takes the bytes out by shifting, so the result doesn't depend on the machine's own byte order.
// The number 268 is 0x10c: 00 00 01 0c with the big end first, 0c 01 00 00 otherwise.
std::string number_text(uint32_t number, bool big_endian) {
    std::string bytes;
    for (int i = 0; i < 4; i++) bytes += static_cast<char>(number >> 8 * (big_endian ? 3 - i : i));
    return bytes;
}

// Puts the header before the body and sends both in one write. The leading length has its big end
// first, the numbers behind it their little end. A body of 5 bytes has the length 15 + 5 = 20, and
// 24 bytes go out.
bool send_body(int connection, uint32_t code, const std::string& body) {
    std::string text = number_text(HEADER_SIZE + body.size(), true) + '\x0d' + number_text(1, false) + '\x15' +
                       number_text(body.size(), false) + '\x1d' + number_text(code, false) + body;
    // A write that takes only a part counts as a failure: the director would wait for the rest,
    // and nothing that is sent later could be told from it.
    return write(connection, text.data(), text.size()) == static_cast<ssize_t>(text.size());
}

// The partial form doesn't check for required fields, so an incomplete request is sent as it is.
bool send_request(int connection, uint32_t code, const Message& request) {
    std::string body;
    request.SerializePartialToString(&body);
    return send_body(connection, code, body);
}

// The next reply, behind its header. False when the connection has ended or something else came.
bool receive_body(int connection, uint32_t code, std::string& text) {
    // Goes round until a reply comes, since signals and console texts may stand before it in any
    // number.
    for (;;) {
        unsigned char head[4];
        if (!read_all(connection, reinterpret_cast<char*>(head), sizeof head)) return false;
        // The bytes are unsigned so that one above 127 doesn't spread its sign over the others,
        // and the first is widened before it is shifted into the top bit. The sum is then read as
        // signed: ff ff ff ff becomes -1.
        int32_t length = static_cast<int32_t>(uint32_t{head[0]} << 24 | head[1] << 16 | head[2] << 8 | head[3]);
        // No body follows such a length, so the next four bytes are a length again.
        if (length <= 0) continue; // a signal
        text.resize(length);
        if (!read_all(connection, text.data(), text.size())) return false;
        // The first mark of a header tells a reply from a console text. There is at least one byte
        // here, as lengths of 0 and less went on above; front and back may be read.
        if (text[0] != '\x0d') {
            std::cout << "| " << text << (text.back() == '\n' ? "" : "\n");
            continue;
        }
        // A reply carries the type of its request with the highest bit set: for 0x0002 that is
        // 0x80000002, on the wire 02 00 00 80. It stands at 11, behind three marks and two
        // numbers. The length is compared first because substr throws when it starts behind the
        // end.
        if (length < HEADER_SIZE || text.substr(11, 4) != number_text(code | 0x80000000, false)) {
            std::cerr << "manage: the reply has another type\n";
            return false;
        }
        return true;
    }
}

// Gives null when no reply came or when its body doesn't parse, which includes a missing required
// field. The type of the result is the one named by `name`, on which main relies for its cast.
std::unique_ptr<Message> receive_reply(int connection, uint32_t code, const std::string& name) {
    std::string text;
    if (!receive_body(connection, code, text)) return nullptr;
    auto reply = new_message(name + "Resp");
    if (reply->ParseFromArray(text.data() + HEADER_SIZE, text.size() - HEADER_SIZE)) return reply;
    std::cerr << "manage: the reply can't be read\n";
    return nullptr;
}

// Sends "NAMEReq { ... }" and prints the reply, or only its size. False after a failure.
bool exchange(int connection, const std::string& argument, bool only_size) {
    // The name ends at the first blank or brace. With neither, `end` is npos, the whole argument
    // is the name and the fields stay empty.
    size_t end = argument.find_first_of(" {");
    std::string name = argument.substr(0, end);
    // The ending may be left out: "LoginReq" and "Login" find the same entry.
    if (name.ends_with("Req")) name.resize(name.size() - 3);
    auto known = REQUESTS.find(name);
    if (known == REQUESTS.end()) {
        std::cerr << "manage: no such request: " << name << "\n";
        return false;
    }
    auto request = new_message(name + "Req");
    std::string fields = end == std::string::npos ? "" : argument.substr(end);
    size_t open = fields.find('{'), close = fields.rfind('}');
    // Cuts from the first opening to the last closing brace, so braces of inner messages stay: "{
    // a { b: 1 } }" leaves " a { b: 1 } ". Fields without braces around them are parsed as they
    // are.
    if (open != std::string::npos && close != std::string::npos) fields = fields.substr(open + 1, close - open - 1);
    google::protobuf::TextFormat::Parser parser;
    parser.AllowPartialMessage(true); // a request that lacks something is a test too
    if (!parser.ParseFromString(fields, request.get())) return false;
    if (!send_request(connection, known->second, *request)) return false;
    if (only_size) {
        std::string reply;
        if (!receive_body(connection, known->second, reply)) return false;
        // What is counted is the body: a reply of 315 bytes prints 300. The flush hands each line
        // on before the next request, so that a reader sees when it came.
        std::cout << name << "Resp " << reply.size() - HEADER_SIZE << "\n" << std::flush;
        return true;
    }
    auto reply = receive_reply(connection, known->second, name);
    if (reply) std::cout << name << "Resp {\n" << reply->DebugString() << "}\n" << std::flush;
    return reply != nullptr;
}

// --- Anything -----------------------------------------------------------------------------------------------------------

using google::protobuf::FieldDescriptor;
using Random = std::mt19937;

// The standard fixes the numbers that mt19937 gives for a seed, but not those of its
// distributions. With the plain remainder a seed picks the same entries with any library.
template<class List>
auto pick(Random& random, const List& list) {
    return list[random() % std::size(list)];
}

// The table is built at the first call and kept. Changing the number of its entries changes what
// every seed sends.
std::string any_text(Random& random) {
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

// Walks over the fields as the type describes them, so new fields of the known kinds need no
// change here. Reflection ends the program when a setter doesn't fit its field: a kind such as
// bool would need a case of its own, and so would repeated fields of the three kinds that are only
// set here.
void fill(Message& message, Random& random, const std::map<std::string, std::string>& given) {
    static const int32_t numbers[] = {0, 1, 2, -1, 66, 70, 92, 300, INT32_MAX, INT32_MIN};
    const auto* access = message.GetReflection();
    for (int i = 0; i < message.GetDescriptor()->field_count(); i++) {
        const FieldDescriptor* field = message.GetDescriptor()->field(i);
        // The bare name is looked up, without the message that it belongs to, so one given value
        // goes to all fields of that name in all requests.
        auto known = given.find(field->name());
        int32_t number = known != given.end() ? std::atoi(known->second.c_str()) : pick(random, numbers);
        std::string text = known != given.end() ? known->second : any_text(random);
        switch (field->cpp_type()) {
        case FieldDescriptor::CPPTYPE_INT32:
            field->is_repeated() ? access->AddInt32(&message, field, number)
                                 : access->SetInt32(&message, field, number);
            break;
        case FieldDescriptor::CPPTYPE_INT64: access->SetInt64(&message, field, number); break;
        // Enums aren't varied: each gets the number 1, whatever was given or drawn.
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
    for (int round = 0; round < count; round++) {
        // The map is sorted by name, so every round sends the requests in the same order, and a
        // round named in an error can be played again with the same seed.
        for (const auto& [name, code] : REQUESTS) {
            if (name == "RebootStorageServer" || name == "Login") continue; // they take their time
            std::string body;
            if (round % 3 == 0) {
                // The body may also be empty, when the draw is a multiple of 200.
                for (size_t left = random() % 200; left > 0; left--) body += static_cast<char>(random());
            } else {
                auto request = new_message(name + "Req");
                fill(*request, random, given);
                request->SerializePartialToString(&body);
            }
            // A reply that can't be parsed counts as none, so the first of these ends the run as
            // well. Later requests would read what is left of it.
            if (!send_body(connection, code, body) || !receive_reply(connection, code, name)) {
                std::cerr << "manage: no reply to " << name << " in round " << round << "\n";
                return -1;
            }
            sent++;
        }
    }
    return sent;
}

} // namespace

int main(int count, char** arguments) {
    if (count < 3) {
        std::cerr << "usage: manage DIR 'REQUEST { FIELDS }' ...\n";
        return 2;
    }
    auto settings = read_settings(std::string(arguments[1]) + "/env");
    int connection = connect_to(settings["console_host"], settings["console_port"]);
    if (connection < 0) {
        std::cerr << "manage: the director can't be reached\n";
        return 1;
    }
    // Without that setting nothing is sent before the arguments, and a LoginReq can be the first
    // of them.
    if (settings.count("management_user")) {
        NET_PROTO::LoginReq login;
        login.set_name(settings["management_user"]);
        login.set_pwd(settings["management_password"]);
        // The code is that of Login in REQUESTS.
        if (!send_request(connection, 0x0002, login)) return 1;
        auto reply = receive_reply(connection, 0x0002, "Login");
        // The cast holds because receive_reply has made the message from the generated type
        // LoginResp. A missing reply is sorted out before it, and any status but 0 is a refusal.
        if (!reply || static_cast<NET_PROTO::LoginResp&>(*reply).login_status() != 0) {
            std::cerr << "manage: the login was refused\n";
            return 1;
        }
    }
    // Seed and count must be there before they are read. With fewer arguments "--any" is taken for
    // a request, which no entry has, and the exit status is 2.
    if (count >= 5 && std::string(arguments[2]) == "--any") {
        std::map<std::string, std::string> given;
        for (int i = 5; i < count; i++) {
            std::string pair = arguments[i];
            given[pair.substr(0, pair.find('='))] = pair.substr(pair.find('=') + 1);
        }
        // Text that is no number counts as 0: such a COUNT sends nothing, prints 0 and ends with
        // status 0.
        int sent = send_any(connection, Random(std::atoi(arguments[3])), std::atoi(arguments[4]), given);
        std::cout << sent << "\n";
        return sent < 0 ? 2 : 0;
    }
    bool only_sizes = std::string(arguments[2]) == "--sizes";
    for (int i = only_sizes ? 3 : 2; i < count; i++) {
        // The first failure ends the run, since a reply of another type or a half-read one would
        // leave the connection out of step for the requests behind it.
        if (!exchange(connection, arguments[i], only_sizes)) {
            std::cerr << "manage: no reply to " << arguments[i] << "\n";
            return 2;
        }
    }
    close(connection);
    return 0;
}
