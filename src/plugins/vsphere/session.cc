// Login, and the operations of a session on its machine: see session.h.
#include "plugins/vsphere/session.h"

#include <optional>

#include "plugins/common/plugin_util.h"
#include "plugins/vsphere/vddk_wrapper.h"

// --- Turns ----------------------------------------------------------------------------------------------------------------

static std::timed_mutex& turns_of(const std::string& server) {
    // Each server name gets its mutex the first time it is asked for. Entries are never erased,
    // and a std::map keeps its elements in place when others are added, so the reference stays
    // good for as long as a session keeps it in turns_.
    static std::mutex mutex; // guards the list
    static std::map<std::string, std::timed_mutex> servers;
    std::lock_guard guard(mutex);
    return servers[server];
}

// Waits in slices of one second so that a stopped job is noticed between them. held_ stays null
// for a session without turns or with a stopped job, and the operation then goes on without the
// lock. The mutex isn't recursive: a method that holds a Turn must not call one that takes a Turn
// of its own.
CWebSerWrapper::Turn::Turn(const CWebSerWrapper& session) {
    while (session.turns_ && !held_ && !session.is_stopped()) {
        if (session.turns_->try_lock_for(std::chrono::seconds(1))) held_ = session.turns_;
    }
}

CWebSerWrapper::Turn::~Turn() {
    if (held_) held_->unlock();
}

void CWebSerWrapper::SetJob(bpContext* job) {
    job_ = job;
    // The client asks this while it waits. The lambda reads job_ at each call, and the captured
    // pointer holds because the client is a member and sessions can't be copied.
    client_.set_stop([this] { return is_stopped(); });
}

// --- Login ----------------------------------------------------------------------------------------------------------------

CWebSerWrapper::CWebSerWrapper(bool takes_turns) : takes_turns_(takes_turns) {
    PLUGIN_LOG(PL_DEBUG, "CWebSerWrapper.");
}

CWebSerWrapper::~CWebSerWrapper() {
    PLUGIN_LOG(PL_DEBUG, "~CWebSerWrapper.");
    // This has to come before the logout, as removing a snapshot needs a session. It may log out
    // and in again itself, so is_logged_in_ is read only afterwards.
    if (removes_snapshot_) RemoveVMSnapshot();
    if (is_logged_in_) LogoutVMHost();
}

// Returns false in every case, so that a caller can log and fail in one statement: return
// fault("Login").
bool CWebSerWrapper::fault(const char* operation) {
    soap_print_fault_ex(client_);
    std::string name = operation; // as the log has always named them
    // "CreateSnapshot_Task" becomes "CreateSnapshot_USCORETask"; a name without "_Task" stays as
    // it is.
    if (size_t at = name.find("_Task"); at != std::string::npos) name.replace(at, 1, "_USCORE");
    PLUGIN_LOG(PL_ERROR, "__ns1__%s failed.", name.c_str());
    return tell_reason(client_.fault());
}

bool CWebSerWrapper::tell_reason(const std::string& reason) {
    PLUGIN_LOG(PL_ERROR, "%s", reason.c_str());
    if (job_) JOB_MESSAGE(job_, JOB_INFO, "VMLog: %s: %s\n", url_.c_str(), reason.c_str());
    return false;
}

