// The store and the requests of the older build: instances have no system user of their own, and their login is tried before
// it is stored; the media library announces "P$PIECE" to whatever script runs.
#include "plugins/oracle/store_browse.h"

#include "plugins/common/tool.h"
#include "plugins/oracle-old/run.h"
#include "plugins/oracle/piece_map.h"
#include "plugins/oracle/requests.h"

namespace {

// Has the script that was installed for it try the login, which it reads from its standard input.
bool Check_DB(const Conf_Item& item) {
    std::string base;
    if (!GetClientBasePath(base)) {
        PLUGIN_LOG(PL_ERROR, "GetClientBasepath Failed!");
        return false;
    }
    const std::string script = base + "data/ora_scripts/Check_DB.sh";
    PLUGIN_LOG(PL_DEBUG, "strCheckScriptPath=%s", script.c_str());
    const std::string login = item.strSysUser + "/" + item.strSysPwd + "@" + item.strInsName +
                              (item.strSysUser == "sys" ? " as sysdba" : "") + "\n";
    Tool shell;
    if (!shell.start({{"/bin/sh", script, item.strOraHomePath}}, Tool::READ, login)) {
        PLUGIN_LOG(PL_ERROR, "system err");
        return false;
    }
    char dropped[4096];
    while (shell.read(dropped, sizeof dropped) > 0) {
    }
    int result = shell.finish();
    if (result == 0) {
        PLUGIN_LOG(PL_DEBUG, "run Check_DB.sh success!");
    } else if (shell.signal() != 0) {
        PLUGIN_LOG(PL_ERROR, "exit status=%d", result);
    } else {
        PLUGIN_LOG(PL_ERROR, "run Check_DB.sh Failed,exit code=%d", result);
    }
    return result == 0;
}

Conf_Item checked_instance(const Parts& parts, bool& is_right) {
    Conf_Item item = instance_of({parts.begin(), parts.begin() + 5});
    is_right = Check_DB(item);
    if (!is_right) PLUGIN_LOG(PL_ERROR, "Check_DB Failed");
    return item;
}

constexpr Request REQUESTS[] = {
    {"L", 1, ANY,
     [](const Parts&, std::string& reply) {
         reply = write_text_form(instances().all(), 4);
         return log_result("list", true);
     }},
    {"A", 5, ANY,
     [](const Parts& parts, std::string&) {
         bool is_right;
         Conf_Item item = checked_instance(parts, is_right);
         return log_result("add", is_right && instances().add_ConfItem(item));
     }},
    {"M", 5, ANY,
     [](const Parts& parts, std::string&) {
         bool is_right;
         Conf_Item item = checked_instance(parts, is_right);
         return log_result("mod", is_right && instances().mod_ConfItem(item));
     }},
    {"D", 2, 2, [](const Parts& parts, std::string&) { return log_result("del", instances().del_ConfItem(parts[1])); }},
    {"P", 2, 2,
     [](const Parts& parts, std::string&) {
         PLUGIN_LOG(PL_DEBUG, "browse oracle piesce name =%s.", parts[1].c_str());
         const uint32_t script = running_script();
         return script == 0 || addPieceNameToMap(parts[1], script);
     }},
};

// None where a field is empty or has an '&', which can't be read again.
std::string write_own_form(const std::vector<Conf_Item>& items) {
    const std::string text = write_text_form(items, 4);
    return items.empty() || write_text_form(read_text_form(text), 4) != text ? "" : text;
}

} // namespace

TargetStore<Conf_Item>& instances() {
    static TargetStore<Conf_Item> store("oracle_agent.conf", "insname", szKey(), read_text_form, GetProgramBasePath,
                                        write_own_form);
    return store;
}

bool parsebrowse(const std::string& request, std::string& reply) {
    return serve_request(REQUESTS, request, reply);
}
