// A session with one vSphere server, an ESX host or a vCenter, and what backups and restores do there with one virtual
// machine. Its target is set by names; the lookups (lookup.cc) turn them into the server's references. new_machine.cc has what
// a restore needs to make one.
//
// Each job's machine and each browse request have a session of their own. Those with one server take turns: each operation, a
// task's end awaited, is a turn. Operations but for LoginVMHost presuppose a login. Every failure is logged; the server's own
// words for it go to the fault log (soap.h).
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "plugins/common/daemon.h"
#include "plugins/vsphere/properties.h"
#include "plugins/vsphere/vm_records.h"

// A resource pool and those in it.
struct DResPoolInfo {
    std::string strPoolName;
    std::vector<DResPoolInfo> vtResPool;
};

class CWebSerWrapper {
public:
    explicit CWebSerWrapper(bool takes_turns = true);
    virtual ~CWebSerWrapper(); // removes the snapshot that CreateVMSnapshot made, unless told not to, and logs out
    CWebSerWrapper(const CWebSerWrapper&) = delete;
    CWebSerWrapper& operator=(const CWebSerWrapper&) = delete;

    // --- Session and target ---
    void SetJob(bpContext* job); // whose end breaks off what waits for the server (soap.h)
    bool LoginVMHost(const std::string& url, const std::string& host_ip, const std::string& user,
                     const std::string& password);
    bool LogoutVMHost();
    // The compute resource that the machine belongs to, its datacenter and its own name.
    void SetVMParam(const std::string& host_name, const std::string& datacenter_name, const std::string& vm_name);
    // The machine of that name, found by another session: it may have moved to another host since.
    void SetVM(const ManagedObjectReference& vm) { vm_ = vm; }
    const ManagedObjectReference& vm() const { return vm_; }
    void SetPoolName(const std::string& name) { pool_name_ = name; } // for RegisterVM
    void SetNewVMName(const std::string& name);
    void SetNewSnapName(const std::string& name) { snapshot_name_ = name; }
    void SetNeedDelSnap(bool value) { removes_snapshot_ = value; }
    const std::string& fingerprint() const { return client_.fingerprint(); } // of the server's certificate

    // --- The machine ---
    // Finds it by its names. Where several have them, or it has moved since, `note` tells which one is meant: what vm_note() said
    // of it when it was last found. Empty: nobody knows. The job is warned where it may be another one than somebody thinks.
    bool FindVM(const std::string& note);
    std::string vm_note() const;
    // Null: a job that restores it has it, or, with `restores`, any other job. Else it is this job's as long as the answer lives.
    // Asked once it is found. Jobs of other file daemons aren't known, nor those that call the server by another name.
    std::shared_ptr<const void> HoldVM(bool restores) const;
    bool IsVMExist();  // one of its names, or several
    bool IsVMRuning(); // or suspended; also when that can't be found out
    virtual bool ConfigVM_CBT(bool enable);
    bool TracksChanges(); // so that snapshots have change ids
    // Its disks with their files, as they are called without snapshots. False also when two have the same UUID, by which jobs
    // tell them apart.
    bool GetVM_VMDiskDevice(std::vector<VMDiskDevice>& disks);
    bool GetVM_VMXFilePath(std::string& path); // its folder: "[datastore] folder/"
    // The same; `devices` becomes the keys of all its devices.
    bool GetVMDisksAndFiles(std::vector<VMDiskDevice>& disks, std::set<int>& devices);
    bool RemoveVMAllDisk(bool delete_files);
    bool RemoveVMDisks(const std::map<int, bool>& disks);        // device key -> whether its file is deleted
    bool AddVMNeedDisks(const std::vector<VMDiskDevice>& disks); // makes their files too
    bool GrowVMDisk(int device_key, long long capacity_kb);      // of a machine without snapshots

    // --- Its snapshots ---
    bool CreateVMSnapshot(const std::string& name);
    bool RemoveVMSnapshot();    // the one named last
    bool RemoveVMAllSnapshot(); // true when there was none
    bool ConsolidateVM();       // merges files that removed snapshots have left; false: some are left
    bool RevertVMSnapshot();
    bool GetSnapshotNames(std::vector<std::string>& names); // all that the machine has

    // --- What the disk library needs ---
    bool GetInfoForVddkBackup(std::string& vm_reference, std::string& snapshot_reference, std::vector<VMDKInfo>& disks);
    bool GetVMRefInfo(std::string& vm_reference, std::string& snapshot_reference);
    // Adds the stretches of a disk that changed since `change_id`; "*" asks for all that are in use. After a failure
    // `sectors` is as new: half an answer would be half a disk.
    bool GetNeedBakVddkSector(int device_key, long long capacity_kb, const std::string& change_id,
                              VMDKSectorInfo& sectors);
    // The same up to now, for a machine that is shut off.
    bool GetChangesUpToNow(const VMDiskDevice& disk, const std::string& change_id, VMDKSectorInfo& sectors);