bool CWebSerWrapper::LoginVMHost(const std::string& url, const std::string& host_ip, const std::string& user,
                                 const std::string& password) {
    PLUGIN_LOG(PL_DEBUG, "LoginVMHost url=%s,hostip=%s,user=%s.", url.c_str(), host_ip.c_str(), user.c_str());
    // Must be set before the Turn below, which reads it. The key is the text of host_ip, so only
    // sessions that give the server the same name share a mutex.
    if (takes_turns_) turns_ = &turns_of(host_ip);
    // Held in an optional so that it can be given back before the end of the method.
    std::optional<Turn> turn(std::in_place, *this);
    std::string new_url = url, new_host = host_ip, new_user = user, new_password = password; // may be our own members
    url_ = new_url, host_ip_ = new_host, user_ = new_user, password_ = new_password;
    // A login that fails must not leave the content of an earlier session behind.
    content_ = Element();
    if (!client_.reset(url_)) {
        soap_print_fault_ex(client_);
        PLUGIN_LOG(PL_ERROR, "soap_ssl_client_context failed.");
        return false;
    }
    Element answer;
    if (!client_.call("RetrieveServiceContent", {"ServiceInstance", "ServiceInstance"}, "", answer))
        return fault("RetrieveServiceContent");
    const Element* content = answer.child("returnval");
    // The Login call below uses sessionManager without asking again whether it is there.
    if (!content || !content->child("sessionManager")) {
        PLUGIN_LOG(PL_ERROR, "ServiceContent invalid.");
        return false;
    }
    // A copy, because `content` points into `answer`, which the next call is given to fill.
    content_ = *content;
    if (const Element* about = content_.child("about")) {
        PLUGIN_LOG(PL_DEBUG, "ESX Host apiType:%s.apiVersion:%s.build:%s.version:%s.",
                   about->text_of("apiType").c_str(), about->text_of("apiVersion").c_str(),
                   about->text_of("build").c_str(), about->text_of("version").c_str());
    }
    if (!client_.call("Login", content_.child("sessionManager")->as_reference(),
                      xml_element("userName", user_) + xml_element("password", password_), answer))
        return fault("Login");
    turn.reset(); // the library may wait for another server
    if (job_) CleanUpDisks({"", host_ip_, user_, password_, fingerprint(), "", "", job_});
    // Set only when the server has accepted the login; the destructor logs out only if it is set.
    return is_logged_in_ = true;
}

bool CWebSerWrapper::LogoutVMHost() {
    PLUGIN_LOG(PL_DEBUG, "LogoutVMHost.");
    Turn turn(*this);
    const Element* manager = content_.child("sessionManager");
    Element answer;
    // `manager` points into content_, so the call has to be made before content_ is emptied. The
    // session counts as over even if the server refuses.
    bool is_out = manager && client_.call("Logout", manager->as_reference(), "", answer);
    content_ = Element();
    is_logged_in_ = false;
    return is_out || fault("Logout");
}

void CWebSerWrapper::SetVMParam(const std::string& host_name, const std::string& datacenter_name,
                                const std::string& vm_name) {
    host_name_ = host_name;
    datacenter_name_ = datacenter_name;
    SetNewVMName(vm_name);
}

void CWebSerWrapper::SetNewVMName(const std::string& name) {
    vm_name_ = name;
    // The reference belongs to the old name; ensure_vm() looks up the new one when it is next
    // needed. So SetVM() has to be called after this or SetVMParam(), or its reference is lost.
    vm_ = {};
}

// --- The machine -----------------------------------------------------------------------------------------------------------

bool CWebSerWrapper::ensure_vm() {
    // Asks the server only while no reference is known. The lookup also gives none when several
    // machines have the name, and the operation then fails instead of picking one. Takes no Turn:
    // the caller holds it.
    if (!vm_) vm_ = GetVMManagedObjectRef(vm_name_);
    if (!vm_) PLUGIN_LOG(PL_ERROR, "GetVMManagedObjectRef vm=%s failed.", vm_name_.c_str());
    return static_cast<bool>(vm_);
}

// Starts a task and waits for its end.
bool CWebSerWrapper::run_task(const char* operation, const ManagedObjectReference& object,
                              const std::string& arguments) {
    Element answer;
    if (!client_.call(operation, object, arguments, answer)) return fault(operation);
    // The first answer only names the task that was started; whether the work succeeded is known
    // once WaitTaskState() has seen its end.
    const Element* task = answer.child("returnval");
    if (task && WaitTaskState(task->as_reference())) return true;
    PLUGIN_LOG(PL_ERROR, "WaitTaskState failed.");
    return false;
}

bool CWebSerWrapper::IsVMExist() {
    PLUGIN_LOG(PL_DEBUG, "IsVMExist. vmname=%s.", vm_name_.c_str());
    Turn turn(*this);
    // Asks by name each time and leaves vm_ alone, so it doesn't depend on a machine found
    // earlier.
    return !find_machines(vm_name_).empty();
}

