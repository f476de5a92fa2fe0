// Keeps the registered instances and answers the management console's requests about them.
#include "plugins/mysql/store_browse.h"

#include <cstdlib>

#include "plugins/common/plugin_util.h"
#include "plugins/mysql/client.h"

InstanceStore vtConf_Item("mysql_agent.conf", "strInsName", store_key("MYSQL_STORE_KEY", "TULIP_VAN_93561742"));

// --- Records and JSON ---------------------------------------------------------------------------------------------------

Json::Value to_json(const Conf_Item& item) {
    Json::Value object = to_json<Conf_Item>(item);
    object["nPort"] = item.nPort;
    return object;
}

void from_json(const Json::Value& object, Conf_Item& item) {
    if (!object.isObject()) return;
    from_json<Conf_Item>(object, item);
    const Json::Value& port = object["nPort"];
    item.nPort = port.isUInt()     ? port.asUInt()
                 : port.isString() ? static_cast<unsigned>(strtoul(port.asCString(), nullptr, 10))
                                   : 0;
}

// {"NAME":[{"MEMBER":text},...]}; null when there is none.
static std::string list_json(const char* name, const char* member, const std::vector<std::string>& texts) {
    Json::Value root(Json::objectValue);
    Json::Value& list = root[name];
    for (const std::string& text : texts) list.append(Json::objectValue)[member] = text;
    return compact_json(root);
}

static bool parse_object(const std::string& json, Json::Value& object) {
    return parse_json(json, object) && object.isObject();
}

int Conf_Item_To_JsonStr(const Conf_Item& item, std::string& json) {
    json = compact_json(to_json(item));
    return 0;
}

int JsonStr_To_Conf_Item(const std::string& json, Conf_Item& item) {
    Json::Value object;
    if (!parse_object(json, object)) return -1;
    from_json(object, item);
    return 0;
}

int vtStrings_To_JsonStr(const std::vector<std::string>& texts, std::string& json) {
    json = list_json("vtStr", "item", texts);
    return 0;
}

int JsonStr_To_vtStrings(const std::string& json, std::vector<std::string>& texts) {
    Json::Value root;
    if (!parse_object(json, root)) return -1;
    for (const Json::Value& each : root["vtStr"]) {
        if (!each.isObject() || !each["item"].isString()) return -1;
        texts.push_back(each["item"].asString());
    }
    return 0;
}

int Apm_Msg_To_JsonStr(const Apm_Msg& message, std::string& json) {
    Json::Value object(Json::objectValue);
    object["apm_type"] = message.apm_type;
    object["ins_name"] = message.ins_name;
    object["db_name"] = message.db_name;
    json = compact_json(object);
    return 0;
}

int JsonStr_To_Apm_Msg(const std::string& json, Apm_Msg& message) {
    Json::Value object;
    if (!parse_object(json, object)) return -1;
    if (!object["apm_type"].isInt() || !object["ins_name"].isString() || !object["db_name"].isString()) return -1;
    message = {object["apm_type"].asInt(), object["ins_name"].asString(), object["db_name"].asString()};
    return 0;
}

// --- Checks -------------------------------------------------------------------------------------------------------------

void set_parameters(CMySqlWrapper& server, const Conf_Item& item, const std::string& database) {
    server.SetDBParam(item.strHost, item.strDBUser, item.strDBPwd, database, item.nPort, item.strBasePath);
}

bool checkInstance(const Conf_Item& item, std::string& error) {
    CMySqlWrapper server;
    set_parameters(server, item);
    if (!server.openConnection()) {
        error = server.getSqlErrorLog();
        PLUGIN_LOG(PL_ERROR, "Check failed.");
        return false;
    }
    server.destroyConnection();
    PLUGIN_LOG(PL_DEBUG, "Check OK");
    return true;
}

int check_Conf_Item_isvalid(const Conf_Item& item) {
    auto invalid = [](int code, const char* what, const std::string& value, const char* why) {
        PLUGIN_LOG(PL_ERROR, "check_Conf_Item_isvalid %s%s %s.", what, value.c_str(), why);
        return code;
    };
    if (item.strInsName.empty()) return invalid(24001, "insname", "", "is null");
    if (item.strDBUser.empty()) return invalid(24002, "strDBUser", "", "is null");
    if (!checkIP(item.strHost) && item.strHost != "localhost")
        return invalid(24003, "strHost:", item.strHost, "is invalid");
    if (!IsFileExsit(item.strBasePath)) return invalid(24004, "socket file:", item.strBasePath, "is not esxit");
    if (!IsPathExsit(item.strBinPath.c_str()))
        return invalid(24004, "mysql bin path:", item.strBinPath, "is not esxit");
    if (!IsPathExsit(item.strBinLogPath.c_str()))
        return invalid(24006, "mysql bin log path:", item.strBinLogPath, "is not esxit");
    return 0;
}

// --- Browse requests ----------------------------------------------------------------------------------------------------

