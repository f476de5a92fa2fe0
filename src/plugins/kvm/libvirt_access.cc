// Opens connections to libvirt and lists its machines.
#include "plugins/kvm/libvirt_access.h"

#include <libvirt/virterror.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string_view>
#include <utility>

#include "plugins/common/daemon.h"
#include "plugins/kvm/settings_json.h"

// Answers questions about the host's machines, from libvirt where it knows them and from the log
// files where it doesn't. getAllDomainList opens a connection for itself through connectDriver,
// turns each domain into a plain record and hands the records on as JSON; the connection closes as
// the function returns. connectDriver tries the local system socket first, then connect_other_way
// with what the settings say, where authCb supplies the login if libvirt asks for one.
// has_left_with_memory needs no connection at all.
std::string libvirt_error() {
    const virError* error = virGetLastError();
    return error && error->message ? error->message : "unknown error";
}

// --- Connections --------------------------------------------------------------------------------------------------------

static int authCb(virConnectCredentialPtr credentials, unsigned count, void*) {
    // No user data comes with the call, so the login is taken from the settings once more.
    SAuthInfo settings;
    InitAuthInfo(settings);
    for (unsigned i = 0; i < count; i++) {
        virConnectCredential& each = credentials[i];
        const std::string* answer = each.type == VIR_CRED_AUTHNAME     ? &settings.strUserName
                                    : each.type == VIR_CRED_PASSPHRASE ? &settings.strPassword
                                                                       : nullptr;
        if (!answer) continue;
        each.result = strdup(answer->c_str()); // the library frees it
        // A negative answer makes libvirt give up opening the connection.
        if (!each.result) return -1;
        each.resultlen = static_cast<unsigned>(answer->size());
    }
    return 0;
}

static bool connect_other_way(Connection& connection, std::string& error) {
    SAuthInfo settings;
    InitAuthInfo(settings);
    // Stays local unless the mode is 1. The tries below then differ from connectDriver's only in
    // that the second can answer a request for a login.
    std::string address = "qemu:///system";
    if (settings.nAuthMode == 1) {
        address = "qemu://" + settings.strHostIp + "/system";
    } else {
        PLUGIN_LOG(PL_DEBUG, "select other auth mode");
    }
    PLUGIN_LOG(PL_DEBUG, "try again connect! %s", address.c_str());
    connection.reset(virConnectOpen(address.c_str()));
    if (connection) return true;
    static int types[] = {VIR_CRED_AUTHNAME, VIR_CRED_PASSPHRASE};
    virConnectAuth answers = {types, std::size(types), authCb, nullptr};
    connection.reset(virConnectOpenAuth(address.c_str(), &answers, 0));
    if (connection) return true;
    error = libvirt_error();
    PLUGIN_LOG(PL_ERROR, "try again connect failed:%s", error.c_str());
    return false;
}

bool is_connected(const Connection& connection) {
    unsigned long version;
    // The version itself is of no interest: what counts is that the call succeeds. A null
    // connection is never asked.
    return connection && virConnectGetLibVersion(connection.get(), &version) == 0;
}

bool connectDriver(const std::string& driver_type, Connection& connection, std::string& error) {
    if (driver_type != "QEMU") {
        error = driver_type.empty() ? "driverType is NULL" : "unknown driverType";
        PLUGIN_LOG(PL_ERROR, "%s", error.c_str());
        return false;
    }
    // Checked after the driver type, so a wrong type fails even with a live connection at hand.
    if (is_connected(connection)) return true;
    connection.reset(virConnectOpen("qemu:///system"));
    if (connection) return true;
    // Not yet an error for the caller: `error` is filled only if the other way fails too.
    PLUGIN_LOG(PL_DEBUG, "connect failed:%s", libvirt_error().c_str());
    return connect_other_way(connection, error);
}

// --- Machines -----------------------------------------------------------------------------------------------------------

