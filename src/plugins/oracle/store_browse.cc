#include "plugins/oracle/store_browse.h"

#include <cstdlib>

#include "plugins/oracle/piece_map.h"
#include "plugins/oracle/rman_script.h"

namespace {

// What the store is enciphered with. The daemon's environment can name another key; files written with one can't be read
// with the other.
const char* szKey() {
    const char* own = getenv("ORACLE_STORE_KEY");
    return own && *own ? own : "GLACIER_OAK_5730264";
}

// INSTANCE&HOME&USER&PASSWORD[&SYSUSER]$... , as files were written once.
std::vector<Conf_Item> read_older_form(const std::string& text) {
    std::vector<Conf_Item> items;
    std::vector<std::string> records;
    SplitString(text, '$', records);
    for (const std::string& record : records) {
        std::vector<std::string> parts;
        if (SplitString(record, '&', parts) < 4) continue;
        parts.resize(5);
        items.push_back({parts[0], parts[1], parts[2], parts[3], parts[4]});
    }
    return items;
}

std::string list_ConfItem() {
    std::string text;
    for (const Conf_Item& item : instances().all()) {
        for (const auto& field : Conf_Item::FIELDS) text += item.*field.text + "&";
        text += "$";
    }
    return text.empty() ? " " : text;
}

using Parts = std::vector<std::string>;

Conf_Item instance_of(const Parts& parts) {
    return {parts[1], parts[2], parts[3], parts[4], parts.size() > 5 ? parts[5] : ""};
}

bool log_result(const char* what, bool done) {
    PLUGIN_LOG(done ? PL_DEBUG : PL_ERROR, "browse %s %s.", what, done ? "ok" : "failed");
    return done;
}

bool announce(const Parts& parts) {
    PLUGIN_LOG(PL_DEBUG, "browse oracle piesce name=%s,jobid=%s.", parts[2].c_str(), parts[1].c_str());
    return addPieceNameToMap(parts[2], static_cast<uint32_t>(strtoul(parts[1].c_str(), nullptr, 10)));
}

bool save_script(const Parts& parts) {
    PLUGIN_LOG(PL_DEBUG, "browse save oracle script %s,%s,%s", parts[1].c_str(), parts[2].c_str(), parts[3].c_str());
    save_backup_script(parts[1], parts[2], parts[3]);
    return true;
}

struct Request {
    const char* word;
    size_t least, most; // parts
    bool (*serve)(const Parts& parts, std::string& reply);
};

constexpr size_t ANY = SIZE_MAX;
constexpr Request REQUESTS[] = {
    {"L", 1, ANY, [](const Parts&, std::string& reply) { return reply = list_ConfItem(), log_result("list", true); }},
    {"A", 5, ANY,
     [](const Parts& parts, std::string&) { return log_result("add", instances().add_ConfItem(instance_of(parts))); }},
    {"M", 5, ANY,
     [](const Parts& parts, std::string&) { return log_result("mod", instances().mod_ConfItem(instance_of(parts))); }},
    {"D", 2, 2, [](const Parts& parts, std::string&) { return log_result("del", instances().del_ConfItem(parts[1])); }},
    {"P", 3, ANY, [](const Parts& parts, std::string&) { return announce(parts); }},
    {"S", 4, ANY, [](const Parts& parts, std::string&) { return save_script(parts); }},
};

} // namespace

TargetStore<Conf_Item>& instances() {
    static TargetStore<Conf_Item> store("oracle_agent.conf", "insname", szKey(), read_older_form);
    return store;
}

bool parsebrowse(const std::string& request, std::string& reply) {
    reply.clear();
    Parts parts;
    if (SplitString(request, '$', parts) == 0) {
        PLUGIN_LOG(PL_ERROR, "browse invalid msg.");
        return false;
    }
    for (const Request& known : REQUESTS) {
        if (parts[0] == known.word && parts.size() >= known.least && parts.size() <= known.most)
            return known.serve(parts, reply);
    }
    PLUGIN_LOG(PL_ERROR, "browse invalid type.");
    return false;
}