    // --- Its configuration file, by the outside program sbin/dsxfer; and a new machine ---
    bool DownloadVmxFile(const std::string& local_path);
    bool UploadVmxFile(const std::string& local_path, const std::string& datastore);
    bool MakeVMPath(const std::string& datastore);
    bool RemoveVMPath(const std::string& datastore); // with all that is in it
    // False: the server doesn't tell. `is_thin`: all disks there may take only what is written to them, whatever they say.
    bool GetFreeSpace(const std::string& datastore, long long& bytes, bool& is_thin);
    bool RegisterVM(const std::string& vmx_path, const std::string& datastore);

    // --- Lookups, which are part of a turn ---
    // One read of some properties of one object. False after a fault.
    bool GetObjectProperties(const ManagedObjectReference& object, const std::vector<std::string>& paths,
                             std::vector<ObjectContent>& contents);
    ManagedObjectReference GetDataCenterObjectRef();
    ManagedObjectReference GetDataStoreObjectRef(const std::string& name);
    ManagedObjectReference GetVMManagedObjectRef(const std::string& vm_name); // none also where there are several
    ManagedObjectReference
    GetVMSnapManagedObjectRef(const std::string& snapshot_name); // of the machine, wherever it is
    bool GetVMConfigInfo(Element& config, Element& runtime);
    bool GetVMConfigInfo(const std::string& vm_name, Element& config, Element& runtime); // wherever it is
    bool GetVM_VMXFileFullPath(const std::string& vm_name, std::string& path);
    bool GetSnapshotVMDKInfo(const ManagedObjectReference& snapshot, std::vector<VMDKInfo>& disks);
    bool WaitTaskState(const ManagedObjectReference& task);

    // With `collect` the names of all pools below; else the first one that SetPoolName named, depth first.
    ManagedObjectReference GetResourcePoolMorByName(const std::vector<ManagedObjectReference>& pools,
                                                    std::vector<DResPoolInfo>& infos, bool collect);

protected:
    // One operation on the server. The session of a job that has been stopped doesn't wait for it: nothing is shared, the turns
    // only spare the server.
    class Turn {
    public:
        explicit Turn(const CWebSerWrapper& session);
        ~Turn();
        Turn(const Turn&) = delete;
        Turn& operator=(const Turn&) = delete;

    private:
        std::timed_mutex* held_ = nullptr;
    };

    bool fault(const char* operation);           // logs it, and tells the job why; false
    bool tell_reason(const std::string& reason); // the same of a task
    bool consolidate();
    bool retrieve(const std::string& filter, std::vector<ObjectContent>& contents);
    bool find_datacenters(std::vector<ObjectContent>& contents);
    bool find_compute_resources(const ManagedObjectReference& datacenter, const std::vector<PropertySpec>& properties,
                                std::vector<ObjectContent>& contents);
    // All machines of that name: of the target's host, of one datacenter's, of a pool and those in it, and along some ways.
    std::vector<ManagedObjectReference> find_machines(const std::string& vm_name);
    virtual std::vector<ManagedObjectReference> GetVMMorbyDCMor(const ManagedObjectReference& datacenter,
                                                                const std::string& vm_name);
    void GetResourcePoolMor(const ManagedObjectReference& pool, const std::string& vm_name,
                            std::vector<ManagedObjectReference>& machines);
    void add_machines(const ManagedObjectReference& start, const std::vector<TraversalSpec>& ways,
                      const std::string& vm_name, std::vector<ManagedObjectReference>& machines);
    bool read_value(const ManagedObjectReference& object, const char* path, Element& value);
    bool read_snapshots(std::vector<Element>& trees); // of the machine; false: they can't be read
    bool ensure_vm();
    bool query_changes(const std::string& snapshot, int device_key, long long capacity_kb, const std::string& change_id,
                       VMDKSectorInfo& sectors);          // `snapshot`: as XML; empty: up to now
    bool find_snapshot(ManagedObjectReference& snapshot); // also after a new login
    bool read_hardware(Element& hardware);                // its devices
    // Reconfigures the machine's disks: `change` gives what is to be done with one, as XML, or nothing.
    bool change_disks(const std::function<std::string(const Element& disk)>& change);
    bool is_stopped() const { return job_ && is_job_stopped(job_); }
    bool run_task(const char* operation, const ManagedObjectReference& object, const std::string& arguments);
    bool transfer(const char* direction, const std::string& source, const std::string& destination, const char* caller);
    std::string datastore_url(const std::string& path, const std::string& datastore) const;
    virtual bool find_host_and_pool(const std::vector<ManagedObjectReference>& hosts, ManagedObjectReference& host,
                                    ManagedObjectReference& pool);

    const bool takes_turns_;
    std::timed_mutex* turns_ = nullptr; // of all sessions with this server; lib/lock_order.h
    bpContext* job_ = nullptr;
    SoapClient client_;
    Element content_; // the server's ServiceContent, as long as the session lasts
    bool is_logged_in_ = false;
    bool removes_snapshot_ = true;
    std::string url_, host_ip_, user_, password_;
    std::string host_name_, datacenter_name_, vm_name_, snapshot_name_, pool_name_;
    ManagedObjectReference vm_; // found by its name, forgotten with it; outlives a login and a move to another host
};

// The snapshot of that name in a tree of snapshots, depth first.
ManagedObjectReference GetSnapRef(const std::vector<Element>& trees, const std::string& name);
