// A session as the older build knows it: a machine is looked for on the host system of its host's name, tracking is switched only
// when it isn't so already, a new machine goes to the first host of its datastore, and no session waits for another's tasks.
#pragma once

#include "plugins/vsphere/session.h"

class COlderSession : public CWebSerWrapper {
public:
    COlderSession() : CWebSerWrapper(false) {}
    ~COlderSession() override;

    bool ConfigVM_CBT(bool enable) override;

    // Answers one browse request of the form "CODE$...": see browse.cc.
    bool AgentBrowse(const std::string& request, std::string& reply);
    bool GetBrowseVMListJsonInfo(std::string& reply);
    bool GetDatastoreJsonList(std::string& reply);

    // For a console that switches machines, and for one that reads no JSON: "datacenter?name&total:free#name&...$" for each.
    bool PowerVM(const std::string& vm_name, bool on);
    bool GetDatastoreList(std::string& text);

private:
    struct Datastore {
        std::string name, total, free; // sizes as "1.50 GB"
    };
    std::vector<Datastore> read_datastores(const ManagedObjectReference& owner); // of a host or a datacenter
    std::vector<ManagedObjectReference> GetVMMorbyDCMor(const ManagedObjectReference& datacenter,
                                                        const std::string& vm_name) override;
    bool find_host_and_pool(const std::vector<ManagedObjectReference>& hosts, ManagedObjectReference& host,
                            ManagedObjectReference& pool) override;
    using Visit = std::function<void(const std::string& name, const ManagedObjectReference& host)>;
    bool visit_hosts(const ManagedObjectReference& datacenter, const Visit& visit);
};

// For somebody who looks with a debugger at what a disk gave: writes the bytes, sixteen a line, into "sbin/res_sector_N" of the
// client's folder. N counts from 1.
void LogBufInfo(const char* buffer, int length);
