// The management console's requests: the list of stored servers, and what a server holds. A request is one JSON object:
//
//     {"strOperType":"GI"}                                                        the stored servers
//     {"strOperType":"AI" or "MI","strHost":...,"strUser":...,"strPasswd":...}    store one whose login works; change one
//     {"strOperType":"DI","strName":...}                                          forget one
//     {"strOperType":"GV" or "GD","strHost":...,"strUser":...,"strPasswd":...}    its machines; its datastores
//
// A fault on the way through a server's inventory leaves out the object that it met; the rest is listed.
#include "plugins/vmware/browse.h"
#include "plugins/common/plugin_util.h"
#include "plugins/vsphere/jobs/targets.h"

static std::string capacity_text(long long bytes) {
    std::string text;
    format_capacity(bytes, text);
    return text;
}

// --- Requests ---------------------------------------------------------------------------------------------------------------

bool CBrowseSession::AgentBrowse(const std::string& request, std::string& reply) {
    PLUGIN_LOG(PL_DEBUG, "AgentBrowse");
    reply.clear();
    if (request.empty()) {
        PLUGIN_LOG(PL_ERROR, "msg is NULL");
        return false;
    }
    Json::Value root;
    if (!parse_json(request, root) || !root.isObject()) {
        PLUGIN_LOG(PL_ERROR, "reader.parse Err");
        return false;
    }
    auto member = [&](const char* name) { return root[name].isString() ? root[name].asString() : ""; };
    const std::string operation = member("strOperType"), host = member("strHost"), name = member("strName");
    if (operation.empty()) {
        PLUGIN_LOG(PL_ERROR, "AgentInfo failed.");
        return false;
    }
    auto login = [&] { return LoginVMHost("https://" + host + "/sdk", host, member("strUser"), member("strPasswd")); };

    if (operation == "GI") return vtConf_Item.list_ConfItem(reply);
    if (operation == "AI" || operation == "MI") {
        const char* what = operation == "AI" ? "add_ConfItem" : "mod_ConfItem";
        if (!login()) {
            PLUGIN_LOG(PL_ERROR, "%s failed. check login user or passwd.", what);
            return false;
        }
        LogoutVMHost();
        Conf_Item item{host, member("strUser"), member("strPasswd")};
        bool is_stored = operation == "AI" ? vtConf_Item.add_ConfItem(item) : vtConf_Item.mod_ConfItem(item);
        if (!is_stored) PLUGIN_LOG(PL_ERROR, "%s failed.", what);
        return is_stored;
    }
    if (operation == "DI") {
        PLUGIN_LOG(PL_DEBUG, "strInsName=%s", name.c_str());
        if (!name.empty() && vtConf_Item.del_ConfItem(name)) return true;
        PLUGIN_LOG(PL_ERROR, name.empty() ? "del_ConfItem failed. invalid param" : "del_ConfItem failed.");
        return false;
    }
    if (operation == "GV" || operation == "GD") {
        if (!login()) {
            PLUGIN_LOG(PL_ERROR, "get browse info failed. login failed.");
            return false;
        }
        bool is_read = operation == "GV" ? GetBrowseVMListJsonInfo(reply) : GetDatastoreJsonList(reply);
        LogoutVMHost();
        return is_read || operation == "GV"; // without its machines a server still answers, with nothing
    }
    PLUGIN_LOG(PL_ERROR, "AgentInfo failed. invalid param");
    return false;
}

// --- Machines -----------------------------------------------------------------------------------------------------------------

bool CBrowseSession::GetBrowseVMListJsonInfo(std::string& reply) {
    PLUGIN_LOG(PL_DEBUG, "GetBrowseVMListJsonInfo.");
    VMBrowseInfo info;
    info.strHostIp = host_ip_;
    if (const Element* about = content_.child("about")) {
        info.strApiType = about->text_of("apiType");
        info.strApiVersion = about->text_of("apiVersion");
        info.strBuild = about->text_of("build");
        info.strVersion = about->text_of("version");
    }
    std::vector<ObjectContent> contents;
    if (!find_datacenters(contents)) return false;
    for (const ObjectContent& content : contents) {
        const Element* name = content.property("name");
        if (!name) continue;
        PLUGIN_LOG(PL_DEBUG, "datacentername=%s.", name->text.c_str());
        DataCenterInfo& datacenter = info.vtDataCenter.emplace_back();
        datacenter.strDcName = name->text;
        GetDataCenterVmJosnInfo(content.obj, datacenter.vtHost);
    }
    VMBrowseInfoToJsonString(&info, reply);
    PLUGIN_LOG(PL_DEBUG, "jsonvmlist len=%d.", static_cast<int>(reply.size()));
    return true;
}

