// Speaks the management protocol.
#include "tools/management.h"

#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <iostream>

#include "director/proto/net_proto.pb.h"

using google::protobuf::Message;

// Exchanges protobuf messages with the director over one TCP connection, putting a binary header
// before each message. A caller gets a descriptor from connect_to_management, which already does
// the login when a user is set, then pairs send_request with receive_reply, or send_body with
// receive_body for raw bytes, passing the same code to both. A reply is recognised by that code
// with its top bit set. Nothing but the descriptor connects the calls, so a reply has to be read
// before the next one is waited for.
const std::map<std::string, uint32_t> MANAGEMENT_REQUESTS = {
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

// Looks the name up among the message types compiled into the program, so "LoginReq" is searched
// as "NET_PROTO.LoginReq". The prototype stays with the factory; New() makes the instance that the
// caller owns.
std::unique_ptr<Message> new_message(const std::string& name) {
    const google::protobuf::Descriptor* type =
        google::protobuf::DescriptorPool::generated_pool()->FindMessageTypeByName("NET_PROTO." + name);
    if (!type) return nullptr;
    return std::unique_ptr<Message>(google::protobuf::MessageFactory::generated_factory()->GetPrototype(type)->New());
}

namespace {

// Counts what stands between the length and the body: three marks of one byte and three numbers of
// four, 3 + 12 = 15. The four bytes of the length itself are not in it.
constexpr int HEADER_SIZE = 15;

// Tries the addresses in the resolver's order, IPv4 or IPv6, until one accepts. The caller has to
// close the descriptor.
int connect_to(const std::string& host, const std::string& port) {
    addrinfo wanted = {};
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (getaddrinfo(host.c_str(), port.c_str(), &wanted, &found) != 0) return -1;
    int connection = -1;
    for (const addrinfo* one = found; one && connection < 0; one = one->ai_next) {
        connection = socket(one->ai_family, SOCK_STREAM, 0);
        // Two cases continue here: without a socket the value is still negative and the next
        // address gets its turn; after a successful connect the loop condition ends the search.
        if (connection < 0 || connect(connection, one->ai_addr, one->ai_addrlen) == 0) continue;
        close(connection);
        // Without this the closed descriptor would end the loop and be returned as a working
        // connection.
        connection = -1;
    }
    freeaddrinfo(found);
    return connection;
}

// A stream may deliver a packet in pieces, so this reads on until the size is reached. After false
// the buffer may be partly filled.
bool read_all(int connection, char* place, size_t size) {
    while (size > 0) {
        ssize_t count = read(connection, place, size);
        if (count <= 0) return false;
        place += count;
        size -= count;
    }
    return true;
}

std::string number_text(uint32_t number, bool big_endian) {
    std::string bytes;
    // The number 2 becomes 00 00 00 02 in big-endian order and 02 00 00 00 otherwise.
    for (int i = 0; i < 4; i++) bytes += static_cast<char>(number >> 8 * (big_endian ? 3 - i : i));
    return bytes;
}

} // namespace

bool send_body(int connection, uint32_t code, const std::string& body) {
    // The leading length is big-endian and counts what follows it; the other numbers are
    // little-endian. A body of 5 bytes gets the length 20, its own count 5, and takes 24 bytes on
    // the wire.
    std::string text = number_text(HEADER_SIZE + body.size(), true) + '\x0d' + number_text(1, false) + '\x15' +
                       number_text(body.size(), false) + '\x1d' + number_text(code, false) + body;
    // MSG_NOSIGNAL turns a vanished peer into a false result instead of a SIGPIPE that would end
    // the program.
    return send(connection, text.data(), text.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(text.size());
}

bool send_request(int connection, uint32_t code, const Message& request) {
    std::string body;
    request.SerializePartialToString(&body);
    return send_body(connection, code, body);
}

bool receive_body(int connection, uint32_t code, std::string& text) {
    for (;;) {
        unsigned char head[4];
        if (!read_all(connection, reinterpret_cast<char*>(head), sizeof head)) return false;
        // The first byte is widened before the shift, since 0x80 or more shifted by 24 doesn't fit
        // an int. The signed result makes FF FF FF FF a -1, which carries no body.
        int32_t length = static_cast<int32_t>(uint32_t{head[0]} << 24 | head[1] << 16 | head[2] << 8 | head[3]);
        if (length <= 0) continue; // a signal
        text.resize(length);
        if (!read_all(connection, text.data(), text.size())) return false;
        // The length is above zero here, so the first and last characters exist. The mark 0x0d
        // tells a message from a console text.
        if (text[0] != '\x0d') {
            std::cout << "| " << text << (text.back() == '\n' ? "" : "\n");
            continue;
        }
        // The code lies at 1 + 4 + 1 + 4 + 1 = 11. The length is tested first because substr
        // throws when the text is shorter than that. The reply to 0x0002 has to carry 0x80000002.
        if (length < HEADER_SIZE || text.substr(11, 4) != number_text(code | 0x80000000, false)) {
            std::cerr << "the reply has another type\n";
            return false;
        }
        text.erase(0, HEADER_SIZE);
        return true;
    }
}

std::unique_ptr<Message> receive_reply(int connection, uint32_t code, const std::string& name) {
    std::string text;
    if (!receive_body(connection, code, text)) return nullptr;
    auto reply = new_message(name + "Resp");
    // Parsing also fails when a required field is missing.
    if (reply->ParseFromString(text)) return reply;
    std::cerr << "the reply can't be read\n";
    return nullptr;
}

int connect_to_management(const Settings& settings) {
    const std::string host = settings.get("console_host", "127.0.0.1"), port = settings.get("console_port", "9801");
    const int connection = connect_to(host, port);
    if (connection < 0) {
        std::cerr << "no director answers at " << host << ", port " << port
                  << ": start it there, or set console_host= and console_port= in " << settings.file() << "\n";
        return -1;
    }
    if (!settings.has("management_user")) return connection;
    NET_PROTO::LoginReq login;
    login.set_name(settings.get("management_user"));
    // A user without a password line ends the program here with status 2.
    login.set_pwd(settings.need("management_password"));
    const uint32_t type = MANAGEMENT_REQUESTS.at("Login");
    if (send_request(connection, type, login)) {
        const auto reply = receive_reply(connection, type, "Login");
        // The cast holds because receive_reply built the object from the name "LoginResp".
        if (reply && static_cast<NET_PROTO::LoginResp&>(*reply).login_status() == 0) return connection;
    }
    std::cerr << "the director refused the login: management_user= and management_password= in " << settings.file()
              << " have to be those of a user of the catalog\n";
    // The caller gets just -1, so the descriptor has to be closed here.
    close(connection);
    return -1;
}
