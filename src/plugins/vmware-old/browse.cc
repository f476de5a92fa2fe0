// The older console's requests, split at '$':
//
//     H$L                            the stored servers      H$A$host&user&password   store one    H$U$...   change one
//     H$D$host                       forget one              C$host$user$password     try its login
//     G$host$user$password           its machines            S$host$user$password     its datastores
#include "plugins/common/plugin_util.h"
#include "plugins/vmware-old/session.h"
#include "plugins/vsphere/jobs/targets.h"

static bool change_store(const std::vector<std::string>& parts) {
    const std::string& operation = parts[1];
    if (operation == "D") return vtConf_Item.del_ConfItem(parts[2]);
    std::vector<std::string> fields;
    if (SplitString(parts[2], '&', fields) != 3) return false;
    const Conf_Item item{fields[0], fields[1], fields[2]};
    return operation == "A" ? vtConf_Item.add_ConfItem(item) : operation == "U" && vtConf_Item.mod_ConfItem(item);
}

bool COlderSession::AgentBrowse(const std::string& request, std::string& reply) {
    reply.clear();
    std::vector<std::string> parts;
    SplitString(request, '$', parts);
    if (parts.size() < 2) return false;
    if (parts[0] == "H" && parts[1] == "L") {
        for (const Conf_Item& item : vtConf_Item.all()) reply += write_older_form({item});
        if (reply.empty()) reply.push_back(' ');
        return true;
    }
    if (parts[0] == "H") return parts.size() > 2 && change_store(parts);
    if (parts.size() < 4 || (parts[0] != "C" && parts[0] != "G" && parts[0] != "S")) return false;
    if (!LoginVMHost("https://" + parts[1] + "/sdk", parts[1], parts[2], parts[3])) return false;
    bool is_read = true;
    if (parts[0] == "G") GetBrowseVMListJsonInfo(reply);
    if (parts[0] == "S") is_read = GetDatastoreJsonList(reply);
    LogoutVMHost();
    return is_read;
}

// --- Machines ----------------------------------------------------------------------------------------------------------------

bool COlderSession::GetBrowseVMListJsonInfo(std::string& reply) {
    std::vector<ObjectContent> contents;
    if (!find_datacenters(contents)) return false;
    Json::Value root(Json::objectValue);
    const Element* about = content_.child("about");
    root["hostIp"] = host_ip_;
    for (const char* name : {"apiType", "apiVersion", "build", "version"})
        root[name] = about ? about->text_of(name) : "";
    Json::Value& datacenters = root["vtDataCenter"];
    for (const ObjectContent& content : contents) {
        const Element* name = content.property("name");
        if (!name) continue;
        Json::Value datacenter(Json::objectValue);
        datacenter["dcName"] = name->text;
        Json::Value& hosts = datacenter["vtHost"];
        visit_hosts(content.obj, [&](const std::string& host_name, const ManagedObjectReference& host) {
            Json::Value listed(Json::objectValue);
            listed["hostIp"] = host_name;
            Json::Value& machines = listed["vtVM"];
            Element vms;
            read_value(host, "vm", vms);
            for (const ManagedObjectReference& vm : vms.references()) {
                Element its_name, is_template, power;
                if (!read_value(vm, "name", its_name)) continue;
                if (read_value(vm, "config.template", is_template) && is_template.text == "true") continue;
                read_value(vm, "runtime.powerState", power);
                PLUGIN_LOG(PL_DEBUG, "vm_name=%s.", its_name.text.c_str());
                Json::Value machine(Json::objectValue);
                machine["VMName"] = its_name.text;
                machine["VMState"] = power.text == "poweredOn" ? 1 : power.text == "suspended" ? 2 : 0;
                machine["VMDiskTotal"] = "80GB"; // what this build has always said
                machines.append(machine);
            }
            hosts.append(listed);
        });
        datacenters.append(datacenter);
    }
    reply = compact_json(root);
    return true;
}

// --- Datastores -----------------------------------------------------------------------------------------------------------------

std::vector<COlderSession::Datastore> COlderSession::read_datastores(const ManagedObjectReference& owner) {
    std::vector<Datastore> datastores;
    Element references;
    read_value(owner, "datastore", references);
    for (const ManagedObjectReference& reference : references.references()) {
        Element name, total, free;
        if (!read_value(reference, "name", name)) continue;
        read_value(reference, "summary.capacity", total);
        read_value(reference, "summary.freeSpace", free);
        Datastore& datastore = datastores.emplace_back();
        datastore.name = name.text;
        format_capacity(atoll(total.text.c_str()), datastore.total);
        format_capacity(atoll(free.text.c_str()), datastore.free);
    }
    return datastores;
}

bool COlderSession::GetDatastoreList(std::string& text) {
    text.clear();
    std::vector<ObjectContent> contents;
    if (!find_datacenters(contents)) return false;
    for (const ObjectContent& content : contents) {
        const Element* name = content.property("name");
        if (!name) continue;
        text += name->text + "?";
        for (const Datastore& each : read_datastores(content.obj))
            text += each.name + "&" + each.total + ":" + each.free + "#";
        text += "$";
    }
    return true;
}

bool COlderSession::GetDatastoreJsonList(std::string& reply) {
    std::vector<ObjectContent> contents;
    if (!find_datacenters(contents)) return false;
    Json::Value root(Json::objectValue);
    Json::Value& datacenters = root["vtDSDataCenterInfo"];
    for (const ObjectContent& content : contents) {
        const Element* name = content.property("name");
        if (!name) continue;
        Json::Value datacenter(Json::objectValue);
        datacenter["dcName"] = name->text;
        Json::Value& hosts = datacenter["vtDSHostInfo"];
        visit_hosts(content.obj, [&](const std::string& host_name, const ManagedObjectReference& host) {
            Json::Value listed(Json::objectValue);
            listed["hostIp"] = host_name;
            Json::Value& datastores = listed["vtDStoreInfo"];
            for (const Datastore& datastore : read_datastores(host)) {
                Json::Value entry(Json::objectValue);
                entry["dsName"] = datastore.name;
                entry["dsTotalCapacity"] = datastore.total;
                entry["dsFreeCapacity"] = datastore.free;
                datastores.append(entry);
            }
            hosts.append(listed);
        });
        datacenters.append(datacenter);
    }
    reply = compact_json(root);
    return true;
}