namespace {

// A member of the request; false when it is no text. A missing one is empty.
bool read_text(const Json::Value& request, const char* name, std::string& text) {
    const Json::Value& value = request[name];
    if (!value.isString() && !value.isNull()) return false;
    text = value.asString();
    return true;
}

bool read_instance(const Json::Value& request, Conf_Item& item) {
    static constexpr Field<Conf_Item> MEMBERS[] = {
        {"strName", &Conf_Item::strInsName},      {"strHostIp", &Conf_Item::strHost},
        {"strUser", &Conf_Item::strDBUser},       {"strPasswd", &Conf_Item::strDBPwd},
        {"strSocket", &Conf_Item::strBasePath},   {"strRunBinPath", &Conf_Item::strBinPath},
        {"strCode", &Conf_Item::strCharacterSet}, {"strLogPath", &Conf_Item::strBinLogPath}};
    for (const auto& member : MEMBERS) {
        if (!read_text(request, member.name, item.*member.text)) return false;
    }
    if (item.strDBPwd == " ") item.strDBPwd.clear();
    std::string port;
    if (!read_text(request, "strPort", port)) return false;
    item.nPort = static_cast<unsigned>(strtoul(port.c_str(), nullptr, 10));
    return true;
}

bool refuse(const char* why) {
    PLUGIN_LOG(PL_ERROR, "%s", why);
    return false;
}

bool report(const char* operation, bool done) {
    PLUGIN_LOG(PL_DEBUG, "browse %s %s.", operation, done ? "ok" : "failed");
    return done;
}

bool list_instances(const Json::Value&, std::string& reply) {
    return report("list", vtConf_Item.list_ConfItem(reply));
}

template<bool (InstanceStore::*STORE)(const Conf_Item&)>
bool store_instance(const Json::Value& request, std::string&) {
    Conf_Item item;
    std::string error;
    if (!read_instance(request, item)) return false;
    if (!checkInstance(item, error)) return refuse("invalid instance");
    return report(STORE == &InstanceStore::add_ConfItem ? "add" : "mod", (vtConf_Item.*STORE)(item));
}

bool delete_instance(const Json::Value& request, std::string&) {
    std::string name;
    if (!read_text(request, "strName", name)) return false;
    if (!name.empty()) return report("del", vtConf_Item.del_ConfItem(name));
    PLUGIN_LOG(PL_ERROR, "instance name is null");
    return true;
}

bool list_databases(const Json::Value& request, std::string& reply) {
    Conf_Item item;
    std::string name;
    if (!read_text(request, "strName", name)) return false;
    if (name.empty()) return refuse("instance name is null");
    if (!vtConf_Item.get_ConfItem(name, item)) return refuse("browse GetConfItem failed.");
    CMySqlWrapper server;
    set_parameters(server, item);
    std::vector<std::string> names;
    if (!server.GetAllDatabases(names)) return refuse("browse get database list failed.");
    reply = list_json("vtDatabase", "strDatabase", names);
    return report("get database list", true);
}

bool list_tables(const Json::Value& request, std::string& reply) {
    Conf_Item item;
    std::string name, database;
    if (!read_text(request, "strName", name) || !read_text(request, "strDatabase", database)) return false;
    if (name.empty() || database.empty()) return refuse("instance or database is null");
    if (!vtConf_Item.get_ConfItem(name, item)) return refuse("browse GetConfItem failed.");
    CMySqlWrapper server;
    set_parameters(server, item, database);
    std::vector<std::string> names;
    if (!server.GetAllTables(names)) return report("gall tables list", false);
    reply = list_json("vtTable", "strTable", names);
    return report("gall tables list", true);
}

constexpr struct {
    const char* type;
    bool (*run)(const Json::Value& request, std::string& reply);
} OPERATIONS[] = {{"GI", list_instances},
                  {"AI", store_instance<&InstanceStore::add_ConfItem>},
                  {"MI", store_instance<&InstanceStore::mod_ConfItem>},
                  {"DI", delete_instance},
                  {"GD", list_databases},
                  {"GT", list_tables}};

} // namespace

bool parsebrowse(const std::string& text, std::string& reply) {
    reply.clear();
    Json::Value request;
    if (!parse_object(text, request)) return refuse("Reader json failed");
    std::string type, name;
    if (!read_text(request, "strOperType", type)) return false;
    read_text(request, "strName", name);
    PLUGIN_LOG(PL_DEBUG, "browse msg=%s %s.", type.c_str(), name.c_str()); // the rest may be a password
    if (type.empty()) return refuse("OperType is null");
    for (const auto& operation : OPERATIONS) {
        if (type == operation.type) return operation.run(request, reply);
    }
    PLUGIN_LOG(PL_ERROR, "invalid OperType:%s", type.c_str());
    return false;
}

// --- Paths --------------------------------------------------------------------------------------------------------------

bool IsPathSeparator(char character) {
    return character == '/' || character == '\\';
}

void strip_trailing_slashes(std::string& path) {
    while (!path.empty() && IsPathSeparator(path.back())) path.pop_back();
}