// What one read of one property gave. A server that can't answer leaves the field as it is; one that answers without a value
// tells that the object is none to list.
enum class Read { VALUE, NOTHING, DROP };

static Read judge(bool has_answer, const std::vector<ObjectContent>& contents, const Element*& value) {
    if (!has_answer || contents.empty()) return Read::NOTHING;
    if (contents[0].propSet.empty()) return Read::DROP;
    value = &contents[0].propSet[0].val;
    return Read::VALUE;
}

// False: it isn't listed.
bool CBrowseSession::read_vm(const ManagedObjectReference& vm, VMInfo& info) {
    bool is_template = false;
    std::string power_state;
    const std::pair<const char*, std::function<void(const Element&)>> FIELDS[] = {
        {"name", [&](const Element& value) { info.strVMName = value.text; }},
        {"config.guestFullName", [&](const Element& value) { info.strVMOSInfo = value.text; }},
        {"config.template", [&](const Element& value) { is_template = value.text == "true" || value.text == "1"; }},
        {"runtime.powerState", [&](const Element& value) { power_state = value.text; }},
    };
    std::vector<ObjectContent> contents;
    for (const auto& [path, take] : FIELDS) {
        const Element* value = nullptr;
        switch (judge(GetObjectProperties(vm, {path}, contents), contents, value)) {
        case Read::VALUE: take(*value); break;
        case Read::NOTHING: break;
        case Read::DROP: PLUGIN_LOG(PL_TRACE, "GetObjectProperties failed from %s", path); return false;
        }
    }
    if (is_template) return false;
    if (GetObjectProperties(vm, {"config.hardware.device"}, contents)) {
        for (const ObjectContent& content : contents) {
            if (content.propSet.empty()) continue;
            for (const Element& device : content.propSet[0].val.children) {
                if (is_virtual_disk(device))
                    info.vtDiskInfo.push_back({0, capacity_text(device.number_of("capacityInKB") * 1024)});
            }
        }
    }
    info.nVMState = power_state == "poweredOn" ? 1 : power_state == "suspended" ? 2 : 0;
    PLUGIN_LOG(PL_TRACE, "vm_name=%s.", info.strVMName.c_str());
    return true;
}

// Both lists of a compute resource's root pool; neither, when the answer lacks one.
void CBrowseSession::read_root_pool(const ManagedObjectReference& pool, std::vector<VMInfo>& vms,
                                    std::vector<ResPoolInfo>& pools) {
    std::vector<ObjectContent> contents;
    if (!GetObjectProperties(pool, {"vm", "resourcePool"}, contents)) {
        PLUGIN_LOG(PL_DEBUG, "GetObjectProperties of resourcePool failed");
        return;
    }
    if (contents.empty()) return;
    if (contents[0].propSet.size() < 2) {
        PLUGIN_LOG(PL_TRACE, "GetObjectProperties failed from host");
        return;
    }
    for (const DynamicProperty& property : contents[0].propSet) {
        if (property.name == "vm") {
            for (const ManagedObjectReference& vm : property.val.references()) {
                VMInfo info;
                if (read_vm(vm, info)) vms.push_back(std::move(info));
            }
        } else if (property.name == "resourcePool") {
            GetResourcePoolInfo(property.val.references(), pools);
        }
    }
}

void CBrowseSession::GetDataCenterVmJosnInfo(const ManagedObjectReference& datacenter, std::vector<HostInfo>& hosts) {
    Turn turn(*this);
    PLUGIN_LOG(PL_DEBUG, "GetDataCenterVmJosnInfo.");
    std::vector<ObjectContent> contents, of_host;
    if (!find_compute_resources(datacenter, {{"ComputeResource", {"name", "host", "resourcePool"}}}, contents)) return;
    for (const ObjectContent& content : contents) {
        HostInfo& host = hosts.emplace_back();
        for (const DynamicProperty& property : content.propSet) {
            if (property.name == "name") {
                host.strHostIp = property.val.text;
            } else if (property.name == "resourcePool") {
                read_root_pool(property.val.as_reference(), host.vtVM, host.vtResPool);
            } else if (property.name == "host") {
                for (const ManagedObjectReference& system : property.val.references()) {
                    if (!GetObjectProperties(system, {"name", "hardware"}, of_host) || of_host.empty()) continue;
                    UUIDInfo& info = host.vtHostUuid.emplace_back();
                    if (const Element* name = of_host[0].property("name")) info.strHostName = name->text;
                    const Element* hardware = of_host[0].property("hardware");
                    const Element* of_system = hardware ? hardware->child("systemInfo") : nullptr;
                    if (of_system) info.strUuid = of_system->text_of("uuid");
                }
            }
        }
    }
}

