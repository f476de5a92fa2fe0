// Keeps the registered accounts and answers the management console's requests about them.
#include "plugins/objstore/store_browse.h"

#include "objstore/oss/oss_helper.h"

// --- The store ----------------------------------------------------------------------------------------------------------

static TargetStore<Conf_Item>& instances() {
    static TargetStore<Conf_Item> store("oss_agent.conf", "inst_name", store_key("OSS_STORE_KEY", "ELM_ROW_73958246"),
                                        nullptr, GetProgramBasePath);
    return store;
}

void LoadAgentConfInfo() {
    instances().load_ConfInfo();
}
bool AddConfItem(const Conf_Item& item) {
    return instances().add_ConfItem(item);
}
bool ModConfItem(const Conf_Item& item) {
    return instances().mod_ConfItem(item);
}
bool DelConfItem(const std::string& name) {
    return instances().del_ConfItem(name);
}
bool GetConfItem(const std::string& name, Conf_Item& item) {
    return instances().get_ConfItem(name, item);
}

bool ListConfItem(std::string& reply) {
    Json::Value root(Json::objectValue);
    Json::Value& list = root["vtInstance"]; // null when there is none
    for (const Conf_Item& item : instances().all()) list.append(to_json(item));
    reply = compact_json(root);
    return true;
}

// --- Browse requests ----------------------------------------------------------------------------------------------------

namespace {

bool refuse(const char* why) {
    PLUGIN_LOG(PL_ERROR, "%s", why);
    return false;
}

bool refuse(const HttpStatus& status, const char* what) {
    PLUGIN_LOG(PL_ERROR, "errmsg:%s", status.getErrorMsg().c_str());
    return refuse(what);
}

bool report(const char* operation, bool done) {
    PLUGIN_LOG(PL_DEBUG, "browse %s %s.", operation, done ? "ok" : "failed");
    return done;
}

// A missing member is empty.
std::string text_of(const Json::Value& request, const char* name) {
    const Json::Value& value = request[name];
    return value.isString() ? value.asString() : "";
}

// Only an account that the store knows is kept.
template<bool STORE(const Conf_Item&)>
bool store_instance(const Json::Value& request, std::string&) {
    Conf_Item item;
    from_json(request, item);
    HttpStatus status;
    const char* operation = STORE == AddConfItem ? "add" : "mod";
    if (!OssHelper::checkUserInfo(item.user(), status)) return refuse(status, "The store refuses the account.");
    return report(operation, STORE(item));
}

bool delete_instance(const Json::Value& request, std::string&) {
    const std::string name = text_of(request, "inst_name");
    return name.empty() ? refuse("instance name is null") : report("del", DelConfItem(name));
}

// Writes {"NAME":[{"MEMBER":text},...]}; nothing when there are no texts. Long lists become several such lines, since no
// message to the console may reach 1,000,000 bytes, and JSON may take six for one.
void write_list(const char* name, const char* member, const StringList& texts, std::string& reply) {
    constexpr size_t MOST_BYTES = 150000;
    Json::Value root(Json::objectValue);
    size_t bytes = 0;
    for (const std::string& text : texts) {
        if (bytes + text.size() > MOST_BYTES) {
            reply += compact_json(root);
            root.clear();
            bytes = 0;
        }
        root[name].append(Json::objectValue)[member] = text;
        bytes += text.size() + 20;
    }
    if (!root.empty()) reply += compact_json(root);
}

bool list_buckets(const Json::Value& request, std::string& reply) {
    Conf_Item item;
    const std::string name = text_of(request, "inst_name");
    if (name.empty()) return refuse("instance name is null");
    if (!GetConfItem(name, item)) return refuse("browse GetConfItem failed.");
    HttpStatus status;
    BucketList buckets;
    if (!OssHelper(item.user()).getAllBuckets(buckets, status)) {
        return refuse(status, "browse get database list failed.");
    }
    write_list("vtBucketList", "bucket", buckets, reply);
    return report("get database list", true);
}

bool list_objects(const Json::Value& request, std::string& reply) {
    Conf_Item item;
    if (!GetConfItem(text_of(request, "inst_name"), item)) return refuse("browse GetConfItem failed.");
    HttpStatus status;
    ObjectList objects;
    if (!OssHelper(item.user()).getBucketObjects(text_of(request, "bucket"), objects, status)) {
        return refuse(status, "browse get tables list failed.");
    }
    StringList names;
    for (const ObjectInfo& object : objects) names.push_back(object.getKey());
    write_list("vtObjectList", "object", names, reply);
    return report("get tables list", true);
}

constexpr struct {
    const char* type;
    bool (*run)(const Json::Value& request, std::string& reply);
} OPERATIONS[] = {{"GI", [](const Json::Value&, std::string& reply) { return report("list", ListConfItem(reply)); }},
                  {"AI", store_instance<AddConfItem>},
                  {"MI", store_instance<ModConfItem>},
                  {"DI", delete_instance},
                  {"GD", list_buckets},
                  {"GT", list_objects}};

} // namespace

bool parsebrowse(const std::string& text, std::string& reply) {
    reply.clear();
    Json::Value request;
    if (!parse_json(text, request) || !request.isObject()) return refuse("Reader json failed");
    const std::string type = text_of(request, "strOperType");
    if (type.empty()) return refuse("browse invalid msg.");
    PLUGIN_LOG(PL_DEBUG, "browse msg=%s.", type.c_str());
    for (const auto& operation : OPERATIONS) {
        if (type == operation.type) return operation.run(request, reply);
    }
    return refuse("browse invalid type.");
}
