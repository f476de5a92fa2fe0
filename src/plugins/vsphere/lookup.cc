// From names to the server's references, and the wait for a task: see session.h. A machine is looked for where its names say:
// in the first datacenter of its datacenter's name, below the compute resource of its host's name. Folders and pools may hold
// several of one name.
#include "plugins/common/plugin_util.h"
#include "plugins/vsphere/session.h"

// --- Queries ---------------------------------------------------------------------------------------------------------------

bool CWebSerWrapper::retrieve(const std::string& filter, std::vector<ObjectContent>& contents) {
    // content_ holds the server's own objects, among them the property collector that answers each
    // query here. Without it there is nobody to ask, so the query fails before a call is made.
    const Element* collector = content_.child("propertyCollector");
    if (!collector) return false; // no session
    // After a failed call `contents` is empty, since RetrieveProperties clears it first, and what
    // fault() returns is passed on.
    return RetrieveProperties(client_, collector->as_reference(), filter, contents) || fault("RetrieveProperties");
}

// Reads properties of one object that is known already. An empty reference fails here without a
// call, so callers may pass on the result of a lookup that found nothing.
bool CWebSerWrapper::GetObjectProperties(const ManagedObjectReference& object, const std::vector<std::string>& paths,
                                         std::vector<ObjectContent>& contents) {
    const Element* collector = content_.child("propertyCollector");
    if (!collector || !object) return false;
    // The object's own type is the one asked for and no ways are given, so the answer can hold
    // this object and no other.
    if (RetrieveProperties(client_, collector->as_reference(), filter_spec("specSet", object, {{object.type, paths}}),
                           contents))
        return true;
    PLUGIN_LOG(PL_ERROR, "__ns1__RetrieveProperties failed.");
    return false;
}

// One property that must be there.
bool CWebSerWrapper::read_value(const ManagedObjectReference& object, const char* path, Element& value) {
    std::vector<ObjectContent> contents;
    if (!GetObjectProperties(object, {path}, contents) || contents.empty()) return false;
    // The call may succeed and still bring no such property, because the server leaves out what
    // isn't set. That counts as a failure too, and `value` then keeps what it held before.
    const Element* found = contents[0].property(path);
    if (found) value = *found;
    return found;
}

// Those directly below the root folder.
bool CWebSerWrapper::find_datacenters(std::vector<ObjectContent>& contents) {
    // The single way names no way to go on by, so the search ends after one step: a datacenter
    // inside a folder isn't reported.
    const Element* root = content_.child("rootFolder");
    return root && retrieve(filter_spec("specSet", root->as_reference(), {{"Datacenter", {"name"}}},
                                        {{"FolderTraversalSpec", "Folder", "childEntity", {}}}),
                            contents);
}

// The two ways name each other. From the datacenter the second leads to its host folder, the first
// from there to the folder's entries, and since the first names itself as well, folders within
// folders are searched to the bottom. What is reported is chosen by the types in `properties`.
bool CWebSerWrapper::find_compute_resources(const ManagedObjectReference& datacenter,
                                            const std::vector<PropertySpec>& properties,
                                            std::vector<ObjectContent>& contents) {
    return retrieve(
        filter_spec(
            "specSet", datacenter, properties,
            {{"FolderTraversalSpec", "Folder", "childEntity", {"DataCenterVMTraversalSpec", "FolderTraversalSpec"}},
             {"DataCenterVMTraversalSpec", "Datacenter", "hostFolder", {"FolderTraversalSpec"}}}),
        contents);
}

// The first datacenter whose name is exactly datacenter_name_. The result is empty both when the
// query fails and when no name fits; callers test the reference and can't tell the two apart.
ManagedObjectReference CWebSerWrapper::GetDataCenterObjectRef() {
    std::vector<ObjectContent> contents;
    if (!find_datacenters(contents)) return {};
    for (const ObjectContent& content : contents) {
        const Element* name = content.property("name");
        if (!name) continue;
        PLUGIN_LOG(PL_DEBUG, "datacentername=%s.", name->text.c_str());
        PLUGIN_LOG(PL_DEBUG, "dcname=%s.", datacenter_name_.c_str());
        if (name->text == datacenter_name_) return content.obj;
    }
    return {};
}