// Tries three ways in order: the noted machine among those found by name, the noted machine at
// another place, and last a lookup by name alone. Only the last one fails when several machines
// have the name.
bool CWebSerWrapper::FindVM(const std::string& note) {
    Turn turn(*this);
    // "vm-12|DC1|esx1" gives "vm-12". A note without a bar is taken whole.
    const std::string noted = note.substr(0, note.find('|'));
    const std::vector<ManagedObjectReference> machines = find_machines(vm_name_);
    const bool is_here =
        std::any_of(machines.begin(), machines.end(), [&](const auto& each) { return each.value == noted; });
    // Set on trial, before it is known to be right: vm_note() below builds its text from vm_, so
    // that comparing it with `note` compares just the datacenter and host names.
    vm_ = {"VirtualMachine", noted};
    Element name;
    // With the note "vm-12|DC1|esx1" and a target still set to DC1 and esx1, vm-12 is asked for
    // its name, and is taken if that is still vm_name_. If the target is now on esx2, the note
    // doesn't match and vm-12 is dropped. A bare reference has no names to compare.
    const bool has_moved = !is_here && (note == vm_note() || note == noted) && // else the names mean another one now
                           read_value(vm_, "name", name) && name.text == vm_name_;
    // Drops the trial reference, so that ensure_vm() looks the machine up by its name.
    if (!is_here && !has_moved) vm_ = {};
    if (!ensure_vm()) return false;
    // The machine is found; what follows only gathers messages for the job.
    if (!job_) return true;
    std::string vmx;
    GetVM_VMXFileFullPath(vm_name_, vmx);
    if (has_moved)
        JOB_MESSAGE(job_, JOB_INFO, "VMLog: VM:%s isn't on host %s any more, but is known where it is now.\n",
                    vm_name_.c_str(), host_name_.c_str());
    // A machine that has moved isn't among `machines` and is counted separately: one of that name
    // here and the moved one make two.
    if (machines.size() + has_moved > 1)
        JOB_MESSAGE(job_, JOB_WARNING,
                    "VMLog: %d machines have the name %s: %s is taken. Give the others other names.\n",
                    static_cast<int>(machines.size() + has_moved), vm_name_.c_str(), vmx.c_str());
    // The note said vm-12, say, but the lookup by name has given vm-30.
    if (!noted.empty() && vm_.value != noted)
        JOB_MESSAGE(job_, JOB_WARNING, "VMLog: VM:%s is another machine than before, or was registered anew: %s.\n",
                    vm_name_.c_str(), vmx.c_str());
    return true;
}

std::string CWebSerWrapper::vm_note() const {
    return vm_.value + "|" + datacenter_name_ + "|" + host_name_;
}

// The list keeps only weak pointers, so a hold ends by itself when the last job drops its answer,
// and nobody has to give it back. Asked with an empty vm_, all machines of a server would share
// one entry.
std::shared_ptr<const void> CWebSerWrapper::HoldVM(bool restores) const {
    static std::mutex mutex;                                      // guards the list
    static std::map<std::string, std::weak_ptr<const bool>> held; // machines -> whether they are being restored
    std::lock_guard guard(mutex);
    std::weak_ptr<const bool>& known = held[host_ip_ + " " + vm_.value];
    std::shared_ptr<const bool> hold = known.lock();
    // While one backup holds the machine (*hold is false), a second backup gets the same pointer
    // and a restore gets null. While a restore holds it, both get null.
    if (hold && (restores || *hold)) return nullptr;
    // Reached with no hold when the machine is new to the list or its last holder has gone. The
    // first holder settles the value for all that join.
    if (!hold) known = hold = std::make_shared<const bool>(restores);
    return hold;
}

bool CWebSerWrapper::IsVMRuning() {
    Turn turn(*this);
    Element config, runtime;
    if (!GetVMConfigInfo(config, runtime)) {
        PLUGIN_LOG(PL_ERROR, "GetVMConfigInfo failed.");
        return true; // its disks are going to be taken away
    }
    return runtime.text_of("powerState") != "poweredOff";
}

bool CWebSerWrapper::ConfigVM_CBT(bool enable) {
    PLUGIN_LOG(PL_DEBUG, "ConfigVM_CBT. vmname=%s.", vm_name_.c_str());
    Turn turn(*this);
    Element config, runtime;
    if (!ensure_vm()) return false;
    if (!GetVMConfigInfo(config, runtime)) {
        PLUGIN_LOG(PL_ERROR, "GetVMConfigInfo failed.");
        return false;
    }
    // The spec names this one setting; vSphere leaves those that a spec doesn't name as they are.
    return run_task("ReconfigVM_Task", vm_, "<spec>" + xml_flag("changeTrackingEnabled", enable) + "</spec>");
}

