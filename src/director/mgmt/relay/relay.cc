// Passes management requests on to the daemon that they concern.
#include "director/mgmt/relay/relay.h"

#include <cstdlib>
#include <cstring>

#include "director/config/generation.h"
#include "lib/job/jobtext.h"
#include "lib/text/scan.h"

namespace {

constexpr int RETRY_SECONDS = 5;
constexpr int CONNECT_SECONDS = 15;
constexpr utime_t LONGEST_SILENCE = 600; // scans of tape libraries take their time
constexpr size_t LONGEST_ADDRESS = 255;

const char* name_of(DaemonKind kind) {
    return kind == DaemonKind::storage ? "device" : "client";
}

BSOCK*& socket_of(DirJcr* jcr, DaemonKind kind) {
    return kind == DaemonKind::storage ? jcr->store_bsock : jcr->file_bsock;
}

void disconnect(UAContext* ua, DaemonKind kind) {
    BSOCK*& socket = socket_of(ua->jcr, kind);
    if (!socket) return;
    socket->signal(BNET_TERMINATE);
    ua->jcr->free_bsock(socket);
}

bool connect(UAContext* ua, DaemonKind kind, const char* address, uint32_t port) {
    if (!ua || !address) {
        LOGMSG(AL_ERROR, "Invalid prarm.");
        return false;
    }
    disconnect(ua, kind);
    const DIRECTOR* own = director_of(ua->jcr->config);
    const char* name = kind == DaemonKind::storage ? "store:master" : "client:master";
    BSOCK* socket = new_bsock();
    socket->set_source_address(own->dirsourceaddress);
    bool connected = socket->connect(ua->jcr, RETRY_SECONDS, CONNECT_SECONDS, own->heartbeatinterval, name, address,
                                     nullptr, static_cast<int>(port), 0);
    if (connected) {
        ua->jcr->lock();
        socket_of(ua->jcr, kind) = socket;
        ua->jcr->unlock();
        connected = authenticate_to_daemon(socket, kind, own, CONNECT_SECONDS);
        if (!connected) disconnect(ua, kind);
    } else {
        socket->destroy();
    }
    LOGMSG(connected ? AL_DEBUG : AL_ERROR, "connect to serip:%s,port=%d %s.", address, port,
           connected ? "success" : "failed");
    return connected;
}

bool is_port(const std::string& text) {
    return !text.empty() && text.size() <= 5 && text.find_first_not_of("0123456789") == std::string::npos &&
           atoi(text.c_str()) > 0 && atoi(text.c_str()) < 65536;
}

// What a line says of the end. False: it is another line.
bool is_final(const char* line, int refused, int* error) {
    if (strcmp(line, "Master cmd handle ok\n") == 0) {
        *error = MGMT_OK;
        return true;
    }
    if (strcmp(line, "Master cmd handle failed.") == 0 || strcmp(line, "Master cmd handle failed\n") == 0) {
        *error = refused;
        return true;
    }
    int32_t number;
    if (bsscanf(line, "Master cmd handle failed. ErrorNo=%d.\n", &number) != 1) return false;
    *error = number != 0 ? number : refused;
    return true;
}

int read_answer(BSOCK* socket, const RelayOrder& order, const std::function<void(const char* line)>& take_line) {
    while (bget_msg(socket) >= 0) {
        int error;
        if (is_final(socket->msg, order.errors.refused, &error)) return error;
        if (!order.secret) LOGMSG(AL_DEBUG, "recv msg:%s", socket->msg);
        take_line(socket->msg);
    }
    LOGMSG(AL_DEBUG, "the connection ended before the answer did");
    return order.end_is_success ? static_cast<int>(MGMT_OK) : order.errors.refused;
}

int exchange_lines(BSOCK* socket, const RelayOrder& order, const std::function<void(const char* line)>& take_line) {
    SilenceLimit limit(socket, LONGEST_SILENCE);
    std::string line = "Master type=" + std::to_string(order.type) + " cmd=" + order.command;
    if (!order.secret) LOGMSG(AL_DEBUG, "send cmd:%s", line.c_str());
    pm_strcpy(socket->msg, line.c_str());
    socket->msglen = static_cast<int32_t>(line.size());
    if (!socket->send()) {
        LOGMSG(AL_DEBUG, "send cmd:%s to %s failed.", order.secret ? "" : line.c_str(), name_of(order.kind));
        return order.errors.not_sent;
    }
    LOGMSG(AL_DEBUG, "begin recv msg");
    int error = read_answer(socket, order, take_line);
    LOGMSG(AL_DEBUG, "end recv msg");
    return error;
}

} // namespace

bool connect_deviceserver(UAContext* ua, const char* address, uint32_t port) {
    return connect(ua, DaemonKind::storage, address, port);
}
void distconnect_deviceserver(UAContext* ua) {
    if (ua) disconnect(ua, DaemonKind::storage);
}

bool connect_clientserver(UAContext* ua, const char* address, uint32_t port) {
    return connect(ua, DaemonKind::client, address, port);
}
void distconnect_clientserver(UAContext* ua) {
    if (ua) disconnect(ua, DaemonKind::client);
}

int relay(UAContext* ua, const RelayOrder& order, const std::function<void(const char* line)>& take_line) {
    const char* host = order.kind == DaemonKind::storage ? "server" : "client";
    LOGMSG(AL_DEBUG, "%sip=%s,%sport=%s.", host, order.address.c_str(), host, order.port.c_str());
    if (order.address.empty() || order.address.size() > LONGEST_ADDRESS || !is_port(order.port) ||
        !connect(ua, order.kind, order.address.c_str(), static_cast<uint32_t>(atoi(order.port.c_str())))) {
        LOGMSG(AL_ERROR, "connect_%sserver failed.", name_of(order.kind));
        return order.errors.no_connection;
    }
    int error = exchange_lines(socket_of(ua->jcr, order.kind), order, take_line);
    disconnect(ua, order.kind);
    return error;
}

std::string without_blanks(const std::string& text) {
    std::string word = text;
    bash_spaces(word.data());
    return word;
}