const char* state_word(int state) {
    // The index is libvirt's state number, so the order must stay as it is: 1 is RUNNING, 5 is
    // SHUTOFF.
    static constexpr const char* words[] = {"NOSTATE",  "RUNNING", "BLOCKED", "PAUSED",
                                            "SHUTDOWN", "SHUTOFF", "CRASHED", "PMSUSPENDED"};
    return state >= 0 && state < static_cast<int>(std::size(words)) ? words[state] : "ERROR";
}

// libvirt knows nothing of machines that have gone. Only the log of each tells why it ended:
//
//     2026-12-24 16:12:37.062+0000: starting up libvirt version: 9.0.0, ...
//     2026-12-24 16:12:38.062+0000: shutting down, reason=saved
//
// Where the host has crashed there is no such end. After a start that failed all is as it was before.
bool has_left_with_memory(const std::string& machine, const std::string& logs) {
    constexpr std::streamoff MAX_TAIL = 65536;
    constexpr std::string_view start = ": starting up ", end = ": shutting down, reason=";
    const std::string path = logs + machine + ".log";
    std::ifstream log(path, std::ios::binary | std::ios::ate);
    if (log.tellg() <= 0) log = std::ifstream(path + ".1", std::ios::binary | std::ios::ate); // it was emptied since
    // Of 100000 bytes reading starts at 34464, maybe in the middle of a line; a shorter log is
    // read whole. With neither file there the stream has failed, no line is read and the answer is
    // false.
    log.seekg(std::max<std::streamoff>(log.tellg() - MAX_TAIL, 0));
    bool has_left = false, had_left = false; // now, and before the last start
    for (std::string line; std::getline(log, line);) {
        // A start uses up the saved memory, but what was true before is kept in case this start
        // fails.
        if (line.find(start) != line.npos) had_left = std::exchange(has_left, false);
        const size_t at = line.find(end);
        if (at == line.npos) continue;
        const std::string reason = line.substr(at + end.size());
        if (reason == "failed") {
            // Saved, started, failed: true, false, true again. Without the "failed" line it stays
            // false, as after a crash.
            has_left = has_left || had_left;
        } else {
            // Both are set, so that a later "failed" without a start line of its own can't bring
            // back an older answer: saved, started, shutdown, failed gives false.
            has_left = had_left = reason == "saved" || reason == "migrated";
        }
    }
    return has_left;
}

// A machine may go while it is being asked, so a failed query doesn't end the listing: a missing
// name becomes empty, an unknown state "ERROR", an unreadable autostart false.
static SVMName describe(virDomain* domain) {
    SVMName machine;
    const char* name = virDomainGetName(domain);
    int state = -1, reason, autostart = 0;
    if (virDomainGetState(domain, &state, &reason, 0) != 0) state = -1;
    machine.strName = name ? name : "";
    machine.strState = state_word(state);
    machine.bAuto = virDomainGetAutostart(domain, &autostart) == 0 && autostart;
    machine.bPersistent = virDomainIsPersistent(domain) != 0;
    machine.bActive = virDomainIsActive(domain) != 0;
    return machine;
}

bool getAllDomainList(std::string& json, const std::string& driver_type) {
    std::string error;
    Connection connection;
    if (!connectDriver(driver_type, connection, error)) {
        PLUGIN_LOG(PL_ERROR, "connectDriver failed:%s", error.c_str());
        return false;
    }
    virDomain** domains = nullptr;
    const int count = virConnectListAllDomains(connection.get(), &domains,
                                               VIR_CONNECT_LIST_DOMAINS_ACTIVE | VIR_CONNECT_LIST_DOMAINS_INACTIVE);
    if (count < 0) {
        PLUGIN_LOG(PL_ERROR, "virConnectListAllDomains failed");
        return false;
    }
    std::vector<SVMName> machines;
    // Each Domain takes over one reference and releases it at the end of its round; the array is
    // freed separately below.
    for (int i = 0; i < count; i++) machines.push_back(describe(Domain(domains[i]).get()));
    free(domains);
    // Reached only on success, so `json` keeps its old content when false is returned.
    json = domainListToJsonStr(machines);
    return true;
}