// In the target's datacenter: others may have one of the same name.
ManagedObjectReference CWebSerWrapper::GetDataStoreObjectRef(const std::string& name) {
    Element datastores, found;
    // A datacenter that wasn't found needs no check of its own: read_value fails on the empty
    // reference.
    if (!read_value(GetDataCenterObjectRef(), "datastore", datastores)) return {};
    for (const ManagedObjectReference& datastore : datastores.references()) {
        // This costs a call for each datastore until one fits. `found` is compared only after a
        // successful read, since after a failed one it would still hold the name of the datastore
        // before.
        if (read_value(datastore, "name", found) && found.text == name) return datastore;
    }
    return {};
}

// --- Machines --------------------------------------------------------------------------------------------------------------------

void CWebSerWrapper::add_machines(const ManagedObjectReference& start, const std::vector<TraversalSpec>& ways,
                                  const std::string& vm_name, std::vector<ManagedObjectReference>& machines) {
    std::vector<ObjectContent> contents;
    // The result isn't looked at: after a fault `contents` is empty and no machine is added, which
    // to the caller looks the same as no machine of that name.
    retrieve(filter_spec("specSet", start, {{"VirtualMachine", {"name"}}}, ways), contents);
    for (const ObjectContent& content : contents) {
        const Element* name = content.property("name");
        // It goes on after a match, so that machines of the same name all end up in the list.
        // GetVMManagedObjectRef depends on that to see that a name is ambiguous.
        if (name && name->text == vm_name) machines.push_back(content.obj);
    }
}

// A pool's machines, and those of the pools in it.
void CWebSerWrapper::GetResourcePoolMor(const ManagedObjectReference& pool, const std::string& vm_name,
                                        std::vector<ManagedObjectReference>& machines) {
    // Both ways start at the given pool: one leads to its own machines, the other to the pools in
    // it, and from each of these both lead on again. `machines` is added to, not cleared, so one
    // list can gather the finds of several pools.
    add_machines(pool,
                 {{"PoolTraversalSpec", "ResourcePool", "resourcePool", {"PoolTraversalSpec", "VMTraversalSpec"}},
                  {"VMTraversalSpec", "ResourcePool", "vm", {}}},
                 vm_name, machines);
}

// Goes from the datacenter to its compute resources, and from those of the name host_name_ to the
// machines in their root pools.
std::vector<ManagedObjectReference> CWebSerWrapper::GetVMMorbyDCMor(const ManagedObjectReference& datacenter,
                                                                    const std::string& vm_name) {
    std::vector<ManagedObjectReference> machines;
    std::vector<ObjectContent> contents;
    // A fault leaves `contents` empty, so the result is then an empty list.
    find_compute_resources(
        datacenter,
        {{"ComputeResource", {"name", "resourcePool"}}, {"ClusterComputeResource", {"name", "resourcePool"}}},
        contents);
    for (const ObjectContent& content : contents) {
        const Element* name = content.property("name");
        const Element* pool = content.property("resourcePool");
        if (!name || !pool) continue;
        PLUGIN_LOG(PL_TRACE, "host name=%s.", name->text.c_str());
        // No break here: if several compute resources have the name, the machines of all of them
        // are collected.
        if (name->text == host_name_) GetResourcePoolMor(pool->as_reference(), vm_name, machines);
    }
    return machines;
}

std::vector<ManagedObjectReference> CWebSerWrapper::find_machines(const std::string& vm_name) {
    PLUGIN_LOG(PL_DEBUG, "GetVMManagedObjectRef vmname=%s.", vm_name.c_str());
    const ManagedObjectReference datacenter = GetDataCenterObjectRef();
    return datacenter ? GetVMMorbyDCMor(datacenter, vm_name) : std::vector<ManagedObjectReference>();
}

// Gives a machine only when exactly one has the name. With one "web" in a pool and another in a
// pool below it, find_machines returns two and the result is empty, because a guess could save or
// overwrite the wrong one. The job is told of such a case if one is set; finding none is left to
// the caller to report.
ManagedObjectReference CWebSerWrapper::GetVMManagedObjectRef(const std::string& vm_name) {
    const std::vector<ManagedObjectReference> machines = find_machines(vm_name);
    if (machines.size() == 1) return machines[0];
    if (!machines.empty() && job_) {
        JOB_MESSAGE(job_, JOB_INFO,
                    "VMLog: Host %s has %d machines of the name %s, and it isn't known which one is meant: give the "
                    "others other names.\n",
                    host_name_.c_str(), static_cast<int>(machines.size()), vm_name.c_str());
    }
    return {};
}

// An empty result means either that the snapshots couldn't be read or that none has this name.
ManagedObjectReference CWebSerWrapper::GetVMSnapManagedObjectRef(const std::string& snapshot_name) {
    std::vector<Element> trees;
    return read_snapshots(trees) ? GetSnapRef(trees, snapshot_name) : ManagedObjectReference();
}

