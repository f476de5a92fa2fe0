// A machine's configuration file, fetched and brought back, and its registration as a new machine: see session.h.
#include <curl/curl.h>
#include <poll.h>
#include <unistd.h>

#include "plugins/common/plugin_util.h"
#include "plugins/common/tool.h"
#include "plugins/vsphere/session.h"

// --- The configuration file --------------------------------------------------------------------------------------------------

static std::string escape(const std::string& text, bool keeps_slashes) {
    // Gives an empty text when curl can't escape; curl_free takes the null pointer then.
    std::string escaped;
    char* part = curl_easy_escape(nullptr, text.c_str(), static_cast<int>(text.size()));
    if (part) escaped = part;
    curl_free(part);
    // curl escapes slashes too, which would make one long name of a path. Turned back, "web 1/web
    // 1.vmx" becomes "web%201/web%201.vmx". A "%2F" that was in the name itself is no trouble: its
    // percent sign has become "%25", so it isn't found here.
    for (size_t at = 0; keeps_slashes && (at = escaped.find("%2F", at)) != std::string::npos;)
        escaped.replace(at, 3, "/");
    return escaped;
}

// The path and the datacenter may consist of several parts and keep their slashes; the datastore's
// name is one value. "a/a.vmx" on "ds 1" in "dc" gives /folder/a/a.vmx?dcPath=dc&dsName=ds%201.
std::string CWebSerWrapper::datastore_url(const std::string& path, const std::string& datastore) const {
    return "https://" + host_ip_ + "/folder/" + escape(path, true) + "?dcPath=" + escape(datacenter_name_, true) +
           "&dsName=" + escape(datastore, false);
}

// Runs sbin/dsxfer DIRECTION SOURCE DESTINATION USER, the password on its input. It ends with 0 when it failed.
bool CWebSerWrapper::transfer(const char* direction, const std::string& source, const std::string& destination,
                              const char* caller) {
    std::string base;
    GetClientBasePath(base);
    const std::string program = base + "sbin/dsxfer", log = base + "sbin/dsxfer.log";
    PLUGIN_LOG(PL_DEBUG, "dsxfer log path:%s.", log.c_str());
    PLUGIN_LOG(PL_DEBUG, "dsxfer path:%s.", program.c_str());
    // This text is for the logs: the tool gets its arguments as a list below. The password is in
    // neither of them.
    const std::string command =
        program + " \"" + direction + "\" \"" + source + "\" \"" + destination + "\" \"" + user_ + "\"\n";
    PLUGIN_LOG(PL_DEBUG, "%s: cmdinfo=%s", caller, command.c_str());
    WriteFile(log, command);
    Tool tool;
    // Stays -1 when the tool can't be started, which the check at the end takes as a failure.
    int result = -1;
    if (tool.start({{program, direction, source, destination, user_}}, Tool::READ, password_ + "\n")) {
        // What the tool prints isn't used, but it has to be read: a full pipe would block the
        // tool, and the end of its output tells that it is through.
        char dropped[4096];
        do {
            // Waits a second at most at a time, so that a stop of the job is noticed even while
            // the tool prints nothing. Once the tool is stopped the loop ends and the read below
            // takes what is left.
            for (pollfd output{tool.descriptor(), POLLIN, 0}; !tool.is_stopped() && poll(&output, 1, 1000) <= 0;) {
                if (is_stopped()) tool.stop();
            }
        } while (tool.read(dropped, sizeof dropped) > 0);
        result = tool.finish();
    }
    if (result > 0 && result < 126) return true; // from there on it couldn't run, or a signal ended it
    PLUGIN_LOG(PL_ERROR, "%s: cmdinfo=%s failed. %s", caller, command.c_str(), tool.errors().c_str());
    return false;
}

bool CWebSerWrapper::DownloadVmxFile(const std::string& local_path) {
    Turn turn(*this);
    std::string file; // "[datastore] path"
    if (!GetVM_VMXFileFullPath(vm_name_, file)) {
        PLUGIN_LOG(PL_ERROR, "GetVM_VMXFileFullPath failed");
        return false;
    }
    // In "[ds1] web/web.vmx" the bracket is at 4, so the path starts at 6 and the datastore's name
    // is the 3 characters from 1. A text that ends at the bracket is refused, because substr would
    // throw for a start beyond the end.
    size_t end = file.find(']');
    if (end == std::string::npos || end + 2 > file.size()) return false;
    unlink(local_path.c_str()); // one of before must not pass for this one
    if (!transfer("get", datastore_url(file.substr(end + 2), file.substr(1, end - 1)), local_path, "DownloadVmxFile"))
        return false;
    // The result of the tool alone isn't enough: the file has to be there as well.
    if (IsFileExsit(local_path) && SyncName(local_path)) return true; // left_snapshots.h
    PLUGIN_LOG(PL_ERROR, "DownloadVmxFile: cmdinfo=%s failed.", local_path.c_str());
    return false;
}