bool CWebSerWrapper::TracksChanges() {
    Turn turn(*this);
    Element config, runtime;
    // False also when the configuration can't be read, which a caller can't tell from tracking
    // that is off.
    return ensure_vm() && GetVMConfigInfo(config, runtime) && config.flag_of("changeTrackingEnabled");
}

bool CWebSerWrapper::GetVM_VMXFilePath(std::string& path) {
    PLUGIN_LOG(PL_DEBUG, "GetVM_VMXFilePath. vmname=%s.", vm_name_.c_str());
    path.clear();
    std::string file;
    if (!ensure_vm() || !GetVM_VMXFileFullPath(vm_name_, file)) return false;
    // "[store1] web/web.vmx" gives "[store1] web/". Without a slash rfind() gives npos, npos + 1
    // is 0, and the path becomes empty.
    path = file.substr(0, file.rfind('/') + 1);
    PLUGIN_LOG(PL_TRACE, "GetVM_VMXFilePath. vmx_path=%s.", path.c_str());
    return true;
}

// --- Its disks ---------------------------------------------------------------------------------------------------------------

bool CWebSerWrapper::read_hardware(Element& hardware) {
    Element config, runtime;
    if (!ensure_vm()) return false;
    if (!GetVMConfigInfo(config, runtime)) {
        PLUGIN_LOG(PL_ERROR, "GetVMConfigInfo vm_name=%s failed.", vm_name_.c_str());
        return false;
    }
    // Points into the local `config`, so the caller gets a copy.
    const Element* found = config.child("hardware");
    if (found)
        hardware = *found;
    else
        PLUGIN_LOG(PL_ERROR, "pHardware is NULL.");
    return found;
}

// `change` is asked once for each virtual disk and gives the inside of a deviceChange element, or
// an empty string to leave the disk alone. All changes go to the server in one task, which is run
// even when there are none.
bool CWebSerWrapper::change_disks(const std::function<std::string(const Element& disk)>& change) {
    Turn turn(*this);
    Element hardware;
    if (!read_hardware(hardware)) return false;
    std::string spec = "<spec>";
    for (const Element& device : hardware.children) {
        const std::string changes = is_virtual_disk(device) ? change(device) : "";
        if (!changes.empty()) spec += "<deviceChange>" + changes + "</deviceChange>";
    }
    return run_task("ReconfigVM_Task", vm_, spec + "</spec>");
}

static void set_if_any(std::string& text, const Element& parent, const char* name) {
    // Leaves the default of the record in place when the server tells nothing.
    if (std::string value = parent.text_of(name); !value.empty()) text = value;
}

static VMDiskDevice read_disk(const Element& device) {
    VMDiskDevice disk;
    disk.device_key = static_cast<int>(device.number_of("key"));
    disk.capacity = device.number_of("capacityInKB");
    disk.controller_key = static_cast<int>(device.number_of("controllerKey"));
    disk.unit_number = static_cast<int>(device.number_of("unitNumber"));
    // Mode, UUID and flags are read from the file that the machine writes to now, which with
    // snapshots is the topmost one. They must be read before `backing` is moved down the chain.
    const Element* backing = device.child("backing");
    if (!backing) return disk;
    set_if_any(disk.disk_mode, *backing, "diskMode");
    set_if_any(disk.uuid, *backing, "uuid");
    disk.split = backing->flag_of("split");
    disk.write_through = backing->flag_of("writeThrough");
    // A disk of the SeSparse kind counts as thin whatever the flag says.
    disk.thin_provisioned = backing->flag_of("thinProvisioned") || backing->type == "VirtualDiskSeSparseBackingInfo";
    disk.eagerly_scrub = backing->flag_of("eagerlyScrub");
    // vSphere leaves independent disks and raw mappings in physical mode out of snapshots:
    // "independent_persistent" gives false here, "persistent" without physical mode gives true.
    disk.has_snapshots =
        !disk.disk_mode.starts_with("independent") && backing->text_of("compatibilityMode") != "physicalMode";
    while (const Element* parent = backing->child("parent")) backing = parent; // from a snapshot's file to its disk's
    // `backing` is now the last of the chain: from web-000002.vmdk over web-000001.vmdk to
    // web.vmdk, it is web.vmdk that is kept.
    set_if_any(disk.file_name, *backing, "fileName");
    return disk;
}