// Searches depth first, a snapshot before those below it, so of several with one name the first on
// that path is taken.
ManagedObjectReference GetSnapRef(const std::vector<Element>& trees, const std::string& name) {
    for (const Element& tree : trees) {
        const Element* snapshot = tree.child("snapshot");
        if (!snapshot) continue; // no tree but another member of the one above
        if (tree.text_of("name") == name) return snapshot->as_reference();
        // The children of a tree are its plain members, such as its name, together with the trees
        // below it. All are passed down, and the check for a "snapshot" child sorts them out: with
        // "b" taken on top of "a", the members of "a" are skipped and the tree of "b" is looked
        // at.
        if (ManagedObjectReference found = GetSnapRef(tree.children, name)) return found;
    }
    return {};
}

// --- What a machine is ---------------------------------------------------------------------------------------------------------------

bool CWebSerWrapper::GetVMConfigInfo(Element& config, Element& runtime) {
    if (!ensure_vm()) return false;
    std::vector<ObjectContent> contents;
    // Tells in the log what went wrong: 1 when the server reported no object, 2 when the query
    // failed, 3 when one of the two properties was missing.
    int step = 0;
    if (!GetObjectProperties(vm_, {"config", "runtime"}, contents))
        step = 2;
    else if (contents.empty())
        step = 1;
    else if (!contents[0].property("config") || !contents[0].property("runtime"))
        step = 3;
    if (step) {
        PLUGIN_LOG(PL_ERROR, "GetObjectProperties vm=%s failed %d.", vm_name_.c_str(), step);
        return false;
    }
    config = *contents[0].property("config");
    runtime = *contents[0].property("runtime");
    return true;
}

// Unlike the overload above this one neither needs nor sets vm_, and it doesn't keep to the
// datacenter and host of the target: it looks through the whole inventory and takes the first
// machine that has the name.
bool CWebSerWrapper::GetVMConfigInfo(const std::string& vm_name, Element& config, Element& runtime) {
    PLUGIN_LOG(PL_DEBUG, "GetVMConfigInfo. vmname=%s.", vm_name.c_str());
    const Element* root = content_.child("rootFolder");
    std::vector<ObjectContent> contents;
    if (!root ||
        !retrieve(filter_spec("specSet", root->as_reference(), {{"VirtualMachine", {"name", "config", "runtime"}}},
                              {{"FolderTraversalSpec",
                                "Folder",
                                "childEntity",
                                {"FolderTraversalSpec", "DataCenterVMTraversalSpec", "VirtualAppTraversalSpec"}},
                               {"DataCenterVMTraversalSpec", "Datacenter", "vmFolder", {"FolderTraversalSpec"}},
                               {"VirtualAppTraversalSpec", "VirtualApp", "vm", {"VirtualAppTraversalSpec"}}}),
                  contents)) {
        PLUGIN_LOG(PL_ERROR, "GetVMConfigInfo failed.");
        return false;
    }
    for (const ObjectContent& content : contents) {
        const Element *its_config = content.property("config"), *its_runtime = content.property("runtime");
        // A machine whose configuration or runtime isn't reported is passed over, even if it is
        // the one looked for.
        if (!its_config || !its_runtime || its_config->text_of("name") != vm_name) continue;
        config = *its_config;
        runtime = *its_runtime;
        return true;
    }
    return false;
}

// The name is looked up only as long as vm_ isn't set; the reference found then stays in vm_ for
// later calls. Once it is set, the path is that of vm_, whatever name is passed.
bool CWebSerWrapper::GetVM_VMXFileFullPath(const std::string& vm_name, std::string& path) {
    PLUGIN_LOG(PL_DEBUG, "GetVM_VMXFileFullPath. vmname=%s.", vm_name.c_str());
    // Cleared first, so that a failure can't leave an older path with the caller.
    path.clear();
    if (!vm_ && !(vm_ = GetVMManagedObjectRef(vm_name))) {
        PLUGIN_LOG(PL_ERROR, "GetVMManagedObjectRef failed.");
        return false;
    }
    Element config, runtime;
    if (!GetVMConfigInfo(config, runtime)) {
        PLUGIN_LOG(PL_ERROR, "GetVMConfigInfo failed.");
        return false;
    }
    const Element* files = config.child("files");
    if (!files) {
        PLUGIN_LOG(PL_ERROR, "pVirtualMachineFileInfo is NULL.");
        return false;
    }
    path = files->text_of("vmPathName");
    PLUGIN_LOG(PL_TRACE, "GetVM_VMXFileFullPath. vmx_path=%s.", path.c_str());
    return true;
}

