// Requests of the management console about this host, which the director passes on after its login, one on a connection:
//
//    Master type=1 cmd=ANYTHING                       the host and its system, in one line
//    Master type=2 cmd=agenttype=LETTER,msg=TEXT      for 'F' the folder TEXT (browse_files.h), else the answers of the
//                                                     plug-in that the letter means to the request TEXT
//
// Blanks in ANYTHING and TEXT are in disguise (bash_spaces). After the answers comes "Master cmd handle ok\n" or "Master cmd
// handle failed\n", and then why, as the application log has it; a director has hung up by then. A plug-in that isn't loaded
// has nothing to show, which is no failure; that it isn't there also comes behind the last line. A request may carry
// somebody's password, so none is logged.
#include <strings.h>
#include <sys/utsname.h>

#include <cstdio>
#include <cstring>
#include <string>

#include "applog/clog.h"
#include "filed/browse_files.h"
#include "filed/plugins/plugin_host.h"
#include "lib/core/list.h"
#include "lib/core/version.h"
#include "lib/job/jobtext.h"
#include "lib/net/socket.h"
#include "lib/text/scan.h"

// --- The host -------------------------------------------------------------------------------------------------------

// The first line of /etc/issue, with its end when it isn't longer than this; empty without that file.
static std::string GetSystemVersion() {
    char line[127] = "";
    if (FILE* file = fopen("/etc/issue", "re")) {
        if (!fgets(line, sizeof(line), file)) *line = 0;
        fclose(file);
    }
    return line;
}

static bool GetClientInfo(BSOCK* socket) {
    LOGMSG(AL_TRACE, "Begin GetClientInfo.");
    utsname host;
    if (uname(&host) != 0) {
        LOGMSG(AL_ERROR, "uname err!.");
        return false;
    }
    const std::string system = std::string(host.sysname) + " " + GetSystemVersion() + " " + host.nodename + " " +
                               host.release + " " + host.version + " " + host.machine;
    LOGMSG(AL_DEBUG, "systeminfo:%s.", system.c_str());
    const std::string line = "clientinfo hostname=\"" + std::string(host.nodename) + "\" osinfo=\"" + system +
                             "\" version=\"" DOZUZE_VERSION "\" bdate=\"2017-09-08\"\n";
    LOGMSG(AL_DEBUG, "clientserver_info:%s.", line.c_str());
    const bool sent = socket->send_data(line.data(), static_cast<int32_t>(line.size()));
    LOGMSG(AL_TRACE, "End GetClientInfo.");
    return sent;
}

// --- Plug-ins -------------------------------------------------------------------------------------------------------

// The file of the plug-in that the letter means; null for a letter that means none.
static const char* plugin_file(char agent_type) {
    switch (agent_type) {
    case 'M': return "mysql-plugin.so";
    case 'O': return "sbtlink-plugin.so";
    case 'Q':
    case 'X': return "virtual-plugin.so";
    case 'U': return "objstore-plugin.so";
    case 'v': return "vmware-plugin.so";
    default: return nullptr;
    }
}

static void send_plugin_list(void* socket, const char* text) {
    if (socket && text) static_cast<BSOCK*>(socket)->send_data(text, static_cast<int32_t>(strlen(text)));
}

enum class Outcome { failed, served, not_loaded };

static Outcome outcome(bool done) {
    return done ? Outcome::served : Outcome::failed;
}

static Outcome get_plugin_list(BSOCK* socket, const char* request, char agent_type) {
    LOGMSG(AL_TRACE, "Begin get_plugin_list.");
    if (!bplugin_list) {
        LOGMSG(AL_ERROR, "bpluginlist is null.");
        return Outcome::failed;
    }
    const char* file = plugin_file(agent_type);
    if (!file) {
        LOGMSG(AL_ERROR, "No plug-in has the letter %c.", agent_type);
        return Outcome::failed;
    }
    LOGMSG(AL_DEBUG, "Agent filename:%s.", file);
    for (const auto* plugin : items_of<Plugin>(bplugin_list)) {
        if (strncasecmp(plugin->file, file, strlen(file)) != 0) continue;
        LOGMSG(AL_DEBUG, "find agent:%s and call browse get list", file);
        if (functions_of(plugin)->browse(nullptr, send_plugin_list, socket, request) != bRC_Error)
            return Outcome::served;
        LOGMSG(AL_ERROR, "browse failed!");
        return Outcome::failed;
    }
    const std::string reason = why_not_loaded(std::string_view(file, strlen(file) - strlen("-plugin.so")));
    LOGMSG(AL_ERROR, "This client has not loaded %s.%s%s", file, reason.empty() ? "" : " ", reason.c_str());
    return Outcome::not_loaded;
}

// `request`: "agenttype=LETTER,msg=TEXT".
static Outcome GetApmInfo(BSOCK* socket, std::string_view request) {
    static constexpr std::string_view word = "agenttype=", message = ",msg=";
    LOGMSG(AL_TRACE, "Begin GetApmInfo.");
    if (!request.starts_with(word) || request.size() == word.size()) {
        LOGMSG(AL_ERROR, "The agent request has an invalid format.");
        return Outcome::failed;
    }
    const char agent_type = request[word.size()];
    request.remove_prefix(word.size() + 1);
    std::string text(request.starts_with(message) ? request.substr(message.size()) : "");
    unbash_spaces(text.data());
    LOGMSG(AL_DEBUG, "%s", agent_type == 'F' ? "get_file_list" : "get_plugin_list");
    return agent_type == 'F' ? outcome(get_file_list(socket, text.c_str()))
                             : get_plugin_list(socket, text.c_str(), agent_type);
}

// --- The request ----------------------------------------------------------------------------------------------------

static Outcome serve(BSOCK* socket, const std::string& line) {
    int32_t type;
    const size_t argument = line.find(" cmd=");
    if (bsscanf(line.c_str(), "Master type=%d cmd=", &type) != 1 || argument == line.npos) {
        LOGMSG(AL_ERROR, "The request line has an invalid format.");
        return Outcome::failed;
    }
    const std::string_view rest = std::string_view(line).substr(argument + 5);
    const std::string_view word = rest.substr(0, rest.find_first_of(" \t\r\n\v\f"));
    LOGMSG(AL_DEBUG, "Request type %d.", type);
    switch (type) {
    case 1:
        LOGMSG(AL_DEBUG, "Get client info.");
        if (GetClientInfo(socket)) return Outcome::served;
        LOGMSG(AL_ERROR, "Get client info faild.");
        return Outcome::failed;
    case 2:
        LOGMSG(AL_DEBUG, "Get client agent backup context.");
        if (const Outcome end = GetApmInfo(socket, word); end != Outcome::failed) return end;
        LOGMSG(AL_ERROR, "Get client agent backup context failed.");
        return Outcome::failed;
    default: LOGMSG(AL_ERROR, "Request type %d has no handler.", type); return Outcome::failed;
    }
}

int handle_master_request(BSOCK* socket) {
    LOGMSG(AL_TRACE, "Begin handle_master_request");
    const std::string line = socket->msg; // the answers take its place
    const LoggedErrors errors;
    const Outcome end = serve(socket, line);
    if (end != Outcome::failed) LOGMSG(AL_TRACE, "End handle_master_request");
    socket->fsend("Master cmd handle %s\n", end == Outcome::failed ? "failed" : "ok");
    if (end != Outcome::served) {
        socket->suppress_error_messages(true);
        socket->send_data(errors.text().data(), static_cast<int32_t>(errors.text().size()));
    }
    return 0;
}
