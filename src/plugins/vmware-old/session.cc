/*
 * Finds machines by way of their host and changes their state, on top of what CWebSerWrapper
 * offers. A lookup goes from a datacenter to its compute resources and on to their hosts, and
 * keeps the machines of the host named in host_name_. Change tracking is read first and altered
 * only if it differs, and power changes run as tasks. A snapshot still marked for removal and an
 * open login are cleared up when the session is destroyed. Apart from this stands a helper that
 * dumps a buffer as hex into a numbered file.
 */
#include "plugins/vmware-old/session.h"

#include <atomic>

#include "plugins/common/plugin_util.h"

// Here, while its lookups are still there.
COlderSession::~COlderSession() {
    // The removal needs the login, so it has to come before the logout.
    if (removes_snapshot_ && !snapshot_name_.empty()) RemoveVMSnapshot();
    removes_snapshot_ = false;
    if (is_logged_in_) LogoutVMHost();
}

// Every host system of a datacenter's compute resources.
bool COlderSession::visit_hosts(const ManagedObjectReference& datacenter, const Visit& visit) {
    std::vector<ObjectContent> contents;
    if (!find_compute_resources(datacenter,
                                {{"ComputeResource", {"name", "host"}}, {"ClusterComputeResource", {"name", "host"}}},
                                contents))
        return false;
    for (const ObjectContent& content : contents) {
        const Element* hosts = content.property("host");
        // A resource without hosts, or a host whose name can't be read, is skipped and the rest
        // are still visited. Only a failed query for the resources gives false.
        if (!hosts) continue;
        for (const ManagedObjectReference& host : hosts->references()) {
            Element name;
            if (!read_value(host, "name", name)) continue;
            PLUGIN_LOG(PL_DEBUG, "host name=%s.", name.text.c_str());
            visit(name.text, host);
        }
    }
    return true;
}

std::vector<ManagedObjectReference> COlderSession::GetVMMorbyDCMor(const ManagedObjectReference& datacenter,
                                                                   const std::string& vm_name) {
    // Stays empty when the query fails or no host bears host_name_, so the caller can't tell these
    // cases apart.
    std::vector<ManagedObjectReference> machines;
    visit_hosts(datacenter, [&](const std::string& name, const ManagedObjectReference& host) {
        if (name == host_name_) add_machines(host, {{"VMTraversalSpec", "HostSystem", "vm", {}}}, vm_name, machines);
    });
    return machines;
}

bool COlderSession::ConfigVM_CBT(bool enable) {
    {
        // Turn is held for the check alone; the inner block ends it before the base class makes
        // the change. A machine that doesn't report the setting goes on to the base class, even
        // for false.
        Turn turn(*this);
        Element config, runtime;
        if (!GetVMConfigInfo(config, runtime)) return false;
        if (config.child("changeTrackingEnabled") && config.flag_of("changeTrackingEnabled") == enable) return true;
    }
    return CWebSerWrapper::ConfigVM_CBT(enable);
}

bool COlderSession::find_host_and_pool(const std::vector<ManagedObjectReference>& hosts, ManagedObjectReference& host,
                                       ManagedObjectReference& pool) {
    // The list must not be empty. The pool is found through the host's parent, so host and pool
    // belong together.
    host = hosts[0];
    Element resource, root;
    if (!read_value(host, "parent", resource) || !read_value(resource.as_reference(), "resourcePool", root)) {
        PLUGIN_LOG(PL_ERROR, "GetObjectProperties for resourcePool failed.");
        return false;
    }
    pool = root.as_reference();
    return true;
}

bool COlderSession::PowerVM(const std::string& vm_name, bool on) {
    PLUGIN_LOG(PL_DEBUG, "PowerVM. vmname=%s.", vm_name.c_str());
    const ManagedObjectReference vm = GetVMManagedObjectRef(vm_name);
    if (vm) return run_task(on ? "PowerOnVM_Task" : "PowerOffVM_Task", vm, "");
    PLUGIN_LOG(PL_ERROR, "GetVMManagedObjectRef failed.");
    return false;
}

void LogBufInfo(const char* buffer, int length) {
    static std::atomic<int> number = 0;
    std::string base, text;
    for (int i = 0; i < length; i++) {
        // The cast keeps a negative char from being widened with its sign: 0xff prints as "ff",
        // not "ffffffff".
        text += FormatString("%02x ", static_cast<unsigned char>(buffer[i]));
        if (i % 16 == 15) text += "\n";
    }
    GetClientBasePath(base);
    // The counter starts again with each process, so the files of an earlier run are replaced from
    // res_sector_1 on.
    ReplaceFile(base + "sbin/res_sector_" + std::to_string(++number), text);
}