// The file goes to NAME/NAME.vmx, whatever it is called locally. MakeVMPath has to make that
// folder first, and RegisterVM must be given the same path.
bool CWebSerWrapper::UploadVmxFile(const std::string& local_path, const std::string& datastore) {
    Turn turn(*this);
    return transfer("put", local_path, datastore_url(vm_name_ + "/" + vm_name_ + ".vmx", datastore), "UploadVmxFile");
}

bool CWebSerWrapper::MakeVMPath(const std::string& datastore) {
    PLUGIN_LOG(PL_DEBUG, "MakeVMPath. vmname=%s.", vm_name_.c_str());
    // Without a name the path would be the root of the datastore.
    if (vm_name_.empty()) {
        PLUGIN_LOG(PL_ERROR, "MakeVMPath failed.");
        return false;
    }
    Turn turn(*this);
    ManagedObjectReference datacenter = GetDataCenterObjectRef();
    const Element* manager = content_.child("fileManager");
    if (!datacenter || !manager) {
        PLUGIN_LOG(PL_ERROR, "GetDataCenterObjectRef failed.");
        return false;
    }
    Element answer;
    // It is a fault when the folder is there already, so the files of another machine aren't mixed
    // with those of the new one.
    if (!client_.call("MakeDirectory", manager->as_reference(),
                      xml_element("name", "[" + datastore + "]" + vm_name_) + xml_reference("datacenter", datacenter),
                      answer))
        return fault("MakeDirectory");
    sleep(1); // the server's file access needs a moment to see it
    return true;
}

// Deletes the machine's folder with all that is in it, so it must not be called for a machine that
// is still registered there.
bool CWebSerWrapper::RemoveVMPath(const std::string& datastore) {
    Turn turn(*this);
    const ManagedObjectReference datacenter = GetDataCenterObjectRef();
    const Element* manager = content_.child("fileManager");
    // The check of the name matters most here: with an empty one the path would be "[datastore] ",
    // and the root of the datastore would be deleted.
    return datacenter && manager && !vm_name_.empty() &&
           run_task("DeleteDatastoreFile_Task", manager->as_reference(),
                    xml_element("name", "[" + datastore + "] " + vm_name_) + xml_reference("datacenter", datacenter));
}

bool CWebSerWrapper::GetFreeSpace(const std::string& datastore, long long& bytes, bool& is_thin) {
    Turn turn(*this);
    const ManagedObjectReference found = GetDataStoreObjectRef(datastore);
    Element free, capability, answer;
    // The result isn't looked at: if the refresh fails, the older figure is still better than
    // none.
    if (found) client_.call("RefreshDatastore", found, "", answer); // else it may be half an hour old
    // Fails for a datastore that wasn't found as well, since its reference is empty.
    if (!read_value(found, "summary.freeSpace", free)) return false;
    bytes = atoll(free.text.c_str());
    // True only if the capabilities could be read and don't have the flag.
    // MachineRestore::has_room then warns of too little space instead of refusing; if they can't
    // be read, it stays with the refusal.
    is_thin = read_value(found, "capability", capability) && !capability.flag_of("perFileThinProvisioningSupported");
    return true;
}

// --- Registration ---------------------------------------------------------------------------------------------------------------

ManagedObjectReference CWebSerWrapper::GetResourcePoolMorByName(const std::vector<ManagedObjectReference>& pools,
                                                                std::vector<DResPoolInfo>& infos, bool collect) {
    // Works in two ways. Without `collect` it searches depth first for the pool named pool_name_
    // and leaves `infos` alone. With it, it compares no names and builds the tree of pools in
    // `infos`, and the result is empty.
    for (const ManagedObjectReference& pool : pools) {
        std::vector<ObjectContent> contents;
        // A pool that can't be read is left out together with those below it, and the search goes
        // on with the next.
        if (!GetObjectProperties(pool, {"name", "resourcePool"}, contents) || contents.empty()) continue;
        DResPoolInfo info;
        for (const DynamicProperty& property : contents[0].propSet) {
            if (property.name == "name") {
                if (!collect && property.val.text == pool_name_) return pool;
                info.strPoolName = property.val.text;
            } else if (property.name == "resourcePool") {
                ManagedObjectReference found =
                    GetResourcePoolMorByName(property.val.references(), info.vtResPool, collect);
                // Never taken while collecting, since the result is empty then on all levels.
                if (found) return found;
            }
        }
        if (collect) infos.push_back(std::move(info));
    }
    return {};
}