bool CWebSerWrapper::GetVMDisksAndFiles(std::vector<VMDiskDevice>& disks, std::set<int>& devices) {
    Turn turn(*this);
    std::set<std::string> uuids;
    disks.clear();
    devices.clear();
    Element hardware;
    if (!read_hardware(hardware)) return false;
    for (const Element& device : hardware.children) {
        // Taken before disks are singled out, so that controllers, network cards and the like are
        // in the set too.
        devices.insert(static_cast<int>(device.number_of("key")));
        if (!is_virtual_disk(device)) continue;
        const VMDiskDevice& disk = disks.emplace_back(read_disk(device));
        // insert() tells in `second` whether the UUID was new. Disks that snapshots leave out
        // aren't compared. On this failure both lists hold what was read so far.
        if (disk.has_snapshots && !uuids.insert(disk.uuid).second)
            return tell_reason(disk.file_name + " has the UUID of another disk of VM:" + vm_name_ +
                               ": give it one of its own with vmkfstools -J setuuid");
    }
    return true;
}

bool CWebSerWrapper::GetVM_VMDiskDevice(std::vector<VMDiskDevice>& disks) {
    std::set<int> devices;
    return GetVMDisksAndFiles(disks, devices);
}

// "remove" alone takes the disk from the machine and leaves its file in the datastore; "destroy"
// deletes the file as well. The schema of vSphere fixes the order operation, fileOperation,
// device.
static std::string removal(const Element& disk, bool deletes_file) {
    std::string change = xml_element("operation", "remove");
    if (deletes_file) change += xml_element("fileOperation", "destroy");
    disk.append_as("device", change);
    return change;
}

bool CWebSerWrapper::RemoveVMAllDisk(bool delete_files) {
    PLUGIN_LOG(PL_DEBUG, "RemoveVMAllDisk.");
    return change_disks([&](const Element& disk) { return removal(disk, delete_files); });
}

bool CWebSerWrapper::RemoveVMDisks(const std::map<int, bool>& disks) {
    // With {2000: true, 2001: false} disk 2000 goes with its file, 2001 is only detached, and 2002
    // isn't touched.
    return change_disks([&](const Element& disk) {
        auto found = disks.find(static_cast<int>(disk.number_of("key")));
        return found == disks.end() ? "" : removal(disk, found->second);
    });
}

bool CWebSerWrapper::GrowVMDisk(int device_key, long long capacity_kb) {
    // Takes the disk by value, unlike the others, because it changes the copy and sends it back
    // whole.
    return change_disks([&](Element disk) {
        // Written as std::string() because all returns of a lambda without a declared type must
        // have the same one.
        if (disk.number_of("key") != device_key) return std::string();
        for (Element& each : disk.children) { // newer servers tell both, and want them to agree
            // For 1048576 KB the other element gets 1048576 * 1024 = 1073741824 bytes.
            if (each.name == "capacityInKB") each.text = std::to_string(capacity_kb);
            if (each.name == "capacityInBytes") each.text = std::to_string(capacity_kb * 1024);
        }
        std::string change = xml_element("operation", "edit");
        disk.append_as("device", change);
        return change;
    });
}

