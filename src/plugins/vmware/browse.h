// A session that answers the management console: what a vSphere server holds, and which servers are stored.
#pragma once

#include "plugins/vmware/browse_records.h"
#include "plugins/vsphere/session.h"

class CBrowseSession : public CWebSerWrapper {
public:
    // Answers one request. False: it failed; the reply may stay empty.
    bool AgentBrowse(const std::string& request, std::string& reply);

    // On a session that is logged in. False: the datacenters can't be read.
    bool GetBrowseVMListJsonInfo(std::string& reply);
    bool GetDatastoreJsonList(std::string& reply);

    // What one datacenter holds, added to the list.
    void GetDataCenterVmJosnInfo(const ManagedObjectReference& datacenter, std::vector<HostInfo>& hosts);
    void GetDataCenterDStoreJosnInfo(const ManagedObjectReference& datacenter, std::vector<DSHostInfo>& hosts);
    // For a console that shows clusters too: those of today expect none in the reply.
    void GetDataCenterClusterJosnInfo(const ManagedObjectReference& datacenter, std::vector<ClusterInfo>& clusters);
    // False: a pool couldn't be read, and the ones behind it weren't visited.
    bool GetResourcePoolInfo(const std::vector<ManagedObjectReference>& pools, std::vector<ResPoolInfo>& infos);

private:
    bool read_vm(const ManagedObjectReference& vm, VMInfo& info);
    void read_root_pool(const ManagedObjectReference& pool, std::vector<VMInfo>& vms, std::vector<ResPoolInfo>& pools);
};