// Looks through the hosts of a datastore for the one whose compute resource has the target's name, and takes its root pool, or
// the one below it that is named. False after a fault; what isn't found stays empty.
bool CWebSerWrapper::find_host_and_pool(const std::vector<ManagedObjectReference>& hosts, ManagedObjectReference& host,
                                        ManagedObjectReference& pool) {
    for (const ManagedObjectReference& each : hosts) {
        Element resource, name, root;
        // The parent of a host is its compute resource, which has the name that the target is
        // given by, and the root pool.
        if (!read_value(each, "parent", resource)) {
            PLUGIN_LOG(PL_ERROR, "GetObjectProperties for computeresource failed.");
            return false;
        }
        if (!read_value(resource.as_reference(), "name", name)) {
            PLUGIN_LOG(PL_ERROR, "GetObjectProperties for resourcePool failed.");
            return false;
        }
        PLUGIN_LOG(PL_DEBUG, "register find host name=%s.", name.text.c_str());
        PLUGIN_LOG(PL_DEBUG, "register find VMHost name=%s.", host_name_.c_str());
        if (name.text != host_name_) continue;
        host = each;
        if (!read_value(resource.as_reference(), "resourcePool", root)) {
            PLUGIN_LOG(PL_ERROR, "GetObjectProperties for resourcePool failed.");
            return false;
        }
        if (pool_name_.empty()) {
            pool = root.as_reference();
            return true;
        }
        Element children;
        // No failure yet: the list stays empty, so a named pool isn't found, and RegisterVM
        // reports the empty reference.
        if (!read_value(root.as_reference(), "resourcePool", children))
            PLUGIN_LOG(PL_DEBUG, "GetObjectProperties of resourcePool failed");
        std::vector<DResPoolInfo> unused;
        pool = GetResourcePoolMorByName(children.references(), unused, false);
        return true;
    }
    // No host fits. Both references are still empty, which RegisterVM has to check.
    return true;
}

// Registers a configuration file that is already in the datastore. The folder comes from the
// datacenter; host and pool are looked for among the hosts that have the datastore mounted, since
// others couldn't reach the machine's files.
bool CWebSerWrapper::RegisterVM(const std::string& vmx_path, const std::string& datastore_name) {
    PLUGIN_LOG(PL_DEBUG, "RegisterVM.");
    Turn turn(*this);
    ManagedObjectReference datacenter = GetDataCenterObjectRef();
    if (!datacenter) {
        PLUGIN_LOG(PL_ERROR, "GetDataCenterObjectRef failed.");
        return false;
    }
    Element folder, mounts;
    if (!read_value(datacenter, "vmFolder", folder)) {
        PLUGIN_LOG(PL_ERROR, "GetObjectProperties for vmFolder failed.");
        return false;
    }
    ManagedObjectReference datastore = GetDataStoreObjectRef(datastore_name);
    if (!datastore) {
        PLUGIN_LOG(PL_ERROR, "GetDataStoreObjectRef  failed.");
        return false;
    }
    if (!read_value(datastore, "host", mounts)) {
        PLUGIN_LOG(PL_ERROR, "GetObjectProperties for host failed.");
        return false;
    }
    std::vector<ManagedObjectReference> hosts;
    // Each mount names its host in "key"; the rest of it isn't needed.
    for (const Element& mount : mounts.children) {
        if (const Element* key = mount.child("key")) hosts.push_back(key->as_reference());
    }
    if (hosts.empty()) {
        PLUGIN_LOG(PL_ERROR, "pArrayHost->DatastoreHostMount.size()<=0.");
        return false;
    }
    ManagedObjectReference host, pool;
    if (!find_host_and_pool(hosts, host, pool)) return false;
    // When no host had the right name, pool and host are both empty, and the message is the one of
    // the pool, which is checked first.
    const char* missing = !folder.as_reference() ? "get vmfoldermor failed"
                          : !pool                ? "get  poolmor  failed"
                          : !host                ? "get hostmor failed"
                                                 : nullptr;
    if (missing) {
        PLUGIN_LOG(PL_ERROR, "%s", missing);
        return false;
    }
    return run_task("RegisterVM_Task", folder.as_reference(),
                    xml_element("path", vmx_path) + xml_element("name", vm_name_) + xml_flag("asTemplate", false) +
                        xml_reference("pool", pool) + xml_reference("host", host));
}