bool CWebSerWrapper::AddVMNeedDisks(const std::vector<VMDiskDevice>& disks) {
    PLUGIN_LOG(PL_DEBUG, "AddVMNeddDisks.");
    if (disks.empty()) {
        PLUGIN_LOG(PL_DEBUG, "No vmware sisk need to add.");
        return true;
    }
    Turn turn(*this);
    if (!ensure_vm()) return false;
    std::string spec = "<spec>";
    for (const VMDiskDevice& disk : disks) {
        // The elements follow the order of the vSphere schema, with the key and backing before the
        // controller and the capacity last. A mode of one blank is sent as "persistent".
        spec += "<deviceChange>" + xml_element("operation", "add") + xml_element("fileOperation", "create") +
                "<device xsi:type=\"VirtualDisk\">" + xml_element("key", std::to_string(disk.device_key)) +
                "<backing xsi:type=\"VirtualDiskFlatVer2BackingInfo\">" + xml_element("fileName", disk.file_name) +
                xml_element("diskMode", disk.disk_mode == " " ? "persistent" : disk.disk_mode) +
                xml_flag("split", disk.split) + xml_flag("writeThrough", disk.write_through) +
                xml_flag("thinProvisioned", disk.thin_provisioned) + xml_flag("eagerlyScrub", disk.eagerly_scrub) +
                "</backing>" + xml_element("controllerKey", std::to_string(disk.controller_key)) +
                xml_element("unitNumber", std::to_string(disk.unit_number)) +
                xml_element("capacityInKB", std::to_string(disk.capacity)) + "</device></deviceChange>";
    }
    return run_task("ReconfigVM_Task", vm_, spec + "</spec>");
}

// --- Snapshots -----------------------------------------------------------------------------------------------------------------

bool CWebSerWrapper::CreateVMSnapshot(const std::string& name) {
    PLUGIN_LOG(PL_DEBUG, "CreateVMSnapshot. sn_name=%s.", name.c_str());
    Turn turn(*this);
    if (!ensure_vm()) return false;
    // Set before the task is started, so that RemoveVMSnapshot(), also from the destructor, looks
    // for it even then.
    snapshot_name_ = name; // the server may go on making it after a failure
    // Without memory only the disks are kept. "quiesce" asks VMware Tools to bring the guest's
    // file systems to rest first.
    return run_task("CreateSnapshot_Task", vm_,
                    xml_element("name", name) + xml_flag("memory", false) + xml_flag("quiesce", true));
}

// A server may take a snapshot off its list and fail to merge its files back: the machine then goes on writing to them.
bool CWebSerWrapper::consolidate() {
    Element config, runtime;
    // A state that can't be read counts as not needed.
    auto is_needed = [&] { return GetVMConfigInfo(config, runtime) && runtime.flag_of("consolidationNeeded"); };
    // The end of the task isn't taken as proof: the server is asked again whether files are left.
    return !is_needed() || (run_task("ConsolidateVMDisks_Task", vm_, "") && !is_needed());
}

bool CWebSerWrapper::ConsolidateVM() {
    Turn turn(*this);
    return consolidate();
}

// The one named last. A session that has run out doesn't find it: then once more after a new login. Nor is it found when the
// machine has been registered anew: then it is looked for by its name.
bool CWebSerWrapper::find_snapshot(ManagedObjectReference& snapshot) {
    // Each look is a turn of its own that ends with the lambda; logout and login below take their
    // own turns and would otherwise wait for this one.
    auto look = [&] {
        Turn turn(*this);
        return static_cast<bool>(snapshot = GetVMSnapManagedObjectRef(snapshot_name_));
    };
    if (look()) return true;
    // Its result doesn't matter, as the session may have run out already.
    LogoutVMHost();
    if (!LoginVMHost(url_, host_ip_, user_, password_)) {
        PLUGIN_LOG(PL_ERROR, "LoginVMHost failed.");
        return false;
    }
    if (look()) return true;
    vm_ = {};
    if (look()) return true;
    PLUGIN_LOG(PL_ERROR, "GetVMSnapManagedObjectRef failed.");
    return false;
}

// The name is cleared only after full success, so a later call, also the destructor's, tries again
// after a failure.
bool CWebSerWrapper::RemoveVMSnapshot() {
    if (vm_name_.empty() || snapshot_name_.empty()) {
        PLUGIN_LOG(PL_WARNING, "No snapshot to remove.");
        return false;
    }
    PLUGIN_LOG(PL_DEBUG, "RemoveVMSnapshot. snapname:%s vmname:%s.", snapshot_name_.c_str(), vm_name_.c_str());
    ManagedObjectReference snapshot;
    // Has to come before the Turn, since it takes turns itself.
    if (!find_snapshot(snapshot)) return false;
    Turn turn(*this);
    std::vector<Element> trees;
    // A failed task still counts if the list can be read and no longer has the name; consolidate()
    // then deals with the files. Snapshots that were made on top of this one stay.
    const bool is_removed = run_task("RemoveSnapshot_Task", snapshot, xml_flag("removeChildren", false)) ||
                            (read_snapshots(trees) && !GetSnapRef(trees, snapshot_name_));
    if (!is_removed || !consolidate()) return false;
    PLUGIN_LOG(PL_DEBUG, "RemoveVMSnapshot. snapname:%s vmname:%s success.", snapshot_name_.c_str(), vm_name_.c_str());
    snapshot_name_.clear();
    return true;
}

