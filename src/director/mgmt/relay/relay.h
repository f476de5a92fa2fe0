// Requests that concern a host itself: the director passes them on to its storage or file daemon, over a connection of its
// own that lasts for the request. It sends one line, "Master type=%d cmd=%s", and reads lines up to "Master cmd handle ok" or
// "Master cmd handle failed".
//
// The connection hangs in the session's control record as a job's does, so that a stop of the director ends it.
#pragma once

#include <functional>
#include <string>

#include "director/job/daemon_links.h"
#include "director/mgmt/exchange.h"

// Connect to a storage or file daemon and log in with the password of this director's own resource; both take 15 seconds at
// most. False: the application log tells why. An earlier connection of the session ends first.
bool connect_deviceserver(UAContext* ua, const char* address, uint32_t port);
void distconnect_deviceserver(UAContext* ua);
bool connect_clientserver(UAContext* ua, const char* address, uint32_t port); // relay() does it by itself
void distconnect_clientserver(UAContext* ua);

// The numbers with which a request answers its failures.
struct RelayErrors {
    int no_connection;
    int not_sent;
    int refused; // the daemon said so, or went away before it had finished
};

// One request passed on. `command` has no blanks but those that it means. Each line that is no final one goes to `take_line`.
// Returns the reply's error number, for the storage daemon's numbered refusals that number.
struct RelayOrder {
    DaemonKind kind;
    std::string address;
    std::string port; // decimal text
    int type;
    std::string command;
    RelayErrors errors;
    bool end_is_success = false; // the daemon may go away: it was told to start again
    bool secret = false;         // the command isn't logged
};
int relay(UAContext* ua, const RelayOrder& order, const std::function<void(const char* line)>& take_line);

std::string without_blanks(const std::string& text); // each blank as the byte 0x01

// Send the reply to a request that was passed on to a client host or a storage server, as master_process_retinfo does; the
// application log tells that the exchange is over.
template<class Reply>
void client_process_retinfo(const Reply& reply, uint32_t type, UAContext* ua) {
    master_process_retinfo(reply, type, ua);
    LOGMSG(AL_TRACE, "client_process_retinfo end.");
}
template<class Reply>
void device_process_retinfo(const Reply& reply, uint32_t type, UAContext* ua) {
    client_process_retinfo(reply, type, ua);
}

// Fills the fields of SearchClient or SearchStorageServer from a line of hostname=, osinfo=, version= and bdate=. True when
// all were there; those before the first missing one are set in any case.
template<class Description>
bool read_description(UAContext* ua, const char* line, Description* found) {
    pm_strcpy(ua->cmd, line);
    parse_ua_args(ua);
    auto value = [&](const char* keyword) -> const char* {
        int given = find_arg_with_value(ua, keyword);
        if (given <= 0) LOGMSG(AL_DEBUG, "recv msg no %s key.", keyword);
        return given > 0 ? ua->argv[given] : nullptr;
    };
    const char *hostname, *osinfo, *version, *bdate;
    if (!(hostname = value("hostname"))) return false;
    found->set_hostname(hostname);
    if (!(osinfo = value("osinfo"))) return false;
    found->set_osinfo(osinfo);
    if (!(version = value("version"))) return false;
    found->set_version(version);
    if (!(bdate = value("bdate"))) return false;
    found->set_bdate(bdate);
    return true;
}
