// Takes requests about instances apart.
#include "plugins/oracle/requests.h"

#include "plugins/common/daemon.h"
#include "plugins/common/plugin_util.h"

Conf_Item instance_of(const Parts& parts) {
    return {parts[1], parts[2], parts[3], parts[4], parts.size() > 5 ? parts[5] : ""};
}

bool log_result(const char* what, bool done) {
    PLUGIN_LOG(done ? PL_DEBUG : PL_ERROR, "browse %s %s.", what, done ? "ok" : "failed");
    return done;
}

bool serve_request(std::span<const Request> known, const std::string& request, std::string& reply) {
    reply.clear();
    Parts parts;
    if (SplitString(request, '$', parts) == 0) {
        PLUGIN_LOG(PL_ERROR, "browse invalid msg.");
        return false;
    }
    PLUGIN_LOG(PL_DEBUG, "browse msg=%s %s.", parts[0].c_str(),
               parts.size() > 1 ? parts[1].c_str() : ""); // no password
    for (const Request& each : known) {
        if (parts[0] == each.word && parts.size() >= each.least && parts.size() <= each.most)
            return each.serve(parts, reply);
    }
    PLUGIN_LOG(PL_ERROR, "browse invalid type.");
    return false;
}