bool CWebSerWrapper::RemoveVMAllSnapshot() {
    if (vm_name_.empty()) {
        PLUGIN_LOG(PL_ERROR, "RemoveVMAllSnapshot failed.");
        return false;
    }
    PLUGIN_LOG(PL_DEBUG, "RemoveVMAllSnapshot. vmname=%s.", vm_name_.c_str());
    Turn turn(*this);
    std::string last;
    // Each round reads the list anew and removes its first tree with all its children, until no
    // tree is left.
    for (std::vector<Element> trees; read_snapshots(trees);) { // there may be several first ones
        const Element* first = trees.empty() ? nullptr : trees[0].child("snapshot");
        if (!first) {
            PLUGIN_LOG(PL_DEBUG, "No snapeshot to remove.");
            return consolidate();
        }
        // The same snapshot is first again although its removal was reported done. Going on would
        // repeat this for ever.
        if (first->text == last) return false;
        last = first->text;
        if (!run_task("RemoveSnapshot_Task", first->as_reference(), xml_flag("removeChildren", true))) return false;
    }
    // Reached when the list can't be read, which isn't the same as an empty one.
    return false;
}

bool CWebSerWrapper::RevertVMSnapshot() {
    if (vm_name_.empty() || snapshot_name_.empty()) {
        PLUGIN_LOG(PL_ERROR, " RevertVMSnapshot failed.");
        return false;
    }
    PLUGIN_LOG(PL_DEBUG, "RevertVMSnapshot. vmname=%s.", vm_name_.c_str());
    ManagedObjectReference snapshot;
    // As when removing, this must come before the Turn. The name is kept afterwards, so that the
    // snapshot can still be removed.
    if (!find_snapshot(snapshot)) return false;
    Turn turn(*this);
    return run_task("RevertToSnapshot_Task", snapshot, "");
}

static void add_names(const std::vector<Element>& trees, std::vector<std::string>& names) {
    for (const Element& tree : trees) {
        // The children of a tree are its plain fields as well as the snapshots below it; only the
        // latter have a "snapshot" of their own. Root A with B below it, then root C, gives A, B,
        // C.
        if (!tree.child("snapshot")) continue;
        names.push_back(tree.text_of("name"));
        add_names(tree.children, names);
    }
}

bool CWebSerWrapper::read_snapshots(std::vector<Element>& trees) {
    trees.clear();
    std::vector<ObjectContent> contents;
    // A machine without snapshots lacks this property: `trees` then stays empty and the result is
    // true.
    if (!ensure_vm() || !GetObjectProperties(vm_, {"snapshot.rootSnapshotList"}, contents)) return false;
    for (const ObjectContent& content : contents) {
        if (const Element* list = content.property("snapshot.rootSnapshotList")) trees = list->children;
    }
    return true;
}

bool CWebSerWrapper::GetSnapshotNames(std::vector<std::string>& names) {
    Turn turn(*this);
    std::vector<Element> trees;
    if (!read_snapshots(trees)) return false;
    // Adds to `names` without clearing what the caller has in it.
    add_names(trees, names);
    return true;
}

// --- What the disk library needs ---------------------------------------------------------------------------------------------------

bool CWebSerWrapper::GetInfoForVddkBackup(std::string& vm_reference, std::string& snapshot_reference,
                                          std::vector<VMDKInfo>& disks) {
    PLUGIN_LOG(PL_DEBUG, "GetInfoForVddkBackup vm_name=%s. snap_name=%s.", vm_name_.c_str(), snapshot_name_.c_str());
    disks.clear();
    // Takes a turn and gives it back, so it has to be finished before the Turn below begins.
    if (!GetVMRefInfo(vm_reference, snapshot_reference)) return false;
    Turn turn(*this);
    if (GetSnapshotVMDKInfo({"VirtualMachineSnapshot", snapshot_reference}, disks)) return true;
    PLUGIN_LOG(PL_ERROR, "GetSnapshotVMDKInfo failed.");
    return false;
}