// Lists the disks as they were at the moment of the snapshot, since the devices are read from the
// snapshot's configuration and not from the machine's. `disks` is added to, not cleared.
bool CWebSerWrapper::GetSnapshotVMDKInfo(const ManagedObjectReference& snapshot, std::vector<VMDKInfo>& disks) {
    std::vector<ObjectContent> contents;
    if (!GetObjectProperties(snapshot, {"config.hardware.device"}, contents)) {
        PLUGIN_LOG(PL_ERROR, "GetObjectProperties failed.");
        return false;
    }
    for (const ObjectContent& content : contents) {
        // One property was asked for, so the first is the device list if there is one at all.
        if (content.propSet.empty()) continue;
        for (const Element& device : content.propSet[0].val.children) {
            if (!is_virtual_disk(device)) continue;
            // The entry is made before the backing is looked for: a disk without one is still
            // listed, with its key and its capacity in KB.
            VMDKInfo& disk = disks.emplace_back();
            disk.device_key = static_cast<int>(device.number_of("key"));
            disk.capacity = device.number_of("capacityInKB");
            const Element* backing = device.child("backing");
            if (!backing) continue;
            for (auto [text, name] : {std::pair(&disk.change_id, "changeId"),
                                      {&disk.file_name, "fileName"},
                                      {&disk.disk_mode, "diskMode"},
                                      {&disk.uuid, "uuid"}}) {
                // An empty or missing value leaves the default of VMDKInfo in place. The restore
                // compares change ids with that default to see that none is known, so it mustn't
                // be overwritten with an empty text.
                if (std::string value = backing->text_of(name); !value.empty()) *text = value;
            }
        }
    }
    return true;
}

// --- Tasks -------------------------------------------------------------------------------------------------------------------------

// The server answers when something has changed; its first answer tells how things stand.
bool CWebSerWrapper::WaitTaskState(const ManagedObjectReference& task) {
    const Element* collector = content_.child("propertyCollector");
    Element answer;
    if (!collector ||
        !client_.call("CreateFilter", collector->as_reference(),
                      filter_spec("spec", task, {{"Task", {"info.state", "info.error"}}}) +
                          xml_flag("partialUpdates", true),
                      answer) ||
        !answer.child("returnval")) {
        PLUGIN_LOG(PL_ERROR, "TaskInfoState failed.");
        return false;
    }
    // Taken out of `answer` now, because the loop below uses that variable for its own answers.
    const ManagedObjectReference filter = answer.child("returnval")->as_reference();
    // An empty version asks for the state as it is now. Without this first full answer, a task
    // that ended before the filter was made would never report a change.
    std::string version, state, reason;
    while (state != "success" && state != "error") {
        if (!client_.call("WaitForUpdates", collector->as_reference(), xml_element("version", version), answer, true)) {
            PLUGIN_LOG(PL_ERROR, "TaskInfoState failed.");
            return false;
        }
        const Element* updates = answer.child("returnval");
        // An answer without updates brings nothing new, so the same version is asked for again.
        if (!updates) continue;
        // The next call has to name this version, or the server would report the same state again
        // at once instead of waiting for a change.
        version = updates->text_of("version");
        // The answer is nested: filters, in them objects, in them changes. Other members on these
        // levels, such as the version itself, drop out by the check for the name "changeSet".
        for (const Element& of_filter : updates->children) {
            for (const Element& object : of_filter.children) {
                for (const Element& change : object.children) {
                    // A removed property has no value to read, so what was known of it stays.
                    const Element* value = change.text_of("op") != "remove" ? change.child("val") : nullptr;
                    if (!value || change.name != "changeSet") continue;
                    if (change.text_of("name") == "info.state") state = value->text;
                    // The reason is only kept here and told after the loop, since state and error
                    // are separate changes and may come in either order.
                    if (change.text_of("name") == "info.error") reason = value->text_of("localizedMessage");
                }
            }
        }
    }
    // The filter lives on the server, so it is removed before the outcome is judged, for a failed
    // task as well as for a successful one.
    bool is_destroyed = client_.call("DestroyPropertyFilter", filter, "", answer);
    if (state == "error") {
        PLUGIN_LOG(PL_ERROR, "ns1__TaskInfoState__error failed.");
        return tell_reason(reason);
    }
    if (!is_destroyed) PLUGIN_LOG(PL_ERROR, "__ns1__DestroyPropertyFilter failed.");
    return is_destroyed;
}