void CBrowseSession::GetDataCenterClusterJosnInfo(const ManagedObjectReference& datacenter,
                                                  std::vector<ClusterInfo>& clusters) {
    PLUGIN_LOG(PL_DEBUG, "GetDataCenterClusterJosnInfo.");
    std::vector<ObjectContent> contents;
    if (!find_compute_resources(datacenter, {{"ClusterComputeResource", {"name", "resourcePool"}}}, contents)) return;
    for (const ObjectContent& content : contents) {
        ClusterInfo& cluster = clusters.emplace_back();
        if (const Element* name = content.property("name")) cluster.strClusterName = name->text;
        if (const Element* pool = content.property("resourcePool"))
            read_root_pool(pool->as_reference(), cluster.vtVM, cluster.vtResPool);
    }
}

// False: a pool couldn't be read, and the ones behind it weren't visited.
bool CBrowseSession::GetResourcePoolInfo(const std::vector<ManagedObjectReference>& pools,
                                         std::vector<ResPoolInfo>& infos) {
    PLUGIN_LOG(PL_TRACE, "begin GetResourcePoolInfo");
    for (const ManagedObjectReference& pool : pools) {
        std::vector<ObjectContent> contents;
        if (!GetObjectProperties(pool, {"name", "vm", "resourcePool"}, contents)) {
            PLUGIN_LOG(PL_ERROR, "GetObjectProperties failed");
            return false;
        }
        if (contents.empty()) continue;
        ResPoolInfo info;
        for (const DynamicProperty& property : contents[0].propSet) {
            if (property.name == "name") {
                info.strPoolName = property.val.text;
            } else if (property.name == "vm") {
                for (const ManagedObjectReference& vm : property.val.references()) {
                    VMInfo machine;
                    if (read_vm(vm, machine)) info.vtVM.push_back(std::move(machine));
                }
            } else if (property.name == "resourcePool") {
                GetResourcePoolInfo(property.val.references(), info.vtResPool);
            }
        }
        infos.push_back(std::move(info));
    }
    return true;
}

// --- Datastores -----------------------------------------------------------------------------------------------------------------

bool CBrowseSession::GetDatastoreJsonList(std::string& reply) {
    PLUGIN_LOG(PL_DEBUG, "GetDatastoreJsonList.");
    std::vector<ObjectContent> contents;
    if (!find_datacenters(contents)) return false;
    DSListInfo info;
    for (const ObjectContent& content : contents) {
        const Element* name = content.property("name");
        if (!name) continue;
        DSDataCenterInfo& datacenter = info.vtDSDataCenterInfo.emplace_back();
        datacenter.strDcName = name->text;
        GetDataCenterDStoreJosnInfo(content.obj, datacenter.vtDSHostInfo);
    }
    DSListInfoToJsonString(&info, reply);
    PLUGIN_LOG(PL_DEBUG, "strDatastoreList=%s.", reply.c_str());
    return true;
}

void CBrowseSession::GetDataCenterDStoreJosnInfo(const ManagedObjectReference& datacenter,
                                                 std::vector<DSHostInfo>& hosts) {
    PLUGIN_LOG(PL_DEBUG, "GetDataCenterDStoreJosnInfo.");
    static const std::vector<std::string> PATHS = {"name", "datastore", "resourcePool"};
    std::vector<ObjectContent> contents, answer;
    if (!find_compute_resources(datacenter, {{"ComputeResource", PATHS}, {"ClusterComputeResource", PATHS}}, contents))
        return;
    for (const ObjectContent& content : contents) {
        DSHostInfo& host = hosts.emplace_back();
        for (const DynamicProperty& property : content.propSet) {
            if (property.name == "name") {
                host.strHostIp = property.val.text;
            } else if (property.name == "datastore") {
                for (const ManagedObjectReference& datastore : property.val.references()) {
                    std::string values[3];
                    bool is_listed = true;
                    for (int field = 0; field < 3 && is_listed; field++) {
                        static const char* const FIELDS[] = {"name", "summary.capacity", "summary.freeSpace"};
                        const Element* value = nullptr;
                        Read read = judge(GetObjectProperties(datastore, {FIELDS[field]}, answer), answer, value);
                        if (value) values[field] = value->text;
                        is_listed = read != Read::DROP;
                    }
                    if (!is_listed) continue;
                    host.vtDStoreInfo.push_back(
                        {values[0], capacity_text(atoll(values[1].c_str())), capacity_text(atoll(values[2].c_str()))});
                }
            } else if (property.name == "resourcePool") {
                if (!GetObjectProperties(property.val.as_reference(), {"resourcePool"}, answer)) {
                    PLUGIN_LOG(PL_DEBUG, "GetObjectProperties of resourcePool failed");
                } else if (!answer.empty()) {
                    const Element* pools = answer[0].property("resourcePool");
                    if (pools) GetResourcePoolMorByName(pools->references(), host.vtDResPool, true);
                }
            }
        }
    }
}