bool CWebSerWrapper::GetVMRefInfo(std::string& vm_reference, std::string& snapshot_reference) {
    PLUGIN_LOG(PL_DEBUG, "GetVMRefInfo vm_name=%s. snap_name=%s.", vm_name_.c_str(), snapshot_name_.c_str());
    if (vm_name_.empty() || snapshot_name_.empty()) {
        PLUGIN_LOG(PL_ERROR, " GetVMRefInfo failed.");
        return false;
    }
    Turn turn(*this);
    if (!ensure_vm()) return false;
    // Already filled in if the snapshot isn't found afterwards.
    vm_reference = vm_.value;
    ManagedObjectReference snapshot = GetVMSnapManagedObjectRef(snapshot_name_);
    if (!snapshot) {
        PLUGIN_LOG(PL_ERROR, "GetVMSnapManagedObjectRef failed.");
        return false;
    }
    snapshot_reference = snapshot.value;
    return true;
}

bool CWebSerWrapper::GetNeedBakVddkSector(int device_key, long long capacity_kb, const std::string& change_id,
                                          VMDKSectorInfo& sectors) {
    PLUGIN_LOG(PL_DEBUG, "GetNeedBakVddkSector. vmname=%s. snapname=%s. devicekey=%d.changeid=%s.", vm_name_.c_str(),
               snapshot_name_.c_str(), device_key, change_id.c_str());
    if (vm_name_.empty() || snapshot_name_.empty()) {
        PLUGIN_LOG(PL_ERROR, "GetNeedBakVddkSector failed.");
        return false;
    }
    Turn turn(*this);
    if (!ensure_vm()) return false;
    ManagedObjectReference snapshot = GetVMSnapManagedObjectRef(snapshot_name_);
    if (!snapshot) {
        PLUGIN_LOG(PL_ERROR, "GetVMSnapManagedObjectRef failed.");
        return false;
    }
    // The snapshot goes in as a ready piece of XML that is put in front of the other arguments.
    return query_changes(xml_reference("snapshot", snapshot), device_key, capacity_kb, change_id, sectors);
}

bool CWebSerWrapper::GetChangesUpToNow(const VMDiskDevice& disk, const std::string& change_id,
                                       VMDKSectorInfo& sectors) {
    Turn turn(*this);
    // Without a snapshot element the server compares with the machine's present state.
    return ensure_vm() && query_changes("", disk.device_key, disk.capacity, change_id, sectors);
}

bool CWebSerWrapper::query_changes(const std::string& snapshot, int device_key, long long capacity_kb,
                                   const std::string& change_id, VMDKSectorInfo& sectors) {
    // Collected apart from `sectors`, which is replaced as a whole only at the end. The UUID is
    // the caller's and is carried over.
    VMDKSectorInfo found;
    found.uuid = sectors.uuid;
    // The capacity comes in KB, while the offsets of the server are in bytes.
    const long long end = capacity_kb * 1024;
    long long start = 0;
    do {
        Element answer;
        if (!client_.call("QueryChangedDiskAreas", vm_,
                          snapshot + xml_element("deviceKey", std::to_string(device_key)) +
                              xml_element("startOffset", std::to_string(start)) + xml_element("changeId", change_id),
                          answer))
            return fault("QueryChangedDiskAreas");
        const Element* info = answer.child("returnval");
        // An answer may cover only the front of what was asked. For a disk of 100 GB, start 0 and
        // length 40 GB give 40 GB as the next start. An answer without a value gives 0 and so
        // fails the check below.
        long long next = info ? info->number_of("startOffset") + info->number_of("length") : 0;
        if (next <= start) { // it would be the same question for ever
            PLUGIN_LOG(PL_ERROR, "__ns1__QueryChangedDiskAreas failed.");
            return false;
        }
        // After several answers these two describe the last one only, while the extents of all
        // answers are gathered.
        found.start_offset = info->number_of("startOffset");
        found.length = info->number_of("length");
        for (const Element& area : info->children) {
            if (area.name == "changedArea")
                found.extents.push_back({area.number_of("start"), area.number_of("length")});
        }
        start = next;
    } while (start < end);
    sectors = std::move(found);
    return true;
}
