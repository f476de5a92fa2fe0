// Serves the requests about instances, and the announcements of pieces.
#include "plugins/oracle/store_browse.h"

#include <cstdlib>

#include "plugins/oracle/piece_map.h"
#include "plugins/oracle/requests.h"
#include "plugins/oracle/rman_script.h"

namespace {

bool announce(const Parts& parts) {
    PLUGIN_LOG(PL_DEBUG, "browse oracle piesce name=%s,jobid=%s.", parts[2].c_str(), parts[1].c_str());
    return addPieceNameToMap(parts[2], static_cast<uint32_t>(strtoul(parts[1].c_str(), nullptr, 10)));
}

bool save_script(const Parts& parts) {
    PLUGIN_LOG(PL_DEBUG, "browse save oracle script %s,%s,%s", parts[1].c_str(), parts[2].c_str(), parts[3].c_str());
    save_backup_script(parts[1], parts[2], parts[3]);
    return true;
}

constexpr Request REQUESTS[] = {
    {"L", 1, ANY,
     [](const Parts&, std::string& reply) {
         return reply = write_text_form(instances().all(), 5), log_result("list", true);
     }},
    // A part more would be the rest of a password that holds a '$'.
    {"A", 5, 6,
     [](const Parts& parts, std::string&) { return log_result("add", instances().add_ConfItem(instance_of(parts))); }},
    {"M", 5, 6,
     [](const Parts& parts, std::string&) { return log_result("mod", instances().mod_ConfItem(instance_of(parts))); }},
    {"D", 2, 2, [](const Parts& parts, std::string&) { return log_result("del", instances().del_ConfItem(parts[1])); }},
    {"P", 3, ANY, [](const Parts& parts, std::string&) { return announce(parts); }},
    {"S", 4, ANY, [](const Parts& parts, std::string&) { return save_script(parts); }},
};

} // namespace

TargetStore<Conf_Item>& instances() {
    static TargetStore<Conf_Item> store("oracle_agent.conf", "insname", szKey(), read_text_form);
    return store;
}

bool parsebrowse(const std::string& request, std::string& reply) {
    return serve_request(REQUESTS, request, reply);
}
